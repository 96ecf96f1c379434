#include "bench/compare.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/fixture/world.h"
#include "tests/support/files.h"

#include <chrono>
#include <filesystem>

namespace
{
constexpr int k_cKnownUsers = 20'000;
constexpr int k_cFriendsPerIteration = 2000;
constexpr int k_cMembersPerIteration = 5000;
constexpr int k_cPersonasPerMessage = 100;

using Packets_t = std::vector< std::string >;

class CStopwatch
{
public:
	double Seconds() const { return std::chrono::duration< double >( std::chrono::steady_clock::now() - m_start ).count(); }

private:
	std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

CTavokID UserNumber( int i )
{
	return CTavokID( 3'000'000 + i * 7919 % 100'003, k_EUniverseBeta, k_EAccountTypeIndividual );
}

std::string Serialize( const IProtoBufMsg &msg )
{
	std::string strPacket;
	msg.SerializeToString( &strPacket );
	return strPacket;
}

std::string FriendsList( int cFriends )
{
	CProtoBufMsg< CMsgClientFriendsList > msg( k_EMsgClientFriendsList );
	for ( int i = 0; i < cFriends; i++ )
	{
		auto *pFriend = msg.Body().add_friends();
		pFriend->set_ulfriendid( UserNumber( i ).ToUint64() );
		pFriend->set_efriendrelationship( k_EFriendRelationshipFriend );
	}
	return Serialize( msg );
}

// The name depends on the round, so that each state is news that has to be stored.
Packets_t PersonaStates( int cUsers, int nRound )
{
	Packets_t vecPackets;
	for ( int iFirst = 0; iFirst < cUsers; iFirst += k_cPersonasPerMessage )
	{
		CProtoBufMsg< CMsgClientPersonaState > msg( k_EMsgClientPersonaState );
		msg.Body().set_status_flags( 0x153 );
		for ( int i = iFirst; i < iFirst + k_cPersonasPerMessage; i++ )
		{
			auto *pFriend = msg.Body().add_friends();
			pFriend->set_friendid( UserNumber( i ).ToUint64() );
			pFriend->set_persona_state( k_EPersonaStateOnline );
			pFriend->set_game_played_app_id( 10 );
			pFriend->set_gameid( 10 );
			pFriend->set_player_name( "Player " + std::to_string( i ) + ( nRound % 2 ? " again" : "" ) );
			pFriend->set_avatar_hash( std::string( 20, '\0' ) );
			pFriend->set_last_logon( 1'700'000'000 );
		}
		vecPackets.push_back( Serialize( msg ) );
	}
	return vecPackets;
}

Packets_t ListAndStates( int cFriends, int nRound )
{
	Packets_t vecPackets = PersonaStates( cFriends, nRound );
	vecPackets.insert( vecPackets.begin(), FriendsList( cFriends ) );
	return vecPackets;
}

// A logged-on user whose packets are handed to the session directly, so that the network is not measured.
class CFriendsBench
{
public:
	CFriendsBench()
	{
		m_client.LogOn( "popular" );
		CWorld::Shared().Settle( "@popular" );
	}

	// Runs a function on the main loop, and returns the seconds that it took there.
	double Time( const std::function< void( CUser & ) > &fn )
	{
		double flSeconds = 0;
		OnEngine( [&] {
			CUser &user = *GTavokEngine().FindUser( m_client.GetUser() )->GetCUser();
			CStopwatch stopwatch;
			fn( user );
			flSeconds = stopwatch.Seconds();
		} );
		m_client.TakeCallbackIDs();
		return flSeconds;
	}

	double Receive( const Packets_t &vecPackets )
	{
		return Time( [&]( CUser &user ) {
			for ( const std::string &strPacket : vecPackets )
			{
				CNetPacket *pPacket = CNetPacket::Alloc();
				pPacket->Init( 1, reinterpret_cast< const uint8 * >( strPacket.data() ), strPacket.size() );
				user.GetCMInterface().RecvPkt( pPacket );
				pPacket->Release();
			}
		} );
	}

private:
	static CClient Prepare()
	{
		CWorld::Shared().Service( "account popular" );
		CWorld::Shared().Service( "on 815 silence" );
		std::filesystem::copy( BuiltPath( "graphics" ), HomePath( "graphics" ),
			std::filesystem::copy_options::recursive | std::filesystem::copy_options::skip_existing );
		return CClient::Local();
	}

	CClient m_client = Prepare();
};

// Each iteration begins with a change, so the list by index is built anew.
void ListByIndex( benchmark::State &state )
{
	CFriendsBench bench;
	bench.Receive( { FriendsList( k_cKnownUsers ) } );
	for ( auto _ : state )
	{
		bench.Time( []( CUser &user ) { user.UserFriends().GetFriendCount( k_EFriendFlagBlocked ); } );
		state.SetIterationTime( bench.Time( []( CUser &user ) {
			IClientFriends *pFriends = &user.UserFriends();
			benchmark::DoNotOptimize( pFriends );
			for ( int i = 0; i < k_cKnownUsers; i++ )
				benchmark::DoNotOptimize( pFriends->GetFriendByIndex( i, k_EFriendFlagFriend ) );
		} ) );
	}
}

void WalkOnce( benchmark::State &state )
{
	CFriendsBench bench;
	bench.Receive( { FriendsList( k_cKnownUsers ) } );
	for ( auto _ : state )
		state.SetIterationTime(
			bench.Time( []( CUser &user ) { benchmark::DoNotOptimize( user.UserFriends().GetOnlineFriendCount() ); } ) );
}

template < int cFriends >
void ReceiveFriends( benchmark::State &state )
{
	CFriendsBench bench;
	const Packets_t rgvecPackets[] = { ListAndStates( cFriends, 0 ), ListAndStates( cFriends, 1 ) };
	int nRound = 0;
	for ( auto _ : state )
	{
		double flSeconds = 0;
		for ( int cDone = 0; cDone < k_cFriendsPerIteration; cDone += cFriends )
			flSeconds += bench.Receive( rgvecPackets[nRound++ % 2] );
		state.SetIterationTime( flSeconds );
	}
}

// As at every logon but the first: the settings name a picture for each friend, and the new engine has none of them.
void ReceiveFriendsWithPictures( benchmark::State &state )
{
	const Packets_t vecList = { FriendsList( k_cFriendsPerIteration ) };
	for ( auto _ : state )
	{
		CFriendsBench bench;
		auto StoreHashes = [&]( bool bPictures ) {
			bench.Time( [&]( CUser &user ) {
				for ( int i = 0; i < k_cFriendsPerIteration; i++ )
					user.UserFriends().GetAvatars().StoreAvatarHash(
						UserNumber( i ), bPictures ? AvatarHash_t{ 1, uint8( i ), uint8( i >> 8 ) } : AvatarHash_t() );
			} );
		};
		StoreHashes( true );
		state.SetIterationTime( bench.Receive( vecList ) );
		StoreHashes( false );  // the other benchmarks share these settings
	}
}

void ParseOnly( benchmark::State &state )
{
	const Packets_t vecPackets = ListAndStates( k_cFriendsPerIteration, 0 );
	auto Parse = []( auto message, const std::string &strPacket ) {
		const size_t cubHeaders = reinterpret_cast< const ProtoBufMsgHeader_t * >( strPacket.data() )->CubBeforeBody();
		benchmark::DoNotOptimize( message.ParseFromArray( strPacket.data() + cubHeaders, strPacket.size() - cubHeaders ) );
	};
	for ( auto _ : state )
	{
		CStopwatch stopwatch;
		Parse( CMsgClientFriendsList(), vecPackets[0] );
		for ( size_t i = 1; i < vecPackets.size(); i++ )
			Parse( CMsgClientPersonaState(), vecPackets[i] );
		state.SetIterationTime( stopwatch.Seconds() );
	}
}

// The longest that a frame may take. All messages of ReceiveFriends can arrive in one.
void FiftyMilliseconds( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( 0.050 );
}

std::string EnterRoom( CTavokID tavokIDRoom, int cMembers )
{
	CClientMsg< MsgClientChatEnter_t > msg( k_EMsgClientChatEnter );
	msg.Body() = { tavokIDRoom, {}, k_EChatRoomTypeMultiUser, {}, {}, 0, k_EChatRoomEnterResponseSuccess, uint32( cMembers ) };
	msg.AddStrData( "Hall" );
	for ( int i = 0; i < cMembers; i++ )
	{
		CUtlBuffer buf;
		KeyValues( "MessageObject", "TavokID", UserNumber( i ).ToUint64() ).WriteAsBinary( buf );
		msg.AddVarData( buf.Base(), buf.TellPut() );
	}
	return std::string( reinterpret_cast< const char * >( msg.PubPkt() ), msg.CubPkt() );
}

template < int cMembers >
void EnterAndLeave( benchmark::State &state )
{
	const CTavokID tavokIDRoom( 9, 0, k_EUniverseBeta, k_EAccountTypeChat );
	const Packets_t vecEnter = { EnterRoom( tavokIDRoom, cMembers ) };
	CFriendsBench bench;
	bench.Receive( PersonaStates( cMembers, 0 ) );
	for ( auto _ : state )
	{
		double flSeconds = 0;
		for ( int cDone = 0; cDone < k_cMembersPerIteration; cDone += cMembers )
		{
			flSeconds += bench.Receive( vecEnter );
			flSeconds += bench.Time( [&]( CUser &user ) {
				if ( user.UserFriends().GetFriendCountFromSource( tavokIDRoom ) != cMembers )
					state.SkipWithError( "the room is not full" );
				user.UserFriends().GetChatRooms().LeaveChatRoom( tavokIDRoom );
			} );
		}
		state.SetIterationTime( flSeconds );
	}
}
}  // namespace

BENCH_AGAINST(
	"GetFriendByIndex for each of 20,000 users", ListByIndex, "one walk over them", WalkOnce, 5.0, k_EBenchClockManual );
BENCH_AGAINST( "a list of 2,000 friends and their states", ReceiveFriends< 2000 >, "ten lists of 200", ReceiveFriends< 200 >, 2.0,
	k_EBenchClockManual );
BENCH_AGAINST(
	"2,000 friends and their states, applied", ReceiveFriends< 2000 >, "only parsed", ParseOnly, k_flNoAim, k_EBenchClockManual );
BENCH_AGAINST(
	"2,000 friends and their states in one frame", ReceiveFriends< 2000 >, "50 ms", FiftyMilliseconds, 1.0, k_EBenchClockManual );
static CComparison s_listWithPictures( { 5, 0.001 }, "a list of 2,000 friends with pictures to fetch", ReceiveFriendsWithPictures,
	"50 ms", FiftyMilliseconds, 1.0, k_EBenchClockManual );
BENCH_AGAINST( "entering and leaving a room of 5,000", EnterAndLeave< 5000 >, "ten rooms of 500", EnterAndLeave< 500 >, 2.0,
	k_EBenchClockManual );

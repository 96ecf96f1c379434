// Two sockets over libnice in one process. The test carries their candidates, and so decides which ways exist.

#include "tests/clientdll/p2p/player.h"

#include "clientdll/p2p/p2psocket.h"
#include "tests/clientdll/p2p/baresocket.h"
#include "tests/support/files.h"
#include "tests/support/spewcapture.h"

#include <cmath>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <ifaddrs.h>
#include <list>
#include <net/if.h>
#include <signal.h>
#include <sys/resource.h>

namespace
{
// Unless it is NULL, this is the machine's list of interfaces.
ifaddrs *s_pPretendedInterfaces = NULL;

class CEnd final : public IP2PLocalCandidatesNotify
{
public:
	explicit CEnd( const netadr_t &adrRelay, EP2PSocketType eType = P2PSOCKET_UDP )
	{
		g_pJingleWrapper->Init( NULL );
		m_pSocket = g_pJingleWrapper->CreateSocket( eType, "", "", NULL, &adrRelay, 0 );
		m_pSocket->SetNotify( this );
		m_pSocket->SetTimeout( 0 );
	}

	~CEnd()
	{
		g_pJingleWrapper->DestroySocket( m_pSocket, false );
		g_pJingleWrapper->Shutdown();
	}

	static void ThinkUntil( const std::function< bool() > &fnCondition )
	{
		WaitUntil( [&] { return sm_fnWhileWaiting(), g_pJingleWrapper->Think(), fnCondition(); } );
	}

	// The candidate of this type on the loopback network.
	Candidate WaitForCandidate( const char *pchType )
	{
		auto BMatches = [&]( const Candidate &candidate ) {
			return candidate.m_pchType == pchType && candidate.m_pchAddress.IndexOf( "127." ) == 0;
		};
		ThinkUntil( [&] { return std::ranges::any_of( m_vecCandidates, BMatches ); } );
		return *std::ranges::find_if( m_vecCandidates, BMatches );
	}

	void Feed( const Candidate &candidate )
	{
		m_pSocket->AddRemoteCandidate( candidate );
		m_pSocket->ConnectToRemoteCandidates();
	}

	// Sends as soon as the socket allows it.
	void ExpectToReach( CEnd &peer )
	{
		ThinkUntil( [&] { return m_pSocket->BIsWritable(); } );
		for ( uint32 cubData = 1; cubData <= 5; cubData++ )
		{
			EXPECT_GT( m_pSocket->Send( "12345", cubData, P2PSOCKET_UDP, false ), 0 );
			CUtlVector< uint8 > vecMessage;
			ThinkUntil( [&] { return peer.m_pSocket->GetMessage( &vecMessage ); } );
			EXPECT_EQ( AsString( vecMessage.Base(), vecMessage.Count() ), std::string( "12345", cubData ) );
		}
	}

	static inline std::function< void() > sm_fnWhileWaiting = [] {};
	IP2PSocket *m_pSocket;

private:
	void NotifyLocalCandidate( IP2PSocket *, const Candidate &candidate ) override { m_vecCandidates.push_back( candidate ); }
	void OnP2PStateChanged( IP2PSocket *, EP2PConnectionState, EP2PConnectionState ) override {}

	std::vector< Candidate > m_vecCandidates;
};

class NiceChannel : public testing::Test, public CWorld
{
protected:
	NiceChannel() : CWorld( { "own-hosts=1" } )
	{
		MakeAccount( *this, "alice" );
		const CPlayer alice( "alice" );
		m_adrRelay.SetFromString( ( Service( "session host" ) + ":4380" ).c_str() );
	}

	netadr_t m_adrRelay;
};

netadr_t AddressOf( const Candidate &candidate )
{
	netadr_t adr;
	adr.SetFromString( candidate.m_pchAddress );
	adr.port = candidate.m_usPort;
	return adr;
}

// A firewall that passes nothing but the traffic between two candidates. Each of them is changed to its address, so that the
// end that is fed the candidate sends there.
class CFirewall
{
public:
	CFirewall( Candidate &first, Candidate &second ) : m_adrFirst( Divert( first ) ), m_adrSecond( Divert( second ) )
	{
		CEnd::sm_fnWhileWaiting = [this] { Forward(); };
	}
	~CFirewall()
	{
		CEnd::sm_fnWhileWaiting = [] {};
	}

	bool m_bOpen = true;
	size_t m_cubMaxDatagram = 65507;

private:
	netadr_t Divert( Candidate &candidate ) const
	{
		const netadr_t adr = AddressOf( candidate );
		candidate.m_pchAddress = "127.0.0.1";
		candidate.m_usPort = m_socket.m_adr.port;
		return adr;
	}

	void Forward()
	{
		for ( std::string strDatagram; !( strDatagram = m_socket.Poll() ).empty(); )
		{
			if ( strDatagram.size() > m_cubMaxDatagram )
				continue;
			if ( m_bOpen && m_socket.m_adrLastSender == m_adrFirst )
				m_socket.SendTo( m_adrSecond, strDatagram );
			else if ( m_bOpen && m_socket.m_adrLastSender == m_adrSecond )
				m_socket.SendTo( m_adrFirst, strDatagram );
		}
	}

	CBareSocket m_socket;
	const netadr_t m_adrFirst;
	const netadr_t m_adrSecond;
};

// A binding request. Its user name is the receiver's and then the sender's, 32 characters in all.
std::string MakeCheck( std::string strUsername )
{
	strUsername.resize( 32, 's' );
	return std::string( "\0\1\0\x24", 4 ) + "a transaction id" + std::string( "\0\6\0\x20", 4 ) + strUsername;
}
}  // namespace

int getifaddrs( ifaddrs **ppList ) noexcept
{
	*ppList = s_pPretendedInterfaces;
	return *ppList ? 0 : reinterpret_cast< decltype( &getifaddrs ) >( dlsym( RTLD_NEXT, "getifaddrs" ) )( ppList );
}

void freeifaddrs( ifaddrs *pList ) noexcept
{
	if ( !s_pPretendedInterfaces )
		reinterpret_cast< decltype( &freeifaddrs ) >( dlsym( RTLD_NEXT, "freeifaddrs" ) )( pList );
}

TEST_F( NiceChannel, AnEndThatIsKnownOnlyByItsRelayAddressSendsUnpaddedPackets )
{
	CEnd hidden( m_adrRelay ), open( m_adrRelay );
	Candidate ofHidden = hidden.WaitForCandidate( "relay" ), ofOpen = open.WaitForCandidate( "local" );
	CFirewall firewall( ofHidden, ofOpen );
	open.Feed( ofHidden );
	hidden.Feed( ofOpen );
	hidden.ExpectToReach( open );
	open.ExpectToReach( hidden );
	EXPECT_TRUE( hidden.m_pSocket->BIsRelayed() && open.m_pSocket->BIsRelayed() );
}

// This takes about 25 seconds, because libnice has its own clock.
TEST_F( NiceChannel, IsDisconnectedWhileThePeerIsSilentAndRecovers )
{
	CEnd first( m_adrRelay ), second( m_adrRelay );
	Candidate ofFirst = first.WaitForCandidate( "local" ), ofSecond = second.WaitForCandidate( "local" );
	CFirewall firewall( ofFirst, ofSecond );
	first.Feed( ofSecond );
	second.Feed( ofFirst );
	first.ExpectToReach( second );

	firewall.m_bOpen = false;
	CEnd::ThinkUntil( [&] { return !first.m_pSocket->BIsWritable() && !second.m_pSocket->BIsWritable(); } );
	firewall.m_bOpen = true;
	first.ExpectToReach( second );
	second.ExpectToReach( first );
}

TEST_F( NiceChannel, ALargeMessageCrossesALineThatLosesPacketsAbove1280Bytes )
{
	CEnd first( m_adrRelay, P2PSOCKET_MIXED ), second( m_adrRelay, P2PSOCKET_MIXED );
	Candidate ofFirst = first.WaitForCandidate( "local" ), ofSecond = second.WaitForCandidate( "local" );
	CFirewall firewall( ofFirst, ofSecond );
	firewall.m_cubMaxDatagram = 1280 - 20 - 8;  // without the headers of IP and UDP
	first.Feed( ofSecond );
	second.Feed( ofFirst );
	CEnd::ThinkUntil( [&] { return first.m_pSocket->BIsWritable(); } );

	const std::string strLarge = RandomBytes( 300'000 );
	first.m_pSocket->Send( strLarge.data(), strLarge.size(), P2PSOCKET_TCP, false );
	CUtlVector< uint8 > vecMessage;
	CEnd::ThinkUntil( [&] { return second.m_pSocket->GetMessage( &vecMessage ); } );
	EXPECT_TRUE( AsString( vecMessage.Base(), vecMessage.Count() ) == strLarge );
}

TEST_F( NiceChannel, ConnectsAfterCandidatesWithEveryKindOfNonsense )
{
	CEnd first( m_adrRelay ), second( m_adrRelay );
	const std::string strLong( 1023, 'x' );
	const std::function< void( Candidate & ) > rgfnSpoil[] = {
		[&]( Candidate &candidate ) { candidate.m_pchUsername = strLong.c_str(); },
		[&]( Candidate &candidate ) { candidate.m_pchPassword = candidate.m_pchType = strLong.c_str(); },
		[]( Candidate &candidate ) { candidate.m_pchUsername = ""; },
		[]( Candidate &candidate ) { candidate.m_pchAddress = "example.org"; },
		[]( Candidate &candidate ) { candidate.m_pchAddress = "::1"; },
		[]( Candidate &candidate ) { candidate.m_pchAddress = "0.0.0.0"; },
		[]( Candidate &candidate ) { candidate.m_pchProtocol = "tcp"; },
		[]( Candidate &candidate ) { candidate.m_flPreference = NAN; },
		[]( Candidate &candidate ) { candidate.m_flPreference = -1e30f; },
		[]( Candidate &candidate ) { candidate.m_flPreference = INFINITY; },
		[]( Candidate &candidate ) { candidate = {}; },
	};
	uint16 usPort = 1;
	for ( const auto &fnSpoil : rgfnSpoil )
	{
		Candidate candidate = MakeCandidate( "127.0.0.1" );
		candidate.m_usPort = usPort++;
		fnSpoil( candidate );
		first.Feed( candidate );
	}

	first.Feed( second.WaitForCandidate( "local" ) );
	second.Feed( first.WaitForCandidate( "local" ) );
	first.ExpectToReach( second );
	second.ExpectToReach( first );
	EXPECT_FALSE( first.m_pSocket->BIsRelayed() );
}

TEST_F( NiceChannel, TriesTheFirst256AddressesOfItsPeer )
{
	CEnd end( m_adrRelay );
	CBareSocket last, tooLate;
	Candidate candidate = MakeCandidate( "127.0.0.1" );
	candidate.m_flPreference = 0;
	for ( candidate.m_usPort = 1; candidate.m_usPort <= 255; candidate.m_usPort++ )
		end.Feed( candidate );

	// The one with the higher preference would be tried first.
	for ( const CBareSocket *pSocket : { &last, &tooLate } )
	{
		candidate.m_flPreference += 0.5;
		candidate.m_usPort = pSocket->m_adr.port;
		end.Feed( candidate );
	}
	CEnd::ThinkUntil( [&] { return !last.Poll().empty(); } );
	EXPECT_EQ( tooLate.Poll(), "" );
}

TEST_F( NiceChannel, ConnectsAfterARepeatedCandidateAndOneThatItsOwnCheckHasOvertaken )
{
	CEnd first( m_adrRelay ), second( m_adrRelay );
	const Candidate ofFirst = first.WaitForCandidate( "local" ), ofSecond = second.WaitForCandidate( "local" );

	// A check to this socket stays open.
	CBareSocket silent;
	Candidate ofNobody = MakeCandidate( "127.0.0.1" );
	ofNobody.m_usPort = silent.m_adr.port;
	first.Feed( ofNobody );
	CEnd::ThinkUntil( [&] { return !silent.Poll().empty(); } );
	first.Feed( ofNobody );

	second.Feed( ofFirst );
	CEnd::ThinkUntil( [&] { return second.m_pSocket->BIsWritable(); } );
	first.Feed( ofSecond );
	first.ExpectToReach( second );
	second.ExpectToReach( first );
}

TEST_F( NiceChannel, DeliversADatagramThatHasTheShapeOfAConnectivityCheck )
{
	CEnd first( m_adrRelay, P2PSOCKET_MIXED ), second( m_adrRelay, P2PSOCKET_MIXED );
	first.Feed( second.WaitForCandidate( "local" ) );
	second.Feed( first.WaitForCandidate( "local" ) );
	first.ExpectToReach( second );

	// Behind the type byte 0, this is a binding request without attributes.
	const uint8 rgubDatagram[19] = { 1 };
	first.m_pSocket->Send( rgubDatagram, sizeof( rgubDatagram ), P2PSOCKET_UDP, false );
	CEnd::ThinkUntil( [&] { return second.m_pSocket->GetNextMessageSize() == sizeof( rgubDatagram ); } );
}

TEST_F( NiceChannel, HearsAnUnknownAddressOnlyAfterACheckWithASignalledName )
{
	using namespace std::string_literals;
	CEnd victim( m_adrRelay, P2PSOCKET_MIXED ), peer( m_adrRelay, P2PSOCKET_MIXED );
	const Candidate ofPeer = peer.WaitForCandidate( "local" );
	const std::string strOfAnotherChannel = peer.WaitForCandidate( "relay" ).m_pchUsername.Get();

	auto Attack = [&]( const char *pchType ) {
		SCOPED_TRACE( pchType );
		const Candidate target = victim.WaitForCandidate( pchType );
		const std::string strName = target.m_pchUsername.Get();
		CBareSocket stranger;
		for ( const std::string &strPacket : { MakeCheck( "made up" ), MakeCheck( strOfAnotherChannel ),
				  MakeCheck( strName.substr( 0, strName.size() - 1 ) + "?" ), "\0\1\0\0without any name"s, "\0forged"s,
				  "\1a segment that would end the stream"s, "\xBE\xEF\xFA\xCE"s } )
			stranger.SendTo( AddressOf( target ), strPacket );

		// So looks a peer whose NAT maps each destination anew. His datagram begins like a check, and follows the stranger's.
		CBareSocket behindNAT;
		const std::string strHonest = "\1 is the first byte of this datagram";
		behindNAT.SendTo( AddressOf( target ), MakeCheck( strName ) );
		behindNAT.SendTo( AddressOf( target ), '\0' + strHonest );

		CUtlVector< uint8 > vecMessage;
		CEnd::ThinkUntil( [&] { return victim.m_pSocket->GetMessage( &vecMessage ) || victim.m_pSocket->IsDead(); } );
		ASSERT_EQ( AsString( vecMessage.Base(), vecMessage.Count() ), strHonest );
		ASSERT_FALSE( victim.m_pSocket->IsDead() );

		// A pair is chosen by answering a check, and the stranger has got neither a check nor an answer.
		CEnd::ThinkUntil( [&] { return !behindNAT.Poll().empty(); } );
		ASSERT_EQ( stranger.Poll(), "" );
	};

	ASSERT_NO_FATAL_FAILURE( Attack( "local" ) );
	ASSERT_NO_FATAL_FAILURE( Attack( "relay" ) );
	victim.Feed( ofPeer );
	peer.Feed( victim.WaitForCandidate( "local" ) );
	victim.ExpectToReach( peer );

	ASSERT_NO_FATAL_FAILURE( Attack( "local" ) );
	ASSERT_NO_FATAL_FAILURE( Attack( "relay" ) );
	EXPECT_EQ( victim.m_pSocket->GetRemoteAddress(), AddressOf( ofPeer ) );
	victim.ExpectToReach( peer );
	peer.ExpectToReach( victim );
}

// Each round starts and stops the transport's thread, and ends both sockets one step later than the round before.
TEST_F( NiceChannel, ASocketMayBeDestroyedAtEveryStageEvenIfItsRelayIsSilent )
{
	const CBareSocket silentRelay;
	const std::string strLarge( 1024 * 1024, 'x' );
	for ( const netadr_t &adrRelay : { m_adrRelay, silentRelay.m_adr } )
	{
		for ( int cSteps = 0; cSteps <= 3; cSteps++ )
		{
			CEnd first( adrRelay, P2PSOCKET_MIXED ), second( adrRelay, P2PSOCKET_MIXED );
			if ( cSteps >= 1 )
			{
				first.Feed( second.WaitForCandidate( "local" ) );
				second.Feed( first.WaitForCandidate( "local" ) );
			}
			if ( cSteps >= 2 )
				first.ExpectToReach( second );
			if ( cSteps >= 3 )
			{
				for ( CEnd *pEnd : { &first, &second, &first, &second } )
					pEnd->m_pSocket->Send( strLarge.data(), strLarge.size(), P2PSOCKET_TCP, false );
				CEnd::ThinkUntil( [&] { return first.m_pSocket->BIsDataAvailable(); } );
			}
		}
	}
}

TEST_F( NiceChannel, ASocketTimesOutWhenDescriptorsRunShort )
{
	CEnd first( m_adrRelay );
	first.WaitForCandidate( "local" );
	const int cOpen = std::ranges::distance( std::filesystem::directory_iterator( "/proc/self/fd" ) );
	const rlimit limit = { rlim_t( cOpen + 128 ), rlim_t( cOpen + 128 ) };
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );

	// An agent uses 64 of them, and takes two descriptors for each.
	static sockaddr_in s_rgAddresses[70];
	static ifaddrs s_rgInterfaces[70];
	for ( uint32 i = 0; i < std::size( s_rgInterfaces ); i++ )
	{
		netadr_t( INADDR_LOOPBACK + 1 + i, 0 ).ToSockadr( &s_rgAddresses[i] );
		s_rgInterfaces[i].ifa_next = std::exchange( s_pPretendedInterfaces, &s_rgInterfaces[i] );
		s_rgInterfaces[i].ifa_name = const_cast< char * >( "eth0" );
		s_rgInterfaces[i].ifa_flags = IFF_UP;
		s_rgInterfaces[i].ifa_addr = reinterpret_cast< sockaddr * >( &s_rgAddresses[i] );
	}

	std::list< CEnd > listEnds;
	for ( int i = 0; i < 30; i++ )
		listEnds.emplace_back( m_adrRelay ).m_pSocket->SetTimeout( 1000 );
	CEnd::ThinkUntil(
		[&] { return std::ranges::all_of( listEnds, []( const CEnd &end ) { return end.m_pSocket->IsDead(); } ); } );
	EXPECT_TRUE( CFileDescriptor( open( "/dev/null", O_RDONLY | O_CLOEXEC ) ).BIsOpen() );
}

TEST_F( NiceChannel, LeavesTheHostsSignalHandlerAlone )
{
	const sighandler_t pfnHandler = []( int ) {};
	const sighandler_t pfnBefore = signal( SIGPIPE, pfnHandler );
	CEnd( m_adrRelay ).WaitForCandidate( "local" );
	EXPECT_EQ( signal( SIGPIPE, pfnBefore ), pfnHandler );
}

TEST( WithoutLibNice, TheLibraryWarnsOnceAndSessionsTimeOut )
{
	// The loader finds this empty file first, and gives up. It reads the variable only when a process starts.
	const CTempDir libraries;
	WriteWholeFile( libraries.Path( "libnice.so.10" ), "" );
	const char *pchPath = getenv( "LD_LIBRARY_PATH" );
	setenv( "LD_LIBRARY_PATH", ( libraries.Path() + ":" + ( pchPath ? pchPath : "" ) ).c_str(), 1 );

	RunHostProcess( [] {
		CWorld world;
		const CTavokID idBob = MakeAccount( world, "bob" );
		MakeAccount( world, "alice" );
		CPlayer alice( "alice" );
		world.Settle();

		CSpewCapture spew;
		EXPECT_TRUE( alice.Send( idBob, "hello" ) );
		WaitUntil( [&] { return spew.Take().find( "Peer-to-peer connections are not available" ) != std::string::npos; } );
		EXPECT_NE( alice.Net().CreateP2PConnectionSocket( idBob, 7, 5, true ), 0u );
		EXPECT_EQ( spew.Take(), "" );

		Advance( 16 );
		EXPECT_EQ( alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorTimeout );
	} );
}

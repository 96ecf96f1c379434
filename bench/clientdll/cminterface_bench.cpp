// The road of an incoming message through a logged-on session, against parsing the same bytes and nothing else.

#include "bench/compare.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "tavokmessages_base.pb.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/fixture/world.h"
#include "tests/support/packets.h"

#include <chrono>

namespace
{
constexpr int k_cMessages = 100000;
constexpr size_t k_cubPreamble = sizeof( ProtoBufMsgHeader_t );

// A request for two client statistics: no job takes it, so it goes the whole way to the session's own handler.
const std::string &Packet()
{
	static const std::string s_strPacket = PacketFromPython( "proto( 5480, field( 1, field( 1, 0 ) + field( 2, 1 ) ) + field( 1, "
															 "field( 1, 4 ) + field( 2, 3 ) ), fixed64( 1, 77 ) )" );
	return s_strPacket;
}

double SecondsOf( const std::function< void() > &fn )
{
	const auto timeStart = std::chrono::steady_clock::now();
	fn();
	return std::chrono::duration< double >( std::chrono::steady_clock::now() - timeStart ).count();
}

void ParseAlone( benchmark::State &state )
{
	const std::string &strPacket = Packet();
	auto ParseAll = [&] {
		for ( int i = 0; i < k_cMessages; i++ )
		{
			uint32 cubHeader;
			memcpy( &cubHeader, strPacket.data() + sizeof( uint32 ), sizeof( cubHeader ) );
			const size_t iBody = k_cubPreamble + cubHeader;

			CMsgProtoBufHeader header;
			CMsgClientRequestedClientStats body;
			if ( !header.ParseFromArray( strPacket.data() + k_cubPreamble, cubHeader ) ||
				!body.ParseFromArray( strPacket.data() + iBody, strPacket.size() - iBody ) )
				Error( "The packet was not parsed\n" );
		}
	};
	for ( auto _ : state )
		state.SetIterationTime( SecondsOf( ParseAll ) );
}

// With the packet objects that a connection makes, and their freeing, which a later frame does.
void ReceiveAll( CCMInterface &session )
{
	const std::string &strPacket = Packet();
	for ( int i = 0; i < k_cMessages; i++ )
	{
		CNetPacket *pPacket = CNetPacket::Alloc();
		pPacket->Init( k_hConnectionOfTests, strPacket.data(), strPacket.size() );
		session.RecvPkt( pPacket );
		pPacket->Release();
	}
	FreeReleasedPackets();
}

void ReceiveInSession( benchmark::State &state )
{
	Packet();
	CWorld::Shared().Service( "account alice" );
	CClient client = CClient::Local();
	client.LogOn( "alice" );
	for ( auto _ : state )
	{
		OnEngine( [&] {
			CCMInterface &session = GTavokEngine().FindUser( client.GetUser() )->GetCMInterface();
			if ( !session.BLoggedOn() )
				Error( "The session is not logged on, and would drop the messages\n" );
			state.SetIterationTime( SecondsOf( [&] { ReceiveAll( session ); } ) );
		} );
	}
}
}  // namespace

BENCH_AGAINST( "RecvPkt, 100,000 small messages", ReceiveInSession, "parsing alone", ParseAlone, 3.0, k_EBenchClockManual );

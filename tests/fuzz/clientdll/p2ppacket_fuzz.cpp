// The packets of a peer, each behind a length byte, for a mixed socket. They reach the pseudo-TCP and the framing.

#include "tests/fuzz/fuzz.h"

#include "tests/fixture/memorytransport.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

static std::string Packet( const char *pchHex )
{
	const std::string strPacket = HexBytes( pchHex );
	return char( strPacket.size() ) + strPacket;
}

static std::vector< std::string > Samples()
{
	// Type, conversation, sequence, acknowledgement, flags, window, two time stamps, data.
	const std::string strConnect = Packet( "01 00000000 00000000 00000000 0002 f000 00000001 00000000 00030100" );
	return { Packet( "00 00 68656c6c6f" ) + Packet( "00 01 07000000 6869" ),
		strConnect + Packet( "01 00000000 00000004 00000004 0000 f000 00000002 00000000 00000003 616263 00000004 61" ) +
			Packet( "01 00000000 00000010 00000004 0000 f000 00000003 00000000 626364" ) };
}

static bool BReadPackets( const uint8 *pubData, uint32 cubData )
{
	CSpewCapture spew;
	CP2PJingleWrapper wrapper( CMemoryTransport::Create );
	wrapper.Init( NULL );
	IP2PSocket *pSocket = wrapper.CreateSocket( P2PSOCKET_MIXED, "", "", NULL, NULL, 0 );
	CMemoryChannel &channel = CMemoryChannel::At( CMemoryChannel::Count() - 1 );
	channel.SetState( k_EP2PConnectionStateDirect );
	pSocket->Send( "to be acknowledged", 18, P2PSOCKET_TCP, false );

	bool bDelivered = false;
	for ( std::string_view rest( reinterpret_cast< const char * >( pubData ), cubData ); !rest.empty(); )
	{
		const std::string_view packet = rest.substr( 1, uint8( rest[0] ) );
		rest.remove_prefix( 1 + packet.size() );
		channel.Receive( packet );
		wrapper.Think();
		for ( CUtlVector< uint8 > vecMessage; pSocket->GetMessage( &vecMessage ); )
			bDelivered = true;
	}

	wrapper.DestroySocket( pSocket, true );
	wrapper.Shutdown();
	return bDelivered;
}

static CFuzzEntry s_entry( "p2ppacket", Samples, BReadPackets );

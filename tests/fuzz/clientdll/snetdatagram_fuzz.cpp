// The datagrams of a peer, each behind a length byte and without its marker, for a direct socket that is connecting.

#include "tests/fuzz/fuzz.h"

#include "clientdll/p2p/snetsocket.h"
#include "tests/fuzz/clientdll/netapifuzz.h"
#include "tests/support/hexbytes.h"

#include <netinet/in.h>

static std::string Datagram( const char *pchHex )
{
	const std::string strDatagram = HexBytes( pchHex );
	return char( strDatagram.size() ) + strDatagram;
}

// Version, type, destination, source, acknowledgement, sequence, body. The reader fills in a destination of 0.
static std::vector< std::string > Samples()
{
	const std::string strHandshake = Datagram( "01 02 00000000 00000000 01000000 00000000 11223344" ) +
		Datagram( "01 04 00000000 09000000 02000000 01000000 2a00000000000000" );
	const std::string strData = Datagram( "01 05 00000000 09000000 02000000 02000000 03000000 616263" );
	return { strHandshake + strData + Datagram( "01 07 00000000 09000000 03000000 00000000" ),
		strHandshake + strData + Datagram( "01 06 00000000 09000000 02000000 03000000" ) };
}

static bool BProcess( const uint8 *pubData, uint32 cubData )
{
	constexpr netadr_t k_adrPeer( INADDR_LOOPBACK, 9 );  // the port on which everything is discarded
	return BWithListenSocket( [&]( CClientNetworkingAPI &api, SNetListenSocket_t ) {
		const SNetSocket_t hSocket = api.CreateConnectionSocket( k_adrPeer.ip, k_adrPeer.port, 0 );
		bool bDelivered = false;
		for ( std::span< const uint8 > rest( pubData, cubData ); !rest.empty(); )
		{
			std::vector< uint8 > vecDatagram( rest.begin() + 1, rest.begin() + std::min< size_t >( 1 + rest[0], rest.size() ) );
			rest = rest.subspan( 1 + vecDatagram.size() );
			if ( vecDatagram.size() >= sizeof( SNetMsgHeader_t ) && vecDatagram[offsetof( SNetMsgHeader_t, m_unDestID )] == 0 )
				memcpy( &vecDatagram[offsetof( SNetMsgHeader_t, m_unDestID )], &hSocket, sizeof( hSocket ) );
			api.OnDatagram( NULL, k_adrPeer, vecDatagram );

			uint8 rgubData[16];
			for ( uint32 cubMsg; api.RetrieveDataFromSocket( hSocket, rgubData, sizeof( rgubData ), &cubMsg ); )
				bDelivered = true;
		}
		api.DestroySocket( hSocket, false );
		return bDelivered;
	} );
}

static CFuzzEntry s_entry( "snetdatagram", Samples, BProcess );

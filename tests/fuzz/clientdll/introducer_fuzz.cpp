#include "tests/fuzz/fuzz.h"

#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseusermessages.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/clientdll/netapifuzz.h"

// The message's length field, and then its payload.
static std::vector< std::string > Samples()
{
	TrackerHeader_t header;
	header.m_eKind = TrackerToClientRelayRemoteCandidates;
	header.m_tavokIDRemote = CTavokID( 1002, k_EUniverseBeta, k_EAccountTypeIndividual );
	header.m_ulLocalKey = uint64( 7 ) << 32;

	CUtlBuffer buf;
	WriteTrackerPayload( header, { "zorvop2p", "udp", "10.0.0.7", 2000, 1.0f, "user", "", "local", "eth0" }, buf );
	const uint32 cubPayload = buf.TellPut();
	return { AsString( reinterpret_cast< const uint8 * >( &cubPayload ), 4 ) +
		AsString( static_cast< uint8 * >( buf.Base() ), cubPayload ) };
}

static bool BIntroduce( const uint8 *pubData, uint32 cubData )
{
	const auto pBody = std::make_unique< MsgClientP2PIntroducerData_t >();
	CUtlBuffer buf;
	buf.Put( pubData, cubData );
	pBody->m_cubDataLen = buf.GetUnsignedInt();
	buf.GetUpTo( pBody->m_Data, sizeof( pBody->m_Data ) );

	// A sender's key is accepted only once.
	static uint64 s_ulKey;
	memcpy( pBody->m_Data + offsetof( TrackerHeader_t, m_ulRemoteKey ), &++s_ulKey, sizeof( s_ulKey ) );

	return BWithListenSocket( [&]( CClientNetworkingAPI &api, SNetListenSocket_t ) {
		api.OnIntroducerMessage( CTavokID(), *pBody );
		return CMemoryChannel::Count() > 0 && !CMemoryChannel::At( 0 ).m_vecRemoteCandidates.empty();
	} );
}

static CFuzzEntry s_entry( "introducer", Samples, BIntroduce );

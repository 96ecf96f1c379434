// Sockets to a user. Each end has a key: the listening end's names its app and virtual port, the connecting end's is
// random. The listening end makes its socket when the first candidates for its key arrive.

#include "clientdll/p2p/clientnetworkingapi.h"

#include "clientdll/engine/apidebug.h"
#include "clientdll/p2p/snetsocket.h"
#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseuser.h"
#include "core0/system.h"

#include <algorithm>

static constexpr int32 k_cSecAcceptedTimeout = 20;
static constexpr int k_cMaxDialsOfOneUser = 8;  // that are still connecting

SNetSocket_t CClientNetworkingAPI::CreateP2PConnectionSocket(
	CTavokID tavokIDTarget, int32 nVirtualPort, int32 cSecTimeout, bool bAllowRelay )
{
	if ( !tavokIDTarget.IsValid() )
	{
		if ( g_bAPIDebuggingActive )
			APIWarning( "CreateP2PConnectionSocket() failed, invalid tavokID %s passed in\n", tavokIDTarget.FormatText() );
		return 0;
	}

	const SNetSocketOwner_t owner = GetCaller();
	const uint64 ulLocalKey = uint64( WeakRandomInt( 0, INT32_MAX ) ) << 32 | WeakRandomInt( 0, INT32_MAX );
	const P2PEnds_t ends = { tavokIDTarget, MakeListenKey( nVirtualPort, owner.m_nAppID ), ulLocalKey };
	const CSNetSocket *pSocket = CreateP2PSNetSocket( owner, ends, nVirtualPort, cSecTimeout, bAllowRelay );
	if ( !pSocket )
		return 0;

	LogNetAPI( "CreateP2PConnectionSocket() %s starting connection to %s on new socket #%d vport %d\n",
		m_user.GetTavokID().FormatText(), tavokIDTarget.FormatText(), pSocket->GetHandle(), nVirtualPort );
	return pSocket->GetHandle();
}

CSNetSocket *CClientNetworkingAPI::CreateP2PSNetSocket(
	const SNetSocketOwner_t &owner, const P2PEnds_t &ends, uint32 unVirtualPort, int32 cSecTimeout, bool bAllowRelay )
{
	CSNetSocket *pSocket = AddSocket( owner );
	if ( !pSocket )
		return NULL;

	m_mapSNetSocketsByRemote.InsertOrOverwrite( ends, pSocket->GetHandle() );
	IP2PSocket *pTransport =
		CreateTransport( P2PSOCKET_UDP, m_user.GetTavokID().FormatText(), ends.m_tavokIDRemote.FormatText(), bAllowRelay );
	pTransport->SetTimeout( std::clamp< int64 >( int64( cSecTimeout ) * 1000, 0, INT32_MAX ) );
	pSocket->ConnectP2P( pTransport, ends.m_tavokIDRemote, ends.m_ulLocalKey, ends.m_ulRemoteKey, unVirtualPort );
	return pSocket;
}

void CClientNetworkingAPI::OnIntroducerMessage( CTavokID tavokIDInHeader, const MsgClientP2PIntroducerData_t &body )
{
	const std::span< const uint8 > payload = GetTrackerPayload( body );
	if ( payload.size() < sizeof( ETrackerMsgKind ) )
		return;

	switch ( const ETrackerMsgKind eKind = ReadTrackerHeader( payload ).m_eKind )
	{
	case _ClientToTrackerAddLocalCandidates:
		return AssertMsg( false, "Received unexpected introducer message _ClientToTrackerAddLocalCandidates\n" );
	case TrackerToClientRequestConnectionNack:
		return LogNetAPI( "Received connection nack from %s, connection attempt denied", tavokIDInHeader.FormatText() );
	case TrackerToClientRelayRemoteCandidates:
		return ReceiveRemoteCandidates( payload );
	default:
		return AssertMsg( false, "Received unexpected introducer message %d\n", eKind );
	}
}

void CClientNetworkingAPI::ReceiveRemoteCandidates( std::span< const uint8 > payload )
{
	const TrackerHeader_t header = ReadTrackerHeader( payload );
	if ( payload.size() < sizeof( header ) )
	{
		return LogNetAPI( "Ignoring malformed RemoteCandidates packet, got %d bytes when expecting %d\n", int( payload.size() ),
			int( sizeof( header ) ) );
	}

	LogNetAPI( "ReceiveRemoteCandidates() %s received candidates from %s, %llu\n", m_user.GetTavokID().FormatText(),
		header.m_tavokIDRemote.FormatText(), header.m_ulRemoteKey );
	if ( CSNetSocket *pSocket = FindOrAcceptSocket( header ) )
		return pSocket->OnRemoteCandidates( payload.subspan( sizeof( header ) ), header.m_usCandidateBlobSize );

	// Nothing is sent back. The other end waits for its timeout.
	LogNetAPI( "ReceiveRemoteCandidates() %s refusing connection from %s, %llu\n", m_user.GetTavokID().FormatText(),
		header.m_tavokIDRemote.FormatText(), header.m_ulRemoteKey );
}

CSNetSocket *CClientNetworkingAPI::FindOrAcceptSocket( const TrackerHeader_t &header )
{
	const P2PEnds_t ends = { header.m_tavokIDRemote, header.m_ulRemoteKey, header.m_ulLocalKey };
	if ( const SNetSocket_t *phSocket = m_mapSNetSocketsByRemote.FindElement( ends ) )
		return FindSocket( *phSocket );

	auto BIsDialOfThisUser = [&]( const auto &pSocket ) {
		return pSocket->GetOwner().m_hListenSocket && pSocket->BIsConnecting() &&
			pSocket->GetRemoteUser() == ends.m_tavokIDRemote;
	};
	if ( std::ranges::count_if( m_listSNetSockets, BIsDialOfThisUser ) >= k_cMaxDialsOfOneUser )
		return NULL;

	for ( const auto &pListener : m_listSNetListenSockets )
	{
		if ( pListener->GetListenKey() != header.m_ulLocalKey )
			continue;

		CSNetSocket *pSocket = CreateP2PSNetSocket(
			pListener->GetOwner(), ends, pListener->GetVirtualPort(), k_cSecAcceptedTimeout, pListener->BAllowsRelay() );
		if ( pSocket )
		{
			LogNetAPI( "ReceiveRemoteCandidates( #%d ) %s, %llu accepting connection from %s\n", pSocket->GetHandle(),
				m_user.GetTavokID().FormatText(), pListener->GetListenKey(), ends.m_tavokIDRemote.FormatText() );
		}
		return pSocket;
	}
	return NULL;
}

// What only a P2P socket does: it trades candidates with its peer, and watches and reads its transport.

#include "clientdll/p2p/snetsocket.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/convar.h"
#include "core1/utlbuffer.h"

// With 0, the timer stops reading the transport, and messages wait until BIsDataAvailable or
// BRetrieveData reads it.
static ConVar s_incomingCheck( "net_incomingcheck", "1" );

void CSNetSocket::ConnectP2P(
	IP2PSocket *pTransport, CTavokID tavokIDRemote, uint64 ulLocalKey, uint64 ulRemoteKey, uint32 unVirtualPort )
{
	m_pP2PSocket = pTransport;
	m_pP2PSocket->SetNotify( this );
	m_TavokIDRemote = tavokIDRemote;
	m_ulLocalKey = ulLocalKey;
	m_ulRemoteKey = ulRemoteKey;
	m_unVirtualPort = unVirtualPort;
	SetState( k_ESNetSocketStateConnecting );
	// The timer fires once per Schedule, so CheckP2PTransport arms it again on each pass, 50 ms
	// apart.
	m_StateCheckTimer.Schedule( k_cMicroSecBetweenChecks );
}

void CSNetSocket::NotifyLocalCandidate( IP2PSocket *, const Candidate &candidate )
{
	AssertAs( m_TavokIDRemote.IsValid(), "pSNetSocket->m_TavokIDRemote.IsValid()" );
	CBaseUser &user = m_api.GetUser();
	netadr_t adrRelay;
	user.GetCMInterface().GetRelayServerAddress( &adrRelay );

	TrackerHeader_t header;
	header.m_tavokIDLocal = user.GetTavokID();
	header.m_tavokIDRemote = m_TavokIDRemote;
	header.m_ulLocalKey = m_ulLocalKey;
	header.m_ulRemoteKey = m_ulRemoteKey;
	header.m_bDialing = 1;
	header.SetRelayServer( adrRelay );

	CUtlBuffer bufPayload;
	WriteTrackerPayload( header, candidate, bufPayload );
	user.SendMsgWithPayload( k_EIntroducerRoutingNetworking, bufPayload.Base(), bufPayload.TellPut() );
	LogNetAPI( "OnP2PLocalCandidateFound( #%d, %s ) %s, %llu sending candidates to %s, %llu\n", m_hSocket,
		candidate.m_pchAddress.Get(), user.GetTavokID().FormatText(), m_ulLocalKey, m_TavokIDRemote.FormatText(), m_ulRemoteKey );

	// Candidates arrive one by one, and only the first moves the state. If the peer's candidates
	// came earlier, the state must not step back, because CheckP2PTransport connects only from
	// k_ESNetSocketStateRemoteCandidatesReceived.
	if ( m_eState == k_ESNetSocketStateConnecting )
		SetState( k_ESNetSocketStateLocalCandidatesSent );
}

void CSNetSocket::OnRemoteCandidates( std::span< const uint8 > blob, uint32 cubClaimed )
{
	// After 65,535 sockets, the handle in an old entry of the API's map can name a direct socket.
	if ( !m_pP2PSocket )
		return;

	// Candidates may still arrive once the socket is connected. The check keeps them from pulling
	// it back into a connecting state, in which PumpP2PSocket reads nothing.
	if ( BIsConnecting() )
		SetState( k_ESNetSocketStateRemoteCandidatesReceived );
	if ( blob.size() != cubClaimed )
	{
		AssertAs( false, "pMsg->m_usCandidateBlobSize == cubMsg - sizeof( TrackerToClientRelayRemoteCandidates )" );
		return LogNetAPI(
			"Ignoring malformed RemoteCandidates packet, got %d bytes when expecting %d\n", int( blob.size() ), cubClaimed );
	}

	// The whole blob is handed over before the transport is told to connect, so it starts with
	// every candidate in it.
	for ( const Candidate &candidate : CandidatesFromBlob( blob ) )
		m_pP2PSocket->AddRemoteCandidate( candidate );
	m_pP2PSocket->ConnectToRemoteCandidates();
}

void CSNetSocket::OnP2PStateChanged( IP2PSocket *, EP2PConnectionState eNewState, EP2PConnectionState eOldState )
{
	// This only feeds the statistics. The socket's own state follows from polling in
	// CheckP2PTransport.
	m_api.UpdateP2PConnectionStats( eNewState, eOldState );
}

void CSNetSocket::CheckP2PTransport()
{
	if ( m_pP2PSocket->BConnectionDescriptionChanged() )
	{
		LogNetAPI( "P2P socket #%d now using connection '%s' (read/write/dead/reason %d/%d/%d/%s)\n", m_hSocket,
			m_pP2PSocket->GetConnectionDescription(), m_pP2PSocket->BIsReadable(), m_pP2PSocket->BIsWritable(),
			m_pP2PSocket->IsDead(), m_pP2PSocket->GetDisconnectReasonString() );
	}

	// Tested before the pump below, so a socket that becomes connected in this pass can read
	// waiting messages at once.
	if ( m_eState == k_ESNetSocketStateRemoteCandidatesReceived && m_pP2PSocket->BIsWritable() && m_pP2PSocket->BIsReadable() )
		SetState( k_ESNetSocketStateConnected );
	if ( m_pP2PSocket->IsDead() )
		return OnTransportDied();

	// Armed before the pump, since a message may close this socket, and scheduling afterwards
	// would restart the timer of a closed one. A dead transport has returned above, which ends the
	// polling.
	m_StateCheckTimer.Schedule( k_cMicroSecBetweenChecks );
	if ( s_incomingCheck.GetBool() )
		PumpP2PSocket();
}

void CSNetSocket::OnTransportDied()
{
	// A state above k_ESNetSocketStateClosed already tells why the socket failed, so it is kept.
	if ( m_eState == k_ESNetSocketStateConnected || BIsConnecting() )
		SetState( k_ESNetSocketStateClosedByRemote );
	else if ( !BHasFailed() )
		SetState( k_ESNetSocketStateLost );

	LogNetAPI( "P2P socket #%d (%s<->%s) disconnected due to %s\n", m_hSocket, m_api.GetUser().GetTavokID().FormatText(),
		m_TavokIDRemote.FormatText(), m_pP2PSocket->GetDisconnectReasonString() );
	// Destruction is queued because this still runs inside the socket's own timer callback.
	m_api.QueueSocketForDestroy( m_hSocket );
}

void CSNetSocket::PumpP2PSocket()
{
	// The peer may be connected a moment earlier. If its data were read now, it would be acknowledged and then discarded.
	if ( BIsConnecting() )
		return;

	// A message may destroy this socket, which clears the pointer.
	CUtlVector< uint8 > vecMessage;
	while ( m_pP2PSocket && m_pP2PSocket->GetMessage( &vecMessage ) )
	{
		constexpr int k_cubMarker = sizeof( k_nMarkerSingle );
		// Nothing follows the marker in such a message, so it is skipped and the loop goes on. The
		// shortest useful one has 22 bytes: 4 of marker and 18 of header.
		if ( vecMessage.Count() <= k_cubMarker )
			continue;

		CUtlBuffer buf( vecMessage.Base() + k_cubMarker, vecMessage.Count() - k_cubMarker, CUtlBuffer::READ_ONLY );
		SNetMsgHeader_t header;
		// The transport has already done the connecting, so the two client messages of the direct
		// handshake are dropped here. m_adrRemote is never set on a P2P socket and only fills the
		// parameter.
		if ( header.BRead( buf ) && header.m_eType != k_ESNetMsgTypeConnectRequest && header.m_eType != k_ESNetMsgTypeConnect )
			Process( m_adrRemote, header, buf );
	}
}

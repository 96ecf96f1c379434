// What sessions say through the service: candidates and refusals to each other, and reports to the service itself.

#include "clientdll/p2p/p2pnetworkingsession.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/messagejob.h"
#include "core1/utlbuffer.h"
#include "public/callbacks/p2p.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr int64 k_cMicroSecBetweenRequestCallbacks = 1000000;
constexpr int k_cMaxCandidatesInRequest = 32;  // the newest

// What the report at the end of a session says about this end's router.
enum ENATClass
{
	k_ENATClassNoLocalAddress = 1,
	k_ENATClassNoSTUNAddress = 2,
	k_ENATClassOpen = 3,
	k_ENATClassTranslated = 7,
	k_ENATClassOpenButTimedOut = 9,
};

// Sends one of the two messages that the service passes on to another user.
template < class TBody >
bool BSendToPeer( CBaseUser &user, CProtoBufMsg< TBody > &msg, AppId_t nAppID, CTavokID tavokIDRemote )
{
	msg.Hdr().set_routing_appid( nAppID );
	msg.Body().set_app_id( nAppID );
	msg.Body().set_tavok_id_src( user.GetTavokID().ToUint64() );
	msg.Body().set_tavok_id_dest( tavokIDRemote.ToUint64() );
	return user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

template < class TBody >
void SendReport( CBaseUser &user, CProtoBufMsg< TBody > &msg, AppId_t nAppID, CTavokID tavokIDRemote )
{
	msg.Hdr().set_routing_appid( nAppID );
	msg.Body().set_appid( nAppID );
	msg.Body().set_tavokid_remote( tavokIDRemote.ToUint64() );
	user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

void OnConnectionInfo( CBaseUser &user, CProtoBufMsg< CMsgClientP2PConnectionInfo > &msg )
{
	const AppId_t nAppID = msg.Body().app_id();
	const CTavokID tavokIDRemote( msg.Body().tavok_id_src() );
	if ( g_pTavokEngine->BAppIDHasPipe( nAppID ) )
	{
		const std::string &strCandidate = msg.Body().candidate();
		return user.GetClientNetworkingAPI().GetOrCreateP2PSession( nAppID ).P2PConnectionInfoArrived(
			tavokIDRemote, { reinterpret_cast< const uint8 * >( strCandidate.data() ), strCandidate.size() } );
	}

	CProtoBufMsg< CMsgClientP2PConnectionFailInfo > msgFail( k_EMsgClientP2PConnectionFailInfo );
	msgFail.Body().set_ep2p_session_error( k_EP2PSessionErrorNotRunningApp );
	BSendToPeer( user, msgFail, nAppID, tavokIDRemote );
}

void OnConnectionFailInfo( CBaseUser &user, CProtoBufMsg< CMsgClientP2PConnectionFailInfo > &msg )
{
	CClientNetworkingAPI &api = user.GetClientNetworkingAPI();
	const AppId_t nAppID = msg.Body().app_id();
	const CTavokID tavokIDRemote( msg.Body().tavok_id_src() );
	if ( api.BHasP2PConnection( nAppID, tavokIDRemote ) )
		api.GetOrCreateP2PSession( nAppID ).P2PConnectFailed(
			tavokIDRemote, EP2PSessionError( msg.Body().ep2p_session_error() ) );
}

const CMessageJobType s_connectionInfo( "CClientJobP2PConnectionInfo", k_EMsgClientP2PConnectionInfo, OnConnectionInfo );
const CMessageJobType s_failInfo( "CClientJobP2PConnectionFailInfo", k_EMsgClientP2PConnectionFailInfo, OnConnectionFailInfo );
}  // namespace

void CP2PNetworkingSession::NotifyLocalCandidate( IP2PSocket *pSocket, const Candidate &candidate )
{
	P2PConnection_t *pConnection = FindConnection( pSocket );
	if ( !pConnection )
		return LogNetAPI( "NotifyLocalCandidate() got candidates, but not connecting to anyone... ignore\n" );

	pConnection->m_attempt.m_vecLocalCandidates.AddToTail( candidate );
	SendCandidate( pConnection->m_tavokIDRemote, candidate );

	const bool bLocal = Q_stricmp( candidate.m_pchType, k_szCandidateTypeLocal ) == 0;
	if ( Q_stricmp( candidate.m_pchProtocol, "udp" ) != 0 || !( bLocal || candidate.m_pchType == k_szCandidateTypeSTUN ) )
		return;

	netadr_t adr;
	adr.SetFromString( candidate.m_pchAddress );
	CUtlVector< netadr_t > &vecAddresses = bLocal ? pConnection->m_vecLocalUDPAddresses : pConnection->m_vecSTUNAddresses;
	if ( !vecAddresses.HasElement( adr ) )
		vecAddresses.AddToTail( adr );
}

void CP2PNetworkingSession::SendCandidate( CTavokID tavokIDRemote, const Candidate &candidate )
{
	CUtlBuffer buf;
	CandidateToBuffer( candidate, buf );
	CProtoBufMsg< CMsgClientP2PConnectionInfo > msg( k_EMsgClientP2PConnectionInfo );
	msg.Body().set_candidate( buf.Base(), buf.TellPut() );
	const bool bSent = BSendToPeer( m_user, msg, m_nAppID, tavokIDRemote );
	LogNetAPI( "NotifyLocalCandidate() to %s (%u bytes, %s) - address: %s, type: %s\n", tavokIDRemote.FormatText(), buf.TellPut(),
		bSent ? "sent" : "not sent", candidate.m_pchAddress.Get(), candidate.m_pchType.Get() );
}

void CP2PNetworkingSession::P2PConnectionInfoArrived( CTavokID tavokIDRemote, std::span< const uint8 > candidateBytes )
{
	m_cConnectFailures = 0;

	// A damaged record needs no test here: the channel skips a candidate that it cannot use.
	const uint32 cubCandidate = candidateBytes.size();
	CUtlBuffer buf;
	buf.Put( candidateBytes.data(), cubCandidate );
	Candidate candidate;
	CandidateFromBuffer( &candidate, buf );

	if ( !BHasP2PConnection( tavokIDRemote ) && !m_treeTimedOutConnections.HasElement( tavokIDRemote ) )
	{
		AddToRequest( tavokIDRemote, std::move( candidate ) );
		return LogNetAPI( "P2PConnectionInfoArrived() candidates from %s pending connection (%u bytes)\n",
			tavokIDRemote.FormatText(), cubCandidate );
	}

	P2PConnection_t &connection = GetOrCreateP2PConnection( tavokIDRemote );
	EstablishP2PConnection( connection );

	// If the peer's game has crashed and was started again, the peer has a new socket, but our socket would still send to the
	// old one. So our side gets a new socket too. The last byte of the generation is ignored, because some clients count in it
	// how often the same socket has gathered candidates.
	const uint32 unGeneration = candidate.m_unGeneration;
	bool bNewPeerSocket = false;
	if ( buf.IsValid() )
	{
		const Attempt_t &attempt = connection.m_attempt;
		bNewPeerSocket = ( attempt.m_nRemoteGeneration.value_or( unGeneration ) ^ unGeneration ) >> 8 != 0;
		if ( attempt.m_bHasConnected && bNewPeerSocket )
			GiveNewSocket( connection );
		connection.m_attempt.m_nRemoteGeneration = unGeneration;
	}
	connection.m_pP2PSocket->AddRemoteCandidate( candidate );
	connection.m_pP2PSocket->ConnectToRemoteCandidates();
	LogNetAPI( "P2PConnectionInfoArrived() candidate from %s existing connection (%u bytes) - address: %s, type: %s\n",
		tavokIDRemote.FormatText(), cubCandidate, candidate.m_pchAddress.Get(), candidate.m_pchType.Get() );

	const bool bFailed = std::exchange( connection.m_eP2PSessionError, k_EP2PSessionErrorNone ) != k_EP2PSessionErrorNone;
	if ( !std::exchange( connection.m_bInfoReceivedFromRemote, true ) || bFailed || bNewPeerSocket )
		OnPeerIsBack( connection );
	m_treeTimedOutConnections.Remove( tavokIDRemote );
}

// After a failure, or when the peer or its new socket is first heard, our socket gets its full time to connect. The peer's client
// may have refused our candidates, forgotten them because its game was slow to accept, or not been logged on, so they are sent
// once more.
void CP2PNetworkingSession::OnPeerIsBack( P2PConnection_t &connection )
{
	connection.m_attempt.m_timeUnwriteableSince.SetToServerTime();
	connection.m_pP2PSocket->SetTimeout( connection.m_pP2PSocket->GetTimeout() );  // counts anew
	for ( const Candidate &candidate : connection.m_attempt.m_vecLocalCandidates )
		SendCandidate( connection.m_tavokIDRemote, candidate );
}

// Tells the game at the first candidate, and after that at most once a second.
void CP2PNetworkingSession::AddToRequest( CTavokID tavokIDRemote, Candidate candidate )
{
	P2PConnectionRequest_t &request = m_mapP2PConnectionRequests.FindOrInsert( tavokIDRemote );
	request.m_vecQueuedCandidates.AddToTail( std::move( candidate ) );
	if ( request.m_vecQueuedCandidates.Count() > k_cMaxCandidatesInRequest )
		request.m_vecQueuedCandidates.Remove( 0 );
	if ( request.m_vecQueuedCandidates.Count() > 1 &&
		request.m_timeLastSessionRequest.GetMicroSecsPassed() < k_cMicroSecBetweenRequestCallbacks )
		return;

	request.m_timeLastSessionRequest.SetToServerTime();
	m_user.PostCallbackToApp( m_nAppID, P2PSessionIncoming_t{ tavokIDRemote } );
}

void CP2PNetworkingSession::SendP2PSessionStarted( const P2PConnection_t &connection )
{
	CProtoBufMsg< CMsgClientUDSP2PSessionStarted > msg( k_EMsgClientUDSP2PSessionStarted );
	SendReport( m_user, msg, m_nAppID, connection.m_tavokIDRemote );
}

void CP2PNetworkingSession::SendP2PSessionEnded( const P2PConnection_t &connection )
{
	CProtoBufMsg< CMsgClientUDSP2PSessionEnded > msg( k_EMsgClientUDSP2PSessionEnded );
	msg.Body().set_session_error( connection.m_eP2PSessionError );
	msg.Body().set_nattype( connection.ClassifyNAT() );
	msg.Body().set_bytes_recv( connection.m_direct.m_cubRecv );
	msg.Body().set_bytes_sent( connection.m_direct.m_cubSent );
	msg.Body().set_bytes_sent_relay( connection.m_relayed.m_cubSent );
	msg.Body().set_bytes_recv_relay( connection.m_relayed.m_cubRecv );
	msg.Body().set_time_to_connect_ms( connection.m_msTimeToConnect );
	SendReport( m_user, msg, m_nAppID, connection.m_tavokIDRemote );
}

int CP2PNetworkingSession::P2PConnection_t::ClassifyNAT() const
{
	if ( m_vecLocalUDPAddresses.IsEmpty() )
		return k_ENATClassNoLocalAddress;
	if ( m_vecSTUNAddresses.IsEmpty() )
		return k_ENATClassNoSTUNAddress;

	for ( const netadr_t &adrLocal : m_vecLocalUDPAddresses )
	{
		if ( m_vecSTUNAddresses.HasElement( adrLocal ) )
			return m_eP2PSessionError == k_EP2PSessionErrorTimeout ? k_ENATClassOpenButTimedOut : k_ENATClassOpen;
	}
	return k_ENATClassTranslated;
}

/*
 * Decides when a connection gets its socket, when it counts as failed and when its record goes
 * away. GetOrCreateP2PConnection finds or makes a record in m_mapP2PConnections, and either starts
 * it at once or puts the user in m_vecConnectionToEstablish, from which
 * ResumeQueuedConnectionAttempts takes it later. The socket reports back through
 * OnP2PStateChanged, which sends what was queued. One timer starts waiting attempts, the other
 * looks for expired deadlines. A record holds its socket by plain pointer, so EndConnection has to
 * run before the record is removed.
 */
#include "clientdll/p2p/p2pnetworkingsession.h"

#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/callbacks/p2p.h"

namespace
{
// Both are in seconds. The first also limits how long a request waits for the game's answer and
// how long a socket may stay unwriteable.
ConVar s_connectTimeout( "p2p_connecttimeout", "15" );
ConVar s_unusedTimeout( "p2p_unusedtimeout", "120" );

constexpr int k_cMaxOutstandingAttempts = 4;
constexpr int64 k_cMicroSecBetweenQueuedAttempts = 100000;
constexpr uint32 k_cMillisecSocketTimeout = 20000;

int MillisecSince( CSTime time )
{
	// Rounds down, so 1999 microseconds give 1. The int has room for about 24 days.
	return int( time.GetMicroSecsPassed() / 1000 );
}
}  // namespace

const char *PchNameFromEP2PSessionError( EP2PSessionError eError )
{
	// Indexed by the enum's value, so the order of the names must match it.
	static constexpr const char *k_rgpchNames[] = {
		"k_EP2PSessionErrorNone",
		"k_EP2PSessionErrorNotRunningApp",
		"k_EP2PSessionErrorNoRightsToApp",
		"k_EP2PSessionErrorDestinationNotLoggedIn",
		"k_EP2PSessionErrorTimeout",
	};
	// The cast turns a negative value into a huge one, so one comparison covers both ends: -1
	// becomes 4294967295 and fails just as 5 does.
	if ( uint32( eError ) < std::size( k_rgpchNames ) )
		return k_rgpchNames[eError];

	AssertMsg( false, "Missing String for %s (%d)", "EP2PSessionError", eError );
	return "Unknown";
}

CP2PNetworkingSession::CP2PNetworkingSession( CClientNetworkingAPI &api, AppId_t nAppID )
	: m_api( api ), m_user( api.GetUser() ), m_nAppID( nAppID )
{
	// A negative setting counts as 0 here. This starts the first check; from then on
	// ScheduledTimeoutCheck schedules itself.
	m_TimeoutTimer.Schedule( std::max( s_connectTimeout.GetInt(), 0 ) * k_cMicroSecPerSecond );
}

void CP2PNetworkingSession::CloseAllP2PConnections()
{
	for ( const auto &[tavokIDRemote, pConnection] : m_mapP2PConnections )
		EndConnection( *pConnection );
	m_mapP2PConnections.Purge();
}

// The caller removes the record.
void CP2PNetworkingSession::EndConnection( P2PConnection_t &connection )
{
	SendP2PSessionEnded( connection );
	if ( connection.m_pP2PSocket )
		g_pJingleWrapper->DestroySocket( connection.m_pP2PSocket, true );
	connection.m_pP2PSocket = NULL;
}

bool CP2PNetworkingSession::BIsValidOrWarn( CTavokID tavokIDRemote, const char *pchOperation )
{
	if ( tavokIDRemote.IsValid() )
		return true;

	LogNetAPIWarning( "%s() failed, invalid tavokID %s\n", pchOperation, tavokIDRemote.FormatText() );
	return false;
}

// The map holds pointers to the records, so a record stays at its address while others are added.
// The result is good until this user's entry is removed.
auto CP2PNetworkingSession::FindConnection( CTavokID tavokIDRemote ) const -> P2PConnection_t *
{
	const auto *ppConnection = m_mapP2PConnections.FindElement( tavokIDRemote );
	return ppConnection ? ppConnection->get() : NULL;
}

auto CP2PNetworkingSession::FindConnection( const IP2PSocket *pSocket ) const -> P2PConnection_t *
{
	for ( const auto &[tavokIDRemote, pConnection] : m_mapP2PConnections )
	{
		if ( pConnection->m_pP2PSocket == pSocket )
			return pConnection.get();
	}
	return NULL;
}

auto CP2PNetworkingSession::GetOrCreateP2PConnection( CTavokID tavokIDRemote ) -> P2PConnection_t &
{
	P2PConnection_t *pConnection = FindConnection( tavokIDRemote );
	// Only a dead socket is replaced here. A connection that has failed but whose socket is not
	// dead is returned as it is, error included.
	if ( pConnection && pConnection->m_pP2PSocket && pConnection->m_pP2PSocket->IsDead() )
	{
		// What the old socket still holds would go with it. An empty message there ends the connection.
		while ( BReadIncomingPacket( *pConnection, std::nullopt ) )
		{}
		// Looked up again because the loop may have closed the connection and deleted its record.
		// In that case a new record is made below.
		pConnection = FindConnection( tavokIDRemote );
		if ( pConnection )
			GiveNewSocket( *pConnection );
	}
	if ( pConnection )
		return *pConnection;

	// The new record has no socket yet, so the count below leaves it out. With three attempts
	// under way this one becomes the fourth; with four it has to wait.
	const int iConnection = m_mapP2PConnections.InsertOrOverwrite( tavokIDRemote, std::make_unique< P2PConnection_t >() );
	P2PConnection_t &connection = *m_mapP2PConnections.Element( iConnection );
	connection.m_tavokIDRemote = tavokIDRemote;

	// The limit does not apply to a user who has sent a request: that user is online and waiting.
	if ( CountOutstandingConnectionAttempts() < k_cMaxOutstandingAttempts ||
		m_mapP2PConnectionRequests.HasElement( tavokIDRemote ) )
	{
		EstablishP2PConnection( connection );
		return connection;
	}

	LogNetAPIWarning( "queuing P2P connection attempt to client %s - too many outstanding connection attempts currently\n",
		tavokIDRemote.FormatText() );
	m_vecConnectionToEstablish.AddToTail( tavokIDRemote );
	return connection;
}

// Replaces the socket, if there is one.
void CP2PNetworkingSession::GiveNewSocket( P2PConnection_t &connection )
{
	// Packets queued for sending, unread packets, the traffic counters and the error belong to the
	// connection and outlast its socket. Only what describes the current attempt is reset.
	if ( connection.m_pP2PSocket )
		g_pJingleWrapper->DestroySocket( connection.m_pP2PSocket, false );
	connection.m_pP2PSocket = CreateP2PSocket( connection.m_tavokIDRemote );
	connection.m_attempt = {};
	connection.m_bInfoReceivedFromRemote = false;
	connection.m_timeLastAccess.SetToServerTime();
}

IP2PSocket *CP2PNetworkingSession::CreateP2PSocket( CTavokID tavokIDRemote )
{
	// Both ends are named by the same rule, so app 10 gives "app_10:" and the ID's text. Without
	// an app the prefix is "tavok:".
	auto NameOf = [this]( CTavokID tavokID ) {
		using Name_t = CFormatBuffer< 256 >;
		return m_nAppID ? Name_t( "app_%d:%s", m_nAppID, tavokID.FormatText() ) : Name_t( "tavok:%s", tavokID.FormatText() );
	};

	LogNetAPI( "Creating socket for %s\n", tavokIDRemote.FormatText() );
	IP2PSocket *pSocket =
		m_api.CreateTransport( P2PSOCKET_MIXED, NameOf( m_user.GetTavokID() ), NameOf( tavokIDRemote ), m_bAllowP2PPacketRelay );
	pSocket->SetNotify( this );
	pSocket->SetTimeout( k_cMillisecSocketTimeout );
	return pSocket;
}

// Gives a connection its first socket, unless it has one.
void CP2PNetworkingSession::EstablishP2PConnection( P2PConnection_t &connection )
{
	if ( connection.m_pP2PSocket )
		return;

	const CTavokID tavokIDRemote = connection.m_tavokIDRemote;
	GiveNewSocket( connection );
	// A kept request means that the peer's candidates came first. They can go in only now that
	// there is a socket, and the request is then used up, so it neither times out later nor lifts
	// the limit on attempts again.
	if ( const P2PConnectionRequest_t *pRequest = m_mapP2PConnectionRequests.FindElement( tavokIDRemote ) )
	{
		for ( const Candidate &candidate : pRequest->m_vecQueuedCandidates )
		{
			connection.m_pP2PSocket->AddRemoteCandidate( candidate );
			// The last candidate's generation is the one that remains.
			connection.m_attempt.m_nRemoteGeneration = candidate.m_unGeneration;
			LogNetAPI( "EstablishP2PConnection() candidate from %s - address: %s, type: %s\n", tavokIDRemote.FormatText(),
				candidate.m_pchAddress.Get(), candidate.m_pchType.Get() );
		}
		connection.m_pP2PSocket->ConnectToRemoteCandidates();
		connection.m_bInfoReceivedFromRemote = true;
		m_mapP2PConnectionRequests.Remove( tavokIDRemote );
	}
	SendP2PSessionStarted( connection );
}

int CP2PNetworkingSession::CountOutstandingConnectionAttempts() const
{
	int cAttempts = 0;
	for ( const auto &[tavokIDRemote, pConnection] : m_mapP2PConnections )
	{
		// A dead socket, to which the peer has said goodbye, no longer tries to connect.
		const IP2PSocket *pSocket = pConnection->m_pP2PSocket;
		// A connection that was up and has become unwriteable counts too. One with an error does
		// not, so a failure frees its place even though its socket still exists.
		cAttempts +=
			pSocket && !pSocket->BIsWritable() && !pSocket->IsDead() && pConnection->m_eP2PSessionError == k_EP2PSessionErrorNone;
	}
	return cAttempts;
}

// The timer does not run while four attempts are under way. The end of an attempt starts it again.
void CP2PNetworkingSession::ResumeQueuedConnectionAttempts()
{
	ZPROF_SCOPE( "CP2PNetworkingSession::ResumeQueuedConnectionAttempts", ClientDLL );
	if ( m_vecConnectionToEstablish.IsEmpty() || CountOutstandingConnectionAttempts() >= k_cMaxOutstandingAttempts )
		return;

	// Copied, since the entry is removed before the ID is used.
	const CTavokID tavokIDRemote = m_vecConnectionToEstablish[0];
	m_vecConnectionToEstablish.Remove( 0 );
	LogNetAPI( "Starting queued connection attempt to %s\n", tavokIDRemote.FormatText() );
	if ( P2PConnection_t *pConnection = FindConnection( tavokIDRemote ) )
		EstablishP2PConnection( *pConnection );
	// Each run starts one attempt at most, so a long queue is worked off at about ten a second
	// while there is room.
	m_ResumeTimer.Schedule( k_cMicroSecBetweenQueuedAttempts );
}

void CP2PNetworkingSession::OnP2PStateChanged( IP2PSocket *pSocket, EP2PConnectionState eNewState, EP2PConnectionState eOldState )
{
	// The array is zeroed and its last byte is kept out of the copy, so the name is terminated
	// even if it fills the rest.
	char szRemoteName[64] = {};
	pSocket->CopyRemoteName( szRemoteName, sizeof( szRemoteName ) - 1 );
	LogNetAPI( "OnP2PStateChanged() for %s (old=%d, new=%d) - %s - %s\n", szRemoteName, eOldState, eNewState,
		pSocket->GetConnectionDescription(), pSocket->GetDisconnectReasonString() );

	P2PConnection_t *pConnection = FindConnection( pSocket );
	if ( pConnection && eNewState != k_EP2PConnectionStateNone )
	{
		// Clearing the flag here lets the test further down set it again with a fresh time if the
		// socket still cannot write. So each report of a state other than None restarts the
		// unwriteable clock.
		pConnection->m_attempt.m_bUnwriteable = false;
		pConnection->m_attempt.m_bHasConnected = true;
		if ( pSocket->BIsWritable() )
		{
			FlushQueuedSends( *pConnection, false );
			// Zero means not measured yet. The first measured time is kept, even if the connection
			// later gets another socket.
			if ( pConnection->m_msTimeToConnect == 0 )
				pConnection->m_msTimeToConnect = MillisecSince( pConnection->m_attempt.m_timeConnectStarted );
		}
	}
	// While the flag is already set, the time is left alone. Repeated reports of state None
	// therefore do not put off the timeout, which runs from the first one.
	if ( pConnection && !pConnection->m_attempt.m_bUnwriteable && !pSocket->BIsWritable() )
	{
		pConnection->m_attempt.m_bUnwriteable = true;
		pConnection->m_attempt.m_timeUnwriteableSince.SetToServerTime();
	}

	m_api.UpdateP2PConnectionStats( eNewState, eOldState );
	// The change may have ended an attempt and made room for a queued one.
	m_ResumeTimer.Schedule( 0 );
}

void CP2PNetworkingSession::P2PConnectFailed( CTavokID tavokIDRemote, EP2PSessionError eError )
{
	LogNetAPI( "P2PConnectFailed() for %s (error: %s, %d)\n", tavokIDRemote.FormatText(), PchNameFromEP2PSessionError( eError ),
		m_mapP2PConnections.Find( tavokIDRemote ) );
	P2PConnection_t *pConnection = FindConnection( tavokIDRemote );
	if ( !pConnection )
		return;

	// The game is told only when the error changes. A second timeout in a row posts nothing, but
	// still drops the queued packets and lengthens the delay below.
	if ( std::exchange( pConnection->m_eP2PSessionError, eError ) != eError )
		m_user.PostCallbackToApp( m_nAppID, P2PSessionConnectionFailed_t{ tavokIDRemote, uint8( eError ) } );
	pConnection->m_vecQueuedSends.Purge();
	pConnection->m_cubQueuedBytes = 0;
	m_vecConnectionToEstablish.FindAndRemove( tavokIDRemote );
	// The first failure delays the queue by one second, the third by three.
	m_ResumeTimer.Schedule( ++m_cConnectFailures * k_cMicroSecPerSecond );
}

// True means that there is a record, not that the peer can be reached: the attempt may be queued
// or may already have failed.
bool CP2PNetworkingSession::AcceptP2PPacketsFromUser( CTavokID tavokIDRemote )
{
	if ( !BIsValidOrWarn( tavokIDRemote, "AcceptP2PPacketsFromUser" ) )
		return false;

	GetOrCreateP2PConnection( tavokIDRemote );
	return true;
}

// The ID is taken by value on purpose to outlive the record: ScheduledTimeoutCheck and
// BReadIncomingPacket pass the ID stored in the very record that is deleted here.
bool CP2PNetworkingSession::CloseP2PSessionWithUser( CTavokID tavokIDRemote, bool bTimeout )
{
	if ( !BIsValidOrWarn( tavokIDRemote, "CloseP2PSessionWithUser" ) )
		return false;

	P2PConnection_t *pConnection = FindConnection( tavokIDRemote );
	// A user whose connection has timed out has no record any more, but can still be closed. With
	// bTimeout false, that withdraws the leave to connect again without asking.
	if ( !pConnection && !m_treeTimedOutConnections.HasElement( tavokIDRemote ) )
		return false;

	LogNetAPI( "CloseP2PSessionWithUser() for %s timeout=%s\n", tavokIDRemote.FormatText(), bTimeout ? "true" : "false" );
	if ( pConnection )
		EndConnection( *pConnection );
	m_mapP2PConnections.Remove( tavokIDRemote );
	m_mapP2PConnectionRequests.Remove( tavokIDRemote );
	m_vecConnectionToEstablish.FindAndRemove( tavokIDRemote );
	m_ResumeTimer.Schedule( 0 );

	if ( bTimeout )
		m_treeTimedOutConnections.InsertIfAbsent( tavokIDRemote );
	else
		m_treeTimedOutConnections.Remove( tavokIDRemote );
	return true;
}

// Runs when the nearest deadline is due, but at most once a second.
void CP2PNetworkingSession::ScheduledTimeoutCheck()
{
	ZPROF_SCOPE( "CP2PNetworkingSession::ScheduledTimeoutCheck", ClientDLL );
	// The longest wait until the next check. A request or attempt that begins just after this one
	// cannot reach its connect timeout sooner.
	int64 cMicroSecToNextCheck = s_connectTimeout.GetInt() * k_cMicroSecPerSecond;
	// Besides answering, this moves the next check up to the nearest deadline still ahead. With a
	// limit of 15 seconds, something begun 12 seconds ago asks for a check in 3. Expired deadlines
	// have no say.
	auto BExpired = [&]( CSTime timeStarted, const ConVar &seconds ) {
		const int64 cMicroSecLeft = seconds.GetInt() * k_cMicroSecPerSecond - timeStarted.GetMicroSecsPassed();
		if ( cMicroSecLeft >= 0 )
			cMicroSecToNextCheck = std::min( cMicroSecToNextCheck, cMicroSecLeft );
		return cMicroSecLeft < 0;
	};

	for ( int iRequest : m_mapP2PConnectionRequests.Indices() )
	{
		if ( !BExpired( m_mapP2PConnectionRequests.Element( iRequest ).m_timeLastSessionRequest, s_connectTimeout ) )
			continue;
		LogNetAPI( "ScheduledTimeoutCheck() timeout connection request for %s\n",
			m_mapP2PConnectionRequests.Key( iRequest ).FormatText() );
		m_mapP2PConnectionRequests.RemoveAt( iRequest );
	}

	for ( int iConnection : m_mapP2PConnections.Indices() )
	{
		const P2PConnection_t &connection = *m_mapP2PConnections.Element( iConnection );
		const Attempt_t &attempt = connection.m_attempt;
		// Tested first and whatever the error, so failed connections are cleared away too. The
		// close deletes the record, so nothing may use the references after it in this pass.
		if ( BExpired( connection.m_timeLastAccess, s_unusedTimeout ) )
		{
			CloseP2PSessionWithUser( connection.m_tavokIDRemote, true );
		}
		else if ( connection.m_eP2PSessionError == k_EP2PSessionErrorNone &&
			( ( !connection.m_bInfoReceivedFromRemote && BExpired( attempt.m_timeConnectStarted, s_connectTimeout ) ) ||
				( attempt.m_bUnwriteable && BExpired( attempt.m_timeUnwriteableSince, s_connectTimeout ) ) ) )
		{
			// Reached if the peer has sent no connection info in time, or if the socket has been
			// unwriteable for too long. The error set here keeps later checks from failing the
			// same connection again.
			P2PConnectFailed( connection.m_tavokIDRemote, k_EP2PSessionErrorTimeout );
		}
	}
	// A deadline 0.4 seconds away is thus looked at after a full second.
	m_TimeoutTimer.Schedule( std::max( cMicroSecToNextCheck, k_cMicroSecPerSecond ) );
}

bool CP2PNetworkingSession::GetP2PConnectionState( CTavokID tavokIDRemote, P2PSessionStatus_t *pStatus ) const
{
	*pStatus = {};
	const P2PConnection_t *pConnection = FindConnection( tavokIDRemote );
	if ( !pConnection )
	{
		LogNetAPI( "GetP2PConnectionState() failed, no session for tavokID %s\n", tavokIDRemote.FormatText() );
		return false;
	}

	// Holds for a connection that has no socket because it waits in the queue. With a socket, the
	// answer is worked out below, and a dead one is neither active nor connecting.
	pStatus->m_bConnecting = true;
	pStatus->m_eSessionError = uint8( pConnection->m_eP2PSessionError );
	pStatus->m_cubQueued = pConnection->m_cubQueuedBytes;
	pStatus->m_cPacketsQueued = pConnection->m_vecQueuedSends.Count();
	if ( const IP2PSocket *pSocket = pConnection->m_pP2PSocket )
	{
		pStatus->m_bConnectionActive = pSocket->BIsWritable();
		pStatus->m_bConnecting = !pStatus->m_bConnectionActive && !pSocket->IsDead();
		pStatus->m_bUsingRelay = pSocket->BIsRelayed();

		const netadr_t adrRemote = pSocket->GetRemoteAddress();
		pStatus->m_unRemoteIP = adrRemote.ip;
		pStatus->m_usRemotePort = adrRemote.port;
	}
	return true;
}

void CP2PNetworkingSession::DumpState() const
{
	for ( const auto &[tavokIDRemote, pConnection] : m_mapP2PConnections )
		pConnection->Dump();
}

void CP2PNetworkingSession::P2PConnection_t::Dump() const
{
	Msg( "    connection to %s:\n", m_tavokIDRemote.FormatText() );
	if ( m_eP2PSessionError != k_EP2PSessionErrorNone )
		Msg( "      error: %s\n", PchNameFromEP2PSessionError( m_eP2PSessionError ) );
	Msg( "      last access: %d ms ago\n", MillisecSince( m_timeLastAccess ) );
	Msg( "      last read call: %d ms ago\n", MillisecSince( m_timeLastReadCall ) );
	Msg( "      last send call: %d ms ago\n", MillisecSince( m_timeLastSendCall ) );
	// A new attempt starts out as unwriteable, so that state is worth printing only once the peer
	// has been heard from. A connection that is up prints no state.
	if ( !m_bInfoReceivedFromRemote )
		Msg( "      state: no info received from remote end\n" );
	else if ( m_attempt.m_bUnwriteable )
		Msg( "      state: unwriteable (for %d seconds)\n", MillisecSince( m_attempt.m_timeUnwriteableSince ) / 1000 );
	if ( m_pP2PSocket && m_pP2PSocket->IsDead() )
		Msg( "      disconnect reason: %s\n", m_pP2PSocket->GetDisconnectReasonString() );

	auto PrintUnlessZero = []( const char *pchLabel, int nValue, const char *pchUnit = "" ) {
		if ( nValue != 0 )
			Msg( "      %s: %d%s\n", pchLabel, nValue, pchUnit );
	};
	PrintUnlessZero( "queued sends", m_vecQueuedSends.Count() );
	PrintUnlessZero( "queued bytes", m_cubQueuedBytes );
	PrintUnlessZero( "time to connect", m_msTimeToConnect, "ms" );
	PrintUnlessZero( "bytes sent", m_direct.m_cubSent );
	PrintUnlessZero( "bytes recv", m_direct.m_cubRecv );
	PrintUnlessZero( "bytes sent relay", m_relayed.m_cubSent );
	PrintUnlessZero( "bytes recv relay", m_relayed.m_cubRecv );
	for ( const auto &[nChannel, channel] : m_mapIncomingPackets )
		Msg( "      queued incoming data: %d packets on virtual port %d\n", channel.m_queuePackets.Count(), nChannel );
}

void CP2PNetworkingSession::P2PConnection_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "P2PConnection_t", this, pchName );
	// The socket is left out, as the record does not own its memory. A new container in the record
	// or its attempt belongs in this list.
	ValidateOwned( m_attempt.m_vecLocalCandidates, m_vecQueuedSends, m_mapIncomingPackets, m_treeOpenChannels,
		m_vecLocalUDPAddresses, m_vecSTUNAddresses );
}

void CP2PNetworkingSession::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CP2PNetworkingSession", this, pchName );
	ValidateOwned( m_mapP2PConnections );
	// Each record is a separate allocation, so it is passed on its own besides the map.
	for ( const auto &[tavokIDRemote, pConnection] : m_mapP2PConnections )
		ValidateOwned( pConnection );
	ValidateOwned( m_mapP2PConnectionRequests, m_treeTimedOutConnections, m_vecConnectionToEstablish );
}

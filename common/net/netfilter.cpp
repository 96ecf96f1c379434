/*
 * Puts a handshake between a connection and its owner. Each filter takes the connection's callback
 * slot and remembers the previous callback, so the transport's events reach the filter first. The
 * owner hears of success only when CompleteHandshake passes it on, while failures, timeouts and
 * early disconnects all meet in FailHandshake. A wake-up entry on the connection limits how long
 * the handshake may take.
 */
#include "common/net/netfilter.h"

#include "common/log/logger.h"
#include "common/net/netfilter.workitem.h"
#include "common/net/udpstats.h"

// Tells the owner of a disconnect. It goes through the pool so that the messages that are being decrypted come first.
class CNetFilter::CWorkItemNetFilterOnDisconnect final
	: public CNamedWorkItem< "CWorkItemNetFilterOnDisconnect", CNetFilterWorkItem< CNetFilter > >
{
public:
	CWorkItemNetFilterOnDisconnect( CNetFilter *pFilter, EResult eResult )
		: CNamedWorkItem( pFilter->m_pNetConnection, pFilter ), m_eResult( eResult )
	{}

private:
	bool ThreadProcess( CWorkThread * ) override { return true; }

	void OnCompleted( CNetFilter &filter ) override
	{
		filter.m_pConnectionCallbackOrig->ConnectionDisconnected( m_hConnection, m_eResult );
	}

	const EResult m_eResult;
};

CNetFilter::~CNetFilter()
{
	CancelHandshakeTimeout();
	if ( !m_pNetConnection )
		return;

	// Filters must go in the reverse order of their arrival. If A was added before B, the slot
	// holds B, and deleting A first would put A's predecessor there and bypass B.
	Assert( m_pNetConnection->m_pConnectionCallback == this );
	Assert( NULL != m_pConnectionCallbackOrig );
	m_pNetConnection->m_pConnectionCallback = m_pConnectionCallbackOrig;
}

void CNetFilter::SetNetConnection( CNetConnection *pConnection )
{
	m_pNetConnection = pConnection;
	Assert( m_pNetConnection );
	if ( !m_pNetConnection )
		return;

	Assert( m_pNetConnection->m_pConnectionCallback != this );
	Assert( NULL == m_pConnectionCallbackOrig );
	// With owner O, adding A and then B gives the chain B, A, O.
	m_pConnectionCallbackOrig = std::exchange( m_pNetConnection->m_pConnectionCallback, this );
}

void CNetFilter::ConnectSucceeded( HConnection )
{
	Assert( k_EConnectionModeClient == m_pNetConnection->m_EConnectionMode );
	m_EHandshakeState = k_EHandshakeStateInProgress;
	// A deadline that is already running is kept, not extended.
	if ( !m_hWakeUp )
		RestartHandshakeTimeout();
}

void CNetFilter::OnTransportReady( HConnection, const netadr_t *, const netadr_t * )
{
	m_EHandshakeState = k_EHandshakeStateInProgress;
	RestartHandshakeTimeout();
	StartServerHandshake();
}

void CNetFilter::ConnectFailed( HConnection, EResult eResult )
{
	FailHandshake( eResult );
}

void CNetFilter::ConnectionDisconnected( HConnection, EResult eResult )
{
	// Until the handshake completes, a client's owner has not heard of a connection, so it gets
	// ConnectFailed instead of ConnectionDisconnected.
	switch ( m_EHandshakeState )
	{
	case k_EHandshakeStateNone:
		break;
	case k_EHandshakeStateInProgress:
	case k_EHandshakeStateFailed:
		FailHandshake( eResult );
		break;
	case k_EHandshakeStateComplete:
		CNet::BQueueWorkItem( new CWorkItemNetFilterOnDisconnect( this, eResult ) );
		break;
	default:
		AssertMsg( false, "Unknown state %d", m_EHandshakeState );
	}
}

bool CNetFilter::BQueryUnused()
{
	Assert( false );
	return false;
}

void CNetFilter::CompleteHandshake()
{
	Assert( k_EHandshakeStateInProgress == m_EHandshakeState );
	// Must precede the callbacks below, because the owner may send from within them and BAsyncSend
	// of the encryption filter refuses data in any other state.
	m_EHandshakeState = k_EHandshakeStateComplete;
	CancelHandshakeTimeout();

	const CNetConnection &connection = *m_pNetConnection;
	if ( connection.m_EConnectionMode == k_EConnectionModeServer )
		m_pConnectionCallbackOrig->OnTransportReady( connection.m_hConnection, &connection.m_adrRemote, &connection.m_adrLocal );
	else
		m_pConnectionCallbackOrig->ConnectSucceeded( connection.m_hConnection );
}

void CNetFilter::FailHandshake( EResult eReason )
{
	const HConnection hConnection = m_pNetConnection->m_hConnection;
	if ( m_pNetConnection->m_EConnectionState == k_EConnectionStateConnected )
		CNet::AsyncDisconnect( hConnection );

	CancelHandshakeTimeout();
	// A repeated failure, such as a disconnect that follows the first one, ends here, so it is not
	// reported twice.
	if ( std::exchange( m_EHandshakeState, k_EHandshakeStateFailed ) == k_EHandshakeStateFailed )
		return;

	// The owner of an accepted connection does not know it yet, and would never destroy it.
	if ( m_pNetConnection->m_EConnectionMode == k_EConnectionModeServer )
		CNet::DestroyConnection( hConnection );
	else
		m_pConnectionCallbackOrig->ConnectFailed( hConnection, eReason );
}

void CNetFilter::RestartHandshakeTimeout()
{
	CancelHandshakeTimeout();
	m_hWakeUp = m_pNetConnection->AddToWakeUpList( CSTime( CSTime::LServerTimeCur() + k_cMicroSecHandshakeTimeout ) );
}

void CNetFilter::CancelHandshakeTimeout()
{
	// Tests whether there is an entry, not its value, so entry 0 is removed too.
	if ( m_hWakeUp )
		m_pNetConnection->RemoveFromWakeUpList( *m_hWakeUp );
	m_hWakeUp.reset();
}

bool CNetFilter::BOnWakeUp()
{
	// Cleared first, so that CancelHandshakeTimeout, called through FailHandshake, does not remove
	// the entry again.
	m_hWakeUp.reset();
	if ( m_EHandshakeState != k_EHandshakeStateInProgress )
		return true;

	g_UDPConnectionStats.m_cHandshakeTimeouts++;
	CLogger::LogWithNetAdr( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, &m_pNetConnection->m_adrRemote,
		"CNetFilter: %s connection timed out during %s, closing\n",
		m_pNetConnection->m_EConnectionMode == k_EConnectionModeServer ? "incoming" : "outgoing", GetFilterName() );
	FailHandshake( k_EResultTimeout );
	return false;
}

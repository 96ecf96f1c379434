/*
 * Keeps the list of sockets and carries their news from the transport's thread to the holder.
 * Candidates, descriptions and changes of writability are stored by the callbacks of a socket,
 * under a mutex or in an atomic flag, and its Think picks them up and calls the notify interface.
 * The wrapper creates the transport at the first Init, drives the sockets from its own Think, and
 * drops the transport at the last Shutdown, by which time the sockets should have been destroyed.
 */
#include "clientdll/p2p/transport/p2pjinglewrapper.h"

#include "clientdll/p2p/transport/socketclient.h"
#include "core0/plattime.h"
#include "core0/validator.h"
#include "core1/zprofscope.h"
#include "corestd/commandline.h"

#include <algorithm>
#include <mutex>

static CCommandLineParam s_paramCandidates(
	"-candidates", "Show libjingle candidates for local connection as they are processed" );

// It is never destroyed: an engine that is shut down at exit still needs it.
IP2PJingleWrapper *g_pJingleWrapper = new CP2PJingleWrapper( CreateNiceTransport );

// Collects what the transport's thread finds out about a socket, and tells the holder on the main loop.
class CZorvoSocketClient final : public SocketClient
{
public:
	CZorvoSocketClient( CP2PJingleWrapper &wrapper, EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName )
		: SocketClient( eType, pchLocalName, pchRemoteName ), m_wrapper( wrapper ), m_pNotify( wrapper.GetDefaultNotify() )
	{}

	void Think() override;
	void CloseAndDestroy( bool bSendGoodbye );

	void SetNotify( IP2PLocalCandidatesNotify *pNotify ) override { m_pNotify = pNotify; }
	void ClearRemoteCandidates() override { m_vecRemoteCandidates.RemoveAll(); }
	void AddRemoteCandidate( const Candidate &candidate ) override { m_vecRemoteCandidates.AddToTail( candidate ); }
	void ConnectToRemoteCandidates() override;
	// Reading clears the flag, so one change is reported once, however often the holder asks.
	bool BConnectionDescriptionChanged() override { return std::exchange( m_bDescriptionChanged, false ); }
	const char *GetConnectionDescription() const override { return m_strDescription; }

private:
	void OnChannelMessage( const Candidate &localCandidate ) override;
	void SetConnectionDescription( const char *pchDescription ) override;
	// Just leaves a mark, since this can run on the transport's thread with the mutex of the
	// socket held. Think does the reporting.
	void OnWritableChanged() override { m_bStateChanged = true; }
	void OnSocketError( int nError ) override { m_wrapper.Log( 1, "Socket error [%d]\n", nError ); }

	IP2PLocalCandidatesNotify *GetNotify() const { return m_pNotify ? m_pNotify : m_wrapper.GetDefaultNotify(); }
	CUtlVector< Candidate > TakeNews();
	void ReportState();

	CP2PJingleWrapper &m_wrapper;
	IP2PLocalCandidatesNotify *m_pNotify;
	CUtlVector< Candidate > m_vecRemoteCandidates;
	CUtlString m_strDescription;
	bool m_bDescriptionChanged = false;
	EP2PConnectionState m_eReportedState = k_EP2PConnectionStateNone;
	bool m_bDestroyed = false;

	std::atomic< bool > m_bStateChanged = false;

	CThreadMutex m_mutexNews;  // guards the next two; the holder is never called under it
	CUtlVector< Candidate > m_vecLocalCandidates;
	CUtlString m_strNewestDescription;
};

void CZorvoSocketClient::Think()
{
	// The wrapper's Think walks a copy of the list, so a socket destroyed earlier in the same
	// round still gets here.
	if ( m_bDestroyed )
		return;

	SocketClient::Think();
	const CUtlVector< Candidate > vecLocalCandidates = TakeNews();
	// With nobody to tell, m_bStateChanged stays set, and the state is reported once there is a
	// notify interface.
	if ( !GetNotify() )
		return m_wrapper.Log( 1, "OnCandidatesReady called with no IP2PLocalCandidatesNotify\n" );

	for ( const Candidate &candidate : vecLocalCandidates )
	{
		// Both are tested again for each candidate, because the notification before may have
		// destroyed this socket or replaced its notify interface.
		if ( !m_bDestroyed && GetNotify() )
			GetNotify()->NotifyLocalCandidate( this, candidate );
	}
	// The flag is cleared before the state is read. A change that comes in between sets it again
	// and is handled by the next Think.
	if ( m_bStateChanged.exchange( false ) )
		ReportState();
}

// Takes the newest description over, and returns the candidates that were found since the last call.
CUtlVector< Candidate > CZorvoSocketClient::TakeNews()
{
	std::lock_guard lock( m_mutexNews );
	if ( m_strDescription != m_strNewestDescription )
	{
		// A connected channel can move between a direct path and a relay without a call of
		// OnWritableChanged. The new description then makes ReportState look again.
		m_strDescription = m_strNewestDescription;
		m_bDescriptionChanged = m_bStateChanged = true;
	}
	return std::move( m_vecLocalCandidates );
}

void CZorvoSocketClient::ReportState()
{
	// A socket that is not writable counts as None, whatever its channel does. Going from Direct
	// to Relayed gives one call with both states; finding Direct twice gives none.
	EP2PConnectionState eState = k_EP2PConnectionStateNone;
	if ( BIsWritable() )
		eState = BIsRelayed() ? k_EP2PConnectionStateRelayed : k_EP2PConnectionStateDirect;

	// The new state is stored before the holder is called. If the holder destroys the socket
	// inside that call, the nested ReportState compares with the new state and still reports, say,
	// Direct to None.
	const EP2PConnectionState eOldState = std::exchange( m_eReportedState, eState );
	if ( eState != eOldState && GetNotify() )
		GetNotify()->OnP2PStateChanged( this, eState, eOldState );
}

void CZorvoSocketClient::CloseAndDestroy( bool bSendGoodbye )
{
	// The order matters: the flag stops further work in Think, Close makes the socket dead, which
	// Destroy asserts, and ReportState then finds it unwritable and tells the holder None if it
	// last heard something else.
	m_bDestroyed = true;
	Close( bSendGoodbye, k_eP2PDisconnectReasonLocalClose );
	Destroy();
	ReportState();
}

void CZorvoSocketClient::ConnectToRemoteCandidates()
{
	AddRemoteCandidates( m_vecRemoteCandidates );
	// The list is emptied so that the next call passes on just the candidates added since.
	ClearRemoteCandidates();
}

void CZorvoSocketClient::OnChannelMessage( const Candidate &localCandidate )
{
	if ( IsDead() )
		return;

	if ( s_paramCandidates.BIsPresent() )
	{
		Msg( "Candidate %s:%d %s %.2f %s %s\n", localCandidate.m_pchAddress.Get(), localCandidate.m_usPort,
			localCandidate.m_pchProtocol.Get(), localCandidate.m_flPreference, localCandidate.m_pchType.Get(),
			localCandidate.m_pchUsername.Get() );
	}
	std::lock_guard lock( m_mutexNews );
	m_vecLocalCandidates.AddToTail( localCandidate );
}

void CZorvoSocketClient::SetConnectionDescription( const char *pchDescription )
{
	// The caller may hold the mutex of SocketClient here. So nothing that takes that mutex may be
	// called under m_mutexNews, or two threads could block each other.
	std::lock_guard lock( m_mutexNews );
	m_strNewestDescription = pchDescription;
}

bool CP2PJingleWrapper::Init( IP2PLocalCandidatesNotify *pDefaultNotify )
{
	// Calls are counted, and a later one changes nothing: its pDefaultNotify is ignored. Each
	// needs its own Shutdown.
	if ( m_cInits++ > 0 )
		return true;

	m_pDefaultNotify = pDefaultNotify;
	// A NULL transport is no failure of Init. Sockets can still be created, but they get no
	// channel.
	m_pTransport = m_pfnCreateTransport();
	return true;
}

void CP2PJingleWrapper::Shutdown()
{
	AssertOrReturn( m_cInits > 0 );
	if ( --m_cInits > 0 )
		return;

	// The transport would wait for ever for the channel of a forgotten socket.
	Assert( m_vecSockets.IsEmpty() );
	// Forgotten sockets are closed without a goodbye and without telling their holders, just so
	// that their channels are released before the transport goes.
	for ( const auto &pSocket : m_vecSockets )
	{
		pSocket->Close( false, k_eP2PDisconnectReasonLocalClose );
		pSocket->Destroy();
	}
	m_pTransport.reset();
}

void CP2PJingleWrapper::Think()
{
	ZPROF_SCOPE( "CP2PJingleWrapper::Think()", ClientDLL );
	CUtlVector< std::shared_ptr< CZorvoSocketClient > > vecSockets;
	// The copy keeps the sockets alive and the loop valid while notifications create or destroy
	// some. A socket created meanwhile has its first turn in the next round.
	vecSockets.AddVectorToTail( m_vecSockets );
	for ( const auto &pSocket : vecSockets )
		pSocket->Think();
}

IP2PSocket *CP2PJingleWrapper::CreateSocket( EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName,
	const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay, uint32 unPortAllocatorFlags )
{
	// An address without a port, an IP or a type is passed on as NULL, as if the caller had given
	// none.
	auto IfUsable = []( const netadr_t *pAdr ) { return pAdr && pAdr->port && pAdr->ip && pAdr->type ? pAdr : NULL; };

	const auto pSocket = std::make_shared< CZorvoSocketClient >( *this, eType, pchLocalName, pchRemoteName );
	m_vecSockets.AddToTail( pSocket );
	// The flags are set before Connect creates the channel. Zero selects the default flags.
	pSocket->SetPortAllocatorFlags( unPortAllocatorFlags ? unPortAllocatorFlags : m_unDefaultPortAllocatorFlags );
	pSocket->Connect( m_pTransport.get(), IfUsable( pAdrSTUN ), IfUsable( pAdrRelay ) );
	// The list owns the socket; the caller's pointer holds until DestroySocket or the end of the
	// wrapper's list.
	return pSocket.get();
}

void CP2PJingleWrapper::DestroySocket( IP2PSocket *pSocket, bool bSendGoodbye )
{
	// The socket may be gone from the list: its holder can call this again from inside the last notification of the socket.
	auto *ppListed = std::ranges::find_if( m_vecSockets, [=]( const auto &pListed ) { return pListed.get() == pSocket; } );
	if ( ppListed == m_vecSockets.end() )
		return;

	// The reference is moved out and the entry removed before anything is called. A nested
	// DestroySocket then finds nothing, and the object lives until the last notification has
	// returned.
	const std::shared_ptr< CZorvoSocketClient > pOwned = std::move( *ppListed );
	m_vecSockets.Remove( ppListed - m_vecSockets.begin() );
	pOwned->CloseAndDestroy( bSendGoodbye );
}

uint32 CP2PJingleWrapper::GetTimeMS() const
{
	return Plat_MSTime();
}

void CP2PJingleWrapper::SetDefaultPortAllocatorFlags( uint32 unFlags )
{
	// This also replaces the flags of existing sockets, including those that were created with
	// flags of their own.
	m_unDefaultPortAllocatorFlags = unFlags;
	for ( const auto &pSocket : m_vecSockets )
		pSocket->SetPortAllocatorFlags( unFlags );
}

void CP2PJingleWrapper::Log( int nLevel, const char *pchFormat, ... ) const
{
	// One read serves both the test and the call, since another thread may set the function to
	// NULL in between.
	const LogFunc_t pfnLog = m_pfnLog;
	if ( !pfnLog )
		return;

	char szText[2048];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( szText, sizeof( szText ), pchFormat, args );
	va_end( args );
	// The text is already formatted, so it goes through %s; a percent sign in it would otherwise
	// be taken for a format.
	pfnLog( nLevel, "%s", szText );
}

void CP2PJingleWrapper::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CP2PJingleWrapper", this, pchName );
	if ( m_pTransport && !validator.IsClaimed( m_pTransport.get() ) )
		validator.ClaimMemory( m_pTransport.get() );
}

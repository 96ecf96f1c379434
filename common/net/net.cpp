// Starts and stops the network layer, runs its frame functions, and creates connections.

#include "common/net/net.h"

#include "common/jobs/framefunction.h"
#include "common/jobs/workthreadpool.h"
#include "common/messages/netpacket.h"
#include "common/messages/packetsender.h"
#include "common/net/net_misc.h"
#include "common/net/tcpconnection.h"
#include "common/net/udpconnection.h"
#include "core0/memalloc.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <sys/epoll.h>

bool CNet::sm_bInitialized = false;
ENetSizingMode CNet::sm_eSizingMode = k_ENetSizingClient;
CFrameFunctionMgr *CNet::sm_pFrameFunctionMgr = NULL;
HConnection CNet::sm_nNextConnectionHandle = 1;
CWorkThreadPool *CNet::sm_pWorkThreadPool = NULL;
CWorkThreadPool *CNet::sm_pResolverThreadPool = NULL;
CJobMgr *CNet::sm_pResolverJobMgr = NULL;
CUtlLinkedList< CWorkItem * > CNet::sm_ListLookups;
std::atomic< bool > CNet::sm_bGiveUpLookups = false;
int CNet::sm_hWaitDescriptor = INVALID_SOCKET;
CUtlLinkedList< HConnection > CNet::sm_ListHConnectionToPoll;
CUtlLinkedList< CNet::NetConnectionWakeUp_t > CNet::sm_ListHConnectionToWakeUp;
CUtlHashMap< HConnection, ISocketOwnerCallback * > CNet::sm_THashSocketOwnerCallback;

namespace
{
constexpr int k_cEncryptThreads = 1;
constexpr int k_cResolverThreads = 4;
constexpr uint64 k_cMicroSecShutdownLimit = 100'000'000;
constexpr uint64 k_cMicroSecShutdownLimitOfLookups = 500'000;
constexpr uint32 k_cMilliSecShutdownSleep = 10;

// TCP and reliable UDP each have their own table of connections.
struct Transport_t
{
	EConnectionType m_eType;
	CNetConnection *( *m_pfnCreate )( const ConnectionSetup_t &setup );
	CNetConnection *( *m_pfnFind )( HConnection hConnection );
	int ( *m_pfnCount )();
	void ( *m_pfnShutdown )();
	void ( *m_pfnValidateStatics )( CValidator &validator );
};

template < class T >
constexpr Transport_t TransportOf( EConnectionType eType )
{
	return { eType, []( const ConnectionSetup_t &setup ) -> CNetConnection * { return T::Create( setup ); },
		[]( HConnection hConnection ) -> CNetConnection * { return T::Find( hConnection ); }, T::GetConnectionCount,
		T::GlobalShutdown, T::ValidateStatics };
}

constexpr Transport_t k_rgTransports[] = {
	TransportOf< CTCPConnection >( k_EConnectionTypeTCP ),
	TransportOf< CUDPConnection >( k_EConnectionTypeUDP ),
};

const Transport_t *FindTransport( EConnectionType eType )
{
	const Transport_t *pTransport = std::ranges::find( k_rgTransports, eType, &Transport_t::m_eType );
	return pTransport == std::end( k_rgTransports ) ? NULL : pTransport;
}

class CNetPacketSender final : public IPacketSender
{
public:
	bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData ) override
	{
		return CNet::BAsyncSend( eMsg, hConnection, pubData, cubData );
	}
	bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData ) override
	{
		return CNet::BAsyncSendDatagram( hConnection, pubData, cubData );
	}
};

constinit CNetPacketSender s_packetSender;

CWorkThreadPool *CreateOrderedPool( const char *pchName, int cThreads )
{
	CWorkThreadPool *pPool = new CWorkThreadPool( pchName );
	pPool->SetEnsureOutputOrder( true );
	pPool->SetThreadCount( cThreads );
	return pPool;
}

// The order matters: an item that completes between the two calls is found by the second.
bool BHasItems( const CWorkThreadPool &pool )
{
	return pool.BHasPendingWork() || pool.GetCompletedWorkItemCount() > 0;
}
}  // namespace

void CNet::Init( ENetSizingMode eSizingMode, CFrameFunctionMgr *pFrameFunctionMgr )
{
	Assert( pFrameFunctionMgr );
	if ( sm_bInitialized || !pFrameFunctionMgr )
		return;

	sm_bInitialized = true;
	sm_bGiveUpLookups = false;
	sm_eSizingMode = eSizingMode;
	sm_pFrameFunctionMgr = pFrameFunctionMgr;
	sm_pWorkThreadPool = CreateOrderedPool( "CNet Encrypt", k_cEncryptThreads );
	sm_pResolverThreadPool = CreateOrderedPool( "CNet Resolver", k_cResolverThreads );
	SetPacketSender( &s_packetSender );

	// If this fails, sockets are still polled, but only when the main loop's wait times out.
	sm_hWaitDescriptor = epoll_create1( EPOLL_CLOEXEC );
	Assert( sm_hWaitDescriptor != INVALID_SOCKET );

	auto Register = [=]( CFrameFunctionMgr::StaticFunc_t pfn, const char *pchName ) {
		pFrameFunctionMgr->RegisterStatic( pfn, pchName, k_EFrameTypeRunUntilCompleted );
	};
	Register( BFrameFuncHandleCompletedWorkItems, "CNet::BFrameHandleCompletedWorkItems" );
	Register( BFrameFuncPollConnections, "CNet::BFrameFuncPollConnections" );
	Register( BFrameFuncWakeUpConnections, "CNet::BFrameFuncWakeUpConnections" );
	Register( BFrameFuncRunHosts, "CNet::BFrameFuncRunHosts" );
}

void CNet::Shutdown()
{
	if ( !sm_bInitialized )
		return;

	DrainPools();
	sm_pWorkThreadPool->ShutdownWorkThreads();
	sm_pResolverThreadPool->ShutdownWorkThreads();

	// Destroy the connections first, because their TLS sessions have pointers to the pool.
	for ( const Transport_t &transport : k_rgTransports )
		transport.m_pfnShutdown();
	delete std::exchange( sm_pWorkThreadPool, nullptr );
	delete std::exchange( sm_pResolverThreadPool, nullptr );

	while ( !sm_ListLookups.IsEmpty() )
		sm_ListLookups.PopHead()->Release();
	sm_ListHConnectionToPoll.Purge();
	sm_ListHConnectionToWakeUp.Purge();
	CloseSocketIfValid( std::exchange( sm_hWaitDescriptor, INVALID_SOCKET ) );
	SetPacketSender( NULL );
	sm_pResolverJobMgr = NULL;
	sm_pFrameFunctionMgr = NULL;
	sm_bInitialized = false;
}

void CNet::DrainPools()
{
	CCycleTimer limit;
	limit.MarkStart();
	limit.SetBudgetMicroSeconds( k_cMicroSecShutdownLimit );
	CCycleTimer limitOfLookups( limit );
	limitOfLookups.SetBudgetMicroSeconds( k_cMicroSecShutdownLimitOfLookups );
	while ( ( BHasItems( *sm_pWorkThreadPool ) || BHasItems( *sm_pResolverThreadPool ) ) && !limit.BBudgetExhausted() )
	{
		BFrameFuncHandleCompletedWorkItems( limit );
		sm_bGiveUpLookups = limitOfLookups.BBudgetExhausted();
		if ( sm_pWorkThreadPool->BHasPendingWork() || sm_pResolverThreadPool->BHasPendingWork() )
			ThreadSleep( k_cMilliSecShutdownSleep );
	}
}

void CNet::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CNet", NULL, "CNet Globals" );
	ValidateOwned( sm_ListHConnectionToPoll, sm_ListHConnectionToWakeUp, sm_THashSocketOwnerCallback, sm_ListLookups,
		sm_pWorkThreadPool, sm_pResolverThreadPool );
	for ( const Transport_t &transport : k_rgTransports )
		transport.m_pfnValidateStatics( validator );
	CNetPacket::ValidateStatics( validator );
}

bool CNet::BFrameFuncHandleCompletedWorkItems( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CNet::BFrameFuncHandleCompletedWorkItems", Network );

	// Frame functions are still called after a shutdown.
	if ( !sm_bInitialized )
		return false;

	bool bEncryptLeft = sm_pWorkThreadPool->BDispatchCompletedWorkItems( budget, NULL );
	bool bResolverLeft = sm_pResolverThreadPool->BDispatchCompletedWorkItems( budget, sm_pResolverJobMgr );
	return bEncryptLeft || bResolverLeft;
}

bool CNet::BFrameFuncPollConnections( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CNet::BFrameFuncPollConnections", Network );
	CUtlLinkedList< HConnection > &list = sm_ListHConnectionToPoll;
	for ( int i = list.Head(); i != list.InvalidIndex(); )
	{
		// BPollConnection may remove this connection from the list, and its owner may remove the next one.
		int iNext = list.Next( i );
		if ( CNetConnection *pConnection = GetNetConnection( list[i] ) )
			pConnection->BPollConnection();
		else
			list.Free( i );

		if ( budget.BBudgetExhausted() || ( iNext != list.InvalidIndex() && !list.IsInList( iNext ) ) )
			return true;
		i = iNext;
	}
	return false;
}

bool CNet::BFrameFuncWakeUpConnections( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CNet::BFrameFuncWakeUpConnections", Network );
	CUtlLinkedList< NetConnectionWakeUp_t > &list = sm_ListHConnectionToWakeUp;
	while ( !list.IsEmpty() && list[list.Head()].m_timeWakeUp.GetMicroSecsPassed() >= 0 )
	{
		if ( CNetConnection *pConnection = GetNetConnection( list.PopHead().m_hConnection ) )
			pConnection->WakeUp();
		if ( budget.BBudgetExhausted() )
			return true;
	}
	return false;
}

bool CNet::BFrameFuncRunHosts( const CCycleTimer & )
{
	ZPROF_SCOPE( "CNet::BFrameFuncRunHosts", Network );
	CNetPacket::ProcessDeferredDeletes();
	return false;
}

HConnection CNet::AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrRemote,
	uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
	IStreamParser *pStreamParser, int nPriority )
{
	AssertMsg( pAdrRemote->ip != 0xCDCDCDCD, "CNet::AsyncConnect: somebody is trying to connect to 0xcdcdcdcd.  Uninitialized memory?" );
	AssertMsg( pAdrRemote->ip != 0, "CNet::AsyncConnect: somebody is trying to connect to invalid IP 0.0.0.0." );
	AssertMsg( ( uNetFlags & k_uNetFlagNoIOCP ) || !( uNetFlags & k_uNetFlagUnboundSocket ), "Unbound socket cannot be used with IOCP" );
	CNetConnection *pConnection = CreateConnection( eType, pCallback, uNetFlags, pKeyCallback, pStreamParser, pSSLCallback );
	return StartConnect( pConnection, pAdrRemote, 1, pAdrLocal, nPriority );
}

HConnection CNet::AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrs, int cAdrs,
	uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
	int nPriority )
{
	Assert( cAdrs > 0 );
	if ( cAdrs <= 0 )
		return k_hConnectionInvalid;

	CNetConnection *pConnection =
		CreateConnection( eType, pCallback, uNetFlags, pKeyCallback, CTavok3StreamParser::Instance(), pSSLCallback );
	return StartConnect( pConnection, pAdrs, cAdrs, pAdrLocal, nPriority );
}

HConnection CNet::AsyncConnectDefaultParser( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrRemote,
	uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
	int nPriority )
{
	return AsyncConnect( eType, pCallback, pAdrRemote, uNetFlags, pKeyCallback, pSSLCallback, pAdrLocal,
		CTavok3StreamParser::Instance(), nPriority );
}

HConnection CNet::AsyncConnectWithParser(
	IConnectionCallback *pCallback, const netadr_t *pAdrRemote, uint32 uNetFlags, IStreamParser *pStreamParser )
{
	return AsyncConnect(
		k_EConnectionTypeTCP, pCallback, pAdrRemote, uNetFlags, NULL, NULL, NULL, pStreamParser, eNetQOSLevelMedium );
}

void CNet::CheckConnectRequest( IConnectionCallback *pConnectionCallback, uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback )
{
	AssertMsg( sm_bInitialized, "CNet class was not initialized" );
	AssertFatalMsg( uNetFlags & k_uNetFlagNoIOCP, "IOCP only supported in server build; you must pass flag k_uNetFlagNoIOCP" );
	Assert( pConnectionCallback );
	if ( uNetFlags & ( k_uNetFlagAuthenticate | k_uNetFlagEncrypt ) )
		Assert( pKeyCallback );
	else
		Assert( !pKeyCallback );
}

CNetConnection *CNet::CreateConnection( EConnectionType eType, IConnectionCallback *pCallback, uint32 uNetFlags,
	INetFilterKeyCallback *pKeyCallback, IStreamParser *pStreamParser, INetSSLConnectionCallback *pSSLCallback )
{
	CheckConnectRequest( pCallback, uNetFlags, pKeyCallback );
	const Transport_t *pTransport = FindTransport( eType );
	if ( !pTransport )
	{
		AssertFatal( false );
		return NULL;
	}

	HConnection hConnection = AllocateConnectionHandle( eType );
	return pTransport->m_pfnCreate(
		{ hConnection, k_EConnectionModeClient, pCallback, uNetFlags, pKeyCallback, pStreamParser, pSSLCallback } );
}

HConnection CNet::StartConnect(
	CNetConnection *pNetConnection, const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, int nPriority )
{
	AssertFatal( pNetConnection );
	if ( !pNetConnection )
		return k_hConnectionInvalid;

	if ( nPriority != pNetConnection->GetPriority() )
		pNetConnection->SetPriority( nPriority );

	netadr_t adrLocal = pAdrLocal ? *pAdrLocal : netadr_t();
	if ( pNetConnection->BAsyncConnect( pAdrs, cAdrs, &adrLocal, pNetConnection->GetNetFlags() ) )
		return pNetConnection->GetHConnection();

	DestroyNetConnection( pNetConnection );
	return k_hConnectionInvalid;
}

// Each call uses up a pair of numbers: the odd one is for TCP, the even one for UDP.
HConnection CNet::AllocateConnectionHandle( EConnectionType eConnectionType )
{
	constexpr HConnection k_hLastOdd = 0xFFFFFFFD;  // 0xFFFFFFFF is not a valid handle

	Assert( 1 == sm_nNextConnectionHandle % 2 );
	HConnection hConnection = sm_nNextConnectionHandle + ( eConnectionType == k_EConnectionTypeTCP ? 0 : 1 );
	sm_nNextConnectionHandle = sm_nNextConnectionHandle == k_hLastOdd ? 1 : sm_nNextConnectionHandle + 2;

	Assert( 0 != hConnection );
	Assert( (uint)~0 != hConnection );
	Assert( GetConnectionType( hConnection ) == eConnectionType );
	return hConnection;
}

CNetConnection *CNet::GetNetConnection( HConnection hConnection )
{
	const Transport_t *pTransport = FindTransport( GetConnectionType( hConnection ) );
	return sm_bInitialized && pTransport && hConnection != k_hConnectionInvalid ? pTransport->m_pfnFind( hConnection ) : NULL;
}

int CNet::GetConnectionCount( EConnectionType eType )
{
	if ( const Transport_t *pTransport = FindTransport( eType ) )
		return pTransport->m_pfnCount();
	Assert( false );
	return 0;
}

void CNet::DestroyNetConnection( CNetConnection *pConnection )
{
	pConnection->DetachSSLSession();
	pConnection->Destroy();
}

void CNet::AddToPollList( HConnection hConnection )
{
	sm_ListHConnectionToPoll.AddToTail( hConnection );
}

void CNet::RemoveFromPollList( HConnection hConnection )
{
	bool bRet = sm_ListHConnectionToPoll.FindAndRemove( hConnection );
	Assert( bRet );
}

int CNet::AddToWakeUpList( HConnection hConnection, CSTime timeWakeUp )
{
	return sm_ListHConnectionToWakeUp.AddToTail( { timeWakeUp, hConnection } );
}

void CNet::RemoveFromWakeUpList( int hWakeup )
{
	Assert( sm_ListHConnectionToWakeUp.IsValidIndex( hWakeup ) );
	if ( sm_ListHConnectionToWakeUp.IsValidIndex( hWakeup ) )
		sm_ListHConnectionToWakeUp.Free( hWakeup );
}

void CNet::WatchSocket( int hSocket, bool bAwaitWritable, bool bAwaitReadable )
{
	epoll_event event = {};
	if ( bAwaitReadable )
		event.events |= EPOLLIN;
	if ( bAwaitWritable )
		event.events |= EPOLLOUT;
	if ( epoll_ctl( sm_hWaitDescriptor, EPOLL_CTL_MOD, hSocket, &event ) != 0 )
		epoll_ctl( sm_hWaitDescriptor, EPOLL_CTL_ADD, hSocket, &event );
}

void CNet::UnwatchSocket( int hSocket )
{
	epoll_ctl( sm_hWaitDescriptor, EPOLL_CTL_DEL, hSocket, NULL );
}

void CNet::ExemptRunFromHistory()
{
	if ( sm_pFrameFunctionMgr )
		sm_pFrameFunctionMgr->SkipHistoryForCurrentRun();
}

CNetPacket *CNet::AllocNetPacket()
{
	return CNetPacket::Alloc();
}

CNetPacket *CNet::AllocNetPacketCopy( const void *pubData, uint32 cubData, HConnection hConnection )
{
	Assert( cubData <= k_cubMaxExpectedMsgDataSize );
	void *pubCopy = memcpy( g_pMemAllocTavok->Alloc( cubData ), pubData, cubData );
	CNetPacket *pPacket = AllocNetPacket();
	pPacket->Init( hConnection, pubCopy, cubData, pubCopy );
	return pPacket;
}

bool CNet::BAddSocketOwnerCallback( HConnection hSocketOwner, ISocketOwnerCallback *pvCallback )
{
	ISocketOwnerCallback *pvCallbackCur = GetSocketOwnerCallback( hSocketOwner );
	Assert( pvCallback != NULL );
	Assert( !pvCallbackCur );
	if ( pvCallbackCur )
		return false;
	sm_THashSocketOwnerCallback.InsertOrOverwrite( hSocketOwner, pvCallback );
	return true;
}

bool CNet::BRemoveSocketOwnerCallback( HConnection hSocketOwner )
{
	ISocketOwnerCallback *pvCallbackCur = GetSocketOwnerCallback( hSocketOwner );
	Assert( pvCallbackCur );
	return pvCallbackCur && sm_THashSocketOwnerCallback.Remove( hSocketOwner );
}

ISocketOwnerCallback *CNet::GetSocketOwnerCallback( HConnection hSocketOwner )
{
	Assert( 0 != hSocketOwner );
	return sm_THashSocketOwnerCallback.FindOrDefault( hSocketOwner );
}

void CNet::SetEncryptThreadCount( int cThreads )
{
	if ( sm_pWorkThreadPool )
		sm_pWorkThreadPool->SetThreadCount( cThreads );
}

void CNet::ResumeEncryptPool()
{
	if ( sm_pWorkThreadPool )
		sm_pWorkThreadPool->SetPollForWork( false );
}

bool CNet::BQueueWorkItem( CWorkItem *pWorkItem )
{
	if ( sm_pWorkThreadPool && !sm_pWorkThreadPool->BIsExiting() )
		return sm_pWorkThreadPool->BHandOverWorkItem( pWorkItem );
	pWorkItem->Release();
	return false;
}

// The engine's life and its step of the main loop.

#include "clientdll/engine/tavokengine.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/modules/overlaylauncher.h"
#include "clientdll/engine/modules/trophysystem.h"
#include "clientdll/engine/modules/vindlecontroller.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/voice/p2pvoicemodule.h"
#include "clientdll/web/cdncache.h"
#include "common/ids/gid.h"
#include "common/ipc/tavokservice.h"
#include "common/log/logfile.h"
#include "common/log/logger.h"
#include "common/net/http/httpclient.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/net/tcpconnection.h"
#include "common/net/udpconnection.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/registry.h"
#include "common/settings/weburls.h"
#include "core0/process.h"
#include "core0/system.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/callbacks/utils.h"
#include "public/rtime.h"

#include <fcntl.h>
#include <mutex>
#include <stdlib.h>
#include <unistd.h>

static ConVar s_batteryTime( "batterytime", "0" );

CTavokEngine *g_pTavokEngine = NULL;

namespace
{
constexpr uint64 k_cMicroSecUserFrames = 20000;
constexpr int k_cUsersBetweenClockReads = 100;

constexpr int64 k_cMicroSecBetweenBatteryChecks = 60000000;
constexpr int k_cMinutesLowBattery = 10;

constexpr uint32 k_cSecondsHTTPKeepAlive = 30;
constexpr uint32 k_cMegabytesHTTPCache = 80;
constexpr uint32 k_cHTTPRequestsPerHost = 3;

constexpr int k_nDefaultLogLevel = 2;

// Held while the engine is built or destroyed. g_pTavokEngine is set during both, and s_pWholeEngine only in between.
constinit CThreadMutex s_mutexEngine;
std::atomic< CTavokEngine * > s_pWholeEngine = NULL;

// Once this is set, the engine object is never destroyed: open pipes point at it, and its destructor needs statics.
bool s_bExiting = false;

// The process that started the worker thread. A forked child inherits the exit handler, but not the thread.
std::atomic< uint32 > s_unEngineProcessID = 0;

// A host may run without standard input, output or error. A socket or file of the engine would get such a number, and then all
// that the host prints. These descriptors are not close-on-exec, because the games that the engine starts need them too.
void OpenMissingStandardDescriptors()
{
	for ( int fd = STDIN_FILENO; fd <= STDERR_FILENO; fd++ )
	{
		// The system assigns the lowest free number, and that is this one.
		if ( fcntl( fd, F_GETFD ) < 0 )
			open( "/dev/null", O_RDWR );
	}
}

// For a host that exits without a shutdown. Without this, the library's statics would be destroyed under its running
// threads, and the latest changes to registry and configuration would be lost.
void StopEngineAtExit()
{
	if ( s_unEngineProcessID != ThreadGetCurrentProcessId() )
		return;

	// The worker thread cannot wait for its own end.
	if ( g_pWorkThreadPoolSignal && ThreadInMainThread() )
		return;

	std::lock_guard lock( s_mutexEngine );
	s_bExiting = true;
	if ( g_pTavokEngine )
		g_pTavokEngine->ShutdownIPC();
}
}  // namespace

CTavokEngine &GTavokEngine()
{
	if ( CTavokEngine *pEngine = s_pWholeEngine )
		return *pEngine;

	std::lock_guard lock( s_mutexEngine );
	if ( !g_pTavokEngine )
	{
		OpenMissingStandardDescriptors();
		s_pWholeEngine = new CTavokEngine;
	}
	return *g_pTavokEngine;
}

void ShutdownTavokEngine()
{
	std::lock_guard lock( s_mutexEngine );
	if ( !s_pWholeEngine || s_bExiting )
		return;

	g_pTavokEngine->ShutdownIPC();
	delete s_pWholeEngine.exchange( NULL );
	g_pTavokEngine = NULL;
}

void InitClientProcessOnce()
{
	// Once for the process, not for each engine: within one second, a second InitGIDSystem would repeat ids.
	static std::once_flag s_once;
	std::call_once( s_once, [] {
		InitGIDSystem( 0 );
		for ( int iLogGroup = 0; iLogGroup < k_cLogGroups; iLogGroup++ )
			CLogger::ActivateLogGroup( iLogGroup, k_nDefaultLogLevel, k_nDefaultLogLevel );
	} );
}

CTavokEngine::CTavokEngine()
	: m_FrameFuncWaitingCalls( "CTavokEngine::BFrameFuncRunWaitingCalls", k_EFrameTypeRunUntilCompleted, this,
		  &CTavokEngine::BFrameFuncRunWaitingCalls )
{
	g_pTavokEngine = this;
	CLogger::Restart();
	SetBaseFolderUniverse( m_eUniverse );
	m_pConfigStore = std::make_unique< CConfigStore >();
	m_pCDNCache = std::make_unique< CCDNCache >();
	m_pLegacyLibrary = std::make_unique< CLegacyLibrary >();
	m_pAppInfoCache = std::make_unique< CAppInfoCache >();
	m_pPackageInfoCache = std::make_unique< CPackageInfoCache >();
	m_pProductInfoSchedule = std::make_unique< CProductInfoSchedule >();
	m_pApplicationManager = std::make_unique< CApplicationManager >();
	GetFrameFunctionMgr().Register( &m_FrameFuncWaitingCalls );
	SetServerRealTime( CRTime::RefreshCurrentTime() );
}

CTavokEngine::~CTavokEngine() = default;

bool CTavokEngine::InitIPC(
	const char *pchName, bool bCrossProcess, bool bCrossSession, bool bStartThread, EAccountType eAccountType, AppId_t unAppID )
{
	ZPROF_SCOPE( "CTavokEngine::InitIPC", ClientDLL );

	// Init comes first. As soon as the server listens, another process may ask for a user.
	if ( m_eEngineState == k_EEngineStateNotInitialized )
		Init( eAccountType, unAppID );
	return CIPCServer::InitIPC( pchName, bCrossProcess, bCrossSession, bStartThread );
}

void CTavokEngine::Init( EAccountType eAccountType, AppId_t unAppID )
{
	ZPROF_SCOPE( "CTavokEngine::Init", ClientDLL );
	m_eEngineState = k_EEngineStateRunning;
	DeclareMainThread();
	InitClientProcessOnce();

	// The client configuration is matched against deployment settings, and it decides the universe. The universe in
	// turn decides the base folder, which is fixed for the process by the first caller.
	ExecConVarConfigFile( "tavok_dev.cfg" );
	LoadClientConfig();
	CLogFile::SetBaseFolderFunc( GetUserBaseFolder );

	// A game server has no license that would bring it the info of its own app.
	if ( eAccountType == k_EAccountTypeGameServer || eAccountType == k_EAccountTypeAnonGameServer )
		m_pAppInfoCache->GetAppData( unAppID );

	CSTime::SetServerTimeCur( uint64( Plat_FloatTime() * std::micro::den ) );
	GetP2PVoiceModule().Load( GetOwnModuleFactory() );
	m_pLegacyLibrary->Init();
	m_pfnGetBootstrapperVersion = reinterpret_cast< uint64 ( * )() >( GetModuleProcAddress( NULL, "GetBootstrapperVersion" ) );
	m_pOverlayLauncher = std::make_unique< COverlayLauncher >();

	InitNetwork();
	InitCDNCache();
	InitHTTPClient();
	GetJobMgr().SetThreadPoolSize( GetCPUInformation().m_cLogicalProcessors );
}

void CTavokEngine::InitNetwork()
{
	if ( GetIPThisBoxCount() == 0 )
	{
		RefreshIPThisBox();
		InitPublicAndPrivateIPThisBox();
	}
	CTCPConnection::GlobalInit( k_ENetSizingClient, &GetFrameFunctionMgr() );
	CUDPConnection::GlobalInit( k_ENetSizingClient, &GetFrameFunctionMgr() );
}

void CTavokEngine::InitCDNCache()
{
	const char *pchScheme = strstr( GetCommunityMediaBaseURL( m_eUniverse ), "://" );
	if ( !pchScheme )
		return;

	const char *pchHost = pchScheme + Q_strlen( "://" );
	const int cchHost = strcspn( pchHost, "/" );
	const char *pchPath = pchHost[cchHost] ? pchHost + cchHost + 1 : "";
	m_pCDNCache->SetCDNServer( k_ECDNRequestTypeCommunity, CFormatBuffer< 512 >( "%.*s", cchHost, pchHost ), pchPath );
}

void CTavokEngine::InitHTTPClient()
{
	const CUtlStringBuilder strCacheFolder( "%s/appcache/httpcache/", GetCacheBaseFolder() );
	m_pHTTPClient = std::make_unique< CHTTPClient >(
		&GetFrameFunctionMgr(), k_cSecondsHTTPKeepAlive, strCacheFolder, k_cMegabytesHTTPCache, k_cHTTPRequestsPerHost );
}

bool CTavokEngine::StartThread()
{
	if ( s_unEngineProcessID.exchange( ThreadGetCurrentProcessId() ) == 0 )
		atexit( StopEngineAtExit );

	std::lock_guard lock( m_mutexWaitingCalls );
	const bool bStarted = CIPCServer::StartThread();
	m_bAcceptsWaitingCalls |= bStarted;
	return bStarted;
}

// Afterwards the calling thread is the main loop.
void CTavokEngine::StopWorkerThread()
{
	StopThread();
	{
		std::lock_guard lock( m_mutexWaitingCalls );
		m_bAcceptsWaitingCalls = false;
	}
	RunWaitingCalls();
}

void CTavokEngine::ShutdownIPC()
{
	// In a process that only attaches to another one's engine, this one has never run and has nothing to save.
	if ( BIsNotRunning() )
		return;

	m_eEngineState = k_EEngineStateShuttingDown;
	StopWorkerThread();
	CIPCServer::ShutdownIPC();

	// A host thread that still calls is now served on its own thread, under this mutex.
	std::lock_guard lock( m_mutexPipeList );
	while ( !m_vecPUsers.IsEmpty() )
		DeleteUser( m_vecPUsers.Tail() );
	m_ScheduledFindBestCell.Cancel();
	if ( CJob *pJob = GetJobMgr().FindJob( m_JobIDFindBestCell ) )
		CJob::DeleteJob( pJob );
	GetJobMgr().ShutdownThreadPool();
	m_pApplicationManager->Release();
	m_pAppInfoCache->Release();
	m_pPackageInfoCache->Release();

	GetTavokService()->Shutdown();
	GetP2PVoiceModule().Unload();
	m_pLegacyLibrary->Shutdown();
	g_VindleController.Shutdown();
	GetPS3TrophySystem()->Shutdown();
	m_pOverlayLauncher.reset();
	m_pConfigStore->FlushToDisk( true );
	m_pCDNCache->Shutdown();

	// The network's last pass sends the users' logoff messages. Its completions still go to the job manager.
	m_pHTTPClient.reset();
	CNet::Shutdown();
	Coroutine_ReleaseThreadMemory();

	CLogger::Shutdown();
	RegistryShutdown();
	m_eEngineState = k_EEngineStateNotInitialized;
}

void CTavokEngine::RunOnMainLoop( const std::function< void() > &fn )
{
	std::unique_lock lock( m_mutexWaitingCalls );
	if ( !m_bAcceptsWaitingCalls || ThreadInMainThread() )
	{
		lock.unlock();
		fn();
		return;
	}

	WaitingCall_t call{ fn };
	m_vecWaitingCalls.AddToTail( &call );
	lock.unlock();
	WakeMainLoop();
	call.m_eventDone.Wait();
}

void CTavokEngine::RunWaitingCalls()
{
	CUtlVector< WaitingCall_t * > vecCalls;
	{
		std::lock_guard lock( m_mutexWaitingCalls );
		vecCalls.Swap( m_vecWaitingCalls );
	}
	for ( WaitingCall_t *pCall : vecCalls )
	{
		pCall->m_fn();
		pCall->m_eventDone.Set();
	}
}

bool CTavokEngine::BFrameFuncRunWaitingCalls( const CCycleTimer & )
{
	// The callers decide how long these calls take, so a long run is no fault of this function.
	GetFrameFunctionMgr().SkipHistoryForCurrentRun();
	RunWaitingCalls();
	return false;
}

int CTavokEngine::GetNetworkWaitDescriptor()
{
	return CNet::GetWaitDescriptor();
}

bool CTavokEngine::BMainLoop( uint64 *pcCyclesOnce, uint64 *pcCyclesRepeated )
{
	ZPROF_SCOPE( "CTavokEngine::BMainLoop", ClientDLL );
	RegistryRunFrame();
	RunWaitingCalls();
	if ( m_vecPUsers.IsEmpty() )
		return false;

	CheckForComputerUse();
	CheckForLowBattery();
	m_pOverlayLauncher->CheckForOverlayInstancesNeeded( GetGlobalClientUser() );
	if ( m_bP2PVoiceEnabled && GetP2PVoiceSingleton() )
		GetP2PVoiceSingleton()->MicrophoneThink();
	RunUserFrames();
	{
		ZPROF_SCOPE( "P2P_Vindle_RunFrame", ClientDLL );
		g_VindleController.RunFrame();
	}
	return CIPCServer::BMainLoop( pcCyclesOnce, pcCyclesRepeated );
}

// This platform cannot ask when the last input came, so a computer whose engine has users counts as being in use.
void CTavokEngine::CheckForComputerUse()
{
	ZPROF_SCOPE( "CTavokEngine::CheckForComputerUse", ClientDLL );
	const double flNow = Plat_FloatTime();
	if ( flNow - m_flLastComputerUseCheckTime >= 1.0 )
		m_flLastComputerUseCheckTime = m_flComputerActiveTime = m_flAppActiveTime = flNow;
}

void CTavokEngine::CheckForLowBattery()
{
	ZPROF_SCOPE( "CTavokEngine::CheckForLowBattery", ClientDLL );
	const int cMinutesLeft = s_batteryTime.GetInt();
	if ( cMinutesLeft < 1 || m_STimeNextBatteryCheck.GetMicroSecsPassed() < 0 )
		return;

	m_STimeNextBatteryCheck.SetToServerTimePlus( k_cMicroSecBetweenBatteryChecks );
	if ( cMinutesLeft < k_cMinutesLowBattery )
		PostCallbackToAllUsers( LowBatteryPower_t{ uint8( cMinutesLeft ) } );
}

// Gives every user one frame. If the budget runs out first, the next step goes on where this one stopped.
void CTavokEngine::RunUserFrames()
{
	CCycleTimer budget;
	budget.MarkStart();
	budget.SetBudgetMicroSeconds( k_cMicroSecUserFrames );

	const int cUsers = m_vecPUsers.Count();
	if ( m_iNextUserRunFrame >= cUsers )
		m_iNextUserRunFrame = 0;

	for ( int cRun = 1; cRun <= cUsers && !BIsNotRunning(); cRun++ )
	{
		m_vecPUsers[m_iNextUserRunFrame]->RunFrame();
		m_iNextUserRunFrame = ( m_iNextUserRunFrame + 1 ) % cUsers;
		if ( cRun % k_cUsersBetweenClockReads == 0 && budget.BBudgetExhausted() )
			return;
	}
}

void CTavokEngine::Validate( CValidator &validator, const char *pchName )
{
	StopWorkerThread();
	CValidateScope scope( validator, "CTavokEngine", this, pchName );
	CIPCServer::Validate( validator, "CIPCServer" );

	ValidateOwned( m_vecPUsers );
	for ( CBaseUser *pUser : m_vecPUsers )
	{
		validator.ClaimMemory( pUser );
		pUser->Validate( validator, "m_vecPUsers[i]" );
	}

	ValidateOwned( m_pConfigStore, m_pHTTPClient, m_pCDNCache );
	validator.ClaimMemory( m_pLegacyLibrary.get() );
	validator.ClaimMemory( m_pOverlayLauncher.get() );
	ValidateOwned( m_pAppInfoCache, m_pPackageInfoCache );
	validator.ClaimMemory( m_pProductInfoSchedule.get() );
	ValidateOwned( m_pApplicationManager, GetP2PVoiceModule() );

	ValidateOwned( m_IPCServerMap, m_mapPipeToAppID, m_mapAPICallResults, m_strPendingAPIDebugText, m_vecCMOverride,
		m_vecCSAddressesToPing, m_strManagedContentRoot, m_strGamepadText );
}

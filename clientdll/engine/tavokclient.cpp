#include "clientdll/engine/tavokclient.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/engine/userinterface.h"
#include "clientdll/matchmaking/browser/matchmaking.h"
#include "common/ipc/pipes.h"
#include "common/log/enum_names.h"
#include "core0/process.h"
#include "core0/system.h"
#include "core1/convar.h"
#include "core1/fileio.h"
#include "core1/interface.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "corestd/commandline.h"

#include <mutex>
#include <stdio.h>
#include <stdlib.h>

static ConVar s_developer( "developer", "0" );
static CCommandLineParam s_paramDev( "-dev", "enables developer spew" );
static CCommandLineParam s_paramDebugAPI( "-debug_tavokapi", "enables logging of Tavok API functions" );

static CInterfaceRegistration s_registerClientEngine(
	[]() -> void * { return static_cast< IClientEngine * >( &GTavokClient() ); }, CLIENTENGINE_INTERFACE_VERSION );

namespace
{
AppId_t ReadAppIDOfProcess()
{
	const char *pchAppID = getenv( "TavokAppId" );
	AppId_t unAppID = pchAppID ? Q_atoi( pchAppID ) : k_uAppIdInvalid;
	return unAppID != k_uAppIdInvalid ? unAppID : ReadAppIDFromFile( "tavok_appid.txt" );
}

void BeginConnectRequest( CUtlBuffer &buf, EConnectUserType eType )
{
	buf.PutUnsignedChar( k_EClientCommandConnectUser );
	buf.PutUnsignedChar( eType );
}

bool BIsAPIWarning( const char *pchText )
{
	return std::string_view( pchText ).starts_with( k_szAPIWarningPrefix );
}

// Takes the place of the console while API debugging is on.
void SpewFilter( int, const char *pchText )
{
	if ( g_bAPIDebuggingVerbose || BIsAPIWarning( pchText ) )
		GTavokClient().SpewDebugText( pchText );
}
}  // namespace

CTavokClient &GTavokClient()
{
	// Never destroyed: hosts keep its address, and call it from their own static destructors.
	static CTavokClient *s_pClient = new CTavokClient;
	return *s_pClient;
}

CTavokClient::CTavokClient() : m_pMatchMaking( std::make_unique< CTavokMatchMaking >() ) {}
CTavokClient::~CTavokClient() = default;

// Begins a life of the client, unless one has begun. The caller holds m_mutexEngineLife.
CTavokEngine &CTavokClient::AttachToEngine()
{
	CTavokEngine &engine = GTavokEngine();
	if ( !m_pLocalIPCServer )
	{
		m_pLocalIPCServer = &engine;
		m_unAppID = ReadAppIDOfProcess();
	}
	return engine;
}

bool CTavokClient::BShutdownIfAllPipesClosed()
{
	std::lock_guard lockUsers( m_mutexUsers );
	std::lock_guard lockLife( m_mutexEngineLife );
	if ( CountOpenPipes() > 0 )
		return false;

	m_pMatchMaking->Reset();
	m_pLocalIPCServer = NULL;
	ShutdownTavokEngine();

	m_pfnWarningHook = NULL;
	TakeIPCCallCount();

	std::lock_guard lockData( m_mutexData );
	m_adrLocalBinding = {};
	for ( auto &[key, pUserInterface] : m_mapUserInterface )
		m_vecAbandonedInterfaces.AddToTail( pUserInterface );
	m_mapUserInterface.Purge();
	m_mapClientInterfaces.Purge();
	return true;
}

HTavokPipe CTavokClient::CreateTavokPipe()
{
	return CreateTavokPipeInternal( true );
}

HTavokPipe CTavokClient::CreateTavokPipeInternal( bool bCrossProcess )
{
	ZPROF_SCOPE( "CTavokClient::CreateTavokPipeInternal", ClientDLL );
	InitClientProcessOnce();

	std::lock_guard lockLife( m_mutexEngineLife );
	AttachToEngine();
	HTavokPipe hPipe = ConnectToServer( k_pchEnginePipeName, bCrossProcess );
	if ( hPipe == k_hTavokPipeInvalid )
		return k_hTavokPipeInvalid;

	std::lock_guard lockData( m_mutexData );
	m_mapClientInterfaces.FindOrInsert( hPipe ).reset( CreateIClientUtilsMap( k_hTavokUserInvalid, hPipe ) );
	return hPipe;
}

bool CTavokClient::BReleaseTavokPipe( HTavokPipe hPipe )
{
	m_pMatchMaking->GetServices().ForgetClientInterfaces( hPipe );

	// The proxy goes first: once the pipe is released, another thread may get the same handle for a new pipe.
	{
		std::lock_guard lock( m_mutexData );
		if ( !m_mapClientInterfaces.Remove( hPipe ) )
			return false;
	}
	return ReleasePipe( hPipe );
}

HTavokUser CTavokClient::CreateGlobalUser( HTavokPipe *phPipe )
{
	std::lock_guard lock( m_mutexUsers );
	ZPROF_SCOPE( "CTavokClient::CreateGlobalUser", ClientDLL );
	if ( s_paramDev.BIsPresent() )
		s_developer.SetValue( 1 );

	// Before the engine's threads start, because they read the environment.
	CTavokEngine::AddInstallPathToEnvPath();
	return CreateUserInternal( phPipe, k_EAccountTypeIndividual, true );
}

HTavokUser CTavokClient::CreateLocalUser( HTavokPipe *phPipe, EAccountType eAccountType )
{
	std::lock_guard lock( m_mutexUsers );
	HTavokUser hUser = CreateUserInternal( phPipe, eAccountType, false );
	if ( hUser != k_hTavokUserInvalid )
		m_unAppID = GetIClientUtils( *phPipe, IClientUtils::k_pchInterfaceVersion )->SetAppIDForCurrentPipe( m_unAppID, true );
	return hUser;
}

HTavokUser CTavokClient::CreateUserInternal( HTavokPipe *phPipe, EAccountType eAccountType, bool bGlobal )
{
	{
		std::lock_guard lock( m_mutexEngineLife );
		CTavokEngine &engine = AttachToEngine();
		engine.InitIPC( k_pchEnginePipeName, bGlobal, false, true, eAccountType, m_unAppID );
		*phPipe = CreateTavokPipeInternal( bGlobal );
	}

	ZPROF_SCOPE( "CTavokClient::CreateLocalUserInternal", ClientDLL );
	CUtlBuffer buf;
	BeginConnectRequest( buf, bGlobal ? k_EConnectUserCreateGlobal : k_EConnectUserCreateLocal );
	buf.PutUnsignedChar( eAccountType );
	return ConnectUser( *phPipe, buf );
}

HTavokUser CTavokClient::ConnectToGlobalUser( HTavokPipe hPipe )
{
	std::lock_guard lock( m_mutexUsers );
	CUtlBuffer buf;
	BeginConnectRequest( buf, k_EConnectUserToGlobal );
	HTavokUser hUser = ConnectUser( hPipe, buf );
	IClientUtils *pUtils = GetIClientUtils( hPipe, IClientUtils::k_pchInterfaceVersion );
	if ( hUser == k_hTavokUserInvalid || !pUtils )
		return k_hTavokUserInvalid;

	AppId_t unAcceptedAppID = pUtils->SetAppIDForCurrentPipe( m_unAppID, true );
	if ( unAcceptedAppID == k_uAppIdInvalid && m_unAppID != k_uAppIdInvalid )
		return k_hTavokUserInvalid;

	m_unAppID = unAcceptedAppID;
	StartAPIDebuggingIfWanted( *pUtils );
	return hUser;
}

void CTavokClient::StartAPIDebuggingIfWanted( IClientUtils &utils )
{
	CommandLine()->CreateCmdLine( Plat_GetCommandLine() );
	const bool bVerbose = s_paramDebugAPI.BIsPresent();
	if ( !bVerbose && !( m_unAppID != k_uAppIdInvalid && Plat_IsInDebugSession() ) )
		return;

	utils.SetAPIDebuggingActive( true, bVerbose );
	g_bAPIDebuggingVerbose = bVerbose;
	g_bAPIDebuggingActive = true;
	SpewOutputFunc( SpewFilter );
}

void CTavokClient::CreatePipeToUser( HTavokUser hUser, HTavokPipe *phPipe )
{
	*phPipe = CreateTavokPipeInternal( false );

	CUtlBuffer buf;
	BeginConnectRequest( buf, k_EConnectUserToExisting );
	buf.PutInt( hUser );
	ConnectUser( *phPipe, buf );
}

// Sends a connect request. If the reply names a user, takes a reference on the pair's proxies; otherwise returns 0.
HTavokUser CTavokClient::ConnectUser( HTavokPipe hPipe, CUtlBuffer &buf )
{
	if ( !IsValidHTavokPipe( hPipe ) )
		return k_hTavokUserInvalid;

	CUtlBuffer bufRet;
	Exchange( hPipe, buf, bufRet );
	AssertAs( bufRet.TellPut() == sizeof( uint8 ) + sizeof( HTavokUser ),
		"bufRet.TellPut() == ( sizeof(HTavokUser) + sizeof(uint8) )" );
	bufRet.GetUnsignedChar();
	const HTavokUser hUser = bufRet.GetInt();
	if ( hUser == k_hTavokUserInvalid || hUser == k_hNoGlobalUser )
		return k_hTavokUserInvalid;

	std::lock_guard lock( m_mutexData );
	CUserInterface *&pUserInterface = m_mapUserInterface.FindOrInsert( { hUser, hPipe } );
	if ( pUserInterface )
		pUserInterface->m_cRefCount++;
	else
		pUserInterface = new CUserInterface( hUser, hPipe );
	return hUser;
}

void CTavokClient::ReleaseUser( HTavokPipe hTavokPipe, HTavokUser hUser )
{
	std::lock_guard lockUsers( m_mutexUsers );
	Assert( IsValidHTavokPipe( hTavokPipe ) );
	AssertOrReturn( IsValidHTavokUserPipe( hUser, hTavokPipe ) );
	if ( !IsValidHTavokPipe( hTavokPipe ) )
		return;

	// While the engine still takes calls from this pair.
	if ( FindUserInterface( hUser, hTavokPipe )->m_cRefCount == 1 )
		m_pMatchMaking->GetServices().ForgetClientInterfaces( hTavokPipe, hUser );

	CUtlBuffer buf, bufRet;
	buf.PutUnsignedChar( k_EClientCommandDisconnectUser );
	buf.PutInt( hUser );
	Exchange( hTavokPipe, buf, bufRet );
	AssertAs( bufRet.TellPut() == sizeof( uint8 ), "bufRet.TellPut() == sizeof(uint8)" );
	AssertAs( bufRet.GetUnsignedChar() == k_EClientCommandDisconnectUser, "bufRet.GetUint8() == k_EClientCommandDisconnectUser" );

	std::lock_guard lockData( m_mutexData );
	CUserInterface *pUserInterface = FindUserInterface( hUser, hTavokPipe );
	if ( --pUserInterface->m_cRefCount < 1 )
	{
		m_mapUserInterface.Remove( InterfaceKey_t{ hUser, hTavokPipe } );
		delete pUserInterface;
	}
}

// If the exchange fails, the reply is empty.
void CTavokClient::Exchange( HTavokPipe hPipe, CUtlBuffer &buf, CUtlBuffer &bufRet )
{
	std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe );
	const bool bReplied = pClientPipe && pClientPipe->BWriteAndReadResult( buf, bufRet );
	AssertAs( bReplied, "pClientPipe->BWriteAndReadResult( buf, bufRet )" );
}

CUserInterface *CTavokClient::FindUserInterface( HTavokUser hUser, HTavokPipe hPipe ) const
{
	std::lock_guard lock( m_mutexData );
	return m_mapUserInterface.FindOrDefault( InterfaceKey_t{ hUser, hPipe } );
}

bool CTavokClient::IsValidHTavokUserPipe( HTavokUser hUser, HTavokPipe hPipe )
{
	return FindUserInterface( hUser, hPipe ) != NULL;
}

// Two of the getters take any open pipe as valid, and then assert if it is not connected to the user.
template < class Interface >
Interface *CTavokClient::GetProxy( HTavokUser hUser, HTavokPipe hPipe, CProxyPtr< Interface > CUserInterface::*pProxy )
{
	std::lock_guard lock( m_mutexUsers );
	CUserInterface *pUserInterface = FindUserInterface( hUser, hPipe );
	if constexpr ( std::is_same_v< Interface, IClientBilling > || std::is_same_v< Interface, IClientContentServer > )
	{
		if ( !IsValidHTavokPipe( hPipe ) )
			return NULL;
		AssertAs( pUserInterface, "iPUserInterface != m_mapUserInterface.InvalidIndex()" );
	}
	return pUserInterface ? ( pUserInterface->*pProxy ).get() : NULL;
}

#define DEFINE_GETTER( nID, Interface, User, Object )                                                                            \
	Interface *CTavokClient::Get##Interface( HTavokUser hUser, HTavokPipe hPipe, const char * )                                  \
	{                                                                                                                            \
		return GetProxy( hUser, hPipe, &CUserInterface::m_p##Interface );                                                        \
	}
FOR_EACH_USER_INTERFACE( DEFINE_GETTER )
#undef DEFINE_GETTER

IClientUtils *CTavokClient::GetIClientUtils( HTavokPipe hPipe, const char * )
{
	std::lock_guard lockUsers( m_mutexUsers );
	if ( !IsValidHTavokPipe( hPipe ) )
		return NULL;

	std::lock_guard lockData( m_mutexData );
	const CProxyPtr< IClientUtils > *ppUtils = m_mapClientInterfaces.FindElement( hPipe );
	AssertAsOrReturn( ppUtils, "i != m_mapClientInterfaces.InvalidIndex()", NULL );
	return ppUtils->get();
}

IClientMatchmakingServers *CTavokClient::GetIClientMatchmakingServers(
	HTavokUser hUser, HTavokPipe hPipe, const char *pchVersion )
{
	if ( !pchVersion || Q_stricmp( pchVersion, IClientMatchmakingServers::k_pchInterfaceVersion ) != 0 )
		return NULL;

	std::lock_guard lock( m_mutexUsers );
	const CUserInterface *pProxies = FindUserInterface( hUser, hPipe );
	if ( pProxies && IsValidHTavokPipe( hPipe ) )
	{
		m_pMatchMaking->GetServices().SetClientInterfaces( { hUser, hPipe, pProxies->m_pIClientMatchmaking.get(),
			pProxies->m_pIClientFriends.get(), pProxies->m_pIClientApps.get() } );
	}
	return m_pMatchMaking.get();
}

void CTavokClient::RunFrame()
{
	m_pMatchMaking->RunFrame();
}

bool CTavokClient::GetAPICallResult(
	HTavokPipe hPipe, TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected, bool *pbFailed )
{
	IClientUtils *pUtils = GetIClientUtils( hPipe, IClientUtils::k_pchInterfaceVersion );
	return pUtils && pUtils->GetAPICallResult( hCall, pCallback, cubCallback, iCallbackExpected, pbFailed );
}

const char *CTavokClient::GetUniverseName( EUniverse eUniverse )
{
	return PchNameFromEUniverse( eUniverse );
}

void CTavokClient::ConCommandInit( IConCommandAccessor *pAccessor )
{
	RegisterAllConCommands( pAccessor );
}

void CTavokClient::SetLocalIPBinding( uint32 unIP, uint16 usPort )
{
	std::lock_guard lock( m_mutexData );
	m_adrLocalBinding = netadr_t( unIP, usPort );
}

netadr_t CTavokClient::GetLocalIPBinding() const
{
	std::lock_guard lock( m_mutexData );
	return m_adrLocalBinding;
}

void CTavokClient::SpewDebugText( const char *pchText )
{
	if ( WarningMessageHook_t pfnHook = m_pfnWarningHook )
		pfnHook( BIsAPIWarning( pchText ) ? 1 : 0, pchText );
	else
		fputs( pchText, stderr );
}

void CTavokClient::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CTavokClient", this, pchName );
	CIPCClient::Validate( validator, "CIPCClient" );
	ValidateOwned( m_pMatchMaking );

	std::lock_guard lock( m_mutexData );
	ValidateOwned( m_mapClientInterfaces, m_mapUserInterface, m_vecAbandonedInterfaces );
	for ( auto &[hPipe, pUtils] : m_mapClientInterfaces )
		validator.ClaimMemory( pUtils.get() );
	for ( auto &[key, pUserInterface] : m_mapUserInterface )
		pUserInterface->Validate( validator );
	for ( CUserInterface *pUserInterface : m_vecAbandonedInterfaces )
		pUserInterface->Validate( validator );
}

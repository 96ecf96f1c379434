#include "common/ipc/tavokservice.h"

#include "common/ipc/iipcserver.h"
#include "common/ipc/interfacemap.h"
#include "common/ipc/ipcclient.h"
#include "common/ipc/pipewaiter.h"
#include "common/settings/clientdirectories.h"
#include "core0/clocale.h"
#include "core0/plattime.h"
#include "core1/interface.h"
#include "core1/pathmatch.h"

#include <errno.h>
#include <optional>

namespace
{
constexpr const char *k_pchServiceLibrary = "tavokservice.so";
constexpr uint32 k_cMillisecondsBetweenConnects = 100;
constexpr int k_cSecondsToConnectOnDemand = 1;

void WriteServiceLog( const char *pchMessage )
{
	const int nErrno = errno;
	const time_t now = Plat_time();
	tm fields;
	char rgchTime[128] = "";
	if ( Plat_gmtime( &now, &fields ) )
		strftime_l( rgchTime, sizeof( rgchTime ), "%a %b %d %H:%M:%S %Y UTC", &fields, CLocale() );

	CUtlString strPath;
	strPath.Format( "%s/logs/service_log.txt", GetUserBaseFolder() );
	if ( FILE *pFile = PathMatchFopen( strPath, "ae" ) )
	{
		fprintf( pFile, "%s : %s (%u)\n", rgchTime, pchMessage, nErrno );
		fclose( pFile );
	}
}

template < class TFunc >
TFunc *GetExport( HModule hModule, const char *pchName )
{
	return reinterpret_cast< TFunc * >( GetModuleProcAddress( hModule, pchName ) );
}

// Marshals the calls of one of the service's interfaces.
class CServiceProxy
{
public:
	CServiceProxy( CIPCClient &client, HTavokPipe hPipe, uint8 ubInterface, const char *pchInterface )
		: m_client( client ), m_hPipe( hPipe ), m_ubInterface( ubInterface ), m_pchInterface( pchInterface )
	{}

protected:
	// Returns the reply, behind its command byte. A result that the reply lacks reads as 0.
	template < class... TArgs >
	CUtlBuffer &Call( const char *pchMethod, uint32 unFunction, TArgs... args )
	{
		CUtlBuffer buf( 64, 32 );
		buf.PutUnsignedChar( k_EClientCommandInterface );
		buf.PutUnsignedChar( m_ubInterface );
		buf.PutInt( k_hTavokUserInvalid );
		buf.PutUnsignedInt( unFunction );
		( PutArgument( buf, args ), ... );

		CUtlBuffer &bufRet = m_client.CallInterfaceFunction( m_hPipe, buf, m_pchInterface, pchMethod );
		AssertAs( bufRet.GetUnsignedChar() == k_EClientCommandInterface, "bufRet.GetUint8() == k_EClientCommandInterface" );
		return bufRet;
	}

private:
	static void PutArgument( CUtlBuffer &buf, const char *pchValue ) { IPCWriteString( buf, pchValue ); }
	static void PutArgument( CUtlBuffer &buf, uint32 unValue ) { buf.PutUnsignedInt( unValue ); }
	static void PutArgument( CUtlBuffer &buf, bool bValue ) { buf.PutUnsignedChar( bValue ); }

	CIPCClient &m_client;
	const HTavokPipe m_hPipe;
	const uint8 m_ubInterface;
	const char *const m_pchInterface;
};

class IClientInstallUtilsMap final : public IClientInstallUtils, CServiceProxy
{
public:
	IClientInstallUtilsMap( CIPCClient &client, HTavokPipe hPipe ) : CServiceProxy( client, hPipe, 1, "IClientInstallUtils" ) {}

	bool AddShortcut( const char *pch1, const char *pch2, const char *pch3, const char *pch4, const char *pch5 ) override
	{
		return Call( __func__, 12, pch1, pch2, pch3, pch4, pch5 ).GetUnsignedChar();
	}
	bool RemoveShortcut( const char *pchShortcut ) override { return Call( __func__, 13, pchShortcut ).GetUnsignedChar(); }
	bool AddUninstallEntry( uint32 unEntry, const char *pch1, const char *pch2, const char *pch3, const char *pch4,
		const char *pch5, const char *pch6 ) override
	{
		return Call( __func__, 33, unEntry, pch1, pch2, pch3, pch4, pch5, pch6 ).GetUnsignedChar();
	}
	bool RemoveUninstallEntry( uint32 unEntry ) override { return Call( __func__, 34, unEntry ).GetUnsignedChar(); }
	bool AddToFirewall( const char *pch1, const char *pch2 ) override
	{
		return Call( __func__, 36, pch1, pch2 ).GetUnsignedChar();
	}
	bool RemoveFromFirewall( const char *pchEntry ) override { return Call( __func__, 37, pchEntry ).GetUnsignedChar(); }
	bool RegisterTavokProtocolHandler( bool bOption ) override { return Call( __func__, 39, bOption ).GetUnsignedChar(); }
	uint32 AddInstallScriptToWhiteList( const char *pch1, const char *pch2 ) override
	{
		return Call( __func__, 41, pch1, pch2 ).GetUnsignedInt();
	}
	bool FixupTavokClientShortcuts( bool bOption1, bool bOption2 ) override
	{
		return Call( __func__, 43, bOption1, bOption2 ).GetUnsignedChar();
	}
	bool RunInstallScript( const char *pchScript, uint32 unOption, bool bOption ) override
	{
		return Call( __func__, 45, pchScript, unOption, bOption ).GetUnsignedChar();
	}
	uint32 GetInstallScriptExitCode() override { return Call( __func__, 46 ).GetUnsignedInt(); }
};

class IClientProcessMonitorMap final : public IClientProcessMonitor, CServiceProxy
{
public:
	IClientProcessMonitorMap( CIPCClient &client, HTavokPipe hPipe ) : CServiceProxy( client, hPipe, 4, "IClientProcessMonitor" )
	{}

	void RegisterProcess( uint32 unProcessID ) override { Call( __func__, 182, unProcessID ); }
	void UnregisterProcess( uint32 unProcessID ) override { Call( __func__, 183, unProcessID ); }
};

class CTavokServiceBaseImpl final : public ITavokService, CIPCClient
{
public:
	~CTavokServiceBaseImpl() override;

	bool BConnectToService( int nTimeoutSeconds ) override;
	void Disconnect() override;
	bool BEnsureServiceRunning() override;
	void Shutdown() override;
	IClientInstallUtils *GetInstallUtils() override { return BEnsureConnected() ? &*m_installUtils : NULL; }
	IClientProcessMonitor *GetProcessMonitor() override { return BEnsureConnected() ? &*m_processMonitor : NULL; }
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	bool BEnsureConnected();
	void FindServerInThisProcess();

	// The proxies exist while the pipe does.
	HTavokPipe m_hTavokPipe = k_hTavokPipeInvalid;
	std::optional< IClientInstallUtilsMap > m_installUtils;
	std::optional< IClientProcessMonitorMap > m_processMonitor;

	HModule m_hServiceLib = NULL;  // only if the bridge has loaded the library itself
};

CTavokServiceBaseImpl::~CTavokServiceBaseImpl()
{
	AssertAs( m_hTavokPipe == k_hTavokPipeInvalid, "m_hTavokPipe == NULL" );
	Assert( m_hServiceLib == NULL );
}

bool CTavokServiceBaseImpl::BConnectToService( int nTimeoutSeconds )
{
	Disconnect();
	const CDeadline deadline( std::max( nTimeoutSeconds, 0 ) * 1000u );
	if ( !m_pLocalIPCServer )
		FindServerInThisProcess();

	while ( ( m_hTavokPipe = ConnectToServer( k_pchServicePipeName, false ) ) == k_hTavokPipeInvalid )
	{
		if ( nTimeoutSeconds > 0 )
			ThreadSleep( k_cMillisecondsBetweenConnects );
		if ( deadline.BHasPassed() )
		{
			WriteServiceLog( "Failed to create Service pipe" );
			WriteServiceLog( "Failed to connect to Tavok Service" );
			BEnsureServiceRunning();
			return false;
		}
	}

	CIPCClient &client = *this;
	m_installUtils.emplace( client, m_hTavokPipe );
	m_processMonitor.emplace( client, m_hTavokPipe );
	return true;
}

// The main loop calls this at every start and end of a game, and for every install script. On a machine without the
// service, waiting would stop the loop for a second each time.
bool CTavokServiceBaseImpl::BEnsureConnected()
{
	return m_hTavokPipe != k_hTavokPipeInvalid || BConnectToService( m_hServiceLib ? k_cSecondsToConnectOnDemand : 0 );
}

// The host may have loaded the service library.
void CTavokServiceBaseImpl::FindServerInThisProcess()
{
	HModule hModule = LoadModule( k_pchServiceLibrary, k_unLoadModuleProbe );
	if ( !hModule )
		return;

	if ( auto *pfnGetIPCServer = GetExport< IIPCServer *() >( hModule, "TavokService_GetIPCServer" ) )
		m_pLocalIPCServer = pfnGetIPCServer();
	else
		WriteServiceLog( "Failed to TavokService_GetIPCServer" );
	UnloadModule( hModule );
}

void CTavokServiceBaseImpl::Disconnect()
{
	m_installUtils.reset();
	m_processMonitor.reset();
	ReleasePipe( std::exchange( m_hTavokPipe, k_hTavokPipeInvalid ) );
}

bool CTavokServiceBaseImpl::BEnsureServiceRunning()
{
	if ( BPingPipe( m_hTavokPipe ) )
		return true;

	Shutdown();
	HModule hModule = LoadModule( k_pchServiceLibrary );
	if ( !hModule )
		return false;

	auto *pfnStartThread = GetExport< IIPCServer *() >( hModule, "TavokService_StartThread" );
	if ( !pfnStartThread )
	{
		WriteServiceLog( "Failed to get Tavok Service Start function" );
		UnloadModule( hModule );
		return false;
	}
	m_pLocalIPCServer = pfnStartThread();
	m_hServiceLib = hModule;
	return true;
}

void CTavokServiceBaseImpl::Shutdown()
{
	Disconnect();

	// The server goes away with its library.
	m_pLocalIPCServer = NULL;
	if ( !m_hServiceLib )
		return;

	if ( auto *pfnShutdown = GetExport< void() >( m_hServiceLib, "TavokService_Shutdown" ) )
		pfnShutdown();
	UnloadModule( std::exchange( m_hServiceLib, nullptr ) );
}

void CTavokServiceBaseImpl::Validate( CValidator &validator, const char *pchName )
{
	CIPCClient::Validate( validator, pchName );
	CValidateScope scope( validator, "CTavokService", this, pchName );

	const CreateInterfaceFn pfnFactory = m_hServiceLib ? GetModuleFactory( m_hServiceLib ) : NULL;
	if ( void *pvValidate = pfnFactory ? pfnFactory( VALIDATE_INTERFACE_VERSION, NULL ) : NULL )
		static_cast< IValidate * >( pvValidate )->Validate( validator );
}

// Made when the library loads, so that at exit it outlives the engine's thread, which an atexit handler stops.
[[maybe_unused]] const ITavokService *const s_pServiceAtLoad = GetTavokService();
}  // namespace

ITavokService *GetTavokService()
{
	static CTavokServiceBaseImpl s_service;
	return &s_service;
}

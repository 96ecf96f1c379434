#include "tools/tavokcmd/application.h"

#include "core1/convar.h"
#include "tools/tavokcmd/clientinterfaces.h"
#include "tools/tavokcmd/enum2string.h"
#include "tools/tavokcmd/flatstubs.h"
#include "tools/tavokcmd/utils.h"

#include <dlfcn.h>
#include <stdlib.h>
#include <string.h>

using namespace std::string_literals;

namespace
{
// The installer's session has another instance than the desktop client's, so that one account can have both at once.
constexpr uint32 k_unConsoleInstance = 2;

constexpr CTavokID k_tavokIDAnonymous( ~0u, k_unTavokUserDefaultInstance, k_EUniversePublic, k_EAccountTypeAnonUser );

// The library's setting that makes it fetch app info by product-info requests, which an anonymous logon depends on.
ConVar *g_pUsePICS;

// The library shows this object each of its settings, and keeps its address for the life of the process.
class CUsePICSFinder final : public IConCommandRegistrar
{
	bool Register( ConCommandBase *pCommandBase ) override
	{
		if ( !pCommandBase->IsCommand() && strcmp( pCommandBase->GetName(), "bUsePICS" ) == 0 )
			g_pUsePICS = static_cast< ConVar * >( pCommandBase );
		return true;
	}
} s_usePICSFinder;

// Where the id of an account is kept between runs.
std::string GetAccountIDKey( const char *pchAccount )
{
	return std::string( "Software/Zorvo/Tavok/Accounts/" ) + pchAccount + "/TavokID";
}
}  // namespace

CApplication::CApplication( int argc, char **argv ) : m_CommandLine( argc, argv )
{
	// A container may run under a user id that has no account. Without a base folder, the library could install nothing.
	if ( GetHomeDir().empty() )
		setenv( "HOME", "/", true );

	LoadLibraries();
	stubs::SetLibrary( m_phClientLib.get() );
}

// The two libraries come from one place: both from the loader's search path, or else both from the program's folder.
void CApplication::LoadLibraries()
{
	for ( const std::string &strFolder : { std::string(), GetExeDir() + '/' } )
	{
		m_phClientLib.reset();
		m_phTavokLib.reset();
		m_phClientLib.reset( dlopen( ( strFolder + "tavokclient.so" ).c_str(), RTLD_LAZY ) );
		if ( !m_phClientLib )
			m_strLoaderError = dlerror();
		m_phTavokLib.reset( dlopen( ( strFolder + "libtavok.so" ).c_str(), RTLD_LAZY ) );
		if ( m_phClientLib && m_phTavokLib )
			return;
	}
}

void CApplication::CloseLibrary_t::operator()( void *hLibrary ) const
{
	dlclose( hLibrary );
}

// The library reads the records of all apps in a folder when it starts, and works on those that need it. A second run at the
// same time would write into the same staging folders, and bring back old records.
void CApplication::WaitForOtherRun()
{
	if ( BIsCommand( "list" ) )
		return;

	const char *pchDir = m_CommandLine.ParmValue( "-dir" );
	const std::string strFolder = pchDir ? pchDir + "/.tavokapp"s : GetHomeDir() + "/.tavok";
	if ( !BLockFolder( strFolder, false ) )
	{
		Msg( "Waiting for another tavokcmd that works on this folder ...\n" );
		BLockFolder( strFolder, true );
	}
}

bool CApplication::InitTavok()
{
	WaitForOtherRun();

	auto BFail = [&]( const char *pchWhat ) {
		Error( "Unable to %s.\n", pchWhat );
		return false;
	};
	auto BKeep = [&]< class T >( T *&pKept, T *pInterface ) {
		pKept = pInterface;
		if ( !pInterface )
			Error( "Unable to get %s.\n", T::k_pchInterfaceName );
		return pInterface != NULL;
	};
	auto BGetOfUser = [&]< class T >( T *&pKept, T *( IClientEngine::*pfnGet )(HTavokUser, HTavokPipe, const char *)) {
		return BKeep( pKept, ( g_pClientEngine->*pfnGet )( g_hUser, g_hPipe, T::k_pchInterfaceVersion ) );
	};

	void *pvFactory = m_phClientLib ? dlsym( m_phClientLib.get(), "CreateInterface" ) : NULL;
	if ( !pvFactory )
	{
		Error( "Unable to get Tavok3 factory.\n%s\n", m_phClientLib ? dlerror() : m_strLoaderError.c_str() );
		return false;
	}

	auto *pfnFactory = reinterpret_cast< void *(*)( const char *, int * ) >( pvFactory );
	if ( !BKeep( g_pClientEngine, static_cast< IClientEngine * >( pfnFactory( "CLIENTENGINE_INTERFACE_VERSION002", NULL ) ) ) )
		return false;

	g_hUser = g_pClientEngine->CreateLocalUser( &g_hPipe, k_EAccountTypeIndividual );
	if ( !g_hUser || !g_hPipe )
		return BFail( "create a local user" );

	const bool bHasInterfaces = BGetOfUser( g_pClientUser, &IClientEngine::GetIClientUser ) &&
		BGetOfUser( g_pClientAppManager, &IClientEngine::GetIClientAppManager ) &&
		BGetOfUser( g_pClientApps, &IClientEngine::GetIClientApps ) &&
		BGetOfUser( g_pClientBilling, &IClientEngine::GetIClientBilling ) &&
		BGetOfUser( g_pClientConfigStore, &IClientEngine::GetIClientConfigStore ) &&
		BKeep( g_pClientUtils, g_pClientEngine->GetIClientUtils( g_hPipe, IClientUtils::k_pchInterfaceVersion ) );
	if ( !bHasInterfaces )
		return false;

	// Some callbacks go only to pipes that belong to no app, and the environment may have named one.
	g_pClientUtils->SetAppIDForCurrentPipe( k_uAppIdInvalid, false );
	g_pClientEngine->ConCommandInit( &s_usePICSFinder );
	if ( const char *pchDir = m_CommandLine.ParmValue( "-dir" ) )
		g_pClientAppManager->ForceInstallDirOverride( pchDir );
	return true;
}

bool CApplication::LogOn()
{
	// Otherwise the library would begin to update every installed app as soon as it is logged on.
	g_pClientAppManager->SetDownloadingEnabled( false );

	if ( const char *pchAccount = m_CommandLine.ParmValue( "-username" ) )
		return BLogOnWithAccount( pchAccount );

	if ( g_pUsePICS )
		g_pUsePICS->SetValue( "1" );
	else
		Error( "Unable to find the setting bUsePICS.\n" );
	g_pClientUser->LogOn( false, k_tavokIDAnonymous );
	Msg( "Logging on Tavok anonymously ...\n" );
	return true;
}

bool CApplication::BLogOnWithAccount( const char *pchAccount )
{
	// The library would ignore a logon without a name or a password. A script's variable may have been empty.
	const char *pchPassword = m_CommandLine.ParmValue( "-password", "" );
	if ( *pchAccount && *pchPassword )
	{
		m_bWaitingForCredentials = m_CommandLine.FindParm( "-remember_password" );
		g_pClientUser->SetLoginInformation( pchAccount, pchPassword, m_bWaitingForCredentials );
		if ( const char *pchCode = m_CommandLine.ParmValue( "-tavok_guard_code" ) )
			g_pClientUser->Set2ndFactorAuthCode( pchCode, false );
	}
	else if ( !g_pClientUser->SetAccountNameForCachedCredentialLogin( pchAccount, false ) )
	{
		Error( "No cached credential found for account %s.\n", pchAccount );
		return false;
	}

	// At an account's first logon its number is not known yet, and 0 goes out.
	const CTavokID tavokIDKept(
		g_pClientConfigStore->GetUint64( k_EConfigStoreInstall, GetAccountIDKey( pchAccount ).c_str(), 0 ) );
	g_pClientUser->LogOn(
		false, CTavokID( tavokIDKept.GetAccountID(), k_unConsoleInstance, k_EUniversePublic, k_EAccountTypeIndividual ) );
	Msg( "Logging on Tavok with account %s ...\n", pchAccount );
	return true;
}

void CApplication::OnConnected( const TavokServersConnected_t * )
{
	Msg( "Logged on\n" );

	CTavokID tavokID = g_pClientUser->GetTavokID();
	if ( !tavokID.BAnonAccount() )
	{
		tavokID.SetAccountInstance( k_unTavokUserDefaultInstance );
		const std::string strKey = GetAccountIDKey( m_CommandLine.ParmValue( "-username", "" ) );
		g_pClientConfigStore->SetUint64( k_EConfigStoreInstall, strKey.c_str(), tavokID.ToUint64() );
	}

	if ( m_eWaitingFor == k_EWaitingForLogOn )
	{
		m_eWaitingFor = k_EWaitingForLicenses;
		Msg( "Waiting for licenses update...\n" );
	}
}

// The library goes on trying to reconnect. Meanwhile a download needs only the content servers, and reports its own end.
void CApplication::OnConnectFailure( const TavokServerConnectFailure_t *pFailure )
{
	if ( m_eWaitingFor == k_EWaitingForNothing && BReconnects() )
		return;

	if ( pFailure->m_eResult == k_EResultAccountLogonDenied )
	{
		Error( "Tavok Guard has rejected the connection. An access code has been sent to your email address.\n" );
	}
	else
	{
		Error( "Logon failed: %s\n", EResult2String( pFailure->m_eResult ) );
		TellWhereTheLogsAre();
	}
	Exit( 1 );
}

// The library reconnects by itself, unless the service has taken the session away, say because the account has logged on
// elsewhere. What the service still owed us then never comes. An update or uninstall that has begun reports its own end.
void CApplication::OnDisconnected( const TavokServersDisconnected_t *pDisconnection )
{
	Msg( "Disconnected from Tavok: %s\n", EResult2String( pDisconnection->m_eResult ) );
	if ( !BReconnects() && m_eWaitingFor != k_EWaitingForNothing )
		Exit( 1 );
}

bool CApplication::BReconnects() const
{
	return g_pClientUser->BTryingToLogin() || g_pClientUser->GetLogonState() != k_ELogonStateNotLoggedOn;
}

void CApplication::OnLogOnCredentialsChanged( const LogOnCredentialsChanged_t * )
{
	m_bWaitingForCredentials = false;
}

bool CApplication::BCredentialsArePending() const
{
	return m_bWaitingForCredentials && g_pClientUser->BLoggedOn();
}

// The login key normally follows the logon at once, so it is overdue by the end of the command.
bool CApplication::BMustWaitForCredentials()
{
	if ( !BCredentialsArePending() )
		return false;
	if ( m_cFramesToWaitForCredentials-- > 0 )
		return true;

	Error( "The service has sent no login key, so the password is not remembered.\n" );
	return false;
}

void CApplication::TellWhereTheLogsAre()
{
	Error( "The details are in the logs: %s/logs\n", g_pClientUtils->GetUserBaseFolderInstallImage() );
}

void CApplication::Exit( int nExitCode )
{
	if ( BCredentialsArePending() )
		Msg( "Waiting for credentials to cache.\n" );
	m_nExitCode = nExitCode;
	m_bExitRequested = true;
}

bool CApplication::RunFrame()
{
	if ( m_bExitRequested && !BMustWaitForCredentials() )
		return false;

	TavokAPI_RunCallbacks( g_hPipe );
	OnQueueEmpty();
	if ( m_cFramesToList > 0 && --m_cFramesToList == 0 )
	{
		ShowAvailableApps();
		Exit( 0 );
	}
	if ( m_nInstallAppID != k_uAppIdInvalid && !m_bExitRequested )
		ShowProgress();
	return true;
}

void CApplication::ShutdownTavok()
{
	if ( g_pClientUser && g_pClientUser->BLoggedOn() )
	{
		Msg( "Logging off\n" );
		g_pClientUser->LogOff();
		while ( g_pClientUser->GetLogonState() != k_ELogonStateNotLoggedOn )
			mSleep( k_cMillisecPerFrame );
	}

	if ( !g_pClientEngine )
		return;
	if ( g_hPipe && g_hUser )
		g_pClientEngine->ReleaseUser( g_hPipe, g_hUser );
	if ( g_hPipe )
		g_pClientEngine->BReleaseTavokPipe( g_hPipe );
	g_pClientEngine->BShutdownIfAllPipesClosed();
}

void CApplication::Print( FILE *pStream, const char *pchFormat, va_list args )
{
	if ( m_bProgressLineOpen )
		putchar( '\n' );
	m_bProgressLineOpen = false;

	// Both streams often go to one pipe or file, whose reader should see each line at once and in its place.
	fflush( stdout );
	vfprintf( pStream, pchFormat, args );
	fflush( pStream );
}

void CApplication::Msg( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	Print( stdout, pchFormat, args );
	va_end( args );
}

void CApplication::Error( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	Print( stderr, pchFormat, args );
	va_end( args );
}

void CApplication::ProgressMsg( const char *pchFormat, ... )
{
	if ( m_bProgressLineOpen )
		printf( "\r%*s\r", m_cchProgressLine, "" );

	va_list args;
	va_start( args, pchFormat );
	m_cchProgressLine = vprintf( pchFormat, args );
	va_end( args );
	fflush( stdout );
	m_bProgressLineOpen = true;
}

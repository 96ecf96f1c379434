// IClientUtils: what a pipe may ask without naming a user, and the setters behind it.

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/modules/overlaylauncher.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "clientdll/web/cdncache.h"
#include "common/ipc/pipes.h"
#include "common/log/logger.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/deployment.h"
#include "core0/pathtools.h"
#include "core0/process.h"
#include "public/callbacks/utils.h"

#include <algorithm>
#include <dlfcn.h>
#include <limits.h>
#include <stdlib.h>

namespace
{
ConVar s_batteryPercent( "batterypercent", "0" );

constexpr uint8 k_nBatteryOnMains = 255;
constexpr AppId_t k_unFirstGameAppID = 10;
constexpr RTime32 k_rtServerTimeEpoch = 1282755084;
constexpr char k_szIPCountryKey[] = "Software\\Zorvo\\Tavok\\cip";

// The loader may know the library by a relative path. So this is worked out at load, before the host can change folders.
struct InstallPath_t
{
	InstallPath_t()
	{
		Dl_info info;
		if ( !dladdr( this, &info ) || !Q_MakeAbsolutePath( m_szPath, sizeof( m_szPath ), info.dli_fname ) )
			m_szPath[0] = '\0';
		if ( char *pchLastSlash = strrchr( m_szPath, '/' ) )
			*pchLastSlash = '\0';
	}

	char m_szPath[PATH_MAX];
};
const InstallPath_t s_installPath;

double GetSecondsSince( double flTime )
{
	return std::max( Plat_FloatTime() - flTime, 0.0 );
}

// For how long the machine has slept since it was started. Plat_FloatTime stands still while it sleeps.
uint32 GetSecondsAsleep()
{
	timespec awake, total;
	clock_gettime( CLOCK_MONOTONIC, &awake );
	clock_gettime( CLOCK_BOOTTIME, &total );
	return total.tv_sec - awake.tv_sec - ( total.tv_nsec < awake.tv_nsec );
}
}  // namespace

const char *CTavokEngine::GetInstallPath()
{
	return s_installPath.m_szPath;
}

void CTavokEngine::AddInstallPathToEnvPath()
{
	const char *cszCurEnvPath = getenv( "PATH" );
	AssertOrReturn( cszCurEnvPath );

	CUtlStringBuilder strPath( "%s:", s_installPath.m_szPath );
	if ( std::string_view( cszCurEnvPath ).starts_with( strPath.Get() ) )
		return;  // an earlier engine of this process has done it

	strPath.Append( cszCurEnvPath );
	Q_FixSlashes( strPath.Access(), '/' );
	Plat_SetEnvironmentVariable( "PATH", strPath );
}

const char *CTavokEngine::GetUserBaseFolderInstallImage()
{
	return ::GetUserBaseFolderInstallImage();
}

const char *CTavokEngine::GetManagedContentRoot()
{
	if ( m_strManagedContentRoot.IsEmpty() )
		m_strManagedContentRoot.Format( "%s\\TavokApps", GetUserBaseFolder() );
	return m_strManagedContentRoot;
}

uint32 CTavokEngine::GetSecondsSinceAppActive()
{
	return GetSecondsSince( m_flAppActiveTime );
}

uint32 CTavokEngine::GetSecondsSinceComputerActive()
{
	return GetSecondsSince( m_flComputerActiveTime );
}

void CTavokEngine::SetComputerActive()
{
	m_flLastComputerUseCheckTime = m_flComputerActiveTime = Plat_FloatTime();
}

void CTavokEngine::UpdateComputerActiveTime()
{
	m_flComputerActiveTime = Plat_FloatTime();
}

uint8 CTavokEngine::GetCurrentBatteryPower()
{
	return s_batteryPercent.GetInt() > 0 ? s_batteryPercent.GetInt() : k_nBatteryOnMains;
}

void CTavokEngine::SetConnectedUniverse( EUniverse eUniverse )
{
	Assert( eUniverse != k_EUniverseInvalid );
	m_eUniverse = eUniverse;
	SetBaseFolderUniverse( eUniverse );
	m_pAppInfoCache->SetUniverse( eUniverse );
	m_pPackageInfoCache->SetUniverse( eUniverse );
	m_pApplicationManager->SetUniverse( eUniverse );
}

// The time asleep is left out here, and added whenever the time is asked for.
void CTavokEngine::SetServerRealTime( RTime32 rtServerTime )
{
	m_rtServerTime = rtServerTime - GetSecondsAsleep();
	m_flServerTimeSetAt = Plat_FloatTime();
}

RTime32 CTavokEngine::GetServerRealTime()
{
	return m_rtServerTime + GetSecondsAsleep() + uint32( GetSecondsSince( m_flServerTimeSetAt ) );
}

double CTavokEngine::GetServerTimeAsDouble() const
{
	return uint32( m_rtServerTime + GetSecondsAsleep() - k_rtServerTimeEpoch ) + GetSecondsSince( m_flServerTimeSetAt );
}

const char *CTavokEngine::GetIPCountry()
{
	if ( m_rgchIPCountry[0] == '\0' )
	{
		m_pConfigStore->GetBinaryWatermarked(
			k_EConfigStoreInstall, k_szIPCountryKey, m_rgchIPCountry, sizeof( m_rgchIPCountry ) );
		m_rgchIPCountry[sizeof( m_rgchIPCountry ) - 1] = '\0';
	}
	return m_rgchIPCountry;
}

void CTavokEngine::SetIPCountry( const char *pchCountry )
{
	Q_strncpy( m_rgchIPCountry, pchCountry, sizeof( m_rgchIPCountry ) );
	m_pConfigStore->SetBinaryWatermarked( k_EConfigStoreInstall, k_szIPCountryKey, m_rgchIPCountry, sizeof( m_rgchIPCountry ) );
}

void CTavokEngine::SetCellID( CellID_t unCellID )
{
	if ( std::exchange( m_unCellID, unCellID ) != unCellID )
		PostCallbackToAllUsers( CellIDChanged_t{ unCellID } );
}

bool CTavokEngine::GetImageSize( int32 iImage, uint32 *pnWidth, uint32 *pnHeight )
{
	return m_pCDNCache->GetImageSize( iImage, pnWidth, pnHeight );
}

bool CTavokEngine::GetImageRGBA( int32 iImage, void *pubDest, int32 cubDest )
{
	return m_pCDNCache->GetImageRGBA( iImage, static_cast< uint8 * >( pubDest ), cubDest );
}

bool CTavokEngine::GetCSERIPPort( uint32 *punIP, uint16 *pusPort )
{
	netadr_t adr;
	const bool bValid = adr.SetFromString( g_AddressCSER.GetString() ) && adr.ip != 0 && adr.port != 0;
	*punIP = bValid ? adr.ip : 0;
	*pusPort = bValid ? adr.port : 0;
	return bValid;
}

bool CTavokEngine::BGetBootstrapperVersion( uint64 *pulVersion )
{
	*pulVersion = m_pfnGetBootstrapperVersion ? m_pfnGetBootstrapperVersion() : 0;
	return m_pfnGetBootstrapperVersion || m_pLegacyLibrary->BGetVersion( pulVersion );
}

uint64 CTavokEngine::GetBuildID()
{
	uint64 ulVersion;
	BGetBootstrapperVersion( &ulVersion );
	return ulVersion;
}

void CTavokEngine::SetSpew( uint32 iLogGroup, uint32 nConsoleLevel, uint32 nLogLevel )
{
	CLogger::ActivateLogGroup( iLogGroup, nConsoleLevel, nLogLevel );
}

uint32 CTavokEngine::GetNumRunningApps()
{
	CUtlVector< uint32 > vecProcessIDs;
	for ( const CServerPipe *pServerPipe : GetServerPipes() )
	{
		const uint32 unProcessID = pServerPipe ? pServerPipe->GetClientProcessID() : 0;
		if ( unProcessID != 0 && !vecProcessIDs.HasElement( unProcessID ) )
			vecProcessIDs.AddToTail( unProcessID );
	}
	return vecProcessIDs.Count();
}

AppId_t CTavokEngine::SetAppIDForCurrentPipe( AppId_t unAppID, bool bTrackProcess )
{
	if ( unAppID < k_unFirstGameAppID )
		unAppID = k_uAppIdInvalid;

	const HTavokPipe hPipe = GetServicedPipe();
	m_mapPipeToAppID.InsertOrOverwrite( hPipe, unAppID );

	const CServerPipe *pServerPipe = GetServerPipe( hPipe );
	if ( !pServerPipe || unAppID == k_uAppIdInvalid || !bTrackProcess )
		return unAppID;

	const CGameID gameID = CGameID::FromAppID( unAppID );
	for ( CBaseUser *pBaseUser : m_vecPUsers )
	{
		CUser *pUser = pBaseUser->GetCUser();
		if ( pUser && pUser->GetTavokID().BIndividualAccount() && pUser->BHasServerPipe( hPipe ) &&
			pUser->BCheckIPCAppID( gameID ) )
			pUser->GetRunningGames().AddGameForPipe( pServerPipe->GetClientProcessID(), gameID, NULL, NULL, hPipe );
	}
	return unAppID;
}

bool CTavokEngine::SignalAppsToShutDown()
{
	bool bSignalledAny = false;
	for ( CBaseUser *pBaseUser : m_vecPUsers )
	{
		if ( CUser *pUser = pBaseUser->GetCUser() )
			bSignalledAny |= pUser->GetRunningGames().SignalGamesToShutDown();
	}
	return bSignalledAny;
}

void CTavokEngine::SetCurrentUIMode( uint32 eUIMode )
{
	if ( CUser *pUser = GetGlobalClientUser() )
		pUser->SetCurrentUIMode( eUIMode );
}

bool CTavokEngine::ShowGamepadTextInput( uint32 eInputMode, uint32 eLineInputMode, const char *pchDescription, uint32 unCharMax )
{
	CUser *pUser = GetGlobalClientUser();
	if ( !pUser )
		return false;

	// Only the TV-mode overlay has an on-screen keyboard.
	const CRunningGames &games = pUser->GetRunningGames();
	if ( games.GetOverlayStateForProcess( games.GetProcessIDForPipe( GetServicedPipe() ) ) != k_eOverlayStateTVMode )
		return false;

	ShowGamepadTextInput_t request;
	request.m_nAppID = GetAppIDForPipe( GetServicedPipe() );
	request.m_hPipe = GetServicedPipe();
	request.m_eInputMode = eInputMode;
	request.m_eLineInputMode = eLineInputMode;
	Q_strncpy( request.m_szDescription, pchDescription ? pchDescription : "", sizeof( request.m_szDescription ) );
	request.m_unCharMax = unCharMax;
	PostCallbackToAllUsers( request );
	return true;
}

void CTavokEngine::GamepadTextInputClosed( HTavokPipe hPipe, bool bSubmitted, const char *pchText )
{
	m_strGamepadText = bSubmitted ? pchText : NULL;

	GamepadTextInputDismissed_t dismissed;
	dismissed.m_bSubmitted = bSubmitted;
	dismissed.m_unSubmittedText = GetEnteredGamepadTextLength();
	PostCallbackToAllUsersOfPipe( hPipe, dismissed );
}

uint32 CTavokEngine::GetEnteredGamepadTextLength()
{
	return m_strGamepadText.Length();
}

bool CTavokEngine::GetEnteredGamepadTextInput( char *pchText, int32 cchText )
{
	if ( cchText <= m_strGamepadText.Length() )
		return false;

	Q_strncpy( pchText, m_strGamepadText, cchText );
	return true;
}

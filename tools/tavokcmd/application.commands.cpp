// The three commands: list, update and uninstall.

#include "tools/tavokcmd/application.h"
#include "tools/tavokcmd/clientinterfaces.h"
#include "tools/tavokcmd/enum2string.h"
#include "tools/tavokcmd/utils.h"

#include <algorithm>
#include <utility>
#include <vector>

using namespace std::string_literals;

namespace
{
// An app with one of these bits has an update before it or under way.
constexpr uint32 k_unStateUpdating = k_EAppStateUpdateRequired | k_EAppStateUpdateRunning | k_EAppStateValidating;

constexpr const char *k_pchContentTypeServer = "3";

// Returns "" if the app's info lacks the key.
std::string GetAppData( AppId_t nAppID, const std::string &strKey )
{
	char szValue[256];
	return g_pClientApps->GetAppData( nAppID, strKey.c_str(), szValue, sizeof( szValue ) ) > 0 ? szValue : "";
}

std::string GetAppName( AppId_t nAppID )
{
	const std::string strName = GetAppData( nAppID, "common/name" );
	return strName.empty() ? "Unknown App" : strName;
}

std::vector< AppId_t > GetAppsInPackage( PackageId_t nPackageID )
{
	// An account can hold a package that the service never describes.
	uint32 cApps = 0;
	if ( !g_pClientBilling->GetPackageInfo( nPackageID, &cApps, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL ) )
		return {};

	std::vector< AppId_t > vecApps( cApps );
	const uint32 cCopied = g_pClientBilling->GetAppsInPackage( nPackageID, vecApps.data(), cApps, true, false );
	vecApps.resize( std::min( cCopied, cApps ) );  // it returns ~0u on failure
	return vecApps;
}

// The binary KeyValues of: "internal" { "BetaKey" "<branch>" }
std::string MakeBranchConfig( const char *pchBranch )
{
	constexpr char k_chSection = 0, k_chString = 1, k_chEnd = 8;
	return k_chSection + "internal\0"s + k_chString + "BetaKey\0"s + pchBranch + '\0' + k_chEnd + k_chEnd;
}
}  // namespace

void CApplication::OnLicensesUpdated( const LicensesUpdated_t * )
{
	if ( m_eWaitingFor != k_EWaitingForLicenses )
		return;
	m_eWaitingFor = k_EWaitingForNothing;

	if ( BIsCommand( "list" ) )
	{
		m_cFramesToList = 15'000 / k_cMillisecPerFrame;
		RequestAppInfo( k_EWaitingForNothing );
	}
	else if ( BIsCommand( "update" ) )
	{
		Msg( "Requesting appinfo update.\n" );
		RequestAppInfo( k_EWaitingForEmptyQueue );
	}
	else if ( BIsCommand( "uninstall" ) )
	{
		if ( !UninstallApp( GetGame() ) )
			Exit( 1 );
	}
	else
	{
		Error( "Unknown command: %s\n", m_CommandLine.ParmValue( "-command", "" ) );
		Exit( 1 );
	}
}

void CApplication::ShowAvailableApps()
{
	const uint32 cLicenses = g_pClientBilling->GetNumLicenses();
	for ( uint32 iLicense = 0; iLicense < cLicenses; iLicense++ )
	{
		for ( AppId_t nAppID : GetAppsInPackage( g_pClientBilling->GetLicensePackageID( iLicense ) ) )
		{
			if ( GetAppData( nAppID, "config/contenttype" ) != k_pchContentTypeServer )
				continue;
			const std::string strName = GetAppName( nAppID );
			if ( strName.find( "Dedicated Server" ) != std::string::npos )
				Msg( "%u: %s, %s\n", nAppID, strName.c_str(),
					AppState2String( g_pClientAppManager->GetAppInstallState( nAppID ) ) );
		}
	}
}

// The cached info may be older than the latest build, or lack a new server. So an update and a list always ask again. A list
// passes k_EWaitingForNothing, because it can do without the answer.
void CApplication::RequestAppInfo( EWaitingFor eNext )
{
	const AppId_t nAppID = GetGame();
	m_eWaitingFor = eNext;
	if ( !g_pClientApps->RequestAppInfoUpdate( &nAppID, 1, true ) && eNext != k_EWaitingForNothing )
	{
		Error( "Failed to request appinfo update.\n" );
		m_eWaitingFor = k_EWaitingForNothing;
		Exit( 1 );
	}
}

// With a warm cache the licences are known at once, and the library then refreshes its info by itself. The completion of
// that refresh can be queued when we ask, and would pass for our answer. So a completion from that queue does not count.
// As it may have been our answer all the same, we ask once more.
void CApplication::OnQueueEmpty()
{
	if ( m_eWaitingFor != k_EWaitingForEmptyQueue )
		return;
	m_eWaitingFor = k_EWaitingForAppInfo;
	if ( m_bAppInfoPassedOver )
		RequestAppInfo( k_EWaitingForAppInfo );
}

void CApplication::OnAppInfoUpdateComplete( const AppInfoUpdateComplete_t *pComplete )
{
	// The first answer can bring a package with new apps, and only the second one then brings their info.
	if ( m_cFramesToList > 0 )
	{
		if ( std::exchange( m_bAppInfoPassedOver, true ) )
			m_cFramesToList = 1;
		else
			RequestAppInfo( k_EWaitingForNothing );
	}

	if ( m_eWaitingFor == k_EWaitingForEmptyQueue )
		m_bAppInfoPassedOver = true;
	if ( m_eWaitingFor != k_EWaitingForAppInfo )
		return;
	m_eWaitingFor = k_EWaitingForNothing;

	// With the cached info, an old build would count as up to date.
	if ( pComplete->m_EResult != k_EResultOK )
	{
		Error( "Failed to request appinfo update.\n" );
		Exit( 1 );
		return;
	}

	const EInstallResult eResult = InstallOrUpdateApp( GetGame(), m_CommandLine.FindParm( "-verify_all" ),
		m_CommandLine.ParmValue( "-beta" ), m_CommandLine.ParmValue( "-beta_password" ) );
	if ( eResult != k_EInstallResultStarted )
		Exit( eResult == k_EInstallResultUpToDate ? 0 : 1 );
}

// After a refusal the app stays on the branch that it has. For a new install that is the public one.
void CApplication::SelectBranch( AppId_t nAppID, const char *pchBranch, const char *pchPassword )
{
	if ( GetAppData( nAppID, "depots/branches/"s + pchBranch + "/buildid" ).empty() )
	{
		Error( "There is no beta named '%s' for this app, using public branch instead.\n", pchBranch );
		return;
	}
	if ( pchPassword && !g_pClientAppManager->BCacheBetaPassword( nAppID, pchBranch, pchPassword ) )
	{
		Error( "Invalid beta password, using public branch instead.\n" );
		return;
	}

	const std::string strConfig = MakeBranchConfig( pchBranch );
	g_pClientAppManager->SetAppConfig( nAppID, reinterpret_cast< const uint8 * >( strConfig.data() ), strConfig.size(), false );
}

CApplication::EInstallResult CApplication::InstallOrUpdateApp(
	AppId_t nAppID, bool bValidate, const char *pchBeta, const char *pchBetaPassword )
{
	SelectBranch( nAppID, pchBeta ? pchBeta : "Public", pchBetaPassword );

	const std::string strName = GetAppName( nAppID );
	const EAppState eState = g_pClientAppManager->GetAppInstallState( nAppID );
	if ( eState == k_EAppStateInvalid || ( eState & k_EAppStateUninstalled ) )
	{
		Msg( "Installing %u:%s ...\n", nAppID, strName.c_str() );
		if ( const EAppUpdateError eError = g_pClientAppManager->InstallApp( nAppID, NULL, 0, false ) )
		{
			Error( "Installation failed: %s\n", EAppUpdateError2String( eError ) );
			TellWhereTheLogsAre();
			return k_EInstallResultFailed;
		}
	}
	else if ( !bValidate && g_pClientAppManager->BIsAppUpToDate( nAppID ) )
	{
		Msg( "%u:%s is already up to date.\n", nAppID, strName.c_str() );
		return k_EInstallResultUpToDate;
	}
	else if ( eState & k_EAppStateLocked )
	{
		// The library starts no job for the app, so there would be nothing to wait for.
		Error( "The content of %u:%s is locked.\n", nAppID, strName.c_str() );
		return k_EInstallResultFailed;
	}
	else if ( bValidate )
	{
		// Validation is refused while the first install is unfinished. That install is then resumed.
		Msg( "Validating %u:%s ...\n", nAppID, strName.c_str() );
		if ( !g_pClientAppManager->StartValidatingApp( nAppID ) )
			Error( "StartValidatingApp returned false\n" );
	}
	else
	{
		Msg( "Updating %u:%s ...\n", nAppID, strName.c_str() );
	}

	// The first priority also ends a pause: one from a failed run, or the one that OnAppEventStateChange has just set.
	g_pClientAppManager->SetDownloadingEnabled( true );
	g_pClientAppManager->ChangeAppPriority( nAppID, k_EAppDownloadPriorityFirst );
	m_nInstallAppID = nAppID;
	return k_EInstallResultStarted;
}

bool CApplication::UninstallApp( AppId_t nAppID )
{
	const std::string strName = GetAppName( nAppID );
	if ( g_pClientAppManager->GetAppInstallState( nAppID ) & k_EAppStateUninstalled )
	{
		Error( "This app (%u:%s) isn't installed\n", nAppID, strName.c_str() );
		return false;
	}
	if ( const EAppUpdateError eError = g_pClientAppManager->UninstallApp( nAppID, true ) )
	{
		Error( "Uninstallation failed: %s\n", EAppUpdateError2String( eError ) );
		TellWhereTheLogsAre();
		return false;
	}

	Msg( "Uninstalling %u:%s ...\n", nAppID, strName.c_str() );
	m_nUninstallAppID = nAppID;
	return true;
}

void CApplication::OnAppEventStateChange( const AppEventStateChange_t *pChange )
{
	if ( pChange->m_nAppID == m_nInstallAppID )
		OnInstallStateChange( *pChange );
	else if ( pChange->m_nAppID == m_nUninstallAppID )
		OnUninstallStateChange( *pChange );
	else if ( pChange->m_eNewState & k_unStateUpdating )
		g_pClientAppManager->ChangeAppPriority( pChange->m_nAppID, k_EAppDownloadPriorityPaused );  // nobody asked for it
}

void CApplication::OnInstallStateChange( const AppEventStateChange_t &change )
{
	const bool bInstalled =
		( change.m_eNewState & ( k_EAppStateFullyInstalled | k_unStateUpdating ) ) == k_EAppStateFullyInstalled;
	if ( !change.m_eAppError && !bInstalled )
		return;

	m_nInstallAppID = k_uAppIdInvalid;
	g_pClientAppManager->SetDownloadingEnabled( false );
	Finish( change.m_eAppError, "Update", "Up to date." );
}

void CApplication::OnUninstallStateChange( const AppEventStateChange_t &change )
{
	if ( !change.m_eAppError && !( change.m_eNewState & k_EAppStateUninstalled ) )
		return;

	m_nUninstallAppID = k_uAppIdInvalid;
	Finish( change.m_eAppError, "Uninstallation", "App uninstalled successfully." );
}

void CApplication::Finish( EAppUpdateError eError, const char *pchCommand, const char *pchSuccess )
{
	if ( eError )
	{
		Msg( "%s failed: %s\n", pchCommand, EAppUpdateError2String( eError ) );
		TellWhereTheLogsAre();
	}
	else
	{
		Msg( "%s\n", pchSuccess );
	}
	Exit( eError ? 1 : 0 );
}

void CApplication::ShowProgress()
{
	AppUpdateProgress_s progress;
	const EAppState eState = g_pClientAppManager->GetAppInstallState( m_nInstallAppID );
	if ( !( eState & k_unStateUpdating ) || !g_pClientAppManager->GetUpdateInfo( m_nInstallAppID, &progress ) )
		return;

	const bool bDownloading = progress.m_cbDownloadDone != progress.m_cbDownloadTotal;
	const uint64 cubDone = bDownloading ? progress.m_cbDownloadDone : progress.m_cbPhaseDone;
	const uint64 cubTotal = bDownloading ? progress.m_cbDownloadTotal : progress.m_cbPhaseTotal;

	char szDone[128], szTotal[128];
	FormatSize( szDone, sizeof( szDone ), cubDone );
	FormatSize( szTotal, sizeof( szTotal ), cubTotal );
	ProgressMsg( "%s, progress: %.2f%% (%s / %s)", AppState2String( eState ), cubTotal ? 100.0 * cubDone / cubTotal : 0.0, szDone,
		szTotal );
}

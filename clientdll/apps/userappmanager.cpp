// Installing, launching, and the queries about installed apps.

#include "clientdll/apps/userappmanager.internal.h"

#include "clientdll/apps/info/userappinfo.h"
#include "core0/system.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "public/callbacks/utils.h"

// Returns the length with the NUL, or 0 and an empty string if the path is empty or does not fit.
static int32 CopyPath( const CUtlString &strPath, char *pchDest, int32 cchDest )
{
	// The strict comparison leaves room for the NUL: a path of 9 characters fits into a buffer of
	// 10, and the result is 10. A buffer of 9 gets "" and 0, as a cut path could name another
	// folder.
	const bool bFits = !strPath.IsEmpty() && strPath.Length() < cchDest;
	Q_strncpy( pchDest, bFits ? strPath.Get() : "", cchDest );
	return bFits ? strPath.Length() + 1 : 0;
}

static CUtlString QuoteForShell( CUtlString strWord )
{
	// Inside single quotes the shell takes all characters literally except the quote itself. So
	// the word is closed, an escaped quote is added, and it is opened again: it's becomes
	// 'it'\''s'.
	strWord.Replace( "'", "'\\''" );
	return CUtlStringBuilder( "'%s'", strWord.Get() ).Get();
}

template < class TPredicate >
static uint32 ListInstalledApps( AppId_t *pnAppIDs, int32 cMaxAppIDs, TPredicate BMatches )
{
	int32 cAppIDs = 0;
	for ( const auto &[nAppID, pApp] : Applications().GetApplications() )
	{
		// Once the array is full, further apps are neither written nor counted, so the result is
		// at most cMaxAppIDs.
		if ( cAppIDs < cMaxAppIDs && pApp->BIsInstalled() && BMatches( nAppID ) )
			pnAppIDs[cAppIDs++] = nAppID;
	}
	return cAppIDs;
}

CUserAppManager::CUserAppManager( CUser &user )
	: CUserPart( user ), m_user( user ),
	  m_pkvClientConfig( new KeyValues( "config", "language", "english", "oslist", GetPlatformName() ) )
{}

EAppUpdateError CUserAppManager::InstallApp( AppId_t nAppID, const char *pchFolderName, uint32 iBaseFolder, bool bLegacy )
{
	return ScheduleInstall( { nAppID, bLegacy }, pchFolderName, iBaseFolder );
}

uint32 CUserAppManager::RestoreApp( AppId_t nAppID, uint32 iBaseFolder, const char *pchBackupFolder )
{
	// Without a folder name, ScheduleInstall takes the one from the app info. The backup folder
	// travels in the schedule entry.
	return ScheduleInstall( { nAppID, false, NormalizeFolder( pchBackupFolder ) }, NULL, iBaseFolder );
}

EAppUpdateError CUserAppManager::ScheduleInstall( const ScheduleEntry_t &entry, const char *pchFolderName, uint32 iBaseFolder )
{
	const CAppData *pAppData = GTavokEngine().GetAppInfoCache().FindAppWithInfo( entry.m_nAppID );
	if ( !pAppData )
		return k_EAppUpdateErrorMissingConfiguration;

	// The running uninstall job would delete the new install too.
	const CTavokClientApp *pApp = Applications().GetApplication( entry.m_nAppID );
	if ( pApp && pApp->BHasUninstallJob() )
		return k_EAppUpdateErrorStillBusy;

	if ( !pchFolderName || !*pchFolderName )
		pchFolderName = pAppData->GetString( k_EAppInfoSectionConfig, "installdir" );
	// An installed app stays where it is: iBaseFolder and pchFolderName count only for a new
	// install.
	if ( !FindInstalledApp( entry.m_nAppID ) )
	{
		if ( EAppUpdateError eError = Applications().EBeginInstall( entry.m_nAppID, iBaseFolder, pchFolderName ) )
			return eError;
	}

	// PutFirst must come before the assignment, because it brings this app's entry to index 0. The
	// assignment then adds what PutFirst does not know, the legacy flag and the backup folder.
	PutFirst( *Applications().GetApplication( entry.m_nAppID ) );
	m_vecSchedule[0] = entry;
	return k_EAppUpdateErrorNoError;
}

EAppUpdateError CUserAppManager::UninstallApp( AppId_t nAppID, bool bRemoveInstallFolder )
{
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	if ( !pApp )
		return k_EAppUpdateErrorNotInstalled;
	if ( pApp->BHasAnyState( k_EAppStateAppRunning ) )
		return k_EAppUpdateErrorAppRunning;

	if ( BHasUpdateJob( nAppID ) )
	{
		// If the client is closed before the job has ended, the next start must not go on with it.
		pApp->ModifyStateFlags( k_EAppStateUpdatePaused, 0 );
		CancelUpdateJob( k_EAppUpdateErrorCanceled, "Uninstall" );
	}
	// The app leaves the schedule before its uninstall job starts, so that no update is begun for
	// it from there.
	RemoveEntry( nAppID );
	return StartUninstallJob( *pApp, bRemoveInstallFolder );
}

uint32 CUserAppManager::LaunchApp( AppId_t nAppID, uint32 iLaunchEntry, const char *pchArguments )
{
	const CTavokClientApp *pApp = FindInstalledApp( nAppID );
	if ( !pApp )
		return k_EAppUpdateErrorNotInstalled;
	// The order of these tests decides which error the caller sees: an app that is running and
	// also needs an update reports the update.
	if ( pApp->BHasAnyState( k_EAppStateUpdateRequired ) )
		return k_EAppUpdateErrorUpdateRequired;
	if ( BHasUpdateJob( nAppID ) || pApp->BHasAnyState( k_unAppStatesOfJobs ) )
		return k_EAppUpdateErrorStillBusy;
	if ( pApp->BHasAnyState( k_EAppStateAppRunning ) )
		return k_EAppUpdateErrorAppRunning;

	// For the launch entry 0 and the name "executable", this reads "config/launch/0/executable".
	const auto GetLaunchValue = [&]( const char *pchName ) {
		return m_user.GetAppInfoValue( nAppID, CUtlStringBuilder( "config/launch/%u/%s", iLaunchEntry, pchName ) );
	};
	CUtlString strFolder;
	pApp->GetInstallDir( &strFolder );
	const CUtlString strProgram = FindInsideFolder( strFolder, GetLaunchValue( "executable" ) );
	if ( strProgram.IsEmpty() || GetFileSizeExact( strProgram ) < 0 )
		return k_EAppUpdateErrorMissingExecutable;
	// The working folder is optional: if it is empty or is not found inside the install folder,
	// the program starts in the install folder. strProgram is already resolved, so this change
	// does not affect it.
	if ( CUtlString strWorkingFolder = FindInsideFolder( strFolder, GetLaunchValue( "workingdir" ) );
		 !strWorkingFolder.IsEmpty() )
		strFolder = strWorkingFolder;

	// Only the program's path is quoted. The arguments may be several words, and quotes would join
	// them into one.
	const CUtlStringBuilder strCommandLine(
		"%s %s %s", QuoteForShell( strProgram ).Get(), GetLaunchValue( "arguments" ).Get(), OrEmpty( pchArguments ) );
	const bool bStarted = m_user.SpawnProcess(
		0, 0, strProgram, strCommandLine, 0, strFolder, CGameID::FromAppID( nAppID ), nAppID, pApp->GetAppName(), false );
	return bStarted ? k_EAppUpdateErrorNoError : k_EAppUpdateErrorUnspecified;
}

bool CUserAppManager::ShutdownApp( AppId_t nAppID, bool )
{
	// True means that the callback was posted, not that the app has ended.
	return nAppID != k_uAppIdInvalid && m_user.PostCallbackToApp( nAppID, TavokShutdown_t() );
}

void CUserAppManager::SetAppRunning( AppId_t nAppID, bool bRunning )
{
	// The app is removed first in all cases. So a second call with true adds no duplicate, and an
	// app that has been uninstalled meanwhile leaves the list too. The loop in Shutdown relies on
	// this to end.
	const bool bWasRunning = m_vecRunningApps.FindAndRemove( nAppID );
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	if ( !pApp )
		return;

	if ( bRunning )
	{
		m_vecRunningApps.AddToTail( nAppID );
		pApp->ModifyStateFlags( k_EAppStateAppRunning, 0 );
	}
	else if ( bWasRunning )
	{
		pApp->ModifyStateFlags( 0, k_EAppStateAppRunning );
	}
}

EAppState CUserAppManager::GetAppInstallState( AppId_t nAppID )
{
	const CTavokClientApp *pApp = Applications().GetApplication( nAppID );
	return pApp ? EAppState( pApp->GetState() ) : k_EAppStateUninstalled;
}

EAppState CUserAppManager::GetUpdateInfo( AppId_t nAppID, AppUpdateProgress_s *pProgress )
{
	CTavokClientApp *pApp = Applications().GetApplication( nAppID );
	// Only a running job has newer numbers. Otherwise the progress that the app's record holds is
	// returned.
	if ( pApp && BHasUpdateJob( nAppID ) )
		RefreshUpdateProgress( *pApp );
	*pProgress = pApp ? pApp->GetUpdateProgress() : AppUpdateProgress_s();
	return GetAppInstallState( nAppID );
}

bool CUserAppManager::BIsAppUpToDate( AppId_t nAppID )
{
	constexpr uint32 k_unStatesThatCount =
		k_EAppStateFullyInstalled | k_EAppStateUpdateRequired | k_EAppStateUpdateStarted | k_unAppStatesOfDamage;
	const CTavokClientApp *pApp = FindInstalledApp( nAppID );
	// Of the masked states, Fully Installed must be the only one set: together with Update
	// Required the result is false, while a state outside the mask changes nothing. As long as the
	// licenses are incomplete, BHasBuild could miss depots that the user owns, so it is not asked.
	return pApp && ( pApp->GetState() & k_unStatesThatCount ) == k_EAppStateFullyInstalled &&
		( !m_user.GetLicenses().BLicensesComplete() || BHasBuild( *pApp ) );
}

bool CUserAppManager::GetAppSizeOnDisk( AppId_t nAppID, uint64 *pcubOnDisk, uint64 *pcubDepots )
{
	const CTavokClientApp *pApp = FindInstalledApp( nAppID );
	if ( pcubOnDisk )
		*pcubOnDisk = pApp ? pApp->GetSizeOnDisk() : 0;
	if ( pcubDepots )
	{
		*pcubDepots = 0;
		// Adds up the full sizes of the mounted depots, whatever is on disk. For an app that is
		// not installed the loop does not run, and the sum stays 0.
		for ( int i = 0; pApp && i < pApp->GetMountedDepots().Count(); i++ )
			*pcubDepots += pApp->GetMountedDepots()[i].m_cubMaxSize;
	}
	return pApp != NULL;
}

uint32 CUserAppManager::GetAppInstallDir( AppId_t nAppID, char *pchPath, int32 cchPath )
{
	CUtlString strFolder;
	Applications().GetAppInstallFolder( nAppID, &strFolder );
	return CopyPath( strFolder, pchPath, cchPath );
}

bool CUserAppManager::IsAppDlcInstalled( AppId_t nAppID, AppId_t nDLCAppID )
{
	return m_user.GetAppInfo().BIsDlcInstalled( nAppID, nDLCAppID );
}

bool CUserAppManager::SetContentLocked( AppId_t nAppID, bool bLocked )
{
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	// The first argument sets flags and the second clears them. To lock, the flag is in both,
	// which relies on setting having the last word.
	if ( pApp )
		pApp->ModifyStateFlags( bLocked ? k_EAppStateLocked : 0, k_EAppStateLocked );
	return pApp != NULL;
}

bool CUserAppManager::StartValidatingApp( AppId_t nAppID )
{
	constexpr uint32 k_unStatesInTheWay =
		k_EAppStateLocked | k_EAppStateAppRunning | k_EAppStateUpdateRunning | k_EAppStateUninstalling | k_EAppStateBackupRunning;

	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	// A validation that is already running satisfies the request, so this test must precede the
	// one for states in the way.
	if ( pApp && pApp->BHasAnyState( k_EAppStateValidating ) )
		return true;
	if ( !pApp || !pApp->BHasAnyState( k_EAppStateFullyInstalled ) || pApp->BHasAnyState( k_unStatesInTheWay ) )
		return false;

	// Set before the app moves to the front, so that the update which follows checks all its
	// files.
	pApp->SetFullValidateOnNextUpdate( true );
	PutFirst( *pApp );
	return true;
}

bool CUserAppManager::MarkContentCorrupt( AppId_t nAppID, bool bOnlyMissingFiles )
{
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	// Only adds a flag. An app that is marked first for missing and then for corrupt files has
	// both states.
	if ( pApp )
		pApp->ModifyStateFlags( bOnlyMissingFiles ? k_EAppStateFilesMissing : k_EAppStateFilesCorrupt, 0 );
	return pApp != NULL;
}

bool CUserAppManager::GetAppStateInfo( AppId_t nAppID, uint32 *punOwnership, uint32 *peReleaseState )
{
	const CAppData *pAppData = GTavokEngine().GetAppInfoCache().FindAppWithInfo( nAppID );
	if ( !pAppData )
		return false;

	*punOwnership = m_user.GetAppInfo().GetOwnershipFlags( nAppID );
	*peReleaseState = pAppData->GetReleaseState();
	return true;
}

uint32 CUserAppManager::GetNumInstalledApps()
{
	uint32 cApps = 0;
	for ( const auto &[nAppID, pApp] : Applications().GetApplications() )
		cApps += pApp->BIsInstalled();
	return cApps;
}

uint32 CUserAppManager::GetInstalledApps( AppId_t *pnAppIDs, int32 cMaxAppIDs )
{
	return ListInstalledApps( pnAppIDs, cMaxAppIDs, []( AppId_t ) { return true; } );
}

uint32 CUserAppManager::GetDependentApps( AppId_t nAppID, AppId_t *pnAppIDs, int32 cMaxAppIDs )
{
	// GetAppDependency returns the invalid id for an app without app data. Without the first test,
	// a query for the invalid id would list those apps as dependents.
	return ListInstalledApps( pnAppIDs, cMaxAppIDs,
		[&]( AppId_t nOther ) { return nAppID != k_uAppIdInvalid && GetAppDependency( nOther ) == nAppID; } );
}

AppId_t CUserAppManager::GetAppDependency( AppId_t nAppID )
{
	const CAppData *pAppData = GTavokEngine().GetAppInfoCache().FindAppData( nAppID );
	return pAppData ? pAppData->GetParentAppID() : k_uAppIdInvalid;
}

int32 CUserAppManager::GetNumInstallBaseFolders()
{
	return Applications().GetBaseFolders().Count();
}

int32 CUserAppManager::GetInstallBaseFolder( int32 iBaseFolder, char *pchPath, int32 cchPath )
{
	const CUtlVector< CUtlString > &vecFolders = Applications().GetBaseFolders();
	// An index out of range becomes an empty path, for which CopyPath returns 0.
	return CopyPath( vecFolders.IsValidIndex( iBaseFolder ) ? vecFolders[iBaseFolder] : CUtlString(), pchPath, cchPath );
}

int32 CUserAppManager::AddInstallBaseFolder( const char *pchPath )
{
	const int iBaseFolder = Applications().AddBaseFolder( pchPath );
	EvaluateAllApps();  // the folder may hold apps already
	return iBaseFolder;
}

bool CUserAppManager::RemoveInstallBaseFolder( int32 iBaseFolder )
{
	return Applications().BRemoveBaseFolder( iBaseFolder );
}

uint64 CUserAppManager::GetFreeDiskSpace( int32 iBaseFolder )
{
	const CUtlVector< CUtlString > &vecFolders = Applications().GetBaseFolders();
	uint64 cubFree = 0;
	// The result is 0 for a wrong index, and also for a folder that is gone, such as one on a
	// drive that is not mounted.
	if ( vecFolders.IsValidIndex( iBaseFolder ) && BDirectoryExists( vecFolders[iBaseFolder] ) )
		BGetFreeDiskSpace( vecFolders[iBaseFolder], &cubFree );
	return cubFree;
}

void CUserAppManager::ForceInstallDirOverride( const char *pchPath )
{
	// The apps are evaluated again only if the override is reported as a change.
	if ( Applications().ForceInstallDirOverride( pchPath ) )
		EvaluateAllApps();
}

void CUserAppManager::Shutdown()
{
	CancelUpdateJob( k_EAppUpdateErrorNoConnection, "Shutdown" );
	CancelBackupJob( k_EResultNoConnection );

	// The app records outlive this user, and nobody else would clear the state App Running when these games end.
	while ( !m_vecRunningApps.IsEmpty() )
		SetAppRunning( m_vecRunningApps.Tail(), false );
}

DEFINE_VALIDATE( CUserAppManager, m_pkvClientConfig, m_vecSchedule, m_entryOfJob, m_mapLastDownloadError, m_vecRunningApps )

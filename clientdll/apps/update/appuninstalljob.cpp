#include "clientdll/apps/update/appuninstalljob.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/update/installfolder.h"
#include "clientdll/apps/update/updatecommitter.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "core1/fileio.h"

#include <set>
#include <unistd.h>

CAppUninstallJob::CAppUninstallJob( CUser &user, CTavokClientApp &app, bool bRemoveInstallFolder )
	: CClientJob( &user ), m_app( app ), m_nAppID( app.GetAppID() ), m_bRemoveInstallFolder( bRemoveInstallFolder )
{
	m_app.OnUninstallJobCreated();
}

CAppUninstallJob::~CAppUninstallJob()
{
	m_InstalledDepots.Shutdown();
	m_OtherApps.Shutdown();
	if ( m_bUninstalling )
		m_app.SettleState();
	m_app.OnUninstallJobDeleted();
}

bool CAppUninstallJob::BYieldingRunClientJob()
{
	while ( m_app.BHasAnyState( k_unAppStatesOfJobs ) )
		BYieldingSleepOneFrame();
	if ( !m_app.BIsInstalled() )
		return true;

	// If the uninstall is interrupted, these bits keep the rest of the files from counting as an install.
	const uint32 unState = m_app.GetState();
	const bool bFullyInstalled = m_app.BHasAnyState( k_EAppStateFullyInstalled );
	m_bUninstalling = true;
	m_app.ModifyStateFlags(
		k_EAppStateUninstalling | ( bFullyInstalled ? k_EAppStateFilesMissing | k_EAppStateUpdateRequired : 0 ),
		k_EAppStateUpdatePaused | k_EAppStateUpdateStarted );

	m_library = m_app.GetLibrary();
	m_bFolderIsShared = !bFullyInstalled;  // until an install is finished, all that it has not added may be the user's
	if ( !BYieldingCallThreadFunc( &CAppUninstallJob::LookForOtherInstalls ) )
		return false;
	if ( !BChooseFilesToDelete() )
	{
		m_bUninstalling = false;
		m_app.ModifyStateFlags( unState, m_app.GetState(), k_EAppUpdateErrorMissingManifest );
		m_app.WriteAppState();
		return true;
	}
	if ( !BYieldingCallThreadFunc( &CAppUninstallJob::DeleteFiles ) )
		return false;

	m_bUninstalling = false;
	m_app.SetUninstalled( k_EAppUpdateErrorNoError );
	rmdir( m_strInstallFolder );  // if nothing is left in it; a forced folder has held the record until now
	return true;
}

// The app manager knows none of the installs that a forced folder holds, because each of them has its records to itself.
void CAppUninstallJob::LookForOtherInstalls()
{
	m_bFolderIsShared = m_bFolderIsShared || m_library.BHoldsOtherInstall();
}

bool CAppUninstallJob::BChooseFilesToDelete()
{
	m_app.GetInstallDir( &m_strInstallFolder );
	m_bFolderIsShared |= !GTavokEngine().GetApplicationManager().BMayDeleteWholeInstallFolder( m_app );
	if ( m_bRemoveInstallFolder && !m_bFolderIsShared )
		return true;

	m_OtherApps.Init( m_app );
	const bool bHasManifests = m_InstalledDepots.BInit( m_pUser, m_app.GetMountedDepots(), true, NULL );
	m_bRemoveInstallFolder = !bHasManifests && !m_bFolderIsShared;

	// An install that was never finished can be given up in any case. The files that a killed commit has added may then stay.
	return m_bRemoveInstallFolder || ( bHasManifests && ( m_OtherApps.BAreKnown() || m_app.GetMountedDepots().IsEmpty() ) );
}

void CAppUninstallJob::DeleteFiles()
{
	if ( !m_strInstallFolder.IsEmpty() && m_bRemoveInstallFolder )
		DeleteWholeFolder();
	else if ( !m_strInstallFolder.IsEmpty() )
		DeleteManifestFiles();
	BDeleteFileExact( m_library.GetListOfAddedFiles( m_nAppID ) );
	m_library.RemoveStagingFolders( m_nAppID );
}

// In a forced folder the app's record lies among its files. It goes last, so that an interrupted uninstall can be repeated.
void CAppUninstallJob::DeleteWholeFolder() const
{
	if ( m_library.BIsForcedFolder() )
	{
		const std::string strRecords = std::string( m_library.GetPath() ) + '/';
		PruneFolder( m_strInstallFolder, [&]( std::string_view path, bool ) { return !path.starts_with( strRecords ); } );
	}
	BRemoveDirectoryRecursive( m_strInstallFolder );
}

void CAppUninstallJob::DeleteManifestFiles() const
{
	CInstallFolder folder( m_strInstallFolder );
	CUtlVector< const CManifestFileMapping * > vecFiles;
	m_InstalledDepots.GetAllFileMappings( &vecFiles );
	std::set< std::string, std::greater<> > setAppFolders;  // a folder comes after those inside it
	for ( const CManifestFileMapping *pFile : vecFiles )
	{
		const std::string_view name = pFile->GetName();
		for ( size_t iSlash = name.find( '\\' ); iSlash != name.npos; iSlash = name.find( '\\', iSlash + 1 ) )
			setAppFolders.emplace( name.substr( 0, iSlash ) );

		if ( pFile->BIsDirectory() )
			setAppFolders.emplace( name );
		else if ( !pFile->BMayBeEdited() && m_OtherApps.BMayRemove( pFile->m_SHAName ) )
			BDeleteFileExact( folder.FindPath( pFile->GetName() ) );
	}
	CUpdateCommitter::RemoveAddedFiles(
		m_library.GetListOfAddedFiles( m_nAppID ), m_strInstallFolder, m_InstalledDepots, m_OtherApps );

	// In a shared folder, an empty folder that the app does not name belongs to somebody else.
	if ( m_bFolderIsShared )
	{
		for ( const std::string &strName : setAppFolders )
		{
			if ( m_OtherApps.BMayRemove( CContentManifest::GetNameDigest( strName ) ) )
				rmdir( folder.FindPath( strName.c_str() ) );
		}
	}
	else
		PruneFolder( m_strInstallFolder, []( const char *, bool bIsFolder ) { return bIsFolder; } );
}

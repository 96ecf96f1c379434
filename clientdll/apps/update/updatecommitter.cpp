#include "clientdll/apps/update/updatecommitter.h"

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/update/installfolder.h"
#include "clientdll/content/contentmanifest.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"
#include "core1/validate.h"

#include <algorithm>
#include <unistd.h>
#include <unordered_set>

static constexpr EAppUpdateError k_eReadFailure = k_EAppUpdateErrorDiskReadFailure;
static constexpr EAppUpdateError k_eWriteFailure = k_EAppUpdateErrorDiskWriteFailure;

// With its last slash.
static CUtlString GetFolderOf( const char *pchPath )
{
	return CUtlString( pchPath, Q_UnqualifiedFileName( pchPath ) - pchPath );
}

void CUpdateCommitter::AddFile( const CManifestFileMapping *pFile )
{
	m_vecCommitFiles.AddToTail( { pFile } );
	m_unComittingBytesTotal += pFile->GetSize();
}

void CUpdateCommitter::Commit()
{
	if ( !BFoldersAreSet() )
		m_failure = { k_eReadFailure, "Input directories to commit files not configured" };
	else if ( BPrepareStagingFolder() )
		m_bSuccess = BUpdateInstallFolder();
}

bool CUpdateCommitter::BFoldersAreSet() const
{
	return !m_context.m_strInstallFolder.IsEmpty() && !m_context.m_strStagingFolder.IsEmpty() &&
		!m_context.m_strTempFolder.IsEmpty();
}

bool CUpdateCommitter::BPrepareStagingFolder()
{
	// A folder must come before its contents, also before those of another depot.
	std::ranges::sort( m_vecCommitFiles, []( const FileMove_t &lhs, const FileMove_t &rhs ) {
		return Q_stricmp( lhs.m_pFile->GetName(), rhs.m_pFile->GetName() ) < 0;
	} );

	for ( const FileMove_t &move : m_vecCommitFiles )
	{
		if ( !BCheckStagedFile( *move.m_pFile ) )
			return false;
	}
	if ( m_context.m_bResuming )
		PruneStagingFolder();
	return true;
}

// New folders go into place as a whole, on a first install all at once. The interrupted update may have been to another build,
// and have staged files that this build does not have.
void CUpdateCommitter::PruneStagingFolder() const
{
	const char *pchStaging = m_context.m_strStagingFolder;
	std::unordered_set< std::string > setWanted;
	for ( const FileMove_t &move : m_vecCommitFiles )
		setWanted.insert( NormalizeFolder( move.m_pFile->GetPathIn( pchStaging ) ).Get() );
	PruneFolder(
		pchStaging, [&]( const char *pchPath, bool ) { return !setWanted.contains( NormalizeFolder( pchPath ).Get() ); } );
}

bool CUpdateCommitter::BUpdateInstallFolder()
{
	const char *pchInstall = m_context.m_strInstallFolder;
	CInstallFolder folder( pchInstall );
	if ( !BWriteListOfAddedFiles( folder ) )
		return false;

	if ( !BDirectoryExists( pchInstall ) )
	{
		if ( BRenameFileExact( m_context.m_strStagingFolder, pchInstall ) )
		{
			m_unComittingBytesProcessed = m_unComittingBytesTotal;
			return true;
		}

		// It is on another disk, to which the files move one by one.
		if ( !BCreateDirectoryRecursiveExact( pchInstall ) )
			return BFail( UpdateFailure( k_eWriteFailure, "Failed to create install folder %s: %m", pchInstall ) );
		m_bNewInstallFolder = true;
	}

	// A new folder may have the name of an obsolete file, or a new file that of an obsolete folder.
	if ( !BRemoveObsoleteFiles( folder ) )
		return false;

	for ( FileMove_t &move : m_vecCommitFiles )
	{
		if ( !BMayContinue() || !BCommitFile( move, folder ) )
			return false;
		m_unComittingBytesProcessed += move.m_pFile->GetSize();
	}
	return true;
}

// The file lists manifest names, each with a NUL after it. Those of an interrupted first install stay in it. It does not name
// configuration files, because the user may edit them before the listed files are deleted.
bool CUpdateCommitter::BWriteListOfAddedFiles( CInstallFolder &folder )
{
	CUtlBuffer bufNames;
	BLoadFileIntoBuffer( m_context.m_strListOfAddedFiles, bufNames, false );
	for ( const FileMove_t &move : m_vecCommitFiles )
	{
		const char *pchName = move.m_pFile->GetName();
		if ( move.m_pFile->BMayBeEdited() || m_context.m_ActiveDepots.FindFileMapping( move.m_pFile ) )
			continue;

		bool bExists;
		folder.FindPath( pchName, &bExists );
		if ( !bExists )
			bufNames.Put( pchName, strlen( pchName ) + 1 );
	}

	// Another user of the machine may have put a link in the list's place. A rename replaces it.
	const char *pchTemp = m_context.m_strTempFolder;
	const CUtlStringBuilder strNewList( "%s/added", pchTemp );
	return ( BRemoveWorkFolder( pchTemp ) && BCreateDirectoryRecursiveExact( pchTemp ) && BReplaceFile( bufNames, strNewList ) &&
			   BRenameFileExact( strNewList, m_context.m_strListOfAddedFiles ) ) ||
		BFail( UpdateFailure( k_eWriteFailure, "Failed to create temp folder %s: %m", pchTemp ) );
}

void CUpdateCommitter::RemoveFilesOfInterruptedCommit() const
{
	if ( !BFoldersAreSet() )
		return;

	// The commit may have been completed after all. And a first install can use the files, because it validates them.
	const CDepotCollection &buildToKeep = m_context.BHasInstalledBuild() ? m_context.m_ActiveDepots : m_context.m_TargetDepots;
	RemoveAddedFiles( m_context.m_strListOfAddedFiles, m_context.m_strInstallFolder, buildToKeep, m_context.m_OtherApps );
	if ( m_context.BHasInstalledBuild() )
		BDeleteFileExact( m_context.m_strListOfAddedFiles );
}

void CUpdateCommitter::RemoveAddedFiles(
	const char *pchList, const char *pchInstallFolder, const CDepotCollection &buildToKeep, const CFilesOfOtherApps &otherApps )
{
	CUtlBuffer bufNames;
	if ( !BLoadFileIntoBuffer( pchList, bufNames, false ) )
		return;

	CUtlVector< const char * > vecNames;
	const char *pchNames = static_cast< const char * >( bufNames.Base() );
	for ( int ich = 0; ich < bufNames.TellPut(); ich += strlen( pchNames + ich ) + 1 )
		vecNames.AddToTail( pchNames + ich );
	std::ranges::sort( vecNames, std::greater(), strlen );  // a folder after its contents

	CInstallFolder folder( pchInstallFolder );
	for ( const char *pchName : vecNames )
	{
		const CSHA shaName = CContentManifest::GetNameDigest( pchName );
		if ( !CContentManifest::BIsValidFileName( pchName ) || buildToKeep.FindFileMapping( shaName ) ||
			!otherApps.BMayRemove( shaName ) )
			continue;

		// Another user of the machine may have written the list, and put links into the install folder.
		const CUtlString strPath = folder.FindPath( pchName );
		if ( BIsInsideFolder( GetFolderOf( strPath ), pchInstallFolder ) )
			remove( strPath );
	}
}

// Goes by the path and not by the name, because two depots may call one folder "bin" and ".\bin".
bool CUpdateCommitter::BIsInNewFolder( const CManifestFileMapping &file ) const
{
	std::string strPath = NormalizeFolder( file.GetPathIn( m_context.m_strStagingFolder ) ).Get();
	while ( !strPath.empty() )
	{
		strPath.resize( strPath.rfind( '/' ) );
		if ( m_setNewFolders.contains( strPath ) )
			return true;
	}
	return false;
}

bool CUpdateCommitter::BCommitFile( FileMove_t &move, CInstallFolder &folder )
{
	const CManifestFileMapping &file = *move.m_pFile;
	if ( BIsInNewFolder( file ) )
		return true;

	const CUtlString strInstalled = folder.FindPath( file.GetName() );
	if ( file.BIsDirectory() )
	{
		if ( !BEntryExists( strInstalled ) )
		{
			const CUtlString strStaged = file.GetPathIn( m_context.m_strStagingFolder );
			move.m_strNewPath = strInstalled;
			if ( BRenameFileExact( strStaged, strInstalled ) )
				m_setNewFolders.insert( NormalizeFolder( strStaged ).Get() );
		}

		// A link that leads nowhere stays: it may be the player's, to a disk that is not mounted now.
		const bool bIsFile = GetFileSizeExact( strInstalled ) >= 0;
		return ( ( !bIsFile || BDeleteFileExact( strInstalled ) ) && BCreateDirectoryRecursiveExact( strInstalled ) ) ||
			BFail( UpdateFailure( k_eWriteFailure, "Failed to create install folder %s: %m", strInstalled.Get() ) );
	}
	if ( ( file.GetFlags() & k_EDepotFileFlagUserConfig ) && BEntryExists( strInstalled ) )
		return true;
	return BCheckStagedFile( file ) && BReplaceByStagedFile( move, strInstalled );
}

bool CUpdateCommitter::BCheckStagedFile( const CManifestFileMapping &file )
{
	const CUtlString strStaged = file.GetPathIn( m_context.m_strStagingFolder );
	if ( file.BIsDirectory() || GetFileSizeExact( strStaged ) == int64( file.GetSize() ) )
		return true;

	m_bStagedFileLost = true;
	return BFail( UpdateFailure( k_eReadFailure, "File commit failed: staging file was missing \"%s\"", strStaged.Get() ) );
}

bool CUpdateCommitter::BReplaceByStagedFile( FileMove_t &move, const CUtlString &strInstalled )
{
	const CManifestFileMapping &file = *move.m_pFile;
	const CUtlString strStaged = file.GetPathIn( m_context.m_strStagingFolder );

	// An empty folder may make way for a file. A folder with files in it cannot.
	if ( rmdir( strInstalled ) != 0 && errno == ENOTDIR )
	{
		if ( BMoveFileExact( strInstalled, file.GetPathIn( m_context.m_strTempFolder ) ) )
			move.m_strOldPath = strInstalled;
		else if ( BEntryExists( strInstalled ) )
			return BFail( UpdateFailure( DiskFullOr( k_eReadFailure ), "Failed to backup file %s: %m", strInstalled.Get() ) );
	}

	// The new build may spell the file's name in another case.
	CUtlString strNewPath = GetFolderOf( strInstalled );
	strNewPath += Q_UnqualifiedFileName( strStaged );
	if ( !BMoveFileExact( strStaged, strNewPath ) )
	{
		const bool bHasBackup = !move.m_strOldPath.IsEmpty();
		return BFail( UpdateFailure( DiskFullOr( bHasBackup ? k_eReadFailure : k_eWriteFailure ),
			"File commit failed: %s install file locked \"%s\": %m", bHasBackup ? "previous" : "unexpected", strNewPath.Get() ) );
	}
	move.m_strNewPath = std::move( strNewPath );
	return true;
}

bool CUpdateCommitter::BIsObsolete( const CManifestFileMapping &file ) const
{
	const CManifestFileMapping *pNewFile = m_context.m_TargetDepots.FindFileMapping( &file );
	if ( !pNewFile )
	{
		// The names "a" and ".\a" lead to one file. A build may list it under both, and the next build under one of them.
		const std::string strName = file.GetName();
		pNewFile = m_context.m_TargetDepots.FindFileMapping(
			CContentManifest::GetNameDigest( strName.starts_with( ".\\" ) ? strName.substr( 2 ) : ".\\" + strName ) );
	}
	if ( pNewFile )
		return pNewFile->BIsDirectory() != file.BIsDirectory();
	return !file.BMayBeEdited() && m_context.m_OtherApps.BMayRemove( file.m_SHAName );
}

bool CUpdateCommitter::BRemoveObsoleteFiles( CInstallFolder &folder )
{
	CUtlVector< const CManifestFileMapping * > vecFiles;
	m_context.m_ActiveDepots.GetAllFileMappings( &vecFiles );
	CUtlVector< FileMove_t > vecFolders;
	for ( const CManifestFileMapping *pFile : vecFiles )
	{
		if ( !BMayContinue() )
			return false;
		if ( !BIsObsolete( *pFile ) )
			continue;

		const CUtlString strInstalled = folder.FindPath( pFile->GetName() );
		if ( pFile->BIsDirectory() )
			vecFolders.AddToTail( { pFile, strInstalled } );
		else if ( BMoveFileExact( strInstalled, pFile->GetPathIn( m_context.m_strTempFolder ) ) )
			m_vecRemovedFiles.AddToTail( { pFile, strInstalled } );
		else if ( BEntryExists( strInstalled ) )
			return BFail( UpdateFailure( k_eReadFailure, "Failed to delete file %s: %m", strInstalled.Get() ) );
	}

	// Folders that are not empty stay. The sort puts each folder after the folders inside it.
	std::ranges::sort( vecFolders, std::greater(), []( const FileMove_t &move ) { return move.m_strOldPath.Length(); } );
	for ( const FileMove_t &move : vecFolders )
	{
		if ( rmdir( move.m_strOldPath ) == 0 )
			m_vecRemovedFiles.AddToTail( move );
	}
	return true;
}

void CUpdateCommitter::Recover()
{
	for ( int i = m_vecCommitFiles.Count() - 1; i >= 0; i-- )
	{
		TakeBackStagedFile( m_vecCommitFiles[i] );
		RestoreInstalledFile( m_vecCommitFiles[i] );
	}
	for ( const FileMove_t &move : m_vecRemovedFiles )
		RestoreInstalledFile( move );
	m_vecRemovedFiles.Purge();
	m_vecCommitFiles.Purge();

	if ( BFoldersAreSet() )
		BRemoveWorkFolder( m_context.m_strTempFolder );
	if ( m_bNewInstallFolder )
		rmdir( m_context.m_strInstallFolder );
	if ( m_context.BHasInstalledBuild() )
		BDeleteFileExact( m_context.m_strListOfAddedFiles );
}

void CUpdateCommitter::TakeBackStagedFile( const FileMove_t &move )
{
	if ( move.m_strNewPath.IsEmpty() )
		return;

	const CUtlString strStaged = move.m_pFile->GetPathIn( m_context.m_strStagingFolder );
	if ( move.m_pFile->BIsDirectory() )
	{
		if ( rmdir( move.m_strNewPath ) != 0 )
			std::ignore = BRenameFileExact( move.m_strNewPath, strStaged );
		return;
	}
	if ( m_bStagedFileLost || !BMoveFileExact( move.m_strNewPath, strStaged ) )
	{
		// If the new file stayed, a quick validation could take it for the old one.
		BDeleteFileExact( move.m_strNewPath );
		m_bStagedFileLost = true;
		BFail( UpdateFailure( k_eReadFailure, "Failed to recover staged file %s", strStaged.Get() ) );
	}
}

void CUpdateCommitter::RestoreInstalledFile( const FileMove_t &move )
{
	if ( move.m_strOldPath.IsEmpty() ||
		( move.m_pFile->BIsDirectory()
				? BCreateDirectoryRecursiveExact( move.m_strOldPath )
				: BMoveFileExact( move.m_pFile->GetPathIn( m_context.m_strTempFolder ), move.m_strOldPath ) ) )
		return;

	m_bFilesMissing = true;
	BFail( UpdateFailure( k_eReadFailure, "Failed to recover installed file %s: %m", move.m_strOldPath.Get() ) );
}

bool CUpdateCommitter::BMayContinue()
{
	return !m_context.m_job.BIsCancelled() || m_context.m_job.BIsPausing() || BFail( { k_eReadFailure, "Canceled" } );
}

bool CUpdateCommitter::BFail( UpdateFailure_t failure )
{
	if ( !m_failure )
		m_failure = std::move( failure );
	return false;
}

UpdateFailure_t CUpdateCommitter::GetFailure() const
{
	if ( m_bStagedFileLost )
		return { k_EAppUpdateErrorCanceled, m_failure.m_strDetails };
	return m_failure ? m_failure : UpdateFailure_t{ k_eReadFailure, "No details" };  // no thread has run the commit
}

void CUpdateCommitter::FileMove_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strOldPath, m_strNewPath );
}

void CUpdateCommitter::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecCommitFiles, m_vecRemovedFiles, m_failure.m_strDetails );
}

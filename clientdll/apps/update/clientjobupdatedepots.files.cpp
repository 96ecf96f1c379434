// The stages Validating and Adding Files: which files need no download.

#include "clientdll/apps/update/clientjobupdatedepots.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/clientapp.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"
#include "public/callbacks/apps.h"

static constexpr uint32 k_cMicroSecRetailPoll = 100'000;
static constexpr int64 k_cMicroSecRetailTimeout = 900'000'000;  // from the last file that the installer has offered

// Chooses how to check and records the outcome in the app's state. When nothing calls for checking
// an installed app, neither branch below runs; the failure count stays 0, and BIsIntact then
// accepts every file.
void CAppUpdateDepotsJob::YieldingValidateFiles()
{
	const bool bFullyInstalled = m_app.BHasAnyState( k_EAppStateFullyInstalled );
	m_bFullValidation |= !m_app.BHasAnyState( k_unAppStatesWithContent ) || m_app.BHasAnyState( k_EAppStateFilesCorrupt );
	const bool bCheckWanted = m_bFullValidation || m_app.BHasAnyState( k_EAppStateFilesMissing );

	// Comes before the check, or files that it removes could already have been counted as intact.
	YieldingRunBlocking( CreateFunctor( &CUpdateCommitter::RemoveFilesOfInterruptedCommit, &m_committer ) );

	m_validator.SelectFiles();
	if ( BIsPreloading() || !BDirectoryExists( m_context.m_strInstallFolder ) || ( !bCheckWanted && !bFullyInstalled ) )
	{
		m_validator.FailAllFiles();
	}
	else if ( bCheckWanted )
	{
		m_app.ModifyStateFlags( k_EAppStateValidating, 0 );

		// Sizes are enough only for files that this client has installed. Those found by a first install may be anything.
		const bool bFull = m_bFullValidation || !bFullyInstalled;
		// Cancel only records the result and returns, so Validating is cleared after a failure
		// too.
		if ( const UpdateFailure_t failure = m_validator.YieldingCheckFiles( bFull, bFullyInstalled ) )
			Cancel( failure );
		m_app.ModifyStateFlags( 0, k_EAppStateValidating );
	}
	ApplyValidationResult( bFullyInstalled );
}

void CAppUpdateDepotsJob::ApplyValidationResult( bool bFullyInstalled )
{
	// A quick check compares only sizes, so it can neither find damaged content nor rule it out,
	// and leaves Files Corrupt alone.
	const uint32 unDamage = k_EAppStateFilesMissing | ( m_bFullValidation ? k_EAppStateFilesCorrupt : 0 );
	const bool bAnyFailed = m_validator.GetFilesFailed() > 0;
	// If an unfinished install has 40 of 100 MB wrong, the second case applies; with all 100 MB
	// wrong there is nothing to find again, and no bit changes. A cancelled check without failures
	// proves nothing, so the last case leaves it out.
	if ( bAnyFailed && bFullyInstalled )
		m_app.ModifyStateFlags( k_EAppStateUpdateRequired | unDamage, 0 );
	else if ( bAnyFailed && m_validator.GetBytesFailed() < m_validator.GetBytesTotal() )
		m_app.ModifyStateFlags( k_EAppStateFilesMissing, 0 );  // so a resumed install looks for the good files again
	else if ( !bAnyFailed && bFullyInstalled && !BIsCancelled() )
		m_app.ModifyStateFlags( 0, unDamage );

	if ( !m_bFullValidation )
		return;

	CAppValidationComplete result;
	result.m_nAppID = m_app.GetAppID();
	// After a cancel the totals still count every selected file, so only this field tells that
	// some may not have been examined.
	result.m_bFinished = !BIsCancelled();
	result.m_TotalBytesValidated = m_validator.GetBytesTotal();
	result.m_TotalBytesFailed = m_validator.GetBytesFailed();
	result.m_TotalFilesValidated = m_validator.GetFilesTotal();
	result.m_TotalFilesFailed = m_validator.GetFilesFailed();
	GTavokEngine().PostCallbackToAllUsers( result );
	m_app.SetFullValidateOnNextUpdate( false );
}

void CAppUpdateDepotsJob::YieldingWaitForRetailInstallFiles()
{
	if ( !m_bWaitForRetailInstallFiles )
		return;

	m_app.ModifyStateFlags( k_EAppStateAddingFiles | k_EAppStateFilesMissing, 0 );
	m_stLastRetailFile.SetToServerTime();
	while (
		m_bWaitForRetailInstallFiles && !BIsCancelled() && m_stLastRetailFile.GetMicroSecsPassed() < k_cMicroSecRetailTimeout )
		BYieldingSleepForTime( k_cMicroSecRetailPoll );

	ContentLog( "Retail install for AppID %u finished (used %u files / %llu bytes) ", m_app.GetAppID(), m_cRetailFilesAdded,
		m_cbRetailBytesAdded );
	if ( m_bWaitForRetailInstallFiles && !BIsCancelled() )
		ContentLog( "Timeout while waiting for retail installer files for AppID %u", m_app.GetAppID() );
	// After a timeout m_bWaitForRetailInstallFiles is still true, so this flag is what turns late
	// offers away.
	m_bAcceptsRetailFiles = false;

	// BMarkVerified does not lower GetBytesFailed, so the sums agree once the installer has
	// supplied as much as the check found wrong.
	if ( m_cbRetailBytesAdded == m_validator.GetBytesFailed() )
		m_app.ModifyStateFlags( 0, k_EAppStateFilesMissing );
	m_app.ModifyStateFlags( 0, k_EAppStateAddingFiles );
}

// The total is final, because FindOfferedFile turns down offers once the flag is false.
uint64 CAppUpdateDepotsJob::EndWaitForRetailInstallFiles()
{
	Assert( m_bWaitForRetailInstallFiles );
	m_bWaitForRetailInstallFiles = false;
	return m_cbRetailBytesAdded;
}

// The file of the target build that the installer means, or NULL.
const CManifestFileMapping *CAppUpdateDepotsJob::FindOfferedFile( const char *pchPath, uint64 cubFile, DepotId_t unDepotID )
{
	if ( !m_bWaitForRetailInstallFiles || !m_bAcceptsRetailFiles )
		return NULL;
	// An offer restarts the timeout even if the build lacks the file, since it shows that the
	// installer is still at work.
	m_stLastRetailFile.SetToServerTime();

	char rgchPath[4096];
	Q_strncpy( rgchPath, pchPath ? pchPath : "", sizeof( rgchPath ) );
	V_FixDoubleSlashes( rgchPath );
	Q_FixSlashes( rgchPath, '\\' );
	const char *pchName = rgchPath;
	// Each prefix is taken off at most once: "./data/a.pak" has become ".\data\a.pak" by now and
	// ends as "data\a.pak".
	for ( std::string_view prefix : { "\\", ".\\" } )
	{
		if ( std::string_view( pchName ).starts_with( prefix ) )
			pchName += prefix.size();
	}

	const CDepotCollection &target = m_context.m_TargetDepots;
	const CContentManifest *pManifest = target.GetManifest( unDepotID );
	const CManifestFileMapping *pFile = pManifest ? pManifest->FindFileMapping( pchName ) : NULL;
	// The last test wants the build as a whole to resolve to this same mapping, not to one from
	// another depot.
	return pFile && pFile->GetSize() == cubFile && target.FindFileMapping( pFile ) == pFile ? pFile : NULL;
}

bool CAppUpdateDepotsJob::BNeedsFile( const char *pchPath, uint64 cubFile, DepotId_t unDepotID )
{
	const CManifestFileMapping *pFile = FindOfferedFile( pchPath, cubFile, unDepotID );
	return pFile && !m_validator.BIsIntact( pFile );
}

bool CAppUpdateDepotsJob::BAddFileOnDisk( const char *pchPath, uint64 cubFile, DepotId_t unDepotID, const CSHA &sha )
{
	const CManifestFileMapping *pFile = FindOfferedFile( pchPath, cubFile, unDepotID );
	if ( !pFile || pFile->m_SHAContent != sha )
		return false;

	// False if the check or an earlier offer has already marked the file. Counting it twice would
	// spoil the comparison with GetBytesFailed that ends the wait.
	if ( m_validator.BMarkVerified( pFile ) )
	{
		m_cbRetailBytesAdded += cubFile;
		m_cRetailFilesAdded++;
	}
	return true;
}

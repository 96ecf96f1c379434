/*
 * Finds out which files of a build are already right on disk, and keeps the answer for the later
 * stages. SelectFiles comes first; then either FailAllFiles rejects the list unread, or
 * YieldingCheckFiles divides it among threads that fill one result slot per file and add to shared
 * counters. Once they have ended, CollectResults turns the slots into a map of verified files, but
 * only if something failed. BIsIntact depends on that: without failures it accepts every file and
 * needs no map.
 */
#include "clientdll/apps/update/filevalidator.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/update/installfolder.h"
#include "clientdll/content/contentmanifest.h"
#include "common/jobs/job.h"
#include "common/log/logger.h"
#include "core0/threadtools.h"
#include "core1/convar.h"
#include "core1/filedescriptor.h"
#include "core1/fileio.h"
#include "core1/validate.h"

#include <algorithm>
#include <fcntl.h>
#include <system_error>

static ConVar s_cFileValidationThreads( "@cFileValidationThreads", "2", FCVAR_TUNABLE );
static ConVar s_cFileValidationMaxLog( "@cFileValidationMaxLog", "100", FCVAR_TUNABLE );

struct CFileValidator::ReadBuffer_t
{
	alignas( 4096 ) uint8 m_rgub[512 * 1024];
};

// Works through one share of the list. It holds a reference to the validator, which therefore has
// to outlive it.
class CFileVerifyThread final : public CThread
{
public:
	CFileVerifyThread( CFileValidator &validator, int iThread ) : m_validator( validator ), m_iThread( iThread )
	{
		SetName( "CFileVerifyThread" );
	}

private:
	int Run() override
	{
		m_validator.VerifyFilesThreadFunc( m_iThread );
		return 0;
	}

	CFileValidator &m_validator;
	const int m_iThread;
};

// NULL for a result that is no failure.
static const char *GetFailureReason( EFileValidation eResult )
{
	// Also serves as the test for failure: a result without a text here is not added to the
	// failure counts. A new kind of failure needs its own case.
	switch ( eResult )
	{
	case k_EFileValidation_Missing:
		return "missing";
	case k_EFileValidation_SizeMismatch:
		return "size";
	case k_EFileValidation_ContentMismatch:
		return "content";
	case k_EFileValidation_Unreadable:
		return "locked";
	default:
		return NULL;
	}
}

CFileValidator::CFileValidator( const UpdateContext_t &context ) : m_context( context ) {}

CFileValidator::~CFileValidator() = default;

void CFileValidator::SelectFiles()
{
	// An installed build is compared with its own manifests. Without one, whatever lies in the
	// folder is compared with the target build.
	const CDepotCollection &build = m_context.BHasInstalledBuild() ? m_context.m_ActiveDepots : m_context.m_TargetDepots;
	for ( const DepotInfo_s &depot : build.GetDepots() )  // in the order of their names, so that each folder is found once
		m_unValidationBytesTotal += build.GetDepotFileMappings( depot.m_unDepotID, &m_vecValidateFiles );
	m_unValidationFilesTotal = m_vecValidateFiles.Count();
}

void CFileValidator::FailAllFiles()
{
	m_unValidationFilesFailed = m_unValidationFilesTotal;
	m_unValidationBytesFailed = m_unValidationBytesTotal;
}

// Meaningful only after the check or FailAllFiles, because the failure count is 0 before that too.
// The lookup is by pointer, so it takes the mapping object itself and not just an equal name.
bool CFileValidator::BIsIntact( const CManifestFileMapping *pFile ) const
{
	return m_unValidationFilesFailed == 0 || m_mapVerifiedFiles.HasElement( pFile );
}

bool CFileValidator::BMarkVerified( const CManifestFileMapping *pFile )
{
	// A new entry starts as false, so the first call for a file returns true and a repeated one
	// returns false.
	return !std::exchange( m_mapVerifiedFiles.FindOrInsert( pFile ), true );
}

UpdateFailure_t CFileValidator::YieldingCheckFiles( bool bFull, bool bLogFailures )
{
	ContentLog( "Validating files (%s) ...", bFull ? "full" : "quick" );
	CCycleTimer timer;
	timer.MarkStart();

	m_bCompareContent = bFull;
	// Gets its full size before the threads start, so that the list does not move while they write
	// to it.
	m_vecValidateFilesResult.SetCount( m_vecValidateFiles.Count() );
	YieldingRunThreads();
	timer.MarkEnd();
	AssertAs( BShouldStop() || GetBytesProcessed() == GetBytesTotal(),
		"BIsCancelled() || (m_unValidationBytesProcessed == m_unValidationBytesTotal)" );
	CollectResults( bLogFailures );

	const CFormatBuffer< 256 > strSummary(
		"File validation finished: %u files (%llu bytes) total, %u files (%llu bytes) mismatched (%lld msec).", GetFilesTotal(),
		GetBytesTotal(), GetFilesFailed(), GetBytesFailed(), int64( timer.GetElapsedMicroSeconds() / 1000 ) );
	ContentLog( "%s", strSummary.Get() );
	CLogger::Log( k_ELogGroupClient, k_ESpewMessage, 3, 3, "%s\n", strSummary.Get() );

	// Files hit by such an error are neither verified nor failed, so the counts alone would hide
	// them. The caller has to cancel the job.
	if ( m_nResourceError == 0 )
		return {};
	return UpdateFailure( k_EAppUpdateErrorDiskReadFailure, "Failed to open files for validation: %s",
		std::generic_category().message( m_nResourceError ).c_str() );
}

void CFileValidator::YieldingRunThreads()
{
	// This is also the stride through the list, so it is set before the first thread starts. One
	// file with a setting of 2 gives 1 thread, and so does an empty list.
	m_cValidationThreads = std::max( std::min( s_cFileValidationThreads.GetInt(), m_vecValidateFiles.Count() ), 1 );
	for ( int iThread = 0; iThread < m_cValidationThreads; iThread++ )
	{
		m_vecThreads.AddToTail( std::make_unique< CFileVerifyThread >( *this, iThread ) );
		if ( m_vecThreads.Tail()->Start() )
			continue;

		// Files that nobody has examined would count as intact. So the share goes to the pool, or stays on this thread.
		if ( !GJobCur().BYieldingCallThreadFunctor( CreateFunctor( &CFileValidator::VerifyFilesThreadFunc, this, iThread ) ) )
			VerifyFilesThreadFunc( iThread );
	}

	// Yields until the threads have ended, so that the joins which follow do not hold up other
	// jobs.
	while ( std::ranges::any_of( m_vecThreads, &CFileVerifyThread::IsThreadRunning ) )
		GJobCur().BYieldingSleepOneFrame();
	JoinThreads();
}

void CFileValidator::JoinThreads()
{
	for ( const std::unique_ptr< CFileVerifyThread > &pThread : m_vecThreads )
		pThread->Join();
	m_vecThreads.Purge();
}

void CFileValidator::CollectResults( bool bLogFailures )
{
	int cLinesLeft = bLogFailures ? s_cFileValidationMaxLog.GetInt() : 0;
	// Without failures the loop ends at once and the map stays empty.
	for ( int i = 0; i < m_vecValidateFiles.Count() && GetFilesFailed() > 0; i++ )
	{
		const EFileValidation eResult = m_vecValidateFilesResult[i];
		if ( eResult == k_EFileValidation_Verified )
			BMarkVerified( m_vecValidateFiles[i] );
		else if ( const char *pchReason = GetFailureReason( eResult ); pchReason && cLinesLeft-- > 0 )
			ContentLog( "Validation failed: \"%s\" (%s)", m_vecValidateFiles[i]->GetName(), pchReason );
	}
	// The verdict now lives in the map and the counters; the list is not needed again.
	m_vecValidateFiles.Purge();
	m_vecValidateFilesResult.Purge();
}

void CFileValidator::VerifyFilesThreadFunc( int iThread )
{
	CInstallFolder folder( m_context.m_strInstallFolder );
	// Not zeroed, because CheckContent hashes only the bytes that a read has just filled.
	const auto pBuffer = std::make_unique_for_overwrite< ReadBuffer_t >();

	// With 2 threads, one takes files 0, 2, 4 and the other 1, 3, 5. No two shares have a slot in
	// common, so the slots need no lock.
	for ( int i = iThread; i < m_vecValidateFiles.Count() && !BShouldStop(); i += m_cValidationThreads )
	{
		if ( m_vecValidateFilesResult[i] != k_EFileValidation_None )
			continue;  // a share that timed out on the pool is run again

		const CManifestFileMapping &file = *m_vecValidateFiles[i];
		uint64 cubRead = 0;
		const EFileValidation eResult = CheckFile( file, folder, *pBuffer, &cubRead );
		m_vecValidateFilesResult[i] = eResult;
		// CheckContent has already added what it read. If a 10 MB file breaks off after 4 MB, this
		// adds the other 6, so the progress still reaches the total.
		m_unValidationBytesProcessed += file.GetSize() - cubRead;
		if ( !GetFailureReason( eResult ) )
			continue;

		m_unValidationFilesFailed++;
		m_unValidationBytesFailed += file.GetSize();
	}
}

EFileValidation CFileValidator::CheckFile(
	const CManifestFileMapping &file, CInstallFolder &folder, ReadBuffer_t &buffer, uint64 *pcubRead )
{
	if ( file.BIsDirectory() )
		return k_EFileValidation_Directory;

	bool bExists;
	const CUtlString strPath = folder.FindPath( file.GetName(), &bExists );
	const int64 cubOnDisk = bExists ? GetFileSizeExact( strPath ) : -1;
	if ( cubOnDisk < 0 )
		return k_EFileValidation_Missing;
	// Stands between the two tests on purpose: a deleted configuration file counts as missing,
	// while an edited one of another size passes.
	if ( file.GetFlags() & k_EDepotFileFlagUserConfig )
		return k_EFileValidation_Verified;  // the user may change it
	// Spares reading a file that cannot match. CheckContent also builds on the equal sizes, as it
	// reads no further than the manifest's size.
	if ( uint64( cubOnDisk ) != file.GetSize() )
		return k_EFileValidation_SizeMismatch;
	return m_bCompareContent && cubOnDisk > 0 ? CheckContent( file, strPath, buffer, pcubRead ) : k_EFileValidation_Verified;
}

// Whether a file could not be read for a reason that lies outside it. A file without read permission or on a bad sector counts as
// damaged, because the game could not read it either.
bool CFileValidator::BLacksResources( int nError )
{
	if ( nError != EMFILE && nError != ENFILE && nError != ENOMEM )
		return false;
	m_nResourceError = nError;
	return true;
}

// Adds what it reads to the progress and to *pcubRead.
EFileValidation CFileValidator::CheckContent(
	const CManifestFileMapping &file, const char *pchPath, ReadBuffer_t &buffer, uint64 *pcubRead )
{
	const CFileDescriptor fd( OpenFileExact( pchPath, O_RDONLY ) );
	if ( !fd.BIsOpen() )
		return BLacksResources( errno ) ? k_EFileValidation_None : k_EFileValidation_Unreadable;

	CSHA1 hash;
	while ( *pcubRead < file.GetSize() )
	{
		// Asked before each block, so that a cancel need not wait for the end of a huge file.
		if ( BShouldStop() )
			return k_EFileValidation_None;

		// A file of 1,200,000 bytes takes reads of 524,288, 524,288 and 151,424 bytes, or more of
		// them if some come back short.
		const size_t cubWanted = std::min< uint64 >( file.GetSize() - *pcubRead, sizeof( buffer.m_rgub ) );
		const ssize_t cubGot = TEMP_FAILURE_RETRY( read( fd.Get(), buffer.m_rgub, cubWanted ) );
		// 0 means that the file has become shorter since its size was taken, which counts as wrong
		// content.
		if ( cubGot <= 0 )
			return cubGot < 0 && BLacksResources( errno ) ? k_EFileValidation_None : k_EFileValidation_ContentMismatch;

		hash.Update( buffer.m_rgub, cubGot );
		*pcubRead += cubGot;
		m_unValidationBytesProcessed += cubGot;
	}

	CSHA sha;
	hash.Final();
	hash.GetHash( sha.m_rgubDigest );
	return sha == file.m_SHAContent ? k_EFileValidation_Verified : k_EFileValidation_ContentMismatch;
}

void CFileValidator::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecValidateFiles, m_vecValidateFilesResult, m_mapVerifiedFiles );
}

#pragma once

// Compares the install folder with the installed build, or in a first install with the target build. The later stages of
// an update rely on the result: a file that BIsIntact is not downloaded again, and only such a file is a source of chunks. The
// files on disk stay as they are.
//
// Call SelectFiles, and then at most one of FailAllFiles and YieldingCheckFiles. Without either, all files are intact.

#include "clientdll/apps/update/updatecontext.h"
#include "core1/utlhashmap.h"

#include <atomic>
#include <memory>

class CFileVerifyThread;
class CInstallFolder;

enum EFileValidation : uint8
{
	k_EFileValidation_None = 0,  // not examined
	k_EFileValidation_Verified = 1,
	k_EFileValidation_Directory = 2,
	k_EFileValidation_Missing = 3,
	k_EFileValidation_SizeMismatch = 4,
	k_EFileValidation_ContentMismatch = 5,
	k_EFileValidation_Unreadable = 6,
};

class CFileValidator
{
public:
	explicit CFileValidator( const UpdateContext_t &context );
	~CFileValidator();

	void SelectFiles();

	// Counts every file as failed, without looking at the disk.
	void FailAllFiles();

	// Examines the files on "@cFileValidationThreads" threads while the running job waits. A quick check compares sizes, a full
	// one also the SHA-1. It ends early if the job is cancelled, or with a failure if the machine has no resources left for
	// opening files, which says nothing about them.
	[[nodiscard]] UpdateFailure_t YieldingCheckFiles( bool bFull, bool bLogFailures );

	// Blocks until no thread of the check is left. Cancel the job first.
	void JoinThreads();

	bool BIsIntact( const CManifestFileMapping *pFile ) const;

	// For a file that has been put into place after the check. Returns false if it was verified already.
	bool BMarkVerified( const CManifestFileMapping *pFile );

	// These may be called during the check.
	uint32 GetFilesTotal() const { return m_unValidationFilesTotal; }
	uint32 GetFilesFailed() const { return m_unValidationFilesFailed; }
	uint64 GetBytesTotal() const { return m_unValidationBytesTotal; }
	uint64 GetBytesFailed() const { return m_unValidationBytesFailed; }
	uint64 GetBytesProcessed() const { return m_unValidationBytesProcessed; }

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CFileVerifyThread;
	struct ReadBuffer_t;

	bool BShouldStop() const { return m_nResourceError != 0 || m_context.m_job.BIsCancelled(); }
	void YieldingRunThreads();
	void CollectResults( bool bLogFailures );

	// These run on the threads.
	void VerifyFilesThreadFunc( int iThread );
	EFileValidation CheckFile( const CManifestFileMapping &file, CInstallFolder &folder, ReadBuffer_t &buffer, uint64 *pcubRead );
	bool BLacksResources( int nError );
	EFileValidation CheckContent( const CManifestFileMapping &file, const char *pchPath, ReadBuffer_t &buffer, uint64 *pcubRead );

	const UpdateContext_t &m_context;
	bool m_bCompareContent = false;
	std::atomic< int > m_nResourceError = 0;  // an errno

	// Thread i examines every file whose index is i modulo the number of threads, so the results need no lock.
	int m_cValidationThreads = 1;
	CUtlVector< std::unique_ptr< CFileVerifyThread > > m_vecThreads;
	CUtlVector< const CManifestFileMapping * > m_vecValidateFiles;
	CUtlVector< EFileValidation > m_vecValidateFilesResult;

	CUtlHashMap< const CManifestFileMapping *, bool > m_mapVerifiedFiles;  // a set; not filled if no file has failed

	uint32 m_unValidationFilesTotal = 0;
	uint64 m_unValidationBytesTotal = 0;
	std::atomic< uint32 > m_unValidationFilesFailed = 0;
	std::atomic< uint64 > m_unValidationBytesFailed = 0;
	std::atomic< uint64 > m_unValidationBytesProcessed = 0;
};

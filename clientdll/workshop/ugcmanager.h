#pragma once

// Obtains shared files, from the disk cache (ugccache.h) or from the service. A job that needs a file takes the helper of
// its handle, and runs the helper inside itself:
//
//	m_pHelper = manager.GetDownloadHelper( hUGC );
//	EResult eResult = m_pHelper->EYieldingGetUGC( false );
//	...
//	manager.ReleaseDownloadHelper( m_pHelper );  // at the latest in the job's destructor
//
// Jobs that want the same file share one helper. The first makes the attempt, and the others wait and get its result.
// A failure is tried again only by a new helper, that is, after every job has released this one.
//
// Main-loop thread only. All disk work runs on the job manager's threads.

#include "clientdll/workshop/ugccache.h"
#include "common/jobs/joblock.h"

#include <memory>

class CHTTPRequestHandle;
class CUGCDownloadStreamingHandler;
class CUser;

class CUGCDownloadHelper
{
public:
	// A file up to this size is fetched in one request, into memory. A larger one comes in ranges of this size, and a later
	// attempt continues where an interrupted one ended.
	static constexpr uint32 k_cubRange = 1024 * 1024;

	// With bRegisterForRead, hands a copy to CUserWorkshop::AddDownloadedUGC; a small file then never reaches the disk.
	// Without it, makes sure that the file is in the referenced folder.
	[[nodiscard]] EResult EYieldingGetUGC( bool bRegisterForRead );

	uint32 GetBytesDownloaded() const;
	uint32 GetBytesExpected() const { return m_cubTotal; }  // 0 until the size is known

	// If the file is being fetched in ranges, stops before the next range, for every job that shares the download. Other steps
	// are not interrupted.
	void Cancel() { m_bCancel = true; }

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CUGCManager;

	CUGCDownloadHelper( CUser &user, uint32 unAccountID, UGCHandle_t hUGC );
	~CUGCDownloadHelper();

	// ugcmanager.cpp
	EResult EYieldingObtain();
	[[nodiscard]] bool BYieldingLoadFromCache();
	[[nodiscard]] bool BYieldingKeepOnDisk();
	[[nodiscard]] bool BYieldingRegisterForRead();

	// ugcmanager.download.cpp
	EResult EYieldingDownloadFromServer();
	EResult EYieldingGetDetails( CUtlString *psURL );
	EResult EYieldingDownloadWhole( const char *pchURL );
	EResult EYieldingDownloadRanges( const char *pchURL );
	EResult EYieldingOpenPartialFile( CFileWriter *pWriter );
	EResult EYieldingReceiveRange( const CUGCDownloadStreamingHandler &handler );
	void SendRequest( const char *pchURL, const char *pchRange, CUGCDownloadStreamingHandler *pHandler );
	void Log( const char *pchFormat, ... ) const PRINTF_FORMAT( 2, 3 );

	CUser &m_user;
	const uint32 m_unAccountID;  // whose folders are used, even if the user turns to another account meanwhile
	const UGCHandle_t m_hUGC;
	int m_cHolders = 0;

	CLock m_Lock;  // held throughout EYieldingGetUGC
	bool m_bFinished = false;
	bool m_bCancel = false;
	bool m_bLoadedFromCache = false;
	EResult m_eResult = k_EResultFail;
	std::unique_ptr< DownloadedUGC_t > m_pDownloadedUGC;

	CRefPtr< CHTTPRequestHandle > m_pRequest;  // its bytes are not yet counted in m_cubDownloaded
	uint32 m_cubTotal = 0;
	uint32 m_cubDownloaded = 0;
};

class CUGCManager
{
public:
	explicit CUGCManager( CUser &user ) : m_user( user ) {}

	// Never fails. The helper works for the account that the user has now. Release it exactly once; NULL is ignored.
	CUGCDownloadHelper *GetDownloadHelper( UGCHandle_t hUGC );
	void ReleaseDownloadHelper( CUGCDownloadHelper *pHelper );

	void Validate( CValidator &validator, const char *pchName );

private:
	using AccountAndHandle_t = std::pair< uint32, UGCHandle_t >;

	CUser &m_user;
	CUtlMap< AccountAndHandle_t, CUGCDownloadHelper * > m_mapUGCDownloadsRunning;
};

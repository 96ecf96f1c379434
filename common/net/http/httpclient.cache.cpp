// CHTTPRequestCache: the files and their index. Listing at start, storing, eviction and deletion.

#include "common/net/http/httpclient.cache.h"

#include "common/log/logger.h"
#include "common/net/http/httpclient.cachefile.h"
#include "common/net/http/httpclient.cacherules.h"
#include "common/net/http/httpclient.internal.h"
#include "core1/checksum_sha1.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"

// Keeps responses as files on disk, with an index in memory that is ordered by last use. A start
// thread fills the index from the existing files, and methods that need the index first wait for
// it through BInitializeIfNeeded. Writes and deletions then go through a pool with one thread, and
// their completion handlers bring the index in line with the disk. After each write, the files
// used longest ago are deleted until the total size is within the limit.
static constexpr uint32 k_cubMaxPendingWrites = 4 * 1024 * 1024;
static constexpr int64 k_cubMegabyte = 1024 * 1024;
static constexpr int k_cubFileBufferStep = 8192;

// Each file is in the folder that is named after the first characters of the file's name.
static constexpr int k_cchFolderName = 2;
// One folder for each pair of hex digits, 00 to ff, because file names begin with a hex digest.
static constexpr int k_cFolders = 256;

// Adds the files of earlier runs to the index, and deletes files that do not belong to the cache.
class CHTTPCacheInitializeThread final : public CThread
{
public:
	explicit CHTTPCacheInitializeThread( CHTTPRequestCache *pHTTPRequestCache ) : m_pHTTPRequestCache( pHTTPRequestCache )
	{
		SetName( "CHTTPCacheInitializeThread" );
	}

	int Run() override;

private:
	struct FoundFile_t
	{
		CUtlString m_strFilename;
		int64 m_timeModified;
		uint32 m_cubFile;
	};

	static void MakeFolders( const char *pchDirectory );
	static void ScanDirectory( const char *pchDirectory, CUtlVector< FoundFile_t > &vecFiles );
	static void ScanFolder( const char *pchPath, const char *pchFolderName, CUtlVector< FoundFile_t > &vecFiles );

	// Stays valid while the thread runs, because the cache's destructor joins the thread first.
	CHTTPRequestCache *const m_pHTTPRequestCache;
};

// Runs on its own thread, or inside the cache's constructor if the thread cannot start. It changes
// the index without a lock, which works only because other users wait for m_bInitialized.
int CHTTPCacheInitializeThread::Run()
{
	CCycleTimer timer;
	timer.MarkStart();

	// This is a reference, so the matched path below replaces the cache's own directory, which
	// GetPath uses for later files.
	CUtlString &strDirectory = m_pHTTPRequestCache->m_strCacheDirectory;
	MakeFolders( strDirectory );
	strDirectory = CMatchedPath( strDirectory ).Get();

	CUtlVector< FoundFile_t > vecFiles( 0, 1024 );
	ScanDirectory( strDirectory, vecFiles );

	// Reading a file sets its time, so this sorts the files by their last use.
	std::ranges::sort( vecFiles, {}, &FoundFile_t::m_timeModified );
	// AddToIndex appends, so the oldest file ends up at the head, where eviction begins. Nothing
	// is evicted here, even if the total is above the limit.
	for ( const FoundFile_t &file : vecFiles )
		m_pHTTPRequestCache->AddToIndex( file.m_strFilename, file.m_cubFile );

	timer.MarkEnd();
	CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 4, 4, "CHTTPRequestCache took %lld milliseconds to initialize\n",
		int64( timer.GetElapsedMicroSeconds() / 1000 ) );

	RaceDetector_HappensBefore( &m_pHTTPRequestCache->m_bInitialized );
	// The release pairs with the acquire in BIsInitialized: a thread that reads true also sees the
	// finished index. The store comes before the wake-up, so that the woken loop finds the flag
	// set.
	m_pHTTPRequestCache->m_bInitialized.store( true, std::memory_order_release );

	// Requests may wait for this.
	WakeMainLoop();
	return 0;
}

void CHTTPCacheInitializeThread::MakeFolders( const char *pchDirectory )
{
	BCreateDirectoryRecursive( pchDirectory );
	for ( int iFolder = 0; iFolder < k_cFolders; iFolder++ )
		BCreateDirectory( CUtlStringBuilder( "%s/%02x", pchDirectory, iFolder ) );
}

// Paths treat a backslash as a slash. So a file whose name contains one could lead out of the folder.
static bool BHasBackslash( const char *pchName )
{
	return strchr( pchName, '\\' ) != NULL;
}

// False for a link to a folder. Files outside the cache's folder must not be deleted.
static bool BIsFolderItself( const char *pchPath )
{
	struct stat status;
	return PathMatchLstat( pchPath, &status ) == 0 && S_ISDIR( status.st_mode );
}

void CHTTPCacheInitializeThread::ScanDirectory( const char *pchDirectory, CUtlVector< FoundFile_t > &vecFiles )
{
	for ( CDirIterator it( pchDirectory, "*" ); it.BNextFile(); )
	{
		if ( BHasBackslash( it.CurrentFileName() ) )
			continue;
		CUtlStringBuilder strPath( "%s/%s", pchDirectory, it.CurrentFileName() );
		// Cache files are only in the folders below this one, so a plain file or a link at this
		// level is a stray.
		if ( BIsFolderItself( strPath ) )
			ScanFolder( strPath, it.CurrentFileName(), vecFiles );
		else
			BDeleteFile( strPath );
	}
}

// Takes a file only if its name begins with the name of its folder: "ab12" counts in folder "ab"
// but not in "cd". Nested folders are removed, because the cache has just one level.
void CHTTPCacheInitializeThread::ScanFolder( const char *pchPath, const char *pchFolderName, CUtlVector< FoundFile_t > &vecFiles )
{
	for ( CDirIterator it( pchPath, "*" ); it.BNextFile(); )
	{
		const char *pchName = it.CurrentFileName();
		if ( BHasBackslash( pchName ) )
			continue;

		if ( it.BCurrentIsDir() )
		{
			CUtlStringBuilder strNested( "%s/%s", pchPath, pchName );
			if ( BIsFolderItself( strNested ) )
				BRemoveDirectoryRecursive( strNested );
			else
				BDeleteFile( strNested );
		}
		else if ( Q_strlen( pchFolderName ) == k_cchFolderName && Q_strncmp( pchName, pchFolderName, k_cchFolderName ) == 0 )
		{
			// Other files are ignored, because GetPath would not find them.
			vecFiles.AddToTail( { pchName, it.CurrentFileWriteTime(), uint32( it.CurrentFileLength() ) } );
		}
	}
}

// Writes a file. The size of the file counts as pending until the item is destroyed.
class CWorkItemThreadedWriteResponseToDisk final : public CNamedWorkItem< "CWorkItemThreadedWriteResponseToDisk" >
{
public:
	CWorkItemThreadedWriteResponseToDisk(
		CHTTPRequestCache *pHTTPRequestCache, CUtlString strCacheFilename, std::unique_ptr< CUtlBuffer > pBuffer )
		: m_strPath( pHTTPRequestCache->GetPath( strCacheFilename ) ), m_strCacheFilename( std::move( strCacheFilename ) ),
		  m_pBuffer( std::move( pBuffer ) ), m_pHTTPRequestCache( pHTTPRequestCache )
	{
		CHTTPRequestCache::s_cubPendingWrites += m_pBuffer->TellPut();
	}

	// Runs on the pool's thread, so it uses only members of this item and leaves the index to
	// DispatchCompletedWorkItem. After a failure the file is deleted, so that no partial response
	// can be found later.
	bool ThreadProcess( CWorkThread * ) override
	{
		m_bWritten = m_pBuffer->IsValid() && BWriteBufferToFile( *m_pBuffer, m_strPath );
		AssertMsg( m_bWritten, "Failed writing http cache file to disk" );
		if ( !m_bWritten )
			BDeleteFile( m_strPath );
		return m_bWritten;
	}

	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		// The head is the name of this item, because the pool returns items in the order in which
		// BWriteResponseToDiskCache queued them.
		m_pHTTPRequestCache->m_listFilesBeingWritten.PopHead();
		// The write may have replaced an older file. Its entry must go first, because AddToIndex
		// needs a new name and the old size must leave the total: replacing 300 bytes by 500 adds
		// 200. After a failed write the name stays out.
		m_pHTTPRequestCache->RemoveFromIndex( m_strCacheFilename );
		if ( m_bWritten )
			m_pHTTPRequestCache->AddToIndex( m_strCacheFilename, m_pBuffer->TellPut() );
		m_pHTTPRequestCache->EvictDownToLimit();
		Assert( (uint32)m_pHTTPRequestCache->m_listCacheFileLRU.Count() == (uint32)m_pHTTPRequestCache->m_mapCacheFiles.Count() );
		return true;
	}

private:
	// Takes off what the constructor added, so the buffer must keep its size for the whole life of
	// the item.
	~CWorkItemThreadedWriteResponseToDisk() override { CHTTPRequestCache::s_cubPendingWrites -= m_pBuffer->TellPut(); }

	// Must be declared before m_strCacheFilename. Members are initialized in this order, and
	// GetPath has to read the name before it is moved away.
	const CUtlString m_strPath;
	const CUtlString m_strCacheFilename;
	const std::unique_ptr< CUtlBuffer > m_pBuffer;
	CHTTPRequestCache *const m_pHTTPRequestCache;
	bool m_bWritten = false;
};

class CWorkItemThreadedDeleteCacheFile final : public CNamedWorkItem< "CWorkItemThreadedDeleteCacheFile" >
{
public:
	// Keeps its own copy of the name, because the caller's string may belong to the index entry
	// that UnlinkCacheFile removes right after queuing.
	CWorkItemThreadedDeleteCacheFile( CHTTPRequestCache *pHTTPRequestCache, const char *pszFilename )
		: m_strPath( pHTTPRequestCache->GetPath( pszFilename ) ), m_strCacheFilename( pszFilename ),
		  m_pHTTPRequestCache( pHTTPRequestCache )
	{}

	bool ThreadProcess( CWorkThread * ) override
	{
		bool bDeleted = BDeleteFile( m_strPath );
		AssertMsg( bDeleted, "HTTP Cache file delete failed" );
		return bDeleted;
	}

	// If a write of the same file was queued before this, it has added the name to the index again.
	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		m_pHTTPRequestCache->RemoveFromIndex( m_strCacheFilename );
		return true;
	}

private:
	const CUtlString m_strPath;
	const CUtlString m_strCacheFilename;
	CHTTPRequestCache *const m_pHTTPRequestCache;
};

// A limit of 0 is raised to 1 MB.
CHTTPRequestCache::CHTTPRequestCache( const char *pszCacheDirectory, uint32 cMaxCacheSizeMB, CHTTPClient *pClient )
	: m_strCacheDirectory( CPathString( pszCacheDirectory ).GetFullPath() ), m_cMaxCacheSizeMB( std::max( cMaxCacheSizeMB, 1u ) ),
	  m_pHTTPClient( pClient )
{
	// With one thread and ordered output, a write and a later deletion of the same file happen,
	// and are reported, in the order of queuing. m_listFilesBeingWritten depends on this too.
	m_FileIOThreadPool.SetThreadCount( 1 );
	m_FileIOThreadPool.SetEnsureOutputOrder( true );

	RaceDetector_Ignore( &m_bInitialized, sizeof( m_bInitialized ) );
	auto pThread = std::make_unique< CHTTPCacheInitializeThread >( this );
	// Without a thread the listing blocks here. m_pInitializationThread then stays null, but
	// m_bInitialized is already set, so BInitializeIfNeeded does not reach its Join.
	if ( pThread->Start() )
		m_pInitializationThread = std::move( pThread );
	else
		pThread->Run();
}

CHTTPRequestCache::~CHTTPRequestCache()
{
	// The order matters: the start thread writes to this object, and the pool's thread must have
	// stopped before its items are discarded.
	if ( m_pInitializationThread )
		m_pInitializationThread->Join();
	m_FileIOThreadPool.ShutdownWorkThreads();
	FailUnansweredRequests();
	m_FileIOThreadPool.DiscardWorkItems( false );
}

bool CHTTPRequestCache::BIsInitialized() const
{
	if ( !m_bInitialized.load( std::memory_order_acquire ) )
		return false;
	RaceDetector_HappensAfter( &m_bInitialized );
	return true;
}

// Blocks the caller until the start thread has listed the files. Callers that must not block can
// ask BIsInitialized instead.
bool CHTTPRequestCache::BInitializeIfNeeded()
{
	ZPROF_SCOPE( "CHTTPRequestCache::BInitializeIfNeeded()", ClientDLL );
	if ( BIsInitialized() )
		return true;

	Assert( m_pInitializationThread );
	m_pInitializationThread->Join();
	m_pInitializationThread.reset();
	return true;
}

bool CHTTPRequestCache::BIsFileIOBacklogged()
{
	// The sum is static, so it covers the writes of all caches together. Exactly 4 MB is not yet a
	// backlog.
	return s_cubPendingWrites > k_cubMaxPendingWrites;
}

static void HashBytes( CSHA1 *pHash, std::string_view bytes )
{
	pHash->Update( reinterpret_cast< const uint8 * >( bytes.data() ), bytes.size() );
}

// The hash must be final already. A digest of 20 bytes gives 40 characters, plus one for the
// terminator.
static CUtlString DigestToHex( const CSHA1 &hash )
{
	CSHA digest;
	hash.GetHash( digest.m_rgubDigest );
	char rgchHex[2 * k_cubSHA1Hash + 1];
	Q_binarytohex( digest.m_rgubDigest, k_cubSHA1Hash, rgchHex, sizeof( rgchHex ) );
	return rgchHex;
}

// Host and URL go into one hash and the GET parameters into the other, so that the responses of
// one URL can be found whatever their parameters. The parameters are hashed in the order of the
// list, so another order gives another file.
void CHTTPRequestCache::ComputeRequestHashes( CSHA1 *pURL, CSHA1 *pParams, CHTTPRequestHandle *pRequestHandle )
{
	const CHTTPRequest &request = *pRequestHandle->AccessClientRequest();
	HashBytes( pURL, request.GetHostname() );
	HashBytes( pURL, request.GetURL() );
	pURL->Final();

	for ( const CHTTPRequestParam &param : request.GetGETParams() )
	{
		HashBytes( pParams, param.GetName() );
		// The explicit length keeps zero bytes inside a value from cutting it short.
		HashBytes( pParams, { param.GetValue(), param.GetValueLength() } );
	}
	pParams->Final();
}

// The name has 81 characters: 40 for the URL, an underscore, and 40 for the parameters.
CUtlString CHTTPRequestCache::GetFilename( CHTTPRequestHandle *pRequestHandle )
{
	CSHA1 hashURL, hashParams;
	ComputeRequestHashes( &hashURL, &hashParams, pRequestHandle );
	CUtlString strFilename;
	strFilename.Format( "%s_%s", DigestToHex( hashURL ).Get(), DigestToHex( hashParams ).Get() );
	return strFilename;
}

CUtlString CHTTPRequestCache::GetPath( const char *pszFilename ) const
{
	CUtlString strPath;
	// The precision cuts the first name to two characters, so "ab12" becomes
	// "<directory>/ab/ab12".
	strPath.Format( "%s/%.*s/%s", m_strCacheDirectory.Get(), k_cchFolderName, pszFilename, pszFilename );
	return strPath;
}

// Adds a file as the most recently used one. It must not be in the index yet.
void CHTTPRequestCache::AddToIndex( const char *pszFilename, uint32 cubFile )
{
	// The list entry is made first, because the map stores its index. The map finds a file by
	// name, and the list holds its size and its place in the order of use.
	m_mapCacheFiles.Insert( pszFilename, { m_listCacheFileLRU.AddToTail( { pszFilename, cubFile } ) } );
	m_cubCacheTotal += cubFile;
}

void CHTTPRequestCache::RemoveFromIndex( const char *pszFilename )
{
	int iMap = m_mapCacheFiles.Find( pszFilename );
	// An unknown name is normal here: UnlinkCacheFile removes the entry at once, and the finished
	// deletion tries again.
	if ( iMap == m_mapCacheFiles.InvalidIndex() )
		return;

	// Copied, because RemoveAt ends the element. pszFilename may point into the index as well, so
	// it must not be read after the removal.
	CachedFileMapData_t mapData = m_mapCacheFiles.Element( iMap );
	m_mapCacheFiles.RemoveAt( iMap );
	Assert( m_listCacheFileLRU.IsValidIndex( mapData.m_iLRUListIndex ) );
	if ( !m_listCacheFileLRU.IsValidIndex( mapData.m_iLRUListIndex ) )
		return;
	// The size is read from the list entry, so this must come before Free.
	m_cubCacheTotal -= m_listCacheFileLRU[mapData.m_iLRUListIndex].m_cubFile;
	m_listCacheFileLRU.Free( mapData.m_iLRUListIndex );
}

// Moves the file to the tail, where it is evicted last. Names that are not in the index are
// ignored.
void CHTTPRequestCache::MarkUsed( const char *pszFilename )
{
	if ( const CachedFileMapData_t *pMapData = m_mapCacheFiles.FindElement( pszFilename ) )
		m_listCacheFileLRU.LinkToTail( pMapData->m_iLRUListIndex );
}

void CHTTPRequestCache::EvictDownToLimit()
{
	// The loop ends because UnlinkCacheFile takes the head out of the index at once, without
	// waiting for the disk. With a limit of 1 MB (1048576) and a total of 1300000, removing files
	// of 200000 and 100000 bytes leaves 1000000 and stops. The 64-bit factor keeps large limits
	// from overflowing.
	while ( m_cubCacheTotal > m_cMaxCacheSizeMB * k_cubMegabyte && !m_listCacheFileLRU.IsEmpty() )
		UnlinkCacheFile( m_listCacheFileLRU[m_listCacheFileLRU.Head()].m_strFilename );
}

void CHTTPRequestCache::UnlinkCacheFile( const char *pszFilename )
{
	// GetPath needs the first two characters for the folder.
	if ( !pszFilename || Q_strlen( pszFilename ) < k_cchFolderName )
	{
		AssertMsg( false, "Invalid filename to UnlinkCacheFile" );
		return;
	}

	BInitializeIfNeeded();
	LogHTTP( "Unlinking HTTP cache file %s\n", pszFilename );
	// Queued behind earlier writes, so a pending write of the same file cannot bring it back.
	m_FileIOThreadPool.BHandOverWorkItem( new CWorkItemThreadedDeleteCacheFile( this, pszFilename ) );
	RemoveFromIndex( pszFilename );  // last, because pszFilename may be a string in the index
}

void CHTTPRequestCache::DeleteCachedResponseForRequest( CHTTPRequestHandle *pRequestHandle )
{
	UnlinkCacheFile( GetFilename( pRequestHandle ) );
}

void CHTTPRequestCache::DeleteCachedResponsesMatchingURL( CHTTPRequestHandle *pRequestHandle )
{
	ZPROF_SCOPE( "CHTTPRequestCache::DeleteCachedResponsesMatchingURL", ClientDLL );
	BInitializeIfNeeded();

	CSHA1 hashURL, hashParams;
	ComputeRequestHashes( &hashURL, &hashParams, pRequestHandle );
	// The underscore ends the URL's digest, so the prefix matches each set of parameters for this
	// URL.
	CUtlStringBuilder strPrefix( "%s_", DigestToHex( hashURL ).Get() );
	auto UnlinkIfOfURL = [&]( const char *pszFilename ) {
		if ( Q_strnicmp( pszFilename, strPrefix, strPrefix.Length() ) == 0 )
			UnlinkCacheFile( pszFilename );
	};
	for ( int iMap : m_mapCacheFiles.Slots() )
		UnlinkIfOfURL( m_mapCacheFiles.Key( iMap ) );
	// A file that is still being written may not be in the index yet. Its deletion is queued
	// behind the write.
	for ( const CUtlString &strFilename : m_listFilesBeingWritten )
		UnlinkIfOfURL( strFilename );
}

bool CHTTPRequestCache::BStoreRequestResponseToCache( CHTTPRequestHandle *pRequestHandle )
{
	ZPROF_SCOPE( "CHTTPRequestCache::BStoreRequestResponseToCache", ClientDLL );
	BInitializeIfNeeded();

	const CHTTPClientRequest &request = *pRequestHandle->AccessClientRequest();
	CUtlString strURL = request.GetURLForLog();
	// The response of a failed request is not examined at all, and nothing is invalidated for it.
	EHTTPCacheStore eStore =
		pRequestHandle->BSucceeded() ? EDecideOnStoring( request, *pRequestHandle->AccessResponse() ) : k_EHTTPCacheStoreNo;

	// Such a response is not stored either: after the deletion, the next test is also true and
	// returns false.
	if ( eStore == k_EHTTPCacheStoreInvalidate )
	{
		LogHTTP( "Cached data for %s must now be invalidated due to PUT, POST, or DELETE\n", strURL.Get() );
		DeleteCachedResponsesMatchingURL( pRequestHandle );
	}
	if ( eStore != k_EHTTPCacheStoreYes )
	{
		LogHTTP( "Response for %s can be cached? No.\n", strURL.Get() );
		return false;
	}

	LogHTTP( "Response for %s can be cached? Yes.\n", strURL.Get() );
	Assert( BWriteResponseToDiskCache( pRequestHandle ) );
	return true;
}

// Returns false only if there is no thread to write the file.
bool CHTTPRequestCache::BWriteResponseToDiskCache( CHTTPRequestHandle *pRequestHandle )
{
	const CHTTPClientRequest &request = *pRequestHandle->AccessClientRequest();
	const CHTTPResponse &response = *pRequestHandle->AccessResponse();
	// The file name covers only the host, the URL and the GET parameters. A request with a body
	// would share its file with one that has none.
	AssertAs( request.GetPOSTParams().IsEmpty() && request.GetBody().TellPut() == 0,
		"pRequestHandle->AccessClientRequest()->GetPOSTParamCount() == 0 && "
		"pRequestHandle->AccessClientRequest()->GetBodyBuffer()->TellPut() == 0" );

	// The lifetime and the time stored in the file come from the same reading of the clock, so
	// they fit together.
	RTime32 rtNow = CRTime::RTime32TimeCur();
	int64 nLifetime = ComputeFreshnessLifetime( response, rtNow );
	LogHTTP( "Computed freshness lifetime for %s is %lld\n", request.GetURLForLog().Get(), nLifetime );

	auto pBuffer = std::make_unique< CUtlBuffer >( k_cubFileBufferStep, k_cubFileBufferStep );
	// Everything is serialized here, so the pool's thread needs neither the request nor the
	// response, which may be gone by then.
	WriteHTTPCacheFile( *pBuffer, request, response, { nLifetime, rtNow } );
	CUtlString strFilename = GetFilename( pRequestHandle );
	if ( !m_FileIOThreadPool.BHandOverWorkItem(
			 new CWorkItemThreadedWriteResponseToDisk( this, strFilename, std::move( pBuffer ) ) ) )
		return false;
	// Added only if the item was accepted, because each finished write removes one name from the
	// head. A name without an item would shift all later ones.
	m_listFilesBeingWritten.AddToTail( std::move( strFilename ) );
	return true;
}

void CHTTPRequestCache::Validate( CValidator &validator, const char *pchName )
{
	// The start thread may still be changing the containers that are walked below.
	BInitializeIfNeeded();

	CValidateScope scope( validator, "CHTTPRequestCache", this, pchName );
	validator.ClaimMemory( m_pInitializationThread.get() );
	ValidateOwned( m_FileIOThreadPool, m_mapOutstandingConditionalRequests, m_strCacheDirectory, m_vecRequestsWaitingForCache,
		m_listRequestsBeingLookedUp, m_listFilesBeingWritten, m_mapCacheFiles, m_listCacheFileLRU );
	for ( auto &[pConditionalHandle, waiting] : m_mapOutstandingConditionalRequests )
		ValidateOwned( pConditionalHandle, waiting.m_pCachedResponseData, waiting.m_pOriginatingRequestHandle );
	for ( CHTTPRequestHandle *pRequestHandle : m_vecRequestsWaitingForCache )
		ValidateOwned( pRequestHandle );
}

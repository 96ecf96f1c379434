// What a retail installer needs before its chunks can be copied: the project file, the manifest ids of its branch, and
// every chunk in the depot cache.

#include "clientdll/apps/backup/clientjobbuildchunkstore.h"

#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.internal.h"
#include "clientdll/content/contentmanifest.h"
#include "common/jobs/joblocal.h"
#include "core1/fileio.h"

#include <algorithm>

namespace
{
// Used when the project file has no "disk_size_mb". 4400 MiB are 4,613,734,400 bytes, more than 32
// bits can hold.
constexpr int k_cMiBDefaultDisk = 4400;

// While one of these bits is set, BInitInstaller refuses an installed app. Backup Running is among
// them, so an installer cannot start while another job has set that state on the app.
constexpr uint32 k_unStatesNotReadyForInstaller =
	k_EAppStateAppRunning | k_EAppStateUpdateRunning | k_EAppStateUninstalling | k_EAppStateBackupRunning;

// With a pause of 50 ms and a limit of 15 s, the info is polled about 300 times at most.
constexpr uint32 k_cMicroSecAppInfoPoll = 50'000;
constexpr int64 k_cMicroSecAppInfoTimeout = 15'000'000;

constexpr int k_cChunksPerRequest = 1001;
// Limit for downloaded bytes that are posted to the depot cache but not yet written.
// GetFreeChunkBufferSize reports what is left of it.
constexpr uint64 k_cubUnwrittenDownloadsMax = 64 * 1024 * 1024;
}  // namespace

// Checks the input, fills m_diskSet and m_contents, and marks the app busy as the last step, so
// that no failing return leaves the app marked. A failure is only logged and reported by the
// return value. The depots get their manifest ids later, in YieldingResolveInstallerDepots.
bool CBackupAppJob::BInitInstaller(
	const char *pchProjectFile, const char *pchFolder, const char *pchBetaBranch, const char *pchBetaPassword )
{
	m_strBetaBranch = pchBetaBranch;
	m_strBetaPassword = pchBetaPassword;
	// NormalizeFolder gives an empty string for a path that is empty or too long. It has to be
	// caught here, because CDiskSet would build "/Disk_1" from it, at the root of the file system.
	if ( m_strBetaBranch.IsEmpty() || NormalizeFolder( pchFolder ).IsEmpty() )
	{
		Log( m_strBetaBranch.IsEmpty() ? "No beta branch specified" : "No backup folder specified" );
		return false;
	}

	KeyValues kvProject( "SKU" );
	if ( !BLoadProject( pchProjectFile ? pchProjectFile : "", kvProject ) )
		return false;

	// With a disk size of 0, every chunk would need a new disk.
	const int cMiBDisk = kvProject.GetInt( "disk_size_mb", k_cMiBDefaultDisk );
	if ( cMiBDisk < 1 )
	{
		Log( "Invalid disk size in project file %s", pchProjectFile );
		return false;
	}
	// The factor 1024ull makes the product 64 bits wide. As an int it would overflow from 2048 MiB
	// on.
	m_diskSet = CDiskSet( pchFolder, cMiBDisk * 1024ull * 1024 );

	m_contents.m_bInstaller = true;
	m_contents.m_nAppID = kvProject.GetUint64( "appID" );
	m_contents.m_strName = kvProject.GetString( "name" );
	CTavokClientApp *pApp = Applications().GetApplication( m_contents.m_nAppID );
	// The project's own name wins. The app's name is only a substitute, and only if the client
	// knows the app.
	if ( pApp && m_contents.m_strName.IsEmpty() )
		m_contents.m_strName = pApp->GetAppName();

	const KeyValues *pkvDepots = kvProject.FindKey( "included_depots" );
	// A depot that is listed twice is taken once: 11, 12, 11 gives 11, 12. Without the section the
	// list stays empty, and YieldingResolveInstallerDepots then ends the job with
	// k_EResultInvalidState.
	for ( KeyValues *pkv = pkvDepots ? pkvDepots->GetFirstValueKey() : NULL; pkv; pkv = pkv->GetNextValueKey() )
	{
		const DepotId_t unDepotID = pkv->GetUint64();
		if ( std::ranges::count( m_contents.m_vecDepots, unDepotID, &DepotInfo_s::m_unDepotID ) == 0 )
			m_contents.m_vecDepots.AddToTail( { .m_unDepotID = unDepotID } );
	}

	// An app that is not installed has no files that another job could change, so there is nothing
	// to mark.
	if ( !pApp || !pApp->BIsInstalled() )
		return true;
	if ( pApp->BHasAnyState( k_unStatesNotReadyForInstaller ) )
	{
		Log( "App not ready for gold master (appID %u)", m_contents.m_nAppID );
		return false;
	}
	MarkAppBusy( *pApp );
	return true;
}

// The tests run in order and the first failure is logged. Outside the public universe, the project
// must set "NonPublicBuild" to be accepted.
bool CBackupAppJob::BLoadProject( const char *pchProjectFile, KeyValues &kvProject )
{
	CUtlBuffer bufText;
	if ( !BLoadFileIntoBuffer( pchProjectFile, bufText, true ) )
		Log( "Failed to load project file %s", pchProjectFile );
	else if ( !kvProject.LoadFromBuffer( pchProjectFile, bufText ) )
		Log( "Failed to parse project file %s", pchProjectFile );
	else if ( GTavokEngine().GetConnectedUniverse() != k_EUniversePublic && !kvProject.GetBool( "NonPublicBuild" ) )
		Log( "Builds for retail discs must be against the Public universe" );
	else
		return true;
	return false;
}

// Fills in the manifest ids of the project's depots.
void CBackupAppJob::YieldingResolveInstallerDepots()
{
	KeyValues *pkvDepots = YieldingGetDepotsSection();
	// If the section is missing because the job was cancelled meanwhile, Cancel changes nothing,
	// since the first result stays.
	if ( !pkvDepots || m_contents.m_vecDepots.IsEmpty() )
		return Cancel( k_EResultInvalidState );

	CUtlVector< DepotId_t > vecLocalDepots;
	// Nothing in this loop may pause the job, because pkvDepots is valid only until the next
	// pause.
	for ( DepotInfo_s &depot : m_contents.m_vecDepots )
	{
		ResolveInstallerDepot( pkvDepots, &depot );
		if ( !BIsPending() )
			return;
		if ( depot.m_bLocal )
			vecLocalDepots.AddToTail( depot.m_unDepotID );
	}
	m_pUser->GetDownloadManager().SetLocalContentServerDepots( vecLocalDepots );
}

// Returns the section "depots" of the app's current info, or NULL. It is valid until the job next pauses.
KeyValues *CBackupAppJob::YieldingGetDepotsSection()
{
	const AppId_t nAppID = m_contents.m_nAppID;
	if ( !m_pUser->GetAppInfo().RequestAppInfoUpdate( &nAppID, 1, true ) )
	{
		Log( "Failed to request appinfo for appID %u", nAppID );
		return NULL;
	}

	// The client may not have heard of the latest build yet, so only the answer makes the info current.
	CAppInfoCache &appInfo = GTavokEngine().GetAppInfoCache();
	appInfo.MarkOutOfDate( nAppID );
	// The app data is looked up anew in each round and not kept across the sleep, during which the
	// cache may change. A cancelled job leaves within one poll interval.
	for ( const CSTime stStart; !appInfo.GetAppData( nAppID )->BIsCurrent(); )
	{
		if ( !BIsPending() )
			return NULL;
		if ( !BYieldingSleepUnlessExpired( k_cMicroSecAppInfoPoll, stStart, k_cMicroSecAppInfoTimeout ) )
		{
			ContentLog( "Timeout while retrieving app info for %u", nAppID );
			return NULL;
		}
	}

	KeyValues *pkvDepots = appInfo.GetAppData( nAppID )->GetSection( k_EAppInfoSectionDepots );
	if ( !pkvDepots )
		Log( "Missing depot section for appID %u", nAppID );
	return pkvDepots;
}

// Reports the first problem through Fail, which ends the caller's loop. The order matters:
// bNotInBranch and the manifest id mean something only after ResolveBranchManifest has succeeded.
void CBackupAppJob::ResolveInstallerDepot( KeyValues *pkvDepots, DepotInfo_s *pDepot )
{
	const DepotId_t unDepotID = pDepot->m_unDepotID;
	bool bNotInBranch = false;
	if ( !FindDepotKey( pkvDepots, unDepotID ) )
		Fail( k_EResultInvalidState, "Missing depot config for depot %u", unDepotID );
	else if ( !ResolveBranchManifest( pkvDepots, unDepotID, m_strBetaBranch, m_strBetaPassword, pDepot, &bNotInBranch ) )
		Fail( k_EResultInvalidState, "Invalid manifest config for depot %u", unDepotID );
	else if ( bNotInBranch )
		Fail( k_EResultInvalidState, "Missing manifest for depot %u, beta \"%s\" ", unDepotID, m_strBetaBranch.Get() );
	else if ( pDepot->m_gidManifest == k_GIDNil )
		Fail( k_EResultInvalidState, "Missing public manifest for depot %u", unDepotID );
}

// Part 0 of the current depot. Preloads use the parts from 1 on.
CUtlString CBackupAppJob::GetDepotCacheStore() const
{
	CUtlString strFolder, strDataFile;
	CApplicationManager::GetDepotCacheFolder( &strFolder );
	CChunkDataStore::BuildDataFileName( strFolder, m_unCurrentDepotID, 0, &strDataFile );
	return strDataFile;
}

// Opens the depot cache's store for m_unCurrentDepotID, which must be set before, requests what it
// lacks, and waits until all chunks have arrived and been written. While this runs, m_ChunkStore
// is the cache's store and not a part on a disk.
void CBackupAppJob::YieldingFillDepotCache( const CContentManifest &manifest )
{
	if ( !m_ChunkStore.BOpenFileForWriting( GetDepotCacheStore(), m_unCurrentDepotID, true ) )
		return Fail( k_EResultFail, "Failed to open chunkstore %s", GetDepotCacheStore().Get() );
	YieldingRequestMissingChunks( manifest );

	// This counts chunks, not bytes: a server may pack a chunk to another size than the manifest gives.
	while ( BIsPending() && ( m_cChunksPending > 0 || m_ChunkStore.GetPostedWriteBytes() > 0 ) )
	{
		BYieldingYieldIfTimeSliceUsed();
		m_conditionWriteDone.YieldingWait();
		// Finished writes are retired before the download manager is told, because
		// GetFreeChunkBufferSize counts the posted bytes.
		RetireWrites();
		m_pUser->GetDownloadManager().OnChunkBufferFreed();
		PostStatusIfDue();
	}
	// The store is closed even if the loop ended through a failure or a cancel. In that case
	// Cancel keeps the earlier result.
	if ( !m_ChunkStore.Close() )
		Cancel( k_EResultDiskFull );
}

void CBackupAppJob::YieldingRequestMissingChunks( const CContentManifest &manifest )
{
	CJobLocal< ManifestChunkSet_t > setChunks;
	manifest.GetUniqueChunks( *setChunks );

	CJobLocal< CUtlVector< ChunkRequest_t > > vecBatch;
	auto fnSendBatch = [&] {
		// The chunks are counted before they are requested, so that the count is already right
		// when OnDepotChunkDataReceived lowers it. If the request fails the count stays too high,
		// which does no harm: the job then has a result, and the waiting loop ends.
		m_cChunksPending += vecBatch->Count();
		if ( BIsPending() && !m_pUser->GetDownloadManager().BRequestChunks( m_unCurrentDepotID, *vecBatch, this ) )
			Fail( k_EResultFail, "Failed to download %u chunks for depot %u ", vecBatch->Count(), m_unCurrentDepotID );
		vecBatch->RemoveAll();
	};

	uint32 cMissing = 0;
	uint64 cubMissing = 0;
	// Chunks that the cache already holds are skipped, so a repeated build downloads only the
	// rest. The others go out in full batches and one remainder: 2500 missing chunks make requests
	// of 1001, 1001 and 498.
	for ( const CManifestChunkData *pChunk : *setChunks )
	{
		if ( m_ChunkStore.BFindChunk( pChunk->m_SHA ) )
			continue;
		cMissing++;
		cubMissing += pChunk->m_unCompressedSize;
		vecBatch->AddToTail( { pChunk->m_SHA, pChunk->m_unCompressedSize } );
		if ( vecBatch->Count() == k_cChunksPerRequest )
			fnSendBatch();
	}
	if ( !vecBatch->IsEmpty() )
		fnSendBatch();
	if ( cMissing > 0 && BIsPending() )
		Log( "Downloading %u chunks (%llu bytes) for depot %u...", cMissing, cubMissing, m_unCurrentDepotID );
}

void CBackupAppJob::OnDepotChunkDataReceived( EResult, CChunkResponseData *pChunk, const char * )
{
	// Chunks can still come in after the job has got its result. They are dropped, because
	// YieldingFillDepotCache may have closed the store by then.
	if ( !BIsPending() )
		return;
	m_cChunksPending--;
	if ( !m_ChunkStore.BWriteStoredChunkAsync( pChunk->m_SHA, pChunk->m_cubData, &pChunk->m_BufData ) )
		Fail( k_EResultFail, "Failed to post %u bytes to chunk store %s", pChunk->m_cubData, m_ChunkStore.GetDataFileName() );
}

uint32 CBackupAppJob::GetFreeChunkBufferSize()
{
	// The minimum keeps the unsigned subtraction from wrapping. With 10 MiB posted, 54 MiB are
	// free; with 80 MiB posted, the answer is 0.
	return k_cubUnwrittenDownloadsMax - std::min( m_ChunkStore.GetPostedWriteBytes(), k_cubUnwrittenDownloadsMax );
}

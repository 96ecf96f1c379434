// From the listing to the new manifest. The service names the depot's current manifest, the "baseline"; the chunk finder
// then looks for the baseline's chunks in the files, so that players download only what has changed.

#include "clientdll/content/builder/depotbuilder.build.h"

#include "clientdll/content/builder/buildersupport.h"
#include "common/log/enum_names.h"
#include "core1/fileio.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"

namespace
{
// Turns the file listing into the new manifest. First the service supplies the depot key, the
// chunk size and the baseline, whose chunks fill a set and a hash table. The finder works from
// both while the job queues the files and waits, and once it is idle BBuildManifest collects each
// file's digest and chunks from it. A build that only lists files skips the finder, and a preview
// ends with a text summary instead of a finalized manifest.
constexpr uint32 k_cHashBuckets = 1 << 20;
// The bucket is the low 20 bits of sum times multiplier. As the multiplier is odd, sums that
// differ in their low 20 bits get different buckets, while 1 and 1048577, which agree in them,
// share one.
constexpr uint32 k_unHashMultiplier = 15485863;

// A progress line is logged only after this much time and this much progress.
constexpr int k_cSecBetweenProgressLines = 5;
constexpr double k_flPercentBetweenProgressLines = 2.5;

constexpr uint32 k_cChangesListedMax = 1000;  // of each kind
}  // namespace

bool CDepotBuild::BYieldingGetOldManifestAndInitChunkFinder()
{
	AssertMsg( !m_pChunkFinder, "Called BYieldingGetOldManifestAndInitChunkFinder but chunk finder already initialized?" );

	GID_t gidBaseline;
	uint32 cubChunk;
	EResult eResult = m_MDSInterface.EYieldingInitDepotBuildAndGetParameters(
		m_uDepotID, &gidBaseline, &m_bufDepotKey, &cubChunk, BIsForLocalCS(), m_bNoBaseline, m_unBuildID );
	if ( eResult != k_EResultOK )
		return BFail(
			"ERROR! Failed to contact MDS to initialize depot build %u (%s)", m_uDepotID, PchNameFromEResult( eResult ) );

	// Without a baseline the manifest stays empty, so no chunk can match and LogChangesToBaseline
	// counts each file as added.
	if ( gidBaseline == k_GIDNil )
		Log( "Using BuildID %u, no baseline manifest for depot %u", m_unBuildID, m_uDepotID );
	else
	{
		eResult = m_MDSInterface.EYieldingFetchDepotManifest( m_uDepotID, gidBaseline, &m_BaselineManifest );
		if ( eResult != k_EResultOK )
			return BFail(
				"ERROR! Failed to download baseline manifest for depot %u (%s)", m_uDepotID, PchNameFromEResult( eResult ) );
		Assert( m_BaselineManifest.GetDepotID() == m_uDepotID );
		Log( "Using BuildID %u, baseline manifest %llu (%u files)", m_unBuildID, gidBaseline,
			m_BaselineManifest.GetFileMappingCount() );
	}

	return BYieldingRunOnThread( [this, cubChunk] { return BInitChunkFinder( cubChunk ); } );
}

bool CDepotBuild::BInitChunkFinder( uint32 cubChunk )
{
	m_pChunkHashTable = std::make_unique< CChunkHashTable >( k_cHashBuckets, k_unHashMultiplier );
	// The same chunk may occur in several files, but the table wants each chunk once. The set
	// removes the repeats first: a chunk found in three files gives one entry.
	for ( const CManifestFileMapping *pFile : m_BaselineManifest.GetFileMappings() )
	{
		for ( const CManifestChunkData &chunk : pFile->m_vecChunks )
			m_setKnownChunks.InsertIfAbsent( { chunk.m_SHA, chunk.m_unCRC, chunk.m_unOriginalSize } );
	}
	for ( const KnownChunk_t &chunk : m_setKnownChunks )
		m_pChunkHashTable->Add( chunk );

	// The folder must exist before the finder's constructor opens the store in it. The result is
	// not checked here; GetStoreError below tells whether the store could be opened.
	BCreateDirectoryRecursive( m_strOutputFolder );
	m_pChunkFinder = std::make_unique< CChunkFinder >( cubChunk, m_pChunkHashTable.get(), &m_setKnownChunks, &m_setNewChunks,
		GetChunkStorePath(), m_uDepotID, m_bPreview, BIsForLocalCS() );
	m_pChunkFinder->SetEncryptionKey( static_cast< const uint8 * >( m_bufDepotKey.Base() ), m_bufDepotKey.TellPut() );

	// Without its store a build would compress everything, and only then find that the chunks are missing.
	const int nError = m_pChunkFinder->GetStoreError();
	return nError == 0 || BFail( "ERROR! Failed opening chunk store \"%s\": %s.", GetChunkStorePath().Get(), strerror( nError ) );
}

// A file that cannot be read or stored does not fail this step: BBuildManifest finds it without chunks.
bool CDepotBuild::BYieldingChunkFiles()
{
	const CSTime stStart;

	// Only entries with a size are opened. Pipes and devices have none, and reading them might never end.
	uint64 cubQueued = 0;
	for ( const auto &entry : m_mapFileListing )
	{
		// AddFile refuses a path it already has, so a local file mapped to two depot paths is read
		// once. Its size then counts once as well, which keeps the percentage right;
		// BAddToManifest fetches its chunks for both entries.
		if ( entry.elem.m_ulSize > 0 && m_pChunkFinder->AddFile( entry.elem.m_strFullLocalPath ) )
			cubQueued += entry.elem.m_ulSize;
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}

	CJobLocal< CJobCondition > conditionDone(
		GTavokEngine().GetFrameFunctionMgr(), [this] { return !m_pChunkFinder->BIsBusy(); } );
	CRTime rtLastLine;
	double flLastLinePercent = 0;
	// With nothing queued the loop is skipped, which also avoids a division by zero in the
	// percentage.
	for ( bool bBusy = cubQueued > 0; bBusy; )
	{
		conditionDone->YieldingWait();
		// Read before the progress, so that the last pass, with bBusy false, sees the final byte
		// count. In the other order the percentage could stay at an older value.
		bBusy = m_pChunkFinder->BIsBusy();

		const double flPercent = std::min( 100.0 * m_pChunkFinder->GetProcessedBytes() / cubQueued, 100.0 );
		m_unPercentComplete = flPercent;
		// Both limits must be passed: after a line at 10%, the next one needs more than 12.5% and
		// more than five seconds.
		if ( flPercent > flLastLinePercent + k_flPercentBetweenProgressLines &&
			rtLastLine.CSecsPassed() > k_cSecBetweenProgressLines )
		{
			BUILDER_LOG( Progress, "Chunking: %02.2f%% complete\n", flPercent );
			rtLastLine = CRTime();
			flLastLinePercent = flPercent;
		}
	}

	const int64 cSeconds = stStart.GetMicroSecsPassed() / k_cMicroSecPerSecond;
	Log( "Found %d new chunks (%d old ones existed) for depot %u, took %lld minutes, %lld seconds\n", m_setNewChunks.Count(),
		m_setKnownChunks.Count(), m_uDepotID, cSeconds / 60, cSeconds % 60 );
	if ( m_pChunkFinder->BHasStoreFailed() )
		Log( "ERROR! Failed writing chunk store \"%s\". Is the disk full?", GetChunkStorePath().Get() );
	return true;
}

bool CDepotBuild::BBuildManifest()
{
	if ( !BYieldingRunOnThread( [this] { return BFillManifest(); } ) )
		return false;
	if ( m_bPreview )
		return true;

	// The finder exists here: only a build that just lists files lacks it, and StartBuild makes
	// that one a preview, which has returned above.
	BUILDER_LOG( Important, "\nChunk stats: %d Cur, %d Match, %d Hash FP, %d CRC FP\n", m_pChunkFinder->GetCurrentChunkCount(),
		m_pChunkFinder->GetMatchedChunkCount(), m_pChunkFinder->GetHashFalsePositiveCount(),
		m_pChunkFinder->GetCRCFalsePositiveCount() );

	m_Manifest.SetEncryptionKey( m_bufDepotKey );
	m_Manifest.SetCreationTime( CRTime::RTime32TimeCur() );
	if ( !m_Manifest.BThreadedFinalizeManifest( k_nManifestVersion, NULL ) )
		return BFail( "ERROR! ThreadedFinalizeManifest failed for depot %u", m_uDepotID );
	return m_Manifest.BIsFinalized() || BFail( "ERROR! Failed to finalize manifest for depot %u", m_uDepotID );
}

bool CDepotBuild::BFillManifest()
{
	ZPROF_SCOPE( "CDepotBuild::BBuildManifest", ClientDLL );
	m_Manifest.SetDepotID( m_uDepotID );
	for ( const auto &entry : m_mapFileListing )
	{
		if ( !BAddToManifest( entry.elem ) )
			return false;
	}
	LogChangesToBaseline();
	if ( !m_bPreview )
		return true;

	// The summary is all that a preview leaves, so a preview without it has failed.
	const CUtlStringBuilder strPath( "%s\\%u_preview.manifest.txt", m_strOutputFolder.Get(), m_uDepotID );
	return m_Manifest.BWriteTextSummary( strPath ) || BFail( "ERROR! Failed write manifest file %s: %m", strPath.Get() );
}

bool CDepotBuild::BAddToManifest( const DepotBuildFile_t &file )
{
	const char *pchLocalPath = file.m_strFullLocalPath;
	// Entries of size 0 were never queued, so they go in without chunks, as does everything when
	// there is no finder.
	const bool bHasChunks = file.m_ulSize > 0 && m_pChunkFinder;
	CSHA shaContent;
	if ( bHasChunks )
		AssertAs( m_pChunkFinder->BGetFileSHA( pchLocalPath, &shaContent ),
			"m_pChunkFinder->BGetFileSHA( pDepotFile->m_strFullLocalPath.Get(), fileDigest )" );

	CManifestFileMapping *pMapping = m_Manifest.AddFile( file.m_strDepotPath, file.m_ulSize, file.m_unFlags, shaContent );
	if ( !pMapping )
		return BFail( "ERROR! Invalid or duplicate file name %s", file.m_strDepotPath.Get() );
	if ( !bHasChunks )
		return true;

	// GetFileChunks leaves no gaps, so the sum shows how much of the file is covered. A file
	// listed with 3000 bytes that had shrunk to 2000 when it was read gives 2000 and fails the
	// build; an unreadable one gives 0. A preview accepts the difference.
	uint64 cubChunks = 0;
	for ( const CManifestChunkData &chunk : m_pChunkFinder->GetFileChunks( pchLocalPath ) )
	{
		if ( !m_Manifest.AddChunk( pMapping, chunk.m_SHA, chunk.m_unCRC, chunk.m_ulOffset, chunk.m_unOriginalSize, 0 ) )
			return BFail( "ERROR! Chunks out of order for %s", pchLocalPath );
		cubChunks += chunk.m_unOriginalSize;
	}
	if ( m_bPreview || cubChunks == file.m_ulSize )
		return true;
	// Zero means that reading was not the problem, as when the size changed or the store lacks a
	// chunk; the message then ends with the path.
	const int nError = m_pChunkFinder->GetReadError( pchLocalPath );
	return BFail(
		"ERROR! Failed to find all chunks for %s%s%s", pchLocalPath, nError ? ": " : "", nError ? strerror( nError ) : "" );
}

void CDepotBuild::LogChangesToBaseline()
{
	Log( "Changes to baseline manifest:" );

	// Files are compared by the digests of their names. If decrypting fails, only the lines of removed files suffer.
	if ( m_BaselineManifest.BAreFilenamesEncrypted() )
	{
		m_BaselineManifest.SetEncryptionKey( m_bufDepotKey );
		(void)m_BaselineManifest.BDecryptFilenames();
	}

	uint32 cAdded = 0, cChanged = 0, cRemoved = 0;
	for ( const CManifestFileMapping *pFile : m_Manifest.GetFileMappings() )
	{
		const CManifestFileMapping *pOldFile = m_BaselineManifest.FindFileMappingByNameDigest( pFile->m_SHAName );
		// Only the content decides; a file whose flags alone differ is not listed.
		if ( pOldFile && pOldFile->m_SHAContent == pFile->m_SHAContent )
			continue;
		// Counting goes on past the limit, for the summary: 1500 added files give 1000 lines and
		// later the note "(1000/1500)".
		if ( ++( pOldFile ? cChanged : cAdded ) <= k_cChangesListedMax )
			Log( "%s: \"%s\" %lld kB %s", pOldFile ? "Changed" : "Added  ", pFile->GetName(),
				KilobytesRoundedUp( pFile->GetSize() ),
				pFile->GetFlags() ? CUtlStringBuilder( ",Flags: %u", pFile->GetFlags() ).Get() : "" );
	}
	for ( const CManifestFileMapping *pOldFile : m_BaselineManifest.GetFileMappings() )
	{
		// The count rises only if the lookup finds nothing, because && stops before the increment
		// otherwise.
		if ( !m_Manifest.FindFileMappingByNameDigest( pOldFile->m_SHAName ) && ++cRemoved <= k_cChangesListedMax )
			Log( "Removed: %s (%lld kB)", pOldFile->GetName(), KilobytesRoundedUp( pOldFile->GetSize() ) );
	}

	for ( auto [pchKind, cFiles] : { std::pair{ "added", cAdded }, { "changed", cChanged }, { "removed", cRemoved } } )
	{
		if ( cFiles > k_cChangesListedMax )
			Log( "... not all %s files listed above (%u/%u)", pchKind, k_cChangesListedMax, cFiles );
	}
	Log( "Summary: %u files added, %u files changed, %u files removed", cAdded, cChanged, cRemoved );
}

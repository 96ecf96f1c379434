// The plan, the patch state file, and passes over a chunk store. Downloads are in tests/clientdll/update.

#include "clientdll/content/asyncfileio.h"
#include "common/jobs/joblocal.h"
#include "common/settings/deployment.h"
#include "tests/clientdll/content/madedepot.h"
#include "tests/clientdll/content/reconstructrun.h"
#include "tests/support/matchers.h"

#include <filesystem>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace
{
// "zeros" and the start of "Bin/Game": one chunk at four positions.
const CSHA k_shaZeros = DigestOf( std::string( k_cubTestChunk, '\0' ) );
// A chunk of three bytes with a single position, the counterpart to the repeated block of zeros.
const CSHA k_shaABC = DigestOf( "abc" );
// The sum of the file sizes, with repeated chunks counted at each position. The file "empty" adds
// nothing.
constexpr uint64 k_cubDepot = 3500 + 53 + 3 + 3000;

template < class T >
std::string BytesOf( const T &value )
{
	return std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) );
}

// The header has 24 bytes: marker 4, state 4, manifest 8 and staging size 8. The defaults fit the
// depot of the fixture, so a test changes just the field it is about.
std::string PatchHeader( uint32 unMarker = 0x3B8A2F42, uint32 unState = 0, uint64 gidManifest = 7, uint64 cubStage = k_cubDepot )
{
	return BytesOf( unMarker ) + BytesOf( unState ) + BytesOf( gidManifest ) + BytesOf( cubStage );
}

// A record has 24 bytes, the digest and one word with the number of writes above the low eight
// bits and the source in them. Four writes from source 3 give 0x403.
std::string PatchRecord( const CSHA &sha, uint32 cWrites, uint32 nSource = 3 )
{
	return BytesOf( sha ) + BytesOf( cWrites << 8 | nSource );
}

// Passes everything on to a real handler, but refuses the writes to one file.
class CRefusingFileIO final : public IAsyncFileIOHandler
{
public:
	CRefusingFileIO( std::unique_ptr< IAsyncFileIOHandler > pReal, const char *pchRefused )
		: m_pReal( std::move( pReal ) ), m_pchRefused( pchRefused )
	{}

	bool BPostAsyncItem( CAsyncFileIOItem *pItem ) override
	{
		// A refused item never reaches the real handler, so it is neither pending nor completed
		// later. The caller learns of it only from the false returned here.
		return pItem->m_strFileName != m_pchRefused && m_pReal->BPostAsyncItem( pItem );
	}
	CAsyncFileIOItem *GetCompletedItem() override { return m_pReal->GetCompletedItem(); }
	int GetPendingItemCount() const override { return m_pReal->GetPendingItemCount(); }
	void FinishRequests() override { m_pReal->FinishRequests(); }
	bool BAllRequestsFinished() const override { return m_pReal->BAllRequestsFinished(); }
	void CloseCachedFile( const char *pchFileName ) override { m_pReal->CloseCachedFile( pchFileName ); }
	void SetLogFile( CLogFile * ) override {}
	void Validate( CValidator &, const char * ) override {}
	void WaitForPendingItems() override { m_pReal->WaitForPendingItems(); }
	bool BHasCompletedItem() override { return m_pReal->BHasCompletedItem(); }
	bool BClose() override { return m_pReal->BClose(); }

private:
	const std::unique_ptr< IAsyncFileIOHandler > m_pReal;
	// Not copied, so the string must outlive the handler. The tests pass literals.
	const char *const m_pchRefused;
};

// Puts the refusing handler around the one that the base class creates, so everything but the
// refused file goes through real file I/O.
class CRefusedReconstruct final : public CDepotReconstruct
{
public:
	using CDepotReconstruct::CDepotReconstruct;
	// Read when CreateFileIO is called, so it has to be set before the restore begins.
	const char *m_pchRefusedFile = "";

private:
	std::unique_ptr< IAsyncFileIOHandler > CreateFileIO() override
	{
		return std::make_unique< CRefusingFileIO >( CDepotReconstruct::CreateFileIO(), m_pchRefusedFile );
	}
};

// Holds a made depot, its decrypted manifest and a staging folder. Restore can be called several
// times in a test: each call makes a new plan, and only the files on disk carry progress from one
// to the next.
class Reconstruct : public testing::Test, public CWorld
{
protected:
	Reconstruct() { LoadManifest( m_depot.m_strManifest ); }

	void LoadManifest( const std::string &strPath )
	{
		// Loads without a signature check. The plan needs the names in clear, since it turns them
		// into paths.
		EXPECT_TRUE( m_manifest.BLoadFromFile( strPath.c_str(), NULL ) );
		m_manifest.SetEncryptionKey( BufferOver( k_strDepotKey ) );
		EXPECT_TRUE( m_manifest.BDecryptFilenames() );
	}

	// Replaces the depot by one with a single file.
	void MakeDepotOf( const std::string &strContents, uint32 cubChunk )
	{
		// The old output is removed first, so the new store and manifest take its place under the
		// same paths that m_depot already holds.
		fs::remove_all( m_depot.Path( "out" ) );
		WriteWholeFile( m_depot.Path( "single/file" ), strContents );
		RunDepotMaker( "make " + m_depot.Path( "single " ) + m_depot.Path( "out" ) +
			" depot=11 manifest-id=7 chunk-size=" + std::to_string( cubChunk ) );
		LoadManifest( m_depot.m_strManifest );
	}

	// Plans anew, resumes from the patch state if there is one, and restores. Returns "" or the error as "CODE: TEXT".
	std::string Restore( const std::string &strKey = k_strDepotKey, const char *pchRefusedFile = "" )
	{
		std::string strError;
		RunAsJob( [&] {
			CWholeDepotPlan plan( m_manifest, m_depot.Path( "out" ), m_strStaging );
			// The result is ignored because a first pass has no patch state yet, and one that is
			// refused just means starting from nothing.
			std::ignore = plan.m_ctx.BLoadPatchState();
			// Taken before the restore, so it counts only what the patch state brought along.
			// m_cubStaged, taken afterwards, has the total.
			m_cubResumed = plan.m_ctx.m_cbBytesStaged;
			EXPECT_TRUE( plan.m_ctx.BWritePatchState() );

			CRefusedReconstruct reconstruct( &m_job, &plan.m_ctx );
			reconstruct.m_pchRefusedFile = pchRefusedFile;
			reconstruct.SetKey( BufferOver( strKey ) );
			if ( const EAppUpdateError eError = reconstruct.RestoreFromChunkStores() )
				strError = std::to_string( eError ) + ": " + reconstruct.GetErrorText();
			m_cubStaged = plan.m_ctx.m_cbBytesStaged;
		} );
		// Memory that the pass has reserved must be given back whether it succeeded or failed.
		EXPECT_EQ( m_job.m_cubHeld, 0 );
		return strError;
	}

	// Loads these bytes as the patch state of a new plan. Returns the bytes that count as staged, or -1 if it is refused.
	int64 StagedAfterLoading( const std::string &strFile, const std::function< void( CDepotReconstructCtx & ) > &fnThen = {} )
	{
		WriteWholeFile( m_strPatchState, strFile );
		// Stays at -1 if the file is refused, which differs from 0 for a file with a good header
		// but no usable record.
		int64 cubStaged = -1;
		OnEngine( [&] {
			CWholeDepotPlan plan( m_manifest, m_depot.Path( "out" ), m_strStaging );
			if ( plan.m_ctx.BLoadPatchState() )
				cubStaged = plan.m_ctx.m_cbBytesStaged;
			// Runs even after a refusal, with the plan as loading left it.
			if ( fnThen )
				fnThen( plan.m_ctx );
		} );
		return cubStaged;
	}

	void ExpectWholeDepotStaged()
	{
		for ( const auto &[strName, strContents] : k_mapDepotFiles )
			EXPECT_TRUE( ReadWholeFile( m_strStaging + '/' + strName ) == strContents ) << strName;
	}

	static std::string Log() { return ReadWholeFile( BasePath( "logs/content_log.txt" ) ); }

	const CMadeDepot m_depot;
	CContentManifest m_manifest;
	std::string m_strStaging = HomePath( "staging" );
	// Built once from the first value of m_strStaging, so it must be declared after it. Changing
	// m_strStaging later does not change this path.
	const std::string m_strPatchState = m_strStaging + ".patch";
	CRestoringJobState m_job;
	uint64 m_cubResumed = 0;
	uint64 m_cubStaged = 0;
	CClient m_client = CClient::Global();
};
}  // namespace

TEST_F( Reconstruct, WritesEveryPositionAndRecordsEachChunkOnce )
{
	EXPECT_EQ( Restore(), "" );
	ExpectWholeDepotStaged();

	const std::string strFile = ReadWholeFile( m_strPatchState );
	// One header and six records, one for each different chunk, though the files have nine
	// positions.
	EXPECT_EQ( strFile.size(), 24u + 6 * 24 );
	// The marker is also given byte by byte, because PatchHeader alone would follow the byte order
	// of the machine.
	EXPECT_TRUE( strFile.starts_with( "\x42\x2F\x8A\x3B" ) && strFile.starts_with( PatchHeader() ) );
	EXPECT_THAT( strFile, HasSubstr( PatchRecord( k_shaZeros, 4 ) ) );

	// A resumed pass reads nothing.
	fs::resize_file( m_depot.m_strStore, 0 );
	EXPECT_EQ( Restore(), "" );
	EXPECT_EQ( m_cubResumed, k_cubDepot );
	EXPECT_THAT( Log(), testing::Not( HasSubstr( "Failed to read" ) ) );
}

TEST_F( Reconstruct, APatchStateThatIsCutKeepsItsWholeRecords )
{
	const std::string strFile = PatchHeader() + PatchRecord( k_shaABC, 1 ) + PatchRecord( k_shaZeros, 4 );
	// Below 24 bytes the header is incomplete and the file is refused. From 48 the first record
	// counts its 3 bytes, and at 72 the second adds four positions of 1000, which makes 4003.
	for ( size_t cub = 0; cub <= strFile.size(); cub++ )
		EXPECT_EQ( StagedAfterLoading( strFile.substr( 0, cub ) ), cub < 24 ? -1 : cub < 48 ? 0 : cub < 72 ? 3 : 4003 ) << cub;
}

TEST_F( Reconstruct, ADamagedPatchStateCountsOnlyWhatFitsThePlan )
{
	const std::string strABC = PatchRecord( k_shaABC, 1 ), strZeros = PatchRecord( k_shaZeros, 4 );
	// A bad header refuses the whole file. A bad record ends the reading but keeps the records
	// before it, which is why the good one for the zeros after it adds nothing. A repeated record
	// counts once, and an unknown source such as 200 does not matter.
	const struct
	{
		std::string m_strFile;
		int64 m_cubStaged;
		const char *m_pchLogged;
	} k_rgCases[] = {
		{ "short", -1, "header missing" },
		{ PatchHeader( 0x422F8A3B ) + strABC, -1, "wrong marker" },
		{ PatchHeader( 0x3B8A2F42, 1 ) + strABC, -1, "wrong download state" },
		{ PatchHeader( 0x3B8A2F42, 0, 8 ) + strABC, -1, "manifest mismatch" },
		{ PatchHeader( 0x3B8A2F42, 0, 7, k_cubDepot + 1 ) + strABC, -1, "staging mismatch" },
		{ PatchHeader() + strABC + PatchRecord( DigestOf( "other" ), 1 ) + strZeros, 3, "unknown SHA" },
		{ PatchHeader() + strABC + PatchRecord( k_shaZeros, 3 ) + strZeros, 3, "mismatching writes" },
		{ PatchHeader() + strZeros + strZeros + strABC, 4003, "" },
		{ PatchHeader() + PatchRecord( k_shaABC, 1, 200 ), 3, "" },
	};
	for ( const auto &test : k_rgCases )
	{
		EXPECT_EQ( StagedAfterLoading( test.m_strFile ), test.m_cubStaged ) << test.m_pchLogged;
		EXPECT_THAT( Log(), HasSubstr( m_strPatchState + ": " + test.m_pchLogged ) );
	}
}

TEST_F( Reconstruct, ARewrittenPatchStateFollowsTheCurrentPlan )
{
	// Both records name source 4, but this plan finds the chunks in a store. Loading therefore
	// counts them as retrieved from there, by their size in the store, and none as downloaded.
	const std::string strDownloaded = PatchHeader() + PatchRecord( k_shaABC, 1, 4 ) + PatchRecord( k_shaZeros, 4, 4 );
	StagedAfterLoading( strDownloaded, [&]( CDepotReconstructCtx &ctx ) {
		EXPECT_EQ( ctx.m_cbBytesDownloaded, 0u );
		EXPECT_EQ( ctx.m_cbBytesRetrievedFromStore,
			ctx.GetLocation( k_shaABC ).unCompressedSize + ctx.GetLocation( k_shaZeros ).unCompressedSize );
		EXPECT_TRUE( ctx.BWritePatchState() );
	} );
	// The source is now 3, and the zeros come first although they were loaded last: both follow
	// the plan and not the old file.
	EXPECT_EQ( ReadWholeFile( m_strPatchState ), PatchHeader() + PatchRecord( k_shaZeros, 4 ) + PatchRecord( k_shaABC, 1 ) );
}

TEST_F( Reconstruct, FindsStoresAcrossGapsAndDisks )
{
	const struct
	{
		std::vector< std::pair< const char *, int > > m_vecParts;
		int m_cFound;
	} k_rgCases[] = {
		{ { { ".", 0 }, { ".", 5 }, { ".", 40 } }, 2 },
		{ { { ".", 33 }, { ".", 34 } }, 2 },
		{ { { ".", 34 } }, 0 },
		{ { { ".", 1 }, { "Disk_1", 2 }, { "Disk_3", 3 } }, 2 },
		{ { { "Disk_1", 32 }, { "Disk_1", 33 }, { "Disk_2", 34 }, { "Disk_3", 35 } }, 4 },
	};
	for ( const auto &test : k_rgCases )
	{
		const CTempDir folder;
		for ( const auto &[pchDisk, nPart] : test.m_vecParts )
		{
			const std::string strPart = folder.Path( pchDisk ) + "/11_depotcache_" + std::to_string( nPart );
			// The data file can be empty because the stores are only counted here and no chunk is
			// read.
			WriteWholeFile( strPart + ".csd", "" );
			WriteWholeFile( strPart + ".csm", ReadWholeFile( m_depot.m_strIndex ) );
		}
		OnEngine( [&] {
			const CWholeDepotPlan plan( m_manifest, folder.Path(), m_strStaging );
			int cFound = 0;
			while ( plan.m_ctx.GetChunkStore( cFound ) )
				cFound++;
			EXPECT_EQ( cFound, test.m_cFound ) << "case " << &test - k_rgCases;
		} );
	}
}

TEST_F( Reconstruct, AChunkWithARefusedWriteIsNotRecorded )
{
	// The chunk's write to "Bin/Game" succeeds.
	EXPECT_EQ(
		Restore( k_strDepotKey, "zeros" ), "11: Failed updating depot 11 while posting write chunk to \"zeros\", offset 0" );
	// The block of zeros needs four writes and did not get them all. A record would make the next
	// pass skip it and leave "zeros" incomplete.
	EXPECT_THAT( ReadWholeFile( m_strPatchState ), testing::Not( HasSubstr( BytesOf( k_shaZeros ) ) ) );

	// The next pass finds no record of the chunk and writes it to all its positions again,
	// including the one that had succeeded.
	EXPECT_EQ( Restore(), "" );
	ExpectWholeDepotStaged();
}

TEST_F( Reconstruct, AChunkWith256FailedWritesIsNotRecorded )
{
	// One chunk of ten bytes at 256 positions. A count of failures kept in eight bits would wrap
	// to 0 here and look like success.
	MakeDepotOf( std::string( 256 * 10, 'x' ), 10 );
	// A folder in the place of the file makes the writes fail after they were accepted, unlike a
	// refusal on posting.
	fs::create_directories( m_strStaging + "/file" );
	EXPECT_EQ( Restore(), "11: Failed updating depot 11 while writing chunk to \"file\", offset 0 (Write Failed)" );
	EXPECT_EQ( m_cubStaged, 0u );
	EXPECT_EQ( ReadWholeFile( m_strPatchState ).size(), 24u );
}

TEST_F( Reconstruct, RefusesToStartWithoutKeyOrStagingFolder )
{
	// A key of 16 bytes is refused before anything is created on disk.
	EXPECT_EQ( Restore( k_strDepotKey.substr( 0, 16 ) ), "8: Failed updating depot 11 while start staging" );
	EXPECT_FALSE( fs::exists( m_strStaging ) );

	WriteWholeFile( m_strStaging, "a file in the folder's place" );
	EXPECT_EQ( Restore(), "11: Failed updating depot 11 while creating staging path: File exists" );

	m_strStaging = "relative";
	EXPECT_EQ( Restore(), "9: Failed updating depot 11 while getting staging path" );
}

TEST_F( Reconstruct, OnlyTheFallbackDepotTriesTheSecondKey )
{
	const std::string strOtherKey = RandomBytes( 32, 5 );
	OnEngine( [] {
		g_FallbackDepotKey.SetValue( Hex( k_strDepotKey ).c_str() );
		g_FallbackDepotID.SetValue( "12" );
	} );
	// A chunk that cannot be decrypted is no error for the pass. It is left out and stays
	// unstaged, as the zero in the next line shows.
	EXPECT_EQ( Restore( strOtherKey ), "" );
	EXPECT_EQ( m_cubStaged, 0u );
	// An empty file has no chunk that could fail, yet it is not created either while the pass has
	// staged nothing.
	EXPECT_FALSE( fs::exists( m_strStaging + "/empty" ) );
	EXPECT_THAT( Log(), HasSubstr( "(Unpack failed (c:" ) );

	// The second key is the same as before. Only the depot number now matches, and that alone
	// makes the pass succeed.
	OnEngine( [] { g_FallbackDepotID.SetValue( "11" ); } );
	EXPECT_EQ( Restore( strOtherKey ), "" );
	ExpectWholeDepotStaged();
}

TEST_F( Reconstruct, HostileIndexEntriesOnlyLeaveTheirChunksOut )
{
	// The records begin at 16 and have 36 bytes: digest, offset at 20, stored size at 32.
	std::string strIndex = ReadWholeFile( m_depot.m_strIndex );
	// The first record gets a stored size of 4 GB and the second an offset at the very end of the
	// 64-bit range, where adding a size would overflow.
	strIndex.replace( 16 + 32, 4, BytesOf( UINT32_MAX ) );
	strIndex.replace( 16 + 36 + 20, 8, BytesOf( UINT64_MAX ) );
	// Copies offset and sizes from the fourth record to the third. The bytes read are then valid
	// and decrypt well, so only comparing the digest shows that they belong to another chunk.
	strIndex.replace( 16 + 72 + 20, 16, strIndex.substr( 16 + 108 + 20, 16 ) );  // another chunk's bytes
	WriteWholeFile( m_depot.m_strIndex, strIndex );

	EXPECT_EQ( Restore(), "" );
	// Three of the six chunks are left out, and the other three are recorded as usual.
	EXPECT_EQ( ReadWholeFile( m_strPatchState ).size(), 24u + 3 * 24 );
	EXPECT_THAT( Log(), HasSubstr( "Downloading chunk because reading chunk from \"" + m_depot.m_strStore ) );
	EXPECT_THAT( Log(), HasSubstr( "(SHA mismatch) failed" ) );
}

TEST_F( Reconstruct, ContentThatPacksWellStaysWithinTheMemoryBound )
{
	constexpr uint32 k_cubChunk = 4 << 20;
	std::string strContents( 40 * k_cubChunk, '\0' );
	// A different first byte gives each chunk its own digest. Otherwise the plan would have a
	// single chunk to unpack and memory would not be put to the test.
	for ( size_t i = 0; i < 40; i++ )
		strContents[i * k_cubChunk] = char( i );
	MakeDepotOf( strContents, k_cubChunk );

	EXPECT_EQ( Restore(), "" );
	EXPECT_EQ( m_cubStaged, strContents.size() );
	// The chunks are tiny in the store but 4 MB each when unpacked, 160 MB together. A limit that
	// counted only packed sizes would let them all into memory at once.
	EXPECT_LE( m_job.m_cubPeak, CRestoringJobState::k_cubQuota + ( 32 << 20 ) + k_cubChunk );
}

TEST_F( Reconstruct, AJobDeletedInMidPassLeavesThePoolToTheOthers )
{
	// Random bytes give 50 different chunks, so there is enough work to be under way when the job
	// is deleted.
	const std::string strContents = RandomBytes( 50'000 );
	MakeDepotOf( strContents, 1000 );

	RunAsJob( [&] {
		CWholeDepotPlan plan( m_manifest, m_depot.Path( "out" ), m_strStaging );
		CDepotReconstruct survivor( &m_job, &plan.m_ctx );
		survivor.SetKey( BufferOver( k_strDepotKey ) );

		// The job to be deleted has its own state, plan and staging folder. What it shares with
		// the survivor is the pool and the store.
		CRestoringJobState stateOfDeleted;
		CWholeDepotPlan planOfDeleted( m_manifest, m_depot.Path( "out" ), HomePath( "deleted" ) );
		auto *pJob = new CFunctionJob( [&] {
			// Belongs to the job, so deleting the job must also end this object while its chunks
			// are still being worked on.
			CJobLocal< CDepotReconstruct > deleted( &stateOfDeleted, &planOfDeleted.m_ctx );
			deleted->SetKey( BufferOver( k_strDepotKey ) );

			// Nothing here dispatches, so these chunks stay in the pool.
			for ( const CManifestChunkData &chunk : m_manifest.GetFileMappings()[0]->m_vecChunks )
				deleted->OnDepotChunkDataReceived(
					k_EResultOK, AdoptRef( new CChunkResponseData( k_unDepot, chunk.m_SHA ) ), "" );
			// Yields so that StartJob returns here with the work unfinished.
			GJobCur().BYieldingSleepOneFrame();
		} );
		pJob->StartJob();
		CJob::DeleteJob( pJob );

		// Would hang or fail if the deleted job's chunks still occupied the pool or their results
		// came to the wrong owner.
		EXPECT_EQ( survivor.RestoreFromChunkStores(), k_EAppUpdateErrorNoError );
	} );
	EXPECT_TRUE( ReadWholeFile( m_strStaging + "/file" ) == strContents );
}

/*
 * Applies arbitrary bytes as a saved patch state to a plan for one fixed manifest, then compares
 * the plan's byte counters with its chunk records. The sample is the state file of a plan on which
 * all chunks were marked as written. The manifest and the client are made once and shared by all
 * runs, while the plan is new for each input.
 */
#include "tests/clientdll/content/reconstructrun.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/files.h"

static constexpr uint32 k_cubChunk = 100;
static constexpr int k_cDistinctChunks = 4;

static CSHA DigestNumber( int iChunk )
{
	CSHA sha;
	// Only this byte tells the digests apart, so numbers must stay below 256 to be distinct.
	sha.m_rgubDigest[0] = iChunk;
	return sha;
}

// Two files of six chunks each, so every distinct chunk has several positions.
static const CContentManifest &Manifest()
{
	static CContentManifest s_manifest;
	if ( s_manifest.BIsFinalized() )
		return s_manifest;

	for ( const char *pchName : { "a", "b" } )
	{
		CManifestFileMapping *pFile = s_manifest.AddFile( pchName, 6 * k_cubChunk, 0, CSHA() );
		for ( int i = 0; i < 6; i++ )
		{
			// The remainder gives 0 1 2 3 0 1 in each file. Over both files, chunks 0 and 1 thus
			// have four positions, and chunks 2 and 3 have two.
			if ( !s_manifest.AddChunk( pFile, DigestNumber( i % k_cDistinctChunks ), 0, i * k_cubChunk, k_cubChunk, 1 ) )
				abort();
		}
	}
	if ( !s_manifest.BFinalizeManifest( k_nManifestVersion, NULL ) )
		abort();
	return s_manifest;
}

// A plan belongs to a user's download.
static void EnsureUser()
{
	CWorld::Shared();
	static CClient s_client = CClient::Local();
}

static std::vector< std::string > Samples()
{
	EnsureUser();
	const CTempDir folder;
	CWholeDepotPlan plan( Manifest(), "", folder.Path( "staging" ) );
	if ( !plan.m_ctx.BWritePatchState() )
		abort();
	for ( int i = 0; i < k_cDistinctChunks; i++ )
	{
		const CSHA sha = DigestNumber( i );
		plan.m_ctx.MarkChunkWritten( &sha, NULL );
	}
	return { ReadWholeFile( folder.Path( "staging.patch" ) ) };
}

// Whatever the file says, the counters must agree with the chunks that are marked as finished.
static bool BReadPatchState( const uint8 *pubData, uint32 cubData )
{
	EnsureUser();
	CWholeDepotPlan plan( Manifest(), "", "" );
	CUtlBuffer bufFile;
	bufFile.Put( pubData, cubData );
	const bool bLoaded = plan.m_ctx.BApplyPatchState( bufFile );

	uint64 cFinished = 0, cubFinished = 0;
	for ( int i = 0; i < k_cDistinctChunks; i++ )
	{
		const CDepotReconstructCtx::CLocationInfo &info = plan.m_ctx.GetLocation( DigestNumber( i ) );
		cFinished += info.bWriteFinished;
		// A chunk with four writes adds 400 bytes here but only 1 to cFinished.
		cubFinished += info.bWriteFinished ? info.nNumWrites * k_cubChunk : 0;
	}
	// Each chunk was added with 1 as its last size, so the bytes downloaded equal the number of
	// finished chunks. A file that is refused must leave no chunk finished.
	if ( plan.m_ctx.m_cbBytesStaged != cubFinished || plan.m_ctx.m_cbBytesDownloaded != cFinished ||
		( !bLoaded && cFinished > 0 ) )
		abort();
	return bLoaded;
}

static CFuzzEntry s_entry( "patchstate", Samples, BReadPatchState );

#pragma once

// Carries out the plan of one depot (depotreconstructctx.h). Each distinct chunk is fetched once, checked against its
// digest, and written from one buffer to all its positions in the staging folder. Installed files are only read.
//
//	installed file ─┐
//	chunk store ────┼─ decrypt pool: decrypt, unzip, SHA-1 ─ file IO thread: write ─ record in the patch state
//	download ───────┘
//
// The update job makes one object for each depot, and runs a pass on its own stack:
//
//	m_pCurrentReconstructor = std::make_unique< CDepotReconstruct >( this, pCtx );
//	m_pCurrentReconstructor->SetKey( bufDepotKey );
//	if ( EAppUpdateError eError = m_pCurrentReconstructor->UpdateDepot() )
//		Cancel( eError, m_pCurrentReconstructor->GetErrorText() );
//
//  - A pass pauses the job. It returns its first error, and leaves no work behind. A pass that the job cancels returns
//    no error.
//  - A bad local chunk is downloaded instead. A bad downloaded chunk is fetched from another source; it is an error if
//    there is none.
//  - The object may be destroyed in the middle of a pass, with the job. Destroy it before its context.
//  - Memory is bounded by the job's IO cache: while that is full, no read or download starts.
//
// Main-loop thread only.

#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/depotreconstructctx.h"
#include "clientdll/content/iappupdatedepotsjob.h"
#include "common/jobs/jobcondition.h"

class CWorkThreadPool;

class CDepotReconstruct : public IDepotDownloadCallbackHandler
{
public:
	CDepotReconstruct( IAppUpdateDepotsJob *pAppUpdateJob, CDepotReconstructCtx *pCtx );

	// Withdraws the downloads, and blocks until the threads have let go of its chunks. It does not call the job.
	virtual ~CDepotReconstruct();

	// The depot's key. Set it before the pass.
	void SetKey( const CUtlBuffer &bufKey );

	// Stages all files of the plan.
	[[nodiscard]] EAppUpdateError UpdateDepot();

	// Stages only what the context's chunk stores hold, reading each from front to back. Missing and bad chunks are no
	// error: compare the context's counters. A further pass over the same context can then stage the rest.
	[[nodiscard]] EAppUpdateError RestoreFromChunkStores();

	// Appends the plan's downloads to the chunk store with this data file, as they arrive. It needs no key, checks no
	// chunk and stages nothing. The job must be preloading.
	[[nodiscard]] EAppUpdateError PreloadDepotToChunkStore( const char *pchDataFile );

	// "Failed updating depot 10 while ..."; empty without an error.
	const char *GetErrorText() const { return m_strError; }

	void Validate( CValidator &validator, const char *pchName );

	void OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char *pchSourceHost ) override;
	uint32 GetFreeChunkBufferSize() override;

protected:
	virtual std::unique_ptr< IAsyncFileIOHandler > CreateFileIO();

private:
	using ESourceLocation = DepotReconstructHelpers::ESourceLocation;
	using CLocationInfo = CDepotReconstructCtx::CLocationInfo;
	class CChunkRead;
	class CChunkWrite;
	class CWorkItemDepotDecrypt;
	struct ChunkWriteCtx_t;

	// depotreconstruct.cpp: the steps of a pass.
	void SetError( EAppUpdateError eError, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );
	bool BShouldStop() const;
	bool BInitStaging();
	void RequestDownloads( const char *pchStep );
	void ProcessFile( const CManifestFileMapping &file );
	bool BLocalReadsAheadOfDownload() const;
	bool BHasResults() const;
	void ProcessIO();
	bool BTimedOut() const;
	void FinishStaging();
	[[nodiscard]] bool BCloseStagedFiles();
	void CreateIfEmpty( const CManifestFileMapping &file );

	// depotreconstruct.chunks.cpp: the road of one chunk.
	void PostLocalRead( const CSHA &sha, CLocationInfo &info );
	void PostReadFromFile( const CSHA &sha, const CManifestFileMapping *pFile );
	void PostReadFromChunkStore( const CChunkDataStore &store, const CSHA &sha, const ChunkIndexEntry_t &entry );
	void PostRead( CChunkResponseData *pChunk, const char *pchFile, uint64 ulOffset );
	void CountPackedChunk( const CChunkResponseData &chunk );
	void UncountPackedChunk( const CChunkResponseData &chunk );
	bool BTakeCompletedFileIO();
	void ChunkReadComplete( const CChunkRead &read );
	void ChunkReadUnpacked( CChunkResponseData *pChunk, const char *pchSource, const char *pchFailure );
	void OnBadChunk( const CSHA &sha, const char *pchFailedStep );
	void PostWrites( CChunkResponseData *pChunk, const CLocationInfo &info );
	void ChunkWriteComplete( const CChunkWrite &write );
	void ReleaseWriteCtx( ChunkWriteCtx_t &writeCtx );

	// depotreconstruct.decrypt.cpp: the pool.
	void AttachToDecryptPool();
	void DetachFromDecryptPool();
	void QueueDecryption( CChunkResponseData *pChunk, const char *pchSource );
	static bool BHasDecryptedChunks();
	static void DispatchDecryptedChunks();
	static void PublishPoolStats();

	// depotreconstruct.stores.cpp: preload and restore.
	void RestoreFromChunkStore( const CChunkDataStore &store );
	void PreloadChunk( CChunkResponseData *pChunk );
	void RetirePreloadWrites();

	// All reconstructions of the process share one pool. It exists while one of them does.
	static inline CWorkThreadPool *s_pPoolDepot = NULL;
	static inline int s_nRefs = 0;

	IAppUpdateDepotsJob *m_pAppUpdateJob;  // NULL during the destructor
	CDepotReconstructCtx *const m_pCtx;
	CChunkDataStore m_PreloadChunkStore;
	std::unique_ptr< IAsyncFileIOHandler > m_pFileIO;  // only while a pass stages
	CUtlBuffer m_key;
	CUtlBuffer m_keyFallback;  // empty for all depots but "@FallbackDepotID"

	EAppUpdateError m_eError = k_EAppUpdateErrorNoError;
	CUtlString m_strError;
	CSTime m_stLastProgress;

	int m_nOutstandingWorkItems = 0;
	uint64 m_cubToUnpack = 0;  // the original sizes of the chunks that are being read or decrypted
	CJobCondition m_conditionHasResults;
};

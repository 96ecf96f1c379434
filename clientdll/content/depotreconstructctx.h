#pragma once

// The plan for rebuilding the files of one depot: which files are written, where each distinct chunk comes from, and how
// much of that is done. The update job fills it, and a CDepotReconstruct (depotreconstruct.h) carries it out.
//
//	CDepotReconstructCtx ctx( downloadMgr, app, pTargetManifest );
//	ctx.BInitChunkStoresAndPaths( pchDepotCacheFolder );
//	ctx.AddChangedFile( pFile );                       // for every file that is to be written
//	ctx.AddSHASourceInfo( &chunk.m_SHA, eDownload, ... // then for every chunk of those, file by file
//	ctx.BLoadPatchState();                             // these two only to resume an interrupted update
//	ctx.BYieldingConfirmPatchState();
//	ctx.DeletePatchState();
//	ctx.BWritePatchState();
//	... one pass of a CDepotReconstruct ...
//	ctx.CloseChunkStores();
//
// The patch state file (docs/formats.md) lists the chunks that have been written to all their positions. A record is
// appended as each chunk finishes, so an update that is killed loses only the chunks that were in flight.
//
// Main-loop thread only.

#include "clientdll/content/download/csinterface.h"
#include "core1/filestream.h"

class CChunkDataStore;
class CManifestFileMapping;
class CTavokClientApp;
class CUtlBuffer;
class IAsyncFileIOHandler;
struct ChunkIndexEntry_t;

namespace DepotReconstructHelpers
{
// The patch state file stores these numbers.
enum ESourceLocation : uint8
{
	eFile = 2,        // a file of the installed build
	eChunkStore = 3,  // a preload or a backup
	eDownload = 4,
};
}  // namespace DepotReconstructHelpers

struct ChangedFile_t
{
	const CManifestFileMapping *pFile = NULL;  // of the target manifest
	uint64 unBytesWritten = 0;
};

class CDepotReconstructCtx
{
public:
	using ESourceLocation = DepotReconstructHelpers::ESourceLocation;

	// A target file that holds a chunk, and at how many positions.
	struct LocationEntry_t
	{
		ChangedFile_t *pFileMapping;
		uint32 unNumWrites;
	};

	// One distinct chunk.
	struct CLocationInfo
	{
		bool BAwaitsLocalRead() const
		{
			return eSourceLocation != DepotReconstructHelpers::eDownload && !bPreviouslyRequested && !bWriteFinished;
		}
		void Validate( CValidator &validator, const char *pchName ) { listLocations.Validate( validator, pchName ); }

		const CManifestFileMapping *pFileSource = NULL;  // for eFile: the installed file that holds the chunk
		ESourceLocation eSourceLocation = DepotReconstructHelpers::eDownload;
		bool bPreviouslyRequested = false;  // its read or download has been started
		bool bWriteFinished = false;        // it has been written to every position
		uint32 nNumWrites = 0;              // the positions in all target files
		uint32 unOriginalSize = 0;
		uint32 unCompressedSize = 0;
		CUtlVector< LocationEntry_t > listLocations;
	};

	// All three must outlive the context.
	CDepotReconstructCtx( CDepotDownloadMgr &downloads, const CTavokClientApp &app, const CContentManifest *pTargetManifest );
	~CDepotReconstructCtx();

	DepotId_t GetDepotID() const;

	// Planning.

	// Opens the depot's chunk stores in the folder and in its subfolders "Disk_1", "Disk_2" and so on, and takes the
	// paths from the app. A store that cannot be opened is left out. Always returns true.
	bool BInitChunkStoresAndPaths( const char *pchFolder );

	// Returns the first store that has the chunk, or NULL. pEntry may be NULL.
	CChunkDataStore *FindChunkInStores( const CSHA *pSHA, ChunkIndexEntry_t *pEntry = NULL ) const;

	// Add all files before the first chunk.
	void AddChangedFile( const CManifestFileMapping *pFile );

	// Records one position of a chunk in pTargetFile, an element of m_vecChangedFiles. Add all positions in one file before the
	// positions in the next file, and add their sizes to m_cbBytesToStage yourself. If a chunk has several positions, the sizes
	// and pFileSource of the first call are used. Returns false, and changes nothing, if the chunk is planned from another
	// source or with another original size.
	[[nodiscard]] bool AddSHASourceInfo( const CSHA *pSHA, ESourceLocation eLocation, uint32 unOriginalSize,
		uint32 unCompressedSize, ChangedFile_t *pTargetFile, const CManifestFileMapping *pFileSource );

	// The patch state file (depotreconstructctx.patchstate.cpp).

	// Marks the chunks that the file lists as finished, up to the first record that does not fit the plan. Returns
	// false, and changes nothing, if the file is missing or belongs to another plan. Call it once, after planning.
	[[nodiscard]] bool BLoadPatchState();
	[[nodiscard]] bool BApplyPatchState( CUtlBuffer &bufFile );  // like BLoadPatchState, but gets the contents of the file
	void DeletePatchState();

	// Call it from a job after a successful load. If a half-written staged file has been deleted or cut since, this
	// forgets what was loaded and returns false.
	[[nodiscard]] bool BYieldingConfirmPatchState();

	// Writes the file anew, and keeps it open for the chunks that finish from now on.
	[[nodiscard]] bool BWritePatchState();

	// After the last pass. Also closes the patch state file.
	void CloseChunkStores();

	void Validate( CValidator &validator, const char *pchName );

	// For CDepotReconstruct.

	CChunkDataStore *GetChunkStore( int iStore ) const;         // NULL beyond the last
	CLocationInfo *FindLocation( const CSHA *pSHA );            // NULL for a chunk that is not planned
	const CLocationInfo &GetLocation( const CSHA &sha ) const;  // the chunk must be planned

	// Switches a chunk whose local copy has turned out to be bad to the download.
	void MarkChunkForDownload( const CSHA *pSHA );

	// For a downloaded chunk that has turned out to be bad. Returns false if this should end the update, because the source
	// has done it before (CDepotDownloadMgr::BDropSource).
	[[nodiscard]] bool BDownloadAgain( const CSHA &sha, const char *pchSourceHost );

	// Asks the download manager for the chunks that it has not been asked for yet. This may pause the job.
	[[nodiscard]] bool BRequestDownloads( IDepotDownloadCallbackHandler *pHandler );
	void UnregisterDownloadHandler( IDepotDownloadCallbackHandler *pHandler );

	// Adds the chunk's planned size to the counter of its source. So each counter ends exactly at its total, even if a
	// store or a server has packed the chunk differently.
	void CountChunkRetrieved( const CLocationInfo &info );

	// Also tells pFileIO, which may be NULL, to close the files that are complete now.
	void MarkChunkWritten( const CSHA *pSHA, IAsyncFileIOHandler *pFileIO );

	const CContentManifest *const m_pTargetManifest;
	CUtlVector< ChangedFile_t > m_vecChangedFiles;
	CUtlString m_InstallPath;
	CUtlString m_StagingPath;
	CUtlString m_strPatchStateFile;

	// The plan, and how much of it is done. Downloads and stores count packed bytes. Staging counts every position.
	uint64 m_cbBytesToDownload = 0;
	uint64 m_cbBytesToRetrieveFromStore = 0;
	uint64 m_cbBytesToRetrieveFromFiles = 0;
	uint64 m_cbBytesToStage = 0;
	uint64 m_cbBytesDownloaded = 0;
	uint64 m_cbBytesRetrievedFromStore = 0;
	uint64 m_cbBytesRetrievedFromFiles = 0;
	uint64 m_cbBytesStaged = 0;

private:
	uint32 AddChunkStoresInFolder( const char *pchFolder, uint32 unHighestSoFar );
	void PlanDownload( int iChunk );
	bool BSendRequestBatch( IDepotDownloadCallbackHandler *pHandler );
	const char *ApplyPatchStateRecords( CUtlBuffer &bufFile );
	bool BStagedFileReachesFinishedChunks( const CManifestFileMapping &file ) const;
	void ForgetFinishedChunks();
	[[nodiscard]] bool BAppendToPatchState( const CSHA &sha, const CLocationInfo &info );

	CDepotDownloadMgr &m_downloads;
	const CTavokClientApp &m_app;
	CUtlVector< std::unique_ptr< CChunkDataStore > > m_vecChunkStores;
	CFileWriter m_PatchStateFile;

	CUtlHashMap< CSHA, CLocationInfo > m_mapSHALocations;  // nothing is removed, so indices are in the order of planning
	CUtlVector< int > m_vecChunksToRequest;                // indices into that map
	CUtlVector< ChunkRequest_t > m_vecRequestBatch;        // a member, because the job may be deleted during the request
};

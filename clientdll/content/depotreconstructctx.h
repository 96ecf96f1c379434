#pragma once

// The plan for one depot of an update: the files to write, and where each of their chunks comes from.

#include "core1/checksum_sha1.h"
#include "core1/utlstring.h"
#include "core1/utlvector.h"

class CChunkDataStore;
class CContentManifest;
class CDepotDownloadMgr;
class CManifestFileMapping;
class CTavokClientApp;
struct ChunkIndexEntry_t;

namespace DepotReconstructHelpers
{
// The patch state file stores these values.
enum ESourceLocation : uint8
{
	eFile = 2,  // a file of the installed build
	eChunkStore = 3,
	eDownload = 4,
};
}  // namespace DepotReconstructHelpers

struct ChangedFile_t
{
	const CManifestFileMapping *pFile = NULL;
	uint64 unBytesWritten = 0;
};

class CDepotReconstructCtx
{
public:
	// All three must outlive the context.
	CDepotReconstructCtx( CDepotDownloadMgr &downloads, const CTavokClientApp &app, const CContentManifest *pTargetManifest );
	~CDepotReconstructCtx();

	// Planning, in this order. Add all files before the first chunk: the plan points into m_vecChangedFiles.
	[[nodiscard]] bool BInitChunkStoresAndPaths( const char *pchChunkStoreFolder );
	void AddChangedFile( const CManifestFileMapping *pFile );
	CChunkDataStore *FindChunkInStores( const CSHA *pSHA, ChunkIndexEntry_t *pEntry = NULL ) const;
	[[nodiscard]] bool AddSHASourceInfo( const CSHA *pSHA, DepotReconstructHelpers::ESourceLocation eLocation,
		uint32 unOriginalSize, uint32 unCompressedSize, ChangedFile_t *pTargetFile, const CManifestFileMapping *pFileSource );

	// The patch state file lists the chunks that are staged, so that an interrupted update can resume.
	[[nodiscard]] bool BLoadPatchState();
	void DeletePatchState();
	[[nodiscard]] bool BWritePatchState();

	// After the last pass. Also closes the patch state file.
	void CloseChunkStores();

	void Validate( CValidator &validator, const char *pchName );

	const CContentManifest *const m_pTargetManifest;
	CUtlVector< ChangedFile_t > m_vecChangedFiles;

	uint64 m_cbBytesToDownload = 0;
	uint64 m_cbBytesToRetrieveFromStore = 0;
	uint64 m_cbBytesToRetrieveFromFiles = 0;
	uint64 m_cbBytesToStage = 0;  // the planner sets this
	uint64 m_cbBytesDownloaded = 0;
	uint64 m_cbBytesRetrievedFromFiles = 0;
	uint64 m_cbBytesRetrievedFromStore = 0;
	uint64 m_cbBytesStaged = 0;
};

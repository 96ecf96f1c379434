#pragma once

// Turns the difference between the installed build and the target build into one CDepotReconstructCtx for each target
// depot: which files must be written, and whether each of their chunks comes from a chunk store, from an installed file or
// from the download. It also prepares the staging folder, and takes over what an interrupted update has left there.

#include "clientdll/apps/update/updatecontext.h"
#include "core1/utlhashmap.h"

#include <atomic>
#include <memory>

class CDepotDownloadMgr;
class CDepotReconstructCtx;
class CFileValidator;
class CInstallFolder;
class CTavokClientApp;

// Sums over all depots. Downloads and stores count compressed bytes, the others original bytes.
struct UpdateTotals_t
{
	uint64 m_cbToDownload = 0;
	uint64 m_cbDownloaded = 0;
	uint64 m_cbToRetrieveFromStore = 0;
	uint64 m_cbRetrievedFromStore = 0;
	uint64 m_cbToRetrieveFromFiles = 0;
	uint64 m_cbRetrievedFromFiles = 0;
	uint64 m_cbToStage = 0;
	uint64 m_cbStaged = 0;
};

class CUpdatePlan
{
public:
	using DepotMap_t = CUtlMap< DepotId_t, std::unique_ptr< CDepotReconstructCtx > >;

	CUpdatePlan( const UpdateContext_t &context, const CFileValidator &validator );
	~CUpdatePlan();

	// Plans every depot, inside the running job. If it is resuming, chunks that the patch state files list count as staged;
	// otherwise the staging folder must be empty. Returns early, and without a failure, if the job is cancelled.
	[[nodiscard]] UpdateFailure_t YieldingBuild(
		CDepotDownloadMgr &downloads, const CTavokClientApp &app, const char *pchChunkStoreFolder );

	// Deletes the depots' contexts. They point into the manifests, so call this before the collections are shut down.
	void Clear();

	const DepotMap_t &GetDepots() const { return m_mapReconstructCtx; }
	UpdateTotals_t GetTotals() const;

	uint64 GetPreallocatingBytesTotal() const { return m_unPreallocatingBytesTotal; }
	uint64 GetPreallocatingBytesProcessed() const { return m_unPreallocatingBytesProcessed; }

	// These write to the content log: the byte counts; the installed files that will be replaced or deleted.
	void LogTotals( AppId_t nAppID ) const;
	void LogChangesForRunningApp() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	void YieldingPrepareDepot( CDepotReconstructCtx &ctx, const char *pchChunkStoreFolder );
	void YieldingBuildChangedFileList( CDepotReconstructCtx &ctx );
	bool BMustWriteFile( const CManifestFileMapping *pNewFile );
	void YieldingBuildInstalledChunkMap( DepotId_t unDepotID );
	void YieldingPlanChunkSources( CDepotReconstructCtx &ctx );
	void YieldingPrepareStaging( CDepotReconstructCtx &ctx );
	void PreallocateFiles( const CDepotReconstructCtx *pCtx );  // on a work thread
	bool BShouldStop() const { return m_failure || m_context.m_job.BIsCancelled(); }

	const UpdateContext_t &m_context;
	const CFileValidator &m_validator;
	DepotMap_t m_mapReconstructCtx;

	uint64 m_unPreallocatingBytesTotal = 0;
	std::atomic< uint64 > m_unPreallocatingBytesProcessed = 0;

	// These serve only while the plan is built. They are members because the job may be deleted at any yield.
	UpdateFailure_t m_failure;
	std::unique_ptr< CInstallFolder > m_pInstallFolder;
	CUtlHashMap< CSHA, const CManifestFileMapping * > m_mapInstalledChunks;  // of one depot: the file that holds a chunk
};

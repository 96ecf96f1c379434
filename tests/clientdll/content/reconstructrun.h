#pragma once

// Drives a reconstruction without an update job, for tests and benchmarks that choose its plan themselves.

#include "clientdll/apps/clientapp.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/depotreconstruct.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/jobs/job.h"
#include "tests/fixture/world.h"

#include <future>

// A context that plans every file of a manifest: from the folder's chunk stores, or else as a download. There must be a user.
class CWholeDepotPlan
{
public:
	CWholeDepotPlan( const CContentManifest &manifest, const std::string &strStoreFolder, const std::string &strStagingFolder )
		: m_ctx( GTavokEngine().FindFirstClientUser()->GetDownloadManager(), m_app, &manifest )
	{
		if ( !strStoreFolder.empty() )
			m_ctx.BInitChunkStoresAndPaths( strStoreFolder.c_str() );
		m_ctx.m_StagingPath = strStagingFolder.c_str();
		m_ctx.m_strPatchStateFile = ( strStagingFolder + ".patch" ).c_str();

		for ( const CManifestFileMapping *pFile : manifest.GetFileMappings() )
			m_ctx.AddChangedFile( pFile );
		for ( ChangedFile_t &file : m_ctx.m_vecChangedFiles )
		{
			for ( const CManifestChunkData &chunk : file.pFile->m_vecChunks )
				Plan( chunk, file );
		}
	}

private:
	void Plan( const CManifestChunkData &chunk, ChangedFile_t &file )
	{
		using namespace DepotReconstructHelpers;
		const ESourceLocation eLocation = m_ctx.FindChunkInStores( &chunk.m_SHA ) ? eChunkStore : eDownload;
		m_ctx.m_cbBytesToStage += chunk.m_unOriginalSize;
		if ( !m_ctx.AddSHASourceInfo( &chunk.m_SHA, eLocation, chunk.m_unOriginalSize, chunk.m_unCompressedSize, &file, NULL ) )
			abort();
	}

	const CTavokClientApp m_app{ 10 };

public:
	CDepotReconstructCtx m_ctx;
};

// The update job's part: a restore with an IO cache of 64 MiB.
class CRestoringJobState final : public IAppUpdateDepotsJob
{
public:
	static constexpr uint32 k_cubQuota = 64 << 20;

	bool BIsCancelled() const override { return false; }
	bool BIsPausing() const override { return false; }
	bool BIsPreloading() const override { return false; }
	bool BIsRestoring() const override { return true; }
	void AddIOCacheBytes( uint32 uBytes ) override { m_cubPeak = std::max( m_cubPeak, m_cubHeld += uBytes ); }
	void RemoveIOCacheBytes( uint32 uBytes ) override { m_cubHeld -= uBytes; }
	uint32 GetFreeIOCacheBytes() override { return m_cubHeld < k_cubQuota ? k_cubQuota - m_cubHeld : 0; }

	int64 m_cubHeld = 0;
	int64 m_cubPeak = 0;
};

class CFunctionJob final : public CJob
{
public:
	explicit CFunctionJob( std::function< void() > fn )
		: CJob( GTavokEngine().GetJobMgr(), "CFunctionJob" ), m_fn( std::move( fn ) )
	{}

	std::promise< void > m_promiseReturned;

private:
	bool BYieldingRunJob( void * ) override
	{
		m_fn();
		m_promiseReturned.set_value();
		return true;
	}

	const std::function< void() > m_fn;
};

// Runs the function as a job of this process's engine, and waits for its end.
inline void RunAsJob( const std::function< void() > &fn )
{
	std::future< void > futureReturned;
	OnEngine( [&] {
		auto *pJob = new CFunctionJob( fn );
		futureReturned = pJob->m_promiseReturned.get_future();
		pJob->StartJobDelayed();
	} );
	futureReturned.get();
}

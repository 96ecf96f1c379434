#pragma once

// The job of one download connection. It fetches queued manifests first, and otherwise sweeps over the requested chunks
// and sends requests for those that the manager lets it claim.
//
// In its first sweep a job gets only the chunks that its source ranks higher than all other connections do. So clients
// ask the same server for the same chunk, which keeps the servers' caches small. Each further sweep accepts one more
// better-ranked connection, and in this way a fast source takes over what a slow one has not begun.

#include "clientdll/content/download/csinterface.h"
#include "clientdll/user/base/clientjob.h"
#include "common/jobs/jobevent.h"
#include "core1/utlqueue.h"

#include <optional>

class CCSRequestProcessorJob final : public CClientJob
{
public:
	CCSRequestProcessorJob( CDepotDownloadMgr &manager, std::unique_ptr< IDepotDownloadInterface > pTransport );

	const IDepotDownloadInterface &GetTransport() const { return *m_pDownloadInterface; }

	// The manager calls one of these for each chunk that the job has claimed. A withdrawal is no failure of the source.
	void OnChunkRequestComplete( EResult eResult );
	void OnChunkRequestWithdrawn();

	// The source must not be used any more. The job ends after its current step, and other jobs get the items that it has not
	// received.
	void OnSourceDropped()
	{
		m_bSourceDropped = true;
		Wake();
	}

	// A job with nothing to do looks for work once a frame. Wake makes it look at once.
	void Wake() { m_eventWork.Signal(); }

	// Whether the job stopped in the middle of a sweep, because of a limit that a delivery may lift.
	bool BIsHeldBack() const { return m_iNextChunk < m_vecChunksToDownload.Count(); }

	void PrintStatus() const;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	~CCSRequestProcessorJob() override;

	bool BYieldingRunClientJob() override;
	std::optional< EResult > GetReasonToEnd() const;

	bool BYieldingFetchManifest();
	void FailManifest( EResult eResult );

	bool BYieldingFetchChunks();
	void PrepareSweep();
	bool BFillBatch();
	void FailBatch( EResult eResult );
	uint32 GetMaxRequestsOutstanding() const;

	CDepotDownloadMgr &m_manager;
	std::unique_ptr< IDepotDownloadInterface > m_pDownloadInterface;
	CJobEvent m_eventWork;
	CSTime m_timeLastActivity;
	bool m_bSourceDropped = false;

	struct FailedManifest_t
	{
		EResult m_eResult = k_EResultFail;
		CSTime m_time;
	};

	std::optional< ManifestRequestKey_t > m_manifestTaken;  // while the job owes the manager its result
	CUtlMap< ManifestRequestKey_t, FailedManifest_t > m_mapFailedManifests;

	// The sweep. Both vectors hold the manager's chunk indices, of the generation m_nChunkGeneration.
	uint32 m_nChunkGeneration = 0;
	CUtlVector< int > m_vecChunksToDownload;
	int m_iNextChunk = 0;
	CUtlVector< int > m_vecDeferredChunks;  // for the next sweep
	int m_nAllowedPlace = 1;

	// The batch: chunks of one depot that are claimed, but not yet with the transport.
	CUtlVector< CSHA > m_vecSHAChunksForRequest;
	DepotId_t m_unBatchDepotID = 0;

	// One time for each claimed chunk without a result, oldest first. A result ends the oldest, whichever chunk it is for.
	CUtlQueue< CSTime > m_queueChunkRequestTimes;
	CDecayingAverage m_avgRequestLatency;  // in microseconds, from claim to result
	uint32 m_cSucceededRequests = 0;
	uint32 m_cFailedRequests = 0;
};

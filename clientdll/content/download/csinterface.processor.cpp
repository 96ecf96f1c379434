#include "clientdll/content/download/csinterface.processor.h"

#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/content/download/csinterface.transport.h"
#include "clientdll/user/user.h"
#include "common/log/debugstats.h"
#include "common/log/enum_names.h"
#include "core1/convar.h"
#include "core1/validate.h"

static ConVar s_csecCSRequestProcessorTimeOut( "@csecCSRequestProcessorTimeOut", "300" );

namespace
{
constexpr int64 k_cMicroSecIdleLife = 10'000'000;

// A source that has failed to deliver a manifest is not asked for it again before this time is over, so the other sources get
// the request. Afterwards it is asked again, because the failure may have been temporary.
constexpr int64 k_cMicroSecBeforeFailedManifestIsRetried = 30'000'000;

// The number of requests that a connection may have in flight is this time divided by its average latency: many requests if it
// is fast, one if it is slow.
constexpr double k_flMicroSecLatencyBudget = 2'000'000;
constexpr double k_flMaxRequestsOutstanding = 1024;
constexpr int k_cLatencySamples = 10;

// A sweep over 100,000 chunks is cut into passes of this length, so that it never holds up the main loop.
constexpr int k_cMaxClaimTestsPerPass = 1024;

CDebugStat s_statNumJobsRunning( "client/CSInterface/NumJobsRunning" );
CDebugStat s_statRequestsOutstanding( "client/CSInterface/RequestsOutstanding" );
}  // namespace

CCSRequestProcessorJob::CCSRequestProcessorJob(
	CDepotDownloadMgr &manager, std::unique_ptr< IDepotDownloadInterface > pTransport )
	: CClientJob( manager.GetUser(), "CCSRequestProcessorJob" ), m_manager( manager ),
	  m_pDownloadInterface( std::move( pTransport ) )
{
	m_avgRequestLatency.Init( k_cLatencySamples );
	s_statNumJobsRunning.Increment();
}

// The job may be deleted at any wait, and then gives back all that it has taken.
CCSRequestProcessorJob::~CCSRequestProcessorJob()
{
	if ( m_manifestTaken )
		FailManifest( k_EResultNoConnection );
	FailBatch( k_EResultNoConnection );
	m_pDownloadInterface.reset();
	AssertAs( m_queueChunkRequestTimes.IsEmpty(), "m_unRequestsOutstanding == 0" );

	m_manager.ForgetRequestProcessor( *this );
	s_statNumJobsRunning.Decrement();
}

bool CCSRequestProcessorJob::BYieldingRunClientJob()
{
	std::optional< EResult > eResult;
	while ( !eResult )
	{
		if ( BYieldingFetchManifest() || BYieldingFetchChunks() )
			BYieldingYield();
		else
			m_eventWork.YieldingWait();
		eResult = GetReasonToEnd();
	}

	m_pDownloadInterface->CloseConnection();
	m_manager.OnRequestProcessorJobDone( *eResult, *this );
	return true;
}

std::optional< EResult > CCSRequestProcessorJob::GetReasonToEnd() const
{
	if ( m_bSourceDropped || !m_pDownloadInterface->BIsConnected() )
		return k_EResultNoConnection;

	const int64 cMicroSecIdle = m_timeLastActivity.GetMicroSecsPassed();
	if ( !m_manager.BHasRequests() )
	{
		if ( cMicroSecIdle > k_cMicroSecIdleLife )
			return k_EResultOK;
	}
	else if ( m_queueChunkRequestTimes.IsEmpty() )
	{
		// A job does not try a failed chunk again. It makes room for a connection to another source.
		if ( m_cFailedRequests > 0 && !BIsHeldBack() && m_vecDeferredChunks.IsEmpty() )
			return k_EResultFail;
	}
	else if ( cMicroSecIdle > s_csecCSRequestProcessorTimeOut.GetInt() * k_cMicroSecPerSecond )
	{
		return k_EResultTimeout;
	}
	return std::nullopt;
}

// Returns whether the source was asked for a manifest.
bool CCSRequestProcessorJob::BYieldingFetchManifest()
{
	ManifestRequestKey_t key;
	if ( !m_manager.GetNextManifestForDownload( &key ) )
		return false;

	m_manifestTaken = key;
	const FailedManifest_t *pFailed = m_mapFailedManifests.FindElement( key );
	if ( pFailed && pFailed->m_time.GetMicroSecsPassed() < k_cMicroSecBeforeFailedManifestIsRetried )
	{
		FailManifest( pFailed->m_eResult );
		return false;
	}

	const EResult eResult = m_pDownloadInterface->YldDownloadManifest( key.m_unDepotID, key.m_gidManifest );
	if ( eResult == k_EResultOK )
	{
		m_manifestTaken.reset();
		m_timeLastActivity.SetToServerTime();
	}
	else
	{
		m_mapFailedManifests.InsertOrOverwrite( key, { eResult, CSTime() } );
		FailManifest( eResult );
	}
	return true;
}

// The manager queues the manifest again, for another job.
void CCSRequestProcessorJob::FailManifest( EResult eResult )
{
	auto pManifest = AdoptRef( new CManifestResponseData( m_manifestTaken->m_unDepotID, m_manifestTaken->m_gidManifest ) );
	m_manifestTaken.reset();
	m_manager.OnDepotManifestReceived( eResult, pManifest, m_pDownloadInterface->GetHostName() );
}

// Returns whether another pass should follow at once.
bool CCSRequestProcessorJob::BYieldingFetchChunks()
{
	PrepareSweep();
	const bool bPassWasCut = BFillBatch();
	if ( m_vecSHAChunksForRequest.IsEmpty() )
		return bPassWasCut;

	const EResult eResult = m_pDownloadInterface->RequestChunks( m_unBatchDepotID, m_vecSHAChunksForRequest );
	if ( eResult == k_EResultOK )
	{
		m_vecSHAChunksForRequest.RemoveAll();
		m_timeLastActivity.SetToServerTime();
	}
	else
	{
		FailBatch( eResult );
	}
	return true;
}

// Starts over if the requests have changed, or begins the next sweep if the last one is through.
void CCSRequestProcessorJob::PrepareSweep()
{
	if ( m_nChunkGeneration != m_manager.GetChunkGeneration() )
	{
		m_nChunkGeneration = m_manager.GetChunkGeneration();
		m_manager.FillChunkList( m_vecChunksToDownload );
		m_nAllowedPlace = 1;
	}
	else if ( !BIsHeldBack() && !m_vecDeferredChunks.IsEmpty() )
	{
		m_vecChunksToDownload.Swap( m_vecDeferredChunks );
		m_nAllowedPlace++;
	}
	else
	{
		return;
	}
	m_vecDeferredChunks.RemoveAll();
	m_iNextChunk = 0;
}

// Continues the sweep, and claims as many chunks as possible. Returns true if the sweep must continue in another pass.
bool CCSRequestProcessorJob::BFillBatch()
{
	m_unBatchDepotID = 0;
	const uint32 cMaxOutstanding = GetMaxRequestsOutstanding();
	for ( int cTests = 0; BIsHeldBack() && uint32( m_queueChunkRequestTimes.Count() ) < cMaxOutstanding; m_iNextChunk++ )
	{
		if ( ++cTests > k_cMaxClaimTestsPerPass )
			return true;

		const int iChunk = m_vecChunksToDownload[m_iNextChunk];
		EResult eResult;
		const ChunkRequestKey_t *pKey =
			m_manager.GetNextChunkForDownload( *this, iChunk, m_unBatchDepotID, m_nAllowedPlace, &eResult, m_nChunkGeneration );
		switch ( eResult )
		{
		case k_EResultOK:
			m_vecSHAChunksForRequest.AddToTail( pKey->m_SHA );
			m_unBatchDepotID = pKey->m_unDepotID;
			m_queueChunkRequestTimes.AddToTail( CSTime() );
			s_statRequestsOutstanding.Increment();
			break;
		case k_EResultPending:
			m_vecDeferredChunks.AddToTail( iChunk );
			break;
		case k_EResultFail:
			break;
		default:
			AssertAs( eResult == k_EResultBusy || eResult == k_EResultNoMatch, "Unexpected result" );
			return false;
		}
	}
	return false;
}

uint32 CCSRequestProcessorJob::GetMaxRequestsOutstanding() const
{
	if ( m_avgRequestLatency.m_flAverage == 0 )
		return 1;
	return std::clamp( k_flMicroSecLatencyBudget / m_avgRequestLatency.m_flAverage, 1.0, k_flMaxRequestsOutstanding );
}

void CCSRequestProcessorJob::FailBatch( EResult eResult )
{
	for ( const CSHA &sha : m_vecSHAChunksForRequest )
	{
		auto pChunk = AdoptRef( new CChunkResponseData( m_unBatchDepotID, sha ) );
		m_manager.OnDepotChunkDataReceived( eResult, pChunk, m_pDownloadInterface->GetHostName() );
	}
	m_vecSHAChunksForRequest.RemoveAll();
}

void CCSRequestProcessorJob::OnChunkRequestComplete( EResult eResult )
{
	AssertOrReturn( !m_queueChunkRequestTimes.IsEmpty() );
	s_statRequestsOutstanding.Decrement();
	m_avgRequestLatency.AddSample( m_queueChunkRequestTimes.PopHead().GetMicroSecsPassed() );
	( eResult == k_EResultOK ? m_cSucceededRequests : m_cFailedRequests )++;
	m_timeLastActivity.SetToServerTime();
}

void CCSRequestProcessorJob::OnChunkRequestWithdrawn()
{
	AssertOrReturn( !m_queueChunkRequestTimes.IsEmpty() );
	s_statRequestsOutstanding.Decrement();
	m_queueChunkRequestTimes.PopHead();
	m_timeLastActivity.SetToServerTime();
}

void CCSRequestProcessorJob::PrintStatus() const
{
	Msg( "- type %s, chunks: download = %u, outstanding = %u, deferred = %u, succeeded = %u, failed = %u \n",
		PchNameFromEContentDownloadSourceType( m_pDownloadInterface->GetSourceType() ),
		m_vecChunksToDownload.Count() - m_iNextChunk, m_queueChunkRequestTimes.Count(), m_vecDeferredChunks.Count(),
		m_cSucceededRequests, m_cFailedRequests );
}

void CCSRequestProcessorJob::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCSRequestProcessorJob", this, pchName );
	CClientJob::Validate( validator, pchName );
	ValidateOwned( m_mapFailedManifests, m_vecChunksToDownload, m_vecDeferredChunks, m_vecSHAChunksForRequest,
		m_queueChunkRequestTimes, m_pDownloadInterface );
}

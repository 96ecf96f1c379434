// Which connection gets which chunk.

#include "clientdll/content/download/csinterface.h"

#include "clientdll/content/download/csinterface.processor.h"
#include "clientdll/content/download/csinterface.transport.h"
#include "common/log/debugstats.h"

namespace
{
// Bounds the memory that arrives after the handlers have said that they have no more room.
constexpr uint64 k_cubMaxChunksPending = 64 * 1024 * 1024;

CDebugStat s_statPendingChunks( "client/DepotDownloadMgr/PendingChunks" );
CDebugStat s_statPendingChunkBytes( "client/DepotDownloadMgr/PendingChunkBytes" );
}  // namespace

// In the order of the requests, unless a later one has taken the slot of a delivered chunk.
void CDepotDownloadMgr::FillChunkList( CUtlVector< int > &vecChunks ) const
{
	vecChunks.RemoveAll();
	vecChunks.EnsureCapacity( m_mapRequestedChunks.Count() );
	for ( int iChunk : m_mapRequestedChunks.Indices() )
		vecChunks.AddToTail( iChunk );
}

const ChunkRequestKey_t *CDepotDownloadMgr::GetNextChunkForDownload( const CCSRequestProcessorJob &job, int iChunk,
	DepotId_t unDepotFilter, int nAllowedPlace, EResult *peResult, uint32 nChunkGeneration )
{
	*peResult = k_EResultFail;
	if ( !m_mapRequestedChunks.IsValidIndex( iChunk ) )
		return NULL;
	AssertAsOrReturn( nChunkGeneration == m_nChunkGeneration,
		"CDepotDownloadMgr::GetNextChunkForDownload: caller chunk indicies out of date", NULL );

	*peResult = ETestClaim( job, iChunk, unDepotFilter, nAllowedPlace );
	if ( *peResult == k_EResultOK )
		ClaimChunk( iChunk, job.GetJobID() );
	return &m_mapRequestedChunks.Key( iChunk );
}

EResult CDepotDownloadMgr::ETestClaim(
	const CCSRequestProcessorJob &job, int iChunk, DepotId_t unDepotFilter, int nAllowedPlace ) const
{
	const ChunkRequestKey_t &key = m_mapRequestedChunks.Key( iChunk );
	const ChunkRequestCallbacks_t &request = m_mapRequestedChunks.Element( iChunk );
	for ( IDepotDownloadCallbackHandler *pHandler : request.m_vecCallbackHandlers )
	{
		if ( pHandler->GetFreeChunkBufferSize() == 0 )
			return k_EResultBusy;
	}
	if ( m_cubDownloadChunksPending >= k_cubMaxChunksPending )
		return k_EResultBusy;
	if ( unDepotFilter != 0 && unDepotFilter != key.m_unDepotID )
		return k_EResultNoMatch;

	const IDepotDownloadInterface &transport = job.GetTransport();
	const bool bLocalSource = transport.GetSourceType() == k_EContentDownloadSourceTypeLCS;
	if ( bLocalSource != m_vecLocalContentServerDepots.HasElement( key.m_unDepotID ) )
		return k_EResultFail;
	if ( request.m_jobidAssigned != k_GIDNil )
		return k_EResultPending;

	// Stopping at the first place that is too low makes a refusal cheap: in the first sweep it takes about three weights.
	const double flWeight = transport.GetChunkWeight( key );
	int nPlace = 1;
	for ( const CCSRequestProcessorJob *pOther : m_vecRequestProcessorJobs )
	{
		if ( pOther->GetTransport().GetChunkWeight( key ) > flWeight && ++nPlace > nAllowedPlace )
			return k_EResultPending;
	}
	return k_EResultOK;
}

void CDepotDownloadMgr::ClaimChunk( int iChunk, JobID_t jobID )
{
	m_mapRequestedChunks.Element( iChunk ).m_jobidAssigned = jobID;
	SetChunksPending( m_unDownloadChunksPending + 1 );
	m_cubDownloadChunksPending += m_mapRequestedChunks.Key( iChunk ).m_cubChunk;
	s_statPendingChunkBytes.Set( m_cubDownloadChunksPending );
}

// m_unDownloadChunksPending counts downloads, not claims. It falls when the transport brings the result.
void CDepotDownloadMgr::UnclaimChunk( int iChunk )
{
	if ( std::exchange( m_mapRequestedChunks.Element( iChunk ).m_jobidAssigned, k_GIDNil ) == k_GIDNil )
		return;
	m_cubDownloadChunksPending -= m_mapRequestedChunks.Key( iChunk ).m_cubChunk;
	s_statPendingChunkBytes.Set( m_cubDownloadChunksPending );
}

void CDepotDownloadMgr::SetChunksPending( uint32 cChunks )
{
	m_unDownloadChunksPending = cChunks;
	s_statPendingChunks.Set( cChunks );
}

CCSRequestProcessorJob *CDepotDownloadMgr::FindRequestProcessor( JobID_t jobID ) const
{
	auto ppJob = std::ranges::find( m_vecRequestProcessorJobs, jobID, &CJob::GetJobID );
	return ppJob == m_vecRequestProcessorJobs.end() ? NULL : *ppJob;
}

void CDepotDownloadMgr::WakeRequestProcessors()
{
	for ( CCSRequestProcessorJob *pJob : m_vecRequestProcessorJobs )
		pJob->Wake();
}

void CDepotDownloadMgr::OnChunkBufferFreed()
{
	for ( CCSRequestProcessorJob *pJob : m_vecRequestProcessorJobs )
	{
		if ( pJob->BIsHeldBack() )
			pJob->Wake();
	}
}

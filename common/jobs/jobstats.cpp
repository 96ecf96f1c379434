// What the job manager counts, and what it can tell about the jobs that live.

#include "common/jobs/jobmgr.h"

#include "common/jobs/job.switch.h"
#include "common/log/logger.h"

#include <algorithm>

namespace
{
constexpr int k_nDumpLogLevel = 3;

CUtlVector< JobStatsBucket_t > SortBuckets( const auto &mapBuckets, EJobProfileSortMode eSortMode )
{
	CUtlVector< JobStatsBucket_t > vecBuckets;
	for ( const auto &[pvName, bucket] : mapBuckets )
		vecBuckets.AddToTail( bucket );

	// Sorting by name first and then stably by the chosen number keeps ties in alphabetical order.
	// Buckets B with 5 jobs, a with 5 and c with 9 become a, B, c and then, by count, c, a, B.
	std::ranges::sort( vecBuckets, CCaselessLess(), &JobStatsBucket_t::m_rgchName );
	if ( eSortMode == k_EJobProfileSortByCount )
		std::ranges::stable_sort( vecBuckets, std::greater(), &JobStatsBucket_t::m_cJobs );
	else if ( eSortMode == k_EJobProfileSortByCycles )
		std::ranges::stable_sort( vecBuckets, std::greater(), &JobStatsBucket_t::m_cCyclesSum );
	return vecBuckets;
}

// Time-outs and long slices are counted for good.
void ClearBucket( JobStatsBucket_t &bucket )
{
	// Members that are not listed here get their default of zero. The name is an array and is
	// copied separately, so that a cleared bucket still sorts and shows under it.
	JobStatsBucket_t cleared = { .m_cLongRunning = bucket.m_cLongRunning, .m_cTimeoutsNetMsg = bucket.m_cTimeoutsNetMsg };
	Q_strncpy( cleared.m_rgchName, bucket.m_rgchName, sizeof( cleared.m_rgchName ) );
	bucket = cleared;
}

bool BWaitsForFile( EJobPauseReason ePauseReason )
{
	return ePauseReason == k_EJobPauseReasonAsyncFileRead || ePauseReason == k_EJobPauseReasonAsyncFileWrite;
}

// Each comparison adds 0 or 1. A reason that is not listed, such as the wait for a generic
// context, adds to no column, so the columns can sum to less than the number of jobs.
void CountPauseReason( JobStatsBucket_t &bucket, EJobPauseReason ePauseReason )
{
	bucket.m_cPausedNetMsg += ePauseReason == k_EJobPauseReasonNetworkMsg;
	bucket.m_cPausedFileIO += BWaitsForFile( ePauseReason ) || ePauseReason == k_EJobPauseReasonAsyncOps ||
		ePauseReason == k_EJobPauseReasonIOCPCompletion;
	bucket.m_cPausedSleep += ePauseReason == k_EJobPauseReasonSleepForTime;
	bucket.m_cPausedWaitLock += ePauseReason == k_EJobPauseReasonWaitingForLock;
	bucket.m_cPausedYield += ePauseReason == k_EJobPauseReasonYield;
	bucket.m_cPausedWorkItem += ePauseReason == k_EJobPauseReasonWorkItem;
}

void LogBuckets( int nConsoleLevel, const CUtlVector< JobStatsBucket_t > &vecBuckets )
{
	CLogger::Log( k_ELogGroupConsole, k_ESpewMessage, nConsoleLevel, k_nDumpLogLevel,
		"%50s  --- running jobs (usec)---  holding --- waiting----  pause reasons----------------------------------------\n",
		" " );
	CLogger::Log( k_ELogGroupConsole, k_ESpewMessage, nConsoleLevel, k_nDumpLogLevel,
		"%50s        count    duration     lock       for lock      netmsg   fileio    sleep   waitlock  yield workitem\n",
		"name" );
	for ( const JobStatsBucket_t &bucket : vecBuckets )
	{
		// The division needs at least one job in each bucket. DumpRunningJobs ensures this,
		// because CountJobInBucket counts a job whenever it makes a bucket; a bucket emptied by
		// ClearBucket must not come here. Two jobs aged 300 and 500 microseconds show 400.
		CLogger::Log( k_ELogGroupConsole, k_ESpewMessage, nConsoleLevel, k_nDumpLogLevel,
			"%50s %12lld %12lld %12lld %12lld %8lld %8lld %8lld %8lld %8lld %8lld \n", bucket.m_rgchName, bucket.m_cJobs,
			bucket.m_usDurationSum / bucket.m_cJobs, bucket.m_cLocksAcquiredSum, bucket.m_cLockWaitsSum, bucket.m_cPausedNetMsg,
			bucket.m_cPausedFileIO, bucket.m_cPausedSleep, bucket.m_cPausedWaitLock, bucket.m_cPausedYield,
			bucket.m_cPausedWorkItem );
	}
}
}  // namespace

void CJobMgr::CountCompletedJob( CJob &job )
{
	AccumulateStatsofJob( job );

	uint64 cMicroSecLived = job.m_STimeCreated.GetMicroSecsPassed();
	m_stats.m_cJobsCompleted++;
	m_stats.m_cJobsFailed += ( job.m_unStatusFlags & k_EJobStatusFailed ) != 0;
	m_stats.m_flSumJobMicroSec += cMicroSecLived;
	// The cast comes before the multiplication because the square of a long lifetime overflows 64
	// bits, from 2^32 microseconds or about 72 minutes. With the plain sum this gives the
	// variance: lifetimes 2 and 4 sum to 6 and their squares to 20, so it is 20/2 - 3*3 = 1.
	m_stats.m_flSumSqJobMicroSec += double( cMicroSecLived ) * cMicroSecLived;
	m_stats.m_usMaxJobMicroSec = std::max( m_stats.m_usMaxJobMicroSec, cMicroSecLived );
}

void CJobMgr::AccumulateStatsofJob( CJob &job )
{
	uint32 unFlags = job.m_unStatusFlags;
	if ( !m_bProfiling && unFlags == 0 )
		return;
	// This counts jobs, not flags: a job with two flags adds one here, though it raises two
	// counters in its bucket. ProfileJobs sets it back to zero when it settles the flagged jobs.
	m_cFlaggedJobsPending += unFlags != 0;
	job.EndSlice();

	JobStatsBucket_t &bucket = CountJobInBucket( m_mapStatsBucket, job );
	bucket.m_cLocksAcquiredSum += job.m_cLocksAcquired;
	bucket.m_cLockWaitsSum += job.m_cLockWaits;
	bucket.m_cCyclesSum += job.m_ulCyclesTotal;
	bucket.m_cCyclesMax = std::max( bucket.m_cCyclesMax, job.m_ulCyclesTotal );
	bucket.m_cFailed += ( unFlags & k_EJobStatusFailed ) != 0;
	bucket.m_cFlag2 += ( unFlags & k_EJobStatusLockFailed ) != 0;
	bucket.m_cLongRunning += ( unFlags & k_EJobStatusLongRunning ) != 0;
	bucket.m_cTimeoutsNetMsg += ( unFlags & k_EJobStatusMsgTimedOut ) != 0;
}

JobStatsBucket_t &CJobMgr::CountJobInBucket( StatsBuckets_t &mapBuckets, const CJob &job )
{
	JobStatsBucket_t &bucket = mapBuckets.FindOrInsert( job.GetName() );
	// An empty name marks a bucket that was just inserted. Names longer than 63 characters are cut
	// to fit, which does not merge buckets, as the key is the address of the full name.
	if ( !bucket.m_rgchName[0] )
		Q_strncpy( bucket.m_rgchName, job.GetName(), sizeof( bucket.m_rgchName ) );
	bucket.m_cJobs++;
	// For a job that still lives, this is its age so far.
	bucket.m_usDurationSum += job.m_STimeCreated.GetMicroSecsPassed();
	bucket.m_cMultiTick += job.m_STimeSwitched != job.m_STimeCreated;
	return bucket;
}

void CJobMgr::ProfileJobs( EJobProfileCommand eCommand, EJobProfileSortMode eSortMode )
{
	// The mode is stored for every command, so even starting or stopping the profiling changes the
	// order that GetStatsBuckets returns.
	m_eProfileSortMode = eSortMode;
	if ( eCommand == k_EJobProfileCommandStart || eCommand == k_EJobProfileCommandStop )
	{
		m_bProfiling = eCommand == k_EJobProfileCommandStart;
		return;
	}

	bool bClear = eCommand == k_EJobProfileCommandClear;
	if ( eCommand == k_EJobProfileCommandReportFlagged )
	{
		// Reading and resetting in one step settles each flagged job once. With 3 pending, the
		// first call goes on and a second one returns here, before it clears anything, the orphan
		// counts included.
		if ( std::exchange( m_cFlaggedJobsPending, 0 ) == 0 )
			return;
		// While profiling is on, the buckets keep adding up until an explicit clear.
		bClear = !m_bProfiling;
	}

	if ( bClear )
	{
		// The buckets are emptied but stay in the map, so GetStatsBuckets can return some with a
		// job count of zero. Check for that before dividing by it.
		for ( auto &[pvName, bucket] : m_mapStatsBucket )
			ClearBucket( bucket );
	}
	m_mapOrphanMessages.RemoveAll();
}

CUtlVector< JobStatsBucket_t > CJobMgr::GetStatsBuckets() const
{
	return SortBuckets( m_mapStatsBucket, m_eProfileSortMode );
}

int CJobMgr::DumpRunningJobs( int nConsoleLevel )
{
	// A local map keeps this snapshot of living jobs apart from the totals of ended ones in
	// m_mapStatsBucket.
	StatsBuckets_t mapBuckets;
	for ( const auto &[jobID, pJob] : m_MapJob )
	{
		JobStatsBucket_t &bucket = CountJobInBucket( mapBuckets, *pJob );
		bucket.m_cLocksAcquiredSum += pJob->m_vecLocks.Count();
		bucket.m_cLockWaitsSum += pJob->m_pWaitingOnLock != NULL;
		CountPauseReason( bucket, pJob->GetPauseReason() );
	}
	LogBuckets( nConsoleLevel, SortBuckets( mapBuckets, k_EJobProfileSortByCount ) );

	// The backlog is divided as an integer and the average as a double: 2500 microseconds print as
	// 2ms in the first and 2.50ms in the second.
	CLogger::Log( k_ELogGroupConsole, k_ESpewMessage, nConsoleLevel, k_nDumpLogLevel,
		"JobMgr ThreadPoolStats: Num Threads %d, Active: %d, Queue %d, Backlog %lldms, AvgTime %0.2fms\n",
		m_WorkThreadPool.GetThreadCount(), m_WorkThreadPool.GetActiveThreadCount(), m_WorkThreadPool.GetWorkItemsToProcessCount(),
		m_WorkThreadPool.GetBacklogMicroseconds() / 1000, m_WorkThreadPool.GetAverageExecutionMicroseconds() / 1000.0 );
	return CountJobs();
}

void CJobMgr::PrintJobCallStacks( const char *pchJobName, int cMaxJobs )
{
	for ( const auto &[jobID, pJob] : m_MapJob )
	{
		// The name is tested first, so only matching jobs use up cMaxJobs. With zero or less, none
		// is printed.
		if ( Q_stricmp( pJob->GetName(), pchJobName ) == 0 && cMaxJobs-- > 0 )
			pJob->RunOnJobStack( NULL );
	}
}

void CJobMgr::PrintJobCallStackByIndex( int iJob )
{
	// iJob is a position in m_MapJob, not a job id. An invalid one is ignored.
	if ( m_MapJob.IsValidIndex( iJob ) )
		m_MapJob.Element( iJob )->RunOnJobStack( NULL );
}

bool CJobMgr::BAllJobsInterruptible( CUtlString *pstrJobs ) const
{
	// The string must start empty, because its emptiness is the result. Two jobs A and B that
	// prevent the exit leave "A;B;" and return false.
	pstrJobs->Clear();
	for ( const auto &[jobID, pJob] : m_MapJob )
	{
		if ( !pJob->BIsInterruptible() && !BWaitsForFile( pJob->GetPauseReason() ) )
			pstrJobs->AppendFormat( "%s;", pJob->GetName() );
	}
	return pstrJobs->IsEmpty();
}

bool CJobMgr::BJobExists( const char *pchJobName ) const
{
	for ( const auto &[jobID, pJob] : m_MapJob )
	{
		if ( Q_stricmp( pJob->GetName(), pchJobName ) == 0 )
			return true;
	}
	return false;
}

int CJobMgr::CountJobsInPauseReason( EJobPauseReason ePauseReason ) const
{
	int cJobs = 0;
	// Scanning all living jobs costs time but needs no counters that would have to follow every
	// change of pause reason.
	for ( const auto &[jobID, pJob] : m_MapJob )
		cJobs += pJob->GetPauseReason() == ePauseReason;
	return cJobs;
}

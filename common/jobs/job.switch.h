#pragma once

// The switch to a job and back, for the job code's own files. It is all inline, because the processor predicts
// returns from the calls that it has seen: after a change of stacks, every frame that is left is a wrong guess.

#include "common/jobs/jobmgr.h"
#include "core0/zprof.h"

constexpr uint64 k_cMicroSecLongSlice = 50000;
constexpr uint64 k_cMicroSecTimeoutCheckInterval = 10000000;

[[gnu::always_inline]] inline void CJob::ResumeJob()
{
	if ( m_ePauseReason == k_EJobPauseReasonNone || !m_hCoroutine ) [[unlikely]]
		return RefuseResume();

	m_ulCyclesSlice = ReadCycleCounter();
	m_pJobPrev = std::exchange( g_pJobCur, this );
	m_STimeSwitched.SetToServerTime();
	m_pJobMgr->m_stats.m_cJobsResumed++;
	m_ePauseReason = k_EJobPauseReasonNone;

	bool bPaused = g_ZProfProfilesRunningCount == 0 ? Coroutine_Continue( m_hCoroutine, m_pchJobName ) : BContinueProfiled();
	if ( bPaused && ( m_unFlags & k_EOptionDeleteWhenPaused ) ) [[unlikely]]
		DeleteJob( this );
}

inline void CJob::EndSlice()
{
	m_ulCyclesSlice = ReadCycleCounter() - m_ulCyclesSlice;
	m_ulCyclesTotal += m_ulCyclesSlice;
}

[[gnu::always_inline]] inline void CJob::Pause( EJobPauseReason ePauseReason )
{
	if ( this != g_pJobCur || !m_stackDoNotYieldGuards.IsEmpty() || m_STimeSwitched != CSTime() ) [[unlikely]]
		ReportBadPause();

	g_pJobCur = m_pJobPrev;
	m_ePauseReason = ePauseReason;
	EndSlice();
	if ( m_ulCyclesSlice >= ( k_cMicroSecLongSlice + 1 ) * k_cCyclesPerMicroSecond )
		m_unStatusFlags |= k_EJobStatusLongRunning;
	Coroutine_YieldToMain();
}

constexpr bool BCanTimeOut( EJobPauseReason ePauseReason )
{
	return ePauseReason != k_EJobPauseReasonSleepForTime && ePauseReason != k_EJobPauseReasonWaitingForLock &&
		ePauseReason != k_EJobPauseReasonYield;
}

// The first moment at which a wait with so much time left has lasted too long; or sooner, to ask for the limit again.
inline CSTime NextTimeoutCheck( uint64 cMicroSecLeft )
{
	return CSTime( CSTime::LServerTimeCur() + std::min( cMicroSecLeft, k_cMicroSecTimeoutCheckInterval - 1 ) + 1 );
}

inline void CJobMgr::CheckJobTimeoutBy( CJob &job, CSTime stLatest )
{
	if ( job.m_iTimeout == m_MapJobTimeouts.InvalidIndex() || m_MapJobTimeouts.Key( job.m_iTimeout ) > stLatest )
		MoveJobTimeout( job, stLatest );
}

[[gnu::always_inline]] inline bool CJobMgr::PauseJob( CJob &job, EJobPauseReason ePauseReason )
{
	if ( BCanTimeOut( ePauseReason ) )
		CheckJobTimeoutBy( job, NextTimeoutCheck( job.GetPauseTimeoutMicroSec( ePauseReason ) ) );
	job.Pause( ePauseReason );

	// Clear the flag now. If this job resumes another one, that job reads the same flag, and would believe that its own wait
	// has timed out.
	return !std::exchange( m_bJobTimedOut, false );
}

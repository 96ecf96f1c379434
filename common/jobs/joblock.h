#pragma once

#include "common/jobs/job.h"

// A lock between jobs, which its holder keeps across waits; it is nothing to threads. A job that finds it taken
// waits in line, without a time limit. The lock passes from holder to next in line without ever being free in
// between, so nobody can jump the queue.
class CLock
{
public:
	CLock() = default;
	CLock( const CLock & ) = delete;
	CLock &operator=( const CLock & ) = delete;

	// Wakes every job still in line; their waits answer false.
	~CLock();

	// Takes the lock from its holder and dissolves the line, but wakes nobody: for an owner that is about to delete
	// those jobs.
	void Reset();

	bool BIsLocked() const { return m_pJob != NULL; }
	CJob *GetJobLocking() const { return m_pJob; }
	uint32 GetWaitingCount() const { return m_unWaitingCount; }

private:
	friend class CJob;

	void AddJobToWaitQueue( CJob *pJob );
	void RemoveJobFromWaitQueue( CJob *pJob );
	void WakeAllWaiters();

	CJob *m_pJob = NULL;                       // the holder
	CJob *m_pJobToNotifyOnLockRelease = NULL;  // head of the line
	CJob *m_pJobWaitingQueueTail = NULL;
	CSTime m_STimeLocked;
	uint32 m_unWaitingCount = 0;
};

// Holds a lock for the running job until the end of a block. It may be a local: a deleted job's locks pass on without it.
class CScopedJobLock
{
public:
	explicit CScopedJobLock( CLock *pLock );
	~CScopedJobLock() { GJobCur().ReleaseLock( m_pLock ); }
	CScopedJobLock( const CScopedJobLock & ) = delete;
	CScopedJobLock &operator=( const CScopedJobLock & ) = delete;

private:
	CLock *m_pLock;
};

#pragma once

#include "common/jobs/job.h"

// A lock between jobs. Its holder keeps it while it waits for something else:
//
//	CScopedJobLock lock( &m_lock );
//	BYieldingDownload();  // no other job gets the lock meanwhile
//
// A job that finds the lock taken waits in a queue, without a time limit. The lock passes from its holder directly to the next
// job in the queue, so no other job can take it in between. It does not protect anything from other threads.
class CLock
{
public:
	CLock() = default;
	CLock( const CLock & ) = delete;
	CLock &operator=( const CLock & ) = delete;

	// Wakes all waiting jobs. Their BYieldingAcquireLock returns false.
	~CLock();

	// Frees the lock and empties the queue without waking any job. Only for an owner that then deletes those jobs.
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
	CJob *m_pJobToNotifyOnLockRelease = NULL;  // the first job in the queue
	CJob *m_pJobWaitingQueueTail = NULL;
	CSTime m_STimeLocked;
	uint32 m_unWaitingCount = 0;
};

// Holds a lock for the running job until the end of a block. If the job is deleted while it waits, this destructor does not run,
// but the job then gives up its locks by itself.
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

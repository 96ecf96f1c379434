#pragma once

// A piece of blocking work for a CWorkThreadPool: one step on a worker, then one back on the pool's own thread.
//
//	class CWorkItemHashFile : public CNamedWorkItem< "CWorkItemHashFile" >
//	{
//		bool ThreadProcess( CWorkThread * ) override;          // on a worker
//		bool DispatchCompletedWorkItem( CJobMgr * ) override;  // left out when a job waits for the item
//	};

#include "core1/refcount.h"
#include "public/servertime.h"
#include "public/tavoktypes.h"

#include <algorithm>
#include <atomic>

class CJobMgr;
class CValidator;
class CWorkThread;

// From queueing to dispatch, the item's fields belong to the worker thread. Other threads may only call Expire,
// BIsRunning and BIsQueued; the dispatching thread may also release it. After that the item can be queued again.
class CWorkItem : public CRefCount
{
public:
	explicit CWorkItem( JobID_t jobID = k_GIDNil ) : m_JobID( jobID ) {}

	// Literals, for the profiler. CNamedWorkItem supplies them.
	virtual const char *GetDispatchCompletedName() const = 0;
	virtual const char *GetThreadProcessName() const = 0;

	// The work, run on a worker thread. The return value only feeds statistics: store results in the item's own fields.
	virtual bool ThreadProcess( CWorkThread *pThread ) = 0;

	// Called on the pool owner's thread afterwards, also if the item timed out. The base version resumes the item's
	// job, and returns false if that job no longer waits.
	virtual bool DispatchCompletedWorkItem( CJobMgr *pJobMgr );

	virtual void Validate( CValidator &, const char * ) {}

	JobID_t GetJobID() const { return m_JobID; }
	void SetJobID( JobID_t jobID );

	// If no worker has started the item within this much server time from now, it fails without running. The timeout
	// applies to one trip through a pool.
	void SetTimeout( int64 cMicroSeconds ) { m_stTimeout = CSTime( CSTime::LServerTimeCur() + cMicroSeconds ); }

	// Makes a queued item time out now; any thread may call it. If BIsRunning returns false afterwards, ThreadProcess
	// has returned or will not be called. If it returns true, the item's dispatch is still to come.
	void Expire();
	bool BIsRunning() const;

	// True if the item timed out, so that ThreadProcess was not called.
	bool BFailed() const { return m_bFailed; }

	// True once the dispatch has begun. Call it on the pool owner's thread.
	bool BDispatched() const { return m_bDispatched; }

	// True from queueing until just before the dispatch. Pools refuse the item during that time.
	bool BIsQueued() const { return m_bQueued; }

	// The item's position in the queueing order of its pool, from 1.
	uint64 GetSequenceNumber() const { return m_ulSequenceNumber; }
	uint64 GetCyclesThreadProcess() const { return m_ulCyclesThreadProcess; }

protected:
	// From ThreadProcess: the item goes to the end of the queue again, in place of completing. Not in an ordered pool.
	void Resubmit() { m_bResubmit = true; }

private:
	friend class CJob;
	friend class CJobMgr;
	friend class CWorkThread;
	friend class CWorkThreadPool;

	// A job that gives up a wait starts a new epoch, and from then on ignores items queued in earlier epochs.
	static uint32 StartEpoch();

	bool BEnterPool( bool bHandedOver );  // false: already queued
	void LeavePool();
	bool BBeginRun();  // false: timed out
	void EndRun();

	uint64 m_ulSequenceNumber = 0;
	uint64 m_ulCyclesThreadProcess = 0;
	uint32 m_nEpoch = 0;  // in which it was queued
	std::atomic< bool > m_bQueued = false;
	bool m_bResubmit = false;
	std::atomic< bool > m_bRunning = false;
	bool m_bFailed = false;
	bool m_bHandedOver = false;  // the pool's reference is the only one, and lasts through the dispatch
	bool m_bDispatched = false;
	bool m_bAbandoned = false;  // its job has stopped waiting for it, and is not to be told
	alignas( 8 ) std::atomic< CSTime > m_stTimeout = CSTime( 0 );
	CSTime m_stCreated;
	JobID_t m_JobID;
};

// The two profiler names that follow from a class's name.
template < int N >
struct WorkItemNames_t
{
	static constexpr char k_rgchDispatchSuffix[] = "::DispatchCompleted";
	static constexpr char k_rgchProcessSuffix[] = "::ThreadProcess";

	consteval WorkItemNames_t( const char ( &rgchClass )[N] )
	{
		std::ranges::copy( k_rgchDispatchSuffix, std::copy_n( rgchClass, N - 1, m_rgchDispatchCompleted ) );
		std::ranges::copy( k_rgchProcessSuffix, std::copy_n( rgchClass, N - 1, m_rgchThreadProcess ) );
	}

	char m_rgchDispatchCompleted[N - 1 + sizeof( k_rgchDispatchSuffix )] = {};
	char m_rgchThreadProcess[N - 1 + sizeof( k_rgchProcessSuffix )] = {};
};

// The base of a work item of that name. TBase is for items that share more than CWorkItem; its constructors
// are this class's.
template < WorkItemNames_t names, class TBase = CWorkItem >
class CNamedWorkItem : public TBase
{
public:
	using TBase::TBase;

	const char *GetDispatchCompletedName() const override { return names.m_rgchDispatchCompleted; }
	const char *GetThreadProcessName() const override { return names.m_rgchThreadProcess; }
};

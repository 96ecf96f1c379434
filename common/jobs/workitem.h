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

// From the moment it is queued until it is dispatched, its fields belong to the worker; others may only call
// Expire and BIsRunning, and release it on the thread that dispatches.
class CWorkItem : public CRefCount
{
public:
	explicit CWorkItem( JobID_t jobID = k_GIDNil ) : m_JobID( jobID ) {}

	// Literals, for the profiler. CNamedWorkItem supplies them.
	virtual const char *GetDispatchCompletedName() const = 0;
	virtual const char *GetThreadProcessName() const = 0;

	// The work. Its answer is only counted: results go into the item's own fields.
	virtual bool ThreadProcess( CWorkThread *pThread ) = 0;

	// Also called for an item that timed out. This one resumes the item's job at once, and answers false when
	// that job is gone.
	virtual bool DispatchCompletedWorkItem( CJobMgr *pJobMgr );

	virtual void Validate( CValidator &, const char * ) {}

	JobID_t GetJobID() const { return m_JobID; }
	void SetJobID( JobID_t jobID );

	// An item that no worker has begun after that much server time, counted from now, fails without running.
	void SetTimeout( int64 cMicroSeconds ) { m_stTimeout = CSTime( CSTime::LServerTimeCur() + cMicroSeconds ); }

	// Times it out now, from any thread. Once BIsRunning has answered false after this, ThreadProcess has either
	// returned or will never be called. While it answers true, the item's dispatch is still to come.
	void Expire();
	bool BIsRunning() const;

	// It timed out, and ThreadProcess was not called.
	bool BFailed() const { return m_bFailed; }

	// Its dispatch has begun. For the pool's own thread.
	bool BDispatched() const { return m_bDispatched; }

	// Its place among all items of its pool, from 1.
	uint64 GetSequenceNumber() const { return m_ulSequenceNumber; }
	uint64 GetCyclesThreadProcess() const { return m_ulCyclesThreadProcess; }

protected:
	// From ThreadProcess: the item goes to the end of the queue again, in place of completing. Not in an ordered pool.
	void Resubmit() { m_bResubmit = true; }

private:
	friend class CJob;
	friend class CWorkThread;
	friend class CWorkThreadPool;

	bool BBeginRun();  // false: timed out
	void EndRun();

	uint64 m_ulSequenceNumber = 0;
	uint64 m_ulCyclesThreadProcess = 0;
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

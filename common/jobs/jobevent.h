#pragma once

// Lets one job sleep until there is something to do. It replaces BYieldingSleepOneFrame in a polling loop whose speed
// matters: a frame is long, and a signal resumes the job as soon as the main loop is free.
//
//	while ( !BDone() )
//		m_eventProgress.YieldingWait();  // a callback calls m_eventProgress.Signal()
//
// Make it a member, and use it on the main loop only. A signal while no job waits is not remembered, so test the
// condition before each wait.

#include "common/jobs/scheduledfunction.h"
#include "public/tavoktypes.h"

class CJobMgr;

class CJobEvent
{
public:
	// Pauses the running job until Signal is called or the time has passed. The default ends with the next frame.
	void YieldingWait( uint32 cMicroSecondsMax = 1 );

	// The waiting job runs later, never inside this call.
	void Signal();

private:
	CJobMgr *m_pJobMgr = NULL;  // NULL while no job waits
	JobID_t m_JobID = k_GIDNil;
	CScheduledFunction< CJobEvent > m_ScheduledTimeout{ this, &CJobEvent::Signal };
};

#pragma once

// Lets one job sleep until other threads have results for it. Those threads cannot signal a CJobEvent; they only wake
// the main loop, as work thread pools and asynchronous file IO do. The main loop then tests the condition.
//
//	CJobCondition m_conditionIODone{ frameFunctionMgr, [this] { return m_pFileIO->BHasCompletedItem(); } };
//	...
//	while ( !BDone() )
//	{
//		m_conditionIODone.YieldingWait();
//		TakeCompletedItems();
//	}
//
// Make it a member, and use it on the main loop only.

#include "common/jobs/framefunction.h"
#include "common/jobs/jobevent.h"

#include <functional>

class CJobCondition final : CBaseFrameFunction
{
public:
	// The function must be cheap: while the job waits, it is called in every pass of the main loop.
	CJobCondition( CFrameFunctionMgr &frameFunctionMgr, std::function< bool() > fnCondition );

	// Pauses the running job until the condition is true, but at most until the next frame.
	void YieldingWait();

private:
	bool BRun( const CCycleTimer &budget ) override;
	bool BIsStatic() const override { return false; }

	const std::function< bool() > m_fnCondition;
	CJobEvent m_event;
	bool m_bWaiting = false;
};

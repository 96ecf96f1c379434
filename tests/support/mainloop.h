#pragma once

#include "common/jobs/framefunction.h"

#include <chrono>
#include <functional>
#include <poll.h>
#include <vector>

// Steps as the engine's main loop does: calendar and server time once, the frame functions within their budgets,
// then a wait that finished work or a readable descriptor ends. Scheduled functions run in it. One at a time, and
// made before whatever registers with it.
//
//	CMainLoop loop;
//	loop.GetFrameFunctionMgr()->Register( ... );
//	ASSERT_TRUE( loop.BRunUntil( [&] { return bDone; } ) );
//
// Its own limits and measures are in the machine's time, whatever Plat_MoveClocks does.
class CMainLoop
{
public:
	CMainLoop();
	~CMainLoop();
	CMainLoop( const CMainLoop & ) = delete;
	CMainLoop &operator=( const CMainLoop & ) = delete;

	CFrameFunctionMgr *GetFrameFunctionMgr() { return &m_FrameFunctionMgr; }

	// One frame, without a wait. True when its budget cut it short.
	bool RunFrame();

	// One frame, and the wait unless work is left.
	void Step();

	// Steps until the condition holds, which is asked after each frame. False when the limit came first.
	bool BRunUntil( const std::function< bool() > &fnCondition, std::chrono::milliseconds limit = std::chrono::minutes( 3 ) );

	// To see that something does not happen.
	void RunFor( std::chrono::milliseconds duration );

	// There is no wait while it is readable, so a frame function has to read it. Unwatch it before it is closed.
	void WatchDescriptor( int fd );
	void UnwatchDescriptor( int fd );

	// In place of 50 ms, for a trial whose clocks run fast.
	void SetLongestWait( std::chrono::milliseconds wait ) { m_longestWait = wait; }

	int GetFrameCount() const { return m_cFrames; }
	std::chrono::microseconds GetLongestFrame() const { return m_longestFrame; }
	void ResetLongestFrame() { m_longestFrame = {}; }

private:
	void Wait( std::chrono::milliseconds limit );

	CFrameFunctionMgr m_FrameFunctionMgr;
	std::vector< pollfd > m_vecWatched;  // the first is the work pools' signal
	std::chrono::milliseconds m_longestWait{ 50 };
	std::chrono::microseconds m_longestFrame{};
	int m_cFrames = 0;
};

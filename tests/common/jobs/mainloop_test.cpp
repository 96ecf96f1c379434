/*
 * Checks that the test loop sleeps between frames unless a watched descriptor has data, and that
 * moved clocks do not distort its frame times.
 */
#include "tests/support/mainloop.h"

#include "core0/threadtools.h"
#include "core1/filedescriptor.h"

#include <gtest/gtest.h>
#include <sys/eventfd.h>

using namespace std::chrono_literals;

TEST( MainLoop, WaitsUnlessAWatchedDescriptorIsReadable )
{
	CMainLoop loop;
	// Starts at 1 and is not read, so it stays readable and 100 frames pass in spite of the
	// one-minute wait.
	CFileDescriptor readable( eventfd( 1, EFD_CLOEXEC ) );
	loop.SetLongestWait( 1min );

	loop.WatchDescriptor( readable.Get() );
	EXPECT_TRUE( loop.BRunUntil( [&] { return loop.GetFrameCount() == 100; } ) );

	loop.UnwatchDescriptor( readable.Get() );
	EXPECT_FALSE( loop.BRunUntil( [&] { return loop.GetFrameCount() == 103; }, 20ms ) );
}

TEST( MainLoop, MeasuresItsLongestFrameInTheMachinesTime )
{
	CMainLoop loop;
	auto stall = []( const CCycleTimer & ) {
		ThreadSleep( 10 );
		// Measured by the moved clocks, this frame would last over an hour.
		Plat_MoveClocks( 1, 3600 );
		return false;
	};
	loop.GetFrameFunctionMgr()->RegisterStatic( stall, "stall", k_EFrameTypeRunOnce );
	loop.Step();
	EXPECT_GE( loop.GetLongestFrame(), 10ms );
	EXPECT_LT( loop.GetLongestFrame(), 1h );
}

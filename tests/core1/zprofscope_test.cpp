/*
 * Tests scoped profiling: when a scope records, and how threads get slots in the profile manager's
 * table. A helper nests outer scopes, then moves the clock by one second in an inner one. Both
 * tests run in their own process because they change global profiler state.
 */
#include "core1/zprofscope.h"

#include "core0/plattime.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

#include <list>

using namespace TavokZProf;

namespace
{
constexpr char k_rgchOuter[] = "outer";
constexpr char k_rgchInner[] = "inner";

void RecurseThenTakeASecond( int cLevels )
{
	ZPROF_SCOPE( k_rgchOuter, Network );
	if ( cLevels > 1 )
		return RecurseThenTakeASecond( cLevels - 1 );

	CZProfAutoScope inner( k_rgchInner );
	Plat_MoveClocks( 0, 1 );
}

// Has a profile, and runs until it is destroyed.
class CProfiledThread : public CThread
{
public:
	CProfiledThread()
	{
		EXPECT_TRUE( Start( 128 * 1024 ) );
		m_eventReady.Wait();
	}
	~CProfiledThread() override
	{
		m_eventEnd.Set();
		Join();
		// The id may still be reported as running for a moment after Join, and the slot test needs
		// the thread to count as ended.
		while ( ThreadIsThreadIdRunning( GetThreadId() ) )
			ThreadSleep( 1 );
	}

	bool m_bRegistered = false;

private:
	int Run() override
	{
		m_bRegistered = GetOrCreateThreadZProfile()->m_pThreadRecord != NULL;
		m_eventReady.Set();
		return m_eventEnd.Wait();
	}

	CThreadEvent m_eventReady;
	CThreadEvent m_eventEnd;
};
}  // namespace

TEST( ZProfScope, RecordsOnlyWhileItsProfileIsEnabled )
{
	RunInOwnProcess( [] {
		RecurseThenTakeASecond( 1 );
		EXPECT_EQ( g_ZProfile, nullptr );

		g_ZProfProfilesRunningCount = 1;
		RecurseThenTakeASecond( 1 );
		CZProfile *pProfile = g_ZProfile;
		ASSERT_NE( pProfile, nullptr );

		pProfile->m_cEnabled = 1;
		// Three nested outer calls plus the scope below make 4, yet the single second must be
		// counted once, not three times.
		RecurseThenTakeASecond( 3 );
		{
			ZPROF_SCOPE( k_rgchOuter, Network );
			// A scope disabled while open must still close, or the current node wouldn't return to
			// the root.
			pProfile->m_cEnabled = 0;
		}
		EXPECT_EQ( pProfile->m_pCurrentNode, pProfile->m_pRoot );
		EXPECT_FALSE( pProfile->BIsRecording() );

		CZProfNode *pOuter = pProfile->m_pRoot->GetSubNode( k_rgchOuter, "" );
		EXPECT_EQ( pOuter->GetCalls(), 4u );
		EXPECT_EQ( pOuter->GetCycles(), g_ClockSpeed );
		EXPECT_STREQ( pOuter->GetBudgetGroup(), "Network" );
		EXPECT_STREQ( pOuter->GetSubNode( k_rgchInner, "" )->GetBudgetGroup(), "ServerMain" );
	} );
}

TEST( ZProfScope, AFullTableTakesBackTheSlotsOfEndedThreads )
{
	RunInOwnProcess( [] {
		CSpewCapture spew;
		std::list< CProfiledThread > listThreads( k_cMaxThreadsToZProf );
		EXPECT_EQ( spew.Take(), "" );
		EXPECT_FALSE( CProfiledThread().m_bRegistered );
		EXPECT_THAT( spew.Take(), testing::HasSubstr( "No room for new profile" ) );

		// The constructor waits for registration, so threads take slots in list order and this one
		// held slot 100.
		listThreads.erase( std::next( listThreads.begin(), 100 ) );
		CProfiledThread successor;
		EXPECT_EQ( g_ZProfManager.m_rgpThreads[100]->m_unThreadId, successor.GetThreadId() );
	} );
}

#include "common/jobs/framefunction.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <functional>
#include <memory>

using testing::HasSubstr;

namespace
{
class CProbe
{
public:
	CProbe( CFrameFunctionMgr &mgr, EFrameType eFrameType, std::function< bool( const CCycleTimer & ) > fn )
		: m_FrameFunction( "CProbe::BRun", eFrameType, this, &CProbe::BRun ), m_fn( fn )
	{
		mgr.Register( &m_FrameFunction );
	}

	CFrameFunction< CProbe > m_FrameFunction;

private:
	// Through a copy, since the call may destroy this object.
	bool BRun( const CCycleTimer &budget ) { return std::function( m_fn )( budget ); }

	std::function< bool( const CCycleTimer & ) > m_fn;
};

// Time passes only when a test says so.
class FrameFunctions : public testing::Test
{
protected:
	FrameFunctions() { Plat_MoveClocks( 0, 0 ); }
	~FrameFunctions() override { Plat_MoveClocks( 1, 0 ); }

	static void Spend( int cMicroSeconds ) { Plat_MoveClocks( 0, ( cMicroSeconds + 0.0005 ) / 1e6 ); }

	// Notes each of its calls, and has work left after the first cBusyCalls of them.
	std::unique_ptr< CProbe > Tracer( char chName, EFrameType eFrameType, int cBusyCalls = 0, int cMicroSecondsEach = 0 )
	{
		auto pcCalls = std::make_shared< int >( 0 );
		return std::make_unique< CProbe >( m_mgr, eFrameType, [=, this]( const CCycleTimer & ) {
			m_strTrace += chName;
			Spend( cMicroSecondsEach );
			return ++*pcCalls <= cBusyCalls;
		} );
	}

	CFrameFunctionMgr m_mgr;
	std::string m_strTrace;
};
}  // namespace

TEST_F( FrameFunctions, LowPriorityRunsOnlyWhenTheOthersAreThrough )
{
	auto pLow = Tracer( 'l', k_EFrameTypeRunUntilCompletedLowPri, 1, 100 );
	auto pBusy = Tracer( 'a', k_EFrameTypeRunUntilCompleted, 2 );
	auto pIdle = Tracer( 'b', k_EFrameTypeRunUntilCompleted );
	auto pOnce = Tracer( 'o', k_EFrameTypeRunOnce, 9, 30 );

	uint64 cCyclesOnce = 1000;
	uint64 cCyclesRepeated = 0;
	EXPECT_FALSE( m_mgr.BRunFrame( &cCyclesOnce, &cCyclesRepeated ) );
	EXPECT_EQ( m_strTrace, "oababablabl" );
	EXPECT_EQ( cCyclesOnce / k_cCyclesPerMicroSecond, 31u );
	EXPECT_EQ( cCyclesRepeated / k_cCyclesPerMicroSecond, 200u );
}

TEST_F( FrameFunctions, EndlessWorkGetsFiveMillisecondsACallAndFiftyAFrame )
{
	auto pLow = Tracer( 'l', k_EFrameTypeRunUntilCompletedLowPri );
	CProbe endless( m_mgr, k_EFrameTypeRunUntilCompleted, [&]( const CCycleTimer &budget ) {
		int cMilliseconds = 0;
		for ( ; !budget.BBudgetExhausted(); cMilliseconds++ )
			Spend( 1000 );
		m_strTrace += std::to_string( cMilliseconds );
		return true;
	} );

	EXPECT_TRUE( m_mgr.BRunFrame() );
	EXPECT_EQ( m_strTrace, "5555555555" );
}

TEST_F( FrameFunctions, HistoryKnowsTheLastFiveCallsThatWereNotExcused )
{
	int cMicroSeconds = 0;
	bool bExcused = false;
	CProbe probe( m_mgr, k_EFrameTypeRunOnce, [&]( const CCycleTimer & ) {
		Spend( cMicroSeconds );
		if ( bExcused )
			m_mgr.SkipHistoryForCurrentRun();
		return false;
	} );

	const std::tuple< int, bool, bool > rgCalls[] = { { 900, false, false }, { 500, false, false }, { 900, true, false },
		{ 501, false, true }, { 1, false, true }, { 1, false, true }, { 1, false, false } };
	for ( auto [cMicroSecondsOfCall, bCallExcused, bExceeds] : rgCalls )
	{
		cMicroSeconds = cMicroSecondsOfCall;
		bExcused = bCallExcused;
		m_mgr.BRunFrame();
		EXPECT_EQ( probe.m_FrameFunction.BRunHistoryExceeds( 500 ), bExceeds ) << cMicroSeconds;
	}
}

TEST_F( FrameFunctions, FunctionsComeAndGoInsideAPass )
{
	std::unique_ptr< CProbe > pEarlier, pSelf, pLater, pAdded;
	pEarlier = Tracer( 'e', k_EFrameTypeRunOnce );
	pSelf = std::make_unique< CProbe >( m_mgr, k_EFrameTypeRunOnce, [&]( const CCycleTimer & ) {
		pAdded = Tracer( 'a', k_EFrameTypeRunOnce );
		pEarlier.reset();
		pLater.reset();
		pSelf.reset();
		return false;
	} );
	auto pNext = Tracer( 'n', k_EFrameTypeRunOnce );
	pLater = Tracer( 'l', k_EFrameTypeRunOnce );

	m_mgr.BRunFrame();
	m_mgr.BRunFrame();
	EXPECT_EQ( m_strTrace, "enana" );
}

TEST_F( FrameFunctions, ManagerOwnsOnlyTheStaticOnes )
{
	CSpewCapture spew;
	auto pMgr = std::make_unique< CFrameFunctionMgr >();
	EXPECT_FALSE( pMgr->BRunFrameFunctions( k_EFrameTypeRunOnce ) );
	pMgr->RegisterStatic( []( const CCycleTimer & ) { return true; }, "BAlwaysBusy", k_EFrameTypeRunOnce );
	CProbe forgotten( *pMgr, k_EFrameTypeRunOnce, []( const CCycleTimer & ) { return false; } );
	EXPECT_TRUE( pMgr->BRunFrameFunctions( k_EFrameTypeRunOnce ) );

	pMgr.reset();
	EXPECT_THAT( spew.Take(), HasSubstr( "non static FrameFunction still registered" ) );
	EXPECT_FALSE( forgotten.m_FrameFunction.BIsRegistered() );
}

TEST_F( FrameFunctions, MisuseIsReportedAndChangesNothing )
{
	CSpewCapture spew;
	auto pProbe = Tracer( 'p', k_EFrameTypeRunOnce );
	CBaseFrameFunction &function = pProbe->m_FrameFunction;

	function.SetName( std::string( 63, 'x' ).c_str() );
	EXPECT_EQ( spew.Take(), "" );
	function.SetName( std::string( 64, 'y' ).c_str() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Q_strlen( pchName ) < Q_ARRAYSIZE( m_rgchName )" ) );
	EXPECT_EQ( function.GetName(), std::string( 63, 'y' ) );

	m_mgr.Register( &function );
	EXPECT_THAT( spew.Take(), HasSubstr( "BIsRegistered" ) );
	m_mgr.Deregister( &function );
	m_mgr.Deregister( &function );
	EXPECT_THAT( spew.Take(), HasSubstr( "function to deregister not found" ) );

	auto pOfNoKind = Tracer( 'x', k_EFrameTypeMax );
	EXPECT_FALSE( m_mgr.BRunFrameFunctions( k_EFrameTypeMax ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "eFrameType < k_EFrameTypeMax" ) );

	m_mgr.BRunFrame();
	EXPECT_EQ( m_strTrace, "" );
}

TEST_F( FrameFunctions, DeregisteringTheNextFunctionSkipsOnlyThatOne )
{
	std::unique_ptr< CProbe > pNext;
	CProbe remover( m_mgr, k_EFrameTypeRunOnce, [&]( const CCycleTimer & ) {
		m_strTrace += 'a';
		pNext.reset();
		return false;
	} );
	pNext = Tracer( 'b', k_EFrameTypeRunOnce );
	auto pLast = Tracer( 'c', k_EFrameTypeRunOnce );
	m_mgr.BRunFrame();
	EXPECT_EQ( m_strTrace, "ac" );
}

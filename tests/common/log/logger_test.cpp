#include "common/log/logger.h"

#include "tests/support/files.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

TEST( Logger, OnlyPlainMessagesMeetTheConsoleThreshold )
{
	CSpewCapture spew;
	CLogger::Log( k_ELogGroupSMTP, k_ESpewMessage, 1, 1, "inactive " );
	CLogger::Log( k_ELogGroupSMTP, k_ESpewWarning, 5, 5, "warning " );
	SpewIfConsoleLevel( k_ELogGroupSMTP, 1, "inactive " );
	SpewIfConsoleLevel( k_ELogGroupSMTP, 0, "zero " );
	EXPECT_EQ( spew.Take(), "warning zero " );

	CLogger::ActivateLogGroup( k_ELogGroupSMTP, 2, 4 );
	netadr_t adr( 0x0A000001, 80 );
	for ( int nLevel : { 2, 3 } )
	{
		CLogger::Log( k_ELogGroupSMTP, k_ESpewMessage, nLevel, 5, "log %d ", nLevel );
		CLogger::LogWithNetAdr( k_ELogGroupSMTP, k_ESpewMessage, nLevel, 1, &adr, "peer %d ", nLevel );
		_DMsg( "smtp", nLevel, "base %d ", nLevel );
	}
	EXPECT_EQ( spew.Take(), "log 2 peer 2 base 2 " );
	CLogger::ActivateLogGroup( k_ELogGroupSMTP, 0, 0 );
}

TEST( Logger, EveryGroupHasItsName )
{
	for ( int iLogGroup = 0; iLogGroup < k_cLogGroups; iLogGroup++ )
		ASSERT_NE( GetLogGroupName( iLogGroup ), nullptr );
	EXPECT_STREQ( GetLogGroupName( k_ELogGroupJob ), "job" );
	EXPECT_STREQ( GetLogGroupName( k_ELogGroupCustom ), "custom" );
}

TEST( Logger, ANumberThatIsNoGroupPassesOnlyWarnings )
{
	CSpewCapture spew;
	for ( int iLogGroup : { -1, k_cLogGroups, INT32_MAX, INT32_MIN } )
	{
		CLogger::ActivateLogGroup( iLogGroup, 5, 5 );
		CLogger::Log( iLogGroup, k_ESpewMessage, 0, 0, "plain" );
		CLogger::LogWithNetAdr( iLogGroup, k_ESpewWarning, 1, 1, NULL, "warning" );
		EXPECT_EQ( spew.Take(), "warning" );
	}
}

TEST( Logger, FailuresFailTheRunningTest )
{
	CSpewCapture spew;
	for ( int eSpewType : { k_ESpewWarning, k_ESpewAssert, k_ESpewError } )
	{
		Test_SetActive( true );
		CLogger::Log( k_ELogGroupTest, eSpewType, 5, 5, "said" );
		EXPECT_EQ( spew.Take(), "said" );
		EXPECT_EQ( Test_HasFailed(), eSpewType != k_ESpewWarning );
	}
	Test_SetActive( false );
}

TEST( Logger, AnOutputThatLogsIsHeardOnce )
{
	static std::string s_strSaid;
	CSpewCapture restoresOutput;
	SpewOutputFunc( []( int, const char *pchText ) {
		s_strSaid += pchText;
		CLogger::Log( k_ELogGroupTest, k_ESpewWarning, 1, 1, "echo " );
	} );
	CLogger::Log( k_ELogGroupTest, k_ESpewWarning, 1, 1, "first " );
	CLogger::Log( k_ELogGroupTest, k_ESpewWarning, 1, 1, "second " );
	EXPECT_EQ( s_strSaid, "first echo second echo " );
}

TEST( Logger, IsSilentAfterShutdown )
{
	RunInOwnProcess( [] {
		CSpewCapture spew;
		CLogger::Shutdown();
		CLogger::Log( k_ELogGroupTest, k_ESpewError, 1, 1, "late" );
		EXPECT_EQ( spew.Take(), "" );
		CLogger::Shutdown();
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: !sm_bShuttingDown" ) );
	} );
}

TEST( Logger, ThreadsLogWhileTheProcessExits )
{
	for ( int iRun = 0; iRun < 5; iRun++ )
	{
		for ( const char *pchMode : { " direct", " shutdown", " buffered" } )
			ASSERT_EQ( RunCommand( BuiltPath( "log_at_exit" ) + pchMode ).m_nExitCode, 0 ) << pchMode;
	}
}

#ifndef SANITIZED_BUILD
TEST( Logger, ThreadsLogWithoutARace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	for ( const char *pchMode : { " direct", " shutdown", " buffered" } )
	{
		std::string strHelgrind = "valgrind -q --tool=helgrind --fair-sched=yes --error-exitcode=9 ";
		EXPECT_EQ( RunCommand( strHelgrind + BuiltPath( "log_at_exit" ) + pchMode ).m_nExitCode, 0 ) << pchMode;
	}
}
#endif

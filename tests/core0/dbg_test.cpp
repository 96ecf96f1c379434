#include "core0/dbg.h"

#include "core0/validator.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;
using testing::MatchesRegex;

TEST( Dbg, AssertionsNameTheirSourceAndGoOn )
{
	CSpewCapture spew;
	Assert( 1 + 1 == 3 );
	EXPECT_THAT( spew.Take(), MatchesRegex( "tests/core0/dbg_test:[0-9]+: Assertion Failed: 1 \\+ 1 == 3\n" ) );
	AssertFatalMsg( false, "%s", "100%s" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 100%s\n" ) );
	EXPECT_STREQ( k_pchSourceName< "clientdll/user/user.logon.cpp" >, "clientdll/user" );
}

TEST( Dbg, AnAssertionThatKeepsFailingSoonFallsSilentOnTheConsole )
{
	const auto FailOften = [] {
		for ( int iFailure = 0; iFailure < 100; iFailure++ )
			AssertMsg( false, "packet %d", iFailure );
	};
	const SpewOutputFunc_t pfnBefore = GetSpewOutputFunc();
	SpewOutputFunc( NULL );
	testing::internal::CaptureStderr();
	FailOften();
	Assert( !"another" );
	const std::string strConsole = testing::internal::GetCapturedStderr();
	SpewOutputFunc( pfnBefore );
	EXPECT_EQ( std::ranges::count( strConsole, '\n' ), 10 + 3 + 1 ) << strConsole;
	EXPECT_THAT( strConsole, HasSubstr( "packet 63 (failed 64 times)\n" ) );
	EXPECT_THAT( strConsole, HasSubstr( "another" ) );

	CSpewCapture spew;
	FailOften();
	EXPECT_EQ( std::ranges::count( spew.Take(), '\n' ), 100 );
}

TEST( Dbg, AnAssertionsTextIsCutButAMessageIsNot )
{
	const std::string strLong( 5000, 'x' );
	EXPECT_EQ( CAssertMsgBuffer( "%s", strLong.c_str() ).Get(), strLong.substr( 0, 255 ) );

	CSpewCapture spew;
	Warning( "%s", strLong.c_str() );
	EXPECT_EQ( spew.Take(), strLong );
}

TEST( Dbg, AGroupSpeaksUpToItsLevel )
{
	CSpewCapture spew;
	_DMsg( "dbg test", 1, "inactive " );
	SpewAndLogActivate( "dbg test", 2, 5 );
	_DMsg( "dbg test", 2, "two " );
	_DMsg( "dbg test", 3, "three " );
	EXPECT_EQ( spew.Take(), "two " );
}

TEST( Validator, ReportsABlockWithTwoOwners )
{
	CSpewCapture spew;
	CValidator validator;
	int nBlock = 0;
	for ( const char *pchOwner : { "m_first", "m_second" } )
	{
		CValidateScope scope( validator, "CThing", &nBlock, pchOwner );
		validator.ClaimMemory( &nBlock );
	}
	EXPECT_THAT( spew.Take(), HasSubstr( "claimed by CThing m_first and by CThing m_second" ) );
}

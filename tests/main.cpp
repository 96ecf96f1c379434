#include "core0/dbg.h"
#include "tests/support/hostprocess.h"

#include <gtest/gtest.h>

// An assertion only reports and goes on, so a test would pass over it. Here one that no CSpewCapture
// expected fails the test that is running.
static void FailOnAssertion( int nSpewType, const char *pchText )
{
	if ( nSpewType == k_ESpewAssert )
		ADD_FAILURE() << pchText;
	else
		fputs( pchText, nSpewType == k_ESpewMessage ? stdout : stderr );
}

int main( int argc, char **argv )
{
	testing::InitGoogleTest( &argc, argv );
	SpewOutputFunc( FailOnAssertion );
	int nResult = CHostProcess::BRunIfChild( argc, argv ) ? testing::Test::HasFailure() : RUN_ALL_TESTS();
	SpewOutputFunc( NULL );
	return nResult;
}

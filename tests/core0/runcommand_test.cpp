// The tests' own RunCommand, from tests/support/process.h.

#include "tests/support/ownhome.h"
#include "tests/support/process.h"

// A first-level bash whose input is a socket takes itself for a remote shell, and reads the user's start-up file.
TEST( RunCommand, DoesNotReadBashrc )
{
	CTempDir home;
	WriteWholeFile( home.Path( ".bashrc" ), "READ_BASHRC=yes\n" );
	RunWithHome( home, [] {
		unsetenv( "SHLVL" );
		EXPECT_EQ( OutputOf( "echo ${READ_BASHRC:-no}" ), "no\n" );
	} );
}

#pragma once

#include "tests/support/files.h"
#include "tests/support/ownprocess.h"

#include <stdlib.h>

// Runs the body of a test in a child process whose HOME is the given folder. A process finds its registry
// only once, so every test that reaches the registry needs this.
template < class TBody >
void RunWithHome( const CTempDir &home, TBody body )
{
	RunInOwnProcess( [&] {
		setenv( "HOME", home.Path().c_str(), 1 );
		body();
	} );
}

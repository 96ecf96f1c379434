#pragma once

// What kind of build and machine a test runs on, for the few tests that cannot run everywhere.

#include <stdlib.h>

// Valgrind cannot run a sanitized program, and a sanitizer does not survive a limit on its address space.
#if defined( __SANITIZE_ADDRESS__ ) || defined( __SANITIZE_THREAD__ )
#define SANITIZED_BUILD 1
#endif

// Whether this program runs under qemu, started through tests/emulated.
inline bool BEmulated()
{
	return sizeof( void * ) == 4 && getenv( "TAVOK_EMULATED" );
}

#define SKIP_IF_EMULATED( pchReason )                                                                                            \
	if ( BEmulated() )                                                                                                           \
	GTEST_SKIP() << pchReason

#pragma once

// Tells valgrind's helgrind about order between threads that rests on atomic operations, which it cannot
// see. Outside valgrind each of these is a few instructions that do nothing.

#include <stddef.h>
#include <valgrind/helgrind.h>

// What this thread did before the first comes before what a thread does after the second, when both name
// the same address.
inline void RaceDetector_HappensBefore( const volatile void *pv )
{
	ANNOTATE_HAPPENS_BEFORE( pv );
}
inline void RaceDetector_HappensAfter( const volatile void *pv )
{
	ANNOTATE_HAPPENS_AFTER( pv );
}

// Memory that threads use without a lock on purpose: atomics, and what is published through them.
inline void RaceDetector_Ignore( const volatile void *pv, size_t cub )
{
	VALGRIND_HG_DISABLE_CHECKING( pv, cub );
}

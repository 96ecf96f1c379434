#pragma once

// Notes for valgrind's race detector (helgrind), which does not understand atomic operations and would report false races.
// Outside valgrind, these functions cost a few instructions and do nothing.

#include <stddef.h>
#include <valgrind/helgrind.h>

// Call HappensBefore before an atomic write, and HappensAfter in the other thread after it has read that value, both with
// the same address. The detector then knows that the first thread's earlier work is finished.
inline void RaceDetector_HappensBefore( const volatile void *pv )
{
	ANNOTATE_HAPPENS_BEFORE( pv );
}
inline void RaceDetector_HappensAfter( const volatile void *pv )
{
	ANNOTATE_HAPPENS_AFTER( pv );
}

// Turns the detector off for memory that threads deliberately use without a lock, such as an atomic.
inline void RaceDetector_Ignore( const volatile void *pv, size_t cub )
{
	VALGRIND_HG_DISABLE_CHECKING( pv, cub );
}

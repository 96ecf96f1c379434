#pragma once

#include <setjmp.h>

// The error handlers of libjpeg and libpng may not return, so they have to longjmp out of the library. BRun calls
// setjmp, then the work; a handler inside the work calls Abandon.
//
// The jump runs no destructors. Create everything that has a destructor, the codec's own records too, before BRun, and
// use only plain values inside the work. Then no variable has to be volatile either.
class CCodecGuard
{
public:
	// Returns what the work returns, or false if a handler called Abandon.
	template < class TWork >
	[[gnu::noinline]] bool BRun( const TWork &work )
	{
		if ( setjmp( m_jumpTarget ) != 0 )
			return false;
		return work();
	}

	// For the codec's error handler. May be called only while BRun runs.
	[[noreturn]] void Abandon() { longjmp( m_jumpTarget, 1 ); }

private:
	jmp_buf m_jumpTarget;
};

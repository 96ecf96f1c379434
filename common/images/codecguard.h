#pragma once

#include <setjmp.h>

// libjpeg and libpng cannot return from an error: their handler has to jump out of them. This is the one place
// where it lands.
//
// The jump runs no destructors. So whatever needs one, the codec's own records too, belongs to the caller of
// BRun, and the work holds only plain values while it calls the codec. That also keeps everything that is read
// after the jump out of the frame that called setjmp, where it would have to be volatile.
class CCodecGuard
{
public:
	// The answer of the work, or false when it was abandoned.
	template < class TWork >
	[[gnu::noinline]] bool BRun( const TWork &work )
	{
		if ( setjmp( m_jumpTarget ) != 0 )
			return false;
		return work();
	}

	// For the codec's error handler, below BRun.
	[[noreturn]] void Abandon() { longjmp( m_jumpTarget, 1 ); }

private:
	jmp_buf m_jumpTarget;
};

#pragma once

// Buffers for functions that return a formatted string without taking a buffer:
//
//	return FormatTempText( "%d of %d", nDone, nTotal );

#include "core0/platform.h"

class CValidator;

// Returns the next of the calling thread's five buffers. So its contents are valid until the thread has called this five more
// times, or ends. The buffer is not cleared.
char *GetTempTextBuffer();

constexpr int GetTempTextBufferSize()
{
	return 1024;
}

// Formats a string in the next buffer and returns it.
const char *FormatTempText( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );

// Frees the calling thread's buffers. This also happens automatically when a thread ends or calls exit. The buffers of other
// threads are not freed at exit, because those threads may still write to them.
void FreeTempTextBuffers();

// Claims the buffers of all threads.
void ValidateTempTextBuffers( CValidator &validator );

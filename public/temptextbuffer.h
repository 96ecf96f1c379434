#pragma once

// Scratch space for functions that answer with formatted text and take no buffer.

#include "core0/platform.h"

class CValidator;

// The next of the calling thread's five buffers: a text in it lasts until the thread has taken five more,
// or ends. It holds whatever its last user left.
char *GetTempTextBuffer();

constexpr int GetTempTextBufferSize()
{
	return 1024;
}

// Formats into the next buffer, and answers it.
const char *FormatTempText( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );

// Frees the calling thread's buffers; happens by itself when a thread ends or calls exit. Those of other
// threads stay, since they may write to them up to the last moment of the process.
void FreeTempTextBuffers();

// Claims the buffers of all threads.
void ValidateTempTextBuffers( CValidator &validator );

#pragma once

// Scratch space for functions that answer with formatted text and take no buffer.

// The next of the calling thread's five buffers: a text in it lasts until the thread has taken five more.
// It holds whatever its last user left.
char *GetTempTextBuffer();

constexpr int GetTempTextBufferSize()
{
	return 1024;
}

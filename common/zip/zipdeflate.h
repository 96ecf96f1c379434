#pragma once

#include "core0/platform.h"

#include <span>

// Deflates one member of a ZIP archive piece by piece: it pulls the member's bytes through one callback and pushes
// raw deflate data through the other.
struct DeflateState_t
{
	// How many bytes it delivered; 0 or -1 ends the input.
	using ReadFunc_t = int32 ( * )( void *pvParam, uint8 *pubBuffer, uint32 cubBuffer );

	// Sets the count to 0 when it took the bytes. Otherwise the work ends there.
	using FlushFunc_t = void ( * )( void *pvParam, const uint8 *pubBuffer, uint32 *pcubBuffer );

	ReadFunc_t m_pfnRead = NULL;
	FlushFunc_t m_pfnFlush = NULL;
	void *m_pvParam = NULL;
	int m_nLevel = 0;               // 1 (fastest) to 8 (smallest)
	std::span< uint8 > m_output;    // where deflate data collects between flushes
	const char *m_pchError = NULL;  // set when the encoder itself failed

	// Answers how many bytes were flushed, and notes the level in the member's flags.
	uint64 Compress( uint16 *pusMemberFlags );
};

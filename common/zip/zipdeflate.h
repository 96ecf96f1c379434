#pragma once

#include "core0/platform.h"

#include <span>

// Compresses one member of a ZIP archive. It reads the data with one callback and writes raw deflate data with the other.
struct DeflateState_t
{
	// Returns the number of bytes read. 0 and -1 mean the end of the data.
	using ReadFunc_t = int32 ( * )( void *pvParam, uint8 *pubBuffer, uint32 cubBuffer );

	// Sets *pcubBuffer to 0 if the bytes were written. Otherwise Compress stops.
	using FlushFunc_t = void ( * )( void *pvParam, const uint8 *pubBuffer, uint32 *pcubBuffer );

	ReadFunc_t m_pfnRead = NULL;
	FlushFunc_t m_pfnFlush = NULL;
	void *m_pvParam = NULL;
	int m_nLevel = 0;               // 1 (fastest) to 8 (smallest)
	std::span< uint8 > m_output;    // the buffer for compressed data
	const char *m_pchError = NULL;  // set if the encoder failed

	// Returns the compressed size, and stores the level in the member's flags.
	uint64 Compress( uint16 *pusMemberFlags );
};

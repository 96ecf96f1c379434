#pragma once

// Cuts the byte stream of a pipe into frames. The stream may arrive in pieces of any size, and one piece may hold several
// frames, so a small request and its length cost one receive. Memory grows with the bytes that have really come, never
// with the length that a frame claims.

#include "core1/utlmemory.h"

#include <span>

class CUtlBuffer;

using FrameLength_t = uint32;

// The longest frame, with its length: a reply with the largest buffer that a call can ask for, and 64 KiB of other values. The
// first letters of every HTTP request, read as a length, lie above this, so a web page cannot speak to the port.
inline constexpr int64 k_cubLongestFrame = ( 512 * 1024 + 64 ) * 1024;

class CFrameReader
{
public:
	// Returns room for the next bytes of the stream; OnReceived tells how many were written there. The room is empty if
	// the stream cannot go on: the next frame is too long, or there is no memory.
	std::span< uint8 > GetRoom();
	void OnReceived( int cub ) { m_iEnd += cub; }

	// True as soon as the next frame has announced more than k_cubLongestFrame.
	bool BIsNextFrameTooLong() const { return CubNextFrame() > k_cubLongestFrame; }

	bool BHasFrame() const { return CubHeld() >= CubNextFrame(); }

	// Returns true as soon as the next frame's first payload byte has come. An empty frame has the command 0.
	[[nodiscard]] bool BPeekCommand( uint8 *pubCommand ) const;

	// Appends the payload of the next frame, which must be whole. Returns false if the buffer cannot take it.
	[[nodiscard]] bool BTakeFrame( CUtlBuffer &buf );

	// Drops all bytes that have come.
	void Clear();

	void Validate( CValidator &validator, const char *pchName ) { m_memory.Validate( validator, pchName ); }

private:
	static constexpr int k_cubHeader = sizeof( FrameLength_t );

	int CubHeld() const { return m_iEnd - m_iBegin; }
	int64 CubNextFrame() const;  // with its header; only the header, while that is not whole

	CUtlMemory< uint8 > m_memory;
	int m_iBegin = 0;                    // of the next frame; negative if its header has left the block
	int m_iEnd = 0;                      // of the bytes that have come
	FrameLength_t m_cubLongPayload = 0;  // the header that has left the block
};

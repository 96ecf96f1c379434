#pragma once

#include "core0/platform.h"

// A ring buffer of bytes with a fixed size. A write always succeeds: if the buffer is full, the oldest bytes are lost.
//
// The bytes lie behind the object in the same block of memory. So create it with AllocateCircularBuffer, or construct it at the
// start of a block of sizeof( CCircularBuffer ) + nSize bytes.
class CCircularBuffer
{
public:
	explicit CCircularBuffer( int nSize = 0 ) : m_nSize( nSize ) {}
	CCircularBuffer( const CCircularBuffer & ) = delete;
	CCircularBuffer &operator=( const CCircularBuffer & ) = delete;

	int GetSize() const { return m_nSize; }
	int GetReadAvailable() const { return m_nCount; }
	int GetWriteAvailable() const { return m_nSize - m_nCount; }

	void Flush();

	// These begin at the oldest byte and return the number of bytes, at most cub.
	int Peek( void *pvDest, int cub ) const;  // copies the bytes
	int Advance( int cub );                   // removes them
	int Read( void *pvDest, int cub );        // copies and removes them

	// Returns cub, or 0 if the buffer has the size 0.
	int Write( const void *pvSrc, int cub );

private:
	uint8 *Data() { return reinterpret_cast< uint8 * >( this + 1 ); }
	const uint8 *Data() const { return reinterpret_cast< const uint8 * >( this + 1 ); }
	int Wrap( int nPosition, int cub ) const { return int( ( uint32( nPosition ) + uint32( cub ) ) % uint32( m_nSize ) ); }

	int m_nCount = 0;
	int m_nRead = 0;
	int m_nWrite = 0;
	int m_nSize;
};

// Asserts and returns NULL if there is no memory.
CCircularBuffer *AllocateCircularBuffer( int nSize );
void FreeCircularBuffer( CCircularBuffer *pBuffer );

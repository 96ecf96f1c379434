#pragma once

#include "core0/platform.h"

// A queue of bytes with a fixed size, for streams in which the newest matters most: a write always succeeds,
// and pushes out the oldest bytes when it must. The bytes follow the object in the same block, so a ring comes
// from AllocateCircularBuffer, or is constructed at the start of sizeof( CCircularBuffer ) + nSize bytes.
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

	// Each takes the oldest bytes, at most cub of them, and answers how many.
	int Peek( void *pvDest, int cub ) const;  // copies
	int Advance( int cub );                   // removes
	int Read( void *pvDest, int cub );        // both

	// Answers cub; a ring of size 0 takes nothing.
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

// NULL, after a report, when there is no memory for it.
CCircularBuffer *AllocateCircularBuffer( int nSize );
void FreeCircularBuffer( CCircularBuffer *pBuffer );

#include "core1/circularbuffer.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"

#include <algorithm>
#include <new>
#include <string.h>

CCircularBuffer *AllocateCircularBuffer( int nSize )
{
	void *pvBlock = nSize >= 0 ? g_pMemAllocTavok->TryAlloc( sizeof( CCircularBuffer ) + nSize ) : NULL;
	AssertAs( pvBlock, "this" );
	return pvBlock ? new ( pvBlock ) CCircularBuffer( nSize ) : NULL;
}

void FreeCircularBuffer( CCircularBuffer *pBuffer )
{
	g_pMemAllocTavok->Free( pBuffer );
}

void CCircularBuffer::Flush()
{
	m_nCount = 0;
	m_nRead = 0;
	m_nWrite = 0;
}

int CCircularBuffer::Peek( void *pvDest, int cub ) const
{
	cub = std::min( cub, m_nCount );
	if ( cub <= 0 )
		return 0;
	int cubToEnd = std::min( cub, m_nSize - m_nRead );
	memcpy( pvDest, Data() + m_nRead, cubToEnd );
	memcpy( static_cast< uint8 * >( pvDest ) + cubToEnd, Data(), cub - cubToEnd );
	return cub;
}

int CCircularBuffer::Advance( int cub )
{
	cub = std::clamp( cub, 0, m_nCount );
	m_nCount -= cub;
	if ( m_nCount == 0 )
		Flush();
	else
		m_nRead = Wrap( m_nRead, cub );
	return cub;
}

int CCircularBuffer::Read( void *pvDest, int cub )
{
	return Advance( Peek( pvDest, cub ) );
}

int CCircularBuffer::Write( const void *pvSrc, int cub )
{
	if ( cub <= 0 || m_nSize <= 0 )
		return 0;

	// Of more than the ring holds, only the newest bytes would survive.
	int cubKept = std::min( cub, m_nSize );
	const uint8 *pubSrc = static_cast< const uint8 * >( pvSrc ) + ( cub - cubKept );
	int cubToEnd = std::min( cubKept, m_nSize - m_nWrite );
	memcpy( Data() + m_nWrite, pubSrc, cubToEnd );
	memcpy( Data(), pubSrc + cubToEnd, cubKept - cubToEnd );

	m_nWrite = Wrap( m_nWrite, cubKept );
	m_nCount += std::min( cubKept, GetWriteAvailable() );
	if ( m_nCount == m_nSize )
		m_nRead = m_nWrite;
	return cub;
}

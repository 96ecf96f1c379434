#include "common/messages/msgbuffer.h"

#include <algorithm>
#include <string.h>
#include <utility>

void CMsgBuffer::Clear()
{
	m_nCurSize = 0;
	m_nReadCount = 0;
	m_bPushed = false;
	m_bBadRead = false;
	memset( m_rgData, 0, sizeof( m_rgData ) );
}

void CMsgBuffer::PushReadPosition()
{
	m_nPushedReadCount = m_nReadCount;
	m_bPushed = true;
}

void CMsgBuffer::PopReadPosition()
{
	if ( std::exchange( m_bPushed, false ) )
		m_nReadCount = m_nPushedReadCount;
}

void CMsgBuffer::WriteString( const char *pchText )
{
	if ( pchText )
		WriteBuf( strlen( pchText ) + 1, pchText );
	else
		WriteByte( 0 );
}

void CMsgBuffer::WriteBuf( int32 cub, const void *pData )
{
	if ( !pData )
		return;

	if ( cub < 0 || cub > k_cubMaxSize - m_nCurSize )
	{
		if ( m_pfnErrorPrintf )
			m_pfnErrorPrintf( "CMsgBuffer(%s), no room for %i bytes, %i / %i already in use\n", m_pszBufferName, cub, m_nCurSize,
				k_cubMaxSize );
		return;
	}
	memcpy( m_rgData + m_nCurSize, pData, cub );
	m_nCurSize += cub;
}

int32 CMsgBuffer::ReadBuf( int32 cub, void *pOut )
{
	if ( cub < 0 || cub > m_nCurSize - m_nReadCount )
	{
		m_bBadRead = true;
		return -1;
	}
	std::copy_n( m_rgData + m_nReadCount, cub, static_cast< uint8 * >( pOut ) );
	m_nReadCount += cub;
	return 1;
}

const char *CMsgBuffer::ReadString()
{
	thread_local char t_rgchText[k_cubMaxSize];

	int cch = 0;
	while ( cch < k_cubMaxSize - 1 )
	{
		int32 nByte = ReadByte();
		if ( nByte <= 0 || nByte == 0xFF )
			break;
		t_rgchText[cch++] = nByte;
	}
	t_rgchText[cch] = '\0';
	return t_rgchText;
}

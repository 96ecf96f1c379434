#include "common/ipc/framereader.h"

#include "core0/dbg.h"
#include "core1/utlbuffer.h"

#include <algorithm>

namespace
{
// Enough for nearly every request, and for the ten callbacks of a fetch.
constexpr int k_cubLeastRoom = 4096;

// A block that a larger frame has left behind is freed.
constexpr int k_cubKeptWhileIdle = 64 * 1024;
}  // namespace

std::span< uint8 > CFrameReader::GetRoom()
{
	if ( BIsNextFrameTooLong() )
		return {};

	if ( m_iBegin > 0 )
	{
		memmove( m_memory.Base(), m_memory.Base() + m_iBegin, CubHeld() );
		m_iEnd -= std::exchange( m_iBegin, 0 );
	}

	// Only the payload of a long frame stays in the block, so that BTakeFrame can hand the block over.
	if ( m_iBegin == 0 && CubNextFrame() > k_cubKeptWhileIdle )
	{
		memcpy( &m_cubLongPayload, m_memory.Base(), k_cubHeader );
		memmove( m_memory.Base(), m_memory.Base() + k_cubHeader, m_iEnd - k_cubHeader );
		m_iBegin -= k_cubHeader;
		m_iEnd -= k_cubHeader;
	}

	// A long frame gets at most as much new room as it has filled already.
	const int64 cubRoom = std::max< int64 >( std::min< int64 >( CubNextFrame() - CubHeld(), m_iEnd ), k_cubLeastRoom );
	if ( m_iEnd == m_memory.NumAllocated() && !m_memory.BTryEnsureCapacity( std::min( m_iEnd + cubRoom, k_cubLongestFrame ) ) )
		return {};
	return { m_memory.Base() + m_iEnd, size_t( m_memory.NumAllocated() - m_iEnd ) };
}

bool CFrameReader::BPeekCommand( uint8 *pubCommand ) const
{
	if ( CubHeld() <= k_cubHeader && !BHasFrame() )
		return false;
	if ( pubCommand )
		*pubCommand = CubNextFrame() > k_cubHeader ? m_memory.Base()[m_iBegin + k_cubHeader] : 0;
	return true;
}

bool CFrameReader::BTakeFrame( CUtlBuffer &buf )
{
	AssertOrReturn( BHasFrame(), false );
	const int cubFrame = CubNextFrame();
	if ( m_iBegin < 0 && CubHeld() == cubFrame && buf.TellMaxPut() <= 0 && buf.IsGrowable() )
	{
		CUtlBuffer bufFrame;
		bufFrame.Swap( m_memory );
		bufFrame.Clear();
		bufFrame.SeekPut( CUtlBuffer::SEEK_HEAD, m_iEnd );
		buf.Swap( bufFrame );
	}
	else
	{
		buf.Put( m_memory.Base() + ( m_iBegin + k_cubHeader ), cubFrame - k_cubHeader );
	}

	m_iBegin += cubFrame;
	if ( CubHeld() == 0 )
		Clear();
	return buf.IsValid();
}

void CFrameReader::Clear()
{
	m_iBegin = m_iEnd = 0;
	if ( m_memory.NumAllocated() > k_cubKeptWhileIdle )
		m_memory.Purge();
}

int64 CFrameReader::CubNextFrame() const
{
	FrameLength_t cubPayload = 0;
	if ( m_iBegin < 0 )
		cubPayload = m_cubLongPayload;
	else if ( CubHeld() >= k_cubHeader )
		memcpy( &cubPayload, m_memory.Base() + m_iBegin, k_cubHeader );
	return k_cubHeader + int64( cubPayload );
}

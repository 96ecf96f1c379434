/*
 * Manages the buffer's memory, positions and errors, and does the reads and writes that the inline
 * fast path cannot. Reads are checked against max-put and the block, writes against the block
 * alone, and a replaceable handler is asked when the block is too small. Code that moves m_Put
 * forward must then raise max-put, mostly through AddNullTermination. Restart clears both error
 * bits, while a successful SeekGet clears only the get bit.
 */
#include "core1/utlbuffer.h"

#include "core0/dbg.h"
#include "core1/validate.h"

#include <algorithm>

CUtlBuffer::CUtlBuffer( int nGrowSize, int nInitSize, int nFlags ) : m_Memory( nGrowSize ), m_Flags( nFlags )
{
	if ( nInitSize <= 0 )
		return;
	// A failed allocation shows up as the put error, so IsValid reports it.
	if ( m_Memory.BTryEnsureCapacity( nInitSize ) )
		Clear();
	else
		m_Error = PUT_OVERFLOW;
}

CUtlBuffer::CUtlBuffer( const void *pBuffer, int nSize, int nFlags )
	: m_Memory( static_cast< uint8 * >( const_cast< void * >( pBuffer ) ), std::max( nSize, 0 ) ), m_Flags( nFlags )
{
	Assert( nSize != 0 );
	// Read-only data is complete from the start, so max-put covers the whole block. Clear would
	// make the buffer empty.
	if ( IsReadOnly() )
		m_nMaxPut = NumAllocated();
	else
		Clear();
}

void CUtlBuffer::SetExternalBuffer( void *pMemory, int nSize, int nInitialPut, int nFlags )
{
	m_Memory.SetExternalBuffer( pMemory, std::max( nSize, 0 ) );
	m_Flags = nFlags;
	m_nTab = 0;
	// The flags must be set before this, because AddNullTermination reads them. If nInitialPut
	// equals nSize in a text buffer, the terminator needs one byte more than the block has, and
	// the put handler is asked for it.
	Restart( nInitialPut );
	AddNullTermination();
}

void CUtlBuffer::SetBufferType( bool bIsText, bool bContainsCRLF )
{
	m_Flags &= ~( TEXT_BUFFER | CONTAINS_CRLF );
	m_Flags |= ( bIsText ? TEXT_BUFFER : 0 ) | ( bContainsCRLF ? CONTAINS_CRLF : 0 );
}

void CUtlBuffer::SetOverflowFuncs( UtlBufferOverflowFunc_t getFunc, UtlBufferOverflowFunc_t putFunc )
{
	m_GetOverflowFunc = getFunc;
	m_PutOverflowFunc = putFunc;
}

// Leaves max-put below put, so that AddNullTermination has something to do also for an empty buffer.
void CUtlBuffer::Restart( int nPut )
{
	m_Get = 0;
	m_Put = nPut;
	m_nMaxPut = -1;
	m_Error = 0;
}

void CUtlBuffer::Clear()
{
	Restart( 0 );
	AddNullTermination();
}

void CUtlBuffer::Purge()
{
	Restart( 0 );
	// Set by hand, because AddNullTermination could allocate a new block just to hold a
	// terminator.
	m_nMaxPut = 0;
	m_Memory.Purge();
}

void CUtlBuffer::CopyBuffer( const void *pubData, int cubData )
{
	// Clear would write a terminator, possibly into the data, which may be a part of this buffer.
	Restart( 0 );
	Put( pubData, cubData );
	AddNullTermination();
}

void CUtlBuffer::Swap( CUtlBuffer &other )
{
	std::swap( m_Get, other.m_Get );
	std::swap( m_Put, other.m_Put );
	std::swap( m_nMaxPut, other.m_nMaxPut );
	std::swap( m_Error, other.m_Error );
	m_Memory.Swap( other.m_Memory );
}

void CUtlBuffer::Swap( CUtlMemory< uint8 > &mem )
{
	// Count must be read before the swap, since mem holds the old block afterwards.
	Restart( mem.Count() );
	m_nMaxPut = m_Put;
	m_Memory.Swap( mem );
}

void *CUtlBuffer::DetachMemory()
{
	// Detach comes first. Otherwise Clear would write its terminator over the first byte of the
	// text that the caller receives.
	void *pMemory = m_Memory.Detach();
	Clear();
	return pMemory;
}

bool CUtlBuffer::BMakeGrowable()
{
	if ( !m_Memory.IsExternallyAllocated() )
		return true;
	return ( m_Flags & EXTERNAL_GROWABLE ) && m_Memory.BTryConvertToOwnedMemory( 0 );
}

bool CUtlBuffer::EnsureCapacity( int num )
{
	// The comparison is strict, so that one byte beyond num is left for a terminator.
	if ( num < NumAllocated() )
		return true;
	if ( m_Memory.IsExternallyAllocated() && !( m_Flags & EXTERNAL_GROWABLE ) )
		return m_Memory.BTryEnsureCapacity( num );

	// A text buffer can be exactly full, with no terminator. With 8 characters in a block of 8,
	// the terminator is written at index 8 once the block has grown.
	bool bHadRoomForTerminator = m_nMaxPut < NumAllocated();
	// INT32_MAX is ruled out first, because num + 1 would overflow.
	if ( num == INT32_MAX || !BMakeGrowable() || !m_Memory.BTryEnsureCapacity( num + 1 ) )
	{
		m_Error |= PUT_OVERFLOW;
		return false;
	}
	if ( IsText() && !bHadRoomForTerminator && m_Memory.IsIdxValid( m_nMaxPut ) )
		m_Memory[m_nMaxPut] = '\0';
	return true;
}

int CUtlBuffer::SeekTarget( int type, int offset, int nCurrent ) const
{
	switch ( type )
	{
	case SEEK_HEAD:
		return offset;
	case SEEK_CURRENT:
		return ClampToInt( int64( nCurrent ) + offset );
	case SEEK_TAIL:
		// A positive offset counts backwards: with max-put 10, offset 3 gives position 7.
		return ClampToInt( int64( m_nMaxPut ) - offset );
	default:
		return nCurrent;
	}
}

bool CUtlBuffer::SeekGet( int type, int offset )
{
	m_Get = SeekTarget( type, offset, m_Get );
	if ( m_Get > m_nMaxPut )
	{
		m_Error |= GET_OVERFLOW;
		return false;
	}
	m_Error &= ~GET_OVERFLOW;
	return true;
}

void CUtlBuffer::SeekPut( int type, int offset )
{
	m_Put = SeekTarget( type, offset, m_Put );
	AddNullTermination();
}

bool CUtlBuffer::GetOverflow( int )
{
	return false;
}

bool CUtlBuffer::CheckPeekGet( int nOffset, int nSize )
{
	int64 nBegin = int64( m_Get ) + nOffset;
	int64 nEnd = nBegin + nSize;
	if ( ( m_Error & GET_OVERFLOW ) || m_Get < 0 || nBegin < 0 || nSize < 0 || nEnd > m_nMaxPut )
		return false;
	// Max-put can lie beyond the block, so the handler gets a chance to supply the bytes. It is
	// told the size from m_Get: with get 4, offset 2 and size 3, the end is 9 and the handler is
	// asked for 5.
	return nEnd <= NumAllocated() || OnGetOverflow( int( nEnd - m_Get ) );
}

bool CUtlBuffer::CheckGet( int nSize )
{
	if ( CheckPeekGet( 0, nSize ) )
		return true;
	m_Error |= GET_OVERFLOW;
	return false;
}

bool CUtlBuffer::CheckArbitraryPeekGet( int nOffset, int &nIncrement )
{
	int64 cubThere = nOffset < 0 ? 0 : int64( PeekRemaining().size() ) - nOffset;
	// With 10 bytes remaining, offset 6 and a request for 8, the result is 4.
	nIncrement = int( std::max< int64 >( 0, std::min< int64 >( nIncrement, cubThere ) ) );
	return nIncrement != 0;
}

const void *CUtlBuffer::PeekGet( int nMaxSize, int nOffset )
{
	return CheckPeekGet( nOffset, nMaxSize ) ? m_Memory.Base() + m_Get + nOffset : NULL;
}

std::string_view CUtlBuffer::PeekRemaining()
{
	if ( ( m_Error & GET_OVERFLOW ) || m_Get < 0 || m_Get >= m_nMaxPut )
		return {};

	// SeekPut can raise max-put beyond the block.
	int nEnd = m_nMaxPut;
	if ( nEnd > NumAllocated() && !OnGetOverflow( nEnd - m_Get ) )
		nEnd = NumAllocated();
	if ( nEnd <= m_Get )
		return {};
	return { static_cast< const char * >( Base() ) + m_Get, size_t( nEnd - m_Get ) };
}

int CUtlBuffer::GetUpTo( void *pMem, int nSize )
{
	if ( CheckArbitraryPeekGet( 0, nSize ) )
		Get( pMem, nSize );
	return nSize;
}

bool CUtlBuffer::GetString( char *pString, int nMaxChars )
{
	if ( nMaxChars < 1 )
		return false;
	pString[0] = '\0';
	if ( !IsValid() )
		return false;

	EatWhiteSpace();
	int cch = PeekStringLength() - 1;
	if ( cch < 0 )
	{
		m_Error |= GET_OVERFLOW;
		return false;
	}

	int cchKept = std::min( cch, nMaxChars - 1 );
	Get( pString, cchKept );
	pString[cchKept] = '\0';
	if ( cchKept < cch )
	{
		// Skips what did not fit, and in a binary buffer also the NUL. For "abcdef" with nMaxChars
		// 4, "abc" is kept and 3 + 1 bytes are skipped.
		SeekGet( SEEK_CURRENT, cch - cchKept + ( IsText() ? 0 : 1 ) );
		return false;
	}
	if ( !IsText() )
	{
		char chEnd = GetChar();
		AssertMsg( chEnd == 0, "Expected %d but got %d!", 0, chEnd );
	}
	return true;
}

const char *CUtlBuffer::GetStringFast()
{
	if ( !IsValid() )
		return NULL;
	AssertMsg( !IsText(), "CUtlBuffer::GetStringFast: binary buffers only" );
	if ( IsText() )
		return NULL;

	std::string_view rest = PeekRemaining();
	// Without a NUL, find returns npos and this moves to the end of the data. GetChar then fails
	// and returns 0, which is why IsValid is tested as well as chEnd.
	m_Get += std::min( rest.find( '\0' ), rest.size() );
	char chEnd = GetChar();
	AssertMsg( chEnd == 0, "CUtlBuffer::GetStringFast: no string termination" );
	return IsValid() && chEnd == 0 ? rest.data() : NULL;
}

bool CUtlBuffer::PutOverflow( int nSize )
{
	int64 nEnd = int64( m_Put ) + nSize;
	if ( nEnd > INT32_MAX || !BMakeGrowable() )
		return false;
	// NumAllocated is read after BMakeGrowable, which may have replaced the block. Only the
	// shortfall is requested: put 60 plus 10 bytes in a block of 64 asks for 6.
	return nEnd <= NumAllocated() || m_Memory.BTryGrow( int( nEnd - NumAllocated() ) );
}

bool CUtlBuffer::CheckPut( int nSize )
{
	if ( ( m_Error & PUT_OVERFLOW ) || IsReadOnly() )
		return false;
	if ( nSize >= 0 && m_Put >= 0 && ( int64( m_Put ) + nSize <= NumAllocated() || OnPutOverflow( nSize ) ) )
		return true;
	m_Error |= PUT_OVERFLOW;
	return false;
}

void CUtlBuffer::PutGrowing( const void *pMem, int size )
{
	// If the source is in this buffer, it moves when the buffer grows. So its offset is used.
	uintptr_t nSourceOffset = uintptr_t( pMem ) - uintptr_t( Base() );
	// The subtraction is unsigned, so a source below Base wraps to a huge offset, and one
	// comparison tests both ends.
	bool bOwnBytes = nSourceOffset < uintptr_t( NumAllocated() );
	if ( !CheckPut( size ) )
		return;
	memmove( m_Memory.Base() + m_Put, bOwnBytes ? m_Memory.Base() + nSourceOffset : pMem, size );
	m_Put += size;
	AddNullTermination();
}

void CUtlBuffer::AddNullTermination()
{
	// After a write in the middle of the data, a terminator would destroy a valid byte.
	if ( m_Put <= m_nMaxPut )
		return;
	m_nMaxPut = m_Put;
	if ( !IsText() || IsReadOnly() || ( m_Error & PUT_OVERFLOW ) )
		return;
	// Failing to find room for the terminator sets no error, because the text itself is complete.
	if ( m_Put < NumAllocated() || OnPutOverflow( 1 ) )
		m_Memory[m_Put] = '\0';
}

void CUtlBuffer::PutString( const char *pString )
{
	if ( !pString )
		pString = "";
	if ( IsText() )
		PutText( pString );
	else
		Put( pString, int( strlen( pString ) ) + 1 );
}

DEFINE_VALIDATE( CUtlBuffer, m_Memory )

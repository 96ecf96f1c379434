/*
 * Keeps a growable array of bits in 32-bit integers and writes, reads or prints such integers.
 * Resize is the center: the constructor and destructor go through it too, and it picks AllocInts
 * or ReallocInts and then clears what is new. A single integer lives in the object and several
 * live on the heap, so crossing that border moves the first one.
 */
#include "core1/bitstring.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

static constexpr int k_cBitsPerInt = 32;

void CVariableBitStringBase::Resize( int resizeNumBits )
{
	Assert( resizeNumBits >= 0 );
	if ( resizeNumBits < 0 )
		return;

	// Shrinking leaves what it cuts off in the last int, so growing must clear it.
	int cBitsInLastInt = m_numBits % k_cBitsPerInt;
	// With 5 bits in use the mask is 31. A full last int must be skipped, because its remainder is
	// 0 and the mask would clear it.
	if ( resizeNumBits >= m_numBits && cBitsInLastInt != 0 )
		GetInts()[m_numInts - 1] &= ( 1u << cBitsInLastInt ) - 1;

	int numIntsBefore = m_numInts;
	// Rounds up: 33 bits need 2 ints. The sum is made in 64 bits so that sizes near INT_MAX do not
	// overflow.
	int numInts = int( ( int64( resizeNumBits ) + k_cBitsPerInt - 1 ) / k_cBitsPerInt );
	if ( numIntsBefore == 0 )
		AllocInts( numInts );
	else if ( numInts != numIntsBefore )
		ReallocInts( numInts );
	if ( numInts > numIntsBefore )
		std::fill( GetInts() + numIntsBefore, GetInts() + numInts, 0 );
	m_numBits = resizeNumBits;
}

void CVariableBitStringBase::AllocInts( int numInts )
{
	Assert( !m_pInt );
	if ( numInts > 1 )
		m_pInt = static_cast< uint32 * >( g_pMemAllocTavok->Alloc( numInts * sizeof( uint32 ) ) );
	m_numInts = numInts;
}

void CVariableBitStringBase::ReallocInts( int numInts )
{
	Assert( GetInts() );
	// Saved before the storage changes, since growing from one int leaves its value inline and
	// shrinking to one frees the heap copy.
	uint32 iFirstInt = GetInts()[0];
	if ( numInts > 1 )
		m_pInt = static_cast< uint32 * >( g_pMemAllocTavok->Realloc( m_pInt, numInts * sizeof( uint32 ) ) );
	else
		g_pMemAllocTavok->Free( std::exchange( m_pInt, nullptr ) );
	m_numInts = numInts;
	if ( numInts > 0 )
		GetInts()[0] = iFirstInt;
}

void CVariableBitStringBase::ValidateOperandSize( const CVariableBitStringBase &operand ) const
{
	Assert( Size() == operand.Size() );
}

DEFINE_VALIDATE( CVariableBitStringBase, m_pInt )

void SaveBitStringToBuffer( const uint32 *pInts, int numInts, CUtlBuffer &buf )
{
	for ( int i = 0; i < numInts; ++i )
		buf.PutInt( int32( pInts[i] ) );
}

void LoadBitStringFromBuffer( uint32 *pInts, int numInts, CUtlBuffer &buf )
{
	for ( int i = 0; i < numInts; ++i )
		pInts[i] = uint32( buf.GetInt() );
}

void DebugPrintBitStringBits( const uint32 *pInts, int numInts )
{
	for ( int i = 0; i < numInts; ++i )
	{
		for ( int iBit = 0; iBit < k_cBitsPerInt; ++iBit )
			Msg( "%d", int( pInts[i] >> iBit & 1 ) );
	}
	Msg( "\n" );
}

#include "common/simplebitstring.h"

#include "core0/dbg.h"

#include <algorithm>

// cBits is 0 to 8.
static uint8 LowBitsMask( uint32 cBits )
{
	return static_cast< uint8 >( ( 1u << cBits ) - 1 );
}

// cBits is 0 to 8.
static uint8 HighBitsMask( uint32 cBits )
{
	return static_cast< uint8 >( 0xFF00u >> cBits );
}

void CSimpleBitString::AppendBits( uint64 data, uint32 NumSignificantLowBitsOfData )
{
	AssertOrReturn( NumSignificantLowBitsOfData <= 64 );
	for ( uint32 cBitsLeft = NumSignificantLowBitsOfData; cBitsLeft > 0; )
	{
		uint32 cBitsFree = 8 - m_uNumBits % 8;
		uint32 cBits = std::min( cBitsLeft, cBitsFree );
		cBitsLeft -= cBits;
		m_vecU8[m_uNumBits / 8] |= ( ( data >> cBitsLeft ) & LowBitsMask( cBits ) ) << ( cBitsFree - cBits );
		m_uNumBits += cBits;
		if ( cBits == cBitsFree )
			m_vecU8.AddToTail( 0 );
	}
}

void CSimpleBitString::AppendBytes( const uint8 *pData, uint32 NumBits )
{
	AssertOrReturn( pData );
	for ( uint32 i = 0; i < NumBits / 8; i++ )
		AppendBits( pData[i], 8 );
	if ( uint32 cBitsOver = NumBits % 8 )
		AppendBits( pData[NumBits / 8] >> ( 8 - cBitsOver ), cBitsOver );
}

void CSimpleBitString::ReversiblyObfusticateBitsFromStart(
	uint32 NumBits, const uint8 *pObfusticationData, uint32 cubObfusticationData )
{
	AssertOrReturn( pObfusticationData );
	if ( NumBits > m_uNumBits || NumBits > uint64( cubObfusticationData ) * 8 )
	{
		AssertMsg( false, "ReversiblyObfusticateBitsFromStart(): Bad NumBits" );
		return;
	}

	for ( uint32 i = 0; i < NumBits / 8; i++ )
		m_vecU8[i] ^= pObfusticationData[i];
	if ( uint32 cBitsOver = NumBits % 8 )
		m_vecU8[NumBits / 8] ^= pObfusticationData[NumBits / 8] & HighBitsMask( cBitsOver );
}

uint8 CSimpleBitString::GenerateByteChecksumFromStart( uint32 NumBits ) const
{
	if ( NumBits > m_uNumBits )
	{
		AssertMsg( false, "GenerateByteChecksumFromStart(): Bad NumBits" );
		return 0;
	}

	uint8 ubSum = m_vecU8[NumBits / 8] & HighBitsMask( NumBits % 8 );
	for ( uint32 i = 0; i < NumBits / 8; i++ )
		ubSum += m_vecU8[i];
	return ubSum;
}

uint64 CSimpleBitStringIterator::GetNextBits( uint32 NumBitsToGet )
{
	AssertOrReturn( NumBitsToGet <= 64, 0 );
	if ( NumBitsToGet > m_rSimpleBitString.m_uNumBits - m_uNextBitIdx )
	{
		AssertMsg( false, "Not enough bits in CSimpleBitString" );
		return 0;
	}

	uint64 ulBits = 0;
	for ( uint32 cBitsLeft = NumBitsToGet; cBitsLeft > 0; )
	{
		uint32 Idx = m_uNextBitIdx / 8;
		Assert( Idx < (uint32)m_rSimpleBitString.m_vecU8.Count() );
		uint32 cBitsUnread = 8 - m_uNextBitIdx % 8;
		uint32 cBits = std::min( cBitsLeft, cBitsUnread );
		ulBits = ( ulBits << cBits ) | ( ( m_rSimpleBitString.m_vecU8[Idx] >> ( cBitsUnread - cBits ) ) & LowBitsMask( cBits ) );
		m_uNextBitIdx += cBits;
		cBitsLeft -= cBits;
	}
	return ulBits;
}

uint32 CSimpleBitStringIterator::GetNextBits32( uint32 NumBitsToGet )
{
	Assert( NumBitsToGet <= 32 );
	return static_cast< uint32 >( GetNextBits( NumBitsToGet ) );
}

#pragma once

#include "public/core1/utlvector.h"

// Packs values of 0 to 64 bits into bytes, most significant bit first. CSimpleBitStringIterator reads them back. With
// invalid arguments the methods assert, and then do nothing or return 0.
class CSimpleBitString
{
public:
	CSimpleBitString() { m_vecU8.AddToTail( 0 ); }

	uint32 GetNumBits() const { return m_uNumBits; }

	// Returns GetNumBits() / 8 + 1 bytes. Unused bits are 0.
	const CUtlVector< uint8 > &GetBytes() const { return m_vecU8; }

	// Appends the low bits of data, at most 64.
	void AppendBits( uint64 data, uint32 NumSignificantLowBitsOfData );

	// Appends the first NumBits bits at pData, starting with the high bit of each byte.
	void AppendBytes( const uint8 *pData, uint32 NumBits );

	// XORs the first NumBits bits with pObfusticationData. A second call with the same data undoes it.
	void ReversiblyObfusticateBitsFromStart( uint32 NumBits, const uint8 *pObfusticationData, uint32 cubObfusticationData );

	// Returns the sum, modulo 256, of the bytes that hold the first NumBits bits. Later bits count as 0.
	uint8 GenerateByteChecksumFromStart( uint32 NumBits ) const;

private:
	friend class CSimpleBitStringIterator;

	uint32 m_uNumBits = 0;
	CUtlVector< uint8 > m_vecU8;
};

// Reads the values of a bit string in order. The string must outlive the iterator.
class CSimpleBitStringIterator
{
public:
	explicit CSimpleBitStringIterator( const CSimpleBitString &bitString ) : m_rSimpleBitString( bitString ) {}

	// If fewer bits are left, these assert, return 0 and do not move on.
	uint64 GetNextBits( uint32 NumBitsToGet );
	uint32 GetNextBits32( uint32 NumBitsToGet );

private:
	const CSimpleBitString &m_rSimpleBitString;
	uint32 m_uNextBitIdx = 0;
};

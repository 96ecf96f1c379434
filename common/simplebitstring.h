#pragma once

#include "core1/utlvector.h"

// Values of any width packed into bytes, most significant bit first. Misuse is reported by an assertion;
// the operation then does nothing, or answers 0.
class CSimpleBitString
{
public:
	CSimpleBitString() { m_vecU8.AddToTail( 0 ); }

	uint32 GetNumBits() const { return m_uNumBits; }

	// Always one byte more than the bits fill completely. Bits not yet appended are 0.
	const CUtlVector< uint8 > &GetBytes() const { return m_vecU8; }

	// At most 64 bits.
	void AppendBits( uint64 data, uint32 NumSignificantLowBitsOfData );

	// The first NumBits bits at pData, the high bit of each byte first.
	void AppendBytes( const uint8 *pData, uint32 NumBits );

	// XORs the first NumBits bits with those of a pad; a second call with the same pad undoes it.
	void ReversiblyObfusticateBitsFromStart( uint32 NumBits, const uint8 *pObfusticationData, uint32 cubObfusticationData );

	// The sum modulo 256 of the bytes that hold the first NumBits bits, all later bits taken as 0.
	uint8 GenerateByteChecksumFromStart( uint32 NumBits ) const;

private:
	friend class CSimpleBitStringIterator;

	uint32 m_uNumBits = 0;
	CUtlVector< uint8 > m_vecU8;
};

// Reads a bit string from its start, in the order of appending. The string must outlive it.
class CSimpleBitStringIterator
{
public:
	explicit CSimpleBitStringIterator( const CSimpleBitString &bitString ) : m_rSimpleBitString( bitString ) {}

	// Asked for more bits than are left, they answer 0 and stay where they are.
	uint64 GetNextBits( uint32 NumBitsToGet );
	uint32 GetNextBits32( uint32 NumBitsToGet );

private:
	const CSimpleBitString &m_rSimpleBitString;
	uint32 m_uNextBitIdx = 0;
};

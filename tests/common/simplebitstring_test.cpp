/*
 * Checks a string of bits that fills each byte from its high end, the iterator that reads it back,
 * and the checksum and masking of a leading run of bits. Values go in by their low bits, byte
 * arrays from their high bits, and both may start in the middle of a byte.
 */
#include "common/simplebitstring.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

static std::vector< uint8 > Bytes( const CSimpleBitString &bits )
{
	return { bits.GetBytes().begin(), bits.GetBytes().end() };
}

TEST( SimpleBitString, FillsBytesFromTheirHighBit )
{
	CSimpleBitString bits;
	bits.AppendBits( 1, 1 );
	// Of 0xFA the low three bits 010 are taken; behind the first 1 they give 1010, so the byte is
	// 0xA0.
	bits.AppendBits( 0xFA, 3 );
	EXPECT_THAT( Bytes( bits ), ElementsAre( 0xA0 ) );

	const uint8 rgub[] = { 0x12, 0x3F };
	bits.AppendBytes( rgub, 12 );
	EXPECT_EQ( bits.GetNumBits(), 16u );
	EXPECT_THAT( Bytes( bits ), ElementsAre( 0xA1, 0x23, 0 ) );
}

TEST( SimpleBitString, ReadsBackEveryWidthAtEveryAlignment )
{
	for ( uint32 cBitsBefore = 0; cBitsBefore < 8; cBitsBefore++ )
	{
		// Both generators start from the same default seed, so expected replays the numbers that
		// were written.
		std::mt19937_64 written, expected;
		CSimpleBitString bits;
		bits.AppendBits( 0, cBitsBefore );
		for ( uint32 cBits = 1; cBits <= 64; cBits++ )
			bits.AppendBits( written(), cBits );

		CSimpleBitStringIterator iterator( bits );
		EXPECT_EQ( iterator.GetNextBits32( cBitsBefore ), 0u );
		for ( uint32 cBits = 1; cBits <= 64; cBits++ )
			EXPECT_EQ( iterator.GetNextBits( cBits ), expected() & ( ~0ull >> ( 64 - cBits ) ) ) << cBits;
	}
}

TEST( SimpleBitString, PadAndChecksumCoverOnlyTheBitsAskedFor )
{
	const uint8 rgubPad[] = { 0xFF, 0xFF };
	CSimpleBitString bits;
	bits.AppendBits( 0xC75A, 16 );
	// Sums the bytes modulo 256 with the bits past the end taken as zero: 0xC7 + 0x50 = 0x117
	// gives 0x17, and 0xC7 + 0x5A = 0x121 gives 0x21.
	EXPECT_EQ( bits.GenerateByteChecksumFromStart( 12 ), 0x17 );
	EXPECT_EQ( bits.GenerateByteChecksumFromStart( 16 ), 0x21 );

	bits.ReversiblyObfusticateBitsFromStart( 12, rgubPad, 2 );
	EXPECT_THAT( Bytes( bits ), ElementsAre( 0x38, 0xAA, 0 ) );
	bits.ReversiblyObfusticateBitsFromStart( 12, rgubPad, 2 );
	EXPECT_THAT( Bytes( bits ), ElementsAre( 0xC7, 0x5A, 0 ) );
}

TEST( SimpleBitString, MisuseIsReportedAndChangesNothing )
{
	CSpewCapture spew;
	const uint8 rgubPad[] = { 0xFF };
	CSimpleBitString bits;
	bits.AppendBits( 0x3FF, 10 );

	bits.AppendBits( 1, 65 );
	EXPECT_THAT( spew.Take(), HasSubstr( "NumSignificantLowBitsOfData <= 64" ) );
	bits.ReversiblyObfusticateBitsFromStart( 9, rgubPad, 1 );
	EXPECT_THAT( spew.Take(), HasSubstr( "ReversiblyObfusticateBitsFromStart(): Bad NumBits" ) );
	EXPECT_EQ( bits.GenerateByteChecksumFromStart( 11 ), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "GenerateByteChecksumFromStart(): Bad NumBits" ) );

	CSimpleBitStringIterator iterator( bits );
	EXPECT_EQ( iterator.GetNextBits( 11 ), 0u );
	EXPECT_THAT( spew.Take(), HasSubstr( "Not enough bits in CSimpleBitString" ) );
	// The refused read did not advance the iterator, so all ten bits are still there.
	EXPECT_EQ( iterator.GetNextBits( 10 ), 0x3FFu );
}

/*
 * Checks a bit string stored in 32-bit words, where bit i is bit i % 32 of word i / 32. The tests
 * set and read the words through GetInts and compare them with the size asked for. A failed
 * assertion arrives as captured spew, so a bad size can be tested without ending the run.
 */
#include "core1/bitstring.h"

#include "core1/utlbuffer.h"
#include "public/core1/utlvector.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

TEST( BitString, ResizingKeepsOldBitsAndClearsNewOnes )
{
	const int rgcBits[] = { 0, 1, 5, 10, 32, 33, 64, 70, 200 };
	for ( int cBefore : rgcBits )
	{
		for ( int cAfter : rgcBits )
		{
			CVariableBitStringBase bits( cBefore );
			// Whole words are filled, so the bits past cBefore are ones as well. Growing from 5 to
			// 10 bits stays in one word and must still clear bits 5 to 9.
			std::fill_n( bits.GetInts(), bits.GetNumInts(), ~0u );
			bits.Resize( cAfter );
			ASSERT_EQ( bits.Size(), cAfter );
			ASSERT_EQ( bits.GetNumInts(), ( cAfter + 31 ) / 32 );
			for ( int i = 0; i < cAfter; ++i )
				ASSERT_EQ( bits.GetInts()[i / 32] >> i % 32 & 1, i < cBefore ) << cBefore << " to " << cAfter << ", bit " << i;
		}
	}
}

TEST( BitString, SurvivesBeingMovedByAContainer )
{
	CUtlVector< CVariableBitStringBase > vecBits;
	for ( uint32 i = 0; i < 100; ++i )
	{
		CVariableBitStringBase &bits = vecBits[vecBits.InsertBefore( 0 )];
		bits.Resize( 32 );
		bits.GetInts()[0] = i;
	}
	for ( uint32 i = 0; i < 100; ++i )
		EXPECT_EQ( vecBits[i].GetInts()[0], 99 - i );
}

TEST( BitString, IsSavedPrintedAndChecked )
{
	// Bits print lowest first: 5 gives 101, and 0x80000000 has just bit 31, which is bit 63 of the
	// whole, behind 60 zeros.
	const uint32 rgunSaved[] = { 5, 0x80000000 };
	CUtlBuffer buf;
	SaveBitStringToBuffer( rgunSaved, 2, buf );
	CVariableBitStringBase bits( 64 );
	LoadBitStringFromBuffer( bits.GetInts(), bits.GetNumInts(), buf );

	CSpewCapture spew;
	DebugPrintBitStringBits( bits.GetInts(), bits.GetNumInts() );
	EXPECT_EQ( spew.Take(), "101" + std::string( 60, '0' ) + "1\n" );

	bits.Resize( -1 );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "resizeNumBits >= 0" ) );
	bits.ValidateOperandSize( CVariableBitStringBase( 64 ) );
	EXPECT_EQ( spew.Take(), "" );
	bits.ValidateOperandSize( CVariableBitStringBase( 63 ) );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "Size() == operand.Size()" ) );
}

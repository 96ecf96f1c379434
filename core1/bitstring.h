#pragma once

#include "core0/platform.h"

class CUtlBuffer;
class CValidator;

// A resizable array of bits. Bit i is bit i % 32 of GetInts()[i / 32]. Up to 32 bits need no allocation. Containers may hold
// such objects.
class CVariableBitStringBase
{
public:
	explicit CVariableBitStringBase( int numBits = 0 ) { Resize( numBits ); }
	~CVariableBitStringBase() { Resize( 0 ); }
	CVariableBitStringBase( const CVariableBitStringBase & ) = delete;
	CVariableBitStringBase &operator=( const CVariableBitStringBase & ) = delete;

	int Size() const { return m_numBits; }
	int GetNumInts() const { return m_numInts; }

	// Returns NULL if there are no bits. The pointer is valid until the next Resize.
	uint32 *GetInts() { return m_numInts == 1 ? &m_iInlineInt : m_pInt; }
	const uint32 *GetInts() const { return m_numInts == 1 ? &m_iInlineInt : m_pInt; }

	// Old bits keep their values, and new bits are 0.
	void Resize( int resizeNumBits );

	// Asserts that the two arrays have the same size. For operations that combine them.
	void ValidateOperandSize( const CVariableBitStringBase &operand ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	void AllocInts( int numInts );
	void ReallocInts( int numInts );

	int m_numBits = 0;
	int m_numInts = 0;
	uint32 m_iInlineInt = 0;
	uint32 *m_pInt = NULL;  // for more than one int
};

// Write and read the integers of a bit array, without their number.
void SaveBitStringToBuffer( const uint32 *pInts, int numInts, CUtlBuffer &buf );
void LoadBitStringFromBuffer( uint32 *pInts, int numInts, CUtlBuffer &buf );

// Prints one line of ones and zeros that begins with bit 0.
void DebugPrintBitStringBits( const uint32 *pInts, int numInts );

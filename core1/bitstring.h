#pragma once

#include "core0/platform.h"

class CUtlBuffer;
class CValidator;

// The storage of a string of bits whose length can change: bit i is bit i % 32 of int i / 32. Up to 32 bits
// need no allocation. It holds no pointer to itself, so it may be an element of a container.
class CVariableBitStringBase
{
public:
	explicit CVariableBitStringBase( int numBits = 0 ) { Resize( numBits ); }
	~CVariableBitStringBase() { Resize( 0 ); }
	CVariableBitStringBase( const CVariableBitStringBase & ) = delete;
	CVariableBitStringBase &operator=( const CVariableBitStringBase & ) = delete;

	int Size() const { return m_numBits; }
	int GetNumInts() const { return m_numInts; }

	// NULL for no bits; good until the next Resize.
	uint32 *GetInts() { return m_numInts == 1 ? &m_iInlineInt : m_pInt; }
	const uint32 *GetInts() const { return m_numInts == 1 ? &m_iInlineInt : m_pInt; }

	// The bits that stay keep their values, and new ones are clear.
	void Resize( int resizeNumBits );

	// For operations between two strings: reports when their sizes differ.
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

// The ints of a bit string, one PutInt or GetInt each.
void SaveBitStringToBuffer( const uint32 *pInts, int numInts, CUtlBuffer &buf );
void LoadBitStringFromBuffer( uint32 *pInts, int numInts, CUtlBuffer &buf );

// One line of ones and zeros, bit 0 first.
void DebugPrintBitStringBits( const uint32 *pInts, int numInts );

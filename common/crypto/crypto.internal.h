#pragma once

// What the files behind CCrypto share; no part of its interface.

#include "common/crypto/crypto.h"
#include "core0/dbg.h"
#include "core1/zprofscope.h"

#include <exception>

// For a precondition without which there is no way on: reports as Assert does, and fails the function.
#define AssertOrFail( exp )                                                                                                      \
	do                                                                                                                           \
	{                                                                                                                            \
		if ( !( exp ) )                                                                                                          \
		{                                                                                                                        \
			AssertMsgImplementation( "Assertion Failed: " #exp, SOURCE_NAME, __LINE__ );                                         \
			return false;                                                                                                        \
		}                                                                                                                        \
	} while ( false )

// Crypto++ reports every failure by throwing. All calls into it stand inside this, which answers what
// the function answers, or false.
template < typename Func >
bool BWithoutThrowing( Func func )
{
	try
	{
		return func();
	}
	catch ( const std::exception & )
	{
		return false;
	}
}

// pchAction is "encoding", "decryption" and so on.
inline void ReportOutputTooSmall( const char *pchFunction, const char *pchAction, uint64 cubNeeded, uint32 cubCapacity )
{
	AssertMsg( false, "%s: insufficient output buffer for %s, needed %llu got %u\n", pchFunction, pchAction, cubNeeded, cubCapacity );
}

// Whether a result fits the caller's buffer; reports it when not.
inline bool BOutputFits( const char *pchFunction, const char *pchAction, uint64 cubNeeded, uint32 cubCapacity )
{
	if ( cubNeeded > cubCapacity )
		ReportOutputTooSmall( pchFunction, pchAction, cubNeeded, cubCapacity );
	return cubNeeded <= cubCapacity;
}

// An unpredictable block, at a fraction of the cost of CCrypto::GenerateRandomBlock.
bool BGenerateRandomIV( uint8 rgubIV[k_nSymmetricBlockSize] );

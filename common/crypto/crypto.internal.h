#pragma once

// Internal to common/crypto: helpers of the files that implement CCrypto.

#include "common/crypto/crypto.h"
#include "core0/dbg.h"
#include "core1/zprofscope.h"

#include <exception>

// Crypto++ reports failures with exceptions. Wrap all calls to it in this: it returns what the function returns, or false
// after an exception.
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

// Returns true if a result fits the caller's buffer; otherwise asserts.
inline bool BOutputFits( const char *pchFunction, const char *pchAction, uint64 cubNeeded, uint32 cubCapacity )
{
	if ( cubNeeded > cubCapacity )
		ReportOutputTooSmall( pchFunction, pchAction, cubNeeded, cubCapacity );
	return cubNeeded <= cubCapacity;
}

// Generates a random IV, much faster than CCrypto::GenerateRandomBlock.
bool BGenerateRandomIV( uint8 rgubIV[k_nSymmetricBlockSize] );

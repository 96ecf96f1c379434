#pragma once

#include "tests/support/bytes.h"

#include <gtest/gtest.h>
#include <optional>

// What an operation produced, or nothing when it failed.
using Output_t = std::optional< std::string >;

// Runs func( pubOutput, pcubOutput ) on a buffer of the given capacity, and holds it to the rules of all
// such buffers: nothing is written behind it, and a failure leaves the length alone.
template < typename Func >
Output_t OutputWithCapacity( uint32 cubCapacity, Func func )
{
	const std::string strGuard( 32, '\xA5' );
	std::string strBuffer = std::string( cubCapacity, '?' ) + strGuard;
	uint32 cubOutput = cubCapacity;
	const bool bSucceeded = func( reinterpret_cast< uint8 * >( strBuffer.data() ), &cubOutput );

	EXPECT_EQ( strBuffer.substr( cubCapacity ), strGuard );
	if ( bSucceeded )
		return strBuffer.substr( 0, cubOutput );

	EXPECT_EQ( cubOutput, cubCapacity );
	return std::nullopt;
}

// The operations of the form ( input, length, output, capacity, key, length ).
using KeyedOperation_t = bool ( * )( const uint8 *, uint32, uint8 *, uint32 *, const uint8 *, uint32 );

inline Output_t Apply( KeyedOperation_t pfnOperation, std::string_view input, std::string_view key, uint32 cubCapacity )
{
	return OutputWithCapacity( cubCapacity, [&]( uint8 *pubOutput, uint32 *pcubOutput ) {
		return pfnOperation( Bytes( input ), input.size(), pubOutput, pcubOutput, Bytes( key ), key.size() );
	} );
}

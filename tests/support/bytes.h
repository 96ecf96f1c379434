#pragma once

// Tests keep bytes in strings, which compare and print well; the library takes pointers.

#include "core0/platform.h"

#include <string>
#include <string_view>

inline const uint8 *Bytes( std::string_view data )
{
	return reinterpret_cast< const uint8 * >( data.data() );
}

inline std::string AsString( const uint8 *pubData, size_t cubData )
{
	return std::string( reinterpret_cast< const char * >( pubData ), cubData );
}

template < size_t N >
std::string AsString( const uint8 ( &rgubData )[N] )
{
	return AsString( rgubData, N );
}

// In lower case, as command-line tools take and print it.
inline std::string Hex( std::string_view data )
{
	std::string strHex;
	for ( uint8 ub : data )
		strHex += { "0123456789abcdef"[ub >> 4], "0123456789abcdef"[ub & 15] };
	return strHex;
}

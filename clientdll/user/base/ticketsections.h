#pragma once

// Session tickets and connect blobs are made of sections: a little-endian uint32 length, and that many bytes.

#include "core0/platform.h"

#include <span>
#include <string.h>

// Moves the next section from the front of rest into section. Returns false, and changes neither, if it is not all there.
inline bool BTakeSection( std::span< const uint8 > &rest, std::span< const uint8 > &section )
{
	uint32 cubSection;
	if ( rest.size() < sizeof( cubSection ) )
		return false;
	memcpy( &cubSection, rest.data(), sizeof( cubSection ) );
	if ( cubSection > rest.size() - sizeof( cubSection ) )
		return false;

	section = rest.subspan( sizeof( cubSection ), cubSection );
	rest = rest.subspan( sizeof( cubSection ) + cubSection );
	return true;
}

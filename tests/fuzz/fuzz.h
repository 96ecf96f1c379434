#pragma once

// Readers of outside bytes, fed with valid samples that were flipped, cut, repeated and spliced.
//
//	build/asan/bin/tavok_fuzz NAME [SECONDS [SEED]]     (tavok_fuzz_clientdll for the entries in clientdll/)
//
// A run fails when the reader crashes, takes more than 512 MiB, refuses one of its own samples, or accepts
// none of the changed ones. The input that ended it is left in NAME.crash. An entry stands in NAME_fuzz.cpp:
//
//	static CFuzzEntry s_entry( "tga", Samples, BReadTGA );

#include "core0/platform.h"

#include <string>
#include <vector>

class CFuzzEntry
{
public:
	using SamplesFunc_t = std::vector< std::string > ( * )();

	// True when the reader took the bytes for valid. They lie in a block of exactly their size.
	using ReadFunc_t = bool ( * )( const uint8 *pubData, uint32 cubData );

	CFuzzEntry( const char *pchName, SamplesFunc_t pfnSamples, ReadFunc_t pfnRead );
};

#pragma once

// What the entries for the two stats files share.

#include "clientdll/stats/statsschema.h"
#include "core1/utlbuffer.h"

#include <stdlib.h>
#include <string>

inline constexpr char k_szSampleStatsSchema[] = R"(game { version 3 stats {
	1 { type INT name steps default 2 }
	2 { type FLOAT name speed }
	8 { type 4 bits {
		0 { name WALKER progress { value { operation statvalue operand1 steps } min_val 0 max_val 100 } }
		1 { name RUNNER progress { value { operation statvalue operand1 speed } max_val 2.5 } } } } } })";

// The binary form of a tree that is given as text.
inline std::string StatsFileFrom( const std::string &strText )
{
	KeyValues kv( "" );
	CUtlBuffer buf;
	if ( !kv.LoadFromBuffer( "sample", strText.c_str() ) || !kv.WriteAsBinary( buf ) )
		abort();
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

inline void LoadSampleStatsSchema( ClUserGameStatsSchema &schema )
{
	CUtlBuffer buf( k_szSampleStatsSchema, strlen( k_szSampleStatsSchema ), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	if ( !schema.InitFromBuffer( buf, true ) )
		abort();
}

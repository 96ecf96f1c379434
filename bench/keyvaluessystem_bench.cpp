/*
 * Times 1,000 look-ups of key names through GetSymbolForText against the same look-ups in a
 * std::unordered_set. Both sides take their names from KeyNames before the loop, so the making of
 * the strings is not timed.
 */
#include "bench/compare.h"
#include "corestd/keyvaluessystem.h"

#include <string>
#include <unordered_set>

static std::vector< std::string > KeyNames()
{
	std::vector< std::string > vecNames;
	// Four stems with 250 numbers each make the 1,000 names. The empty stem gives bare numbers,
	// from 0 to 249.
	for ( const char *pchStem : { "", "name", "InstallDir", "LastUpdatedManifest" } )
	{
		for ( int i = 0; i < 250; i++ )
			vecNames.push_back( pchStem + std::to_string( i ) );
	}
	return vecNames;
}

static void LookUpSymbols( benchmark::State &state )
{
	const std::vector< std::string > vecNames = KeyNames();
	for ( auto _ : state )
	{
		for ( const std::string &strName : vecNames )
			benchmark::DoNotOptimize( KeyValuesSystemTavok()->GetSymbolForText( strName.data(), strName.size() ) );
	}
}

// It has the easier job: one thread, and no regard for case.
static void LookUpInUnorderedSet( benchmark::State &state )
{
	const std::vector< std::string > vecNames = KeyNames();
	const std::unordered_set< std::string > setNames( vecNames.begin(), vecNames.end() );
	for ( auto _ : state )
	{
		for ( const std::string &strName : vecNames )
			benchmark::DoNotOptimize( setNames.find( strName ) );
	}
}

BENCH_SHORT_AGAINST( "Key names, 1,000 look-ups", LookUpSymbols, "std::unordered_set", LookUpInUnorderedSet, k_flNoAim );

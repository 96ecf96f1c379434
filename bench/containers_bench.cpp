/*
 * Compares the library's map, hash map and vector with their counterparts in the standard library.
 * The map benchmarks are templates over the container, so both sides run the same loop and differ
 * only in the calls that insert and look up. Keys come from fixed seeds, which gives both sides
 * the same values in the same order.
 */
#include "bench/compare.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"

#include <algorithm>
#include <map>
#include <random>
#include <unordered_map>

namespace
{

constexpr int k_cKeys = 100000;

using UtlMap_t = CUtlMap< uint32, uint32 >;
using UtlHashMap_t = CUtlHashMap< uint32, uint32 >;
using StdMap_t = std::map< uint32, uint32 >;
using StdHashMap_t = std::unordered_map< uint32, uint32 >;

// Always the same keys; the seed decides their order.
std::vector< uint32 > Keys( uint32 unOrderSeed )
{
	std::vector< uint32 > vecKeys( k_cKeys );
	// A generator with its default seed repeats its sequence on each call. Random 32-bit values
	// may occur twice, so a filled map can hold fewer than 100,000 elements.
	std::ranges::generate( vecKeys, std::mt19937() );
	std::ranges::shuffle( vecKeys, std::mt19937( unOrderSeed ) );
	return vecKeys;
}

// Tells the two families apart by Count(), which the standard maps lack. Both branches overwrite
// on a repeated key, so the two sides end with the same contents.
template < class Map >
Map Filled( const std::vector< uint32 > &vecKeys )
{
	Map map;
	for ( uint32 unKey : vecKeys )
	{
		if constexpr ( requires { map.Count(); } )
			map.InsertOrOverwrite( unKey, unKey );
		else
			map.insert_or_assign( unKey, unKey );
	}
	return map;
}

// The map is a temporary, so each iteration also pays for destroying it.
template < class Map >
void Insert( benchmark::State &state )
{
	std::vector< uint32 > vecKeys = Keys( 1 );
	for ( auto _ : state )
		benchmark::DoNotOptimize( Filled< Map >( vecKeys ) );
}

template < class Map >
void Find( benchmark::State &state )
{
	Map map = Filled< Map >( Keys( 1 ) );
	// The same keys in another order than they were inserted in, so the lookups do not simply
	// follow the order of insertion. Each key is present, which is why the results are used
	// without a check.
	std::vector< uint32 > vecKeys = Keys( 2 );
	for ( auto _ : state )
	{
		for ( uint32 unKey : vecKeys )
		{
			if constexpr ( requires { map.Count(); } )
				benchmark::DoNotOptimize( *map.FindElement( unKey ) );
			else
				benchmark::DoNotOptimize( map.find( unKey )->second );
		}
	}
}

template < class Map >
void Walk( benchmark::State &state )
{
	Map map = Filled< Map >( Keys( 1 ) );
	for ( auto _ : state )
	{
		// The sum may wrap around, which is well defined for unsigned numbers. It only gives the
		// compiler a reason to keep the loop.
		uint32 unSum = 0;
		for ( const auto &[unKey, unValue] : map )
			unSum += unValue;
		benchmark::DoNotOptimize( unSum );
	}
}

// Starts from an empty vector without reserving, so growing and freeing are part of the time, as
// in AppendToStdVector.
void AppendToUtlVector( benchmark::State &state )
{
	for ( auto _ : state )
	{
		CUtlVector< int > vec;
		for ( int n = 0; n < k_cKeys; n++ )
			vec.AddToTail( n );
		benchmark::DoNotOptimize( vec.Base() );
	}
}

void AppendToStdVector( benchmark::State &state )
{
	for ( auto _ : state )
	{
		std::vector< int > vec;
		for ( int n = 0; n < k_cKeys; n++ )
			vec.push_back( n );
		benchmark::DoNotOptimize( vec.data() );
	}
}

}  // namespace

BENCH_AGAINST( "CUtlMap insert", Insert< UtlMap_t >, "std::map", Insert< StdMap_t >, 1.0 );
BENCH_AGAINST( "CUtlMap find", Find< UtlMap_t >, "std::map", Find< StdMap_t >, 1.0 );
BENCH_SHORT_AGAINST( "CUtlMap walk", Walk< UtlMap_t >, "std::map", Walk< StdMap_t >, 1.0 );
BENCH_AGAINST( "CUtlHashMap insert", Insert< UtlHashMap_t >, "std::unordered_map", Insert< StdHashMap_t >, k_flNoAim );
BENCH_AGAINST( "CUtlHashMap find", Find< UtlHashMap_t >, "std::unordered_map", Find< StdHashMap_t >, k_flNoAim );
BENCH_SHORT_AGAINST( "CUtlVector append", AppendToUtlVector, "std::vector", AppendToStdVector, k_flNoAim );

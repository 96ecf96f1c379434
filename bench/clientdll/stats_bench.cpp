/*
 * Times stat and achievement calls by name in a game with thousands of names, and the loading of a
 * stats schema. TimeCalls logs on, fetches the stats and then runs rounds of one call per name, in
 * shuffled order, on the engine's main loop; the round's number is passed along as the value to
 * set. Binary searches in a sorted array are the yardstick for them. The schema benchmarks go
 * through TimeReading instead, which gives the same generated bytes to the full loader and to the
 * plain tree reader.
 */
#include "bench/compare.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/stats/statsschema.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/utlbuffer.h"
#include "tests/fixture/world.h"

#include <algorithm>
#include <chrono>
#include <random>

namespace
{
constexpr int k_cNames = 5000;  // of stats, and of achievements
constexpr CGameID k_gameID = CGameID::FromAppID( 4100 );

std::vector< std::string > NamesInRandomOrder( const std::string &strPrefix )
{
	std::vector< std::string > vecNames;
	for ( int i = 0; i < k_cNames; i++ )
		vecNames.push_back( strPrefix + std::to_string( i ) );
	// The fixed seed repeats the same order in every run, while the shuffling keeps the lookups
	// from walking through neighbouring names.
	std::shuffle( vecNames.begin(), vecNames.end(), std::mt19937( 1 ) );
	return vecNames;
}

// 1,000 stats with limits, and 5,000 achievements with texts and icons, of which every tenth has a progress block.
const std::string &SchemaFile()
{
	static const std::string s_strFile = [] {
		CUtlStringBuilder strText( "4100 { version 1 stats {" );
		for ( int i = 0; i < 1000; i++ )
			strText.AppendFormat( " %d { type INT name stat_%d max 100000 incrementonly 1 }", i, i );
		for ( int i = 0; i < k_cNames; i++ )
		{
			// Achievements are packed 32 to a block, and the blocks are numbered from 1000, just
			// after the stats' 0 to 999. Number 33 becomes bit 1 of block 1001, and the last,
			// 4999, becomes bit 7 of block 1156.
			if ( i % 32 == 0 )
				strText.AppendFormat( " %d { type ACHIEVEMENTS bits {", 1000 + i / 32 );
			strText.AppendFormat(
				" %d { name ach_%d display { name { english \"Deed number %d\" } "
				"desc { english \"Do the deed that has the number %d\" } icon won_%d.jpg icon_gray open_%d.jpg }",
				i % 32, i, i, i, i, i );
			// Progress refers to stats by name: achievement 4990 uses stat_499, which is within
			// the 1,000 stats defined above.
			if ( i % 10 == 0 )
				strText.AppendFormat( " progress { value { operation statvalue operand1 stat_%d } max_val 100 }", i / 10 );
			// One brace closes the achievement; the other two close the bits and the block. The
			// last block is only partly filled, so the last index needs its own test.
			strText.Append( i % 32 == 31 || i == k_cNames - 1 ? " } } }" : " }" );
		}
		strText.Append( " } }" );

		KeyValues kvSchema( "" );
		CUtlBuffer buf;
		kvSchema.LoadFromBuffer( "schema", strText.Get() );
		kvSchema.WriteAsBinary( buf );
		// The length is passed explicitly, because the binary form can contain null bytes.
		return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
	}();
	return s_strFile;
}

// Times one call for each name, on the main loop. The first round is not timed: it creates the stats' records.
template < class TCall >
void TimeCalls( benchmark::State &state, const char *pchPrefix, TCall BCall )
{
	// The static sends this once for each type of TCall, however often the benchmark is run. Its
	// numbers repeat the app of k_gameID and k_cNames, and have to change with them.
	[[maybe_unused]] static const std::string s_strDefined = CWorld::Shared().Service( "many-stats 4100 5000 5000" );
	CWorld::Shared().Service( "account achiever" );
	CClient client = CClient::Local();
	client.LogOn( "achiever" );
	client.Get( &IClientEngine::GetIClientUserStats ).RequestCurrentStats( k_gameID );
	// The calls below need the fetched stats, so the rounds must not start before this callback.
	client.WaitFor< UserStatsFetched_t >();

	const std::vector< std::string > vecNames = NamesInRandomOrder( pchPrefix );
	int32 nRound = 0;
	bool bAllFound = true;
	auto RunRound = [&] {
		std::chrono::duration< double > elapsed;
		// A whole round runs in one visit to the engine, and the clock starts inside it, so the
		// switch between threads is not timed.
		OnEngine( [&] {
			IClientUserStats &stats = *GTavokEngine().FindUser( client.GetUser() )->UserStats();
			const auto start = std::chrono::steady_clock::now();
			// The results are combined without short-circuiting: a failed call does not shorten
			// the round, and it is reported at the end.
			for ( const std::string &strName : vecNames )
				bAllFound &= BCall( stats, strName.c_str(), nRound );
			elapsed = std::chrono::steady_clock::now() - start;
		} );
		// SetStats therefore stores a new value in every round: 0 in the untimed one, then 1, 2
		// and so on. Setting an equal value again could take a shorter path.
		nRound++;
		return elapsed.count();
	};

	RunRound();
	for ( auto _ : state )
		state.SetIterationTime( RunRound() );
	if ( !bAllFound )
		state.SkipWithError( "a call has failed" );
}

void GetStats( benchmark::State &state )
{
	// GetStat writes its result into the lambda's own copy of nValue, so the caller's round number
	// stays as it is.
	TimeCalls( state, "stat_", []( IClientUserStats &stats, const char *pchName, int32 nValue ) {
		return stats.GetStat( k_gameID, pchName, &nValue );
	} );
}

void SetStats( benchmark::State &state )
{
	TimeCalls( state, "stat_",
		[]( IClientUserStats &stats, const char *pchName, int32 nValue ) { return stats.SetStat( k_gameID, pchName, nValue ); } );
}

void GetAchievements( benchmark::State &state )
{
	TimeCalls( state, "ach_", []( IClientUserStats &stats, const char *pchName, int32 ) {
		bool bAchieved;
		RTime32 rtUnlocked;
		return stats.GetAchievement( k_gameID, pchName, &bAchieved, &rtUnlocked );
	} );
}

void SearchSortedArray( benchmark::State &state )
{
	// Ignores case. Sorting and searching have to use this same order, or binary_search has no
	// valid range to work on.
	auto BLess = []( const std::string &strLeft, const std::string &strRight ) {
		return strcasecmp( strLeft.c_str(), strRight.c_str() ) < 0;
	};
	const std::vector< std::string > vecNames = NamesInRandomOrder( "stat_" );
	std::vector< std::string > vecSorted = vecNames;
	std::ranges::sort( vecSorted, BLess );

	for ( auto _ : state )
	{
		const auto start = std::chrono::steady_clock::now();
		// The names are looked up in their shuffled order, and all of them are found; a search
		// among 5,000 takes about 13 steps.
		for ( const std::string &strName : vecNames )
			benchmark::DoNotOptimize( std::ranges::binary_search( vecSorted, strName, BLess ) );
		state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
	}
}

// Freeing the result is not timed.
template < class TMake, class TRead >
void TimeReading( benchmark::State &state, TMake Make, TRead BRead )
{
	const std::string &strFile = SchemaFile();
	for ( auto _ : state )
	{
		// A new buffer and a new target for each round, since reading uses up the one and fills
		// the other. Both are made before the clock starts.
		CUtlBuffer buf( strFile.data(), strFile.size(), CUtlBuffer::READ_ONLY );
		auto target = Make();
		const auto start = std::chrono::steady_clock::now();
		if ( !BRead( target, buf ) )
			state.SkipWithError( "the schema was refused" );
		state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
	}
}

void LoadSchema( benchmark::State &state )
{
	TimeReading(
		state, [] { return ClUserGameStatsSchema(); },
		[]( ClUserGameStatsSchema &schema, CUtlBuffer &buf ) { return schema.InitFromBuffer( buf, false ); } );
}

void ReadTreeAlone( benchmark::State &state )
{
	TimeReading(
		state, [] { return KeyValues( "" ); }, []( KeyValues &kv, CUtlBuffer &buf ) { return kv.ReadAsBinary( buf ); } );
}
}  // namespace

BENCH_AGAINST( "GetStat among 5,000", GetStats, "sorted array", SearchSortedArray, 3.0, k_EBenchClockManual );
BENCH_AGAINST( "SetStat among 5,000", SetStats, "sorted array", SearchSortedArray, 3.0, k_EBenchClockManual );
BENCH_AGAINST( "GetAchievement among 5,000", GetAchievements, "sorted array", SearchSortedArray, 3.0, k_EBenchClockManual );
BENCH_SHORT_AGAINST( "stats schema load", LoadSchema, "ReadAsBinary alone", ReadTreeAlone, 2.0, k_EBenchClockManual );

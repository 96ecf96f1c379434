/*
 * Reads arbitrary bytes as a binary tree of stat values, loads them into a user's stats and writes
 * them out. A second user object then repeats this with the written tree. Input that is no binary
 * tree is refused before any stats are made.
 */
#include "clientdll/stats/usergamestats.h"
#include "tests/fuzz/clientdll/statssamples.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	const std::string strValues = "1 { data 7 state 1 } 2 { data 1075838976 } "
								  "8 { data 3 state 2 dirtybits 1 pendingbits 2 AchievementTimes { 1 1500000000 } }";
	// The same values, once directly below the root and once under a "stats" key.
	return { StatsFileFrom( "cache { crc 5 PendingChanges 1 " + strValues + " }" ),
		StatsFileFrom( "cache { crc 5 stats { " + strValues + " } }" ) };
}

// Whatever was read, saving and reading it again gives the same file.
static bool BReadValues( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY );
	KeyValues kvFile( "cache" );
	if ( !kvFile.ReadAsBinary( buf ) )
		return false;

	ClUserGameStatsSchema schema;
	LoadSampleStatsSchema( schema );
	ClUserGameStats first( schema, CTavokID() ), second( schema, CTavokID() );
	KeyValues kvFirst( "cache" ), kvSecond( "cache" );
	first.InitFromKV( kvFile );
	first.WriteToKV( kvFirst );
	second.InitFromKV( kvFirst );
	second.WriteToKV( kvSecond );
	// The input is left out of the comparison, because only what the stats wrote themselves has to
	// come back.
	if ( !kvFirst.IsEqual( &kvSecond ) )
		abort();
	return true;
}

static CFuzzEntry s_entry( "statsvalues", Samples, BReadValues );

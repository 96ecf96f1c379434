/*
 * Loads arbitrary bytes as a stats schema over the sample schema, which already has a user with
 * values. Afterwards it evaluates the progress of stats and achievements and writes the values
 * out. This happens after a failed load too, so the schema must stay usable then.
 */
#include "clientdll/stats/usergamestats.h"
#include "tests/fuzz/clientdll/statssamples.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	return { StatsFileFrom( k_szSampleStatsSchema ), k_szSampleStatsSchema };
}

// The schema is loaded over one that has values, and then everything in it is used as a game would use it.
static bool BReadSchema( const uint8 *pubData, uint32 cubData )
{
	ClUserGameStatsSchema schema;
	LoadSampleStatsSchema( schema );
	// The schema takes ownership here, so the object is looked up again. The reference stays in
	// use after the second load, which therefore must not replace the object.
	schema.SetUserGameStats( k_TavokIDLocalUser, std::make_unique< ClUserGameStats >( schema, CTavokID() ) );
	ClUserGameStats &stats = *schema.FindUserGameStats( k_TavokIDLocalUser );
	stats.GetStat( 1 )->SetValue( 100 );
	stats.GetStat( 8 )->SetBit( 0, false );

	// A binary tree starts with a zero byte and a text does not. Empty input is read as binary.
	const bool bText = cubData > 0 && pubData[0] != 0;
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY | ( bText ? CUtlBuffer::TEXT_BUFFER : 0 ) );
	const bool bLoaded = schema.InitFromBuffer( buf, bText );

	for ( const char *pchName : schema.GetStatNames() )
	{
		uint16 nStatID;
		if ( !schema.BGetStatIDByName( pchName, &nStatID ) )
			abort();
		// The names come from the new schema, but the user may have no stat for such an ID.
		if ( ClUserStat *pStat = stats.GetStat( nStatID ) )
			pStat->EvaluateProgressAchievements();
	}
	for ( const AchievementLookupInfo_t &achievement : schema.GetAchievements() )
	{
		if ( ClUserStat *pStat = stats.GetStat( achievement.m_nStatID ) )
		{
			pStat->SetBit( achievement.m_nBit, false );
			pStat->ApplyAchievementProgress( achievement.m_nBit );
		}
	}
	KeyValues kvValues( "cache" );
	stats.WriteToKV( kvValues );
	return bLoaded;
}

static CFuzzEntry s_entry( "statsschema", Samples, BReadSchema );

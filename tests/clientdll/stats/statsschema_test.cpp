// Loading a schema, and reconciling two sets of values, without an engine.

#include "clientdll/stats/statsschema.h"

#include "clientdll/stats/usergamestats.h"
#include "core1/utlbuffer.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
bool BLoad( ClUserGameStatsSchema &schema, const std::string &strText )
{
	CUtlBuffer buf( strText.data(), strText.size(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	return schema.InitFromBuffer( buf, true );
}

bool BLoadStats( ClUserGameStatsSchema &schema, const std::string &strStats )
{
	return BLoad( schema, "game { stats { " + strStats + " } }" );
}

// Values are written "1=5 2=7*": the stat's id, its 32 bits, and a star if it has to be sent.
void ReadValues( ClUserGameStats &stats, const std::string &strValues )
{
	KeyValues kvValues( "cache" );
	std::istringstream words( strValues );
	for ( std::string strWord; words >> strWord; )
	{
		KeyValues *pkvStat = kvValues.CreateKey( std::to_string( std::stoi( strWord ) ).c_str() );
		pkvStat->SetInt( "data", std::stoll( strWord.substr( strWord.find( '=' ) + 1 ) ) );
		pkvStat->SetInt( "state", strWord.ends_with( '*' ) );
	}
	stats.InitFromKV( kvValues );
}

std::string DescribeValues( const ClUserGameStats &stats )
{
	std::map< uint32, std::string > mapWords;
	for ( const auto &[nStatID, pStat] : stats.GetRecords() )
		mapWords[nStatID] = std::to_string( pStat->GetValue< int32 >() ) + ( pStat->GetState() != k_EStatStateClean ? "*" : "" );

	std::string strValues;
	for ( const auto &[nStatID, strWord] : mapWords )
		strValues += ( strValues.empty() ? "" : " " ) + std::to_string( nStatID ) + '=' + strWord;
	return strValues;
}
}  // namespace

TEST( StatsSchema, AFaultyEntryIsReportedAndTheRestIsLoaded )
{
	const std::string strProgress = "2 { type 4 bits { 0 { name a progress { value { operation ";
	const std::pair< std::string, const char * > rgCases[] = {
		{ "65536 { type INT name a }", "Too-large StatID '65536'" },
		{ "-1 { type INT name a }", "Too-large StatID '-1'" },
		{ "2 { type TEXT name a }", "Unknown type 'TEXT' on StatID '2'" },
		{ "2 { type 6 name a }", "Unknown type '6' on StatID '2'" },
		{ "2 { type -1 name a }", "Invalid Stat type" },
		{ "2 { type 4 bits { 32 { name a } } }", "nBit < 32 && nBit >= 0" },
		{ strProgress + "sum operand1 good } } } } }", "Unknown progress operation sum for achievement 2/0" },
		{ strProgress + "statvalue operand1 b } } } } }", "Unknown stat b in progress block for achievement 2/0" },
	};
	for ( const auto &[strEntry, pchReport] : rgCases )
	{
		SCOPED_TRACE( strEntry );
		CSpewCapture spew;
		ClUserGameStatsSchema schema;
		EXPECT_TRUE( BLoadStats( schema, strEntry + " 65535 { type 2 name good }" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
		EXPECT_EQ( schema.GetStatNames().size(), 1u );
		EXPECT_EQ( schema.GetAchievements().size(), strEntry.starts_with( strProgress ) );
		EXPECT_TRUE( schema.GetProgressRefs().IsEmpty() );
	}
}

TEST( StatsSchema, AFailedLoadKeepsTheFormerDefinition )
{
	ClUserGameStatsSchema schema;
	ASSERT_TRUE( BLoadStats( schema, "1 { type int name Kills } 2 { type float name KILLS }" ) );

	CSpewCapture spew;
	EXPECT_FALSE( BLoad( schema, "game { version 2 }" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "The 'stats' key was missing" ) );
	EXPECT_FALSE( BLoad( schema, "game { stats { 1 {" ) );
	uint16 nStatID = 0;
	EXPECT_TRUE( schema.BGetStatIDByName( "kills", &nStatID ) );
	EXPECT_EQ( nStatID, 2 ) << "of two stats with one name, the later holds";
}

TEST( StatsSchema, AProgressBlockCannotCarryAChangePastAPermission )
{
	ClUserGameStatsSchema schema;
	ASSERT_TRUE( BLoadStats( schema,
		"1 { type INT name steps } 2 { type 4 bits { 0 { name a permission 1 "
		"progress { value { operation statvalue operand1 steps } min_val 3 max_val 5 } } } }" ) );
	ClUserGameStats stats( schema, CTavokID() );
	ReadValues( stats, "1=9 2=0" );

	CSpewCapture spew;
	stats.GetStat( 1 )->EvaluateProgressAchievements();
	stats.GetStat( 2 )->ApplyAchievementProgress( 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Permission types differ ( 1 != 0 )" ) );
	EXPECT_EQ( DescribeValues( stats ), "1=9 2=0" );
}

TEST( StatsMerge, TheSideThatIsAheadWinsExceptWhereTheSchemaHasARule )
{
	ClUserGameStatsSchema schema;
	ASSERT_TRUE( BLoadStats( schema,
		"1 { type INT name a } 2 { type INT name b } 3 { type INT name or resolution_method 1 } "
		"4 { type INT name larger resolution_method 2 } 5 { type INT name local resolution_method 3 } "
		"6 { type FLOAT name f resolution_method 2 } 7 { type INT name server permission 1 } 8 { type 4 }" ) );

	struct Case_t
	{
		const char *m_pchLocal;
		const char *m_pchFetched;
		const char *m_pchMerged;
	};
	const Case_t rgCases[] = {
		{ "1=9", "1=5", "1=5" },                            // nothing was changed here
		{ "1=9*", "1=5", "1=9*" },                          // the local side is ahead
		{ "1=-9*", "1=5", "1=5" },                          // the service is ahead
		{ "1=9* 2=1*", "1=5 2=3", "1=9* 2=1*" },            // a tie goes to the local side
		{ "1=9* 2=1 4=1", "1=5 2=0 4=0", "1=5 2=0 4=1*" },  // a clean value that differs counts for the service
		{ "4=1*", "1=1 2=1", "1=1 2=1 4=1*" },              // so does a stat that only the service has ...
		{ "1=9*", "2=1 7=1", "1=9* 2=1 7=1" },              // ... unless a game server sets it

		// What was not changed here follows the service, whichever side wins.
		{ "1=9* 2=8* 4=5 7=1", "1=5 2=1 4=3 7=2", "1=9* 2=8* 4=5* 7=2" },

		{ "1=1* 2=1* 3=5*", "1=2 2=2 3=3", "1=2 2=2 3=7*" },    // bitwise or
		{ "1=3* 2=3* 4=1*", "1=2 2=2 4=8", "1=3* 2=3* 4=8*" },  // the larger one
		{ "1=1* 5=1*", "1=2 5=2", "1=2 5=1*" },                 // the local one
		{ "1=3* 5=1*", "1=2 5=2", "1=3* 5=1*" },
		{ "6=-1082130432*", "6=-1073741824", "6=-1082130432*" },  // -1.0 is larger than -2.0
		{ "1=1* 8=1*", "1=1 8=6", "1=1 8=7*" },                   // achievements of both sides are kept
	};
	for ( const Case_t &test : rgCases )
	{
		ClUserGameStats local( schema, CTavokID() ), fetched( schema, CTavokID() );
		ReadValues( local, test.m_pchLocal );
		ReadValues( fetched, test.m_pchFetched );
		fetched.m_unCRC = 77;
		local.m_bPendingChanges = true;

		const ClUserGameStats &merged = local.BReconcileWith( fetched ) ? local : fetched;
		EXPECT_EQ( DescribeValues( merged ), test.m_pchMerged ) << test.m_pchLocal << " with " << test.m_pchFetched;
		EXPECT_TRUE( merged.m_unCRC == 77 && merged.m_bPendingChanges );
	}
}

#include "common/ids/gid.h"

#include "core0/plattime.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

static std::string Text( GID_t gid )
{
	return RenderGID( &gid );
}

TEST( GID, CountsFromTheStartOfTheProcess )
{
	CSpewCapture spew;
	EXPECT_EQ( GenerateGID(), k_GIDNil );
	EXPECT_THAT( spew.Take(), HasSubstr( "GID System not inited" ) );

	Plat_MoveClocks( 0, 0 );
	InitGIDSystem( 5 );
	GID_t gidFirst = GenerateGID();
	EXPECT_EQ( gidFirst, 5ull << 54 | uint64( Plat_time() - 1104566400 ) << 20 );

	GID_t gid = gidFirst;
	for ( int i = 0; i < 1 << 20; i++ )
		gid = GenerateGID();
	EXPECT_EQ( GetGIDStartTime( &gid ), GetGIDStartTime( &gidFirst ) + 1 );
	EXPECT_EQ( GetGIDSequentialCount( &gid ), 0u );
	EXPECT_EQ( spew.Take(), "" );

	InitGIDSystem( 1024 );
	EXPECT_THAT( spew.Take(), HasSubstr( "GID Box ID overflow" ) );
}

TEST( GID, ReadsItsText )
{
	EXPECT_EQ( GIDFromString( "2ab_C_1234_f0001" ), 0xAAF00001234F0001 );
	EXPECT_EQ( Text( 0xAAF00001234F0001 ), "2AB_C_00001234_F0001" );
	EXPECT_EQ( Text( k_GIDNil ), "*" );

	for ( const char *pchText : std::initializer_list< const char * >{ NULL, "", "*", "**", "1_2_3", "3FF_F_3FFFFFFF_FFFFF" } )
		EXPECT_EQ( GIDFromString( pchText ), k_GIDNil );
}

TEST( GID, AFieldTooWideIsReportedAndSparesItsNeighbours )
{
	CSpewCapture spew;
	EXPECT_EQ( Text( GIDFromString( "402_12_40000002_100002" ) ), "002_2_00000002_00002" );
	EXPECT_THAT( spew.Take(), AllOf( HasSubstr( "GID BoxID out of range" ), HasSubstr( "GID StartTime out of range" ) ) );

	GID_t gid = k_GIDNil;
	SetGIDProcessID( &gid, 0 );
	EXPECT_EQ( Text( gid ), "3FF_0_3FFFFFFF_FFFFF" );
}

/*
 * Tests tables that turn texts into small ids and back: the plain table, the static one behind
 * CUtlSymbolRef, and the path table for file names. A text gets the next free id when first added
 * and the same id afterwards. Pointers returned by String are expected to stay put while more
 * texts are added. The test that disallows the static table runs in a child process, since that
 * switch would affect later tests.
 */
#include "core1/utlsymbol.h"

#include "public/core1/utlstring.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <latch>
#include <thread>

using testing::HasSubstr;

TEST( UtlSymbolTable, GivesEachTextOneId )
{
	for ( bool bCaseInsensitive : { false, true } )
	{
		CUtlSymbolTable table( 0, 0, bCaseInsensitive );
		EXPECT_EQ( table.AddString( "Name" ), 0 );
		EXPECT_EQ( table.AddString( "" ), 1 );
		EXPECT_EQ( table.AddString( "Name" ), 0 );
		EXPECT_EQ( table.Find( "NAME" ), bCaseInsensitive ? 0 : k_UtlSymIdInvalid );
		// A case-insensitive table keeps the first spelling, so adding NAME there returns the id
		// of Name.
		EXPECT_STREQ( table.String( table.AddString( "NAME" ) ), bCaseInsensitive ? "Name" : "NAME" );
		EXPECT_EQ( table.AddString( NULL ), k_UtlSymIdInvalid );
		EXPECT_STREQ( table.String( table.Find( NULL ) ), "" );

		// RemoveAll restarts the numbering, so id 0 is invalid until the next text takes it.
		table.RemoveAll();
		EXPECT_EQ( table.Find( "Name" ), k_UtlSymIdInvalid );
		CSpewCapture spew;
		EXPECT_STREQ( table.String( 0 ), "" );
		EXPECT_THAT( spew.Take(), HasSubstr( "m_Lookup.IsValidIndex((UtlSymId_t)id)" ) );
		EXPECT_EQ( table.AddString( "other" ), 0 );
	}
}

TEST( UtlSymbolTable, PacksShortTextsAroundLongOnes )
{
	CUtlSymbolTable table;
	std::string textLong( 70000, 'x' );
	const char *pchFirst = table.String( table.AddString( "abc" ) );
	const char *pchLong = table.String( table.AddString( textLong.c_str() ) );
	EXPECT_EQ( pchLong, textLong );
	// "abc" and its terminator take four bytes, so "def" follows directly in the same block; the
	// 70000 characters went elsewhere.
	EXPECT_EQ( table.String( table.AddString( "def" ) ), pchFirst + 4 );

	CValidator validator;
	table.Validate( validator, "table" );
	EXPECT_TRUE( validator.IsClaimed( pchFirst ) && validator.IsClaimed( pchLong ) );
}

TEST( UtlSymbolTable, RefusesNewTextsWhenFull )
{
	CUtlSymbolTable table;
	const char *pchFirst = table.String( table.AddString( "0" ) );
	// Takes ids 1 to 65534, which brings the table to its limit of 65535 texts.
	for ( int n = 1; n < 0xFFFF; n++ )
		ASSERT_EQ( table.AddString( CFormatBuffer< 32 >( "%d", n ) ), n );

	CSpewCapture spew;
	EXPECT_EQ( table.AddString( "one more" ), k_UtlSymIdInvalid );
	EXPECT_THAT( spew.Take(), HasSubstr( "full" ) );
	EXPECT_EQ( table.AddString( "65534" ), 65534 );
	EXPECT_EQ( table.String( 0 ), pchFirst );
}

TEST( UtlSymbolRef, ThreadsShareOneTableFromItsFirstUse )
{
	constexpr int k_cThreads = 4;
	std::vector< CUtlSymbolRef > rgvecSymbols[k_cThreads];
	std::latch start( k_cThreads );
	std::vector< std::jthread > vecThreads;
	for ( auto &vecSymbols : rgvecSymbols )
	{
		vecThreads.emplace_back( [&] {
			// The latch releases the threads together, so they race to add the same keys, while
			// their result vectors stay separate.
			start.arrive_and_wait();
			for ( int n = 0; n < 2000; n++ )
				vecSymbols.emplace_back( CFormatBuffer< 32 >( "key%d", n ) );
		} );
	}
	// Destroying a jthread joins it, so the vectors are complete before they are read.
	vecThreads.clear();

	for ( auto &vecSymbols : rgvecSymbols )
		EXPECT_TRUE( vecSymbols == rgvecSymbols[0] );
	CUtlSymbolRef symbol = rgvecSymbols[0][7];
	EXPECT_TRUE( symbol == "key7" && symbol != "KEY7" && symbol != static_cast< const char * >( NULL ) );
	EXPECT_TRUE( CUtlSymbolRef() != "" );

	CValidator validator;
	CUtlSymbolRef::ValidateStatics( validator );
	EXPECT_TRUE( validator.IsClaimed( rgvecSymbols[0][0].String() ) );
}

static void UseSymbolWhenDisallowed()
{
	SpewOutputFunc( NULL );
	CUtlSymbolRef::DisallowStaticSymbolTable();
	// Exit code 0 means the symbol still worked after the report.
	_exit( CUtlSymbolRef( "late" ) == "late" ? 0 : 1 );
}

TEST( UtlSymbolRef, IsReportedButWorksWhenDisallowed )
{
	EXPECT_EXIT( UseSymbolWhenDisallowed(), testing::ExitedWithCode( 0 ), "Assertion Failed: s_bAllowStaticSymbolTable" );
}

TEST( UtlPathSymbolTable, KnowsAPathInEverySpelling )
{
	CUtlPathSymbolTable table;
	FileNameHandle_t hPath = table.FindOrAddFileName( "Maps\\Town\\Hall.BIN" );
	FileNameHandle_t hBare = table.FindOrAddFileName( "readme" );
	EXPECT_EQ( table.FindFileName( "maps/town/hall.bin" ), hPath );
	// The low 16 bits of a handle identify the directory, which both files share.
	EXPECT_EQ( table.FindOrAddFileName( "maps/town/gate.bin" ) & 0xFFFF, hPath & 0xFFFF );
	EXPECT_EQ( table.FindFileName( "maps/hall.bin" ), 0u );
	EXPECT_EQ( table.FindFileName( "maps/town/well.bin" ), 0u );

	char rgch[14];
	EXPECT_TRUE( table.String( &hPath, rgch, sizeof( rgch ) ) );
	// A 14-byte buffer holds 13 characters, and a cut path still counts as success.
	EXPECT_STREQ( rgch, "maps/town/hal" );
	EXPECT_TRUE( table.String( &hBare, rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "readme" );

	FileNameHandle_t hNone = table.FindOrAddFileName( "" );
	EXPECT_FALSE( table.String( &hNone, rgch, sizeof( rgch ) ) );
	EXPECT_FALSE( table.String( NULL, rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "" );
}

#include "public/tavokid.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <thread>

using testing::HasSubstr;

// Games call this too, and they cannot link the library's own methods.
static_assert( CTavokID( 12345, k_EUniversePublic, k_EAccountTypeIndividual ).IsValid() );

static CTavokID ID( int nType, uint32 unAccountID, uint32 unInstance, int nUniverse = k_EUniversePublic )
{
	return CTavokID( unAccountID, unInstance, EUniverse( nUniverse ), EAccountType( nType ) );
}

TEST( TavokID, LiesInMemoryAsOnTheWire )
{
	const uint8 rgubWire[] = { 0x78, 0x56, 0x34, 0x12, 0xDE, 0xBC, 0x7A, 0x02 };
	CTavokID tavokID = std::bit_cast< CTavokID >( rgubWire );
	EXPECT_EQ( tavokID, CTavokID( 0x12345678, 0xFFFABCDE, k_EUniverseBeta, k_EAccountTypeClan ) );

	tavokID.SetAccountInstance( 0xFFF00001 );
	EXPECT_EQ( tavokID.ToUint64(), 0x0270000112345678u );
	tavokID.SetEAccountType( k_EAccountTypeIndividual );
	tavokID.SetEUniverse( k_EUniverseDev );
	tavokID.SetAccountID( 9 );
	EXPECT_EQ( tavokID.ToUint64(), 0x0410000100000009u );
}

TEST( TavokID, WritesEveryTypeAndReadsTheKnownLetters )
{
	const struct
	{
		CTavokID m_tavokID;
		const char *m_pchText;
		CTavokID m_tavokIDRead = m_tavokID;
	} rgCases[] = {
		{ ID( 1, 12345, 1 ), "[U:1:12345]" },
		{ ID( 1, 12345, 2 ), "[U:1:12345:2]", ID( 1, 12345, 1 ) },
		{ ID( 3, 7, 1 ), "[G:1:7]" },
		{ ID( 4, 0xFFFFFFFF, 0xFFFFF, 255 ), "[A:255:4294967295:1048575]" },
		{ ID( 6, 7, 1 ), "[C:1:7]" },
		{ ID( 7, 7, 0 ), "[g:1:7]" },
		{ ID( 8, 7, 0 ), "[T:1:7]" },
		{ ID( 8, 7, 0x40000 ), "[L:1:7]" },
		{ ID( 8, 7, 0xC0000 ), "[c:1:7]", ID( 8, 7, 0x80000 ) },
		{ ID( 9, 7, 1 ), "[i:1:7]", ID( 0, 7, 1 ) },
		{ ID( 15, 7, 1 ), "[i:1:7]", ID( 0, 7, 1 ) },
		{ ID( 0, 7, 1 ), "[I:1:7]", ID( 1, 0, 1, k_EUniverseDev ) },
		{ ID( 2, 7, 3 ), "[M:1:7:3]", ID( 1, 0, 1, k_EUniverseDev ) },
		{ ID( 5, 7, 1 ), "[P:1:7]", ID( 1, 0, 1, k_EUniverseDev ) },
		{ ID( 10, 7, 1 ), "[a:1:7]", ID( 1, 0, 1, k_EUniverseDev ) },
	};
	for ( const auto &test : rgCases )
	{
		EXPECT_STREQ( test.m_tavokID.FormatText(), test.m_pchText );
		EXPECT_EQ( CTavokID::FromString( test.m_pchText, k_EUniverseDev ), test.m_tavokIDRead ) << test.m_pchText;
	}
}

TEST( TavokID, ReadsLooseForms )
{
	const std::pair< const char *, const char * > rgCases[] = {
		{ "", "[U:2:0]" },
		{ "[", "[U:2:0]" },
		{ "77", "[U:2:77]" },
		{ "1:77", "[U:1:77]" },
		{ "G-77", "[G:2:77]" },
		{ "G[1:77]", "[G:1:77]" },
		{ "[G:0:99]", "[G:2:99]" },
		{ "A77", "[A:2:77:1]" },
		{ "[A:1:0]", "[A:1:0:0]" },
		{ "[A:1:77(3)]", "[A:1:77:3]" },
	};
	CTavokID tavokID;
	for ( auto [pchText, pchExpected] : rgCases )
	{
		tavokID.SetFromString( pchText, k_EUniverseBeta );
		EXPECT_STREQ( tavokID.FormatText(), pchExpected ) << pchText;
	}

	CSpewCapture spew;
	tavokID.SetFromString( "[G:9:99]", k_EUniverseBeta );
	EXPECT_STREQ( tavokID.FormatText(), "[G:9:99]" );
	EXPECT_THAT( spew.Take(), HasSubstr( "(eUniverse > k_EUniverseInvalid) && (eUniverse < k_EUniverseMax)" ) );
}

TEST( TavokID, ReadsTheOlderForm )
{
	for ( auto [pchText, unAccountID] : { std::pair{ "0:1:4", 9u }, { "tavok_0:1:4", 9u }, { "TAVOK_1:5", 5u }, { "0:5", 0u },
			  { "0:1:4 ", 0u }, { "1", 0u }, { "TAVOK_", 0u }, { "", 0u } } )
	{
		CTavokID tavokID;
		EXPECT_EQ( tavokID.SetFromTavok2String( pchText, k_EUniversePublic ), unAccountID != 0 ) << pchText;
		EXPECT_EQ( tavokID, unAccountID ? ID( 1, unAccountID, 1 ) : CTavokID() ) << pchText;
	}
}

TEST( TavokID, KnowsWhatIsValid )
{
	const struct
	{
		CTavokID m_tavokID;
		bool m_bValid;
		bool m_bValidExternal;
	} rgCases[] = {
		{ CTavokID(), false, false },
		{ ID( 0, 7, 1 ), false, true },
		{ ID( 1, 7, 4 ), true, true },
		{ ID( 1, 7, 5 ), false, true },
		{ ID( 1, 0, 1 ), false, true },
		{ ID( 1, 7, 1, 0 ), false, true },
		{ ID( 1, 7, 1, 5 ), false, true },
		{ ID( 3, 0, 0 ), false, false },
		{ ID( 3, 7, 0 ), true, true },
		{ ID( 4, 0, 0 ), true, true },
		{ ID( 5, 7, 1 ), true, false },
		{ ID( 6, 0, 0 ), true, true },
		{ ID( 7, 7, 0 ), true, true },
		{ ID( 7, 7, 1 ), false, true },
		{ ID( 8, 0, 0 ), true, false },
		{ ID( 10, 0, 0 ), true, true },
		{ ID( 11, 7, 1 ), false, true },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_tavokID.FormatText() );
		EXPECT_EQ( test.m_tavokID.IsValid(), test.m_bValid );
		EXPECT_EQ( test.m_tavokID.BValidExternalTavokID(), test.m_bValidExternal );
	}
	EXPECT_TRUE( ID( 10, 0, 0 ).BBlankAnonAccount() );
	EXPECT_FALSE( ID( 4, 0, 1 ).BBlankAnonAccount() );
}

TEST( TavokID, ConvertsBetweenAClanAndItsChat )
{
	const CTavokID clan = ID( 7, 7, 0 );
	const CTavokID chat = ID( 8, 7, k_EChatInstanceFlagClan );
	const CTavokID lobby = ID( 8, 7, k_EChatInstanceFlagLobby );
	EXPECT_EQ( CTavokID::MakeClanChatID( clan ), chat );
	EXPECT_EQ( CTavokID::MakeClanChatID( lobby ), lobby );
	EXPECT_EQ( CTavokID::MakeClanID( chat ), clan );
	EXPECT_EQ( CTavokID::MakeClanID( clan ), clan );

	CSpewCapture spew;
	EXPECT_EQ( CTavokID::ChatIDFromClanID( lobby ), chat );
	EXPECT_THAT( spew.Take(), HasSubstr( "tavokIDClan.GetEAccountType() == k_EAccountTypeClan" ) );
	EXPECT_EQ( CTavokID::MakeClanID( lobby ), clan );
	EXPECT_THAT( spew.Take(), HasSubstr( "k_EChatInstanceFlagClan & tavokIDChat.GetUnAccountInstance()" ) );
}

TEST( TavokID, EachThreadHoldsFourTextsOfEachKind )
{
	const char *pchFirst = ID( 1, 1, 1 ).FormatText();
	const char *pchGame = CGameID::FormatText( 123 );
	std::jthread( [] {
		for ( int i = 0; i < 4; i++ )
		{
			CTavokID::FormatText( 0 );
			CGameID::FormatText( 0 );
		}
	} ).join();

	for ( int i = 0; i < 3; i++ )
		CTavokID::FormatText( 0 );
	EXPECT_STREQ( pchFirst, "[U:1:1]" );
	EXPECT_EQ( CTavokID::FormatText( 0 ), pchFirst );
	EXPECT_STREQ( pchGame, "123" );
}

TEST( GameID, KnowsWhatIsValid )
{
	constexpr uint32 k_unModID = 0x80000001;
	for ( CGameID gameID : { CGameID::FromAppID( 10 ), CGameID( 10, k_EGameIDTypeMod, k_unModID ),
			  CGameID( 0, k_EGameIDTypeShortcut, k_unModID ), CGameID( 0, k_EGameIDTypeP2P, k_unModID ) } )
		EXPECT_TRUE( gameID.IsValid() ) << gameID.FormatText();

	for ( CGameID gameID : { CGameID(), CGameID( 0, k_EGameIDTypeMod, k_unModID ), CGameID( 10, k_EGameIDTypeMod, 1 ),
			  CGameID( 0, k_EGameIDTypeShortcut, 1 ), CGameID( 10, k_EGameIDTypeP2P, k_unModID ) } )
		EXPECT_FALSE( gameID.IsValid() ) << gameID.FormatText();

	CSpewCapture spew;
	EXPECT_FALSE( CGameID( 0x0400000A ).IsValid() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );
}

TEST( GameID, ReadsItsText )
{
	CGameID gameID;
	gameID.SetFromString( "18446744069431361546" );
	EXPECT_EQ( gameID, CGameID( 10, k_EGameIDTypeMod, 0xFFFFFFFF ) );
	EXPECT_STREQ( gameID.FormatText(), "18446744069431361546" );
	gameID.SetFromString( "none" );
	EXPECT_EQ( gameID, CGameID() );

	CSpewCapture spew;
	gameID.SetFromString( "67108874" );
	EXPECT_EQ( gameID, CGameID() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unknown GameID type" ) );
}

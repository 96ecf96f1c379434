// What adapters make of a game's call. They stand directly on recording implementations here, without a pipe.

#include "tests/support/matchers.h"

#include "core0/strtools.h"
#include "published/all.h"
#include "recording/iclientappmanager.h"
#include "recording/iclientapps.h"
#include "recording/iclientfriends.h"
#include "tests/recording/recordingengine.h"
#include "tests/support/spewcapture.h"

#include <map>

using testing::HasSubstr;

namespace
{
// Calls old and new published interfaces and checks which engine calls come out, with what
// arguments, and how the answers are turned back into the form that the interface promises. New
// builds an adapter over the implementations in m_impls, which record each call as text and answer
// with m_recorder.m_nResult; Calls then takes that text. A test that needs a different answer sets
// the result, or replaces an implementation, before it makes the call. AppsAdapters does so for
// the app interfaces, whose values come from two small maps.
constexpr CTavokID k_id7( 7 );

class Adapters : public testing::Test, public CRecordingComponents
{
protected:
	// Interfaces that take no game must get one from somewhere; 480 in the expected calls is this
	// default.
	Adapters() { SetDefaultGameID( CGameID( 480 ) ); }
	// The adapters are plain blocks of memory, released with free and without a destructor.
	~Adapters() { std::ranges::for_each( m_vecAdapters, free ); }

	// Finds the version by its interface string, which must be in the published table, and creates
	// a new adapter at each call. The fixture keeps it until the end of the test, so references
	// stay good.
	template < class Interface >
	Interface &New()
	{
		auto versions = GetPublishedVersions();
		auto itVersion = std::ranges::find(
			versions, std::string_view( Interface::k_pchInterfaceVersion ), &PublishedVersion_t::m_pchVersion );
		// The adapter gets a copy, so the version number does not leak into the next one. For the
		// same reason changes to m_impls count only for adapters made afterwards.
		HeldInterfaces_t held = m_impls;
		held.m_nVersion = itVersion->m_nVersion;
		return *static_cast< Interface * >( m_vecAdapters.emplace_back( itVersion->m_pfnCreate( held ) ) );
	}

	// Taking empties the record, so each check sees only the calls since the one before.
	std::string Calls() { return m_recorder.Take(); }

	std::vector< void * > m_vecAdapters;
};

using Values_t = std::map< std::string, std::string >;

// Answers as the engine does through a proxy: a missing value leaves the buffer alone.
int32 CopyValue( const Values_t &mapValues, const char *pchKey, char *pchValue, int32 cchValue )
{
	// A NULL key is looked up as the empty text, because a std::string cannot be built from NULL.
	auto it = mapValues.find( pchKey ? pchKey : "" );
	if ( it == mapValues.end() )
		return -1;
	// Without room nothing is written, but the full size is still returned.
	if ( cchValue > 0 )
		Q_strncpy( pchValue, it->second.c_str(), cchValue );
	// Counts the NUL and ignores the capacity: "french" gives 7 even if the buffer took less.
	return int32( it->second.size() ) + 1;
}

// Has values for app 480 only and answers 0 for other apps. The override does not record, so such
// reads do not show up in Calls.
struct CAppInfo : CRecordingIClientApps
{
	using CRecordingIClientApps::CRecordingIClientApps;
	int32 GetAppData( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue ) override
	{
		return nAppID == 480 ? CopyValue( m_mapValues, pchKey, pchValue, cchValue ) : 0;
	}
	Values_t m_mapValues;
};

// The same for the app manager, with a map of its own, so that a test can tell which of the two
// was asked.
struct CAppConfig : CRecordingIClientAppManager
{
	using CRecordingIClientAppManager::CRecordingIClientAppManager;
	int32 GetAppConfigValue( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue ) override
	{
		return nAppID == 480 ? CopyValue( m_mapValues, pchKey, pchValue, cchValue ) : 0;
	}
	Values_t m_mapValues;
};

class AppsAdapters : public Adapters
{
protected:
	AppsAdapters()
	{
		// Set in the body, when m_info has already been built.
		m_impls.m_pIClientApps = &m_info;
		m_impls.m_pIClientAppManager = NULL;  // as in the versions before 005
	}

	// The app manager has to be in place before New copies the implementations.
	ITavokApps005 &NewVersion005()
	{
		m_impls.m_pIClientAppManager = &m_config;
		return New< ITavokApps005 >();
	}

	CAppInfo m_info{ m_recorder };
	CAppConfig m_config{ m_recorder };
};
}  // namespace

TEST_F( Adapters, OldVersionsGetWhatTheyLackFilledIn )
{
	// Version 013 has no sample rate and gets 11025; version 016 passes its own.
	New< ITavokUser013 >().GetAvailableVoice( NULL, NULL );
	New< ITavokUser016 >().GetAvailableVoice( NULL, NULL, 16000 );
	EXPECT_EQ( Calls(), "GetAvailableVoice( NULL, NULL, 11025 ); GetAvailableVoice( NULL, NULL, 16000 )" );
	New< ITavokUser014 >().AdvertiseGame( k_id7, 1, 2 );
	New< ITavokFriends009 >().ClearRichPresence();
	EXPECT_EQ( Calls(), "AdvertiseGame( game:480, id:7, 1, 2 ); ClearRichPresence( 480 )" );
	New< ITavokFriends002 >().GetChatMessage( k_id7, 1, NULL, 0, NULL );
	EXPECT_EQ( Calls(), "GetChatMessage( id:7, 1, NULL[0], NULL, out )" );

	// The single port is used for both port arguments of the engine.
	New< ITavokMatchmaking001 >().AddFavoriteGameOnePort( 1, 2, 27015, 3, 4 );
	// The old lobby call loses its 99, and its flag becomes a lobby type: true gives 1 and false
	// gives 2.
	New< ITavokMatchmaking001 >().CreateLobby( 99, true );
	New< ITavokMatchmaking004 >().CreateLobby( false );
	New< ITavokMatchmaking001 >().JoinChatRoom( k_id7 );
	EXPECT_EQ(
		Calls(), "AddFavoriteGame( 1, 2, 27015, 27015, 3, 4 ); CreateLobby( 1, 0 ); CreateLobby( 2, 0 ); JoinChatRoom( id:7 )" );
	New< ITavokMatchmakingServers001 >().RequestServerListUnfiltered( 5, NULL );
	EXPECT_EQ( Calls(), "BeginServerQueryByKind( 1, 5, NULL, 0, NULL )" );

	New< ITavokRemoteStorage001 >().GetFileNameAndSize( 2, NULL );
	New< ITavokRemoteStorage005 >().PublishWorkshopFile( "f", "p", 9, "t", "d", NULL );
	EXPECT_EQ(
		Calls(), "GetFileNameAndSize( 0, 2, out, NULL, true ); PublishFile( 0, 0, \"f\", \"p\", 9, \"t\", \"d\", 0, NULL, 1 )" );
	// Version 002 passes on the game it was given, while 003 has none and sends game 0, not the
	// default 480.
	New< ITavokUserStats002 >().SetStat( CGameID( 9 ), "a", 1 );
	New< ITavokUserStats003 >().SetStat( "a", 1.5f );
	EXPECT_EQ( Calls(), "SetStat( game:9, \"a\", 1 ); SetStat( game:0, \"a\", 1.5 )" );
	// Only the address and the token reach the engine. The token "x" is recorded as its byte, 78,
	// and the ID that this version cannot return is NULL.
	New< ITavokGameServer004 >().SendUserConnectAndAuthenticate( 1, 2, 3, "x", 1 );
	EXPECT_EQ( Calls(), "SendUserConnectAndAuthenticate( 3, <78>, NULL )" );

	// These slots answer by themselves, and the empty record proves that the engine was not asked.
	EXPECT_EQ( New< ITavokBilling002 >().BillingStub29(), 2u );
	EXPECT_STREQ( New< ITavokBilling002 >().BillingStub39(), "" );
	EXPECT_EQ( Calls(), "" );
}

TEST_F( Adapters, OnlyTheResultOKIsTrueButAnyNumberExceptZero )
{
	// 256 is there because its low byte is zero: an answer cut to one byte would turn it into
	// false.
	for ( int nResult : { 0, 1, 2, 256 } )
	{
		m_recorder.m_nResult = nResult;
		EXPECT_EQ( New< ITavokRemoteStorage010 >().FileWrite( "f", NULL, 0 ), nResult == 1 );
		EXPECT_EQ( New< ITavokGameServer005 >().SendUserConnectAndAuthenticate( 1, NULL, 0, NULL ), nResult != 0 );
	}
}

TEST_F( Adapters, AGameThatIsNotValidBecomesTheDefaultGame )
{
	// Only the low 24 bits of the number are the app. 0x01000005 gives game 5, while 0x01000000
	// leaves app 0, which is not valid and becomes 480.
	for ( auto [nAppID, pchGame] : { std::pair( 0x01000005, "game:5," ), { 0x01000000, "game:480," } } )
	{
		New< ITavokUser004 >().InitiateGameConnection( NULL, 0, k_id7, nAppID, 1, 2, true );
		EXPECT_THAT( Calls(), HasSubstr( pchGame ) );
	}

	New< ITavokUser005 >().InitiateGameConnection( NULL, 0, k_id7, CGameID( 5 ), 1, 2, true );
	EXPECT_EQ( Calls(), "InitiateGameConnectionOld( NULL[0], id:7, game:5, 1, 2, true, NULL )" );
	New< ITavokUser008 >().InitiateGameConnection( NULL, 0, k_id7, CGameID(), 1, 2, true, "x", 1 );
	EXPECT_EQ( Calls(), "InitiateGameConnectionOld( NULL[0], id:7, game:480, 1, 2, true, <78> )" );
	// An app alone does not make a game valid: this mod of app 5 with the mod number 1 is replaced
	// as well.
	New< ITavokUser009 >().InitiateGameConnection( NULL, 0, k_id7, CGameID( 5, k_EGameIDTypeMod, 1 ), 1, 2, true );
	EXPECT_EQ( Calls(), "InitiateGameConnection( NULL[0], id:7, game:480, 1, 2, true )" );
}

TEST_F( Adapters, OldFriendsVersionsGetTheGameFieldByField )
{
	struct CFriends : CRecordingIClientFriends
	{
		using CRecordingIClientFriends::CRecordingIClientFriends;
		// Makes the game out of the user's ID, so a test picks a valid or an invalid game by the
		// user it asks about. The recorder's result decides between success and failure.
		bool GetFriendGamePlayed( CTavokID tavokID, FriendGamePlayed_t *pPlayed ) override
		{
			*pPlayed = { CGameID( tavokID.ToUint64() ), 1, 2, 3, {} };
			return m_recorder.m_nResult;
		}
	} friends( m_recorder );
	m_impls.m_pIClientFriends = &friends;
	ITavokFriends001 &adapter = New< ITavokFriends001 >();

	CGameID gameID;
	uint32 unIP = 0;
	uint16 usPort = 0, usQueryPort = 0;
	EXPECT_TRUE( adapter.GetFriendGamePlayedFields( k_id7, &gameID, &unIP, &usPort, &usQueryPort ) );
	EXPECT_EQ( std::tuple( gameID, unIP, usPort, usQueryPort ), std::tuple( CGameID( 7 ), 1u, 2, 3 ) );

	usPort = 0;
	// User 0 gives game 0, so the answer is false although the engine's call succeeded. The port
	// is written all the same, and the outputs passed as NULL are skipped.
	EXPECT_FALSE( adapter.GetFriendGameAddress( CTavokID(), 0, NULL, &usPort ) ) << "the game is not valid";
	EXPECT_EQ( usPort, 2 );

	// When the engine fails, the outputs are cleared; the game and the address still hold 7 and 1
	// from the first call.
	m_recorder.m_nResult = false;
	EXPECT_FALSE( adapter.GetFriendGamePlayedNoQueryPort( k_id7, &gameID, &unIP, &usPort ) );
	EXPECT_EQ( std::tuple( gameID, unIP, usPort ), std::tuple( CGameID(), 0u, 0 ) );

	// The old call has a text without a size; the engine gets four bytes, "abc" and its NUL.
	adapter.SendTextMsgToFriend( k_id7, k_EChatEntryTypeChatMsg, "abc" );
	EXPECT_EQ( Calls(), "SendMsgToFriend( id:7, 1, <61626300> )" );
	// Only size 1 asks for the medium picture; 2 falls back to the small one, like 0.
	for ( int nSize : { 0, 1, 2 } )
		New< ITavokFriends004 >().GetFriendAvatar( k_id7, nSize );
	EXPECT_EQ( Calls(), "GetSmallFriendAvatar( id:7 ); GetMediumFriendAvatar( id:7 ); GetSmallFriendAvatar( id:7 )" );
}

TEST_F( Adapters, ASlotOfSeveralStepsStopsAtTheFirstFailure )
{
	// One result serves every step: it is the handle that the request returns, the success of each
	// change and the answer of the commit. With 5, the later calls therefore all name request 5.
	auto Update = [&]( int64 nResult, PublishedFileUpdateFlags_t flags ) {
		m_recorder.m_nResult = nResult;
		return New< ITavokRemoteStorage005 >().UpdatePublishedFile( 9, "f", "p", "t", "d", 2, NULL, flags );
	};
	const std::string strCreate = "CreatePublishedFileUpdateRequest( 0, 9 )";
	// The flags stand for file, preview, title, description, visibility and tags. This call and
	// the next take alternate ones, so together they show each step once and in order.
	EXPECT_EQ( Update( 5, { true, false, true, false, true, false } ), 5u );
	EXPECT_EQ( Calls(),
		strCreate +
			"; UpdatePublishedFileFile( 5, \"f\" ); UpdatePublishedFileTitle( 5, \"t\" ); "
			"UpdatePublishedFileVisibility( 5, 2 ); CommitPublishedFileUpdate( 0, 0, 5 )" );
	Update( 5, { false, true, false, true, false, true } );
	EXPECT_EQ( Calls(),
		strCreate +
			"; UpdatePublishedFilePreviewFile( 5, \"p\" ); UpdatePublishedFileDescription( 5, \"d\" ); "
			"UpdatePublishedFileTags( 5, NULL ); CommitPublishedFileUpdate( 0, 0, 5 )" );
	// A handle of -1 means that no request was made, so nothing follows it.
	EXPECT_EQ( Update( -1, {} ), 0u );
	EXPECT_EQ( Calls(), strCreate );
	// Handle 0 is accepted, but the same 0 makes the file step fail. The preview is not tried
	// although its flag is set, and no commit follows.
	EXPECT_EQ( Update( 0, { true, true } ), 0u );
	EXPECT_EQ( Calls(), strCreate + "; UpdatePublishedFileFile( 0, \"f\" )" );

	// One call is split in two: 1 and 2 with the directory and the version go here, and the single
	// port fills three places. The status update takes 3, 4, 5, the map and the name, which it
	// uses twice.
	const std::string strSetType = "_GSSetServerType( 1, 2, 0, 27015, 27015, 27015, \"dir\", \"1.0\", false )";
	for ( bool bAccepted : { false, true } )
	{
		// If the server type is refused, no status is sent and the answer is false.
		m_recorder.m_nResult = bAccepted;
		EXPECT_EQ(
			New< ITavokGameServer002 >().GSSetServerTypeAndUpdateStatus( 1, 2, 3, 4, 5, 27015, "name", "dir", "map", "1.0" ),
			bAccepted );
		EXPECT_EQ( Calls(), strSetType + ( bAccepted ? "; _GSUpdateStatus( 3, 4, 5, \"name\", \"name\", \"map\" )" : "" ) );
	}
}

TEST_F( Adapters, TheShortLeaderboardEntryIsLeftAloneOnFailure )
{
	// The score of 77 is a marker that would show any write to the entry.
	ShortLeaderboardEntry_t entry{ .m_tavokIDUser = k_id7, .m_nScore = 77 };
	m_recorder.m_nResult = false;
	EXPECT_FALSE( New< ITavokUserStats007 >().GetDownloadedLeaderboardEntry( 1, 2, &entry, NULL, 0 ) );
	EXPECT_EQ( entry.m_nScore, 77 );
}

TEST_F( Adapters, TheBridgeTranslatesForThePreviousService )
{
	ITavok2Bridge &bridge = New< ITavok2Bridge >();
	// Filled with 9 to show which fields are written. The second keeps its 9. Account 7 is split
	// into its half and its lowest bit: 7 = 2 * 3 + 1 gives 3 and 1.
	Tavok2UserID_t userID{ 9, 9, 9, 9 };
	m_recorder.m_nResult = 0x0110000100000007;
	bridge.GetTavok2UserID( &userID );
	EXPECT_THAT( userID, testing::FieldsAre( 0, 9, 3u, 1u ) );
	// Drops the record of the ID lookup, which would otherwise appear in the first check of the
	// loop.
	Calls();

	CSpewCapture spew;
	// An environment cannot be passed on. A value other than 0 raises an assertion, yet the
	// process is spawned with the same arguments.
	for ( uint32 unEnvironment : { 0, 0x1000 } )
	{
		// 0x01000001 is passed twice: as game 1, from its low 24 bits, and as the whole number
		// 16777217.
		bridge.SpawnProcess( 1, 2, "app", "line", 3, unEnvironment, "folder", 0x01000001 );
		EXPECT_EQ( Calls(), "SpawnProcess( 1, 2, \"app\", \"line\", 3, \"folder\", game:1, 16777217, NULL, false )" );
		EXPECT_EQ( spew.Take().find( "Assertion Failed: !lpEnvironment" ) != std::string::npos, unEnvironment != 0 );
	}
}

TEST_F( AppsAdapters, DerivesThreeKeysWithinTheCapacity )
{
	struct Case_t
	{
		Values_t m_mapValues;
		const char *m_pchKey;
		int32 m_cchValue;
		int32 m_nResult;
		const char *m_pchValue;
	};
	// A missing "installed" or "subscribed" reads "0", but a stored value wins. For "country" the
	// value of "lv" comes first: 1 or 2 gives "de" and 0 gives "--", even if a purchase country is
	// stored. Fixed texts return their full size when cut, as "d" with 3 shows, while a purchase
	// country cut to "u" returns 2. Other missing keys give 0, not the engine's -1.
	const Case_t rgCases[] = {
		{ {}, "installed", 8, 2, "0" },
		{ {}, "SUBSCRIBED", 8, 2, "0" },
		{ {}, "installed", 1, 2, "" },
		{ {}, "installed", 0, 2, "old" },
		{ { { "installed", "yes" } }, "installed", 8, 4, "yes" },
		{ { { "lv", "2" }, { "purchasecountry", "us" } }, "country", 8, 3, "de" },
		{ { { "lv", "1" } }, "country", 2, 3, "d" },
		{ { { "lv", "0" }, { "purchasecountry", "DE" } }, "Country", 8, 3, "--" },
		{ { { "purchasecountry", "us" } }, "country", 8, 3, "us" },
		{ { { "purchasecountry", "us" } }, "country", 2, 2, "u" },
		{ { { "purchasecountry", "us" } }, "country", -1, 3, "old" },
		{ {}, "country", 8, 1, "" },
		{ {}, "name", 8, 0, "old" },
		{ {}, NULL, 8, 0, "old" },
	};
	for ( const Case_t &each : rgCases )
	{
		SCOPED_TRACE( &each - rgCases );
		m_info.m_mapValues = each.m_mapValues;
		// Set anew for each row, so "old" in the result means that the buffer was not touched.
		char szValue[8] = "old";
		EXPECT_EQ(
			New< ITavokApps001 >().GetAppDataWithDerivedKeys( 480, each.m_pchKey, szValue, each.m_cchValue ), each.m_nResult );
		EXPECT_STREQ( szValue, each.m_pchValue );
	}
}

TEST_F( AppsAdapters, EachVersionKeepsItsLatestTexts )
{
	m_info.m_mapValues = { { "language", "french" }, { "extended/languages", std::string( 300, 'a' ) }, { "lv", "1" } };
	const char *pchLanguage = New< ITavokApps003 >().GetCurrentAppLanguage();
	EXPECT_STREQ( pchLanguage, "french" );
	// The list has 300 characters, more than the adapter keeps; the text is cut to 254.
	EXPECT_EQ( strlen( New< ITavokApps003 >().GetCurrentAppLanguageList() ), 254u );
	EXPECT_TRUE( New< ITavokApps003 >().BIsCurrentAppLowViolence() );

	m_info.m_mapValues = { { "language", "thai" }, { "lv", "01" } };
	EXPECT_STREQ( New< ITavokApps004 >().GetCurrentAppLanguage(), "thai" );
	// The value is compared as text: "01" is not "1", although both are the number one.
	EXPECT_FALSE( New< ITavokApps004 >().BIsCurrentAppLowViolence() );

	m_info.m_mapValues = {};
	// With no value to read, version 003 returns the same pointer and text as before. Each New
	// made another adapter and 004 has read "thai" since, so the text belongs to the version and
	// not to the object.
	EXPECT_EQ( New< ITavokApps003 >().GetCurrentAppLanguage(), pchLanguage );
	EXPECT_STREQ( pchLanguage, "french" );
	EXPECT_TRUE( New< ITavokApps003 >().BIsCurrentAppLowViolence() );
}

TEST_F( AppsAdapters, TheNewestVersionAsksTheAppManager )
{
	ITavokApps005 &apps = NewVersion005();
	char szBeta[8] = "";
	// The two maps disagree on the language, and "thai" shows that the app manager was asked. The
	// list of languages still comes from the app data.
	m_info.m_mapValues = { { "language", "french" }, { "extended/languages", "french,thai" } };
	m_config.m_mapValues = { { "language", "thai" }, { "lv", "1" }, { "BetaKey", "next" } };
	EXPECT_STREQ( apps.GetCurrentAppLanguage(), "thai" );
	EXPECT_STREQ( apps.GetCurrentAppLanguageList(), "french,thai" );
	EXPECT_TRUE( apps.BIsCurrentAppLowViolence() );
	EXPECT_TRUE( apps.GetCurrentAppBetaName( szBeta, sizeof( szBeta ) ) );
	EXPECT_STREQ( szBeta, "next" );

	m_config.m_mapValues = {};
	// Unlike version 003 above, this one does not hold on to its earlier yes when the value is
	// gone.
	EXPECT_FALSE( apps.BIsCurrentAppLowViolence() );
	EXPECT_FALSE( apps.GetCurrentAppBetaName( szBeta, sizeof( szBeta ) ) );
	EXPECT_EQ( apps.GetAppPurchaseTime( 5 ), 3u );
}

#include "tests/clientdll/matchmaking/matchmakingworld.h"

#include "corestd/keyvaluessystem.h"
#include "interfaces/iclientfriends.h"
#include "public/callbacks/matchmaking.h"

#include <map>

using namespace std::literals;

namespace
{
constexpr AppId_t k_nApp = 480;
constexpr CTavokID k_idUnknownLobby( 99, k_EChatInstanceFlagLobby, k_EUniverseBeta, k_EAccountTypeChat );

using Tree_t = std::map< std::string, std::string >;

std::string Decimal( CTavokID tavokID )
{
	return std::to_string( tavokID.ToUint64() );
}

// Moves the clocks ahead, waits for a frame of the engine, and leaves them all but stopped: waiting for a frame needs
// clocks that move a little.
void StepClocks( double flSeconds )
{
	Plat_MoveClocks( 0.00005, flSeconds );
	WaitForFrame();
}

// A logged-on account with a user interface and a game.
struct Player_t
{
	Player_t( CWorld &world, const std::string &strName ) : m_id( std::stoull( world.Service( "account " + strName ) ) )
	{
		m_ui.LogOn( strName );
		world.Settle( ( "@" + strName ).c_str() );
		m_game.TakeCallbackIDs();
	}

	IClientMatchmaking *operator->() const { return &MatchmakingOf( m_game ); }
	IClientFriends &Friends() const { return m_game.Get( &IClientEngine::GetIClientFriends ); }

	CTavokID Create( ELobbyType eType = k_ELobbyTypePublic )
	{
		return m_game.WaitForResult< LobbyCreated_t >( ( *this )->CreateLobby( eType, 4 ) ).m_tavokIDLobby;
	}

	int Join( CTavokID idLobby ) { return m_game.WaitForResult< LobbyEnter_t >( ( *this )->JoinLobby( idLobby ) ).m_eResponse; }
	uint32 Search() { return m_game.WaitForResult< LobbyMatchList_t >( ( *this )->RequestLobbyList() ).m_nLobbiesMatching; }

	Tree_t Tree( CTavokID idLobby ) const
	{
		Tree_t tree;
		char szKey[64], szValue[64];
		for ( int i = 0; ( *this )->GetLobbyDataByIndex( idLobby, i, szKey, sizeof( szKey ), szValue, sizeof( szValue ) ); i++ )
			tree[szKey] = szValue;
		return tree;
	}

	std::vector< CTavokID > Members( CTavokID idLobby ) const
	{
		std::vector< CTavokID > vecMembers;
		for ( int i = 0; i < ( *this )->GetNumLobbyMembers( idLobby ); i++ )
			vecMembers.push_back( ( *this )->GetLobbyMemberByIndex( idLobby, i ) );
		return vecMembers;
	}

	// The callbacks about lobbies that have come since the last call.
	std::vector< int > TakeLobbyCallbacks()
	{
		std::vector< int > vecIDs = m_game.TakeCallbackIDs();
		std::erase_if( vecIDs, []( int iCallback ) { return iCallback / 100 != 5; } );
		return vecIDs;
	}

	const CTavokID m_id;
	CClient m_ui = CClient::Local();
	CClient m_game = m_ui.NewPipe( k_nApp );
};

class Lobbies : public CMatchmakingWorld
{
protected:
	// Lets the changes that wait go out, and returns when Alice has the service's answer.
	void Flush()
	{
		StepClocks( 0.006 );
		Settle( "@alice" );
		Settle( "@alice" );
	}

	CTavokID NewAccount( const std::string &strName ) { return CTavokID( std::stoull( Service( "account " + strName ) ) ); }
	CTavokID LobbyOfBob( const std::string &strOptions = "" )
	{
		Service( "account bob" );
		return CTavokID( std::stoull( Service( "lobby 480 bob " + strOptions ) ) );
	}

	// Creates a lobby of Alice's, and stops the clocks.
	CTavokID Host( ELobbyType eType = k_ELobbyTypePublic )
	{
		const CTavokID idLobby = alice.Create( eType );
		StepClocks( 0 );
		alice.m_game.TakeCallbackIDs();
		return idLobby;
	}

	// Moves the clocks until a call has completed.
	template < class T >
	T TimeOut( TavokAPICall_t hCall )
	{
		bool bFailed;
		AdvanceUntil( [&] { return alice.m_game.Utils().IsAPICallCompleted( hCall, &bFailed ); }, 60, 5 );
		return alice.m_game.WaitForResult< T >( hCall );
	}

	Player_t alice{ *this, "alice" };
};
}  // namespace

TEST_F( Lobbies, ThreePlayersEndWithEqualData )
{
	Player_t bob( *this, "bob" ), carol( *this, "carol" );
	const CTavokID idLobby = Host();
	alice->SetLobbyData( idLobby, "map", "harbour" );
	Flush();
	for ( Player_t *pGuest : { &bob, &carol } )
	{
		( *pGuest )->AddRequestLobbyListStringFilter( "map", "harbour", 0 );
		ASSERT_EQ( pGuest->Search(), 1u );
		ASSERT_EQ( pGuest->Join( ( *pGuest )->GetLobbyByIndex( 0 ) ), k_EChatRoomEnterResponseSuccess );
		EXPECT_EQ( alice.m_game.WaitFor< LobbyChatUpdate_t >().m_tavokIDUserChanged, pGuest->m_id );
	}

	Tree_t expected = { { "map", "harbour" } };
	Service( "forget" );
	for ( int nChange = 0; nChange < 500; nChange++ )
	{
		const std::string strKey = "key" + std::to_string( nChange * 7 % 61 );
		if ( nChange % 9 == 8 )
			EXPECT_EQ( alice->DeleteLobbyData( idLobby, strKey.c_str() ), expected.erase( strKey ) == 1 );
		else
			EXPECT_TRUE(
				alice->SetLobbyData( idLobby, strKey.c_str(), ( expected[strKey] = std::to_string( nChange ) ).c_str() ) );
		if ( nChange % 50 == 49 )
			Flush();
	}
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ), "10" );

	ASSERT_TRUE( carol->SendLobbyChatMsg( idLobby, "ready?", 7 ) );
	for ( Player_t *pPlayer : { &alice, &bob, &carol } )
	{
		char szText[16] = "";
		CTavokID idSender;
		EChatEntryType eType = {};
		const int iChatID = pPlayer->m_game.WaitFor< LobbyChatMsg_t >().m_iChatID;
		EXPECT_EQ( ( *pPlayer )->GetLobbyChatEntry( idLobby, iChatID, &idSender, szText, sizeof( szText ), &eType ), 7 );
		EXPECT_TRUE( szText == "ready?"s && idSender == carol.m_id && eType == k_EChatEntryTypeChatMsg );
	}

	// The link breaks with one change waiting. Another follows, and Alice misses one of Bob's, whose message also has
	// the old state of her own two trees.
	alice->SetLobbyData( idLobby, "round", ( expected["round"] = "2" ).c_str() );
	Service( "set tcp=refuse" );
	Service( "@alice drop" );
	alice.m_ui.WaitFor< TavokServersDisconnected_t >();
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	EXPECT_FALSE( alice->SetLobbyJoinable( idLobby, true ) );
	bob->SetLobbyMemberData( idLobby, "team", "blue" );
	for ( int nSecond = 0; nSecond < 3; nSecond++ )
		StepClocks( 1 );
	WaitForService( "lobby-member-data " + Decimal( idLobby ) + " bob", "team=blue" );
	Service( "set tcp=open" );
	StepClocks( 0 );
	alice.m_ui.LogOn( "alice" );
	Settle( "@alice" );
	StepClocks( 1.1 );
	Flush();

	// A change that still waits goes out while Alice is the owner.
	alice->SetLobbyData( idLobby, "last", ( expected["last"] = "word" ).c_str() );
	EXPECT_FALSE( bob->SetLobbyOwner( idLobby, bob.m_id ) );
	EXPECT_FALSE( alice->SetLobbyOwner( idLobby, NewAccount( "dave" ) ) );
	ASSERT_TRUE( alice->SetLobbyOwner( idLobby, bob.m_id ) );
	for ( Player_t *pPlayer : { &alice, &bob, &carol } )
	{
		WaitUntil( [&] { return ( *pPlayer )->GetLobbyOwner( idLobby ) == bob.m_id; } );
		EXPECT_EQ( pPlayer->Tree( idLobby ), expected );
		EXPECT_THAT( pPlayer->Members( idLobby ), ElementsAre( alice.m_id, bob.m_id, carol.m_id ) );
		EXPECT_STREQ( ( *pPlayer )->GetLobbyMemberData( idLobby, alice.m_id, "team" ), "red" );
		EXPECT_STREQ( ( *pPlayer )->GetLobbyMemberData( idLobby, bob.m_id, "team" ), "blue" );
	}

	alice->LeaveLobby( idLobby );
	EXPECT_EQ( alice->GetLobbyMemberByIndex( idLobby, 0 ), CTavokID() );
	EXPECT_EQ( alice->GetNumLobbyMembers( idLobby ), 3 );
	EXPECT_EQ( carol.m_game.WaitFor< LobbyChatUpdate_t >().m_rgfStateChange, k_EChatMemberStateChangeLeft );
	EXPECT_THAT( carol.Members( idLobby ), ElementsAre( bob.m_id, carol.m_id ) );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

TEST_F( Lobbies, CreatingAndJoiningReportEachOutcome )
{
	const CTavokID idOwn = alice.Create( k_ELobbyTypeFriendsOnly );
	EXPECT_EQ( Fields( 6601, { "header.3", "1", "2", "3", "4", "7", "8" } ),
		"480|480|4|1|1|absent|"s + alice.Friends().GetPersonaName() );
	EXPECT_THAT( alice.TakeLobbyCallbacks(), ElementsAre( 513, 504, 505 ) );
	EXPECT_THAT( alice.Members( idOwn ), ElementsAre( alice.m_id ) );
	EXPECT_EQ( alice->GetLobbyOwner( idOwn ), alice.m_id );
	EXPECT_EQ( alice->GetLobbyMemberLimit( idOwn ), 4 );

	const CTavokID idOther = LobbyOfBob( "data={ map=docks }" );
	EXPECT_EQ( alice.Join( idOther ), k_EChatRoomEnterResponseSuccess );
	EXPECT_THAT( alice.TakeLobbyCallbacks(), ElementsAre( 504, 505 ) );
	EXPECT_STREQ( alice->GetLobbyData( idOther, "MAP" ), "docks" );
	EXPECT_EQ( alice.Join( k_idUnknownLobby ), 2 );

	Service( "once ClientMMSCreateLobby reply ClientMMSCreateLobbyResponse 3=25" );
	EXPECT_EQ( alice.m_game.WaitForResult< LobbyCreated_t >( alice->CreateLobby( k_ELobbyTypePublic, 4 ) ).m_eResult, 25 );

	Service( "on ClientMMSCreateLobby silence" );
	Service( "on ClientMMSJoinLobby silence" );
	EXPECT_EQ( TimeOut< LobbyCreated_t >( alice->CreateLobby( k_ELobbyTypePublic, 4 ) ).m_eResult, k_EResultTimeout );
	EXPECT_EQ( TimeOut< LobbyEnter_t >( alice->JoinLobby( idOther ) ).m_eResponse, k_EChatRoomEnterResponseError );
	alice.m_ui.LogOff();
	EXPECT_EQ( TimeOut< LobbyCreated_t >( alice->CreateLobby( k_ELobbyTypePublic, 4 ) ).m_eResult, k_EResultNoConnection );
}

TEST_F( Lobbies, FiltersThatCompareGoFirstAndBelongToOneSearch )
{
	Service( "many-lobbies 480 3" );
	alice->AddRequestLobbyListStringFilter( "mode", NULL, 3 );
	alice->AddRequestLobbyListFilterSlotsAvailable( 2 );
	alice->AddRequestLobbyListNumericalFilter( "index", -5, 1 );
	alice->AddRequestLobbyListStringFilter( std::string( 256, 'k' ).c_str(), "too long", 0 );
	alice->AddRequestLobbyListNearValueFilter( "index", 7 );
	alice->AddRequestLobbyListCompatibleMembersFilter( k_idUnknownLobby );
	alice->AddRequestLobbyListDistanceFilter( 1 );
	alice->AddRequestLobbyListResultCountFilter( 10 );
	alice.Search();

	std::vector< std::string > vecFilters;
	for ( int i = 0; i < std::stoi( Fields( 6607, { "6#" } ) ); i++ )
	{
		const std::string strFilter = "6[" + std::to_string( i ) + "].";
		vecFilters.push_back( Fields( 6607, { strFilter + "4", strFilter + "1", strFilter + "2", strFilter + "3" } ) );
	}
	EXPECT_THAT( vecFilters,
		ElementsAre( "7||"s + k_idUnknownLobby.FormatText() + "|0", "1|index|-5|1", "0|mode||3", "2||2|0", "3|index|7|0",
			"4||1|0", "5||10|0" ) );

	ASSERT_EQ( alice.Search(), 3u );
	EXPECT_EQ( Fields( 6607, { "header.3", "3:signed", "6#" } ), "480|-1|0" );
	EXPECT_STREQ( alice->GetLobbyData( alice->GetLobbyByIndex( 2 ), "index" ), "2" );
	EXPECT_EQ( alice->GetNumLobbyMembers( alice->GetLobbyByIndex( 2 ) ), 1 );
	EXPECT_EQ( alice->GetLobbyByIndex( 3 ), CTavokID() );
}

TEST_F( Lobbies, AReplacedOrUnansweredSearchLeavesTheListAlone )
{
	Service( "many-lobbies 480 3" );
	Service( "once ClientMMSGetLobbyList hold; usual" );
	const TavokAPICall_t hReplaced = alice->RequestLobbyList();
	WaitForMessages( "ClientMMSGetLobbyList" );
	alice->AddRequestLobbyListResultCountFilter( 1 );
	EXPECT_EQ( alice.Search(), 1u );
	Service( "release ClientMMSGetLobbyList" );
	Settle();

	bool bHasNoResult = false;
	alice.m_game.Utils().IsAPICallCompleted( hReplaced, &bHasNoResult );
	EXPECT_TRUE( bHasNoResult );
	Service( "on ClientMMSGetLobbyList silence" );
	EXPECT_EQ( TimeOut< LobbyMatchList_t >( alice->RequestLobbyList() ).m_nLobbiesMatching, 0u );
	EXPECT_NE( alice->GetLobbyByIndex( 0 ), CTavokID() );
	EXPECT_EQ( alice->GetLobbyByIndex( 1 ), CTavokID() );
}

TEST_F( Lobbies, ChangesToOneTreeShareAMessageAndSurviveWhatArrivesMeanwhile )
{
	const CTavokID idLobby = Host();
	const std::string strLobby = Decimal( idLobby );
	alice->SetLobbyData( idLobby, "zone", "1" );
	alice->SetLobbyData( idLobby, "Area", "2" );
	Service( "lobby-set " + strLobby + " data={ stale=1 }" );
	Settle();
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ), "0" );

	alice->SetLobbyMemberData( idLobby, "team", "red" );
	WaitForService( "lobby-get " + strLobby + " data", "Area=2 zone=1" );
	EXPECT_EQ( Fields( 6609, { "header.3", "3", "4", "5", "6" } ), "480|0|4|2|0" );
	Flush();
	EXPECT_EQ( Service( "lobby-member-data " + strLobby + " alice" ), "team=red" );

	EXPECT_TRUE( alice->SetLobbyData( idLobby, "zone", "1" ) );
	EXPECT_FALSE( alice->DeleteLobbyData( idLobby, "missing" ) );
	Flush();
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ), "2" );

	// A message with settings takes the waiting change along.
	alice->SetLobbyData( idLobby, "zone", "3" );
	EXPECT_TRUE( alice->SetLobbyMemberLimit( idLobby, 9 ) );
	Flush();
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ) + Service( "lobby-get " + strLobby + " limit" ), "39" );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "zone" ), "3" );
}

// A game sets one key after the other, while the service's messages about the earlier ones are still on their way.
TEST_F( Lobbies, AnOlderStateFromTheServiceUndoesNoNewerChange )
{
	const CTavokID idLobby = Host();
	const std::string strLobby = Decimal( idLobby );
	for ( const char *pchScript :
		{ "hold; usual", "hold; usual", "hold; hold; usual", "hold; hold; usual", "hold; hold; usual", "hold; usual" } )
		Service( "once ClientMMSSetLobbyData "s + pchScript );

	alice->SetLobbyData( idLobby, "map", "harbour" );
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	StepClocks( 0.006 );
	WaitForMessages( "ClientMMSSetLobbyData", 2 );
	alice->SetLobbyData( idLobby, "mode", "duel" );
	alice->SetLobbyMemberData( idLobby, "team", "blue" );
	EXPECT_TRUE( alice->SetLobbyJoinable( idLobby, false ) );
	StepClocks( 0.006 );
	WaitForMessages( "ClientMMSSetLobbyData", 5 );

	// The service takes the first two changes, and tells the members of the state after each.
	Service( "release ClientMMSSetLobbyData" );
	Settle();
	EXPECT_EQ( Service( "lobby-get " + strLobby + " data" ), "map=harbour" );
	EXPECT_STREQ( alice->GetLobbyMemberData( idLobby, alice.m_id, "team" ), "blue" );
	alice->SetLobbyData( idLobby, "round", "1" );
	StepClocks( 0.006 );
	WaitForMessages( "ClientMMSSetLobbyData", 6 );
	Service( "release ClientMMSSetLobbyData" );
	Settle();
	EXPECT_EQ( Service( "lobby-get " + strLobby + " data" ), "map=harbour mode=duel round=1" );
	EXPECT_EQ( Service( "lobby-get " + strLobby + " flags" ), "8" );
	EXPECT_EQ( Service( "lobby-member-data " + strLobby + " alice" ), "team=blue" );

	// From now on the service's word counts again.
	Service( "lobby-set " + strLobby + " data={ map=docks }" );
	Settle();
	EXPECT_EQ( alice.Tree( idLobby ), ( Tree_t{ { "map", "docks" } } ) );
}

TEST_F( Lobbies, ARefusedChangeIsTakenBack )
{
	const CTavokID idLobby = LobbyOfBob( "data={ map=docks }" );
	alice.Join( idLobby );
	StepClocks( 0 );
	Service( "on ClientMMSSetLobbyData reply ClientMMSSetLobbyDataResponse 1=480 2=u64:" + Decimal( idLobby ) + " 3=15" );
	EXPECT_TRUE( alice->SetLobbyData( idLobby, "map", "harbour" ) );
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	Flush();
	WaitUntil( [&] { return alice->GetLobbyMemberData( idLobby, alice.m_id, "team" ) == ""s; } );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "map" ), "docks" );
}

TEST_F( Lobbies, AfterAChangeThatIsNeverAnsweredTheLobbysDataIsAskedFor )
{
	const CTavokID idLobby = LobbyOfBob( "data={ map=docks }" );
	alice.Join( idLobby );
	StepClocks( 0 );
	Service( "on ClientMMSSetLobbyData silence" );
	EXPECT_TRUE( alice->SetLobbyData( idLobby, "map", "harbour" ) );
	Flush();
	StepClocks( 6 );
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	Flush();
	Service( "lobby-set " + Decimal( idLobby ) + " data={ map=mill }" );
	Settle();
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "map" ), "harbour" );

	StepClocks( 65 );
	WaitUntil( [&] { return alice->GetLobbyData( idLobby, "map" ) == "mill"s; } );
	EXPECT_STREQ( alice->GetLobbyMemberData( idLobby, alice.m_id, "team" ), "red" );
	StepClocks( 6 );
	WaitUntil( [&] { return alice->GetLobbyMemberData( idLobby, alice.m_id, "team" ) == ""s; } );
	EXPECT_EQ( Service( "count ClientMMSGetLobbyData" ), "2" );
}

TEST_F( Lobbies, BadKeysAndTooMuchDataChangeNothing )
{
	const CTavokID idLobby = Host();
	ASSERT_TRUE( alice->SetLobbyData( idLobby, "k", "old" ) );
	for ( const char *pchKey : { "", (const char *)NULL, "/", "k//x" } )
	{
		EXPECT_FALSE( alice->SetLobbyData( idLobby, pchKey, "x" ) );
		EXPECT_FALSE( alice->DeleteLobbyData( idLobby, pchKey ) );
		EXPECT_STREQ( alice->GetLobbyData( idLobby, pchKey ), "" );
		alice->SetLobbyMemberData( idLobby, pchKey, "x" );
	}

	// Beside the value, the binary form has 8 bytes: two types, two names, a NUL and two ends of lists.
	const std::string strLongest( 8192 - 8, 'v' );
	EXPECT_FALSE( alice->SetLobbyData( idLobby, "k", ( strLongest + "v" ).c_str() ) );
	EXPECT_FALSE( alice->SetLobbyData( idLobby, "k/nested", strLongest.c_str() ) );
	alice->SetLobbyMemberData( idLobby, "k", ( strLongest + "v" ).c_str() );
	EXPECT_EQ( alice.Tree( idLobby ), ( Tree_t{ { "k", "old" } } ) );
	EXPECT_STREQ( alice->GetLobbyMemberData( idLobby, alice.m_id, "k" ), "" );
	Flush();
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ), "1" );
	for ( const LobbyDataUpdate_t &update : alice.m_game.TakeAll< LobbyDataUpdate_t >() )
		EXPECT_EQ( update.m_tavokIDMember, idLobby );

	EXPECT_TRUE( alice->SetLobbyData( idLobby, "k", strLongest.c_str() ) );
	Flush();
	EXPECT_EQ( Fields( 6609, { "7.size" } ), "8192" );

	EXPECT_TRUE( alice->SetLobbyData( idLobby, "k", NULL ) );
	for ( const char *pchKey : { "teams/red/size", "teams/red/name", "teams/blue" } )
		EXPECT_TRUE( alice->SetLobbyData( idLobby, pchKey, "1" ) );
	EXPECT_TRUE( alice->DeleteLobbyData( idLobby, "teams/red/size" ) );
	EXPECT_TRUE( alice->DeleteLobbyData( idLobby, "teams/blue/" ) );
	Flush();
	EXPECT_EQ( alice->GetLobbyDataCount( idLobby ), 2 );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "teams/red/name" ), "1" );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "teams/red/size" ), "" );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "teams/blue" ), "" );
}

TEST_F( Lobbies, AKeyTooDeepToBeReadBackIsRefused )
{
	const CTavokID idLobby = Host();
	std::string strDeepest = "k";
	for ( int cNames = 1; cNames < 100; cNames++ )
		strDeepest += "/k";
	EXPECT_TRUE( alice->SetLobbyData( idLobby, strDeepest.c_str(), "deep" ) );
	EXPECT_FALSE( alice->SetLobbyData( idLobby, ( "x/" + strDeepest ).c_str(), "too deep" ) );

	// The service sends the tree back, and that copy replaces the cached one.
	Flush();
	EXPECT_TRUE( alice.m_game.WaitFor< LobbyDataUpdate_t >().m_bSuccess );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, strDeepest.c_str() ), "deep" );
	EXPECT_EQ( alice->GetLobbyDataCount( idLobby ), 1 );
}

// KeyValues keeps each name for the life of the process, and has room for a limited number of names from outside.
TEST_F( Lobbies, StrangersKeysFillNoTableOfTheProcess )
{
	const CTavokID idOfBob = LobbyOfBob( "data={ map=docks }" );
	alice.Join( idOfBob );
	constexpr int k_cKeys = 20000;
	std::string strKeys;
	for ( int nKey = 0; nKey < k_cKeys; nKey++ )
		strKeys += " strange" + std::to_string( nKey ) + "=x";
	Service( "lobby-set " + Decimal( idOfBob ) + " data={ map=docks " + strKeys + " }" );
	Settle();
	EXPECT_EQ( alice->GetLobbyDataCount( idOfBob ), k_cKeys + 1 );
	EXPECT_STREQ( alice->GetLobbyData( idOfBob, "STRANGE7" ), "x" );
	EXPECT_EQ( KeyValuesSystemTavok()->GetSymbolForString( "strange7", false ), k_hKeySymbolInvalid );
}

TEST_F( Lobbies, AChangeJustBeforeLeavingStillReachesTheOthers )
{
	const CTavokID idLobby = Host(), idNext = Host();
	for ( CTavokID id : { idLobby, idNext } )
	{
		Service( "account bob" );
		Service( "lobby-join " + Decimal( id ) + " bob" );
	}
	Settle();

	alice->SetLobbyData( idLobby, "state", "closed" );
	alice->LeaveLobby( idLobby );
	alice->SetLobbyData( idNext, "state", "closed" );
	alice.m_game.Release();
	Settle();
	for ( CTavokID id : { idLobby, idNext } )
	{
		EXPECT_EQ( Service( "lobby-get " + Decimal( id ) + " data" ), "state=closed" );
		EXPECT_EQ( Service( "lobby-get " + Decimal( id ) + " members" ), Service( "get bob id" ) );
	}
}

TEST_F( Lobbies, AChangeThatIsLostWithTheLinkIsSentAgain )
{
	const CTavokID idLobby = Host();

	// It can take a minute until the client notices that the link is dead.
	Service( "once ClientMMSSetLobbyData silence" );
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	Flush();
	StepClocks( 60 );

	Service( "once ClientMMSSetLobbyData drop" );
	Service( "once ClientLogon hold; usual" );
	alice->SetLobbyData( idLobby, "map", "harbour" );
	EXPECT_TRUE( alice->SetLobbyJoinable( idLobby, false ) );
	alice.m_ui.WaitFor< TavokServersDisconnected_t >();

	// The connection is up, but the service takes nothing before the logon.
	alice.m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon", 2 );
	EXPECT_FALSE( alice->SendLobbyChatMsg( idLobby, "hello", 6 ) );
	Service( "release ClientLogon" );
	alice.m_ui.WaitFor< TavokServersConnected_t >();
	Settle();
	StepClocks( 1.1 );
	Flush();
	EXPECT_EQ( Service( "lobby-get " + Decimal( idLobby ) + " data" ), "map=harbour" );
	EXPECT_EQ( Service( "lobby-get " + Decimal( idLobby ) + " flags" ), "8" );
	EXPECT_EQ( Service( "lobby-member-data " + Decimal( idLobby ) + " alice" ), "team=red" );
}

TEST_F( Lobbies, LeavingWhileTheLinkIsDownReachesTheServiceAfterTheNextLogon )
{
	const CTavokID idLobby = Host(), idNext = Host();
	Service( "account bob" );
	for ( CTavokID id : { idLobby, idNext } )
		Service( "lobby-join " + Decimal( id ) + " bob" );
	Service( "set tcp=refuse udp=swallow" );
	Service( "drop" );
	alice.m_ui.WaitFor< TavokServersDisconnected_t >();

	alice->LeaveLobby( idLobby );
	alice.m_game.Release();
	Service( "set tcp=open udp=open" );
	alice.m_ui.BeginLogOn( "alice" );
	for ( CTavokID id : { idLobby, idNext } )
		WaitForService( "lobby-get " + Decimal( id ) + " members", Service( "get bob id" ) );
}

// A game leaves its lobby when the link breaks, and enters it again as soon as it can.
TEST_F( Lobbies, LeavingOfflineDoesNotSpoilTheNextStay )
{
	const CTavokID idLobby = LobbyOfBob( "data={ map=docks }" );
	alice.Join( idLobby );
	StepClocks( 0 );
	alice.m_ui.LogOff();
	alice->SetLobbyData( idLobby, "map", "harbour" );
	alice->LeaveLobby( idLobby );

	alice.m_ui.LogOn( "alice" );
	Settle( "@alice" );  // a call that comes ahead of the service's list of servers looks for it again 0.1 s later
	EXPECT_EQ( alice.Join( idLobby ), k_EChatRoomEnterResponseSuccess );
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "map" ), "docks" );
	StepClocks( 1.1 );
	Settle();
	EXPECT_THAT( Service( "lobby-get " + Decimal( idLobby ) + " members" ), HasSubstr( Decimal( alice.m_id ) ) );
}

TEST_F( Lobbies, AGameLearnsThatTheServiceHasTakenItOutDuringALongOutage )
{
	const CTavokID idLobby = Host(), idBob = NewAccount( "bob" );
	Service( "lobby-join " + Decimal( idLobby ) + " bob" );
	alice.m_game.WaitFor< LobbyChatUpdate_t >();
	Service( "set lobby-grace=0" );
	Service( "drop" );
	alice.m_ui.WaitFor< TavokServersDisconnected_t >();
	WaitForService( "lobby-get " + Decimal( idLobby ) + " owner", Decimal( idBob ) );

	alice.m_ui.LogOn( "alice" );
	const auto left = alice.m_game.WaitFor< LobbyChatUpdate_t >();
	EXPECT_EQ( left.m_tavokIDUserChanged, alice.m_id );
	EXPECT_EQ( left.m_rgfStateChange, k_EChatMemberStateChangeLeft );
	EXPECT_THAT( alice.Members( idLobby ), ElementsAre( idBob ) );
	EXPECT_EQ( alice->GetLobbyOwner( idLobby ), idBob );

	// The service does not tell it who comes and goes while it is out.
	const CTavokID idCarol = NewAccount( "carol" );
	Service( "lobby-join " + Decimal( idLobby ) + " carol" );
	Service( "lobby-leave " + Decimal( idLobby ) + " bob" );
	EXPECT_EQ( alice.Join( idLobby ), k_EChatRoomEnterResponseSuccess );
	EXPECT_THAT( alice.Members( idLobby ), UnorderedElementsAre( idCarol, alice.m_id ) );
}

TEST_F( Lobbies, AnotherAccountTakesOverNoLobby )
{
	const CTavokID idLobby = Host();
	alice->SetLobbyMemberData( idLobby, "team", "red" );
	alice.m_ui.LogOff();
	Service( "account bob" );
	alice.m_ui.LogOn( "bob" );
	StepClocks( 1.1 );
	Settle( "@bob" );
	EXPECT_EQ( alice->GetLobbyMemberByIndex( idLobby, 0 ), CTavokID() );
	EXPECT_EQ( alice->GetLobbyOwner( idLobby ), CTavokID() );
	EXPECT_EQ( Service( "count ClientMMSSetLobbyData" ), "0" );
}

TEST_F( Lobbies, MisuseIsExplainedOnlyWhileAPIDebuggingIsOn )
{
	const CTavokID idLobby = Host();
	auto Misuse = [&] {
		CSpewCapture spew;
		alice->SetLobbyType( k_idUnknownLobby, k_ELobbyTypePublic );
		alice->SetLobbyData( idLobby, "big", std::string( 8192, 'v' ).c_str() );
		alice->SetLobbyVoiceEnabled( idLobby, true );
		return spew.Take();
	};
	EXPECT_EQ( Misuse(), "" );

	alice.m_game.Utils().SetAPIDebuggingActive( true, false );
	const std::string strWarnings = Misuse();
	EXPECT_THAT( strWarnings, HasSubstr( "Unknown lobby "s + k_idUnknownLobby.FormatText() + " passed to SetLobbyType()" ) );
	EXPECT_THAT( strWarnings, HasSubstr( "max of 8192 bytes exceeded. Key 'big' not set." ) );
	EXPECT_THAT( strWarnings, HasSubstr( "StartChatRoomVoiceSpeaking() passed unknown chat room" ) );
}

TEST_F( Lobbies, AMembersDataAreReportedWhenAKeyOrValueChangesAndDamageReadsAsEmpty )
{
	const CTavokID idLobby = LobbyOfBob(), idBob = NewAccount( "bob" );
	alice.Join( idLobby );
	auto BIsReported = [&]( const std::string &strChange ) {
		alice.m_game.TakeCallbackIDs();
		Service( "lobby-set " + Decimal( idLobby ) + " member=bob " + strChange );
		Settle();
		const std::vector< LobbyDataUpdate_t > vecUpdates = alice.m_game.TakeAll< LobbyDataUpdate_t >();
		EXPECT_EQ( vecUpdates.at( vecUpdates.size() - 1 ).m_tavokIDMember, idLobby );
		return vecUpdates.size() == 2 && vecUpdates[0].m_tavokIDMember == idBob;
	};

	EXPECT_TRUE( BIsReported( "data={ red=yes }" ) );
	EXPECT_FALSE( BIsReported( "data={ red=yes }" ) );
	EXPECT_TRUE( BIsReported( "data={ blue=yes }" ) );
	EXPECT_STREQ( alice->GetLobbyMemberData( idLobby, idBob, "blue" ), "yes" );

	// Other programs may write numbers: an int, a float, and a uint64 in a section.
	EXPECT_TRUE( BIsReported( "raw=hex:0000026900ffffffff0366000000c03f0073000775000000000000010000080808" ) );
	for ( auto [pchKey, pchValue] : { std::pair( "i", "-1" ), { "f", "1.5" }, { "s/u", "1099511627776" }, { "s", "" } } )
		EXPECT_THAT( alice->GetLobbyMemberData( idLobby, idBob, pchKey ), testing::StartsWith( pchValue ) );

	// A tree that is cut after its first key, and one whose root is a string.
	EXPECT_TRUE( BIsReported( "raw=hex:0000016100310001" ) );
	EXPECT_STREQ( alice->GetLobbyMemberData( idLobby, idBob, "a" ), "" );
	EXPECT_FALSE( BIsReported( "raw=hex:0100780008" ) );
}

TEST_F( Lobbies, SettingsGameServerLinkAndInvitationReachTheService )
{
	const CTavokID idOther = alice.Create(), idLobby = Host( k_ELobbyTypeFriendsOnly ), idBob = NewAccount( "bob" );
	EXPECT_TRUE( alice->SetLobbyJoinable( idLobby, false ) );
	WaitForService( "lobby-get " + Decimal( idLobby ) + " flags", "9" );
	EXPECT_TRUE( alice->SetLobbyType( idLobby, k_ELobbyTypeInvisible ) );
	Flush();
	EXPECT_EQ( Fields( 6609, { "5", "6" } ), "3|10" );

	uint32 unIP = 1;
	uint16 usPort = 1;
	CTavokID idServer( 7, k_EUniverseBeta, k_EAccountTypeGameServer ), idRead;
	EXPECT_FALSE( alice->GetLobbyGameServer( idLobby, &unIP, &usPort, &idRead ) );
	alice->SetLobbyGameServer( idLobby, 0xC0A80001, 40000, idServer );
	const auto set = alice.m_game.WaitFor< LobbyGameServerSet_t >();
	EXPECT_TRUE( set.m_unIP == 0xC0A80001 && set.m_unPort == 40000 && set.m_tavokIDGameServer == idServer );
	EXPECT_THAT( Service( "lobby-get " + Decimal( idLobby ) + " data" ), HasSubstr( "__gameserverIP=-1062731775" ) );
	EXPECT_TRUE( alice->GetLobbyGameServer( idLobby, &unIP, &usPort, &idRead ) );
	EXPECT_TRUE( unIP == 0xC0A80001 && usPort == 40000 && idRead == idServer );

	const CTavokID idOfBob = LobbyOfBob();
	alice.Join( idOfBob );
	EXPECT_FALSE( alice->SetLinkedLobby( idLobby, idOfBob ) );
	EXPECT_FALSE( alice->SetLinkedLobby( idLobby, k_idUnknownLobby ) );
	EXPECT_TRUE( alice->SetLinkedLobby( idLobby, idOther ) );
	EXPECT_FALSE( alice->InviteUserToLobby( idBob, idBob ) );
	EXPECT_FALSE( alice->InviteUserToLobby( idLobby, idServer ) );
	EXPECT_FALSE( alice->SendLobbyChatMsg( idLobby, "", 0 ) );
	EXPECT_TRUE( alice->InviteUserToLobby( idLobby, idBob ) );
	Flush();
	EXPECT_EQ( Service( "lobby-get " + Decimal( idLobby ) + " linked" ), Decimal( idOther ) );
	EXPECT_EQ( Service( "count ClientMMSInviteToLobby" ) + "|" + Fields( 6621, { "3" } ), "1|" + Decimal( idBob ) );
}

TEST_F( Lobbies, DataAreRequestedAgainOnlyAfterFiveSeconds )
{
	const CTavokID idLobby = LobbyOfBob( "data={ map=docks }" );
	StepClocks( 0 );
	for ( auto [flWait, pchRequests] : { std::pair( 0.0, "1" ), { 4.9, "1" }, { 0.2, "2" } } )
	{
		StepClocks( flWait );
		EXPECT_TRUE( alice->RequestLobbyData( idLobby ) );
		EXPECT_TRUE( alice.m_game.WaitFor< LobbyDataUpdate_t >().m_bSuccess );
		EXPECT_EQ( Service( "count ClientMMSGetLobbyData" ), pchRequests );
	}
	EXPECT_STREQ( alice->GetLobbyData( idLobby, "map" ), "docks" );
	EXPECT_EQ( alice->GetLobbyMemberByIndex( idLobby, 0 ), CTavokID() );

	EXPECT_FALSE( alice->RequestLobbyData( alice.m_id ) );
	EXPECT_TRUE( alice->RequestLobbyData( k_idUnknownLobby ) );
	EXPECT_FALSE( alice.m_game.WaitFor< LobbyDataUpdate_t >().m_bSuccess );
	EXPECT_FALSE( alice->SetLobbyData( k_idUnknownLobby, "map", "x" ) );
}

TEST_F( Lobbies, AnAppLeavesItsLobbiesWithItsLastPipeAndTheLastAppDeregisters )
{
	EXPECT_EQ( MatchmakingOf( alice.m_ui ).CreateLobby( k_ELobbyTypePublic, 4 ), 0u );
	const CTavokID idLobby = alice.Create();
	alice.Create();
	CClient sameApp = alice.m_ui.NewPipe( k_nApp ), otherApp = alice.m_ui.NewPipe( 500 );
	EXPECT_EQ( MatchmakingOf( sameApp ).GetNumLobbyMembers( idLobby ), 1 );
	EXPECT_EQ( MatchmakingOf( otherApp ).GetNumLobbyMembers( idLobby ), 0 );

	for ( auto [pPipe, pchCounts] : { std::pair( &alice.m_game, "0 0" ), { &sameApp, "2 0" }, { &otherApp, "2 1" } } )
	{
		pPipe->Release();
		Settle();
		EXPECT_EQ( Service( "count ClientMMSLeaveLobby" ) + " " + Service( "count ClientDeregisterWithServer" ), pchCounts );
	}
	EXPECT_EQ( Fields( 5511, { "header.3", "1", "2" } ), "500|42|0" );
}

TEST_F( Lobbies, AClientThatClosesDuringAGameLeavesTheGamesLobbies )
{
	Service( "set lobby-grace=600000" );  // the service would keep a member without a session for so long
	const CTavokID idLobby = alice.Create(), idBob = NewAccount( "bob" );
	CHostProcess client( [] {
		CClient ui = CClient::Global();
		ui.LogOn( "bob" );
		TellParent( "logged on" );
		HearParent();
	} );
	ASSERT_EQ( client.Hear(), "logged on" );
	CHostProcess game(
		[]( CTavokID idLobby ) {
			CClient pipe = CClient::Attach( k_nApp );
			pipe.WaitForResult< LobbyEnter_t >( MatchmakingOf( pipe ).JoinLobby( idLobby ) );
			TellParent( "playing" );
			HearParent();
		},
		idLobby );
	ASSERT_EQ( game.Hear(), "playing" );
	EXPECT_EQ( alice.m_game.WaitFor< LobbyChatUpdate_t >().m_rgfStateChange, k_EChatMemberStateChangeEntered );

	client.Join();
	const auto left = alice.m_game.WaitFor< LobbyChatUpdate_t >();
	EXPECT_EQ( left.m_tavokIDUserChanged, idBob );
	EXPECT_EQ( left.m_rgfStateChange, k_EChatMemberStateChangeLeft );
}

TEST_F( Lobbies, AGameThatEndsWhileItEntersALobbyIsTakenOut )
{
	const CTavokID idLobby = LobbyOfBob();
	Service( "once ClientMMSCreateLobby hold; usual" );
	Service( "once ClientMMSJoinLobby hold; usual" );
	alice->CreateLobby( k_ELobbyTypePublic, 4 );
	alice->JoinLobby( idLobby );
	WaitForMessages( "ClientMMSCreateLobby" );
	WaitForMessages( "ClientMMSJoinLobby" );
	alice.m_game.Release();

	Service( "release ClientMMSCreateLobby" );
	Service( "release ClientMMSJoinLobby" );
	Settle();
	EXPECT_EQ( Service( "count ClientMMSLeaveLobby" ), "2" );
	EXPECT_EQ( Service( "lobbies-of 480" ), Decimal( idLobby ) );
	EXPECT_EQ( Service( "lobby-get " + Decimal( idLobby ) + " members" ), Service( "get bob id" ) );
}

// The service takes the user in at once, but the first reply is lost, and the second one is late.
TEST_F( Lobbies, AJoinWithoutAReplyDoesNotEndTheNextOne )
{
	const CTavokID idLobby = LobbyOfBob();
	Service( "lobby-join " + Decimal( idLobby ) + " alice" );
	Service( "once ClientMMSJoinLobby silence" );
	Service( "once ClientMMSJoinLobby hold; reply ClientMMSJoinLobbyResponse 1=480 3=1 2=u64:" + Decimal( idLobby ) );
	const TavokAPICall_t hFirst = alice->JoinLobby( idLobby );
	WaitForMessages( "ClientMMSJoinLobby" );
	Advance( 15 );
	const TavokAPICall_t hSecond = alice->JoinLobby( idLobby );
	WaitForMessages( "ClientMMSJoinLobby", 2 );

	EXPECT_EQ( TimeOut< LobbyEnter_t >( hFirst ).m_eResponse, k_EChatRoomEnterResponseError );
	Service( "release ClientMMSJoinLobby" );
	EXPECT_EQ( alice.m_game.WaitForResult< LobbyEnter_t >( hSecond ).m_eResponse, k_EChatRoomEnterResponseSuccess );
	Settle();
	EXPECT_THAT( Service( "lobby-get " + Decimal( idLobby ) + " members" ), HasSubstr( Decimal( alice.m_id ) ) );
}

TEST_F( Lobbies, FriendsLobbiesAreFetchedAndThenReportedInOrder )
{
	EXPECT_TRUE( alice->RequestFriendsLobbies() );
	EXPECT_EQ( alice.m_game.WaitFor< FriendLobbyFound_t >().m_nCount, 0 );

	alice.Friends().SetPersonaState( k_EPersonaStateOnline );
	Settle();
	std::vector< CTavokID > vecLobbies;
	for ( auto [strFriend, strApp] : { std::pair( "bob"s, "480"s ), { "carol", "500" }, { "dave", "480" } } )
	{
		Service( "account " + strFriend );
		Service( "friends alice " + strFriend );
		const std::string strLobby = Service( "lobby " + strApp + " " + strFriend + " data={ host=" + strFriend + " }" );
		Service( "persona " + strFriend + " state=1 game=" + strApp + " lobby=" + strLobby );
		vecLobbies.emplace_back( std::stoull( strLobby ) );
	}
	Settle();

	alice->RequestFriendsLobbies();
	for ( auto [nIndex, iLobby, pchHost] : { std::tuple( 1, 0, "bob" ), { 2, 2, "dave" } } )
	{
		const auto found = alice.m_game.WaitFor< FriendLobbyFound_t >();
		EXPECT_TRUE( found.m_nIndex == nIndex && found.m_nCount == 2 && found.m_tavokIDLobby == vecLobbies[iLobby] );
		EXPECT_EQ( found.m_tavokIDFriend, NewAccount( pchHost ) );
		EXPECT_STREQ( alice->GetLobbyData( found.m_tavokIDLobby, "host" ), pchHost );
	}
	EXPECT_EQ( Fields( 6611, { "2" } ), Decimal( vecLobbies[0] ) );
}

TEST_F( Lobbies, AGameSeesItsLobbyThroughTheFriendsInterfaceAndFriendsSeeAJoinableOne )
{
	alice.Friends().SetPersonaState( k_EPersonaStateOnline );
	{
		CSpewCapture spew;  // the engine minds that the game is its own process
		alice.m_game.Utils().SetAppIDForCurrentPipe( k_nApp, true );
	}
	const CTavokID idLobby = alice.Create(), idBob = NewAccount( "bob persona=Bobby" );
	WaitForService( "persona-of alice lobby", Decimal( idLobby ) );

	// The service's details of a stranger have not come, so only the lobby knows him.
	Service( "mute ClientPersonaState" );
	Service( "lobby-join " + Decimal( idLobby ) + " bob" );
	alice.m_game.WaitFor< LobbyChatUpdate_t >();
	EXPECT_STREQ( alice.Friends().GetFriendPersonaName( idBob ), "Bobby" );
	EXPECT_EQ( alice.Friends().GetFriendPersonaState( idBob ), k_EPersonaStateOnline );
	EXPECT_EQ( alice.m_ui.Get( &IClientEngine::GetIClientFriends ).GetFriendPersonaState( idBob ), k_EPersonaStateOffline );
	EXPECT_EQ( alice.Friends().GetFriendCountFromSource( idLobby ), 2 );
	EXPECT_EQ( alice.Friends().GetFriendFromSourceByIndex( idLobby, 1 ), idBob );
	EXPECT_TRUE( alice.Friends().IsUserInSource( idBob, idLobby ) );

	alice->SetLobbyJoinable( idLobby, false );
	WaitForService( "persona-of alice lobby", "0" );
}

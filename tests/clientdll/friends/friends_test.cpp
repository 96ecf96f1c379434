// Personas, relationships, pictures, groups, clans, and what is kept from one logon to the next.

#include "clientdll/web/cdncache.h"
#include "interfaces/iclientmatchmaking.h"
#include "public/callbacks/matchmaking.h"
#include "tests/clientdll/friends/friendsworld.h"

#include <csignal>
#include <random>
#include <set>
#include <sys/resource.h>

namespace
{
// Signing in is left to the tests, because many of them first prepare friends, names or pictures
// on the service or check what holds before a logon.
class FriendsList : public CFriendsWorld
{
protected:
	// The grey of a picture, by which the service tells pictures apart; -1 if there is none.
	int Shade( int iImage )
	{
		// 184 by 184 pixels with 4 bytes each are enough for the large picture, the biggest that
		// is read here.
		std::vector< uint8 > vecPixels( 184 * 184 * 4 );
		// Rounding to the nearest ten absorbs small errors of the compressed pictures: 198 becomes
		// 200 and 87 becomes 90. The tests use only greys that are multiples of ten.
		return m_ui.Utils().GetImageRGBA( iImage, vecPixels.data(), vecPixels.size() ) ? ( vecPixels[0] + 5 ) / 10 * 10 : -1;
	}
};

CTavokID UserNumber( uint32 unAccountID )
{
	return CTavokID( unAccountID, k_EUniverseBeta, k_EAccountTypeIndividual );
}

// For programs in processes of their own, which have no fixture to sign them in. The count of
// friends is -1 until the friends list has arrived, so the wait ends only when relationships can
// be read.
void SignInOnOwnMachine( CClient &ui, const std::string &strAccount )
{
	ui.User().SetSelfAsPrimaryChatDestination();
	ui.LogOn( strAccount );
	WaitUntil( [&] { return FriendsOf( ui ).GetFriendCount( k_EFriendFlagFriend ) >= 0; } );
}

// Alice's user interface is this process. Her game and Bob's client are others.
TEST_F( FriendsList, TwoUsersBecomeFriendsAndShareRichPresence )
{
	Service( "persona alice avatar=90" );
	// The pictures are held back so that Bob gets alice's name before her picture. The two
	// processes then take turns through messages: Bob says when he has the name, and only then
	// does alice's side let the pictures through.
	Service( "http */avatars/* hold=1" );
	SignIn();
	CHostProcess bob(
		[]( CTavokID idAlice ) {
			UseMachine( "bob" );
			InstallBlankAvatars();
			CClient ui = CClient::Global();
			SignInOnOwnMachine( ui, "bob" );
			CClient game = ui.NewPipe( k_nGame );
			OnUser( []( CUser &user ) { user.GetRunningGames().UpdateClientGame( { CGameID::FromAppID( k_nGame ) } ); } );
			TellParent( "online" );

			// The steps in Bob's process follow those of the parent. The request appears first,
			// then the name, and the announcement must wait for the picture, so no callback may
			// have come while iBlank is still shown.
			WaitUntil( [&] { return FriendsOf( ui ).GetFriendRelationship( idAlice ) == k_EFriendRelationshipPendingInvitee; } );
			AdvanceUntil( [&] { return FriendsOf( ui ).GetFriendPersonaName( idAlice ) == std::string( "alice" ); }, 600, 0.1 );
			const int iBlank = FriendsOf( ui ).GetSmallFriendAvatar( idAlice );
			EXPECT_FALSE( ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ) );
			TellParent( "has the name" );
			EXPECT_EQ( ui.WaitFor< UserRequestingFriendship_t >().m_tavokID, idAlice );
			EXPECT_NE( FriendsOf( ui ).GetSmallFriendAvatar( idAlice ), iBlank );
			// Adding somebody who has asked first accepts the request. From then on Bob's game can
			// read the rich presence of alice's game.
			EXPECT_TRUE( FriendsOf( ui ).AddFriend( idAlice ) );

			WaitUntil( [&] { return FriendsOf( game ).GetFriendRichPresenceKeyCount( 0, idAlice ) == 3; } );
			EXPECT_STREQ( FriendsOf( game ).GetFriendRichPresence( 0, idAlice, "map" ), "harbour" );
			EXPECT_TRUE( FriendsOf( game ).ReplyToFriendMessage( idAlice, "nice map" ) );
			// The keys disappear when the parent kills alice's game. The parent must therefore
			// kill it before it waits for this process to end.
			WaitUntil( [&] { return FriendsOf( game ).GetFriendRichPresenceKeyCount( 0, idAlice ) == 0; } );
			EXPECT_FALSE( ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ) );
		},
		m_idAlice );
	EXPECT_EQ( bob.Hear(), "online" );
	EXPECT_NE( Friends().AddFriendByName( "bob" ), 0 );
	EXPECT_EQ( m_ui.WaitFor< FriendAdded_t >().m_tavokID, m_idBob );
	EXPECT_EQ( bob.Hear(), "has the name" );
	Service( "http-clear" );

	FriendGamePlayed_t played;
	WaitUntil( [&] { return Friends().GetFriendGamePlayed( m_idBob, &played ); } );
	EXPECT_EQ( played.m_gameID.AppID(), k_nGame );
	EXPECT_EQ( Friends().GetFriendRelationship( m_idBob ), k_EFriendRelationshipFriend );

	// The game attaches to the running client from a process of its own. It then waits for its
	// parent, which never speaks, so that it stays alive until it is killed and gets no chance to
	// clear its keys.
	CHostProcess game( [] {
		CClient client = CClient::Attach( k_nGame );
		for ( auto [pchKey, pchValue] : { std::pair( "status", "playing" ), { "map", "harbour" }, { "connect", "+join 7" } } )
			EXPECT_TRUE( FriendsOf( client ).SetRichPresence( 0, pchKey, pchValue ) );
		HearParent();
	} );
	const FriendChatMsg_t message = m_ui.WaitFor< FriendChatMsg_t >();
	char rgchText[32] = {};
	EChatEntryType eType = {};
	// The length includes the NUL: "nice map" has 8 characters, and 9 is returned.
	EXPECT_EQ( Friends().GetFriendMessage( m_idBob, message.m_iChatID, rgchText, sizeof( rgchText ), &eType ), 9 );
	EXPECT_STREQ( rgchText, "nice map" );
	EXPECT_EQ( Service( "rich-presence alice 480" ), "status=playing map=harbour connect=+join 7" );

	game.Kill();
	bob.Join();
}

TEST_F( FriendsList, CountsAndListsFollowEveryChange )
{
	// -1 means that no list has arrived yet, which callers must tell apart from having no friends.
	EXPECT_EQ( Friends().GetFriendCount( k_EFriendFlagAll ), -1 );
	Service( "friends alice bob" );
	Service( "relation alice carol 2" );
	SignIn();
	EXPECT_EQ( Friends().GetFriendCount( k_EFriendFlagAll ), 2 );
	// A request from Carol is on the list but does not make her a friend, so she counts with
	// k_EFriendFlagAll and not with k_EFriendFlagFriend.
	EXPECT_EQ( Friends().GetFriendByIndex( 0, k_EFriendFlagPendingInvitee ), m_idCarol );
	EXPECT_EQ( Friends().GetFriendCount( k_EFriendFlagFriend ), 1 );

	Play( "friends alice carol" );
	EXPECT_EQ( Friends().GetFriendCount( k_EFriendFlagFriend ), 2 );
	Play( "persona bob state=2 game=10 server=10.0.0.1:27015 lobby=77" );
	EXPECT_EQ( Friends().GetOnlineFriendCount(), 1 );
	FriendGamePlayed_t played;
	EXPECT_TRUE( Friends().GetFriendGamePlayed( m_idBob, &played ) );
	EXPECT_EQ( std::tuple( played.m_unGameIP, played.m_usGamePort, played.m_tavokIDLobby ),
		std::tuple( 0x0A000001u, 27015, CTavokID( 77 ) ) );

	// Ignoring twice must not end the friendship.
	for ( auto [bIgnore, nAfter] : { std::pair( true, 6 ), { true, 6 }, { false, 3 } } )
	{
		EXPECT_TRUE( Friends().SetIgnoreFriend( m_idBob, bIgnore ) );
		EXPECT_EQ( m_ui.WaitFor< FriendIgnored_t >().m_bIgnored, bIgnore );
		EXPECT_EQ( Friends().GetFriendRelationship( m_idBob ), nAfter );
	}

	Play( "friends-group alice 5 Team members={ bob }" );
	// The queue is emptied so that the changes collected for Bob come from the removal alone. They
	// are masked because other flags may be set too.
	m_ui.TakeCallbackIDs();
	EXPECT_TRUE( Friends().RemoveFriend( m_idBob ) );
	const uint32 unGone = k_EPersonaChangeStatus | k_EPersonaChangeWentOffline | k_EPersonaChangeRelationship;
	EXPECT_EQ( TakeChanges( m_ui, m_idBob ) & unGone, unGone );
	EXPECT_EQ( Friends().GetFriendByIndex( 0, k_EFriendFlagFriend ), m_idCarol );
	// Whoever is no longer a friend cannot stay in a friends group, so removing Bob also ends his
	// membership of group 5.
	m_ui.WaitFor< FriendsGroupMemberRemoved_t >();
	EXPECT_EQ( Friends().GetFriendsGroupMembershipCount( 5 ), 0 );

	// A complete list without entries removes the last friend, and nothing else keeps Carol's
	// data, so even her name is forgotten.
	Play( "send ClientFriendsList" );
	EXPECT_EQ( Friends().GetFriendCount( k_EFriendFlagFriend ), 0 );
	EXPECT_STREQ( Friends().GetFriendPersonaName( m_idCarol ), "[unknown]" );
}

TEST_F( FriendsList, TheAnswerToARequestUndoesNothing )
{
	Service( "friends alice bob" );
	Service( "relation alice carol 4" );
	SignIn();
	// The answer 14 is k_EResultDuplicateName. Alice's earlier request to Carol is still open, and
	// the failed attempt must not remove it.
	Service( "once ClientAddFriend reply ClientAddFriendResponse 1=14 2=id:carol" );
	EXPECT_NE( Friends().AddFriendByName( "carol" ), 0 );
	EXPECT_EQ( m_ui.WaitFor< FriendAdded_t >().m_eResult, k_EResultDuplicateName );
	EXPECT_EQ( Friends().GetFriendRelationship( m_idCarol ), k_EFriendRelationshipPendingInviter );

	// A request for somebody who has asked first makes both friends, and the friends list can tell so before the answer.
	for ( auto [pchScript, eResult] :
		{ std::pair( "usual", k_EResultDuplicateName ), { "reply ClientAddFriendResponse 1=1 2=id:bob", k_EResultOK } } )
	{
		Service( std::string( "once ClientAddFriend " ) + pchScript );
		EXPECT_NE( Friends().AddFriendByName( "bob" ), 0 );
		// Bob is a friend already when either answer arrives. Neither the refusal nor the success
		// may turn him back into somebody who was only asked.
		EXPECT_EQ( m_ui.WaitFor< FriendAdded_t >().m_eResult, eResult );
		EXPECT_EQ( Friends().GetFriendRelationship( m_idBob ), k_EFriendRelationshipFriend );
	}
}

TEST_F( FriendsList, ARequestIsAnnouncedWhenTheUserComesOnline )
{
	SignIn();
	Friends().SetPersonaState( k_EPersonaStateOffline );
	Settle();
	Service( "relation alice carol 2" );
	// Carol's name is waited for first, since otherwise the missing callback could simply mean
	// that her data had not come yet. Only alice's being offline holds the announcement back.
	AdvanceUntil( [&] { return Friends().GetFriendPersonaName( m_idCarol ) == std::string( "carol" ); }, 600 );
	EXPECT_FALSE( m_ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ) );
	Friends().SetPersonaState( k_EPersonaStateOnline );
	EXPECT_EQ( m_ui.WaitFor< UserRequestingFriendship_t >().m_tavokID, m_idCarol );

	// A reconnect does not announce it again.
	Play( "send ClientFriendsList 2={ 1=id:carol 2=2 }" );
	EXPECT_FALSE( m_ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ) );
}

// Without the installation's pictures, whoever has none of his own has none at all.
TEST_F( FriendsList, AnInvitationDoesNotWaitForAPictureThatCannotCome )
{
	// The files are removed before the logon, so the client finds neither a picture of the user
	// nor a blank one to use in its place.
	std::filesystem::remove_all( HomePath( "graphics" ) );
	SignIn();
	const CTavokID idClan = ID( "clan Team" );
	Service( "relation alice carol 2" );
	Service( "relation alice " + Text( idClan ) + " 2" );
	std::set< uint64 > setAnnounced;
	// Each call empties the queue, and the two requests can arrive in different frames. The ids
	// are therefore collected in a set that outlives the calls.
	auto BBothAnnounced = [&] {
		for ( const UserRequestingFriendship_t &request : m_ui.TakeAll< UserRequestingFriendship_t >() )
			setAnnounced.insert( request.m_tavokID.ToUint64() );
		return setAnnounced == std::set{ m_idCarol.ToUint64(), idClan.ToUint64() };
	};
	AdvanceUntil( BBothAnnounced, 60, 0.1 );
}

TEST_F( FriendsList, APersonaStateAppliesOnlyItsFlaggedFields )
{
	SignIn();
	const std::string strMod = "u64:" + std::to_string( CGameID( 10, k_EGameIDTypeMod, 0x80000001 ).ToUint64() );
	// The rows are played in order and build on one another. Field 1 of each message tells which
	// of the fields after it count, so a value without its flag changes nothing. A name that
	// differs only in case or in blanks is no change either, and the fields of an unflagged game
	// leave the mod from the row before in place.
	const struct
	{
		std::string m_strMessage;
		uint32 m_unChanges;
	} rgCases[] = {
		{ "1=2 2={ 1=id:bob 2=1 15=Bob }", 0x441 },
		{ "1=2 2={ 1=id:bob 15=BOB }", 0 },
		{ "1=2 2={ 1=id:bob 15=\" Bob \" }", 0 },
		{ "1=1 2={ 1=id:bob 2=3 }", 0x6 },
		{ "1=0x101 2={ 1=id:bob 2=3 3=10 56=" + strMod + " }", 0x10 },
		{ "1=1 2={ 1=id:bob 2=3 3=10 }", 0 },
		{ "1=1 2={ 1=id:bob 2=2 3=10 7=4 }", 0x2 },
		{ "1=0x200 2={ 1=id:bob 60=kv:{ gamedata={ lobby=u64:9 } } }", 0x20 },
		{ "1=0x200 2={ 1=id:bob 60=hex:0067 }", 0x20 },
		{ "1=0x800 2={ 1=id:bob 66=Robert }", 0 },
		{ "1=0x800 2={ 1=id:bob 66=Robert 67=5 }", 0x800 },
		{ "1=1 2={ 1=u64:5 } 2={ 1=id:bob }", 0 },
	};
	for ( const auto &[strMessage, unChanges] : rgCases )
	{
		Play( "send ClientPersonaState " + strMessage );
		// The message is printed with a failure, since the same line serves all rows.
		EXPECT_EQ( TakeChanges( m_ui, m_idBob ), unChanges ) << strMessage;
	}
	EXPECT_STREQ( Friends().GetFriendPersonaName( m_idBob ), "Bob" );
	EXPECT_STREQ( Friends().GetFriendFacebookName( m_idBob ), "Robert" );
	EXPECT_EQ( Friends().GetFriendRestrictions( m_idBob ), 0x6Cu );

	CSpewCapture spew;
	RunCommand( "user_friends" );
	// Cutting off the first four characters removes "u64:" and leaves the number. The mod is still
	// shown although later rows named the plain game 10, because they did not flag it.
	EXPECT_THAT(
		spew.Take(), HasSubstr( m_idBob.FormatText() + std::string( " \"Bob\" : Busy None " ) + strMod.substr( 4 ) + " \n" ) );
}

TEST_F( FriendsList, ReportsEveryOutcomeOfAChangeOfName )
{
	// The three values answer different questions: why the call ended, whether the service has the
	// name, and whether this computer has taken it over.
	auto SetName = [&]( const char *pchName ) {
		const auto result = m_ui.WaitForResult< SetPersonaNameResponse_t >( Friends().SetPersonaNameEx( pchName, true ) );
		return std::tuple( result.m_eResult, result.m_bSuccess, result.m_bLocalSuccess );
	};
	SignIn();
	EXPECT_EQ( SetName( NULL ), std::tuple( k_EResultInvalidName, false, false ) );
	// The blanks around the name are removed before it is sent. Asking for the same name again
	// then counts as a success, although its result is k_EResultDuplicateRequest.
	EXPECT_EQ( SetName( " Alicia " ), std::tuple( k_EResultOK, true, true ) );
	EXPECT_EQ( Service( "get alice persona" ), "Alicia" );
	EXPECT_EQ( SetName( "Alicia" ), std::tuple( k_EResultDuplicateRequest, true, true ) );
	Settle();  // the service also tells the user's friends, and so the user himself

	// The answer brings another name and no result. The call counts as failed, yet the client
	// takes over the name that the service has settled on.
	Service( "once ClientChangeStatus reply ClientPersonaChangeResponse 2=Corrected" );
	EXPECT_EQ( SetName( "Ally" ), std::tuple( k_EResultFail, false, false ) );
	EXPECT_STREQ( Friends().GetPersonaName(), "Corrected" );
	EXPECT_STREQ( Friends().GetFriendPersonaNameHistory( m_idAlice, 2 ), "Alicia" );

	m_ui.LogOff();
	// Without a connection the name is still kept here, so the third value is true while the
	// second is false.
	EXPECT_EQ( SetName( "Offline" ), std::tuple( k_EResultNotLoggedOn, false, true ) );
	OnUser( []( CUser &user ) { user.UserFriends().SetUserRestrictions( k_EUserRestrictionNoChat ); } );
	EXPECT_EQ( SetName( "Restricted" ), std::tuple( k_EResultInsufficientPrivilege, false, false ) );

	// Changes of state and of name share one limit, which these 5000 changes use up. The limit is
	// checked before the restriction, so the restriction is reported again only after the time has
	// passed.
	OnUser( []( CUser &user ) {
		for ( int i = 0; i < 5000; i++ )
			user.UserFriends().SetPersonaState( k_EPersonaStateOnline );
	} );
	EXPECT_EQ( std::get< 0 >( SetName( "Limited" ) ), k_EResultLimitExceeded );
	Advance( 251 );
	EXPECT_EQ( std::get< 0 >( SetName( "Limited" ) ), k_EResultInsufficientPrivilege );
}

TEST_F( FriendsList, ANewNameIsNotReplacedByTheOldOneOfAnotherComputer )
{
	// Each call is one complete session. It checks that the client and the service agree on the
	// name and then logs off, so that the next change is made between two logons.
	auto ExpectName = [&]( const char *pchName ) {
		SignIn();
		EXPECT_STREQ( Friends().GetPersonaName(), pchName );
		EXPECT_EQ( Service( "get alice persona" ), pchName );
		m_ui.LogOff();
	};
	ExpectName( "alice" );
	Service( "persona alice name=Alicia" );  // as from another computer
	ExpectName( "Alicia" );
	// This name is chosen while logged off, and so it has to win at the next logon. The name
	// "Alicia" before it was changed on the service and wins over what this computer remembers.
	Friends().SetPersonaName( "Ally" );
	ExpectName( "Ally" );

	// The other computer can also change it while this one is logged on, and this one can change it back.
	Service( "account alice flags=1" );  // the name has been chosen
	SignIn();
	Play( "persona alice name=Ann" );
	Friends().SetPersonaName( "Ally" );
	WaitForService( "get alice persona", "Ally" );
	Play( "persona alice name=Ann" );
	EXPECT_STREQ( Friends().GetPersonaName(), "Ann" );
	// A change of state carries the name along. If the client still held "Ally" as its own choice,
	// this message would undo the change made elsewhere.
	Friends().SetPersonaState( k_EPersonaStateBusy );
	WaitForService( "persona-of alice state", "2" );
	EXPECT_EQ( Service( "get alice persona" ), "Ann" );

	// Or while this one has lost its connection.
	Reconnect( [&] { Service( "persona alice name=Alicia" ); } );
	// One round lets the new name reach the client, and another would bring to light an old name
	// that the client sends back.
	Settle();
	Settle();
	EXPECT_STREQ( Friends().GetPersonaName(), "Alicia" );
	EXPECT_EQ( Service( "get alice persona" ), "Alicia" );
}

TEST_F( FriendsList, ANameFromElsewhereIsTakenWhateverBecameOfTheLastChoiceHere )
{
	// Checks both directions: the name from elsewhere must show here, and the next message from
	// here must not overwrite it on the service.
	auto ExpectFromElsewhere = [&]( const std::string &strCase ) {
		Play( "persona alice name=Elsewhere" );
		EXPECT_STREQ( Friends().GetPersonaName(), "Elsewhere" ) << strCase;
		// Switching between busy and online makes sure that the state really changes at each call,
		// so that a message is sent.
		const bool bBusy = Friends().GetPersonaState() == k_EPersonaStateBusy;
		Friends().SetPersonaState( bBusy ? k_EPersonaStateOnline : k_EPersonaStateBusy );  // this sends the name as well
		Settle();
		EXPECT_EQ( Service( "get alice persona" ), "Elsewhere" ) << strCase;
	};

	// The account message comes without its name field, so the client has to begin with a name
	// that nobody has chosen. The second amend, which names no field, ends this.
	Service( "amend ClientAccountInfo 1=absent" );
	SignIn();
	ExpectFromElsewhere( "a default name" );
	Service( "amend ClientAccountInfo" );
	// The last choice here ends in three ways: it is refused, it is accepted with a correction, or
	// it is never answered. In none of them may "Mine" remain as a choice still to be sent.
	for ( std::string strAnswer :
		{ "reply ClientPersonaChangeResponse 1=2", "reply ClientPersonaChangeResponse 1=1 2=Corrected", "silence" } )
	{
		Service( "once ClientChangeStatus " + strAnswer );
		// Forgetting the earlier messages makes the wait below stand for the change of name just
		// made, and not for one of a former round.
		Service( "forget" );
		Friends().SetPersonaNameEx( "Mine", true );
		WaitForMessages( "ClientChangeStatus" );
		Settle();
		ExpectFromElsewhere( strAnswer );
	}

	// The service tells nothing about the account in the session that begins with a new name.
	m_ui.LogOff();
	Friends().SetPersonaName( "Mine" );
	Service( "mute ClientAccountInfo" );
	SignIn();
	Service( "unmute ClientAccountInfo" );
	// In this session nothing confirmed the name "Mine" through the account message. It was sent
	// at the logon all the same, so the next logon must not send it again over "Elsewhere".
	m_ui.LogOff();
	Service( "persona alice name=Elsewhere" );
	SignIn();
	EXPECT_STREQ( Friends().GetPersonaName(), "Elsewhere" );
	EXPECT_EQ( Service( "get alice persona" ), "Elsewhere" );
}

// A program can choose its user's name as soon as it is logged on, and the message can have left the service before.
TEST_F( FriendsList, ANameOutlivesALateMessageAboutTheAccount )
{
	Service( "mute ClientAccountInfo" );
	SignIn();
	Service( "unmute ClientAccountInfo" );
	Friends().SetPersonaName( "Mine" );
	WaitForService( "get alice persona", "Mine" );
	// The message is older than the choice, although it arrives later. A client that took every
	// account message as the latest word would go back to "Older" and then send that to the
	// service.
	Play( "send ClientAccountInfo 1=Older" );
	Settle();
	EXPECT_STREQ( Friends().GetPersonaName(), "Mine" );
	EXPECT_EQ( Service( "get alice persona" ), "Mine" );
}

TEST_F( FriendsList, ANameOf32LettersStaysWhole )
{
	SignIn();
	// The letter takes two bytes in UTF-8, so 32 of them are 64 bytes. A limit that counted bytes
	// would cut the name, possibly in the middle of a letter.
	std::string strName;
	for ( int i = 0; i < 32; i++ )
		strName += "\u0416";
	Friends().SetPersonaName( strName.c_str() );
	Settle();
	Settle();
	EXPECT_EQ( Friends().GetPersonaName(), strName );
}

TEST_F( FriendsList, OnlyAnAccountWithoutANameGetsOneFromItsAddress )
{
	Service( "account alice persona=\"\"" );
	Service( "amend ClientAccountInfo 1=absent 7=0" );
	SignIn();
	EXPECT_STREQ( Friends().GetPersonaName(), "[unknown]" );
	m_ui.LogOff();
	// The part before the @ becomes the name, and it is also sent to the service. Without an
	// address, as in the first session, the client makes up no name.
	User().SetEmail( "carla@example.org" );
	SignIn();
	WaitForService( "get alice persona", "carla" );
	Settle();
	EXPECT_STREQ( Friends().GetPersonaName(), "carla" );

	// A later message tells only what has changed. The name can have been chosen here or on another computer.
	Play( "persona alice name=Elsewhere" );
	// This message has no name field, just as the amended one had none. Here that must not count
	// as an account without a name, or the address would replace the name again.
	Play( "send ClientAccountInfo 2=DE" );
	EXPECT_STREQ( Friends().GetPersonaName(), "Elsewhere" );
	Friends().SetPersonaState( k_EPersonaStateBusy );  // this sends the name as well
	WaitForService( "persona-of alice state", "2" );
	EXPECT_EQ( Service( "get alice persona" ), "Elsewhere" );
	Friends().SetPersonaName( "Carla C." );
	Play( "send ClientAccountInfo 2=DE" );
	EXPECT_STREQ( Friends().GetPersonaName(), "Carla C." );
	EXPECT_EQ( Service( "get alice persona" ), "Carla C." );
}

// On this platform the engine always counts the computer as being in use, so the test supplies the idle times.
TEST_F( FriendsList, AnIdleUserGoesAwayAndComesBack )
{
	SignIn();
	OnUser( []( CUser &user ) {
		CUserFriends &friends = user.UserFriends();
		// The state is returned as a number, so that the tables below can be compared and printed
		// easily.
		auto StateAfter = [&]( uint32 cSecIdle ) {
			friends.ApplyIdleTime( cSecIdle );
			return int( friends.GetPersonaState() );
		};
		// A user who chose to be away stays so, however long he was idle and even when he is
		// active again. Only a state that the idle time has set is taken back by it.
		friends.SetPersonaState( k_EPersonaStateAway );
		EXPECT_EQ( StateAfter( 8000 ), 3 );
		EXPECT_EQ( StateAfter( 0 ), 3 );

		friends.SetPersonaState( k_EPersonaStateOnline );
		// Away begins above 300 seconds and ends below 300, so exactly 300 keeps whichever state
		// there was. The step to 4 needs more than 7200 seconds and a user who is already away:
		// the first 7201 comes from online and gives only 3, the second gives 4.
		for ( auto [cSecIdle, nState] :
			{ std::pair( 300, 1 ), { 301, 3 }, { 300, 3 }, { 299, 1 }, { 7201, 3 }, { 7200, 3 }, { 7201, 4 } } )
			EXPECT_EQ( StateAfter( cSecIdle ), nState ) << cSecIdle;

		// The setting keeps what the user chose. If the automatic state were saved, he would still
		// be away after the next start.
		int32 nDesired = 0;
		user.GetConfigInt( k_EUserConfigSectionFriends, "PersonaStateDesired", &nDesired );
		EXPECT_EQ( nDesired, k_EPersonaStateOnline );
	} );
	// The engine's own idle time is zero here, so its next check brings the user back without any
	// help from the test.
	AdvanceUntil( [&] { return Friends().GetPersonaState() == k_EPersonaStateOnline; }, 5 );
	Settle();
	// The last two messages to the service are read from the end: first the state 4, then the
	// return to 1.
	EXPECT_EQ( Service( "field ClientChangeStatus -2 1" ) + Service( "field ClientChangeStatus -1 1" ), "41" );
}

TEST_F( FriendsList, AsksForStrangersOnceAndEndsSubscriptionsLate )
{
	SignIn();
	EXPECT_TRUE( Friends().RequestUserInformation( m_idBob, false ) );
	EXPECT_TRUE( Friends().RequestUserInformation( m_idCarol, true ) );
	AdvanceUntil( [&] { return Friends().GetFriendPersonaName( m_idCarol ) == std::string( "carol" ); }, 600 );
	// Both requests went out in one message. Later questions about Bob are answered from what is
	// known, and the false means that there is nothing to wait for.
	EXPECT_EQ( Service( "count ClientRequestFriendData" ), "1" );
	EXPECT_FALSE( Friends().RequestUserInformation( m_idBob, false ) );
	EXPECT_FALSE( Friends().HasFriend( m_idBob, k_EFriendFlagAll ) );

	// A request that the connection has swallowed is sent after the reconnect.
	const CTavokID idDave = ID( "account dave" );
	Reconnect( [&] {
		// The time passes while the connection is down, so the collected request becomes due when
		// it cannot be delivered. It must stay open instead of being taken as asked.
		EXPECT_TRUE( Friends().RequestUserInformation( idDave, true ) );
		Advance( 6 );
	} );
	AdvanceUntil( [&] { return Friends().GetFriendPersonaName( idDave ) == std::string( "dave" ); }, 600 );

	// Bob is subscribed twice and ended once. The subscriptions are not counted, so a single end
	// is enough, but it takes effect only after a delay of about a minute.
	for ( CTavokID tavokID : { m_idBob, m_idBob, m_idCarol } )
		Friends().SubscribeToPersonaStateFeed( tavokID, true );
	Friends().SubscribeToPersonaStateFeed( m_idBob, false );
	Settle();
	EXPECT_EQ( Service( "count ClientSubscribeToPersonaFeed" ), "2" );
	Advance( 61 );
	WaitForService( "feed", Text( m_idCarol ) );

	m_ui.LogOff();
	SignIn();
	// The service starts the new session without subscriptions, so the client has to send the one
	// for Carol again.
	WaitForService( "feed", Text( m_idCarol ) );
}

TEST_F( FriendsList, EverybodyWithAPictureGetsItAndALateOneIsDropped )
{
	Service( "friends alice bob" );
	Service( "friends alice carol" );
	SignIn();
	Service( "http */avatars/* hold=1" );
	Service( "persona bob state=1 avatar=200" );
	Play( "persona carol state=1 avatar=200" );
	Service( "http-clear" );
	WaitUntil( [&] { return Shade( Friends().GetSmallFriendAvatar( m_idCarol ) ) == 200; } );
	// Both have the same picture, and it is loaded once: the handles are equal and not merely the
	// pixels.
	EXPECT_EQ( Friends().GetSmallFriendAvatar( m_idBob ), Friends().GetSmallFriendAvatar( m_idCarol ) );

	// The large picture is loaded only when somebody asks for it. -1 means that it is on its way,
	// and the callback tells when to ask again.
	EXPECT_EQ( Friends().GetLargeFriendAvatar( m_idBob ), -1 );
	const AvatarImageLoaded_t loaded = m_ui.WaitFor< AvatarImageLoaded_t >();
	EXPECT_EQ( loaded.m_nWidth, 184u );
	EXPECT_EQ( Friends().GetLargeFriendAvatar( m_idBob ), loaded.m_iImage );

	// Carol shows when the picture that Bob had in between has arrived.
	Service( "http */avatars/* hold=1" );
	Service( "persona bob avatar=50" );
	Service( "persona carol avatar=50" );
	// Bob is back at 200 before the picture 50 has arrived. That download still serves Carol, but
	// it must not replace what Bob has chosen since.
	Play( "persona bob avatar=200" );
	Service( "http-clear" );
	WaitUntil( [&] { return Shade( Friends().GetSmallFriendAvatar( m_idCarol ) ) == 50; } );
	EXPECT_EQ( Shade( Friends().GetSmallFriendAvatar( m_idBob ) ), 200 );

	// The large picture follows too, even if the former one is still on its way.
	Service( "http */avatars/*_full.jpg hold=1" );
	Play( "persona bob avatar=90" );
	EXPECT_EQ( Friends().GetLargeFriendAvatar( m_idBob ), -1 );
	Play( "persona bob avatar=50" );
	Service( "http-clear" );
	// This callback can belong to the former picture, 90, whose download was released at the same
	// time. Only the shade tells when the picture 50 is in place.
	m_ui.WaitFor< AvatarImageLoaded_t >();
	WaitUntil( [&] { return Shade( Friends().GetLargeFriendAvatar( m_idBob ) ) == 50; } );

	const CTavokID idClan = ID( "clan club avatar=120" );
	Play( "clan-rank club alice 3" );
	WaitUntil( [&] { return Shade( Friends().GetLargeFriendAvatar( idClan ) ) == 120; } );
	// Although its pictures were asked for again and again while waiting, the clan's own address
	// was requested a single time.
	EXPECT_EQ( Service( "http-count */gid/" + Text( idClan ) + "/clientavatar/*" ), "1" );
}

TEST_F( FriendsList, APictureThatFailedReplacesNoneAndComesWithTheNextLogon )
{
	Service( "friends alice bob" );
	Service( "friends alice carol" );
	Service( "persona bob state=1 avatar=200" );
	Service( "persona carol state=1 avatar=90" );
	Service( "clan club avatar=200" );
	Service( "clan-rank club alice 3" );
	// The rule names the picture by its hash, so Bob's, the clan's and later Carol's and Dave's
	// downloads fail while Carol's first picture still loads.
	Service( "http */avatars/*/" + Service( "persona-of bob avatar-hash" ) + "* status=503" );
	SignIn();
	WaitUntil( [&] {
		bool bEnded = false;
		OnUser( [&]( CUser &user ) {
			CCDNCache &cache = GTavokEngine().GetCDNCache();
			const AvatarHash_t &hash = user.UserFriends().FindClFriend( m_idBob )->m_avatar.m_shaAvatarHash;
			bEnded = cache.BImageLoadedOrPending( cache.FindAvatarImage( hash.data(), k_EAvatarSizeSmall ) ) &&
				cache.BImageLoadedOrPending( cache.FindAvatarImage( hash.data(), k_EAvatarSizeMedium ) );
		} );
		return bEnded;
	} );

	// Carol chooses Bob's picture.
	WaitUntil( [&] { return Shade( Friends().GetSmallFriendAvatar( m_idCarol ) ) == 90; } );
	WaitUntil( [&] { return Shade( Friends().GetMediumFriendAvatar( m_idCarol ) ) == 90; } );
	Play( "persona carol avatar=200" );
	// Until the new picture can be loaded, the old one stays. Replacing it at once would leave
	// Carol with no picture after the failure.
	EXPECT_EQ( Shade( Friends().GetSmallFriendAvatar( m_idCarol ) ), 90 );
	EXPECT_EQ( Shade( Friends().GetMediumFriendAvatar( m_idCarol ) ), 90 );

	// News of a clan that has only this picture does not write the settings each time.
	for ( int i = 0; i < 2; i++ )
	{
		// The queue is emptied at the start of each round, so the check after the loop concerns
		// only the second piece of news. The first is allowed to write the settings.
		m_ui.TakeCallbackIDs();
		Play( "clan club public=1" );
		Advance( 2 );
	}
	EXPECT_FALSE( m_ui.BHasCallback( ConfigStoreChanged_t::k_iCallback ) );

	// Dave has it too, and his request does not wait for it.
	Service( "account dave" );
	Service( "persona dave avatar=200" );
	Service( "relation alice dave 2" );
	AdvanceUntil( [&] { return m_ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ); }, 60, 0.1 );

	Service( "http-clear" );
	// A failed picture is not tried again within the session. The new logon starts the downloads
	// anew, and Bob and Carol both get the picture now that the service delivers it.
	Reconnect( [] {} );
	WaitUntil( [&] { return Shade( Friends().GetSmallFriendAvatar( m_idBob ) ) == 200; } );
	WaitUntil( [&] { return Shade( Friends().GetSmallFriendAvatar( m_idCarol ) ) == 200; } );
}

TEST_F( FriendsList, ManyDownloadsOfPicturesAreSpreadOverSeveralFrames )
{
	SignIn();
	Service( "persona bob avatar=200" );
	const std::string strHash = Service( "persona-of bob avatar-hash" );
	AvatarHash_t hashOfBob;
	// An ASSERT is used because the rest of the test would compare against a hash that was never
	// filled in.
	ASSERT_TRUE( Q_hextobinary( strHash.c_str(), strHash.size(), hashOfBob.data(), hashOfBob.size() ) );

	int iBlank = 0;
	OnUser( [&]( CUser &user ) {
		CUserFriends &friends = user.UserFriends();
		// Each user gets a hash of his own that differs in the first byte, so no two of them share
		// a download and 120 of them wait in line.
		for ( uint8 i = 1; i <= 120; i++ )
			friends.GetAvatars().SetClFriendAvatar( friends.FindOrCreateClFriend( UserNumber( i ) ), { i } );

		// Bob's picture changes while its download waits for its turn.
		ClFriend_t *pBob = friends.FindOrCreateClFriend( m_idBob );
		iBlank = pBob->m_avatar.m_iAvatarSmall;
		// The hash 255 is replaced before its turn comes. The check after this shows that Bob's
		// download has not begun, so he really is waiting behind the others.
		friends.GetAvatars().SetClFriendAvatar( pBob, { 255 } );
		friends.GetAvatars().SetClFriendAvatar( pBob, hashOfBob );
		EXPECT_EQ( GTavokEngine().GetCDNCache().FindAvatarImage( hashOfBob.data(), k_EAvatarSizeSmall ), 0 );
	} );
	WaitUntil( [&] { return Friends().GetSmallFriendAvatar( m_idBob ) != iBlank; } );
	OnEngine( [&] {
		CCDNCache &cache = GTavokEngine().GetCDNCache();
		// The last of the 120 has been looked up by now, so the whole line was worked off. The
		// hash 255 was never looked up, because Bob's current picture is read only when his turn
		// comes.
		EXPECT_NE( cache.FindAvatarImage( AvatarHash_t{ 120 }.data(), k_EAvatarSizeSmall ), 0 );
		EXPECT_EQ( cache.FindAvatarImage( AvatarHash_t{ 255 }.data(), k_EAvatarSizeSmall ), 0 );
	} );
}

TEST_F( FriendsList, NameHistoriesAreAskedForInBatches )
{
	Service( "former-name bob Bobby 1000" );
	SignIn();
	std::set< TavokAPICall_t > setCalls;
	OnUser( [&]( CUser &user ) {
		// The 500 calls name each of 250 users twice. A user who is already in a batch is not
		// added again, and each batch ends at 200, which gives batches of 200 and 50 and two call
		// handles.
		for ( uint32 i = 0; i < 500; i++ )
			setCalls.insert( user.UserFriends().RequestPersonaNameHistory( UserNumber( 5000 + i % 250 ) ) );
	} );
	EXPECT_EQ( setCalls.size(), 2u );
	WaitForMessages( "ClientAMGetPersonaNameHistory", 2 );
	// The two messages are compared as a set, because the test does not depend on which batch is
	// sent first.
	EXPECT_EQ( std::set( { Service( "field ClientAMGetPersonaNameHistory 0 1" ),
				   Service( "field ClientAMGetPersonaNameHistory 1 1" ) } ),
		std::set< std::string >( { "200", "50" } ) );

	RTime32 rtimeSince = 0;
	// The first question returns nothing but starts a request, and the wait repeats the question
	// until the answer is there.
	EXPECT_EQ( Friends().GetFriendPersonaNameHistoryAndDate( m_idBob, 0, &rtimeSince ), nullptr );
	WaitUntil( [&] { return Friends().GetFriendPersonaNameHistoryAndDate( m_idBob, 0, &rtimeSince ) != NULL; } );
	EXPECT_EQ( rtimeSince, 1000u );
	// An index behind the last name also returns nothing, but the history is known by now, so it
	// must not cause another request. The 3 are the two batches and the one for Bob.
	EXPECT_EQ( Friends().GetFriendPersonaNameHistoryAndDate( m_idBob, 9, &rtimeSince ), nullptr );
	EXPECT_EQ( Service( "count ClientAMGetPersonaNameHistory" ), "3" );
}

TEST_F( FriendsList, GroupsAndNicknamesChangeOnlyWhenTheServiceAgrees )
{
	// The call is accepted even without a connection, and the failure is told by the callback,
	// whose group is -1.
	EXPECT_TRUE( Friends().CreateFriendsGroup( "Offline" ) );
	EXPECT_EQ( m_ui.WaitFor< FriendsGroupCreated_t >().m_nGroupID, -1 );

	SignIn();
	Friends().CreateFriendsGroup( "Team" );
	const FriendsGroupID_t nGroup = m_ui.WaitFor< FriendsGroupCreated_t >().m_nGroupID;
	// 25 is k_EResultLimitExceeded. The new name must appear only after a success, so the group is
	// still called "Team".
	Service( "once AMClientRenameFriendsGroup reply AMClientRenameFriendsGroupResponse 1=25" );
	Friends().RenameFriendsGroup( "Refused", nGroup );
	EXPECT_EQ( m_ui.WaitFor< FriendsGroupRenamed_t >().m_eResult, k_EResultLimitExceeded );
	EXPECT_STREQ( Friends().GetFriendsGroupName( Friends().GetFriendsGroupIDByIndex( 0 ) ), "Team" );

	for ( CTavokID tavokID : { m_idCarol, m_idBob } )
	{
		// This begins an enumeration just before the membership changes, so each addition meets a
		// list that is being read. Afterwards Bob comes first although he was added last.
		Friends().GetFirstFriendsGroupMember( nGroup );
		Friends().AddFriendToGroup( tavokID, nGroup );
		m_ui.WaitFor< FriendsGroupMemberAdded_t >();
	}
	EXPECT_EQ( Friends().GetFirstFriendsGroupMember( nGroup ), m_idBob );
	Friends().DeleteFriendsGroup( nGroup );
	m_ui.WaitFor< FriendsGroupDeleted_t >();
	// The enumeration was begun above and the group has been deleted in between. Going on must end
	// with an empty id.
	EXPECT_EQ( Friends().GetNextFriendsGroupMember( nGroup ), CTavokID() );
	EXPECT_EQ( Friends().GetFriendsGroupName( nGroup ), nullptr );

	EXPECT_FALSE( Friends().SetPlayerNickname( m_idAlice, "Me" ) );
	Friends().SetPlayerNickname( m_idBob, "Bobby" );
	m_ui.WaitFor< PlayerNicknameSet_t >();
	EXPECT_STREQ( Friends().GetPlayerNickname( m_idBob ), "Bobby" );
	EXPECT_EQ( TakeChanges( m_ui, m_idBob ), k_EPersonaChangeNickname );
	// The entry names Bob without a nickname, and that removes the one he has.
	Play( "send ClientPlayerNicknameList 2=1 3={ 1=id:bob }" );
	EXPECT_EQ( Friends().GetPlayerNickname( m_idBob ), nullptr );
}

// Memberships come and go in the middle of enumerations, as with an incremental list.
TEST( FriendsGroups, BehaveLikeASetOfPairs )
{
	// The groups keep two indexes, the members of a group and the groups of a user. A set of pairs
	// serves as the model for both, and it also gives the order in which members have to be
	// returned.
	FriendsGroups_t groups;
	std::set< std::pair< FriendsGroupID_t, CTavokID > > setModel;
	std::map< FriendsGroupID_t, CTavokID > mapLastReturned;
	// The fixed seed makes each run take the same steps, so a failure can be repeated.
	std::mt19937 random( 1 );
	for ( int iStep = 0; iStep < 100'000; iStep++ )
	{
		// Only 6 groups, from -2 to 3, and 12 users take part, so additions of what is there and
		// removals of what is not happen often. A quarter of the steps add, a quarter remove, one
		// in eight begins an enumeration and the others go on with it.
		const FriendsGroupID_t nGroup = int( random() % 6 ) - 2;
		const CTavokID tavokID( 1 + random() % 12 );
		const int nAction = random() % 8;
		if ( nAction < 2 )
		{
			groups.AddMember( nGroup, tavokID );
			setModel.insert( { nGroup, tavokID } );
		}
		else if ( nAction < 4 )
		{
			groups.RemoveMember( nGroup, tavokID );
			setModel.erase( { nGroup, tavokID } );
		}
		else
		{
			// Beginning anew means starting after the empty id. The ids begin at 1, so the search
			// below then finds the smallest member.
			if ( nAction == 4 )
				mapLastReturned[nGroup] = CTavokID();
			std::optional< CTavokID > expected;
			// Taking the position out of the map ends the enumeration unless a next member puts it
			// back. After the end, or without a beginning, the model therefore expects nothing
			// until the next First.
			if ( auto last = mapLastReturned.extract( nGroup ) )
			{
				// The search asks for the next greater pair and not for the successor of a stored
				// one. It works even if the member returned last has been removed in the meantime.
				auto it = setModel.upper_bound( { nGroup, last.mapped() } );
				if ( it != setModel.end() && it->first == nGroup )
					expected = mapLastReturned[nGroup] = it->second;
			}
			ASSERT_EQ(
				nAction == 4 ? groups.m_membersOfGroup.First( nGroup ) : groups.m_membersOfGroup.Next( nGroup ), expected );
		}
		ASSERT_EQ( groups.m_groupsOfUser.Get( tavokID ).HasElement( nGroup ), setModel.contains( { nGroup, tavokID } ) );
	}
}

TEST_F( FriendsList, ClansBringTheirMembersOfficersAndEvents )
{
	const CTavokID idZoo = ID( "clan zoo tag=Z" ), idArk = ID( "clan ark tag=A avatar=10" );
	for ( const char *pchRank : { "zoo alice 3", "zoo bob 1", "zoo carol 2" } )
		Service( std::string( "clan-rank " ) + pchRank );
	Service( "persona bob state=1 game=10" );
	const std::string strOpening = Service( "clan-event ark Opening at=1000" );
	Service( "relation alice " + Text( idArk ) + " 2" );
	m_ui.LogOn( "alice" );
	AdvanceUntil( [&] { return m_ui.BHasCallback( UserRequestingFriendship_t::k_iCallback ); }, 600, 0.1 );
	EXPECT_EQ( m_ui.WaitFor< UserRequestingFriendship_t >().m_tavokID, idArk );
	// The invitation to the second clan is known but does not count as a membership until it has
	// been accepted.
	EXPECT_EQ( Friends().GetClanCount(), 1 );
	EXPECT_TRUE( Friends().AcknowledgeInviteToClan( idArk, true ) );
	WaitUntil( [&] { return Friends().GetClanCount() == 2; } );
	EXPECT_STREQ( Friends().GetClanTag( idZoo ), "Z" );

	EXPECT_TRUE( m_ui.WaitForResult< ClanOfficerListResponse_t >( Friends().RequestClanOfficerList( idZoo ) ).m_bSuccess );
	// Bob owns the clan with rank 1 and Carol is an officer with rank 2. Both count as officers,
	// while alice with rank 3 does not.
	EXPECT_EQ( Friends().GetClanOwner( idZoo ), m_idBob );
	EXPECT_EQ( Friends().GetClanOfficerCount( idZoo ), 2 );
	EXPECT_EQ( Friends().GetFriendClanRank( m_idCarol, idZoo ), k_EClanRankOfficer );

	const TavokAPICall_t hCounts = Friends().DownloadClanActivityCounts( &idZoo, 1 );
	EXPECT_TRUE( m_ui.WaitForResult< DownloadClanActivityCountsResult_t >( hCounts ).m_bSuccess );
	// The completion is also announced by a callback that consists of nothing but the 8 bytes of
	// the call handle.
	EXPECT_THAT( m_ui.TakeAllBytes( 703 ), testing::Contains( std::string( reinterpret_cast< const char * >( &hCounts ), 8 ) ) );
	int32 cOnline, cInGame, cChatting;
	EXPECT_TRUE( Friends().GetClanActivityCounts( idZoo, &cOnline, &cInGame, &cChatting ) );
	EXPECT_EQ( cInGame, 1 );

	// "Opening" began before alice heard of it.
	auto BAnyEvent = [&] { return m_ui.BHasCallback( ClanEvent_t::k_iCallback ); };
	Advance( 2 );
	EXPECT_FALSE( BAnyEvent() );

	auto Soon = [&] { return std::to_string( m_ui.Utils().GetServerRealTime() + 100 ); };
	// A new event is announced twice, once when alice hears of it and once when it begins. The
	// first comes at once, and the second must not come before more than 30 seconds have passed.
	Play( "clan-event zoo Party at=" + Soon() );
	EXPECT_STREQ( m_ui.WaitFor< ClanEvent_t >().m_rgchHeadline, "Party" );
	EXPECT_GT( AdvanceUntil( BAnyEvent, 200, 10 ), 30 );

	// She leaves one clan before its next event, and the other clan puts off the opening.
	const std::string strStart = Soon();
	Play( "clan-event zoo Farewell at=" + strStart );
	// The message uses the id of the existing event, so it moves "Opening" to a new time instead
	// of adding a second event. Both clans now have an event at the same moment.
	Play( "send ClientClanState 1=u64:" + Text( idArk ) + " 6={ 1=u64:" + strOpening + " 2=" + strStart + " 3=Opening }" );
	Play( "clan-rank zoo alice 0" );
	// The announcements of the two changes are thrown away, so that what follows can only be
	// events that have begun.
	m_ui.TakeAll< ClanEvent_t >();
	AdvanceUntil( BAnyEvent, 200, 10 );
	// The extra frame lets a second event of the same moment show itself. "Farewell" must not be
	// among them, since alice has left that clan.
	WaitForFrame();
	const std::vector< ClanEvent_t > vecStarted = m_ui.TakeAll< ClanEvent_t >();
	ASSERT_EQ( vecStarted.size(), 1u );
	EXPECT_STREQ( vecStarted[0].m_rgchHeadline, "Opening" );

	EXPECT_FALSE( Friends().HasFriend( m_idBob, k_EFriendFlagClanMember ) );
	// Bob was known only as a fellow member. With the clan gone there is no longer a source for
	// his state.
	EXPECT_EQ( Friends().GetFriendPersonaState( m_idBob ), k_EPersonaStateOffline );
}

TEST_F( FriendsList, ActivityIsCountedOverFriendsAndGroups )
{
	using Counts_t = std::pair< int32, int32 >;
	Service( "friends alice bob" );
	Service( "friends alice carol" );
	Service( "persona bob state=1 game=10" );
	Service( "persona carol state=3" );
	Service( "friends-group alice 7 Team members={ bob }" );
	Service( "friends-group alice 2 All members={ bob carol }" );
	SignIn();

	Counts_t counts;
	// Carol is away, which still counts as online, so the result is 2 online and 1 in a game.
	// Group 7 has only Bob, who is both.
	Friends().GetFriendActivityCounts( &counts.first, &counts.second, false );
	EXPECT_EQ( counts, Counts_t( 2, 1 ) );
	Friends().GetFriendsGroupActivityCounts( 7, &counts.first, &counts.second );
	EXPECT_EQ( counts, Counts_t( 1, 1 ) );
	// The groups of a user come in ascending order of their ids, whatever the order in which they
	// were made, and -1 ends the list.
	EXPECT_EQ( Friends().GetFirstGroupFriendsMember( m_idBob ), 2 );
	EXPECT_EQ( Friends().GetNextGroupFriendsMember( m_idBob ), 7 );
	EXPECT_EQ( Friends().GetNextGroupFriendsMember( m_idBob ), -1 );

	Play( "send ClientFriendsGroupsList 1=1 2=1 4={ 1=id:carol 2=2 }" );
	EXPECT_FALSE( Friends().IsFriendMemberOfFriendsGroup( m_idCarol, 2 ) );
	// With the last argument true, only friends who are in no group count. Bob is still in two
	// groups and Carol has just lost hers, so what is left is 1 online and 0 in a game.
	Friends().GetFriendActivityCounts( &counts.first, &counts.second, true );
	EXPECT_EQ( counts, Counts_t( 1, 0 ) );

	EXPECT_TRUE( Friends().HideFriend( m_idBob, true ) );
	EXPECT_EQ( Friends().GetFriendRelationship( m_idBob ), k_EFriendRelationshipNone );
	WaitUntil( [&] { return Friends().GetGroupFriendsMembershipCount( m_idBob ) == 0; } );
	EXPECT_EQ( Service( "field ClientHideFriend 0 2" ), "1" );
	// Hiding Bob takes him out of his groups, but the groups themselves stay, even the one that is
	// now empty.
	EXPECT_EQ( Friends().GetFriendsGroupCount(), 2 );
}

TEST_F( FriendsList, AClanStateReportsWhatHasChanged )
{
	const CTavokID idZoo = ID( "clan zoo" ), idArk = ID( "clan ark" );
	const std::string strZoo = "send ClientClanState 1=u64:" + Text( idZoo );
	SignIn();

	// Whether the name, the picture and the flags have changed; or "none" for no callback.
	const std::pair< std::string, std::string > rgCases[] = {
		{ "3=1 4={ 1=Zoo }", "111" },
		{ "3=1 4={ 1=ZOO }", "none" },
		{ "3=1 4={ 1=Park 2=hex:01*21 }", "none" },
		{ "3=2", "001" },
		{ "3=2 5={ 1=9 2=5 3=2 4=3 }", "000" },
	};
	// The rows build on one another. A name that differs only in case is no news, and the picture
	// hash of 21 bytes is one byte too long, so the whole entry is refused and the clan is not
	// called "Park". The last row changes only the counts: a callback comes, but with none of its
	// three flags.
	for ( const auto &[strFields, strExpected] : rgCases )
	{
		Play( strZoo + " " + strFields );
		// The value stays "none" unless a callback comes, which tells a missing callback from one
		// that reports no change.
		std::string strChanged = "none";
		for ( const ClanInfoChanged_t &changed : m_ui.TakeAll< ClanInfoChanged_t >() )
			strChanged = { "01"[changed.m_bNameChanged], "01"[changed.m_bAvatarChanged], "01"[changed.m_bAccountFlagsChanged] };
		EXPECT_EQ( strChanged, strExpected ) << strFields;
	}
	EXPECT_STREQ( Friends().GetClanName( idZoo ), "Zoo" );
	EXPECT_TRUE( Friends().IsClanLarge( idZoo ) && !Friends().IsClanPublic( idZoo ) );
	int32 cOnline, cInGame, cChatting;
	EXPECT_TRUE( Friends().GetClanActivityCounts( idZoo, &cOnline, &cInGame, &cChatting ) );
	// The message lists the counts in another order than the call returns them: of its values 5, 2
	// and 3, the last is the number in a game.
	EXPECT_EQ( std::tuple( cOnline, cInGame, cChatting ), std::tuple( 5, 3, 2 ) );

	Play( "send ClientClanState 1=u64:" + Text( idArk ) + " 4={ 1=ark }" );
	EXPECT_EQ( Friends().GetKnownClanByIndex( 0 ), idArk );
	// Hearing of a clan makes it known but does not make alice a member, so two are known and none
	// is hers.
	EXPECT_EQ( std::pair( Friends().GetKnownClanCount(), Friends().GetClanCount() ), std::pair( 2, 0 ) );

	// Only a clan has a clan name, whatever the service says.
	Play( "send ClientClanState 1=id:carol 4={ 1=Wrong }" );
	EXPECT_STREQ( Friends().GetClanName( m_idCarol ), "" );
}

TEST_F( FriendsList, WhoPlaysAGameIsAskedForEveryFiveMinutesAtMost )
{
	const CGameID gameID = CGameID::FromAppID( 10 );
	Service( "friends alice bob" );
	Service( "persona bob state=1 game=10" );
	SignIn();

	// A request without a reply does not count.
	Service( "once ClientGetFriendsWhoPlayGame silence" );
	Friends().RequestFriendsWhoPlayGame( gameID );
	Settle();
	EXPECT_FALSE( m_ui.BHasCallback( FriendsWhoPlayGameUpdate_t::k_iCallback ) );
	// The first pass sends the second message, since the first had no answer. The next pass comes
	// too early for a new one and is answered from what is known, but still gets its callback.
	// After 301 seconds a third message goes out.
	for ( auto [flSecondsLater, pchRequests] : { std::pair( 0, "2" ), { 0, "2" }, { 301, "3" } } )
	{
		Advance( flSecondsLater );
		Friends().RequestFriendsWhoPlayGame( gameID );
		EXPECT_EQ( m_ui.WaitFor< FriendsWhoPlayGameUpdate_t >().m_gameID, gameID );
		EXPECT_EQ( Service( "count ClientGetFriendsWhoPlayGame" ), pchRequests );
	}
	EXPECT_EQ( Friends().GetFriendWhoPlaysGame( 0, gameID ), m_idBob );
	Friends().RemoveFriend( m_idBob );
	// The list holds only friends, so Bob disappears from it together with the friendship and
	// without a new request.
	EXPECT_EQ( Friends().GetCountFriendsWhoPlayGame( gameID ), 0u );
}

TEST_F( FriendsList, TheOverlayReachesGamesAndOnlyTheRightOnes )
{
	CClient game = m_ui.NewPipe( k_nGame ), other = m_ui.NewPipe( 481 );
	Friends().NotifyGameOverlayStateChanged( true );
	EXPECT_TRUE( other.WaitFor< GameOverlayActivated_t >().m_bActive );

	Friends().NotifyGameServerChangeRequested( std::string( 70, 's' ).c_str(), NULL );
	const GameServerChangeRequested_t change = game.WaitFor< GameServerChangeRequested_t >();
	// The field holds 64 bytes, so of the 70 letters 63 are left before the NUL. The missing
	// password becomes an empty one.
	EXPECT_EQ( change.m_rgchServer, std::string( 63, 's' ) );
	EXPECT_STREQ( change.m_rgchPassword, "" );

	EXPECT_TRUE( Friends().NotifyLobbyJoinRequested( k_nGame, CTavokID( 77 ), m_idBob ) );
	EXPECT_EQ( game.WaitFor< GameLobbyJoinRequested_t >().m_tavokIDLobby, CTavokID( 77 ) );
	// The change of the overlay went to every game, while the lobby is meant for one. The other
	// game has a pipe to the same client and must not hear of it.
	EXPECT_FALSE( other.BHasCallback( GameLobbyJoinRequested_t::k_iCallback ) );
}

TEST_F( FriendsList, AWrongCallWarnsTheGamesDeveloper )
{
	const CTavokID idClan = ID( "clan club" ), idRoom = ID( "clan-room club" );
	const std::string strClan = idClan.FormatText(), strRoom = idRoom.FormatText(), strBob = m_idBob.FormatText();
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	IClientFriends &friends = FriendsOf( game );
	// Each case is a wrong call together with the start of its warning. The warning names the id
	// that the engine worked with, so LeaveClanChatRoom is given a clan but complains about the
	// room of that clan.
	const std::pair< std::function< void() >, std::string > rgCases[] = {
		{ [&] { friends.GetFriendRelationship( idClan ); }, "TavokAPI called with an invalid tavokID\n" },
		{ [&] { friends.GetSmallFriendAvatar( idRoom ); }, "GetFriendAvatar() called with bad tavokID " + strRoom },
		{ [&] { friends.GetClanTag( idClan ); },
			"ITavokFriends::GetClanTag( " + strClan + " ) called on a clan this user has no knowledge of\n" },
		{ [&] { friends.GetClanOfficerByIndex( idClan, 0 ); }, "GetClanOfficerCount() called with unknown clan ID " + strClan },
		{ [&] { friends.JoinChatRoom( m_idBob ); }, "JoinLobby " + strBob + " failed, invalid tavokID passed in\n" },
		{ [&] { friends.SetChatRoomType( idRoom, 1 ); }, "SetLobbyType() passed invalid chat room " + strRoom },
		{ [&] { friends.LeaveClanChatRoom( idClan ); }, "LeaveClanChatRoom( " + strRoom + " ) called with unknown chat room\n" },
		{ [&] { friends.InviteUserToGame( m_idBob, "x" ); },
			"InviteUserToGame( '" + strBob + "', 'x' ) cannot be called on a user who is not a friend\n" },
	};
	CSpewCapture spew;
	for ( const auto &[fnCall, strWarning] : rgCases )
	{
		// Each case runs with the warnings off and then on. Taking the captured text also empties
		// it, so that neither run can be satisfied by the output of the one before.
		game.Utils().SetAPIDebuggingActive( false, false );
		fnCall();
		EXPECT_THAT( spew.Take(), Not( HasSubstr( strWarning ) ) );
		game.Utils().SetAPIDebuggingActive( true, false );
		fnCall();
		EXPECT_THAT( spew.Take(), HasSubstr( "[Q_API WARN] " + strWarning ) );
	}
}

TEST_F( FriendsList, ACyberCafeSignsTheUserOutOfFriends )
{
	SignIn();
	EXPECT_EQ( Friends().GetPersonaState(), k_EPersonaStateOnline );
	// The switch is set only after the user has come online. The license list that follows makes
	// the client look at it, and he is then signed out both here and on the service.
	SetCommandLine( "-tcp -cybercafe" );
	Service( "send ClientLicenseList 1=1 2={ 1=0 }" );
	WaitForService( "persona-of alice state", "0" );
	EXPECT_EQ( Friends().GetPersonaState(), k_EPersonaStateOffline );
}

TEST_F( FriendsList, PlayersOfAGameServerAreRememberedWhenItIsLeft )
{
	SignIn();
	// No game is running, so there is nothing that Carol could have been met in, and the call
	// leaves no trace.
	Friends().SetPlayedWith( m_idCarol );
	EXPECT_EQ( Friends().GetCoplayFriendCount(), 0 );

	// A game can also join the next server before it has left this one. A ticket names only the server's id.
	CClient game = m_ui.NewPipe( k_nGame );
	const CGameID gameID = CGameID::FromAppID( k_nGame );
	const CTavokID idServer( 7, 1, k_EUniverseBeta, k_EAccountTypeAnonGameServer );
	const CTavokID idNext( 8, 1, k_EUniverseBeta, k_EAccountTypeAnonGameServer );
	// Each entry is another way to leave the server: naming the next one with its address, naming
	// it by its id alone, or ending the connection. All three must have the same effect on the
	// players left behind.
	const std::function< void() > rgfnLeave[] = {
		[&] { game.User().AdvertiseGame( gameID, idNext, 0x0A000002, 27015 ); },
		[&] { OnUser( [&]( CUser &user ) { user.GetRunningGames().SetGameServerTavokID( gameID, CTavokID(), idNext ); } ); },
		[&] { game.User().TerminateGameConnection( 0x0A000001, 27015 ); },
	};
	for ( const std::function< void() > &fnLeave : rgfnLeave )
	{
		game.User().AdvertiseGame( gameID, idServer, 0x0A000001, 27015 );
		// Bob is a stranger who is known only because he plays on the same server. When alice
		// leaves it, his state has no source any more, but the game in which they met is
		// remembered.
		Play( "send ClientPersonaState 1=9 2={ 1=id:bob 2=1 25=u64:" + Text( idServer ) + " }" );
		EXPECT_EQ( Friends().GetFriendGameServer( m_idBob ), idServer );
		fnLeave();
		EXPECT_EQ( Friends().GetFriendPersonaState( m_idBob ), k_EPersonaStateOffline );
		EXPECT_EQ( Friends().GetFriendCoplayGame( m_idBob ), k_nGame );
	}

	// The pause makes Bob's entry older than those that follow. The list holds 100, so the hundred
	// new players push him out, and his time becomes 0.
	Advance( 2 );
	for ( uint32 i = 1; i <= 100; i++ )
		Friends().SetPlayedWith( UserNumber( i ) );
	EXPECT_EQ( Friends().GetCoplayFriendCount(), 100 );
	EXPECT_EQ( Friends().GetFriendCoplayTime( m_idBob ), 0u );
}

// After a change of name, the service reports the user's own state too.
TEST_F( FriendsList, AnInvisibleUserSeesThePlayersOfHisServerWhileHeIsConnected )
{
	const CTavokID idServer( 7, 1, k_EUniverseBeta, k_EAccountTypeAnonGameServer );
	SignIn();
	Friends().SetPersonaState( k_EPersonaStateOffline );
	Settle();

	CClient game = m_ui.NewPipe( k_nGame );
	game.User().AdvertiseGame( CGameID::FromAppID( k_nGame ), idServer, 0x0A000001, 27015 );
	Play( "send ClientPersonaState 1=9 2={ 1=id:bob 2=1 25=u64:" + Text( idServer ) + " }" );
	Friends().SetPersonaName( "Ghost" );
	WaitForService( "persona-of alice name", "Ghost" );
	Settle();
	// The report about alice says that she is offline, and it must not clear the players of her
	// server. The connection to the game server goes on while she is invisible.
	EXPECT_EQ( Friends().GetFriendGameServer( m_idBob ), idServer );
	EXPECT_EQ( Friends().GetFriendPersonaState( m_idBob ), k_EPersonaStateOnline );

	// Once the connection to the service is gone, nobody reports on the players any longer, so
	// their last states must not stay on the screen.
	Service( "drop" );
	m_ui.WaitFor< TavokServersDisconnected_t >();
	EXPECT_EQ( Friends().GetFriendPersonaState( m_idBob ), k_EPersonaStateOffline );
}

TEST_F( FriendsList, NothingOfOneAccountReachesTheNext )
{
	const CTavokID rgidRooms[] = { ID( "room one" ), ID( "room two" ) };
	Service( "nickname alice carol Secret" );
	SignIn();
	// From here on alice leaves behind one thing of each kind: a game, a name, a subscription and
	// two rooms, besides the nickname. None of them may show up in Bob's session.
	StartGame();
	Friends().SetPersonaName( "Alicia" );
	Friends().SubscribeToPersonaStateFeed( m_idCarol, true );
	for ( CTavokID idRoom : rgidRooms )
		Friends().JoinChatRoom( idRoom );
	WaitUntil( [&] { return Friends().GetChatRoomCount() == 2; } );
	m_ui.LogOff();
	// Alice has logged off, but no one else has logged on yet, so this entry still goes to her
	// list, as the end of the test shows.
	Friends().SetPlayedWith( m_idCarol );

	// The service forgets alice's messages, so the counts below concern only what the client sends
	// for Bob.
	Service( "forget" );
	SignIn( "bob" );
	EXPECT_NE( Service( "field ClientChangeStatus 0 2" ), "Alicia" );
	EXPECT_EQ( Service( "count ClientJoinChat" ), "0" );
	EXPECT_EQ( Service( "count ClientSubscribeToPersonaFeed" ), "0" );
	EXPECT_EQ( Friends().GetChatRoomCount(), 0 );
	EXPECT_EQ( Friends().GetPlayerNickname( m_idCarol ), nullptr );
	EXPECT_EQ( Friends().GetCoplayFriendCount(), 0 );
	Friends().SetPlayedWith( m_idAlice );
	m_ui.LogOff();

	// Each account has a coplay list of its own. The entry that Bob made in between must not be in
	// alice's, and hers must have survived his session.
	SignIn( "alice" );
	EXPECT_EQ( Friends().GetCoplayFriendCount(), 1 );
	EXPECT_EQ( Friends().GetCoplayFriend( 0 ), m_idCarol );
}

// Gives the bytes of a value as they lie in memory, which is how the file and the payloads under
// test hold them. It suits only types that can be copied byte by byte.
template < class T >
std::string Bytes( T value )
{
	return std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) );
}

TEST_F( FriendsList, ARestartKeepsNamesPicturesSettingsAndTheCoplayList )
{
	using namespace std::string_literals;
	m_ui.Release();
	Service( "friends alice bob" );
	Service( "persona bob state=1 avatar=200" );
	RunHostProcess(
		[]( CTavokID idBob ) {
			CClient ui = CClient::Global();
			SignInOnOwnMachine( ui, "alice" );
			// The avatar setting is filled only after Bob's picture has become known. Ending the
			// process earlier would leave nothing for the second one to find.
			WaitUntil( [&] { return *FriendsOf( ui ).GetFriendRegValue( idBob, "avatar" ); } );
			FriendsOf( ui ).SetPersonaState( k_EPersonaStateBusy );
			OnUser( []( CUser &user ) { user.GetRunningGames().UpdateClientGame( { CGameID::FromAppID( k_nGame ) } ); } );
			FriendsOf( ui ).SetPlayedWith( idBob );
		},
		m_idBob );

	const std::string strPath = HomePath( "config/coplay_" + Text( m_idAlice ) + ".vdf" );
	const std::string strFile = ReadWholeFile( strPath );
	// The suffix s keeps the NULs inside the literals. The text is split before the "1" because
	// "\01" would be read as a single character. Only the start is compared, since the time that
	// follows differs in each run.
	EXPECT_THAT( strFile,
		testing::StartsWith(
			"\0coplay\0\0"s + "1\0\7tavokID\0"s + Bytes( m_idBob ) + "\7gameID\0"s + Bytes( 480ull ) + "\2playTime\0"s ) );

	// The service says nothing about friends in the second run, so the name and the picture that
	// it shows must come from the files of the first.
	Service( "mute ClientPersonaState" );
	RunHostProcess(
		[]( CTavokID idBob, CTavokID idCarol, std::string strPath ) {
			CClient ui = CClient::Global();
			SignInOnOwnMachine( ui, "alice" );
			IClientFriends &friends = FriendsOf( ui );
			EXPECT_EQ( friends.GetPersonaState(), k_EPersonaStateBusy );
			EXPECT_STREQ( friends.GetFriendPersonaName( idBob ), "bob" );
			WaitUntil( [&] { return friends.GetSmallFriendAvatar( idBob ) != 0; } );
			EXPECT_EQ( friends.GetFriendCoplayGame( idBob ), k_nGame );

			// A limit on the size of files stands in for a full disk.
			const std::string strBefore = ReadWholeFile( strPath );
			OnUser( [&]( CUser &user ) {
				// The running game is needed, because without one SetPlayedWith would have nothing
				// to remember.
				user.GetRunningGames().UpdateClientGame( { CGameID::FromAppID( k_nGame ) } );
				user.UserFriends().SetPlayedWith( idCarol );
				// Exceeding the limit sends this signal, which would end the process. When it is
				// ignored, the write fails with an error instead, as it does on a full disk.
				signal( SIGXFSZ, SIG_IGN );
				// Only the soft limit is lowered. The hard limit stays unlimited, so the process
				// may raise the soft one again afterwards.
				rlimit limit = { 10, RLIM_INFINITY };
				setrlimit( RLIMIT_FSIZE, &limit );
				user.UserFriends().SaveUserSettings();
				limit.rlim_cur = RLIM_INFINITY;
				setrlimit( RLIMIT_FSIZE, &limit );
			} );
			// A failed save must leave the former file whole and not cut it to the 10 bytes that
			// could be written. The new entry also has to stay marked as unsaved, because the
			// logoff below writes it.
			EXPECT_EQ( ReadWholeFile( strPath ), strBefore );
			ui.LogOff();
			EXPECT_THAT( ReadWholeFile( strPath ), HasSubstr( Bytes( idCarol ) ) );
		},
		m_idBob, m_idCarol, strPath );
}

TEST_F( FriendsList, RichPresenceHasLimitsAndIsUploadedTogether )
{
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	// These are the longest strings that are allowed. One more letter in either, 64 for the key or
	// 256 for the value, is refused.
	const std::string strKey( 63, 'k' ), strValue( 255, 'v' );
	for ( const char *pchKey : { (const char *)NULL, "", "a/b" } )
		EXPECT_FALSE( FriendsOf( game ).SetRichPresence( 0, pchKey, "x" ) );
	EXPECT_FALSE( FriendsOf( game ).SetRichPresence( 0, ( strKey + "k" ).c_str(), "x" ) );
	EXPECT_FALSE( FriendsOf( game ).SetRichPresence( 0, "key", ( strValue + "v" ).c_str() ) );

	CSpewCapture spew;
	// All changes are made in one visit to the engine, so they can go out together in one upload.
	// The keys "0" to "19" fill the limit of 20, and one more is refused with a warning.
	OnUser( [&]( CUser &user ) {
		for ( int i = 0; i < 20; i++ )
			EXPECT_TRUE(
				user.UserFriends().GetRichPresence().SetRichPresence( k_nGame, std::to_string( i ).c_str(), strValue.c_str() ) );
		EXPECT_FALSE( user.UserFriends().GetRichPresence().SetRichPresence( k_nGame, strKey.c_str(), "x" ) );
		EXPECT_TRUE( user.UserFriends().GetRichPresence().SetRichPresence( k_nGame, "0", NULL ) );
	} );
	EXPECT_THAT( spew.Take(), HasSubstr( "limit is 20 keys" ) );
	WaitForMessages( "ClientRichPresenceRequest" );
	EXPECT_EQ( Service( "count ClientRichPresenceUpload" ), "1" );
	EXPECT_EQ( FriendsOf( game ).GetFriendRichPresenceKeyByIndex( 999, m_idAlice, 19 ), strKey );

	// Data that has just arrived is not asked for again, and whoever asks gets a callback.
	Play( "send ClientRichPresenceInfo header={ 3=480 } 1={ 1=id:bob 2=kv:{ RP={ score=7 } } }" );
	EXPECT_STREQ( FriendsOf( game ).GetFriendRichPresence( 0, m_idBob, "score" ), "7" );
	game.TakeCallbackIDs();
	m_ui.TakeCallbackIDs();
	// Nothing has to be fetched, yet each of the two callers must get the callback, or a program
	// that waits for its answer would wait for ever.
	for ( CClient *pClient : { &game, &m_ui } )
	{
		FriendsOf( *pClient ).RequestFriendRichPresence( k_nGame, m_idBob );
		EXPECT_EQ( pClient->WaitFor< FriendRichPresenceUpdate_t >().m_tavokIDFriend, m_idBob );
	}
	// After a few seconds the data count as old, and the same question leads to a second request
	// to the service.
	Advance( 6 );
	FriendsOf( game ).RequestFriendRichPresence( 0, m_idBob );
	WaitForMessages( "ClientRichPresenceRequest", 2 );
}

TEST_F( FriendsList, RichPresenceIsUploadedAgainAfterAReconnect )
{
	Service( "friends alice bob" );
	Service( "persona bob state=1 game=480" );
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	FriendsOf( game ).SetRichPresence( 0, "connect", "+join 7" );
	WaitForService( "rich-presence alice 480", "connect=+join 7" );

	// What another computer has uploaded is left to that one.
	Play( "send ClientRichPresenceInfo header={ 3=10 } 1={ 1=id:alice 2=kv:{ RP={ map=old } } }" );
	// This key is set while nothing can be sent. The upload after the reconnect must hold the
	// complete state, so "connect" from before and "map" from the outage arrive in one message.
	Reconnect( [&] { FriendsOf( game ).SetRichPresence( 0, "map", "harbour" ); } );
	AdvanceUntil( [&] { return std::stoi( Service( "count ClientRichPresenceUpload" ) ) >= 2; }, 60 );
	Settle();
	EXPECT_EQ( Service( "count ClientRichPresenceUpload" ), "2" );
	EXPECT_EQ( Service( "rich-presence alice 480" ), "connect=+join 7 map=harbour" );
	EXPECT_EQ( Service( "field ClientRichPresenceUpload 1 2#" ), "1" );
}

TEST_F( FriendsList, RichPresenceOfAGameThatStartedBeforeTheFirstLogonIsUploaded )
{
	CClient game = m_ui.NewPipe( k_nGame );
	// There is no account to upload for yet. The key has to be kept with the game until somebody
	// logs on.
	FriendsOf( game ).SetRichPresence( 0, "status", "in menu" );
	SignIn();
	AdvanceUntil( [&] { return Service( "count ClientRichPresenceUpload" ) != "0"; }, 60 );
	EXPECT_EQ( Service( "rich-presence alice 480" ), "status=in menu" );
}

TEST_F( FriendsList, TheServiceDoesNotReplaceTheKeysOfTheUsersOwnGame )
{
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	FriendsOf( game ).SetRichPresence( 0, "connect", "+join 7" );
	WaitForService( "rich-presence alice 480", "connect=+join 7" );
	game.TakeCallbackIDs();
	// The data have to grow old first, or the request would be answered without asking the
	// service.
	Advance( 6 );

	// The service answers as if the session were new.
	Service( "once ClientRichPresenceRequest reply ClientRichPresenceInfo header={ 3=480 } 1={ 1=id:alice }" );
	// The answer has no keys for alice. For her own running game this computer knows better, so
	// the callback comes but the keys stay.
	FriendsOf( game ).RequestFriendRichPresence( 0, m_idAlice );
	EXPECT_EQ( game.WaitFor< FriendRichPresenceUpdate_t >().m_tavokIDFriend, m_idAlice );
	EXPECT_STREQ( FriendsOf( game ).GetFriendRichPresence( 0, m_idAlice, "connect" ), "+join 7" );

	CClient launcher = m_ui.NewPipe( k_nGame );
	FriendsOf( launcher ).SetRichPresence( 0, "status", "starting" );
	// Both pipes belong to the same game, as when a launcher starts it. The keys may be cleared
	// only when the last of them is gone.
	launcher.Release();
	EXPECT_STREQ( FriendsOf( game ).GetFriendRichPresence( 0, m_idAlice, "connect" ), "+join 7" );
}

TEST_F( FriendsList, ALobbyTellsTheNamesOfItsMembers )
{
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	const TavokAPICall_t hCall = game.Get( &IClientEngine::GetIClientMatchmaking ).CreateLobby( k_ELobbyTypePublic, 4 );
	const CTavokID idLobby = game.WaitForResult< LobbyCreated_t >( hCall ).m_tavokIDLobby;
	Play( "lobby-join " + Text( idLobby ) + " bob" );
	AdvanceUntil( [&] { return Friends().GetFriendPersonaName( m_idBob ) == std::string( "bob" ); }, 60 );
	// The game gets the change as well, since it can only show Bob's name after it has been told
	// that there is one.
	EXPECT_NE( TakeChanges( game, m_idBob ), 0u );

	// A reconnect brings a complete friends list, and that drops all strangers.
	Play( "send ClientFriendsList" );
	// The user's interface knew Bob only as a stranger and loses him. The game shares a lobby with
	// him, so it must still be able to show his name.
	EXPECT_STREQ( Friends().GetFriendPersonaName( m_idBob ), "[unknown]" );
	EXPECT_STREQ( FriendsOf( game ).GetFriendPersonaName( m_idBob ), "bob" );
}

TEST_F( FriendsList, InvitationsPassOnlyBetweenFriends )
{
	Service( "friends alice bob" );
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	// The first call comes from a client without a game, the second names a stranger and the third
	// is one character over the limit of 256. Only the fourth passes.
	EXPECT_FALSE( Friends().InviteUserToGame( m_idBob, "+join" ) );
	EXPECT_FALSE( FriendsOf( game ).InviteUserToGame( m_idCarol, "+join" ) );
	EXPECT_FALSE( FriendsOf( game ).InviteUserToGame( m_idBob, std::string( 257, 'c' ).c_str() ) );
	EXPECT_TRUE( FriendsOf( game ).InviteUserToGame( m_idBob, std::string( 256, 'c' ).c_str() ) );
	WaitForService( "count ClientUDSInviteToGame", "1" );
	EXPECT_EQ( Service( "field ClientUDSInviteToGame 0 header.3" ), "480" );

	// Carol's invitations are sent before Bob's. If they were not dropped, the callbacks below
	// would name her first.
	for ( std::string strFrom : { "carol", "bob" } )
	{
		Service( "send ClientUDSInviteToGame header={ 3=10 } 2=id:" + strFrom + " 3=" + strFrom );
		Service( "send ClientChatInvite 2=u64:5 3=id:" + strFrom + " 4=2 5=id:" + strFrom + " 6=Room" );
	}
	EXPECT_STREQ( m_ui.WaitFor< GameInviteReceived_t >().m_rgchConnect, "bob" );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomInvite_t >().m_tavokIDPatron, m_idBob );

	EXPECT_FALSE( Friends().InviteFriendByEmail( "nobody" ) );
	EXPECT_TRUE( Friends().InviteFriendByEmail( "dave@example.org" ) );
	EXPECT_EQ( m_ui.WaitFor< FriendInvited_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "field ClientInviteFriend 0 str@12" ), "dave@example.org" );

	FriendsOf( game ).ActivateGameOverlayToWebPage( std::string( 3000, 'w' ).c_str() );
	// The field of the callback has 2048 bytes, so the address is cut after 2047 letters and still
	// ends with a NUL.
	EXPECT_EQ( strlen( m_ui.WaitFor< ActivateOverlayDialog_t >().m_rgchDialog ), 2047u );
	// Nobody plays the game 10 here, so there is no one to tell. For the running game, a missing
	// connect string arrives as an empty one.
	EXPECT_FALSE( Friends().NotifyRichPresenceJoinRequested( 10, m_idBob, "+join" ) );
	EXPECT_TRUE( Friends().NotifyRichPresenceJoinRequested( k_nGame, m_idBob, NULL ) );
	EXPECT_STREQ( game.WaitFor< GameRichPresenceJoinRequested_t >().m_rgchConnect, "" );
}

TEST_F( FriendsList, HandsOnProfilesTradesAndFollowers )
{
	Service( "friends alice bob" );
	Service( "persona bob state=1" );
	Service( R"(profile bob 3=1200000000 4="Bob B.")" );
	Service( "follow alice bob" );
	SignIn();
	// The second request is answered from the profile that the first has brought, but it still
	// gets a call result of its own. Only one message goes to the service.
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ(
			m_ui.WaitForResult< FriendProfileInfoResult_t >( Friends().RequestFriendProfileInfo( m_idBob ) ).m_eResult, 1 );
	EXPECT_EQ( Service( "count ClientFriendProfileInfo" ), "1" );
	EXPECT_STREQ( Friends().GetFriendProfileInfo( m_idBob, "TimeCreated" ), "1200000000" );
	EXPECT_EQ( m_ui.WaitForResult< FriendProfileInfoResult_t >( Friends().RequestFriendProfileInfo( m_idCarol ) ).m_eResult, 2 );

	EXPECT_EQ( m_ui.WaitForResult< FollowerCountResult_t >( Friends().GetFollowerCount( m_idBob ) ).m_cFollowers, 1 );
	EXPECT_TRUE( m_ui.WaitForResult< IsFollowingResult_t >( Friends().IsFollowing( m_idBob ) ).m_bFollowing );
	// A service that cannot be reached must still end the call, here as a timeout, and not leave
	// the handle open.
	Service( "once ClientFSGetIsFollowing unavailable" );
	EXPECT_EQ( m_ui.WaitForResult< IsFollowingResult_t >( Friends().IsFollowing( m_idBob ) ).m_eResult, k_EResultTimeout );

	Service( "once EconTrading_InitiateTradeRequest reply EconTrading_InitiateTradeResult 1=1 2=33 4=15" );
	const auto trade = m_ui.WaitForResult< RequestTradeResult_t >( Friends().RequestTrade( m_idBob ) );
	EXPECT_EQ(
		std::tuple( trade.m_eTradeResponse, trade.m_unTradeRequestID, trade.m_cGuardRequiredDays ), std::tuple( 1u, 33u, 15u ) );
	// Carol is a stranger, so her proposal is dropped without a word. Had it passed, the first
	// callback would have the number 8.
	Service( "send EconTrading_InitiateTradeProposed 1=8 2=" + Text( m_idCarol ) );
	Service( "send EconTrading_InitiateTradeProposed 1=9 2=" + Text( m_idBob ) );
	EXPECT_EQ( m_ui.WaitFor< TradeRequestProposed_t >().m_unTradeRequestID, 9u );
	Friends().TradeResponse( 9, false );
	WaitForMessages( "EconTrading_InitiateTradeResponse" );
	EXPECT_EQ( Service( "field EconTrading_InitiateTradeResponse 0 1" ), "1" );
}

TEST_F( FriendsList, NullStringsAreRefused )
{
	Service( "friends alice bob" );
	SignIn();
	CClient game = m_ui.NewPipe( k_nGame );
	IClientFriends &friends = FriendsOf( game );
	Service( "forget" );
	friends.SetFriendRegValue( m_idBob, NULL, "x" );
	EXPECT_EQ( friends.AddFriendByName( NULL ), 0 );
	// The four calls are joined so that one true among them fails the test. A null string must
	// lead to an ordinary refusal and not be read.
	EXPECT_FALSE( friends.InviteFriendByEmail( NULL ) || friends.ReplyToFriendMessage( m_idBob, NULL ) ||
		friends.InviteUserToGame( m_idBob, NULL ) || friends.DeleteFriendRegValue( m_idBob, NULL ) );
	EXPECT_STREQ( friends.GetFriendRegValue( m_idBob, NULL ), "" );
	EXPECT_STREQ( friends.GetFriendRichPresence( 0, m_idBob, NULL ), "" );
	EXPECT_STREQ( friends.GetFriendProfileInfo( m_idBob, NULL ), "" );
}

TEST_F( FriendsList, HostileMessagesLeaveTheEngineServing )
{
	Service( "friends alice bob" );
	SignIn();
	CSpewCapture spew;

	// The answer holds 5000 ids, far more than the 50 that the result has room for. The surplus is
	// left out, while the total is still told as it came.
	Service( "once ClientFSEnumerateFollowingList reply ClientFSEnumerateFollowingListResponse 1=1 2=5000 3=u64:7*5000" );
	const auto page = m_ui.WaitForResult< FollowingListResult_t >( Friends().EnumerateFollowingList( 0 ) );
	EXPECT_EQ( std::pair( page.m_cReturned, page.m_cTotal ), std::pair( 50, 5000 ) );

	Service( "once ClientAMGetPersonaNameHistory reply ClientAMGetPersonaNameHistoryResponse 2={ 1=1 2=id:bob 3={ 2=x }*500 }" );
	EXPECT_EQ(
		m_ui.WaitForResult< PersonaNameHistoryResult_t >( Friends().RequestPersonaNameHistory( m_idBob ) ).m_cSucceeded, 1 );

	// The message claims 4,000,000,000 players but holds the ids of two. What is there is read,
	// and only Bob is counted, since Carol is not a friend.
	Play( "send ClientGetFriendsWhoPlayGameResponse struct u32:1 u64:10 u32:4000000000 id:bob id:carol u8:1" );
	EXPECT_EQ( m_ui.WaitFor< FriendsWhoPlayGameUpdate_t >().m_gameID, CGameID( 10 ) );
	EXPECT_EQ( Friends().GetCountFriendsWhoPlayGame( CGameID( 10 ) ), 1u );

	for ( const char *pchTree : { "hex:00525000016b", "hex:006100*10000", "hex:ff*100" } )
		Play( std::string( "send ClientRichPresenceInfo header={ 3=10 } 1={ 1=id:bob 2=" ) + pchTree + " }" );
	// None of the three trees is well formed. Each message must still be worked through to its
	// end, so each of them gives one callback.
	EXPECT_EQ( m_ui.TakeAll< FriendRichPresenceUpdate_t >().size(), 3u );

	const std::string strEnter =
		"send ClientChatEnter struct u64:" + Service( "room one" ) + " u64:0 u32:2 u64:0 u64:0 u8:0 u32:1 u32:4000000000 ";
	Play( strEnter + "\"no end\"" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Bad Chat Name" ) );
	EXPECT_EQ( Friends().GetChatRoomCount(), 0 );
	Play( strEnter + "str:\"name\" hex:ff*3" );
	// The first message has a name without an end and opens no room. The second has a proper name,
	// but too few bytes after it for what it announces. The room opens, and the short output shows
	// that the client does not complain once for each of 4,000,000,000 entries.
	EXPECT_LT( spew.Take().size(), 2000u );
	EXPECT_EQ( Friends().GetChatRoomCount(), 1 );

	// The list is cut short before it is sent. It must be dropped as a whole: reading a part of it
	// would remove Bob, who is not in it.
	Play( "send ClientFriendsList 2={ 1=id:carol 2=3 } cut=3" );
	EXPECT_EQ( Friends().GetFriendByIndex( 0, k_EFriendFlagFriend ), m_idBob );
}
}  // namespace

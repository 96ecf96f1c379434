// Messages between friends, chat rooms, and clan chat in games.

#include "public/callbacks/matchmaking.h"
#include "tests/clientdll/friends/friendsworld.h"

namespace
{
// Each test gets its own signed-in alice, a clan "club" with alice and bob in it, and a room
// "Lounge" that alice owns but has not entered. The helpers cover the two ways into a chat: Join
// acts as the user's chat window and waits for a callback, while JoinInGame acts as a game and
// waits for a call result.
class Chat : public CFriendsWorld
{
protected:
	Chat()
	{
		// The member initialisers below run before this body, so the clan has already been named
		// to the service when the ranks refer to it. Signing in comes last, so that alice logs on
		// with her membership in place.
		Service( "clan-rank club alice 3" );
		Service( "clan-rank club bob 1" );
		SignIn();
	}

	// The wait takes the callback out of the window's queue. A later check that no callback has
	// come therefore sees only what happened after the join.
	ChatRoomEnterResult_t Join( CTavokID idRoom )
	{
		EXPECT_TRUE( Friends().JoinChatRoom( idRoom ) );
		return m_ui.WaitFor< ChatRoomEnterResult_t >();
	}

	// A game gets its answer through the call handle, and not through ChatRoomEnterResult_t. The
	// tests compare the returned code with 1 for a join that worked.
	EChatRoomEnterResponse JoinInGame( CClient &game )
	{
		return game.WaitForResult< InGameClanChatJoinResult_t >( FriendsOf( game ).JoinClanChatRoom( m_idClan ) )
			.m_EChatRoomEnterResponse;
	}

	// The type and the payload.
	std::pair< int, std::string > Entry( CTavokID idRoom, int iChatID )
	{
		// The buffer has to hold the longest payload of these tests, which is 90,000 bytes in the
		// test of the history.
		std::string strPayload( 100'000, '\0' );
		CTavokID idSender;
		EChatEntryType eType = {};
		// The arguments are evaluated before the resize, so the call still sees the full 100,000
		// bytes. The returned length then cuts the string to the payload, including a final NUL if
		// the entry has one, which a C string would hide.
		strPayload.resize(
			Friends().GetChatRoomEntry( idRoom, iChatID, &idSender, strPayload.data(), strPayload.size(), &eType ) );
		return { eType, strPayload };
	}

	// The order of these members matters: each is initialised in the order of declaration, and
	// m_strRoom is made from m_idRoom.
	const CTavokID m_idClan = ID( "clan club" );
	const CTavokID m_idClanRoom = ID( "clan-room club" );
	const CTavokID m_idRoom = ID( "room Lounge owner=alice" );
	const std::string m_strRoom = Text( m_idRoom );
};

// Follows the index that each message gets in the conversation with Bob. The first two take 0 and
// 1, the echo takes 2, and a message that is reported but not kept has the index -1.
TEST_F( Chat, MessagesOfFriendsAreStoredAndReachListeningGames )
{
	Play( "friends alice bob" );
	Play( R"(send ClientFriendMsgIncoming 1=id:bob 2=1 3=1 4=str:"one")" );
	FriendChatMsg_t message = m_ui.WaitFor< FriendChatMsg_t >();
	EXPECT_TRUE( message.m_bNoGameListens && message.m_bLimitedAccount );

	// Only a game that has asked to listen changes m_bNoGameListens. The same message then reaches
	// both sides, with the index 1 for the game, since "one" has taken 0.
	CClient game = m_ui.NewPipe( k_nGame );
	FriendsOf( game ).SetListenForFriendsMessages( true );
	Play( "send ClientFriendMsgIncoming 1=id:bob 2=2" );
	EXPECT_FALSE( m_ui.WaitFor< FriendChatMsg_t >().m_bNoGameListens );
	EXPECT_EQ( game.WaitFor< InGameFriendChatMsg_t >().m_iMessageID, 1 );

	// The user's own notices of typing are sent, but not kept.
	EXPECT_TRUE( Friends().SendMsgToFriend( m_idBob, EChatEntryType( 2 ), NULL, 0 ) );
	Play( R"(send ClientFriendMsgEchoToSender 1=id:bob 2=1 4=str:"from elsewhere")" );
	message = m_ui.WaitFor< FriendChatMsg_t >();
	// The echo of what alice wrote elsewhere names her as the writer. Its index 2 follows directly
	// on 1, which shows that her own notice of typing took no place.
	EXPECT_EQ( std::pair( message.m_tavokIDChatter, message.m_iChatID ), std::pair( m_idAlice, 2 ) );
	EXPECT_EQ( Service( "count ClientFriendMsg" ), "1" );

	// Carol is not a friend here, so her message is announced without being stored.
	Play( "send ClientFriendMsgIncoming 1=id:carol 2=1" );
	EXPECT_EQ( m_ui.WaitFor< FriendChatMsg_t >().m_iChatID, -1 );
	// This is 1,048,577 bytes, one more than a megabyte of 1,048,576. The message does not fit by
	// itself, and making room for it has also pushed out the three older ones, so the count falls
	// to 0.
	Play( "send ClientFriendMsgIncoming 1=id:bob 2=1 4=hex:61*1048577" );
	EXPECT_EQ( m_ui.WaitFor< FriendChatMsg_t >().m_iChatID, -1 );
	EXPECT_EQ( Friends().GetChatMessagesCount( m_idBob ), 0 );

	OnUser( []( CUser &user ) { user.UserFriends().SetUserRestrictions( k_EUserRestrictionNoChat ); } );
	Play( "send ClientFriendMsgIncoming 1=id:bob 2=1" );
	EXPECT_FALSE( m_ui.BHasCallback( FriendChatMsg_t::k_iCallback ) );
	// Both calls have to return false for this to hold. The restriction thus stops sending and
	// joining as well as incoming messages.
	EXPECT_FALSE( Friends().ReplyToFriendMessage( m_idBob, "x" ) || Friends().JoinChatRoom( m_idRoom ) );
}

// The history belongs to the conversation and not to the connection. "before" has the index 0, the
// refused "lost" uses up none, and so "after" gets 1 and the count is 2.
TEST_F( Chat, AConversationGoesOnAfterAReconnectWithoutWhatCouldNotBeSent )
{
	Play( "friends alice bob" );
	EXPECT_TRUE( Friends().ReplyToFriendMessage( m_idBob, "before" ) );
	EXPECT_EQ( m_ui.WaitFor< FriendChatMsg_t >().m_iChatID, 0 );
	Reconnect( [&] { EXPECT_FALSE( Friends().ReplyToFriendMessage( m_idBob, "lost" ) ); } );
	Settle();
	// The refused message must not turn up later either, neither as a callback nor as something
	// that was queued for the new connection.
	EXPECT_FALSE( m_ui.BHasCallback( FriendChatMsg_t::k_iCallback ) );
	EXPECT_TRUE( Friends().ReplyToFriendMessage( m_idBob, "after" ) );
	EXPECT_EQ( m_ui.WaitFor< FriendChatMsg_t >().m_iChatID, 1 );
	EXPECT_EQ( Friends().GetChatMessagesCount( m_idBob ), 2 );
}

TEST_F( Chat, AnOwnerCreatesRunsAndClosesARoom )
{
	using namespace std::string_literals;
	Friends().CreateChatRoom( k_EChatRoomTypeMultiUser, 0, "Den", 2, {}, {}, {}, 0x11, 0x22, 0x33 );
	const CTavokID idRoom = m_ui.WaitFor< ChatRoomCreateResult_t >().m_tavokIDChat;
	// The owner is given the first of the three permission masks passed to CreateChatRoom, 0x11,
	// and neither 0x22 nor 0x33.
	const ChatRoomEnterResult_t entered = m_ui.WaitFor< ChatRoomEnterResult_t >();
	EXPECT_STREQ( entered.m_rgchName, "Den" );
	EXPECT_EQ( entered.m_rgfPermissions, 0x11u );

	Play( "room-enter " + Text( idRoom ) + " bob" );
	EXPECT_EQ( m_ui.WaitFor< ChatMemberStateChange_t >().m_tavokIDUserChanged, m_idBob );
	EXPECT_TRUE( Friends().IsUserInSource( m_idBob, idRoom ) );

	// The limit counts characters, and a missing NUL is added.
	std::string strLongest;
	// Each letter takes two bytes in UTF-8, so 2048 of them are 4096 bytes. One more letter makes
	// 2049 characters and is refused below, although 4096 bytes pass.
	for ( int i = 0; i < 2048; i++ )
		strLongest += "\xC3\xA4";
	EXPECT_FALSE( Friends().SendChatMsg( idRoom, k_EChatEntryTypeChatMsg, ( strLongest + "x" ).c_str(), 4097 ) );
	// The length of 1 covers only the NUL, so there is no text to send. The next call fails for
	// another reason: alice has not entered that room.
	EXPECT_FALSE( Friends().SendChatMsg( idRoom, k_EChatEntryTypeChatMsg, "", 1 ) );
	EXPECT_FALSE( Friends().SendChatMsg( m_idRoom, k_EChatEntryTypeChatMsg, "not in", 7 ) );
	EXPECT_TRUE( Friends().SendChatMsg( idRoom, k_EChatEntryTypeChatMsg, strLongest.c_str(), 4096 ) );
	// The message was sent with 4096 bytes, and the stored entry has 4097. The suffix s is needed
	// because a plain "\0" would add nothing to the string.
	EXPECT_EQ( Entry( idRoom, m_ui.WaitFor< ChatRoomMsg_t >().m_iChatID ), std::pair( 1, strLongest + "\0"s ) );

	EXPECT_TRUE( Friends().KickChatMember( idRoom, m_idBob ) );
	m_ui.WaitFor< ChatMemberStateChange_t >();
	// Bob's arrival took the index 0 and the long message 1, so the kick is entry 2. Its payload
	// is not text but the 8 raw bytes of the id of whoever did the kicking.
	EXPECT_EQ( Entry( idRoom, 2 ), std::pair( 8, std::string( reinterpret_cast< const char * >( &m_idAlice ), 8 ) ) );

	EXPECT_TRUE( Friends().SetChatRoomType( idRoom, 0 ) && Friends().SetChatRoomModerated( idRoom, true ) );
	// The service is asked for the flags only after the client has heard of the change, so that
	// both settings have been handled by then.
	WaitUntil( [&] { return Friends().BChatRoomModerated( idRoom ); } );
	EXPECT_EQ( Service( "room-flags " + Text( idRoom ) ), "7" );

	char rgchDialog[4] = {};
	int32 cubDialog = -1;
	EXPECT_TRUE( Friends().SerializeChatRoomDlg( idRoom, "abc", 4 ) );
	// The stored data are "abc" with its NUL, 4 bytes. A buffer of 3 makes the call fail instead
	// of returning a part.
	EXPECT_FALSE( Friends().GetSerializedChatRoomDlg( idRoom, rgchDialog, 3, &cubDialog ) );
	EXPECT_TRUE( Friends().GetSerializedChatRoomDlg( idRoom, rgchDialog, 4, &cubDialog ) );
	EXPECT_STREQ( rgchDialog, "abc" );

	EXPECT_TRUE( Friends().TerminateChatRoom( idRoom ) );
	m_ui.WaitFor< ChatRoomClosed_t >();
	EXPECT_EQ( Friends().GetChatRoomCount(), 0 );
}

TEST_F( Chat, AnOwnerInvitesAndBansAndSeesTheMembersDetails )
{
	const uint32 rgfPermissions = Join( m_idRoom ).m_rgfPermissions;
	EXPECT_STREQ( Friends().GetChatRoomName( Friends().GetChatRoomByIndex( 0 ) ), "Lounge" );
	EXPECT_TRUE( Friends().InviteUserToChatRoom( m_idRoom, m_idBob ) );
	Play( "room-enter " + m_strRoom + " bob" );
	EXPECT_EQ( Service( "field ClientChatInvite 0 1" ), Text( m_idBob ) );

	// An update changes the permissions only if it is about the local user.
	uint32 unDetails = 0, unDetails2 = 0, rgfNow = 0;
	// Bob comes first, with the permissions alice got on joining as the expected value, because
	// news about him must leave hers alone. Then the same message about alice sets them to 5. The
	// details of 16 are stored for both.
	for ( auto [idMember, rgfExpected] : { std::pair( m_idBob, rgfPermissions ), { m_idAlice, 5u } } )
	{
		Play( "send ClientChatMemberInfo struct u64:" + m_strRoom +
			" u32:2 kv:{ MessageObject={ TavokID=u64:" + Text( idMember ) + " Permissions=5 Details=16 } }" );
		EXPECT_EQ( m_ui.WaitFor< ChatMemberInfoUpdate_t >().m_tavokIDMember, idMember );
		EXPECT_TRUE( Friends().BGetChatRoomMemberDetails( m_idRoom, idMember, &unDetails, &unDetails2 ) );
		EXPECT_TRUE( Friends().GetChatRoomPermissions( m_idRoom, &rgfNow ) );
		EXPECT_EQ( std::pair( unDetails, rgfNow ), std::pair( 16u, rgfExpected ) );
	}

	EXPECT_TRUE( Friends().BanChatMember( m_idRoom, m_idBob ) );
	EXPECT_EQ( m_ui.WaitFor< ChatActionResult_t >().m_eAction, k_EChatActionBan );
	// The result of the action and the entry in the history are separate, so the test settles
	// before it reads. Bob's arrival is entry 0, which leaves 1 for the ban.
	Settle();
	EXPECT_EQ( Entry( m_idRoom, 1 ).first, k_EChatEntryTypeBanned );
	EXPECT_TRUE( Friends().UnBanChatMember( m_idRoom, m_idBob ) );
	EXPECT_EQ( m_ui.WaitFor< ChatActionResult_t >().m_eAction, k_EChatActionUnBan );

	// The service is given the acting user first and the target last: here Bob bans alice, and the
	// callback names Bob as the one who made the change.
	Play( "room-act " + m_strRoom + " bob 3 alice" );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomBanned_t >().m_tavokIDMakingChange, m_idBob );
	// The flag starts as false, so the true afterwards was written by the call. The call itself
	// returns false, since the client is no longer in the room.
	bool bLocked = false;
	EXPECT_FALSE( Friends().GetChatRoomLockState( m_idRoom, &bLocked ) );
	EXPECT_TRUE( bLocked );
}

// A lobby is joined through the same call as a chat room, but its news goes to the game as Lobby
// callbacks. The user's own interface still counts it among the rooms.
TEST_F( Chat, TheRoomOfALobbyReportsToGames )
{
	const CTavokID idLobby = ID( "room Lobby lobby=1" );
	CClient game = m_ui.NewPipe( k_nGame );
	CSpewCapture spew;
	FriendsOf( game ).JoinChatRoom( idLobby );
	WaitUntil( [&] { return Friends().GetChatRoomCount() == 1; } );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unknown Chat Room Type" ) );

	Play( "room-enter " + Text( idLobby ) + " bob" );
	EXPECT_EQ( game.WaitFor< LobbyChatUpdate_t >().m_tavokIDUserChanged, m_idBob );
	EXPECT_TRUE( FriendsOf( game ).SendChatMsg( idLobby, k_EChatEntryTypeChatMsg, "hi", 3 ) );
	// Bob's arrival has taken the index 0 in the lobby's history, so "hi" is entry 1.
	EXPECT_EQ( game.WaitFor< LobbyChatMsg_t >().m_iChatID, 1 );
	Play( "room-act " + Text( idLobby ) + " bob 2 alice" );
	EXPECT_EQ( game.WaitFor< LobbyKicked_t >().m_tavokIDMakingChange, m_idBob );
	EXPECT_EQ( Friends().GetChatRoomCount(), 0 );
}

// The service knows one membership per user, while the window and each game hold it separately.
// Alice may leave the room on the service only when the last of the three has let go, and a kick
// ends all three holds at once.
TEST_F( Chat, TheWindowAndTwoGamesShareOneMembership )
{
	const std::string strRoom = Text( m_idClanRoom ), strMembers = "room-members " + strRoom;
	CClient gameA = m_ui.NewPipe( k_nGame ), gameB = m_ui.NewPipe( 481 );
	// The window's own client has no game, so the call meant for games gives it no handle. It
	// joins with JoinChatRoom instead.
	EXPECT_EQ( Friends().JoinClanChatRoom( m_idClan ), k_uAPICallInvalid );
	Join( m_idClanRoom );
	// The user is already in the room through the window, but this game has not joined and so may
	// not write.
	EXPECT_FALSE( FriendsOf( gameA ).SendClanChatMessage( m_idClan, "not joined" ) );
	EXPECT_EQ( JoinInGame( gameA ), 1 );
	EXPECT_EQ( JoinInGame( gameB ), 1 );

	Play( "room-enter " + strRoom + " bob" );
	EXPECT_EQ( gameB.WaitFor< InGameClanChatMemberJoined_t >().m_tavokIDUser, m_idBob );
	// Bob has rank 1 in the clan and alice rank 3, as the constructor has set them. Only his
	// counts as an admin.
	EXPECT_TRUE( FriendsOf( gameB ).IsClanChatAdmin( m_idClan, m_idBob ) );
	EXPECT_FALSE( FriendsOf( gameB ).IsClanChatAdmin( m_idClan, m_idAlice ) );

	// A window that is opened again gets the result of the first join.
	EXPECT_TRUE( FriendsOf( gameA ).CloseClanChatWindowInTavok( m_idClan ) );
	EXPECT_TRUE( FriendsOf( gameA ).OpenClanChatWindowInTavok( m_idClan ) );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomEnterResult_t >().m_tavokIDChat, m_idClanRoom );
	Friends().LeaveChatRoom( m_idClanRoom );
	EXPECT_TRUE( FriendsOf( gameB ).LeaveClanChatRoom( m_idClan ) );
	// Settling gives a wrong message of leaving the time to arrive. Game A still holds the room,
	// so the service must go on listing alice.
	Settle();
	EXPECT_THAT( Service( strMembers ), HasSubstr( Text( m_idAlice ) ) );

	// After a kick, the games start anew.
	Play( "room-act " + strRoom + " bob 2 alice" );
	m_ui.WaitFor< ChatRoomKicked_t >();
	// The kick has also closed the window. A join by a game brings back that game's membership
	// without opening the window again.
	EXPECT_EQ( JoinInGame( gameA ), 1 );
	EXPECT_FALSE( FriendsOf( gameA ).IsClanChatWindowOpenInTavok( m_idClan ) );
	EXPECT_FALSE( FriendsOf( gameA ).SendClanChatMessage( m_idClan, NULL ) );
	EXPECT_TRUE( FriendsOf( gameA ).SendClanChatMessage( m_idClan, "back" ) );
	EXPECT_EQ( gameA.WaitFor< InGameClanChatMsg_t >().m_tavokIDUser, m_idAlice );
	// Game B was in the room before the kick but has not joined since, so what game A writes must
	// not reach it.
	EXPECT_FALSE( gameB.BHasCallback( InGameClanChatMsg_t::k_iCallback ) );

	EXPECT_EQ( JoinInGame( gameB ), 1 );
	// Closing a game's pipe counts as leaving. Game B still sees Bob and alice, and after its own
	// release the service lists Bob alone.
	gameA.Release();
	EXPECT_EQ( FriendsOf( gameB ).GetClanChatMemberCount( m_idClan ), 2 );
	gameB.Release();
	WaitForService( strMembers, Text( m_idBob ) );
}

TEST_F( Chat, AReconnectOpensNoWindowForARoomThatOnlyGamesUse )
{
	const std::string strMembers = "room-members " + Text( m_idClanRoom );
	CClient game = m_ui.NewPipe( k_nGame );
	EXPECT_EQ( JoinInGame( game ), 1 );
	for ( bool bUserOpensWindow : { false, true } )
	{
		// The reconnect goes on only when the service has an empty room. Otherwise the check for
		// alice below could be met by her old membership and would prove no new join.
		Reconnect( [&] { WaitForService( strMembers, "-" ); } );
		if ( bUserOpensWindow )
			Friends().JoinChatRoom( m_idClanRoom );
		WaitForService( strMembers, Text( m_idAlice ) );
		Settle();
		// In the first pass only the game holds the room, and the window must hear nothing. In the
		// second pass the user joins as well, and the result must come.
		EXPECT_EQ( m_ui.BHasCallback( ChatRoomEnterResult_t::k_iCallback ), bUserOpensWindow );
	}

	Friends().LeaveChatRoom( m_idClanRoom );
	game.Release();
	WaitForService( strMembers, "-" );
}

// Games join again when they hear that the connection is back, and so before the answer to the client's own join.
TEST_F( Chat, AnOpenWindowLearnsThatItsRoomIsBackWhenAGameJoinsToo )
{
	CClient game = m_ui.NewPipe( k_nGame );
	Join( m_idClanRoom );
	// The service holds its answer to the client's own join until the release below. The game's
	// request therefore arrives while that join is still open, and one answer has to serve both
	// the game and the window.
	Reconnect( [&] { Service( "once ClientJoinChat hold; usual" ); } );
	const TavokAPICall_t hCall = FriendsOf( game ).JoinClanChatRoom( m_idClan );
	// The join at the start of the test counts too, so the second message is the one that the
	// client sent by itself after the reconnect.
	WaitForMessages( "ClientJoinChat", 2 );
	Service( "release ClientJoinChat" );
	EXPECT_EQ( game.WaitForResult< InGameClanChatJoinResult_t >( hCall ).m_EChatRoomEnterResponse, 1 );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomEnterResult_t >().m_tavokIDChat, m_idClanRoom );
	EXPECT_TRUE( FriendsOf( game ).IsClanChatWindowOpenInTavok( m_idClan ) );
}

TEST_F( Chat, AGameLearnsThatItsJoinWasRefused )
{
	Service( "room-act " + Text( m_idClanRoom ) + " bob 3 alice" );
	CClient game = m_ui.NewPipe( k_nGame );
	const TavokAPICall_t hCall = FriendsOf( game ).JoinClanChatRoom( m_idClan );
	bool bFailed = false;
	// Asking whether the call has ended does not use up its result, so WaitForResult can still
	// fetch it. Bob has banned alice beforehand, and the game must get an error code and not wait
	// for ever.
	AdvanceUntil( [&] { return game.Utils().IsAPICallCompleted( hCall, &bFailed ); }, 100, 0.05 );
	EXPECT_EQ(
		game.WaitForResult< InGameClanChatJoinResult_t >( hCall ).m_EChatRoomEnterResponse, k_EChatRoomEnterResponseError );
}

// Sends about three megabytes in messages of very different sizes and then checks that exactly the
// newest ones that fit into 1,048,576 bytes are left, each unchanged.
TEST_F( Chat, TheHistoryKeepsTheNewestMegabyte )
{
	Join( m_idRoom );
	std::vector< std::string > vecSent;
	for ( size_t cubTotal = 0; cubTotal < 3 << 20; cubTotal += vecSent.back().size() )
	{
		const int i = vecSent.size();
		// The sizes run from 1 to 90,000: 1 for i = 0, 7920 for i = 1 and 31,677 for i = 2. The
		// byte repeats the last digit of i, so message 12 is filled with 0x12, which the command
		// to the service spells as "hex:12".
		vecSent.emplace_back( 1 + i * i * 7919 % 90'000, char( 0x10 + i % 10 ) );
		Service( "room-say " + m_strRoom + " bob hex:1" + std::to_string( i % 10 ) + "*" + std::to_string( vecSent[i].size() ) +
			" kind=4" );
	}
	Settle();

	const int cKept = Friends().GetChatRoomMessagesCount( m_idRoom ), cDropped = vecSent.size() - cKept;
	size_t cubKept = 0;
	for ( int i = 0; i < cKept; i++ )
	{
		// Comparing inside EXPECT_TRUE keeps a failure from printing two payloads of up to 90,000
		// bytes. The index is printed instead.
		EXPECT_TRUE( Entry( m_idRoom, i ).second == vecSent[cDropped + i] ) << i;
		cubKept += vecSent[cDropped + i].size();
	}
	// Together the two checks fix the limit from both sides: what is kept fits, and with the next
	// older message it would not. At least one message was dropped, because three times the limit
	// was sent, so the index below is valid.
	EXPECT_LE( cubKept, 1u << 20 );
	EXPECT_GT( cubKept + vecSent[cDropped - 1].size(), 1u << 20 );
}

TEST_F( Chat, RoomsAreJoinedAgainAndARefusalBlocksNothing )
{
	Service( "room-enter " + m_strRoom + " carol" );
	Join( m_idRoom );
	Play( "room-say " + m_strRoom + " carol str:\"hello\"" );

	// The source of a room outlasts a sign-out.
	Friends().SetPersonaState( k_EPersonaStateOffline );
	// Signing out of friends hides the states of the other members, but the client remembers that
	// it was in the room.
	EXPECT_EQ( Friends().GetFriendPersonaState( m_idCarol ), k_EPersonaStateOffline );
	Settle();
	Service( "room-leave " + m_strRoom + " carol" );
	Friends().SetPersonaState( k_EPersonaStateOnline );
	m_ui.WaitFor< ChatRoomEnterResult_t >();
	// Carol left while alice was away, so the list that comes with the new join must replace the
	// old one. Only alice herself is left in it.
	EXPECT_EQ( Friends().GetFriendCountFromSource( m_idRoom ), 1 );

	Reconnect( [&] { Service( "room-enter " + m_strRoom + " carol" ); } );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomEnterResult_t >().m_eResponse, 1 );
	// The "hello" from before the sign-out is still there, so joining again neither empties the
	// history nor stores the message twice.
	EXPECT_EQ( Friends().GetChatRoomMessagesCount( m_idRoom ), 1 );

	// Carol is inside when the limit becomes 1, so the automatic join is refused with 4. The
	// client must then treat the room as left, and an ordinary join has to work once the limit is
	// gone.
	Reconnect( [&] { Service( "room-limit " + m_strRoom + " 1" ); } );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomEnterResult_t >().m_eResponse, 4 );
	EXPECT_FALSE( Friends().SendChatMsg( m_idRoom, k_EChatEntryTypeChatMsg, "not in", 7 ) );
	Service( "room-limit " + m_strRoom + " 0" );
	EXPECT_EQ( Join( m_idRoom ).m_eResponse, 1 );
}

TEST_F( Chat, ARoomIsJoinedAgainIfTheLineBrokeDuringTheJoin )
{
	Join( m_idRoom );
	Friends().SetPersonaState( k_EPersonaStateOffline );
	Settle();

	// The service does not get to confirm that the user is online again.
	Service( "mute ClientPersonaState" );
	// The service receives this join but never answers it. The test waits for the second
	// ClientJoinChat, the first being the one of Join, so the line breaks while the request is
	// open.
	Service( "once ClientJoinChat silence" );
	EXPECT_TRUE( Friends().JoinChatRoom( m_idRoom ) );
	WaitForMessages( "ClientJoinChat", 2 );
	Reconnect( [&] { Service( "unmute ClientPersonaState" ); } );
	EXPECT_EQ( m_ui.WaitFor< ChatRoomEnterResult_t >().m_eResponse, 1 );
}

TEST_F( Chat, ARoomKeepsItsMembersWhenTheFriendsListArrivesLate )
{
	Service( "room-enter " + m_strRoom + " bob" );
	Join( m_idRoom );
	// An empty list makes everybody a stranger, but Bob and alice are still members of the room.
	// The source must keep both, and must still notice when Bob leaves.
	Play( "send ClientFriendsList" );
	EXPECT_EQ( Friends().GetFriendCountFromSource( m_idRoom ), 2 );
	Play( "room-leave " + m_strRoom + " bob" );
	EXPECT_EQ( Friends().GetFriendCountFromSource( m_idRoom ), 1 );
}

// The answer to the join arrives after the client has signed out, and the service then ends the stay.
TEST_F( Chat, ARoomIsJoinedAgainAfterAShortSignOut )
{
	// The three calls run in one visit to the engine, so the join has been asked for but not
	// answered when the user goes offline and returns.
	OnUser( [&]( CUser &user ) {
		user.UserFriends().GetChatRooms().JoinChatRoom( m_idRoom );
		user.UserFriends().SetPersonaState( k_EPersonaStateOffline );
		user.UserFriends().SetPersonaState( k_EPersonaStateOnline );
	} );
	Settle();
	WaitForService( "room-members " + m_strRoom, Text( m_idAlice ) );
}

TEST_F( Chat, AnOldReportDoesNotBringAUserBackOnline )
{
	Join( m_idRoom );
	Friends().SetPersonaState( k_EPersonaStateOffline );
	Settle();
	// The report says that alice is online, but she has signed out since. Taking it over would
	// change her state on the service and make the client join the room again, so the number of
	// joins must stay at 1.
	Play( "send ClientPersonaState 1=1 2={ 1=id:alice 2=1 }" );
	EXPECT_EQ( Friends().GetPersonaState(), k_EPersonaStateOffline );
	EXPECT_EQ( Service( "persona-of alice state" ), "0" );
	EXPECT_EQ( Service( "count ClientJoinChat" ), "1" );
}

TEST_F( Chat, AFriendWhoWasMetInARoomStaysOnlineAfterLeavingIt )
{
	Service( "mute ClientPersonaState" );
	Service( "room-enter " + m_strRoom + " carol" );
	Join( m_idRoom );
	Service( "unmute ClientPersonaState" );
	Service( "friends alice carol" );
	Play( "persona carol state=1" );
	// Carol is now known both as a friend and as a member of the room. Leaving the room takes away
	// only the second, so it must not set her to offline.
	Play( "room-leave " + m_strRoom + " carol" );
	EXPECT_EQ( Friends().GetFriendPersonaState( m_idCarol ), k_EPersonaStateOnline );
}

// Compares the source with a plain vector that removes by shifting, so a removal that moved the
// last user into the gap would be found. The order matters to callers that go through the users by
// index.
TEST( FriendSource, KeepsItsOrderWhileUsersComeAndGo )
{
	CFriendSource source;
	std::vector< CTavokID > vecModel;
	for ( uint32 i = 0; i < 3000; i++ )
	{
		// The ids run from 0 to 66 at most and repeat, so each one comes and goes many times.
		// Erasing reports whether the id was present, and that decides between removing it and
		// adding it.
		const CTavokID tavokID( i * i % 61 + i % 7 );
		if ( std::erase( vecModel, tavokID ) )
			source.Remove( tavokID );
		else
		{
			vecModel.push_back( tavokID );
			source.Add( { tavokID } );
		}
		ASSERT_EQ( source.Count(), int( vecModel.size() ) );
		// The condition on i is part of the loop's own condition, so the full comparison runs only
		// in every hundredth step.
		for ( int j = 0; i % 100 == 0 && j < source.Count(); j++ )
			ASSERT_EQ( source.GetUsers()[j].m_tavokID, vecModel[j] );
	}
}
}  // namespace

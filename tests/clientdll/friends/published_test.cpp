// One story, told by a game through each published version of the friends interface. Each step runs for the versions
// that have its methods.

#include "core1/interface.h"
#include "published/itavokclient.h"
#include "published/itavokfriends.h"
#include "tests/clientdll/friends/friendsworld.h"

namespace
{
constexpr uint32 k_unServerIP = 0x0A000001;

// Bob is a friend, in a game, and the owner of Alice's clan. Carol is a stranger.
class PublishedFriends : public CFriendsWorld
{
protected:
	PublishedFriends()
	{
		Service( "friends alice bob" );
		Service( "persona bob state=2 game=10 server=10.0.0.1:27015" );
		Service( "clan-rank club alice 3" );
		Service( "clan-rank club bob 1" );
		Service( "follow alice bob" );
		SignIn();
		StartGame();
	}

	// Each version is a new game, which leaves the account as it found it.
	template < class... TFriends >
	void PlayThrough()
	{
		( PlayOne< TFriends >(), ... );
	}

private:
	template < class TFriends >
	void PlayOne()
	{
		const std::string strVersion = TFriends::k_pchInterfaceVersion;
		SCOPED_TRACE( strVersion );
		CClient game = m_ui.NewPipe( k_nGame );
		auto *pClient = static_cast< ITavokClient012 * >( CreateInterface( ITavokClient012::k_pchInterfaceVersion, NULL ) );
		void *pvFriends = pClient->GetITavokFriends( game.GetUser(), game.GetPipe(), strVersion.c_str() );
		ASSERT_NE( pvFriends, nullptr );

		TFriends &friends = *static_cast< TFriends * >( pvFriends );
		Rename( game, friends, "Player " + strVersion.substr( strVersion.size() - 3 ) );
		ListFriends( friends );
		SeeTheGameAndPictures( friends );
		SeeTheClan( game, friends );
		WriteToBob( game, friends, strVersion );
		UseTheOverlay( friends );
		ShareTheGame( friends, strVersion );
		ChatInTheClan( game, friends, strVersion );

		if constexpr ( requires { friends.IsFollowing( m_idBob ); } )
		{
			EXPECT_TRUE( game.WaitForResult< IsFollowingResult_t >( friends.IsFollowing( m_idBob ) ).m_bFollowing );
			EXPECT_EQ( game.WaitForResult< FollowerCountResult_t >( friends.GetFollowerCount( m_idBob ) ).m_cFollowers, 1 );
			const auto page = game.WaitForResult< FollowingListResult_t >( friends.EnumerateFollowingList( 0 ) );
			EXPECT_EQ( page.m_rgTavokIDFollowed[0], m_idBob );
		}
	}

	void Rename( CClient &game, auto &friends, const std::string &strName )
	{
		if constexpr ( std::is_void_v< decltype( friends.SetPersonaName( "" ) ) > )
			friends.SetPersonaName( strName.c_str() );
		else
			EXPECT_TRUE( game.WaitForResult< SetPersonaNameResponse_t >( friends.SetPersonaName( strName.c_str() ) ).m_bSuccess );
		WaitUntil( [&] { return friends.GetPersonaName() == strName; } );  // a report of the last name may still be under way
		EXPECT_EQ( friends.GetPersonaState(), k_EPersonaStateOnline );
		EXPECT_EQ( TakeChanges( game, m_idAlice ) & k_EPersonaChangeName, k_EPersonaChangeName );
		WaitForService( "get alice persona", strName );
	}

	void ListFriends( auto &friends )
	{
		if constexpr ( requires { friends.GetFriendCount(); } )
		{
			EXPECT_EQ( std::pair( friends.GetFriendCount(), friends.GetBlockedFriendCount() ), std::pair( 1, 0 ) );
			EXPECT_EQ( friends.GetFriendByIndex( 0 ), m_idBob );
			EXPECT_TRUE( friends.HasFriend( m_idBob ) && !friends.HasFriend( m_idCarol ) );
		}
		else
		{
			EXPECT_EQ( friends.GetFriendCount( k_EFriendFlagFriend ), 1 );
			EXPECT_EQ( friends.GetFriendByIndex( 0, k_EFriendFlagFriend ), m_idBob );
			EXPECT_TRUE(
				friends.HasFriend( m_idBob, k_EFriendFlagFriend ) && !friends.HasFriend( m_idBob, k_EFriendFlagBlocked ) );
		}
		EXPECT_EQ( friends.GetFriendRelationship( m_idBob ), k_EFriendRelationshipFriend );
		EXPECT_EQ( friends.GetFriendPersonaState( m_idBob ), k_EPersonaStateBusy );
		EXPECT_STREQ( friends.GetFriendPersonaName( m_idBob ), "bob" );
		EXPECT_STREQ( friends.GetFriendPersonaNameHistory( m_idBob, 0 ), "bob" );
		if constexpr ( requires { friends.RequestUserInformation( m_idBob, true ); } )
		{
			EXPECT_FALSE( friends.RequestUserInformation( m_idBob, true ) );
		}
	}

	void SeeTheGameAndPictures( auto &friends )
	{
		FriendGamePlayed_t played;
		if constexpr ( requires { friends.GetFriendGamePlayed( m_idBob, &played ); } )
			EXPECT_TRUE( friends.GetFriendGamePlayed( m_idBob, &played ) );
		else
		{
			CGameID gameID;
			EXPECT_TRUE( friends.GetFriendGamePlayedFields( m_idBob, &gameID, &played.m_unGameIP, &played.m_usGamePort, NULL ) );
			played.m_gameID = gameID;
		}
		EXPECT_EQ( std::tuple( played.m_gameID.AppID(), played.m_unGameIP, played.m_usGamePort ),
			std::tuple( 10u, k_unServerIP, 27015 ) );

		if constexpr ( requires { friends.GetSmallFriendAvatar( m_idBob ); } )
		{
			EXPECT_EQ( WidthOf( friends.GetSmallFriendAvatar( m_idBob ) ), 32u );
		}
		if constexpr ( requires { friends.GetFriendAvatar( m_idBob, 1 ); } )
		{
			EXPECT_EQ( WidthOf( friends.GetFriendAvatar( m_idBob, 0 ) ), 32u );
			EXPECT_EQ( WidthOf( friends.GetFriendAvatar( m_idBob, 1 ) ), 64u );
		}
		if constexpr ( requires { friends.GetLargeFriendAvatar( m_idBob ); } )
		{
			EXPECT_EQ( WidthOf( friends.GetMediumFriendAvatar( m_idBob ) ), 64u );
			EXPECT_EQ( WidthOf( friends.GetLargeFriendAvatar( m_idBob ) ), 184u );
		}
	}

	void SeeTheClan( CClient &game, auto &friends )
	{
		if constexpr ( requires { friends.GetClanCount(); } )
		{
			EXPECT_EQ( friends.GetClanCount(), 1 );
			EXPECT_EQ( friends.GetClanByIndex( 0 ), m_idClan );
			EXPECT_STREQ( friends.GetClanName( m_idClan ), "club" );
			const int iLast = friends.GetFriendCountFromSource( m_idClan ) - 1;
			EXPECT_EQ( friends.GetFriendFromSourceByIndex( m_idClan, iLast ), m_idBob );
		}
		if constexpr ( requires { friends.IsUserInSource( m_idBob, m_idClan ); } )
		{
			EXPECT_TRUE( friends.IsUserInSource( m_idBob, m_idClan ) && !friends.IsUserInSource( m_idCarol, m_idClan ) );
		}
		if constexpr ( requires { friends.GetClanTag( m_idClan ); } )
		{
			EXPECT_STREQ( friends.GetClanTag( m_idClan ), "C" );
		}
		if constexpr ( requires { friends.GetClanOwner( m_idClan ); } )
		{
			EXPECT_EQ(
				game.WaitForResult< ClanOfficerListResponse_t >( friends.RequestClanOfficerList( m_idClan ) ).m_cOfficers, 1 );
			EXPECT_EQ( friends.GetClanOwner( m_idClan ), m_idBob );
			EXPECT_EQ( friends.GetClanOfficerByIndex( m_idClan, friends.GetClanOfficerCount( m_idClan ) - 1 ), m_idBob );
		}
		if constexpr ( requires { friends.DownloadClanActivityCounts( &m_idClan, 1 ); } )
		{
			const TavokAPICall_t hCall = friends.DownloadClanActivityCounts( &m_idClan, 1 );
			EXPECT_TRUE( game.WaitForResult< DownloadClanActivityCountsResult_t >( hCall ).m_bSuccess );
			int32 cOnline = 0, cInGame = 0, cChatting = 0;
			EXPECT_TRUE( friends.GetClanActivityCounts( m_idClan, &cOnline, &cInGame, &cChatting ) );
			EXPECT_GE( cInGame, 1 );
		}
	}

	// The versions 003 to 009 have no messages.
	void WriteToBob( CClient &game, auto &friends, const std::string &strText )
	{
		char rgchText[32] = {};
		EChatEntryType eType = {};
		Friends().ClearChatHistory( m_idBob );
		if constexpr ( requires { friends.ClearChatHistory( m_idBob ); } )
		{
			EXPECT_TRUE( friends.SendMsgToFriend( m_idBob, k_EChatEntryTypeChatMsg, strText.c_str(), strText.size() + 1 ) );
			friends.GetChatMessage( m_idBob, 0, rgchText, sizeof( rgchText ), &eType );
			EXPECT_EQ( rgchText, strText );
		}
		if constexpr ( requires { friends.SetListenForFriendsMessages( true ); } )
		{
			EXPECT_TRUE( friends.SetListenForFriendsMessages( true ) && friends.ReplyToFriendMessage( m_idBob, "hello" ) );
			Service( "send ClientFriendMsgIncoming 1=id:bob 2=1 4=str:\"" + strText + "\"" );
			EXPECT_EQ( game.WaitFor< InGameFriendChatMsg_t >().m_iMessageID, 1 );
			friends.GetFriendMessage( m_idBob, 1, rgchText, sizeof( rgchText ), &eType );
			EXPECT_EQ( rgchText, strText );
		}
	}

	void UseTheOverlay( auto &friends )
	{
		if constexpr ( requires { friends.ActivateGameOverlay( "" ); } )
		{
			friends.ActivateGameOverlay( "friends" );
			EXPECT_STREQ( m_ui.WaitFor< ActivateOverlayDialog_t >().m_rgchDialog, "friends" );
		}
		if constexpr ( requires { friends.ActivateGameOverlayToUser( "", m_idBob ); } )
		{
			friends.ActivateGameOverlayToUser( "chat", m_idBob );
			EXPECT_EQ( m_ui.WaitFor< ActivateOverlayDialog_t >().m_tavokID, m_idBob );

			constexpr bool k_bHasStoreFlag = requires
			{
				friends.ActivateGameOverlayToStore( 10, 2 );
			};
			if constexpr ( k_bHasStoreFlag )
				friends.ActivateGameOverlayToStore( 10, 2 );
			else
				friends.ActivateGameOverlayToStore( 10 );
			const ActivateOverlayDialog_t store = m_ui.WaitFor< ActivateOverlayDialog_t >();
			EXPECT_EQ( std::pair( store.m_nStoreAppID, store.m_nStoreFlag ), std::pair( 10u, k_bHasStoreFlag ? 2 : 0 ) );
		}
		if constexpr ( requires { friends.ActivateGameOverlayInviteDialog( m_idClan ); } )
		{
			friends.ActivateGameOverlayInviteDialog( CTavokID( 77 ) );
			EXPECT_STREQ( m_ui.WaitFor< ActivateOverlayDialog_t >().m_rgchDialog, "lobbyinvite" );
		}
	}

	void ShareTheGame( auto &friends, const std::string &strText )
	{
		if constexpr ( requires { friends.ClearRichPresence(); } )
		{
			EXPECT_TRUE( friends.SetRichPresence( "status", strText.c_str() ) );
			EXPECT_EQ( friends.GetFriendRichPresence( m_idAlice, "status" ), strText );
			EXPECT_STREQ( friends.GetFriendRichPresenceKeyByIndex( m_idAlice, 0 ), "status" );
			WaitForService( "rich-presence alice 480", "status=" + strText );
			friends.ClearRichPresence();
			EXPECT_EQ( friends.GetFriendRichPresenceKeyCount( m_idAlice ), 0 );

			EXPECT_TRUE( friends.InviteUserToGame( m_idBob, strText.c_str() ) );
			Settle();
			EXPECT_EQ( Service( "field ClientUDSInviteToGame -1 3" ), strText );

			const int cPlayedWith = friends.GetCoplayFriendCount();
			const CTavokID idPlayer( 5000 + cPlayedWith, k_EUniverseBeta, k_EAccountTypeIndividual );
			friends.SetPlayedWith( idPlayer );
			EXPECT_EQ( friends.GetCoplayFriend( cPlayedWith ), idPlayer );
			EXPECT_EQ( friends.GetFriendCoplayGame( idPlayer ), k_nGame );
		}
	}

	void ChatInTheClan( CClient &game, auto &friends, const std::string &strText )
	{
		if constexpr ( requires { friends.JoinClanChatRoom( m_idClan ); } )
		{
			const auto joined = game.WaitForResult< InGameClanChatJoinResult_t >( friends.JoinClanChatRoom( m_idClan ) );
			ASSERT_EQ( joined.m_EChatRoomEnterResponse, k_EChatRoomEnterResponseSuccess );
			EXPECT_EQ( friends.GetChatMemberByIndex( m_idClan, friends.GetClanChatMemberCount( m_idClan ) - 1 ), m_idAlice );
			EXPECT_TRUE( friends.SendClanChatMessage( m_idClan, strText.c_str() ) );

			char rgchText[32] = {};
			EChatEntryType eType = {};
			CTavokID idSender;
			const int iChatID = game.WaitFor< InGameClanChatMsg_t >().m_iMessageID;
			friends.GetClanChatMessage( m_idClan, iChatID, rgchText, sizeof( rgchText ), &eType, &idSender );
			EXPECT_EQ( std::pair( std::string( rgchText ), idSender ), std::pair( strText, m_idAlice ) );

			EXPECT_TRUE( friends.LeaveClanChatRoom( m_idClan ) );
			EXPECT_EQ( Friends().GetChatRoomCount(), 0 );
		}
	}

	uint32 WidthOf( int iImage )
	{
		uint32 nWidth = 0, nHeight = 0;
		m_ui.Utils().GetImageSize( iImage, &nWidth, &nHeight );
		return nWidth;
	}

	const CTavokID m_idClan = ID( "clan club tag=C" );
};

TEST_F( PublishedFriends, AGameWorksThroughEveryVersion )
{
	PlayThrough< ITavokFriends001, ITavokFriends002, ITavokFriends003, ITavokFriends004, ITavokFriends005, ITavokFriends006,
		ITavokFriends007, ITavokFriends008, ITavokFriends009, ITavokFriends010, ITavokFriends011, ITavokFriends012,
		ITavokFriends013 >();
}
}  // namespace

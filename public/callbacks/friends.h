#pragma once

// Callback records about friends, clans, the overlay, trading and following. Chat and voice are in chat.h.
// "UI" means the user's pipes that belong to no app.

#include "public/callbacks/callback.h"
#include "public/types/friends.h"

#pragma pack( push, 4 )

// To every pipe: something about a known user has changed. A changed nickname goes to the UI only.
struct PersonaStateChange_t
{
	static constexpr int k_iCallback = 304;
	alignas( 4 ) CTavokID m_tavokID;
	uint32 m_unChangeFlags = 0;  // of EPersonaChange
};
static_assert( sizeof( PersonaStateChange_t ) == 12 );

// The result of SetPersonaNameEx.
struct SetPersonaNameResponse_t
{
	static constexpr int k_iCallback = 347;
	bool m_bSuccess = false;       // the service has the name
	bool m_bLocalSuccess = false;  // this client has the name
	uint8 m_rgubPadding[2] = {};
	EResult m_eResult = {};
};
static_assert( sizeof( SetPersonaNameResponse_t ) == 8 );

// To every pipe: the full-size picture of a user or clan has arrived.
struct AvatarImageLoaded_t
{
	static constexpr int k_iCallback = 334;
	alignas( 4 ) CTavokID m_tavokID;
	int32 m_iImage = 0;
	uint32 m_nWidth = 0;
	uint32 m_nHeight = 0;
};
static_assert( sizeof( AvatarImageLoaded_t ) == 20 );

// The result of RequestPersonaNameHistory. It counts all users that were asked for in the same batch.
struct PersonaNameHistoryResult_t
{
	static constexpr int k_iCallback = 847;
	int32 m_cSucceeded = 0;
	int32 m_cFailed = 0;
};
static_assert( sizeof( PersonaNameHistoryResult_t ) == 8 );

// The result of RequestFriendProfileInfo.
struct FriendProfileInfoResult_t
{
	static constexpr int k_iCallback = 834;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	EResult m_eResult = {};
};
static_assert( sizeof( FriendProfileInfoResult_t ) == 12 );

// To the UI: a friend has published a status text.
struct FriendUserStatusPublished_t
{
	static constexpr int k_iCallback = 961;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	AppId_t m_nAppID = 0;
	char m_rgchStatus[512] = {};
};
static_assert( sizeof( FriendUserStatusPublished_t ) == 524 );

// To the pipes of the app, and to the UI: the rich presence of a user can be read.
struct FriendRichPresenceUpdate_t
{
	static constexpr int k_iCallback = 336;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( FriendRichPresenceUpdate_t ) == 12 );

// To the UI: the outcome of AddFriend or AddFriendByName.
struct FriendAdded_t
{
	static constexpr int k_iCallback = 803;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( FriendAdded_t ) == 12 );

// To the UI: a user asks for friendship, or a clan invites the user. The name and the small picture are there.
struct UserRequestingFriendship_t
{
	static constexpr int k_iCallback = 804;
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( UserRequestingFriendship_t ) == 8 );

// To the UI: the outcome of InviteFriendByEmail.
struct FriendInvited_t
{
	static constexpr int k_iCallback = 806;
	EResult m_eResult = {};
};
static_assert( sizeof( FriendInvited_t ) == 4 );

// To the UI: SetIgnoreFriend has succeeded. A failure is not reported.
struct FriendIgnored_t
{
	static constexpr int k_iCallback = 830;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokIDUser;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	bool m_bIgnored = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( FriendIgnored_t ) == 24 );

// To the UI: the arguments of NotifyUIOfMenuChange, from one window to the others.
struct FriendsMenuChange_t
{
	static constexpr int k_iCallback = 836;
	bool m_rgbFlags[4] = {};
};
static_assert( sizeof( FriendsMenuChange_t ) == 4 );

// To the UI: the outcome of CreateFriendsGroup.
struct FriendsGroupCreated_t
{
	static constexpr int k_iCallback = 842;
	EResult m_eResult = {};
	FriendsGroupID_t m_nGroupID = k_FriendsGroupIDInvalid;
	uint8 m_rgubPadding[2] = {};
};
static_assert( sizeof( FriendsGroupCreated_t ) == 8 );

// To the UI: the outcome of DeleteFriendsGroup.
struct FriendsGroupDeleted_t
{
	static constexpr int k_iCallback = 843;
	EResult m_eResult = {};
	FriendsGroupID_t m_nGroupID = k_FriendsGroupIDInvalid;
	uint8 m_rgubPadding[2] = {};
};
static_assert( sizeof( FriendsGroupDeleted_t ) == 8 );

// To the UI: the outcome of RenameFriendsGroup.
struct FriendsGroupRenamed_t
{
	static constexpr int k_iCallback = 844;
	EResult m_eResult = {};
};
static_assert( sizeof( FriendsGroupRenamed_t ) == 4 );

// To the UI: the outcome of AddFriendToGroup.
struct FriendsGroupMemberAdded_t
{
	static constexpr int k_iCallback = 845;
	EResult m_eResult = {};
};
static_assert( sizeof( FriendsGroupMemberAdded_t ) == 4 );

// To the UI: the outcome of RemoveFriendFromGroup.
struct FriendsGroupMemberRemoved_t
{
	static constexpr int k_iCallback = 846;
	EResult m_eResult = {};
};
static_assert( sizeof( FriendsGroupMemberRemoved_t ) == 4 );

// To the UI: the outcome of SetPlayerNickname.
struct PlayerNicknameSet_t
{
	static constexpr int k_iCallback = 848;
	EResult m_eResult = {};
};
static_assert( sizeof( PlayerNicknameSet_t ) == 4 );

// To the UI: a clan's record has changed. If a persona state brought the change, it goes to every pipe.
struct ClanInfoChanged_t
{
	static constexpr int k_iCallback = 819;
	alignas( 4 ) CTavokID m_tavokIDClan;
	bool m_bNameChanged = false;  // or the tag
	bool m_bAvatarChanged = false;
	bool m_bAccountFlagsChanged = false;
	uint8 m_ubPadding = 0;
};
static_assert( sizeof( ClanInfoChanged_t ) == 12 );

// To the UI: a clan has just posted an event or an announcement, or an event begins.
struct ClanEvent_t
{
	static constexpr int k_iCallback = 802;
	GID_t m_gidEvent = 0;
	alignas( 4 ) CTavokID m_tavokIDClan;
	char m_rgchHeadline[256] = {};
	RTime32 m_rtimeEvent = 0;
	CGameID m_gameID;
};
static_assert( sizeof( ClanEvent_t ) == 284 );

// The result of RequestClanOfficerList.
struct ClanOfficerListResponse_t
{
	static constexpr int k_iCallback = 335;
	alignas( 4 ) CTavokID m_tavokIDClan;
	int32 m_cOfficers = 0;
	bool m_bSuccess = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ClanOfficerListResponse_t ) == 16 );

// The result of DownloadClanActivityCounts.
struct DownloadClanActivityCountsResult_t
{
	static constexpr int k_iCallback = 341;
	bool m_bSuccess = false;
};
static_assert( sizeof( DownloadClanActivityCountsResult_t ) == 1 );

// To the UI: a game asks for a dialog or a web page in its overlay.
struct ActivateOverlayDialog_t
{
	static constexpr int k_iCallback = 801;
	char m_rgchDialog[2048] = {};     // or the web address
	alignas( 4 ) CTavokID m_tavokID;  // the user or lobby that the dialog is about
	AppId_t m_nStoreAppID = 0;
	uint32 m_bWebPage = 0;
	int32 m_nStoreFlag = 0;
};
static_assert( sizeof( ActivateOverlayDialog_t ) == 2068 );

// To every pipe: the overlay has opened or closed.
struct GameOverlayActivated_t
{
	static constexpr int k_iCallback = 331;
	bool m_bActive = false;
};
static_assert( sizeof( GameOverlayActivated_t ) == 1 );

// To every pipe: the user wants to play on another server.
struct GameServerChangeRequested_t
{
	static constexpr int k_iCallback = 332;
	char m_rgchServer[64] = {};
	char m_rgchPassword[64] = {};
};
static_assert( sizeof( GameServerChangeRequested_t ) == 128 );

// To the pipes of one app: the user wants to join a friend's lobby.
struct GameLobbyJoinRequested_t
{
	static constexpr int k_iCallback = 333;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDFriend;
};
static_assert( sizeof( GameLobbyJoinRequested_t ) == 16 );

// To the pipes of one app: the user wants to join a friend's game.
struct GameRichPresenceJoinRequested_t
{
	static constexpr int k_iCallback = 337;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	char m_rgchConnect[256] = {};
};
static_assert( sizeof( GameRichPresenceJoinRequested_t ) == 264 );

// To every pipe: the answer to RequestFriendsWhoPlayGame can be read.
struct FriendsWhoPlayGameUpdate_t
{
	static constexpr int k_iCallback = 833;
	CGameID m_gameID;
};
static_assert( sizeof( FriendsWhoPlayGameUpdate_t ) == 8 );

// To the UI: a friend, or a member of a shared clan, invites the user into a game.
struct GameInviteReceived_t
{
	static constexpr int k_iCallback = 835;
	alignas( 4 ) CTavokID m_tavokIDInviter;
	AppId_t m_nAppID = 0;
	char m_rgchConnect[256] = {};
};
static_assert( sizeof( GameInviteReceived_t ) == 268 );

// To the UI: another user wants to trade. TradeResponse answers.
struct TradeRequestProposed_t
{
	static constexpr int k_iCallback = 837;
	alignas( 4 ) CTavokID m_tavokIDOther;
	uint32 m_unTradeRequestID = 0;
};
static_assert( sizeof( TradeRequestProposed_t ) == 12 );

// The result of RequestTrade.
struct RequestTradeResult_t
{
	static constexpr int k_iCallback = 838;
	alignas( 4 ) CTavokID m_tavokIDOther;
	uint32 m_eTradeResponse = 0;  // of ETradeResponse
	uint32 m_unTradeRequestID = 0;
	uint32 m_cGuardRequiredDays = 0;
};
static_assert( sizeof( RequestTradeResult_t ) == 20 );

// To the UI: a trade session begins.
struct TradeSessionStarted_t
{
	static constexpr int k_iCallback = 839;
	alignas( 4 ) CTavokID m_tavokIDOther;
};
static_assert( sizeof( TradeSessionStarted_t ) == 8 );

// To the UI: the result of a trade request for which no call waits.
struct TradeResultNotice_t
{
	static constexpr int k_iCallback = 840;
	alignas( 4 ) CTavokID m_tavokIDOther;
	uint32 m_eTradeResponse = 0;
	uint32 m_unTradeRequestID = 0;
};
static_assert( sizeof( TradeResultNotice_t ) == 16 );

// The result of GetFollowerCount.
struct FollowerCountResult_t
{
	static constexpr int k_iCallback = 344;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokID;
	int32 m_cFollowers = 0;
};
static_assert( sizeof( FollowerCountResult_t ) == 16 );

// The result of IsFollowing.
struct IsFollowingResult_t
{
	static constexpr int k_iCallback = 345;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokID;
	bool m_bFollowing = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( IsFollowingResult_t ) == 16 );

// The result of EnumerateFollowingList: one page.
struct FollowingListResult_t
{
	static constexpr int k_iCallback = 346;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_rgTavokIDFollowed[50] = {};
	int32 m_cReturned = 0;
	int32 m_cTotal = 0;  // over all pages
};
static_assert( sizeof( FollowingListResult_t ) == 412 );

#pragma pack( pop )

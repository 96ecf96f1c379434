#pragma once

// Friends, chat and presence of one client user. It keeps the user's own persona and what the service reports about other
// users, clans and chat rooms, and it implements IClientFriends.
//
// The service pushes, and callers read a local copy:
//
//	a message ─ its handler in jobs/ ─ changes a record ─ posts a callback, such as PersonaStateChange_t
//	a game gets the callback ─ GetFriendPersonaName( tavokID ) ─ reads the record
//
// A method that changes something at the service sends a request, and the copy changes when the service confirms it.
//
//  - Everything belongs to the main loop.
//  - What belongs to the account stands in FriendsState_t, which is dropped when another account logs on.
//  - Any string argument of an interface method may be NULL. An unknown user, clan or room gives "", 0 or false.
//  - A "limited" method draws on one allowance of 5,000 actions in 250 seconds, and fails when that is used up.
//  - A "friend source" is a clan, chat room or game server through which the user knows other users.
//
// The methods are grouped by subject, and each group names its source file. The methods that are not overrides serve the
// user object and the message handlers.

#include "clientdll/friends/friendsstate.h"
#include "clientdll/friends/richpresence.h"
#include "clientdll/voice/ip2pvoice.h"
#include "common/jobs/scheduledfunction.h"
#include "common/ratelimiter.h"
#include "interfaces/clientfriendsforwards.h"

class CInGameChat;
class CUser;
enum EAvatarSize : int32;

class CUserFriends final : public CClientFriendsForwards< CUserFriends >, public IP2PVoiceHelper, public CUserPart
{
public:
	explicit CUserFriends( CUser *pUser );
	~CUserFriends();  // the voice system must have been detached

	// Life and settings (userfriends.cpp).

	void SaveUserSettings() { SaveCoplayList( GetAccount() ); }  // writes the co-play file if the list has changed
	void OnLogOnStarted() { m_state.m_bFriendsListReceived = false; }
	void OnLogonAccepted();  // also after a reconnect
	void DumpFriends();
	void Validate( CValidator &validator, const char *pchName );

	uint32 GetUserRestrictions() override { return m_state.m_unUserRestrictions; }
	void SetUserRestrictions( uint32 unRestrictions ) { m_state.m_unUserRestrictions = unRestrictions; }
	bool BChatRestricted() const { return m_state.m_unUserRestrictions & k_EUserRestrictionNoChat; }
	bool BIsOwnID( CTavokID tavokID ) const;  // in any instance

	// The user's own name and state (userfriends.self.cpp). The setters are limited.

	const char *GetPersonaName() override { return m_state.m_sPersonaName; }
	void SetPersonaName( const char *pchName ) override { SetPersonaNameEx( pchName, false ); }
	TavokAPICall_t SetPersonaNameEx( const char *pchName, bool bNeedAPICall ) override;
	bool IsPersonaNameSet() override;
	EPersonaState GetPersonaState() override;  // offline unless the user is logged on
	void SetPersonaState( EPersonaState ePersonaState ) override;
	bool NotifyUIOfMenuChange( bool b1, bool b2, bool b3, bool b4 ) override;

	// The user can change the name on another computer too, so the service's last word is the user's name.
	void AdoptPersonaName( const char *pchName );       // from the answer to a change, or from the settings
	void OnOwnNameReported( const char *pchName );      // from a persona state; it can be a mere default
	void OnAccountNameReceived( const char *pchName );  // "" if the message about the account has none

	void SetFacebookInfo( uint64 ulFacebookID, const char *pchFacebookName );
	void ChangeStatus( bool bForce = false );  // see CCMInterface::ChangeStatus

	// Called every second. An idle user who is online becomes away, then snoozes, and comes back with the first input. Any
	// other state that the user has chosen is left alone.
	void ApplyIdleTime( uint32 cSecIdle );

	// The user is signed in to friends while the service shows the user as online. Signing in joins the rooms again, and
	// repeats what the service forgets with a session: subscriptions and rich presence. Signing out shows everybody else as
	// offline and empties the rooms. It also gives up joins that began before the sign-in, which the service may not answer
	// any more; so call it whenever the connection is lost.
	void OnFriendsSignIn();
	void OnFriendsSignOut();

	// Known users (userfriends.users.cpp). The lists leave out the local user. Their flags are EFriendFlags.

	int32 GetFriendCount( int32 iFriendFlags ) override;  // -1 until the friends list has arrived
	CTavokID GetFriendByIndex( int32 iFriend, int32 iFriendFlags ) override;
	int32 GetOnlineFriendCount() override { return CountOnlineFriends( false ); }
	int32 GetOnlineConsoleFriendCount() override { return CountOnlineFriends( true ); }
	bool HasFriend( CTavokID tavokID, int32 iFriendFlags ) override;
	EFriendRelationship GetFriendRelationship( CTavokID tavokID ) override;
	EPersonaState GetFriendPersonaState( CTavokID tavokID ) override;
	const char *GetFriendPersonaName( CTavokID tavokID ) override;
	uint32 GetFriendPersonaStateFlags( CTavokID tavokID ) override;
	bool GetFriendGamePlayed( CTavokID tavokID, FriendGamePlayed_t *pPlayed ) override;
	const char *GetFriendGamePlayedExtraInfo( CTavokID tavokID ) override;
	CTavokID GetFriendGameServer( CTavokID tavokID ) override;
	bool IsFriendGameOnConsole( CTavokID tavokID ) override;
	FriendSessionStateInfo_t GetFriendSessionStateInfo( CTavokID tavokID ) override;
	uint32 GetFriendRestrictions( CTavokID tavokID ) override;
	RTime32 GetFriendLastLogonTime( CTavokID tavokID ) override;
	RTime32 GetFriendLastLogoffTime( CTavokID tavokID ) override;
	const char *GetFriendFacebookName( CTavokID tavokID ) override;
	uint64 GetFriendFacebookID( CTavokID tavokID ) override;

	// Returns true if data is missing. It is then asked for within 5 seconds, together with all other missing data.
	bool RequestUserInformation( CTavokID tavokID, bool bRequireNameOnly ) override;
	void SubscribeToPersonaStateFeed( CTavokID tavokID, bool bSubscribe ) override;

	// Values about a user or clan in the local settings. The getter's string is valid until its next call.
	void SetFriendRegValue( CTavokID tavokID, const char *pchKey, const char *pchValue ) override;
	const char *GetFriendRegValue( CTavokID tavokID, const char *pchKey ) override;
	bool DeleteFriendRegValue( CTavokID tavokID, const char *pchKey ) override;

	// Returns NULL for an unknown user. An id that is not a valid user's also asserts, or warns the calling game.
	ClFriend_t *GetClFriendByTavokID( CTavokID tavokID );
	ClFriend_t *FindClFriend( CTavokID tavokID );  // accepts any id without a report
	void ReportInvalidUser( const char *pchMethod, CTavokID tavokID );
	CUtlVector< CTavokID > GetFriendsInApp( AppId_t nAppID ) const;  // who play it now

	// A new record starts with the name and picture of the local settings. An existing one is returned as it is.
	ClFriend_t *FindOrCreateClFriend( CTavokID tavokID );

	// Announces and clears the record's change flags. Does nothing for NULL, or if there are none.
	void PostPersonaStateCallback( ClFriend_t *pFriend );
	void SetFriendPersonaName( ClFriend_t *pFriend, const char *pchName );
	bool BShouldRequestFriendData( CTavokID tavokID, bool bNameOnly );

	// Asks the service for all missing data of users and clans: in 1 ms, or else within 5 seconds.
	void ScheduleRequestFriendsDetails( bool bNow );

	// Before a complete friends list: drops all clans and groups, all sources but the rooms that the user is in, and all users
	// but the local one and those whom RequestUserInformation awaits. Conversations stay.
	void ClearFriendsList();
	void OnFriendsListApplied();

	// Relationships (userfriends.relationships.cpp). All need a logon. Adding, inviting and ignoring are limited.

	bool AddFriend( CTavokID tavokID ) override;
	int32 AddFriendByName( const char *pchName ) override;
	bool InviteFriendByEmail( const char *pchEmail ) override;
	bool SetIgnoreFriend( CTavokID tavokID, bool bIgnore ) override;
	bool RemoveFriend( CTavokID tavokID ) override;
	bool HideFriend( CTavokID tavokID, bool bHide ) override;
	bool ReportChatDeclined( CTavokID tavokID ) override;

	// Announces the friend requests and clan invitations that are ready, if a user interface shows friends.
	void PostOutstandingRequestFriendshipCallbacks();

	// Pictures (userfriends.avatars.cpp), of users and of clans. The large one is -1 until AvatarImageLoaded_t.

	int32 GetSmallFriendAvatar( CTavokID tavokID ) override;
	int32 GetMediumFriendAvatar( CTavokID tavokID ) override;
	int32 GetLargeFriendAvatar( CTavokID tavokID ) override;

	// These take a new hash and fetch the small and medium pictures. They return true if the small one is at hand.
	bool SetClFriendAvatar( ClFriend_t *pFriend, const AvatarHash_t &hash );
	bool SetClClanAvatar( ClClan_t *pClan, const AvatarHash_t &hash );
	void StoreAvatarHash( CTavokID tavokID, const AvatarHash_t &hash );  // in the local settings

	// Former names (userfriends.names.cpp).

	// Reads the names that this client has seen, newest first.
	const char *GetFriendPersonaNameHistory( CTavokID tavokID, int32 iName ) override;

	// The requests of one frame share one message, and so one call handle.
	TavokAPICall_t RequestPersonaNameHistory( CTavokID tavokID ) override;

	// Reads the service's list, and requests it if it is missing or old. Returns NULL if there is no such name.
	const char *GetFriendPersonaNameHistoryAndDate( CTavokID tavokID, int32 iName, RTime32 *prtimeSince ) override;

	// Friends groups and nicknames (userfriends.groups.cpp). A confirmed change other than a new name ends all enumerations.

	bool CreateFriendsGroup( const char *pchName ) override;
	bool DeleteFriendsGroup( FriendsGroupID_t nGroupID ) override;
	bool RenameFriendsGroup( const char *pchName, FriendsGroupID_t nGroupID ) override;
	bool AddFriendToGroup( CTavokID tavokID, FriendsGroupID_t nGroupID ) override;
	bool RemoveFriendFromGroup( CTavokID tavokID, FriendsGroupID_t nGroupID ) override;
	bool IsFriendMemberOfFriendsGroup( CTavokID tavokID, FriendsGroupID_t nGroupID ) override;
	int16 GetFriendsGroupCount() override { return m_state.m_groups.m_mapNames.Count(); }
	FriendsGroupID_t GetFriendsGroupIDByIndex( int16 iGroup ) override;
	const char *GetFriendsGroupName( FriendsGroupID_t nGroupID ) override;  // NULL for an unknown group
	int16 GetFriendsGroupMembershipCount( FriendsGroupID_t nGroupID ) override;
	CTavokID GetFirstFriendsGroupMember( FriendsGroupID_t nGroupID ) override;
	CTavokID GetNextFriendsGroupMember( FriendsGroupID_t nGroupID ) override;
	int16 GetGroupFriendsMembershipCount( CTavokID tavokID ) override;
	FriendsGroupID_t GetFirstGroupFriendsMember( CTavokID tavokID ) override;
	FriendsGroupID_t GetNextGroupFriendsMember( CTavokID tavokID ) override;
	const char *GetPlayerNickname( CTavokID tavokID ) override;  // NULL if there is none
	bool SetPlayerNickname( CTavokID tavokID, const char *pchNickname ) override;

	FriendsGroups_t &GetFriendsGroups() { return m_state.m_groups; }
	void RemoveFriendFromAllGroups( CTavokID tavokID );  // sends one request for each group
	void SetPlayerNicknameLocal( CTavokID tavokID, const char *pchNickname );
	void RemovePlayerNicknameLocal( CTavokID tavokID ) { m_state.m_mapPlayerNicknames.Remove( tavokID ); }
	void ClearPlayerNicknames() { m_state.m_mapPlayerNicknames.RemoveAll(); }

	// Messages between two users (userfriends.messages.cpp). Sending needs a logon, and is limited.

	int32 GetChatMessagesCount( CTavokID tavokID ) override;
	int32 GetChatMessage( CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType,
		CTavokID *pTavokIDChatter ) override;
	bool SendMsgToFriend( CTavokID tavokID, EChatEntryType eType, const void *pvData, int32 cubData ) override;
	void ClearChatHistory( CTavokID tavokID ) override;
	bool SetListenForFriendsMessages( bool bListen ) override;
	bool ReplyToFriendMessage( CTavokID tavokID, const char *pchText ) override;
	int32 GetFriendMessage( CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType ) override;

	void OnFriendMessage( CTavokID tavokID, EChatEntryType eType, bool bLimitedAccount, const void *pvData, int cubData );

	// Stores and announces what the local user has written, here or in another session.
	void EchoFriendMessage( CTavokID tavokID, EChatEntryType eType, const void *pvData, int cubData );

	// Clans (userfriends.clans.cpp). The "known" ones have any relationship; the others have the user as a member.

	int32 GetKnownClanCount() override { return m_state.m_vecClClans.Count(); }
	CTavokID GetKnownClanByIndex( int32 iClan ) override;
	int32 GetClanCount() override;
	CTavokID GetClanByIndex( int32 iClan ) override;
	const char *GetClanName( CTavokID tavokIDClan ) override;
	const char *GetClanTag( CTavokID tavokIDClan ) override;
	EClanRelationship GetClanRelationship( CTavokID tavokIDClan ) override;
	bool IsClanPublic( CTavokID tavokIDClan ) override;
	bool IsClanLarge( CTavokID tavokIDClan ) override;
	bool InviteFriendToClan( CTavokID tavokIDFriend, CTavokID tavokIDClan ) override;
	bool AcknowledgeInviteToClan( CTavokID tavokIDClan, bool bAccept ) override;
	bool GetFriendActivityCounts( int32 *pcOnline, int32 *pcInGame, bool bSkipGrouped ) override;
	bool GetFriendsGroupActivityCounts( FriendsGroupID_t nGroupID, int32 *pcOnline, int32 *pcInGame ) override;
	bool GetClanActivityCounts( CTavokID tavokIDClan, int32 *pcOnline, int32 *pcInGame, int32 *pcChatting ) override;
	TavokAPICall_t DownloadClanActivityCounts( const CTavokID *pTavokIDClans, int32 cClans ) override;

	ClClan_t *GetClClanByTavokID( CTavokID tavokIDClan );
	ClClan_t *FindOrAddClClan( CTavokID tavokIDClan );  // a new one is last in the list until SortClClans
	void SortClClans();
	void SetClanRelationship( ClClan_t *pClan, EClanRelationship eRelationship );

	// Stores the event, and announces it when it begins.
	void AddClanEvent( GID_t gidEvent, CTavokID tavokIDClan, RTime32 rtimeEvent, const char *pchHeadline, CGameID gameID );
	void PostClanEvent( GID_t gidEvent, CTavokID tavokIDClan, RTime32 rtimeEvent, const char *pchHeadline, CGameID gameID );

	// Friend sources (userfriends.sources.cpp). A clan's officers are the users of its source that have such a rank.

	int32 GetFriendCountFromSource( CTavokID tavokIDSource ) override;
	CTavokID GetFriendFromSourceByIndex( CTavokID tavokIDSource, int32 iFriend ) override;
	bool IsUserInSource( CTavokID tavokID, CTavokID tavokIDSource ) override;
	EClanRank GetFriendClanRank( CTavokID tavokID, CTavokID tavokIDClan ) override;
	TavokAPICall_t RequestClanOfficerList( CTavokID tavokIDClan ) override;
	CTavokID GetClanOwner( CTavokID tavokIDClan ) override;
	int32 GetClanOfficerCount( CTavokID tavokIDClan ) override;
	CTavokID GetClanOfficerByIndex( CTavokID tavokIDClan, int32 iOfficer ) override;

	// The caller announces these changes with PostPersonaStateCallback.
	void AddFriendToSource( CTavokID tavokID, CTavokID tavokIDSource );
	void RemoveFriendFromSource( CTavokID tavokID, CTavokID tavokIDSource );

	void RemoveClFriendSource( CTavokID tavokIDSource );  // announces the change of each of its users
	void SetFriendClanRank( CTavokID tavokID, CTavokID tavokIDClan, EClanRank eRank );

	// Chat rooms (userfriends.chatrooms.cpp). Joining, inviting and sending are limited.

	bool JoinChatRoom( CTavokID tavokIDChat ) override { return BJoinChatRoom( tavokIDChat, true ); }
	void LeaveChatRoom( CTavokID tavokIDChat ) override;
	void CreateChatRoom( int32 eType, uint64 ulGameID, const char *pchName, int32 eLobbyType, CTavokID tavokIDClan,
		CTavokID tavokIDFriend, CTavokID tavokIDInvited, uint32 unPermissions1, uint32 unPermissions2,
		uint32 unPermissions3 ) override;
	bool InviteUserToChatRoom( CTavokID tavokIDChat, CTavokID tavokID ) override;
	bool SendChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int32 cubData ) override;
	int32 GetChatRoomMessagesCount( CTavokID tavokIDChat ) override;
	int32 GetChatRoomEntry( CTavokID tavokIDChat, int32 iChatID, CTavokID *pTavokIDSender, void *pvData, int32 cubData,
		EChatEntryType *peType ) override;
	void ClearChatRoomHistory( CTavokID tavokIDChat ) override;
	bool KickChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	bool BanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	bool UnBanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	bool SetChatRoomType( CTavokID tavokIDChat, int32 eLobbyType ) override;
	bool SetChatRoomModerated( CTavokID tavokIDChat, bool bModerated ) override;
	bool TerminateChatRoom( CTavokID tavokIDChat ) override;
	bool GetChatRoomLockState( CTavokID tavokIDChat, bool *pbLocked ) override;
	bool GetChatRoomPermissions( CTavokID tavokIDChat, uint32 *prgfPermissions ) override;
	bool BChatRoomModerated( CTavokID tavokIDChat ) override;
	int32 GetChatRoomCount() override { return m_state.m_vecPClChatRooms.Count(); }
	CTavokID GetChatRoomByIndex( int32 iRoom ) override;
	const char *GetChatRoomName( CTavokID tavokIDChat ) override;
	bool BGetChatRoomMemberDetails(
		CTavokID tavokIDChat, CTavokID tavokIDMember, uint32 *punDetails, uint32 *punDetails2 ) override;

	// Like JoinChatRoom, but for a room that has a record, the caller says whether the user interface is to show it.
	bool BJoinChatRoom( CTavokID tavokIDChat, bool bOpenWindow );

	// These only carry data between the windows of the user interface. A dialog belongs to a room or to a user.
	bool SerializeChatRoomDlg( CTavokID tavokID, const void *pvData, int32 cubData ) override;
	int32 GetSizeOfSerializedChatRoomDlg( CTavokID tavokID ) override;
	bool GetSerializedChatRoomDlg( CTavokID tavokID, void *pvData, int32 cubData, int32 *pcubData ) override;
	bool ClearSerializedChatRoomDlg( CTavokID tavokID ) override;
	bool NotifyChatRoomDlgsOfUIChange( CTavokID tavokIDChat, bool b1, bool b2, bool b3, bool b4 ) override;
	void OpenChatDialog( CTavokID tavokID ) override;

	// What the service's messages do to a room (userfriends.chatevents.cpp). The voice system is kept in step.

	ClChatRoom_t *GetClChatRoomByTavokID( CTavokID tavokIDChat );
	ClChatRoom_t *AddClChatRoom( CTavokID tavokIDChat );
	void RemoveClChatRoom( CTavokID tavokIDChat );
	void AddClChatMember( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails );
	void RemoveAllChatMembers( ClChatRoom_t *pRoom );  // they stay in the room's friend source
	void OnChatRoomEntered( ClChatRoom_t *pRoom );     // after its members have been added
	void ReportChatRoomEnterResult( const ChatRoomEnterResult_t &result );

	// Limited. Returns false, storing nothing, if it is refused.
	[[nodiscard]] bool BAddChatRoomEntry(
		ClChatRoom_t *pRoom, CTavokID tavokIDSender, EChatEntryType eType, const void *pvData, int cubData, int *piChatID );

	// If the local user was kicked or banned, this deletes the room.
	void UpdateChatMemberState(
		ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, uint32 unDetails, CTavokID tavokIDMakingChange );
	void UpdateChatMemberInfo( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails, uint32 rgfPermissions );
	void SetChatMemberSpeaking( ClChatRoom_t *pRoom, CTavokID tavokIDMember, bool bSpeaking );

	// Clan chat for games (userfriends.clanchat.cpp); see CInGameChat. Each takes the id of a clan or of its room.

	TavokAPICall_t JoinClanChatRoom( CTavokID tavokIDClan ) override;
	bool LeaveClanChatRoom( CTavokID tavokIDClan ) override;
	int32 GetClanChatMemberCount( CTavokID tavokIDClan ) override;
	CTavokID GetChatMemberByIndex( CTavokID tavokIDClan, int32 iMember ) override;
	bool SendClanChatMessage( CTavokID tavokIDClan, const char *pchText ) override;
	int32 GetClanChatMessage( CTavokID tavokIDClan, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType,
		CTavokID *pTavokIDSender ) override;
	bool IsClanChatAdmin( CTavokID tavokIDClan, CTavokID tavokID ) override;
	bool IsClanChatWindowOpenInTavok( CTavokID tavokIDClan ) override;
	bool OpenClanChatWindowInTavok( CTavokID tavokIDClan ) override;
	bool CloseClanChatWindowInTavok( CTavokID tavokIDClan ) override;

	void NotifyInGameChatsOfJoin( ClChatRoom_t *pRoom );

	// Playing together (userfriends.games.cpp). The co-play list has the last 100 users that the user has played with.

	int32 GetCoplayFriendCount() override { return m_state.m_mapCoplayEvents.Count(); }
	CTavokID GetCoplayFriend( int32 iCoplayFriend ) override;
	RTime32 GetFriendCoplayTime( CTavokID tavokID ) override;
	AppId_t GetFriendCoplayGame( CTavokID tavokID ) override;
	void SetPlayedWith( CTavokID tavokID ) override;
	void RequestFriendsWhoPlayGame( CGameID gameID ) override;
	uint32 GetCountFriendsWhoPlayGame( CGameID gameID ) override;
	CTavokID GetFriendWhoPlaysGame( uint32 iFriend, CGameID gameID ) override;
	bool InviteUserToGame( CTavokID tavokID, const char *pchConnect ) override;

	void UpdateFriendsWhoPlayGame( CGameID gameID, CUtlVector< CTavokID > vecFriendIDs );

	// Each of these only posts a callback, from one process of the client to another.
	void ActivateGameOverlay( const char *pchDialog ) override { ActivateGameOverlayToUser( pchDialog, CTavokID() ); }
	void ActivateGameOverlayToUser( const char *pchDialog, CTavokID tavokID ) override;
	void ActivateGameOverlayToWebPage( const char *pchURL ) override;
	void ActivateGameOverlayToStore( AppId_t nAppID, int32 nStoreFlag ) override;
	void ActivateGameOverlayInviteDialog( CTavokID tavokIDLobby ) override;
	void NotifyGameOverlayStateChanged( bool bActive ) override;
	void NotifyGameServerChangeRequested( const char *pchServer, const char *pchPassword ) override;
	bool NotifyLobbyJoinRequested( AppId_t nAppID, CTavokID tavokIDLobby, CTavokID tavokIDFriend ) override;
	bool NotifyRichPresenceJoinRequested( AppId_t nAppID, CTavokID tavokIDFriend, const char *pchConnect ) override;

	// What a game publishes about its player.
	CRichPresence &GetRichPresence() { return m_richPresence; }

	// Call it when the user's lobbies may have changed. It shows friends the lobby that they can join, or none.
	void UpdateGameDataBlobLobby( AppId_t nAppID );

	// Profiles, trading and following (userfriends.community.cpp). The client keeps only the profiles.

	TavokAPICall_t RequestFriendProfileInfo( CTavokID tavokID ) override;
	const char *GetFriendProfileInfo( CTavokID tavokID, const char *pchKey ) override;
	TavokAPICall_t RequestTrade( CTavokID tavokID ) override;
	void TradeResponse( uint32 unTradeRequestID, bool bAccept ) override;
	void CancelTradeRequest( CTavokID tavokID ) override;
	TavokAPICall_t GetFollowerCount( CTavokID tavokID ) override;
	TavokAPICall_t IsFollowing( CTavokID tavokID ) override;
	TavokAPICall_t EnumerateFollowingList( uint32 iStart ) override;

	// Voice (userfriends.voice.cpp). There is no voice system if the engine forbids one or none can be made.

	void AttachVoiceSystem();
	void DetachVoiceSystem();
	IP2PVoiceSystem *GetVoiceSystem() const { return m_pVoiceSystem; }
	void OnP2PIntroducerMessage( CTavokID tavokIDHeader, const MsgClientP2PIntroducerData_t &body );

	void VoiceCall( CTavokID tavokIDLocal, CTavokID tavokIDFriend ) override;  // VoiceCallPlaced_t brings the handle
	HVoiceCall FindFriendVoiceChatHandle( CTavokID tavokIDFriend ) override;
	void SetInGameVoiceSpeaking( CTavokID tavokIDUnused, bool bSpeaking ) override;  // on while any pipe says so

	void SetPushToTalkEnabled( bool bEnable ) override;
	bool IsPushToTalkEnabled() override { return m_state.m_bUsePushToTalk; }
	void SetPushToTalkKey( int32 nKey ) override;
	int32 GetPushToTalkKey() override { return m_state.m_nPushToTalkKey; }
	bool IsPushToTalkKeyDown() override { return m_bPushToTalkKeyDown; }

	void StartChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID ) override;
	void EndChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID ) override;
	int32 GetChatRoomVoiceTotalSlotCount( CTavokID tavokIDChat ) override;
	int32 GetChatRoomVoiceUsedSlotCount( CTavokID tavokIDChat ) override;
	CTavokID GetChatRoomVoiceUsedSlot( CTavokID tavokIDChat, int32 iSlot ) override;
	int32 GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokID ) override;
	bool BChatRoomHasAvailableVoiceSlots( CTavokID tavokIDChat ) override;
	bool BIsChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID ) override;

	// Passed to the IP2PVoiceSingleton of the process.
	void ReinitAudio() override;
	void SetAutoReflectVoice( bool bReflect ) override;
	void SetMicBoost( bool bBoost ) override;
	bool GetMicBoost() override;
	bool HasHardwareMicBoost() override;
	const char *GetMicDeviceName() override;

	// Passed to the voice system. Without a voice system they return 1.
	float GetVoiceMicrophoneVolume() override;
	float GetVoiceSpeakerVolume() override;
	float GetChatRoomPeakSample( CTavokID tavokIDChat, CTavokID tavokID, bool bIncoming ) override;

	// Passed to the voice system. Without a voice system they do nothing, and return 0 or false.
#define VOICE_FORWARD( Result, Name, parameters, arguments )                                                                     \
	Result Name parameters override                                                                                              \
	{                                                                                                                            \
		return m_pVoiceSystem ? m_pVoiceSystem->Name arguments : Result();                                                       \
	}
	// clang-format off
	VOICE_FORWARD( void, VoiceAnswer, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( void, VoiceHangUp, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( void, VoicePutOnHold, ( HVoiceCall hCall, bool bHold ), ( hCall, bHold ) )
	VOICE_FORWARD( void, SendResumeRequest, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( void, StartTalking, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( void, EndTalking, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( bool, VoiceIsValid, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( int32, GetCallState, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( bool, BVoiceIsLocalOnHold, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( bool, BVoiceIsRemoteOnHold, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( bool, BCanSend, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( bool, BCanReceive, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( float, TimeSinceLastVoiceDataReceived, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( float, TimeSinceLastVoiceDataSend, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( float, GetEstimatedBitsPerSecond, ( HVoiceCall hCall, bool bIncoming ), ( hCall, bIncoming ) )
	VOICE_FORWARD( float, GetPeakSample, ( HVoiceCall hCall, bool bIncoming ), ( hCall, bIncoming ) )
	VOICE_FORWARD( void, SetVoiceSpeakerVolume, ( float flVolume ), ( flVolume ) )
	VOICE_FORWARD( void, SetVoiceMicrophoneVolume, ( float flVolume ), ( flVolume ) )
	VOICE_FORWARD( void, SetAutoAnswer, ( bool bAutoAnswer ), ( bAutoAnswer ) )
	VOICE_FORWARD( void, SetDoNotDisturb, ( bool bDoNotDisturb ), ( bDoNotDisturb ) )
	VOICE_FORWARD( void, SetPortTypes, ( uint32 unPortTypes ), ( unPortTypes ) )
	VOICE_FORWARD( void, EnableVoiceNotificationSounds, ( bool bEnable ), ( bEnable ) )
	VOICE_FORWARD( void, EnableVoiceCalibration, ( bool bEnable ), ( bEnable ) )
	VOICE_FORWARD( bool, IsVoiceCalibrating, (), () )
	VOICE_FORWARD( float, GetVoiceCalibrationSamplePeak, (), () )
	VOICE_FORWARD( bool, VoiceIsAvailable, (), () )
	VOICE_FORWARD( bool, IsInGameVoiceSpeaking, (), () )
	VOICE_FORWARD( void, ChatRoomVoiceRetryConnections, ( CTavokID tavokIDChat ), ( tavokIDChat ) )
	VOICE_FORWARD( void, TestVoiceDisconnect, ( HVoiceCall hCall ), ( hCall ) )
	VOICE_FORWARD( void, TestChatRoomPeerDisconnect, ( CTavokID tavokIDChat, CTavokID tavokID ), ( tavokIDChat, tavokID ) )
	VOICE_FORWARD( void, TestVoicePacketLoss, ( float flFraction ), ( flFraction ) )
	// clang-format on
#undef VOICE_FORWARD

	// IP2PVoiceHelper
	void SendIntroducerMessage( const void *pvData, uint32 cubData ) override;
	void OnIncomingVoiceCall( HVoiceCall hCall, CTavokID tavokIDRemote, CTavokID tavokIDChat, bool bReply ) override;
	void OnVoiceCallEnded( HVoiceCall hCall, uint32 unCode ) override;
	void OnVoiceResumeRequested( HVoiceCall hCall ) override;
	void OnChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokIDMember ) override;
	void ReportVoiceCallStats( HVoiceCall hCall, const VoiceCallStats_t &stats ) override;
	bool BAcceptCallFrom( CTavokID tavokIDRemote ) override;
	void OnP2PConnectionTypeChanged( int eNewType, int eOldType ) override;

private:
	friend struct ClFriend_t;
	friend class CAPIJobRequestPersonaNameHistory;

	// Who waits for a picture that is being downloaded.
	struct AvatarWaiter_t
	{
		auto operator<=>( const AvatarWaiter_t & ) const = default;

		CTavokID m_tavokID;
		EAvatarSize m_eSize;
	};

	// userfriends.cpp
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void LoadAccount() override
	{
		LoadUserSettings();
	}
	void OnSignedOut() override
	{
		SaveUserSettings();
	}
	void OnPipeReleased( HTavokPipe hPipe ) override;
	void RunFrame() override;  // userfriends.voice.cpp
	void Shutdown() override;
	void LoadUserSettings();
	void LoadCoplayList();
	void SaveCoplayList( CTavokID tavokIDOwner );
	bool BPassFriendsActionGate()
	{
		return m_RateLimitFriendsActions.BCheckAndMarkCompleted( 0 );
	}

	// userfriends.self.cpp
	void SetDefaultPersonaName();
	bool BTakePersonaName( const char *pchName, bool bFirstChosenName );
	bool BMarkPersonaNameChosen();
	void SetPersonaStateInternal( EPersonaState ePersonaState, bool bAuto );
	void CheckForAutoAway();
	void MarkFriendsOffline();
	void ResetChatRoomsJoinedState();

	// userfriends.users.cpp
	const CUtlVector< CTavokID > &ListFriends( uint32 unFriendFlags );
	const CUtlVector< CTavokID > &GetListedFriends( uint32 unFriendFlags )
	{
		return m_unListedFlags == unFriendFlags ? m_vecListedFriends : ListFriends( unFriendFlags );
	}
	int CountOnlineFriends( bool bConsoleOnly );
	void RequestFriendsDetails();
	void SendPersonaFeedSubscriptions();
	void SendPendingPersonaFeedUnsubscribes();

	// userfriends.relationships.cpp
	void EndRelationship( ClFriend_t *pFriend );
	bool BSettleInvite( CTavokID tavokID );

	// userfriends.avatars.cpp
	static void OnAvatarDownloadEnded( void *, uint64, uint64, int iImage, bool bSuccess );
	int GetFriendAvatar( CTavokID tavokID, EAvatarSize eSize );
	void LoadStoredAvatar( ClFriend_t *pFriend );
	bool BSetAvatar( CTavokID tavokID, Avatar_t &avatar, const AvatarHash_t &hash );
	int FindOrRequestAvatar( CTavokID tavokID, const AvatarHash_t &hash, EAvatarSize eSize );
	void AwaitAvatar( AvatarWaiter_t waiter, const AvatarHash_t &hash, int iImage );
	void StartPostponedAvatarDownloads();
	Avatar_t *FindAvatarRecord( CTavokID tavokID );
	void ServeAvatarWaiters( int iImage, bool bSuccess );
	void OnFriendAvatarImageLoaded( ClFriend_t *pFriend, int iImage, EAvatarSize eSize );
	void OnClanAvatarImageLoaded( ClClan_t *pClan, int iImage, EAvatarSize eSize );
	bool BTakeArrivedAvatar( CTavokID tavokID, Avatar_t &avatar, int iImage, EAvatarSize eSize );
	void PostAvatarImageLoaded( CTavokID tavokID, int iImage );

	// userfriends.names.cpp
	void AddPersonaNameHistory( CTavokID tavokID, const char *pchName );

	// userfriends.messages.cpp
	Conversation_t *FindConversation( CTavokID tavokID );

	// userfriends.clans.cpp
	const ClClan_t *GetClanForGame( const char *pchMethod, CTavokID tavokIDClan );
	void PostDueEvents();

	// userfriends.sources.cpp
	CFriendSource *FindSource( CTavokID tavokIDSource )
	{
		return m_state.m_mapClFriendSources.FindElement( tavokIDSource );
	}
	CFriendSource::Item_t *FindInSource( CTavokID tavokID, CTavokID tavokIDSource );
	CUtlVector< CFriendSource::Item_t > GetClanOfficers( const char *pchMethod, CTavokID tavokIDClan );
	void OnUserLeftSource( CFriendSource::Item_t item, CTavokID tavokIDSource );

	// userfriends.chatrooms.cpp
	ClChatMember_t *GetClChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember );
	ClChatRoom_t *GetChatRoomForCall( const char *pchMethod, CTavokID tavokIDChat );
	bool BSendChatAction( CTavokID tavokIDChat, CTavokID tavokIDTarget, EChatAction eAction );
	bool BActOnChatMember( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokIDMember, EChatAction eAction );
	bool BMaySendChatMsg( CTavokID tavokIDChat );
	bool BStoreOwnChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int cubData );
	CUtlVector< uint8 > *FindSerializedDlg( CTavokID tavokID );

	// userfriends.chatevents.cpp
	void DestroyChatRoom( int iRoom );
	void OnOwnChatMemberStateChanged( ClChatRoom_t *pRoom, uint32 rgfStateChange, CTavokID tavokIDMakingChange );
	void OnChatMemberLeft( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, CTavokID tavokIDMakingChange );

	// userfriends.clanchat.cpp
	CInGameChat *GetOrCreateInGameChat();  // of the calling pipe's app; NULL if it has none
	ClChatRoom_t *GetClanChatRoomForGame( const char *pchMethod, CTavokID tavokIDClan );

	// userfriends.games.cpp
	void RecordCoplayEvent( CTavokID tavokID );
	void PublishLobby( CGameID gameID, CTavokID tavokIDLobby );

	// userfriends.voice.cpp
	void LoadVoiceSettings();
	void SetPipeSpeaking( HTavokPipe hPipe, bool bSpeaking );
	CUtlVector< CTavokID > ListChatRoomSpeakers( CTavokID tavokIDChat );
	void SendChatRoomVoiceAction( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokID, EChatAction eAction );

	CUser *const m_pUser;
	FriendsState_t m_state;
	CRichPresence m_richPresence;

	// The result of the last ListFriends, and its mask. With it, a loop over GetFriendByIndex takes linear time. The mask is
	// reset when a record is deleted or changes its flags.
	CUtlVector< CTavokID > m_vecListedFriends;
	std::optional< uint32 > m_unListedFlags;

	CUtlMap< int, CUtlRBTree< AvatarWaiter_t > > m_mapAvatarWaiters;  // by image handle
	CUtlQueue< AvatarWaiter_t > m_queuePostponedAvatars;              // whose downloads start in later frames
	int m_cAvatarDownloadsStarted = 0;                                // in this frame

	char m_rgchRegValue[1024] = {};

	CRateLimitBase< int > m_RateLimitFriendsActions{ 5000, 5000, 250'000 };
	CRateLimitBase< int > m_RateLimitChatMsgs{ 10'000, 10'000, 1'000'000 };

	// What belongs to pipes, and so outlasts a change of account.
	CUtlMap< AppId_t, std::unique_ptr< CInGameChat > > m_mapAppToInGameChat;
	CUtlVector< HTavokPipe > m_vecInGameVoiceSpeakingPipes;

	IP2PVoiceSystem *m_pVoiceSystem = NULL;
	bool m_bPushToTalkKeyDown = false;

	using Timer_t = CScheduledFunction< CUserFriends >;
	Timer_t m_AutoAwayTimer{ this, &CUserFriends::CheckForAutoAway };
	Timer_t m_AvatarDownloadTimer{ this, &CUserFriends::StartPostponedAvatarDownloads };
	Timer_t m_FriendsDetailsTimer{ this, &CUserFriends::RequestFriendsDetails };
	Timer_t m_PersonaFeedTimer{ this, &CUserFriends::SendPendingPersonaFeedUnsubscribes };
	Timer_t m_SaveSettingsTimer{ this, &CUserFriends::SaveUserSettings };
	Timer_t m_EventsTimer{ this, &CUserFriends::PostDueEvents };
};

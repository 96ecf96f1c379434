#pragma once

// Friends, chat and presence of one client user. It keeps the user's own persona and what the service reports about other
// users and clans. Its parts keep the rest, such as chat rooms; together they serve IClientFriends.
//
// The service pushes, and callers read a local copy:
//
//	a message ─ its handler in jobs/ ─ changes a record ─ posts a callback, such as PersonaStateChange_t
//	a game gets the callback ─ GetFriendPersonaName( tavokID ) ─ reads the record
//
// A method that changes something at the service sends a request, and the copy changes when the service confirms it.
//
// For this class and its parts:
//  - Everything belongs to the main loop.
//  - What belongs to the account is dropped when another account logs on. Here it stands in FriendsState_t.
//  - Any string argument of an interface method may be NULL. An unknown user, clan or room gives "", 0 or false.
//  - A "limited" method draws on one allowance of 5,000 actions in 250 seconds, and fails when that is used up.
//  - A "friend source" is a clan, chat room or game server through which the user knows other users.
//
// The methods are grouped by subject, and each group names its source file. The methods that are not overrides serve the
// user object and the message handlers.

#include "clientdll/friends/avatarloader.h"
#include "clientdll/friends/chatrooms.h"
#include "clientdll/friends/friendsgroups.h"
#include "clientdll/friends/friendsstate.h"
#include "clientdll/friends/friendsvoice.h"
#include "clientdll/friends/richpresence.h"
#include "common/jobs/scheduledfunction.h"
#include "common/ratelimiter.h"
#include "interfaces/clientfriendsforwards.h"

class CUser;

class CUserFriends final : public CClientFriendsForwards< CUserFriends >, public CUserPart
{
public:
	explicit CUserFriends( CUser *pUser );

	// Parts that keep a subject of their own. Their headers explain them.
	CRichPresence &GetRichPresence() { return m_richPresence; }
	CAvatarLoader &GetAvatars() { return m_avatars; }
	CChatRooms &GetChatRooms() { return m_chatRooms; }
	CFriendsGroups &GetGroups() { return m_groups; }
	CFriendsVoice &GetVoice() { return m_voice; }
	IP2PVoiceSystem *GetVoiceSystem() const { return m_voice.GetVoiceSystem(); }  // may be NULL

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

	// Each limited method asks it. Returns false if the allowance is used up.
	bool BPassFriendsActionGate() { return m_RateLimitFriendsActions.BCheckAndMarkCompleted( 0 ); }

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
	bool BInvitePending( CTavokID tavokID ) const { return m_state.m_vecTavokIDInvites.HasElement( tavokID ); }  // not ready yet

	// Former names (userfriends.names.cpp).

	// Reads the names that this client has seen, newest first.
	const char *GetFriendPersonaNameHistory( CTavokID tavokID, int32 iName ) override;

	// The requests of one frame share one message, and so one call handle.
	TavokAPICall_t RequestPersonaNameHistory( CTavokID tavokID ) override;

	// Reads the service's list, and requests it if it is missing or old. Returns NULL if there is no such name.
	const char *GetFriendPersonaNameHistoryAndDate( CTavokID tavokID, int32 iName, RTime32 *prtimeSince ) override;

	// Messages between two users (userfriends.messages.cpp). Sending needs a logon, and is limited.

	int32 GetChatMessagesCount( CTavokID tavokID ) override;
	int32 GetChatMessage( CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType,
		CTavokID *pTavokIDChatter ) override;
	bool SendMsgToFriend( CTavokID tavokID, EChatEntryType eType, const void *pvData, int32 cubData ) override;
	void ClearChatHistory( CTavokID tavokID ) override;
	bool ReplyToFriendMessage( CTavokID tavokID, const char *pchText ) override;
	int32 GetFriendMessage( CTavokID tavokID, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType ) override;

	Conversation_t *FindConversation( CTavokID tavokID );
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

	CFriendSource *FindSource( CTavokID tavokIDSource ) { return m_state.m_mapClFriendSources.FindElement( tavokIDSource ); }

	// The caller announces these changes with PostPersonaStateCallback.
	void AddFriendToSource( CTavokID tavokID, CTavokID tavokIDSource );
	void RemoveFriendFromSource( CTavokID tavokID, CTavokID tavokIDSource );

	void RemoveClFriendSource( CTavokID tavokIDSource );  // announces the change of each of its users
	void SetFriendClanRank( CTavokID tavokID, CTavokID tavokIDClan, EClanRank eRank );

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

private:
	friend struct ClFriend_t;
	friend class CAPIJobRequestPersonaNameHistory;

	// userfriends.cpp
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnFirstAccount() override { m_state.m_bCoplayDirty = false; }  // the account's own list is about to be read
	void LoadAccount() override { LoadUserSettings(); }
	void OnSignedOut() override { SaveUserSettings(); }
	void Shutdown() override { SaveUserSettings(); }
	void LoadUserSettings();
	void LoadCoplayList();
	void SaveCoplayList( CTavokID tavokIDOwner );

	// userfriends.self.cpp
	void SetDefaultPersonaName();
	bool BTakePersonaName( const char *pchName, bool bFirstChosenName );
	bool BMarkPersonaNameChosen();
	void SetPersonaStateInternal( EPersonaState ePersonaState, bool bAuto );
	void CheckForAutoAway();
	void MarkFriendsOffline();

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

	// userfriends.names.cpp
	void AddPersonaNameHistory( CTavokID tavokID, const char *pchName );

	// userfriends.clans.cpp
	const ClClan_t *GetClanForGame( const char *pchMethod, CTavokID tavokIDClan );
	void PostDueEvents();

	// userfriends.sources.cpp
	CFriendSource::Item_t *FindInSource( CTavokID tavokID, CTavokID tavokIDSource );
	CUtlVector< CFriendSource::Item_t > GetClanOfficers( const char *pchMethod, CTavokID tavokIDClan );
	void OnUserLeftSource( CFriendSource::Item_t item, CTavokID tavokIDSource );

	// userfriends.games.cpp
	void RecordCoplayEvent( CTavokID tavokID );
	void PublishLobby( CGameID gameID, CTavokID tavokIDLobby );

	CUser *const m_pUser;
	FriendsState_t m_state;
	CRichPresence m_richPresence;
	CAvatarLoader m_avatars;
	CChatRooms m_chatRooms;
	CFriendsGroups m_groups;
	CFriendsVoice m_voice;

	// The result of the last ListFriends, and its mask. With it, a loop over GetFriendByIndex takes linear time. The mask is
	// reset when a record is deleted or changes its flags.
	CUtlVector< CTavokID > m_vecListedFriends;
	std::optional< uint32 > m_unListedFlags;

	char m_rgchRegValue[1024] = {};

	CRateLimitBase< int > m_RateLimitFriendsActions{ 5000, 5000, 250'000 };

	using Timer_t = CScheduledFunction< CUserFriends >;
	Timer_t m_AutoAwayTimer{ this, &CUserFriends::CheckForAutoAway };
	Timer_t m_FriendsDetailsTimer{ this, &CUserFriends::RequestFriendsDetails };
	Timer_t m_PersonaFeedTimer{ this, &CUserFriends::SendPendingPersonaFeedUnsubscribes };
	Timer_t m_SaveSettingsTimer{ this, &CUserFriends::SaveUserSettings };
	Timer_t m_EventsTimer{ this, &CUserFriends::PostDueEvents };
};

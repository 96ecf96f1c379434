#pragma once

// The chat rooms that the user is in.
//
//	JoinChatRoom( tavokIDChat )     ─ ChatRoomEnterResult_t; if the service lets the user in, the room now has a ClChatRoom_t
//	SendChatMsg( tavokIDChat, ... ) ─ each member gets ChatRoomMsg_t, and reads the text with GetChatRoomEntry
//	LeaveChatRoom( tavokIDChat )    ─ ChatRoomLeft_t
//
// Only the service's answer to a join makes a room's record. The record outlasts a sign-out, and the next sign-in joins the
// room again.
//
// The user interface and any number of games share the one membership. A game takes part in the room of a clan, and its
// CInGameChat tells it what happens there. The room is left when the window is closed and no game uses it.
//
// Each room is also a friend source (CUserFriends), and a room of the voice system. Both are kept in step here.

#include "clientdll/friends/chathistory.h"
#include "clientdll/user/base/userpart.h"
#include "common/ratelimiter.h"
#include "public/core1/utlmap.h"
#include "public/callbacks/chat.h"

#include <memory>

class CInGameChat;
class CUser;
class CUserFriends;
class IP2PVoiceSystem;

struct ClChatMember_t
{
	uint32 m_unDetails = 0;
	bool m_bVoiceSpeaker = false;
};

struct ClChatRoom_t
{
	static constexpr int k_cVoiceSlots = 25;

	enum EState
	{
		k_EStateDisconnected,
		k_EStateRejoining,
		k_EStateJoined,
	};

	bool BJoined() const { return m_eState == k_EStateJoined; }
	bool BLobby() const { return m_eType == k_EChatRoomTypeLobby; }
	void Validate( CValidator &validator, const char *pchName );

	CTavokID m_TavokID;
	CTavokID m_tavokIDLocalUser;  // who entered it
	EState m_eState = k_EStateDisconnected;
	EChatRoomType m_eType = k_EChatRoomTypeFriend;
	CUtlString m_sName;
	uint8 m_rgfFlags = 0;  // of EChatRoomFlags
	uint32 m_rgfPermissions = 0;
	CUtlMap< CTavokID, ClChatMember_t > m_mapChatMembers;

	int m_cInGameUses = 0;
	bool m_bWindowOpen = false;           // the user interface shows the room, or will when its join is answered
	ChatRoomEnterResult_t m_enterResult;  // the service's last answer

	CChatHistory m_history;
	CUtlVector< uint8 > m_vecSerializedChatDlg;
};

class CChatRooms final : public CUserPart
{
public:
	CChatRooms( CUser &user, CUserFriends &friends );
	~CChatRooms();

	// What IClientFriends offers (chatrooms.cpp). Joining, inviting and sending are limited; see CUserFriends.

	bool JoinChatRoom( CTavokID tavokIDChat ) { return BJoinChatRoom( tavokIDChat, true ); }
	void LeaveChatRoom( CTavokID tavokIDChat );
	void CreateChatRoom( int32 eType, uint64 ulGameID, const char *pchName, int32 eLobbyType, CTavokID tavokIDClan,
		CTavokID tavokIDFriend, CTavokID tavokIDInvited, uint32 unPermissions1, uint32 unPermissions2, uint32 unPermissions3 );
	bool InviteUserToChatRoom( CTavokID tavokIDChat, CTavokID tavokID );
	bool SendChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int32 cubData );
	int32 GetChatRoomMessagesCount( CTavokID tavokIDChat );
	int32 GetChatRoomEntry(
		CTavokID tavokIDChat, int32 iChatID, CTavokID *pTavokIDSender, void *pvData, int32 cubData, EChatEntryType *peType );
	void ClearChatRoomHistory( CTavokID tavokIDChat );
	bool KickChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember );
	bool BanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember );
	bool UnBanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember );
	bool SetChatRoomType( CTavokID tavokIDChat, int32 eLobbyType );
	bool SetChatRoomModerated( CTavokID tavokIDChat, bool bModerated );
	bool TerminateChatRoom( CTavokID tavokIDChat );
	bool GetChatRoomLockState( CTavokID tavokIDChat, bool *pbLocked );
	bool GetChatRoomPermissions( CTavokID tavokIDChat, uint32 *prgfPermissions );
	bool BChatRoomModerated( CTavokID tavokIDChat );
	int32 GetChatRoomCount() { return m_vecPClChatRooms.Count(); }
	CTavokID GetChatRoomByIndex( int32 iRoom );
	const char *GetChatRoomName( CTavokID tavokIDChat );
	bool BGetChatRoomMemberDetails( CTavokID tavokIDChat, CTavokID tavokIDMember, uint32 *punDetails, uint32 *punDetails2 );

	// Like JoinChatRoom, but for a room that has a record, the caller says whether the user interface is to show it.
	bool BJoinChatRoom( CTavokID tavokIDChat, bool bOpenWindow );

	// Up to 25 members of a room can speak. Starting and ending need a logon, and the service decides.
	void StartChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID );
	void EndChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID );
	int32 GetChatRoomVoiceTotalSlotCount( CTavokID tavokIDChat );
	int32 GetChatRoomVoiceUsedSlotCount( CTavokID tavokIDChat );
	CTavokID GetChatRoomVoiceUsedSlot( CTavokID tavokIDChat, int32 iSlot );
	int32 GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokID );
	bool BChatRoomHasAvailableVoiceSlots( CTavokID tavokIDChat );
	bool BIsChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID );

	// These only carry data between the windows of the user interface. A dialog belongs to a room or to a user.
	bool SerializeChatRoomDlg( CTavokID tavokID, const void *pvData, int32 cubData );
	int32 GetSizeOfSerializedChatRoomDlg( CTavokID tavokID );
	bool GetSerializedChatRoomDlg( CTavokID tavokID, void *pvData, int32 cubData, int32 *pcubData );
	bool ClearSerializedChatRoomDlg( CTavokID tavokID );
	bool NotifyChatRoomDlgsOfUIChange( CTavokID tavokIDChat, bool b1, bool b2, bool b3, bool b4 );
	void OpenChatDialog( CTavokID tavokID );

	// The chat of games (chatrooms.games.cpp). Each method takes the id of a clan or of its room.

	TavokAPICall_t JoinClanChatRoom( CTavokID tavokIDClan );
	bool LeaveClanChatRoom( CTavokID tavokIDClan );
	int32 GetClanChatMemberCount( CTavokID tavokIDClan );
	CTavokID GetChatMemberByIndex( CTavokID tavokIDClan, int32 iMember );
	bool SendClanChatMessage( CTavokID tavokIDClan, const char *pchText );
	int32 GetClanChatMessage(
		CTavokID tavokIDClan, int32 iChatID, void *pvData, int32 cubData, EChatEntryType *peType, CTavokID *pTavokIDSender );
	bool IsClanChatAdmin( CTavokID tavokIDClan, CTavokID tavokID );
	bool IsClanChatWindowOpenInTavok( CTavokID tavokIDClan );
	bool OpenClanChatWindowInTavok( CTavokID tavokIDClan );
	bool CloseClanChatWindowInTavok( CTavokID tavokIDClan );

	// A game can also listen to what friends write to the user.
	bool SetListenForFriendsMessages( bool bListen );
	bool RelayFriendMessage( CTavokID tavokIDFriend, int iChatID );  // returns whether any game listens
	void NotifyInGameChatsOfJoin( ClChatRoom_t *pRoom );

	// What the service's messages do to a room (chatrooms.events.cpp).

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

	// CUserFriends calls these.
	void RejoinChatRooms();            // when the user signs in to friends
	void EmptyChatRooms();             // when the user signs out; the records stay
	void ResetChatRoomsJoinedState();  // then, and whenever the connection is lost
	void AddMembersToSources();        // when a new friends list has replaced the sources

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnPipeReleased( HTavokPipe hPipe ) override;

	// chatrooms.cpp
	ClChatMember_t *GetClChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember );
	ClChatRoom_t *GetChatRoomForCall( const char *pchMethod, CTavokID tavokIDChat );
	bool BSendChatAction( CTavokID tavokIDChat, CTavokID tavokIDTarget, EChatAction eAction );
	bool BActOnChatMember( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokIDMember, EChatAction eAction );
	bool BMaySendChatMsg( CTavokID tavokIDChat );
	bool BStoreOwnChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int cubData );
	CUtlVector< uint8 > *FindSerializedDlg( CTavokID tavokID );
	CUtlVector< CTavokID > ListChatRoomSpeakers( CTavokID tavokIDChat );
	void SendChatRoomVoiceAction( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokID, EChatAction eAction );

	// chatrooms.games.cpp
	CInGameChat *GetOrCreateInGameChat();  // of the calling pipe's app; NULL if it has none
	ClChatRoom_t *GetClanChatRoomForGame( const char *pchMethod, CTavokID tavokIDClan );

	// chatrooms.events.cpp
	void DestroyChatRoom( int iRoom );
	void OnOwnChatMemberStateChanged( ClChatRoom_t *pRoom, uint32 rgfStateChange, CTavokID tavokIDMakingChange );
	void OnChatMemberLeft( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, CTavokID tavokIDMakingChange );
	IP2PVoiceSystem *GetVoiceSystem() const;  // may be NULL

	CUser &m_user;
	CUserFriends &m_friends;
	CUtlVector< std::unique_ptr< ClChatRoom_t > > m_vecPClChatRooms;
	CUtlMap< AppId_t, std::unique_ptr< CInGameChat > > m_mapAppToInGameChat;  // belongs to pipes, and so outlasts the account
	CRateLimitBase< int > m_RateLimitChatMsgs{ 10'000, 10'000, 1'000'000 };
};

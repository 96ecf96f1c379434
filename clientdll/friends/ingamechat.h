#pragma once

// The chat of one app: the clan chat rooms that it has joined, and whether it listens for messages from friends. The app's
// pipes share one object, which passes the events of its rooms on to them. CChatRooms creates it at the app's first
// chat call, and deletes it when the last of those pipes has gone.
//
// A room is an ordinary ClChatRoom_t. While it is listed here, it counts once in that record's m_cInGameUses.

#include "clientdll/engine/internalcallbacks.h"
#include "public/callbacks/chat.h"

class CAPIJobInGameChatJoinClanChatRoom;
class CUser;
struct ClChatRoom_t;

class CInGameChat
{
public:
	explicit CInGameChat( CUser *pUser );

	void AddReferencingPipe( HTavokPipe hPipe );
	int RemoveReferencingPipe( HTavokPipe hPipe );  // returns how many are left; with none, all rooms are left

	// The result is InGameClanChatJoinResult_t. Only the app's latest join can succeed.
	TavokAPICall_t JoinClanChatRoom( CTavokID tavokIDChat );
	bool BJoinPending( CTavokID tavokIDChat ) const { return FindPendingJoin( tavokIDChat ) != NULL; }
	void OnRoomJoined( ClChatRoom_t *pRoom );

	// If nobody else uses the room, the user leaves it and its record is deleted.
	void LeaveClanChatRoom( ClChatRoom_t *pRoom );
	void OnRoomRemoved( CTavokID tavokIDChat ) { m_vecChats.FindAndRemove( tavokIDChat ); }

	void SetListenForFriendsMessages( bool bListen ) { m_bListenForFriendsMessages = bListen; }
	bool RelayFriendMessage( CTavokID tavokIDFriend, int iChatID );  // returns whether the app listens

	void Validate( CValidator &validator, const char *pchName );

private:
	CAPIJobInGameChatJoinClanChatRoom *FindPendingJoin( CTavokID tavokIDChat ) const;
	void PostToPipes( const CTavokCallback &callback );
	void HandleChatRoomMsg( ChatRoomMsg_t *pMsg );
	void HandleChatMemberStateChange( ChatMemberStateChange_t *pChange );

	CUser *const m_pUser;
	CInternalCallback< CInGameChat, ChatRoomMsg_t > m_CallbackChatRoomMsg;
	CInternalCallback< CInGameChat, ChatMemberStateChange_t > m_CallbackChatMemberStateChange;
	JobID_t m_jobIDPendingJoin = k_GIDNil;
	CUtlVector< HTavokPipe > m_vecReferencingPipes;
	CUtlVector< CTavokID > m_vecChats;
	bool m_bListenForFriendsMessages = false;
};

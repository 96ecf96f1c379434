#pragma once

// What the friends component keeps about one user and one clan. CUserFriends owns the records, and hands
// out pointers that are good until the current interface call or message has been handled.

#include "clientdll/friends/chathistory.h"
#include "core1/KeyValues.h"
#include "public/core1/utlmap.h"
#include "public/callbacks/chat.h"

#include <array>

class CUserFriends;

using AvatarHash_t = std::array< uint8, 20 >;

// The picture of a user or a clan, as handles of the engine's image cache. 0 is no picture.
struct Avatar_t
{
	static constexpr int k_iImageNotLoaded = -1;

	AvatarHash_t m_shaAvatarHash = {};  // zeros if none is set
	int m_iAvatarSmall = 0;
	int m_iAvatarMedium = 0;
	int m_iAvatarLarge = k_iImageNotLoaded;  // downloaded only when a caller asks for it
	bool m_bSettled = false;                 // the small picture is at hand, or cannot come
};

// A known user: a friend, the local user, or anybody else whom the service has described.
//
// The service reports on a user only while there is a reason: a relationship, or a shared friend source. When the last
// reason has gone, the record would grow stale, so it is set offline.
struct ClFriend_t
{
	ClFriend_t( CUserFriends *pOwner, CTavokID tavokID ) : m_TavokID( tavokID ), m_pUserFriends( pOwner ) {}

	// These add to m_unPersonaChangeFlags. The caller announces the change with PostPersonaStateCallback.
	void SetPersonaState( EPersonaState ePersonaState );
	void SetRelationship( EFriendRelationship eRelationship );
	void ClearRelationship() { SetRelationship( k_EFriendRelationshipNone ); }
	void AddFriendSource( CTavokID tavokIDSource );
	bool BRemoveFriendSource( CTavokID tavokIDSource );  // returns true if the service no longer reports on the user
	void SetFacebookInfo( const char *pchFacebookName, uint64 ulFacebookID );

	void ClearGameServer() { m_game = { .m_gameID = m_game.m_gameID, .m_tavokIDLobby = {} }; }  // and the lobby

	// Both joining and leaving the local user's game server update the co-play list.
	void SetOnGameServer( bool bOnServer );

	bool BHasFlags( uint32 unFriendFlags ) const { return m_unFriendFlags & unFriendFlags; }  // any of these EFriendFlags
	void SetFlags( uint32 unFriendFlags, bool bSet );
	bool BOnline() const { return m_ePersonaState != k_EPersonaStateOffline; }
	void Validate( CValidator &validator, const char *pchName );

	const CTavokID m_TavokID;  // always with instance 1
	bool m_bIsSelf = false;
	EFriendRelationship m_eRelationship = k_EFriendRelationshipNone;
	uint32 m_unPersonaChangeFlags = 0;  // of EPersonaChange: what has not been announced yet

	CUtlString m_sPersonaName;  // sanitised
	EPersonaState m_ePersonaState = k_EPersonaStateOffline;
	uint32 m_unPersonaStateFlags = 0;
	FriendSessionStateInfo_t m_sessionState;
	RTime32 m_rtLastLogoff = k_RTime32Nil;
	RTime32 m_rtLastLogon = k_RTime32Nil;

	FriendGamePlayed_t m_game;
	CUtlString m_sGameExtraInfo;
	bool m_bGameOnConsole = false;

	Avatar_t m_avatar;
	bool m_bAvatarKnown = false;  // the hash has been received or loaded

	CUtlString m_sFacebookName;
	uint64 m_ulFacebookID = 0;
	CKeyValuesAutoDelete m_pkv;  // the profile; NULL until it has been fetched

private:
	void ClearGameInfo();

	CUserFriends *const m_pUserFriends;
	uint32 m_unFriendFlags = 0;
	int m_cClanSources = 0;
	int m_cTrackingRefs = 0;  // one for a relationship other than None and Blocked, and one for each friend source
};

// What the local user and one other user have written to each other. It outlasts the record of that user, which a reconnect
// replaces.
struct Conversation_t
{
	void Validate( CValidator &validator, const char *pchName );

	CChatHistory m_history;
	CUtlVector< uint8 > m_vecSerializedChatDlg;
};

struct ClClan_t
{
	void Validate( CValidator &validator, const char *pchName );

	CTavokID m_TavokID;
	CUtlString m_sClanName = {};
	CUtlString m_sClanTag = {};
	Avatar_t m_avatar = {};
	EClanRelationship m_eRelationship = k_EClanRelationshipNone;  // set it through CUserFriends::SetClanRelationship
	bool m_bPublic = false;
	bool m_bLarge = false;  // the service does not report on each member

	// Members, as the service last counted them.
	uint32 m_cOnline = 0;
	uint32 m_cChatting = 0;
	uint32 m_cInGame = 0;
};

#pragma once

// Everything that CUserFriends itself knows about one account. One CUser can serve several accounts in turn, and nothing
// of one may reach the next, so all of it stands in one struct that CUserFriends replaces as a whole.

#include "clientdll/friends/friendrecords.h"
#include "clientdll/friends/friendsource.h"

#include <memory>

class CAPIJobRequestPersonaNameHistory;

inline constexpr int k_cMaxNamesInHistory = 10;

// The names that a user has had, as the service lists them.
struct ClPersonaNameHistory_t
{
	struct Name_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_strName.Validate( validator, pchName ); }

		RTime32 m_rtNameSince;
		CUtlString m_strName;
	};

	void Validate( CValidator &validator, const char *pchName ) { m_vecNames.Validate( validator, pchName ); }

	bool m_bLoaded = false;  // false for an account that the service does not know
	RTime32 m_rtFetched = k_RTime32Nil;
	CUtlVector< Name_t > m_vecNames;
};

struct ClClanEvent_t
{
	void Validate( CValidator &validator, const char *pchName ) { m_sHeadline.Validate( validator, pchName ); }

	CTavokID m_tavokIDClan;
	RTime32 m_rtimeEvent = k_RTime32Nil;
	CUtlString m_sHeadline;
	CGameID m_gameID;
	bool m_bPending = false;  // its start is still to be announced
};

// The last time that the local user played with somebody.
struct CoplayEvent_t
{
	CGameID m_gameID;
	RTime32 m_rtime = k_RTime32Nil;
};

struct FriendsWhoPlayGameData_t
{
	void Validate( CValidator &validator, const char *pchName ) { m_vecFriendIDs.Validate( validator, pchName ); }

	RTime32 m_rtime = k_RTime32Nil;  // of the last reply
	CUtlVector< CTavokID > m_vecFriendIDs;
};

// What to do with the name in the next message about the account. A logon sends the name that this client knows, and the service
// can have sent the first message before it got that.
enum EAccountName
{
	k_EAccountNameTake,
	k_EAccountNameTakeAndSend,  // the first message after a logon: the logon may have replaced this name at the service
	k_EAccountNameIgnore,       // the same, but the user has chosen another name here since the last session
};

struct FriendsState_t
{
	void Validate( CValidator &validator, const char *pchName );

	// The user's own persona.
	CUtlString m_sPersonaName;
	bool m_bNameChosenLoggedOff = false;  // since the last logon
	EAccountName m_eNextAccountName = k_EAccountNameTake;
	EPersonaState m_ePersonaState = k_EPersonaStateOnline;
	bool m_bAutoAway = false;           // the state was set because the user is idle
	bool m_bSignedInToFriends = false;  // the service shows the user as online
	uint32 m_unUserRestrictions = 0;
	uint64 m_ulFacebookID = 0;
	CUtlString m_sFacebookName;

	// What a complete friends list replaces. Users and clans are never removed one by one.
	bool m_bFriendsListReceived = false;  // since the last LogOn
	CUtlHashMap< CTavokID, std::unique_ptr< ClFriend_t > > m_mapFriends;
	CUtlHashMap< CTavokID, std::unique_ptr< ClClan_t > > m_mapClans;
	CUtlVector< ClClan_t * > m_vecClClans;  // the same records, by name
	CUtlHashMap< CTavokID, CFriendSource > m_mapClFriendSources;

	// Friend requests and clan invitations: those that wait for a name and a picture, and those that have been announced. Each
	// user and clan is announced once, because a reconnect lists them all again.
	CUtlVector< CTavokID > m_vecTavokIDInvites;
	CUtlRBTree< CTavokID > m_treeTavokIDInvitesPosted;

	CUtlHashMap< CTavokID, Conversation_t > m_mapConversations;
	CUtlHashMap< CTavokID, bool > m_mapPersonaFeedSubscriptions;  // false: the service has yet to be told of the end
	CUtlMap< GID_t, ClClanEvent_t > m_mapEvents;

	CUtlMap< CTavokID, ClPersonaNameHistory_t > m_mapNameHistories;
	CUtlMap< CTavokID, TavokAPICall_t > m_mapPersonaHistoryInFlight;
	CAPIJobRequestPersonaNameHistory *m_pPendingNameHistoryJob = NULL;  // the job that still collects users

	CUtlMap< CTavokID, CoplayEvent_t > m_mapCoplayEvents;
	bool m_bCoplayDirty = false;
	CUtlMap< CGameID, FriendsWhoPlayGameData_t > m_MapFriendsWhoPlayGames;
};

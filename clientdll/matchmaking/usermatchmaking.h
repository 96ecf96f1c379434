#pragma once

// The lobbies of one user in one app. A lobby is a group of players that the service keeps, with keys and values of its
// own and of each member. CUserLobbies holds one such object for each app. The calling game's object serves the lobby methods
// of IClientMatchmaking.
//
// As a game sees it:
//
//	pMatchmaking->AddRequestLobbyListStringFilter( "map", "harbour", 0 );
//	pMatchmaking->RequestLobbyList();                                  // ... LobbyMatchList_t
//	pMatchmaking->JoinLobby( pMatchmaking->GetLobbyByIndex( 0 ) );     // ... LobbyEnter_t
//	pMatchmaking->SetLobbyMemberData( tavokIDLobby, "ready", "1" );    // ... LobbyDataUpdate_t, at every member
//
//  - Getters read the cache and never wait. A lobby that the user has heard of stays in it as long as the object lives.
//  - A change of data is made in the cache at once, and the whole tree is sent 5 ms later, so that a burst of changes costs
//    one message. While the user is not logged on, changes wait, also those that were not answered when the link broke.
//    Leaving the lobby ends them.
//  - The service sends whole trees, too. Until it has answered the user's latest change to a tree, what it sends of that tree
//    is ignored. Otherwise an older state would undo the change here, and the user's next change would undo it for everybody.
//    If a change is not confirmed, because it is refused or not answered in time, the client asks for the lobby's data.
//  - The object goes with the last pipe of its app. A job therefore looks it up again after each wait.
//  - Everything here belongs to the main loop.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/matchmaking/lobbytree.h"
#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/session.h"
#include "public/types/friends.h"
#include "public/types/matchmaking.h"

class CMsgClientMMSGetLobbyListResponse;
class CMsgClientMMSJoinLobbyResponse;
class CMsgClientMMSLobbyData;
class CUser;

// Bits that are not named here keep what the service has sent.
enum ELobbyFlags : uint32
{
	k_ELobbyFlagLocked = 0x1,  // follows from the type
	k_ELobbyFlagHidden = 0x2,  // follows from the type: friends do not see the lobby
	k_ELobbyFlagNotJoinable = 0x8,
};

class CUserMatchmaking
{
public:
	// Destroying the object sends nothing: call LeaveAllLobbies first.
	CUserMatchmaking( AppId_t nAppID, CUser &user );

	// The search (usermatchmaking.search.cpp). Filters are for the next request only. A new request replaces the one before it:
	// a reply to the old request is ignored, and the old call then never completes.

	void AddRequestLobbyListStringFilter( const char *pchKey, const char *pchValue, int32 nComparison );
	void AddRequestLobbyListNumericalFilter( const char *pchKey, int32 nValue, int32 nComparison );
	void AddRequestLobbyListNearValueFilter( const char *pchKey, int32 nValue );
	void AddRequestLobbyListFilterSlotsAvailable( int32 cSlots );
	void AddRequestLobbyListDistanceFilter( int32 nDistance );
	void AddRequestLobbyListResultCountFilter( int32 cMaxResults );
	void AddRequestLobbyListCompatibleMembersFilter( CTavokID tavokIDLobby );
	TavokAPICall_t RequestLobbyList();
	CTavokID GetLobbyByIndex( int32 iLobby );

	// Posts FriendLobbyFound_t for each friend who is in a lobby of the app, after fetching those lobbies' data.
	bool RequestFriendsLobbies();

	// Membership and chat (usermatchmaking.members.cpp). An "active" lobby is one that the user is in.

	TavokAPICall_t CreateLobby( ELobbyType eLobbyType, int32 cMaxMembers );
	TavokAPICall_t JoinLobby( CTavokID tavokIDLobby );
	void LeaveLobby( CTavokID tavokIDLobby );
	void LeaveAllLobbies();
	bool InviteUserToLobby( CTavokID tavokIDLobby, CTavokID tavokIDInvitee );
	int32 GetNumLobbyMembers( CTavokID tavokIDLobby );
	CTavokID GetLobbyMemberByIndex( CTavokID tavokIDLobby, int32 iMember );  // of active lobbies only

	// The user's own message is stored when it comes back from the service. GetLobbyChatEntry returns the bytes copied.
	bool SendLobbyChatMsg( CTavokID tavokIDLobby, const void *pvMessage, int32 cubMessage );
	int32 GetLobbyChatEntry( CTavokID tavokIDLobby, int32 iChatID, CTavokID *pTavokIDSender, void *pvMessage, int32 cubMessage,
		EChatEntryType *peType );

	// For the friends component.
	bool BIsActiveLobby( CTavokID tavokIDLobby ) const { return m_mapActiveLobbies.HasElement( tavokIDLobby ); }
	bool BIsUserInActiveLobby( CTavokID tavokIDLobby, CTavokID tavokIDUser ) { return FindMember( tavokIDLobby, tavokIDUser ); }
	bool BIsUserInAnyActiveLobby( CTavokID tavokIDUser ) { return GetActiveLobbyMemberPersonaName( tavokIDUser ); }
	const char *GetActiveLobbyMemberPersonaName( CTavokID tavokIDUser );  // NULL if no active lobby has that member
	bool BFindAdvertisedActiveLobby( CTavokID *pTavokIDLobby ) const;     // the first one that friends may see and join

	// Data and settings (usermatchmaking.cpp). Only the service checks whether the user may change them.

	const char *GetLobbyData( CTavokID tavokIDLobby, const char *pchKey );
	bool SetLobbyData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue );
	bool DeleteLobbyData( CTavokID tavokIDLobby, const char *pchKey );
	int32 GetLobbyDataCount( CTavokID tavokIDLobby );
	bool GetLobbyDataByIndex( CTavokID tavokIDLobby, int32 iKey, char *pchKey, int32 cchKey, char *pchValue, int32 cchValue );
	const char *GetLobbyMemberData( CTavokID tavokIDLobby, CTavokID tavokIDUser, const char *pchKey );  // NULL for a non-member
	void SetLobbyMemberData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue );
	bool RequestLobbyData( CTavokID tavokIDLobby );  // LobbyDataUpdate_t follows

	// These send at once. The setters that return a bool tell whether the message was sent.
	void SetLobbyGameServer( CTavokID tavokIDLobby, uint32 unIP, uint16 usPort, CTavokID tavokIDServer );
	bool GetLobbyGameServer( CTavokID tavokIDLobby, uint32 *punIP, uint16 *pusPort, CTavokID *pTavokIDServer );
	bool SetLobbyMemberLimit( CTavokID tavokIDLobby, int32 cMaxMembers );
	int32 GetLobbyMemberLimit( CTavokID tavokIDLobby );
	bool SetLobbyType( CTavokID tavokIDLobby, ELobbyType eLobbyType );
	bool SetLobbyJoinable( CTavokID tavokIDLobby, bool bJoinable );
	CTavokID GetLobbyOwner( CTavokID tavokIDLobby );
	bool SetLobbyOwner( CTavokID tavokIDLobby, CTavokID tavokIDNewOwner );
	bool SetLinkedLobby( CTavokID tavokIDLobby, CTavokID tavokIDOther );

	// For the user. RemoveReferencingPipe returns how many pipes remain.

	void AddReferencingPipe( HTavokPipe hPipe );
	int RemoveReferencingPipe( HTavokPipe hPipe );
	void Validate( CValidator &validator, const char *pchName );

	// For the jobs: what the service has sent.

	void OnLobbyList( const CMsgClientMMSGetLobbyListResponse &list );
	void OnLobbyJoined( const CMsgClientMMSJoinLobbyResponse &response );
	void OnLobbyData( const CMsgClientMMSLobbyData &data );
	void OnChangeAnswered( CTavokID tavokIDLobby, EResult eResult );
	void OnUserJoinedLobby( CTavokID tavokIDLobby, CTavokID tavokIDUser, const char *pchPersonaName );
	void OnUserLeftLobby( CTavokID tavokIDLobby, CTavokID tavokIDUser );
	void AddLobbyChatEntry( CTavokID tavokIDLobby, CTavokID tavokIDSender, std::string_view message );

private:
	struct LobbyData_t
	{
		// From any message that describes a lobby.
		template < class TMsg >
		static LobbyData_t From( const TMsg &msg, CTavokID tavokIDOwner, int32 cMembers )
		{
			return { tavokIDOwner, cMembers, msg.max_members(), msg.lobby_type(), uint32( msg.lobby_flags() ),
				CLobbyTree( msg.metadata() ) };
		}

		void Validate( CValidator &validator, const char *pchName ) { m_tree.Validate( validator, pchName ); }

		CTavokID m_tavokIDOwner;
		int32 m_cMembers = 0;  // as the service has last reported it
		int32 m_cMaxMembers = 0;
		int32 m_eLobbyType = k_ELobbyTypePrivate;
		uint32 m_unLobbyFlags = 0;
		CLobbyTree m_tree = {};
		double m_flTimeDataReceived = 0;  // Plat_FloatTime
	};

	struct LobbyMember_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CTavokID m_tavokID;
		CUtlString m_sPersonaName = {};
		CLobbyTree m_tree = {};
	};

	struct LobbyChatEntry_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecMessage.Validate( validator, pchName ); }

		CTavokID m_tavokIDSender;
		CUtlVector< char > m_vecMessage;
	};

	struct ActiveLobby_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CUtlVector< LobbyMember_t > m_vecMembers;      // in the order in which they became known
		CUtlVector< LobbyChatEntry_t > m_vecChatMsgs;  // by chat id
	};

	struct TreeID_t
	{
		bool operator==( const TreeID_t & ) const = default;

		CTavokID m_tavokIDLobby;
		CTavokID m_tavokIDMember = {};  // nil for the lobby's own data
	};

	struct SentChange_t
	{
		TreeID_t m_treeID;
		CSTime m_STimeSent = {};
	};

	struct LobbyListFilter_t
	{
		void Validate( CValidator &validator, const char *pchName );

		ELobbyFilter m_eType;
		CUtlString m_sKey;
		CUtlString m_sValue;
		int32 m_nComparison;
	};

	static uint32 TypeFlags( int32 eLobbyType );

	template < class TMsg >
	bool BSend( TMsg &msg, CTavokID tavokIDLobby );

	void UpdateCachedLobbyData( CTavokID tavokIDLobby, LobbyData_t received );
	LobbyData_t *FindLobbyArgument( CTavokID tavokIDLobby, const char *pchMethod );
	bool BOwnsLobbyToLink( CTavokID tavokIDLobby );

	void SendDataRequest( CTavokID tavokIDLobby );
	void SendChangesOtherThan( const TreeID_t &treeID );
	void ScheduleChange( const TreeID_t &treeID );
	void SendPendingLobbyData();
	bool SendLobbySettings( CTavokID tavokIDLobby );
	bool BSendTree( const TreeID_t &treeID, const LobbyData_t &lobby, const CLobbyTree &tree );
	void RefuseOverdueChanges();
	bool BIsNewerHere( const TreeID_t &treeID ) const;
	void DropPendingChanges( CTavokID tavokIDLobby );
	void OnServersConnected( TavokServersConnected_t *pConnected );
	void OnServersDisconnected( TavokServersDisconnected_t *pDisconnected );

	LobbyMember_t *FindMember( CTavokID tavokIDLobby, CTavokID tavokIDUser );
	LobbyMember_t &FindOrAddMember( CTavokID tavokIDLobby, CTavokID tavokIDUser );
	bool UpdateActiveLobbyMember( CTavokID tavokIDLobby, CTavokID tavokIDUser, CLobbyTree tree, const char *pchPersonaName );
	template < class TMembers >
	void RemoveAbsentMembers( CTavokID tavokIDLobby, const TMembers &members );
	void OnLobbyCreated( CTavokID tavokIDLobby, int32 eLobbyType, int32 cMaxMembers );
	void RequestPersonaIfUnknown( CTavokID tavokIDUser );
	void UpdateAdvertisedLobby();

	void AddFilter( ELobbyFilter eType, const char *pchKey, const char *pchValue, int32 nComparison = 0 );
	void AddNumberFilter( ELobbyFilter eType, const char *pchKey, int32 nValue, int32 nComparison = 0 );

	const AppId_t m_nAppID;
	CUser &m_user;
	CUtlVector< HTavokPipe > m_vecReferencingPipes;

	CUtlMap< CTavokID, LobbyData_t > m_mapLobbyData;
	CUtlMap< CTavokID, ActiveLobby_t > m_mapActiveLobbies;

	// The trees that the user has changed, and that the service may not have yet, oldest first. m_vecPendingChanges has the
	// trees that wait to be sent: several only while the user is not logged on. m_vecSentChanges has those that the service has
	// not answered.
	CUtlVector< TreeID_t > m_vecPendingChanges;
	CUtlVector< SentChange_t > m_vecSentChanges;

	CInternalCallback< CUserMatchmaking, TavokServersConnected_t > m_CallbackServersConnected;
	CInternalCallback< CUserMatchmaking, TavokServersDisconnected_t > m_CallbackServersDisconnected;
	CScheduledFunction< CUserMatchmaking > m_ScheduledSendLobbyData{ this, &CUserMatchmaking::SendPendingLobbyData };
	CScheduledFunction< CUserMatchmaking > m_ScheduledRefuseOverdueChanges{ this, &CUserMatchmaking::RefuseOverdueChanges };

	CUtlVector< LobbyListFilter_t > m_vecFilters;       // for the next request, in the order of sending
	HTavokPipe m_hPipeOfFilters = k_hTavokPipeInvalid;  // the pipe that added the first one; it gets the result
	JobID_t m_jobIDLobbyListInFlight = k_GIDNil;
	CUtlVector< CTavokID > m_vecLobbiesFound;
};

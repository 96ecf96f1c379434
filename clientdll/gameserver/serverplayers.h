#pragma once

// The players on a game server. One comes in one of four ways, and the server keeps a record until the game says that they
// have left:
//
//	with a session ticket      BeginAuthSession                     verdict: ValidateAuthTicketResponse_t
//	with a connect token       SendUserConnectAndAuthenticate       GSUserApproved_t, GSUserDenied_t, later GSUserKicked_t
//	with an old-protocol key   _GSSendTavok2UserConnect             GSTavok2UserAccepted_t, and then as with a token
//	as a bot or a guest        CreateUnauthenticatedUserConnection  none; the id is made up here
//
// A second player with the same account becomes a guest under a made-up id, if the limit allows it. Neither a verdict nor the
// end of the server's session removes a record: the game disconnects the player.
//
// The sources: serverplayers.cpp, and .oldprotocol for the players of old games.

#include "clientdll/gameserver/tavok2auth.h"
#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavokid.h"
#include "public/types/gameserver.h"
#include "public/types/session.h"

#include <array>
#include <span>

class CGameServer;

// A player, bot or guest on the server.
struct CUserGameRecord
{
	void Validate( CValidator &validator, const char *pchName );

	CTavokID m_TavokIDUser;
	CTavokID m_TavokIDOwner;  // for a guest: the player whose account it shares
	int32 m_cGuests = 0;
	uint32 m_unIPPublic = 0;
	CUtlVector< uint8 > m_vecToken;  // sent again after each logon
	CUtlString m_sPlayerName;
	uint32 m_unScore = 0;
	double m_flConnectTime = 0;  // a reading of Plat_FloatTime
	EUserAuthState m_eAuthState = k_EUserAuthStatePending;
	int32 m_eDenyReason = k_EDenyReasonNone;
};

class CServerPlayers final : public ITavok2AuthServerFunctions
{
public:
	using Records_t = CUtlVector< CUserGameRecord >;

	explicit CServerPlayers( CGameServer &server ) : m_server( server ) {}
	void Validate( CValidator &validator, const char *pchName );

	int GetUserCount() const;
	std::array< const Records_t *, 3 > GetAllRecords() const;  // in the order in which they are published

	// Returns false for an unknown player, a bot or a guest.
	bool BGetUserGameRecord( CTavokID tavokID, ConnectedUserInfo_t *pInfo ) const;

	// For the service's messages.

	void SendPlayerList();  // after each logon
	void OnUserApproved( CTavokID tavokID );
	void OnUserDenied( CTavokID tavokID, int32 eDenyReason, const char *pchText );
	void OnUserKicked( CTavokID tavokID, int32 eDenyReason );
	void SetAuthSessionResponse( CTavokID tavokID, uint32 eResponse );

	// The rest serves IClientGameServer.

	// Players with a connect token. The blob is that of IClientUser::InitiateGameConnection. It holds the token and the player's
	// id, which _GSSendTavok3UserConnect takes one by one. The first method returns 1 or 0.
	uint32 SendUserConnectAndAuthenticate( uint32 unIPClient, const void *pvAuthBlob, int32 cubAuthBlob, CTavokID *pTavokID );
	bool _GSSendTavok3UserConnect( CTavokID tavokID, uint32 unIPClient, const void *pvCookie, int32 cubCookie );
	void SetCountOfSimultaneousGuestUsersPerTavokAccount( int32 cGuests ) { m_cMaxGuestsPerAccount = cGuests; }

	CTavokID CreateUnauthenticatedUserConnection() { return AddUnauthenticatedUser( CTavokID() ); }
	bool _GSCreateUnauthenticatedUser( CTavokID *pTavokID );

	// _GSSendUserDisconnect returns false if the service could not be told.
	void SendUserDisconnect( CTavokID tavokID );
	bool _GSSendUserDisconnect( CTavokID tavokID, uint32 unUserID );

	// Players with a session ticket.
	EBeginAuthSessionResult BeginAuthSession( const void *pvTicket, int32 cubTicket, CTavokID tavokID );
	void EndAuthSession( CTavokID tavokID );

	bool BUpdateUserData( CTavokID tavokID, const char *pchPlayerName, uint32 unScore );
	bool EnumerateConnectedUsers( int32 iUser, ConnectedUserInfo_t *pInfo );  // without bots and guests

	// Players of the old protocol. The user id is the game's own number for a player. _GSSendUserConnect takes the key and the
	// cookie in one piece of data.
	bool _GSSendUserConnect( uint32 unUserID, uint32 unIPClient, uint16 usPort, const void *pvData, int32 cubData );
	bool _GSSendTavok2UserConnect( uint32 unUserID, const void *pvRawKey, int32 cubRawKey, uint32 unIPClient, uint16 usPort,
		const void *pvCookie, int32 cubCookie );
	bool _GSRemoveUserConnect( uint32 unUserID );
	bool _GSGetTavok2GetEncryptionKeyToSendToNewClient( void *pvKey, uint32 *pcubKey, int32 cubMaxKey );
	void _GSSetSpawnCount( uint32 cSpawns ) { m_Tavok2GameServerAuth.SetSpawnCount( cSpawns ); }

private:
	using Bytes_t = std::span< const uint8 >;

	// A player whose old-protocol key is being validated.
	struct Tavok2Auth_s
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecCookie.Validate( validator, pchName ); }

		uint32 m_hAuth = 0;
		uint32 m_unUserID = 0;
		uint32 m_unIPPublic = 0;
		double m_flTimeAdded = 0;
		CUtlVector< uint8 > m_vecCookie;  // becomes the player's connect token
	};

	bool InternalSendUserConnect( CTavokID *pTavokID, uint32 unIPPublic, Bytes_t token, double flConnectTime );
	CTavokID AddUnauthenticatedUser( CTavokID tavokIDOwner );
	void RemoveUnauthenticatedUser( CTavokID tavokID );
	void KickGuestsOf( CTavokID tavokIDOwner );
	void RemovePlayer( Records_t &vecRecords, CTavokID tavokID );
	void SetVerdict( CUserGameRecord *pRecord, EUserAuthState eState, int32 eDenyReason );
	void CheckPendingAuthTimeouts();
	void OnTavok2AuthResponse( uint32 hValidator, const Tavok2UserID_t *pUserID, uint32 eError ) override;

	CGameServer &m_server;

	// Oldest first. An id is in each list at most once.
	Records_t m_VecUserGameRecord;                 // with a connect token
	Records_t m_VecUserGameRecordFromNewAuthAPI;   // with a session ticket
	Records_t m_VecUnauthenticatedUserGameRecord;  // bots and guests

	uint32 m_unNextAnonAccountID = 0;
	int32 m_cMaxGuestsPerAccount = 0;
	CScheduledFunction< CServerPlayers > m_ScheduledCheckPendingAuth{ this, &CServerPlayers::CheckPendingAuthTimeouts };
	CTavok2GameServerAuth m_Tavok2GameServerAuth{ this };
	CUtlVector< Tavok2Auth_s > m_VecTavok2AuthOutstanding;
};

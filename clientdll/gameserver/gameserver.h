#pragma once

// The user that a game server runs as. It logs on, tells the master servers and the server browser about the server, and
// asks the service whether each player is who they claim to be. A game reaches it as IClientGameServer:
//
//	server.InitGameServer( 0, 27015, 27016, k_EServerFlagDedicated, 480, "1.0" );
//	server.SetServerName( "Harbour" );
//	server.LogOnAnonymous();
//	server.EnableHeartbeats( true );
//
//	server.BeginAuthSession( pubTicket, cubTicket, tavokIDPlayer );
//	// ValidateAuthTicketResponse_t has the verdict
//	server.EndAuthSession( tavokIDPlayer );
//
// A player comes in one of four ways, and the server keeps a record until the game says that they have left:
//
//	with a session ticket      BeginAuthSession                     verdict: ValidateAuthTicketResponse_t
//	with a connect token       SendUserConnectAndAuthenticate       GSUserApproved_t, GSUserDenied_t, later GSUserKicked_t
//	with an old-protocol key   _GSSendTavok2UserConnect             GSTavok2UserAccepted_t, and then as with a token
//	as a bot or a guest        CreateUnauthenticatedUserConnection  none; the id is made up here
//
// No verdict removes a record: the game disconnects the player. Misuse is reported by an API warning (apidebug.h).
// Everything here belongs to the main loop, so nothing is locked.
//
// The sources: gameserver.cpp (life, properties, logon), .players, .oldprotocol, .auth (session tickets), .jobs and .survey;
// masterserverupdater.cpp (heartbeats) and masterserverupdater.queries.cpp (the server browser's protocol).

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/gameserver/challengetable.h"
#include "clientdll/gameserver/tavok2auth.h"
#include "clientdll/user/base/baseuser.h"
#include "common/net/udpsocket.h"
#include "core1/utlbuffer.h"
#include "core1/utlqueue.h"
#include "interfaces/iclientgameserver.h"
#include "public/callbacks/session.h"

#include <array>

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

class CGameServer final : public CBaseUser, public IClientGameServer, public ITavok2AuthServerFunctions, public IUDPSocketCallback
{
public:
	explicit CGameServer( HTavokUser hTavokUser );
	~CGameServer() override;  // tells the service nothing about players or heartbeats

	// For other components.

	CGameID GetGameID() const { return CGameID::FromAppID( m_nAppID ); }
	uint16 GetGamePort() const { return m_usGamePort; }

	// Returns false for an unknown player, a bot or a guest.
	bool BGetUserGameRecord( CTavokID tavokID, ConnectedUserInfo_t *pInfo ) const;

	// For the service's messages.

	void OnUserApproved( CTavokID tavokID );
	void OnUserDenied( CTavokID tavokID, int32 eDenyReason, const char *pchText );
	void OnUserKicked( CTavokID tavokID, int32 eDenyReason );
	void SetAuthSessionResponse( CTavokID tavokID, uint32 eResponse );
	void SetRestartRequested( bool bRequested ) { m_bRestartRequested |= bRequested; }
	void SendHardwareSurvey();

	// IClientGameServer: set-up and logon.

	// With a query port of 0 or 0xFFFF the game shares its own socket: see HandleIncomingPacket. Returns false for app 0, and
	// if the query port is taken.
	bool InitGameServer(
		uint32 unIP, uint16 usGamePort, uint16 usQueryPort, uint32 unFlags, AppId_t nAppID, const char *pchVersion ) override;

	// App 0 stands for the server's present app, else the one in "tavok_appid.txt", else the calling pipe's.
	bool _GSSetServerType( AppId_t nAppID, uint32 unFlags, uint32 unIP, uint16 usGamePort, uint16 usSpectatorPort,
		uint16 usQueryPort, const char *pchGameDir, const char *pchVersion, bool bLANMode ) override;

	void LogOn( const char *pchAccountName, const char *pchPassword ) override;
	void LogOnAnonymous() override;
	void LogOff() override { CBaseUser::LogOff(); }
	bool BSecure() override;
	uint32 GetPublicIP() override;

	HTavokUser GetHTavokUser() override { return CBaseUser::GetHTavokUser(); }
	CTavokID GetTavokID() override { return CBaseUser::GetTavokID(); }
	bool BLoggedOn() override { return CBaseUser::BLoggedOn(); }
	ELogonState GetLogonState() override { return CBaseUser::GetLogonState(); }
	bool BConnected() override { return CBaseUser::BConnected(); }
	uint32 RaiseConnectionPriority( EConnectionPriority ePriority ) override;
	void ResetConnectionPriority( int32 hPriority ) override { CBaseUser::ResetConnectionPriority( hPriority ); }
	void SetCellID( CellID_t unCellID ) override { CBaseUser::SetCellID( unCellID ); }
	void TrackTavokUsageEvent( int32 eEvent, const void *pvKeyValues, int32 cubKeyValues ) override;

	// IClientGameServer: what the server publishes. A string that is too long is cut. A changed value brings the next
	// heartbeat forward; a change of the mod folder or of a rule does not.

	void SetServerName( const char *pchName ) override;  // until it has a name, the server is not published
	void SetGameDescription( const char *pchDescription ) override;
	void SetProduct( const char *pchProduct ) override;
	void SetMapName( const char *pchMap ) override;
	void SetSpectatorServerName( const char *pchName ) override;
	void SetGameTags( const char *pchTags ) override;
	void SetGameData( const char *pchData ) override;
	void SetRegion( const char *pchRegion ) override;
	void SetModDir( const char *pchModDir ) override;
	void SetMaxPlayerCount( int32 cPlayersMax ) override;
	void SetBotPlayerCount( int32 cBots ) override { SetPublished( m_cBotPlayers, cBots ); }
	void SetSpectatorPort( uint16 usPort ) override { SetPublished( m_usSpectatorPort, usPort ); }
	void SetPasswordProtected( bool bProtected ) override { SetServerFlag( k_EServerFlagPassworded, bProtected ); }
	void SetDedicatedServer( bool bDedicated ) override;
	bool _GSUpdateStatus(
		int32, int32, int32 cBots, const char *pchServerName, const char *pchSpectatorName, const char *pchMap ) override;
	void _SetBasicServerData( uint16, bool bDedicated, const char *pchRegion, const char *pchProduct, uint16 cPlayersMax,
		bool bPasswordProtected, const char *pchDescription ) override;

	// The rules. Keys match without case, and keep their first spelling.
	void SetKeyValue( const char *pchKey, const char *pchValue ) override;
	void ClearAllKeyValues() override { m_dictKeyValues.RemoveAll(); }

	// IClientGameServer: heartbeats and queries. Queries are answered only while heartbeats are on.

	void EnableHeartbeats( bool bActive ) override;
	void SetHeartbeatInterval( int32 cSeconds ) override;  // a negative number restores the default
	void ForceHeartbeat() override;
	bool WasRestartRequested() override { return std::exchange( m_bRestartRequested, false ); }

	// With a shared socket, the game hands in each query and sends the replies itself. The last 20 replies are kept, and
	// one that does not fit the game's buffer is dropped.
	bool HandleIncomingPacket( const void *pvData, int32 cubData, uint32 unIP, uint16 usPort ) override;
	int32 GetNextOutgoingPacket( void *pvOut, int32 cubMaxOut, uint32 *punIP, uint16 *pusPort ) override;

	// IClientGameServer: players with a connect token. A second player with the same account becomes a guest under a made-up
	// id, if the limit allows it.

	// The blob is that of IClientUser::InitiateGameConnection. Returns 1 or 0.
	uint32 SendUserConnectAndAuthenticate(
		uint32 unIPClient, const void *pvAuthBlob, int32 cubAuthBlob, CTavokID *pTavokID ) override;
	bool _GSSendTavok3UserConnect( CTavokID tavokID, uint32 unIPClient, const void *pvCookie, int32 cubCookie ) override;
	void SetCountOfSimultaneousGuestUsersPerTavokAccount( int32 cGuests ) override { m_cMaxGuestsPerAccount = cGuests; }

	CTavokID CreateUnauthenticatedUserConnection() override { return AddUnauthenticatedUser( CTavokID() ); }
	bool _GSCreateUnauthenticatedUser( CTavokID *pTavokID ) override;

	// _GSSendUserDisconnect returns false if the service could not be told.
	void SendUserDisconnect( CTavokID tavokID ) override;
	bool _GSSendUserDisconnect( CTavokID tavokID, uint32 unUserID ) override;

	bool BUpdateUserData( CTavokID tavokID, const char *pchPlayerName, uint32 unScore ) override;
	bool EnumerateConnectedUsers( int32 iUser, ConnectedUserInfo_t *pInfo ) override;  // without bots and guests

	// IClientGameServer: session tickets.

	HAuthTicket GetAuthSessionTicket( void *pvTicket, int32 cubMaxTicket, uint32 *pcubTicket ) override;
	EBeginAuthSessionResult BeginAuthSession( const void *pvTicket, int32 cubTicket, CTavokID tavokID ) override;
	void EndAuthSession( CTavokID tavokID ) override;
	void CancelAuthTicket( HAuthTicket hAuthTicket ) override;

	// IClientGameServer: players of the old protocol. The user id is the game's own number for a player.

	bool _GSSendUserConnect( uint32 unUserID, uint32 unIPClient, uint16 usPort, const void *pvData, int32 cubData ) override;
	bool _GSSendTavok2UserConnect( uint32 unUserID, const void *pvRawKey, int32 cubRawKey, uint32 unIPClient, uint16 usPort,
		const void *pvCookie, int32 cubCookie ) override;
	bool _GSRemoveUserConnect( uint32 unUserID ) override;
	bool _GSGetTavok2GetEncryptionKeyToSendToNewClient( void *pvKey, uint32 *pcubKey, int32 cubMaxKey ) override;
	void _GSSetSpawnCount( uint32 cSpawns ) override { m_Tavok2GameServerAuth.SetSpawnCount( cSpawns ); }

	// IClientGameServer: questions to the service. public/callbacks/gameserver.h has the record of each outcome.

	void GetGameplayStats() override;
	TavokAPICall_t GetServerReputation() override;
	TavokAPICall_t AssociateWithClan( CTavokID tavokIDClan ) override;
	TavokAPICall_t ComputeNewPlayerCompatibility( CTavokID tavokIDCandidate ) override;
	bool RequestUserGroupStatus( CTavokID tavokIDUser, CTavokID tavokIDGroup ) override;
	bool _BGetUserAchievementStatus( CTavokID tavokID, const char *pchAchievement ) override;

	// CBaseUser

	CGameServer *GetCGameServer() override { return this; }
	CUserStats *UserStats() override { return m_pUserStats.get(); }
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	using Bytes_t = std::span< const uint8 >;
	using Records_t = CUtlVector< CUserGameRecord >;

	static constexpr uint16 k_usQueryPortShared = 0xFFFF;
	static constexpr int32 k_cSecDefaultHeartbeatInterval = 300;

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

	struct OutgoingPacket_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecPayload.Validate( validator, pchName ); }

		netadr_t m_adrTo;
		CUtlVector< uint8 > m_vecPayload;
	};

	// gameserver.cpp
	bool BHasServerFlag( EServerFlags eFlag ) const { return m_unServerFlags & eFlag; }
	void SetServerFlag( EServerFlags eFlag, bool bSet );
	template < class T >
	void SetPublished( T &field, const T &value )
	{
		if ( std::exchange( field, value ) != value )
			MarkChange();
	}
	bool BSetPublishedText( std::span< char > field, const char *pchText, const char *pchLabel );
	void MarkChange();
	AppId_t FindAppID( const char *pchGameDir );
	bool BPrepareLogOn( EAccountType eAccountType, const char *pchMethod );
	void StartLogOn();
	void HoldConnectionPriority( bool bHold );
	void OnServersConnected( TavokServersConnected_t * );
	void OnPolicyResponse( GSPolicyResponse_t * ) { ForceHeartbeat(); }
	void SendServerType();

	// gameserver.players.cpp
	int GetUserCount() const;
	std::array< const Records_t *, 3 > GetAllRecords() const;  // in the order in which they are published
	bool InternalSendUserConnect( CTavokID *pTavokID, uint32 unIPPublic, Bytes_t token, double flConnectTime );
	CTavokID AddUnauthenticatedUser( CTavokID tavokIDOwner );
	void RemoveUnauthenticatedUser( CTavokID tavokID );
	void KickGuestsOf( CTavokID tavokIDOwner );
	void RemovePlayer( Records_t &vecRecords, CTavokID tavokID );
	void SendPlayerList();
	void CheckPendingAuthTimeouts();

	// gameserver.oldprotocol.cpp
	void OnTavok2AuthResponse( uint32 hValidator, const Tavok2UserID_t *pUserID, uint32 eError ) override;

	// masterserverupdater.cpp
	bool BIsPublished() const { return m_bHeartbeatsActive && m_szServerName[0]; }
	void CheckPacketsAndHeartbeats();
	void SendHeartbeatIfDue();
	void SendHeartbeat();
	void SendGameServerRemove();

	// masterserverupdater.queries.cpp
	bool BSetQueryPort( uint16 usQueryPort );
	uint16 GetQueryPort() const { return m_hQuerySocket != INVALID_SOCKET ? m_usQueryPort : m_usGamePort; }
	void ResetQuerySocket();
	void SetReadingQuerySocket( bool bRead );
	bool BFrameFuncReadQueries( const CCycleTimer & );
	void UDPRecvPkt( int, const netadr_t &adrFrom, const void *pvData, int cubData ) override;
	void OnFatalUDPError( int, int ) override {}
	void HandleQueryPacket( const void *pvData, int cubData, const netadr_t &adrFrom );
	CUtlBuffer &BeginReply( char chType );
	void ReplyChallenge( const netadr_t &adrTo );
	void ReplyInfo( const netadr_t &adrTo );
	void ReplyPlayers( const netadr_t &adrTo );
	void ReplyRules( const netadr_t &adrTo );
	void SendPacket( const CUtlBuffer &buf, const netadr_t &adrTo );

	CInternalCallback< CGameServer, TavokServersConnected_t > m_CallbackServersConnected;
	CInternalCallback< CGameServer, GSPolicyResponse_t > m_CallbackPolicyResponse;
	std::unique_ptr< CUserStats > m_pUserStats;  // of the players
	int m_hConnectionPriority = 0;               // held from the start of a logon, and then while the server has players

	// What the server publishes.
	AppId_t m_nAppID = k_uAppIdInvalid;
	uint32 m_unServerFlags = 0;
	int32 m_cPlayersMax = 0;
	int32 m_cBotPlayers = 0;
	uint32 m_unGameIP = 0;
	uint16 m_usGamePort = 0;
	uint16 m_usSpectatorPort = 0;
	char m_szServerName[64] = {};
	char m_szSpectatorServerName[64] = {};
	char m_szModDir[32] = {};
	char m_szMapName[32] = {};
	char m_szGameDescription[64] = {};
	char m_szGameTags[128] = {};
	char m_szGameData[2048] = {};
	int32 m_nGameDataVersion = 0;
	CUtlString m_sVersion;
	CUtlString m_sProduct;
	CUtlString m_sRegion;
	CUtlMap< CUtlString, CUtlString, int, CCaselessLess > m_dictKeyValues;

	// Players, oldest first. An id is in each list at most once.
	Records_t m_VecUserGameRecord;                 // with a connect token
	Records_t m_VecUserGameRecordFromNewAuthAPI;   // with a session ticket
	Records_t m_VecUnauthenticatedUserGameRecord;  // bots and guests
	uint32 m_unNextAnonAccountID = 0;
	int32 m_cMaxGuestsPerAccount = 0;
	CScheduledFunction< CGameServer > m_ScheduledCheckPendingAuth{ this, &CGameServer::CheckPendingAuthTimeouts };
	CTavok2GameServerAuth m_Tavok2GameServerAuth{ this };
	CUtlVector< Tavok2Auth_s > m_VecTavok2AuthOutstanding;

	// Heartbeats.
	bool m_bHeartbeatsActive = false;
	bool m_bRestartRequested = false;
	int32 m_nHeartbeatInterval = k_cSecDefaultHeartbeatInterval;
	RTime32 m_rtLastHeartbeat = 0;       // 0 while the master servers do not list the server
	RTime32 m_rtFirstPendingChange = 0;  // 0 while the last heartbeat is up to date
	CScheduledFunction< CGameServer > m_ScheduledCheckPacketsAndHeartbeats{ this, &CGameServer::CheckPacketsAndHeartbeats };

	// Queries.
	int m_hQuerySocket = INVALID_SOCKET;  // invalid while the game shares its socket
	uint16 m_usQueryPort = 0;
	CChallengeTable m_challenges;
	CUtlBuffer m_bufReply;  // a member, so that a reply costs no allocation
	CUtlQueue< OutgoingPacket_t > m_queueOutgoingPackets;
	CFrameFunction< CGameServer > m_FrameFuncReadQueries{ "CGameServer::BFrameFuncReadQueries", k_EFrameTypeRunUntilCompleted,
		this, &CGameServer::BFrameFuncReadQueries };
};

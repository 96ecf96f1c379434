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
// Misuse is reported by an API warning (apidebug.h). Everything here belongs to the main loop, so nothing is locked.
//
// Its players are in serverplayers.h, and its answers to the server browser in serverqueries.h. The methods of IClientGameServer
// for these two subjects stand there. The sources here: gameserver.cpp (life, properties, logon), .auth (the server's own
// tickets), .jobs and .survey; masterserverupdater.cpp (heartbeats).

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/gameserver/serverplayers.h"
#include "clientdll/gameserver/serverqueries.h"
#include "clientdll/user/base/baseuser.h"
#include "interfaces/clientgameserverforwards.h"
#include "public/callbacks/session.h"

// What a game server tells the service, the master servers and the server browser about itself.
struct ServerProperties_t
{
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
};

class CGameServer final : public CBaseUser, public CClientGameServerForwards< CGameServer >
{
public:
	explicit CGameServer( HTavokUser hTavokUser );

	// For other components.

	CGameID GetGameID() const { return CGameID::FromAppID( m_properties.m_nAppID ); }
	uint16 GetGamePort() const { return m_properties.m_usGamePort; }
	const ServerProperties_t &GetProperties() const { return m_properties; }
	bool BHasServerFlag( EServerFlags eFlag ) const { return m_properties.m_unServerFlags & eFlag; }
	CServerPlayers &GetPlayers() { return m_players; }
	CServerQueries &GetQueries() { return m_queries; }

	// Only while this holds do the master servers list the server, and browsers get answers.
	bool BIsPublished() const { return m_bHeartbeatsActive && m_properties.m_szServerName[0]; }

	// While the server has players, its connection has a raised priority.
	void HoldConnectionPriority( bool bHold );

	// For the service's messages.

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
	void SetBotPlayerCount( int32 cBots ) override { SetPublished( m_properties.m_cBotPlayers, cBots ); }
	void SetSpectatorPort( uint16 usPort ) override { SetPublished( m_properties.m_usSpectatorPort, usPort ); }
	void SetPasswordProtected( bool bProtected ) override { SetServerFlag( k_EServerFlagPassworded, bProtected ); }
	void SetDedicatedServer( bool bDedicated ) override;
	bool _GSUpdateStatus(
		int32, int32, int32 cBots, const char *pchServerName, const char *pchSpectatorName, const char *pchMap ) override;
	void _SetBasicServerData( uint16, bool bDedicated, const char *pchRegion, const char *pchProduct, uint16 cPlayersMax,
		bool bPasswordProtected, const char *pchDescription ) override;

	// IClientGameServer: heartbeats. Queries are answered only while they are on.

	void EnableHeartbeats( bool bActive ) override;
	void SetHeartbeatInterval( int32 cSeconds ) override;  // a negative number restores the default
	void ForceHeartbeat() override;
	bool WasRestartRequested() override { return std::exchange( m_bRestartRequested, false ); }

	// IClientGameServer: the server's own session tickets.

	HAuthTicket GetAuthSessionTicket( void *pvTicket, int32 cubMaxTicket, uint32 *pcubTicket ) override;
	void CancelAuthTicket( HAuthTicket hAuthTicket ) override;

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
	static constexpr int32 k_cSecDefaultHeartbeatInterval = 300;

	// gameserver.cpp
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
	void OnServersConnected( TavokServersConnected_t * );
	void OnPolicyResponse( GSPolicyResponse_t * ) { ForceHeartbeat(); }
	void SendServerType();

	// masterserverupdater.cpp
	void CheckPacketsAndHeartbeats();
	void SendHeartbeatIfDue();
	void SendHeartbeat();
	void SendGameServerRemove();

	CInternalCallback< CGameServer, TavokServersConnected_t > m_CallbackServersConnected;
	CInternalCallback< CGameServer, GSPolicyResponse_t > m_CallbackPolicyResponse;
	std::unique_ptr< CUserStats > m_pUserStats;  // of the players
	int m_hConnectionPriority = 0;               // held from the start of a logon, and then while the server has players

	ServerProperties_t m_properties;
	CServerPlayers m_players{ *this };
	CServerQueries m_queries{ *this };

	// Heartbeats.
	bool m_bHeartbeatsActive = false;
	bool m_bRestartRequested = false;
	int32 m_nHeartbeatInterval = k_cSecDefaultHeartbeatInterval;
	RTime32 m_rtLastHeartbeat = 0;       // 0 while the master servers do not list the server
	RTime32 m_rtFirstPendingChange = 0;  // 0 while the last heartbeat is up to date
	CScheduledFunction< CGameServer > m_ScheduledCheckPacketsAndHeartbeats{ this, &CGameServer::CheckPacketsAndHeartbeats };
};

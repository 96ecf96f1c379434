#pragma once

// The games that run under a user: their processes, their overlays and the game servers they play on.
//
// A record appears when a game is launched, registers its pipe or names a game server. It goes when no process of the game is
// left. Shortly after every change the whole list is sent to the service, which shows it to the user's friends.
//
// Posting a callback runs listeners at once, so an index or a reference is good only until the next call that changes the list.

#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavokid.h"

#include <span>

class CUser;

// A game server that a game plays on. All zeros means none.
struct GameServerInfo_t
{
	bool operator==( const GameServerInfo_t & ) const = default;
	bool BHasAddress( uint32 unIP, uint16 usPort ) const { return m_unIP == unIP && m_usPort == usPort; }

	CTavokID m_tavokID;
	uint32 m_unIP = 0;
	uint16 m_usPort = 0;
	bool m_bSecure = false;
	bool m_bAdvertised = false;  // by AdvertiseGame, which withdraws this server when it is called without one
};

struct CClientGame
{
	// The client's own process is never a game: its id asserts and is stored as 0.
	void Init( uint32 unProcessID );
	void Validate( CValidator &validator, const char *pchName );

	CGameID m_gameID;
	CUtlString m_strExtraInfo;  // the game's name, if it was launched through the client
	CUtlString m_strCommandLine;
	HTavokPipe m_hPipe = k_hTavokPipeInvalid;
	RTime32 m_rtimeStarted = k_RTime32Nil;

	uint32 m_unProcessID = 0;
	CUtlVector< uint32 > m_vecProcessIDs;  // further processes of the game
	uint32 m_msLastIsRunningCheck = 0;

	GameServerInfo_t m_server;
	CUtlVector< uint8 > m_Token;  // the connect token that was shown to m_server
	CUtlVector< uint8 > m_vecDataBlob;
	uint32 m_unRichPresenceConnect = 0;  // ERichPresenceState (richpresence.cpp); the service does not get it

	uint32 m_unOverlayProcessID = 0;
	uint32 m_eOverlayState = 0;
	int m_cOverlayRestarts = 0;
};

// What a caller knows about a game. Whatever is left out stays as it is in the game's record.
struct ClientGameUpdate_t
{
	CGameID m_gameID;
	uint32 m_unProcessID = 0;
	const char *m_pchExtraInfo = NULL;
	const char *m_pchCommandLine = NULL;
	HTavokPipe m_hPipe = k_hTavokPipeInvalid;
	GameServerInfo_t m_server = {};
	std::span< const uint8 > m_token = {};  // counts only together with a server
};

class CRunningGames final : public CUserPart
{
public:
	explicit CRunningGames( CUser &user );

	// In the order of their start.
	int Count() const { return m_VecClientGame.Count(); }
	const CClientGame &GetClientGame( int iGame ) const { return m_VecClientGame[iGame]; }
	const CClientGame *begin() const { return m_VecClientGame.begin(); }
	const CClientGame *end() const { return m_VecClientGame.end(); }

	// The app's first record on that server, or else its last record, or else -1. A shortcut has no app: only its own records
	// match. For an invalid game id, a record of any app on that server matches.
	int FindClientGame( CGameID gameID, uint32 unIPServer = 0, uint16 usPortServer = 0 ) const;

	// The game that the user is seen to play: the first that is on a game server, or else the first. Zero ids for none.
	CGameID GetCurrentGameID() const;
	CTavokID GetCurrentGameServerID() const;

	// A process has registered a pipe for this game, or was launched for it (without a pipe). Returns true if the game
	// was not running before. The strings may be NULL.
	bool AddGameForPipe(
		uint32 unProcessID, CGameID gameID, const char *pchExtraInfo, const char *pchCommandLine, HTavokPipe hPipe );

	// Adds or updates a record. Returns true if something changed that the service is told, and schedules that report.
	bool UpdateClientGame( const ClientGameUpdate_t &update );

	// Stops tracking the last game that runs in this process.
	void RemoveGameOfProcess( uint32 unProcessID );

	// Called every frame. Removes the games that have ended, and returns whether any is left.
	bool CheckGamesAlive();

	// Asks every game to quit. Returns true if any game's pipe took the request.
	bool SignalGamesToShutDown();

	// Sets the server id of a game. If tavokIDOld is valid, nothing happens unless the game has that id now.
	void SetGameServerTavokID( CGameID gameID, CTavokID tavokIDOld, CTavokID tavokIDNew );

	// The service has found out the id of the server at this address, to which the game showed this token.
	void UpdateGameServerTavokID( CGameID gameID, const GameServerInfo_t &server, std::span< const uint8 > token );

	// Clears the server of the game that plays at this address, or else of the last game without an app id. Returns
	// false if there is neither.
	bool BLeaveGameServer( uint32 unIPServer, uint16 usPortServer );

	// What friends see beside the game's name.
	void SetGameDataBlob( CGameID gameID, const void *pvData, uint32 cubData );

	// For CRichPresence. A change sends the list again.
	void SetGameRichPresenceConnect( AppId_t nAppID, uint32 unValue );

	// Sends the list 50 ms from now, so that a burst of changes becomes one message.
	void ScheduleGamesPlayedUpdate();

	// For the engine, which starts an overlay process for each game. Without a matching record they return false, 0 or NULL.
	bool BSetOverlayPIDForGame( uint32 unGamePID, CGameID gameID, uint32 unOverlayPID );
	bool SetOverlayStateForProcess( uint32 unProcessID, uint32 eState );
	uint32 GetOverlayStateForProcess( uint32 unProcessID ) const;
	uint32 GetProcessIDForPipe( HTavokPipe hPipe ) const;
	const CUtlVector< uint32 > *GetGameProcessIDs( CGameID gameID ) const;
	bool AddGameProcessID( CGameID gameID, uint32 unProcessID );

	void Print() const;
	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID ) override {}  // the games run on, and the next person is seen to play them
	const CClientGame *FindGameOnServer() const;
	void RemoveClientGame( int iGame );
	void StartPlaySession( AppId_t nAppID );
	void EndPlaySession( AppId_t nAppID );
	void PostRunningChanged( CGameID gameID, uint32 unProcessID, bool bEnded );
	void SendGamesPlayed();

	CUser &m_user;
	CUtlVector< CClientGame > m_VecClientGame;
	CScheduledFunction< CRunningGames > m_ScheduledSendGamesPlayed{ this, &CRunningGames::SendGamesPlayed };
};

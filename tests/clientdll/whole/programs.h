#pragma once

// The programs of the story in story.h. Each object runs in a process of its own (remote.h), and uses the library as its
// real counterpart would. A method returns when the library has reported the outcome.

#include "interfaces/iclientfriends.h"
#include "interfaces/iclientgameserver.h"
#include "interfaces/iclientmatchmaking.h"
#include "interfaces/iclientnetworking.h"
#include "interfaces/iclientremotestorage.h"
#include "interfaces/iclientscreenshots.h"
#include "interfaces/iclientuserstats.h"
#include "tests/fixture/world.h"

#include <map>
#include <memory>

class CFrameProbe;

inline constexpr AppId_t k_nGame = 480;
inline constexpr DepotId_t k_nServerDepot = 481;
inline constexpr AppId_t k_nScreenshotApp = 900004;  // the stand-in's id for the app that holds all screenshots
inline constexpr const char *k_pchSaveFile = "slot1.sav";

// What an engine's process holds.
struct Vitals_t
{
	int64 m_cKBHeap;
	int64 m_cKBResident;
	int64 m_cDescriptors;
	int64 m_cThreads;
	int64 m_cJobs;
	double m_flLongestFrame;  // in seconds of processor time, since the previous reading
};

// What another process needs to run on the machine of an engine.
struct Machine_t
{
	pid_t m_pidEngine;
	char m_rgchHome[512];
	char m_rgchPipeAddress[32];
};

// A program that hosts an engine, on a machine of its own.
class CEngineHost
{
public:
	Machine_t GetMachine();
	std::string ReadBaseFile( const std::string &strName );

	// Waits for the end of the session, and moves the clocks until the engine logs on again by itself.
	void ComeBackAfterDrop();

	void PassTime( double flSeconds ) { Advance( flSeconds ); }
	Vitals_t ReadVitals();

protected:
	CEngineHost( const std::string &strMachine, EAccountType eAccountType );
	~CEngineHost();

	CClient m_client;

private:
	std::unique_ptr< CFrameProbe > m_pFrameProbe;
};

class CStudioTool : public CEngineHost
{
public:
	explicit CStudioTool( const std::string &strAccount );

	// Uploads a folder as the next build of the server's depot, and sets it live.
	void Release( const std::string &strFolder );
};

class CDedicatedServer : public CEngineHost
{
public:
	explicit CDedicatedServer( const std::string &strInstallFolder );

	// Takes the name of the map from the installed files.
	void LoadMap();

	// Returns when the service has vouched for the ticket.
	void Admit( CTavokID idPlayer, const std::string &strTicket );
	void WaitForApproval( CTavokID idPlayer );
	void DismissAll();

private:
	IClientGameServer &m_server = m_client.Get( &IClientEngine::GetIClientGameServer );
	const std::string m_strInstallFolder;
	std::map< uint64, int > m_mapVerdicts;  // by player: the latest, or -1
};

// A player's user interface. It hosts the engine to which the player's games attach.
class CPlayerClient : public CEngineHost
{
public:
	explicit CPlayerClient( const std::string &strAccount );

	void AddFriend( CTavokID idOther );
	void RemoveFriend( CTavokID idOther );
	void WaitForRelationship( CTavokID idOther, EFriendRelationship eRelationship );
	void WaitUntilFriendPlays( CTavokID idFriend );
	void WaitUntilNoGameRuns();

	// FinishUploadingSaves returns the result. With bLetTimeOut it moves the clocks until there is one.
	void BeginUploadingSaves();
	EResult FinishUploadingSaves( bool bLetTimeOut );

	// Uploads all of the game's screenshots. Returns the id under which the service has the last one.
	uint64 UploadScreenshots();
	std::string ReadLastScreenshot();
	void DeleteScreenshots();

private:
	void WaitForCloud();
	std::vector< ScreenshotHandle > ListScreenshots( uint64 *phLastUploaded = NULL );
	void BatchAllScreenshots();

	IClientFriends &m_friends = m_client.Get( &IClientEngine::GetIClientFriends );
	IClientRemoteStorage &m_storage = m_client.Get( &IClientEngine::GetIClientRemoteStorage );
	IClientScreenshots &m_screenshots = m_client.Get( &IClientEngine::GetIClientScreenshots );
};

class CGame
{
public:
	explicit CGame( const Machine_t &machine );

	CTavokID CreateLobbyAndInvite( CTavokID idGuest );
	void FollowInvitation( CTavokID idLobby );
	void Say( const std::string &strText );
	std::string HearFrom( CTavokID idMember );
	void LeaveLobby();

	// Returns the maps of the Internet servers that reply, with blanks between them.
	std::string BrowseServers();
	std::string GetTicket();

	void SendPacket( CTavokID idPeer, const std::string &strPacket );
	void AcceptSession( CTavokID idPeer );
	std::string ReadPacket( CTavokID idPeer );

	void SetAchievement( const std::string &strName, bool bUnlocked );
	bool BHasAchievement( const std::string &strName );
	void Save( const std::string &strSave );
	void TakeScreenshot( int nWidth, int nHeight );

private:
	void FetchStats();

	CClient m_client;
	IClientMatchmaking &m_matchmaking = m_client.Get( &IClientEngine::GetIClientMatchmaking );
	IClientNetworking &m_networking = m_client.Get( &IClientEngine::GetIClientNetworking );
	IClientUserStats &m_stats = m_client.Get( &IClientEngine::GetIClientUserStats );
	CTavokID m_idLobby;
};

#pragma once

// The whole system at work, chapter by chapter. story_test.cpp tells it once, and soak_test.cpp over and over.
//
// This process only directs: it asks the service, and calls the programs of programs.h. There are four machines with an
// engine each: the studio's, the server's, Alice's and Bob's. The installer and the players' games are further processes.

#include "tests/clientdll/whole/programs.h"
#include "tests/clientdll/whole/remote.h"
#include "tests/support/filetree.h"

#include <optional>

class CStory : public testing::Test, public CWorld
{
protected:
	struct Player_t
	{
		const std::string m_strName;
		const CTavokID m_id;
		std::optional< CRemote< CPlayerClient > > m_client = {};
		std::optional< CRemote< CGame > > m_game = {};
		std::string m_strSave = {};  // the latest that the game has written
		uint64 m_hUploadedScreenshot = 0;
	};

	CStory();
	void TearDown() override;

	// The chapters, in their order. Each release has another map, and the players' saves differ with it.
	void StudioReleasesABuild();
	void OperatorInstallsItAndRunsTheServer();
	void LogOn( Player_t &player );
	void PlayersBecomeFriends();
	void StartGame( Player_t &player );
	void PlayersMeetInALobby();
	void FindTheServerAndGetIn( Player_t &player );
	void PlayersConnectToEachOther();
	void PlayersTalkAndExchangePackets();
	void PlayersLeaveTheLobby();
	void WinSaveAndTakeAScreenshot( Player_t &player );
	void UploadSaveAndScreenshot( Player_t &player );
	void ExpectThatServiceAndDiskAgree( Player_t &player );

	// Ends both games, unless they are gone, and waits until all that they held has been given up.
	void GamesEnd();

	// The mishaps.
	void ServiceDropsEveryConnection();
	void KillEngineAndGame( Player_t &player );

	// Calls fn( name, program ) for the four programs that host an engine.
	void ForEachEngine( const auto &fn )
	{
		fn( "studio", *m_studio );
		fn( "alice", *m_alice.m_client );
		fn( "bob", *m_bob.m_client );
		fn( "server", *m_server );
	}

	static constexpr const char *k_pchAchievement = "WINNER";

	std::optional< CRemote< CStudioTool > > m_studio;
	std::optional< CRemote< CDedicatedServer > > m_server;
	Player_t m_alice{ "alice", CTavokID( uint64( std::stoull( Service( "account alice" ) ) ) ) };
	Player_t m_bob{ "bob", CTavokID( uint64( std::stoull( Service( "account bob" ) ) ) ) };
	Player_t *const m_rgpPlayers[2] = { &m_alice, &m_bob };

private:
	std::string MapName() const { return "harbour" + std::to_string( m_nRelease ); }

	int m_nRelease = 0;
	Tree_t m_treeReleased;
	unsigned m_cPackets = 0;
};

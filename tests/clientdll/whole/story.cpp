#include "tests/clientdll/whole/story.h"

#include "tests/support/hexbytes.h"

using namespace std::literals;

CStory::CStory() : CWorld( { "own-hosts=1", "upload-chunk-size=65536" } )
{
	for ( const char *pchCommand : {
			  R"(app 480 common={ name="A Game" type=game } ufs={ quota=10000000 maxnumfiles=10 })",
			  "app 900004 ufs={ quota=100000000 maxnumfiles=100 }",
			  "achievement 480 1 0 WINNER",
			  "package 50 apps={ 480 900004 }",
			  "licence alice 50",
			  "licence bob 50",
			  "account studio",
		  } )
		Service( pchCommand );
	m_studio.emplace( "studio"s );
}

// An engine's shutdown is part of the story: Quit throws if it asserts or crashes.
void CStory::TearDown()
{
	if ( !HasFailure() )
		ForEachEngine( []( const char *, auto &program ) { program.Quit(); } );
	EXPECT_EQ( g_cRemoteAssertions, 0 );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

void CStory::StudioReleasesABuild()
{
	m_nRelease++;
	m_treeReleased = {
		{ "bin/server", RandomBytes( 200'000 ) },
		{ "cfg/map.txt", MapName() },
		{ "maps/" + MapName() + ".map", RandomBytes( 100'000, 1000 + m_nRelease ) },
	};
	const CTempDir source;
	WriteTree( source.Path(), m_treeReleased );
	m_studio->Call< &CStudioTool::Release >( source.Path() );
}

void CStory::OperatorInstallsItAndRunsTheServer()
{
	const std::string strFolder = HomePath( "installed" );
	std::filesystem::create_directory( strFolder );
	const CommandResult_t run =
		RunCommand( "exec timeout 300 " + BuiltPath( "tavokcmd" ) + " -command update -game 480 -dir installed 2>&1" );
	EXPECT_EQ( run.m_nExitCode, 0 ) << run.m_strOutput;
	EXPECT_EQ( run.m_strOutput.find( "Assert" ), std::string::npos ) << run.m_strOutput;
	EXPECT_TRUE( HasTree( strFolder, m_treeReleased ) );

	if ( !m_server )
		m_server.emplace( strFolder );
	m_server->Call< &CDedicatedServer::LoadMap >();
}

void CStory::LogOn( Player_t &player )
{
	player.m_client.emplace( player.m_strName );
}

void CStory::PlayersBecomeFriends()
{
	m_alice.m_client->Call< &CPlayerClient::AddFriend >( m_bob.m_id );
	m_bob.m_client->Call< &CPlayerClient::WaitForRelationship >( m_alice.m_id, k_EFriendRelationshipPendingInvitee );
	m_bob.m_client->Call< &CPlayerClient::AddFriend >( m_alice.m_id );
	m_alice.m_client->Call< &CPlayerClient::WaitForRelationship >( m_bob.m_id, k_EFriendRelationshipFriend );
}

void CStory::StartGame( Player_t &player )
{
	player.m_game.emplace( player.m_client->Call< &CPlayerClient::GetMachine >() );
}

void CStory::PlayersMeetInALobby()
{
	m_alice.m_client->Call< &CPlayerClient::WaitUntilFriendPlays >( m_bob.m_id );
	const CTavokID idLobby = m_alice.m_game->Call< &CGame::CreateLobbyAndInvite >( m_bob.m_id );
	m_bob.m_game->Call< &CGame::FollowInvitation >( idLobby );
}

void CStory::FindTheServerAndGetIn( Player_t &player )
{
	// The masters know a server from its next heartbeat on.
	WaitUntil(
		[&] {
			if ( Service( "get listed-servers" ) == "1" )
				return true;
			m_server->Call< &CDedicatedServer::PassTime >( 10 );
			return false;
		},
		"the server's heartbeat" );

	// The list leaves out a server that takes more than two seconds for its reply. Then the player refreshes it.
	WaitUntil( [&] { return player.m_game->Call< &CGame::BrowseServers >() == MapName(); }, "the server in the list" );

	Service( '@' + player.m_strName + " tokens" );  // the stand-in does not replace used ones by itself
	m_server->Call< &CDedicatedServer::Admit >( player.m_id, player.m_game->Call< &CGame::GetTicket >() );
}

void CStory::PlayersConnectToEachOther()
{
	m_alice.m_game->Call< &CGame::SendPacket >( m_bob.m_id, "hello" );
	m_bob.m_game->Call< &CGame::AcceptSession >( m_alice.m_id );
	EXPECT_EQ( m_bob.m_game->Call< &CGame::ReadPacket >( m_alice.m_id ), "hello" );
}

void CStory::PlayersTalkAndExchangePackets()
{
	for ( auto [pFrom, pTo] : { std::pair( &m_alice, &m_bob ), std::pair( &m_bob, &m_alice ) } )
	{
		const std::string strText = "packet " + std::to_string( ++m_cPackets ) + " follows";
		pFrom->m_game->Call< &CGame::Say >( strText );
		EXPECT_EQ( pTo->m_game->Call< &CGame::HearFrom >( pFrom->m_id ), strText );

		const std::string strPacket = RandomBytes( 20'000, m_cPackets );
		pFrom->m_game->Call< &CGame::SendPacket >( pTo->m_id, strPacket );
		EXPECT_TRUE( pTo->m_game->Call< &CGame::ReadPacket >( pFrom->m_id ) == strPacket );
	}
}

void CStory::PlayersLeaveTheLobby()
{
	for ( Player_t *pPlayer : m_rgpPlayers )
		pPlayer->m_game->Call< &CGame::LeaveLobby >();
	WaitForService( "lobbies-of 480", "-" );
}

void CStory::WinSaveAndTakeAScreenshot( Player_t &player )
{
	player.m_game->Call< &CGame::SetAchievement >( k_pchAchievement, true );
	player.m_strSave = player.m_strName + " has won on " + MapName() + RandomBytes( 30'000, m_nRelease );
	player.m_game->Call< &CGame::Save >( player.m_strSave );
	player.m_game->Call< &CGame::TakeScreenshot >( 320 + m_nRelease % 64, 240 );
}

void CStory::UploadSaveAndScreenshot( Player_t &player )
{
	player.m_client->Call< &CPlayerClient::BeginUploadingSaves >();
	EXPECT_EQ( player.m_client->Call< &CPlayerClient::FinishUploadingSaves >( false ), k_EResultOK ) << player.m_strName;
	player.m_hUploadedScreenshot = player.m_client->Call< &CPlayerClient::UploadScreenshots >();
}

void CStory::ExpectThatServiceAndDiskAgree( Player_t &player )
{
	SCOPED_TRACE( player.m_strName );
	const Player_t &other = &player == &m_alice ? m_bob : m_alice;
	EXPECT_EQ( Service( "friends " + player.m_strName ), std::to_string( other.m_id.ToUint64() ) );
	player.m_client->Call< &CPlayerClient::WaitForRelationship >( other.m_id, k_EFriendRelationshipFriend );

	EXPECT_EQ( Service( "unlocked " + player.m_strName + " 480" ), k_pchAchievement );
	EXPECT_TRUE( player.m_game->Call< &CGame::BHasAchievement >( k_pchAchievement ) );

	const std::string strSavePath = "userdata/" + std::to_string( player.m_id.GetAccountID() ) + "/480/remote/" + k_pchSaveFile;
	EXPECT_TRUE( player.m_client->Call< &CPlayerClient::ReadBaseFile >( strSavePath ) == player.m_strSave );
	EXPECT_TRUE(
		HexBytes( Service( "cloud-file " + player.m_strName + " 480 " + k_pchSaveFile + " bytes" ) ) == player.m_strSave );

	EXPECT_TRUE( HexBytes( Service( "screenshot " + std::to_string( player.m_hUploadedScreenshot ) + " image" ) ) ==
		player.m_client->Call< &CPlayerClient::ReadLastScreenshot >() );
}

void CStory::GamesEnd()
{
	for ( Player_t *pPlayer : m_rgpPlayers )
	{
		if ( pPlayer->m_game && !pPlayer->m_game->BWasKilled() )
			pPlayer->m_game->Quit();
		pPlayer->m_game.reset();
		pPlayer->m_client->Call< &CPlayerClient::WaitUntilNoGameRuns >();
		WaitForService( "persona-of " + pPlayer->m_strName + " game", "0" );
	}
	WaitForService( "lobbies-of 480", "-" );
	m_server->Call< &CDedicatedServer::DismissAll >();
}

void CStory::ServiceDropsEveryConnection()
{
	Service( "@all drop" );
	ForEachEngine( []( const char *, auto &program ) { program.template Call< &CEngineHost::ComeBackAfterDrop >(); } );
	WaitForService( "get online", "4" );
}

void CStory::KillEngineAndGame( Player_t &player )
{
	player.m_client->Kill();
	player.m_game.reset();
}

#include "tests/clientdll/whole/story.h"

class Story : public CStory
{};

TEST_F( Story, FromTheStudiosBuildToThePlayersCloud )
{
	StudioReleasesABuild();
	OperatorInstallsItAndRunsTheServer();

	LogOn( m_alice );
	LogOn( m_bob );
	PlayersBecomeFriends();
	StartGame( m_alice );
	StartGame( m_bob );
	PlayersMeetInALobby();
	FindTheServerAndGetIn( m_alice );
	FindTheServerAndGetIn( m_bob );
	PlayersConnectToEachOther();
	PlayersTalkAndExchangePackets();

	// The lobby, the players' session and their tickets outlast this.
	Service( "forget" );
	ServiceDropsEveryConnection();
	PlayersTalkAndExchangePackets();
	WaitUntil( [&] { return Service( "@server count ClientAuthList" ) != "0"; }, "the server's list of tickets" );
	WaitForService( "@server field ClientAuthList -1 4#", "2" );
	m_server->Call< &CDedicatedServer::WaitForApproval >( m_alice.m_id );
	m_server->Call< &CDedicatedServer::WaitForApproval >( m_bob.m_id );
	PlayersLeaveTheLobby();

	WinSaveAndTakeAScreenshot( m_alice );
	WinSaveAndTakeAScreenshot( m_bob );
	UploadSaveAndScreenshot( m_alice );

	// Bob's save and screenshot are only on his disk.
	KillEngineAndGame( m_bob );
	EXPECT_EQ( Service( "cloud-list bob 480" ), "-" );
	LogOn( m_bob );
	UploadSaveAndScreenshot( m_bob );
	StartGame( m_bob );

	ExpectThatServiceAndDiskAgree( m_alice );
	ExpectThatServiceAndDiskAgree( m_bob );
	GamesEnd();
}

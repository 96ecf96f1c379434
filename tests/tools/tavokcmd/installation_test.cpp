// What `cmake --install` lays out, after it has been moved: an operator runs the installer, and a studio builds a game.

#include "tests/tools/tavokcmd/installerfixture.h"

#include "interfaces/iclientfriends.h"
#include "interfaces/iclientmatchmaking.h"
#include "interfaces/iclientremotestorage.h"
#include "interfaces/iclientuserstats.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/stats.h"
#include "tests/support/machine.h"
#include "tests/support/process.h"

#include <unistd.h>

namespace fs = std::filesystem;

class Installation : public CInstallerTest
{
protected:
	Installation()
	{
		OutputOf( "cmake --install '" + BuiltPath( ".." ) + "' --prefix " + m_dir.Path( "first" ) );
		fs::rename( m_dir.Path( "first" ), m_strPrefix );
	}

	// Builds an example with nothing but what is installed.
	void BuildExample( const std::string &strName )
	{
		// It calls the library's objects through its own copy of the classes, which the sanitizer would take for others.
		fs::copy( SourcePath( "examples/" + strName + ".cpp" ), strName + ".cpp" );
		OutputOf( "g++ -std=c++20 -Wall -Wextra -Werror " BUILD_FLAGS " -fno-sanitize=vptr " + strName + ".cpp -o " + strName +
			" $( PKG_CONFIG_PATH=" + m_strPrefix + "/lib/pkgconfig pkg-config --cflags --libs tavokclient )" );
	}

	const CTempDir m_dir;
	const std::string m_strPrefix = m_dir.Path( "moved" );
};

TEST_F( Installation, AnOperatorWhoCannotWriteThereInstallsAndUpdatesAnApp )
{
	// The operator has another home folder, and the default settings but for the service's address.
	const std::string strHome = m_dir.Path( "operator" );
	fs::create_directories( strHome + "/game" );
	OutputOf( "cp " + GetService().Path( "*.cfg " ) + strHome );
	OutputOf( "chmod -R a+rX " + m_dir.Path() + ' ' + GetService().Path() + " && chmod -R a-w " + m_strPrefix );
	std::string strProgram = "-C " + strHome + " HOME=" + strHome + ' ';
	if ( geteuid() == 0 )
	{
		OutputOf( "chown -R 65534 " + strHome );
		strProgram += "setpriv --reuid 65534 --regid 65534 --clear-groups ";
	}
	strProgram += m_strPrefix + "/bin/tavokcmd";

	Tree_t tree = { { "kept", RandomBytes( 3 * k_cubChunk, 1 ) }, { "dropped", "old" } };
	const std::string strManifest = Publish( 10, tree );
	EXPECT_EQ( Tavokcmd( "-command update -game 10 -dir game", strProgram ), Updated( "Installing 10:App 10 ..." ) );
	EXPECT_TRUE( HasTree( strHome + "/game", tree ) );
	EXPECT_THAT( ReadWholeFile( strHome + "/TavokBeta/logs/content_log.txt" ),
		testing::HasSubstr( "/depotcache/11_" + strManifest + ".manifest: Permission denied" ) );

	tree.erase( "dropped" );
	tree["added"] = "new";
	Publish( 10, tree );
	Service( "forget" );
	EXPECT_EQ( Tavokcmd( "-command update -game 10 -dir game", strProgram ), Updated( "Updating 10:App 10 ..." ) );
	EXPECT_TRUE( HasTree( strHome + "/game", tree ) );
	EXPECT_EQ( RequestedChunks().size(), 1u );
	OutputOf( "chmod -R u+w " + m_strPrefix );
}

TEST_F( Installation, TheExampleGameBuildsFromTheInstalledHeadersAndPlays )
{
#ifdef __SANITIZE_ADDRESS__
	SKIP_IF_EMULATED( "qemu maps the game's libraries where the sanitizer needs its shadow memory" );
#endif
	BuildExample( "game" );
	EXPECT_EQ( RunCommand( "./game 2>&1" ).m_strOutput, "No client is running.\n" );
	EXPECT_EQ(
		OutputOf( BuiltPath( "play" ) + " 10 ./game 'app 10 ufs={ quota=1000 maxnumfiles=10 }' 'achievement 10 1 0 WINNER'" ),
		"Playing as Alice\nSaved\nUnlocked WINNER\n" );

	for ( const char *pchCommand : { "account alice persona=Alice", "account bob persona=Bob", "friends alice bob",
			  "app 10 ufs={ quota=1000 maxnumfiles=10 }", "package 10 apps={ 10 }", "licence alice 10",
			  "achievement 10 1 0 WINNER" } )
		Service( pchCommand );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();
	IClientFriends &friends = ui.Get( &IClientEngine::GetIClientFriends );
	friends.SetPersonaState( k_EPersonaStateOnline );
	WaitUntil( [&] {
		return friends.GetFriendPersonaName( friends.GetFriendByIndex( 0, k_EFriendFlagFriend ) ) == std::string( "Bob" );
	} );
	IClientRemoteStorage &storage = ui.Get( &IClientEngine::GetIClientRemoteStorage );
	storage.SynchronizeApp( 10, true, false );
	WaitUntil( [&] { return !storage.IsAppSyncInProgress( 10 ); } );

	EXPECT_EQ( OutputOf( "TavokAppId=10 ./game" ), "Playing as Alice\nFriend: Bob\nSaved\nUnlocked WINNER\n" );
	EXPECT_EQ( Service( "unlocked alice 10" ), "WINNER" );
	storage.SynchronizeApp( 10, false, true );
	WaitForService( "cloud-list alice 10", "progress.sav" );
}

static void SkipTo( CChildProcess &program, const std::string &strLine )
{
	while ( program.ReadLine() != strLine )
		;
}

// The game's part: it saves, counts the times that Alice has played and, on the laptop, adds a server to the favorites. Tells its
// parent what it has found.
static void Play( const std::string &strComputer, const std::string &strSave )
{
	CClient game = CClient::Attach( 10 );
	game.Utils().SetAppIDForCurrentPipe( 10, true );
	IClientRemoteStorage &storage = game.Get( &IClientEngine::GetIClientRemoteStorage );
	IClientMatchmaking &matchmaking = game.Get( &IClientEngine::GetIClientMatchmaking );
	IClientUserStats &stats = game.Get( &IClientEngine::GetIClientUserStats );
	char szSave[100] = {};
	storage.FileRead( 10, k_ERemoteStorageFileRootDefault, "progress.sav", szSave, sizeof( szSave ) );
	TellParent( szSave + ( ", favorites: " + std::to_string( matchmaking.GetFavoriteGameCount() ) ) );

	storage.FileWrite( 10, k_ERemoteStorageFileRootDefault, "progress.sav", strSave.data(), strSave.size() );
	if ( strComputer == "laptop" )
	{
		matchmaking.AddFavoriteGame( 10, 0x0A000001, 27015, 27015, k_EFavoriteFlagFavorite, 1 );
		WaitUntil( [] { return fs::exists( BasePath( "userdata/1001/900001/remote/serverbrowser_hist.vdf" ) ); } );
	}

	int32 cPlayed = 0;
	stats.RequestCurrentStats( CGameID( 10 ) );
	EXPECT_EQ( game.WaitFor< UserStatsFetched_t >().m_eResult, k_EResultOK );
	EXPECT_TRUE( stats.GetStat( CGameID( 10 ), "played", &cPlayed ) );
	EXPECT_TRUE( stats.SetStat( CGameID( 10 ), "played", cPlayed + 1 ) );
}

// Alice plays at one of her computers, with the example host. If it asks which saves to keep, it gets the answer. Returns what
// the game finds at its start.
static std::string PlayAt( const std::string &strComputer, const std::string &strSave, const std::string &strAnswer = "" )
{
	CHostProcess computer(
		[]( std::string strComputer, std::string strSave, std::string strAnswer ) {
			const std::string strHost = HomePath( "host" );
			UseMachine( strComputer );
			CChildProcess host( { strHost, "alice", "10", "echo playing; read line" } );
			host.WriteLine( "secret" );
			if ( !strAnswer.empty() )
			{
				SkipTo( host, "This computer and the cloud both have new saves. Which shall stay, \"here\" or \"cloud\"?" );
				host.WriteLine( strAnswer );
			}
			SkipTo( host, "playing" );

			CHostProcess game(
				[]( std::string strComputer, std::string strSave ) { Play( strComputer, strSave ); }, strComputer, strSave );
			TellParent( game.Hear() );
			game.Join();
			host.WriteLine( "quit" );
			EXPECT_EQ( host.Wait(), 0 );
		},
		strComputer, strSave, strAnswer );
	const std::string strFound = computer.Hear();
	computer.Join();
	return strFound;
}

TEST_F( Installation, TheExampleHostLogsOnAndRunsAGame )
{
#ifdef __SANITIZE_ADDRESS__
	SKIP_IF_EMULATED( "qemu maps the library where the sanitizer needs its shadow memory" );
#endif
	BuildExample( "game" );
	BuildExample( "host" );
	for ( const char *pchCommand : { "account alice persona=Alice", "app 10 ufs={ quota=1000 maxnumfiles=10 }",
			  "app 900001 ufs={ quota=10000 maxnumfiles=10 }", "package 10 apps={ 10 }", "licence alice 10",
			  "achievement 10 1 0 WINNER", "stat 10 2 played" } )
		Service( pchCommand );

	EXPECT_THAT( OutputOf( "./host alice 10 ./game 2>&1 </dev/null || true" ), testing::StartsWith( "use: host " ) );
	EXPECT_EQ( OutputOf( "echo wrong | ./host alice 10 ./game 2>&1 || true" ), "The logon failed with result 5.\n" );
	EXPECT_THAT(
		OutputOf( "echo secret | ./host alice 10 ./game" ), testing::HasSubstr( "Playing as Alice\nSaved\nUnlocked WINNER\n" ) );
	EXPECT_EQ( Service( "cloud-list alice 10" ), "progress.sav" );

	// She plays on while the computer does not reach the cloud, and then on her laptop.
	std::string strSave = "level 2";
	int cFavorites = 0;
	for ( const auto &[pchAnswer, pchKept] : { std::pair( "here", "at home" ), std::pair( "cloud", "on the road" ) } )
	{
		const std::string strFavorites = ", favorites: " + std::to_string( cFavorites );
		Service( "set cloud=refuse" );
		EXPECT_EQ( PlayAt( "home", "at home" ), strSave + strFavorites );
		Service( "set cloud=open" );
		EXPECT_EQ( PlayAt( "laptop", "on the road" ), strSave + strFavorites );

		cFavorites = 1;
		strSave = std::string( "after " ) + pchAnswer;
		EXPECT_EQ( PlayAt( "home", strSave, pchAnswer ), pchKept + std::string( ", favorites: 1" ) );
		EXPECT_EQ( Service( "cloud-file alice 10 progress.sav text" ), strSave );
	}

	EXPECT_EQ( Service( "user-stat alice 10 played" ), "6" );
}

// Runs a game as a player would: beside a client that is logged on, here to the stand-in service.
//
//	play APPID COMMAND [SERVICE-COMMAND...]
//	play 10 ./game 'app 10 ufs={ quota=1000 maxnumfiles=10 }' 'achievement 10 1 0 WINNER'
//
// The player "alice" owns the app. The service's commands, in tests/service/README.md, come before the logon. The exit code
// is the game's.

#include "core0/dbg.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/billing.h"
#include "tests/fixture/world.h"

#include <filesystem>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>

static void SynchronizeCloud( const CClient &ui, AppId_t unAppID, bool bDownload )
{
	IClientRemoteStorage &storage = ui.Get( &IClientEngine::GetIClientRemoteStorage );
	storage.SynchronizeApp( unAppID, bDownload, !bDownload );
	WaitUntil( [&] { return !storage.IsAppSyncInProgress( unAppID ); } );
}

static int Play( const std::string &strApp, const std::string &strGame, const std::vector< std::string > &vecServiceCommands )
{
	SpewOutputFunc( []( int, const char *pchText ) { fputs( pchText, stderr ); } );  // the standard output is the game's
	const std::string strFolder = std::filesystem::current_path();
	CWorld world;
	for ( const std::string &strCommand : { std::string( "account alice persona=Alice" ),
			  "package " + strApp + " apps={ " + strApp + " }", "licence alice " + strApp } )
		world.Service( strCommand );
	for ( const std::string &strCommand : vecServiceCommands )
		world.Service( strCommand );

	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();

	const AppId_t unAppID = std::stoul( strApp );
	SynchronizeCloud( ui, unAppID, true );
	const int nStatus = system( ( "cd '" + strFolder + "' && export TavokAppId=" + strApp + "; " + strGame ).c_str() );
	SynchronizeCloud( ui, unAppID, false );
	return WIFEXITED( nStatus ) ? WEXITSTATUS( nStatus ) : 1;
}

int main( int argc, char **argv )
{
	if ( argc < 3 )
	{
		fprintf( stderr, "use: %s APPID COMMAND [SERVICE-COMMAND...]\n", argv[0] );
		return 2;
	}
	try
	{
		return Play( argv[1], argv[2], { argv + 3, argv + argc } );
	}
	catch ( const std::exception &error )
	{
		fprintf( stderr, "%s\n", error.what() );
		return 1;
	}
}

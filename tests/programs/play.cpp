// Runs a game as a player would: beside a client that is logged on, here to the stand-in service.
//
//	play APPID COMMAND [SERVICE-COMMAND...]
//	play 10 ./game 'app 10 ufs={ quota=1000 maxnumfiles=10 }' 'achievement 10 1 0 WINNER'
//	play 10 -       a prompt in place of the game, for the library's console commands. "help" lists them.
//
// The player "alice" owns the app. The service's commands, in tests/service/README.md, come before the logon. The exit code
// is the game's.

#include "clientdll/engine/tavokengine.h"
#include "common/jobs/jobmgr.h"
#include "core0/dbg.h"
#include "core1/convar.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/billing.h"
#include "tests/fixture/world.h"

#include <filesystem>
#include <iostream>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>

static void SynchronizeCloud( const CClient &ui, AppId_t unAppID, bool bDownload )
{
	IClientRemoteStorage &storage = ui.Get( &IClientEngine::GetIClientRemoteStorage );
	// Exactly one of the two flags is set: true downloads before the game, false uploads after it.
	storage.SynchronizeApp( unAppID, bDownload, !bDownload );
	WaitUntil( [&] { return !storage.IsAppSyncInProgress( unAppID ); } );
}

static void ListJobs( uintptr_t, CConCommandArgs &, ConCommand * )
{
	OnEngine( [] { GTavokEngine().GetJobMgr().DumpRunningJobs( 1 ); } );
}

static void PrintJobStack( uintptr_t, CConCommandArgs &args, ConCommand * )
{
	// The arguments are captured by reference, so this lambda must have run before the handler
	// returns.
	OnEngine( [&] { GTavokEngine().GetJobMgr().PrintJobCallStacks( args.Arg( 1 ), 1 ); } );
}

static void ListCommands( uintptr_t, CConCommandArgs &, ConCommand * )
{
	for ( ConCommandBase *pCommand = GetConCommandList(); pCommand; pCommand = pCommand->GetNext() )
	{
		// The list also holds entries that are not commands, and those are left out.
		if ( pCommand->IsCommand() )
			Msg( "%-24s %s\n", pCommand->GetName(), pCommand->GetHelpText() );
	}
}

static ConCommand s_jobs( "jobs", ListJobs, "Lists the living jobs" );
static ConCommand s_stack( "stack", PrintJobStack, "<job name> Prints where a job waits" );
static ConCommand s_help( "help", ListCommands, "Lists the commands. \"service COMMAND\" is one for the stand-in service" );

static void RunLine( CWorld &world, const std::string &strLine )
{
	CConCommandArgs args;
	args.Tokenize( strLine.c_str() );
	ConCommandBase *pCommand = FindConCommandBase( args.GetCommand() );
	// The prefix is 8 characters long, so "service account bob" sends "account bob". It is tested
	// first, and so wins over a console command of that name. An empty line matches no branch and
	// prints nothing.
	if ( strLine.starts_with( "service " ) )
		Msg( "%s\n", world.Service( strLine.substr( 8 ) ).c_str() );
	else if ( pCommand && pCommand->IsCommand() )
		static_cast< ConCommand * >( pCommand )->Dispatch( 0, args );
	else if ( *args.GetCommand() )
		Msg( "There is no command \"%s\".\n", args.GetCommand() );
}

static void RunPrompt( CWorld &world )
{
	// The comma prints the prompt before each read, and the loop ends with the input.
	for ( std::string strLine; fputs( "> ", stderr ), std::getline( std::cin, strLine ); )
	{
		// An exception costs only the line that raised it. Without this it would reach main and
		// end the session.
		try
		{
			RunLine( world, strLine );
		}
		catch ( const std::exception &error )
		{
			Msg( "%s\n", error.what() );
		}
	}
}

static int Play( const std::string &strApp, const std::string &strGame, const std::vector< std::string > &vecServiceCommands )
{
	SpewOutputFunc( []( int, const char *pchText ) { fputs( pchText, stderr ); } );  // the standard output is the game's
	// Taken before the world is built, so that the game can later be started from the caller's
	// folder.
	const std::string strFolder = std::filesystem::current_path();
	CWorld world;
	// The package gets the app's own number: for app 10 these are "package 10 apps={ 10 }" and
	// "licence alice 10".
	for ( const std::string &strCommand : { std::string( "account alice persona=Alice" ),
			  "package " + strApp + " apps={ " + strApp + " }", "licence alice " + strApp } )
		world.Service( strCommand );
	for ( const std::string &strCommand : vecServiceCommands )
		world.Service( strCommand );

	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	// The licences must have arrived before the app's cloud files are synchronized.
	ui.WaitFor< LicensesUpdated_t >();

	const AppId_t unAppID = std::stoul( strApp );
	SynchronizeCloud( ui, unAppID, true );
	if ( strGame == "-" )
	{
		Msg( "A game attaches with TavokAppId=%s Tavok3Master=%s in its environment.\n", strApp.c_str(), PipeAddress().c_str() );
		RunPrompt( world );
		return 0;
	}
	// The shell runs the command, so it may carry arguments, and the app id is exported only to
	// that shell and its children.
	const int nStatus = system( ( "cd '" + strFolder + "' && export TavokAppId=" + strApp + "; " + strGame ).c_str() );
	SynchronizeCloud( ui, unAppID, false );
	// An exit code of 3 is passed on as 3, while an end without an exit code becomes 1.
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
		// The braces hold two pointers into argv, so they form a range, which is empty when argc
		// is 3.
		return Play( argv[1], argv[2], { argv + 3, argv + argc } );
	}
	catch ( const std::exception &error )
	{
		fprintf( stderr, "%s\n", error.what() );
		return 1;
	}
}

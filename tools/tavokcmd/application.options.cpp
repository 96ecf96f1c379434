// Whether the command line makes sense, and what a script adds to it.

#include "tools/tavokcmd/application.h"
#include "tools/tavokcmd/script.h"
#include "tools/tavokcmd/utils.h"

#include <string.h>

static void PrintUsage( const char *pchProgram )
{
	printf( R"(Use: %s.sh -command <command> [parameters] [flags]
Or: %s.sh +runscript <tavokcmd_script_file>

Commands:
   update: Install or update a game
   uninstall: Remove a game
   list: View available games and their status

Parameters:
   -game <appid>             -   Game AppID to install / update / uninstall
      (use '-command list' to see available games)
   -dir <installdir>         -   Game install dir
      (if dir not specified, will use ~/Tavok/tavokapps/common/<gamename>/)
   -username <username>      -   Tavok account username
   -password <password>      -   Tavok account password
   -tavok_guard_code <code>  -   Tavok guard authorization code
   -beta <beta_name>         -   Beta name to use
   -beta_password <password> -   Beta password (if any)

Flags:
   -verify_all               -   Verify all game files are up to date
   -remember_password        -   Remember password

For example: %s.sh -command update -game 1234 -dir /quorm -username alice -password secret
)",
		pchProgram, pchProgram, pchProgram );
}

bool CApplication::BIsCommand( const char *pchCommand ) const
{
	return BSameWord( m_CommandLine.ParmValue( "-command", "" ), pchCommand );
}

bool CApplication::CheckCommandline()
{
	if ( m_CommandLine.ParmCount() < 2 )
	{
		PrintUsage( m_CommandLine.ParmCount() ? m_CommandLine.GetParm( 0 ) : "tavokcmd" );
		return false;
	}

	const char *pchScript = m_CommandLine.ParmValue( "+runscript" );
	if ( pchScript && !ParseScript( pchScript ) )
		return false;

	const bool bNeedsGame = BIsCommand( "update" ) || BIsCommand( "uninstall" );
	const char *pchDir = m_CommandLine.ParmValue( "-dir" );
	if ( !m_CommandLine.ParmValue( "-command" ) )
		Error( "No command specified.\n" );
	else if ( !bNeedsGame && !BIsCommand( "list" ) )
		Error( "Invalid command specified.\n" );
	else if ( bNeedsGame && !m_CommandLine.FindParm( "-game" ) )
		Error( "No game specified.\n" );
	else if ( bNeedsGame && GetGame() == k_uAppIdInvalid )
		Error( "Invalid game specified %s.\n", m_CommandLine.ParmValue( "-game", "" ) );
	else if ( m_CommandLine.FindParm( "-dir" ) && !pchDir )
		// As without the option, the app in the library would be updated or removed.
		Error( "No install dir specified.\n" );
	else if ( pchDir && !IsDir( pchDir ) )
		Error( "'%s' doesn't exist or isn't a directory.\n", pchDir );
	else if ( pchDir && strchr( pchDir, '\\' ) )
		// The library takes a backslash for a slash, and would install elsewhere.
		Error( "The install dir '%s' must not have a backslash.\n", pchDir );
	else if ( pchDir && BSameDir( pchDir, GetExeDir() ) )
		// The library refuses this folder too, and would then go on with the app of the same id in its own library.
		Error( "Please set the game install path to something other than the Tavok install folder\n" );
	else
		return true;
	return false;
}

bool CApplication::ParseScript( const char *pchPath )
{
	FILE *pFile = fopen( pchPath, "rbe" );
	if ( !pFile )
	{
		Error( "Unable to open '%s'.\n", pchPath );
		return false;
	}

	char szLine[256];  // a longer line counts as several
	while ( fgets( szLine, sizeof( szLine ), pFile ) )
	{
		for ( const std::string &strParm : TranslateScriptLine( szLine ) )
			m_CommandLine.AddParm( strParm.c_str() );
	}
	fclose( pFile );
	return true;
}

#include "clientdll/user/user.internal.h"
#include "common/log/enum_names.h"
#include "common/settings/deployment.h"
#include "core0/pathtools.h"
#include "core0/process.h"
#include "core1/fileio.h"

#include <charconv>
#include <errno.h>
#include <filesystem>
#include <limits.h>
#include <mutex>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

static ConVar s_bDisableVistrelOverlay( "bDisableVistrelOverlay", "0", FCVAR_TUNABLE );

static constexpr uint32 k_cLauncherToolsInRange = 200;

// Operating systems with a higher type number can ask the user for more rights when a program starts.
static constexpr int k_nLastOSTypeWithoutElevation = 8;

namespace
{
// Tells a process that is started while this object lives which game it is.
class CGameEnvironment
{
public:
	CGameEnvironment( CGameID gameID, AppId_t nAppID, const char *pchAccountName, bool bFromVistrel )
	{
		Plat_SetEnvironmentVariable( "TavokGameId", gameID.FormatText() );
		Plat_SetEnvironmentVariable( "TavokAppId", CFormatBuffer< 16 >( "%u", nAppID ) );
		Plat_SetEnvironmentVariable( "TavokAppUser", pchAccountName );
		Plat_SetEnvironmentVariable( "TavokVistrel", bFromVistrel ? "1" : "0" );
	}
	~CGameEnvironment()
	{
		for ( const char *pchName : { "TavokGameId", "TavokAppId", "TavokVistrel" } )
			Plat_SetEnvironmentVariable( pchName, "" );
	}
};

// A copy of this process's environment, to be changed for one child.
class CChildEnvironment
{
public:
	CChildEnvironment()
	{
		for ( char **ppch = environ; ppch && *ppch; ppch++ )
			m_vecEntries.emplace_back( *ppch );
	}

	void Set( const std::string &strName, const std::string &strValue )
	{
		std::erase_if( m_vecEntries, [&]( const std::string &strEntry ) { return strEntry.starts_with( strName + '=' ); } );
		m_vecEntries.push_back( strName + '=' + strValue );
	}

	// Returns the array for execve. It is valid until the next call of Set.
	std::vector< char * > GetPointers()
	{
		std::vector< char * > vecPointers;
		for ( std::string &strEntry : m_vecEntries )
			vecPointers.push_back( strEntry.data() );
		vecPointers.push_back( NULL );
		return vecPointers;
	}

private:
	std::vector< std::string > m_vecEntries;
};
}  // namespace

static std::string GetEnv( const char *pchName )
{
	return OrEmpty( getenv( pchName ) );
}

// A mod is launched as its app, with " -gameid " and the mod's game id on the command line.
static CGameID GetGameIDForLaunch( const char *pchCommandLine, CGameID gameID, AppId_t nAppID )
{
	static constexpr std::string_view k_option = " -gameid ";
	const char *pchOption = strstr( pchCommandLine, k_option.data() );
	if ( !pchOption )
		return gameID;

	const char *pchNumber = pchOption + k_option.size();
	const char *pchEnd = NULL;
	CGameID gameIDMod( Q_strtoui64( pchNumber, &pchEnd, 10 ) );
	AssertAsOrReturn( pchEnd != pchNumber, "nRead == 1", gameID );
	return gameIDMod.GetType() == k_EGameIDTypeMod && gameIDMod.IsValid() && gameIDMod.AppID() == nAppID ? gameIDMod : gameID;
}

// The TV-mode interface sets the variable before each launch of its own.
static bool BTakeLaunchedFromVistrel()
{
	bool bFromVistrel = Q_stricmp( GetEnv( "TavokLauncherUI" ).c_str(), "vistrel" ) == 0 && !s_bDisableVistrelOverlay.GetBool();
	Plat_SetEnvironmentVariable( "TavokLauncherUI", "" );
	return bFromVistrel;
}

static bool BIsLauncherTool( AppId_t nAppID )
{
	return nAppID == AppId_t( g_AppIDLauncherTool.GetInt() ) ||
		nAppID - g_AppIDFirstLauncherTool.GetInt() < k_cLauncherToolsInRange;
}

// The started program may lose its environment on the way, so it also finds its app id in a file.
static void WriteAppIDFile( const char *pchWorkingFolder, AppId_t nAppID )
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	buf.Printf( "%d\n", int32( nAppID ) );
	bool bWritten =
		BWriteBufferToFile( buf, CUtlStringBuilder( "%s/tavok_appid.txt", *pchWorkingFolder ? pchWorkingFolder : "." ) );
	AssertAs( bWritten, "Failed to save tavok_appid.txt" );
}

// Returns the process id, or 0.
static uint32 ShellExecute( const char *pchApplication, const char *pchCommandLine, const char *pchWorkingFolder )
{
	std::string strProgram = pchApplication;
	if ( pchCommandLine[0] == '"' && pchApplication[0] != '"' )
		strProgram = '"' + strProgram + '"';

	bool bBeginsWithProgram = Q_strnicmp( pchCommandLine, strProgram.c_str(), strProgram.size() ) == 0;
	return ThreadShellExecute(
		pchApplication, pchCommandLine + ( bBeginsWithProgram ? strProgram.size() : 0 ), pchWorkingFolder );
}

static std::filesystem::path GetLibraryFolder( const char *pchName )
{
	char rgchHome[PATH_MAX];
	Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) );
	std::filesystem::path folder = std::filesystem::path( rgchHome ) / ".tavok" / pchName;
	std::error_code error;
	std::filesystem::path resolved = std::filesystem::canonical( folder, error );
	return error ? folder : resolved;
}

// pchOverlayLibrary is NULL for a game without an overlay.
static CChildEnvironment BuildChildEnvironment( const std::string &strWorkingFolder, const char *pchOverlayLibrary )
{
	std::filesystem::path folder32 = GetLibraryFolder( "bin32" );
	CChildEnvironment environment;
	environment.Set( "LD_LIBRARY_PATH",
		GetEnv( "LD_LIBRARY_PATH" ) + ':' + folder32.string() + ':' + GetLibraryFolder( "bin64" ).string() + ':' +
			strWorkingFolder + ':' + strWorkingFolder + "/bin" );
	if ( pchOverlayLibrary && !getenv( "SUPPRESS_TAVOK_OVERLAY" ) )
		environment.Set( "LD_PRELOAD", GetEnv( "LD_PRELOAD" ) + ':' + pchOverlayLibrary );
	environment.Set( "TAVOK_CLIENT_CONFIG_FILE", folder32.parent_path() / "tavok.cfg" );
	if ( EUniverse eUniverse = GTavokEngine().GetConnectedUniverse(); eUniverse != k_EUniversePublic )
		environment.Set( "TavokUniverse", std::to_string( eUniverse ) );
	return environment;
}

static void ReapChildren( int )
{
	int nErrnoInterrupted = errno;
	while ( waitpid( -1, NULL, WNOHANG ) > 0 )
		continue;
	errno = nErrnoInterrupted;
}

static void InstallChildReaper()
{
	struct sigaction action = {};
	action.sa_handler = ReapChildren;
	action.sa_flags = SA_NOCLDSTOP;
	sigemptyset( &action.sa_mask );
	sigaction( SIGCHLD, &action, NULL );
}

// Runs in the child of a fork. Another thread may have held any lock at that moment, so nothing here allocates or uses stdio.
[[noreturn]] static void ExecuteInChild( char *const *ppchArguments, char *const *ppchEnvironment, const char *pchWorkingFolder )
{
	[[maybe_unused]] int nResult = chdir( pchWorkingFolder );  // without a usable folder the game runs in the client's
	execve( ppchArguments[0], ppchArguments, ppchEnvironment );

	char rgchMessage[64] = "Failed to execute process: ";
	char *pchEnd = std::to_chars( rgchMessage + strlen( rgchMessage ), std::end( rgchMessage ) - 1, errno ).ptr;
	*pchEnd++ = '\n';
	nResult = write( STDERR_FILENO, rgchMessage, pchEnd - rgchMessage );
	_exit( 1 );
}

// Returns the process id, or 0.
static uint32 RunInShell( const char *pchCommandLine, const char *pchWorkingFolder, const char *pchOverlayLibrary )
{
	static std::once_flag s_onceInstallReaper;
	std::call_once( s_onceInstallReaper, InstallChildReaper );

	const char *rgpchArguments[] = { "/bin/sh", "-c", pchCommandLine, NULL };
	CChildEnvironment environment = BuildChildEnvironment( pchWorkingFolder, pchOverlayLibrary );
	std::vector< char * > vecEnvironment = environment.GetPointers();

	pid_t pid = fork();
	if ( pid == 0 )
		ExecuteInChild( const_cast< char *const * >( rgpchArguments ), vecEnvironment.data(), pchWorkingFolder );
	return std::max( pid, 0 );
}

bool CUser::SpawnProcess( uint32, uint32, const char *pchApplication, const char *pchCommandLine, uint32,
	const char *pchWorkingFolder, CGameID gameID, AppId_t nAppID, const char *pchGameName, bool bUseShellExecute )
{
	pchCommandLine = OrEmpty( pchCommandLine );
	pchWorkingFolder = OrEmpty( pchWorkingFolder );
	gameID = GetGameIDForLaunch( pchCommandLine, gameID, nAppID );

	CUtlString strGameName;
	if ( gameID.GetType() == k_EGameIDTypeApp && gameID.AppID() != k_uAppIdInvalid )
	{
		bUseShellExecute |= GetCMInterface().GetOSType() > k_nLastOSTypeWithoutElevation &&
			GetAppInfoValue( gameID.AppID(), "extended/AllowElevation" ) == "1";
		strGameName = GetAppInfoValue( gameID.AppID(), "name" );
		if ( strGameName.IsEmpty() )
			strGameName.Format( "Unknown App %u", gameID.AppID() );
		if ( !pchGameName )
			pchGameName = strGameName;
	}

	bool bApplication = EAppTypeFromName( GetAppInfoValue( gameID.AppID(), "common/type" ) ) == k_EAppTypeApplication;
	const char *pchOverlayLibrary = bApplication ? "lumenhud.so" : "quillhud.so";
	if ( !BIsAppOverlayEnabled( nAppID ) )
		pchOverlayLibrary = NULL;
	if ( bUseShellExecute && nAppID != k_uAppIdInvalid )
		WriteAppIDFile( pchWorkingFolder, nAppID );

	CGameEnvironment environment(
		gameID, nAppID, GetCMInterface().GetAccountName(), BTakeLaunchedFromVistrel() && !bApplication );
	uint32 unProcessID = bUseShellExecute ? ShellExecute( OrEmpty( pchApplication ), pchCommandLine, pchWorkingFolder )
										  : RunInShell( pchCommandLine, pchWorkingFolder, pchOverlayLibrary );
	if ( unProcessID == 0 )
		return false;

	m_runningGames.AddGameForPipe( unProcessID, gameID, pchGameName, pchCommandLine, k_hTavokPipeInvalid );
	if ( BIsLauncherTool( gameID.AppID() ) )
		m_runningGames.RemoveGameOfProcess( unProcessID );
	return true;
}

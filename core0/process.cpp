#include "core0/process.h"

#include "core0/kernelfile.h"

#include <atomic>
#include <errno.h>
#include <list>
#include <mutex>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <vector>

namespace
{
constexpr const char *k_pchWhiteSpace = " \t\r\n";

// A process whose first thread has ended also shows the state "Z", but it lives as long as it has other threads.
bool BIsZombie( uint32 unProcessID )
{
	const std::string strStatus = ReadKernelFile( "/proc/" + std::to_string( unProcessID ) + "/status" );
	return strStatus.find( "\nState:\tZ" ) != strStatus.npos && strStatus.find( "\nThreads:\t1\n" ) != strStatus.npos;
}

std::string ReadCommandLine()
{
	const std::string strArguments = ReadKernelFile( "/proc/self/cmdline" );
	std::string strCommandLine;
	for ( size_t iArgument = 0; iArgument < strArguments.size(); )
	{
		const std::string strArgument = &strArguments[iArgument];
		const bool bQuote = strArgument.empty() || strArgument.find_first_of( k_pchWhiteSpace ) != strArgument.npos;
		if ( iArgument != 0 )
			strCommandLine += ' ';
		strCommandLine += bQuote ? '"' + strArgument + '"' : strArgument;
		iArgument += strArgument.size() + 1;
	}
	return strCommandLine;
}
}  // namespace

uint32 ThreadGetCurrentProcessId()
{
	return getpid();
}

bool ThreadIsProcessActive( uint32 unProcessID )
{
	// To kill(), zero and negative ids mean process groups.
	const pid_t pid = static_cast< pid_t >( unProcessID );
	if ( pid <= 0 || ( kill( pid, 0 ) != 0 && errno == ESRCH ) )
		return false;
	return !BIsZombie( unProcessID );
}

const char *Plat_GetCommandLine()
{
	// Never freed, so that static destructors can still ask.
	static const char *const s_pchCommandLine = strdup( ReadCommandLine().c_str() );
	return s_pchCommandLine;
}

void Plat_SetEnvironmentVariable( const char *pchName, const char *pchValue )
{
	static std::mutex s_mutex;
	const std::lock_guard lock( s_mutex );

	// For a variable that exists, setenv() frees nothing, and takes the lock that the host's own calls take.
	if ( getenv( pchName ) )
	{
		setenv( pchName, pchValue, true );
		return;
	}

	// A new array takes the place of the old one. Neither is ever freed.
	struct Addition_t
	{
		std::string m_strEntry;
		std::vector< char * > m_vecArray;
	};
	static auto &s_listAdditions = *new std::list< Addition_t >;
	Addition_t &addition = s_listAdditions.emplace_back( std::string( pchName ) + '=' + pchValue );
	for ( char **ppchEntry = environ; ppchEntry && *ppchEntry; ppchEntry++ )
		addition.m_vecArray.push_back( *ppchEntry );
	addition.m_vecArray.push_back( addition.m_strEntry.data() );
	addition.m_vecArray.push_back( NULL );
	std::atomic_ref( environ ).store( addition.m_vecArray.data() );
}

uint32 ThreadShellExecute( const char *pchProgram, const char *pchArguments, const char *pchFolder )
{
	if ( !pchProgram )
		return 0;

	using Words_t = std::vector< std::string >;
	Words_t vecWords = { pchProgram };
	SplitCommandLine(
		pchArguments, []( const char *pchWord, void *pvWords ) { static_cast< Words_t * >( pvWords )->push_back( pchWord ); },
		&vecWords );
	std::vector< char * > vecArguments;
	for ( std::string &strWord : vecWords )
		vecArguments.push_back( strWord.data() );
	vecArguments.push_back( NULL );

	posix_spawn_file_actions_t actions;
	if ( posix_spawn_file_actions_init( &actions ) != 0 )
		return 0;
	pid_t pid = 0;
	const bool bHasFolder = pchFolder && pchFolder[0];
	const bool bStarted = ( !bHasFolder || posix_spawn_file_actions_addchdir_np( &actions, pchFolder ) == 0 ) &&
		posix_spawnp( &pid, pchProgram, &actions, NULL, vecArguments.data(), environ ) == 0;
	posix_spawn_file_actions_destroy( &actions );
	return bStarted ? pid : 0;
}

void SplitCommandLine( const char *pchCommandLine, void ( *pfnWord )( const char *pchWord, void *pvContext ), void *pvContext )
{
	const char *pch = pchCommandLine ? pchCommandLine : "";
	while ( *( pch += strspn( pch, k_pchWhiteSpace ) ) )
	{
		std::string strWord;
		for ( bool bQuoted = false; *pch && ( bQuoted || !strchr( k_pchWhiteSpace, *pch ) ); pch++ )
		{
			if ( *pch == '"' )
				bQuoted = !bQuoted;
			else
				strWord += *pch;
		}
		pfnWord( strWord.c_str(), pvContext );
	}
}

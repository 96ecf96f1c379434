#include "tests/support/process.h"

#include "tests/support/files.h"

#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <signal.h>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

CommandResult_t RunCommand( const std::string &strCommand, std::string_view input )
{
	// Through files, so that neither side waits for the other however much there is.
	CTempDir dir;
	WriteWholeFile( dir.Path( "in" ), input );
	std::string strRedirect = "exec <'" + dir.Path( "in" ) + "' >'" + dir.Path( "out" ) + "'\n";
	int nExitCode = CChildProcess( { "/bin/bash", "--norc", "-o", "pipefail", "-c", strRedirect + strCommand } ).Wait();
	return { nExitCode, ReadWholeFile( dir.Path( "out" ) ) };
}

std::string OutputOf( const std::string &strCommand, std::string_view input )
{
	CommandResult_t result = RunCommand( strCommand, input );
	if ( result.m_nExitCode != 0 )
		throw std::runtime_error(
			strCommand + ": exit code " + std::to_string( result.m_nExitCode ) + '\n' + result.m_strOutput );
	return result.m_strOutput;
}

int CountPassedUnderHelgrind( const std::string &strFilter )
{
	constexpr std::string_view k_passed = "[  PASSED  ] ";

	CommandResult_t result = RunCommand( "valgrind -q --tool=helgrind --fair-sched=yes --error-exitcode=9 '--suppressions=" +
		SourcePath( "tests/support/helgrind.supp" ) + "' '" + std::filesystem::read_symlink( "/proc/self/exe" ).string() +
		"' '--gtest_filter=" + strFilter + "'" );
	size_t iPassed = result.m_strOutput.rfind( k_passed );
	if ( result.m_nExitCode != 0 || iPassed == std::string::npos )
		throw std::runtime_error( "under helgrind:\n" + result.m_strOutput );
	return std::stoi( result.m_strOutput.substr( iPassed + k_passed.size() ) );
}

CChildProcess::CChildProcess( const std::vector< std::string > &vecArguments )
{
	std::vector< char * > vecArgv;
	for ( const std::string &strArgument : vecArguments )
		vecArgv.push_back( const_cast< char * >( strArgument.c_str() ) );
	vecArgv.push_back( NULL );

	// The input is a socket, since writing to one can fail without a signal.
	int rgfdInput[2];
	int rgfdOutput[2];
	if ( socketpair( AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, rgfdInput ) != 0 || pipe2( rgfdOutput, O_CLOEXEC ) != 0 ||
		( m_pid = fork() ) < 0 )
		throw std::runtime_error( "cannot start " + vecArguments[0] );

	if ( m_pid == 0 )
	{
		prctl( PR_SET_PDEATHSIG, SIGKILL );
		dup2( rgfdInput[0], STDIN_FILENO );
		dup2( rgfdOutput[1], STDOUT_FILENO );
		execvp( vecArgv[0], vecArgv.data() );
		_exit( 127 );
	}
	close( rgfdInput[0] );
	close( rgfdOutput[1] );
	m_fdInput = rgfdInput[1];
	m_fdOutput = rgfdOutput[0];
}

CChildProcess::~CChildProcess()
{
	Kill();
	close( m_fdInput );
	close( m_fdOutput );
}

void CChildProcess::WriteLine( const std::string &strLine )
{
	std::string strAll = strLine + '\n';
	if ( send( m_fdInput, strAll.data(), strAll.size(), MSG_NOSIGNAL ) != static_cast< ssize_t >( strAll.size() ) )
		throw std::runtime_error( "the program does not take: " + strLine );
}

bool CChildProcess::BReadUntilLine( int cMilliseconds )
{
	while ( m_strUnread.find( '\n' ) == std::string::npos )
	{
		pollfd output = { m_fdOutput, POLLIN, 0 };
		if ( poll( &output, 1, cMilliseconds ) <= 0 )
			return false;
		char rgch[65536];
		ssize_t cub = read( m_fdOutput, rgch, sizeof( rgch ) );
		if ( cub <= 0 )
			return false;
		m_strUnread.append( rgch, cub );
	}
	return true;
}

bool CChildProcess::BHasLine()
{
	return BReadUntilLine( 0 );
}

std::string CChildProcess::ReadLine()
{
	if ( !BReadUntilLine( 60'000 ) )
		throw std::runtime_error( "the program says no more; its last words: " + m_strUnread );
	size_t cchLine = m_strUnread.find( '\n' );
	std::string strLine = m_strUnread.substr( 0, cchLine );
	m_strUnread.erase( 0, cchLine + 1 );
	return strLine;
}

int CChildProcess::Wait()
{
	shutdown( m_fdInput, SHUT_WR );
	int nStatus = 0;
	if ( m_pid == 0 || TEMP_FAILURE_RETRY( waitpid( m_pid, &nStatus, 0 ) ) < 0 )
		return -1;
	m_pid = 0;
	return WIFEXITED( nStatus ) ? WEXITSTATUS( nStatus ) : 128 + WTERMSIG( nStatus );
}

void CChildProcess::Kill()
{
	if ( m_pid == 0 )
		return;
	kill( m_pid, SIGKILL );
	Wait();
}

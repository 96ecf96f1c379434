#include "tests/support/hostprocess.h"

#include "tests/support/standin.h"

#include <fcntl.h>
#include <filesystem>
#include <iostream>
#include <stdexcept>
#include <unistd.h>

static constexpr std::string_view k_childOption = "--host-process";

// The child's line to its parent. Its standard output goes to the error output, so that reports do not get mixed in.
static int s_fdToParent = -1;

// A function has another address in every process, but always the same distance from this one.
static uintptr_t Origin()
{
	return reinterpret_cast< uintptr_t >( &TellParent );
}

std::vector< std::string > CHostProcess::CommandLineFor( Entry_t pfnEntry, const std::vector< std::string > &vecArgs )
{
	std::vector< std::string > vecCommand = { std::filesystem::read_symlink( "/proc/self/exe" ), std::string( k_childOption ),
		std::to_string( reinterpret_cast< uintptr_t >( pfnEntry ) - Origin() ) };
	for ( const std::string &strArg : vecArgs )
		vecCommand.push_back( CStandIn::Data( strArg ) );
	return vecCommand;
}

bool CHostProcess::BRunIfChild( int argc, char **argv )
{
	if ( argc < 3 || argv[1] != k_childOption )
		return false;

	s_fdToParent = fcntl( STDOUT_FILENO, F_DUPFD_CLOEXEC, 0 );
	dup2( STDERR_FILENO, STDOUT_FILENO );

	std::vector< std::string > vecArgs;
	for ( int iArg = 3; iArg < argc; iArg++ )
		vecArgs.push_back( CStandIn::BytesOf( argv[iArg] ) );
	reinterpret_cast< Entry_t >( Origin() + uintptr_t( std::stoull( argv[2] ) ) )( vecArgs.data() );
	return true;
}

void CHostProcess::Join()
{
	if ( int nExitCode = m_process.Wait() )
		throw std::runtime_error( "a host process ended with exit code " + std::to_string( nExitCode ) );
}

void TellParent( const std::string &strLine )
{
	if ( dprintf( s_fdToParent, "%s\n", strLine.c_str() ) < 0 )
		throw std::runtime_error( "the parent process does not listen" );
}

std::string HearParent()
{
	std::string strLine;
	std::getline( std::cin, strLine );
	return strLine;
}

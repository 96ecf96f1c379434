#pragma once

// Runs the real installer on the world's machine, against the stand-in service.

#include "tests/fixture/world.h"
#include "tests/support/matchers.h"

#include <filesystem>
#include <sstream>

// How one run of the installer ended.
struct Run_t
{
	int m_nExitCode = 0;
	std::string m_strOutput;  // without the progress lines
	std::string m_strErrors;

	bool operator==( const Run_t & ) const = default;
	friend void PrintTo( const Run_t &run, std::ostream *pStream )
	{
		*pStream << "exit code " << run.m_nExitCode << ", output:\n" << run.m_strOutput << "errors:\n" << run.m_strErrors;
	}
};

class CInstallerTest : public testing::Test, public CWorld
{
protected:
	// The arguments are as for the shell.
	static Run_t Tavokcmd( const std::string &strArguments, const std::string &strProgram = BuiltPath( "tavokcmd" ) )
	{
		const CommandResult_t result = RunCommand( "exec timeout 300 '" + strProgram + "' " + strArguments + " 2>errors.txt" );
		return { result.m_nExitCode, WithoutProgress( result.m_strOutput ), ReadWholeFile( "errors.txt" ) };
	}

	// An anonymous run that got as far as its command, and printed this for it.
	static Run_t Anonymous( int nExitCode, const std::string &strOutput, const std::string &strErrors = "" )
	{
		return Session( "anonymously", nExitCode, strOutput, strErrors );
	}

	static Run_t Session(
		const std::string &strWho, int nExitCode, const std::string &strOutput, const std::string &strErrors = "" )
	{
		return { nExitCode,
			"Logging on Tavok " + strWho + " ...\nLogged on\nWaiting for licenses update...\n" + strOutput + "Logging off\n",
			strErrors };
	}

private:
	static std::string WithoutProgress( const std::string &strOutput )
	{
		std::string strRest;
		std::istringstream lines( strOutput );
		for ( std::string strLine; getline( lines, strLine ); )
		{
			if ( strLine.find( ", progress: " ) == std::string::npos )
				strRest += strLine + '\n';
		}
		return strRest;
	}
};

#pragma once

// Runs the real installer on the world's machine, against the stand-in service.

#include "tests/fixture/world.h"
#include "tests/support/filetree.h"
#include "tests/support/matchers.h"

#include <set>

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
	// The arguments are as for the shell. strProgram may begin with variables for its environment: "A=1 /bin/program".
	static Run_t Tavokcmd( const std::string &strArguments, const std::string &strProgram = BuiltPath( "tavokcmd" ) );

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

	// An anonymous update that went well, with the line that says what it was: "Installing 10:App 10 ...".
	static Run_t Updated( const std::string &strLine, const std::string &strErrors = "" )
	{
		return Anonymous( 0, "Requesting appinfo update.\n" + strLine + "\nUp to date.\n", strErrors );
	}

	// What the installer adds when a logon, install or update has failed.
	static std::string WhereTheLogsAre() { return "The details are in the logs: " + BasePath( "logs" ) + '\n'; }

	// Publishes a tree in chunks of k_cubChunk, and returns the manifest's id.
	static constexpr size_t k_cubChunk = 4096;
	std::string Publish( int nAppID, const Tree_t &tree, const std::string &strOptions = "" );

	// Digests in hex: those of a build, and those that were requested since the service's last "forget".
	using Digests_t = std::multiset< std::string >;
	Digests_t ChunksOf( const std::string &strManifest );
	Digests_t RequestedChunks();
};

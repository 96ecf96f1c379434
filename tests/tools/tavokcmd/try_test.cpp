// The script "try" of the top folder, with the programs of this build.

#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"

#include <filesystem>

using testing::ContainsRegex;
using testing::HasSubstr;

// Runs the script in a temporary folder, with HOME and TMPDIR set to subfolders of it, and checks
// the exit code and the merged output. After each test the destructor checks that the home folder
// is still empty and that no process is left.
class Try : public testing::Test
{
protected:
	Try()
	{
		for ( const char *pchFolder : { "home", "tmp" } )
			std::filesystem::create_directory( m_dir.Path( pchFolder ) );
	}

	~Try() override
	{
		EXPECT_TRUE( std::filesystem::is_empty( m_dir.Path( "home" ) ) );
		// The pattern matches a working folder at any depth below the temporary one.
		EXPECT_EQ( RunCommand( "find /proc/[0-9]*/cwd -lname '" + m_dir.Path( "*' 2>/dev/null" ) ).m_strOutput, "" )
			<< "a process is left behind";
	}

	CommandResult_t RunTry( const std::string &strArguments )
	{
		return RunCommand( "cd " + m_dir.Path() + " && HOME=$PWD/home TMPDIR=$PWD/tmp TAVOK_BIN='" + BuiltPath( "" ) + "' '" +
			SourcePath( "try" ) + "' " + strArguments + " 2>&1" );
	}

	CTempDir m_dir;
};

TEST_F( Try, InstallsUpdatesAndRepairsItsOwnApp )
{
	const CommandResult_t result = RunTry( "" );
	EXPECT_EQ( result.m_nExitCode, 0 );
	// The update and the repair fetch one chunk each, so the other 26 must come from the disk.
	EXPECT_THAT( result.m_strOutput,
		ContainsRegex( "Installing 1000.*Downloading, progress: .*fetched 27 of 27 chunks.*"
					   "Updating 1000.*fetched 1 of 27 chunks.*Validating 1000.*fetched 1 of 27 chunks" ) );
	EXPECT_EQ( OutputOf( m_dir.Path( "tmp/*/installed/bin/server" ) ), "The server is running.\n" );
}

TEST_F( Try, TakesTheReadersFilesAndLeavesThemAlone )
{
	// Two of these entries are published: the one with data and ".empty". The link and "why?" are
	// reported and left out.
	const std::string strData = RandomBytes( 100'000 );
	WriteWholeFile( m_dir.Path( "my files/a folder/a $file" ), strData );
	WriteWholeFile( m_dir.Path( "my files/.empty" ), "" );
	WriteWholeFile( m_dir.Path( "my files/why?" ), "" );
	std::filesystem::create_directory( m_dir.Path( "my files/nothing" ) );
	std::filesystem::create_symlink( "/etc", m_dir.Path( "my files/link" ) );

	const CommandResult_t result = RunTry( "'my files'" );
	EXPECT_EQ( result.m_nExitCode, 0 );
	EXPECT_THAT( result.m_strOutput, ContainsRegex( "no plain file: link.*its name: why.*Published 2 files.*== Done" ) );
	EXPECT_EQ( ReadWholeFile( m_dir.Path( "my files/a folder/a $file" ) ), strData );
	EXPECT_TRUE( std::filesystem::is_symlink( m_dir.Path( "my files/link" ) ) );
}

TEST_F( Try, StopsTheServiceAfterAnError )
{
	// The home folder is empty, so the script fails for lack of content, and the destructor then
	// looks for leftover processes.
	const CommandResult_t result = RunTry( "home" );
	EXPECT_EQ( result.m_nExitCode, 1 );
	EXPECT_THAT( result.m_strOutput, HasSubstr( "holds no file with content" ) );
}

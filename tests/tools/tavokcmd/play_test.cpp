// The prompt of the program "play". installation_test.cpp has it run a game.

#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"

using testing::AllOf;
using testing::HasSubstr;

// Feeds six console commands to the program on its standard input and looks for their replies in
// the merged output and errors. Two of them are unknown, and the exit code is still 0.
TEST( Play, RunsConsoleCommandsAtAPrompt )
{
	const CommandResult_t result = RunCommand( BuiltPath( "play" ) + " 10 - 'app 10' 2>&1",
		"app_info_print 10\nservice count ClientLogon\nservice nonsense\nnonsense\nhelp\njobs\n" );
	EXPECT_EQ( result.m_nExitCode, 0 );
	EXPECT_THAT( result.m_strOutput,
		AllOf( HasSubstr( "\"App 10\"" ), HasSubstr( "> 1\n" ), HasSubstr( "no such command: nonsense" ),
			HasSubstr( "There is no command \"nonsense\".\n" ), HasSubstr( "\ndownload_sources " ),
			HasSubstr( "Num Threads" ) ) );
}

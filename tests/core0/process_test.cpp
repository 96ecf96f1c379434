/*
 * Starts real child processes and looks at what reached them: their arguments, working folder and
 * environment. It also covers process ids that are ended, reaped or unusual, and an environment
 * that grows while other threads read it.
 */
#include "core0/process.h"
#include "tests/support/files.h"
#include "tests/support/machine.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <thread>

TEST( Process, ShellExecutePassesArgumentsThatNoShellHasSeen )
{
	const CTempDir folder;
	// Puts brackets around each argument, so that empty ones and blanks inside them show. The
	// relative file name lands in the folder given to ThreadShellExecute.
	WriteWholeFile( folder.Path( "script" ), "printf '[%s]' \"$@\" > arguments" );
	const pid_t pid = ThreadShellExecute( "sh", " script  \"two words\" a\"b c\" \"\" $HOME;ls", folder.Path().c_str() );
	ASSERT_NE( pid, 0 );

	// The child has ended, but is not reaped yet.
	siginfo_t info;
	// WNOWAIT leaves the child a zombie, whose id still exists; asking whether the id exists would
	// not be enough.
	ASSERT_EQ( waitid( P_PID, pid, &info, WEXITED | WNOWAIT ), 0 );
	EXPECT_FALSE( ThreadIsProcessActive( pid ) );
	waitpid( pid, NULL, 0 );
	EXPECT_EQ( ReadWholeFile( folder.Path( "arguments" ) ), "[two words][ab c][][$HOME;ls]" );

	// As signed ids the last two are 0 and -1, which kill() takes for groups of processes.
	for ( uint32 unProcessID : { uint32( pid ), 0u, 0xFFFFFFFFu } )
		EXPECT_FALSE( ThreadIsProcessActive( unProcessID ) );
	EXPECT_TRUE( ThreadIsProcessActive( ThreadGetCurrentProcessId() ) );
}

TEST( Process, ShellExecuteFailsWithoutProgramOrFolder )
{
	SKIP_IF_EMULATED( "qemu runs vfork as fork, so posix_spawn does not learn that the program failed to start" );
	EXPECT_EQ( ThreadShellExecute( "/no/such/program", NULL, NULL ), 0u );
	EXPECT_EQ( ThreadShellExecute( "true", NULL, "/no/such/folder" ), 0u );
}

TEST( Process, TheEnvironmentChangesWhileOtherThreadsReadIt )
{
	const std::string strPath = getenv( "PATH" );
	std::vector< std::jthread > vecReaders;
	for ( int i = 0; i < 2; i++ )
	{
		vecReaders.emplace_back( [&]( std::stop_token stop ) {
			while ( !stop.stop_requested() )
				ASSERT_EQ( getenv( "PATH" ), strPath );
		} );
	}
	for ( int i = 0; i < 300; i++ )
		Plat_SetEnvironmentVariable( ( "TAVOK_TEST" + std::to_string( i ) ).c_str(), "new" );
	// Destroying a jthread asks it to stop and joins it.
	vecReaders.clear();

	Plat_SetEnvironmentVariable( "TAVOK_TEST0", "changed" );
	EXPECT_EQ( OutputOf( "printf \"$TAVOK_TEST0 $TAVOK_TEST299\"" ), "changed new" );
}

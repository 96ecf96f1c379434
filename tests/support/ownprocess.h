#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

// Runs the body of a test in a child process, for what cannot be undone, such as a shutdown or a full table.
// The other tests of the program then still pass when it is run by hand, all in one process.
template < class TBody >
void RunInOwnProcess( TBody body )
{
	fflush( NULL );
	pid_t pid = fork();
	if ( pid == 0 )
	{
		body();
		exit( testing::Test::HasFailure() ? 1 : 0 );
	}

	int nStatus = -1;
	ASSERT_EQ( waitpid( pid, &nStatus, 0 ), pid );
	EXPECT_EQ( nStatus, 0 );
}

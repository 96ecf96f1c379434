#pragma once

// This process and others. Any thread may call these functions.

#include "core0/platform.h"

CORE0_INTERFACE uint32 ThreadGetCurrentProcessId();

// True while the process runs, even if it belongs to another account. False for a process that has ended but that
// its parent has not reaped yet, and for the id 0.
CORE0_INTERFACE bool ThreadIsProcessActive( uint32 unProcessID );

// The program and its arguments, separated by blanks. An argument that is empty or contains white space stands in
// double quotes. The string lasts as long as the process.
CORE0_INTERFACE const char *Plat_GetCommandLine();

// Sets a variable of this process's environment. Unlike setenv(), it never frees what a getenv() on another thread may be
// reading. localtime() and getaddrinfo() call getenv() too. Only while it adds a variable, a setenv() of the host may collide
// with it.
CORE0_INTERFACE void Plat_SetEnvironmentVariable( const char *pchName, const char *pchValue );

// Starts a program with the environment of this process, and returns its process id without waiting for it to end.
// Returns 0 if the program or the folder does not exist, or the program cannot be run.
//
// A program name without a slash is searched in PATH. The arguments are split as SplitCommandLine does; no shell sees
// them. Arguments and folder may be NULL or empty. The new process is a child of this one, so the caller reaps it.
CORE0_INTERFACE uint32 ThreadShellExecute( const char *pchProgram, const char *pchArguments, const char *pchFolder );

// Calls pfnWord for each word of a command line. White space separates words, except between double quotes. The
// quotes themselves are removed.
CORE0_INTERFACE void SplitCommandLine(
	const char *pchCommandLine, void ( *pfnWord )( const char *pchWord, void *pvContext ), void *pvContext );

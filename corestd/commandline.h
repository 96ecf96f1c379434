#pragma once

// The command line of the host process. A unit declares each parameter that it knows as a static object:
//
//	static CCommandLineParam s_paramTCP( "-tcp", "forces connection to Tavok backend to be via TCP" );
//	...
//	if ( s_paramTCP.BIsPresent() )
//
// Parameters match without regard to case. Any thread may call, also from static initialisers and destructors.

#include "core0/platform.h"

class ICommandLine
{
public:
	// Replaces the command line, which is Plat_GetCommandLine() until the first call.
	virtual void CreateCmdLine( const char *pchCommandLine ) = 0;

	// True if one whole word of the command line is pchName, such as "-dev".
	virtual bool BHasParm( const char *pchName ) const = 0;

protected:
	~ICommandLine() = default;
};

CORE0_INTERFACE ICommandLine *CommandLine();

// An entry in the process's list of known parameters. Both strings must outlive it.
class CORE0_INTERFACE CCommandLineParam
{
public:
	CCommandLineParam( const char *pchName, const char *pchHelp );
	~CCommandLineParam();
	CCommandLineParam( const CCommandLineParam & ) = delete;
	CCommandLineParam &operator=( const CCommandLineParam & ) = delete;

	bool BIsPresent() const { return CommandLine()->BHasParm( m_pchName ); }

	// Returns the help text of a known parameter, or NULL.
	static const char *FindHelp( const char *pchName );

private:
	const char *m_pchName;
	const char *m_pchHelp;
	CCommandLineParam *m_pNext;
};

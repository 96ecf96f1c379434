#pragma once

// What the engine's tests share beyond the world.

#include "clientdll/engine/tavokengine.h"
#include "core1/convar.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

using testing::ElementsAre;
using testing::HasSubstr;

class CEngineTest : public testing::Test, public CWorld
{};

// Runs a console command, or sets a setting, as the host's console would.
inline void RunConsoleLine( const char *pchLine )
{
	CConCommandArgs args;
	args.Tokenize( pchLine );
	ConCommandBase *pBase = FindConCommandBase( args.GetCommand() );
	if ( !pBase )
		throw std::runtime_error( std::string( "unknown to the console: " ) + pchLine );

	if ( pBase->IsCommand() )
		static_cast< ConCommand * >( pBase )->Dispatch( 0, args );
	else
		OnEngine( [&] { static_cast< ConVar * >( pBase )->SetValue( args.Arg( 1 ) ); } );
}

inline int CountUsers()
{
	int cUsers = 0;
	OnEngine( [&] { cUsers = GTavokEngine().GetUsers().Count(); } );
	return cUsers;
}

// A client of this machine's global engine that shares no code with the library, after its hello.
class CRawClient : public CStandIn
{
public:
	CRawClient() : CStandIn( "raw_pipe_client", { "to=" + PipeAddress() } ) { Ask( "hello" ); }
};

// The global engine in a real host: programs/engine_host.cpp with the built library, installed in HomePath( "install" ).
class CEngineHost : public CChildProcess
{
public:
	CEngineHost() : CChildProcess( { BuiltPath( "engine_host" ), Install() } )
	{
		if ( ReadLine() != "ready" )
			throw std::runtime_error( "the host has no engine" );
	}

private:
	static std::string Install()
	{
		if ( std::filesystem::create_directory( HomePath( "install" ) ) )
		{
			for ( std::string strName : { "tavokclient.so", "libcore0_s.so", "libcorestd_s.so" } )
				std::filesystem::create_symlink( BuiltPath( strName ), HomePath( "install/" + strName ) );
		}
		return "./install/tavokclient.so";
	}
};

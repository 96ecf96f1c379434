#pragma once

// The log of the interface calls that a server serves, which the console command "log_ipc" turns on. Each call that
// passes the filter becomes one line, and is counted for a summary that ends the log:
//
//	00001520 game:03 > IClientFriends::SetRichPresence( 7001, "status", "in menu", ) = 1,
//
// A line is built on the thread that serves the call: IPCSpewBeginCall, then its pieces, then IPCSpewEndCall. The log
// may be started and stopped from any thread meanwhile. Callers mask secrets themselves, with IPCSpewSecret.

#include "public/tavokid.h"

#include <string_view>
#include <type_traits>

class CValidator;

inline constexpr const char *k_pchLogIPCHelp = "usage: \"log_ipc [counts|verbose] <filter>\" Enables IPC logging. Specifying "
											   "\"counts\" or \"verbose\" is optional, defaulting to counts.";

// Runs "log_ipc". As in main, argv[0] is the command word. The log goes to the folder "logs" of pchBaseDir.
void HandleLogIPCCommand( int argc, const char *const *argv, const char *pchBaseDir );

// Stops the running log, and starts a new one unless the filter is NULL or empty. The filter is "*" or "1" for every
// call, or a comma-separated list of texts to look for in the names of interface, method and calling process. With bEcho
// each line also goes to Msg.
void SetIPCLogging( const char *pchProcessLabel, const char *pchFilter, const char *pchBaseDir, bool bEcho );

// Writes the summary and closes the log, if one is open.
void StopIPCLogging();

// Names the caller of the calls that this thread serves next. The name must last until those calls are served.
void SetIPCSpewCaller( HTavokPipe hPipe, const char *pchProcessName );

// Returns true if the call is traced. If not, the functions below do nothing and need not be called. Both names must be
// constants: they are counted by their addresses.
bool IPCSpewBeginCall( const char *pchInterface, const char *pchMethod );
void IPCSpewEndCall();

// A piece that would make the line longer than 1021 characters is left out.
void IPCSpewAppend( std::string_view text );

// Each appends one argument and a comma.
void IPCSpewArg( const char *pchString );
void IPCSpewArg( const void *pvData );
void IPCSpewArg( CTavokID tavokID );
void IPCSpewArg( CGameID gameID );
void IPCSpewText( const char *pchBuffer, int32 cchBuffer );  // a buffer that may lack its NUL
void IPCSpewBytes( const void *pvValue, uint32 cubValue );   // up to 4 bytes as a number; of more, only the size
void IPCSpewProtobuf( int32 cubMessage );
void IPCSpewSecret();

// A number, an enumerator or a record.
template < class T >
requires( !std::is_pointer_v< T > && !std::is_array_v< T > ) void IPCSpewArg( const T &value )
{
	IPCSpewBytes( &value, sizeof( value ) );
}

void ValidateIPCSpewStatics( CValidator &validator );

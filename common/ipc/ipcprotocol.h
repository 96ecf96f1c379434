#pragma once

// What travels on a pipe. Each message is one frame: a 32-bit length, then that many bytes of payload. Numbers are
// little-endian. The payload begins with a command byte, except in the reply to the hello.

#include "core0/platform.h"

// clang-format off
enum EClientCommand : uint8
{
	//                                         the request goes on with            the reply is
	k_EClientCommandInterface = 1,          // u8 interface, user, function, ...   1, return value, out-parameters
	k_EClientCommandCallback = 2,           //                                     frames of 2, user, id, size, block; then 2, 0, 0, 0
	k_EClientCommandConnectUser = 3,        // u8 kind, ...                        3, user
	k_EClientCommandDisconnectUser = 4,     // user                                4
	k_EClientCommandReleasePipe = 5,        //                                     none: the server closes the pipe
	k_EClientCommandPing = 6,               //                                     6
	k_EClientCommandConnectPipe = 9,        // version, process id, thread id      process id, thread id, cookie

	// The server sends these without being asked.
	k_EClientCommandCallbacksPending = 7,   // callbacks wait; sent at most once between two fetches
	k_EClientCommandDebugTextPending = 10,  // a frame of debug text will follow the reply
	k_EClientCommandDebugText = 8,          // the text and a NUL follow
};
// clang-format on

inline constexpr uint32 k_unPipeProtocolVersion = 1;

// The two well-known servers.
inline constexpr const char *k_pchEnginePipeName = "Tavok3Master";
inline constexpr const char *k_pchServicePipeName = "TavokClientService";

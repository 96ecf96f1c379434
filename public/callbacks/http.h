#pragma once

// Callback records of a game's HTTP requests. Each carries the request's handle, and the context value that the
// request had when it was sent.

#include "public/tavoktypes.h"

#pragma pack( push, 4 )

// The result of the call that sent a request. A request has succeeded if a whole response came, whatever its status. So test the
// status too: it is 0 if no response came, if its status is newer than HTTP/1.1 of 1999 (308 and 429, say), or if the redirect
// that came cannot be followed. A redirect needs an absolute "Location", and is followed without the body of a POST.
struct ClientHTTPRequestCompleted_t
{
	static constexpr int k_iCallback = 2101;
	uint32 m_hRequest = 0;
	uint64 m_ulContextValue = 0;
	bool m_bRequestSucceeded = false;
	uint8 m_rgubPadding[3] = {};
	int32 m_nStatusCode = 0;
};
static_assert( sizeof( ClientHTTPRequestCompleted_t ) == 20 );

// The headers of a streamed response can be read.
struct ClientHTTPHeadersReceived_t
{
	static constexpr int k_iCallback = 2102;
	uint32 m_hRequest = 0;
	uint64 m_ulContextValue = 0;
};
static_assert( sizeof( ClientHTTPHeadersReceived_t ) == 12 );

// A chunk of a streamed body can be read, once, with exactly this offset and size.
struct ClientHTTPDataReceived_t
{
	static constexpr int k_iCallback = 2103;
	uint32 m_hRequest = 0;
	uint64 m_ulContextValue = 0;
	uint32 m_unOffset = 0;
	uint32 m_cubData = 0;
};
static_assert( sizeof( ClientHTTPDataReceived_t ) == 20 );

#pragma pack( pop )

#pragma once

// Callback records of connections between players.

#include "public/tavokid.h"
#include "public/types/p2p.h"

#pragma pack( push, 1 )

// Goes to the pipe that owns the socket. A listening game learns of a new socket by this. When the peer has closed a socket, it
// is gone with the data that the game has not read.
struct SNetSocketStateChanged_t
{
	static constexpr int k_iCallback = 1201;
	SNetSocket_t m_hSocket = 0;
	SNetListenSocket_t m_hListenSocket = 0;  // 0 for an outgoing socket
	CTavokID m_tavokIDRemote;
	ESNetSocketState m_eState = k_ESNetSocketStateNone;
};
static_assert( sizeof( SNetSocketStateChanged_t ) == 20 );

// Another user wants to send packets. The game agrees by accepting the session, or by sending to that user.
struct P2PSessionIncoming_t
{
	static constexpr int k_iCallback = 1202;
	CTavokID m_tavokIDRemote;
};
static_assert( sizeof( P2PSessionIncoming_t ) == 8 );

// The packets that were queued for this user have been dropped. It comes after 15 seconds without an answer to the first
// packet, and about 35 seconds after a connected peer has vanished. To be told again, close the session before sending anew.
struct P2PSessionConnectionFailed_t
{
	static constexpr int k_iCallback = 1203;
	CTavokID m_tavokIDRemote;
	uint8 m_eSessionError = 0;  // an EP2PSessionError
};
static_assert( sizeof( P2PSessionConnectionFailed_t ) == 9 );

#pragma pack( pop )

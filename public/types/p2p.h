#pragma once

// What the interface for connections between players takes and returns.

#include "public/tavoktypes.h"

enum EP2PSendType : int32
{
	k_EP2PSendTypeUnreliable = 0,         // at most 1,200 bytes
	k_EP2PSendTypeUnreliableNoQueue = 1,  // likewise; dropped while the connection is not up
	k_EP2PSendTypeReliable = 2,           // at most 1 MiB
	k_EP2PSendTypeReliableBuffered = 3,   // likewise; a small packet may wait for the next one
};

enum EP2PSessionError : int32
{
	k_EP2PSessionErrorNone = 0,
	k_EP2PSessionErrorNotRunningApp = 1,
	k_EP2PSessionErrorNoRightsToApp = 2,
	k_EP2PSessionErrorDestinationNotLoggedIn = 3,
	k_EP2PSessionErrorTimeout = 4,
};

enum ESNetSocketState : int32
{
	k_ESNetSocketStateNone = 0,
	k_ESNetSocketStateConnected = 1,  // only now the socket takes data
	k_ESNetSocketStateConnecting = 10,
	k_ESNetSocketStateLocalCandidatesSent = 11,
	k_ESNetSocketStateRemoteCandidatesReceived = 12,
	k_ESNetSocketStateChallengeReceived = 15,
	k_ESNetSocketStateDisconnecting = 21,
	k_ESNetSocketStateClosed = 22,
	k_ESNetSocketStateConnectTimeout = 23,
	k_ESNetSocketStateClosedByRemote = 24,
	k_ESNetSocketStateLost = 25,
};

enum ESNetSocketConnectionType : int32
{
	k_ESNetSocketConnectionTypeNone = 0,
	k_ESNetSocketConnectionTypeDirect = 1,
	k_ESNetSocketConnectionTypeRelay = 2,
};

#pragma pack( push, 4 )

struct P2PSessionStatus_t
{
	uint8 m_bConnectionActive = 0;
	uint8 m_bConnecting = 0;
	uint8 m_eSessionError = 0;  // an EP2PSessionError
	uint8 m_bUsingRelay = 0;
	int32 m_cubQueued = 0;
	int32 m_cPacketsQueued = 0;
	uint32 m_unRemoteIP = 0;  // in host order
	uint16 m_usRemotePort = 0;
	uint16 m_usPadding = 0;
};
static_assert( sizeof( P2PSessionStatus_t ) == 20 );

#pragma pack( pop )

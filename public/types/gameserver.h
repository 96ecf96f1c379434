#pragma once

// What the interface of a game server returns.

#include "public/tavokid.h"

// What a game server says about itself. Other bits are passed to the service unchanged.
enum EServerFlags : uint32
{
	k_EServerFlagSecure = 0x02,
	k_EServerFlagDedicated = 0x04,
	k_EServerFlagPassworded = 0x10,
	k_EServerFlagLAN = 0x20,  // the game is not told when the service refuses a player
};

// What the service has said about a player. A later verdict replaces an earlier one.
enum EUserAuthState : int32
{
	k_EUserAuthStatePending = 0,
	k_EUserAuthStateApproved = 1,
	k_EUserAuthStateDenied = 2,
	k_EUserAuthStateTimedOut = 3,
};

// Why a player may not stay. The service gives further numbers, which reach the game unchanged.
enum EDenyReason : int32
{
	k_EDenyReasonNone = 0,
	k_EDenyReasonGeneric = 2,
	k_EDenyReasonNoTicket = 3,
	k_EDenyReasonTimedOut = 14,
	k_EDenyReasonOwnerLeft = 15,  // for a guest
};

#pragma pack( push, 4 )

// One player, as the game server knows them.
struct ConnectedUserInfo_t
{
	uint32 m_unReserved = 0;
	int32 m_cGuests = 0;
	alignas( 4 ) CTavokID m_TavokIDUser;
	uint32 m_unIPPublic = 0;
	uint32 m_unScore = 0;
	double m_flConnectTime = 0;
	int32 m_eAuthState = 0;   // EUserAuthState
	int32 m_eDenyReason = 0;  // EDenyReason
};
static_assert( sizeof( ConnectedUserInfo_t ) == 40 );

#pragma pack( pop )

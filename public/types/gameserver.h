#pragma once

// What the interface of a game server returns.

#include "public/tavokid.h"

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
	int32 m_eAuthState = 0;
	int32 m_eDenyReason = 0;
};
static_assert( sizeof( ConnectedUserInfo_t ) == 40 );

#pragma pack( pop )

#pragma once

// What all source files of CGameServer need.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/engine/warngame.h"
#include "clientdll/gameserver/gameserver.h"
#include "public/callbacks/gameserver.h"

#include <algorithm>

// Returns the user's record in one of the server's lists, or NULL.
inline auto *FindRecord( auto &vecRecords, CTavokID tavokID )
{
	auto *pRecord = std::ranges::find( vecRecords, tavokID, &CUserGameRecord::m_TavokIDUser );
	return pRecord != vecRecords.end() ? pRecord : NULL;
}

// The ids that a server makes up for bots and guests have the type of an anonymous game server.
inline bool BIsBotOrGuest( CTavokID tavokID )
{
	return tavokID.GetEAccountType() == k_EAccountTypeAnonGameServer;
}

// A game's buffer, which may be NULL or have a negative size.
inline std::span< const uint8 > BytesOf( const void *pvData, int32 cubData )
{
	return { static_cast< const uint8 * >( pvData ), size_t( pvData ? std::max( cubData, 0 ) : 0 ) };
}

#pragma once

// What all source files of CGameServer need.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/engine/warngame.h"
#include "clientdll/gameserver/gameserver.h"
#include "clientdll/user/base/sessiontickets.h"
#include "public/callbacks/gameserver.h"

#include <algorithm>

// A game's buffer, which may be NULL or have a negative size.
inline std::span< const uint8 > BytesOf( const void *pvData, int32 cubData )
{
	return { static_cast< const uint8 * >( pvData ), size_t( pvData ? std::max( cubData, 0 ) : 0 ) };
}

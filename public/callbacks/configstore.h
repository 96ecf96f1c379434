#pragma once

// The callback record of the configuration store.

#include "public/types/session.h"

#pragma pack( push, 4 )

// One of the user's stores was loaded, or has changed and is about to be saved.
struct ConfigStoreChanged_t
{
	static constexpr int k_iCallback = 711;
	EConfigStore m_eConfigStore = {};
	char m_szRootOfChanges[255] = {};  // every changed key begins with this; "" after a load
	uint8 m_ubPadding = 0;
};
static_assert( sizeof( ConfigStoreChanged_t ) == 260 );

#pragma pack( pop )

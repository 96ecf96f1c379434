#pragma once

#include "public/tavoktypes.h"

// A list of strings as an argument. It owns nothing, and any entry may be NULL.
struct IPCStringList_t
{
	const char **m_ppchStrings = nullptr;
	int32 m_cStrings = 0;
};

// The tags of a published file.
using TagList_t = IPCStringList_t;

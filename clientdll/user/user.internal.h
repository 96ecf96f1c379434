#pragma once

// What all source files of CUser need.

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "core1/convar.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/user.h"

// A string argument that came through a pipe may be NULL.
inline const char *OrEmpty( const char *pch )
{
	return pch ? pch : "";
}

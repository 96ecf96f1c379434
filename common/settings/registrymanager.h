#pragma once

// The registry as the client's components use it, and access to its values by one path:
//
//	BSetRegistryValueUintByPath( GetRegistryManager(), "HKCU\\Software\\Zorvo\\Tavok\\Offline", 1 );

#include "common/settings/registry.h"

// Hands every operation to this process's own registry.
class CRegistryManager final : public CRegistryDefault
{};

// The one instance. It is never destroyed.
CRegistryManager *GetRegistryManager();

// A path that BParseRegPath refuses makes these return false, and leaves the registry and the output alone. Key and value
// name are each cut to 255 characters. For a valid path, a number that is missing reads as 0.
bool BSetRegistryValueStrByPath( IRegistryInterface *pRegistry, const char *pchPath, const char *pchValue );
bool BGetRegistryValueStrByPath( IRegistryInterface *pRegistry, const char *pchPath, char *pchOut, int cchOut );
bool BSetRegistryValueUintByPath( IRegistryInterface *pRegistry, const char *pchPath, uint32 unValue );
bool BGetRegistryValueUintByPath( IRegistryInterface *pRegistry, const char *pchPath, uint32 *punOut );

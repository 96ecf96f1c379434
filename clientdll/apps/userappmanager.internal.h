#pragma once

// What all source files of CUserAppManager need.

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/applog.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/user/user.internal.h"

inline CApplicationManager &Applications()
{
	return GTavokEngine().GetApplicationManager();
}

// NULL for an app that has no record or is Uninstalled.
inline CTavokClientApp *FindInstalledApp( AppId_t nAppID )
{
	return Applications().GetInstalledApplication( nAppID );
}

// The states that say that the files on disk are not those of the mounted depots.
constexpr uint32 k_unAppStatesOfDamage = k_EAppStateFilesMissing | k_EAppStateFilesCorrupt;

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

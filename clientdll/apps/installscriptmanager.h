#pragma once

// An app's info may name a script, "install/InstallScript", that prepares the machine for the app. The client never runs
// it: it hands the script to the outside service (common/ipc/tavokservice.h), which finishes at once.

#include "public/tavoktypes.h"

#include <span>

class CInstallScriptManager
{
public:
	// Takes the apps in turn, and returns false at the first whose script is not a file inside its install folder or is
	// not accepted by the outside service. An app without a script needs nothing. Uninstalling takes the same steps.
	static bool BRunInstallScripts( std::span< const AppId_t > apps );

private:
	static bool BRunInstallScript( AppId_t nAppID );
};

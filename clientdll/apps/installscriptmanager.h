#pragma once

// An app's info may name a script, "install/InstallScript", that prepares the machine for the app. The client never runs
// it: it hands the script to the outside service (common/ipc/tavokservice.h), which finishes at once.

#include "public/tavoktypes.h"

#include <span>

class CInstallScriptManager
{
public:
	// Passes the install script of each app to the outside service, in order. Returns false at the first app whose script is
	// not a file inside its install folder, or is not accepted by that service. An app without a script is skipped. An
	// uninstall takes the same steps.
	static bool BRunInstallScripts( std::span< const AppId_t > apps );

private:
	static bool BRunInstallScript( AppId_t nAppID );
};

#pragma once

// The texts that the installer prints for results and states. Operators' scripts match them, so they stay as they are
// even where the library's log uses other words.

#include "public/tavoktypes.h"

const char *EResult2String( EResult eResult );
const char *EAppUpdateError2String( EAppUpdateError eError );

// Takes a set of EAppState bits, and names the one that says most: a phase of an update comes before "Installed".
const char *AppState2String( uint32 unState );

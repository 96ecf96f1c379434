#pragma once

#include "clientdll/engine/apidebug.h"

// Tells a game's developer about a wrong call, if API debugging is on. Otherwise the arguments are not even evaluated.
#define WarnGame( ... ) ( g_bAPIDebuggingActive ? (void)APIWarning( __VA_ARGS__ ) : (void)0 )

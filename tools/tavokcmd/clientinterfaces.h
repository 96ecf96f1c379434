#pragma once

// What the installer holds of the client library. CApplication::InitTavok sets these; until then they are empty.

#include "interfaces/iclientappmanager.h"
#include "interfaces/iclientapps.h"
#include "interfaces/iclientbilling.h"
#include "interfaces/iclientconfigstore.h"
#include "interfaces/iclientengine.h"
#include "interfaces/iclientuser.h"
#include "interfaces/iclientutils.h"

inline IClientEngine *g_pClientEngine;
inline HTavokPipe g_hPipe;
inline HTavokUser g_hUser;

inline IClientUser *g_pClientUser;
inline IClientAppManager *g_pClientAppManager;
inline IClientApps *g_pClientApps;
inline IClientBilling *g_pClientBilling;
inline IClientConfigStore *g_pClientConfigStore;
inline IClientUtils *g_pClientUtils;

#pragma once

// The base folder holds everything that an installation keeps: logs, configuration, caches and user data.
//
//	universe          the folder that this leads to, if it is one    otherwise
//	public            ~/.tavok/tavok                                 ~/Tavok
//	beta              ~/.tavok/tavokbeta                             ~/TavokBeta
//	internal, dev                                                    ~/TavokInternal, ~/TavokDev
//
// The first call that finds a home directory fixes the folder for the life of the process, whatever universe later
// calls name. So ask only after the client's configuration has been read. Any thread may call these functions. They
// create nothing, and return "" while there is no home directory.

#include "public/tavoktypes.h"

// For k_EUniverseInvalid, the environment variable "TavokUniverse" decides. An unknown universe counts as the public one.
const char *GetUserBaseFolderForUniverse( EUniverse eUniverse );

// The engine reports its connected universe here, for the functions below. Until then it is k_EUniverseInvalid.
void SetBaseFolderUniverse( EUniverse eUniverse );

const char *GetUserBaseFolder();

// On this platform, installed files and caches share the base folder.
inline const char *GetUserBaseFolderInstallImage()
{
	return GetUserBaseFolder();
}

inline const char *GetCacheBaseFolder()
{
	return GetUserBaseFolder();
}

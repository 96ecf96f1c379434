#pragma once

// The optional file with which a test or a private deployment points the client at other servers:
//
//	Universe = Dev
//	CMForce = "10.0.0.1:27017;10.0.0.2:27017"
//
// The quotes are needed, because a colon ends an unquoted word. Lines that begin with "#", and unknown keys, are ignored.

#include "core1/netadr.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <optional>

struct ClientConfig_t
{
	// Reads the first of these that opens: "tavok.cfg" in the working folder, the file that TAVOK_CLIENT_CONFIG_FILE names,
	// and "tavok.cfg" in the folder above the install path. Without any, nothing changes.
	void Load( const char *pchInstallPath );

	// Takes one line, without its line end. A later line overrides an earlier one.
	void ParseLine( const char *pchLine );

	// If the file does not set them, m_vecCMOverride is empty, and m_eUniverse is k_EUniverseInvalid.
	std::optional< CUtlVector< netadr_t > > m_vecCMOverride;
	EUniverse m_eUniverse = k_EUniverseInvalid;
};

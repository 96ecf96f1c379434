#pragma once

#include "common/net/netfilter.h"

// The service's public keys, one for each universe, from the settings in common/settings/deployment.h. For the main
// loop only.
class CClientKeyMgr final : public INetFilterKeyCallback
{
public:
	// Returns NULL unless eKeyClass is k_EKeyClassSystem, eUniverse is valid and its setting holds an RSA public key. A
	// key is decoded at the first call that finds one, and does not change after that.
	const ClientKey_t *GetKey( EKeyClass eKeyClass, EUniverse eUniverse ) override;

	const ClientKey_t *GetPrivateKey( EKeyClass, EUniverse ) override;
	const ClientKey_t *GetPreviousPrivateKey( EKeyClass, EUniverse ) override;

private:
	ClientKey_t m_rgKeys[k_EUniverseMax] = {};
};

extern CClientKeyMgr g_ClientKeyMgr;

// Reads an RSA public key from DER in hexadecimal. On failure it returns false and leaves the key's length as it was.
bool BDecodePublicKey( const char *pchText, ClientKey_t &key );

#pragma once

#include "common/net/netfilter.h"

// The public keys of the service, one a universe, from the texts of common/settings/deployment.h. For the main loop only.
class CClientKeyMgr final : public INetFilterKeyCallback
{
public:
	// A text is decoded when its key is first asked for, and that key then stays. NULL for any class but
	// k_EKeyClassSystem, for what is no universe, and while the text holds no RSA public key.
	const ClientKey_t *GetKey( EKeyClass eKeyClass, EUniverse eUniverse ) override;

	const ClientKey_t *GetPrivateKey( EKeyClass, EUniverse ) override;
	const ClientKey_t *GetPreviousPrivateKey( EKeyClass, EUniverse ) override;

private:
	ClientKey_t m_rgKeys[k_EUniverseMax] = {};
};

extern CClientKeyMgr g_ClientKeyMgr;

// Reads an RSA public key from DER in hexadecimal. On failure it returns false and leaves the key's length as it was.
bool BDecodePublicKey( const char *pchText, ClientKey_t &key );

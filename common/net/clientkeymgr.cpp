#include "common/net/clientkeymgr.h"

#include "common/crypto/crypto.h"
#include "common/settings/deployment.h"
#include "core0/dbg.h"

constinit CClientKeyMgr g_ClientKeyMgr;

namespace
{
constexpr const ConVar *k_rgpKeyTexts[k_EUniverseMax] = { NULL, &g_PublicKeyUniversePublic, &g_PublicKeyUniverseBeta,
	&g_PublicKeyUniverseInternal, &g_PublicKeyUniverseDev };
}  // namespace

bool BDecodePublicKey( const char *pchText, ClientKey_t &key )
{
	uint32 cubKey = sizeof( key.m_rgubKey );
	if ( !pchText[0] || !CCrypto::HexDecode( pchText, key.m_rgubKey, &cubKey ) ||
		!CCrypto::BIsRSAPublicKey( key.m_rgubKey, cubKey ) )
		return false;
	key.m_cubKey = cubKey;
	return true;
}

const ClientKey_t *CClientKeyMgr::GetKey( EKeyClass eKeyClass, EUniverse eUniverse )
{
	Assert( k_EUniverseInvalid != eUniverse );
	Assert( k_EKeyClassSystem == eKeyClass );
	if ( eKeyClass != k_EKeyClassSystem || eUniverse <= k_EUniverseInvalid || eUniverse >= k_EUniverseMax )
		return NULL;

	ClientKey_t &key = m_rgKeys[eUniverse];
	return key.m_cubKey > 0 || BDecodePublicKey( k_rgpKeyTexts[eUniverse]->GetString(), key ) ? &key : NULL;
}

const ClientKey_t *CClientKeyMgr::GetPrivateKey( EKeyClass, EUniverse )
{
	Assert( false );
	return NULL;
}

const ClientKey_t *CClientKeyMgr::GetPreviousPrivateKey( EKeyClass, EUniverse )
{
	Assert( false );
	return NULL;
}

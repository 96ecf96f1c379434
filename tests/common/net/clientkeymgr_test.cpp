#include "common/crypto/crypto.h"
#include "common/net/clientkeymgr.h"
#include "common/settings/deployment.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
std::string NewPublicKey()
{
	return OutputOf( "openssl genpkey -quiet -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -pkeyopt rsa_keygen_pubexp:17 | "
					 "openssl pkey -pubout -outform DER" );
}

std::string KeyOf( CClientKeyMgr &keyMgr, EUniverse eUniverse )
{
	const ClientKey_t *pKey = keyMgr.GetKey( k_EKeyClassSystem, eUniverse );
	return pKey ? AsString( pKey->m_rgubKey, pKey->m_cubKey ) : "none";
}
}  // namespace

TEST( ClientKeyMgr, EachUniverseKeepsTheKeyThatItsTextFirstHeld )
{
	const std::pair< EUniverse, ConVar * > k_rgTexts[] = { { k_EUniversePublic, &g_PublicKeyUniversePublic },
		{ k_EUniverseBeta, &g_PublicKeyUniverseBeta }, { k_EUniverseInternal, &g_PublicKeyUniverseInternal },
		{ k_EUniverseDev, &g_PublicKeyUniverseDev } };

	CClientKeyMgr keyMgr;
	for ( auto [eUniverse, pText] : k_rgTexts )
	{
		const std::string strKey = NewPublicKey();
		for ( const std::string &strNoKey : { std::string(), std::string( "no key" ), Hex( strKey ).substr( 0, 318 ) } )
		{
			pText->SetValue( strNoKey.c_str() );
			EXPECT_EQ( KeyOf( keyMgr, eUniverse ), "none" ) << strNoKey;
		}

		pText->SetValue( Hex( strKey ).c_str() );
		EXPECT_EQ( KeyOf( keyMgr, eUniverse ), strKey );
		pText->SetValue( "" );
		EXPECT_EQ( KeyOf( keyMgr, eUniverse ), strKey );
	}
}

TEST( ClientKeyMgr, HasNothingButTheSystemKeysOfRealUniverses )
{
	g_PublicKeyUniversePublic.SetValue( Hex( NewPublicKey() ).c_str() );
	CClientKeyMgr keyMgr;
	CSpewCapture spew;

	EXPECT_FALSE( keyMgr.GetKey( k_EKeyClassPaymentInfo, k_EUniversePublic ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: k_EKeyClassSystem == eKeyClass" ) );
	EXPECT_EQ( KeyOf( keyMgr, k_EUniverseInvalid ), "none" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: k_EUniverseInvalid != eUniverse" ) );
	EXPECT_EQ( KeyOf( keyMgr, k_EUniverseMax ), "none" );
	EXPECT_EQ( KeyOf( keyMgr, EUniverse( -1 ) ), "none" );
	g_PublicKeyUniversePublic.SetValue( "" );
}

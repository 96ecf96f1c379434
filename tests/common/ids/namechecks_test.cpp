#include "common/ids/namechecks.h"
#include "common/settings/deployment.h"
#include "public/core1/utlstring.h"

#include <gtest/gtest.h>

static std::string Repeated( const std::string &strText, int cTimes )
{
	std::string strAll;
	while ( cTimes-- > 0 )
		strAll += strText;
	return strAll;
}

TEST( NameChecks, AccountNamesHaveFewSigns )
{
	const struct
	{
		const char *m_pchName;
		bool m_bCharset;
		bool m_bName;
	} rgCases[] = {
		{ "User_1", true, true },
		{ "", true, true },
		{ "a-b_c", false, true },
		{ "a b", false, false },
		{ "a[", false, false },
		{ "caf\xE9", false, false },
	};
	for ( const auto &[pchName, bCharset, bName] : rgCases )
	{
		EXPECT_EQ( BIsValidAccountNameCharset( pchName, 64 ), bCharset ) << pchName;
		EXPECT_EQ( BIsValidAccountName( pchName, 64, false ), bName ) << pchName;
	}
}

TEST( NameChecks, TheTextMustEndWithinTheCount )
{
	const char rgchUnended[] = { 'a', 'b', 'c', 'd', 'e' };
	EXPECT_FALSE( BIsValidAccountNameCharset( rgchUnended, sizeof( rgchUnended ) ) );
	EXPECT_FALSE( BIsValidAccountName( rgchUnended, sizeof( rgchUnended ), true ) );
	EXPECT_FALSE( BIsValidEmailAddress( rgchUnended, sizeof( rgchUnended ) ) );
	EXPECT_FALSE( BIsValidAccountNameCharset( "", 0 ) );
	EXPECT_FALSE( BIsValidAccountName( "", -1, true ) );
	EXPECT_TRUE( BIsValidAccountName( "abc", 4, true ) );
}

TEST( NameChecks, DigitsMustNotReadAsAnAccountID )
{
	const struct
	{
		uint64 m_ulUniverse, m_ulType, m_ulInstance, m_ulAccount;
		bool m_bValid;
	} rgCases[] = {
		{ 0, 0, 0, 42, true },
		{ 1, 1, 1, 1, false },
		{ 4, 1, 4, 1, false },
		{ 5, 1, 1, 1, true },
		{ 1, 1, 5, 1, true },
		{ 1, 1, 1, 0, true },
		{ 1, 7, 0, 1, false },
		{ 1, 7, 1, 1, true },
		{ 1, 3, 9, 0, true },
		{ 1, 10, 0, 0, false },
		{ 1, 11, 0, 1, true },
	};
	for ( const auto &[ulUniverse, ulType, ulInstance, ulAccount, bValid] : rgCases )
	{
		std::string strName = std::to_string( ulUniverse << 56 | ulType << 52 | ulInstance << 32 | ulAccount );
		EXPECT_EQ( BIsValidAccountName( strName.c_str(), 64, false ), bValid ) << strName;
		EXPECT_TRUE( BIsValidAccountName( strName.c_str(), 64, true ) );
		EXPECT_TRUE( BIsValidAccountName( ( strName + "_" ).c_str(), 64, false ) );
	}
}

TEST( NameChecks, EmailAddresses )
{
	auto BValid = []( const std::string &strAddress ) {
		return BIsValidEmailAddress( strAddress.c_str(), strAddress.size() + 1 );
	};
	for ( const char *pchAddress : { "a@b.cd", "@b.cd", ".a..b+{x}@m-n.o.example" } )
		EXPECT_TRUE( BValid( pchAddress ) ) << pchAddress;
	for ( const char *pchAddress : { "a@b.c", "a@@b.cd", "a@b@c.de", "a.b@cde", "a b@c.de", "a@.b.cd", "a@b..cd", "a@b.cd.",
			  "a@-b.cd", "ab.cd", "a.bc@", "\xE9@b.cd" } )
		EXPECT_FALSE( BValid( pchAddress ) ) << pchAddress;

	EXPECT_TRUE( BValid( std::string( 316, 'a' ) + "@b.cd" ) );
	EXPECT_FALSE( BValid( std::string( 317, 'a' ) + "@b.cd" ) );
}

TEST( NameChecks, PersonaNamesAreCleanedAndMasked )
{
	const struct
	{
		std::string m_strName;
		std::string m_strShown;
		bool m_bReplaced;
	} rgCases[] = {
		{ "", "", false }, { "Zoë", "Zoë", false }, { " \u00A0Al\x01i\xFFz\u202E\u200B ", "Aliz", false },
		{ Repeated( "x", 40 ), Repeated( "x", 32 ), false },
		{ Repeated( "\U0001F600", 40 ), Repeated( "\U0001F600", 32 ), false },
		{ Repeated( "x", 28 ) + "support", Repeated( "x", 28 ) + "supp", false }, { "   ", "< blank >", true },
		{ "SuPPort of Tavok support", "******* of ***** *******", true }, { "qrm admin t.a.v.o.k", "********* *********", true },
		{ "Security Administrator", "**************istrator", true }, { "Zoë \uFF53upp\u043Er\u200Bt", "Zoe *******", true },
		{ "a\u5350b\u534D", "a***b***", true },
		{ Repeated( "\uFDFA", 8 ) + "support", "", false },  // grows past the room for a name when it is normalised
	};
	for ( const auto &[strName, strShown, bReplaced] : rgCases )
	{
		CUtlString strPersona( strName.c_str() );
		EXPECT_EQ( BSanitizePersonaName( &strPersona ), bReplaced ) << strName;
		EXPECT_EQ( strPersona.Get(), strShown );
	}
	EXPECT_FALSE( BSanitizePersonaName( NULL ) );
}

TEST( NameChecks, ADeploymentAddsAReservedWord )
{
	EXPECT_TRUE( BContainsReservedPersonaWord( "the VERIFIER" ) );
	EXPECT_FALSE( BContainsReservedPersonaWord( "Turnip head" ) );

	g_ReservedPersonaWord.SetValue( "turnip" );
	CUtlString strPersona( "Turnip head" );
	EXPECT_TRUE( BContainsReservedPersonaWord( strPersona ) );
	EXPECT_TRUE( BSanitizePersonaName( &strPersona ) );
	EXPECT_STREQ( strPersona, "****** head" );
	g_ReservedPersonaWord.Revert();
}

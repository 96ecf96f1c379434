/*
 * Checks the web addresses chosen per universe, their dependence on the host settings, and the
 * completion of addresses a user types. The getters come in two kinds: those that return text,
 * which has to stay valid after later calls, and those that fill a CUtlString, which go through
 * Set.
 */
#include "common/settings/deployment.h"
#include "common/settings/weburls.h"
#include "public/core1/utlstring.h"

#include <gtest/gtest.h>
#include <unistd.h>

static std::string Set( void ( *pfnGet )( EUniverse, CUtlString * ), EUniverse eUniverse )
{
	// The text already there shows that a getter replaces the string instead of appending to it.
	CUtlString strURL( "earlier text" );
	pfnGet( eUniverse, &strURL );
	return strURL.Get();
}

TEST( WebURLs, EachUniverseHasItsSites )
{
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniversePublic, true ), "https://api.tavok.example" );
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniverseInvalid, false ), "http://api.tavok.example" );
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniverseBeta, false ), "http://api.beta.tavok.example" );
	// For this universe the flag changes the site too: secure goes to the beta host, plain to the
	// public one.
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniverseInternal, true ), "https://api.beta.tavok.example" );
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniverseInternal, false ), "http://api.tavok.example" );
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniverseDev, true ), "http://127.0.0.1:8282" );

	// The development community site is named after this machine, so the expected text is built at
	// run time.
	char rgchMachine[256];
	ASSERT_EQ( gethostname( rgchMachine, sizeof( rgchMachine ) ), 0 );
	EXPECT_EQ( Set( GetCommunityBaseURL, k_EUniversePublic ), "http://community.tavok.example/" );
	EXPECT_EQ( Set( GetCommunityBaseURL, k_EUniverseBeta ), "http://community.beta.tavok.example/" );
	EXPECT_EQ( Set( GetCommunityBaseURL, k_EUniverseDev ),
		std::string( "http://" ) + rgchMachine + ".internal.zorvo.example/community/" );
	EXPECT_EQ( Set( GetCommunityCDNBaseURL, k_EUniversePublic ), "http://cdn.community.tavok.example/" );
	EXPECT_EQ( Set( GetCommunityCDNBaseURL, k_EUniverseInternal ), "http://community.tavok.example/" );

	EXPECT_STREQ( GetCommunityMediaBaseURL( k_EUniverseInternal ), "http://media.tavok.example/tavokcommunity/public/" );
	EXPECT_STREQ( GetCommunityMediaBaseURL( k_EUniverseBeta ), "http://cdntest.tavok.example/tavokcommunity/beta/" );
	EXPECT_STREQ( GetCommunityMediaBaseURL( k_EUniverseDev ), "http://localhost/community/public/" );
	EXPECT_STREQ( GetStoreGraphicsBaseURL( k_EUniverseBeta ), "http://cdn.store.tavok.example/v/gfx/" );
	EXPECT_STREQ( GetStoreGraphicsBaseURL( k_EUniverseDev ), "http://localhost/storefront/v/gfx/" );
}

TEST( WebURLs, FollowTheSettingsAndEarlierAnswersStayGood )
{
	const char *pchBefore = GetWebAPIBaseURL( k_EUniversePublic, false );
	g_HostWebAPIPublic.SetValue( "127.0.0.1:8080" );
	EXPECT_STREQ( GetWebAPIBaseURL( k_EUniversePublic, false ), "http://127.0.0.1:8080" );
	EXPECT_STREQ( pchBefore, "http://api.tavok.example" );
	// The setting is global, so it is put back for tests that follow in the same process.
	g_HostWebAPIPublic.Revert();
}

TEST( WebURLs, TypedAddressesBecomeAbsolute )
{
	const struct
	{
		const char *m_pchTyped;
		const char *m_pchURL;  // NULL when it is refused
	} rgCases[] = {
		{ "word", "http://www.word.com" },
		{ "shop.example/a%sb", "http://shop.example/a%sb" },
		{ "HTTPS://shop.example", "HTTPS://shop.example" },
		{ "https://word", "https://www.word.com" },
		{ "a.very.long.name.of.a.host", "http://a.very.long.name.of.a.ho" },
		{ "ftp://shop.example", NULL },
		{ "shop.example/?u=http://x", NULL },
		{ "", NULL },
	};
	for ( const auto &[pchTyped, pchURL] : rgCases )
	{
		// Holds 31 characters and the terminator. The scheme takes 7, so 24 characters of the long
		// host remain and it ends in ho; that still counts as success. A refused address leaves
		// the text as typed.
		char rgchURL[32];
		strcpy( rgchURL, pchTyped );
		EXPECT_EQ( BNormalizeWebURL( rgchURL, sizeof( rgchURL ) ), pchURL != NULL ) << pchTyped;
		EXPECT_STREQ( rgchURL, pchURL ? pchURL : pchTyped );
	}
}

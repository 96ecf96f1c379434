/*
 * Compares URL encoding with Python's, then checks cut and broken escapes and the two ways to
 * match a host name. The matching tests are mostly about what must not match, such as names that
 * merely contain the wanted domain.
 */
#include "core0/urltools.h"

#include "tests/support/process.h"

#include <gtest/gtest.h>
#include <numeric>

TEST( URLTools, EncodesEveryByteAsPythonDoesAndDecodesInPlace )
{
	std::string strBytes( 256, '\0' );
	std::iota( strBytes.begin(), strBytes.end(), 0 );

	// In the worst case each byte becomes three characters.
	char rgch[3 * 256 + 1];
	int cch = Q_URLEncode( rgch, sizeof( rgch ), strBytes.data(), strBytes.size() );
	// Python leaves "/" alone unless safe is empty.
	std::string strQuote = " -c \"import sys, urllib.parse as p; print(p.quote(sys.stdin.buffer.read(), safe=''), end='')\"";
	EXPECT_EQ( rgch, OutputOf( k_pchPython + strQuote, strBytes ) );

	// Decoding never makes text longer, so writing cannot overtake reading in the shared buffer.
	int cub = Q_URLDecode( rgch, cch, rgch, cch );
	EXPECT_EQ( std::string( rgch, cub ), strBytes );
}

TEST( URLTools, CutsBetweenEscapesAndKeepsBrokenOnes )
{
	char rgch[16];
	// "a%2" would fit, but half an escape is worse than none.
	EXPECT_EQ( Q_URLEncode( rgch, 4, "a b", 3 ), 1 );
	EXPECT_STREQ( rgch, "a" );
	// The length leaves off the final "1", so "%4" is incomplete and stays, like "%zz".
	EXPECT_EQ( Q_URLDecode( rgch, sizeof( rgch ), "a+%2b%zz%41", 10 ), 8 );
	EXPECT_STREQ( rgch, "a +%zz%4" );
	EXPECT_EQ( Q_URLDecode( rgch, 2, "abc", 3 ), 2 );
}

TEST( URLTools, ADomainHoldsOnlyHostsBelowIt )
{
	for ( const char *pchURL :
		{ "example.org", "www.EXAMPLE.org", "https://a.b.example.org:8080/x", "http://user@example.org?q" } )
		EXPECT_TRUE( Q_URLContainsDomain( pchURL, ".example.org" ) ) << pchURL;

	// The host is what counts: before "@" stands a user name, and a backslash ends the host like a
	// slash.
	for ( const char *pchURL : { "", "org", "badexample.org", "example.org.bad.test", "http://bad.test/.example.org",
			  "http://example.org@bad.test/", "http://bad.test\\@example.org/", "bad.test/?u=http://example.org" } )
		EXPECT_FALSE( Q_URLContainsDomain( pchURL, ".example.org" ) ) << pchURL;
}

TEST( URLTools, AWildcardCoversExactlyOneLabel )
{
	const struct
	{
		const char *m_pchName;
		const char *m_pchHost;
		bool m_bMatches;
	} rgCases[] = {
		{ "www.example.org", "WWW.example.org.", true },
		{ "*.example.org", "cdn.Example.org", true },
		{ "*.example.org", "example.org", false },
		{ "*.example.org", ".example.org", false },
		{ "*.example.org", "a.b.example.org", false },
		{ "*.example.org", "*.example.org", false },
		{ "*.org", "example.org", false },
		{ "*.org.", "example.org", false },
		{ "*", "localhost", false },
		{ "w*.example.org", "www.example.org", false },
		{ "*.*.org", "a.example.org", false },
		{ "*.0.0.1", "127.0.0.1", false },
		{ "", "", false },
	};
	// A dot at the end is ignored. "*" must be a whole first label with at least two labels after
	// it, which is why "*.org" fails, and it does not stand for part of an IP address.
	for ( const auto &test : rgCases )
		EXPECT_EQ( Q_MatchWildcardDNSName( test.m_pchName, test.m_pchHost ), test.m_bMatches )
			<< test.m_pchName << ' ' << test.m_pchHost;
}

#include "common/cookiecontainer.h"
#include "core0/validator.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>

using testing::HasSubstr;

class Cookies : public testing::Test
{
protected:
	static constexpr const char *k_pchHost = "www.shop.example";

	bool BSet( const char *pchHeader, const char *pchPath = "/" )
	{
		return m_cookies.BSetCookieFromHeader( k_pchHost, pchPath, pchHeader );
	}
	std::string Sent( const char *pchHost = k_pchHost, const char *pchPath = "/", bool bSecure = true, bool bHTTP = true )
	{
		return m_cookies.GetCookieHeader( pchHost, pchPath, bSecure, bHTTP ).Get();
	}

	CCookieContainer m_cookies{ true };
};

TEST_F( Cookies, WithoutADomainGoBackToTheirHostAlone )
{
	EXPECT_TRUE( BSet( " a = 1=2 ; Version=1; Comment=x" ) );
	EXPECT_EQ( Sent( "WWW.Shop.Example" ), "a=1=2" );
	EXPECT_EQ( Sent( "shop.example" ), "" );
	EXPECT_EQ( Sent( "img.www.shop.example" ), "" );
}

TEST_F( Cookies, WithADomainGoToItAndAllBelowIt )
{
	EXPECT_TRUE( BSet( "a=1; Domain=Shop.example" ) );
	for ( const char *pchHost : { "shop.example", "img.shop.example", "a.b.shop.example" } )
		EXPECT_EQ( Sent( pchHost ), "a=1" ) << pchHost;
	for ( const char *pchHost : { "example", "workshop.example", "shop.example.evil.test" } )
		EXPECT_EQ( Sent( pchHost ), "" ) << pchHost;
}

TEST_F( Cookies, AHostSpeaksOnlyForItsOwnFamily )
{
	const struct
	{
		const char *m_pchDomain;
		bool m_bAccepted;
	} rgCases[] = {
		{ ".eu.shop.example", true },
		{ "www.eu.shop.example", true },
		{ "img.www.eu.shop.example", true },
		{ "xwww.eu.shop.example", false },
		{ "shop.example", false },
		{ "example", false },
		{ "..eu.shop.example", false },
		{ "us.shop.example", false },
		{ ".", false },
		{ "", false },
	};
	for ( const auto &[pchDomain, bAccepted] : rgCases )
	{
		m_cookies.RemoveAllCookies();
		std::string strHeader = std::string( "a=1; domain=" ) + pchDomain;
		EXPECT_EQ( m_cookies.BSetCookieFromHeader( "www.eu.shop.example", "/", strHeader.c_str() ), bAccepted ) << pchDomain;
		EXPECT_EQ( Sent( "img.www.eu.shop.example" ), bAccepted ? "a=1" : "" ) << pchDomain;
	}
	EXPECT_FALSE( m_cookies.BSetCookieFromHeader( "shop.example", "/", "a=1; domain=example" ) );
}

TEST_F( Cookies, ArePickedByPathAndFlagsAndSentInOrderOfArrival )
{
	BSet( "a=cart", "/cart" );
	BSet( "a=all; path=/", "/cart" );
	BSet( "s=1; Path=; SECURE" );
	BSet( "h=1; path=/help; HttpOnly " );

	EXPECT_EQ( Sent( k_pchHost, "/cart/items" ), "a=cart;a=all;s=1" );
	EXPECT_EQ( Sent( k_pchHost, "/Cart", false ), "a=all" );
	EXPECT_EQ( Sent( k_pchHost, "/help" ), "a=all;s=1;h=1" );
	EXPECT_EQ( Sent( k_pchHost, "/help", true, false ), "a=all;s=1" );

	CSpewCapture spew;
	CValidator validator;
	m_cookies.Validate( validator, "cookies" );
	EXPECT_EQ( spew.Take(), "" );
}

TEST_F( Cookies, AreChangedAndDeletedByLaterHeaders )
{
	BSet( "a=1; httponly" );
	BSet( "overruled=0; b=1" );
	BSet( "c=1" );
	BSet( "a=2; max-age=0; max-age=60" );
	EXPECT_EQ( Sent(), "a=2;b=1;c=1" );
	EXPECT_EQ( Sent( k_pchHost, "/", true, false ), "b=1;c=1" );

	BSet( "a=; secure; max-age=0" );
	BSet( "unknown=; max-age=0" );
	EXPECT_EQ( Sent(), "a=2;b=1;c=1" );

	BSet( "a=; Max-Age=0" );
	BSet( "c=; expires=Thu, 01 Jan 1970 00:00:00 GMT" );
	EXPECT_EQ( Sent(), "b=1" );
}

TEST_F( Cookies, OddHeadersAreReportedAndPassedOver )
{
	CSpewCapture spew;
	EXPECT_TRUE( BSet( "" ) );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_TRUE( BSet( ";;" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unexpected result from Q_SplitString() " ) );
	EXPECT_TRUE( BSet( "a=1; partitioned" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unsupported cookie option" ) );
	EXPECT_EQ( Sent(), "a=1" );
}

TEST_F( Cookies, AContainerThatIsOffKeepsNone )
{
	CCookieContainer off( false );
	EXPECT_TRUE( off.BSetCookieFromHeader( k_pchHost, "/", "a=1" ) );
	EXPECT_TRUE( off.BSetCookieFromHeader( k_pchHost, "/", "a=1; domain=example" ) );
	EXPECT_TRUE( off.GetCookieHeader( k_pchHost, "/", true, true ).IsEmpty() );
}

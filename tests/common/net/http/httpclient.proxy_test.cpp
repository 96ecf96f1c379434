#include "common/net/http/httpclient.proxy.h"

#include "common/log/logger.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/net_misc.h"
#include "core0/plattime.h"
#include "tests/common/net/slowdns.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;
using testing::Not;

namespace
{
constexpr char k_pchDirect[] = "direct";
constexpr char k_pchProxy[] = "192.0.2.1:3128";

// A client and one of its threads, which is never started: the test decides in its place.
class HTTPProxy : public testing::Test
{
protected:
	HTTPProxy() { SetEnvironment( NULL, NULL, NULL ); }
	~HTTPProxy() override { SetEnvironment( NULL, NULL, NULL ); }

	static void SetEnvironment( const char *pchHTTPProxy, const char *pchAllProxy, const char *pchNoProxy )
	{
		for ( auto [pchName, pchValue] : { std::pair( "http_proxy", pchHTTPProxy ), std::pair( "all_proxy", pchAllProxy ),
				  std::pair( "no_proxy", pchNoProxy ) } )
		{
			if ( pchValue )
				setenv( pchName, pchValue, true );
			else
				unsetenv( pchName );
		}
	}

	void UseNewThread() { m_pThread = std::make_unique< CHTTPClientWorkThread >( &m_pool ); }

	// The proxy's address, or k_pchDirect. Targets differ by their port.
	std::string RouteTo( const char *pchHost, uint16 usTargetPort = 80 )
	{
		auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, pchHost, "/", false ) );
		pRequest->AccessRoute().m_adrTarget = netadr_t( 0x0A000001, usTargetPort );
		netadr_t adrProxy;
		return m_client.BShouldRequestUseProxy( m_pThread.get(), pRequest, &adrProxy ) ? NetAdrToString( adrProxy ) : k_pchDirect;
	}

	CFrameFunctionMgr m_frameFunctionMgr;
	CHTTPClient m_client{ &m_frameFunctionMgr, 30, NULL, 0, 3 };
	CWorkThreadPool m_pool{ "HTTPProxy" };
	std::unique_ptr< CHTTPClientWorkThread > m_pThread = std::make_unique< CHTTPClientWorkThread >( &m_pool );
};
}  // namespace

TEST_F( HTTPProxy, ComesFromTheEnvironment )
{
	struct Case_t
	{
		const char *m_pchHTTPProxy, *m_pchAllProxy, *m_pchNoProxy, *m_pchRoute;
	};
	const Case_t rgCases[] = {
		{ NULL, NULL, NULL, k_pchDirect },
		{ "http://user:secret@192.0.2.1:3128/path", NULL, NULL, k_pchProxy },
		{ "localhost:8080", NULL, NULL, "127.0.0.1:8080" },
		{ "192.0.2.1", NULL, NULL, k_pchDirect },
		{ "192.0.2.1:68664", NULL, NULL, k_pchDirect },
		{ "http://me@work:p@ss@192.0.2.1:3128/", NULL, NULL, k_pchProxy },
		{ ":3128", NULL, NULL, k_pchDirect },
		{ NULL, k_pchProxy, NULL, k_pchProxy },
		{ k_pchProxy, "192.0.2.2:1", NULL, k_pchProxy },
		{ "", k_pchProxy, NULL, k_pchDirect },
		{ k_pchProxy, NULL, "*", k_pchDirect },
	};
	for ( const Case_t &test : rgCases )
	{
		SetEnvironment( test.m_pchHTTPProxy, test.m_pchAllProxy, test.m_pchNoProxy );
		UseNewThread();
		EXPECT_EQ( RouteTo( "a.example" ), test.m_pchRoute ) << "case " << &test - rgCases;
	}
}

TEST_F( HTTPProxy, TheEnvironmentIsReadUntilItNamesOne )
{
	SetEnvironment( k_pchProxy, NULL, "*" );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchDirect );
	SetEnvironment( k_pchProxy, NULL, NULL );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchProxy );
	SetEnvironment( "192.0.2.2:1", NULL, "a.example" );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchProxy );
}

TEST_F( HTTPProxy, ExclusionsCoverHostsAndNetworks )
{
	const std::tuple< const char *, const char *, bool > rgCases[] = {
		{ "", "a.example", false },
		{ "x,,y;A.Example;", "a.example:81", true },
		{ "https://a.example", "a.example", true },
		{ "x, a.example", "a.example", false },
		{ ".example,*.example,example,*,", "a.example", false },
		{ "a.example:81", "a.example:81", false },
		{ "<local>", "LocalHost:81", true },
		{ "<local>", "127.0.0.1", true },
		{ "<local>", "127.0.0.2", false },
		{ "<LOCAL>", "localhost", false },
		{ "10.0.0.0/8", "10.200.3.4:81", true },
		{ "10.0.0.0/8", "11.0.0.1", false },
		{ "10.0.0.0/8", "10.0.0.1.example", false },
		{ "127.0.0.0/8", "localhost", false },
		{ "http://10.1.2.3/32", "10.1.2.3", true },
		{ "10.1.2.3/32", "10.1.2.2", false },
		{ "128.0.0.0/1", "200.0.0.1", true },
		{ "10.1.2.3/0,10.1.2.3/33", "10.1.2.3", false },
	};
	for ( auto [pchList, pchHost, bExcluded] : rgCases )
	{
		SetEnvironment( k_pchProxy, NULL, pchList );
		UseNewThread();
		EXPECT_EQ( RouteTo( pchHost ), bExcluded ? k_pchDirect : k_pchProxy ) << pchHost << " against " << pchList;
	}
}

TEST_F( HTTPProxy, AManualOneReplacesTheEnvironmentWhileItIsOn )
{
	SetEnvironment( k_pchProxy, NULL, "a.example" );
	m_client.AddManualProxyExclusions( "b.example" );
	m_client.SetManualProxy( true, "192.0.2.9:81" );
	EXPECT_EQ( RouteTo( "a.example" ), "192.0.2.9:81" );
	EXPECT_EQ( RouteTo( "b.example" ), k_pchDirect );

	// Further exclusions join the first, and arrive with the next host.
	m_client.AddManualProxyExclusions( "c.example" );
	EXPECT_EQ( RouteTo( "c.example" ), "192.0.2.9:81" );
	m_client.SetManualProxy( true, "192.0.2.9:82" );
	EXPECT_EQ( RouteTo( "a.example" ), "192.0.2.9:82" );
	EXPECT_EQ( RouteTo( "b.example" ), k_pchDirect );
	EXPECT_EQ( RouteTo( "c.example" ), k_pchDirect );

	m_client.SetManualProxy( true, "192.0.2.9" );
	EXPECT_EQ( RouteTo( "d.example" ), k_pchDirect );

	m_client.SetManualProxy( false, "192.0.2.9:82" );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchDirect );
	EXPECT_EQ( RouteTo( "b.example" ), k_pchProxy );
}

// A laptop's client often starts before the network or the VPN that knows the proxy.
TEST_F( HTTPProxy, AProxyWhoseNameIsUnknownAtFirstIsUsedLater )
{
	SetEnvironment( "late.example:3128", NULL, "excluded.example" );
	m_client.SetCacheProxyResultsByHostname( true );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchDirect );

	// The look-up has held up the requests for 5 seconds, so it does not come again soon.
	g_bLateHostKnown = true;
	Plat_MoveClocks( 1, 40 );
	EXPECT_EQ( RouteTo( "a.example" ), k_pchDirect );
	Plat_MoveClocks( 1, 60 );
	EXPECT_EQ( RouteTo( "a.example" ), "127.0.0.1:3128" );
	EXPECT_EQ( RouteTo( "excluded.example", 81 ), k_pchDirect );
}

// Two hosts of one address show what is remembered: by itself, one is excluded and the other is not.
TEST_F( HTTPProxy, RemembersTheMostRecentlyUsedAddresses )
{
	SetEnvironment( k_pchProxy, NULL, "excluded.example" );
	m_client.SetCacheProxyResultsByHostname( true );
	EXPECT_EQ( RouteTo( "excluded.example", 1 ), k_pchDirect );
	for ( uint16 usPort = 2; usPort <= 33; usPort++ )
		EXPECT_EQ( RouteTo( "a.example", usPort ), k_pchProxy );
	EXPECT_EQ( RouteTo( "a.example", 1 ), k_pchDirect );

	// One more pushes out the second, since the first was just used.
	RouteTo( "a.example", 34 );
	EXPECT_EQ( RouteTo( "a.example", 1 ), k_pchDirect );
	EXPECT_EQ( RouteTo( "excluded.example", 3 ), k_pchProxy );
	EXPECT_EQ( RouteTo( "excluded.example", 2 ), k_pchDirect );

	m_client.SetCacheProxyResultsByHostname( false );
	EXPECT_EQ( RouteTo( "a.example", 1 ), k_pchProxy );
	m_client.SetCacheProxyResultsByHostname( true );
	EXPECT_EQ( RouteTo( "excluded.example", 3 ), k_pchDirect );
}

TEST_F( HTTPProxy, LogsItsSettingsWithoutPasswords )
{
	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupHTTPClient, 4, 0 );
	SetEnvironment( "http://user:secret@192.0.2.1:3128", NULL, "a.example,,b.example," );
	m_client.SetManualProxy( true, "user:secret@192.0.2.9:81" );
	EXPECT_EQ( RouteTo( "a.example" ), "192.0.2.9:81" );

	CLogger::ActivateLogGroup( k_ELogGroupHTTPClient, 0, 0 );
	std::string strLog = spew.Take();
	EXPECT_THAT( strLog, HasSubstr( "Manually configured HTTP Proxy: 192.0.2.9:81\n" ) );
	EXPECT_THAT( strLog, HasSubstr( "Auto-detected proxy settings: auto-detect(true), proxy(192.0.2.1:3128), exclude:\n" ) );
	EXPECT_THAT( strLog, HasSubstr( "  b.example\n" ) );
	EXPECT_THAT( strLog, Not( HasSubstr( "secret" ) ) );
}

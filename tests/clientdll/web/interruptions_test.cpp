// A user is released, or the whole engine shuts down, while a transfer is under way. The sanitizers judge the rest.

#include "public/core1/utlstring.h"
#include "interfaces/iclienthttp.h"
#include "public/callbacks/http.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"

#include <optional>

namespace
{
// The parameter tells whether another user keeps the engine running.
class Interrupted : public testing::TestWithParam< bool >, public CWorld
{
protected:
	Interrupted()
	{
		if ( GetParam() )
			m_bystander.emplace( CClient::Local() );
	}

	static TavokAPICall_t Fetch( CClient &client, const std::string &strURL, bool bStream )
	{
		IClientHTTP &http = client.Get( &IClientEngine::GetIClientHTTP );
		const uint32 hRequest = http.CreateHTTPRequest( k_EHTTPMethodGET, strURL.c_str() );
		TavokAPICall_t hCall = 0;
		EXPECT_TRUE(
			bStream ? http.SendHTTPRequestAndStreamResponse( hRequest, &hCall ) : http.SendHTTPRequest( hRequest, &hCall ) );
		return hCall;
	}

	// What is left of the engine, or its next life, still works and has heard nothing of the user that went.
	void ExpectAWorkingEngine()
	{
		WaitForFrame();
		if ( m_bystander )
		{
			EXPECT_THAT( m_bystander->TakeAll< ClientHTTPDataReceived_t >(), testing::IsEmpty() );
		}
		Service( "set tcp=open udp=open" );
		CClient next = CClient::Local();
		next.LogOnAnonymously();
	}

	// The CM's port as /proc/net/tcp writes it.
	std::string PortInHex() { return CFormatBuffer< 8 >( "%04X", GetService().GetPort() ).Get(); }

	std::optional< CClient > m_bystander;
};

INSTANTIATE_TEST_SUITE_P(
	, Interrupted, testing::Bool(), []( const auto &info ) { return info.param ? "UserReleased" : "EngineShutDown"; } );
}  // namespace

TEST_P( Interrupted, InATCPConnect )
{
	Service( "set tcp=swallow" );
	CClient client = CClient::Local();
	client.BeginLogOnAnonymously();
	WaitUntil(
		[&] { return OutputOf( "grep -c ':" + PortInHex() + " 0[12] ' /proc/net/tcp || true" ) != "0\n"; }, "the connect" );
	client.Release();
	ExpectAWorkingEngine();
}

TEST_P( Interrupted, InAReliableUDPTransfer )
{
	SetCommandLine( "" );
	CClient client = CClient::Local();
	client.LogOnAnonymously();
	ASSERT_EQ( Service( "session transport" ), "udp" );
	Service( "send ClientPing struct hex:00*28 hex:00*2000000" );
	client.Release();
	ExpectAWorkingEngine();
}

TEST_P( Interrupted, InATLSHandshake )
{
	// This peer accepts the connection and never answers.
	CStandIn server( "cm_tcp", { "framed=0", "mode=sink" } );
	CClient client = CClient::Local();
	Fetch( client, "https://" + server.GetAddress() + '/', false );
	WaitUntil( [&] { return server.Get( "bytes" ) > 0; }, "the client's hello" );
	client.Release();
	ExpectAWorkingEngine();
}

TEST_P( Interrupted, InAStreamedDownload )
{
	CStandIn server( "http_server" );
	server.Ask(
		"route * " + CStandIn::Data( "HTTP/1.1 200 OK\r\nContent-Length: 200000\r\n\r\n" ) + " 41*100000 wait 42*100000 close" );
	CClient client = CClient::Local();
	Fetch( client, "http://" + server.GetAddress() + '/', true );
	client.WaitFor< ClientHTTPDataReceived_t >();
	client.Release();

	server.Ask( "release" );
	WaitUntil( [&] { return server.Get( "open" ) == 0; }, "the end of the download" );
	ExpectAWorkingEngine();
}

TEST_P( Interrupted, InACacheWrite )
{
	constexpr int k_cubBody = 900000;
	CStandIn server( "http_server" );
	server.Ask( "route * " +
		CStandIn::Data( "HTTP/1.1 200 OK\r\nCache-Control: max-age=1000\r\nContent-Length: 900000\r\n\r\n" ) + " 41*900000" );
	const std::string strURL = "http://" + server.GetAddress() + '/';
	CClient client = CClient::Local();
	TavokAPICall_t hFirst = Fetch( client, strURL + '0', false );
	for ( char ch = '1'; ch <= '9'; ch++ )
		Fetch( client, strURL + ch, false );
	client.WaitForResult< ClientHTTPRequestCompleted_t >( hFirst );
	client.Release();
	ExpectAWorkingEngine();

	// Whatever was stored is whole.
	CClient next = CClient::Local();
	for ( uint32 hRequest = 1; hRequest <= 10; hRequest++ )
	{
		next.WaitForResult< ClientHTTPRequestCompleted_t >( Fetch( next, strURL + std::to_string( hRequest - 1 ), false ) );
		std::string strBody( k_cubBody, '\0' );
		EXPECT_TRUE( next.Get( &IClientEngine::GetIClientHTTP ).GetHTTPResponseBodyData( hRequest, strBody.data(), k_cubBody ) );
		EXPECT_TRUE( strBody == std::string( k_cubBody, 'A' ) );
	}
}

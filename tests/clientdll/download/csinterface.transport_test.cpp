// The exchanges with each kind of source, and all that a source can do wrong.

#include "common/log/logger.h"
#include "tests/clientdll/download/downloadworld.h"

class EverySource : public CDownloadWorld, public testing::WithParamInterface< std::tuple< std::string, bool > >
{};

TEST_P( EverySource, ServesAManifestAndItsChunks )
{
	const auto &[strType, bAnonymous] = GetParam();
	LogOn( strType, bAnonymous );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	ExpectAllChunks( client );

	ASSERT_EQ( client.CountManifests(), 1 );
	EXPECT_EQ( client.m_vecManifests[0]->GetTotalSize(), k_cChunks * 1000u );
	EXPECT_EQ( CountRequests( "/depot/11/chunk/*" ), k_cChunks );
	EXPECT_EQ( Service( "http-field /depot/* -1 header.host" ), "source1.example" );
	EXPECT_EQ( CountRequests( "/authdepot/" ) + std::stoi( Service( "count ClientGetCDNAuthToken" ) ), 1 );
	EXPECT_EQ( Service( "get violations" ), "0" );
	if ( strType == "cs" )
	{
		const std::string strID = std::to_string( m_ui->User().GetTavokID().ToUint64() );
		EXPECT_EQ( Service( "http-field /initsession/ 0 form.tavokid" ), bAnonymous ? strID : "absent" );
	}

	// Saving the statistics must also work for a user without a configuration file.
	Advance( 31 );
}

INSTANTIATE_TEST_SUITE_P( Of, EverySource, testing::Combine( testing::Values( "cs", "cdn" ), testing::Bool() ) );

struct ChunkFault_t
{
	const char *m_pchType;
	const char *m_pchRule;
	const char *m_pchLogged;
};

void PrintTo( const ChunkFault_t &fault, std::ostream *pStream )
{
	*pStream << fault.m_pchType << ' ' << fault.m_pchRule;
}

class ChunkFault : public CDownloadWorld, public testing::WithParamInterface< ChunkFault_t >
{};

TEST_P( ChunkFault, CostsTheSourceItsPlaceAndTheNextOneFinishes )
{
	LogOn( GetParam().m_pchType + std::string( " cs" ) );
	SetSetting( "@cMaxInitialDownloadSources", "1" );
	Service( std::string( "http " ) + GetParam().m_pchRule + " site=source1" );
	FetchChunks();

	EXPECT_GT( CountRequests( "/depot/* site=source2" ), 0 );
	EXPECT_EQ( CountSources(), 1 );
	EXPECT_THAT( ReadLog(), HasSubstr( std::string( "(source1.example): " ) + GetParam().m_pchLogged ) );
	EXPECT_EQ( CountRequests( "/elsewhere" ), 0 );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

INSTANTIATE_TEST_SUITE_P( Of, ChunkFault,
	testing::ValuesIn( std::vector< ChunkFault_t >{
		{ "cs", "/depot/* after=10 status=401", "Received 401 (Unauthorized) HTTP response" },
		{ "cs", "/depot/* after=10 status=403", "Received 403 (Forbidden) HTTP response" },
		{ "cs", "/depot/* after=10 status=404", "Received 404 (Not Found) HTTP response" },
		{ "cs", "/depot/* after=10 status=407", "Received 407 (" },
		{ "cs", "/depot/* after=10 status=503 body=sorry", "Received 503 (Service Unavailable) HTTP response" },
		{ "cs", "/depot/* status=302 header=\"Location: /elsewhere\"", "Received 302 (" },
		{ "cs", "/depot/* after=10 body=\"\"", "Closing connection" },
		{ "cs", "/depot/* after=10 close=9", "Received 0 (" },
		{ "cs", "/depot/* after=10 close=500", "Closing connection" },
		{ "cs", "/authdepot/ status=403", "AuthenticateDepotID (11) - ERROR: HTTP response 403 (Forbidden)" },
		{ "cs", "/authdepot/ close=9", "AuthenticateDepotID (11) - ERROR: failed to send HTTP request" },
		{ "cdn", "/depot/* after=10 status=503", "Received 503 (Service Unavailable) HTTP response" },
		{ "cdn", "/depot/* after=10 times=1 status=404", "Received 404 (Not Found) HTTP response" },
	} ) );

class Transport : public CDownloadWorld
{};

TEST_F( Transport, AMissingChunkFailsAlone )
{
	LogOn( "cs cs" );
	SetSetting( "@cMaxInitialDownloadSources", "1" );
	Service( "http /depot/* site=source1 after=10 times=1 status=404" );
	FetchChunks();
	EXPECT_EQ( CountRequests( "/depot/* site=source2" ), 1 );
}

TEST_F( Transport, ASilentServerIsGivenUpAfterAMinute )
{
	LogOn( "cs cs" );
	SetSetting( "@cMaxInitialDownloadSources", "1" );
	Service( "http /depot/* site=source1 hold=1" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitForRequest( "/depot/*" );
	Advance( 40 );
	EXPECT_EQ( CountSources(), 2 );
	Advance( 21 );
	ExpectAllChunks( client );
}

TEST_F( Transport, ARequestThatBypassesCachesIsStillAccepted )
{
	LogOn( "cs cdn" );
	SetSetting( "@bCSForceNoCache", "1" );
	FetchChunks();
	EXPECT_EQ( Service( "http-field /depot/* 0 header.Cache-Control" ), "no-cache" );
	EXPECT_THAT( Service( "http-field /depot/* 0 target" ), testing::ContainsRegex( "\\?[0-9]{10}$" ) );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

class ProxyCredentials : public CDownloadWorld
{
protected:
	ProxyCredentials()
	{
		AddSetting( "@CSInterfaceProxyUsername", "Aladdin" );
		AddSetting( "@CSInterfaceProxyPassword", "open sesame" );
	}
};

TEST_F( ProxyCredentials, NeverReachAContentServer )
{
	LogOn( "cs" );
	FetchChunks();
	for ( std::string strPath : { "/serverlist/*", "/authdepot/", "/depot/*" } )
		EXPECT_EQ( Service( "http-field " + strPath + " 0 header.Proxy-Authorization" ), "absent" );
}

TEST_F( ProxyCredentials, ReachTheProxy )
{
	CStandIn proxy( "proxy" );
	LogOn( "cdn" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, {} ) );
	OnEngine( [&] { Downloads().GetHTTPClient()->SetManualProxy( true, proxy.GetAddress().c_str() ); } );
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitUntil( [&] { return proxy.Get( "requests" ) > 0; } );
	EXPECT_THAT( proxy.AskBytes( "request 0" ), HasSubstr( "/depot/11/chunk/" ) );
	EXPECT_THAT( proxy.AskBytes( "request 0" ), HasSubstr( "Proxy-Authorization: Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==\r\n" ) );
}

class CDNToken : public CDownloadWorld
{
protected:
	// A new connection, which has only the configuration's token.
	void FetchOnNewConnection()
	{
		EndIdleConnections();
		FetchChunks();
	}
};

TEST_F( CDNToken, IsRenewedADayBeforeItsEndAndServesUntilThen )
{
	Service( "set token-life=" + std::to_string( 26 * 3600 ) );
	LogOn( "cdn" );
	FetchChunks();
	EXPECT_EQ(
		Service( "field ClientGetCDNAuthToken 0 1" ) + ' ' + Service( "field ClientGetCDNAuthToken 0 2" ), "11 source1.example" );
	FetchOnNewConnection();
	EXPECT_EQ( Service( "count ClientGetCDNAuthToken" ), "1" );

	// Four hours, because the day in question may be one on which the clocks change.
	Service( "on ClientGetCDNAuthToken reply ClientGetCDNAuthTokenResponse 1=2" );
	Advance( 4 * 3600 );
	FetchOnNewConnection();
	EXPECT_EQ( Service( "count ClientGetCDNAuthToken" ), "2" );

	Advance( 23 * 3600 );
	Service( "forget" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	WaitForLog( "AuthenticateDepotID (11) - ERROR: Failed to get CDN auth token from Tavok" );
	EXPECT_EQ( CountRequests( "/depot/*" ), 0 );
}

TEST_F( CDNToken, IsRenewedIfTheMachinesClockIsDaysBehind )
{
	Service( "set token-life=" + std::to_string( 26 * 3600 ) );
	LogOn( "cdn" );
	FetchChunks();

	Service( "set token-life=" + std::to_string( 90 * 3600 ) );
	OnEngine( [] { Plat_MoveClocks( 1, -72 * 3600 ); } );
	Advance( 27 * 3600 );
	FetchOnNewConnection();
	EXPECT_EQ( Service( "count ClientGetCDNAuthToken" ), "2" );
}

TEST_F( CDNToken, IsReplacedAfterARefusal )
{
	LogOn( "cdn" );
	FetchChunks();
	Service( "http /depot/*/manifest/* times=1 status=403" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	WaitForLog( "Received 403" );
	WaitForFrame();
	Advance( 31 );  // the next attempt
	WaitUntil( [&] { return client.CountManifests() > 0; } );
	EXPECT_EQ( Service( "count ClientGetCDNAuthToken" ), "2" );
}

TEST_F( CDNToken, IsReplacedOnceIfTheEdgeRefusesEverything )
{
	LogOn( "cdn" );
	Service( "http /depot/*/chunk/* status=403 delay=300" );  // a slow source gets few requests at a time
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitUntil( [] { return CountSources() == 0; } );
	EXPECT_EQ( Service( "count ClientGetCDNAuthToken" ), "2" );
}

TEST_F( CDNToken, IsNotTakenFromTheLateReplyAboutAnotherDepot )
{
	LogOn( "cdn" );
	Service( "once ClientGetCDNAuthToken hold; usual" );
	Service( "once ClientGetCDNAuthToken hold; usual" );
	CDownloadClient other, client;
	ASSERT_TRUE( other.BRequestChunks( 12, { m_vecChunks[0] } ) );
	WaitForMessages( "ClientGetCDNAuthToken" );
	other.Withdraw();
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, { m_vecChunks[1] } ) );
	Advance( 30 );
	WaitForMessages( "ClientGetCDNAuthToken", 2 );
	EXPECT_EQ( Service( "field ClientGetCDNAuthToken 0 1" ) + ' ' + Service( "field ClientGetCDNAuthToken 1 1" ), "12 11" );
	Service( "release ClientGetCDNAuthToken" );
	client.WaitForChunks( 1 );
	EXPECT_THAT( ReadLog(), Not( HasSubstr( "AuthenticateDepotID (11) - ERROR" ) ) );
}

TEST_F( CDNToken, IsInNoLogEvenWithoutASeparator )
{
	LogOn( "cdn" );
	Service( "amend ClientGetCDNAuthTokenResponse 2=\"/SECRET\"" );
	Service( "http /depot/*/chunk/* status=503" );
	Service( "http /depot/*/manifest/* status=302 header=\"Location: http://" + Service( "address main" ) + "/SECRET\"" );

	CSpewCapture spew;
	OnEngine( [] {
		for ( int iGroup = 0; iGroup < k_cLogGroups; iGroup++ )
			CLogger::ActivateLogGroup( iGroup, 5, 0 );
	} );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, { m_vecChunks[0] } ) );
	WaitForLog( "Received 503" );

	EXPECT_EQ( CountRequests( "/depot/*/SECRET" ), 2 );
	EXPECT_EQ( CountRequests( "/SECRET" ), 1 );
	const std::string strAll = spew.Take() + ReadLog();
	EXPECT_THAT( strAll, HasSubstr( "/depot/11/chunk/" ) );
	EXPECT_THAT( strAll, Not( HasSubstr( "SECRET" ) ) );
}

class Manifests : public CDownloadWorld
{
protected:
	static std::string PathOf( GID_t gid, DepotId_t unDepotID = k_unDepot )
	{
		return "depot/" + std::to_string( unDepotID ) + "/manifest/" + std::to_string( gid ) + "/5";
	}

	// A rule that serves this manifest whatever is asked for.
	std::string BodyOf( GID_t gid, DepotId_t unDepotID = k_unDepot )
	{
		return "body=hex:@" + GetService().Path( PathOf( gid, unDepotID ) );
	}
};

TEST_F( Manifests, AHostileOneIsRefusedAndAnotherSourceIsAsked )
{
	LogOn( "cs cs" );
	const std::string rgstrRules[] = {
		BodyOf( m_gid ), "flip=100", "cut=1", "cut=300", "body=\"<html>\"", "body=\"\"", "status=404", "close=200",
		"status=403",  // last, because it ends the session
	};
	for ( const std::string &strRule : rgstrRules )
	{
		SCOPED_TRACE( strRule );
		const GID_t gid = Publish();
		Service( "http /" + PathOf( gid ) + " times=1 " + strRule );  // for whichever source is asked first

		CDownloadClient client;
		ASSERT_TRUE( client.BRequestManifest( k_unDepot, gid ) );
		client.WaitForManifests();
		EXPECT_TRUE( client.m_vecManifests[0]->BIs( k_unDepot, gid ) );
		EXPECT_EQ( CountRequests( "/" + PathOf( gid ) + " site=source1" ), 1 );
		EXPECT_EQ( CountRequests( "/" + PathOf( gid ) + " site=source2" ), 1 );
	}
	EXPECT_EQ( CountSources(), 1 );
}

TEST_F( Manifests, OneThatNoSourceServesRightlyIsNeverDeliveredAndAskedForOnce )
{
	LogOn( "cs" );
	const GID_t gidOfOtherDepot = Publish( "depot=12" );
	Service( "http /" + PathOf( gidOfOtherDepot ) + " " + BodyOf( gidOfOtherDepot, 12 ) );
	const GID_t rgGIDs[] = { gidOfOtherDepot, Publish( "signature=none" ), Publish( "signature=wrong" ),
		Publish( R"(encrypt-names=0 rename={ "data.bin"="..\\..\\x" })" ) };

	CDownloadClient client;
	for ( GID_t gid : rgGIDs )
	{
		ASSERT_TRUE( client.BRequestManifest( k_unDepot, gid ) );
		WaitForLog( "Received an invalid manifest for " + std::to_string( gid ) );
	}

	// The requests that cannot be served do not hold others up.
	FetchChunks();
	WaitForFrame();
	EXPECT_EQ( client.CountManifests(), 0 );
	EXPECT_EQ( CountRequests( "/depot/*/manifest/*" ), 4 );
}

TEST_F( Manifests, TheOnlySourceIsAskedAgainHalfAMinuteAfterAFailure )
{
	LogOn( "cdn" );
	Service( "http /depot/*/manifest/* times=1 status=503" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	WaitForLog( "Received 503" );
	WaitForFrame();
	Advance( 20 );
	EXPECT_EQ( CountRequests( "/depot/*/manifest/*" ), 1 );
	Advance( 11 );
	client.WaitForManifests();
}

TEST_F( Manifests, WithoutAKeyNoneIsAccepted )
{
	AddSetting( "@ManifestKeyUniverseBeta", "00" );
	LogOn( "cs" );
	CSpewCapture spew;
	CDownloadClient client;
	for ( GID_t gid : { m_gid, Publish( "signature=none" ) } )
	{
		ASSERT_TRUE( client.BRequestManifest( k_unDepot, gid ) );
		WaitForLog( "Received an invalid manifest for " + std::to_string( gid ) );
	}
	EXPECT_EQ( client.CountManifests(), 0 );

	const std::string strSpew = spew.Take();
	const char *pchReport = "Can't decode content manifest public key";
	EXPECT_THAT( strSpew, HasSubstr( pchReport ) );
	EXPECT_EQ( strSpew.find( pchReport ), strSpew.rfind( pchReport ) );
}

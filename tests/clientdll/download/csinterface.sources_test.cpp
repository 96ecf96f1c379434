// The list of sources, the number of connections, and the statistics about them.

#include "clientdll/content/download/csinterface.rates.h"
#include "clientdll/engine/config/configstore.h"
#include "tests/clientdll/download/downloadworld.h"

namespace
{
CConfigStore &UserStore()
{
	return Downloads().GetUser()->GetConfigStore();
}
}  // namespace

class Sources : public CDownloadWorld
{
protected:
	// An empty request still opens the connections.
	bool BConnect() { return CDownloadClient().BRequestChunks( k_unDepot, {} ); }
};

TEST_F( Sources, WithoutAServerListRequestsAreRefusedAndItIsAskedForEvery30Seconds )
{
	LogOn( "cs" );
	const std::string strFailed = "Failed to get \"/serverlist/0/20/\" from " + Service( "address main" ) + " (HTTP Error ";
	const std::pair< const char *, std::string > rgCases[] = {
		{ "status=503", strFailed + "503)" },
		{ "status=407 header=\"Proxy-Authenticate: Basic realm=x\"",
			strFailed + "407, Proxy-Authenticate header: Basic realm=x)" },
		{ "close=0", strFailed + "0)" },
		{ "body=\"serverlist { 0 {\"", strFailed + "200)" },
		{ "body=kvtext:{ serverlist={ deferred=1 0={ type=CDN host=x } } }", "from any known CS!" },
		{ "body=kvtext:{ serverlist={ 0={ type=FTP host=x } } }", "Got 0 download sources" },
	};
	OnEngine( [] { Downloads().GetUser()->SetCellID( 0 ); } );
	for ( const auto &[pchRule, strLogged] : rgCases )
	{
		SCOPED_TRACE( pchRule );
		CSpewCapture spew;  // the parser's warnings
		const size_t cchLogBefore = ReadLog().size();
		Service( std::string( "http /serverlist/* " ) + pchRule );
		EXPECT_FALSE( BConnect() );
		EXPECT_THAT( ReadLog().substr( cchLogBefore ), HasSubstr( strLogged ) );

		Service( "http-clear" );
		EXPECT_FALSE( BConnect() );
		Advance( 30 );
	}
	FetchChunks();
}

TEST_F( Sources, AreKnownByTypeAndID )
{
	LogOn( "cs" );
	SetSetting( "@cMaxInitialDownloadSources", "2" );
	SetSetting( "@sCSDSVirtualHostHeader", "list.example" );
	Service( "http /serverlist/* body=kvtext:{ serverlist={ 0={ type=cdn sourceid=7 host=a vhost=va cell=3 } 1={ type=CDN "
			 "sourceid=7 host=twice } "
			 "2={ type=Proxy host=p } 3={ type=LCS sourceid=7 csid=8 host=b } 4={ type=CDN csid=9 host=c } 5={ type=FTP host=d } "
			 "} }" );
	EXPECT_TRUE( BConnect() );
	EXPECT_EQ( Service( "http-field /serverlist/* 0 header.host" ), "list.example" );
	EXPECT_EQ( DumpSources(),
		"Download sources:\n"
		"- host a, vhost va, cell 3, CDN (#7), 1 connections \n"
		"- host b, vhost , cell 4294967295, LCS (#7), 1 connections \n"
		"- host c, vhost , cell 4294967295, CDN (#9), 0 connections \n"
		"Download jobs:\n"
		"- type CDN, chunks: download = 0, outstanding = 0, deferred = 0, succeeded = 0, failed = 0 \n"
		"- type LCS, chunks: download = 0, outstanding = 0, deferred = 0, succeeded = 0, failed = 0 \n" );
}

TEST_F( Sources, TheConfiguredRateSetsTheNumberOfConnections )
{
	LogOn( "cdn cdn cdn cdn cdn cdn cdn" );

	// The last row follows connections that have lowered the target to 0.
	const std::pair< int, int > rgCases[] = { { 30000, 6 }, { 29999, 4 }, { 9999, 3 }, { 9998, 2 }, { 7499, 1 }, { 3499, 1 } };
	for ( auto [nRate, cConnections] : rgCases )
	{
		OnEngine( [nRate] { UserStore().SetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Rate", nRate ); } );
		EXPECT_TRUE( BConnect() );
		EXPECT_EQ( CountConnections(), cConnections ) << nRate;
		EndIdleConnections();
	}
	EXPECT_EQ( CountRequests( "/serverlist/*" ), 1 );

	Advance( 3600 );
	EXPECT_TRUE( BConnect() );
	EXPECT_EQ( CountRequests( "/serverlist/*" ), 2 );
}

TEST_F( Sources, AServerThatRefusesTheSessionIsRemoved )
{
	LogOn( "cs cs cs cs" );
	Service( "http /initsession/ site=source1 status=503" );
	Service( "http /initsession/ site=source2 close=0" );
	Service( "http /initsession/ site=source3 body=kvtext:{ response={ sessionid=5 } }" );
	FetchChunks();

	EXPECT_EQ( CountSources(), 1 );
	EXPECT_THAT( ReadLog(), HasSubstr( "(source1.example): OpenConnection - ERROR: HTTP response 503 (Service Unavailable)" ) );
	EXPECT_THAT( ReadLog(), HasSubstr( "(source2.example): OpenConnection - ERROR: timeout waiting for HTTP request" ) );
	EXPECT_THAT( ReadLog(), HasSubstr( "Removing download source from list: (CS,3) - " + Service( "address source3" ) ) );
}

TEST_F( Sources, AGoodServerIsUsedAfterASilentOneHasTimedOut )
{
	LogOn( "cs cs" );
	Service( "http /initsession/ site=source2 hold=1" );
	std::atomic< int > nConnected = -1;
	CDownloadClient client;
	OnEngine( [&] { StartUserJob( [&] { nConnected = Downloads().BRequestManifest( k_unDepot, m_gid, &client ); } ); } );
	WaitForRequest( "/initsession/ site=source2" );

	// The request is not registered yet, so the first connection has no work.
	EndIdleConnections();
	Advance( 61 );
	WaitUntil( [&] { return nConnected >= 0; } );
	ASSERT_EQ( nConnected, 1 );
	client.WaitForManifests();
}

TEST_F( Sources, TheOnlyServerIsAskedAgainAfterAFailure )
{
	LogOn( "cs" );
	Service( "http /depot/*/chunk/* times=1 status=503" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitForLog( "Received 503" );
	WaitUntil( [] { return CountSources() == 0; } );

	// The server list is down at the first attempt.
	Service( "http /serverlist/* times=1 status=503" );
	Advance( 30 );
	WaitForLog( "from any known CS!" );
	Advance( 30 );
	ExpectAllChunks( client );
}

TEST_F( Sources, TheTargetGrowsTheLoadSpreadsAndTheBadOneIsReplaced )
{
	LogOn( "cs cdn cs" );
	SetSetting( "@cMaxInitialDownloadSources", "1" );
	SetSetting( "@fMinDataRateToAttemptTwoConnectionsMbps", "0" );
	Service( "http /depot/* site=source1 hold=1" );
	Service( "http /depot/* site=source2 after=20 status=503" );

	// The first source takes 11 seconds for a chunk, and so gets one request at a time.
	auto AnswerSlowly = [&]( int cRequests ) {
		WaitForService( "http-count /depot/* site=source1", std::to_string( cRequests ) );
		Advance( 11 );
		Service( "http-release" );
	};
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	AnswerSlowly( 1 );
	client.WaitForChunks( 1 );
	EXPECT_EQ( CountConnections(), 1 );
	AnswerSlowly( 2 );
	WaitForLog( "Increasing target number of download connections to 2 (rate was 0.000, now 0.000)" );

	// The second source fails half-way. It stays until the chunk that it might still take over has arrived.
	WaitForLog( "(source2.example): Received 503" );
	WaitForService( "http-count /depot/* site=source1", "3" );
	WaitUntil(
		[] { return DumpSources().find( "CDN, chunks: download = 0, outstanding = 0, deferred = 1," ) != std::string::npos; } );
	Service( "http-release" );
	client.WaitForChunks( k_cChunks - 1 );
	Service( "http-clear" );
	ExpectAllChunks( client );

	EXPECT_THAT( DumpSources(), Not( HasSubstr( "source2.example" ) ) );
	EXPECT_LE( client.m_mapChunksByHost[Service( "address source1" )], 4 );
	EXPECT_GE( client.m_mapChunksByHost[Service( "address source2" )], 18 );  // a failure cuts off two other replies at most
	EXPECT_GE( client.m_mapChunksByHost[Service( "address source3" )], 16 );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

class LocalServer : public Sources
{
protected:
	// "source2" is no longer in the server list, and so serves without any check.
	LocalServer()
	{
		Service( "sources cs lcs" );
		LogOn( "cs" );
		SetSetting( "@LocalContentServer", Service( "address source2" ) );
	}

	static void SetLocalDepot( DepotId_t unDepotID )
	{
		CUtlVector< DepotId_t > vecDepots;
		vecDepots.AddToTail( unDepotID );
		OnEngine( [&] { Downloads().SetLocalContentServerDepots( vecDepots ); } );
	}
};

TEST_F( LocalServer, ServesItsDepotsAloneEvenIfAllConnectionsWereTaken )
{
	SetSetting( "@cMaxInitialDownloadSources", "1" );
	ASSERT_TRUE( BConnect() );
	SetLocalDepot( k_unDepot );
	FetchChunks();
	EXPECT_EQ( CountRequests( "/depot/* site=source2" ), k_cChunks );
	EXPECT_EQ( CountRequests( "/depot/*" ), k_cChunks );
}

TEST_F( LocalServer, ServesNoOtherDepotAndMayLackItsManifest )
{
	SetLocalDepot( k_unDepot + 1 );
	Service( "http /depot/* site=source2 status=404" );
	FetchChunks();
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestManifest( k_unDepot, m_gid ) );
	client.WaitForManifests();

	EXPECT_EQ( CountRequests( "/depot/*/chunk/* site=source2" ), 0 );
	EXPECT_THAT( ReadLog(), Not( HasSubstr( "404 (" ) ) );
}

TEST_F( LocalServer, StaysAfterAFailureAndNeedsNoServerList )
{
	SetLocalDepot( k_unDepot );
	Service( "http /serverlist/* status=503" );
	Service( "http /depot/* after=5 times=2 status=503" );
	FetchChunks();
	EXPECT_EQ( CountSources(), 1 );
}

TEST( DownloadTimer, CountsOverlappingTransfersOnce )
{
	// "a+0" starts transfer a at second 0, "a-4" completes it with 1,000 bytes, "a!4" fails it.
	const struct
	{
		const char *m_pchEvents;
		int m_cSecSource, m_cubSource, m_cSecAggregate, m_cubAggregate;
	} rgCases[] = {
		{ "a+0 b+5 a-10 b-15", 15, 2000, 15, 2000 },
		{ "a+0 a-4 b+6 b-10", 8, 2000, 8, 2000 },
		{ "a+0 b+1 b-2 c+4 c-5 a-6", 6, 3000, 6, 3000 },
		{ "a+0 b+1 b-3", 0, 0, 3, 1000 },
		{ "a+0 b+1 b-3 a!9", 2, 1000, 3, 1000 },
		{ "a+0 a!3", 0, 0, 0, 0 },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchEvents );
		DownloadTimer_t source, aggregate;
		std::istringstream events( test.m_pchEvents );
		char chName, chEvent, rgchRequests[3];
		for ( int nSecond; events >> chName >> chEvent >> nSecond; )
		{
			CSTime::SetServerTimeCur( ( 100 + nSecond ) * 1'000'000 );
			for ( DownloadTimer_t *pTimer : { &source, &aggregate } )
			{
				const void *pRequest = &rgchRequests[chName - 'a'];
				chEvent == '+' ? pTimer->TransferStart( pRequest )
							   : pTimer->TransferComplete( pRequest, 1000, chEvent == '!', pTimer == &aggregate );
			}
		}
		EXPECT_EQ( source.m_usTotal, test.m_cSecSource * 1'000'000ull );
		EXPECT_EQ( source.m_cubTotal, uint64( test.m_cubSource ) );
		EXPECT_EQ( aggregate.m_usTotal, test.m_cSecAggregate * 1'000'000ull );
		EXPECT_EQ( aggregate.m_cubTotal, uint64( test.m_cubAggregate ) );
	}
}

class Rates : public CDownloadWorld
{
protected:
	static uint64 StoredBytes( uint64 ulSourceKey )
	{
		const std::string strKey = "DownloadRates\\" + std::to_string( ulSourceKey ) + "\\bytes";
		return AskEngine( [&] { return UserStore().GetUint64( k_EConfigStoreUserLocal, strKey.c_str(), 0 ); } );
	}

	// Fetches one chunk, whose reply takes that long, and returns its size.
	uint64 FetchSlowly( int cSeconds, const std::string &strRule = "" )
	{
		Service( "forget" );
		Service( "http /depot/* hold=1 " + strRule );
		CDownloadClient client;
		EXPECT_TRUE( client.BRequestChunks( k_unDepot, { m_vecChunks[0] } ) );
		WaitForRequest( "/depot/*" );
		Advance( cSeconds );
		Service( "http-release" );
		client.WaitForChunks( 1 );
		return client.m_mapChunks[m_vecChunks[0]].size();
	}

	static constexpr uint64 k_ulSource1 = 0x1'0000'0001;
};

TEST_F( Rates, AreSavedOutliveTheUserAndAreUploadedOnce )
{
	LogOn( "cs" );
	const uint64 cubChunk = FetchSlowly( 5 );
	FetchSlowly( 5, "header=\"x-tavok-sid: 1\"" );
	Advance( 30 );
	EXPECT_EQ( StoredBytes( k_ulSource1 ), cubChunk );
	EXPECT_EQ( StoredBytes( 0 ), 2 * cubChunk );
	Settle();
	EXPECT_EQ( Service( "count ClientDownloadRateStatistics" ), "0" );

	// Bytes without a whole second are saved again, but never sent.
	OnEngine( [] { UserStore().SetUint64( k_EConfigStoreUserLocal, "DownloadRates\\8589934594\\bytes", 77 ); } );
	m_ui.reset();
	LogOn( "cs" );
	Advance( 31 );
	WaitForMessages( "ClientDownloadRateStatistics" );
	EXPECT_EQ( Service( "field ClientDownloadRateStatistics 0 2#" ), "2" );
	EXPECT_EQ( Service( "field ClientDownloadRateStatistics 0 2[0].4" ), std::to_string( 2 * cubChunk ) );
	EXPECT_EQ(
		Service( "field ClientDownloadRateStatistics 0 2[1].1" ) + Service( "field ClientDownloadRateStatistics 0 2[1].2" ),
		"11" );
	EXPECT_GE( std::stoi( Service( "field ClientDownloadRateStatistics 0 2[1].3" ) ), 5 );
	EXPECT_EQ( Service( "field ClientDownloadRateStatistics 0 2[1].4" ), std::to_string( cubChunk ) );
	EXPECT_EQ( StoredBytes( 0 ) + StoredBytes( k_ulSource1 ) + StoredBytes( 8589934594 ), 0u );
}

TEST_F( Rates, WaitForTheNextPeriodWhileTheUserIsLoggedOff )
{
	LogOn( "cs" );
	const uint64 cubChunk = FetchSlowly( 5 );
	m_ui->LogOff();
	Advance( 301 );
	m_ui->LogOn( "alice" );
	Advance( 31 );
	Settle();
	EXPECT_EQ( Service( "count ClientDownloadRateStatistics" ), "0" );

	Advance( 270 );
	WaitForMessages( "ClientDownloadRateStatistics" );
	EXPECT_EQ( Service( "field ClientDownloadRateStatistics 0 2[0].4" ), std::to_string( cubChunk ) );
}

// Requests and their delivery, and how chunks are spread over connections.

#include "core0/validator.h"
#include "core1/interface.h"
#include "tests/clientdll/download/downloadworld.h"

class Requests : public CDownloadWorld
{};

TEST_F( Requests, TwoClientsOfOneItemEachGetTheirOwnFromOneDownload )
{
	LogOn( "cs" );
	Service( "http /depot/* hold=1" );
	CDownloadClient first, second;
	for ( CDownloadClient *pClient : { &first, &second } )
	{
		ASSERT_TRUE( pClient->BRequestManifest( k_unDepot, m_gid ) );
		ASSERT_TRUE( pClient->BRequestChunks( k_unDepot, m_vecChunks ) );
	}
	Service( "http-clear" );

	for ( CDownloadClient *pClient : { &first, &second } )
	{
		ExpectAllChunks( *pClient );
		ASSERT_EQ( pClient->CountManifests(), 1 );
		ASSERT_TRUE( pClient->m_vecManifests[0] );
		EXPECT_TRUE( pClient->m_vecManifests[0]->BIs( k_unDepot, m_gid ) );
		EXPECT_TRUE( pClient->m_vecManifests[0]->FindFileMapping( "data.bin" ) );
	}
	EXPECT_EQ( CountRequests( "/depot/*" ), k_cChunks + 1 );
}

TEST_F( Requests, AHandlerThatIsWithdrawnDuringADeliveryIsNotCalled )
{
	LogOn( "cs" );
	Service( "http /depot/* hold=1" );
	CDownloadClient first, second;
	first.m_fnOnChunk = [&] { Downloads().RemoveCallbackHandler( &second ); };
	for ( CDownloadClient *pClient : { &first, &second, &first } )
		ASSERT_TRUE( pClient->BRequestChunks( k_unDepot, m_vecChunks ) );
	Service( "http-clear" );

	first.WaitForChunks( 2 * k_cChunks );
	EXPECT_EQ( second.CountChunks(), 0 );
}

TEST_F( Requests, ADownloadThatIsPausedAndResumedKeepsItsOnlySource )
{
	LogOn( "cs" );
	Service( "http /depot/* hold=1" );
	CDownloadClient paused;
	ASSERT_TRUE( paused.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitForRequest( "/depot/*" );
	paused.Withdraw();
	WaitForFrame();

	// The reply to the withdrawn request arrives when its chunk is wanted again.
	CDownloadClient resumed;
	ASSERT_TRUE( resumed.BRequestChunks( k_unDepot, m_vecChunks ) );
	Service( "http-clear" );
	ExpectAllChunks( resumed );
	EXPECT_EQ( resumed.CountChunks(), k_cChunks );
	EXPECT_EQ( paused.CountChunks(), 0 );
	EXPECT_EQ( CountRequests( "/initsession/" ), 1 );
}

TEST_F( Requests, AWithdrawnManifestIsDroppedWhetherQueuedOrUnderWay )
{
	LogOn( "cs" );
	const GID_t gidQueued = Publish(), gidLater = Publish();
	Service( "http /depot/* hold=1" );
	CDownloadClient gone, later;
	ASSERT_TRUE( gone.BRequestManifest( k_unDepot, m_gid ) );
	ASSERT_TRUE( gone.BRequestManifest( k_unDepot, gidQueued ) );
	WaitForRequest( "/depot/*" );
	gone.Withdraw();
	Service( "http-clear" );

	ASSERT_TRUE( later.BRequestManifest( k_unDepot, gidLater ) );
	later.WaitForManifests();
	EXPECT_EQ( gone.CountManifests(), 0 );
	EXPECT_EQ( CountRequests( "/depot/*" ), 2 );
	EXPECT_FALSE( AskEngine( [] { return Downloads().BHasRequests(); } ) );
}

TEST_F( Requests, TheMemoryWalkClaimsNothingTwice )
{
	LogOn( "cs cdn" );
	Service( "http /depot/* hold=1" );
	CDownloadClient client;
	ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
	WaitForService( "http-count /depot/*", "2" );

	CValidator validator;
	static_cast< IValidate * >( CreateInterface( "IVALIDATE001", NULL ) )->Validate( validator );
	EXPECT_TRUE( validator.IsClaimed( Downloads().GetHTTPClient() ) );
}

// Any assertion about what is still pending fails the test; the sanitizers find what is leaked or used later.
class UserGoes : public CDownloadWorld, public testing::WithParamInterface< const char * >
{};

TEST_P( UserGoes, WhileARequestIsUnanswered )
{
	const std::string strHeld = GetParam();
	const bool bToken = strHeld == "token";
	LogOn( bToken ? "cdn" : "cs" );
	CClient other = CClient::Local();  // keeps the engine running
	Service( bToken ? "on ClientGetCDNAuthToken silence" : "http " + strHeld + " hold=1" );

	CDownloadClient client;
	CUtlVector< ChunkRequest_t > vecChunks;
	for ( const CSHA &sha : m_vecChunks )
		vecChunks.AddToTail( { sha, 1000 } );
	OnEngine( [&] {
		StartUserJob( [&] { std::ignore = Downloads().BRequestChunks( k_unDepot, vecChunks, &client ); } );
		if ( strHeld.find( "manifest" ) != std::string::npos )
			StartUserJob( [&] { std::ignore = Downloads().BRequestManifest( k_unDepot, m_gid, &client ); } );
	} );
	bToken ? WaitForMessages( "ClientGetCDNAuthToken" ) : WaitForRequest( strHeld );

	m_ui.reset();
	Service( "http-clear" );
	Advance( 61 );
	for ( const char *pchJob : { "CCSRequestProcessorJob", "CBaseClientJob" } )
		EXPECT_FALSE( AskEngine( [&] { return GTavokEngine().GetJobMgr().BJobExists( pchJob ); } ) );
}

INSTANTIATE_TEST_SUITE_P( At, UserGoes,
	testing::Values( "/serverlist/*", "/initsession/", "/authdepot/", "token", "/depot/*/manifest/*", "/depot/*/chunk/*" ) );

class Claims : public CDownloadWorld
{
protected:
	Claims() { m_ui.emplace( CClient::Local() ); }

	static CScriptedTransport *Connect( uint32 unSourceID )
	{
		return AskEngine( [&] { return CScriptedTransport::Connect( unSourceID ); } );
	}

	// Counted after the jobs have had a whole frame.
	static size_t CountInFlight( CScriptedTransport *pTransport )
	{
		WaitForFrame();
		return AskEngine( [&] { return pTransport->m_vecInFlight.size(); } );
	}

	// Gives a new connection its first measurement: one chunk, answered after exactly this time.
	static void SetFirstLatency( CScriptedTransport *pTransport, int cMicroSeconds )
	{
		CDownloadClient client;
		CUtlVector< ChunkRequest_t > vecChunk;
		vecChunk.AddToTail();
		OnEngine( [&] {
			StartUserJob( [&] { Assert( Downloads().BRequestChunks( 1, vecChunk, &client ) ); } );
			GTavokEngine().GetJobMgr().BFrameFuncRunUntilCompleted( UnlimitedBudget() );
			CSTime::UpdateServerTime( cMicroSeconds );
			pTransport->Answer();
			CSTime::UpdateServerTime( -cMicroSeconds );
		} );
		ASSERT_EQ( client.CountChunks(), 1 );
	}

	static CCycleTimer UnlimitedBudget()
	{
		CCycleTimer budget;
		budget.MarkStart();
		budget.SetBudgetMicroSeconds( UINT32_MAX );
		return budget;
	}

	CDownloadClient m_client;
};

// The expected values were computed apart from the library.
TEST_F( Claims, EveryClientComputesTheSameWeights )
{
	ChunkRequestKey_t key;
	memcpy( key.m_SHA.m_rgubDigest, "\x78\x56\x34\xf2", 4 );
	EXPECT_EQ( Connect( 1 )->GetChunkWeight( key ), 1615018687 / 2147483648.0 );
	EXPECT_EQ( Connect( 0x80000007 )->GetChunkWeight( key ), 893566869 / 2147483648.0 );
}

TEST_F( Claims, TheLatencyLimitsTheRequestsInFlight )
{
	// The first sample counts with 18.9 %. For 0 there is no average yet.
	const std::pair< int, size_t > rgCases[] = { { 0, 1 }, { 1, 1024 }, { 10'000, 1024 }, { 500'000, 21 }, { 20'000'000, 1 } };
	for ( auto [cMicroSeconds, cExpected] : rgCases )
	{
		m_ui.reset();
		m_ui.emplace( CClient::Local() );
		CScriptedTransport *pTransport = Connect( 1 );
		SetFirstLatency( pTransport, cMicroSeconds );
		ASSERT_TRUE( m_client.BRequestChunks( k_unDepot, MakeDigests( 3000 ) ) );
		EXPECT_EQ( CountInFlight( pTransport ), cExpected ) << cMicroSeconds;
	}
}

TEST_F( Claims, NothingStartsWhileTheClientIsFullOr64MiBAreUnderWay )
{
	CScriptedTransport *pTransport = Connect( 1 );
	SetFirstLatency( pTransport, 1 );
	m_client.m_cubFree = 0;
	ASSERT_TRUE( m_client.BRequestChunks( k_unDepot, MakeDigests( 70 ), 1024 * 1024 ) );
	EXPECT_EQ( CountInFlight( pTransport ), 0u );

	// Both events start the next downloads in the next pass, without a frame.
	auto CountAfter = [&]( auto fnEvent ) {
		return AskEngine( [&] {
			fnEvent();
			GTavokEngine().GetJobMgr().BFrameFuncRunUntilCompleted( UnlimitedBudget() );
			const size_t cInFlight = pTransport->m_vecInFlight.size();
			GTavokEngine().GetJobMgr().BFrameFuncRunUntilCompleted( UnlimitedBudget() );
			return cInFlight;
		} );
	};
	auto MakeRoom = [&] {
		m_client.m_cubFree = 1;
		Downloads().OnChunkBufferFreed();
	};
	EXPECT_EQ( CountAfter( MakeRoom ), 64u );
	EXPECT_EQ( CountAfter( [&] { pTransport->Answer(); } ), 6u );
}

TEST_F( Claims, OneDigestInTwoDepotsIsTwoDownloads )
{
	CScriptedTransport *pTransport = Connect( 1 );
	SetFirstLatency( pTransport, 1 );
	m_client.m_cubFree = 0;
	for ( DepotId_t unDepotID : { 11, 12 } )
		ASSERT_TRUE( m_client.BRequestChunks( unDepotID, MakeDigests( 5 ) ) );
	OnEngine( [&] { m_client.m_cubFree = 1; } );

	ASSERT_EQ( CountInFlight( pTransport ), 10u );
	OnEngine( [&] { pTransport->Answer(); } );
	EXPECT_EQ( m_client.CountChunks(), 10 );
}

TEST_F( Claims, ASourceTakesItsOwnChunksFirstAndThenThoseOfAStalledOne )
{
	CScriptedTransport *pFast = Connect( 1 );
	SetFirstLatency( pFast, 1 );
	CScriptedTransport *pStalled = Connect( 2 );
	ASSERT_TRUE( m_client.BRequestChunks( k_unDepot, MakeDigests( 200 ) ) );
	WaitUntil( [&] { return CountInFlight( pFast ) == 199; } );
	EXPECT_EQ( CountInFlight( pStalled ), 1u );

	OnEngine( [&] {
		auto BPrefersFast = [&]( const ChunkRequestKey_t &key ) {
			return pFast->GetChunkWeight( key ) > pStalled->GetChunkWeight( key );
		};
		EXPECT_TRUE( std::ranges::is_partitioned( pFast->m_vecInFlight, BPrefersFast ) );
		EXPECT_NEAR( std::ranges::count_if( pFast->m_vecInFlight, BPrefersFast ), 100, 30 );
		pFast->Answer();
	} );

	// The stalled connection times out, and its chunk goes to the other one.
	Advance( 290 );
	EXPECT_EQ( CountSources(), 2 );
	Advance( 11 );
	ASSERT_EQ( CountInFlight( pFast ), 1u );
	EXPECT_EQ( CountSources(), 1 );
}

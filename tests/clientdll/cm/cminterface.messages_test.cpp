// Messages in both directions, and the requests that jobs make through the session.

#include "tests/clientdll/cm/sessionfixture.h"

#include "clientdll/cm/cmmessages.h"
#include "common/jobs/jobfuncs.h"
#include "common/jobs/jobmgr.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/settings/deployment.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/support/bytes.h"

#include <future>

using Incoming = CSessionFixture;

TEST_F( Incoming, OnlyMessagesOfTheLoggedOnSessionAreHandled )
{
	Service( "once ClientLogon send ClientCheckPasswordResponse struct u32:1; send ClientLoggedOff 1=6; usual" );
	m_ui.LogOn( "alice" );
	Service( "send ClientCheckPasswordResponse struct u32:2 session=99999" );
	Service( "send ClientLoggedOff 1=6 session=99999" );
	Service( "send ClientCheckPasswordResponse struct u32:3 session=0" );
	Service( "send ClientCheckPasswordResponse struct u32:4 target=12345" );  // the reply to a job that is gone
	Service( "send ClientLogOnResponse 1=5" );                                // nobody waits for it
	Service( "batch gzip { 848 struct u32:5 } { 4711 1=1 } { 848 struct u32:6 }" );
	Settle();

	std::vector< int > vecResults;
	for ( const CheckPasswordResponse_t &response : m_ui.TakeAll< CheckPasswordResponse_t >() )
		vecResults.push_back( response.m_eResult );
	EXPECT_THAT( vecResults, ElementsAre( 3, 5, 6 ) );
	EXPECT_TRUE( m_ui.User().BLoggedOn() );
}

TEST_F( Incoming, SomeMessagesBecomeCallbacksAndDamagedOnesDoNot )
{
	const struct
	{
		std::string m_strMessage;
		int m_iCallback;
		const char *m_pchPayload;
		bool m_bReachesGames;
	} rgCases[] = {
		{ "773 struct u32:440 u32:0x0A000001 u16:27015 u16:1 u32:7", 113, "b80100000100000a8769010007000000", true },
		{ "774 1=1", 115, "01", true },
		{ "848 struct u32:5", 922, "05000000", false },
		{ "849 struct u32:15", 923, "0f000000", false },
		{ "5403 struct u32:14", 935, "0e000000", false },
	};

	m_ui.LogOn( "alice" );
	CClient game = m_ui.NewPipe( 480 );
	CSpewCapture spew;
	for ( const auto &testCase : rgCases )
	{
		SCOPED_TRACE( testCase.m_strMessage );
		Service( "send " + testCase.m_strMessage + " cut=1" );
		Service( "send " + testCase.m_strMessage );
		Settle();
		EXPECT_THAT( m_ui.TakeAllBytes( testCase.m_iCallback ), ElementsAre( CStandIn::BytesOf( testCase.m_pchPayload ) ) );
		EXPECT_EQ( game.TakeAllBytes( testCase.m_iCallback ).size(), testCase.m_bReachesGames ? 1u : 0u );
	}
}

TEST_F( Incoming, PingAndCertificateRequestAreAnswered )
{
	Advance( 5000 );
	m_ui.LogOn( "alice" );
	Advance( 2000 );

	const std::string strPing = RandomBytes( 28, 1 );
	Service( "send ClientZTTCert struct" );
	Service( "send ClientPing struct hex:" + CStandIn::Data( strPing ) );
	WaitForMessages( "ClientPingResponse" );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientZTTCert 0" ), std::string( 16, '\0' ) );
	EXPECT_THAT(
		GetService().AskBytes( "bytes ClientPingResponse 0" ), AllOf( testing::StartsWith( strPing ), testing::SizeIs( 40 ) ) );
	EXPECT_THAT( std::stoi( Service( "field ClientPingResponse 0 u32@32" ) ), AllOf( Ge( 7000 ), Le( 7600 ) ) );
	EXPECT_THAT( std::stoi( Service( "field ClientPingResponse 0 i32@36" ) ), AllOf( Ge( 2000 ), Le( 2600 ) ) );
	EXPECT_EQ( Service( "field ClientPingResponse 0 account" ), m_strAliceID );
	EXPECT_EQ( Service( "field ClientPingResponse 0 session" ), Service( "session id" ) );
}

TEST_F( Incoming, TheOldAccountCreationResponseEndsTheConnection )
{
	CSpewCapture spew;
	Service( "once ClientLogon send ClientCreateAcctResponse struct u32:1" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultFail );
	EXPECT_THAT( spew.Take(), HasSubstr( "CreateAccount not implemented" ) );
}

TEST_F( Incoming, AGameServerStaysSecureThroughThirteenReconnectAttempts )
{
	m_ui.LogOn( "alice" );
	Service( "send GSStatusReply 1=1" );
	m_ui.WaitFor< GSPolicyResponse_t >();
	Service( "on ClientLogon reply ClientLogOnResponse 1=2" );
	Service( "drop" );
	WaitForDisconnect( m_ui );

	for ( int cAttempts = 1; cAttempts < 14; cAttempts++ )
	{
		EXPECT_TRUE( Session( &CCMInterface::BSecure ) ) << cAttempts;
		m_ui.BeginLogOn( "alice" );  // unlike ReconnectNow, this does not reset the count
		WaitForConnectFailure( m_ui );
	}
	EXPECT_FALSE( Session( &CCMInterface::BSecure ) );
}

using Outgoing = CSessionFixture;

TEST_F( Outgoing, AMessageOfAnotherSessionOrAccountIsRefused )
{
	CClientMsg< MsgClientZTTCert_t > msgStruct;
	CProtoBufMsg< CMsgClientHeartBeat > msgProtoBuf( k_EMsgClientNOP );
	auto CountSent = [&] {
		return Session( [&]( CCMInterface &session ) {
			return session.BSendClientMsgIfLoggedOn( msgStruct ) + session.BSendProtoBufMsgIfLoggedOn( msgProtoBuf );
		} );
	};

	Service( "once ClientLogon hold; usual" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon" );
	EXPECT_EQ( CountSent(), 0 );
	Service( "release ClientLogon" );
	m_ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( CountSent(), 2 );
	EXPECT_EQ( CountSent(), 2 );

	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	CSpewCapture spew;
	EXPECT_EQ( CountSent(), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "mismatched session id" ) );

	const CTavokID tavokIDOther( 8, k_EUniverseBeta, k_EAccountTypeIndividual );
	msgStruct.Hdr().m_nSessionId = 0;
	msgStruct.Hdr().m_tavokId = tavokIDOther;
	msgProtoBuf.SetSessionID( 0 );
	msgProtoBuf.SetTavokID( tavokIDOther );
	EXPECT_EQ( CountSent(), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "mismatched tavokid" ) );

	Settle();
	EXPECT_EQ( Count( k_EMsgClientZTTCert ), 2 );
	EXPECT_EQ( Count( k_EMsgClientNOP ), 2 );
}

TEST_F( Outgoing, AStatusIsSentWhenItChangesAndAfterEachLogon )
{
	auto ChangeStatus = [&]( uint8 eState, const char *pchName, bool bForce = false ) {
		return Session( [&]( CCMInterface &session ) { return session.ChangeStatus( eState, pchName, bForce, 77 ); } );
	};

	EXPECT_EQ( ChangeStatus( 1, "Alice" ), k_EResultNotLoggedOn );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( ChangeStatus( 1, "Alice" ), k_EResultOK );
	EXPECT_EQ( ChangeStatus( 1, "Alice" ), k_EResultDuplicateRequest );
	EXPECT_EQ( ChangeStatus( 1, "Alice", true ), k_EResultOK );
	EXPECT_EQ( ChangeStatus( 1, "alice" ), k_EResultOK );
	m_ui.LogOff();

	Service( "account alice flags=1" );
	m_ui.LogOn( "alice" );
	m_ui.User().RaiseConnectionPriority( k_EConnectionPriorityMedium );
	EXPECT_EQ( ChangeStatus( 1, "alice" ), k_EResultOK );
	Settle();
	EXPECT_EQ( Count( 716 ), 4 );
	EXPECT_EQ( Service( "field ClientChangeStatus 0 source" ), "77" );
	EXPECT_EQ( Service( "bytes ClientChangeStatus 0" ), "08011205416c69636518012000" );  // a generated name, normal priority
	EXPECT_EQ( Service( "bytes ClientChangeStatus 3" ), "08011205616c69636518002001" );
}

struct ClientStats : CSessionFixture
{
	ClientStats() { m_ui.LogOn( "alice" ); }

	void Request( const std::string &strStats )
	{
		Service( "send ClientRequestedClientStats " + strStats );
		Settle();
	}

	// The records of the next upload, as "kind:value" with "/id" for each id that is present.
	std::vector< std::string > NextUpload()
	{
		Advance( 15 );
		WaitForMessages( "ClientStat2" );
		std::vector< std::string > vecRecords( std::stoi( Service( "field ClientStat2 0 1#" ) ) );
		for ( size_t i = 0; i < vecRecords.size(); i++ )
		{
			const std::string strField = "field ClientStat2 0 1[" + std::to_string( i ) + "].";
			vecRecords[i] = Service( strField + "1" ) + ':' + Service( strField + "2:signed" );
			for ( const char *pchID : { "4", "5", "6" } )
			{
				if ( const std::string strID = Service( strField + pchID ); strID != "absent" )
					vecRecords[i] += '/' + strID;
			}
		}
		Service( "forget" );
		return vecRecords;
	}
};

TEST_F( ClientStats, ValuesAreCombinedAsTheServiceAsks )
{
	Request( "1={ 1=0 2=0 } 1={ 1=1 2=1 } 1={ 1=2 2=3 } 1={ 1=0x10004 2=2 } 1={ 1=7 2=1 }" );
	Session( []( CCMInterface &session ) {
		for ( int64 llValue : { 10, 5 } )
		{
			for ( int iStat = 0; iStat < k_EClientStatMax; iStat++ )
				session.GetClientStats().AddClientStat2( EClientStat( iStat ), llValue, 480, k_uCellIDInvalid, 0 );
		}
		session.GetClientStats().AddClientStat2( EClientStat( 1 ), -1, 481, 0, 482 );
	} );
	EXPECT_THAT( NextUpload(), ElementsAre( "0:5/480", "1:15/480", "2:10/480", "4:15/480", "2:5/480", "1:-1/0/482/481" ) );

	CSpewCapture spew;
	for ( int nKind : { -1, 5 } )
	{
		m_ui.User().SetClientStat( EClientStat( nKind ), 1, 0, 0, 0 );
		EXPECT_THAT( spew.Take(), HasSubstr( "eClientStat >= 0 && eClientStat < k_EClientStatMax" ) );
	}
}

TEST_F( ClientStats, TotalsWaitForTheNextLogonUnlessNoLongerWanted )
{
	auto Add = [&]( int iStat, int32 nDelta ) {
		Session( [&]( CCMInterface &session ) { session.GetClientStats().AddClientStat( EClientStat( iStat ), nDelta ); } );
	};

	Add( 0, 10 );
	Request( "1={ 1=0 2=1 } 1={ 1=1 2=1 }" );
	m_ui.LogOff();
	for ( int32 nDelta : { 1, 0, 1, -1 } )
		Add( 0, nDelta );
	Add( 1, 1 );
	Advance( 15 );

	Service( "once ClientLogon usual; send ClientRequestedClientStats 1={ 1=0 2=1 }" );
	m_ui.LogOn( "alice" );
	Settle();
	EXPECT_THAT( NextUpload(), ElementsAre( "0:11", "0:12", "0:11" ) );
}

struct Requests : CSessionFixture
{
	// Starts a job that calls the function with the session. The future has the function's result.
	template < class TFunction >
	auto StartJob( TFunction fn )
	{
		auto pPromise = std::make_shared< std::promise< std::invoke_result_t< TFunction, CCMInterface & > > >();
		auto future = pPromise->get_future();
		Session( [&]( CCMInterface &session ) {
			auto fnJob = [this, fn, pPromise, &session] {
				m_jobID = GJobCur().GetJobID();
				pPromise->set_value( fn( session ) );
			};
			StartFunctorJob( GTavokEngine().GetJobMgr(), CreateFunctor( fnJob ), "request" );
		} );
		return future;
	}

	static bool BIsReady( const auto &future )
	{
		return future.wait_for( std::chrono::seconds( 0 ) ) == std::future_status::ready;
	}

	static auto Finish( auto future )
	{
		WaitUntil( [&] { return BIsReady( future ); }, "the end of the job" );
		return future.get();
	}

	// The result, and the key in hexadecimal.
	using DepotKey_t = std::pair< EResult, std::string >;

	std::future< DepotKey_t > RequestDepotKey( DepotId_t nDepotID )
	{
		auto pKey = std::make_shared< CUtlBuffer >();
		pKey->PutString( "stale" );
		return StartJob( [=]( CCMInterface &session ) {
			const EResult eResult = session.BYieldingGetDecryptionKeyForDepot( 10, nDepotID, pKey.get() );
			return DepotKey_t( eResult, Hex( std::string( static_cast< const char * >( pKey->Base() ), pKey->TellPut() ) ) );
		} );
	}

	// Returns "failed" unless the logon succeeds.
	std::string WebLogOn( int cchToken = 512 )
	{
		return Finish( StartJob( [=]( CCMInterface &session ) {
			char rgchToken[512] = "failed";
			const bool bSucceeded = session.BYieldingWebAPIAuthenticateUser( rgchToken, cchToken );
			EXPECT_EQ( bSucceeded, strcmp( rgchToken, "failed" ) != 0 );
			return std::string( rgchToken );
		} ) );
	}

	JobID_t m_jobID = k_GIDNil;  // of the latest job
};

TEST_F( Requests, EachDepotKeyReachesTheJobThatAskedForIt )
{
	Service( "package 10 apps={ 10 } depots={ 11 12 }" );
	Service( "licence alice 10" );
	m_ui.LogOn( "alice" );

	Service( "once ClientGetDepotDecryptionKey hold; usual" );
	auto first = RequestDepotKey( 11 );
	EXPECT_EQ( Finish( RequestDepotKey( 12 ) ), DepotKey_t( k_EResultOK, Service( "depot-key 12" ) ) );
	Service( "release ClientGetDepotDecryptionKey" );
	EXPECT_EQ( Finish( std::move( first ) ), DepotKey_t( k_EResultOK, Service( "depot-key 11" ) ) );
	EXPECT_EQ( Service( "field ClientGetDepotDecryptionKey 0 2" ), "10" );

	Service( "once ClientGetDepotDecryptionKey reply ClientGetDepotDecryptionKeyResponse 1=15" );
	EXPECT_EQ( Finish( RequestDepotKey( 11 ) ), DepotKey_t( k_EResultAccessDenied, "" ) );

	// A request hurries a reconnect, and waits for it.
	Service( "drop" );
	WaitForDisconnect( m_ui );
	EXPECT_EQ( Finish( RequestDepotKey( 11 ) ).first, k_EResultOK );
	EXPECT_EQ( Session( &CCMInterface::GetConnectionQoSLevel ), eNetQOSLevelLow );
}

TEST_F( Requests, ARepeatedReplyDoesNotBecomeTheKeyOfTheNextDepot )
{
	Service( "package 10 apps={ 10 } depots={ 11 12 }" );
	Service( "licence alice 10" );
	m_ui.LogOn( "alice" );

	Service( "once ClientGetDepotDecryptionKey usual; usual" );
	auto pKey = std::make_shared< CUtlBuffer >();
	const EResult eResult = Finish( StartJob( [=]( CCMInterface &session ) {
		EXPECT_EQ( session.BYieldingGetDecryptionKeyForDepot( 10, 11, pKey.get() ), k_EResultOK );
		return session.BYieldingGetDecryptionKeyForDepot( 10, 12, pKey.get() );
	} ) );
	EXPECT_EQ( eResult, k_EResultOK );
	EXPECT_EQ( Hex( std::string( static_cast< const char * >( pKey->Base() ), pKey->TellPut() ) ), Service( "depot-key 12" ) );
}

TEST_F( Requests, ADepotKeyRequestGivesUpWithoutAConnectionOrAReply )
{
	CSpewCapture spew;
	auto offline = RequestDepotKey( 11 );
	Advance( 15 );
	EXPECT_EQ( Finish( std::move( offline ) ).first, k_EResultNoConnection );
	EXPECT_THAT( spew.Take(), HasSubstr( "Couldn't connect to CM for BYieldingGetDecryptionKeyForDepot( 11 )" ) );

	// A job that is deleted while it waits gives its priority back.
	RequestDepotKey( 11 );
	EXPECT_EQ( Session( &CCMInterface::GetConnectionQoSLevel ), eNetQOSLevelHigh );
	OnEngine( [&] { CJob::DeleteJob( GTavokEngine().GetJobMgr().FindJob( m_jobID ) ); } );
	EXPECT_EQ( Session( &CCMInterface::GetConnectionQoSLevel ), eNetQOSLevelLow );

	Service( "on ClientGetDepotDecryptionKey silence" );
	m_ui.LogOn( "alice" );
	auto unanswered = RequestDepotKey( 11 );
	AdvanceUntil( [&] { return BIsReady( unanswered ); }, 60, 10 );
	EXPECT_EQ( unanswered.get().first, k_EResultTimeout );
}

TEST_F( Requests, TheUploadServersAddressIsAwaited )
{
	Service( "set upload=unlisted" );
	m_ui.LogOn( "alice" );
	auto address = StartJob( []( CCMInterface &session ) { return session.BYieldingGetMDSServerAddress(); } );
	Service( "send ClientServerList 1={ 1=35 2=9 3=10 }" );
	EXPECT_EQ( Finish( std::move( address ) ), netadr_t( 9, 10 ) );
}

TEST_F( Requests, TheWebLogonTradesTheNonceOrElseTheLoginKeyForAToken )
{
	m_ui.LogOn( "alice" );
	const std::string strToken = WebLogOn();
	EXPECT_EQ( strToken, Service( "web-token alice" ) );
	EXPECT_EQ( Service( "http-field /ITavokUserAuth/* 0 form.tavokid" ), m_strAliceID );
	EXPECT_EQ( Service( "http-field /ITavokUserAuth/* 0 scheme" ), "https" );
	EXPECT_EQ( WebLogOn(), "failed" );  // a nonce is good once

	Service( "account alice login-key=a-login-key" );
	Session( []( CCMInterface &session ) {
		session.SetLoginKey( "a-login-key" );
		session.SetWebAPIAuthenticateUserNonce( "" );
	} );
	const std::string strCutToken = WebLogOn( 5 );
	EXPECT_EQ( strCutToken, Service( "web-token alice" ).substr( 0, 4 ) );

	CSpewCapture spew;
	for ( const char *pchReply : { R"(body="")", R"(body="authenticateuser { other 1 }")", R"(body="{{{")",
			  R"(status=500 body="authenticateuser { token abc }")", "close=0" } )
	{
		Service( std::string( "http /ITavokUserAuth/* " ) + pchReply );
		EXPECT_EQ( WebLogOn(), "failed" ) << pchReply;
	}
}

TEST_F( Requests, TheWebLogonSendsNothingWithoutThePublicKey )
{
	CSpewCapture spew;
	OnEngine( [] {
		g_PublicKeyUniverseBeta.SetLocked( false );
		g_PublicKeyUniverseBeta.SetValue( "" );
	} );
	EXPECT_EQ( WebLogOn(), "failed" );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::RSAEncrypt(" ) );
	EXPECT_EQ( Service( "http-count *" ), "0" );
}

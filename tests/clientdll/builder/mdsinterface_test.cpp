// The upload under a bad line, a refusing service and hostile bytes, and callers that go away.

#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "tests/clientdll/builder/builderworld.h"
#include "tests/clientdll/download/downloadclient.h"
#include "tests/support/silentport.h"

class DepotUpload : public CBuilderTest
{
protected:
	static constexpr int k_cChunks = 40;

	// Each chunk is over the limit, and so has a packet of its own.
	DepotUpload()
	{
		WriteWholeFile( "content/file", RandomBytes( k_cChunks * k_cubChunk ) );
		SetSetting( "@cDepotUploadPacketSizeKB", "1" );
	}

	int Count( int nMsg ) { return std::stoi( Service( "count " + std::to_string( nMsg ) ) ); }
};

TEST_F( DepotUpload, AfterACutLineSendsOnlyWhatIsMissing )
{
	Service( "after 5 5807 drop" );
	const Built_t built = m_studio.Build();
	EXPECT_TRUE( built.BCompleted() ) << built.m_strLog;
	EXPECT_EQ( Counter( "upload-connections" ), 2 );
	EXPECT_EQ( Counter( "uploaded-chunks" ), k_cChunks );
}

TEST_F( DepotUpload, ANewManifestStaysNewWhenTheLineBreaksBehindItsLastChunk )
{
	SetSetting( "@cDepotUploadWindowSize", "100" );
	Service( "mute ClientMDSUploadDepotChunksResponse" );
	Service( "after 39 5807 usual; drop" );
	const HDepotBuild hBuild = m_studio.Start();
	WaitForMessages( "ClientMDSUploadDepotChunks", k_cChunks );
	Service( "unmute ClientMDSUploadDepotChunksResponse" );
	AdvanceUntil( [&] { return m_studio.BHasEnded( hBuild ); }, 60, 5 );
	const Built_t built = m_studio.Finish( hBuild );
	EXPECT_TRUE( built.BCompleted() && !built.m_bReused ) << built.m_strLog;
	EXPECT_EQ( Counter( "uploaded-chunks" ), k_cChunks );

	// A version without new chunks is stored at once, and here the reply is lost.
	std::filesystem::rename( "content/file", "content/renamed" );
	Service( "forget" );
	Service( "mute ClientMDSUploadManifestResponse" );
	Service( "once ClientMDSTransmitManifestDataChunk usual; drop" );
	const HDepotBuild hRename = m_studio.Start();
	WaitForMessages( "ClientMDSTransmitManifestDataChunk" );
	Service( "unmute ClientMDSUploadManifestResponse" );
	AdvanceUntil( [&] { return m_studio.BHasEnded( hRename ); }, 60, 5 );
	const Built_t renamed = m_studio.Finish( hRename );
	EXPECT_TRUE( renamed.BCompleted() && !renamed.m_bReused ) << renamed.m_strLog;
}

TEST_F( DepotUpload, OutlastsAServiceThatIsDownForMinutes )
{
	auto StartAndGoDown = [this] {
		Service( "forget" );
		Service( "once ClientMDSUploadDepotChunks hold; drop" );
		const HDepotBuild hBuild = m_studio.Start();
		WaitForMessages( "ClientMDSUploadDepotChunks" );
		Service( "set upload=refuse" );
		Service( "release ClientMDSUploadDepotChunks" );
		return hBuild;
	};

	// When it is back, the line breaks once more at the manifest, and again when all chunks are there.
	const HDepotBuild hBuild = StartAndGoDown();
	for ( int nMinute = 0; nMinute < 20; nMinute++ )
		Advance( 60 );
	EXPECT_FALSE( m_studio.BHasEnded( hBuild ) );
	Service( "once ClientMDSUploadManifestRequest drop" );
	Service( "once ClientMDSGetDepotManifest drop" );
	Service( "set upload=open" );
	AdvanceUntil( [&] { return m_studio.BHasEnded( hBuild ); }, 100 );  // the half-hour without progress must not end here
	const Built_t built = m_studio.Finish( hBuild );
	EXPECT_TRUE( built.BCompleted() ) << built.m_strLog;
	EXPECT_EQ( Counter( "uploaded-chunks" ), k_cChunks );

	WriteWholeFile( "content/file", RandomBytes( k_cChunks * k_cubChunk, 2 ) );
	const HDepotBuild hTooLong = StartAndGoDown();
	EXPECT_GE( AdvanceUntil( [&] { return m_studio.BHasEnded( hTooLong ); }, 2400, 60 ), 1500 );
	EXPECT_FALSE( m_studio.Finish( hTooLong ).BCompleted() );
	Service( "set upload=open" );
	EXPECT_TRUE( m_studio.Build().BCompleted() );
	EXPECT_EQ( Counter( "uploaded-chunks" ), 2 * k_cChunks );
}

TEST_F( DepotUpload, ARefusedPacketEndsTheBuild )
{
	// With more packets under way, a hang-up could reset the connection before the client has read the refusal.
	SetSetting( "@cDepotUploadWindowSize", "1" );

	// In the middle; with a hang-up after it; and as the last packet, when only the lead-out is left.
	for ( const char *pchScript : { "after 1 5807 reply ClientMDSUploadDepotChunksResponse 1=25",
			  "once ClientMDSUploadDepotChunks reply ClientMDSUploadDepotChunksResponse 1=25; drop",
			  "after 39 5807 reply ClientMDSUploadDepotChunksResponse 1=25" } )
	{
		const int64 cConnections = Counter( "upload-connections" );
		Service( pchScript );
		const Built_t built = CStudio( m_ui, 20 + cConnections ).Build();
		EXPECT_THAT( built.m_strLog, HasSubstr( "ERROR! Failed to upload new manifest and chunks." ) ) << pchScript;
		EXPECT_FALSE( built.BCompleted() );
		WaitForService( "get upload-open", "0" );
		EXPECT_EQ( Counter( "upload-connections" ), cConnections + 1 ) << pchScript;
	}
}

TEST_F( DepotUpload, ARefusedLogonAfterACutLineEndsTheBuild )
{
	Service( "after 5 5807 drop" );
	Service( "after 1 5801 reply ClientMDSLoginResponse 1=5" );
	EXPECT_FALSE( m_studio.Build().BCompleted() );
	EXPECT_EQ( Counter( "upload-connections" ), 2 );
}

TEST_F( DepotUpload, KeepsToItsWindowAndRetriesAfterAStall )
{
	Service( "on ClientMDSUploadDepotChunks silence" );
	const HDepotBuild hBuild = m_studio.Start();
	WaitForMessages( "ClientMDSUploadDepotChunks", 16 );
	for ( int i = 0; i < 5; i++ )
		Advance( 50 );
	EXPECT_EQ( Count( 5807 ), 16 );
	EXPECT_EQ( m_studio.StatusOf( hBuild ), k_EDepotBuildStatusUploading );

	Service( "on ClientMDSUploadDepotChunks" );
	AdvanceUntil( [&] { return Counter( "upload-connections" ) == 2; }, 1000, 5 );
	EXPECT_TRUE( m_studio.Finish( hBuild ).BCompleted() );
	EXPECT_EQ( Count( 5807 ), 16 + k_cChunks );
}

TEST_F( DepotUpload, PacketsEndWithTheirBatchAndFitIntoAMessage )
{
	SetSetting( "@cDepotUploadPacketSizeKB", "999999999" );
	Service( "set upload-chunk-size=64" );
	WriteWholeFile( "content/file", RandomBytes( 513 * 64 ) );
	EXPECT_TRUE( m_studio.Build().BCompleted() );
	EXPECT_EQ( Service( "field ClientMDSUploadDepotChunks 0 2#" ), "512" );
	EXPECT_EQ( Service( "field ClientMDSUploadDepotChunks 1 2#" ), "1" );

	Service( "set upload-chunk-size=1048576" );
	WriteWholeFile( "content/file", RandomBytes( 7 << 20, 2 ) );
	EXPECT_TRUE( m_studio.Build( k_EDepotBuildFlagNoBaseline ).BCompleted() );
	EXPECT_EQ( Service( "field ClientMDSUploadDepotChunks 2 2#" ), "5" );
	EXPECT_EQ( Count( 5807 ), 4 );
}

TEST_F( DepotUpload, TheRateTestAtItsBorders )
{
	struct Case_t
	{
		uint32 m_cubTotal, m_cubPerMessage;
		bool m_bCompletes;
		int m_cMessages;
	};
	const Case_t k_rgCases[] = { { 0, 0, true, 0 }, { 10240 * 12, 10240, true, 12 }, { 10240 * 12 + 1, 10240, true, 13 },
		{ 100 << 20, 4 << 20, true, 25 }, { 1, 0, false, 0 }, { 1, 6291457, false, 0 } };
	for ( const Case_t &test : k_rgCases )
	{
		Service( "forget" );
		EXPECT_EQ( m_studio.BCompletes( m_studio->StartUploadTest( test.m_cubTotal, test.m_cubPerMessage ) ), test.m_bCompletes );
		EXPECT_EQ( Count( 5823 ), test.m_cMessages ) << test.m_cubTotal;
	}

	// The only reply comes after the last packet was sent.
	Service( "on ClientMDSUploadRateTest reply ClientMDSUploadRateTestResponse 1=15" );
	EXPECT_FALSE( m_studio.BCompletes( m_studio->StartUploadTest( 10, 10 ) ) );
}

// A slow line takes data for a moment, and is full again when the job looks.
TEST_F( DepotUpload, AWaitEndsThoughItsConditionHoldsOnlyForAMoment )
{
	EXPECT_TRUE( BRunUserJob( [] {
		int cCalls = 0;
		return BYieldingWaitUntil( [&] { return ++cCalls == 3; }, 10'000'000 );
	} ) );
}

TEST_F( DepotUpload, HostileRepliesFailTheBuild )
{
	ASSERT_TRUE( m_studio.Build().BCompleted() );
	const std::string strManifests = Service( "manifests 11" );
	WriteWholeFile( "content/new", RandomBytes( 3 * k_cubChunk, 2 ) );

	const char *const k_pchUploadFailed = "ERROR! Failed to upload new manifest and chunks.";
	const std::tuple< const char *, const char *, const char * > k_rgCases[] = {
		{ "amend ClientMDSLoginResponse 1=5", "amend ClientMDSLoginResponse", "initialize depot build 11 (No Connection)" },
		{ "amend ClientMDSInitDepotBuildResponse 2=0", "amend ClientMDSInitDepotBuildResponse",
			"initialize depot build 11 (Failure)" },
		{ "amend ClientMDSInitDepotBuildResponse 2=0xFFFFFFFF", "amend ClientMDSInitDepotBuildResponse",
			"initialize depot build 11 (Failure)" },
		{ "amend ClientMDSInitDepotBuildResponse 4=hex:00*48", "amend ClientMDSInitDepotBuildResponse",
			"initialize depot build 11 (Encryption Failure)" },
		{ "amend ClientMDSInitDepotBuildResponse 4=absent", "amend ClientMDSInitDepotBuildResponse",
			"initialize depot build 11 (Encryption Failure)" },
		{ "on ClientMDSInitDepotBuildRequest reply ClientMDSRegisterAppBuildResponse 1=1", "on ClientMDSInitDepotBuildRequest",
			"initialize depot build 11 (Timeout)" },
		{ "amend ClientMDSGetDepotManifestResponse 3=0", "amend ClientMDSGetDepotManifestResponse",
			"baseline manifest for depot 11 (Failure)" },
		{ "amend ClientMDSGetDepotManifestResponse 3=0xFFFFFFFF", "amend ClientMDSGetDepotManifestResponse",
			"baseline manifest for depot 11 (Failure)" },
		{ "amend ClientMDSGetDepotManifestChunk 1=0xFFFFFFF0", "amend ClientMDSGetDepotManifestChunk",
			"baseline manifest for depot 11 (Failure)" },
		{ "on ClientMDSGetDepotManifest reply ClientMDSGetDepotManifestResponse 1=1 3=10; reply ClientMDSGetDepotManifestChunk "
		  "1=0 3=hex:00*8; reply ClientMDSGetDepotManifestChunk 1=0 3=hex:00*8",
			"on ClientMDSGetDepotManifest", "baseline manifest for depot 11 (Failure)" },
		{ "set upload-signature=wrong", "set upload-signature=good", "baseline manifest for depot 11 (Encryption Failure)" },
		{ "set upload-signature=none", "set upload-signature=good", "baseline manifest for depot 11 (Encryption Failure)" },
		{ "amend ClientMDSUploadManifestResponse 5=4 6=hex:ffff", "amend ClientMDSUploadManifestResponse", k_pchUploadFailed },
		{ "amend ClientMDSUploadManifestResponse 6=hex:01", "amend ClientMDSUploadManifestResponse", k_pchUploadFailed },
		{ "amend ClientMDSUploadManifestResponse 3=0xFFFFFFFF", "amend ClientMDSUploadManifestResponse", k_pchUploadFailed },
		{ "amend ClientMDSUploadManifestResponse 3=0", "amend ClientMDSUploadManifestResponse", k_pchUploadFailed },
	};
	CSpewCapture spew;
	for ( const auto &[pchFault, pchRepair, pchLine] : k_rgCases )
	{
		Service( pchFault );
		const Built_t built = m_studio.Build();
		EXPECT_FALSE( built.BCompleted() ) << pchFault;
		EXPECT_THAT( built.m_strLog, HasSubstr( pchLine ) ) << pchFault;
		Service( pchRepair );
	}
	EXPECT_EQ( Service( "manifests 11" ), strManifests );

	// Pieces in the wrong order are only reported.
	spew.Take();
	Service( "set upload-piece=200 upload-reverse=1" );
	EXPECT_TRUE( m_studio.Build().BCompleted() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Data arrived out of order" ) );
}

TEST( DepotUploadWithoutKey, TrustsNoManifest )
{
	CWorld world;
	AddSetting( "@ManifestKeyUniverseBeta", "00" );
	world.Service( "account alice" );
	WriteWholeFile( "content/file", "text" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );

	CSpewCapture spew;
	EXPECT_THAT( CStudio( ui ).Build().m_strLog, HasSubstr( "ERROR! Failed download final manifest (Encryption Failure)" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Can't decode content manifest public key" ) );
}

// Nothing proves who writes into this connection, so it must not pass for the user's session.
TEST_F( DepotUpload, AMessageOfTheSessionStartsNoJob )
{
	Service(
		"once ClientMDSRegisterAppBuild send ClientWalletInfoUpdate 1=1 2=500 3=1; send ClientLicenseList 1=1 target=77; usual" );
	EXPECT_TRUE( m_studio.BCompletes( m_studio->RegisterAppBuild( 10, false, "" ) ) );
}

TEST_F( DepotUpload, FinishingPassesItsArgumentsAndReportsARefusal )
{
	Service( "on ClientMDSSetAppBuildLive reply ClientMDSSetAppBuildLiveResponse 1=15" );
	EXPECT_FALSE( m_studio.BCompletes( m_studio->FinishAppBuild( 10, 7, "beta", false, 3 ) ) );
	for ( const auto &[pchField, pchValue] :
		{ std::pair( "1", "7" ), { "2", "10" }, { "5", "absent" }, { "6", "1" }, { "7", "3" } } )
		EXPECT_EQ( Service( std::string( "field ClientMDSSetAppBuildLive 0 " ) + pchField ), pchValue ) << pchField;
}

TEST_F( DepotUpload, AServerThatRefusesOrStaysSilentFailsTheRequest )
{
	Service( "set upload=refuse" );
	EXPECT_FALSE( m_studio.BCompletes( m_studio->FinishAppBuild( 10, 1, "", true, 0 ) ) );

	Service( "set upload=swallow" );
	const HDepotBuild hRegister = m_studio->RegisterAppBuild( 10, false, "" );
	EXPECT_GE( AdvanceUntil( [&] { return m_studio.BHasEnded( hRegister ); }, 200 ), 10 );
	EXPECT_FALSE( m_studio.BCompletes( hRegister ) );

	// After a hang-up nobody waits for the reply: here that would take hours.
	Service( "set upload=open" );
	Service( "once ClientMDSRegisterAppBuild drop" );
	Plat_MoveClocks( 0.001, 0 );
	EXPECT_FALSE( m_studio.BCompletes( m_studio->RegisterAppBuild( 10, false, "" ) ) );
}

TEST_F( DepotUpload, AConnectThatTimesOutLeavesNoConnection )
{
	const CSilentPort port;
	Service( "send ClientServerList 1={ 1=35 2=0x7F000001 3=" + port.Get() + " }" );
	Settle();

	const int cBefore = CountTCPConnections();
	const HDepotBuild hRegister = m_studio->RegisterAppBuild( 10, false, "" );
	EXPECT_EQ( CountTCPConnections(), cBefore + 1 );
	EXPECT_GT( AdvanceUntil( [&] { return m_studio.BHasEnded( hRegister ); }, 70, 5 ), 20 );
	EXPECT_FALSE( m_studio.BCompletes( hRegister ) );
	WaitUntil( [&] { return CountTCPConnections() <= cBefore; } );
}

TEST_F( DepotUpload, GoesOnWhenItsCallerIsKilled )
{
	Service( "on ClientMDSUploadDepotChunks hold; usual" );
	CHostProcess tool( [] {
		CClient client = CClient::Attach();
		TellParent( std::to_string( CStudio( client ).Start() ) );
		HearParent();
	} );
	const HDepotBuild hBuild = std::stoul( tool.Hear() );
	WaitForMessages( "ClientMDSUploadDepotChunks" );
	tool.Kill();

	Service( "on ClientMDSUploadDepotChunks" );
	Service( "release ClientMDSUploadDepotChunks" );
	EXPECT_TRUE( m_studio.BCompletes( hBuild ) );
	EXPECT_TRUE( m_studio.Build().BCompleted() );  // although nobody has closed the dead tool's handle
}

TEST( DepotUploadOfALocalUser, EndsWithItsUserAtAnyStep )
{
	CWorld world( { "upload-chunk-size=4096" } );
	world.Service( "account alice" );
	world.Service( "account bob" );
	WriteWholeFile( "content/file", RandomBytes( 2 << 20 ) );
	CClient alice = CClient::Local();
	alice.LogOn( "alice" );

	// At once, which is while it connects and lists; in the logon; while it chunks; in the upload.
	for ( const auto &[nMsg, bHold] : { std::pair( 0, false ), { 5801, true }, { 5809, false }, { 5805, true }, { 5807, true } } )
	{
		const std::string strMsg = std::to_string( nMsg );
		world.Service( "forget" );
		if ( bHold )
			world.Service( "on " + strMsg + " silence" );
		{
			CClient bob = CClient::Local();
			bob.LogOn( "bob" );
			const CStudio studio( bob, 100 + nMsg );
			studio.Start();
			if ( nMsg != 0 )
				world.WaitForMessages( nMsg );
			studio->RegisterAppBuild( 10, false, "" );
		}
		world.WaitForService( "get upload-open", "0" );
		Advance( 130 );
		if ( bHold )
			world.Service( "on " + strMsg );
	}
	EXPECT_TRUE( CStudio( alice ).Build().BCompleted() );
}

TEST_F( DepotUpload, WaitsForTheTokenOfANewSession )
{
	Settle();
	const uint64 ulToken = m_ui.User().GetCurrentSessionToken();
	Service( "mute ClientSessionToken" );
	m_ui.LogOff();
	m_ui.LogOn( "alice" );

	const HDepotBuild hTest = m_studio->StartUploadTest( 1000, 1000 );
	Advance( 1 );
	Advance( 1 );
	EXPECT_EQ( Service( "count ClientMDSLoginRequest" ), "0" );
	Service( "send ClientSessionToken 1=" + std::to_string( ulToken ) );
	EXPECT_TRUE( m_studio.BCompletes( hTest ) );
}

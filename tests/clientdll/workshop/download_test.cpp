#include "public/callbacks/utils.h"
#include "tests/clientdll/workshop/workshopfixture.h"

#include <malloc.h>

class SharedFile : public CWorkshopWorld
{};

TEST_F( SharedFile, ASmallOneIsReadFromMemoryAndReleasedAtItsEnd )
{
	const UGCHandle_t hUGC = Share( "0123456789" );
	CPlayer alice;
	const DownloadUGCResult_t result = Download( alice, hUGC );
	EXPECT_EQ( result.m_eResult, k_EResultOK );
	EXPECT_EQ( result.m_hFile, hUGC );
	EXPECT_EQ( result.m_nAppID, k_nGame );
	EXPECT_EQ( result.m_cubFile, 10 );
	EXPECT_STREQ( result.m_rgchFileName, "map.bin" );
	EXPECT_EQ( result.m_idCreator.ToUint64(), Number( "get bob id" ) );
	EXPECT_FALSE( fs::exists( BasePath( "userdata/1001/ugc" ) ) );

	char rgchData[11] = {};
	EXPECT_EQ( alice->UGCRead( hUGC, rgchData, 4, 0 ), 4 );
	EXPECT_EQ( alice->GetCachedUGCHandle( 0 ), hUGC );
	EXPECT_EQ( alice->GetCachedUGCHandle( 1 ), k_UGCHandleInvalid );
	EXPECT_EQ( alice->UGCRead( hUGC, rgchData + 4, 6, 4 ), 6 );
	EXPECT_STREQ( rgchData, "0123456789" );
	EXPECT_EQ( alice->GetCachedUGCCount(), 0 );
	EXPECT_EQ( alice->UGCRead( hUGC, rgchData, 4, 0 ), 0 );

	const auto old = alice.m_game.WaitForResult< DownloadUGCResultOld_t >( alice->UGCDownload( hUGC, false, 0 ) );
	EXPECT_EQ( old.m_cubFile, 10 );
	EXPECT_EQ( old.m_idCreator, result.m_idCreator );
	EXPECT_EQ( alice->UGCRead( hUGC, rgchData, 4, UINT32_MAX ), 0 );
	EXPECT_EQ( alice->GetCachedUGCCount(), 0 );
}

TEST_F( SharedFile, ItsSizeChoosesBetweenOneRequestAndRanges )
{
	CPlayer alice;
	for ( auto [cubFile, pchRanges] :
		{ std::pair( 0u, "whole" ), { k_cubMiB, "whole" }, { k_cubMiB + 1, "0-1048575 1048576-1048576" } } )
	{
		const std::string strFile = RandomFile( cubFile );
		const UGCHandle_t hUGC = Share( strFile );
		EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK ) << cubFile;
		EXPECT_EQ( Ranges( hUGC ), pchRanges );
		EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile ) << cubFile;
	}

	Service( "set ugc-range=700000" );
	const std::string strFile = RandomFile( 1'500'000 );
	const UGCHandle_t hUGC = Share( strFile );
	EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK );
	EXPECT_EQ( Ranges( hUGC ), "0-1048575 700000-1499999 1400000-1499999" );
	EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile );
}

TEST_F( SharedFile, ACutDownloadGoesOnWhereItEndedAndIsThenServedFromTheCache )
{
	const std::string strFile = RandomFile( 5'000'000 ), strName = "5\" \"gun\".bin";
	const UGCHandle_t hUGC = Share( strFile, strName );
	Service( "http /ugc/* after=3 times=1 close=5000" );
	CPlayer alice;
	EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultTimeout );
	EXPECT_EQ( fs::file_size( UGCPath( "download", hUGC ) + strName + ".download" ), 3 * k_cubMiB );

	EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK );
	EXPECT_EQ( Ranges( hUGC ), "0-1048575 1048576-2097151 2097152-3145727 3145728-4194303 3145728-4194303 4194304-4999999" );
	EXPECT_TRUE( ReadWholeFile( UGCPath( "referenced", hUGC ) + strName ) == strFile );
	EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile );
	EXPECT_FALSE( fs::exists( UGCPath( "download", hUGC ) ) );

	// A folder that was put aside comes back, without the service.
	fs::create_directory( BasePath( "userdata/1001/ugc/temp" ) );
	fs::rename( UGCPath( "referenced", hUGC ), UGCPath( "temp", hUGC ) );
	alice.m_ui.LogOff();
	const DownloadUGCResult_t cached = Download( alice, hUGC );
	EXPECT_EQ( cached.m_rgchFileName, strName );
	EXPECT_EQ( cached.m_nAppID, k_nGame );
	EXPECT_EQ( cached.m_idCreator.ToUint64(), Number( "get bob id" ) );
	EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile );
}

TEST_F( SharedFile, ALeftOverThatIsTooLongIsNotTakenForTheFile )
{
	const std::string strFile = RandomFile( k_cubMiB + 1 );
	const UGCHandle_t hUGC = Share( strFile );
	WriteWholeFile( UGCPath( "download", hUGC ) + "map.bin.download", std::string( k_cubMiB + 2, 'x' ) );
	CPlayer alice;
	EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK );
	EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile );
}

TEST_F( SharedFile, RangesReachUpToFourGibibytes )
{
	const std::string strSparse = HomePath( "sparse" );
	WriteWholeFile( strSparse, "" );
	fs::resize_file( strSparse, UINT32_MAX );
	const UGCHandle_t hUGC = Number( "ugc-put bob 10 huge.bin file=\"" + strSparse + "\"" );
	const std::string strPartial = UGCPath( "download", hUGC ) + "huge.bin.download";
	WriteWholeFile( strPartial, "" );
	fs::resize_file( strPartial, UINT32_MAX - k_cubMiB - 10 );

	CPlayer alice;
	EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK );
	EXPECT_EQ( Ranges( hUGC ), "4293918709-4294967284 4294967285-4294967294" );
	char rgchTail[20];
	EXPECT_EQ( alice->UGCRead( hUGC, rgchTail, sizeof( rgchTail ), UINT32_MAX - 5 ), 5 );
}

TEST_F( SharedFile, ALargeDownloadReportsItsProgressAndHoldsTwoRangesInMemory )
{
	auto HeapInUse = [] { return int64( mallinfo2().uordblks + mallinfo2().hblkhd ); };
	const UGCHandle_t hUGC = Share( RandomFile( 12 * k_cubMiB ) );
	Service( "http /ugc/* after=11 hold=1" );
	CPlayer alice;
	const int64 cubBefore = HeapInUse();
	const TavokAPICall_t hCall = alice->UGCDownload( hUGC, true, 0 );
	WaitForService( "http-count /ugc/*", "12" );
	EXPECT_LT( HeapInUse() - cubBefore, 4 * k_cubMiB );

	int32 cubDownloaded, cubExpected;
	EXPECT_TRUE( alice->GetUGCDownloadProgress( hUGC, &cubDownloaded, &cubExpected ) );
	EXPECT_EQ( cubDownloaded, int32( 11 * k_cubMiB ) );
	EXPECT_EQ( cubExpected, int32( 12 * k_cubMiB ) );
	Service( "http-release" );
	EXPECT_EQ( alice.m_game.WaitForResult< DownloadUGCResult_t >( hCall ).m_eResult, k_EResultOK );
	EXPECT_FALSE( alice->GetUGCDownloadProgress( hUGC, &cubDownloaded, &cubExpected ) );
}

TEST_F( SharedFile, ANameFromTheServiceNeverLeavesItsFolder )
{
	const std::string strFile = RandomFile( k_cubMiB + 1 );
	CPlayer alice;
	const std::string strCache = BasePath( "userdata/1001/ugc" );
	for ( const char *pchName : { "data.vdf", "DATA.VDF", "./data.vdf", "%GameInstall%data.vdf", "sub/../../x", "/etc/x", "..\\x",
			  "sub//x", "sub/", "%Root%" } )
		EXPECT_EQ( Download( alice, Share( strFile, pchName ) ).m_eResult, k_EResultFail ) << pchName;
	Service( "amend ClientUFSGetUGCDetailsResponse 4=\"\"" );
	EXPECT_EQ( Download( alice, Share( strFile ) ).m_eResult, k_EResultFail );
	Service( "amend ClientUFSGetUGCDetailsResponse" );
	EXPECT_EQ( Service( "http-count /ugc/*" ), "0" );
	EXPECT_FALSE( fs::exists( strCache ) );

	for ( auto [pchServed, pchLocal] : { std::pair( "a.txt", "a.txt" ), { "sub/a.txt", "sub/a.txt" },
			  { "sub\\a.txt", "sub/a.txt" }, { "%Root%a.txt", "a.txt" }, { "sub/data.vdf", "sub/data.vdf" }, { "..a", "..a" } } )
	{
		const UGCHandle_t hUGC = Share( strFile, pchServed );
		EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK ) << pchServed;
		const std::string strFolder = "referenced/" + to_string( hUGC ) + "/";
		EXPECT_TRUE( HasTree( strCache,
			{ { "download/", "" }, { strFolder + pchLocal, strFile },
				{ strFolder + "data.vdf", ReadWholeFile( UGCPath( "referenced", hUGC ) + "data.vdf" ) } } ) );
		fs::remove_all( strCache );
	}

	const DownloadUGCResult_t result = Download( alice, Share( "small", std::string( 300, 'n' ) ) );
	EXPECT_EQ( result.m_eResult, k_EResultOK );
	EXPECT_EQ( result.m_rgchFileName, std::string( 259, 'n' ) );

	// Nor is a name in the cache's metadata believed.
	const UGCHandle_t hUGC = Share( "real" );
	WriteTree( UGCPath( "referenced", hUGC ), { { "data.vdf", R"("" { "filename" "../secret" })" }, { "../secret", "secret" } } );
	Download( alice, hUGC );
	EXPECT_EQ( ReadUGC( alice, hUGC ), "real" );
}

TEST_F( SharedFile, AFaultyServiceEndsTheDownloadAtOnce )
{
	const struct
	{
		uint32 m_cubFile;
		const char *m_pchFault;
		EResult m_eResult;
		int m_cRequests;
	} k_rgCases[] = {
		{ 10, "amend ClientUFSGetUGCDetailsResponse 1=15", k_EResultAccessDenied, 0 },
		{ 10, "amend ClientUFSGetUGCDetailsResponse 2=absent", k_EResultFail, 0 },
		{ 10, "amend ClientUFSGetUGCDetailsResponse 5=absent", k_EResultFail, 0 },
		{ 10, "amend ClientUFSGetUGCDetailsResponse 6=11", k_EResultFail, 1 },
		{ 10, "http /ugc/* status=404 body=tenletters", k_EResultFail, 1 },
		{ 100'000, "http /ugc/* close=5000", k_EResultTimeout, 1 },
		{ 0, "http /ugc/* body=hex:00*3000000", k_EResultFail, 1 },
		{ 3 * k_cubMiB, "http /ugc/* status=206 body=\"\"", k_EResultFail, 1 },
		{ 3 * k_cubMiB, "http /ugc/* status=200 body=hex:00*1048576", k_EResultFail, 1 },
		{ 3 * k_cubMiB, "http /ugc/* status=206 body=hex:00*1048577", k_EResultFail, 1 },
		{ k_cubMiB + 1, "http /ugc/* status=206 body=hex:00*1048576", k_EResultFail, 2 },
	};

	CPlayer alice;
	CSpewCapture spew;
	for ( const auto &test : k_rgCases )
	{
		SCOPED_TRACE( test.m_pchFault );
		const UGCHandle_t hUGC = Share( RandomFile( test.m_cubFile ) );
		Service( test.m_pchFault );
		EXPECT_EQ( Download( alice, hUGC ).m_eResult, test.m_eResult );
		EXPECT_EQ( Service( "http-count /ugc/*" ), to_string( test.m_cRequests ) );
		EXPECT_FALSE( fs::exists( UGCPath( "referenced", hUGC ) ) );
		for ( const char *pchCommand : { "amend ClientUFSGetUGCDetailsResponse", "http-clear", "forget" } )
			Service( pchCommand );
	}
	EXPECT_EQ( alice->GetCachedUGCCount(), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "UGC streaming received more streaming content than requested" ) );

	const std::string strLog = ReadWholeFile( BasePath( "logs/cloud_log.txt" ) );
	EXPECT_THAT( strLog, HasSubstr( "Received HTTP result 206, bStreamingError=0" ) );
	EXPECT_THAT( strLog, HasSubstr( "Received more streaming content than requested for URL" ) );
	EXPECT_THAT( strLog, testing::Not( HasSubstr( "private" ) ) );
}

TEST_F( SharedFile, ACacheThatCannotBeWrittenIsAnIOFailure )
{
	WriteWholeFile( BasePath( "userdata/1001/ugc" ), "a file in the folder's place" );
	CPlayer alice;
	EXPECT_EQ( Download( alice, Share( RandomFile( k_cubMiB + 1 ) ) ).m_eResult, k_EResultIOFailure );
}

TEST_F( SharedFile, SmallerPriorityNumbersGoFirstAndASecondCallJoins )
{
	const UGCHandle_t hLast = Share( "last" ), hFirst = Share( "first" ), hMiddle = Share( "middle" );
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	alice->UGCDownload( hFirst, true, 0 );
	const TavokAPICall_t hCall = alice->UGCDownload( hLast, true, 1 );
	alice->UGCDownload( hMiddle, true, 5 );
	EXPECT_EQ( alice->UGCDownload( hLast, true, 7 ), hCall );
	WaitForService( "http-count /ugc/*", "1" );
	Advance( 1 );
	Settle();
	EXPECT_EQ( Service( "count ClientUFSGetUGCDetails" ), "1" );

	Service( "http-clear" );
	EXPECT_EQ( alice.m_game.WaitForResult< DownloadUGCResult_t >( hCall ).m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "http-paths /ugc/*" ),
		"/ugc/" + to_string( hFirst ) + " /ugc/" + to_string( hMiddle ) + " /ugc/" + to_string( hLast ) );
}

TEST_F( SharedFile, EachProcessThatAsksForARunningDownloadIsAnswered )
{
	const UGCHandle_t hUGC = Share( "map" );
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	CClient other = alice.m_ui.NewPipe( k_nOtherGame );
	const TavokAPICall_t hCall = alice->UGCDownload( hUGC, true, 0 );
	const TavokAPICall_t hOtherCall = other.Get( &IClientEngine::GetIClientRemoteStorage ).UGCDownload( hUGC, false, 0 );
	WaitForService( "http-count /ugc/*", "1" );
	int32 cubDownloaded, cubExpected;
	EXPECT_TRUE( alice->GetUGCDownloadProgress( hUGC, &cubDownloaded, &cubExpected ) );

	Service( "http-clear" );
	EXPECT_EQ( alice.m_game.WaitFor< TavokAPICallCompleted_t >().m_hAsyncCall, hCall );
	EXPECT_EQ( other.WaitFor< TavokAPICallCompleted_t >().m_hAsyncCall, hOtherCall );
	EXPECT_EQ( alice.m_game.WaitForResult< DownloadUGCResult_t >( hCall ).m_eResult, k_EResultOK );
	EXPECT_EQ( other.WaitForResult< DownloadUGCResultOld_t >( hOtherCall ).m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "http-count /ugc/*" ), "1" );
}

TEST_F( SharedFile, StaysUntilEveryProcessThatHasDownloadedItHasReadItsEnd )
{
	const UGCHandle_t hUGC = Share( "0123456789" );
	CPlayer alice;
	CClient other = alice.m_ui.NewPipe( k_nOtherGame );
	IClientRemoteStorage &otherStorage = other.Get( &IClientEngine::GetIClientRemoteStorage );
	auto DownloadBoth = [&] {
		EXPECT_EQ( Download( alice, hUGC ).m_eResult, k_EResultOK );
		const TavokAPICall_t hCall = otherStorage.UGCDownload( hUGC, true, 0 );
		EXPECT_EQ( other.WaitForResult< DownloadUGCResult_t >( hCall ).m_eResult, k_EResultOK );
	};
	DownloadBoth();
	EXPECT_EQ( ReadUGC( alice, hUGC ), "0123456789" );
	char rgchData[10];
	EXPECT_EQ( otherStorage.UGCRead( hUGC, rgchData, 10, 0 ), 10 );
	EXPECT_EQ( alice->GetCachedUGCCount(), 0 );

	// One that has left does not count.
	DownloadBoth();
	other.Release();
	EXPECT_EQ( alice->UGCRead( hUGC, rgchData, 10, 0 ), 10 );
	EXPECT_EQ( alice->GetCachedUGCCount(), 0 );
}

TEST_F( SharedFile, TheEngineServesOthersWhenTheCallerDiesAndTheUserMayEndInMidDownload )
{
	const std::string strFile = RandomFile( 3 * k_cubMiB );
	const UGCHandle_t hUGC = Share( strFile );
	Service( "http /ugc/* after=1 hold=1" );
	CPlayer alice;
	CHostProcess game(
		[]( UGCHandle_t hFile ) {
			CClient client = CClient::Attach( k_nGame );
			client.Get( &IClientEngine::GetIClientRemoteStorage ).UGCDownload( hFile, true, 0 );
			HearParent();
		},
		hUGC );
	WaitForService( "http-count /ugc/*", "2" );
	game.Kill();
	Service( "http-clear" );
	WaitUntil( [&] { return alice->GetCachedUGCCount() == 1; } );
	EXPECT_TRUE( ReadUGC( alice, hUGC ) == strFile );

	Service( "http /ugc/* after=1 hold=1" );
	alice->UGCDownload( Share( strFile ), true, 0 );
	WaitForService( "http-count /ugc/*", "5" );
}

// The bytes between proxies and dispatchers. They are written by hand here: what a generator prints would agree with itself
// even if its rule were wrong.

#include "tests/support/matchers.h"

#include "iclient_objects.pb.h"
#include "core0/memalloc.h"
#include "interfaces/all.h"
#include "recording/iclientuser.h"
#include "tests/fixture/world.h"
#include "tests/recording/memorystorage.h"
#include "tests/recording/recordingengine.h"
#include "tests/support/bytes.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
constexpr auto k_eRootDefault = k_ERemoteStorageFileRootDefault;
constexpr CTavokID k_id7( 7 );
constexpr CGameID k_game9( 9 );

std::string Packed( const std::string &strHex )
{
	return Hex( HexBytes( strHex ) );
}

class Wire : public testing::Test, public CWorld
{
protected:
#define DEFINE_GETTER( nID, Interface, User, Object )                                                                            \
	Interface &Get##Interface()                                                                                                  \
	{                                                                                                                            \
		return m_game.Get( &IClientEngine::Get##Interface );                                                                     \
	}
	FOR_EACH_USER_INTERFACE( DEFINE_GETTER )

	void SetResult( int64 nResult )
	{
		m_engine.m_recorder.m_nResult = nResult;
	}

	// Of the latest call: the request after the function id, what the implementation saw, and the reply between its command
	// byte and the trailer.
	void ExpectExchange(
		uint32 unFunction, const std::string &strArguments, const std::string &strCall, const std::string &strReply )
	{
		SCOPED_TRACE( strCall );
		EXPECT_EQ( Hex( m_engine.LastRequest().substr( 6 ) ),
			Hex( { reinterpret_cast< char * >( &unFunction ), 4 } ) + Packed( strArguments ) );
		EXPECT_EQ( m_engine.m_recorder.Take(), strCall );
		EXPECT_EQ( Hex( m_engine.LastReply() ), Packed( "01" + strReply + "01 00000000" ) );
	}

	// A caller's buffer, which shows what a call leaves alone.
	char *FreshBuffer()
	{
		return strcpy( m_szBuffer, "........" );
	}
	std::string Buffer() const
	{
		return std::string( m_szBuffer, 8 );
	}

	CRecordingEngine m_engine;
	CClient m_game = CClient::Attach();
	char m_szBuffer[9];
};
}  // namespace

TEST_F( Wire, ARequestBeginsWithCommandInterfaceUserAndFunction )
{
	EXPECT_TRUE( GetIClientFriends().SetRichPresence( 7001, "status", "in menu" ) );
	EXPECT_EQ(
		Hex( m_engine.LastRequest() ), Packed( "01 03 01000000 B6040000 591B0000 07 73746174757300 08 696E206D656E7500" ) );
	EXPECT_EQ( Hex( m_engine.LastReply() ), Packed( "01 01 01 00000000" ) );

	// The engine's own interface has no user.
	EXPECT_EQ( m_game.Utils().GetConnectedUniverse(), 1 );
	EXPECT_EQ( Hex( m_engine.LastRequest() ), Packed( "01 04 00000000 AD050000" ) );

	m_engine.m_recorder.Take();
	EXPECT_EQ( GetIClientUser().GetHTavokUser(), CRecordingEngine::k_hUser );
	GetIClientUser().TrackNatTraversalStat( NULL );
	EXPECT_EQ( m_engine.m_recorder.Take(), "" ) << "these two are answered without a call";
}

TEST_F( Wire, NumbersIDsAndRecordsTravelAsTheyLieInMemory )
{
	SetResult( -2 );
	EXPECT_EQ( GetIClientGameStats().GetNewSession( -1, 0x1122334455667788, 5, 6 ), ~1ull );
	ExpectExchange(
		2714, "FF 8877665544332211 05000000 06000000", "GetNewSession( -1, 1234605616436508552, 5, 6 )", "FEFFFFFFFFFFFFFF" );
	EXPECT_EQ( GetIClientFriends().GetFriendsGroupIDByIndex( -3 ), -2 );
	ExpectExchange( 892, "FDFF", "GetFriendsGroupIDByIndex( -3 )", "FEFF" );

	SetResult( 2 );
	EXPECT_EQ( m_game.Utils().GetCurrentBatteryPower(), 2 );
	ExpectExchange( 1484, "", "GetCurrentBatteryPower()", "02" );
	EXPECT_EQ( GetIClientFriends().GetPeakSample( 1, true ), 2.5f );
	ExpectExchange( 1048, "01000000 01", "GetPeakSample( 1, true )", "00002040" );
	GetIClientUserStats().UpdateAvgRateStat( k_game9, "a", 0.5f, 2.0 );
	ExpectExchange(
		1937, "0900000000000000 02 6100 0000003F 0000000000000040", "UpdateAvgRateStat( game:9, \"a\", 0.5, 2 )", "01" );
	GetIClientUser().AdvertiseGame( k_game9, k_id7, 0x7F000001, 27015 );
	ExpectExchange(
		438, "0900000000000000 0700000000000000 0100007F 8769", "AdvertiseGame( game:9, id:7, 2130706433, 27015 )", "" );
	EXPECT_EQ( GetIClientUser().GetTavokID(), CTavokID( 2 ) );
	ExpectExchange( 32, "", "GetTavokID()", "0200000000000000" );
	EXPECT_EQ( GetIClientFriends().GetFriendSessionStateInfo( k_id7 ).m_unSessionState, 0x02020202u );
	ExpectExchange( 1130, "0700000000000000", "GetFriendSessionStateInfo( id:7 )", "0202020202020202" );

	const std::string strDigest = "0102000000000000000000000000000000000000";
	GetIClientAppManager().BAddFileOnDisk( 1, "", 2, 3, { { 1, 2 } } );
	ExpectExchange( 1842, "01000000 01 00 0200000000000000 03000000" + strDigest,
		"BAddFileOnDisk( 1, \"\", 2, 3, <" + strDigest + "> )", "01" );
	NatTraversalStat_t stat{ { 1, 2, 3 }, 4 };
	GetIClientUser().TrackNatTraversalStat( &stat );
	ExpectExchange( 198, "01000000 02000000 03000000 04000000", "TrackNatTraversalStat( pointer )", "" );
}

TEST_F( Wire, StringsAndListsKeepNullApartFromEmpty )
{
	EXPECT_STREQ( GetIClientConfigStore().GetString( k_EConfigStoreUserLocal, NULL, "" ), "result" );
	ExpectExchange( 2536, "03000000 00 01 00", "GetString( 3, NULL, \"\" )", "07 726573756C7400" );

	const std::string strLong( 600, 'a' );
	GetIClientFriends().SetPersonaName( strLong.c_str() );
	ExpectExchange( 864, "FF" + Hex( strLong ) + "00", "SetPersonaName( \"" + strLong + "\" )", "" );

	const char *rgpchTags[] = { NULL, "a" };
	TagList_t tags{ rgpchTags, 2 };
	GetIClientRemoteStorage().EnumeratePublishedWorkshopFiles( 1, 2, 3, 4, 5, &tags, NULL );
	ExpectExchange( 2483, "01000000 02000000 03000000 04000000 05000000 02000000 00 02 6100 00000000",
		"EnumeratePublishedWorkshopFiles( 1, 2, 3, 4, 5, {NULL \"a\"}, {} )", "0100000000000000" );

	const char *pchFile = NULL;
	GetIClientRemoteStorage().GetUGCDetails( 1, NULL, &pchFile, NULL, NULL );
	ExpectExchange( 2341, "0100000000000000", "GetUGCDetails( 1, out, out, out, out )",
		"01 03000000 05 7465787400 05000000 0600000000000000" );
	GetIClientFriends().GetPersonaName();
	EXPECT_STREQ( pchFile, "text" ) << "a string outlasts later calls";
}

TEST_F( Wire, AMessageTravelsSerialized )
{
	struct CUser : CRecordingIClientUser
	{
		using CRecordingIClientUser::CRecordingIClientUser;
		void GetClientAppListResponse_AddApp( const ClientAppInfo *pApp ) override { SetCellID( pApp->appid() ); }
	} user( m_engine.m_recorder );
	m_engine.m_impls.m_pIClientUser = &user;

	ClientAppInfo app;
	app.set_appid( 5 );
	GetIClientUser().GetClientAppListResponse_AddApp( &app );
	ExpectExchange( 590, "02000000 0805", "SetCellID( 5 )", "" );
}

TEST_F( Wire, AnArrayIsItsCountAndThenItsElementsAtOnceOrLast )
{
	GetIClientNetworking().SendP2PPacket( k_id7, "xyz", 3, k_EP2PSendTypeReliable, 1 );
	ExpectExchange( 2131, "0700000000000000 03000000 78797A 02000000 01000000", "SendP2PPacket( id:7, <78797a>, 2, 1 )", "01" );
	GetIClientNetworking().SendP2PPacket( k_id7, "xyz", -1, k_EP2PSendTypeReliable, 1 );
	ExpectExchange( 2131, "0700000000000000 00000000 02000000 01000000", "SendP2PPacket( id:7, NULL, 2, 1 )", "01" );
	GetIClientFriends().DownloadClanActivityCounts( &k_id7, 1 );
	ExpectExchange( 1104, "01000000 0700000000000000", "DownloadClanActivityCounts( <0700000000000000> )", "0100000000000000" );
	GameServerPingSample_t sample{ 1, 2, 0.5f };
	GetIClientMatchmaking().SendGameServerPingSample( 5, 1, &sample );
	ExpectExchange(
		1666, "05000000 01000000 01000000 02000000 0000003F", "SendGameServerPingSample( 5, <01000000020000000000003f> )", "" );

	const AppId_t rgnApps[] = { 1, 2 };
	GetIClientUser().RunInstallScript( rgnApps, 2, "a", NULL, true );
	ExpectExchange(
		358, "02000000 02 6100 00 01 01000000 02000000", "RunInstallScript( <0100000002000000>, \"a\", NULL, true )", "01" );
	GetIClientApps().RequestAppInfoUpdate( rgnApps, 1, true );
	ExpectExchange( 1738, "01000000 01 01000000", "RequestAppInfoUpdate( <01000000>, true )", "01" );
	GetIClientUser().BeginAuthSession( "x", 1, k_id7 );
	ExpectExchange( 427, "01000000 0700000000000000 78", "BeginAuthSession( <78>, id:7 )", "01000000" );
	GetIClientGameServer().BeginAuthSession( "x", 1, k_id7 );
	ExpectExchange( 707, "01000000 0700000000000000 78", "BeginAuthSession( <78>, id:7 )", "01000000" );
	GetIClientAppManager().SetAppConfig( 5, Bytes( "xy" ), 2, false );
	ExpectExchange( 1805, "05000000 02000000 00 7879", "SetAppConfig( 5, <7879>, false )", "01" );
	GetIClientNetworking().SendDataOnSocket( 5, "xy", 2, true );
	ExpectExchange( 2185, "05000000 02000000 01 7879", "SendDataOnSocket( 5, <7879>, true )", "01" );
	GetIClientScreenshots().WriteScreenshot( k_game9, "xyz", 3, 1, 2 );
	ExpectExchange(
		2600, "0900000000000000 03000000 01000000 02000000 78797A", "WriteScreenshot( game:9, <78797a>, 1, 2 )", "01000000" );
}

TEST_F( Wire, MostBuffersComeBackWhole )
{
	GetIClientUser().GetAccountName( FreshBuffer(), 4 );
	ExpectExchange( 279, "04000000", "GetAccountName( [4] )", "01 61626364" );
	EXPECT_EQ( Buffer(), "abcd...." );
	GetIClientUser().GetAccountName( FreshBuffer(), -4 );
	ExpectExchange( 279, "00000000", "GetAccountName( NULL[0] )", "01" );
	GetIClientMatchmaking().GetLobbyDataByIndex( k_id7, 1, NULL, 0, FreshBuffer(), 2 );
	ExpectExchange( 1594, "0700000000000000 01000000 00000000 02000000", "GetLobbyDataByIndex( id:7, 1, [0], [2] )", "01 6162" );

	// A buffer that the caller does not want is skipped.
	uint32 cubTicket = 0;
	GetIClientUser().GetAuthSessionTicket( NULL, 2, &cubTicket );
	ExpectExchange( 419, "02000000", "GetAuthSessionTicket( [2], out )", "01000000 6162 03000000" );
	EXPECT_EQ( cubTicket, 3u );

	RTime32 rtRedeemed = 0;
	GetIClientUser().GetGuestPassToGiveInfo( 1, NULL, NULL, NULL, NULL, NULL, &rtRedeemed, FreshBuffer(), 2 );
	ExpectExchange( 107, "01000000 02000000", "GetGuestPassToGiveInfo( 1, out, out, out, out, out, out, [2] )",
		"01 6162 0300000000000000 04000000 05000000 06000000 07000000 08000000" );
	EXPECT_EQ( rtRedeemed, 8u );

	GetIClientUser().GetAppOwnershipInfo( 5, NULL, FreshBuffer() );
	ExpectExchange( 645, "05000000", "GetAppOwnershipInfo( 5, out, [3] )", "01 03000000 616263" );
	EXPECT_EQ( Buffer(), "abc....." );

	// Capacities count elements, except where the table says bytes.
	AppId_t rgnApps[2] = {};
	GetIClientBilling().GetAppsInPackage( 5, rgnApps, 2, true, false );
	ExpectExchange( 1418, "05000000 02000000 01 00", "GetAppsInPackage( 5, [2], true, false )", "01000000 61626364 65666768" );
	EXPECT_EQ( rgnApps[1], 0x68676665u );
	int64 rgnHistory[2] = {};
	GetIClientUserStats().GetGlobalStatHistory( k_game9, "", rgnHistory, 9 );
	ExpectExchange(
		2088, "0900000000000000 01 00 09000000", "GetGlobalStatHistory( game:9, \"\", [9] )", "01000000 6162636465666768 69" );
	EXPECT_EQ( rgnHistory[1], 0x69 );
}

TEST_F( Wire, ABufferThatTheResultCountsFollowsTheResult )
{
	for ( auto [nResult, pchReply, pchBuffer] : { std::tuple( 40, "28000000 61626364", "abcd...." ),
			  { 2, "02000000 6162", "ab......" }, { 0, "00000000", "........" }, { -1, "FFFFFFFF", "........" } } )
	{
		SetResult( nResult );
		CTavokID tavokIDSender;
		EXPECT_EQ( GetIClientFriends().GetChatMessage( k_id7, 2, FreshBuffer(), 4, NULL, &tavokIDSender ), nResult );
		ExpectExchange( 925, "0700000000000000 02000000 04000000", "GetChatMessage( id:7, 2, [4], out, out )",
			pchReply + std::string( "03000000 0400000000000000" ) );
		EXPECT_EQ( Buffer(), pchBuffer );
		EXPECT_EQ( tavokIDSender, CTavokID( 4 ) );
	}

	// An unsigned result is never negative.
	GetIClientConfigStore().GetBinary( k_EConfigStoreInstall, "", FreshBuffer(), 2 );
	ExpectExchange( 2538, "01000000 01 00 02000000", "GetBinary( 1, \"\", [2] )", "FFFFFFFF 6162" );

	SetResult( 1 );
	GetIClientFriends().GetChatRoomEntry( k_id7, 2, NULL, FreshBuffer(), 4, NULL );
	ExpectExchange( 979, "0700000000000000 02000000 04000000", "GetChatRoomEntry( id:7, 2, out, [4], out )",
		"01000000 61 0300000000000000 04000000" );
	GetIClientMatchmaking().GetLobbyChatEntry( k_id7, 2, NULL, FreshBuffer(), 4, NULL );
	ExpectExchange( 1614, "0700000000000000 02000000 04000000", "GetLobbyChatEntry( id:7, 2, out, [4], out )",
		"01000000 61 0300000000000000 04000000" );
	AppId_t rgnApps[2] = {};
	GetIClientAppManager().GetInstalledApps( rgnApps, 2 );
	ExpectExchange( 1790, "02000000", "GetInstalledApps( [2] )", "01000000 61626364" );
}

TEST_F( Wire, ABufferThatAnOutValueCountsFollowsTheOutValues )
{
	GetIClientFriends().GetSerializedChatRoomDlg( k_id7, FreshBuffer(), 8, NULL );
	ExpectExchange( 1065, "0700000000000000 08000000", "GetSerializedChatRoomDlg( id:7, [8], out )", "01 03000000 616263" );
	EXPECT_EQ( Buffer(), "abc....." );
	GetIClientFriends().GetSerializedChatRoomDlg( k_id7, FreshBuffer(), 2, NULL );
	ExpectExchange( 1065, "0700000000000000 02000000", "GetSerializedChatRoomDlg( id:7, [2], out )", "01 03000000 6162" );
	EXPECT_EQ( Buffer(), "ab......" );

	GetIClientGameServer()._GSGetTavok2GetEncryptionKeyToSendToNewClient( FreshBuffer(), NULL, 8 );
	ExpectExchange( 784, "08000000", "_GSGetTavok2GetEncryptionKeyToSendToNewClient( [8], out )", "01 03000000 616263" );
	GetIClientNetworking().ReadP2PPacket( FreshBuffer(), 8, NULL, NULL, 1 );
	ExpectExchange( 2150, "08000000 01000000", "ReadP2PPacket( [8], out, out, 1 )", "01 03000000 0400000000000000 616263" );
	GetIClientNetworking().RetrieveDataFromSocket( 5, FreshBuffer(), 8, NULL );
	ExpectExchange( 2198, "05000000 08000000", "RetrieveDataFromSocket( 5, [8], out )", "01 03000000 616263" );
	GetIClientNetworking().RetrieveData( 5, FreshBuffer(), 8, NULL, NULL );
	ExpectExchange( 2216, "05000000 08000000", "RetrieveData( 5, [8], out, out )", "01 03000000 04000000 616263" );
	GetIClientGameCoordinator().RetrieveMessage( 5, NULL, FreshBuffer(), 8, NULL );
	ExpectExchange( 2695, "05000000 08000000", "RetrieveMessage( 5, out, [8], out )", "01000000 03000000 04000000 61626364" );
	GetIClientAudio().GetCompressedVoice( FreshBuffer(), 8, NULL );
	ExpectExchange( 2823, "08000000", "GetCompressedVoice( [8], out )", "01000000 03000000 616263" );

	GetIClientAudio().GetVoice( true, NULL, 8, NULL, false, FreshBuffer(), 7, NULL, 6 );
	ExpectExchange( 2839, "01 08000000 00 07000000 06000000", "GetVoice( true, [8], out, false, [7], out, 6 )",
		"01000000 03000000 616263 04000000 61626364" );
	EXPECT_EQ( Buffer(), "abcd...." );

	for ( auto [nResult, pchReply, pchBuffer] :
		{ std::tuple( 0, "00000000 03000000 616263", "abc....." ), { 1, "01000000 03000000", "........" } } )
	{
		SetResult( nResult );
		GetIClientAudio().DecompressVoice( "x", 1, FreshBuffer(), 8, NULL, 6 );
		ExpectExchange( 2856, "01000000 78 08000000 06000000", "DecompressVoice( <78>, [8], out, 6 )", pchReply );
		EXPECT_EQ( Buffer(), pchBuffer );
	}
}

TEST_F( Wire, OutValuesThatAMethodLeavesAloneHaveTheirStartingValues )
{
	m_engine.m_recorder.m_bWriteOuts = false;
	GetIClientDepotBuilder().GetManifestGIDs( 5, NULL, NULL, NULL );
	ExpectExchange( 1890, "05000000", "GetManifestGIDs( 5, out, out, out )", "01 FFFFFFFFFFFFFFFF FFFFFFFFFFFFFFFF 00" );
	GetIClientRemoteStorage().GetFileNameAndSize( 5, 1, NULL, NULL, true );
	ExpectExchange(
		2296, "05000000 01000000 01", "GetFileNameAndSize( 5, 1, out, out, true )", "07 726573756C7400 FFFFFFFF 00000000" );
	GetIClientAppManager().GetDownloadStats( NULL );
	ExpectExchange( 1826, "", "GetDownloadStats( out )", "01" + std::string( 2 * 24, '0' ) );
}

TEST_F( Wire, TheMethodsWrittenByHand )
{
	uint64 cubSize = 77;
	EXPECT_TRUE( GetIClientAppManager().GetAppSizeOnDisk( 5, &cubSize, NULL ) );
	ExpectExchange( 1770, "05000000 01000000 00000000", "GetAppSizeOnDisk( 5, out, NULL )", "01" );
	EXPECT_EQ( cubSize, 77u );

	EXPECT_EQ( GetIClientGameStats().ReportString( 1, 2, "%d%s", 7, "ab" ), k_EResultOK );
	ExpectExchange( 2733, "0100000000000000 02000000 05 2564257300 07000000 616200",
		"ReportStringV( 1, 2, \"%d%s\", <07000000616200> )", "01000000" );
	GetIClientGameStats().ReportStringAccumulated( 1, 2, "" );
	ExpectExchange( 2734, "0100000000000000 02000000 01 00", "ReportStringAccumulatedV( 1, 2, \"\", NULL )", "01000000" );
}

TEST_F( Wire, WhatAReplyLacksReadsAsZero )
{
	const std::string strZeros = std::string( 4, '\0' ) + "....";
	for ( const char *pchReply : { "01", "01 00000000", "01 0000" } )
	{
		SCOPED_TRACE( pchReply );
		bool bFailed = true;
		m_engine.ScriptReply( HexBytes( pchReply ) );
		EXPECT_FALSE( m_game.Utils().GetAPICallResult( 1, FreshBuffer(), 4, 2, &bFailed ) );
		EXPECT_EQ( Buffer(), strZeros );
		EXPECT_FALSE( bFailed );
		m_engine.ScriptReply( HexBytes( pchReply ) );
		EXPECT_EQ( GetIClientUser().GetTavokID(), CTavokID() );
	}
	for ( const char *pchReply : { "01", "01 05 6162", "01 02 6162", "01 FF 6162" } )
	{
		m_engine.ScriptReply( HexBytes( pchReply ) );
		EXPECT_STREQ( GetIClientFriends().GetPersonaName(), NULL ) << pchReply;
	}

	CSpewCapture spew;
	m_engine.ScriptReply( HexBytes( "04 01 61626364" ) );
	EXPECT_FALSE( GetIClientUser().GetAccountName( FreshBuffer(), 4 ) );
	EXPECT_EQ( Buffer(), strZeros );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: bufRet.GetUint8() == k_EClientCommandInterface" ) );
}

TEST_F( Wire, AProxyDoesNotTrustTheReply )
{
	m_engine.ScriptReply( HexBytes( "01 06000000 616263646566" ) );
	EXPECT_EQ( GetIClientRemoteStorage().UGCRead( 1, FreshBuffer(), 4, 0 ), 6 );
	EXPECT_EQ( Buffer(), "abcd...." );

	m_engine.ScriptReply( HexBytes( "01 02" ) );
	EXPECT_EQ( int( GetIClientUser().BLoggedOn() ), 1 );
}

TEST_F( Wire, AProxyOffersAtMost512MiB )
{
	m_engine.ScriptReply( HexBytes( "01 00000000" ) );
	GetIClientAppManager().GetInstalledApps( NULL, INT32_MAX );
	EXPECT_EQ( Hex( m_engine.LastRequest().substr( 10 ) ), "00000008" );
}

TEST_F( Wire, DataThatCannotBeSentFailsTheCallAndStoresNoEmptyFile )
{
	EXPECT_NE( GetIClientRemoteStorage().FileWrite( 0, k_eRootDefault, "save", NULL, 10 ), k_EResultOK );
	EXPECT_NE( GetIClientRemoteStorage().FileWrite( 0, k_eRootDefault, "save", "x", 513 << 20 ), k_EResultOK );
	EXPECT_EQ( m_engine.m_recorder.Take(), "" );
	EXPECT_EQ( m_game.Utils().GetConnectedUniverse(), 1 );
}

// 1.5 GB in all, without a callback poll that would free the thread's replies.
TEST_F( Wire, LargeRepliesDoNotPileUp )
{
	constexpr int k_cubFile = 50 * 1000 * 1000;
	constexpr int k_cMaxFilesInMemory = 5;
	CMemoryStorage storage( m_engine.m_recorder );
	m_engine.m_impls.m_pIClientRemoteStorage = &storage;
	const std::string strFile = RandomBytes( k_cubFile );
	ASSERT_EQ( GetIClientRemoteStorage().FileWrite( 0, k_eRootDefault, "level", strFile.data(), k_cubFile ), k_EResultOK );

	std::string strRead( k_cubFile, '\0' );
	uint64 cubBefore = g_pMemAllocTavok->GetStats().m_cubBlocks;
	for ( int i = 0; i < 2 * k_cMaxFilesInMemory; i++ )
	{
		ASSERT_EQ( GetIClientRemoteStorage().FileRead( 0, k_eRootDefault, "level", strRead.data(), k_cubFile ), k_cubFile );
		ASSERT_LT( g_pMemAllocTavok->GetStats().m_cubBlocks, cubBefore + uint64( k_cMaxFilesInMemory ) * k_cubFile );
	}
	EXPECT_TRUE( strRead == strFile );
}

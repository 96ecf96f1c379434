// A game server's set-up, logon and heartbeats, and its questions to the service.

#include "tests/clientdll/gameserver/serverworld.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/gameserver/contentserver.h"
#include "common/settings/deployment.h"
#include "core1/convar.h"
#include "public/client_capi.h"
#include "core1/KeyValues.h"
#include "core1/checksum_crc.h"

#include <filesystem>

namespace
{
struct GameServer : CServerWorld
{
	// Moves the clocks, and returns how many heartbeats the service has had in all.
	int HeartbeatsAfter( double flSeconds )
	{
		Advance( flSeconds );
		WaitForFrame();
		Settle();
		return std::stoi( Service( "count AMGameServerUpdate" ) );
	}

	// The calls that the interfaces of a game server and a content server have in common. The server must be logged on.
	static void ExpectSessionCallsWork( CClient &host, auto &server, CellID_t unCellID )
	{
		auto Level = [&] {
			ENetQOSLevel eLevel = eNetQOSLevelLow;
			OnEngine( [&] { eLevel = GTavokEngine().FindUser( host.GetUser() )->GetCMInterface().GetConnectionQoSLevel(); } );
			return eLevel;
		};
		const ENetQOSLevel eLevelBefore = Level();
		const uint32 hPriority = server.RaiseConnectionPriority( k_EConnectionPriorityHigh );
		EXPECT_NE( hPriority, 0u );
		EXPECT_EQ( Level(), eNetQOSLevelHigh );
		server.ResetConnectionPriority( hPriority );
		EXPECT_EQ( Level(), eLevelBefore );

		server.SetCellID( unCellID );
		EXPECT_EQ( host.Utils().GetCellID(), unCellID );
		EXPECT_EQ( server.GetHTavokUser(), host.GetUser() );

		EXPECT_EQ( server.GetLogonState(), k_ELogonStateLoggedOn );
		server.LogOff();
		host.WaitFor< TavokServersDisconnected_t >();
		EXPECT_EQ( server.GetLogonState(), k_ELogonStateNotLoggedOn );
	}
};
}  // namespace

TEST_F( GameServer, ADedicatedServerLogsOnOverUDPAndTellsTheServiceAllAboutItself )
{
	const std::string strID = Service( "account arena type=3" );
	ASSERT_TRUE( m_server.InitGameServer( 0x0A000001, 27020, 0xFFFF, k_EServerFlagSecure, k_nApp, "1.3" ) );
	m_server._SetBasicServerData( 0, true, "north", "harbour", 300, true, "Harbour Wars" );
	m_server._GSUpdateStatus( 0, 0, 2, "Harbour", "Harbour TV", "docks" );
	m_server.SetModDir( "mod" );
	m_server.SetSpectatorPort( 27021 );
	m_server.SetGameTags( "coop,hard" );
	m_server.SetGameData( "one" );
	m_server.SetGameData( "two" );
	const CTavokID idBot = m_server.CreateUnauthenticatedUserConnection();
	BConnect( Player( 1 ) );

	m_server.LogOn( "arena", "secret" );
	m_host.WaitFor< GSPolicyResponse_t >();
	EXPECT_EQ( Service( "session transport" ), "udp" );
	EXPECT_EQ( Decimal( m_server.GetTavokID() ), strID );
	EXPECT_TRUE( m_server.BLoggedOn() && m_server.BConnected() && m_server.BSecure() );
	EXPECT_EQ( Fields( 908, { "1", "2", "3", "4", "5", "6", "7" } ), "480 22 167772161 27020 mod 1.3 27020" );
	EXPECT_TRUE( std::filesystem::exists( BasePath( "logs/connection_log_27020.txt" ) ) );

	m_server.EnableHeartbeats( true );
	WaitForService( "get listed-servers", "1" );
	const std::string strIP = std::to_string( m_server.GetPublicIP() );
	EXPECT_EQ( Fields( 4331, { "1", "2", "3", "4", "5", "22", "6", "7", "8", "9", "10" } ),
		strID + " " + strIP + " 27020 27020 27021 Harbour 480 mod 1.3 harbour north" );
	EXPECT_EQ(
		Fields( 4331, { "12", "13", "14", "15", "16", "17", "18", "19", "20", "21" } ), "300 2 1 1 1 l two 2 coop,hard docks" );
	EXPECT_EQ( Fields( 4331, { "11#", "11[0].1", "11[1].1" } ), "2 " + Decimal( Player( 1 ) ) + " " + Decimal( idBot ) );

	m_server.EnableHeartbeats( false );
	WaitForService( "get listed-servers", "0" );
	EXPECT_EQ( Fields( 4332, { "1", "2", "3" } ), strID + " " + strIP + " 27020" );
}

TEST_F( GameServer, ASecondLogonLeavesTheSessionAsItIs )
{
	Service( "account arena type=3" );
	m_server.LogOn( "arena", "secret" );
	m_host.WaitFor< TavokServersConnected_t >();
	const CTavokID tavokID = m_server.GetTavokID();

	EXPECT_THAT(
		WarningsOf( [&] { m_server.LogOn( "other", "wrong" ); } ), HasSubstr( "LogOn called when we're already loggon on" ) );
	EXPECT_EQ( m_server.GetTavokID(), tavokID );
	Settle();
	EXPECT_EQ( Service( "count ClientLogonGameServer" ), "1" );
}

TEST_F( GameServer, BothKindsOfServerControlTheirSessionThroughAPipe )
{
	LogOn();
	m_server.TrackTavokUsageEvent( 5, "tree", 4 );
	WaitForMessages( "ClientTavokUsageEvent" );
	EXPECT_EQ( Fields( 842, { "u32@0" } ), "5" );
	ExpectSessionCallsWork( m_host, m_server, 41 );

	CClient host = CClient::Local( k_EAccountTypeContentServer );
	IClientContentServer &server = host.Get( &IClientEngine::GetIClientContentServer );
	server.LogOn( 12345 );
	host.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( server.GetTavokID(), CTavokID( 12345, 0, k_EUniverseBeta, k_EAccountTypeContentServer ) );
	ExpectSessionCallsWork( host, server, 42 );
}

TEST_F( GameServer, HeartbeatsComeAtTheIntervalAndTenSecondsAfterAChange )
{
	LogOn();
	m_server.EnableHeartbeats( true );
	EXPECT_EQ( HeartbeatsAfter( 0 ), 0 ) << "a server without a name";
	m_server.SetServerName( "Harbour" );
	EXPECT_EQ( HeartbeatsAfter( 0 ), 1 );

	// None of these is a change that the master servers would see.
	m_server.SetServerName( "Harbour" );
	m_server.SetRegion( NULL );
	m_server.SetPasswordProtected( false );
	m_server.SetKeyValue( "rule", "1" );
	m_server.SetModDir( "mod" );
	EXPECT_EQ( HeartbeatsAfter( 200 ), 1 );
	EXPECT_EQ( HeartbeatsAfter( 100 ), 2 );

	// The second change does not put the heartbeat off.
	m_server.SetMapName( "docks" );
	EXPECT_EQ( HeartbeatsAfter( 3 ), 2 );
	m_server.SetBotPlayerCount( 3 );
	EXPECT_EQ( HeartbeatsAfter( 7 ), 3 );
	EXPECT_EQ( Fields( 4331, { "21", "13" } ), "docks 3" );

	m_server.ForceHeartbeat();
	EXPECT_EQ( HeartbeatsAfter( 0 ), 4 );
	Service( "send GSStatusReply 1=1" );
	m_host.WaitFor< GSPolicyResponse_t >();
	EXPECT_EQ( HeartbeatsAfter( 0 ), 5 );

	m_server.SetHeartbeatInterval( 60 );
	EXPECT_EQ( HeartbeatsAfter( 60 ), 6 );
	m_server.SetHeartbeatInterval( -5 );
	EXPECT_EQ( HeartbeatsAfter( 200 ), 6 );
	EXPECT_EQ( HeartbeatsAfter( 100 ), 7 );
}

TEST_F( GameServer, OnlyAServerThatWasListedIsRemoved )
{
	Service( "mute GSStatusReply" );
	LogOn();
	m_server.EnableHeartbeats( true );
	m_server.EnableHeartbeats( false );
	Settle();
	EXPECT_EQ( Service( "count AMGameServerRemove" ), "0" );

	m_server.SetServerName( "Harbour" );
	m_server.EnableHeartbeats( true );
	EXPECT_EQ( HeartbeatsAfter( 0 ), 1 );
	m_server.EnableHeartbeats( false );
	m_server.EnableHeartbeats( false );
	EXPECT_EQ( HeartbeatsAfter( 400 ), 1 );
	EXPECT_EQ( Service( "count AMGameServerRemove" ), "1" );
}

TEST_F( GameServer, PropertiesThatAreTooLongAreCutAndEmptyOnesRefused )
{
	const std::string strLong( 3000, 'x' );
	using Setter_t = void ( IClientGameServer::* )( const char * );
	const std::tuple< Setter_t, const char *, const char * > rgCases[] = {
		{ &IClientGameServer::SetServerName, strLong.c_str(), "Server name 'xxx" },
		{ &IClientGameServer::SetServerName, "", "Empty server name" },
		{ &IClientGameServer::SetServerName, NULL, "Empty server name" },
		{ &IClientGameServer::SetGameDescription, NULL, "Game server passed empty GameDescription." },
		{ &IClientGameServer::SetProduct, "", "Game server passed empty product." },
		{ &IClientGameServer::SetSpectatorServerName, NULL, "NULL spectator server name" },
		{ &IClientGameServer::SetMapName, NULL, "NULL map name" },
		{ &IClientGameServer::SetMapName, "a map with a name of 32 letters.", "normalized to 'a map with a name of 32 letters'" },
		{ &IClientGameServer::SetGameTags, strLong.c_str(), "Game tags 'xxx" },
		{ &IClientGameServer::SetGameData, strLong.c_str(), "Game data 'xxx" },
		{ &IClientGameServer::SetGameData, strLong.c_str() + 1, "Game data 'xxx" },  // the same in all that is kept
		{ &IClientGameServer::SetModDir, strLong.c_str(), "SetModDir() - too long!" },
	};
	for ( const auto &[pfnSet, pchText, pchWarning] : rgCases )
		EXPECT_THAT( WarningsOf( std::bind( pfnSet, &m_server, pchText ) ), HasSubstr( pchWarning ) );
	EXPECT_THAT( WarningsOf( [&] { m_server.SetMaxPlayerCount( -5 ); } ), HasSubstr( "Assertion Failed: cPlayersMax >= 0" ) );

	LogOn();
	m_server.EnableHeartbeats( true );
	WaitForMessages( "AMGameServerUpdate" );
	EXPECT_EQ( Fields( 4331, { "22.size", "21.size", "20.size", "18.size", "19", "7.size", "12" } ), "63 31 127 2047 1 31 0" );
}

TEST_F( GameServer, AnOldGameThatNamesNoAppFindsItInAFileOrItsPipe )
{
	// Each row has a server of its own. Returns the app, flags and folder that the service is told.
	auto Served = [&]( AppId_t nPipeApp, const char *pchGameDir, uint32 unFlags, bool bLAN ) -> std::string {
		CClient host = CClient::Local( k_EAccountTypeAnonGameServer );
		IClientGameServer &server = host.Get( &IClientEngine::GetIClientGameServer );
		host.Utils().SetAppIDForCurrentPipe( nPipeApp, false );
		if ( !server._GSSetServerType( 0, unFlags, 0, k_usGamePort, 0, 0, pchGameDir, "1", bLAN ) )
			return "refused";

		server.LogOnAnonymous();
		host.WaitFor< GSPolicyResponse_t >();
		EXPECT_EQ( Fields( 908, { "1" } ), std::to_string( host.Utils().GetAppID() ) );
		return Fields( 908, { "1", "2", "5" } ) + " " + Service( "session transport" );
	};

	EXPECT_EQ( Served( 0, "mod", 0, false ), "refused" );
	EXPECT_EQ( Served( 500, "mod", 0x06, true ), "500 36 mod tcp" );
	WriteWholeFile( HomePath( "tavok_appid.txt" ), "510\n" );
	EXPECT_EQ( Served( 500, NULL, 0x26, false ), "510 6  udp" );
	WriteWholeFile( HomePath( "mod/tavok_appid.txt" ), "520\n" );
	EXPECT_EQ( Served( 500, "mod", 0, false ), "520 0 mod tcp" );

	EXPECT_FALSE( m_server.InitGameServer( 0, 1, 0, 0, 0, "9" ) );
	LogOn();
	EXPECT_EQ( Fields( 908, { "1", "4", "6" } ), "480 27015 1.2" );
}

TEST_F( GameServer, FallingBackOnAReservedAppAssertsAndGoesOn )
{
	OnEngine( [] { g_AppIDsNeverServed.SetValue( "500" ); } );
	CClient host = CClient::Local( k_EAccountTypeAnonGameServer );
	host.Utils().SetAppIDForCurrentPipe( 500, false );
	CSpewCapture spew;
	EXPECT_TRUE(
		host.Get( &IClientEngine::GetIClientGameServer )._GSSetServerType( 0, 0, 0, k_usGamePort, 0, 0, "", "1", false ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "reserved app 500" ) );
}

TEST_F( GameServer, TheFlatFunctionsRunAServerFromLogonToLogoff )
{
	Service( "set players=approve" );
	IClientGameServer *pServer = Tavok_GetGSHandle( m_host.GetUser(), m_host.GetPipe() );
	EXPECT_FALSE( Tavok_GSSetServerType( pServer, -1, 0, 0, 27030, "mod", "2.0" ) );
	EXPECT_TRUE( Tavok_GSSetServerType( pServer, 490, k_EServerFlagSecure, 0, 27030, "mod", "2.0" ) );
	EXPECT_TRUE( m_server.HandleIncomingPacket( "", 0, k_unPlayerIP, 1 ) ) << "the one port stays the game's own";
	EXPECT_TRUE( Tavok_GSUpdateStatus( pServer, 0, 0, 4, "Harbour", "docks" ) );

	Tavok_GSLogOn( pServer );
	m_host.WaitFor< GSPolicyResponse_t >();
	EXPECT_TRUE( Tavok_GSBLoggedOn( pServer ) && Tavok_GSBSecure( pServer ) );
	EXPECT_EQ( std::to_string( Tavok_GSGetTavokID( pServer ) ), Service( "session account-id" ) );
	m_server.EnableHeartbeats( true );
	WaitForMessages( "AMGameServerUpdate" );
	EXPECT_EQ( Fields( 4331, { "6", "3", "4", "5", "22", "21", "13" } ), "490 27030 27030 27030 Harbour docks 4" );

	EXPECT_TRUE( Tavok_GSSendTavok3UserConnect( pServer, Player( 1 ).ToUint64(), k_unPlayerIP, "token", 5 ) );
	EXPECT_EQ( m_host.WaitFor< GSUserApproved_t >().m_TavokID, Player( 1 ) );
	EXPECT_TRUE( Tavok_GSSendUserDisconnect( pServer, Player( 1 ).ToUint64(), 0 ) );
	WaitForService( "server-players", "-" );

	// Without the outside library no old-protocol player gets in.
	char rgchKey[16];
	uint32 cubKey = 0;
	EXPECT_FALSE( Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient( pServer, rgchKey, &cubKey, sizeof( rgchKey ) ) );
	EXPECT_FALSE( Tavok_GSSendTavok2UserConnect( pServer, 7, "accept 1 0", 10, k_unPlayerIP, 1, "token", 5 ) );

	Tavok_GSLogOff( pServer );
	m_host.WaitFor< TavokServersDisconnected_t >();
	EXPECT_FALSE( Tavok_GSBLoggedOn( pServer ) );
}

TEST_F( GameServer, LogsOnAgainRightAfterALogoff )
{
	LogOn();
	m_server.LogOff();
	m_server.LogOnAnonymous();
	m_host.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( m_host.TakeAll< TavokServersDisconnected_t >().size(), 1u );
}

TEST_F( GameServer, EachQuestionToTheServiceBringsItsRecord )
{
	const CTavokID idClan( std::stoull( Service( "clan rowers" ) ) );
	LogOn();

	Service( "once GSGetPlayStats reply GSGetPlayStatsResponse struct u32:1 u32:2 u32:3 u32:4" );
	m_server.GetGameplayStats();
	EXPECT_EQ( m_host.WaitForBytes( 207 ), Wire( 1, 2, 3, 4 ) );

	Service( "once GSGetReputation reply GSGetReputationResponse struct u32:1 u32:2 u8:3 u32:4 u16:5 u64:6 u32:7" );
	const auto reputation = m_host.WaitForResult< GSServerReputationResult_t >( m_server.GetServerReputation() );
	EXPECT_EQ( Wire( reputation ), Wire( 1, 2, 3, 4, 5, uint64( 6 ), 7 ) );

	EXPECT_EQ( m_host.WaitForResult< GSClanAssociationResult_t >( m_server.AssociateWithClan( idClan ) ).m_eResult, k_EResultOK );
	EXPECT_EQ( m_host.WaitForResult< GSClanAssociationResult_t >( m_server.AssociateWithClan( Player( 1 ) ) ).m_eResult, 8 );

	Service( "once GSComputeNewPlayerCompatibility reply GSComputeNewPlayerCompatibilityResponse 2=1 4=2 5=3 6=4" );
	const TavokAPICall_t hCall = m_server.ComputeNewPlayerCompatibility( Player( 1 ) );
	EXPECT_EQ( Wire( m_host.WaitForResult< GSPlayerCompatibilityResult_t >( hCall ) ), Wire( 1, 2, 3, 4, Player( 1 ) ) );
	EXPECT_EQ( m_host.WaitForBytes( 211 ), Wire( 1, 2, 3, 4, Player( 1 ) ) );
	EXPECT_EQ( Fields( 940, { "1" } ), Decimal( Player( 1 ) ) );

	const CTavokID idAlice( std::stoull( Service( "account alice" ) ) );
	for ( int nRank = 0; nRank <= 3; nRank++ )
	{
		Service( "clan-rank rowers alice " + std::to_string( nRank ) );
		EXPECT_TRUE( m_server.RequestUserGroupStatus( idAlice, idClan ) );
		EXPECT_EQ( m_host.WaitForBytes( 208 ), Wire( idAlice, idClan, nRank != 0, nRank == 1 || nRank == 2 ) );
	}
	EXPECT_FALSE( m_server.RequestUserGroupStatus( idClan, idClan ) );
	EXPECT_FALSE( m_server.RequestUserGroupStatus( idAlice, idAlice ) );
}

TEST_F( GameServer, AQuestionWithoutAReplyTellsWhyThereIsNone )
{
	auto ResultOfReputation = [&] {
		const TavokAPICall_t hCall = m_server.GetServerReputation();
		AdvanceUntil( [&] { return m_host.BHasCallback( 703 ); }, 60, 2 );
		m_host.TakeAllBytes( 703 );
		return m_host.WaitForResult< GSServerReputationResult_t >( hCall ).m_eResult;
	};
	auto ResultOfPlayStats = [&] {
		m_server.GetGameplayStats();
		AdvanceUntil( [&] { return m_host.BHasCallback( 207 ); }, 60, 2 );
		return m_host.WaitFor< GSGameplayStatsResult_t >().m_eResult;
	};
	EXPECT_EQ( ResultOfReputation(), k_EResultNoConnection );
	EXPECT_EQ( ResultOfPlayStats(), k_EResultFail );

	LogOn();
	Service( "mute GSGetPlayStatsResponse 937" );
	EXPECT_EQ( ResultOfReputation(), k_EResultTimeout );
	EXPECT_EQ( ResultOfPlayStats(), k_EResultTimeout );

	Service( "once GSGetPlayStats reply ClientLoggedOff 1=6" );
	m_server.GetGameplayStats();
	EXPECT_EQ( m_host.WaitFor< GSGameplayStatsResult_t >().m_eResult, k_EResultNotLoggedOn );
	m_host.WaitFor< TavokServersDisconnected_t >();
}

TEST_F( GameServer, ARestartIsRequestedOnceAndOnlyByARejection )
{
	LogOn();
	Service( "send GameServerOutOfDate 2=0" );
	Settle();
	EXPECT_FALSE( m_server.WasRestartRequested() );

	Service( "batch { 6407 2=1 } { 6407 2=0 }" );
	Settle();
	EXPECT_TRUE( m_server.WasRestartRequested() );
	EXPECT_FALSE( m_server.WasRestartRequested() );
}

TEST_F( GameServer, TheHardwareSurveyGoesOutAsAUsageEvent )
{
	m_server.SetModDir( "mod" );
	Service( "amend ClientLogOnResponse 4=0x0A000001" );
	OnEngine( [] { GTavokEngine().SetIPCountry( "DE" ); } );
	LogOn();
	Service( "send GSPerformHardwareSurvey struct u32:0" );
	WaitForMessages( "ClientTavokUsageEvent" );
	EXPECT_EQ( Fields( 842, { "u32@0" } ), "2" );

	const std::string strTree = GetService().AskBytes( "bytes ClientTavokUsageEvent -1" ).substr( 8 );
	CUtlBuffer buf( DATA( strTree ), CUtlBuffer::READ_ONLY );
	KeyValues survey( "" );
	ASSERT_TRUE( survey.ReadAsBinary( buf ) );
	std::string strKeys = survey.GetName();
	for ( KeyValues *pKey = survey.GetFirstSubKey(); pKey; pKey = pKey->GetNextKey() )
		strKeys += std::string( " " ) + pKey->GetName();
	EXPECT_EQ( strKeys,
		"SurveyData SurveyType version machineid country CPUVendor CPUSpeed PhysicalProcessors LogicalProcessors HyperThreading "
		"FCMOV SSE2 SSE3 SSE4 SSE41 SSE42 SSE4a TotalRAM FreeRAM OSVersion Is64BitOS OSType OSDetails CRTVersion appid gamedir "
		"IsBehindNAT" );
	EXPECT_EQ( uint32( survey.GetUint64( "machineid" ) ), CRC32_ProcessSingleBuffer( "\x01\0\0\x0A", 4 ) );
	EXPECT_EQ( survey.GetInt( "country" ), 'D' | 'E' << 8 );
	EXPECT_EQ( survey.GetInt( "appid" ), 480 );
	EXPECT_STREQ( survey.GetString( "gamedir" ), "mod" );
	EXPECT_EQ( survey.GetInt( "IsBehindNAT" ), 1 );
}

TEST_F( GameServer, AClientUserIgnoresAMessageForGameServers )
{
	Service( "account alice" );
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	CSpewCapture spew;
	Service( "send GSApprove 1=u64:5" );
	Settle();
	EXPECT_THAT( spew.Take(), HasSubstr( "CGSClientJob started for msg of type" ) );
	EXPECT_FALSE( ui.BHasCallback( GSUserApproved_t::k_iCallback ) );
}

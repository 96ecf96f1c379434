#include "clientdll/engine/config/configstore.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/sessiontickets.h"
#include "public/callbacks/auth.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/user/userworld.h"

#include <filesystem>

namespace
{
struct Probe_t
{
	static constexpr int k_iCallback = 9001;
	int32 m_nValue = 0;
};

struct Listener_t
{
	explicit Listener_t( HTavokUser hUser ) : m_callback( hUser, this, &Listener_t::OnProbe ) {}
	void OnProbe( Probe_t *pProbe ) { m_vecHeard.push_back( pProbe->m_nValue ); }

	std::vector< int > m_vecHeard;
	CInternalCallback< Listener_t, Probe_t > m_callback;
};

std::vector< int > TakeProbes( CClient &client )
{
	std::vector< int > vecValues;
	for ( const Probe_t &probe : client.TakeAll< Probe_t >() )
		vecValues.push_back( probe.m_nValue );
	return vecValues;
}

// The engine's handle of an app's pipe: a small serial number above a small index.
HTavokPipe FindServerPipe( AppId_t nAppID )
{
	for ( int i = 0; i < 256; i++ )
	{
		if ( HTavokPipe hPipe = i / 16 << 16 | i % 16; GTavokEngine().GetAppIDForPipe( hPipe ) == nAppID )
			return hPipe;
	}
	return k_hTavokPipeInvalid;
}

template < class... T >
std::string Bytes( T... values )
{
	return ( std::string( reinterpret_cast< const char * >( &values ), sizeof( values ) ) + ... );
}

std::string Section( const std::string &strContent )
{
	return Bytes( uint32( strContent.size() ) ) + strContent;
}

std::string EventFile( int nAccountID )
{
	return HomePath( "config/tavokevents_" + std::to_string( nAccountID ) + ".pkv" );
}

constexpr CGameID k_otherGame = CGameID::FromAppID( 490 );

class BaseUser : public CUserWorld
{};

class AuthList : public CUserWorld
{
protected:
	// The tests play the service's answers themselves.
	AuthList()
	{
		Service( "on ClientAuthList silence" );
		LogOn( "alice" );
		Advance( 0.1 );
		Settle();
	}

	// Makes a change, and waits for the list that reports it.
	void Change( const std::function< void( CSessionTickets & ) > &fn )
	{
		Service( "forget" );
		OnUser( [&]( CUser &user ) { fn( user.GetSessionTickets() ); } );
		WaitForMessages( "ClientAuthList" );
	}

	std::string Listed( const std::string &strField ) { return Service( "field ClientAuthList -1 " + strField ); }

	// The service knows the ticket by its first nine bytes.
	static HAuthTicket Add(
		CSessionTickets &tickets, EAuthTicketState eState, const char *pchTicket, CGameID gameID, CTavokID tavokID = {} )
	{
		HAuthTicket hTicket = k_hAuthTicketInvalid;
		tickets.AddClientAuthInstance( eState, gameID, pchTicket, strlen( pchTicket ), 9, tavokID, &hTicket );
		return hTicket;
	}

	static constexpr uint32 k_unCRC = 0xCBF43926;  // of "123456789"
};

class UsageEvents : public testing::Test, public CWorld
{
protected:
	// Makes the user that of an account, without a logon.
	static void BecomeOffline( CClient &client, uint32 unAccountID )
	{
		client.Utils().SetOfflineMode( true );
		client.User().LogOn( false, CTavokID( unAccountID, k_EUniverseBeta, k_EAccountTypeIndividual ) );
	}

	std::string UsageLog()
	{
		Settle();
		std::istringstream log( Service( "log" ) );
		std::string strLog;
		for ( std::string strID; log >> strID; )
			strLog += strID == "842" || strID == "747" ? strID + ' ' : "";
		return strLog;
	}

	const std::string m_strAlice = Service( "account alice" ), m_strBob = Service( "account bob" );
};
}  // namespace

TEST_F( BaseUser, EachWayOfPostingReachesItsPipesOnce )
{
	CClient game10 = m_ui.NewPipe( 10 ), game20 = m_ui.NewPipe( 20 );
	OnUser( [&]( CBaseUser &user ) {
		const HTavokPipe hGame10 = FindServerPipe( 10 );
		Listener_t listener( m_ui.GetUser() );
		user.AddServerPipe( hGame10 );
		user.PostCallbackToAll( Probe_t{ 1 } );
		user.RemoveServerPipe( hGame10 );
		user.PostCallbackToUI( Probe_t{ 2 } );
		EXPECT_TRUE( user.PostCallbackToApp( 20, Probe_t{ 3 } ) );
		EXPECT_FALSE( user.PostCallbackToApp( 30, Probe_t{ 4 } ) );
		EXPECT_TRUE( user.PostCallbackToPipe( hGame10, Probe_t{ 5 } ) );
		EXPECT_FALSE( CBaseUser( 99 ).PostCallbackToPipe( hGame10, Probe_t{ 6 } ) );
		user.PostInternalCallback( Probe_t{ 7 } );
		EXPECT_THAT( listener.m_vecHeard, ElementsAre( 1, 2, 7 ) );
	} );
	EXPECT_THAT( TakeProbes( m_ui ), ElementsAre( 1, 2 ) );
	EXPECT_THAT( TakeProbes( game10 ), ElementsAre( 1, 5 ) );
	EXPECT_THAT( TakeProbes( game20 ), ElementsAre( 1, 3 ) );
}

TEST_F( BaseUser, ACallIsCompletedByItsJobOrAsAFailureIfThatNeverRuns )
{
	class CProbeJob : public CBaseAPIJob
	{
		using CBaseAPIJob::CBaseAPIJob;
		bool BYieldingRunAPIJob() override
		{
			PostAPIResult( Probe_t{ 7 } );
			return true;
		}
	};

	CClient game = m_ui.NewPipe( 10 );
	TavokAPICall_t hRun = 0, hUnrun = 0;
	OnUser( [&]( CBaseUser &user ) {
		CProbeJob *pRun = new CProbeJob( &user ), *pUnrun = new CProbeJob( &user );
		hRun = user.StartAPIJob( pRun );
		hUnrun = pUnrun->GetJobID();
		pRun->SetHTavokPipe( FindServerPipe( 10 ) );
		pUnrun->SetHTavokPipe( FindServerPipe( 10 ) );
		CJob::DeleteJob( pUnrun );
	} );

	EXPECT_EQ( game.WaitFor< TavokAPICallCompleted_t >().m_hAsyncCall, hUnrun );
	Probe_t probe;
	bool bFailed = false;
	game.Utils().GetAPICallResult( hUnrun, &probe, sizeof( probe ), Probe_t::k_iCallback, &bFailed );
	EXPECT_TRUE( bFailed );
	EXPECT_EQ( game.WaitForResult< Probe_t >( hRun ).m_nValue, 7 );
}

TEST_F( BaseUser, LobbyCallbacksAreLoggedOnRequest )
{
	CSpewCapture spew;
	const std::string strCreated = Bytes( int32( -2 ), m_idAlice );
	auto Post = [&]( int iCallback ) {
		OnUser( [&]( CUser &user ) { user.PostCallbackToPipe( 0, { iCallback, strCreated.data(), 12 } ); } );
		return spew.Take();
	};
	EXPECT_EQ( Post( 513 ), "" );
	static_cast< ConVar * >( FindConCommandBase( "log_matchmaking_callbacks" ) )->SetValue( 1 );
	EXPECT_EQ( Post( 513 ), "callback LobbyCreated_t: m_ulTavokIDLobby=[U:2:1001] m_eResult=-2\n" );
	EXPECT_EQ( Post( 510 ), "callback LobbyMatchList_t: m_nLobbiesMatching=-2\n" );
	EXPECT_THAT( Post( 504 ), HasSubstr( "m_EChatRoomEnterResponse=0\n" ) );  // beyond this payload
	EXPECT_EQ( Post( 101 ), "" );
}

TEST_F( BaseUser, SettingsLieUnderTheirSectionInTheLocalStore )
{
	LogOn( "alice" );
	OnUser( [&]( CBaseUser &user ) {
		CConfigStore &store = user.GetConfigStore();
		EXPECT_TRUE( user.SetUserConfigInt( k_EUserConfigSectionDepots, "7\\n", 3 ) );
		EXPECT_EQ( store.GetInt( k_EConfigStoreUserLocal, "depots_beta/7/n", 0 ), 3 );
		EXPECT_FALSE( user.SetUserConfigInt( EUserConfigSection( 6 ), "n", 3 ) );

		char rgchValue[4] = "old";
		EXPECT_FALSE( user.GetUserConfigString( k_EUserConfigSectionApps, "s", rgchValue, 4 ) );
		EXPECT_STREQ( rgchValue, "old" );
		EXPECT_TRUE( user.SetUserConfigString( k_EUserConfigSectionApps, std::string( 2000, 'k' ).c_str(), "longer" ) );
		EXPECT_TRUE( user.GetUserConfigString( k_EUserConfigSectionApps, std::string( 1018, 'k' ).c_str(), rgchValue, 4 ) );
		EXPECT_STREQ( rgchValue, "lon" );

		uint32 cubValue = sizeof( rgchValue );
		EXPECT_TRUE( user.SetUserConfigBinary( k_EUserConfigSectionCache, "b", "123456", 6 ) );
		EXPECT_FALSE( user.BGetUserConfigBinary( k_EUserConfigSectionCache, "b", rgchValue, &cubValue ) );
		EXPECT_EQ( cubValue, 6u );
	} );
}

TEST_F( BaseUser, IntroducerDataGoesOutWhileLoggedOnAndIfItFits )
{
	const std::string strData( 1451, 'x' );
	OnUser( [&]( CUser &user ) { user.SendMsgWithPayload( 1, strData.data(), 5 ); } );
	LogOn( "alice" );
	CSpewCapture spew;
	OnUser( [&]( CUser &user ) {
		user.SendMsgWithPayload( 2, strData.data(), 1450 );
		user.SendMsgWithPayload( 2, strData.data(), 1451 );
	} );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubDataLen <= sizeof( body.m_Data )" ) );
	Settle();
	EXPECT_EQ( Service( "count ClientP2PIntroducerMessage" ), "1" );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientP2PIntroducerMessage 0" ),
		Bytes( m_idAlice, 2u ) + strData.substr( 1 ) + Bytes( 1450u ) );
}

TEST_F( BaseUser, ChecksTheFormOfATicket )
{
	constexpr CTavokID k_idServer( 7, k_EUniverseBeta, k_EAccountTypeGameServer );
	constexpr CTavokID k_idBlank( 0, 0, k_EUniverseBeta, k_EAccountTypeAnonGameServer );
	auto Header = []( CTavokID idIssuer, AppId_t nAppID, EUniverse eUniverse ) {
		return Bytes( 1u, 1u, idIssuer, 0u, 0u, nAppID, eUniverse );
	};
	auto OfServer = []( const std::string &strHeader ) { return Section( "" ) + Section( strHeader ) + Section( "" ); };
	const std::string strHeader = Header( k_idServer, 480, k_EUniverseBeta );
	const std::string strPlayer = Section( "token" ) + Section( "header" );

	const struct
	{
		std::string m_strTicket;
		CTavokID m_idClaimed;
		int m_nResult;
		uint32 m_cubReported = 0;
		CTavokID m_idOwner = {};
	} rgCases[] = {
		{ OfServer( strHeader + std::string( 20, 'x' ) ), k_idServer, 0, 60, k_idServer },
		{ OfServer( strHeader ), k_idServer, 0, 40, k_idServer },
		{ OfServer( strHeader.substr( 0, 31 ) ), k_idServer, 1 },
		{ OfServer( strHeader ), m_idBob, 1 },
		{ OfServer( Header( k_idServer, 481, k_EUniversePublic ) ), k_idServer, 4 },
		{ OfServer( Header( k_idServer, 480, k_EUniversePublic ) ), k_idServer, 1 },
		{ OfServer( Header( m_idBob, 480, k_EUniverseBeta ) ), k_idServer, 1 },
		{ OfServer( Header( k_idBlank, 480, k_EUniverseBeta ) ), k_idServer, 5 },
		{ strPlayer + Section( Bytes( m_idAlice ) ), m_idBob, 0, 19, m_idAlice },
		{ strPlayer + Section( "other" ), m_idBob, 0, 19, m_idBob },
		{ strPlayer + Section( "" ), m_idBob, 1 },
		{ Section( "token" ) + Section( "" ) + Section( "other" ), m_idBob, 1 },
		{ Bytes( 0xFFFFFFFCu ) + strPlayer, m_idBob, 1 },
		{ Section( "token" ) + Bytes( 0xFFFFFFFFu, 1u, 1u ), m_idBob, 1 },
		{ strPlayer + Bytes( 0xFFFFFFFFu, 1u ), m_idBob, 1 },
	};
	OnUser( [&]( CUser &user ) {
		for ( const auto &test : rgCases )
		{
			SCOPED_TRACE( &test - rgCases );
			uint32 cubReported = 0;
			CTavokID idOwner;
			auto Validate = [&]( size_t cub ) {
				std::vector< char > vecExact( test.m_strTicket.begin(), test.m_strTicket.begin() + cub );
				return user.GetSessionTickets().ValidateAuthSessionTicket(
					k_game, vecExact.data(), cub, &cubReported, &idOwner, test.m_idClaimed );
			};
			for ( size_t cub = 0; cub < test.m_strTicket.size(); cub++ )
				EXPECT_NE( Validate( cub ), k_EBeginAuthSessionResultOK ) << "cut to " << cub;
			EXPECT_EQ( Validate( test.m_strTicket.size() ), test.m_nResult );
			EXPECT_EQ( test.m_nResult == 0 ? cubReported : 0, test.m_cubReported );
			EXPECT_EQ( idOwner, test.m_idOwner );
		}
	} );
}

TEST_F( BaseUser, RemembersTheLastHundredTickets )
{
	OnUser( []( CUser &user ) {
		auto BAdd = [&]( int nTicket ) { return user.GetSessionTickets().BAddTicketCRC( &nTicket, sizeof( nTicket ) ); };
		for ( int nTicket = 0; nTicket < 102; nTicket++ )
			EXPECT_TRUE( BAdd( nTicket ) );
		EXPECT_FALSE( BAdd( 101 ) );
		EXPECT_FALSE( BAdd( 2 ) );
		EXPECT_TRUE( BAdd( 1 ) );
		EXPECT_TRUE( BAdd( 2 ) );
	} );
}

TEST_F( AuthList, CarriesEveryRecordAndKeepsAnAppUntilItsEndIsAcknowledged )
{
	Change( [&]( CSessionTickets &tickets ) {
		EXPECT_EQ( Add( tickets, k_EAuthTicketStateIssued, "123456789trailer", k_game ), 2u );
		EXPECT_EQ( Add( tickets, k_EAuthTicketStateValidating, "abcdefghi", k_otherGame, m_idBob ), 3u );
		EXPECT_EQ( Add( tickets, k_EAuthTicketStateValidating, "ABCDEFGHI", k_otherGame, m_idBob ), k_hAuthTicketInvalid );
		tickets.OnAuthListRequested( 77 );
		tickets.RaiseLastRequestSeqFromServer( 9 );
		tickets.RaiseLastRequestSeqFromServer( 0x80000000 );
	} );
	EXPECT_EQ( Listed( "4#" ), "2" );
	EXPECT_EQ( Listed( "4[0].2" ), "4294967295" );
	EXPECT_EQ( Listed( "4[0].6" ), std::to_string( k_unCRC ) );
	EXPECT_EQ( Listed( "4[0].7" ), "123456789" );
	EXPECT_EQ( Listed( "4[1].1" ), "1" );
	EXPECT_EQ( Listed( "4[1].3" ), std::to_string( m_idBob.ToUint64() ) );
	EXPECT_EQ( Listed( "4[1].4" ), "490" );
	EXPECT_EQ( Listed( "1" ) + ' ' + Listed( "2" ) + ' ' + Listed( "3" ), "10 77 9" );
	const int nSequence = std::stoi( Listed( "6" ) );

	Change( [&]( CSessionTickets &tickets ) { tickets.EndAuthSession( m_idBob, k_otherGame ); } );
	EXPECT_EQ( Listed( "4#" ) + ' ' + Listed( "5#" ) + ' ' + Listed( "2" ), "1 2 0" );
	EXPECT_EQ( std::stoi( Listed( "6" ) ), nSequence + 1 );

	Change( [&]( CSessionTickets &tickets ) {
		tickets.RemoveAuthAppIdIfUnused( 480 );
		tickets.RemoveAuthAppIdIfUnused( 490 );
		tickets.CancelAuthTicket( 2, k_game );
	} );
	EXPECT_EQ( Listed( "4#" ) + ' ' + Listed( "5#" ) + ' ' + Listed( "5" ), "0 1 480" );
}

TEST_F( AuthList, AnIssuedTicketIsAcknowledgedOnceAndFollowsItsVerdict )
{
	OnUser( [&]( CUser &user ) {
		CSessionTickets &tickets = user.GetSessionTickets();
		HAuthTicket hFirst = Add( tickets, k_EAuthTicketStateIssued, "123456789", k_game );
		Add( tickets, k_EAuthTicketStateValidating, "123456789", k_game, m_idAlice );
		tickets.OnClientAuthListAcked( k_unCRC );
		tickets.OnClientAuthListAcked( k_unCRC );
		tickets.EndAuthSession( m_idAlice, k_game );

		HAuthTicket hSecond = Add( tickets, k_EAuthTicketStateIssued, "123456789", k_game );
		EXPECT_TRUE( tickets.BUpdateClientAuthInstances( m_idBob, k_EAuthTicketStateIssuedInUse, 0, k_unCRC ) );
		EXPECT_FALSE( tickets.BUpdateClientAuthInstances( m_idBob, k_EAuthTicketStateIssuedInUse, 0, k_unCRC ) );
		EXPECT_FALSE( tickets.BUpdateClientAuthInstances( m_idBob, k_EAuthTicketStateIssuedInUse, 1, k_unCRC + 1 ) );
		EXPECT_EQ( tickets.CancelAuthTicket( hFirst, k_game ), CTavokID() );
		EXPECT_EQ( tickets.CancelAuthTicket( hFirst, k_game ), CTavokID() );
		EXPECT_EQ( tickets.CancelAuthTicket( hSecond, k_game ), m_idBob );
	} );
	std::vector< GetAuthSessionTicketResponse_t > vecAcks = m_ui.TakeAll< GetAuthSessionTicketResponse_t >();
	ASSERT_EQ( vecAcks.size(), 1u );
	EXPECT_EQ( vecAcks[0].m_hAuthTicket, 2u );
	EXPECT_EQ( vecAcks[0].m_eResult, k_EResultOK );
}

TEST_F( AuthList, AnotherAccountDoesNotReportTheTicketsOfTheFormer )
{
	Change( [&]( CSessionTickets &tickets ) {
		Add( tickets, k_EAuthTicketStateIssued, "123456789", k_game );
		Add( tickets, k_EAuthTicketStateValidating, "abcdefghi", k_otherGame, m_idBob );
	} );
	m_ui.LogOff();
	Service( "forget" );
	LogOn( "alice" );
	WaitForMessages( "ClientAuthList" );
	EXPECT_EQ( Listed( "4#" ), "2" );

	m_ui.LogOff();
	Service( "forget" );
	LogOn( "bob" );
	WaitForMessages( "ClientAuthList" );
	EXPECT_EQ( Listed( "4#" ) + ' ' + Listed( "4.7" ), "1 abcdefghi" );
}

TEST_F( UsageEvents, ThoseOfTwoOfflineProcessesArriveInOrderAtTheNextLogon )
{
	for ( uint32 eEvent : { 1, 2 } )
	{
		RunHostProcess(
			[]( uint32 eEvent ) {
				CClient client = CClient::Local();
				BecomeOffline( client, 1001 );
				client.User().TrackTavokUsageEvent( eEvent, "\0\x12plain", 7 );
				client.User().TrackAppUsageEvent( k_game, eEvent + 10, eEvent == 1 ? "plain" : NULL );
			},
			eEvent );
	}
	EXPECT_THAT( ReadWholeFile( EventFile( 1001 ) ), Not( HasSubstr( "plain" ) ) );

	CClient client = CClient::Local();
	client.LogOn( "alice" );
	client.User().TrackTavokUsageEvent( 3, NULL, 0 );
	EXPECT_EQ( UsageLog(), "842 747 842 747 842 " );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientTavokUsageEvent 0" ), Bytes( 1, 7 ) + std::string( "\0\x12plain", 7 ) );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientAppUsageEvent 0" ), Bytes( 11, k_game, true ) + "plain" + '\0' );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientAppUsageEvent 1" ), Bytes( 12, k_game, true ) + '\0' );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientTavokUsageEvent 2" ), Bytes( 3, 0 ) );
	EXPECT_FALSE( std::filesystem::exists( EventFile( 1001 ) ) );
}

TEST_F( UsageEvents, EachAccountSendsItsOwnAndADamagedFileIsDropped )
{
	CClient client = CClient::Local();
	for ( uint32 unAccountID : { 1001, 1002, 1001 } )
	{
		BecomeOffline( client, unAccountID );
		client.User().TrackTavokUsageEvent( unAccountID, NULL, 0 );
	}
	client.Utils().SetOfflineMode( false );
	client.LogOn( "alice" );
	EXPECT_EQ( UsageLog(), "842 842 " );
	EXPECT_EQ(
		Service( "field ClientTavokUsageEvent 0 u32@0" ) + ' ' + Service( "field ClientTavokUsageEvent 1 u32@0" ), "1001 1001" );
	client.LogOff();

	const std::string strQueue = ReadWholeFile( EventFile( 1002 ) );
	WriteWholeFile( EventFile( 1002 ), strQueue.substr( 0, strQueue.size() - 6 ) );
	CSpewCapture spew;
	client.LogOn( "bob" );
	EXPECT_EQ( UsageLog(), "842 842 " );
	EXPECT_FALSE( std::filesystem::exists( EventFile( 1002 ) ) );
}

TEST_F( UsageEvents, ElementsOfTheInterfaceAreReportedOnceAfterALogon )
{
	auto ElementsIn = [&]( int iReport ) {
		std::string strBody = GetService().AskBytes( "bytes ClientTavokUsageEvent " + std::to_string( iReport ) );
		EXPECT_EQ( strBody.substr( 0, 4 ), Bytes( 5 ) );
		CKeyValuesAutoDelete pkvStats( KeyValues::CreateFromBinary( strBody.data() + 8, strBody.size() - 8 ) );
		std::vector< std::string > vecElements;
		for ( KeyValues *pkv = pkvStats->GetFirstSubKey(); pkv; pkv = pkv->GetNextKey() )
			vecElements.push_back( pkv->GetString() );
		return vecElements;
	};

	CClient client = CClient::Local();
	for ( const char *pchElement : { "Library\\Games\\Details", "library\\games", "\\Odd", "" } )
		client.User().TrackTavokGUIUsage( pchElement );
	Advance( 301 );
	client.LogOn( "alice" );
	Advance( 200 );
	EXPECT_EQ( UsageLog(), "" );
	Advance( 101 );
	WaitForMessages( "ClientTavokUsageEvent" );
	EXPECT_THAT(
		ElementsIn( 0 ), testing::UnorderedElementsAre( "Library", "Library\\Games", "Library\\Games\\Details", "\\Odd" ) );

	client.User().TrackTavokGUIUsage( "LIBRARY\\Tools" );
	Advance( 301 );
	WaitForMessages( "ClientTavokUsageEvent", 2 );
	EXPECT_THAT( ElementsIn( 1 ), ElementsAre( "LIBRARY\\Tools" ) );
}

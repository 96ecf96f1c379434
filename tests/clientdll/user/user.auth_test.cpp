#include "public/callbacks/auth.h"
#include "tests/clientdll/user/userworld.h"

#include <filesystem>

namespace
{
constexpr CTavokID k_idServer( 7, k_EUniverseBeta, k_EAccountTypeGameServer );

template < class T >
std::string Bytes( T value )
{
	return std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) );
}

class UserAuth : public CUserWorld
{
protected:
	void LogOnWithTokens( const std::string &strTokens )
	{
		Service( "set tokens=0" );
		LogOn( "alice" );
		SendTokens( strTokens );
	}

	void SendTokens( const std::string &strFields )
	{
		Service( "send ClientGameConnectTokens " + strFields );
		Settle();
	}

	std::string Ticket( int cubRoom = 100, HAuthTicket *phTicket = NULL )
	{
		std::string strTicket( cubRoom, '\0' );
		uint32 cubTicket = 0;
		HAuthTicket hTicket = m_game.User().GetAuthSessionTicket( strTicket.data(), cubRoom, &cubTicket );
		EXPECT_EQ( hTicket != k_hAuthTicketInvalid, cubTicket != 0 );
		if ( phTicket )
			*phTicket = hTicket;
		return strTicket.substr( 0, cubTicket );
	}

	std::string Blob( int cubRoom = 100 )
	{
		std::string strBlob( cubRoom, '\0' );
		strBlob.resize( m_game.User().InitiateGameConnection( strBlob.data(), cubRoom, CTavokID( 1 ), k_game, 9, 27015, true ) );
		return strBlob;
	}

	std::string OldBlob( int cubRoom = 100, const std::string &strKey = "" )
	{
		std::string strBlob( cubRoom, '\0' );
		strBlob.resize( m_game.User().InitiateGameConnectionOld(
			strBlob.data(), cubRoom, k_idServer, k_game, 9, 27015, false, strKey.data(), strKey.size() ) );
		return strBlob;
	}

	// A field of the first game in the next report of the games played.
	std::string NextReported( const std::string &strField )
	{
		WaitForMessages( "ClientGamesPlayedWithDataBlob", ++m_cReports );
		return Service( "field ClientGamesPlayedWithDataBlob -1 1[0]." + strField );
	}

	CClient m_game = m_ui.NewPipe( 480 );
	int m_cReports = 0;
};
}  // namespace

TEST_F( UserAuth, APlayerOnAnotherMachineHasTheTicketConfirmed )
{
	LogOn( "alice" );
	HAuthTicket hTicket = k_hAuthTicketInvalid;
	const std::string strTicket = Ticket( 100, &hTicket );
	EXPECT_EQ( m_game.WaitFor< GetAuthSessionTicketResponse_t >().m_hAuthTicket, hTicket );

	CHostProcess bob(
		[]( std::string strTicket, CTavokID idAlice ) {
			UseMachine( "bob" );
			CClient ui = CClient::Global();
			ui.LogOn( "bob" );
			CClient game = ui.NewPipe( 480 );
			auto Begin = [&]( CTavokID id ) { return game.User().BeginAuthSession( strTicket.data(), strTicket.size(), id ); };

			EXPECT_EQ( Begin( ui.User().GetTavokID() ), k_EBeginAuthSessionResultInvalidTicket );
			EXPECT_EQ( Begin( idAlice ), k_EBeginAuthSessionResultOK );
			EXPECT_EQ( Begin( idAlice ), k_EBeginAuthSessionResultDuplicateRequest );
			EXPECT_EQ( game.WaitForBytes( 143 ), Bytes( idAlice ) + Bytes( 0 ) );
			TellParent( "confirmed" );

			EXPECT_EQ( game.WaitForBytes( 143 ), Bytes( idAlice ) + Bytes( 2 ) );  // cancelled
			game.User().EndAuthSession( idAlice );
			HearParent();
		},
		strTicket, m_idAlice );
	ASSERT_EQ( bob.Hear(), "confirmed" );
	EXPECT_EQ( Service( "@bob field ClientAuthList -1 4[0].6" ), Service( "@alice field ClientAuthList -1 4[0].6" ) );

	// The list without tickets still names the app. Once the service has acknowledged that, the next one does not.
	m_game.User().CancelAuthTicket( hTicket );
	WaitForService( "@alice field ClientAuthList -1 4#", "0" );
	EXPECT_EQ( Service( "@alice field ClientAuthList -1 5" ), "480" );
	Settle( "@alice" );
	Service( "@alice send 5431 struct u32:5" );
	WaitForService( "@alice field ClientAuthList -1 5#", "0" );

	WaitForService( "@bob field ClientAuthList -1 4#", "0" );
	bob.Join();
}

TEST_F( UserAuth, TicketAndBlobEndWithTheOwnerAndNeedRoomForThat )
{
	LogOnWithTokens( "" );
	const std::string strOwner = Bytes( 8 ) + Bytes( m_idAlice );
	EXPECT_EQ( Ticket( 47 ), "" );
	const std::string strTicket = Ticket( 48 );
	ASSERT_EQ( strTicket.size(), 48u );
	EXPECT_EQ( strTicket.substr( 0, 20 ), Bytes( 4 ) + Bytes( 0 ) + Bytes( 24 ) + Bytes( 1 ) + Bytes( 2 ) );
	EXPECT_EQ( strTicket.substr( 24, 4 ), Bytes( 0x7F000001 ) );
	EXPECT_EQ( strTicket.substr( 36 ), strOwner );
	EXPECT_NE( Ticket(), strTicket );

	// The service gets the ticket without its owner.
	WaitForMessages( "ClientAuthList" );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientAuthList 0 4[0].7" ), strTicket.substr( 0, 36 ) );

	SendTokens( "2=token" );
	EXPECT_EQ( Blob( 20 ), "" );
	EXPECT_EQ( Blob( 21 ), Bytes( 5 ) + "token" + strOwner );
	EXPECT_EQ( OldBlob( 0 ), "" );
	EXPECT_EQ( OldBlob( 4 ), "" );
	EXPECT_EQ( OldBlob( 5 ), "token" );
	EXPECT_EQ( OldBlob( 12, "key" ), "" );
	EXPECT_EQ( OldBlob( 13, "key" ), Bytes( 42 ) + Bytes( 5 ) + "token" );
}

TEST_F( UserAuth, TheOlderLibrarysTicketGetsTheRoomThatIsLeft )
{
	std::filesystem::create_symlink( BuiltPath( "standins/libtavok.so" ), HomePath( "libtavok.so" ) );
	LogOnWithTokens( "2=token" );
	EXPECT_EQ( OldBlob( 16, "key" ), Bytes( 42 ) + Bytes( 5 ) + "token" + "yek" );

	CSpewCapture spew;
	EXPECT_EQ( OldBlob( 15, "key" ), "" );
	EXPECT_THAT( spew.Take(), HasSubstr( "TavokGetEncryptedUserIDTicket failed (25)\n  reason--buffer too small" ) );
	EXPECT_EQ( OldBlob( 4000, std::string( 2048, 'k' ) ), "" );
	EXPECT_THAT( spew.Take(), HasSubstr( "tavokkeybuffersize is bogus (2048)" ) );
}

TEST_F( UserAuth, UsesTokensOldestFirstAndTheLastOneAgain )
{
	auto NextTokens = [&]( int cTokens ) {
		std::string strTokens;
		while ( cTokens-- > 0 )
			strTokens += Ticket().substr( 4, 1 );
		return strTokens;
	};
	LogOnWithTokens( "1=3 2=a 2=b 2=c 2=d" );
	EXPECT_EQ( NextTokens( 4 ), "bcdd" );

	// New tokens replace one that was used, and those of another length. A huge limit keeps all.
	SendTokens( "1=4294967295 2=e 2=f 2=g" );
	EXPECT_EQ( NextTokens( 1 ), "e" );
	SendTokens( "2=long" );

	// The older kind of connection gives up on the last token after six uses.
	for ( int iUse = 0; iUse < 6; iUse++ )
		EXPECT_EQ( OldBlob(), "long" );
	EXPECT_FALSE( User().BGameConnectTokensAvailable() );

	SendTokens( "2=h" );
	EXPECT_TRUE( User().BGameConnectTokensAvailable() );
	m_ui.LogOff();
	LogOn( "alice" );
	EXPECT_FALSE( User().BGameConnectTokensAvailable() );
}

TEST_F( UserAuth, TheServiceLearnsWhichServerAGamePlaysOn )
{
	LogOnWithTokens( "2=token" );
	Blob();
	EXPECT_EQ( NextReported( "6" ), "token" );

	// The service names the server, but only for the token that was shown to it.
	auto CurrentServer = [] {
		CTavokID idServer;
		OnUser( [&]( CUser &user ) { idServer = user.GetRunningGames().GetCurrentGameServerID(); } );
		return idServer;
	};
	auto ServerAfterUpdateWith = [&]( const std::string &strToken ) {
		Service( "send ClientUpdateUserGameInfo 1=u64:" + std::to_string( k_idServer.ToUint64() ) +
			" 2=u64:480 3=9 4=27015 5=" + strToken );
		Settle();
		return CurrentServer();
	};
	EXPECT_EQ( ServerAfterUpdateWith( "other" ), CTavokID() );
	EXPECT_EQ( ServerAfterUpdateWith( "token" ), k_idServer );

	// A game that advertises nothing withdraws only what it has advertised.
	auto AdvertiseNothing = [&] { m_game.User().AdvertiseGame( k_game, CTavokID(), 0, 0 ); };
	AdvertiseNothing();
	EXPECT_EQ( CurrentServer(), k_idServer );
	m_game.User().TerminateGameConnection( 9, 27015 );
	EXPECT_EQ( NextReported( "3" ), "0" );
	m_game.User().AdvertiseGame( k_game, k_idServer, 9, 27015 );
	EXPECT_EQ( NextReported( "3" ), "9" );
	AdvertiseNothing();
	EXPECT_EQ( NextReported( "3" ), "0" );
	EXPECT_EQ( CurrentServer(), CTavokID() );

	// With a ticket, the verdict names the server, and cancelling the ticket leaves it.
	HAuthTicket hTicket = k_hAuthTicketInvalid;
	Ticket( 100, &hTicket );
	WaitForMessages( "ClientAuthList" );
	Service( "send ClientTicketAuthComplete 1=u64:" + std::to_string( k_idServer.ToUint64() ) +
		" 2=u64:480 3=2 4=0 6=" + Service( "field ClientAuthList -1 4[0].6" ) );
	EXPECT_EQ( NextReported( "1" ), std::to_string( k_idServer.ToUint64() ) );
	AdvertiseNothing();
	EXPECT_EQ( CurrentServer(), k_idServer );
	m_game.User().CancelAuthTicket( hTicket );
	EXPECT_EQ( NextReported( "1" ), "0" );
}

TEST_F( UserAuth, TheTicketsOfAGameOrAModEndWithItsProcess )
{
	LogOn( "alice" );
	for ( CGameID gameID : { CGameID::FromAppID( 481 ), CGameID( 481, k_EGameIDTypeMod, 0x80000001 ) } )
	{
		User().AdvertiseGame( gameID, CTavokID(), 0, 0 );
		CHostProcess game( [] {
			CClient client = CClient::Attach();
			client.Utils().SetAppIDForCurrentPipe( 481, true );
			char rgchTicket[100];
			uint32 cubTicket = 0;
			client.User().GetAuthSessionTicket( rgchTicket, sizeof( rgchTicket ), &cubTicket );
			HearParent();
		} );
		WaitForMessages( "ClientAuthList" );
		WaitForService( "field ClientAuthList -1 4#", "1" );
		EXPECT_EQ( User().GetRunningGameID( 0 ), gameID );
		game.Kill();
		WaitForService( "field ClientAuthList -1 4#", "0" );
	}
}

TEST_F( UserAuth, TheTicketsOfAnEarlierPipeEndWithTheGameToo )
{
	LogOn( "alice" );
	CHostProcess game( [] {
		for ( bool bLast : { false, true } )
		{
			CClient client = CClient::Attach();
			client.Utils().SetAppIDForCurrentPipe( 481, true );
			char rgchTicket[100];
			uint32 cubTicket = 0;
			client.User().GetAuthSessionTicket( rgchTicket, sizeof( rgchTicket ), &cubTicket );
			if ( bLast )
				HearParent();
		}
	} );
	WaitForMessages( "ClientAuthList" );
	WaitForService( "field ClientAuthList -1 4#", "2" );
	game.Kill();
	WaitForService( "field ClientAuthList -1 4#", "0" );
}

TEST_F( UserAuth, ATicketIssuedWhileLoggedOffIsReportedAfterTheLogon )
{
	LogOn( "alice" );
	m_ui.LogOff();
	HAuthTicket hTicket = k_hAuthTicketInvalid;
	Ticket( 100, &hTicket );
	WaitForFrame();

	m_ui.LogOn( "alice" );
	EXPECT_EQ( m_game.WaitFor< GetAuthSessionTicketResponse_t >().m_hAuthTicket, hTicket );
}

TEST_F( UserAuth, WarnsAGameOfWrongArgumentsOnlyWhileItIsDebugged )
{
	CSpewCapture spew;
	auto Misuse = [&] {
		m_game.User().InitiateGameConnection( NULL, 0, CTavokID( 3 ), CGameID::FromAppID( 481 ), 0, 27015, false );
		m_game.User().CancelAuthTicket( k_hAuthTicketInvalid );
		User().EndAuthSession( m_idBob );
		return spew.Take();
	};
	EXPECT_THAT( Misuse(), Not( HasSubstr( "WARN" ) ) );

	m_game.Utils().SetAPIDebuggingActive( true, false );
	std::string strWarnings = Misuse();
	for ( const char *pchWarning :
		{ "Invalid game server IP", "Invalid game server tavokID", "GameID mismatch. Arg 481 Expected 480",
			"CancelAuthTicket called on invalid ticket", "EndAuthSession called with invalid gameid" } )
		EXPECT_THAT( strWarnings, HasSubstr( pchWarning ) );
	EXPECT_THAT( strWarnings, Not( HasSubstr( "Invalid game server port" ) ) );
}

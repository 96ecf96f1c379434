// How players get onto a game server and leave it: with a connect blob, a session ticket or an old-protocol key.

#include "tests/clientdll/gameserver/serverworld.h"

#include "clientdll/cm/cminterface.h"
#include "public/client_capi.h"
#include "public/callbacks/auth.h"

#include <dlfcn.h>

using namespace std::literals;

namespace
{
std::string Blob( CTavokID tavokID, const std::string &strToken = "token" )
{
	return Wire( uint32( strToken.size() ), strToken, 8, tavokID );
}

// A player's game on a computer of its own. For each line from its parent, it answers with a connect blob.
void RunPlayer( const std::string &strAccount, CTavokID idServer )
{
	UseMachine( strAccount );
	CClient ui = CClient::Global();
	ui.LogOn( strAccount );
	CClient game = ui.NewPipe( k_nApp );
	WaitUntil( [&] { return game.User().BGameConnectTokensAvailable(); } );
	while ( HearParent() == "blob" )
	{
		char rgchBlob[1024];
		const int cubBlob = game.User().InitiateGameConnection(
			rgchBlob, sizeof( rgchBlob ), idServer, CGameID::FromAppID( k_nApp ), 0x0A000001, k_usGamePort, false );
		TellParent( Hex( { rgchBlob, size_t( cubBlob ) } ) );
	}
}

struct Players : CServerWorld
{
	// Returns the id under which the player is on the server; an empty one if they were refused.
	CTavokID Admit( const std::string &strBlob )
	{
		CTavokID tavokID;
		return m_server.SendUserConnectAndAuthenticate( k_unPlayerIP, DATA( strBlob ), &tavokID ) ? tavokID : CTavokID();
	}

	// Each listed player as "state/reason".
	std::string Verdicts()
	{
		std::string strVerdicts;
		for ( const ConnectedUserInfo_t &info : ListPlayers() )
			strVerdicts += " " + std::to_string( info.m_eAuthState ) + "/" + std::to_string( info.m_eDenyReason );
		return strVerdicts.empty() ? "" : strVerdicts.substr( 1 );
	}

	bool BHoldsPriority()
	{
		ENetQOSLevel eLevel = eNetQOSLevelLow;
		OnServer( [&]( CGameServer &server ) { eLevel = server.GetCMInterface().GetConnectionQoSLevel(); } );
		return eLevel != eNetQOSLevelLow;
	}

	const CTavokID m_idAlice{ std::stoull( Service( "account alice" ) ) };
	const CTavokID m_idBob{ std::stoull( Service( "account bob" ) ) };
};
}  // namespace

TEST_F( Players, ThoseWhoJoinedWhileTheServerWasOfflineAreJudgedAfterItsReconnect )
{
	LogOn();
	EXPECT_FALSE( BHoldsPriority() );
	auto fnPlayer = []( std::string strAccount, CTavokID idServer ) { RunPlayer( strAccount, idServer ); };
	CHostProcess alice( fnPlayer, "alice"s, m_server.GetTavokID() );
	CHostProcess bob( fnPlayer, "bob"s, m_server.GetTavokID() );
	auto BlobOf = []( CHostProcess &player ) {
		player.Tell( "blob" );
		return CStandIn::BytesOf( player.Hear() );
	};

	const std::string strAliceBlob = BlobOf( alice );
	EXPECT_EQ( Admit( strAliceBlob ), m_idAlice );
	EXPECT_EQ( m_host.WaitFor< GSUserApproved_t >().m_TavokID, m_idAlice );
	EXPECT_EQ( Fields( 905, { "2" } ), std::to_string( k_unPlayerIP ) );
	EXPECT_TRUE( BHoldsPriority() );

	// Meanwhile Bob joins, and a stranger who claims another account with Alice's token.
	const std::string strBobBlob = BlobOf( bob );
	Service( "once ClientLogon hold; usual" );
	Service( "forget" );
	Service( "@server drop" );
	m_host.WaitFor< TavokServersDisconnected_t >();
	EXPECT_EQ( Admit( strBobBlob ), m_idBob );
	EXPECT_EQ( Admit( strAliceBlob.substr( 0, strAliceBlob.size() - 8 ) + Wire( Player( 7 ) ) ), Player( 7 ) );
	EXPECT_EQ( Verdicts(), "1/0 0/0 0/0" );

	m_server.LogOnAnonymous();
	WaitForMessages( "ClientLogon" );
	Service( "release ClientLogon" );
	const auto denied = m_host.WaitFor< GSUserDenied_t >();
	EXPECT_EQ( denied.m_TavokID, Player( 7 ) );
	EXPECT_STREQ( denied.m_rgchText, "Not logged on" );
	Settle( "@server" );
	EXPECT_THAT( Service( "@server log" ), HasSubstr( "908 909" ) );
	EXPECT_EQ( Service( "count GSUserPlaying" ), "0" );
	EXPECT_EQ( Service( "server-players approved" ), "alice bob" );
	EXPECT_EQ( Verdicts(), "1/0 1/0 2/3" );

	Service( "server-kick bob 5" );
	EXPECT_EQ( m_host.WaitForBytes( 203 ), Wire( m_idBob, 5 ) );
	EXPECT_EQ( Verdicts(), "1/0 2/5 2/3" );

	for ( CTavokID tavokID : { m_idBob, Player( 7 ), m_idAlice } )
		m_server.SendUserDisconnect( tavokID );
	WaitForService( "server-players", "-" );
	EXPECT_EQ( Verdicts(), "" );
	EXPECT_FALSE( BHoldsPriority() );
	for ( CHostProcess *pPlayer : { &alice, &bob } )
	{
		pPlayer->Tell( "quit" );
		pPlayer->Join();
	}
}

TEST_F( Players, OneWithoutAVerdictIsDeniedOnceAfterFiveMinutes )
{
	Service( "set players=ignore" );
	LogOn();
	BConnect( m_idAlice );
	BConnect( m_idBob );
	Service( "send GSApprove 1=id:bob" );
	m_host.WaitFor< GSUserApproved_t >();

	Advance( 240 );
	Advance( 10 );
	EXPECT_EQ( Verdicts(), "0/0 1/0" );
	Advance( 60 );
	EXPECT_EQ( m_host.WaitForBytes( 202 ), Wire( m_idAlice, 14, std::string( 128, '\0' ) ) );
	Advance( 60 );
	EXPECT_EQ( Verdicts(), "3/0 1/0" );
	EXPECT_FALSE( m_host.BHasCallback( 202 ) );
}

TEST_F( Players, ALANServerRecordsRefusalsButKeepsThemFromTheGame )
{
	Service( "set players=ignore" );
	m_server.InitGameServer( 0, k_usGamePort, 0, k_EServerFlagLAN, k_nApp, "1" );
	LogOn();
	BConnect( m_idAlice );
	BConnect( m_idBob );
	Service( "batch { 759 1=id:alice 2=4 } { 760 1=id:bob 2=5 }" );
	Settle();
	EXPECT_EQ( Verdicts(), "2/4 2/5" );
	EXPECT_FALSE( m_host.BHasCallback( 202 ) || m_host.BHasCallback( 203 ) );
}

TEST_F( Players, ASecondPlayerOfAnAccountIsAGuestUpToTheLimit )
{
	Service( "set players=approve" );
	LogOn();
	const CTavokID idBot = m_server.CreateUnauthenticatedUserConnection();
	EXPECT_EQ( idBot, CTavokID( 0, 1, k_EUniverseBeta, k_EAccountTypeAnonGameServer ) );
	EXPECT_EQ( Admit( Blob( m_idAlice ) ), m_idAlice );
	EXPECT_EQ( Admit( Blob( m_idAlice ) ), CTavokID() );

	m_server.SetCountOfSimultaneousGuestUsersPerTavokAccount( 1 );
	const CTavokID idFirstGuest = Admit( Blob( m_idAlice ) );
	EXPECT_EQ( idFirstGuest, CTavokID( 1, 1, k_EUniverseBeta, k_EAccountTypeAnonGameServer ) );
	EXPECT_FALSE( BConnect( m_idAlice ) );
	ASSERT_EQ( ListPlayers().size(), 1u );
	EXPECT_EQ( ListPlayers()[0].m_cGuests, 1 );

	m_server.SendUserDisconnect( idFirstGuest );
	const CTavokID idSecondGuest = Admit( Blob( m_idAlice ) );
	EXPECT_EQ( idSecondGuest.GetAccountID(), 2u );

	// When the owner leaves, the game is told to remove the guest. The service never hears of guests.
	m_server.SendUserDisconnect( m_idAlice );
	EXPECT_THAT( m_host.TakeAllBytes( 203 ), ElementsAre( Wire( idSecondGuest, 15 ) ) );
	EXPECT_TRUE( m_server.BUpdateUserData( idSecondGuest, "guest", 1 ) );
	m_server.EndAuthSession( idSecondGuest );
	EXPECT_FALSE( m_server.BUpdateUserData( idSecondGuest, "guest", 1 ) );
	EXPECT_THAT(
		WarningsOf( [&] { m_server.SendUserDisconnect( CTavokID() ); } ), HasSubstr( "not found in m_VecUserGameRecord" ) );
	Settle();
	EXPECT_FALSE( m_host.BHasCallback( 203 ) ) << "a bot is nobody's guest";
	EXPECT_EQ( Service( "count GSUserPlaying" ) + Service( "count GSDisconnectNotice" ), "11" );
}

TEST_F( Players, ADamagedBlobLeavesNoRecord )
{
	const std::pair< std::string, const char * > rgCases[] = {
		{ "", "invalid cubAuthBlobSize" },
		{ "\1\0\0"s, "invalid cubAuthBlobSize" },
		{ Wire( 0, 8, m_idAlice ), "invalid cubAuthBlobSize" },
		{ Wire( 6, "token"s ), "invalid cubAuthBlobSize" },
		{ Wire( 0xFFFFFFFC, "token"s, 8, m_idAlice ), "invalid cubAuthBlobSize" },
		{ Wire( 5, "token"s ), "invalid ticket" },
		{ Wire( 5, "token"s, 0 ), "invalid ticket" },
		{ Wire( 5, "token"s, 8, 1 ), "invalid ticket" },
		{ Wire( 5, "token"s, 9, m_idAlice, 'x' ), "invalid ticket" },
		{ Wire( 5, "token"s, 0xFFFFFFFF, m_idAlice ), "invalid ticket" },
		{ Blob( Player( 0 ) ), "invalid tavokID ticket" },
		{ Blob( CTavokID( 5, k_EUniverseBeta, k_EAccountTypeAnonGameServer ) ), "" },
	};
	for ( const auto &row : rgCases )
		EXPECT_THAT( WarningsOf( [&] { EXPECT_EQ( Admit( row.first ), CTavokID() ); } ), HasSubstr( row.second ) )
			<< Hex( row.first );
	EXPECT_EQ( Verdicts(), "" );
	EXPECT_FALSE( m_host.BHasCallback( 202 ) );

	// A caller that does not ask for the id learns of the refusal by a callback.
	OnServer(
		[]( CGameServer &server ) { server.GetPlayers().SendUserConnectAndAuthenticate( k_unPlayerIP, "\1\0\0\0x", 5, NULL ); } );
	EXPECT_EQ( m_host.WaitFor< GSUserDenied_t >().m_eDenyReason, 3 );

	BConnect( m_idAlice );
	ConnectedUserInfo_t info;
	for ( int32 iUser : { -1, INT32_MIN, 1, INT32_MAX } )
		EXPECT_FALSE( m_server.EnumerateConnectedUsers( iUser, &info ) ) << iUser;
}

TEST_F( Players, APlayerAndAServerValidateEachOthersTickets )
{
	LogOn();
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	CClient game = ui.NewPipe( k_nApp );
	WaitUntil( [&] { return game.User().BGameConnectTokensAvailable(); } );

	HAuthTicket hPlayerTicket, hServerTicket;
	const std::string strPlayerTicket = TicketOf( game.User(), &hPlayerTicket );
	EXPECT_EQ( game.WaitFor< GetAuthSessionTicketResponse_t >().m_hAuthTicket, hPlayerTicket );
	EXPECT_EQ( m_server.BeginAuthSession( DATA( strPlayerTicket ), m_idBob ), k_EBeginAuthSessionResultInvalidTicket );
	EXPECT_EQ( m_server.BeginAuthSession( strPlayerTicket.data(), 20, m_idAlice ), k_EBeginAuthSessionResultInvalidTicket );
	EXPECT_EQ( Verdicts(), "" );
	EXPECT_EQ( m_server.BeginAuthSession( DATA( strPlayerTicket ), m_idAlice ), k_EBeginAuthSessionResultOK );
	EXPECT_EQ( m_server.BeginAuthSession( DATA( strPlayerTicket ), m_idAlice ), k_EBeginAuthSessionResultDuplicateRequest );
	EXPECT_EQ( m_host.WaitForBytes( 143 ), Wire( m_idAlice, 0 ) );
	EXPECT_EQ( Verdicts(), "1/0" );

	const CTavokID idServer = m_server.GetTavokID();
	const std::string strServerTicket = TicketOf( m_server, &hServerTicket );
	EXPECT_EQ( m_host.WaitFor< GetAuthSessionTicketResponse_t >().m_hAuthTicket, hServerTicket );
	EXPECT_EQ( m_server.BeginAuthSession( DATA( strServerTicket ), idServer ), k_EBeginAuthSessionResultInvalidTicket );
	EXPECT_EQ( game.User().BeginAuthSession( DATA( strServerTicket ), idServer ), k_EBeginAuthSessionResultOK );
	EXPECT_EQ( game.WaitForBytes( 143 ), Wire( idServer, 0 ) );

	game.User().CancelAuthTicket( hPlayerTicket );
	EXPECT_EQ( m_host.WaitForBytes( 143 ), Wire( m_idAlice, 2 ) );
	EXPECT_EQ( Verdicts(), "2/4" );

	m_server.EndAuthSession( m_idAlice );
	m_server.CancelAuthTicket( hServerTicket );
	game.User().EndAuthSession( idServer );
	WaitForService( "@server field ClientAuthList -1 4#", "0" );
	WaitForService( "@alice field ClientAuthList -1 4#", "0" );
	EXPECT_EQ( Verdicts(), "" );

	// Each list was acknowledged, but a ticket is announced once.
	Settle( "@server" );
	Settle( "@alice" );
	EXPECT_FALSE( m_host.BHasCallback( 163 ) || game.BHasCallback( 163 ) );
}

TEST_F( Players, TheServersTicketIsWholeOrNotThere )
{
	m_server.InitGameServer( 0x0A000001, k_usGamePort, 0, k_EServerFlagSecure, k_nApp, "1" );
	m_server.SetSpectatorPort( 27020 );
	LogOn();

	char rgchTicket[64];
	uint32 cubTicket = 1;
	EXPECT_EQ( m_server.GetAuthSessionTicket( rgchTicket, 63, &cubTicket ), k_hAuthTicketInvalid );
	EXPECT_EQ( cubTicket, 0u );
	for ( uint32 unSequence : { 1, 2 } )
	{
		EXPECT_NE( m_server.GetAuthSessionTicket( rgchTicket, 64, &cubTicket ), k_hAuthTicketInvalid );
		const std::string strTime( rgchTicket + 24, 4 );
		EXPECT_EQ( Hex( { rgchTicket, cubTicket } ),
			Hex(
				Wire( 0, 52, 1, 1, m_server.GetTavokID(), strTime, unSequence, k_nApp, 2, 1, 0x0A000001, 27015, 27020, 2, 0 ) ) );
	}
	WaitForService( "field ClientAuthList -1 4#", "2" );
}

TEST_F( Players, OneWhoLeavesByTheWrongCallIsPointedOut )
{
	const std::string strTicket = Wire( 5, "token"s, 6, "header"s, 8, m_idBob );
	ASSERT_EQ( m_server.BeginAuthSession( DATA( strTicket ), m_idBob ), k_EBeginAuthSessionResultOK );
	BConnect( m_idAlice );
	EXPECT_TRUE( m_server.BUpdateUserData( m_idBob, "Bob", 9 ) );
	ASSERT_EQ( ListPlayers().size(), 2u );
	EXPECT_EQ( ListPlayers()[0].m_unIPPublic, k_unPlayerIP );
	EXPECT_EQ( ListPlayers()[1].m_unScore, 9u );

	EXPECT_THAT( WarningsOf( [&] { m_server.EndAuthSession( m_idAlice ); } ), HasSubstr( "registered with old auth system" ) );
	EXPECT_THAT(
		WarningsOf( [&] { m_server.SendUserDisconnect( m_idBob ); } ), HasSubstr( "should have called EndAuthSession" ) );
	EXPECT_THAT( WarningsOf( [&] { m_server.EndAuthSession( m_idBob ); } ), HasSubstr( "wasn't in auth list" ) );
	ASSERT_EQ( ListPlayers().size(), 1u );
	EXPECT_EQ( ListPlayers()[0].m_TavokIDUser, m_idAlice );
}

namespace
{
// The validation library is in the process before the server looks for it.
struct WithValidationLibrary
{
	std::string TakeLibraryLog()
	{
		std::string strLog;
		reinterpret_cast< void ( * )( std::string * ) >( dlsym( m_hLibrary, "StandInTakeLog" ) )( &strLog );
		return strLog;
	}

	void *const m_hLibrary = dlopen( BuiltPath( "standins/libTavokValidateUserIDTickets_i386.so" ).c_str(), RTLD_NOW );
};

struct OldProtocol : WithValidationLibrary, Players
{
	bool BOffer( uint32 unUserID, const std::string &strKey, uint32 unIP = k_unPlayerIP )
	{
		return Tavok_GSSendTavok2UserConnect( &m_server, unUserID, DATA( strKey ), unIP, 27005, "cookie", 6 );
	}
};
}  // namespace

TEST_F( OldProtocol, AnAcceptedKeyMakesAPlayerWhoseTokenIsTheCookie )
{
	Service( "set players=approve" );
	LogOn();
	const std::string strData = Wire( 42, 6, "cookie"s, "accept 500 1"s );
	EXPECT_TRUE( m_server._GSSendUserConnect( 7, k_unPlayerIP, 27005, DATA( strData ) ) );
	EXPECT_EQ( m_host.WaitForBytes( 205 ), Wire( 7, Player( 1001 ) ) );
	EXPECT_EQ( m_host.WaitFor< GSUserApproved_t >().m_TavokID, Player( 1001 ) );
	EXPECT_EQ( Fields( 905, { "2", "3" } ), std::to_string( k_unPlayerIP ) + " cookie" );
	EXPECT_EQ( TakeLibraryLog(), "init;start 10.0.0.7;abort accept 500 1;" );

	m_server.SetCountOfSimultaneousGuestUsersPerTavokAccount( 1 );
	EXPECT_TRUE( BOffer( 8, "accept 500 1" ) );
	EXPECT_EQ( m_host.WaitFor< GSTavok2UserAccepted_t >().m_tavokID.GetEAccountType(), k_EAccountTypeAnonGameServer );

	char rgchKey[16];
	uint32 cubKey = 0;
	EXPECT_FALSE( Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient( &m_server, rgchKey, &cubKey, 9 ) );
	EXPECT_EQ( cubKey, 10u );
	EXPECT_TRUE( Tavok_GSGetTavok2GetEncryptionKeyToSendToNewClient( &m_server, rgchKey, &cubKey, 10 ) );
	EXPECT_EQ( std::string( rgchKey, cubKey ), "public key" );
}

TEST_F( OldProtocol, AKeyThatIsDeniedStallsOrOutlivesItsMapIsReportedOnce )
{
	for ( auto [nError, nReason] : { std::pair( 1, 2 ), { 24, 13 }, { 25, 6 }, { 31, 14 }, { 42, 6 }, { 43, 2 } } )
	{
		EXPECT_TRUE( BOffer( nError, "deny " + std::to_string( nError ) ) );
		EXPECT_EQ( m_host.WaitForBytes( 204 ), Wire( nError, nReason ) );
	}

	BOffer( 7, "stall" );
	Advance( 10 );
	EXPECT_FALSE( m_host.BHasCallback( 204 ) );
	Advance( 21 );
	EXPECT_EQ( m_host.WaitForBytes( 204 ), Wire( 7, 14 ) );

	// Player 8 gives up, 9 is disconnected, and 10 is still waiting when the map changes.
	for ( uint32 unUserID : { 8, 9, 10 } )
		BOffer( unUserID, "stall" );
	TakeLibraryLog();
	EXPECT_TRUE( Tavok_GSRemoveUserConnect( &m_server, 8 ) );
	EXPECT_FALSE( Tavok_GSRemoveUserConnect( &m_server, 8 ) );
	m_server._GSSendUserDisconnect( CTavokID(), 9 );
	Tavok_GSSetSpawnCount( &m_server, 1 );
	EXPECT_EQ( m_host.WaitForBytes( 204 ), Wire( 10, 14 ) );
	Advance( 60 );
	EXPECT_FALSE( m_host.BHasCallback( 204 ) );
	EXPECT_EQ( TakeLibraryLog(), "abort stall;abort stall;abort stall;" );
	EXPECT_EQ( Verdicts(), "" );
}

TEST_F( OldProtocol, DamagedDataAndLocalPlayersNeverReachTheLibrary )
{
	for ( const std::string &strData : { ""s, Wire( 42 ), Wire( 42, 'x', 'y', 'z' ), Wire( 41, 0, "stall"s ),
			  Wire( 42, 6, "stall"s ), Wire( 42, 0xFFFFFFF8, "stall"s ), Wire( 42, 0xFFFFFFFF, "stall"s ) } )
		EXPECT_FALSE( m_server._GSSendUserConnect( 7, k_unPlayerIP, 27005, DATA( strData ) ) ) << Hex( strData );
	EXPECT_FALSE( BOffer( 7, "stall", 0x7F000001 ) );
	EXPECT_THAT( WarningsOf( [&] { EXPECT_FALSE( BOffer( 7, "junk" ) ); } ), HasSubstr( "Returned ETavokError 9" ) );
	EXPECT_FALSE( m_server._GSRemoveUserConnect( 7 ) );
	EXPECT_EQ( TakeLibraryLog(), "init;" );
}

TEST_F( OldProtocol, TwoServersShareTheLibraryUntilBothAreGone )
{
	CClient second = CClient::Local( k_EAccountTypeAnonGameServer );
	BOffer( 7, "stall" );
	m_host.Release();
	EXPECT_EQ( TakeLibraryLog(), "init;start 10.0.0.7;" );
	second.Release();
	EXPECT_EQ( TakeLibraryLog(), "shutdown;" );
}

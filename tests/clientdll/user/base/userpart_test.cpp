// What the parts of a user do when another person logs on with the same user object.

#include "interfaces/iclientgamestats.h"
#include "interfaces/iclientmatchmaking.h"
#include "interfaces/iclientnetworking.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/gameserver.h"
#include "public/callbacks/matchmaking.h"
#include "tests/clientdll/p2p/baresocket.h"
#include "tests/clientdll/user/userworld.h"

namespace
{
// Calls the function with "first", or the account that has been replaced.
class CTestPart final : public CUserPart
{
public:
	using Function_t = std::function< void( const std::string & ) >;

	CTestPart( CUser &user, Function_t fn ) : CUserPart( user ), m_fn( std::move( fn ) ) {}

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override { m_fn( std::to_string( tavokIDFormer.GetAccountID() ) ); }
	void OnFirstAccount() override { m_fn( "first" ); }

	const Function_t m_fn;
};
}  // namespace

class UserParts : public CUserWorld
{};

TEST_F( UserParts, HearOfEachNewPersonButNotOfAnAnonymousSession )
{
	std::vector< std::string > vecFormer;
	std::unique_ptr< CTestPart > pPart;
	OnUser( [&]( CUser &user ) {
		pPart = std::make_unique< CTestPart >( user, [&]( const std::string &strCall ) { vecFormer.push_back( strCall ); } );
	} );
	m_ui.LogOn( "alice" );
	m_ui.LogOff();
	m_ui.LogOnAnonymously();
	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	m_ui.LogOff();
	m_ui.LogOn( "bob" );
	OnUser( [&]( CUser & ) { pPart.reset(); } );
	EXPECT_THAT( vecFormer, ElementsAre( "first", std::to_string( m_idAlice.GetAccountID() ) ) );
}

// The game was started while the client was still logging on.
TEST_F( UserParts, KeepWhatAGameHasBegunBeforeTheFirstLogon )
{
	CClient game = m_ui.NewPipe( 480 );
	IClientNetworking &networking = game.Get( &IClientEngine::GetIClientNetworking );
	const CBareSocket peer;
	const SNetSocket_t hSocket = networking.CreateConnectionSocket( peer.m_adr.ip, peer.m_adr.port, 0 );
	const TavokAPICall_t hSearch = game.Get( &IClientEngine::GetIClientMatchmaking ).RequestLobbyList();
	IClientRemoteStorage &storage = game.Get( &IClientEngine::GetIClientRemoteStorage );
	const uint64 hUpdate = storage.CreatePublishedFileUpdateRequest( 480, 1 );

	Service( "many-lobbies 480 3" );
	m_ui.LogOn( "alice" );
	EXPECT_TRUE( networking.GetSocketInfo( hSocket, NULL, NULL, NULL, NULL ) );
	EXPECT_EQ( game.WaitForResult< LobbyMatchList_t >( hSearch ).m_nLobbiesMatching, 3u );
	EXPECT_TRUE( storage.UpdatePublishedFileTitle( hUpdate, "Harbour" ) );
}

TEST_F( UserParts, ReportsNoClicksOfOnePersonAsThoseOfTheNext )
{
	m_ui.LogOn( "alice" );
	User().TrackTavokGUIUsage( "Library" );
	m_ui.LogOff();
	m_ui.LogOn( "bob" );
	Advance( 301 );
	Settle( "@bob" );
	EXPECT_EQ( Service( "count ClientTavokUsageEvent" ), "0" );
}

TEST_F( UserParts, SendsNoRowOfOnePlayersGameSessionInTheNextPlayersName )
{
	m_ui.LogOn( "alice" );
	CClient game = m_ui.NewPipe( 480 );
	IClientGameStats &stats = game.Get( &IClientEngine::GetIClientGameStats );
	const uint64 ulSession =
		game.WaitForResult< GameStatsSessionStarted_t >( stats.GetNewSession( 1, m_idAlice.GetAccountID(), 480, 1000 ) )
			.m_ulSessionID;
	uint64 ulRow = 0;
	ASSERT_EQ( stats.AddNewRow( &ulRow, ulSession, "kills" ), k_EResultOK );
	stats.AddRowAttributeInt( ulRow, "score", 7 );

	m_ui.LogOff();
	m_ui.LogOn( "bob" );
	EXPECT_EQ( stats.CommitRow( ulRow ), k_EResultFileNotFound );
	Settle( "@bob" );
	EXPECT_EQ( Service( "count ClientOGSWriteRow" ), "0" );
}

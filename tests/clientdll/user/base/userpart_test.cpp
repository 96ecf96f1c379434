// What the parts of a user do when another person logs on with the same user object.

#include "interfaces/iclientgamestats.h"
#include "public/callbacks/gameserver.h"
#include "tests/clientdll/user/userworld.h"

class UserParts : public CUserWorld
{};

TEST_F( UserParts, ReportsNoClicksOfOnePersonAsThoseOfTheNext )
{
	m_ui.LogOn( "alice" );
	User().TrackTavokGUIUsage( "Library" );
	m_ui.LogOff();
	m_ui.LogOn( "bob" );
	Advance( 301 );
	Settle( "@bob" );
	EXPECT_EQ( Service( "count 842" ), "0" );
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
	EXPECT_EQ( Service( "count 5494" ), "0" );
}

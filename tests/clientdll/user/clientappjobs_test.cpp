#include "iclient_objects.pb.h"
#include "tests/clientdll/user/userworld.h"

namespace
{
class RemoteManagement : public CUserWorld
{
protected:
	RemoteManagement() { LogOn( "alice" ); }

	// Waits for the only reply of this id, and returns some of its fields.
	std::string Reply( int nMsg, std::initializer_list< const char * > fields )
	{
		WaitForMessages( nMsg );
		std::string strFields;
		for ( const char *pchField : fields )
			strFields += Service( "field " + std::to_string( nMsg ) + " 0 " + pchField ) + ' ';
		return strFields;
	}
};
}  // namespace

TEST_F( RemoteManagement, DetailsDescribeTheMachineAndItsGames )
{
	OnUser(
		[]( CUser &user ) { user.GetRunningGames().AddGameForPipe( getppid(), CGameID::FromAppID( 480 ), "A Game", NULL, 0 ); } );
	Advance( 7 );
	Service( "send ClientGetClientDetails source=77" );
	EXPECT_EQ( Reply( 5516, { "target", "1", "8", "5", "6#", "6[0].1", "6[0].2" } ), "77 absent 65576 127.0.0.1 1 480 A Game " );
	EXPECT_GE( std::stoi( Reply( 5516, { "6[0].3" } ) ), 7 );
	EXPECT_GT( std::stoull( Reply( 5516, { "7" } ) ), 0u );
}

TEST_F( RemoteManagement, EachActionOnAnAppGetsTheUserInterfacesAnswerOrATimeout )
{
	Service( "send ClientInstallClientApp source=71 1=10" );
	Service( "send ClientUninstallClientApp source=72 1=20" );
	Service( "send ClientSetClientAppUpdateState source=73 1=30 2=1" );
	auto install = m_ui.WaitFor< ClientAppInstallRequest_t >();
	auto update = m_ui.WaitFor< ClientAppUpdateStateRequest_t >();
	EXPECT_EQ( install.m_nAppID, 10u );
	EXPECT_EQ( m_ui.WaitFor< ClientAppUninstallRequest_t >().m_nAppID, 20u );
	EXPECT_TRUE( update.m_nAppID == 30 && update.m_bUpdate );

	OnUser( [&]( CUser &user ) {
		user.PostUIResultToClientJob( update.m_jobID, k_EResultFail );
		user.PostUIResultToClientJob( update.m_jobID, k_EResultBusy );
	} );
	User().PostUIResultToClientJob( install.m_jobID, k_EResultOK );
	EXPECT_EQ( Reply( 5521, { "target", "1" } ), "71 1 " );
	EXPECT_EQ( Reply( 5525, { "target", "1" } ), "73 10 " );
	EXPECT_EQ( Service( "count ClientUninstallClientAppResponse" ), "0" );
	EXPECT_EQ( Reply( 5523, { "target", "1" } ), "72 16 " );
}

TEST_F( RemoteManagement, TheUserInterfaceFillsOneAppListAtATime )
{
	ClientAppInfo app;
	app.set_appid( 10 );
	app.set_category( "Toys" );
	app.set_downloading( true );
	app.set_bytes_needed( 5'000'000'000 );
	User().GetClientAppListResponse_AddApp( &app );

	Service( "batch { 5518 source=71 3=1 5=1 } { 5518 source=72 1=1 }" );
	EXPECT_THAT( m_ui.WaitFor< ClientAppListRequest_t >(), testing::FieldsAre( false, false, true, false, true ) );
	User().GetClientAppListResponse_AddDLC( 9, true );
	User().GetClientAppListResponse_AddApp( &app );
	app.set_appid( 20 );
	User().GetClientAppListResponse_AddApp( &app );
	User().GetClientAppListResponse_AddDLC( 21, true );
	User().GetClientAppListResponse_Done( 6'000'000'000 );
	EXPECT_EQ(
		Reply( 5519, { "target", "2", "1#", "1[0].2", "1[0].7", "1[0].12", "1[0].13", "1[0].9#", "1[1].1", "1[1].9[0].1" } ),
		"71 6000000000 2 Toys 5000000000 1 0 0 20 21 " );
	Settle();
	EXPECT_EQ( Service( "count ClientGetClientAppListResponse" ), "1" );
	EXPECT_THAT( m_ui.TakeAll< ClientAppListRequest_t >(), IsEmpty() );

	Service( "send ClientGetClientAppList source=73" );
	m_ui.WaitFor< ClientAppListRequest_t >();
}

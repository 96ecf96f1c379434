// What each kind of logon says to the service, and what the session takes from the response.

#include "tests/clientdll/cm/sessionfixture.h"

#include "common/ids/machineid.h"
#include "common/messages/messageobjects.h"
#include "common/settings/deployment.h"
#include "interfaces/iclientcontentserver.h"
#include "interfaces/iclientgameserver.h"

#include <set>
#include <sstream>

namespace
{
using Fields_t = std::set< int >;

Fields_t operator+( Fields_t fields, const Fields_t &more )
{
	fields.insert( more.begin(), more.end() );
	return fields;
}

const Fields_t k_fieldsOfAll = { 1, 2, 3, 7 };
const Fields_t k_fieldsOfAnonymous = k_fieldsOfAll + Fields_t{ 10 };
const Fields_t k_fieldsOfClientUser = { 6, 82, 95 };

// The machine id is sent where the machine has one.
Fields_t FieldsOfCredentialsForm()
{
	CMachineIDInfo machineID;
	return k_fieldsOfAnonymous + ( BGetMachineID( &machineID ) ? Fields_t{ 30, 96 } : Fields_t{ 96 } );
}

struct Logon : CSessionFixture
{
	Fields_t FieldsOfLatest( int nMsg = 5514 )
	{
		std::istringstream numbers( Service( "fields " + std::to_string( nMsg ) + " -1" ) );
		return Fields_t( std::istream_iterator< int >( numbers ), {} );
	}

	// Logs on without the client user's own rules about credentials, and returns the fields of the message.
	Fields_t FieldsOfLogon( EAccountType eType, const std::function< void( CCMInterface & ) > &fnPrepare )
	{
		Service( "forget" );
		Service( "once ClientLogon silence" );
		Session( [&]( CCMInterface &session ) {
			session.SetAccountName( NULL );
			session.SetPassword( NULL );
			session.SetLoginKey( NULL );
			CTavokID tavokID( 7, k_EUniverseBeta, eType );
			session.SetTavokID( tavokID );
			fnPrepare( session );
			session.LogOn();
		} );
		WaitForMessages( "ClientLogon" );
		m_ui.User().LogOff();
		WaitForConnectFailure( m_ui );
		return FieldsOfLatest();
	}

	// Logs a server on twice, and returns the fields of both messages.
	std::vector< Fields_t > FieldsOfServerLogons( CClient &host, auto &server, int nMsg, const std::function< void() > &fnLogOn )
	{
		std::vector< Fields_t > vecFields;
		for ( int iLogon = 0; iLogon < 2; iLogon++ )
		{
			fnLogOn();
			host.WaitFor< TavokServersConnected_t >();
			EXPECT_EQ( std::to_string( server.GetTavokID().ToUint64() ), Service( "session account-id" ) );
			vecFields.push_back( FieldsOfLatest( nMsg ) );
			server.LogOff();
			host.WaitFor< TavokServersDisconnected_t >();
		}
		return vecFields;
	}
};
}  // namespace

TEST_F( Logon, AClientSendsOneKindOfCredentialAndNothingElse )
{
	const Fields_t base = FieldsOfCredentialsForm() + k_fieldsOfClientUser;
	auto FieldsOfClient = [&]( const auto &fnPrepare ) { return FieldsOfLogon( k_EAccountTypeIndividual, fnPrepare ); };

	OnEngine( [] { g_PrivateIPMask.SetValue( "0xF00DF00D" ); } );
	EXPECT_EQ( FieldsOfClient( []( CCMInterface &session ) {
		session.SetAccountName( "alice" );
		session.SetPassword( "secret" );
		session.SetLoginKey( "unused" );
	} ),
		( base + Fields_t{ 50, 51, 88 } ) );
	EXPECT_EQ( Service( "field ClientLogon 0 1" ), "65576" );
	EXPECT_EQ( Service( "field ClientLogon 0 2" ), std::to_string( Session( &CCMInterface::GetPrivateIP ) ^ 0xF00DF00D ) );
	EXPECT_EQ( Service( "field ClientLogon 0 6" ), "english" );
	EXPECT_EQ( Service( "field ClientLogon 0 10" ), "2147483647" );
	EXPECT_EQ( Service( "field ClientLogon 0 50" ), "alice" );
	EXPECT_EQ( Service( "field ClientLogon 0 51" ), "secret" );
	EXPECT_EQ( Service( "field ClientLogon 0 82" ), "2" );

	EXPECT_EQ( FieldsOfClient( []( CCMInterface &session ) {
		session.SetAccountName( "alice" );
		session.SetLoginKey( "a key that is longer than it may be" );
	} ),
		( base + Fields_t{ 50, 60, 88 } ) );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientLogon 0 60" ), std::string( "a key that is longe\0", 20 ) );

	// No tail of the longer key is left in the padding.
	EXPECT_EQ( FieldsOfClient( []( CCMInterface &session ) {
		session.SetLoginKey( "a key of some size" );
		session.SetLoginKey( "key" );
		session.SetCreateAccountIfNeeded();
	} ),
		( base + Fields_t{ 60, 88, 92, 93 } ) );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientLogon 0 60" ), "key" + std::string( 17, '\0' ) );

	EXPECT_EQ( FieldsOfClient( []( CCMInterface &session ) { session.SetTavok2Ticket( "old", 3 ); } ),
		( base + Fields_t{ 41, 42, 43 } ) );

	EXPECT_EQ( FieldsOfClient( []( CCMInterface &session ) {
		session.SetTavok2Ticket( NULL, 0 );
		session.SetTavok2FullASTicket( "issued", 6 );
		session.SetAccountName( "alice" );
		session.SetPassword( "secret" );
		session.SetRememberPassword( true );
		session.Set2ndFactorAuthCode( "X7KQ2", true );
	} ),
		( base + Fields_t{ 8, 50, 51, 84 } ) );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientLogon 0 84" ), "X7KQ2" + std::string( 15, '\0' ) );
	EXPECT_EQ( Service( "field ClientLogon 0 95" ), "1" );
}

TEST_F( Logon, AnAnonymousUserNeverSendsCredentials )
{
	EXPECT_EQ( FieldsOfLogon( k_EAccountTypeAnonUser, []( CCMInterface & ) {} ), k_fieldsOfAnonymous );
	EXPECT_EQ( FieldsOfLogon( k_EAccountTypeAnonUser,
				   []( CCMInterface &session ) {
					   session.SetAccountName( "alice" );
					   session.SetPassword( "secret" );
					   session.SetLoginKey( "key" );
				   } ),
		k_fieldsOfAnonymous + Fields_t{ 80 } );

	m_ui.LogOnAnonymously();
	EXPECT_EQ( std::to_string( m_ui.User().GetTavokID().ToUint64() ), Service( "session account-id" ) );
}

TEST_F( Logon, ServersSendTheirOwnForms )
{
	const Fields_t lastSession = { 4 };
	Service( "account arena type=3" );
	m_ui.Release();  // a server runs an engine of its own
	CClient named = CClient::Local( k_EAccountTypeGameServer );
	IClientGameServer &namedServer = named.Get( &IClientEngine::GetIClientGameServer );
	namedServer.InitGameServer( 0, 27015, 0, 0, 440, "1" );
	const Fields_t gameServer = FieldsOfCredentialsForm() + Fields_t{ 50, 51, 88, 94 };
	EXPECT_THAT( FieldsOfServerLogons( named, namedServer, 5559, [&] { namedServer.LogOn( "arena", "secret" ); } ),
		ElementsAre( gameServer, gameServer + lastSession ) );
	EXPECT_EQ( Service( "field ClientLogonGameServer 0 94" ), "440" );

	CClient anonymous = CClient::Local( k_EAccountTypeAnonGameServer );
	IClientGameServer &anonymousServer = anonymous.Get( &IClientEngine::GetIClientGameServer );
	EXPECT_THAT( FieldsOfServerLogons( anonymous, anonymousServer, 5514, [&] { anonymousServer.LogOnAnonymous(); } ),
		ElementsAre( k_fieldsOfAnonymous, k_fieldsOfAnonymous + lastSession ) );
	EXPECT_EQ( anonymousServer.GetTavokID().GetEAccountType(), k_EAccountTypeAnonGameServer );

	CClient content = CClient::Local( k_EAccountTypeContentServer );
	IClientContentServer &contentServer = content.Get( &IClientEngine::GetIClientContentServer );
	EXPECT_THAT( FieldsOfServerLogons( content, contentServer, 5514, [&] { contentServer.LogOn( 12345 ); } ),
		ElementsAre( k_fieldsOfAll, k_fieldsOfAll ) );
	EXPECT_EQ( contentServer.GetTavokID(), CTavokID( 12345, 0, k_EUniverseBeta, k_EAccountTypeContentServer ) );
}

TEST_F( Logon, WithoutCredentialsTheMessageIsHeldBackUntilThereAreSome )
{
	Session( [&]( CCMInterface &session ) {
		CTavokID tavokID( std::stoull( m_strAliceID ) );
		session.SetTavokID( tavokID );
		session.LogOn();
	} );
	WaitUntil( [&] { return m_ui.User().BConnected(); } );
	Advance( 180 );
	EXPECT_TRUE( m_ui.User().BConnected() );
	EXPECT_EQ( Count( 5514 ), 0 );

	Session( []( CCMInterface &session ) {
		session.SetAccountName( "alice" );
		session.SetPassword( "secret" );
	} );
	Advance( 180 );
	m_ui.WaitFor< TavokServersConnected_t >();
}

TEST_F( Logon, CredentialsThatComeLaterNeedNoWait )
{
	m_ui.User().LogOn( false, CTavokID( std::stoull( m_strAliceID ) ) );
	WaitUntil( [&] { return m_ui.User().BConnected(); } );

	Service( "account bob" );
	m_ui.LogOn( "bob" );
	EXPECT_EQ( Count( 5514 ), 1 );
	EXPECT_EQ( Service( "get connections" ), "1" );
	EXPECT_EQ( std::to_string( m_ui.User().GetTavokID().ToUint64() ), Service( "get bob id" ) );
}

TEST_F( Logon, IsRefusedWithoutAnIdentityAndInOfflineMode )
{
	Session( &CCMInterface::LogOn );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateNotLoggedOn );

	m_ui.Utils().SetOfflineMode( true );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateNotLoggedOn );

	m_ui.Utils().SetOfflineMode( false );
	Session( &CCMInterface::FailNextConnect );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultNoConnection );
	EXPECT_EQ( Service( "get connections" ), "0" );
	m_ui.LogOn( "alice" );

	// A session that was lost before does not come back either.
	Service( "drop" );
	WaitForDisconnect( m_ui );
	m_ui.Utils().SetOfflineMode( true );
	Advance( 22 );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateNotLoggedOn );
	EXPECT_FALSE( m_ui.User().BTryingToLogin() );
	m_ui.Utils().SetOfflineMode( false );
	m_ui.LogOn( "alice" );
}

TEST_F( Logon, EndsWhenOfflineModeIsChosenBeforeTheCredentialsAreSent )
{
	auto GoOffline = [&] {
		m_ui.Utils().SetOfflineMode( true );
		Service( "set udp=open" );
		Advance( 5 );
		EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultFail );
		EXPECT_FALSE( m_ui.User().BTryingToLogin() );
		m_ui.Utils().SetOfflineMode( false );
	};

	// While the connection is being made.
	Session( []( CCMInterface &session ) { session.ForceConnectionType( k_EConnectionTypeUDP ); } );
	Service( "set udp=swallow" );
	m_ui.BeginLogOn( "alice" );
	GoOffline();
	EXPECT_EQ( Count( 5514 ), 0 );

	// While the session waits to send them again.
	Service( "once ClientLogon reply ClientLogOnResponse 1=20" );
	m_ui.BeginLogOn( "alice" );
	WaitUntil( [&] { return m_ui.User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
	GoOffline();
	EXPECT_EQ( Count( 5514 ), 1 );
}

TEST_F( Logon, AGuardCodeIsAskedForWithTheDomainOfTheMail )
{
	Service( "account alice guard-code=X7KQ2 email=alice@post.example" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultAccountLogonDenied );
	EXPECT_STREQ( Session( &CCMInterface::GetEmailDomain ), "post.example" );

	Service( "once ClientLogon reply ClientLogOnResponse 1=5 10=65" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultInvalidLoginAuthCode );
	EXPECT_STREQ( Session( &CCMInterface::GetEmailDomain ), "" );

	m_ui.User().Set2ndFactorAuthCode( "X7KQ2", true );
	m_ui.LogOn( "alice" );
}

TEST_F( Logon, TheResponseSetsCellPingTimeAndTicket )
{
	auto BestPing = [&] { return Session( []( CCMInterface & ) { return GTavokEngine().GetWinningPingTimeForCellID(); } ); };
	auto LogOnWith = [&]( const std::string &strFields ) {
		Service( "amend ClientLogOnResponse " + strFields );
		m_ui.LogOn( "alice" );
		m_ui.LogOff();
	};

	LogOnWith( "4=0x01020304 5=u32:1500000000 7=12 9=ticket 12=80" );
	EXPECT_EQ( Session( &CCMInterface::GetPublicIP ), 0x01020304u );
	EXPECT_THAT( m_ui.Utils().GetServerRealTime(), AllOf( Ge( 1500000000u ), Le( 1500000600u ) ) );
	EXPECT_EQ( m_ui.Utils().GetCellID(), 12u );
	EXPECT_EQ( BestPing(), 80u );

	char rgchTicket[7] = {};
	EXPECT_EQ( m_ui.User().GetTavok2FullASTicket( rgchTicket, 5 ), 0u );
	EXPECT_EQ( m_ui.User().GetTavok2FullASTicket( rgchTicket, 6 ), 6u );
	EXPECT_STREQ( rgchTicket, "ticket" );

	LogOnWith( "7=13 12=200" );
	EXPECT_EQ( Service( "field ClientLogon 1 3" ), "12" );
	EXPECT_EQ( BestPing(), 80u );

	LogOnWith( "7=0 12=10" );
	EXPECT_EQ( m_ui.Utils().GetCellID(), 13u );
	EXPECT_EQ( BestPing(), 80u );
}

TEST_F( Logon, TheResponseMayMoveSessionAndEngineToAnotherUniverse )
{
	const CTavokID tavokIDInternal( 7, k_EUniverseInternal, k_EAccountTypeIndividual );
	Service( "once ClientLogon reply ClientLogOnResponse 1=1 3=9 account=" + std::to_string( tavokIDInternal.ToUint64() ) );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( Session( &CCMInterface::GetTavokID ), tavokIDInternal );
	EXPECT_EQ( m_ui.Utils().GetConnectedUniverse(), k_EUniverseInternal );
}

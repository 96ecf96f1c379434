#include "clientdll/cm/cminterface.h"
#include "common/jobs/jobtype.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/user/userworld.h"
#include "tests/fixture/frameprobe.h"
#include "tests/support/machine.h"

namespace
{
class UserMessages : public CUserWorld
{
protected:
	UserMessages()
	{
		LogOn( "alice" );
		m_game.TakeCallbackIDs();
	}

	void Send( const std::string &strMessage )
	{
		Service( "send " + strMessage );
		Settle();
	}

	// The payloads of one kind of callback in hex, with blanks between them.
	std::string TakeHex( int iCallback )
	{
		std::string strHex;
		for ( const std::string &strPayload : m_ui.TakeAllBytes( iCallback ) )
			strHex += ( strHex.empty() ? "" : " " ) + CStandIn::Data( strPayload );
		return strHex;
	}

	std::string MarketingMessages()
	{
		std::string strMessages;
		char rgchURL[6];
		GID_t gid = 0;
		uint32 unFlags = 0;
		for ( uint32 i = 0; User().GetMarketingMessage( i, &gid, rgchURL, sizeof( rgchURL ), &unFlags ); i++ )
			strMessages += '(' + std::to_string( gid ) + ' ' + rgchURL + ' ' + std::to_string( unFlags ) + ')';
		return strMessages;
	}

	// The ids of all messages that start a job.
	static std::vector< std::string > RegisteredMessages()
	{
		std::vector< std::string > vecIDs;
		for ( int nMsg = 1; nMsg < 10000; nMsg++ )
		{
			if ( FindJobType( EMsg( nMsg ), k_EServerTypeClient ) )
				vecIDs.push_back( std::to_string( nMsg ) );
		}
		return vecIDs;
	}

	CClient m_game = m_ui.NewPipe( 480 );
};
}  // namespace

TEST_F( UserMessages, AccountInfoChangesOnlyWhatItCarries )
{
	Send( R"(768 2="DE" 5=3 6=1 7=0x60008 10=2 11=1 12=1 13=1)" );
	Send( R"(768 2="DE" 13=0)" );
	EXPECT_STREQ( m_ui.Utils().GetIPCountry(), "DE" );
	EXPECT_THAT( TakeIDs( m_game ), ElementsAre( IPCountry_t::k_iCallback ) );
	EXPECT_EQ( TakeHex( 915 ), "00 00" );
	EXPECT_EQ( std::pair( User().GetCountAuthedComputers(), User().GetTavokGuardProvider() ), std::pair( 3u, 2u ) );
	EXPECT_TRUE( User().BAccountLockedByIPT() && User().GetTavokGuardRequireCodeByDefault() &&
		User().ShowTavokGuardProviderOptions() && User().TavokGuardProviderMobileIsOption() );
	EXPECT_TRUE( User().BPromptToChangePassword() && User().BPromptToVerifyEmail() && User().BSupportUser() );
	EXPECT_FALSE( User().BAccountLocked() || User().BAccountShouldShowLockUI() );

	Send( "768 12=1" );
	EXPECT_FALSE( User().TavokGuardProviderMobileIsOption() );
}

TEST_F( UserMessages, EmailLimitsWalletAndSessionTokenFollowTheService )
{
	char rgchEmail[100];
	bool bFlag = true;
	Send( R"(5456 1="no address" 3=1 5=1 6=1)" );
	User().GetEmail( rgchEmail, sizeof( rgchEmail ), &bFlag );
	EXPECT_EQ( std::pair( std::string( rgchEmail ), bFlag ), std::pair( std::string( "alice@example.org" ), false ) );
	EXPECT_EQ( User().GetAccountSecurityPolicyFlags(), 10u );
	EXPECT_TRUE( m_game.WaitFor< AccountInfoUpdated_t >().m_bEmailValidationChanged );

	Send( "5430 1=1 2=1" );
	EXPECT_TRUE( User().BIsAccountLimited() && User().BIsAccountCommunityBanned() );
	OnEngine( [] { static_cast< ConVar * >( FindConCommandBase( "bTavok3LimitedUserEnable" ) )->SetValue( 0 ); } );
	EXPECT_FALSE( User().BIsAccountLimited() );
	Send( "5430" );
	EXPECT_FALSE( User().BIsAccountCommunityBanned() );

	for ( bool bHasWallet : { true, false } )
	{
		Send( "5528 2=500 3=1 1=" + std::to_string( bHasWallet ) );
		m_game.WaitFor< WalletChanged_t >();
		MoneyAmount_t amt;
		User().BGetWalletBalance( &bFlag, &amt );
		EXPECT_EQ( std::pair( bFlag, amt.m_nAmount ), std::pair( bHasWallet, bHasWallet ? 500 : 0 ) );
	}

	Send( "850 1=5000000000" );
	EXPECT_EQ( User().GetCurrentSessionToken(), 5000000000u );
}

TEST_F( UserMessages, APurchaseIsOfferedOnlyInARunningGameWithAnOverlay )
{
	const std::string strRequest =
		"5504 struct u8:1 kv:{ MessageObject={ TransID=u64:77 AppID=480 } } kv:{ MessageObject={ HasWallet=1 } }";
	Send( strRequest );
	EXPECT_EQ( Service( "bytes ClientMicroTxnAuthorize 0" ), "4d0000000000000003000000" );
	EXPECT_THAT( TakeIDs( m_ui ), ElementsAre( WalletChanged_t::k_iCallback ) );
	EXPECT_EQ( User().GetMicroTxnAppID( 77 ), 0u );

	m_game.User().AdvertiseGame( CGameID( 480 ), CTavokID(), 0, 0 );
	Send( strRequest );
	EXPECT_EQ( TakeHex( 944 ), "4d00000000000000e0010000" );
	EXPECT_EQ( User().GetMicroTxnAppID( 77 ), 480u );
	EXPECT_EQ( Service( "count ClientMicroTxnAuthorize" ), "1" );

	User().SetConfigInt( k_EUserConfigSectionSystem, "EnableGameOverlay", 0 );
	Send( strRequest );
	EXPECT_EQ( Service( "count ClientMicroTxnAuthorize" ), "2" );
}

TEST_F( UserMessages, AVerdictIsPostedOnceAndFindsItsTicketByCRCOrByItsBytes )
{
	std::string strTicket( 100, '\0' );
	uint32 cubTicket = 0;
	m_game.User().GetAuthSessionTicket( strTicket.data(), strTicket.size(), &cubTicket );
	WaitForMessages( "ClientAuthList" );
	const std::string strVerdict = "5429 1=id:bob 2=u64:480 3=3 ";
	const std::string strByCRC = " 6=" + Service( "field ClientAuthList 0 4[0].6" );

	Send( strVerdict + "4=1 6=12345 7=9" );
	Send( strVerdict + "4=2 7=4" + strByCRC );
	Send( strVerdict + "4=2" + strByCRC );
	Send( strVerdict + "4=3 5=hex:" + Service( "bytes ClientAuthList 0 4[0].7" ) );
	std::vector< uint32 > vecResponses;
	for ( const std::string &strPayload : m_game.TakeAllBytes( 143 ) )
		vecResponses.push_back( strPayload[8] );
	EXPECT_THAT( vecResponses, ElementsAre( 2, 3 ) );

	// The next list echoes the service's request, and the highest sequence of any verdict.
	Send( "5431 struct u32:6" );
	WaitForService( "field ClientAuthList -1 2", "6" );
	EXPECT_EQ( Service( "field ClientAuthList -1 3" ), "9" );

	CSpewCapture spew;
	Send( "5431 struct u8:7" );
	WaitForService( "field ClientAuthList -1 2", "0" );
}

TEST_F( UserMessages, ANewAuthenticationServerGetsTheAuthList )
{
	Send( "5501 1={ 1=41 } 1={ 1=7 2=1 }" );
	Send( "5501 1={ 1=41 2=1 } 2=7" );
	EXPECT_EQ( Service( "count ClientAuthList" ), "0" );
	OnUser( []( CUser &user ) {
		EXPECT_EQ( user.GetCMInterface().GetAvailableServiceCount( EServerType( 41 ) ), 1 );
		EXPECT_EQ( user.GetCMInterface().GetAvailableServiceCount( EServerType( 7 ) ), 0 );
	} );

	Send( "5501 1={ 1=41 2=1 }" );
	WaitForMessages( "ClientAuthList" );
}

TEST_F( UserMessages, AnUnavailableServerFailsTheWaitingJobAndTheAccountServerAlsoRepeatsTheLogon )
{
	Service( "on ClientDPCheckSpecialSurvey unavailable 0" );
	TavokAPICall_t hCall = User().RequestSpecialSurvey( 1 );
	WaitForMessages( "ClientDPCheckSpecialSurvey" );
	Settle();
	bool bFailed = false;
	EXPECT_FALSE( m_ui.Utils().IsAPICallCompleted( hCall, &bFailed ) );

	Send( "5500 struct u64:" + std::to_string( hCall ) + " u32:1620 u32:7" );
	EXPECT_TRUE( m_ui.Utils().IsAPICallCompleted( hCall, &bFailed ) );
	EXPECT_TRUE( User().BLoggedOn() );

	m_ui.LogOff();
	Service( "once ClientLogon unavailable 3" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon", 2 );
	WaitUntil( [&] { return User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
	Advance( 5 );
	m_ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( Service( "get connections" ), "2" );
}

TEST_F( UserMessages, NoticesBecomeCallbacksForTheUserInterface )
{
	const std::tuple< const char *, int, const char * > rgCases[] = {
		{ "781 struct u32:15", 409, "0f000000" },
		{ "795 struct u32:1", 916, "01000000" },
		{ "796 struct u32:1 u32:10 hex:ab*16", 917, "010000000a000000abababababababababababababababab" },
		{ "749 struct hex:ab*21", 902, "ababababababababababababababababababababab000000" },
		{ "798 struct u32:1 u32:0 u32:0", 919, "010000000000000000000000" },
		{ "5576 1=3", 958, "03000000" },
		{ "5582 1=1 3=3", 960, "010000000000000003000000" },
		{ "5507 1={ 1=20 } 1={ 1=10 }", 946, "14000000 0a000000" },
		// Type 3 has no payload. The last item is cut off, and one more is claimed than there is.
		{ "771 struct u16:4 u8:0 u32:1 u32:2 u8:3 u8:0", 911, "000000000100000002000000 000000000000000000000000" },
		{ "771 struct u16:1 u8:2 hex:ab*28 u8:2", 912, "02000000abababababababababababababababababababababababababababab" },
		{ "771 struct u16:1 u8:4 u32:1 u32:2 u32:3 u8:9", 913, "040900000200000003000000" },
	};
	for ( const auto &[pchMessage, iCallback, pchPayloads] : rgCases )
	{
		Send( pchMessage );
		EXPECT_EQ( TakeHex( iCallback ), pchPayloads ) << pchMessage;
	}
	EXPECT_THAT( TakeIDs( m_ui ), IsEmpty() );
	EXPECT_THAT( TakeIDs( m_game ), IsEmpty() );

	for ( auto [pchText, cchDelivered] : { std::pair( "hex:78*4095+00", 4095u ), { "hex:78*4096+00", 0 }, { "hex:78", 0 } } )
	{
		Send( std::string( "726 struct u64:9 u32:2 u32:0 " ) + pchText );
		auto message = m_ui.WaitFor< SystemMessage_t >();
		EXPECT_EQ( std::tuple( message.m_gidMessage + 0, message.m_unKind, strlen( message.m_rgchText ) ),
			std::tuple( 9u, 2u, cchDelivered ) );
	}
}

TEST_F( UserMessages, DamagedListsKeepWhatWasReadAndAreNotAnnounced )
{
	CSpewCapture spew;
	const std::tuple< const char *, const char *, bool > rgCases[] = {
		{ "5420 struct u32:0 u32:2 u64:1 str:http://long u64:2 str:\"\"", "(1 http: 0)(2  0)", true },
		{ "5420 struct u32:0 u32:2 u64:1 str:a u64:2 hex:62", "(1 a 0)", false },
		{ "5420 struct u32:0 u32:0", "", true },
		{ "5510 struct u32:0 u32:2 u32:24 u64:1 str:a u32:7 hex:00*6 u32:0 u64:2 str:b u32:8", "(1 a 7)(2 b 8)", true },
		{ "5510 struct u32:0 u32:2 u32:-2 u64:1 str:a u32:7 u32:18 u64:2 str:b u32:8", "(1 a 7)", false },
	};
	for ( const auto &[pchMessage, pchList, bAnnounced] : rgCases )
	{
		Send( pchMessage );
		EXPECT_EQ( MarketingMessages(), pchList ) << pchMessage;
		EXPECT_EQ( m_ui.TakeAll< MarketingMessagesUpdated_t >().size(), bAnnounced ) << pchMessage;
	}

	Send( "798 struct u32:1 u32:2000000000 u32:0 kv:{ MessageObject={ GID=u64:1 } } hex:00" );
	EXPECT_EQ( User().GetGuestPassToGiveCount(), 1u );
	EXPECT_THAT( TakeIDs( m_ui ), IsEmpty() );

	Send( "786 struct u16:2 u32:480 u32:9 u16:27015 u32:1 u32:5 u32:480" );
	EXPECT_EQ( TakeHex( 502 ), "090000008769000087690000e00100000100000001000000" );
	EXPECT_THAT( spew.Take(), HasSubstr( "error parsing MsgClientFavoritesList_t" ) );
}

TEST_F( UserMessages, AProtobufMessageThatDoesNotParseHasNoEffect )
{
	Service( "forget" );
	CSpewCapture spew;
	for ( const std::string &strID : RegisteredMessages() )
	{
		// Fields that most messages would accept, and then one that runs past the end.
		Service( "send " + strID + R"( 1=1 2="text" hex:fa077f)" );
		Service( "send " + strID + " 1=1 hex:fa077f" );
	}
	Settle();
	EXPECT_THAT( TakeIDs( m_ui ), IsEmpty() );
	EXPECT_THAT( Service( "log" ), testing::MatchesRegex( "((703|712) ?)+" ) );  // heartbeats and the answers to Settle
	EXPECT_EQ( Billing().GetNumLicenses(), 1u );
	EXPECT_FALSE( User().BIsAccountLimited() );
	OnUser( []( CUser &user ) { EXPECT_TRUE( user.GetCMInterface().BHasAvailableServices() ); } );
}

TEST_F( UserMessages, EveryRegisteredMessageSurvivesHostileBodies )
{
#ifdef SANITIZED_BUILD
	const double k_flLongestFrame = 0.5;
#else
	const double k_flLongestFrame = BEmulated() ? 0.5 : 0.05;
#endif
	std::vector< std::string > vecBodies = { "", "hex:01", "hex:00*64", "hex:ff*64", "hex:ffffff7f*16", "hex:0a00*500",
		"hex:1200*500" };
	for ( unsigned nSeed = 1; nSeed <= 6; nSeed++ )
		vecBodies.push_back( "hex:" + CStandIn::Data( RandomBytes( 3 << nSeed, nSeed ) ) );

	const std::vector< std::string > vecIDs = RegisteredMessages();
	ASSERT_GE( vecIDs.size(), 26u );
	CSpewCapture spew;
	CFrameProbe probe;
	for ( const std::string &strID : vecIDs )
	{
		for ( const std::string &strBody : vecBodies )
		{
			Service( "send " + strID + ' ' + strBody );
			Service( "send " + strID + " struct " + strBody );
		}
		Settle();

		// A loop that trusted a count would take far longer.
		EXPECT_LT( probe.TakeLongest(), k_flLongestFrame ) << strID;
		ASSERT_TRUE( User().BLoggedOn() ) << strID;
		m_ui.TakeCallbackIDs();
	}

	// The probe does notice a frame that is too long.
	OnEngine( [] {
		for ( double flEnd = ThreadProcessorSeconds() + 0.06; ThreadProcessorSeconds() < flEnd; )
			continue;
	} );
	EXPECT_GT( probe.TakeLongest(), 0.05 );

	// The user's memory is still in order.
	spew.Take();
	OnUser( []( CUser &user ) {
		CValidator validator;
		user.Validate( validator, "user" );
	} );
	EXPECT_EQ( spew.Take(), "" );
}

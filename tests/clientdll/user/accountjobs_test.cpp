#include "tests/clientdll/user/userworld.h"

using namespace std::literals;

namespace
{
class AccountJobs : public CUserWorld
{
protected:
	// The body of the latest request, with '|' for each NUL.
	std::string Request( int nMsg )
	{
		std::string strBody = GetService().AskBytes( "bytes " + std::to_string( nMsg ) + " -1" );
		std::ranges::replace( strBody, '\0', '|' );
		return strBody;
	}

	// The logons, the logoffs and the requests of one id that the service has received.
	std::string Story( int nMsg )
	{
		std::istringstream log( Service( "log" ) );
		std::string strStory;
		for ( int nID; log >> nID; )
			strStory += nID == 5514 ? "on " : nID == 706 ? "off " : nID == nMsg ? "ask " : "";
		return strStory;
	}

	EResult WaitForResult( int iCallback )
	{
		EResult eResult;
		m_ui.WaitForBytes( iCallback ).copy( reinterpret_cast< char * >( &eResult ), sizeof( eResult ) );
		return eResult;
	}
};
}  // namespace

TEST_F( AccountJobs, EachRequestCarriesItsStringsAndReportsTheServicesResult )
{
	static const std::string s_strLong( 400, 'x' );
	const struct
	{
		void ( *m_pfnCall )( IClientUser & );
		int m_nRequest, m_nReply, m_iCallback;
		std::string m_strBody;
	} rgCases[] = {
		{ []( IClientUser &user ) { user.VerifyPassword( "pw" ); }, 5483, 5484, 940, "|pw|" },
		{ []( IClientUser &user ) { user.VerifyPassword( NULL ); }, 5483, 5484, 940, "||" },
		{ []( IClientUser &user ) { user.ChangePassword( "old", "new" ); }, 5457, 805, 929, "|old|new||" },
		{ []( IClientUser &user ) { user.ChangePasswordWithCode( s_strLong.c_str(), s_strLong.c_str(), NULL ); }, 5457, 805, 929,
			'|' + s_strLong.substr( 0, 80 ) + "||" + s_strLong.substr( 0, 19 ) + '|' },
		{ []( IClientUser &user ) { user.ChangeSecretQuestionAndAnswer( "pw", 9, "q", "a" ); }, 5459, 892, 931, "|pw|q|a||" },
		{ []( IClientUser &user ) { user.ChangeSecretQuestionAndAnswerWithCode( "pw", "c", "q", "a" ); }, 5459, 892, 931,
			"|pw|q|a|c|" },
		{ []( IClientUser &user ) { user.RequestChangeEmail( "pw", 'k' ); }, 5454, 5455, 939,
			"pw" + std::string( 79, '|' ) + "k|||" },
		{ []( IClientUser &user ) { user.SendValidationEmail(); }, 5448, 5449, 938, "|" },
	};
	LogOn( "alice" );
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_strBody );
		const std::string strOnce = "once " + std::to_string( test.m_nRequest ) + " reply ";
		Service( strOnce + std::to_string( test.m_nReply ) + " struct u32:15" );
		test.m_pfnCall( User() );
		EXPECT_EQ( WaitForResult( test.m_iCallback ), k_EResultAccessDenied );
		EXPECT_EQ( Request( test.m_nRequest ), test.m_strBody );

		CSpewCapture spew;
		Service( strOnce + "5403 struct u32:1" );
		test.m_pfnCall( User() );
		EXPECT_EQ( WaitForResult( test.m_iCallback ), k_EResultTimeout );
		EXPECT_THAT( spew.Take(), HasSubstr( ": Unexpected message (k_EMsgClientCreateAccountResponse/5403)." ) );
	}
}

TEST_F( AccountJobs, OnlyAnAcceptedPasswordServesTheNextConnection )
{
	LogOn( "alice" );
	User().ChangePassword( "secret", "accepted" );
	EXPECT_EQ( m_ui.WaitFor< ChangePasswordResult_t >().m_eResult, k_EResultOK );
	User().ChangePassword( "wrong", "refused" );
	EXPECT_EQ( m_ui.WaitFor< ChangePasswordResult_t >().m_eResult, k_EResultInvalidPassword );

	Service( "drop" );
	m_ui.WaitFor< TavokServersDisconnected_t >();
	AdvanceUntil( [&] { return Service( "count ClientLogon" ) == "2"; }, 120 );
	EXPECT_EQ( Service( "field ClientLogon -1 51" ), "accepted" );
}

TEST_F( AccountJobs, OnlyAFinalEmailChangeBecomesTheUsersAddress )
{
	auto Email = [&] {
		char rgchEmail[100] = {};
		bool bValidated;
		User().GetEmail( rgchEmail, sizeof( rgchEmail ), &bValidated );
		return std::string( rgchEmail );
	};
	LogOn( "alice" );
	Service( "on ClientEmailChange4 reply ClientEmailChangeResponse4 1=1" );
	User().ChangeEmailWithCode( "secret", "", "first@example.org", false );
	EXPECT_FALSE( m_ui.WaitFor< ChangeEmailResult_t >().m_bFinal );
	EXPECT_EQ(
		Service( "fields ClientEmailChange4 -1" ) + " new=" + Service( "field ClientEmailChange4 -1 5" ), "1 2 4 5 new=1" );
	EXPECT_EQ( Email(), "alice@example.org" );

	User().ChangeEmail( NULL, "second@example.org" );
	EXPECT_TRUE( m_ui.WaitFor< ChangeEmailResult_t >().m_bFinal );
	EXPECT_EQ( Service( "fields ClientEmailChange4 -1" ) + " new=" + Service( "field ClientEmailChange4 -1 5" ), "2 4 5 new=0" );
	EXPECT_EQ( Email(), "second@example.org" );
}

TEST_F( AccountJobs, CreatingAnAccountLogsTheUserOffAndOnAnonymously )
{
	LogOn( "alice" );
	Service( "forget" );
	{
		CSpewCapture spew;
		User().CreateAccount( "Carol", "Pass", "Carol@Example.org", 0, "Who?", "Me" );
		EXPECT_EQ( m_ui.WaitFor< CreateAccountResult_t >().m_eResult, k_EResultOK );
		EXPECT_THAT( spew.Take(), HasSubstr( "GetLogonState() == k_ELogonStateNotLoggedOn" ) );
	}
	WaitForMessages( "ClientLogOff", 2 );
	EXPECT_EQ( Story( 5462 ), "off on ask off " );
	EXPECT_EQ( Service( "@anonymous count ClientCreateAccount3" ), "1" );
	EXPECT_EQ( Request( 5462 ), "|carol|Pass|carol@example.org|Who?|Me|" );

	Service( "once ClientCreateAccount3 silence" );
	User().CreateAccount( "dave", NULL, NULL, 0, NULL, NULL );
	WaitForMessages( "ClientCreateAccount3", 2 );
	Advance( 21 );
	EXPECT_EQ( m_ui.WaitFor< CreateAccountResult_t >().m_eResult, k_EResultTimeout );
	m_ui.TakeCallbackIDs();
	m_ui.LogOn( "carol", "Pass" );
}

// The session must have ended before the job stops waiting for that, or its anonymous logon is refused.
TEST_F( AccountJobs, AnAccountCanBeCreatedAlthoughTheCMHasVanished )
{
	LogOn( "alice" );
	Service( "forget" );
	Service( "hang" );
	CSpewCapture spew;
	User().CreateAccount( "carol", "pass", "carol@example.org", 0, "Who?", "Me" );
	AdvanceUntil( [&] { return Service( "count ClientCreateAccount3" ) == "1"; }, 40 );
	EXPECT_EQ( m_ui.WaitFor< CreateAccountResult_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "@anonymous count ClientCreateAccount3" ), "1" );
}

TEST_F( AccountJobs, AForgottenPasswordIsHandledWithoutALogon )
{
	for ( auto [strFlag, bExpected] : { std::pair( ""s, true ), { " u32:0", false }, { " u32:256", true } } )
	{
		Service( "once ClientRequestForgottenPasswordEmail3 reply ClientRequestForgottenPasswordEmailResponse struct u32:1" +
			strFlag );
		User().RequestForgottenPasswordEmail( "alice", "guess" );
		ForgottenPasswordEmailResult_t result = m_ui.WaitFor< ForgottenPasswordEmailResult_t >();
		EXPECT_EQ( result.m_eResult, k_EResultOK );
		EXPECT_EQ( result.m_bReplyFlag, bExpected );
	}
	EXPECT_EQ( Request( 5461 ), "|alice|guess|NV1|" );

	Service( "account alice answer=blue" );
	EXPECT_NE( User().ResetPassword( "alice", "2nd", "fresh", "4th", "blue" ), k_uAPICallInvalid );
	EXPECT_EQ( m_ui.WaitFor< ResetPasswordResult_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Request( 5551 ), "|alice|blue|fresh|2nd|4th|" );
	EXPECT_FALSE( User().BLoggedOn() );
}

TEST_F( AccountJobs, ALookUpLogsOnOnlyIfNobodyIs )
{
	Service( "once ClientRequestAccountData reply ClientRequestAccountDataResponse 2=14 5=one 7=" + std::string( 70, 'x' ) );
	User().IsAccountNameInUse( "alice" );
	AccountNameInUseResult_t name = m_ui.WaitFor< AccountNameInUseResult_t >();
	EXPECT_EQ( name.m_eResult, k_EResultDuplicateName );
	EXPECT_THAT( name.m_rgrgchSuggestions, ElementsAre( "one"s, ""s, std::string( 63, 'x' ) ) );
	WaitForMessages( "ClientLogOff" );

	m_ui.TakeCallbackIDs();
	LogOn( "bob" );
	Service( "once ClientRequestAccountData reply ClientRequestAccountDataResponse 2=1 4=2" );
	Service( "once ClientRequestAccountData reply ClientRequestAccountDataResponse 2=1 4=2 hex:1aff" );
	User().FindAccountsByEmailAddress( "a@example.org" );
	EXPECT_THAT( m_ui.WaitFor< AccountSearchResult_t >(), testing::FieldsAre( k_EResultOK, 2u, 1u ) );
	CSpewCapture spew;
	User().GetNumAccountsWithEmailAddress( "a@example.org" );
	EXPECT_THAT( m_ui.WaitFor< AccountSearchResult_t >(), testing::FieldsAre( k_EResultTimeout, 0u, 3u ) );
	EXPECT_EQ( Story( 5549 ), "on ask off on ask ask " );
}

TEST_F( AccountJobs, LookUpsAtOnceDoNotEndEachOthersSession )
{
	Service( "on ClientRequestAccountData reply ClientRequestAccountDataResponse 2=1 4=2" );
	User().FindAccountsByEmailAddress( "a@example.org" );
	User().GetNumAccountsWithEmailAddress( "a@example.org" );
	EXPECT_EQ( m_ui.WaitFor< AccountSearchResult_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( m_ui.WaitFor< AccountSearchResult_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Story( 5549 ), "on ask off on ask off " );
}

TEST_F( AccountJobs, ALookUpWhileTheSessionReconnectsLeavesItToItsAccount )
{
	LogOn( "alice" );
	Service( "on ClientRequestAccountData reply ClientRequestAccountDataResponse 2=1" );
	Service( "drop" );
	m_ui.WaitFor< TavokServersDisconnected_t >();
	User().IsAccountNameInUse( "carol" );
	EXPECT_EQ( m_ui.WaitFor< AccountNameInUseResult_t >().m_eResult, k_EResultOK );
	EXPECT_TRUE( User().BLoggedOn() );
	EXPECT_EQ( User().GetTavokID(), m_idAlice );
}

TEST_F( AccountJobs, TheEndOfARequestDoesNotLogOffAPersonWhoLoggedOnMeanwhile )
{
	Service( "on ClientRequestAccountData silence" );
	User().IsAccountNameInUse( "carol" );
	WaitForMessages( "ClientRequestAccountData" );
	m_ui.LogOff();
	m_ui.TakeCallbackIDs();
	LogOn( "alice" );
	AdvanceUntil( [&] { return m_ui.BHasCallback( AccountNameInUseResult_t::k_iCallback ); }, 60 );
	EXPECT_TRUE( User().BLoggedOn() );
	EXPECT_EQ( Story( 5549 ), "on ask off on " );
}

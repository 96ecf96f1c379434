// Requests about an account: creating it, its password, secret question and e-mail address, and look-ups. Each is one
// request and one reply, and ends with a callback to the user interface. Without a good reply the result is a timeout.

#include "clientdll/cm/cmmessages.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// The service's limits, with the terminator. Longer strings are cut.
constexpr int k_cchAccountName = 64;
constexpr int k_cchPassword = 81;
constexpr int k_cchEmail = 322;
constexpr int k_cchCode = 20;
constexpr int k_cchSecretQA = 255;

constexpr uint32 k_cMicroSecLogOffPoll = 100'000;
constexpr uint32 k_cSecLogOffTimeout = 15;

#pragma pack( push, 1 )
// An empty body. The request consists of the strings that follow it.
struct MsgClientJustStrings_t
{};

struct MsgClientRequestChangeMail_t
{
	char m_rgchPassword[k_cchPassword];
	uint32 m_unKind;
};
static_assert( sizeof( MsgClientRequestChangeMail_t ) == 85 );
#pragma pack( pop )

enum EAccountDataAction : uint32
{
	k_EAccountDataFindByEmail = 1,
	k_EAccountDataCountByEmail = 3,
	k_EAccountDataIsNameInUse = 4,
};

// Some requests are for people who cannot log on. The job then logs the user on anonymously, and off again at the end.
enum EAnonymousLogOn
{
	k_EAnonymousNever,
	k_EAnonymousAlways,  // an account that is logged on is logged off first
	k_EAnonymousIfLoggedOff,
};

struct AccountRequest_t
{
	RequestType_t m_type;
	bool m_bAssertsOnOtherReply = true;  // when the reply has an unexpected id
	EAnonymousLogOn m_eAnonymous = k_EAnonymousNever;
	uint32 m_cSecFinalLogOffTimeout = k_cSecLogOffTimeout;
};

constexpr EConnectionPriority k_eMedium = k_EConnectionPriorityMedium;
constexpr EConnectionPriority k_eHigh = k_EConnectionPriorityHigh;

// clang-format off
constexpr AccountRequest_t k_createAccount = {
	{ "CClientJobCreateAccount", k_EMsgClientCreateAccount3, k_EMsgClientCreateAccountResponse, k_eMedium, 60, 20 },
	true, k_EAnonymousAlways };
constexpr AccountRequest_t k_resetPassword = {
	{ "CClientJobResetForgottenPassword", k_EMsgClientResetForgottenPassword4, k_EMsgClientResetForgottenPasswordResponse,
		k_eMedium, 20, 20 },
	true, k_EAnonymousAlways, 5 };
constexpr AccountRequest_t k_forgottenPasswordEmail = {
	{ "CClientJobRequestForgottenPasswordEmail", k_EMsgClientRequestForgottenPasswordEmail3,
		k_EMsgClientRequestForgottenPasswordEmailResponse, k_eHigh },
	false, k_EAnonymousAlways };
constexpr AccountRequest_t k_accountData = {
	{ "CClientJobRequestAccountData", k_EMsgClientRequestAccountData, k_EMsgClientRequestAccountDataResponse, k_eHigh },
	false, k_EAnonymousIfLoggedOff };
constexpr AccountRequest_t k_verifyPassword = {
	{ "CClientJobVerifyPassword", k_EMsgClientVerifyPassword, k_EMsgClientVerifyPasswordResponse, k_eHigh, 10 } };
constexpr AccountRequest_t k_changePassword = {
	{ "CClientJobChangePassword", k_EMsgClientPasswordChange3, k_EMsgClientPasswordChangeResponse, k_eHigh } };
constexpr AccountRequest_t k_changeSecretQA = {
	{ "CClientJobChangeSecretQA", k_EMsgClientPersonalQAChange3, k_EMsgClientSecretQAChangeResponse, k_eHigh } };
constexpr AccountRequest_t k_changeEmail = {
	{ "CClientJobChangeEmail", k_EMsgClientEmailChange4, k_EMsgClientEmailChangeResponse4, k_eHigh },
	false };
constexpr AccountRequest_t k_requestChangeMail = {
	{ "CClientJobRequestChangeMail", k_EMsgClientRequestChangeMail, k_EMsgClientRequestChangeMailResponse, k_eMedium } };
constexpr AccountRequest_t k_validateMail = {
	{ "CClientJobRequestValidateMail", k_EMsgClientRequestValidationMail, k_EMsgClientRequestValidationMailResponse, k_eMedium } };
// clang-format on

void WipeSecrets( CMsgBase &msg )
{
	explicit_bzero( const_cast< uint8 * >( msg.PubPkt() ), msg.CubPkt() );
}

void WipeSecrets( CProtoBufMsg< CMsgClientEmailChange > &msg )
{
	for ( std::string *pstr : { msg.Body().mutable_password(), msg.Body().mutable_code() } )
		explicit_bzero( pstr->data(), pstr->size() );
}

void WipeSecrets( CProtoBufMsg< CMsgClientRequestAccountData > & ) {}

// The request message is the only copy of its secrets that the job holds.
template < class TRequestBody, class TReplyBody = MsgClientGenericResponse_t >
class CAccountJob final : public CRequestJob< TRequestBody, TReplyBody >
{
	using Base_t = CRequestJob< TRequestBody, TReplyBody >;

public:
	using Report_t = std::function< void( CUser &user, typename Base_t::Request_t &request, typename Base_t::Reply_t *pReply ) >;

	// The account name is what an anonymous logon carries.
	CAccountJob( CUser *pUser, const AccountRequest_t &request, Report_t fnReport, const char *pchAccountName = "" )
		: Base_t( pUser, request.m_type ), m_request( request ), m_fnReport( std::move( fnReport ) ),
		  m_strAccountName( pchAccountName )
	{}

private:
	~CAccountJob() override { WipeSecrets( this->Request() ); }

	bool BYieldingRunAPIJob() override
	{
		const bool bAnonymous = BYieldingTakeAnonymousTurn();
		if ( bAnonymous )
			YieldingLogOnAnonymously();

		typename Base_t::Reply_t *pReply = this->YieldingAsk();
		if ( bAnonymous && BStillAnonymous() )
		{
			YieldingLogOff( m_request.m_cSecFinalLogOffTimeout );
			if ( m_request.m_eAnonymous == k_EAnonymousAlways )
				AssertLoggedOff();
		}
		m_fnReport( *this->m_pUser, this->Request(), pReply );
		return true;
	}

	void OnUnexpectedReply( EMsg eMsg ) override
	{
		AssertMsg( !m_request.m_bAssertsOnOtherReply, "%s: Unexpected message (%s/%d).\n", this->GetName(),
			PchMsgNameFromEMsg( eMsg ), eMsg );
	}

	bool BLoggedOff() const { return this->m_pUser->GetLogonState() == k_ELogonStateNotLoggedOn; }
	bool BOffline() const { return this->m_pUser->GetCMInterface().GetSessionState() == k_ESessionStateOffline; }
	void AssertLoggedOff() const
	{
		AssertAs( BLoggedOff(), "m_pUser->GetCMInterface().GetLogonState() == k_ELogonStateNotLoggedOn" );
	}

	// The anonymous session may have ended early, and a person may have logged on since.
	bool BStillAnonymous() const { return this->m_pUser->GetTavokID().GetEAccountType() == k_EAccountTypeAnonUser; }

	// Returns whether the job is to log on anonymously. It then holds a lock until it ends, because its final logoff would
	// also end the session of another such job.
	bool BYieldingTakeAnonymousTurn()
	{
		CLock &lock = this->m_pUser->GetAnonymousLogOnLock();
		if ( m_request.m_eAnonymous == k_EAnonymousNever || !this->BYieldingAcquireLock( &lock ) )
			return false;
		if ( m_request.m_eAnonymous == k_EAnonymousAlways || BOffline() )
			return true;
		this->ReleaseLock( &lock );
		return false;
	}

	void YieldingLogOnAnonymously()
	{
		AssertLoggedOff();
		if ( !BOffline() )
			YieldingLogOff( k_cSecLogOffTimeout );
		this->m_pUser->LogOnAsAnonymousUser( m_strAccountName );
	}

	void YieldingLogOff( uint32 cSecTimeout )
	{
		this->m_pUser->LogOff();
		CSTime stStart;
		while ( !BLoggedOff() && this->BYieldingSleepUnlessExpired( k_cMicroSecLogOffPoll, stStart, cSecTimeout * 1'000'000ll ) )
			;
	}

	const AccountRequest_t &m_request;
	const Report_t m_fnReport;
	const CUtlString m_strAccountName;
};

using CStringsJob = CAccountJob< MsgClientJustStrings_t >;
using CStringsMsg = CClientMsg< MsgClientJustStrings_t >;
using CResultMsg = CClientMsg< MsgClientGenericResponse_t >;

EResult ResultOf( const CResultMsg *pReply )
{
	return pReply ? pReply->Body().m_eResult : k_EResultTimeout;
}

template < class TCallback >
void PostResult( CUser &user, CMsgBase &, const CResultMsg *pReply )
{
	user.PostCallbackToUI( TCallback{ ResultOf( pReply ) } );
}

// A string argument, cut to the service's limit. NULL is "".
std::string_view Cut( const char *pch, int cchLimit )
{
	return std::string_view( OrEmpty( pch ) ).substr( 0, cchLimit - 1 );
}

std::string LowerCase( std::string_view text )
{
	std::string str( text );
	for ( char &ch : str )
		ch = ch >= 'A' && ch <= 'Z' ? ch - 'A' + 'a' : ch;
	return str;
}

// Returns the job's id.
JobID_t StartWithStrings( CStringsJob *pJob, std::initializer_list< std::string_view > strings )
{
	// The strings are added in one piece: a message that grew would leave secrets behind in freed memory.
	char rgchAll[1024];
	int cchAll = 0;
	for ( std::string_view string : strings )
	{
		cchAll += string.copy( rgchAll + cchAll, string.size() );
		rgchAll[cchAll++] = '\0';
	}
	pJob->Request().AddVarData( rgchAll, cchAll );
	explicit_bzero( rgchAll, cchAll );

	JobID_t jobID = pJob->GetJobID();
	pJob->StartJob();
	return jobID;
}
static_assert( k_cchAccountName + k_cchPassword + k_cchEmail + 2 * k_cchSecretQA <= 1024, "the longest request must fit" );

void StartChangeEmail( CUser *pUser, const char *pchPassword, const char *pchCode, const char *pchNewEmail, bool bFinal )
{
	auto *pJob = new CAccountJob< CMsgClientEmailChange, CMsgClientEmailChangeResponse >(
		pUser, k_changeEmail, []( CUser &user, auto &request, auto *pReply ) {
			EResult eResult = pReply ? EResult( pReply->Body().eresult() ) : k_EResultTimeout;
			if ( eResult == k_EResultOK && request.Body().final() )
				user.SetEmail( request.Body().email().c_str() );
			user.PostCallbackToUI( ChangeEmailResult_t{ eResult, request.Body().final() } );
		} );

	CMsgClientEmailChange &body = pJob->Request().Body();
	if ( *OrEmpty( pchPassword ) )
		body.mutable_password()->assign( Cut( pchPassword, k_cchPassword ) );
	body.mutable_email()->assign( Cut( pchNewEmail, k_cchEmail ) );
	if ( *OrEmpty( pchCode ) )
		body.mutable_code()->assign( Cut( pchCode, k_cchCode ) );
	body.set_final( bFinal );
	body.set_newmethod( pchCode != NULL );
	pJob->StartJob();
}

void ReportAccountData( CUser &user, CProtoBufMsg< CMsgClientRequestAccountData > &request,
	CProtoBufMsg< CMsgClientRequestAccountDataResponse > *pReply )
{
	const auto &reply = pReply ? pReply->Body() : CMsgClientRequestAccountDataResponse::default_instance();
	EResult eResult = pReply ? EResult( reply.eresult() ) : k_EResultTimeout;
	if ( request.Body().action() != k_EAccountDataIsNameInUse )
		return user.PostCallbackToUI( AccountSearchResult_t{ eResult, reply.ct_matches(), request.Body().action() } );

	AccountNameInUseResult_t result{ eResult };
	Q_strncpy( result.m_rgrgchSuggestions[0], reply.account_name_suggestion1().c_str(), k_cchAccountName );
	Q_strncpy( result.m_rgrgchSuggestions[1], reply.account_name_suggestion2().c_str(), k_cchAccountName );
	Q_strncpy( result.m_rgrgchSuggestions[2], reply.account_name_suggestion3().c_str(), k_cchAccountName );
	user.PostCallbackToUI( result );
}

void StartAccountData( CUser *pUser, const char *pchAccountOrEmail, EAccountDataAction eAction )
{
	auto *pJob = new CAccountJob< CMsgClientRequestAccountData, CMsgClientRequestAccountDataResponse >(
		pUser, k_accountData, ReportAccountData );
	pJob->Request().Body().mutable_account_or_email()->assign( Cut( pchAccountOrEmail, k_cchEmail ) );
	pJob->Request().Body().set_action( eAction );
	pJob->StartJob();
}
}  // namespace

void CUser::CreateAccount( const char *pchAccountName, const char *pchPassword, const char *pchEmail, uint32,
	const char *pchQuestion, const char *pchAnswer )
{
	StartWithStrings( new CStringsJob( this, k_createAccount, PostResult< CreateAccountResult_t > ),
		{ LowerCase( Cut( pchAccountName, k_cchAccountName ) ), Cut( pchPassword, k_cchPassword ),
			LowerCase( Cut( pchEmail, k_cchEmail ) ), Cut( pchQuestion, k_cchSecretQA ), Cut( pchAnswer, k_cchSecretQA ) } );
}

TavokAPICall_t CUser::ResetPassword(
	const char *pchAccountName, const char *pchText2, const char *pchText3, const char *pchText4, const char *pchText5 )
{
	return StartWithStrings( new CStringsJob( this, k_resetPassword, PostResult< ResetPasswordResult_t >, pchAccountName ),
		{ Cut( pchAccountName, k_cchAccountName ), Cut( pchText5, k_cchSecretQA ), Cut( pchText3, k_cchPassword ),
			Cut( pchText2, k_cchPassword ), Cut( pchText4, k_cchSecretQA ) } );
}

void CUser::RequestForgottenPasswordEmail( const char *pchAccountName, const char *pchPassword )
{
	auto Report = []( CUser &user, CStringsMsg &, CResultMsg *pReply ) {
		// An older service leaves the flag out, which means true.
		uint32 unFlag = pReply != NULL;
		if ( pReply && pReply->CubReadRemaining() >= int( sizeof( unFlag ) ) )
			(void)pReply->BReadUintData( &unFlag );
		user.PostCallbackToUI( ForgottenPasswordEmailResult_t{ ResultOf( pReply ), unFlag != 0 } );
	};
	StartWithStrings( new CStringsJob( this, k_forgottenPasswordEmail, Report, pchAccountName ),
		{ Cut( pchAccountName, k_cchAccountName ), Cut( pchPassword, k_cchPassword ), "NV1" } );
}

void CUser::VerifyPassword( const char *pchPassword )
{
	StartWithStrings(
		new CStringsJob( this, k_verifyPassword, PostResult< VerifyPasswordResult_t > ), { Cut( pchPassword, k_cchPassword ) } );
}

void CUser::ChangePassword( const char *pchPassword, const char *pchNewPassword )
{
	ChangePasswordWithCode( pchPassword, NULL, pchNewPassword );
}

void CUser::ChangePasswordWithCode( const char *pchPassword, const char *pchCode, const char *pchNewPassword )
{
	auto Report = []( CUser &user, CStringsMsg &request, CResultMsg *pReply ) {
		const char *pchOld = reinterpret_cast< const char * >( request.PubVarData() );
		const char *pchNew = pchOld + strlen( pchOld ) + 1;
		if ( ResultOf( pReply ) == k_EResultOK )
			user.OnPasswordChanged( pchNew );
		user.PostCallbackToUI( ChangePasswordResult_t{ ResultOf( pReply ) } );
	};
	StartWithStrings( new CStringsJob( this, k_changePassword, Report ),
		{ Cut( pchPassword, k_cchPassword ), Cut( pchNewPassword, k_cchPassword ), Cut( pchCode, k_cchCode ) } );
}

void CUser::ChangeSecretQuestionAndAnswer( const char *pchPassword, uint32, const char *pchQuestion, const char *pchAnswer )
{
	ChangeSecretQuestionAndAnswerWithCode( pchPassword, NULL, pchQuestion, pchAnswer );
}

void CUser::ChangeSecretQuestionAndAnswerWithCode(
	const char *pchPassword, const char *pchCode, const char *pchQuestion, const char *pchAnswer )
{
	StartWithStrings( new CStringsJob( this, k_changeSecretQA, PostResult< ChangeSecretQAResult_t > ),
		{ Cut( pchPassword, k_cchPassword ), Cut( pchQuestion, k_cchSecretQA ), Cut( pchAnswer, k_cchSecretQA ),
			Cut( pchCode, k_cchCode ) } );
}

void CUser::ChangeEmail( const char *pchPassword, const char *pchNewEmail )
{
	StartChangeEmail( this, pchPassword, NULL, pchNewEmail, true );
}

void CUser::ChangeEmailWithCode( const char *pchPassword, const char *pchCode, const char *pchNewEmail, bool bFinal )
{
	StartChangeEmail( this, pchPassword, pchCode, pchNewEmail, bFinal );
}

void CUser::RequestChangeEmail( const char *pchPassword, uint32 unKind )
{
	auto *pJob =
		new CAccountJob< MsgClientRequestChangeMail_t >( this, k_requestChangeMail, PostResult< RequestChangeEmailResult_t > );
	MsgClientRequestChangeMail_t &body = pJob->Request().Body();
	Q_strncpy( body.m_rgchPassword, OrEmpty( pchPassword ), sizeof( body.m_rgchPassword ) );
	body.m_unKind = unKind;
	pJob->StartJob();
}

void CUser::SendValidationEmail()
{
	StartWithStrings( new CStringsJob( this, k_validateMail, PostResult< ValidationEmailResult_t > ), {} );
}

void CUser::FindAccountsByEmailAddress( const char *pchEmail )
{
	StartAccountData( this, pchEmail, k_EAccountDataFindByEmail );
}

void CUser::GetNumAccountsWithEmailAddress( const char *pchEmail )
{
	StartAccountData( this, pchEmail, k_EAccountDataCountByEmail );
}

void CUser::IsAccountNameInUse( const char *pchAccountName )
{
	StartAccountData( this, pchAccountName, k_EAccountDataIsNameInUse );
}

#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "common/settings/registry.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr int k_cchMaxWebAuthToken = 256;
static constexpr uint32 k_cSecsBetweenOAuthTokens = 60;

namespace
{
class CClientJobGetWGAuthToken final : public CAPIJob
{
public:
	explicit CClientJobGetWGAuthToken( CUser *pUser ) : CAPIJob( pUser, "CClientJobGetWGAuthToken" ) {}

private:
	~CClientJobGetWGAuthToken() override { explicit_bzero( m_result.m_rgchToken, sizeof( m_result.m_rgchToken ) ); }

	bool BYieldingRunAPIJob() override
	{
		// A nonce works only once, so the session's may be used up.
		m_result.m_bSuccess =
			( BYieldingAuthenticate() || ( BYieldingRenewNonce() && BYieldingAuthenticate() ) ) && BSameAccount();
		if ( m_result.m_bSuccess )
			m_pUser->GetAccountValues().m_sWGAuthToken = m_result.m_rgchToken;
		else
			explicit_bzero( m_result.m_rgchToken, sizeof( m_result.m_rgchToken ) );
		PostAPIResult( m_result );
		return true;
	}

	bool BYieldingAuthenticate()
	{
		return m_pUser->GetCMInterface().BYieldingWebAPIAuthenticateUser( m_result.m_rgchToken, k_cchMaxWebAuthToken );
	}

	bool BYieldingRenewNonce()
	{
		m_msgRequest.SetSourceJobID( GetJobID() );
		if ( !m_pUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( m_msgRequest ) ||
			!BYieldingWaitForReply( &m_msgReply, k_EMsgClientRequestWebAPIAuthenticateUserNonceResponse ) )
			return false;

		m_pUser->GetCMInterface().SetWebAPIAuthenticateUserNonce( m_msgReply.Body().webapi_authenticate_user_nonce().c_str() );
		return true;
	}

	CProtoBufMsg< CMsgClientRequestWebAPIAuthenticateUserNonce > m_msgRequest{ k_EMsgClientRequestWebAPIAuthenticateUserNonce };
	CProtoBufMsg< CMsgClientRequestWebAPIAuthenticateUserNonceResponse > m_msgReply;
	WebAuthTokenResult_t m_result;
};

class CClientJobRequestOAuthTokenForApp final
	: public CRequestJob< CMsgClientRequestOAuthTokenForApp, CMsgClientRequestOAuthTokenForAppResponse >
{
public:
	CClientJobRequestOAuthTokenForApp( CUser *pUser, const char *pchScope )
		: CRequestJob( pUser,
			  { "CClientJobRequestOAuthTokenForApp", k_EMsgClientRequestOAuthTokenForApp,
				  k_EMsgClientRequestOAuthTokenForAppResponse } ),
		  m_strScope( pchScope )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		PostAPIResult( OAuthTokenResult_t{ YieldingGetToken() } );
		return true;
	}

	EResult YieldingGetToken()
	{
		OAuthToken_t &token = m_pUser->GetAccountValues().m_mapOAuthTokens.FindOrInsert( GetAppID() );
		if ( token.m_jobIDRequest != k_GIDNil )
			return k_EResultDuplicateRequest;
		if ( !token.m_bInvalidated && token.m_strScope == m_strScope )
			return k_EResultOK;
		if ( CRTime::RTime32TimeCur() - token.m_rtimeReceived < k_cSecsBetweenOAuthTokens )
			return k_EResultLimitExceeded;

		token.m_jobIDRequest = GetJobID();
		token.m_bInvalidated = true;
		token.m_strScope = m_strScope;

		Request().Body().set_app_id( GetAppID() );
		Request().Body().set_oauth_scope( m_strScope.Get() );
		Reply_t *pReply = YieldingAsk();
		EResult eResult = pReply ? EResult( pReply->Body().eresult() ) : k_EResultNoConnection;
		EndRequest( eResult, pReply ? pReply->Body().oauth_token().c_str() : "" );
		return eResult;
	}

	void EndRequest( EResult eResult, const char *pchToken )
	{
		// If another account has logged on meanwhile, the entry is gone or belongs to one of its requests.
		OAuthToken_t *pToken = m_pUser->GetAccountValues().m_mapOAuthTokens.FindElement( GetAppID() );
		if ( !pToken || pToken->m_jobIDRequest != GetJobID() )
			return;

		pToken->m_jobIDRequest = k_GIDNil;
		if ( eResult != k_EResultOK )
			return;
		pToken->m_strToken = pchToken;
		pToken->m_bInvalidated = pToken->m_strToken.IsEmpty();
		pToken->m_rtimeReceived = CRTime::RTime32TimeCur();
	}

	CUtlString m_strScope;
};
}  // namespace

TavokAPICall_t CUser::RequestWebAuthToken()
{
	uint32 unOffline = 0;
	BGetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Offline", &unOffline );
	if ( unOffline != 0 )
		return 0;

	m_account.m_sWGAuthToken.Clear();
	return StartAPIJob( new CClientJobGetWGAuthToken( this ) );
}

bool CUser::GetCurrentWebAuthToken( char *pchToken, int32 cchToken )
{
	if ( m_account.m_sWGAuthToken.IsEmpty() )
		return false;
	Q_strncpy( pchToken, m_account.m_sWGAuthToken, cchToken );
	return true;
}

TavokAPICall_t CUser::RequestOAuthTokenForApp( const char *pchScope )
{
	return StartAPIJob( new CClientJobRequestOAuthTokenForApp( this, pchScope ) );
}

static bool BRefuseOAuthToken( const char *pchReason )
{
	if ( g_bAPIDebuggingActive )
		APIWarning( "GetOAuthTokenForApp::%s\n", pchReason );
	return false;
}

bool CUser::GetOAuthTokenForApp( void *pvToken, int32 cubToken, uint32 *pcubToken )
{
	if ( !pvToken || !pcubToken )
		return BRefuseOAuthToken( "Invalid parameter" );

	const OAuthToken_t *pToken = m_account.m_mapOAuthTokens.FindElement( GTavokEngine().GetAppIDForCurrentPipe() );
	if ( !pToken )
		return BRefuseOAuthToken( "No token available" );
	if ( pToken->m_jobIDRequest != k_GIDNil )
		return BRefuseOAuthToken( "Token request is in progress" );
	if ( pToken->m_bInvalidated )
		return BRefuseOAuthToken( "Token has been invalidated" );

	*pcubToken = pToken->m_strToken.Length() + 1;
	if ( int64( *pcubToken ) > cubToken )
		return BRefuseOAuthToken( "Insufficient buffer for token" );
	memcpy( pvToken, pToken->m_strToken.Get(), *pcubToken );
	return true;
}

void CUser::InvalidateOAuthTokenForApp()
{
	if ( OAuthToken_t *pToken = m_account.m_mapOAuthTokens.FindElement( GTavokEngine().GetAppIDForCurrentPipe() ) )
		pToken->m_bInvalidated = true;
}

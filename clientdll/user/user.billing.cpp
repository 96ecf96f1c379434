#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"

using CAPIJobAuthorizeMicroTxn = CRequestJob< MsgClientMicroTxnAuthorize_t, MsgClientMicroTxnAuthorizeResponse_t >;
using CAPIJobRequestMicroTxnInfo = CRequestJob< MsgClientGetMicroTxnInfo_t, MsgClientGetMicroTxnInfoResponse_t >;

static constexpr uint32 k_cSecMicroTxnTimeout = 10;

bool CUser::BReadWalletInfo( CMsgBase &msg )
{
	CClientWalletInfo wallet;
	if ( !msg.BReadMessageObject( &wallet ) )
		return false;
	SetWalletInfo( wallet );
	return true;
}

TavokAPICall_t CUser::AuthorizeMicroTxn( GID_t gidTransaction, EMicroTxnAuthResponse eResponse )
{
	auto *pJob = new CAPIJobAuthorizeMicroTxn( this,
		{ "CAPIJobAuthorizeMicroTxn", k_EMsgClientMicroTxnAuthorize, k_EMsgClientMicroTxnAuthorizeResponse,
			k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout },
		[this]( CBaseAPIJob &job, CAPIJobAuthorizeMicroTxn::Reply_t *pReply ) {
			if ( pReply && pReply->Body().m_bHasWalletInfo && !BReadWalletInfo( *pReply ) )
				AssertMsg( false, "Could not read microtransaction info from message" );
			job.PostAPIResult( AuthorizeMicroTxnResult_t{ pReply ? pReply->Body().m_eResult : k_EResultFail } );
		} );
	pJob->Request().Body() = { gidTransaction, eResponse };
	return StartAPIJob( pJob );
}

static bool BReadMicroTxnInfoReply( CUser &user, CAPIJobRequestMicroTxnInfo::Reply_t &msg )
{
	if ( msg.Body().m_eResult != k_EResultOK )
		return false;

	CClientMicroTxnInfo info;
	AssertAsOrReturn( msg.BReadMessageObject( &info ), "Could not read microtransaction info from message", false );
	user.AddMicroTxnInfo( info );
	if ( msg.Body().m_bHasWalletInfo )
		AssertAsOrReturn( user.BReadWalletInfo( msg ), "Could not read wallet info from message", false );
	return true;
}

TavokAPICall_t CUser::RequestMicroTxnInfo( GID_t gidTransaction )
{
	auto *pJob = new CAPIJobRequestMicroTxnInfo( this,
		{ "CAPIJobRequestMicroTxnInfo", k_EMsgClientGetMicroTxnInfo, k_EMsgClientGetMicroTxnInfoResponse,
			k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout },
		[this, gidTransaction]( CBaseAPIJob &job, CAPIJobRequestMicroTxnInfo::Reply_t *pReply ) {
			if ( pReply && BReadMicroTxnInfoReply( *this, *pReply ) )
				job.PostAPIResult( MicroTxnInfoResult_t{ k_EResultOK, gidTransaction } );
			else
				job.PostAPIResult( MicroTxnInfoResult_t{ k_EResultFail, k_GIDNil } );
		} );
	pJob->Request().Body().m_gidTransaction = gidTransaction;
	return StartAPIJob( pJob );
}

void CUser::NotifyAppMicroTxnAuthResponse( AppId_t nAppID, GID_t gidOrder, bool bAuthorized )
{
	PostCallbackToApp( nAppID, MicroTxnDecision_t{ nAppID, gidOrder, bAuthorized } );
}

void CUser::AddMicroTxnInfo( const CClientMicroTxnInfo &info )
{
	m_account.m_mapMicroTxnAuthRequest.InsertOrOverwrite( info.GetTransID(), info );
}

AppId_t CUser::GetMicroTxnAppID( GID_t gidTransaction )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetAppID() : k_uAppIdInvalid;
}

uint64 CUser::GetMicroTxnOrderID( GID_t gidTransaction )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetOrderID() : 0;
}

bool CUser::BGetMicroTxnPrice( GID_t gidTransaction, MoneyAmount_t *pamtTotal, MoneyAmount_t *pamtTax, bool *pbVAT )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	if ( !pInfo )
		return false;

	*pamtTotal = { pInfo->GetTotal(), ECurrencyCode( pInfo->GetCurrency() ) };
	*pamtTax = { pInfo->GetTax(), ECurrencyCode( pInfo->GetCurrency() ) };
	*pbVAT = pInfo->BVAT();
	return true;
}

uint32 CUser::GetMicroTxnLineItemCount( GID_t gidTransaction )
{
	CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetLineItemCount() : 0;
}

bool CUser::BGetMicroTxnLineItem(
	GID_t gidTransaction, uint32 iLineItem, MoneyAmount_t *pamt, uint32 *punQuantity, char *pchDescription, int32 cchDescription )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	if ( !pInfo )
		return false;

	const char *pchItem = pInfo->GetLineItemDescription( iLineItem );
	MoneyAmount_t amt = pInfo->GetLineItemAmount( iLineItem );
	int nQuantity = pInfo->GetLineItemQuantity( iLineItem );
	if ( !pchItem || amt.GetCurrencyCode() == k_ECurrencyCodeNone || nQuantity == 0 || Q_strlen( pchItem ) >= cchDescription )
		return false;

	*pamt = amt;
	*punQuantity = nQuantity;
	Q_strncpy( pchDescription, pchItem, cchDescription );
	return true;
}

bool CUser::BIsSandboxMicroTxn( GID_t gidTransaction, bool *pbSandbox )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	if ( pInfo )
		*pbSandbox = pInfo->BSandbox();
	return pInfo != NULL;
}

void CUser::SetWalletInfo( const CClientWalletInfo &wallet )
{
	m_account.m_bHasWallet = wallet.BHasWallet();
	m_account.m_amtWalletBalance = wallet.GetBalance();
	PostCallbackToAll( WalletChanged_t() );
}

bool CUser::BGetWalletBalance( bool *pbHasWallet, MoneyAmount_t *pamtBalance )
{
	*pbHasWallet = m_account.m_bHasWallet;
	*pamtBalance = m_account.m_amtWalletBalance;
	return true;
}

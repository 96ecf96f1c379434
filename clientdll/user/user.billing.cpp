#include "clientdll/user/clientjob.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"

static constexpr uint32 k_cSecMicroTxnTimeout = 10;

namespace
{
class CAPIJobAuthorizeMicroTxn final : public CAPIJob
{
public:
	CAPIJobAuthorizeMicroTxn( CUser *pUser, GID_t gidTransaction, EMicroTxnAuthResponse eResponse ) : CAPIJob( pUser )
	{
		m_msgRequest.Body() = { gidTransaction, eResponse };
	}

private:
	bool BYieldingRunAPIJob() override
	{
		AuthorizeMicroTxnResult_t result{ k_EResultFail };
		if ( BYieldingSendClientMsgAndWaitForResponse( m_msgRequest, k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout, &m_msgReply,
				 k_EMsgClientMicroTxnAuthorizeResponse ) )
		{
			if ( m_msgReply.Body().m_bHasWalletInfo )
				ReadWallet();
			result.m_eResult = m_msgReply.Body().m_eResult;
		}
		PostAPICallResult( result );
		return true;
	}

	void ReadWallet()
	{
		CClientWalletInfo wallet;
		AssertAsOrReturn( m_msgReply.BReadMessageObject( &wallet ), "Could not read microtransaction info from message" );
		m_pUser->SetWalletInfo( wallet );
	}

	CClientMsg< MsgClientMicroTxnAuthorize_t > m_msgRequest;
	CClientMsg< MsgClientMicroTxnAuthorizeResponse_t > m_msgReply{ k_EMsgToReceive };
};

class CAPIJobRequestMicroTxnInfo final : public CAPIJob
{
public:
	CAPIJobRequestMicroTxnInfo( CUser *pUser, GID_t gidTransaction ) : CAPIJob( pUser )
	{
		m_msgRequest.Body().m_gidTransaction = gidTransaction;
	}

private:
	bool BYieldingRunAPIJob() override
	{
		MicroTxnInfoResult_t result{ k_EResultFail, k_GIDNil };
		if ( BYieldingSendClientMsgAndWaitForResponse( m_msgRequest, k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout, &m_msgReply,
				 k_EMsgClientGetMicroTxnInfoResponse ) &&
			m_msgReply.Body().m_eResult == k_EResultOK && BReadRecords() )
			result = { k_EResultOK, m_msgRequest.Body().m_gidTransaction };
		PostAPICallResult( result );
		return true;
	}

	bool BReadRecords()
	{
		CClientMicroTxnInfo info;
		AssertAsOrReturn( m_msgReply.BReadMessageObject( &info ), "Could not read microtransaction info from message", false );
		m_pUser->AddMicroTxnInfo( info );
		if ( !m_msgReply.Body().m_bHasWalletInfo )
			return true;

		CClientWalletInfo wallet;
		AssertAsOrReturn( m_msgReply.BReadMessageObject( &wallet ), "Could not read wallet info from message", false );
		m_pUser->SetWalletInfo( wallet );
		return true;
	}

	CClientMsg< MsgClientGetMicroTxnInfo_t > m_msgRequest;
	CClientMsg< MsgClientGetMicroTxnInfoResponse_t > m_msgReply{ k_EMsgToReceive };
};
}  // namespace

TavokAPICall_t CUser::AuthorizeMicroTxn( GID_t gidTransaction, EMicroTxnAuthResponse eResponse )
{
	return StartAPIJob( new CAPIJobAuthorizeMicroTxn( this, gidTransaction, eResponse ) );
}

TavokAPICall_t CUser::RequestMicroTxnInfo( GID_t gidTransaction )
{
	return StartAPIJob( new CAPIJobRequestMicroTxnInfo( this, gidTransaction ) );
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

#include "clientdll/user/purchases.h"

#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/requestjob.h"
#include "clientdll/user/user.internal.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
#pragma pack( push, 1 )
struct MsgClientMicroTxnAuthorize_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientMicroTxnAuthorize;
	GID_t m_gidTransaction;
	EMicroTxnAuthResponse m_eResponse;
};

// Followed by a CClientWalletInfo if the flag is set.
struct MsgClientMicroTxnAuthorizeResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientMicroTxnAuthorizeResponse;
	EResult m_eResult;
	uint8 m_bHasWalletInfo;
};

struct MsgClientGetMicroTxnInfo_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetMicroTxnInfo;
	GID_t m_gidTransaction;
};

// Followed by a CClientMicroTxnInfo, and then by a CClientWalletInfo if the flag is set.
struct MsgClientGetMicroTxnInfoResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetMicroTxnInfoResponse;
	EResult m_eResult;
	uint8 m_bHasWalletInfo;
};

// Followed by a CClientMicroTxnInfo, and then by a CClientWalletInfo if the flag is set.
struct MsgClientMicroTxnAuthRequest_t
{
	uint8 m_bHasWalletInfo;
};
#pragma pack( pop )
}  // namespace

using CAPIJobAuthorizeMicroTxn = CRequestJob< MsgClientMicroTxnAuthorize_t, MsgClientMicroTxnAuthorizeResponse_t >;
using CAPIJobRequestMicroTxnInfo = CRequestJob< MsgClientGetMicroTxnInfo_t, MsgClientGetMicroTxnInfoResponse_t >;

static constexpr uint32 k_cSecMicroTxnTimeout = 10;

CPurchases::CPurchases( CUser &user ) : CUserPart( user ), m_user( user ) {}

DEFINE_VALIDATE( CPurchases, m_account.m_mapMicroTxnAuthRequest, m_account.m_vecPurchaseReceipts,
	m_account.m_vecGuestPassesToGive, m_account.m_vecGuestPassesToRedeem, m_receiptNone )

bool CPurchases::BReadWalletInfo( CMsgBase &msg )
{
	CClientWalletInfo wallet;
	if ( !msg.BReadMessageObject( &wallet ) )
		return false;
	SetWalletInfo( wallet );
	return true;
}

TavokAPICall_t CPurchases::AuthorizeMicroTxn( GID_t gidTransaction, EMicroTxnAuthResponse eResponse )
{
	auto *pJob = new CAPIJobAuthorizeMicroTxn( &m_user,
		{ "CAPIJobAuthorizeMicroTxn", k_EMsgClientMicroTxnAuthorize, k_EMsgClientMicroTxnAuthorizeResponse,
			k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout },
		[this]( CBaseAPIJob &job, CAPIJobAuthorizeMicroTxn::Reply_t *pReply ) {
			if ( pReply && pReply->Body().m_bHasWalletInfo && !BReadWalletInfo( *pReply ) )
				AssertMsg( false, "Could not read microtransaction info from message" );
			job.PostAPIResult( AuthorizeMicroTxnResult_t{ pReply ? pReply->Body().m_eResult : k_EResultFail } );
		} );
	pJob->Request().Body() = { gidTransaction, eResponse };
	return m_user.StartAPIJob( pJob );
}

static bool BReadMicroTxnInfoReply( CPurchases &purchases, CAPIJobRequestMicroTxnInfo::Reply_t &msg )
{
	if ( msg.Body().m_eResult != k_EResultOK )
		return false;

	CClientMicroTxnInfo info;
	AssertAsOrReturn( msg.BReadMessageObject( &info ), "Could not read microtransaction info from message", false );
	purchases.AddMicroTxnInfo( info );
	if ( msg.Body().m_bHasWalletInfo )
		AssertAsOrReturn( purchases.BReadWalletInfo( msg ), "Could not read wallet info from message", false );
	return true;
}

TavokAPICall_t CPurchases::RequestMicroTxnInfo( GID_t gidTransaction )
{
	auto *pJob = new CAPIJobRequestMicroTxnInfo( &m_user,
		{ "CAPIJobRequestMicroTxnInfo", k_EMsgClientGetMicroTxnInfo, k_EMsgClientGetMicroTxnInfoResponse,
			k_EConnectionPriorityMedium, k_cSecMicroTxnTimeout },
		[this, gidTransaction]( CBaseAPIJob &job, CAPIJobRequestMicroTxnInfo::Reply_t *pReply ) {
			if ( pReply && BReadMicroTxnInfoReply( *this, *pReply ) )
				job.PostAPIResult( MicroTxnInfoResult_t{ k_EResultOK, gidTransaction } );
			else
				job.PostAPIResult( MicroTxnInfoResult_t{ k_EResultFail, k_GIDNil } );
		} );
	pJob->Request().Body().m_gidTransaction = gidTransaction;
	return m_user.StartAPIJob( pJob );
}

void CPurchases::NotifyAppMicroTxnAuthResponse( AppId_t nAppID, GID_t gidOrder, bool bAuthorized )
{
	m_user.PostCallbackToApp( nAppID, MicroTxnDecision_t{ nAppID, gidOrder, bAuthorized } );
}

void CPurchases::AddMicroTxnInfo( const CClientMicroTxnInfo &info )
{
	m_account.m_mapMicroTxnAuthRequest.InsertOrOverwrite( info.GetTransID(), info );
}

AppId_t CPurchases::GetMicroTxnAppID( GID_t gidTransaction )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetAppID() : k_uAppIdInvalid;
}

uint64 CPurchases::GetMicroTxnOrderID( GID_t gidTransaction )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetOrderID() : 0;
}

bool CPurchases::BGetMicroTxnPrice( GID_t gidTransaction, MoneyAmount_t *pamtTotal, MoneyAmount_t *pamtTax, bool *pbVAT )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	if ( !pInfo )
		return false;

	*pamtTotal = { pInfo->GetTotal(), ECurrencyCode( pInfo->GetCurrency() ) };
	*pamtTax = { pInfo->GetTax(), ECurrencyCode( pInfo->GetCurrency() ) };
	*pbVAT = pInfo->BVAT();
	return true;
}

uint32 CPurchases::GetMicroTxnLineItemCount( GID_t gidTransaction )
{
	CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	return pInfo ? pInfo->GetLineItemCount() : 0;
}

bool CPurchases::BGetMicroTxnLineItem(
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

bool CPurchases::BIsSandboxMicroTxn( GID_t gidTransaction, bool *pbSandbox )
{
	const CClientMicroTxnInfo *pInfo = m_account.m_mapMicroTxnAuthRequest.FindElement( gidTransaction );
	if ( pInfo )
		*pbSandbox = pInfo->BSandbox();
	return pInfo != NULL;
}

void CPurchases::SetWalletInfo( const CClientWalletInfo &wallet )
{
	m_account.m_bHasWallet = wallet.BHasWallet();
	m_account.m_amtWalletBalance = wallet.GetBalance();
	m_user.PostCallbackToAll( WalletChanged_t() );
}

bool CPurchases::BGetWalletBalance( bool *pbHasWallet, MoneyAmount_t *pamtBalance )
{
	*pbHasWallet = m_account.m_bHasWallet;
	*pamtBalance = m_account.m_amtWalletBalance;
	return true;
}

static void OnWalletInfoUpdate( CUser &user, CProtoBufMsg< CMsgClientWalletInfoUpdate > &msg )
{
	CClientWalletInfo wallet;
	wallet.SetHasWallet( msg.Body().has_wallet() );
	wallet.SetBalance( { msg.Body().balance(), ECurrencyCode( msg.Body().currency() ) } );
	user.GetPurchases().SetWalletInfo( wallet );
}

static void OnMicroTxnAuthRequest( CUser &user, CClientMsg< MsgClientMicroTxnAuthRequest_t > &msg )
{
	CClientMicroTxnInfo info;
	bool bRead =
		msg.BReadMessageObject( &info ) && ( !msg.Body().m_bHasWalletInfo || user.GetPurchases().BReadWalletInfo( msg ) );
	AssertAsOrReturn( bRead, "Could not read microtransaction info from message" );

	// The question is shown in the game's overlay. Without one nobody could answer it.
	AppId_t nAppID = info.GetAppID();
	if ( user.BIsGameRunning( CGameID::FromAppID( nAppID ) ) && user.BIsAppOverlayEnabled( nAppID ) )
	{
		user.GetPurchases().AddMicroTxnInfo( info );
		user.PostCallbackToUI( MicroTxnAuthRequest_t{ info.GetTransID(), nAppID } );
		return;
	}

	CClientMsg< MsgClientMicroTxnAuthorize_t > msgDeny;
	msgDeny.Body() = { info.GetTransID(), k_EMicroTxnAuthResponseAutoDeny };
	user.GetCMInterface().BSendClientMsg( msgDeny );
}

static const CMessageJobType s_microTxnAuthRequest(
	"MicroTxnAuthRequest", k_EMsgClientMicroTxnAuthRequest, OnMicroTxnAuthRequest, k_EShortMsgReadsZeros );
static const CMessageJobType s_walletInfoUpdate( "MicroTxnAuthRequest", k_EMsgClientWalletInfoUpdate, OnWalletInfoUpdate );

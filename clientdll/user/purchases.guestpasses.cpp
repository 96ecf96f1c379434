#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/purchases.h"
#include "clientdll/user/user.internal.h"
#include "public/rtime.h"

#include <bit>

namespace
{
#pragma pack( push, 1 )
// Followed by the recipient's e-mail address, which is empty if the account id is set.
struct MsgClientSendGuestPass_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientSendGuestPass;
	GID_t m_gidPass;
	uint8 m_bResending;
	uint32 m_unAccountID;
};

struct MsgClientAckGuestPass_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckGuestPass;
	uint8 m_rgubPassID[8];
};

struct MsgClientGetGiftTargetList_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetGiftTargetList;
	PackageId_t m_unPackageID;
};

// Followed by a CGuestPassInfo for each pass: first those to give, then those to redeem.
struct MsgClientUpdateGuestPassesList_t
{
	EResult m_eResult;
	uint32 m_cPassesToGive;
	uint32 m_cPassesToRedeem;
};

struct MsgClientAckGuestPassResponse_t
{
	uint8 m_rgubRecord[sizeof( GuestPassAcked_t )];
};

struct MsgClientGetGiftTargetListResponse_t
{
	uint32 m_rgunValues[5];
	uint8 m_ubValue;
};
#pragma pack( pop )
}  // namespace

static constexpr int k_cchGuestPassCode = 16;

// Against guessing codes: after the acknowledgement that opens a window, only so many more pass within it.
static constexpr uint32 k_cSecsGuestPassAckWindow = 300;
static constexpr int k_cMaxFurtherGuestPassAcks = 30;

bool CPurchases::BSendGuestPass( const char *pchEmail, uint32 unAccountID, GID_t gidPass, bool bResending )
{
	if ( !m_user.BLoggedOn() )
	{
		m_user.PostCallbackToUI( GuestPassSent_t{ k_EResultServiceUnavailable } );
		return false;
	}

	CClientMsg< MsgClientSendGuestPass_t > msg;
	msg.Body() = { gidPass, bResending, unAccountID };
	msg.AddStrData( pchEmail );
	m_user.GetCMInterface().BSendClientMsg( msg );
	return true;
}

bool CPurchases::SendGuestPassByEmail( const char *pchEmail, GID_t gidPass, bool bResending )
{
	return BSendGuestPass( OrEmpty( pchEmail ), 0, gidPass, bResending );
}

bool CPurchases::SendGuestPassByAccountID( uint32 unAccountID, GID_t gidPass, bool bResending )
{
	return BSendGuestPass( "", unAccountID, gidPass, bResending );
}

// Returns false if this acknowledgement is one too many.
bool CPurchases::BCountGuestPassAck()
{
	RTime32 rtimeNow = CRTime::RTime32TimeCur();
	if ( rtimeNow - m_rtimeGuestPassAckWindow <= k_cSecsGuestPassAckWindow )
		return ++m_cGuestPassAcks <= k_cMaxFurtherGuestPassAcks;

	m_rtimeGuestPassAckWindow = rtimeNow;
	m_cGuestPassAcks = 0;
	return true;
}

bool CPurchases::AckGuestPass( const char *pchPassCode )
{
	if ( !m_user.BLoggedOn() || Q_strlen( OrEmpty( pchPassCode ) ) != k_cchGuestPassCode || !BCountGuestPassAck() )
	{
		m_user.PostCallbackToUI( GuestPassAcked_t{ k_EResultServiceUnavailable, k_uPackageIdInvalid } );
		return false;
	}

	// The code is the pass's id in hexadecimal.
	CClientMsg< MsgClientAckGuestPass_t > msg;
	Q_hextobinary( pchPassCode, k_cchGuestPassCode, msg.Body().m_rgubPassID, sizeof( msg.Body().m_rgubPassID ) );
	m_user.GetCMInterface().BSendClientMsg( msg );
	return true;
}

static void ReadGuestPass( const CGuestPassInfo &pass, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
	RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed )
{
	*pgidPass = pass.GetGID();
	*punPackageID = pass.GetPackageID();
	*prtimeCreated = pass.GetTimeCreated();
	*prtimeExpiration = pass.GetTimeExpiration();
	*prtimeSent = pass.GetTimeSent();
	*prtimeRedeemed = pass.GetTimeRedeemed();
}

bool CPurchases::GetGuestPassToGiveInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
	RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed, char *pchRecipient, int32 cchRecipient )
{
	AssertAsOrReturn(
		nPassIndex < GetGuestPassToGiveCount(), "nPassIndex < static_cast<uint32>( m_vecGuestPassesToGive.Count() )", false );
	const CGuestPassInfo &pass = m_account.m_vecGuestPassesToGive[nPassIndex];
	ReadGuestPass( pass, pgidPass, punPackageID, prtimeCreated, prtimeExpiration, prtimeSent, prtimeRedeemed );
	Q_strncpy( pchRecipient, pass.GetRecipientAddress(), cchRecipient );
	return true;
}

// Asserts, and returns NULL, for an index out of range.
const CGuestPassInfo *CPurchases::GetPassToRedeem( uint32 nPassIndex ) const
{
	AssertAsOrReturn( nPassIndex < uint32( m_account.m_vecGuestPassesToRedeem.Count() ),
		"nPassIndex < static_cast<uint32>( m_vecGuestPassesToRedeem.Count() )", NULL );
	return &m_account.m_vecGuestPassesToRedeem[nPassIndex];
}

bool CPurchases::GetGuestPassToRedeemInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
	RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( nPassIndex );
	if ( pPass )
		ReadGuestPass( *pPass, pgidPass, punPackageID, prtimeCreated, prtimeExpiration, prtimeSent, prtimeRedeemed );
	return pPass != NULL;
}

bool CPurchases::GetGuestPassToRedeemSenderAddress( uint32 nPassIndex, char *pchAddress, int32 cchAddress )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( nPassIndex );
	if ( pPass )
		Q_strncpy( pchAddress, pPass->GetSenderAddress(), cchAddress );
	return pPass != NULL;
}

bool CPurchases::GetGuestPassToRedeemSenderName( uint32 nPassIndex, char *pchName, int32 cchName )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( nPassIndex );
	if ( pPass )
		Q_strncpy( pchName, pPass->GetSenderName(), cchName );
	return pPass != NULL;
}

static PackageId_t FindPackageOfPass( const CUtlVector< CGuestPassInfo > &vecPasses, GID_t gidPass )
{
	for ( const CGuestPassInfo &pass : vecPasses )
	{
		if ( pass.GetGID() == gidPass )
			return pass.GetPackageID();
	}
	return k_uPackageIdInvalid;
}

PackageId_t CPurchases::GetPackageIDForGuestPassToRedeemByGID( GID_t gidPass )
{
	return FindPackageOfPass( m_account.m_vecGuestPassesToRedeem, gidPass );
}

bool CPurchases::RequestGuestPassTargetList( GID_t gidPass )
{
	PackageId_t unPackageID = FindPackageOfPass( m_account.m_vecGuestPassesToGive, gidPass );
	return unPackageID != k_uPackageIdInvalid && RequestGiftTargetList( unPackageID );
}

bool CPurchases::RequestGiftTargetList( PackageId_t unPackageID )
{
	if ( !m_user.BLoggedOn() )
		return false;

	CClientMsg< MsgClientGetGiftTargetList_t > msg;
	msg.Body().m_unPackageID = unPackageID;
	m_user.GetCMInterface().BSendClientMsg( msg );
	return true;
}

// The count comes from outside, so it sizes nothing. After a failure the list holds the passes that were read.
static bool BReadPasses( CMsgBase &msg, uint32 cPasses, CUtlVector< CGuestPassInfo > &vecPasses )
{
	vecPasses.RemoveAll();
	for ( uint32 iPass = 0; iPass < cPasses; iPass++ )
	{
		CGuestPassInfo pass;
		AssertAsOrReturn( msg.BReadMessageObject( &pass ), "false", false );
		vecPasses.AddToTail( pass );

		// Creating the package's record has its info fetched, which the user interface shows with the pass.
		if ( PackageId_t unPackageID = pass.GetPackageID(); unPackageID != k_uPackageIdInvalid )
			GTavokEngine().GetPackageInfoCache().GetPackageInfo( unPackageID, true );
	}
	return true;
}

bool CPurchases::BReadGuestPasses( CMsgBase &msg, uint32 cPassesToGive, uint32 cPassesToRedeem )
{
	if ( !BReadPasses( msg, cPassesToGive, m_account.m_vecGuestPassesToGive ) ||
		!BReadPasses( msg, cPassesToRedeem, m_account.m_vecGuestPassesToRedeem ) )
		return false;

	m_account.m_rtimeGuestPassesUpdated = CRTime::RTime32TimeCur();
	return true;
}

static void OnUpdateGuestPassesList( CUser &user, CClientMsg< MsgClientUpdateGuestPassesList_t > &msg )
{
	const MsgClientUpdateGuestPassesList_t &body = msg.Body();
	if ( user.GetPurchases().BReadGuestPasses( msg, body.m_cPassesToGive, body.m_cPassesToRedeem ) )
		user.PostCallbackToUI( GuestPassesUpdated_t{ body.m_eResult, body.m_cPassesToGive, body.m_cPassesToRedeem } );
}

static GiftTarget_t ToGiftTarget( const MsgClientGetGiftTargetListResponse_t &body )
{
	GiftTarget_t target;
	memcpy( static_cast< void * >( &target ), &body, sizeof( body ) );
	return target;
}

static const CMessageJobType s_updateGuestPassesList(
	"UpdateGuestPassesList", k_EMsgClientUpdateGuestPassesList, OnUpdateGuestPassesList, k_EShortMsgReadsZeros );
static const CUICallbackJobType s_sendGuestPassResponse(
	"SendGuestPassResponse", k_EMsgClientSendGuestPassResponse,
	[]( const MsgClientGenericResponse_t &body ) { return GuestPassSent_t{ body.m_eResult }; }, k_EShortMsgReadsZeros );
static const CUICallbackJobType s_ackGuestPassResponse(
	"AckGuestPassResponse", k_EMsgClientAckGuestPassResponse,
	[]( const MsgClientAckGuestPassResponse_t &body ) { return std::bit_cast< GuestPassAcked_t >( body ); },
	k_EShortMsgReadsZeros );
static const CUICallbackJobType s_giftTarget(
	"CClientJobReceiveGuestPassGiftTarget", k_EMsgClientGetGiftTargetListResponse, ToGiftTarget, k_EShortMsgReadsZeros );

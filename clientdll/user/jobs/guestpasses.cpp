// The account's lists of guest passes, and the answers to the requests of user.guestpasses.cpp.

#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "public/rtime.h"

#include <bit>

namespace
{
#pragma pack( push, 1 )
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

// The count comes from outside, so it sizes nothing. After a failure the list holds the passes that were read.
bool BReadPasses( CMsgBase &msg, uint32 cPasses, CUtlVector< CGuestPassInfo > &vecPasses )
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

void OnUpdateGuestPassesList( CUser &user, CClientMsg< MsgClientUpdateGuestPassesList_t > &msg )
{
	const MsgClientUpdateGuestPassesList_t &body = msg.Body();
	AccountValues_t &account = user.GetAccountValues();
	if ( !BReadPasses( msg, body.m_cPassesToGive, account.m_vecGuestPassesToGive ) ||
		!BReadPasses( msg, body.m_cPassesToRedeem, account.m_vecGuestPassesToRedeem ) )
		return;

	account.m_rtimeGuestPassesUpdated = CRTime::RTime32TimeCur();
	user.PostCallbackToUI( GuestPassesUpdated_t{ body.m_eResult, body.m_cPassesToGive, body.m_cPassesToRedeem } );
}

GiftTarget_t ToGiftTarget( const MsgClientGetGiftTargetListResponse_t &body )
{
	GiftTarget_t target;
	memcpy( static_cast< void * >( &target ), &body, sizeof( body ) );
	return target;
}

const CMessageJobType s_updateGuestPassesList(
	"UpdateGuestPassesList", k_EMsgClientUpdateGuestPassesList, OnUpdateGuestPassesList, k_EShortMsgReadsZeros );
const CUICallbackJobType s_sendGuestPassResponse(
	"SendGuestPassResponse", k_EMsgClientSendGuestPassResponse,
	[]( const MsgClientGenericResponse_t &body ) { return GuestPassSent_t{ body.m_eResult }; }, k_EShortMsgReadsZeros );
const CUICallbackJobType s_ackGuestPassResponse(
	"AckGuestPassResponse", k_EMsgClientAckGuestPassResponse,
	[]( const MsgClientAckGuestPassResponse_t &body ) { return std::bit_cast< GuestPassAcked_t >( body ); },
	k_EShortMsgReadsZeros );
const CUICallbackJobType s_giftTarget(
	"CClientJobReceiveGuestPassGiftTarget", k_EMsgClientGetGiftTargetListResponse, ToGiftTarget, k_EShortMsgReadsZeros );
}  // namespace

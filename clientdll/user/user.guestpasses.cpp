#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"
#include "public/rtime.h"

static constexpr int k_cchGuestPassCode = 16;

// Against guessing codes: after the acknowledgement that opens a window, only so many more pass within it.
static constexpr uint32 k_cSecsGuestPassAckWindow = 300;
static constexpr int k_cMaxFurtherGuestPassAcks = 30;

bool CUser::BSendGuestPass( const char *pchEmail, uint32 unAccountID, GID_t gidPass, bool bResending )
{
	if ( !BLoggedOn() )
	{
		PostCallbackToUI( GuestPassSent_t{ k_EResultServiceUnavailable } );
		return false;
	}

	CClientMsg< MsgClientSendGuestPass_t > msg;
	msg.Body() = { gidPass, bResending, unAccountID };
	msg.AddStrData( pchEmail );
	GetCMInterface().BSendClientMsg( msg );
	return true;
}

bool CUser::SendGuestPassByEmail( const char *pchEmail, GID_t gidPass, bool bResending )
{
	return BSendGuestPass( OrEmpty( pchEmail ), 0, gidPass, bResending );
}

bool CUser::SendGuestPassByAccountID( uint32 unAccountID, GID_t gidPass, bool bResending )
{
	return BSendGuestPass( "", unAccountID, gidPass, bResending );
}

// Returns false if this acknowledgement is one too many.
bool CUser::BCountGuestPassAck()
{
	RTime32 rtimeNow = CRTime::RTime32TimeCur();
	if ( rtimeNow - m_rtimeGuestPassAckWindow <= k_cSecsGuestPassAckWindow )
		return ++m_cGuestPassAcks <= k_cMaxFurtherGuestPassAcks;

	m_rtimeGuestPassAckWindow = rtimeNow;
	m_cGuestPassAcks = 0;
	return true;
}

bool CUser::AckGuestPass( const char *pchPassCode )
{
	if ( !BLoggedOn() || Q_strlen( OrEmpty( pchPassCode ) ) != k_cchGuestPassCode || !BCountGuestPassAck() )
	{
		PostCallbackToUI( GuestPassAcked_t{ k_EResultServiceUnavailable, k_uPackageIdInvalid } );
		return false;
	}

	// The code is the pass's id in hexadecimal.
	CClientMsg< MsgClientAckGuestPass_t > msg;
	Q_hextobinary( pchPassCode, k_cchGuestPassCode, msg.Body().m_rgubPassID, sizeof( msg.Body().m_rgubPassID ) );
	GetCMInterface().BSendClientMsg( msg );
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

bool CUser::GetGuestPassToGiveInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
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
static const CGuestPassInfo *GetPassToRedeem( const AccountValues_t &account, uint32 nPassIndex )
{
	AssertAsOrReturn( nPassIndex < uint32( account.m_vecGuestPassesToRedeem.Count() ),
		"nPassIndex < static_cast<uint32>( m_vecGuestPassesToRedeem.Count() )", NULL );
	return &account.m_vecGuestPassesToRedeem[nPassIndex];
}

bool CUser::GetGuestPassToRedeemInfo( uint32 nPassIndex, GID_t *pgidPass, PackageId_t *punPackageID, RTime32 *prtimeCreated,
	RTime32 *prtimeExpiration, RTime32 *prtimeSent, RTime32 *prtimeRedeemed )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( m_account, nPassIndex );
	if ( pPass )
		ReadGuestPass( *pPass, pgidPass, punPackageID, prtimeCreated, prtimeExpiration, prtimeSent, prtimeRedeemed );
	return pPass != NULL;
}

bool CUser::GetGuestPassToRedeemSenderAddress( uint32 nPassIndex, char *pchAddress, int32 cchAddress )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( m_account, nPassIndex );
	if ( pPass )
		Q_strncpy( pchAddress, pPass->GetSenderAddress(), cchAddress );
	return pPass != NULL;
}

bool CUser::GetGuestPassToRedeemSenderName( uint32 nPassIndex, char *pchName, int32 cchName )
{
	const CGuestPassInfo *pPass = GetPassToRedeem( m_account, nPassIndex );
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

PackageId_t CUser::GetPackageIDForGuestPassToRedeemByGID( GID_t gidPass )
{
	return FindPackageOfPass( m_account.m_vecGuestPassesToRedeem, gidPass );
}

bool CUser::RequestGuestPassTargetList( GID_t gidPass )
{
	PackageId_t unPackageID = FindPackageOfPass( m_account.m_vecGuestPassesToGive, gidPass );
	return unPackageID != k_uPackageIdInvalid && RequestGiftTargetList( unPackageID );
}

bool CUser::RequestGiftTargetList( PackageId_t unPackageID )
{
	if ( !BLoggedOn() )
		return false;

	CClientMsg< MsgClientGetGiftTargetList_t > msg;
	msg.Body().m_unPackageID = unPackageID;
	GetCMInterface().BSendClientMsg( msg );
	return true;
}

#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"
#include "common/ids/namechecks.h"

static ConVar s_bTavok3LimitedUserEnable( "bTavok3LimitedUserEnable", "1" );

bool CUser::SetEmail( const char *pchEmail )
{
	if ( !pchEmail || !BIsValidEmailAddress( pchEmail, Q_strlen( pchEmail ) + 1 ) )
		return false;

	m_account.m_sEmail = pchEmail;
	m_bEmailSetSinceLogoff = !BLoggedOn();
	return true;
}

bool CUser::GetEmail( char *pchEmail, int32 cchEmail, bool *pbValidated )
{
	Q_strncpy( pchEmail, m_account.m_sEmail, cchEmail );
	if ( pbValidated )
		*pbValidated = m_account.m_bEmailValidated;
	return true;
}

void CUser::SetEmailInfo( uint32 unPolicyFlags, bool bValidated )
{
	m_account.m_unSecurityPolicyFlags = unPolicyFlags;
	m_account.m_bEmailValidated = bValidated;
}

void CUser::SetAccountCreationTime( RTime32 rtime )
{
	if ( rtime == GetCMInterface().GetAccountCreationTime() )
		return;
	GetCMInterface().SetAccountCreationTime( rtime );
	PostCallbackToUI( LogOnCredentialsChanged_t() );
}

bool CUser::BIsAccountLimited()
{
	return m_account.m_bLimited && s_bTavok3LimitedUserEnable.GetBool();
}

bool CUser::BSupportUser()
{
	return GetAccountFlags() & ( k_EAccountFlagsSupport | k_EAccountFlagsAdmin | k_EAccountFlagsSupervisor );
}

bool CUser::GetMarketingMessage( uint32 iMessage, GID_t *pgid, char *pchURL, int32 cchURL, uint32 *punFlags )
{
	if ( iMessage >= GetMarketingMessageCount() )
		return false;

	const MarketingMessage_t &message = m_account.m_vecMarketingMessages[iMessage];
	*pgid = message.m_gid;
	Q_strncpy( pchURL, message.m_strURL, cchURL );
	*punFlags = message.m_unFlags;
	return true;
}

void CUser::AddMarketingMessage( GID_t gid, const char *pchURL, uint32 unFlags )
{
	m_account.m_vecMarketingMessages.AddToTail( { gid, pchURL, unFlags } );
}

void CUser::AcknowledgeMessageByGID( const char *pchMessageGID )
{
	auto pMsg = std::make_unique< CClientMsg< MsgClientAckMessage_t > >();
	pMsg->Body().m_gid = k_GIDNil;
	pMsg->AddStrData( pchMessageGID );
	m_heldMessages.SendOrHold( std::move( pMsg ) );
}

void CUser::AckSystemIM( GID_t gidMessage )
{
	CClientMsg< MsgClientSystemIMAck_t > msg;
	msg.Body().m_gidMessage = gidMessage;
	GetCMInterface().BSendClientMsg( msg );
}

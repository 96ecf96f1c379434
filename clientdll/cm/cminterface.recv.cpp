// Incoming messages. One that passes the session's filter goes to a job, or else to one of the handlers here.

#include "clientdll/cm/cminterface.h"

#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/p2p/tracker.h"
#include "clientdll/user/base/baseusermessages.h"
#include "clientdll/user/user.h"
#include "common/jobs/jobmgr.h"
#include "common/log/debugstats.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/messages/netconnectionbuffer.h"
#include "public/callbacks/session.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
CDebugStat s_statRecvMsg( "client/CCMInterface/RecvMsg" );

bool BIsAcceptedBeforeLogon( EMsg eMsg )
{
	return eMsg == k_EMsgClientLogOnResponse || eMsg == k_EMsgClientCreateAcctResponse || eMsg == k_EMsgClientServerUnavailable ||
		eMsg == k_EMsgClientServersAvailable;
}

// Calls the handler with the packet's body, a protobuf class or a packed struct. A damaged packet is dropped.
template < class TBody, class THandler >
void WithBody( IMsgNetPacket *pPacket, THandler &&handler )
{
	if constexpr ( std::is_base_of_v< google::protobuf::Message, TBody > )
	{
		const CProtoBufMsg< TBody > msg( pPacket );
		if ( msg.BIsValid() )
			handler( msg.Body() );
	}
	else
	{
		const CClientMsg< TBody > msg( pPacket );
		if ( !msg.BIsTooShort() )
			handler( msg.Body() );
	}
}

template < class TBody >
void Dispatch( IMsgNetPacket *pPacket, CCMInterface *pSession, void ( CCMInterface::*pfnHandler )( const TBody & ) )
{
	WithBody< TBody >( pPacket, std::bind_front( pfnHandler, pSession ) );
}

template < class TCallback >
void PostResultToUI( IMsgNetPacket *pPacket, CBaseUser *pUser )
{
	WithBody< MsgClientGenericResponse_t >(
		pPacket, [pUser]( const auto &body ) { pUser->PostCallbackToUI( TCallback{ body.m_eResult } ); } );
}

void HandleIntroducerMessage( IMsgNetPacket *pPacket, CBaseUser &user )
{
	const CClientMsg< MsgClientP2PIntroducerData_t > msg( pPacket );
	if ( msg.BIsTooShort() )
		return;

	switch ( msg.Body().m_eRoutingType )
	{
	case k_EIntroducerRoutingVoice:
		if ( CUser *pUser = user.GetCUser() )
			pUser->UserFriends().OnP2PIntroducerMessage( msg.Hdr().m_tavokId, msg.Body() );
		return;
	case k_EIntroducerRoutingNetworking:
		return user.GetClientNetworkingAPI().OnIntroducerMessage( msg.Hdr().m_tavokId, msg.Body() );
	default:
		return Assert( 0 );
	}
}
}  // namespace

void CCMInterface::RecvPkt( CNetPacket *pPacket )
{
	const CRefPtr< IMsgNetPacket > pMsg = AdoptRef( IMsgNetPacketFromCNetPacket( pPacket, true ) );
	if ( !pMsg )
		return;

	const EMsg eMsg = pMsg->GetEMsg();
	if ( eMsg == k_EMsgMulti )
	{
		ZPROF_SCOPE( "CCMInterface::RecvPkt() multi", ClientDLL );
		CNetConnectionBuffer::MultiplexMultiMsg( pMsg, this );
		return;
	}

	s_statRecvMsg.Increment();
	if ( BIsForAnotherSession( pMsg ) || ( !BLoggedOn() && !BIsAcceptedBeforeLogon( eMsg ) ) )
		return;

	const JobMsgInfo_t info = { .m_JobIDTarget = pMsg->GetTargetJobID(), .m_EMsg = eMsg, .m_eServerType = k_EServerTypeClient };
	if ( !GTavokEngine().GetJobMgr().BRouteMsgToJob( m_pBaseUser, pMsg, info ) )
		HandleMsg( pMsg );
}

bool CCMInterface::BIsForAnotherSession( const IMsgNetPacket *pPacket ) const
{
	// The plain header, which connection-level messages have, holds no session id.
	if ( m_SessionState.m_nSessionID == 0 || pPacket->GetEMsgFormatType() == k_EMsgFormatTypeStruct )
		return false;
	const int32 nSessionID = pPacket->GetSessionID();
	return nSessionID != 0 && nSessionID != m_SessionState.m_nSessionID;
}

void CCMInterface::HandleMsg( IMsgNetPacket *pPacket )
{
	switch ( pPacket->GetEMsg() )
	{
	case k_EMsgClientLogOnResponse:
		return RecvMsgClientLogOnResponse( pPacket );
	case k_EMsgClientLoggedOff:
		return WithBody< CMsgClientLoggedOff >(
			pPacket, [this]( const auto &body ) { RecvMsgClientLoggedOff( EResult( body.eresult() ) ); } );
	case k_EMsgClientSetHeartbeatRate:
		return WithBody< MsgClientSetHeartbeatRate_t >(
			pPacket, [this]( const auto &body ) { SetHeartbeatRate( body.m_nInGameRateSec ); } );
	case k_EMsgClientPing:
		return Dispatch( pPacket, this, &CCMInterface::HandlePing );
	case k_EMsgClientZTTCert:
		return SendClientZTTCert();
	case k_EMsgClientCMList:
		return WithBody< CMsgClientCMList >( pPacket, [this]( const auto &body ) { m_cmChooser.HandleCMList( body ); } );
	case k_EMsgClientServerList:
		return Dispatch( pPacket, this, &CCMInterface::HandleServerList );
	case k_EMsgClientRequestedClientStats:
		return WithBody< CMsgClientRequestedClientStats >(
			pPacket, [this]( const auto &body ) { m_clientStats.RecvMsgClientRequestedClientStats( body ); } );

	case k_EMsgClientGameConnectDeny:
		return Dispatch( pPacket, this, &CCMInterface::HandleGameConnectDeny );
	case k_EMsgClientGameConnectTokens:
		return Dispatch( pPacket, this, &CCMInterface::HandleGameConnectTokens );
	case k_EMsgClientUpdateUserGameInfo:
		return Dispatch( pPacket, this, &CCMInterface::HandleUpdateUserGameInfo );
	case k_EMsgGSStatusReply:
		return Dispatch( pPacket, this, &CCMInterface::HandleGSStatusReply );

	case k_EMsgClientP2PIntroducerMessage:
		return HandleIntroducerMessage( pPacket, *m_pBaseUser );

	case k_EMsgClientAppInfoChanges:
		return WithBody< CMsgClientAppInfoChanges >(
			pPacket, []( const auto &body ) { GTavokEngine().GetProductInfoSchedule().RecvClientAppInfoChanges( body ); } );
	case k_EMsgClientGetAppBetaPasswordsResponse:
		return WithBody< CMsgClientGetAppBetaPasswordsResponse >( pPacket, [this]( const auto &body ) {
			if ( CUser *pUser = m_pBaseUser->GetCUser() )
				pUser->GetAppManager().RecvAppBetaPasswords( body );
		} );

	case k_EMsgClientCheckPasswordResponse:
		return PostResultToUI< CheckPasswordResponse_t >( pPacket, m_pBaseUser );
	case k_EMsgClientResetPasswordResponse:
		return PostResultToUI< ResetPasswordResponse_t >( pPacket, m_pBaseUser );
	case k_EMsgClientCreateAccountResponse:
		return PostResultToUI< CreateAccountInformed_t >( pPacket, m_pBaseUser );
	case k_EMsgClientCreateAcctResponse:
		AssertMsg( false, "CreateAccount not implemented" );
		return AsyncDisconnect( BLoggedOn() ? k_ESessionStateLoggedOffByService : k_ESessionStateRefused, k_EResultFail );

	default:
		return;
	}
}

void CCMInterface::HandlePing( const MsgClientPing_t &ping )
{
	const double flNow = Plat_FloatTime();
	CClientMsg< MsgClientPingResponse_t > msg;
	msg.Body().m_ping = ping;
	msg.Body().m_cSecSinceSessionCreated = uint32( flNow - m_flSessionCreateTime );
	msg.Body().m_cSecSinceLogonResponse = int32( flNow - m_flLogonResponseTime );
	BSendClientMsg( msg );
}

void CCMInterface::SendClientZTTCert()
{
	CClientMsg< MsgClientZTTCert_t > msg;
	BSendClientMsg( msg );
}

void CCMInterface::HandleGameConnectDeny( const MsgClientGameConnectDeny_t &body )
{
	m_pBaseUser->PostCallbackToAll(
		ClientGameServerDeny_t{ body.m_uAppID, body.m_unGameServerIP, body.m_usGameServerPort, body.m_bSecure, body.m_uReason } );
}

void CCMInterface::HandleGameConnectTokens( const CMsgClientGameConnectTokens &body )
{
	CUser *pUser = m_pBaseUser->GetCUser();
	AssertAsOrReturn( pUser, "Narrowing inPtr to toClass returned NULL." );
	for ( const std::string &token : body.tokens() )
		pUser->AddGameConnectToken( token.data(), token.size(), body.max_tokens_to_keep() );
}

void CCMInterface::HandleUpdateUserGameInfo( const CMsgClientUpdateUserGameInfo &body )
{
	CUser *pUser = m_pBaseUser->GetCUser();
	if ( !pUser )
		return;

	const std::span token( reinterpret_cast< const uint8 * >( body.token().data() ), body.token().size() );
	pUser->UpdateGameServerTavokID(
		CGameID( body.gameid() ), body.game_ip(), body.game_port(), token, CTavokID( body.tavokid_idgs() ) );
}

void CCMInterface::HandleGSStatusReply( const CMsgGSStatusReply &body )
{
	m_bGameServerSecure = body.is_secure();
	m_pBaseUser->PostCallbackToAll( GSPolicyResponse_t{ m_bGameServerSecure } );
}

void CCMInterface::PostTavok2AuthDenied( uint32 unUserID, uint32 eDenyReason )
{
	m_pBaseUser->PostCallbackToAll( GSTavok2UserDenied_t{ unUserID, eDenyReason } );
}

void CCMInterface::PostTavok2AuthApproved( uint32 unUserID, const CTavokID &tavokID )
{
	m_pBaseUser->PostCallbackToAll( GSTavok2UserAccepted_t{ unUserID, tavokID } );
}

// Credentials that the service hands out, and its side of the exchange about session tickets (see sessiontickets.h).

#include "clientdll/gameserver/gameserver.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/sessiontickets.h"
#include "clientdll/user/user.internal.h"
#include "core1/checksum_crc.h"
#include "public/callbacks/auth.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
#pragma pack( push, 1 )
struct MsgClientRequestAuthList_t
{
	uint32 m_unRequestSequence;
};
#pragma pack( pop )

// The service drops the previous key when it gets the acknowledgement, so that goes out only once the new key is held.
void OnNewLoginKey( CUser &user, CProtoBufMsg< CMsgClientNewLoginKey > &msg )
{
	std::string &strKey = *msg.Body().mutable_login_key();
	if ( strKey[0] == '\0' )
		return;
	user.OnNewLoginKey( strKey.c_str() );
	explicit_bzero( strKey.data(), strKey.size() );

	CProtoBufMsg< CMsgClientNewLoginKeyAccepted > msgAccepted( k_EMsgClientNewLoginKeyAccepted );
	msgAccepted.Body().set_unique_id( msg.Body().unique_id() );
	user.GetCMInterface().BSendProtoBufMsg( msgAccepted );
}

void OnSessionToken( CUser &user, CProtoBufMsg< CMsgClientSessionToken > &msg )
{
	user.SetCurrentSessionToken( msg.Body().token() );
	user.GetCMInterface().OnTokenReceived();
}

void OnAuthListAck( CBaseUser &user, CProtoBufMsg< CMsgClientAuthListAck > &msg )
{
	for ( uint32 unTicketCRC : msg.Body().ticket_crc() )
		user.GetSessionTickets().OnClientAuthListAcked( unTicketCRC );
	for ( AppId_t nAppID : msg.Body().app_ids() )
		user.GetSessionTickets().RemoveAuthAppIdIfUnused( nAppID );
}

// Older servers send the ticket itself in place of its CRC.
uint32 GetTicketCRC( const CMsgClientTicketAuthComplete &body )
{
	if ( body.has_ticket_crc() )
		return body.ticket_crc();
	return CRC32_ProcessSingleBuffer( body.deprecated_ticket().data(), body.deprecated_ticket().size() );
}

void OnTicketAuthComplete( CBaseUser &user, CProtoBufMsg< CMsgClientTicketAuthComplete > &msg )
{
	const CMsgClientTicketAuthComplete &body = msg.Body();
	const CTavokID tavokIDParty( body.tavok_id() );
	const auto eState = EAuthTicketState( body.estate() );
	if ( body.has_ticket_sequence() )
		user.GetSessionTickets().RaiseLastRequestSeqFromServer( body.ticket_sequence() );
	if ( !user.GetSessionTickets().BUpdateClientAuthInstances(
			 tavokIDParty, eState, body.eauth_session_response(), GetTicketCRC( body ) ) )
		return;

	if ( CGameServer *pServer = user.GetCGameServer() )
		pServer->GetPlayers().SetAuthSessionResponse( tavokIDParty, body.eauth_session_response() );

	// A game server that validates the user's ticket is the server that the user plays on.
	if ( CUser *pUser = user.GetCUser(); pUser && eState == k_EAuthTicketStateIssuedInUse && tavokIDParty.BGameServerAccount() )
		pUser->GetRunningGames().SetGameServerTavokID( CGameID( body.game_id() ), CTavokID(), tavokIDParty );
	if ( eState >= k_EAuthTicketStateValidated )
		user.PostCallbackToAll( ValidateAuthTicketResponse_t{ tavokIDParty, body.eauth_session_response() } );
}

void OnRequestAuthList( CUser &user, CClientMsg< MsgClientRequestAuthList_t > &msg )
{
	user.GetSessionTickets().OnAuthListRequested( msg.BIsTooShort() ? 0 : msg.Body().m_unRequestSequence );
}

const CMessageJobType s_newLoginKey( "ReceiveNewLoginKey", k_EMsgClientNewLoginKey, OnNewLoginKey );
const CMessageJobType s_sessionToken( "CClientJobReceiveSessionToken", k_EMsgClientSessionToken, OnSessionToken );
const CMessageJobType s_ticketAuthAck( "CClientJobTicketAuthAck", k_EMsgClientAuthListAck, OnAuthListAck );
const CMessageJobType s_ticketAuthComplete(
	"CClientJobTicketAuthComplete", k_EMsgClientTicketAuthComplete, OnTicketAuthComplete );
const CMessageJobType s_requestAuthList(
	"CClientJobRequestAuthList", k_EMsgClientRequestAuthList, OnRequestAuthList, k_EShortMsgReadsZeros );
}  // namespace

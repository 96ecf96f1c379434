// What one other user sends to this one: messages, invitations, and proposals to trade.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "public/callbacks/matchmaking.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
void OnFriendMsgIncoming( CUser &user, CProtoBufMsg< CMsgClientFriendMsgIncoming > &msg )
{
	const CMsgClientFriendMsgIncoming &body = msg.Body();
	user.UserFriends().OnFriendMessage( CTavokID( body.tavokid_from() ), EChatEntryType( body.chat_entry_type() ),
		body.from_limited_account(), body.message().data(), body.message().size() );
}

// What the user wrote in another session. Here "from" is the friend to whom it went.
void OnFriendMsgEchoToSender( CUser &user, CProtoBufMsg< CMsgClientFriendMsgIncoming > &msg )
{
	const CMsgClientFriendMsgIncoming &body = msg.Body();
	user.UserFriends().EchoFriendMessage(
		CTavokID( body.tavokid_from() ), EChatEntryType( body.chat_entry_type() ), body.message().data(), body.message().size() );
}

void OnChatInvite( CUser &user, CProtoBufMsg< CMsgClientChatInvite > &msg )
{
	const CMsgClientChatInvite &body = msg.Body();
	const CTavokID tavokIDChat( body.tavok_id_chat() ), tavokIDPatron( body.tavok_id_patron() );
	if ( body.chatroom_type() == k_EChatRoomTypeLobby )
		return user.PostCallbackToAll( LobbyInvite_t{ tavokIDPatron, tavokIDChat, CGameID( body.game_id() ) } );
	AssertAsOrReturn( body.chatroom_type() == k_EChatRoomTypeMultiUser, "Unknown Chat Room Type" );

	// A room can take the place of a conversation, but only of one with a friend.
	const CTavokID tavokIDFriend( body.tavok_id_friend_chat() );
	if ( tavokIDFriend.IsValid() && !user.UserFriends().HasFriend( tavokIDFriend, k_EFriendFlagFriend ) )
		return;

	ChatRoomInvite_t invite{ tavokIDChat, tavokIDPatron, tavokIDFriend, k_EChatRoomTypeMultiUser };
	CopyString( invite.m_rgchName, body.chat_name().c_str() );
	user.PostCallbackToUI( invite );
}

void OnInviteToGame( CUser &user, CProtoBufMsg< CMsgClientUDSInviteToGame > &msg )
{
	GameInviteReceived_t invite{ CTavokID( msg.Body().tavok_id_src() ), msg.GetRoutingAppID() };
	CopyString( invite.m_rgchConnect, msg.Body().connect_string().c_str() );
	if ( user.UserFriends().HasFriend( invite.m_tavokIDInviter, k_unFriendFlagsMayInviteToGame ) )
		user.PostCallbackToUI( invite );
}

void OnTradeProposed( CUser &user, CProtoBufMsg< CMsgTrading_InitiateTradeRequest > &msg )
{
	const CTavokID tavokID( msg.Body().other_tavokid() );
	if ( user.UserFriends().GetFriendPersonaState( tavokID ) != k_EPersonaStateOffline )
		user.PostCallbackToUI( TradeRequestProposed_t{ tavokID, msg.Body().trade_request_id() } );
}

const CMessageJobType s_friendMsgIncoming( "FriendMsgIncoming", k_EMsgClientFriendMsgIncoming, OnFriendMsgIncoming );
const CMessageJobType s_friendMsgEchoToSender(
	"FriendMsgEchoToSender", k_EMsgClientFriendMsgEchoToSender, OnFriendMsgEchoToSender );
const CMessageJobType s_chatInvite( "ChatInvite", k_EMsgClientChatInvite, OnChatInvite );
const CMessageJobType s_inviteToGame( "CClientJobInviteToGame", k_EMsgClientUDSInviteToGame, OnInviteToGame );
const CMessageJobType s_tradeProposed(
	"CClientJobIncomingTradeRequest", k_EMsgEconTrading_InitiateTradeProposed, OnTradeProposed );
const CUICallbackJobType s_tradeResult(
	"CClientJobInitiateTradeResult", k_EMsgEconTrading_InitiateTradeResult, []( const CMsgTrading_InitiateTradeResponse &body ) {
		return TradeResultNotice_t{ CTavokID( body.other_tavokid() ), body.response(), body.trade_request_id() };
	} );
const CUICallbackJobType s_tradeSessionStart( "CClientJobIncomingTradeSessionStart", k_EMsgEconTrading_StartSession,
	[]( const CMsgTrading_StartSession &body ) { return TradeSessionStarted_t{ CTavokID( body.other_tavokid() ) }; } );
}  // namespace

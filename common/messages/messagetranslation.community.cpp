// The old messages about friends, chat and lobbies.

#include "common/messages/messagetranslation.reader.h"

#include "tavokmessages_clientserver.pb.h"

using namespace MessageTranslation;

// With their terminators.
static constexpr uint32 k_cubPersonaNameMax = 64;
static constexpr uint32 k_cubChatMessageMax = 12288;
static constexpr uint32 k_cubLobbyFilterTextMax = 256;

bool BConvertMsgClientRemoveFriend( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientRemoveFriend > &msgOut )
{
	using MsgClientRemoveFriend_Deprecated_t = Body_t< 8 >;
	return BConvert< MsgClientRemoveFriend_Deprecated_t >( pPacket, msgOut, { U64( 0, "friendid" ) } );
}

bool BConvertMsgClientAddFriend2( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientAddFriend > &msgOut )
{
	if ( BBindIfProtoBuf( pPacket, msgOut ) )
		return true;

	using MsgClientAddFriend2_Deprecated_t = Body_t< 16 >;
	CDeprecatedMsg msg( pPacket, sizeof( MsgClientAddFriend2_Deprecated_t ), msgOut );
	msgOut.SetTargetJobID( msg.NumberAt< uint64 >( 0 ) );
	msg.CopyFields(
		msgOut.Body(), { U64( 8, "tavokid_to_add" ), TextIfAny( "accountname_or_email_to_add", k_cubAccountNameMax ) } );
	return true;
}

bool BConvertMsgClientFriendMsg( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientFriendMsg > &msgOut )
{
	using MsgClientFriendMsg_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientFriendMsg_Deprecated_t >(
		pPacket, msgOut, { U64( 0, "tavokid" ), U32( 8, "chat_entry_type" ), Text( "message", k_cubChatMessageMax ) } );
}

static void ReadInvitedGame( CDeprecatedMsg &msg, CMsgClientChatInvite &body )
{
	if ( msg.CubLeft() > 0 )
		body.set_game_id( msg.ReadOrZero< uint64 >() );
}

bool BConvertMsgClientChatInvite( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientChatInvite > &msgOut )
{
	using MsgClientChatInvite_Deprecated_t = Body_t< 36 >;
	return BConvert< MsgClientChatInvite_Deprecated_t >( pPacket, msgOut,
		{ U64( 0, "tavok_id_invited" ), U64( 8, "tavok_id_chat" ), U64( 16, "tavok_id_patron" ), U32( 24, "chatroom_type" ),
			U64( 28, "tavok_id_friend_chat" ), TextIfAny( "chat_name" ) },
		ReadInvitedGame );
}

static void ReadFriends( CDeprecatedMsg &msg, CMsgClientRequestFriendData &body )
{
	const int32 cFriends = msg.NumberAt< int32 >( 4 );
	for ( uint64 ulFriend; body.friends_size() < cFriends && msg.BRead( &ulFriend ); )
		body.add_friends( ulFriend );
	AssertMsg( body.friends_size() >= cFriends, "Received bad MsgClientRequestFriendData_t msg from %s\n",
		msg.Hdr().m_tavokId.FormatText() );
}

bool BConvertMsgClientRequestFriendData( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientRequestFriendData > &msgOut )
{
	using MsgClientRequestFriendData_Deprecated_t = Body_t< 8 >;
	return BConvert< MsgClientRequestFriendData_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "persona_state_requested" ) }, ReadFriends );
}

static void ReadNameOrigin( CDeprecatedMsg &msg, CMsgClientChangeStatus &body )
{
	body.set_is_auto_generated_name( msg.ReadIfThere< uint8 >().value_or( 0 ) != 0 );
}

bool BConvertMsgClientChangeStatus( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientChangeStatus > &msgOut )
{
	using MsgClientChangeStatus_Deprecated_t = Body_t< 1 >;
	return BConvert< MsgClientChangeStatus_Deprecated_t >(
		pPacket, msgOut, { U8( 0, "persona_state" ), Text( "player_name", k_cubPersonaNameMax ) }, ReadNameOrigin );
}

bool BConvertMsgClientMMSCreateLobby( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSCreateLobby > &msgOut )
{
	using MsgClientMMSCreateLobby_Deprecated_t = Body_t< 36 >;
	return BConvert< MsgClientMMSCreateLobby_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 12, "max_members" ), U32( 16, "lobby_type" ), U32( 20, "lobby_flags" ), U32( 24, "cell_id" ),
			U32( 28, "public_ip" ), Blob( 32, "metadata" ), Text( "persona_name_owner" ) } );
}

bool BConvertMsgClientMMSJoinLobby( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSJoinLobby > &msgOut )
{
	using MsgClientMMSJoinLobby_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientMMSJoinLobby_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), Text( "persona_name" ) } );
}

bool BConvertMsgClientMMSLeaveLobby( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSLeaveLobby > &msgOut )
{
	using MsgClientMMSLeaveLobby_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientMMSLeaveLobby_Deprecated_t >( pPacket, msgOut, { U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ) } );
}

static void ReadLobbyFilters( CDeprecatedMsg &msg, CMsgClientMMSGetLobbyList &body )
{
	msg.ReadPaddedList( msg.NumberAt< int32 >( 16 ), [&] {
		CMsgClientMMSGetLobbyList::Filter *pFilter = body.add_filters();
		pFilter->set_key( msg.ReadText( k_cubLobbyFilterTextMax ).value_or( "" ) );
		pFilter->set_value( msg.ReadText( k_cubLobbyFilterTextMax ).value_or( "" ) );
		pFilter->set_comparision( msg.ReadOrZero< int32 >() );
		pFilter->set_filter_type( msg.ReadOrZero< int32 >() );
	} );
}

bool BConvertMsgClientMMSGetLobbyList( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSGetLobbyList > &msgOut )
{
	using MsgClientMMSGetLobbyList_Deprecated_t = Body_t< 28 >;
	return BConvert< MsgClientMMSGetLobbyList_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 12, "num_lobbies_requested" ), U32( 20, "cell_id" ), U32( 24, "public_ip" ) },
		ReadLobbyFilters );
}

bool BConvertMsgClientMMSSetLobbyData( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSSetLobbyData > &msgOut )
{
	using MsgClientMMSSetLobbyData_Deprecated_t = Body_t< 36 >;
	return BConvert< MsgClientMMSSetLobbyData_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), U64( 12, "tavok_id_member" ), U32( 20, "max_members" ),
			U32( 24, "lobby_type" ), U32( 28, "lobby_flags" ), Blob( 32, "metadata" ) } );
}

bool BConvertMsgClientMMSGetLobbyData( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSGetLobbyData > &msgOut )
{
	using MsgClientMMSGetLobbyData_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientMMSGetLobbyData_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ) } );
}

bool BConvertMsgClientMMSSendLobbyChatMsg( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSSendLobbyChatMsg > &msgOut )
{
	using MsgClientMMSSendLobbyChatMsg_Deprecated_t = Body_t< 24 >;
	return BConvert< MsgClientMMSSendLobbyChatMsg_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), U64( 12, "tavok_id_target" ), Blob( 20, "lobby_message" ) } );
}

bool BConvertMsgClientMMSSetLobbyOwner( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSSetLobbyOwner > &msgOut )
{
	using MsgClientMMSSetLobbyOwner_Deprecated_t = Body_t< 20 >;
	return BConvert< MsgClientMMSSetLobbyOwner_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), U64( 12, "tavok_id_new_owner" ) } );
}

bool BConvertMsgClientMMSSetLobbyGameServer( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSSetLobbyGameServer > &msgOut )
{
	using MsgClientMMSSetLobbyGameServer_Deprecated_t = Body_t< 26 >;
	return BConvert< MsgClientMMSSetLobbyGameServer_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), U32( 12, "game_server_ip" ), U16( 16, "game_server_port" ),
			U64( 18, "game_server_tavok_id" ) } );
}

bool BConvertMsgClientMMSInviteToLobby( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientMMSInviteToLobby > &msgOut )
{
	using MsgClientMMSInviteToLobby_Deprecated_t = Body_t< 20 >;
	return BConvert< MsgClientMMSInviteToLobby_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), U64( 4, "tavok_id_lobby" ), U64( 12, "tavok_id_user_invited" ) } );
}

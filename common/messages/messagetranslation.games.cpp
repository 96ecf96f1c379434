// The old messages of game servers, running games, peers and the game coordinator.

#include "common/messages/messagetranslation.reader.h"

#include "tavokmessages_clientserver.pb.h"

using namespace MessageTranslation;

static void ReadPlayerToken( CDeprecatedMsg &msg, CMsgGSUserPlaying &body )
{
	const uint32 cubToken = msg.NumberAt< uint32 >( 12 );
	if ( cubToken > 0 && cubToken <= msg.CubLeft() )
		body.set_token( msg.ReadAtMost( cubToken ) );
}

bool BConvertMsgGSUserPlaying3( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgGSUserPlaying > &msgOut )
{
	using MsgGSUserPlaying3_Deprecated_t = Body_t< 16 >;
	return BConvert< MsgGSUserPlaying3_Deprecated_t, k_EMsgGSUserPlaying >(
		pPacket, msgOut, { U64( 0, "tavok_id" ), U32( 8, "public_ip" ) }, ReadPlayerToken );
}

bool BConvertMsgGSDisconnectNotice( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgGSDisconnectNotice > &msgOut )
{
	using MsgGSDisconnectNotice_Deprecated_t = Body_t< 8 >;
	return BConvert< MsgGSDisconnectNotice_Deprecated_t, k_EMsgGSDisconnectNotice >( pPacket, msgOut, { U64( 0, "tavok_id" ) } );
}

static void ReadVersionAndQueryPort( CDeprecatedMsg &msg, CMsgGSServerType &body )
{
	if ( msg.CubLeft() == 0 )
		return;
	body.set_game_version( msg.ReadText().value_or( "" ) );
	if ( const auto usPort = msg.ReadIfThere< uint16 >() )
		body.set_game_query_port( *usPort );
}

bool BConvertMsgGSServerType( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgGSServerType > &msgOut )
{
	using MsgGSServerType_Deprecated_t = Body_t< 14 >;
	return BConvert< MsgGSServerType_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id_served" ), U32( 4, "flags" ), U32( 8, "game_ip_address" ), U16( 12, "game_port" ), Text( "game_dir" ) },
		ReadVersionAndQueryPort );
}

static void ReadPlayers( CDeprecatedMsg &msg, CMsgGSPlayerList &body )
{
	while ( body.players_size() < msg.NumberAt< int32 >( 0 ) )
	{
		uint64 ulTavokID;
		uint32 unIP, cubToken;
		if ( !msg.BRead( &ulTavokID, &unIP, &cubToken ) || cubToken > msg.CubLeft() )
			return;

		CMsgGSPlayerList::Player *pPlayer = body.add_players();
		pPlayer->set_tavok_id( ulTavokID );
		pPlayer->set_public_ip( unIP );
		if ( cubToken > 0 )
			pPlayer->set_token( msg.ReadAtMost( cubToken ) );
	}
}

bool BConvertMsgGSPlayerList( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgGSPlayerList > &msgOut )
{
	using MsgGSPlayerList_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgGSPlayerList_Deprecated_t >( pPacket, msgOut, {}, ReadPlayers );
}

// There are three versions of this record, each with its own message id. The second added the process id, the third a blob.
static bool BReadGamePlayed( CDeprecatedMsg &msg, CMsgClientGamesPlayed::GamePlayed *pGame )
{
	constexpr uint32 k_cubExtraInfoMax = 64;
	const bool bHasBlob = msg.GetEMsg() == k_EMsgClientGamesPlayedWithDataBlob;
	const bool bHasProcess = bHasBlob || msg.GetEMsg() == k_EMsgClientGamesPlayedNoDataBlob;

	uint64 ulServerID, ulGameID;
	uint32 unIP, unProcessID = 0;
	uint16 usPort, usSecure;
	if ( !msg.BRead( &ulServerID, &ulGameID, &unIP, &usPort, &usSecure ) || ( bHasProcess && !msg.BRead( &unProcessID ) ) )
		return false;
	pGame->set_tavok_id_gs( ulServerID );
	pGame->set_game_id( ulGameID );
	pGame->set_game_ip_address( unIP );
	pGame->set_game_port( usPort );
	pGame->set_is_secure( usSecure != 0 );
	pGame->set_process_id( unProcessID );

	int32 cubToken;
	if ( !msg.BRead( &cubToken ) || cubToken > msg.CubReadRemaining() )
		return false;
	if ( cubToken > 0 )
		pGame->set_token( msg.ReadAtMost( cubToken ) );

	const std::optional< std::string > strExtraInfo = msg.ReadText( k_cubExtraInfoMax );
	if ( !strExtraInfo )
		return false;
	pGame->set_game_extra_info( *strExtraInfo );

	uint32 cubBlob = 0;
	if ( bHasBlob && ( !msg.BRead( &cubBlob ) || cubBlob > msg.CubLeft() ) )
		return false;
	if ( cubBlob > 0 )
		pGame->set_game_data_blob( msg.ReadAtMost( cubBlob ) );
	return true;
}

static void ReadGamesPlayed( CDeprecatedMsg &msg, CMsgClientGamesPlayed &body )
{
	while ( body.games_played_size() < msg.NumberAt< int32 >( 0 ) )
	{
		CMsgClientGamesPlayed::GamePlayed game;
		if ( !BReadGamePlayed( msg, &game ) )
			return;
		*body.add_games_played() = std::move( game );
	}
}

bool BConvertMsgClientGamesPlayed( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientGamesPlayed > &msgOut )
{
	using MsgClientGamesPlayed_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientGamesPlayed_Deprecated_t, k_EMsgClientGamesPlayed >( pPacket, msgOut, {}, ReadGamesPlayed );
}

static bool BReadTicket( CDeprecatedMsg &msg, CMsgClientAuthList &body )
{
	constexpr uint32 k_cubRecord = 36;
	uint64 ulTavokID, ulGameID;
	uint32 eState, eResult, hPipe, unCRC, cubTicket;
	if ( msg.CubLeft() < k_cubRecord || !msg.BRead( &eState, &eResult, &ulTavokID, &ulGameID, &hPipe, &unCRC, &cubTicket ) )
		return false;
	if ( cubTicket == 0 || cubTicket > msg.CubLeft() )
		return false;

	CMsgAuthTicket *pTicket = body.add_tickets();
	pTicket->set_estate( eState );
	pTicket->set_eresult( eResult );
	pTicket->set_tavokid( ulTavokID );
	pTicket->set_gameid( ulGameID );
	pTicket->set_h_tavok_pipe( hPipe );
	pTicket->set_ticket_crc( unCRC );
	pTicket->set_ticket( msg.ReadAtMost( cubTicket ) );
	return true;
}

static void ReadTickets( CDeprecatedMsg &msg, CMsgClientAuthList &body )
{
	int32 cTickets = msg.NumberAt< int32 >( 0 );
	while ( cTickets > 0 && BReadTicket( msg, body ) )
		cTickets--;

	const bool bNewer = msg.GetEMsg() == k_EMsgClientAuthList;
	AssertMsg( cTickets <= 0, "%s", bNewer ? "Bad MsgClientAuthList2_Deprecated_t" : "Bad MsgClientAuthList_Deprecated_t" );
}

bool BConvertMsgClientAuthList( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientAuthList > &msgOut )
{
	using MsgClientAuthList_Deprecated_t = Body_t< 8 >;
	using MsgClientAuthList2_Deprecated_t = Body_t< 16 >;
	switch ( pPacket->GetEMsg() )
	{
	case k_EMsgClientAuthList_Deprecated:
		return BConvert< MsgClientAuthList_Deprecated_t, k_EMsgClientAuthList >(
			pPacket, msgOut, { U32( 4, "tokens_left" ) }, ReadTickets );
	case k_EMsgClientAuthList:
		return BConvert< MsgClientAuthList2_Deprecated_t >( pPacket, msgOut,
			{ U32( 4, "tokens_left" ), U32( 8, "last_request_seq" ), U32( 12, "last_request_seq_from_server" ) }, ReadTickets );
	default:
		BBindIfProtoBuf( pPacket, msgOut );
		return true;
	}
}

bool BConvertMsgClientP2PConnectionInfo( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientP2PConnectionInfo > &msgOut )
{
	using MsgClientP2PConnectionInfo_Deprecated_t = Body_t< 24 >;
	return BConvert< MsgClientP2PConnectionInfo_Deprecated_t >(
		pPacket, msgOut, { U64( 0, "tavok_id_dest" ), U64( 8, "tavok_id_src" ), U32( 16, "app_id" ), Blob( 20, "candidate" ) } );
}

bool BConvertMsgClientP2PConnectionFailInfo( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientP2PConnectionFailInfo > &msgOut )
{
	using MsgClientP2PConnectionFailInfo_Deprecated_t = Body_t< 24 >;
	return BConvert< MsgClientP2PConnectionFailInfo_Deprecated_t >( pPacket, msgOut,
		{ U64( 0, "tavok_id_dest" ), U64( 8, "tavok_id_src" ), U32( 16, "app_id" ), U32( 20, "ep2p_session_error" ) } );
}

bool BConvertMsgAMClientRelay( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgGCClient > &msgOut )
{
	using MsgAMClientRelay_Deprecated_t = Body_t< 8 >;
	return BConvert< MsgAMClientRelay_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "appid" ), U32( 4, "msgtype" ), Rest( "payload" ) } );
}

// The old logon response, and the other old messages about sessions and accounts.

#include "common/messages/messagetranslation.reader.h"

#include "tavokmessages_clientserver.pb.h"

using namespace MessageTranslation;

namespace
{

#pragma pack( push, 1 )

// The variable data may begin with the account's flags.
struct MsgClientLogOnResponse_Deprecated_t
{
	int32 m_eResult;
	int32 m_cSecOutOfGameHeartbeat;
	int32 m_cSecInGameHeartbeat;
	uint8 m_rgubUnused[8];
	uint32 m_unIPPublic;
	uint32 m_rtime32ServerTime;
};
static_assert( sizeof( MsgClientLogOnResponse_Deprecated_t ) == 28 );

#pragma pack( pop )
}  // namespace

bool BConvertMsgClientLogonResponse( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLogonResponse > &msgOut )
{
	if ( BBindIfProtoBuf( pPacket, msgOut ) )
		return true;

	CClientMsg< MsgClientLogOnResponse_Deprecated_t > msg( pPacket );
	TranslateHeader( msg, msgOut );

	CMsgClientLogonResponse &body = msgOut.Body();
	body.set_eresult( msg.Body().m_eResult );
	body.set_out_of_game_heartbeat_seconds( msg.Body().m_cSecOutOfGameHeartbeat );
	body.set_in_game_heartbeat_seconds( msg.Body().m_cSecInGameHeartbeat );
	body.set_public_ip( msg.Body().m_unIPPublic );
	body.set_rtime32_server_time( msg.Body().m_rtime32ServerTime );

	// The flags count only if more than four bytes follow the body.
	uint32 unAccountFlags = 0;
	if ( msg.CubVarData() > sizeof( unAccountFlags ) )
		msg.BReadUintData( &unAccountFlags );
	body.set_account_flags( unAccountFlags );
	return true;
}

bool BConvertMsgClientLoggedOff( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLoggedOff > &msgOut )
{
	using MsgClientLoggedOff_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientLoggedOff_Deprecated_t >( pPacket, msgOut, { U32( 0, "eresult" ) } );
}

bool BConvertMsgClientNewLoginKeyAccepted( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientNewLoginKeyAccepted > &msgOut )
{
	using MsgClientNewLoginKeyAcceptedDeprecated_t = Body_t< 4 >;
	return BConvert< MsgClientNewLoginKeyAcceptedDeprecated_t >( pPacket, msgOut, { U32( 0, "unique_id" ) } );
}

bool BConvertMsgClientDeregisterWithServer( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientDeregisterWithServer > &msgOut )
{
	using MsgClientDeregisterWithServer_Deprecated_t = Body_t< 8 >;
	return BConvert< MsgClientDeregisterWithServer_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "eservertype" ), U32( 4, "app_id" ) } );
}

bool BConvertMsgClientRequestForgottenPasswordEmail(
	IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientRequestForgottenPasswordEmail > &msgOut )
{
	using MsgClientJustStrings_t = Body_t< 1 >;
	return BConvert< MsgClientJustStrings_t >( pPacket, msgOut, { TextIfAny( "account_name", k_cubAccountNameMax ) } );
}

static void ReadConnectionStats( CDeprecatedMsg &msg, CMsgClientConnectionStats &body )
{
	msg.CopyFields( *body.mutable_stats_logon(),
		{ U32( 0, "connect_attempts" ), U32( 4, "connect_successes" ), U32( 8, "connect_failures" ),
			U32( 12, "connections_dropped" ) } );
	msg.CopyFields( *body.mutable_stats_vconn()->mutable_stats_udp(),
		{ U64( 24, "pkts_sent" ), U64( 32, "bytes_sent" ), U64( 40, "pkts_recv" ), U64( 48, "pkts_processed" ),
			U64( 56, "bytes_recv" ) } );
	msg.CopyFields( *body.mutable_stats_vconn(),
		{ U32( 16, "connections_udp" ), U32( 20, "connections_tcp" ), U64( 64, "pkts_abandoned" ), U64( 72, "conn_req_received" ),
			U64( 80, "pkts_resent" ), U64( 88, "msgs_sent" ), U64( 96, "msgs_sent_failed" ), U64( 104, "msgs_recv" ),
			U64( 112, "datagrams_sent" ), U64( 120, "datagrams_recv" ), U64( 128, "bad_pkts_recv" ),
			U64( 136, "unknown_conn_pkts_recv" ), U64( 144, "missed_pkts_recv" ), U64( 152, "dup_pkts_recv" ),
			U64( 160, "failed_connect_challenges" ), U32( 168, "micro_sec_avg_latency" ), U32( 172, "micro_sec_min_latency" ),
			U32( 176, "micro_sec_max_latency" ), U32( 180, "mem_pool_msg_in_use" ) } );
}

bool BConvertMsgClientConnectionStats( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientConnectionStats > &msgOut )
{
	using MsgClientConnectionStats_Deprecated_t = Body_t< 184 >;
	return BConvert< MsgClientConnectionStats_Deprecated_t >( pPacket, msgOut, {}, ReadConnectionStats );
}

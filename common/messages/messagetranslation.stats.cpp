// The old messages about leaderboards and statistics.

#include "common/messages/messagetranslation.reader.h"

#include "tavokmessages_clientserver.pb.h"

using namespace MessageTranslation;

bool BConvertMsgClientLBSFindOrCreateLB( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLBSFindOrCreateLB > &msgOut )
{
	using MsgClientLBSFindOrCreateLB_Deprecated_t = Body_t< 13 >;
	return BConvert< MsgClientLBSFindOrCreateLB_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 4, "leaderboard_sort_method" ), U32( 8, "leaderboard_display_type" ),
			U8( 12, "create_if_not_found" ), Text( "leaderboard_name" ) } );
}

static void ReadUploadMethod( CDeprecatedMsg &msg, CMsgClientLBSSetScore &body )
{
	constexpr int32 k_nMethodOfOldClients = 1;
	body.set_upload_score_method( msg.ReadIfThere< int32 >().value_or( k_nMethodOfOldClients ) );
}

bool BConvertMsgClientLBSSetScore( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLBSSetScore > &msgOut )
{
	using MsgClientLBSSetScore_Deprecated_t = Body_t< 16 >;
	return BConvert< MsgClientLBSSetScore_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 4, "leaderboard_id" ), U32( 8, "score" ), Blob( 12, "details" ) }, ReadUploadMethod );
}

bool BConvertMsgClientLBSGetLBEntries( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLBSGetLBEntries > &msgOut )
{
	using MsgClientLBSGetLBEntries_Deprecated_t = Body_t< 20 >;
	return BConvert< MsgClientLBSGetLBEntries_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 4, "leaderboard_id" ), U32( 8, "range_start" ), U32( 12, "range_end" ),
			U32( 16, "leaderboard_data_request" ) } );
}

static void ReadStatsOwner( CDeprecatedMsg &msg, CMsgClientGetUserStats &body )
{
	if ( const auto ulUser = msg.ReadIfThere< uint64 >() )
		body.set_tavok_id_for_user( *ulUser );
}

bool BConvertMsgClientGetUserStats( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientGetUserStats > &msgOut )
{
	using MsgClientGetUserStats_Deprecated_t = Body_t< 16 >;
	return BConvert< MsgClientGetUserStats_Deprecated_t >(
		pPacket, msgOut, { U64( 0, "game_id" ), U32( 8, "crc_stats" ), U32( 12, "schema_local_version" ) }, ReadStatsOwner );
}

// If the packet ends inside a record, the record keeps the fields before that.
static bool BReadStatDetail( CDeprecatedMsg &msg, CMsgClientStat2::StatDetail *pDetail )
{
	using Detail_t = CMsgClientStat2::StatDetail;
	constexpr uint8 k_ubHasCellAndDepot = 1 << 0;
	constexpr uint8 k_ubHasApp = 1 << 2;

	const auto BCopy = [&]( auto value, auto pfnSet ) {
		if ( !msg.BRead( &value ) )
			return false;
		( pDetail->*pfnSet )( value );
		return true;
	};

	uint8 ubFlags;
	if ( !msg.BRead( &ubFlags ) || !BCopy( uint16(), &Detail_t::set_client_stat ) || !BCopy( int64(), &Detail_t::set_ll_value ) ||
		!BCopy( uint32(), &Detail_t::set_time_of_day ) )
		return false;
	if ( ( ubFlags & k_ubHasCellAndDepot ) &&
		!( BCopy( uint32(), &Detail_t::set_cell_id ) && BCopy( uint32(), &Detail_t::set_depot_id ) ) )
		return false;
	return !( ubFlags & k_ubHasApp ) || BCopy( uint32(), &Detail_t::set_app_id );
}

static void ReadStatDetails( CDeprecatedMsg &msg, CMsgClientStat2 &body )
{
	int32 cDetails = msg.NumberAt< int32 >( 0 );
	while ( cDetails > 0 && BReadStatDetail( msg, body.add_stat_detail() ) )
		cDetails--;
}

bool BConvertMsgClientStat2( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientStat2 > &msgOut )
{
	using MsgClientStat2_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientStat2_Deprecated_t >( pPacket, msgOut, {}, ReadStatDetails );
}

static void ReadStats( CDeprecatedMsg &msg, CMsgClientStoreUserStats2 &body, int32 cStats )
{
	uint16 usStatID;
	uint32 unValue;
	while ( body.stats_size() < cStats && msg.BRead( &usStatID, &unValue ) )
	{
		CMsgClientStoreUserStats2::Stats *pStat = body.add_stats();
		pStat->set_stat_id( usStatID );
		pStat->set_stat_value( unValue );
	}
	AssertMsg( body.stats_size() >= cStats, "Corrupted Stats block from Client: MsgClientStoreUserStats_Deprecated_t" );
}

// With the older body a user could store only their own statistics.
static void ReadOwnStats( CDeprecatedMsg &msg, CMsgClientStoreUserStats2 &body )
{
	body.set_settor_tavok_id( msg.Hdr().m_tavokId.ToUint64() );
	body.set_settee_tavok_id( msg.Hdr().m_tavokId.ToUint64() );

	constexpr int64 k_cubStat = sizeof( uint16 ) + sizeof( uint32 );
	const int32 cStats = msg.NumberAt< int32 >( 8 );
	if ( cStats * k_cubStat > msg.CubVarData() )
		return;

	ReadStats( msg, body, cStats );
	body.set_explicit_reset( msg.ReadIfThere< uint8 >().value_or( 0 ) != 0 );
}

static void ReadAnyonesStats( CDeprecatedMsg &msg, CMsgClientStoreUserStats2 &body )
{
	ReadStats( msg, body, msg.NumberAt< int32 >( 29 ) );
}

bool BConvertMsgClientStoreUserStats(
	IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientStoreUserStats2 > &msgOut, uint32 unStatsCRC )
{
	using MsgClientStoreUserStats_Deprecated_t = Body_t< 12 >;
	using MsgClientStoreUserStats2_Deprecated_t = Body_t< 33 >;
	switch ( pPacket->GetEMsg() )
	{
	case k_EMsgClientStoreUserStats:
		return BConvert< MsgClientStoreUserStats_Deprecated_t, k_EMsgClientStoreUserStats2 >( pPacket, msgOut,
			{ U64( 0, "game_id" ), Constant( unStatsCRC, "crc_stats" ), Constant( false, "explicit_reset" ) }, ReadOwnStats );
	case k_EMsgClientStoreUserStats2:
		return BConvert< MsgClientStoreUserStats2_Deprecated_t >( pPacket, msgOut,
			{ U64( 0, "game_id" ), U64( 8, "settor_tavok_id" ), U64( 16, "settee_tavok_id" ), U32( 24, "crc_stats" ),
				U8( 28, "explicit_reset" ) },
			ReadAnyonesStats );
	default:
		BBindIfProtoBuf( pPacket, msgOut );
		return true;
	}
}

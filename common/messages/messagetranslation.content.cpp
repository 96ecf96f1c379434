// The old messages about apps, depots and cloud files.

#include "common/messages/messagetranslation.reader.h"

#include "common/crypto/crypto.h"

#include "tavokmessages_clientserver.pb.h"

#include <bit>

using namespace MessageTranslation;

// After each app follows a checksum for each requested section that has one.
static void ReadRequestedApps( CDeprecatedMsg &msg, CMsgClientAppInfoRequest &body )
{
	constexpr uint32 k_unSectionsWithCRC = 0xFFFD;

	uint32 unAppID, unSections;
	while ( body.apps_size() < msg.NumberAt< int32 >( 0 ) && msg.BRead( &unAppID, &unSections ) )
	{
		CMsgClientAppInfoRequest::App *pApp = body.add_apps();
		pApp->set_app_id( unAppID );
		pApp->set_section_flags( unSections );
		while ( pApp->section_crc_size() < std::popcount( unSections & k_unSectionsWithCRC ) )
			pApp->add_section_crc( msg.ReadOrZero< uint32 >() );
	}
}

bool BConvertMsgClientAppInfoRequest( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientAppInfoRequest > &msgOut )
{
	using MsgClientAppInfoRequest_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientAppInfoRequest_Deprecated_t >( pPacket, msgOut, {}, ReadRequestedApps );
}

bool BConvertMsgClientAppInfoUpdate( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientAppInfoUpdate > &msgOut )
{
	using MsgClientAppInfoUpdate_Deprecated_t = Body_t< 5 >;
	return BConvert< MsgClientAppInfoUpdate_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "last_changenumber" ), U8( 4, "send_changelist" ) } );
}

bool BConvertMsgClientGetDepotDecryptionKey( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientGetDepotDecryptionKey > &msgOut )
{
	using MsgClientGetDepotDecryptionKey_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientGetDepotDecryptionKey_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "depot_id" ), Constant( 0, "app_id" ) } );
}

static void ReadLoginApps( CDeprecatedMsg &msg, CMsgClientUFSLoginRequest &body )
{
	msg.ReadPaddedList( msg.NumberAt< uint32 >( 8 ), [&] { body.add_apps( msg.ReadOrZero< uint32 >() ); } );
}

static constexpr uint32 k_nProtocolVersionOfOldLogin = 29;

bool BConvertMsgClientUFSLoginRequest( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSLoginRequest > &msgOut )
{
	using MsgClientUFSLoginRequest_Deprecated_t = Body_t< 12 >;
	return BConvert< MsgClientUFSLoginRequest_Deprecated_t >( pPacket, msgOut,
		{ Constant( k_nProtocolVersionOfOldLogin, "protocol_version" ), U64( 0, "am_session_token" ) }, ReadLoginApps );
}

bool BConvertMsgClientUFSUploadFileRequest( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSUploadFileRequest > &msgOut )
{
	using MsgClientUFSUploadFileRequest_Deprecated_t = Body_t< 40 >;
	return BConvert< MsgClientUFSUploadFileRequest_Deprecated_t >( pPacket, msgOut,
		{ U32( 0, "app_id" ), U32( 4, "file_size" ), U32( 8, "raw_file_size" ), Bytes( 12, k_cubSHA1Hash, "sha_file" ),
			U64( 32, "time_stamp" ), TextIfWhole( "file_name" ) } );
}

bool BConvertMsgClientUFSFileChunk( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSFileChunk > &msgOut )
{
	using MsgClientUFSFileChunk_Deprecated_t = Body_t< 24 >;
	return BConvert< MsgClientUFSFileChunk_Deprecated_t >(
		pPacket, msgOut, { Bytes( 0, k_cubSHA1Hash, "sha_file" ), U32( 20, "file_start" ), Rest( "data" ) } );
}

bool BConvertMsgClientUFSDownloadRequest( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSDownloadRequest > &msgOut )
{
	using MsgClientUFSDownloadRequest_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientUFSDownloadRequest_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), TextIfWhole( "file_name" ) } );
}

bool BConvertMsgClientUFSDeleteFileRequest( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSDeleteFileRequest > &msgOut )
{
	using MsgClientUFSDeleteFileRequest_Deprecated_t = Body_t< 4 >;
	return BConvert< MsgClientUFSDeleteFileRequest_Deprecated_t >(
		pPacket, msgOut, { U32( 0, "app_id" ), TextIfWhole( "file_name" ) } );
}

bool BConvertMsgClientUFSGetFileListForApp( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientUFSGetFileListForApp > &msgOut )
{
	if ( BBindIfProtoBuf( pPacket, msgOut ) )
		return true;

	using MsgClientUFSGetFileListForApp_Deprecated_t = Body_t< 4 >;
	CDeprecatedMsg msg( pPacket, sizeof( MsgClientUFSGetFileListForApp_Deprecated_t ), msgOut );
	if ( uint64( msg.NumberAt< uint32 >( 0 ) ) * sizeof( AppId_t ) != msg.CubVarData() )
		return false;

	while ( const auto nAppID = msg.ReadIfThere< AppId_t >() )
		msgOut.Body().add_apps_to_query( *nAppID );
	return true;
}

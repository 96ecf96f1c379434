#pragma once

// Messages that once travelled as structs and now as protobufs. A conversion takes a packet in either form and fills
// an empty message, so that its handler knows one form only:
//
//	CProtoBufMsg< CMsgClientLogonResponse > msg;
//	BConvertMsgClientLogonResponse( pPacket, msg );
//
// A protobuf packet is bound with InitFromPacket. Of a struct packet the connection, the id, the account, the session
// and both job ids are carried over, and the fields that the old body had; the message keeps no reference to it.
//
// Damage is no failure: a packet too short for its body is reported and reads as if zeros followed, and of variable
// data that ends early the message keeps what there was. So a conversion answers true unless it says otherwise.

#include "common/messages/msgprotobuf.h"

bool BConvertMsgClientLogonResponse( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLogonResponse > &msgOut );

class CMsgClientLogon;

// The account manager.
class CAM
{
public:
	// Any of the six old logon requests, as k_EMsgClientLogon. False for a struct packet of another id.
	static bool BConvertDeprecatedLogonMsg( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLogon > &msgOut );
};

// Each had two bodies, told apart by their ids, and comes out under the newer id. A struct packet of any other id
// leaves the message untouched. The older statistics carry no checksum, and are given unStatsCRC.
bool BConvertMsgClientStoreUserStats(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientStoreUserStats2 > &msgOut, uint32 unStatsCRC );
bool BConvertMsgClientAuthList( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientAuthList > &msgOut );

// Sessions and accounts.
bool BConvertMsgClientLoggedOff( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLoggedOff > &msgOut );
bool BConvertMsgClientNewLoginKeyAccepted( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientNewLoginKeyAccepted > &msgOut );
bool BConvertMsgClientDeregisterWithServer(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientDeregisterWithServer > &msgOut );
bool BConvertMsgClientConnectionStats( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientConnectionStats > &msgOut );
bool BConvertMsgClientRequestForgottenPasswordEmail(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientRequestForgottenPasswordEmail > &msgOut );

// Friends and chat.
bool BConvertMsgClientRemoveFriend( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientRemoveFriend > &msgOut );
bool BConvertMsgClientAddFriend2( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientAddFriend > &msgOut );
bool BConvertMsgClientFriendMsg( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientFriendMsg > &msgOut );
bool BConvertMsgClientChatInvite( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientChatInvite > &msgOut );
bool BConvertMsgClientRequestFriendData( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientRequestFriendData > &msgOut );
bool BConvertMsgClientChangeStatus( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientChangeStatus > &msgOut );

// Lobbies.
bool BConvertMsgClientMMSCreateLobby( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSCreateLobby > &msgOut );
bool BConvertMsgClientMMSJoinLobby( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSJoinLobby > &msgOut );
bool BConvertMsgClientMMSLeaveLobby( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSLeaveLobby > &msgOut );
bool BConvertMsgClientMMSGetLobbyList( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSGetLobbyList > &msgOut );
bool BConvertMsgClientMMSSetLobbyData( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSSetLobbyData > &msgOut );
bool BConvertMsgClientMMSGetLobbyData( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSGetLobbyData > &msgOut );
bool BConvertMsgClientMMSSendLobbyChatMsg( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSSendLobbyChatMsg > &msgOut );
bool BConvertMsgClientMMSSetLobbyOwner( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSSetLobbyOwner > &msgOut );
bool BConvertMsgClientMMSSetLobbyGameServer(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSSetLobbyGameServer > &msgOut );
bool BConvertMsgClientMMSInviteToLobby( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientMMSInviteToLobby > &msgOut );

// Leaderboards and statistics.
bool BConvertMsgClientLBSSetScore( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLBSSetScore > &msgOut );
bool BConvertMsgClientLBSFindOrCreateLB( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLBSFindOrCreateLB > &msgOut );
bool BConvertMsgClientLBSGetLBEntries( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLBSGetLBEntries > &msgOut );
bool BConvertMsgClientGetUserStats( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientGetUserStats > &msgOut );
bool BConvertMsgClientStat2( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientStat2 > &msgOut );

// Game servers, games, apps and depots. The first two, and the games played, come out under the current id whatever
// theirs was.
bool BConvertMsgGSUserPlaying3( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGSUserPlaying > &msgOut );
bool BConvertMsgGSDisconnectNotice( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGSDisconnectNotice > &msgOut );
bool BConvertMsgGSServerType( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGSServerType > &msgOut );
bool BConvertMsgGSPlayerList( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGSPlayerList > &msgOut );
bool BConvertMsgClientGamesPlayed( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientGamesPlayed > &msgOut );
bool BConvertMsgClientAppInfoRequest( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientAppInfoRequest > &msgOut );
bool BConvertMsgClientAppInfoUpdate( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientAppInfoUpdate > &msgOut );
bool BConvertMsgClientGetDepotDecryptionKey(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientGetDepotDecryptionKey > &msgOut );

// Cloud files.
bool BConvertMsgClientUFSLoginRequest( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSLoginRequest > &msgOut );
bool BConvertMsgClientUFSUploadFileRequest(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSUploadFileRequest > &msgOut );
bool BConvertMsgClientUFSFileChunk( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSFileChunk > &msgOut );
bool BConvertMsgClientUFSDownloadRequest( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSDownloadRequest > &msgOut );
bool BConvertMsgClientUFSDeleteFileRequest(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSDeleteFileRequest > &msgOut );

// False when the number of apps is not what the message says.
bool BConvertMsgClientUFSGetFileListForApp(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSGetFileListForApp > &msgOut );

// Peers and the game coordinator.
bool BConvertMsgClientP2PConnectionInfo( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientP2PConnectionInfo > &msgOut );
bool BConvertMsgClientP2PConnectionFailInfo(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientP2PConnectionFailInfo > &msgOut );
bool BConvertMsgAMClientRelay( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGCClient > &msgOut );

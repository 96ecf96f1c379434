#pragma once

// Many messages used to be structs and are protobufs now. These functions take a packet in either form and fill an empty
// protobuf message, so that the code that handles it needs to know only one form:
//
//	CProtoBufMsg< CMsgClientLogonResponse > msg;
//	BConvertMsgClientLogonResponse( pPacket, msg );
//
// A protobuf packet is passed to InitFromPacket. From a struct packet they copy the connection, the message id, the header
// and the fields of the old body; the message keeps no reference to the packet.
//
// Damaged packets are no failure. If a packet is too short for its body, they assert and read the missing bytes as zeros.
// If the variable data ends early, the message keeps the fields before that. So they all return true, unless the comment
// says otherwise.

#include "common/messages/msgprotobuf.h"

bool BConvertMsgClientLogonResponse( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientLogonResponse > &msgOut );

class CMsgClientLogon;

// The namespace of the account manager's function.
class CAM
{
public:
	// Converts the six old logon requests to k_EMsgClientLogon. Returns false for a struct packet with another message id.
	static bool BConvertDeprecatedLogonMsg( IMsgNetPacket *pPacket, CProtoBufMsg< CMsgClientLogon > &msgOut );
};

// These accept two old messages each, and set the newer message id. For a struct packet with another id they do nothing.
// The older statistics message has no checksum; unStatsCRC is used instead.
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

// Game servers, games, apps and depots. UserPlaying3, DisconnectNotice and GamesPlayed always set the current message id.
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

// Returns false if the packet does not hold as many app ids as it says.
bool BConvertMsgClientUFSGetFileListForApp(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientUFSGetFileListForApp > &msgOut );

// Peers and the game coordinator.
bool BConvertMsgClientP2PConnectionInfo( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientP2PConnectionInfo > &msgOut );
bool BConvertMsgClientP2PConnectionFailInfo(
	IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgClientP2PConnectionFailInfo > &msgOut );
bool BConvertMsgAMClientRelay( IMsgNetPacket *pPacket, CProtoBufMsg< class CMsgGCClient > &msgOut );

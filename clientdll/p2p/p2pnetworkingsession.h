#pragma once

// The packets that one app of one user exchanges with other users. The session keeps one connection for each of them, and
// makes it when the game first sends to that user or accepts them. Between Alice, who sends first, and Bob:
//
//	Alice's session   queues the packet, makes a socket, and sends its candidates to Bob through the service
//	Bob's session     keeps them in a request, and posts P2PSessionIncoming_t
//	Bob's game        accepts; his session makes a socket, feeds it the kept candidates, and sends its own
//	both sockets      connect; each session sends what it has queued
//
// A connection that fails keeps its error until the peer comes back. It ends when the game closes it, or when it has been unused
// for two minutes.
//
// The sources: p2pnetworkingsession.cpp (connections, timeouts), .signalling (what goes through the service) and .packets.

#include "clientdll/p2p/p2psocket.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/utlhashmap.h"
#include "core1/utlqueue.h"
#include "public/tavokid.h"
#include "public/types/p2p.h"

#include <optional>

class CBaseUser;
class CClientNetworkingAPI;

// Asserts for a value without a name.
const char *PchNameFromEP2PSessionError( EP2PSessionError eError );

class CP2PNetworkingSession final : private IP2PLocalCandidatesNotify
{
public:
	CP2PNetworkingSession( CClientNetworkingAPI &api, AppId_t nAppID );

	// The owner calls this before it deletes the session.
	void CloseAllP2PConnections();

	// For the game. A channel is a number of its choice; each has its own queue of received packets.

	// Until the connection is up, about 1 MiB can be queued. Queued packets are sent reliably, whatever their type. While 256 MiB
	// wait for the other user, reliable packets are refused.
	bool SendP2PPacket( CTavokID tavokIDRemote, const void *pvData, uint32 cubData, EP2PSendType eSendType, int nChannel );

	// The packet that IsP2PPacketAvailable has found is the one that is read next. What does not fit the buffer is lost.
	bool IsP2PPacketAvailable( uint32 *pcubMsgSize, int nChannel );
	bool ReadP2PPacket( void *pvDest, uint32 cubDest, uint32 *pcubMsgSize, CTavokID *pTavokIDRemote, int nChannel );

	bool AcceptP2PPacketsFromUser( CTavokID tavokIDRemote );

	// After a close with bTimeout, the other user may connect again without asking the game.
	bool CloseP2PSessionWithUser( CTavokID tavokIDRemote, bool bTimeout );

	// Closing the last open channel closes the connection.
	bool CloseP2PChannelWithUser( CTavokID tavokIDRemote, int nChannel );

	bool GetP2PConnectionState( CTavokID tavokIDRemote, P2PSessionStatus_t *pStatus ) const;
	void AllowP2PPacketRelay( bool bAllow ) { m_bAllowP2PPacketRelay = bAllow; }  // for sockets made from now on

	// For the service's messages.

	bool BHasP2PConnection( CTavokID tavokIDRemote ) const { return m_mapP2PConnections.HasElement( tavokIDRemote ); }
	void P2PConnectionInfoArrived( CTavokID tavokIDRemote, std::span< const uint8 > candidateBytes );
	void P2PConnectFailed( CTavokID tavokIDRemote, EP2PSessionError eError );

	void DumpState() const;
	void Validate( CValidator &validator, const char *pchName );

private:
	// A packet that waits to be sent or read. One that was received keeps the socket's block, with the header in front.
	struct Packet_t
	{
		std::span< const uint8 > GetPayload() const { return std::span< const uint8 >( m_vecBytes ).subspan( m_cubHeader ); }
		void Validate( CValidator &validator, const char *pchName ) { m_vecBytes.Validate( validator, pchName ); }

		CUtlVector< uint8 > m_vecBytes;
		uint32 m_cubHeader = 0;
		int m_nChannel = 0;
	};

	// What the game has not read yet.
	struct Channel_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_queuePackets.Validate( validator, pchName ); }

		CUtlQueue< Packet_t > m_queuePackets;
		uint32 m_cubUnread = 0;
	};

	// Framed bytes. The counters wrap.
	struct Traffic_t
	{
		uint32 m_cubSent = 0;
		uint32 m_cubRecv = 0;
	};

	// The state of the connection's current socket. It is reset when the connection gets a new socket.
	struct Attempt_t
	{
		CSTime m_timeConnectStarted;
		bool m_bUnwriteable = true;
		CSTime m_timeUnwriteableSince;
		bool m_bHasConnected = false;                 // at some time
		std::optional< uint32 > m_nRemoteGeneration;  // of the peer's candidates, once there are any
		CUtlVector< Candidate > m_vecLocalCandidates;
	};

	struct P2PConnection_t
	{
		bool BIsWritable() const { return m_pP2PSocket && m_pP2PSocket->BIsWritable(); }
		Traffic_t &GetCurrentTraffic() { return m_pP2PSocket->BIsRelayed() ? m_relayed : m_direct; }
		uint64 GetUnsent() const;
		int ClassifyNAT() const;
		void Dump() const;
		void Validate( CValidator &validator, const char *pchName );

		CTavokID m_tavokIDRemote;
		IP2PSocket *m_pP2PSocket = NULL;  // NULL while the attempt is queued
		Attempt_t m_attempt;
		EP2PSessionError m_eP2PSessionError = k_EP2PSessionErrorNone;
		bool m_bInfoReceivedFromRemote = false;
		CSTime m_timeLastAccess;  // of the last packet in either direction
		CSTime m_timeLastSendCall;
		CSTime m_timeLastReadCall;

		CUtlVector< Packet_t > m_vecQueuedSends;
		int32 m_cubQueuedBytes = 0;  // of payload; closing a channel does not lower it
		CUtlMap< int, Channel_t > m_mapIncomingPackets;
		uint32 m_cubUnread = 0;                // of all channels
		CUtlRBTree< int > m_treeOpenChannels;  // used in either direction

		// For the report at the end.
		Traffic_t m_direct;
		Traffic_t m_relayed;
		int32 m_msTimeToConnect = 0;
		CUtlVector< netadr_t > m_vecLocalUDPAddresses;
		CUtlVector< netadr_t > m_vecSTUNAddresses;
	};

	// A user who wants a connection to which the game has not agreed yet.
	struct P2PConnectionRequest_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecQueuedCandidates.Validate( validator, pchName ); }

		CSTime m_timeLastSessionRequest;  // when the game was last told
		CUtlVector< Candidate > m_vecQueuedCandidates;
	};

	// p2pnetworkingsession.cpp
	static bool BIsValidOrWarn( CTavokID tavokIDRemote, const char *pchOperation );
	P2PConnection_t *FindConnection( CTavokID tavokIDRemote ) const;
	P2PConnection_t *FindConnection( const IP2PSocket *pSocket ) const;
	P2PConnection_t &GetOrCreateP2PConnection( CTavokID tavokIDRemote );
	void GiveNewSocket( P2PConnection_t &connection );
	IP2PSocket *CreateP2PSocket( CTavokID tavokIDRemote );
	void EstablishP2PConnection( P2PConnection_t &connection );
	void EndConnection( P2PConnection_t &connection );
	int CountOutstandingConnectionAttempts() const;
	void ResumeQueuedConnectionAttempts();
	void OnP2PStateChanged( IP2PSocket *pSocket, EP2PConnectionState eNewState, EP2PConnectionState eOldState ) override;
	void ScheduledTimeoutCheck();

	// p2pnetworkingsession.signalling.cpp
	void NotifyLocalCandidate( IP2PSocket *pSocket, const Candidate &candidate ) override;
	void SendCandidate( CTavokID tavokIDRemote, const Candidate &candidate );
	void OnPeerIsBack( P2PConnection_t &connection );
	void AddToRequest( CTavokID tavokIDRemote, Candidate candidate );
	void SendP2PSessionStarted( const P2PConnection_t &connection );
	void SendP2PSessionEnded( const P2PConnection_t &connection );

	// p2pnetworkingsession.packets.cpp
	static bool BParseP2PPacketHeader( Packet_t &packet );
	static bool BQueuePacket( P2PConnection_t &connection, int nChannel, std::span< const uint8 > payload );
	static void FlushQueuedSends( P2PConnection_t &connection, bool bMoreToCome );
	static void SendP2PPacketOnConnection(
		P2PConnection_t &connection, int nChannel, std::span< const uint8 > payload, EP2PSendType eSendType );
	bool BReadIncomingPacket( P2PConnection_t &connection, std::optional< int > nChannelWanted );
	Channel_t *LookForPackets( int iConnection, int nChannel );

	CClientNetworkingAPI &m_api;
	CBaseUser &m_user;
	const AppId_t m_nAppID;
	bool m_bAllowP2PPacketRelay = true;

	CUtlHashMap< CTavokID, std::unique_ptr< P2PConnection_t > > m_mapP2PConnections;
	CUtlMap< CTavokID, P2PConnectionRequest_t > m_mapP2PConnectionRequests;
	CUtlRBTree< CTavokID > m_treeTimedOutConnections;
	int m_iLastAvailableConnection = -1;
	CScheduledFunction< CP2PNetworkingSession > m_TimeoutTimer{ this, &CP2PNetworkingSession::ScheduledTimeoutCheck };

	// Only a few attempts run at once. Each failure delays the rest by one second more, until some peer answers.
	CUtlVector< CTavokID > m_vecConnectionToEstablish;
	int32 m_cConnectFailures = 0;
	CScheduledFunction< CP2PNetworkingSession > m_ResumeTimer{ this, &CP2PNetworkingSession::ResumeQueuedConnectionAttempts };
};

#pragma once

// The sockets of the networking API (clientnetworkingapi.h). A socket is "direct" if its datagrams travel over plain UDP,
// and "P2P" if they travel inside a transport socket (p2psocket.h). Both kinds speak one protocol.
//
// A direct socket connects with a handshake that proves the client's address:
//
//	client                  listen socket
//	ConnectRequest   ->
//	                 <-     Challenge      (nothing is kept for the request)
//	Connect          ->                    (the accepted socket is made)
//	                 <-     Accept
//
// A P2P socket is connected when its transport is; the two ends exchange their candidates as tracker.h describes.
//
// Reliable messages are numbered from 1, and every datagram acknowledges the last one that arrived in order. The receiver
// drops whatever comes out of order, and the sender repeats what is unacknowledged after a second.

#include "clientdll/p2p/p2psocket.h"
#include "common/jobs/scheduledfunction.h"
#include "common/net/socket.h"
#include "public/core1/utlmap.h"
#include "core1/utlqueue.h"
#include "public/tavokid.h"
#include "public/types/p2p.h"

class CClientNetworkingAPI;
class CSNetSocket;
class CUtlBuffer;

// Some routers drop larger UDP packets.
inline constexpr uint32 k_cubMaxSNetData = 1200;

enum ESNetMsgType : uint8
{
	k_ESNetMsgTypeConnectRequest = 1,  // the sender's id, and 128 zeros so that the challenge is the smaller datagram
	k_ESNetMsgTypeChallenge = 2,       // u32
	k_ESNetMsgTypeConnect = 3,         // the sender's id, the challenge
	k_ESNetMsgTypeAccept = 4,          // the sender's id
	k_ESNetMsgTypeData = 5,            // u32 length, the data
	k_ESNetMsgTypeDisconnect = 6,
	k_ESNetMsgTypeAck = 7,
};

#pragma pack( push, 1 )

// It follows the 4-byte marker of the UDP layer. Numbers are little-endian.
struct SNetMsgHeader_t
{
	static constexpr uint8 k_unVersion = 1;

	// Returns false if the datagram is too short, or has an unknown version or type.
	[[nodiscard]] bool BRead( CUtlBuffer &buf );

	uint8 m_unVersion = k_unVersion;
	ESNetMsgType m_eType = k_ESNetMsgTypeAck;
	SNetSocket_t m_unDestID = 0;  // 0 while the sender does not know it, as on P2P sockets
	SNetSocket_t m_unSourceID = 0;
	uint32 m_unAck = 0;
	uint32 m_unSeq = 0;  // 0 for an unreliable message
};
static_assert( sizeof( SNetMsgHeader_t ) == 18 );

#pragma pack( pop )

// An outgoing datagram. It begins with the marker and the header.
class CSNetMsgBuffer final : public CMsgBuffer
{
public:
	explicit CSNetMsgBuffer( const SNetMsgHeader_t &header );
	void SetSequence( uint32 unSeq );
	std::span< const uint8 > GetBytes() const { return { GetData(), size_t( GetCurSize() ) }; }
};

// Who gets a socket's callbacks.
struct SNetSocketOwner_t
{
	HTavokPipe m_hPipe = k_hTavokPipeInvalid;
	AppId_t m_nAppID = 0;
	SNetListenSocket_t m_hListenSocket = 0;  // 0 for an outgoing socket
};

// The key that identifies a listening socket among the sockets of its user. Only sockets of the same app connect to it.
constexpr uint64 MakeListenKey( uint32 unVirtualPort, AppId_t nAppID )
{
	return uint64( unVirtualPort ) << 32 | nAppID;
}

// Accepts P2P sockets on a virtual port, and direct sockets too once it is bound.
class CSNetListenSocket
{
public:
	CSNetListenSocket( const SNetSocketOwner_t &owner, uint32 unVirtualPort, bool bAllowRelay )
		: m_owner( owner ), m_unVirtualPort( unVirtualPort ), m_bAllowRelay( bAllowRelay )
	{}

	// Binds on all interfaces. The IP is only reported.
	[[nodiscard]] bool BBind( CClientNetworkingAPI &api, uint32 unIP, uint16 usPort );

	// Each accepted socket gets a copy of this. Its m_hListenSocket is this socket's handle.
	const SNetSocketOwner_t &GetOwner() const { return m_owner; }
	uint32 GetVirtualPort() const { return m_unVirtualPort; }
	uint64 GetListenKey() const { return MakeListenKey( m_unVirtualPort, m_owner.m_nAppID ); }
	bool BAllowsRelay() const { return m_bAllowRelay; }
	CSocket *GetUDPSocket() const { return m_pSocket.get(); }
	const netadr_t &GetLocalAddress() const { return m_adrLocal; }

	// The challenge is a keyed digest of the client's IP, so one client's challenge tells nothing about another's.
	void SendChallenge( const netadr_t &adrTo, const SNetMsgHeader_t &request );
	uint32 GetChallenge( const netadr_t &adr ) const;

	// The direct sockets that this one has accepted from an IP and that still exist. Whoever makes or destroys one says so.
	int CountAcceptedFrom( uint32 unIP ) const { return m_mapAcceptedByIP.FindOrDefault( unIP ); }
	void ChangeAcceptedFrom( uint32 unIP, int nChange );

	void Validate( CValidator &validator, const char *pchName );

private:
	const SNetSocketOwner_t m_owner;
	const uint32 m_unVirtualPort;
	const bool m_bAllowRelay;
	netadr_t m_adrLocal;
	std::unique_ptr< CSocket > m_pSocket;
	uint8 m_rgubChallengeKey[16] = {};
	CUtlMap< uint32, int > m_mapAcceptedByIP;
};

// Opens a UDP socket whose datagrams go to CClientNetworkingAPI::OnDatagram. Returns NULL if that fails.
std::unique_ptr< CSocket > OpenSNetUDPSocket(
	const char *pszName, int nPort, CClientNetworkingAPI &api, CSNetListenSocket *pListener );

// The reliable datagrams of a socket that are not acknowledged yet, oldest first.
class CReliablePacketQueue
{
public:
	explicit CReliablePacketQueue( CSNetSocket &socket ) : m_socket( socket ) {}

	// Numbers the datagram and sends it. Returns false if the queue is full.
	bool BSend( CSNetMsgBuffer &msgBuffer );
	void OnAck( uint32 unAck );
	bool IsEmpty() const { return m_queuePackets.IsEmpty(); }

	// Drops all packets. The next one has the number 1.
	void Reset();

	void Validate( CValidator &validator, const char *pchName ) { m_queuePackets.Validate( validator, pchName ); }

private:
	struct Packet_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecBytes.Validate( validator, pchName ); }

		CUtlVector< uint8 > m_vecBytes;
		CSTime m_timeLastSent;
		uint32 m_unSeq = 0;
		int m_cAttempts = 1;
	};

	void ResendDroppedPackets();
	void GiveUp();

	CSNetSocket &m_socket;
	uint32 m_unNextSeq = 1;
	CUtlQueue< Packet_t > m_queuePackets;
	CScheduledFunction< CReliablePacketQueue > m_ResendTimer{ this, &CReliablePacketQueue::ResendDroppedPackets };
	CScheduledFunction< CReliablePacketQueue > m_GiveUpTimer{ this, &CReliablePacketQueue::GiveUp };
};

class CSNetSocket final : private IP2PLocalCandidatesNotify
{
public:
	CSNetSocket( CClientNetworkingAPI &api, SNetSocket_t hSocket, const SNetSocketOwner_t &owner )
		: m_api( api ), m_hSocket( hSocket ), m_owner( owner )
	{}

	// One of these three follows the constructor.
	void ConnectDirect( CSocket &udpSocket, const netadr_t &adrRemote );
	void AcceptDirect( CSocket &udpSocket, const netadr_t &adrRemote, CTavokID tavokIDRemote, const SNetMsgHeader_t &connect );
	void ConnectP2P(
		IP2PSocket *pTransport, CTavokID tavokIDRemote, uint64 ulLocalKey, uint64 ulRemoteKey, uint32 unVirtualPort );

	// The two steps of CClientNetworkingAPI::DestroySocket. After Close the socket does nothing more.
	void SendDisconnect( bool bReliable );
	void Close( bool bSendGoodbye );

	SNetSocket_t GetHandle() const { return m_hSocket; }
	const SNetSocketOwner_t &GetOwner() const { return m_owner; }
	ESNetSocketState GetState() const { return m_eState; }
	bool BIsConnecting() const { return m_eState >= k_ESNetSocketStateConnecting && m_eState < k_ESNetSocketStateDisconnecting; }
	CTavokID GetRemoteUser() const { return m_TavokIDRemote; }
	uint32 GetVirtualPort() const { return m_unVirtualPort; }
	bool BIsDirect() const { return m_pSocket != NULL; }
	netadr_t GetRemoteAddress() const { return m_pP2PSocket ? m_pP2PSocket->GetRemoteAddress() : m_adrRemote; }
	ESNetSocketConnectionType GetConnectionType() const;

	// BIsDataAvailable and BRetrieveData read the transport first. A disconnect found there destroys the socket.
	bool BSendData( const void *pvData, uint32 cubData, bool bReliable );
	bool BIsDataAvailable( uint32 *pcubMsgSize );
	bool BRetrieveData( void *pvDest, uint32 cubDest, uint32 *pcubMsgSize );

	// Takes a UDP datagram that names this socket. Handles are easy to guess, so only the peer's address is believed.
	void OnUDPDatagram( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body );

	// Takes the blob of a tracker payload, and the size that the payload claims for it.
	void OnRemoteCandidates( std::span< const uint8 > blob, uint32 cubClaimed );

	// For the reliable queue.
	int Transmit( std::span< const uint8 > datagram );
	void OnReliableSendFailed();

	void Validate( CValidator &validator, const char *pchName );

private:
	// snetsocket.cpp
	void SetState( ESNetSocketState eState );
	void OnSocketConnectionStateUpdated();
	CSNetMsgBuffer BuildMsg( ESNetMsgType eType );
	bool SendMsg( CSNetMsgBuffer &msgBuffer );
	bool SendUnreliable( const CSNetMsgBuffer &msgBuffer );
	void SendAck();
	void Process( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body );
	bool OnPacketArrived( const SNetMsgHeader_t &header );
	void OnChallenge( CUtlBuffer &body );
	void OnAccept( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body );
	void OnReceiveDataMsg( CUtlBuffer &body );
	void OnDisconnectMsg();

	// snetsocket.p2p.cpp
	void NotifyLocalCandidate( IP2PSocket *pSocket, const Candidate &candidate ) override;
	void OnP2PStateChanged( IP2PSocket *pSocket, EP2PConnectionState eNewState, EP2PConnectionState eOldState ) override;
	void CheckP2PTransport();
	void OnTransportDied();
	void PumpP2PSocket();

	bool BHasFailed() const { return m_eState > k_ESNetSocketStateClosed; }

	static constexpr int64 k_cMicroSecBetweenChecks = 50000;

	CClientNetworkingAPI &m_api;
	const SNetSocket_t m_hSocket;
	const SNetSocketOwner_t m_owner;
	ESNetSocketState m_eState = k_ESNetSocketStateNone;
	CTavokID m_TavokIDRemote;

	// Only for direct sockets.
	CSocket *m_pSocket = NULL;
	netadr_t m_adrRemote;
	SNetSocket_t m_unRemoteSocketID = 0;

	// Only for P2P sockets.
	IP2PSocket *m_pP2PSocket = NULL;
	uint64 m_ulLocalKey = 0;
	uint64 m_ulRemoteKey = 0;
	uint32 m_unVirtualPort = 0;
	CScheduledFunction< CSNetSocket > m_StateCheckTimer{ this, &CSNetSocket::CheckP2PTransport };

	CReliablePacketQueue m_ReliableQueue{ *this };
	uint32 m_unLastRecvSeq = 0;
	uint32 m_unLastAckSent = 0;
	CScheduledFunction< CSNetSocket > m_AckTimer{ this, &CSNetSocket::SendAck };
	CUtlQueue< CUtlVector< uint8 > > m_queueIncoming;
	uint32 m_cubUnread = 0;
	double m_flLastRetrieveTime = 0;
};

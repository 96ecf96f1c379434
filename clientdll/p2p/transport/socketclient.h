#pragma once

// One connection to one peer: datagrams, reliable messages or both over a channel (channel.h). On the wire:
//
//	P2PSOCKET_UDP     a packet is a datagram
//	P2PSOCKET_TCP     a packet is a segment of the stream, in which each message follows its length
//	P2PSOCKET_MIXED   a packet is one byte, P2PSOCKET_UDP or P2PSOCKET_TCP, and then a datagram or a segment
//	all three         the packet BE EF FA CE says goodbye
//
// Two threads meet here. The main loop sends and runs the timers. The transport's thread receives, and after each segment
// it empties the stream and refills it; if that waited for the next frame, only one window would pass every 50 ms.
//
// What a socket tells its holder is left to CZorvoSocketClient (p2pjinglewrapper.cpp).

#include "clientdll/p2p/p2psocket.h"
#include "clientdll/p2p/transport/channel.h"
#include "clientdll/p2p/transport/messagebuffer.h"
#include "clientdll/p2p/transport/pseudotcp.h"

#include <atomic>

class SocketClient : public IP2PSocket, private IP2PChannelListener, private IPseudoTcpNotify
{
public:
	static constexpr uint32 k_cMillisecDefaultTimeout = 15000;

	SocketClient( EP2PSocketType eSocketType, const char *pchLocalName, const char *pchRemoteName );
	~SocketClient() override;

	// Without a transport the socket never connects, and dies of its timeout.
	void Connect( IP2PTransport *pTransport, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay );
	void AddRemoteCandidates( std::span< const Candidate > candidates );
	virtual void Think();

	// For any thread. Only the first call counts.
	void Close( bool bSendGoodbye, EP2PDisconnectReason eReason );

	// After Close and before the destructor. When it returns, the transport's thread has left the socket for good.
	void Destroy();

	EP2PSocketType GetSocketType() const override { return m_eSocketType; }
	const char *GetLocalName() const override { return m_strLocalName; }
	void CopyLocalName( char *pchDest, uint32 cchDest ) const override;
	void CopyRemoteName( char *pchDest, uint32 cchDest ) const override;
	int SendWithHeader( std::span< const uint8 > header, std::span< const uint8 > data, EP2PSocketType eSocketSendType,
		bool bMoreToCome ) override;
	bool CanSend() const override;
	uint64 GetUnsent() const override;
	bool BIsDataAvailable() const override { return m_messages.BHasMessage(); }
	uint32 GetNextMessageSize() const override { return m_messages.GetNextMessageSize(); }
	bool GetMessage( CUtlVector< uint8 > *pvecMessage ) override { return m_messages.GetMessage( pvecMessage ); }
	bool ReadMessage( void *pvDest, uint32 cubDest ) override;
	bool BIsWritable() const override;
	bool BIsReadable() const override { return BIsWritable(); }  // a channel works both ways or not at all
	bool BIsRelayed() const override { return m_bRelayed; }
	netadr_t GetRemoteAddress() const override;
	bool IsDead() const override { return m_eDisconnectReason != k_eP2PDisconnectReasonNone; }
	EP2PDisconnectReason GetDisconnectReason() const override { return m_eDisconnectReason; }
	const char *GetDisconnectReasonString() const override;
	void SetTimeout( uint32 cMilliseconds ) override;
	uint32 GetTimeout() const override { return m_cMillisecTimeout; }
	void SetPortAllocatorFlags( uint32 unFlags ) override { m_unPortAllocatorFlags = unFlags; }
	uint32 GetPortAllocatorFlags() const override { return m_unPortAllocatorFlags; }
	uint64 GetBytesTransferred( EP2PDirection eDirection ) const override;

protected:
	// These may be called on either thread.
	virtual void SetConnectionDescription( const char *pchDescription ) = 0;
	virtual void OnWritableChanged() = 0;
	virtual void OnSocketError( int nError ) = 0;

private:
	// A message with its length in front.
	struct Outgoing_t
	{
		CUtlVector< uint8 > m_vecBytes;
		uint32 m_cubTaken = 0;
		bool m_bMoreToCome = false;
	};

	void OnChannelStateChanged( const ChannelState_t &state ) override;
	void OnReadPacket( std::span< const uint8 > packet ) override;
	void OnPseudoTcpOpen() override;
	void OnPseudoTcpClosed() override;
	EWriteResult WritePseudoTcpPacket( std::span< const uint8 > segment ) override;

	int SendPacket( EP2PSocketType ePacketType, std::span< const uint8 > header, std::span< const uint8 > data );
	void SendOnStream( std::span< const uint8 > header, std::span< const uint8 > data, bool bMoreToCome );
	void OnSegment( std::span< const uint8 > segment );
	bool BEnsureStream();
	void OpenStream();
	void DrainStream();
	void FillStream();

	const EP2PSocketType m_eSocketType;
	const CUtlString m_strLocalName;
	const CUtlString m_strRemoteName;
	IP2PChannel *m_pSocket = NULL;
	uint32 m_cMillisecTimeout = k_cMillisecDefaultTimeout;
	uint32 m_unPortAllocatorFlags = 0;
	CLengthPrefixedMessageBuffer m_messages;

	std::atomic< EP2PDisconnectReason > m_eDisconnectReason = k_eP2PDisconnectReasonNone;
	std::atomic< bool > m_bChannelConnected = false;
	std::atomic< bool > m_bStreamOpen = false;
	std::atomic< bool > m_bRelayed = false;
	std::atomic< uint64 > m_cubSent = 0;
	std::atomic< uint64 > m_cubReceived = 0;

	mutable CThreadMutex m_mutex;  // guards all below
	uint32 m_msUnconnectedSince = 0;
	netadr_t m_adrRemote;
	std::unique_ptr< CPseudoTcp > m_pTCP;
	uint32 m_msLastDrained = 0;
	CUtlQueue< Outgoing_t > m_queueSendStream;             // what the stream has not taken yet
	uint64 m_cubUnsent = 0;                                // in that queue
	CUtlVector< CUtlVector< uint8 > > m_vecEarlySegments;  // written before the channel was connected
};

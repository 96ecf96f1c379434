#pragma once

// The two ends of the message layer without a network: packets that arrive, and what is sent.

#include "common/messages/connectioncallback.h"
#include "common/messages/netpacket.h"
#include "common/messages/packetsender.h"

#include <memory>
#include <string>
#include <vector>

struct ReleaseReference_t
{
	void operator()( IMsgNetPacket *pPacket ) const { pPacket->Release(); }
};
using MsgPacketPtr_t = std::unique_ptr< IMsgNetPacket, ReleaseReference_t >;

inline constexpr HConnection k_hConnectionOfTests = 7;

// What an expression over the functions of packets.py yields: "proto( 757, field( 1, 6 ) )", or a list of such.
std::string PacketFromPython( const std::string &strExpression );
std::vector< std::string > PacketsFromPython( const std::string &strExpression );

// The bytes as their receiver sees them; NULL when they are too short for their header.
MsgPacketPtr_t ReceivePacket( std::string_view bytes, bool bClientPacket = true, HConnection hConnection = k_hConnectionOfTests );

// Moves server time past the delay of released packets, and frees them.
void FreeReleasedPackets();

inline std::string BytesOf( const void *pvData, size_t cubData )
{
	return std::string( static_cast< const char * >( pvData ), cubData );
}

inline std::string BytesOf( const IMsgNetPacket &packet )
{
	return BytesOf( packet.PubData(), packet.CubData() );
}

struct SentPacket_t
{
	EMsg m_eMsg;  // k_EMsgInvalid for a datagram
	HConnection m_hConnection;
	std::string m_strBytes;
	bool m_bDatagram;
};

// Stands in for the network layer while it lives, and keeps what is sent on any connection but 0.
class CRecordingSender final : public IPacketSender
{
public:
	CRecordingSender() : m_pSenderBefore( SetPacketSender( this ) ) {}
	~CRecordingSender() { SetPacketSender( m_pSenderBefore ); }
	CRecordingSender( const CRecordingSender & ) = delete;
	CRecordingSender &operator=( const CRecordingSender & ) = delete;

	// What was sent since the last call.
	std::vector< SentPacket_t > Take() { return std::exchange( m_vecSent, {} ); }

	bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData ) override;
	bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData ) override;

private:
	bool BRecord( SentPacket_t packet );

	IPacketSender *m_pSenderBefore;
	std::vector< SentPacket_t > m_vecSent;
};

// Receives as a session does: drops what is too short for its header, unpacks multi-messages, keeps the rest.
class CRecordingReceiver : public IConnectionCallback
{
public:
	explicit CRecordingReceiver( bool bClientPackets = true ) : m_bClientPackets( bClientPackets ) {}
	virtual ~CRecordingReceiver() = default;

	// As a connection does it: the packet borrows the bytes.
	void Deliver( std::string_view bytes, HConnection hConnection = k_hConnectionOfTests );

	// What was kept since the last call.
	std::vector< MsgPacketPtr_t > Take() { return std::exchange( m_vecKept, {} ); }

	void ConnectSucceeded( HConnection ) override {}
	void ConnectFailed( HConnection, EResult ) override {}
	void ConnectionDisconnected( HConnection, EResult ) override {}
	void RecvPkt( CNetPacket *pPacket ) override;

private:
	bool m_bClientPackets;
	std::vector< MsgPacketPtr_t > m_vecKept;
};

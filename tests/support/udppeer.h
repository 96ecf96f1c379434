#pragma once

#include "common/net/udppacket.h"
#include "core1/filedescriptor.h"
#include "tests/support/network.h"

std::string PacketBytes( const UDPPktHdr_t &hdr, std::string_view payload = {} );

// A reliable-UDP server without a will of its own. What it is told to send goes straight into the client's
// router and has had its effect when the call returns; what the client sends waits in a real socket.
class CScriptedUDPServer
{
public:
	static constexpr uint32 k_nConnectionID = 0x70000100;

	CScriptedUDPServer() : CScriptedUDPServer( 0x7F000001 ) {}
	explicit CScriptedUDPServer( uint32 unIP );

	const netadr_t &GetAddress() const { return m_adr; }
	int GetSocket() const { return m_socket.Get(); }

	// The connection that packets are for from now on.
	void Serve( HConnection hConnection ) { m_hConnection = hConnection; }

	// Connects the owner to this server, and plays the Challenge and the Accept.
	void Establish( CRecordingOwner &owner );

	// A message of one packet.
	void SendWhole( EUDPPktType eType, uint32 nSeq, uint32 nSeqAcked, std::string_view payload = {} );

	// Fills in the payload's size and the ids, where they are 0.
	void Send( UDPPktHdr_t hdr, std::string_view payload = {} );
	void SendBytes( std::string_view datagram );

	// What has arrived since the last call. The summary reads "Data 3/2, ack 4, nack 4": a packet's type, its
	// number and what it acknowledges.
	std::vector< UDPPktHdr_t > TakeHeaders();
	std::string TakeSummary();

private:
	CFileDescriptor m_socket;
	netadr_t m_adr;
	HConnection m_hConnection = k_hConnectionInvalid;
};

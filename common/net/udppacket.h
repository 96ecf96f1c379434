#pragma once

// The packets of reliable UDP. Each is a UDPPktHdr_t and its payload. Numbers are little-endian.
//
//	client                                      server
//	ChallengeReq (seq 1)                  ->
//	                                      <-    Challenge (seq 1): a number, and how busy the server is
//	Connect (seq 2): the number, masked   ->
//	                                      <-    Accept (seq 2): m_nSrcConnectionID is the server's id from now on
//	Data, Datagram, Disconnect           <->
//
// A client that can choose among several servers first sends a ChallengeReq to each of them. These do not count in the
// sequence, so its Connect has seq 1.

#include "common/net/nettypes.h"

enum EUDPPktType : uint8
{
	k_EUDPPktTypeInvalid = 0,
	k_EUDPPktTypeChallengeReq = 1,
	k_EUDPPktTypeChallenge = 2,
	k_EUDPPktTypeConnect = 3,
	k_EUDPPktTypeAccept = 4,
	k_EUDPPktTypeDisconnect = 5,
	k_EUDPPktTypeData = 6,      // a message, or a part of a long one
	k_EUDPPktTypeDatagram = 7,  // has no sequence number; an empty one only acknowledges
};

constexpr uint8 k_nUDPPktFlagNack = 0x1;  // the packet after m_nSeqAcked is missing and must be sent again
constexpr uint8 k_nUDPPktFlagQOSHigh = 0x2;
constexpr uint8 k_nUDPPktFlagQOSLow = 0x4;
constexpr uint8 k_nUDPPktFlagsKnown = k_nUDPPktFlagNack | k_nUDPPktFlagQOSHigh | k_nUDPPktFlagQOSLow;

constexpr uint32 k_nUDPPktMagic = 0x3130555A;  // "ZU01"
constexpr uint32 k_nConnectChallengeMask = 0x5A17C0DE;

// A connection's id is its handle, shifted left by this number of bits.
constexpr int k_cConnectionIDShift = 8;

// The maximum payload of a packet.
constexpr uint32 k_nMaxDatagramSize = k_cubMaxDatagramSize;
constexpr uint32 k_nMaxPktsPerMsg = ( k_cubMaxMsgNetworkSize + k_nMaxDatagramSize - 1 ) / k_nMaxDatagramSize;

// The maximum number of packets that are sent but not yet acknowledged.
constexpr uint32 k_nMaxUnackedPkts = 8;

#pragma pack( push, 1 )

struct UDPPktHdr_t
{
	const uint8 *PubPayload() const { return reinterpret_cast< const uint8 * >( this + 1 ); }

	uint32 m_nMagic = k_nUDPPktMagic;
	uint16 m_cbPkt = 0;  // size of the payload
	EUDPPktType m_nPktType = k_EUDPPktTypeInvalid;
	uint8 m_nFlags = 0;
	uint32 m_nSrcConnectionID = 0;
	uint32 m_nDstConnectionID = 0;  // 0 until the receiver has sent its id
	uint32 m_nSeqThis = 0;          // counts from 1 in each direction; 0 in datagrams
	uint32 m_nSeqAcked = 0;         // the sender has received all packets up to this number
	uint32 m_nPktsInMsg = 0;
	uint32 m_nMsgStartSeq = 0;
	uint32 m_cbMsgData = 0;  // size of the whole message
};
static_assert( sizeof( UDPPktHdr_t ) == 36 );

// The payload of a Challenge.
struct ConnectChallenge
{
	uint32 m_nChallenge;
	uint32 m_cMilliSecLoadPenalty;  // a busy server asks the client to add this to its response time
};
static_assert( sizeof( ConnectChallenge ) == 8 );

#pragma pack( pop )

#pragma once

// Reliable UDP on the wire. Every packet is a UDPPktHdr_t and its payload; numbers are little-endian.
//
//	client                                      server
//	ChallengeReq (seq 1)                  ->
//	                                      <-    Challenge (seq 1): a value, and how busy the server is
//	Connect (seq 2): the value, masked    ->
//	                                      <-    Accept (seq 2): its source is the server's id from now on
//	Data, Datagram, Disconnect           <->
//
// A client that chooses among servers sends each a ChallengeReq outside the sequence; its Connect is then number 1.

#include "common/net/nettypes.h"

enum EUDPPktType : uint8
{
	k_EUDPPktTypeInvalid = 0,
	k_EUDPPktTypeChallengeReq = 1,
	k_EUDPPktTypeChallenge = 2,
	k_EUDPPktTypeConnect = 3,
	k_EUDPPktTypeAccept = 4,
	k_EUDPPktTypeDisconnect = 5,
	k_EUDPPktTypeData = 6,      // one packet's share of a message
	k_EUDPPktTypeDatagram = 7,  // the only type outside the sequence; an empty one just acknowledges
};

constexpr uint8 k_nUDPPktFlagNack = 0x1;  // the packet after m_nSeqAcked is missing
constexpr uint8 k_nUDPPktFlagQOSHigh = 0x2;
constexpr uint8 k_nUDPPktFlagQOSLow = 0x4;
constexpr uint8 k_nUDPPktFlagsKnown = k_nUDPPktFlagNack | k_nUDPPktFlagQOSHigh | k_nUDPPktFlagQOSLow;

constexpr uint32 k_nUDPPktMagic = 0x3130555A;  // "ZU01"
constexpr uint32 k_nConnectChallengeMask = 0x5A17C0DE;

// A connection's id is its handle, moved up by this many bits.
constexpr int k_cConnectionIDShift = 8;

// The payload of one packet, of any type.
constexpr uint32 k_nMaxDatagramSize = k_cubMaxDatagramSize;
constexpr uint32 k_nMaxPktsPerMsg = ( k_cubMaxMsgNetworkSize + k_nMaxDatagramSize - 1 ) / k_nMaxDatagramSize;

// The window: how many packets are in flight at most.
constexpr uint32 k_nMaxUnackedPkts = 8;

#pragma pack( push, 1 )

struct UDPPktHdr_t
{
	const uint8 *PubPayload() const { return reinterpret_cast< const uint8 * >( this + 1 ); }

	uint32 m_nMagic = k_nUDPPktMagic;
	uint16 m_cbPkt = 0;  // of the payload
	EUDPPktType m_nPktType = k_EUDPPktTypeInvalid;
	uint8 m_nFlags = 0;
	uint32 m_nSrcConnectionID = 0;
	uint32 m_nDstConnectionID = 0;  // 0 until the receiver has told it
	uint32 m_nSeqThis = 0;          // from 1 in each direction; 0 in datagrams
	uint32 m_nSeqAcked = 0;         // all of the receiver's packets up to this one have arrived
	uint32 m_nPktsInMsg = 0;
	uint32 m_nMsgStartSeq = 0;
	uint32 m_cbMsgData = 0;  // of the whole message
};
static_assert( sizeof( UDPPktHdr_t ) == 36 );

// The payload of a Challenge.
struct ConnectChallenge
{
	uint32 m_nChallenge;
	uint32 m_cMilliSecLoadPenalty;  // a busy server asks to be taken for that much farther away
};
static_assert( sizeof( ConnectChallenge ) == 8 );

#pragma pack( pop )

#pragma once

// Multi-messages: several whole packets in one, each behind its 32-bit length, and often compressed together.
// They come as CMsg< MsgMulti_t > or as CProtoBufMsg< CMsgMulti >.

#include "common/connectioncallback.h"
#include "common/netpacket.h"

#pragma pack( push, 1 )

// The variable data is the block of parts. The header is MsgHdr_t on every kind of connection.
struct MsgMulti_t
{
	static constexpr EMsg k_eMsg = k_EMsgMulti;

	uint32 m_cubUnzipped;  // 0 when the block is not compressed
};
static_assert( sizeof( MsgMulti_t ) == 4 );

#pragma pack( pop )

class CNetConnectionBuffer
{
public:
	// How many multi-messages may lie one inside the other.
	static constexpr int k_cMaxMultiMsgDepth = 8;

	static bool BIsMultiMsg( IMsgNetPacket *pPacket ) { return pPacket->GetEMsg() == k_EMsgMulti; }

	// Hands each part to RecvPkt as if it had arrived alone, in order and before returning; the callback must
	// outlive the call even if it closes its connection meanwhile. Damage is reported, and costs the parts from
	// there on.
	static void MultiplexMultiMsg( IMsgNetPacket *pPacket, IConnectionCallback *pCallback );
};

#pragma once

// Multi-messages: several whole packets in one, each behind its 32-bit length, and often compressed together.
// They come as CMsg< MsgMulti_t > or as CProtoBufMsg< CMsgMulti >.

#include "common/messages/connectioncallback.h"
#include "common/messages/netpacket.h"
#include "core1/utlbuffer.h"
#include "public/stat.h"

class CBufferBase;

#pragma pack( push, 1 )

// The variable data is the block of parts. The header is MsgHdr_t on every kind of connection.
struct MsgMulti_t
{
	static constexpr EMsg k_eMsg = k_EMsgMulti;

	uint32 m_cubUnzipped;  // 0 when the block is not compressed
};
static_assert( sizeof( MsgMulti_t ) == 4 );

#pragma pack( pop )

// Unpacks the multi-messages that arrive. An object of it collects outgoing packets, a batch for each connection,
// until the batch is full or its owner flushes; it belongs to one thread.
class CNetConnectionBuffer
{
public:
	// How many multi-messages may lie one inside the other.
	static constexpr int k_cMaxMultiMsgDepth = 8;

	static bool BIsMultiMsg( IMsgNetPacket *pPacket ) { return pPacket->GetEMsg() == k_EMsgMulti; }

	// Passes each part to RecvPkt as if it had arrived alone, in order and before returning. The callback must outlive
	// the call, even if it closes its connection meanwhile. At a damaged part, or when a million packets are in memory,
	// this asserts and drops the remaining parts.
	static void MultiplexMultiMsg( IMsgNetPacket *pPacket, IConnectionCallback *pCallback );

	CNetConnectionBuffer();
	~CNetConnectionBuffer();  // what was not flushed is lost

	// Takes a whole packet; false for one above k_cubMaxExpectedMsgDataSize. The packet that begins a batch decides
	// its form, the last whether a CWorkItemBufferedPacket may compress it. While "@NetConnectionBufferMsgLimit" is
	// below 2 the packet is sent at once, and the answer is the network layer's.
	bool SendBufferedClientPacket(
		EMsg eMsg, HConnection hConnection, const uint8 *pubData, uint32 cubData, bool bCompress, bool bProtoBuf );

	// They send without compressing. A batch that the network layer refuses is lost.
	void Flush();
	void FlushConnection( HConnection hConnection );

	// Over the last 200 batches, and 1 before the first: bytes sent for each byte buffered, and, of those that
	// went through a work item, batches for each packet.
	float GetCompressionRatio() const;
	float GetBatchingRatio() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CWorkItemBufferedPacket;

	using BufferPtr_t = std::unique_ptr< CBufferBase >;

	static constexpr int k_cStatSamples = 200;

	void SendAndDeleteBuffer( BufferPtr_t pBuffer, HConnection hConnection );
	void SendBuffer( CBufferBase &buffer, HConnection hConnection );
	void SendAndRemoveAt( int iBuffer );

	CUtlHashMap< HConnection, BufferPtr_t > m_mapBuffers;
	CStatT< CThreadMutex > m_statBytesSent{ k_cStatSamples };
	CStatT< CThreadMutex > m_statBytesUncompressedSent{ k_cStatSamples };
	CStatT< CThreadMutex > m_statPacketsSent{ k_cStatSamples };
	CStatT< CThreadMutex > m_statPacketsPosted{ k_cStatSamples };
	CUtlBuffer m_bufCompressionData;  // stays empty: each work item compresses into a buffer of its own
	bool m_bInFlush = false;
};

#pragma once

// Multi-messages: several complete packets in one message. The parts block holds, for each packet, its length in 32 bits and
// its bytes. The block is often compressed. The message is a CMsg< MsgMulti_t > or a CProtoBufMsg< CMsgMulti >.

#include "common/messages/connectioncallback.h"
#include "common/messages/netpacket.h"
#include "core1/utlbuffer.h"
#include "public/stat.h"

class CBufferBase;

#pragma pack( push, 1 )

// The variable data is the parts block. The header is always MsgHdr_t, also on client connections.
struct MsgMulti_t
{
	static constexpr EMsg k_eMsg = k_EMsgMulti;

	uint32 m_cubUnzipped;  // 0 when the block is not compressed
};
static_assert( sizeof( MsgMulti_t ) == 4 );

#pragma pack( pop )

// The static methods unpack received multi-messages. An object batches outgoing packets: it collects them for each
// connection, and sends them as a multi-message when the batch is full or on Flush. Nothing in the client library creates
// such an object; every message is sent alone. An object is for one thread.
class CNetConnectionBuffer
{
public:
	// A multi-message that is nested deeper is dropped.
	static constexpr int k_cMaxMultiMsgDepth = 8;

	static bool BIsMultiMsg( IMsgNetPacket *pPacket ) { return pPacket->GetEMsg() == k_EMsgMulti; }

	// Passes each part to RecvPkt as if it had arrived alone, in order and before returning. The callback must outlive
	// the call, even if it closes its connection meanwhile. At a damaged part, or when a million packets are in memory,
	// this asserts and drops the remaining parts.
	static void MultiplexMultiMsg( IMsgNetPacket *pPacket, IConnectionCallback *pCallback );

	CNetConnectionBuffer();
	~CNetConnectionBuffer();  // drops packets that were not flushed

	// Adds a complete packet to the connection's batch. Returns false if it is larger than k_cubMaxExpectedMsgDataSize. The
	// first packet of a batch decides its form (bProtoBuf), and the last one whether a CWorkItemBufferedPacket may compress
	// it (bCompress). If "@NetConnectionBufferMsgLimit" is below 2, sends the packet at once and returns the result.
	bool SendBufferedClientPacket(
		EMsg eMsg, HConnection hConnection, const uint8 *pubData, uint32 cubData, bool bCompress, bool bProtoBuf );

	// Send the batches uncompressed. If a send fails, the batch is lost.
	void Flush();
	void FlushConnection( HConnection hConnection );

	// For the last 200 batches: sent bytes divided by uncompressed bytes and, for batches that a CWorkItemBufferedPacket
	// sent, batches divided by packets. Both return 1 before the first batch.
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
	CUtlBuffer m_bufCompressionData;  // always empty: each work item has a buffer of its own
	bool m_bInFlush = false;
};

#pragma once

// Received messages. A CNetPacket holds the bytes; an IMsgNetPacket also reads and writes the header.
//
//	void CSession::RecvPkt( CNetPacket *pPacket )
//	{
//		IMsgNetPacket *pMsg = IMsgNetPacketFromCNetPacket( pPacket, true );
//		if ( !pMsg )
//			return;
//		Route( pMsg );
//		pMsg->Release();
//	}

#include "common/messages/msg.h"
#include "core1/refcount.h"

class CMsgProtoBufHeader;

// The bytes of one received message. A new packet may point into the connection's receive buffer. The second reference
// copies the bytes, so call PubData again after AddRef. Packets are for the main loop only.
class CNetPacket
{
public:
	// A packet is freed this long after its last release, in server time.
	static constexpr int64 k_cMicroSecDeleteDelay = 150000;

	// Takes a packet from the pool. Never returns NULL. Call Init next.
	static CNetPacket *Alloc();

	// The caller gets the first reference. Without pubNetworkBuffer, the bytes stay the caller's. To hand them over, pass
	// the same block of g_pMemAllocTavok as pubData and as pubNetworkBuffer; the packet then frees it.
	void Init( HConnection hConnection, const void *pubData, uint32 cubData, void *pubNetworkBuffer = NULL );

	void AddRef();
	void Release();

	HConnection GetHConnection() const { return m_hConnection; }
	void SetHConnection( HConnection hConnection ) { m_hConnection = hConnection; }
	uint8 *PubData() const { return m_pubData; }
	uint32 CubData() const { return m_cubData; }

	// Shortens the packet, for example after decryption in place.
	void Truncate( uint32 cubData );

	// Replaces the bytes. The packet takes ownership of pubNew, a block of g_pMemAllocTavok.
	void ReplaceData( uint8 *pubNew, uint32 cubNew );

	// Frees the released packets whose delay has passed. The network layer calls this once per frame.
	static void ProcessDeferredDeletes();

	// Returns the number of packets that are not yet back in the pool.
	static int GetLivePacketCount();

	static void ValidateStatics( CValidator &validator );

private:
	CNetPacket() = default;
	CNetPacket( const CNetPacket & ) = delete;
	CNetPacket &operator=( const CNetPacket & ) = delete;
	~CNetPacket();

	void ReallyRelease();
	void ReportUnexpectedState() const;

	HConnection m_hConnection = k_hConnectionInvalid;
	uint8 *m_pubData = NULL;
	uint32 m_cubData = 0;
	int32 m_cRef = 0;
	uint8 *m_pubNetworkBuffer = NULL;  // m_pubData when the packet owns it
	bool m_bQueuedForDelete = false;
};

// A received message with a complete header of one of the three types. The setters change the packet itself. Those of a
// protobuf packet may move its bytes.
class IMsgNetPacket : public CRefCount
{
public:
	virtual EMsgFormatType GetEMsgFormatType() const = 0;

	CNetPacket *GetCNetPacket() const { return m_pNetPacket; }
	HConnection GetHConnection() const { return m_pNetPacket->GetHConnection(); }
	void SetHConnection( HConnection hConnection ) { m_pNetPacket->SetHConnection( hConnection ); }
	const uint8 *PubData() const { return m_pNetPacket->PubData(); }
	uint32 CubData() const { return m_pNetPacket->CubData(); }

	virtual EMsg GetEMsg() const = 0;
	virtual JobID_t GetSourceJobID() const = 0;
	virtual JobID_t GetTargetJobID() const = 0;
	virtual void SetTargetJobID( JobID_t jobId ) = 0;
	virtual void SetSourceJobID( JobID_t jobId ) = 0;

	// For a MsgHdr_t, which has neither field, these assert, and the getters return 0.
	virtual CTavokID GetTavokID() const = 0;
	virtual void SetTavokID( CTavokID tavokId ) = 0;
	virtual int32 GetSessionID() const = 0;
	virtual void SetSessionID( int32 nSessionId ) = 0;

	// Only protobuf headers have these fields.
	virtual AppId_t GetRoutingAppID() const { return k_uAppIdInvalid; }
	virtual bool BHasTargetJobName() const { return false; }
	virtual const char *GetTargetJobName() const { return NULL; }
	virtual CMsgProtoBufHeader *GetProtoBufHeader() const { return NULL; }

protected:
	explicit IMsgNetPacket( CNetPacket *pNetPacket ) : m_pNetPacket( pNetPacket ) { m_pNetPacket->AddRef(); }
	~IMsgNetPacket() override { m_pNetPacket->Release(); }

private:
	CNetPacket *const m_pNetPacket;
};

// Wraps a received packet. bClientPacket tells which struct header the connection uses: ExtendedClientMsgHdr_t or
// MsgHdr_t. The caller releases the result, and still owns its own reference to pPacket. Returns NULL, and logs a line, if
// the packet is too short for its header.
IMsgNetPacket *IMsgNetPacketFromCNetPacket( CNetPacket *pPacket, bool bClientPacket );

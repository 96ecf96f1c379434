#pragma once

// A message as it was received: CNetPacket is its bytes, IMsgNetPacket knows which header they begin with.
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

// The bytes of one received message. They may be borrowed from the connection's receive buffer while the
// packet has one holder; the second reference copies them, so ask for PubData anew after an AddRef. Packets
// belong to the main loop.
class CNetPacket
{
public:
	// How long a packet stays after its last release, in server time.
	static constexpr int64 k_cMicroSecDeleteDelay = 150000;

	// From the pool, and never NULL. The caller goes on with Init.
	static CNetPacket *Alloc();

	// Gives the caller the first reference. pubNetworkBuffer is NULL for bytes that are borrowed; otherwise it
	// is pubData, a block of g_pMemAllocTavok, and the packet frees it.
	void Init( HConnection hConnection, const void *pubData, uint32 cubData, void *pubNetworkBuffer = NULL );

	void AddRef();
	void Release();

	HConnection GetHConnection() const { return m_hConnection; }
	void SetHConnection( HConnection hConnection ) { m_hConnection = hConnection; }
	uint8 *PubData() const { return m_pubData; }
	uint32 CubData() const { return m_cubData; }

	// Drops bytes from the end, as after decrypting in place.
	void Truncate( uint32 cubData );

	// Takes over a block of g_pMemAllocTavok in place of the old bytes.
	void ReplaceData( uint8 *pubNew, uint32 cubNew );

	// Once a frame: frees the released packets whose delay has passed, oldest first.
	static void ProcessDeferredDeletes();

	// Those that are out of the pool, released or not.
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

// A received message whose header is known to be there, whichever of the three it is. The setters write into
// the packet, and those of a protobuf packet may move its bytes.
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

	// MsgHdr_t has neither: there all four are reported, and the getters answer 0.
	virtual CTavokID GetTavokID() const = 0;
	virtual void SetTavokID( CTavokID tavokId ) = 0;
	virtual int32 GetSessionID() const = 0;
	virtual void SetSessionID( int32 nSessionId ) = 0;

	// Only a protobuf header has these.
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

// Tells the header by the first word; bClientPacket says which of the two struct headers the connection uses.
// The caller releases the result, and its own reference to the packet as usual. NULL, and a line in the log,
// for a packet that is too short for its header.
IMsgNetPacket *IMsgNetPacketFromCNetPacket( CNetPacket *pPacket, bool bClientPacket );

#pragma once

#include "common/jobs/workitem.h"
#include "common/messages/netconnectionbuffer.h"

// The multi-message that is being put together for one connection.
class CBufferBase
{
public:
	// An empty one, in protobuf or in struct form.
	static std::unique_ptr< CBufferBase > Create( bool bProtoBuf );

	virtual ~CBufferBase() = default;

	// The block of parts, as it would be sent.
	virtual const uint8 *PubData() const = 0;
	virtual uint32 CubData() const = 0;
	virtual uint32 CubUnzipped() const = 0;  // 0 while it is not compressed

	virtual void AddPacket( const uint8 *pubData, uint32 cubData ) = 0;

	// Takes the place of the block; nothing may be added afterwards. The caller's buffer is left with any contents.
	virtual void SetCompressedData( CUtlBuffer &bufCompressed ) = 0;

	virtual bool BSend( HConnection hConnection ) = 0;

	bool m_bCompress = false;
	int32 m_cMsgs = 0;
};

// Compresses a batch on a worker, where that is wanted and pays, and sends it on dispatch. Hand it to a pool with
// BHandOverWorkItem. The connection buffer counts the batch as its own, and must outlive the dispatch.
class CWorkItemBufferedPacket : public CNamedWorkItem< "CWorkItemBufferedPacket" >
{
public:
	CWorkItemBufferedPacket(
		std::unique_ptr< CBufferBase > pBuffer, HConnection hConnection, CNetConnectionBuffer *pConnectionBuffer )
		: m_pBuffer( std::move( pBuffer ) ), m_hConnection( hConnection ), m_pConnectionBuffer( pConnectionBuffer )
	{}

	bool ThreadProcess( CWorkThread *pThread ) override;
	bool DispatchCompletedWorkItem( CJobMgr *pJobMgr ) override;

private:
	std::unique_ptr< CBufferBase > m_pBuffer;
	HConnection m_hConnection;
	CNetConnectionBuffer *m_pConnectionBuffer;
};

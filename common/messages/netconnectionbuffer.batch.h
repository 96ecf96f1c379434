#pragma once

#include "common/jobs/workitem.h"
#include "common/messages/netconnectionbuffer.h"

// The current batch of one connection: a multi-message that is not yet sent.
class CBufferBase
{
public:
	// Creates an empty batch, in protobuf or struct form.
	static std::unique_ptr< CBufferBase > Create( bool bProtoBuf );

	virtual ~CBufferBase() = default;

	// The parts block as it will be sent: compressed after SetCompressedData.
	virtual const uint8 *PubData() const = 0;
	virtual uint32 CubData() const = 0;
	virtual uint32 CubUnzipped() const = 0;  // its size before compression; 0 if it is not compressed

	virtual void AddPacket( const uint8 *pubData, uint32 cubData ) = 0;

	// Replaces the parts block with its compressed form. Do not call AddPacket afterwards. May change bufCompressed.
	virtual void SetCompressedData( CUtlBuffer &bufCompressed ) = 0;

	virtual bool BSend( HConnection hConnection ) = 0;

	bool m_bCompress = false;
	int32 m_cMsgs = 0;
};

// Compresses a batch on a worker thread, if m_bCompress is set and it becomes smaller, and sends it when the item is
// dispatched. Pass the item to BHandOverWorkItem. The connection buffer keeps the statistics, and must outlive the dispatch.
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

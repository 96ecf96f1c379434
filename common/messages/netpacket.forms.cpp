// The classes for the three headers, and the function that chooses one for a received packet.

#include "common/messages/netpacket.h"

#include "common/log/logger.h"
#include "core0/memalloc.h"

#include "tavokmessages_base.pb.h"

namespace
{
// The common part of the classes for the two struct headers.
template < class THeader, EMsgFormatType eFormatType >
class CStructNetPacketBase : public IMsgNetPacket
{
public:
	explicit CStructNetPacketBase( CNetPacket *pPacket ) : IMsgNetPacket( pPacket ) {}

	EMsgFormatType GetEMsgFormatType() const override { return eFormatType; }
	EMsg GetEMsg() const override { return Hdr().m_EMsg; }
	JobID_t GetSourceJobID() const override { return Hdr().m_jobIdSource; }
	JobID_t GetTargetJobID() const override { return Hdr().m_jobIdTarget; }
	void SetTargetJobID( JobID_t jobId ) override { Hdr().m_jobIdTarget = jobId; }
	void SetSourceJobID( JobID_t jobId ) override { Hdr().m_jobIdSource = jobId; }

protected:
	THeader &Hdr() const { return *reinterpret_cast< THeader * >( GetCNetPacket()->PubData() ); }
};

class CStructNetPacket final : public CStructNetPacketBase< MsgHdr_t, k_EMsgFormatTypeStruct >
{
public:
	using CStructNetPacketBase::CStructNetPacketBase;

	CTavokID GetTavokID() const override
	{
		AssertMsg( false, "CStructNetPacket->GetTavokID() not valid." );
		return CTavokID();
	}
	int32 GetSessionID() const override
	{
		AssertMsg( false, "CStructNetPacket->GetSessionID() not valid." );
		return 0;
	}
	void SetTavokID( CTavokID ) override { AssertMsg( false, "CStructNetPacket->SetTavokID() not valid." ); }
	void SetSessionID( int32 ) override { AssertMsg( false, "CStructNetPacket->SetSessionID() not valid." ); }
};

class CClientStructNetPacket final : public CStructNetPacketBase< ExtendedClientMsgHdr_t, k_EMsgFormatTypeClientStruct >
{
public:
	using CStructNetPacketBase::CStructNetPacketBase;

	CTavokID GetTavokID() const override { return Hdr().m_tavokId; }
	int32 GetSessionID() const override { return Hdr().m_nSessionId; }
	void SetTavokID( CTavokID tavokId ) override { Hdr().m_tavokId = tavokId; }
	void SetSessionID( int32 nSessionId ) override { Hdr().m_nSessionId = nSessionId; }
};

class CProtoBufNetPacket final : public IMsgNetPacket
{
public:
	// If the header is damaged, the fields before the damage are kept.
	explicit CProtoBufNetPacket( CNetPacket *pPacket ) : IMsgNetPacket( pPacket )
	{
		m_header.ParseFromArray( PubData() + sizeof( ProtoBufMsgHeader_t ), Prefix().m_cubProtoBufHeader );
	}

	EMsgFormatType GetEMsgFormatType() const override { return k_EMsgFormatTypeProtocolBuffer; }
	EMsg GetEMsg() const override { return Prefix().GetEMsg(); }
	JobID_t GetSourceJobID() const override { return m_header.jobid_source(); }
	JobID_t GetTargetJobID() const override { return m_header.jobid_target(); }
	CTavokID GetTavokID() const override { return CTavokID( m_header.tavokid() ); }
	int32 GetSessionID() const override { return m_header.client_sessionid(); }
	AppId_t GetRoutingAppID() const override { return m_header.routing_appid(); }
	bool BHasTargetJobName() const override { return m_header.has_target_job_name(); }
	const char *GetTargetJobName() const override { return m_header.target_job_name().c_str(); }
	CMsgProtoBufHeader *GetProtoBufHeader() const override { return &m_header; }

	void SetTargetJobID( JobID_t jobId ) override
	{
		m_header.set_jobid_target( jobId );
		RewriteHeader();
	}
	void SetSourceJobID( JobID_t jobId ) override
	{
		m_header.set_jobid_source( jobId );
		RewriteHeader();
	}
	void SetTavokID( CTavokID tavokId ) override
	{
		m_header.set_tavokid( tavokId.ToUint64() );
		RewriteHeader();
	}
	void SetSessionID( int32 nSessionId ) override
	{
		m_header.set_client_sessionid( nSessionId );
		RewriteHeader();
	}

private:
	const ProtoBufMsgHeader_t &Prefix() const { return *reinterpret_cast< const ProtoBufMsgHeader_t * >( PubData() ); }

	void RewriteHeader();
	void MoveBodyBehindHeaderOf( uint32 cubHeader, uint32 cubBody );

	mutable CMsgProtoBufHeader m_header;  // shared with the messages that read this packet
};

void CProtoBufNetPacket::RewriteHeader()
{
	int64 unOldBodySize = int64( CubData() ) - int64( Prefix().CubBeforeBody() );
	Assert( unOldBodySize >= 0 );
	if ( unOldBodySize < 0 )
		return;

	uint32 cubHeader = m_header.ByteSizeLong();
	if ( cubHeader != Prefix().m_cubProtoBufHeader )
		MoveBodyBehindHeaderOf( cubHeader, unOldBodySize );
	m_header.SerializeWithCachedSizesToArray( GetCNetPacket()->PubData() + sizeof( ProtoBufMsgHeader_t ) );
}

// Copies the packet to a new block that has room for a header of cubHeader bytes.
void CProtoBufNetPacket::MoveBodyBehindHeaderOf( uint32 cubHeader, uint32 cubBody )
{
	const ProtoBufMsgHeader_t prefix = { Prefix().m_EMsgFlagged, cubHeader };
	const uint32 cubNew = prefix.CubBeforeBody() + cubBody;
	uint8 *pubNew = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cubNew ) );
	memcpy( pubNew, &prefix, sizeof( prefix ) );
	memcpy( pubNew + prefix.CubBeforeBody(), PubData() + Prefix().CubBeforeBody(), cubBody );
	GetCNetPacket()->ReplaceData( pubNew, cubNew );
}

void LogBadPacket( const uint8 *pub, uint32 cub )
{
	constexpr uint32 k_cubShown = 16;
	uint32 unFirstWord;
	if ( cub <= sizeof( unFirstWord ) )
		return;

	memcpy( &unFirstWord, pub, sizeof( unFirstWord ) );
	if ( cub <= k_cubShown )
	{
		CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 2, "Bad packet received: EMsg would be %u\n", unFirstWord );
		return;
	}
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 2,
		"Bad packet received: EMsg would be %u, next 12 bytes: %02X %02X %02X %02X %02X %02X %02X %02X %02X %02X %02X %02X\n",
		unFirstWord, pub[4], pub[5], pub[6], pub[7], pub[8], pub[9], pub[10], pub[11], pub[12], pub[13], pub[14], pub[15] );
}

IMsgNetPacket *WrapIfHeaderFits( CNetPacket *pPacket, bool bClientPacket )
{
	const uint32 cubData = pPacket->CubData();
	if ( cubData < sizeof( ProtoBufMsgHeader_t ) )  // the shortest header
		return NULL;

	const ProtoBufMsgHeader_t &prefix = *reinterpret_cast< const ProtoBufMsgHeader_t * >( pPacket->PubData() );
	if ( prefix.m_EMsgFlagged & k_unEMsgProtoBufFlag )
		return cubData >= prefix.CubBeforeBody() ? new CProtoBufNetPacket( pPacket ) : NULL;
	if ( bClientPacket )
		return cubData >= sizeof( ExtendedClientMsgHdr_t ) ? new CClientStructNetPacket( pPacket ) : NULL;
	return cubData >= sizeof( MsgHdr_t ) ? new CStructNetPacket( pPacket ) : NULL;
}
}  // namespace

IMsgNetPacket *IMsgNetPacketFromCNetPacket( CNetPacket *pPacket, bool bClientPacket )
{
	IMsgNetPacket *pMsg = WrapIfHeaderFits( pPacket, bClientPacket );
	if ( !pMsg )
		LogBadPacket( pPacket->PubData(), pPacket->CubData() );
	return pMsg;
}

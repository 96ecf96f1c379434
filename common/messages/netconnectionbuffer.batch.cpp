#include "common/messages/netconnectionbuffer.batch.h"

#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/messages/packetsender.h"
#include "common/zip/zipbuffer.h"
#include "core1/convar.h"
#include "core1/validate.h"

#include "tavokmessages_base.pb.h"

#include <typeinfo>

namespace
{
ConVar s_cMsgLimit(
	"@NetConnectionBufferMsgLimit", "500", FCVAR_TUNABLE, "Max # of message that will be buffered into a single zipped packet" );
ConVar s_bThreaded( "@NetConnectionBufferThreaded", "1", FCVAR_TUNABLE );
ConVar s_cubZipReserve( "@NetConnectionBufferZipReserveBytes", "1024", FCVAR_TUNABLE );

// The size limit of a batch. Only its first packet may exceed it.
constexpr uint32 k_cubBatch = 32768;
constexpr uint32 k_cubWorthCompressing = 1024;

class CMsgMultiBuffer final : public CBufferBase
{
public:
	const uint8 *PubData() const override { return m_msgMulti.PubVarData(); }
	uint32 CubData() const override { return m_msgMulti.CubVarData(); }
	uint32 CubUnzipped() const override { return m_msgMulti.Body().m_cubUnzipped; }

	void AddPacket( const uint8 *pubData, uint32 cubData ) override
	{
		m_cMsgs++;
		m_msgMulti.AddUintData( cubData );
		m_msgMulti.AddVarData( pubData, cubData );
	}

	void SetCompressedData( CUtlBuffer &bufCompressed ) override
	{
		m_msgMulti.Body().m_cubUnzipped = CubData();
		m_msgMulti.ClearVarData();
		m_msgMulti.AddVarData( bufCompressed.Base(), bufCompressed.TellPut() );
	}

	bool BSend( HConnection hConnection ) override
	{
		return PacketSender().BAsyncSend( k_EMsgMulti, hConnection, m_msgMulti.PubPkt(), m_msgMulti.CubPkt() );
	}

private:
	CMsg< MsgMulti_t > m_msgMulti{ k_EMsgMulti, k_cubBatch };
};

class CProtoBufMsgMultiBuffer final : public CBufferBase
{
public:
	const uint8 *PubData() const override { return static_cast< const uint8 * >( m_bufParts.Base() ); }
	uint32 CubData() const override { return m_bufParts.TellPut(); }
	uint32 CubUnzipped() const override { return m_msgMulti.Body().size_unzipped(); }

	void AddPacket( const uint8 *pubData, uint32 cubData ) override
	{
		m_cMsgs++;
		m_bufParts.PutUnsignedInt( cubData );
		m_bufParts.Put( pubData, cubData );
	}

	void SetCompressedData( CUtlBuffer &bufCompressed ) override
	{
		m_msgMulti.Body().set_size_unzipped( CubData() );
		m_bufParts.Swap( bufCompressed );
	}

	bool BSend( HConnection hConnection ) override
	{
		m_msgMulti.Body().set_message_body( PubData(), CubData() );
		return m_msgMulti.BAsyncSend( hConnection );
	}

private:
	static constexpr int k_cubInitial = 256;

	CProtoBufMsg< CMsgMulti > m_msgMulti{ k_EMsgMulti };
	CUtlBuffer m_bufParts{ 0, k_cubInitial };
};

bool BHasRoom( const CBufferBase &buffer, uint32 cubPacket )
{
	return buffer.CubData() + cubPacket < k_cubBatch && buffer.m_cMsgs < s_cMsgLimit.GetInt();
}

float RatioOfSums( const CStatT< CThreadMutex > &statPart, const CStatT< CThreadMutex > &statWhole )
{
	const uint64 ulWhole = statWhole.GetSum();
	return ulWhole ? float( statPart.GetSum() ) / float( ulWhole ) : 1.0f;
}
}  // namespace

std::unique_ptr< CBufferBase > CBufferBase::Create( bool bProtoBuf )
{
	if ( bProtoBuf )
		return std::make_unique< CProtoBufMsgMultiBuffer >();
	return std::make_unique< CMsgMultiBuffer >();
}

CNetConnectionBuffer::CNetConnectionBuffer() = default;
CNetConnectionBuffer::~CNetConnectionBuffer() = default;

bool CNetConnectionBuffer::SendBufferedClientPacket(
	EMsg eMsg, HConnection hConnection, const uint8 *pubData, uint32 cubData, bool bCompress, bool bProtoBuf )
{
	if ( s_cMsgLimit.GetInt() <= 1 )
		return PacketSender().BAsyncSend( eMsg, hConnection, pubData, cubData );

	if ( cubData > k_cubMaxExpectedMsgDataSize )
	{
		AssertMsg( false, "CNetConnectionBuffer::SendBufferedClientPacket sending huge packet %d bytes -- dropping", cubData );
		return false;
	}

	BufferPtr_t &pBuffer = m_mapBuffers.FindOrInsert( hConnection );
	BufferPtr_t pFullBuffer;
	if ( !pBuffer || !BHasRoom( *pBuffer, cubData ) )
		pFullBuffer = std::exchange( pBuffer, CBufferBase::Create( bProtoBuf ) );
	pBuffer->m_bCompress = bCompress;
	pBuffer->AddPacket( pubData, cubData );

	// Send last, because the send may call this method again and change the map.
	if ( pFullBuffer )
		SendAndDeleteBuffer( std::move( pFullBuffer ), hConnection );
	return true;
}

void CNetConnectionBuffer::SendBuffer( CBufferBase &buffer, HConnection hConnection )
{
	buffer.BSend( hConnection );
	m_statBytesSent.Update( buffer.CubData() );
	m_statBytesUncompressedSent.Update( buffer.CubUnzipped() ? buffer.CubUnzipped() : buffer.CubData() );
}

void CNetConnectionBuffer::SendAndDeleteBuffer( BufferPtr_t pBuffer, HConnection hConnection )
{
	SendBuffer( *pBuffer, hConnection );
}

void CNetConnectionBuffer::SendAndRemoveAt( int iBuffer )
{
	const HConnection hConnection = m_mapBuffers.Key( iBuffer );
	BufferPtr_t pBuffer = std::move( m_mapBuffers.Element( iBuffer ) );
	m_mapBuffers.RemoveAt( iBuffer );
	SendAndDeleteBuffer( std::move( pBuffer ), hConnection );
}

void CNetConnectionBuffer::Flush()
{
	ZPROF_SCOPE( "CNetConnectionBuffer::Flush()", Network );
	m_bInFlush = true;
	for ( int iBuffer : m_mapBuffers.Indices() )
		SendAndRemoveAt( iBuffer );
	m_bInFlush = false;
}

void CNetConnectionBuffer::FlushConnection( HConnection hConnection )
{
	const int iBuffer = m_mapBuffers.Find( hConnection );
	if ( !m_bInFlush && iBuffer != m_mapBuffers.InvalidIndex() )
		SendAndRemoveAt( iBuffer );
}

float CNetConnectionBuffer::GetCompressionRatio() const
{
	return RatioOfSums( m_statBytesSent, m_statBytesUncompressedSent );
}

float CNetConnectionBuffer::GetBatchingRatio() const
{
	return RatioOfSums( m_statPacketsSent, m_statPacketsPosted );
}

void CNetConnectionBuffer::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, typeid( *this ).name(), this, pchName );
	ValidateOwned( m_statBytesSent, m_statBytesUncompressedSent, m_statPacketsSent, m_statPacketsPosted, m_bufCompressionData,
		m_mapBuffers );
	for ( const auto &[hConnection, pBuffer] : m_mapBuffers )
		validator.ClaimMemory( pBuffer.get() );
}

bool CWorkItemBufferedPacket::ThreadProcess( CWorkThread * )
{
	const uint32 cubPlain = m_pBuffer->CubData();
	if ( cubPlain < k_cubWorthCompressing || !m_pBuffer->m_bCompress )
		return true;

	CUtlBuffer bufCompressed;
	bufCompressed.EnsureCapacity( cubPlain + s_cubZipReserve.GetInt() );
	uint32 cubCompressed;
	if ( BCompressToZipArchive( m_pBuffer->PubData(), cubPlain, &bufCompressed, &cubCompressed ) && cubCompressed < cubPlain )
		m_pBuffer->SetCompressedData( bufCompressed );
	return true;
}

bool CWorkItemBufferedPacket::DispatchCompletedWorkItem( CJobMgr * )
{
	m_pConnectionBuffer->SendBuffer( *m_pBuffer, m_hConnection );
	m_pConnectionBuffer->m_statPacketsSent.Update( 1 );
	m_pConnectionBuffer->m_statPacketsPosted.Update( m_pBuffer->m_cMsgs );
	return true;
}

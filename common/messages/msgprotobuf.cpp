#include "common/messages/msgprotobuf.h"

#include "common/messages/netconnectionbuffer.h"
#include "common/messages/packetsender.h"

#include "tavokmessages_base.pb.h"

#include <memory>

bool CProtoBufHConnectionSendHandler::BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData )
{
	return PacketSender().BAsyncSend( eMsg, m_hConnection, pubData, cubData );
}

bool CProtoBufHConnectionSendHandler::BAsyncSendDatagram( EMsg, const uint8 *pubData, uint32 cubData )
{
	return PacketSender().BAsyncSendDatagram( m_hConnection, pubData, cubData );
}

bool CProtoBufNetBufferSender::BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData )
{
	return m_buffer.SendBufferedClientPacket( eMsg, m_hConnection, pubData, cubData, true, true );
}

bool CProtoBufNetBufferSender::BAsyncSendDatagram( EMsg, const uint8 *, uint32 )
{
	AssertMsg( false, "CProtoBufNetBufferSender::BAsyncSendDatagram should not be called" );
	return false;
}

namespace __MsgProtoBufInternal
{
namespace
{
// A message below this size is serialized into a buffer on the stack. One buffer per thread would not do: a send handler may
// itself send another message.
constexpr uint32 k_cubScratch = 2048;

// Convert between the types of IProtoBufMsg and those of CMsgProtoBufHeader.
auto FromField( std::integral auto nValue )
{
	return nValue;
}

const char *FromField( const std::string &strValue )
{
	return strValue.c_str();
}

auto ToField( auto value )
{
	return value;
}

uint64 ToField( CTavokID tavokId )
{
	return tavokId.ToUint64();
}
}  // namespace

#define HEADER_FIELD( Name, Type, field )                                                                                        \
	Type CProtoBufMsgBase::Get##Name() const                                                                                     \
	{                                                                                                                            \
		return static_cast< Type >( FromField( Hdr().field() ) );                                                                \
	}                                                                                                                            \
	void CProtoBufMsgBase::Set##Name( Type value )                                                                               \
	{                                                                                                                            \
		Hdr().set_##field( ToField( value ) );                                                                                   \
	}
#include "common/messages/msgprotobuf_fields.inc"
#undef HEADER_FIELD

bool CProtoBufMsgBase::BHasTavokID() const
{
	return Hdr().has_tavokid();
}

bool CProtoBufMsgBase::BHasRoutingAppID() const
{
	return Hdr().has_routing_appid();
}

bool CProtoBufMsgBase::BHasMessageID() const
{
	return Hdr().has_messageid();
}

CProtoBufMsgBase::CProtoBufMsgBase( EMsg eMsg ) : m_pProtoBufHdr( new CMsgProtoBufHeader ), m_bOwnsHdr( true )
{
	SetEMsg( eMsg );
}

CProtoBufMsgBase::CProtoBufMsgBase( EMsg eMsg, const IProtoBufMsg &msgReplyTo ) : CProtoBufMsgBase( eMsg )
{
	m_hConnection = msgReplyTo.GetHConnection();
	SetTargetJobID( msgReplyTo.GetSourceJobID() );
	if ( msgReplyTo.GetSessionID() != 0 )
		SetSessionID( msgReplyTo.GetSessionID() );
	if ( msgReplyTo.GetTavokID() != CTavokID() )
		SetTavokID( msgReplyTo.GetTavokID() );
	if ( msgReplyTo.BHasMessageID() )
		SetMessageID( msgReplyTo.GetMessageID() );
}

CProtoBufMsgBase::CProtoBufMsgBase( EMsg eMsg, CTavokID tavokId, int32 nSessionId ) : CProtoBufMsgBase( eMsg )
{
	SetTavokID( tavokId );
	SetSessionID( nSessionId );
}

CProtoBufMsgBase::~CProtoBufMsgBase()
{
	AssertMsg( !m_pBody, "Derived class must cleanup body, as it owns allocator and type info!" );
	ReleaseHeaderAndPacket();
}

void CProtoBufMsgBase::ReleaseHeaderAndPacket()
{
	if ( m_bOwnsHdr )
		delete m_pProtoBufHdr;
	ReleaseRefCounted( &m_pNetPacket );
}

void CProtoBufMsgBase::InitFromPacket( IMsgNetPacket *pPacket )
{
	ZPROF_SCOPE( "CProtoBufMsg::InitFromPacket( IMsgNetPacket )", ServerMain );

	pPacket->AddRef();  // before the release, since it may be the same packet
	ReleaseHeaderAndPacket();
	m_pNetPacket = pPacket;
	m_pBody->Clear();
	m_bInvalid = !BBindPacket();
}

bool CProtoBufMsgBase::BBindPacket()
{
	const IMsgNetPacket *pNetPacket = m_pNetPacket;
	Assert( pNetPacket->GetEMsgFormatType() == k_EMsgFormatTypeProtocolBuffer );
	Assert( (size_t) pNetPacket->CubData() >= sizeof(ProtoBufMsgHeader_t) );

	m_bOwnsHdr = !pNetPacket->GetProtoBufHeader() || pNetPacket->CubData() < sizeof( ProtoBufMsgHeader_t );
	if ( m_bOwnsHdr )
	{
		m_pProtoBufHdr = new CMsgProtoBufHeader;
		m_eMsg = k_EMsgInvalid;
		return false;
	}

	m_pProtoBufHdr = pNetPacket->GetProtoBufHeader();
	m_eMsg = pNetPacket->GetEMsg();
	m_hConnection = pNetPacket->GetHConnection();

	const uint64 iBody = reinterpret_cast< const ProtoBufMsgHeader_t * >( pNetPacket->PubData() )->CubBeforeBody();
	return iBody <= pNetPacket->CubData() && BParseBody( pNetPacket->PubData() + iBody, pNetPacket->CubData() - iBody );
}

bool CProtoBufMsgBase::BParseBody( const uint8 *pubBody, uint32 cubBody )
{
	const bool bParsed = m_pBody->ParsePartialFromArray( pubBody, cubBody ) && m_pBody->IsInitialized();
	AssertMsg( bParsed, "Failed parsing ProtoBuf body %s out of message: %s(%d)", m_pBody->GetTypeName().c_str(),
		PchMsgNameFromEMsg( m_eMsg ), m_eMsg );
	return bParsed;
}

uint32 CProtoBufMsgBase::CubSerialized() const
{
	return sizeof( ProtoBufMsgHeader_t ) + Hdr().ByteSizeLong() + m_pBody->ByteSizeLong();
}

// Call this right after CubSerialized, which stores the sizes in header and body.
void CProtoBufMsgBase::WriteWithCachedSizes( uint8 *pubDest ) const
{
	const ProtoBufMsgHeader_t prefix = { m_eMsg | k_unEMsgProtoBufFlag, uint32( Hdr().GetCachedSize() ) };
	memcpy( pubDest, &prefix, sizeof( prefix ) );
	uint8 *pubBody = Hdr().SerializeWithCachedSizesToArray( pubDest + sizeof( prefix ) );
	m_pBody->SerializeWithCachedSizesToArray( pubBody );
}

uint32 CProtoBufMsgBase::SerializeToBuffer( uint8 *pBuffer, uint32 cubBuffer ) const
{
	const uint32 cubMsg = CubSerialized();
	Assert( pBuffer );
	AssertAs( cubMsg <= cubBuffer, "pEnd <= pubMsgBytes + cubBuffer" );
	if ( !pBuffer || cubMsg > cubBuffer )
		return 0;

	WriteWithCachedSizes( pBuffer );
	return cubMsg;
}

uint32 CProtoBufMsgBase::SerializeToString( std::string *pstr ) const
{
	pstr->resize( CubSerialized() );
	WriteWithCachedSizes( reinterpret_cast< uint8 * >( pstr->data() ) );
	return pstr->size();
}

bool CProtoBufMsgBase::BSerializeAndSend( IProtoBufSendHandler &handler, SendFunc_t pfnSend ) const
{
	ZPROF_SCOPE( "CProtoBufMsg::BAsyncSendInternal", ServerMain );
	const uint32 cubMsg = CubSerialized();

	uint8 rgubScratch[k_cubScratch];
	std::unique_ptr< uint8[] > pubLarge( cubMsg < k_cubScratch ? NULL : new uint8[cubMsg] );
	uint8 *pubMsg = pubLarge ? pubLarge.get() : rgubScratch;

	WriteWithCachedSizes( pubMsg );
	return ( handler.*pfnSend )( m_eMsg, pubMsg, cubMsg );
}

bool CProtoBufMsgBase::BAsyncSendInternal( IProtoBufSendHandler &handler ) const
{
	return BSerializeAndSend( handler, &IProtoBufSendHandler::BAsyncSend );
}

bool CProtoBufMsgBase::BAsyncSendDatagramInternal( IProtoBufSendHandler &handler ) const
{
	return BSerializeAndSend( handler, &IProtoBufSendHandler::BAsyncSendDatagram );
}

bool CProtoBufMsgBase::BAsyncSendBuffered( CNetConnectionBuffer &buffer, HConnection hConnection ) const
{
	CProtoBufNetBufferSender handler( buffer, hConnection );
	return BAsyncSendInternal( handler );
}

bool CProtoBufMsgBase::BAsyncSend( HConnection hConnection ) const
{
	CProtoBufHConnectionSendHandler handler( hConnection );
	return BAsyncSendInternal( handler );
}

bool CProtoBufMsgBase::BAsyncSendDatagram( HConnection hConnection ) const
{
	CProtoBufHConnectionSendHandler handler( hConnection );
	return BAsyncSendDatagramInternal( handler );
}
}  // namespace __MsgProtoBufInternal

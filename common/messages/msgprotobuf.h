#pragma once

// Messages in protobuf form: a ProtoBufMsgHeader_t, a CMsgProtoBufHeader, and a body of the generated class T.
//
//	CProtoBufMsg< CMsgClientLogon > msg( k_EMsgClientLogon );
//	msg.Body().set_cell_id( unCellID );
//	msg.BAsyncSend( hConnection );
//
//	CProtoBufMsg< CMsgClientLoggedOff > msg( pPacket );
//	if ( msg.BIsValid() )
//		OnLoggedOff( msg.Body().eresult() );
//
// T has to be complete only where a message is constructed, destroyed or asked for its body, so a header that
// declares one as a member needs no generated header.

#include "common/messages/netpacket.h"
#include "core1/zprofscope.h"

#include <string>

class CNetConnectionBuffer;

namespace google::protobuf
{
class Message;
}

// A protobuf message of any body type. It is not thread-safe. A setter marks its header field as present; the getter of
// an absent field returns the schema's default.
class IProtoBufMsg
{
public:
	// Receives a serialized message. The bytes are valid only during the call.
	class IProtoBufSendHandler
	{
	public:
		virtual bool BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData ) = 0;
		virtual bool BAsyncSendDatagram( EMsg eMsg, const uint8 *pubData, uint32 cubData ) = 0;

	protected:
		~IProtoBufSendHandler() = default;
	};

	virtual ~IProtoBufMsg() = default;

	// These serialize the message, send it, and return the result of the send. The message may be changed and sent
	// again.
	virtual bool BAsyncSendBuffered( CNetConnectionBuffer &buffer, HConnection hConnection ) const = 0;
	virtual bool BAsyncSend( HConnection hConnection ) const = 0;
	virtual bool BAsyncSendDatagram( HConnection hConnection ) const = 0;
	virtual bool BAsyncSendInternal( IProtoBufSendHandler &handler ) const = 0;
	virtual bool BAsyncSendDatagramInternal( IProtoBufSendHandler &handler ) const = 0;

	virtual JobID_t GetTargetJobID() const = 0;
	virtual JobID_t GetSourceJobID() const = 0;
	virtual void SetTargetJobID( JobID_t jobId ) = 0;
	virtual void SetSourceJobID( JobID_t jobId ) = 0;

	// Replaces the message's contents: keeps a reference to the packet and parses its body. Check BIsValid afterwards.
	// The parsed header is shared with the packet; the packet's bytes are never changed.
	virtual void InitFromPacket( IMsgNetPacket *pPacket ) = 0;

	virtual EMsg GetEMsg() const = 0;
	virtual void SetEMsg( EMsg eMsg ) = 0;
	virtual void SetSessionID( int32 nSessionId ) = 0;
	virtual int32 GetSessionID() const = 0;
	virtual CTavokID GetTavokID() const = 0;
	virtual bool BHasTavokID() const = 0;
	virtual void SetTavokID( CTavokID tavokId ) = 0;

	// The connection on which this message was received. For a reply, that of the message it answers.
	virtual HConnection GetHConnection() const = 0;

	// These cover the whole packet, headers included, and return its size. If the buffer is too small,
	// SerializeToBuffer asserts, writes nothing and returns 0.
	virtual uint32 CubSerialized() const = 0;
	virtual uint32 SerializeToBuffer( uint8 *pBuffer, uint32 cubBuffer ) const = 0;
	virtual uint32 SerializeToString( std::string *pstr ) const = 0;

	virtual const char *GetTargetJobName() const = 0;  // empty when there is none
	virtual void SetTargetJobName( const char *pchName ) = 0;
	virtual AppId_t GetRoutingAppID() const = 0;
	virtual bool BHasRoutingAppID() const = 0;
	virtual void SetRoutingAppID( AppId_t nAppId ) = 0;
	virtual EResult GetEResult() const = 0;  // k_EResultFail when there is none
	virtual void SetEResult( EResult eResult ) = 0;
	virtual const char *GetErrorMessage() const = 0;
	virtual void SetErrorMessage( const char *pchMessage ) = 0;
	virtual google::protobuf::Message *GetGenericBody() const = 0;
	virtual uint32 GetIP() const = 0;
	virtual void SetIP( uint32 unIP ) = 0;
	virtual uint32 GetAuthAccountFlags() const = 0;
	virtual void SetAuthAccountFlags( uint32 unFlags ) = 0;
	virtual int32 GetTransportError() const = 0;  // 1 (no error) when the field is absent
	virtual void SetTransportError( int32 nError ) = 0;
	virtual bool BHasMessageID() const = 0;
	virtual uint64 GetMessageID() const = 0;
	virtual void SetMessageID( uint64 ulMessageId ) = 0;

	// False if the packet was not a protobuf packet or its body did not parse. Fields before the damage can still be
	// read.
	virtual bool BIsValid() const = 0;

	virtual uint32 GetPublisherID() const = 0;
	virtual void SetPublisherID( uint32 unPublisherId ) = 0;
};

// Sends through the network layer.
class CProtoBufHConnectionSendHandler final : public IProtoBufMsg::IProtoBufSendHandler
{
public:
	explicit CProtoBufHConnectionSendHandler( HConnection hConnection ) : m_hConnection( hConnection ) {}

	bool BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData ) override;
	bool BAsyncSendDatagram( EMsg eMsg, const uint8 *pubData, uint32 cubData ) override;

private:
	HConnection m_hConnection;
};

// Adds messages to the connection's next multi-message. Datagrams cannot be batched: sending one asserts and fails.
class CProtoBufNetBufferSender final : public IProtoBufMsg::IProtoBufSendHandler
{
public:
	CProtoBufNetBufferSender( CNetConnectionBuffer &buffer, HConnection hConnection )
		: m_hConnection( hConnection ), m_buffer( buffer )
	{}

	bool BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData ) override;
	bool BAsyncSendDatagram( EMsg eMsg, const uint8 *pubData, uint32 cubData ) override;

private:
	HConnection m_hConnection;
	CNetConnectionBuffer &m_buffer;
};

namespace __MsgProtoBufInternal
{
// The part of CProtoBufMsg that does not depend on the body type.
class CProtoBufMsgBase : public IProtoBufMsg
{
public:
	CProtoBufMsgBase( const CProtoBufMsgBase & ) = delete;
	CProtoBufMsgBase &operator=( const CProtoBufMsgBase & ) = delete;
	~CProtoBufMsgBase() override;

	CMsgProtoBufHeader &Hdr() { return *m_pProtoBufHdr; }
	const CMsgProtoBufHeader &Hdr() const { return *m_pProtoBufHdr; }

	bool BAsyncSendBuffered( CNetConnectionBuffer &buffer, HConnection hConnection ) const final;
	bool BAsyncSend( HConnection hConnection ) const final;
	bool BAsyncSendDatagram( HConnection hConnection ) const final;
	bool BAsyncSendInternal( IProtoBufSendHandler &handler ) const final;
	bool BAsyncSendDatagramInternal( IProtoBufSendHandler &handler ) const final;

	uint32 CubSerialized() const final;
	uint32 SerializeToBuffer( uint8 *pBuffer, uint32 cubBuffer ) const final;
	uint32 SerializeToString( std::string *pstr ) const final;

	void InitFromPacket( IMsgNetPacket *pPacket ) final;
	bool BIsValid() const final { return !m_bInvalid; }
	HConnection GetHConnection() const final { return m_hConnection; }
	void SetHConnection( HConnection hConnection ) { m_hConnection = hConnection; }
	google::protobuf::Message *GetGenericBody() const final { return m_pBody; }

	EMsg GetEMsg() const final { return m_eMsg; }
	void SetEMsg( EMsg eMsg ) final { m_eMsg = EMsg( eMsg & ~k_unEMsgProtoBufFlag ); }

#define HEADER_FIELD( Name, Type, field )                                                                                        \
	Type Get##Name() const final;                                                                                                \
	void Set##Name( Type value ) final;
#include "common/messages/msgprotobuf_fields.inc"
#undef HEADER_FIELD

	bool BHasTavokID() const final;
	bool BHasRoutingAppID() const final;
	bool BHasMessageID() const final;

protected:
	CProtoBufMsgBase() = default;  // without a header: InitFromPacket follows
	explicit CProtoBufMsgBase( EMsg eMsg );
	CProtoBufMsgBase( EMsg eMsg, const IProtoBufMsg &msgReplyTo );
	CProtoBufMsgBase( EMsg eMsg, CTavokID tavokId, int32 nSessionId );

	google::protobuf::Message *m_pBody = NULL;  // the derived class makes and deletes it

private:
	using SendFunc_t = bool ( IProtoBufSendHandler::* )( EMsg, const uint8 *, uint32 );

	bool BSerializeAndSend( IProtoBufSendHandler &handler, SendFunc_t pfnSend ) const;
	void WriteWithCachedSizes( uint8 *pubDest ) const;
	bool BBindPacket();
	bool BParseBody( const uint8 *pubBody, uint32 cubBody );
	void ReleaseHeaderAndPacket();

	IMsgNetPacket *m_pNetPacket = NULL;
	CMsgProtoBufHeader *m_pProtoBufHdr = NULL;  // the packet's, unless m_bOwnsHdr
	EMsg m_eMsg = k_EMsgInvalid;
	HConnection m_hConnection = k_hConnectionInvalid;
	bool m_bOwnsHdr = false;
	bool m_bInvalid = false;
};
}  // namespace __MsgProtoBufInternal

template < class T >
class CProtoBufMsg : public __MsgProtoBufInternal::CProtoBufMsgBase
{
public:
	// An empty message, to be filled by InitFromPacket.
	CProtoBufMsg() : CProtoBufMsg( k_EMsgInvalid ) {}

	explicit CProtoBufMsg( EMsg eMsg ) : CProtoBufMsgBase( eMsg ) { CreateBody( "CProtoBufMsg::CProtoBufMsg( EMsg )" ); }

	// Builds a reply. It targets the source job of msgReplyTo, and copies its connection, session id, account and
	// message id.
	CProtoBufMsg( EMsg eMsg, const IProtoBufMsg &msgReplyTo ) : CProtoBufMsgBase( eMsg, msgReplyTo )
	{
		CreateBody( "CProtoBufMsg::CProtoBufMsg( EMsg, IProtoBufMsg )" );
	}

	CProtoBufMsg( EMsg eMsg, CTavokID tavokId, int32 nSessionId ) : CProtoBufMsgBase( eMsg, tavokId, nSessionId )
	{
		CreateBody( "CProtoBufMsg::CProtoBufMsg( EMsg, TavokID, Session )" );
	}

	explicit CProtoBufMsg( IMsgNetPacket *pPacket )
	{
		m_pBody = new T;
		InitFromPacket( pPacket );
	}

	~CProtoBufMsg() override { delete static_cast< T * >( std::exchange( m_pBody, nullptr ) ); }

	// The reference stays valid for the life of the message.
	T &Body() { return *static_cast< T * >( m_pBody ); }
	const T &Body() const { return *static_cast< const T * >( m_pBody ); }

private:
	void CreateBody( const char *pchScope )
	{
		ZPROF_SCOPE( pchScope, ServerMain );
		m_pBody = new T;
	}
};

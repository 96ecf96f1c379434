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

// A protobuf message whose type of body does not matter. It belongs to one thread. A setter marks its field of
// the header as present; the getter of an absent field answers the schema's default.
class IProtoBufMsg
{
public:
	// Where a serialized message goes. The bytes are good only for the call.
	class IProtoBufSendHandler
	{
	public:
		virtual bool BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData ) = 0;
		virtual bool BAsyncSendDatagram( EMsg eMsg, const uint8 *pubData, uint32 cubData ) = 0;

	protected:
		~IProtoBufSendHandler() = default;
	};

	virtual ~IProtoBufMsg() = default;

	// Each answers what the network layer or the handler does. The message may be changed and sent again.
	virtual bool BAsyncSendBuffered( CNetConnectionBuffer &buffer, HConnection hConnection ) const = 0;
	virtual bool BAsyncSend( HConnection hConnection ) const = 0;
	virtual bool BAsyncSendDatagram( HConnection hConnection ) const = 0;
	virtual bool BAsyncSendInternal( IProtoBufSendHandler &handler ) const = 0;
	virtual bool BAsyncSendDatagramInternal( IProtoBufSendHandler &handler ) const = 0;

	virtual JobID_t GetTargetJobID() const = 0;
	virtual JobID_t GetSourceJobID() const = 0;
	virtual void SetTargetJobID( JobID_t jobId ) = 0;
	virtual void SetSourceJobID( JobID_t jobId ) = 0;

	// Forgets all that the message held, keeps a reference to the packet and parses its body; BIsValid tells how
	// that went. The parsed header is shared with the packet, whose bytes the message never changes.
	virtual void InitFromPacket( IMsgNetPacket *pPacket ) = 0;

	virtual EMsg GetEMsg() const = 0;
	virtual void SetEMsg( EMsg eMsg ) = 0;
	virtual void SetSessionID( int32 nSessionId ) = 0;
	virtual int32 GetSessionID() const = 0;
	virtual CTavokID GetTavokID() const = 0;
	virtual bool BHasTavokID() const = 0;
	virtual void SetTavokID( CTavokID tavokId ) = 0;

	// On which the message, or the one that it answers, was received.
	virtual HConnection GetHConnection() const = 0;

	// The whole packet. The writers answer its size; a buffer that is too small is reported, left as it was,
	// and answers 0.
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
	virtual int32 GetTransportError() const = 0;  // 1, for no error, when there is none
	virtual void SetTransportError( int32 nError ) = 0;
	virtual bool BHasMessageID() const = 0;
	virtual uint64 GetMessageID() const = 0;
	virtual void SetMessageID( uint64 ulMessageId ) = 0;

	// False after a packet that was not of this form, or whose body did not parse. The fields that came before
	// the damage can still be read.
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

// Adds to the connection's next multi-message. Datagrams are never batched: one is reported and refused.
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
// All that does not depend on the type of the body.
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
	// Empty, until InitFromPacket.
	CProtoBufMsg() : CProtoBufMsg( k_EMsgInvalid ) {}

	explicit CProtoBufMsg( EMsg eMsg ) : CProtoBufMsgBase( eMsg ) { CreateBody( "CProtoBufMsg::CProtoBufMsg( EMsg )" ); }

	// An answer: to the other message's job, on its connection, with its session, account and message id.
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

	// The same object for as long as the message lives.
	T &Body() { return *static_cast< T * >( m_pBody ); }
	const T &Body() const { return *static_cast< const T * >( m_pBody ); }

private:
	void CreateBody( const char *pchScope )
	{
		ZPROF_SCOPE( pchScope, ServerMain );
		m_pBody = new T;
	}
};

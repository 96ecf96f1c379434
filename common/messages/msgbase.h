#pragma once

// Messages in struct form: a header, a body of fixed size, then variable data, field after field.
//
//	#pragma pack( push, 1 )
//	struct MsgClientJoinChat_t
//	{
//		static constexpr EMsg k_eMsg = k_EMsgClientJoinChat;
//		CTavokID m_tavokIdChat;
//	};
//	#pragma pack( pop )
//
//	CClientMsg< MsgClientJoinChat_t > msgOut;            // to be filled and sent
//	CClientMsg< MsgClientJoinChat_t > msgIn( pPacket );  // a view of what was received
//
// A view holds no reference: it must not outlive the packet. Over a packet too short for header and body it
// reports that, and reads as if zeros followed; ask BIsTooShort before trusting the body.

#include "common/messages/netpacket.h"
#include "core1/utlbuffer.h"
#include "core1/utlstring.h"

#include <concepts>

// For a message that is declared before its packet is there, and gets it with SetFromPacket.
enum EMsgToReceive
{
	k_EMsgToReceive
};

// All that does not depend on the types of header and body.
class CMsgBase
{
public:
	static constexpr uint32 k_cubDefaultReserve = 64;

	CMsgBase( const CMsgBase & ) = delete;
	CMsgBase &operator=( const CMsgBase & ) = delete;
	virtual ~CMsgBase() { FreeOwnBuffer(); }

	// Makes this a view of the packet. A message that was built for sending is reported first.
	void SetFromPacket( IMsgNetPacket *pPacket );

	const uint8 *PubPkt() const { return m_pubPkt; }
	uint32 CubPkt() const { return m_cubPkt; }
	HConnection GetHConnection() const { return m_hConnection; }
	bool BIsTooShort() const { return m_bTooShort; }

	const uint8 *PubVarData() const { return m_pubPkt + CubFixed(); }
	uint32 CubVarData() const { return m_bTooShort ? 0 : m_cubPkt - CubFixed(); }

	// For a message built for sending. Each may move it: ask for Hdr and Body anew.
	void AddVarData( const void *pvData, uint32 cubData );
	void AddStrData( const char *pchIn );  // with its terminator
	template < std::integral U >
	void AddUintData( U value )
	{
		AddVarData( &value, sizeof( value ) );
	}
	void ClearVarData();

	const uint8 *PubReadPos() const { return m_pubReadPos; }
	int CubReadRemaining() const { return m_pubPkt + m_cubPkt - m_pubReadPos; }  // negative when too short

	// Readers of the variable data. One that does not find what it wants answers false, and changes neither its
	// output nor the read position.
	bool BReadVarData( void *pvData, uint32 cubData );
	bool BSkipVarData( uint32 cubData );
	template < std::integral U >
	bool BReadUintData( U *pValue )
	{
		static_assert( !std::same_as< U, bool >, "a peer's byte may be neither 0 nor 1" );
		return BReadVarData( pValue, sizeof( U ) );
	}
	bool BReadUint8Data( uint8 *pubValue ) { return BReadUintData( pubValue ); }
	bool BReadStr( char *pchBuf, int cubBuf );  // false, too, for a text that does not fit
	bool BReadStr( CUtlString *pstr );

	// The next CMessageObject. After a failure the object is of no use.
	template < class TMessageObject >
	bool BReadMessageObject( TMessageObject *pObject )
	{
		if ( CubReadRemaining() <= 0 )
			return false;
		CUtlBuffer buf( m_pubReadPos, CubReadRemaining(), CUtlBuffer::READ_ONLY );
		return pObject->BReadFromBuffer( buf ) && BSkipVarData( buf.TellGet() );
	}

	// Into the log while "@bMsgErrorDump" is on, as after every failed read. Of messages that carry secrets, the
	// sizes only.
	void DumpMsg() const;

protected:
	// For sending: all zeros, with room for so much variable data.
	CMsgBase( uint32 cubHdr, uint32 cubStruct, uint32 cubReserve );
	CMsgBase( uint32 cubHdr, uint32 cubStruct, const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection );

	uint8 *m_pubPkt = NULL;
	uint8 *m_pubBody = NULL;

private:
	virtual EMsg GetHeaderEMsg() const = 0;
	virtual const char *GetHeaderDescription() const = 0;

	uint32 CubFixed() const { return m_cubMsgHdr + m_cubStruct; }
	void PointAt( uint8 *pubPkt );
	void AllocOwnBuffer( uint32 cubBuffer );
	void FreeOwnBuffer();
	void View( const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection );
	const char *PchTakeStr( uint32 cubMax );

	uint32 m_cubPkt = 0;
	const uint32 m_cubMsgHdr;
	const uint32 m_cubStruct;
	uint32 m_cubOwnBuffer = 0;  // 0 while m_pubPkt is the packet's
	HConnection m_hConnection = k_hConnectionInvalid;
	bool m_bOwnsPkt = false;   // built for sending
	bool m_bTooShort = false;  // m_pubPkt is a padded copy of the packet
	const uint8 *m_pubReadPos = NULL;
};

// THeader is any packed struct; its default member initialisers are the header of a new message.
template < class THeader >
class CMsgBase_t : public CMsgBase
{
	static_assert( alignof( THeader ) == 1, "a header lies at any address: pack it" );

	// The headers of a transport have none.
	static constexpr bool k_bHasEMsg = requires( THeader hdr ) { hdr.m_EMsg; };

public:
	THeader &Hdr() { return *reinterpret_cast< THeader * >( m_pubPkt ); }
	const THeader &Hdr() const { return *reinterpret_cast< const THeader * >( m_pubPkt ); }
	EMsg GetEMsg() const { return Hdr().m_EMsg; }

protected:
	CMsgBase_t( uint32 cubStruct, uint32 cubReserve ) : CMsgBase( sizeof( THeader ), cubStruct, cubReserve )
	{
		Hdr() = THeader();
	}
	CMsgBase_t( uint32 cubStruct, const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection )
		: CMsgBase( sizeof( THeader ), cubStruct, pubPkt, cubPkt, hConnection )
	{}

private:
	EMsg GetHeaderEMsg() const override
	{
		if constexpr ( k_bHasEMsg )
			return GetEMsg();
		return k_EMsgInvalid;
	}
	const char *GetHeaderDescription() const override
	{
		if constexpr ( k_bHasEMsg )
			return Hdr().GetHeaderDescription();
		return "";
	}
};

// A header with the body T, a packed struct. An empty one takes a byte on the wire.
template < class THeader, class T >
class CStructMsg : public CMsgBase_t< THeader >
{
	static_assert( alignof( T ) == 1 && std::is_trivially_copyable_v< T >, "a body is plain bytes at any address: pack it" );
	using Base_t = CMsgBase_t< THeader >;

public:
	// For sending, with a body of zeros. The second is for a body that serves several ids, or much variable data.
	CStructMsg() : CStructMsg( T::k_eMsg ) {}
	explicit CStructMsg( EMsg eMsg, uint32 cubReserve = CMsgBase::k_cubDefaultReserve ) : Base_t( sizeof( T ), cubReserve )
	{
		this->Hdr().m_EMsg = eMsg;
	}

	explicit CStructMsg( IMsgNetPacket *pPacket )
		: CStructMsg( pPacket->PubData(), pPacket->CubData(), pPacket->GetHConnection() )
	{}
	explicit CStructMsg( EMsgToReceive ) : CStructMsg( NULL, 0, k_hConnectionInvalid ) {}
	CStructMsg( const uint8 *pubPkt, uint32 cubPkt, HConnection hConnection ) : Base_t( sizeof( T ), pubPkt, cubPkt, hConnection )
	{}

	T &Body() { return *reinterpret_cast< T * >( this->m_pubBody ); }
	const T &Body() const { return *reinterpret_cast< const T * >( this->m_pubBody ); }
};

template < class T >
using CMsg = CStructMsg< MsgHdr_t, T >;

template < class T >
using CClientMsg = CStructMsg< ExtendedClientMsgHdr_t, T >;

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
// A view holds no reference, so it must not outlive the packet. If the packet is too short for header and body, the
// view asserts and the missing bytes read as zero: check BIsTooShort before trusting the body.

#include "common/messages/netpacket.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"

#include <concepts>

// Constructor argument for a message that gets its packet later, from SetFromPacket.
enum EMsgToReceive
{
	k_EMsgToReceive
};

// The part of a struct message that does not depend on the header and body types.
class CMsgBase
{
public:
	static constexpr uint32 k_cubDefaultReserve = 64;

	CMsgBase( const CMsgBase & ) = delete;
	CMsgBase &operator=( const CMsgBase & ) = delete;
	virtual ~CMsgBase() { FreeOwnBuffer(); }

	// Makes this message a view of the packet. Asserts if the message was built for sending.
	void SetFromPacket( IMsgNetPacket *pPacket );

	const uint8 *PubPkt() const { return m_pubPkt; }
	uint32 CubPkt() const { return m_cubPkt; }
	HConnection GetHConnection() const { return m_hConnection; }
	bool BIsTooShort() const { return m_bTooShort; }

	const uint8 *PubVarData() const { return m_pubPkt + CubFixed(); }
	uint32 CubVarData() const { return m_bTooShort ? 0 : m_cubPkt - CubFixed(); }

	// These append variable data to a message built for sending. They may reallocate it, which invalidates references
	// from Hdr and Body.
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

	// These read the variable data in order. If the data is not there, they return false and change neither their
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
	bool BReadStr( char *pchBuf, int cubBuf );  // also false if the string does not fit
	bool BReadStr( CUtlString *pstr );

	// Reads the next CMessageObject. After a failure the object's contents are undefined.
	template < class TMessageObject >
	bool BReadMessageObject( TMessageObject *pObject )
	{
		if ( CubReadRemaining() <= 0 )
			return false;
		CUtlBuffer buf( m_pubReadPos, CubReadRemaining(), CUtlBuffer::READ_ONLY );
		return pObject->BReadFromBuffer( buf ) && BSkipVarData( buf.TellGet() );
	}

	// Logs the message if "@bMsgErrorDump" is on; every failed read calls this. For a message that carries secrets, it
	// logs only the sizes.
	void DumpMsg() const;

protected:
	// Builds a zeroed message for sending, with room for cubReserve bytes of variable data.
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

	// Transport headers, such as that of reliable UDP, have no message id.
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

// A message with the body T, a packed struct. An empty struct takes one byte on the wire.
template < class THeader, class T >
class CStructMsg : public CMsgBase_t< THeader >
{
	static_assert( alignof( T ) == 1 && std::is_trivially_copyable_v< T >, "a body is plain bytes at any address: pack it" );
	using Base_t = CMsgBase_t< THeader >;

public:
	// Builds a message for sending, with a zeroed body. Pass eMsg if T serves several ids, and cubReserve if much
	// variable data will follow.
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

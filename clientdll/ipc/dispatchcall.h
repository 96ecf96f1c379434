#pragma once

// One call as its dispatcher serves it. The generated dispatchers are nothing but these steps, in the order of the wire:
//
//	ipc.Begin( "GetChatMessage" );
//	const auto friendID = ipc.Get< CTavokID >();
//	const auto chatID = ipc.Get< int32 >();
//	COutBuffer< void > text( ipc );
//	EChatEntryType type = {};
//	if ( ipc.BRefused() )
//		return;
//	const auto returned = impl.GetChatMessage( friendID, chatID, text.Base(), text.Count(), &type );
//	ipc.PutResult( returned );
//	ipc.PutBuffer( text, returned );
//	ipc.Put( type );
//
// The request comes from another process and may hold anything:
// - The first argument that does not fit ends the request. It and all later ones are 0, NULL or empty, and the method is
//   still called. An array is never cut to what is there.
// - Out-values and buffers begin as zeros, so a reply shows nothing of this process's earlier memory.
// - A call whose buffers are too large, or cannot be allocated, is refused: its reply is the trailer alone.
//
// Each step also appends its piece to the call's trace. proxycall.h is the other end.

#include "common/ipc/interfacemap.h"
#include "common/ipc/interfacemap.trace.h"

// How the trace prints a value.
enum ETraceMask
{
	k_ETracePlain,
	k_ETraceSecret,
};

class CDispatchCall;

// Memory that a call owns until it ends: the base of arrays and buffers.
class CCallBlock
{
public:
	CCallBlock( const CCallBlock & ) = delete;
	CCallBlock &operator=( const CCallBlock & ) = delete;

	// The count or capacity that the method is told.
	int32 Count() const { return m_cElements; }

protected:
	CCallBlock() = default;
	~CCallBlock();

	void *m_pvData = NULL;
	int32 m_cElements = 0;

private:
	friend class CDispatchCall;

	void *m_pvOwned = NULL;
	int32 m_cubCounted = 1;  // the size of what m_cElements counts
};

class CDispatchCall
{
public:
	CDispatchCall( const char *pchInterface, CUtlBuffer &bufRequest, CUtlBuffer &bufReply );

	// Ends the trace and appends the trailer, which is the whole reply if no method was called.
	~CDispatchCall();

	uint32 GetFunctionID() { return m_bufRequest.GetUnsignedInt(); }
	void Begin( const char *pchMethod );

	template < class T >
	T Get( ETraceMask eMask = k_ETracePlain )
	{
		T value = {};
		if constexpr ( std::is_same_v< T, bool > )
			value = m_bufRequest.GetUnsignedChar() != 0;
		else
			BGetBytes( &value, sizeof( value ) );
		if ( BTraces( eMask ) )
			IPCSpewArg( value );
		return value;
	}

	// Returns the address of the storage, or NULL if the record is not all there.
	template < class T >
	const T *GetOptional( T &storage )
	{
		bool bThere = BGetBytes( &storage, sizeof( storage ) );
		TraceElements( bThere ? &storage : NULL, 1, k_ETracePlain );
		return bThere ? &storage : NULL;
	}

	const char *GetString( ETraceMask eMask = k_ETracePlain );
	IPCStringList_t GetStrings( CUtlMemory< const char * > &storage );
	void GetMessage( google::protobuf::MessageLite &message );

	// For a method that is written by hand.
	CUtlBuffer &Request() { return m_bufRequest; }

	bool BRefused() const { return m_bRefused; }

	// One of these two begins the reply, after the method has returned.
	void PutNoResult();
	template < class T >
	void PutResult( const T &value )
	{
		BeginReply( ") = " );
		Put( value );
	}

	template < class T >
	void Put( const T &value, ETraceMask eMask = k_ETracePlain )
	{
		PutBytes( &value, sizeof( value ) );
		if ( BTraces( eMask ) )
			IPCSpewArg( value );
	}
	void Put( const char *pchString, ETraceMask eMask = k_ETracePlain );
	void PutFixedText( const char *pchBuffer, int32 cchBuffer, ETraceMask eMask = k_ETracePlain );

	// Appends a value and leaves it out of the trace.
	void PutBytes( const void *pvData, int32 cub );

	// Appends cElements of the buffer, but no more than its capacity.
	template < class Buffer >
	void PutBuffer( Buffer &buffer, int64 cElements = INT32_MAX, ETraceMask eMask = k_ETracePlain )
	{
		TraceElements( buffer.Base(), buffer.Count(), eMask );
		PutBlock( buffer, cElements );
	}

private:
	template < class T >
	friend class CInArray;
	template < class T >
	friend class COutBuffer;

	bool BGetBytes( void *pvData, int32 cub );
	void GetElements( CCallBlock &block, int32 cubElement, int32 cubAlignment );
	void GetCapacity( CCallBlock &block, int32 cubElement, uint32 unFlags, int32 cubResult );
	void ReserveInReply( CCallBlock &block, int32 cub, int32 cubResult );
	bool BAllocate( CCallBlock &block, int64 cub );
	void BeginReply( const char *pchTrace );
	void PutBlock( CCallBlock &block, int64 cElements );

	// Returns true if the caller is to trace the value. A secret is traced here, masked.
	bool BTraces( ETraceMask eMask );

	// Bytes are traced by their address, characters as text, and other elements by the first of them.
	template < class T >
	void TraceElements( const T *pElements, int32 cElements, ETraceMask eMask )
	{
		if ( !BTraces( eMask ) )
			return;
		if constexpr ( std::is_void_v< T > )
			IPCSpewArg( pElements );
		else if constexpr ( std::is_same_v< T, char > )
			IPCSpewText( pElements, cElements );
		else
			pElements ? IPCSpewArg( *pElements ) : IPCSpewArg( static_cast< const void * >( pElements ) );
	}

	const char *const m_pchInterface;
	CUtlBuffer &m_bufRequest;
	CUtlBuffer &m_bufReply;
	bool m_bTraced = false;
	bool m_bRefused = false;
};

// The element of an array or buffer of `void` is a byte.
template < class T >
using CallElement_t = std::conditional_t< std::is_void_v< T >, uint8, T >;

// An array that a method reads. It lies in the request, unless it had to be copied to be aligned. Empty, it is NULL.
template < class T >
class CInArray : public CCallBlock
{
public:
	// Reads the count. Other arguments may stand between it and the elements.
	explicit CInArray( CDispatchCall &ipc ) { m_cElements = ipc.Get< int32 >(); }

	void GetElements( CDispatchCall &ipc, ETraceMask eMask = k_ETracePlain )
	{
		ipc.GetElements( *this, sizeof( CallElement_t< T > ), alignof( CallElement_t< T > ) );
		if ( m_cElements > 0 )
			ipc.TraceElements( Base(), m_cElements, eMask );
	}

	const T *Base() const { return static_cast< const T * >( m_pvData ); }
};

// The marks of a buffer in interfaces.tbl.
enum EOutBufferFlags : uint32
{
	k_EOutBufferNeverNull = 1 << 0,  // it has one element more than its capacity
	k_EOutBufferInBytes = 1 << 1,    // its capacity counts bytes, not elements

	// Never written in interfaces.tbl. The generator sets it if the whole buffer follows the result in the reply. The method
	// then writes straight into the reply, which saves a copy.
	k_EOutBufferInReply = 1 << 2,
};

// A buffer that a method fills. With a capacity of 0 it is NULL.
template < class T >
class COutBuffer : public CCallBlock
{
public:
	// Reads the capacity. The size of the method's result is needed for k_EOutBufferInReply.
	explicit COutBuffer( CDispatchCall &ipc, uint32 unFlags = 0, int32 cubResult = 0 )
	{
		ipc.GetCapacity( *this, sizeof( CallElement_t< T > ), unFlags, cubResult );
	}

	T *Base() { return static_cast< T * >( m_pvData ); }
};

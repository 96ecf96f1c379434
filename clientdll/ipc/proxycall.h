#pragma once

// One call as its proxy makes it. The generated proxies are nothing but these steps, in the order of the wire:
//
//	CProxyCall ipc( m_target, 925, "GetChatMessage" );
//	ipc.Put( friendID );
//	ipc.Put( chatID );
//	const auto textBuffer = ipc.PutCapacity( text, cubText, 1 );
//	ipc.Send();
//	const auto returned = ipc.Get< int32 >();
//	ipc.GetBuffer( textBuffer, returned );
//	ipc.GetOut( type );
//
// If the call fails, or the reply ends early, what is missing reads as 0, NULL or a buffer of zeros. The caller may pass
// NULL for any out-value or buffer. dispatchcall.h is the other end.

#include "clientdll/ipc/wirelimits.h"
#include "common/ipc/interfacemap.h"

// Where a proxy's calls go.
struct ProxyTarget_t
{
	const char *m_pchInterface;
	uint8 m_nInterfaceID;
	HTavokUser m_hUser;
	HTavokPipe m_hPipe;
};

class CProxyCall
{
public:
	// A buffer of the caller's, with the capacity that was sent for it.
	struct OutBuffer_t
	{
		void *m_pvData;
		int32 m_cElements;
		int32 m_cubElement;
	};

	CProxyCall( const ProxyTarget_t &target, uint32 unFunctionID, const char *pchMethod );

	// Frees the reply, unless a string that the caller was given lies in it.
	~CProxyCall();

	template < class T >
	void Put( const T &value )
	{
		PutBytes( &value, sizeof( value ) );
	}
	void PutString( const char *pchString );
	void PutStrings( const IPCStringList_t *pList );
	void PutMessage( const google::protobuf::MessageLite *pMessage );
	void PutFormatArgs( const char *pchFormat, va_list args );

	// An array is a count and its elements; other arguments may stand between the two.
	void PutCount( int32 cElements );
	void PutElements( const void *pvElements, int32 cElements, int32 cubElement );

	OutBuffer_t PutCapacity( void *pvData, int32 cElements, int32 cubElement );

	// Waits for the reply. A request that could not be written whole is not sent, and counts as a failed call: the engine
	// would take the missing array for an empty one.
	void Send();

	template < class T >
	T Get()
	{
		if constexpr ( std::is_same_v< T, bool > )
			return Get< uint8 >() != 0;
		T value = {};
		GetBytes( &value, sizeof( value ) );
		return value;
	}

	// Reads a value, and stores it in *pValue unless pValue is NULL. Also returns it, because the value may be the number of
	// elements in a buffer.
	template < class T >
	T GetOut( T *pValue )
	{
		T value = Get< T >();
		if ( pValue )
			*pValue = value;
		return value;
	}

	// The string lies in the reply; CIPCClient::CallInterfaceFunction tells how long that lasts.
	const char *GetString();
	void GetOut( const char **ppchString );

	// Copies cElements, but no more than the capacity. The rest of the caller's buffer keeps its contents.
	void GetBuffer( const OutBuffer_t &buffer, int64 cElements = INT32_MAX );

private:
	void PutBytes( const void *pvData, int32 cub );
	void GetBytes( void *pvData, int32 cub );

	const ProxyTarget_t m_target;
	const char *const m_pchMethod;
	bool m_bRequestComplete = true;
	bool m_bKeepReply = false;
	uint8 m_rgubRequest[512];  // most requests need no other memory
	CUtlBuffer m_bufRequest;
	CUtlBuffer m_bufNoReply;
	CUtlBuffer *m_pbufReply = &m_bufNoReply;
};

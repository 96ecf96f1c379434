// The functions of CNet that take a connection's handle.

#include "common/net/net.h"

#include "common/messages/msg.h"
#include "common/net/connectionworkitem.h"
#include "common/net/tcpconnection.h"
#include "core0/memalloc.h"
#include "core1/zprofscope.h"

#include <functional>

namespace
{
constexpr netadr_t k_adrEmpty;

// Calls a method of the connection. If there is none, returns false, 0 or NULL. For a method that returns void, returns
// whether there is a connection.
template < class TMethod, class... TArgs >
auto Forward( HConnection hConnection, TMethod method, TArgs... args )
{
	using Result_t = std::invoke_result_t< TMethod, CNetConnection *, TArgs... >;

	CNetConnection *pConnection = CNet::GetNetConnection( hConnection );
	if constexpr ( std::is_void_v< Result_t > )
	{
		if ( pConnection )
			std::invoke( method, pConnection, args... );
		return pConnection != NULL;
	}
	else
	{
		return pConnection ? std::invoke( method, pConnection, args... ) : Result_t();
	}
}

// Returns the connection, and adds the message to the statistics even if the send fails later.
CNetConnection *FindForSend( EMsg eMsg, HConnection hConnection, uint32 cubData )
{
	CNetConnection *pConnection = CNet::GetNetConnection( hConnection );
	if ( pConnection )
		GMessageList()->TrackSend( eMsg, cubData );
	return pConnection;
}

void ExpectTCP( HConnection hConnection )
{
	AssertAs( hConnection == k_hConnectionInvalid || CNet::GetConnectionType( hConnection ) == k_EConnectionTypeTCP,
		"k_EConnectionTypeTCP == GetConnectionType( hConnection )" );
}

class CUnbufferedSendCallbackDeleteOnComplete final : public IUnbufferedSendCallback
{
public:
	void OnUnbufferedSendComplete( HConnection, EResult, const void *pubData ) override
	{
		g_pMemAllocTavok->Free( const_cast< void * >( pubData ) );
	}
};
}  // namespace

bool CNet::BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData )
{
	ZPROF_SCOPE( "CNet::BAsyncSend", Network );
	CNetConnection *pConnection = FindForSend( eMsg, hConnection, cubData );
	return pConnection && pConnection->BAsyncSend( pubData, cubData, false );
}

bool CNet::BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData )
{
	Assert( k_EConnectionTypeUDP == GetConnectionType( hConnection ) );
	return GetConnectionType( hConnection ) == k_EConnectionTypeUDP &&
		Forward( hConnection, &CNetConnection::BAsyncSend, pubData, cubData, true );
}

bool CNet::BAsyncUnbufferedSend(
	EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback )
{
	if ( CNetConnection *pConnection = FindForSend( eMsg, hConnection, cubData ) )
		return pConnection->BAsyncUnbufferedSend( pubData, cubData, pCallback );
	pCallback->OnUnbufferedSendComplete( hConnection, k_EResultIOFailure, pubData );
	return false;
}

IUnbufferedSendCallback *CNet::CallbackDeleteOnCompletion()
{
	static CUnbufferedSendCallbackDeleteOnComplete s_callback;
	return &s_callback;
}

bool CNet::BIsSendBlocked( HConnection hConnection )
{
	ZPROF_SCOPE( "CNet::BIsSendBlocked", Network );
	return Forward( hConnection, &CNetConnection::BIsSendBlocked );
}

bool CNet::BHasQueuedSends( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::BHasQueuedSends );
}

bool CNet::BTransmitFile( HConnection hConnection, int, uint64 )
{
	ExpectTCP( hConnection );
	return false;
}

bool CNet::BReceiveFile( HConnection hConnection, int, uint64 )
{
	ExpectTCP( hConnection );
	return false;
}

bool CNet::AsyncDisconnect( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::AsyncDisconnect );
}

bool CNet::ImmediateDisconnect( HConnection hConnection )
{
	return BQueueForConnection< "CNetConnectionImmediateDisconnectWorkItem" >(
		hConnection, k_cTwoPasses, []( CNetConnection *pConnection ) { pConnection->NotifyDisconnect( k_EResultOK ); } );
}

bool CNet::DestroyConnection( HConnection hConnection )
{
	return BQueueForConnection< "CNetConnectionDestroyWorkItem" >( hConnection, k_cTwoPasses, DestroyNetConnection );
}

bool CNet::BStartDisconnect( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::BStartDisconnect );
}

bool CNet::NotifyDisconnect( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::NotifyDisconnect, k_EResultOK );
}

bool CNet::DestroyConnectionNow( HConnection hConnection )
{
	return Forward( hConnection, DestroyNetConnection );
}

bool CNet::CloseSocket( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::CloseSocket );
}

bool CNet::BRemoveConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback )
{
	Assert( pConnectionCallback );
	return pConnectionCallback && Forward( hConnection, &CNetConnection::BRemoveConnectionCallback, pConnectionCallback );
}

bool CNet::BRemoveSSLConnectionCallback( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::BRemoveSSLConnectionCallback );
}

IConnectionCallback *CNet::ReplaceConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback )
{
	Assert( pConnectionCallback );
	return pConnectionCallback ? Forward( hConnection, &CNetConnection::ReplaceConnectionCallback, pConnectionCallback ) : NULL;
}

bool CNet::BIsConnected( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::BIsConnected );
}

EConnectionMode CNet::GetConnectionMode( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::GetConnectionMode );
}

uint32 CNet::GetNetFlags( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::GetNetFlags );
}

const netadr_t &CNet::GetRemoteAddress( HConnection hConnection )
{
	CNetConnection *pConnection = GetNetConnection( hConnection );
	return pConnection ? pConnection->GetRemoteAddress() : k_adrEmpty;
}

const netadr_t &CNet::GetLocalAddress( HConnection hConnection )
{
	CNetConnection *pConnection = GetNetConnection( hConnection );
	return pConnection ? pConnection->GetLocalAddress() : k_adrEmpty;
}

int CNet::GetConnectionPriority( HConnection hConnection )
{
	CNetConnection *pConnection = GetNetConnection( hConnection );
	return pConnection ? pConnection->GetPriority() : eNetQOSLevelMedium;
}

bool CNet::SetConnectionPriority( HConnection hConnection, int nPriority )
{
	return Forward( hConnection, &CNetConnection::SetPriority, nPriority );
}

void CNet::SetConnectionContext( HConnection hConnection, uint64 ulContext )
{
	Forward( hConnection, &CNetConnection::SetContext, ulContext );
}

bool CNet::BGetConnectionContext( HConnection hConnection, uint64 *pulContext )
{
	Assert( pulContext );
	return pulContext && Forward( hConnection, [=]( CNetConnection *pConnection ) { *pulContext = pConnection->GetContext(); } );
}

bool CNet::SetRecvChunkSize( HConnection hConnection, int cubChunk )
{
	return Forward( hConnection, &CNetConnection::SetRecvChunkSize, cubChunk );
}

const char *CNet::GetDisconnectText( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::GetDisconnectText );
}

CSTime CNet::GetLastPollTime( HConnection hConnection )
{
	ExpectTCP( hConnection );
	CTCPConnection *pConnection = CTCPConnection::Find( hConnection );
	return pConnection ? pConnection->GetLastPollTime() : CSTime();
}

bool CNet::BSetLingerOff( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::BSetLingerOff );
}

bool CNet::Test_FakeConnectionTimeout( HConnection hConnection )
{
	return Forward( hConnection, &CNetConnection::Test_FakeConnectionTimeout );
}

#include "clientdll/ipc/proxycall.h"

#include "clientdll/engine/tavokclient.h"

#include <algorithm>

CProxyCall::CProxyCall( const ProxyTarget_t &target, uint32 unFunctionID, const char *pchMethod )
	: m_target( target ), m_pchMethod( pchMethod )
{
	m_bufRequest.SetExternalBuffer( m_rgubRequest, sizeof( m_rgubRequest ), 0, CUtlBuffer::EXTERNAL_GROWABLE );
	m_bufRequest.PutUnsignedChar( k_EClientCommandInterface );
	m_bufRequest.PutUnsignedChar( target.m_nInterfaceID );
	m_bufRequest.PutInt( target.m_hUser );
	m_bufRequest.PutUnsignedInt( unFunctionID );
}

CProxyCall::~CProxyCall()
{
	// A thread keeps its last 2,000 replies. A few dozen whole files among them would exhaust a 32-bit process.
	if ( !m_bKeepReply )
		m_pbufReply->Purge();
}

void CProxyCall::PutBytes( const void *pvData, int32 cub )
{
	m_bufRequest.Put( pvData, cub );
}

void CProxyCall::PutString( const char *pchString )
{
	IPCWriteString( m_bufRequest, pchString );
}

void CProxyCall::PutStrings( const IPCStringList_t *pList )
{
	IPCWriteStringArray( m_bufRequest, pList );
}

void CProxyCall::PutMessage( const google::protobuf::MessageLite *pMessage )
{
	IPCWriteProtobuf( m_bufRequest, pMessage );
}

void CProxyCall::PutFormatArgs( const char *pchFormat, va_list args )
{
	IPCWriteFormatArgs( pchFormat, args, m_bufRequest );
}

void CProxyCall::PutCount( int32 cElements )
{
	m_bufRequest.PutInt( std::max( cElements, 0 ) );
}

void CProxyCall::PutElements( const void *pvElements, int32 cElements, int32 cubElement )
{
	if ( cElements <= 0 )
		return;

	int64 cub = int64( cElements ) * cubElement;
	int64 cubNeeded = m_bufRequest.TellPut() + cub + k_cubAfterBulk;
	if ( pvElements && cubNeeded <= k_cubLongestFrame && m_bufRequest.EnsureCapacity( int( cubNeeded ) ) )
		m_bufRequest.Put( pvElements, int( cub ) );
	else
		m_bRequestComplete = false;
}

CProxyCall::OutBuffer_t CProxyCall::PutCapacity( void *pvData, int32 cElements, int32 cubElement )
{
	cElements = std::clamp( cElements, 0, k_cubMaxOutBuffer / cubElement );
	m_bufRequest.PutInt( cElements );
	return { pvData, cElements, cubElement };
}

void CProxyCall::Send()
{
	if ( !m_bRequestComplete || !m_bufRequest.IsValid() )
		return;

	m_pbufReply = &GTavokClient().CallInterfaceFunction( m_target.m_hPipe, m_bufRequest, m_target.m_pchInterface, m_pchMethod );
	if ( m_pbufReply->TellPut() == 0 )
		return;  // the pipe has reported why

	bool bIsReply = m_pbufReply->GetUnsignedChar() == k_EClientCommandInterface;
	AssertAs( bIsReply, "bufRet.GetUint8() == k_EClientCommandInterface" );
	if ( !bIsReply )
		m_pbufReply->Purge();
}

void CProxyCall::GetBytes( void *pvData, int32 cub )
{
	m_pbufReply->Get( pvData, cub );
}

const char *CProxyCall::GetString()
{
	const char *pchString;
	IPCReadString( *m_pbufReply, &pchString );
	m_bKeepReply |= pchString != NULL;
	return pchString;
}

void CProxyCall::GetOut( const char **ppchString )
{
	const char *pchString = GetString();
	if ( ppchString )
		*ppchString = pchString;
}

void CProxyCall::GetBuffer( const OutBuffer_t &buffer, int64 cElements )
{
	IPCReadBuffer(
		*m_pbufReply, buffer.m_pvData, int32( std::clamp< int64 >( cElements, 0, buffer.m_cElements ) ) * buffer.m_cubElement );
}

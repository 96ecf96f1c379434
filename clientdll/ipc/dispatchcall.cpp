#include "clientdll/ipc/dispatchcall.h"

#include "clientdll/ipc/wirelimits.h"
#include "common/ipc/ipcprotocol.h"

#include <algorithm>
#include <google/protobuf/message_lite.h>
#include <stdlib.h>

CCallBlock::~CCallBlock()
{
	free( m_pvOwned );
}

CDispatchCall::CDispatchCall( const char *pchInterface, CUtlBuffer &bufRequest, CUtlBuffer &bufReply )
	: m_pchInterface( pchInterface ), m_bufRequest( bufRequest ), m_bufReply( bufReply )
{}

CDispatchCall::~CDispatchCall()
{
	if ( m_bTraced )
		IPCSpewEndCall();

	// A reply that ran out of memory halfway would report success without its data.
	if ( !m_bufReply.IsValid() )
		m_bufReply.Clear();

	// Alone, the trailer reads as a reply whose result is 0.
	m_bufReply.PutUnsignedChar( k_EClientCommandInterface );
	m_bufReply.PutUnsignedInt( 0 );
}

void CDispatchCall::Begin( const char *pchMethod )
{
	m_bTraced = IPCSpewBeginCall( m_pchInterface, pchMethod );
}

bool CDispatchCall::BTraces( ETraceMask eMask )
{
	if ( m_bTraced && eMask == k_ETraceSecret )
		IPCSpewSecret();
	return m_bTraced && eMask == k_ETracePlain;
}

bool CDispatchCall::BGetBytes( void *pvData, int32 cub )
{
	return m_bufRequest.Get( pvData, cub );
}

const char *CDispatchCall::GetString( ETraceMask eMask )
{
	const char *pchString;
	IPCReadString( m_bufRequest, &pchString );
	if ( BTraces( eMask ) )
		IPCSpewArg( pchString );
	return pchString;
}

IPCStringList_t CDispatchCall::GetStrings( CUtlMemory< const char * > &storage )
{
	IPCStringList_t list;
	IPCReadStringArray( m_bufRequest, &list, storage );
	if ( m_bTraced )
		IPCSpewAppend( "data(8 bytes), " );
	return list;
}

void CDispatchCall::GetMessage( google::protobuf::MessageLite &message )
{
	IPCReadProtobuf( m_bufRequest, &message );
	if ( m_bTraced )
		IPCSpewProtobuf( int32( message.ByteSizeLong() ) );
}

void CDispatchCall::GetElements( CCallBlock &block, int32 cubElement, int32 cubAlignment )
{
	int64 cub = int64( block.m_cElements ) * cubElement;
	const void *pvElements = IPCReadInPlace( m_bufRequest, cub );
	if ( !pvElements )
		block.m_cElements = 0;
	else if ( uintptr_t( pvElements ) % cubAlignment == 0 )
		block.m_pvData = const_cast< void * >( pvElements );
	else if ( BAllocate( block, cub ) )
		memcpy( block.m_pvData, pvElements, cub );
}

void CDispatchCall::GetCapacity( CCallBlock &block, int32 cubElement, uint32 unFlags, int32 cubResult )
{
	block.m_cElements = std::max( Get< int32 >(), 0 );
	block.m_cubCounted = unFlags & k_EOutBufferInBytes ? 1 : cubElement;

	int64 cub = int64( block.m_cElements ) * block.m_cubCounted;
	int64 cWholeElements = ( cub + cubElement - 1 ) / cubElement + ( unFlags & k_EOutBufferNeverNull ? 1 : 0 );
	if ( cub > k_cubMaxOutBuffer )
		m_bRefused = true;
	else if ( cWholeElements > 0 && ( unFlags & k_EOutBufferInReply ) )
		ReserveInReply( block, int32( cWholeElements ), cubResult );
	else if ( cWholeElements > 0 )
		BAllocate( block, cWholeElements * cubElement );
}

void CDispatchCall::ReserveInReply( CCallBlock &block, int32 cub, int32 cubResult )
{
	int32 iData = m_bufReply.TellPut() + sizeof( k_EClientCommandInterface ) + cubResult;
	if ( m_bufReply.EnsureCapacity( iData + cub + k_cubAfterBulk ) )
		block.m_pvData = memset( static_cast< uint8 * >( m_bufReply.Base() ) + iData, 0, cub );
	else
		m_bRefused = true;
}

// calloc, because a large block comes zeroed from the system and costs only the pages that the method touches.
bool CDispatchCall::BAllocate( CCallBlock &block, int64 cub )
{
	block.m_pvData = block.m_pvOwned = calloc( 1, size_t( cub ) );
	m_bRefused |= !block.m_pvData;
	return block.m_pvData != NULL;
}

void CDispatchCall::BeginReply( const char *pchTrace )
{
	m_bufReply.PutUnsignedChar( k_EClientCommandInterface );
	if ( m_bTraced )
		IPCSpewAppend( pchTrace );
}

void CDispatchCall::PutNoResult()
{
	BeginReply( ")" );
}

void CDispatchCall::PutBytes( const void *pvData, int32 cub )
{
	m_bufReply.Put( pvData, cub );
}

void CDispatchCall::Put( const char *pchString, ETraceMask eMask )
{
	IPCWriteString( m_bufReply, pchString );
	if ( BTraces( eMask ) )
		IPCSpewArg( pchString );
}

void CDispatchCall::PutFixedText( const char *pchBuffer, int32 cchBuffer, ETraceMask eMask )
{
	PutBytes( pchBuffer, cchBuffer );
	TraceElements( pchBuffer, cchBuffer, eMask );
}

void CDispatchCall::PutBlock( CCallBlock &block, int64 cElements )
{
	int32 cub = int32( std::clamp< int64 >( cElements, 0, block.m_cElements ) ) * block.m_cubCounted;
	if ( !block.m_pvOwned )  // it lies in the reply, or is empty
		return m_bufReply.SeekPut( CUtlBuffer::SEEK_CURRENT, cub );

	m_bufReply.EnsureCapacity( int( std::min< int64 >( int64( m_bufReply.TellPut() ) + cub + k_cubAfterBulk, INT32_MAX ) ) );
	m_bufReply.Put( block.m_pvData, cub );
}

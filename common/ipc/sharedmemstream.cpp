#include "common/ipc/sharedmemstream.h"

#include "common/ipc/sharedobjects.h"
#include "core0/strtools.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
constexpr uint32 k_cubLeastCapacity = 512;
constexpr uint32 k_cChunksPerRing = 25;

struct ObjectName_t
{
	ObjectName_t( const char *pchStream, const char *pchSuffix )
	{
		Q_snprintf( m_rgch, sizeof( m_rgch ), "%s_%s", pchStream, pchSuffix );
	}
	char m_rgch[256];
};

// Passes an object through, and logs if it could not be opened.
template < class T >
T *LogIfMissing( T *pObject, const char *pchFailure, const ObjectName_t &name )
{
	if ( !pObject )
		Msg( "%s %s\n", pchFailure, name.m_rgch );
	return pObject;
}
}  // namespace

// An offset may equal the capacity; the next copy then starts at 0.
struct CSharedMemStream::RingHeader_t
{
	uint8 *Data() { return reinterpret_cast< uint8 * >( this + 1 ); }

	// Other processes can change the header at any moment, and the count is read without the mutex.
	RingHeader_t Load()
	{
		return { Field( m_nReadOffset ), Field( m_nWriteOffset ), Field( m_cubCapacity ), Field( m_cubStored ) };
	}
	void Store( const RingHeader_t &header )
	{
		Field( m_nReadOffset ).store( header.m_nReadOffset, std::memory_order_relaxed );
		Field( m_nWriteOffset ).store( header.m_nWriteOffset, std::memory_order_relaxed );
		Field( m_cubCapacity ).store( header.m_cubCapacity, std::memory_order_relaxed );
		Field( m_cubStored ).store( header.m_cubStored, std::memory_order_relaxed );
	}
	static std::atomic_ref< uint32 > Field( uint32 &unField ) { return std::atomic_ref( unField ); }

	uint32 m_nReadOffset;
	uint32 m_nWriteOffset;
	uint32 m_cubCapacity;
	uint32 m_cubStored;
};

CSharedMemStream::CSharedMemStream( const char *pchName, uint32 cubCapacity, uint32 unTimeoutMs )
	: m_cubBuffer( std::max( cubCapacity, k_cubLeastCapacity ) ), m_cubChunk( m_cubBuffer / k_cChunksPerRing ),
	  m_unTimeoutMs( unTimeoutMs )
{
	static_assert( sizeof( RingHeader_t ) == 16 );
	m_vecReadAhead.SetCount( m_cubChunk );

	// The first process holds the mutex from the start, so nobody sees a ring that is half set up.
	bool bCreator = false;
	m_pMutex.reset( IPC::CreateMutex( ObjectName_t( pchName, "mutex" ).m_rgch, true, &bCreator ) );
	if ( m_pMutex && ( bCreator || m_pMutex->Wait( m_unTimeoutMs ) ) )
	{
		m_pHeader = OpenRing( pchName, bCreator );
		m_pMutex->Release();
	}

	// Our handle would keep a mutex alive that a dead process has left locked.
	if ( !m_pHeader )
		m_pMutex.reset();
}

CSharedMemStream::~CSharedMemStream() = default;

CSharedMemStream::RingHeader_t *CSharedMemStream::OpenRing( const char *pchName, bool bCreator )
{
	const ObjectName_t written( pchName, "written" ), avail( pchName, "avail" ), mem( pchName, "mem" );
	m_pDataWritten.reset( LogIfMissing( IPC::CreateEvent( written.m_rgch, false, false, NULL ),
		bCreator ? "Failed creating write event" : "Failed creating write event for", written ) );
	if ( !m_pDataWritten )
		return NULL;

	m_pSpaceAvail.reset(
		LogIfMissing( IPC::CreateEvent( avail.m_rgch, false, false, NULL ), "Failed creating read event", avail ) );
	if ( !m_pSpaceAvail )
		return NULL;

	m_pMapFile.reset(
		LogIfMissing( IPC::CreateSharedMem( mem.m_rgch, sizeof( RingHeader_t ) + m_cubBuffer, IPC::k_ESharedMemReadWrite ),
			bCreator ? "Failed mapping view for" : "Failed creating file mapping", mem ) );
	if ( !m_pMapFile )
		return NULL;

	RingHeader_t *pHeader = static_cast< RingHeader_t * >( m_pMapFile->GetView() );
	if ( bCreator )
	{
		memset( pHeader->Data(), 0, m_cubBuffer );
		pHeader->Store( { 0, 0, m_cubBuffer, 0 } );
	}
	return pHeader;
}

uint32 CSharedMemStream::GetDataAvailable()
{
	return m_pHeader ? std::min( m_pHeader->Load().m_cubStored, m_cubBuffer ) : 0;
}

uint32 CSharedMemStream::GetSpaceAvailable()
{
	return m_pHeader ? m_cubBuffer - GetDataAvailable() : 0;
}

// The caller holds the mutex, and works on this copy only.
CSharedMemStream::RingHeader_t CSharedMemStream::ReadCheckedHeader()
{
	RingHeader_t header = m_pHeader->Load();
	if ( header.m_cubCapacity != m_cubBuffer ||
		std::max( { header.m_nReadOffset, header.m_nWriteOffset, header.m_cubStored } ) > m_cubBuffer )
	{
		header = { 0, 0, m_cubBuffer, 0 };
		m_pHeader->Store( header );
	}
	return header;
}

// Waits until the ring has room for cub bytes or, for a reader, holds that many. On success the caller holds the mutex.
bool CSharedMemStream::BLockWhenReady( bool bWriting, uint32 cub, RingHeader_t &header )
{
	while ( m_pMutex->Wait( m_unTimeoutMs ) )
	{
		header = ReadCheckedHeader();
		if ( ( bWriting ? m_cubBuffer - header.m_cubStored : header.m_cubStored ) >= cub )
			return true;

		m_pMutex->Release();
		if ( !( bWriting ? m_pSpaceAvail : m_pDataWritten )->Wait( m_unTimeoutMs ) )
		{
			Msg( bWriting ? "Timed out waiting for mutex in PutInternal()\n" : "Timed out waiting for mutex in GetInternal()\n" );
			return false;
		}
	}
	Msg( bWriting ? "m_pMutex->Wait() failed in ShMemStream::PutInternal\n" : "Failed to take mutex in GetInternal()\n" );
	return false;
}

bool CSharedMemStream::PutInternal( const uint8 *pubSource, uint32 cub )
{
	RingHeader_t header;
	if ( !BLockWhenReady( true, cub, header ) )
		return false;

	const uint32 cubBeforeEnd = std::min( cub, m_cubBuffer - header.m_nWriteOffset );
	memcpy( m_pHeader->Data() + header.m_nWriteOffset, pubSource, cubBeforeEnd );
	memcpy( m_pHeader->Data(), pubSource + cubBeforeEnd, cub - cubBeforeEnd );
	header.m_nWriteOffset = cubBeforeEnd < cub ? cub - cubBeforeEnd : header.m_nWriteOffset + cub;
	header.m_cubStored += cub;
	m_pHeader->Store( header );

	m_pDataWritten->Set();
	m_pMutex->Release();
	return true;
}

// The read-ahead buffer is empty when this is called.
bool CSharedMemStream::GetInternal( uint8 *pubDest, uint32 cub )
{
	RingHeader_t header;
	if ( !BLockWhenReady( false, cub, header ) )
		return false;

	const uint32 cubTaken = std::min( m_cubChunk, header.m_cubStored );
	uint8 *pubTaken = cubTaken > cub ? m_vecReadAhead.Base() : pubDest;
	const uint32 cubBeforeEnd = std::min( cubTaken, m_cubBuffer - header.m_nReadOffset );
	memcpy( pubTaken, m_pHeader->Data() + header.m_nReadOffset, cubBeforeEnd );
	memcpy( pubTaken + cubBeforeEnd, m_pHeader->Data(), cubTaken - cubBeforeEnd );
	header.m_nReadOffset = cubBeforeEnd < cubTaken ? cubTaken - cubBeforeEnd : header.m_nReadOffset + cubTaken;
	header.m_cubStored -= cubTaken;
	m_pHeader->Store( header );

	m_pSpaceAvail->Set();
	m_pMutex->Release();

	if ( pubTaken != pubDest )
	{
		memcpy( pubDest, pubTaken, cub );
		m_nReadAheadPos = cub;
		m_nReadAheadEnd = cubTaken;
	}
	return true;
}

uint32 CSharedMemStream::Put( const void *pvSource, uint32 cub )
{
	ZPROF_SCOPE( "CSharedMemStream::Put()", IPC );
	uint32 cubDone = 0;
	while ( m_pHeader && cubDone < cub )
	{
		const uint32 cubPiece = std::min( cub - cubDone, m_cubChunk );
		if ( !PutInternal( static_cast< const uint8 * >( pvSource ) + cubDone, cubPiece ) )
			break;
		cubDone += cubPiece;
	}
	return cubDone;
}

uint32 CSharedMemStream::Get( void *pvDest, uint32 cub )
{
	ZPROF_SCOPE( "CSharedMemStream::Get()", IPC );
	uint8 *pubDest = static_cast< uint8 * >( pvDest );
	uint32 cubDone = std::min( cub, m_nReadAheadEnd - m_nReadAheadPos );
	std::copy_n( m_vecReadAhead.Base() + m_nReadAheadPos, cubDone, pubDest );
	m_nReadAheadPos += cubDone;

	while ( m_pHeader && cubDone < cub )
	{
		const uint32 cubPiece = std::min( cub - cubDone, m_cubChunk );
		if ( !GetInternal( pubDest + cubDone, cubPiece ) )
			break;
		cubDone += cubPiece;
	}
	return cubDone;
}

bool CSharedMemStream::Clear( uint32 cubExpected )
{
	ZPROF_SCOPE( "CSharedMemStream::Clear()", IPC );
	if ( !m_pHeader )
		return false;
	if ( !m_pMutex->Wait( m_unTimeoutMs ) )
	{
		Msg( "Warning: Blocking wait on mutex failed in Clear: %d\n", m_pMutex->GetError() );
		return false;
	}

	const bool bClear = cubExpected == 0 || cubExpected == ReadCheckedHeader().m_cubStored;
	if ( bClear )
	{
		m_pHeader->Store( { 0, 0, m_cubBuffer, 0 } );
		m_pSpaceAvail->Set();
	}
	m_pMutex->Release();
	return bClear;
}

bool CSharedMemStream::WaitForData()
{
	while ( GetDataAvailable() == 0 )
	{
		if ( !m_pHeader || !m_pDataWritten->Wait( m_unTimeoutMs ) )
			return false;
	}
	return true;
}

DEFINE_VALIDATE( CSharedMemStream, m_vecReadAhead, m_pSpaceAvail, m_pMutex, m_pDataWritten, m_pMapFile )

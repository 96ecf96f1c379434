#include "core1/mempool.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core0/strtools.h"
#include "core0/validator.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace
{
// As wide as a pointer, so that the block behind it is aligned for one.
typedef uintptr_t Marker_t;
constexpr Marker_t k_nMemPoolMagic_Free = 0xEEEEEEEE;
constexpr Marker_t k_nMemPoolMagic_InUse = 0xAAAAAAAA;

constinit std::atomic< CMemoryPool::ReportFunc_t > s_pfnReport = NULL;

// Markers and links are copied in and out, since a block may lie at any address.
Marker_t GetMarker( const uint8 *pubBlock )
{
	Marker_t marker;
	memcpy( &marker, pubBlock - sizeof( marker ), sizeof( marker ) );
	return marker;
}

void SetMarker( uint8 *pubBlock, Marker_t marker )
{
	memcpy( pubBlock - sizeof( marker ), &marker, sizeof( marker ) );
}

void PushFreeBlock( uint8 *&pubHead, uint8 *pubBlock )
{
	SetMarker( pubBlock, k_nMemPoolMagic_Free );
	memcpy( pubBlock, &pubHead, sizeof( pubHead ) );
	pubHead = pubBlock;
}

uint8 *PopFreeBlock( uint8 *&pubHead )
{
	uint8 *pubBlock = pubHead;
	AssertAs( GetMarker( pubBlock ) == k_nMemPoolMagic_Free, "k_nMemPoolMagic_Free == *(( (int *) returnBlock) - 1)" );
	SetMarker( pubBlock, k_nMemPoolMagic_InUse );
	memcpy( &pubHead, pubBlock, sizeof( pubHead ) );
	return pubBlock;
}
}  // namespace

void CMemoryPool::SetErrorReportFunc( ReportFunc_t pfnReport )
{
	s_pfnReport = pfnReport;
}

CMemoryPool::CMemoryPool( int nBlockSize, int nBlocksPerBlob, int nGrowMode )
	: m_BlockSize( std::max< int >( nBlockSize, sizeof( m_pHeadOfFreeList ) ) ), m_BlocksPerBlob( std::max( nBlocksPerBlob, 1 ) ),
	  m_GrowMode( nGrowMode )
{
	Assert( nBlocksPerBlob >= 1 );
	Init();
	if ( m_GrowMode == GROW_NONE )
		AddNewBlob();
}

CMemoryPool::~CMemoryPool()
{
	if ( m_BlocksAllocated > 0 )
		ReportLeaks();
	Clear();
}

void CMemoryPool::Init()
{
	m_BlobHead = NULL;
	m_pHeadOfFreeList = NULL;
	m_BlocksAllocated = 0;
	m_PeakAlloc = 0;
	m_NumBlobs = 0;
	m_TotalBlocks = 0;
}

void CMemoryPool::Clear()
{
	while ( m_BlobHead )
		g_pMemAllocTavok->Free( std::exchange( m_BlobHead, m_BlobHead->m_pNext ) );
	Init();
}

void CMemoryPool::AddNewBlob()
{
	if ( m_GrowMode == GROW_NONE && m_NumBlobs > 0 )
	{
		AssertMsg( false, "CMemoryPool::AddNewBlob: mode == GROW_NONE" );
		return;
	}

	int64 cBlocks = int64( m_BlocksPerBlob ) * ( m_GrowMode == GROW_FAST ? m_NumBlobs + 1 : 1 );
	int64 cubStride = int64( m_BlockSize ) + sizeof( Marker_t );
	int64 cubBlob = sizeof( Blob_t ) + cBlocks * cubStride;
	Blob_t *pBlob = static_cast< Blob_t * >( cubBlob <= INT32_MAX ? g_pMemAllocTavok->TryAlloc( cubBlob ) : NULL );
	if ( !pBlob && m_GrowMode == GROW_UNTIL_OUT )
		return;
	AssertFatal( pBlob );
	if ( !pBlob )
		Error( "CMemoryPool::Alloc: ran out of memory\n" );

	pBlob->m_pNext = std::exchange( m_BlobHead, pBlob );
	m_NumBlobs++;
	m_TotalBlocks += cBlocks;

	// From the back, so that they are handed out in the order of their addresses.
	uint8 *pubFirstBlock = reinterpret_cast< uint8 * >( pBlob + 1 ) + sizeof( Marker_t );
	for ( int iBlock = cBlocks - 1; iBlock >= 0; iBlock-- )
		PushFreeBlock( m_pHeadOfFreeList, pubFirstBlock + iBlock * cubStride );
}

void *CMemoryPool::Alloc( size_t amount )
{
	if ( amount > static_cast< size_t >( m_BlockSize ) )
		return NULL;
	if ( !m_pHeadOfFreeList && m_GrowMode != GROW_NONE )
		AddNewBlob();
	if ( !m_pHeadOfFreeList )
		return NULL;

	m_PeakAlloc = std::max( m_PeakAlloc, ++m_BlocksAllocated );
	return PopFreeBlock( m_pHeadOfFreeList );
}

void CMemoryPool::Free( void *pMem )
{
	uint8 *pubBlock = static_cast< uint8 * >( pMem );
	if ( !pubBlock )
		return;
	AssertAsOrReturn( GetMarker( pubBlock ) == k_nMemPoolMagic_InUse, "k_nMemPoolMagic_InUse == *(( (int *) pMem) - 1)" );

	m_BlocksAllocated--;
	PushFreeBlock( m_pHeadOfFreeList, pubBlock );
}

void CMemoryPool::ReportLeaks() const
{
	if ( ReportFunc_t pfnReport = s_pfnReport )
		pfnReport( "Memory leak: mempool blocks left in memory: %d\n", m_BlocksAllocated );
}

void CMemoryPool::PrintStats() const
{
	Msg( "Block size: %s\tAlloc'd: %d (peak: %d)\tNum blobs: %d (%s)\n", Q_pretifymem( m_BlockSize, 2, true ), m_BlocksAllocated,
		m_PeakAlloc, m_NumBlobs, Q_pretifymem( double( m_BlockSize ) * m_TotalBlocks, 2, true ) );
}

void CMemoryPool::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CMemoryPool", this, pchName );
	for ( Blob_t *pBlob = m_BlobHead; pBlob; pBlob = pBlob->m_pNext )
		validator.ClaimMemory( pBlob );
}

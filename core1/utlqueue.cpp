#include "core1/utlqueue.h"

#include "core0/memalloc.h"

#include <algorithm>
#include <bit>
#include <string.h>

static constexpr int k_nMinCapacity = 8;

void CUtlQueueBaseImpl::EnsureCapacity( int nCount, void **ppRetiredMemory )
{
	if ( nCount <= Capacity() )
		return;
	uint32 nNewCapacity = std::bit_ceil< uint32 >( std::max( nCount, k_nMinCapacity ) );
	uint64 cubNew = uint64( nNewCapacity ) * m_cubElement;
	if ( cubNew > INT32_MAX )
		Error( "Out of memory: %u elements of %u bytes\n", nNewCapacity, m_cubElement );

	// Every element keeps its sequence number. In the old ring, the elements are in up to two runs: one up to the end, and one
	// from the start. Each run stays together in the new ring, because its size is a multiple of the old one.
	int nPreSplit = std::min< int >( Count(), Capacity() - ( m_iHead & m_nCapacityMask ) );
	int nPostSplit = Count() - nPreSplit;
	const uint8 *pubOldHead = Slot( m_iHead );
	uint8 *pubOld = std::exchange( m_pubData, static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cubNew ) ) );
	m_nCapacityMask = nNewCapacity - 1;
	if ( !IsEmpty() )
	{
		memcpy( Slot( m_iHead ), pubOldHead, nPreSplit * m_cubElement );
		memcpy( Slot( Step( m_iHead, nPreSplit ) ), pubOld, nPostSplit * m_cubElement );
	}

	if ( ppRetiredMemory )
		*ppRetiredMemory = pubOld;
	else
		FreeRetiredMemory( pubOld );
}

void CUtlQueueBaseImpl::FreeRetiredMemory( void *pRetired )
{
	g_pMemAllocTavok->Free( pRetired );
}

// Moves all elements between the gap and one end by one place, to close the gap. nStep is the direction from the gap to that end.
void CUtlQueueBaseImpl::CloseGap( int iGap, int &iEnd, int nStep )
{
	for ( int i = iGap; i != iEnd; i = Step( i, nStep ) )
		memcpy( Slot( i ), Slot( Step( i, nStep ) ), m_cubElement );
	iEnd = Step( iEnd, -nStep );
}

bool CUtlQueueBaseImpl::BCheckRemovable( int iSequence ) const
{
	Assert( IsValidIndex( iSequence ) );
	if ( !IsValidIndex( iSequence ) )
		return false;
	if ( iSequence == m_iHead || iSequence == m_iTail )
		return true;
	Assert( m_bAllowUnstableRemoval );
	return m_bAllowUnstableRemoval;
}

void CUtlQueueBaseImpl::Remove( int iSequence )
{
	if ( m_iHead == m_iTail )
		RemoveAll();
	else if ( Distance( m_iHead, iSequence ) < Count() / 2 )
		CloseGap( iSequence, m_iHead, -1 );
	else
		CloseGap( iSequence, m_iTail, 1 );
}

void CUtlQueueBaseImpl::Swap( CUtlQueueBaseImpl &other )
{
	std::swap( m_nCapacityMask, other.m_nCapacityMask );
	std::swap( m_iHead, other.m_iHead );
	std::swap( m_iTail, other.m_iTail );
	std::swap( m_bAllowUnstableRemoval, other.m_bAllowUnstableRemoval );
	std::swap( m_pubData, other.m_pubData );
}

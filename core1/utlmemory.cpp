#include "core1/utlmemory.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"

#include <algorithm>
#include <limits.h>
#include <string.h>

// The rare part of the constructor. It is separate so that constructing an empty container needs only four stores.
void CUtlMemoryBase::Init( int nGrowSize, int nInitSize )
{
	Assert( m_unSizeOfElements > 0 );
	Assert( nGrowSize >= 0 );
	EnsureCapacity( nInitSize );
}

CUtlMemoryBase::CUtlMemoryBase( uint32 unSizeOfElements, void *pMemory, int numElements )
	: m_unSizeOfElements( unSizeOfElements ), m_pMemory( pMemory ), m_nAllocationCount( numElements ), m_nGrowSize( k_nExternal )
{
	Assert( m_unSizeOfElements > 0 );
}

CUtlMemoryBase::CUtlMemoryBase( uint32 unSizeOfElements, const void *pMemory, int numElements )
	: CUtlMemoryBase( unSizeOfElements, const_cast< void * >( pMemory ), numElements )
{
	m_nGrowSize = k_nReadOnly;
}

int64 UtlMemory_CalcNewAllocationCount( int nAllocationCount, int nGrowSize, int64 nNewSize, int nBytesItem )
{
	if ( nGrowSize != 0 )
		return ( ( nNewSize - 1 ) / nGrowSize + 1 ) * nGrowSize;

	int64 nCount = nAllocationCount;
	if ( nCount == 0 )
	{
		AssertMsg( nBytesItem >= 1, "nBytesItem is %d in UtlMemory_CalcNewAllocationCount", nBytesItem );
		nCount = nBytesItem >= 1 ? ( 31 + nBytesItem ) / nBytesItem : 256;
	}
	while ( nCount < nNewSize )
		nCount *= 2;
	return nCount;
}

bool CUtlMemoryBase::BReallocate( int64 numElements )
{
	int64 cub = numElements * m_unSizeOfElements;
	if ( numElements > INT_MAX || cub > INT_MAX )
		return false;
	void *pMemory = g_pMemAllocTavok->TryRealloc( m_pMemory, static_cast< size_t >( cub ) );
	if ( !pMemory )
		return false;
	m_pMemory = pMemory;
	m_nAllocationCount = static_cast< int >( numElements );
	return true;
}

bool CUtlMemoryBase::BTryGrow( int num )
{
	Assert( num > 0 );
	if ( IsExternallyAllocated() )
	{
		Assert( 0 );
		return false;
	}
	int64 nNewSize = int64( m_nAllocationCount ) + std::max( num, 0 );
	return BReallocate( UtlMemory_CalcNewAllocationCount( m_nAllocationCount, m_nGrowSize, nNewSize, m_unSizeOfElements ) );
}

void CUtlMemoryBase::Grow( int num )
{
	if ( !BTryGrow( num ) && !IsExternallyAllocated() )
		Error( "Out of memory: %d more elements of %u bytes beside %d\n", num, m_unSizeOfElements, m_nAllocationCount );
}

bool CUtlMemoryBase::BTryEnsureCapacity( int num )
{
	if ( m_nAllocationCount >= num )
		return true;
	if ( IsExternallyAllocated() )
	{
		Assert( 0 );
		return false;
	}
	return BReallocate( num );
}

void CUtlMemoryBase::EnsureCapacity( int num )
{
	if ( !BTryEnsureCapacity( num ) && !IsExternallyAllocated() )
		Error( "Out of memory: %d elements of %u bytes\n", num, m_unSizeOfElements );
}

void CUtlMemoryBase::Purge()
{
	if ( IsExternallyAllocated() )
		return;
	g_pMemAllocTavok->Free( m_pMemory );
	m_pMemory = NULL;
	m_nAllocationCount = 0;
}

void CUtlMemoryBase::Purge( int numElements, bool bRealloc )
{
	Assert( numElements >= 0 );
	Assert( numElements <= m_nAllocationCount );
	if ( numElements < 0 || numElements > m_nAllocationCount )
		return;
	if ( numElements == 0 )
	{
		Purge();
		return;
	}
	if ( IsExternallyAllocated() || numElements == m_nAllocationCount )
		return;
	if ( bRealloc )
		BReallocate( numElements );
	else
		m_nAllocationCount = numElements;
}

bool CUtlMemoryBase::BTryConvertToOwnedMemory( int nGrowSize )
{
	if ( !IsExternallyAllocated() )
		return true;
	CUtlMemoryBase owned( m_unSizeOfElements, nGrowSize );
	if ( !owned.BTryEnsureCapacity( m_nAllocationCount ) )
		return false;
	if ( m_nAllocationCount > 0 )
		memcpy( owned.m_pMemory, m_pMemory, size_t( m_nAllocationCount ) * m_unSizeOfElements );
	Swap( owned );
	return true;
}

void CUtlMemoryBase::ConvertToOwnedMemory( int nGrowSize )
{
	if ( !BTryConvertToOwnedMemory( nGrowSize ) )
		Error( "Out of memory: %d elements of %u bytes\n", m_nAllocationCount, m_unSizeOfElements );
}

void CUtlMemoryBase::SetExternalBuffer( void *pMemory, int numElements )
{
	Purge();
	m_pMemory = pMemory;
	m_nAllocationCount = numElements;
	m_nGrowSize = k_nExternal;
}

void CUtlMemoryBase::SetExternalBuffer( const void *pMemory, int numElements )
{
	SetExternalBuffer( const_cast< void * >( pMemory ), numElements );
	m_nGrowSize = k_nReadOnly;
}

void CUtlMemoryBase::SetGrowSize( int nSize )
{
	Assert( !IsExternallyAllocated() );
	Assert( nSize >= 0 );
	if ( !IsExternallyAllocated() && nSize >= 0 )
		m_nGrowSize = nSize;
}

void *CUtlMemoryBase::Detach()
{
	m_nAllocationCount = 0;
	return std::exchange( m_pMemory, nullptr );
}

void CUtlMemoryBase::Swap( CUtlMemoryBase &mem )
{
	Assert( m_unSizeOfElements == mem.m_unSizeOfElements );
	std::swap( m_unSizeOfElements, mem.m_unSizeOfElements );
	std::swap( m_pMemory, mem.m_pMemory );
	std::swap( m_nAllocationCount, mem.m_nAllocationCount );
	std::swap( m_nGrowSize, mem.m_nGrowSize );
}

void CUtlMemoryBase::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlMemoryBase", this, pchName );
	if ( !IsExternallyAllocated() )
		validator.ClaimMemory( m_pMemory );
}

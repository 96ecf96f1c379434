#pragma once

// One heap block of equal elements: what every container stands on. It knows the elements' size only;
// CUtlMemory<T> gives it their type. Counts are in elements, and it never runs a constructor.

#include "core0/validator.h"

#include <utility>

class CUtlMemoryBase
{
public:
	// A grow size of 0 doubles; above 0 the block grows in multiples of it.
	explicit CUtlMemoryBase( uint32 unSizeOfElements, int nGrowSize = 0, int nInitSize = 0 )
		: m_unSizeOfElements( unSizeOfElements ), m_nGrowSize( nGrowSize > 0 ? nGrowSize : 0 )
	{
		if ( unSizeOfElements == 0 || nGrowSize < 0 || nInitSize > 0 )
			Init( nGrowSize, nInitSize );
	}

	// Over a block of the caller's, which is never freed or resized here.
	CUtlMemoryBase( uint32 unSizeOfElements, void *pMemory, int numElements );
	CUtlMemoryBase( uint32 unSizeOfElements, const void *pMemory, int numElements );  // read-only
	~CUtlMemoryBase()
	{
		if ( m_pMemory )
			Purge();
	}
	CUtlMemoryBase( const CUtlMemoryBase & ) = delete;
	CUtlMemoryBase &operator=( const CUtlMemoryBase & ) = delete;

	void *Base() { return m_pMemory; }
	const void *Base() const { return m_pMemory; }
	int NumAllocated() const { return m_nAllocationCount; }
	int Count() const { return m_nAllocationCount; }
	bool IsIdxValid( int i ) const { return i >= 0 && i < m_nAllocationCount; }
	bool IsExternallyAllocated() const { return m_nGrowSize < 0; }
	bool IsReadOnly() const { return m_nGrowSize == k_nReadOnly; }

	// Room for at least num more than now, by the growth rule. A caller's block stays as it is. What no
	// 32-bit count holds, or the allocator does not have, ends the process; the Try forms answer false.
	void Grow( int num );
	bool BTryGrow( int num );

	// Room for num in all, and not one more.
	void EnsureCapacity( int num );
	bool BTryEnsureCapacity( int num );

	void Purge();
	// Shrinks to numElements; without bRealloc the block keeps its size and only the count goes down.
	void Purge( int numElements, bool bRealloc = true );

	void ConvertToOwnedMemory( int nGrowSize );
	bool BTryConvertToOwnedMemory( int nGrowSize );
	void SetExternalBuffer( void *pMemory, int numElements );
	void SetExternalBuffer( const void *pMemory, int numElements );
	void SetGrowSize( int nSize );
	void *Detach();  // the caller owns the block from here on
	void Swap( CUtlMemoryBase &mem );

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr int k_nExternal = -1;
	static constexpr int k_nReadOnly = -2;

	void Init( int nGrowSize, int nInitSize );
	bool BReallocate( int64 numElements );

	uint32 m_unSizeOfElements;
	void *m_pMemory = NULL;
	int m_nAllocationCount = 0;
	int m_nGrowSize;
};

// The growth rule: how many elements a block gets that must hold nNewSize of them. 64 bits, so that a
// request beyond the counts shows as what it is.
int64 UtlMemory_CalcNewAllocationCount( int nAllocationCount, int nGrowSize, int64 nNewSize, int nBytesItem );

template < class T >
class CUtlMemory : public CUtlMemoryBase
{
public:
	CUtlMemory() : CUtlMemoryBase( sizeof( T ) ) {}
	explicit CUtlMemory( int nGrowSize, int nInitSize = 0 ) : CUtlMemoryBase( sizeof( T ), nGrowSize, nInitSize ) {}
	CUtlMemory( T *pMemory, int numElements ) : CUtlMemoryBase( sizeof( T ), pMemory, numElements ) {}
	CUtlMemory( const T *pMemory, int numElements ) : CUtlMemoryBase( sizeof( T ), pMemory, numElements ) {}

	T *Base() { return static_cast< T * >( CUtlMemoryBase::Base() ); }
	const T *Base() const { return static_cast< const T * >( CUtlMemoryBase::Base() ); }
	T &operator[]( int i ) { return Base()[i]; }
	const T &operator[]( int i ) const { return Base()[i]; }
	T *Detach() { return static_cast< T * >( CUtlMemoryBase::Detach() ); }
};

// A container's Validate goes on into elements that have one. What a pointer points to is for its owner to claim.
template < class T >
void UtlValidateElement( CValidator &validator, T &element, const char *pchName )
{
	if constexpr ( requires { element.Validate( validator, pchName ); } )
		element.Validate( validator, pchName );
}

template < class Container >
void UtlValidateElements( CValidator &validator, Container &container )
{
	for ( auto &element : container )
		UtlValidateElement( validator, element, "element" );
}

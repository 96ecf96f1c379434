#pragma once

// A growable heap block of equal elements, on which all containers are built. CUtlMemoryBase knows only the size of an
// element, and CUtlMemory<T> adds the type. All counts are in elements. No constructors or destructors are run.

#include "core0/validator.h"

#include <utility>

class CUtlMemoryBase
{
public:
	// With a grow size of 0, the block doubles each time it is full. With a larger one, it grows in multiples of that size.
	explicit CUtlMemoryBase( uint32 unSizeOfElements, int nGrowSize = 0, int nInitSize = 0 )
		: m_unSizeOfElements( unSizeOfElements ), m_nGrowSize( nGrowSize > 0 ? nGrowSize : 0 )
	{
		if ( unSizeOfElements == 0 || nGrowSize < 0 || nInitSize > 0 )
			Init( nGrowSize, nInitSize );
	}

	// These use a block that belongs to the caller. It is never freed or resized.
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

	// Makes room for at least num more elements, by the growth rule. A caller's block stays as it is. If the size is beyond 32
	// bits or there is no memory, Grow and EnsureCapacity end the process, and the BTry functions return false.
	void Grow( int num );
	bool BTryGrow( int num );

	// Makes room for exactly num elements, unless there is room already.
	void EnsureCapacity( int num );
	bool BTryEnsureCapacity( int num );

	void Purge();
	// Shrinks to numElements. Without bRealloc only the count becomes smaller, and the memory stays allocated.
	void Purge( int numElements, bool bRealloc = true );

	void ConvertToOwnedMemory( int nGrowSize );
	bool BTryConvertToOwnedMemory( int nGrowSize );
	void SetExternalBuffer( void *pMemory, int numElements );
	void SetExternalBuffer( const void *pMemory, int numElements );
	void SetGrowSize( int nSize );
	void *Detach();  // returns the block, which now belongs to the caller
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

// The growth rule: returns the number of elements to allocate for a block that must hold nNewSize. The numbers have 64 bits, so
// that a size that is too large can be recognized.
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

// Calls Validate for elements that have it. For an element that is a pointer, the owner of the object must claim it.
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

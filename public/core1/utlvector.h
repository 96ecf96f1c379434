#pragma once

// A growable array that hands its elements out by index. Elements are moved byte for byte when it
// grows and when others are inserted or removed before them: none may point into itself (no
// std::string, no std::function), and a pointer to one is good only until the next insertion.

#include "core0/dbg.h"
#include "core1/utlmemory.h"

#include <limits.h>
#include <new>
#include <string.h>
#include <type_traits>

template < class T >
class CUtlVector
{
public:
	typedef T ElemType_t;

	explicit CUtlVector( int nGrowSize = 0, int nInitSize = 0 ) : m_Memory( nGrowSize, nInitSize ) {}
	CUtlVector( T *pMemory, int numElements ) : m_Memory( pMemory, numElements ) {}  // over a caller's array: a fixed limit
	~CUtlVector() { RemoveAll(); }
	CUtlVector( const CUtlVector & ) = delete;
	CUtlVector &operator=( const CUtlVector & ) = delete;

	int Count() const { return m_Size; }
	T *Base() { return m_Memory.Base(); }
	const T *Base() const { return m_Memory.Base(); }
	T &Element( int i ) { return Base()[i]; }
	const T &Element( int i ) const { return Base()[i]; }
	T &operator[]( int i ) { return Base()[i]; }
	const T &operator[]( int i ) const { return Base()[i]; }
	T *begin() { return Base(); }
	T *end() { return Base() + m_Size; }
	const T *begin() const { return Base(); }
	const T *end() const { return Base() + m_Size; }
	bool IsValidIndex( int i ) const { return i >= 0 && i < m_Size; }
	static int InvalidIndex() { return -1; }

	// Each answers the first new element's index, or -1 when nothing was inserted: a place outside the
	// vector, or no room in a caller's array. An element of this vector may be the source.
	int AddToTail() { return InsertBefore( m_Size ); }
	int AddToTail( const T &src ) { return InsertBefore( m_Size, src ); }
	int InsertBefore( int elem );
	int InsertBefore( int elem, const T &src );
	int AddCountToTail( int num, const T *pToCopy = NULL ) { return InsertCountBefore( m_Size, num, pToCopy ); }
	int InsertCountBefore( int elem, int num, const T *pToCopy = NULL );
	int AddVectorToTail( const CUtlVector &src );
	void SetFromArray( const T *pArray, int size );

	void Remove( int elem );
	void FastRemove( int elem );  // the last element takes its place
	void RemoveCount( int elem, int num );
	bool FindAndRemove( const T &src );
	void RemoveAll();  // keeps the memory
	void Purge();

	int Find( const T &src ) const;  // the first one, or -1
	bool HasElement( const T &src ) const { return Find( src ) != InvalidIndex(); }

	void EnsureCapacity( int num ) { m_Memory.EnsureCapacity( num ); }
	void Swap( CUtlVector &vec )
	{
		m_Memory.Swap( vec.m_Memory );
		std::swap( m_Size, vec.m_Size );
	}
	void Validate( CValidator &validator, const char *pchName ) { m_Memory.Validate( validator, pchName ); }

private:
	bool BOwns( const T *p ) const { return p >= Base() && p < Base() + m_Size; }
	bool BOpenGap( int elem, int num );
	void CloseGap( int elem, int num );

	CUtlMemory< T > m_Memory;
	int m_Size = 0;
};

// Makes room for num elements at elem, not yet constructed.
template < class T >
bool CUtlVector< T >::BOpenGap( int elem, int num )
{
	if ( num > m_Memory.NumAllocated() - m_Size )
	{
		m_Memory.Grow( num - ( m_Memory.NumAllocated() - m_Size ) );
		if ( num > m_Memory.NumAllocated() - m_Size )
			return false;
	}
	T *pGap = Base() + elem;
	memmove( static_cast< void * >( pGap + num ), static_cast< const void * >( pGap ), size_t( m_Size - elem ) * sizeof( T ) );
	m_Size += num;
	return true;
}

template < class T >
void CUtlVector< T >::CloseGap( int elem, int num )
{
	T *pGap = Base() + elem;
	memmove(
		static_cast< void * >( pGap ), static_cast< const void * >( pGap + num ), size_t( m_Size - elem - num ) * sizeof( T ) );
	m_Size -= num;
}

template < class T >
int CUtlVector< T >::InsertBefore( int elem )
{
	return InsertCountBefore( elem, 1 );
}

template < class T >
int CUtlVector< T >::InsertBefore( int elem, const T &src )
{
	if ( BOwns( &src ) )
	{
		Assert( (&src < Base()) || (&src >= (Base() + Count()) ) );
		T copy( src );
		return InsertBefore( elem, copy );
	}
	Assert( (elem == Count()) || IsValidIndex(elem) );
	if ( ( elem != m_Size && !IsValidIndex( elem ) ) || !BOpenGap( elem, 1 ) )
		return InvalidIndex();
	new ( Base() + elem ) T( src );
	return elem;
}

template < class T >
int CUtlVector< T >::InsertCountBefore( int elem, int num, const T *pToCopy )
{
	Assert( (elem == Count()) || IsValidIndex(elem) );
	if ( ( elem != m_Size && !IsValidIndex( elem ) ) || num < 0 )
		return InvalidIndex();
	if ( num == 0 )
		return elem;
	if ( pToCopy && pToCopy + num > Base() && pToCopy < Base() + m_Size )
	{
		Assert( !pToCopy || (pToCopy + num <= Base()) || (pToCopy >= (Base() + Count()) ) );
		CUtlVector vecCopy;
		vecCopy.AddCountToTail( num, pToCopy );
		return InsertCountBefore( elem, num, vecCopy.Base() );
	}
	if ( !BOpenGap( elem, num ) )
		return InvalidIndex();
	for ( int i = 0; i < num; i++ )
	{
		if ( pToCopy )
			new ( Base() + elem + i ) T( pToCopy[i] );
		else
			new ( Base() + elem + i ) T();
	}
	return elem;
}

template < class T >
int CUtlVector< T >::AddVectorToTail( const CUtlVector &src )
{
	Assert( &src != this );
	return AddCountToTail( src.Count(), src.Base() );
}

template < class T >
void CUtlVector< T >::SetFromArray( const T *pArray, int size )
{
	if ( pArray && pArray + size > Base() && pArray < Base() + m_Size )
	{
		Assert( !pArray || (Base() >= (pArray + size)) || (pArray >= (Base() + Count()) ) );
		CUtlVector vecCopy;
		vecCopy.AddCountToTail( size, pArray );
		Swap( vecCopy );
		return;
	}
	RemoveAll();
	AddCountToTail( size, pArray );
}

template < class T >
void CUtlVector< T >::Remove( int elem )
{
	Assert( IsValidIndex(elem) );
	if ( IsValidIndex( elem ) )
		RemoveCount( elem, 1 );
}

template < class T >
void CUtlVector< T >::FastRemove( int elem )
{
	Assert( IsValidIndex(elem) );
	if ( !IsValidIndex( elem ) )
		return;
	Base()[elem].~T();
	m_Size--;
	if ( elem != m_Size )
		memcpy( static_cast< void * >( Base() + elem ), static_cast< const void * >( Base() + m_Size ), sizeof( T ) );
}

template < class T >
void CUtlVector< T >::RemoveCount( int elem, int num )
{
	Assert( elem >= 0 );
	Assert( elem + num <= Count() );
	if ( elem < 0 || num <= 0 || num > m_Size - elem )
		return;
	for ( int i = elem + num; --i >= elem; )
		Base()[i].~T();
	CloseGap( elem, num );
}

template < class T >
int CUtlVector< T >::Find( const T &src ) const
{
	for ( int i = 0; i < m_Size; i++ )
	{
		if ( Base()[i] == src )
			return i;
	}
	return InvalidIndex();
}

template < class T >
bool CUtlVector< T >::FindAndRemove( const T &src )
{
	int elem = Find( src );
	if ( elem == InvalidIndex() )
		return false;
	Remove( elem );
	return true;
}

template < class T >
void CUtlVector< T >::RemoveAll()
{
	if constexpr ( !std::is_trivially_destructible_v< T > )
	{
		for ( int i = m_Size; --i >= 0; )
			Base()[i].~T();
	}
	m_Size = 0;
}

template < class T >
void CUtlVector< T >::Purge()
{
	RemoveAll();
	m_Memory.Purge();
}

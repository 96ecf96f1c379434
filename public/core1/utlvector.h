#pragma once

// A growable array.
//
//	CUtlVector< AppId_t > vecApps;
//	vecApps.AddToTail( nAppID );
//	for ( AppId_t nAppID : vecApps )
//
// Elements are moved with memcpy when the array grows, and when others are inserted or removed in front of them. So an element
// must not contain a pointer to itself (no std::string, no std::function), and pointers and references to elements are valid only
// until the next insertion or removal.

#include "core0/dbg.h"
#include "core1/utlmemory.h"

#include <memory>
#include <string.h>
#include <type_traits>

template < class T >
class CUtlVector
{
public:
	typedef T ElemType_t;

	CUtlVector() = default;
	explicit CUtlVector( int nGrowSize, int nInitSize = 0 ) : m_Memory( nGrowSize, nInitSize ) {}
	CUtlVector( T *pMemory, int numElements )
		: m_Memory( pMemory, numElements ) {}  // uses the caller's array and cannot grow beyond it
	~CUtlVector() { RemoveAll(); }

	// A vector can be moved but not copied by accident. To copy it, use AddVectorToTail or a CCopyableUtlVector.
	CUtlVector( CUtlVector &&other ) { Swap( other ); }
	CUtlVector &operator=( CUtlVector &&other )
	{
		CUtlVector( std::move( other ) ).Swap( *this );
		return *this;
	}

	int Count() const { return m_Size; }
	bool IsEmpty() const { return m_Size == 0; }
	int NumAllocated() const { return m_Memory.NumAllocated(); }
	T *Base() { return m_Memory.Base(); }
	const T *Base() const { return m_Memory.Base(); }
	T &Element( int i ) { return Base()[i]; }
	const T &Element( int i ) const { return Base()[i]; }
	T &operator[]( int i ) { return Base()[i]; }
	const T &operator[]( int i ) const { return Base()[i]; }
	T &Tail() { return Base()[m_Size - 1]; }
	const T &Tail() const { return Base()[m_Size - 1]; }
	T *begin() { return Base(); }
	T *end() { return Base() + m_Size; }
	const T *begin() const { return Base(); }
	const T *end() const { return Base() + m_Size; }
	bool IsValidIndex( int i ) const { return i >= 0 && i < m_Size; }
	static constexpr int InvalidIndex() { return -1; }

	// These return the index of the first new element. They return -1 and insert nothing if the place is outside the vector or a
	// caller's array is full. Without a source, new elements are T(). A source inside this vector works, but asserts.
	int AddToTail() { return InsertBefore( m_Size ); }
	int AddToTail( const T &src ) { return Append( src ); }
	int AddToTail( T &&src ) { return Append( std::move( src ) ); }
	int InsertBefore( int elem ) { return InsertCountBefore( elem, 1 ); }
	int InsertBefore( int elem, const T &src ) { return Insert( elem, src ); }
	int InsertBefore( int elem, T &&src ) { return Insert( elem, std::move( src ) ); }
	int AddCountToTail( int num ) { return InsertCountBefore( m_Size, num ); }
	int AddCountToTail( int num, const T *pToCopy ) { return InsertCountBefore( m_Size, num, pToCopy ); }
	int InsertCountBefore( int elem, int num );
	int InsertCountBefore( int elem, int num, const T *pToCopy );
	int AddVectorToTail( const CUtlVector &src );

	void SetFromArray( const T *pArray, int size );
	void SetCount( int num );  // removes elements at the end, or adds T()

	void Remove( int elem );
	void FastRemove( int elem );  // moves the last element to this place, which changes the order
	void RemoveCount( int elem, int num );
	bool FindAndRemove( const T &src );
	void RemoveAll();  // keeps the memory
	void Purge();

	int Find( const T &src ) const;  // returns the first index, or -1
	bool HasElement( const T &src ) const { return Find( src ) != InvalidIndex(); }

	void EnsureCapacity( int num ) { m_Memory.EnsureCapacity( num ); }
	void Swap( CUtlVector &vec )
	{
		m_Memory.Swap( vec.m_Memory );
		std::swap( m_Size, vec.m_Size );
	}

	// Claims the memory, and calls Validate for elements that have it.
	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CUtlVector", this, pchName );
		m_Memory.Validate( validator, "m_Memory" );
		UtlValidateElements( validator, *this );
	}

private:
	bool BOwns( const T *p ) const { return uintptr_t( p ) - uintptr_t( Base() ) < m_Size * sizeof( T ); }
	template < class U >
	int Append( U &&src );
	template < class U >
	int Insert( int elem, U &&src );
	bool BOpenGap( int elem, int num );
	void CloseGap( int elem, int num );

	CUtlMemory< T > m_Memory;
	int m_Size = 0;
};

// A vector that can be copied, for members of structs that are copied as a whole.
template < class T >
class CCopyableUtlVector : public CUtlVector< T >
{
public:
	using CUtlVector< T >::CUtlVector;
	CCopyableUtlVector( const CCopyableUtlVector &other ) : CUtlVector< T >() { this->AddVectorToTail( other ); }
	CCopyableUtlVector( CCopyableUtlVector && ) = default;
	CCopyableUtlVector &operator=( CCopyableUtlVector other )
	{
		this->Swap( other );
		return *this;
	}
};

// Makes room for num elements at elem, without constructing them.
template < class T >
bool CUtlVector< T >::BOpenGap( int elem, int num )
{
	Assert( (elem == Count()) || IsValidIndex(elem) );
	if ( elem < 0 || elem > m_Size || num < 0 )
		return false;
	if ( num > NumAllocated() - m_Size )
	{
		m_Memory.Grow( num - ( NumAllocated() - m_Size ) );
		if ( m_Memory.IsExternallyAllocated() )
			return false;
	}
	T *pGap = Base() + elem;
	if ( elem < m_Size )
		memmove(
			static_cast< void * >( pGap + num ), static_cast< const void * >( pGap ), size_t( m_Size - elem ) * sizeof( T ) );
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

// The fast path adds an element at the end when there is room. The slow path works with a copy of the source, because the source
// may be in the old block when the vector grows. The copy also lets the compiler keep the caller's variable in a register.
template < class T >
template < class U >
inline int CUtlVector< T >::Append( U &&src )
{
	int elem = m_Size;
	if ( elem == NumAllocated() || BOwns( &src ) ) [[unlikely]]
	{
		Assert( (&src < Base()) || (&src >= (Base() + Count()) ) );
		T copy( std::forward< U >( src ) );
		return Insert( elem, static_cast< U && >( copy ) );
	}
	new ( Base() + elem ) T( std::forward< U >( src ) );
	m_Size = elem + 1;
	return elem;
}

template < class T >
template < class U >
int CUtlVector< T >::Insert( int elem, U &&src )
{
	if ( BOwns( &src ) )
	{
		Assert( (&src < Base()) || (&src >= (Base() + Count()) ) );
		T copy( std::forward< U >( src ) );
		return Insert( elem, static_cast< U && >( copy ) );
	}
	if ( !BOpenGap( elem, 1 ) )
		return InvalidIndex();
	new ( Base() + elem ) T( std::forward< U >( src ) );
	return elem;
}

template < class T >
int CUtlVector< T >::InsertCountBefore( int elem, int num )
{
	if ( !BOpenGap( elem, num ) )
		return InvalidIndex();
	std::uninitialized_value_construct_n( Base() + elem, num );
	return elem;
}

template < class T >
int CUtlVector< T >::InsertCountBefore( int elem, int num, const T *pToCopy )
{
	if constexpr ( std::is_default_constructible_v< T > )
	{
		if ( !pToCopy )
			return InsertCountBefore( elem, num );
	}
	if ( num > 0 && BOwns( pToCopy ) )
	{
		Assert( !pToCopy || (pToCopy + num <= Base()) || (pToCopy >= (Base() + Count()) ) );
		CUtlVector vecCopy;
		vecCopy.AddCountToTail( num, pToCopy );
		return InsertCountBefore( elem, num, vecCopy.Base() );
	}
	if ( !BOpenGap( elem, num ) )
		return InvalidIndex();
	std::uninitialized_copy_n( pToCopy, num, Base() + elem );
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
	if ( BOwns( pArray ) )
	{
		Assert( !pArray || (Base() >= (pArray + size)) || (pArray >= (Base() + Count()) ) );
		CUtlVector vecCopy;
		vecCopy.AddCountToTail( size, pArray );
		SetFromArray( vecCopy.Base(), size );
		return;
	}
	RemoveAll();
	AddCountToTail( size, pArray );
}

template < class T >
void CUtlVector< T >::SetCount( int num )
{
	if ( num < m_Size )
		RemoveCount( num, m_Size - num );
	else
		AddCountToTail( num - m_Size );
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
	AssertAs( int64( elem ) + num <= Count(), "elem + num <= Count()" );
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

#pragma once

// A doubly linked list whose nodes lie in one block and name each other by index.
//
//	for ( CJob *pJob : listJobs )         // head to tail
//	for ( int i : listJobs.Indices() )    // the same, and Free( i ) is allowed
//
// An index stays good until its node is freed, and is then the first to be given out again. A pointer or
// reference to an element is good only until the next allocation: elements are moved byte for byte when
// the block grows, so none may point into itself.

#include "core0/dbg.h"
#include "core1/utliterator.h"
#include "core1/utlmemory.h"

#include <new>

template < class T, class I = int >
class CUtlLinkedList
{
public:
	typedef T ElemType_t;
	typedef I IndexType_t;

	CUtlLinkedList() = default;
	explicit CUtlLinkedList( int nGrowSize, int nInitSize = 0 ) : m_Memory( nGrowSize, nInitSize ) {}
	CUtlLinkedList( CUtlLinkedList &&other ) { Swap( other ); }
	CUtlLinkedList &operator=( CUtlLinkedList &&other )
	{
		CUtlLinkedList( std::move( other ) ).Swap( *this );
		return *this;
	}
	~CUtlLinkedList() { RemoveAll(); }

	static constexpr I InvalidIndex() { return static_cast< I >( -1 ); }
	int Count() const { return m_ElementCount; }  // of linked nodes
	bool IsEmpty() const { return m_ElementCount == 0; }
	I MaxElement() const { return m_TotalElements; }  // one more than the highest index ever given out
	int NumAllocated() const { return m_Memory.NumAllocated(); }

	// A node is valid from Alloc to Free, whether it is in the list or not.
	bool IsValidIndex( I i ) const { return BIsSlot( i ) && ( Node( i ).m_iPrevious != i || Node( i ).m_iNext == i ); }
	bool IsInList( I i ) const { return BIsSlot( i ) && Node( i ).m_iPrevious != i; }

	T &Element( I i ) { return Node( i ).m_Element; }
	const T &Element( I i ) const { return Node( i ).m_Element; }
	T &operator[]( I i ) { return Element( i ); }
	const T &operator[]( I i ) const { return Element( i ); }

	// Each answers InvalidIndex() past the end.
	I Head() const { return m_Head; }
	I Tail() const { return m_Tail; }
	I Next( I i ) const;
	I Previous( I i ) const;
	I Find( const T &src ) const;  // the one nearest the head

	// Each answers the new node's index.
	I AddToTail() { return LinkBefore( InvalidIndex(), Alloc() ); }
	I AddToTail( T src ) { return InsertBefore( InvalidIndex(), std::move( src ) ); }
	I AddToHead( T src ) { return InsertBefore( m_Head, std::move( src ) ); }
	I InsertBefore( I before, T src );  // before InvalidIndex() is at the tail

	// A node with the element T(), not yet in the list.
	I Alloc() { return Construct(); }

	// They also move a node that is in the list already.
	void LinkToTail( I elem );
	void LinkToHead( I elem );

	void Unlink( I elem );  // out of the list, but still valid
	void Free( I elem );    // out of the list and destroyed
	T PopHead();            // frees the head and answers its element; an empty list is reported and answers T()
	bool FindAndRemove( const T &src );
	void RemoveAll();  // keeps the memory; indices start at 0 again
	void Purge();

	auto begin() { return UtlIterateFrom< &CUtlLinkedList::Next >( this, m_Head ); }
	auto begin() const { return UtlIterateFrom< &CUtlLinkedList::Next >( this, m_Head ); }
	std::default_sentinel_t end() const { return {}; }

	// The indices from head to tail; the loop may free the one at hand.
	auto Indices() const { return CUtlIndexRange< CUtlLinkedList, &CUtlLinkedList::Next >( this, m_Head ); }

	// All valid indices in storage order; the loop may free any.
	auto Slots() const { return CUtlSlotRange( this ); }

	void Swap( CUtlLinkedList &other );

	// Claims the block, and what the elements own if they have a Validate.
	void Validate( CValidator &validator, const char *pchName );

private:
	// A node outside the list is its own previous. While it is valid it is its own next as well; once it
	// is free, its next is the next free node.
	struct Node_t
	{
		T m_Element;
		I m_iPrevious;
		I m_iNext;
	};

	typedef std::make_unsigned_t< I > Unsigned_t;

	bool BIsSlot( I i ) const { return Unsigned_t( i ) < Unsigned_t( m_TotalElements ); }
	Node_t &Node( I i ) { return m_Memory.Base()[i]; }
	const Node_t &Node( I i ) const { return m_Memory.Base()[i]; }

	// The link that leads forward from a node, and the one that leads back. InvalidIndex() stands for the
	// list itself, which closes the ring between tail and head.
	I &LinkFrom( I i ) { return i == InvalidIndex() ? m_Head : Node( i ).m_iNext; }
	I &LinkBackFrom( I i ) { return i == InvalidIndex() ? m_Tail : Node( i ).m_iPrevious; }

	template < class... Args >
	I Construct( Args &&...args );
	I LinkBefore( I before, I elem );

	CUtlMemory< Node_t > m_Memory;
	I m_Head = InvalidIndex();
	I m_Tail = InvalidIndex();
	I m_FirstFree = InvalidIndex();
	I m_ElementCount = 0;
	I m_TotalElements = 0;
};

template < class T, class I >
inline I CUtlLinkedList< T, I >::Next( I i ) const
{
	AssertMsg( IsValidIndex( i ), "CUtlLinkedList::Next: invalid index %d\n", int( i ) );
	return IsInList( i ) ? Node( i ).m_iNext : InvalidIndex();
}

template < class T, class I >
inline I CUtlLinkedList< T, I >::Previous( I i ) const
{
	Assert( IsValidIndex(i) );
	return IsInList( i ) ? Node( i ).m_iPrevious : InvalidIndex();
}

template < class T, class I >
I CUtlLinkedList< T, I >::Find( const T &src ) const
{
	I i = m_Head;
	while ( i != InvalidIndex() && !( Element( i ) == src ) )
		i = Node( i ).m_iNext;
	return i;
}

template < class T, class I >
template < class... Args >
I CUtlLinkedList< T, I >::Construct( Args &&...args )
{
	I elem = m_FirstFree;
	if ( elem != InvalidIndex() )
	{
		m_FirstFree = Node( elem ).m_iNext;
	}
	else
	{
		Assert( m_TotalElements != InvalidIndex() );
		if ( m_TotalElements == InvalidIndex() )
			Error( "%s overflow!\n", "CUtlLinkedList" );
		if ( static_cast< int >( m_TotalElements ) == m_Memory.NumAllocated() )
			m_Memory.Grow( 1 );
		elem = m_TotalElements++;
	}
	Node( elem ).m_iPrevious = Node( elem ).m_iNext = elem;
	new ( &Element( elem ) ) T( std::forward< Args >( args )... );
	return elem;
}

template < class T, class I >
I CUtlLinkedList< T, I >::LinkBefore( I before, I elem )
{
	I after = std::exchange( LinkBackFrom( before ), elem );
	LinkFrom( after ) = elem;
	Node( elem ).m_iPrevious = after;
	Node( elem ).m_iNext = before;
	m_ElementCount++;
	return elem;
}

template < class T, class I >
I CUtlLinkedList< T, I >::InsertBefore( I before, T src )
{
	if ( before != InvalidIndex() && !IsInList( before ) )
	{
		Assert( IsInList(before) );
		return InvalidIndex();
	}
	return LinkBefore( before, Construct( std::move( src ) ) );
}

template < class T, class I >
void CUtlLinkedList< T, I >::LinkToTail( I elem )
{
	Assert( IsValidIndex(elem) );
	if ( !IsValidIndex( elem ) )
		return;
	Unlink( elem );
	LinkBefore( InvalidIndex(), elem );
}

template < class T, class I >
void CUtlLinkedList< T, I >::LinkToHead( I elem )
{
	Assert( IsValidIndex(elem) );
	if ( !IsValidIndex( elem ) )
		return;
	Unlink( elem );
	LinkBefore( m_Head, elem );
}

template < class T, class I >
void CUtlLinkedList< T, I >::Unlink( I elem )
{
	Assert( IsValidIndex(elem) );
	if ( !IsInList( elem ) )
		return;
	Node_t &node = Node( elem );
	LinkFrom( node.m_iPrevious ) = node.m_iNext;
	LinkBackFrom( node.m_iNext ) = node.m_iPrevious;
	node.m_iPrevious = node.m_iNext = elem;
	m_ElementCount--;
}

template < class T, class I >
void CUtlLinkedList< T, I >::Free( I elem )
{
	Assert( IsValidIndex(elem) );
	if ( !IsValidIndex( elem ) )
		return;
	Unlink( elem );
	Element( elem ).~T();
	Node( elem ).m_iNext = std::exchange( m_FirstFree, elem );
}

template < class T, class I >
T CUtlLinkedList< T, I >::PopHead()
{
	Assert( !IsEmpty() );
	if ( IsEmpty() )
		return T();
	T head( std::move( Element( m_Head ) ) );
	Free( m_Head );
	return head;
}

template < class T, class I >
bool CUtlLinkedList< T, I >::FindAndRemove( const T &src )
{
	I elem = Find( src );
	if ( elem == InvalidIndex() )
		return false;
	Free( elem );
	return true;
}

template < class T, class I >
void CUtlLinkedList< T, I >::RemoveAll()
{
	if constexpr ( !std::is_trivially_destructible_v< T > )
	{
		for ( I i : Slots() )
			Element( i ).~T();
	}
	m_Head = m_Tail = m_FirstFree = InvalidIndex();
	m_ElementCount = m_TotalElements = 0;
}

template < class T, class I >
void CUtlLinkedList< T, I >::Purge()
{
	RemoveAll();
	m_Memory.Purge();
}

template < class T, class I >
void CUtlLinkedList< T, I >::Swap( CUtlLinkedList &other )
{
	m_Memory.Swap( other.m_Memory );
	std::swap( m_Head, other.m_Head );
	std::swap( m_Tail, other.m_Tail );
	std::swap( m_FirstFree, other.m_FirstFree );
	std::swap( m_ElementCount, other.m_ElementCount );
	std::swap( m_TotalElements, other.m_TotalElements );
}

template < class T, class I >
void CUtlLinkedList< T, I >::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlLinkedList", this, pchName );
	ValidateObj( m_Memory );
	for ( I i : Slots() )
		UtlValidateElement( validator, Element( i ), pchName );
}

#pragma once

// A doubly linked list. Its nodes are in one block of memory and are linked by index.
//
//	int i = listJobs.AddToTail( pJob );
//	for ( CJob *pJob : listJobs )         // from head to tail
//	for ( int i : listJobs.Indices() )    // in the same order; the loop may call Free( i )
//
// A node keeps its index until it is freed. The next new node then gets that index. Elements are moved with memcpy when the block
// grows. So an element must not contain a pointer to itself (no std::string), and pointers and references to elements are valid
// only until the next node is added.

#include "core0/dbg.h"
#include "public/core1/utliterator.h"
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
	int Count() const { return m_ElementCount; }  // without nodes that are not in the list
	bool IsEmpty() const { return m_ElementCount == 0; }
	I MaxElement() const { return m_TotalElements; }  // all indices are below this
	int NumAllocated() const { return m_Memory.NumAllocated(); }

	// A node is valid from Alloc until Free, even while it is not in the list.
	bool IsValidIndex( I i ) const { return BIsSlot( i ) && ( Node( i ).m_iPrevious != i || Node( i ).m_iNext == i ); }
	bool IsInList( I i ) const { return BIsSlot( i ) && Node( i ).m_iPrevious != i; }

	T &Element( I i ) { return Node( i ).m_Element; }
	const T &Element( I i ) const { return Node( i ).m_Element; }
	T &operator[]( I i ) { return Element( i ); }
	const T &operator[]( I i ) const { return Element( i ); }

	// These return InvalidIndex() if there is no such node.
	I Head() const { return m_Head; }
	I Tail() const { return m_Tail; }
	I Next( I i ) const;
	I Previous( I i ) const;
	I Find( const T &src ) const;  // the first one from the head

	// These return the new node's index.
	I AddToTail() { return LinkBefore( InvalidIndex(), Alloc() ); }
	I AddToTail( T src ) { return InsertBefore( InvalidIndex(), std::move( src ) ); }
	I AddToHead( T src ) { return InsertBefore( m_Head, std::move( src ) ); }
	I InsertBefore( I before, T src );  // InvalidIndex() means at the tail

	// Creates a node with the element T() that is not in the list yet.
	I Alloc() { return Construct(); }

	// Put a node into the list. If it is in the list already, it moves.
	void LinkToTail( I elem );
	void LinkToHead( I elem );

	void Unlink( I elem );  // takes the node out of the list; it stays valid
	void Free( I elem );    // removes and destroys the node
	T PopHead();            // removes the first element and returns it; asserts and returns T() if the list is empty
	bool FindAndRemove( const T &src );
	void RemoveAll();  // keeps the memory; indices start at 0 again
	void Purge();

	auto begin() { return UtlIterateFrom< &CUtlLinkedList::Next >( this, m_Head ); }
	auto begin() const { return UtlIterateFrom< &CUtlLinkedList::Next >( this, m_Head ); }
	std::default_sentinel_t end() const { return {}; }

	// The indices from head to tail. The loop may free the current node.
	auto Indices() const { return CUtlIndexRange< CUtlLinkedList, &CUtlLinkedList::Next >( this, m_Head ); }

	// All valid indices from the lowest up, even of nodes that are not in the list. The loop may free any node.
	auto Slots() const { return CUtlSlotRange( this ); }

	void Swap( CUtlLinkedList &other );

	// Claims the memory, and calls Validate for elements that have it.
	void Validate( CValidator &validator, const char *pchName );

private:
	// The links show a node's state. In the list, they lead to its neighbors. Outside the list, m_iPrevious is the node itself.
	// Then m_iNext is also the node itself while the node is valid, or the next free node if it is free.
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

	// The links to a node's next and previous node. For InvalidIndex(), these are the list's head and tail, so that the code for
	// linking needs no special cases at the ends.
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
	m_Memory.Validate( validator, "m_Memory" );
	for ( I i : Slots() )
		UtlValidateElement( validator, Element( i ), pchName );
}

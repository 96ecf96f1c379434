#pragma once

// An ordered set: a red-black tree. Its nodes are in one block of memory and are linked by index.
//
//	CUtlRBTree< AppId_t > treeApps;
//	treeApps.InsertIfAbsent( nAppID );
//	for ( AppId_t nAppID : treeApps )    // in ascending order
//
// An element keeps its index until it is removed. The next new element then gets that index. Elements are moved with memcpy when
// the block grows. So an element must not contain a pointer to itself (no std::string), and pointers and references to elements
// are valid only until the next insertion.

#include "core0/dbg.h"
#include "public/core1/utlcompare.h"
#include "public/core1/utliterator.h"
#include "core1/utlmemory.h"

#include <new>

// The part of a tree that does not depend on its elements: links, colors and the free list. All trees with the same index type
// (int or uint16) share this code, so its functions take the address and the size of the nodes.
template < class I >
class CUtlRBTreeBase
{
public:
	typedef I IndexType_t;

	static constexpr I InvalidIndex() { return static_cast< I >( -1 ); }
	int Count() const { return m_NumElements; }
	bool IsEmpty() const { return m_NumElements == 0; }
	I Root() const { return m_Root; }

	// All indices are below this.
	I MaxElement() const { return m_TotalElements; }

protected:
	// The rules for left and right are mirror images. So each is written once, for a side and its opposite.
	static constexpr int k_nLeft = 0;
	static constexpr int k_nRight = 1;
	static constexpr I k_nRed = 0;
	static constexpr I k_nBlack = 1;

	// Every node begins with these links. A free node has itself as its left child, and the next free node as its right child.
	struct Links_t
	{
		I m_rgiChild[2];
		I m_iParent;
		I m_nColor;
	};

	// Takes a free node, or a new one from the end of the block, and makes it a child of iParent.
	I LinkNewNode( I iParent, int nSide, uint32 unNodeSize, CUtlMemoryBase &memory );

	// Takes a node out of the tree. The caller must then call FreeNode.
	void Unlink( I elem, uint32 unNodeSize, void *pMemBase );
	void FreeNode( I elem, Links_t &links ) { links.m_rgiChild[k_nRight] = std::exchange( m_FirstFree, elem ); }

	I m_Root = InvalidIndex();
	I m_NumElements = 0;
	I m_FirstFree = InvalidIndex();
	I m_TotalElements = 0;

private:
	class CBalancer;
};

extern template class CUtlRBTreeBase< int >;
extern template class CUtlRBTreeBase< uint16 >;

// L returns whether its first argument comes before its second. It is a class with operator(), or a function pointer. A function
// pointer must be passed to the constructor, or to SetLessFunc before the first use.
template < class T, class I = int, class L = CDefLess< T > >
class CUtlRBTree : public CUtlRBTreeBase< I >
{
	typedef CUtlRBTreeBase< I > Base_t;
	using Base_t::k_nLeft;
	using Base_t::k_nRight;

public:
	typedef T ElemType_t;
	using Base_t::InvalidIndex;

	CUtlRBTree() = default;
	explicit CUtlRBTree( L lessFunc, int nGrowSize = 0, int nInitSize = 0 )
		: m_LessFunc( lessFunc ), m_Elements( nGrowSize, nInitSize )
	{}
	CUtlRBTree( CUtlRBTree &&other ) : m_LessFunc( other.m_LessFunc ) { Swap( other ); }
	CUtlRBTree &operator=( CUtlRBTree &&other )
	{
		CUtlRBTree( std::move( other ) ).Swap( *this );
		return *this;
	}
	~CUtlRBTree() { DestroyElements(); }

	// Can be called only once, because the tree cannot be sorted again.
	void SetLessFunc( L lessFunc );

	bool IsValidIndex( I i ) const { return size_t( i ) < size_t( this->m_TotalElements ) && LeftChild( i ) != i; }
	T &Element( I i ) { return m_Elements[i].m_Data; }
	const T &Element( I i ) const { return m_Elements[i].m_Data; }
	T &operator[]( I i ) { return Element( i ); }
	const T &operator[]( I i ) const { return Element( i ); }

	// The argument may have any type that L can compare with an element. Find and FindFirst return InvalidIndex() if nothing is
	// found.
	template < class U = T >
	I Find( const U &search ) const;  // of several equal elements, any one
	template < class U = T >
	I FindFirst( const U &search ) const;  // of several equal elements, the oldest
	template < class U = T >
	bool HasElement( const U &search ) const
	{
		return Find( search ) != InvalidIndex();
	}

	// Always adds the element, behind those that are equal to it.
	I Insert( T insert ) { return InsertAt( FindInsertionPosition( insert, false ), std::move( insert ) ); }

	// Adds the element only if there is no equal one. Returns the index of the existing or new element.
	I InsertIfAbsent( T insert );

	// Insertion in two steps, for callers that construct the element only if it is needed. A position is valid until the tree
	// changes.
	struct Position_t
	{
		I m_iParent = InvalidIndex();
		bool m_bLeftChild = false;
		bool m_bIsDuplicate = false;  // m_iParent is an equal element; do not insert here
	};
	template < class U >
	Position_t FindInsertionPosition( const U &insert, bool bCheckForDupes ) const;
	template < class... Args >
	I InsertAt( Position_t position, Args &&...args );

	void RemoveAt( I elem );
	template < class U = T >
	bool Remove( const U &search );  // removes one element; returns false if there is none
	void RemoveAll();                // keeps the memory; indices start at 0 again
	void Purge();

	// These return InvalidIndex() if there is no such element.
	I FirstInorder() const { return Outermost( this->m_Root, k_nLeft ); }
	I LastInorder() const { return Outermost( this->m_Root, k_nRight ); }
	I NextInorder( I i ) const { return Neighbor( i, k_nRight ); }
	I PrevInorder( I i ) const { return Neighbor( i, k_nLeft ); }

	auto begin() { return UtlIterateFrom< &CUtlRBTree::NextInorder >( this, FirstInorder() ); }
	auto begin() const { return UtlIterateFrom< &CUtlRBTree::NextInorder >( this, FirstInorder() ); }
	std::default_sentinel_t end() const { return {}; }

	// The indices in the order of the elements. The loop may remove the current element.
	auto Indices() const { return CUtlIndexRange< CUtlRBTree, &CUtlRBTree::NextInorder >( this, FirstInorder() ); }

	// The indices from the lowest up. The loop may remove any element.
	auto Slots() const { return CUtlSlotRange( this ); }

	I LeftChild( I i ) const { return m_Elements[i].m_Links.m_rgiChild[k_nLeft]; }
	I RightChild( I i ) const { return m_Elements[i].m_Links.m_rgiChild[k_nRight]; }
	I Parent( I i ) const { return m_Elements[i].m_Links.m_iParent; }
	bool IsRed( I i ) const { return i != InvalidIndex() && m_Elements[i].m_Links.m_nColor == Base_t::k_nRed; }

	void Swap( CUtlRBTree &other );

	// Claims the memory, and calls Validate for elements that have it.
	void Validate( CValidator &validator, const char *pchName );

private:
	struct Node_t
	{
		typename Base_t::Links_t m_Links;
		T m_Data;
	};

	I Child( I i, int nSide ) const { return m_Elements[i].m_Links.m_rgiChild[nSide]; }
	void Prefetch( I i ) const;
	I Outermost( I i, int nSide ) const;
	I Neighbor( I i, int nSide ) const;
	bool BCheckLessFunc() const;
	void DestroyElements();

	[[no_unique_address]] L m_LessFunc{};
	CUtlMemory< Node_t > m_Elements;
};

// Asserts that the function pointer was set, if L is one.
template < class T, class I, class L >
bool CUtlRBTree< T, I, L >::BCheckLessFunc() const
{
	if constexpr ( std::is_constructible_v< bool, L > )
	{
		Assert( m_LessFunc );
		return static_cast< bool >( m_LessFunc );
	}
	return true;
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::SetLessFunc( L lessFunc )
{
	if ( m_LessFunc )
		Assert( 0 );
	else
		m_LessFunc = lessFunc;
}

template < class T, class I, class L >
template < class U >
I CUtlRBTree< T, I, L >::Find( const U &search ) const
{
	if ( !BCheckLessFunc() )
		return InvalidIndex();
	I i = this->m_Root;
	while ( i != InvalidIndex() )
	{
		if ( m_LessFunc( search, Element( i ) ) )
			i = LeftChild( i );
		else if ( m_LessFunc( Element( i ), search ) )
			i = RightChild( i );
		else
			break;
	}
	return i;
}

template < class T, class I, class L >
template < class U >
I CUtlRBTree< T, I, L >::FindFirst( const U &search ) const
{
	// Find returns the topmost of the equal elements. All older ones are in its left subtree.
	I iFirst = Find( search );
	for ( I i = iFirst; i != InvalidIndex(); )
	{
		bool bBefore = m_LessFunc( Element( i ), search );
		if ( !bBefore )
			iFirst = i;
		i = Child( i, bBefore ? k_nRight : k_nLeft );
	}
	return iFirst;
}

template < class T, class I, class L >
template < class U >
auto CUtlRBTree< T, I, L >::FindInsertionPosition( const U &insert, bool bCheckForDupes ) const -> Position_t
{
	Position_t position;
	if ( !BCheckLessFunc() )
		return { .m_iParent = LastInorder() };
	for ( I i = this->m_Root; i != InvalidIndex(); i = position.m_bLeftChild ? LeftChild( i ) : RightChild( i ) )
	{
		position.m_iParent = i;
		position.m_bLeftChild = m_LessFunc( insert, Element( i ) );
		if ( bCheckForDupes && !position.m_bLeftChild && !m_LessFunc( Element( i ), insert ) )
		{
			position.m_bIsDuplicate = true;
			break;
		}
	}
	return position;
}

template < class T, class I, class L >
template < class... Args >
I CUtlRBTree< T, I, L >::InsertAt( Position_t position, Args &&...args )
{
	I i = this->LinkNewNode( position.m_iParent, position.m_bLeftChild ? k_nLeft : k_nRight, sizeof( Node_t ), m_Elements );
	new ( &Element( i ) ) T( std::forward< Args >( args )... );
	return i;
}

template < class T, class I, class L >
I CUtlRBTree< T, I, L >::InsertIfAbsent( T insert )
{
	Position_t position = FindInsertionPosition( insert, true );
	return position.m_bIsDuplicate ? position.m_iParent : InsertAt( position, std::move( insert ) );
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::RemoveAt( I elem )
{
	Assert( IsValidIndex( elem ) );
	if ( !IsValidIndex( elem ) )
		return;
	this->Unlink( elem, sizeof( Node_t ), m_Elements.Base() );
	Element( elem ).~T();
	this->FreeNode( elem, m_Elements[elem].m_Links );
}

template < class T, class I, class L >
template < class U >
bool CUtlRBTree< T, I, L >::Remove( const U &search )
{
	I i = Find( search );
	if ( i == InvalidIndex() )
		return false;
	RemoveAt( i );
	return true;
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::DestroyElements()
{
	if constexpr ( !std::is_trivially_destructible_v< T > )
	{
		for ( I i : Slots() )
			Element( i ).~T();
	}
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::RemoveAll()
{
	DestroyElements();
	static_cast< Base_t & >( *this ) = Base_t();
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::Purge()
{
	RemoveAll();
	m_Elements.Purge();
}

// i may be invalid: prefetching a wrong address does no harm, and a check would cost more.
template < class T, class I, class L >
void CUtlRBTree< T, I, L >::Prefetch( I i ) const
{
	__builtin_prefetch( reinterpret_cast< const void * >( uintptr_t( m_Elements.Base() ) + i * sizeof( Node_t ) ) );
}

// Returns the last node on one side of a subtree. A loop over the tree later visits the other child of each node on this way, so
// those are prefetched.
template < class T, class I, class L >
I CUtlRBTree< T, I, L >::Outermost( I i, int nSide ) const
{
	I iOutermost = i;
	for ( ; i != InvalidIndex(); i = Child( i, nSide ) )
	{
		Prefetch( Child( i, !nSide ) );
		iOutermost = i;
	}
	return iOutermost;
}

// Returns the next element on one side: the nearest node of the subtree on that side or, without a subtree, the nearest ancestor
// on that side.
template < class T, class I, class L >
inline I CUtlRBTree< T, I, L >::Neighbor( I i, int nSide ) const
{
	Assert( IsValidIndex( i ) );
	if ( !IsValidIndex( i ) )
		return InvalidIndex();
	if ( Child( i, nSide ) != InvalidIndex() )
		return Outermost( Child( i, nSide ), !nSide );

	I iParent = Parent( i );
	while ( iParent != InvalidIndex() && Child( iParent, nSide ) == i )
		i = std::exchange( iParent, Parent( iParent ) );
	return iParent;
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::Swap( CUtlRBTree &other )
{
	std::swap< Base_t >( *this, other );
	std::swap( m_LessFunc, other.m_LessFunc );
	m_Elements.Swap( other.m_Elements );
}

template < class T, class I, class L >
void CUtlRBTree< T, I, L >::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlRBTree", this, pchName );
	m_Elements.Validate( validator, "m_Elements" );
	UtlValidateElements( validator, *this );
}

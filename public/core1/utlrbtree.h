#pragma once

// An ordered set: a red-black tree whose nodes lie in one block and name each other by index.
//
//	CUtlRBTree< AppId_t > treeApps;
//	treeApps.InsertIfAbsent( nAppID );
//	for ( AppId_t nAppID : treeApps )    // ascending
//
// An index stays good until its element is removed, and is then the first to be given out again. A
// pointer or reference to an element is good only until the next insertion: elements are moved byte for
// byte when the block grows, so none may point into itself.

#include "core0/dbg.h"
#include "core1/utlcompare.h"
#include "core1/utliterator.h"
#include "core1/utlmemory.h"

#include <new>

// All of a tree that does not depend on what it holds: links, colours and the free list. One copy of this
// code serves every tree of an index type (int or uint16), and is told where the nodes are and how large.
template < class I >
class CUtlRBTreeBase
{
public:
	typedef I IndexType_t;

	static constexpr I InvalidIndex() { return static_cast< I >( -1 ); }
	int Count() const { return m_NumElements; }
	bool IsEmpty() const { return m_NumElements == 0; }
	I Root() const { return m_Root; }

	// One more than the highest index ever given out.
	I MaxElement() const { return m_TotalElements; }

protected:
	// The two sides mirror each other, so every rule is written once, for "this side" and "the other".
	static constexpr int k_nLeft = 0;
	static constexpr int k_nRight = 1;
	static constexpr I k_nRed = 0;
	static constexpr I k_nBlack = 1;

	// What a node begins with. A free node is its own left child; its right one is the next free node.
	struct Links_t
	{
		I m_rgiChild[2];
		I m_iParent;
		I m_nColor;
	};

	// Takes a node from the free list or the block's end and links it in as a child of iParent.
	I LinkNewNode( I iParent, int nSide, uint32 unNodeSize, CUtlMemoryBase &memory );

	// Takes a node out of the tree. It is the caller's until FreeNode.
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

// L tells whether its first argument orders before its second: a class with operator(), or a pointer to
// a function, which is then given to the constructor or to SetLessFunc before the first use.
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

	// Once: a tree keeps the order it has.
	void SetLessFunc( L lessFunc );

	bool IsValidIndex( I i ) const { return size_t( i ) < size_t( this->m_TotalElements ) && LeftChild( i ) != i; }
	T &Element( I i ) { return m_Elements[i].m_Data; }
	const T &Element( I i ) const { return m_Elements[i].m_Data; }
	T &operator[]( I i ) { return Element( i ); }
	const T &operator[]( I i ) const { return Element( i ); }

	// The search may be anything that L compares with an element. InvalidIndex() when there is no such element.
	template < class U = T >
	I Find( const U &search ) const;  // any one of equal elements
	template < class U = T >
	I FindFirst( const U &search ) const;  // the oldest of them
	template < class U = T >
	bool HasElement( const U &search ) const
	{
		return Find( search ) != InvalidIndex();
	}

	// Always adds; an element goes behind those that are equal to it.
	I Insert( T insert ) { return InsertAt( FindInsertionPosition( insert, false ), std::move( insert ) ); }

	// The index of the equal element that was there, or of the new one.
	I InsertIfAbsent( T insert );

	// Insertion in two halves, for a caller that builds the element only once it knows that it is wanted.
	// A position is good until the tree changes.
	struct Position_t
	{
		I m_iParent = InvalidIndex();
		bool m_bLeftChild = false;
		bool m_bIsDuplicate = false;  // m_iParent is an equal element, and there is no place to insert at
	};
	template < class U >
	Position_t FindInsertionPosition( const U &insert, bool bCheckForDupes ) const;
	template < class... Args >
	I InsertAt( Position_t position, Args &&...args );

	void RemoveAt( I elem );
	template < class U = T >
	bool Remove( const U &search );  // one element; false when there is none
	void RemoveAll();                // keeps the memory; indices start at 0 again
	void Purge();

	// Each answers InvalidIndex() past the end.
	I FirstInorder() const { return Outermost( this->m_Root, k_nLeft ); }
	I LastInorder() const { return Outermost( this->m_Root, k_nRight ); }
	I NextInorder( I i ) const { return Neighbor( i, k_nRight ); }
	I PrevInorder( I i ) const { return Neighbor( i, k_nLeft ); }

	auto begin() { return UtlIterateFrom< &CUtlRBTree::NextInorder >( this, FirstInorder() ); }
	auto begin() const { return UtlIterateFrom< &CUtlRBTree::NextInorder >( this, FirstInorder() ); }
	std::default_sentinel_t end() const { return {}; }

	// The indices in the elements' order; the loop may remove the one at hand.
	auto Indices() const { return CUtlIndexRange< CUtlRBTree, &CUtlRBTree::NextInorder >( this, FirstInorder() ); }

	// The indices in storage order; the loop may remove any.
	auto Slots() const { return CUtlSlotRange( this ); }

	I LeftChild( I i ) const { return m_Elements[i].m_Links.m_rgiChild[k_nLeft]; }
	I RightChild( I i ) const { return m_Elements[i].m_Links.m_rgiChild[k_nRight]; }
	I Parent( I i ) const { return m_Elements[i].m_Links.m_iParent; }
	bool IsRed( I i ) const { return i != InvalidIndex() && m_Elements[i].m_Links.m_nColor == Base_t::k_nRed; }

	void Swap( CUtlRBTree &other );

	// Claims the block, and what the elements own if they have a Validate.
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

// An ordering that converts to bool, as a pointer to a function does, may be missing.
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
	// Older equals of the node that the descent meets first all lie below it, to the left.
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

// Any index will do, also an invalid one: the address is only a hint, and a test would cost more than a wrong hint.
template < class T, class I, class L >
void CUtlRBTree< T, I, L >::Prefetch( I i ) const
{
	__builtin_prefetch( reinterpret_cast< const void * >( uintptr_t( m_Elements.Base() ) + i * sizeof( Node_t ) ) );
}

// A walk comes back to every node passed here and goes on to its other child, which is in the cache by then.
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

// The nearest node of the subtree on that side; without one, the first ancestor that lies on that side.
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
	ValidateObj( m_Elements );
	UtlValidateElements( validator, *this );
}

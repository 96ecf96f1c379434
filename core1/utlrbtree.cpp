#include "public/core1/utlrbtree.h"

// The links of a tree during one insertion or removal. The invalid index counts as a black leaf. Nothing is ever written to it.
template < class I >
class CUtlRBTreeBase< I >::CBalancer
{
public:
	CBalancer( I &iRoot, uint32 unNodeSize, void *pMemBase )
		: m_iRoot( iRoot ), m_unNodeSize( unNodeSize ), m_pubNodes( static_cast< uint8 * >( pMemBase ) )
	{}

	Links_t &Links( I i ) { return *reinterpret_cast< Links_t * >( m_pubNodes + i * m_unNodeSize ); }

	void Link( I i, I iParent, int nSide )
	{
		Links( i ) = { { k_iNone, k_iNone }, iParent, k_nRed };
		( iParent == k_iNone ? m_iRoot : Child( iParent, nSide ) ) = i;
		InsertRebalance( i );
	}

	void Unlink( I i )
	{
		// A node with two children cannot be taken out directly. So its successor, which has no left child, is taken out first,
		// and then gets the node's place and color. This way, elements keep their indices.
		I iCut = i;
		if ( Child( i, k_nLeft ) != k_iNone && Child( i, k_nRight ) != k_iNone )
		{
			iCut = Child( i, k_nRight );
			while ( Child( iCut, k_nLeft ) != k_iNone )
				iCut = Child( iCut, k_nLeft );
		}

		I iOrphan = Child( iCut, Child( iCut, k_nLeft ) != k_iNone ? k_nLeft : k_nRight );
		I iNewParent = Parent( iCut ) == i ? iCut : Parent( iCut );
		bool bLostBlack = !IsRed( iCut );
		Replace( iCut, iOrphan );

		if ( iCut != i )
		{
			Replace( i, iCut );
			SetChild( iCut, k_nLeft, Child( i, k_nLeft ) );
			SetChild( iCut, k_nRight, Child( i, k_nRight ) );
			Color( iCut ) = Color( i );
		}
		if ( bLostBlack )
			RemoveRebalance( iOrphan, iNewParent );
	}

private:
	static constexpr I k_iNone = InvalidIndex();

	I &Child( I i, int nSide ) { return Links( i ).m_rgiChild[nSide]; }
	I &Parent( I i ) { return Links( i ).m_iParent; }
	I &Color( I i ) { return Links( i ).m_nColor; }
	bool IsRed( I i ) { return i != k_iNone && Color( i ) == k_nRed; }
	int SideOf( I i, I iParent ) { return Child( iParent, k_nLeft ) == i ? k_nLeft : k_nRight; }

	void SetChild( I i, int nSide, I iChild )
	{
		Child( i, nSide ) = iChild;
		if ( iChild != k_iNone )
			Parent( iChild ) = i;
	}

	// Puts iNew in the place of iOld below iOld's parent.
	void Replace( I iOld, I iNew )
	{
		I iParent = Parent( iOld );
		( iParent == k_iNone ? m_iRoot : Child( iParent, SideOf( iOld, iParent ) ) ) = iNew;
		if ( iNew != k_iNone )
			Parent( iNew ) = iParent;
	}

	// Rotates the node down to nSide. Its child on the other side takes its place.
	void Rotate( I i, int nSide )
	{
		I iRising = Child( i, !nSide );
		SetChild( i, !nSide, Child( iRising, nSide ) );
		Replace( i, iRising );
		SetChild( iRising, nSide, i );
	}

	// The node is red, and its parent may be red too.
	void InsertRebalance( I i )
	{
		while ( IsRed( Parent( i ) ) )
		{
			I iParent = Parent( i );
			I iGrandparent = Parent( iParent );
			int nSide = SideOf( iParent, iGrandparent );
			I iUncle = Child( iGrandparent, !nSide );
			Color( iGrandparent ) = k_nRed;

			if ( IsRed( iUncle ) )
			{
				Color( iParent ) = Color( iUncle ) = k_nBlack;
				i = iGrandparent;
				continue;
			}
			if ( i == Child( iParent, !nSide ) )
			{
				Rotate( iParent, nSide );
				iParent = i;
			}
			Color( iParent ) = k_nBlack;
			Rotate( iGrandparent, !nSide );
			break;
		}
		Color( m_iRoot ) = k_nBlack;
	}

	// All paths through i have one black node too few. i may be the invalid index, so its parent is passed too. Its sibling
	// always exists, because the paths through it have one black node more.
	void RemoveRebalance( I i, I iParent )
	{
		while ( i != m_iRoot && !IsRed( i ) )
		{
			int nSide = SideOf( i, iParent );
			I iSibling = Child( iParent, !nSide );
			if ( IsRed( iSibling ) )
			{
				std::swap( Color( iSibling ), Color( iParent ) );
				Rotate( iParent, nSide );
				iSibling = Child( iParent, !nSide );
			}
			if ( IsRed( Child( iSibling, k_nLeft ) ) || IsRed( Child( iSibling, k_nRight ) ) )
			{
				BorrowFromSibling( iParent, nSide );
				return;
			}

			// The sibling has no red child. So its side loses a black node too, and the problem moves up to the parent.
			Color( iSibling ) = k_nRed;
			i = std::exchange( iParent, Parent( iParent ) );
		}
		if ( i != k_iNone )
			Color( i ) = k_nBlack;
	}

	// Uses a red child of the black sibling to add a black node on the side that has too few.
	void BorrowFromSibling( I iParent, int nShortSide )
	{
		I iSibling = Child( iParent, !nShortSide );
		if ( !IsRed( Child( iSibling, !nShortSide ) ) )
		{
			Rotate( iSibling, !nShortSide );
			iSibling = Child( iParent, !nShortSide );
		}
		Color( iSibling ) = Color( iParent );
		Color( iParent ) = Color( Child( iSibling, !nShortSide ) ) = k_nBlack;
		Rotate( iParent, nShortSide );
	}

	I &m_iRoot;
	uint32 m_unNodeSize;
	uint8 *m_pubNodes;
};

template < class I >
I CUtlRBTreeBase< I >::LinkNewNode( I iParent, int nSide, uint32 unNodeSize, CUtlMemoryBase &memory )
{
	if ( m_FirstFree == InvalidIndex() )
	{
		if ( m_TotalElements == InvalidIndex() )
			Error( "%s overflow!\n", "CUtlRBTree" );
		if ( m_TotalElements == memory.NumAllocated() )
			memory.Grow( 1 );
	}

	CBalancer balancer( m_Root, unNodeSize, memory.Base() );
	I i = m_FirstFree;
	if ( i == InvalidIndex() )
		i = m_TotalElements++;
	else
		m_FirstFree = balancer.Links( i ).m_rgiChild[k_nRight];
	balancer.Link( i, iParent, nSide );
	m_NumElements++;
	return i;
}

template < class I >
void CUtlRBTreeBase< I >::Unlink( I elem, uint32 unNodeSize, void *pMemBase )
{
	CBalancer balancer( m_Root, unNodeSize, pMemBase );
	balancer.Unlink( elem );
	balancer.Links( elem ).m_rgiChild[k_nLeft] = elem;
	m_NumElements--;
}

template class CUtlRBTreeBase< int >;
template class CUtlRBTreeBase< uint16 >;

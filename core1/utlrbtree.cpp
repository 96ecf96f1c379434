#include "core1/utlrbtree.h"

// One tree's links, for the length of one insertion or removal. The invalid index reads as a black leaf
// and is never written.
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
		// A node with two children is not cut out itself: its successor, which has no left child, is, and
		// then takes the node's place and colour. Elements never change their index.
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

	// Hangs iNew where iOld hangs.
	void Replace( I iOld, I iNew )
	{
		I iParent = Parent( iOld );
		( iParent == k_iNone ? m_iRoot : Child( iParent, SideOf( iOld, iParent ) ) ) = iNew;
		if ( iNew != k_iNone )
			Parent( iNew ) = iParent;
	}

	// The node sinks towards nSide, and its child on the other side rises into its place.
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

	// Paths through i are one black node short. i may be absent, which is why its parent is passed along;
	// its sibling never is, since paths through the sibling have at least that one black node.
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

			// Nothing to borrow: the sibling's side is shortened too, and the lack moves up.
			Color( iSibling ) = k_nRed;
			i = std::exchange( iParent, Parent( iParent ) );
		}
		if ( i != k_iNone )
			Color( i ) = k_nBlack;
	}

	// Gives the parent's short side a black node, by way of a red child of the black sibling.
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

// Whole trees: copying, comparing, merging, sorting and checking them.

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/validator.h"
#include "core1/checksum_crc.h"
#include "public/core1/utlvector.h"
#include "corestd/keyvaluessystem.h"

#include <algorithm>
#include <wchar.h>

namespace
{

// Builds a list of peers without walking over it for each new node. The caller owns the nodes of First().
class CPeerChain
{
public:
	// The node loses its old peers here, so a caller that walks a list must fetch the next node
	// before it appends the current one.
	void Append( KeyValues *pNode )
	{
		if ( m_pLast )
			m_pLast->SetNextKey( pNode );
		else
			m_pFirst = pNode;
		m_pLast = pNode;
		m_pLast->SetNextKey( NULL );
	}

	KeyValues *First() const { return m_pFirst; }

private:
	KeyValues *m_pFirst = NULL;
	KeyValues *m_pLast = NULL;
};

}  // namespace

// Finds the child with the same name as the node. As in every look-up, an empty name means the section itself.
static KeyValues *FindNamesake( const KeyValues &section, const KeyValues &node )
{
	return section.FindKey( *node.GetName() ? node.GetNameSymbol() : k_hKeySymbolInvalid );
}

// Recurses through MakeCopy and CopyInto, and so copies the levels below too, in the same order.
// The caller owns the list, which is NULL if there are no children.
KeyValues *KeyValues::CopyChildren() const
{
	CPeerChain copies;
	for ( const KeyValues *pChild = GetFirstSubKey(); pChild; pChild = pChild->m_pNext )
		copies.Append( pChild->MakeCopy() );
	return copies.First();
}

void KeyValues::CopyInto( KeyValues *pDest ) const
{
	// This node may be below the destination. It is then deleted when the destination gets its new value.
	int iName = m_iName;
	bool bEscapes = m_bEscapes;
	switch ( m_eType )
	{
	case TYPE_NONE:
		// The children are copied before Store runs, since they may be deleted along with the
		// destination's old value.
		pDest->Store( TYPE_NONE, { .m_section = { CopyChildren(), 0 } } );
		break;
	case TYPE_STRING:
		pDest->SetString( Text() );
		break;
	case TYPE_WSTRING:
		pDest->SetWString( WideText() );
		break;
	case TYPE_BINARY:
		pDest->SetBinary( Text(), m_value.m_binary.m_cub );
		break;
	default:
		pDest->Store( EDataType( m_eType ), Value_t( m_value ) );
	}
	// Uses the saved locals, because this node may be gone by now.
	pDest->m_iName = iName;
	pDest->m_bEscapes = bEscapes;
}

KeyValues *KeyValues::MakeCopy() const
{
	KeyValues *pCopy = new KeyValues( k_hKeySymbolInvalid );
	CopyInto( pCopy );
	return pCopy;
}

KeyValues &KeyValues::operator=( const KeyValues &source )
{
	if ( &source != this )
	{
		source.CopyInto( this );
		// Comes after the copy, because the source may be one of the peers that are dropped here.
		ReplacePeers( NULL );
	}
	return *this;
}

void KeyValues::CopySubKeysTo( KeyValues *pDest ) const
{
	if ( KeyValues *pCopies = CopyChildren() )
		pDest->AddSubKey( pCopies );
}

static bool BListsEqual( const KeyValues *pA, const KeyValues *pB )
{
	// IsEqual( NULL ) is false, so the loop also stops when B runs out first. With three nodes
	// against two, pA is then still set, and the lists differ.
	while ( pA && pA->IsEqual( pB ) )
	{
		pA = pA->GetNextKey();
		pB = pB->GetNextKey();
	}
	return !pA && !pB;
}

bool KeyValues::IsEqual( const KeyValues *pOther ) const
{
	if ( !pOther || pOther->m_eType != m_eType )
		return false;

	switch ( m_eType )
	{
	case TYPE_NONE:
		return BListsEqual( GetFirstSubKey(), pOther->GetFirstSubKey() );
	case TYPE_STRING:
		return strcmp( Text(), pOther->Text() ) == 0;
	case TYPE_WSTRING:
		return wcscmp( WideText(), pOther->WideText() ) == 0;
	case TYPE_INT:
	case TYPE_PTR:
		return m_value.m_nInt == pOther->m_value.m_nInt;
	case TYPE_FLOAT:
		return m_value.m_flFloat == pOther->m_value.m_flFloat;
	case TYPE_UINT64:
		return m_value.m_ulUint64 == pOther->m_value.m_ulUint64;
	default:
		Assert( false );
		return true;
	}
}

// Compares the children of two sections. A child that the other section does not have is copied completely.
KeyValues *KeyValues::DiffChildren( const KeyValues &older ) const
{
	CPeerChain diff;
	const KeyValues *pNew = GetFirstSubKey();
	const KeyValues *pOld = older.GetFirstSubKey();
	auto Advance = []( const KeyValues *&pNode ) { return std::exchange( pNode, pNode->m_pNext ); };
	// Take a=1, c=3 here and a=1, b=2, c=3 in the older section. The pair of a is skipped, b is
	// copied because it is missing here, and the pair of c is skipped. The result is b=2.
	while ( pNew || pOld )
	{
		if ( pNew && pNew->IsEqual( pOld ) )
		{
			Advance( pNew );
			Advance( pOld );
		}
		else if ( !pNew || ( pOld && !FindNamesake( *this, *pOld ) ) )
		{
			diff.Append( Advance( pOld )->MakeCopy() );
		}
		else if ( !pOld || !FindNamesake( older, *pNew ) )
		{
			diff.Append( Advance( pNew )->MakeCopy() );
		}
		else
		{
			// pOld is not NULL here, so MakeDiff returns a node, as Append requires.
			diff.Append( Advance( pNew )->MakeDiff( Advance( pOld ) ) );
		}
	}
	return diff.First();
}

// The caller owns the result. An unchanged value gives a node with only its name, and a change of
// type gives a complete copy.
KeyValues *KeyValues::MakeDiff( const KeyValues *pOlder ) const
{
	if ( !pOlder )
		return NULL;
	if ( pOlder->m_eType != m_eType )
		return MakeCopy();

	KeyValues *pDiff = new KeyValues( GetNameSymbol() );
	if ( BIsSection() )
	{
		pDiff->AddSubKey( DiffChildren( *pOlder ) );
	}
	else if ( !IsEqual( pOlder ) )
	{
		CopyInto( pDiff );
		if ( m_eType == TYPE_PTR )
			pDiff->m_eType = TYPE_INT;
	}
	return pDiff;
}

void KeyValues::MergeValue( const KeyValues &value )
{
	KeyValues *pOwn = FindNamesake( *this, value );
	if ( !pOwn )
	{
		AddSubKey( value.MakeCopy() );
	}
	else if ( !pOwn->IsEqual( &value ) )
	{
		// CopyInto also takes over the source's name, which may be spelled differently, so the own
		// one is put back afterwards.
		int iOwnSpelling = pOwn->m_iName;
		value.CopyInto( pOwn );
		pOwn->m_iName = iOwnSpelling;
	}
}

void KeyValues::MergeSection( const KeyValues &section )
{
	KeyValues *pOwn = FindNamesake( *this, section );
	// pOwn is this node when the section's name is empty. The contents are then merged straight
	// into this section.
	if ( pOwn == this || ( pOwn && pOwn->BIsSection() ) )
	{
		pOwn->MergeFrom( &section );
		return;
	}
	// A value of the same name gives way to the section. It must leave the list before it is
	// deleted.
	RemoveSubKey( pOwn );
	delete pOwn;
	AddSubKey( section.MakeCopy() );
}

void KeyValues::MergeFrom( const KeyValues *pSource )
{
	if ( !pSource )
		return;
	// Values go first. If the source has a value and a section of one name, MergeSection then
	// replaces the value, so the section is what remains.
	for ( const KeyValues *pValue = pSource->GetFirstValueKey(); pValue; pValue = pValue->GetNextValueKey() )
		MergeValue( *pValue );
	for ( const KeyValues *pSection = pSource->GetFirstSectionKey(); pSection; pSection = pSection->GetNextSectionKey() )
		MergeSection( *pSection );
}

// Sorts only the direct children, by the text of their names and without regard to case, so "10"
// comes before "2". Children with equal names may change their order.
void KeyValues::SortSubKeys()
{
	CUtlVector< KeyValues * > vecChildren;
	for ( KeyValues *pChild = GetFirstSubKey(); pChild; pChild = pChild->m_pNext )
		vecChildren.AddToTail( pChild );
	if ( vecChildren.Count() < 2 )
		return;

	std::sort( vecChildren.begin(), vecChildren.end(),
		[]( const KeyValues *pA, const KeyValues *pB ) { return Q_stricmp( pA->GetName(), pB->GetName() ) < 0; } );
	CPeerChain sorted;
	for ( KeyValues *pChild : vecChildren )
		sorted.Append( pChild );
	m_value.m_section.m_pFirst = sorted.First();
}

static void AddToCRC( CRC32_t &crc, KeyValues &node )
{
	// Names count in lower case, values as they are: "Key" with the value "Ab" adds the bytes
	// keyAb. The order of the children affects the result.
	for ( const char *pch = node.GetName(); *pch; pch++ )
	{
		char chLower = char( Q_tolower( *pch ) );
		CRC32_ProcessBuffer( &crc, &chLower, 1 );
	}
	const char *pchValue = node.GetString();
	CRC32_ProcessBuffer( &crc, pchValue, Q_strlen( pchValue ) );

	for ( KeyValues *pChild = node.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
		AddToCRC( crc, *pChild );
}

uint32 KeyValues::ComputeCRC32()
{
	CRC32_t crc;
	CRC32_Init( &crc );
	AddToCRC( crc, *this );
	CRC32_Final( &crc );
	return crc;
}

const char *KeyValues::FindDuplicateKeyName() const
{
	for ( const KeyValues *pChild = GetFirstSubKey(); pChild; pChild = pChild->m_pNext )
	{
		// With children x, y, x, the look-up finds the same node for both x, so the other one is
		// reported. A child with an empty name is reported too, because its look-up returns the
		// section.
		if ( FindNamesake( *this, *pChild ) != pChild )
			return pChild->GetName();
		if ( const char *pchName = pChild->FindDuplicateKeyName() )
			return pchName;
	}
	return NULL;
}

void KeyValues::Validate( CValidator &validator, const char *pchName, bool bPush, bool bWithPeers ) const
{
	auto ClaimList = [&]( const KeyValues *pFirst ) {
		for ( const KeyValues *pNode = pFirst; pNode; pNode = pNode->m_pNext )
		{
			validator.ClaimMemory( pNode );
			// Leaves out the peers, because this loop visits them itself. Otherwise their memory
			// would be claimed more than once.
			pNode->Validate( validator, pchName, false, false );
		}
	};

	if ( bPush )
		validator.Push( "KeyValues", this, pchName );
	if ( m_bHeapText )
		validator.ClaimMemory( m_value.m_pvHeapText );
	if ( bWithPeers )
		ClaimList( m_pNext );
	ClaimList( GetFirstSubKey() );
	if ( bPush )
		validator.Pop();
}

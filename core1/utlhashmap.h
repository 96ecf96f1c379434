#pragma once

// A hash map. It has the functions of CUtlMap, and the same rules for indices and references. A loop visits the entries in the
// order of insertion, except that a new entry takes the place of a removed one.

#include "core1/checksum_hash.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"

#include <bit>

// Strings are hashed by their characters. Other keys are hashed by their bytes, so their type must not have padding.
template < class K >
struct HashFunctor
{
	static_assert( std::has_unique_object_representations_v< K >, "equal keys may differ in their bytes: write a hash functor" );

	uint32 operator()( const K &key ) const
	{
		if constexpr ( sizeof( K ) == sizeof( uint32 ) )
			return MurmurHash3Finalize( std::bit_cast< uint32 >( key ) );
		else
			return MurmurHash3_32( &key, sizeof( K ), k_nMurmurHashMapSeed );
	}
};

template < TextKey K >
struct HashFunctor< K >
{
	uint32 operator()( const char *pchKey ) const { return MurmurHash3_32( pchKey, strlen( pchKey ), k_nMurmurHashMapSeed ); }
};

template < class K, class V, class Equals = CDefEquals< K >, class Hash = HashFunctor< K > >
class CUtlHashMap : public CUtlKeyedAccess< CUtlHashMap< K, V, Equals, Hash >, K, V >
{
public:
	typedef UtlKeyValue_t< K, V > ElemType_t;
	typedef int IndexType_t;

	CUtlHashMap() = default;
	CUtlHashMap( CUtlHashMap &&other ) { Swap( other ); }
	CUtlHashMap &operator=( CUtlHashMap &&other )
	{
		CUtlHashMap( std::move( other ) ).Swap( *this );
		return *this;
	}
	~CUtlHashMap() { RemoveAll(); }

	static constexpr int InvalidIndex() { return -1; }
	int Count() const { return m_cElements; }
	bool IsEmpty() const { return m_cElements == 0; }
	int MaxElement() const { return m_cSlots; }  // all indices are below this
	bool IsValidIndex( int i ) const { return i >= 0 && i < m_cSlots && m_memNodes[i].m_unHash != k_unHashOfFree; }

	const K &Key( int i ) const { return m_memNodes[i].m_entry.key; }
	V &Element( int i ) { return m_memNodes[i].m_entry.elem; }
	const V &Element( int i ) const { return m_memNodes[i].m_entry.elem; }

	template < class U = K >
	int Find( const U &key ) const
	{
		return FindHashed( key, HashOf( key ) );
	}

	// Returns the index of the key. If the key is new, it is added with the value V().
	int Insert( K key );
	V &FindOrInsert( K key ) { return Element( Insert( std::move( key ) ) ); }
	int InsertOrOverwrite( K key, V value )
	{
		int i = Insert( std::move( key ) );
		Element( i ) = std::move( value );
		return i;
	}

	void RemoveAt( int i );
	void RemoveAll();  // keeps the memory; indices start at 0 again
	void Purge();

	// Loops over the entries and over their indices may insert and remove any entry.
	auto begin() { return CIterator< CUtlHashMap >{ this, Indices() }; }
	auto begin() const { return CIterator< const CUtlHashMap >{ this, Indices() }; }
	std::default_sentinel_t end() const { return {}; }
	auto Indices() const { return CUtlSlotRange( this ); }

	void Swap( CUtlHashMap &other );

	// Claims the memory, and calls Validate for keys and values that have it.
	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr int k_cMinBuckets = 16;
	static constexpr uint32 k_unHashOfFree = 0xFFFFFFFF;  // no key has this hash, because HashOf returns 31 bits

	struct Node_t
	{
		uint32 m_unHash;
		int m_iNext;  // the next node in the bucket or in the free list
		ElemType_t m_entry;
	};

	template < class Map >
	struct CIterator
	{
		auto &operator*() const { return m_pMap->m_memNodes[*m_slot].m_entry; }
		bool operator==( std::default_sentinel_t end ) const { return m_slot == end; }
		void operator++() { ++m_slot; }

		Map *m_pMap;
		CUtlSlotRange< CUtlHashMap > m_slot;
	};

	static uint32 HashOf( const auto &key ) { return Hash()( key ) & INT32_MAX; }
	int BucketOf( uint32 unHash ) const { return unHash & ( m_vecHashBuckets.Count() - 1 ); }
	void LinkIntoBucket( int i )
	{
		m_memNodes[i].m_iNext = std::exchange( m_vecHashBuckets[BucketOf( m_memNodes[i].m_unHash )], i );
	}

	template < class U >
	int FindHashed( const U &key, uint32 unHash ) const;
	int AllocNode();
	void DoubleBuckets();

	CUtlVector< int > m_vecHashBuckets;  // the first node of each bucket; their number is a power of two, or 0
	CUtlMemory< Node_t > m_memNodes;
	int m_cSlots = 0;
	int m_cElements = 0;
	int m_iFirstFree = InvalidIndex();
};

template < class K, class V, class Equals, class Hash >
template < class U >
int CUtlHashMap< K, V, Equals, Hash >::FindHashed( const U &key, uint32 unHash ) const
{
	if ( IsEmpty() )
		return InvalidIndex();
	int i = m_vecHashBuckets[BucketOf( unHash )];
	while ( i != InvalidIndex() && !( m_memNodes[i].m_unHash == unHash && Equals()( Key( i ), key ) ) )
		i = m_memNodes[i].m_iNext;
	return i;
}

template < class K, class V, class Equals, class Hash >
int CUtlHashMap< K, V, Equals, Hash >::Insert( K key )
{
	uint32 unHash = HashOf( key );
	int i = FindHashed( key, unHash );
	if ( i != InvalidIndex() )
		return i;

	if ( m_cElements == m_vecHashBuckets.Count() )
		DoubleBuckets();
	i = AllocNode();
	m_memNodes[i].m_unHash = unHash;
	new ( &m_memNodes[i].m_entry ) ElemType_t( std::move( key ) );
	LinkIntoBucket( i );
	m_cElements++;
	return i;
}

template < class K, class V, class Equals, class Hash >
int CUtlHashMap< K, V, Equals, Hash >::AllocNode()
{
	if ( m_iFirstFree != InvalidIndex() )
		return std::exchange( m_iFirstFree, m_memNodes[m_iFirstFree].m_iNext );
	if ( m_cSlots == m_memNodes.NumAllocated() )
		m_memNodes.Grow( 1 );
	return m_cSlots++;
}

// Nodes remember their hashes, so this is one pass over the block that looks at no key.
template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::DoubleBuckets()
{
	m_vecHashBuckets.SetCount( m_vecHashBuckets.IsEmpty() ? k_cMinBuckets : 2 * m_vecHashBuckets.Count() );
	for ( int &iFirst : m_vecHashBuckets )
		iFirst = InvalidIndex();
	for ( int i : Indices() )
		LinkIntoBucket( i );
}

template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::RemoveAt( int i )
{
	Assert( IsValidIndex( i ) );
	if ( !IsValidIndex( i ) )
		return;

	int *piLink = &m_vecHashBuckets[BucketOf( m_memNodes[i].m_unHash )];
	while ( *piLink != i )
		piLink = &m_memNodes[*piLink].m_iNext;
	*piLink = m_memNodes[i].m_iNext;
	m_memNodes[i].m_unHash = k_unHashOfFree;
	m_cElements--;

	std::destroy_at( &m_memNodes[i].m_entry );
	m_memNodes[i].m_iNext = std::exchange( m_iFirstFree, i );
}

template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::RemoveAll()
{
	for ( ElemType_t &entry : *this )
		std::destroy_at( &entry );
	m_vecHashBuckets.RemoveAll();
	m_cSlots = m_cElements = 0;
	m_iFirstFree = InvalidIndex();
}

template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::Purge()
{
	RemoveAll();
	m_vecHashBuckets.Purge();
	m_memNodes.Purge();
}

template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::Swap( CUtlHashMap &other )
{
	m_vecHashBuckets.Swap( other.m_vecHashBuckets );
	m_memNodes.Swap( other.m_memNodes );
	std::swap( m_cSlots, other.m_cSlots );
	std::swap( m_cElements, other.m_cElements );
	std::swap( m_iFirstFree, other.m_iFirstFree );
}

template < class K, class V, class Equals, class Hash >
void CUtlHashMap< K, V, Equals, Hash >::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUtlHashMap", this, pchName );
	m_vecHashBuckets.Validate( validator, "m_vecHashBuckets" );
	m_memNodes.Validate( validator, "m_memNodes" );
	UtlValidateElements( validator, *this );
}

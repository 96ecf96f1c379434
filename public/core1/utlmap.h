#pragma once

// An ordered map. The rules of CUtlRBTree for indices, references and comparisons apply here too.
//
//	CUtlMap< AppId_t, CUtlString > mapNames;
//	mapNames.InsertOrOverwrite( nAppID, "name" );
//	if ( const CUtlString *pstrName = mapNames.FindElement( nAppID ) )
//	for ( auto &[nAppID, strName] : mapNames )    // in the order of the keys
//	for ( int i : mapNames.Indices() )            // in the same order; the loop may call RemoveAt( i )

#include "public/core1/utlrbtree.h"
#include "public/core1/utlstring.h"

// An entry of a map, as a loop over the map sees it.
template < class K, class V >
struct UtlKeyValue_t
{
	explicit UtlKeyValue_t( K &&keyIn ) : key( std::move( keyIn ) ), elem() {}
	UtlKeyValue_t( K &&keyIn, V &&elemIn ) : key( std::move( keyIn ) ), elem( std::move( elemIn ) ) {}

	void Validate( CValidator &validator, const char *pchName )
	{
		UtlValidateElement( validator, key, pchName );
		UtlValidateElement( validator, elem, pchName );
	}

	K key;  // must not change while the entry is in a map
	V elem;
};

// The look-ups by key that CUtlMap and CUtlHashMap share.
template < class Map, class K, class V >
class CUtlKeyedAccess
{
public:
	template < class U = K >
	bool HasElement( const U &key ) const
	{
		return Self().Find( key ) != Map::InvalidIndex();
	}

	// Returns the key's value, or NULL if the key is not in the map.
	template < class U = K >
	const V *FindElement( const U &key ) const
	{
		auto i = Self().Find( key );
		return i == Map::InvalidIndex() ? NULL : &Self().Element( i );
	}
	template < class U = K >
	V *FindElement( const U &key )
	{
		return const_cast< V * >( std::as_const( *this ).FindElement( key ) );
	}

	// Returns a copy of the key's value, or the default. Use it for maps of pointers and numbers.
	template < class U = K >
	V FindOrDefault( const U &key, V defaultValue = V() ) const
	{
		const V *pValue = FindElement( key );
		return pValue ? *pValue : defaultValue;
	}

	// Returns false if the key was not in the map.
	template < class U = K >
	bool Remove( const U &key )
	{
		auto i = Self().Find( key );
		if ( i == Map::InvalidIndex() )
			return false;
		static_cast< Map * >( this )->RemoveAt( i );
		return true;
	}

private:
	const Map &Self() const { return *static_cast< const Map * >( this ); }
};

template < class K, class V, class I = int, class L = CDefLess< K > >
class CUtlMap : public CUtlKeyedAccess< CUtlMap< K, V, I, L >, K, V >
{
public:
	typedef UtlKeyValue_t< K, V > Node_t;
	typedef I IndexType_t;

	CUtlMap() = default;
	explicit CUtlMap( L lessFunc, int nGrowSize = 0, int nInitSize = 0 ) : m_Tree( { lessFunc }, nGrowSize, nInitSize ) {}
	void SetLessFunc( L lessFunc ) requires std::is_pointer_v< L > { m_Tree.SetLessFunc( { lessFunc } ); }

	static constexpr I InvalidIndex() { return CUtlRBTreeBase< I >::InvalidIndex(); }
	int Count() const { return m_Tree.Count(); }
	bool IsEmpty() const { return m_Tree.IsEmpty(); }
	I MaxElement() const { return m_Tree.MaxElement(); }
	bool IsValidIndex( I i ) const { return m_Tree.IsValidIndex( i ); }

	// Access by index. There is no operator[], because with numbers as keys it would look like a look-up by key.
	const K &Key( I i ) const { return m_Tree[i].key; }
	V &Element( I i ) { return m_Tree[i].elem; }
	const V &Element( I i ) const { return m_Tree[i].elem; }

	// Look-up by key, or by any other type that L can compare with a key. These return InvalidIndex() if nothing is found.
	template < class U = K >
	I Find( const U &key ) const
	{
		return m_Tree.Find( key );
	}
	template < class U = K >
	I FindFirst( const U &key ) const  // of several equal keys, the oldest
	{
		return m_Tree.FindFirst( key );
	}

	// Always adds an entry, even if the key is in the map already. It is placed behind the entries with an equal key.
	I Insert( K key ) { return m_Tree.InsertAt( m_Tree.FindInsertionPosition( key, false ), std::move( key ) ); }
	I Insert( K key, V value )
	{
		return m_Tree.InsertAt( m_Tree.FindInsertionPosition( key, false ), std::move( key ), std::move( value ) );
	}

	// Adds the entry, or replaces key and value of the existing one, which keeps its index.
	I InsertOrOverwrite( K key, V value )
	{
		auto position = m_Tree.FindInsertionPosition( key, true );
		if ( !position.m_bIsDuplicate )
			return m_Tree.InsertAt( position, std::move( key ), std::move( value ) );
		m_Tree[position.m_iParent] = Node_t( std::move( key ), std::move( value ) );
		return position.m_iParent;
	}

	// Returns the key's value. If the key is new, it is added with the value V().
	V &FindOrInsert( K key )
	{
		auto position = m_Tree.FindInsertionPosition( key, true );
		return Element( position.m_bIsDuplicate ? position.m_iParent : m_Tree.InsertAt( position, std::move( key ) ) );
	}

	void RemoveAt( I i ) { m_Tree.RemoveAt( i ); }
	void RemoveAll() { m_Tree.RemoveAll(); }
	void Purge() { m_Tree.Purge(); }

	I FirstInorder() const { return m_Tree.FirstInorder(); }
	I LastInorder() const { return m_Tree.LastInorder(); }
	I NextInorder( I i ) const { return m_Tree.NextInorder( i ); }
	I PrevInorder( I i ) const { return m_Tree.PrevInorder( i ); }

	auto begin() { return m_Tree.begin(); }
	auto begin() const { return m_Tree.begin(); }
	auto end() const { return m_Tree.end(); }
	auto Indices() const { return m_Tree.Indices(); }  // in the order of the keys; the loop may remove the current entry
	auto Slots() const { return m_Tree.Slots(); }      // in the order of the indices; the loop may remove any entry

	void Swap( CUtlMap &other ) { m_Tree.Swap( other.m_Tree ); }
	void Validate( CValidator &validator, const char *pchName ) { m_Tree.Validate( validator, pchName ); }

private:
	// Compares keys with keys and with whole entries, so that a search need not construct an entry.
	struct CKeyLess
	{
		static const K &KeyOf( const Node_t &node ) { return node.key; }
		static const auto &KeyOf( const auto &key ) { return key; }
		bool operator()( const auto &lhs, const auto &rhs ) const { return m_less( KeyOf( lhs ), KeyOf( rhs ) ); }
		explicit operator bool() const requires std::is_pointer_v< L > { return m_less != NULL; }

		[[no_unique_address]] L m_less;
	};

	CUtlRBTree< Node_t, I, CKeyLess > m_Tree;
};

// A map with strings as keys, which ignores their case. It stores copies of the keys.
template < class T >
using CUtlDict = CUtlMap< CUtlString, T, int, CCaselessLess >;

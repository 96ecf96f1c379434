#pragma once

// Values by ordered keys. What CUtlRBTree says of indices, references and orderings holds here.
//
//	CUtlMap< AppId_t, CUtlString > mapNames;
//	mapNames.InsertOrOverwrite( nAppID, "name" );
//	if ( const CUtlString *pstrName = mapNames.FindElement( nAppID ) )
//	for ( auto &[nAppID, strName] : mapNames )    // by ascending key
//	for ( int i : mapNames.Indices() )            // the same, and RemoveAt( i ) is allowed

#include "core1/utlrbtree.h"
#include "core1/utlstring.h"

// What a map holds, and what a loop over it sees.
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

	K key;  // not to be changed while it is in a map
	V elem;
};

// What every kind of map does by key, made of its Find, Element and RemoveAt.
template < class Map, class K, class V >
class CUtlKeyedAccess
{
public:
	template < class U = K >
	bool HasElement( const U &key ) const
	{
		return Self().Find( key ) != Map::InvalidIndex();
	}

	// The key's value, or NULL.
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

	// A copy of the key's value, or the default: for maps of pointers and numbers.
	template < class U = K >
	V FindOrDefault( const U &key, V defaultValue = V() ) const
	{
		const V *pValue = FindElement( key );
		return pValue ? *pValue : defaultValue;
	}

	// False when the key was not there.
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

	// By index. There is no operator[]: with numbers for keys it would be taken for a lookup.
	const K &Key( I i ) const { return m_Tree[i].key; }
	V &Element( I i ) { return m_Tree[i].elem; }
	const V &Element( I i ) const { return m_Tree[i].elem; }

	// By key, or by anything that L compares with one.
	template < class U = K >
	I Find( const U &key ) const
	{
		return m_Tree.Find( key );
	}
	template < class U = K >
	I FindFirst( const U &key ) const  // the oldest of equal keys
	{
		return m_Tree.FindFirst( key );
	}

	// Adds even when the key is there, behind its equals.
	I Insert( K key ) { return m_Tree.InsertAt( m_Tree.FindInsertionPosition( key, false ), std::move( key ) ); }
	I Insert( K key, V value )
	{
		return m_Tree.InsertAt( m_Tree.FindInsertionPosition( key, false ), std::move( key ), std::move( value ) );
	}

	// A key that is there keeps its index and takes the new spelling and value.
	I InsertOrOverwrite( K key, V value )
	{
		auto position = m_Tree.FindInsertionPosition( key, true );
		if ( !position.m_bIsDuplicate )
			return m_Tree.InsertAt( position, std::move( key ), std::move( value ) );
		m_Tree[position.m_iParent] = Node_t( std::move( key ), std::move( value ) );
		return position.m_iParent;
	}

	// The key's value, which is V() when the key is new.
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
	auto Indices() const { return m_Tree.Indices(); }  // by key; the loop may remove the one at hand
	auto Slots() const { return m_Tree.Slots(); }      // in storage order; the loop may remove any

	void Swap( CUtlMap &other ) { m_Tree.Swap( other.m_Tree ); }
	void Validate( CValidator &validator, const char *pchName ) { m_Tree.Validate( validator, pchName ); }

private:
	// Compares nodes and bare keys in any pairing, so that a search builds no node.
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

// Values by name, without regard to case. It keeps its own copies of the names.
template < class T >
using CUtlDict = CUtlMap< CUtlString, T, int, CCaselessLess >;

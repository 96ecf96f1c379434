#pragma once

#include "public/core1/utlmap.h"

#include <optional>

// For each key, an ordered set of values and the position of one enumeration. A position is the value that was last
// returned, so it stays meaningful when values come and go.
template < class TKey, class TValue >
class CEnumerableSets
{
public:
	void Insert( TKey key, TValue value ) { m_mapSets.FindOrInsert( key ).InsertIfAbsent( value ); }
	void Remove( TKey key, TValue value )
	{
		Set_t *pSet = m_mapSets.FindElement( key );
		if ( pSet && pSet->Remove( value ) && pSet->IsEmpty() )
			m_mapSets.Remove( key );
	}

	// Empty for an unknown key.
	const CUtlRBTree< TValue > &Get( TKey key ) const
	{
		const Set_t *pSet = m_mapSets.FindElement( key );
		return pSet ? *pSet : m_setEmpty;
	}

	// Enumerate the values of a key in ascending order. After the last value, Next returns nothing until First is called.
	std::optional< TValue > First( TKey key ) { return MoveTo( key, Get( key ).FirstInorder() ); }
	std::optional< TValue > Next( TKey key )
	{
		const TValue *pLast = m_mapPositions.FindElement( key );
		return pLast ? MoveTo( key, FindFirstAbove( Get( key ), *pLast ) ) : std::nullopt;
	}
	void EndEnumerations() { m_mapPositions.RemoveAll(); }

	void Validate( CValidator &validator, const char *pchName )
	{
		m_mapSets.Validate( validator, pchName );
		m_mapPositions.Validate( validator, pchName );
	}

private:
	using Set_t = CUtlRBTree< TValue >;

	static int FindFirstAbove( const Set_t &set, TValue value )
	{
		const auto position = set.FindInsertionPosition( value, false );
		return set.IsEmpty() || position.m_bLeftChild ? position.m_iParent : set.NextInorder( position.m_iParent );
	}

	std::optional< TValue > MoveTo( TKey key, int iValue )
	{
		if ( iValue != Set_t::InvalidIndex() )
			return m_mapPositions.FindOrInsert( key ) = Get( key )[iValue];
		m_mapPositions.Remove( key );
		return std::nullopt;
	}

	CUtlMap< TKey, Set_t > m_mapSets;
	CUtlMap< TKey, TValue > m_mapPositions;
	Set_t m_setEmpty;
};

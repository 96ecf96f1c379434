#pragma once

#include "core1/utlhashmap.h"
#include "public/tavokid.h"

// The users who are known through one clan, chat room or game server, in the order of their arrival.
//
// A room can have thousands of members, so finding, adding and removing one take constant time: a removal leaves a gap,
// and the gaps are closed in one pass when the list is read or is half empty.
class CFriendSource
{
public:
	struct Item_t
	{
		CTavokID m_tavokID;
		EClanRank m_eClanRank = k_EClanRankNone;
		bool m_bCounted = false;  // the user had a record on arrival, which counts this source
	};

	int Count() const { return m_mapPositions.Count(); }

	// The results are valid until the next Add or Remove.
	const CUtlVector< Item_t > &GetUsers();
	Item_t *Find( CTavokID tavokID );

	// The user must not be listed yet.
	void Add( const Item_t &item );
	void Remove( CTavokID tavokID );

	void Validate( CValidator &validator, const char *pchName );

private:
	void CloseGaps();

	CUtlVector< Item_t > m_vecUsers;  // an item is a gap unless m_mapPositions points at it
	CUtlHashMap< CTavokID, int > m_mapPositions;
};

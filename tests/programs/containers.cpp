// What tools/gdb.py is tried on.

#include "core1/netadr.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"

#include <stdlib.h>

struct Containers_t
{
	CUtlVector< CUtlString > m_vecNames;
	CUtlMap< int, CUtlString > m_mapNames;
	CUtlHashMap< uint32, int > m_mapCounts;
	CUtlVector< netadr_t > m_vecEmpty;
	netadr_t m_adr{ 0x7F000001, 27015 };
};

int main()
{
	Containers_t containers;
	containers.m_vecNames.AddToTail( "first" );
	containers.m_vecNames.AddToTail( "" );
	// The keys go in unsorted, so insertion order and key order differ. Removing 2 afterwards
	// leaves 1 and 3.
	for ( int nKey : { 3, 1, 2 } )
		containers.m_mapNames.Insert( nKey, CUtlStringBuilder( "name %d", nKey ).Get() );
	containers.m_mapNames.Remove( 2 );
	containers.m_mapCounts.FindOrInsert( 7 ) = 70;
	containers.m_mapCounts.FindOrInsert( 8 ) = 80;
	// Only 8, with the value 80, remains.
	containers.m_mapCounts.Remove( 7u );
	// Aborting here keeps the containers alive for a debugger, before their destructors could run.
	abort();
}

#include "clientdll/matchmaking/lobbytree.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

using namespace std::literals;

static std::vector< std::string > Samples()
{
	return { "\0\0\x01map\0harbour\0\0teams\0\x01red\0"
			 "4\0\x08\x02size\0\x07\0\0\0\x08\x08"s };
}

// Whatever a stranger's tree holds, a game can list it and change it.
static bool BReadTree( const uint8 *pubData, uint32 cubData )
{
	CLobbyTree tree( std::string_view( reinterpret_cast< const char * >( pubData ), cubData ) );
	const int cKeys = tree.Count();
	for ( int iKey = 0; iKey < cKeys; iKey++ )
		tree.Get( tree.GetByIndex( iKey )->m_strName.c_str() );

	tree.SortKeys();
	if ( tree.Set( "teams/red", "5" ) == tree.k_ESetDone && ( tree.Get( "teams/red" ) != "5"sv || !tree.BDelete( "teams/red" ) ) )
		abort();
	return cKeys > 0;
}

static CFuzzEntry s_entry( "lobbytree", Samples, BReadTree );

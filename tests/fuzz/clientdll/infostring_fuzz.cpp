#include "clientdll/gameserver/infostring.h"

#include "tests/fuzz/fuzz.h"

#include <stdlib.h>
#include <string.h>

static std::vector< std::string > Samples()
{
	return { "\\name\\Player1\\team\\red\\*id\\7", "team\\blue\\" + std::string( 2048, 'k' ) + "\\" + std::string( 2048, 'v' ) };
}

// The bytes serve as the string, in a block without room to spare, and their end as a new value.
static bool BEditInfoString( const uint8 *pubData, uint32 cubData )
{
	std::vector< char > vecInfo( pubData, pubData + cubData );
	vecInfo.push_back( '\0' );
	char *pchInfo = vecInfo.data();
	const bool bHasTeam = *InfoString_GetValue( pchInfo, "team" );
	const std::string strKey = InfoString_FindLargestKey( pchInfo );
	const std::string strValue = pchInfo + cubData - std::min( cubData, 8u );

	InfoString_SetValue( pchInfo, "name", strValue.c_str(), vecInfo.size() );
	InfoString_SetValueRaw( pchInfo, strKey.c_str(), strValue.c_str(), vecInfo.size() );
	InfoString_RemoveKeysWithPrefix( pchInfo, '*' );
	if ( strnlen( pchInfo, vecInfo.size() ) == vecInfo.size() )
		abort();
	return bHasTeam;
}

static CFuzzEntry s_entry( "infostring", Samples, BEditInfoString );

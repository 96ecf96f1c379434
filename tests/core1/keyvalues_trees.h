#pragma once

// KeyValues trees for tests: made from text, and shown with their names and kinds.

#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"

#include <gtest/gtest.h>
#include <string>

// A section "r" with these entries.
inline CKeyValuesAutoDelete Tree( const std::string &strEntries )
{
	CKeyValuesAutoDelete pTree( new KeyValues( "" ) );
	EXPECT_TRUE( pTree->LoadFromBuffer( "test", ( "r {" + strEntries + "}" ).c_str() ) );
	return pTree;
}

// The node and its peers: r{an_int=1 a_string='x' a_float=3:1.500000}, other kinds with their number.
inline std::string Show( const KeyValues *pFirst )
{
	std::string str;
	for ( const KeyValues *pNode = pFirst; pNode; pNode = pNode->GetNextKey() )
	{
		char rgchValue[512] = "";
		pNode->GetStringIntoBuffer( {}, rgchValue, sizeof( rgchValue ) );
		str.append( pNode == pFirst ? "" : " " ).append( pNode->GetName() );
		if ( pNode->BIsSection() )
			str.append( "{" ).append( Show( pNode->GetFirstSubKey() ) ).append( "}" );
		else if ( pNode->GetDataType() == KeyValues::TYPE_STRING )
			str.append( "='" ).append( rgchValue ).append( "'" );
		else if ( pNode->GetDataType() == KeyValues::TYPE_INT )
			str.append( "=" ).append( rgchValue );
		else
			str.append( "=" ).append( std::to_string( pNode->GetDataType() ) ).append( ":" ).append( rgchValue );
	}
	return str;
}

inline std::string BytesOf( const CUtlBuffer &buf )
{
	return { static_cast< const char * >( buf.Base() ), size_t( buf.TellMaxPut() ) };
}

inline std::string Repeat( const std::string &str, int cTimes )
{
	std::string strAll;
	while ( cTimes-- > 0 )
		strAll += str;
	return strAll;
}

// How many levels lie below the node, along the first children.
inline int DepthOf( const KeyValues *pNode )
{
	int nDepth = 0;
	while ( ( pNode = pNode->GetFirstSubKey() ) )
		nDepth++;
	return nDepth;
}

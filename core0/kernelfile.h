#pragma once

// Private to core0.

#include <stdio.h>
#include <string>

// Returns the contents of a file below /proc or /sys, or an empty string if it cannot be read. This uses no C++ stream,
// because a program that another thread starts meanwhile would inherit the stream's descriptor.
inline std::string ReadKernelFile( const std::string &strPath )
{
	std::string strContents;
	FILE *pFile = fopen( strPath.c_str(), "re" );
	if ( !pFile )
		return strContents;

	char rgchPiece[4096];
	while ( size_t cch = fread( rgchPiece, 1, sizeof( rgchPiece ), pFile ) )
		strContents.append( rgchPiece, cch );
	fclose( pFile );
	return strContents;
}

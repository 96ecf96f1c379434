#pragma once

#include "core0/strtools.h"

#include <string>

// The bytes of a hexadecimal text, in which blanks may stand between fields: "01 b6040000".
inline std::string HexBytes( std::string strHex )
{
	std::erase( strHex, ' ' );
	std::string strBytes( strHex.size() / 2, '\0' );
	Q_hextobinary( strHex.data(), int( strHex.size() ), strBytes.data(), int( strBytes.size() ) );
	return strBytes;
}

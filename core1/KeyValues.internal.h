#pragma once

// Shared by the text, binary and JSON readers.

#include "core1/KeyValues.h"
#include "corestd/keyvaluessystem.h"

// Returns the name's symbol, adding the name if it is new; or the invalid symbol if there is no room for it.
inline HKeySymbol InternKeyName( const char *pchName, int cchName, EKeyValuesSource eSource )
{
	IKeyValuesSystem *pNames = KeyValuesSystemTavok();
	if ( eSource == k_EKeyValuesFromOutside )
		return pNames->GetSymbolForOutsideText( pchName, cchName );
	return pNames->GetSymbolForText( pchName, cchName );
}

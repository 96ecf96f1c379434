#pragma once

// The table of all KeyValues names in the process. It stores each name once, and a node holds only the name's 24-bit symbol.
//
// Names match in any case of their ASCII letters, yet each node keeps its own spelling. So a symbol has two parts: the upper
// 20 bits are equal for "Name", "name" and "NAME", and the lower 4 bits tell these spellings apart. Compare symbols with
// BSameKeyName, never with ==.

#include "core0/platform.h"

typedef int32 HKeySymbol;

inline constexpr HKeySymbol k_hKeySymbolInvalid = 0;
inline constexpr int k_cKeySymbolBits = 24;
inline constexpr int k_cKeySpellingBits = 4;

// How many new names, or new spellings, untrusted data may add to the table in the life of the process: about a
// quarter of the table. A long name counts once more for every 64 characters.
inline constexpr int k_cOutsideKeyNames = 250000;

// The part of a symbol that all spellings of a name share. It is 0 only for the invalid symbol.
constexpr int32 KeyNameClass( HKeySymbol hSymbol )
{
	return hSymbol >> k_cKeySpellingBits;
}

constexpr bool BSameKeyName( HKeySymbol hA, HKeySymbol hB )
{
	return KeyNameClass( hA ) == KeyNameClass( hB );
}

// Any thread may call these at any time, even from static initialisers and destructors. Symbols and their strings last as
// long as the process.
class IKeyValuesSystem
{
public:
	// With bCreate, returns the symbol of exactly this spelling, and adds it to the table if it is new. A name can have 16
	// spellings; any further one gets the symbol of the first.
	// Without bCreate, returns a symbol that BSameKeyName can compare, or the invalid symbol for an unknown name.
	// Also returns the invalid symbol for NULL, and after a report if the table is full (about a million names).
	virtual HKeySymbol GetSymbolForString( const char *pchName, bool bCreate = true ) = 0;

	// Returns "" for an invalid symbol.
	virtual const char *GetStringForSymbol( HKeySymbol hSymbol ) = 0;

	// Returns the symbol for a node with this name, and adds it to the table if it is new. hFirstSpelling receives the symbol
	// of the first spelling that the table has seen.
	virtual HKeySymbol GetSymbolForNodeName( const char *pchName, HKeySymbol &hFirstSpelling ) = 0;

	// Returns the value of a condition in a text file, such as [$DEMO], that the reader does not know itself: always false.
	virtual bool GetKeyValuesExpressionSymbol( const char *pchName ) = 0;

	// Like GetSymbolForString, for a name of cchName characters that need not be terminated. A reader can so pass names
	// straight from its input.
	virtual HKeySymbol GetSymbolForText( const char *pchName, int cchName, bool bCreate = true ) = 0;

	// Like GetSymbolForText with bCreate, for a name that a stranger chose. Once k_cOutsideKeyNames is used up, a new
	// name gives the invalid symbol, and a new spelling of a known name gives that name's first spelling.
	virtual HKeySymbol GetSymbolForOutsideText( const char *pchName, int cchName ) = 0;

protected:
	~IKeyValuesSystem() = default;
};

CORE0_INTERFACE IKeyValuesSystem *KeyValuesSystemTavok();

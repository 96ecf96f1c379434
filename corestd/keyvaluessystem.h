#pragma once

// The names of all KeyValues nodes of the process, each kept once and known by a 24-bit symbol.
//
// Names match without regard to the case of ASCII letters, yet each node keeps its own spelling. So the
// upper 20 bits of a symbol are its name class, shared by "Name", "name" and "NAME", and the lower 4 say
// which spelling it is. Compare symbols with BSameKeyName, never with ==.

#include "core0/platform.h"

typedef int32 HKeySymbol;

inline constexpr HKeySymbol k_hKeySymbolInvalid = 0;
inline constexpr int k_cKeySymbolBits = 24;
inline constexpr int k_cKeySpellingBits = 4;

// How many new names, or new spellings, untrusted data may add to the table in the life of the process: about a
// quarter of the table. A long name counts once more for every 64 characters.
inline constexpr int k_cOutsideKeyNames = 250000;

// Equal for all spellings of a name; 0 only for the invalid symbol.
constexpr int32 KeyNameClass( HKeySymbol hSymbol )
{
	return hSymbol >> k_cKeySpellingBits;
}

constexpr bool BSameKeyName( HKeySymbol hA, HKeySymbol hB )
{
	return KeyNameClass( hA ) == KeyNameClass( hB );
}

// Any thread may call it, at any time: also from static initialisers and destructors. Symbols and their
// texts last as long as the process.
class IKeyValuesSystem
{
public:
	// With bCreate the symbol of exactly this spelling; the seventeenth spelling of a name gets the first
	// one's. Without, a symbol of the name's class. Invalid for NULL, for a name that is unknown and not to
	// be created, and, after a report, when a million names have filled the table.
	virtual HKeySymbol GetSymbolForString( const char *pchName, bool bCreate = true ) = 0;

	// "" for what is no symbol.
	virtual const char *GetStringForSymbol( HKeySymbol hSymbol ) = 0;

	// The symbol that a node of this name holds, created when missing. The second is that of the name's
	// first spelling.
	virtual HKeySymbol GetSymbolForNodeName( const char *pchName, HKeySymbol &hFirstSpelling ) = 0;

	// The value of a condition such as "$DEMO" that the text reader does not know itself: false.
	virtual bool GetKeyValuesExpressionSymbol( const char *pchName ) = 0;

	// As GetSymbolForString, for cchName characters without a NUL among or behind them: a reader takes
	// names straight from its input.
	virtual HKeySymbol GetSymbolForText( const char *pchName, int cchName, bool bCreate = true ) = 0;

	// Like GetSymbolForText with bCreate, for a name that a stranger chose. Once k_cOutsideKeyNames is used up, a new
	// name gives the invalid symbol, and a new spelling of a known name gives that name's first spelling.
	virtual HKeySymbol GetSymbolForOutsideText( const char *pchName, int cchName ) = 0;

protected:
	~IKeyValuesSystem() = default;
};

CORE0_INTERFACE IKeyValuesSystem *KeyValuesSystemTavok();

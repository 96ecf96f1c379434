#pragma once

// The service's rules for account names, e-mail addresses and persona (display) names. Letters and digits mean ASCII, in
// every locale. The cub arguments are the size of the buffer: a text without a terminator inside it is invalid.

class CUtlString;

// Allows letters, digits and '_', and also the empty text.
bool BIsValidAccountNameCharset( const char *pchName, int cubName );

// Allows letters, digits, '_' and '-'. Without bAllowAllDigits, a name of digits is invalid if the number is a valid
// CTavokID.
bool BIsValidAccountName( const char *pchName, int cubName, bool bAllowAllDigits );

// Checks only the syntax. cubAddress must be the exact length plus 1 for the terminator.
bool BIsValidEmailAddress( const char *pchAddress, int cubAddress );

// Returns true if the text contains a reserved word, in upper or lower case: an offensive word, or one with which somebody
// could pretend to be the service or its staff.
bool BContainsReservedPersonaWord( const char *pchText );

// Cleans a display name: repairs the UTF-8, trims white space, removes unprintable characters, cuts it to 32 characters,
// and replaces reserved words with asterisks, also if they are written with look-alike letters. If nothing is left, the
// name becomes "< blank >".
//
// Returns true if it replaced a reserved word or set "< blank >", not for other changes. An empty name stays empty. A name
// whose normal form does not fit 128 bytes becomes empty, because it cannot be searched for reserved words.
bool BSanitizePersonaName( CUtlString *pstrName );

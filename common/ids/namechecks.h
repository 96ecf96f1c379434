#pragma once

// The service's rules for the names that people choose. Letters and digits are ASCII ones in every locale.
// A count is the room in which the text must end, terminator included; nothing beyond it is read.

class CUtlString;

// Letters, digits and '_'. The empty text passes.
bool BIsValidAccountNameCharset( const char *pchName, int cubName );

// Letters, digits, '_' and '-'. Unless it is allowed, a name of digits alone must not read as a valid account id.
bool BIsValidAccountName( const char *pchName, int cubName, bool bAllowAllDigits );

// By its form alone. Here the count must be exact: the length and one for the terminator.
bool BIsValidEmailAddress( const char *pchAddress, int cubAddress );

// Words with which somebody could pose as the service or its staff, and offensive ones; in any case of letters.
bool BContainsReservedPersonaWord( const char *pchText );

// Makes a display name fit to show: valid UTF-8, trimmed, without unprintable characters, of at most 32 characters,
// with asterisks over reserved words, also those written in look-alike letters. True only when a word was masked or
// nothing was left, which gives "< blank >"; the name may have changed otherwise too. An empty name stays, and one
// that is too long to be searched once its ligatures are spelled out becomes empty.
bool BSanitizePersonaName( CUtlString *pstrName );

#pragma once

// Info strings, in which older game-server protocols carry keys and values:
//
//	\name\Player1\team\red
//
// The first backslash may be missing. Keys match with case. Keys that begin with '*' are reserved for the server.
// A refusal is printed with Msg.
// Nothing in the product calls this unit.

// Returns "" for a missing key. The result is cut to 2,047 characters, and lasts for three more calls.
const char *InfoString_GetValue( const char *pchInfo, const char *pchKey );

// Replaces the key's pair by a new one at the end; an empty or NULL value only removes it. Characters that older clients
// cannot show are left out. If the pair does not fit into cubInfo bytes, the largest unprotected pairs make room for a
// protected key, and any other key is refused. Only InfoString_SetValueRaw accepts reserved keys.
void InfoString_SetValue( char *pchInfo, const char *pchKey, const char *pchValue, int cubInfo );
void InfoString_SetIntValue( char *pchInfo, const char *pchKey, int nValue, int cubInfo );
void InfoString_SetValueRaw( char *pchInfo, const char *pchKey, const char *pchValue, int cubInfo );

void InfoString_RemoveKey( char *pchInfo, const char *pchKey );
void InfoString_RemoveKeysWithPrefix( char *pchInfo, char chPrefix );

// The reserved keys, and those without which a player cannot play. They are never removed to make room.
bool InfoString_IsProtectedKey( const char *pchKey );

// The key of the longest unprotected pair, or "". The result is cut to 2,047 characters, and lasts until the next call.
const char *InfoString_FindLargestKey( const char *pchInfo );

// One line for each pair.
void InfoString_Print( const char *pchInfo );

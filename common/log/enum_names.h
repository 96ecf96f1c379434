#pragma once

// The texts of the shared enumerations, for logs, consoles and configuration keys. The tables in
// public/enums/ say which of these functions an enumeration has; for EUniverse they are:
//
//   const char *PchNameFromEUniverse( EUniverse )   the value's name; for an unknown value, asserts and returns "Unknown"
//   EUniverse EUniverseFromName( const char * )     ignores case; for an unknown name, returns the table's default
//   bool BIsValidEUniverse( EUniverse )             whether the table has the value
//
// Any thread may call them. The names are never freed.

#include "public/tavoktypes.h"

#define ON_BEGIN( EType ) const char *PchNameFrom##EType( EType eValue );
#define ON_PARSER( EType, eDefault ) EType EType##FromName( const char *pchName );
#define ON_CHECK( EType ) bool BIsValid##EType( EType eValue );
#include "public/enums/all.inc"

// For an enumeration without a table: return "Unknown" and false for every value.
const char *PchNameFromUnlistedEnum( int32 nValue );
bool BIsValidUnlistedEnum( int32 nValue );

const char *PchNameFromBool( bool bValue );

// Returns an IPv4 address in host order as "10.0.0.1", in a temporary text buffer (public/temptextbuffer.h).
const char *PchNameFromIP( uint32 unIP );

// Convert between a numbering of 24 items and one of 23, in which items 6 and 7 are the same. Return -1 for an index
// past the end.
int32 RemapIndexSkippingSeven( uint32 unIndex );
int32 RemapIndexMergingSeven( uint32 unIndex );

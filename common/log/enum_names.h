#pragma once

// The texts of the shared enumerations, for logs, consoles and configuration keys. The tables in
// public/enums/ say which of these functions an enumeration has; for EUniverse they are:
//
//   const char *PchNameFromEUniverse( EUniverse )   static text; "Unknown", after an assertion, for a value without a row
//   EUniverse EUniverseFromName( const char * )     the whole text in any letter case; else the table's default
//   bool BIsValidEUniverse( EUniverse )             whether the value has a row
//
// Any thread may call them.

#include "public/tavoktypes.h"

#define ON_BEGIN( EType ) const char *PchNameFrom##EType( EType eValue );
#define ON_PARSER( EType, eDefault ) EType EType##FromName( const char *pchName );
#define ON_CHECK( EType ) bool BIsValid##EType( EType eValue );
#include "public/enums/all.inc"

// In place of the functions above, for a type that has no table: "Unknown" and false for every value.
const char *PchNameFromUnlistedEnum( int32 nValue );
bool BIsValidUnlistedEnum( int32 nValue );

const char *PchNameFromBool( bool bValue );

// An IPv4 address in host order as dotted decimal, in one of the thread's temporary text buffers.
const char *PchNameFromIP( uint32 unIP );

// Between a numbering of 24 things and one of 23, in which the things 6 and 7 are one. -1 past the end.
int32 RemapIndexSkippingSeven( uint32 unIndex );
int32 RemapIndexMergingSeven( uint32 unIndex );

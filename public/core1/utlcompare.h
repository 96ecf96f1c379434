#pragma once

// How containers compare keys unless told otherwise: by the key's own operators, and texts by their
// bytes. A container with CUtlString keys is therefore searched with a plain text, without a copy of it.

#include "core0/strtools.h"

#include <type_traits>

template < class T >
concept TextKey = std::is_convertible_v< const T &, const char * >;

template < class T >
struct CDefLess
{
	bool operator()( const T &lhs, const T &rhs ) const { return lhs < rhs; }
};

template < TextKey T >
struct CDefLess< T >
{
	bool operator()( const char *pchLeft, const char *pchRight ) const { return strcmp( pchLeft, pchRight ) < 0; }
};

// Texts without regard to the case of ASCII letters.
struct CCaselessLess
{
	bool operator()( const char *pchLeft, const char *pchRight ) const { return Q_stricmp( pchLeft, pchRight ) < 0; }
};

template < class T >
struct CDefEquals
{
	bool operator()( const T &lhs, const T &rhs ) const { return lhs == rhs; }
};

template < TextKey T >
struct CDefEquals< T >
{
	bool operator()( const char *pchLeft, const char *pchRight ) const { return strcmp( pchLeft, pchRight ) == 0; }
};

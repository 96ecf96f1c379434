#pragma once

// The comparisons that containers use by default: strings byte by byte, and other keys by their operators. So a container with
// CUtlString keys can be searched with a plain const char *, without a copy.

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

// Compares strings, and ignores the case of ASCII letters.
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

#pragma once

// Games read records at fixed offsets. The C program record_reader has those offsets written out by hand, and these
// functions return what it finds in a record: "name=value" for each field.

#include "tests/support/files.h"
#include "tests/support/process.h"

template < class T >
std::string ReadAsGame( const std::string &strKind, const T &record )
{
	return OutputOf( BuiltPath( "record_reader" ) + ' ' + strKind, { reinterpret_cast< const char * >( &record ), sizeof( T ) } );
}

template < class T >
std::string ReadAsGame( const T &callback )
{
	return ReadAsGame( std::to_string( T::k_iCallback ), callback );
}

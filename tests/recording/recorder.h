#pragma once

// What the generated recording implementations ("recording/iclientuser.h") do: write down each call as a line, and answer
// with a pattern. A test that needs real behaviour derives from such a class and overrides a few methods.
//
//	GetChatMessage( id:7, 2, [4], out, out )      a buffer shows its capacity
//	FileWrite( 0, 0, "save", <0102ff> )           an array shows its bytes, or their number if there are many
//
// The out-values of a call become 3, 4, 5 ... in the order of the parameters: a float gets a half more, a bool is true, a
// string is "text", and a record has the number in every byte. A buffer begins with up to 16 letters, "abc...".

#include "public/tavokid.h"
#include "public/types/stringlist.h"

#include <atomic>
#include <mutex>
#include <string.h>
#include <string>
#include <type_traits>

class CRecorder
{
public:
	// Returns the calls since the last Take, separated by "; ".
	std::string Take();

	std::atomic< int64 > m_nResult = 1;  // converted to each method's result type; a string result is "result"
	std::atomic< bool > m_bWriteOuts = true;

	// The rest is for the generated code. One thread at a time makes calls.

	void Begin( const char *pchMethod );

	template < class T >
	void In( T value )
	{
		if constexpr ( std::is_floating_point_v< T > )
			AddFloat( value );
		else if constexpr ( std::is_integral_v< T > || std::is_enum_v< T > )
			AddInteger( int64( value ) );
		else if constexpr ( std::is_pointer_v< T > )
			Add( value ? "pointer" : "NULL" );
		else
			AddBytes( &value, sizeof( value ), 1 );
	}
	void In( bool bValue ) { Add( bValue ? "true" : "false" ); }
	void In( const char *pchString );
	void In( CTavokID tavokID );
	void In( CGameID gameID );
	void In( const IPCStringList_t *pList );

	template < class T >
	void Array( const T *pElements, int32 cElements, size_t cubElement )
	{
		AddBytes( pElements, cElements * cubElement, alignof( std::conditional_t< std::is_void_v< T >, char, T > ) );
	}

	template < class T >
	void Out( T *pValue )
	{
		if ( BAddOut( pValue ) )
			*pValue = Pattern< T >( m_nNextOut++, "text" );
	}
	void Buffer( void *pvData, int32 cElements, size_t cubElement );

	template < class T >
	T End()
	{
		EndLine();
		if constexpr ( !std::is_void_v< T > )
			return Pattern< T >( m_nResult, "result" );
	}

private:
	template < class T >
	static T Pattern( int64 nValue, const char *pchText )
	{
		T value = {};
		if constexpr ( std::is_same_v< T, const char * > )
			value = pchText;
		else if constexpr ( std::is_floating_point_v< T > )
			value = T( nValue ) + T( 0.5 );
		else if constexpr ( !std::is_class_v< T > && !std::is_pointer_v< T > )
			value = T( nValue );
		else if constexpr ( std::is_same_v< T, CTavokID > || std::is_same_v< T, CGameID > )
			value = T( uint64( nValue ) );
		else if constexpr ( std::is_class_v< T > )
			memset( static_cast< void * >( &value ), uint8( nValue ), sizeof( value ) );
		return value;
	}

	void Add( std::string_view argument );
	void AddInteger( int64 nValue );
	void AddFloat( double flValue );
	void AddBytes( const void *pvData, size_t cubData, size_t cubAlignment );
	bool BAddOut( const void *pvValue );
	void EndLine();

	std::string m_strMethod;
	std::string m_strArguments;
	int m_nNextOut = 0;

	std::mutex m_mutex;
	std::string m_strCalls;
};

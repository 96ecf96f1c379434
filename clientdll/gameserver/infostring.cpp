/*
 * Reads and edits strings of keys and values, divided by backslashes, in the caller's own buffer.
 * Searches, removals and printing all go through TakePair, whose pairs are views into that buffer,
 * so a pair must be used before the buffer changes. Storing a value checks key and value, removes
 * the old pair, makes room if the key entitles it to, and appends the filtered pair. The functions
 * that return text copy it into static buffers shared by all callers, so it survives later edits
 * of the info string but not many further calls.
 */
#include "clientdll/gameserver/infostring.h"

#include "core0/dbg.h"
#include "public/core1/utlstring.h"

#include <algorithm>
#include <optional>
#include <string>

namespace
{
constexpr size_t k_cchMaxKeyOrValue = 2048;
constexpr size_t k_cubResult = 2048;
constexpr int k_cValueResults = 4;

struct Pair_t
{
	std::string_view m_whole;  // with its backslashes
	std::string_view m_key;
	std::string_view m_value;
	bool m_bHasValue;  // false if the string ends inside the key
};

// Returns the first pair of rest, and advances rest past it.
std::optional< Pair_t > TakePair( std::string_view &rest )
{
	// 1 if a backslash leads, otherwise 0. An empty string and a lone backslash both end the walk
	// below.
	const size_t iKey = rest.starts_with( '\\' );
	if ( iKey == rest.size() )
		return {};

	// A failed find gives the largest size_t, which min turns into the end of the string. For
	// "\a\1\b", the key ends at 2, the value runs from 3 to 4, and "\b" remains. That has no
	// second backslash, so its pair has no value.
	const size_t iKeyEnd = std::min( rest.find( '\\', iKey ), rest.size() );
	const size_t iValue = std::min( iKeyEnd + 1, rest.size() );
	const size_t iEnd = std::min( rest.find( '\\', iValue ), rest.size() );
	const Pair_t pair{ rest.substr( 0, iEnd ), rest.substr( iKey, iKeyEnd - iKey ), rest.substr( iValue, iEnd - iValue ),
		iKeyEnd < rest.size() };
	rest.remove_prefix( iEnd );
	return pair;
}

std::optional< Pair_t > FindPair( std::string_view info, auto BKeyMatches )
{
	while ( std::optional< Pair_t > pair = TakePair( info ) )
	{
		// A last key without a value is never found, and so never removed either.
		if ( pair->m_bHasValue && BKeyMatches( pair->m_key ) )
			return pair;
	}
	return {};
}

bool BIsProtected( std::string_view key )
{
	static constexpr std::string_view k_rgKeys[] = { "name", "model", "rate", "cl_updaterate", "cl_lw", "cl_lc", "tracker" };
	return key.starts_with( '*' ) || std::ranges::count( k_rgKeys, key ) > 0;
}

std::optional< Pair_t > FindLargestPair( std::string_view info )
{
	auto Size = []( const Pair_t &pair ) { return pair.m_key.size() + pair.m_value.size(); };
	std::optional< Pair_t > largest;
	while ( std::optional< Pair_t > pair = TakePair( info ) )
	{
		// Of equally long pairs the first wins.
		if ( pair->m_bHasValue && !BIsProtected( pair->m_key ) && ( !largest || Size( *pair ) > Size( *largest ) ) )
			largest = pair;
	}
	return largest;
}

// Returns false if there is no pair to remove.
bool BRemovePair( char *pchInfo, const std::optional< Pair_t > &pair )
{
	if ( !pair )
		return false;

	// The views are read-only, so the writable address is found through the offset.
	char *pchPair = pchInfo + ( pair->m_whole.data() - pchInfo );
	const char *pchNext = pchPair + pair->m_whole.size();
	// The ranges overlap, which memmove allows. The extra byte moves the terminator along.
	memmove( pchPair, pchNext, strlen( pchNext ) + 1 );
	return true;
}

const char *CopyResult( char ( &rgchResult )[k_cubResult], std::string_view text )
{
	rgchResult[text.copy( rgchResult, k_cubResult - 1 )] = '\0';
	return rgchResult;
}

// Applies the character filter of pchKey to the text, which is that key or its value.
std::string Filtered( std::string_view text, const char *pchKey )
{
	const bool bName = Q_stricmp( pchKey, "name" ) == 0;
	const bool bTeam = Q_stricmp( pchKey, "team" ) == 0;
	std::string strFiltered;
	for ( uint8 ch : text )
	{
		// Done before the tests below, which must see the final character: 0xDC becomes 0x5C, a
		// backslash, and is dropped.
		if ( !bName )
			ch &= 0x7F;
		if ( bTeam && ch >= 'A' && ch <= 'Z' )
			ch += 'a' - 'A';

		// Without its high bit, a player's character may have become a separator, and would then add a key.
		if ( ch >= ( bName ? 14 : ' ' ) && ch != '\\' && ch != '"' )
			strFiltered += char( ch );
	}
	return strFiltered;
}

bool BIsStorable( const char *pchKey, const char *pchValue )
{
	for ( char chForbidden : { '\\', '"' } )
	{
		if ( strchr( pchKey, chForbidden ) || strchr( pchValue, chForbidden ) )
		{
			Msg( "Can't use keys or values with a %c\n", chForbidden );
			return false;
		}
	}
	if ( strlen( pchKey ) > k_cchMaxKeyOrValue || strlen( pchValue ) > k_cchMaxKeyOrValue )
	{
		// A length equal to the limit is accepted, hence the + 1 in the message.
		Msg( "Keys and values must be < %i characters.\n", int( k_cchMaxKeyOrValue + 1 ) );
		return false;
	}
	return true;
}
}  // namespace

const char *InfoString_GetValue( const char *pchInfo, const char *pchKey )
{
	static char s_rgrgchResults[k_cValueResults][k_cubResult];
	static uint32 s_cCalls;

	const auto pair = FindPair( pchInfo, [=]( std::string_view key ) { return key == pchKey; } );
	return CopyResult( s_rgrgchResults[s_cCalls++ % k_cValueResults], pair ? pair->m_value : "" );
}

const char *InfoString_FindLargestKey( const char *pchInfo )
{
	static char s_rgchResult[k_cubResult];
	const auto pair = FindLargestPair( pchInfo );
	return CopyResult( s_rgchResult, pair ? pair->m_key : "" );
}

bool InfoString_IsProtectedKey( const char *pchKey )
{
	return BIsProtected( pchKey );
}

void InfoString_RemoveKey( char *pchInfo, const char *pchKey )
{
	if ( strchr( pchKey, '\\' ) )
		Msg( "Can't use a key with a \\\n" );
	else
		BRemovePair( pchInfo, FindPair( pchInfo, [=]( std::string_view key ) { return key == pchKey; } ) );
}

void InfoString_RemoveKeysWithPrefix( char *pchInfo, char chPrefix )
{
	// Searches from the start each time, because a removal makes the previous views stale.
	while ( BRemovePair( pchInfo, FindPair( pchInfo, [=]( std::string_view key ) { return key.starts_with( chPrefix ); } ) ) )
		;
}

void InfoString_SetValueRaw( char *pchInfo, const char *pchKey, const char *pchValue, int cubInfo )
{
	if ( !pchValue )
		pchValue = "";
	if ( !BIsStorable( pchKey, pchValue ) )
		return;

	// Removed first, so that its space counts as free. If the new pair is then refused for lack of
	// room, the key is gone.
	InfoString_RemoveKey( pchInfo, pchKey );
	if ( !*pchValue )
		return;

	// The two backslashes and the unfiltered lengths. Filtering can only shorten, so this never
	// underestimates.
	const int64 cchPair = 2 + strlen( pchKey ) + strlen( pchValue );
	// Equality fails too, to leave a byte for the terminator: with 16 bytes and 8 characters
	// present, a pair of 7 fits and one of 8 does not.
	while ( cchPair + int64( strlen( pchInfo ) ) >= cubInfo )
	{
		// Each round removes one pair, so the loop ends. Pairs already given up are not restored
		// if the room still does not suffice.
		if ( !BIsProtected( pchKey ) || !BRemovePair( pchInfo, FindLargestPair( pchInfo ) ) )
		{
			Msg( "Info string length exceeded\n" );
			return;
		}
	}
	strcat( pchInfo, ( '\\' + Filtered( pchKey, pchKey ) + '\\' + Filtered( pchValue, pchKey ) ).c_str() );
}

void InfoString_SetValue( char *pchInfo, const char *pchKey, const char *pchValue, int cubInfo )
{
	// The filtered key is tested, because filtering can bring a '*' to the front, for example by
	// dropping a control character before it.
	if ( Filtered( pchKey, pchKey ).starts_with( '*' ) )
		Msg( "Can't set * keys\n" );
	else
		InfoString_SetValueRaw( pchInfo, pchKey, pchValue, cubInfo );
}

void InfoString_SetIntValue( char *pchInfo, const char *pchKey, int nValue, int cubInfo )
{
	InfoString_SetValue( pchInfo, pchKey, CFormatBuffer< 16 >( "%i", nValue ), cubInfo );
}

void InfoString_Print( const char *pchInfo )
{
	std::string_view rest = pchInfo;
	while ( const std::optional< Pair_t > pair = TakePair( rest ) )
	{
		const std::string_view value = pair->m_bHasValue ? pair->m_value : "MISSING VALUE";
		// The precisions are needed because the views do not end in a terminator. Keys are padded
		// to 20 columns.
		Msg( "%-20.*s%.*s\n", int( pair->m_key.size() ), pair->m_key.data(), int( value.size() ), value.data() );
	}
}

#include "tools/tavokcmd/script.h"

#include "tools/tavokcmd/utils.h"

#include <algorithm>

namespace
{
using Words_t = std::vector< std::string >;

constexpr size_t k_cMaxTokens = 64;
constexpr const char *k_pchWhiteSpace = " \t\n\r\v\f";
constexpr std::string_view k_byteOrderMark = "\xEF\xBB\xBF";  // some editors put it before the first line

// Returns where the run of visible characters at or after ich ends.
size_t FindEndOfWord( std::string_view text, size_t ich )
{
	return std::min( text.find_first_of( k_pchWhiteSpace, text.find_first_not_of( k_pchWhiteSpace, ich ) ), text.size() );
}

bool BIsQuoted( std::string_view token )
{
	return token.size() >= 2 && token.front() == '"' && token.back() == '"';
}

// A token that begins with a quote takes further words until one ends with a quote. Without such a word it keeps its quote.
Words_t Tokenize( std::string_view line )
{
	if ( line.starts_with( k_byteOrderMark ) )
		line.remove_prefix( k_byteOrderMark.size() );
	line = line.substr( 0, line.find_last_not_of( k_pchWhiteSpace ) + 1 );

	Words_t vecTokens;
	while ( !line.empty() && vecTokens.size() < k_cMaxTokens )
	{
		line.remove_prefix( line.find_first_not_of( k_pchWhiteSpace ) );
		std::string_view token = line.substr( 0, FindEndOfWord( line, 0 ) );
		while ( token.front() == '"' && !BIsQuoted( token ) && token.size() < line.size() )
			token = line.substr( 0, FindEndOfWord( line, token.size() ) );

		vecTokens.emplace_back( BIsQuoted( token ) ? token.substr( 1, token.size() - 2 ) : token );
		line.remove_prefix( token.size() );
	}
	return vecTokens;
}

Words_t TranslateLogin( const Words_t &vecTokens )
{
	if ( BSameWord( vecTokens[1], "anonymous" ) )
		return {};

	Words_t vecParms = { "-username", vecTokens[1] };
	if ( vecTokens.size() >= 3 )
		vecParms.insert( vecParms.end(), { "-password", vecTokens[2] } );
	if ( vecTokens.size() == 4 )
		vecParms.insert( vecParms.end(), { "-tavok_guard_code", vecTokens[3] } );
	return vecParms;
}

Words_t TranslateAppUpdate( const Words_t &vecTokens )
{
	Words_t vecParms = { "-command", "update", "-game", vecTokens[1] };
	for ( size_t iToken = 2; iToken < vecTokens.size(); iToken++ )
	{
		const std::string &strOption = vecTokens[iToken];
		const bool bHasValue = iToken + 1 < vecTokens.size();
		if ( BSameWord( strOption, "validate" ) || BSameWord( strOption, "-validate" ) )
			vecParms.push_back( "-verify_all" );
		else if ( bHasValue && BSameWord( strOption, "-beta" ) )
			vecParms.insert( vecParms.end(), { "-beta", vecTokens[++iToken] } );
		else if ( bHasValue && BSameWord( strOption, "-betapassword" ) )
			vecParms.insert( vecParms.end(), { "-beta_password", vecTokens[++iToken] } );
	}
	return vecParms;
}
}  // namespace

std::vector< std::string > TranslateScriptLine( std::string_view line )
{
	const Words_t vecTokens = Tokenize( line );
	if ( vecTokens.size() < 2 )
		return {};

	const std::string &strCommand = vecTokens[0];
	if ( BSameWord( strCommand, "login" ) )
		return TranslateLogin( vecTokens );
	if ( BSameWord( strCommand, "app_update" ) )
		return TranslateAppUpdate( vecTokens );
	if ( BSameWord( strCommand, "set_tavok_guard_code" ) && vecTokens.size() == 2 )
		return { "-tavok_guard_code", vecTokens[1] };
	if ( BSameWord( strCommand, "force_install_dir" ) && vecTokens.size() == 2 )
		return { "-dir", vecTokens[1] };
	return {};
}

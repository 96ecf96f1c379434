#include "common/ids/namechecks.h"

#include "common/settings/deployment.h"
#include "core0/strtools.h"
#include "core0/unicode.h"
#include "public/core1/utlstring.h"
#include "public/tavokid.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>

static constexpr int k_cubMinEmailAddress = 5;
static constexpr int k_cubMaxEmailAddress = 322;

static constexpr int k_cMaxPersonaCharacters = 32;
static constexpr int k_cubPersonaName = 4 * k_cMaxPersonaCharacters + 1;
static constexpr int k_cchMaxMask = 47;

static bool BIsDigit( char ch )
{
	return ch >= '0' && ch <= '9';
}

static bool BIsLetterOrDigit( char ch )
{
	return BIsDigit( ch ) || ( Q_tolower( ch ) >= 'a' && Q_tolower( ch ) <= 'z' );
}

// Returns the text if it has a terminator within cubText bytes and consists only of letters, digits and the given signs.
static std::optional< std::string_view > TextMadeOf( const char *pchText, int cubText, std::string_view signs )
{
	int cch = 0;
	while ( cch < cubText && ( BIsLetterOrDigit( pchText[cch] ) || signs.find( pchText[cch] ) != signs.npos ) )
		cch++;
	if ( cch >= cubText || pchText[cch] != '\0' )
		return std::nullopt;
	return std::string_view( pchText, cch );
}

bool BIsValidAccountNameCharset( const char *pchName, int cubName )
{
	return TextMadeOf( pchName, cubName, "_" ).has_value();
}

bool BIsValidAccountName( const char *pchName, int cubName, bool bAllowAllDigits )
{
	std::optional< std::string_view > name = TextMadeOf( pchName, cubName, "_-" );
	if ( !name )
		return false;
	if ( bAllowAllDigits || !std::ranges::all_of( *name, BIsDigit ) )
		return true;
	return !CTavokID( Q_strtoui64( pchName, NULL, 10 ) ).IsValid();
}

bool BIsValidEmailAddress( const char *pchAddress, int cubAddress )
{
	if ( cubAddress < k_cubMinEmailAddress || cubAddress > k_cubMaxEmailAddress )
		return false;
	if ( !TextMadeOf( pchAddress, cubAddress, "@.!#$%&'*+-/=?^_`{|}~" ) )
		return false;

	const char *pchAt = strchr( pchAddress, '@' );
	if ( !pchAt || !BIsLetterOrDigit( pchAt[1] ) || strchr( pchAt + 1, '@' ) || !strchr( pchAt, '.' ) )
		return false;

	// After each dot of the domain come a letter or digit and at least one more character.
	for ( const char *pchDot = strchr( pchAt, '.' ); pchDot; pchDot = strchr( pchDot + 1, '.' ) )
	{
		if ( !BIsLetterOrDigit( pchDot[1] ) || pchDot - pchAddress >= cubAddress - 3 )
			return false;
	}
	return true;
}

// If two of them overlap in a name, the one that is first in this list is masked. The setting may be empty.
static auto ReservedWords()
{
	return std::to_array< const char * >( { "zorvo", "tavok", "support", "account", "Automated Helper", "Automated Security",
		"Verification", "Verifier", "Automated QRM", "Security Admin", "Security System", "QRM Admin", "QRM Helper", "QRM System",
		"Administrator", "T.A.V.O.K", "T A V O K", g_ReservedPersonaWord.GetString(), "Automated Messaging", "Automated IP",
		"User Validation", "\xE5\x8D\x90", "\xE5\x8D\x8D" } );
}

static bool BContainsWord( const char *pchText, const char *pchWord )
{
	return *pchWord && Q_stristr( pchText, pchWord );
}

bool BContainsReservedPersonaWord( const char *pchText )
{
	return std::ranges::any_of( ReservedWords(), [pchText]( const char *pchWord ) { return BContainsWord( pchText, pchWord ); } );
}

// Returns false if there was none.
static bool BMaskReservedWords( CUtlString &strName )
{
	bool bMasked = false;
	for ( const char *pchWord : ReservedWords() )
	{
		if ( !BContainsWord( strName, pchWord ) )
			continue;
		strName.ReplaceCaseless( pchWord, std::string( std::min( Q_strlen( pchWord ), k_cchMaxMask ), '*' ).c_str() );
		bMasked = true;
	}
	return bMasked;
}

static void CleanPersonaName( char *pchName )
{
	Q_UnicodeRepair( pchName, k_EStringConvertErrorSkip );
	Q_AggressiveStripPrecedingAndTrailingWhitespace( pchName );
	Q_StripUnprintable( pchName );
	*Q_UnicodeAdvance( pchName, k_cMaxPersonaCharacters ) = '\0';
}

bool BSanitizePersonaName( CUtlString *pstrName )
{
	if ( !pstrName || pstrName->IsEmpty() )
		return false;

	char rgchClean[k_cubPersonaName];
	Q_strncpy( rgchClean, *pstrName, sizeof( rgchClean ) );
	CleanPersonaName( rgchClean );
	if ( !rgchClean[0] )
	{
		pstrName->Set( "< blank >" );
		return true;
	}

	// The name cannot be searched for reserved words, so do not show it at all.
	char rgchNormal[k_cubPersonaName];
	if ( !CStringNormalization::Normalize( false, rgchClean, rgchNormal, sizeof( rgchNormal ) ) )
	{
		pstrName->Clear();
		return false;
	}

	// The normal form has no accents and styled letters. Use it only if a word had to be masked.
	CUtlString strMasked( rgchNormal );
	bool bMasked = BMaskReservedWords( strMasked );
	pstrName->Set( bMasked ? strMasked.Get() : rgchClean );
	return bMasked;
}

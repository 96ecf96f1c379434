/*
 * Escapes and unescapes URL text, and decides whether a host belongs to a domain or is covered by
 * a certificate name. The two codecs work byte by byte within the sizes they are given. The two
 * matchers cut string views out of the caller's strings without copying, and leave the final
 * comparison to BSameName.
 */
#include "core0/urltools.h"

#include "core0/strtools.h"

namespace
{
constexpr int k_cchEscape = 3;  // "%XX"

bool BIsUnreserved( char ch )
{
	int chLower = Q_tolower( ch );
	return ( chLower >= 'a' && chLower <= 'z' ) || ( ch >= '0' && ch <= '9' ) || ch == '-' || ch == '_' || ch == '.' || ch == '~';
}

// The byte of the escape with which the text begins; -1 when it begins with none.
int EscapedByte( std::string_view text )
{
	if ( text.size() < k_cchEscape || text[0] != '%' )
		return -1;
	int nHigh = Q_HexDigitValue( text[1] );
	int nLow = Q_HexDigitValue( text[2] );
	// "%2F" gives 2 << 4 | 15 = 47. Results run from 0 to 255, so -1 stays distinct.
	return nHigh < 0 || nLow < 0 ? -1 : nHigh << 4 | nLow;
}

bool BSameName( std::string_view a, std::string_view b )
{
	// The views are not terminated where they end, so the sizes must agree before the bounded
	// comparison.
	return a.size() == b.size() && Q_strnicmp( a.data(), b.data(), a.size() ) == 0;
}

// "example.org." and "example.org" are one name.
std::string_view WithoutRootDot( std::string_view name )
{
	return name.ends_with( '.' ) ? name.substr( 0, name.size() - 1 ) : name;
}

std::string_view HostOfURL( std::string_view url )
{
	constexpr std::string_view k_schemeEnd = "://";
	constexpr const char *k_pchAuthorityEnds = "/\\?#";

	size_t iSchemeEnd = url.find( k_schemeEnd );
	if ( iSchemeEnd < url.find_first_of( k_pchAuthorityEnds ) )
		url.remove_prefix( iSchemeEnd + k_schemeEnd.size() );

	std::string_view authority = url.substr( 0, url.find_first_of( k_pchAuthorityEnds ) );
	std::string_view hostAndPort = authority.substr( authority.rfind( '@' ) + 1 );
	return hostAndPort.substr( 0, hostAndPort.find( ':' ) );
}
}  // namespace

int Q_URLEncode( char *pchDest, int cubDest, const char *pchSrc, int cubSrc )
{
	static constexpr char k_rgchDigits[] = "0123456789ABCDEF";
	if ( cubDest <= 0 )
		return 0;

	int cch = 0;
	for ( int i = 0; i < cubSrc; i++ )
	{
		uint8 ub = pchSrc[i];
		bool bPlain = BIsUnreserved( ub );
		// Equality stops as well, because the terminator needs a byte: "%2F" takes a target of 4.
		if ( cubDest - cch <= ( bPlain ? 1 : k_cchEscape ) )
			break;
		if ( bPlain )
		{
			pchDest[cch++] = ub;
			continue;
		}
		pchDest[cch++] = '%';
		pchDest[cch++] = k_rgchDigits[ub >> 4];
		pchDest[cch++] = k_rgchDigits[ub & 0xF];
	}
	pchDest[cch] = '\0';
	return cch;
}

int Q_URLDecode( char *pchDest, int cubDest, const char *pchSrc, int cchSrc )
{
	std::string_view rest( pchSrc, cchSrc > 0 ? cchSrc : 0 );
	int cub = 0;
	while ( !rest.empty() && cub < cubDest )
	{
		int nEscaped = EscapedByte( rest );
		char chPlain = rest[0] == '+' ? ' ' : rest[0];
		// Both candidates are computed before this write, which may overwrite the byte just read
		// when decoding in place. An escape wins over the "+" rule, so "%2B" yields a plus sign,
		// not a blank.
		pchDest[cub++] = nEscaped >= 0 ? nEscaped : chPlain;
		rest.remove_prefix( nEscaped >= 0 ? k_cchEscape : 1 );
	}
	if ( cub < cubDest )
		pchDest[cub] = '\0';
	return cub;
}

bool Q_URLContainsDomain( const char *pchURL, const char *pchDomain )
{
	std::string_view host = HostOfURL( pchURL );
	std::string_view domain( pchDomain[0] == '.' ? pchDomain + 1 : pchDomain );
	if ( domain.empty() || host.size() < domain.size() )
		return false;

	size_t cchAbove = host.size() - domain.size();
	// The dot keeps the match on a label boundary: "badexample.com" ends in "example.com", but has
	// a "d" before it.
	return BSameName( host.substr( cchAbove ), domain ) && ( cchAbove == 0 || host[cchAbove - 1] == '.' );
}

bool Q_MatchWildcardDNSName( const char *pchCertificateName, const char *pchHost )
{
	std::string_view name = WithoutRootDot( pchCertificateName );
	std::string_view host = WithoutRootDot( pchHost );
	if ( host.empty() || host.find( '*' ) != host.npos )
		return false;
	// A "*" elsewhere, as in "w*.example.com", is compared literally and cannot match, since hosts
	// with a "*" were refused above.
	if ( !name.starts_with( "*." ) )
		return BSameName( name, host );

	std::string_view domain = name.substr( 2 );
	bool bTopDomain = domain.find( '.' ) == domain.npos;
	bool bNumeric = host.find_first_not_of( "0123456789." ) == host.npos;
	size_t cchFirstLabel = host.find( '.' );
	if ( bTopDomain || bNumeric || cchFirstLabel == 0 || cchFirstLabel == host.npos )
		return false;
	// Only the first label is dropped, so the wildcard stands for exactly one.
	return BSameName( host.substr( cchFirstLabel + 1 ), domain );
}

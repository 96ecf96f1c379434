#include "common/cookiecontainer.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/urltools.h"
#include "core1/validate.h"

static CUtlString Trimmed( std::string_view text )
{
	CUtlString strText( text );
	strText.Trim();
	return strText;
}

// Whether a host may set cookies for a domain, which begins with a dot: for its own name, for a name below
// that, or for the one directly above. Nobody may for a top domain.
static bool BHostSpeaksForDomain( const char *pchHost, const char *pchDomain )
{
	if ( pchDomain[1] == '.' || !strchr( pchDomain + 1, '.' ) )
		return false;

	int cchBeforeHost = Q_strlen( pchDomain ) - Q_strlen( pchHost );
	if ( cchBeforeHost > 0 )
		return pchDomain[cchBeforeHost - 1] == '.' && !Q_stricmp( pchDomain + cchBeforeHost, pchHost );

	const char *pchParent = strchr( pchHost, '.' );
	return pchParent && !Q_stricmp( pchParent, pchDomain );
}

// Gathers one cookie from the pieces of a "Set-Cookie" value.
class CCookieContainer::CHeaderReader
{
public:
	CHeaderReader( const char *pchHost, const char *pchPath ) : m_pchHost( pchHost )
	{
		m_cookie.m_strDomain = pchHost;
		m_cookie.m_strPath = pchPath;
	}

	// False when the piece spoils the whole cookie.
	bool BReadPiece( std::string_view piece );

	const CCookieInfo &GetCookie() const { return m_cookie; }

	// Servers delete a cookie by letting it expire now, or at the beginning of time.
	bool BAsksForDeletion() const { return m_bMaxAgeZero || m_cookie.m_strExpirationDate.IndexOf( "1970" ) >= 0; }

private:
	void ReadFlag( const char *pchFlag );
	bool BReadAttribute( const char *pchName, const CUtlString &strValue );
	bool BReadDomain( const char *pchDomain );

	const char *m_pchHost;
	CCookieInfo m_cookie;
	bool m_bMaxAgeZero = false;
};

bool CCookieContainer::CHeaderReader::BReadPiece( std::string_view piece )
{
	size_t iEquals = piece.find( '=' );
	if ( iEquals != piece.npos )
		return BReadAttribute( Trimmed( piece.substr( 0, iEquals ) ), Trimmed( piece.substr( iEquals + 1 ) ) );

	ReadFlag( Trimmed( piece ) );
	return true;
}

void CCookieContainer::CHeaderReader::ReadFlag( const char *pchFlag )
{
	if ( !Q_stricmp( pchFlag, "secure" ) )
		m_cookie.m_bSecure = true;
	else if ( !Q_stricmp( pchFlag, "httponly" ) )
		m_cookie.m_bHTTPOnly = true;
	else
		AssertMsg( false, "Unsupported cookie option" );
}

// A pair that is no known attribute is the cookie itself.
bool CCookieContainer::CHeaderReader::BReadAttribute( const char *pchName, const CUtlString &strValue )
{
	auto BIs = [pchName]( const char *pchAttribute ) { return !Q_stricmp( pchName, pchAttribute ); };
	if ( BIs( "domain" ) )
		return BReadDomain( strValue );

	if ( BIs( "path" ) )
	{
		m_cookie.m_strPath = strValue == "/" || strValue == "\\" ? "" : strValue.Get();
	}
	else if ( BIs( "expires" ) )
	{
		m_cookie.m_strExpirationDate = strValue;
	}
	else if ( BIs( "max-age" ) )
	{
		m_bMaxAgeZero = strValue == "0";
	}
	else if ( !BIs( "version" ) && !BIs( "comment" ) )
	{
		m_cookie.m_strName = pchName;
		m_cookie.m_strValue = strValue;
	}
	return true;
}

bool CCookieContainer::CHeaderReader::BReadDomain( const char *pchDomain )
{
	m_cookie.m_strDomain.Format( "%s%s", *pchDomain == '.' ? "" : ".", pchDomain );
	return BHostSpeaksForDomain( m_pchHost, m_cookie.m_strDomain );
}

bool CCookieContainer::CCookieInfo::BIsSameCookie( const CCookieInfo &other ) const
{
	return m_strName == other.m_strName && m_strDomain == other.m_strDomain && m_strPath == other.m_strPath &&
		m_bSecure == other.m_bSecure;
}

bool CCookieContainer::CCookieInfo::BGoesToHost( const char *pchHost ) const
{
	const char *pchDomain = m_strDomain;
	return *pchDomain == '.' ? Q_URLContainsDomain( pchHost, pchDomain ) : !Q_stricmp( pchHost, pchDomain );
}

void CCookieContainer::CCookieInfo::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCookieInfo", this, pchName );
	ValidateOwned( m_strName, m_strValue, m_strDomain, m_strPath, m_strExpirationDate );
}

bool CCookieContainer::BSetCookieFromHeader( const char *pchHost, const char *pchPath, const char *pchSetCookie )
{
	if ( !m_bEnabled || !pchSetCookie || !*pchSetCookie )
		return true;

	std::vector< std::string_view > vecPieces = Q_SplitString( pchSetCookie, ';' );
	if ( vecPieces.empty() )
	{
		AssertMsg( false, "Unexpected result from Q_SplitString() " );
		return true;
	}

	CHeaderReader reader( pchHost, pchPath );
	for ( std::string_view piece : vecPieces )
	{
		if ( !reader.BReadPiece( piece ) )
			return false;
	}

	if ( reader.BAsksForDeletion() )
		RemoveCookie( reader.GetCookie() );
	else
		StoreCookie( reader.GetCookie() );
	return true;
}

int CCookieContainer::FindCookie( const CCookieInfo &cookie ) const
{
	for ( int i = 0; i < m_vecCookies.Count(); i++ )
	{
		if ( m_vecCookies[i].BIsSameCookie( cookie ) )
			return i;
	}
	return m_vecCookies.InvalidIndex();
}

void CCookieContainer::RemoveCookie( const CCookieInfo &cookie )
{
	int iStored = FindCookie( cookie );
	if ( m_vecCookies.IsValidIndex( iStored ) )
		m_vecCookies.Remove( iStored );
}

void CCookieContainer::StoreCookie( const CCookieInfo &cookie )
{
	int iStored = FindCookie( cookie );
	if ( !m_vecCookies.IsValidIndex( iStored ) )
	{
		m_vecCookies.AddToTail( cookie );
		return;
	}

	CCookieInfo &stored = m_vecCookies[iStored];
	stored.m_strValue = cookie.m_strValue;
	stored.m_bHTTPOnly |= cookie.m_bHTTPOnly;
	if ( !cookie.m_strExpirationDate.IsEmpty() )
		stored.m_strExpirationDate = cookie.m_strExpirationDate;
}

CUtlString CCookieContainer::GetCookieHeader( const char *pchHost, const char *pchPath, bool bSecure, bool bAllowHTTPOnly ) const
{
	CUtlStringBuilder strHeader;
	for ( const CCookieInfo &cookie : m_vecCookies )
	{
		Assert( cookie.m_strDomain != "" );
		if ( !cookie.BGoesToHost( pchHost ) || !StringAfterPrefix( pchPath, cookie.m_strPath ) )
			continue;
		if ( ( cookie.m_bSecure && !bSecure ) || ( cookie.m_bHTTPOnly && !bAllowHTTPOnly ) )
			continue;
		strHeader.AppendFormat( "%s%s=%s", strHeader.IsEmpty() ? "" : ";", cookie.m_strName.Get(), cookie.m_strValue.Get() );
	}
	return strHeader.Get();
}

DEFINE_VALIDATE( CCookieContainer, m_vecCookies )

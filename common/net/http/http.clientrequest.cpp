// CHTTPClientRequest: parses URLs, follows redirects, and writes the request's head.

#include "common/net/http/http.h"

#include "common/log/enum_names.h"
#include "common/net/http/httpclient.h"
#include "core0/urltools.h"
#include "core1/fileio.h"
#include "core1/validate.h"

namespace
{
constexpr std::string_view k_schemeEnd = "://";
constexpr char k_pchSecurePrefix[] = "https://";

// Writes the strings without their NULs, which PutString would include.
template < class... Texts >
void PutTexts( CUtlBuffer &buf, const Texts &...texts )
{
	( buf.Put( texts, Q_strlen( texts ) ), ... );
}

void PutURLEncoded( CUtlBuffer &buf, const char *pchData, uint32 cubData )
{
	int cubRoom = std::min< int64 >( 3 * int64( cubData ) + 1, INT32_MAX );
	if ( !buf.CheckPut( cubRoom ) )
		return;
	char *pchDest = static_cast< char * >( buf.Base() ) + buf.TellPut();
	buf.SeekPut( CUtlBuffer::SEEK_CURRENT, Q_URLEncode( pchDest, cubRoom, pchData, cubData ) );
}

// Writes "a=1&b=2" after pchLead, or nothing if there are no parameters.
void PutParams( CUtlBuffer &buf, const char *pchLead, const CHTTPRequest::Params_t &vecParams )
{
	for ( const CHTTPRequestParam &param : vecParams )
	{
		PutTexts( buf, std::exchange( pchLead, "&" ) );
		PutURLEncoded( buf, param.GetName(), Q_strlen( param.GetName() ) );
		PutTexts( buf, "=" );
		PutURLEncoded( buf, param.GetValue(), param.GetValueLength() );
	}
}

// With a line break, the text could add headers, or even a whole request, to a connection that others use too.
void PutHeader( CUtlBuffer &buf, const char *pchName, const char *pchValue )
{
	bool bValid = *pchName && !strpbrk( pchName, "\r\n" ) && !strpbrk( pchValue, "\r\n" );
	AssertMsg( bValid, "Invalid headers pkv in http request object?" );
	if ( bValid )
		PutTexts( buf, pchName, ": ", pchValue, "\r\n" );
}
}  // namespace

CHTTPClientRequest::CHTTPClientRequest( EHTTPMethod eMethod, const char *pchHost, const char *pchURL, bool bHTTPS )
	: m_pRedirectHandler( AdoptRef< IHTTPRedirectHandler >( new CHTTPDefaultRedirectEnableHandlerInternal ) ), m_bHTTPS( bHTTPS )
{
	SetMethod( eMethod );
	SetHostname( pchHost );
	SetURL( pchURL );
}

CHTTPClientRequest::CHTTPClientRequest( bool bHTTPS ) : CHTTPClientRequest( k_EHTTPMethodInvalid, "", "", bHTTPS ) {}

CHTTPClientRequest::CHTTPClientRequest( EHTTPMethod eMethod, const char *pchAbsoluteURL )
	: CHTTPClientRequest( eMethod, "", "/", false )
{
	BSetFromAbsoluteURL( pchAbsoluteURL );
}

CHTTPClientRequest::CHTTPClientRequest( const CHTTPClientRequest *pSrcRequest, const char *pchAbsoluteURL )
	: CHTTPClientRequest( k_EHTTPMethodInvalid, pchAbsoluteURL )
{
	Assert( pSrcRequest );
	if ( !pSrcRequest )
		return;

	SetMethod( pSrcRequest->GetMethod() );
	m_nTimeoutSeconds = pSrcRequest->m_nTimeoutSeconds;
	m_strPathCertPEMFile = pSrcRequest->m_strPathCertPEMFile;
	m_strPathPrivKeyPEMFile = pSrcRequest->m_strPathPrivKeyPEMFile;
	m_pStreamingResponseHandler = pSrcRequest->m_pStreamingResponseHandler;
	m_pRedirectHandler = pSrcRequest->m_pRedirectHandler;
	CopyHeadersForRedirect( *pSrcRequest );

	// The token may be anywhere in the new path, so only the leading '/' may be logged.
	if ( pSrcRequest->GetLogURLLength() != 0 )
		SetLogURLLength( 1 );
}

CHTTPClientRequest::~CHTTPClientRequest() = default;

void CHTTPClientRequest::CopyHeadersForRedirect( const CHTTPClientRequest &source )
{
	KeyValues *pkvHeaders = AccessRequestHeaders();
	pkvHeaders->MergeFrom( source.AccessRequestHeaders() );

	// The client sets these for each request.
	CHTTPUtil::RemoveHeader( pkvHeaders, "Cookie" );
	CHTTPUtil::RemoveHeader( pkvHeaders, "Host" );

	if ( source.m_bCacheSetIfNoneMatch )
		CHTTPUtil::RemoveHeader( pkvHeaders, "If-None-Match" );
	if ( source.m_bCacheSetIfModifiedSince )
		CHTTPUtil::RemoveHeader( pkvHeaders, "If-Modified-Since" );

	bool bOtherHost = Q_stricmp( GetHostname(), source.GetHostname() ) != 0;
	if ( bOtherHost || ( source.m_bHTTPS && !m_bHTTPS ) )
		CHTTPUtil::RemoveHeader( pkvHeaders, "Authorization" );
}

bool CHTTPClientRequest::BSetFromAbsoluteURL( const char *pchAbsoluteURL )
{
	std::string_view url = pchAbsoluteURL ? pchAbsoluteURL : "";
	m_bHTTPS = Q_strnicmp( url.data(), k_pchSecurePrefix, Q_strlen( k_pchSecurePrefix ) ) == 0;

	// A "://" after the path has started, as in "/login?next=http://elsewhere", does not end a scheme.
	size_t iSchemeEnd = url.find( k_schemeEnd );
	bool bAbsolute = iSchemeEnd < url.find_first_of( "/?#" );
	AssertMsg( bAbsolute, "Bad absolute URL to CHTTPClientRequest constructor, must start with protocol://" );
	if ( !bAbsolute )
		return false;
	url.remove_prefix( iSchemeEnd + k_schemeEnd.size() );
	url = url.substr( 0, url.find( '#' ) );

	std::string_view query = url.substr( std::min( url.find( '?' ), url.size() ) );
	url.remove_suffix( query.size() );
	std::string_view host = url.substr( 0, url.find( '/' ) );
	std::string_view path = url.substr( host.size() );

	// User names are not supported. "user:password@host" would be treated as the host name, and so be logged and sent
	// to the DNS server.
	if ( host.find( '@' ) != host.npos )
		return false;

	SetHostname( CUtlString( host ) );
	SetURL( CUtlString( path.empty() ? "/" : path ) );
	return BParseURLEncodedDataAndSetGetOrPostParams( query.data(), query.size(), false );
}

int CHTTPClientRequest::GetFullURL( CUtlString *pstrURL ) const
{
	const char *pHost = GetHostname();
	Assert( pHost && *pHost );
	return pstrURL->Format( "%s://%s/%s", m_bHTTPS ? "https" : "http", pHost, GetURL() + strspn( GetURL(), "/" ) );
}

void CHTTPClientRequest::SetRedirectHandler( IHTTPRedirectHandler *pHandler )
{
	m_pRedirectHandler = pHandler;
}

void CHTTPClientRequest::SetClientCertAndKey( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile )
{
	Assert( BFileExists( pchCertPEMFile ) );
	Assert( BFileExists( pchPrivKeyPEMFile ) );
	m_strPathCertPEMFile = pchCertPEMFile;
	m_strPathPrivKeyPEMFile = pchPrivKeyPEMFile;
}

void CHTTPClientRequest::SetCacheConditions( const char *pchETag, const char *pchLastModified )
{
	if ( pchETag )
	{
		SetRequestHeaderValue( "If-None-Match", pchETag );
		m_bCacheSetIfNoneMatch = true;
	}
	if ( pchLastModified )
	{
		SetRequestHeaderValue( "If-Modified-Since", pchLastModified );
		m_bCacheSetIfModifiedSince = true;
	}
}

void CHTTPClientRequest::PrepareForSend()
{
	if ( GetMethod() == k_EHTTPMethodPOST && !GetPOSTParams().IsEmpty() )
		BuildBodyFromPostParams();

	if ( !*GetRequestHeaderValue( "host", "" ) )
		SetRequestHeaderValue( "Host", GetHostname() );
	SetRequestHeaderValue( "Accept", "text/html,*/*;q=0.9" );

	// A streamed body cannot be decompressed.
	SetRequestHeaderValue( "Accept-Encoding", m_pStreamingResponseHandler ? "identity,*;q=0" : "gzip,identity,*;q=0" );
	SetRequestHeaderValue( "Accept-Charset", "ISO-8859-1,utf-8,*;q=0.7" );
	if ( !m_route.m_bUsesProxy )
		SetRequestHeaderValue( "Connection", "keep-alive" );
	if ( !GetRequestHeaderValue( "User-Agent" ) )
		SetRequestHeaderValue( "User-Agent", k_pchDefaultUserAgent );

	// Always correct an existing Content-Length. With a wrong one, the server would take the next request for the body
	// of this one.
	int cubBody = GetBody().TellPut();
	if ( cubBody > 0 || GetRequestHeaderValue( "Content-Length" ) )
		SetRequestHeaderValue( "Content-Length", CFormatBuffer< sizeof( "2147483647" ) >( "%d", cubBody ) );
}

void CHTTPClientRequest::BuildBodyFromPostParams()
{
	AssertMsg( GetBody().TellPut() == 0, "POST request shouldn't have body set, POST params become body! %s %s", GetHostname(),
		GetURLForLog().Get() );

	CUtlBuffer bufBody;
	PutParams( bufBody, "", GetPOSTParams() );
	SwapBodyBuffer( bufBody );
	SetRequestHeaderValue( "content-type", "application/x-www-form-urlencoded" );
}

void CHTTPClientRequest::SerializeRequestHead( CUtlBuffer &bufHead ) const
{
	bufHead.Clear();
	PutTexts( bufHead, PchNameFromEHTTPMethod( GetMethod() ), " " );

	// A request to a proxy contains the host. An HTTPS request goes through a tunnel to the server itself.
	if ( m_route.m_bUsesProxy && !m_bHTTPS )
		PutTexts( bufHead, "http://", GetHostname() );
	PutTexts( bufHead, GetURL() );
	PutParams( bufHead, "?", GetGETParams() );
	PutTexts( bufHead, " HTTP/1.1\r\n" );

	// Otherwise the server would get the proxy's password.
	const bool bReadByProxy = m_route.m_bUsesProxy && !m_bHTTPS;
	for ( KeyValues *pkvHeader = AccessRequestHeaders()->GetFirstSubKey(); pkvHeader; pkvHeader = pkvHeader->GetNextKey() )
	{
		if ( bReadByProxy || Q_stricmp( pkvHeader->GetName(), "Proxy-Authorization" ) != 0 )
			PutHeader( bufHead, pkvHeader->GetName(), pkvHeader->GetString() );
	}
	PutTexts( bufHead, "\r\n" );
}

void CHTTPClientRequest::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHTTPClientRequest", this, pchName );
	CHTTPRequest::Validate( validator, pchName );
	ValidateOwned( m_strPathCertPEMFile, m_strPathPrivKeyPEMFile );
}

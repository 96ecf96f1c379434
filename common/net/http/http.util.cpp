// CHTTPUtil: parses status lines, headers and the values of headers.

#include "common/net/http/http.h"

#include "common/net/http/httpclient.h"
#include "corestd/keyvaluessystem.h"

#include <atomic>

namespace
{
constexpr bool BIsSpaceOrTab( char ch )
{
	return ch == ' ' || ch == '\t';
}

const char *SkipSpacesAndTabs( const char *pch )
{
	return pch + strspn( pch, " \t" );
}

// The headers that the client and its cache use. KeyValues stores these names when the library is loaded. So even if
// its table of names is full later, responses are still parsed, decoded and cached correctly.
[[gnu::constructor]] void ReserveProtocolHeaderNames()
{
	for ( const char *pchName :
		{ "Accept", "Accept-Charset", "Accept-Encoding", "Age", "Authorization", "Cache-Control", "Connection",
			"Content-Encoding", "Content-Length", "Content-Range", "Content-Type", "Cookie", "Date", "ETag", "Expires", "Host",
			"If-Modified-Since", "If-None-Match", "Last-Modified", "Location", "Pragma", "Proxy-Authenticate", "Proxy-Connection",
			"Range", "Set-Cookie", "Transfer-Encoding", "User-Agent", "Vary", "Warning" } )
		KeyValuesSystemTavok()->GetSymbolForString( pchName );
}

// Servers may add about 8,000 header names, a small part of the quota for names from outside. No honest server needs
// more, and a section with so many headers can still be searched one by one.
constexpr int64 k_cubNewNamesAllowed = 4 * 1024 * 1024;
constexpr int k_cubChargePerName = 512;

constinit std::atomic< int64 > s_cubNewNamesLeft = k_cubNewNamesAllowed;

// Returns the invalid symbol if the name is new and the quota is used up.
HKeySymbol SymbolForReceivedName( const char *pchName )
{
	IKeyValuesSystem *pNames = KeyValuesSystemTavok();
	int cchName = Q_strlen( pchName );
	int64 cubCharge = k_cubChargePerName + int64( cchName );
	bool bKnown = pNames->GetSymbolForText( pchName, cchName, false ) != k_hKeySymbolInvalid;
	if ( !bKnown && s_cubNewNamesLeft.fetch_sub( cubCharge ) < cubCharge )
		return k_hKeySymbolInvalid;
	return pNames->GetSymbolForOutsideText( pchName, cchName );
}

// Reads one header, including its continuation lines. It needs two more bytes than the header has: the LF after a CR,
// and the byte that tells whether the next line continues the header.
class CHeaderScanner
{
public:
	enum EOutcome
	{
		k_EFound,
		k_EIncomplete,
		k_EMalformed,
	};

	explicit CHeaderScanner( std::string_view data ) : m_data( data ) {}

	EOutcome Scan()
	{
		EOutcome eOutcome = ScanName();
		return eOutcome == k_EFound ? ScanValue() : eOutcome;
	}

	const char *GetName() const { return m_strName; }
	const char *GetValue() const { return m_strValue; }
	int GetLength() const { return m_iNext; }

private:
	static constexpr size_t k_cubLookAhead = 2;
	static constexpr char k_chDelete = 127;

	bool BCanGoOn() const { return m_iNext + k_cubLookAhead < m_data.size(); }

	EOutcome ScanName()
	{
		while ( BCanGoOn() )
		{
			char ch = m_data[m_iNext++];
			if ( ch == ':' )
			{
				m_iNext += BIsSpaceOrTab( m_data[m_iNext] );
				return m_strName.IsEmpty() ? k_EMalformed : k_EFound;
			}
			if ( !BIsSpaceOrTab( ch ) )
				m_strName.AppendChar( ch );
		}
		return k_EIncomplete;
	}

	EOutcome ScanValue()
	{
		while ( BCanGoOn() )
		{
			char ch = m_data[m_iNext++];
			if ( ch == '\r' )
			{
				if ( m_data[m_iNext++] != '\n' )
					return k_EMalformed;
				if ( !BIsSpaceOrTab( m_data[m_iNext] ) )
					return EndValue();
			}
			else if ( ( ch > 0 && ch < ' ' ) || ch == k_chDelete )
			{
				return k_EMalformed;
			}
			else if ( ch != ' ' || !m_strValue.IsEmpty() )
			{
				m_strValue.AppendChar( ch );
			}
		}
		return k_EIncomplete;
	}

	EOutcome EndValue()
	{
		std::string_view value( m_strValue.Get(), m_strValue.Length() );
		m_strValue.SetLength( value.find_last_not_of( ' ' ) + 1 );
		return k_EFound;
	}

	const std::string_view m_data;
	size_t m_iNext = 0;
	CUtlStringBuilder m_strName;
	CUtlStringBuilder m_strValue;
};

void StoreCookie( CHTTPRequestHandle &handle, const char *pchSetCookie )
{
	const CHTTPClientRequest *pRequest = handle.AccessClientRequest();
	handle.AccessClient()->AccessSessionCookies().BSetCookieFromHeader(
		pRequest->GetHostname(), pRequest->GetURL(), pchSetCookie );
}

// Returns the index of the first byte in [nStart, nEnd) that is neither a space nor a tab, or -1.
int FindSectionStart( const char *pchData, int nStart, int nEnd )
{
	for ( int i = nStart; i < nEnd; i++ )
	{
		if ( !BIsSpaceOrTab( pchData[i] ) )
			return i;
	}
	return -1;
}

// Finds the first byte that is not a space or a tab, and the last byte before the one for which fnEndsAt returns true.
template < class TEndsAt >
void FindSection( const char *pchData, int nStart, int nEnd, int &nSectionStart, int &nSectionEnd, TEndsAt fnEndsAt )
{
	nSectionStart = FindSectionStart( pchData, nStart, nEnd );
	nSectionEnd = -1;
	if ( nSectionStart < 0 )
		return;
	for ( int i = nSectionStart + 1; i < nEnd && nSectionEnd < 0; i++ )
	{
		if ( fnEndsAt( pchData + i ) )
			nSectionEnd = i - 1;
	}
}
}  // namespace

void CHTTPUtil::FindNextNonSpaceOrTabStringSection(
	const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd )
{
	bool bValid = pchData && pnSectionStart && pnSectionEnd;
	AssertMsg( bValid, "Invalid parameters to CHTTPUtil::FindNextNonSpaceOrTabStringSection" );
	if ( !bValid )
		return;
	auto BIsGap = []( const char *pch ) { return BIsSpaceOrTab( *pch ); };
	FindSection( pchData, nStart, nEnd, *pnSectionStart, *pnSectionEnd, BIsGap );
}

void CHTTPUtil::FindStringUntilCRLFStripLWS( const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd )
{
	bool bValid = pchData && pnSectionStart && pnSectionEnd;
	AssertMsg( bValid, "Invalid parameters to CHTTPUtil::FindStringUntilCRLFStripLWS" );
	if ( !bValid )
		return;
	auto BIsLineEnd = []( const char *pch ) { return pch[0] == '\r' || pch[1] == '\n'; };
	FindSection( pchData, nStart, nEnd - 1, *pnSectionStart, *pnSectionEnd, BIsLineEnd );
}

bool CHTTPUtil::BFindNextHeader(
	CHTTPRequestHandle *pHandle, const CUtlBuffer *pBuffer, int *pnOffset, KeyValues *pkvHeaders, bool *pbError )
{
	bool bValid = pBuffer && pnOffset && pkvHeaders && pbError;
	AssertMsg( bValid, "CHTTPUtil::BFindNextHeader called with invalid parameters" );
	if ( !bValid )
		return false;

	std::string_view data( static_cast< const char * >( pBuffer->Base() ), pBuffer->TellPut() );
	data.remove_prefix( std::min< size_t >( *pnOffset, data.size() ) );
	if ( data.size() > 2 && data.starts_with( "\r\n" ) )
		return false;

	CHeaderScanner header( data );
	CHeaderScanner::EOutcome eOutcome = header.Scan();
	bool bStored =
		eOutcome == CHeaderScanner::k_EFound && SetOrAppendHeaderValue( pkvHeaders, header.GetName(), header.GetValue() );
	*pbError = !bStored && eOutcome != CHeaderScanner::k_EIncomplete;
	if ( !bStored )
		return false;

	if ( pHandle && Q_stricmp( header.GetName(), "Set-Cookie" ) == 0 )
		StoreCookie( *pHandle, header.GetValue() );
	*pnOffset += header.GetLength();
	return true;
}

const char *CHTTPUtil::GetHeaderValue( const KeyValues *pkvHeaders, const char *pchName, const char *pchDefault )
{
	return KeyValues::StringOf( pkvHeaders->FindLiteralKey( pchName ), pchDefault );
}

void CHTTPUtil::RemoveHeader( KeyValues *pkvHeaders, const char *pchName )
{
	KeyValues *pkvHeader = pkvHeaders->FindLiteralKey( pchName );
	pkvHeaders->RemoveSubKey( pkvHeader );
	delete pkvHeader;
}

void CHTTPUtil::SetReceivedHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue )
{
	HKeySymbol hName = pchName ? SymbolForReceivedName( pchName ) : k_hKeySymbolInvalid;
	if ( hName != k_hKeySymbolInvalid )
		pkvHeaders->FindKey( hName, true )->SetString( pchValue );
}

bool CHTTPUtil::SetOrAppendHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue )
{
	KeyValues *pkvHeader = pkvHeaders->FindLiteralKey( pchName );
	const char *pchOld = KeyValues::StringOf( pkvHeader, NULL );
	if ( !pchOld )
	{
		SetReceivedHeaderValue( pkvHeaders, pchName, pchValue );
		return true;
	}

	// Appending copies the whole value. Without a limit, a response with many headers of the same name could block the
	// main loop.
	if ( strlen( pchOld ) + 1 + strlen( pchValue ) > k_cchMaxJoinedHeader )
		return false;
	CUtlStringBuilder strJoined;
	strJoined.Append( pchOld );
	strJoined.AppendChar( ',' );
	strJoined.Append( pchValue );
	pkvHeader->SetString( strJoined.Get() );
	return true;
}

bool CHTTPUtil::BIsContentCodingAcceptable( const char *pchAcceptEncoding, const char *pchCoding )
{
	// The result for an encoding that is not in the list.
	bool bAcceptable = strcmp( pchCoding, "identity" ) == 0;

	for ( const char *pchEntry = pchAcceptEncoding; pchEntry; pchEntry = strchr( pchEntry, ',' ) )
	{
		pchEntry += strspn( pchEntry, " \t," );
		if ( const char *pchRest = StringAfterPrefix( pchEntry, pchCoding ) )
		{
			pchRest = SkipSpacesAndTabs( pchRest );
			if ( *pchRest == '\0' || *pchRest == ',' || *pchRest == ';' )
				return !BIsQValueZero( pchRest );
		}
		else if ( *pchEntry == '*' )
		{
			bAcceptable = !BIsQValueZero( pchEntry + 1 );
		}
	}
	return bAcceptable;
}

bool CHTTPUtil::BIsQValueZero( const char *pchText )
{
	for ( char chExpected : { ';', 'q', '=', '0' } )
	{
		pchText = SkipSpacesAndTabs( pchText );
		if ( Q_tolower( *pchText++ ) != chExpected )
			return false;
	}
	if ( *pchText++ != '.' )
		return true;

	constexpr size_t k_cDecimals = 3;
	size_t cZeros = strspn( pchText, "0" );
	return cZeros >= k_cDecimals || pchText[cZeros] < '1' || pchText[cZeros] > '9';
}

bool CHTTPUtil::BStatusCodeAllowsBody( int nStatusCode )
{
	switch ( nStatusCode )
	{
	case k_EHTTPStatusCode100Continue:
	case k_EHTTPStatusCode101SwitchingProtocols:
	case k_EHTTPStatusCode204NoContent:
	case k_EHTTPStatusCode205ResetContent:
	case k_EHTTPStatusCode304NotModified:
		return false;
	default:
		return true;
	}
}

bool CHTTPUtil::BStatusCodeNeedsRedirectHandler( int nStatusCode )
{
	switch ( nStatusCode )
	{
	case k_EHTTPStatusCode301MovedPermanently:
	case k_EHTTPStatusCode302Found:
	case k_EHTTPStatusCode303SeeOther:
	case k_EHTTPStatusCode307TemporaryRedirect:
	case k_EHTTPStatusCode401Unauthorized:
	case k_EHTTPStatusCode407ProxyAuthenticationRequired:
		return true;
	default:
		return false;
	}
}

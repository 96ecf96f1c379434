// CHTTPResponse and CHTTPClientResponse: headers and the decoding of the body.

#include "common/net/http/http.h"

#include "common/zip/zip_helpers.h"
#include "core0/clocale.h"
#include "core0/plattime.h"
#include "core1/validate.h"

#include <algorithm>
#include <limits>

namespace
{
// Holds the status, headers and body of a response and brings a received body into its decoded
// form. The body setters choose their path by the content-encoding header, so the headers must be
// stored before the body. Plain data is swapped or copied in, gzip data is inflated up to the
// limit below, and any other coding is refused with false.
constexpr uint32 k_cubMaxInflatedBody = 512 * 1024 * 1024;

void SetDateHeader( CHTTPResponse &response, const char *pchName, time_t rawtime )
{
	char rgchDate[128];
	tm tmStruct;
	// strftime_l returns 0 if the text does not fit. The buffer is then undefined, so the header
	// is left as it was.
	bool bFormatted = Plat_gmtime( &rawtime, &tmStruct ) &&
		strftime_l( rgchDate, sizeof( rgchDate ), k_pchHTTPDateGMTFormat, &tmStruct, CLocale() ) > 0;
	AssertMsg( bFormatted, "%s", "strftime( rgchDate, 128, k_pchHTTPDateGMTFormat, Plat_gmtime( &rawtime, &tmStruct ) )" );
	if ( bFormatted )
		response.SetResponseHeaderValue( pchName, rgchDate );
}
}  // namespace

void CHTTPResponse::Reset()
{
	m_nStatusCode = k_EHTTPStatusCode500InternalServerError;
	m_bufBody.Clear();
	m_pkvResponseHeaders.Assign( new KeyValues( "ResponseHeaders" ) );
}

const char *CHTTPResponse::GetResponseHeaderValue( const char *pchName, const char *pchDefault ) const
{
	return CHTTPUtil::GetHeaderValue( m_pkvResponseHeaders, pchName, pchDefault );
}

void CHTTPResponse::SetResponseHeaderValue( const char *pchName, const char *pchValue )
{
	CHTTPUtil::SetReceivedHeaderValue( m_pkvResponseHeaders, pchName, pchValue );
}

EHTTPContentCoding CHTTPResponse::GetContentCoding() const
{
	const char *pchCoding = GetResponseHeaderValue( "content-encoding", "" );
	// The whole value is compared, so a joined list such as "gzip,gzip" is unknown and its body is
	// refused.
	if ( !*pchCoding || Q_stricmp( pchCoding, "none" ) == 0 )
		return k_EHTTPContentCodingNone;
	if ( Q_stricmp( pchCoding, "gzip" ) == 0 || Q_stricmp( pchCoding, "x-gzip" ) == 0 )
		return k_EHTTPContentCodingGzip;
	return k_EHTTPContentCodingUnknown;
}

void CHTTPResponse::SetDateAndExpiresHeaders( int nSecondsFromNow )
{
	time_t timeNow = Plat_time();
	SetDateHeader( *this, "date", timeNow );
	// The sum is made in 64 bits and then capped. At time 2000000000 with 200000000 seconds to
	// add, 2200000000 becomes 2147483647.
	SetDateHeader( *this, "expires", std::min< int64 >( int64( timeNow ) + nSecondsFromNow, INT32_MAX ) );
}

DEFINE_VALIDATE( CHTTPResponse, m_bufBody, m_pkvResponseHeaders )

void CHTTPClientResponse::Reset()
{
	CHTTPResponse::Reset();
	m_cubBodyReceived = 0;
	m_cubContentLength = 0;
	m_bHTTPS = false;
	m_bCertificateHostMatched = false;
}

bool CHTTPClientResponse::BSetBodyData( CUtlBuffer &bufData )
{
	if ( GetContentCoding() != k_EHTTPContentCodingNone )
		return BSetBodyData( bufData.Base(), bufData.TellPut() );
	// The caller's buffer gets the former body in exchange, which avoids a copy.
	AccessBody().Swap( bufData );
	return true;
}

bool CHTTPClientResponse::BSetBodyData( const void *pvData, uint32 cubData )
{
	EHTTPContentCoding eCoding = GetContentCoding();
	if ( eCoding == k_EHTTPContentCodingNone )
		return BSetDecodedBodyData( pvData, cubData );

	AssertMsg( eCoding == k_EHTTPContentCodingGzip, "Unknown content encoding in CHTTPResponse::BSetBodyData()" );
	if ( eCoding != k_EHTTPContentCodingGzip )
		return false;

	AccessBody().Clear();
	// Zero bytes or an empty gzip stream are valid and leave the cleared body empty.
	if ( cubData == 0 || BIsEmptyGzip( pvData, cubData ) ||
		EGunzipToBuffer( pvData, cubData, &AccessBody(), k_cubMaxInflatedBody ) == k_EResultOK )
		return true;
	// Inflation may have stopped halfway, so no partial body is kept.
	AccessBody().Purge();
	return false;
}

bool CHTTPClientResponse::BSetDecodedBodyData( const void *pvData, uint32 cubData )
{
	AccessBody().CopyBuffer( pvData, cubData );
	// A different length means that the data was not copied completely.
	return uint32( GetBody().TellPut() ) == cubData;
}

void CHTTPClientResponse::SetOrigin( const CHTTPClientRequest &request )
{
	m_strRequestHost = request.GetHostname();
	m_strRequestURL = request.GetURL();
	m_bHTTPS = request.BIsHTTPS();
}

void CHTTPClientResponse::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHTTPClientResponse", this, pchName );
	CHTTPResponse::Validate( validator, pchName );
	ValidateOwned( m_strRequestURL, m_strRequestHost );
}

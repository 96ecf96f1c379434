/*
 * Turns a request and its response into the bytes of a cache file, and reads them back. Writer and
 * reader handle the same fields in the same order, with nothing in the file to mark a field, so
 * both must be changed together. The reader first checks the version and whether the stored
 * request asks for the same resource, and only then fills in the response. It does not check each
 * read. A file that ends too early makes the buffer invalid, and the reader tests that before it
 * accepts anything.
 */
#include "common/net/http/httpclient.cachefile.h"

#include <algorithm>
#include <span>

// Raise this when the layout changes. Files with another number are reported as corrupt, and the
// lookup then deletes them.
static constexpr int32 k_nCacheFileVersion = 2;

static constexpr const char *k_rgpchUnstoredRequestHeaders[] = { "connection", "keep-alive", "proxy-authenticate",
	"proxy-authorization", "te", "trailers", "transfer-encoding", "upgrade", "proxy-connection", "authorization", "cookie" };
static constexpr const char *k_rgpchUnstoredResponseHeaders[] = { "set-cookie" };

static bool BIsOneOf( const char *pchName, std::span< const char *const > names )
{
	return std::ranges::any_of( names, [&]( const char *pchOther ) { return Q_stricmp( pchName, pchOther ) == 0; } );
}

static void PutHeaders( CUtlBuffer &buf, KeyValues *pkvHeaders, std::span< const char *const > unstored )
{
	// The count is known only after the loop, because some headers are skipped. So a 0 is written
	// first and replaced later. With three headers, one of them "cookie", the count becomes 2.
	int nCountOffset = buf.TellPut();
	buf.PutInt( 0 );

	int cHeaders = 0;
	for ( KeyValues *pkv = pkvHeaders->GetFirstValueKey(); pkv; pkv = pkv->GetNextValueKey() )
	{
		const char *pchValue = KeyValues::StringOf( pkv, NULL );
		if ( !pchValue || BIsOneOf( pkv->GetName(), unstored ) )
			continue;
		buf.PutString( pkv->GetName() );
		buf.PutString( pchValue );
		cHeaders++;
	}

	buf.SeekPut( CUtlBuffer::SEEK_HEAD, nCountOffset );
	buf.PutInt( cHeaders );
	// Go back to the end, or the next field would overwrite the first header.
	buf.SeekPut( CUtlBuffer::SEEK_TAIL, 0 );
}

// The length comes first because the bytes may contain NULs.
static void PutBytes( CUtlBuffer &buf, const void *pvData, uint32 cubData )
{
	buf.PutUnsignedInt( cubData );
	buf.Put( pvData, cubData );
}

void WriteHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, const CHTTPResponse &response, const HTTPCacheTimes_t &times )
{
	bufCachedData.PutInt( k_nCacheFileVersion );
	bufCachedData.PutUint64( times.m_nFreshnessLifetime );
	bufCachedData.PutUnsignedInt( times.m_rtResponseTime );

	bufCachedData.PutInt( request.GetMethod() );
	bufCachedData.PutString( request.GetHostname() );
	bufCachedData.PutString( request.GetURL() );
	// ReadHTTPCacheFile skips these headers and does not compare them.
	PutHeaders( bufCachedData, request.AccessRequestHeaders(), k_rgpchUnstoredRequestHeaders );
	bufCachedData.PutInt( request.GetGETParams().Count() );
	for ( const CHTTPRequestParam &param : request.GetGETParams() )
	{
		bufCachedData.PutString( param.GetName() );
		PutBytes( bufCachedData, param.GetValue(), param.GetValueLength() );
	}

	bufCachedData.PutInt( response.GetStatusCode() );
	PutHeaders( bufCachedData, response.AccessResponseHeaders(), k_rgpchUnstoredResponseHeaders );
	PutBytes( bufCachedData, response.GetBody().Base(), response.GetBody().TellPut() );
}

// If the file is too short, these functions return empty values, and the buffer becomes invalid.

static const char *GetText( CUtlBuffer &buf )
{
	const char *pchText = buf.GetStringFast();
	return pchText ? pchText : "";
}

static std::string_view GetBytes( CUtlBuffer &buf )
{
	// A length above INT32_MAX would become negative as an int. A damaged length of 0xFFFFFFFF
	// becomes 2147483647 instead, and CheckGet refuses it if fewer bytes are left.
	int cubData = std::min< uint32 >( buf.GetUnsignedInt(), INT32_MAX );
	if ( !buf.CheckGet( cubData ) )
		return {};
	// This points into the buffer and is valid only as long as the buffer's memory is.
	std::string_view bytes = buf.PeekRemaining().substr( 0, cubData );
	buf.SeekGet( CUtlBuffer::SEEK_CURRENT, cubData );
	return bytes;
}

// If pkvHeaders is NULL, the headers are only skipped.
static void GetHeaders( CUtlBuffer &buf, KeyValues *pkvHeaders )
{
	// A damaged count can be as high as 4294967295. The loop stops as soon as a read goes past the
	// end.
	for ( uint32 cLeft = buf.GetUnsignedInt(); cLeft > 0 && buf.IsValid(); cLeft-- )
	{
		const char *pchName = GetText( buf );
		const char *pchValue = GetText( buf );
		if ( pkvHeaders )
			CHTTPUtil::SetReceivedHeaderValue( pkvHeaders, pchName, pchValue );
	}
}

// Reads the stored request from its host on, and compares it. The file's name alone is not enough: it is the same for
// "a=bc" and "ab=c".
static bool BIsSameResource( CUtlBuffer &buf, const CHTTPRequest &request )
{
	// Reading goes on after a difference, because the caller needs to know if the whole stored
	// request is readable, and reads the status from the position after it.
	bool bSame = strcmp( GetText( buf ), request.GetHostname() ) == 0;
	bSame &= strcmp( GetText( buf ), request.GetURL() ) == 0;
	GetHeaders( buf, NULL );

	const CHTTPRequest::Params_t &params = request.GetGETParams();
	uint32 cStoredParams = buf.GetUnsignedInt();
	bSame &= cStoredParams == uint32( params.Count() );
	for ( uint32 i = 0; i < cStoredParams && buf.IsValid(); i++ )
	{
		std::string_view name = GetText( buf );
		std::string_view value = GetBytes( buf );
		// Test bSame first. If the file has three parameters and the request two, the counts
		// already made it false, and params[2] is not accessed.
		bSame =
			bSame && name == params[i].GetName() && value == std::string_view( params[i].GetValue(), params[i].GetValueLength() );
	}
	return bSame;
}

// "content-length" is the length before decompression, so it cannot be compared for a compressed response.
static bool BIsShorterThanAnnounced( const CHTTPResponse &response, uint32 cubBody )
{
	if ( response.GetContentCoding() == k_EHTTPContentCodingGzip )
		return false;
	// For example, an announced length of 500 with a body of 300 bytes is too short. A missing
	// header counts as 0, so it does not make the body too short.
	return Q_strtoi64( response.GetResponseHeaderValue( "content-length", "" ), NULL, 10 ) > cubBody;
}

EHTTPCacheFile ReadHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, CHTTPClientResponse *pCachedResponse, HTTPCacheTimes_t *pTimes )
{
	if ( bufCachedData.GetInt() != k_nCacheFileVersion )
		return k_EHTTPCacheFileCorrupt;
	pTimes->m_nFreshnessLifetime = bufCachedData.GetUint64();
	pTimes->m_rtResponseTime = bufCachedData.GetUnsignedInt();

	int32 eStoredMethod = bufCachedData.GetInt();
	bool bWantsBody = request.GetMethod() != k_EHTTPMethodHEAD;
	if ( eStoredMethod != k_EHTTPMethodGET && eStoredMethod != k_EHTTPMethodHEAD )
		return k_EHTTPCacheFileCorrupt;
	// A stored HEAD response has no body to give to a GET request. The reverse works: a stored GET
	// response also answers HEAD.
	if ( eStoredMethod == k_EHTTPMethodHEAD && bWantsBody )
		return k_EHTTPCacheFileOtherRequest;
	// In a file that ends too early, a difference proves nothing. Such a file goes on to the
	// validity check below and is reported as corrupt.
	if ( !BIsSameResource( bufCachedData, request ) && bufCachedData.IsValid() )
		return k_EHTTPCacheFileOtherRequest;

	pCachedResponse->SetStatusCode( bufCachedData.GetInt() );
	GetHeaders( bufCachedData, pCachedResponse->AccessResponseHeaders() );
	std::string_view body = GetBytes( bufCachedData );
	// The length is checked only if the body is wanted. A HEAD response may announce a length
	// although its body is empty.
	if ( !bufCachedData.IsValid() || ( bWantsBody && BIsShorterThanAnnounced( *pCachedResponse, body.size() ) ) )
		return k_EHTTPCacheFileCorrupt;

	bool bWhole = !bWantsBody || pCachedResponse->BSetDecodedBodyData( body.data(), body.size() );
	AssertAs(
		bWhole, "pCachedResponse->BSetDecodedBodyData( (uint8*)bufCachedData.Base()+bufCachedData.TellGet(), unBodyBytes )" );
	return bWhole ? k_EHTTPCacheFileAnswers : k_EHTTPCacheFileCorrupt;
}

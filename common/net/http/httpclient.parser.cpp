#include "common/net/http/httpclient.parser.h"

#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "core1/validate.h"

// Why parsing a response has failed. The text contains at most one "%s".
struct HTTPParseFailure_t
{
	bool m_bAssertion;
	const char *m_pchText;
};

namespace
{
constexpr int k_cubHeadMax = 2 * 1024 * 1024;
constexpr int k_cubCollectedBodyMax = 64 * 1024 * 1024;
constexpr uint64 k_cubStreamedBodyMax = UINT32_MAX;  // streaming handlers get the size as a uint32

// Larger buffers of idle connections are freed.
constexpr int k_cubReceiveBufferKept = 1024;

constexpr size_t k_cchWordMax = 64;
constexpr size_t k_cchChunkSizeMax = 128;
constexpr std::string_view k_lineEnd = "\r\n";

constexpr HTTPParseFailure_t k_badVersion = { true, "Unsupported HTTP version in response received by HTTP client: %s" };
constexpr HTTPParseFailure_t k_badStatusCode = { true, "Invalid status code received in HTTP response" };
constexpr HTTPParseFailure_t k_unknownTransferEncoding = { true, "transfer-encoding: %s not yet implemented\n" };
constexpr HTTPParseFailure_t k_unknownContentEncoding = { true, "content-encoding: %s not yet implemented\n" };
constexpr HTTPParseFailure_t k_compressedStream = { true, "content-encoding: %s is not supported with streaming\n" };
constexpr HTTPParseFailure_t k_badHeader = { false, "Aborting HTTP request because we received invalid headers\n" };
constexpr HTTPParseFailure_t k_badChunkFraming = { false,
	"Aborting HTTP request because we received invalid headers (RecvHTTPResponseData)\n" };
constexpr HTTPParseFailure_t k_headTooLong = { false,
	"Aborting HTTP request because we received over 2M in response without finding end of headers" };
constexpr HTTPParseFailure_t k_lengthTooLarge = { false,
	"Aborting HTTP request because we received a response with a content-length over 64M and we are not streaming" };
constexpr HTTPParseFailure_t k_bodyTooLong = { false,
	"Aborting HTTP request because we received over 64M in response without finding end of body" };
constexpr HTTPParseFailure_t k_streamTooLong = { false, "Aborting HTTP request because the streamed response is over 4G\n" };
constexpr HTTPParseFailure_t k_outOfMemory = { false, "Aborting HTTP request because there is no memory for the response\n" };
constexpr HTTPParseFailure_t k_undecodableBody = { false,
	"Aborting HTTP request because pResponse->BSetBodyData() failed. URL: %s\n" };
constexpr HTTPParseFailure_t k_undecodableChunks = { false,
	"Aborting HTTP request because pResponse->BSetBodyData() failed (RecvHTTPResponseData)" };

bool BEquals( const char *pchText, const char *pchExpected )
{
	return Q_stricmp( pchText, pchExpected ) == 0;
}
}  // namespace

void CHTTPResponseParser::BeginResponse( CHTTPRequestHandle *pHandle, bool bTunnelReply )
{
	m_eState = k_EHTTPClientConnectionState_WAITING_RESPONSELINE_VERSION;
	m_pHandle = pHandle;
	m_bTunnelReply = bTunnelReply;
	m_bStreaming = false;
	m_BodyDataBuffer.Clear();
	m_cubBodyBytes = 0;
}

// Most bytes of a large body are copied directly to the body's buffer, and not to m_ReceiveBuffer first.
void CHTTPResponseParser::Receive( std::string_view bytes )
{
	if ( Unparsed().empty() )
		bytes.remove_prefix( TakeBodyBytes( bytes ) );
	m_ReceiveBuffer.Put( bytes.data(), bytes.size() );
}

CHTTPResponseParser::EProgress CHTTPResponseParser::Parse()
{
	while ( m_eState != k_EHTTPClientConnectionState_RESPONSE_COMPLETE )
	{
		bool bInHeaders = m_eState == k_EHTTPClientConnectionState_WAITING_HEADERS;
		switch ( Step() )
		{
		case k_EStepFailed:
			return k_EFailed;
		case k_EStepWait:
			return CheckLimits() == k_EStepFailed ? k_EFailed : k_ENeedsMore;
		case k_EStepOn:
			if ( bInHeaders )
				return k_EHeadComplete;
		}
	}

	DiscardParsed();
	if ( Unparsed().empty() && m_ReceiveBuffer.NumAllocated() > k_cubReceiveBufferKept )
		m_ReceiveBuffer.Purge();
	return k_EResponseComplete;
}

CHTTPResponseParser::EStep CHTTPResponseParser::Step()
{
	if ( !m_ReceiveBuffer.IsValid() )
		return Fail( k_outOfMemory );

	switch ( m_eState )
	{
	case k_EHTTPClientConnectionState_WAITING_RESPONSELINE_VERSION:
		return ParseVersion();
	case k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSCODE:
		return ParseStatusCode();
	case k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSSTRING:
		return ParseReasonPhrase();
	case k_EHTTPClientConnectionState_WAITING_HEADERS:
		return ParseHeaders();
	case k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_HEADER:
		return ParseChunkSize();
	case k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_TRAILER:
		return ParseTrailer();
	default:
		return ParseBodyBytes();
	}
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseVersion()
{
	std::string_view word;
	if ( !BTakeWord( &word ) )
		return k_EStepWait;

	CUtlString strVersion( word.substr( 0, k_cchWordMax ) );
	m_bResponseHTTP11 = BEquals( strVersion, "HTTP/1.1" );
	if ( !m_bResponseHTTP11 && !BEquals( strVersion, "HTTP/1.0" ) )
		return Fail( k_badVersion, strVersion );
	return GoTo( k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSCODE );
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseStatusCode()
{
	std::string_view word;
	if ( !BTakeWord( &word ) )
		return k_EStepWait;

	int nStatus = Q_atoi( CUtlString( word.substr( 0, k_cchWordMax ) ) );
	if ( !BIsValidEHTTPStatusCode( EHTTPStatusCode( nStatus ) ) )
		return Fail( k_badStatusCode );
	m_pHandle->AccessResponse()->SetStatusCode( nStatus );
	return GoTo( k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSSTRING );
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseReasonPhrase()
{
	std::string_view rest = Unparsed();
	size_t iFirst = rest.find_first_not_of( " \t" );
	if ( iFirst == rest.npos || rest.size() - iFirst < k_lineEnd.size() )
		return k_EStepWait;

	// BTakeLine skips empty lines. After an empty reason phrase, it would return the first header.
	std::string_view phrase;
	if ( rest[iFirst] == '\r' )
		m_nParsePos += iFirst + k_lineEnd.size();
	else if ( !BTakeLine( &phrase ) )
		return k_EStepWait;
	return GoTo( k_EHTTPClientConnectionState_WAITING_HEADERS );
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseHeaders()
{
	if ( EStep eStep = ParseHeaderLines( k_badHeader ); eStep != k_EStepOn )
		return eStep;

	const CHTTPClientRequest *pRequest = m_pHandle->AccessClientRequest();
	int nStatus = m_pHandle->AccessResponse()->GetStatusCode();
	m_bStreaming =
		pRequest->GetStreamingResponseHandler() && !m_bTunnelReply && !CHTTPUtil::BStatusCodeNeedsRedirectHandler( nStatus );

	if ( m_bTunnelReply || pRequest->GetMethod() == k_EHTTPMethodHEAD || !CHTTPUtil::BStatusCodeAllowsBody( nStatus ) )
		return GoTo( k_EHTTPClientConnectionState_RESPONSE_COMPLETE );
	return ChooseFraming() == k_EStepOn ? CheckContentEncoding() : k_EStepFailed;
}

// Parses the headers and the empty line after them.
CHTTPResponseParser::EStep CHTTPResponseParser::ParseHeaderLines( const HTTPParseFailure_t &failure )
{
	CHTTPRequestHandle *pTakesCookies = m_bTunnelReply ? NULL : m_pHandle;
	KeyValues *pkvHeaders = m_pHandle->AccessResponse()->AccessResponseHeaders();
	bool bError = false;
	while ( CHTTPUtil::BFindNextHeader( pTakesCookies, &m_ReceiveBuffer, &m_nParsePos, pkvHeaders, &bError ) )
		continue;

	if ( bError )
		return Fail( failure );
	if ( !Unparsed().starts_with( k_lineEnd ) )
		return k_EStepWait;
	m_nParsePos += k_lineEnd.size();
	return k_EStepOn;
}

CHTTPResponseParser::EStep CHTTPResponseParser::ChooseFraming()
{
	if ( const char *pchTransferEncoding = GetHeader( "transfer-encoding", NULL ) )
	{
		if ( !BEquals( pchTransferEncoding, "chunked" ) )
			return Fail( k_unknownTransferEncoding, pchTransferEncoding );
		return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_HEADER );
	}

	const char *pchLength = GetHeader( "content-length" );
	int64 cubLength = Q_strtoi64( pchLength, NULL, 10 );
	if ( cubLength <= 0 && !BEquals( pchLength, "0" ) )
		return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_UNTIL_CLOSE );
	if ( !m_bStreaming && cubLength > k_cubCollectedBodyMax )
		return Fail( k_lengthTooLarge );
	if ( uint64( cubLength ) > k_cubStreamedBodyMax )
		return Fail( k_streamTooLong );

	m_cubRemaining = cubLength;
	m_pHandle->AccessResponse()->SetContentLength( cubLength );
	if ( !m_bStreaming )
		m_BodyDataBuffer.EnsureCapacity( cubLength );
	return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_WITH_LENGTH );
}

CHTTPResponseParser::EStep CHTTPResponseParser::CheckContentEncoding()
{
	EHTTPContentCoding eCoding = m_pHandle->AccessResponse()->GetContentCoding();
	if ( eCoding == k_EHTTPContentCodingNone )
		return k_EStepOn;

	const char *pchEncoding = GetHeader( "content-encoding" );
	if ( eCoding == k_EHTTPContentCodingUnknown )
		return Fail( k_unknownContentEncoding, pchEncoding );
	return m_bStreaming ? Fail( k_compressedStream, pchEncoding ) : k_EStepOn;
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseBodyBytes()
{
	m_nParsePos += TakeBodyBytes( Unparsed() );
	if ( !m_BodyDataBuffer.IsValid() )
		return Fail( k_outOfMemory );
	if ( m_cubBodyBytes > k_cubStreamedBodyMax )
		return Fail( k_streamTooLong );

	if ( m_eState == k_EHTTPClientConnectionState_WAITING_BODY_UNTIL_CLOSE || m_cubRemaining > 0 )
		return k_EStepWait;
	if ( m_eState == k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_CHUNK )
		return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_HEADER );
	return FinishBody( k_undecodableBody );
}

// Moves bytes of the body to m_BodyDataBuffer. Returns how many, which is 0 if the parser is not in the body.
size_t CHTTPResponseParser::TakeBodyBytes( std::string_view bytes )
{
	if ( m_eState == k_EHTTPClientConnectionState_WAITING_BODY_WITH_LENGTH ||
		m_eState == k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_CHUNK )
	{
		bytes = bytes.substr( 0, m_cubRemaining );
		m_cubRemaining -= bytes.size();
	}
	else if ( m_eState != k_EHTTPClientConnectionState_WAITING_BODY_UNTIL_CLOSE )
	{
		return 0;
	}

	m_BodyDataBuffer.Put( bytes.data(), bytes.size() );
	m_cubBodyBytes += bytes.size();
	m_pHandle->AccessResponse()->SetBodyBytesReceived( m_cubBodyBytes );
	return bytes.size();
}

// The line may begin with the line end of the previous chunk, and may contain extensions after the number.
CHTTPResponseParser::EStep CHTTPResponseParser::ParseChunkSize()
{
	std::string_view line;
	if ( !BTakeLine( &line ) )
		return k_EStepWait;

	size_t iFirst = line.find_first_not_of( " \t\r\n" );
	if ( iFirst == line.npos || Q_HexDigitValue( line[iFirst] ) < 0 )
		return Fail( k_badChunkFraming );
	uint64 cubChunk = Q_strtoui64( CUtlString( line.substr( iFirst, k_cchChunkSizeMax ) ), NULL, 16 );
	if ( cubChunk > UINT32_MAX )
		return Fail( k_badChunkFraming );

	m_cubRemaining = cubChunk;
	if ( cubChunk > 0 )
		return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_CHUNK );
	DiscardParsed();
	return GoTo( k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_TRAILER );
}

CHTTPResponseParser::EStep CHTTPResponseParser::ParseTrailer()
{
	EStep eStep = ParseHeaderLines( k_badChunkFraming );
	return eStep == k_EStepOn ? FinishBody( k_undecodableChunks ) : eStep;
}

CHTTPResponseParser::EStep CHTTPResponseParser::FinishBody( const HTTPParseFailure_t &failure )
{
	if ( !m_bStreaming )
	{
		if ( !m_pHandle->AccessResponse()->BSetBodyData( m_BodyDataBuffer ) )
			return Fail( failure, m_pHandle->AccessClientRequest()->GetURLForLog() );
		m_BodyDataBuffer.Purge();
	}
	return GoTo( k_EHTTPClientConnectionState_RESPONSE_COMPLETE );
}

bool CHTTPResponseParser::BFinishAtClose()
{
	if ( m_eState != k_EHTTPClientConnectionState_WAITING_BODY_UNTIL_CLOSE )
		return false;
	if ( m_bStreaming )
		Assert( m_BodyDataBuffer.TellPut() == 0 );
	m_eState = k_EHTTPClientConnectionState_RESPONSE_COMPLETE;
	return m_bStreaming || m_pHandle->AccessResponse()->BSetBodyData( m_BodyDataBuffer );
}

// Limits the memory that a server can use with a response that never ends.
CHTTPResponseParser::EStep CHTTPResponseParser::CheckLimits()
{
	bool bInHead = m_eState <= k_EHTTPClientConnectionState_WAITING_HEADERS;
	if ( !bInHead && m_eState != k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_TRAILER )
		DiscardParsed();

	// A streamed body may have any length. But the size lines of its chunks and its trailer are limited like a head.
	if ( bInHead || m_bStreaming )
		return m_ReceiveBuffer.TellPut() > k_cubHeadMax ? Fail( k_headTooLong ) : k_EStepWait;
	if ( std::max( m_BodyDataBuffer.TellPut(), m_ReceiveBuffer.TellPut() ) > k_cubCollectedBodyMax )
		return Fail( k_bodyTooLong );
	return k_EStepWait;
}

bool CHTTPResponseParser::BServerKeepsConnection() const
{
	// A response such as "100 Continue" ends the request here, but the server will still send the final response.
	if ( m_pHandle->AccessResponse()->GetStatusCode() < k_EHTTPStatusCode200OK )
		return false;

	const char *pchConnection = GetHeader( "Connection" );
	bool bKeeps = m_bResponseHTTP11 ? !BEquals( pchConnection, "close" ) : BEquals( pchConnection, "keep-alive" );
	return bKeeps && !BEquals( GetHeader( "Proxy-Connection" ), "close" );
}

CHTTPResponseParser::EStep CHTTPResponseParser::GoTo( EHTTPClientConnectionState eState )
{
	m_eState = eState;
	return k_EStepOn;
}

CHTTPResponseParser::EStep CHTTPResponseParser::Fail( const HTTPParseFailure_t &failure, const char *pchDetail )
{
	if ( failure.m_bAssertion )
		AssertMsg( false, failure.m_pchText, pchDetail );
	else
		CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 1, 1, failure.m_pchText, pchDetail );
	return k_EStepFailed;
}

std::string_view CHTTPResponseParser::Unparsed() const
{
	return std::string_view( static_cast< const char * >( m_ReceiveBuffer.Base() ), m_ReceiveBuffer.TellPut() )
		.substr( m_nParsePos );
}

// Reads the next word of the status line. Returns false until the space after it has arrived.
bool CHTTPResponseParser::BTakeWord( std::string_view *pWord )
{
	std::string_view rest = Unparsed();
	int iFirst = -1, iLast = -1;
	if ( !rest.empty() )
		CHTTPUtil::FindNextNonSpaceOrTabStringSection( rest.data(), 0, rest.size(), &iFirst, &iLast );
	if ( iLast < 0 )
		return false;

	*pWord = rest.substr( iFirst, iLast + 1 - iFirst );
	m_nParsePos += iLast + 1;
	return true;
}

// Reads the next line that is not empty, including its line end.
bool CHTTPResponseParser::BTakeLine( std::string_view *pLine )
{
	std::string_view rest = Unparsed();
	int iFirst = -1, iLast = -1;
	if ( !rest.empty() )
		CHTTPUtil::FindStringUntilCRLFStripLWS( rest.data(), 0, rest.size(), &iFirst, &iLast );
	if ( iLast < 0 )
		return false;

	*pLine = rest.substr( 0, iLast + 1 + k_lineEnd.size() );
	m_nParsePos += pLine->size();
	return true;
}

void CHTTPResponseParser::DiscardParsed()
{
	if ( m_nParsePos == 0 )
		return;
	std::string_view rest = Unparsed();
	m_ReceiveBuffer.CopyBuffer( rest.data(), rest.size() );
	m_nParsePos = 0;
}

void CHTTPResponseParser::DiscardUnparsed()
{
	m_ReceiveBuffer.Purge();
	m_nParsePos = 0;
}

const char *CHTTPResponseParser::GetHeader( const char *pchName, const char *pchDefault ) const
{
	return m_pHandle->AccessResponse()->GetResponseHeaderValue( pchName, pchDefault );
}

DEFINE_VALIDATE( CHTTPResponseParser, m_ReceiveBuffer, m_BodyDataBuffer )

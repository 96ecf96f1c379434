#pragma once

// HTTP requests and responses, and the syntax of their headers.
//
//	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodPOST, "https://shop.example/basket?v=2" ) );
//	pRequest->SetPOSTParamRaw( "item", "17", 2 );
//	pRequest->SetRequestHeaderValue( "Accept-Language", "de" );
//
// CHTTPClient in httpclient.h sends them. Any thread may add or release references, but only one thread at a time may
// use the contents.
//
// Headers are the children of a KeyValues section, in the order in which they are sent or were received. Header names
// match in any letter case, and may contain a '/'. KeyValues would read that as a path, so use the functions here to
// get and set headers.

#include "core1/KeyValues.h"
#include "core1/netadr.h"
#include "core1/refcount.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlrbtree.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

class CHTTPRequestHandle;
class IHTTPRedirectHandler;

inline constexpr char k_pchHTTPDateGMTFormat[] = "%a, %d %b %Y %H:%M:%S GMT";

// Receives a response's body while it arrives. The response object then has no body.
class IHTTPStreamingResponseHandler : public CRefCount
{
public:
	virtual void OnHeadersReceived( CHTTPRequestHandle *, KeyValues * /* pkvHeaders */ ) {}

	// unOffset is the chunk's position in the body. The handler may take the chunk's memory by swapping buffers.
	virtual void OnBodyData( CHTTPRequestHandle *, CUtlBuffer * /* pbufChunk */, uint32 /* unOffset */ ) {}

	virtual void OnBodyComplete( CHTTPRequestHandle *, uint32 /* cubBody */ ) {}
};

// A GET or POST parameter, without URL encoding. Its value may contain any bytes, and is followed by a NUL.
class CHTTPRequestParam
{
public:
	CHTTPRequestParam( CUtlString strName, const void *pvValue, uint32 cubValue );

	const char *GetName() const { return m_strName; }
	const char *GetValue() const { return m_vecValue.Base(); }
	uint32 GetValueLength() const { return m_vecValue.Count() - 1; }

	// Returns the string, or the decimal number at its start. T is one of the types of the getters below.
	template < class T >
	T GetValueAs() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlString m_strName;
	CUtlVector< char > m_vecValue;
};

class CHTTPRequest : public CRefCount
{
public:
	using Params_t = CUtlVector< CHTTPRequestParam >;

	static constexpr int k_cMaxPostParams = 65534;

	// Has no method, no host and the URL "/".
	CHTTPRequest() = default;

	EHTTPMethod GetMethod() const { return m_eMethod; }
	void SetMethod( EHTTPMethod eMethod ) { m_eMethod = eMethod; }

	// Includes ":port", if there is one.
	const char *GetHostname() const { return m_strHostname; }
	void SetHostname( const char *pchHostname ) { m_strHostname = pchHostname; }

	// The path. It is sent as it is, followed by the GET parameters.
	const char *GetURL() const { return m_strURL; }
	void SetURL( const char *pchURL ) { m_strURL = pchURL; }

	// The URL up to the first '?', because what follows may be a token. For a token that is part of the path, set how many
	// characters may be logged at most; 0 sets no limit.
	CUtlString GetURLForLog() const;
	uint32 GetLogURLLength() const { return m_cchLogURL; }
	void SetLogURLLength( uint32 cchLogURL ) { m_cchLogURL = cchLogURL; }

	// SetRequestHeaderValue replaces the value of an existing header, which keeps its position and the spelling of its
	// name. A returned string is valid until the header changes.
	KeyValues *AccessRequestHeaders() const { return m_pkvRequestHeaders; }
	const char *GetRequestHeaderValue( const char *pchName, const char *pchDefault = NULL ) const;
	void SetRequestHeaderValue( const char *pchName, const char *pchValue );

	// Appends "(pchInfo)" to the default "User-Agent". NULL has no effect.
	void SetUserAgentInfo( const char *pchInfo );

	// Writes the last address in the header "X-Forwarded-For", or 0 if that is not an address. Returns false if there
	// is no such header.
	bool BGetForwardedForIP( uint32 *punIP ) const;

	// Set a parameter's value. Its name matches only in the same letter case.
	void SetGETParamRaw( const char *pchName, const void *pvValue, uint32 cubValue );
	void SetPOSTParamRaw( const char *pchName, const void *pvValue, uint32 cubValue );

	// Appends the parameters in "a=1&b=2", even if there are others of the same name. Text without "=" is ignored.
	// Returns false if there are more than k_cMaxPostParams POST parameters afterwards.
	bool BParseURLEncodedDataAndSetGetOrPostParams( const char *pchData, uint32 cubData, bool bPost );
	static void RetrieveURLEncodedData( const char *pchData, uint32 cubData, Params_t &vecParams );

	// In the order in which they are sent.
	const Params_t &GetGETParams() const { return m_vecGetParams; }
	const Params_t &GetPOSTParams() const { return m_vecPostParams; }

	// Return the first parameter of that name, or NULL. The pointer is valid until a parameter is set.
	// GetGETOrPOSTParam looks at the POST parameters first.
	const CHTTPRequestParam *GetGETParam( const char *pchName, bool bMatchCase = false );
	const CHTTPRequestParam *GetPOSTParam( const char *pchName, bool bMatchCase = false );
	const CHTTPRequestParam *GetGETOrPOSTParam( const char *pchName, bool bMatchCase = false );

	// Look up a parameter and convert its value: GetPOSTParamInt32( "count", nDefault ), GetGETParamString( "v", NULL ) and so
	// on. Without such a parameter, they return the default.
#define HTTP_PARAM_GETTER( Lookup, Type, T )                                                                                     \
	T Lookup##Type( const char *pchName, T defaultValue, bool bMatchCase = false )                                               \
	{                                                                                                                            \
		const CHTTPRequestParam *pParam = Lookup( pchName, bMatchCase );                                                         \
		return pParam ? pParam->GetValueAs< T >() : defaultValue;                                                                \
	}
#define HTTP_PARAM_GETTERS( Type, T )                                                                                            \
	HTTP_PARAM_GETTER( GetGETParam, Type, T )                                                                                    \
	HTTP_PARAM_GETTER( GetPOSTParam, Type, T )                                                                                   \
	HTTP_PARAM_GETTER( GetGETOrPOSTParam, Type, T )

	HTTP_PARAM_GETTERS( String, const char * )
	HTTP_PARAM_GETTERS( Bool, bool )
	HTTP_PARAM_GETTERS( Int32, int32 )
	HTTP_PARAM_GETTERS( UInt32, uint32 )
	HTTP_PARAM_GETTERS( Int64, int64 )
	HTTP_PARAM_GETTERS( UInt64, uint64 )
	HTTP_PARAM_GETTERS( Float, float )

#undef HTTP_PARAM_GETTERS
#undef HTTP_PARAM_GETTER

	// The body is the buffer's contents up to the put position. If a POST request has parameters, they replace the
	// body.
	const CUtlBuffer &GetBody() const
	{
		return m_bufBody;
	}
	bool SetRawBody( const void *pvData, uint32 cubData );  // false only if there is not enough memory
	void SwapBodyBuffer( CUtlBuffer &buf )
	{
		m_bufBody.Swap( buf );
	}

	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	static constexpr char k_pchDefaultUserAgent[] = "Zorvo/Tavok HTTP Client 1.0";

private:
	bool BPopulatePostParamNameHashes();
	void KeepIndexInStep();
	void IndexNewPostParams();
	int FindPostParam( const char *pchName, bool bMatchCase );
	int FindPostParamByHash( const char *pchName, bool bMatchCase ) const;

	EHTTPMethod m_eMethod = k_EHTTPMethodInvalid;
	CKeyValuesAutoDelete m_pkvRequestHeaders{ new KeyValues( "RequestHeaders" ) };
	Params_t m_vecGetParams;
	Params_t m_vecPostParams;

	// An index of the POST parameters: node i is the hash of the name of parameter i. It is built by the first look-up
	// among many parameters.
	CUtlRBTree< uint32, uint16 > m_treePostParamNameHashes;

	CUtlString m_strHostname;
	CUtlString m_strURL = "/";
	uint32 m_cchLogURL = 0;
	CUtlBuffer m_bufBody;
};

// Where a request is sent. The connect address is the proxy's if there is one, and else equals the target address.
struct HTTPRoute_t
{
	netadr_t m_adrTarget;
	netadr_t m_adrConnect;
	bool m_bUsesProxy = false;
};

// A request that CHTTPClient can send.
class CHTTPClientRequest : public CHTTPRequest
{
public:
	// Has no method, no host and an empty URL.
	explicit CHTTPClientRequest( bool bHTTPS );

	// pchHost and pchURL are used as they are. A query stays part of the URL, and does not become GET parameters.
	CHTTPClientRequest( EHTTPMethod eMethod, const char *pchHost, const char *pchURL, bool bHTTPS );

	CHTTPClientRequest( EHTTPMethod eMethod, const char *pchAbsoluteURL );

	// The request that follows a redirect. It takes over the method, the timeout, the client certificate and the
	// handlers, but neither the parameters nor the body. It also takes over the headers, except "Cookie", "Host" and
	// those of SetCacheConditions. "Authorization" is omitted if the host changes or HTTPS turns into HTTP.
	CHTTPClientRequest( const CHTTPClientRequest *pSrcRequest, const char *pchAbsoluteURL );

	// Sets host and URL from "scheme://host[:port][/path][?query]", and appends the query to the GET parameters. Every
	// scheme except "https" means plain HTTP. A "#fragment" is ignored. Returns false and changes nothing if there is
	// no scheme, which is also reported, or if the URL contains a user name.
	bool BSetFromAbsoluteURL( const char *pchAbsoluteURL );

	// Writes scheme, host and URL, without the GET parameters. Returns the length.
	int GetFullURL( CUtlString *pstrURL ) const;

	bool BIsHTTPS() const { return m_bHTTPS; }
	void SetHTTPS( bool bHTTPS ) { m_bHTTPS = bHTTPS; }

	// The request fails if nothing can be sent or received for this long. The default is 60 seconds.
	uint32 GetTimeoutSeconds() const { return m_nTimeoutSeconds; }
	void SetTimeoutSeconds( uint32 nSeconds ) { m_nTimeoutSeconds = nSeconds; }

	// The request holds a reference to each handler. Without a streaming handler, the response object collects the
	// body. A new request has a handler that follows redirects; set NULL to follow none.
	IHTTPStreamingResponseHandler *GetStreamingResponseHandler() const { return m_pStreamingResponseHandler; }
	void SetStreamingResponseHandler( IHTTPStreamingResponseHandler *pHandler ) { m_pStreamingResponseHandler = pHandler; }
	IHTTPRedirectHandler *GetRedirectHandler() const { return m_pRedirectHandler; }
	void SetRedirectHandler( IHTTPRedirectHandler *pHandler );

	// The names of two PEM files, for servers that ask for a client certificate. A missing file is reported.
	void SetClientCertAndKey( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile );
	const char *GetCertPEMFile() const { return m_strPathCertPEMFile; }
	const char *GetPrivKeyPEMFile() const { return m_strPathPrivKeyPEMFile; }

	void Validate( CValidator &validator, const char *pchName ) override;

	// The rest is internal, for the client and its cache.

	// Sets the headers "If-None-Match" and "If-Modified-Since", unless the argument is NULL. They belong to the cached
	// response of this URL, so a redirect does not take them over.
	void SetCacheConditions( const char *pchETag, const char *pchLastModified );

	const HTTPRoute_t &GetRoute() const { return m_route; }
	HTTPRoute_t &AccessRoute() { return m_route; }

	// Turns the POST parameters into the body, and sets the headers that the client needs. Of these, callers can choose
	// only "Host" and "User-Agent". Call it when the route is known.
	void PrepareForSend();

	// Writes the request line, the headers and the empty line to a binary buffer, whose old contents are lost. A header
	// with a line break is reported and omitted. "Proxy-Authorization" is included only if a proxy reads this head.
	void SerializeRequestHead( CUtlBuffer &bufHead ) const;

protected:
	~CHTTPClientRequest() override;

private:
	void CopyHeadersForRedirect( const CHTTPClientRequest &source );
	void BuildBodyFromPostParams();

	CRefPtr< IHTTPStreamingResponseHandler > m_pStreamingResponseHandler;
	CRefPtr< IHTTPRedirectHandler > m_pRedirectHandler;
	HTTPRoute_t m_route;
	uint32 m_nTimeoutSeconds = 60;
	bool m_bHTTPS = false;
	bool m_bCacheSetIfNoneMatch = false;
	bool m_bCacheSetIfModifiedSince = false;
	CUtlString m_strPathCertPEMFile;
	CUtlString m_strPathPrivKeyPEMFile;
};

enum EHTTPContentCoding
{
	k_EHTTPContentCodingNone,
	k_EHTTPContentCodingGzip,
	k_EHTTPContentCodingUnknown,
};

class CHTTPResponse : public CRefCount
{
public:
	// A new response has status 500, no headers and no body. Reset restores that state.
	CHTTPResponse() = default;
	virtual void Reset();

	// An EHTTPStatusCode.
	int GetStatusCode() const { return m_nStatusCode; }
	virtual void SetStatusCode( int nStatusCode ) { m_nStatusCode = nStatusCode; }

	// SetResponseHeaderValue replaces an existing value. Reset creates a new section, so do not keep the pointer.
	KeyValues *AccessResponseHeaders() const { return m_pkvResponseHeaders; }
	const char *GetResponseHeaderValue( const char *pchName, const char *pchDefault = NULL ) const;
	virtual void SetResponseHeaderValue( const char *pchName, const char *pchValue );

	// How the body was encoded when it was received, from the header "content-encoding".
	EHTTPContentCoding GetContentCoding() const;

	// Sets the headers "date" and "expires".
	void SetDateAndExpiresHeaders( int nSecondsFromNow );

	// The decoded body: the buffer's contents up to the put position.
	const CUtlBuffer &GetBody() const { return m_bufBody; }
	CUtlBuffer &AccessBody() { return m_bufBody; }

	virtual void Validate( CValidator &validator, const char *pchName );

private:
	int m_nStatusCode = k_EHTTPStatusCode500InternalServerError;
	CUtlBuffer m_bufBody{ 0, 1024 };
	CKeyValuesAutoDelete m_pkvResponseHeaders{ new KeyValues( "ResponseHeaders" ) };
};

// A response to CHTTPClient, with its progress and its origin.
class CHTTPClientResponse : public CHTTPResponse
{
public:
	// Keeps the request's host and URL.
	void Reset() override;

	// Set the body from the received bytes, and decompress it if "content-encoding" says so. Return false if the data
	// is damaged or decompresses to more than 512 MiB, or if the encoding is unknown, which is also reported. The first
	// form may swap buffers instead of copying.
	bool BSetBodyData( CUtlBuffer &bufData );
	bool BSetBodyData( const void *pvData, uint32 cubData );

	// Sets the body to these bytes, whatever "content-encoding" says. Returns false only if there is not enough memory.
	bool BSetDecodedBodyData( const void *pvData, uint32 cubData );

	// Both count bytes before decompression. The content length is 0 if the server did not send one.
	uint32 GetBodyBytesReceived() const { return m_cubBodyReceived; }
	void SetBodyBytesReceived( uint32 cubReceived ) { m_cubBodyReceived = cubReceived; }
	uint32 GetContentLength() const { return m_cubContentLength; }
	void SetContentLength( uint32 cubContentLength ) { m_cubContentLength = cubContentLength; }

	// Sets the next three values from the request.
	void SetOrigin( const CHTTPClientRequest &request );
	const char *GetRequestHost() const { return m_strRequestHost; }
	const char *GetRequestURL() const { return m_strRequestURL; }
	bool BIsHTTPS() const { return m_bHTTPS; }

	// True if the server's certificate is valid for the request's host.
	bool BCertificateHostMatched() const { return m_bCertificateHostMatched; }
	void SetCertificateHostMatched( bool bMatched ) { m_bCertificateHostMatched = bMatched; }

	void Validate( CValidator &validator, const char *pchName ) override;

private:
	uint32 m_cubBodyReceived = 0;
	uint32 m_cubContentLength = 0;
	CUtlString m_strRequestURL;
	CUtlString m_strRequestHost;
	bool m_bHTTPS = false;
	bool m_bCertificateHostMatched = false;
};

// Functions for the syntax of HTTP. A NULL pointer for a required argument is reported, and nothing is written.
class CHTTPUtil
{
public:
	// Find a piece of text in pchData[nStart, nEnd), after leading spaces and tabs, and write the indexes of its first
	// and last byte. They write -1 if the piece is not complete yet. FindNextNonSpaceOrTabStringSection finds a word,
	// which ends before a space or a tab. FindStringUntilCRLFStripLWS finds the rest of the line; the next line begins
	// three bytes after the last byte, so a line that ends with a bare LF loses its last character.
	static void FindNextNonSpaceOrTabStringSection(
		const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd );
	static void FindStringUntilCRLFStripLWS( const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd );

	// Reads the header at *pnOffset into pkvHeaders, and advances the offset. With a handle, "Set-Cookie" is also
	// stored in its client's cookies. Returns false at the empty line, if the header is damaged, which alone sets
	// *pbError, or if the buffer does not contain the whole header and one more byte.
	static bool BFindNextHeader(
		CHTTPRequestHandle *pHandle, const CUtlBuffer *pBuffer, int *pnOffset, KeyValues *pkvHeaders, bool *pbError );

	// Returns the header's value, or pchDefault if there is no such header.
	static const char *GetHeaderValue( const KeyValues *pkvHeaders, const char *pchName, const char *pchDefault = NULL );
	static void RemoveHeader( KeyValues *pkvHeaders, const char *pchName );

	// Sets a header that was received. KeyValues never frees a name, so the number of new names that servers can add to
	// the process is limited. After that, headers with unknown names are ignored. The names that HTTP itself needs
	// always work.
	static void SetReceivedHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue );

	// Like SetReceivedHeaderValue, but appends to an existing value after a comma. Returns false and changes nothing if
	// the result would be longer than k_cchMaxJoinedHeader.
	static constexpr int k_cchMaxJoinedHeader = 64 * 1024;
	static bool SetOrAppendHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue );

	// Returns true if the value of an "Accept-Encoding" header allows this encoding. The value may be NULL.
	static bool BIsContentCodingAcceptable( const char *pchAcceptEncoding, const char *pchCoding );

	// Returns true for ";q=0" and its other spellings, such as "; q=0.000". Only three decimals count. pchText is what
	// follows the name of an encoding.
	static bool BIsQValueZero( const char *pchText );

	static bool BStatusCodeAllowsBody( int nStatusCode );

	// True for 301, 302, 303, 307, 401 and 407.
	static bool BStatusCodeNeedsRedirectHandler( int nStatusCode );
};

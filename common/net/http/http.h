#pragma once

// What is asked of a web server and what it answers, and the text in which both travel.
//
//	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodPOST, "https://shop.example/basket?v=2" ) );
//	pRequest->SetPOSTParamRaw( "item", "17", 2 );
//	pRequest->SetRequestHeaderValue( "Accept-Language", "de" );
//
// The client that sends them is in httpclient.h. Their references may be counted on any thread, but their
// contents have no lock.
//
// Headers are the children of a KeyValues section, in the order of the wire. Their names match without regard to
// case, and a '/' in one separates nothing: reach them through the functions here, never by a path.

#include "core1/KeyValues.h"
#include "core1/netadr.h"
#include "core1/refcount.h"
#include "core1/utlbuffer.h"
#include "core1/utlrbtree.h"
#include "core1/utlstring.h"
#include "core1/utlvector.h"
#include "public/tavoktypes.h"

class CHTTPRequestHandle;
class IHTTPRedirectHandler;

inline constexpr char k_pchHTTPDateGMTFormat[] = "%a, %d %b %Y %H:%M:%S GMT";

// Takes a response's body as it arrives, in place of the response object.
class IHTTPStreamingResponseHandler : public CRefCount
{
public:
	virtual void OnHeadersReceived( CHTTPRequestHandle *, KeyValues * /* pkvHeaders */ ) {}

	// The chunk begins at that offset of the body. The handler may take its memory by swapping buffers.
	virtual void OnBodyData( CHTTPRequestHandle *, CUtlBuffer * /* pbufChunk */, uint32 /* unOffset */ ) {}

	virtual void OnBodyComplete( CHTTPRequestHandle *, uint32 /* cubBody */ ) {}
};

// A GET or POST parameter, decoded. Its value may hold any bytes; a NUL follows them.
class CHTTPRequestParam
{
public:
	CHTTPRequestParam( CUtlString strName, const void *pvValue, uint32 cubValue );

	const char *GetName() const { return m_strName; }
	const char *GetValue() const { return m_vecValue.Base(); }
	uint32 GetValueLength() const { return m_vecValue.Count() - 1; }

	// The text itself, or the decimal number that it begins with. For the types of the getters below.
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

	// No method, no host, and the URL "/".
	CHTTPRequest() = default;

	EHTTPMethod GetMethod() const { return m_eMethod; }
	void SetMethod( EHTTPMethod eMethod ) { m_eMethod = eMethod; }

	// With its ":port", if it has one.
	const char *GetHostname() const { return m_strHostname; }
	void SetHostname( const char *pchHostname ) { m_strHostname = pchHostname; }

	// The path. It goes onto the wire as it is, and the GET parameters behind it.
	const char *GetURL() const { return m_strURL; }
	void SetURL( const char *pchURL ) { m_strURL = pchURL; }

	// The URL up to the first '?', because what follows may be a token. For a token that is part of the path, set how many
	// characters may be logged at most; 0 sets no limit.
	CUtlString GetURLForLog() const;
	uint32 GetLogURLLength() const { return m_cchLogURL; }
	void SetLogURLLength( uint32 cchLogURL ) { m_cchLogURL = cchLogURL; }

	// A header that exists keeps its place and its spelling. The text lives until the header changes.
	KeyValues *AccessRequestHeaders() const { return m_pkvRequestHeaders; }
	const char *GetRequestHeaderValue( const char *pchName, const char *pchDefault = NULL ) const;
	void SetRequestHeaderValue( const char *pchName, const char *pchValue );

	// The default "User-Agent" with this in parentheses behind it. NULL changes nothing.
	void SetUserAgentInfo( const char *pchInfo );

	// The last address in "X-Forwarded-For", 0 if that is none. False without the header.
	bool BGetForwardedForIP( uint32 *punIP ) const;

	// They replace the value of the parameter that is spelt exactly so, or append one.
	void SetGETParamRaw( const char *pchName, const void *pvValue, uint32 cubValue );
	void SetPOSTParamRaw( const char *pchName, const void *pvValue, uint32 cubValue );

	// Appends the pairs of "a=1&b=2", also those whose name is taken; a token without "=" is dropped. False when
	// there are more than k_cMaxPostParams POST parameters afterwards.
	bool BParseURLEncodedDataAndSetGetOrPostParams( const char *pchData, uint32 cubData, bool bPost );
	static void RetrieveURLEncodedData( const char *pchData, uint32 cubData, Params_t &vecParams );

	// In the order of the wire.
	const Params_t &GetGETParams() const { return m_vecGetParams; }
	const Params_t &GetPOSTParams() const { return m_vecPostParams; }

	// The first of that name, or NULL; good until a parameter is set. Of both kinds, a POST parameter wins.
	const CHTTPRequestParam *GetGETParam( const char *pchName, bool bMatchCase = false );
	const CHTTPRequestParam *GetPOSTParam( const char *pchName, bool bMatchCase = false );
	const CHTTPRequestParam *GetGETOrPOSTParam( const char *pchName, bool bMatchCase = false );

	// Each of these three with a type: GetPOSTParamInt32( "count", nDefault ), GetGETParamString( "v", NULL ) ...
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

	// The body ends at its put position. A POST's parameters replace it.
	const CUtlBuffer &GetBody() const
	{
		return m_bufBody;
	}
	bool SetRawBody( const void *pvData, uint32 cubData );  // false only when there is no memory for it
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

	// Empty until a lookup finds the parameters too many to compare. From then on node i is the hash of name i.
	CUtlRBTree< uint32, uint16 > m_treePostParamNameHashes;

	CUtlString m_strHostname;
	CUtlString m_strURL = "/";
	uint32 m_cchLogURL = 0;
	CUtlBuffer m_bufBody;
};

// A request with all that the client must know to send it.
class CHTTPClientRequest : public CHTTPRequest
{
public:
	// No method, no host and an empty URL.
	explicit CHTTPClientRequest( bool bHTTPS );

	// Host and URL are kept as they are: a query stays in the URL.
	CHTTPClientRequest( EHTTPMethod eMethod, const char *pchHost, const char *pchURL, bool bHTTPS );

	CHTTPClientRequest( EHTTPMethod eMethod, const char *pchAbsoluteURL );

	// The request that follows a redirect: the source's method, timeout, certificate and handlers, but neither its
	// parameters nor its body. Of the headers it leaves out "Cookie", "Host" and the cache's conditions, and
	// "Authorization" on the way to another host or from HTTPS to HTTP.
	CHTTPClientRequest( const CHTTPClientRequest *pSrcRequest, const char *pchAbsoluteURL );

	// Takes "scheme://host[:port][/path][?query]" apart, and appends the query to the GET parameters. Any scheme but
	// "https" means plain HTTP, and a fragment is dropped. False, with host and URL as they were, for a text without
	// a scheme, which is reported, and for one with a user before the host.
	bool BSetFromAbsoluteURL( const char *pchAbsoluteURL );

	// Scheme, host and URL, without the GET parameters. Answers the length.
	int GetFullURL( CUtlString *pstrURL ) const;

	bool BIsHTTPS() const { return m_bHTTPS; }
	void SetHTTPS( bool bHTTPS ) { m_bHTTPS = bHTTPS; }

	// How long the network may stay silent.
	uint32 GetTimeoutSeconds() const { return m_nTimeoutSeconds; }
	void SetTimeoutSeconds( uint32 nSeconds ) { m_nTimeoutSeconds = nSeconds; }

	// The request holds a reference on each. Without a streaming handler the body is collected in the response.
	// It starts with the default redirect handler; without one, no redirect is followed.
	IHTTPStreamingResponseHandler *GetStreamingResponseHandler() const { return m_pStreamingResponseHandler; }
	void SetStreamingResponseHandler( IHTTPStreamingResponseHandler *pHandler ) { m_pStreamingResponseHandler = pHandler; }
	IHTTPRedirectHandler *GetRedirectHandler() const { return m_pRedirectHandler; }
	void SetRedirectHandler( IHTTPRedirectHandler *pHandler );

	// Two PEM files, for a server that asks for a certificate. A missing file is reported.
	void SetClientCertAndKey( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile );
	const char *GetCertPEMFile() const { return m_strPathCertPEMFile; }
	const char *GetPrivKeyPEMFile() const { return m_strPathPrivKeyPEMFile; }

	void Validate( CValidator &validator, const char *pchName ) override;

	// The rest is for the client and its cache.

	// Sets "If-None-Match" and "If-Modified-Since" to those of the two that are not NULL. They speak of the cached
	// copy of this URL, and so do not follow a redirect.
	void SetCacheConditions( const char *pchETag, const char *pchLastModified );

	// The route. The connect address is the proxy's, or the target again.
	bool BUsesProxy() const { return m_bUsesProxy; }
	void SetUsesProxy( bool bUsesProxy ) { m_bUsesProxy = bUsesProxy; }
	const netadr_t &GetConnectAddress() const { return m_adrConnect; }
	void SetConnectAddress( const netadr_t &adr ) { m_adrConnect = adr; }
	const netadr_t &GetTargetAddress() const { return m_adrTarget; }
	void SetTargetAddress( const netadr_t &adr ) { m_adrTarget = adr; }

	// Once the route is known: makes the body of the POST parameters, and sets the client's own headers. Of those
	// the caller may choose only "Host" and "User-Agent".
	void PrepareForSend();

	// Replaces the contents of a binary buffer with the request line, the headers and the empty line. A header
	// that holds a line break is reported and left out. "Proxy-Authorization" is written only where a proxy reads it.
	void SerializeRequestHead( CUtlBuffer &bufHead ) const;

protected:
	~CHTTPClientRequest() override;

private:
	void CopyHeadersForRedirect( const CHTTPClientRequest &source );
	void BuildBodyFromPostParams();

	CRefPtr< IHTTPStreamingResponseHandler > m_pStreamingResponseHandler;
	CRefPtr< IHTTPRedirectHandler > m_pRedirectHandler;
	bool m_bUsesProxy = false;
	uint32 m_nTimeoutSeconds = 60;
	netadr_t m_adrConnect;
	netadr_t m_adrTarget;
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
	// Status 500, no headers and no body; Reset makes it so again.
	CHTTPResponse() = default;
	virtual void Reset();

	// An EHTTPStatusCode.
	int GetStatusCode() const { return m_nStatusCode; }
	virtual void SetStatusCode( int nStatusCode ) { m_nStatusCode = nStatusCode; }

	// Setting replaces a value. The section is another one after a Reset.
	KeyValues *AccessResponseHeaders() const { return m_pkvResponseHeaders; }
	const char *GetResponseHeaderValue( const char *pchName, const char *pchDefault = NULL ) const;
	virtual void SetResponseHeaderValue( const char *pchName, const char *pchValue );

	// What "content-encoding" says of the body on the wire.
	EHTTPContentCoding GetContentCoding() const;

	// "date" is now, and "expires" that much later.
	void SetDateAndExpiresHeaders( int nSecondsFromNow );

	// Decoded. It ends at its put position.
	const CUtlBuffer &GetBody() const { return m_bufBody; }
	CUtlBuffer &AccessBody() { return m_bufBody; }

	virtual void Validate( CValidator &validator, const char *pchName );

private:
	int m_nStatusCode = k_EHTTPStatusCode500InternalServerError;
	CUtlBuffer m_bufBody{ 0, 1024 };
	CKeyValuesAutoDelete m_pkvResponseHeaders{ new KeyValues( "ResponseHeaders" ) };
};

// A response with its progress, and where it came from.
class CHTTPClientResponse : public CHTTPResponse
{
public:
	// The host and the URL stay.
	void Reset() override;

	// The body as it was received, whose "content-encoding" they undo. False for data that does not inflate or
	// gives more than 512 MiB, and for an unknown coding, which is reported. The first may take the buffer's
	// memory, and leave its own in exchange.
	bool BSetBodyData( CUtlBuffer &bufData );
	bool BSetBodyData( const void *pvData, uint32 cubData );

	// The body as it shall be, whatever the headers say. False only when there is no memory for it.
	bool BSetDecodedBodyData( const void *pvData, uint32 cubData );

	// In bytes of the wire. The length is 0 when the server has announced none.
	uint32 GetBodyBytesReceived() const { return m_cubBodyReceived; }
	void SetBodyBytesReceived( uint32 cubReceived ) { m_cubBodyReceived = cubReceived; }
	uint32 GetContentLength() const { return m_cubContentLength; }
	void SetContentLength( uint32 cubContentLength ) { m_cubContentLength = cubContentLength; }

	// Copies the request's host, URL and HTTPS flag.
	void SetOrigin( const CHTTPClientRequest &request );
	const char *GetRequestHost() const { return m_strRequestHost; }
	const char *GetRequestURL() const { return m_strRequestURL; }
	bool BIsHTTPS() const { return m_bHTTPS; }

	// A name in the server's certificate covers the request's host.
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

// The rules of HTTP's text. A NULL where bytes or an output are needed is reported, and nothing is written.
class CHTTPUtil
{
public:
	// Both give the first and the last byte of a section within [ nStart, nEnd ), behind any spaces and tabs, and -1
	// for what has not arrived. The first section ends before a space or a tab. The second ends with its line, and the
	// next line begins three bytes further on; so a line that ends in a bare LF loses its last byte.
	static void FindNextNonSpaceOrTabStringSection(
		const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd );
	static void FindStringUntilCRLFStripLWS( const char *pchData, int nStart, int nEnd, int *pnSectionStart, int *pnSectionEnd );

	// Moves the header at *pnOffset into the section, and the offset behind it. With a handle, a "Set-Cookie" also
	// goes to its client's cookies. Otherwise false: at the empty line, at a malformed header (the only case that sets
	// *pbError), or when the data up to the put position does not hold the header and one byte more.
	static bool BFindNextHeader(
		CHTTPRequestHandle *pHandle, const CUtlBuffer *pBuffer, int *pnOffset, KeyValues *pkvHeaders, bool *pbError );

	// The value, or the default for a header that is not there.
	static const char *GetHeaderValue( const KeyValues *pkvHeaders, const char *pchName, const char *pchDefault = NULL );
	static void RemoveHeader( KeyValues *pkvHeaders, const char *pchName );

	// For headers that a server has named. KeyValues never forgets a name, so all servers together may bring only
	// so many new ones into the process; after that, a header of an unknown name is left out. The names that HTTP
	// itself depends on are always known.
	static void SetReceivedHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue );

	// The same, but a value that is there is kept, and the new one follows it after a comma. False, and no change,
	// when the two would be longer than k_cchMaxJoinedHeader.
	static constexpr int k_cchMaxJoinedHeader = 64 * 1024;
	static bool SetOrAppendHeaderValue( KeyValues *pkvHeaders, const char *pchName, const char *pchValue );

	// Whether the value of an "Accept-Encoding" header, which may be NULL, admits that coding.
	static bool BIsContentCodingAcceptable( const char *pchAcceptEncoding, const char *pchCoding );

	// For the text behind a coding: ";q=0" and its other spellings. Three decimals count.
	static bool BIsQValueZero( const char *pchText );

	static bool BStatusCodeAllowsBody( int nStatusCode );

	// The redirects, and the two demands for credentials.
	static bool BStatusCodeNeedsRedirectHandler( int nStatusCode );
};

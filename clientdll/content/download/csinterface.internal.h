#pragma once

// What the source files of the download manager share.

#include "common/jobs/joblocal.h"
#include "common/log/logger.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/http/httpclient.internal.h"
#include "core1/checksum_sha1.h"

inline int64 WholeSecondsSince( CSTime time )
{
	return time.GetMicroSecsPassed() / k_cMicroSecPerSecond;
}

inline bool BIsUnset( CSTime time )
{
	return time.LTime() == 0;
}

// The first four bytes of a digest, as a little-endian number.
inline uint32 GetFirstWord( const CSHA &sha )
{
	uint32 unWord;
	memcpy( &unWord, sha.m_rgubDigest, sizeof( unWord ) );
	return unWord;
}

// For lines that are too frequent for "content_log".
#define LogDownloadDetail( ... ) CLogger::Log( k_ELogGroupContent, k_ESpewMessage, 4, 5, __VA_ARGS__ )

// A request that the running job sends and waits for. Keep it in a CJobLocal: if the job is deleted meanwhile, the
// request is aborted.
class CHTTPExchange
{
public:
	CHTTPExchange( CHTTPClient *pClient, CRefPtr< CHTTPClientRequest > pRequest );
	~CHTTPExchange();

	CHTTPClientRequest &GetRequest() const { return *m_pRequest; }

	// Returns true if a whole response has arrived, with any status. The other functions may be called after this one.
	[[nodiscard]] bool BYieldingSend();

	CHTTPClientResponse &GetResponse() const { return *m_pHandle->AccessResponse(); }
	int GetStatus() const { return GetResponse().GetStatusCode(); }

	// Parses the body as KeyValues text.
	[[nodiscard]] bool BReadBody( KeyValues &kv ) const;

private:
	CHTTPClient *const m_pClient;
	const CRefPtr< CHTTPClientRequest > m_pRequest;
	CRefPtr< CHTTPRequestHandle > m_pHandle;
};

#include "clientdll/web/clienthttp.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/clientjob.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "core1/validate.h"
#include "public/callbacks/http.h"

// Keeps the headers and chunks of a streamed response until the game fetches them, and announces each.
class CClientHTTPStreamingResponseHandler final : public IHTTPStreamingResponseHandler
{
public:
	CClientHTTPStreamingResponseHandler(
		std::weak_ptr< CBaseUser *const > ppUser, uint32 hRequest, uint64 ulContextValue, AppId_t nAppID )
		: m_ppUser( std::move( ppUser ) ), m_hRequest( hRequest ), m_ulContextValue( ulContextValue ), m_nAppID( nAppID )
	{}

	void OnHeadersReceived( CHTTPRequestHandle *, KeyValues *pkvHeaders ) override
	{
		m_pResponseHeaders.Assign( pkvHeaders->MakeCopy() );
		Post( ClientHTTPHeadersReceived_t{ m_hRequest, m_ulContextValue } );
	}

	void OnBodyData( CHTTPRequestHandle *, CUtlBuffer *pbufChunk, uint32 unOffset ) override
	{
		const uint32 cubChunk = pbufChunk->TellPut();
		if ( m_bKeepsChunks )
			m_mapReceivedChunks.FindOrInsert( unOffset ).Swap( *pbufChunk );
		Post( ClientHTTPDataReceived_t{ m_hRequest, m_ulContextValue, unOffset, cubChunk } );
	}

	// NULL until the headers have arrived.
	const KeyValues *GetResponseHeaders() const { return m_pResponseHeaders; }

	bool BTakeChunk( uint32 unOffset, void *pvChunk, int32 cubChunk )
	{
		const CUtlBuffer *pbufChunk = m_mapReceivedChunks.FindElement( unOffset );
		if ( !pbufChunk || !pvChunk || pbufChunk->TellPut() != cubChunk )
			return false;
		memcpy( pvChunk, pbufChunk->Base(), cubChunk );
		m_mapReceivedChunks.Remove( unOffset );
		return true;
	}

	// Nobody can fetch the chunks of a released request, and the rest of a large download must not pile up here.
	void DiscardChunks()
	{
		m_bKeepsChunks = false;
		m_mapReceivedChunks.Purge();
	}

	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CClientHTTPStreamingResponseHandler", this, pchName );
		if ( m_pResponseHeaders )
			m_pResponseHeaders->Validate( validator, "m_pResponseHeaders" );
		ValidateOwned( m_mapReceivedChunks );
	}

private:
	void Post( const CTavokCallback &callback ) const
	{
		if ( m_ppUser.expired() )
			return;
		CBaseUser *pUser = *m_ppUser.lock();
		if ( m_nAppID != k_uAppIdInvalid )
			pUser->PostCallbackToApp( m_nAppID, callback );
		pUser->PostCallbackToUI( callback );
	}

	const std::weak_ptr< CBaseUser *const > m_ppUser;
	const uint32 m_hRequest;
	const uint64 m_ulContextValue;
	const AppId_t m_nAppID;  // of the pipe that sent the request
	bool m_bKeepsChunks = true;
	CKeyValuesAutoDelete m_pResponseHeaders;
	CUtlMap< uint32, CUtlBuffer > m_mapReceivedChunks;  // by their offset in the body
};

namespace
{
class CClientHTTPWaitRequestJob final : public CBaseAPIJob
{
public:
	CClientHTTPWaitRequestJob( CBaseUser *pUser, uint32 hRequest, uint64 ulContextValue, CHTTPRequestHandle *pHandle )
		: CBaseAPIJob( pUser ), m_ulContextValue( ulContextValue ), m_hRequest( hRequest ), m_pHandle( pHandle )
	{
		// The request has its own timeout. With the usual 20 seconds, every longer download would be reported as failed.
		SetWaitLimit( UINT32_MAX );
	}

	void Validate( CValidator &validator, const char *pchName ) override
	{
		CBaseAPIJob::Validate( validator, pchName );
		ValidateOwned( m_pHandle );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		ClientHTTPRequestCompleted_t result{ m_hRequest, m_ulContextValue };
		result.m_bRequestSucceeded = m_pHandle->BYieldingWaitForCompletion();
		result.m_nStatusCode = m_pHandle->AccessResponse()->GetStatusCode();
		PostAPIResult( result );
		return true;
	}

	const uint64 m_ulContextValue;
	const uint32 m_hRequest;
	const CRefPtr< CHTTPRequestHandle > m_pHandle;
};

void RestrictToCache( CHTTPClientRequest &request )
{
	constexpr const char *k_pchHeader = "Cache-Control";
	constexpr const char *k_pchOnlyIfCached = "only-if-cached";

	const char *pchValue = request.GetRequestHeaderValue( k_pchHeader );
	if ( !pchValue )
		request.SetRequestHeaderValue( k_pchHeader, k_pchOnlyIfCached );
	else if ( !Q_stristr( pchValue, k_pchOnlyIfCached ) )
		request.SetRequestHeaderValue( k_pchHeader, CFormatBuffer< 1024 >( "%s,only-if-cached", pchValue ) );
}

bool BHasRawBody( const CHTTPClientRequest &request )
{
	return request.GetBody().TellPut() > 0;
}
}  // namespace

CClientHTTP::CClientHTTP( CBaseUser *pUser ) : CUserPart( *pUser ), m_ppUser( std::make_shared< CBaseUser *const >( pUser ) ) {}

CClientHTTP::~CClientHTTP()
{
	for ( const auto &[hRequest, record] : m_MapRequests )
	{
		if ( record.m_pStreamingHandler )
			record.m_pStreamingHandler->DiscardChunks();
	}
}

uint32 CClientHTTP::CreateHTTPRequest( EHTTPMethod eMethod, const char *pchAbsoluteURL )
{
	ClientHTTPRequest_t &record = m_MapRequests.FindOrInsert( ++m_unNextRequestHandle );
	record.m_hPipe = GTavokEngine().GetCurrentServerPipe();
	record.m_pClientRequest = AdoptRef( new CHTTPClientRequest( eMethod, pchAbsoluteURL ? pchAbsoluteURL : "" ) );
	return m_unNextRequestHandle;
}

bool CClientHTTP::ReleaseHTTPRequest( uint32 hRequest )
{
	ClientHTTPRequest_t *pRecord = m_MapRequests.FindElement( hRequest );
	if ( pRecord && pRecord->m_pStreamingHandler )
		pRecord->m_pStreamingHandler->DiscardChunks();
	return m_MapRequests.Remove( hRequest );
}

void CClientHTTP::OnPipeReleased( HTavokPipe hPipe )
{
	for ( int i : m_MapRequests.Indices() )
	{
		if ( m_MapRequests.Element( i ).m_hPipe != hPipe )
			continue;

		// A stream without its reader may go on for ever. Any other request, such as a last report, is still sent.
		if ( m_MapRequests.Element( i ).m_pStreamingHandler )
			CancelHTTPRequest( m_MapRequests.Key( i ) );
		ReleaseHTTPRequest( m_MapRequests.Key( i ) );
	}
}

CClientHTTP::ClientHTTPRequest_t *CClientHTTP::FindUnsent( uint32 hRequest )
{
	ClientHTTPRequest_t *pRecord = m_MapRequests.FindElement( hRequest );
	return pRecord && pRecord->m_pClientRequest ? pRecord : NULL;
}

CClientHTTP::ClientHTTPRequest_t *CClientHTTP::FindSent( uint32 hRequest )
{
	ClientHTTPRequest_t *pRecord = m_MapRequests.FindElement( hRequest );
	return pRecord && pRecord->m_pRequestHandle ? pRecord : NULL;
}

const CHTTPClientResponse *CClientHTTP::FindCompletedResponse( uint32 hRequest )
{
	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	return pRecord && pRecord->m_pRequestHandle->BIsCompleted() ? pRecord->m_pRequestHandle->AccessResponse() : NULL;
}

bool CClientHTTP::SetHTTPRequestContextValue( uint32 hRequest, uint64 ulContextValue )
{
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord )
		return false;
	pRecord->m_ulContextValue = ulContextValue;
	return true;
}

bool CClientHTTP::SetHTTPRequestNetworkActivityTimeout( uint32 hRequest, uint32 cSeconds )
{
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord )
		return false;
	pRecord->m_pClientRequest->SetTimeoutSeconds( cSeconds );
	return true;
}

bool CClientHTTP::SetHTTPRequestHeaderValue( uint32 hRequest, const char *pchName, const char *pchValue )
{
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord || !pchName || !pchValue )
		return false;
	pRecord->m_pClientRequest->SetRequestHeaderValue( pchName, pchValue );
	return true;
}

bool CClientHTTP::SetHTTPRequestGetOrPostParameter( uint32 hRequest, const char *pchName, const char *pchValue )
{
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord || !pchName || !pchValue )
		return false;

	CHTTPClientRequest &request = *pRecord->m_pClientRequest;
	if ( request.GetMethod() == k_EHTTPMethodGET || request.GetMethod() == k_EHTTPMethodHEAD )
		request.SetGETParamRaw( pchName, pchValue, Q_strlen( pchValue ) );
	else if ( request.GetMethod() == k_EHTTPMethodPOST && !BHasRawBody( request ) )
		request.SetPOSTParamRaw( pchName, pchValue, Q_strlen( pchValue ) );
	else
		return false;
	return true;
}

bool CClientHTTP::SetHTTPRequestRawPostBody( uint32 hRequest, const char *pchContentType, const void *pvBody, int32 cubBody )
{
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord || !pchContentType )
		return false;

	CHTTPClientRequest &request = *pRecord->m_pClientRequest;
	if ( request.GetMethod() != k_EHTTPMethodPOST || !request.GetPOSTParams().IsEmpty() || BHasRawBody( request ) )
		return false;
	request.SetRequestHeaderValue( "content-type", pchContentType );
	return request.SetRawBody( pvBody, cubBody );
}

bool CClientHTTP::BSend( uint32 hRequest, TavokAPICall_t *phCall, bool bStream )
{
	if ( !phCall )
		return false;
	*phCall = 0;
	ClientHTTPRequest_t *pRecord = FindUnsent( hRequest );
	if ( !pRecord )
		return false;

	CTavokEngine &engine = GTavokEngine();
	const CRefPtr< CHTTPClientRequest > pRequest = std::exchange( pRecord->m_pClientRequest, nullptr );
	if ( engine.GetOfflineMode() )
		RestrictToCache( *pRequest );
	if ( bStream )
	{
		pRecord->m_pStreamingHandler = AdoptRef( new CClientHTTPStreamingResponseHandler(
			m_ppUser, hRequest, pRecord->m_ulContextValue, engine.GetAppIDForCurrentPipe() ) );
		pRequest->SetStreamingResponseHandler( pRecord->m_pStreamingHandler );
	}
	pRecord->m_pRequestHandle = AdoptRef( engine.GetHTTPClient()->SendRequest( pRequest, false ) );

	CBaseUser *pUser = *m_ppUser;
	*phCall = pUser->StartAPIJob(
		new CClientHTTPWaitRequestJob( pUser, hRequest, pRecord->m_ulContextValue, pRecord->m_pRequestHandle ) );
	return true;
}

bool CClientHTTP::BMoveInQueue( uint32 hRequest, bool bToHead )
{
	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	if ( !pRecord )
		return false;
	GTavokEngine().GetHTTPClient()->MoveQueuedRequest( pRecord->m_pRequestHandle, bToHead );
	return true;
}

bool CClientHTTP::CancelHTTPRequest( uint32 hRequest )
{
	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	if ( !pRecord )
		return false;
	GTavokEngine().GetHTTPClient()->AbortRequest( pRecord->m_pRequestHandle );
	return true;
}

bool CClientHTTP::GetHTTPDownloadProgressPct( uint32 hRequest, float *pflPercent )
{
	if ( !pflPercent )
		return false;
	*pflPercent = 0.0f;

	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	if ( !pRecord )
		return m_MapRequests.HasElement( hRequest );

	const CHTTPClientResponse &response = *pRecord->m_pRequestHandle->AccessResponse();
	if ( response.GetContentLength() > 0 )
		*pflPercent = float( 100.0 * response.GetBodyBytesReceived() / response.GetContentLength() );
	return true;
}

// Returns false if it is too early to ask. Otherwise *ppchValue is the value, or NULL for a header that has not come.
bool CClientHTTP::BFindResponseHeader( uint32 hRequest, const char *pchName, const char **ppchValue )
{
	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	if ( !pRecord || !pchName )
		return false;

	if ( pRecord->m_pStreamingHandler )
	{
		const KeyValues *pkvHeaders = pRecord->m_pStreamingHandler->GetResponseHeaders();
		*ppchValue = pkvHeaders ? CHTTPUtil::GetHeaderValue( pkvHeaders, pchName ) : NULL;
		return true;
	}

	const CHTTPClientResponse *pResponse = FindCompletedResponse( hRequest );
	if ( pResponse )
		*ppchValue = pResponse->GetResponseHeaderValue( pchName );
	return pResponse != NULL;
}

bool CClientHTTP::GetHTTPResponseHeaderSize( uint32 hRequest, const char *pchName, uint32 *pcubValue )
{
	const char *pchValue = NULL;
	if ( !pcubValue || !BFindResponseHeader( hRequest, pchName, &pchValue ) )
		return false;
	*pcubValue = pchValue ? Q_strlen( pchValue ) + 1 : 0;
	return pchValue != NULL;
}

bool CClientHTTP::GetHTTPResponseHeaderValue( uint32 hRequest, const char *pchName, void *pvValue, int32 cubValue )
{
	const char *pchValue = NULL;
	if ( !pvValue || !BFindResponseHeader( hRequest, pchName, &pchValue ) || !pchValue || Q_strlen( pchValue ) >= cubValue )
		return false;
	memcpy( pvValue, pchValue, Q_strlen( pchValue ) + 1 );
	return true;
}

bool CClientHTTP::GetHTTPResponseBodySize( uint32 hRequest, uint32 *pcubBody )
{
	const CHTTPClientResponse *pResponse = FindCompletedResponse( hRequest );
	if ( !pResponse || !pcubBody )
		return false;
	*pcubBody = pResponse->GetBody().TellPut();
	return true;
}

bool CClientHTTP::GetHTTPResponseBodyData( uint32 hRequest, void *pvBody, int32 cubBody )
{
	const CHTTPClientResponse *pResponse = FindCompletedResponse( hRequest );
	if ( !pResponse || FindSent( hRequest )->m_pStreamingHandler || pResponse->GetBody().TellPut() != cubBody )
		return false;

	// A game's buffer of size 0 arrives as NULL.
	if ( cubBody == 0 )
		return true;
	if ( !pvBody )
		return false;
	memcpy( pvBody, pResponse->GetBody().Base(), cubBody );
	return true;
}

bool CClientHTTP::GetHTTPStreamingResponseBodyData( uint32 hRequest, uint32 unOffset, void *pvChunk, int32 cubChunk )
{
	ClientHTTPRequest_t *pRecord = FindSent( hRequest );
	return pRecord && pRecord->m_pStreamingHandler && pRecord->m_pStreamingHandler->BTakeChunk( unOffset, pvChunk, cubChunk );
}

void CClientHTTP::ClientHTTPRequest_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_pClientRequest, m_pRequestHandle, m_pStreamingHandler );
}

DEFINE_VALIDATE( CClientHTTP, m_MapRequests )

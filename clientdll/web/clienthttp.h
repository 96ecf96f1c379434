#pragma once

// HTTP for games. Every user has one; its requests go through the engine's HTTP client and disk cache. In a game:
//
//	uint32 hRequest = pHTTP->CreateHTTPRequest( k_EHTTPMethodGET, "http://scores.example/top" );
//	pHTTP->SendHTTPRequest( hRequest, &hCall );
//	... hCall completes with ClientHTTPRequestCompleted_t ...
//	pHTTP->GetHTTPResponseBodySize( hRequest, &cubBody );
//	pHTTP->GetHTTPResponseBodyData( hRequest, pubBody, cubBody );
//	pHTTP->ReleaseHTTPRequest( hRequest );
//
//  - A request is set up, sent once, read and released. A method that does not fit its state, or that is given an unknown
//    handle or a NULL pointer, returns false.
//  - A streamed response is announced piece by piece (public/callbacks/http.h), to the sender's app and to the UI.
//  - Releasing a request does not cancel it: its callbacks still come.
//  - A request that was never released ends with the pipe that created it, so a game that crashes leaves no bodies behind.

#include "clientdll/user/base/userpart.h"
#include "core1/refcount.h"
#include "public/core1/utlmap.h"
#include "interfaces/iclienthttp.h"

#include <memory>

class CBaseUser;
class CClientHTTPStreamingResponseHandler;
class CHTTPClientRequest;
class CHTTPClientResponse;
class CHTTPRequestHandle;

class CClientHTTP final : public IClientHTTP, public CUserPart
{
public:
	explicit CClientHTTP( CBaseUser *pUser );
	~CClientHTTP();

	// Handles count from 1 and are never used again. A malformed URL asserts, and its request fails when it is sent. Of the URL's
	// query, text without a "=" is not sent.
	uint32 CreateHTTPRequest( EHTTPMethod eMethod, const char *pchAbsoluteURL ) override;
	bool ReleaseHTTPRequest( uint32 hRequest ) override;

	// Before the send. GET and HEAD take parameters; POST takes either parameters or one raw body.
	bool SetHTTPRequestContextValue( uint32 hRequest, uint64 ulContextValue ) override;
	bool SetHTTPRequestNetworkActivityTimeout( uint32 hRequest, uint32 cSeconds ) override;
	bool SetHTTPRequestHeaderValue( uint32 hRequest, const char *pchName, const char *pchValue ) override;
	bool SetHTTPRequestGetOrPostParameter( uint32 hRequest, const char *pchName, const char *pchValue ) override;
	bool SetHTTPRequestRawPostBody( uint32 hRequest, const char *pchContentType, const void *pvBody, int32 cubBody ) override;

	// In offline mode the response comes from the cache, or has status 504.
	bool SendHTTPRequest( uint32 hRequest, TavokAPICall_t *phCall ) override { return BSend( hRequest, phCall, false ); }
	bool SendHTTPRequestAndStreamResponse( uint32 hRequest, TavokAPICall_t *phCall ) override
	{
		return BSend( hRequest, phCall, true );
	}

	// After the send. CHTTPClient::MoveQueuedRequest and AbortRequest tell when these have an effect.
	bool DeferHTTPRequest( uint32 hRequest ) override { return BMoveInQueue( hRequest, false ); }
	bool PrioritizeHTTPRequest( uint32 hRequest ) override { return BMoveInQueue( hRequest, true ); }
	bool CancelHTTPRequest( uint32 hRequest ) override;

	// 0 before the send, and for a response that announces no length.
	bool GetHTTPDownloadProgressPct( uint32 hRequest, float *pflPercent ) override;

	// After completion; for a streamed request, as soon as its headers have arrived. The size includes the NUL.
	bool GetHTTPResponseHeaderSize( uint32 hRequest, const char *pchName, uint32 *pcubValue ) override;
	bool GetHTTPResponseHeaderValue( uint32 hRequest, const char *pchName, void *pvValue, int32 cubValue ) override;

	// After completion. The buffer must have exactly the body's size.
	bool GetHTTPResponseBodySize( uint32 hRequest, uint32 *pcubBody ) override;
	bool GetHTTPResponseBodyData( uint32 hRequest, void *pvBody, int32 cubBody ) override;

	// Takes the chunk that a ClientHTTPDataReceived_t has announced.
	bool GetHTTPStreamingResponseBodyData( uint32 hRequest, uint32 unOffset, void *pvChunk, int32 cubChunk ) override;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct ClientHTTPRequest_t
	{
		void Validate( CValidator &validator, const char *pchName );

		HTavokPipe m_hPipe = k_hTavokPipeInvalid;
		CRefPtr< CHTTPClientRequest > m_pClientRequest;  // until the send
		CRefPtr< CHTTPRequestHandle > m_pRequestHandle;  // from the send on
		uint64 m_ulContextValue = 0;
		CRefPtr< CClientHTTPStreamingResponseHandler > m_pStreamingHandler;
	};

	void OnAccountChanged( CTavokID ) override {}  // the requests belong to pipes
	void OnPipeReleased( HTavokPipe hPipe ) override;

	// Each returns NULL for an unknown handle, and for a request in another state.
	ClientHTTPRequest_t *FindUnsent( uint32 hRequest );
	ClientHTTPRequest_t *FindSent( uint32 hRequest );
	const CHTTPClientResponse *FindCompletedResponse( uint32 hRequest );

	bool BSend( uint32 hRequest, TavokAPICall_t *phCall, bool bStream );
	bool BMoveInQueue( uint32 hRequest, bool bToHead );
	bool BFindResponseHeader( uint32 hRequest, const char *pchName, const char **ppchValue );

	CUtlMap< uint32, ClientHTTPRequest_t > m_MapRequests;
	uint32 m_unNextRequestHandle = 0;

	// A transfer can outlive its user, and its streaming handler with it. So the handlers see the user through weak
	// pointers to this.
	const std::shared_ptr< CBaseUser *const > m_ppUser;
};

#pragma once

#include "core1/utlbuffer.h"

class CHTTPRequestHandle;
struct HTTPParseFailure_t;

// The state of a CHTTPClientConnection. CHTTPResponseParser sets those from WAITING_RESPONSELINE_VERSION to
// RESPONSE_COMPLETE.
enum EHTTPClientConnectionState
{
	k_EHTTPClientConnectionState_CONNECTING,
	k_EHTTPClientConnectionState_HANDSHAKING,
	k_EHTTPClientConnectionState_SENDINGREQUEST,
	k_EHTTPClientConnectionState_WAITING_RESPONSELINE_VERSION,
	k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSCODE,
	k_EHTTPClientConnectionState_WAITING_RESPONSELINE_STATUSSTRING,
	k_EHTTPClientConnectionState_WAITING_HEADERS,
	k_EHTTPClientConnectionState_WAITING_BODY_WITH_LENGTH,
	k_EHTTPClientConnectionState_WAITING_BODY_UNTIL_CLOSE,
	k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_HEADER,
	k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_CHUNK,
	k_EHTTPClientConnectionState_WAITING_BODY_CHUNKED_TRAILER,
	k_EHTTPClientConnectionState_RESPONSE_COMPLETE,
	k_EHTTPClientConnectionState_KEEPALIVE,
};

// Parses the responses that arrive on one connection, in pieces of any size, into the response objects of their
// requests. It does not use the socket and calls no callbacks, so nothing can delete it while it works.
//
//	parser.BeginResponse( pHandle, false );
//	parser.Receive( bytes );    // for each received piece
//	parser.Parse();             // after each Receive, and again after k_EHeadComplete
class CHTTPResponseParser
{
public:
	enum EProgress
	{
		k_ENeedsMore,
		k_EHeadComplete,
		k_EResponseComplete,
		k_EFailed,  // the reason has been logged; close the connection
	};

	// pHandle must exist until the response is complete. Bytes that followed the previous response are the start of
	// this one. Set bTunnelReply for the reply to CONNECT, which has no body and sets no cookies.
	void BeginResponse( CHTTPRequestHandle *pHandle, bool bTunnelReply );

	// Between two responses, the bytes are only stored.
	void Receive( std::string_view bytes );
	EProgress Parse();

	// Call this when the server has closed the connection. Returns true if that completed a response without a length,
	// and its body is valid.
	bool BFinishAtClose();

	void DiscardUnparsed();

	EHTTPClientConnectionState GetState() const { return m_eState; }

	// These are valid from k_EHeadComplete on. A body is streamed if the request has a streaming handler and the
	// response is not a redirect. The caller then passes on and clears AccessStreamedData after each Parse.
	bool BIsStreaming() const { return m_bStreaming; }
	CUtlBuffer &AccessStreamedData() { return m_BodyDataBuffer; }
	uint32 GetBodyBytes() const { return m_cubBodyBytes; }  // so far
	bool BServerKeepsConnection() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	// The result of one parsing step.
	enum EStep
	{
		k_EStepWait,
		k_EStepOn,
		k_EStepFailed,
	};

	EStep Step();
	EStep ParseVersion();
	EStep ParseStatusCode();
	EStep ParseReasonPhrase();
	EStep ParseHeaders();
	EStep ChooseFraming();
	EStep CheckContentEncoding();
	EStep ParseBodyBytes();
	EStep ParseChunkSize();
	EStep ParseTrailer();
	EStep ParseHeaderLines( const HTTPParseFailure_t &failure );
	EStep FinishBody( const HTTPParseFailure_t &failure );
	EStep CheckLimits();
	EStep GoTo( EHTTPClientConnectionState eState );
	static EStep Fail( const HTTPParseFailure_t &failure, const char *pchDetail = "" );

	std::string_view Unparsed() const;
	bool BTakeWord( std::string_view *pWord );
	bool BTakeLine( std::string_view *pLine );
	size_t TakeBodyBytes( std::string_view bytes );
	void DiscardParsed();
	const char *GetHeader( const char *pchName, const char *pchDefault = "" ) const;

	EHTTPClientConnectionState m_eState = k_EHTTPClientConnectionState_RESPONSE_COMPLETE;
	CHTTPRequestHandle *m_pHandle = NULL;
	bool m_bTunnelReply = false;
	bool m_bResponseHTTP11 = false;
	bool m_bStreaming = false;

	CUtlBuffer m_ReceiveBuffer;  // a whole head or trailer, or the bytes of a body that are not parsed yet
	int m_nParsePos = 0;

	CUtlBuffer m_BodyDataBuffer;
	uint64 m_cubBodyBytes = 0;
	uint32 m_cubRemaining = 0;  // until the end of the body or of the current chunk
};

#pragma once

#include "core1/utlbuffer.h"

class CHTTPRequestHandle;
struct HTTPParseFailure_t;

// Where a connection stands. From the status line to the complete response, the states are its parser's.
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

// Reads the responses of one connection into the handles of their requests, however the bytes are cut. It knows no
// socket and calls no handler, so nothing can vanish under it:
//
//	parser.BeginResponse( pHandle, false );
//	parser.Receive( bytes );    // each time some arrive,
//	parser.Parse();             // and again after k_EHeadComplete
class CHTTPResponseParser
{
public:
	enum EProgress
	{
		k_ENeedsMore,
		k_EHeadComplete,
		k_EResponseComplete,
		k_EFailed,  // the reason has been logged; the connection is of no further use
	};

	// The handle must live while its response is read. What came behind the last response is the start of this one.
	// The reply to a CONNECT has no body and sets no cookies.
	void BeginResponse( CHTTPRequestHandle *pHandle, bool bTunnelReply );

	// Between responses the bytes are only kept.
	void Receive( std::string_view bytes );
	EProgress Parse();

	// The server has closed the connection. True when that was the end of the body, and the body is good.
	bool BFinishAtClose();

	void DiscardUnparsed();

	EHTTPClientConnectionState GetState() const { return m_eState; }

	// These hold from the end of the head on. A body is streamed when the request has a handler for that and no
	// redirect may follow. It gathers in the buffer then, which the caller empties after each Parse.
	bool BIsStreaming() const { return m_bStreaming; }
	CUtlBuffer &AccessStreamedData() { return m_BodyDataBuffer; }
	uint32 GetBodyBytes() const { return m_cubBodyBytes; }  // so far
	bool BServerKeepsConnection() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	// What became of the attempt to leave a state.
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

	CUtlBuffer m_ReceiveBuffer;  // a head or trailer from its first byte; of a body, only what is not parsed
	int m_nParsePos = 0;

	CUtlBuffer m_BodyDataBuffer;
	uint64 m_cubBodyBytes = 0;
	uint32 m_cubRemaining = 0;  // of the announced length, or of the chunk
};

#pragma once

// Splits a byte stream into messages.

#include "core0/platform.h"

class CUtlBuffer;

// Precedes each message on a TCP connection to the service, and also inside a TLS session.
struct StreamFrameHeader_t
{
	static constexpr uint32 k_unMagic = 0x3130545A;  // "ZT01"

	uint32 m_cubPayload;
	uint32 m_unMagic = k_unMagic;
};
static_assert( sizeof( StreamFrameHeader_t ) == 8 );

class IStreamParser
{
public:
	// Reads the header at the start of the received bytes. Returns false if the stream is damaged. Otherwise writes the
	// size of the message and its start, or the size 0 if the header is not complete yet.
	virtual bool BIsValidMsgType( const uint8 *pubData, int cubData, int *pcubMsgSize, const uint8 **ppubMsgStart ) = 0;

	// Returns true if the available bytes hold the whole message, and writes its end, which may lie before the
	// announced size.
	virtual bool BIsCompleteMsg( const uint8 *pubMsgStart, int cubAvailable, int cubMsgSize, const uint8 **ppubMsgEnd ) = 0;

protected:
	~IStreamParser() = default;
};

// The framing of the service's own protocol. A message of length 0 is never complete and stalls the stream.
class CTavok3StreamParser final : public IStreamParser
{
public:
	static constexpr uint32 k_cubMaxPayload = 24 * 1024 * 1024;

	// Returns the only instance. All connections share it, because it has no state.
	static CTavok3StreamParser *Instance();

	bool BIsValidMsgType( const uint8 *pubData, int cubData, int *pcubMsgSize, const uint8 **ppubMsgStart ) override;
	bool BIsCompleteMsg( const uint8 *pubMsgStart, int cubAvailable, int cubMsgSize, const uint8 **ppubMsgEnd ) override;
};

class IStreamParserMessageCallback
{
public:
	// The bytes are valid only during the call.
	virtual void OnParsedMessage( const void *pubData, uint32 cubData ) = 0;

protected:
	~IStreamParserMessageCallback() = default;
};

// Calls pCallback for each message that the new bytes complete, and keeps the incomplete rest in buf for the next call.
// When buf becomes empty, it keeps at most cubKeepMax bytes of memory. Returns false if the stream is damaged.
bool BParseStreamMessages( const uint8 *pubData, int cubData, CUtlBuffer &buf, IStreamParser *pParser,
	IStreamParserMessageCallback *pCallback, int cubKeepMax );

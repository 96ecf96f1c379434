#pragma once

// Where the messages of a byte stream begin and end.

#include "core0/platform.h"

class CUtlBuffer;

// Stands before each message on a TCP stream of the service, and inside TLS.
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
	// Looks at the beginning of what has arrived. False for a stream that cannot be read on. Otherwise the size
	// of the message and where it starts, or the size 0 while more bytes are needed to tell.
	virtual bool BIsValidMsgType( const uint8 *pubData, int cubData, int *pcubMsgSize, const uint8 **ppubMsgStart ) = 0;

	// Whether the message lies within the available bytes. It may end before its announced size.
	virtual bool BIsCompleteMsg( const uint8 *pubMsgStart, int cubAvailable, int cubMsgSize, const uint8 **ppubMsgEnd ) = 0;

protected:
	~IStreamParser() = default;
};

// The service's frames. One of length 0 is never complete.
class CTavok3StreamParser final : public IStreamParser
{
public:
	static constexpr uint32 k_cubMaxPayload = 24 * 1024 * 1024;

	// It keeps no state, so one serves every connection.
	static CTavok3StreamParser *Instance();

	bool BIsValidMsgType( const uint8 *pubData, int cubData, int *pcubMsgSize, const uint8 **ppubMsgStart ) override;
	bool BIsCompleteMsg( const uint8 *pubMsgStart, int cubAvailable, int cubMsgSize, const uint8 **ppubMsgEnd ) override;
};

class IStreamParserMessageCallback
{
public:
	// The bytes are good only for the call.
	virtual void OnParsedMessage( const void *pubData, uint32 cubData ) = 0;

protected:
	~IStreamParserMessageCallback() = default;
};

// Hands over each message that the new bytes complete, and keeps the rest in buf for the next call; an empty buf
// keeps at most cubKeepMax of memory. False when the stream cannot be read on.
bool BParseStreamMessages( const uint8 *pubData, int cubData, CUtlBuffer &buf, IStreamParser *pParser,
	IStreamParserMessageCallback *pCallback, int cubKeepMax );

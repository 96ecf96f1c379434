/*
 * Cuts a received byte stream into messages that each follow an eight-byte header.
 * BParseStreamMessages appends the new bytes to the caller's buffer, then asks the parser in turn
 * for a valid header and a complete message, and hands each complete one to the callback. The
 * unfinished rest moves to the front of the buffer, so every call starts to parse at a header.
 */
#include "common/net/streamparser.h"

#include "common/log/logger.h"
#include "core1/utlbuffer.h"

namespace
{
constexpr uint32 k_unMagicOutOfDate = 0xABBABAAD;

void ReportBadHeader( const StreamFrameHeader_t &header, const uint8 *pubData, int cubData )
{
	if ( header.m_unMagic == StreamFrameHeader_t::k_unMagic )
	{
		CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 4, 1,
			"IStreamParser::BIsValidMsgType() too-large cbMessageSize in message header (%d bytes, %d bytes recv'd so far) "
			"discarding packet and closing connection\n",
			header.m_cubPayload, cubData );
	}
	else if ( header.m_unMagic == k_unMagicOutOfDate )
	{
		CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 2, 1,
			"IStreamParser::BIsValidMsgType() old packet header from out-of-date Tavok build, "
			"discarding packet and closing connection\n" );
	}
	else
	{
		CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 4, 1,
			"IStreamParser::BIsValidMsgType() invalid packet header (1st 8 bytes: 0x%02X%02X%02X%02X%02X%02X%02X%02X, "
			"%d bytes recv'd so far) discarding packet and closing connection\n",
			pubData[0], pubData[1], pubData[2], pubData[3], pubData[4], pubData[5], pubData[6], pubData[7], cubData );
	}
}
}  // namespace

CTavok3StreamParser *CTavok3StreamParser::Instance()
{
	static CTavok3StreamParser s_parser;
	return &s_parser;
}

bool CTavok3StreamParser::BIsValidMsgType( const uint8 *pubData, int cubData, int *pcubMsgSize, const uint8 **ppubMsgStart )
{
	*pcubMsgSize = 0;
	*ppubMsgStart = NULL;

	StreamFrameHeader_t header{};
	// Too few bytes are no error. The size 0 and the null start tell the caller to wait for more.
	if ( cubData < int( sizeof( header ) ) )
		return true;

	memcpy( &header, pubData, sizeof( header ) );
	// The comparison is unsigned, so a size with its top bit set counts as too large and never
	// becomes a negative int.
	if ( header.m_unMagic != StreamFrameHeader_t::k_unMagic || header.m_cubPayload > k_cubMaxPayload )
	{
		ReportBadHeader( header, pubData, cubData );
		return false;
	}

	*pcubMsgSize = header.m_cubPayload;
	*ppubMsgStart = pubData + sizeof( header );
	return true;
}

bool CTavok3StreamParser::BIsCompleteMsg( const uint8 *pubMsgStart, int cubAvailable, int cubMsgSize, const uint8 **ppubMsgEnd )
{
	if ( cubMsgSize == 0 || !pubMsgStart || cubAvailable < cubMsgSize )
		return false;
	*ppubMsgEnd = pubMsgStart + cubMsgSize;
	return true;
}

bool BParseStreamMessages( const uint8 *pubData, int cubData, CUtlBuffer &buf, IStreamParser *pParser,
	IStreamParserMessageCallback *pCallback, int cubKeepMax )
{
	if ( cubData == 0 )
		return true;
	buf.Put( pubData, cubData );
	if ( !buf.IsValid() )
		return false;

	const uint8 *const pubBase = static_cast< const uint8 * >( buf.Base() );
	const uint8 *const pubEnd = pubBase + buf.TellPut();
	const uint8 *pubCursor = pubBase;
	int cubPending = 0;  // size of the incomplete message, including its header
	while ( pubCursor < pubEnd )
	{
		int cubMsg;
		const uint8 *pubMsgStart;
		const uint8 *pubMsgEnd;
		// On failure buf stays as it is, with the messages already delivered still in front.
		// Parsing it again would deliver them twice.
		if ( !pParser->BIsValidMsgType( pubCursor, pubEnd - pubCursor, &cubMsg, &pubMsgStart ) )
			return false;
		if ( cubMsg == 0 )
			break;
		if ( !pParser->BIsCompleteMsg( pubMsgStart, pubEnd - pubMsgStart, cubMsg, &pubMsgEnd ) )
		{
			// If 30 bytes of a 100-byte payload have arrived, this is 8 + 100 = 108. The buffer
			// then grows once to that size, not with each call.
			cubPending = pubMsgStart - pubCursor + cubMsg;
			break;
		}
		pCallback->OnParsedMessage( pubMsgStart, pubMsgEnd - pubMsgStart );
		pubCursor = pubMsgEnd;
	}

	int cubIncoming = pubEnd - pubCursor;
	Assert( cubIncoming >= 0 );

	// Limits the memory that a peer can use with a header that never gives a size.
	if ( cubIncoming < 0 || ( cubPending == 0 && uint32( cubIncoming ) > CTavok3StreamParser::k_cubMaxPayload ) )
		return false;

	if ( pubCursor != pubBase )
		buf.CopyBuffer( pubCursor, cubIncoming );

	if ( cubPending > 0 )
		return buf.EnsureCapacity( cubPending );
	if ( cubIncoming == 0 && buf.NumAllocated() > cubKeepMax )
		buf.Purge();
	return true;
}

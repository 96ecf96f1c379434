#pragma once

// What the logger's buffered mode queues, and who gets to see it.

#include "common/log/logger.h"
#include "core1/utlbuffer.h"

// One message, captured so that it can be formatted later and on another thread: nothing in it points to
// the caller's memory.
//
// It knows the conversions d, i, u, x and X (also with "h" or "ll"), p, c, e, E, s, the wide strings S and
// ls, and f, of which it keeps a float. At any other, and at a "*", it reports and stops taking arguments;
// from there on the text shows the format itself.
class CLogEvent
{
public:
	// Of the format it keeps 255 characters.
	CLogEvent( int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt, va_list args );

	// The message, cut to the buffer.
	void DeserializeVaArgs( char *pchOut, int cubOut ) const;

	// "2011-05-06 07:08:09 [network]  [IP:10.0.0.1] " and the text, cut to the buffer. A lone line end gets no prefix.
	void GeneratePrefixFromLogWatchParam( char *pchOut, int cubOut, const char *pchText, bool bWithTime ) const;

	// Equal in everything but the time and the address's port.
	bool BRepeats( const CLogEvent &other ) const;

	void Validate( CValidator &validator, const char *pchName );

	const int m_iLogGroup;
	const int m_nConsoleLevel;
	const int m_nLogLevel;
	const LogContext_t m_context;
	const RTime32 m_rtime;

private:
	std::string_view Arguments() const;

	char m_rgchFormat[256];
	CUtlBuffer m_bufferVarArgs;  // one behind the other, without tags or padding
};

class ILogListener
{
public:
	// For every event that was queued, whatever the logs then do with it.
	virtual void OnLogEvent( const CLogEvent &event, const char *pchText ) = 0;

protected:
	~ILogListener() = default;
};

// One filter of a watching log. Each value begins as the one that stands for "any".
class CLogWatchParam
{
public:
	static constexpr uint16 k_usAnyServerType = 0xFFFF;
	static constexpr uint32 k_unWildcard = 0xFFFFFFFF;  // as m_unFields: matches every event

	// True when one of the fields to test is present in the context, and is equal or "any".
	bool BMatches( const LogContext_t &context ) const;

	bool operator==( const CLogWatchParam & ) const = default;

	uint64 m_ulTavokID = 0;
	uint32 m_unIP = 0;
	GID_t m_gidTransaction = k_GIDNil;
	uint16 m_usServerType = k_usAnyServerType;
	uint32 m_unFields = k_unWildcard;  // to test: bits of ELogContextField
};

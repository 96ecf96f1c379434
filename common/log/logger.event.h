#pragma once

// The events of the logger's buffered mode, their listeners, and the filters of watching logs.

#include "common/log/logger.h"
#include "core1/utlbuffer.h"

// A message with copies of its arguments, so that it can be formatted later and on another thread.
//
// Supported conversions: d, i, u, x and X (also with "h" or "ll"), p, c, e, E, f (stored as a float), s, and S or ls
// for wide strings. Any other conversion, and a "*", asserts. The rest of the format is then printed as it is, without
// arguments.
class CLogEvent
{
public:
	// Keeps the first 255 characters of the format.
	CLogEvent( int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt, va_list args );

	// Formats the message. It is cut if the buffer is too small.
	void DeserializeVaArgs( char *pchOut, int cubOut ) const;

	// Writes a prefix such as "2011-05-06 07:08:09 [network]  [IP:10.0.0.1] ", then the text. The text "\n" gets no
	// prefix.
	void GeneratePrefixFromLogWatchParam( char *pchOut, int cubOut, const char *pchText, bool bWithTime ) const;

	// Returns true if the events differ at most in their time and the port of their address.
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
	CUtlBuffer m_bufferVarArgs;  // the arguments in order, without padding
};

class ILogListener
{
public:
	// Called for each queued event, even if no log writes it.
	virtual void OnLogEvent( const CLogEvent &event, const char *pchText ) = 0;

protected:
	~ILogListener() = default;
};

// One filter of a watching log. A new filter matches every event.
class CLogWatchParam
{
public:
	static constexpr uint16 k_usAnyServerType = 0xFFFF;
	static constexpr uint32 k_unWildcard = 0xFFFFFFFF;  // for m_unFields: matches every event

	// Returns true if at least one field of m_unFields is set in the context and has the filter's value. The default
	// value of a field matches any value.
	bool BMatches( const LogContext_t &context ) const;

	bool operator==( const CLogWatchParam & ) const = default;

	uint64 m_ulTavokID = 0;
	uint32 m_unIP = 0;
	GID_t m_gidTransaction = k_GIDNil;
	uint16 m_usServerType = k_usAnyServerType;
	uint32 m_unFields = k_unWildcard;  // the fields to compare: bits of ELogContextField
};

#pragma once

// How every part of the library says what it does:
//
//	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 3, 3, "Connected to %s\n", pchHost );
//
// Plain messages are subject to their group's thresholds; warnings and the two kinds of failure always
// pass, and a failure fails the running test. Text that came from outside is an argument, never the format.

#include "common/loggroups.h"
#include "core0/dbg.h"
#include "core1/netadr.h"

class CValidator;

// Which fields of a context mean something.
enum ELogContextField : uint32
{
	k_ELogFieldTavokID = 1 << 0,
	k_ELogFieldAddress = 1 << 1,
	k_ELogFieldServerType = 1 << 2,
	k_ELogFieldTransaction = 1 << 3,
};

// What a message is about.
struct LogContext_t
{
	uint64 m_ulTavokID = 0;
	netadr_t m_adr;
	GID_t m_gidTransaction = k_GIDNil;
	int m_eSpewType = k_ESpewMessage;
	uint16 m_usServerType = k_EServerTypeGeneral;  // which stands for the group's default
	uint32 m_unFields = k_ELogFieldServerType;
};

// Any thread may log, also while the process ends. A message goes straight to the base library's output
// function, on the calling thread and without a lock. That function may log in its turn; what is logged one
// level deeper still is dropped.
class CLogger
{
public:
	CLogger() = delete;

	// The log level counts in buffered mode only. With a number that is no group, plain messages are dropped.
	static void Log( int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const char *pchFmt, ... )
		PRINTF_FORMAT( 5, 6 );

	// The same about a peer, which may be NULL.
	static void LogWithNetAdr( int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const netadr_t *pAdr,
		const char *pchFmt, ... ) PRINTF_FORMAT( 6, 7 );

	static void EmitEvent( int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt,
		va_list args ) PRINTF_FORMAT( 5, 0 );

	// Sets the group's thresholds. Does nothing for a number that is no group.
	static void ActivateLogGroup( int iLogGroup, int nConsoleLevel, int nLogLevel );

	// Once a process. From then on every message is dropped.
	static void Shutdown();

	static void ValidateStatics( CValidator &validator );

private:
	static std::atomic< bool > sm_bShuttingDown;
	static std::atomic< bool > sm_bShutDown;
};

#pragma once

// How every part of the library says what it does:
//
//	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 3, 3, "Connected to %s\n", pchHost );
//
// Plain messages are subject to their group's thresholds; warnings and the two kinds of failure always
// pass, and a failure fails the running test. Text that came from outside is an argument, never the format.

#include "common/log/loggroups.h"
#include "core0/dbg.h"
#include "core1/netadr.h"

#include <span>

class CLogEvent;
class CLogInstance;
class CLogWatchParam;
class CValidator;
class ILogListener;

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
	bool BIsFailure() const { return m_eSpewType == k_ESpewAssert || m_eSpewType == k_ESpewError; }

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

	// From Shutdown until Restart, every message is dropped. Each engine that a process builds restarts the logger.
	static void Shutdown();
	static void Restart();

	static void ValidateStatics( CValidator &validator );

	// Buffered mode, which the client library does not use. From Init on a message is only captured and queued;
	// the main thread formats it and writes it to the primary log, the hooks, the listeners and the watching
	// logs. Its own messages it writes at once. The types are in logger.event.h and logger.instance.h.
	static void Init( const char *pchBaseFileName );

	// On the main thread: write what is queued. FlushLog also flushes the primary log's stream, and during a
	// crash dump does either only when the crash is fatal. FlushLogIfNecessary does so every three seconds.
	static void FlushEventQueue( bool bFileOnly );
	static void FlushLog();
	static void FlushLogIfNecessary();

	// Hooks and listeners are called on the main thread, under the logger's mutex.
	typedef void ( *ConsoleOutputFunc_t )( int eSpewType, const char *pchText );
	typedef void ( *FailureOutputFunc_t )( int eSpewType, const char *pchPrefixedText, const char *pchText );
	static void SetConsoleOutputFunc( ConsoleOutputFunc_t pfnOutput );
	static void SetFailureOutputFunc( FailureOutputFunc_t pfnOutput );
	static void AddListener( ILogListener *pListener );
	static void RemoveListener( ILogListener *pListener );

	// A further log for the events that match all of the filters, or any one, whatever their levels. A persistent
	// one is kept for 1 to 62 days. True also when just this log runs already.
	static bool BStartWatchingLog( std::span< const CLogWatchParam > filters, bool bMatchAll, bool bPersistent,
		int cDaysKeepPersistentLogFiles, const char *pchPrefixPassed );

private:
	friend class CLogInstance;

	static void EmitEventInternal(
		int iLogGroup, int nConsoleLevel, int nLogLevel, LogContext_t context, const char *pchFmt, va_list args, bool bFlushNow );
	static bool BEventMatchesWatchers( const LogContext_t &context );
	static void PublishLogEvent( const CLogEvent &event, const char *pchText );
	static void CallConsoleOutput( int eSpewType, const char *pchText );
	static void CallFailureOutput( int eSpewType, const char *pchPrefixedText, const char *pchText );
	static void ShutdownBufferedMode();

	static std::atomic< bool > sm_bShuttingDown;
	static std::atomic< bool > sm_bShutDown;
	static std::atomic< CLogInstance * > sm_pLogInstance;  // the primary log; NULL in direct mode
};

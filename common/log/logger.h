#pragma once

// How every part of the library says what it does:
//
//	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 3, 3, "Connected to %s\n", pchHost );
//
// Plain messages are subject to their group's thresholds (loggroups.h). Warnings, assertions and errors are always
// printed; the last two also fail the running test. Pass text that came from outside as an argument, never as the
// format.

#include "common/log/loggroups.h"
#include "core0/dbg.h"
#include "core1/netadr.h"

#include <span>

class CLogEvent;
class CLogInstance;
class CLogWatchParam;
class CValidator;
class ILogListener;

// The fields of a LogContext_t that are set.
enum ELogContextField : uint32
{
	k_ELogFieldTavokID = 1 << 0,
	k_ELogFieldAddress = 1 << 1,
	k_ELogFieldServerType = 1 << 2,
	k_ELogFieldTransaction = 1 << 3,
};

// What a message is about: an account, a peer, a transaction.
struct LogContext_t
{
	bool BIsFailure() const { return m_eSpewType == k_ESpewAssert || m_eSpewType == k_ESpewError; }

	uint64 m_ulTavokID = 0;
	netadr_t m_adr;
	GID_t m_gidTransaction = k_GIDNil;
	int m_eSpewType = k_ESpewMessage;
	uint16 m_usServerType = k_EServerTypeGeneral;  // this value stands for the group's default
	uint32 m_unFields = k_ELogFieldServerType;
};

// Any thread may log, even while the process exits. A message goes straight to the output function of core0/dbg.h, on
// the calling thread and without a lock. The output function may itself log; messages logged from inside that second
// call are dropped.
class CLogger
{
public:
	CLogger() = delete;

	// nLogLevel is used only in buffered mode. For an invalid group, plain messages are dropped.
	static void Log( int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const char *pchFmt, ... )
		PRINTF_FORMAT( 5, 6 );

	// Whether Log passes such a message on. For callers that would have to build long arguments.
	static bool BTakes( int iLogGroup, int eSpewType, int nConsoleLevel );

	// Like Log, for a message about a peer. pAdr may be NULL.
	static void LogWithNetAdr( int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const netadr_t *pAdr,
		const char *pchFmt, ... ) PRINTF_FORMAT( 6, 7 );

	static void EmitEvent( int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt,
		va_list args ) PRINTF_FORMAT( 5, 0 );

	// Sets the group's thresholds. Does nothing for an invalid group.
	static void ActivateLogGroup( int iLogGroup, int nConsoleLevel, int nLogLevel );

	// From Shutdown until Restart, every message is dropped. Each engine that a process builds restarts the logger.
	static void Shutdown();
	static void Restart();

	static void ValidateStatics( CValidator &validator );

	// The rest of this class is buffered mode, which the client library does not use. After Init, messages are queued.
	// The main thread formats them later and passes them to the primary log, the hooks, the listeners and the watching
	// logs. Messages logged on the main thread itself are written at once. The types are in logger.event.h and
	// logger.instance.h.
	static void Init( const char *pchBaseFileName );

	// Writes the queued messages. For the main thread only.
	static void FlushEventQueue( bool bFileOnly );

	// Writes the queued messages and flushes the primary log's file. During a crash dump, does so only if the crash is
	// fatal.
	static void FlushLog();

	// Calls FlushLog, at most once in three seconds.
	static void FlushLogIfNecessary();

	// Hooks and listeners are called on the main thread, under the logger's mutex.
	typedef void ( *ConsoleOutputFunc_t )( int eSpewType, const char *pchText );
	typedef void ( *FailureOutputFunc_t )( int eSpewType, const char *pchPrefixedText, const char *pchText );
	static void SetConsoleOutputFunc( ConsoleOutputFunc_t pfnOutput );
	static void SetFailureOutputFunc( FailureOutputFunc_t pfnOutput );
	static void AddListener( ILogListener *pListener );
	static void RemoveListener( ILogListener *pListener );

	// Starts another log, for events that match all filters or, without bMatchAll, any filter. Levels do not matter.
	// The files of a persistent log are kept for 1 to 62 days. Also returns true if the same log is already running.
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

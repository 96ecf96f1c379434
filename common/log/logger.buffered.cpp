#include "common/log/logger.instance.h"
#include "core0/pathtools.h"
#include "core0/threadtools.h"
#include "core1/fileio.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlvector.h"
#include "core1/validate.h"
#include "public/servertime.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace
{
constexpr int k_cEventsUnreasonable = 8000;
constexpr int k_cEventsMax = 100000;
constexpr int64 k_cusBetweenFlushes = 3000000;
constexpr int k_cMillisecondsForUsersToLeave = 50;
constexpr const char *k_pchPersistentFolder = "..\\..\\plogs";

// Events that any thread has logged, for the main thread to write.
class CLogEventQueue
{
public:
	void Push( std::unique_ptr< CLogEvent > pEvent )
	{
		std::unique_lock lock( m_mutex );
		if ( m_bClosed )
			return;
		if ( m_listEvents.Count() < k_cEventsMax )
		{
			m_listEvents.AddToTail( pEvent.release() );
			return;
		}

		// The queue is full, so the new event is dropped. The oldest one is dropped too, to leave room for the assertion below,
		// which may be logged as an event.
		delete m_listEvents.PopHead();
		bool bReported = std::exchange( m_bReportedFull, true );
		lock.unlock();
		AssertMsg( bReported, "Hit absolute maximum emit event queue size -- NOT adding this event" );
	}

	std::unique_ptr< CLogEvent > Pop()
	{
		std::lock_guard lock( m_mutex );
		return std::unique_ptr< CLogEvent >( m_listEvents.IsEmpty() ? NULL : m_listEvents.PopHead() );
	}

	int Count()
	{
		std::lock_guard lock( m_mutex );
		return m_listEvents.Count();
	}

	// From now on Push drops its event. The queue can then be emptied while other threads still log.
	void Close()
	{
		std::lock_guard lock( m_mutex );
		m_bClosed = true;
	}

	void Validate( CValidator &validator, const char *pchName )
	{
		std::lock_guard lock( m_mutex );
		m_listEvents.Validate( validator, pchName );
		for ( CLogEvent *pEvent : m_listEvents )
		{
			validator.ClaimMemory( pEvent );
			pEvent->Validate( validator, pchName );
		}
	}

private:
	std::mutex m_mutex;
	CUtlLinkedList< CLogEvent * > m_listEvents;
	bool m_bClosed = false;
	bool m_bReportedFull = false;
};

class CWatchingLog
{
public:
	CWatchingLog( std::span< const CLogWatchParam > filters, bool bMatchAll, const char *pchPath )
		: m_bMatchAll( bMatchAll ), m_pLogInstance( std::make_unique< CLogInstance >( false, pchPath ) )
	{
		for ( const CLogWatchParam &filter : filters )
			m_vecLogWatchParams.AddToTail( filter );
	}

	CLogInstance &Instance() const { return *m_pLogInstance; }

	bool BAccepts( const LogContext_t &context ) const
	{
		auto bMatches = [&]( const CLogWatchParam &filter ) { return filter.BMatches( context ); };
		return m_bMatchAll ? std::ranges::all_of( m_vecLogWatchParams, bMatches )
						   : std::ranges::any_of( m_vecLogWatchParams, bMatches );
	}

	bool operator==( const CWatchingLog &other ) const
	{
		return m_bMatchAll == other.m_bMatchAll && std::ranges::equal( m_vecLogWatchParams, other.m_vecLogWatchParams ) &&
			strcmp( Instance().GetFileName(), other.Instance().GetFileName() ) == 0;
	}

	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CWatchingLog", this, pchName );
		ValidateOwned( m_vecLogWatchParams, m_pLogInstance );
	}

private:
	CUtlVector< CLogWatchParam > m_vecLogWatchParams;
	bool m_bMatchAll;
	std::unique_ptr< CLogInstance > m_pLogInstance;
};

struct BufferedMode_t
{
	CLogEventQueue m_queue;

	// References to the primary log: one from Init to Shutdown, and one for each thread that uses it.
	std::atomic< int > m_cRef = 0;

	// Guards the next four members. It is recursive, since hooks and listeners are called under it and may log.
	CThreadMutex m_mutex;
	CUtlVector< ILogListener * > m_vecLogListeners;
	CUtlLinkedList< CWatchingLog > m_ListWatchingLogs;
	CLogger::ConsoleOutputFunc_t m_pfnConsoleOutput = NULL;
	CLogger::FailureOutputFunc_t m_pfnFailureOutput = NULL;

	// For the main thread only.
	bool m_bWriting = false;
	CSTime m_STimeFlushed{ 0 };
};

// Never destroyed: threads may log while the process ends.
BufferedMode_t &Mode()
{
	static BufferedMode_t *s_pMode = new BufferedMode_t;
	return *s_pMode;
}

// Keeps the primary log alive. BHeld is false if the shutdown has already released it.
class CPrimaryLogReference
{
public:
	CPrimaryLogReference()
	{
		int cRef = Mode().m_cRef;
		while ( cRef > 0 && !Mode().m_cRef.compare_exchange_weak( cRef, cRef + 1 ) )
			continue;
		m_bHeld = cRef > 0;
	}
	~CPrimaryLogReference() { Mode().m_cRef -= m_bHeld; }

	bool BHeld() const { return m_bHeld; }

private:
	bool m_bHeld;
};

// Writes the events that are queued now. Events that a hook or listener logs meanwhile wait for the next call. Otherwise a
// listener that logs something for each event would never let the thread go.
void WriteQueuedEvents( CLogInstance &primary, bool bFileOnly )
{
	BufferedMode_t &mode = Mode();
	if ( std::exchange( mode.m_bWriting, true ) )
		return;

	for ( int cEvents = mode.m_queue.Count(); cEvents > 0; cEvents-- )
	{
		std::shared_ptr< CLogEvent > pEvent = mode.m_queue.Pop();
		AssertMsg( pEvent, "Failed to remove log event from threadsafe queue!" );
		if ( !pEvent )
			break;
		primary.EmitEventNow( pEvent, bFileOnly );

		std::lock_guard lock( mode.m_mutex );
		for ( const CWatchingLog &watchingLog : mode.m_ListWatchingLogs )
		{
			if ( watchingLog.BAccepts( pEvent->m_context ) )
				watchingLog.Instance().EmitEventNow( pEvent, bFileOnly );
		}
	}
	mode.m_bWriting = false;
}

// Asserts and returns an empty string if the number of days is out of range.
CUtlStringBuilder PersistentLogPath( int cDaysKeepPersistentLogFiles, const char *pchPrefix )
{
	AssertMsg( cDaysKeepPersistentLogFiles != 0, "Attempt to create persistent logs with no end date!" );
	Assert( cDaysKeepPersistentLogFiles > 0 );
	Assert( cDaysKeepPersistentLogFiles <= 62 );
	if ( cDaysKeepPersistentLogFiles <= 0 || cDaysKeepPersistentLogFiles > 62 )
		return CUtlStringBuilder();

	BCreateDirectory( k_pchPersistentFolder );
	return CUtlStringBuilder( "%s\\%s", k_pchPersistentFolder, pchPrefix );
}
}  // namespace

void CLogger::Init( const char *pchBaseFileName )
{
	AssertOrReturn( pchBaseFileName );
	AssertOrReturn( !sm_pLogInstance );

	// Without a file, the log still calls the hooks and listeners.
	CLogInstance *pPrimary = new CLogInstance( true, pchBaseFileName );
	pPrimary->BOpen();
	Mode().m_cRef = 1;
	sm_pLogInstance = pPrimary;
}

void CLogger::EmitEventInternal(
	int iLogGroup, int nConsoleLevel, int nLogLevel, LogContext_t context, const char *pchFmt, va_list args, bool bFlushNow )
{
	if ( context.m_usServerType == k_EServerTypeGeneral && BIsValidLogGroup( iLogGroup ) )
	{
		context.m_usServerType = g_rgLogGroups[iLogGroup].m_eDefaultServerType;
		context.m_unFields |= k_ELogFieldServerType;
	}

	bool bWanted = context.m_eSpewType != k_ESpewMessage || BLogGroupPassesLog( iLogGroup, nLogLevel ) ||
		BLogGroupPassesConsole( iLogGroup, nConsoleLevel ) ||
		( BIsValidLogGroup( iLogGroup ) && BEventMatchesWatchers( context ) );
	if ( !bWanted )
		return;

	Mode().m_queue.Push( std::make_unique< CLogEvent >( iLogGroup, nConsoleLevel, nLogLevel, context, pchFmt, args ) );
	if ( bFlushNow && ThreadInMainThread() && !sm_bShuttingDown )
		FlushEventQueue( false );
}

bool CLogger::BEventMatchesWatchers( const LogContext_t &context )
{
	std::lock_guard lock( Mode().m_mutex );
	for ( const CWatchingLog &watchingLog : Mode().m_ListWatchingLogs )
	{
		if ( watchingLog.BAccepts( context ) )
			return true;
	}
	return false;
}

void CLogger::FlushEventQueue( bool bFileOnly )
{
	AssertOrReturn( ThreadInMainThread() );
	AssertMsg( Mode().m_queue.Count() <= k_cEventsUnreasonable, "Log event queue grew unreasonably large in a short time!" );

	CPrimaryLogReference reference;
	if ( reference.BHeld() )
		return WriteQueuedEvents( *sm_pLogInstance, bFileOnly );

	static bool s_bChecked = false;
	if ( !std::exchange( s_bChecked, true ) )
		Assert( sm_bShuttingDown && sm_pLogInstance );
}

void CLogger::FlushLog()
{
	CPrimaryLogReference reference;
	if ( !reference.BHeld() || ( BWritingMiniDump() && !BWritingFatalMiniDump() ) )
		return;

	FlushEventQueue( BWritingMiniDump() );
	if ( ThreadInMainThread() )
		sm_pLogInstance.load()->FlushStream();
}

void CLogger::FlushLogIfNecessary()
{
	if ( !ThreadInMainThread() || Mode().m_STimeFlushed.GetMicroSecsPassed() < k_cusBetweenFlushes )
		return;
	Mode().m_STimeFlushed.SetToServerTime();
	FlushLog();
}

void CLogger::SetConsoleOutputFunc( ConsoleOutputFunc_t pfnOutput )
{
	std::lock_guard lock( Mode().m_mutex );
	Mode().m_pfnConsoleOutput = pfnOutput;
}

void CLogger::SetFailureOutputFunc( FailureOutputFunc_t pfnOutput )
{
	std::lock_guard lock( Mode().m_mutex );
	Mode().m_pfnFailureOutput = pfnOutput;
}

void CLogger::CallConsoleOutput( int eSpewType, const char *pchText )
{
	std::lock_guard lock( Mode().m_mutex );
	if ( Mode().m_pfnConsoleOutput )
		Mode().m_pfnConsoleOutput( eSpewType, pchText );
}

void CLogger::CallFailureOutput( int eSpewType, const char *pchPrefixedText, const char *pchText )
{
	std::lock_guard lock( Mode().m_mutex );
	if ( Mode().m_pfnFailureOutput )
		Mode().m_pfnFailureOutput( eSpewType, pchPrefixedText, pchText );
}

void CLogger::AddListener( ILogListener *pListener )
{
	std::lock_guard lock( Mode().m_mutex );
	Mode().m_vecLogListeners.AddToTail( pListener );
}

void CLogger::RemoveListener( ILogListener *pListener )
{
	std::lock_guard lock( Mode().m_mutex );
	Mode().m_vecLogListeners.FindAndRemove( pListener );
}

// Loops by index, because a listener may add or remove listeners.
void CLogger::PublishLogEvent( const CLogEvent &event, const char *pchText )
{
	std::lock_guard lock( Mode().m_mutex );
	for ( int i = 0; i < Mode().m_vecLogListeners.Count(); i++ )
		Mode().m_vecLogListeners[i]->OnLogEvent( event, pchText );
}

bool CLogger::BStartWatchingLog( std::span< const CLogWatchParam > filters, bool bMatchAll, bool bPersistent,
	int cDaysKeepPersistentLogFiles, const char *pchPrefixPassed )
{
	AssertOrReturn( NULL != pchPrefixPassed, false );

	CUtlStringBuilder path = bPersistent ? PersistentLogPath( cDaysKeepPersistentLogFiles, pchPrefixPassed )
										 : CUtlStringBuilder( "%s", pchPrefixPassed );
	if ( path.IsEmpty() )
		return false;
	Q_FixSlashes( path.Access() );

	std::lock_guard lock( Mode().m_mutex );
	CUtlLinkedList< CWatchingLog > &listLogs = Mode().m_ListWatchingLogs;
	CWatchingLog watchingLog( filters, bMatchAll, path );
	if ( listLogs.Find( watchingLog ) != listLogs.InvalidIndex() )
		return true;

	bool bOpened = watchingLog.Instance().BOpen();
	AssertMsg( bOpened, "Failed to start Addl Log Instance for prefix %s", path.Get() );
	if ( bOpened )
		listLogs.AddToTail( std::move( watchingLog ) );
	return bOpened;
}

void CLogger::ShutdownBufferedMode()
{
	BufferedMode_t &mode = Mode();
	mode.m_queue.Close();
	mode.m_cRef--;
	for ( int i = 0; i < k_cMillisecondsForUsersToLeave && mode.m_cRef > 0; i++ )
		ThreadSleep( 1 );

	// If a thread still uses the logs, do not free them.
	Assert( ThreadInMainThread() );
	Assert( !sm_bShutDown );
	AssertAs( mode.m_cRef == 0, "sm_cRef == 0" );
	if ( !ThreadInMainThread() || mode.m_cRef != 0 )
		return;

	WriteQueuedEvents( *sm_pLogInstance, false );
	AssertAs( mode.m_queue.Count() == 0, "0 == sm_ThreadSafeQueueLogEvents.Count()" );
	delete sm_pLogInstance.exchange( NULL );

	std::lock_guard lock( mode.m_mutex );
	mode.m_ListWatchingLogs.Purge();
}

void CLogger::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CLogger class statics", NULL, "CLogger" );
	BufferedMode_t &mode = Mode();
	std::lock_guard lock( mode.m_mutex );

	validator.ClaimMemory( &mode );
	mode.m_queue.Validate( validator, "sm_ThreadSafeQueueLogEvents" );
	mode.m_vecLogListeners.Validate( validator, "sm_vecLogListeners" );
	mode.m_ListWatchingLogs.Validate( validator, "sm_ListWatchingLogs" );
	if ( CLogInstance *pPrimary = sm_pLogInstance )
	{
		validator.ClaimMemory( pPrimary );
		pPrimary->Validate( validator, "sm_pLogInstance" );
	}
}

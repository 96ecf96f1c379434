#include "common/log/logger.h"

#include "core1/zprofscope.h"

constinit std::atomic< bool > CLogger::sm_bShuttingDown = false;
constinit std::atomic< bool > CLogger::sm_bShutDown = false;
constinit std::atomic< CLogInstance * > CLogger::sm_pLogInstance = NULL;

namespace
{
// Counts the nested calls of the logger on this thread: the function that prints a message may log too.
class CReentrancyGuard
{
public:
	CReentrancyGuard()
	{
		Assert( m_cReentrancyCount >= 0 );
		m_cReentrancyCount++;
	}
	~CReentrancyGuard() { m_cReentrancyCount--; }

	bool BOutermost() const { return m_cReentrancyCount == 1; }
	bool BTooDeep() const { return m_cReentrancyCount > 2; }

private:
	static inline thread_local int m_cReentrancyCount = 0;
};
}  // namespace

bool CLogger::BTakes( int iLogGroup, int eSpewType, int nConsoleLevel )
{
	return sm_pLogInstance || eSpewType != k_ESpewMessage || BLogGroupPassesConsole( iLogGroup, nConsoleLevel );
}

void CLogger::Log( int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const char *pchFmt, ... )
{
	// Most calls return here, so this comes before any other work.
	if ( !BTakes( iLogGroup, eSpewType, nConsoleLevel ) )
		return;

	LogContext_t context;
	context.m_eSpewType = eSpewType;

	va_list args;
	va_start( args, pchFmt );
	EmitEvent( iLogGroup, nConsoleLevel, nLogLevel, context, pchFmt, args );
	va_end( args );
}

void CLogger::LogWithNetAdr(
	int iLogGroup, int eSpewType, int nConsoleLevel, int nLogLevel, const netadr_t *pAdr, const char *pchFmt, ... )
{
	if ( !BTakes( iLogGroup, eSpewType, nConsoleLevel ) )
		return;

	LogContext_t context;
	context.m_eSpewType = eSpewType;
	if ( pAdr )
		context.m_adr = *pAdr;
	if ( context.m_adr.ip != 0 )
		context.m_unFields |= k_ELogFieldAddress;

	va_list args;
	va_start( args, pchFmt );
	EmitEvent( iLogGroup, nConsoleLevel, nLogLevel, context, pchFmt, args );
	va_end( args );
}

void CLogger::EmitEvent(
	int iLogGroup, int nConsoleLevel, int nLogLevel, const LogContext_t &context, const char *pchFmt, va_list args )
{
	ZPROF_SCOPE( "Logger", Logger );
	if ( context.BIsFailure() )
		Test_SetFailed();

	CReentrancyGuard guard;
	if ( sm_bShutDown || guard.BTooDeep() )
		return;

	if ( sm_pLogInstance )
		EmitEventInternal( iLogGroup, nConsoleLevel, nLogLevel, context, pchFmt, args, guard.BOutermost() );
	else if ( BTakes( iLogGroup, context.m_eSpewType, nConsoleLevel ) )
		_SpewMessageType( context.m_eSpewType, pchFmt, args );
}

void CLogger::ActivateLogGroup( int iLogGroup, int nConsoleLevel, int nLogLevel )
{
	if ( !BIsValidLogGroup( iLogGroup ) )
		return;

	LogGroup_t &group = g_rgLogGroups[iLogGroup];
	group.m_nLogThreshold = nLogLevel;
	group.m_nConsoleThreshold = nConsoleLevel;
	SpewAndLogActivate( group.m_pchName, nConsoleLevel, nLogLevel );
}

void CLogger::Shutdown()
{
	Assert( !sm_bShuttingDown );
	sm_bShuttingDown = true;
	if ( sm_pLogInstance )
		ShutdownBufferedMode();
	sm_bShutDown = true;
}

void CLogger::Restart()
{
	sm_bShutDown = false;
	sm_bShuttingDown = false;
}

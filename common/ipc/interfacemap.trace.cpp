#include "common/ipc/interfacemap.trace.h"

#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/plattime.h"
#include "core0/threadtools.h"
#include "core1/pathmatch.h"
#include "public/core1/utlrbtree.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

#include <array>
#include <atomic>
#include <mutex>
#include <stdio.h>

namespace
{

constexpr size_t k_cchMaxLine = 1021;
constexpr uint32 k_cmsBetweenFlushes = 5000;

// The call that a thread is serving.
struct ServedCall_t
{
	HTavokPipe m_hPipe = k_hTavokPipeInvalid;
	const char *m_pchProcess = "unknown";
	bool m_bTraced = false;
	size_t m_cchLine = 0;
	char m_rgchLine[k_cchMaxLine + 1] = {};
};

thread_local ServedCall_t t_call;

// How often each process has called each method.
class CIPCLogCounts
{
public:
	struct IPCLogCounts_t
	{
		// A closed pipe's name may be followed by another name at the same address, so the text counts too.
		bool operator<( const IPCLogCounts_t &other ) const
		{
			return m_rgKey != other.m_rgKey ? m_rgKey < other.m_rgKey : m_strProcess < other.m_strProcess;
		}
		void Validate( CValidator &validator, const char * ) { ValidateOwned( m_strProcess, m_strMethod ); }

		CUtlString m_strProcess;
		CUtlString m_strMethod;
		std::array< uintptr_t, 3 > m_rgKey;  // the addresses of the names of process, interface and method
		uint32 m_cCalls;
		uint32 m_msFirst;
		uint32 m_msLast;
	};

	void Count( const char *pchProcess, const char *pchInterface, const char *pchMethod, uint32 msCall )
	{
		IPCLogCounts_t &row = m_treeIPCLogCounts[m_treeIPCLogCounts.InsertIfAbsent( { *pchProcess ? pchProcess : "Tavok", {},
			{ uintptr_t( pchProcess ), uintptr_t( pchInterface ), uintptr_t( pchMethod ) }, 0, msCall, msCall } )];
		if ( row.m_cCalls++ == 0 )
			row.m_strMethod.Format( "%s::%s", pchInterface, pchMethod );
		row.m_msLast = msCall;
	}

	CUtlRBTree< IPCLogCounts_t > m_treeIPCLogCounts;
};

class CIPCLog
{
public:
	void Start( const char *pchPath, const char *pchFilter, bool bEcho );
	void Stop();

	// Counts the call and begins its line, if it passes the filter.
	bool BBeginCall( const char *pchInterface, const char *pchMethod );
	void WriteLine( const char *pchLine );

	void Validate( CValidator &validator );

private:
	bool BPassesFilter( const char *pchName ) const;
	void WriteSummary();
	void WriteSummaryLine( const char *pchLine );

	CThreadMutex m_mutex;
	std::atomic< FILE * > m_pFile = NULL;  // read without the mutex to see whether the log is on
	bool m_bEcho = false;
	char m_szFilter[256] = {};
	uint32 m_msStart = 0;
	uint32 m_msLastFlush = 0;
	CIPCLogCounts m_Counts;
};

// Never destroyed: a server's thread may still serve calls while the process exits.
CIPCLog &IPCLog()
{
	static CIPCLog &s_log = *new CIPCLog;
	return s_log;
}

void CIPCLog::Start( const char *pchPath, const char *pchFilter, bool bEcho )
{
	std::lock_guard lock( m_mutex );
	Stop();
	Q_strncpy( m_szFilter, pchFilter, sizeof( m_szFilter ) );
	m_msStart = Plat_MSTime();
	m_bEcho = bEcho;
	m_pFile = PathMatchFopen( pchPath, "we" );
}

void CIPCLog::Stop()
{
	std::lock_guard lock( m_mutex );
	if ( !m_pFile )
		return;

	WriteSummary();
	m_Counts.m_treeIPCLogCounts.Purge();
	fclose( m_pFile.exchange( NULL ) );
}

bool CIPCLog::BPassesFilter( const char *pchName ) const
{
	if ( m_szFilter[0] == '*' )
		return true;

	for ( std::string_view piece : Q_SplitString( m_szFilter, ',' ) )
	{
		if ( !piece.empty() && Q_stristr( pchName, CUtlString( piece ) ) )
			return true;
	}
	return false;
}

bool CIPCLog::BBeginCall( const char *pchInterface, const char *pchMethod )
{
	if ( !m_pFile )
		return false;

	std::lock_guard lock( m_mutex );
	if ( !m_pFile || !( BPassesFilter( pchInterface ) || BPassesFilter( pchMethod ) || BPassesFilter( t_call.m_pchProcess ) ) )
		return false;

	uint32 msCall = Plat_MSTime() - m_msStart;
	m_Counts.Count( t_call.m_pchProcess, pchInterface, pchMethod, msCall );

	t_call.m_bTraced = true;
	t_call.m_cchLine = 0;
	IPCSpewAppend(
		CFormatBuffer< 128 >( "%08u %s:%02u > %s::%s( ", msCall, t_call.m_pchProcess, t_call.m_hPipe, pchInterface, pchMethod )
			.Get() );
	return true;
}

void CIPCLog::WriteLine( const char *pchLine )
{
	std::lock_guard lock( m_mutex );
	if ( !m_pFile )
		return;

	fprintf( m_pFile, "%s\n", pchLine );
	if ( m_bEcho )
		Msg( "%s\n", pchLine );

	uint32 msNow = Plat_MSTime();
	if ( msNow - m_msLastFlush > k_cmsBetweenFlushes )
	{
		fflush( m_pFile );
		m_msLastFlush = msNow;
	}
}

void CIPCLog::WriteSummary()
{
	using CLine = CFormatBuffer< 256 >;
	WriteSummaryLine( CLine( "Calls over the last %u milliseconds:\n", Plat_MSTime() - m_msStart ) );
	WriteSummaryLine( CLine( "%-20.20s %-40.40s %-10.10s %-10.10s %-10.10s\n", "Process", "Method", "Calls", "First", "Last" ) );
	WriteSummaryLine( "-------------------- ---------------------------------------- ---------- ---------- ----------\n" );
	for ( int i : m_Counts.m_treeIPCLogCounts.Slots() )
	{
		const auto &row = m_Counts.m_treeIPCLogCounts[i];
		WriteSummaryLine( CLine( "%-20.20s %-40.40s %-10u %-10u %-10u\n", row.m_strProcess.Get(), row.m_strMethod.Get(),
			row.m_cCalls, row.m_msFirst, row.m_msLast ) );
	}
}

void CIPCLog::WriteSummaryLine( const char *pchLine )
{
	Msg( "%s", pchLine );
	fputs( pchLine, m_pFile );
}

void CIPCLog::Validate( CValidator &validator )
{
	std::lock_guard lock( m_mutex );
	CValidateScope scope( validator, "CIPCLogCounts", this, "IPC log" );
	validator.ClaimMemory( this );
	ValidateOwned( m_Counts.m_treeIPCLogCounts );
}

void AppendArgument( const char *pchText )
{
	IPCSpewAppend( CFormatBuffer< 64 >( "%s, ", pchText ).Get() );
}

}  // namespace

void HandleLogIPCCommand( int argc, const char *const *argv, const char *pchBaseDir )
{
	if ( argc != 2 && argc != 3 )
		return Msg( "%s", k_pchLogIPCHelp );

	bool bEcho = argc == 3 && Q_stricmp( argv[1], "verbose" ) == 0;
	if ( argc == 3 && !bEcho && Q_stricmp( argv[1], "counts" ) != 0 )
		return Msg( "When specifying two parameters to log_ipc, first param must be \"counts\" or \"verbose\"." );

	const char *pchFilter = argv[argc - 1];
	SetIPCLogging( "TavokClient", pchFilter[0] == '0' ? NULL : pchFilter, pchBaseDir, bEcho );
	Msg( "You can stop logging IPC calls using \"log_ipc 0\"\n" );
}

void SetIPCLogging( const char *pchProcessLabel, const char *pchFilter, const char *pchBaseDir, bool bEcho )
{
	if ( !pchFilter || !*pchFilter )
	{
		StopIPCLogging();
		return Msg( "IPC logging has been stopped\n" );
	}

	if ( pchFilter[0] == '1' )
		pchFilter = "*";
	const char *pchBackslash = strchr( pchProcessLabel, '\\' );
	char szPath[4096];
	Q_snprintf( szPath, sizeof( szPath ), "%s/logs/ipc_%s.log", pchBaseDir, pchBackslash ? pchBackslash + 1 : pchProcessLabel );
	Q_FixSlashes( szPath );
	IPCLog().Start( szPath, pchFilter, bEcho );

	Msg( "Started IPC logging for %s.\n", pchFilter );
	Msg( "Each IPC call is being logged to %s.\n", szPath );
	if ( !bEcho )
		Msg( "A summary of all IPC calls will be output once IPC logging has been disabled\n" );
}

void StopIPCLogging()
{
	IPCLog().Stop();
}

void SetIPCSpewCaller( HTavokPipe hPipe, const char *pchProcessName )
{
	t_call.m_hPipe = hPipe;
	t_call.m_pchProcess = pchProcessName ? pchProcessName : "";
}

bool IPCSpewBeginCall( const char *pchInterface, const char *pchMethod )
{
	return IPCLog().BBeginCall( pchInterface, pchMethod );
}

void IPCSpewEndCall()
{
	if ( !std::exchange( t_call.m_bTraced, false ) )
		return;

	t_call.m_rgchLine[t_call.m_cchLine] = '\0';
	IPCLog().WriteLine( t_call.m_rgchLine );
}

void IPCSpewAppend( std::string_view text )
{
	if ( t_call.m_bTraced && text.size() <= k_cchMaxLine - t_call.m_cchLine )
		t_call.m_cchLine += text.copy( t_call.m_rgchLine + t_call.m_cchLine, text.size() );
}

void IPCSpewArg( const char *pchString )
{
	IPCSpewText( pchString, pchString ? Q_strlen( pchString ) : 0 );
}

void IPCSpewArg( const void *pvData )
{
	AppendArgument( pvData ? CFormatBuffer< 32 >( "0x%p", pvData ).Get() : "NULL" );
}

void IPCSpewArg( CTavokID tavokID )
{
	AppendArgument( tavokID.FormatText() );
}

void IPCSpewArg( CGameID gameID )
{
	AppendArgument( gameID.FormatText() );
}

void IPCSpewText( const char *pchBuffer, int32 cchBuffer )
{
	if ( !pchBuffer )
		return AppendArgument( "NULL" );

	IPCSpewAppend( "\"" );
	IPCSpewAppend( { pchBuffer, strnlen( pchBuffer, cchBuffer ) } );
	IPCSpewAppend( "\", " );
}

void IPCSpewBytes( const void *pvValue, uint32 cubValue )
{
	uint32 unValue = 0;
	if ( cubValue > sizeof( unValue ) )
		return AppendArgument( CFormatBuffer< 32 >( "data(%u bytes)", cubValue ) );

	memcpy( &unValue, pvValue, cubValue );
	AppendArgument( CFormatBuffer< 32 >( "%u", unValue ) );
}

void IPCSpewProtobuf( int32 cubMessage )
{
	AppendArgument( CFormatBuffer< 64 >( "Protobuf (%d bytes)", cubMessage ) );
}

void IPCSpewSecret()
{
	IPCSpewArg( "XXXX" );
}

void ValidateIPCSpewStatics( CValidator &validator )
{
	IPCLog().Validate( validator );
}

// Eight threads log and feed one statistic while the main thread changes thresholds, moves the clocks on and
// then ends the process under them. "direct" just returns from main; "shutdown" shuts the logger down first;
// "buffered" does that in buffered mode.

#include "common/log/logger.instance.h"
#include "public/rtime.h"
#include "public/stat.h"

#include <thread>
#include <unistd.h>

namespace
{
constexpr int k_cThreads = 8;
constexpr int k_cMessagesBeforeExit = 400;

std::atomic< int > s_cHeard = 0;

void Hear( int nSpewType, const char *pchText )
{
	// A long queue only says that the machine is busy.
	if ( nSpewType == k_ESpewAssert && !strstr( pchText, "event queue" ) )
	{
		fputs( pchText, stderr );
		_exit( 1 );
	}
	s_cHeard++;
}

void LogForever( CStatT< CThreadMutex > *pStat )
{
	for ( uint32 unRound = 0;; unRound++ )
	{
		pStat->Update( unRound );
		CLogger::Log(
			k_ELogGroupThreads, k_ESpewMessage, 2 + unRound % 2, 5, "round %u, average %llu\n", unRound, pStat->GetAverage() );
		ThreadSleep( unRound % 4 == 0 );
	}
}

// Holds the process in its exit for a moment, so that the threads go on among destroyed statics.
[[gnu::destructor]] void Linger()
{
	ThreadSleep( 20 );
}
}  // namespace

int main( int argc, char **argv )
{
	std::string_view mode = argc > 1 ? argv[1] : "direct";
	SpewOutputFunc( Hear );
	if ( mode == "buffered" )
	{
		CLogInstance::SetOpenFunc( []( const char *pchPath ) { return fopen( pchPath, "we" ); } );
		CLogger::Init( "/dev/null" );
		CLogger::SetConsoleOutputFunc( Hear );
	}

	// What threads use until the end must not be destroyed at exit.
	static auto *s_pStat = new CStatT< CThreadMutex >( 64 );
	s_pStat->SetInterval( 10 );
	for ( int i = 0; i < k_cThreads; i++ )
		std::thread( LogForever, s_pStat ).detach();

	for ( int iFrame = 0; s_cHeard < k_cMessagesBeforeExit; iFrame++ )
	{
		CRTime::RefreshCurrentTime();
		CSTime::UpdateServerTime( 1000 );
		CLogger::ActivateLogGroup( k_ELogGroupThreads, 2 + iFrame % 2, 2 );
		CLogger::FlushLog();
		ThreadSleep( 1 );
	}

	if ( mode != "direct" )
		CLogger::Shutdown();
	return 0;
}

#include "tests/support/mainloop.h"

#include "common/jobs/scheduledfunction.h"
#include "common/jobs/workthreadpool.h"
#include "public/rtime.h"

#include <sys/eventfd.h>
#include <system_error>
#include <thread>
#include <valgrind/valgrind.h>

using namespace std::chrono;

namespace
{
constexpr milliseconds k_raceDetectorTurn = 50ms;

class CEventSignal final : public IWorkThreadPoolSignal
{
public:
	CEventSignal()
	{
		if ( m_fd < 0 )
			throw std::system_error( errno, std::generic_category(), "eventfd" );
		RaceDetector_Ignore( this, sizeof( *this ) );  // workers find it through an atomic pointer
	}

	// One write ends the wait; the items that finish behind it need none.
	void Signal() override
	{
		if ( !m_bSignalled.exchange( true ) )
			eventfd_write( m_fd, 1 );
	}

	int GetDescriptor() const { return m_fd; }

	void Clear()
	{
		eventfd_t cSignals;
		eventfd_read( m_fd, &cSignals );
		m_bSignalled = false;
	}

private:
	const int m_fd = eventfd( 0, EFD_CLOEXEC | EFD_NONBLOCK );
	std::atomic< bool > m_bSignalled = false;
};

// Stays open to the end of the process, so that a pool may outlive the loop.
CEventSignal &WorkSignal()
{
	static CEventSignal s_signal;
	return s_signal;
}
}  // namespace

CMainLoop::CMainLoop()
{
	WorkSignal().Clear();
	WatchDescriptor( WorkSignal().GetDescriptor() );
	g_pWorkThreadPoolSignal = &WorkSignal();
	m_FrameFunctionMgr.Register( GScheduledFunctionMgr().GetFrameFunction() );

	// What is made from here on finds the clocks set.
	RunFrame();
	m_cFrames = 0;
	ResetLongestFrame();
}

CMainLoop::~CMainLoop()
{
	m_FrameFunctionMgr.Deregister( GScheduledFunctionMgr().GetFrameFunction() );
	g_pWorkThreadPoolSignal = NULL;
}

bool CMainLoop::RunFrame()
{
	steady_clock::time_point start = steady_clock::now();
	CRTime::RefreshCurrentTime();
	CSTime::SetServerTimeCur( uint64( Plat_FloatTime() * std::micro::den ) );
	bool bWorkLeft = m_FrameFunctionMgr.BRunFrame();

	m_cFrames++;
	m_longestFrame = std::max( m_longestFrame, ceil< microseconds >( steady_clock::now() - start ) );

	// The race detector runs one thread at a time: a loop that spins for another thread's work would starve it.
	if ( bWorkLeft && RUNNING_ON_VALGRIND )
		std::this_thread::sleep_for( k_raceDetectorTurn );
	return bWorkLeft;
}

void CMainLoop::Step()
{
	if ( !RunFrame() )
		Wait( m_longestWait );
}

bool CMainLoop::BRunUntil( const std::function< bool() > &fnCondition, milliseconds limit )
{
	steady_clock::time_point deadline = steady_clock::now() + limit;
	for ( ;; )
	{
		bool bWorkLeft = RunFrame();
		if ( fnCondition() )
			return true;

		milliseconds left = ceil< milliseconds >( deadline - steady_clock::now() );
		if ( left <= 0ms )
			return false;
		if ( !bWorkLeft )
			Wait( std::min( left, m_longestWait ) );
	}
}

void CMainLoop::RunFor( milliseconds duration )
{
	BRunUntil( [] { return false; }, duration );
}

void CMainLoop::WatchDescriptor( int fd )
{
	m_vecWatched.push_back( { fd, POLLIN, 0 } );
}

void CMainLoop::UnwatchDescriptor( int fd )
{
	std::erase_if( m_vecWatched, [=]( const pollfd &watched ) { return watched.fd == fd; } );
}

void CMainLoop::Wait( milliseconds limit )
{
	if ( poll( m_vecWatched.data(), m_vecWatched.size(), limit.count() ) > 0 && m_vecWatched.front().revents )
		WorkSignal().Clear();
}

#include "common/ipc/workthreadpoolsignal.h"

#include "core0/racedetector.h"

#include <sys/eventfd.h>

CWorkThreadPoolSignal &CWorkThreadPoolSignal::Get()
{
	static CWorkThreadPoolSignal s_signal;
	return s_signal;
}

CWorkThreadPoolSignal::CWorkThreadPoolSignal() : m_fd( eventfd( 0, EFD_CLOEXEC | EFD_NONBLOCK ) )
{
	RaceDetector_Ignore( this, sizeof( *this ) );  // pool threads find it through an atomic pointer
}

// Wakes the main loop. Only the first call after Clear writes to the descriptor, because one write is enough.
void CWorkThreadPoolSignal::Signal()
{
	if ( !m_bSignalled.exchange( true ) )
		eventfd_write( m_fd, 1 );
}

void CWorkThreadPoolSignal::Clear()
{
	eventfd_t cSignals;
	eventfd_read( m_fd, &cSignals );
	m_bSignalled = false;
}

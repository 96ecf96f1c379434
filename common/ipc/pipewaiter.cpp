#include "common/ipc/pipewaiter.h"

#include <algorithm>
#include <errno.h>
#include <limits.h>
#include <string.h>

uint32 CDeadline::GetMillisecondsLeft() const
{
	using namespace std::chrono;
	return std::max< int64 >( ceil< milliseconds >( m_end - steady_clock::now() ).count(), 0 );
}

bool BPollDescriptors( pollfd *pDescriptors, int cDescriptors, uint32 cMilliseconds )
{
	const CDeadline deadline( cMilliseconds );
	for ( ;; cMilliseconds = deadline.GetMillisecondsLeft() )
	{
		const int cReady = poll( pDescriptors, cDescriptors, std::min< uint32 >( cMilliseconds, INT_MAX ) );
		if ( cReady >= 0 )
			return cReady > 0;
		if ( errno != EINTR )
			break;
	}
	AssertMsg( false, "select failed (returned -1): %s\n", strerror( errno ) );
	return false;
}

bool CPipeWaiter::BAdd( int fd, bool bAwaitWritable )
{
	AssertAsOrReturn( fd >= 0, "fd >= 0 && fd < FD_SETSIZE", true );
	while ( m_vecIndexOfDescriptor.Count() <= fd )
		m_vecIndexOfDescriptor.AddToTail( k_iAbsent );

	if ( m_vecIndexOfDescriptor[fd] == k_iAbsent )
		m_vecIndexOfDescriptor[fd] = m_vecDescriptors.AddToTail( { fd, short( bAwaitWritable ? POLLOUT : POLLIN ), 0 } );
	return true;
}

bool CPipeWaiter::BRemove( int fd )
{
	const int iDescriptor = IndexOf( fd );
	if ( iDescriptor == k_iAbsent )
	{
		AssertMsg( false, "CPipeWaiter::BRemove(%d) -- not present", fd );
		return true;
	}

	// FastRemove moves the last element into the gap.
	m_vecIndexOfDescriptor[m_vecDescriptors[Count() - 1].fd] = iDescriptor;
	m_vecIndexOfDescriptor[fd] = k_iAbsent;
	m_vecDescriptors.FastRemove( iDescriptor );
	return true;
}

void CPipeWaiter::Clear()
{
	for ( const pollfd &descriptor : m_vecDescriptors )
		m_vecIndexOfDescriptor[descriptor.fd] = k_iAbsent;
	m_vecDescriptors.RemoveAll();
}

bool CPipeWaiter::BWait( uint32 cMilliseconds )
{
	return BPollDescriptors( m_vecDescriptors.Base(), Count(), cMilliseconds );
}

bool CPipeWaiter::BIsReady( int fd ) const
{
	const int iDescriptor = IndexOf( fd );
	return iDescriptor != k_iAbsent && m_vecDescriptors[iDescriptor].revents != 0;
}

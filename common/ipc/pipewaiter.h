#pragma once

// Waiting for descriptors, in the machine's time: Plat_MoveClocks does not shorten these waits.

#include "public/core1/utlvector.h"

#include <chrono>
#include <poll.h>

class CDeadline
{
public:
	explicit CDeadline( uint32 cMilliseconds ) : m_duration( cMilliseconds ) { Restart(); }

	void Restart() { m_end = std::chrono::steady_clock::now() + m_duration; }
	bool BHasPassed() const { return std::chrono::steady_clock::now() >= m_end; }
	uint32 GetMillisecondsLeft() const;  // rounded up

private:
	std::chrono::milliseconds m_duration;
	std::chrono::steady_clock::time_point m_end;
};

// poll() that goes on after a signal. Returns true if a descriptor is ready; a failure is reported and returns false.
[[nodiscard]] bool BPollDescriptors( pollfd *pDescriptors, int cDescriptors, uint32 cMilliseconds );

// A set of descriptors to wait for, of any number and value.
class CPipeWaiter
{
public:
	// The wait ends when the descriptor is readable or, with bAwaitWritable, writable; and always when it is closed by
	// the peer or has an error. Adding a descriptor twice changes nothing. Both return true.
	bool BAdd( int fd, bool bAwaitWritable = false );
	bool BRemove( int fd );

	void Clear();
	int Count() const { return m_vecDescriptors.Count(); }

	// Returns false if the time ran out. BIsReady tells which descriptors ended the last wait.
	bool BWait( uint32 cMilliseconds );
	bool BIsReady( int fd ) const;

private:
	static constexpr int k_iAbsent = -1;

	int IndexOf( int fd ) const { return m_vecIndexOfDescriptor.IsValidIndex( fd ) ? m_vecIndexOfDescriptor[fd] : k_iAbsent; }

	CUtlVector< pollfd > m_vecDescriptors;
	CUtlVector< int > m_vecIndexOfDescriptor;
};

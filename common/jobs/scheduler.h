#pragma once

#include "public/core1/utllinkedlist.h"
#include "public/servertime.h"

// A queue of number pairs, each of which becomes due a fixed delay after it was added. Because the delay is the same for all,
// they become due in the order in which they were added. Only the main loop may use it.
class CScheduler
{
public:
	// PopNextDueItem returns this if nothing is due, so it cannot be the first number of a pair.
	static constexpr uint32 k_unNothingDue = 0xFFFFFFFF;

	explicit CScheduler( uint64 ulDelayMicroSeconds ) : m_ulDelay( ulDelayMicroSeconds ) {}

	void Schedule( uint32 unFirst, uint32 unSecond );

	// If the oldest pair is due, removes it, returns its first number, and sets *punSecond to the second. Else returns
	// k_unNothingDue and sets *punSecond to 0.
	uint32 PopNextDueItem( uint32 *punSecond );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct CScheduledItem
	{
		uint32 m_unFirst;
		uint32 m_unSecond;
		CSTime m_STimeDue;
	};

	const uint64 m_ulDelay;
	CUtlLinkedList< CScheduledItem > m_ListScheduledItem;  // oldest first
};

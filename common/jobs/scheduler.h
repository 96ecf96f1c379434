#pragma once

#include "core1/utllinkedlist.h"
#include "public/servertime.h"

// Pairs of words that each become due a fixed delay after they were queued. As the delay is the same for all
// and server time never goes back, the order of queuing is the order of falling due. For the main loop only.
class CScheduler
{
public:
	// Never a first word.
	static constexpr uint32 k_unNothingDue = 0xFFFFFFFF;

	explicit CScheduler( uint64 ulDelayMicroSeconds ) : m_ulDelay( ulDelayMicroSeconds ) {}

	void Schedule( uint32 unFirst, uint32 unSecond );

	// Takes out the oldest item if it is due, and answers its first word. Else k_unNothingDue, with 0 as the second.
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

/*
 * Stamps number pairs with a due time and gives them back one per call, oldest first.
 */
#include "common/jobs/scheduler.h"

#include "core1/validate.h"

void CScheduler::Schedule( uint32 unFirst, uint32 unSecond )
{
	m_ListScheduledItem.AddToTail( { unFirst, unSecond, CSTime( CSTime::LServerTimeCur() + m_ulDelay ) } );
}

uint32 CScheduler::PopNextDueItem( uint32 *punSecond )
{
	*punSecond = 0;
	// No later pair is due before the head. One due exactly now counts.
	if ( m_ListScheduledItem.IsEmpty() || m_ListScheduledItem[m_ListScheduledItem.Head()].m_STimeDue.GetMicroSecsPassed() < 0 )
		return k_unNothingDue;

	CScheduledItem item = m_ListScheduledItem.PopHead();
	*punSecond = item.m_unSecond;
	return item.m_unFirst;
}

DEFINE_VALIDATE( CScheduler, m_ListScheduledItem )

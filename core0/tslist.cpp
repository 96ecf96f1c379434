#include "core0/tslist.h"

CTSListBase::CTSListBase()
{
	RaceDetector_Ignore( this, sizeof( *this ) );
}

void CTSListBase::Push( TSLNodeBase_t *pNode )
{
	m_cNodes++;
	RaceDetector_Ignore( pNode, sizeof( *pNode ) );
	RaceDetector_HappensBefore( this );

	Head_t head = m_head;
	do
		std::atomic_ref( pNode->m_pNext ).store( head.m_pFirst, std::memory_order_relaxed );
	while ( !m_head.compare_exchange_weak( head, { pNode, head.m_cChanges + 1 } ) );
}

TSLNodeBase_t *CTSListBase::Pop()
{
	Head_t head = m_head;
	while ( head.m_pFirst )
	{
		TSLNodeBase_t *pNext = std::atomic_ref( head.m_pFirst->m_pNext ).load( std::memory_order_relaxed );
		if ( m_head.compare_exchange_weak( head, { pNext, head.m_cChanges + 1 } ) )
		{
			RaceDetector_HappensAfter( this );
			m_cNodes--;
			break;
		}
	}
	return head.m_pFirst;
}

TSLNodeBase_t *CTSListBase::Detach()
{
	Head_t head = m_head;
	while ( !m_head.compare_exchange_weak( head, { NULL, head.m_cChanges + 1 } ) )
		continue;
	RaceDetector_HappensAfter( this );

	for ( TSLNodeBase_t *pNode = head.m_pFirst; pNode; pNode = pNode->m_pNext )
		m_cNodes--;
	return head.m_pFirst;
}

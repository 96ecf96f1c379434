#pragma once

#include "common/jobs/workitem.h"
#include "common/net/net.h"
#include "common/net/netconnection.h"
#include "common/net/netfilter.h"

// A work item of a filter, for the "CNet Encrypt" pool. The connection and the filter may be destroyed before the item
// completes. So ThreadProcess must use only the item's own copies, and OnCompleted is called only if the filter still
// exists.
template < class TFilter >
class CNetFilterWorkItem : public CWorkItem
{
public:
	CNetFilterWorkItem( const CNetConnection *pConnection, TFilter *pFilter )
		: m_hConnection( pConnection->GetHConnection() ), m_pFilter( pFilter )
	{}

	const char *GetDispatchCompletedName() const override { return "CNetFilterWorkItem::DispatchCompleted"; }
	const char *GetThreadProcessName() const override { return "CNetFilterWorkItem::ThreadProcess"; }

	bool DispatchCompletedWorkItem( CJobMgr * ) final
	{
		CNetConnection *pConnection = CNet::GetNetConnection( m_hConnection );
		if ( pConnection && pConnection->BHasNetFilter( m_pFilter ) )
			OnCompleted( *m_pFilter );
		return true;
	}

protected:
	// Called on the main loop, even if the item timed out before a thread ran it.
	virtual void OnCompleted( TFilter &filter ) = 0;

	const HConnection m_hConnection;

private:
	TFilter *const m_pFilter;
};

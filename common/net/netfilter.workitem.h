#pragma once

#include "common/jobs/workitem.h"
#include "common/net/net.h"
#include "common/net/netconnection.h"
#include "common/net/netfilter.h"

// A filter's work on the "CNet Encrypt" pool. The connection may be destroyed meanwhile, so ThreadProcess works on
// the item's own copies, and the filter is called only once it has been found again.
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
	// On the main loop, also for an item that timed out.
	virtual void OnCompleted( TFilter &filter ) = 0;

	const HConnection m_hConnection;

private:
	TFilter *const m_pFilter;
};

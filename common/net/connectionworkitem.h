#pragma once

#include "common/jobs/workitem.h"
#include "common/net/net.h"

// Calls an action for a connection after all encryption that is queued now has been dispatched. The pool has no other
// work with the item: it only keeps the order. With cPasses 2, the item goes through the pool twice, so that it also
// follows the items that those dispatches have queued.
template < WorkItemNames_t names, class TAction >
class CConnectionWorkItem final : public CNamedWorkItem< names >
{
public:
	CConnectionWorkItem( HConnection hConnection, int cPasses, TAction action )
		: m_hConnection( hConnection ), m_cPassesLeft( cPasses ), m_action( action )
	{}

	bool ThreadProcess( CWorkThread * ) override { return true; }

	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		if ( m_cPassesLeft > 1 )
			CNet::BQueueWorkItem( new CConnectionWorkItem( m_hConnection, m_cPassesLeft - 1, m_action ) );
		else if ( CNetConnection *pConnection = CNet::GetNetConnection( m_hConnection ) )
			m_action( pConnection );
		return true;
	}

private:
	const HConnection m_hConnection;
	const int m_cPassesLeft;
	const TAction m_action;
};

constexpr int k_cOnePass = 1;
constexpr int k_cTwoPasses = 2;

// Queues the action. It gets a CNetConnection *, and is not called if the connection no longer exists by then. Returns
// false if the connection does not exist now.
template < WorkItemNames_t names, class TAction >
bool BQueueForConnection( HConnection hConnection, int cPasses, TAction action )
{
	return CNet::BIsValidConnection( hConnection ) &&
		CNet::BQueueWorkItem( new CConnectionWorkItem< names, TAction >( hConnection, cPasses, action ) );
}

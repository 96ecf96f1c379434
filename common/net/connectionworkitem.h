#pragma once

#include "common/jobs/workitem.h"
#include "common/net/net.h"

// Does something to a connection once the encryption that is queued now has been dispatched: the pool serves only
// to keep that order. An item that goes round twice also lets through what those dispatches queue in their turn.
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

// The action is called with the connection, if that still exists. False when it does not even now.
template < WorkItemNames_t names, class TAction >
bool BQueueForConnection( HConnection hConnection, int cPasses, TAction action )
{
	return CNet::BIsValidConnection( hConnection ) &&
		CNet::BQueueWorkItem( new CConnectionWorkItem< names, TAction >( hConnection, cPasses, action ) );
}

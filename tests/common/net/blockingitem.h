#pragma once

#include "common/jobs/workitem.h"

#include <semaphore>

// Keeps a pool thread busy until Unblock is called, or for a minute.
class CWorkItemBlock final : public CNamedWorkItem< "CWorkItemBlock" >
{
public:
	void Unblock() { m_unblocked.release(); }

	bool ThreadProcess( CWorkThread * ) override { return m_unblocked.try_acquire_for( std::chrono::minutes( 1 ) ); }
	bool DispatchCompletedWorkItem( CJobMgr * ) override { return true; }

private:
	std::binary_semaphore m_unblocked{ 0 };
};

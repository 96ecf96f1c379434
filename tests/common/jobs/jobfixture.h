#pragma once

#include "common/jobs/jobmgr.h"
#include "tests/support/jobloop.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

#include <optional>

// The header of a plain struct message, which is a whole message too.
inline std::string PlainMsg( uint32 eMsg, JobID_t jobIDTarget, JobID_t jobIDSource = k_GIDNil )
{
	return BytesOf( &eMsg, 4 ) + BytesOf( &jobIDTarget, 8 ) + BytesOf( &jobIDSource, 8 );
}

struct MsgByte_t
{
	uint8 m_ubValue;
};

// As a session offers what it has received.
inline bool BRoutePacket( CJobMgr &jobMgr, IMsgNetPacket *pPacket, void *pvContext, EServerType eServerType = k_EServerTypeClient,
	int nSender = k_nJobSenderAny )
{
	JobMsgInfo_t info = { pPacket->GetSourceJobID(), pPacket->GetTargetJobID(), pPacket->GetEMsg(), eServerType };
	return jobMgr.BRouteMsgToJob( pvContext, pPacket, info, nSender );
}

// Jobs under clocks that stand still until the test moves them.
class CJobFixture : public testing::Test
{
protected:
	using Result_t = std::optional< bool >;  // empty while the job waits

	CJobFixture()
	{
		Plat_MoveClocks( 0, 0 );
		CSTime::SetServerTimeCur( 1000000 );
	}
	~CJobFixture() override
	{
		EXPECT_EQ( m_jobMgr.CountJobs(), 0 );
		FreeReleasedPackets();
		Plat_MoveClocks( 1, 0 );
	}

	JobID_t Start( CLambdaJob::Run_t fnRun, const char *pchName = "CLambdaJob" ) { return m_loop.StartJob( fnRun, pchName ); }

	// A job that does one wait and leaves its answer.
	JobID_t StartWait( Result_t *pResult, std::function< bool( CJob & ) > fnWait )
	{
		pResult->reset();
		return Start( [=]( CJob &job ) { *pResult = fnWait( job ); } );
	}

	static bool BWaitForAnyMsg( CJob &job )
	{
		IMsgNetPacket *pPacket = NULL;
		return job.BYieldingWaitForMsg( &pPacket );
	}

	CJob &Job( JobID_t jobID ) { return *m_jobMgr.FindJob( jobID ); }
	void Delete( JobID_t jobID ) { CJob::DeleteJob( &Job( jobID ) ); }

	// One frame, so much server time after the last.
	void Frame( int64 cMicroSecLater = 0 )
	{
		CSTime::SetServerTimeCur( CSTime::LServerTimeCur() + cMicroSecLater );
		m_loop.GetFrameFunctionMgr()->BRunFrame();
	}

	// As if the running job had computed for so long.
	static void Compute( int cMicroSeconds ) { Plat_MoveClocks( 0, ( cMicroSeconds + 0.5 ) / 1e6 ); }

	bool BRoute( const std::string &strPacket, HConnection hConnection = k_hConnectionOfTests, bool bClientPacket = false )
	{
		return BRoutePacket( m_jobMgr, ReceivePacket( strPacket, bClientPacket, hConnection ).get(), this );
	}

	static CCycleTimer Budget( uint64 cMicroSeconds = 5000 )
	{
		CCycleTimer budget;
		budget.MarkStart();
		budget.SetBudgetMicroSeconds( cMicroSeconds );
		return budget;
	}

	CRecordingSender m_sender;
	CJobLoop m_loop;
	CJobMgr &m_jobMgr = m_loop.GetJobMgr();
	std::string m_strLog;  // for the order in which things happen
};

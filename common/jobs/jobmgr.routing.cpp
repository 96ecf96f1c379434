// How messages and completions find the job that waits for them.

#include "common/jobs/jobmgr.h"

#include "common/jobs/job.switch.h"
#include "common/jobs/jobtype.h"
#include "common/messages/netpacket.h"
#include "core1/zprofscope.h"

// A target that is missing or fails the sender filter does not end the routing: the message may
// still start a new job. Only if that fails as well is it counted as an orphan.
bool CJobMgr::BRouteMsgToJob( void *pvContext, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo, int nSenderFilter )
{
	bool bHasTarget = jobMsgInfo.m_JobIDTarget != k_GIDNil;
	if ( bHasTarget && BPassMsgToTarget( pNetPacket, jobMsgInfo, nSenderFilter ) )
		return true;

	ZPROF_SCOPE( "CJobMgr::BRouteMsgToJob() - job", Jobs );
	if ( BLaunchJobFromNetworkMsg( pvContext, jobMsgInfo, pNetPacket ) )
		return true;

	if ( bHasTarget )
		m_mapOrphanMessages.FindOrInsert( pNetPacket->GetEMsg() )++;
	// A message with a target counts as handled even if nobody took it. For example, a reply to an
	// ended job with no type registered for it raises the orphan count and returns true, while the
	// same message without a target returns false.
	return bHasTarget;
}

// False means that BRouteMsgToJob should try to launch a job. True means only that the target was
// found: PassMsgToJob may still have dropped the message because the job was in another wait.
bool CJobMgr::BPassMsgToTarget( IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo, int nSenderFilter )
{
	ZPROF_SCOPE( "CJobMgr::BRouteMsgToJob() - continue job", Jobs );
	CJob *pJob = FindJob( jobMsgInfo.m_JobIDTarget );
	if ( !pJob )
		return false;

	if ( nSenderFilter != k_nJobSenderAny && nSenderFilter != pJob->m_nSenderFilter )
	{
		AssertMsg( false, "failed to correctly set CJob::SetWaitingOnMessageFrom() when waiting for client message %s\n",
			PchMsgNameFromEMsg( jobMsgInfo.m_EMsg ) );
		return false;
	}
	// The job runs inside this call and may be deleted there, so pJob must not be used afterwards.
	PassMsgToJob( *pJob, pNetPacket, jobMsgInfo );
	return true;
}

void CJobMgr::PassMsgToJob( CJob &job, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo )
{
	if ( job.GetPauseReason() != k_EJobPauseReasonNetworkMsg )
	{
		AssertMsg( false, "CJobMgr::PassMsgToJob() job %s received unexpected message %s when paused for %s", job.GetName(),
			PchMsgNameFromEMsg( jobMsgInfo.m_EMsg ), job.GetPauseReasonDescription() );
		return;
	}
	// The packet pointer is stored without adding a reference, whereas the message info is copied.
	// Nothing that could route another message may come between these lines and ResumeJob, or the
	// job would read the wrong result.
	m_pNetPacket = pNetPacket;
	m_JobMsgInfo = jobMsgInfo;
	job.ResumeJob();
}

bool CJobMgr::BLaunchJobFromNetworkMsg( void *pvContext, const JobMsgInfo_t &jobMsgInfo, IMsgNetPacket *pNetPacket )
{
	Assert( jobMsgInfo.m_EMsg != 0 );

	const JobType_t *pTypeByName = NULL;
	// Routing by name needs both a name in the packet and a message with the routing flag. If
	// either is missing, or no type has that name, the message number decides.
	if ( pNetPacket->BHasTargetJobName() && GMessageList()->BGetMessage( jobMsgInfo.m_EMsg, NULL, k_EMsgFlagJobNameRouting ) )
		pTypeByName = FindJobType( pNetPacket->GetTargetJobName(), jobMsgInfo.m_eServerType );
	const JobType_t *pType = pTypeByName ? pTypeByName : FindJobType( jobMsgInfo.m_EMsg, jobMsgInfo.m_eServerType );
	if ( !pType )
		return false;

	CJob *pJob = pType->m_pJobFactory( pvContext, NULL );
	if ( !pJob )
	{
		if ( pTypeByName )
			AssertMsg( false, "Job factory did not create CJob for message %s", pType->m_pchName );
		else
			AssertMsg( false, "Job factory did not create CJob for message %d", jobMsgInfo.m_EMsg );
		return false;
	}

	// The type and name are filled in before the start, so that the job has them from its first
	// step. pJob is not touched after it, since the job may already have ended.
	pJob->m_pJobType = pType;
	pJob->m_pchJobName = pType->m_pchName;
	pJob->StartJobFromMsg( pNetPacket, jobMsgInfo );
	return true;
}

CJob *CJobMgr::GetJobPausedFor( JobID_t jobID, EJobPauseReason ePauseReason, bool bShouldExist ) const
{
	// A nil id returns NULL without an assert, even with bShouldExist. So does a job that exists
	// but is paused for another reason: the assert below covers only a missing job.
	if ( jobID == k_GIDNil )
		return NULL;

	int iJob = m_MapJob.Find( jobID );
	Assert( m_MapJob.InvalidIndex() != iJob || !bShouldExist );
	if ( iJob == m_MapJob.InvalidIndex() || m_MapJob.Element( iJob )->GetPauseReason() != ePauseReason )
		return NULL;
	return m_MapJob.Element( iJob );
}

[[gnu::flatten]] bool CJobMgr::BRouteWorkItemCompleted( JobID_t jobID, bool bFailed, bool bShouldExist, bool bResumeNow )
{
	CJob *pJob = GetJobPausedFor( jobID, k_EJobPauseReasonWorkItem, bShouldExist );

	// Completions find a job by its id, so a late one from an earlier wait can come before the job's own item.
	if ( !pJob || ( pJob->m_pWaitingOnWorkItem && !pJob->m_pWaitingOnWorkItem->BDispatched() ) )
	{
		AssertMsg( !bShouldExist, "BRouteWorkItemCompleted called for a job that could not be found!\n" );
		return false;
	}

	// The flag is written both ways, because a failure left from an earlier wait would otherwise
	// be taken for this one. It must be set before the resume, during which the job may read it or
	// be deleted.
	if ( bFailed )
		pJob->m_unFlags |= CJob::k_EOptionWorkItemFailed;
	else
		pJob->m_unFlags &= ~CJob::k_EOptionWorkItemFailed;

	if ( bResumeNow )
		pJob->ResumeJob();
	else
		AddDelayedJobToYieldList( *pJob );
	return true;
}

bool CJobMgr::BResumeJobPausedFor( JobID_t jobID, EJobPauseReason ePauseReason )
{
	CJob *pJob = GetJobPausedFor( jobID, ePauseReason, true );
	if ( !pJob )
		return false;
	pJob->ResumeJob();
	return true;
}

bool CJobMgr::BRouteAsyncFileReadCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus )
{
	// Both values are stored even if no job turns out to be waiting. Each completion writes them
	// again before it resumes a job, so leftovers are not read as a later result.
	m_unAsyncFileResult = unResult;
	m_unAsyncFileStatus = unStatus;
	return BResumeJobPausedFor( jobID, k_EJobPauseReasonAsyncFileRead );
}

bool CJobMgr::BRouteAsyncFileWriteCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus )
{
	m_unAsyncFileResult = unResult;
	m_unAsyncFileStatus = unStatus;
	return BResumeJobPausedFor( jobID, k_EJobPauseReasonAsyncFileWrite );
}

bool CJobMgr::BRouteAsyncOpsCompleted( JobID_t jobID )
{
	return BResumeJobPausedFor( jobID, k_EJobPauseReasonAsyncOps );
}

bool CJobMgr::BRouteIOCPCompleted( JobID_t jobID )
{
	return BResumeJobPausedFor( jobID, k_EJobPauseReasonIOCPCompletion );
}

void *CJobMgr::GetGenericContextForJob( JobID_t jobID, CJob **ppJob ) const
{
	// A job may wait with a NULL context. A caller that must tell this from a job that is not
	// waiting has to pass ppJob, which is NULL only in the second case.
	CJob *pJob = GetJobPausedFor( jobID, k_EJobPauseReasonGenericContext, false );
	if ( ppJob )
		*ppJob = pJob;
	return pJob ? pJob->m_pvGenericContext : NULL;
}

void *CJobMgr::GetGenericContextForJob( const CJob &job ) const
{
	return job.GetPauseReason() == k_EJobPauseReasonGenericContext ? job.m_pvGenericContext : NULL;
}

bool CJobMgr::BRouteGenericDataToJob( JobID_t jobID, bool bQueue )
{
	CJob *pJob = FindJob( jobID );
	// A missing job returns false quietly, whereas a job in another kind of wait asserts in the
	// overload.
	return pJob && BRouteGenericDataToJob( *pJob, bQueue );
}

bool CJobMgr::BRouteGenericDataToJob( CJob &job, bool bQueue )
{
	if ( job.GetPauseReason() != k_EJobPauseReasonGenericContext )
	{
		AssertMsg( false, "CJobMgr::BRouteGenericToJob() job %s received unexpected generic event", job.GetName() );
		return false;
	}

	if ( bQueue )
		AddDelayedJobToYieldList( job );
	else
		job.ResumeJob();
	return true;
}

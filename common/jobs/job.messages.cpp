// The messages that a job waits for and holds, and the jobs elsewhere that wait for it.

#include "common/jobs/job.h"

#include "common/jobs/jobmgr.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/messages/packetsender.h"

#include <algorithm>

namespace
{
constexpr char k_rgchWrongMsg[] = "CJob::BYieldingWaitForMsg expected msg %u but received %u";
constexpr char k_rgchWrongClientMsg[] = "CJob::BYieldingWaitForMsg expected client msg %u but received %u";

struct MsgGenericReply_t
{};
}  // namespace

bool CJob::BYieldingWaitForMsg( IMsgNetPacket **ppNetPacket )
{
	const JobMsgInfo_t *pJobMsgInfo = NULL;
	do
	{
		if ( !m_pJobMgr->BYieldingPauseJobForMsg( *this, ppNetPacket, &pJobMsgInfo ) )
			return false;
	} while ( pJobMsgInfo->m_EMsg == k_EMsgJobKeepAlive );

	AddPacketToJob( *ppNetPacket, pJobMsgInfo->m_JobIDSource );
	return pJobMsgInfo->m_EMsg != k_EMsgDestJobFailed;
}

bool CJob::BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg )
{
	IMsgNetPacket *pNetPacket = NULL;
	if ( !BYieldingWaitForMsg( &pNetPacket ) )
		return false;

	pMsg->InitFromPacket( pNetPacket );
	EMsg eMsgReceived = pNetPacket->GetEMsg();
	AssertMsg( eMsgReceived == eMsg, k_rgchWrongMsg, eMsg, eMsgReceived );
	return eMsgReceived == eMsg && pMsg->BIsValid();
}

bool CJob::BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg, const char *pchServiceMethod )
{
	if ( !BYieldingWaitForMsg( pMsg, eMsg ) )
		return false;

	const char *pchReceived = pMsg->GetTargetJobName();
	if ( !*pchReceived )
	{
		AssertMsg( false, "CJob::BYieldingWaitForMsg expected service method %s but received an empty service method", pchServiceMethod );
		return false;
	}
	bool bExpected = strcmp( pchReceived, pchServiceMethod ) == 0;
	AssertMsg( bExpected, "CJob::BYieldingWaitForMsg expected service method %s but received service method %s", pchServiceMethod,
		pchReceived );
	return bExpected;
}

template < class THeader >
bool CJob::BYieldingWaitForStructMsg( CMsgBase_t< THeader > *pMsg, EMsg eMsg, const char *pchMismatchFormat )
{
	IMsgNetPacket *pNetPacket = NULL;
	if ( !BYieldingWaitForMsg( &pNetPacket ) )
		return false;

	pMsg->SetFromPacket( pNetPacket );
	EMsg eMsgReceived = pMsg->GetEMsg();
	AssertMsg( eMsgReceived == eMsg, pchMismatchFormat, eMsg, eMsgReceived );
	return eMsgReceived == eMsg;
}

bool CJob::BYieldingWaitForMsg( CMsgBase_t< ExtendedClientMsgHdr_t > *pMsg, EMsg eMsg )
{
	return BYieldingWaitForStructMsg( pMsg, eMsg, k_rgchWrongClientMsg );
}

bool CJob::BYieldingWaitForMsg( CMsgBase_t< MsgHdr_t > *pMsg, EMsg eMsg )
{
	return BYieldingWaitForStructMsg( pMsg, eMsg, k_rgchWrongMsg );
}

bool CJob::BYieldingWaitForMsgs( uint32 *pcReceived, int cPackets, IMsgNetPacket **rgpNetPackets )
{
	std::fill_n( rgpNetPackets, cPackets, nullptr );
	for ( *pcReceived = 0; int( *pcReceived ) < cPackets; ++*pcReceived )
	{
		if ( !BYieldingWaitForMsg( &rgpNetPackets[*pcReceived] ) )
			return false;
	}
	return true;
}

bool CJob::BYieldingForwardMsgAndReply( CMsgBase_t< MsgHdr_t > *pMsg, HConnection hConnection )
{
	JobID_t jobIDAsking = pMsg->Hdr().m_jobIdSource;
	pMsg->Hdr().m_jobIdSource = GetJobID();

	IMsgNetPacket *pReply = NULL;
	if ( !BJobAsyncSend( &pMsg->Hdr(), pMsg->CubPkt(), hConnection ) || !BYieldingWaitForMsg( &pReply ) )
		return false;

	pReply->SetTargetJobID( jobIDAsking );
	RemoveJobDependentOnUs( jobIDAsking );
	return PacketSender().BAsyncSend( pReply->GetEMsg(), pMsg->GetHConnection(), pReply->PubData(), pReply->CubData() );
}

bool CJob::BJobAsyncSend( const MsgHdr_t *pubMsg, uint32 cubMsg, HConnection hConnection )
{
	if ( g_pJobCur )
		g_pJobCur->RemoveJobDependentOnUs( pubMsg->m_jobIdTarget );
	return PacketSender().BAsyncSend( pubMsg->m_EMsg, hConnection, pubMsg, cubMsg );
}

void CJob::AddPacketToJob( IMsgNetPacket *pNetPacket, JobID_t idSource )
{
	Assert( pNetPacket );
	if ( !pNetPacket )
		return;

	pNetPacket->AddRef();
	m_ListNetPackets.AddToTail( pNetPacket );
	if ( idSource != k_GIDNil )
		AddJobDependentOnUs( idSource, pNetPacket->GetHConnection() );
}

void CJob::ReleaseNetPacket( IMsgNetPacket *pNetPacket )
{
	bool bHeld = m_ListNetPackets.FindAndRemove( pNetPacket );
	AssertMsg( bHeld, "Job failed trying to release a CNetPacket it doesn't own" );
	if ( bHeld )
		pNetPacket->Release();
}

void CJob::AddJobDependentOnUs( JobID_t jobID, HConnection hConnection )
{
	m_mapJobsDependentOnUs.InsertOrOverwrite( jobID, hConnection );
}

void CJob::RemoveJobDependentOnUs( JobID_t jobID )
{
	m_mapJobsDependentOnUs.Remove( jobID );
}

// Tells the dependent jobs at once that they get no answer. Otherwise they would wait until their time limit.
void CJob::FailDependentJobs()
{
	for ( auto &[jobID, hConnection] : m_mapJobsDependentOnUs )
	{
		CMsg< MsgGenericReply_t > msg( k_EMsgDestJobFailed );
		msg.Hdr().m_jobIdTarget = jobID;
		PacketSender().BAsyncSend( k_EMsgDestJobFailed, hConnection, msg.PubPkt(), msg.CubPkt() );
	}
}

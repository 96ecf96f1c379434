#include "clientdll/user/base/clientjob.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/clientmsg.h"
#include "common/jobs/jobevent.h"
#include "common/jobs/joblocal.h"
#include "common/log/enum_names.h"

#include <algorithm>
#include <memory>

namespace
{
constexpr uint32 k_cMicroSecLogonPoll = 100'000;
constexpr int k_cFramesToWaitForUI = 300;

CUser *AsClientUser( CBaseUser *pOwner )
{
	return pOwner ? pOwner->GetCUser() : NULL;
}

// An account whose id was not known may have become any, and an anonymous account gets another id at each logon.
bool BIsAnotherPerson( CTavokID tavokIDBefore, CTavokID tavokIDNow )
{
	return tavokIDBefore.BIndividualAccount() && tavokIDBefore.GetAccountID() != 0 &&
		tavokIDNow.GetAccountID() != tavokIDBefore.GetAccountID();
}

// The job behind one request of another job, which may be deleted before the reply comes. So the two share only the outcome.
class CRequestUnderOwnID final : public CBaseClientJob
{
public:
	struct Outcome_t
	{
		CRefPtr< IMsgNetPacket > m_pReply;
		CJobEvent m_eventEnded;
	};

	CRequestUnderOwnID( CBaseUser *pOwner, IProtoBufMsg &msgRequest, std::shared_ptr< Outcome_t > pOutcome )
		: CBaseClientJob( pOwner, "CRequestUnderOwnID" ), m_msgRequest( msgRequest ), m_pOutcome( std::move( pOutcome ) )
	{}

private:
	~CRequestUnderOwnID() override { m_pOutcome->m_eventEnded.Signal(); }

	// The request is sent inside StartJob, while the other job and its message still exist.
	bool BYieldingRunClientJob() override
	{
		m_msgRequest.SetSourceJobID( GetJobID() );
		IMsgNetPacket *pPacket = NULL;
		if ( !m_pBaseUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( m_msgRequest ) || !BYieldingWaitForMsg( &pPacket ) )
			return false;
		m_pOutcome->m_pReply = pPacket;
		return true;
	}

	IProtoBufMsg &m_msgRequest;
	const std::shared_ptr< Outcome_t > m_pOutcome;
};
}  // namespace

bool BYieldingAskUnderOwnID( CBaseUser *pUser, IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply )
{
	using Outcome_t = CRequestUnderOwnID::Outcome_t;
	CJobLocal< std::shared_ptr< Outcome_t > > pOutcome( std::make_shared< Outcome_t >() );
	CJob *pRequest = new CRequestUnderOwnID( pUser, msgRequest, *pOutcome );
	const JobID_t jobID = pRequest->GetJobID();
	pRequest->StartJob();
	while ( GTavokEngine().GetJobMgr().BHasJob( jobID ) )
		( *pOutcome )->m_eventEnded.YieldingWait( k_cMicroSecJobPausedTimeout );

	IMsgNetPacket *pReply = ( *pOutcome )->m_pReply;
	return pReply && pReply->GetEMsg() == eReply && BReadMsg( msgReply, pReply );
}

bool BYieldingWaitForUserLoggedOn( CBaseUser *pUser, EConnectionPriority ePriority, uint32 cSecTimeout )
{
	CCMInterface &session = pUser->GetCMInterface();
	const CTavokID tavokIDAsking = session.GetTavokID();
	CSTime stStart;
	auto YieldingWaitUntil = [&]( auto BDone ) {
		while ( !BDone() && GJobCur().BYieldingSleepUnlessExpired( k_cMicroSecLogonPoll, stStart, cSecTimeout * 1'000'000ll ) )
			;
	};

	if ( !session.BLoggedOn() )
	{
		CJobLocal< CScopedConnectionPriority > priority( session, ePriority );
		session.ScheduleImmediateReconnect();
		YieldingWaitUntil( [&] { return session.BLoggedOn(); } );
	}
	YieldingWaitUntil( [&] { return !session.GetTavokID().BIndividualAccount() || session.BHasAvailableServices(); } );
	return session.BLoggedOn() && !BIsAnotherPerson( tavokIDAsking, session.GetTavokID() );
}

EResult YieldingWaitForUIResult( CBaseUser *pUser )
{
	JobID_t jobID = GJobCur().GetJobID();
	for ( int iFrame = 0; iFrame < k_cFramesToWaitForUI && !pUser->BHasJobResult( jobID ); iFrame++ )
	{
		if ( !GJobCur().BYieldingSleepOneFrame() )
			break;
	}
	return pUser->TakeJobResult( jobID );
}

static int CountAccountChanges( CBaseUser *pOwner )
{
	return pOwner ? pOwner->GetParts().GetAccountChangeCount() : 0;
}

CUserOwnedJob::CUserOwnedJob( CBaseUser *pOwner, const char *pchName )
	: CJob( GTavokEngine().GetJobMgr(), pchName ), m_pBaseUser( pOwner ), m_cAccountChangesBefore( CountAccountChanges( pOwner ) )
{
	if ( m_pBaseUser )
		m_pBaseUser->AddDependentJob( GetJobID() );
}

CUserOwnedJob::~CUserOwnedJob()
{
	if ( m_pBaseUser )
		m_pBaseUser->RemoveDependentJob( GetJobID() );
}

bool CUserOwnedJob::BSameAccount() const
{
	return CountAccountChanges( m_pBaseUser ) == m_cAccountChangesBefore;
}

CClientJob::CClientJob( CBaseUser *pOwner, const char *pchName )
	: CBaseClientJob( pOwner, pchName ), m_pUser( AsClientUser( pOwner ) )
{}

bool CClientJob::BYieldingRunJob( void * )
{
	AssertAsOrReturn( m_pBaseUser, "NULL inPtr provided", false );
	AssertAsOrReturn( m_pUser, "Narrowing inPtr to toClass returned NULL.", false );
	return BYieldingRunClientJob();
}

bool CClientJob::BYieldingRunJobFromMsg( IMsgNetPacket *pPacket )
{
	AssertAsOrReturn( m_pBaseUser, "NULL inPtr provided", false );
	AssertMsg( m_pUser, "CClientJob started for msg of type %s, got account type %s", PchMsgNameFromEMsg( pPacket->GetEMsg() ),
		PchNameFromEAccountType( m_pBaseUser->GetTavokID().GetEAccountType() ) );
	return m_pUser && BYieldingRunClientJobFromMsg( pPacket );
}

CBaseAPIJob::~CBaseAPIJob()
{
	if ( !m_bHasRun && m_hPipe != k_hTavokPipeInvalid && !m_bAPIResultPosted )
		PostAPIResult( CTavokCallback( 0, "", 0 ) );
}

uint64 CBaseAPIJob::GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason )
{
	const uint64 cMicroSecLimit = m_cSecWaitLimit * 1'000'000ull;
	if ( ePauseReason != k_EJobPauseReasonWorkItem )
		return cMicroSecLimit;
	return std::max( cMicroSecLimit, CUserOwnedJob::GetPauseTimeoutMicroSec( ePauseReason ) );
}

EServerType CBaseAPIJob::GetJobType() const
{
	Assert( false );
	return k_EServerTypeUnset;
}

bool CBaseAPIJob::BYieldingRunJob( void * )
{
	m_bHasRun = true;
	BYieldingYield();
	return BYieldingRunAPIJob();
}

bool CBaseAPIJob::BYieldingRunJobFromMsg( IMsgNetPacket * )
{
	Assert( false );
	return true;
}

void CBaseAPIJob::PostAPIResult( const CTavokCallback &result )
{
	AssertOrReturn( !m_bAPIResultPosted );
	m_bAPIResultPosted = true;
	GTavokEngine().PostAPICallResult( m_pBaseUser, GetJobID(), m_hPipe, result );
}

bool CBaseAPIJob::BYieldingPrepareToSend( EConnectionPriority ePriority, uint32 cSecTimeout )
{
	AssertOrReturn( m_pBaseUser, false );
	if ( !BYieldingWaitForUserLoggedOn( m_pBaseUser, ePriority, cSecTimeout ) )
		return false;

	SetWaitLimit( ( cSecTimeout / 10 + 1 ) * 10 );
	return true;
}

bool CBaseAPIJob::BYieldingSendRequest( IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout )
{
	msg.SetSourceJobID( GetJobID() );
	return BYieldingPrepareToSend( ePriority, cSecTimeout ) && m_pBaseUser->GetCMInterface().BSendProtoBufMsg( msg );
}

bool CBaseAPIJob::BYieldingSendRequest( ClientMsg_t &msg, EConnectionPriority ePriority, uint32 cSecTimeout )
{
	msg.Hdr().m_jobIdSource = GetJobID();
	return BYieldingPrepareToSend( ePriority, cSecTimeout ) && m_pBaseUser->GetCMInterface().BSendClientMsg( msg );
}

// Returns NULL unless the next message for this job has the expected id.
IMsgNetPacket *CBaseAPIJob::YieldingWaitForPacket( EMsg eExpected )
{
	IMsgNetPacket *pPacket = NULL;
	if ( !BYieldingWaitForMsg( &pPacket ) )
		return NULL;
	if ( pPacket->GetEMsg() == eExpected )
		return pPacket;

	OnUnexpectedReply( pPacket->GetEMsg() );
	return NULL;
}

bool CBaseAPIJob::BYieldingWaitForReply( IProtoBufMsg *pResponse, EMsg eExpected )
{
	IMsgNetPacket *pPacket = YieldingWaitForPacket( eExpected );
	return pPacket && BReadMsg( *pResponse, pPacket );
}

bool CBaseAPIJob::BYieldingWaitForReply( ClientMsg_t *pResponse, EMsg eExpected )
{
	IMsgNetPacket *pPacket = YieldingWaitForPacket( eExpected );
	return pPacket && BReadMsg( *pResponse, pPacket );
}

bool CBaseAPIJob::BYieldingSendProtoBufMsgAndWaitForResponse(
	IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout, IProtoBufMsg *pResponse, EMsg eExpected )
{
	return BYieldingSendRequest( msg, ePriority, cSecTimeout ) && BYieldingWaitForReply( pResponse, eExpected );
}

bool CBaseAPIJob::BYieldingSendProtoBufMsgAndWaitForPacket(
	IProtoBufMsg &msg, EConnectionPriority ePriority, uint32 cSecTimeout, IMsgNetPacket **ppPacket )
{
	return BYieldingSendRequest( msg, ePriority, cSecTimeout ) && BYieldingWaitForMsg( ppPacket );
}

CAPIJob::CAPIJob( CBaseUser *pOwner, const char *pchName ) : CBaseAPIJob( pOwner, pchName ), m_pUser( AsClientUser( pOwner ) ) {}

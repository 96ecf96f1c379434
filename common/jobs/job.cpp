// A job's life, from its construction to its end.

#include "common/jobs/job.h"

#include "common/ids/gid.h"
#include "common/jobs/job.switch.h"
#include "common/jobs/joblocal.h"
#include "common/messages/netpacket.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

constinit CJob *g_pJobCur = NULL;

namespace
{
constexpr uint64 k_cMicroSecWorkItemTimeout = 6ull * 60 * 60 * 1000000;
constexpr int k_cCallStackFrames = 12;

// Indexed by EJobPauseReason.
constexpr const char *k_rgpchPauseReasons[] = {
	"active",
	"not started",
	"netmsg",
	"async file read",
	"async file write",
	"sleep for time",
	"waiting for lock",
	"yielding",
	"async ops",
	"work item",
	"iocp completion",
	"shared resource high pri",
	"shared resource",
	"generic context",
};
static_assert( std::size( k_rgpchPauseReasons ) == k_EJobPauseReasonGenericContext + 1 );
}  // namespace

CJob::CJob( CJobMgr &jobMgr, const char *pchJobName )
	: m_JobID( GenerateGID() ), m_hCoroutine( Coroutine_Create( RunCoroutine, this ) ), m_pJobMgr( &jobMgr ),
	  m_pchJobName( pchJobName )
{
	m_pJobMgr->InsertJob( *this );
}

CJob::~CJob()
{
	FailDependentJobs();

	// A job that has run to its end is destroyed on its own coroutine, which frees itself afterwards.
	if ( this == g_pJobCur )
		g_pJobCur = m_pJobPrev;
	else if ( m_hCoroutine )
		Coroutine_Cancel( m_hCoroutine );

	m_pJobMgr->RemoveJob( *this );
	ReleaseAllLocks();
	for ( IMsgNetPacket *pNetPacket : m_ListNetPackets )
		pNetPacket->Release();

	AssertMsg( m_stackDoNotYieldGuards.IsEmpty(),
		"Job ending with %d open Do Not Yields. Are we missing a END_DO_NOT_YIELD()? Innermost delared at %s",
		GetDoNotYieldDepth(), *m_stackDoNotYieldGuards.begin() );
}

void CJob::DeleteJob( CJob *pJob )
{
	// The job is running, or has resumed another job that is running. So its stack is still in use.
	if ( pJob->m_ePauseReason == k_EJobPauseReasonNone )
	{
		AssertMsg( false, "CJob::DeleteJob() called on running job %s", pJob->GetName() );
		pJob->m_unFlags |= k_EOptionDeleteWhenPaused;
		return;
	}
	pJob->WaitForThreadFuncWorkItemBlocking();
	pJob->LeaveLockLine();

	// The destructors run as the job's last slice, as for a job that ends by itself. Events that they cause must not resume or
	// delete this job again, so it no longer counts as waiting.
	pJob->m_ePauseReason = k_EJobPauseReasonNone;
	pJob->m_ulCyclesSlice = ReadCycleCounter();
	while ( pJob->m_pInnermostLocal )
		pJob->m_pInnermostLocal->~CJobLocalBase();
	delete pJob;
}

void CJob::RunCoroutine( void *pvJob )
{
	CJob *pJob = static_cast< CJob * >( pvJob );
	bool bSucceeded = false;
	if ( pJob->m_unFlags & k_EOptionStartedFromMsg )
	{
		Assert( pJob->m_ListNetPackets.Head() != pJob->m_ListNetPackets.InvalidIndex() );
		bSucceeded = !pJob->m_ListNetPackets.IsEmpty() && pJob->BYieldingRunJobFromMsg( *pJob->m_ListNetPackets.begin() );
	}
	else
	{
		bSucceeded = pJob->BYieldingRunJob( pJob->m_pvStartParam );
	}

	if ( !bSucceeded )
		pJob->m_unStatusFlags |= k_EJobStatusFailed;
	delete pJob;
}

void CJob::CheckNotStarted() const
{
	AssertMsg( m_ePauseReason == k_EJobPauseReasonNotStarted, "CJob::StartJob() called twice on job %s\n", GetName() );
}

void CJob::SetStartParam( void *pvStartParam )
{
	Assert( NULL == m_pvStartParam );
	m_pvStartParam = pvStartParam;
}

void CJob::StartJob( void *pvStartParam )
{
	CheckNotStarted();
	SetStartParam( pvStartParam );
	ResumeJob();
}

void CJob::StartJobDelayed()
{
	CheckNotStarted();
	SetStartParam( NULL );
	m_pJobMgr->AddDelayedJobToYieldList( *this );
}

void CJob::StartJobFromMsg( IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo )
{
	AddPacketToJob( pNetPacket, jobMsgInfo.m_JobIDSource );
	m_unFlags |= k_EOptionStartedFromMsg;
	ResumeJob();
}

// The profiler only sees the outermost job. If that job resumes another one, the time counts for the outermost.
bool CJob::BContinueProfiled()
{
	static bool s_bScopeOpen = false;
	if ( s_bScopeOpen || !m_pchJobName || !*m_pchJobName )
		return Coroutine_Continue( m_hCoroutine, m_pchJobName );

	ZPROF_SCOPE( m_pchJobName, Jobs );
	s_bScopeOpen = true;
	bool bPaused = Coroutine_Continue( m_hCoroutine, m_pchJobName );
	s_bScopeOpen = false;
	return bPaused;
}

// Reports why the job could not be resumed: it is running already, or there was no address space for its stack. In the second
// case, the job has failed without having run.
void CJob::RefuseResume()
{
	if ( m_hCoroutine )
	{
		Assert( this != g_pJobCur );
		AssertMsg( this == g_pJobCur, "Job %s resumed by a job that it resumed", GetName() );
		return;
	}
	AssertMsg( false, "No memory for the stack of job %s", GetName() );
	m_unStatusFlags |= k_EJobStatusFailed;
	DeleteJob( this );
}

void CJob::ReportBadPause() const
{
	Assert( this == g_pJobCur );
	AssertMsg( m_stackDoNotYieldGuards.IsEmpty(), "Yielding while in a BEGIN_DO_NOT_YIELD() block declared at %s",
		*m_stackDoNotYieldGuards.begin() );
	AssertAs( m_STimeSwitched == CSTime(), "m_STimeSwitched.LTime() == CSTime::LServerTimeCur()" );
}

const char *CJob::GetPauseReasonDescription() const
{
	if ( m_ePauseReason == k_EJobPauseReasonWaitingForLock )
	{
		static char s_rgchText[255];
		Q_snprintf( s_rgchText, sizeof( s_rgchText ), "WOL: 0x%p", m_pWaitingOnLock );
		return s_rgchText;
	}
	return size_t( m_ePauseReason ) < std::size( k_rgpchPauseReasons ) ? k_rgpchPauseReasons[m_ePauseReason] : "undefined";
}

EServerType CJob::GetJobType() const
{
	Assert( false );
	return k_EServerTypeUnset;
}

bool CJob::BYieldingRunJob( void * )
{
	Assert( false );
	return true;
}

bool CJob::BYieldingRunJobFromMsg( IMsgNetPacket * )
{
	Assert( false );
	return true;
}

uint64 CJob::GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason )
{
	switch ( ePauseReason )
	{
	case k_EJobPauseReasonWorkItem:
	case k_EJobPauseReasonIOCPCompletion:
	case k_EJobPauseReasonSharedResourceHighPri:
	case k_EJobPauseReasonSharedResource:
		return k_cMicroSecWorkItemTimeout;
	default:
		return k_cMicroSecJobPausedTimeout;
	}
}

void CJob::PopDoNotYieldGuard()
{
	AssertMsg( !m_stackDoNotYieldGuards.IsEmpty(), "Could not pop a Do Not Yield guard when the job's stack is empty" );
	if ( !m_stackDoNotYieldGuards.IsEmpty() )
		m_stackDoNotYieldGuards.PopHead();
}

void CJob::AssertNotOnJobStack( const void *pObj )
{
	AssertMsg( !Coroutine_IsAddressInOurStack( pObj ),
		"You are about to call a thread func on an object on the current stack - it will move while we yield!" );
}

void CJob::RunOnJobStack( void ( *pfn )() )
{
	if ( !pfn )
		pfn = PrintJobCallStack;

	// A job that has resumed the running one cannot be entered, because its stack is in use.
	if ( this == g_pJobCur )
		pfn();
	else if ( m_ePauseReason != k_EJobPauseReasonNone && m_hCoroutine )
		Coroutine_DebugBreak( m_hCoroutine, pfn );
}

void CJob::PrintJobCallStack()
{
	void *rgpvReturnAddresses[k_cCallStackFrames];
	RealPrintCallStack( rgpvReturnAddresses, RealGetCallStack( rgpvReturnAddresses, k_cCallStackFrames, 0 ) );
}

void CJob::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CJob", this, pchName );
	ValidateOwned( m_mapJobsDependentOnUs, m_vecLocks, m_ListNetPackets, m_stackDoNotYieldGuards, m_ListOfObjectsToAutoValidate );
	for ( const ObjectToValidate_t &object : m_ListOfObjectsToAutoValidate )
		object.m_pfnValidate( object.m_pvObject, validator, object.m_pchName );
}

void CJob::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CJob class statics", NULL, "" );
}

#include "clientdll/user/base/baseuser.h"

#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/gameserver/clientgamestats.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/baseusermessages.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/sessiontickets.h"
#include "clientdll/user/base/usageevents.h"
#include "clientdll/web/clienthttp.h"
#include "common/jobs/jobmgr.h"
#include "common/messages/msgbase.h"
#include "common/settings/clientdirectories.h"
#include "core1/convar.h"
#include "core1/fileio.h"
#include "core1/validate.h"

static ConVar s_bUsePICS( "bUsePICS", "0", FCVAR_NONE, "Use product-info requests even if the service does not ask for them" );

CBaseUser::CBaseUser( HTavokUser hTavokUser ) : m_hTavokUser( hTavokUser )
{
	BCreateDirectoryRecursive( GetUserBaseFolder() );

	m_pCMInterface = std::make_unique< CCMInterface >();
	m_pSessionTickets = std::make_unique< CSessionTickets >( *this );
	m_pClientNetworkingAPI = std::make_unique< CClientNetworkingAPI >( *this );
	m_pConfigStore = std::make_unique< CConfigStore >( this );
	m_pClientHTTP = std::make_unique< CClientHTTP >( this );
	m_pClientGameCoordinator = std::make_unique< CClientGameCoordinator >( this );
	m_pGameStats = std::make_unique< CGameStats >( this );
	m_pUsageEvents = std::make_unique< CUsageEvents >( *this );
	m_pClientGUIUsage = std::make_unique< CClientGUIUsage >( *this );
	m_pCMInterface->Init( this );
}

CBaseUser::~CBaseUser()
{
	// A component's destructor may have started a job after the engine's call.
	DeleteDependentJobs();
}

CUserStats *CBaseUser::UserStats()
{
	AssertMsg( false, "UserStats() called on incorrect user type" );
	return NULL;
}

void CBaseUser::RemoveServerPipe( HTavokPipe hPipe )
{
	int *pcReferences = m_mapHServerPipes.FindElement( hPipe );
	AssertAsOrReturn( pcReferences, "unreferenced server pipe handle " );
	if ( --*pcReferences > 0 )
		return;

	m_mapHServerPipes.Remove( hPipe );
	m_pCMInterface->ResetConnectionPrioritiesForPipe( hPipe );
	m_parts.Tell( &CUserPart::OnPipeReleased, hPipe );
	OnServerPipeReleased( hPipe );
}

bool CBaseUser::BHasServerPipeOfApp( AppId_t nAppID ) const
{
	for ( const auto &[hPipe, cReferences] : m_mapHServerPipes )
	{
		if ( GTavokEngine().GetAppIDForPipe( hPipe ) == nAppID )
			return true;
	}
	return false;
}

TavokAPICall_t CBaseUser::StartAPIJob( CBaseAPIJob *pJob )
{
	if ( GTavokEngine().BIsNotRunning() )
	{
		CJob::DeleteJob( pJob );
		return k_uAPICallInvalid;
	}

	TavokAPICall_t hCall = pJob->GetJobID();  // the job may be gone after its start
	InitAPIJob( pJob );
	StartJob( pJob );
	return hCall;
}

void CBaseUser::InitAPIJob( CBaseAPIJob *pJob )
{
	HTavokPipe hPipe = GTavokEngine().GetCurrentServerPipe();
	pJob->SetHTavokPipe( hPipe );
	pJob->SetAppID( GTavokEngine().GetAppIDForPipe( hPipe ) );
}

void CBaseUser::StartJob( CJob *pJob )
{
	pJob->StartJob();
}

void CBaseUser::RunFrame()
{
	m_parts.Tell( &CUserPart::RunFrame );
	GTavokEngine().GetProductInfoSchedule().RunFrame( *this );
}

void CBaseUser::KillDependentJobs()
{
	m_parts.Tell( &CUserPart::Shutdown );
	m_pConfigStore->FlushToDisk( true );
	DeleteDependentJobs();
}

void CBaseUser::DeleteDependentJobs()
{
	// A job's destructor may end or start other jobs, so no index is kept across a deletion.
	while ( !m_vecDependentJobs.IsEmpty() )
	{
		JobID_t jobID = m_vecDependentJobs.Tail();
		m_vecDependentJobs.Remove( m_vecDependentJobs.Count() - 1 );
		if ( CJob *pJob = GTavokEngine().GetJobMgr().FindJob( jobID ) )
			CJob::DeleteJob( pJob );
	}
}

EResult CBaseUser::TakeJobResult( JobID_t jobID )
{
	EResult eResult = m_mapJobsToResults.FindOrDefault( jobID, k_EResultTimeout );
	m_mapJobsToResults.Remove( jobID );
	return eResult;
}

CTavokID CBaseUser::GetTavokID() const
{
	return m_pCMInterface->GetTavokID();
}

ELogonState CBaseUser::GetLogonState() const
{
	return m_pCMInterface->GetLogonState();
}

bool CBaseUser::BLoggedOn() const
{
	return m_pCMInterface->BLoggedOn();
}

bool CBaseUser::BConnected() const
{
	return m_pCMInterface->BConnected();
}

bool CBaseUser::BTryingToLogin() const
{
	return m_pCMInterface->BTryingToLogin();
}

void CBaseUser::LogOff()
{
	m_pCMInterface->LogOff();
}

int CBaseUser::RaiseConnectionPriority( EConnectionPriority ePriority )
{
	return m_pCMInterface->RaiseConnectionPriority( ePriority, GTavokEngine().GetCurrentServerPipe() );
}

void CBaseUser::ResetConnectionPriority( int hPriority )
{
	m_pCMInterface->ResetConnectionPriority( hPriority );
}

void CBaseUser::SendMsgWithPayload( uint32 eRoutingType, const void *pvData, uint32 cubData )
{
	AssertAsOrReturn( cubData <= k_cubMaxIntroducerData, "cubDataLen <= sizeof( body.m_Data )" );

	CClientMsg< MsgClientP2PIntroducerData_t > msg;
	msg.Body().m_tavokID = GetTavokID();
	msg.Body().m_eRoutingType = eRoutingType;
	std::copy_n( static_cast< const uint8 * >( pvData ), cubData, msg.Body().m_Data );
	msg.Body().m_cubDataLen = cubData;
	m_pCMInterface->BSendClientMsgIfLoggedOn( msg );
}

bool CBaseUser::Test_FakeConnectionTimeout()
{
	return m_pCMInterface->Test_FakeConnectionTimeout();
}

void CBaseUser::SetUsePICS( bool bServerUsesPICS )
{
	m_bUsePICS = bServerUsesPICS || s_bUsePICS.GetBool();
}

void CBaseUser::SetCellID( CellID_t unCellID )
{
	GTavokEngine().SetCellID( unCellID );
}

void CBaseUser::SetWinningPingTimeForCellID( uint32 msPing )
{
	GTavokEngine().SetWinningPingTimeForCellID( msPing );
}

void CBaseUser::TrackTavokUsageEvent( int32 eEvent, const void *pvKeyValues, int32 cubKeyValues )
{
	m_pUsageEvents->TrackClientEvent( eEvent, pvKeyValues, cubKeyValues );
}

void CBaseUser::TrackAppUsageEvent( CGameID gameID, int32 eEvent, const char *pchExtraInfo )
{
	m_pUsageEvents->TrackAppEvent( gameID, eEvent, pchExtraInfo );
}

void CBaseUser::TrackTavokGUIUsage( const char *pchElement )
{
	m_pClientGUIUsage->Track( pchElement );
}

DEFINE_VALIDATE( CBaseUser, m_parts, m_mapHServerPipes, m_vecDependentJobs, m_mapJobsToResults, m_pCMInterface, m_pSessionTickets,
	m_pClientNetworkingAPI, m_pConfigStore, m_pClientHTTP, m_pClientGameCoordinator, m_pGameStats, m_pUsageEvents,
	m_pClientGUIUsage )

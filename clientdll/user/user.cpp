#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cloud/clientcloudschedule.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/content/builder/depotbuilder.h"
#include "clientdll/content/download/csinterface.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/screenshots/userscreenshots.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/voice/clientaudio.h"
#include "clientdll/workshop/userworkshop.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "corestd/commandline.h"

// Only registered here, so that a host that sets them finds them.
static ConVar s_bTavokLoaderEnable( "bTavokLoaderEnable", "1" );
static CCommandLineParam s_paramGameOverlayInject( "-gameoverlayinject", "Sets the method how GameOverlay is injected" );

CUser::CUser( HTavokUser hTavokUser )
	: CBaseUser( hTavokUser ), m_CallbackServersConnected( hTavokUser, this, &CUser::OnTavokServersConnected ),
	  m_pDownloadManager( std::make_unique< CDepotDownloadMgr >( this ) ),
	  m_pDepotBuilder( std::make_unique< CDepotBuilder >( this ) )
{
	m_pUserStats = std::make_unique< CUserStats >( *this );
	m_pUserFriends = std::make_unique< CUserFriends >( this );
	m_pAppInfo = std::make_unique< CUserAppInfo >( *this );
	m_pAppManager = std::make_unique< CUserAppManager >( *this );
	m_pClientAudio = std::make_unique< CClientAudio >( *this );
	m_pRemoteStorage = std::make_unique< CUserRemoteStorage >( *this );
	m_pWorkshop = std::make_unique< CUserWorkshop >( *this );
	m_pCloudSchedule = std::make_unique< CClientCloudSchedule >( *this );
	m_pScreenshots = std::make_unique< CUserScreenshots >( *this );

	CTavokID tavokID = GetProvisionalTavokID();
	GetCMInterface().SetTavokID( tavokID );
}

CUser::~CUser()
{
	m_pClientAudio->ResetVoiceRecording();
}

void CUser::RunFrame()
{
	ZPROF_SCOPE( "User().RunFrame()", ClientDLL );
	CBaseUser::RunFrame();
	m_runningGames.CheckGamesAlive();
}

void CUser::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUser", this, pchName );
	CBaseUser::Validate( validator, pchName );
	ValidateOwned( m_account, m_purchases, m_sLanguage, m_licenses, m_vecHServerPipeChatDestination, m_heldMessages,
		m_runningGames, m_favorites, m_masterServerQueries, m_pDepotBuilder, m_lobbies, m_pDownloadManager );
	validator.ClaimMemory( m_pAppInfo.get() );
	ValidateOwned( m_pUserStats, m_pAppManager, m_pUserFriends, m_pClientAudio, m_pRemoteStorage, m_pWorkshop, m_pScreenshots );
	validator.ClaimMemory( m_pCloudSchedule.get() );
}

uint32 CUser::RaiseConnectionPriority( EConnectionPriority ePriority )
{
	return CBaseUser::RaiseConnectionPriority( ePriority );
}

void CUser::TrackTavokUsageEvent( uint32 eEvent, const void *pvKeyValues, int32 cubKeyValues )
{
	CBaseUser::TrackTavokUsageEvent( eEvent, pvKeyValues, cubKeyValues );
}

void CUser::PostUIResultToClientJob( JobID_t jobID, EResult eResult )
{
	CBaseUser::PostUIResultToClientJob( jobID, eResult );
}

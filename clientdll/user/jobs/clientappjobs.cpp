// The service manages this client remotely: it asks about the machine and its apps, and has apps installed or removed.
// The library decides nothing about apps. It asks the user interface, waits a number of frames, and replies with what it has.

#include "iclient_objects.pb.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/user.internal.h"
#include "common/jobs/jobmgr.h"
#include "common/settings/clientdirectories.h"
#include "core0/system.h"
#include "core1/fileio.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
std::string TextOfIP( uint32 unIP )
{
	char rgchIP[32];
	netadr_t( unIP, 0 ).ToString( rgchIP, sizeof( rgchIP ), true );
	return rgchIP;
}

// The folder for apps is created by the first installation. Until then the base folder, which will hold it, is measured.
uint64 GetFreeSpaceForApps()
{
	CPathString contentRoot( GTavokEngine().GetManagedContentRoot() );
	const char *pchFolder = BDirectoryExists( contentRoot.GetFullPath() ) ? contentRoot.GetFullPath() : GetUserBaseFolder();
	uint64 cubFree = 0;
	return BGetFreeDiskSpace( pchFolder, &cubFree ) ? cubFree : 0;
}

void OnGetClientDetails( CUser &user, CProtoBufMsg< CMsgClientGetClientDetails > &msg )
{
	CProtoBufMsg< CMsgClientGetClientDetailsResponse > msgReply( k_EMsgClientGetClientDetailsResponse, msg );
	CMsgClientGetClientDetailsResponse &details = msgReply.Body();
	if ( uint64 ulVersion; GTavokEngine().BGetBootstrapperVersion( &ulVersion ) )
		details.set_package_version( uint32( ulVersion ) );
	details.set_protocol_version( k_unProtocolVersion );
	details.set_os( GetNameFromOSType( GetOSType() ) );

	char rgchHostName[256];
	details.set_machine_name( GetLocalHostname( rgchHostName, sizeof( rgchHostName ) ) ? rgchHostName : "" );
	details.set_ip_public( TextOfIP( user.GetCMInterface().GetPublicIP() ) );
	details.set_ip_private( TextOfIP( user.GetCMInterface().GetLocalIP() ) );
	details.set_bytes_available( GetFreeSpaceForApps() );

	for ( const CClientGame &game : user.GetRunningGames() )
	{
		CMsgClientGetClientDetailsResponse::Game &running = *details.add_games_running();
		running.set_appid( game.m_gameID.AppID() );
		running.set_extra_info( game.m_strExtraInfo.Get() );
		running.set_time_running_sec( CRTime::RTime32TimeCur() - game.m_rtimeStarted );
	}
	BSendReply( user, msg, msgReply );
}

// Posts a question that names the running job, and replies with the user interface's answer.
template < class TReplyBody >
void YieldingAskUIAndReply( CUser &user, const CTavokCallback &question, const IProtoBufMsg &msgRequest, EMsg eReply )
{
	user.PostCallbackToUI( question );
	EResult eResult = YieldingWaitForUIResult( &user );

	CProtoBufMsg< TReplyBody > msgReply( eReply, msgRequest );
	msgReply.Body().set_result( eResult );
	BSendReply( user, msgRequest, msgReply );
}

void OnInstallClientApp( CUser &user, CProtoBufMsg< CMsgClientInstallClientApp > &msg )
{
	YieldingAskUIAndReply< CMsgClientInstallClientAppResponse >(
		user, ClientAppInstallRequest_t{ GJobCur().GetJobID(), msg.Body().appid() }, msg, k_EMsgClientInstallClientAppResponse );
}

void OnUninstallClientApp( CUser &user, CProtoBufMsg< CMsgClientUninstallClientApp > &msg )
{
	YieldingAskUIAndReply< CMsgClientUninstallClientAppResponse >( user,
		ClientAppUninstallRequest_t{ GJobCur().GetJobID(), msg.Body().appid() }, msg, k_EMsgClientUninstallClientAppResponse );
}

void OnSetClientAppUpdateState( CUser &user, CProtoBufMsg< CMsgClientSetClientAppUpdateState > &msg )
{
	YieldingAskUIAndReply< CMsgClientSetClientAppUpdateStateResponse >( user,
		ClientAppUpdateStateRequest_t{ GJobCur().GetJobID(), msg.Body().appid(), msg.Body().update() }, msg,
		k_EMsgClientSetClientAppUpdateStateResponse );
}

// The user interface fills the reply through three methods of CUser, which name no request. So a user answers one request
// at a time, and drops those that come meanwhile.
class CClientJobGetClientAppList final : public CClientJob
{
public:
	using CClientJob::CClientJob;

	// Returns NULL if no request is waiting.
	static CClientJobGetClientAppList *Find( const CUser &user )
	{
		return static_cast< CClientJobGetClientAppList * >( GTavokEngine().GetJobMgr().FindJob( user.GetAppListJobID() ) );
	}

	CMsgClientGetClientAppListResponse m_list;
	bool m_bDone = false;

private:
	static constexpr int k_cFramesToWait = 600;

	bool BYieldingRunClientJobFromMsg( IMsgNetPacket *pPacket ) override
	{
		if ( !BReadMsg( m_msgRequest, pPacket ) || Find( *m_pUser ) )
			return false;

		const CMsgClientGetClientAppList &filter = m_msgRequest.Body();
		m_pUser->SetAppListJobID( GetJobID() );
		m_pUser->PostCallbackToUI( ClientAppListRequest_t{
			filter.media(), filter.tools(), filter.games(), filter.only_installed(), filter.only_changing() } );
		for ( int iFrame = 0; iFrame < k_cFramesToWait && !m_bDone; iFrame++ )
			(void)BYieldingSleepOneFrame();

		CProtoBufMsg< CMsgClientGetClientAppListResponse > msgReply( k_EMsgClientGetClientAppListResponse, m_msgRequest );
		msgReply.Body().Swap( &m_list );
		return BSendReply( *m_pUser, m_msgRequest, msgReply );
	}

	CProtoBufMsg< CMsgClientGetClientAppList > m_msgRequest;
};

const CMessageJobType s_details( "CClientJobGetClientDetails", k_EMsgClientGetClientDetails, OnGetClientDetails );
const CMessageJobType s_install( "CClientJobInstallClientApp", k_EMsgClientInstallClientApp, OnInstallClientApp );
const CMessageJobType s_uninstall( "CClientJobUninstallClientApp", k_EMsgClientUninstallClientApp, OnUninstallClientApp );
const CMessageJobType s_updateState(
	"CClientJobSetClientAppUpdateState", k_EMsgClientSetClientAppUpdateState, OnSetClientAppUpdateState );
const CJobTypeRegistration s_appList(
	"CClientJobGetClientAppList", k_EMsgClientGetClientAppList, CreateJob< CClientJobGetClientAppList, CBaseUser > );
}  // namespace

void CUser::GetClientAppListResponse_AddApp( const ClientAppInfo *pApp )
{
	CClientJobGetClientAppList *pJob = CClientJobGetClientAppList::Find( *this );
	if ( !pJob || !pApp )
		return;

	CMsgClientGetClientAppListResponse::App &app = *pJob->m_list.add_apps();
	app.set_appid( pApp->appid() );
	app.set_category( pApp->category() );
	app.set_app_type( pApp->app_type() );
	app.set_favorite( pApp->favorite() );
	app.set_installed( pApp->installed() );
	app.set_auto_update( pApp->auto_update() );
	app.set_bytes_downloaded( pApp->bytes_downloaded() );
	app.set_bytes_needed( pApp->bytes_needed() );
	app.set_bytes_download_rate( pApp->bytes_download_rate() );
	app.set_download_paused( pApp->download_paused() );
	app.set_num_downloading( pApp->downloading() );
	app.set_num_paused( pApp->download_paused() );
	app.set_changing( pApp->changing() );
	app.set_available_on_platform( pApp->available_on_platform() );
}

void CUser::GetClientAppListResponse_AddDLC( AppId_t nAppID, bool bInstalled )
{
	CClientJobGetClientAppList *pJob = CClientJobGetClientAppList::Find( *this );
	if ( !pJob || pJob->m_list.apps().empty() )
		return;

	CMsgClientGetClientAppListResponse::App::DLC &dlc = *pJob->m_list.mutable_apps()->rbegin()->add_dlcs();
	dlc.set_appid( nAppID );
	dlc.set_installed( bInstalled );
}

void CUser::GetClientAppListResponse_Done( uint64 cubAvailable )
{
	if ( CClientJobGetClientAppList *pJob = CClientJobGetClientAppList::Find( *this ) )
	{
		pJob->m_list.set_bytes_available( cubAvailable );
		pJob->m_bDone = true;
	}
}

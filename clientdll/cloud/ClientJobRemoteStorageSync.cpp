#include "clientdll/cloud/ClientJobRemoteStorageSync.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "core1/validate.h"
#include "public/callbacks/cloud.h"

static const char *PchNameFromAppSyncCommand( int nCommands )
{
	if ( nCommands & k_EAppSyncCommandUpload )
		return nCommands & k_EAppSyncCommandDownload ? "up and down" : "upload";
	if ( nCommands & k_EAppSyncCommandDownload )
		return "download";
	if ( nCommands & k_EAppSyncCommandEval )
		return "eval";
	AssertAsOrReturn( nCommands & k_EAppSyncCommandInit, "false", "unknown" );
	return "init";
}

CClientJobRemoteStorageSync::CClientJobRemoteStorageSync( CUser *pUser )
	: CClientJob( pUser, "CClientJobRemoteStorageSync" ), m_storage( pUser->GetRemoteStorage() ), m_syncHelpers( *pUser, this )
{}

void CClientJobRemoteStorageSync::AddAppSyncCommand( AppId_t nAppID, int nCommands )
{
	m_vecApps.AddToTail( { nAppID, nCommands } );
}

bool CClientJobRemoteStorageSync::BIsSyncingApp( AppId_t nAppID ) const
{
	return std::ranges::find( m_vecApps, nAppID, &App_t::m_nAppID ) != m_vecApps.end();
}

uint64 CClientJobRemoteStorageSync::GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason )
{
	return ePauseReason == k_EJobPauseReasonNetworkMsg ? m_syncHelpers.GetReplyTimeoutMicroSec()
													   : CClientJob::GetPauseTimeoutMicroSec( ePauseReason );
}

void CClientJobRemoteStorageSync::App_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecFilesToDownload, m_vecFilesToUpload );
}

void CClientJobRemoteStorageSync::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CClientJobRemoteStorageSync", this, pchName );
	CClientJob::Validate( validator, pchName );
	ValidateOwned( m_syncHelpers, m_vecApps, m_mapCloudFiles );
}

bool CClientJobRemoteStorageSync::BYieldingRunClientJob()
{
	YieldingInitCaches();

	CloudLog( "Starting sync job" );
	for ( const App_t &app : m_vecApps )
		CloudLog( "[AppID %u] Starting sync (%s)", app.m_nAppID, PchNameFromAppSyncCommand( app.m_nCommands ) );

	const bool bOnlyLoads =
		std::ranges::all_of( m_vecApps, []( const App_t &app ) { return app.m_nCommands == k_EAppSyncCommandInit; } );
	const bool bSucceeded = bOnlyLoads || BYieldingSynchronize();
	m_storage.OnSyncJobFinished();
	return bSucceeded;
}

void CClientJobRemoteStorageSync::YieldingInitCaches()
{
	for ( const App_t &app : m_vecApps )
	{
		YieldingLoadRemoteCache( app.m_nAppID );
		if ( !app.BHas( k_EAppSyncCommandInit ) )
			continue;
		CloudLog( "[AppID %u] Init cache request complete", app.m_nAppID );
		m_pUser->PostCallbackToUI( RemoteStorageAppCacheLoaded_t{ app.m_nAppID, k_EResultOK } );
	}
}

bool CClientJobRemoteStorageSync::BYieldingSynchronize()
{
	// The logon that the job waits for can be an anonymous one, whose cloud is not the one that the records describe.
	if ( GTavokEngine().GetOfflineMode() || !BYieldingWaitForUserLoggedOn( m_pUser, k_EConnectionPriorityMedium, 10 ) ||
		!m_pUser->GetTavokID().BIndividualAccount() || !BYieldingEvaluate() )
	{
		for ( const App_t &app : m_vecApps )
			ReportFailure( app );
		return false;
	}

	const bool bDownloaded = BYieldingTransferFiles( k_EDownload );
	const bool bUploaded = BYieldingTransferFiles( k_EUpload );
	m_syncHelpers.CloseUFSConnection();
	for ( const App_t &app : m_vecApps )
		m_storage.WriteRemoteCacheFile( app.m_nAppID );
	return bDownloaded && bUploaded;
}

// Posts a failure for each command of an app that could not be compared with the cloud.
void CClientJobRemoteStorageSync::ReportFailure( const App_t &app )
{
	const AppId_t nAppID = app.m_nAppID;
	CloudLog( "[AppID %u] Failed sync for '%s' [login=%s][offlineMode=%s]", nAppID, PchNameFromAppSyncCommand( app.m_nCommands ),
		PchNameFromBool( m_pUser->BLoggedOn() ), PchNameFromBool( GTavokEngine().GetOfflineMode() ) );

	if ( app.BHas( k_EAppSyncCommandEval ) )
		m_storage.PostCloudCallback( nAppID, RemoteStorageAppSyncStatusCheck_t{ nAppID, k_EResultFail } );
	if ( app.BHas( k_EAppSyncCommandDownload ) )
		ReportTransfers( app, k_EDownload, k_EResultFail );
	if ( app.BHas( k_EAppSyncCommandUpload ) )
		ReportTransfers( app, k_EUpload, k_EResultFail );
}

// The transfers of a conflict resolution are reported as that resolution.
void CClientJobRemoteStorageSync::ReportTransfers( const App_t &app, EDirection eDirection, EResult eResult, uint32 cFiles )
{
	if ( app.BHas( k_EAppSyncCommandResolveConflict ) )
		m_storage.PostCloudCallback( app.m_nAppID, RemoteStorageConflictResolution_t{ app.m_nAppID, eResult } );
	else
		PostTransferResult( app.m_nAppID, eDirection, eResult, cFiles );
}

void CClientJobRemoteStorageSync::PostTransferResult( AppId_t nAppID, EDirection eDirection, EResult eResult, uint32 cFiles )
{
	if ( eDirection == k_EUpload )
		m_storage.PostCloudCallback( nAppID, RemoteStorageAppSyncedServer_t{ nAppID, eResult, cFiles } );
	else
		m_storage.PostCloudCallback( nAppID, RemoteStorageAppSyncedClient_t{ nAppID, eResult, cFiles } );
}

// The stage Reconfiguring: which build the app is to have, and the manifests and keys of that and of the installed build.

#include "clientdll/apps/update/clientjobupdatedepots.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/applog.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "core1/convar.h"

#include <algorithm>

static ConVar s_nForcePreloadAppID( "@bForcePreloadApp", "0", FCVAR_TUNABLE );
static ConVar s_cSecManifestDownloadTimeout( "@csecManifestDownloadTimeout", "120", FCVAR_TUNABLE );

static constexpr uint32 k_cMicroSecPoll = 50'000;
static constexpr int64 k_cMicroSecAppInfoTimeout = 15'000'000;

static CUtlVector< DepotId_t > GetLocalDepots( const CUtlVector< DepotInfo_s > &vecDepots )
{
	CUtlVector< DepotId_t > vecLocal;
	for ( const DepotInfo_s &depot : vecDepots )
	{
		if ( depot.m_bLocal )
			vecLocal.AddToTail( depot.m_unDepotID );
	}
	return vecLocal;
}

void CAppUpdateDepotsJob::YieldingReconfigure()
{
	m_app.ModifyStateFlags( k_EAppStateReconfiguring, 0 );
	if ( GTavokEngine().GetOfflineMode() || !m_pUser->BLoggedOn() )
	{
		Cancel( k_EAppUpdateErrorNoConnection, "No details" );
	}
	else if ( !BYieldingWaitForAppInfo() )
	{
		Cancel( k_EAppUpdateErrorMissingConfiguration, "Missing app info" );
	}
	else
	{
		YieldingBuildTargetDepots();
		GTavokEngine().GetApplicationManager().BWriteCachedManifests( NULL );
	}
	m_app.ModifyStateFlags( 0, k_EAppStateReconfiguring );
}

bool CAppUpdateDepotsJob::BYieldingWaitForAppInfo()
{
	const CSTime stStart;
	while ( !GTavokEngine().GetAppInfoCache().GetAppData( m_app.GetAppID() )->BIsCurrent() )
	{
		if ( BIsCancelled() || !BYieldingSleepUnlessExpired( k_cMicroSecPoll, stStart, k_cMicroSecAppInfoTimeout ) )
			return false;
	}
	return true;
}

void CAppUpdateDepotsJob::YieldingBuildTargetDepots()
{
	if ( !m_pUser->GetAppManager().BuildDepotDependency( m_app.GetAppID(), m_pkv, &m_vecTargetDepots ) )
	{
		// If no build is known, none is due. An installed app can still be played.
		m_app.SetFullValidateOnNextUpdate( false );
		if ( m_app.BHasAnyState( k_EAppStateFullyInstalled ) && !m_app.BHasAnyState( k_unAppStatesOfDamage ) )
			m_app.ModifyStateFlags( 0, k_EAppStateUpdateRequired );
		return Cancel( k_EAppUpdateErrorInvalidContentConfiguration, "Failed building depot dependency" );
	}

	// The app manager does not evaluate an app that has a job. A validation must not end as "up to date" on an old build.
	const CUtlVector< DepotInfo_s > &vecMountedDepots = m_app.GetMountedDepots();
	if ( !std::ranges::is_permutation( m_vecTargetDepots, vecMountedDepots, &DepotInfo_s::BIsSameContent ) )
		m_app.ModifyStateFlags( k_EAppStateUpdateRequired, 0 );

	m_pUser->GetDownloadManager().SetLocalContentServerDepots( GetLocalDepots( m_vecTargetDepots ) );
	YieldingRequestDepots( m_vecTargetDepots, false );
	YieldingRequestDepots( vecMountedDepots, true );
	if ( BIsCancelled() )
		return;

	// The state Encrypted marks an app whose chunks wait in the depot cache for their key.
	if ( AppId_t( s_nForcePreloadAppID.GetInt() ) == m_app.GetAppID() )
		m_eTransfer = k_ETransferPreload;
	m_app.ModifyStateFlags( BIsPreloading() ? k_EAppStateEncrypted : 0, k_EAppStateEncrypted );
	YieldingWaitForManifests();
	if ( BIsCancelled() )
		return;

	// Without the installed build's manifests, its files are compared with the target build, as in a first install. Files
	// that only the old build has are then left behind.
	const bool bInstalledBuildIsKnown = m_vecMissingManifests.IsEmpty();
	m_bFullValidation |= !bInstalledBuildIsKnown;

	CUtlString strError;
	if ( !m_context.m_TargetDepots.BInit( m_pUser, m_vecTargetDepots, !BIsPreloading(), &strError ) ||
		( bInstalledBuildIsKnown && !m_context.m_ActiveDepots.BInit( m_pUser, vecMountedDepots, !BIsPreloading(), &strError ) ) )
		Cancel( k_EAppUpdateErrorUnspecified, strError );
	m_context.m_OtherApps.Init( m_app );
	m_context.m_TargetDepots.UnifyFolders();
}

void CAppUpdateDepotsJob::YieldingRequestDepots( const CUtlVector< DepotInfo_s > &vecDepots, bool bKeysOptional )
{
	for ( const DepotInfo_s &depot : vecDepots )
	{
		if ( !BIsCancelled() )
			YieldingRequestManifest( depot );
		if ( !BIsCancelled() )
			YieldingRequestDepotKey( depot.m_unDepotID, bKeysOptional );
		BYieldingYieldIfTimeSliceUsed();
	}
}

void CAppUpdateDepotsJob::YieldingRequestManifest( const DepotInfo_s &depot )
{
	const GID_t gidManifest = depot.m_gidManifest;
	if ( m_vecMissingManifests.HasElement( gidManifest ) )
		return;

	CApplicationManager &applications = GTavokEngine().GetApplicationManager();
	if ( applications.GetCachedManifest( depot.m_unDepotID, gidManifest ) )
	{
		m_vecHeldManifests.AddToTail( gidManifest );
		return;
	}

	CDepotDownloadMgr &downloads = m_pUser->GetDownloadManager();
	if ( downloads.BRequestManifest( depot.m_unDepotID, gidManifest, this ) )
		m_vecMissingManifests.AddToTail( gidManifest );
	else if ( downloads.GetDownloadSourceCount() > 0 )
		Cancel( UpdateFailure( k_EAppUpdateErrorMissingManifest, "Failed to request manifest %llu", gidManifest ) );
	else
		Cancel( k_EAppUpdateErrorNoContentServers, "No details" );
}

void CAppUpdateDepotsJob::YieldingRequestDepotKey( DepotId_t unDepotID, bool bOptional )
{
	CJobLocal< CUtlBuffer > bufKey;
	if ( m_pUser->BGetDepotDecryptionKey( unDepotID, &*bufKey ) )
		return;

	const EResult eResult = m_pUser->GetCMInterface().BYieldingGetDecryptionKeyForDepot( m_app.GetAppID(), unDepotID, &*bufKey );
	if ( eResult == k_EResultOK )
		return m_pUser->SetDepotDecryptionKey( unDepotID, *bufKey );
	if ( bOptional )
		return;

	// Only a refusal means that the depot is not released yet.
	if ( eResult == k_EResultNoConnection )
		Cancel( k_EAppUpdateErrorNoConnection, "No details" );
	else if ( eResult == k_EResultTimeout )
		Cancel( UpdateFailure( k_EAppUpdateErrorConnectionTimeout, "missing key for depot %u", unDepotID ) );
	else
		m_eTransfer = k_ETransferPreload;
}

// The depot cache lies beside the program, and may have been lost with it. If the service has dropped the old build since,
// no later update could succeed either.
bool CAppUpdateDepotsJob::BOnlyInstalledBuildIsGone() const
{
	return std::ranges::all_of( m_vecMissingManifests, [this]( GID_t gidManifest ) {
		return m_pUser->GetDownloadManager().GetManifestProblem( gidManifest ) == k_EResultFileNotFound &&
			std::ranges::count( m_vecTargetDepots, gidManifest, &DepotInfo_s::m_gidManifest ) == 0;
	} );
}

void CAppUpdateDepotsJob::YieldingWaitForManifests()
{
	const CSTime stStart;
	const int64 cMicroSecEach = int64( s_cSecManifestDownloadTimeout.GetInt() ) * 1'000'000;
	const int64 cMicroSecLimit = cMicroSecEach * m_vecMissingManifests.Count();
	while ( !m_vecMissingManifests.IsEmpty() && !BIsCancelled() )
	{
		const int64 cMicroSecWaited = stStart.GetMicroSecsPassed();
		if ( cMicroSecWaited > cMicroSecEach && BOnlyInstalledBuildIsGone() )
			return ContentLog( "The manifests of the installed build of app %u are lost", m_app.GetAppID() );
		if ( cMicroSecWaited > cMicroSecLimit )
			return Cancel(
				UpdateFailure( k_EAppUpdateErrorConnectionTimeout, "missing manifest %llu", m_vecMissingManifests[0] ) );
		m_eventManifestReceived.YieldingWait( k_cMicroSecPoll );
	}
}

void CAppUpdateDepotsJob::OnDepotManifestReceived( EResult, CManifestResponseData *pResponse, const char * )
{
	std::unique_ptr< CContentManifest > pManifest( std::exchange( pResponse->m_pManifest, nullptr ) );
	AssertOrReturn( pManifest && pManifest->GetDepotID() == pResponse->m_unDepotID );

	if ( CUtlBuffer bufKey; m_pUser->BGetDepotDecryptionKey( pResponse->m_unDepotID, &bufKey ) )
	{
		pManifest->SetEncryptionKey( bufKey );
		if ( !pManifest->BDecryptFilenames() )
		{
			// The wait for the manifest will time out, and the next attempt asks for the key again.
			ContentLog( "Failed to decrypt received manifest %d_%llu", pResponse->m_unDepotID, pResponse->m_gidManifest );
			return m_pUser->SetDepotDecryptionKey( pResponse->m_unDepotID, CUtlBuffer() );
		}
	}

	GTavokEngine().GetApplicationManager().AddCachedManifest( pManifest.release() );
	m_vecMissingManifests.FindAndRemove( pResponse->m_gidManifest );
	m_eventManifestReceived.Signal();
}

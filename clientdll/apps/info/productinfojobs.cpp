// The schedule, and what the jobs of both protocols share.

#include "clientdll/apps/info/productinfojobs.internal.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/messages/msgprotobuf.h"
#include "public/callbacks/apps.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

// In microseconds: ten minutes between change lists, and thirty seconds for both the older
// protocol's minimum gap and the pause after a failure.
static constexpr int64 k_cMicroSecBetweenChangeLists = 600'000'000;
static constexpr int64 k_cMicroSecBetweenOlderChangeLists = 30'000'000;
static constexpr int64 k_cMicroSecAfterFailure = 30'000'000;
static constexpr int k_cMaxFailedInfoJobs = 3;

static constexpr const char *k_pchAppChangeNumberKey = "AppInfoChangeNumber";
static constexpr const char *k_pchPackageChangeNumberKey = "PackageInfoChangeNumber";

static bool BCanReachService( CBaseUser &user )
{
	return user.BLoggedOn() && !GTavokEngine().GetOfflineMode();
}

// The caches are shared, so an answer concerns every user, and not only the one whose frame started the job.
static void ForEachClientUser( auto fnVisit )
{
	for ( CBaseUser *pBaseUser : GTavokEngine().GetUsers() )
	{
		if ( CUser *pUser = pBaseUser->GetCUser() )
			fnVisit( *pUser );
	}
}

// Only a person's account has a store that lasts.
static bool BStoresChangeNumbers( CBaseUser &user )
{
	return user.GetTavokID().BIndividualAccount();
}

static uint32 LoadChangeNumber( CBaseUser &user, const char *pchKey )
{
	return BStoresChangeNumbers( user ) ? user.GetConfigStore().GetInt( k_EConfigStoreUserLocal, pchKey, 0 ) : 0;
}

static void StoreChangeNumber( CBaseUser &user, const char *pchKey, uint32 unChangeNumber )
{
	// Compares first, so that an unchanged number causes no write to the store.
	if ( BStoresChangeNumbers( user ) && unChangeNumber != LoadChangeNumber( user, pchKey ) )
		user.GetConfigStore().SetInt( k_EConfigStoreUserLocal, pchKey, unChangeNumber );
}

// Deleting the job runs its destructor, which frees m_pRunningJob and, for an info job, hands back
// what it had asked for. The requests are then made again in the new session.
void CProductInfoSchedule::OnLoggedOn( CBaseUser &user )
{
	// The answer to a request of the user's previous session will never come.
	if ( m_pRunningJob && m_pRunningJob->BWorksFor( user ) )
		CJob::DeleteJob( m_pRunningJob );

	m_unAppChangeNumber = LoadChangeNumber( user, k_pchAppChangeNumberKey );
	m_unPackageChangeNumber = LoadChangeNumber( user, k_pchPackageChangeNumberKey );
	// Times of zero have already passed, so a change list is due as soon as a job may start.
	m_stNextChangeList = m_stNextOlderChangeList = CSTime( 0 );
}

void CProductInfoSchedule::RequestApps( std::span< const AppId_t > apps, bool bForce )
{
	CAppInfoCache &cache = GTavokEngine().GetAppInfoCache();
	for ( AppId_t nAppID : apps )
	{
		// Called for its side effect: an app without a record gets an empty one, which is then due
		// for a request.
		cache.GetAppData( nAppID );
		if ( bForce && nAppID != k_uAppIdInvalid )
			cache.MarkRequested( nAppID );
	}
	// Set even if all the apps are current, so that an info job still runs and its end can report
	// completion to the host.
	m_bInfoJobRequested = true;
}

bool CProductInfoSchedule::BSendClientAppInfoUpdate( CBaseUser &user, bool bRequestChangelist )
{
	if ( !BCanReachService( user ) )
		return false;
	// Without a change list, only the older protocol has a message to send at once; for a user of
	// the newer one the answer is false.
	if ( !bRequestChangelist )
		return !user.BUsePICS() && BSendAppInfoUpdate( user, false );

	// Nothing is sent here. The change list becomes due, and RunFrame asks for it when a job may
	// start.
	m_stNextChangeList = CSTime( 0 );
	return true;
}

bool CProductInfoSchedule::BInfoJobDue()
{
	return m_bInfoJobRequested || GTavokEngine().GetAppInfoCache().BNeedsRequest() ||
		GTavokEngine().GetPackageInfoCache().BNeedsRequest();
}

bool CProductInfoSchedule::BIsBusyFor( CBaseUser &user )
{
	// Work that is due counts as busy only if it could start now. During the pause after a
	// failure, or before the licenses arrive, the answer is false unless a job is running.
	return m_pRunningJob || ( BMayStartFor( user ) && ( BChangeListDue( user ) || BInfoJobDue() ) );
}

bool CProductInfoSchedule::BMayStartFor( CBaseUser &user ) const
{
	// The service grants access tokens by the licenses, so a person's requests wait until it has sent them.
	CUser *pUser = user.GetCUser();
	if ( pUser && user.GetTavokID().BIndividualAccount() && !pUser->GetLicenses().BHasReceivedLicenses() )
		return false;
	// One job runs at a time for all users, and m_stRetry holds every start back for a while after
	// a failure.
	return !m_pRunningJob && BCanReachService( user ) && m_stRetry.GetMicroSecsPassed() >= 0;
}

bool CProductInfoSchedule::BChangeListDue( CBaseUser &user ) const
{
	// BSendClientAppInfoUpdate can reset the first time whenever a host asks. The second time is
	// not reset by it, so requests in the older protocol keep their distance.
	return m_stNextChangeList.GetMicroSecsPassed() >= 0 &&
		( user.BUsePICS() || m_stNextOlderChangeList.GetMicroSecsPassed() >= 0 );
}

void CProductInfoSchedule::RunFrame( CBaseUser &user )
{
	if ( !BMayStartFor( user ) )
		return;
	// The change list goes first, because its answer decides which records the info job has to ask
	// for.
	if ( BChangeListDue( user ) )
		return RequestChangeList( user );
	if ( !BInfoJobDue() )
		return;

	// The newer protocol has one job for apps and packages. The older one has a job for each, and
	// the app job gets its turn only when no package needs a request.
	if ( user.BUsePICS() )
		user.StartJob( NewProductInfoUpdateJob( &user ) );
	else if ( GTavokEngine().GetPackageInfoCache().BNeedsRequest() )
		user.StartJob( NewPackageInfoUpdateJob( &user ) );
	else
		user.StartJob( NewAppInfoUpdateJob( &user ) );
}

void CProductInfoSchedule::RequestChangeList( CBaseUser &user )
{
	// Set before the outcome is known, so that a failed attempt is not repeated in every frame.
	m_stNextChangeList.SetToServerTimePlus( k_cMicroSecBetweenChangeLists );
	if ( user.BUsePICS() )
		user.StartJob( NewProductInfoChangesJob( &user ) );
	else if ( BSendAppInfoUpdate( user, true ) )
		m_stNextOlderChangeList.SetToServerTimePlus( k_cMicroSecBetweenOlderChangeLists );
}

// The delay outlasts the pause after a failure. Otherwise a change list that keeps failing would take every turn, and no
// info job would run.
void CProductInfoSchedule::RetryChangeListLater()
{
	// This makes sixty seconds against a pause of thirty, which leaves RunFrame about thirty
	// seconds in which it can reach the info jobs.
	m_stNextChangeList.SetToServerTimePlus( 2 * k_cMicroSecAfterFailure );
}

bool CProductInfoSchedule::BSendAppInfoUpdate( CBaseUser &user, bool bRequestChangelist )
{
	AppInfoLog(
		"BSendClientAppInfoUpdate: m_nLastChangeNumber %u, bRequestChangelist %u", m_unAppChangeNumber, bRequestChangelist );
	CProtoBufMsg< CMsgClientAppInfoUpdate > msg( k_EMsgClientAppInfoUpdate );
	msg.Body().set_last_changenumber( m_unAppChangeNumber );
	msg.Body().set_send_changelist( bRequestChangelist );
	return user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

void CProductInfoSchedule::RecvClientAppInfoChanges( const CMsgClientAppInfoChanges &changes )
{
	AppInfoLog( "RecvClientAppInfoChanges: m_nCurrentChangeNumber %u, m_cNumApps %u", changes.current_change_number(),
		changes.appids_size() );

	CAppInfoCache &apps = GTavokEngine().GetAppInfoCache();
	if ( changes.force_full_update() )
		apps.MarkAllOutOfDate();
	for ( AppId_t nAppID : changes.appids() )
		apps.MarkOutOfDate( nAppID );
	// Records that were asked for without success get another chance after each change list,
	// including those that the service did not know.
	apps.ClearTried();
	GTavokEngine().GetPackageInfoCache().ClearTried();

	// The job runs even if no app has changed, because its end stores the number.
	m_unAppChangeNumber = changes.current_change_number();
	m_bInfoJobRequested = true;
}

// A number is stored only once the cache file holds all changes up to it. The next logon asks for the later ones only.
void CProductInfoSchedule::YieldingSaveCaches( CBaseUser &user )
{
	CAppInfoCache &apps = GTavokEngine().GetAppInfoCache();
	// The save may pause the job, and news of a change can arrive meanwhile. BAllCurrent is
	// therefore tested after it, right before the number is stored.
	if ( apps.BYieldingSaveIfChanged() && apps.BAllCurrent() )
		StoreChangeNumber( user, k_pchAppChangeNumberKey, m_unAppChangeNumber );

	CPackageInfoCache &packages = GTavokEngine().GetPackageInfoCache();
	if ( packages.BSaveIfChanged() && packages.BAllCurrent() )
		StoreChangeNumber( user, k_pchPackageChangeNumberKey, m_unPackageChangeNumber );
}

CProductInfoJob::CProductInfoJob( CBaseUser *pUser, const char *pchName )
	: CBaseClientJob( pUser, pchName ), m_schedule( GTavokEngine().GetProductInfoSchedule() ),
	  m_apps( GTavokEngine().GetAppInfoCache() ), m_packages( GTavokEngine().GetPackageInfoCache() )
{
	// From here on BMayStartFor refuses further jobs. The destructor frees the place, also when
	// the job is deleted halfway.
	m_schedule.m_pRunningJob = this;
}

CProductInfoJob::~CProductInfoJob()
{
	m_schedule.m_pRunningJob = NULL;
}

bool CProductInfoJob::BSendRequest( IProtoBufMsg &msg )
{
	// The answer finds its way back to this job by this id.
	msg.SetSourceJobID( GetJobID() );
	if ( !m_pBaseUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg ) )
		m_eResult = k_EResultNoConnection;
	// Returns the state of the whole job, so a failure in an earlier step also gives false.
	return m_eResult == k_EResultOK;
}

bool CProductInfoJob::BYieldingWaitForResponse( IProtoBufMsg &msg, EMsg eExpected )
{
	IMsgNetPacket *pPacket = NULL;
	if ( !BYieldingWaitForMsg( &pPacket ) )
		m_eResult = k_EResultTimeout;
	else if ( pPacket->GetEMsg() != eExpected || pPacket->GetEMsgFormatType() != k_EMsgFormatTypeProtocolBuffer )
		m_eResult = k_EResultFail;
	else if ( msg.InitFromPacket( pPacket ); !msg.BIsValid() )
		m_eResult = k_EResultFail;

	// Also reached for a packet of the wrong type or with a damaged body, so each packet received
	// is released exactly once.
	if ( pPacket )
		ReleaseNetPacket( pPacket );
	return m_eResult == k_EResultOK;
}

bool CProductInfoJob::BYieldingRunClientJob()
{
	YieldingAskService();
	if ( m_eResult != k_EResultOK )
	{
		AppInfoLog( "%s failed: %s", GetName(), PchNameFromEResult( m_eResult ) );
		// Delays the next job of any kind, not just a repeat of this one.
		m_schedule.m_stRetry.SetToServerTimePlus( k_cMicroSecAfterFailure );
	}

	// Runs after a failure too, since answers that came before it may already have changed
	// records.
	m_schedule.YieldingSaveCaches( *m_pBaseUser );
	for ( AppId_t nAppID : m_vecChangedApps )
		GTavokEngine().PostCallbackToAllUsers( AppDataChanged_t{ nAppID } );
	// One evaluation covers all changed apps and packages, and it comes after the caches hold the
	// new info.
	if ( m_bPackagesChanged || !m_vecChangedApps.IsEmpty() )
		ForEachClientUser( []( CUser &user ) { user.GetAppManager().EvaluateAllApps(); } );
	// Comes after the callbacks for single apps, so a host hears of completion last.
	OnReported();

	// Pass false here. With true, the apps that the service does not know would be requested again and again.
	ForEachClientUser( []( CUser &user ) { user.GetLicenses().BCheckLicensesUpdated( false ); } );
	return m_eResult == k_EResultOK;
}

CInfoUpdateJob::CInfoUpdateJob( CBaseUser *pUser, const char *pchName, int nProducts ) : CProductInfoJob( pUser, pchName )
{
	// The records are claimed on construction: BeginRequest marks them as tried, so they are not
	// listed again unless UndoRequest gives them back.
	if ( nProducts & k_EProductsPackages )
		m_packages.BeginRequest( m_vecPackages );
	if ( nProducts & k_EProductsApps )
	{
		m_apps.BeginRequest( m_vecApps, m_vecRequestedApps );
		// Taking the flag down now means that a request made while this job runs raises it again
		// and gets a job of its own. A job for packages alone leaves it up for the app job.
		m_bRequestedByHost = std::exchange( m_schedule.m_bInfoJobRequested, false );
	}
}

CInfoUpdateJob::~CInfoUpdateJob()
{
	// A job that never reached OnReported was deleted early. Its apps, packages and the host's
	// request go back to the schedule as if it had not started.
	if ( m_bReported )
		return;

	UndoRequest();
	m_schedule.m_bInfoJobRequested |= m_bRequestedByHost;
}

void CInfoUpdateJob::UndoRequest()
{
	m_apps.UndoRequest( m_vecApps );
	m_packages.UndoRequest( m_vecPackages );
	// Undoing the tried mark is not enough for these, as their records may seem current and would
	// then not be listed.
	for ( AppId_t nAppID : m_vecRequestedApps )
		m_apps.MarkRequested( nAppID );
}

void CInfoUpdateJob::OnReported()
{
	// Set first, so that the destructor does not undo the request a second time.
	m_bReported = true;
	if ( m_eResult == k_EResultOK )
	{
		LogRequestedAppsWithoutInfo();
		m_schedule.m_cFailedInfoJobs = 0;
	}
	else
	{
		UndoRequest();
		m_schedule.m_cFailedInfoJobs++;
	}

	// A host does not wait for ever. The records that are out of date are still asked for.
	if ( m_schedule.m_cFailedInfoJobs == k_cMaxFailedInfoJobs )
	{
		// The count is of failures in a row, since a success resets it. Dropping the host's
		// requests here lets the test below pass, so the third failure is reported.
		m_schedule.m_cFailedInfoJobs = 0;
		m_schedule.m_bInfoJobRequested = false;
		m_apps.ClearRequested();
	}

	// Completion is held back while a host's request is open. If a requested app's job fails
	// twice, UndoRequest marks the app again and this returns; after the third failure the
	// callback goes out with the error.
	if ( m_apps.BHasRequestedApps() || m_schedule.m_bInfoJobRequested )
		return;

	const bool bLegacyChanged = GTavokEngine().GetLegacyLibrary().BHasCatalogueChanged();
	GTavokEngine().PostCallbackToAllUsers(
		AppInfoUpdateComplete_t{ m_eResult, uint32( m_vecChangedApps.Count() ), bLegacyChanged } );
}

// Apps that only the licenses name are left out: a large library would fill the log at each start.
void CInfoUpdateJob::LogRequestedAppsWithoutInfo() const
{
	for ( AppId_t nAppID : m_vecRequestedApps )
	{
		const CAppData &app = *m_apps.GetAppData( nAppID );
		if ( app.BIsUnknownToService() )
			AppInfoLog( "The service does not know app %u", nAppID );
		else if ( app.BHasFlag( k_EAppDataFlagTokenDenied ) )
			AppInfoLog( "The service gives this account no access token for app %u, only its public info", nAppID );
	}
}

CAppData *CInfoUpdateJob::EditAskedApp( AppId_t nAppID )
{
	// An answer about an app that this job did not ask for gives NULL and changes nothing. The
	// search relies on m_vecApps being in ascending order.
	return std::ranges::binary_search( m_vecApps, nAppID ) ? m_apps.EditAppData( nAppID ) : NULL;
}

CPackageInfo *CInfoUpdateJob::EditAskedPackage( PackageId_t unPackageID )
{
	return std::ranges::binary_search( m_vecPackages, unPackageID ) ? m_packages.EditPackageInfo( unPackageID ) : NULL;
}

void CInfoUpdateJob::OnPackageMetadata(
	PackageId_t unPackageID, uint32 unChangeNumber, const CSHA &sha, CUtlVector< uint32 > &vecDiffering )
{
	CPackageInfo *pPackage = EditAskedPackage( unPackageID );
	// A package with an equal digest is finished here. Only the others are collected, so that
	// their full info can be requested.
	if ( pPackage && !pPackage->BConfirm( unChangeNumber, sha ) )
		vecDiffering.AddToTail( unPackageID );
}

void CInfoUpdateJob::OnPackageInfo(
	PackageId_t unPackageID, uint32 unChangeNumber, const CSHA &sha, const std::string &strBuffer )
{
	CPackageInfo *pPackage = EditAskedPackage( unPackageID );
	// BYieldingRunClientJob later reads this flag to decide whether the users' apps must be
	// evaluated again.
	if ( pPackage && !strBuffer.empty() && pPackage->BReplaceFromBuffer( strBuffer, unChangeNumber, sha ) )
		m_bPackagesChanged = true;
	else
		AppInfoLog( "Ignoring the info of package %u, which is damaged or was not asked for", unPackageID );
}

// The caller has already tried to change the record and passes the outcome. The apps collected
// here get their callbacks once the caches have been saved.
void CInfoUpdateJob::OnAppInfo( AppId_t nAppID, bool bApplied )
{
	if ( bApplied )
		m_vecChangedApps.AddToTail( nAppID );
	else
		AppInfoLog( "Ignoring the info of app %u, which is damaged or was not asked for", nAppID );
}

void CInfoUpdateJob::OnUnknownApp( AppId_t nAppID )
{
	if ( CAppData *pApp = EditAskedApp( nAppID ) )
		pApp->SetUnknownToService();
}

void CInfoUpdateJob::OnUnknownPackage( PackageId_t unPackageID )
{
	if ( CPackageInfo *pPackage = EditAskedPackage( unPackageID ) )
		pPackage->SetUnknownToService();
}

CSHA CInfoUpdateJob::DigestFrom( const std::string &strBytes )
{
	// Bytes of the wrong length give the default digest. CAppData::BConfirm never accepts that as
	// a match, so the app's info counts as out of date.
	return strBytes.size() == sizeof( CSHA ) ? CSHA( reinterpret_cast< const uint8 * >( strBytes.data() ) ) : CSHA();
}

// Which apps need work, and in which order they get it.

#include "clientdll/apps/userappmanager.internal.h"

#include "clientdll/apps/info/userappinfo.h"

#include <algorithm>

// Turns the state of installed apps into an ordered list and feeds that list to a single update
// job. Evaluation marks an app whose mounted depots differ from its target build, a periodic
// refresh adds and drops entries to match those marks, and each frame either starts the first app
// that may start or checks that the running job still fits the list. When a job ends, its app is
// evaluated again before its entry is kept or removed.
static constexpr int64 k_cMicroSecBetweenRefreshes = 1'000'000;

static void CancelUpdateCommand( uintptr_t, CConCommandArgs &args, ConCommand * )
{
	const int32 nError = args.ArgAsInt( 1 );
	if ( nError < k_EAppUpdateErrorUnspecified || nError > k_EAppUpdateErrorInvalidPlatform )
		return Msg( "Usage: app_update_cancel <error from 1 to 29>\n" );

	// The manager may only be used on the main loop, so the cancel is queued there. The error is
	// captured by value because the lambda can run after this function has returned.
	GTavokEngine().RunOnMainLoop( [nError] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetAppManager().CancelUpdateJob( EAppUpdateError( nError ), "Canceled by UI" );
	} );
}
static ConCommand s_commandCancelUpdate( "app_update_cancel", CancelUpdateCommand, "<error> Cancels the running app update" );

static bool BNeedsWork( const CTavokClientApp &app )
{
	// A blocking state outweighs every reason for work: an app with both Update Required and
	// Update Paused gives false.
	return !app.BHasAnyState( k_EAppStateUninstalled | k_EAppStateLocked | k_EAppStateUpdatePaused ) &&
		( app.BHasAnyState( k_EAppStateUpdateRequired | k_unAppStatesOfDamage ) || app.BFullValidateOnNextUpdate() );
}

void CUserAppManager::EvaluateApp( AppId_t nAppID, const OwnedIDs_t *pvecOwned )
{
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	// While a job works on the app, its mounted depots are in flux, so the comparison has to wait.
	// A running backup is the exception and does not prevent it.
	if ( !pApp || !m_user.GetLicenses().BLicensesComplete() || !pApp->BHasAnyState( k_EAppStateFullyInstalled ) ||
		BHasUpdateJob( nAppID ) || pApp->BHasAnyState( k_unAppStatesOfJobs & ~k_EAppStateBackupRunning ) )
		return;

	// The info of an installed app is wanted even if no license names the app.
	GTavokEngine().GetAppInfoCache().GetAppData( nAppID );
	CUtlVector< DepotInfo_s > vecTarget;
	// An unknown target says nothing about the app, so Update Required stays as it was.
	if ( !BuildDepotDependency( nAppID, pApp->GetUserConfig(), &vecTarget, pvecOwned ) )
		return;

	const CUtlVector< DepotInfo_s > &vecMounted = pApp->GetMountedDepots();
	// The order of depots does not matter: mounted A, B matches target B, A. An update that has
	// started but not finished keeps the app due even if the lists match.
	if ( !std::ranges::is_permutation( vecTarget, vecMounted, &DepotInfo_s::BIsSameContent ) ||
		pApp->BHasAnyState( k_EAppStateUpdateStarted ) )
		pApp->ModifyStateFlags( k_EAppStateUpdateRequired, 0 );
	else if ( !pApp->BHasAnyState( k_unAppStatesOfDamage ) )
		pApp->ModifyStateFlags( 0, k_EAppStateUpdateRequired, k_EAppUpdateErrorNoError, true );
}

void CUserAppManager::EvaluateAllApps()
{
	if ( !m_user.GetLicenses().BLicensesComplete() )
		return;

	const OwnedIDs_t vecOwned = m_user.GetAppInfo().GetOwnedAppsAndDepots();
	for ( const auto &[nAppID, pApp] : Applications().GetApplications() )
		EvaluateApp( nAppID, &vecOwned );
}

void CUserAppManager::OnLicensesComplete()
{
	// Without a license a job fails, which would pause the update or forget the install that the other account has begun.
	const uint32 unAccountID = m_user.GetTavokID().BIndividualAccount() ? m_user.GetAccountID() : m_unAccountID;
	// A logon that is not an individual account keeps the former ID. So 0 to 7 keeps the schedule,
	// 7 to such a logon and back to 7 keeps it too, and 7 to 9 clears it.
	if ( const uint32 unFormer = std::exchange( m_unAccountID, unAccountID ); unFormer != 0 && unFormer != unAccountID )
	{
		m_vecSchedule.RemoveAll();
		m_mapLastDownloadError.RemoveAll();
	}
	EvaluateAllApps();
}

// Returns whether the app is updated without a request: the current account owns it, and its automatic updates are not turned
// off. An app of another account is updated when that account logs on. If the new build is unknown, the app still gets a job,
// because the job reports the reason.
bool CUserAppManager::BUpdatesAutomatically( const CTavokClientApp &app )
{
	const CUtlString strDisabled = GetAppConfigStoreKey( app.GetAppID(), "DisableAutoUpdate" );
	return GTavokEngine().GetConfigStore().GetInt( k_EConfigStoreInstall, strDisabled, 0 ) == 0 &&
		m_user.GetLicenses().BOwnsAppOrDepot( app.GetAppID() );
}

bool CUserAppManager::BMayStartUpdate( const CTavokClientApp &app )
{
	// These conditions can pass by themselves, unlike those of BNeedsWork. RefreshSchedule
	// therefore drops entries by BNeedsWork alone, and an app that waits for its next attempt or
	// for its game to end keeps its place.
	return BNeedsWork( app ) && app.BNextUpdateAttemptHasCome() && !app.BHasAnyState( k_unAppStatesOfJobs ) &&
		( !app.BHasAnyState( k_EAppStateAppRunning ) || app.BCanUpdateWhileRunning( &m_user ) );
}

int CUserAppManager::FindEntry( AppId_t nAppID ) const
{
	const ScheduleEntry_t *pEntry = std::ranges::find( m_vecSchedule, nAppID, &ScheduleEntry_t::m_nAppID );
	return pEntry != m_vecSchedule.end() ? pEntry - m_vecSchedule.begin() : -1;
}

void CUserAppManager::RemoveEntry( AppId_t nAppID )
{
	if ( const int iEntry = FindEntry( nAppID ); iEntry >= 0 )
		m_vecSchedule.Remove( iEntry );
}

// Moves the app to this position in the schedule, or adds it there. A position below 0 means the start, and one that is too
// large means the end.
void CUserAppManager::MoveEntry( AppId_t nAppID, int iTo )
{
	const int iFrom = FindEntry( nAppID );
	// The copy carries the legacy flag and the restore folder along to the new position.
	ScheduleEntry_t entry = iFrom >= 0 ? m_vecSchedule[iFrom] : ScheduleEntry_t{ nAppID };
	RemoveEntry( nAppID );
	// The position counts after the removal. In A, B, C, moving B down asks for 2, and inserting
	// at 2 into A, C gives A, C, B. Moving A up asks for -1, which becomes 0.
	m_vecSchedule.InsertBefore( std::clamp( iTo, 0, m_vecSchedule.Count() ), std::move( entry ) );
}

void CUserAppManager::PutFirst( CTavokClientApp &app )
{
	// An interrupted uninstall can leave Update Paused as the only bit. And if the build is not known, the host is waiting
	// for a job that tells why.
	const bool bDue =
		!app.BHasAnyState( k_EAppStateFullyInstalled ) || ( m_user.GetLicenses().BLicensesComplete() && !BHasBuild( app ) );
	app.ModifyStateFlags( bDue ? k_EAppStateUpdateRequired : 0, k_EAppStateUpdatePaused, k_EAppUpdateErrorNoError, true );
	app.SetNextUpdateAttempt( 0 );
	MoveEntry( app.GetAppID(), 0 );
}

bool CUserAppManager::ChangeAppPriority( AppId_t nAppID, EAppDownloadPriority ePriority )
{
	CTavokClientApp *pApp = FindInstalledApp( nAppID );
	if ( !pApp )
		return false;

	const int iEntry = FindEntry( nAppID );
	switch ( ePriority )
	{
	case k_EAppDownloadPriorityFirst:
		// This is the one priority that can add an app to the schedule; Up, Down and Last return
		// false for an app that is not in it.
		PutFirst( *pApp );
		return true;

	case k_EAppDownloadPriorityUp:
	case k_EAppDownloadPriorityDown:
		if ( iEntry >= 0 )
			MoveEntry( nAppID, ePriority == k_EAppDownloadPriorityUp ? iEntry - 1 : iEntry + 1 );
		return iEntry >= 0;

	case k_EAppDownloadPriorityLast:
		if ( iEntry >= 0 )
			MoveEntry( nAppID, m_vecSchedule.Count() );
		return iEntry >= 0;

	case k_EAppDownloadPriorityPaused:
		// The state and the entry change before the cancel. OnUpdateJobFinished then sees Update
		// Paused and does not keep the app, and CancelUpdateJobIfOutdated finds no entry, so it
		// does not cancel again for priority or restart.
		pApp->ModifyStateFlags( k_EAppStateUpdatePaused, 0 );
		RemoveEntry( nAppID );
		if ( BHasUpdateJob( nAppID ) )
			CancelUpdateJob( k_EAppUpdateErrorPaused, "No details" );
		return true;

	default:
		return false;
	}
}

bool CUserAppManager::SetDownloadingEnabled( bool bEnabled )
{
	// Only the flag changes here. The next RunFrame cancels a running job and starts no other
	// while it is false.
	m_bDownloadingEnabled = bEnabled;
	return true;
}

AppId_t CUserAppManager::GetNextAppToUpdate()
{
	for ( const ScheduleEntry_t &entry : m_vecSchedule )
	{
		// This test comes first because a running job's own state bits would make BMayStartUpdate
		// reject its app. With A before B and B's job running, the result is A as soon as A may
		// start, which is how a change of priority is noticed.
		if ( BHasUpdateJob( entry.m_nAppID ) )
			return entry.m_nAppID;
		if ( const CTavokClientApp *pApp = FindInstalledApp( entry.m_nAppID ); pApp && BMayStartUpdate( *pApp ) )
			return entry.m_nAppID;
	}
	return k_uAppIdInvalid;
}

void CUserAppManager::RunFrame()
{
	if ( m_stNextRefresh.GetMicroSecsPassed() >= 0 )
	{
		m_stNextRefresh.SetToServerTimePlus( k_cMicroSecBetweenRefreshes );
		Applications().SaveChangedApps();
		RefreshSchedule();
	}

	// A cancelled job still counts as running until it calls OnUpdateJobFinished, so two jobs
	// never overlap.
	if ( m_pUpdateJob )
		return CancelUpdateJobIfOutdated();
	if ( !m_bDownloadingEnabled || !m_user.GetLicenses().BLicensesComplete() )
		return;
	// With no job running, GetNextAppToUpdate only returns an app that it has just found
	// installed, so the pointer is not NULL. The entry is copied so that StartUpdateJob does not
	// hold a reference into a list that may change.
	if ( const AppId_t nAppID = GetNextAppToUpdate() )
		StartUpdateJob( *FindInstalledApp( nAppID ), ScheduleEntry_t( m_vecSchedule[FindEntry( nAppID )] ) );
}

void CUserAppManager::RefreshSchedule()
{
	// Going backwards keeps the remaining indexes valid when an entry is removed.
	for ( int i = m_vecSchedule.Count() - 1; i >= 0; i-- )
	{
		const CTavokClientApp *pApp = FindInstalledApp( m_vecSchedule[i].m_nAppID );
		if ( !BHasUpdateJob( m_vecSchedule[i].m_nAppID ) && ( !pApp || !BNeedsWork( *pApp ) ) )
			m_vecSchedule.Remove( i );
	}

	for ( const auto &[nAppID, pApp] : Applications().GetApplications() )
	{
		// Automatic updates join at the end, behind what has been asked for. FindEntry keeps each
		// app to one entry.
		if ( BMayStartUpdate( *pApp ) && FindEntry( nAppID ) < 0 && BUpdatesAutomatically( *pApp ) )
			m_vecSchedule.AddToTail( { nAppID } );
	}
}

void CUserAppManager::CancelUpdateJobIfOutdated()
{
	// The entry is missing after a pause, and then only disabled downloads cancel the job here. An
	// entry that differs from the job's copy, for example by a new restore folder, means that the
	// job runs with old settings and has to start again.
	const int iEntry = FindEntry( m_entryOfJob.m_nAppID );
	if ( !m_bDownloadingEnabled )
		CancelUpdateJob( k_EAppUpdateErrorSuspended, "Disabled" );
	else if ( iEntry >= 0 && GetNextAppToUpdate() != m_entryOfJob.m_nAppID )
		CancelUpdateJob( k_EAppUpdateErrorSuspended, "Priority" );
	else if ( iEntry >= 0 && m_vecSchedule[iEntry] != m_entryOfJob )
		CancelUpdateJob( k_EAppUpdateErrorSuspended, "Restart" );
}

void CUserAppManager::OnUpdateJobFinished( AppId_t nAppID )
{
	// The job is forgotten first, because EvaluateApp returns early while BHasUpdateJob holds for
	// the app.
	m_pUpdateJob = NULL;
	m_entryOfJob = {};
	EvaluateApp( nAppID );

	const uint32 unState = GetAppInstallState( nAppID );
	// An app that is no longer installed has state 0 here, so its entry goes as well.
	const bool bStays = ( unState & k_EAppStateUpdateRequired ) && !( unState & k_EAppStateUpdatePaused );
	if ( !bStays )
		RemoveEntry( nAppID );
	ContentLog( "Scheduler finished appID %u: %s", nAppID, bStays ? "leaving in schedule" : "removed from schedule" );
	Applications().SaveChangedApps();
}

bool CUserAppManager::BShouldReportUpdateResult( AppId_t nAppID, EAppUpdateError eResult, uint64 cubDownloaded )
{
	if ( eResult == k_EAppUpdateErrorNoError )
		return true;
	// The exchange is evaluated first, so the new error is recorded whatever the byte count. After
	// one failure, the same error with 0 bytes gives false, but with 1 byte, or with another
	// error, it gives true.
	return std::exchange( m_mapLastDownloadError.FindOrInsert( nAppID ), eResult ) != eResult || cubDownloaded != 0;
}

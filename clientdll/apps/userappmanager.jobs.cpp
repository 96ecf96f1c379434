// Everything that creates an update or uninstall job, or calls one.

#include "clientdll/apps/update/appuninstalljob.h"
#include "clientdll/apps/update/clientjobupdatedepots.h"
#include "clientdll/apps/userappmanager.internal.h"

// Creates the update and uninstall jobs and passes outside requests on to the running update job.
// The job and its schedule entry are both stored before StartJob, so that whatever the job calls
// at its start already finds it through BHasUpdateJob. The calls for files from retail discs reach
// the job only if it belongs to the named app.
void CUserAppManager::StartUpdateJob( CTavokClientApp &app, const ScheduleEntry_t &entry )
{
	app.WriteAppState();
	m_entryOfJob = entry;
	m_pUpdateJob = new CAppUpdateDepotsJob( m_user, app, entry.m_bLegacy, entry.m_strRestoreFolder );
	m_pUpdateJob->StartJob();
}

void CUserAppManager::CancelUpdateJob( EAppUpdateError eError, const char *pchDetails )
{
	if ( m_pUpdateJob )
		m_pUpdateJob->Cancel( eError, pchDetails );
}

void CUserAppManager::RefreshUpdateProgress( CTavokClientApp &app )
{
	// The job pointer is used without a check, so callers must first make sure that BHasUpdateJob
	// holds for this app.
	app.SetUpdateProgress( m_pUpdateJob->GetUpdateProgress() );
}

EAppUpdateError CUserAppManager::StartUninstallJob( CTavokClientApp &app, bool bRemoveInstallFolder )
{
	( new CAppUninstallJob( m_user, app, bRemoveInstallFolder ) )->StartJob();
	return k_EAppUpdateErrorNoError;
}

bool CUserAppManager::BNeedsFile( AppId_t nAppID, const char *pchFile, uint64 cubFile, DepotId_t unDepotID )
{
	AssertMsg( BHasUpdateJob( nAppID ), "CUserAppManager::BNeedsFile called out of order" );
	return BHasUpdateJob( nAppID ) && m_pUpdateJob->BNeedsFile( pchFile, cubFile, unDepotID );
}

bool CUserAppManager::BAddFileOnDisk( AppId_t nAppID, const char *pchFile, uint64 cubFile, DepotId_t unDepotID, SHADigest_t sha )
{
	AssertMsg( BHasUpdateJob( nAppID ), "CUserAppManager::AddFile called out of order" );
	return BHasUpdateJob( nAppID ) && m_pUpdateJob->BAddFileOnDisk( pchFile, cubFile, unDepotID, CSHA( sha.m_rgubDigest ) );
}

uint64 CUserAppManager::FinishAddingFiles( AppId_t nAppID )
{
	AssertMsg( BHasUpdateJob( nAppID ), "CUserAppManager::FinishAddingFiles called out of order" );
	// Without a job for this app the result is 0, and a job of another app keeps waiting for its
	// own files.
	return BHasUpdateJob( nAppID ) ? m_pUpdateJob->EndWaitForRetailInstallFiles() : 0;
}

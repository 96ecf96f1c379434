// Starts and cancels the one backup job of a user. The job's destructor calls OnBackupJobFinished.

#include "clientdll/apps/backup/clientjobbuildchunkstore.h"
#include "clientdll/apps/userappmanager.internal.h"

// After a return of false the job has been deleted, so the caller must not touch its pointer
// again.
static bool BStartOrDelete( CBackupAppJob *pJob, bool bInitialized )
{
	if ( bInitialized )
		pJob->StartJob();
	else
		CJob::DeleteJob( pJob );
	return bInitialized;
}

bool CUserAppManager::BuildBackup( AppId_t nAppID, uint64 cubDisk, const char *pchFolder )
{
	if ( m_pBackupJob )
		return false;
	m_pBackupJob = new CBackupAppJob( &m_user );
	// The init is an argument, so it has finished before BStartOrDelete decides between starting
	// and deleting the job.
	return BStartOrDelete(
		m_pBackupJob, m_pBackupJob->BInitBackup( Applications().GetApplication( nAppID ), cubDisk, pchFolder ) );
}

bool CUserAppManager::BuildInstaller(
	const char *pchProjectFile, const char *pchFolder, const char *pchBranch, const char *pchPassword )
{
	if ( m_pBackupJob )
		return false;
	m_pBackupJob = new CBackupAppJob( &m_user );
	return BStartOrDelete( m_pBackupJob, m_pBackupJob->BInitInstaller( pchProjectFile, pchFolder, pchBranch, pchPassword ) );
}

bool CUserAppManager::CancelBackup()
{
	CancelBackupJob( k_EResultCanceled );
	// True means that a job still exists after the request. It has been told to stop, but it has
	// not ended, and until then no new backup can begin.
	return m_pBackupJob != NULL;
}

void CUserAppManager::CancelBackupJob( EResult eResult )
{
	if ( m_pBackupJob )
		m_pBackupJob->Cancel( eResult );
}

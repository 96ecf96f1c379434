// Methods whose work belongs to the backup job, which this library does not have.

#include "clientdll/apps/userappmanager.h"

bool CUserAppManager::BuildBackup( AppId_t, uint64, const char * )
{
	return false;
}

bool CUserAppManager::BuildInstaller( const char *, const char *, const char *, const char * )
{
	return false;
}

bool CUserAppManager::CancelBackup()
{
	return false;
}

void CUserAppManager::CancelBackupJob( EResult ) {}

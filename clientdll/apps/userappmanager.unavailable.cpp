// Methods whose work belongs to the update, uninstall and backup jobs, which this library does not have.

#include "clientdll/apps/userappmanager.h"

void CUserAppManager::StartUpdateJob( CTavokClientApp &, const ScheduleEntry_t & ) {}

void CUserAppManager::CancelUpdateJob( EAppUpdateError, const char * ) {}

void CUserAppManager::RefreshUpdateProgress( CTavokClientApp & ) {}

EAppUpdateError CUserAppManager::StartUninstallJob( CTavokClientApp &, bool )
{
	return k_EAppUpdateErrorUnspecified;
}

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

bool CUserAppManager::BNeedsFile( AppId_t, const char *, uint64, DepotId_t )
{
	return false;
}

bool CUserAppManager::BAddFileOnDisk( AppId_t, const char *, uint64, DepotId_t, SHADigest_t )
{
	return false;
}

uint64 CUserAppManager::FinishAddingFiles( AppId_t )
{
	return 0;
}

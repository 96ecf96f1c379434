#include "clientdll/apps/installscriptmanager.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/applog.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/engine/tavokengine.h"
#include "common/ipc/tavokservice.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"

#include <algorithm>

bool CInstallScriptManager::BRunInstallScripts( std::span< const AppId_t > apps )
{
	return std::ranges::all_of( apps, BRunInstallScript );
}

bool CInstallScriptManager::BRunInstallScript( AppId_t nAppID )
{
	const CAppData *pAppData = GTavokEngine().GetAppInfoCache().FindAppData( nAppID );
	const char *pchName = pAppData ? pAppData->GetString( k_EAppInfoSectionInstall, "InstallScript" ) : "";
	if ( !*pchName )
		return true;

	CUtlString strFolder;
	CUtlString strPath;
	CUtlBuffer bufScript;
	if ( GTavokEngine().GetApplicationManager().GetAppInstallFolder( nAppID, &strFolder ) )
		strPath = FindInsideFolder( strFolder, pchName );
	if ( strPath.IsEmpty() || !BLoadFileIntoBuffer( strPath, bufScript, true ) )
	{
		ContentLog( "AppID %u has no install script \"%s\" in its folder", nAppID, pchName );
		return false;
	}

	IClientInstallUtils *pInstallUtils = GetTavokService()->GetInstallUtils();
	return pInstallUtils && pInstallUtils->AddInstallScriptToWhiteList( strPath, CUtlString( bufScript.PeekRemaining() ) ) != 0;
}

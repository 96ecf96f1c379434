// From a cloud file's app, root and name to its path on this machine.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/settings/clientdirectories.h"
#include "core0/pathtools.h"
#include "core0/system.h"
#include "core1/KeyValues.h"
#include "core1/fileio.h"

// Whether a rule of "rootoverrides" is meant for this machine's operating system.
static bool BRuleMatchesOS( KeyValues &rule, AppId_t nAppID )
{
	const EOSType eTarget = EOSTypeFromName( rule.GetString( "os" ) );
	AssertAsOrReturn( eTarget != k_EOSTypeUnknown, "k_eOSUnknown != osTypeTarget", false );

	const std::string_view compare = rule.GetString( "oscompare", "=" );
	if ( compare == "=" )
		return OSTypesAreCompatible( GetOSType(), eTarget );
	if ( compare == "<" )
		return GetOSType() < eTarget && GetPlatformFromOS( GetOSType() ) == GetPlatformFromOS( eTarget );

	AssertMsg( false, "Bad oscompare value for app %u", nAppID );
	return false;
}

// Without a rule, the result is the root itself.
CUserRemoteStorage::FileRootOverride_t &CUserRemoteStorage::GetFileRootOverride( AppId_t nAppID, ERemoteStorageFileRoot eRoot )
{
	if ( FileRootOverride_t *pKnown = m_mapFileRootOverrides.FindElement( AppRoot_t( nAppID, eRoot ) ) )
		return *pKnown;

	FileRootOverride_t &result = m_mapFileRootOverrides.Element( m_mapFileRootOverrides.Insert( { nAppID, eRoot }, { eRoot } ) );
	const KeyValues *pSection = GTavokEngine().GetAppInfoCache().FindSection( nAppID, k_EAppInfoSectionUFS );
	const KeyValues *pRules = pSection && eRoot != k_ERemoteStorageFileRootDefault ? pSection->FindKey( "rootoverrides" ) : NULL;
	for ( KeyValues *pRule = pRules ? pRules->GetFirstSectionKey() : NULL; pRule; pRule = pRule->GetNextSectionKey() )
	{
		if ( ERemoteStorageFileRootFromName( pRule->GetString( "root" ) ) != eRoot || !BRuleMatchesOS( *pRule, nAppID ) )
			continue;

		const ERemoteStorageFileRoot eOverrideRoot = ERemoteStorageFileRootFromName( pRule->GetString( "useinstead" ) );
		Assert( k_ERemoteStorageFileRootInvalid != eOverrideRoot );
		if ( eOverrideRoot != k_ERemoteStorageFileRootInvalid )
			return result = { eOverrideRoot, pRule->GetString( "addpath" ) };
	}
	return result;
}

static bool BGetInstallFolder( CUser &user, AppId_t nAppID, CUtlString *psPath )
{
	char rgchFolder[MAX_UNICODE_PATH_IN_UTF8];
	const bool bKnown = user.GetAppManager().GetAppInstallDir( nAppID, rgchFolder, sizeof( rgchFolder ) ) > 1 ||
		user.GetAppInfo().GetUserAppConfigValue( nAppID, "appinstalldir", rgchFolder, sizeof( rgchFolder ) ) > 1;
	AssertAsOrReturn( bKnown, "Could not get the install directory", false );
	*psPath = rgchFolder;
	return true;
}

bool CUserRemoteStorage::BGetRootPath( AppId_t nAppID, ERemoteStorageFileRoot eRoot, CUtlString *psPath )
{
	switch ( eRoot )
	{
	case k_ERemoteStorageFileRootDefault:
		if ( GetOSType() == k_EOSTypePS3 )
			psPath->Format( "%s/tavok/remote", GetCacheBaseFolder() );
		else if ( nAppID != k_uAppIdInvalid )
			psPath->Format( "%s/userdata/%u/%u/remote", GetUserBaseFolder(), GetAccountID(), nAppID );
		else
			psPath->Format( "%s/userdata/%u", GetUserBaseFolder(), GetAccountID() );
		return true;

	case k_ERemoteStorageFileRootGameInstall:
		return BGetInstallFolder( m_user, nAppID, psPath );

	case k_ERemoteStorageFileRootTavokUserBaseStorage:
		*psPath = GetUserBaseFolder();
		return true;

	// Many games keep their files under these three, so they are no reason for an assertion.
	case k_ERemoteStorageFileRootWinMyDocuments:
	case k_ERemoteStorageFileRootWinAppDataLocal:
	case k_ERemoteStorageFileRootWinAppDataRoaming:
		Msg( "Attempting to use a Windows only path root on non-Windows platform for game %u\n", nAppID );
		return false;

	case k_ERemoteStorageFileRootWinSavedGames:
	case k_ERemoteStorageFileRootWinProgramData:
	case k_ERemoteStorageFileRootWinAppDataLocalLow:
		AssertMsg( false, "Attempting to use a Windows only path root on non-Windows platform for game %u", nAppID );
		return false;

	case k_ERemoteStorageFileRootMacHome:
	case k_ERemoteStorageFileRootMacAppSupport:
	case k_ERemoteStorageFileRootMacDocuments:
	case k_ERemoteStorageFileRootTavokCloudDocuments:
	case k_ERemoteStorageFileRootMacCaches:
		AssertMsg( false, "Attempting to use a OSX only path root on non-OSX platform for game %u", nAppID );
		return false;

	default:
		AssertMsg( false, "Invalid eFileRoot" );
		return false;
	}
}

bool CUserRemoteStorage::BResolvePath( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, CUtlString *psPath )
{
	psPath->Clear();
	const AppRoot_t appRoot( GetRemoteStorageAppID( nAppID ), eRoot );
	FileRootOverride_t &root = GetFileRootOverride( appRoot.first, eRoot );
	if ( root.m_bMissing )
		return false;

	int iFolder = m_mapCachedPathRoots.Find( appRoot );
	if ( iFolder == m_mapCachedPathRoots.InvalidIndex() )
	{
		CUtlString sFolder;
		if ( !BGetRootPath( appRoot.first, root.m_eRoot, &sFolder ) )
		{
			root.m_bMissing = root.m_eRoot != k_ERemoteStorageFileRootGameInstall;  // a game can be installed later
			return false;
		}
		iFolder = m_mapCachedPathRoots.Insert( appRoot, std::move( sFolder ) );
	}

	CUtlStringBuilder sPath( "%s%s%s/%s", m_mapCachedPathRoots.Element( iFolder ).Get(), root.m_sPath.IsEmpty() ? "" : "/",
		root.m_sPath.Get(), pchFile ? pchFile : "" );
	if ( sPath.HasError() )
		return false;
	Q_FixSlashes( sPath.Access() );
	*psPath = sPath.Get();
	return true;
}

bool CUserRemoteStorage::BResolvePath( const RemoteFileCacheKey_t &key, CUtlString *psPath )
{
	return BResolvePath( key.m_nAppID, key.m_eFileRoot, key.m_sFileName.Get(), psPath );
}

bool CUserRemoteStorage::BIsOnDisk( const RemoteFileCacheKey_t &key )
{
	CUtlString sPath;
	return BResolvePath( key, &sPath ) && BFileExists( sPath );
}

bool CUserRemoteStorage::ResolvePath(
	AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, char *pchPath, int32 cchPath )
{
	CUtlString sPath;
	const bool bResolved = BResolvePath( nAppID, eRoot, pchFile, &sPath );
	Q_strncpy( pchPath, sPath, cchPath );
	return bResolved;
}

bool CUserRemoteStorage::DeleteLocalFile( const RemoteFileCacheKey_t &key )
{
	CUtlString sPath;
	if ( !BResolvePath( key, &sPath ) || !BDeleteFile( sPath ) )
		return false;
	if ( key.m_eFileRoot != k_ERemoteStorageFileRootDefault )
		return true;

	// One folder for each slash in the name. Removing fails at the first one that is not empty.
	std::string_view folder = sPath.Get();
	for ( int cFolders = std::ranges::count( std::string_view( key.m_sFileName.Get() ), '/' ); cFolders > 0; cFolders-- )
	{
		folder = folder.substr( 0, folder.rfind( '/' ) );
		if ( !BRemoveDirectory( CUtlString( folder ) ) )
			break;
	}
	return true;
}

ERemoteStorageFileRoot CUserRemoteStorage::ERemoteStorageFileRootFromName( const char *pchName )
{
	return ::ERemoteStorageFileRootFromName( pchName ? pchName : "" );
}

const char *CUserRemoteStorage::PchNameFromERemoteStorageFileRoot( ERemoteStorageFileRoot eRoot )
{
	return ::PchNameFromERemoteStorageFileRoot( eRoot );
}

bool CUserRemoteStorage::BIsConsole() const
{
	return m_user.GetCMInterface().GetOSType() == k_EOSTypePS3;
}

ERemoteStoragePlatform CUserRemoteStorage::GetLocalStoragePlatform() const
{
	const EOSType eOSType = m_user.GetCMInterface().GetOSType();
	if ( eOSType == k_EOSTypePS3 )
		return k_ERemoteStoragePlatformPS3;
	if ( OSTypesAreCompatible( eOSType, k_EOSTypeWindows ) )
		return k_ERemoteStoragePlatformWindows;
	if ( OSTypesAreCompatible( eOSType, k_EOSTypeMacOS ) )
		return k_ERemoteStoragePlatformMacOS;
	if ( OSTypesAreCompatible( eOSType, k_EOSTypeLinux ) )
		return k_ERemoteStoragePlatformLinux;

	AssertMsg( false, "Unsupported storage platform" );
	return k_ERemoteStoragePlatformNone;
}

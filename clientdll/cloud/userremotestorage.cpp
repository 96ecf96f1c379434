// The component's life, its settings and its records.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/cloud/ClientJobRemoteStorageSync.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/userworkshop.h"
#include "common/jobs/jobthread.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/deployment.h"
#include "common/settings/registry.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "public/rtime.h"

static constexpr char k_szCloudEnabledKey[] = "Software\\Zorvo\\Tavok\\CloudEnabled";

static CFormatBuffer< 64 > AppCloudEnabledKey( AppId_t nAppID )
{
	return CFormatBuffer< 64 >( "Software\\Zorvo\\Tavok\\apps\\%u\\cloudenabled", nAppID );
}

CUserRemoteStorage::CUserRemoteStorage( CUser &user )
	: CUserPart( user ), m_user( user ),
	  m_CallbackServersDisconnected( user.GetHTavokUser(), this, &CUserRemoteStorage::OnTavokServersDisconnected ),
	  m_CallbackAppDataChanged( user.GetHTavokUser(), this, &CUserRemoteStorage::OnAppDataChanged )
{
	m_user.GetConfigStore().SetRemoteStorage( this );
}

CUserRemoteStorage::~CUserRemoteStorage()
{
	AbortSyncJob();
	CancelFileWriteStreams( k_uAppIdInvalid );
	m_user.GetConfigStore().SetRemoteStorage( NULL );
}

void CUserRemoteStorage::OnAccountChanged( CTavokID )
{
	AbortSyncJob();
	CancelFileWriteStreams( k_uAppIdInvalid );
	m_mapRemoteFileCacheData.Purge();
	m_mapCachedPathRoots.Purge();
	m_mapQueuedAppCommands.Purge();
	m_mapRedirectedAppIDs.Purge();
	m_bScreenshotSyncStatusKnown = false;
}

void CUserRemoteStorage::LoadAccount()
{
	LoadLocalFileInfoCache( g_AppIDClient.GetInt() );  // for the roaming store, which can be used as soon as the id is known
}

void CUserRemoteStorage::Shutdown()
{
	NoteTransfers();
	AbortSyncJob();  // it may hold the file of the roaming store
}

// Another person's logon, or the end of the client, will cut the job off.
void CUserRemoteStorage::NoteTransfers()
{
	if ( CClientJobRemoteStorageSync *pJob = GetSyncJob() )
		pJob->NoteTransfers();
}

CUserWorkshop &CUserRemoteStorage::GetWorkshop() const
{
	return m_user.GetWorkshop();
}

CSubscribedFileManager &CUserRemoteStorage::GetSubscribedFileManager() const
{
	return GetWorkshop().GetSubscribedFileManager();
}

uint32 CUserRemoteStorage::GetAccountID() const
{
	return GetAccount().IsValid() ? GetAccount().GetAccountID() : m_user.GetAccountID();
}

void CUserRemoteStorage::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUserRemoteStorage", this, pchName );
	ValidateOwned( m_mapRemoteFileCacheData );
	ValidateStreams( validator );
	ValidateOwned( m_mapFileRootOverrides, m_mapCachedPathRoots, m_mapQueuedAppCommands, m_mapRedirectedAppIDs );
}

// Another machine may change the cloud while this one is away.
void CUserRemoteStorage::OnTavokServersDisconnected( TavokServersDisconnected_t *pDisconnected )
{
	// The person plays on at another machine. A late upload or deletion from here must not replace what that one stores.
	if ( CClientJobRemoteStorageSync *pJob = GetSyncJob(); pJob && pDisconnected->m_eResult == k_EResultLoggedInElsewhere )
		pJob->StopTransfers();
	for ( auto &[nAppID, appData] : m_mapRemoteFileCacheData )
		appData.m_bFileListReceived = false;
	m_bScreenshotSyncStatusKnown = false;
}

void CUserRemoteStorage::OnAppDataChanged( AppDataChanged_t *pChanged )
{
	auto RemoveRootsOfApp = [pChanged]( auto &map ) {
		for ( int i : map.Indices() )
		{
			if ( map.Key( i ).first == pChanged->m_nAppID )
				map.RemoveAt( i );
		}
	};
	RemoveRootsOfApp( m_mapFileRootOverrides );
	RemoveRootsOfApp( m_mapCachedPathRoots );
}

void CUserRemoteStorage::PostCloudCallback( AppId_t nAppID, const CTavokCallback &callback )
{
	// The pipes of app 0 are those of the user interface.
	m_user.PostCallbackToUI( callback );
	if ( nAppID != k_uAppIdInvalid && !BIsClientUIAppID( nAppID ) )
		m_user.PostCallbackToApp( nAppID, callback );
}

int64 CUserRemoteStorage::CSecServerAhead()
{
	return int64( GTavokEngine().GetServerRealTime() ) - CRTime::RTime32TimeCur();
}

bool CUserRemoteStorage::BResolveCallingApp( AppId_t *pnAppID )
{
	if ( *pnAppID != k_uAppIdInvalid )
		return true;

	*pnAppID = GTavokEngine().GetAppIDForCurrentPipe();
	return !BIsReservedClientAppID( *pnAppID );
}

bool CUserRemoteStorage::IsCloudEnabledForAccount()
{
	// The value is read as a string, because the getter for numbers cannot tell 0 from a missing value.
	char rgchCafeSwitch[16];
	if ( m_user.GetLicenses().BIsCyberCafe() &&
		BGetRegistryValueStr( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok\\Cafe", "CloudEnabled", rgchCafeSwitch,
			sizeof( rgchCafeSwitch ) ) &&
		Q_atoi( rgchCafeSwitch ) == 0 )
		return false;

	return m_user.GetConfigStore().GetBool( k_EConfigStoreUserRoaming, k_szCloudEnabledKey, true );
}

void CUserRemoteStorage::SetCloudEnabledForAccount( bool bEnabled )
{
	m_user.GetConfigStore().SetBool( k_EConfigStoreUserRoaming, k_szCloudEnabledKey, bEnabled );
}

bool CUserRemoteStorage::IsCloudEnabledForApp( AppId_t nAppID )
{
	return BResolveCallingApp( &nAppID ) &&
		m_user.GetConfigStore().GetBool( k_EConfigStoreUserRoaming, AppCloudEnabledKey( nAppID ), true );
}

void CUserRemoteStorage::SetCloudEnabledForApp( AppId_t nAppID, bool bEnabled )
{
	if ( BResolveCallingApp( &nAppID ) )
		m_user.GetConfigStore().SetBool( k_EConfigStoreUserRoaming, AppCloudEnabledKey( nAppID ), bEnabled );
}

// Reads a number from the app's info. Returns more than 0 if the key is there, 0 if it is not, and less than 0 if the app
// has no info. The number is 0 in the last two cases.
int32 CUserRemoteStorage::GetCloudSetting( AppId_t nAppID, const char *pchKey, int64 *pnValue ) const
{
	char rgchValue[16];
	const int32 cchValue = m_user.GetAppInfo().GetAppData( nAppID, pchKey, rgchValue, sizeof( rgchValue ) );
	*pnValue = cchValue > 0 ? Q_strtoi64( rgchValue, NULL, 10 ) : 0;
	return cchValue;
}

AppId_t CUserRemoteStorage::GetRemoteStorageAppID( AppId_t nAppID ) const
{
	int64 nRedirect;
	return GetCloudSetting( nAppID, "ufs/appidredirect", &nRedirect ) > 0 ? AppId_t( nRedirect ) : nAppID;
}

bool CUserRemoteStorage::GetQuota( AppId_t nAppID, uint32 *pcubTotal, uint32 *pcubAvailable )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return false;

	int32 cubTotal;
	int64 cubAvailable;
	LoadAppData( nAppID );
	const bool bHasQuota = GetQuotaInternal( nAppID, &cubTotal, &cubAvailable );
	*pcubTotal = cubTotal;
	*pcubAvailable = std::max< int64 >( cubAvailable, INT32_MIN );
	return bHasQuota;
}

bool CUserRemoteStorage::GetQuotaInternal( AppId_t nAppID, int32 *pcubTotal, int64 *pcubAvailable )
{
	*pcubAvailable = *pcubTotal = 0;
	int64 cubQuota, cubLimitedQuota;
	if ( GetCloudSetting( nAppID, "ufs/quota", &cubQuota ) <= 0 )
		return false;
	if ( m_user.BIsAccountLimited() && GetCloudSetting( nAppID, "ufs/limiteduserquota", &cubLimitedQuota ) > 0 )
		cubQuota = cubLimitedQuota;

	*pcubAvailable = *pcubTotal = std::clamp< int64 >( cubQuota, INT32_MIN, INT32_MAX );
	if ( const RemoteFileAppData_t *pAppData = GetAppData( nAppID ) )
	{
		for ( const RemoteFileCacheData_t &file : pAppData->m_files )
			*pcubAvailable -= file.CubQuotaUsed();
	}
	return true;
}

RemoteFileAppData_t *CUserRemoteStorage::GetAppData( AppId_t nAppID )
{
	return m_mapRemoteFileCacheData.FindElement( GetRemoteStorageAppID( nAppID ) );
}

RemoteFileAppData_t &CUserRemoteStorage::GetOrCreateAppData( AppId_t nAppID )
{
	return m_mapRemoteFileCacheData.FindOrInsert( GetRemoteStorageAppID( nAppID ) );
}

RemoteFileAppData_t *CUserRemoteStorage::LoadAppData( AppId_t nAppID )
{
	if ( RemoteFileAppData_t *pAppData = GetAppData( nAppID ) )
		return pAppData;

	CRemoteFileList files;
	if ( BIsConsole() || BIsClientLogsAppID( nAppID ) ||
		!files.BReadFile( GetRemoteStorageAppID( nAppID ), GetRemoteCacheFilePath( nAppID ) ) )
		return NULL;

	// Reading files would hold up the main loop. The next synchronization reads those that have changed.
	constexpr bool k_bReadContent = false, k_bFileListReceived = false;
	RemoteFileAppData_t &appData = GetOrCreateAppData( nAppID );
	for ( RemoteFileCacheData_t &file : files )
	{
		CUtlString sPath;
		if ( !BResolvePath( file, &sPath ) ||
			BValidateFile( &file, sPath, k_bReadContent, k_bFileListReceived, CSecServerAhead() ) )
			appData.m_files.AddIfAbsent( std::move( file ) );
	}
	return &appData;
}

RemoteFileCacheData_t *CUserRemoteStorage::GetRemoteFileCacheData( const RemoteFileCacheKey_t &key )
{
	RemoteFileAppData_t *pAppData = LoadAppData( key.m_nAppID );
	return pAppData ? pAppData->m_files.Find( key ) : NULL;
}

// A new record has only its key.
RemoteFileCacheData_t &CUserRemoteStorage::FindOrAddRecord( const RemoteFileCacheKey_t &key )
{
	LoadAppData( key.m_nAppID );
	return GetOrCreateAppData( key.m_nAppID )
		.m_files.AddIfAbsent( { { GetRemoteStorageAppID( key.m_nAppID ), key.m_eFileRoot, key.m_sFileName } } );
}

RemoteFileCacheData_t &CUserRemoteStorage::YieldingGetOrCreateRemoteFileCacheData( const RemoteFileCacheKey_t &key )
{
	if ( RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key ) )
		return *pFile;

	struct LocalFile_t
	{
		CUtlString m_sPath;
		RemoteFileCacheData_t m_file;
	};
	CJobLocal< std::unique_ptr< LocalFile_t > > pOwned( new LocalFile_t );
	LocalFile_t *pLocal = pOwned->get();

	const bool bOnDisk = BResolvePath( key, &pLocal->m_sPath ) && BFileExists( pLocal->m_sPath ) &&
		BYieldingRunOnThread( [pLocal] { return BDescribeLocalFile( pLocal->m_sPath, &pLocal->m_file ); } );

	// A game may have written the file meanwhile.
	if ( RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key ) )
		return *pFile;

	RemoteFileCacheData_t &file = FindOrAddRecord( key );
	if ( bOnDisk )
	{
		file.m_shaFile = pLocal->m_file.m_shaFile;
		file.m_unFileSize = pLocal->m_file.m_unFileSize;
		file.m_LocalTimeStamp = pLocal->m_file.m_LocalTimeStamp;
		file.m_TimeStamp = file.m_LocalTimeStamp + CSecServerAhead();
		file.m_eSyncState = k_ERemoteFileSyncStateNeedsUpload;
	}
	return file;
}

void CUserRemoteStorage::RemoveRemoteFileCacheData( const RemoteFileCacheKey_t &key )
{
	if ( RemoteFileAppData_t *pAppData = GetAppData( key.m_nAppID ) )
		pAppData->m_files.Remove( key );
}

CUtlString CUserRemoteStorage::GetRemoteCacheFilePath( AppId_t nAppID ) const
{
	CUtlString sPath;
	sPath.Format( "%s/userdata/%u/%u/remotecache.vdf", GetUserBaseFolder(), GetAccountID(), GetRemoteStorageAppID( nAppID ) );
	return sPath;
}

void CUserRemoteStorage::WriteRemoteCacheFile( AppId_t nAppID )
{
	const RemoteFileAppData_t *pAppData = GetAppData( nAppID );
	if ( !pAppData || BIsConsole() || BIsClientLogsAppID( nAppID ) )
		return;

	const CUtlString sPath = GetRemoteCacheFilePath( nAppID );
	CUtlBuffer bufText( 0, 1024, CUtlBuffer::TEXT_BUFFER );
	if ( ( pAppData->m_files.Count() > 0 || BFileExists( sPath ) ) && pAppData->m_files.BWriteText( nAppID, bufText ) )
		std::ignore = BReplaceCloudFile( bufText, sPath );
}

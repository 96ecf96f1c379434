// Loading and saving the stores. A file is read into a new tree, which takes the old one's place only when it has parsed.

#include "clientdll/engine/config/configstore.h"

#include "clientdll/engine/config/configtree.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "common/log/logger.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/folderlock.h"
#include "core1/utlbuffer.h"
#include "core1/zprofscope.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/configstore.h"

#include <limits.h>

#define LogConfig( ... ) CLogger::Log( k_ELogGroupClient, k_ESpewMessage, 2, 2, __VA_ARGS__ )

namespace
{
constexpr EConfigStore k_rgeStores[] = { k_EConfigStoreInstall, k_EConfigStoreUserRoaming, k_EConfigStoreUserLocal };
constexpr char k_szRoamingFile[] = "sharedconfig.vdf";
constexpr int64 k_cMicroSecRetry = 10'000'000;
constexpr int64 k_cMicroSecUntilSyncHasEnded = 500'000;

struct StoreNames_t
{
	const char *m_pchRoot;
	const char *m_pchFile;
	const char *m_pchLoadScope;
};

const StoreNames_t &NamesOf( EConfigStore eStore )
{
	static constexpr StoreNames_t k_rgNames[] = {
		{ "InstallConfigStore", "config.vdf", "CConfigStore::BEnsureInitialized - Current Install" },
		{ "UserRoamingConfigStore", k_szRoamingFile, "CConfigStore::BEnsureInitialized - User Roaming" },
		{ "UserLocalConfigStore", "localconfig.vdf", "CConfigStore::BEnsureInitialized - User Local" },
	};
	return k_rgNames[eStore - k_EConfigStoreInstall];
}

// An older client wrote to "<path>.tmp" and then renamed it. If it died in between, that file is the only copy.
// Returns false if such a file cannot be put in its place.
bool BRecoverInterruptedWrite( const char *pchPath )
{
	CLargeFormatBuffer tempPath( "%s.tmp", pchPath );
	if ( BFileExists( pchPath ) || GetFileSizeByPath( tempPath ) <= 0 )
		return true;

	AssertMsg( false, "found %s, but not %s while loading config store, renaming and attempting load\n", tempPath.Get(), pchPath );
	return BRenameFile( tempPath, pchPath );
}

// A missing file reads as an empty tree.
bool BReadTree( CConfigTree &tree, const char *pchPath )
{
	if ( !BRecoverInterruptedWrite( pchPath ) )
		return false;

	// The version comes first. If the file is replaced in between, the next save notices it.
	tree.MarkSaved( GetFileVersion( pchPath ) );
	CUtlBuffer bufText;
	return !BFileExists( pchPath ) || ( BLoadFileIntoBuffer( pchPath, bufText, true ) && tree.BReadText( bufText ) );
}

bool BWriteTree( CConfigTree &tree, const CUtlString &strPath )
{
	CUtlBuffer bufText( 0, 1024, CUtlBuffer::TEXT_BUFFER );
	if ( strPath.IsEmpty() || !tree.BWriteText( bufText ) || !BCreateParentDirectories( strPath ) ||
		!BReplaceFile( bufText, strPath ) )
		return false;
	tree.MarkSaved( GetFileVersion( strPath ) );
	return true;
}

// Whether another process has written the file since this one has loaded or saved the tree.
bool BSavedByOthers( const CConfigTree &tree, const CUtlString &strPath )
{
	FileVersion_t version = GetFileVersion( strPath );
	return version.BExists() && version != tree.GetSavedVersion();
}

// Whether the copy on this machine has everything that the cloud has.
bool BIsCurrent( ERemoteStorageSyncState eState )
{
	return eState == k_ERemoteStorageSyncStateSynchronized || eState == k_ERemoteStorageSyncStateChangesLocal ||
		eState == k_ERemoteStorageSyncStateChangesBoth;
}
}  // namespace

std::unique_ptr< CConfigTree > CConfigStore::NewTree( EConfigStore eStore )
{
	return std::make_unique< CConfigTree >( NamesOf( eStore ).m_pchRoot );
}

bool CConfigStore::BIsValidStore( EConfigStore eStore )
{
	bool bValid = eStore >= k_EConfigStoreInstall && eStore <= k_EConfigStoreUserLocal;
	AssertMsg( bValid, "unhandled EConfigStore (%u)", eStore );
	return bValid;
}

// Returns "" while the user's folder is not known.
CUtlString CConfigStore::BuildPath( EConfigStore eStore )
{
	char rgchFolder[PATH_MAX];
	if ( eStore == k_EConfigStoreInstall )
		Q_snprintf( rgchFolder, sizeof( rgchFolder ), "%s/config", GetUserBaseFolder() );
	else if ( !m_pUser || !m_pUser->GetUserConfigFolder( rgchFolder, sizeof( rgchFolder ) ) )
		return "";
	return CPathString( CLargeFormatBuffer( "%s/%s", rgchFolder, NamesOf( eStore ).m_pchFile ) ).GetFullPath();
}

bool CConfigStore::BEnsureInitialized( EConfigStore eStore )
{
	// A user's install store is the engine's tree, which is loaded and saved even if this object's stores are not.
	CConfigStore &holder = GetHolder( eStore );
	if ( &holder != this && !holder.BEnsureInitialized( eStore ) )
		return false;
	// Nothing is saved for an anonymous user, because each of his logons has another account. A game server has settings.
	if ( m_bDisableDiskSave || ( BAnonymous() && m_pUser->GetCUser() ) )
		return true;

	AssertAsOrReturn( eStore >= k_EConfigStoreInstall && eStore <= k_EConfigStoreUserLocal,
		"attempting to initialize unhandled configstore", false );
	if ( eStore == k_EConfigStoreUserRoaming )
		return m_bRoamingSynced || BLoadRoaming();
	if ( GetStore( eStore ).m_bLoaded )
		return true;
	if ( &holder == this && !BLoadFromFile( eStore ) )
		return false;

	GetStore( eStore ).m_bLoaded = true;
	GetInstallSeed();
	PostChanged( eStore, "" );
	return true;
}

bool CConfigStore::BLoadFromFile( EConfigStore eStore )
{
	ZPROF_SCOPE( NamesOf( eStore ).m_pchLoadScope, ClientDLL );
	CUtlString strPath = BuildPath( eStore );
	std::unique_ptr< CConfigTree > pTree = NewTree( eStore );
	const CFolderLock lock( strPath );
	if ( strPath.IsEmpty() || !BReadTree( *pTree, strPath ) )
		return false;

	GetStore( eStore ) = { .m_pTree = std::move( pTree ), .m_strPath = strPath };
	return true;
}

// Every operation calls this until the store is synchronized. Returns whether the store can be used until then.
bool CConfigStore::BLoadRoaming()
{
	ZPROF_SCOPE( NamesOf( k_EConfigStoreUserRoaming ).m_pchLoadScope, ClientDLL );
	AssertOrReturn( m_pUser, false );
	AssertAsOrReturn( m_pUser->GetCUser(), "Narrowing inPtr to toClass returned NULL.", false );
	if ( !m_pUnsavedChanges && !BLoadChangesSetAside() )
		return false;
	if ( !m_pRemoteStorage )
		return true;

	Store_t &store = GetStore( k_EConfigStoreUserRoaming );
	ERemoteStorageSyncState eState = m_pRemoteStorage->GetRemoteStorageSyncState( g_AppIDClient.GetInt() );

	// Until the records of the cloud files are loaded, the file would look missing. In offline mode it would then be replaced.
	if ( eState == k_ERemoteStorageSyncStateUnknown && m_pRemoteStorage->IsAppSyncInProgress( g_AppIDClient.GetInt() ) )
		return true;

	bool bCurrent = BIsCurrent( eState ) || GTavokEngine().GetOfflineMode();
	if ( !bCurrent && ( store.m_bLoaded || eState == k_ERemoteStorageSyncStateInProgress ) )
		return true;
	return BTakeCloudFile( bCurrent );
}

// Returns whether the store can be used. If the file cannot be read, the store keeps its tree.
bool CConfigStore::BTakeCloudFile( bool bCurrent )
{
	Store_t &store = GetStore( k_EConfigStoreUserRoaming );
	int32 cubFile = m_pRemoteStorage->GetFileSize( g_AppIDClient.GetInt(), k_ERemoteStorageFileRootDefault, k_szRoamingFile );
	std::unique_ptr< CConfigTree > pTree = ReadCloudFile( cubFile );
	if ( !pTree )
		return store.m_bLoaded;

	store.m_pTree = std::move( pTree );
	store.m_bLoaded = true;
	if ( !bCurrent )
	{
		LogConfig( "local (potentially out of sync) copy of roaming config loaded - %d bytes.\n", cubFile );
		return true;
	}

	LogConfig( "roaming config store loaded successfully - %d bytes.\n", cubFile );
	MergeUnsavedChanges();
	if ( cubFile > 0 )
		PostChanged( k_EConfigStoreUserRoaming, "" );
	return true;
}

void CConfigStore::OnCloudFileDownloaded()
{
	if ( std::exchange( m_bRoamingSynced, false ) )
		m_ScheduledReadRoaming.Schedule( k_cMicroSecUntilSyncHasEnded );
}

// If the file is still locked, the next operation reads it.
void CConfigStore::ReadRoaming()
{
	std::ignore = BEnsureInitialized( k_EConfigStoreUserRoaming );
}

// Returns false while the user's folder is not known.
bool CConfigStore::BLoadChangesSetAside()
{
	CUtlString strPath = BuildPath( k_EConfigStoreUserRoaming );
	if ( strPath.IsEmpty() )
		return false;

	// A damaged file must not keep the user from the cloud's copy. It is left as it is, for somebody to repair.
	m_pUnsavedChanges = NewTree( k_EConfigStoreUserRoaming );
	bool bRead = BReadTree( *m_pUnsavedChanges, strPath );
	if ( !bRead )
		m_pUnsavedChanges = NewTree( k_EConfigStoreUserRoaming );
	GetStore( k_EConfigStoreUserRoaming ).m_strPath = bRead ? strPath.Get() : "";
	return true;
}

// Returns NULL unless the whole file was read and has parsed.
std::unique_ptr< CConfigTree > CConfigStore::ReadCloudFile( int32 cubFile )
{
	std::unique_ptr< CConfigTree > pTree = NewTree( k_EConfigStoreUserRoaming );
	if ( cubFile == 0 )
		return pTree;

	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER | CUtlBuffer::CONTAINS_CRLF );
	if ( cubFile < 0 || !bufText.EnsureCapacity( cubFile ) )
		return NULL;
	if ( m_pRemoteStorage->FileRead(
			 g_AppIDClient.GetInt(), k_ERemoteStorageFileRootDefault, k_szRoamingFile, bufText.Base(), cubFile ) != cubFile )
		return NULL;

	bufText.SeekPut( CUtlBuffer::SEEK_HEAD, cubFile );
	return pTree->BReadText( bufText ) ? std::move( pTree ) : NULL;
}

// Keeps m_pUnsavedChanges, and the local file that may have these changes, until BSaveToCloud has saved them.
void CConfigStore::MergeUnsavedChanges()
{
	m_bRoamingSynced = true;
	if ( m_pUnsavedChanges->BIsEmpty() )
		return;

	LogConfig( "migrating temporary roaming config store\n" );
	GetStore( k_EConfigStoreUserRoaming ).m_pTree->MergeFrom( *m_pUnsavedChanges );
	NoteChange( k_EConfigStoreUserRoaming, "" );
}

bool CConfigStore::BAnonymous() const
{
	return m_pUser && m_pUser->GetTavokID().BAnonAccount();
}

void CConfigStore::PostChanged( EConfigStore eStore, const char *pchRootOfChanges )
{
	ConfigStoreChanged_t changed{ eStore };
	Q_strncpy( changed.m_szRootOfChanges, pchRootOfChanges, sizeof( changed.m_szRootOfChanges ) );
	if ( m_pUser )
		m_pUser->PostCallbackToAll( changed );
}

bool CConfigStore::FlushToDisk( bool bShutdown )
{
	ZPROF_SCOPE( "CConfigStore::FlushToDisk", ClientDLL );
	for ( EConfigStore eStore : k_rgeStores )
	{
		std::optional< CUtlString > strRoot = std::exchange( GetStore( eStore ).m_strRootOfChanges, std::nullopt );
		if ( strRoot && !BAnonymous() )
			PostChanged( eStore, *strRoot );
	}
	m_ScheduledFlush.Cancel();

	if ( m_bDisableDiskSave )
	{
		EUniverse eUniverse = m_pUser && !BAnonymous() ? m_pUser->GetTavokID().GetEUniverse() : k_EUniverseInvalid;
		AssertAs( eUniverse != k_EUniversePublic && eUniverse != k_EUniverseBeta,
			"Config store has m_bDisableDiskSave on beta or public!" );
		for ( Store_t &store : m_rgStores )
			store.m_bDirty = false;
		return false;
	}

	bool bSaved = true;
	for ( EConfigStore eStore : k_rgeStores )
	{
		if ( GetStore( eStore ).m_bDirty && !BAnonymous() )
			bSaved &= eStore == k_EConfigStoreUserRoaming ? BSaveRoaming( bShutdown ) : BSaveToFile( eStore, bShutdown );
	}
	if ( bShutdown )
		ReleaseAllStores();
	else if ( !bSaved )
		m_ScheduledFlush.Schedule( k_cMicroSecRetry );
	return bSaved;
}

bool CConfigStore::BSaveToFile( EConfigStore eStore, bool bShutdown )
{
	Store_t &store = GetStore( eStore );
	std::unique_ptr< CConfigTree > pTheirTree = NewTree( eStore );

	// Only a folder that exists can be locked.
	BCreateParentDirectories( store.m_strPath );
	const CFolderLock lock( store.m_strPath );
	if ( BSavedByOthers( *store.m_pTree, store.m_strPath ) && BReadTree( *pTheirTree, store.m_strPath ) )
	{
		// Take over our unsaved keys only. Other keys that are missing in their tree were removed by the other process.
		pTheirTree->AddUnsavedKeysOf( *store.m_pTree );
		store.m_pTree = std::move( pTheirTree );
		PostChanged( eStore, "" );
	}
	store.m_bDirty = !BWriteTree( *store.m_pTree, store.m_strPath );
	AssertAs( !store.m_bDirty || !bShutdown, "Saving local config store failed during shutdown" );
	return !store.m_bDirty;
}

bool CConfigStore::BSaveRoaming( bool bShutdown )
{
	Store_t &store = GetStore( k_EConfigStoreUserRoaming );
	if ( m_bRoamingSynced )
	{
		store.m_bDirty = !BSaveToCloud();
		if ( !store.m_bDirty || !bShutdown )
			return !store.m_bDirty;

		// A synchronization that is transferring the file keeps it locked.
		LogConfig( "Saving roaming config store failed during shutdown\n" );
	}

	// Changes that the cloud's file cannot take stay in memory. Only the shutdown writes them, to a local file.
	if ( !bShutdown || !m_pUnsavedChanges )
		return true;
	store.m_bDirty = !BWriteTree( *m_pUnsavedChanges, store.m_strPath );
	AssertAs( !store.m_bDirty, "Saving roaming config store write-aside failed during shutdown" );
	return !store.m_bDirty;
}

bool CConfigStore::BSaveToCloud()
{
	if ( !m_pRemoteStorage )
		return false;
	if ( GTavokEngine().GetOfflineMode() )
		LogConfig( "CConfigStore::FlushToDisk() - saving roaming config while in offline mode\n" );

	AppId_t nAppID = g_AppIDClient.GetInt();
	uint32 cubQuota = 0, cubAvailable = 0;
	m_pRemoteStorage->GetQuota( nAppID, &cubQuota, &cubAvailable );
	AssertMsg( cubAvailable >= cubQuota / 3, "CConfigStore::FlushToDisk(): TavokID %s consumed over 2/3 of quota.",
		m_pUser->GetTavokID().FormatText() );

	const Store_t &store = GetStore( k_EConfigStoreUserRoaming );
	CUtlBuffer bufText( 0, 1024, CUtlBuffer::TEXT_BUFFER );
	LogConfig( "saving roaming config store to '%s'\n", k_szRoamingFile );
	if ( !store.m_pTree->BWriteText( bufText ) ||
		m_pRemoteStorage->FileWrite(
			nAppID, k_ERemoteStorageFileRootDefault, k_szRoamingFile, bufText.Base(), bufText.TellPut() ) != k_EResultOK )
	{
		LogConfig( "CConfigStore::FlushToDisk() - RemoteStorage().FileWrite() returned false, will retry.\n" );
		return false;
	}

	LogConfig( "roaming config store %d saved successfully\n", k_EConfigStoreUserRoaming );
	m_pUnsavedChanges = NewTree( k_EConfigStoreUserRoaming );
	if ( !store.m_strPath.IsEmpty() )
		BDeleteFile( store.m_strPath );
	return true;
}

void CConfigStore::UnloadStore( EConfigStore eStore )
{
	if ( !BIsValidStore( eStore ) )
		return;

	GetStore( eStore ) = { .m_pTree = NewTree( eStore ) };
	if ( eStore == k_EConfigStoreUserRoaming )
	{
		m_pUnsavedChanges.reset();
		m_ScheduledReadRoaming.Cancel();
		m_bRoamingSynced = false;
	}
	if ( std::ranges::none_of( m_rgStores, &Store_t::m_bDirty ) )
		m_ScheduledFlush.Cancel();
}

void CConfigStore::UnloadStores()
{
	for ( EConfigStore eStore : k_rgeStores )
		UnloadStore( eStore );
}

void CConfigStore::ReleaseAllStores()
{
	for ( EConfigStore eStore : k_rgeStores )
	{
		const Store_t &store = GetStore( eStore );
		AssertMsg( !store.m_bDirty || !store.m_bLoaded || BAnonymous(),
			"ConfigStore (%s) is dirty, and being destroyed, we're discarding data", NamesOf( eStore ).m_pchRoot );
	}
	UnloadStores();
}

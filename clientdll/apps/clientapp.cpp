/*
 * Keeps what the client knows of one app on this machine (state bits, install folder, mounted
 * depots, user config) and stores it in a record file in the app's library. EBeginInstall creates
 * the record, FinishUpdate brings it up to date, SetUninstalled deletes it, and BReadAppState
 * restores the app from it. Changes of state go through ModifyStateFlags, which checks them and
 * informs the hosts; only BReadAppState sets the state directly. m_bDirty marks changes that still
 * have to be written. GetSettledState cleans up the bits of a job that did not finish.
 */
#include "clientdll/apps/clientapp.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/depotcollection.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validate.h"
#include "public/callbacks/apps.h"

#include <algorithm>
#include <filesystem>
#include <unistd.h>

// Every bit of EAppState.
static constexpr uint32 k_unAllAppStates = 0x1FFF | k_EAppStateUpdateMask;

// Uninstalled must stand alone, and any other state needs at least one bit. So a caller that sets
// the first bit of an installed state has to clear Uninstalled in the same call, as EBeginInstall
// does.
static bool BIsValidState( uint32 unState )
{
	return unState == k_EAppStateUninstalled || ( unState != 0 && !( unState & k_EAppStateUninstalled ) );
}

// Returns the state that an app gets when its job was deleted before its end.
static uint32 GetSettledState( uint32 unState )
{
	// Some files are of the old build and some of the new one, and the patch state no longer tells what is staged.
	if ( unState & k_EAppStateCommitting )
		unState = ( unState & ~k_EAppStateUpdateStarted ) | ( unState & k_EAppStateFullyInstalled ? k_EAppStateFilesCorrupt : 0 );

	// Pause the app. Otherwise the schedule would install it again, although the user was removing it.
	if ( unState & k_EAppStateUninstalling )
		unState |= k_EAppStateUpdatePaused;

	// The job bits go last, because the tests above need them. If no bit is left, Update Required
	// takes their place, since 0 is not a valid state.
	unState &= ~k_unAppStatesOfJobs;
	return unState != 0 ? unState : uint32( k_EAppStateUpdateRequired );
}

// The output is overwritten even on failure. False means exactly that the path is empty.
static bool BReturnPath( CUtlString strPath, CUtlString *pstrOut )
{
	*pstrOut = std::move( strPath );
	return !pstrOut->IsEmpty();
}

CUtlString FormatAppState( uint32 unState )
{
	CUtlString strNames;
	// Goes from the lowest bit up, so 0x5 gives the names of 0x1 and 0x4, separated by a comma.
	// Bits outside k_unAllAppStates are left out, and 0 gives an empty string.
	for ( uint32 unBit = 1; unBit <= k_unAllAppStates; unBit <<= 1 )
	{
		if ( unState & unBit & k_unAllAppStates )
			strNames.AppendFormat( "%s%s", strNames.IsEmpty() ? "" : ", ", PchNameFromEAppState( EAppState( unBit ) ) );
	}
	return strNames;
}

CUtlString GetAppConfigStoreKey( AppId_t nAppID, const char *pchName )
{
	return CUtlStringBuilder( "Software\\Zorvo\\Tavok\\Apps\\%u\\%s", nAppID, pchName ).Get();
}

// The name "UserConfig" is also the key in the record: BWriteFile adds a copy of this section
// under its own name, and BReadAppState looks for it there.
CTavokClientApp::CTavokClientApp( AppId_t nAppID ) : m_nAppID( nAppID ), m_pkv( new KeyValues( "UserConfig" ) ) {}

// Prefers the name in the app info, then the one read from the record, and finally builds one such
// as "appid_10". The result is therefore never empty.
CUtlString CTavokClientApp::GetAppName() const
{
	const CAppData *pAppData = GTavokEngine().GetAppInfoCache().FindAppData( m_nAppID );
	CUtlString strName = pAppData ? pAppData->GetString( k_EAppInfoSectionCommon, "name" ) : "";
	if ( strName.IsEmpty() )
		strName = m_strName;
	if ( strName.IsEmpty() )
		strName.Format( "appid_%u", m_nAppID );
	return strName;
}

// Clears first and sets afterwards, so a bit in both masks ends up set. Callers use this to
// replace the whole state by passing m_unState as unClear. An invalid result is logged and changes
// nothing. An error is logged and posted even if the state stays the same, so that hosts hear of
// it.
void CTavokClientApp::ModifyStateFlags( uint32 unSet, uint32 unClear, EAppUpdateError eReason, bool bQuiet )
{
	const uint32 unOld = m_unState;
	const uint32 unNew = ( unOld & ~unClear ) | unSet;
	if ( !BIsValidState( unNew ) )
		return ContentLog( "CTavokClientApp::ModifyStateFlags invalid eState = 0x%08x", unNew );
	if ( unNew == unOld && eReason == k_EAppUpdateErrorNoError )
		return;

	m_unState = unNew;
	// App Running alone does not make the record dirty, since BReadAppState ignores that bit
	// anyway.
	m_bDirty |= ( unNew ^ unOld ) & ~k_EAppStateAppRunning;
	ContentLog( "AppID %u state changed : %s (result %d)", m_nAppID, FormatAppState( unNew ).Get(), eReason );
	// The record is written when a commit or uninstall begins, not after it. If the client dies
	// midway, BReadAppState finds the bit and GetSettledState can react to it.
	if ( unNew & ~unOld & ( k_EAppStateCommitting | k_EAppStateUninstalling ) )
		WriteAppState();
	if ( !bQuiet )
		GTavokEngine().PostCallbackToAllUsers( AppEventStateChange_t{ m_nAppID, unOld, unNew, eReason } );
}

EAppUpdateError CTavokClientApp::EBeginInstall( const CAppLibrary &library, const char *pchInstallFolder )
{
	AssertOrReturn( !BIsInstalled(), k_EAppUpdateErrorInvalidInstallPath );
	m_eUniverse = GTavokEngine().GetConnectedUniverse();
	// The library and folder are set before the write because the record's path and content come
	// from them. If the write fails they are reset, and the app remains uninstalled.
	m_library = library;
	m_strInstallDir = pchInstallFolder;
	// The state is passed in because m_unState is still Uninstalled here, and BReadAppState would
	// reject a record with that bit.
	if ( !BWriteFile( k_EAppStateUpdateRequired ) )
	{
		const EAppUpdateError eError = DiskFullOr( k_EAppUpdateErrorInvalidInstallPath );
		m_library = {};
		m_strInstallDir.Clear();
		return eError;
	}

	m_updateProgress = {};
	StoreInstalledFlag( true );
	ModifyStateFlags( k_EAppStateUpdateRequired, k_EAppStateUninstalled );
	return k_EAppUpdateErrorNoError;
}

// Takes over the depots and files of a finished update. Each depot of the collection must have its
// manifest loaded, because the manifest's total size is read without a check.
void CTavokClientApp::FinishUpdate( const CDepotCollection &collection )
{
	CUtlStringBuilder strDepots;
	m_vecMountedDepots.RemoveAll();
	for ( DepotInfo_s depot : collection.GetDepots() )
	{
		depot.m_cubMaxSize = collection.GetManifest( depot.m_unDepotID )->GetTotalSize();
		m_vecMountedDepots.AddToTail( depot );
		strDepots.AppendFormat( "%u (%llu), ", depot.m_unDepotID, depot.m_gidManifest );
	}

	CUtlVector< const CManifestFileMapping * > vecFiles;
	m_cubSizeOnDisk = collection.GetAllFileMappings( &vecFiles );
	m_vecCustomExecutables.RemoveAll();
	for ( const CManifestFileMapping *pFile : vecFiles )
	{
		if ( pFile->GetFlags() >= k_EDepotFileFlagCustomExecutable )
			m_vecCustomExecutables.AddToTail( pFile->GetName() );
	}

	// Besides the bits of the update itself this clears the missing and corrupt marks, since the
	// files now match the manifests. The record is written only after this, so that it holds the
	// new state together with the new depots.
	ModifyStateFlags( k_EAppStateFullyInstalled,
		k_EAppStateUpdateRequired | k_EAppStateEncrypted | k_EAppStateFilesMissing | k_EAppStateFilesCorrupt |
			k_EAppStateUpdateStarted );
	ContentLog( "Finished update AppID %u, mounted depots: %s", m_nAppID, strDepots.Get() );

	// The commit is complete, whether or not the job has cleared its bit yet.
	m_bDirty = !BWriteFile( m_unState & ~k_EAppStateCommitting );
}

// Forgets the installation. The record is deleted first, while m_library and m_strInstallDir still
// tell where it is. The state changes last, so that hosts are informed when everything else is
// already reset. An error that the caller passes in is kept, even if deleting the record fails
// too.
void CTavokClientApp::SetUninstalled( EAppUpdateError eReason )
{
	if ( !m_strInstallDir.IsEmpty() )
	{
		// The next start will find the app installed, with all files that could not be deleted either.
		if ( !BDeleteFile( m_library.GetRecordFile( m_nAppID ) ) )
		{
			ContentLog( "Failed to delete %s", m_library.GetRecordFile( m_nAppID ).Get() );
			if ( eReason == k_EAppUpdateErrorNoError )
				eReason = k_EAppUpdateErrorDiskWriteFailure;
		}
		m_library.RemoveIfEmpty();
	}

	m_library = {};
	m_strInstallDir.Clear();
	m_pkv->Clear();
	m_vecMountedDepots.Purge();
	m_vecCustomExecutables.Purge();
	m_cubSizeOnDisk = 0;
	m_bFullValidateOnNextUpdate = false;
	SetNextUpdateAttempt( 0 );
	StoreInstalledFlag( false );
	ModifyStateFlags( k_EAppStateUninstalled, m_unState, eReason );
}

// Brings the stored install flag in line with an app found on disk. A stored 0 means the app was
// taken as uninstalled, so both values are rewritten and automatic updates are on again. If there
// is no value yet, only "Installed" is set and "DisableAutoUpdate" is left alone.
void CTavokClientApp::OnFoundInLibrary() const
{
	CConfigStore &store = GTavokEngine().GetConfigStore();
	const CUtlString strInstalled = GetAppConfigStoreKey( m_nAppID, "Installed" );
	const int32 nInstalled = store.GetInt( k_EConfigStoreInstall, strInstalled, -1 );
	if ( nInstalled == 0 )
		StoreInstalledFlag( true );
	else if ( nInstalled < 0 )
		store.SetBool( k_EConfigStoreInstall, strInstalled, true );
}

void CTavokClientApp::StoreInstalledFlag( bool bInstalled ) const
{
	CConfigStore &store = GTavokEngine().GetConfigStore();
	store.SetBool( k_EConfigStoreInstall, GetAppConfigStoreKey( m_nAppID, "Installed" ), bInstalled );
	store.SetBool( k_EConfigStoreInstall, GetAppConfigStoreKey( m_nAppID, "DisableAutoUpdate" ), !bInstalled );
}

// For an app whose job ended early. Without any job bits it does nothing, so calling it again has
// no effect.
void CTavokClientApp::SettleState()
{
	if ( !BHasAnyState( k_unAppStatesOfJobs ) )
		return;

	// The job has not finished, so hosts must not hear of a state that says "up to date".
	ModifyStateFlags( GetSettledState( m_unState ), m_unState, k_EAppUpdateErrorNoError, true );
	WriteAppState();
}

bool CTavokClientApp::GetInstallDir( CUtlString *pstrFolder ) const
{
	return BReturnPath( m_library.BIsForcedFolder() ? m_strInstallDir.Get() : CMatchedPath( m_strInstallDir ).Get(), pstrFolder );
}

bool CTavokClientApp::GetStagingFolder( CUtlString *pstrFolder ) const
{
	return BReturnPath( m_library.GetStagingFolder( m_nAppID ), pstrFolder );
}

bool CTavokClientApp::GetTempFolder( CUtlString *pstrFolder ) const
{
	return BReturnPath( m_library.GetTempFolder( m_nAppID ), pstrFolder );
}

bool CTavokClientApp::GetPatchStateFile( DepotId_t unDepotID, CUtlString *pstrFile ) const
{
	return BReturnPath( m_library.GetPatchStateFile( m_nAppID, unDepotID ), pstrFile );
}

// Takes over each named value that differs, and returns whether anything changed. An empty value
// removes the key, and keys that kvValues does not mention stay. The beta "public" is stored as no
// beta at all, so choosing it deletes "BetaKey".
bool CTavokClientApp::BMergeUserConfig( KeyValues &kvValues )
{
	bool bChanged = false;
	for ( KeyValues *pkvNew = kvValues.GetFirstValueKey(); pkvNew; pkvNew = pkvNew->GetNextValueKey() )
	{
		const char *pchName = pkvNew->GetName();
		const char *pchValue = pkvNew->GetString();
		if ( Q_stricmp( pchName, "BetaKey" ) == 0 && Q_stricmp( pchValue, "public" ) == 0 )
			pchValue = "";

		KeyValues *pkvOld = m_pkv->FindLiteralKey( pchName );
		if ( !*pchName || strcmp( KeyValues::StringOf( pkvOld ), pchValue ) == 0 )
			continue;

		bChanged = m_bDirty = true;
		if ( *pchValue )
		{
			( pkvOld ? pkvOld : m_pkv->CreateKey( pchName ) )->SetString( pchValue );
			continue;
		}
		// RemoveSubKey only detaches the key from its parent, so it has to be deleted separately.
		m_pkv->RemoveSubKey( pkvOld );
		delete pkvOld;
	}
	return bChanged;
}

void CTavokClientApp::SetFullValidateOnNextUpdate( bool bValidate )
{
	// The exchange yields the old value, so the record becomes dirty only if the setting really
	// changes.
	m_bDirty |= std::exchange( m_bFullValidateOnNextUpdate, bValidate ) != bValidate;
}

void CTavokClientApp::SetNextUpdateAttempt( uint32 cSeconds )
{
	// Converts seconds to microseconds: 30 becomes 30,000,000. With 0 the time is the current
	// server time.
	m_stNextUpdateAttempt.SetToServerTimePlus( int64( cSeconds ) * std::micro::den );
}

bool CTavokClientApp::BCanUpdateWhileRunning( CUser *pUser ) const
{
	CUtlVector< DepotInfo_s > vecTarget;
	if ( !BHasAnyState( k_EAppStateUpdateRequired ) ||
		!pUser->GetAppManager().BuildDepotDependency( m_nAppID, m_pkv, &vecTarget ) )
		return false;

	const KeyValues *pkvDepots = GTavokEngine().GetAppInfoCache().FindSection( m_nAppID, k_EAppInfoSectionDepots );
	const auto BOnlyAllowedAreMissing = [pkvDepots]( const auto &vecDepots, const auto &vecOther ) {
		return std::ranges::all_of( vecDepots, [&]( const DepotInfo_s &depot ) {
			const KeyValues *pkvDepot = FindDepotKey( pkvDepots, depot.m_unDepotID );
			return BListsDepot( vecOther, depot ) || ( pkvDepot && pkvDepot->GetBool( "AllowAddRemoveWhileRunning" ) );
		} );
	};
	// Both directions are needed: the first finds depots that the update would remove, the second
	// those it would add. If 1 and 2 are mounted and the target is 2 and 3, with 2 the same in
	// both, then 1 and 3 must each have "AllowAddRemoveWhileRunning". A depot without a key in the
	// app info counts as not allowed.
	return BOnlyAllowedAreMissing( m_vecMountedDepots, vecTarget ) && BOnlyAllowedAreMissing( vecTarget, m_vecMountedDepots );
}

bool CTavokClientApp::WriteAppState()
{
	// An app without an install folder has no record, so there is nothing to write and the call
	// succeeds. After a failed write m_bDirty stays set, which leaves the change marked for
	// another attempt.
	m_bDirty = !m_strInstallDir.IsEmpty() && !BWriteFile( m_unState );
	return !m_bDirty;
}

// Writes the given state instead of m_unState, because EBeginInstall and FinishUpdate store a
// state that the app does not have at that moment. The keys must match those that BReadAppState
// reads.
bool CTavokClientApp::BWriteFile( uint32 unState ) const
{
	KeyValues kv( "AppState" );
	kv.SetUint64( "appid", m_nAppID );
	kv.SetInt( "universe", m_eUniverse );
	kv.SetString( "name", GetAppName() );
	kv.SetInt( "state", unState );
	kv.SetString( "installdir", m_strInstallDir );
	kv.SetUint64( "size", m_cubSizeOnDisk );
	kv.SetInt( "FullValidateOnNextUpdate", m_bFullValidateOnNextUpdate );
	// The tree deletes its subkeys when it is destroyed, so it gets a copy and m_pkv remains ours.
	kv.AddSubKey( m_pkv->MakeCopy() );

	KeyValues *pkvDepots = kv.CreateKey( "depots" );
	for ( const DepotInfo_s &depot : m_vecMountedDepots )
	{
		KeyValues *pkvDepot = pkvDepots->CreateKey( CFormatBuffer< 16 >( "%u", depot.m_unDepotID ) );
		pkvDepot->SetUint64( "manifest", depot.m_gidManifest );
		pkvDepot->SetUint64( "size", depot.m_cubMaxSize );
	}
	KeyValues *pkvExecutables = kv.CreateKey( "executables" );
	for ( const CUtlString &strName : m_vecCustomExecutables )
		pkvExecutables->CreateNewKey()->SetString( strName );

	kv.SetUsesEscapeSequences( true, true );
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	const CUtlString strFile = m_library.GetRecordFile( m_nAppID );
	if ( std::error_code error; std::filesystem::is_symlink( strFile.Get(), error ) )
		unlink( strFile );  // another user of the machine may have put the link there
	if ( kv.WriteAsText( buf, false, k_EKeyValuesTextUnsigned64 ) && BCreateParentDirectories( strFile ) &&
		BReplaceFile( buf, strFile ) )
		return true;

	// Logging may change errno, so it is saved and put back for the caller to find the cause of
	// the failure.
	const int nError = errno;
	ContentLog( "Failed to write %s: %s", strFile.Get(), strerror( nError ) );
	errno = nError;
	return false;
}

// Everything is checked before the first member is set, so a rejected file leaves the object as it
// was. The record must belong to this app and universe and hold an installed state.
bool CTavokClientApp::BReadAppState( CUtlBuffer &bufText, const CAppLibrary &library, EUniverse eUniverse )
{
	KeyValues kv( "" );
	kv.SetUsesEscapeSequences( true );
	if ( !kv.LoadFromBuffer( "appmanifest", bufText ) || Q_stricmp( kv.GetName(), "AppState" ) != 0 )
		return false;

	// Only the folder's name is taken from the file. So no file can point outside its library, and a library can be moved.
	const CUtlString strInstallDir = library.GetInstallFolder( Q_UnqualifiedFileName( kv.GetString( "installdir" ) ) );
	const uint32 unState = kv.GetInt( "state" ) & k_unAllAppStates;
	if ( kv.GetUint64( "appid" ) != m_nAppID || kv.GetInt( "universe" ) != eUniverse || strInstallDir.IsEmpty() || unState == 0 ||
		( unState & k_EAppStateUninstalled ) )
		return false;

	m_eUniverse = eUniverse;
	m_library = library;
	m_strInstallDir = strInstallDir;
	// App Running is dropped because it describes an earlier session. If it was the only bit, 0
	// remains and GetSettledState turns that into Update Required.
	m_unState = GetSettledState( unState & ~k_EAppStateAppRunning );
	m_strName = kv.GetString( "name" );
	m_cubSizeOnDisk = kv.GetUint64( "size" );
	m_bFullValidateOnNextUpdate = kv.GetBool( "FullValidateOnNextUpdate" );
	if ( KeyValues *pkvConfig = kv.FindKey( "UserConfig" ) )
		BMergeUserConfig( *pkvConfig );

	// Depots and executables are appended without clearing the lists, so the object must be a
	// fresh one.
	const KeyValues *pkvDepots = kv.FindKey( "depots" );
	for ( const KeyValues *pkv = pkvDepots ? pkvDepots->GetFirstSectionKey() : NULL; pkv; pkv = pkv->GetNextSectionKey() )
		m_vecMountedDepots.AddToTail(
			{ GetDepotIDOfKey( *pkv ), pkv->GetUint64( "manifest", k_GIDNil ), pkv->GetUint64( "size" ) } );

	const KeyValues *pkvExecutables = kv.FindKey( "executables" );
	for ( KeyValues *pkv = pkvExecutables ? pkvExecutables->GetFirstValueKey() : NULL; pkv; pkv = pkv->GetNextValueKey() )
		m_vecCustomExecutables.AddToTail( pkv->GetString() );

	// This has to come last, because BMergeUserConfig marks the app dirty although the values come
	// from the file itself.
	m_bDirty = false;
	return true;
}

DEFINE_VALIDATE( CTavokClientApp, m_strName, m_library, m_strInstallDir, m_pkv, m_vecMountedDepots, m_vecCustomExecutables )

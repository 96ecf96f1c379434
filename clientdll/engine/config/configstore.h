#pragma once

// The client's lasting settings: three trees of named values, each kept as a text file.
//
//	k_EConfigStoreInstall       config/config.vdf in the base folder, for all users
//	k_EConfigStoreUserLocal     localconfig.vdf in the user's config folder
//	k_EConfigStoreUserRoaming   sharedconfig.vdf in the user's cloud storage
//
//	CConfigStore &store = pUser->GetConfigStore();
//	store.SetInt( k_EConfigStoreUserLocal, "friends\\ShowOffline", 1 );
//	const char *pchPath = store.GetString( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\SentryFile", "" );
//
// The engine's object holds the install store. Each user's object holds that user's two stores, and passes operations on
// the install store to the engine's.
//
//  - A key is a path with '/' or '\' between its names, and case does not matter. Writes refuse an empty name.
//  - A store is loaded by the first operation that needs it. Loading a user's store posts ConfigStoreChanged_t.
//  - Changes are saved half a second after the first of them. A file is always replaced whole.
//  - Other processes may have the same files open, such as a game with an engine of its own. Saving keeps their changes.
//  - While a file cannot be read or parsed, reads return their defaults and writes fail, so it is never overwritten.
//  - Changes to the roaming store are set aside while the cloud's copy is not known to be current, or cannot be written:
//    they are saved beside localconfig.vdf at shutdown, and merged into the cloud's copy later.
//
// Main-loop thread only.

#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlstring.h"
#include "interfaces/iclientconfigstore.h"

#include <memory>
#include <optional>

class CBaseUser;
class CConfigTree;
class IClientRemoteStorage;
class KeyValues;

class CConfigStore final : public IClientConfigStore
{
public:
	static constexpr int k_cchMaxString = 2048;
	static constexpr int k_cubMaxBinary = k_cchMaxString / 2;
	static constexpr int k_cubWatermark = 8;  // what watermarking adds to a value

	// The engine's object has no user.
	explicit CConfigStore( CBaseUser *pUser = NULL );

	// Saves nothing, and asserts if that loses changes. Call FlushToDisk( true ) first.
	~CConfigStore();

	// Reading. A value of another type is converted.

	bool IsSet( EConfigStore eStore, const char *pchKey ) override;
	bool GetBool( EConfigStore eStore, const char *pchKey, bool bDefault ) override;  // a stored -1 also gives the default
	int32 GetInt( EConfigStore eStore, const char *pchKey, int32 nDefault ) override;
	uint64 GetUint64( EConfigStore eStore, const char *pchKey, uint64 ulDefault ) override;
	float GetFloat( EConfigStore eStore, const char *pchKey, float flDefault ) override;

	// The string is valid until the value changes or the store is saved or unloaded.
	const char *GetString( EConfigStore eStore, const char *pchKey, const char *pchDefault ) override;

	// Copies what fits, and returns the stored size even if that is larger. The buffer may be NULL.
	uint32 GetBinary( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData ) override;

	// Returns the value's size, or 0 if it is damaged, belongs to somebody else or does not fit. The buffer may be NULL.
	uint32 GetBinaryWatermarked( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData ) override;

	// The children of a key, in the order of their creation. The name is NULL for an index out of range.
	int32 GetSubKeyCount( EConfigStore eStore, const char *pchKey );
	const char *GetSubKeyName( EConfigStore eStore, const char *pchKey, int32 iSubKey );

	// Writes a key and its children as binary KeyValues if they fit, and returns the size either way. Names are written
	// as symbols, which only this process can read.
	int32 GetKeySerialized( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData ) override;

	// Writing. Missing keys of the path are created; a value or children in the way are lost.

	bool SetBool( EConfigStore eStore, const char *pchKey, bool bValue ) override { return SetInt( eStore, pchKey, bValue ); }
	bool SetInt( EConfigStore eStore, const char *pchKey, int32 nValue ) override;
	bool SetUint64( EConfigStore eStore, const char *pchKey, uint64 ulValue ) override;
	bool SetFloat( EConfigStore eStore, const char *pchKey, float flValue ) override;
	bool SetString( EConfigStore eStore, const char *pchKey, const char *pchValue ) override;
	bool SetBinary( EConfigStore eStore, const char *pchKey, const void *pvData, int32 cubData ) override;

	// Scrambles the value with the account id or, in the install store, with a number of this installation. This is no
	// encryption: what protects a secret is that new files can be read by their owner only.
	bool SetBinaryWatermarked( EConfigStore eStore, const char *pchKey, const void *pvData, int32 cubData ) override;

	// Drops the key's value or children. The key itself stays, as an empty string.
	bool RemoveKey( EConfigStore eStore, const char *pchKey ) override;

	// Loading and saving.

	// Returns whether the store can be used.
	bool BEnsureInitialized( EConfigStore eStore );

	// Saves this object's changed stores now; an anonymous user's are never saved. Returns false if a write failed: it is tried
	// again after 10 seconds. With bShutdown the stores are unloaded afterwards, as they must be before the account changes.
	bool FlushToDisk( bool bShutdown ) override;
	void FlushNow() { FlushToDisk( false ); }

	// These drop unsaved changes. The next operation loads the store again.
	void UnloadStore( EConfigStore eStore );
	void UnloadStores();

	// While disabled, nothing is loaded or saved.
	void SetDiskSaveEnabled( bool bEnabled ) { m_bDisableDiskSave = !bEnabled; }

	// The user's cloud storage, or NULL before it is destroyed. Without one the roaming store is never synchronized.
	void SetRemoteStorage( IClientRemoteStorage *pRemoteStorage ) { m_pRemoteStorage = pRemoteStorage; }

	// A synchronization calls this when it may have replaced the roaming store's file. The store then continues from that file.
	void OnCloudFileDownloaded();

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Store_t
	{
		std::unique_ptr< CConfigTree > m_pTree;  // never NULL

		// Fixed at load, so that a tree is never saved over another account's file. For the roaming store it is the
		// file of the changes set aside. Empty if no file may be written.
		CUtlString m_strPath = {};

		std::optional< CUtlString > m_strRootOfChanges = {};  // no value if nothing has changed since the last flush
		bool m_bLoaded = false;
		bool m_bDirty = false;
	};

	// configstore.cpp
	Store_t &GetStore( EConfigStore eStore ) { return m_rgStores[eStore - k_EConfigStoreInstall]; }
	CConfigStore &GetHolder( EConfigStore eStore );
	CConfigTree *GetTreeForRead( EConfigStore eStore );
	CConfigTree *GetTreeForWrite( EConfigStore eStore );
	KeyValues *FindValueKey( EConfigStore eStore, const char *pchKey );
	bool BWrite( EConfigStore eStore, const char *pchKey, auto fnSet );
	bool BSetInTree( EConfigStore eStore, CConfigTree &tree, std::string_view path, auto fnSet );
	template < class T >
	bool BSetNumber( EConfigStore eStore, const char *pchKey, void ( KeyValues::*pfnSet )( T ), T value );
	static bool BWithinLimit( int cubValue, const char *pchKind, const char *pchMethod );
	void NoteChange( EConfigStore eStore, std::string_view key );

	// configstore.watermark.cpp
	uint32 GetInstallSeed();
	std::optional< uint32 > GetWatermarkSeed( bool bOfAccount );

	// configstore.files.cpp
	static std::unique_ptr< CConfigTree > NewTree( EConfigStore eStore );
	static bool BIsValidStore( EConfigStore eStore );
	bool BLoadFromFile( EConfigStore eStore );
	bool BLoadRoaming();
	bool BLoadChangesSetAside();
	bool BTakeCloudFile( bool bCurrent );
	void ReadRoaming();
	void MergeUnsavedChanges();
	std::unique_ptr< CConfigTree > ReadCloudFile( int32 cubFile );
	CUtlString BuildPath( EConfigStore eStore );
	bool BSaveToFile( EConfigStore eStore, bool bShutdown );
	bool BSaveRoaming( bool bShutdown );
	bool BSaveToCloud();
	void PostChanged( EConfigStore eStore, const char *pchRootOfChanges );
	void ReleaseAllStores();
	bool BAnonymous() const;

	CBaseUser *const m_pUser;
	IClientRemoteStorage *m_pRemoteStorage = NULL;
	Store_t m_rgStores[3];
	bool m_bRoamingSynced = false;

	// What the cloud's file still lacks. The roaming store's own tree has these changes too once it is synchronized. NULL until
	// the store is used.
	std::unique_ptr< CConfigTree > m_pUnsavedChanges;
	bool m_bDisableDiskSave = false;
	CScheduledFunction< CConfigStore > m_ScheduledFlush{ this, &CConfigStore::FlushNow };
	CScheduledFunction< CConfigStore > m_ScheduledReadRoaming{ this, &CConfigStore::ReadRoaming };
};

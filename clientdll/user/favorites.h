#pragma once

// The game servers that a user has marked as favorites or has played on lately.
//
// The list is a cloud file of the client's own app, and is saved a second after a change, or when the client ends before.
// It is loaded at every logon, whenever a user interface attaches, and when cloud storage has found or downloaded another
// file. A change that has not been saved yet must survive that, so changes are also kept in a journal, which each load
// applies to what it has read.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/netadr.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/cloud.h"
#include "public/types/matchmaking.h"

class CUser;
class CUtlBuffer;
class KeyValues;

struct Favorite_t
{
	AppId_t m_nAppID = k_uAppIdInvalid;
	netadr_t m_netadr;  // with the query port; it alone identifies the server
	uint16 m_usConnectionPort = 0;
	uint32 m_unFlags = 0;  // of EFavoriteFlags
	RTime32 m_rtimeLastPlayed = k_RTime32Nil;
};

class CFavorites final : public CUserPart
{
public:
	explicit CFavorites( CUser &user );

	// The bodies of the IClientMatchmaking methods of the same names.
	int32 GetFavoriteGameCount() const { return m_vecFavorites.Count(); }
	bool GetFavoriteGame( int32 iFavorite, AppId_t *pnAppID, uint32 *punIP, uint16 *pusConnectionPort, uint16 *pusQueryPort,
		uint32 *punFlags, RTime32 *prtimeLastPlayed ) const;

	// A server that is listed already gains the flags. Returns its index; 0, with no change, if address or query port is 0.
	int32 AddFavoriteGame(
		AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags, RTime32 rtimeLastPlayed );

	// Clears the flags, and removes the server when it has none left. Returns false if it was not listed.
	bool RemoveFavoriteGame( AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags );

	// Replaces the list with the stored one, plus the unsaved changes of the user's current account.
	void LoadFavorites();

	void Validate( CValidator &validator, const char *pchName );

private:
	// All that one account did to one server since the last save: first the removal, then the addition.
	struct UnsavedChange_t
	{
		uint32 m_unFlagsRemoved = 0;
		Favorite_t m_added;
	};

	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void LoadAccount() override { LoadFavorites(); }
	void Shutdown() override;
	int Add( const Favorite_t &favorite );
	bool BRemove( const netadr_t &netadr, uint32 unFlags );
	bool BLoadStoredList();
	bool BReadCloudFile( CUtlBuffer &bufText );
	template < class TCallback >
	void OnCloudFilesChanged( TCallback *pCallback );
	void ReloadIfStale();
	bool BIsStale();
	void ScheduleSave();
	bool BMustDelaySave();
	void SaveFavorites();
	void WriteServers( KeyValues *pkvSection, uint32 unFlag ) const;
	void AddStoredServers( const KeyValues *pkvSection, uint32 unFlags );
	UnsavedChange_t &GetUnsavedChange( const netadr_t &netadr );
	void PostChange( const Favorite_t &favorite, bool bAdded );

	CUser &m_user;
	CUtlVector< Favorite_t > m_vecFavorites;
	CUtlMap< uint64, int > m_mapIndexByAddress;
	CUtlMap< std::pair< uint32, uint64 >, UnsavedChange_t > m_mapUnsavedChanges;  // by account id and address

	CUtlString m_sStoredText;  // the cloud file as it was last read or written

	int m_cSavesDelayed = 0;
	CScheduledFunction< CFavorites > m_ScheduledSave{ this, &CFavorites::SaveFavorites };
	CScheduledFunction< CFavorites > m_ScheduledReload{ this, &CFavorites::ReloadIfStale };
	CInternalCallback< CFavorites, RemoteStorageAppCacheLoaded_t > m_CallbackCacheLoaded;
	CInternalCallback< CFavorites, RemoteStorageAppSyncedClient_t > m_CallbackSyncedClient;
	CInternalCallback< CFavorites, RemoteStorageConflictResolution_t > m_CallbackConflictResolution;
};

#pragma once

// IClientApps: one user's view of the app info cache, together with the values that depend on the user's licenses and
// on what is installed.

#include "interfaces/iclientapps.h"

#include <vector>

class CUser;

class CUserAppInfo final : public IClientApps
{
public:
	explicit CUserAppInfo( CUser &user ) : m_user( user ) {}

	// These two cut the value to the buffer and return its full length plus 1, or 0 if there is no such key.

	// The key is "section/path"; any other is looked for with GetUserAppConfigValue, then in the section "common".
	// Returns -1 for an app without info.
	int32 GetAppData( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue ) override;

	// "subscribed", "installed", "lv", "purchasecountry", "language", "appinstalldir", or a key that SetAppConfig has
	// set. Returns -1 for an app with neither a record nor a license.
	int32 GetUserAppConfigValue( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue );

	// Writes the section as binary KeyValues, cut to the buffer, and returns its full size.
	int32 GetAppDataSection( AppId_t nAppID, EAppInfoSection eSection, void *pvData, int32 cubData, bool bSymbols ) override;

	// AppInfoUpdateComplete_t follows, unless this returns false.
	bool RequestAppInfoUpdate( const AppId_t *pnAppIDs, int32 cAppIDs, bool bForce ) override;
	bool BSendClientAppInfoUpdate( bool bRequestChangelist );
	bool BReloadLocalAppInfoOverrides() override;

	AppId_t GetInternalAppIDFromGameID( CGameID gameID ) override;
	int32 GetAllOwnedMultiplayerApps( AppId_t *pnAppIDs, int32 cMaxAppIDs ) override;  // returns how many it wrote
	void NotifyAppEventTriggered( AppId_t nAppID, uint32 eEvent ) override;

	// The EAppOwernshipFlags of the user's active licenses for the app.
	uint32 GetOwnershipFlags( AppId_t nAppID );

	// Every id that CUserLicenses::BOwnsAppOrDepot accepts, in ascending order. That function looks through all licenses each
	// time, so a caller with many questions asks this one instead.
	std::vector< uint32 > GetOwnedAppsAndDepots();

	// Downloadable content (DLC) is an app of its own, whose files are depots of its parent.
	int32 GetDLCCount( AppId_t nAppID ) override;
	bool BGetDLCDataByIndex(
		AppId_t nAppID, int32 iDLC, AppId_t *pnDLCAppID, bool *pbAvailable, char *pchName, int32 cchName ) override;
	bool BIsDlcInstalled( AppId_t nAppID, AppId_t nDLCAppID ) override;
	void NotifyDlcInstalled( AppId_t nDLCAppID ) override;

private:
	CUser &m_user;
};

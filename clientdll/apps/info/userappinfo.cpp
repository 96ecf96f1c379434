/*
 * Answers questions about apps for one user, out of the engine's app and package caches, the
 * user's licenses and the installed apps. Lookups return what is held at that moment and do not
 * wait for the service; requests for newer info are handed to the product info schedule. Ownership
 * flags and the list of owned ids are worked out anew on each call from the licenses active at
 * server time. String lookups share one convention for lengths and missing keys, and the DLC calls
 * share one parser, so that counts and indexes agree.
 */
#include "clientdll/apps/info/userappinfo.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/user/user.internal.h"
#include "common/log/enum_names.h"

#include <algorithm>

static constexpr size_t k_cchMaxSectionName = 63;

static void PrintAppInfoCommand( uintptr_t, CConCommandArgs &args, ConCommand * )
{
	if ( !args.BCheckArgCount( 1 ) )
		return;

	// The lambda takes the id by value, because the command's arguments may be gone by the time
	// the main loop runs it.
	GTavokEngine().RunOnMainLoop( [nAppID = args.ArgAsUint( 1 )] {
		const CAppData *pApp = GTavokEngine().GetAppInfoCache().FindAppWithInfo( nAppID );
		if ( !pApp )
			return Msg( "No app info for AppID %u\n", nAppID );

		Msg( "AppID %u, change number %u\n", nAppID, pApp->GetChangeNumber() );
		for ( int iSection = CAppData::k_iFirstSection; iSection <= CAppData::k_iLastSection; iSection++ )
		{
			if ( const KeyValues *pkvSection = pApp->GetSection( EAppInfoSection( iSection ) ) )
				pkvSection->Dump( false, true );
		}
	} );
}
static ConCommand s_commandPrintAppInfo( "app_info_print", PrintAppInfoCommand, "<appid> Prints the sections of an app's info" );

static const CAppData *FindAppWithInfo( AppId_t nAppID )
{
	return GTavokEngine().GetAppInfoCache().FindAppWithInfo( nAppID );
}

// A NULL value is a missing key.
static int32 CopyValue( const char *pchValue, char *pchDest, int32 cchDest )
{
	Q_strncpy( pchDest, OrEmpty( pchValue ), cchDest );
	// Returns the full length with the terminator, even if the copy was cut short. "public" gives
	// 7 for a buffer of 4, so a caller can see that it needs more room. An empty value gives 1,
	// which keeps it apart from a missing key.
	return pchValue ? Q_strlen( pchValue ) + 1 : 0;
}

// The section that a key like "config/installdir" begins with, or k_EAppInfoSectionUnknown.
static EAppInfoSection GetSectionOfKey( std::string_view key )
{
	// Without a slash, find returns npos, the largest size_t, so the one comparison below refuses
	// both such keys and names that are too long. "config/installdir" gives 6 and the name
	// "config".
	const size_t cchName = key.find( '/' );
	return cchName <= k_cchMaxSectionName ? EAppInfoSectionFromName( CUtlString( key.substr( 0, cchName ) ) )
										  : k_EAppInfoSectionUnknown;
}

int32 CUserAppInfo::GetAppData( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue )
{
	// Clears the buffer first, so that the early returns leave an empty string.
	Q_strncpy( pchValue, "", cchValue );
	if ( nAppID == k_uAppIdInvalid )
		return -1;

	const char *pchPath = OrEmpty( pchKey );
	EAppInfoSection eSection = GetSectionOfKey( pchPath );
	// A known section implies that the key has a slash, so strchr cannot return NULL here.
	if ( eSection != k_EAppInfoSectionUnknown )
		pchPath = strchr( pchPath, '/' ) + 1;
	else if ( const int32 cchConfigValue = GetUserAppConfigValue( nAppID, pchPath, pchValue, cchValue ); cchConfigValue > 0 )
		return cchConfigValue;
	else
		eSection = k_EAppInfoSectionCommon;

	const CAppData *pApp = FindAppWithInfo( nAppID );
	// -1 means that there is no info for the app, 0 that the info lacks the key.
	return pApp ? CopyValue( pApp->FindValue( eSection, pchPath ), pchValue, cchValue ) : -1;
}

// The built-in names are compared first, so an entry of the same name in the app's user config
// cannot replace them. "language" is the exception: there the config comes first.
int32 CUserAppInfo::GetUserAppConfigValue( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue )
{
	Q_strncpy( pchValue, "", cchValue );
	const CTavokClientApp *pApp = GTavokEngine().GetApplicationManager().GetApplication( nAppID );
	RTime32 rtimeLicensed;
	char szCountry[sizeof( CTavokLicense::m_rgchPurchaseCountryCode )];
	const bool bLicensed = m_user.GetLicenses().GetAppOwnershipInfo( nAppID, &rtimeLicensed, szCountry );
	// -1 is for an app that is neither known to the application manager nor licensed. For other
	// apps a missing key gives 0.
	if ( !pApp && !bLicensed )
		return -1;

	const auto BKeyIs = [pchKey]( const char *pchName ) { return Q_stricmp( OrEmpty( pchKey ), pchName ) == 0; };
	const auto CopyBool = [&]( bool bValue ) { return CopyValue( bValue ? "1" : "0", pchValue, cchValue ); };
	if ( BKeyIs( "subscribed" ) )
		return CopyBool( m_user.GetLicenses().BOwnsAppOrDepot( nAppID ) );
	if ( BKeyIs( "installed" ) )
		return CopyBool( pApp && pApp->BHasAnyState( k_EAppStateFullyInstalled ) );
	if ( BKeyIs( "lv" ) )
		return CopyBool( GetOwnershipFlags( nAppID ) & k_EAppOwernshipFlagsLowViolence );
	if ( BKeyIs( "purchasecountry" ) )
		return CopyValue( bLicensed ? szCountry : NULL, pchValue, cchValue );
	// strFolder is declared in the condition so that it outlives the copy of its text.
	if ( CUtlString strFolder; BKeyIs( "appinstalldir" ) )
		return CopyValue( pApp && pApp->GetInstallDir( &strFolder ) ? strFolder.Get() : NULL, pchValue, cchValue );

	// A key that holds a section has no value of its own, so it counts as not found.
	if ( KeyValues *pkv = pApp ? pApp->GetUserConfig()->FindKey( pchKey ) : NULL; pkv && !pkv->BIsSection() )
		return CopyValue( pkv->GetString(), pchValue, cchValue );
	// Reached only if the app's config names no language; the user's own language then stands in.
	if ( char szLanguage[64]; BKeyIs( "language" ) && m_user.GetLanguage( szLanguage, sizeof( szLanguage ) ) )
		return CopyValue( szLanguage, pchValue, cchValue );
	return 0;
}

// Collects flags over all active licenses whose package includes the app. One low-violence license
// is enough to set that flag, even if another license for the same app lacks it.
uint32 CUserAppInfo::GetOwnershipFlags( AppId_t nAppID )
{
	const RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	uint32 unFlags = k_EAppOwernshipFlagsNone;
	for ( const CTavokLicense &license : m_user.GetLicenses() )
	{
		if ( !license.BIsActive( rtimeNow ) || !m_user.BPackageIncludes( license.m_unPackageID, nAppID ) )
			continue;

		unFlags |= k_EAppOwernshipFlagsOwnsLicense;
		if ( CUserLicenses::BIsBasePackage( license.m_unPackageID ) )
			unFlags |= k_EAppOwernshipFlagsFreeLicense;
		if ( license.m_unFlags & k_ELicenseFlagsLowViolence )
			unFlags |= k_EAppOwernshipFlagsLowViolence;
	}
	return unFlags;
}

int32 CUserAppInfo::GetAppDataSection( AppId_t nAppID, EAppInfoSection eSection, void *pvData, int32 cubData, bool bSymbols )
{
	const KeyValues *pkvSection = GTavokEngine().GetAppInfoCache().FindSection( nAppID, eSection );
	// Declared out here because pkvSection may point to it until the section has been written to
	// the buffer.
	KeyValues kvLegacy( "" );
	if ( !pkvSection && GTavokEngine().GetLegacyLibrary().BGetAppDataSection( nAppID, &kvLegacy ) )
		pkvSection = &kvLegacy;

	CUtlBuffer buf;
	if ( !pkvSection || !pkvSection->WriteAsBinary( buf, false, bSymbols ) )
		return 0;
	if ( cubData > 0 )
		buf.GetUpTo( pvData, cubData );
	// Returns the size of the whole section, not of the part copied. A 500-byte section with room
	// for 100 returns 500, and a call with cubData 0 only asks for the size.
	return buf.TellPut();
}

bool CUserAppInfo::RequestAppInfoUpdate( const AppId_t *pnAppIDs, int32 cAppIDs, bool bForce )
{
	// The count must be positive before the cast below, which would turn -1 into an enormous span.
	if ( !m_user.BLoggedOn() || !pnAppIDs || cAppIDs <= 0 )
		return false;

	GTavokEngine().GetProductInfoSchedule().RequestApps( { pnAppIDs, size_t( cAppIDs ) }, bForce );
	return true;
}

bool CUserAppInfo::BSendClientAppInfoUpdate( bool bRequestChangelist )
{
	return GTavokEngine().GetProductInfoSchedule().BSendClientAppInfoUpdate( m_user, bRequestChangelist );
}

bool CUserAppInfo::BReloadLocalAppInfoOverrides()
{
	const bool bLoaded = GTavokEngine().GetAppInfoCache().BReloadOverrides();
	// The apps are evaluated again whether or not the overrides loaded.
	m_user.GetAppManager().EvaluateAllApps();
	return bLoaded;
}

// An app's id is read straight from the game id. A mod is found by a linear search for the app
// whose "gameid" text, read as a decimal number, equals the whole 64-bit id.
AppId_t CUserAppInfo::GetInternalAppIDFromGameID( CGameID gameID )
{
	if ( gameID.GetType() == k_EGameIDTypeApp )
		return gameID.AppID();
	if ( gameID.GetType() != k_EGameIDTypeMod )
		return k_uAppIdInvalid;

	for ( const auto &[nAppID, pApp] : GTavokEngine().GetAppInfoCache().GetApps() )
	{
		if ( Q_strtoui64( pApp->GetString( k_EAppInfoSectionCommon, "gameid" ), NULL, 10 ) == gameID.ToUint64() )
			return nAppID;
	}
	return k_uAppIdInvalid;
}

// The result is sorted because GetAllOwnedMultiplayerApps searches it by halves. Ids that occur in
// several packages stay in it more than once.
std::vector< uint32 > CUserAppInfo::GetOwnedAppsAndDepots()
{
	const RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	std::vector< uint32 > vecIDs;
	for ( const CTavokLicense &license : m_user.GetLicenses() )
	{
		const CPackageInfo *pPackage = license.BIsActive( rtimeNow )
			? GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, true )
			: NULL;
		if ( !pPackage || !pPackage->BHasInfo() )
			continue;
		vecIDs.insert( vecIDs.end(), pPackage->GetAppIDs().begin(), pPackage->GetAppIDs().end() );
		vecIDs.insert( vecIDs.end(), pPackage->GetDepotIDs().begin(), pPackage->GetDepotIDs().end() );
	}
	std::ranges::sort( vecIDs );
	return vecIDs;
}

int32 CUserAppInfo::GetAllOwnedMultiplayerApps( AppId_t *pnAppIDs, int32 cMaxAppIDs )
{
	const std::vector< uint32 > vecOwned = GetOwnedAppsAndDepots();
	int32 cAppIDs = 0;
	for ( const auto &[nAppID, pApp] : GTavokEngine().GetAppInfoCache().GetApps() )
	{
		// Once the array is full the loop runs on without writing, so the result never exceeds
		// cMaxAppIDs. Depot ids in vecOwned do no harm, as only cached apps are looked up.
		if ( cAppIDs < cMaxAppIDs && std::ranges::binary_search( vecOwned, nAppID ) &&
			Q_atoi( pApp->GetString( k_EAppInfoSectionCommon, "multiplayer" ) ) != 0 )
			pnAppIDs[cAppIDs++] = nAppID;
	}
	return cAppIDs;
}

void CUserAppInfo::NotifyAppEventTriggered( AppId_t nAppID, uint32 eEvent )
{
	m_user.TrackAppUsageEvent( CGameID::FromAppID( nAppID ), eEvent, "" );
}

// The ids of "extended/dlc", which has commas between them.
static CUtlVector< AppId_t > GetDLCList( AppId_t nAppID )
{
	CUtlVector< AppId_t > vecDLC;
	const CAppData *pApp = FindAppWithInfo( nAppID );
	// Each pass ends on a comma or on the terminator, and the step skips only a comma, so it
	// cannot run past the end. "10,20" gives 10, moves to the comma, steps over it, gives 20 and
	// stops.
	for ( const char *pch = pApp ? pApp->GetString( k_EAppInfoSectionExtended, "dlc" ) : ""; *pch; pch += *pch == ',' )
	{
		// Empty or non-numeric entries parse as 0 and are left out, so "10,,20" has two ids, with
		// 20 at index 1.
		if ( const AppId_t nDLCAppID = AppId_t( Q_strtoui64( pch, NULL, 10 ) ) )
			vecDLC.AddToTail( nDLCAppID );
		pch += strcspn( pch, "," );
	}
	return vecDLC;
}

int32 CUserAppInfo::GetDLCCount( AppId_t nAppID )
{
	return GetDLCList( nAppID ).Count();
}

bool CUserAppInfo::BGetDLCDataByIndex(
	AppId_t nAppID, int32 iDLC, AppId_t *pnDLCAppID, bool *pbAvailable, char *pchName, int32 cchName )
{
	std::fill_n( pchName, cchName, '\0' );  // the whole buffer goes back through the pipe
	const CUtlVector< AppId_t > vecDLC = GetDLCList( nAppID );
	// Refuses negative indexes as well as those past the end. On false, pnDLCAppID and pbAvailable
	// are left unwritten.
	if ( !vecDLC.IsValidIndex( iDLC ) )
		return false;

	// A DLC that the user does not own has no record yet. This creates one, so that its info is fetched.
	const CAppData &dlc = *GTavokEngine().GetAppInfoCache().GetAppData( vecDLC[iDLC] );
	*pnDLCAppID = dlc.GetAppID();
	*pbAvailable = dlc.GetReleaseState() == k_EAppReleaseStateReleased;
	Q_strncpy( pchName, dlc.GetString( k_EAppInfoSectionCommon, "name" ), cchName );
	return true;
}

bool CUserAppInfo::BIsDlcInstalled( AppId_t nAppID, AppId_t nDLCAppID )
{
	return m_user.GetLicenses().BOwnsAppOrDepot( nDLCAppID ) && m_user.GetAppManager().BAreDlcDepotsMounted( nAppID, nDLCAppID );
}

void CUserAppInfo::NotifyDlcInstalled( AppId_t nDLCAppID )
{
	// The app evaluated is the DLC's parent, which only the DLC's info names. Without that info
	// nothing happens.
	if ( const CAppData *pDLC = FindAppWithInfo( nDLCAppID ) )
		m_user.GetAppManager().EvaluateApp( pDLC->GetParentAppID() );
}

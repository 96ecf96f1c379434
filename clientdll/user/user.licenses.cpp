#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/user/user.internal.h"
#include "clientdll/user/usermessages.h"
#include "clientdll/friends/userfriends.h"
#include "common/settings/deployment.h"
#include "common/settings/registry.h"
#include "corestd/commandline.h"

#include <algorithm>

static CCommandLineParam s_paramCyberCafe( "-cybercafe", "Forces cyber cafe mode for debugging" );

static constexpr PackageId_t k_unPackageIDBase = 0;
static constexpr PackageId_t k_unPackageIDPlaceholder = 0x7FFFFFFF;  // no info exists for it

static void PrintLicensesCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->PrintLicenses();
	} );
}
static ConCommand s_commandPrintLicenses( "licenses_print3", PrintLicensesCommand, "display users's Tavok3 licenses" );

void CUser::LoadLicenses()
{
	m_licenses.Load( GetConfigStore() );
	m_bLicensesChanged = true;
}

bool CUser::SetLicenses( CUtlVector< CTavokLicense > &vecNew )
{
	bool bChanged = m_licenses.BReplace( vecNew );
	if ( bChanged )
		m_licenses.Save( GetConfigStore() );

	// The first list after a logon is announced even if it equals the stored one.
	bool bFirst = !std::exchange( m_bLicensesReceived, true );
	m_bLicensesChanged |= bChanged || bFirst;
	BCheckLicensesUpdated( true );
	if ( bFirst )
		m_pAppInfo->BSendClientAppInfoUpdate( true );
	return bChanged;
}

bool CUser::BIsBasePackage( PackageId_t unPackageID )
{
	return unPackageID == k_unPackageIDBase || unPackageID == PackageId_t( g_PackageIDAnonymous.GetInt() );
}

// Creates the app's record, so an app that is not known is asked for.
static bool BAppKnown( AppId_t nAppID )
{
	const CAppData *pApp = GTavokEngine().GetAppInfoCache().GetAppData( nAppID );
	return pApp->BHasInfo() || pApp->BIsUnknownToService();
}

// It never stops early, so that all that is missing goes into one request. A list without a base package is incomplete.
bool CUser::BLicensedProductsKnown()
{
	bool bAllKnown = true;
	bool bClientAppKnown = false;
	for ( const CTavokLicense &license : m_licenses )
	{
		if ( license.m_unPackageID == k_unPackageIDPlaceholder || license.m_unPackageID == k_uPackageIdInvalid )
			continue;

		const CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, true );
		bAllKnown &= pPackage->BHasInfo() || pPackage->BIsUnknownToService();
		for ( AppId_t nAppID : pPackage->GetAppIDs() )
			bAllKnown &= BAppKnown( nAppID );
		if ( BIsBasePackage( license.m_unPackageID ) )
			bClientAppKnown = BAppKnown( g_AppIDClient.GetInt() );
	}
	return bAllKnown && bClientAppKnown;
}

int CUser::CountUnknownPackages() const
{
	return std::ranges::count_if( m_licenses, []( const CTavokLicense &license ) {
		const CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( license.m_unPackageID, false );
		return pPackage && pPackage->BIsUnknownToService();
	} );
}

bool CUser::BCheckLicensesUpdated( bool bRefreshMissingApps )
{
	// A package that the service has learned of since then brings apps that nobody has asked for yet.
	m_bLicensesChanged |= CountUnknownPackages() < m_cUnknownPackagesAnnounced;
	if ( !m_bLicensesChanged )
		return true;
	if ( !m_bLicensesReceived )
		return false;

	if ( bRefreshMissingApps )
		GTavokEngine().GetAppInfoCache().MarkUnknownAppsForUpdate();
	if ( !BLicensedProductsKnown() )
		return false;

	m_bLicensesChanged = false;
	m_cUnknownPackagesAnnounced = CountUnknownPackages();
	UpdateCyberCafeAndAcademicFlags();
	m_pAppManager->OnLicensesComplete();
	PostCallbackToUI( LicensesUpdated_t() );
	for ( PackageId_t unPackageID : m_licenses.TakeChangedPackages() )
		PostCallbackToUI( LicenseChanged_t{ unPackageID } );
	return true;
}

// The service sends no list to an anonymous account. All of them hold the same package.
void CUser::GrantAnonymousLicense()
{
	CTavokLicense license;
	license.m_unPackageID = g_PackageIDAnonymous.GetInt();
	license.m_rtimeCreated = GTavokEngine().GetServerRealTime();
	license.m_eLicenseType = k_ELicenseTypeSinglePurchase;
	license.SetPurchaseCountryCode( GTavokEngine().GetIPCountry() );

	CUtlVector< CTavokLicense > vecLicenses;
	vecLicenses.AddToTail( license );
	m_bLicensesReceived = false;  // it is the first list of this logon, even if an earlier logon made an equal one
	SetLicenses( vecLicenses );
}

// The account of a cyber cafe is shared by its guests, so it appears online only if the owner has asked for that.
static bool BCafeAllowsFriends()
{
	uint32 unEnabled = 0;
	return BGetRegistryValueUint(
			   k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok\\Cafe", "FriendsAutoLoginEnabled", &unEnabled ) &&
		unEnabled != 0;
}

void CUser::UpdateCyberCafeAndAcademicFlags()
{
	m_bCyberCafe = GTavokEngine().GetConnectedUniverse() != k_EUniversePublic && s_paramCyberCafe.BIsPresent();
	m_bAcademicAccount = false;

	RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	for ( const CTavokLicense &license : m_licenses )
	{
		if ( !license.BIsActive( rtimeNow ) )
			continue;
		m_bCyberCafe |= license.m_unPackageID == PackageId_t( g_PackageIDCyberCafe.GetInt() );
		m_bAcademicAccount |= BSettingListsID( g_PackageIDsAcademic, license.m_unPackageID );
	}

	if ( m_bCyberCafe && !BCafeAllowsFriends() )
		m_pUserFriends->SetPersonaState( k_EPersonaStateOffline );
}

bool CUser::BOwnsAppOrDepot( uint32 unAppOrDepotID )
{
	RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	for ( const CTavokLicense &license : m_licenses )
	{
		if ( license.BIsActive( rtimeNow ) && BPackageIncludes( license.m_unPackageID, unAppOrDepotID ) )
			return true;
	}
	return false;
}

bool CUser::GetAppOwnershipInfo( AppId_t nAppID, RTime32 *prtimeCreated, char *pchCountryCode )
{
	const CTavokLicense *pOldest = NULL;
	for ( const CTavokLicense &license : m_licenses )
	{
		if ( ( !pOldest || license.m_rtimeCreated < pOldest->m_rtimeCreated ) &&
			BPackageIncludes( license.m_unPackageID, nAppID ) )
			pOldest = &license;
	}
	if ( !pOldest )
		return false;

	*prtimeCreated = pOldest->m_rtimeCreated;
	Q_strncpy( pchCountryCode, pOldest->m_rgchPurchaseCountryCode, sizeof( pOldest->m_rgchPurchaseCountryCode ) );
	return true;
}

bool CUser::CancelLicense( PackageId_t unPackageID, int32 nCancelReason )
{
	CClientMsg< MsgClientCancelLicense_t > msg;
	msg.Body() = { unPackageID, nCancelReason };
	return GetCMInterface().BSendClientMsgIfLoggedOn( msg );
}

const char *CUser::GetLicensePurchaseCountryCode( uint32 i )
{
	return m_licenses.GetLicense( i ).m_rgchPurchaseCountryCode;
}

bool CUser::GetLicenseInfo( uint32 i, RTime32 *prtimeCreated, RTime32 *prtimeNextProcess, uint32 *pnMinuteLimit,
	uint32 *pnMinutesUsed, EPaymentMethod *pePaymentMethod, uint32 *punFlags, uint32 *pnTerritoryCode, char *pchCountryCode )
{
	if ( i >= GetNumLicenses() )
		return false;

	const CTavokLicense &license = m_licenses.GetLicense( i );
	*prtimeCreated = license.m_rtimeCreated;
	*prtimeNextProcess = license.GetTimeNextProcess();
	*pnMinuteLimit = license.m_nMinuteLimit;
	*pnMinutesUsed = license.m_nMinutesUsed;
	*pePaymentMethod = license.m_ePaymentMethod;
	*punFlags = license.m_unFlags;
	*pnTerritoryCode = license.m_nTerritoryCode;
	Q_strncpy( pchCountryCode, license.m_rgchPurchaseCountryCode, sizeof( license.m_rgchPurchaseCountryCode ) );
	return true;
}

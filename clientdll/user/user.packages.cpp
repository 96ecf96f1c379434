// What the user's interfaces tell about apps and packages. The engine's caches hold the info.

#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/installscriptmanager.h"
#include "clientdll/user/user.internal.h"

#include <algorithm>

// With bAsk, a package that has no record is asked for.
static CPackageInfo *FindPackageWithInfo( PackageId_t unPackageID, bool bAsk )
{
	CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( unPackageID, bAsk );
	return pPackage && pPackage->BHasInfo() ? pPackage : NULL;
}

CUtlString CUser::GetAppInfoValue( AppId_t nAppID, const char *pchPath )
{
	CUtlVector< char > vecValue;
	vecValue.SetCount( std::max( GetAppInfo().GetAppData( nAppID, pchPath, NULL, 0 ), 1 ) );
	GetAppInfo().GetAppData( nAppID, pchPath, vecValue.Base(), vecValue.Count() );
	return vecValue.Base();
}

bool CUser::BPackageIncludes( PackageId_t unPackageID, uint32 unAppOrDepotID )
{
	const CPackageInfo *pPackage = FindPackageWithInfo( unPackageID, true );
	return pPackage && pPackage->BIncludes( unAppOrDepotID );
}

int32 CUser::GetPackageName( PackageId_t unPackageID, char *pchName, int32 cchName )
{
	CPackageInfo *pPackage = FindPackageWithInfo( unPackageID, false );
	const int32 cchNeeded = pPackage ? Q_strlen( pPackage->GetName() ) + 1 : 0;
	Q_strncpy( pchName, pPackage && cchNeeded <= cchName ? pPackage->GetName() : "", cchName );
	return cchNeeded;
}

bool CUser::GetPackageInfo( PackageId_t unPackageID, uint32 *pcApps, uint32 *pcDepots, uint32 *peBillingType,
	uint32 *peLicenseType, uint32 *peStatus, uint32 *punNumber6, uint32 *punNumber7, uint32 *punNumber8, bool *pbRequiresShipping,
	bool *pbFlag )
{
	const CPackageInfo *pPackage = FindPackageWithInfo( unPackageID, true );
	if ( !pPackage )
		return false;

	*pcApps = pPackage->GetAppIDs().Count();
	*pcDepots = pPackage->GetDepotIDs().Count();
	*peBillingType = pPackage->GetBillingType();
	*peLicenseType = pPackage->GetLicenseType();
	*peStatus = pPackage->GetStatus();
	*punNumber6 = pPackage->GetValue( 0 );
	*punNumber7 = pPackage->GetValue( 1 );
	*punNumber8 = pPackage->GetValue( 2 );
	*pbRequiresShipping = pPackage->BRequiresShipping();
	*pbFlag = false;
	return true;
}

uint32 CUser::GetAppsInPackage( PackageId_t unPackageID, AppId_t *pnIDs, int32 cMaxIDs, bool bExcludeDepots, bool bExcludeApps )
{
	const CPackageInfo *pPackage = FindPackageWithInfo( unPackageID, false );
	if ( !pPackage )
		return uint32( -1 );

	CUtlVector< uint32 > vecIDs;
	if ( !bExcludeApps )
		vecIDs.AddVectorToTail( pPackage->GetAppIDs() );
	if ( !bExcludeDepots )
		vecIDs.AddVectorToTail( pPackage->GetDepotIDs() );
	if ( vecIDs.Count() > cMaxIDs )
		return uint32( -1 );

	std::ranges::copy( vecIDs, pnIDs );
	return vecIDs.Count();
}

int32 CUser::GetPackageExtendedInfo( PackageId_t unPackageID, void *pvData, int32 cubData, bool bUseSymbols )
{
	Q_strncpy( static_cast< char * >( pvData ), "", cubData );
	const CPackageInfo *pPackage = FindPackageWithInfo( unPackageID, false );
	CUtlBuffer buf;
	if ( !pPackage || pPackage->GetKeyValues().IsEmpty() || !pPackage->GetKeyValues().WriteAsBinary( buf, false, bUseSymbols ) )
		return 0;

	if ( buf.TellPut() <= cubData )
		buf.Get( pvData, buf.TellPut() );
	return buf.TellPut();
}

bool CUser::RunInstallScript( const AppId_t *pnAppIDs, int32 cAppIDs, const char *, const char *, bool )
{
	return CInstallScriptManager::BRunInstallScripts( { pnAppIDs, size_t( pnAppIDs ? std::max( cAppIDs, 0 ) : 0 ) } );
}

// A script has finished when RunInstallScript returns, so there is never one to report on.
AppId_t CUser::IsInstallScriptRunning()
{
	return k_uAppIdInvalid;
}

bool CUser::GetInstallScriptState( char *pchText, int32 cchText, uint32 *, uint32 * )
{
	Q_strncpy( pchText, "", cchText );
	return false;
}

// The methods of CUser whose whole work is a look-up in the caches of app and package info, or a call of the install
// script manager. The library has none of these yet, so each gives the result for "no info" or "failed".

#include "clientdll/user/user.internal.h"

CUtlString CUser::GetAppInfoValue( AppId_t, const char * )
{
	return {};
}

bool CUser::BIsSubscribedApp( AppId_t )
{
	return false;
}

bool CUser::BPackageIncludes( PackageId_t, uint32 )
{
	return false;
}

int32 CUser::GetPackageName( PackageId_t, char *pchName, int32 cchName )
{
	Q_strncpy( pchName, "", cchName );
	return 0;
}

bool CUser::GetPackageInfo(
	PackageId_t, uint32 *, uint32 *, uint32 *, uint32 *, uint32 *, uint32 *, uint32 *, uint32 *, bool *, bool * )
{
	return false;
}

uint32 CUser::GetAppsInPackage( PackageId_t, AppId_t *, int32, bool, bool )
{
	return uint32( -1 );
}

int32 CUser::GetPackageExtendedInfo( PackageId_t, void *pvData, int32 cubData, bool )
{
	Q_strncpy( static_cast< char * >( pvData ), "", cubData );
	return 0;
}

void CUser::PrintLicenses()
{
	for ( const CTavokLicense &license : m_licenses )
		Msg( "License Unknown (%u): missing package data\n", license.m_unPackageID );
}

bool CUser::RunInstallScript( const AppId_t *, int32, const char *, const char *, bool )
{
	return false;
}

AppId_t CUser::IsInstallScriptRunning()
{
	return k_uAppIdInvalid;
}

bool CUser::GetInstallScriptState( char *pchText, int32 cchText, uint32 *, uint32 * )
{
	Q_strncpy( pchText, "", cchText );
	return false;
}

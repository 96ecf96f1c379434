#include "clientdll/cloud/remotestoragenames.h"

#include "common/log/enum_names.h"
#include "common/settings/deployment.h"
#include "core0/pathtools.h"

CRemoteStorageFilename::CRemoteStorageFilename( const char *pchName )
{
	if ( !pchName || !*pchName )
		return;

	char rgchFixed[k_cchMax + 1];
	const bool bFixed = V_FixupPathName( rgchFixed, sizeof( rgchFixed ), pchName );
	if ( bFixed )
		m_sName = rgchFixed + strspn( rgchFixed, "/" );
	m_bValidChars = !strpbrk( bFixed ? rgchFixed : pchName, ":*\"<>|" );
	m_bValidPath = !m_sName.IsEmpty();
}

CUtlString FormatRootedFileName( ERemoteStorageFileRoot eRoot, const char *pchName )
{
	CUtlString sRooted;
	if ( eRoot != k_ERemoteStorageFileRootDefault )
		sRooted.Format( "%%%s%%%s", PchNameFromERemoteStorageFileRoot( eRoot ), pchName );
	else
		sRooted.Format( "%s%s", pchName[0] == '%' ? "%" : "", pchName );
	return sRooted;
}

void ParseRootedFileName( const char *pchText, ERemoteStorageFileRoot *peRoot, const char **ppchName )
{
	*peRoot = k_ERemoteStorageFileRootDefault;
	*ppchName = pchText;
	const char *pchSecond = pchText[0] == '%' ? strchr( pchText + 1, '%' ) : NULL;
	if ( !pchSecond )
		return;

	if ( pchSecond == pchText + 1 )
	{
		*ppchName = pchSecond;
		return;
	}
	*peRoot = ERemoteStorageFileRootFromName( CUtlString( std::string_view( pchText + 1, pchSecond ) ) );
	*ppchName = pchSecond + 1;
}

bool BIsClientUIAppID( AppId_t nAppID )
{
	return nAppID == AppId_t( g_AppIDClient.GetInt() ) || BSettingListsID( g_AppIDsClientUI, nAppID );
}

bool BIsReservedClientAppID( AppId_t nAppID )
{
	return BIsClientUIAppID( nAppID ) || BIsScreenshotsAppID( nAppID ) || BIsClientLogsAppID( nAppID );
}

bool BIsScreenshotsAppID( AppId_t nAppID )
{
	return nAppID == AppId_t( g_AppIDScreenshots.GetInt() );
}

bool BIsClientLogsAppID( AppId_t nAppID )
{
	return nAppID == AppId_t( g_AppIDClientLogs.GetInt() );
}

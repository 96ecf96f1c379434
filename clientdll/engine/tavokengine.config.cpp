// Where the servers are: the client configuration file, the lists kept from earlier sessions, and the nearest cell.

#include "clientdll/engine/config/clientconfig.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/findbestcell.h"
#include "clientdll/engine/tavokengine.h"
#include "common/log/enum_names.h"
#include "common/net/net_misc.h"
#include "core0/system.h"
#include "core1/convar.h"

#include <algorithm>

namespace
{
ConVar s_findBestCellStartupDelay( "findbestcellstartupdelay", "600" );

constexpr int64 k_cMicroSecCellSearchPutOff = 300 * k_cMicroSecPerSecond;

struct ServerListKeys_t
{
	ServerListKeys_t( EUniverse eUniverse, const char *pchServerType )
	{
		m_strList = "Software\\Zorvo\\Tavok\\";
		if ( eUniverse != k_EUniversePublic )
			m_strList.AppendFormat( "%s\\", PchNameFromEUniverse( eUniverse ) );
		m_strList += pchServerType;
		m_strVersion.Format( "%sVer", m_strList.Get() );
	}

	CUtlString m_strList;
	CUtlString m_strVersion;
};
}  // namespace

void CTavokEngine::LoadClientConfig()
{
	ClientConfig_t config;
	config.Load( GetInstallPath() );

	if ( config.m_vecCMOverride )
		m_vecCMOverride.Swap( *config.m_vecCMOverride );
	SetConnectedUniverse( config.m_eUniverse != k_EUniverseInvalid ? config.m_eUniverse : m_eUniverse );
	Assert( GetConnectedUniverse() > k_EUniverseInvalid && GetConnectedUniverse() < k_EUniverseMax );
}

void CTavokEngine::ParseServerAddressList( const char *pchList, CUtlVector< netadr_t > &vecAddresses )
{
	vecAddresses.RemoveAll();
	for ( std::string_view entry : Q_SplitString( pchList, ';' ) )
	{
		netadr_t adr;
		if ( adr.SetFromString( CUtlString( entry ) ) && adr.ip != 0 && adr.port != 0 )
			vecAddresses.AddToTail( adr );
	}
}

bool CTavokEngine::BUpdateCachedServerList( const char *pchServerType, const CUtlVector< netadr_t > &vecAddresses, int nVersion )
{
	CUtlStringBuilder strList;
	for ( const netadr_t &adr : vecAddresses )
	{
		const CUtlStringBuilder strEntry( "%s%s", strList.IsEmpty() ? "" : ";", NetAdrToString( adr ) );
		if ( strList.Length() + strEntry.Length() > CConfigStore::k_cchMaxString )
			break;
		strList.Append( strEntry );
	}

	const ServerListKeys_t keys( m_eUniverse, pchServerType );
	m_pConfigStore->SetString( k_EConfigStoreInstall, keys.m_strList, strList );
	m_pConfigStore->SetInt( k_EConfigStoreInstall, keys.m_strVersion, nVersion );

	if ( Q_stricmp( pchServerType, "CS" ) == 0 )
	{
		m_vecCSAddressesToPing.SetFromArray( vecAddresses.Base(), vecAddresses.Count() );

		// The random delay spreads the searches of the many clients that log on at the same time.
		const int cMaxSeconds = std::max( s_findBestCellStartupDelay.GetInt(), 1 );
		if ( !m_ScheduledFindBestCell.BIsScheduled() )
			m_ScheduledFindBestCell.Schedule( WeakRandomInt( 1, cMaxSeconds ) * k_cMicroSecPerSecond );
	}
	return true;
}

bool CTavokEngine::BReadCachedServerList( const char *pchServerType, CUtlVector< netadr_t > &vecAddresses, int nExpectedVersion )
{
	const ServerListKeys_t keys( m_eUniverse, pchServerType );
	if ( m_pConfigStore->GetInt( k_EConfigStoreInstall, keys.m_strVersion, 0 ) == nExpectedVersion )
	{
		const char *pchList = m_pConfigStore->GetString( k_EConfigStoreInstall, keys.m_strList, "" );
		if ( *pchList )
		{
			ParseServerAddressList( pchList, vecAddresses );
			return true;
		}
	}

	m_pConfigStore->RemoveKey( k_EConfigStoreInstall, keys.m_strList );
	m_pConfigStore->RemoveKey( k_EConfigStoreInstall, keys.m_strVersion );
	return false;
}

void CTavokEngine::ScheduledFindBestCell()
{
	if ( GetJobMgr().BHasJob( m_JobIDFindBestCell ) )
	{
		m_ScheduledFindBestCell.Schedule( k_cMicroSecCellSearchPutOff );
		return;
	}

	CJob *pJob = new CFindBestCellIDJob( m_vecCSAddressesToPing );
	m_JobIDFindBestCell = pJob->GetJobID();
	pJob->StartJob();
}

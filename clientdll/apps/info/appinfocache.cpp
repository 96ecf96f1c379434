/*
 * Keeps one record for each app id, with the app's info and what is known about its age, and saves
 * them in one cache file for the current universe. The Mark functions note which records need
 * newer info; BNeedsRequest tells whether a request is due, BeginRequest collects its apps, and
 * UndoRequest makes them eligible again. m_bMayNeedRequest spares BNeedsRequest a search of the
 * map when nothing has happened. m_cChanges counts edits, and BYieldingSaveIfChanged compares it
 * with the count at the last save.
 */
#include "clientdll/apps/info/appinfocache.h"

#include "clientdll/apps/info/infocachefile.h"
#include "common/jobs/joblocal.h"
#include "common/settings/clientdirectories.h"
#include "core1/fileio.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

static constexpr InfoCacheFile_t k_file = { "appinfo.vdf", "TVIA", k_uAppIdInvalid };

CAppData *CAppInfoCache::GetAppData( AppId_t nAppID )
{
	std::unique_ptr< CAppData > &pApp = m_mapApps.FindOrInsert( nAppID );
	if ( pApp )
		return pApp.get();

	pApp = std::make_unique< CAppData >( nAppID );
	if ( nAppID == k_uAppIdInvalid )
		pApp->SetUnknownToService();
	// A new record may need a request, but m_cChanges stays as it is: creating a record is not by
	// itself a reason to save.
	m_bMayNeedRequest = true;
	return pApp.get();
}

CAppData *CAppInfoCache::FindAppData( AppId_t nAppID ) const
{
	const std::unique_ptr< CAppData > *ppApp = m_mapApps.FindElement( nAppID );
	return ppApp ? ppApp->get() : NULL;
}

CAppData *CAppInfoCache::FindAppWithInfo( AppId_t nAppID ) const
{
	CAppData *pApp = FindAppData( nAppID );
	return pApp && pApp->BHasInfo() ? pApp : NULL;
}

// The change is counted when the pointer is handed out, so this is for callers that are about to
// modify the record. FindAppData is for reading.
CAppData *CAppInfoCache::EditAppData( AppId_t nAppID )
{
	CAppData *pApp = FindAppData( nAppID );
	if ( pApp )
		OnRecordChanged();
	return pApp;
}

void CAppInfoCache::OnRecordChanged()
{
	m_cChanges++;
	m_bMayNeedRequest = true;
}

KeyValues *CAppInfoCache::FindSection( AppId_t nAppID, EAppInfoSection eSection ) const
{
	const CAppData *pApp = FindAppData( nAppID );
	return pApp ? pApp->GetSection( eSection ) : NULL;
}

void CAppInfoCache::MarkUnknownAppsForUpdate()
{
	for ( auto &[nAppID, pApp] : m_mapApps )
	{
		const bool bLacksInfo = pApp->m_unChangeNumber == 0 || pApp->BHasFlag( k_EAppDataFlagMissingToken );
		if ( nAppID == k_uAppIdInvalid || !bLacksInfo )
			continue;

		pApp->m_unFlags &= ~( k_EAppDataFlagUnknown | k_EAppDataFlagTokenDenied );
		pApp->m_bTried = false;
		m_bMayNeedRequest = true;
	}
}

void CAppInfoCache::SetWantedChangeNumber( CAppData &app, uint32 unChangeNumber )
{
	if ( app.m_nAppID == k_uAppIdInvalid || unChangeNumber <= app.m_unChangeNumber )
		return;

	// The wanted number only rises: with 100 present and 120 wanted, a report of 110 leaves 120,
	// but still clears m_bTried so that the app can be requested again.
	app.m_unWantedChangeNumber = std::max( app.m_unWantedChangeNumber, unChangeNumber );
	app.m_bTried = false;
	OnRecordChanged();
}

bool CAppInfoCache::MarkChanged( AppId_t nAppID, uint32 unChangeNumber )
{
	CAppData *pApp = FindAppData( nAppID );
	if ( !pApp )
		return false;

	SetWantedChangeNumber( *pApp, unChangeNumber );
	// True if the record is older than the reported number: with 100 present, 105 gives true and
	// 100 gives false.
	return pApp->m_unChangeNumber < unChangeNumber;
}

void CAppInfoCache::MarkOutOfDate( AppId_t nAppID )
{
	// One more than the present number is the smallest that counts as newer, so any later version
	// satisfies it.
	if ( CAppData *pApp = FindAppData( nAppID ) )
		SetWantedChangeNumber( *pApp, pApp->m_unChangeNumber + 1 );
}

void CAppInfoCache::MarkAllOutOfDate()
{
	for ( auto &[nAppID, pApp] : m_mapApps )
		SetWantedChangeNumber( *pApp, pApp->m_unChangeNumber + 1 );
}

void CAppInfoCache::MarkRequested( AppId_t nAppID )
{
	GetAppData( nAppID )->m_bRequested = m_bMayNeedRequest = true;
}

void CAppInfoCache::ClearRequested()
{
	// m_bMayNeedRequest may now be true without need; the next BNeedsRequest finds that out by its
	// search.
	for ( auto &[nAppID, pApp] : m_mapApps )
		pApp->m_bRequested = false;
}

void CAppInfoCache::ClearTried()
{
	for ( auto &[nAppID, pApp] : m_mapApps )
		pApp->m_bTried = false;
	m_bMayNeedRequest = true;
}

bool CAppInfoCache::BAnyApp( bool ( *pfnMatches )( const CAppData & ) ) const
{
	for ( const auto &[nAppID, pApp] : m_mapApps )
	{
		if ( pfnMatches( *pApp ) )
			return true;
	}
	return false;
}

bool CAppInfoCache::BHasRequestedApps() const
{
	return BAnyApp( []( const CAppData &app ) { return app.m_bRequested; } );
}

bool CAppInfoCache::BAllCurrent() const
{
	return !BAnyApp( []( const CAppData &app ) { return !app.BIsCurrent(); } );
}

bool CAppInfoCache::BNeedsRequest()
{
	// Once a search finds nothing, later calls return false without searching until the flag is
	// set again. Code that makes a record need a request must therefore set it, or the request is
	// never noticed.
	m_bMayNeedRequest = m_bMayNeedRequest && BAnyApp( []( const CAppData &app ) { return app.BNeedsRequest(); } );
	return m_bMayNeedRequest;
}

void CAppInfoCache::BeginRequest( CUtlVector< AppId_t > &vecApps, CUtlVector< AppId_t > &vecRequested )
{
	for ( auto &[nAppID, pApp] : m_mapApps )
	{
		if ( !pApp->BNeedsRequest() )
			continue;

		vecApps.AddToTail( nAppID );
		// vecRequested becomes the part of vecApps that was explicitly asked for. If apps 10 and
		// 20 need a request and only 20 was marked, vecApps gets both and vecRequested gets 20.
		// The mark is cleared here, and UndoRequest does not restore it.
		if ( std::exchange( pApp->m_bRequested, false ) )
			vecRequested.AddToTail( nAppID );
		pApp->m_bTried = true;
	}
}

void CAppInfoCache::UndoRequest( const CUtlVector< AppId_t > &vecApps )
{
	for ( AppId_t nAppID : vecApps )
	{
		if ( CAppData *pApp = FindAppData( nAppID ) )
			pApp->m_bTried = false;
	}
	m_bMayNeedRequest = true;
}

bool CAppInfoCache::BReloadOverrides()
{
	// The old overrides go first, so a file that is missing or damaged leaves none in force.
	for ( auto &[nAppID, pApp] : m_mapApps )
		pApp->SetOverrides( NULL );

	const CUtlStringBuilder strPath( "%s/config/appinfo_overrides.vdf", GetUserBaseFolder() );
	CUtlBuffer buf;
	KeyValues kvFile( "" );
	if ( !BLoadFileIntoBuffer( strPath, buf, true ) || !kvFile.LoadFromBuffer( strPath, buf ) ||
		Q_stricmp( kvFile.GetName(), "overrides" ) != 0 )
		return false;

	for ( const KeyValues *pkvApp = kvFile.GetFirstSectionKey(); pkvApp; pkvApp = pkvApp->GetNextSectionKey() )
	{
		// A name that does not begin with a number gives 0 and is skipped. An app without a record
		// gets one here.
		if ( const AppId_t nAppID = AppId_t( Q_strtoui64( pkvApp->GetName(), NULL, 10 ) ) )
			GetAppData( nAppID )->SetOverrides( pkvApp );
	}
	return true;
}

void CAppInfoCache::SetUniverse( EUniverse eUniverse )
{
	if ( eUniverse == m_eUniverse )
		return;

	// The order matters: Release resets m_eUniverse, and reading the file purges the map, so the
	// overrides can only be applied afterwards. Release destroys the records, so pointers to them
	// end here, and unsaved changes are dropped.
	Release();
	m_eUniverse = eUniverse;
	k_file.LoadFile( [&]( CUtlBuffer &buf ) { return BReadFromBuffer( buf, eUniverse ); } );
	BReloadOverrides();
}

void CAppInfoCache::Release()
{
	m_mapApps.Purge();
	m_eUniverse = k_EUniverseInvalid;
	m_cChanges = m_cChangesSaved = 0;
}

bool CAppInfoCache::BYieldingSaveIfChanged()
{
	// Writing can yield, and records may change meanwhile, so the count is taken first. If it was
	// 7 and rises to 8 during the save, 7 is stored, the result is false, and the next call saves
	// again.
	const uint32 cChanges = m_cChanges;
	if ( m_cChangesSaved != cChanges && k_file.BSaveFile( [this]( CUtlBuffer &buf ) { WriteToBuffer( buf, m_eUniverse ); } ) )
		m_cChangesSaved = cChanges;
	return m_cChangesSaved == m_cChanges;
}

bool CAppInfoCache::BReadFromBuffer( CUtlBuffer &buf, EUniverse eUniverse )
{
	m_mapApps.Purge();
	const bool bRead = k_file.BRead( buf, eUniverse,
		[this]( AppId_t nAppID, CUtlBuffer &bufRecord ) { return GetAppData( nAppID )->BReadFromCache( bufRecord ); } );
	// A file that fails halfway leaves an empty cache, not a part of one.
	if ( !bRead )
		m_mapApps.Purge();
	return bRead;
}

void CAppInfoCache::WriteToBuffer( CUtlBuffer &buf, EUniverse eUniverse ) const
{
	k_file.WriteHead( buf, eUniverse );
	CJobLocal< CUtlBuffer > bufRecord;
	for ( const auto &[nAppID, pApp] : m_mapApps )
	{
		// A record with the end id would look like the end of the list to a reader.
		if ( nAppID == k_file.m_unEndID )
			continue;

		bufRecord->Clear();
		pApp->WriteToCache( *bufRecord );
		k_file.WriteRecord( buf, nAppID, *bufRecord );

		// Records are added meanwhile, but never removed.
		if ( g_pJobCur )
			g_pJobCur->BYieldingYieldIfTimeSliceUsed();
	}
	k_file.WriteEnd( buf );
}

void CAppInfoCache::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CAppInfoCache", this, pchName );
	ValidateOwned( m_mapApps );
	for ( auto &[nAppID, pApp] : m_mapApps )
		ValidateOwned( pApp );
}

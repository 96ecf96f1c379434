/*
 * Holds a record for each known package, tells the jobs which ones to ask for, and keeps the
 * records in a cache file. The service's bytes are parsed into a tree and two sorted id lists but
 * also kept as received, so saving writes them back and loading uses the same parser. A job calls
 * BeginRequest, changes records through EditPackageInfo, and calls UndoRequest if it fails.
 * Between these steps m_bDirty tells that the file is behind, and m_bMayNeedRequest that a search
 * for packages to request may find one.
 */
#include "clientdll/apps/info/packageinfocache.h"

#include "clientdll/apps/info/infocachefile.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"

#include <algorithm>

static constexpr InfoCacheFile_t k_file = { "packageinfo.vdf", "TVIP", k_uPackageIdInvalid };
static constexpr uint32 k_nPackageBufferVersion = 1;

// A missing list gives an empty vector. The ids are sorted because BIncludes finds them by binary
// search.
static CUtlVector< uint32 > ReadSortedIDs( const KeyValues *pkvList )
{
	CUtlVector< uint32 > vecIDs;
	for ( const KeyValues *pkv = pkvList ? pkvList->GetFirstValueKey() : NULL; pkv; pkv = pkv->GetNextValueKey() )
		vecIDs.AddToTail( uint32( pkv->GetUint64() ) );
	std::ranges::sort( vecIDs );
	return vecIDs;
}

uint32 CPackageInfo::GetValue( int iValue ) const
{
	return m_kv.GetInt( CFormatBuffer< 24 >( "value%d", iValue ).Get() );
}

bool CPackageInfo::BIncludes( uint32 unAppOrDepotID ) const
{
	return std::ranges::binary_search( m_vecAppIDs, unAppOrDepotID ) ||
		std::ranges::binary_search( m_vecDepotIDs, unAppOrDepotID );
}

bool CPackageInfo::BConfirm( uint32 unChangeNumber, const CSHA &sha )
{
	m_bUnknownToService = false;
	const bool bHeld = BHasInfo() && sha == m_SHA && unChangeNumber != 0;
	if ( bHeld )
		m_unChangeNumber = unChangeNumber;
	// If change 50 is held and the service reports 50 with another digest, the latest becomes 51,
	// so the record is out of date although the numbers agree.
	m_unLatestChangeNumber = bHeld ? unChangeNumber : std::max( unChangeNumber, m_unChangeNumber + 1 );
	return bHeld;
}

bool CPackageInfo::BReplaceFromBuffer( std::string_view bytes, uint32 unChangeNumber, const CSHA &sha )
{
	CUtlBuffer buf( bytes.data(), bytes.size(), CUtlBuffer::READ_ONLY );
	KeyValues kv( "" );
	// The version is read first, which leaves the buffer at the start of the tree. The tree goes
	// into a local variable, so a failed parse does not touch the record.
	if ( unChangeNumber == 0 || buf.GetUnsignedInt() != k_nPackageBufferVersion || !kv.ReadAsBinary( buf ) )
		return false;

	m_kv = kv;
	m_vecAppIDs = ReadSortedIDs( kv.FindKey( "appids" ) );
	m_vecDepotIDs = ReadSortedIDs( kv.FindKey( "depotids" ) );
	// Kept whole, with the version in front, because BReadFromCache passes these bytes to this
	// method again.
	m_vecReceivedBytes.SetFromArray( bytes.data(), bytes.size() );
	m_unChangeNumber = m_unLatestChangeNumber = unChangeNumber;
	m_SHA = sha;
	return true;
}

bool CPackageInfo::BReadFromCache( CUtlBuffer &buf )
{
	const uint32 unChangeNumber = buf.GetUnsignedInt();
	const uint32 unLatestChangeNumber = buf.GetUnsignedInt();
	CSHA sha;
	if ( !buf.Get( &sha, sizeof( sha ) ) )
		return false;
	// Change number 0 marks a record that was saved without info, so there is nothing to parse.
	if ( unChangeNumber != 0 && !BReplaceFromBuffer( buf.PeekRemaining(), unChangeNumber, sha ) )
		return false;

	// BReplaceFromBuffer has just set the latest number to the held one. Without this line, a
	// record saved with 40 held and 45 known would look current after loading.
	m_unLatestChangeNumber = unLatestChangeNumber;
	return true;
}

// Even an empty record writes its numbers and digest, so its size is never 0, which BRead would
// refuse.
void CPackageInfo::WriteToCache( CUtlBuffer &buf ) const
{
	buf.PutUnsignedInt( m_unChangeNumber );
	buf.PutUnsignedInt( m_unLatestChangeNumber );
	buf.Put( &m_SHA, sizeof( m_SHA ) );
	buf.Put( m_vecReceivedBytes.Base(), m_vecReceivedBytes.Count() );
}

DEFINE_VALIDATE( CPackageInfo, m_vecReceivedBytes, m_kv, m_vecAppIDs, m_vecDepotIDs )

CPackageInfo *CPackageInfoCache::GetPackageInfo( PackageId_t unPackageID, bool bCreate )
{
	if ( std::unique_ptr< CPackageInfo > *ppPackage = m_mapPackages.FindElement( unPackageID ) )
		return ppPackage->get();
	// The invalid id is also the end mark of the cache file. A record under it would cut the file
	// short on the next load.
	if ( !bCreate || unPackageID == k_uPackageIdInvalid )
		return NULL;

	m_bMayNeedRequest = true;
	return ( m_mapPackages.FindOrInsert( unPackageID ) = std::make_unique< CPackageInfo >() ).get();
}

CPackageInfo *CPackageInfoCache::EditPackageInfo( PackageId_t unPackageID )
{
	CPackageInfo *pPackage = GetPackageInfo( unPackageID, false );
	// Both flags are set in advance, since the caller is about to change the record and does not
	// report back.
	if ( pPackage )
		m_bDirty = m_bMayNeedRequest = true;
	return pPackage;
}

void CPackageInfoCache::SetLatestChangeNumber( PackageId_t unPackageID, uint32 unChangeNumber )
{
	CPackageInfo *pPackage = GetPackageInfo( unPackageID, true );
	// Old news is ignored: with 40 held and 45 known, only 46 or more has an effect. Clearing
	// m_bTried below then lets the package be requested again.
	if ( !pPackage || unChangeNumber <= std::max( pPackage->m_unChangeNumber, pPackage->m_unLatestChangeNumber ) )
		return;

	pPackage->m_unLatestChangeNumber = unChangeNumber;
	pPackage->m_bTried = false;
	m_bDirty = m_bMayNeedRequest = true;
}

void CPackageInfoCache::MarkAllOutOfDate()
{
	// The packages already have records, so SetLatestChangeNumber inserts nothing into the map
	// during this loop.
	for ( const auto &[unPackageID, pPackage] : m_mapPackages )
		SetLatestChangeNumber( unPackageID, pPackage->m_unChangeNumber + 1 );
}

void CPackageInfoCache::ClearTried()
{
	for ( auto &[unPackageID, pPackage] : m_mapPackages )
		pPackage->m_bTried = false;
	m_bMayNeedRequest = true;
}

bool CPackageInfoCache::BAllCurrent() const
{
	for ( const auto &[unPackageID, pPackage] : m_mapPackages )
	{
		// A package that the service does not know counts as settled. Otherwise it would keep the
		// change number from ever being stored.
		if ( !pPackage->BIsCurrent() && !pPackage->BIsUnknownToService() )
			return false;
	}
	return true;
}

bool CPackageInfoCache::BNeedsRequest()
{
	// The flag spares most frames the walk through all packages. It is taken down here and stays
	// down if the walk finds nothing, until a change to the records raises it.
	if ( !std::exchange( m_bMayNeedRequest, false ) )
		return false;

	for ( const auto &[unPackageID, pPackage] : m_mapPackages )
		m_bMayNeedRequest |= pPackage->BNeedsRequest();
	return m_bMayNeedRequest;
}

void CPackageInfoCache::BeginRequest( CUtlVector< PackageId_t > &vecPackages )
{
	for ( auto &[unPackageID, pPackage] : m_mapPackages )
	{
		if ( !pPackage->BNeedsRequest() )
			continue;

		vecPackages.AddToTail( unPackageID );
		pPackage->m_bTried = true;
	}
	// The hash map has no useful order, and CInfoUpdateJob looks up the packages it asked for by
	// binary search.
	std::ranges::sort( vecPackages );
}

void CPackageInfoCache::UndoRequest( const CUtlVector< PackageId_t > &vecPackages )
{
	for ( PackageId_t unPackageID : vecPackages )
	{
		// The records may have been replaced since the request began, so a package that is gone is
		// not created again.
		if ( CPackageInfo *pPackage = GetPackageInfo( unPackageID, false ) )
			pPackage->m_bTried = false;
	}
	m_bMayNeedRequest = true;
}

void CPackageInfoCache::SetUniverse( EUniverse eUniverse )
{
	if ( eUniverse == m_eUniverse )
		return;

	// Release also resets the universe and the dirty flag, so the new universe is set after it.
	// Changes not yet saved are dropped.
	Release();
	m_eUniverse = eUniverse;
	k_file.LoadFile( [&]( CUtlBuffer &buf ) { return BReadFromBuffer( buf, eUniverse ); } );
}

void CPackageInfoCache::Release()
{
	m_mapPackages.Purge();
	m_eUniverse = k_EUniverseInvalid;
	m_bDirty = false;
}

bool CPackageInfoCache::BSaveIfChanged()
{
	if ( m_bDirty )
		m_bDirty = !k_file.BSaveFile( [this]( CUtlBuffer &buf ) { WriteToBuffer( buf, m_eUniverse ); } );
	return !m_bDirty;
}

bool CPackageInfoCache::BReadFromBuffer( CUtlBuffer &buf, EUniverse eUniverse )
{
	m_mapPackages.Purge();
	const bool bRead = k_file.BRead( buf, eUniverse, [this]( PackageId_t unPackageID, CUtlBuffer &bufRecord ) {
		// The pointer cannot be NULL here: BRead stops at the end id, the only one for which no
		// record is created.
		return GetPackageInfo( unPackageID, true )->BReadFromCache( bufRecord );
	} );
	// A failure can come after some records were read, and a partly filled cache must not remain.
	if ( !bRead )
		m_mapPackages.Purge();
	return bRead;
}

void CPackageInfoCache::WriteToBuffer( CUtlBuffer &buf, EUniverse eUniverse ) const
{
	k_file.WriteHead( buf, eUniverse );
	CUtlBuffer bufRecord;
	for ( const auto &[unPackageID, pPackage] : m_mapPackages )
	{
		// One buffer serves all records. It is cleared each time because WriteRecord takes its
		// whole contents as the record.
		bufRecord.Clear();
		pPackage->WriteToCache( bufRecord );
		k_file.WriteRecord( buf, unPackageID, bufRecord );
	}
	k_file.WriteEnd( buf );
}

void CPackageInfoCache::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CPackageInfoCache", this, pchName );
	ValidateOwned( m_mapPackages );
	for ( auto &[unPackageID, pPackage] : m_mapPackages )
		ValidateOwned( pPackage );
}

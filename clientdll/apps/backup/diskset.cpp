/*
 * Decides on which disk folder each chunk store part goes, and describes the finished set in a
 * "sku.sis" on every disk. The caller asks ChooseDiskForPart for room, writes the part itself and
 * reports it with AddPart. BWriteDescription comes last, since it covers the disks up to m_nDisk
 * and the parts noted so far. The current disk number only grows, so a set is filled from front to
 * back.
 */
#include "clientdll/apps/backup/diskset.h"

#include "clientdll/apps/appfolders.h"
#include "core1/KeyValues.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
// A disk that holds something gets a further part only if more than this is free.
constexpr uint64 k_cubFreeForFurtherPart = 16 * 1024 * 1024;

// This keeps a data file below 1 GiB, although its last chunk may exceed the allowance.
constexpr uint64 k_cubAllowanceMax = 1008 * 1024 * 1024;

constexpr int k_nContentType = 3;

KeyValues &FindOrCreateNumbered( KeyValues &kvSKU, const char *pchSection, uint32 unNumber )
{
	return *kvSKU.FindKey( CFormatBuffer< 64 >( "%s/%u", pchSection, unNumber ).Get(), true );
}

// The list's values are named "0", "1" and so on. An id keeps its place, and a new one takes the first free place.
void AddToList( KeyValues &kvSKU, const char *pchList, uint32 unID )
{
	// With 11 and 12 listed, adding 12 changes nothing and adding 13 creates place "2". A value of
	// 0 counts as free, so 0 cannot be listed as an id.
	for ( uint32 iPlace = 0;; iPlace++ )
	{
		KeyValues &kvPlace = FindOrCreateNumbered( kvSKU, pchList, iPlace );
		if ( const uint64 ulListed = kvPlace.GetUint64(); ulListed == 0 || ulListed == unID )
			return kvPlace.SetUint64( unID );
	}
}

bool BIsPartOf( const char *pchFileName, const DepotInfo_s &depot )
{
	// The underscore belongs to the prefix, so that depot 1 does not match "11_depotcache_1.csd".
	return std::string_view( pchFileName ).starts_with( CFormatBuffer< 16 >( "%u_", depot.m_unDepotID ).Get() );
}
}  // namespace

CDiskSet::CDiskSet( const char *pchFolder, uint64 cubDisk )
	: m_strFolder( NormalizeFolder( pchFolder ) ), m_cubDiskSize( cubDisk )
{}

CUtlString CDiskSet::GetDiskFolder( uint32 nDisk ) const
{
	CUtlString strFolder;
	strFolder.Format( "%s/Disk_%u", m_strFolder.Get(), nDisk );
	return strFolder;
}

uint64 CDiskSet::ChooseDiskForPart()
{
	for ( ;; m_nDisk++ )
	{
		// A negative size counts as an empty disk.
		const uint64 cubUsed = std::max< int64 >( GetDirectorySize( GetDiskFolder( m_nDisk ), true ), 0 );
		// An empty disk is accepted whatever its size, so the search ends even with tiny disks.
		// With disks of 4400 MiB, 4000 MiB used leaves an allowance of 400 MiB, while 4390 MiB
		// used leads to the next disk.
		if ( cubUsed == 0 || cubUsed + k_cubFreeForFurtherPart < m_cubDiskSize )
			return std::min( m_cubDiskSize - cubUsed, k_cubAllowanceMax );
	}
}

void CDiskSet::AddPart( DepotId_t unDepotID, uint32 nPart, uint64 cubDataFile )
{
	m_vecFinishedStores.AddToTail( { unDepotID, nPart, cubDataFile } );
}

void CDiskSet::DeleteParts( const CUtlVector< DepotInfo_s > &vecDepots ) const
{
	// The disks are numbered without gaps, so the first missing folder ends the search. The
	// pattern fits both the data file and its index.
	for ( uint32 nDisk = 1; BDirectoryExists( GetDiskFolder( nDisk ) ); nDisk++ )
	{
		const CUtlString strDisk = GetDiskFolder( nDisk );
		for ( CDirIterator it( strDisk, "*_depotcache_*" ); it.BNextFile(); )
		{
			const char *pchFileName = it.CurrentFileName();
			if ( std::ranges::any_of( vecDepots, [=]( const DepotInfo_s &depot ) { return BIsPartOf( pchFileName, depot ); } ) )
				BDeleteFile( CUtlStringBuilder( "%s/%s", strDisk.Get(), pchFileName ) );
		}
	}
}

bool CDiskSet::BWriteDescription( const Contents_t &contents ) const
{
	for ( uint32 nDisk = 1; nDisk <= m_nDisk; nDisk++ )
	{
		const CUtlStringBuilder strPath( "%s/sku.sis", GetDiskFolder( nDisk ).Get() );
		KeyValues kvSKU( "sku" );
		kvSKU.SetUsesEscapeSequences( true );
		// The old description is the starting point, which keeps the entries of other apps. If it
		// cannot be read, the disk gets a new one.
		if ( CUtlBuffer bufOld; BLoadFileIntoBuffer( strPath, bufOld, true ) )
			kvSKU.LoadFromBuffer( strPath, bufOld );
		Describe( contents, nDisk, kvSKU );

		CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
		if ( !kvSKU.WriteAsText( bufText, false, k_EKeyValuesTextUnsigned64 ) || !BCreateParentDirectories( strPath ) ||
			!BReplaceFile( bufText, strPath ) )
			return false;
	}
	return true;
}

void CDiskSet::Describe( const Contents_t &contents, uint32 nDisk, KeyValues &kvSKU ) const
{
	kvSKU.SetString( "name", contents.m_strName );
	kvSKU.SetInt( "disks", m_nDisk );
	kvSKU.SetInt( "disk", nDisk );
	kvSKU.SetInt( "backup", !contents.m_bInstaller );
	kvSKU.SetInt( "contenttype", k_nContentType );
	AddToList( kvSKU, "apps", contents.m_nAppID );

	for ( const DepotInfo_s &depot : contents.m_vecDepots )
	{
		AddToList( kvSKU, "depots", depot.m_unDepotID );
		FindOrCreateNumbered( kvSKU, "manifests", depot.m_unDepotID ).SetUint64( depot.m_gidManifest );
		FindOrCreateNumbered( kvSKU, "chunkstores", depot.m_unDepotID ).Clear();  // an earlier build may have had more parts
	}
	// This must follow the loop above, which clears each depot's old parts. Part 2 of depot 11 is
	// stored as "chunkstores/11/2".
	for ( const Part_t &part : m_vecFinishedStores )
	{
		const CFormatBuffer< 32 > strDepot( "chunkstores/%u", part.m_unDepotID );
		FindOrCreateNumbered( kvSKU, strDepot, part.m_nPart ).SetUint64( part.m_cubDataFile );
	}
}

DEFINE_VALIDATE( CDiskSet::Contents_t, m_strName, m_vecDepots )

DEFINE_VALIDATE( CDiskSet, m_strFolder, m_vecFinishedStores )

// A manifest in memory: building it, and finding its files and chunks.

#include "clientdll/content/contentmanifest.h"

#include "common/net/clientkeymgr.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "public/rtime.h"

#include <algorithm>

// Builds a manifest file by file and chunk by chunk, and answers lookups by name, digest and
// offset. The map owns the file objects, while m_vecFiles and m_vecChunkIndex only point into
// them. The order of the files and the chunk index are made on first use inside const getters, so
// these getters can write members. AddFile and AddChunk reset that state. The digest lookups in a
// file are binary searches, so its chunks must be in digest order, which loading and finalizing
// establish; AddChunk needs offset order until then.
CUtlString CManifestFileMapping::GetPathIn( const char *pchFolder ) const
{
	CUtlString strName = m_strName;
	strName.Replace( "\\", "/" );

	CUtlString strPath;
	strPath.Format( "%s%s%s", pchFolder, std::string_view( pchFolder ).ends_with( '/' ) ? "" : "/", strName.Get() );
	return strPath;
}

const CManifestChunkData *CManifestFileMapping::FindChunkBySHA( const CSHA &sha ) const
{
	// Where a digest repeats within the file, this finds the first entry, which is the one with
	// the lowest offset after SortChunksByDigest.
	const CManifestChunkData *pChunk = std::lower_bound( m_vecChunks.begin(), m_vecChunks.end(), sha, CChunkSHALess() );
	return pChunk != m_vecChunks.end() && pChunk->m_SHA == sha ? pChunk : NULL;
}

// The results point into m_vecChunks, so they last only until that vector grows or is reordered.
void CManifestFileMapping::GetAllChunksBySHA( const CSHA &sha, CUtlVector< const CManifestChunkData * > &vecChunks ) const
{
	vecChunks.RemoveAll();
	auto [pChunk, pEnd] = std::equal_range( m_vecChunks.begin(), m_vecChunks.end(), sha, CChunkSHALess() );
	for ( ; pChunk != pEnd; pChunk++ )
		vecChunks.AddToTail( pChunk );
}

// Sorts pointers rather than the chunks, because the lookups by digest depend on the order of
// m_vecChunks.
void CManifestFileMapping::GetChunksSortedByOffset( CUtlVector< const CManifestChunkData * > &vecChunks ) const
{
	vecChunks.RemoveAll();
	vecChunks.EnsureCapacity( m_vecChunks.Count() );
	for ( const CManifestChunkData &chunk : m_vecChunks )
		vecChunks.AddToTail( &chunk );
	std::ranges::sort( vecChunks, {}, []( const CManifestChunkData *pChunk ) { return pChunk->m_ulOffset; } );
}

DEFINE_VALIDATE( CManifestFileMapping, m_strName, m_vecChunks )

CContentManifest::~CContentManifest()
{
	for ( auto &entry : m_mapFilesByNameDigest )
		delete entry.elem;
}

// m_key is not swapped: a manifest keeps its own key when it takes over loaded contents.
void CContentManifest::SwapContents( CContentManifest &other )
{
	std::swap( m_unDepotID, other.m_unDepotID );
	std::swap( m_GID, other.m_GID );
	std::swap( m_RTime32CreationTime, other.m_RTime32CreationTime );
	std::swap( m_bIsFinalized, other.m_bIsFinalized );
	std::swap( m_bFilenamesEncrypted, other.m_bFilenamesEncrypted );
	std::swap( m_cubTotalSize, other.m_cubTotalSize );
	std::swap( m_bFilesSorted, other.m_bFilesSorted );
	m_bufSerialized.Swap( other.m_bufSerialized );
	m_mapFilesByNameDigest.Swap( other.m_mapFilesByNameDigest );
	m_vecFiles.Swap( other.m_vecFiles );
	m_vecChunkIndex.Swap( other.m_vecChunkIndex );
}

const CUtlBuffer &CContentManifest::GetSerializedManifest( int nVersion ) const
{
	static const CUtlBuffer s_bufEmpty;
	return nVersion == k_nManifestVersion ? m_bufSerialized : s_bufEmpty;
}

const CUtlVector< const CManifestFileMapping * > &CContentManifest::GetFileMappings() const
{
	// The flag is set before the sort, so later calls return at once. For a loaded manifest with
	// encrypted names it is set from the start, and the order stays as read.
	if ( std::exchange( m_bFilesSorted, true ) )
		return m_vecFiles;

	// A loaded manifest is in order already, unless another program wrote it.
	if ( !std::ranges::is_sorted( m_vecFiles, CCaselessLess(), &CManifestFileMapping::GetName ) )
		std::ranges::sort( m_vecFiles, CCaselessLess(), &CManifestFileMapping::GetName );
	return m_vecFiles;
}

const CManifestFileMapping *CContentManifest::GetFirstFileMapping( int *piIterator ) const
{
	*piIterator = -1;
	return GetNextFileMapping( piIterator );
}

const CManifestFileMapping *CContentManifest::GetNextFileMapping( int *piIterator ) const
{
	// At the end the iterator is not advanced, so further calls keep returning NULL. Adding a file
	// during the walk can reorder the list under the iterator.
	return m_vecFiles.IsValidIndex( *piIterator + 1 ) ? GetFileMappings()[++*piIterator] : NULL;
}

const CManifestFileMapping *CContentManifest::FindFileMapping( const char *pchName ) const
{
	// This also works when the stored names are encrypted, because the map's keys are then still
	// the digests of the plain names.
	return FindFileMappingByNameDigest( GetNameDigest( pchName ) );
}

const CManifestFileMapping *CContentManifest::FindFileMappingByNameDigest( const CSHA &shaName ) const
{
	const int iFile = m_mapFilesByNameDigest.Find( shaName );
	return iFile == m_mapFilesByNameDigest.InvalidIndex() ? NULL : m_mapFilesByNameDigest.Element( iFile );
}

const CUtlVector< const CManifestChunkData * > &CContentManifest::GetChunkIndex() const
{
	// Empty also means not built yet, so a manifest without chunks repeats the walk on each call.
	if ( !m_vecChunkIndex.IsEmpty() )
		return m_vecChunkIndex;

	for ( const CManifestFileMapping *pFile : GetFileMappings() )
	{
		for ( const CManifestChunkData &chunk : pFile->m_vecChunks )
			m_vecChunkIndex.AddToTail( &chunk );
	}
	// A stable sort keeps equal digests in file order, so the chunk that survives below is the one
	// from the first file in GetFileMappings.
	std::stable_sort( m_vecChunkIndex.begin(), m_vecChunkIndex.end(), CChunkSHALess() );
	// The range returned is the leftover tail. For digests A, A, B it has one element, and the
	// count becomes 3 - 1 = 2.
	const auto repeated = std::ranges::unique( m_vecChunkIndex, {}, &CManifestChunkData::m_SHA );
	m_vecChunkIndex.SetCount( m_vecChunkIndex.Count() - repeated.size() );
	return m_vecChunkIndex;
}

const CManifestChunkData *CContentManifest::FindChunkBySHA( const CSHA &sha ) const
{
	const auto &vecChunks = GetChunkIndex();
	const auto ppChunk = std::lower_bound( vecChunks.begin(), vecChunks.end(), sha, CChunkSHALess() );
	return ppChunk != vecChunks.end() && ( *ppChunk )->m_SHA == sha ? *ppChunk : NULL;
}

// The index has no repeats of its own. The set is not emptied first, so chunks of several
// manifests can be gathered in one set.
void CContentManifest::GetUniqueChunks( ManifestChunkSet_t &setChunks ) const
{
	for ( const CManifestChunkData *pChunk : GetChunkIndex() )
		setChunks.InsertIfAbsent( pChunk );
}

bool CContentManifest::BWriteTextSummary( const char *pchPath ) const
{
	// Counts references: a chunk that two files share counts twice here, but only once in
	// GetChunkIndex.
	uint64 cChunks = 0;
	for ( const CManifestFileMapping *pFile : m_vecFiles )
		cChunks += pFile->GetChunkCount();

	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	buf.Printf( "Depot    : %u\nManifest : %llu\nCreated  : %s\nFiles    : %d\nChunks   : %llu\nBytes    : %llu\n\n", m_unDepotID,
		m_GID, CRTime::FormatLocalDateTime( m_RTime32CreationTime ), m_vecFiles.Count(), cChunks, m_cubTotalSize );
	buf.Printf( "%14s %6s %-40s %5s %s\n", "Size", "Chunks", "SHA-1", "Flags", "Name" );
	for ( const CManifestFileMapping *pFile : GetFileMappings() )
	{
		char rgchDigest[2 * k_cubSHA1Hash + 1];
		Q_binarytohex( &pFile->m_SHAContent, k_cubSHA1Hash, rgchDigest, sizeof( rgchDigest ) );
		buf.Printf( "%14llu %6d %s %5x ", pFile->GetSize(), pFile->GetChunkCount(), rgchDigest, pFile->GetFlags() );
		buf.PutString( pFile->GetName() );  // may be longer than Printf allows
		buf.PutChar( '\n' );
	}
	return buf.IsValid() && BWriteBufferToFile( buf, pchPath );
}

void CContentManifest::SetDepotID( DepotId_t unDepotID )
{
	AssertOrReturn( !m_bIsFinalized );
	m_unDepotID = unDepotID;
}

void CContentManifest::SetManifestGID( GID_t gid )
{
	AssertOrReturn( !m_bIsFinalized );
	m_GID = gid;
}

void CContentManifest::SetCreationTime( RTime32 rtCreated )
{
	AssertOrReturn( !m_bIsFinalized );
	m_RTime32CreationTime = rtCreated;
}

// Returns NULL if the name is taken, or if the total size would no longer fit 64 bits.
CManifestFileMapping *CContentManifest::AddFileMapping( const CSHA &shaName, uint64 cubSize )
{
	// Subtracting avoids a sum that wraps: with 10 bytes left below UINT64_MAX, a size of 10
	// passes and 11 is refused. The test comes before the insertion, as returning after it would
	// leave an entry without a file in the map.
	if ( cubSize > UINT64_MAX - m_cubTotalSize )
		return NULL;
	// pFile is a reference to the map's slot, so the assignment of the new object below also
	// stores it in the map.
	CManifestFileMapping *&pFile = m_mapFilesByNameDigest.FindOrInsert( shaName );
	if ( pFile )
		return NULL;

	pFile = new CManifestFileMapping;
	pFile->m_SHAName = shaName;
	pFile->m_cubSize = cubSize;
	m_vecFiles.AddToTail( pFile );
	m_cubTotalSize += cubSize;
	return pFile;
}

CManifestFileMapping *CContentManifest::AddFile( const char *pchName, uint64 cubSize, uint32 unFlags, const CSHA &shaContent )
{
	AssertOrReturn( !m_bIsFinalized && !m_bFilenamesEncrypted, NULL );
	CManifestFileMapping *pFile = BIsValidFileName( pchName ) ? AddFileMapping( GetNameDigest( pchName ), cubSize ) : NULL;
	if ( !pFile )
		return NULL;

	pFile->m_strName = pchName;
	pFile->m_unFlags = unFlags;
	pFile->m_SHAContent = shaContent;
	m_bFilesSorted = false;
	return pFile;
}

bool CContentManifest::AddChunk(
	CManifestFileMapping *pFile, const CSHA &sha, uint32 unCRC, uint64 ulOffset, uint32 cubOriginal, uint32 cubCompressed )
{
	AssertOrReturn( !m_bIsFinalized, false );
	CUtlVector< CManifestChunkData > &vecChunks = pFile->m_vecChunks;
	// Chunks must follow each other without a gap: after one at offset 0 with 1048576 bytes, only
	// offset 1048576 is accepted. The first chunk may have any offset.
	if ( !vecChunks.IsEmpty() && ulOffset != vecChunks.Tail().m_ulOffset + vecChunks.Tail().m_unOriginalSize )
		return false;

	vecChunks.AddToTail( { sha, unCRC, ulOffset, cubOriginal, cubCompressed } );
	// Growth may have moved the chunks to which the index points, and the new chunk is not in it.
	m_vecChunkIndex.RemoveAll();
	return true;
}

void CContentManifest::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CContentManifest", this, pchName );
	ValidateOwned( m_bufSerialized, m_mapFilesByNameDigest, m_vecFiles, m_vecChunkIndex );
	for ( auto &entry : m_mapFilesByNameDigest )
	{
		validator.ClaimMemory( entry.elem );
		entry.elem->Validate( validator, "file" );
	}
}

ClientKey_t GetManifestKey( EUniverse eUniverse )
{
	// Indexed by EUniverse, so the entries must keep the order of the enum. The range check below
	// keeps the NULL entry from being used.
	constexpr const ConVar *k_rgpKeyTexts[k_EUniverseMax] = { NULL, &g_ManifestKeyUniversePublic, &g_ManifestKeyUniverseBeta,
		&g_ManifestKeyUniverseInternal, &g_ManifestKeyUniverseDev };

	ClientKey_t key = {};
	if ( eUniverse > k_EUniverseInvalid && eUniverse < k_EUniverseMax )
		BDecodePublicKey( k_rgpKeyTexts[eUniverse]->GetString(), key );
	return key;
}

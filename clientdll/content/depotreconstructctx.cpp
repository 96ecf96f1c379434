#include "clientdll/content/depotreconstructctx.h"

#include "clientdll/apps/clientapp.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "core1/fileio.h"
#include "core1/validate.h"

using namespace DepotReconstructHelpers;

namespace
{
// How far a folder's store numbers are probed in spite of gaps. After that, the first missing number ends the search.
constexpr uint32 k_cStoresAlwaysProbed = 32;

constexpr int k_cChunksPerRequest = 1001;
}  // namespace

CDepotReconstructCtx::CDepotReconstructCtx(
	CDepotDownloadMgr &downloads, const CTavokClientApp &app, const CContentManifest *pTargetManifest )
	: m_pTargetManifest( pTargetManifest ), m_downloads( downloads ), m_app( app )
{}

CDepotReconstructCtx::~CDepotReconstructCtx() = default;

DepotId_t CDepotReconstructCtx::GetDepotID() const
{
	return m_pTargetManifest->GetDepotID();
}

bool CDepotReconstructCtx::BInitChunkStoresAndPaths( const char *pchFolder )
{
	AddChunkStoresInFolder( pchFolder, 0 );
	uint32 unHighestOnDisks = 0;
	for ( uint32 unDisk = 1;; unDisk++ )
	{
		const CUtlStringBuilder strDisk( "%s/Disk_%u", pchFolder, unDisk );
		if ( !BDirectoryExists( strDisk ) )
			break;
		unHighestOnDisks = AddChunkStoresInFolder( strDisk, unHighestOnDisks );
	}

	m_app.GetInstallDir( &m_InstallPath );
	m_app.GetStagingFolder( &m_StagingPath );
	m_app.GetPatchStateFile( GetDepotID(), &m_strPatchStateFile );
	return true;
}

// A disk continues the numbers of the disks before it. So this takes the highest number so far, and returns the new one.
uint32 CDepotReconstructCtx::AddChunkStoresInFolder( const char *pchFolder, uint32 unHighestSoFar )
{
	uint32 unHighest = unHighestSoFar;
	for ( uint32 unStore = 0;; unStore++ )
	{
		CUtlString strDataFile;
		CChunkDataStore::BuildDataFileName( pchFolder, GetDepotID(), unStore, &strDataFile );
		if ( BFileExists( strDataFile ) )
		{
			unHighest = std::max( unHighest, unStore );
			auto pStore = std::make_unique< CChunkDataStore >();
			if ( pStore->BOpenFileForReading( strDataFile, GetDepotID(), true ) )
				m_vecChunkStores.AddToTail( std::move( pStore ) );
		}
		else if ( unStore > unHighestSoFar + k_cStoresAlwaysProbed )
			return unHighest;
	}
}

CChunkDataStore *CDepotReconstructCtx::FindChunkInStores( const CSHA *pSHA, ChunkIndexEntry_t *pEntry ) const
{
	for ( const auto &pStore : m_vecChunkStores )
	{
		if ( pStore->BFindChunk( *pSHA, pEntry ) )
			return pStore.get();
	}
	return NULL;
}

CChunkDataStore *CDepotReconstructCtx::GetChunkStore( int iStore ) const
{
	return m_vecChunkStores.IsValidIndex( iStore ) ? m_vecChunkStores[iStore].get() : NULL;
}

void CDepotReconstructCtx::CloseChunkStores()
{
	m_PatchStateFile.Close();
	m_vecChunkStores.Purge();
}

void CDepotReconstructCtx::AddChangedFile( const CManifestFileMapping *pFile )
{
	AssertOrReturn( m_mapSHALocations.IsEmpty() );  // its entries point into the vector
	m_vecChangedFiles.AddToTail( { .pFile = pFile } );
}

bool CDepotReconstructCtx::AddSHASourceInfo( const CSHA *pSHA, ESourceLocation eLocation, uint32 unOriginalSize,
	uint32 unCompressedSize, ChangedFile_t *pTargetFile, const CManifestFileMapping *pFileSource )
{
	AssertAsOrReturn( eLocation >= eFile && eLocation <= eDownload, "Depot Chunk location unknown (unreachable?)", false );

	const int iChunk = m_mapSHALocations.Insert( *pSHA );
	CLocationInfo &info = m_mapSHALocations.Element( iChunk );
	if ( info.nNumWrites == 0 )
	{
		info.eSourceLocation = eLocation;
		info.unOriginalSize = unOriginalSize;
		info.unCompressedSize = unCompressedSize;
		if ( eLocation == eDownload )
			PlanDownload( iChunk );
		else if ( eLocation == eChunkStore )
			m_cbBytesToRetrieveFromStore += unCompressedSize;
		else
		{
			info.pFileSource = pFileSource;
			m_cbBytesToRetrieveFromFiles += unOriginalSize;
		}
	}
	else if ( info.eSourceLocation != eLocation || info.unOriginalSize != unOriginalSize )
		return false;

	// Only the last entry can be this file's. A search of the list would be quadratic for many equal files.
	if ( info.listLocations.IsEmpty() || info.listLocations.Tail().pFileMapping != pTargetFile )
		info.listLocations.AddToTail( { pTargetFile, 0 } );
	info.listLocations.Tail().unNumWrites++;
	info.nNumWrites++;
	return true;
}

void CDepotReconstructCtx::PlanDownload( int iChunk )
{
	CLocationInfo &info = m_mapSHALocations.Element( iChunk );
	info.eSourceLocation = eDownload;
	info.bPreviouslyRequested = false;
	m_cbBytesToDownload += info.unCompressedSize;
	m_vecChunksToRequest.AddToTail( iChunk );
}

CDepotReconstructCtx::CLocationInfo *CDepotReconstructCtx::FindLocation( const CSHA *pSHA )
{
	const int iChunk = m_mapSHALocations.Find( *pSHA );
	return m_mapSHALocations.IsValidIndex( iChunk ) ? &m_mapSHALocations.Element( iChunk ) : NULL;
}

const CDepotReconstructCtx::CLocationInfo &CDepotReconstructCtx::GetLocation( const CSHA &sha ) const
{
	return m_mapSHALocations.Element( m_mapSHALocations.Find( sha ) );
}

void CDepotReconstructCtx::MarkChunkForDownload( const CSHA *pSHA )
{
	const int iChunk = m_mapSHALocations.Find( *pSHA );
	AssertAsOrReturn( m_mapSHALocations.IsValidIndex( iChunk ), "chunk not found" );
	const CLocationInfo &info = m_mapSHALocations.Element( iChunk );
	Assert( info.bPreviouslyRequested );
	Assert( !info.bWriteFinished );
	AssertAsOrReturn( info.eSourceLocation != eDownload, "chunk already marked for download" );

	if ( info.eSourceLocation == eChunkStore )
		m_cbBytesToRetrieveFromStore -= info.unCompressedSize;
	else
		m_cbBytesToRetrieveFromFiles -= info.unOriginalSize;
	PlanDownload( iChunk );
}

bool CDepotReconstructCtx::BDownloadAgain( const CSHA &sha, const char *pchSourceHost )
{
	if ( !m_downloads.BDropSource( pchSourceHost ) )
		return false;
	m_vecChunksToRequest.AddToTail( m_mapSHALocations.Find( sha ) );
	return true;
}

bool CDepotReconstructCtx::BRequestDownloads( IDepotDownloadCallbackHandler *pHandler )
{
	// The list may grow while a batch waits for a connection.
	int cTaken = 0;
	bool bAccepted = true;
	while ( bAccepted && cTaken < m_vecChunksToRequest.Count() )
	{
		const int iChunk = m_vecChunksToRequest[cTaken++];
		CLocationInfo &info = m_mapSHALocations.Element( iChunk );
		if ( !info.bWriteFinished )
		{
			info.bPreviouslyRequested = true;
			m_vecRequestBatch.AddToTail( { m_mapSHALocations.Key( iChunk ), info.unOriginalSize } );
		}
		if ( m_vecRequestBatch.Count() == k_cChunksPerRequest || cTaken == m_vecChunksToRequest.Count() )
			bAccepted = BSendRequestBatch( pHandler );
	}
	m_vecChunksToRequest.RemoveAll();
	return bAccepted;
}

bool CDepotReconstructCtx::BSendRequestBatch( IDepotDownloadCallbackHandler *pHandler )
{
	const bool bAccepted = m_vecRequestBatch.IsEmpty() || m_downloads.BRequestChunks( GetDepotID(), m_vecRequestBatch, pHandler );
	m_vecRequestBatch.RemoveAll();
	return bAccepted;
}

void CDepotReconstructCtx::UnregisterDownloadHandler( IDepotDownloadCallbackHandler *pHandler )
{
	m_downloads.RemoveCallbackHandler( pHandler );
}

void CDepotReconstructCtx::CountChunkRetrieved( const CLocationInfo &info )
{
	if ( info.eSourceLocation == eFile )
	{
		m_cbBytesRetrievedFromFiles += info.unOriginalSize;
	}
	else if ( info.eSourceLocation == eChunkStore )
	{
		m_cbBytesRetrievedFromStore += info.unCompressedSize;
	}
	else
	{
		m_cbBytesDownloaded += info.unCompressedSize;
		m_downloads.OnGoodChunk();
	}
}

void CDepotReconstructCtx::MarkChunkWritten( const CSHA *pSHA, IAsyncFileIOHandler *pFileIO )
{
	CLocationInfo *pInfo = FindLocation( pSHA );
	AssertAsOrReturn( pInfo, "nIndex != m_mapSHALocations.InvalidIndex()" );
	CLocationInfo &info = *pInfo;
	AssertOrReturn( !info.bWriteFinished );
	info.bWriteFinished = true;

	for ( const LocationEntry_t &location : info.listLocations )
	{
		ChangedFile_t &target = *location.pFileMapping;
		target.unBytesWritten += uint64( location.unNumWrites ) * info.unOriginalSize;
		if ( pFileIO && target.unBytesWritten == target.pFile->GetSize() )
			pFileIO->CloseCachedFile( target.pFile->GetName() );
	}
	m_cbBytesStaged += uint64( info.nNumWrites ) * info.unOriginalSize;
	Assert( m_cbBytesStaged <= m_cbBytesToStage );

	// If a record is lost, a resumed update only fetches more than it has to.
	if ( m_PatchStateFile.BIsOpen() )
		std::ignore = BAppendToPatchState( *pSHA, info );
}

void CDepotReconstructCtx::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CDepotReconstructCtx", this, pchName );
	ValidateOwned( m_vecChangedFiles, m_InstallPath, m_StagingPath, m_strPatchStateFile, m_mapSHALocations, m_vecChunksToRequest,
		m_vecRequestBatch, m_vecChunkStores );
	for ( const auto &pStore : m_vecChunkStores )
	{
		validator.ClaimMemory( pStore.get() );
		pStore->Validate( validator, "m_vecChunkStores[i]" );
	}
}

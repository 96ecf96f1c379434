// The road of one chunk: read or received, unpacked, written. The chunk stays in one record all the way, and whatever
// works on it holds a reference. So deleting the file IO handler with items pending frees all of them.
//
// The job's IO cache counts a chunk with its packed size until it is unpacked, and then with its original size until its
// last write is done.

#include "clientdll/content/depotreconstruct.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/contentmanifest.h"
#include "common/log/debugstats.h"
#include "common/log/enum_names.h"
#include "core1/zprofscope.h"

using namespace DepotReconstructHelpers;

namespace
{
CDebugStat s_statPostReadBytes( "client/depotreconstruct/PostReadBytes" );
CDebugStat s_statPostWriteBytes( "client/depotreconstruct/PostWriteBytes" );

using CStepText = CFormatBuffer< 256 >;

CStepText DescribeFailedRead( const char *pchFile, uint64 ulOffset, EFileIOError eError )
{
	return CStepText( "reading chunk from \"%s\", offset %llu (%s)", pchFile, ulOffset, PchNameFromEFileIOError( eError ) );
}

// A read or write that counts in a statistic for as long as it exists.
class CChunkIOItem : public CAsyncFileIOItem
{
public:
	CChunkIOItem( CChunkResponseData *pChunk, const char *pchFile, uint64 ulOffset, bool bRead )
		: CAsyncFileIOItem(
			  NULL, pchFile, ulOffset, bRead ? pChunk->m_cubData : pChunk->m_cubUncompressed, pChunk->m_BufData.Base(), bRead ),
		  m_pChunk( pChunk )
	{
		GetStat().Add( m_cubData );
	}
	~CChunkIOItem() override { GetStat().Subtract( m_cubData ); }

	const CRefPtr< CChunkResponseData > m_pChunk;

private:
	CDebugStat &GetStat() const { return m_bRead ? s_statPostReadBytes : s_statPostWriteBytes; }
};

// Deletes an item that the handler refuses.
bool BPost( IAsyncFileIOHandler &fileIO, CAsyncFileIOItem *pItem )
{
	if ( fileIO.BPostAsyncItem( pItem ) )
		return true;
	delete pItem;
	return false;
}
}  // namespace

// What all writes of one chunk share.
struct CDepotReconstruct::ChunkWriteCtx_t
{
	const CChunkResponseData *pChunk;
	uint32 nCtxRefCount = 1;  // the pending writes, and one more while they are being posted
	uint32 cFailedWrites = 0;
};

class CDepotReconstruct::CChunkRead final : public CChunkIOItem
{
public:
	CChunkRead( CChunkResponseData *pChunk, const char *pchFile, uint64 ulOffset )
		: CChunkIOItem( pChunk, pchFile, ulOffset, true )
	{}
};

class CDepotReconstruct::CChunkWrite final : public CChunkIOItem
{
public:
	CChunkWrite( CChunkResponseData *pChunk, const char *pchFile, uint64 ulOffset, std::shared_ptr< ChunkWriteCtx_t > pWriteCtx )
		: CChunkIOItem( pChunk, pchFile, ulOffset, false ), m_pWriteCtx( std::move( pWriteCtx ) )
	{}

	const std::shared_ptr< ChunkWriteCtx_t > m_pWriteCtx;
};

void CDepotReconstruct::PostLocalRead( const CSHA &sha, CLocationInfo &info )
{
	Assert( !m_pAppUpdateJob->BIsPreloading() );
	info.bPreviouslyRequested = true;

	ChunkIndexEntry_t entry;
	if ( info.eSourceLocation == eFile )
		PostReadFromFile( sha, info.pFileSource );
	else if ( const CChunkDataStore *pStore = m_pCtx->FindChunkInStores( &sha, &entry ) )
		PostReadFromChunkStore( *pStore, sha, entry );
	else
	{
		ContentLog( "Chunk store lookup failed for depotID %u", m_pCtx->GetDepotID() );
		SetError( k_EAppUpdateErrorUnspecified, "getting chunk info" );
	}
}

void CDepotReconstruct::PostReadFromFile( const CSHA &sha, const CManifestFileMapping *pFile )
{
	const CManifestChunkData *pRecord = pFile ? pFile->FindChunkBySHA( sha ) : NULL;
	if ( !pRecord )
	{
		AssertMsg( false, "Chunk supposed to be in old depot store: failed to find." );
		return SetError( k_EAppUpdateErrorUnspecified, "getting chunk info" );
	}

	const auto pChunk = AdoptRef( new CChunkResponseData( m_pCtx->GetDepotID(), sha ) );
	pChunk->m_cubData = pChunk->m_cubUncompressed = pRecord->m_unOriginalSize;
	PostRead( pChunk, pFile->GetName(), pRecord->m_ulOffset );
}

void CDepotReconstruct::PostReadFromChunkStore( const CChunkDataStore &store, const CSHA &sha, const ChunkIndexEntry_t &entry )
{
	const auto pChunk = AdoptRef( new CChunkResponseData( m_pCtx->GetDepotID(), sha ) );
	pChunk->m_cubData = entry.GetDataSize();
	pChunk->m_cubUncompressed = entry.m_uOriginalSize;
	pChunk->m_bCompressed = entry.m_uStoredSize != 0;
	pChunk->m_bEncrypted = pChunk->m_bCompressed && store.BIsEncrypted();
	PostRead( pChunk, store.GetDataFileName(), entry.m_uOffset );
}

void CDepotReconstruct::PostRead( CChunkResponseData *pChunk, const char *pchFile, uint64 ulOffset )
{
	// A damaged index can claim any size.
	if ( pChunk->m_cubData > k_cubChunkStoredMax || !pChunk->m_BufData.BTryEnsureCapacity( pChunk->m_cubData ) )
		OnBadChunk( pChunk->m_SHA, DescribeFailedRead( pchFile, ulOffset, k_EFileIOErrorReadFailed ) );
	else if ( BPost( *m_pFileIO, new CChunkRead( pChunk, pchFile, ulOffset ) ) )
		CountPackedChunk( *pChunk );
	else
		SetError( k_EAppUpdateErrorDiskReadFailure, "posting read chunk to \"%s\", offset %llu", pchFile, ulOffset );
}

void CDepotReconstruct::OnDepotChunkDataReceived( EResult, CChunkResponseData *pChunk, const char *pchSourceHost )
{
	ZPROF_SCOPE( "CDepotReconstruct::OnDepotChunkDataReceived", ClientDLL );
	if ( BShouldStop() )
		return;
	if ( m_pAppUpdateJob->BIsPreloading() )
		return PreloadChunk( pChunk );

	CountPackedChunk( *pChunk );
	QueueDecryption( pChunk, pchSourceHost );
}

void CDepotReconstruct::CountPackedChunk( const CChunkResponseData &chunk )
{
	m_cubToUnpack += m_pCtx->GetLocation( chunk.m_SHA ).unOriginalSize;
	m_pAppUpdateJob->AddIOCacheBytes( chunk.m_cubData );
}

void CDepotReconstruct::UncountPackedChunk( const CChunkResponseData &chunk )
{
	m_cubToUnpack -= m_pCtx->GetLocation( chunk.m_SHA ).unOriginalSize;
	m_pAppUpdateJob->RemoveIOCacheBytes( chunk.m_cubData );
}

// Handles one finished read or write. Returns false if there is none.
bool CDepotReconstruct::BTakeCompletedFileIO()
{
	const std::unique_ptr< CAsyncFileIOItem > pItem( m_pFileIO->GetCompletedItem() );
	if ( !pItem )
		return false;

	if ( pItem->m_eResult != k_EFileIOErrorNone && !BShouldStop() )
	{
		ContentLog( "Failed to %s chunk in file \"%s\", %u bytes at offset %llu (%s)", pItem->m_bRead ? "read" : "write",
			pItem->m_strFileName.Get(), pItem->m_cubData, pItem->m_ulOffset, PchNameFromEFileIOError( pItem->m_eResult ) );
	}
	if ( pItem->m_bRead )
		ChunkReadComplete( static_cast< CChunkRead & >( *pItem ) );
	else
		ChunkWriteComplete( static_cast< CChunkWrite & >( *pItem ) );
	return true;
}

void CDepotReconstruct::ChunkReadComplete( const CChunkRead &read )
{
	ZPROF_SCOPE( "CDepotReconstruct::ChunkReadComplete", ClientDLL );
	if ( read.m_eResult == k_EFileIOErrorNone && !BShouldStop() )
		return QueueDecryption( read.m_pChunk, read.m_strFileName );

	UncountPackedChunk( *read.m_pChunk );
	if ( !BShouldStop() )
		OnBadChunk( read.m_pChunk->m_SHA, DescribeFailedRead( read.m_strFileName, read.m_ulOffset, read.m_eResult ) );
}

// The chunk is back from the decrypt pool. pchFailure is empty if its bytes match its digest.
void CDepotReconstruct::ChunkReadUnpacked( CChunkResponseData *pChunk, const char *pchSource, const char *pchFailure )
{
	ZPROF_SCOPE( "CDepotReconstruct::ChunkReadUnpacked", ClientDLL );
	UncountPackedChunk( *pChunk );
	if ( BShouldStop() )
		return;

	const CLocationInfo &info = m_pCtx->GetLocation( pChunk->m_SHA );
	if ( pchFailure[0] != '\0' )
	{
		CUtlString strSHA;
		strSHA.BinaryToHex( false, pChunk->m_SHA.m_rgubDigest, k_cubSHA1Hash );
		const CStepText strStep( "unpacking bad chunk \"%s\" from \"%s\" (%s)", strSHA.Get(), pchSource, pchFailure );
		if ( info.eSourceLocation == eDownload && m_pCtx->BDownloadAgain( pChunk->m_SHA, pchSource ) )
			return ContentLog( "Downloading chunk again because %s failed", strStep.Get() );
		return OnBadChunk( pChunk->m_SHA, strStep );
	}

	m_pCtx->CountChunkRetrieved( info );
	PostWrites( pChunk, info );
}

void CDepotReconstruct::OnBadChunk( const CSHA &sha, const char *pchFailedStep )
{
	if ( m_pCtx->GetLocation( sha ).eSourceLocation == eDownload )
		return SetError( k_EAppUpdateErrorSuspended, "%s", pchFailedStep );

	m_pCtx->MarkChunkForDownload( &sha );
	ContentLog( "Downloading chunk because %s failed", pchFailedStep );
}

void CDepotReconstruct::PostWrites( CChunkResponseData *pChunk, const CLocationInfo &info )
{
	ZPROF_SCOPE( "CDepotReconstruct::ChunkReadComplete - Posting writes", ClientDLL );
	Assert( !pChunk->m_bEncrypted );
	m_pAppUpdateJob->AddIOCacheBytes( pChunk->m_cubUncompressed );

	const auto pWriteCtx = std::make_shared< ChunkWriteCtx_t >( ChunkWriteCtx_t{ .pChunk = pChunk } );
	CUtlVector< const CManifestChunkData * > vecChunks;
	for ( const CDepotReconstructCtx::LocationEntry_t &location : info.listLocations )
	{
		const CManifestFileMapping &file = *location.pFileMapping->pFile;
		file.GetAllChunksBySHA( pChunk->m_SHA, vecChunks );
		AssertAs( vecChunks.Count() == int( location.unNumWrites ), "vecChunks.Count() == (int)pLocationEntry->unNumWrites" );

		for ( const CManifestChunkData *pPosition : vecChunks )
		{
			if ( !BPost( *m_pFileIO, new CChunkWrite( pChunk, file.GetName(), pPosition->m_ulOffset, pWriteCtx ) ) )
			{
				pWriteCtx->cFailedWrites++;
				SetError( k_EAppUpdateErrorDiskWriteFailure, "posting write chunk to \"%s\", offset %llu", file.GetName(),
					pPosition->m_ulOffset );
				break;
			}
			pWriteCtx->nCtxRefCount++;
		}
	}
	ReleaseWriteCtx( *pWriteCtx );
}

void CDepotReconstruct::ChunkWriteComplete( const CChunkWrite &write )
{
	if ( write.m_eResult != k_EFileIOErrorNone )
	{
		write.m_pWriteCtx->cFailedWrites++;
		SetError( k_EAppUpdateErrorDiskWriteFailure, "writing chunk to \"%s\", offset %llu (%s)", write.m_strFileName.Get(),
			write.m_ulOffset, PchNameFromEFileIOError( write.m_eResult ) );
	}
	ReleaseWriteCtx( *write.m_pWriteCtx );
}

// A chunk enters the patch state only if every one of its writes has succeeded. The next run trusts that file.
void CDepotReconstruct::ReleaseWriteCtx( ChunkWriteCtx_t &writeCtx )
{
	if ( --writeCtx.nCtxRefCount > 0 )
		return;
	if ( writeCtx.cFailedWrites == 0 )
		m_pCtx->MarkChunkWritten( &writeCtx.pChunk->m_SHA, m_pFileIO.get() );
	m_pAppUpdateJob->RemoveIOCacheBytes( writeCtx.pChunk->m_cubUncompressed );
}

// The two passes that follow a chunk store instead of the target files: preloading into one, and restoring from several.

#include "clientdll/content/depotreconstruct.h"

#include "clientdll/content/asyncfileio.h"
#include "common/jobs/job.h"

EAppUpdateError CDepotReconstruct::PreloadDepotToChunkStore( const char *pchDataFile )
{
	if ( !m_PreloadChunkStore.BOpenFileForWriting( pchDataFile, m_pCtx->GetDepotID(), true ) )
	{
		SetError( k_EAppUpdateErrorNotEnoughDiskSpace, "opening chunk store \"%s\": %m", pchDataFile );
		return m_eError;
	}

	// Even if this fails, some batches may have been accepted. So the rest of this function always runs.
	RequestDownloads( "starting download" );

	m_stLastProgress.SetToServerTime();
	while ( m_pCtx->m_cbBytesDownloaded < m_pCtx->m_cbBytesToDownload && !BShouldStop() )
	{
		if ( BTimedOut() )
			SetError( k_EAppUpdateErrorConnectionTimeout, "waiting for download" );
		else
			RetirePreloadWrites();
	}

	m_pCtx->UnregisterDownloadHandler( this );
	while ( m_PreloadChunkStore.GetPostedWriteBytes() > 0 )
		RetirePreloadWrites();
	m_PreloadChunkStore.Close();
	return m_eError;
}

void CDepotReconstruct::PreloadChunk( CChunkResponseData *pChunk )
{
	AssertAs( pChunk->m_bEncrypted, "pChunkResponseData->m_bEncrypted" );
	Assert( m_PreloadChunkStore.BIsOpenForWriting() );
	m_pCtx->CountChunkRetrieved( m_pCtx->GetLocation( pChunk->m_SHA ) );

	if ( m_PreloadChunkStore.BWriteStoredChunkAsync( pChunk->m_SHA, pChunk->m_cubData, &pChunk->m_BufData ) )
		m_pAppUpdateJob->AddIOCacheBytes( pChunk->m_cubData );
	else
		SetError( k_EAppUpdateErrorDiskWriteFailure, "posting chunk write to \"%s\"", m_PreloadChunkStore.GetDataFileName() );
}

// Sleeps until a write has finished, or for one frame.
void CDepotReconstruct::RetirePreloadWrites()
{
	GJobCur().BYieldingYieldIfTimeSliceUsed();
	m_conditionHasResults.YieldingWait();

	bool bAllWritten = true;
	const uint64 cubRetired = m_PreloadChunkStore.ProcessCompletedWrites( true, &bAllWritten );
	if ( cubRetired == 0 )
		return;
	m_pAppUpdateJob->RemoveIOCacheBytes( cubRetired );
	m_stLastProgress.SetToServerTime();
	if ( !bAllWritten )
		SetError( k_EAppUpdateErrorDiskWriteFailure, "writing to chunk store \"%s\"", m_PreloadChunkStore.GetDataFileName() );
}

EAppUpdateError CDepotReconstruct::RestoreFromChunkStores()
{
	if ( !BInitStaging() )
		return m_eError;

	for ( int iStore = 0; const CChunkDataStore *pStore = m_pCtx->GetChunkStore( iStore ); iStore++ )
		RestoreFromChunkStore( *pStore );
	while ( ( m_pFileIO->GetPendingItemCount() > 0 || m_nOutstandingWorkItems > 0 ) && !BShouldStop() )
		ProcessIO();

	FinishStaging();
	return m_eError;
}

void CDepotReconstruct::RestoreFromChunkStore( const CChunkDataStore &store )
{
	CSHA sha;
	ChunkIndexEntry_t entry;
	for ( int iChunk = 0; !BShouldStop() && store.BGetChunkByIndex( iChunk, &entry, &sha ); iChunk++ )
	{
		// A chunk that was bad in an earlier store is planned as a download by now.
		CLocationInfo *pInfo = m_pCtx->FindLocation( &sha );
		if ( !pInfo || !pInfo->BAwaitsLocalRead() || pInfo->eSourceLocation != DepotReconstructHelpers::eChunkStore )
			continue;

		pInfo->bPreviouslyRequested = true;
		PostReadFromChunkStore( store, sha, entry );
		while ( !BShouldStop() && GetFreeChunkBufferSize() == 0 )
			ProcessIO();
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
}

// The decrypt pool. A worker changes only its item and that item's chunk, and reads the keys, which stay as they are
// during a pass. Every reconstruction dispatches all finished items, including those of the others.

#include "clientdll/content/depotreconstruct.h"

#include "common/crypto/crypto.h"
#include "common/jobs/workthreadpool.h"
#include "common/log/debugstats.h"

namespace
{
constexpr int k_cDecryptThreads = 4;

CDebugStat s_statDecryptQueueBytes( "client/depotreconstruct/DecryptQueueBytes" );
CDebugStat s_statDecryptedBytes( "client/depotreconstruct/DecryptedBytes" );
CDebugStat s_statInQueue( "client/depotreconstruct/m_spThreadPool_InQueue" );
CDebugStat s_statOutQueue( "client/depotreconstruct/m_spThreadPool_OutQueue" );
}  // namespace

class CDepotReconstruct::CWorkItemDepotDecrypt final : public CNamedWorkItem< "CWorkItemDepotDecrypt" >
{
public:
	CWorkItemDepotDecrypt( CDepotReconstruct &reconstruct, CChunkResponseData *pChunk, uint32 cubPlanned, const char *pchSource )
		: m_reconstruct( reconstruct ), m_pChunk( pChunk ), m_cubPlanned( cubPlanned ), m_strSource( pchSource )
	{
		m_reconstruct.m_nOutstandingWorkItems++;
		s_statDecryptQueueBytes.Add( m_pChunk->m_cubData );
	}

	~CWorkItemDepotDecrypt() override
	{
		m_reconstruct.m_nOutstandingWorkItems--;
		s_statDecryptQueueBytes.Subtract( m_pChunk->m_cubData );
		s_statDecryptedBytes.Add( m_pChunk->m_cubUncompressed );
	}

	bool ThreadProcess( CWorkThread * ) override
	{
		m_strFailure = UnpackAndVerify();
		return true;
	}

	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		if ( m_reconstruct.m_pAppUpdateJob )
			m_reconstruct.ChunkReadUnpacked( m_pChunk, m_strSource, m_strFailure );
		return true;
	}

private:
	CUtlString UnpackAndVerify();
	bool BUnpack();
	CUtlString DescribeSizes( const char *pchFailure ) const;

	CDepotReconstruct &m_reconstruct;
	const CRefPtr< CChunkResponseData > m_pChunk;
	const uint32 m_cubPlanned;  // the original size that the target manifest gives
	const CUtlString m_strSource;
	CUtlString m_strFailure = "Skipped";
};

// Returns what is wrong with the chunk, or an empty string.
CUtlString CDepotReconstruct::CWorkItemDepotDecrypt::UnpackAndVerify()
{
	CChunkResponseData &chunk = *m_pChunk;
	if ( ( chunk.m_bEncrypted || chunk.m_bCompressed ) && !BUnpack() )
		return DescribeSizes( "Unpack failed" );
	if ( chunk.m_cubUncompressed == 0 )
		return "Empty chunk";
	if ( chunk.m_cubUncompressed > uint32( chunk.m_BufData.Count() ) )
		return DescribeSizes( "Wrong size" );

	CSHA sha;
	CCrypto::GenerateSHA1Digest( chunk.m_BufData.Base(), chunk.m_cubUncompressed, sha.m_rgubDigest );
	if ( sha != chunk.m_SHA )
		return "SHA mismatch";

	// A manifest that gives a wrong size would leave a hole in the file, or overwrite the next chunk.
	return chunk.m_cubUncompressed == m_cubPlanned ? CUtlString() : DescribeSizes( "Wrong size" );
}

bool CDepotReconstruct::CWorkItemDepotDecrypt::BUnpack()
{
	CChunkResponseData &chunk = *m_pChunk;
	auto fnUnpack = [&]( const CUtlBuffer &bufKey ) {
		return CChunkDataStore::DecryptAndUnzipToBuffer( bufKey, m_cubPlanned, chunk.m_cubData, &chunk.m_BufData );
	};

	const CUtlBuffer bufNoKey;
	uint32 cubUnpacked = fnUnpack( chunk.m_bEncrypted ? m_reconstruct.m_key : bufNoKey );
	if ( cubUnpacked == 0 && m_reconstruct.m_keyFallback.TellMaxPut() > 0 )
		cubUnpacked = fnUnpack( m_reconstruct.m_keyFallback );

	chunk.m_bEncrypted = chunk.m_bCompressed = false;
	if ( cubUnpacked != 0 )
		chunk.m_cubUncompressed = cubUnpacked;
	return cubUnpacked != 0;
}

CUtlString CDepotReconstruct::CWorkItemDepotDecrypt::DescribeSizes( const char *pchFailure ) const
{
	CUtlString str;
	str.Format(
		"%s (c:%u,u:%u,b:%u)", pchFailure, m_pChunk->m_cubData, m_pChunk->m_cubUncompressed, m_pChunk->m_BufData.Count() );
	return str;
}

void CDepotReconstruct::AttachToDecryptPool()
{
	if ( ++s_nRefs > 1 )
		return;
	Assert( s_pPoolDepot == NULL );
	s_pPoolDepot = new CWorkThreadPool( "CDepotReconstruct Decrypt Pool" );
	s_pPoolDepot->SetThreadCount( k_cDecryptThreads );

	// Left to itself, the pool would need half a second and a long queue to reach its size.
	for ( int i = 0; i < k_cDecryptThreads; i++ )
	{
		auto *pThread = new CWorkThread( s_pPoolDepot );
		s_pPoolDepot->StartWorkThread( pThread, s_pPoolDepot->AddWorkThread( pThread ) );
	}
}

// Items are outstanding only if the job was deleted during a pass. Other reconstructions still need the threads then.
void CDepotReconstruct::DetachFromDecryptPool()
{
	while ( m_nOutstandingWorkItems > 0 )
	{
		if ( BHasDecryptedChunks() )
			DispatchDecryptedChunks();
		else
			ThreadSleep( 1 );
	}

	if ( --s_nRefs > 0 )
		return;
	Assert( s_nRefs == 0 );
	s_pPoolDepot->ShutdownWorkThreads();
	delete std::exchange( s_pPoolDepot, nullptr );
}

void CDepotReconstruct::QueueDecryption( CChunkResponseData *pChunk, const char *pchSource )
{
	const uint32 cubPlanned = m_pCtx->GetLocation( pChunk->m_SHA ).unOriginalSize;

	// The pool refuses an item only if it has no thread.
	if ( !s_pPoolDepot->BHandOverWorkItem( new CWorkItemDepotDecrypt( *this, pChunk, cubPlanned, pchSource ) ) )
		ChunkReadUnpacked( pChunk, pchSource, "Skipped" );
}

bool CDepotReconstruct::BHasDecryptedChunks()
{
	return s_pPoolDepot->GetCompletedWorkItemCount() > 0;
}

void CDepotReconstruct::DispatchDecryptedChunks()
{
	CCycleTimer budget;
	budget.MarkStart();
	budget.SetBudgetMicroSeconds( k_cMicroSecFrameFunctionBudget );
	s_pPoolDepot->BDispatchCompletedWorkItems( budget, NULL );
}

void CDepotReconstruct::PublishPoolStats()
{
	s_statInQueue.Set( s_pPoolDepot->GetWorkItemsToProcessCount() );
	s_statOutQueue.Set( s_pPoolDepot->GetCompletedWorkItemCount() );
}

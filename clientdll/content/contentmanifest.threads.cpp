// The slow operations of a manifest on a pool thread. The thread never touches the caller's manifest or arguments: they
// may lie on the job's stack, or be in use by other jobs meanwhile.

#include "clientdll/content/contentmanifest.h"

#include "common/jobs/jobthread.h"
#include "common/net/netfilter.h"

#include <memory>
#include <optional>

// Runs one operation on a manifest of its own, with copies of the arguments. Keep it in a CJobLocal.
class CContentManifest::CThreadedCall
{
public:
	struct Work_t
	{
		const ClientKey_t *Key() const { return m_key ? &*m_key : NULL; }

		CContentManifest m_manifest;
		CUtlString m_strPath;
		CUtlBuffer m_bufInput;
		std::optional< ClientKey_t > m_key;
	};

	explicit CThreadedCall( const ClientKey_t *pKey = NULL )
	{
		if ( pKey )
			m_pWork->m_key = *pKey;
	}

	Work_t &Work() { return *m_pWork; }

	// Outside a job it runs the operation on this thread.
	bool BYieldingRun( auto fnOperation )
	{
		auto Run = [fnOperation, pWork = m_pWork.get()] { return fnOperation( *pWork ); };
		return g_pJobCur ? BYieldingRunOnThread( Run ) : Run();
	}

private:
	const std::unique_ptr< Work_t > m_pWork = std::make_unique< Work_t >();
};

bool CContentManifest::BThreadedLoadFromCompressedBuffer( const CUtlBuffer &bufCompressed, const ClientKey_t *pVerifyKey )
{
	CJobLocal< CThreadedCall > call( pVerifyKey );
	call->Work().m_bufInput.CopyBuffer( bufCompressed.Base(), bufCompressed.TellMaxPut() );
	const bool bLoaded = call->BYieldingRun( []( CThreadedCall::Work_t &work ) {
		return work.m_manifest.BLoadFromCompressedBuffer( work.m_bufInput.Base(), work.m_bufInput.TellPut(), work.Key() );
	} );
	if ( bLoaded )
		SwapContents( call->Work().m_manifest );
	return bLoaded;
}

bool CContentManifest::BThreadedLoadFromFile( const char *pchPath, const ClientKey_t *pVerifyKey )
{
	CJobLocal< CThreadedCall > call( pVerifyKey );
	call->Work().m_strPath = pchPath;
	const bool bLoaded = call->BYieldingRun(
		[]( CThreadedCall::Work_t &work ) { return work.m_manifest.BLoadFromFile( work.m_strPath, work.Key() ); } );
	if ( bLoaded )
		SwapContents( call->Work().m_manifest );
	return bLoaded;
}

bool CContentManifest::BThreadedSaveToFile( const char *pchPath ) const
{
	CJobLocal< CThreadedCall > call;
	call->Work().m_strPath = pchPath;
	call->Work().m_manifest.m_bufSerialized.CopyBuffer( m_bufSerialized.Base(), m_bufSerialized.TellPut() );
	return call->BYieldingRun( []( CThreadedCall::Work_t &work ) { return work.m_manifest.BSaveToFile( work.m_strPath ); } );
}

bool CContentManifest::BThreadedFinalizeManifest( int nVersion, const ClientKey_t *pSigningKey )
{
	CJobLocal< CThreadedCall > call( pSigningKey );
	call->Work().m_manifest.m_key = m_key;
	SwapContents( call->Work().m_manifest );
	const bool bFinalized = call->BYieldingRun(
		[nVersion]( CThreadedCall::Work_t &work ) { return work.m_manifest.BFinalizeManifest( nVersion, work.Key() ); } );
	SwapContents( call->Work().m_manifest );
	return bFinalized;
}

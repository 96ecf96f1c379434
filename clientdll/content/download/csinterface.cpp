// The manager's life, the requests of its clients, and their delivery.

#include "clientdll/content/download/csinterface.h"

#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/content/download/csinterface.processor.h"
#include "clientdll/content/download/csinterface.rates.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/crypto/crypto.h"
#include "common/log/debugstats.h"
#include "common/net/http/http.h"
#include "core1/convar.h"
#include "core1/validate.h"

static ConVar s_CSInterfaceProxyUsername( "@CSInterfaceProxyUsername", "" );
static ConVar s_CSInterfaceProxyPassword( "@CSInterfaceProxyPassword", "" );
static ConVar s_cConnectionsPerContentServer( "@cConnectionsPerContentServer", "3" );

namespace
{
constexpr uint32 k_cSecondsHTTPKeepAlive = 10;

CDebugStat s_statRecvChunks( "client/DepotDownloadMgr/RecvChunks" );
CDebugStat s_statRecvBytes( "client/DepotDownloadMgr/RecvBytes" );

// The value of "Proxy-Authorization", or an empty string if a setting is missing.
CUtlString BuildProxyAuthorization()
{
	CUtlString strValue;
	if ( !*s_CSInterfaceProxyUsername.GetString() || !*s_CSInterfaceProxyPassword.GetString() )
		return strValue;

	char rgchPlain[1024], rgchEncoded[2048];
	Q_snprintf(
		rgchPlain, sizeof( rgchPlain ), "%s:%s", s_CSInterfaceProxyUsername.GetString(), s_CSInterfaceProxyPassword.GetString() );
	if ( CCrypto::Base64Encode(
			 reinterpret_cast< uint8 * >( rgchPlain ), Q_strlen( rgchPlain ), rgchEncoded, sizeof( rgchEncoded ), false ) )
		strValue.Format( "Basic %s", rgchEncoded );
	explicit_bzero( rgchPlain, sizeof( rgchPlain ) );
	explicit_bzero( rgchEncoded, sizeof( rgchEncoded ) );
	return strValue;
}

CRefPtr< CChunkResponseData > CopyRecord( const CChunkResponseData &chunk )
{
	auto pCopy = AdoptRef( new CChunkResponseData( chunk.m_unDepotID, chunk.m_SHA ) );
	pCopy->m_BufData.EnsureCapacity( chunk.m_cubData );
	std::copy_n( chunk.m_BufData.Base(), chunk.m_cubData, pCopy->m_BufData.Base() );
	pCopy->m_cubUncompressed = chunk.m_cubUncompressed;
	pCopy->m_cubData = chunk.m_cubData;
	pCopy->m_bEncrypted = chunk.m_bEncrypted;
	pCopy->m_bCompressed = chunk.m_bCompressed;
	return pCopy;
}

// The signature has been checked on these same bytes.
CRefPtr< CManifestResponseData > CopyRecord( const CManifestResponseData &manifest )
{
	auto pCopy = AdoptRef( new CManifestResponseData( manifest.m_unDepotID, manifest.m_gidManifest ) );
	const CUtlBuffer &buf = manifest.m_pManifest->GetSerializedManifest( k_nManifestVersion );
	AssertOrReturn( pCopy->m_pManifest->BLoadFromCompressedBuffer( buf.Base(), buf.TellPut(), NULL ), NULL );
	return pCopy;
}

void CallHandler( IDepotDownloadCallbackHandler &handler, CChunkResponseData *pChunk, const char *pchSourceHost )
{
	handler.OnDepotChunkDataReceived( k_EResultOK, pChunk, pchSourceHost );
}

void CallHandler( IDepotDownloadCallbackHandler &handler, CManifestResponseData *pManifest, const char *pchSourceHost )
{
	handler.OnDepotManifestReceived( k_EResultOK, pManifest, pchSourceHost );
}

// Returns whether no handler is left.
bool BRemoveHandler( CUtlVector< IDepotDownloadCallbackHandler * > &vecHandlers, IDepotDownloadCallbackHandler *pHandler )
{
	while ( vecHandlers.FindAndRemove( pHandler ) )
		continue;
	return vecHandlers.IsEmpty();
}
}  // namespace

CManifestResponseData::CManifestResponseData( DepotId_t unDepotID, GID_t gidManifest )
	: m_pManifest( new CContentManifest ), m_unDepotID( unDepotID ), m_gidManifest( gidManifest )
{}

CManifestResponseData::~CManifestResponseData()
{
	delete m_pManifest;
}

// A digest is spread evenly already.
uint32 CDepotDownloadMgr::ChunkKeyHash_t::operator()( const ChunkRequestKey_t &key ) const
{
	return GetFirstWord( key.m_SHA ) + key.m_unDepotID;
}

CDepotDownloadMgr::CDepotDownloadMgr( CUser *pUser )
	: CUserPart( *pUser ), m_pUser( pUser ), m_strProxyAuthorization( BuildProxyAuthorization() ),
	  m_pDownloadRates( std::make_unique< CDownloadRates >( pUser ) )
{}

CDepotDownloadMgr::~CDepotDownloadMgr()
{
	// The destructor of each job gives back the items that the job has claimed, and removes the job from the vector.
	for ( int iJob = m_vecRequestProcessorJobs.Count() - 1; iJob >= 0; iJob-- )
		CJob::DeleteJob( m_vecRequestProcessorJobs[iJob] );

	Assert( m_unDownloadChunksPending == 0 );
	Assert( m_unDownloadManifestPending == 0 );
	Assert( m_cubDownloadChunksPending == 0 );
}

CHTTPClient *CDepotDownloadMgr::GetHTTPClient()
{
	if ( !m_pHTTPClient )
	{
		m_pHTTPClient = std::make_unique< CHTTPClient >( &GTavokEngine().GetFrameFunctionMgr(), k_cSecondsHTTPKeepAlive, nullptr,
			0, std::max( s_cConnectionsPerContentServer.GetInt(), 1 ) );
		m_pHTTPClient->SetCacheProxyResultsByHostname( true );
	}
	return m_pHTTPClient.get();
}

void CDepotDownloadMgr::ApplyProxyAuthorization( CHTTPClientRequest &request ) const
{
	if ( !m_strProxyAuthorization.IsEmpty() )
		request.SetRequestHeaderValue( "Proxy-Authorization", m_strProxyAuthorization );
}

void CDepotDownloadMgr::LoadAccount()
{
	m_pDownloadRates->LoadDownloadRates();
}

bool CDepotDownloadMgr::BRequestChunks(
	DepotId_t unDepotID, const CUtlVector< ChunkRequest_t > &vecChunks, IDepotDownloadCallbackHandler *pHandler )
{
	if ( !BYldUpdateDownloadSources() )
		return false;

	const int cChunksBefore = m_mapRequestedChunks.Count();
	for ( const ChunkRequest_t &chunk : vecChunks )
		m_mapRequestedChunks.FindOrInsert( { chunk.m_SHA, unDepotID, chunk.m_cubChunk } )
			.m_vecCallbackHandlers.AddToTail( pHandler );
	if ( m_mapRequestedChunks.Count() > cChunksBefore )
	{
		AdvanceChunkGeneration();
		WakeRequestProcessors();
	}
	return true;
}

bool CDepotDownloadMgr::BRequestManifest( DepotId_t unDepotID, GID_t manifestGID, IDepotDownloadCallbackHandler *pHandler )
{
	if ( !BYldUpdateDownloadSources() )
		return false;
	Assert( manifestGID != k_GIDNil );

	const ManifestRequestKey_t key{ unDepotID, manifestGID };
	int nIndex = m_mapRequestedManifests.Find( key );
	if ( nIndex == m_mapRequestedManifests.InvalidIndex() )
	{
		nIndex = m_mapRequestedManifests.Insert( key, {} );
		m_mapRequestedManifests.Element( nIndex ).m_idxDownload = m_listManifestsToDownload.AddToTail( nIndex );
		WakeRequestProcessors();
	}
	m_mapRequestedManifests.Element( nIndex ).m_vecCallbackHandlers.AddToTail( pHandler );
	return true;
}

EResult CDepotDownloadMgr::GetManifestProblem( GID_t manifestGID ) const
{
	for ( const auto &[key, request] : m_mapRequestedManifests )
	{
		if ( key.m_gidManifest == manifestGID )
			return request.m_eProblem;
	}
	return k_EResultOK;
}

void CDepotDownloadMgr::AdvanceChunkGeneration()
{
	if ( ++m_nChunkGeneration == 0 )
		m_nChunkGeneration = 1;
}

bool CDepotDownloadMgr::GetNextManifestForDownload( ManifestRequestKey_t *pKey )
{
	if ( m_listManifestsToDownload.IsEmpty() )
		return false;

	const int nIndex = m_listManifestsToDownload.PopHead();
	*pKey = m_mapRequestedManifests.Key( nIndex );
	m_mapRequestedManifests.Element( nIndex ).m_idxDownload = m_listManifestsToDownload.InvalidIndex();
	m_unDownloadManifestPending++;
	return true;
}

// The first handler gets the record itself. The copies for the others are made before it can change that record.
template < class TRecord >
void CDepotDownloadMgr::Deliver( Handlers_t vecHandlers, TRecord *pRecord, const char *pchSourceHost )
{
	CUtlVector< CRefPtr< TRecord > > vecCopies;
	for ( int iHandler = 1; iHandler < vecHandlers.Count(); iHandler++ )
		vecCopies.AddToTail( CopyRecord( *pRecord ) );

	m_pvecHandlersBeingCalled = &vecHandlers;
	for ( int iHandler = 0; iHandler < vecHandlers.Count(); iHandler++ )
	{
		TRecord *pOwnRecord = iHandler == 0 ? pRecord : vecCopies[iHandler - 1].Get();
		if ( vecHandlers[iHandler] && pOwnRecord )
			CallHandler( *vecHandlers[iHandler], pOwnRecord, pchSourceHost );
	}
	m_pvecHandlersBeingCalled = NULL;
}

void CDepotDownloadMgr::OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char *pchSourceHost )
{
	if ( m_unDownloadChunksPending > 0 )
		SetChunksPending( m_unDownloadChunksPending - 1 );
	if ( eResult == k_EResultOK )
	{
		s_statRecvChunks.Increment();
		s_statRecvBytes.Add( pChunk->m_BufData.NumAllocated() );
	}

	const int iChunk = m_mapRequestedChunks.Find( ChunkRequestKey_t{ pChunk->m_SHA, pChunk->m_unDepotID } );
	if ( iChunk == m_mapRequestedChunks.InvalidIndex() )
	{
		if ( !m_mapRequestedChunks.IsEmpty() )
			LogDownloadDetail( "No request found for chunk of depot %u\n", pChunk->m_unDepotID );
		return;
	}

	// A chunk is unclaimed here if it was withdrawn and requested again while its first download went on.
	ChunkRequestCallbacks_t &request = m_mapRequestedChunks.Element( iChunk );
	if ( request.m_jobidAssigned == k_GIDNil )
		LogDownloadDetail( "No CS processor job for chunk of depot %u\n", pChunk->m_unDepotID );
	else if ( CCSRequestProcessorJob *pJob = FindRequestProcessor( request.m_jobidAssigned ) )
		pJob->OnChunkRequestComplete( eResult );
	else
		LogDownloadDetail( "Missing CS processor job for chunk of depot %u\n", pChunk->m_unDepotID );
	UnclaimChunk( iChunk );

	// A failure wakes nobody, so a broken source is asked again at the pace of frames, not in a tight loop.
	if ( eResult != k_EResultOK )
		return;

	Handlers_t vecHandlers = std::move( request.m_vecCallbackHandlers );
	m_mapRequestedChunks.RemoveAt( iChunk );
	Deliver( std::move( vecHandlers ), pChunk, pchSourceHost );
	OnChunkBufferFreed();
}

void CDepotDownloadMgr::OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char *pchSourceHost )
{
	if ( m_unDownloadManifestPending > 0 )
		m_unDownloadManifestPending--;

	const int nIndex = m_mapRequestedManifests.Find( ManifestRequestKey_t{ pManifest->m_unDepotID, pManifest->m_gidManifest } );
	AssertOrReturn( nIndex != m_mapRequestedManifests.InvalidIndex() );
	DownloadRequestCallbacks_t &requestedManifest = m_mapRequestedManifests.Element( nIndex );
	AssertOrReturn( requestedManifest.m_idxDownload == m_listManifestsToDownload.InvalidIndex() );

	if ( eResult != k_EResultOK && !requestedManifest.m_vecCallbackHandlers.IsEmpty() )
	{
		requestedManifest.m_idxDownload = m_listManifestsToDownload.AddToTail( nIndex );
		requestedManifest.m_eProblem = eResult;
		return;
	}

	Handlers_t vecHandlers = std::move( requestedManifest.m_vecCallbackHandlers );
	m_mapRequestedManifests.RemoveAt( nIndex );
	Deliver( std::move( vecHandlers ), pManifest, pchSourceHost );
}

void CDepotDownloadMgr::RemoveCallbackHandler( IDepotDownloadCallbackHandler *pHandler )
{
	if ( m_pvecHandlersBeingCalled )
		std::ranges::replace( *m_pvecHandlersBeingCalled, pHandler, nullptr );
	WithdrawManifestRequests( pHandler );
	WithdrawChunkRequests( pHandler );
}

// A request that a job has claimed keeps its entry until the job reports the result.
void CDepotDownloadMgr::WithdrawManifestRequests( IDepotDownloadCallbackHandler *pHandler )
{
	for ( int nIndex : m_mapRequestedManifests.Slots() )
	{
		DownloadRequestCallbacks_t &request = m_mapRequestedManifests.Element( nIndex );
		if ( BRemoveHandler( request.m_vecCallbackHandlers, pHandler ) &&
			request.m_idxDownload != m_listManifestsToDownload.InvalidIndex() )
		{
			m_listManifestsToDownload.Free( request.m_idxDownload );
			m_mapRequestedManifests.RemoveAt( nIndex );
		}
	}
	if ( m_mapRequestedManifests.IsEmpty() )
		m_mapRequestedManifests.Purge();
}

// A download that has begun goes on, and its result is dropped.
void CDepotDownloadMgr::WithdrawChunkRequests( IDepotDownloadCallbackHandler *pHandler )
{
	for ( int iChunk : m_mapRequestedChunks.Indices() )
	{
		ChunkRequestCallbacks_t &request = m_mapRequestedChunks.Element( iChunk );
		if ( !BRemoveHandler( request.m_vecCallbackHandlers, pHandler ) )
			continue;

		if ( CCSRequestProcessorJob *pJob = FindRequestProcessor( request.m_jobidAssigned ) )
			pJob->OnChunkRequestWithdrawn();
		UnclaimChunk( iChunk );
		m_mapRequestedChunks.RemoveAt( iChunk );
	}

	AdvanceChunkGeneration();
	if ( m_mapRequestedChunks.IsEmpty() )
	{
		m_mapRequestedChunks.Purge();
		Assert( m_cubDownloadChunksPending == 0 );
	}
}

void CDepotDownloadMgr::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CDepotDownloadMgr", this, pchName );
	ValidateOwned( m_strProxyAuthorization, m_mapRequestedManifests, m_listManifestsToDownload, m_mapRequestedChunks,
		m_vecDownloadSources, m_vecDamagingHosts, m_vecLocalContentServerDepots, m_vecRequestProcessorJobs, m_pHTTPClient,
		m_pDownloadRates );
	for ( DownloadSource_t *pSource : m_vecDownloadSources )
		ValidateOwned( pSource );
}

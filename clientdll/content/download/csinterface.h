#pragma once

// Fetches depot manifests and chunks over HTTP. Each client user has one CDepotDownloadMgr. A client names what it
// wants, and its handler is called as the items arrive, in any order. In a job that is also the handler:
//
//	CDepotDownloadMgr &downloads = m_pUser->GetDownloadManager();
//	if ( !downloads.BRequestChunks( unDepotID, m_vecChunks, this ) )
//		return false;                         // no server can be reached
//	while ( m_cChunksMissing > 0 && !BTimedOut() )
//		m_eventProgress.YieldingWait();       // OnDepotChunkDataReceived counts down, and signals
//	downloads.RemoveCallbackHandler( this );  // also in the destructor: the job may be deleted while it waits
//
// Rules for a client:
//
//  - A handler hears only of successes. A failed download is tried at other sources for as long as somebody waits for
//    it, so every client needs a time limit of its own.
//  - A chunk arrives as the server sent it: encrypted, zipped and unchecked. A manifest arrives with its signature and
//    its ids checked.
//  - Several clients may ask for one item. It is downloaded once, and each gets a record of its own.
//  - Everything here belongs to the main loop, including the records' reference counts.
//
// How it works: the manager only keeps the requests. It connects to a few download sources (content servers, CDN edges,
// a local content server), and each connection is one job that claims chunks and hands them to its transport.
//
//	csinterface.cpp            requests and their delivery
//	csinterface.claims.cpp     which connection gets which chunk
//	csinterface.sources.cpp    the list of sources, and the number of connections
//	csinterface.processor.h    the job of one connection
//	csinterface.transport.h    the HTTP exchanges with one source
//	csinterface.rates.h        throughput statistics for the service

#include "clientdll/user/base/userpart.h"
#include "common/jobs/joblock.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/checksum_sha1.h"
#include "core1/refcount.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlstring.h"
#include "public/stat.h"

#include <memory>

class CCSRequestProcessorJob;
class CContentManifest;
class CDownloadRates;
class CHTTPClient;
class CHTTPClientRequest;
class CUser;
class IDepotDownloadInterface;
class KeyValues;

struct ChunkRequest_t
{
	CSHA m_SHA;
	uint32 m_cubChunk = 0;  // the size, packed or not; it only counts towards the limit of bytes in flight
};

// One received chunk. A handler that keeps the record after its callback takes a reference. It may also change the
// record, or take the memory with Swap.
class CChunkResponseData final : public CRefCount
{
public:
	CChunkResponseData() = default;
	CChunkResponseData( DepotId_t unDepotID, const CSHA &sha ) : m_unDepotID( unDepotID ), m_SHA( sha ) {}

	void Validate( CValidator &validator, const char *pchName ) { m_BufData.Validate( validator, pchName ); }

	DepotId_t m_unDepotID = 0;
	CSHA m_SHA;
	CUtlMemory< uint8 > m_BufData;  // may be larger than m_cubData
	uint32 m_cubUncompressed = 0;   // 0 until the chunk is unpacked
	uint32 m_cubData = 0;           // the number of bytes as received
	bool m_bEncrypted = false;
	bool m_bCompressed = false;
};

// One received manifest. A handler may take the manifest over by setting m_pManifest to NULL.
class CManifestResponseData final : public CRefCount
{
public:
	CManifestResponseData( DepotId_t unDepotID, GID_t gidManifest );  // with a new, empty manifest
	~CManifestResponseData() override;                                // deletes m_pManifest

	CContentManifest *m_pManifest;
	DepotId_t m_unDepotID;
	GID_t m_gidManifest;
};

// These callbacks may run inside a job, and must not pause it. They may call RemoveCallbackHandler for any handler. The result
// is always k_EResultOK, and the source's host is never NULL. A client overrides only the callbacks for what it requests.
class IDepotDownloadCallbackHandler
{
public:
	virtual void OnDepotChunkDataReceived( EResult, CChunkResponseData *, const char * )
	{
		AssertMsg( false, "Unreachable Data Recv handler reached." );
	}
	virtual void OnDepotManifestReceived( EResult, CManifestResponseData *, const char * )
	{
		AssertMsg( false, "Unreachable DepotManifest Handler reached" );
	}

	// While this returns 0, no download of a chunk that the handler waits for is started. Up to 64 MiB of chunks that
	// were started before still arrive.
	virtual uint32 GetFreeChunkBufferSize() = 0;

protected:
	~IDepotDownloadCallbackHandler() = default;
};

// A requested chunk. The size is no part of its identity.
struct ChunkRequestKey_t
{
	bool operator==( const ChunkRequestKey_t &other ) const { return m_unDepotID == other.m_unDepotID && m_SHA == other.m_SHA; }

	CSHA m_SHA;
	DepotId_t m_unDepotID = 0;
	uint32 m_cubChunk = 0;
};

struct ManifestRequestKey_t
{
	auto operator<=>( const ManifestRequestKey_t & ) const = default;

	DepotId_t m_unDepotID = 0;
	GID_t m_gidManifest = 0;
};

// A server to download from. Its type and its id together identify it.
struct DownloadSource_t final : CRefCount
{
	static constexpr uint64 MakeKey( EContentDownloadSourceType eType, uint32 unSourceID )
	{
		return uint64( eType ) << 32 | unSourceID;
	}
	uint64 GetKey() const { return MakeKey( m_eType, m_unSourceID ); }
	void Validate( CValidator &validator, const char *pchName );

	uint32 m_unSourceID = 0;
	EContentDownloadSourceType m_eType = k_EContentDownloadSourceTypeInvalid;
	CUtlString m_strHost;   // "name" or "name:port"
	CUtlString m_strVHost;  // for the "host" header
	CellID_t m_unCellID = 0;
	double m_flLoad = 0;
	double m_flWeightedLoad = 0;
	CUtlVector< JobID_t > m_vecConnections;
};

class CDepotDownloadMgr final : public IDepotDownloadCallbackHandler, public CUserPart
{
public:
	explicit CDepotDownloadMgr( CUser *pUser );
	~CDepotDownloadMgr();

	// Call these two from a job: they wait while the list of sources is fetched and connections are opened. They return
	// false, and register nothing, if no connection results. A handler that asks twice for an item is called twice.
	[[nodiscard]] bool BRequestChunks(
		DepotId_t unDepotID, const CUtlVector< ChunkRequest_t > &vecChunks, IDepotDownloadCallbackHandler *pHandler );
	[[nodiscard]] bool BRequestManifest( DepotId_t unDepotID, GID_t manifestGID, IDepotDownloadCallbackHandler *pHandler );

	// Why a requested manifest is still missing: what the latest source has answered. k_EResultFileNotFound if it does not have
	// the manifest, and k_EResultOK before the first answer.
	EResult GetManifestProblem( GID_t manifestGID ) const;

	// Withdraws all requests of the handler. It is not called again. Never waits, and accepts an unknown handler.
	void RemoveCallbackHandler( IDepotDownloadCallbackHandler *pHandler );

	// Call this when a handler has gained room for chunks. Downloads that it held back then start at once, instead of
	// in the next frame. The call is cheap.
	void OnChunkBufferFreed();

	// The chunks of these depots come from "@LocalContentServer" and from no other source, if that setting is not empty.
	void SetLocalContentServerDepots( const CUtlVector< DepotId_t > &vecDepots );
	bool BHasLocalContentServerDepots() const { return !m_vecLocalContentServerDepots.IsEmpty(); }

	int GetDownloadSourceCount() const { return m_vecDownloadSources.Count(); }

	// For clients that unpack their chunks. Call this for the source of a damaged chunk, which is then no longer used, and
	// request the chunk again. Returns false if the source has sent a damaged chunk before, and no good chunk has come from any
	// source since then.
	[[nodiscard]] bool BDropSource( const char *pchSourceHost );
	void OnGoodChunk() { m_vecDamagingHosts.RemoveAll(); }

	void PrintDownloadSources() const;
	void Validate( CValidator &validator, const char *pchName );

	// The rest is internal, for the connections' jobs and their transports.

	CUser *GetUser() const { return m_pUser; }
	CDownloadRates &GetDownloadRates() const { return *m_pDownloadRates; }
	CHTTPClient *GetHTTPClient();
	void ApplyProxyAuthorization( CHTTPClientRequest &request ) const;

	// For each chunk or manifest that a job has claimed, one of these is called with the result, also after a failure.
	void OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char *pchSourceHost ) override;
	void OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char *pchSourceHost ) override;
	uint32 GetFreeChunkBufferSize() override { return 0; }

	// Measures the incoming rate, and adds a connection for as long as that has helped.
	void OnBytesReceived( uint32 cubReceived );

	bool BHasRequests() const { return !m_mapRequestedChunks.IsEmpty() || !m_mapRequestedManifests.IsEmpty(); }

	// Takes the manifest that has waited longest out of the queue. Returns false if none waits.
	bool GetNextManifestForDownload( ManifestRequestKey_t *pKey );

	// Jobs name chunks by index. An index is valid for as long as the generation stays the same; it is never 0.
	uint32 GetChunkGeneration() const { return m_nChunkGeneration; }
	void FillChunkList( CUtlVector< int > &vecChunks ) const;

	// The claim test. Each source ranks the chunks differently, and a job may take a chunk only if fewer than
	// nAllowedPlace other connections rank it higher. Returns the chunk's key, or NULL if the chunk is gone.
	//
	//	k_EResultOK       the job has claimed the chunk
	//	k_EResultPending  another job has it, or has a better right to it; ask again later
	//	k_EResultBusy     a handler has no room, or too many bytes are in flight
	//	k_EResultNoMatch  unDepotFilter is neither 0 nor the chunk's depot
	//	k_EResultFail     this job will never get the chunk
	const ChunkRequestKey_t *GetNextChunkForDownload( const CCSRequestProcessorJob &job, int iChunk, DepotId_t unDepotFilter,
		int nAllowedPlace, EResult *peResult, uint32 nChunkGeneration );

	// Starts the job of a new connection, whose transport is open. A source that is not listed yet is appended.
	void StartRequestProcessor( DownloadSource_t *pSource, std::unique_ptr< IDepotDownloadInterface > pTransport );

	// For a job that ends. Waits while it replaces the connection, if requests are left.
	void OnRequestProcessorJobDone( EResult eResult, CCSRequestProcessorJob &job );

	// For a job that is destroyed. Returns the index of its source, or -1 if the job was forgotten before.
	int ForgetRequestProcessor( CCSRequestProcessorJob &job );

private:
	class CAddRequestProcessorJob;
	using Handlers_t = CUtlVector< IDepotDownloadCallbackHandler * >;  // in the order of the requests

	struct ChunkRequestCallbacks_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecCallbackHandlers.Validate( validator, pchName ); }

		JobID_t m_jobidAssigned = k_GIDNil;  // the job that has claimed the chunk
		Handlers_t m_vecCallbackHandlers;
	};

	struct DownloadRequestCallbacks_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecCallbackHandlers.Validate( validator, pchName ); }

		int m_idxDownload = -1;  // into m_listManifestsToDownload; invalid while a job has taken the request
		Handlers_t m_vecCallbackHandlers;
		EResult m_eProblem = k_EResultOK;
	};

	struct ChunkKeyHash_t
	{
		uint32 operator()( const ChunkRequestKey_t &key ) const;
	};

	void OnAccountChanged( CTavokID ) override {}  // the requests belong to jobs
	void LoadAccount() override;

	template < class TRecord >
	void Deliver( Handlers_t vecHandlers, TRecord *pRecord, const char *pchSourceHost );
	void WithdrawManifestRequests( IDepotDownloadCallbackHandler *pHandler );
	void WithdrawChunkRequests( IDepotDownloadCallbackHandler *pHandler );
	void AdvanceChunkGeneration();

	EResult ETestClaim( const CCSRequestProcessorJob &job, int iChunk, DepotId_t unDepotFilter, int nAllowedPlace ) const;
	void ClaimChunk( int iChunk, JobID_t jobID );
	void UnclaimChunk( int iChunk );
	void SetChunksPending( uint32 cChunks );
	CCSRequestProcessorJob *FindRequestProcessor( JobID_t jobID ) const;
	void WakeRequestProcessors();

	bool BYldUpdateDownloadSources();
	void YldConnectForWaitingRequests();
	void StartConnecting();
	void UpdateTargetConnections();
	void ResetTargetConnections();
	void YldOpenConnections();
	void YldRequestServerList();
	bool BYldRequestServerListFrom( const char *pchAddress, const char *pchPath );
	void ApplyServerList( KeyValues &kvServerList );
	int FindDownloadSource( uint64 ulSourceKey ) const;  // -1 if it is not listed
	void ConsiderAnotherConnection( double flRateMbps );

	CUser *const m_pUser;
	std::unique_ptr< CHTTPClient > m_pHTTPClient;  // created on first use
	CUtlString m_strProxyAuthorization;            // empty without credentials
	const std::unique_ptr< CDownloadRates > m_pDownloadRates;

	CUtlMap< ManifestRequestKey_t, DownloadRequestCallbacks_t > m_mapRequestedManifests;
	CUtlLinkedList< int > m_listManifestsToDownload;  // indices into that map, oldest first
	CUtlHashMap< ChunkRequestKey_t, ChunkRequestCallbacks_t, CDefEquals< ChunkRequestKey_t >, ChunkKeyHash_t >
		m_mapRequestedChunks;
	uint32 m_nChunkGeneration = 1;
	Handlers_t *m_pvecHandlersBeingCalled = NULL;  // during a delivery

	// The items that the jobs have claimed, and that have no result yet.
	uint32 m_unDownloadManifestPending = 0;
	uint32 m_unDownloadChunksPending = 0;
	uint64 m_cubDownloadChunksPending = 0;

	CLock m_Lock;  // held while sources are fetched and connections are opened
	CUtlVector< CRefPtr< DownloadSource_t > > m_vecDownloadSources;
	CUtlVector< CUtlString > m_vecDamagingHosts;  // since the last good chunk
	CSTime m_timeLastSourceListUpdate{ 0 };
	CUtlVector< DepotId_t > m_vecLocalContentServerDepots;
	CUtlVector< CCSRequestProcessorJob * > m_vecRequestProcessorJobs;  // each job removes itself
	int m_nTargetConnections = 1;
	CScheduledFunction< CDepotDownloadMgr > m_ScheduledReconnect{ this, &CDepotDownloadMgr::StartConnecting };

	// The measurement that raises m_nTargetConnections.
	CSTime m_timeDataRatePeriodStart{ 0 };
	uint64 m_cubDataRatePeriod = 0;
	CDecayingAverage m_avgDataRateMbps;
	double m_flLastDataRateMbps = 0;  // the average when the target was last raised
	CSTime m_timeConnectionEpoch;     // when that was
};

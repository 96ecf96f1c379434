#pragma once

// A client of the download manager, and a connection that a test or a benchmark answers by hand.

#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/download/csinterface.transport.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "tests/fixture/world.h"

#include <map>

// Main loop only.
inline CDepotDownloadMgr &Downloads()
{
	return GTavokEngine().FindFirstClientUser()->GetDownloadManager();
}

// Evaluates a function on the main loop.
auto AskEngine( auto fn )
{
	decltype( fn() ) result{};
	OnEngine( [&] { result = fn(); } );
	return result;
}

// Starts a function as a job of the user. Main loop only.
inline void StartUserJob( std::function< void() > fn )
{
	struct CFunctionJob : CClientJob
	{
		explicit CFunctionJob( std::function< void() > fn ) : CClientJob( Downloads().GetUser() ), m_fn( std::move( fn ) ) {}
		bool BYieldingRunClientJob() override
		{
			m_fn();
			return true;
		}
		std::function< void() > m_fn;
	};
	( new CFunctionJob( std::move( fn ) ) )->StartJob();
}

// Runs a function as a job of the user, and waits for its result.
inline bool BRunUserJob( std::function< bool() > fn )
{
	auto pnResult = std::make_shared< std::atomic< int > >( -1 );
	OnEngine( [&] { StartUserJob( [fn, pnResult] { *pnResult = fn(); } ); } );
	WaitUntil( [&] { return *pnResult >= 0; }, "the end of a job" );
	return *pnResult;
}

// Keeps what arrives. Like the real clients, it takes a record's memory or manifest away. The functions are for the
// test's thread; the members belong to the main loop.
class CDownloadClient final : public IDepotDownloadCallbackHandler
{
public:
	~CDownloadClient() { Withdraw(); }

	bool BRequestChunks( DepotId_t unDepotID, const std::vector< CSHA > &vecDigests, uint32 cubEach = 1000 )
	{
		CUtlVector< ChunkRequest_t > vecChunks;
		for ( const CSHA &sha : vecDigests )
			vecChunks.AddToTail( { sha, cubEach } );
		return BRunUserJob( [&] { return Downloads().BRequestChunks( unDepotID, vecChunks, this ); } );
	}

	bool BRequestManifest( DepotId_t unDepotID, GID_t gid )
	{
		return BRunUserJob( [&] { return Downloads().BRequestManifest( unDepotID, gid, this ); } );
	}

	void Withdraw()
	{
		if ( g_pTavokEngine )
			OnEngine( [&] { GTavokEngine().FindFirstClientUser() ? Downloads().RemoveCallbackHandler( this ) : void(); } );
	}

	int CountChunks()
	{
		return AskEngine( [&] { return m_cChunks; } );
	}
	int CountManifests()
	{
		return AskEngine( [&] { return int( m_vecManifests.size() ); } );
	}
	void WaitForChunks( int cChunks )
	{
		WaitUntil( [&] { return CountChunks() >= cChunks; }, "chunks" );
	}
	void WaitForManifests( int cManifests = 1 )
	{
		WaitUntil( [&] { return CountManifests() >= cManifests; }, "a manifest" );
	}

	int m_cChunks = 0;
	std::map< CSHA, std::string > m_mapChunks;
	std::map< std::string, int > m_mapChunksByHost;
	std::vector< std::unique_ptr< CContentManifest > > m_vecManifests;
	uint32 m_cubFree = 1;
	std::function< void() > m_fnOnChunk;

private:
	void OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char *pchSourceHost ) override
	{
		Assert( eResult == k_EResultOK );
		CUtlMemory< uint8 > data;
		data.Swap( pChunk->m_BufData );
		if ( pChunk->m_bEncrypted && pChunk->m_bCompressed )
			m_mapChunks[pChunk->m_SHA].assign( reinterpret_cast< char * >( data.Base() ), std::exchange( pChunk->m_cubData, 0 ) );
		m_mapChunksByHost[pchSourceHost]++;
		m_cChunks++;
		if ( m_fnOnChunk )
			m_fnOnChunk();
	}

	void OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char * ) override
	{
		Assert( eResult == k_EResultOK );
		m_vecManifests.emplace_back( std::exchange( pManifest->m_pManifest, nullptr ) );
	}

	uint32 GetFreeChunkBufferSize() override { return m_cubFree; }
};

// Digests of no real content, as evenly spread as real ones.
inline std::vector< CSHA > MakeDigests( int cDigests )
{
	std::vector< CSHA > vecDigests( cDigests );
	for ( int i = 0; i < cDigests; i++ )
	{
		CSHA1 sha1;
		sha1.Update( reinterpret_cast< const uint8 * >( &i ), sizeof( i ) );
		sha1.Final();
		sha1.GetHash( vecDigests[i].m_rgubDigest );
	}
	return vecDigests;
}

// A connection that sends nothing, and weighs chunks like a real one. Main loop only.
class CScriptedTransport final : public IDepotDownloadInterface
{
public:
	// The new connection's job owns the transport.
	static CScriptedTransport *Connect( uint32 unSourceID )
	{
		auto pSource = AdoptRef( new DownloadSource_t );
		pSource->m_unSourceID = unSourceID;
		pSource->m_eType = k_EContentDownloadSourceTypeCDN;
		auto *pTransport = new CScriptedTransport( *pSource );
		Downloads().StartRequestProcessor( pSource, std::unique_ptr< IDepotDownloadInterface >( pTransport ) );
		return pTransport;
	}

	// Gives every chunk in flight this result.
	void Answer( EResult eResult = k_EResultOK )
	{
		for ( const ChunkRequestKey_t &key : std::exchange( m_vecInFlight, {} ) )
			m_manager.OnDepotChunkDataReceived( eResult, AdoptRef( new CChunkResponseData( key.m_unDepotID, key.m_SHA ) ), "" );
	}

	double GetChunkWeight( const ChunkRequestKey_t &key ) const override { return m_real.GetChunkWeight( key ); }

	std::vector< ChunkRequestKey_t > m_vecInFlight;

private:
	explicit CScriptedTransport( const DownloadSource_t &source ) : m_real( m_manager, source ) {}
	~CScriptedTransport() override { CloseConnection(); }

	EResult RequestChunks( DepotId_t unDepotID, const CUtlVector< CSHA > &vecChunks ) override
	{
		for ( const CSHA &sha : vecChunks )
			m_vecInFlight.push_back( { sha, unDepotID } );
		return k_EResultOK;
	}

	EContentDownloadSourceType GetSourceType() const override { return m_real.GetSourceType(); }
	const char *GetHostName() const override { return ""; }
	bool OpenConnection() override { return true; }
	bool BIsConnected() const override { return true; }
	void CloseConnection() override { Answer( k_EResultNoConnection ); }
	EResult YldDownloadManifest( DepotId_t, GID_t ) override { return k_EResultFileNotFound; }
	void Validate( CValidator &, const char * ) override {}

	CDepotDownloadMgr &m_manager = Downloads();
	CDepotCDNInterface m_real;
};

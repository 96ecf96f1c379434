#pragma once

// A transport does the HTTP exchanges with one download source, for the job that owns it. The three kinds of source
// differ only in how a request proves that it may be served:
//
//	content server        a session, and a signature on each request
//	CDN edge              a token for each depot, at the end of the URL
//	local content server  nothing
//
// Main loop only. Results go straight to the manager.

#include "clientdll/content/download/csinterface.h"
#include "common/net/http/httpclient.h"

class CUtlBuffer;

class IDepotDownloadInterface
{
public:
	// Closes the connection.
	virtual ~IDepotDownloadInterface() = default;

	virtual EContentDownloadSourceType GetSourceType() const = 0;
	virtual const char *GetHostName() const = 0;

	// May pause the calling job. Returns whether requests can be sent.
	virtual bool OpenConnection() = 0;
	virtual bool BIsConnected() const = 0;

	// Fails every chunk in flight with k_EResultNoConnection.
	virtual void CloseConnection() = 0;

	// How much the source wants the chunk, from 0 to 1. It depends on nothing but the source's id and the digest.
	virtual double GetChunkWeight( const ChunkRequestKey_t &key ) const = 0;

	// Pauses the calling job until the manifest has arrived and is checked. Only a success goes to the manager.
	virtual EResult YldDownloadManifest( DepotId_t unDepotID, GID_t ManifestGID ) = 0;

	// May pause the calling job to get access to the depot, but does not wait for the chunks. After k_EResultOK the
	// manager will get one result for each chunk. After any other result it will get none.
	virtual EResult RequestChunks( DepotId_t unDepotID, const CUtlVector< CSHA > &vecChunks ) = 0;

	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

std::unique_ptr< IDepotDownloadInterface > CreateDownloadInterface( CDepotDownloadMgr &manager, const DownloadSource_t &source );

// The base class of the three transports. By default, a transport needs no connection and has access to every depot.
class CDepotHTTPDownloadInterface : public IDepotDownloadInterface, private IHTTPRequestHandler
{
public:
	CDepotHTTPDownloadInterface( CDepotDownloadMgr &manager, const DownloadSource_t &source );
	~CDepotHTTPDownloadInterface() override;

	EContentDownloadSourceType GetSourceType() const final { return m_eSourceType; }
	const char *GetHostName() const final { return m_sHostName; }
	bool OpenConnection() override { return true; }
	bool BIsConnected() const override { return true; }
	void CloseConnection() override;
	double GetChunkWeight( const ChunkRequestKey_t &key ) const override;
	EResult YldDownloadManifest( DepotId_t unDepotID, GID_t ManifestGID ) final;
	EResult RequestChunks( DepotId_t unDepotID, const CUtlVector< CSHA > &vecChunks ) final;
	void Validate( CValidator &validator, const char *pchName ) override;

protected:
	// May pause the calling job.
	virtual EResult AuthenticateDepotID( DepotId_t ) { return k_EResultOK; }

	// The secret that follows the path in every URL of an authenticated depot.
	virtual const char *GetURLToken( DepotId_t ) const { return ""; }

	// Adds the headers. Call it only while BIsConnected is true.
	virtual void PrepareRequest( CHTTPClientRequest &request );

	// Called for each response to a request for content. An error other than 404 closes the connection.
	virtual void OnHTTPStatus( int nStatus );

	// Such a response came from a cache on the way, and says nothing about the source's speed.
	virtual bool BIsResponseFromOtherSession( const CHTTPClientResponse & ) const { return false; }

	CRefPtr< CHTTPClientRequest > CreateRequest( EHTTPMethod eMethod, const char *pchURL ) const;
	void Log( const char *pchFormat, ... ) const PRINTF_FORMAT( 2, 3 );

	CDepotDownloadMgr &m_manager;
	CUtlString m_sVHost;

private:
	struct OutstandingChunk_t
	{
		CRefPtr< CHTTPRequestHandle > m_pHandle;
		DepotId_t m_unDepotID = 0;
		CSHA m_SHA;
	};
	class CTimedTransfer;

	void OnRequestCompleted( CHTTPRequestHandle *pHandle ) final;
	void OnBytesReceived( CHTTPRequestHandle *pHandle, int cubReceived ) final;

	EResult EYieldingPrepareDepot( DepotId_t unDepotID );
	CRefPtr< CHTTPClientRequest > CreateContentRequest( DepotId_t unDepotID, const char *pchPath );
	EResult EYieldingDeliverManifest( DepotId_t unDepotID, GID_t gidManifest, const CUtlBuffer &bufBody );
	uint64 GetSourceKey() const { return DownloadSource_t::MakeKey( m_eSourceType, m_unSourceID ); }

	const uint32 m_unSourceID;
	const EContentDownloadSourceType m_eSourceType;
	CUtlString m_sHostName;

	// In the order of sending. Replies come in nearly that order, so a search from the head is short.
	CUtlLinkedList< OutstandingChunk_t > m_listOutstandingChunks;
};

class CCSInterface final : public CDepotHTTPDownloadInterface
{
public:
	using CDepotHTTPDownloadInterface::CDepotHTTPDownloadInterface;
	~CCSInterface() override;

	bool OpenConnection() override;
	bool BIsConnected() const override { return m_ulSessionID != 0; }
	void CloseConnection() override;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	EResult AuthenticateDepotID( DepotId_t unDepotID ) override;
	void PrepareRequest( CHTTPClientRequest &request ) override;
	bool BIsResponseFromOtherSession( const CHTTPClientResponse &response ) const override;
	bool BAddNewSessionKey( CHTTPClientRequest &request );

	bool m_bAnonymousUser = false;
	uint8 m_rgubSessionKey[32] = {};
	uint64 m_ulSessionID = 0;  // 0 without a session
	uint64 m_ulRequestCounter = 0;
	CUtlVector< DepotId_t > m_vecAuthenticatedDepots;
};

class CDepotCDNInterface final : public CDepotHTTPDownloadInterface
{
public:
	using CDepotHTTPDownloadInterface::CDepotHTTPDownloadInterface;

	void Validate( CValidator &validator, const char *pchName ) override;

private:
	using ConfigKey_t = CFormatBuffer< 512 >;

	EResult AuthenticateDepotID( DepotId_t unDepotID ) override;
	const char *GetURLToken( DepotId_t unDepotID ) const override { return *m_mapAuthTokens.FindElement( unDepotID ); }
	void OnHTTPStatus( int nStatus ) override;
	void DropTokens();
	bool BYldGetCDNAuthToken( DepotId_t unDepotID, CUtlString *pstrToken );
	ConfigKey_t GetConfigKey( DepotId_t unDepotID, const char *pchName ) const;

	CUtlMap< DepotId_t, CUtlString > m_mapAuthTokens;
	CUtlVector< DepotId_t > m_vecDepotsWithDroppedToken;
};

class CDepotLCSInterface final : public CDepotHTTPDownloadInterface
{
public:
	using CDepotHTTPDownloadInterface::CDepotHTTPDownloadInterface;

	double GetChunkWeight( const ChunkRequestKey_t & ) const override { return 1.0; }

private:
	// Every connection is asked for every manifest, so it is normal that this source lacks one.
	void OnHTTPStatus( int nStatus ) override
	{
		if ( nStatus != k_EHTTPStatusCode404NotFound )
			CDepotHTTPDownloadInterface::OnHTTPStatus( nStatus );
	}
};

#pragma once

// The builder's two items that read a local chunk store: one checks it, and one recreates a depot's files from it.

#include "clientdll/content/builder/depotbuilder.items.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/download/csinterface.h"

class CFileWriter;

class CChunkStoreItem : public CDepotBuilderItem
{
protected:
	CChunkStoreItem( CUser *pUser, AppId_t unAppID, const char *pchChunkStorePath );

	virtual bool BYieldingProcessStore() = 0;

	// Asks the service for the depot's key, and gives it to the store.
	bool BYieldingGetDepotKey( DepotId_t unDepotID );
	void OnJobEnded() override;

	const CUtlString m_strChunkStorePath;
	CChunkDataStore m_ChunkStore;
	CUtlBuffer m_bufDepotKey;
	ChunkData_t m_chunk;

private:
	void YieldingRun() override;

	const AppId_t m_unAppID;
};

// Decodes every chunk and compares it with its digest. It prints a line for each bad one.
class CVerifyChunkStore final : public CChunkStoreItem
{
public:
	CVerifyChunkStore( CUser *pUser, AppId_t unAppID, DepotId_t unDepotID, const char *pchChunkStorePath );

	uint32 GetPercentComplete() const override { return m_cEntries ? m_cEntriesDone * uint64( 100 ) / m_cEntries : 0; }

private:
	bool BYieldingProcessStore() override;
	bool BVerifyChunk();

	const DepotId_t m_unDepotID;
	uint32 m_cEntries = 0;
	uint32 m_cEntriesDone = 0;
};

// The local manifest file only names the depot and the manifest id; the list of files is the content servers'. The bytes
// always come from the store. The servers' copy of each chunk is fetched too, but only to report it if it is wrong.
class CDepotReconstructBuild final : public CChunkStoreItem, IDepotDownloadCallbackHandler
{
public:
	CDepotReconstructBuild(
		CUser *pUser, AppId_t unAppID, const char *pchManifestPath, const char *pchChunkStorePath, const char *pchFolder );

	uint32 GetPercentComplete() const override { return 0; }

private:
	void OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char * ) override;
	void OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char * ) override;
	uint32 GetFreeChunkBufferSize() override;

	bool BYieldingProcessStore() override;
	void OnJobEnded() override;

	bool BYieldingFetchCurrentDepotManifest();
	bool BYieldingFetchDepotChunkData( const CSHA &sha );
	bool BYieldingRecreateDepot( const CContentManifest &manifest );
	bool BYieldingRecreateFile( const CManifestFileMapping &file, const char *pchPath, CFileWriter &writer );
	void YieldingCheckServedChunk( const CManifestChunkData &chunk );

	const CUtlString m_strManifestPath;
	const CUtlString m_strFolder;  // absolute
	CContentManifest m_LocalManifest;

	// The download callbacks store their records here. A manifest or chunk that was not requested is ignored.
	CRefPtr< CManifestResponseData > m_pReceivedManifest;
	CSHA m_shaRequested;
	CRefPtr< CChunkResponseData > m_pReceivedChunk;
};

#pragma once

// The client of the manifest and depot upload service, "MDS". It has a TCP connection of its own, which the first request
// opens and logs on. The owner closes it, whatever the outcome:
//
//	const EResult eResult = m_MDSInterface.EYieldingRegisterAppBuild( unAppID, false, "nightly", &m_unBuildID );
//	m_MDSInterface.YieldingCloseConnection();
//
// The connection is not encrypted. The session token and a one-time AES key are sent encrypted with the universe's public
// key, and the depot key comes back encrypted with that AES key. A fetched manifest must have the service's signature.
//
// Every function but BIsConnected and DropConnection is for a job, and pauses it. The bulk transfers are in
// mdsinterface.upload.cpp.

#include "common/messages/connectioncallback.h"
#include "common/messages/emsg.h"
#include "core1/checksum_sha1.h"
#include "public/core1/utlvector.h"

class CBaseUser;
class CChunkDataStore;
class CContentManifest;
class CUtlBuffer;
class CVariableBitStringBase;
class IMsgNetPacket;
class IProtoBufMsg;

// Counts the upload packets that the service has not yet acknowledged, and keeps the reason for which uploading on this
// connection has failed.
struct CNetWindowResponse
{
	// Waits until at most this many packets are pending. Returns false if the transfer has failed.
	[[nodiscard]] bool BYieldUntilWindowSize( uint32 unMaxPending );

	// Asserts and returns false if no packet was pending.
	bool BDecreasePendingRequest();

	// Only the first failure counts: a service that refuses a packet may hang up afterwards.
	void SetResult( EResult eResult );

	// Whether a stall or a lost connection was the reason, as opposed to a refusal by the service.
	bool BHasConnectionFailed() const { return m_eResult == k_EResultNoConnection || m_eResult == k_EResultTimeout; }

	EResult m_eResult = k_EResultOK;
	uint32 m_unWindowSize = 2;
	uint32 m_unPendingRequests = 0;
	HConnection m_hConnection = k_hConnectionInvalid;
	uint32 m_cAcknowledged = 0;
};

class CMDSInterface final : IConnectionCallback
{
public:
	explicit CMDSInterface( CBaseUser *pUser ) : m_pUser( pUser ) {}
	~CMDSInterface();
	CMDSInterface( const CMDSInterface & ) = delete;
	CMDSInterface &operator=( const CMDSInterface & ) = delete;

	bool BIsConnected() const;

	// Returns true if the connection is up and logged on.
	[[nodiscard]] bool BYieldingOpenConnection();

	// Waits up to a minute for the queued data to go out, and then destroys the connection.
	void YieldingCloseConnection();

	// Destroys the connection without waiting. This is for an owner whose job was deleted.
	void DropConnection();

	// These return the service's result, or k_EResultNoConnection, k_EResultBusy (could not send) or k_EResultTimeout.
	EResult EYieldingRegisterAppBuild( AppId_t unAppID, bool bForLocalCS, const char *pchDescription, uint32 *punBuildID );

	// The base manifest is k_GIDNil if the depot has none, or with bNoBaseline.
	EResult EYieldingInitDepotBuildAndGetParameters( DepotId_t unDepotID, GID_t *pgidBaseManifest, CUtlBuffer *pbufDepotKey,
		uint32 *pcubChunkSize, bool bForLocalCS, bool bNoBaseline, uint32 unBuildID );

	// k_EResultEncryptionFailure if the manifest is damaged or not signed by the service.
	EResult EYieldingFetchDepotManifest( DepotId_t unDepotID, GID_t gidManifest, CContentManifest *pManifest );

	[[nodiscard]] bool BYieldingFinishAppBuild(
		AppId_t unAppID, uint32 unBuildID, const char *pchBetaKey, bool bSetLive, uint32 cSkipDepots );

	// Uploads a finalized manifest, and then the chunks that the service lacks; with bForLocalCS only their descriptions.
	// If the store proves damaged, its files are deleted. A pool thread reads the manifest and the store, so neither may lie
	// on the job's stack.
	[[nodiscard]] bool BYieldingUploadNewDepotVersion( CContentManifest *pManifest, CChunkDataStore *pChunkStore,
		bool bMakePublic, bool bForLocalCS, uint32 unBuildID, uint64 *pcubUploaded, GID_t *pgidManifest, bool *pbPreviousReused );

	// Call these after an upload has failed. BHasConnectionFailed returns true if only the connection was the reason, so that
	// another attempt may succeed. BHasUploadProgress returns true if the service has accepted any chunks.
	bool BHasConnectionFailed() const { return m_uploadWindow.BHasConnectionFailed(); }
	bool BHasUploadProgress() const { return m_uploadWindow.m_cAcknowledged > 0; }

	// Uploads random bytes. The rate is 0 for a test that takes less than a second.
	EResult EYieldingRunUploadTest( uint32 cubTotal, uint32 cubPerMessage, uint32 *pcubPerSecond );

private:
	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;

	bool BYieldingOpenFor( const char *pchOperation );
	bool BYieldingLogonToMDS();
	EResult SafeAsyncSend( IProtoBufMsg &msg );
	bool BYieldingWaitForMDSResponseMsg( IProtoBufMsg &msgResponse, EMsg eMsgExpected );
	EResult EYieldingSendRequest( IProtoBufMsg &msg, const char *pchLogPrefix );
	template < class TResponse >
	EResult EYieldingExchange( IProtoBufMsg &msg, const char *pchLogPrefix, TResponse &msgResponse, EMsg eMsgExpected );
	EResult EYieldingReceiveManifest( uint32 cubManifest, CUtlBuffer &bufManifest );

	void ResetUploadWindow();
	void OnAcknowledgement( IMsgNetPacket *pPacket );
	bool BSendUploadPacket( IProtoBufMsg &msg );
	bool BYieldingSendManifest( const CContentManifest &manifest, bool bMakePublic, uint32 unBuildID, bool bLocalCSBuild );
	bool BYieldingInternalUploadManifestToMDS( CContentManifest *pManifest, int cUniqueChunks,
		CVariableBitStringBase *pbsMissingChunks, bool bMakePublic, uint32 unBuildID, bool bLocalCSBuild, GID_t *pgidManifest,
		bool *pbPreviousReused );
	bool BYieldingInternalUploadChunksToMDS( CContentManifest *pManifest, const CSHA *rgChunks, int cChunks,
		CChunkDataStore *pChunkStore, bool bOnlyMetaData, uint32 *pcubSent );

	CBaseUser *const m_pUser;
	HConnection m_hConnectionMDS = k_hConnectionInvalid;
	bool m_bConnecting = false;
	JobID_t m_JobIDWaiting = k_GIDNil;  // the job that waits for a reply
	CNetWindowResponse m_uploadWindow;
};

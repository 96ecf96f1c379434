#pragma once

// The service can order a client to fetch one file from a server of its distributed file system (DFS). The client tries
// a file transfer over a connection of its own first, and plain HTTP from the same host if that fails. The job that
// handles the order is in dfsconnection.cpp; it posts DFSDownloadResult_t.

#include "clientdll/content/filetransfermgr.h"
#include "common/messages/connectioncallback.h"
#include "core1/netadr.h"
#include "public/tavokid.h"

class CUtlBuffer;

// One download. Its job may be deleted at any wait, so keep it in a member or a CJobLocal.
class CClientDFSConnection final : IConnectionCallback, IFileTransferCallback
{
public:
	explicit CClientDFSConnection( CTavokID tavokID );
	~CClientDFSConnection();

	// Connects, again if need be, and receives the file. It gives up 120 seconds after its start while it has no
	// connection, and after 1,200 seconds otherwise. A transfer that is running then is still waited for.
	EResult BYieldingDownloadFile( const netadr_t &adrServer, const char *pchRemoteName, const char *pchLocalName );

	// Fetches the file into the buffer, and reports the outcome to the server with a second request.
	static EResult BYieldingDownloadFileViaHTTP(
		CTavokID tavokID, const netadr_t &adrServer, const char *pchRemoteName, CUtlBuffer *pbufFile );

private:
	// How long the download may take, counted from its start, and how often it looks at its state.
	struct Pace_t
	{
		int64 m_cMicroSecLimit;
		uint32 m_cMicroSecPoll;
	};

	// What has arrived since the latest request.
	struct Stats_t
	{
		uint32 m_cPackets = 0;
		uint32 m_cubReceived = 0;
		uint32 m_cubLastPacket = 0;
		uint64 m_cMicroSecInTransfer = 0;
	};

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;

	EResult OnFileRequest( HConnection ) override { return k_EResultAccessDenied; }
	void OnReceiveComplete( EResult eResult, const char *pchLocalName, const char *pchRemoteName ) override;

	bool BIsConnecting() const { return m_cConnectAttempts != m_cConnectCompletions; }
	bool BIsTransferring() const { return m_cTransferAttempts != m_cTransferCompletions; }
	bool BIsInFlight() const { return BIsConnecting() || BIsTransferring(); }

	bool BStep( const netadr_t &adrServer, const char *pchRemoteName, const char *pchLocalName );
	void StartConnect( const netadr_t &adrServer );
	bool BStartTransfer( const char *pchRemoteName, const char *pchLocalName );
	bool BRequestFile( const char *pchRemoteName, const char *pchLocalName, bool *pbKeepWaiting );
	void SendStatusIfDue();
	void YieldingEndSession();
	void DropConnection();
	bool BSend( auto &msg );

	const CTavokID m_tavokID;
	CFileTransferMgr m_FileTransferMgr;
	HConnection m_hConnection = k_hConnectionInvalid;  // set as soon as a connect has started
	EResult m_eResultReceive = k_EResultNoConnection;  // also while there is no result yet
	Pace_t m_pace = {};
	CSTime m_stConnectStarted;
	CSTime m_stLastStatus;

	// SendStatusIfDue and YieldingEndSession report these to the server.
	uint32 m_cConnectAttempts = 0;
	uint32 m_cConnectCompletions = 0;
	uint32 m_cTransferAttempts = 0;
	uint32 m_cTransferCompletions = 0;
	bool m_bRequestFailed = false;
	uint32 m_unFailureCode = 0;
	uint32 m_unSystemError = 0;
	Stats_t m_stats;
};

#pragma once

// Receives files from a server over a TCP connection, one at a time for each connection. The connection is opened with
// k_uNetFlagRawStreamRecv, and its owner passes on whatever arrives:
//
//	m_FileTransferMgr.BReceiveFile( hConnection, "remote.bin", "local.bin", k_cMicroSecTimeout );
//	...
//	void CThing::RecvPkt( CNetPacket *pPacket ) { m_FileTransferMgr.BRecvPkt( pPacket ); }
//
// The owner asks the server for the file in its own way; the transfer sends no request. The server never names a local
// file. Main loop only. The messages are described in docs/formats.md.

#include "common/jobs/framefunction.h"
#include "public/tavoktypes.h"

#include <map>
#include <memory>

class CNetPacket;

class IFileTransferCallback
{
public:
	// The peer asks this side for a file. Returns the reason for refusing: a client never sends files.
	virtual EResult OnFileRequest( HConnection hConnection ) = 0;

	// Called once for each transfer, after it has ended and has left the table of transfers. Unless the result is k_EResultOK,
	// the local file has been deleted. The callback may start another transfer, but must not destroy the manager.
	virtual void OnReceiveComplete( EResult eResult, const char *pchLocalName, const char *pchRemoteName ) = 0;

protected:
	~IFileTransferCallback() = default;
};

class CFileTransferMgr
{
public:
	CFileTransferMgr( IFileTransferCallback *pCallback, CFrameFunctionMgr *pFrameFunctionMgr );

	// Deletes the files of unfinished transfers, without a callback.
	~CFileTransferMgr();

	// Creates the local file and starts to expect its bytes. The transfer ends with k_EResultTimeout when no byte comes for
	// the given time. Returns false if the connection has a transfer already, or, with errno set, if there is no file.
	[[nodiscard]] bool BReceiveFile(
		HConnection hConnection, const char *pchRemoteName, const char *pchLocalName, int64 cMicroSecTimeout );

	// Both return false if the connection has no transfer. Bytes that follow the end of a transfer are dropped.
	bool BRecvPkt( CNetPacket *pPacket );
	bool BRecvBytes( HConnection hConnection, const uint8 *pubData, uint32 cubData );

	// Ends the transfer of a lost connection: with k_EResultTimeout if that is the reason, else k_EResultRemoteDisconnect.
	void AbortTransfers( HConnection hConnection, EResult eReason );

	int Count() const { return m_mapTransfers.size(); }

private:
	class CTransfer;

	bool BFrameFuncRunAll( const CCycleTimer &budget );
	void Complete( HConnection hConnection, EResult eResult );

	IFileTransferCallback *const m_pCallback;
	std::map< HConnection, std::unique_ptr< CTransfer > > m_mapTransfers;
	CFrameFunction< CFileTransferMgr > m_FrameFunction{ "CFileTransferMgr::BFrameFuncRunAll", k_EFrameTypeRunUntilCompleted, this,
		&CFileTransferMgr::BFrameFuncRunAll };
};

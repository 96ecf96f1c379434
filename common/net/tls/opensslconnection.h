#pragma once

// A TLS session for a connection that its owner manages. See sslconnection.h for the functions and callbacks.
//
//	m_pSession = new COpenSSLConnection( this, k_ESSLConnectionType_Client, pContext, &pool );
//	m_pSession->SetServerName( pchHost );
//	m_pSession->StartHandshake();
//	...  // RecvPkt, BAsyncSend and the callbacks; to close in order, StartShutdown and wait until BHasPendingWork is false
//	m_pSession->DetachCallback( this );
//	m_pSession->Release();

#include "common/jobs/scheduledfunction.h"
#include "common/net/tls/opensslwrapper.h"
#include "common/net/tls/sslconnection.h"
#include "core0/tslist.h"
#include "core1/utlbuffer.h"
#include "core1/utlqueue.h"

#include <atomic>

class CWorkThreadPool;

// The owner's calls only queue data. A pool thread then runs OpenSSL, one run at a time for each session. The results
// are delivered when the pool dispatches the run, so the owner must use the session on the thread that dispatches. Any
// callback may call the session, and may also detach and release it.
class COpenSSLConnection final : public CRefCounted1< ISSLConnection >
{
public:
	// Takes its own reference to the context. The pool must exist until the owner has released the session.
	COpenSSLConnection(
		ISSLConnectionCallback *pCallback, ESSLConnectionType eType, COpenSSLContext *pContext, CWorkThreadPool *pPool );

	// Sets the host name that is sent in the handshake, so that the server can choose its certificate. Call it before
	// the handshake. A port is removed, and an address such as "10.0.0.1" is not sent. The session does not compare the
	// name with the certificate; the owner does that in BVerifyCertificate.
	void SetServerName( const char *pchHost );

	void DetachCallback( ISSLConnectionCallback *pCallback ) override;
	void StartHandshake() override;
	void RecvPkt( CNetPacket *pNetPacket ) override;
	int64 CubRecvBacklog() const override { return BHasEnded() ? 0 : m_cubRecvBacklog; }
	bool BAsyncSend( const void *pubData, uint32 cubData ) override;
	[[nodiscard]] bool BYieldingWaitForSendsToComplete( CJobMgr *pJobMgr, int64 cMicroSecTimeout ) override;
	void StartShutdown() override;
	bool BConnectionHasShutdown() const override { return m_bShutdownSeen; }
	bool BAcceptsSends() const override;
	bool BHasPendingWork() const override;
	void Validate( CValidator &validator, const char *pchName ) override;

	// These are valid after the handshake, and renegotiation does not change them. BIsPeerVerified is true if the
	// context's trust store contains the root of the peer's certificate chain, and the owner accepted the certificate.
	// If a verified peer renegotiates, it must pass both checks again, or the session fails.
	bool BIsPeerVerified() const { return m_bPeerVerified; }
	const char *GetCipherName() const { return m_pszCipher; }
	int GetCipherBits() const { return m_nCipherBits; }

	// Called by the context's verify callback, on the pool thread. Returns true if there is no owner any more.
	bool BOwnerAcceptsCertificate( const COpenSSLCertificate &certificate );

private:
	friend class CWorkItemRunSSLConnection;

	struct JobWakeData_t
	{
		JobID_t m_JobID;
		CJobMgr *m_pJobMgr;
	};

	~COpenSSLConnection() override;

	char GetRoleLetter() const { return m_bServer ? 's' : 'c'; }
	bool BHasFailed() const { return m_eResultRunSSL != k_EResultOK; }
	bool BHasEnded() const { return BHasFailed() || m_bShutdownSeen; }
	bool BRunInFlight() const { return m_ulRunQueued > m_ulRunCompleted; }

	// These run on the owner's thread.
	bool BCreateSSL();
	void QueueRunSSL();
	void OnThreadedWorkItemCompleted( uint64 ulWorkItemID );
	void DeliverPlaintext();
	void DeliverCiphertext();
	void FreeLargeBuffers();
	void ReportStateChanges();
	void WakeJobsWaitingOnSends();

	// These run on the pool thread.
	void ThreadedRunSSL();
	bool BThreadedRunPass();
	bool BThreadedOutputIsFull() const;
	void ThreadedTransferPendingWork();
	void ThreadedTakeCiphertext();
	void ThreadedTakeWrites();
	void ThreadedPerformInitialHandshake();
	void ThreadedPerformRead();
	void ThreadedPerformWrite();
	void ThreadedPerformShutdown();
	void ThreadedHandleSSLError( int nRet );
	bool BThreadedCiphertextIsPending();

	// OpenSSL reads m_bufThreadCiphertext through the source BIO, and writes to m_bufEncryptedSendBuffer through the
	// sink BIO.
	BIO *CreateSourceBIO();
	BIO *CreateSinkBIO();

	COpenSSLContext *const m_pSSLContext;
	CWorkThreadPool *const m_pWorkThreadPool;
	const bool m_bServer;

	// Guarded by m_mutexCallback: the owner's thread locks it to change the pointer, and the pool thread to call it.
	ISSLConnectionCallback *m_pConnectionCallback;
	CThreadMutex m_mutexCallback;

	// Only the owner's thread uses these.
	uint64 m_ulRunQueued = 0;  // sequence numbers of the last work items queued and completed
	uint64 m_ulRunCompleted = 0;
	int64 m_cubRecvBacklog = 0;
	bool m_bHandshakeNotified = false;
	bool m_bShutdownNotified = false;
	CUtlVector< JobWakeData_t > m_listJobsToWakeOnSendsComplete;
	CScheduledFunction< COpenSSLConnection > m_SendsTimeout{ this, &COpenSSLConnection::WakeJobsWaitingOnSends };
	CScheduledFunction< COpenSSLConnection > m_ScheduledFreeLargeBuffers{ this, &COpenSSLConnection::FreeLargeBuffers };

	// Received ciphertext. A run swaps this buffer with the one that it has finished reading, so a download uses the
	// same two buffers all the time. To keep the packets instead would allocate memory for each of them.
	CUtlBuffer m_bufPendingCiphertext;
	CThreadMutex m_mutexPendingCiphertext;

	// Both threads use these.
	CTSQueue< CUtlBuffer * > m_queuePendingWrites;
	std::atomic< int > m_nRunRequests = 0;          // requests for another run since the current one was queued
	std::atomic< int > m_nBuffersQueuedForSSL = 0;  // sends that OpenSSL has not encrypted yet
	std::atomic< int > m_nWritesPending = 0;        // sends whose ciphertext the owner has not received yet
	std::atomic< bool > m_bShutdownRequested = false;
	std::atomic< bool > m_bShutdownSeen = false;
	std::atomic< EResult > m_eResultRunSSL = k_EResultOK;

	// Only the current run uses these while it is queued or running. Otherwise only the owner's thread does.
	SSL *m_pSSL = NULL;
	CUtlQueue< CUtlBuffer * > m_listThreadBufDataToWrite;
	CUtlBuffer m_bufThreadCiphertext;
	CUtlBuffer m_bufDecryptedRecvBuffer;
	CUtlBuffer m_bufEncryptedSendBuffer;
	int m_nWritesPendingInEncryptedBuffer = 0;

	// Set once, by the run that completes the handshake.
	bool m_bConnectionIsInit = false;
	bool m_bPeerVerified = false;
	const char *m_pszCipher = NULL;  // a constant of OpenSSL
	int m_nCipherBits = 0;
};

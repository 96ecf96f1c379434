#pragma once

// TLS beside a connection that somebody else owns.
//
//	m_pSession = new COpenSSLConnection( this, k_ESSLConnectionType_Client, pContext, &pool );
//	m_pSession->SetServerName( pchHost );
//	m_pSession->StartHandshake();
//	...  // RecvPkt, BAsyncSend and the callbacks; for an orderly end StartShutdown, until BHasPendingWork is false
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

// The owner's calls only queue. OpenSSL works on a pool thread in runs, one at a time, and what a run produced is
// delivered when the pool dispatches it; so the owner's thread is the one that dispatches. Any callback may call the
// session, also to detach and release it.
class COpenSSLConnection final : public CRefCounted1< ISSLConnection >
{
public:
	// Takes a reference on the context. The pool must be there for as long as the owner calls the session.
	COpenSSLConnection(
		ISSLConnectionCallback *pCallback, ESSLConnectionType eType, COpenSSLContext *pContext, CWorkThreadPool *pPool );

	// Before the handshake: the host by which a server chooses its certificate. A port is left out, and a numeric
	// address is not sent. To compare the certificate's names with it is up to the owner.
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

	// From the end of the handshake on; a later one changes none of them. Verified is a peer whose chain leads into
	// the context's trust store and whose certificate the owner accepted. If it negotiates anew, it must pass both
	// checks again or the session fails.
	bool BIsPeerVerified() const { return m_bPeerVerified; }
	const char *GetCipherName() const { return m_pszCipher; }
	int GetCipherBits() const { return m_nCipherBits; }

	// For the context's verify callback, on the pool thread. True when there is no owner any more.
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

	// On the owner's thread.
	bool BCreateSSL();
	void QueueRunSSL();
	void OnThreadedWorkItemCompleted( uint64 ulWorkItemID );
	void DeliverPlaintext();
	void DeliverCiphertext();
	void FreeLargeBuffers();
	void ReportStateChanges();
	void WakeJobsWaitingOnSends();

	// On the pool thread.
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

	// OpenSSL reads m_bufThreadCiphertext through the one, and writes m_bufEncryptedSendBuffer through the other.
	BIO *CreateSourceBIO();
	BIO *CreateSinkBIO();

	COpenSSLContext *const m_pSSLContext;
	CWorkThreadPool *const m_pWorkThreadPool;
	const bool m_bServer;

	// The owner's thread changes it under the lock, and the pool thread calls it under the lock.
	ISSLConnectionCallback *m_pConnectionCallback;
	CThreadMutex m_mutexCallback;

	// The owner's thread's own.
	uint64 m_ulRunQueued = 0;  // the pool's numbers of the latest runs
	uint64 m_ulRunCompleted = 0;
	int64 m_cubRecvBacklog = 0;
	bool m_bHandshakeNotified = false;
	bool m_bShutdownNotified = false;
	CUtlVector< JobWakeData_t > m_listJobsToWakeOnSendsComplete;
	CScheduledFunction< COpenSSLConnection > m_SendsTimeout{ this, &COpenSSLConnection::WakeJobsWaitingOnSends };
	CScheduledFunction< COpenSSLConnection > m_ScheduledFreeLargeBuffers{ this, &COpenSSLConnection::FreeLargeBuffers };

	// Ciphertext gathers here until the run exchanges the buffer for the one that it has read. So a download keeps
	// to the same two blocks, where a reference to each packet would mean a new block for each.
	CUtlBuffer m_bufPendingCiphertext;
	CThreadMutex m_mutexPendingCiphertext;

	// Between the two threads.
	CTSQueue< CUtlBuffer * > m_queuePendingWrites;
	std::atomic< int > m_nRunRequests = 0;          // since the run in flight was queued
	std::atomic< int > m_nBuffersQueuedForSSL = 0;  // sends that OpenSSL has not had yet
	std::atomic< int > m_nWritesPending = 0;        // sends whose ciphertext the owner has not had yet
	std::atomic< bool > m_bShutdownRequested = false;
	std::atomic< bool > m_bShutdownSeen = false;
	std::atomic< EResult > m_eResultRunSSL = k_EResultOK;

	// The run's while one is in flight, and the owner's thread's from its completion to the next.
	SSL *m_pSSL = NULL;
	CUtlQueue< CUtlBuffer * > m_listThreadBufDataToWrite;
	CUtlBuffer m_bufThreadCiphertext;
	CUtlBuffer m_bufDecryptedRecvBuffer;
	CUtlBuffer m_bufEncryptedSendBuffer;
	int m_nWritesPendingInEncryptedBuffer = 0;

	// Set once, by the run that ends the handshake.
	bool m_bConnectionIsInit = false;
	bool m_bPeerVerified = false;
	const char *m_pszCipher = NULL;  // one of OpenSSL's constants
	int m_nCipherBits = 0;
};

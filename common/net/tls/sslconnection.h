#pragma once

// A TLS session and its owner. The session never touches a socket: the owner hands it ciphertext that arrived and
// plaintext to send, and gets plaintext and ciphertext back once a pool thread has worked on them.

#include "public/tavoktypes.h"

class CJobMgr;
class CNetPacket;
class COpenSSLCertificate;
class COpenSSLConnection;
class CValidator;

// Called on the owner's thread, but for BVerifyCertificate.
class ISSLConnectionCallback
{
public:
	// The bytes of both are good only for the call. The session does not act on a send that failed.
	virtual void RecvPlaintext( const void *pubData, uint32 cubData ) = 0;
	virtual bool BSendEncryptedData( const void *pubData, uint32 cubData ) = 0;

	// A session that has failed stays so, and may say it more than once.
	virtual void HandleSSLFailure( EResult eResult ) = 0;

	// Each at most once.
	virtual void OnSSLHandshakeComplete() = 0;
	virtual void OnSSLShutdown() = 0;

	// On the pool thread, inside the handshake, about a peer's certificate whose chain is good. A peer that
	// negotiates anew brings it about again, at any time.
	virtual bool BVerifyCertificate( COpenSSLConnection *pConnection, const COpenSSLCertificate *pCert ) = 0;

protected:
	~ISSLConnectionCallback() = default;
};

// For the owner's thread. Work under way holds a reference of its own, so the owner detaches before it releases.
class ISSLConnection
{
public:
	virtual int AddRef() = 0;
	virtual int Release() = 0;

	// Waits for a BVerifyCertificate that is under way; after that the callback hears nothing more.
	virtual void DetachCallback( ISSLConnectionCallback *pCallback ) = 0;

	// The first bytes sent or received start it as well.
	virtual void StartHandshake() = 0;

	// Ciphertext from the transport. The session keeps a copy, not the packet.
	virtual void RecvPkt( CNetPacket *pPacket ) = 0;

	// How much received ciphertext has not been delivered as plaintext yet. The owner limits this by pausing its reads.
	virtual int64 CubRecvBacklog() const = 0;

	// Copies the plaintext, and holds it until the handshake is over. False once a shutdown has begun.
	virtual bool BAsyncSend( const void *pubData, uint32 cubData ) = 0;

	// For a job. True when the ciphertext of every send has been handed to the owner.
	[[nodiscard]] virtual bool BYieldingWaitForSendsToComplete( CJobMgr *pJobMgr, int64 cMicroSecTimeout ) = 0;

	// The notice of closing follows what is still to be sent.
	virtual void StartShutdown() = 0;

	// Such a notice has gone out or come in.
	virtual bool BConnectionHasShutdown() const = 0;

	// Not asked to shut down, not shut down, and not failed.
	virtual bool BAcceptsSends() const = 0;

	// Sends are waiting, or a pool thread has the session.
	virtual bool BHasPendingWork() const = 0;

	// Claims the session itself and all that it owns.
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;

protected:
	~ISSLConnection() = default;
};

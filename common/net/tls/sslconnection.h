#pragma once

// The interface between a TLS session and its owner. The session does not use a socket. Its owner gives it received
// ciphertext and plaintext to send. The session processes them on a pool thread, and returns plaintext and ciphertext
// through ISSLConnectionCallback.

#include "public/tavoktypes.h"

class CJobMgr;
class CNetPacket;
class COpenSSLCertificate;
class COpenSSLConnection;
class CValidator;

// All functions are called on the owner's thread, except BVerifyCertificate.
class ISSLConnectionCallback
{
public:
	// Received plaintext, and ciphertext to send. The bytes are valid only during the call. The session ignores the
	// result of BSendEncryptedData.
	virtual void RecvPlaintext( const void *pubData, uint32 cubData ) = 0;
	virtual bool BSendEncryptedData( const void *pubData, uint32 cubData ) = 0;

	// The session has failed, and cannot be used again. This may be called more than once.
	virtual void HandleSSLFailure( EResult eResult ) = 0;

	// Each of these is called at most once.
	virtual void OnSSLHandshakeComplete() = 0;
	virtual void OnSSLShutdown() = 0;

	// Returns whether the peer's certificate is acceptable. Called on a pool thread during the handshake, if the
	// certificate's chain is valid, and again if the peer renegotiates.
	virtual bool BVerifyCertificate( COpenSSLConnection *pConnection, const COpenSSLCertificate *pCert ) = 0;

protected:
	~ISSLConnectionCallback() = default;
};

// Call everything on the owner's thread. Work on the pool holds its own reference, so call DetachCallback before the
// last Release.
class ISSLConnection
{
public:
	virtual int AddRef() = 0;
	virtual int Release() = 0;

	// After this, no callback is called. Blocks until a running BVerifyCertificate has returned.
	virtual void DetachCallback( ISSLConnectionCallback *pCallback ) = 0;

	// Starts the handshake. The first call of BAsyncSend or RecvPkt does this too.
	virtual void StartHandshake() = 0;

	// Takes received ciphertext. The session copies the bytes and does not keep the packet.
	virtual void RecvPkt( CNetPacket *pPacket ) = 0;

	// Returns how many bytes of received ciphertext have not been delivered as plaintext yet. The owner stops reading
	// from its socket while this is too much.
	virtual int64 CubRecvBacklog() const = 0;

	// Sends a copy of the plaintext, after the handshake if that is not complete yet. Returns false after StartShutdown
	// or the peer's shutdown.
	virtual bool BAsyncSend( const void *pubData, uint32 cubData ) = 0;

	// Pauses the calling job until the owner has received the ciphertext of every send. Returns false on failure and
	// after the time limit.
	[[nodiscard]] virtual bool BYieldingWaitForSendsToComplete( CJobMgr *pJobMgr, int64 cMicroSecTimeout ) = 0;

	// Closes the session after everything that was sent.
	virtual void StartShutdown() = 0;

	// True if this side or the peer has closed the session.
	virtual bool BConnectionHasShutdown() const = 0;

	// False after StartShutdown, after the peer's shutdown and after a failure.
	virtual bool BAcceptsSends() const = 0;

	// True if sends are waiting or a pool thread is working for the session.
	virtual bool BHasPendingWork() const = 0;

	// Claims the memory of the session and of everything that it owns.
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;

protected:
	~ISSLConnection() = default;
};

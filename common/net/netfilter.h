#pragma once

#include "common/messages/connectioncallback.h"
#include "common/net/nettypes.h"

#include <optional>

// An RSA key, encoded as DER.
struct ClientKey_t
{
	uint8 m_rgubKey[1024];
	uint32 m_cubKey;
};

// Supplies the keys of encrypted connections. Each function returns NULL if there is no such key. The key must stay
// valid and unchanged, because a pool thread reads it during the handshake.
class INetFilterKeyCallback
{
public:
	// Returns the public key of the universe's servers.
	virtual const ClientKey_t *GetKey( EKeyClass eKeyClass, EUniverse eUniverse ) = 0;

	// Only servers have private keys. The previous key is for clients that still use the old public key.
	virtual const ClientKey_t *GetPrivateKey( EKeyClass eKeyClass, EUniverse eUniverse ) = 0;
	virtual const ClientKey_t *GetPreviousPrivateKey( EKeyClass eKeyClass, EUniverse eUniverse ) = 0;

protected:
	~INetFilterKeyCallback() = default;
};

enum EHandshakeState
{
	k_EHandshakeStateNone = 0,
	k_EHandshakeStateInProgress = 1,
	k_EHandshakeStateComplete = 2,
	k_EHandshakeStateFailed = 3,
};

// A filter changes or inspects the messages between a connection and its owner. It replaces the owner as the
// connection's callback, and the owner's sends pass through it. The connection owns the filter, and is not ready until
// the filter's handshake is complete.
//
// This base class has the state and the time limit of the handshake. If anything fails during the handshake, the owner
// gets one ConnectFailed and no other callback.
class CNetFilter : public IConnectionCallback
{
public:
	// The handshake fails if the peer is silent for this long.
	static constexpr int64 k_cMicroSecHandshakeTimeout = 20'000'000;

	// Restores the connection's former callback.
	virtual ~CNetFilter();

	virtual void SetNetConnection( CNetConnection *pConnection );

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	bool BQueryUnused() override;
	void OnTransportReady( HConnection hConnection, const netadr_t *pAdrRemote, const netadr_t *pAdrLocal ) override;

	// Sends a message of the owner. The bytes are valid only during the call.
	virtual bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram ) = 0;

	// Passes messages to the connection that the filter held back while the connection could not send. Returns true if
	// there were any. An orderly disconnect waits while BHasQueuedSends is true.
	virtual bool BFlushSends() { return false; }
	virtual bool BHasQueuedSends() const { return false; }

	virtual const char *GetFilterName() const = 0;

	// Called when the filter's entry in the wake-up list is due. Returns false if the handshake has failed because of
	// it.
	virtual bool BOnWakeUp();

	bool BIsHandshakeComplete() const { return m_EHandshakeState == k_EHandshakeStateComplete; }

protected:
	friend class CNetConnection;

	// Sends the first message of the handshake, if this side has accepted the connection.
	virtual void StartServerHandshake() = 0;

	// These end the handshake and call the owner.
	void CompleteHandshake();
	virtual void FailHandshake( EResult eReason );

	void RestartHandshakeTimeout();

	CNetConnection *m_pNetConnection = NULL;
	CNetFilter *m_pNetFilterNext = NULL;
	IConnectionCallback *m_pConnectionCallbackOrig = NULL;  // the owner, which may change during any call to it
	EHandshakeState m_EHandshakeState = k_EHandshakeStateNone;

private:
	class CWorkItemNetFilterOnDisconnect;

	void CancelHandshakeTimeout();

	std::optional< int > m_hWakeUp;
};

#pragma once

#include "common/messages/connectioncallback.h"
#include "common/net/nettypes.h"

#include <optional>

// An RSA key in DER.
struct ClientKey_t
{
	uint8 m_rgubKey[1024];
	uint32 m_cubKey;
};

// Where an encrypted connection gets its keys. Each answers NULL when there is none. A key stays where it is:
// a pool thread reads it during the handshake.
class INetFilterKeyCallback
{
public:
	// The public key of the universe's servers.
	virtual const ClientKey_t *GetKey( EKeyClass eKeyClass, EUniverse eUniverse ) = 0;

	// Only a server has these.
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

// Stands between a connection and its owner: it takes the owner's place as the connection's callback, and
// the owner's sends pass through it. The connection owns it, and is not ready until its handshake is complete.
//
// This class keeps the state and the time limit of the handshake. Whatever goes wrong before its end, the owner
// hears one ConnectFailed and nothing more.
class CNetFilter : public IConnectionCallback
{
public:
	// How long the peer may be silent during the handshake.
	static constexpr int64 k_cMicroSecHandshakeTimeout = 20'000'000;

	// Gives the connection its former callback back.
	virtual ~CNetFilter();

	virtual void SetNetConnection( CNetConnection *pConnection );

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	bool BQueryUnused() override;
	void OnTransportReady( HConnection hConnection, const netadr_t *pAdrRemote, const netadr_t *pAdrLocal ) override;

	// The bytes are good only for the call.
	virtual bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram ) = 0;

	// Hands the connection what was held back while it was blocked; true when there was something. An orderly
	// disconnect waits while BHasQueuedSends.
	virtual bool BFlushSends() { return false; }
	virtual bool BHasQueuedSends() const { return false; }

	virtual const char *GetFilterName() const = 0;

	// Its entry in the wake-up list was due, and is gone. False when that has ended the handshake.
	virtual bool BOnWakeUp();

	bool BIsHandshakeComplete() const { return m_EHandshakeState == k_EHandshakeStateComplete; }

protected:
	friend class CNetConnection;

	// The first word of a side that has accepted the connection.
	virtual void StartServerHandshake() = 0;

	// These two end the handshake, and tell the owner.
	void CompleteHandshake();
	virtual void FailHandshake( EResult eReason );

	void RestartHandshakeTimeout();

	CNetConnection *m_pNetConnection = NULL;
	CNetFilter *m_pNetFilterNext = NULL;
	IConnectionCallback *m_pConnectionCallbackOrig = NULL;  // read it anew for each call: the owner may withdraw
	EHandshakeState m_EHandshakeState = k_EHandshakeStateNone;

private:
	class CWorkItemNetFilterOnDisconnect;

	void CancelHandshakeTimeout();

	std::optional< int > m_hWakeUp;
};

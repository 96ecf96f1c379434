#pragma once

#include "common/connectioncallback.h"
#include "common/net/nettypes.h"

struct ClientKey_t;

// Where an encrypted connection gets the public key of its server.
class INetFilterKeyCallback
{
public:
	// NULL when there is none. The key stays where it is: a pool thread reads it during the handshake.
	virtual const ClientKey_t *GetKey( EKeyClass eKeyClass, EUniverse eUniverse ) = 0;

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
class CNetFilter : public IConnectionCallback
{
public:
	// Gives the connection its former callback back.
	virtual ~CNetFilter();

	virtual void SetNetConnection( CNetConnection *pConnection );

	// The bytes are good only for the call.
	virtual bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram ) = 0;

	// Hands the connection what was held back while it was blocked; true when there was something. An orderly
	// disconnect waits while BHasQueuedSends.
	virtual bool BFlushSends() { return false; }
	virtual bool BHasQueuedSends() const { return false; }

	// Its entry in the wake-up list was due, and is gone.
	virtual bool BOnWakeUp() = 0;

	bool BIsHandshakeComplete() const { return m_EHandshakeState == k_EHandshakeStateComplete; }

protected:
	friend class CNetConnection;

	CNetConnection *m_pNetConnection = NULL;
	CNetFilter *m_pNetFilterNext = NULL;
	IConnectionCallback *m_pConnectionCallbackOrig = NULL;  // read it anew for each call: the owner may withdraw
	EHandshakeState m_EHandshakeState = k_EHandshakeStateNone;
};

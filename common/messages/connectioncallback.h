#pragma once

#include "public/tavoktypes.h"

class CNetPacket;
struct netadr_t;

// The owner of a connection. It is called on the main loop, and never from inside the call that connects.
class IConnectionCallback
{
public:
	// One of these two ends an attempt to connect; on an encrypted connection, after the handshake.
	virtual void ConnectSucceeded( HConnection hConnection ) = 0;
	virtual void ConnectFailed( HConnection hConnection, EResult eResult ) = 0;

	// Once, for a connection that had succeeded. Its socket is closed already.
	virtual void ConnectionDisconnected( HConnection hConnection, EResult eResult ) = 0;

	// Each whole message, in the order of arrival. An owner that keeps the packet past the call adds a reference.
	virtual void RecvPkt( CNetPacket *pPacket ) = 0;

	virtual bool BQueryUnused() { return false; }

	// For the side that accepts connections: one is ready, or has changed its priority (to 0 as it goes away).
	virtual void OnTransportReady( HConnection, const netadr_t * /* pAdrRemote */, const netadr_t * /* pAdrLocal */ ) {}
	virtual void OnConnectionNotify( HConnection, int /* nPriorityNew */, int /* nPriorityOld */ ) {}

protected:
	~IConnectionCallback() = default;
};

#pragma once

#include "public/tavoktypes.h"

class CNetPacket;
struct netadr_t;

// The owner of a connection. It is called on the main loop, and never from inside the call that connects.
class IConnectionCallback
{
public:
	// Every attempt to connect ends with one of these calls; on an encrypted connection, after the handshake.
	virtual void ConnectSucceeded( HConnection hConnection ) = 0;
	virtual void ConnectFailed( HConnection hConnection, EResult eResult ) = 0;

	// Called once, and only after ConnectSucceeded. The socket is already closed.
	virtual void ConnectionDisconnected( HConnection hConnection, EResult eResult ) = 0;

	// Called for each whole message, in the order of arrival. To keep the packet after the call, add a reference.
	virtual void RecvPkt( CNetPacket *pPacket ) = 0;

	// For an owner that passes packets on to another thread: how many received bytes still wait there. A TCP
	// connection stops reading while this is large, so that a fast peer cannot fill the memory.
	virtual int64 CubRecvBacklog() { return 0; }

	virtual bool BQueryUnused() { return false; }

	// For the side that accepts connections: one is ready, or has changed its priority (to 0 as it goes away).
	virtual void OnTransportReady( HConnection, const netadr_t * /* pAdrRemote */, const netadr_t * /* pAdrLocal */ ) {}
	virtual void OnConnectionNotify( HConnection, int /* nPriorityNew */, int /* nPriorityOld */ ) {}

protected:
	~IConnectionCallback() = default;
};

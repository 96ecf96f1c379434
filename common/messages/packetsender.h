#pragma once

#include "common/messages/emsg.h"
#include "public/tavoktypes.h"

// The way out to the network, for messages and jobs, which lie below it. The bytes are good only for the call.
// Both answer false for a handle that names no open connection.
class IPacketSender
{
public:
	// Reliable and in order. The send is counted under eMsg in the registry of message ids.
	virtual bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData ) = 0;

	// Unreliable, on a UDP connection only, and not counted.
	virtual bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData ) = 0;

protected:
	~IPacketSender() = default;
};

// While nobody has been set, every send answers false.
IPacketSender &PacketSender();

// For the network layer as it starts and, with NULL, as it ends. Answers the one that was set before, or NULL.
IPacketSender *SetPacketSender( IPacketSender *pSender );

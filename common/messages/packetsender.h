#pragma once

#include "common/messages/emsg.h"
#include "public/tavoktypes.h"

// Through this interface messages and jobs send packets. The network layer implements it, since they may not depend on
// it. The bytes are valid only during the call. Both methods return false if the connection is not open.
class IPacketSender
{
public:
	// Sends reliably and in order, and counts the message in CMessageList.
	virtual bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData ) = 0;

	// Sends a datagram, which may be lost. For UDP connections only. Does not count the message.
	virtual bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData ) = 0;

protected:
	~IPacketSender() = default;
};

// Returns the sender that was set. Without one, returns a sender that always fails.
IPacketSender &PacketSender();

// The network layer calls this when it starts and, with NULL, when it ends. Returns the previous sender, or NULL.
IPacketSender *SetPacketSender( IPacketSender *pSender );

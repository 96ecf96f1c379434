#include "common/messages/packetsender.h"

#include <utility>

namespace
{
class CNoNetwork final : public IPacketSender
{
public:
	bool BAsyncSend( EMsg, HConnection, const void *, uint32 ) override { return false; }
	bool BAsyncSendDatagram( HConnection, const void *, uint32 ) override { return false; }
};

constinit CNoNetwork s_noNetwork;
constinit IPacketSender *s_pSender = NULL;
}  // namespace

IPacketSender &PacketSender()
{
	return s_pSender ? *s_pSender : s_noNetwork;
}

IPacketSender *SetPacketSender( IPacketSender *pSender )
{
	return std::exchange( s_pSender, pSender );
}

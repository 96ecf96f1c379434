#pragma once

// The bodies of the struct messages that the client user sends, and of their replies.

#include "common/messages/emsg.h"
#include "public/tavoktypes.h"

#pragma pack( push, 1 )

// Followed by the id of the acknowledged message as a string. The number is always k_GIDNil.
struct MsgClientAckMessage_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAckMessageByGID;
	GID_t m_gid;
};

struct MsgClientSystemIMAck_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientSystemIMAck;
	GID_t m_gidMessage;
};

struct MsgClientNatTraversalStatEvent_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientNatTraversalStatEvent;
	uint8 m_rgubStat[13];  // a NatTraversalStat_t without its padding
	uint8 m_rgubPadding[3];
};

#pragma pack( pop )

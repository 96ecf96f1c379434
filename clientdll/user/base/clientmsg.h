#pragma once

// The messages of a session come in two forms, struct and protobuf. This header lets code treat both alike.

#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"

// A struct body is plain bytes; a generated class is not.
template < class TBody >
using SessionMsg_t = std::conditional_t< std::is_trivially_copyable_v< TBody >, CClientMsg< TBody >, CProtoBufMsg< TBody > >;

// An empty message of either form, which BReadMsg can fill.
template < class TMsg >
TMsg MsgToReceive()
{
	if constexpr ( std::is_base_of_v< IProtoBufMsg, TMsg > )
		return TMsg();
	else
		return TMsg( k_EMsgToReceive );
}

// What becomes of a struct message that ends before its body does. It asserts in both cases.
enum EShortMsg
{
	k_EShortMsgIsDropped,
	k_EShortMsgReadsZeros,
};

// Each returns false if the packet has the other form or is damaged. Nothing of the message may be used then: a list
// that was cut, for one, would replace the whole list.
[[nodiscard]] bool BReadMsg( IProtoBufMsg &msg, IMsgNetPacket *pPacket, EShortMsg = k_EShortMsgIsDropped );
[[nodiscard]] bool BReadMsg( CMsgBase &msg, IMsgNetPacket *pPacket, EShortMsg eShortMsg = k_EShortMsgIsDropped );

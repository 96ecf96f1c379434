#pragma once

// The bodies of the struct messages that every kind of user sends.

#include "clientdll/user/base/baseuser.h"
#include "common/messages/emsg.h"

#pragma pack( push, 1 )

// Followed by a string with extra information.
struct MsgClientAppUsageEvent_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAppUsageEvent;
	int32 m_eAppUsageEvent;
	uint64 m_ulGameID;
	uint8 m_bOffline;
};
static_assert( sizeof( MsgClientAppUsageEvent_t ) == 13 );

// Followed by the payload, which is binary KeyValues.
struct MsgClientTavokUsageEvent_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientTavokUsageEvent;
	int32 m_eEvent;
	uint32 m_cubPayload;
};
static_assert( sizeof( MsgClientTavokUsageEvent_t ) == 8 );

// Goes from one peer to another by way of the service. A receiver must check the length against the size of the array.
struct MsgClientP2PIntroducerData_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientP2PIntroducerMessage;
	CTavokID m_tavokID;
	uint32 m_eRoutingType;
	uint8 m_Data[CBaseUser::k_cubMaxIntroducerData];
	uint32 m_cubDataLen;
};
static_assert( sizeof( MsgClientP2PIntroducerData_t ) == 1466 );

#pragma pack( pop )

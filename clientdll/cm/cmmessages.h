#pragma once

// The struct-form messages that the session itself reads or writes.

#include "common/messages/emsg.h"
#include "public/tavoktypes.h"

// The version of the client protocol that this library speaks.
constexpr uint32 k_unProtocolVersion = 65576;

#pragma pack( push, 1 )

struct MsgClientSetHeartbeatRate_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientSetHeartbeatRate;
	int32 m_nOutOfGameRateSec;
	int32 m_nInGameRateSec;
};
static_assert( sizeof( MsgClientSetHeartbeatRate_t ) == 8 );

struct MsgClientPing_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientPing;
	uint8 m_rgubOpaque[28];
};
static_assert( sizeof( MsgClientPing_t ) == 28 );

struct MsgClientPingResponse_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientPingResponse;
	MsgClientPing_t m_ping;  // echoed
	uint32 m_unReserved;
	uint32 m_cSecSinceSessionCreated;
	int32 m_cSecSinceLogonResponse;
};
static_assert( sizeof( MsgClientPingResponse_t ) == 40 );

struct MsgClientGameConnectDeny_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGameConnectDeny;
	AppId_t m_uAppID;
	uint32 m_unGameServerIP;
	uint16 m_usGameServerPort;
	uint16 m_bSecure;
	uint32 m_uReason;
};
static_assert( sizeof( MsgClientGameConnectDeny_t ) == 16 );

struct MsgClientZTTCert_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientZTTCert;
	uint8 m_rgubCert[16];  // this client sends zeros
};
static_assert( sizeof( MsgClientZTTCert_t ) == 16 );

// The body of every reply that is nothing but a result.
struct MsgClientGenericResponse_t
{
	EResult m_eResult;
};
static_assert( sizeof( MsgClientGenericResponse_t ) == 4 );

#pragma pack( pop )

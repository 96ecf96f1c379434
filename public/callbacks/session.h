#pragma once

// Callback records that a user's session with the service posts. They go to every pipe of the user, unless
// the comment says "to the UI": then only to the pipes that belong to no app.

#include "public/tavokid.h"

#pragma pack( push, 4 )

// The user is logged on.
struct TavokServersConnected_t
{
	static constexpr int k_iCallback = 101;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( TavokServersConnected_t ) == 1 );

// An attempt to connect or to log on has failed. Whether the session tries again depends on the result.
struct TavokServerConnectFailure_t
{
	static constexpr int k_iCallback = 102;
	EResult m_eResult = {};
};
static_assert( sizeof( TavokServerConnectFailure_t ) == 4 );

// A user who was logged on is logged on no longer. The result is k_EResultOK after the user's own logoff.
struct TavokServersDisconnected_t
{
	static constexpr int k_iCallback = 103;
	EResult m_eResult = {};
};
static_assert( sizeof( TavokServersDisconnected_t ) == 4 );

// The service tells a game to leave the game server that it is connecting to.
struct ClientGameServerDeny_t
{
	static constexpr int k_iCallback = 113;
	AppId_t m_uAppID = 0;
	uint32 m_unGameServerIP = 0;
	uint16 m_usGameServerPort = 0;
	uint16 m_bSecure = 0;
	uint32 m_uReason = 0;
};
static_assert( sizeof( ClientGameServerDeny_t ) == 16 );

// The service has said whether this game server counts as secure.
struct GSPolicyResponse_t
{
	static constexpr int k_iCallback = 115;
	uint8 m_bSecure = 0;
};
static_assert( sizeof( GSPolicyResponse_t ) == 1 );

// A player's old-protocol ticket was refused. The user id is the game server's own number for the player.
struct GSTavok2UserDenied_t
{
	static constexpr int k_iCallback = 204;
	uint32 m_unUserID = 0;
	uint32 m_eDenyReason = 0;
};
static_assert( sizeof( GSTavok2UserDenied_t ) == 8 );

// A player's old-protocol ticket was accepted.
struct GSTavok2UserAccepted_t
{
	static constexpr int k_iCallback = 205;
	uint32 m_unUserID = 0;
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( GSTavok2UserAccepted_t ) == 12 );

// To the UI: a scheduled attempt to reconnect is starting.
struct BeginLogonRetry_t
{
	static constexpr int k_iCallback = 904;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( BeginLogonRetry_t ) == 1 );

// To the UI: the service's answer to a password check.
struct CheckPasswordResponse_t
{
	static constexpr int k_iCallback = 922;
	EResult m_eResult = {};
};
static_assert( sizeof( CheckPasswordResponse_t ) == 4 );

// To the UI: the service's answer to a password reset.
struct ResetPasswordResponse_t
{
	static constexpr int k_iCallback = 923;
	EResult m_eResult = {};
};
static_assert( sizeof( ResetPasswordResponse_t ) == 4 );

// To the UI: the service has answered an account creation that no job is waiting for.
struct CreateAccountInformed_t
{
	static constexpr int k_iCallback = 935;
	EResult m_eResult = {};
};
static_assert( sizeof( CreateAccountInformed_t ) == 4 );

#pragma pack( pop )

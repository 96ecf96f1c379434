#pragma once

// What the interfaces of a logged-on user take and return, beyond ids and numbers.

#include "public/tavoktypes.h"

// How urgently a caller needs the connection to the service. The highest wish of all callers counts.
enum EConnectionPriority : int32
{
	k_EConnectionPriorityNone = 0,
	k_EConnectionPriorityMedium = 1,
	k_EConnectionPriorityHigh = 2,
};

// The verdict on another user's ticket, as far as it can be given without asking the service.
enum EBeginAuthSessionResult : int32
{
	k_EBeginAuthSessionResultOK = 0,
	k_EBeginAuthSessionResultInvalidTicket = 1,
	k_EBeginAuthSessionResultDuplicateRequest = 2,
	k_EBeginAuthSessionResultGameMismatch = 4,
	k_EBeginAuthSessionResultExpiredTicket = 5,
};

enum EConfigStore : int32
{
	k_EConfigStoreInvalid = 0,
	k_EConfigStoreInstall = 1,      // shared by all users of this installation
	k_EConfigStoreUserRoaming = 2,  // follows the user to other computers
	k_EConfigStoreUserLocal = 3,    // of this user on this computer
};

// The statistics that the service may ask the client to report.
enum EClientStat : int32
{
	k_EClientStatP2PConnectionsDirect = 0,
	k_EClientStatP2PConnectionsRelay = 1,
	k_EClientStatP2PGameConnections = 2,
	k_EClientStatP2PVoiceConnections = 3,
	k_EClientStatCallerSupplied = 4,  // only IClientUser::SetClientStat sets it
	k_EClientStatMax = 5,
};

#pragma pack( push, 4 )

// The outcome of one attempt to get through a NAT. The client passes the values to the service without reading them.
struct NatTraversalStat_t
{
	uint32 m_rgunValues[3] = {};
	uint8 m_ubValue = 0;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( NatTraversalStat_t ) == 16 );

// An account id in the form of the previous service: the id is 2 * m_unAccountIDHalf + m_unAccountIDParity.
struct Tavok2UserID_t
{
	uint16 m_usInstance = 0;
	uint16 m_usPadding = 0;
	uint32 m_unAccountIDHalf = 0;
	uint32 m_unAccountIDParity = 0;
};
static_assert( sizeof( Tavok2UserID_t ) == 12 );

#pragma pack( pop )

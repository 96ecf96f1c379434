#pragma once

// Callback records about session tickets, with which players and game servers prove to each other who they are.

#include "public/tavokid.h"

#pragma pack( push, 4 )

// The service's verdict on a ticket that was passed to BeginAuthSession. It comes again whenever the verdict changes.
struct ValidateAuthTicketResponse_t
{
	static constexpr int k_iCallback = 143;
	alignas( 4 ) CTavokID m_TavokID;
	uint32 m_eAuthSessionResponse = 0;  // 0: the ticket is good
};
static_assert( sizeof( ValidateAuthTicketResponse_t ) == 12 );

// The service knows a ticket from GetAuthSessionTicket, so others can now validate it. One from before the logon may lack the
// player's id, and is then refused.
struct GetAuthSessionTicketResponse_t
{
	static constexpr int k_iCallback = 163;
	HAuthTicket m_hAuthTicket = 0;
	EResult m_eResult = {};
};
static_assert( sizeof( GetAuthSessionTicketResponse_t ) == 8 );

#pragma pack( pop )

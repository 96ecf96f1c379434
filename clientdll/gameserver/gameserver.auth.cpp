// The server's own session tickets. CSessionTickets keeps the auth list that the service judges.

#include "clientdll/gameserver/gameserver.internal.h"

namespace
{
constexpr int k_cMaxTicketAttempts = 10;

// The three sections of a ticket (sessiontickets.cpp). A game server's has no token and no trailer.
#pragma pack( push, 1 )
struct GameServerTicket_t
{
	uint32 m_cubToken = 0;
	uint32 m_cubHeader = 52;
	uint32 m_rgunVersions[2] = { 1, 1 };
	CTavokID m_tavokIDIssuer;
	uint32 m_msIssued = 0;
	uint32 m_unSequence = 0;
	AppId_t m_nAppID;
	uint32 m_eUniverse;
	uint32 m_bSecure;
	uint32 m_unGameIP;
	uint32 m_unGamePort;
	uint32 m_unSpectatorPort;
	uint32 m_unServerFlags;
	uint32 m_cubTrailer = 0;
};
#pragma pack( pop )
static_assert( sizeof( GameServerTicket_t ) == 64 );

constexpr uint32 k_cubReported = offsetof( GameServerTicket_t, m_cubTrailer );
}  // namespace

HAuthTicket CGameServer::GetAuthSessionTicket( void *pvTicket, int32 cubMaxTicket, uint32 *pcubTicket )
{
	*pcubTicket = 0;
	if ( BytesOf( pvTicket, cubMaxTicket ).size() < sizeof( GameServerTicket_t ) )
		return k_hAuthTicketInvalid;

	GameServerTicket_t ticket{ .m_tavokIDIssuer = GetTavokID(),
		.m_nAppID = m_properties.m_nAppID,
		.m_eUniverse = uint32( GTavokEngine().GetConnectedUniverse() ),
		.m_bSecure = BSecure(),
		.m_unGameIP = m_properties.m_unGameIP,
		.m_unGamePort = m_properties.m_usGamePort,
		.m_unSpectatorPort = m_properties.m_usSpectatorPort,
		.m_unServerFlags = m_properties.m_unServerFlags };

	// The service tells tickets apart by their CRC, so one that equals a recent CRC is written anew.
	for ( int iAttempt = 0; iAttempt < k_cMaxTicketAttempts; iAttempt++ )
	{
		ticket.m_msIssued = Plat_MSTime();
		ticket.m_unSequence = GetSessionTickets().NextTicketSequence();
		if ( GetSessionTickets().BAddTicketCRC( &ticket, k_cubReported ) )
			break;
	}
	memcpy( pvTicket, &ticket, sizeof( ticket ) );
	*pcubTicket = sizeof( ticket );

	HAuthTicket hAuthTicket = k_hAuthTicketInvalid;
	GetSessionTickets().AddClientAuthInstance(
		k_EAuthTicketStateIssued, GetGameID(), &ticket, sizeof( ticket ), k_cubReported, CTavokID(), &hAuthTicket );
	return hAuthTicket;
}

void CGameServer::CancelAuthTicket( HAuthTicket hAuthTicket )
{
	if ( hAuthTicket != k_hAuthTicketInvalid )
		GetSessionTickets().CancelAuthTicket( hAuthTicket, GetGameID() );
	else
		WarnGame( "CancelAuthTicket called on invalid ticket " );
}

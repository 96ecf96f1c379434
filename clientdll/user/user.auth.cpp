// What a game shows to a game server or to another player. All numbers are little-endian.
//
//	session ticket:    u32 n, connect token | u32 24, session header | u32 8, the user's id
//	connection blob:   u32 n, connect token | u32 8, the user's id
//	older blob:        connect token
//	  with a key:      u32 42, u32 n, connect token, encrypted ticket of the older protocol
//
// The service hands out connect tokens in advance. Four zero bytes stand in when the user has none.

#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/warngame.h"
#include "clientdll/user/base/sessiontickets.h"
#include "clientdll/user/user.internal.h"
#include "core0/plattime.h"

static constexpr int k_cMaxTicketAttempts = 10;
static constexpr uint32 k_unOldBlobWithKeyMarker = 42;
static constexpr uint32 k_cubMaxOldEncryptedTicket = 2047;
static constexpr int k_cMaxCountedUsesOfOldToken = 5;

namespace
{
#pragma pack( push, 1 )
struct SessionHeaderSection_t
{
	uint32 m_cubSection = 24;
	uint32 m_rgunFixed[2] = { 1, 2 };
	uint32 m_unPublicIP = 0;
	uint32 m_unLocalIP = 0;
	uint32 m_msIssued = 0;
	uint32 m_unSequence = 0;
};
static_assert( sizeof( SessionHeaderSection_t ) == 28 );

struct OwnerSection_t
{
	uint32 m_cubSection = sizeof( CTavokID );
	CTavokID m_tavokID;
};
static_assert( sizeof( OwnerSection_t ) == 12 );
#pragma pack( pop )
}  // namespace

#define WarnGameUnless( exp, ... ) ( ( exp ) ? (void)0 : WarnGame( __VA_ARGS__ ) )

static CGameID GetCallingGame( const char *pchMethod )
{
	AppId_t nAppID = GTavokEngine().GetAppIDForCurrentPipe();
	WarnGameUnless( nAppID != k_uAppIdInvalid, "%s called with invalid gameid ", pchMethod );
	return CGameID::FromAppID( nAppID );
}

static void PutTokenSection( CUtlBuffer &buf, std::span< const uint8 > token )
{
	buf.PutUnsignedInt( token.size() );
	buf.Put( token.data(), token.size() );
}

static void PutOwnerSection( CUtlBuffer &buf, CTavokID tavokID )
{
	OwnerSection_t owner{ .m_tavokID = tavokID };
	buf.Put( &owner, sizeof( owner ) );
}

// Copies all or nothing. Returns the number of bytes copied.
static int CopyIfItFits( const CUtlBuffer &buf, void *pvDest, int cubDest )
{
	if ( !pvDest || buf.TellPut() > cubDest )
		return 0;
	memcpy( pvDest, buf.Base(), buf.TellPut() );
	return buf.TellPut();
}

bool CUser::BGameConnectTokensAvailable()
{
	return GetSessionTickets().BGameConnectTokensAvailable();
}

HAuthTicket CUser::GetAuthSessionTicket( void *pvTicket, int32 cubMaxTicket, uint32 *pcubTicket )
{
	CGameID gameID = GetCallingGame( "GetAuthSessionTicket" );
	*pcubTicket = 0;

	CSessionTickets &tickets = GetSessionTickets();

	// The service tells tickets apart by their CRC, so one that equals a recent CRC is written anew.
	uint32 cubReported = 0;
	for ( int iAttempt = 0; iAttempt < k_cMaxTicketAttempts; iAttempt++ )
	{
		SessionHeaderSection_t header;
		header.m_unPublicIP = GetCMInterface().GetPublicIP();
		header.m_unLocalIP = GetCMInterface().GetLocalIP();
		header.m_msIssued = Plat_MSTime();
		header.m_unSequence = tickets.NextTicketSequence();

		CUtlBuffer buf;
		PutTokenSection( buf, tickets.PeekGameConnectToken() );
		buf.Put( &header, sizeof( header ) );
		cubReported = buf.TellPut();
		PutOwnerSection( buf, GetTavokID() );

		*pcubTicket = CopyIfItFits( buf, pvTicket, cubMaxTicket );
		if ( *pcubTicket == 0 )
			return k_hAuthTicketInvalid;
		tickets.ConsumeGameConnectToken();
		if ( tickets.BAddTicketCRC( pvTicket, cubReported ) )
			break;
	}

	HAuthTicket hAuthTicket = k_hAuthTicketInvalid;
	EBeginAuthSessionResult eResult = tickets.AddClientAuthInstance(
		k_EAuthTicketStateIssued, gameID, pvTicket, *pcubTicket, cubReported, CTavokID(), &hAuthTicket );
	Assert( k_EBeginAuthSessionResultOK == eResult );
	return hAuthTicket;
}

EBeginAuthSessionResult CUser::BeginAuthSession( const void *pvTicket, int32 cubTicket, CTavokID tavokID )
{
	CGameID gameID = GetCallingGame( "BeginAuthSession" );
	uint32 cubReported = 0;
	CTavokID tavokIDOwner;
	EBeginAuthSessionResult eResult =
		GetSessionTickets().ValidateAuthSessionTicket( gameID, pvTicket, cubTicket, &cubReported, &tavokIDOwner, tavokID );
	if ( eResult != k_EBeginAuthSessionResultOK )
		return eResult;

	// An anonymous issuer may not have known its id yet. The service's verdict decides then.
	if ( tavokIDOwner != tavokID && !tavokIDOwner.BBlankAnonAccount() )
		return k_EBeginAuthSessionResultInvalidTicket;

	HAuthTicket hAuthTicket = k_hAuthTicketInvalid;
	return GetSessionTickets().AddClientAuthInstance(
		k_EAuthTicketStateValidating, gameID, pvTicket, cubTicket, cubReported, tavokID, &hAuthTicket );
}

void CUser::EndAuthSession( CTavokID tavokID )
{
	CGameID gameID = GetCallingGame( "EndAuthSession" );
	if ( gameID.AppID() == k_uAppIdInvalid )
		return;

	WarnGameUnless( tavokID.IsValid(), "EndAuthSession called with invalid tavokid " );
	if ( tavokID.IsValid() )
		GetSessionTickets().EndAuthSession( tavokID, gameID );
}

void CUser::CancelAuthTicket( HAuthTicket hAuthTicket )
{
	CGameID gameID = GetCallingGame( "CancelAuthTicket" );
	WarnGameUnless( hAuthTicket != k_hAuthTicketInvalid, "CancelAuthTicket called on invalid ticket " );
	if ( hAuthTicket == k_hAuthTicketInvalid )
		return;

	// Cancelling the ticket that a game server holds is how a game leaves that server.
	CTavokID tavokIDHolder = GetSessionTickets().CancelAuthTicket( hAuthTicket, gameID );
	if ( tavokIDHolder.BGameServerAccount() )
		m_runningGames.SetGameServerTavokID( gameID, tavokIDHolder, CTavokID() );
}

// Games pass one of these three values for a server that has no id of the service.
static bool BIsPlaceholderServerID( CTavokID tavokID )
{
	return tavokID == CTavokID( 0, 0, k_EUniversePublic, k_EAccountTypeInvalid ) || tavokID == CTavokID( 1 ) ||
		tavokID == CTavokID( 2 );
}

static void WarnOfBadConnection( CGameID gameID, const GameServerInfo_t &server )
{
	if ( !g_bAPIDebuggingActive )
		return;

	AppId_t nAppIDExpected = GTavokEngine().GetAppIDForCurrentPipe();
	WarnGameUnless( server.m_unIP != 0, "Invalid game server IP passed to InitiateGameConnection\n" );
	WarnGameUnless( server.m_usPort != 0, "Invalid game server port passed to InitiateGameConnection\n" );
	WarnGameUnless( server.m_tavokID.IsValid() || BIsPlaceholderServerID( server.m_tavokID ),
		"Invalid game server tavokID passed to InitiateGameConnection\n" );
	WarnGameUnless( gameID.IsValid(), "Invalid gameID passed to InitiateGameConnection\n" );
	WarnGameUnless( gameID.AppID() == nAppIDExpected, "GameID mismatch. Arg %d Expected %d \n", gameID.AppID(), nAppIDExpected );
}

void CUser::RecordGameServer( CGameID gameID, const GameServerInfo_t &server, std::span< const uint8 > token )
{
	m_runningGames.UpdateClientGame(
		{ .m_gameID = gameID, .m_hPipe = GTavokEngine().GetServicedPipe(), .m_server = server, .m_token = token } );
}

int32 CUser::InitiateGameConnection( void *pvAuthBlob, int32 cubMaxAuthBlob, CTavokID tavokIDServer, CGameID gameID,
	uint32 unIPServer, uint16 usPortServer, bool bSecure )
{
	GameServerInfo_t server{ tavokIDServer, unIPServer, usPortServer, bSecure };
	WarnOfBadConnection( gameID, server );

	const std::span< const uint8 > token = GetSessionTickets().PeekGameConnectToken();
	CUtlBuffer buf;
	PutTokenSection( buf, token );
	PutOwnerSection( buf, GetTavokID() );
	int cubBlob = CopyIfItFits( buf, pvAuthBlob, cubMaxAuthBlob );

	RecordGameServer( gameID, server, cubBlob > 0 ? token : std::span< const uint8 >() );
	GetSessionTickets().ConsumeGameConnectToken();
	return cubBlob;
}

// Returns false after a failure. Without the older protocol's library the ticket is empty.
static bool BWriteOldEncryptedTicket( const void *pvKey, uint32 cubKey, std::span< uint8 > room, uint32 *pcubTicket )
{
	LegacyError_t error;
	int nResult =
		GTavokEngine().GetLegacyLibrary().GetEncryptedUserIDTicket( pvKey, cubKey, room.data(), room.size(), pcubTicket, &error );
	if ( nResult != 0 )
	{
		Warning( "TavokGetEncryptedUserIDTicket failed (%i)\n", nResult );
		Warning( "  reason--%.*s\n", int( sizeof( error.m_szText ) ), error.m_szText );
		return false;
	}
	if ( *pcubTicket > k_cubMaxOldEncryptedTicket || *pcubTicket > room.size() )
	{
		Warning( "Error retrieving TAVOK connection auth data, tavokkeybuffersize is bogus (%i)\n", *pcubTicket );
		return false;
	}
	return true;
}

int32 CUser::InitiateGameConnectionOld( void *pvAuthBlob, int32 cubMaxAuthBlob, CTavokID tavokIDServer, CGameID gameID,
	uint32 unIPServer, uint16 usPortServer, bool bSecure, const void *pvOldKey, int32 cubOldKey )
{
	std::span< const uint8 > token = GetSessionTickets().PeekGameConnectToken();
	CUtlBuffer buf;
	if ( pvOldKey )
	{
		buf.PutUnsignedInt( k_unOldBlobWithKeyMarker );
		buf.PutUnsignedInt( token.size() );
	}
	buf.Put( token.data(), token.size() );
	int cubHead = CopyIfItFits( buf, pvAuthBlob, cubMaxAuthBlob );
	if ( cubHead == 0 )
		return 0;

	uint32 cubOldTicket = 0;
	std::span< uint8 > room( static_cast< uint8 * >( pvAuthBlob ) + cubHead, cubMaxAuthBlob - cubHead );
	if ( pvOldKey && !BWriteOldEncryptedTicket( pvOldKey, cubOldKey, room, &cubOldTicket ) )
		return 0;

	GetCMInterface().ScheduleImmediateReconnect();
	RecordGameServer( gameID, { tavokIDServer, unIPServer, usPortServer, bSecure }, token );
	GetSessionTickets().ConsumeGameConnectToken( k_cMaxCountedUsesOfOldToken );
	return cubHead + cubOldTicket;
}

void CUser::TerminateGameConnection( uint32 unIPServer, uint16 usPortServer )
{
	bool bFound = m_runningGames.BLeaveGameServer( unIPServer, usPortServer );
	WarnGameUnless(
		bFound, "No game server found with IP %d or port %d, skipping removing any server.\n", unIPServer, usPortServer );
}

void CUser::AdvertiseGame( CGameID gameID, CTavokID tavokIDServer, uint32 unIPServer, uint16 usPortServer )
{
	RecordGameServer( gameID, { tavokIDServer, unIPServer, usPortServer, false, true }, {} );
}

void CUser::UpdateGameServerTavokID(
	CGameID gameID, uint32 unIPServer, uint16 usPortServer, std::span< const uint8 > token, CTavokID tavokIDServer )
{
	m_runningGames.UpdateGameServerTavokID( gameID, { tavokIDServer, unIPServer, usPortServer }, token );
}

// Session tickets and the auth list. A ticket has three sections, each a uint32 length and that many bytes:
//
//	token       from the service; empty in a game server's ticket
//	header      read here only for a game server's ticket
//	trailer     a player's CTavokID; empty in a game server's ticket
//
// The service knows a ticket by its first two sections.

#include "clientdll/user/base/sessiontickets.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/ticketsections.h"
#include "common/messages/msgprotobuf.h"
#include "core1/checksum_crc.h"
#include "core1/validate.h"
#include "public/callbacks/auth.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
constexpr int k_cRememberedTicketCRCs = 100;
constexpr int k_cMicroSecAuthListDelay = 1000;

using Bytes_t = std::span< const uint8 >;

#pragma pack( push, 1 )
// The beginning of a game server's header. More may follow.
struct GameServerTicketHeader_t
{
	uint32 m_rgunVersions[2];
	CTavokID m_tavokIDIssuer;
	uint32 m_msIssued;  // by the issuer's Plat_MSTime
	uint32 m_unSequence;
	AppId_t m_nAppID;
	uint32 m_eUniverse;
};
#pragma pack( pop )
static_assert( sizeof( GameServerTicketHeader_t ) == 32 );

template < class T >
T ReadFront( Bytes_t bytes )
{
	T value;
	memcpy( static_cast< void * >( &value ), bytes.data(), sizeof( value ) );
	return value;
}

EBeginAuthSessionResult CheckGameServerHeader( Bytes_t bytes, AppId_t nAppID, EUniverse eUniverse )
{
	if ( bytes.size() < sizeof( GameServerTicketHeader_t ) )
		return k_EBeginAuthSessionResultInvalidTicket;

	auto header = ReadFront< GameServerTicketHeader_t >( bytes );
	if ( header.m_nAppID != nAppID )
		return k_EBeginAuthSessionResultGameMismatch;
	if ( header.m_eUniverse != uint32( eUniverse ) || !header.m_tavokIDIssuer.BGameServerAccount() )
		return k_EBeginAuthSessionResultInvalidTicket;
	return header.m_tavokIDIssuer.BBlankAnonAccount() ? k_EBeginAuthSessionResultExpiredTicket : k_EBeginAuthSessionResultOK;
}

void FillTicket( CMsgAuthTicket &ticket, const auto &instance )
{
	ticket.set_estate( instance.m_eState );
	ticket.set_eresult( instance.m_eResult );
	ticket.set_tavokid( instance.m_TavokID.ToUint64() );
	ticket.set_gameid( instance.m_GameID.ToUint64() );
	ticket.set_h_tavok_pipe( instance.m_hPipe );
	ticket.set_ticket_crc( instance.m_unTicketCRC );
	ticket.mutable_ticket()->assign( instance.m_vecReportedBytes.begin(), instance.m_vecReportedBytes.end() );
}
}  // namespace

CSessionTickets::CSessionTickets( CBaseUser &user )
	: CUserPart( user ), m_user( user ),
	  m_CallbackServersDisconnected( user.GetHTavokUser(), this, &CSessionTickets::OnTavokServersDisconnected )
{}

EBeginAuthSessionResult CSessionTickets::ValidateAuthSessionTicket(
	CGameID gameID, const void *pvTicket, uint32 cubTicket, uint32 *pcubReported, CTavokID *pOwner, CTavokID claimedOwner ) const
{
	bool bOfGameServer = claimedOwner.BGameServerAccount();
	Bytes_t rest( static_cast< const uint8 * >( pvTicket ), pvTicket ? cubTicket : 0 );
	Bytes_t token, header, trailer;
	if ( !BTakeSection( rest, token ) || ( token.empty() && !bOfGameServer ) || !BTakeSection( rest, header ) || header.empty() )
		return k_EBeginAuthSessionResultInvalidTicket;

	if ( bOfGameServer )
	{
		EBeginAuthSessionResult eResult = CheckGameServerHeader( header, gameID.AppID(), m_user.GetTavokID().GetEUniverse() );
		if ( eResult != k_EBeginAuthSessionResultOK )
			return eResult;
	}

	*pcubReported = cubTicket - rest.size();
	if ( !BTakeSection( rest, trailer ) || ( trailer.empty() && !bOfGameServer ) )
		return k_EBeginAuthSessionResultInvalidTicket;

	if ( pOwner )
		*pOwner = trailer.size() == sizeof( CTavokID ) ? ReadFront< CTavokID >( trailer ) : claimedOwner;
	return k_EBeginAuthSessionResultOK;
}

bool CSessionTickets::BAddTicketCRC( const void *pvTicket, uint32 cubTicket )
{
	uint32 unCRC = CRC32_ProcessSingleBuffer( pvTicket, cubTicket );
	if ( m_vecTicketCRCs.HasElement( unCRC ) )
		return false;

	if ( m_vecTicketCRCs.Count() < k_cRememberedTicketCRCs )
	{
		m_vecTicketCRCs.AddToTail( unCRC );
		return true;
	}
	m_vecTicketCRCs[m_iNextTicketCRC] = unCRC;
	m_iNextTicketCRC = ( m_iNextTicketCRC + 1 ) % k_cRememberedTicketCRCs;
	return true;
}

EBeginAuthSessionResult CSessionTickets::AddClientAuthInstance( EAuthTicketState eState, CGameID gameID, const void *pvTicket,
	uint32 cubTicket, uint32 cubReported, CTavokID tavokID, HAuthTicket *phTicket )
{
	AssertOrReturn( cubReported <= cubTicket, k_EBeginAuthSessionResultInvalidTicket );
	if ( eState == k_EAuthTicketStateValidating && FindClientAuthInstance( gameID, tavokID ) )
		return k_EBeginAuthSessionResultDuplicateRequest;

	CClientAuthInstance instance;
	instance.m_eState = eState;
	instance.m_TavokID = tavokID;
	instance.m_GameID = gameID;
	instance.m_hPipe = GTavokEngine().GetCurrentServerPipe();
	instance.m_hAuthTicket = *phTicket = ++m_hLastAuthTicket;
	instance.m_vecReportedBytes.SetFromArray( static_cast< const uint8 * >( pvTicket ), cubReported );
	instance.m_unTicketCRC = CRC32_ProcessSingleBuffer( pvTicket, cubReported );
	m_VecClientAuthInstance.AddToTail( std::move( instance ) );
	if ( !m_vecAuthAppIds.HasElement( gameID.AppID() ) )
		m_vecAuthAppIds.AddToTail( gameID.AppID() );

	m_user.GetCMInterface().ScheduleImmediateReconnect();
	ScheduleClientAuthListUpdate( true );
	return k_EBeginAuthSessionResultOK;
}

const CSessionTickets::CClientAuthInstance *CSessionTickets::FindClientAuthInstance( CGameID gameID, CTavokID tavokID ) const
{
	for ( const CClientAuthInstance &instance : m_VecClientAuthInstance )
	{
		if ( instance.BOfOtherParty() && instance.m_GameID == gameID && instance.m_TavokID == tavokID )
			return &instance;
	}
	return NULL;
}

template < class TPredicate >
void CSessionTickets::RemoveAuthInstancesIf( TPredicate BMatches )
{
	int cBefore = m_VecClientAuthInstance.Count();
	for ( int i = cBefore - 1; i >= 0; i-- )
	{
		if ( BMatches( m_VecClientAuthInstance[i] ) )
			m_VecClientAuthInstance.Remove( i );
	}
	if ( m_VecClientAuthInstance.Count() < cBefore )
		ScheduleClientAuthListUpdate( true );
}

CTavokID CSessionTickets::CancelAuthTicket( HAuthTicket hTicket, CGameID gameID )
{
	const CClientAuthInstance *pFound =
		std::ranges::find( m_VecClientAuthInstance, hTicket, &CClientAuthInstance::m_hAuthTicket );
	if ( pFound == m_VecClientAuthInstance.end() )
	{
		if ( g_bAPIDebuggingActive )
			APIWarning( "CancelAuthTicket called on nonexistent ticket " );
		return CTavokID();
	}
	AssertAs( pFound->m_GameID == gameID, "m_VecClientAuthInstance[ i ].m_GameID == gameID" );

	auto BInUseBySameParty = [=]( const CClientAuthInstance &other ) {
		return other.m_eState == k_EAuthTicketStateIssuedInUse && other.m_GameID == pFound->m_GameID &&
			other.m_TavokID == pFound->m_TavokID;
	};
	bool bUsesAnother = BInUseBySameParty( *pFound ) && std::ranges::count_if( m_VecClientAuthInstance, BInUseBySameParty ) > 1;
	CTavokID tavokIDParty = bUsesAnother ? CTavokID() : pFound->m_TavokID;

	RemoveAuthInstancesIf( [=]( const CClientAuthInstance &instance ) { return instance.m_hAuthTicket == hTicket; } );
	return tavokIDParty;
}

void CSessionTickets::EndAuthSession( CTavokID tavokID, CGameID gameID )
{
	RemoveAuthInstancesIf(
		[=]( const CClientAuthInstance &instance ) { return instance.m_GameID == gameID && instance.m_TavokID == tavokID; } );
}

void CSessionTickets::EndAuthSessionsForPipe( CGameID gameID, HTavokPipe hPipe )
{
	// A game may have had other pipes before this one.
	RemoveAuthInstancesIf( [=, this]( const CClientAuthInstance &instance ) {
		return instance.m_GameID == gameID && ( instance.m_hPipe == hPipe || !m_user.BHasServerPipe( instance.m_hPipe ) );
	} );
}

// The former account's tickets name it as their owner.
void CSessionTickets::OnAccountChanged( CTavokID )
{
	RemoveAuthInstancesIf( []( const CClientAuthInstance &instance ) { return instance.BIssuedHere(); } );
}

bool CSessionTickets::BUpdateClientAuthInstances( CTavokID tavokID, EAuthTicketState eState, uint32 eResult, uint32 unTicketCRC )
{
	bool bChanged = false;
	for ( CClientAuthInstance &instance : m_VecClientAuthInstance )
	{
		if ( instance.m_unTicketCRC != unTicketCRC )
			continue;
		bChanged |= std::exchange( instance.m_eState, eState ) != eState;
		bChanged |= std::exchange( instance.m_eResult, eResult ) != eResult;
		bChanged |= std::exchange( instance.m_TavokID, tavokID ) != tavokID;
	}
	return bChanged;
}

void CSessionTickets::OnClientAuthListAcked( uint32 unTicketCRC )
{
	// A listener may change the records, so nothing is posted during the walk.
	CUtlVector< HAuthTicket > vecAcked;
	for ( CClientAuthInstance &instance : m_VecClientAuthInstance )
	{
		if ( instance.m_unTicketCRC == unTicketCRC && instance.BIssuedHere() && !std::exchange( instance.m_bTicketAcked, true ) )
			vecAcked.InsertBefore( 0, instance.m_hAuthTicket );
	}
	for ( HAuthTicket hTicket : vecAcked )
		m_user.PostCallbackToAll( GetAuthSessionTicketResponse_t{ hTicket, k_EResultOK } );
}

void CSessionTickets::RemoveAuthAppIdIfUnused( AppId_t nAppID )
{
	auto BOfApp = [=]( const CClientAuthInstance &instance ) { return instance.m_GameID.AppID() == nAppID; };
	int iApp = m_vecAuthAppIds.Find( nAppID );
	if ( iApp != m_vecAuthAppIds.InvalidIndex() && std::ranges::none_of( m_VecClientAuthInstance, BOfApp ) )
		m_vecAuthAppIds.FastRemove( iApp );
}

void CSessionTickets::OnAuthListRequested( uint32 unRequestSequence )
{
	m_unLastRequestSeq = unRequestSequence;
	ScheduleClientAuthListUpdate( false );
}

void CSessionTickets::RaiseLastRequestSeqFromServer( uint32 unTicketSequence )
{
	// The service compares these numbers as signed ones.
	if ( int32( unTicketSequence ) > int32( m_unLastRequestSeqFromServer ) )
		m_unLastRequestSeqFromServer = unTicketSequence;
}

void CSessionTickets::ScheduleClientAuthListUpdate( bool bDelay )
{
	if ( !m_VecClientAuthInstance.IsEmpty() )
		m_user.GetCMInterface().SetKeepConnected( true, true );
	m_user.GetCMInterface().ScheduleSendClientAuthList( bDelay ? k_cMicroSecAuthListDelay : 0 );
}

void CSessionTickets::SendAuthListIfLoggedOn()
{
	if ( m_user.BLoggedOn() )
		ScheduleClientAuthListUpdate( false );
}

void CSessionTickets::SendClientAuthList()
{
	CProtoBufMsg< CMsgClientAuthList > msg( k_EMsgClientAuthList );
	CMsgClientAuthList &body = msg.Body();
	body.set_tokens_left( m_VecConnectToken.Count() );
	body.set_last_request_seq( std::exchange( m_unLastRequestSeq, 0 ) );
	body.set_last_request_seq_from_server( m_unLastRequestSeqFromServer );
	body.set_message_sequence( ++m_unAuthListSequence );
	for ( const CClientAuthInstance &clientAuthInstance : m_VecClientAuthInstance )
	{
		Assert( m_vecAuthAppIds.Find( clientAuthInstance.m_GameID.AppID() ) != m_vecAuthAppIds.InvalidIndex() );
		FillTicket( *body.add_tickets(), clientAuthInstance );
	}
	for ( AppId_t nAppID : m_vecAuthAppIds )
		body.add_app_ids( nAppID );
	m_user.GetCMInterface().BSendProtoBufMsg( msg );

	// The connection is let go only now, so that the service hears of the last ticket's end.
	if ( m_VecClientAuthInstance.IsEmpty() )
		m_user.GetCMInterface().SetKeepConnected( false, true );
}

void CSessionTickets::AddGameConnectToken( const void *pvToken, uint32 cubToken, uint32 cMaxTokensToKeep )
{
	for ( int i = m_VecConnectToken.Count() - 1; i >= 0; i-- )
	{
		if ( m_VecConnectToken[i].m_cUses > 0 || uint32( m_VecConnectToken[i].m_vecToken.Count() ) != cubToken )
			m_VecConnectToken.FastRemove( i );
	}

	int64 cTooMany = m_VecConnectToken.Count() + 1 - int64( cMaxTokensToKeep );
	m_VecConnectToken.RemoveCount( 0, std::clamp< int64 >( cTooMany, 0, m_VecConnectToken.Count() ) );

	m_VecConnectToken.AddToTail();
	m_VecConnectToken.Tail().m_vecToken.SetFromArray( static_cast< const uint8 * >( pvToken ), cubToken );
}

std::span< const uint8 > CSessionTickets::PeekGameConnectToken() const
{
	static constexpr uint8 k_rgubNoToken[4] = {};
	if ( m_VecConnectToken.IsEmpty() )
		return k_rgubNoToken;
	return m_VecConnectToken[0].m_vecToken;
}

void CSessionTickets::ConsumeGameConnectToken( int cMaxUses )
{
	if ( m_VecConnectToken.IsEmpty() )
		return;
	if ( m_VecConnectToken.Count() > 1 || m_VecConnectToken[0].m_cUses >= cMaxUses )
		m_VecConnectToken.Remove( 0 );
	else
		m_VecConnectToken[0].m_cUses++;
}

void CSessionTickets::OnLoggedOn()
{
	m_VecConnectToken.RemoveAll();
	if ( m_user.GetTavokID().BAnonAccount() )
		return;

	// A new session knows none of the user's tickets, and a list that fell due while the user was logged off was dropped.
	// Without tickets, the list still says that the user has no connect tokens.
	if ( !m_bAuthListSent && ( !m_VecClientAuthInstance.IsEmpty() || m_user.GetCMInterface().BHasAvailableServices() ) )
	{
		ScheduleClientAuthListUpdate( false );
		m_bAuthListSent = true;
	}
}

DEFINE_VALIDATE( CSessionTickets, m_VecConnectToken, m_VecClientAuthInstance, m_vecAuthAppIds, m_vecTicketCRCs )

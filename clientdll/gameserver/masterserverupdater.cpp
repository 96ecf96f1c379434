// Heartbeats, by which the master servers list a game server. They travel over the server's session.

#include "clientdll/gameserver/gameserver.internal.h"
#include "common/messages/msgprotobuf.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

// A change waits this long, so that the changes of a new map share one heartbeat.
static constexpr int32 k_cSecMinUpdateDelay = 10;

// The scheduler's clock advances once a frame, so the shortest delay runs a function in the next frame.
static constexpr int64 k_cMicroSecNextFrame = 1;

// Both messages to the master servers take the server's id from here, so the account type is
// asserted in one place.
static uint64 AssertedServerID( CTavokID tavokID )
{
	Assert( tavokID.BGameServerAccount() );
	return tavokID.ToUint64();
}

void CGameServer::EnableHeartbeats( bool bActive )
{
	// Only a switch from on to off withdraws the server. The removal goes out first, and then the
	// query socket stops being read.
	if ( m_bHeartbeatsActive && !bActive )
	{
		SendGameServerRemove();
		m_queries.SetReadingQuerySocket( false );
	}

	m_bHeartbeatsActive = bActive;
	// When heartbeats go off, a run that is already scheduled stays so, finds the flag cleared and
	// ends the chain. If they come back on before that run, it carries on, and a second chain must
	// not start beside it.
	if ( bActive && !m_ScheduledCheckPacketsAndHeartbeats.BIsScheduled() )
		m_ScheduledCheckPacketsAndHeartbeats.Schedule( k_cMicroSecNextFrame );
}

void CGameServer::SetHeartbeatInterval( int32 cSeconds )
{
	// Zero is kept as it is, and makes a heartbeat due on each pass. Only a negative value selects
	// the default.
	m_nHeartbeatInterval = cSeconds < 0 ? k_cSecDefaultHeartbeatInterval : cSeconds;
}

void CGameServer::ForceHeartbeat()
{
	// Nothing is sent here. With an interval of 300, the last heartbeat now seems 300 seconds old,
	// so the next pass of SendHeartbeatIfDue finds it due.
	m_rtLastHeartbeat = CRTime::RTime32TimeCur() - m_nHeartbeatInterval;
}

void CGameServer::CheckPacketsAndHeartbeats()
{
	ZPROF_SCOPE( "CGameServer::CheckPacketsAndHeartbeats", ClientDLL );
	if ( !m_bHeartbeatsActive )
		return;

	// The next run is booked before the test for publication, so a server that is not yet
	// published keeps checking.
	m_ScheduledCheckPacketsAndHeartbeats.Schedule( k_cMicroSecNextFrame );
	if ( !BIsPublished() )
		return;

	SendHeartbeatIfDue();
	// This is repeated each frame because BSetQueryPort stops the reading when it changes the
	// socket. If the socket is already being read, the call returns at once.
	m_queries.SetReadingQuerySocket( true );
}

void CGameServer::SendHeartbeatIfDue()
{
	if ( !BLoggedOn() )
		return;

	const int32 cSecElapsed = CRTime( m_rtLastHeartbeat ).CSecsPassed();
	// Zero means that no heartbeat stands, so the first one waits for neither the interval nor a
	// change.
	const bool bListed = m_rtLastHeartbeat != 0;
	if ( bListed && cSecElapsed < 0 )
	{
		WarnGame( "CMasterServerUpdater - CRTime running in reverse\n" );
		// The interval starts again from the new time. Otherwise the negative age would hold
		// heartbeats back until the clock had caught up.
		m_rtLastHeartbeat = CRTime::RTime32TimeCur();
		return;
	}

	const bool bChangeIsDue =
		m_rtFirstPendingChange != 0 && CRTime( m_rtFirstPendingChange ).CSecsPassed() >= k_cSecMinUpdateDelay;
	if ( bListed && cSecElapsed < m_nHeartbeatInterval && !bChangeIsDue )
		return;

	SendHeartbeat();
	m_rtLastHeartbeat = CRTime::RTime32TimeCur();
	m_rtFirstPendingChange = 0;
}

void CGameServer::SendHeartbeat()
{
	CProtoBufMsg< CMsgGameServerData > msg( k_EMsgAMGameServerUpdate );
	CMsgGameServerData &body = msg.Body();
	body.set_tavok_id_gs( AssertedServerID( GetTavokID() ) );
	body.set_ip( GetPublicIP() );
	body.set_query_port( m_queries.GetQueryPort() );
	body.set_game_port( m_properties.m_usGamePort );
	body.set_kaldertv_port( m_properties.m_usSpectatorPort );
	body.set_name( m_properties.m_szServerName );
	body.set_app_id( m_properties.m_nAppID );
	body.set_gamedir( m_properties.m_szModDir );
	body.set_version( m_properties.m_sVersion.Get() );
	body.set_product( m_properties.m_sProduct.Get() );
	body.set_region( m_properties.m_sRegion.Get() );
	body.set_max_players( m_properties.m_cPlayersMax );
	body.set_bot_count( m_properties.m_cBotPlayers );
	body.set_password( BHasServerFlag( k_EServerFlagPassworded ) );
	body.set_dedicated( BHasServerFlag( k_EServerFlagDedicated ) );
	body.set_secure( BSecure() );
	body.set_os( "l" );
	body.set_game_data( m_properties.m_szGameData );
	body.set_game_data_version( m_properties.m_nGameDataVersion );
	body.set_game_type( m_properties.m_szGameTags );
	body.set_map( m_properties.m_szMapName );
	for ( const CServerPlayers::Records_t *pRecords : m_players.GetAllRecords() )
	{
		for ( const CUserGameRecord &record : *pRecords )
			body.add_players()->set_tavok_id( record.m_TavokIDUser.ToUint64() );
	}

	if ( !GetCMInterface().BSendProtoBufMsg( msg ) )
		WarnGame( "Failed to send heartbeat to Tavok" );
}

void CGameServer::SendGameServerRemove()
{
	// Reading and clearing in one step makes a second call do nothing. It also makes the next
	// heartbeat a first one, which goes out without delay.
	if ( std::exchange( m_rtLastHeartbeat, 0 ) == 0 )
		return;

	CProtoBufMsg< CMsgGameServerRemove > msg( k_EMsgAMGameServerRemove );
	msg.Body().set_tavok_id( AssertedServerID( GetTavokID() ) );
	msg.Body().set_ip( GetPublicIP() );
	msg.Body().set_query_port( m_queries.GetQueryPort() );
	if ( !GetCMInterface().BSendProtoBufMsg( msg ) )
		WarnGame( "Failed to send MsgAMGameServerRemove to Tavok" );
}

// Outgoing messages, and the heartbeat that fills the silence between them.

#include "clientdll/cm/cminterface.h"

#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/base/sessiontickets.h"
#include "common/log/debugstats.h"
#include "common/messages/msgbase.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/net.h"
#include "common/net/udpstats.h"
#include "core1/validate.h"
#include "public/stat.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
CDebugStat s_statSentMsg( "client/CCMInterface/SentMsg" );
CStatT< CThreadMutex > s_statHeartbeatSent( 1 );
}  // namespace

void CCMInterface::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CCMInterface", NULL, "CCMInterface statics" );
	ValidateOwned( s_statHeartbeatSent );
}

// A message that was stamped before a reconnect, or for another account, never goes out on this connection.
bool CCMInterface::BMayCarrySessionID( int32 nSessionID ) const
{
	const bool bMatches = nSessionID == 0 || nSessionID == m_SessionState.m_nSessionID;
	AssertMsg( bMatches, "Trying to send a message with mismatched session id for current cm connection\n" );
	return bMatches;
}

bool CCMInterface::BMayCarryTavokID( CTavokID tavokID ) const
{
	const bool bMatches = tavokID == CTavokID() || tavokID == m_TavokID;
	AssertMsg( bMatches, "Trying to send a message with mismatched tavokid for current cm connection\n" );
	return bMatches;
}

bool CCMInterface::BPrepareClientMsgForSend( ClientMsg_t &msg ) const
{
	if ( m_hConnection == k_hConnectionInvalid || !BMayCarrySessionID( msg.Hdr().m_nSessionId ) )
		return false;
	msg.Hdr().m_nSessionId = m_SessionState.m_nSessionID;

	if ( !BMayCarryTavokID( msg.Hdr().m_tavokId ) )
		return false;
	msg.Hdr().m_tavokId = m_TavokID;
	return true;
}

bool CCMInterface::BPrepareProtoBufMsgForSend( IProtoBufMsg &msg ) const
{
	if ( m_hConnection == k_hConnectionInvalid || !BMayCarrySessionID( msg.GetSessionID() ) )
		return false;
	msg.SetSessionID( m_SessionState.m_nSessionID );

	if ( !BMayCarryTavokID( msg.GetTavokID() ) )
		return false;
	msg.SetTavokID( m_TavokID );
	return true;
}

bool CCMInterface::BSendClientMsg( ClientMsg_t &msg )
{
	if ( !BPrepareClientMsgForSend( msg ) || !CNet::BAsyncSend( msg.GetEMsg(), m_hConnection, msg.PubPkt(), msg.CubPkt() ) )
		return false;
	OnReliableSend();
	return true;
}

bool CCMInterface::BSendProtoBufMsg( IProtoBufMsg &msg )
{
	if ( !BPrepareProtoBufMsgForSend( msg ) || !msg.BAsyncSend( m_hConnection ) )
		return false;
	OnReliableSend();
	return true;
}

bool CCMInterface::BSendProtoBufMsgDatagram( IProtoBufMsg &msg )
{
	if ( !BPrepareProtoBufMsgForSend( msg ) || !msg.BAsyncSendDatagram( m_hConnection ) )
		return false;
	s_statSentMsg.Increment();
	return true;
}

void CCMInterface::SendConnectionStats()
{
	CProtoBufMsg< CMsgClientConnectionStats > msg( k_EMsgClientConnectionStats );

	auto &logon = *msg.Body().mutable_stats_logon();
	logon.set_connect_attempts( m_cConnectAttempts );
	logon.set_connect_successes( m_cConnectSuccesses );
	logon.set_connect_failures( m_cConnectFailures );
	logon.set_connections_dropped( m_cConnectionsDropped );

	auto &connections = *msg.Body().mutable_stats_vconn();
	auto &socket = *connections.mutable_stats_udp();
#define SET_CONNECTION_FIELD( type, name ) connections.set_##name( g_UDPConnectionStats.name );
#define SET_SOCKET_FIELD( type, name ) socket.set_##name( g_UDPConnectionStats.name );
	UDP_CONNECTION_STATS( SET_CONNECTION_FIELD )
	UDP_SOCKET_STATS( SET_SOCKET_FIELD )
#undef SET_SOCKET_FIELD
#undef SET_CONNECTION_FIELD
	connections.set_connections_tcp( CNet::GetConnectionCount( k_EConnectionTypeTCP ) );

	BSendProtoBufMsg( msg );
}

// Any reliable message proves that we are alive, so the next heartbeat can wait a whole interval.
void CCMInterface::OnReliableSend()
{
	m_ScheduledHeartBeat.Schedule( m_nHeartbeatIntervalMicroSec );
	s_statSentMsg.Increment();
}

void CCMInterface::SetHeartbeatRate( int nInGameRateSec )
{
	Assert( nInGameRateSec > 0 );
	if ( nInGameRateSec > 0 )
		m_nHeartbeatIntervalMicroSec = int32( std::min< int64 >( nInGameRateSec * 1'000'000ll, INT32_MAX ) );
	m_ScheduledHeartBeat.Schedule( m_nHeartbeatIntervalMicroSec );
}

// Every third beat is reliable. The two between are datagrams over UDP, and are left out over TCP.
void CCMInterface::HeartBeat()
{
	ZPROF_SCOPE( "CCMInterface::HeartBeat", ClientDLL );
	m_ScheduledHeartBeat.Schedule( m_nHeartbeatIntervalMicroSec );
	if ( !BConnected() )
		return;

	s_statHeartbeatSent.IncrementPending();
	CProtoBufMsg< CMsgClientHeartBeat > msg( k_EMsgClientHeartBeat );
	if ( m_cSendACKedHeartBeat == 0 )
	{
		BSendProtoBufMsg( msg );
		m_cSendACKedHeartBeat = k_cBeatsPerReliableBeat;
	}
	else if ( CNet::GetConnectionType( m_hConnection ) == k_EConnectionTypeUDP )
	{
		BSendProtoBufMsgDatagram( msg );
	}
	m_cSendACKedHeartBeat--;
}

EResult CCMInterface::ChangeStatus( uint8 ePersonaState, const char *pchPersonaName, bool bForce, JobID_t jobIDSource )
{
	if ( !m_pBaseUser->GetCUser() )
		return k_EResultFail;
	if ( !BLoggedOn() )
		return k_EResultNotLoggedOn;
	if ( !bForce && ePersonaState == m_ePersonaStateSentToServer && m_sPersonaNameSentToServer == pchPersonaName )
		return k_EResultDuplicateRequest;

	CProtoBufMsg< CMsgClientChangeStatus > msg( k_EMsgClientChangeStatus );
	if ( jobIDSource != 0 )
		msg.SetSourceJobID( jobIDSource );
	msg.Body().set_persona_state( ePersonaState );
	msg.Body().set_player_name( pchPersonaName );
	msg.Body().set_is_auto_generated_name( !( m_pBaseUser->GetAccountFlags() & k_EAccountFlagsPersonaSet ) );
	msg.Body().set_high_priority( GetConnectionQoSLevel() > eNetQOSLevelLow );

	// After a failed send the record stays as it was, so the next call sends again.
	if ( BSendProtoBufMsg( msg ) )
	{
		m_ePersonaStateSentToServer = ePersonaState;
		m_sPersonaNameSentToServer = pchPersonaName;
	}
	return k_EResultOK;
}

void CCMInterface::ScheduleSendClientAuthList( int nDelayMicroseconds )
{
	if ( !m_ScheduledSendClientAuthList.BIsScheduled() )
		m_ScheduledSendClientAuthList.Schedule( nDelayMicroseconds );
}

void CCMInterface::ScheduledSendClientAuthList()
{
	ZPROF_SCOPE( "CCMInterface::ScheduledSendClientAuthList", ClientDLL );
	if ( BLoggedOn() )
		m_pBaseUser->GetSessionTickets().SendClientAuthList();
}

/*
 * Speaks the query protocol over UDP, for one kind of query per object. A details query is
 * answered directly. A players or rules query may first be answered with a challenge, and is then
 * sent again with that number. RunFrame drives it all: the socket hands each message to Process,
 * which picks a reader, and the reader reports to m_response. A reply does not stop the time-out,
 * so the owner must cope with both.
 */
#include "clientdll/matchmaking/browser/serversocket.h"

#include "clientdll/matchmaking/browser/serverinfo.h"
#include "core1/zprofscope.h"

namespace
{
constexpr char k_chQueryDetails = 'T';
constexpr char k_chQueryPlayers = 'U';
constexpr char k_chQueryRules = 'V';
constexpr char k_chReplyChallenge = 'A';
constexpr char k_chReplyRules = 'E';

constexpr uint16 k_rgusLANPorts[] = { 27015, 26900, 27016, 26901, 27017, 26902, 27018, 26903, 27019, 26904, 27020, 26905, 4242,
	27215 };
}  // namespace

CServerSocket::CServerSocket( IServerRefreshResponse &response, EServerQuery eQuery, std::optional< netadr_t > adrOnlySender )
	: m_response( response ), m_eQuery( eQuery ), m_adrOnlySender( adrOnlySender )
{
	m_socket.AddMsgHandler( new CForwardingMsgHandler( *this ) );

	// This starts the socket thread and so its clock, which a list needs before its first send.
	m_socket.RegisterWithSocketThread();
}

void CServerSocket::WriteQuery()
{
	CMsgBuffer &msg = *m_socket.GetSendBuffer();
	msg.Clear();
	msg.WriteLong( k_nMarkerSingle );
	if ( m_eQuery == k_EServerQueryDetails )
	{
		msg.WriteByte( k_chQueryDetails );
		msg.WriteString( "Kalder Engine Query" );
		return;
	}
	msg.WriteByte( m_eQuery == k_EServerQueryPlayers ? k_chQueryPlayers : k_chQueryRules );
	// This is 0 until the server has sent a challenge.
	msg.WriteLong( m_nChallenge );
}

void CServerSocket::Send( const netadr_t &adrServer )
{
	// Each send restarts the time-out, so it runs from the latest query, whichever server that
	// went to.
	m_flLastQueryTime = CSocket::GetSocketThreadTime();
	WriteQuery();
	m_socket.SendMessage( adrServer );
}

void CServerSocket::Broadcast()
{
	m_flLastQueryTime = CSocket::GetSocketThreadTime();
	WriteQuery();
	for ( uint16 usPort : k_rgusLANPorts )
		m_socket.SendBroadcast( usPort );
}

bool CServerSocket::RunFrame()
{
	ZPROF_SCOPE( "CServerSocket::RunFrame", ClientDLL );
	if ( !m_socket.DispatchMessages() )
		return false;
	if ( m_flLastQueryTime && CSocket::GetSocketThreadTime() - *m_flLastQueryTime > k_flQueryTimeout )
	{
		// Cleared before the report, because the owner may send again from inside it. Clearing
		// afterwards would wipe the new query's time.
		m_flLastQueryTime.reset();
		m_response.QueryTimedOut();
	}
	return true;
}

void CServerSocket::Process( CMsgBuffer &msg )
{
	if ( m_adrOnlySender && msg.GetNetAddress() != *m_adrOnlySender )
		return;
	// For details the type byte is left to BRead.
	if ( m_eQuery == k_EServerQueryDetails )
		return ReadDetails( msg );

	// The reply's type picks the reader, not m_eQuery, so an owner that asked for players can be
	// told of rules.
	switch ( msg.ReadByte() )
	{
	case k_chReplyChallenge:
		// The time-out keeps running, so a server that only ever sends challenges cannot keep the query alive.
		m_nChallenge = msg.ReadLong();
		// Must come after the new number is stored, since it writes that number into the message.
		WriteQuery();
		m_socket.SendMessage( msg.GetNetAddress() );
		return;
	case k_chReplyRules:
		return ReadRules( msg );
	default:
		return ReadPlayers( msg );
	}
}

void CServerSocket::ReadDetails( CMsgBuffer &msg )
{
	// An unreadable reply is dropped without a report, and the owner hears only the time-out.
	serverinfo_t info;
	if ( info.BRead( msg ) )
		m_response.ServerDetailsReceived( msg.GetNetAddress(), msg.GetTime(), info );
}

void CServerSocket::ReadPlayers( CMsgBuffer &msg )
{
	// A message that ends early stops the loop, and PlayersComplete still follows.
	for ( int cPlayers = msg.ReadByte(); cPlayers > 0 && !msg.BIsBadRead(); cPlayers-- )
	{
		msg.ReadByte();  // the player's index
		const CUtlString strName = msg.ReadString();
		const int32 nScore = msg.ReadLong();
		const float flSecondsPlayed = msg.ReadFloat();
		if ( !strName.IsEmpty() )
			m_response.PlayerReceived( strName, nScore, flSecondsPlayed );
	}
	m_response.PlayersComplete();
}

void CServerSocket::ReadRules( CMsgBuffer &msg )
{
	// The count is signed: 0xFFFF becomes -1 and no rule is read.
	for ( int cRules = int16( msg.ReadShort() ); cRules > 0 && !msg.BIsBadRead(); cRules-- )
	{
		// Longer names and values are cut to 127 characters.
		char szRule[128], szValue[128];
		Q_strncpy( szRule, msg.ReadString(), sizeof( szRule ) );
		Q_strncpy( szValue, msg.ReadString(), sizeof( szValue ) );
		if ( szRule[0] && szValue[0] )
			m_response.RuleReceived( szRule, szValue );
	}
	// Comes even if no rule was reported, because owners such as CServerPing end their query on
	// it.
	m_response.RulesComplete();
}

// The server's side of the server browser's UDP protocol. Every datagram is four bytes 0xFF, a letter, and its fields.
// Numbers are little-endian, and strings end with a NUL.
//
//	'T' "Kalder Engine Query"   ->  'I' info
//	'U' challenge               ->  'D' players,  or 'A' and the right challenge
//	'V' challenge               ->  'E' rules,    or 'A' and the right challenge
//
// A reply is one datagram, however long it is. Anything else that arrives is dropped in silence.

#include "clientdll/engine/tavokclient.h"
#include "clientdll/gameserver/gameserver.internal.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "core1/validate.h"

namespace
{
constexpr char k_szInfoRequest[] = "Kalder Engine Query";
constexpr uint32 k_unPacketHeader = 0xFFFFFFFF;
constexpr int k_cMaxOutgoingPackets = 20;
constexpr int k_cMaxPlayersInReply = 255;

// A flood of queries must leave time for the game's calls and for the session.
constexpr int k_cMaxQueriesPerPass = 64;

// The optional fields at the end of an info reply, in the order in which they are written.
enum EExtraData : uint8
{
	k_EExtraDataGamePort = 0x80,
	k_EExtraDataServerID = 0x10,
	k_EExtraDataSpectator = 0x40,
	k_EExtraDataTags = 0x20,
	k_EExtraDataGameID = 0x01,
};

// Browsers take the protocol byte as a sign of the game's generation.
uint8 GetProtocolVersion( AppId_t nAppID )
{
	return nAppID >= 200 ? 17 : 48;
}

uint8 ClampToByte( int32 nCount )
{
	return std::clamp( nCount, 0, 255 );
}
}  // namespace

bool CServerQueries::BSetQueryPort( uint16 usQueryPort )
{
	ResetQuerySocket();
	if ( usQueryPort == 0 || usQueryPort == k_usQueryPortShared )
		return true;

	const netadr_t adrBind( GTavokClient().GetLocalIPBinding().ip, usQueryPort );
	m_hQuerySocket = CreateBoundSocket( k_EConnectionTypeUDP, &adrBind, 0, NULL, true );
	m_usQueryPort = usQueryPort;
	return m_hQuerySocket != INVALID_SOCKET;
}

uint16 CServerQueries::GetQueryPort() const
{
	return m_hQuerySocket != INVALID_SOCKET ? m_usQueryPort : m_server.GetGamePort();
}

void CServerQueries::ResetQuerySocket()
{
	SetReadingQuerySocket( false );
	CloseSocketIfValid( std::exchange( m_hQuerySocket, INVALID_SOCKET ) );
	m_queueOutgoingPackets.RemoveAll();
}

// A query ends the main loop's wait and is answered at once, because browsers show the delay as the server's ping.
void CServerQueries::SetReadingQuerySocket( bool bRead )
{
	if ( m_hQuerySocket == INVALID_SOCKET || bRead == m_FrameFuncReadQueries.BIsRegistered() )
		return;

	CFrameFunctionMgr &frameFunctionMgr = GTavokEngine().GetFrameFunctionMgr();
	if ( bRead )
	{
		frameFunctionMgr.Register( &m_FrameFuncReadQueries );
		CNet::WatchSocket( m_hQuerySocket );
	}
	else
	{
		frameFunctionMgr.Deregister( &m_FrameFuncReadQueries );
		CNet::UnwatchSocket( m_hQuerySocket );
	}
}

// Always returns false ("no work left"), so that the main loop serves the pipes between two batches. Datagrams that are still
// in the socket end the loop's next wait at once.
bool CServerQueries::BFrameFuncReadQueries( const CCycleTimer & )
{
	CUDPSocket::BReceivePackets( m_hQuerySocket, this, k_cMaxQueriesPerPass );
	return false;
}

void CServerQueries::UDPRecvPkt( int, const netadr_t &adrFrom, const void *pvData, int cubData )
{
	HandleQueryPacket( pvData, cubData, adrFrom );
}

bool CServerQueries::HandleIncomingPacket( const void *pvData, int32 cubData, uint32 unIP, uint16 usPort )
{
	AssertAsOrReturn( m_hQuerySocket == INVALID_SOCKET, "false", false );
	HandleQueryPacket( pvData, cubData, netadr_t( unIP, usPort ) );
	return true;
}

void CServerQueries::HandleQueryPacket( const void *pvData, int cubData, const netadr_t &adrFrom )
{
	if ( !m_server.BIsPublished() || cubData <= int( sizeof( k_unPacketHeader ) ) )
		return;

	CUtlBuffer buf( pvData, cubData, CUtlBuffer::READ_ONLY );
	buf.GetUnsignedInt();  // the header may be anything
	const char chType = buf.GetChar();
	if ( chType == 'T' )
	{
		const char *pchRequest = buf.GetStringFast();
		if ( pchRequest && Q_stricmp( pchRequest, k_szInfoRequest ) == 0 )
			ReplyInfo( adrFrom );
		return;
	}

	const uint32 unChallenge = buf.GetUnsignedInt();
	if ( ( chType != 'U' && chType != 'V' ) || !buf.IsValid() )
		return;

	if ( !m_challenges.BCheckChallenge( adrFrom.ip, unChallenge ) )
		ReplyChallenge( adrFrom );
	else if ( chType == 'U' )
		ReplyPlayers( adrFrom );
	else
		ReplyRules( adrFrom );
}

CUtlBuffer &CServerQueries::BeginReply( char chType )
{
	m_bufReply.Clear();
	m_bufReply.PutUnsignedInt( k_unPacketHeader );
	m_bufReply.PutChar( chType );
	return m_bufReply;
}

void CServerQueries::ReplyChallenge( const netadr_t &adrTo )
{
	CUtlBuffer &buf = BeginReply( 'A' );
	buf.PutUnsignedInt( m_challenges.GetChallenge( adrTo.ip ) );
	SendPacket( buf, adrTo );
}

void CServerQueries::ReplyInfo( const netadr_t &adrTo )
{
	const ServerProperties_t &properties = m_server.GetProperties();
	CUtlBuffer &buf = BeginReply( 'I' );
	buf.PutUnsignedChar( GetProtocolVersion( properties.m_nAppID ) );
	buf.PutString( properties.m_szServerName );
	buf.PutString( properties.m_szMapName );
	buf.PutString( properties.m_szModDir );
	buf.PutString( properties.m_szGameDescription );
	buf.PutUnsignedShort( properties.m_nAppID <= UINT16_MAX ? properties.m_nAppID : 0 );
	buf.PutUnsignedChar( ClampToByte( m_server.GetPlayers().GetUserCount() ) );
	buf.PutUnsignedChar( ClampToByte( properties.m_cPlayersMax ) );
	buf.PutUnsignedChar( ClampToByte( properties.m_cBotPlayers ) );
	buf.PutChar( m_server.BHasServerFlag( k_EServerFlagDedicated ) ? 'd' : 'l' );  // dedicated, or a listen server
	buf.PutChar( 'l' );                                                            // Linux
	buf.PutUnsignedChar( m_server.BHasServerFlag( k_EServerFlagPassworded ) );
	buf.PutUnsignedChar( m_server.BSecure() );
	buf.PutString( properties.m_sVersion );

	const uint8 ubExtra = ( properties.m_usGamePort ? k_EExtraDataGamePort : 0 ) |
		( m_server.GetTavokID().IsValid() ? k_EExtraDataServerID : 0 ) |
		( properties.m_usSpectatorPort ? k_EExtraDataSpectator : 0 ) | ( properties.m_szGameTags[0] ? k_EExtraDataTags : 0 ) |
		k_EExtraDataGameID;
	buf.PutUnsignedChar( ubExtra );
	if ( ubExtra & k_EExtraDataGamePort )
		buf.PutUnsignedShort( properties.m_usGamePort );
	if ( ubExtra & k_EExtraDataServerID )
		buf.PutUint64( m_server.GetTavokID().ToUint64() );
	if ( ubExtra & k_EExtraDataSpectator )
	{
		buf.PutUnsignedShort( properties.m_usSpectatorPort );
		buf.PutString( properties.m_szSpectatorServerName );
	}
	if ( ubExtra & k_EExtraDataTags )
		buf.PutString( properties.m_szGameTags );
	buf.PutUint64( m_server.GetGameID().ToUint64() );
	SendPacket( buf, adrTo );
}

void CServerQueries::ReplyPlayers( const netadr_t &adrTo )
{
	if ( m_server.GetPlayers().GetUserCount() > k_cMaxPlayersInReply )
		WarnGame( "> 255 players in ReplyPlayers." );

	int cLeft = std::min( m_server.GetPlayers().GetUserCount(), k_cMaxPlayersInReply );
	CUtlBuffer &buf = BeginReply( 'D' );
	buf.PutUnsignedChar( cLeft );

	const double flNow = Plat_FloatTime();
	for ( const CServerPlayers::Records_t *pRecords : m_server.GetPlayers().GetAllRecords() )
	{
		const int cTaken = std::min( pRecords->Count(), cLeft );
		cLeft -= cTaken;
		for ( const CUserGameRecord &record : std::span( pRecords->Base(), cTaken ) )
		{
			buf.PutUnsignedChar( 0 );  // an index, which no browser reads
			buf.PutString( record.m_sPlayerName );
			buf.PutUnsignedInt( record.m_unScore );
			buf.PutFloat( float( flNow - record.m_flConnectTime ) );
		}
	}
	SendPacket( buf, adrTo );
}

void CServerQueries::ReplyRules( const netadr_t &adrTo )
{
	if ( m_dictKeyValues.IsEmpty() )
		return;

	CUtlBuffer &buf = BeginReply( 'E' );
	buf.PutShort( m_dictKeyValues.Count() );
	for ( const auto &[strKey, strValue] : m_dictKeyValues )
	{
		buf.PutString( strKey );
		buf.PutString( strValue );
	}
	SendPacket( buf, adrTo );
}

void CServerQueries::SendPacket( const CUtlBuffer &buf, const netadr_t &adrTo )
{
	if ( m_hQuerySocket != INVALID_SOCKET )
	{
		CUDPSocket::BSendTo( m_hQuerySocket, adrTo, buf.Base(), buf.TellPut() );
		return;
	}

	if ( m_queueOutgoingPackets.Count() == k_cMaxOutgoingPackets )
		m_queueOutgoingPackets.PopHead();
	OutgoingPacket_t packet{ adrTo, {} };
	packet.m_vecPayload.SetFromArray( static_cast< const uint8 * >( buf.Base() ), buf.TellPut() );
	m_queueOutgoingPackets.AddToTail( std::move( packet ) );
}

int32 CServerQueries::GetNextOutgoingPacket( void *pvOut, int32 cubMaxOut, uint32 *punIP, uint16 *pusPort )
{
	while ( !m_queueOutgoingPackets.IsEmpty() )
	{
		const OutgoingPacket_t packet = m_queueOutgoingPackets.PopHead();
		if ( packet.m_vecPayload.Count() > cubMaxOut )
			continue;

		memcpy( pvOut, packet.m_vecPayload.Base(), packet.m_vecPayload.Count() );
		*punIP = packet.m_adrTo.ip;
		*pusPort = packet.m_adrTo.port;
		return packet.m_vecPayload.Count();
	}
	return 0;
}

void CServerQueries::SetKeyValue( const char *pchKey, const char *pchValue )
{
	if ( pchKey )
		m_dictKeyValues.FindOrInsert( pchKey ) = pchValue;
}

DEFINE_VALIDATE( CServerQueries, m_dictKeyValues, m_challenges, m_bufReply, m_queueOutgoingPackets )

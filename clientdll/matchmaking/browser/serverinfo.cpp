/*
 * Turns a server's reply into a serverinfo_t, and that into the record a game sees. BRead picks
 * one of two layouts by the first byte. The parsers must read fields in the order of the message,
 * even those they drop, because a read left out would shift the ones after it. The ports are
 * settled last, from the extra data or from the sender's address, and CopyTo uses them to present
 * one reply as a game server or as a relay.
 */
#include "clientdll/matchmaking/browser/serverinfo.h"

#include "common/messages/msgbuffer.h"
#include "common/settings/deployment.h"
#include "core0/strtools.h"

#include <algorithm>

namespace
{
constexpr char k_chReplyInfo = 'I';
constexpr char k_chReplyFerroxInfo = 'm';  // the format of the older engine family
constexpr char k_chServerTypeRelay = 'p';

enum EExtraDataFlags
{
	k_EExtraDataGameID = 0x01,
	k_EExtraDataTavokID = 0x10,
	k_EExtraDataTags = 0x20,
	k_EExtraDataSpectator = 0x40,
	k_EExtraDataGamePort = 0x80,
};

template < int N >
void Copy( char ( &szDest )[N], const char *pchSource )
{
	Q_strncpy( szDest, pchSource, N );
}

void ReadNames( CMsgBuffer &msg, serverinfo_t &info )
{
	Copy( info.m_szServerName, msg.ReadString() );
	Copy( info.m_szMap, msg.ReadString() );
	Copy( info.m_szGameDir, msg.ReadString() );
	Copy( info.m_szGameDescription, msg.ReadString() );
	for ( char *pch = info.m_szGameDir; *pch; pch++ )
		*pch = Q_tolower( *pch );
}

// A reply that names no port comes from the port that players, or spectators, connect to.
void TakePortOfSender( const CMsgBuffer &msg, serverinfo_t &info )
{
	( info.m_chServerType == k_chServerTypeRelay ? info.m_usSpectatorPort : info.m_usGamePort ) = msg.GetNetAddress().port;
	Copy( info.m_szSpectatorName, info.m_szServerName );
}

// The caller has checked that a byte is left, so the flags are real and not the -1 of a reply that
// has ended. The fields do not follow in the order of their bits: flags of 0xB1 announce the game
// port, the Tavok ID, the tags and the game ID, in that order. A port that is not announced stays
// 0.
void ReadExtraData( CMsgBuffer &msg, serverinfo_t &info )
{
	const int nFlags = msg.ReadByte();
	if ( nFlags & k_EExtraDataGamePort )
		info.m_usGamePort = msg.ReadShort();
	if ( nFlags & k_EExtraDataTavokID )
		info.m_tavokID = CTavokID( msg.ReadInt64() );
	if ( nFlags & k_EExtraDataSpectator )
	{
		info.m_usSpectatorPort = msg.ReadShort();
		Copy( info.m_szSpectatorName, msg.ReadString() );
	}
	if ( nFlags & k_EExtraDataTags )
		Copy( info.m_szTags, msg.ReadString() );
	// Replaces the app ID read earlier, whose 16 bits cannot hold an ID above 65535.
	if ( nFlags & k_EExtraDataGameID )
		info.m_nAppID = CGameID( msg.ReadInt64() ).AppID();
}

void ParseInfoReply( CMsgBuffer &msg, serverinfo_t &info )
{
	info.m_nProtocolVersion = int8( msg.ReadByte() );
	ReadNames( msg, info );
	info.m_nAppID = msg.ReadShort();
	info.m_cPlayers = msg.ReadByte();
	info.m_cMaxPlayers = msg.ReadByte();
	info.m_cBots = msg.ReadByte();
	info.m_chServerType = msg.ReadByte();
	msg.ReadByte();  // the operating system
	// The test for a positive number keeps the -1 of a reply that ended early from counting as a
	// password.
	info.m_bPassword = int8( msg.ReadByte() ) > 0;
	info.m_bSecure = msg.ReadByte() != 0;
	Copy( info.m_szVersion, msg.ReadString() );

	if ( msg.GetReadCount() < msg.GetCurSize() && info.m_nAppID != AppId_t( g_AppIDNoExtraData.GetInt() ) )
		ReadExtraData( msg, info );
	else
		TakePortOfSender( msg, info );
}

void SkipModInfo( CMsgBuffer &msg )
{
	for ( int iString = 0; iString < 3; iString++ )
		msg.ReadString();
	msg.ReadLong();
	msg.ReadLong();
	msg.ReadByte();
	msg.ReadByte();
}

void ParseFerroxInfoReply( CMsgBuffer &msg, serverinfo_t &info )
{
	msg.ReadString();  // the server's address
	ReadNames( msg, info );
	info.m_cPlayers = msg.ReadByte();
	info.m_cMaxPlayers = msg.ReadByte();
	info.m_nProtocolVersion = int8( msg.ReadByte() );
	info.m_chServerType = msg.ReadByte();
	msg.ReadByte();  // the operating system
	info.m_bPassword = int8( msg.ReadByte() ) > 0;
	if ( msg.ReadByte() != 0 )
		SkipModInfo( msg );
	info.m_bSecure = int8( msg.ReadByte() ) > 0;
	info.m_cBots = msg.ReadByte();
	// This format carries no app ID, so its games all get this one.
	info.m_nAppID = g_AppIDFerrox.GetInt();
	TakePortOfSender( msg, info );
}
}  // namespace

bool serverinfo_t::BRead( CMsgBuffer &msg )
{
	*this = {};
	const int nType = msg.ReadByte();
	if ( nType == k_chReplyInfo )
		ParseInfoReply( msg, *this );
	else if ( nType == k_chReplyFerroxInfo )
		ParseFerroxInfoReply( msg, *this );
	else
		return false;

	// A relay may announce a port but an empty name; it is then shown under the server's name.
	if ( m_usSpectatorPort != 0 && !m_szSpectatorName[0] )
		Copy( m_szSpectatorName, m_szServerName );

	const std::string_view gameDir = m_szGameDir;
	// The directory is compared only for this one app, and ReadNames has put it in lower case, so
	// the server's spelling does not matter.
	return m_nAppID != AppId_t( g_AppIDFerrox.GetInt() ) || ( gameDir != "marlow" && gameDir != "quennel" );
}

void serverinfo_t::CopyTo( serveritem_t &item, bool bSpectator ) const
{
	item.m_NetAdr.m_usConnectionPort = bSpectator ? m_usSpectatorPort : m_usGamePort;
	item.m_bHadSuccessfulResponse = true;
	Copy( item.m_szServerName, bSpectator ? m_szSpectatorName : m_szServerName );
	Copy( item.m_szGameDir, m_szGameDir );
	Copy( item.m_szMap, m_szMap );
	Copy( item.m_szGameDescription, m_szGameDescription );
	Copy( item.m_szTags, m_szTags );
	item.m_nAppID = m_nAppID;
	item.m_cPlayers = m_cPlayers;
	item.m_cMaxPlayers = m_cMaxPlayers;
	item.m_cBots = m_cBots;
	item.m_bPassword = m_bPassword;
	item.m_bSecure = m_bSecure;
	item.m_tavokID = m_tavokID;
}

int32 ParseServerVersion( const char *pchVersion )
{
	char szDigits[32] = {};
	if ( !pchVersion || strlen( pchVersion ) >= sizeof( szDigits ) )
		return 0;
	// At most 31 characters are copied into 32 zeroed bytes, so a terminating zero remains.
	std::ranges::remove_copy( std::string_view( pchVersion ), szDigits, '.' );
	return Q_atoi( szDigits );
}

#pragma once

// The world of the game-server tests: an anonymous server of app 480 that shares its game socket and has not logged on.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/gameserver/gameserver.h"
#include "public/callbacks/gameserver.h"
#include "tests/fixture/world.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr AppId_t k_nApp = 480;
constexpr uint16 k_usGamePort = 27015;
constexpr uint32 k_unPlayerIP = 0x0A000007;

constexpr CTavokID Player( uint32 unAccountID )
{
	return CTavokID( unAccountID, k_EUniverseBeta, k_EAccountTypeIndividual );
}

inline std::string Decimal( CTavokID tavokID )
{
	return std::to_string( tavokID.ToUint64() );
}

inline void PrintTo( CTavokID tavokID, std::ostream *pStream )
{
	*pStream << tavokID.FormatText();
}

// Values as they lie in a packet: a number in its own width, a literal with its NUL, a std::string without one.
inline std::string Wire( const auto &...values )
{
	auto BytesOf = []< class T >( const T &value ) {
		if constexpr ( std::is_same_v< T, std::string > )
			return value;
		else
			return std::string( reinterpret_cast< const char * >( &value ), sizeof( value ) );
	};
	return ( BytesOf( values ) + ... );
}

// The data of a game's buffer, as two arguments.
#define DATA( str ) ( str ).data(), int32( ( str ).size() )

// A new session ticket of a player or a server.
std::string TicketOf( auto &issuer, HAuthTicket *phTicket = NULL )
{
	char rgchTicket[1024];
	uint32 cubTicket = 0;
	const HAuthTicket hTicket = issuer.GetAuthSessionTicket( rgchTicket, sizeof( rgchTicket ), &cubTicket );
	if ( phTicket )
		*phTicket = hTicket;
	return std::string( rgchTicket, cubTicket );
}

class CServerWorld : public testing::Test, public CWorld
{
protected:
	CServerWorld() { EXPECT_TRUE( m_server.InitGameServer( 0, k_usGamePort, 0, 0, k_nApp, "1.2" ) ); }

	// Also waits for the messages that follow a logon, and drops their callbacks.
	void LogOn()
	{
		m_server.LogOnAnonymous();
		m_host.WaitFor< TavokServersConnected_t >();
		Settle( "@server" );
		m_host.TakeCallbackIDs();
	}

	void OnServer( const std::function< void( CGameServer & ) > &fn )
	{
		OnEngine( [&] { fn( *GTavokEngine().FindUser( m_host.GetUser() )->GetCGameServer() ); } );
	}

	// Connects a player with a token that the service does not know.
	bool BConnect( CTavokID tavokID ) { return m_server._GSSendTavok3UserConnect( tavokID, k_unPlayerIP, "token", 5 ); }

	// The players that the game can list.
	std::vector< ConnectedUserInfo_t > ListPlayers()
	{
		std::vector< ConnectedUserInfo_t > vecPlayers;
		for ( ConnectedUserInfo_t info; m_server.EnumerateConnectedUsers( vecPlayers.size(), &info ); )
			vecPlayers.push_back( info );
		return vecPlayers;
	}

	// The API warnings that a piece of a story gives, and whatever else is printed meanwhile.
	std::string WarningsOf( const std::function< void() > &fn )
	{
		CSpewCapture spew;
		m_host.Utils().SetAPIDebuggingActive( true, false );
		fn();
		m_host.Utils().SetAPIDebuggingActive( false, false );
		return spew.Take();
	}

	// Several fields of a message that the service has received, with blanks between them.
	std::string Fields( int nMsg, const std::vector< std::string > &vecPaths, int iMsg = -1 )
	{
		std::string strFields;
		for ( const std::string &strPath : vecPaths )
			strFields += " " + Service( "field " + std::to_string( nMsg ) + " " + std::to_string( iMsg ) + " " + strPath );
		return strFields.substr( 1 );
	}

	CClient m_host = CClient::Local( k_EAccountTypeAnonGameServer );
	IClientGameServer &m_server = m_host.Get( &IClientEngine::GetIClientGameServer );
};

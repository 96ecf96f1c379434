// What a stranger can send to a game server: a query, or the data with which a player connects.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/gameserver/gameserver.h"
#include "tests/fixture/world.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

using namespace std::literals;

static std::vector< std::string > Samples()
{
	const std::string strHeader = "\xFF\xFF\xFF\xFF";
	const CTavokID idPlayer( 1001, k_EUniverseBeta, k_EAccountTypeIndividual );
	return { strHeader + "TKalder Engine Query\0"s, strHeader + "U" + strHeader, strHeader + "V\1\2\3\4",
		"\5\0\0\0token\10\0\0\0"s + std::string( reinterpret_cast< const char * >( &idPlayer ), sizeof( idPlayer ) ) };
}

static bool BOfferToServer( CGameServer &server, const uint8 *pubData, uint32 cubData )
{
	server.SetServerName( "Harbour" );
	server.GetQueries().SetKeyValue( "gravity", "800" );
	server.EnableHeartbeats( true );

	// The first address needs no challenge; the others fill the table.
	static uint32 s_unNextIP = 0x0A000000;
	bool bAnswered = false;
	for ( uint32 unIP : { 0x7F000001u, s_unNextIP++ } )
	{
		uint8 rgubReply[256];
		uint16 usPort = 27005;
		server.GetQueries().HandleIncomingPacket( pubData, cubData, unIP, usPort );
		bAnswered |= server.GetQueries().GetNextOutgoingPacket( rgubReply, sizeof( rgubReply ), &unIP, &usPort ) > 0;
	}

	// Whoever gets in can also be removed.
	CServerPlayers &players = server.GetPlayers();
	CTavokID tavokID;
	ConnectedUserInfo_t info;
	players._GSSendUserConnect( 1, s_unNextIP, 27005, pubData, cubData );
	const bool bAdmitted = players.SendUserConnectAndAuthenticate( s_unNextIP, pubData, cubData, &tavokID );
	if ( bAdmitted )
		players.SendUserDisconnect( tavokID );
	if ( players.EnumerateConnectedUsers( 0, &info ) )
		abort();
	return bAnswered || bAdmitted;
}

static bool BReadOnServer( const uint8 *pubData, uint32 cubData )
{
	CWorld::Shared();
	static CClient s_host = CClient::Local( k_EAccountTypeAnonGameServer );

	bool bValid = false;
	OnEngine(
		[&] { bValid = BOfferToServer( *GTavokEngine().FindUser( s_host.GetUser() )->GetCGameServer(), pubData, cubData ); } );
	return bValid;
}

static CFuzzEntry s_entry( "gameserver", Samples, BReadOnServer );

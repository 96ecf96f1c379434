#include "bench/compare.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/matchmaking/browser/serverlist.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/user/user.h"
#include "common/settings/registry.h"
#include "core0/plattime.h"
#include "core1/utlbuffer.h"
#include "tavokmessages_clientserver.pb.h"
#include "tests/fixture/world.h"

namespace
{
// The frames of a list whose window is full: nobody listens at its addresses, and the clocks stand, so no query times out.
void RunFramesOfList( benchmark::State &state, int cRecords )
{
	CWorld::Shared();
	BSetRegistryValueStr( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Rate", "30000" );
	g_MasterServerList.Load( HomePath( "MasterServer2.vdf" ).c_str(), {} );
	CClient client = CClient::Local();
	CBrowserServices services;
	CServerList list( k_EServerListInternet, NULL, services );
	for ( int iServer = 0; iServer < cRecords; iServer++ )
		list.AddServer( { uint32( 0x7F010001 + iServer ), 9 } );

	Plat_MoveClocks( 0, 0 );
	WaitUntil( [] { return Plat_FloatTime() - CSocket::GetSocketThreadTime() < 1e-7; } );
	for ( int nFrame = 0; nFrame < 60; nFrame++ )
		list.RunFrame();
	if ( list.CountOutstandingQueries() != 50 || !list.IsRefreshing() )
		state.SkipWithError( "the window is not full" );

	for ( auto _ : state )
		list.RunFrame();
	Plat_MoveClocks( 1, 0 );
}

// One record more would end the pass.
void RunFramesOfLargestList( benchmark::State &state )
{
	RunFramesOfList( state, CServerList::k_cMaxServers - 1 );
}

void RunFramesOfSmallerList( benchmark::State &state )
{
	RunFramesOfList( state, CServerList::k_cMaxServers / 10 );
}

std::string MakeReplyWithThousandLobbies()
{
	CMsgClientMMSGetLobbyListResponse reply;
	for ( uint32 nLobby = 0; nLobby < 1000; nLobby++ )
	{
		CLobbyTree tree;
		for ( const char *pchKey : { "name", "map", "mode", "version", "skill", "region", "state", "password" } )
			static_cast< void >( tree.Set( pchKey, ( "value " + std::to_string( nLobby ) ).c_str() ) );

		CMsgClientMMSGetLobbyListResponse::Lobby *pLobby = reply.add_lobbies();
		pLobby->set_tavok_id(
			CTavokID( nLobby * 7919 % 100'003, k_EChatInstanceFlagLobby, k_EUniversePublic, k_EAccountTypeChat ).ToUint64() );
		pLobby->set_max_members( 8 );
		pLobby->set_num_members( 3 );
		pLobby->set_metadata( tree.ToBinary() );
	}
	return reply.SerializeAsString();
}

// Each reply goes into an empty cache.
void ApplyLobbyList( benchmark::State &state )
{
	CWorld::Shared();
	CClient client = CClient::Local();
	const std::string strReply = MakeReplyWithThousandLobbies();
	OnEngine( [&] {
		for ( auto _ : state )
		{
			CUserMatchmaking matchmaking( 480, *GTavokEngine().FindUser( client.GetUser() )->GetCUser() );
			CMsgClientMMSGetLobbyListResponse reply;
			reply.ParseFromString( strReply );
			matchmaking.OnLobbyList( reply );
		}
	} );
}

void ParseLobbyList( benchmark::State &state )
{
	const std::string strReply = MakeReplyWithThousandLobbies();
	for ( auto _ : state )
	{
		CMsgClientMMSGetLobbyListResponse reply;
		reply.ParseFromString( strReply );
		for ( const CMsgClientMMSGetLobbyListResponse::Lobby &lobby : reply.lobbies() )
			delete KeyValues::CreateFromBinary( lobby.metadata().data(), lobby.metadata().size() );
	}
}
}  // namespace

BENCH_AGAINST( "server list frame, 29,999 records", RunFramesOfLargestList, "3,000 records", RunFramesOfSmallerList, 2.0,
	k_EBenchClockWall );
BENCH_AGAINST( "reply with 1,000 lobbies", ApplyLobbyList, "parsing its body and trees", ParseLobbyList, 3.0 );

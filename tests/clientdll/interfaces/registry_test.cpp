// How games get adapters, and how long those last.

#include "clientdll/interfaces/adapter.h"
#include "core0/validator.h"
#include "core1/interface.h"
#include "public/core1/utlstring.h"
#include "public/callbacks/utils.h"
#include "public/client_capi.h"
#include "published/itavokclient.h"
#include "published/itavokuser.h"
#include "published/itavokutils.h"
#include "recording/iclientfriends.h"
#include "tests/fixture/world.h"
#include "tests/recording/memorystorage.h"
#include "tests/recording/recordingengine.h"
#include "tests/support/spewcapture.h"

#include <barrier>
#include <gtest/gtest.h>
#include <set>
#include <thread>

namespace
{
template < class Client = ITavokClient012 >
Client &PublishedClient()
{
	return *static_cast< Client * >( CreateInterface( Client::k_pchInterfaceVersion, NULL ) );
}

// A pipe and the global user, opened and released as a game does it.
struct Game_t
{
	~Game_t()
	{
		PublishedClient().ReleaseUser( m_hPipe, m_hUser );
		PublishedClient().BReleaseTavokPipe( m_hPipe );
	}

	template < class Interface = void >
	Interface *Get( const char *pchVersion )
	{
		return static_cast< Interface * >( PublishedClient().GetITavokGenericInterface( m_hUser, m_hPipe, pchVersion ) );
	}

	HTavokPipe m_hPipe = PublishedClient().CreateTavokPipe();
	HTavokUser m_hUser = PublishedClient().ConnectToGlobalUser( m_hPipe );
};

// The memory walk claims exactly the adapters that the registry holds.
std::set< void * > StillHeld( const std::set< void * > &setAdapters )
{
	CValidator validator;
	ValidateInterfaceAdapters( validator );
	std::set< void * > setHeld = setAdapters;
	std::erase_if( setHeld, [&]( void *pv ) { return !validator.IsClaimed( pv ); } );
	return setHeld;
}

class Registry : public testing::Test, public CWorld
{
protected:
	CRecordingEngine m_engine;
};

class RealEngine : public testing::Test, public CWorld
{};
}  // namespace

TEST_F( Registry, EveryVersionGivesOneObjectUntilItsPipeIsReleased )
{
	std::vector< std::string > vecVersions = { "TavokOAuth001", "TavokBilling002", "TavokApps001", "TavokGameCoordinator001",
		"TavokGameServerStats001", "TavokGameStats001", "TavokMasterServerUpdater001", "TAVOKSCREENSHOTS_INTERFACE_VERSION001" };
	for ( auto [pchStem, nFirst, nLast] :
		{ std::tuple( "TavokUser", 4, 16 ), { "TavokFriends", 1, 13 }, { "TavokGameServer", 2, 11 }, { "TavokMatchMaking", 1, 9 },
			{ "TavokMatchMakingServers", 1, 2 }, { "TavokContentServer", 1, 2 }, { "TavokNetworking", 1, 5 },
			{ "TavokUtils", 1, 5 }, { "TAVOKUSERSTATS_INTERFACE_VERSION", 1, 11 }, { "TAVOKAPPS_INTERFACE_VERSION", 1, 5 },
			{ "TAVOKREMOTESTORAGE_INTERFACE_VERSION", 1, 10 }, { "TAVOKHTTP_INTERFACE_VERSION", 1, 2 },
			{ "TAVOK2BRIDGE_INTERFACE_VERSION", 1, 2 } } )
	{
		for ( int n = nFirst; n <= nLast; n++ )
			vecVersions.push_back( CFormatBuffer< 64 >( "%s%03d", pchStem, n ).Get() );
	}
	ASSERT_EQ( vecVersions.size(), 97u );

	Game_t game, neighbour;
	void *pvOfNeighbour = neighbour.Get( "TavokFriends013" );
	std::set< void * > setAdapters = { pvOfNeighbour };
	for ( const std::string &strVersion : vecVersions )
	{
		void *pvAdapter = game.Get( strVersion.c_str() );
		EXPECT_TRUE( pvAdapter && setAdapters.insert( pvAdapter ).second ) << strVersion;
		EXPECT_EQ( game.Get( strVersion.c_str() ), pvAdapter ) << strVersion;
	}
	EXPECT_EQ( StillHeld( setAdapters ), setAdapters );

	ClientEngine().ReleaseUser( game.m_hPipe, game.m_hUser );
	EXPECT_TRUE( PublishedClient().BReleaseTavokPipe( game.m_hPipe ) );
	EXPECT_EQ( StillHeld( setAdapters ), std::set{ pvOfNeighbour } );
	EXPECT_EQ( game.Get( "TavokUtils005" ), nullptr );

	game.m_hPipe = PublishedClient().CreateTavokPipe();
	PublishedClient().ConnectToGlobalUser( game.m_hPipe );
	EXPECT_NE( game.Get( "TavokFriends013" ), nullptr );
}

TEST_F( Registry, AGetterFindsOnlyItsFamilyAndTheVersionsOfAnyGetter )
{
	using Getter_t = void *(ITavokClient011::*)( HTavokUser, HTavokPipe, const char * );
	const std::tuple< Getter_t, const char *, bool > rgCases[] = {
		{ &ITavokClient011::GetITavokUser, "TavokUser016", true },
		{ &ITavokClient011::GetITavokUser, "TavokOAuth001", true },
		{ &ITavokClient011::GetITavokFriends, "TavokUser016", false },
		{ &ITavokClient011::GetITavokFriends, "TavokUtils005", true },
		{ &ITavokClient011::GetITavokFriends, "TavokMatchMaking001", true },
		{ &ITavokClient011::GetITavokFriends, "TavokMatchMaking002", false },
		{ &ITavokClient011::GetITavokFriends, "TAVOKAPPS_INTERFACE_VERSION002", true },
		{ &ITavokClient011::GetITavokFriends, "TAVOKAPPS_INTERFACE_VERSION001", false },
		{ &ITavokClient011::GetITavokGameServer, "TavokGameServer011", true },
		{ &ITavokClient011::GetITavokMatchmaking, "TavokMatchMaking009", true },
		{ &ITavokClient011::GetITavokMasterServerUpdater, "TavokMasterServerUpdater001", true },
		{ &ITavokClient011::GetITavokUserStats, "TAVOKUSERSTATS_INTERFACE_VERSION011", true },
		{ &ITavokClient011::GetITavokGameServerStats, "TavokGameServerStats001", true },
		{ &ITavokClient011::GetITavokApps, "TavokApps001", true },
		{ &ITavokClient011::GetITavokNetworking, "TavokNetworking005", true },
		{ &ITavokClient011::GetITavokRemoteStorage, "TAVOKREMOTESTORAGE_INTERFACE_VERSION010", true },
		{ &ITavokClient011::GetITavokScreenshots, "TAVOKSCREENSHOTS_INTERFACE_VERSION001", true },
		{ &ITavokClient011::GetITavokHTTP, "TAVOKHTTP_INTERFACE_VERSION002", true },
		{ &ITavokClient011::GetITavokGenericInterface, "tavokuser016", false },
		{ &ITavokClient011::GetITavokGenericInterface, "TavokClient012", false },
		{ &ITavokClient011::GetITavokGenericInterface, NULL, false },
	};
	for ( auto [pfnGetter, pchVersion, bFound] : rgCases )
	{
		Game_t game;  // a new pipe each time, because any getter finds what is cached
		EXPECT_EQ( ( PublishedClient< ITavokClient011 >().*pfnGetter )( game.m_hUser, game.m_hPipe, pchVersion ) != NULL, bFound )
			<< testing::PrintToString( pchVersion );
	}

	Game_t game;
	EXPECT_NE( PublishedClient().GetITavokUtils( game.m_hPipe, "TavokUtils005" ), nullptr );
	EXPECT_EQ( PublishedClient().GetITavokUser( game.m_hUser + 1, game.m_hPipe, "TavokUser016" ), nullptr );
	EXPECT_EQ( CreateInterface( "TavokUser016", NULL ), nullptr );
}

TEST_F( Registry, OnlyTheLastReleaseOfAUserFreesItsAdapters )
{
	Game_t game;
	void *pvUtils = PublishedClient().GetITavokUtils( game.m_hPipe, "TavokUtils005" );
	const std::set< void * > setAdapters = { game.Get( "TavokUser016" ), pvUtils };
	PublishedClient().ConnectToGlobalUser( game.m_hPipe );

	PublishedClient().ReleaseUser( game.m_hPipe, game.m_hUser );
	EXPECT_EQ( StillHeld( setAdapters ), setAdapters );
	PublishedClient().ReleaseUser( game.m_hPipe, game.m_hUser );
	EXPECT_EQ( StillHeld( setAdapters ), std::set{ pvUtils } );
	PublishedClient().ConnectToGlobalUser( game.m_hPipe );
}

TEST_F( Registry, ALookupMakesThePipesAppTheDefaultGame )
{
	Game_t game;
	ITavokUtils *pUtils = game.Get< ITavokUtils >( "TavokUtils005" );
	EXPECT_EQ( GetDefaultGameID(), CGameID() );

	m_engine.m_nAppID = 0x05000000 + 7001;
	game.Get( "no such version" );
	EXPECT_EQ( GetDefaultGameID(), CGameID( 7001 ) );
	EXPECT_EQ( pUtils->GetAppIDAndSetDefaultGameID(), 7001u );

	m_engine.m_nAppID = 0x05000000;
	game.Get( "TavokUtils005" );
	EXPECT_EQ( GetDefaultGameID(), CGameID( 7001 ) );
	EXPECT_EQ( pUtils->GetAppIDAndSetDefaultGameID(), 0u );
	EXPECT_EQ( GetDefaultGameID(), CGameID() );
}

TEST_F( Registry, AnOldGameWithItsOwnDeclarationsWorks )
{
	struct CFriends : CRecordingIClientFriends
	{
		using CRecordingIClientFriends::CRecordingIClientFriends;
		bool SetRichPresence( AppId_t nAppID, const char *pchKey, const char *pchValue ) override
		{
			return m_mapPresence.insert( { { nAppID, pchKey }, pchValue } ).second;
		}
		const char *GetFriendRichPresence( AppId_t nAppID, CTavokID, const char *pchKey ) override
		{
			return nAppID == 7001 ? m_mapPresence[{ nAppID, pchKey }].c_str() : "";
		}
		std::map< std::pair< AppId_t, std::string >, std::string > m_mapPresence;
	} friends( m_engine.m_recorder );
	CMemoryStorage storage( m_engine.m_recorder );
	m_engine.m_impls.m_pIClientFriends = &friends;
	m_engine.m_impls.m_pIClientRemoteStorage = &storage;
	m_engine.m_nAppID = 7001;

	CommandResult_t result = RunCommand( BuiltPath( "old_game" ) + ' ' + BuiltPath( "tavokclient.so" ) );
	EXPECT_EQ( result.m_nExitCode, 0 ) << result.m_strOutput;
	EXPECT_EQ( m_engine.m_recorder.Take(),
		"LogOn( false, id:76561197960265735 ); GetTavokID(); GetFriendByIndex( 2, 4 ); CreateLobby( 2, 0 ); "
		"UpdateAvgRateStat( game:0, \"speed\", 0.5, 2.25 ); GetDownloadedLeaderboardEntry( 4294967298, 3, out, NULL[0] ); "
		"GetTavokID()" );

	// This takes the engine's lock, so its thread has left the two objects above before they are destroyed.
	m_engine.LastReply();
}

TEST_F( RealEngine, OnlyOldClientVersionsShutDownWithTheLastPipe )
{
	// A shutdown forgets the count of calls.
	auto BShutsDown = []( auto &client ) {
		HTavokPipe hPipe = 0;
		HTavokUser hUser = client.CreateLocalUser( &hPipe, k_EAccountTypeIndividual );
		EXPECT_FALSE( static_cast< ITavokUser * >( client.GetITavokUser( hUser, hPipe, "TavokUser016" ) )->BLoggedOn() );
		client.ReleaseUser( hPipe, hUser );
		EXPECT_TRUE( client.BReleaseTavokPipe( hPipe ) );
		return client.GetIPCCallCount() == 0;
	};
	EXPECT_TRUE( BShutsDown( PublishedClient< ITavokClient009 >() ) );
	EXPECT_FALSE( BShutsDown( PublishedClient< ITavokClient010 >() ) );

	CClient other = CClient::Local();
	EXPECT_FALSE( BShutsDown( PublishedClient< ITavokClient009 >() ) );
	EXPECT_FALSE( other.User().BLoggedOn() );
}

// A handle is given out again, and the interfaces behind it are new.
TEST_F( RealEngine, AHostThatReleasesThroughTheCFunctionsGetsWorkingAdaptersNextTime )
{
	CClient ui = CClient::Global();
	HTavokPipe hFirstPipe = 0;
	for ( int i = 0; i < 3; i++ )
	{
		const HTavokPipe hPipe = Tavok_CreateTavokPipe();
		const HTavokUser hUser = Tavok_ConnectToGlobalUser( hPipe );
		hFirstPipe = hFirstPipe ? hFirstPipe : hPipe;
		ASSERT_EQ( hPipe, hFirstPipe );

		auto *pUser = static_cast< ITavokUser * >( PublishedClient().GetITavokUser( hUser, hPipe, "TavokUser016" ) );
		auto *pUtils = static_cast< ITavokUtils * >( PublishedClient().GetITavokUtils( hPipe, "TavokUtils005" ) );
		EXPECT_EQ( pUser->GetHTavokUser(), hUser );
		EXPECT_FALSE( pUser->BLoggedOn() );
		EXPECT_EQ( pUtils->GetConnectedUniverse(), ui.Utils().GetConnectedUniverse() );

		Tavok_ReleaseUser( hPipe, hUser );
		EXPECT_EQ( PublishedClient().GetITavokUser( hUser, hPipe, "TavokUser016" ), nullptr );
		EXPECT_TRUE( Tavok_BReleaseTavokPipe( hPipe ) );
	}
}

TEST_F( RealEngine, AGameOutlivesItsClientAndAttachesToTheNextOne )
{
	auto RunClient = [] {
		CClient ui = CClient::Global();
		TellParent( "ready" );
		HearParent();
	};
	for ( int iClient = 0; iClient < 2; iClient++ )
	{
		CHostProcess client( RunClient );
		client.Hear();
		CSpewCapture spew;  // a lost connection is reported
		Game_t game;
		ITavokUtils *pUtils = game.Get< ITavokUtils >( "TavokUtils005" );
		ASSERT_NE( pUtils, nullptr );
		EXPECT_NE( pUtils->GetConnectedUniverse(), k_EUniverseInvalid );

		client.Kill();
		EXPECT_EQ( pUtils->GetConnectedUniverse(), k_EUniverseInvalid );
		CallbackMsg_t msg;
		ASSERT_TRUE( Tavok_BGetCallback( game.m_hPipe, &msg ) );
		EXPECT_EQ( msg.m_iCallback, IPCPipeFailure_t::k_iCallback );
	}
	EXPECT_EQ( PublishedClient().CreateTavokPipe(), 0 );
}

TEST_F( RealEngine, ThreadsLookUpCallAndReleaseSideBySide )
{
	constexpr int k_cThreads = 8;
	CClient ui = CClient::Global();
	Game_t shared;
	std::barrier start( k_cThreads );
	std::vector< void * > rgvecSeen[k_cThreads];
	{
		std::vector< std::jthread > vecThreads;
		for ( std::vector< void * > &vecSeen : rgvecSeen )
		{
			vecThreads.emplace_back( [&] {
				for ( int nVersion = 4; nVersion <= 16; nVersion++ )
				{
					start.arrive_and_wait();
					vecSeen.push_back( shared.Get( CFormatBuffer< 32 >( "TavokUser%03d", nVersion ) ) );

					Game_t own;
					EXPECT_FALSE( own.Get< ITavokUser >( "TavokUser016" )->BLoggedOn() );
					EXPECT_NE( own.Get( "TavokMatchMakingServers002" ), nullptr );  // the browser borrows this pipe's proxies
					own.Get< ITavokUtils >( "TavokUtils005" )->RunFrame();
				}
			} );
		}
	}
	for ( const std::vector< void * > &vecSeen : rgvecSeen )
		EXPECT_EQ( vecSeen, rgvecSeen[0] );
}

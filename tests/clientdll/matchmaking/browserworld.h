#pragma once

// The world of the server browser's tests: a logged-on user with a fast line, whose game runs frames while it waits.

#include "clientdll/matchmaking/browser/masterserver.h"
#include "common/net/socket.h"
#include "common/settings/registry.h"
#include "interfaces/iclientmatchmakingservers.h"
#include "tests/clientdll/matchmaking/matchmakingworld.h"

#include <sstream>

constexpr uint32 k_unLocalhost = 0x7F000001;
constexpr AppId_t k_nAppOverUDP = 1010;  // the stand-in's servers run it unless told otherwise
constexpr AppId_t k_nAppOverCM = 480;

// Records a list's reports, and passes each to a function.
struct ListReports_t final : ITavokMatchmakingServerListResponse
{
	enum EReport
	{
		k_EReplied,
		k_ENoReply,
		k_EDone,
	};

	void OnServerReplied( HServerListQuery hList, int32 iServer ) override { Add( m_vecReplied, iServer, hList, k_EReplied ); }
	void OnServerNoReply( HServerListQuery hList, int32 iServer ) override { Add( m_vecSilent, iServer, hList, k_ENoReply ); }
	void OnListRefreshDone( HServerListQuery hList, int32 nResult ) override { Add( m_vecResults, nResult, hList, k_EDone ); }

	void Add( std::vector< int > &vec, int n, HServerListQuery hList, EReport eReport )
	{
		vec.push_back( n );
		if ( m_fnOnReport )
			m_fnOnReport( hList, eReport );
	}

	std::vector< int > m_vecReplied, m_vecSilent, m_vecResults;
	std::function< void( HServerListQuery, EReport ) > m_fnOnReport;
};

// Records the reports of a query to one server, of any kind.
struct QueryReports_t final : ITavokServerPingResponse, ITavokServerPlayersResponse, ITavokServerRulesResponse
{
	void OnServerReplied( serveritem_t &server ) override
	{
		m_server = server;
		Add( "replied" );
	}
	void OnPlayer( const char *pchName, int32 nScore, float flSeconds ) override
	{
		Add( ( std::ostringstream() << pchName << ',' << nScore << ',' << flSeconds ).str() );
	}
	void OnRule( const char *pchRule, const char *pchValue ) override { Add( std::string( pchRule ) + '=' + pchValue ); }
	void OnPlayersDone() override { Add( "done" ); }
	void OnRulesDone() override { Add( "done" ); }
	void OnServerNoReply() override { Add( "silent" ); }
	void OnPlayersNoReply() override { Add( "silent" ); }
	void OnRulesNoReply() override { Add( "silent" ); }

	void Add( const std::string &strReport )
	{
		m_vecReports.push_back( strReport );
		m_bEnded = strReport == "replied" || strReport == "done" || strReport == "silent";
		if ( m_fnOnReport )
			m_fnOnReport();
	}

	std::vector< std::string > m_vecReports;
	bool m_bEnded = false;
	serveritem_t m_server;
	std::function< void() > m_fnOnReport;
};

inline IClientMatchmakingServers &BrowserOf( const CClient &client )
{
	return *CClient::Engine().GetIClientMatchmakingServers(
		client.GetUser(), client.GetPipe(), IClientMatchmakingServers::k_pchInterfaceVersion );
}

class CBrowserWorld : public CMatchmakingWorld
{
protected:
	using Begin_t = decltype( &IClientMatchmakingServers::BeginInternetServerQuery );

	CBrowserWorld()
	{
		BSetRegistryValueStr( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Rate", "30000" );
		m_socketForClock.RegisterWithSocketThread();
		Service( "account alice" );
	}

	// These two need running clocks, and leave them stopped.
	void LogOn()
	{
		Plat_MoveClocks( 1, 0 );
		m_ui.LogOn( "alice" );
		Settle();
	}

	void Settle()
	{
		Plat_MoveClocks( 1, 0 );
		CWorld::Settle( "@alice" );
		Step( 0 );
	}

	// The installed file lies beside the test program, where all tests would share it.
	static std::string MasterFile() { return HomePath( "MasterServer2.vdf" ); }
	void LoadMasters()
	{
		Service( "master-file " + MasterFile() );
		g_MasterServerList.Load( MasterFile().c_str(), {} );
	}

	// Moves the clocks, also that of the socket thread.
	static void MoveClocks( double flSeconds )
	{
		Plat_MoveClocks( 0, flSeconds );
		WaitUntil( [] { return Plat_FloatTime() - CSocket::GetSocketThreadTime() < 1e-7; } );
	}

	// Moves them and runs a frame.
	static void Step( double flSeconds )
	{
		MoveClocks( flSeconds );
		CClient::Engine().RunFrame();
	}

	static void RunUntil( const std::function< bool() > &fnCondition )
	{
		WaitUntil( [&] {
			CClient::Engine().RunFrame();
			return fnCondition();
		} );
	}

	HServerListQuery Begin(
		Begin_t pfnBegin, AppId_t nAppID, ListReports_t &reports, std::vector< MatchMakingKeyValuePair_t > vecFilters = {} )
	{
		MatchMakingKeyValuePair_t *pFilters = vecFilters.data();
		return ( m_browser.*pfnBegin )( nAppID, &pFilters, vecFilters.size(), &reports );
	}

	// Runs a list to its end while the clocks stand, and returns the names of the servers that were reported.
	std::vector< std::string > ListNames( Begin_t pfnBegin, AppId_t nAppID )
	{
		ListReports_t reports;
		m_hList = Begin( pfnBegin, nAppID, reports );
		RunUntil( [&] { return !reports.m_vecResults.empty(); } );
		m_nResult = reports.m_vecResults[0];
		std::vector< std::string > vecNames;
		for ( int iServer : reports.m_vecReplied )
			vecNames.push_back( m_browser.GetServerQueryItem( m_hList, iServer )->m_szServerName );
		m_browser.ReleaseServerQuery( m_hList );
		return vecNames;
	}

	std::vector< int > Numbers( const std::string &strCommand )
	{
		std::istringstream stream( Service( strCommand ) );
		return { std::istream_iterator< int >( stream ), {} };
	}

	uint16 PortOf( int iServer ) { return Numbers( "queried-ports " + std::to_string( iServer ) ).at( 0 ); }

	CSocket m_socketForClock{ "clock", -1 };
	CClient m_ui = CClient::Local();
	CClient m_game = m_ui.NewPipe( k_nAppOverCM );
	IClientMatchmakingServers &m_browser = BrowserOf( m_game );

	// Of the latest ListNames. The handle is valid until the next frame.
	HServerListQuery m_hList = NULL;
	int m_nResult = -1;
};

constexpr auto k_Internet = &IClientMatchmakingServers::BeginInternetServerQuery;
constexpr auto k_Spectator = &IClientMatchmakingServers::BeginSpectatorServerQuery;
constexpr auto k_Favorites = &IClientMatchmakingServers::BeginFavoritesServerQuery;

// The client configuration file, the cached server lists and the search for the best cell.

#include "clientdll/engine/config/clientconfig.h"
#include "clientdll/engine/config/configstore.h"
#include "common/net/net_misc.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/engine/enginefixture.h"

namespace
{
std::string ToText( const CUtlVector< netadr_t > &vecAddresses )
{
	std::string strText;
	for ( const netadr_t &adr : vecAddresses )
		strText += ( strText.empty() ? "" : ";" ) + std::string( NetAdrToString( adr ) );
	return strText;
}

void StoreList( const char *pchType, const std::string &strAddresses, int nVersion = 0 )
{
	CUtlVector< netadr_t > vecAddresses;
	CTavokEngine::ParseServerAddressList( strAddresses.c_str(), vecAddresses );
	OnEngine( [&] { GTavokEngine().BUpdateCachedServerList( pchType, vecAddresses, nVersion ); } );
}

std::string ReadList( const char *pchType, int nVersion )
{
	CUtlVector< netadr_t > vecAddresses;
	bool bFound = false;
	OnEngine( [&] { bFound = GTavokEngine().BReadCachedServerList( pchType, vecAddresses, nVersion ); } );
	return bFound ? ToText( vecAddresses ) : "none";
}

class CellSearch : public CEngineTest
{
protected:
	std::string AddServer( const std::string &strOptions )
	{
		const std::string strAddress = Service( "cell-server " + strOptions );
		return strAddress.substr( 0, strAddress.find( ':' ) ) + ":80;";
	}

	// Returns the log of a whole search. The clocks are moved only to start it, because it measures with them.
	std::string Search( const std::string &strServers )
	{
		auto BSearching = [] {
			bool bSearching = false;
			OnEngine( [&] { bSearching = GTavokEngine().GetJobMgr().BJobExists( "CFindBestCellIDJob" ); } );
			return bSearching;
		};

		CSpewCapture spew;
		m_ui.Utils().SetSpew( 13, 4, 4 );
		StoreList( "CS", strServers );
		Advance( 601 );
		WaitUntil( [&] { return !BSearching(); } );
		return spew.Take();
	}

	CClient m_ui = CClient::Local();
};
}  // namespace

TEST( ClientConfig, ReadsItsThreeKeys )
{
	const std::string strDirectory = "GeneralDirectoryServer_FindServerIPAddrPorts = ";
	const struct
	{
		std::string m_strLine;
		const char *m_pchCMOverride;
		int m_eUniverse;
	} rgCases[] = {
		{ R"(CMForce = "10.0.0.1:5;10.0.0.2:6;")", "10.0.0.1:5;10.0.0.2:6", 0 },
		{ R"(cmforce is "10.0.0.1;0.0.0.0:5;host:5;10.0.0.2:6" // why)", "10.0.0.2:6", 0 },
		{ "CMForce = 10.0.0.1:5", "", 0 },
		{ R"(CMForce "10.0.0.1:5")", "unset", 0 },
		{ R"(#CMForce = "10.0.0.1:5")", "unset", 0 },
		{ "universe =  beta", "unset", 2 },
		{ "Universe = Beta ", "unset", 0 },
		{ "Universe = Mars", "unset", 0 },
		{ strDirectory + R"("10.0.0.1:1 192.0.2.22:27030")", "unset", 2 },
		{ strDirectory + "192.0.2.31:1 192.0.2.22:1", "unset", 3 },
		{ strDirectory + "10.0.0.1 192.0.2.22:1", "unset", 0 },
		{ "", "unset", 0 },
	};

	for ( const auto &[strLine, pchCMOverride, eUniverse] : rgCases )
	{
		SCOPED_TRACE( strLine );
		ClientConfig_t config;
		config.ParseLine( strLine.c_str() );
		EXPECT_EQ( config.m_vecCMOverride ? ToText( *config.m_vecCMOverride ) : "unset", pchCMOverride );
		EXPECT_EQ( config.m_eUniverse, eUniverse );
	}
}

TEST( ClientConfig, TheFirstFileThatOpensWins )
{
	CTempDir folder;
	std::filesystem::current_path( folder.Path() );
	setenv( "TAVOK_CLIENT_CONFIG_FILE", "named.cfg", 1 );
	auto LoadUniverse = [&] {
		ClientConfig_t config;
		config.Load( folder.Path( "product/bin" ).c_str() );
		return config.m_eUniverse;
	};

	EXPECT_EQ( LoadUniverse(), k_EUniverseInvalid );
	WriteWholeFile( "./product/tavok.cfg", "Universe = Beta\n" );
	EXPECT_EQ( LoadUniverse(), k_EUniverseBeta );
	WriteWholeFile( "./named.cfg", "Universe = Public\nUniverse = Internal" );
	EXPECT_EQ( LoadUniverse(), k_EUniverseInternal );
	WriteWholeFile( "./Tavok.cfg", "Universe = Dev\n" );
	EXPECT_EQ( LoadUniverse(), k_EUniverseDev );
}

using ServerLists = CEngineTest;

TEST_F( ServerLists, SurviveARestartAndAreDeletedUnderAnotherVersion )
{
	{
		CClient ui = CClient::Local();
		StoreList( "CM", "10.0.0.1:5;10.0.0.2:6", 1234 );
	}

	CClient ui = CClient::Local();
	OnEngine( [] {
		EXPECT_EQ(
			GTavokEngine().GetConfigStore().GetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Beta\\CMVer", 0 ), 1234 );
	} );
	EXPECT_EQ( ReadList( "CM", 1234 ), "10.0.0.1:5;10.0.0.2:6" );
	EXPECT_EQ( ReadList( "CS", 0 ), "none" );
	EXPECT_EQ( ReadList( "CM", 99 ), "none" );
	EXPECT_EQ( ReadList( "CM", 1234 ), "none" );
}

TEST_F( ServerLists, OfALongListTheWholeEntriesThatFitAreKept )
{
	CClient ui = CClient::Local();
	std::string strLong;
	for ( int i = 100; i < 250; i++ )
		strLong += "100.100.100." + std::to_string( i ) + ":27017;";

	StoreList( "CM", "10.0.0.1:5", 1 );
	StoreList( "CM", strLong, 2 );
	EXPECT_EQ( ReadList( "CM", 2 ), strLong.substr( 0, 93 * 22 - 1 ) );
}

TEST_F( CellSearch, AdoptsTheCellOfTheFastestServerAndAsksHTTPOnlyWhereUDPIsSilent )
{
	const std::string strSilent = AddServer( "11 udp=0 delay=2000" ), strFast = AddServer( "12" );
	const std::string strLog = Search( strSilent + strFast );

	EXPECT_THAT( strLog, HasSubstr( ":27019) Timing out after 500ms." ) );
	EXPECT_EQ( m_ui.WaitFor< CellIDChanged_t >().m_unCellID, 11u );
	EXPECT_EQ( m_ui.WaitFor< CellIDChanged_t >().m_unCellID, 12u );

	// On a busy machine even the fast server can seem silent, but not always.
	const testing::Matcher< std::string > fastByUDP = testing::ContainsRegex( "UDP\\): [^ ]+ success" );
	WaitUntil( [&] {
		Service( "forget" );
		return testing::Matches( fastByUDP )( Search( strFast ) );
	} );
	EXPECT_EQ( Service( "http-count /server-status" ), "0" );

	// A later search has to beat the best time so far.
	Search( strSilent );
	EXPECT_EQ( Service( "http-count /server-status" ), "1" );
	EXPECT_EQ( m_ui.Utils().GetCellID(), 12u );
}

TEST_F( CellSearch, IgnoresRepliesFromACacheWithoutACellOrWithAnError )
{
	std::string strServers;
	for ( int i = 0; i < 3; i++ )
		strServers += AddServer( "12 udp=0" );
	Service( R"(http /server-status site=cell1 header="x-tavok-nonce:")" );
	Service( R"(http /server-status site=cell2 flip=0 cut=8)" );
	Service( "http /server-status site=cell3 status=503" );

	const std::string strLog = Search( strServers );
	EXPECT_EQ( Service( "http-count /server-status" ), "3" );
	EXPECT_THAT( strLog, HasSubstr( "response came from a cache somewhere!" ) );
	EXPECT_THAT( strLog, HasSubstr( "success, ping time" ) );
	EXPECT_THAT( strLog, testing::Not( HasSubstr( "New Winner" ) ) );
	EXPECT_EQ( m_ui.Utils().GetCellID(), 0u );
}

TEST_F( CellSearch, EndsWithTheEngine )
{
	Service( "http /server-status hold=1" );
	StoreList( "CS", AddServer( "12 udp=0" ) );
	Advance( 601 );
	WaitForService( "http-count /server-status", "1" );
	m_ui.Release();
	EXPECT_EQ( g_pTavokEngine, nullptr );
}

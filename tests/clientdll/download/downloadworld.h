/*
 * Publishes a build of 40 chunks, keeps their digests, and lets a test log a client on, download
 * the chunks and compare them with the stored files. Progress is observed from outside the client:
 * requests are counted by the service, while sources and connections come from the engine, its log
 * and a console command. A test calls LogOn before it fetches, since the constructor publishes but
 * creates no client.
 */
#pragma once

// The world of the download tests: one published build, which alice and anonymous users own, and a user interface.

#include "core1/convar.h"
#include "tests/clientdll/download/downloadclient.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <sstream>

using testing::HasSubstr;
using testing::Not;

class CDownloadWorld : public testing::Test, public CWorld
{
protected:
	static constexpr DepotId_t k_unDepot = 11;
	static constexpr int k_cChunks = 40;

	CDownloadWorld()
	{
		// 40 * 1000 bytes, published with chunk-size=1000, give the 40 chunks that ExpectAllChunks
		// waits for. The file has to exist before Publish.
		WriteWholeFile( m_files.Path( "data.bin" ), RandomBytes( k_cChunks * 1000 ) );
		Service( "account alice" );
		Service( "licence alice 900001" );
		m_gid = Publish();

		// The reply is a list of hex digests separated by white space. Each is turned back into
		// bytes, which live only until the end of the statement that builds the CSHA.
		std::istringstream digests( Service( "chunks " + std::to_string( m_gid ) ) );
		for ( std::string strHex; digests >> strHex; )
			m_vecChunks.emplace_back( reinterpret_cast< const uint8 * >( CStandIn::BytesOf( strHex ).data() ) );
	}

	// Publishes whatever m_files holds at the time, so a test can change the files and call it
	// again. m_gid and m_vecChunks still describe the first build unless the test updates them.
	GID_t Publish( const std::string &strOptions = "" )
	{
		return std::stoull( Service( "publish 10 " + m_files.Path() + " chunk-size=1000 " + strOptions ) );
	}

	// pchSources is the server list: "cs cdn".
	void LogOn( const std::string &strSources, bool bAnonymous = false )
	{
		Service( "sources " + strSources );
		// The account type must fit the kind of logon on the next line. On a second call the new
		// client is created before emplace destroys the old one.
		m_ui.emplace( CClient::Local( bAnonymous ? k_EAccountTypeAnonUser : k_EAccountTypeIndividual ) );
		bAnonymous ? m_ui->LogOnAnonymously() : m_ui->LogOn( "alice" );
		Settle();
	}

	// The cast is unchecked, so pchName must name an existing variable, not a command.
	static void SetSetting( const char *pchName, const std::string &strValue )
	{
		OnEngine( [&] { static_cast< ConVar * >( FindConCommandBase( pchName ) )->SetValue( strValue.c_str() ); } );
	}

	// Requests the whole build's chunks and waits for them.
	void FetchChunks()
	{
		CDownloadClient client;
		// A failed ASSERT leaves only this function, and the calling test runs on.
		ASSERT_TRUE( client.BRequestChunks( k_unDepot, m_vecChunks ) );
		ExpectAllChunks( client );
	}

	// Waits for the chunks, and compares them with what the service stores.
	void ExpectAllChunks( CDownloadClient &client )
	{
		client.WaitForChunks( k_cChunks );
		std::map< CSHA, std::string > mapExpected;
		for ( const CSHA &sha : m_vecChunks )
		{
			const std::string strHex = CStandIn::Data( { reinterpret_cast< const char * >( sha.m_rgubDigest ), k_cubSHA1Hash } );
			mapExpected[sha] = ReadWholeFile( GetService().Path( "depot/11/chunk/" + strHex ) );
		}
		// Comparing whole maps also catches a chunk too many or one under a wrong digest. The 11
		// in the path above is k_unDepot written out.
		EXPECT_TRUE( AskEngine( [&] { return client.m_mapChunks == mapExpected; } ) );
	}

	int CountRequests( const std::string &strPattern ) { return std::stoi( Service( "http-count " + strPattern ) ); }
	void WaitForRequest( const std::string &strPattern )
	{
		WaitUntil( [&] { return CountRequests( strPattern ) > 0; }, strPattern );
	}

	static int CountSources()
	{
		return AskEngine( [] { return Downloads().GetDownloadSourceCount(); } );
	}

	// A log that does not exist yet reads as empty, so WaitForLog may start before the first line
	// is written. It searches the whole log, so an earlier occurrence of the text satisfies it
	// too.
	static std::string ReadLog()
	{
		const std::string strPath = BasePath( "logs/content_log.txt" );
		return std::filesystem::exists( strPath ) ? ReadWholeFile( strPath ) : "";
	}

	static void WaitForLog( const std::string &strText )
	{
		WaitUntil( [&] { return ReadLog().find( strText ) != std::string::npos; }, "the log line " + strText );
	}

	// What the console command prints.
	static std::string DumpSources()
	{
		CSpewCapture spew;
		CConCommandArgs args;
		static_cast< ConCommand * >( FindConCommandBase( "download_sources" ) )->Dispatch( 0, args );
		return spew.Take();
	}

	// Counts the lines from the heading to the end of the dump, less the heading itself: "Download
	// jobs:\na\nb\n" has three line ends and gives 2. This needs the job list to come last, with
	// one line per job.
	static int CountConnections()
	{
		const std::string strDump = DumpSources();
		const std::string_view jobs = std::string_view( strDump ).substr( strDump.find( "Download jobs:\n" ) );
		return std::ranges::count( jobs, '\n' ) - 1;
	}

	// Connections end ten seconds after their last work.
	static void EndIdleConnections()
	{
		AdvanceUntil( [] { return CountConnections() == 0; }, 22, 11 );
	}

	CTempDir m_files;
	GID_t m_gid = 0;
	std::vector< CSHA > m_vecChunks;
	// Empty until LogOn. As the last member it is destroyed first, while m_files still exists.
	std::optional< CClient > m_ui;
};

#include "clientdll/content/filetransfermgr.h"
#include "public/callbacks/user.h"
#include "tests/support/bytes.h"
#include "tests/fixture/world.h"
#include "tests/support/filetransferstream.h"

#include <filesystem>
#include "tests/support/matchers.h"

namespace
{
class FileTransfer : public testing::Test, IFileTransferCallback
{
protected:
	static constexpr HConnection k_hConnection = 1;

	// Feeds the stream in pieces. Returns k_EResultPending if the transfer is still running afterwards.
	EResult Receive( const std::string &strStream, size_t cubPiece )
	{
		m_eResult = k_EResultPending;
		EXPECT_TRUE( m_mgr.BReceiveFile( k_hConnection, "remote", m_strLocal.c_str(), 1000 ) );
		for ( size_t i = 0; i < strStream.size(); i += cubPiece )
			m_mgr.BRecvBytes( k_hConnection, Bytes( strStream ) + i, std::min( cubPiece, strStream.size() - i ) );
		return m_eResult;
	}

	EResult OnFileRequest( HConnection ) override { return k_EResultAccessDenied; }
	void OnReceiveComplete( EResult eResult, const char *, const char * ) override { m_eResult = eResult; }

	CTempDir m_dir;
	const std::string m_strLocal = m_dir.Path( "local" );
	CFrameFunctionMgr m_frames;
	CFileTransferMgr m_mgr{ this, &m_frames };
	EResult m_eResult = k_EResultPending;
};

class DFSDownload : public testing::Test, public CWorld
{
protected:
	CClient LogOn()
	{
		Service( "account alice" );
		CClient ui = CClient::Global();
		ui.LogOn( "alice" );
		return ui;
	}

	void Order( const std::string &strName )
	{
		WriteWholeFile( HomePath( "served" ), m_strContent );
		Service( "dfs \"" + strName + "\" hex:@" + HomePath( "served" ) );
	}

	// Moves the clocks, because the download sleeps between its steps.
	static DFSDownloadResult_t AdvanceToResult( CClient &ui, double flStepSeconds = 0.25 )
	{
		WaitUntil( [&] { return Advance( flStepSeconds ), ui.BHasCallback( DFSDownloadResult_t::k_iCallback ); }, "the result" );
		return ui.WaitFor< DFSDownloadResult_t >();
	}

	bool BHasFile() const { return ReadWholeFile( HomePath( "localfilename" ) ) == m_strContent; }

	const std::string m_strContent = RandomBytes( 2'500'000 );
};
}  // namespace

TEST_F( FileTransfer, EndsWithTheRightResultHoweverTheStreamIsCut )
{
	const std::string strStart = TransferResponse( k_EResultOK, 5 ),
					  strWhole = strStart + TransferPiece( 0, "ab" ) + TransferPiece( 2, "cde" );
	const std::tuple< const char *, std::string, EResult > rgRows[] = {
		{ "whole", strWhole + TransferEnd( k_EResultOK, "abcde" ) + "more", k_EResultOK },
		{ "a request first", TransferHeader( 1200 ) + strWhole + TransferEnd( k_EResultOK, "abcde" ), k_EResultOK },
		{ "refused", TransferResponse( k_EResultServiceUnavailable, 0 ), k_EResultServiceUnavailable },
		{ "given up by the server", strWhole + TransferEnd( k_EResultBusy, "abcde" ), k_EResultBusy },
		{ "another digest", strWhole + TransferEnd( k_EResultOK, "abcdf" ), k_EResultDataCorrupted },
		{ "too short", strStart + TransferPiece( 0, "ab" ) + TransferEnd( k_EResultOK, "ab" ), k_EResultDataCorrupted },
		{ "too long", strWhole + TransferPiece( 5, "f" ), k_EResultFail },
		{ "a gap", strStart + TransferPiece( 1, "b" ), k_EResultFail },
		{ "a piece above 1 MiB",
			TransferResponse( k_EResultOK, 1 << 30 ) + TransferPiece( 0, std::string( ( 1 << 20 ) + 1, 'x' ) ).substr( 0, 40 ),
			k_EResultFail },
		{ "no response", TransferPiece( 0, "ab" ), k_EResultFail },
		{ "two responses", strStart + strStart, k_EResultFail },
		{ "another message", strStart + TransferHeader( 751 ), k_EResultFail },
	};
	for ( const auto &[pchWhat, strStream, eResult] : rgRows )
	{
		for ( size_t cubPiece : { 1, 7, 1000 } )
		{
			SCOPED_TRACE( std::string( pchWhat ) + " in pieces of " + std::to_string( cubPiece ) );
			ASSERT_EQ( Receive( strStream, cubPiece ), eResult );
			EXPECT_EQ( std::filesystem::exists( m_strLocal ) ? ReadWholeFile( m_strLocal ) : "none",
				eResult == k_EResultOK ? "abcde" : "none" );
		}
	}
}

TEST_F( FileTransfer, EndsWhenTheServerIsSilentOrGone )
{
	ASSERT_EQ( Receive( TransferResponse( k_EResultOK, 5 ), 100 ), k_EResultPending );
	EXPECT_FALSE( m_mgr.BReceiveFile( k_hConnection, "second", m_dir.Path( "second" ).c_str(), 1000 ) );
	CSTime::UpdateServerTime( 900 );
	EXPECT_TRUE( m_mgr.BRecvBytes( k_hConnection, Bytes( "x" ), 1 ) );
	CSTime::UpdateServerTime( 1000 );
	m_frames.BRunUntilCompletedPass();
	EXPECT_EQ( m_mgr.Count(), 1 ) << "each byte restarts the time";
	CSTime::UpdateServerTime( 1 );
	m_frames.BRunUntilCompletedPass();
	EXPECT_EQ( m_eResult, k_EResultTimeout );
	EXPECT_FALSE( m_mgr.BRecvBytes( k_hConnection, Bytes( "x" ), 1 ) );

	ASSERT_EQ( Receive( "", 1 ), k_EResultPending );
	m_mgr.AbortTransfers( k_hConnection, k_EResultOK );
	EXPECT_EQ( m_eResult, k_EResultRemoteDisconnect );
	EXPECT_TRUE( std::filesystem::is_empty( m_dir.Path() ) );
}

TEST_F( DFSDownload, ReceivesTheFileAfterABusyAnswerAndReportsToTheServer )
{
	CClient ui = LogOn();
	CClient game = ui.NewPipe( 480 );
	Service( "set dfs=busy" );
	Order( "../patch.bin" );

	const DFSDownloadResult_t result = AdvanceToResult( ui );
	EXPECT_EQ( result.m_eResult, k_EResultOK );
	EXPECT_STREQ( result.m_rgchFileName, "../patch.bin" );
	EXPECT_EQ( game.WaitFor< DFSDownloadResult_t >().m_eResult, k_EResultOK );
	EXPECT_TRUE( BHasFile() );

	WaitForService( "@dfs count ClientDFSEndSession", "1" );
	EXPECT_EQ( Service( "@dfs field ClientDFSAuthenticateRequest 1 account" ), Service( "@alice session account-id" ) );
	EXPECT_EQ( Service( "@dfs field ClientDFSAuthenticateRequest 1 u32@128" ), "1" );
	EXPECT_EQ( Service( "@dfs count FileXferDataAck" ), "2" );
	EXPECT_EQ( Service( "@dfs field FileXferDataAck 1 u64@0" ), std::to_string( 2 << 20 ) );

	// Result, version, one connect and two transfers with their completions, no failure.
	EXPECT_EQ( Service( "@dfs bytes ClientDFSEndSession 0" ),
		"010000000100000001000000010000000200000002000000000000000000000000000000" );
	EXPECT_EQ( Service( "http-count /dfs/*" ), "0" );
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/custom_log.txt" ) ), testing::HasSubstr( "] Connection completed\r\n[" ) );
}

TEST_F( DFSDownload, FallsBackToHTTPAfterTwoMinutesWithoutAConnection )
{
	CClient ui = LogOn();
	Service( "set dfs=refuse" );
	WriteWholeFile( HomePath( "localfilename" ), "an older file" );
	Order( "a b/c" );
	Settle();
	for ( int i = 0; i < 11; i++ )
		Advance( 10 );
	EXPECT_EQ( Service( "http-count /dfs/*" ), "0" );

	EXPECT_EQ( AdvanceToResult( ui ).m_eResult, k_EResultOK );
	EXPECT_TRUE( BHasFile() );
	WaitForService( "http-count /dfs/*", "2" );
	EXPECT_THAT( Service( "http-field /dfs/* 0 target" ), testing::StartsWith( "/dfs/download/a%20b%2Fc/?" ) );
	EXPECT_EQ( Service( "http-field /dfs/* 0 query.tavokid" ), Service( "@alice session account-id" ) );
	EXPECT_EQ( Service( "http-field /dfs/* 1 form.clientversion" ), "0" );
	EXPECT_EQ( Service( "http-field /dfs/* 1 form.httpstatuscode" ), "200" );
	EXPECT_EQ( Service( "http-field /dfs/* 1 form.eresult" ), "1" );
	EXPECT_EQ( Service( "http-field /dfs/* 1 form.bytesdownloaded" ), "2500000" );
}

TEST_F( DFSDownload, FallsBackToHTTPAfterASecondFailedTransfer )
{
	CClient ui = LogOn();
	for ( auto [pchBehaviour, eReported] :
		{ std::pair( "denied", k_EResultAccessDenied ), { "wrong-digest", k_EResultDataCorrupted } } )
	{
		SCOPED_TRACE( pchBehaviour );
		Service( "forget" );
		Service( std::string( "set dfs=" ) + pchBehaviour );
		Order( "file" );
		EXPECT_EQ( AdvanceToResult( ui ).m_eResult, k_EResultOK );
		EXPECT_TRUE( BHasFile() );
		WaitForService( "@dfs count ClientDFSEndSession", "1" );
		EXPECT_EQ( Service( "@dfs field ClientDFSEndSession 0 u32@0" ), std::to_string( eReported ) );
		EXPECT_EQ( Service( "@dfs count ClientDFSAuthenticateRequest" ), "2" );
	}
}

TEST_F( DFSDownload, OverHTTPAloneTheStatusDecides )
{
	SetCommandLine( "-tcp -complete_install_via_http" );
	CClient ui = LogOn();
	Service( "dfs missing" );
	EXPECT_EQ( ui.WaitFor< DFSDownloadResult_t >().m_eResult, k_EResultFileNotFound );

	for ( auto [nStatus, eResult] : { std::pair( 403, k_EResultAccessDenied ), { 408, k_EResultBusy }, { 500, k_EResultFail } } )
	{
		Service( "http /dfs/* status=" + std::to_string( nStatus ) );
		Service( "dfs missing" );
		EXPECT_EQ( ui.WaitFor< DFSDownloadResult_t >().m_eResult, eResult );
	}
	EXPECT_FALSE( std::filesystem::exists( HomePath( "localfilename" ) ) );

	Service( "http /dfs/* status=200 body=content" );
	std::filesystem::create_directories( HomePath( "localfilename/in the way" ) );
	Service( "dfs " + std::string( 128, 'n' ) );
	const DFSDownloadResult_t result = ui.WaitFor< DFSDownloadResult_t >();
	EXPECT_EQ( result.m_eResult, k_EResultIOFailure );
	EXPECT_EQ( result.m_rgchFileName, std::string( 127, 'n' ) );
	EXPECT_EQ( Service( "@dfs count ClientDFSAuthenticateRequest" ), "0" );
}

TEST_F( DFSDownload, AStalledTransferSendsItsStatusAndEndsWithTheUser )
{
	CClient ui = LogOn();
	Service( "set dfs=stall" );
	Order( "file" );
	WaitUntil( [&] {
		return Advance( 0.5 ),
			   Service( "@dfs count ClientDFSDownloadStatus" ) != "0" &&
				   Service( "@dfs field ClientDFSDownloadStatus -1 u32@24" ) == "65600";
	} );
	EXPECT_EQ( Service( "@dfs field ClientDFSDownloadStatus -1 size" ), "44" );
	EXPECT_TRUE( std::filesystem::exists( HomePath( "localfilename" ) ) );

	ui.Release();
	EXPECT_FALSE( std::filesystem::exists( HomePath( "localfilename" ) ) );
}

TEST_F( DFSDownload, ALostConnectionLeadsToANewOne )
{
	CClient ui = LogOn();
	Service( "set dfs=close" );
	Order( "file" );
	WaitUntil( [&] { return Advance( 0.25 ), Service( "@dfs count ClientDFSAuthenticateRequest" ) != "0"; } );
	Service( "set dfs=normal" );

	EXPECT_EQ( AdvanceToResult( ui ).m_eResult, k_EResultOK );
	EXPECT_TRUE( BHasFile() );
	WaitForService( "@dfs count ClientDFSEndSession", "1" );
	EXPECT_GE( std::stoi( Service( "@dfs field ClientDFSEndSession 0 u32@12" ) ), 2 ) << "connects";
	EXPECT_EQ( Service( "http-count /dfs/*" ), "0" );
}

/*
 * Runs an HTTP client with a disk cache against a local server and checks which answers come from
 * files, which reach the server, and which files remain. A typical test routes a reply, stores it,
 * restarts the client at a later time on the same folder, and then compares the outcome, the
 * server's request count and the folder's contents. File work runs on a thread of its own, so the
 * disk is looked at after Settle has waited for it. Stopped clocks make the ages exact to the
 * second.
 */
#include "common/net/http/httpclient.cache.h"

#include "core0/plattime.h"
#include "core0/validator.h"
#include "tests/support/archives.h"
#include "tests/support/httpfixture.h"
#include "tests/support/httplog.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <fcntl.h>
#include <filesystem>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;

namespace fs = std::filesystem;

namespace
{
// Ages in the tests are chosen around this minute: 60 seconds still counts as fresh, 61 does not.
const std::string k_strForAMinute = "Cache-Control: max-age=60\r\n";
const std::string k_strModified = "Sun, 06 Nov 1994 08:49:37 GMT";
const std::string k_strWithValidators = k_strForAMinute + "ETag: \"one\"\r\nLast-Modified: " + k_strModified + "\r\n";
// The body of the 504 that the client makes up itself when only-if-cached finds nothing it may
// serve; the server is not asked.
const std::string k_strTimeoutPage =
	"<html>\n<head>\n<title>504 Gateway Time-out</title>\n</head>\n<body>\n<h1>Gateway Time-out</h1>\n</body>\n</html>";

// A client with a cache of one megabyte, and a server. The clocks stand still unless a test moves them.
template < class TFolder >
class CCacheTest : public testing::Test
{
protected:
	CCacheTest() { Plat_MoveClocks( 0, 0 ); }
	// The clocks belong to the process, so they are set going again for the tests that follow.
	~CCacheTest() override { Plat_MoveClocks( 1, 0 ); }

	// Also called in the middle of tests, to replace the client by a new one on the same folder.
	// It does not wait for work in progress; Restart does.
	void SetUp() override { m_http.RestartClient( { .m_strCacheDirectory = m_strCache, .m_cMaxCacheSizeMB = 1 } ); }

	// Until the disk is as the cache means it to be.
	void Settle()
	{
		// The cache may not have been started by any request yet, and then there would be no
		// pending work to wait for.
		m_http.Client().GetRequestCache()->BInitializeIfNeeded();
		// A frame can deliver results that lead to new file work, so the wait is over only when a
		// frame did nothing and nothing is pending after it.
		do
		{
			ASSERT_TRUE( m_http.BRunUntil( [&] { return !m_http.Client().BHasPendingWork(); } ) );
		} while ( m_http.RunFrame() || m_http.Client().BHasPendingWork() );
	}

	void Restart( int cSecondsLater = 0 )
	{
		// The order matters: the files are finished first, and the clocks move while no client
		// exists, so the old one never sees the later time.
		Settle();
		m_http.DestroyClient();
		Plat_MoveClocks( 0, cSecondsLater );
		SetUp();
	}

	HTTPRequest_t Request( const std::string &strPath, const char *pchCacheControl = NULL )
	{
		HTTPRequest_t pRequest = NewHTTPRequest( URLOf( m_server, strPath ) );
		if ( pchCacheControl )
			pRequest->SetRequestHeaderValue( "Cache-Control", pchCacheControl );
		return pRequest;
	}

	HTTPHandle_t Get( const std::string &strPath, const char *pchCacheControl = NULL )
	{
		return m_http.Fetch( Request( strPath, pchCacheControl ) );
	}

	void Store( const std::string &strPath, const std::string &strHeaders, const std::string &strBody = "old" )
	{
		Route( m_server, strPath, HTTPReply( 200, strHeaders, strBody ) );
		// Also proves that the reply came from the route just set: an earlier file still being
		// served would show its own body.
		ASSERT_TRUE( Outcome( Get( strPath ) ) == "200 " + strBody );
		Settle();
	}

	// Where the response to that path belongs, given the names and values of its parameters.
	std::string FileOf( const std::string &strPath, const std::string &strParams = "" )
	{
		auto SHA1 = []( const std::string &str ) { return OutputOf( "sha1sum", str ).substr( 0, 40 ); };
		// The parameters are hashed as names and values run together, so "/a?k=v&l=w" has the
		// second half SHA1("kvlw"). The first half depends on address and path alone, and its
		// first two hex digits name the subfolder.
		std::string strName = SHA1( m_server.GetAddress() + strPath ) + "_" + SHA1( strParams );
		return m_strCache + "/" + strName.substr( 0, 2 ) + "/" + strName;
	}

	std::vector< std::string > Files()
	{
		Settle();
		std::vector< std::string > vecFiles;
		for ( const fs::directory_entry &entry : fs::recursive_directory_iterator( m_strCache ) )
		{
			if ( !entry.is_directory() )
				vecFiles.push_back( entry.path() );
		}
		return vecFiles;
	}

	// The file thread waits in opening a pipe, until that has had a writer.
	void StallDisk()
	{
		// The subfolder has to exist before the pipe is made in it, and the scan at the start must
		// be over so that it does not come across the pipe.
		Settle();
		ASSERT_EQ( mkfifo( FileOf( "/stuck" ).c_str(), 0600 ), 0 );
		// Sent without waiting, because the lookup hangs in the pipe until ResumeDisk. With
		// only-if-cached it does not go on to the server afterwards.
		m_http.Send( Request( "/stuck", "only-if-cached" ) );
	}
	// Opening for writing waits in turn until the file thread has the pipe open for reading, so
	// this cannot come too early. Closing at once gives the reader an empty file.
	void ResumeDisk() { close( open( FileOf( "/stuck" ).c_str(), O_WRONLY ) ); }

	int64 Requests() { return m_server.Get( "requests" ); }
	std::string LastRequest() { return m_server.AskBytes( "request -1" ); }

	// Members are destroyed in reverse order, so the client goes first, then the server, and the
	// folder last. m_strCache is computed from m_folder and has to follow it.
	TFolder m_folder;
	const std::string m_strCache = m_folder.Path( "appcache/httpcache" );
	CStandIn m_server{ "http_server" };
	CHTTPFixture m_http;
};

using HTTPCache = CCacheTest< CTempDir >;
using HTTPCacheOnSmallDisk = CCacheTest< CSmallDisk >;
}  // namespace

TEST_F( HTTPCache, ServesAFreshResponseAfterARestart )
{
	std::string strPacked = EvaluatePython( "gzip.compress( data )", "text" );
	Route( m_server, "/a", HTTPReply( 200, k_strForAMinute + "Content-Encoding: gzip\r\nX/Y: z\r\n", strPacked ) );
	EXPECT_EQ( Outcome( Get( "/a?k=v&l=w" ) ), "200 text" );
	EXPECT_THAT( Files(), ElementsAre( FileOf( "/a", "kvlw" ) ) );

	// Exactly max-age old, which is still fresh. Below, "60-z" is an Age of 60, "-" for the absent
	// Warning, and the value of a header with a slash in its name.
	Restart( 60 );
	HTTPHandle_t pHandle = Get( "/a?k=v&l=w" );
	EXPECT_EQ( Outcome( pHandle ), "200 text" );
	EXPECT_EQ( HeaderOf( pHandle, "Age" ) + HeaderOf( pHandle, "Warning" ) + HeaderOf( pHandle, "X/Y" ), "60-z" );
	EXPECT_EQ( Requests(), 1 );

	// Serving it has not made it younger. It cannot be validated, so it goes.
	Restart( 1 );
	// The new reply has no caching headers, so it is not stored, and the old file has to go
	// without a successor.
	Route( m_server, "/a", HTTPReply( 200, "", "new" ) );
	EXPECT_EQ( Outcome( Get( "/a?k=v&l=w" ) ), "200 new" );
	EXPECT_THAT( LastRequest(), Not( HasSubstr( "If-" ) ) );
	EXPECT_THAT( Files(), IsEmpty() );
}

TEST_F( HTTPCache, FindsItsFolderUnderOtherLetters )
{
	Store( "/a", k_strForAMinute );
	// Other letter case, a backslash and a slash at the end all lead to the same folder. With
	// only-if-cached a client that opened a different folder would answer 504.
	m_http.RestartClient( { .m_strCacheDirectory = m_folder.Path( "AppCache\\HTTPCache/" ) } );
	EXPECT_EQ( Outcome( Get( "/a", "only-if-cached" ) ), "200 old" );
}

TEST_F( HTTPCache, NotModifiedRenewsTheStoredResponse )
{
	Store( "/a", k_strWithValidators + "X-Kept: 1\r\n" );
	Restart( 70 );
	// The 304 brings a new Cache-Control but no X-Kept, so the checks below tell replaced headers
	// from kept ones.
	Route( m_server, "/a", HTTPReply( 304, "Cache-Control: max-age=500\r\n" ) );
	HTTPHandle_t pHandle = Get( "/a" );
	EXPECT_EQ( Outcome( pHandle ), "200 old" );
	EXPECT_EQ( HeaderOf( pHandle, "X-Kept" ) + " " + HeaderOf( pHandle, "Cache-Control" ), "1 max-age=500" );
	EXPECT_THAT( LastRequest(),
		AllOf( HasSubstr( "If-None-Match: \"one\"\r\n" ), HasSubstr( "If-Modified-Since: " + k_strModified + "\r\n" ) ) );

	// The age counts from the validation: 500 seconds later the response is just within its new
	// max-age, and the server has seen no third request.
	Restart( 500 );
	pHandle = Get( "/a" );
	EXPECT_EQ( Outcome( pHandle ) + " " + HeaderOf( pHandle, "Age" ), "200 old 500" );
	EXPECT_EQ( Requests(), 2 );
}

TEST_F( HTTPCache, AnyOtherEndOfAValidationReplacesOrRemovesTheFile )
{
	const struct
	{
		// What the cache alone gives after the validation. A 504 means that the old file is gone,
		// even when the reply broke off in the middle of its headers.
		std::string m_strReply, m_strOutcome, m_strCachedAfterwards;
	} k_rgCases[] = {
		{ HTTPReply( 404, "", "gone" ), "404 gone", "504 " + k_strTimeoutPage },
		{ "HTTP/1.1 304 Not Modified\r\nCut: here", "failed", "504 " + k_strTimeoutPage },
		{ HTTPReply( 200, k_strForAMinute, "new" ), "200 new", "200 new" },
	};
	CSpewCapture spew;
	for ( const auto &row : k_rgCases )
	{
		Store( "/a", k_strWithValidators );
		Restart( 70 );
		Route( m_server, "/a", row.m_strReply, "close" );
		EXPECT_EQ( Outcome( Get( "/a" ) ), row.m_strOutcome );
		Restart();
		// max-stale would let the old response through if its file were still there, so being
		// stale cannot be mistaken for being removed.
		EXPECT_EQ( Outcome( Get( "/a", "max-stale=1000, only-if-cached" ) ), row.m_strCachedAfterwards );
	}
}

TEST_F( HTTPCache, AStaleResponseIsServedWithAWarningOrNotAtAll )
{
	Store( "/a", k_strWithValidators );
	Store( "/warned", k_strWithValidators + "Warning: 199 x\r\n" );
	// Both responses are now 10 seconds past their minute, within either max-stale.
	Restart( 70 );
	EXPECT_EQ( HeaderOf( Get( "/a", "max-stale" ), "Warning" ), "100 127.0.0.1 stale" );
	EXPECT_EQ( HeaderOf( Get( "/warned", "max-stale=71" ), "Warning" ), "199 x,100 127.0.0.1 stale" );
	EXPECT_EQ( Outcome( Get( "/a", "only-if-cached" ) ), "504 " + k_strTimeoutPage );
	// The two requests are those of Store. Refusing a stale response under only-if-cached neither
	// asks the server nor removes the file.
	EXPECT_EQ( Requests(), 2 );
	EXPECT_EQ( Files().size(), 2u );
}

TEST_F( HTTPCache, ConditionsDoNotFollowARedirectWhichIsTakenOnce )
{
	struct CCountingHandler final : IHTTPRedirectHandler
	{
		// Refuses the first redirect and allows the second. The count of 2 at the end shows that
		// each redirect was put to the handler once.
		bool BAllowRedirect( CHTTPRequestHandle *, const char *, CUtlString *, KeyValues * ) override { return m_cAsked++ > 0; }
		int m_cAsked = 0;
	} refusesAtFirst;

	Route( m_server, "/b", HTTPReply( 200, "", "there" ) );
	for ( const char *pchExpected : { "302 moved", "200 there" } )
	{
		Store( "/a", k_strWithValidators );
		Route( m_server, "/a", HTTPRedirect( URLOf( m_server, "/b" ) ) );
		// no-cache forces a validation although the file is fresh, which is what puts
		// If-None-Match on the request.
		HTTPRequest_t pRequest = Request( "/a", "no-cache" );
		pRequest->SetRedirectHandler( &refusesAtFirst );
		EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), pchExpected );
		// The condition stays on the request object even after the redirect was followed, but the
		// last request seen by the server, for /b, does not carry it.
		EXPECT_STREQ( pRequest->GetRequestHeaderValue( "If-None-Match" ), "\"one\"" );
		Settle();
	}
	EXPECT_EQ( refusesAtFirst.m_cAsked, 2 );
	EXPECT_THAT( LastRequest(), AllOf( HasSubstr( "GET /b " ), Not( HasSubstr( "If-" ) ) ) );
}

TEST_F( HTTPCache, EveryHopOfARedirectMayComeFromAFile )
{
	Route( m_server, "/a", HTTPReply( 301, "Cache-Control: max-age=500\r\nLocation: " + URLOf( m_server, "/b" ) + "\r\n" ) );
	Route( m_server, "/b", HTTPReply( 200, k_strWithValidators, "there" ) );
	EXPECT_EQ( Outcome( Get( "/a" ) ), "200 there" );
	EXPECT_EQ( Outcome( Get( "/a" ) ), "200 there" );
	EXPECT_EQ( Requests(), 2 );

	// After 70 seconds the redirect, good for 500, still comes from its file, while /b is past its
	// minute and costs the one extra request.
	Restart( 70 );
	Route( m_server, "/b", HTTPReply( 304 ) );
	EXPECT_EQ( Outcome( Get( "/a" ) ), "200 there" );
	EXPECT_EQ( Requests(), 3 );
}

TEST_F( HTTPCache, StreamsFromAFileButStoresAndValidatesNothingStreamed )
{
	auto Stream = [&]( const std::string &strPath, const char *pchCacheControl = NULL ) {
		HTTPRequest_t pRequest = Request( strPath, pchCacheControl );
		CRefPtr< CStreamRecorder > pRecorder = CStreamRecorder::AttachTo( pRequest );
		m_http.Fetch( pRequest );
		return pRecorder->m_strHeard;
	};
	const std::string strHead = "HTTP/1.1 200 OK\r\n" + k_strWithValidators;
	// Three ways of marking the end of the same 5 bytes: a length, chunks of 2 and 3, and the
	// closing of the connection.
	const std::pair< std::string, std::string > k_rgFramings[] = { { "/length", "Content-Length: 5\r\n\r\nhello" },
		{ "/chunked", "Transfer-Encoding: chunked\r\n\r\n2\r\nhe\r\n3\r\nllo\r\n0\r\n\r\n" },
		{ "/closed", "Connection: close\r\n\r\nhello" } };
	for ( const auto &[strPath, strRest] : k_rgFramings )
	{
		SCOPED_TRACE( strPath );
		// Starts the request count anew, so the numbers below hold for each framing.
		m_server.Ask( "forget" );
		Route( m_server, strPath, strHead + strRest, strPath == "/closed" ? "close" : "" );
		Route( m_server, "/moved", HTTPRedirect( URLOf( m_server, strPath ) ) );
		EXPECT_EQ( Stream( strPath ), "<head 200>hello<end 5>" );
		// 106 is the length of the made-up page. It also shows that the stream before this one
		// left nothing in the cache.
		EXPECT_EQ( Stream( strPath, "only-if-cached" ), "<head 504>" + k_strTimeoutPage + "<end 106>" );

		EXPECT_EQ( Outcome( Get( strPath ) ), "200 hello" );
		EXPECT_EQ( Stream( strPath ), "<head 200>hello<end 5>" );
		EXPECT_EQ( Stream( "/moved" ), "<head 200>hello<end 5>" );
		// The first stream, the Get that stored the file, and the redirect at /moved. The other
		// streams were served from the file or answered with a 504.
		EXPECT_EQ( Requests(), 3 );

		EXPECT_EQ( Stream( strPath, "no-cache" ), "<head 200>hello<end 5>" );
		EXPECT_EQ( Requests(), 4 );
		// A streamed request that may not use the file asks for the whole body, without
		// conditions.
		EXPECT_THAT( LastRequest(), Not( HasSubstr( "If-" ) ) );
	}
}

TEST_F( HTTPCache, RequestsThatShareAFileDoNotShareAnAnswer )
{
	// "a=bc" and "ab=c" both run together to "abc", so the two share one file name. Store itself
	// checks that the second request is not answered with "first", and the later response takes
	// over the file.
	Store( "/a?a=bc", k_strForAMinute, "first" );
	Store( "/a?ab=c", k_strForAMinute, "second" );
	EXPECT_THAT( Files(), ElementsAre( FileOf( "/a", "abc" ) ) );

	// The name of the file does not contain the scheme, so this lookup leads to the same file and
	// still must not be answered from it.
	HTTPRequest_t pSecure = Request( "/a?ab=c", "only-if-cached" );
	pSecure->SetHTTPS( true );
	EXPECT_EQ( Outcome( m_http.Fetch( pSecure ) ), "504 " + k_strTimeoutPage );

	HTTPRequest_t pHead = Request( "/a?ab=c" );
	// A HEAD is answered from the file of a GET, without the body, and leaves that file intact for
	// the next GET.
	pHead->SetMethod( k_EHTTPMethodHEAD );
	EXPECT_EQ( Outcome( m_http.Fetch( pHead ) ), "200" );
	EXPECT_EQ( Outcome( Get( "/a?ab=c" ) ), "200 second" );
	EXPECT_EQ( Requests(), 2 );
}

TEST_F( HTTPCache, KeepsNothingThatCameOverHTTPS )
{
	CStandIn secure( "http_server", { "tls=1" } );
	m_http.RestartClient( { .m_strCacheDirectory = m_strCache, .m_strTrustStore = secure.Path( "authority.pem" ) } );
	Route( secure, "/a", HTTPReply( 200, k_strForAMinute, "secret" ) );
	EXPECT_EQ( Outcome( m_http.Fetch( SecureURLOf( secure, "/a" ) ) ), "200 secret" );
	EXPECT_THAT( Files(), IsEmpty() );
}

TEST_F( HTTPCache, NoSecretReachesAFileOrTheLog )
{
	CHTTPLogCapture spew;
	Route( m_server, "/a", HTTPReply( 200, "Cache-Control: public, max-age=60\r\nETag: 1\r\nSet-Cookie: id=PLANTED\r\n" ) );
	// The delays add up to ages of 0, 10 and 110 seconds: stored, served from the file, then
	// validated. These are the three log lines expected below.
	for ( int cSecondsLater : { 0, 10, 100 } )
	{
		Restart( cSecondsLater );
		// This constructor takes the target as one path, so "?t=QUERY" is hashed as part of the
		// path and not as parameters, as the FileOf call below shows.
		auto pRequest =
			AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, m_server.GetAddress().c_str(), "/a?t=QUERY", false ) );
		for ( const char *pchName : { "Authorization", "Cookie", "Proxy-Authorization" } )
			pRequest->SetRequestHeaderValue( pchName, "PLANTED" );
		m_http.Fetch( pRequest );
	}

	ASSERT_THAT( Files(), ElementsAre( FileOf( "/a?t=QUERY" ) ) );
	EXPECT_THAT( ReadWholeFile( Files()[0] ), Not( HasSubstr( "PLANTED" ) ) );
	EXPECT_THAT( spew.Take(),
		AllOf( Not( HasSubstr( "PLANTED" ) ), Not( HasSubstr( "QUERY" ) ), HasSubstr( "Response for /a can be cached? Yes.\n" ),
			HasSubstr( "Request /a fulfilled from cache" ), HasSubstr( "Request /a requires validation" ) ) );
}

TEST_F( HTTPCache, APostRemovesTheFilesOfItsURL )
{
	// /ab shares the beginning of its path with /a and must survive; the removal goes by the whole
	// path.
	for ( const char *pchTarget : { "/a", "/a?k=v", "/ab" } )
		Store( pchTarget, k_strForAMinute );
	Restart();

	// A failed POST removes nothing. A successful one removes both files of /a, whatever their
	// parameters, and its own reply is not stored in spite of its max-age.
	for ( auto [nStatus, cFilesLeft] : { std::pair( 500, 3u ), std::pair( 200, 1u ) } )
	{
		Route( m_server, "/a", HTTPReply( nStatus, k_strForAMinute ) );
		m_http.Fetch( NewHTTPRequest( URLOf( m_server, "/a?other=1" ), k_EHTTPMethodPOST ) );
		EXPECT_EQ( Files().size(), cFilesLeft );
	}
	EXPECT_THAT( Files(), ElementsAre( FileOf( "/ab" ) ) );
}

TEST_F( HTTPCache, APostAlsoRemovesAFileThatIsStillToBeWritten )
{
	Store( "/kept", k_strForAMinute, std::string( 300 * 1024, 'x' ) );
	StallDisk();
	Route( m_server, "/a", HTTPReply( 200, k_strForAMinute, std::string( 600 * 1024, 'x' ) ) );
	// Passing true goes past the lookup, which would wait behind the pipe. The response is still
	// handed over for writing, and that write is what the POST has to cancel.
	m_http.Fetch( Request( "/a" ), true );
	m_http.Fetch( NewHTTPRequest( URLOf( m_server, "/a" ), k_EHTTPMethodPOST ) );
	ResumeDisk();

	// Nor does it count against the limit.
	Store( "/b", k_strForAMinute, std::string( 600 * 1024, 'x' ) );
	EXPECT_THAT( Files(), UnorderedElementsAre( FileOf( "/kept" ), FileOf( "/b" ) ) );
}

TEST_F( HTTPCache, EvictsTheLeastRecentlyUsedAlsoAcrossARestart )
{
	// Three files of 300 KB fit into the limit of 1024 KB, a fourth makes 1200 KB and pushes one
	// out.
	const std::string strThird( 300 * 1024, 'x' );
	for ( const char *pchPath : { "/1", "/2", "/3" } )
		Store( pchPath, "Cache-Control: max-age=5000\r\n", strThird );

	// Written again, a file counts once, and as used.
	for ( int i = 0; i < 3; i++ )
		m_http.Fetch( Request( "/2" ), true );
	Get( "/1" );
	Store( "/4", "Cache-Control: max-age=5000\r\n", strThird );
	EXPECT_THAT( Files(), UnorderedElementsAre( FileOf( "/1" ), FileOf( "/2" ), FileOf( "/4" ) ) );

	for ( const char *pchPath : { "/4", "/1", "/2" } )
	{
		// With the clocks standing still these uses would all fall in one second. A distinct time
		// for each lets the order be restored from the disk after the restart: /4 goes first, then
		// /1.
		Plat_MoveClocks( 0, 100 );
		Get( pchPath );
	}
	Restart();
	Store( "/5", k_strForAMinute, strThird );
	EXPECT_THAT( Files(), UnorderedElementsAre( FileOf( "/1" ), FileOf( "/2" ), FileOf( "/5" ) ) );
	Store( "/6", k_strForAMinute, strThird );
	EXPECT_THAT( Files(), UnorderedElementsAre( FileOf( "/2" ), FileOf( "/5" ), FileOf( "/6" ) ) );
}

TEST_F( HTTPCache, ACorruptFileIsRemovedAndFetchedAnew )
{
	Store( "/a", k_strForAMinute );
	std::string strCut = ReadWholeFile( FileOf( "/a" ) );
	// One byte short is enough for the file to be refused, removed and treated as absent.
	strCut.pop_back();

	WriteWholeFile( FileOf( "/a" ), strCut );
	EXPECT_EQ( Outcome( Get( "/a", "only-if-cached" ) ), "504 " + k_strTimeoutPage );
	EXPECT_THAT( Files(), IsEmpty() );

	// The same damage again, this time present when the client starts and replaced by an ordinary
	// fetch.
	WriteWholeFile( FileOf( "/a" ), strCut );
	Restart();
	Store( "/a", k_strForAMinute, "new" );
	EXPECT_EQ( Outcome( Get( "/a", "only-if-cached" ) ), "200 new" );
}

TEST_F( HTTPCache, TheStartClearsItsOwnFolderAndNothingElse )
{
	Settle();
	// One subfolder for each pair of hex digits that a file name can begin with.
	EXPECT_EQ( std::distance( fs::directory_iterator( m_strCache ), {} ), 256 );

	// Twice the limit of the cache. If one of these files counted, there would be no room for /a.
	const std::string strHuge( 2 * 1024 * 1024, 'x' );
	const std::string rgstrOutside[] = { m_folder.Path( "other/nested/file" ), m_folder.Path( "appcache/..file" ),
		m_folder.Path( "appcache/neighbour" ) };
	// Here a backslash is an ordinary character in a name, but the cache reads it as a separator.
	// Taken as paths, both names with "neighbour" lead to appcache/neighbour, so deleting by them
	// would hit a file outside. They are expected to stay.
	const std::string rgstrUnaddressable[] = { m_strCache + "/00/0", m_strCache + "/00/..file", m_strCache + "/..\\neighbour",
		m_strCache + "/00/00\\..\\..\\..\\neighbour" };
	for ( const std::string &strPath : rgstrOutside )
		WriteWholeFile( strPath, "kept" );
	for ( const std::string &strPath : rgstrUnaddressable )
		WriteWholeFile( strPath, strHuge );
	WriteWholeFile( m_strCache + "/stray", "" );
	WriteWholeFile( m_strCache + "/ff/nested/deeper/file", "" );
	// The links lead to the folder that holds other/nested/file. A clean-up that followed them,
	// instead of removing the link, would delete that file.
	fs::create_directory_symlink( m_folder.Path( "other" ), m_strCache + "/link" );
	fs::create_directory_symlink( m_folder.Path( "other" ), m_strCache + "/ff/link" );

	Restart();
	Store( "/a", k_strForAMinute );
	std::vector< std::string > vecExpected( std::begin( rgstrUnaddressable ), std::end( rgstrUnaddressable ) );
	vecExpected.push_back( FileOf( "/a" ) );
	EXPECT_THAT( Files(), testing::UnorderedElementsAreArray( vecExpected ) );
	for ( const std::string &strPath : rgstrOutside )
		EXPECT_EQ( ReadWholeFile( strPath ), "kept" );
}

TEST_F( HTTPCacheOnSmallDisk, AFailedWriteLeavesNoFileAndTakesNoRoom )
{
	Store( "/small", k_strForAMinute );
	CSpewCapture spew;
	// The requests succeed although their files cannot be written. If failed writes were counted,
	// two of 600 KB would exceed the limit and /small would be evicted.
	for ( const char *pchPath : { "/large", "/larger" } )
		Store( pchPath, k_strForAMinute, std::string( 600 * 1024, 'x' ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed writing http cache file to disk" ) );
	EXPECT_THAT( Files(), ElementsAre( FileOf( "/small" ) ) );
}

TEST_F( HTTPCache, RequestsWaitInOrderWhileTheDiskIsBehind )
{
	Store( "/a", k_strForAMinute );
	StallDisk();

	Route( m_server, "/large", HTTPReply( 200, k_strForAMinute, std::string( 640 * 1024, 'x' ) ) );
	// Six waiting writes of 640 KB, 3840 KB together, are not yet a backlog; the seventh, which
	// makes 4480 KB, is.
	for ( int i = 0; i < 7; i++ )
	{
		EXPECT_FALSE( CHTTPRequestCache::BIsFileIOBacklogged() );
		m_http.Fetch( Request( "/large" ), true );
	}
	EXPECT_TRUE( CHTTPRequestCache::BIsFileIOBacklogged() );

	struct CRecorder final : IHTTPRequestHandler
	{
		void OnRequestCompleted( CHTTPRequestHandle *pHandle ) override { m_vecCompleted.push_back( pHandle ); }
		std::vector< HTTPHandle_t > m_vecCompleted;
	} recorder;
	std::vector< HTTPHandle_t > vecWaiting;
	// Setting the handler after sending is early enough, since none of these can complete while
	// the disk is stalled.
	for ( int i = 0; i < 10; i++ )
		vecWaiting.emplace_back( m_http.Send( Request( "/a" ) ) )->SetRequestHandler( &recorder );
	HTTPHandle_t pPastTheCache = m_http.Send( Request( "/a" ), true );
	m_http.RunFor( std::chrono::milliseconds( 100 ) );
	// Needs no file to be read and is held back all the same while the writes are behind.
	EXPECT_EQ( Outcome( pPastTheCache ), "pending" );

	ResumeDisk();
	for ( const HTTPHandle_t &pHandle : { vecWaiting.back(), pPastTheCache } )
		EXPECT_EQ( Outcome( m_http.Await( pHandle ) ), "200 old" );
	// Completed in the order they were sent, all ten.
	EXPECT_TRUE( recorder.m_vecCompleted == vecWaiting );
}

TEST_F( HTTPCache, ShutdownFailsWhatWaitsForTheDiskOrForAValidation )
{
	CSpewCapture spew;
	Settle();
	for ( const char *pchPath : { "/a", "/b", "/c" } )
		Store( pchPath, k_strWithValidators );
	m_server.Ask( "route /b wait" );
	m_server.Ask( "route /c wait" );

	std::vector< HTTPHandle_t > vecHandles = { m_http.Send( Request( "/b", "no-cache" ) ) };
	// Three requests came from Store, so the fourth is the validation of /b, which the server
	// leaves unanswered.
	ASSERT_TRUE( m_http.BRunUntil( [&] { return Requests() == 4; } ) );

	// Two of these get a connection, and two wait for one.
	for ( int i = 0; i < 4; i++ )
		vecHandles.push_back( m_http.Send( Request( "/c", "no-cache" ) ) );
	// Returns although the validations are still open: waiting for the server does not count as
	// pending work here.
	Settle();
	CValidator validator;
	m_http.Client().Validate( validator, "m_http.Client()" );
	// No frame runs between this and the end of the client, so the request is still waiting for
	// its file.
	vecHandles.push_back( m_http.Send( Request( "/a" ) ) );

	// And a client that goes away during its scan.
	SetUp();
	vecHandles.push_back( m_http.Send( Request( "/a" ) ) );
	m_http.DestroyClient();

	for ( const HTTPHandle_t &pHandle : vecHandles )
		EXPECT_EQ( Outcome( pHandle ), "failed" );
	// Giving up on requests in any of these states is expected to be silent.
	EXPECT_EQ( spew.Take(), "" );
}

TEST_F( HTTPCache, ShutdownInMidWorkLeavesACacheThatWorks )
{
	CSpewCapture spew;
	const std::string strBody = RandomBytes( 100 * 1024 );
	Route( m_server, "*", HTTPReply( 200, k_strWithValidators, strBody ) );
	auto SendMixed = [&] {
		std::vector< HTTPHandle_t > vecHandles;
		// Sixteen requests for twelve paths, so /0 to /3 are asked for twice at once. One in three
		// demands a validation, which mixes reads, writes and network traffic.
		for ( int i = 0; i < 16; i++ )
			vecHandles.push_back( m_http.Send( Request( "/" + std::to_string( i % 12 ), i % 3 ? NULL : "no-cache" ) ) );
		return vecHandles;
	};

	// The client is replaced once at least this many requests are done, from right after sending
	// to when all have finished.
	for ( int cCompleted : { 0, 1, 3, 6, 10, 16 } )
	{
		Settle();
		std::vector< HTTPHandle_t > vecHandles = SendMixed();
		auto BIsDone = []( const HTTPHandle_t &pHandle ) { return pHandle->BIsCompleted(); };
		ASSERT_TRUE( m_http.BRunUntil( [&] { return std::ranges::count_if( vecHandles, BIsDone ) >= cCompleted; } ) );
		SetUp();
		// The function is static and asks about no particular client, so writes left over from the
		// old one would show here.
		EXPECT_FALSE( CHTTPRequestCache::BIsFileIOBacklogged() );
	}
	for ( const HTTPHandle_t &pHandle : SendMixed() )
		EXPECT_TRUE( Outcome( m_http.Await( pHandle ) ) == "200 " + strBody );
	// Ten bodies of 100 KB stay below 1024 KB, an eleventh would not.
	EXPECT_LE( Files().size(), 10u );
	EXPECT_EQ( spew.Take(), "" );
}

#ifndef SANITIZED_BUILD
// Left out of sanitized builds, because valgrind cannot run a program built with a sanitizer.
TEST( HTTPCacheThreads, HaveNoRace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	// The 2 is the number of HTTPCache tests whose names begin with "Shutdown"; it has to change
	// when one is added, removed or renamed.
	EXPECT_EQ( CountPassedUnderHelgrind( "HTTPCache.Shutdown*" ), 2 );
}
#endif

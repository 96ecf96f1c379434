/*
 * Checks the parsing of HTTP header lines, the helpers that split text and judge content codings,
 * and how responses take a body, reset and write dates. Header tests push raw text through
 * ReadHeaders, which drives the incremental parser and renders the outcome as one string to
 * compare. Response tests set Content-Encoding before handing over a body, because the header
 * decides how the bytes are read. Key names sit in a table shared by the whole process, so the
 * tests that fill it, like the one that stops the clocks, run in a process of their own.
 */
#include "common/net/http/http.h"

#include "core0/plattime.h"
#include "corestd/keyvaluessystem.h"
#include "tests/support/archives.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

using namespace std::string_literals;
using testing::HasSubstr;

namespace
{
// The headers of a head as "[name|value]", then "!" after a malformed one. The head arrives cubPiece bytes at a time.
std::string ReadHeaders( std::string_view head, size_t cubPiece = SIZE_MAX, int *pnOffset = NULL )
{
	CKeyValuesAutoDelete pkvHeaders( new KeyValues( "headers" ) );
	CUtlBuffer buf;
	int nOffset = 0;
	bool bError = false;
	// An error ends the feeding at once, and headers read before it stay listed: "A: 1" followed
	// by ": nameless" gives "[A|1]!".
	while ( !head.empty() && !bError )
	{
		std::string_view piece = head.substr( 0, cubPiece );
		head.remove_prefix( piece.size() );
		buf.Put( piece.data(), piece.size() );
		// nOffset carries the position from call to call while the buffer grows, so a line cut
		// between two pieces is picked up again once its rest has arrived.
		while ( CHTTPUtil::BFindNextHeader( NULL, &buf, &nOffset, pkvHeaders, &bError ) )
			continue;
	}
	if ( pnOffset )
		*pnOffset = nOffset;

	std::string strList;
	for ( KeyValues *pkv = pkvHeaders->GetFirstSubKey(); pkv; pkv = pkv->GetNextKey() )
		strList += "["s + pkv->GetName() + "|" + pkv->GetString() + "]";
	return strList + ( bError ? "!" : "" );
}

std::string Repeated( const std::string &strText, int cTimes )
{
	std::string strAll;
	while ( cTimes-- > 0 )
		strAll += strText;
	return strAll;
}

std::string BodyOf( const CHTTPResponse *pResponse )
{
	// Built from pointer and length, so zero bytes in a body do not cut it short.
	return std::string( static_cast< const char * >( pResponse->GetBody().Base() ), pResponse->GetBody().TellPut() );
}
}  // namespace

TEST( HTTPHeaders, ReadsLinesHoweverTheyArrive )
{
	// A line with its CRLF is not yet a header, since the next line may continue it; that is why
	// "B: may go on" is missing from its result. A continuation starts with a space and is joined
	// by one space. Repeated names, whatever their letter case, are joined with commas under the
	// first spelling. Tabs around a value are stripped, but a tab, bare CR, bare LF or DEL that
	// ends up inside one is malformed.
	const std::pair< const char *, const char * > rgCases[] = {
		{ "A: 1\r\nB:2\r\nC:\t  3  \r\nD:\r\n\r\nBody: no\r\n\r\n", "[A|1][B|2][C|3][D|]" },
		{ "Set-Cookie: a\r\nX: y: z\r\nset-cookie: b\r\n\r\n", "[Set-Cookie|a,b][X|y: z]" },
		{ "A:\r\na: 1\r\n\r\n", "[A|,1]" },
		{ "A: one\r\n two\r\nB: \r\n late\r\n\r\n", "[A|one two][B|late]" },
		{ "Odd Name\t: \xE4\r\na/b: c\r\n\r\n", "[OddName|\xE4][a/b|c]" },
		{ "A: 1\r\nB: may go on\r\n", "[A|1]" },
		{ "A: 1\r\n: nameless\r\n\r\n", "[A|1]!" },
		{ "A: one\r\n\ttwo\r\n\r\n", "!" },
		{ "A: one\ttwo\r\n\r\n", "!" },
		{ "A: one\rtwo\r\n\r\n", "!" },
		{ "A: one\nB: two\r\n\r\n", "!" },
		{ "A: \x7F\r\n\r\n", "!" },
	};
	for ( auto [pchHead, pchHeaders] : rgCases )
	{
		// A piece size of n puts a cut after byte n, so over all sizes the head is cut at each
		// position, including inside a CRLF.
		for ( size_t cubPiece = 1; cubPiece <= strlen( pchHead ); cubPiece++ )
			ASSERT_EQ( ReadHeaders( pchHead, cubPiece ), pchHeaders ) << pchHead << " in pieces of " << cubPiece;
	}

	int nOffset;
	ReadHeaders( "A: 1\r\n\r\nbody", SIZE_MAX, &nOffset );
	// "A: 1\r\n" is 6 bytes: the offset stops before the blank line, not after it.
	EXPECT_EQ( nOffset, 6 );
}

TEST( HTTPHeaders, ANameOfSlashesIsOneName )
{
	// A million characters. KeyValues can read a slash as a path to a nested key, which would show
	// here as a first key named "a" instead of the whole name.
	std::string strName = Repeated( "a/", 500000 );
	EXPECT_TRUE( ReadHeaders( strName + ": deep\r\n\r\n" ) == "[" + strName + "|deep]" );
}

TEST( HTTPHeaders, RefusesToJoinWithoutEnd )
{
	std::string strHeaders = ReadHeaders( Repeated( "A:1\r\n", 400000 ) );
	// With an even limit N the value stops at 1 + 2 * (N / 2 - 1) = N - 1 characters, because one
	// more ",1" would pass N. EXPECT_TRUE keeps the long strings out of a failure message.
	EXPECT_TRUE( strHeaders == "[A|1" + Repeated( ",1", CHTTPUtil::k_cchMaxJoinedHeader / 2 - 1 ) + "]!" );
}

TEST( HTTPHeaders, ServersCannotFillTheNameTable )
{
	RunInOwnProcess( [] {
		std::string strFlood;
		for ( int i = 0; i < 20000; i++ )
			strFlood += "flood-" + std::to_string( i ) + ": 1\r\n";
		ReadHeaders( strFlood + "\r\n" );

		// Passing false looks the name up without adding it, so the check does not change the
		// table it examines.
		EXPECT_EQ( KeyValuesSystemTavok()->GetSymbolForString( "flood-19999", false ), k_hKeySymbolInvalid );
		// A name that got in early, such as flood-7, is still usable, and so is a name the table
		// already knew in another letter case. The new name is dropped without making the head
		// malformed.
		EXPECT_EQ( ReadHeaders( "Never-Seen: 1\r\nflood-7: 2\r\nTRANSFER-ENCODING: chunked\r\n\r\n" ),
			"[flood-7|2][TRANSFER-ENCODING|chunked]" );
	} );
}

TEST( HTTPHeaders, ShareTheQuotaOfOutsideNames )
{
	RunInOwnProcess( [] {
		auto BAddName = []( int i ) {
			const std::string strName = "lobby key " + std::to_string( i );
			return KeyValuesSystemTavok()->GetSymbolForOutsideText( strName.data(), strName.size() ) != k_hKeySymbolInvalid;
		};
		// Starting at 1 adds one name fewer than the quota. The-Last takes the remaining place,
		// Too-Many finds none, and "lobby key 0" is still unused for the final check.
		for ( int i = 1; i < k_cOutsideKeyNames; i++ )
			ASSERT_TRUE( BAddName( i ) );

		EXPECT_EQ( ReadHeaders( "The-Last: 1\r\nToo-Many: 2\r\ncontent-LENGTH: 3\r\n\r\n" ), "[The-Last|1][Content-Length|3]" );
		EXPECT_FALSE( BAddName( 0 ) );
	} );
}

TEST( HTTPHeaders, AFullNameTableCostsOnlyUnknownNames )
{
	RunInOwnProcess( [] {
		CSpewCapture spew;
		// Without the second argument the call adds the name, so this runs until the table itself
		// is full, not just the quota for outside names.
		for ( int i = 0; KeyValuesSystemTavok()->GetSymbolForString( CFormatBuffer< 16 >( "filler %d", i ) ); i++ )
			continue;
		EXPECT_THAT( spew.Take(), HasSubstr( "name table is full" ) );

		EXPECT_EQ( ReadHeaders( "Never-Seen: 1\r\ncontent-LENGTH: 2\r\nNor-This: 3\r\n\r\n" ), "[content-LENGTH|2]" );

		// Building a request has to survive the full table too: the unknown header is left out,
		// while Host and Content-Length, whose names are known, are still filled in by
		// PrepareForSend.
		auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodPUT, "http://a.example/" ) );
		pRequest->SetRequestHeaderValue( "Never-Seen", "1" );
		pRequest->SetRawBody( "x", 1 );
		pRequest->PrepareForSend();
		EXPECT_STREQ( pRequest->GetRequestHeaderValue( "Never-Seen" ), NULL );
		EXPECT_STREQ( pRequest->GetRequestHeaderValue( "Host" ), "a.example" );
		EXPECT_STREQ( pRequest->GetRequestHeaderValue( "Content-Length" ), "1" );
	} );
}

TEST( HTTPUtil, FindsTheSectionsOfALine )
{
	struct Case_t
	{
		// Pairs hold the offsets of the first and last character, the last one included. In "
		// Not\tFound \r\n" the word is 1 to 3, and the line is 1 to 10 because the trailing space
		// stays. An end of -1 means that the text stops before the section does; a lone CR does
		// not end a line.
		std::string_view m_text;
		std::pair< int, int > m_word, m_line;
	};
	const Case_t rgCases[] = {
		{ "", { -1, -1 }, { -1, -1 } },
		{ " \t ", { -1, -1 }, { -1, -1 } },
		{ " \tab", { 2, -1 }, { 2, -1 } },
		{ " Not\tFound \r", { 1, 3 }, { 1, -1 } },
		{ " Not\tFound \r\n", { 1, 3 }, { 1, 10 } },
		{ "OK\nx y", { 0, 3 }, { 0, 0 } },
		{ "\r\nA: 1\r\n", { 0, 3 }, { 0, 5 } },
	};
	for ( const Case_t &test : rgCases )
	{
		// Starts as 0, 0, so the -1 expected for empty text shows that both offsets are written
		// even when nothing is found.
		std::pair< int, int > found;
		CHTTPUtil::FindNextNonSpaceOrTabStringSection( test.m_text.data(), 0, test.m_text.size(), &found.first, &found.second );
		EXPECT_EQ( found, test.m_word ) << test.m_text;
		CHTTPUtil::FindStringUntilCRLFStripLWS( test.m_text.data(), 0, test.m_text.size(), &found.first, &found.second );
		EXPECT_EQ( found, test.m_line ) << test.m_text;
	}
}

TEST( HTTPUtil, JudgesContentCodings )
{
	// Identity is acceptable unless "*;q=0" rules it out with no entry of its own, whereas gzip
	// has to be allowed by name or by "*". An entry for the coding itself beats the wildcard.
	// Three decimals of q count, so 0.001 allows and 0.0001 reads as zero.
	const std::tuple< const char *, const char *, bool > rgCases[] = {
		{ NULL, "identity", true },
		{ "", "gzip", false },
		{ "deflate", "identity", true },
		{ "deflate", "gzip", false },
		{ "deflate ,\tgzip ", "gzip", true },
		{ "gzipped", "gzip", false },
		{ "gzipped, gzip;q=1", "gzip", true },
		{ "gzip;q=0", "gzip", false },
		{ "gzip ; Q = 0.0, *", "gzip", false },
		{ "gzip;q=0.001", "gzip", true },
		{ "gzip;q=0.0001", "gzip", false },
		{ "gzip;q=", "gzip", true },
		{ "*;q=0", "identity", false },
		{ "*;q=0,identity", "identity", true },
		{ "*;q=0, *", "gzip", true },
	};
	for ( auto [pchHeader, pchCoding, bAcceptable] : rgCases )
		EXPECT_EQ( CHTTPUtil::BIsContentCodingAcceptable( pchHeader, pchCoding ), bAcceptable ) << ( pchHeader ? pchHeader : "" );
}

TEST( HTTPResponse, AcceptsGzipOfAnEmptyBody )
{
	// A gzip stream ends in 8 bytes, the CRC and then the length, and begins with a header of 10.
	// Replacing those parts gives a wrong CRC, a false length of zero, or invalid data after a
	// good header. The body is empty in all cases, so the return value alone tells them apart.
	const std::pair< const char *, bool > rgCases[] = {
		{ "gzip.compress( b'' )", true },
		{ "gzip.compress( b'', 0 )", true },
		{ "gzip.compress( b'' )[:-8] + b'\\1' + bytes( 7 )", false },  // wrong CRC
		{ "gzip.compress( b'text' )[:-8] + bytes( 8 )", false },       // only claims to be empty
		{ "gzip.compress( b'' )[:10] + b'\\xff\\xff' + bytes( 8 )", false },
	};
	for ( auto [pchWire, bGood] : rgCases )
	{
		const std::string strWire = EvaluatePython( pchWire, "" );
		auto pResponse = AdoptRef( new CHTTPClientResponse );
		pResponse->SetResponseHeaderValue( "Content-Encoding", "gzip" );
		EXPECT_EQ( pResponse->BSetBodyData( strWire.data(), strWire.size() ), bGood ) << pchWire;
		EXPECT_EQ( BodyOf( pResponse ), "" ) << pchWire;
	}
}

TEST( HTTPResponse, UndoesTheContentCoding )
{
	const std::string strPlain = CompressibleBytes( 100000 );
	const std::string strGzip = EvaluatePython( "gzip.compress( data )", strPlain );
	const std::tuple< const char *, std::string, bool > rgCases[] = {
		{ "", strPlain, true },
		{ "None", strPlain, true },
		{ "gzip", strGzip, true },
		{ "X-GZIP", strGzip, true },
		{ "gzip", strGzip.substr( 0, strGzip.size() / 2 ), false },
		{ "gzip", strPlain, false },
	};
	for ( const auto &[pchCoding, strWire, bGood] : rgCases )
	{
		SCOPED_TRACE( pchCoding );
		auto pResponse = AdoptRef( new CHTTPClientResponse );
		pResponse->SetResponseHeaderValue( "Content-Encoding", pchCoding );
		EXPECT_EQ( pResponse->BSetBodyData( strWire.data(), strWire.size() ), bGood );
		EXPECT_TRUE( BodyOf( pResponse ) == ( bGood ? strPlain : "" ) );

		CUtlBuffer bufWire;
		bufWire.Put( strWire.data(), strWire.size() );
		// An old body is in place first, to show that this overload replaces it on success and
		// empties it on failure.
		pResponse->BSetDecodedBodyData( "old", 3 );
		EXPECT_EQ( pResponse->BSetBodyData( bufWire ), bGood );
		EXPECT_TRUE( BodyOf( pResponse ) == ( bGood ? strPlain : "" ) );
	}

	auto pResponse = AdoptRef( new CHTTPClientResponse );
	pResponse->SetResponseHeaderValue( "content-encoding", "compress" );
	// Unlike data that fails to unpack, an unknown coding leaves the earlier body untouched.
	pResponse->BSetDecodedBodyData( "old", 3 );
	CSpewCapture spew;
	EXPECT_FALSE( pResponse->BSetBodyData( "new", 3 ) );
	EXPECT_EQ( BodyOf( pResponse ), "old" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unknown content encoding in CHTTPResponse::BSetBodyData()" ) );
}

TEST( HTTPResponse, ResetKeepsOnlyWhereItCameFrom )
{
	auto pResponse = AdoptRef( new CHTTPClientResponse );
	// The temporary reference to the request ends with this statement, so the response itself has
	// to keep what GetRequestHost returns at the end.
	pResponse->SetOrigin( *AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "https://a.example/p" ) ) );
	pResponse->SetStatusCode( 302 );
	pResponse->SetResponseHeaderValue( "Location", "http://b.example/" );
	pResponse->BSetDecodedBodyData( "moved", 5 );
	pResponse->SetContentLength( 5 );
	pResponse->SetBodyBytesReceived( 5 );
	pResponse->SetCertificateHostMatched( true );

	pResponse->Reset();
	EXPECT_EQ( pResponse->GetStatusCode(), 500 );
	EXPECT_TRUE( pResponse->AccessResponseHeaders()->IsEmpty() );
	EXPECT_EQ( BodyOf( pResponse ), "" );
	EXPECT_EQ( pResponse->GetContentLength() + pResponse->GetBodyBytesReceived(), 0u );
	EXPECT_FALSE( pResponse->BIsHTTPS() || pResponse->BCertificateHostMatched() );
	EXPECT_STREQ( pResponse->GetRequestHost(), "a.example" );
}

TEST( HTTPResponse, WritesDatesAsHTTPDoes )
{
	RunInOwnProcess( [] {
		// Stopped clocks make Plat_time() below return the second that the headers were written
		// in, however long Python takes.
		Plat_MoveClocks( 0, 0 );
		auto pResponse = AdoptRef( new CHTTPResponse );
		// 90000 seconds are 25 hours, so Expires falls on another day than Date.
		pResponse->SetDateAndExpiresHeaders( 90000 );
		for ( auto [pchName, cSeconds] : { std::pair( "Date", 0 ), std::pair( "Expires", 90000 ) } )
		{
			// __import__ of a dotted name returns the top package, hence the second ".utils".
			EXPECT_EQ( pResponse->GetResponseHeaderValue( pchName, "" ),
				EvaluatePython( "__import__( 'email.utils' ).utils.formatdate( int( data ), usegmt=True ).encode()",
					std::to_string( Plat_time() + cSeconds ) ) );
		}
	} );
}

/*
 * Checks the bytes that IPC values are packed into, and the log that can be kept of IPC calls. The
 * marshalling tests write to a CUtlBuffer, read back from it, and often put a known value behind
 * the one under test, which shows whether a read stopped at the right byte. The log tests drive
 * logging through the console command, then make calls and look at the printed text, the log file
 * or both. Logging is state of the whole process, so the fixture stops it after each test.
 */
#include "tests/support/matchers.h"

#include "common/ipc/interfacemap.h"

#include "iclient_objects.pb.h"
#include "common/ipc/interfacemap.trace.h"
#include "core0/plattime.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

static void PutHex( CUtlBuffer &buf, const char *pchHex )
{
	std::string strBytes = HexBytes( pchHex );
	buf.Put( strBytes.data(), int( strBytes.size() ) );
}

static std::string PackedValues( const char *pchFormat, ... )
{
	CUtlBuffer buf;
	va_list args;
	va_start( args, pchFormat );
	IPCWriteFormatArgs( pchFormat, args, buf );
	va_end( args );
	return Hex( buf.PeekRemaining() );
}

TEST( Marshalling, TheLengthByteOfAStringStopsAt255 )
{
	// The length byte counts the terminator too, so 253 characters give 254. From 254 characters
	// on it stays at 255, and a reader then has to find the end by the terminator.
	for ( auto [cch, ubLength] : { std::pair( 0, 1 ), { 253, 254 }, { 254, 255 }, { 255, 255 }, { 1000, 255 } } )
	{
		const std::string strText( cch, 'a' );
		CUtlBuffer buf;
		IPCWriteString( buf, strText.c_str() );
		// If the read below stopped too early or too late, this 7 would not come back.
		buf.PutInt( 7 );
		EXPECT_EQ( buf.PeekRemaining(), char( ubLength ) + strText + HexBytes( "00 07000000" ) );

		const char *pchRead;
		IPCReadString( buf, &pchRead );
		EXPECT_STREQ( pchRead, strText.c_str() );
		EXPECT_EQ( buf.GetInt(), 7 );
	}
}

TEST( Marshalling, ANullDestinationSkipsTheValue )
{
	CUtlBuffer buf;
	// The groups are one value each for the 8-bit, 32-bit and 64-bit reads, then two bytes for the
	// buffer read, then the 5 that must be left over.
	PutHex( buf, "01 02000000 0300000000000000 0404 05" );
	IPCReadUint8( buf, NULL );
	IPCReadUint32( buf, NULL );
	IPCReadUint64( buf, NULL );
	IPCReadBuffer( buf, NULL, 2 );
	IPCReadBuffer( buf, NULL, 2 );  // too long: takes nothing, and is no error
	EXPECT_EQ( buf.GetUnsignedChar(), 5 );
}

TEST( Marshalling, ADigestThatIsCutLeavesTheDestinationAlone )
{
	CUtlBuffer buf;
	IPCWriteSHADigest( buf, { { 7 } } );
	// Two bytes are too few for a second digest. The second read must then not copy even those, or
	// the first byte would be 9 instead of 7.
	PutHex( buf, "0909" );

	SHADigest_t digest;
	IPCReadSHADigest( buf, &digest );
	IPCReadSHADigest( buf, &digest );
	EXPECT_EQ( digest.m_rgubDigest[0], 7 );
}

TEST( Marshalling, AMessageThatDoesNotParseIsReportedAndSkipped )
{
	CSpewCapture spew;
	CUtlBuffer buf;
	// The length is 3. Of the payload, 08 05 sets appid to 5, and FF begins a field tag that never
	// ends. The field parsed before the error stays set, and the reader still moves past all 3
	// bytes to the 07.
	PutHex( buf, "03000000 0805FF 07" );
	ClientAppInfo app;
	IPCReadProtobuf( buf, &app );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: proto->ParseFromArray( pub, cbProtobuf )" ) );
	EXPECT_EQ( app.appid(), 5u );
	EXPECT_EQ( buf.GetUnsignedChar(), 7 );
}

TEST( Marshalling, PacksTheValuesOfAFormat )
{
	// A doubled percent sign packs nothing. Strings go in with their terminator but, unlike in
	// IPCWriteString, without a length byte.
	EXPECT_EQ( PackedValues( "%d%%%s", 7, "ab" ), "07000000616200" );
	EXPECT_EQ( PackedValues( "%lld %ld %X", -2ll, -3l, 10u ), "fefffffffffffffffdffffff0a000000" );
	// As in any variadic call, a character arrives as an int and so takes four bytes, and floating
	// point arrives as a double of eight.
	EXPECT_EQ( PackedValues( "%c %f", 65, 2.0 ), "410000000000000040" );
	// A null string is packed as the text "(null)".
	EXPECT_EQ( PackedValues( "%s", static_cast< char * >( NULL ) ), "286e756c6c2900" );
	// None of these holds a complete conversion: the first four end too early, and in the last the
	// d is plain text behind an escaped percent sign. The argument must stay unused.
	for ( const char *pchFormat : { "", "%", "%l", "%ll", "%%d" } )
		EXPECT_EQ( PackedValues( pchFormat, 1 ), "" ) << pchFormat;

	CSpewCapture spew;
	// The character 5 is reported and uses up no argument, so the one value that is packed is the
	// first, 1.
	EXPECT_EQ( PackedValues( "%5d %d", 1, 2 ), "01000000" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: Unrecognized format character 5 in \"%5d %d\"" ) );
	EXPECT_EQ( PackedValues( NULL ), "" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pstrFormat != NULL" ) );
}

// Gives each test a folder of its own with the "logs" directory that the log file is opened in,
// and captures what is printed.
class IPCLog : public testing::Test
{
protected:
	IPCLog() { std::filesystem::create_directory( m_folder.Path( "logs" ) ); }
	// The destructor body runs before the members are destroyed, so the log is stopped while its
	// folder still exists.
	~IPCLog() { StopIPCLogging(); }

	// Runs "log_ipc" and returns what it prints.
	std::string Command( std::vector< const char * > vecArguments )
	{
		// Drops what earlier calls printed, so that the result holds the output of this command
		// alone.
		m_spew.Take();
		vecArguments.insert( vecArguments.begin(), "log_ipc" );
		HandleLogIPCCommand( int( vecArguments.size() ), vecArguments.data(), m_folder.Path().c_str() );
		return m_spew.Take();
	}

	// Makes one call the way the tracing functions expect it: caller first, then begin, arguments,
	// closing bracket and end. The result tells whether the call was traced; the later steps run
	// either way and must do no harm when it was not.
	static bool BCall(
		const char *pchProcess, const char *pchInterface, const char *pchMethod, const std::string &strArgument = "" )
	{
		SetIPCSpewCaller( 3, pchProcess );
		bool bTraced = IPCSpewBeginCall( pchInterface, pchMethod );
		IPCSpewArg( strArgument.c_str() );
		IPCSpewAppend( ")" );
		IPCSpewEndCall();
		return bTraced;
	}

	std::string Log() { return ReadWholeFile( m_folder.Path( "logs/ipc_TavokClient.log" ) ); }

	CTempDir m_folder;
	CSpewCapture m_spew;
};

TEST_F( IPCLog, WritesEachCallAndEndsWithTheCounts )
{
	EXPECT_FALSE( BCall( "game", "IClientUser", "LogOff" ) );
	EXPECT_EQ( Command( { "1" } ),
		"Started IPC logging for *.\nEach IPC call is being logged to " + m_folder.Path( "logs/ipc_TavokClient.log" ) +
			".\nA summary of all IPC calls will be output once IPC logging has been disabled\n"
			"You can stop logging IPC calls using \"log_ipc 0\"\n" );

	const char *pchGame = "game", *pchUser = "IClientUser", *pchLogOff = "LogOff";
	// Moves time on by 1000 seconds. Log lines begin with the milliseconds in eight digits, so
	// this call is stamped 010 and five more digits.
	Plat_MoveClocks( 1.0, 1000.0 );
	BCall( pchGame, pchUser, pchLogOff, "a" );
	EXPECT_THAT( Log(), ContainsRegex( "^010[0-9]{5} game:03 > IClientUser::LogOff\\( \"a\", \\)\n$" ) ) << "flushed after 5 s";
	// An empty process name stays empty in the log line, but the summary lists it as Tavok.
	BCall( "", "IClientApps", "GetAppData" );
	Plat_MoveClocks( 1.0, 1000.0 );
	BCall( pchGame, pchUser, pchLogOff );
	// Started with "1", the log counts calls and writes them to the file but prints none of them.
	EXPECT_EQ( m_spew.Take(), "" );

	// LogOff was called after about 1000 and 2000 seconds, hence a count of 2, a first time of
	// 10xxxxx and a last time of 20xxxxx milliseconds.
	const char *pchSummary = "Calls over the last 20[0-9]{5} milliseconds:\n"
							 "Process {14}Method {35}Calls {6}First {6}Last {6}\n[- ]{94}\n"
							 "game {17}IClientUser::LogOff {22}2 {10}10[0-9]{5} {4}20[0-9]{5} {3}\n"
							 "Tavok {16}IClientApps::GetAppData {18}1 ";
	EXPECT_THAT(
		Command( { "0" } ), testing::AllOf( ContainsRegex( pchSummary ), HasSubstr( "IPC logging has been stopped\n" ) ) );
	EXPECT_THAT( Log(), testing::AllOf( ContainsRegex( pchSummary ), HasSubstr( " :03 > IClientApps::GetAppData" ) ) );
	EXPECT_FALSE( BCall( pchGame, pchUser, pchLogOff ) );
}

TEST_F( IPCLog, TheFilterLooksAtInterfaceMethodAndProcess )
{
	// The filter is a comma-separated list, and one matching part is enough. Case does not matter:
	// "user" finds IsUserInSource and "chess" finds Chess3D. The empty part between the commas
	// must match nothing, or GetDLCCount would be traced as well.
	Command( { "VERBOSE", "user,,chess" } );
	EXPECT_TRUE( BCall( "game", "IClientUser", "LogOff" ) );
	EXPECT_TRUE( BCall( "game", "IClientFriends", "IsUserInSource" ) );
	EXPECT_TRUE( BCall( "Chess3D", "IClientApps", "GetAppData" ) );
	EXPECT_FALSE( BCall( "game", "IClientApps", "GetDLCCount" ) );
	EXPECT_THAT( m_spew.Take(), EndsWith( "Chess3D:03 > IClientApps::GetAppData( \"\", )\n" ) );

	// Neither a missing nor a wrong argument disturbs the log that is running, as the call after
	// them shows.
	EXPECT_EQ( Command( {} ), k_pchLogIPCHelp );
	EXPECT_EQ( Command( { "foo", "bar" } ),
		"When specifying two parameters to log_ipc, first param must be \"counts\" or \"verbose\"." );
	EXPECT_TRUE( BCall( "game", "IClientUser", "LogOff" ) );

	// A new log first sums up the old one.
	EXPECT_THAT( Command( { "counts", "apps" } ), ContainsRegex( "IsUserInSource.*Started IPC logging for apps" ) );
	// The counts began anew with the second log, so a method from the first one is no longer
	// listed.
	EXPECT_THAT( Command( { "0" } ), Not( HasSubstr( "IsUserInSource" ) ) );
}

TEST_F( IPCLog, ALineKeepsThePiecesThatFit )
{
	Command( { "verbose", "*" } );
	// The start of the line has 26 characters, so an argument of 995 fills it to 1021, and with
	// the line end it is 1022 long. The closing quote and bracket no longer fit and are left out.
	// An argument of 996 is itself left out as a whole, and the shorter pieces after it are still
	// added.
	const size_t cchBefore = strlen( "00000000 game:03 > I::M( \"" );
	BCall( "game", "I", "M", std::string( 1021 - cchBefore, 'a' ) );
	EXPECT_THAT( m_spew.Take(), testing::AllOf( EndsWith( "aaa\n" ), testing::SizeIs( 1022 ) ) );
	BCall( "game", "I", "M", std::string( 1022 - cchBefore, 'a' ) );
	EXPECT_THAT( m_spew.Take(), EndsWith( "I::M( \"\", )\n" ) );
}

TEST_F( IPCLog, StaysOffIfTheFileCannotBeOpened )
{
	// Without its directory the file cannot be created, and calls must then go untraced.
	std::filesystem::remove( m_folder.Path( "logs" ) );
	Command( { "1" } );
	EXPECT_FALSE( BCall( "game", "IClientUser", "LogOff" ) );
}

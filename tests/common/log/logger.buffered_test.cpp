#include "common/log/logger.instance.h"
#include "core0/validator.h"
#include "public/rtime.h"
#include "public/servertime.h"
#include "public/tavokid.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

#include <thread>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{
std::string s_strConsole;

std::string TakeConsole()
{
	return std::exchange( s_strConsole, "" );
}

std::shared_ptr< CLogEvent > Capture( int iLogGroup, const LogContext_t &context, const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	auto pEvent = std::make_shared< CLogEvent >( iLogGroup, 1, 1, context, pchFormat, args );
	va_end( args );
	return pEvent;
}

template < class... TArgs >
std::string Replayed( const char *pchFormat, TArgs... args )
{
	char rgchText[300];
	Capture( k_ELogGroupTest, {}, pchFormat, args... )->DeserializeVaArgs( rgchText, sizeof( rgchText ) );
	return rgchText;
}

void Say( const char *pchText, int nConsoleLevel = 1, int nLogLevel = 1 )
{
	CLogger::Log( k_ELogGroupTest, k_ESpewMessage, nConsoleLevel, nLogLevel, "%s", pchText );
}

FILE *OpenToAppend( const char *pchPath )
{
	return fopen( pchPath, "ae" );
}

// The body gets a folder with the primary log, "main", and the group "test" at the levels 2 and 2.
template < class TBody >
void RunBuffered( TBody body )
{
	RunInOwnProcess( [&] {
		CTempDir dir;
		CLogInstance::SetOpenFunc( OpenToAppend );
		CLogger::Init( dir.Path( "main" ).c_str() );
		CLogger::SetConsoleOutputFunc( []( int, const char *pchText ) { s_strConsole += pchText; } );
		CLogger::ActivateLogGroup( k_ELogGroupTest, 2, 2 );
		body( dir );
	} );
}

std::string Stamp()
{
	return CRTime::FormatLocalDateTime( CRTime::RTime32TimeCur() ) + std::string( " " );
}
}  // namespace

TEST( LogEvent, FormatsLaterWhatPrintfWouldHaveAtOnce )
{
	EXPECT_EQ( Replayed( "%d|%5u|%-4X|%c|%hu|100%%", -1, 7u, 0xAB, 'z', 65537 ), "-1|    7|AB  |z|1|100%" );
	EXPECT_EQ( Replayed( "%lld %016llx %p", -5ll, 1ull << 40, reinterpret_cast< void * >( 16 ) ), "-5 0000010000000000 0x10" );
	EXPECT_EQ( Replayed( "%.9f %.9e", 1.1, 1.1 ), "1.100000024 1.100000000e+00" );
	EXPECT_EQ( Replayed( "%s|%s|%ls|%S|%S", "", nullptr, L"é€", L"w", nullptr ), "|(null)|é€|w|(null)" );

	const std::vector< char > vecUnterminated = { 'a', 'b' };
	EXPECT_EQ( Replayed( "%.2s%d", vecUnterminated.data(), 3 ), "ab3" );
	EXPECT_EQ( Replayed( "%400d%s", 1, "cut" ), std::string( 299, ' ' ) );
	EXPECT_EQ( Replayed( std::string( 280, 'f' ).c_str() ), std::string( 255, 'f' ) );
}

TEST( LogEvent, TakesNoArgumentBehindAConversionThatItRefuses )
{
	CSpewCapture spew;
	EXPECT_EQ( Replayed( "%d %g %s", 1, 2.5, "text" ), "1 %g %s" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unrecognized character code (g)" ) );
	EXPECT_EQ( Replayed( "%.*s %s", 3, "abc", "text" ), "%.*s %s" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Logger does not handle * char" ) );
	EXPECT_EQ( Replayed( "%ld %s", 1l, "text" ), "%ld %s" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Unsupported format qualifier ld" ) );
	EXPECT_EQ( Replayed( "%lls 100%", 1ll ), "%lls 100%" );
	EXPECT_EQ( Replayed( "100%" ), "100%" );

	EXPECT_EQ( Replayed( "%I64d %I32d %s", 1ll << 33, -2, "text" ), "8589934592 -2 text" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Stop using I64/I32" ) );
}

TEST( LogEvent, ThePrefixNamesWhatTheContextHolds )
{
	auto Prefixed = []( int iLogGroup, const LogContext_t &context, const char *pchText ) {
		char rgchText[200];
		Capture( iLogGroup, context, "" )->GeneratePrefixFromLogWatchParam( rgchText, sizeof( rgchText ), pchText, false );
		return std::string( rgchText );
	};
	EXPECT_EQ( Prefixed( k_ELogGroupConsole, {}, "x" ), "[console]  x" );
	EXPECT_EQ( Prefixed( k_ELogGroupConsole, {}, "\n" ), "\n" );

	LogContext_t context{ .m_ulTavokID = 0x0110000100000007, .m_adr = netadr_t( 0x0A000001, 80 ), .m_gidTransaction = 9 };
	std::string strID = CTavokID::FormatText( context.m_ulTavokID );
	EXPECT_EQ( Prefixed( k_ELogGroupHTTPClient, context, "x" ), "[httpclient] [IP:10.0.0.1] [ID:" + strID + "] [TXN:9] x" );
}

TEST( BufferedLog, EachOutputTakesWhatItsThresholdPasses )
{
	RunBuffered( []( const CTempDir &dir ) {
		static std::string s_strFailures;
		CLogger::SetFailureOutputFunc( []( int, const char *pchPrefixed, const char * ) { s_strFailures += pchPrefixed; } );
		Say( "begun, " );
		Say( "ended\n" );
		Say( "console\n", 2, 3 );
		Say( "file\n", 3, 2 );
		Say( "neither\n", 3, 3 );
		CLogger::Log( k_ELogGroupTest, k_ESpewError, 3, 3, "failure\n" );
		CLogger::Shutdown();

		EXPECT_EQ( TakeConsole(), "[test]     begun, ended\n[test]     console\n" );
		EXPECT_EQ( s_strFailures, Stamp() + "[test]     failure\n" );
		EXPECT_EQ( ReadWholeFile( dir.Path( "main" ) ),
			Stamp() + "[test]     begun, ended\n" + Stamp() + "[test]     file\nLog stopped.\n" );
	} );
}

TEST( BufferedLog, ShortensARunOfEqualMessages )
{
	RunBuffered( []( const CTempDir & ) {
		Say( "start\n" );
		TakeConsole();
		for ( const char *pchText : { ".", "a" } )
		{
			for ( int i = 0; i < 8; i++ )
				Say( pchText );
		}
		Say( "b" );
		EXPECT_EQ( TakeConsole(), "[test]     ........aaaaaa...Last Message Repeated 2 times.\nb" );
	} );
}

TEST( BufferedLog, OtherThreadsWaitForTheMainOne )
{
	RunBuffered( []( const CTempDir &dir ) {
		auto SayOnThread = []( const char *pchText ) {
			std::jthread( [strText = std::string( pchText )] { Say( strText.c_str() ); } );
		};
		CSTime::UpdateServerTime( 3000000 );
		CLogger::FlushLogIfNecessary();

		SayOnThread( "one\n" );
		CSTime::UpdateServerTime( 2999999 );
		CLogger::FlushLogIfNecessary();
		EXPECT_EQ( TakeConsole(), "" );
		CSTime::UpdateServerTime( 1 );
		CLogger::FlushLogIfNecessary();
		EXPECT_EQ( TakeConsole(), "[test]     one\n" );
		EXPECT_THAT( ReadWholeFile( dir.Path( "main" ) ), EndsWith( "one\n" ) );

		SayOnThread( "two\n" );
		CLogger::FlushEventQueue( true );
		EXPECT_EQ( TakeConsole(), "" );

		SayOnThread( "three\n" );
		CValidator validator;
		CLogger::ValidateStatics( validator );
		CLogger::Shutdown();
		EXPECT_THAT( ReadWholeFile( dir.Path( "main" ) ), EndsWith( "two\n" + Stamp() + "[test]     three\nLog stopped.\n" ) );
	} );
}

TEST( BufferedLog, AListenerThatLogsCannotHoldTheThread )
{
	struct CEcho : ILogListener
	{
		void OnLogEvent( const CLogEvent &, const char *pchText ) override
		{
			m_strHeard += pchText;
			Say( "echo " );
		}
		std::string m_strHeard;
	};
	RunBuffered( []( const CTempDir & ) {
		CEcho echo;
		CLogger::AddListener( &echo );
		Say( "call " );
		CLogger::FlushLog();
		CLogger::RemoveListener( &echo );
		Say( "unheard " );
		EXPECT_EQ( echo.m_strHeard, "call echo " );
	} );
}

TEST( BufferedLog, TheQueueHasALimit )
{
	RunBuffered( []( const CTempDir & ) {
		CSpewCapture spew;
		std::jthread( [] {
			for ( int i = 0; i < 100010; i++ )
				Say( "flood\n" );
		} );
		EXPECT_THAT( spew.Take(), testing::MatchesRegex( "[^\n]*Hit absolute maximum emit event queue size[^\n]*\n" ) );
		Say( "end\n" );
		EXPECT_THAT( spew.Take(), HasSubstr( "Log event queue grew unreasonably large" ) );
		Say( "after\n" );
		EXPECT_THAT( TakeConsole(), HasSubstr( "Last Message Repeated 99993 times.\nafter\n" ) );
	} );
}

TEST( BufferedLog, WatchingLogsGetTheirEventsAtAnyLevel )
{
	RunBuffered( []( const CTempDir &dir ) {
		const CLogWatchParam rgFilters[] = { { .m_unIP = 0x0A000001, .m_unFields = k_ELogFieldAddress },
			{ .m_usServerType = k_EServerTypeAM, .m_unFields = k_ELogFieldServerType } };
		for ( int iTwice = 0; iTwice < 2; iTwice++ )
		{
			EXPECT_TRUE( CLogger::BStartWatchingLog( rgFilters, true, false, 0, dir.Path( "all" ).c_str() ) );
			EXPECT_TRUE( CLogger::BStartWatchingLog( rgFilters, false, false, 0, dir.Path( "any" ).c_str() ) );
		}

		const netadr_t adrWatched( 0x0A000001, 80 );
		const netadr_t adrOther( 0x0A000002, 80 );
		CLogger::LogWithNetAdr( k_ELogGroupChat, k_ESpewMessage, 5, 5, &adrWatched, "both " );
		CLogger::LogWithNetAdr( k_ELogGroupTest, k_ESpewMessage, 5, 5, &adrWatched, "address " );
		CLogger::LogWithNetAdr( k_ELogGroupTest, k_ESpewMessage, 5, 5, &adrOther, "neither " );
		CLogger::Log( k_ELogGroupChat, k_ESpewMessage, 5, 5, "server " );
		CValidator validator;
		CLogger::ValidateStatics( validator );
		CLogger::Shutdown();

		EXPECT_EQ( ReadWholeFile( dir.Path( "all" ) ), Stamp() + "[chat]     [IP:10.0.0.1] both Log stopped.\n" );
		EXPECT_EQ( ReadWholeFile( dir.Path( "any" ) ), Stamp() + "[chat]     [IP:10.0.0.1] both address server Log stopped.\n" );
		EXPECT_EQ( ReadWholeFile( dir.Path( "main" ) ), "Log stopped.\n" );
	} );
}

TEST( BufferedLog, WithoutAWayToOpenFilesOnlyTheHooksAreServed )
{
	RunInOwnProcess( [] {
		CSpewCapture spew;
		CLogger::Init( "main" );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );
		EXPECT_FALSE( CLogger::BStartWatchingLog( {}, true, false, 0, "a\\b" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "Failed to start Addl Log Instance for prefix a/b" ) );
		EXPECT_FALSE( CLogger::BStartWatchingLog( {}, true, true, 0, "a" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "persistent logs with no end date" ) );

		CLogger::SetConsoleOutputFunc( []( int, const char *pchText ) { s_strConsole += pchText; } );
		Say( "heard", 0, 0 );
		EXPECT_EQ( TakeConsole(), "[test]     heard" );
	} );
}

TEST( LogInstance, IsTornOffWhenLargeAndKeepsAFileThatCannotBeClosed )
{
	RunInOwnProcess( [] {
		static int s_cOpened;
		CLogInstance::SetOpenFunc( []( const char *pchPath ) {
			s_cOpened++;
			return OpenToAppend( pchPath );
		} );
		CLogInstance log( true, "/dev/null" );
		ASSERT_TRUE( log.BOpen() );
		for ( uint64 cub = 0; cub <= CLogInstance::k_cubTearOff; cub += 1000 )
			log.WriteToLog( "%1000s", "" );
		EXPECT_EQ( s_cOpened, 2 );

		ASSERT_TRUE( log.BSetFileName( "/dev/full" ) && log.BOpen() );
		EXPECT_FALSE( log.BSetFileName( "/dev/null" ) );
		EXPECT_STREQ( log.GetFileName(), "/dev/full" );
	} );
}

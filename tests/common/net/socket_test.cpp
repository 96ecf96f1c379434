#include "common/net/socket.h"
#include "core0/plattime.h"
#include "tests/support/bytes.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"
#include "tests/support/standin.h"

#include <fcntl.h>
#include <functional>
#include <poll.h>
#include <sys/resource.h>
#include <thread>

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace
{
using Strings_t = std::vector< std::string >;

constexpr uint32 k_unLoopback = 0x7F000001;

// Reads every message that matches, and takes it or not.
class CRecordingHandler final : public CMsgHandler
{
public:
	// With bTakes false, the handler still records the message but declines it, so that it is
	// offered to the next one.
	explicit CRecordingHandler( int nMatchType = k_EMsgMatchAny, const void *pKey = NULL, bool bTakes = true )
		: CMsgHandler( nMatchType, pKey ), m_bTakes( bTakes )
	{}

	Strings_t m_vecMessages;
	std::vector< netadr_t > m_vecSenders;
	double m_flLastTime = 0;

private:
	bool Process( const netadr_t &adrFrom, CMsgBuffer *pMsg ) override
	{
		// The string is made as long as the unread rest, and so has to be sized before ReadBuf
		// moves the read position.
		std::string &strMessage = m_vecMessages.emplace_back( pMsg->GetCurSize() - pMsg->GetReadCount(), '\0' );
		pMsg->ReadBuf( strMessage.size(), strMessage.data() );
		m_vecSenders.push_back( adrFrom );
		m_flLastTime = pMsg->GetTime();
		return m_bTakes;
	}

	const bool m_bTakes;
};

bool BDispatchUntil( CSocket &socket, const std::function< bool() > &fnCondition )
{
	// Uses the real steady clock, so that tests which move the platform's clocks do not shorten
	// the wait. Messages are dispatched once before the condition is first asked, and false means
	// that 30 seconds were not enough.
	const auto deadline = std::chrono::steady_clock::now() + 30s;
	for ( socket.DispatchMessages(); !fnCondition(); socket.DispatchMessages() )
	{
		if ( std::chrono::steady_clock::now() > deadline )
			return false;
		std::this_thread::sleep_for( 1ms );
	}
	return true;
}

void SendSingle( CSocket &socket, uint16 usPort, std::string_view message )
{
	CMsgBuffer datagram;
	datagram.WriteLong( k_nMarkerSingle );
	datagram.WriteBuf( message.size(), message.data() );
	// The marker adds 4 bytes to the count, so an empty message returns 4.
	EXPECT_EQ( socket.SendMessage( netadr_t( k_unLoopback, usPort ), &datagram ), int( message.size() + 4 ) );
}

// A socket that has sent a query, and so is the one that the game server answers.
struct Querier_t
{
	explicit Querier_t( CStandIn &server ) : m_server( server )
	{
		m_socket.AddMsgHandler( m_pHandler );
		m_socket.GetSendBuffer()->WriteString( "query" );
		// "query" and its terminator make 6 bytes. The local port is read only after this send, as
		// a socket created with port -1 gets one from the system.
		EXPECT_EQ( m_socket.SendMessage( netadr_t( k_unLoopback, server.GetPort() ) ), 6 );
		server.Set( "client=" + std::to_string( m_socket.GetLocalAddress().port ) );
	}

	// The messages that these commands of the server add up to.
	Strings_t Receive( const Strings_t &vecCommands )
	{
		for ( const std::string &strCommand : vecCommands )
			m_server.Ask( strCommand );
		// The end mark is sent last, so its arrival means that whatever the commands deliver is
		// already there. Without it, a case that expects nothing could not tell when to stop
		// waiting.
		m_server.Ask( "single " + CStandIn::Data( "end" ) );

		Strings_t &vecMessages = m_pHandler->m_vecMessages;
		EXPECT_TRUE( BDispatchUntil( m_socket, [&] { return !vecMessages.empty() && vecMessages.back() == "end"; } ) );
		std::erase( vecMessages, "end" );
		// Hands the messages over and leaves the handler empty for the next Receive.
		return std::exchange( vecMessages, {} );
	}

	CStandIn &m_server;
	CSocket m_socket{ "query", -1 };
	CRecordingHandler *m_pHandler = new CRecordingHandler;
};

std::string Split( const std::string &strMessage, const std::string &strOptions = "" )
{
	return "split " + CStandIn::Data( strMessage ) + " " + strOptions;
}

std::string Single( const std::string &strMessage )
{
	return "single " + CStandIn::Data( strMessage );
}
}  // namespace

TEST( Socket, ReadsEveryKindOfAnswer )
{
	// With the 4-byte marker, 296 bytes become 300, which splits evenly into 3, 15 or 20 parts. Of
	// 20 parts with 15 bytes each, 16 are used, which leaves 16 * 15 - 4 = 236 bytes of the
	// message.
	const std::string a = RandomBytes( 296 ), b( 296, 'b' ), strLong = RandomBytes( 8193 );
	// The longest messages that come through whole: 8192 + 4 = 8196 bytes uncompressed, and 8188 +
	// 4 = 8192 once decompressed.
	const std::string strFull = strLong.substr( 0, 8192 ), strFullToCompress( 8188, 'c' );
	// The rows about length follow from the 8196 bytes. 8193 + 4 = 8197 bytes make parts of 2733;
	// two of them take 5466, the third would end one byte too far and is left out, so 5466 - 4 =
	// 5462 bytes arrive. In four parts, 16390 bytes make 4098 each: two fill the buffer exactly,
	// and the short part that completes the set finds no room either.
	const struct
	{
		const char *m_pchName;
		// The commands of a row go to the same socket, so what one leaves half assembled is still
		// there for the next. Many rows end with an intact message to show whether the socket has
		// recovered.
		Strings_t m_vecCommands;
		// Compared as a whole and in order. An empty list means that nothing but the end mark was
		// delivered.
		Strings_t m_vecMessages;
	} k_rgCases[] = {
		{ "single", { Single( a ), Single( "" ) }, { a, "" } },
		{ "longest datagram", { Single( strLong.substr( 0, 8187 ) ), Single( strLong.substr( 0, 8188 ) ) },
			{ strLong.substr( 0, 8187 ) } },
		{ "no marker", { "write -", "write ffffff", "write fdffffff00" }, {} },

		{ "nine", { Split( a ), Split( b, "parts=1" ), Split( a, "parts=15" ) }, { a, b, a } },
		{ "nine, shuffled", { Split( a, "order=1,0,2" ), Split( b, "order=2,1,0" ) }, { a, b } },
		{ "ten", { Split( a, "form=ten" ), Split( b, "form=ten order=2,0,1" ) }, { a, b } },
		{ "ten, first met shuffled", { Split( a, "form=ten order=1,2,0" ) }, { a } },
		{ "ten, first met in sixteen parts", { Split( a, "form=ten parts=16" ) }, { a } },
		{ "ten is kept", { Split( a, "form=ten" ), Split( b, "parts=1" ) }, { a } },
		{ "parts beyond sixteen", { Split( b, "form=ten" ), Split( a, "form=ten parts=20" ) },
			{ b, a.substr( 0, 16 * 15 - 4 ) } },
		{ "bzip2", { Split( a, "form=bzip2 order=2,0,1" ), Split( strFullToCompress, "form=bzip2" ) }, { a, strFullToCompress } },

		{ "fills the buffer", { Split( strFull ) }, { strFull } },
		{ "one byte too long", { Split( strLong ) }, { strLong.substr( 0, 2 * 2733 - 4 ) } },
		{ "a short part behind one that did not fit",
			{ Split( strLong + strLong, "parts=4 order=0,1,2" ), Split( a, "parts=4 order=3" ) },
			{ strLong.substr( 0, 2 * 4098 - 4 ) } },
		{ "decompresses to too much", { Split( strFullToCompress + "c", "form=bzip2" ) }, {} },

		{ "doubled", { Split( b ), Split( a, "order=0,0,1,1,2" ) }, { b, a } },
		{ "doubled in place of a missing one", { Split( b ), Split( a, "order=0,1,1" ) }, { b } },
		{ "number beyond the count", { Split( b, "parts=4" ), Split( a, "order=0,1" ), Split( a, "parts=4 order=3" ) }, { b } },

		{ "cut inside the header", { Split( a, "cut=4" ), Split( a, "cut=8" ), Split( a, "form=bzip2 cut=9" ), Split( b ) },
			{ b } },
		{ "cut inside the marker", { Split( a, "parts=1 cut=12" ), Split( a, "form=ten parts=1 cut=13" ), Split( b ) }, { b } },
		{ "compressed, without its sizes", { Split( a, "form=bzip2 parts=1 joined=7" ) }, {} },
		{ "compressed, without its stream", { Split( a, "form=bzip2 joined=8" ) }, {} },
		{ "compressed, shorter than a marker", { Split( "abc", "form=bzip2 marker=0" ) }, {} },
		{ "wrong size", { Split( a, "form=bzip2 size=299" ) }, {} },
		{ "wrong checksum holds up the next three parts",
			{ Split( a, "form=bzip2 crc=1" ), Split( a, "form=bzip2 id=2" ), Split( b, "form=bzip2 id=3" ) }, { b } },

		{ "two strange parts", { Split( a, "order=0,1" ), Split( b, "id=2 order=0,1" ), Split( a, "order=2" ) }, { a } },
		{ "the third gives up", { Split( a, "order=0,1" ), Split( a, "id=2" ), Split( b, "id=2" ) }, { b } },
		{ "two senders with one id", { Split( a, "order=0" ), Split( b, "sender=1 order=1,2" ), Split( a, "order=1,2" ) },
			{ a } },
		{ "a single between parts", { Split( a, "order=0" ), Single( b ), Split( a, "order=1,2" ) }, { b, a } },
	};

	CStandIn server( "game_server" );
	for ( const auto &test : k_rgCases )
		EXPECT_TRUE( Querier_t( server ).Receive( test.m_vecCommands ) == test.m_vecMessages ) << test.m_pchName;
}

TEST( Socket, ReportsASplitMessageWithoutItsMarker )
{
	CStandIn server( "game_server" );
	CSpewCapture spew;
	// Without a marker, the first four letters are taken for it: "abcd" is lost and the remaining
	// eight are delivered.
	EXPECT_THAT( Querier_t( server ).Receive( { Split( "abcdefghijkl", "form=ten marker=0" ) } ), ElementsAre( "efghijkl" ) );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "Assertion Failed: *(int *)(buffer +sizeof(SPLITPACKET) + 1) == -1" ) );
}

TEST( Socket, MessageCarriesItsSenderAndTheTimeOfItsArrival )
{
	CStandIn server( "game_server" );
	const double flBefore = CSocket::GetSocketThreadTime();
	Querier_t querier( server );
	querier.Receive( { Split( "from the second port", "sender=1" ) } );

	EXPECT_EQ( server.AskBytes( "query 0" ), std::string( "query", 6 ) );
	// The split message comes from the server's second port and the end mark from its first, hence
	// two senders.
	EXPECT_THAT( querier.m_pHandler->m_vecSenders,
		ElementsAre( netadr_t( k_unLoopback, server.GetPort( 1 ) ), netadr_t( k_unLoopback, server.GetPort( 0 ) ) ) );
	EXPECT_GT( querier.m_pHandler->m_flLastTime, flBefore );
	EXPECT_LE( querier.m_pHandler->m_flLastTime, Plat_FloatTime() );
}

TEST( Socket, NewestHandlerIsAskedFirstAndEachReadsFromTheStart )
{
	CStandIn server( "game_server" );
	Querier_t querier( server );
	auto *pByte = new CRecordingHandler( k_EMsgMatchByte, "\xF0" );
	auto *pString = new CRecordingHandler( k_EMsgMatchString, "info" );
	// Added last and so asked first. It stays in a unique_ptr of the test, which is destroyed
	// before the querier, so it has to be removed from the socket by then.
	auto pDecliner = std::make_unique< CRecordingHandler >( k_EMsgMatchByte, "I", false );
	for ( CMsgHandler *pHandler : { pByte, pString, pDecliner.get() } )
		querier.m_socket.AddMsgHandler( pHandler );

	// The explicit length of 8 keeps the zero byte and "map" behind it, which a plain literal
	// would lose.
	const std::string strInfo( "INFO\0map", 8 );
	const Strings_t vecCommands = { Single( strInfo ), Single( "\xF0list" ), Single( "information" ), Single( "" ) };
	// "information" passes both handlers: its small i is not the byte "I", and the string match
	// wants the whole of "info", although in either case. The empty message matches neither.
	EXPECT_THAT( querier.Receive( vecCommands ), ElementsAre( "information", "" ) );
	EXPECT_THAT( pDecliner->m_vecMessages, ElementsAre( strInfo ) );
	EXPECT_THAT( pString->m_vecMessages, ElementsAre( strInfo ) );
	EXPECT_THAT( pByte->m_vecMessages, ElementsAre( "\xF0list" ) );

	std::unique_ptr< CMsgHandler > pRemoved( pByte );
	// pByte is removed twice on purpose: removing a handler that is no longer there must change
	// nothing.
	for ( CMsgHandler *pHandler : { pByte, pDecliner.get(), pByte } )
		querier.m_socket.RemoveMsgHandler( pHandler );
	EXPECT_THAT( querier.Receive( vecCommands ), ElementsAre( "\xF0list", "information", "" ) );
	// Still the one message from the first round, while pString, which was not removed, has
	// received its second.
	EXPECT_EQ( pDecliner->m_vecMessages.size(), 1u );
	EXPECT_EQ( pString->m_vecMessages.size(), 2u );
}

TEST( Socket, PortIsTakenUntilItsSocketIsDestroyed )
{
	// Not one of those that the system hands out: while it is free, another process could get it.
	const uint16 usPort = 10000 + getpid() % 15000;
	auto pSocket = std::make_unique< CSocket >( "first", usPort );

	CSocket rival( "rival", usPort );
	EXPECT_FALSE( rival.BValid() );
	// A socket without its port still has a send buffer to write to; sending then returns 0.
	rival.GetSendBuffer()->WriteByte( 1 );
	EXPECT_EQ( rival.SendMessage( netadr_t( k_unLoopback, usPort ) ), 0 );

	CSocket sender( "sender", -1 );
	for ( int i = 0; i < 50; i++ )
	{
		// The old socket must go first. Assigning the new one directly would construct it while
		// the port is still taken.
		pSocket.reset();
		pSocket = std::make_unique< CSocket >( "successor", usPort );
		ASSERT_TRUE( pSocket->BValid() );

		auto *pHandler = new CRecordingHandler;
		pSocket->AddMsgHandler( pHandler );
		// This socket has not sent anything, unlike the receiving ones in the other tests, so it
		// is registered explicitly.
		pSocket->RegisterWithSocketThread();
		SendSingle( sender, usPort, "hello" );
		ASSERT_TRUE( BDispatchUntil( *pSocket, [&] { return !pHandler->m_vecMessages.empty(); } ) );
	}
}

TEST( Socket, MayBroadcast )
{
	CStandIn server( "game_server" );
	Querier_t querier( server );
	const netadr_t adrLoopbackNet( 0x7FFFFFFF, querier.m_socket.GetLocalAddress().port );

	CSocket sender( "sender", -1 );
	sender.GetSendBuffer()->WriteLong( k_nMarkerSingle );
	sender.GetSendBuffer()->WriteByte( 'x' );
	EXPECT_EQ( sender.SendMessage( adrLoopbackNet ), 5 );
	EXPECT_THAT( querier.Receive( {} ), ElementsAre( "x" ) );
}

TEST( Socket, WorksInAHostWithoutStandardInputOrWithManyFiles )
{
	CStandIn server( "game_server" );
	// Frees descriptor 0, which the system would give to the next socket as the lowest free
	// number. The socket must still end up above 2.
	close( STDIN_FILENO );
	Querier_t withoutInput( server );
	EXPECT_GT( withoutInput.m_socket.GetSocket(), STDERR_FILENO );
	EXPECT_THAT( withoutInput.Receive( { Single( "low" ) } ), ElementsAre( "low" ) );

	rlimit limit;
	getrlimit( RLIMIT_NOFILE, &limit );
	// The soft limit is often no higher than FD_SETSIZE, so it is raised as far as the process
	// may.
	limit.rlim_cur = limit.rlim_max;
	setrlimit( RLIMIT_NOFILE, &limit );
	std::vector< int > vecFiles;
	// The files use up the low numbers, so the next socket gets one that an fd_set for select
	// cannot hold.
	while ( vecFiles.size() < FD_SETSIZE )
		vecFiles.push_back( open( "/dev/null", O_RDONLY | O_CLOEXEC ) );

	Querier_t withManyFiles( server );
	EXPECT_GE( withManyFiles.m_socket.GetSocket(), FD_SETSIZE );
	EXPECT_THAT( withManyFiles.Receive( { Single( "high" ) } ), ElementsAre( "high" ) );
	std::ranges::for_each( vecFiles, close );
}

TEST( SocketEnd, SocketsGoAwayWhileAnswersArrive )
{
	CStandIn server( "game_server" );
	const std::string strAnswer = RandomBytes( 3000 );
	// Created before the others, to show at the end that the socket thread still serves a socket
	// after 40 more have come and gone.
	Querier_t survivor( server );
	for ( int i = 0; i < 40; i++ )
	{
		Querier_t querier( server );
		server.Ask( Split( strAnswer, i % 2 ? "form=bzip2 parts=12" : "parts=12" ) );
		// Two of three parts leave a message unfinished when the querier is destroyed.
		server.Ask( Split( strAnswer, "form=ten id=2 order=0,1" ) );
		// One round in four dispatches; in the others, the socket is destroyed with whatever has
		// arrived still waiting.
		if ( i % 4 == 0 )
			querier.m_socket.DispatchMessages();

		CValidator validator;
		querier.m_socket.Validate( validator, "querier" );
		CSocket::ValidateStatics( validator );
	}

	// Each new querier had the server answer its own port, so the survivor's has to be set again.
	server.Set( "client=" + std::to_string( survivor.m_socket.GetLocalAddress().port ) );
	EXPECT_THAT( survivor.Receive( { Split( strAnswer ) } ), ElementsAre( strAnswer ) );
}

// Its holder is older than the socket thread, so the socket is destroyed after that has stopped.
TEST( SocketEnd, SocketOutlivesTheThread )
{
	static std::unique_ptr< CSocket > s_pSocket;
	s_pSocket = std::make_unique< CSocket >( "last", -1 );
	// The first send gets the socket a port, which the second needs as its target. That datagram
	// is never dispatched, so it may still be under way when the program ends.
	SendSingle( *s_pSocket, 9, "" );
	SendSingle( *s_pSocket, s_pSocket->GetLocalAddress().port, "to itself" );
}

#ifndef SANITIZED_BUILD
TEST( SocketUnderHelgrind, EndsWithoutARace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	// The number of SocketEnd tests above; it has to change whenever one is added or removed.
	EXPECT_EQ( CountPassedUnderHelgrind( "SocketEnd.*" ), 2 );
}
#endif

TEST( Socket, DropsDatagramsWhile4096AwaitTheirDispatch )
{
	CSocket sender( "sender", -1 );
	CSocket receiver( "receiver", -1 );
	auto *pHandler = new CRecordingHandler;
	receiver.AddMsgHandler( pHandler );
	SendSingle( receiver, 9, "to get a port" );
	const uint16 usPort = receiver.GetLocalAddress().port;

	// In small bursts, so that the kernel drops none of them.
	for ( int i = 1; i <= 5000; i++ )
	{
		SendSingle( sender, usPort, std::to_string( i ) );
		// After each 50 datagrams, waits until poll finds nothing left to read, which means that
		// the socket thread has fetched them. Nothing is dispatched meanwhile, so they pile up.
		for ( pollfd unread = { receiver.GetSocket(), POLLIN, 0 }; i % 50 == 0 && poll( &unread, 1, 0 ) > 0; )
			std::this_thread::yield();
	}
	EXPECT_TRUE( BDispatchUntil( receiver, [&] { return pHandler->m_vecMessages.size() >= 4096; } ) );
	// The oldest 4096 are kept in order, and those that come after them are dropped.
	EXPECT_EQ( pHandler->m_vecMessages[4095], "4096" );

	SendSingle( sender, usPort, "later" );
	// The dispatch has made room, so a new message gets through again.
	EXPECT_TRUE( BDispatchUntil( receiver, [&] { return pHandler->m_vecMessages.back() == "later"; } ) );
	EXPECT_LT( pHandler->m_vecMessages.size(), 5000u );
}

TEST( Socket, LeavesMessagesToTheNextDispatchAfter20Milliseconds )
{
	class CSlowHandler final : public CMsgHandler
	{
	public:
		Strings_t m_vecMessages;

	private:
		bool Process( const netadr_t &, CMsgBuffer *pMsg ) override
		{
			m_vecMessages.push_back( pMsg->ReadString() );
			// Each message seems to take 5 milliseconds, so four of them use up the 20 of one
			// dispatch.
			Plat_MoveClocks( 1, 0.005 );
			return true;
		}
	};
	CSocket socket( "slow", -1 );
	auto *pHandler = new CSlowHandler;
	socket.AddMsgHandler( pHandler );
	SendSingle( socket, 9, "to get a port" );
	for ( char chMessage = 'a'; chMessage <= 'z'; chMessage++ )
		SendSingle( socket, socket.GetLocalAddress().port, { &chMessage, 1 } );
	// All 26 have to be fetched from the kernel first; otherwise the dispatch could stop early for
	// lack of messages.
	for ( pollfd unread = { socket.GetSocket(), POLLIN, 0 }; poll( &unread, 1, 0 ) > 0; )
		std::this_thread::yield();

	socket.DispatchMessages();
	EXPECT_LE( pHandler->m_vecMessages.size(), 4u );
	EXPECT_TRUE( BDispatchUntil( socket, [&] { return pHandler->m_vecMessages.size() >= 26; } ) );
	// The letters were sent in alphabetical order, so a sorted list shows that postponed messages
	// keep their place.
	EXPECT_TRUE( std::ranges::is_sorted( pHandler->m_vecMessages ) );
}

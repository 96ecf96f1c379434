// The server browser's queries, through the server's own socket and through the game's.

#include "tests/clientdll/gameserver/serverworld.h"

#include "core1/filedescriptor.h"
#include "public/client_capi.h"
#include "tests/support/trialsize.h"

#include <netinet/in.h>
#include <poll.h>
#include <thread>

using namespace std::literals;

namespace
{
constexpr uint32 k_unLocalhost = 0x7F000001;
const std::string k_strInfoRequest = Wire( -1, 'T', "Kalder Engine Query" );

// A UDP socket on one of the loopback addresses.
class CBrowser
{
public:
	explicit CBrowser( uint32 unIP )
	{
		sockaddr_in adr;
		netadr_t( unIP, 0 ).ToSockadr( &adr );
		EXPECT_EQ( bind( m_socket.Get(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ), 0 );
	}

	uint16 GetPort() const
	{
		netadr_t adr;
		adr.SetFromSocket( m_socket.Get() );
		return adr.port;
	}

	void Send( uint16 usPort, const std::string &strRequest )
	{
		CUDPSocket::BSendTo( m_socket.Get(), netadr_t( k_unLocalhost, usPort ), DATA( strRequest ) );
	}

	std::string Ask( uint16 usPort, const std::string &strRequest )
	{
		Send( usPort, strRequest );
		pollfd request = { m_socket.Get(), POLLIN, 0 };
		if ( poll( &request, 1, 60'000 ) != 1 )
			throw std::runtime_error( "no reply" );
		char rgchReply[16384];
		return std::string( rgchReply, recv( m_socket.Get(), rgchReply, sizeof( rgchReply ), 0 ) );
	}

private:
	CFileDescriptor m_socket{ socket( AF_INET, SOCK_DGRAM, 0 ) };
};

// The number in a challenge reply, as its four bytes.
std::string ChallengeIn( const std::string &strReply )
{
	EXPECT_EQ( Hex( strReply.substr( 0, 5 ) ), "ffffffff41" );
	EXPECT_TRUE( strReply.size() == 9 && uint8( strReply[8] ) < 0x10 );
	return strReply.substr( 5 );
}

// Takes the seconds out of a player reply, because they differ from call to call.
std::string WithoutSeconds( const std::string &strReply, float flMin, float flMax )
{
	std::string strRest = strReply.substr( 0, 6 );
	for ( size_t iPlayer = 6; iPlayer < strReply.size(); )
	{
		const size_t iSeconds = strReply.find( '\0', iPlayer + 1 ) + 5;
		float flSeconds;
		strReply.copy( reinterpret_cast< char * >( &flSeconds ), 4, iSeconds );
		if ( !( flSeconds >= flMin && flSeconds <= flMax ) )
			return "connected for " + std::to_string( flSeconds );
		strRest.append( strReply, iPlayer, iSeconds - iPlayer );
		iPlayer = iSeconds + 4;
	}
	return strRest;
}

struct Queries : CServerWorld
{
	Queries()
	{
		m_server.SetServerName( "Harbour" );
		m_server.EnableHeartbeats( true );
	}

	// Gives the server a socket of its own. Another test may take the free port first.
	uint16 OpenQueryPort()
	{
		uint16 usPort = 0;
		WaitUntil( [&] {
			usPort = CBrowser( 0 ).GetPort();
			return m_server.InitGameServer( 0, k_usGamePort, usPort, 0, k_nApp, "1.2" );
		} );
		return usPort;
	}

	std::string NextReply( int cubRoom = 16384 )
	{
		std::string strReply( cubRoom, '\0' );
		strReply.resize( m_server.GetNextOutgoingPacket( strReply.data(), cubRoom, &m_adrReplyTo.ip, &m_adrReplyTo.port ) );
		return strReply;
	}

	// Through the shared socket. Returns "" if there is no reply.
	std::string Ask( const std::string &strRequest, uint32 unIP = k_unPlayerIP, uint16 usPort = 27005 )
	{
		EXPECT_TRUE( m_server.HandleIncomingPacket( DATA( strRequest ), unIP, usPort ) );
		return NextReply();
	}

	netadr_t m_adrReplyTo;
};
}  // namespace

// TAVOK_QUERY_ADDRESSES changes the number of addresses. Above 16,385 the first ones are forgotten.
TEST_F( Queries, ManyAddressesGetExactRepliesFromAFullServer )
{
	const uint32 cAddresses = FromEnvironment( "TAVOK_QUERY_ADDRESSES", 20000 );
	const uint16 usPort = OpenQueryPort();
	m_server.SetMaxPlayerCount( 300 );
	m_server.SetKeyValue( "gravity", "800" );

	// Bots are listed behind the players with a token, whenever they came.
	std::vector< CTavokID > vecIDs( 300 );
	for ( int i = 200; i < 300; i++ )
		m_server._GSCreateUnauthenticatedUser( &vecIDs[i] );
	std::string strPlayers = Wire( -1, 'D', '\xFF' );
	for ( int i = 0; i < 300; i++ )
	{
		if ( i < 200 )
			BConnect( vecIDs[i] = Player( 1 + i ) );
		const std::string strName = "player " + std::to_string( i );
		ASSERT_TRUE( m_server.BUpdateUserData( vecIDs[i], strName.c_str(), 3 * i ) );
		if ( i < 255 )
			strPlayers += Wire( '\0', strName, '\0', 3 * i );
	}
	Advance( 1000 );
	const std::string strRules = Wire( -1, 'E', int16( 1 ), "gravity", "800" );
	const std::string strInfo = Wire( -1, 'I', '\x11', "Harbour", "", "", "", uint16( 480 ), '\xFF', '\xFF', '\0', 'l', 'l', '\0',
		'\0', "1.2", '\x81', k_usGamePort, uint64( 480 ) );

	auto Address = []( uint32 iAddress ) { return 0x7F100001 + iAddress; };
	std::vector< std::string > vecChallenges;
	for ( uint32 iAddress = 0; iAddress < cAddresses; iAddress++ )
	{
		CBrowser browser( Address( iAddress ) );
		const std::string strChallenge = ChallengeIn( browser.Ask( usPort, Wire( -1, 'U', -1 ) ) );
		switch ( iAddress % 4 )
		{
		case 0:
			ASSERT_EQ( browser.Ask( usPort, k_strInfoRequest ), strInfo );
			break;
		case 1:
			ASSERT_EQ( WithoutSeconds( browser.Ask( usPort, Wire( -1, 'U', strChallenge ) ), 1000, 1600 ), strPlayers );
			break;
		case 2:
			ASSERT_EQ( browser.Ask( usPort, Wire( -1, 'V', strChallenge ) ), strRules );
			break;
		default:  // the neighbour's number
			ASSERT_EQ( ChallengeIn( browser.Ask( usPort, Wire( -1, 'V', vecChallenges.back() ) ) ), strChallenge );
		}
		vecChallenges.push_back( strChallenge );
	}

	auto BPasses = [&]( uint32 iAddress ) {
		return CBrowser( Address( iAddress ) ).Ask( usPort, Wire( -1, 'V', vecChallenges[iAddress] ) ) == strRules;
	};
	const uint32 iOldest = cAddresses - std::min( cAddresses, 16385u );
	EXPECT_TRUE( BPasses( iOldest ) );
	EXPECT_FALSE( iOldest > 0 && BPasses( iOldest - 1 ) );
	EXPECT_TRUE( BPasses( cAddresses - 1 ) );
	Advance( 3601 );
	EXPECT_FALSE( BPasses( cAddresses - 1 ) );
}

TEST_F( Queries, AChallengeBelongsToAnIPAndLastsAnHourAfterItWasHandedOut )
{
	m_server.SetKeyValue( "gravity", "800" );
	auto BPasses = [&]( const std::string &strChallenge ) {
		return Ask( Wire( -1, 'V', strChallenge ), k_unPlayerIP, 2 )[4] == 'E';
	};
	const std::string strChallenge = ChallengeIn( Ask( Wire( -1, 'V', -1 ), k_unPlayerIP, 1 ) );
	Advance( 3000 );
	EXPECT_TRUE( BPasses( strChallenge ) );

	// Asking again renews even an expired number; using it does not.
	Advance( 1000 );
	EXPECT_EQ( ChallengeIn( Ask( Wire( -1, 'V', -1 ) ) ), strChallenge );
	Advance( 3000 );
	EXPECT_TRUE( BPasses( strChallenge ) );
	Advance( 601 );
	EXPECT_FALSE( BPasses( strChallenge ) );
	EXPECT_FALSE( BPasses( strChallenge ) );

	EXPECT_EQ( Ask( Wire( -1, 'V', -1 ), k_unLocalhost )[4], 'E' );
}

TEST_F( Queries, TheInfoReplyHasAnOptionalFieldForEachThingThatIsSet )
{
	m_server.InitGameServer( 0, 0, 0xFFFF, 0, 150, NULL );
	EXPECT_EQ( Hex( Ask( k_strInfoRequest ) ),
		Hex( Wire( -1, 'I', '\x30', "Harbour", "", "", "", uint16( 150 ), "\0\0\0ll\0\0"s, "", '\x01', uint64( 150 ) ) ) );

	m_server.InitGameServer( 0, k_usGamePort, 0, k_EServerFlagSecure | k_EServerFlagLAN, 70000, "1.2" );
	m_server._SetBasicServerData( 0, true, "", "harbour", 16, true, "Harbour Wars" );
	m_server._GSUpdateStatus( 0, 0, 2, "Harbour", "Harbour TV", "docks" );
	m_server.SetModDir( "mod" );
	m_server.SetSpectatorPort( 27020 );
	m_server.SetGameTags( "coop" );
	m_server.CreateUnauthenticatedUserConnection();
	LogOn();
	EXPECT_EQ( Hex( Ask( k_strInfoRequest ) ),
		Hex( Wire( -1, 'I', '\x11', "Harbour", "docks", "mod", "Harbour Wars", uint16( 0 ), "\x01\x10\x02"s, "dl\x01\x01"s, "1.2",
			'\xF1', k_usGamePort, m_server.GetTavokID(), uint16( 27020 ), "Harbour TV", "coop", uint64( 70000 ) ) ) );
}

TEST_F( Queries, RulesAreSortedWithoutCaseAndAChangingValueCostsNothingLasting )
{
	const std::string strRequest = Wire( -1, 'V', 0 );
	m_server.SetKeyValue( NULL, "1" );
	EXPECT_EQ( Ask( strRequest, k_unLocalhost ), "" );

	m_server.SetKeyValue( "MaxRounds", "5" );
	m_server.SetKeyValue( "maxrounds", "7" );
	m_server.SetKeyValue( "Zone", NULL );
	OnServer( []( CGameServer &server ) {
		for ( int nSecond = 0; nSecond <= 70000; nSecond++ )  // more than a table of symbols holds
			server.GetQueries().SetKeyValue( "clock", std::to_string( nSecond ).c_str() );
	} );
	EXPECT_EQ( Ask( strRequest, k_unLocalhost ), Wire( -1, 'E', int16( 3 ), "clock", "70000", "MaxRounds", "7", "Zone", "" ) );

	m_server.ClearAllKeyValues();
	EXPECT_EQ( Ask( strRequest, k_unLocalhost ), "" );
}

TEST_F( Queries, OnlyAWholeRequestIsAnswered )
{
	const std::pair< std::string, char > rgCases[] = {
		{ k_strInfoRequest, 'I' },
		{ Wire( 0, 'T', "KALDER engine query", "and more" ), 'I' },
		{ Wire( -1, 'T', "Kalder Engine Query 2" ), 0 },
		{ Wire( -1, 'T', "Kalder Engine Quer" ), 0 },
		{ Wire( -1, 'T', std::string( 3000, 'x' ) ), 0 },
		{ Wire( -1, 'T' ), 0 },
		{ Wire( -1, 'U', -1 ), 'A' },
		{ Wire( -1, 'V', -1, std::string( 3000, 'x' ) ), 'A' },
		{ Wire( -1, 'U', "\xFF\xFF\xFF"s ), 0 },
		{ Wire( -1, 'V' ), 0 },
		{ Wire( -1, 'W', -1 ), 0 },
		{ Wire( -1, 'A', 5 ), 0 },  // or two servers could be made to talk to each other for ever
		{ Wire( -1 ), 0 },
		{ "", 0 },
	};
	for ( const auto &[strRequest, chReply] : rgCases )
	{
		const std::string strReply = Ask( strRequest );
		EXPECT_EQ( strReply.empty() ? 0 : strReply[4], chReply ) << Hex( strRequest.substr( 0, 40 ) );
	}

	m_server.EnableHeartbeats( false );
	EXPECT_EQ( Ask( k_strInfoRequest ), "" );
}

TEST_F( Queries, TheGameGetsTheLastTwentyRepliesThatFitItsBuffer )
{
	for ( uint16 usPort = 1; usPort <= 25; usPort++ )
		m_server.HandleIncomingPacket( DATA( k_strInfoRequest ), k_unPlayerIP, usPort );
	for ( uint16 usPort = 6; usPort <= 25; usPort++ )
	{
		EXPECT_NE( NextReply(), "" );
		EXPECT_TRUE( m_adrReplyTo == netadr_t( k_unPlayerIP, usPort ) );
	}
	EXPECT_EQ( NextReply(), "" );

	for ( const std::string &strRequest : { k_strInfoRequest, Wire( -1, 'U', -1 ), k_strInfoRequest } )
		m_server.HandleIncomingPacket( DATA( strRequest ), k_unPlayerIP, 1 );
	ChallengeIn( NextReply( 9 ) );
	EXPECT_EQ( NextReply( 9 ), "" );
	EXPECT_EQ( NextReply(), "" );
}

TEST_F( Queries, AQueryPortThatIsTakenLeavesTheServerWithTheGamesSocket )
{
	const uint16 usOwnPort = OpenQueryPort();
	EXPECT_THAT( WarningsOf( [&] { EXPECT_FALSE( m_server.HandleIncomingPacket( DATA( k_strInfoRequest ), 1, 1 ) ); } ),
		HasSubstr( "Assertion Failed: false" ) );
	EXPECT_EQ( CBrowser( k_unLocalhost ).Ask( usOwnPort, k_strInfoRequest )[4], 'I' );

	CBrowser other( 0 );
	EXPECT_FALSE( m_server.InitGameServer( 0, k_usGamePort, other.GetPort(), 0, k_nApp, "1.2" ) );
	EXPECT_EQ( Ask( k_strInfoRequest )[4], 'I' );
	LogOn();
	EXPECT_EQ( Fields( 908, { "7" } ), "27015" );
}

TEST_F( Queries, TheQuerySocketFollowsTheLocalIPBinding )
{
	// The port is taken on one address, so only a socket that is bound to one other address can have it.
	CBrowser other( 0x7F000006 );
	auto BOpensAt = [&]( uint32 unIP ) {
		Tavok_SetLocalIPBinding( unIP, 0 );
		return m_server.InitGameServer( 0, k_usGamePort, other.GetPort(), 0, k_nApp, "1.2" );
	};
	EXPECT_FALSE( BOpensAt( 0 ) );
	EXPECT_FALSE( BOpensAt( k_unLocalhost ) ) << "127.0.0.1 stands for every address";
	EXPECT_TRUE( BOpensAt( 0x7F000005 ) );
}

TEST_F( Queries, AFloodDoesNotKeepTheGameWaiting )
{
	const uint16 usPort = OpenQueryPort();
	for ( int iBot = 0; iBot < 255; iBot++ )
		m_server.BUpdateUserData( m_server.CreateUnauthenticatedUserConnection(), "a bot that makes the reply slow", 0 );
	CBrowser( k_unLocalhost ).Ask( usPort, k_strInfoRequest );

	// The flood ends only when the calls have returned, or after a minute.
	std::atomic< bool > bCallsReturned = false;
	std::jthread flood( [&] {
		CBrowser browser( k_unLocalhost );
		const auto deadline = std::chrono::steady_clock::now() + 1min;
		while ( !bCallsReturned && std::chrono::steady_clock::now() < deadline )
			browser.Send( usPort, Wire( -1, 'U', 0 ) );
		EXPECT_TRUE( bCallsReturned );
	} );
	LogOn();
	for ( int iCall = 0; iCall < 20; iCall++ )
		EXPECT_TRUE( m_server.BLoggedOn() );
	bCallsReturned = true;
}

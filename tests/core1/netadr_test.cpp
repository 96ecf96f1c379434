/*
 * Checks how network addresses, address blocks and address ranges are read from text, printed,
 * compared and turned into socket addresses. Tables of cases cover parsing and printing; real
 * sockets and a private hosts file cover what comes from the system. CPrivateHosts mounts its own
 * files over /etc/hosts and /etc/nsswitch.conf for as long as it lives, so the name lookups depend
 * on no server. It has to exist before a test starts threads.
 */
#include "core1/netadr.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <arpa/inet.h>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

namespace
{
std::string Text( const netadr_t &adr, bool bOnlyBase = false )
{
	char rgch[k_cchNetAdrMax];
	adr.ToString( rgch, sizeof( rgch ), bOnlyBase );
	return rgch;
}

netadr_t OfType( ENetAdrType eType, uint16 usPort = 80 )
{
	netadr_t adr( 0x0A000001, usPort );
	adr.type = eType;
	return adr;
}

// Makes this process's resolver know the given hosts and ask no server. Before any thread.
class CPrivateHosts
{
public:
	explicit CPrivateHosts( const std::string &strHosts )
	{
		Replace( "hosts", strHosts );
		Replace( "nsswitch.conf", "hosts: files\n" );
	}
	// The body runs before m_disk is destroyed, so the mounted files still exist here. MNT_DETACH
	// takes a mount away at once even if a file is still open.
	~CPrivateHosts()
	{
		umount2( "/etc/hosts", MNT_DETACH );
		umount2( "/etc/nsswitch.conf", MNT_DETACH );
	}

private:
	void Replace( const std::string &strName, const std::string &strContent )
	{
		WriteWholeFile( m_disk.Path( strName ), strContent );
		// A bind mount shows our file under the system's path and leaves the file below unchanged.
		if ( mount( m_disk.Path( strName ).c_str(), ( "/etc/" + strName ).c_str(), NULL, MS_BIND, NULL ) != 0 )
			throw std::system_error( errno, std::generic_category(), "mount over /etc/" + strName );
	}

	CSmallDisk m_disk;  // brings mounts that no other process sees
};
}  // namespace

TEST( NetAdr, ReadsDottedText )
{
	const struct
	{
		const char *m_pchText;
		bool m_bAccepted;
		const char *m_pchResult;
	} rgCases[] = {
		{ "10.0.0.1:27015", true, "10.0.0.1:27015" },
		{ "255.255.255.255:65535", true, "255.255.255.255:65535" },
		{ "192.168.1.2", true, "192.168.1.2:0" },
		{ "300.1.1.-1:65616", true, "44.1.1.255:80" },
		{ "10.0.0", true, "0.0.0.0:0" },
		{ "10.0.0.1 Example", true, "10.0.0.1:0" },
		{ "1.2.3.4.example:80", false, "0.0.0.0:0" },
		{ "4Example.net", false, "0.0.0.0:0" },
		{ "localhost:80", false, "0.0.0.0:0" },
		{ " 10.0.0.1", false, "0.0.0.0:0" },
		{ "1234", false, "0.0.0.0:0" },
		{ "", false, "0.0.0.0:0" },
		{ NULL, false, "0.0.0.0:0" },
	};
	for ( const auto &test : rgCases )
	{
		netadr_t adr = OfType( k_ENetAdrBroadcast );
		EXPECT_EQ( adr.SetFromString( test.m_pchText ), test.m_bAccepted ) << test.m_pchText;
		EXPECT_EQ( Text( adr ), test.m_pchResult );
	}
}

TEST( NetAdr, EachTypePrintsComparesAndMakesASocketAddress )
{
	// An address of type none equals nothing, not even itself. Loopback and broadcast ignore the
	// port, and an IP address compares it.
	const struct
	{
		ENetAdrType m_eType;
		const char *m_pchText;
		const char *m_pchSocketAddress;
		bool m_bEqualsItself;
		bool m_bEqualsOtherPort;
	} rgCases[] = {
		{ k_ENetAdrNone, "unknown", "0.0.0.0", false, false },
		{ k_ENetAdrLoopback, "loopback", "127.0.0.1", true, true },
		{ k_ENetAdrBroadcast, "broadcast", "255.255.255.255", true, true },
		{ k_ENetAdrIP, "10.0.0.1", "10.0.0.1", true, false },
	};
	for ( const auto &test : rgCases )
	{
		const netadr_t adr = OfType( test.m_eType );
		EXPECT_EQ( Text( adr, true ), test.m_pchText );
		EXPECT_EQ( adr == adr, test.m_bEqualsItself ) << test.m_pchText;
		EXPECT_EQ( adr == OfType( test.m_eType, 81 ), test.m_bEqualsOtherPort ) << test.m_pchText;
		EXPECT_FALSE( adr == netadr_t( 0x0A000002, 80 ) ) << test.m_pchText;

		sockaddr_in inet;
		adr.ToSockadr( &inet );
		EXPECT_EQ( inet.sin_family, AF_INET );
		EXPECT_EQ( ntohs( inet.sin_port ), 80 );
		EXPECT_STREQ( inet_ntoa( inet.sin_addr ), test.m_pchSocketAddress );
	}

	char rgchShort[5];
	OfType( k_ENetAdrIP ).ToString( rgchShort, sizeof( rgchShort ) );
	EXPECT_STREQ( rgchShort, "10.0" );
}

TEST( NetAdr, LearnsWhereASocketIsBound )
{
	sockaddr_in inet;
	// Port 0 lets the system choose a free port, which getsockname then reads back.
	netadr_t( INADDR_LOOPBACK, 0 ).ToSockadr( &inet );
	const int hSocket = socket( AF_INET, SOCK_DGRAM, 0 );
	socklen_t cubInet = sizeof( inet );
	ASSERT_EQ( bind( hSocket, reinterpret_cast< sockaddr * >( &inet ), cubInet ), 0 );
	ASSERT_EQ( getsockname( hSocket, reinterpret_cast< sockaddr * >( &inet ), &cubInet ), 0 );

	netadr_t adr;
	adr.SetFromSocket( hSocket );
	EXPECT_EQ( Text( adr ), "127.0.0.1:" + std::to_string( ntohs( inet.sin_port ) ) );

	// The descriptor is closed now, so the query fails and the old address must be cleared.
	close( hSocket );
	adr.SetFromSocket( hSocket );
	EXPECT_EQ( Text( adr ), "0.0.0.0:0" );

	const int hLocalSocket = socket( AF_UNIX, SOCK_DGRAM, 0 );
	adr.SetFromSocket( hLocalSocket );
	EXPECT_EQ( adr.type, k_ENetAdrNone );
	close( hLocalSocket );
}

TEST( NetAdr, ResolvesNamesAndWarnsOnTheMainThread )
{
	CPrivateHosts hosts( "10.1.2.3 known.example 1.known.example\nfd00::1 six.example\n" );
	CSpewCapture spew;
	netadr_t adr;

	EXPECT_TRUE( adr.ResolveAndSetFromString( "10.0.0.1:5" ) );
	// NULL is refused without touching the address; the refused names at the end of this test
	// clear it.
	EXPECT_FALSE( adr.ResolveAndSetFromString( NULL ) );
	EXPECT_EQ( Text( adr ), "10.0.0.1:5" );
	EXPECT_EQ( spew.Take(), "" );

	EXPECT_TRUE( adr.ResolveAndSetFromString( "known.example:80" ) );
	EXPECT_EQ( Text( adr ), "10.1.2.3:80" );
	EXPECT_EQ( spew.Take(), "about to perform blocking dns call from the main thread.  consider refactoring.\n" );

	// The second name begins like a dotted address and still has to reach the resolver.
	for ( const char *pchName : { "known.example", "1.known.example" } )
	{
		EXPECT_TRUE( adr.ResolveAndSetFromString( pchName ) );
		EXPECT_EQ( Text( adr ), "10.1.2.3:0" );
	}

	for ( const std::string &strName :
		std::vector< std::string >{ "unknown.example:80", "six.example", "", std::string( 1000, 'x' ) } )
	{
		EXPECT_FALSE( adr.ResolveAndSetFromString( strName.c_str() ) ) << strName;
		EXPECT_EQ( Text( adr ), "0.0.0.0:0" );
	}
}

TEST( NetAdr, SevenThreadsResolveAtOnceAndEachGetsItsOwnAnswer )
{
	constexpr int k_cThreads = 7;
	auto Name = []( int i ) { return "host" + std::to_string( i ) + ".example"; };
	auto Address = []( int i ) { return "10.0.0." + std::to_string( i ); };

	std::string strHosts;
	for ( int i = 0; i < k_cThreads; i++ )
		strHosts += Address( i ) + " " + Name( i ) + "\n";
	CPrivateHosts hosts( strHosts );
	CSpewCapture spew;

	auto ResolveOften = [&]( int iHost ) {
		for ( int i = 0; i < 1000; i++ )
		{
			netadr_t adr;
			ASSERT_TRUE( adr.ResolveAndSetFromString( Name( iHost ).c_str() ) );
			// A result shared between threads would show here as another host's address.
			ASSERT_EQ( Text( adr, true ), Address( iHost ) );
		}
	};
	std::vector< std::jthread > vecThreads;
	for ( int i = 0; i < k_cThreads; i++ )
		vecThreads.emplace_back( ResolveOften, i );
	// Destroying a jthread joins it, so all lookups are done before the messages are read. None is
	// expected, as the warning is for the main thread only.
	vecThreads.clear();
	EXPECT_EQ( spew.Take(), "" );
}

TEST( NetBlock, ReadsAndPrintsPrefixes )
{
	const struct
	{
		const char *m_pchText;
		uint32 m_unMask;
		const char *m_pchPrinted;
	} rgCases[] = {
		{ "10.1.2.0/24", 0xFFFFFF00, "10.1.2/24" },
		{ "10.0.0.1/32", 0xFFFFFFFF, "10.0.0.1/32" },
		{ "172.16/12", 0xFFF00000, "172.16/12" },
		{ "0.0.0.0/0", 0, "0/0" },
		{ "10/33", 0x80000000, "10/1" },
		{ "10.1.2.3", 0xFF000000, "9/8" },
		{ "1000000000.1.2.3.4/8", 0xFF000000, "9/8" },
		{ NULL, 0xFF000000, "9/8" },
	};
	for ( const auto &test : rgCases )
	{
		netblock_t block = { 0x09000000, 0xFF000000 };
		block.SetFromString( test.m_pchText );
		char rgch[32];
		EXPECT_EQ( block.mask, test.m_unMask ) << test.m_pchText;
		EXPECT_STREQ( block.ToString( rgch, sizeof( rgch ) ), test.m_pchPrinted );
	}
}

TEST( IPRange, AnEndKeepsItsValueUnlessItsTextIsDotted )
{
	iprange_t range;
	range.SetFromStrings( "10.1", "10.1.255.255" );
	// A null end makes the call change nothing, though the start is dotted; below, "low" keeps the
	// start while the end is replaced.
	range.SetFromStrings( "1.1.1.1", NULL );
	EXPECT_THAT( range, testing::FieldsAre( 0x0A010000, 0x0A01FFFF ) );

	range.SetFromStrings( "low", "10.2.0.1" );
	EXPECT_THAT( range, testing::FieldsAre( 0x0A010000, 0x0A020001 ) );
}

#include "common/ids/machineid.h"

#include "common/messages/messageobjects.h"
#include "tests/support/files.h"
#include "tests/support/packets.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace
{
const std::string k_strUUID = "0a1B2c3D-1111-2222-3333-444455556666";
constexpr const char *k_pchMachineIDFile = "var/lib/dbus/machine-id";

std::string SHA1Sum( std::string_view data )
{
	return OutputOf( "sha1sum", data ).substr( 0, 40 );
}

class CMachine : public CTempDir
{
public:
	// An empty address stands for a gap in the numbers.
	explicit CMachine( const std::vector< std::string > &vecAddresses, const std::string &strCommandLine = "root=/dev/sda1\n" )
	{
		WriteWholeFile( Path( k_pchMachineIDFile ), "5d41402abc4b2a76\n" );
		WriteWholeFile( Path( "proc/cmdline" ), strCommandLine );
		for ( size_t i = 0; i < vecAddresses.size(); i++ )
		{
			if ( !vecAddresses[i].empty() )
				WriteWholeFile( Path( "sys/class/net/eth" + std::to_string( i ) + "/address" ), vecAddresses[i] );
		}
	}

	bool BIdentify() { return BGetMachineID( &m_id, Path().c_str() ); }

	CMachineIDInfo m_id;
};
}  // namespace

TEST( MachineID, IsThreeDigests )
{
	CMachine machine( { "00:1a:2B:3c:4d:5e\n" }, "ro root=UUID=" + k_strUUID + " quiet\n" );
	ASSERT_TRUE( machine.BIdentify() );
	EXPECT_EQ( machine.m_id.GetBB3(), SHA1Sum( "5d41402abc4b2a76\n" ) );
	EXPECT_EQ( machine.m_id.GetFF2(), SHA1Sum( PacketFromPython( "pack( 'QQ', 0x001A2B3C4D5E, 0 )" ) ) );
	EXPECT_EQ( machine.m_id.Get3B3(), SHA1Sum( k_strUUID ) );
}

TEST( MachineID, TakesTheTwoLargestAddresses )
{
	const std::pair< std::vector< std::string >, std::string > rgCases[] = {
		{ { "02\n", "09\n", "01\n", "05\n" }, "9, 5" },
		{ { "05\n", "01\n", "09\n" }, "9, 5" },
		{ { "07\n", "07\n" }, "7, 0" },
		{ { "01\n", "", "09\n" }, "1, 0" },
	};
	for ( const auto &[vecAddresses, strPair] : rgCases )
	{
		CMachine machine( vecAddresses );
		EXPECT_TRUE( machine.BIdentify() );
		EXPECT_EQ( machine.m_id.GetFF2(), SHA1Sum( PacketFromPython( "pack( 'QQ', " + strPair + " )" ) ) ) << strPair;
		EXPECT_STREQ( machine.m_id.Get3B3(), "" );
	}
}

TEST( MachineID, NeedsEth0AndWellFormedAddresses )
{
	const std::vector< std::string > rgCases[] = { { "", "01:02\n" }, { "01:02" }, { "\n" }, { "01:02\n", "01-02\n" } };
	for ( const std::vector< std::string > &vecAddresses : rgCases )
		EXPECT_FALSE( CMachine( vecAddresses ).BIdentify() ) << testing::PrintToString( vecAddresses );
}

TEST( MachineID, FindsOnlyAWholeUUID )
{
	const std::string strOption = "root=UUID=" + k_strUUID;
	const std::pair< std::string, bool > rgCases[] = {
		{ "rro " + strOption + " quiet\n", true },
		{ strOption, true },
		{ strOption + "7 quiet\n", false },
		{ strOption + "\n", false },
		{ strOption.substr( 0, 45 ), false },
		{ std::string( 160, ' ' ) + strOption + " ", false },
		{ "", false },
	};
	for ( const auto &[strCommandLine, bFound] : rgCases )
	{
		const CMachine machine( {}, strCommandLine );
		EXPECT_STREQ( GetRootUUIDFromKernelCommandLine( machine.Path().c_str() ), bFound ? k_strUUID.c_str() : NULL )
			<< strCommandLine;
	}
}

TEST( MachineID, AServerWithoutTheIDFileIsIdentifiedInSilence )
{
	CMachine machine( { "01\n" } );
	std::filesystem::remove( machine.Path( k_pchMachineIDFile ) );
	CSpewCapture spew;
	ASSERT_TRUE( machine.BIdentify() );
	EXPECT_EQ( machine.m_id.GetBB3(), SHA1Sum( "" ) );
	EXPECT_EQ( spew.Take(), "" );
}

TEST( MachineID, FollowsTheIDFileAndOutlastsIt )
{
	CMachine machine( { "01\n" } );
	ASSERT_TRUE( machine.BIdentify() );
	WriteWholeFile( machine.Path( k_pchMachineIDFile ), "short\n" );
	ASSERT_TRUE( machine.BIdentify() );
	EXPECT_EQ( machine.m_id.GetBB3(), SHA1Sum( "short\n" ) );

	std::filesystem::remove( machine.Path( k_pchMachineIDFile ) );
	ASSERT_TRUE( machine.BIdentify() );
	EXPECT_EQ( machine.m_id.GetBB3(), SHA1Sum( "short\n" ) );
}

TEST( MachineID, ItsTextIsReadAnewAndKeptWhenTheFileGoes )
{
	CTempDir root;
	std::string strFile = root.Path( k_pchMachineIDFile );
	auto ID = [&] {
		char rgchID[512];
		return std::string( GetMachineID( rgchID, sizeof( rgchID ), root.Path().c_str() ) ? rgchID : "(none)" );
	};
	WriteWholeFile( strFile, "" );
	EXPECT_EQ( ID(), "(none)" );
	WriteWholeFile( strFile, std::string( 300, 'f' ) );
	EXPECT_EQ( ID(), std::string( 255, 'f' ) );
	WriteWholeFile( strFile, "0123abcd\n" );
	EXPECT_EQ( ID(), "0123abcd\n" );
	std::filesystem::remove( strFile );
	EXPECT_EQ( ID(), "0123abcd\n" );
}

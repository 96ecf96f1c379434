// The files on disk. The tests write and expect their bytes by hand.

#include "tests/clientdll/stats/statsworld.h"

#include <filesystem>

namespace
{
// Records of the binary KeyValues form.
std::string Int( const std::string &strName, uint32 unValue )
{
	return "\2" + strName + '\0' + std::string( reinterpret_cast< const char * >( &unValue ), 4 );
}

std::string Text( const std::string &strName, const std::string &strValue )
{
	return "\1" + strName + '\0' + strValue + '\0';
}

std::string Section( const std::string &strName, const std::string &strChildren )
{
	return '\0' + strName + '\0' + strChildren + '\10';
}

std::string File( const std::string &strRoot, const std::string &strChildren )
{
	return Section( strRoot, strChildren ) + '\10';
}

const std::string k_strSchema = Int( "version", 3 ) +
	Section( "stats",
		Section( "1", Text( "type", "INT" ) + Text( "name", "kills" ) ) +
			Section( "2", Text( "type", "FLOAT" ) + Text( "name", "speed" ) ) +
			Section( "8",
				Text( "type", "4" ) +
					Section( "bits", Section( "0", Text( "name", "WINNER" ) ) + Section( "3", Text( "name", "COLLECTOR" ) ) ) ) );

const char k_szInstalledSchema[] = R"("10" { "stats" {)"
								   "\r\n"
								   R"("1" { "type" "INT" "name" "kills" } "2" { "type" "float" "name" "speed" }
	"8" { "type" "4" "bits" { "0" { "name" "WINNER" } "3" { "name" "COLLECTOR" } } } } })";

const std::string k_strHeader = Int( "crc", 0xDEADBEEF ) + Int( "PendingChanges", 0 );

// "kills" is at its default and still has to be sent. The unlock time of WINNER is not known.
const std::string k_strValues = Section( "1", Int( "data", 0 ) + Int( "state", 1 ) ) + Section( "2", Int( "data", 1075838976 ) ) +
	Section( "8",
		Int( "data", 9 ) + Int( "state", 2 ) + Int( "pendingbits", 8 ) + Section( "AchievementTimes", Int( "3", 1500000000 ) ) );

const std::string k_strValuesFile = File( "cache", k_strHeader + k_strValues );

// One life of a client that only reads what is on disk.
void ReadOffline( CTavokID tavokID )
{
	CClient ui = CClient::Local();
	StartOffline( ui, tavokID );
	CGame game( ui );
	ASSERT_EQ( game.Request(), k_EResultOK );
	EXPECT_EQ( game.Stat< float >( "speed" ), 2.5f );
	EXPECT_EQ( game.Unlocked(), "COLLECTOR WINNER" );
	EXPECT_EQ( game.UnlockTime( "COLLECTOR" ), 1500000000u );
	EXPECT_EQ( game.UnlockTime( "WINNER" ), 1191999600u );
	EXPECT_EQ( ReadWholeFile( ValuesFile( tavokID ) ), k_strValuesFile ) << "an older layout is rewritten at once";
}

// The small disk must exist before the world has threads.
struct SmallDisk_t
{
	CSmallDisk m_disk;
};

class StatsOnSmallDisk : public SmallDisk_t, public CPlayingWorld
{};
}  // namespace

using StatsFiles = CStatsWorld;

TEST_F( StatsFiles, EachLayoutIsReadRewrittenAndReadAgain )
{
	Service( "set tcp=refuse" );
	const std::string strValues = ValuesFile( m_idAlice );
	const std::map< std::string, std::map< std::string, std::string > > mapLayouts = {
		{ "current", { { SchemaFile(), File( "10", k_strSchema ) }, { strValues, k_strValuesFile } } },
		{ "installed schema", { { BasePath( "config/10_stats.vdf" ), k_szInstalledSchema }, { strValues, k_strValuesFile } } },
		{ "values under stats",
			{ { SchemaFile(), File( "10", k_strSchema ) },
				{ strValues, File( "cache", k_strHeader + Section( "stats", k_strValues ) ) } } },
		{ "combined", { { strValues, File( "10", k_strSchema + Section( "cache", k_strHeader + k_strValues ) ) } } },
	};
	for ( const auto &[strLayout, mapFiles] : mapLayouts )
	{
		SCOPED_TRACE( strLayout );
		for ( const auto &[strPath, strContents] : mapFiles )
			WriteWholeFile( strPath, strContents );
		for ( int iLife = 0; iLife < 2; iLife++ )
		{
			RunHostProcess( []( CTavokID tavokID ) { ReadOffline( tavokID ); }, m_idAlice );
			EXPECT_EQ( ReadWholeFile( strValues ), k_strValuesFile );
		}
		std::filesystem::remove_all( BasePath( "appcache/stats" ) );
		std::filesystem::remove( BasePath( "config/10_stats.vdf" ) );
	}
}

TEST_F( StatsFiles, OfflineARequestNeedsASchemaButNoValues )
{
	Service( "set tcp=refuse" );
	CClient ui = CClient::Local();
	StartOffline( ui, m_idAlice );
	CGame game( ui );
	EXPECT_EQ( game.Request(), k_EResultNoConnection );

	WriteWholeFile( SchemaFile(), File( "10", k_strSchema ) );
	WriteWholeFile( ValuesFile( m_idAlice ), k_strValuesFile.substr( 0, k_strValuesFile.size() - 9 ) );
	EXPECT_EQ( game.Request(), k_EResultOK );
	EXPECT_EQ( game.Stat< float >( "speed" ), 0.0f ) << "a damaged file counts as none";
}

TEST_F( StatsOnSmallDisk, AFullDiskIsReportedAndLeavesTheOldFile )
{
	std::filesystem::create_directories( BasePath( "appcache" ) );
	std::filesystem::create_directory_symlink( m_disk.Path(), BasePath( "appcache/stats" ) );
	Service( "user-stat alice 10 kills 7" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	const std::string strBefore = ReadWholeFile( ValuesFile( m_idAlice ) );
	EXPECT_THAT( strBefore, HasSubstr( Section( "1", Int( "data", 7 ) ) ) );

	CSpewCapture spew;
	m_disk.Fill();
	m_game.Set( "kills", 8 );
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	EXPECT_THAT( spew.Take(), HasSubstr( "CUserStats::SaveStatsToDisk( 10 ) failed to write stats data to disk for user [U:" ) );
	EXPECT_EQ( ReadWholeFile( ValuesFile( m_idAlice ) ), strBefore );
	EXPECT_EQ( Service( "user-stat alice 10 kills" ), "8" );
	std::filesystem::remove( m_disk.Path( "filler" ) );
}

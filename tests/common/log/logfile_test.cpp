#include "common/log/logfile.h"

#include "common/log/logger.h"
#include "public/rtime.h"
#include "tests/support/files.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <gtest/gtest.h>

class LogFile : public testing::Test
{
protected:
	LogFile()
	{
		static std::string s_strBaseFolder;
		s_strBaseFolder = m_dir.Path();
		CLogFile::SetBaseFolderFunc( [] { return s_strBaseFolder.c_str(); } );
		CLogger::ActivateLogGroup( k_ELogGroupCloud, 3, 0 );
		m_strStamp = OutputOf( "date '+[%F %T] ' -d @" + std::to_string( CRTime::RefreshCurrentTime() ) );
		m_strStamp.pop_back();
	}
	~LogFile() override
	{
		CLogFile::SetBaseFolderFunc( NULL );
		CLogger::ActivateLogGroup( k_ELogGroupCloud, 0, 0 );
	}

	std::string Line( const std::string &strText ) const { return m_strStamp + strText + "\r\n"; }
	std::string Path( const std::string &strName ) const { return m_dir.Path( "logs/" + strName + ".txt" ); }

	CTempDir m_dir;
	CSpewCapture m_spew;
	std::string m_strStamp;
};

TEST_F( LogFile, ALineGoesUnchangedToTheFileAndAtItsLevelToTheConsole )
{
	const std::string strText = "100%d %s" + std::string( 10000, 'x' );
	CLogFile( "cloud_log", k_ELogGroupCloud, 1 << 20, 3 ).Log( strText.c_str(), true );
	CLogFile( "cloud_log", k_ELogGroupCloud, 1 << 20, 4 ).Log( "quiet" );
	EXPECT_EQ( ReadWholeFile( Path( "cloud_log" ) ), "\n\n" + Line( strText ) + "\n\n" + Line( "quiet" ) );
	EXPECT_EQ( m_spew.Take(), Line( strText ) );
}

TEST_F( LogFile, AFullFileIsMovedAsideOnlyAtOpening )
{
	WriteWholeFile( Path( "log" ), "0123456789" );
	WriteWholeFile( Path( "log.previous" ), "older" );
	CLogFile log( "log", k_ELogGroupCloud, 10, 3 );
	log.Log( "one" );
	log.Log( "two" );
	EXPECT_EQ( ReadWholeFile( Path( "log.previous" ) ), "0123456789" );
	EXPECT_EQ( ReadWholeFile( Path( "log" ) ), "\n\n" + Line( "one" ) + Line( "two" ) );
}

TEST_F( LogFile, OnlyAnotherNameOpensAnotherFile )
{
	const std::string strLong( 40, 'n' );
	CLogFile log( strLong.c_str(), k_ELogGroupCloud, 1000, 3 );
	log.Log( "one" );
	log.SetName( strLong.c_str() );
	log.Log( "two" );
	log.SetName( "other" );
	log.Log( "three" );
	EXPECT_EQ( ReadWholeFile( Path( strLong.substr( 0, 31 ) ) ), "\n\n" + Line( "one" ) + Line( "two" ) );
	EXPECT_EQ( ReadWholeFile( Path( "other" ) ), "\n\n" + Line( "three" ) );
}

TEST_F( LogFile, AMaximumOfZeroSwitchesItOff )
{
	CLogFile( "log", k_ELogGroupCloud, 0, 1 ).Log( "nothing" );
	EXPECT_TRUE( std::filesystem::is_empty( m_dir.Path() ) );
	EXPECT_EQ( m_spew.Take(), "" );
}

TEST_F( LogFile, TwoProcessesWithOneLogKeepEachOthersLines )
{
	CLogFile logOfGame( "log", k_ELogGroupCloud, 1000, 3 );
	CLogFile logOfInstaller( "log", k_ELogGroupCloud, 1000, 3 );
	logOfGame.Log( "one" );
	logOfInstaller.Log( "two" );
	logOfGame.Log( "three" );
	logOfInstaller.Log( "four" );
	EXPECT_EQ(
		ReadWholeFile( Path( "log" ) ), "\n\n" + Line( "one" ) + "\n\n" + Line( "two" ) + Line( "three" ) + Line( "four" ) );
}

TEST_F( LogFile, AFileThatCannotBeOpenedIsTriedAgain )
{
	WriteWholeFile( m_dir.Path( "logs" ), "a file where the folder should be" );
	CLogFile log( "log", k_ELogGroupCloud, 1000, 3 );
	log.Log( "lost" );
	EXPECT_EQ( m_spew.Take(), Line( "lost" ) );

	std::filesystem::remove( m_dir.Path( "logs" ) );
	log.Log( "kept" );
	EXPECT_EQ( ReadWholeFile( Path( "log" ) ), "\n\n" + Line( "kept" ) );
}

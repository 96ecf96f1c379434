/*
 * Tests CFileReader and CFileWriter on real temporary files: positions, short reads, read-ahead,
 * whole-sector access, appending, a full disk and writes still under way. Reader results are
 * compared with a string in memory, writer results mostly with the file read back. Both classes
 * need a successful open before they read, write or seek, and opening again on the same object
 * replaces the file it had.
 */
#include "core1/filestream.h"

#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <random>
#include <thread>
#include <unistd.h>

using testing::HasSubstr;

TEST( FileReader, ReadsAndSeeksLikeAnIndexIntoTheBytes )
{
	CTempDir dir;
	const std::string strFile = RandomBytes( 100000 );
	const int64 cubFile = strFile.size();
	WriteWholeFile( dir.Path( "File" ), strFile );

	for ( uint32 cubReadAhead : { 0, 1, 20000 } )
	{
		CFileReader reader( false, cubReadAhead );
		ASSERT_TRUE( reader.BOpen( dir.Path( "file" ).c_str() ) );
		std::mt19937 random( cubReadAhead );
		int64 nPosition = 0;
		for ( int i = 0; i < 2000; i++ )
		{
			if ( random() % 3 == 0 )
			{
				// Near, so that it often lands in what was read ahead.
				int64 nTarget = std::clamp< int64 >( nPosition + int( random() % 20000 ) - 15000, 0, cubFile );
				ESeekOrigin eOrigin = ESeekOrigin( random() % 3 );
				// Indexed by the enum value: start, current position, end. From position 500 to
				// target 300 in this 100000-byte file the offsets are 300, -200 and -99700.
				const int64 rgnOrigins[] = { 0, nPosition, cubFile };
				ASSERT_TRUE( reader.Seek( nTarget - rgnOrigins[eOrigin], eOrigin ) );
				nPosition = nTarget;
			}

			// Mostly short reads; every eighth may reach 29999 bytes, more than the largest
			// read-ahead of 20000. Near the end substr clips the expected text, and the short
			// count must match.
			std::string strRead( random() % ( i % 8 ? 500 : 30000 ), '\0' );
			std::string strExpected = strFile.substr( nPosition, strRead.size() );
			uint32 cubRead;
			ASSERT_TRUE( reader.Read( strRead.data(), strRead.size(), &cubRead ) );
			ASSERT_TRUE( strRead.substr( 0, cubRead ) == strExpected ) << "at " << nPosition << ", ahead " << cubReadAhead;
			nPosition += cubRead;
			ASSERT_EQ( reader.Tell(), nPosition );
		}
	}
}

TEST( FileReader, FailsWhenClosedShortOrInError )
{
	CTempDir dir;
	WriteWholeFile( dir.Path( "four" ), "1234" );
	char rgchData[10];
	uint32 cubRead;

	CFileReader reader;
	ASSERT_TRUE( reader.BOpen( dir.Path( "four" ).c_str() ) );
	// Without a count pointer a short read is a failure, although the four bytes are consumed and
	// the position ends at 4. The failed seek leaves it there.
	EXPECT_FALSE( reader.Read( rgchData, 10 ) );
	EXPECT_FALSE( reader.Seek( -1, k_ESeekSet ) );
	EXPECT_EQ( reader.Tell(), 4 );

	// A failed open also gives up the file that was open before, so the calls after it must fail.
	EXPECT_FALSE( reader.BOpen( dir.Path( "missing" ).c_str() ) );
	EXPECT_FALSE( reader.Read( rgchData, 1, &cubRead ) || reader.Seek( 0, k_ESeekSet ) );

	ASSERT_TRUE( reader.BOpen( dir.Path().c_str() ) );
	EXPECT_FALSE( reader.Read( rgchData, 1, &cubRead ) );
}

TEST( FileReader, UnbufferedTakesWholeSectorsOnly )
{
	CTempDir dir;
	const std::string strFile = RandomBytes( 1 << 20 );
	WriteWholeFile( dir.Path( "file" ), strFile );
	CSpewCapture spew;
	CFileReader reader( true, 8192 );
	EXPECT_THAT( spew.Take(), HasSubstr( "unReadAheadChunkSize should be zero" ) );

	ASSERT_TRUE( reader.BOpen( dir.Path( "file" ).c_str() ) );
	uint32 cubSector = reader.GetUnbufferedIOSectorSize();
	std::string strRead( 2 * cubSector, '\0' );
	EXPECT_FALSE( reader.Read( strRead.data(), 1000 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "a multiple of the sector size" ) );
	EXPECT_FALSE( reader.Seek( 1000, k_ESeekSet ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "not sector aligned" ) );

	ASSERT_TRUE( reader.Seek( cubSector, k_ESeekSet ) && reader.Read( strRead.data(), strRead.size() ) );
	EXPECT_TRUE( strRead == strFile.substr( cubSector, strRead.size() ) );
	reader.Close();
	EXPECT_EQ( reader.GetUnbufferedIOSectorSize(), 0u );
}

TEST( FileWriter, WritesAppendsAndStartsOver )
{
	CTempDir dir;
	std::string strPath = dir.Path( "New/Log" );
	CFileWriter writer;
	EXPECT_FALSE( writer.Write( "x", 1 ) || writer.Seek( 0, k_ESeekSet ) );

	ASSERT_TRUE( writer.BSetFile( strPath.c_str() ) && writer.Write( "first ", 6 ) );
	EXPECT_EQ( std::filesystem::status( strPath ).permissions(), std::filesystem::perms::owner_all );

	ASSERT_TRUE( writer.BSetFile( dir.Path( "new/log" ).c_str(), true ) );
	EXPECT_EQ( writer.GetPosition(), 6 );
	char rgchLine[8];
	EXPECT_EQ( writer.Printf( rgchLine, sizeof( rgchLine ), "%s %d", "line", 12345 ), 7 );
	EXPECT_TRUE( writer.Seek( 0, k_ESeekSet ) && writer.Write( "F", 1 ) );
	// Counts bytes written and ignores the seek: 6 + 7 + 1 = 14, while the file has 13 bytes
	// because "F" overwrote "f".
	EXPECT_EQ( writer.GetPosition(), 14 );
	EXPECT_EQ( ReadWholeFile( strPath ), "First line 12" );

	ASSERT_TRUE( writer.BSetFile( strPath.c_str() ) );
	EXPECT_EQ( ReadWholeFile( strPath ), "" );
	EXPECT_FALSE( writer.BSetFile( dir.Path().c_str() ) || writer.BIsOpen() );
}

TEST( FileStreams, ReachBeyondFourGigabytes )
{
	// 5 GiB, past what 32 bits hold; cut to them it would become 1 GiB.
	constexpr int64 k_nFar = 5ll << 30;
	CTempDir dir;
	CFileWriter writer;
	ASSERT_TRUE( writer.BSetFile( dir.Path( "sparse" ).c_str() ) && writer.Seek( k_nFar, k_ESeekSet ) && writer.Write( "x", 1 ) );

	CFileReader reader;
	char ch = 0;
	ASSERT_TRUE( reader.BOpen( dir.Path( "sparse" ).c_str() ) && reader.Seek( -1, k_ESeekEnd ) );
	EXPECT_EQ( reader.Tell(), k_nFar );
	EXPECT_TRUE( reader.Read( &ch, 1 ) && ch == 'x' );
}

TEST( FileWriter, AWriteThatOnlyPartlyFitsTheDiskFails )
{
	CSmallDisk disk;
	std::string strData( 100000, 'x' );
	std::vector< char > vecBuffer( strData.size() + 1 );
	CFileWriter writer;

	ASSERT_TRUE( writer.BSetFile( disk.Path( "file" ).c_str() ) );
	EXPECT_FALSE( writer.Write( strData.data(), strData.size() ) );
	// Grows by the requested 100000 although 65536 bytes reached the disk, so after a failure it
	// does not tell the file's size.
	EXPECT_EQ( writer.GetPosition(), 100000 );
	EXPECT_EQ( ReadWholeFile( disk.Path( "file" ) ).size(), 65536u );

	ASSERT_TRUE( writer.BSetFile( disk.Path( "file" ).c_str() ) );
	EXPECT_EQ( writer.Printf( vecBuffer.data(), vecBuffer.size(), "%s", strData.c_str() ), 0 );
}

TEST( FileWriter, WorksInAHostThatClosedItsInput )
{
	CTempDir dir;
	int fdInput = dup( STDIN_FILENO );
	// The next open gets the lowest free descriptor, 0, which must count as open. The inner scope
	// ends the writer before descriptor 0 is put back.
	close( STDIN_FILENO );
	{
		CFileWriter writer;
		EXPECT_TRUE( writer.BSetFile( dir.Path( "file" ).c_str() ) && writer.BIsOpen() && writer.Write( "x", 1 ) );
	}
	dup2( fdInput, STDIN_FILENO );
	close( fdInput );
}

TEST( FileWriter, OnlyTheOpeningThreadWaitsForAsynchronousWrites )
{
	struct CAsyncWriter : CFileWriter
	{
		CAsyncWriter() { m_bAsyncRequested = true; }
		using CFileWriter::m_cubOutstanding;
	} writer;
	CTempDir dir;
	ASSERT_TRUE( writer.BSetFile( dir.Path( "file" ).c_str() ) );

	CSpewCapture spew;
	EXPECT_FALSE( writer.Seek( 0, k_ESeekSet ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "not supported with async io" ) );

	// Pretends that 100 bytes are under way. If Flush waited on the completion thread, that thread
	// could not reach the line that clears the count, and both would hang. The pause gives the
	// opening thread's Flush something to wait for.
	writer.m_cubOutstanding = 100;
	std::jthread completion( [&] {
		writer.Flush();
		CFileWriter::SleepMilliseconds( 30 );
		writer.m_cubOutstanding = 0;
	} );
	writer.Flush();
	EXPECT_EQ( writer.m_cubOutstanding, 0u );
}

#include "common/zip/zipwriter.h"

#include "common/zip/zipdeflate.h"
#include "common/zip/zipreader.h"
#include "tests/support/archives.h"
#include "tests/support/files.h"
#include "tests/support/process.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>

static HZipArchive CreateFileArchive( std::string strPath )
{
	return ZipWriterCreate( strPath.data(), 0, k_EZipSourceFileName );
}

static EZipResult AddBytes( HZipArchive hArchive, const std::string &strName, const std::string &strContent )
{
	return ZipWriterAdd( hArchive, strName.c_str(), strContent.data(), strContent.size(), k_EZipSourceMemory );
}

static EZipResult AddFile( HZipArchive hArchive, const char *pchName, const std::string &strPath )
{
	return ZipWriterAdd( hArchive, pchName, strPath.c_str(), 0, k_EZipSourceFileName );
}

// The names of the members, from an archive that unzip has tested.
static std::string TestedNames( const std::string &strPath )
{
	return OutputOf( "unzip -tqq " + strPath + " && unzip -Z1 " + strPath );
}

TEST( ZipWriter, WritesWhatUnzipAndPythonRead )
{
	setenv( "TZ", "UTC", 1 );
	CTempDir dir;
	const std::string strText = CompressibleBytes( 300000 ), strNoise = RandomBytes( 100000 );
	WriteWholeFile( dir.Path( "text" ), strText );
	OutputOf( "cd " + dir.Path() + " && chmod 451 text && touch -d '2030-02-03 04:05:07' text && touch -d @5 empty" );

	HZipArchive hArchive = CreateFileArchive( dir.Path( "a.zip" ) );
	int fd = open( dir.Path( "text" ).c_str(), O_RDONLY );
	lseek( fd, 1000, SEEK_SET );
	EXPECT_EQ( AddFile( hArchive, "by\\name.zipx", dir.Path( "text" ) ), k_EZipResultOK );
	EXPECT_EQ( ZipWriterAdd( hArchive, "data.ZIP", PvFromZipDescriptor( fd ), 0, k_EZipSourceDescriptor ), k_EZipResultOK );
	EXPECT_EQ( AddBytes( hArchive, "noise", strNoise ), k_EZipResultOK );
	EXPECT_EQ( AddFile( hArchive, "empty", dir.Path( "empty" ) ), k_EZipResultOK );
	EXPECT_EQ( ZipWriterGetMemory( hArchive, NULL, NULL ), k_EZipResultNotMemory );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultOK );
	EXPECT_EQ( close( fd ), 0 );

	EXPECT_EQ( TestedNames( dir.Path( "a.zip" ) ), "by/name.zipx\ndata.ZIP\nnoise\nempty\n" );
	EXPECT_TRUE( OutputOf( "unzip -p " + dir.Path( "a.zip" ) ) == strText + strText + strNoise );

	auto Listed = [&]( const std::string &strFormat, const std::string &strSlice ) {
		return EvaluatePython(
			"'|'.join( f'" + strFormat + "' for i in zipfile.ZipFile( io.BytesIO( data ) ).infolist()" + strSlice + " ).encode()",
			ReadWholeFile( dir.Path( "a.zip" ) ) );
	};
	EXPECT_EQ(
		Listed( "{i.compress_type} {i.flag_bits} {i.external_attr:x}", "[:3]" ), "8 2 81400000|0 0 81400000|8 2 81800000" );
	EXPECT_EQ( Listed( "{i.date_time} {i.extra.hex()}", "[::3]" ),
		"(2030, 2, 3, 4, 5, 6) 555405000773930771|(1980, 1, 1, 0, 0, 0) 555405000705000000" );
	EXPECT_EQ( Listed( "{i.compress_size}", "[3:]" ), "2" );
}

TEST( ZipWriter, MemoryHoldsOneByteLessThanItsSize )
{
	const std::string strContent = CompressibleBytes( 5000 );
	HZipArchive hArchive = ZipWriterCreate( NULL, 10000, k_EZipSourceMemory );
	void *pvArchive;
	uint32 cubArchive;
	EXPECT_EQ( AddBytes( hArchive, "a", strContent ), k_EZipResultOK );
	ASSERT_EQ( ZipWriterGetMemory( hArchive, &pvArchive, &cubArchive ), k_EZipResultOK );
	EXPECT_EQ( AddBytes( hArchive, "b", "late" ), k_EZipResultEnded );
	std::string strRead( 5000, '#' );
	EXPECT_TRUE( BUnzipFirstEntryToMemory( pvArchive, cubArchive, strRead.data(), 5000 ) );
	EXPECT_EQ( strRead, strContent );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultOK );

	for ( uint32 cubBlock : { cubArchive, cubArchive + 1 } )
	{
		EZipResult eExpected = cubBlock > cubArchive ? k_EZipResultOK : k_EZipResultWrite;
		std::vector< uint8 > vecBlock( cubBlock );
		hArchive = ZipWriterCreate( vecBlock.data(), cubBlock, k_EZipSourceMemory );
		EXPECT_EQ( AddBytes( hArchive, "a", strContent ), k_EZipResultOK );
		EXPECT_EQ( ZipWriterGetMemory( hArchive, NULL, NULL ), eExpected );
		EXPECT_EQ( ZipWriterClose( hArchive ), eExpected );
	}

	hArchive = ZipWriterCreate( NULL, 500, k_EZipSourceMemory );
	EXPECT_EQ( AddBytes( hArchive, "a", strContent ), k_EZipResultMemorySize );
	EXPECT_EQ( AddBytes( hArchive, "b", "b" ), k_EZipResultFailed );
	ZipWriterClose( hArchive );
}

TEST( ZipWriter, ListsNoMemberThatFailedAndGoesOn )
{
	CTempDir dir;
	WriteWholeFile( dir.Path( "huge" ), "" );
	std::filesystem::resize_file( dir.Path( "huge" ), 1ull << 32 );

	HZipArchive hArchive = CreateFileArchive( dir.Path( "a.zip" ) );
	EXPECT_EQ( AddBytes( hArchive, "first", "content" ), k_EZipResultOK );
	EXPECT_EQ( AddFile( hArchive, "unreadable", dir.Path() ), k_EZipResultRead );
	EXPECT_EQ( AddFile( hArchive, "unreadable.gz", dir.Path() ), k_EZipResultRead );
	EXPECT_EQ( AddFile( hArchive, "missing", dir.Path( "missing" ) ), k_EZipResultNoFile );
	EXPECT_EQ( AddFile( hArchive, "huge", dir.Path( "huge" ) ), k_EZipResultFailed );
	EXPECT_EQ( ZipWriterAdd( hArchive, "folder", NULL, 0, k_EZipSourceFolder ), k_EZipResultFailed );
	EXPECT_EQ( AddBytes( hArchive, "empty", "" ), k_EZipResultArgs );
	EXPECT_EQ( AddBytes( hArchive, "", "content" ), k_EZipResultArgs );
	EXPECT_EQ( AddBytes( hArchive, std::string( 4096, 'n' ), "content" ), k_EZipResultArgs );
	EXPECT_EQ( AddBytes( hArchive, "last", "content" ), k_EZipResultOK );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultOK );
	EXPECT_EQ( TestedNames( dir.Path( "a.zip" ) ), "first\nlast\n" );
}

TEST( ZipWriter, RefusesMoreMembersThanTheDirectoryCounts )
{
	CTempDir dir;
	HZipArchive hArchive = CreateFileArchive( dir.Path( "a.zip" ) );
	for ( int i = 0; i < 65535; i++ )
		ASSERT_EQ( AddBytes( hArchive, std::to_string( i ) + ".gz", "x" ), k_EZipResultOK );
	EXPECT_EQ( AddBytes( hArchive, "one more", "x" ), k_EZipResultFailed );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultOK );
	EXPECT_TRUE( TestedNames( dir.Path( "a.zip" ) ).ends_with( "\n65534.gz\n" ) );
}

TEST( ZipWriter, RefusesTheMemberThatWouldEndBeyondFourGigabytes )
{
	const std::string strSixtyFourth( 64 << 20, 'x' );
	HZipArchive hArchive = CreateFileArchive( "/dev/null" );
	for ( int i = 1; i < 64; i++ )
		ASSERT_EQ( AddBytes( hArchive, "stored.gz", strSixtyFourth ), k_EZipResultOK ) << i;
	EXPECT_EQ( AddBytes( hArchive, "stored.gz", strSixtyFourth ), k_EZipResultFailed );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultOK );
}

TEST( ZipWriter, ReportsAFullDisk )
{
	CSmallDisk disk;
	HZipArchive hArchive = CreateFileArchive( disk.Path( "a.zip" ) );
	EXPECT_EQ( AddBytes( hArchive, "a", RandomBytes( 200000 ) ), k_EZipResultWrite );
	EXPECT_EQ( ZipWriterClose( hArchive ), k_EZipResultWrite );
}

TEST( ZipWriter, HandlesOfTheTwoKindsDoNotMix )
{
	std::string strZip = ZipFromPython( "z.writestr( 'a', 'text' )" );
	HZipArchive hReader = ZipReaderOpen( strZip.data(), strZip.size(), k_EZipSourceMemory, NULL, false );
	HZipArchive hWriter = ZipWriterCreate( NULL, 100, k_EZipSourceMemory );
	EXPECT_TRUE( BIsZipReaderHandle( hReader ) && BIsZipWriterHandle( hWriter ) && BIsZipWriterHandle( NULL ) );
	EXPECT_FALSE( BIsZipReaderHandle( hWriter ) || BIsZipWriterHandle( hReader ) );
	EXPECT_EQ( ZipWriterClose( hReader ), k_EZipResultWrongMode );
	EXPECT_EQ( ZipReaderClose( hWriter ), k_EZipResultWrongMode );
	EXPECT_EQ( ZipWriterClose( hWriter ), k_EZipResultOK );
	EXPECT_EQ( ZipWriterClose( NULL ), k_EZipResultArgs );
	EXPECT_EQ( ZipReaderClose( hReader ), k_EZipResultOK );

	char szText[100];
	DescribeZipWriterResult( k_EZipResultRecent, szText, sizeof( szText ) );
	EXPECT_STREQ( szText, "Caller: faulty arguments" );
}

TEST( ZipDeflate, RefusesALevelItDoesNotHave )
{
	uint16 usFlags = 0;
	DeflateState_t state;
	state.m_nLevel = 9;
	EXPECT_EQ( state.Compress( &usFlags ), 0u );
	EXPECT_STREQ( state.m_pchError, "bad pack level" );
}

#include "common/zip/zipreader.h"

#include "common/zip/zipdirectory.h"
#include "tests/support/archives.h"
#include "tests/support/files.h"
#include "tests/support/process.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;

// A reader over its own copy of an archive.
class CReader
{
public:
	explicit CReader( std::string strZip, const std::string &strRoot = "" )
		: m_strZip( std::move( strZip ) ),
		  m_hArchive( ZipReaderOpen( m_strZip.data(), m_strZip.size(), k_EZipSourceMemory, strRoot.c_str(), true ) )
	{}
	~CReader() { ZipReaderClose( m_hArchive ); }

	operator HZipArchive() const { return m_hArchive; }

	EZipResult ExtractTo( int iIndex, std::string strPath )
	{
		return ZipReaderExtract( m_hArchive, iIndex, strPath.data(), 0, k_EZipSourceFileName );
	}

private:
	std::string m_strZip;
	HZipArchive m_hArchive;
};

static std::string ContentOf( HZipArchive hArchive, int iIndex )
{
	ZipEntry_t entry = {};
	EXPECT_EQ( ZipReaderGetEntry( hArchive, iIndex, &entry ), k_EZipResultOK );
	std::string strContent( entry.m_cubUncompressed, '#' );
	EXPECT_EQ( ZipReaderExtract( hArchive, iIndex, strContent.data(), strContent.size(), k_EZipSourceMemory ), k_EZipResultMore );
	return strContent;
}

static std::string RecentResultText()
{
	char szText[100];
	DescribeZipReaderResult( k_EZipResultRecent, szText, sizeof( szText ) );
	return szText;
}

TEST( ZipReader, ReadsWhatOthersWriteFromEverySource )
{
	CTempDir dir;
	const std::string strText = CompressibleBytes( 300000 ), strNoise = RandomBytes( 40000 );
	WriteWholeFile( dir.Path( "text" ), strText );
	WriteWholeFile( dir.Path( "noise" ), strNoise );
	const std::string strEnter = "cd " + dir.Path() + " && ";
	const std::string strBoth = "z.writestr( 'text', data[:300000] ); z.writestr( 'noise', data[300000:] )";

	const std::pair< const char *, std::string > rgArchives[] = {
		{ "deflated", OutputOf( strEnter + "zip -q a text noise && cat a.zip" ) },
		{ "stored", OutputOf( strEnter + "zip -q -0 b text noise && cat b.zip" ) },
		{ "sizes behind the data", OutputOf( strEnter + "zip -q - text noise | cat" ) },
		{ "behind a stub", RandomBytes( 300, 2 ) + ZipFromPython( strBoth, strText + strNoise ) },
		{ "longest comment", ZipFromPython( strBoth + "; z.comment = b'c' * 65513", strText + strNoise ) },
	};
	for ( const auto &[pchCase, strZip] : rgArchives )
	{
		SCOPED_TRACE( pchCase );
		WriteWholeFile( dir.Path( "whole" ), strZip );
		WriteWholeFile( dir.Path( "appended" ), "ahead" + strZip );
		int fd = open( dir.Path( "appended" ).c_str(), O_RDONLY );
		lseek( fd, 5, SEEK_SET );
		HZipArchive rghArchives[] = {
			ZipReaderOpen( strZip.data(), strZip.size(), k_EZipSourceMemory, NULL, false ),
			ZipReaderOpen( dir.Path( "whole" ).c_str(), 0, k_EZipSourceFileName, NULL, false ),
			ZipReaderOpen( PvFromZipDescriptor( fd ), 0, k_EZipSourceDescriptor, NULL, false ),
		};
		close( fd );

		for ( HZipArchive hArchive : rghArchives )
		{
			EXPECT_TRUE( ContentOf( hArchive, 1 ) == strNoise );
			EXPECT_TRUE( ContentOf( hArchive, 0 ) == strText );
			EXPECT_EQ( ZipReaderClose( hArchive ), k_EZipResultOK );
		}
	}
}

TEST( ZipReader, FindsTheEndRecordOnEveryBorderOfItsSearch )
{
	const std::string strZip = ZipFromPython( "z.writestr( 'a', 'text' )" );
	for ( size_t cubBehind = 990; cubBehind < 1030; cubBehind++ )
		EXPECT_TRUE( CReader( strZip + std::string( cubBehind, 'c' ) ) ) << cubBehind;
	EXPECT_FALSE( CReader( strZip + std::string( 65514, 'c' ) ) );
}

TEST( ZipReader, ListsAndFindsAmongAThousandEntries )
{
	CReader reader( ZipFromPython( "[ z.writestr( f'DATA/File{i}.BIN', str( i ) * 50 ) for i in range( 1000 ) ]" ) );
	ZipEntry_t entry;
	ASSERT_EQ( ZipReaderGetEntry( reader, -1, &entry ), k_EZipResultOK );
	EXPECT_EQ( entry.m_nIndex, 1000 );
	EXPECT_EQ( ZipReaderGetEntry( reader, 1000, &entry ), k_EZipResultArgs );
	EXPECT_EQ( ZipReaderGetEntry( reader, -2, &entry ), k_EZipResultArgs );

	for ( int i = 0; i < 1000; i++ )
	{
		int iEntry = i * 601 % 1000;
		std::string strExpected;
		for ( int cRepeats = 0; cRepeats < 50; cRepeats++ )
			strExpected += std::to_string( iEntry );
		ASSERT_EQ( ContentOf( reader, iEntry ), strExpected );
	}

	int32 iIndex;
	EXPECT_EQ( ZipReaderFindEntry( reader, "data/file77.bin", true, &iIndex, &entry ), k_EZipResultOK );
	EXPECT_EQ( iIndex, 77 );
	EXPECT_STREQ( entry.m_szName, "DATA/File77.BIN" );
	EXPECT_EQ( ZipReaderFindEntry( reader, "DATA/File999.BIN", false, NULL, NULL ), k_EZipResultOK );
	EXPECT_EQ( ZipReaderFindEntry( reader, "data/file77.bin", false, NULL, NULL ), k_EZipResultNotFound );
	EXPECT_EQ( ZipReaderFindEntry( reader, "data\\file77.bin", true, &iIndex, &entry ), k_EZipResultNotFound );
	EXPECT_EQ( iIndex, -1 );
	EXPECT_EQ( entry.m_nIndex, -1 );
}

TEST( ZipReader, DeliversAMemberInPiecesAndBeginsAgainAfterAnother )
{
	const std::string strContent = CompressibleBytes( 1000 );
	CReader reader( ZipFromPython( "z.writestr( 'a', data ); z.writestr( 'b', data, zipfile.ZIP_STORED )", strContent ) );
	char rgchPiece[100];
	for ( int iIndex : { 0, 1 } )
	{
		ZipReaderExtract( reader, iIndex, rgchPiece, 100, k_EZipSourceMemory );
		ZipReaderExtract( reader, 1 - iIndex, rgchPiece, 100, k_EZipSourceMemory );

		std::string strRead;
		for ( int i = 0; i < 10; i++ )
		{
			EXPECT_EQ( ZipReaderExtract( reader, iIndex, rgchPiece, 100, k_EZipSourceMemory ), k_EZipResultMore );
			strRead.append( rgchPiece, 100 );
		}
		EXPECT_EQ( ZipReaderExtract( reader, iIndex, rgchPiece, 100, k_EZipSourceMemory ), k_EZipResultOK );
		EXPECT_EQ( strRead, strContent );
	}
}

TEST( ZipReader, AnswersEachKindOfDamageWhereItShows )
{
	const std::string strZip = ZipFromPython( "z.writestr( 'a', data )", CompressibleBytes( 1000 ) );
	const std::string strShort = ZipFromPython( "z.writestr( 'a', data )", CompressibleBytes( 500 ) );
	const std::string strStored = ZipFromPython( "z.writestr( 'a', data, zipfile.ZIP_STORED )", CompressibleBytes( 500 ) );
	CTempDir dir;
	EXPECT_FALSE( CReader( ZipFromPython( "pass" ) ) ) << "nothing but an end record";
	EXPECT_FALSE( CReader( Patched( strZip, -18, 1, 2 ) ) ) << "a second disk";
	EXPECT_FALSE( CReader( Patched( strZip, -14, 2, 2 ) ) ) << "counts that differ";
	EXPECT_FALSE( CReader( Patched( strZip, -6, 0xFFFFFFF0 ) ) ) << "a directory whose end wraps around";

	const struct
	{
		const char *m_pchCase;
		std::string m_strZip;
		EZipResult m_eDescribed, m_eExtracted;
	} rgCases[] = {
		{ "CRC", WithZipField( strZip, k_EZipFieldCRC, 1 ), k_EZipResultOK, k_EZipResultMore },
		{ "method", WithZipField( strZip, k_EZipFieldMethod, 12 ), k_EZipResultCorrupt, k_EZipResultFlate },
		{ "local method", Patched( strZip, k_EZipFieldMethod, 0, 2 ), k_EZipResultCorrupt, k_EZipResultFlate },
		{ "local size", Patched( strZip, k_EZipFieldSize, 7 ), k_EZipResultCorrupt, k_EZipResultFlate },
		{ "local extra length", Patched( strZip, 28, 60000, 2 ), k_EZipResultRead, k_EZipResultFlate },
		{ "block type", Patched( strZip, 31, 0x07, 1 ), k_EZipResultOK, k_EZipResultFlate },
		{ "data cut", WithZipField( strZip, k_EZipFieldCompressedSize, 50 ), k_EZipResultOK, k_EZipResultFlate },
		{ "deflated data short", WithZipField( strShort, k_EZipFieldSize, 501 ), k_EZipResultOK, k_EZipResultFlate },
		{ "stored data short", WithZipField( strStored, k_EZipFieldSize, 501 ), k_EZipResultOK, k_EZipResultFlate },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchCase );
		CReader reader( test.m_strZip );
		ZipEntry_t entry;
		char rgchContent[1000];
		EXPECT_EQ( ZipReaderGetEntry( reader, 0, &entry ), test.m_eDescribed );
		EXPECT_EQ( ZipReaderExtract( reader, 0, rgchContent, 1000, k_EZipSourceMemory ), test.m_eExtracted );
		EXPECT_EQ( BUnzipFirstEntryToMemory( test.m_strZip.data(), test.m_strZip.size(), rgchContent, 1000 ),
			test.m_eExtracted == k_EZipResultMore );
		EXPECT_EQ( reader.ExtractTo( 0, dir.Path( "a" ) ) == k_EZipResultOK, test.m_eExtracted == k_EZipResultMore );
	}
}

TEST( ZipReader, TakesTimesFromTheExtraRecordElseFromTheLocalCalendar )
{
	setenv( "TZ", "EAST-2", 1 );
	CReader reader( ZipFromPython( "z.writestr( zipfile.ZipInfo( 'a', ( 2001, 9, 9, 3, 46, 40 ) ), 'a' ); "
								   "b = zipfile.ZipInfo( 'b', ( 2001, 9, 9, 3, 46, 40 ) ); "
								   "b.extra = b'xx\\1\\0?' + b'UT\\11\\0\\7' + b'\\1\\0\\0\\0' + b'\\2\\0\\0\\0'; "
								   "z.writestr( b, 'b' )" ) );
	ZipEntry_t entry;
	ASSERT_EQ( ZipReaderGetEntry( reader, 0, &entry ), k_EZipResultOK );
	EXPECT_EQ( entry.m_tModify, 1000000000 );
	ASSERT_EQ( ZipReaderGetEntry( reader, 1, &entry ), k_EZipResultOK );
	EXPECT_EQ( entry.m_tModify, 1 );
	EXPECT_EQ( entry.m_tAccess, 2 );
	EXPECT_EQ( entry.m_tCreate, 1000000000 ) << "announced, but beyond the field";
}

TEST( ZipReader, ExtractsATreeWithItsFoldersLinksAndTimes )
{
	CTempDir source, target;
	WriteWholeFile( source.Path( "top/deep/file" ), CompressibleBytes( 100000 ) );
	WriteWholeFile( source.Path( "short" ), "short" );
	WriteWholeFile( target.Path( "short" ), "something longer" );
	OutputOf( "cd " + source.Path() + " && mkdir empty && ln -s ../short top/link && touch -d @1000000001 short" );

	CReader reader( OutputOf( "cd " + source.Path() + " && zip -qy - top/deep/file top/link empty short" ), target.Path( "" ) );
	ZipEntry_t entry;
	for ( int i = 0; i < 4; i++ )
	{
		ASSERT_EQ( ZipReaderGetEntry( reader, i, &entry ), k_EZipResultOK );
		EXPECT_EQ( reader.ExtractTo( i, target.Path( entry.m_szName ) ), k_EZipResultOK ) << entry.m_szName;
	}
	EXPECT_EQ( OutputOf( "diff -r --no-dereference " + source.Path() + " " + target.Path() ), "" );
	EXPECT_EQ( OutputOf( "stat -c %Y " + target.Path( "short" ) ), "1000000001\n" );
}

TEST( ZipReader, MakesNoLinkOrFolderThatLeadsOutOfTheRoot )
{
	const struct
	{
		std::string m_strName, m_strTarget;
		bool m_bMade;
	} rgLinks[] = {
		{ "down", "a/b", true }, { "a/b/up", "./../../file", true }, { "a/b/top", "../..", true }, { "absolute", "/etc", false },
		{ "parent", "..", false }, { "a/b/over", "../../../root", false },
		{ "undone", "a/b/top/..", false },   // inside by its letters only
		{ "a/b/top/shallow", "..", false },  // really stands in the root
	};
	std::string strStatements = "z.writestr( '../beside/', '' )";
	for ( const auto &link : rgLinks )
		strStatements += "; z.writestr( entry( '" + link.m_strName + "', 0o120777 ), '" + link.m_strTarget + "' )";

	CTempDir dir;
	fs::create_directories( dir.Path( "root/a/b" ) );
	CReader reader( ZipFromPython( strStatements ), dir.Path( "root/" ) );
	EXPECT_EQ( reader.ExtractTo( 0, dir.Path( "root/../beside/" ) ), k_EZipResultOK );
	EXPECT_FALSE( fs::exists( dir.Path( "beside" ) ) );

	int iIndex = 1;
	for ( const auto &link : rgLinks )
	{
		std::string strPath = dir.Path( "root/" + link.m_strName );
		EXPECT_EQ( reader.ExtractTo( iIndex++, strPath ), link.m_bMade ? k_EZipResultOK : k_EZipResultWrite ) << link.m_strName;
		EXPECT_EQ( fs::is_symlink( strPath ), link.m_bMade ) << link.m_strName;
	}
}

TEST( ZipReader, ReportsATargetThatCannotBeWritten )
{
	CSmallDisk disk;
	CReader reader( ZipFromPython( "z.writestr( 'a', b'a' * 100000 )" ) );
	EXPECT_EQ( reader.ExtractTo( 0, disk.Path( "a" ) ), k_EZipResultWrite );
	EXPECT_EQ( reader.ExtractTo( 0, disk.Path( "a/below a file" ) ), k_EZipResultNoFile );
	EXPECT_EQ( ZipReaderExtract( reader, 0, PvFromZipDescriptor( -1 ), 0, k_EZipSourceDescriptor ), k_EZipResultWrite );
}

TEST( ZipReader, KeepsEachThreadsMostRecentResult )
{
	EXPECT_FALSE( ZipReaderOpen( "/no/such/archive", 0, k_EZipSourceFileName, NULL, false ) );
	std::thread( [] {
		EXPECT_FALSE( ZipReaderOpen( "", 0, k_EZipSourceMemory, "no slash at the end", false ) );
		EXPECT_EQ( RecentResultText(), "Caller: faulty arguments" );
		EXPECT_FALSE( ZipReaderOpen( PvFromZipDescriptor( -1 ), 0, k_EZipSourceDescriptor, NULL, false ) );
		EXPECT_EQ( RecentResultText(), "Culdn't duplicate handle" );
	} ).join();
	EXPECT_EQ( RecentResultText(), "Couldn't create/open file" );

	char szText[10];
	EXPECT_EQ( DescribeZipReaderResult( k_EZipResultCorrupt, szText, sizeof( szText ) ), 35u );
	EXPECT_STREQ( szText, "Zipfile i" );
	EXPECT_EQ( DescribeZipReaderResult( 5, NULL, 0 ), strlen( "unknown zip result code" ) );
}

TEST( ZipDirectory, HandsOutCommentsAndExtraFieldsAndComparesTheCRC )
{
	const std::string strGood = ZipFromPython( "a = zipfile.ZipInfo( 'name' ); a.extra = b'xx\\1\\0?'; a.comment = b'member'; "
											   "z.writestr( a, 'content' ); z.comment = b'archive'" );
	for ( const std::string &strZip : { strGood, WithZipField( strGood, k_EZipFieldCRC, 1 ) } )
	{
		ZipSource_t source;
		ZipDirectory_t directory( source );
		source.Open( strZip.data(), strZip.size(), k_EZipSourceMemory );
		ASSERT_TRUE( directory.BOpen() );

		char szText[20], rgchName[2];
		EXPECT_EQ( directory.GetComment( szText ), k_EZipStatusOK );
		EXPECT_STREQ( szText, "archive" );
		EXPECT_EQ( directory.GetEntryTexts( rgchName, {}, szText ), k_EZipStatusOK );
		EXPECT_EQ( std::string( rgchName, 2 ) + szText, "namember" );

		EXPECT_EQ( directory.ReadMember( szText, 4 ), k_EZipStatusBadParameter );
		ASSERT_EQ( directory.OpenMember( true ), k_EZipStatusOK );
		EXPECT_EQ( directory.ReadMemberLocalExtra( szText, 2 ), 2 );
		EXPECT_EQ( directory.ReadMemberLocalExtra( NULL, 0 ), 3 );
		EXPECT_EQ( directory.ReadMember( szText, 4 ), 4 );
		EXPECT_EQ( directory.TellMember(), 4 );
		EXPECT_EQ( directory.ReadMember( szText, 20 ), 3 );
		EXPECT_EQ( directory.IsMemberAtEnd(), 1 );
		EXPECT_EQ( directory.CloseMember(), strZip == strGood ? k_EZipStatusOK : k_EZipStatusBadCRC );
		EXPECT_EQ( directory.GoToNextEntry(), k_EZipStatusEndOfList );
	}
}

/*
 * Exercises the core1 file functions on real files: loading, writing, replacing, copying, listing
 * and their failures, along with date formatting and the directory watcher. Tests built on the
 * FileIO fixture use names relative to the working folder it holds. Many results are compared with
 * an independent source such as std::filesystem, ReadWholeFile or a shell command. The definitions
 * of open and linkat replace the C library's and, steered by a thread-local switch, let one test's
 * thread see a file system without nameless files or links.
 */
#include "core1/fileio.h"

#include "core0/threadtools.h"
#include "core1/dirwatcher.h"
#include "core1/filereplacement.h"
#include "core1/filewrapper.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"
#include "tests/support/workingdir.h"

#include <fcntl.h>
#include <filesystem>
#include <locale.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

class FileIO : public testing::Test
{
protected:
	CWorkingDir m_dir;
};

void Fill( CUtlBuffer &buffer, std::string_view data )
{
	buffer.CopyBuffer( data.data(), data.size() );
}

std::string Contents( const CUtlBuffer &buffer )
{
	return std::string( static_cast< const char * >( buffer.Base() ), buffer.TellMaxPut() );
}

// Keeps the iterator's own order. The extra BNextFile after the loop checks that a finished
// iterator stays finished.
std::vector< std::string > Names( CDirIterator &&it )
{
	std::vector< std::string > vecNames;
	while ( it.BNextFile() )
		vecNames.push_back( it.CurrentFileName() );
	EXPECT_FALSE( it.BNextFile() );
	return vecNames;
}

// What the file systems of this thread cannot do.
enum ELack
{
	k_ELackNothing,
	k_ELackNamelessFiles,
	k_ELackLinks,
};
// Per thread, so that switching a feature off does not disturb other threads. It outlives the test
// that sets it and has to be put back.
thread_local ELack s_eLack = k_ELackNothing;

}  // namespace

// These take the place of the C library's functions in this program.
int open( const char *pchPath, int nFlags, ... )
{
	va_list args;
	va_start( args, nFlags );
	const mode_t mode = va_arg( args, mode_t );  // not passed, and not used, where no file is created
	va_end( args );
	// Set beforehand for the refused case; a failing openat overwrites it, and after a success
	// errno has no meaning.
	errno = EOPNOTSUPP;
	// O_TMPFILE contains the O_DIRECTORY bit, so a test for nonzero would also refuse ordinary
	// openings of a folder. Comparing with the whole mask avoids that.
	const bool bLacking = s_eLack == k_ELackNamelessFiles && ( nFlags & O_TMPFILE ) == O_TMPFILE;
	return bLacking ? -1 : openat( AT_FDCWD, pchPath, nFlags, mode );
}

int linkat( int fdFrom, const char *pchFrom, int fdTo, const char *pchTo, int nFlags ) noexcept
{
	errno = EOPNOTSUPP;
	// Goes straight to the kernel, because calling linkat by name would enter this function again.
	return s_eLack == k_ELackLinks ? -1 : syscall( SYS_linkat, fdFrom, pchFrom, fdTo, pchTo, nFlags );
}

TEST_F( FileIO, PathStringIsAbsoluteAndPlain )
{
	// Backslashes become slashes, the doubled slash collapses and "c/.." cancels out, which leaves
	// a/b/d below the working folder.
	EXPECT_EQ( CPathString( "a\\b//c/../d" ).GetFullPath(), m_dir.Path( "a/b/d" ) );
	EXPECT_STREQ( CPathString( NULL ).GetFullPath(), "" );
	EXPECT_STREQ( CPathString( std::string( MAX_UNICODE_PATH_IN_UTF8, 'x' ).c_str() ).GetFullPath(), "" );

	CPathString path( "\xc3\xa4", "/base" );
	EXPECT_STREQ( path.GetWidePath(), L"/base/\u00e4" );
	path = CPathString( "/other" );
	EXPECT_STREQ( path.GetWidePath(), L"/other" );
}

TEST_F( FileIO, WritesAndLoadsWholeFiles )
{
	CUtlBuffer bufOut, bufIn;
	// Longest first: each later round writes less into the same file and reuses both buffers, so a
	// missing truncation would show as leftover bytes.
	for ( const std::string &strData : { RandomBytes( 100000 ), std::string( "short" ), std::string() } )
	{
		Fill( bufOut, strData );
		ASSERT_TRUE( BWriteBufferToFile( bufOut, "New\\Folder/File.bin" ) );
		EXPECT_EQ( ReadWholeFile( "New/Folder/File.bin" ), strData );

		ASSERT_TRUE( BLoadFileIntoBuffer( "new/folder/file.BIN", bufIn, false ) );
		EXPECT_EQ( Contents( bufIn ), strData );
		EXPECT_EQ( static_cast< char * >( bufIn.Base() )[strData.size()], '\0' );
	}

	EXPECT_TRUE( BLoadFileIntoBuffer( "New/Folder/File.bin", bufIn, true ) && bufIn.ContainsCRLF() );
	EXPECT_FALSE( BLoadFileIntoBuffer( "missing", bufIn, false ) );
	EXPECT_FALSE( BLoadFileIntoBuffer( "New", bufIn, false ) );
	EXPECT_FALSE( BWriteBufferToFile( bufOut, "New/Folder/File.bin/below" ) );
}

TEST_F( FileIO, LoadsNothingThatDoesNotFit )
{
	CUtlBuffer buffer;
	// Cut to 32 bits this size would be 4, and a loader that did so would take it for a tiny file
	// and succeed.
	ASSERT_TRUE( BSetFileSize( "huge", ( 1ll << 32 ) + 4 ) );
	EXPECT_EQ( GetFileSizeByPath( "huge" ), ( 1ll << 32 ) + 4 );
	EXPECT_FALSE( BLoadFileIntoBuffer( "huge", buffer, false ) );

	char rgchSmall[4] = {};
	CUtlBuffer bufSmall( rgchSmall, sizeof( rgchSmall ) );
	// The data alone would fill the array exactly. The load still has to fail, as no byte is left
	// for a terminating zero.
	WriteWholeFile( "./four", "1234" );
	CSpewCapture spew;
	EXPECT_FALSE( BLoadFileIntoBuffer( "four", bufSmall, false ) );
}

TEST_F( FileIO, SplitsAFileOverBuffersAndJoinsIt )
{
	char rgchFirst[3] = {}, rgchSecond[5] = {};
	CUtlBuffer bufFirst( rgchFirst, sizeof( rgchFirst ) ), bufSecond( rgchSecond, sizeof( rgchSecond ) );
	CUtlVector< CUtlBuffer * > vecBuffers;
	vecBuffers.AddToTail( &bufFirst );
	vecBuffers.AddToTail( &bufSecond );

	WriteWholeFile( "./in", "abcdefghij" );
	// Buffers are filled in order up to their capacity: 3 bytes "abc", then 5 bytes "defgh". The
	// remaining "ij" is no error, whereas a file shorter than 3 + 5 = 8 bytes is.
	ASSERT_TRUE( BLoadFileIntoBuffers( "in", vecBuffers ) );
	EXPECT_EQ( Contents( bufSecond ), "defgh" );
	ASSERT_TRUE( BWriteBuffersToFile( vecBuffers, "out", true ) );
	EXPECT_EQ( ReadWholeFile( "out" ), "abcdefgh" );

	WriteWholeFile( "./in", "abcdefg" );
	EXPECT_FALSE( BLoadFileIntoBuffers( "in", vecBuffers ) );
}

TEST_F( FileIO, AFullDiskFailsEveryWrite )
{
	CSmallDisk disk;
	std::string strTarget = disk.Path( "target" );
	CUtlBuffer buffer;
	CUtlVector< CUtlBuffer * > vecBuffers;
	vecBuffers.AddToTail( &buffer );

	uint64 cubFree;
	ASSERT_TRUE( BGetFreeDiskSpace( disk.Path().c_str(), &cubFree ) );
	EXPECT_EQ( cubFree, 65536u );

	// Room for a part only.
	Fill( buffer, RandomBytes( 100000 ) );
	ASSERT_TRUE( BWriteBufferToFile( buffer, "large" ) );
	EXPECT_FALSE( BWriteBufferToFile( buffer, strTarget.c_str() ) );
	EXPECT_FALSE( BCopyFile( "large", strTarget.c_str(), false ) );
	// A failed write or copy must not leave the part that did fit behind under the target's name.
	EXPECT_FALSE( fs::exists( strTarget ) );

	// No room at all, and so little data that only flushing or closing meets the disk.
	disk.Fill();
	Fill( buffer, "little" );
	for ( bool bFlush : { false, true } )
	{
		EXPECT_FALSE( BWriteBufferToFile( buffer, strTarget.c_str(), bFlush ) );
		EXPECT_FALSE( BWriteBuffersToFile( vecBuffers, strTarget.c_str(), bFlush ) );
	}
}

TEST_F( FileIO, ReplacingKeepsALinkThatLeadsNowhereYet )
{
	CUtlBuffer buffer;
	Fill( buffer, "state" );
	fs::create_symlink( "elsewhere/file", "link" );
	// The link's target folder is missing, so there is no place for the new file. Putting a file
	// where the link is would lose the link.
	EXPECT_FALSE( BReplaceFile( buffer, "link" ) );

	fs::create_directory( "elsewhere" );
	EXPECT_TRUE( BReplaceFile( buffer, "link" ) );
	ASSERT_TRUE( fs::is_symlink( "link" ) );
	EXPECT_EQ( ReadWholeFile( "elsewhere/file" ), "state" );
	EXPECT_EQ( fs::status( "elsewhere/file" ).permissions(), fs::perms( 0600 ) );
}

TEST_F( FileIO, ANewVersionHasNoNameUntilItIsComplete )
{
	// A name with this thread's id in it, already taken. Replacing must neither stumble over it
	// nor use it up: the listing at the end of each round still contains it.
	const std::string strLeftByAKill = "state." + std::to_string( ThreadGetCurrentId() ) + ".tmp";
	WriteWholeFile( strLeftByAKill, "half" );
	for ( const ELack eLack : { k_ELackNothing, k_ELackNamelessFiles, k_ELackLinks } )
	{
		SCOPED_TRACE( eLack );
		s_eLack = eLack;
		WriteWholeFile( "./state", "old" );
		chmod( "state", 0640 );
		{
			// Goes out of scope without BCommit, so the old content has to survive and the
			// half-written version has to vanish.
			CFileReplacement dropped( "state" );
			ASSERT_TRUE( BWriteWholeToDescriptor( dropped.GetDescriptor(), "half", 4 ) );
			// The leftover and "state" make two. Without nameless files the unfinished version
			// needs a name of its own and makes three; missing links matter at the commit, so
			// until then the count stays at two.
			EXPECT_EQ( Names( CDirIterator( ".", "*" ) ).size(), eLack == k_ELackNamelessFiles ? 3u : 2u );
		}
		EXPECT_EQ( ReadWholeFile( "state" ), "old" );

		CFileReplacement file( "state" );
		ASSERT_TRUE( BWriteWholeToDescriptor( file.GetDescriptor(), "new", 3 ) );
		EXPECT_TRUE( file.BCommit() );
		EXPECT_EQ( ReadWholeFile( "state" ), "new" );
		EXPECT_EQ( fs::status( "state" ).permissions(), fs::perms( 0640 ) );
		EXPECT_THAT( Names( CDirIterator( ".", "*" ) ), ElementsAre( strLeftByAKill, "state" ) );
	}
	s_eLack = k_ELackNothing;
}

TEST_F( FileIO, ThreadsReplaceTheSameFileAtOnce )
{
	std::vector< std::jthread > vecThreads;
	for ( char chFill : { 'a', 'b', 'c', 'd' } )
	{
		vecThreads.emplace_back( [chFill] {
			CUtlBuffer buffer;
			Fill( buffer, std::string( 100000, chFill ) );
			int cReplaced = 0;
			for ( int i = 0; i < 100; i++ )
				cReplaced += BReplaceFile( buffer, "state" );
			EXPECT_EQ( cReplaced, 100 );
		} );
	}
	vecThreads.clear();

	const std::string strFile = ReadWholeFile( "state" );
	// Each thread writes a single letter, so a mixture of two versions would differ from 100000
	// copies of the first letter.
	EXPECT_EQ( strFile, std::string( 100000, strFile[0] ) );
	EXPECT_EQ( std::distance( fs::directory_iterator( "." ), {} ), 1 );
}

TEST_F( FileIO, AnswersQuestionsAboutFilesFoldersAndNothing )
{
	WriteWholeFile( "./Folder/File", "12345" );
	EXPECT_TRUE( BFileExists( "folder" ) && BFileExists( "folder/file" ) && BDirectoryExists( "folder" ) );
	EXPECT_FALSE( BFileExists( "missing" ) || BDirectoryExists( "folder/file" ) );
	EXPECT_EQ( GetFileSizeByPath( "folder/file" ), 5 );
	EXPECT_EQ( GetFileSizeByPath( "folder" ), -1 );
	EXPECT_EQ( GetFileSizeByPath( "missing" ), -1 );
	EXPECT_EQ( GetFileSystemBlockSize( "missing" ), 512u );

	ASSERT_TRUE( BSetFileTime( "folder/file", 1234567 ) );
	EXPECT_EQ( GetFileModificationTime( "folder/file" ), 1234567 );
	EXPECT_EQ( GetFileChangeTime( "folder/file" ), std::stoll( OutputOf( "stat -c %Z Folder/File" ) ) );
	EXPECT_EQ( GetFileModificationTime( "missing" ), 0 );

	// 0541 gives the owner read and execute but no write. BMakeFileWritable then adds just the
	// owner's write bit, 0200, which makes 0741.
	chmod( "Folder/File", 0541 );
	EXPECT_TRUE( BFileIsReadOnly( "folder/file" ) && BFileIsExecutable( "folder/file" ) );
	EXPECT_FALSE( BFileIsReadOnly( "missing" ) || BFileIsExecutable( "folder" ) || BMakeFileWritable( "missing" ) );
	EXPECT_TRUE( BMakeFileWritable( "folder/file" ) );
	EXPECT_EQ( fs::status( "Folder/File" ).permissions(), fs::perms( 0741 ) );

	CSpewCapture spew;
	uint64 cubFree = 1;
	EXPECT_FALSE( BGetFreeDiskSpace( "missing", &cubFree ) || cubFree );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed to determine free disk space, error 2" ) );
}

TEST_F( FileIO, MakesResizesRenamesAndDeletesFiles )
{
	ASSERT_TRUE( BSetFileSize( "One/Two/sized", 3 ) );
	EXPECT_TRUE( BCreateFileIfMissing( "one/two/SIZED" ) );
	EXPECT_EQ( ReadWholeFile( "One/Two/sized" ), std::string( 3, '\0' ) );
	EXPECT_FALSE( BSetFileSize( "One/Two/sized", -1 ) );
	EXPECT_TRUE( BCreateFileIfMissing( "one/Three/Empty" ) && fs::is_empty( "One/Three/Empty" ) );

	EXPECT_TRUE( BRenameFile( "ONE/two/sized", "ONE/Moved" ) && fs::exists( "One/Moved" ) );
	chmod( "One/Moved", 0400 );
	EXPECT_TRUE( BDeleteFile( "one/moved" ) && !fs::exists( "One/Moved" ) );
	// A file that is already gone counts as success for BDeleteFile, whereas BUnlinkFile reports
	// it.
	EXPECT_TRUE( BDeleteFile( "one/moved" ) );
	EXPECT_FALSE( BUnlinkFile( "one/moved" ) );
	EXPECT_FALSE( BDeleteFile( "one" ) );
	// CPathString turns such a name into an empty path, which must not pass for a file that is
	// already gone.
	EXPECT_FALSE( BDeleteFile( std::string( MAX_UNICODE_PATH_IN_UTF8, 'x' ).c_str() ) );
}

TEST_F( FileIO, CopiesAFileExactlyOrNotAtAll )
{
	WriteWholeFile( "./Source", "short" );
	WriteWholeFile( "./Target", "a much longer text" );
	chmod( "Source", 0700 );

	EXPECT_FALSE( BCopyFile( "source", "target", true ) );
	// Opening a pipe for reading normally blocks until a writer comes, so the copy has to turn it
	// down without waiting.
	mkfifo( "pipe", 0600 );
	for ( const char *pchNoFile : { "missing", ".", "pipe" } )
		EXPECT_FALSE( BCopyFile( pchNoFile, "target", false ) ) << pchNoFile;
	EXPECT_EQ( ReadWholeFile( "Target" ), "a much longer text" );

	EXPECT_TRUE( BCopyFile( "source", "target", false ) );
	EXPECT_EQ( ReadWholeFile( "Target" ), "short" );
	EXPECT_TRUE( BCopyFile( "source", "New", true ) );
	EXPECT_EQ( fs::status( "New" ).permissions(), fs::perms( 0700 ) );

	fs::create_hard_link( "Source", "hard" );
	fs::create_symlink( "Source", "soft" );
	// Four names for one file, by spelling, hard link and symbolic link. Truncating the target
	// before reading would destroy the source, so the copy has to recognise them.
	for ( const char *pchSame : { "Source", "SOURCE", "hard", "soft" } )
		EXPECT_FALSE( BCopyFile( "Source", pchSame, false ) ) << pchSame;
	EXPECT_EQ( ReadWholeFile( "Source" ), "short" );
}

TEST_F( FileIO, ListsByPatternInDescendingOrder )
{
	for ( const char *pchName : { "b", "a", "c.txt", "a.b.txt", "xyz", "xz" } )
		WriteWholeFile( std::string( "./Folder/" ) + pchName, "" );

	// Matching ignores case. A star can stand for nothing, as "x*z" matches xz, yet "A*" leaves
	// out "a" and "*.TXT" leaves out "a.b.txt". "*.*" lists names without a dot too.
	const std::pair< const char *, std::vector< std::string > > k_rgCases[] = {
		{ "*", { "xz", "xyz", "c.txt", "b", "a.b.txt", "a" } },
		{ "*.*", { "xz", "xyz", "c.txt", "b", "a.b.txt", "a" } },
		{ "A*", { "a.b.txt" } },
		{ "*.TXT", { "c.txt" } },
		{ "x?z", { "xyz" } },
		{ "x*z", { "xz", "xyz" } },
		{ "B", { "b" } },
		{ "q*", {} },
	};
	for ( const auto &[pchPattern, vecNames] : k_rgCases )
		EXPECT_EQ( Names( CDirIterator( "folder", pchPattern ) ), vecNames ) << pchPattern;

	EXPECT_THAT( Names( CDirIterator( "FOLDER\\?" ) ), ElementsAre( "b", "a" ) );
	EXPECT_THAT( Names( CDirIterator( "missing/", "*" ) ), ElementsAre() );
	EXPECT_THAT( Names( CDirIterator( NULL, "*" ) ), ElementsAre() );
	EXPECT_THAT( Names( CDirIterator( "", "*" ) ), ElementsAre() );
}

TEST_F( FileIO, ListingTellsWhatEachEntryLeadsTo )
{
	WriteWholeFile( "./file", "12345" );
	BSetFileTime( "file", 1000 );
	fs::create_symlink( ".", "link" );
	fs::create_symlink( "nowhere", "dangling" );

	// Descending order makes the sequence link, file, dangling, which the steps below rely on.
	CDirIterator it( ".", "*" );
	EXPECT_TRUE( it.BNextFile() && it.BCurrentIsDir() );
	ASSERT_TRUE( it.BNextFile() && it.BCurrentIsRealEntry() && !it.BCurrentIsDir() );
	EXPECT_EQ( it.CurrentFileLength(), 5 );
	EXPECT_EQ( it.CurrentFileWriteTime(), 1000 );
	EXPECT_EQ( it.CurrentFileCreateTime(), GetFileChangeTime( "file" ) );
	ASSERT_TRUE( it.BNextFile() );
	EXPECT_STREQ( it.CurrentFileName(), "dangling" );
	EXPECT_EQ( it.CurrentFileLength(), 0 );
}

TEST_F( FileIO, ThreadsListWithTheirOwnPatterns )
{
	constexpr int k_cThreads = 4;
	constexpr size_t k_cFilesEach = 20;
	// Names run 0-0, 1-1, 2-2, 3-3, 0-4 and so on, so each of the four prefixes gets 20 of the 80
	// files.
	for ( size_t i = 0; i < k_cThreads * k_cFilesEach; i++ )
		WriteWholeFile( "./" + std::to_string( i % k_cThreads ) + '-' + std::to_string( i ), "" );

	auto ListOwnFiles = [=]( std::string strPrefix ) {
		for ( int i = 0; i < 200; i++ )
		{
			std::vector< std::string > vecNames = Names( CDirIterator( ".", ( strPrefix + '*' ).c_str() ) );
			ASSERT_THAT( vecNames, testing::AllOf( testing::SizeIs( k_cFilesEach ), testing::Each( StartsWith( strPrefix ) ) ) );
		}
	};
	// Leaving the test body destroys this vector, which joins the threads before m_dir is
	// destroyed.
	std::vector< std::jthread > vecThreads;
	for ( int i = 0; i < k_cThreads; i++ )
		vecThreads.emplace_back( ListOwnFiles, std::to_string( i ) );
}

TEST_F( FileIO, ATemporaryPathNamesANewPrivateFile )
{
	CUtlString strFirst, strSecond;
	setenv( "TMPDIR", m_dir.Path().c_str(), 1 );
	ASSERT_TRUE( BGetTempFilePath( &strFirst ) && BGetTempFilePath( &strSecond ) );
	EXPECT_THAT( strFirst.Get(), StartsWith( m_dir.Path( "tavok" ) ) );
	EXPECT_STRNE( strFirst.Get(), strSecond.Get() );
	EXPECT_EQ( fs::status( strFirst.Get() ).permissions(), fs::perms( 0600 ) );

	// A TMPDIR that does not exist is an error, with no fallback to /tmp; that folder is used once
	// the variable is unset.
	setenv( "TMPDIR", m_dir.Path( "missing" ).c_str(), 1 );
	EXPECT_FALSE( BGetTempFilePath( &strFirst ) );

	unsetenv( "TMPDIR" );
	ASSERT_TRUE( BGetTempFilePath( &strFirst ) );
	EXPECT_THAT( strFirst.Get(), StartsWith( "/tmp/tavok" ) );
	fs::remove( strFirst.Get() );
}

TEST_F( FileIO, ReadsTheAppIdHereOrBesideTheProgram )
{
	WriteWholeFile( "./appid.txt", "7001\n7002\n" );
	WriteWholeFile( "./word.txt", "none" );
	EXPECT_EQ( ReadAppIDFromFile( "AppId.txt" ), 7001u );
	EXPECT_EQ( ReadAppIDFromFile( "word.txt" ), 0u );

	// The working folder holds no file with its own name, so the first lookup gives 0. After the
	// write to BuiltPath the same name yields 7003.
	std::string strName = fs::path( m_dir.Path() ).filename();
	EXPECT_EQ( ReadAppIDFromFile( strName.c_str() ), 0u );
	WriteWholeFile( BuiltPath( strName ), "7003" );
	EXPECT_EQ( ReadAppIDFromFile( strName.c_str() ), 7003u );
	fs::remove( BuiltPath( strName ) );
}

TEST_F( FileIO, FormatsLocalDateAndTime )
{
	constexpr time_t k_time = 1700000000;
	// Lets the date command compute the expected text in the same local time zone, so the test
	// does not depend on the zone. In UTC the moment is Tuesday November 14, 22:13:20.
	auto Judge = []( const char *pchFormat ) { return OutputOf( std::string( "LC_ALL=C date -d @1700000000 " ) + pchFormat ); };
	char rgchDate[64], rgchTime[64];

	ASSERT_TRUE( BFormatLocalDateTime( k_time, rgchDate, sizeof( rgchDate ), rgchTime, sizeof( rgchTime ), true, false ) );
	EXPECT_EQ( std::string( rgchDate ) + '|' + rgchTime + '\n', Judge( "'+%A %b %d|%H:%M:%S'" ) );
	ASSERT_TRUE( BFormatLocalDate( k_time, rgchDate, sizeof( rgchDate ), true ) );
	ASSERT_TRUE( BFormatLocalTime( k_time, rgchTime, sizeof( rgchTime ), false ) );
	EXPECT_EQ( std::string( rgchDate ) + '|' + rgchTime + '\n', Judge( "'+%m/%d/%y|%H:%M'" ) );

	EXPECT_FALSE( BFormatLocalDate( k_time, rgchDate, 4, true ) );
	ASSERT_TRUE( BFormatLocalDate( 0, rgchDate, sizeof( rgchDate ), true ) );
	EXPECT_THAT( rgchDate, testing::Not( testing::EndsWith( "/70" ) ) );
}

TEST_F( FileIO, ATimeWithoutSecondsKeepsWhatFollowsThem )
{
	// Builds a locale with a twelve-hour clock inside the working folder, where LOCPATH lets
	// setlocale find it. Its time format puts AM or PM after the seconds, and that part must
	// survive when the seconds are dropped.
	OutputOf( "localedef -i en_US -f ISO-8859-1 ./twelve" );
	setenv( "LOCPATH", m_dir.Path().c_str(), 1 );
	ASSERT_TRUE( setlocale( LC_TIME, "twelve" ) );
	char rgchTime[64] = "";
	BFormatLocalTime( 0, rgchTime, sizeof( rgchTime ), false );
	// Undone before the check, since environment and locale belong to the whole process.
	unsetenv( "LOCPATH" );
	setlocale( LC_TIME, "C" );
	EXPECT_THAT( rgchTime, testing::MatchesRegex( "[0-9]{2}:[0-9]{2} [AP]M" ) );
}

TEST( DirWatcher, HandsOutEachNameOnceOldestFirst )
{
	CDirWatcher watcher;
	// "ONE" differs from "One" in case alone, so it counts as the same entry, which keeps its
	// first spelling and place.
	for ( const char *pchName : { "One", "two", "ONE" } )
		watcher.AddChangedFile( pchName );

	std::vector< std::string > vecNames;
	for ( CUtlString strName; watcher.GetChangedFile( &strName ); )
		vecNames.push_back( strName.Get() );
	EXPECT_THAT( vecNames, ElementsAre( "One", "two" ) );
}

TEST_F( FileIO, WhatThePlatformLacksIsReportedAndFails )
{
	CSpewCapture spew;
	EXPECT_FALSE( BMoveFile( "a", "b" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: !\"implement MoveFile\"" ) );
	EXPECT_FALSE( CFileWrapper( false ).BSetFile( "a" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CFileWrapper::BSetFile needs posix implementation" ) );
}

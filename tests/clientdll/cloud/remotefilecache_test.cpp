/*
 * Checks how cloud file names are normalized and how the list of file records is stored, changed,
 * merged and filled, without a client or a service. Lists are built by hand with ListOf or parsed
 * with BRead, changed through their own methods, and turned by Describe into one string, so that
 * names, sizes and order are compared at once. Order is part of the result, because a removal
 * moves a record and a merge appends new ones. The scan at the end is the one test that works on
 * real files, in a temporary directory.
 */
#include "clientdll/cloud/remotefilecache.h"

#include "core1/utlbuffer.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{
RemoteFileCacheKey_t Key( const char *pchName, int nRoot = 0 )
{
	return { 10, ERemoteStorageFileRoot( nRoot ), pchName };
}

bool BRead( CRemoteFileList &files, std::string_view text )
{
	CUtlBuffer buf( text.data(), text.size(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	return files.BReadText( 10, buf );
}

// "a=1 b=2": names and sizes, in the order of the list.
std::string Describe( const CRemoteFileList &files )
{
	std::string str;
	for ( const RemoteFileCacheData_t &file : files )
		str.append( str.empty() ? "" : " " )
			.append( file.m_sFileName.Get() )
			.append( "=" )
			.append( std::to_string( file.m_unFileSize ) );
	return str;
}

// A size stands for a version here: the merge test tells by it alone whose record has survived.
CRemoteFileList ListOf( std::initializer_list< std::pair< const char *, uint32 > > files )
{
	CRemoteFileList list;
	for ( auto [pchName, cubFile] : files )
		list.AddIfAbsent( { Key( pchName ) } ).m_unFileSize = cubFile;
	return list;
}
}  // namespace

TEST( CloudNames, AreNormalizedAndStayBelowTheirRoot )
{
	const struct
	{
		std::string m_strName, m_strNormal;
		// A case that leaves the flags out is expected to be valid in both respects.
		bool m_bValidPath = true, m_bValidChars = true;
	} rgCases[] = {
		{ "/x", "x" },
		{ "\\\\a\\b//./c", "a/b/c" },
		{ "a/../b", "b" },
		{ "..b/c..", "..b/c.." },
		{ std::string( 199, 'n' ), std::string( 199, 'n' ) },
		{ std::string( 200, 'n' ), "", false },
		{ "/", "", false },
		{ "a/..", "", false },
		{ "../x", "", false },
		{ "/a\\..\\..\\x", "", false },
		{ "a:b", "a:b", true, false },
		{ "../a|b", "", false, false },
	};
	// "a/../b" steps back and leaves "b", while "a/.." ends at the root itself and so names no
	// file. 199 characters are accepted and 200 are not. A bad path reads back as empty, but a bad
	// character such as the colon leaves the name readable.
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_strName );
		const CRemoteStorageFilename name( test.m_strName.c_str() );
		EXPECT_EQ( name.Get(), test.m_strNormal );
		EXPECT_EQ( name.BHasValidPath(), test.m_bValidPath );
		EXPECT_EQ( name.BHasValidChars(), test.m_bValidChars );
		EXPECT_EQ( name.IsValid(), test.m_bValidPath && test.m_bValidChars );
	}
	EXPECT_FALSE( CRemoteStorageFilename( NULL ).IsValid() );
	EXPECT_TRUE( CRemoteStorageFilename( "a/b" ) == "/a\\b" );
}

TEST( CloudNames, CarryTheirRootInMessages )
{
	const struct
	{
		const char *m_pchText;
		int m_nRoot;
		const char *m_pchName;
		// Tells whether formatting the parsed parts gives the same text again. "%gameinstall%a"
		// comes back in the usual spelling of its root, and the single sign of "%abc" comes back
		// doubled.
		bool m_bIsWrittenSo;
	} rgCases[] = {
		{ "a%b%c", 0, "a%b%c", true },
		{ "%%x", 0, "%x", true },
		{ "%%GameInstall%a", 0, "%GameInstall%a", true },
		{ "%WinMyDocuments%save/a.sav", 2, "save/a.sav", true },
		{ "%gameinstall%a", 1, "a", false },
		{ "%Nope%a", -1, "a", false },
		{ "%abc", 0, "%abc", false },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchText );
		ERemoteStorageFileRoot eRoot;
		const char *pchName;
		ParseRootedFileName( test.m_pchText, &eRoot, &pchName );
		EXPECT_EQ( eRoot, test.m_nRoot );
		EXPECT_STREQ( pchName, test.m_pchName );
		EXPECT_EQ( FormatRootedFileName( eRoot, pchName ) == test.m_pchText, test.m_bIsWrittenSo );
	}
}

TEST( RemoteFileCache, IsWrittenWithEveryKeyAndReadBack )
{
	CRemoteFileList files;
	RemoteFileCacheData_t &file = files.AddIfAbsent( { Key( "saves/a.sav", 1 ) } );
	file.m_shaFile = ComputeCloudFileDigest( "abc", 3 );
	file.m_unFileSize = 3;
	// This value needs more than 32 bits, and the -1 below is written as an unsigned 64-bit
	// number, so a narrower type on the way would show in the text.
	file.m_LocalTimeStamp = 5'000'000'000;
	file.m_TimeStamp = 6;
	file.m_RemoteTimeStamp = -1;
	file.m_eSyncState = k_ERemoteFileSyncStateConflict;
	file.m_ePersistState = k_ERemoteFilePersistStateDeleted;

	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	ASSERT_TRUE( files.BWriteText( 20, buf ) );
	EXPECT_EQ( buf.PeekRemaining(),
		"\"20\"\n{\n\t\"saves/a.sav\"\n\t{\n\t\t\"root\"\t\t\"1\"\n\t\t\"size\"\t\t\"3\"\n\t\t\"localtime\"\t\t\"5000000000\"\n"
		"\t\t\"time\"\t\t\"6\"\n\t\t\"remotetime\"\t\t\"18446744073709551615\"\n"
		"\t\t\"sha\"\t\t\"a9993e364706816aba3e25717850c26c9cd0d89d\"\n\t\t\"syncstate\"\t\t\"4\"\n"
		"\t\t\"persiststate\"\t\t\"2\"\n\t\t\"platformstosync2\"\t\t\"-1\"\n\t}\n}\n" );

	// The first name exists already, but under root 1; Key gives root 0, which makes it a separate
	// record. The later ones look like a directive, a condition, a brace or a line end to a text
	// parser, so they come back only if they are quoted and escaped.
	for ( const char *pchName : { "saves/a.sav", "SAVES/A.SAV", "#include", "[$WIN32]", "{", "line\nbreak", "delete\x7F" } )
		files.AddIfAbsent( { Key( pchName ) } );
	buf.Clear();
	ASSERT_TRUE( files.BWriteText( 20, buf ) );
	CRemoteFileList read;
	ASSERT_TRUE( BRead( read, buf.PeekRemaining() ) );
	EXPECT_TRUE( std::ranges::equal( read, files ) ) << Describe( read );
}

TEST( RemoteFileCache, MissingKeysHaveDefaultsAndBadEntriesArePassedOver )
{
	CSpewCapture spew;
	CRemoteFileList files;
	// The text ends inside "b", so the read fails as a whole and the complete entry "a" is not
	// kept either.
	EXPECT_FALSE( BRead( files, R"(any { a { size 1 } b { )" ) );
	EXPECT_EQ( files.Count(), 0 );

	ASSERT_TRUE( BRead( files, R"(any { value 1  "../out" { size 1 }  bare { }  bare { size 2 }
		old { time 1234 remotedeletescheduled 1 syncstate 7 }  both { remotedeletescheduled 1 persiststate 2 } })" ) );
	// "value" is no block and "../out" leaves its root, so both are passed over. Of the two "bare"
	// entries the first one wins, hence size 0.
	EXPECT_EQ( Describe( files ), "bare=0 old=0 both=0" );
	EXPECT_EQ( files[0].m_eSyncState, k_ERemoteFileSyncStateNeedsUpload );
	EXPECT_EQ( files[0].m_unPlatformsToSync, k_ERemoteStoragePlatformAll );
	EXPECT_TRUE( files[0].BPersisted() );
	// Without "localtime" the value of "time" is taken. A sync state out of range falls back to an
	// upload, and "remotedeletescheduled" means forgotten unless a "persiststate" says otherwise,
	// as in "both".
	EXPECT_EQ( files[1].m_LocalTimeStamp, 1234 );
	EXPECT_EQ( files[1].m_eSyncState, k_ERemoteFileSyncStateNeedsUpload );
	EXPECT_TRUE( files[1].BForgotten() );
	EXPECT_TRUE( files[2].BDeleted() );
}

TEST( RemoteFileCache, TheLastRecordTakesThePlaceOfARemovedOne )
{
	CRemoteFileList files = ListOf( { { "a", 1 }, { "b", 2 }, { "c", 3 } } );
	// Root 1 has no "a", so this must leave the list as it is.
	files.Remove( Key( "a", 1 ) );
	files.Remove( Key( "a" ) );
	EXPECT_EQ( Describe( files ), "c=3 b=2" );
	// "c" has moved from index 2 to 0. The lookup must follow the move, or it would lead to a
	// record that is no longer there.
	EXPECT_EQ( files.Find( Key( "c" ) ), &files[0] );
	files.Remove( files[1] );
	EXPECT_EQ( files.Find( Key( "b" ) ), nullptr );
	EXPECT_EQ( Describe( files ), "c=3" );
}

TEST( RemoteFileCache, ChangesFromAThreadGiveWayToThoseMadeMeanwhile )
{
	const CRemoteFileList before =
		ListOf( { { "theirs", 1 }, { "both", 1 }, { "dropped", 1 }, { "revived", 1 }, { "removed", 1 } } );
	const CRemoteFileList after = ListOf( { { "theirs", 2 }, { "both", 2 }, { "removed", 2 }, { "found", 2 }, { "new", 2 } } );
	CRemoteFileList files = ListOf( { { "theirs", 1 }, { "both", 3 }, { "dropped", 1 }, { "revived", 3 }, { "new", 3 } } );
	// "theirs" and "dropped" are untouched since "before", so they follow "after": one becomes 2,
	// the other goes. "both" and "revived" have become 3 meanwhile and stay so. "removed" is gone
	// from the list and does not come back, "new" keeps its own 3, and "found" is appended.
	files.ApplyChanges( before, after );
	EXPECT_EQ( Describe( files ), "theirs=2 both=3 revived=3 new=3 found=2" );
}

TEST( RemoteFileCache, TheScanAddsRegularFilesAsForgotten )
{
	CTempDir root;
	for ( const char *pchName : { "known", "sub/new.tmp", "bad:name", "known.2147483000.tmp" } )
		WriteWholeFile( root.Path( pchName ), "abc" );
	WriteWholeFile( root.Path( std::string( 200, 'n' ) ), "abc" );
	WriteWholeFile( root.Path( "save.2147483000.tmp" ), "abc" );
	// The link leads back to the root, so a scan that followed it would go round in circles. The
	// pipe below has no writer, and opening it for reading would block.
	fs::create_directory_symlink( root.Path(), root.Path( "sub/loop" ) );
	ASSERT_EQ( mkfifo( root.Path( "fifo" ).c_str(), 0600 ), 0 );

	CRemoteFileList files = ListOf( { { "known", 1 }, { "save.2147483000.tmp", 3 } } );
	files.ScanDefaultRootForUnknownFiles( 10, root.Path().c_str() );
	// "known" has three bytes on the disk, but its record keeps size 1: the scan adds records and
	// leaves existing ones alone. "known.2147483000.tmp" is passed over as a leftover, while
	// "sub/new.tmp", which has no number, is an ordinary file.
	ASSERT_EQ( Describe( files ), "known=1 save.2147483000.tmp=3 sub/new.tmp=3" );
	EXPECT_TRUE( files[2].BForgotten() );
	EXPECT_EQ( files[2].m_eSyncState, k_ERemoteFileSyncStateInSync );
	EXPECT_EQ( files[2].m_shaFile, ComputeCloudFileDigest( "abc", 3 ) );
}

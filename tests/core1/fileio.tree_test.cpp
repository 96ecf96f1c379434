/*
 * Checks creating, removing, copying, moving and measuring of folder trees whose names are matched
 * without regard to case. Trees are described as maps, written by MakeTree and read back by
 * ReadTree, so a whole result is compared at once. The fixture sets up a folder named home that
 * links in the test trees lead to, and checks at the end that nothing in it has changed. Some
 * tests drop privileges or use a second file system to reach the failures they need.
 */
#include "core1/fileio.h"

#include "core0/strtools.h"
#include "tests/support/privileges.h"
#include "tests/support/workingdir.h"

#include <atomic>
#include <dlfcn.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

// Each path below a folder with a file's bytes, "/" for a folder, or "-> " and a link's text.
using Tree_t = std::map< std::string, std::string >;

// An empty path stays empty.
std::string Absolute( const char *pchPath )
{
	return *pchPath ? fs::absolute( pchPath ).string() : "";
}

Tree_t ReadTree( const std::string &strFolder )
{
	Tree_t tree;
	for ( const fs::directory_entry &entry : fs::recursive_directory_iterator( strFolder ) )
	{
		// Cuts off the folder and one slash, so the keys are relative. A folder given with a slash
		// at its end would lose the first letter of each name.
		std::string &strWhat = tree[entry.path().string().substr( strFolder.size() + 1 )];
		// Links are asked for first because is_directory follows them. The iterator itself does
		// not enter linked folders, so circles end here.
		if ( entry.is_symlink() )
			strWhat = "-> " + fs::read_symlink( entry ).string();
		else
			strWhat = entry.is_directory() ? "/" : ReadWholeFile( entry.path() );
	}
	return tree;
}

void MakeTree( const std::string &strFolder, const Tree_t &tree )
{
	fs::create_directories( strFolder );
	// The map is sorted, so "sub" comes before "sub/file" and a folder exists before its content
	// is written. Folders that are already there are accepted, which lets a tree be added to
	// another.
	for ( const auto &[strName, strWhat] : tree )
	{
		std::string strPath = strFolder + '/' + strName;
		if ( strWhat == "/" )
			fs::create_directory( strPath );
		else if ( strWhat.starts_with( "-> " ) )
			fs::create_symlink( strWhat.substr( 3 ), strPath );
		else
			WriteWholeFile( strPath, strWhat );
	}
}

std::atomic< int > s_cLooks;  // calls of faccessat

const Tree_t k_treeHome = { { "letter", "keep me" }, { "photos", "/" }, { "photos/one", "and me" } };

// Names that a walk by matched paths would confuse.
const Tree_t k_treePlain = {
	{ "Twin", "upper" },
	{ "twin", "lower" },
	{ "Sub", "/" },
	{ "Sub/file", "in upper" },
	{ "sub", "/" },
	{ "sub/file", "in lower" },
	{ "empty", "/" },
	{ "..\\home\\letter", "backslashes" },
};

// "home" holds what no operation here may touch.
class FolderTree : public testing::Test
{
protected:
	// m_dir exists before this body runs and outlives the destructor's body, so home is made and
	// checked while the working folder is in place.
	FolderTree() { MakeTree( "home", k_treeHome ); }
	~FolderTree() override { EXPECT_EQ( ReadTree( "home" ), k_treeHome ); }

	// Adds links that lead out to home, up in a circle, to nothing and to themselves. The absolute
	// one needs m_dir, so this tree cannot be a constant.
	Tree_t LinkFarm() const
	{
		Tree_t tree = k_treePlain;
		tree.insert( {
			{ "to folder", "-> ../home" },
			{ "to file", "-> ../home/letter" },
			{ "sub/absolute", "-> " + m_dir.Path( "home/photos" ) },
			{ "sub/up", "-> .." },
			{ "TWIN", "-> nowhere" },
			{ "self", "-> self" },
		} );
		return tree;
	}

	CWorkingDir m_dir;
};

}  // namespace

// Takes the place of the C library's function in this program.
extern "C" int faccessat( int fdFolder, const char *pchPath, int nMode, int nFlags ) noexcept
{
	// RTLD_NEXT searches behind this program and finds the C library's function. An ordinary
	// lookup could find this one again and recurse without end.
	static const auto s_pfnReal = reinterpret_cast< decltype( &faccessat ) >( dlsym( RTLD_NEXT, "faccessat" ) );
	s_cLooks++;
	return s_pfnReal( fdFolder, pchPath, nMode, nFlags );
}

TEST_F( FolderTree, MakesMissingLevelsBelowThoseThatExist )
{
	// The second call finds Top and makes no folder of its own, so the later calls with top and
	// TOP all land in one tree.
	ASSERT_TRUE( BCreateDirectory( "Top/" ) && BCreateDirectory( "top" ) );
	EXPECT_FALSE( BCreateDirectory( "top/two/levels" ) );
	EXPECT_TRUE( BCreateDirectoryRecursive( "TOP\\One/Two/" ) );
	EXPECT_TRUE( BCreateParentDirectories( "top/one/Three/file" ) );
	EXPECT_EQ( ReadTree( "Top" ), ( Tree_t{ { "One", "/" }, { "One/Two", "/" }, { "One/Three", "/" } } ) );

	EXPECT_TRUE( BCreateDirectoryRecursive( "home/letter" ) );
	EXPECT_FALSE( BCreateDirectoryRecursive( "home/letter/below" ) );
	// Mode 0500 takes away the right to write, which root would ignore, so privileges are dropped
	// for the inner block. errno has to survive the work done after the failure.
	chmod( "Top", 0500 );
	{
		const CWithoutPrivileges unprivileged;
		EXPECT_FALSE( BCreateDirectoryRecursive( "top/new/levels" ) );
		EXPECT_EQ( errno, EACCES );
	}
	chmod( "Top", 0700 );
	EXPECT_FALSE( BRemoveDirectory( "top/one" ) );
	EXPECT_TRUE( BRemoveDirectory( "top/one/two" ) );
}

// A client may ask the engine for any path. The second call spells the first levels in another case.
TEST_F( FolderTree, ADeepPathIsMadeWithoutASearchForEachLevel )
{
	constexpr int k_cLevels = 100;
	std::string strPath = "Top";
	const int cBefore = s_cLooks;
	for ( const char *pchLevel : { "/Level", "/below" } )
	{
		for ( int i = 0; i < k_cLevels; i++ )
			strPath += pchLevel;
		EXPECT_TRUE( BCreateDirectoryRecursive( strPath.c_str() ) && BDirectoryExists( strPath.c_str() ) );
		_strlwr( strPath.data() );
	}
	// The second pass begins with the first 100 levels in lower case and adds 100 more. Starting
	// from the top for each level would take 1 + 2 + ... + 100 = 5050 looks in one pass, at one
	// per name, against the 3000 allowed for both.
	EXPECT_LT( s_cLooks - cBefore, 30 * k_cLevels );
}

TEST_F( FolderTree, RemovalTakesLinksAndNotWhatTheyLeadTo )
{
	MakeTree( "Farm", LinkFarm() );
	EXPECT_TRUE( BRemoveDirectoryRecursive( m_dir.Path( "farm/" ).c_str() ) );
	EXPECT_FALSE( fs::exists( "Farm" ) );
	EXPECT_FALSE( BRemoveDirectoryRecursive( m_dir.Path( "farm" ).c_str() ) );
}

TEST_F( FolderTree, RemovalEmptiesAFolderThatIsNamedByALink )
{
	MakeTree( "farm", LinkFarm() );
	fs::create_symlink( "farm", "link" );
	// The result is false although the content is gone, so false does not mean that nothing was
	// deleted.
	EXPECT_FALSE( BRemoveDirectoryRecursive( m_dir.Path( "link" ).c_str() ) );
	EXPECT_TRUE( fs::is_empty( "farm" ) );
}

TEST_F( FolderTree, RemovalTakesNoRelativeOrEmptyPath )
{
	// home exists and is still refused for being relative. The fixture's destructor confirms that
	// it is whole.
	for ( const char *pchPath : { "home", ".", "", static_cast< const char * >( NULL ) } )
		EXPECT_FALSE( BRemoveDirectoryRecursive( pchPath ) );
}

TEST_F( FolderTree, RemovalTakesWhatIsReadOnly )
{
	MakeTree( "locked", k_treePlain );
	for ( const char *pchPath : { "locked/sub/file", "locked/sub", "locked" } )
		chmod( pchPath, 0500 );
	// Entries cannot be removed from a folder with mode 0500, so the removal has to change modes
	// on its way. With root's rights the test would pass without that.
	CWithoutPrivileges unprivileged;
	EXPECT_TRUE( BRemoveDirectoryRecursive( m_dir.Path( "locked" ).c_str() ) );
}

TEST_F( FolderTree, CopyKeepsEveryNameApartAndCopiesWhatLinksLeadTo )
{
	MakeTree( "from", k_treePlain );
	MakeTree( "from", { { "to file", "-> ../home/letter" }, { "to folder", "-> ../home/photos" } } );
	ASSERT_TRUE( BCopyDirectoryRecursive( "FROM", "new/to" ) );

	// Unlike a move, a copy holds files and folders where the source had links. The name with
	// backslashes stays one name and is not taken for a path to home.
	Tree_t expected = k_treePlain;
	expected.insert( { { "to file", "keep me" }, { "to folder", "/" }, { "to folder/one", "and me" } } );
	EXPECT_EQ( ReadTree( "new/to" ), expected );
}

TEST_F( FolderTree, CopyWritesOverNamesThatDifferInCase )
{
	MakeTree( "from", { { "data", "/" }, { "data/file", "new" }, { "Twin", "upper" }, { "twin", "lower" } } );
	// An existing spelling is kept, so data/file lands in Data/FILE, and the longer old content
	// must not show behind "new". An exact match goes first: twin replaces twin, and Twin becomes
	// a second file.
	MakeTree( "to", { { "Data", "/" }, { "Data/FILE", "old and longer" }, { "Data/own", "stays" }, { "twin", "old" } } );
	ASSERT_TRUE( BCopyDirectoryRecursive( "from", "to" ) );
	EXPECT_EQ( ReadTree( "to" ),
		( Tree_t{
			{ "Data", "/" }, { "Data/FILE", "new" }, { "Data/own", "stays" }, { "Twin", "upper" }, { "twin", "lower" } } ) );
}

TEST_F( FolderTree, CopyFailsWhereItCouldNotEndOrBeWhole )
{
	// The first link has nothing to copy, and the other three would make the copy contain itself.
	// Fewer than 10 entries in the target show that the copy stopped early.
	for ( const char *pchLink : { "-> nowhere", "-> .", "-> ..", "-> ../to" } )
	{
		MakeTree( "case/from", { { "file", "x" }, { "link", pchLink } } );
		EXPECT_FALSE( BCopyDirectoryRecursive( "case/from", "case/to" ) ) << pchLink;
		EXPECT_LT( ReadTree( "case/to" ).size(), 10u ) << pchLink;
		fs::remove_all( "case" );
	}

	EXPECT_FALSE( BCopyDirectoryRecursive( "missing", "to" ) || fs::exists( "to" ) );
	EXPECT_FALSE( BCopyDirectoryRecursive( "home", "HOME/photos/inside" ) );
	EXPECT_FALSE( BCopyDirectoryRecursive( "home", "home" ) );
}

TEST_F( FolderTree, MoveReplacesTheTargetAndKeepsLinks )
{
	// A rename cannot cross file systems, so the last move has to copy the tree and remove the
	// source, and it must still carry links over as links.
	CSmallDisk otherDisk;
	MakeTree( "staging", LinkFarm() );
	// Replacing this folder must remove its links to home without following them.
	MakeTree( "installed", { { "old", "gone" }, { "sub", "-> ../home" }, { "twin", "-> ../home/letter" } } );

	// By a rename, over a folder that is not empty, and to another file system.
	const std::string k_rgstrStops[] = { "staging", Absolute( "renamed" ), Absolute( "installed" ),
		otherDisk.Path( "new/place" ) };
	for ( size_t i = 1; i < std::size( k_rgstrStops ); i++ )
	{
		ASSERT_TRUE( BMoveDirectory( k_rgstrStops[i - 1].c_str(), k_rgstrStops[i].c_str() ) ) << k_rgstrStops[i];
		EXPECT_EQ( ReadTree( k_rgstrStops[i] ), LinkFarm() );
		EXPECT_FALSE( fs::exists( k_rgstrStops[i - 1] ) );
	}
}

TEST_F( FolderTree, AMoveThatCannotBeRightTouchesNothing )
{
	MakeTree( "outer", { { "file", "x" }, { "inner", "/" }, { "inner/file", "y" } } );
	fs::create_symlink( "outer", "alias" );
	const Tree_t treeBefore = ReadTree( "." );

	// Replacing a target deletes it, so moving outer/inner to outer would destroy the source, and
	// a folder cannot move into itself. alias names outer by another path, so comparing the text
	// of paths is not enough.
	const std::pair< const char *, const char * > k_rgMoves[] = {
		{ "missing", "outer" },
		{ "home/letter", "outer" },
		{ "outer", "home/letter" },
		{ "outer", "outer/inner" },
		{ "outer", "OUTER/new/deeper" },
		{ "outer", "alias/inner" },
		{ "outer", "alias" },
		{ "outer/inner", "outer" },
		{ "alias/inner", "outer/" },
		{ "outer", "" },
		{ "", "outer" },
	};
	for ( auto [pchFrom, pchTo] : k_rgMoves )
	{
		EXPECT_FALSE( BMoveDirectory( Absolute( pchFrom ).c_str(), Absolute( pchTo ).c_str() ) ) << pchFrom << " to " << pchTo;
		// Stops at the first damage, because later cases would start from a changed tree.
		ASSERT_EQ( ReadTree( "." ), treeBefore ) << pchFrom << " to " << pchTo;
	}
}

TEST_F( FolderTree, AMoveKnowsItsSourceUnderEveryOtherName )
{
	CSmallDisk disk;  // for the right to mount
	const Tree_t tree = { { "data", "/" }, { "Data", "/" }, { "Data/Game", "/" }, { "Data/Game/saves", "/" },
		{ "Data/Game/saves/one", "x" } };
	const std::string strLibrary = disk.Path( "library" ), strMounted = disk.Path( "mounted" );
	MakeTree( strLibrary, tree );
	fs::create_directory( strMounted );
	// A bind mount shows the same folders under a second path without any link, so resolving links
	// does not reveal that both are one. A rename between the two fails as if they were separate
	// file systems.
	ASSERT_EQ( mount( strLibrary.c_str(), strMounted.c_str(), NULL, MS_BIND, NULL ), 0 );

	const std::pair< const char *, const char * > k_rgMoves[] = {
		{ "library/Data/game", "library/Data/Game/saves" },
		{ "library/Data/Game", "mounted/Data/Game" },
		{ "library/Data/Game", "mounted/Data/Game/saves" },
		{ "library/Data/Game", "mounted/Data" },
	};
	for ( auto [pchFrom, pchTo] : k_rgMoves )
	{
		EXPECT_FALSE( BMoveDirectory( disk.Path( pchFrom ).c_str(), disk.Path( pchTo ).c_str() ) ) << pchTo;
		EXPECT_EQ( ReadTree( strLibrary ), tree ) << pchTo;
		// Puts back what a failed case may have removed, so the next one starts from the full
		// tree.
		MakeTree( strLibrary, tree );
	}
	EXPECT_EQ( umount( strMounted.c_str() ), 0 );
}

TEST_F( FolderTree, AFileOutOfReachIsNotTakenForDeleted )
{
	MakeTree( "shut", { { "file", "x" }, { "dangling", "-> nowhere" } } );
	{
		CWithoutPrivileges unprivileged;
		chmod( "shut", 0500 );
		// The link can be seen but not removed. A check that followed it would find nothing and
		// report it as deleted.
		EXPECT_FALSE( BDeleteFile( "shut/dangling" ) );
		// Both names certainly do not exist: one is not in the folder, the other would lie below a
		// plain file. Without the right to search the folder, as in the next step, that cannot be
		// known and the answer is false.
		EXPECT_TRUE( BDeleteFile( "shut/missing" ) && BDeleteFile( "shut/file/below" ) );
		chmod( "shut", 0 );
		EXPECT_FALSE( BDeleteFile( "shut/file" ) );
	}
	chmod( "shut", 0700 );
}

TEST_F( FolderTree, AMoveDeletesNothingByARelativePath )
{
	CTempDir elsewhere;
	MakeTree( elsewhere.Path( "from" ), { { "file", "x" } } );
	MakeTree( "full", { { "old", "y" } } );
	const Tree_t treeBefore = ReadTree( "." );

	// The targets are not empty, so a plain rename cannot replace them. The move would have to
	// delete something, and with a relative path on either side it fails and leaves both trees
	// whole.
	EXPECT_FALSE( BMoveDirectory( elsewhere.Path( "from" ).c_str(), "." ) );
	EXPECT_FALSE( BMoveDirectory( elsewhere.Path( "from" ).c_str(), "full" ) );
	EXPECT_FALSE( BMoveDirectory( "full", elsewhere.Path( "from" ).c_str() ) );
	EXPECT_EQ( ReadTree( "." ), treeBefore );
	EXPECT_EQ( ReadTree( elsewhere.Path( "from" ) ), ( Tree_t{ { "file", "x" } } ) );
}

TEST_F( FolderTree, AMoveKeepsItsSourceUnlessTheCopyIsWhole )
{
	const Tree_t tree = { { "large", RandomBytes( 100000 ) }, { "sub", "/" }, { "sub/file", "x" } };
	MakeTree( "from", tree );
	CSmallDisk disk;
	// The large file must fail to fit on the small disk, which breaks the copy off after it has
	// begun.
	EXPECT_FALSE( BMoveDirectory( Absolute( "from" ).c_str(), disk.Path( "to" ).c_str() ) );

	// A target that is not empty rules out a plain rename, and sub cannot be read without
	// privileges, so no whole copy can be made.
	MakeTree( "to", { { "old", "x" } } );
	chmod( "from/sub", 0 );
	{
		CWithoutPrivileges unprivileged;
		EXPECT_FALSE( BMoveDirectory( Absolute( "from" ).c_str(), Absolute( "to" ).c_str() ) );
	}
	chmod( "from/sub", 0700 );
	EXPECT_EQ( ReadTree( "from" ), tree );
}

TEST_F( FolderTree, SizeCountsFilesAndWalksNoCircle )
{
	MakeTree( "tree", { { "five", "12345" }, { "sub", "/" }, { "sub/two", "12" }, { "sub/up", "-> .." }, { "x", "-> no" } } );
	// Without subfolders only the 5 bytes of five count, with them 5 + 2 = 7. Following sub/up
	// would count the same files again, and a missing folder gives 0.
	EXPECT_EQ( GetDirectorySize( "TREE", false ), 5 );
	EXPECT_EQ( GetDirectorySize( "TREE", true ), 7 );
	EXPECT_EQ( GetDirectorySize( "missing", true ), 0 );
}

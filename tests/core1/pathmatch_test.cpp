/*
 * Checks the matching of paths whose letters differ in case from those on disk, both directly and
 * through the file-call wrappers built on it. Match calls pathmatch and turns the result code and
 * the path into one comparable value. CRandomTree grows a folder tree, makes requests and lists
 * the right answers from its own record of paths, so random requests are judged without the code
 * under test. The later tests use fixed paths and run tables of wrapper calls. Relative paths
 * start in the working folder that the fixture holds.
 */
#include "core1/pathmatch.h"

#include "tests/support/workingdir.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <sys/mount.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

struct Match_t
{
	EPathMatch m_eResult;
	std::string m_strPath;  // empty when none was handed out

	bool operator==( const Match_t & ) const = default;
	friend std::ostream &operator<<( std::ostream &out, const Match_t &match )
	{
		return out << match.m_eResult << " '" << match.m_strPath << "'";
	}
};

Match_t Match( const std::string &strPath, bool bCreating, size_t cubBuffer = 512 )
{
	std::vector< char > vecBuffer( cubBuffer );
	char *pszOut = vecBuffer.data();
	EPathMatch eResult = pathmatch( strPath.c_str(), &pszOut, bCreating, vecBuffer.data(), cubBuffer );
	Match_t match = { eResult, pszOut ? pszOut : "" };
	if ( pszOut )
	{
		// The caller's buffer is used exactly when the path and its terminator fit: 12 bytes take
		// 11 characters, and 12 characters need a block from the heap.
		EXPECT_EQ( pszOut == vecBuffer.data(), strPath.size() < cubBuffer );
	}
	if ( pszOut != vecBuffer.data() )
		free( pszOut );
	return match;
}

std::string Lowered( std::string strText )
{
	std::ranges::transform( strText, strText.begin(), ::tolower );
	return strText;
}

class PathMatch : public testing::Test
{
protected:
	CWorkingDir m_dir;
};

// A tree with so few different names that many of them differ in case only. It knows all its paths, and
// so can judge a match without searching.
class CRandomTree
{
public:
	explicit CRandomTree( unsigned nSeed ) : m_random( nSeed ), m_strTop( "tree" + std::to_string( nSeed ) )
	{
		Grow( m_strTop, 4 );
	}

	// Mostly an existing path in other letters; else one that may well be missing.
	std::string RandomRequest()
	{
		std::string strPath = *std::next( m_setPaths.begin(), m_random() % m_setPaths.size() );
		while ( m_random() % 3 == 0 )
			strPath += '/' + RandomName();
		return m_random() % 5 == 0 ? strPath : Shuffled( strPath );
	}

	// Every answer that is right. There are several where names differ in case only.
	std::vector< Match_t > RightAnswers( const std::string &strRequest, bool bCreating ) const
	{
		// The order of the checks is the rule itself: the exact path wins over the lowered one,
		// and the lowered one over other spellings.
		if ( m_setPaths.contains( strRequest ) )
			return { { k_EPathMatchUnchanged, "" } };
		if ( m_setPaths.contains( Lowered( strRequest ) ) )
			return { { k_EPathMatchLowered, Lowered( strRequest ) } };

		std::vector< Match_t > vecAnswers;
		for ( const std::string &strPath : Spellings( strRequest ) )
			vecAnswers.push_back( { k_EPathMatchChanged, strPath } );

		// A new name keeps its letters, in a folder that has it in no others.
		size_t iSlash = strRequest.rfind( '/' );
		for ( const std::string &strParent : Spellings( strRequest.substr( 0, iSlash ) ) )
		{
			// With tree0/Ab/X and an empty tree0/aB on disk, creating tree0/AB/x may give
			// tree0/Ab/X or tree0/aB/x. The added slash keeps a folder from matching longer names
			// that begin like it.
			auto BInParent = [&]( const Match_t &match ) { return match.m_strPath.starts_with( strParent + '/' ); };
			if ( bCreating && std::ranges::none_of( vecAnswers, BInParent ) )
				vecAnswers.push_back( { k_EPathMatchChanged, strParent + strRequest.substr( iSlash ) } );
		}
		if ( vecAnswers.empty() )
			vecAnswers.push_back( { k_EPathMatchFailed, "" } );
		return vecAnswers;
	}

private:
	std::string Shuffled( std::string strText )
	{
		for ( char &ch : strText )
			ch = m_random() % 2 ? toupper( ch ) : tolower( ch );
		return strText;
	}

	std::string RandomName()
	{
		// The five names have only 16 spellings in all, so names that differ in case alone are
		// common.
		static const char *const k_rgpchNames[] = { "a", "ab", "b.c", "d e", "f1" };
		return Shuffled( k_rgpchNames[m_random() % std::size( k_rgpchNames )] );
	}

	void Grow( const std::string &strPath, int cLevels )
	{
		if ( !m_setPaths.insert( strPath ).second )
			return;
		// The top is a folder whatever the numbers say; below it a path becomes a file at level 0
		// or one time in four.
		if ( strPath != m_strTop && ( cLevels == 0 || m_random() % 4 == 0 ) )
			return WriteWholeFile( strPath, "" );
		fs::create_directory( strPath );
		for ( int i = 0; i < 4; i++ )
			Grow( strPath + '/' + RandomName(), cLevels - 1 );
	}

	std::vector< std::string > Spellings( const std::string &strRequest ) const
	{
		std::vector< std::string > vecPaths;
		std::ranges::copy_if( m_setPaths, std::back_inserter( vecPaths ),
			[&]( const std::string &strPath ) { return strcasecmp( strPath.c_str(), strRequest.c_str() ) == 0; } );
		return vecPaths;
	}

	std::mt19937 m_random;
	std::string m_strTop;
	// Holds files and folders as they are spelled on disk. The order is sorted, so the same seed
	// picks the same paths again.
	std::set< std::string > m_setPaths;
};

}  // namespace

TEST_F( PathMatch, AgreesWithBruteForceOnRandomTrees )
{
	std::map< std::pair< bool, EPathMatch >, int > mapSeen;
	for ( unsigned nSeed = 0; nSeed < 10; nSeed++ )
	{
		CRandomTree tree( nSeed );
		for ( int i = 0; i < 1000; i++ )
		{
			std::string strRequest = tree.RandomRequest();
			bool bCreating = i % 2;
			// Every third request gets a 12-byte buffer; as i % 2 chooses the mode, both modes
			// meet both sizes.
			Match_t match = Match( strRequest, bCreating, i % 3 ? 512 : 12 );
			std::vector< Match_t > vecRight = tree.RightAnswers( strRequest, bCreating );
			// Several answers can be right, so the result only has to be among them; the list
			// holds at least one, so vecRight[0] exists.
			ASSERT_NE( std::ranges::find( vecRight, match ), vecRight.end() )
				<< strRequest << ( bCreating ? " to create: " : " to read: " ) << match << ", not " << vecRight[0];
			mapSeen[{ bCreating, match.m_eResult }]++;
		}
	}
	EXPECT_EQ( mapSeen.size(), 8u ) << "each of the four results, reading and creating";
}

TEST_F( PathMatch, CorrectsPathsOfEveryShape )
{
	for ( const char *pchFile : { "./Data/Foo.TXT", "./data/other", "./both", "./BOTH", "./X/y" } )
		WriteWholeFile( pchFile, "" );
	// The link has no target, so it is found only if the search looks at the link itself and does
	// not follow it.
	fs::create_symlink( "nowhere", "Dangling" );

	// With Data and data both present, "DATA/NewFile.txt" goes to the lower-case folder and keeps
	// its own letters; it fails when nothing may be created. Dots and doubled slashes stay as they
	// were written.
	const struct
	{
		std::string m_strRequest;
		bool m_bCreating;
		Match_t m_match;
	} k_rgCases[] = {
		{ "Data/Foo.TXT", false, { k_EPathMatchUnchanged, "" } },
		{ "data/foo.txt", false, { k_EPathMatchChanged, "Data/Foo.TXT" } },
		{ "Both", false, { k_EPathMatchLowered, "both" } },
		{ "DATA/NewFile.txt", true, { k_EPathMatchChanged, "data/NewFile.txt" } },
		{ "DATA/NewFile.txt", false, { k_EPathMatchFailed, "" } },
		{ "missing/NewFile.txt", true, { k_EPathMatchFailed, "" } },
		{ "x/Y", false, { k_EPathMatchChanged, "X/y" } },
		{ "./x//../x/", false, { k_EPathMatchChanged, "./X//../X/" } },
		{ m_dir.Path( "x/Y" ), false, { k_EPathMatchChanged, m_dir.Path( "X/y" ) } },
		{ "Dangling", false, { k_EPathMatchUnchanged, "" } },
		{ "DANGLING", false, { k_EPathMatchChanged, "Dangling" } },
		{ "Q", false, { k_EPathMatchChanged, "q" } },  // one letter alone is not searched for
		{ "", true, { k_EPathMatchFailed, "" } },
	};
	for ( const auto &test : k_rgCases )
		EXPECT_EQ( Match( test.m_strRequest, test.m_bCreating ), test.m_match ) << test.m_strRequest;
}

TEST_F( PathMatch, TakesPathsLongerThanTheWrappersBuffer )
{
	std::string strLevel( 200, 'X' );
	std::string strPath = strLevel + '/' + strLevel + '/' + strLevel;
	WriteWholeFile( strPath, "" );
	EXPECT_EQ( PathMatchAccess( Lowered( strPath ).c_str(), F_OK ), 0 );
	EXPECT_EQ( PathMatchAccess( Lowered( strPath + "/y" ).c_str(), F_OK ), -1 );
}

static bool BOpened( FILE *pFile )
{
	return pFile && fclose( pFile ) == 0;
}

static bool BOpened( int fd )
{
	return fd >= 0 && close( fd ) == 0;
}

using Call_t = std::pair< const char *, std::function< bool( const char * ) > >;
// The lambda captures nothing, so whatever else an expression uses must be static or global; the
// text of the expression names the call in a failure.
#define CALL( expression ) Call_t( #expression, []( const char *psz ) { return expression; } )

TEST_F( PathMatch, WrappersFindWhatExistsAndMakeNothing )
{
	static struct stat s_status;
	static struct stat64 s_status64;
	// O_CREAT with read-only access must not make a file: "dIR/Missing" has to fail with ENOENT
	// for each call.
	const Call_t k_rgCalls[] = {
		CALL( BOpened( PathMatchFopen( psz, "rb" ) ) ),
		CALL( BOpened( PathMatchFopen64( psz, "r" ) ) ),
		CALL( BOpened( PathMatchOpen( psz, O_RDONLY | O_CREAT, 0600 ) ) ),
		CALL( BOpened( PathMatchOpen64( psz, O_RDONLY ) ) ),
		CALL( PathMatchAccess( psz, R_OK ) == 0 ),
		CALL( PathMatchStat( psz, &s_status ) == 0 ),
		CALL( PathMatchLstat( psz, &s_status ) == 0 ),
		CALL( PathMatchXstat( 3, psz, &s_status ) == 0 ),
		CALL( PathMatchLxstat( 3, psz, &s_status ) == 0 ),
		CALL( PathMatchXstat64( 3, psz, &s_status64 ) == 0 ),
		CALL( PathMatchLxstat64( 3, psz, &s_status64 ) == 0 ),
		CALL( PathMatchChmod( psz, 0600 ) == 0 ),
		CALL( PathMatchChown( psz, -1, -1 ) == 0 ),
		CALL( PathMatchLchown( psz, -1, -1 ) == 0 ),
		CALL( PathMatchUtime( psz, NULL ) == 0 ),
		CALL( PathMatchUtimes( psz, NULL ) == 0 ),
		CALL( PathMatchLink( psz, "linked" ) == 0 ),
		CALL( PathMatchRename( psz, "renamed" ) == 0 ),
		CALL( PathMatchUnlink( psz ) == 0 ),
	};
	for ( const auto &[pchCall, BCall] : k_rgCalls )
	{
		WriteWholeFile( "./Dir/File", "" );
		EXPECT_TRUE( BCall( "dIR/fILE" ) ) << pchCall;
		EXPECT_FALSE( BCall( "dIR/Missing" ) ) << pchCall;
		EXPECT_EQ( errno, ENOENT ) << pchCall;
	}
}

TEST_F( PathMatch, WrappersMakeNewNamesInTheCallersLetters )
{
	// The folder is corrected to Dir while NewName keeps its letters. A symlink's target is
	// corrected as well, from dir/old to Dir/Old.
	const Call_t k_rgCalls[] = {
		CALL( BOpened( PathMatchFopen( psz, "w" ) ) ),
		CALL( BOpened( PathMatchFopen64( psz, "ab" ) ) ),
		CALL( BOpened( PathMatchFreopen( psz, "w+", fopen( "/dev/null", "r" ) ) ) ),
		CALL( BOpened( PathMatchOpen( psz, O_WRONLY | O_CREAT, 0600 ) ) ),
		CALL( BOpened( PathMatchOpen64( psz, O_RDWR | O_CREAT, 0600 ) ) ),
		CALL( BOpened( PathMatchCreat( psz, 0600 ) ) ),
		CALL( BOpened( PathMatchCreat64( psz, 0600 ) ) ),
		CALL( PathMatchMkdir( psz, 0700 ) == 0 ),
		CALL( PathMatchMkfifo( psz, 0600 ) == 0 ),
		CALL( PathMatchMknod( psz, S_IFIFO | 0600, 0 ) == 0 ),
		CALL( PathMatchLink( "dir/old", psz ) == 0 ),
		CALL( PathMatchRename( "dir/old", psz ) == 0 ),
		CALL( PathMatchSymlink( "dir/old", psz ) == 0 && fs::read_symlink( "Dir/NewName" ) == "Dir/Old" ),
	};
	for ( const auto &[pchCall, BCall] : k_rgCalls )
	{
		WriteWholeFile( "./Dir/Old", "" );
		EXPECT_TRUE( BCall( "dIR/NewName" ) ) << pchCall;
		// Removing by the exact spelling proves how the name was made and frees it for the next
		// call.
		EXPECT_TRUE( fs::remove( "Dir/NewName" ) ) << pchCall;
	}
}

TEST_F( PathMatch, WrappersListMountAndRemoveFolders )
{
	CSmallDisk disk;  // for the right to mount
	fs::create_directory( disk.Path( "Folder" ) );
	std::string strFolder = disk.Path( "fOLDER" );

	DIR *pDir = PathMatchOpendir( strFolder.c_str() );
	ASSERT_TRUE( pDir );
	closedir( pDir );
	dirent **ppEntries = NULL;
	// The filter rejects each entry, so the count is 0 for a folder that was opened; -1 would mean
	// that the call failed.
	EXPECT_EQ( PathMatchScandir(
				   strFolder.c_str(), &ppEntries, []( const dirent * ) { return 0; }, alphasort ),
		0 );
	free( ppEntries );

	ASSERT_EQ( PathMatchMount( "none", strFolder.c_str(), "tmpfs", 0, NULL ), 0 );
	// Unmounting by the true name shows where the mount went, and the folder can be removed only
	// once nothing is mounted on it.
	EXPECT_EQ( umount( disk.Path( "Folder" ).c_str() ), 0 );
	EXPECT_EQ( PathMatchRmdir( strFolder.c_str() ), 0 );
}

TEST_F( PathMatch, RealPathResolvesCaseAndLinksAndFitsTheBuffer )
{
	WriteWholeFile( "./Real/File", "" );
	fs::create_symlink( "Real", "Link" );
	// One byte more than the largest size accepted, so the call with 4097 is refused for its size
	// although the buffer is that large.
	char rgchPath[4097];

	EXPECT_STREQ( TavokRealPath( "link/file", rgchPath, 4096 ), m_dir.Path( "Real/File" ).c_str() );
	EXPECT_STREQ( TavokRealPath( "link/file", rgchPath, 4 ), m_dir.Path().substr( 0, 3 ).c_str() );
	EXPECT_FALSE( TavokRealPath( "link/file", rgchPath, 0 ) );
	EXPECT_FALSE( TavokRealPath( "link/file", rgchPath, 4097 ) );
	EXPECT_FALSE( TavokRealPath( "link/file", NULL, 4096 ) );
	EXPECT_FALSE( TavokRealPath( "link/missing", rgchPath, 4096 ) );
	EXPECT_FALSE( TavokRealPath( NULL, rgchPath, 4096 ) );
}

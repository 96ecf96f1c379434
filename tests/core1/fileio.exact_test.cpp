/*
 * Checks file functions that take each name letter by letter, on a file system where File and file
 * are two entries. Files are made under one spelling and then asked for under another, and the
 * first one must keep its content. The tests make a CWorkingDir and mostly use relative paths.
 */
#include "core1/fileio.h"

#include "core1/filedescriptor.h"
#include "tests/support/workingdir.h"

#include <fcntl.h>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

static bool BOpens( const char *pchPath, int nFlags )
{
	return CFileDescriptor( OpenFileExact( pchPath, nFlags ) ).BIsOpen();
}

TEST( ExactNames, NeverMatchAnotherSpelling )
{
	CWorkingDir dir;
	WriteWholeFile( "Data/File", "kept" );

	EXPECT_FALSE( BOpens( "Data/file", O_RDONLY ) );
	EXPECT_EQ( GetFileSizeExact( "data/File" ), -1 );
	// Deleting what does not exist counts as success, but renaming it fails.
	EXPECT_TRUE( BDeleteFileExact( "Data/file" ) );
	EXPECT_FALSE( BRenameFileExact( "Data/file", "Data/moved" ) );

	EXPECT_TRUE( BOpens( "Data/FILE", O_WRONLY | O_CREAT | O_TRUNC ) );
	// File, FILE and file differ in case alone. The rename has to leave File untouched, which the
	// last check confirms.
	EXPECT_TRUE( BRenameFileExact( "Data/FILE", "Data/file" ) );
	EXPECT_EQ( GetFileSizeExact( "Data/file" ), 0 );
	EXPECT_TRUE( BDeleteFileExact( "Data/file" ) && !fs::exists( "Data/file" ) );
	EXPECT_EQ( ReadWholeFile( "Data/File" ), "kept" );
}

TEST( ExactNames, CreateMissingFoldersOnlyForANewFile )
{
	CWorkingDir dir;
	EXPECT_FALSE( BOpens( "unwanted/file", O_RDONLY ) );
	// The missing source has to be noticed before folders are made for the target.
	EXPECT_FALSE( BRenameFileExact( "missing", "unwanted/file" ) );
	EXPECT_FALSE( fs::exists( "unwanted" ) );

	EXPECT_TRUE( BOpens( dir.Path( "staging/a//b/file" ).c_str(), O_WRONLY | O_CREAT ) );
	EXPECT_TRUE( BRenameFileExact( "staging/a/b/file", "installed/a/b/file" ) );
	EXPECT_EQ( GetFileSizeExact( "installed/a/b/file" ), 0 );

	EXPECT_TRUE( BCreateDirectoryRecursiveExact( "x/y/z/" ) && fs::is_directory( "x/y/z" ) );
	// A folder that is already there counts as success.
	EXPECT_TRUE( BCreateDirectoryRecursiveExact( "x/y" ) );
}

TEST( ExactNames, FailWhereTheWrongKindIsInTheWay )
{
	CWorkingDir dir;
	WriteWholeFile( "folder/file", "x" );
	EXPECT_FALSE( BCreateDirectoryRecursiveExact( "folder/file" ) );
	EXPECT_FALSE( BOpens( "folder/file/below/new", O_WRONLY | O_CREAT ) );
	EXPECT_FALSE( BDeleteFileExact( "folder" ) );
	EXPECT_EQ( GetFileSizeExact( "folder" ), -1 );
}

/*
 * Checks the helpers that move buffers and KeyValues trees through IFileSystemAccess. Behind them
 * stands a file system in memory, a map from path id and name to contents, which the tests fill
 * beforehand and inspect afterwards. Through its two public settings a test limits the bytes moved
 * per call or makes a file claim a false size, and so provokes incomplete transfers.
 */
#include "common/filesystem_helpers.h"
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>
#include <map>

using testing::HasSubstr;

// Files in memory, named "<path id>:<name>". The search path "locked" opens nothing.
class CMemoryFileSystem : public IFileSystemAccess
{
public:
	// Runs at the end of a test, so a helper that leaves a file open on a failure path is noticed
	// there.
	~CMemoryFileSystem() { EXPECT_EQ( m_cOpen, 0 ); }

	FileHandle_t Open( const char *pchFileName, const char *pchMode, const char *pchPathID ) override
	{
		// Without a path id the name begins with the colon, as in ":f".
		std::string strName = std::string( pchPathID ? pchPathID : "" ) + ':' + pchFileName;
		if ( strName.starts_with( "locked:" ) )
			return NULL;
		// Writing creates the file or empties an old one; any other mode needs a file that exists.
		if ( !strcmp( pchMode, "wb" ) )
			m_mapFiles[strName].clear();
		if ( !m_mapFiles.contains( strName ) )
			return NULL;
		m_cOpen++;
		// The handle is the address of the contents. std::map does not move its entries on
		// insertion, so the handle survives the creation of other files.
		return &m_mapFiles[strName];
	}
	void Close( FileHandle_t ) override { m_cOpen--; }

	int Read( void *pvDest, int cubDest, FileHandle_t hFile ) override
	{
		// No position is kept, so another read would deliver the beginning again.
		return Data( hFile ).copy( static_cast< char * >( pvDest ), std::min( cubDest, m_cubPerCall ) );
	}
	int Write( const void *pvData, int cubData, FileHandle_t hFile ) override
	{
		// append returns the whole contents, so the result equals the bytes written as long as a
		// file gets a single write after opening.
		return Data( hFile ).append( static_cast< const char * >( pvData ), std::min( cubData, m_cubPerCall ) ).size();
	}
	// A claimed size of 0 stands for the real one.
	uint32 Size( FileHandle_t hFile ) override { return m_cubClaimed ? m_cubClaimed : Data( hFile ).size(); }
	void Seek( FileHandle_t, int, int ) override { ADD_FAILURE(); }
	uint32 Tell( FileHandle_t ) override { return 0; }

	std::map< std::string, std::string > m_mapFiles;
	int m_cubPerCall = INT32_MAX;
	uint32 m_cubClaimed = 0;

private:
	static std::string &Data( FileHandle_t hFile ) { return *static_cast< std::string * >( hFile ); }

	int m_cOpen = 0;
};

TEST( FileSystemHelpers, LoadReplacesTheBufferAndTerminatesIt )
{
	CMemoryFileSystem files;
	CUtlBuffer buffer;
	// The contents get shorter while the buffer stays the same, so leftovers of an earlier load
	// would show. The first one has a NUL inside, which must not end it.
	for ( const std::string &strData : { std::string( "one\0two\r\n", 9 ), std::string( "1" ), std::string() } )
	{
		files.m_mapFiles["game:f"] = strData;
		for ( bool bText : { true, false } )
		{
			ASSERT_TRUE( LoadFileIntoBuffer( &files, "f", buffer, bText, "game" ) );
			EXPECT_EQ( buffer.PeekRemaining(), strData );
			// The terminator lies behind the data and is not counted as part of it.
			EXPECT_EQ( static_cast< char * >( buffer.Base() )[strData.size()], '\0' );
			EXPECT_EQ( buffer.IsText(), bText );
			EXPECT_EQ( buffer.ContainsCRLF(), bText );
			buffer.SeekGet( CUtlBuffer::SEEK_HEAD, 100 );  // an error, which the next load forgets
		}
	}
}

TEST( FileSystemHelpers, LoadFailsUnlessItHasTheWholeFile )
{
	CMemoryFileSystem files;
	files.m_mapFiles[":f"] = "0123456789";
	CUtlBuffer buffer;
	EXPECT_FALSE( LoadFileIntoBuffer( &files, "missing", buffer, false ) );

	// 11 is one more than the file has, so the read comes up short. Adding 1 for the terminator
	// overflows a signed int for the second size and wraps the third to 0.
	for ( uint32 cubClaimed : { 11u, 0x7FFFFFFFu, 0xFFFFFFFFu } )
	{
		// Puts something into the buffer, so that the check below shows that a failed load empties
		// it.
		buffer.PutInt( 1 );
		files.m_cubClaimed = cubClaimed;
		EXPECT_FALSE( LoadFileIntoBuffer( &files, "f", buffer, false ) );
		EXPECT_EQ( buffer.TellMaxPut(), 0 );
	}

	CSpewCapture spew;
	files.m_cubClaimed = 0;
	// The ten bytes of the file fit, but the terminator does not.
	char rgchNoRoomForNUL[10];
	CUtlBuffer bufFixed( rgchNoRoomForNUL, sizeof( rgchNoRoomForNUL ) );
	EXPECT_FALSE( LoadFileIntoBuffer( &files, "f", bufFixed, false ) );
	EXPECT_FALSE( LoadFileIntoBuffer( &files, NULL, buffer, false ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: LoadFileIntoBuffer: NULL parameters" ) );
}

TEST( FileSystemHelpers, SaveTellsWhetherAllWasWritten )
{
	CMemoryFileSystem files;
	CUtlBuffer buffer;
	buffer.Put( "data", 4 );
	EXPECT_TRUE( SaveFileIntoBuffer( &files, "f", buffer ) );
	EXPECT_EQ( files.m_mapFiles[":f"], "data" );
	// Saving an empty buffer must still open the file for writing, or the old contents would
	// remain.
	EXPECT_TRUE( SaveFileIntoBuffer( &files, "f", CUtlBuffer() ) );
	EXPECT_EQ( files.m_mapFiles[":f"], "" );

	CSpewCapture spew;
	// Of the four bytes just three are written, which must count as a failure.
	files.m_cubPerCall = 3;
	EXPECT_FALSE( SaveFileIntoBuffer( &files, "f", buffer ) );
	EXPECT_FALSE( SaveFileIntoBuffer( NULL, "f", buffer ) );
	EXPECT_FALSE( SaveFileIntoBuffer( &files, "f", buffer, "locked" ) );
	// Comparing the whole output shows that the two failures before this one print nothing.
	EXPECT_EQ( spew.Take(), "SaveFileIntoBuffer: couldn't open file \"f\" in path \"locked\".\n" );
}

TEST( FileSystemHelpers, KeyValuesGoThroughFiles )
{
	CMemoryFileSystem files;
	files.m_mapFiles["cfg:in"] = "First { Key value } Second { }";
	KeyValues tree( "" );
	ASSERT_TRUE( LoadKeyValuesFromFile( &files, "in", &tree, "cfg" ) );

	EXPECT_TRUE( tree.SaveToFile( &files, "one" ) );
	// SaveToFile writes the first root and leaves out its sibling.
	EXPECT_EQ( files.m_mapFiles[":one"], "\"First\"\n{\n\t\"Key\"\t\t\"value\"\n}\n" );
	// With both flags set the siblings are written too, and the names come out in lower case while
	// the value is unchanged.
	EXPECT_TRUE( SaveKeyValuesToFile( &files, "all", &tree, "cfg", true, true ) );
	EXPECT_EQ( files.m_mapFiles["cfg:all"], "\"first\"\n{\n\t\"key\"\t\t\"value\"\n}\n\"second\"\n{\n}\n" );

	EXPECT_FALSE( LoadKeyValuesFromFile( &files, "missing", &tree ) );
	EXPECT_FALSE( LoadKeyValuesFromFile( NULL, "in", &tree ) );
	EXPECT_FALSE( SaveKeyValuesToFile( &files, "none", NULL ) );

	CSpewCapture spew;
	// The text ends after a key that has no value and inside an open brace; the message must name
	// the file.
	files.m_mapFiles[":cut.vdf"] = "Root { Key";
	EXPECT_FALSE( tree.LoadFromFile( &files, "cut.vdf" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "in file cut.vdf" ) );
	EXPECT_FALSE( tree.LoadFromFile( NULL, "in" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: filesystem" ) );
}

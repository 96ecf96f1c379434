/*
 * Checks how chunks are stored, encoded and moved to and from the disk. The store tests write
 * through one CChunkDataStore and read back through another, so what they compare has passed
 * through the data file and the index beside it. Several of them cut or change these files by hand
 * in between. The encoding tests work on a chunk in memory and decode it into the buffer that
 * holds its stored bytes. The file handler tests post an item, which the handler then owns, and
 * take it back once it is completed.
 */
#include "clientdll/content/asyncfileio.h"
#include "tests/clientdll/content/madedepot.h"
#include "tests/fixture/client.h"

#include <filesystem>
#include "tests/support/matchers.h"
#include <sys/stat.h>
#include <thread>

using testing::ElementsAre;

namespace
{
// An index is a head of 16 bytes and then a record of 36 for each chunk: a digest of 20 bytes and
// an entry of 16. The tests use these sizes to cut an index at a chosen place.
constexpr size_t k_cubHead = 16;
constexpr size_t k_cubRecord = 36;

// The stored bytes of every listed chunk, in the order of the index.
std::vector< std::string > ContentsOf( const std::string &strPath )
{
	CChunkDataStore store;
	if ( !store.BOpenFileForReading( strPath.c_str(), k_unDepot ) )
		return { "not opened" };

	std::vector< std::string > vecChunks;
	ChunkData_t chunk;
	// Ends at the first index that the store does not know. The check below makes sure that the
	// listing and the count agree.
	for ( int i = 0; store.BGetChunkByIndex( i, NULL, &chunk.m_SHA ); i++ )
		vecChunks.push_back( store.BReadChunk( &chunk ) ? DataOf( chunk ) : "unreadable" );
	EXPECT_EQ( std::ssize( vecChunks ), store.GetChunkCount() );
	return vecChunks;
}

// The store is closed as it goes out of scope, so the chunks are in the files when this returns.
// It returns void because the ASSERT macros need that.
void AppendChunks( const std::string &strPath, const std::vector< std::string > &vecChunks, bool bEncrypted = true )
{
	CChunkDataStore store;
	ASSERT_TRUE( store.BOpenFileForWriting( strPath.c_str(), k_unDepot, bEncrypted ) );
	for ( const std::string &strChunk : vecChunks )
		ASSERT_TRUE( BPost( store, MakeChunk( strChunk ) ) );
}

class ChunkStore : public testing::Test
{
protected:
	// Must stay the first member: the paths are built from it, and members are initialized in the
	// order of their declaration.
	CTempDir m_dir;
	const std::string m_strData = m_dir.Path( "s.csd" );
	const std::string m_strIndex = m_dir.Path( "s.csm" );
};

// An item that owns its bytes.
struct CItem : CAsyncFileIOItem
{
	// The base is constructed before m_strData, so it gets no buffer at first, and the size is
	// read before the string is moved. For a read, the string's length is the number of bytes
	// wanted, and its content is overwritten.
	CItem( const std::string &strName, uint64 ulOffset, std::string strData, bool bRead )
		: CAsyncFileIOItem( NULL, strName.c_str(), ulOffset, strData.size(), NULL, bRead ), m_strData( std::move( strData ) )
	{
		m_pubBuffer = reinterpret_cast< uint8 * >( m_strData.data() );
	}

	std::string m_strData;
};

class AsyncFileIO : public testing::Test
{
protected:
	bool BPost( const std::string &strName, uint64 ulOffset, const std::string &strData, bool bRead = false )
	{
		auto pItem = std::make_unique< CItem >( strName, ulOffset, strData, bRead );
		// Gives up ownership only if the handler took the item. A refused one is deleted here.
		return m_pIO->BPostAsyncItem( pItem.get() ) && pItem.release();
	}

	// Waits for all pending items but takes only one. Returns null when none is left, which ends
	// the loops that call it.
	std::unique_ptr< CItem > Take()
	{
		m_pIO->WaitForPendingItems();
		return std::unique_ptr< CItem >( static_cast< CItem * >( m_pIO->GetCompletedItem() ) );
	}

	EFileIOError ResultOf( const std::string &strName, uint64 ulOffset, const std::string &strData, bool bRead )
	{
		// A refused post leaves nothing to take, so it gets a result of its own.
		return BPost( strName, ulOffset, strData, bRead ) ? Take()->m_eResult : k_EFileIOErrorCanceled;
	}

	int CountOpenFiles() const
	{
		// Descriptors can disappear while the folder is listed. With the error code, a link that
		// can no longer be read gives an empty path, which does not match, and not an exception.
		std::error_code error;
		return std::ranges::count_if( std::filesystem::directory_iterator( "/proc/self/fd" ), [&]( const auto &entry ) {
			return std::filesystem::read_symlink( entry, error ).string().starts_with( m_dir.Path() );
		} );
	}

	CTempDir m_dir;
	// Declared after the folder, so it is destroyed first and has closed its files when the folder
	// is removed. Relative names are read below "old" and written below "new".
	std::unique_ptr< IAsyncFileIOHandler > m_pIO{ CreateAsyncFileIOHandler(
		m_dir.Path( "old" ).c_str(), m_dir.Path( "new" ).c_str(), 3 ) };
};
}  // namespace

TEST_F( ChunkStore, RetiresExactlyTheBytesThatWerePosted )
{
	CUtlString strPath;
	CChunkDataStore::BuildDataFileName( m_dir.Path( "a\\b" ).c_str(), k_unDepot, 3, &strPath );
	EXPECT_EQ( strPath.Get(), m_dir.Path( "a/b/11_depotcache_3.csd" ) );

	CChunkDataStore store;
	EXPECT_FALSE( BPost( store, MakeChunk( "not open" ) ) );
	ASSERT_TRUE( store.BOpenFileForWriting( strPath, k_unDepot, true ) );
	// The first chunk already names an offset, which only the store may assign, and the second
	// claims 100 stored bytes but has one. Both must be refused, and so must an empty chunk,
	// without adding to the posted bytes.
	auto pWithOffset = MakeChunk( "x" ), pLongerThanItsMemory = MakeChunk( "y" );
	pWithOffset->m_Index.m_uOffset = 1;
	pLongerThanItsMemory->m_Index.m_uStoredSize = 100;
	EXPECT_FALSE( BPost( store, std::move( pWithOffset ) ) );
	EXPECT_FALSE( BPost( store, std::move( pLongerThanItsMemory ) ) );
	EXPECT_FALSE( BPost( store, MakeChunk( "" ) ) );

	for ( const char *pchChunk : { "one", "three", "one" } )
		ASSERT_TRUE( BPost( store, MakeChunk( pchChunk ) ) );
	// 3 + 5 + 3 bytes: the repeated chunk is written again while its first write is still pending,
	// but the index lists it once. "three" follows the first "one", at offset 3.
	EXPECT_EQ( store.GetPostedWriteBytes(), 11u );
	ChunkIndexEntry_t entry;
	ASSERT_TRUE( store.BFindChunk( DigestOf( "three" ), &entry ) );
	EXPECT_EQ( entry.m_uOffset, 3u );

	uint64 cubRetired = 0;
	bool bAllWritten = true;
	// Each call returns only the bytes completed since the one before. The sum must meet 11
	// exactly, so a byte counted twice would keep the wait from ending.
	WaitUntil( [&] { return ( cubRetired += store.ProcessCompletedWrites( false, &bAllWritten ) ) == 11; } );
	EXPECT_TRUE( bAllWritten );
	EXPECT_EQ( store.GetPostedWriteBytes(), 0u );
	EXPECT_THAT( ContentsOf( strPath.Get() ), ElementsAre( "one", "three" ) ) << "valid before it is closed";

	store.CloseAndDeleteFiles();
	EXPECT_TRUE( std::filesystem::is_empty( m_dir.Path( "a/b" ) ) );
}

TEST_F( ChunkStore, IsContinuedAfterBothFilesWereCut )
{
	AppendChunks( m_strData, { "first", "second", "third" }, false );
	// Cuts the last byte of the third record, so that chunk is no longer listed. Cutting the data
	// to 7 bytes leaves "first" and "se", so the second is listed but cannot be read.
	std::filesystem::resize_file( m_strIndex, k_cubHead + 3 * k_cubRecord - 1 );
	std::filesystem::resize_file( m_strData, 7 );
	EXPECT_THAT( ContentsOf( m_strData ), ElementsAre( "first", "unreadable" ) );

	// The chunk that is still whole is not written again. The others are appended after the
	// remains at offset 7, and the damaged record of "second" gives way to a new one at the end.
	AppendChunks( m_strData, { "third", "first", "second" }, true );
	EXPECT_THAT( ContentsOf( m_strData ), ElementsAre( "first", "third", "second" ) );
	EXPECT_EQ( ReadWholeFile( m_strData ), "firstsethirdsecond" );
	CChunkDataStore store;
	// The name differs in case from the file on disk and must be found all the same.
	ASSERT_TRUE( store.BOpenFileForReading( m_dir.Path( "S.CSD" ).c_str(), k_unDepot ) );
	EXPECT_FALSE( store.BIsEncrypted() ) << "the flag of its creation stays";

	// An empty index counts as a new store, so the old chunks are gone. An index with a damaged
	// head is refused instead, as the next test shows.
	WriteWholeFile( m_strIndex, "" );
	AppendChunks( m_strData, { "fourth" } );
	EXPECT_THAT( ContentsOf( m_strData ), ElementsAre( "fourth" ) );
}

TEST_F( ChunkStore, AForeignIndexIsRefusedAndLeftAlone )
{
	AppendChunks( m_strData, { "chunk" } );
	const std::string strGood = ReadWholeFile( m_strIndex );
	auto Changed = [&]( size_t iByte ) { return std::string( strGood ).replace( iByte, 1, "?" ); };

	CChunkDataStore store;
	// Three changes within the head, and a head that is one byte short. Each must be refused for
	// reading and for writing, and neither file may be touched.
	for ( const std::string &strIndex : { Changed( 0 ), Changed( 4 ), Changed( 8 ), strGood.substr( 0, k_cubHead - 1 ) } )
	{
		WriteWholeFile( m_strIndex, strIndex );
		EXPECT_FALSE( store.BOpenFileForReading( m_strData.c_str(), k_unDepot ) );
		EXPECT_FALSE( store.BOpenFileForWriting( m_strData.c_str(), k_unDepot, true ) );
		EXPECT_FALSE( store.BIsOpenForWriting() );
		EXPECT_EQ( ReadWholeFile( m_strIndex ) + ReadWholeFile( m_strData ), strIndex + "chunk" );
	}

	WriteWholeFile( m_strIndex, strGood );
	std::filesystem::remove( m_strData );
	EXPECT_FALSE( store.BOpenFileForReading( m_strData.c_str(), k_unDepot ) );
	// The last argument allows the data file to be missing, so that the index can be searched
	// alone. Without the index the open fails even so, and the entries of the previous open must
	// be gone.
	EXPECT_TRUE( store.BOpenFileForReading( m_strData.c_str(), k_unDepot, true ) && store.BFindChunk( DigestOf( "chunk" ) ) );
	std::filesystem::remove( m_strIndex );
	EXPECT_FALSE( store.BOpenFileForReading( m_strData.c_str(), k_unDepot, true ) );
	EXPECT_EQ( store.GetChunkCount(), 0 );
}

TEST_F( ChunkStore, AFailedOpenTellsItsReason )
{
	std::filesystem::create_directory( m_strData );
	CChunkDataStore store;
	EXPECT_FALSE( store.BOpenFileForWriting( m_strData.c_str(), k_unDepot, true ) );
	// The reason reaches the caller through errno, so whatever the store cleans up after the
	// failure must not replace it.
	EXPECT_EQ( errno, EISDIR );
}

TEST_F( ChunkStore, HostileEntriesAreListedButCannotBeRead )
{
	AppendChunks( m_strData, { "chunk" } );
	std::string strIndex = ReadWholeFile( m_strIndex );
	// Appends a raw record, the digest followed by the entry, past all checks that the store makes
	// when it writes.
	auto Add = [&]( const char *pchName, ChunkIndexEntry_t entry ) {
		strIndex +=
			AsString( DigestOf( pchName ).m_rgubDigest ) + AsString( reinterpret_cast< uint8 * >( &entry ), sizeof( entry ) );
	};
	Add( "chunk", { 1, 2, 0 } );  // the first of two equal digests counts
	// This offset plus the size of 2 wraps around to 1, which would pass a check of the sum alone
	// against the 5 bytes of data. The entry "end" is the opposite case: 4 + 1 is exactly the end,
	// so its "k" can be read.
	Add( "wraps", { UINT64_MAX, 2, 0 } );
	Add( "huge", { 0, 1, UINT32_MAX } );
	Add( "empty", { 0, 0, 0 } );
	Add( "end", { 4, 1, 0 } );
	WriteWholeFile( m_strIndex, strIndex );
	EXPECT_THAT( ContentsOf( m_strData ), ElementsAre( "chunk", "unreadable", "unreadable", "unreadable", "k" ) );
}

TEST( ChunkStoreOnASmallDisk, AFailedWriteIsReportedAndLeavesTheIndex )
{
	CSmallDisk disk;
	const std::string strTooLarge = RandomBytes( 100'000 );
	CChunkDataStore store;
	ASSERT_TRUE( store.BOpenFileForWriting( disk.Path( "s.csd" ).c_str(), k_unDepot, true ) );
	// Both posts are accepted, because a full disk shows only when a write completes.
	ASSERT_TRUE( BPost( store, MakeChunk( "fits" ) ) && BPost( store, MakeChunk( strTooLarge ) ) );

	bool bAllWritten = true;
	// The comma first collects what has completed and then asks whether anything is left. Failed
	// writes must leave the posted bytes as well, or this would never end.
	WaitUntil( [&] { return store.ProcessCompletedWrites( true, &bAllWritten ), store.GetPostedWriteBytes() == 0; } );
	EXPECT_FALSE( bAllWritten );
	EXPECT_FALSE( store.BFindChunk( DigestOf( strTooLarge ) ) );
	// The failed chunk is no longer in the index, so it can be posted again. This time Close meets
	// the failure and has to report it.
	ASSERT_TRUE( BPost( store, MakeChunk( strTooLarge ) ) );
	EXPECT_FALSE( store.Close() );
	EXPECT_THAT( ContentsOf( disk.Path( "s.csd" ) ), ElementsAre( "fits" ) );

	std::unique_ptr< IAsyncFileIOHandler > pIO( CreateAsyncFileIOHandler( NULL, disk.Path().c_str(), 0 ) );
	ASSERT_TRUE( pIO->BPostAsyncItem( new CItem( "more", 0, strTooLarge, false ) ) );
	pIO->WaitForPendingItems();
	EXPECT_EQ( std::unique_ptr< CAsyncFileIOItem >( pIO->GetCompletedItem() )->m_eResult, k_EFileIOErrorDiskFull );
}

TEST( ChunkEncoding, AFailedDecodingLeavesTheBytesForAnotherKey )
{
	const std::string strOriginal = RandomBytes( 1 << 20 );
	auto pChunk = MakeChunk( strOriginal );
	CChunkDataStore store;
	EXPECT_FALSE( store.CompressAndEncryptChunk( pChunk.get() ) ) << "no key";
	store.SetEncryptionKey( Bytes( k_strDepotKey ), 32 );
	ASSERT_TRUE( store.CompressAndEncryptChunk( pChunk.get() ) );
	const std::string strStored = DataOf( *pChunk );
	EXPECT_FALSE( CChunkDataStore().DecryptAndDecompressChunk( pChunk.get() ) ) << "no key";

	auto Decode = [&]( const std::string &strKey, uint32 cubStored ) {
		// Input and output are the same buffer, so a failed decoding must not have written to it,
		// or the next key would be tried on damaged bytes.
		return CChunkDataStore::DecryptAndUnzipToBuffer( BufferOver( strKey ), 0, cubStored, &pChunk->m_Data );
	};
	for ( const std::string &strKey : { std::string(), RandomBytes( 31 ), RandomBytes( 32 ) } )
		EXPECT_EQ( Decode( strKey, strStored.size() ), 0u );
	// Nothing, fewer than 16 bytes, an end that is 16 bytes short, and far more than the buffer
	// holds.
	for ( uint32 cubStored : { 0u, 15u, uint32( strStored.size() - 16 ), UINT32_MAX } )
		EXPECT_EQ( Decode( k_strDepotKey, cubStored ), 0u );
	pChunk->m_Data[5000] ^= 1;
	EXPECT_EQ( Decode( k_strDepotKey, strStored.size() ), 0u );
	pChunk->m_Data[5000] ^= 1;
	// Shows that none of the failed attempts above has changed a stored byte. The successful one
	// below then overwrites them with the original.
	EXPECT_TRUE( DataOf( *pChunk ) == strStored );

	ASSERT_EQ( Decode( k_strDepotKey, strStored.size() ), strOriginal.size() );
	EXPECT_TRUE( AsString( pChunk->m_Data.Base(), strOriginal.size() ) == strOriginal );
}

TEST( ChunkEncoding, TheSizeComesFromTheArchiveAndHasALimit )
{
	CTempDir dir;
	auto Unzip = [&]( uint32 cubContent, uint32 cubClaimed ) {
		const std::string strFile = dir.Path( std::to_string( cubContent ) );
		std::string strArchive = OutputOf( "truncate -s " + std::to_string( cubContent ) + " " + strFile + " && " + k_pchPython +
			" -m zipfile -c " + strFile + ".zip " + strFile + " && cat " + strFile + ".zip" );
		// A zip archive states the unpacked size twice: at byte 22 of the file's local header, and
		// at byte 24 of its record in the central directory, which starts with "PK\1\2". Both get
		// the claimed size, so that they agree with each other.
		memcpy( &strArchive[22], &cubClaimed, 4 );
		memcpy( &strArchive[strArchive.rfind( "PK\1\2" ) + 24], &cubClaimed, 4 );
		return CChunkDataStore::DecryptAndUnzipToBuffer( CUtlBuffer(), 5, strArchive.size(), &MakeChunk( strArchive )->m_Data );
	};
	EXPECT_EQ( Unzip( 70'000, 70'000 ), 70'000u );
	// The claim is close to 4 GiB for 70,000 bytes of content. The case after it is honest, but
	// one byte above the limit.
	EXPECT_EQ( Unzip( 70'000, 0xFFFFFFF0 ), 0u );
	EXPECT_EQ( Unzip( k_cubChunkOriginalMax + 1, k_cubChunkOriginalMax + 1 ), 0u );
}

TEST( ChunkEncoding, SeveralThreadsShareOneStore )
{
	CChunkDataStore store;
	store.SetEncryptionKey( Bytes( k_strDepotKey ), 32 );
	// Declared after the store, so the threads are joined before the store is destroyed.
	std::vector< std::jthread > vecThreads;
	for ( int iThread = 0; iThread < 4; iThread++ )
	{
		vecThreads.emplace_back( [&store, iThread] {
			for ( int i = 1; i <= 50; i++ )
			{
				const std::string strOriginal = RandomBytes( 997 * i, iThread );
				auto pChunk = MakeChunk( strOriginal );
				EXPECT_TRUE( store.CompressAndEncryptChunk( pChunk.get() ) && store.DecryptAndDecompressChunk( pChunk.get() ) );
				EXPECT_TRUE( DataOf( *pChunk ) == strOriginal );
			}
		} );
	}
}

TEST_F( AsyncFileIO, ReadsAndWritesBelowItsFolders )
{
	WriteWholeFile( m_dir.Path( "old/Bin/Game" ), "old bytes" );
	WriteWholeFile( m_dir.Path( "new/kept" ), "0123456789" );
	// The name differs from the file in case and separator. Reading five bytes from offset 4 of
	// "old bytes" gives "bytes".
	ASSERT_TRUE( BPost( "bin\\game", 4, "?????", true ) );
	EXPECT_EQ( m_pIO->GetPendingItemCount(), 1 );
	EXPECT_EQ( Take()->m_strData, "bytes" );

	EXPECT_EQ( ResultOf( "kept", 2, "xx", false ), k_EFileIOErrorNone );
	EXPECT_EQ( ReadWholeFile( m_dir.Path( "new/kept" ) ), "01xx456789" );

	// This is 5,368,709,120, more than 32 bits can hold. Cut to 32 bits it would be 1 << 30, and
	// the bytes would land there.
	constexpr uint64 k_ulBeyond32Bits = 5ull << 30;
	const std::string strLarge = m_dir.Path( "new/Deep/er/large" );
	EXPECT_EQ( ResultOf( "Deep\\er\\large", k_ulBeyond32Bits, "end", false ), k_EFileIOErrorNone );
	struct stat status;
	ASSERT_EQ( stat( strLarge.c_str(), &status ), 0 );
	EXPECT_EQ( status.st_mode & 0777, 0700u );
	// A full path is used as it is, so a file below the write folder can be read back although
	// reads otherwise start at "old".
	ASSERT_TRUE( BPost( strLarge, k_ulBeyond32Bits, "???", true ) );

	// Closes the handler to new items, while those already posted are still completed and can be
	// taken.
	m_pIO->FinishRequests();
	EXPECT_FALSE( BPost( "late", 0, "x" ) );
	m_pIO->WaitForPendingItems();
	EXPECT_FALSE( m_pIO->BAllRequestsFinished() ) << "one item was not taken";
	EXPECT_EQ( Take()->m_strData, "end" );
	EXPECT_TRUE( m_pIO->BAllRequestsFinished() );
}

TEST_F( AsyncFileIO, TellsWhyAnItemFailedAndTriesAgainForTheNext )
{
	EXPECT_EQ( ResultOf( "file", 0, "?", true ), k_EFileIOErrorFileNotFound );
	// The same name has just failed, so this shows that a missing file is looked for again and not
	// remembered as missing.
	WriteWholeFile( m_dir.Path( "old/file" ), "abc" );
	EXPECT_EQ( ResultOf( "file", 0, "???", true ), k_EFileIOErrorNone );
	// Only two bytes remain after offset 1, and a read that gets fewer bytes than it asked for is
	// a failure.
	EXPECT_EQ( ResultOf( "file", 1, "???", true ), k_EFileIOErrorReadFailed );
	EXPECT_EQ( ResultOf( "file", UINT64_MAX, "?", true ), k_EFileIOErrorReadFailed );
	EXPECT_EQ( ResultOf( m_dir.Path( "old" ), 0, "x", false ), k_EFileIOErrorWriteFailed );
	// Opening a pipe for reading normally blocks until someone writes to it. The handler must
	// answer with a failure and not hang.
	ASSERT_EQ( mkfifo( m_dir.Path( "old/fifo" ).c_str(), 0600 ), 0 );
	EXPECT_EQ( ResultOf( "fifo", 0, "?", true ), k_EFileIOErrorReadFailed );

	m_pIO.reset( CreateAsyncFileIOHandler( m_dir.Path().c_str(), NULL, 1 ) );
	EXPECT_FALSE( BPost( "no write folder", 0, "x" ) );
}

TEST_F( AsyncFileIO, KeepsFewFilesOpenAndClosesThemOnRequest )
{
	constexpr int k_cFiles = 500;
	// The first 500 posts write "a" at offset 0 of each file, and the next 500 write "b" at offset
	// 1 of the same files, so each file is needed again after many others. At most 64 of them may
	// stay open.
	for ( int i = 0; i < 2 * k_cFiles; i++ )
		ASSERT_TRUE( BPost( std::to_string( i % k_cFiles ), i / k_cFiles, i < k_cFiles ? "a" : "b" ) );
	while ( auto pItem = Take() )
		ASSERT_EQ( pItem->m_eResult, k_EFileIOErrorNone );
	EXPECT_EQ( CountOpenFiles(), 64 );

	for ( int i = 0; i < k_cFiles; i++ )
	{
		ASSERT_TRUE( BPost( std::to_string( i ), 2, "c" ) );
		// The write posted just before may still be waiting. Closing the file must not lose it,
		// which the content "abc" proves at the end.
		m_pIO->CloseCachedFile( std::to_string( i ).c_str() );
	}
	m_pIO->WaitForPendingItems();
	// A file may be closed shortly after its last item has completed, so the count is polled.
	WaitUntil( [&] { return CountOpenFiles() == 0; } );
	for ( int i = 0; i < k_cFiles; i++ )
		ASSERT_EQ( ReadWholeFile( m_dir.Path( "new/" + std::to_string( i ) ) ), "abc" );

	// The destructor finds items that are finished, running and queued.
	for ( int i = 0; i < k_cFiles; i++ )
		ASSERT_TRUE( BPost( std::to_string( i ), 3, "d" ) );
	m_pIO.reset();
	EXPECT_EQ( CountOpenFiles(), 0 );
}

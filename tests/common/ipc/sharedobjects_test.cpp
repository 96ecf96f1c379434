/*
 * Tests the named mutexes, events and memory that processes share through one table in /dev/shm,
 * and the byte stream that is built on them as a ring. Each fixture starts with shared memory of
 * its own, so nothing is left over from other tests. Helper processes play the other side: they
 * hold objects, write to the ring or are killed at a chosen point, and the tests then check what
 * the survivors can still open, read and write. Full storage and interrupted calls are brought
 * about on purpose.
 */
#include "common/ipc/sharedmemstream.h"
#include "common/ipc/sharedobjects.h"
#include "common/ipc/sharedobjects.table.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/hostprocess.h"
#include "tests/support/matchers.h"
#include "tests/support/ownprocess.h"
#include "tests/support/patience.h"
#include "tests/support/rawpipe.h"
#include "tests/support/sharedmemory.h"
#include "tests/support/spewcapture.h"

#include <fcntl.h>
#include <filesystem>
#include <future>
#include <thread>

using namespace testing;
using namespace std::literals;

static int s_cInterruptions = 0;

// Takes the place of the C library's function in this program.
int posix_fallocate( int fd, off_t nOffset, off_t cub )
{
	// posix_fallocate returns its error and does not set errno, so the interruption is a return
	// value. The counter says how many of the coming calls fail this way.
	if ( s_cInterruptions > 0 )
	{
		s_cInterruptions--;
		return EINTR;
	}
	return fallocate( fd, 0, nOffset, cub ) == 0 ? 0 : errno;
}

namespace
{
using Mutex_t = std::unique_ptr< IPC::IMutex >;
using Event_t = std::unique_ptr< IPC::IEvent >;
using Memory_t = std::unique_ptr< IPC::ISharedMem >;

// A process attaches to the table once, so each of these tests needs a process of its own, as ctest gives it.
class SharedObjects : public Test
{
protected:
	// Has to come before the first create, because the process then stays attached to the table it
	// found.
	SharedObjects() { UsePrivateSharedMemory(); }
};

bool BWaitOnOtherThread( IPC::ISyncObject &object )
{
	return std::async( std::launch::async, [&] { return object.Wait( 1 ); } ).get();
}

TEST_F( SharedObjects, AMutexBelongsToOneThreadOfOneProcess )
{
	bool bCreated = false;
	const Mutex_t pMutex( IPC::CreateMutex( "m", true, &bCreated ) );
	ASSERT_TRUE( pMutex && bCreated );
	// The creator already owns the mutex, so this wait makes two holds. One release leaves it
	// locked, and a wait that merely times out sets no error.
	EXPECT_TRUE( pMutex->Wait( 0 ) );
	pMutex->Release();
	EXPECT_FALSE( BWaitOnOtherThread( *pMutex ) );
	EXPECT_EQ( pMutex->GetError(), 0u );

	CSpewCapture spew;
	std::jthread( [&] { pMutex->Release(); } ).join();
	EXPECT_EQ( spew.Take(), "Error on Release(): Not the lock owner\n" );
	EXPECT_EQ( pMutex->GetError(), 1u );

	CHostProcess other( [] {
		bool bCreatedAgain = true;
		const Mutex_t pSame( IPC::CreateMutex( "m", true, &bCreatedAgain ) );
		EXPECT_FALSE( bCreatedAgain || pSame->Wait( 10 ) );
		TellParent( "refused" );
		ASSERT_TRUE( pSame->Wait( k_cMillisecondsPatience ) );
		pSame->Release();
	} );
	EXPECT_EQ( other.Hear(), "refused" );
	pMutex->Release();
	other.Join();
}

TEST_F( SharedObjects, AnEventLetsOneWaiterThroughOrAllUntilReset )
{
	// Names are separate for each kind of object: a mutex called "auto" does not stand in the way
	// of the event.
	const Mutex_t pSameName( IPC::CreateMutex( "auto", false, NULL ) );
	const Event_t pAuto( IPC::CreateEvent( "auto", false, true, NULL ) ),
		pManual( IPC::CreateEvent( "manual", true, false, NULL ) );
	// Opening an existing event ignores the flags given here: it is still set at first, and resets
	// after one wait.
	const Event_t pAutoAgain( IPC::CreateEvent( "auto", true, false, NULL ) );
	EXPECT_TRUE( pAutoAgain->Wait( 0 ) );
	EXPECT_FALSE( pAuto->Wait( 0 ) || pAuto->Wait( 5 ) || pAuto->GetError() );

	const auto Waiter = [&]( IPC::IEvent *pEvent ) {
		return std::async( std::launch::async, [=] { return pEvent->Wait( k_cInfinite ); } );
	};
	std::future< bool > rgWaiters[] = { Waiter( pManual.get() ), Waiter( pManual.get() ), Waiter( pAuto.get() ) };
	pManual->Set();
	pAuto->Set();
	for ( std::future< bool > &waiter : rgWaiters )
		EXPECT_TRUE( waiter.get() );

	// By now the waiter has used up the auto event, and the manual one is still set. The result
	// counts the objects from 1; 0 means that the time ran out, and -1 that the arguments were
	// refused, as with a null object or with eight of them.
	IPC::ISyncObject *pFirst = pAuto.get(), *pSecond = pManual.get(), *pNone = NULL;
	EXPECT_EQ( IPC::WaitForMultipleObjects( 0, 2, pFirst, pSecond ), 2 );
	pManual->Reset();
	EXPECT_EQ( IPC::WaitForMultipleObjects( 25, 2, pFirst, pSecond ), 0 );
	EXPECT_EQ( IPC::WaitForMultipleObjects( 0, 2, pNone, pSecond ), -1 );
	EXPECT_EQ( IPC::WaitForMultipleObjects( 0, 8, pFirst, pFirst, pFirst, pFirst, pFirst, pFirst, pFirst, pFirst ), -1 );

	std::jthread setter( [&] { pAuto->Set(); } );
	EXPECT_EQ( IPC::WaitForMultipleObjects( k_cInfinite, 2, pFirst, pSecond ), 1 );
}

TEST_F( SharedObjects, MemoryLivesAsLongAsItsLastHandle )
{
	const char *pchSegment = "/dev/shm/Shm_352441c2";
	// Read-only access opens what exists and creates nothing, not even an empty file.
	EXPECT_EQ( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadOnly ), nullptr );
	EXPECT_FALSE( std::filesystem::exists( pchSegment ) );

	Memory_t pWriter( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadWrite ) );
	Memory_t pReader( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadOnly ) );
	strcpy( static_cast< char * >( pWriter->GetView() ), "shared" );
	// A second Close succeeds as well. The reader's handle alone now keeps the file, until it is
	// reset below.
	EXPECT_TRUE( pWriter->Close() && pWriter->Close() );
	EXPECT_STREQ( static_cast< char * >( pReader->GetView() ), "shared" );
	EXPECT_EQ( std::filesystem::file_size( pchSegment ), 100u );
	EXPECT_EQ( IPC::CreateSharedMem( "abc", 100000, IPC::k_ESharedMemReadWrite ), nullptr );

	pReader.reset();
	EXPECT_FALSE( std::filesystem::exists( pchSegment ) );

	CSpewCapture spew;
	EXPECT_EQ( IPC::CreateSharedMem( "abc", 100, 3 ), nullptr );
	EXPECT_EQ( spew.Take(), "Bad Access flag on shared mem create: abc: 3\n" );
}

TEST_F( SharedObjects, CreatingFailsWhileTheFileSystemIsFull )
{
	const auto Resize = []( const char *pchSize ) { return mount( "none", "/dev/shm", "tmpfs", MS_REMOUNT, pchSize ) == 0; };
	// The table takes 64 KB, so 32 KB cannot hold it. 96 KB leave 32 KB beside the table: 100'000
	// bytes do not fit there, and 10'000 do.
	ASSERT_TRUE( Resize( "size=32k" ) );
	EXPECT_EQ( IPC::CreateEvent( "e", false, false, NULL ), nullptr );

	ASSERT_TRUE( Resize( "size=96k" ) );
	const Event_t pEvent( IPC::CreateEvent( "e", false, false, NULL ) );
	EXPECT_NE( pEvent, nullptr );
	EXPECT_EQ( IPC::CreateSharedMem( "abc", 100'000, IPC::k_ESharedMemReadWrite ), nullptr );
	const Memory_t pMemory( IPC::CreateSharedMem( "abc", 10'000, IPC::k_ESharedMemReadWrite ) );
	ASSERT_NE( pMemory, nullptr );
	// Writing to a page that the full file system cannot supply would end the process with SIGBUS,
	// so the room must have been reserved at creation.
	memset( pMemory->GetView(), 1, 10'000 );
}

TEST_F( SharedObjects, CreatingGoesOnAfterASignal )
{
	const Event_t pEvent( IPC::CreateEvent( "e", false, false, NULL ) );  // sets up the table
	// The first two calls fail and the third goes through, which takes the counter down to 0.
	s_cInterruptions = 2;
	EXPECT_NE( Memory_t( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadWrite ) ), nullptr );
	EXPECT_EQ( s_cInterruptions, 0 );
}

TEST_F( SharedObjects, CreatingFailsBeyond16HandlesOr256Objects )
{
	std::vector< Event_t > vecEvents;
	const auto BCreate = [&]( int nName ) {
		return vecEvents.emplace_back( IPC::CreateEvent( std::to_string( nName ).c_str(), false, true, NULL ) ) != nullptr;
	};
	for ( int nName = 0; nName < 256; nName++ )
		ASSERT_TRUE( BCreate( nName ) );
	EXPECT_TRUE( vecEvents.back()->Wait( 0 ) );
	EXPECT_FALSE( BCreate( 256 ) );
	vecEvents[7].reset();
	EXPECT_TRUE( BCreate( 256 ) );

	// Object 0 has one handle already; 15 more make 16, and the next is refused.
	for ( int cHandles = 1; cHandles < 16; cHandles++ )
		ASSERT_TRUE( BCreate( 0 ) );
	EXPECT_FALSE( BCreate( 0 ) );
}

TEST_F( SharedObjects, TheObjectsOfAKilledProcessGoWithTheNextCreate )
{
	CHostProcess victim( [] {
		const Memory_t pMemory( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadWrite ) );
		const Event_t pEvent( IPC::CreateEvent( "e", false, false, NULL ) );
		TellParent( "waiting" );
		EXPECT_FALSE( pEvent->Wait( k_cInfinite ) );
	} );
	ASSERT_EQ( victim.Hear(), "waiting" );

	// To another account the living process answers a signal with EPERM. That is no sign of death.
	RunInOwnProcess( [] {
		IPC::CleanupSharedObjectsForThisProcess();
		ASSERT_EQ( seteuid( 65534 ), 0 );
		IPC::CleanupSharedObjects();
		ASSERT_EQ( seteuid( 0 ), 0 );
	} );
	// Starts as true, so that false can only come from the call: the victim is alive and its event
	// still exists.
	bool bCreated = true;
	delete IPC::CreateEvent( "e", false, false, &bCreated );
	EXPECT_FALSE( bCreated );

	victim.Kill();
	delete IPC::CreateEvent( "e", false, false, &bCreated );
	EXPECT_TRUE( bCreated );
	EXPECT_FALSE( std::filesystem::exists( "/dev/shm/Shm_352441c2" ) );
}

// Its owner could stop this process with a locked mutex, and crash it with wrong pointers in one.
TEST_F( SharedObjects, ASegmentOfAnotherAccountIsRefused )
{
	const std::string strTable = "/dev/shm"s + IPC::k_pchTableSegmentName, strMemory = "/dev/shm/Shm_352441c2";
	const auto BOpens = [] { return Memory_t( IPC::CreateSharedMem( "abc", 100, IPC::k_ESharedMemReadWrite ) ) != nullptr; };
	RunInOwnProcess( [] {
		ASSERT_EQ( seteuid( 65534 ), 0 );
		IPC::CleanupSharedObjects();  // sets up the table
		ASSERT_EQ( seteuid( 0 ), 0 );
	} );
	EXPECT_FALSE( BOpens() );
	std::filesystem::remove( strTable );
	EXPECT_TRUE( BOpens() );

	// A left-over file of this account is accepted. Closing the handle removes it, so it is
	// written again, and then only the owner differs in the case that is refused.
	WriteWholeFile( strMemory, std::string( 100, 'x' ) );
	EXPECT_TRUE( BOpens() );
	WriteWholeFile( strMemory, std::string( 100, 'x' ) );
	ASSERT_EQ( chown( strMemory.c_str(), 65534, 0 ), 0 );
	EXPECT_FALSE( BOpens() );
}

TEST_F( SharedObjects, ATableWithOtherSizesIsRefused )
{
	// The second and third words of the table hold the sizes of a slot and of the segment. Each
	// pair has one that cannot be: slots of 0 bytes, or a segment of 0x7FFFFFFF bytes in a file of
	// 65536.
	for ( const auto &[cubSlot, cubSegment] : { std::pair( 0u, 65536u ), std::pair( 256u, 0x7FFFFFFFu ) } )
	{
		std::string strTable = Word( 2 ) + Word( cubSlot ) + Word( cubSegment );
		strTable.resize( 65536 );
		WriteWholeFile( "/dev/shm"s + IPC::k_pchTableSegmentName, strTable );
		EXPECT_EQ( IPC::CreateMutex( "m", false, NULL ), nullptr );
	}
}

class SharedMemStream : public SharedObjects
{
protected:
	static constexpr const char *k_pchName = "Stream";

	// Returns when the writer has run its commands. It stays alive.
	static std::unique_ptr< CChildProcess > StartWriter( std::vector< std::string > vecCommands )
	{
		vecCommands.insert( vecCommands.begin(), { BuiltPath( "ring_writer" ), k_pchName, "1024" } );
		auto pWriter = std::make_unique< CChildProcess >( vecCommands );
		EXPECT_EQ( pWriter->ReadLine(), "done" );
		return pWriter;
	}

	static std::string Get( CSharedMemStream &stream, uint32 cub )
	{
		std::string strBytes( cub, '\0' );
		strBytes.resize( stream.Get( strBytes.data(), cub ) );
		return strBytes;
	}

	static uint32 Put( CSharedMemStream &stream, const std::string &strBytes )
	{
		return stream.Put( strBytes.data(), strBytes.size() );
	}
};

TEST_F( SharedMemStream, CarriesBytesInOrderAroundASmallRing )
{
	const std::string strBytes = RandomBytes( 20000 );
	// A size of 100 is raised to 512. The 20000 bytes go round the ring about 39 times, so the
	// writer needs a thread of its own to wait for space.
	CSharedMemStream reader( k_pchName, 100, k_cMillisecondsPatience ), writer( k_pchName, 100, k_cMillisecondsPatience );
	EXPECT_EQ( writer.GetSpaceAvailable(), 512u );

	std::jthread writing( [&] { EXPECT_EQ( Put( writer, strBytes ), strBytes.size() ); } );
	EXPECT_TRUE( reader.WaitForData() );
	std::string strReceived;
	// 7 and 64 have no common factor, so cub runs through all sizes from 0 to 63. The minimum
	// keeps the last read from waiting for bytes that never come.
	for ( size_t cub = 0; strReceived.size() < strBytes.size(); cub = ( cub + 7 ) % 64 )
		strReceived += Get( reader, std::min( cub, strBytes.size() - strReceived.size() ) );
	EXPECT_TRUE( strReceived == strBytes );
}

TEST_F( SharedMemStream, MovesOnlyWholeChunksWhenTheTimeRunsOut )
{
	CSharedMemStream stream( k_pchName, 1024, 5 );
	CSpewCapture spew;
	EXPECT_FALSE( stream.WaitForData() );
	// The first 1000 bytes go in. 24 bytes stay free, and no part of the rest is put there: the
	// next put of 24 fills the ring to 1024.
	EXPECT_EQ( Put( stream, std::string( 2000, 'x' ) ), 1000u );
	EXPECT_EQ( spew.Take(), "Timed out waiting for mutex in PutInternal()\n" );
	EXPECT_EQ( Put( stream, std::string( 24, 'y' ) ), 24u );

	// Reading behaves alike: 1024 bytes are there, but 1000 come out, and the other 24 stay for
	// the later read.
	EXPECT_EQ( Get( stream, 2000 ).size(), 1000u );
	EXPECT_EQ( spew.Take(), "Timed out waiting for mutex in GetInternal()\n" );
	EXPECT_EQ( Put( stream, "z" ), 1u );
	EXPECT_EQ( Get( stream, 25 ), std::string( 24, 'y' ) + 'z' );

	Put( stream, "abc" );
	// Clear throws nothing away when more bytes are stored than its argument says.
	EXPECT_FALSE( stream.Clear( 2 ) );
	EXPECT_EQ( stream.GetDataAvailable(), 3u );
	EXPECT_TRUE( stream.Clear( 3 ) );
	EXPECT_FALSE( stream.BHasUnreadData() );
}

TEST_F( SharedMemStream, ReadsTheRecordsOfAForeignWriterWhoeverCameFirst )
{
	const std::string strFirst = RandomBytes( 20, 1 ), strSecond = RandomBytes( 20, 2 );
	const auto pFirstWriter = StartWriter( { "put:" + Hex( strFirst ), "put:" + Hex( strSecond ) } );
	std::optional< CSharedMemStream > stream( std::in_place, k_pchName, 1024, 20 );

	// The second record has left the ring with the first, and must not be overlooked.
	EXPECT_EQ( Get( *stream, 20 ), strFirst );
	// The ring is empty, but the second record waits inside the stream object, and BHasUnreadData
	// counts it.
	EXPECT_EQ( stream->GetDataAvailable(), 0u );
	EXPECT_TRUE( stream->BHasUnreadData() );
	EXPECT_EQ( Get( *stream, 20 ), strSecond );
	EXPECT_FALSE( stream->BHasUnreadData() );

	pFirstWriter->Kill();
	// emplace destroys the old stream before it builds the new one. With the first writer dead,
	// the reader now comes first and waits for the second.
	stream.emplace( k_pchName, 1024, k_cMillisecondsPatience );
	std::future< std::string > reading = std::async( std::launch::async, [&] { return Get( *stream, 20 ); } );
	StartWriter( { "put:" + Hex( strSecond ) } );
	EXPECT_EQ( reading.get(), strSecond );
}

TEST_F( SharedMemStream, EmptiesARingWhoseHeaderMakesNoSense )
{
	CSharedMemStream stream( k_pchName, 1024, 1 );
	// A second handle on the memory of the ring: four header fields of 4 bytes and 1024 bytes of
	// data make 1040.
	const Memory_t pRing( IPC::CreateSharedMem( "Stream_mem", 1040, IPC::k_ESharedMemReadWrite ) );
	CSpewCapture spew;
	for ( int iField = 0; iField < 4; iField++ )
	{
		// 1025 is one beyond the size of the ring. 0xFFFFFFF0 wraps round to 0 when 16 is added,
		// so a check made after an addition could miss it.
		for ( uint32 unValue : { 1025u, 0xFFFFFFF0u } )
		{
			SCOPED_TRACE( iField );
			Put( stream, "stale" );
			static_cast< uint32 * >( pRing->GetView() )[iField] = unValue;
			EXPECT_EQ( Get( stream, 5 ), "" );

			// The read above has emptied the ring and put its header right, so the field is spoilt
			// again for the put.
			static_cast< uint32 * >( pRing->GetView() )[iField] = unValue;
			EXPECT_EQ( Put( stream, "fresh" ), 5u );
			EXPECT_EQ( Get( stream, 5 ), "fresh" );
		}
	}
}

TEST_F( SharedMemStream, GoesOnAfterAWriterWasKilledAtAnyPoint )
{
	const std::pair< const char *, const char * > rgCases[] = {
		{ "created", "taking over initialization of /ZorvoIPCSharedObjects3" },
		{ "sized", "taking over initialization of /ZorvoIPCSharedObjects3" },
		{ "hold-table", "Recovering manager mutex\n" },
		{ "hold-stream", "" },
	};
	for ( const auto &testCase : rgCases )
	{
		RunInOwnProcess( [&] {
			const auto &[pchPoint, pchLogged] = testCase;
			SCOPED_TRACE( pchPoint );
			UsePrivateSharedMemory();
			CSpewCapture spew;

			// While the writer lives, nothing is taken from it, and nothing waits for ever.
			const auto pWriter = StartWriter( { pchPoint } );
			CSharedMemStream failed( k_pchName, 1024, 20 );
			// A stream that could not be set up can still be called: its methods return false or
			// zero.
			EXPECT_FALSE( failed.BIsInitialized() || failed.Clear() || failed.WaitForData() || failed.GetSpaceAvailable() );
			EXPECT_EQ( Put( failed, "x" ) + Get( failed, 1 ).size(), 0u );
			EXPECT_THAT( spew.Take(), Not( AnyOf( HasSubstr( "taking over" ), HasSubstr( "Recovering" ) ) ) );

			pWriter->Kill();
			CSharedMemStream stream( k_pchName, 1024, 20 );
			// For "hold-stream" the expected text is empty and matches any log.
			EXPECT_THAT( spew.Take(), HasSubstr( pchLogged ) );
			// 6f6b is "ok" in hex.
			StartWriter( { "put:6f6b" } );
			EXPECT_EQ( Get( stream, 2 ), "ok" );
		} );
	}
}

TEST_F( SharedMemStream, AnOpenStreamFailsInTimeAfterAWriterDiedWithItsMutex )
{
	CSharedMemStream stream( k_pchName, 1024, 20 );
	// The writer leaves one byte in the ring and dies with the mutex. A stream opened afterwards
	// gets past this, as in the test above; one that was open already gives up after its 20 ms.
	StartWriter( { "put:00", "hold-stream" } )->Kill();

	CSpewCapture spew;
	EXPECT_EQ( Get( stream, 1 ), "" );
	EXPECT_EQ( Put( stream, "x" ), 0u );
	EXPECT_FALSE( stream.Clear() );
	EXPECT_EQ( spew.Take(),
		"Failed to take mutex in GetInternal()\nm_pMutex->Wait() failed in ShMemStream::PutInternal\n"
		"Warning: Blocking wait on mutex failed in Clear: 0\n" );
}
}  // namespace

/*
 * Reads and writes files by position. The reader works on a stdio stream and can fetch ahead into
 * a chunk of its own, so the stream may be further on than the caller's position, and Read and
 * Seek both account for that. The writer sends its data straight to a descriptor. Its Flush, which
 * Close also calls, waits for bytes counted as outstanding, but only on the thread that opened the
 * file.
 */
#include "core1/filestream.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/threadtools.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

static int WhenceOf( ESeekOrigin eOrigin )
{
	if ( eOrigin == k_ESeekCur )
		return SEEK_CUR;
	return eOrigin == k_ESeekEnd ? SEEK_END : SEEK_SET;
}

CFileReader::CFileReader( bool bUnbuffered, uint32 unReadAheadChunkSize ) : m_bUnbuffered( bUnbuffered )
{
	constexpr uint32 k_cubMinChunk = 8192;
	AssertMsg( !bUnbuffered || unReadAheadChunkSize == 0, "unReadAheadChunkSize should be zero when using bUnbuffered = true" );
	if ( bUnbuffered || unReadAheadChunkSize == 0 )
		return;
	// A request for 100 bytes still gets a chunk of 8192.
	m_cubChunk = std::max( unReadAheadChunkSize, k_cubMinChunk );
	m_pubChunk = std::make_unique_for_overwrite< uint8[] >( m_cubChunk );
}

bool CFileReader::BOpen( const char *pchPath )
{
	Close();
	CPathString path( pchPath );
	m_pFile = PathMatchFopen( path.GetFullPath(), "re" );
	if ( m_pFile && m_bUnbuffered )
	{
		setvbuf( m_pFile, NULL, _IONBF, 0 );
		m_cubSector = GetFileSystemBlockSize( path.GetFullPath() );
	}
	return m_pFile != NULL;
}

void CFileReader::Close()
{
	if ( m_pFile )
		fclose( m_pFile );
	m_pFile = NULL;
	m_nPosition = 0;
	m_iChunkNext = m_iChunkEnd = 0;
	m_cubSector = 0;
}

bool CFileReader::Read( void *pData, uint32 cubData, uint32 *pcubRead )
{
	if ( pcubRead )
		*pcubRead = 0;
	// This must precede the sector check: Close sets m_cubSector to 0, and the remainder would
	// divide by it.
	if ( !m_pFile )
		return false;
	if ( m_bUnbuffered && cubData % m_cubSector != 0 )
	{
		AssertMsg( false, "CFileReader::Read must be called with a cubData value that is a multiple of the sector size when using unbuffered IO" );
		return false;
	}

	uint32 cubRead = ReadThroughChunk( static_cast< uint8 * >( pData ), cubData );
	m_nPosition += cubRead;
	if ( pcubRead )
		*pcubRead = cubRead;
	// A short read counts as success only if the caller can see it. With 10 bytes left and 100
	// wanted, this returns true with pcubRead and false without.
	return ( pcubRead || cubRead == cubData ) && !ferror( m_pFile );
}

// Without read-ahead, the chunk has the size 0, and all requests read directly from the file.
uint32 CFileReader::ReadThroughChunk( uint8 *pubData, uint32 cubData )
{
	uint32 cubTaken = TakeFromChunk( pubData, cubData );
	uint32 cubLeft = cubData - cubTaken;
	if ( cubLeft == 0 )
		return cubTaken;
	// The chunk is used up here, so reading directly skips nothing. With 100 bytes unread in a
	// chunk of 8192, a request for 10000 takes those and reads 9900 directly; one for 300 refills
	// the chunk and takes 200 from it.
	if ( cubLeft > m_cubChunk )
		return cubTaken + fread( pubData + cubTaken, 1, cubLeft, m_pFile );

	m_iChunkNext = 0;
	m_iChunkEnd = fread( m_pubChunk.get(), 1, m_cubChunk, m_pFile );
	return cubTaken + TakeFromChunk( pubData + cubTaken, cubLeft );
}

uint32 CFileReader::TakeFromChunk( uint8 *pubData, uint32 cubData )
{
	uint32 cubTaken = std::min( cubData, m_iChunkEnd - m_iChunkNext );
	std::copy_n( m_pubChunk.get() + m_iChunkNext, cubTaken, pubData );
	m_iChunkNext += cubTaken;
	return cubTaken;
}

bool CFileReader::Seek( int64 nOffset, ESeekOrigin eOrigin )
{
	if ( !m_pFile )
		return false;
	if ( m_bUnbuffered && nOffset % m_cubSector != 0 )
	{
		AssertMsg( false, "Seeking to a position which is not sector aligned will break unbuffered io" );
		return false;
	}

	// The stream's position is behind the unread bytes of the chunk.
	if ( eOrigin == k_ESeekCur && __builtin_sub_overflow( nOffset, m_iChunkEnd - m_iChunkNext, &nOffset ) )
		return false;
	// If 100 bytes of a first chunk of 8192 are taken, a seek by 50 from there becomes 50 - 8092 =
	// -8042, which moves the stream from 8192 to 150.
	if ( fseeko( m_pFile, nOffset, WhenceOf( eOrigin ) ) != 0 )
		return false;
	// Only a successful seek drops the chunk; after a failed one, reading goes on where it was.
	m_iChunkNext = m_iChunkEnd = 0;
	m_nPosition = ftello( m_pFile );
	return true;
}

bool CFileWriter::BSetFile( const char *pchPath, bool bAppend )
{
	// Comes before the resets, because the Flush inside needs the old file's owner thread and
	// outstanding count.
	Close();

	m_bAsync = m_bAsyncRequested;
	m_nPosition = 0;
	m_cubOutstanding = 0;
	m_cPendingCallbacksFromOtherThreads = 0;
	m_unOwnerThread = 0;

	// Without the folder, errno tells why it cannot be made.
	CPathString path( pchPath );
	if ( !BCreateParentDirectories( path.GetFullPath() ) )
		return false;
	m_fd = PathMatchOpen( path.GetFullPath(), O_WRONLY | O_CREAT | O_CLOEXEC | ( bAppend ? O_APPEND : O_TRUNC ), S_IRWXU );
	if ( !BIsOpen() )
		return false;
	if ( bAppend )
		m_nPosition = std::max< int64 >( lseek( m_fd, 0, SEEK_END ), 0 );
	m_unOwnerThread = ThreadGetCurrentId();
	return true;
}

void CFileWriter::Close()
{
	if ( BIsOpen() )
	{
		Flush();
		close( m_fd );
		m_fd = -1;
	}
	Assert( m_cPendingCallbacksFromOtherThreads == 0 );
}

bool CFileWriter::Write( const void *pvData, uint32 cubData )
{
	// Without a file, only an empty write succeeds.
	if ( !BIsOpen() )
		return cubData == 0;
	m_nPosition += cubData;
	return BWriteWholeToDescriptor( m_fd, pvData, cubData );
}

int CFileWriter::Printf( char *pchBuffer, int cubBuffer, const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	int cchText = Q_vsnprintf( pchBuffer, cubBuffer, pchFormat, args );
	va_end( args );
	return Write( pchBuffer, cchText ) ? cchText : 0;
}

// Appending is not restored afterwards, so later writes go to the new position. F_SETFL leaves the
// access mode alone, so the file stays writable.
bool CFileWriter::Seek( int64 nOffset, ESeekOrigin eOrigin )
{
	AssertMsg( !m_bAsync, "Seeking to a position not supported with async io" );
	if ( m_bAsync || !BIsOpen() )
		return false;

	// O_APPEND would move every write back to the end.
	return fcntl( m_fd, F_SETFL, 0 ) == 0 && lseek( m_fd, nOffset, WhenceOf( eOrigin ) ) != -1;
}

void CFileWriter::Flush()
{
	constexpr int k_cMaxWaits = 60000;
	constexpr uint32 k_cMillisecondsPerWait = 10;
	if ( m_cubOutstanding == 0 || m_unOwnerThread != ThreadGetCurrentId() )
		return;
	// Gives up after 60000 waits of 10 ms, about ten minutes.
	for ( int cWaits = 0; m_cubOutstanding > 0 && cWaits < k_cMaxWaits; cWaits++ )
		SleepMilliseconds( k_cMillisecondsPerWait );
	AssertMsg( m_cubOutstanding == 0, "Waited 60k iterations in CFileWriter::Flush - m_cubOutstanding = %u", m_cubOutstanding.load() );
}

void CFileWriter::SleepMilliseconds( uint32 cMilliseconds )
{
	if ( cMilliseconds == 0 )
		sched_yield();
	else
		ThreadSleep( cMilliseconds );
}

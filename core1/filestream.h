#pragma once

// Files that are read or written piece by piece. Paths are taken as in fileio.h. An object belongs to one
// thread at a time.

#include "core0/platform.h"

#include <atomic>
#include <memory>
#include <stdio.h>

enum ESeekOrigin
{
	k_ESeekSet = 0,
	k_ESeekCur = 1,
	k_ESeekEnd = 2,
};

class CFileReader
{
public:
	// An unbuffered reader reads straight into the caller's memory, and takes only sizes and offsets that are
	// multiples of the sector size. A buffered one can read ahead, in chunks of at least 8 KB.
	explicit CFileReader( bool bUnbuffered = false, uint32 unReadAheadChunkSize = 0 );
	~CFileReader() { Close(); }
	CFileReader( const CFileReader & ) = delete;
	CFileReader &operator=( const CFileReader & ) = delete;

	// Closes the file that was open.
	bool BOpen( const char *pchPath );
	void Close();

	// The end of the file is a failure only for a caller who does not ask how much was read.
	bool Read( void *pData, uint32 cubData, uint32 *pcubRead = NULL );

	bool Seek( int64 nOffset, ESeekOrigin eOrigin );
	int64 Tell() const { return m_nPosition; }

	// 0 unless it is unbuffered and open.
	uint32 GetUnbufferedIOSectorSize() const { return m_cubSector; }

private:
	uint32 ReadThroughChunk( uint8 *pubData, uint32 cubData );
	uint32 TakeFromChunk( uint8 *pubData, uint32 cubData );

	FILE *m_pFile = NULL;
	int64 m_nPosition = 0;  // the caller's; the stream is ahead by what waits in the chunk

	std::unique_ptr< uint8[] > m_pubChunk;
	uint32 m_cubChunk = 0;
	uint32 m_iChunkNext = 0;  // what waits lies between these two
	uint32 m_iChunkEnd = 0;

	bool m_bUnbuffered;
	uint32 m_cubSector = 0;
};

// Writes without a buffer of its own: what Write has accepted, the system has.
class CFileWriter
{
public:
	CFileWriter() = default;
	virtual ~CFileWriter() { Close(); }
	CFileWriter( const CFileWriter & ) = delete;
	CFileWriter &operator=( const CFileWriter & ) = delete;

	// Closes the file that was open. Makes the file, for this user alone, and the folders above it. An existing
	// file is emptied, or with bAppend continued at its end. Until the first Seek every write then goes to the end,
	// wherever that is by now: other processes may write to the same log.
	[[nodiscard]] bool BSetFile( const char *pchPath, bool bAppend = false );
	bool BIsOpen() const { return m_fd >= 0; }
	void Close();

	// False unless every byte was written.
	[[nodiscard]] bool Write( const void *pvData, uint32 cubData );

	// Formats in the caller's buffer and writes what fits there. Answers its length, or 0 on failure.
	int Printf( char *pchBuffer, int cubBuffer, const char *pchFormat, ... ) PRINTF_FORMAT( 4, 5 );

	bool Seek( int64 nOffset, ESeekOrigin eOrigin );

	// The file's size at opening plus every length that was to be written since. Neither Seek nor Close changes it.
	int64 GetPosition() const { return m_nPosition; }

	// On the thread that opened the file, waits until no asynchronous write is outstanding.
	void Flush();

	// 0 only gives up the processor.
	static void SleepMilliseconds( uint32 cMilliseconds );

protected:
	// Write is synchronous. A derived writer that is not keeps count here, and Seek, Flush and Close honour it.
	bool m_bAsyncRequested = false;  // holds from the next BSetFile on
	std::atomic< uint32 > m_cubOutstanding = 0;
	std::atomic< int32 > m_cPendingCallbacksFromOtherThreads = 0;

private:
	int m_fd = -1;
	int64 m_nPosition = 0;
	bool m_bAsync = false;
	uint32 m_unOwnerThread = 0;
};

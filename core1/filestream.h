#pragma once

// Reads and writes files piece by piece. To read or write a whole file at once, use fileio.h, where the rules for paths are
// explained too. Only one thread at a time may use an object.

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
	// An unbuffered reader reads directly into the caller's memory. All its sizes and offsets must be multiples of
	// GetUnbufferedIOSectorSize. For a buffered reader, unReadAheadChunkSize makes it read ahead in chunks of at least 8 KB.
	explicit CFileReader( bool bUnbuffered = false, uint32 unReadAheadChunkSize = 0 );
	~CFileReader() { Close(); }
	CFileReader( const CFileReader & ) = delete;
	CFileReader &operator=( const CFileReader & ) = delete;

	// First closes the file that is open, if any.
	bool BOpen( const char *pchPath );
	void Close();

	// *pcubRead receives the number of bytes read, which is smaller than cubData at the end of the file. If pcubRead is NULL,
	// the function returns false unless all bytes were read.
	bool Read( void *pData, uint32 cubData, uint32 *pcubRead = NULL );

	bool Seek( int64 nOffset, ESeekOrigin eOrigin );
	int64 Tell() const { return m_nPosition; }

	// Returns 0 if the reader is buffered or closed.
	uint32 GetUnbufferedIOSectorSize() const { return m_cubSector; }

private:
	uint32 ReadThroughChunk( uint8 *pubData, uint32 cubData );
	uint32 TakeFromChunk( uint8 *pubData, uint32 cubData );

	FILE *m_pFile = NULL;
	int64 m_nPosition = 0;  // the caller's position; m_pFile is ahead of it by the unread bytes of the chunk

	std::unique_ptr< uint8[] > m_pubChunk;
	uint32 m_cubChunk = 0;
	uint32 m_iChunkNext = 0;  // the unread bytes of the chunk lie between these two
	uint32 m_iChunkEnd = 0;

	bool m_bUnbuffered;
	uint32 m_cubSector = 0;
};

// Writes without a buffer: after Write has returned true, the operating system has the data, even if the process crashes.
class CFileWriter
{
public:
	CFileWriter() = default;
	virtual ~CFileWriter() { Close(); }
	CFileWriter( const CFileWriter & ) = delete;
	CFileWriter &operator=( const CFileWriter & ) = delete;

	// First closes the file that is open, if any. Creates the file, readable only by this user, and missing folders. An existing
	// file is emptied. With bAppend it is continued: until the first Seek every write goes to the end, wherever that is by then,
	// since other processes may write to the same log.
	[[nodiscard]] bool BSetFile( const char *pchPath, bool bAppend = false );
	bool BIsOpen() const { return m_fd >= 0; }
	void Close();

	// Returns false unless every byte was written.
	[[nodiscard]] bool Write( const void *pvData, uint32 cubData );

	// Formats the text in the caller's buffer, cuts it if the buffer is too small, and writes it. Returns its length, or 0 on
	// failure.
	int Printf( char *pchBuffer, int cubBuffer, const char *pchFormat, ... ) PRINTF_FORMAT( 4, 5 );

	bool Seek( int64 nOffset, ESeekOrigin eOrigin );

	// Returns the file's size when it was opened, plus the lengths passed to Write and Printf since then. Seek and Close do not
	// change it.
	int64 GetPosition() const { return m_nPosition; }

	// Waits until all asynchronous writes are finished. Does nothing on a thread that has not opened the file.
	void Flush();

	// 0 only lets other threads run.
	static void SleepMilliseconds( uint32 cMilliseconds );

protected:
	// CFileWriter itself writes synchronously. A derived class that writes asynchronously counts its unfinished writes here, and
	// Seek, Flush and Close wait for them.
	bool m_bAsyncRequested = false;  // takes effect at the next BSetFile
	std::atomic< uint32 > m_cubOutstanding = 0;
	std::atomic< int32 > m_cPendingCallbacksFromOtherThreads = 0;

private:
	int m_fd = -1;
	int64 m_nPosition = 0;
	bool m_bAsync = false;
	uint32 m_unOwnerThread = 0;
};

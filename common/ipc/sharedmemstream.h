#pragma once

// A named stream of bytes between the processes of one machine: a ring buffer in shared memory.
//
//	CSharedMemStream stream( "Quillhud_PIDStream", 1024, 20 );
//	Record_t record;
//	while ( stream.BHasUnreadData() && stream.Get( &record, sizeof( record ) ) == sizeof( record ) )
//		...
//
// Every process that makes a stream of the same name and capacity joins the same ring. Bytes move in chunks of 1/25 of
// the capacity; a Put of at most one chunk never interleaves with another writer's bytes. One object serves one thread.
//
// The other processes are not trusted. Every wait, also for the ring's mutex, ends after the stream's time-out, and a
// ring whose header makes no sense is emptied. The overlay module has its own code for the ring, so the layout and the
// names of the shared objects (sharedobjects.h) must not change.

#include "public/core1/utlvector.h"

#include <memory>

namespace IPC
{
class IEvent;
class IMutex;
class ISharedMem;
}  // namespace IPC

class IMemStream
{
public:
	virtual ~IMemStream() = default;

	// The bytes in the ring, and the room left in it. Neither waits.
	virtual uint32 GetDataAvailable() = 0;
	virtual uint32 GetSpaceAvailable() = 0;

	// Both return the number of bytes moved. That is less than asked if the wait for a chunk timed out.
	virtual uint32 Put( const void *pvSource, uint32 cub ) = 0;
	virtual uint32 Get( void *pvDest, uint32 cub ) = 0;

	// Empties the ring. If cubExpected is not 0, does so only when the ring holds exactly that many bytes.
	virtual bool Clear( uint32 cubExpected = 0 ) = 0;

	// Returns false if the ring is still empty after the time-out.
	virtual bool WaitForData() = 0;
};

class CSharedMemStream final : public IMemStream
{
public:
	// A capacity below 512 is raised to 512. If the ring cannot be joined, every operation fails.
	CSharedMemStream( const char *pchName, uint32 cubCapacity, uint32 unTimeoutMs );
	~CSharedMemStream() override;

	bool BIsInitialized() const { return m_pHeader != NULL; }

	// A small Get takes up to a chunk out of the ring, and keeps the rest for the next Get. GetDataAvailable does not
	// count those bytes, and Clear does not drop them; this function sees them.
	bool BHasUnreadData() { return m_nReadAheadPos < m_nReadAheadEnd || GetDataAvailable() != 0; }

	uint32 GetDataAvailable() override;
	uint32 GetSpaceAvailable() override;
	uint32 Put( const void *pvSource, uint32 cub ) override;
	uint32 Get( void *pvDest, uint32 cub ) override;
	bool Clear( uint32 cubExpected = 0 ) override;
	bool WaitForData() override;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct RingHeader_t;

	RingHeader_t *OpenRing( const char *pchName, bool bCreator );
	RingHeader_t ReadCheckedHeader();
	bool BLockWhenReady( bool bWriting, uint32 cub, RingHeader_t &header );
	bool PutInternal( const uint8 *pubSource, uint32 cub );
	bool GetInternal( uint8 *pubDest, uint32 cub );

	std::unique_ptr< IPC::IEvent > m_pDataWritten;  // set after every write
	std::unique_ptr< IPC::IEvent > m_pSpaceAvail;   // set after every read
	std::unique_ptr< IPC::ISharedMem > m_pMapFile;
	std::unique_ptr< IPC::IMutex > m_pMutex;

	const uint32 m_cubBuffer;
	const uint32 m_cubChunk;
	const uint32 m_unTimeoutMs;
	RingHeader_t *m_pHeader = NULL;  // in shared memory; the data follows it

	CUtlVector< uint8 > m_vecReadAhead;
	uint32 m_nReadAheadPos = 0;
	uint32 m_nReadAheadEnd = 0;
};

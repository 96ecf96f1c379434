#pragma once

// The table in which all shared objects of the machine are registered: one segment of POSIX shared memory that is never
// removed. The overlay module has its own code for it, so names and layout must not change.
//
// Any process may write anything there. Sizes and counts in the segment are therefore never used to find an address.

#include "core0/threadtools.h"

#include <functional>
#include <sys/types.h>

namespace IPC
{
enum EObjectType : uint32
{
	k_EObjectTypeFree = 0,
	k_EObjectTypeMutex = 1,
	k_EObjectTypeEvent = 2,
	k_EObjectTypeMemory = 3,
};

struct TableHeader_t
{
	uint32 m_unReadyMarker;  // 0 until the rest is set up
	uint32 m_cubSlot;
	uint32 m_cubSegment;
	int32 m_nHolderPid;  // of the process that holds the mutex, or 0
	uint8 m_rgubReserved[8];
	pthread_mutex_t m_mutex;  // guards the slots
};

// The slots follow the header, 256 bytes apart.
struct ObjectSlot_t
{
	EObjectType m_eType;
	uint32 m_unNameHash;
	uint32 m_cRefs;           // how many of the process ids are not 0
	int32 m_rgnPids[16];      // one for each handle
	pthread_mutex_t m_mutex;  // of a mutex, the lock itself; of an event, it guards the members below
	pthread_cond_t m_cond;
	uint8 m_bSignalled;
	uint8 m_bManualReset;
};

#ifdef __i386__
inline constexpr const char *k_pchTableSegmentName = "/ZorvoIPCSharedObjects3";
static_assert( offsetof( TableHeader_t, m_nHolderPid ) == 12 && offsetof( TableHeader_t, m_mutex ) == 24 );
static_assert( sizeof( TableHeader_t ) == 48 );
static_assert( offsetof( ObjectSlot_t, m_rgnPids ) == 12 && offsetof( ObjectSlot_t, m_mutex ) == 76 );
static_assert( offsetof( ObjectSlot_t, m_cond ) == 100 && offsetof( ObjectSlot_t, m_bSignalled ) == 148 );
static_assert( offsetof( ObjectSlot_t, m_bManualReset ) == 149 );
#else
// A mutex is larger in the 64-bit development build, so that build must keep out of the product's table.
inline constexpr const char *k_pchTableSegmentName = "/ZorvoIPCSharedObjects3_64";
#endif

inline constexpr mode_t k_nSegmentMode = 0777;

// The name of the segment that holds the bytes of a memory object.
struct SegmentName_t
{
	explicit SegmentName_t( uint32 unNameHash );
	char m_rgch[32];
};

// Sets up the mutex and the condition of a new slot, while the table is locked. Returns false if that fails.
using InitSlotFunc_t = std::function< bool( ObjectSlot_t &slot ) >;

// Registers one handle of this process, and returns its slot. Makes the object if it does not exist. Returns NULL if the
// table cannot be locked or is full, or if the object has 16 handles already.
ObjectSlot_t *OpenSlot( EObjectType eType, const char *pchName, const InitSlotFunc_t &fnInit, bool *pbCreated );
void CloseSlot( ObjectSlot_t *pSlot );

// Opens a segment, which it creates if there is none. The access is O_RDONLY or O_RDWR. Returns -1 on failure, and for a segment
// of another account but root: with a locked mutex or a wrong pointer in it, its owner could stop or crash this process.
int OpenSegment( const char *pchName, int nAccess, bool *pbCreated );

// Touching a mapped page beyond a segment's size would end the process with SIGBUS. So would writing to a page for which the
// file system has no room, so a new segment gets its memory with its size. A failure sets errno.
bool BSegmentHasSize( int hSegment, uint32 cubSize );
bool BAllocateSegment( int hSegment, uint32 cubSize );

bool BInitSharedMutex( pthread_mutex_t &mutex );

// Return 0 or an error number. EOWNERDEAD is logged, and means that the caller holds the mutex.
int LockSharedMutex( pthread_mutex_t &mutex, uint32 cMilliseconds );
int WaitForSharedCondition( pthread_cond_t &cond, pthread_mutex_t &mutex, uint32 cMilliseconds );

// Calls the function up to 50 more times, 10 ms apart, until it returns true. For steps that another process is about to
// finish.
template < class TFunc >
bool BRetryBriefly( TFunc func )
{
	for ( int cRetries = 0; !func(); cRetries++ )
	{
		if ( cRetries == 50 )
			return false;
		ThreadSleep( 10 );
	}
	return true;
}
}  // namespace IPC

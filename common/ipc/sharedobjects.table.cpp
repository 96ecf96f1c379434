#include "common/ipc/sharedobjects.table.h"

#include "common/ipc/peeraccount.h"
#include "common/ipc/sharedobjects.h"
#include "core0/dbg.h"
#include "core0/process.h"
#include "core0/strtools.h"
#include "core1/checksum_crc.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <mutex>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace IPC
{
namespace
{
constexpr uint32 k_cubTableSegment = 65536;
constexpr uint32 k_cubSlot = 256;
constexpr int k_cSlots = 256;
constexpr uint32 k_unReadyMarker = 2;
constexpr uint32 k_cMillisecondsTableLock = 1000;

// The last slot's 256 bytes reach past the segment, but the part that is used does not.
static_assert( sizeof( TableHeader_t ) + ( k_cSlots - 1 ) * k_cubSlot + sizeof( ObjectSlot_t ) <= k_cubTableSegment );

timespec DeadlineAfter( uint32 cMilliseconds )
{
	constexpr int64 k_cNanosecondsPerSecond = 1'000'000'000;
	timespec now;
	clock_gettime( CLOCK_REALTIME, &now );
	const int64 cNanoseconds = now.tv_nsec + int64( cMilliseconds ) * 1'000'000;
	return { time_t( now.tv_sec + cNanoseconds / k_cNanosecondsPerSecond ), long( cNanoseconds % k_cNanosecondsPerSecond ) };
}

int LogIfAbandoned( int nResult, pthread_mutex_t &mutex )
{
	if ( nResult == EOWNERDEAD )
		Msg( "Recovering abandoned mutex %p\n", static_cast< void * >( &mutex ) );
	return nResult;
}

void FreeSlot( ObjectSlot_t &slot )
{
	memset( &slot, 0, offsetof( ObjectSlot_t, m_mutex ) );
}

// Mutexes and conditions own nothing outside the slot, and are set up anew with the next object. They are not destroyed,
// because pthread_cond_destroy waits for ever if a process has died while it waited on the condition.
void RecountHandles( ObjectSlot_t &slot )
{
	slot.m_cRefs = std::ranges::count_if( slot.m_rgnPids, []( int32 nPid ) { return nPid != 0; } );
	if ( slot.m_cRefs != 0 )
		return;

	if ( slot.m_eType == k_EObjectTypeMemory )
		shm_unlink( SegmentName_t( slot.m_unNameHash ).m_rgch );
	FreeSlot( slot );
}

// Replaces the first of the slot's process ids that has the old value. Returns false if none has.
bool BReplacePid( ObjectSlot_t &slot, int32 nOld, int32 nNew )
{
	int32 *pnPid = std::ranges::find( slot.m_rgnPids, nOld );
	if ( pnPid == std::end( slot.m_rgnPids ) )
		return false;

	*pnPid = nNew;
	RecountHandles( slot );
	return true;
}

// This process's attachment to the table. It lasts until the process ends, since static objects may hold handles.
class SharedObjectManager
{
public:
	// Attaches first, if need be. Fails after about 2 s if a living process keeps the table locked.
	[[nodiscard]] bool BLock();
	void Unlock();

	// These need the lock. A sweep looks at the handles of one process, or with 0 of all.
	void Sweep( int32 nOnlyPid = 0 );
	ObjectSlot_t *FindSlot( EObjectType eType, uint32 unNameHash );

private:
	bool BAttach();
	bool BOpenSegment( bool *pbCreated );
	bool BIsReady() const;
	bool BTryInitialize( bool bCreated );
	bool BRecoverFromDeadHolder();

	bool BTryLockFile() const { return flock( m_hSegment, LOCK_EX | LOCK_NB ) == 0; }
	void UnlockFile() const { flock( m_hSegment, LOCK_UN ); }
	std::atomic_ref< int32 > HolderPid() const { return std::atomic_ref( m_pHeader->m_nHolderPid ); }
	ObjectSlot_t &Slot( int iSlot ) const
	{
		return *reinterpret_cast< ObjectSlot_t * >( reinterpret_cast< uint8 * >( m_pHeader + 1 ) + iSlot * k_cubSlot );
	}

	// The file lock keeps other processes out of set-up and recovery. This mutex does the same for our own threads.
	CThreadMutex m_mutexSetUp;
	int m_hSegment = -1;
	TableHeader_t *m_pHeader = NULL;
};

constinit SharedObjectManager s_manager;

bool SharedObjectManager::BAttach()
{
	std::lock_guard lock( m_mutexSetUp );
	if ( m_pHeader )
		return true;

	bool bCreated;
	if ( !BOpenSegment( &bCreated ) )
		return false;

	// A full file system is no reason to wait.
	const bool bReady =
		BRetryBriefly( [&] { return BIsReady() || BTryInitialize( bCreated ) || errno == ENOSPC; } ) && BIsReady();
	if ( bReady && m_pHeader->m_cubSlot == k_cubSlot && m_pHeader->m_cubSegment == k_cubTableSegment )
		return true;

	if ( !bReady )
		Msg( "Process %d initialization timeout\n", ThreadGetCurrentProcessId() );
	munmap( std::exchange( m_pHeader, nullptr ), k_cubTableSegment );
	close( std::exchange( m_hSegment, -1 ) );
	return false;
}

bool SharedObjectManager::BOpenSegment( bool *pbCreated )
{
	const int hSegment = OpenSegment( k_pchTableSegmentName, O_RDWR, pbCreated );
	if ( hSegment < 0 )
		return false;
	if ( *pbCreated )
		Msg( "Process %d created %s\n", ThreadGetCurrentProcessId(), k_pchTableSegmentName );

	void *pvView = mmap( NULL, k_cubTableSegment, PROT_READ | PROT_WRITE, MAP_SHARED, hSegment, 0 );
	if ( pvView == MAP_FAILED )
	{
		close( hSegment );
		return false;
	}
	m_hSegment = hSegment;
	m_pHeader = static_cast< TableHeader_t * >( pvView );
	return true;
}

bool SharedObjectManager::BIsReady() const
{
	return BSegmentHasSize( m_hSegment, k_cubTableSegment ) && std::atomic_ref( m_pHeader->m_unReadyMarker ) != 0;
}

// Whoever gets the file lock of a segment that is not ready sets it up. That is its creator, unless the creator has died.
bool SharedObjectManager::BTryInitialize( bool bCreated )
{
	if ( !BTryLockFile() )
		return false;

	if ( !BIsReady() && BAllocateSegment( m_hSegment, k_cubTableSegment ) )
	{
		if ( !bCreated )
			Msg( "Process %d taking over initialization of %s\n", ThreadGetCurrentProcessId(), k_pchTableSegmentName );

		*m_pHeader = {};
		m_pHeader->m_cubSlot = k_cubSlot;
		m_pHeader->m_cubSegment = k_cubTableSegment;
		if ( BInitSharedMutex( m_pHeader->m_mutex ) )
			std::atomic_ref( m_pHeader->m_unReadyMarker ) = k_unReadyMarker;
	}
	UnlockFile();
	return BIsReady();
}

bool SharedObjectManager::BLock()
{
	const auto BWaitForMutex = [this] {
		const int nResult = LockSharedMutex( m_pHeader->m_mutex, k_cMillisecondsTableLock );
		return nResult == 0 || nResult == EOWNERDEAD;
	};
	if ( !BAttach() || !( BWaitForMutex() || ( BRecoverFromDeadHolder() && BWaitForMutex() ) ) )
		return false;

	HolderPid() = ThreadGetCurrentProcessId();
	return true;
}

void SharedObjectManager::Unlock()
{
	HolderPid() = 0;
	pthread_mutex_unlock( &m_pHeader->m_mutex );
}

// Returns true if another wait for the mutex makes sense.
bool SharedObjectManager::BRecoverFromDeadHolder()
{
	std::lock_guard lock( m_mutexSetUp );
	if ( !BRetryBriefly( [this] { return BTryLockFile(); } ) )
		return false;

	bool bUsable = true;
	if ( const int32 nHolderPid = HolderPid(); nHolderPid != 0 && !ThreadIsProcessActive( nHolderPid ) )
	{
		Msg( "Recovering manager mutex\n" );
		HolderPid() = 0;
		bUsable = BInitSharedMutex( m_pHeader->m_mutex );
	}
	UnlockFile();
	return bUsable;
}

void SharedObjectManager::Sweep( int32 nOnlyPid )
{
	const int32 nOwnPid = ThreadGetCurrentProcessId();
	for ( int iSlot = 0; iSlot < k_cSlots; iSlot++ )
	{
		ObjectSlot_t &slot = Slot( iSlot );
		if ( slot.m_eType == k_EObjectTypeFree )
			continue;

		for ( int32 &nPid : slot.m_rgnPids )
		{
			if ( nPid != 0 && nPid != nOwnPid && ( nOnlyPid == 0 || nPid == nOnlyPid ) && !ThreadIsProcessActive( nPid ) )
				nPid = 0;
		}
		RecountHandles( slot );
	}
}

ObjectSlot_t *SharedObjectManager::FindSlot( EObjectType eType, uint32 unNameHash )
{
	for ( int iSlot = 0; iSlot < k_cSlots; iSlot++ )
	{
		ObjectSlot_t &slot = Slot( iSlot );
		if ( slot.m_eType == eType && ( eType == k_EObjectTypeFree || slot.m_unNameHash == unNameHash ) )
			return &slot;
	}
	return NULL;
}

ObjectSlot_t *CreateSlot( EObjectType eType, uint32 unNameHash, const InitSlotFunc_t &fnInit )
{
	ObjectSlot_t *pSlot = s_manager.FindSlot( k_EObjectTypeFree, 0 );
	if ( !pSlot )
		return NULL;

	// A process that died in the middle of this function may have left its id in the free slot.
	FreeSlot( *pSlot );
	if ( fnInit && !fnInit( *pSlot ) )
		return NULL;

	pSlot->m_unNameHash = unNameHash;
	BReplacePid( *pSlot, 0, ThreadGetCurrentProcessId() );
	pSlot->m_eType = eType;
	return pSlot;
}

void SweepTable( int32 nOnlyPid )
{
	if ( !s_manager.BLock() )
		return;
	s_manager.Sweep( nOnlyPid );
	s_manager.Unlock();
}
}  // namespace

uint32 HashObjectName( const char *pchName )
{
	return CRC32_ProcessSingleBuffer( pchName, Q_strlen( pchName ) );
}

SegmentName_t::SegmentName_t( uint32 unNameHash )
{
	Q_snprintf( m_rgch, sizeof( m_rgch ), "/Shm_%x", unNameHash );
}

ObjectSlot_t *OpenSlot( EObjectType eType, const char *pchName, const InitSlotFunc_t &fnInit, bool *pbCreated )
{
	if ( !s_manager.BLock() )
		return NULL;
	s_manager.Sweep();

	const uint32 unNameHash = HashObjectName( pchName );
	ObjectSlot_t *pSlot = s_manager.FindSlot( eType, unNameHash );
	const bool bCreate = !pSlot;
	if ( bCreate )
		pSlot = CreateSlot( eType, unNameHash, fnInit );
	else if ( !BReplacePid( *pSlot, 0, ThreadGetCurrentProcessId() ) )
		pSlot = NULL;
	s_manager.Unlock();

	if ( pbCreated )
		*pbCreated = bCreate && pSlot;
	return pSlot;
}

// Without the lock the handle stays registered, until a sweep finds this process gone.
void CloseSlot( ObjectSlot_t *pSlot )
{
	if ( !pSlot || !s_manager.BLock() )
		return;
	BReplacePid( *pSlot, ThreadGetCurrentProcessId(), 0 );
	s_manager.Unlock();
}

void CleanupSharedObjects()
{
	SweepTable( 0 );
}

void CleanupSharedObjectsForThisProcess()
{
	SweepTable( ThreadGetCurrentProcessId() );
}

int OpenSegment( const char *pchName, int nAccess, bool *pbCreated )
{
	int hSegment = shm_open( pchName, nAccess | O_CREAT | O_EXCL, k_nSegmentMode );
	*pbCreated = hSegment >= 0;
	if ( !*pbCreated && errno == EEXIST )
		hSegment = shm_open( pchName, nAccess, 0 );

	struct stat status;
	if ( hSegment < 0 || ( fstat( hSegment, &status ) == 0 && BIsTrustedAccount( status.st_uid ) ) )
		return hSegment;
	close( hSegment );
	return -1;
}

bool BSegmentHasSize( int hSegment, uint32 cubSize )
{
	struct stat status;
	return fstat( hSegment, &status ) == 0 && status.st_size >= cubSize;
}

bool BAllocateSegment( int hSegment, uint32 cubSize )
{
	int nError;
	do
		nError = posix_fallocate( hSegment, 0, cubSize );
	while ( nError == EINTR );
	if ( nError != 0 )
		errno = nError;
	return nError == 0;
}

// Not robust: the overlay module goes on after EOWNERDEAD without marking the mutex consistent, which would make the
// mutex unusable for everybody.
bool BInitSharedMutex( pthread_mutex_t &mutex )
{
	pthread_mutexattr_t attributes;
	pthread_mutexattr_init( &attributes );
	const bool bSuccess = pthread_mutexattr_setpshared( &attributes, PTHREAD_PROCESS_SHARED ) == 0 &&
		pthread_mutex_init( &mutex, &attributes ) == 0;
	pthread_mutexattr_destroy( &attributes );
	return bSuccess;
}

int LockSharedMutex( pthread_mutex_t &mutex, uint32 cMilliseconds )
{
	// A free mutex needs no reading of the clock.
	int nResult = cMilliseconds == k_cInfinite ? pthread_mutex_lock( &mutex ) : pthread_mutex_trylock( &mutex );
	if ( nResult == EBUSY )
	{
		const timespec deadline = DeadlineAfter( cMilliseconds );
		nResult = pthread_mutex_timedlock( &mutex, &deadline );
	}
	return LogIfAbandoned( nResult, mutex );
}

int WaitForSharedCondition( pthread_cond_t &cond, pthread_mutex_t &mutex, uint32 cMilliseconds )
{
	if ( cMilliseconds == k_cInfinite )
		return LogIfAbandoned( pthread_cond_wait( &cond, &mutex ), mutex );

	const timespec deadline = DeadlineAfter( cMilliseconds );
	return LogIfAbandoned( pthread_cond_timedwait( &cond, &mutex, &deadline ), mutex );
}
}  // namespace IPC

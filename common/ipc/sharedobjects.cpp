#include "common/ipc/sharedobjects.h"

#include "common/ipc/pipewaiter.h"
#include "common/ipc/sharedobjects.table.h"
#include "core0/dbg.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <memory>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>

namespace IPC
{
namespace
{
constexpr uint32 k_cMostObjectsInOneWait = 7;
constexpr uint32 k_cMillisecondsBetweenPolls = 10;

// An event's mutex is held for a few instructions, unless its holder has died.
constexpr uint32 k_cMillisecondsEventLock = 1000;

class SharedObjectMutex final : public IMutex
{
public:
	SharedObjectMutex( ObjectSlot_t *pSlot, bool bOwned ) : m_pSlot( pSlot ), m_OwnerThread( bOwned ? ThreadGetCurrentId() : 0 )
	{}
	~SharedObjectMutex() override { Close(); }

	bool Wait( uint32 cMilliseconds ) override
	{
		m_nError = 0;
		if ( m_OwnerThread == ThreadGetCurrentId() )
		{
			m_nRecursion++;
			return true;
		}

		const int nResult = LockSharedMutex( m_pSlot->m_mutex, cMilliseconds );
		if ( nResult == 0 || nResult == EOWNERDEAD )
			m_OwnerThread = ThreadGetCurrentId();
		if ( nResult != 0 && nResult != ETIMEDOUT )
			m_nError = 1;
		return nResult == 0;
	}

	void Release() override
	{
		const bool bOwner = m_OwnerThread == ThreadGetCurrentId();
		m_nError = !bOwner;
		if ( !bOwner )
		{
			Msg( "Error on Release(): Not the lock owner\n" );
		}
		else if ( m_nRecursion > 0 )
		{
			m_nRecursion--;
		}
		else
		{
			m_OwnerThread = 0;
			pthread_mutex_unlock( &m_pSlot->m_mutex );
		}
	}

	void Close() override
	{
		CloseSlot( std::exchange( m_pSlot, nullptr ) );
		if ( m_OwnerThread.exchange( 0 ) != 0 )
			Msg( "Destroying a held mutex\n" );
	}

private:
	ObjectSlot_t *m_pSlot;
	std::atomic< uint32 > m_OwnerThread;  // the thread that holds the mutex through this handle, or 0
	uint32 m_nRecursion = 0;              // how often that thread has taken it again
};

class SharedObjectEvent final : public IEvent
{
public:
	explicit SharedObjectEvent( ObjectSlot_t *pSlot ) : m_pSlot( pSlot ) {}
	~SharedObjectEvent() override { Close(); }

	bool Wait( uint32 cMilliseconds ) override
	{
		if ( !BGoesOn( LockSharedMutex( m_pSlot->m_mutex, cMilliseconds ) ) )
			return false;

		bool bWaiting = cMilliseconds != 0;
		while ( !m_pSlot->m_bSignalled && bWaiting )
			bWaiting = BGoesOn( WaitForSharedCondition( m_pSlot->m_cond, m_pSlot->m_mutex, cMilliseconds ) );

		const bool bSignalled = m_pSlot->m_bSignalled;
		if ( !m_pSlot->m_bManualReset )
			m_pSlot->m_bSignalled = false;
		pthread_mutex_unlock( &m_pSlot->m_mutex );
		return bSignalled;
	}

	void Set() override { Change( true ); }
	void Reset() override { Change( false ); }
	void Close() override { CloseSlot( std::exchange( m_pSlot, nullptr ) ); }

private:
	// Records the result of a wait, and returns true if the wait succeeded.
	bool BGoesOn( int nResult )
	{
		const bool bSuccess = nResult == 0 || nResult == EOWNERDEAD;
		m_nError = !bSuccess && nResult != ETIMEDOUT;
		return bSuccess;
	}

	void Change( bool bSignalled )
	{
		if ( !BGoesOn( LockSharedMutex( m_pSlot->m_mutex, k_cMillisecondsEventLock ) ) )
		{
			m_nError = 1;
			return;
		}

		m_pSlot->m_bSignalled = bSignalled;
		if ( bSignalled && ( m_pSlot->m_bManualReset ? pthread_cond_broadcast : pthread_cond_signal )( &m_pSlot->m_cond ) != 0 )
			m_nError = 1;
		pthread_mutex_unlock( &m_pSlot->m_mutex );
	}

	ObjectSlot_t *m_pSlot;
};

class PosixSharedMemory final : public ISharedMem
{
public:
	explicit PosixSharedMemory( ObjectSlot_t *pSlot ) : m_pSlot( pSlot ) {}
	~PosixSharedMemory() override { Close(); }

	bool BMap( const SegmentName_t &name, uint32 cubSize, bool bWritable )
	{
		bool bCreated;
		m_hFile = OpenSegment( name.m_rgch, bWritable ? O_RDWR : O_RDONLY, &bCreated );
		if ( bCreated && !BAllocateSegment( m_hFile, cubSize ) )
			return false;

		// Another process may have created the segment a moment ago, and not given it its size yet.
		if ( m_hFile < 0 || !BRetryBriefly( [&] { return BSegmentHasSize( m_hFile, cubSize ); } ) )
			return false;

		void *pvView = mmap( NULL, cubSize, bWritable ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED, m_hFile, 0 );
		if ( pvView == MAP_FAILED )
			return false;
		m_pView = pvView;
		m_cubSize = cubSize;
		return true;
	}

	void *GetView() override { return m_pView; }

	bool Close() override
	{
		CloseSlot( std::exchange( m_pSlot, nullptr ) );
		const bool bUnmapped = !m_pView || munmap( std::exchange( m_pView, nullptr ), m_cubSize ) == 0;
		const bool bClosed = m_hFile < 0 || close( std::exchange( m_hFile, -1 ) ) == 0;
		return bUnmapped && bClosed;
	}

private:
	int m_hFile = -1;
	uint32 m_cubSize = 0;
	void *m_pView = NULL;
	ObjectSlot_t *m_pSlot;
};

bool BInitSharedCondition( pthread_cond_t &cond )
{
	pthread_condattr_t attributes;
	pthread_condattr_init( &attributes );
	const bool bSuccess =
		pthread_condattr_setpshared( &attributes, PTHREAD_PROCESS_SHARED ) == 0 && pthread_cond_init( &cond, &attributes ) == 0;
	pthread_condattr_destroy( &attributes );
	return bSuccess;
}
}  // namespace

IMutex *CreateMutex( const char *pchName, bool bInitialOwner, bool *pbCreated )
{
	const auto BInit = [&]( ObjectSlot_t &slot ) {
		return BInitSharedMutex( slot.m_mutex ) && ( !bInitialOwner || pthread_mutex_trylock( &slot.m_mutex ) == 0 );
	};

	bool bCreated = false;
	ObjectSlot_t *pSlot = OpenSlot( k_EObjectTypeMutex, pchName, BInit, &bCreated );
	if ( pbCreated )
		*pbCreated = bCreated;
	return pSlot ? new SharedObjectMutex( pSlot, bCreated && bInitialOwner ) : NULL;
}

IEvent *CreateEvent( const char *pchName, bool bManualReset, bool bInitialState, bool *pbCreated )
{
	const auto BInit = [&]( ObjectSlot_t &slot ) {
		slot.m_bSignalled = bInitialState;
		slot.m_bManualReset = bManualReset;
		return BInitSharedMutex( slot.m_mutex ) && BInitSharedCondition( slot.m_cond );
	};

	ObjectSlot_t *pSlot = OpenSlot( k_EObjectTypeEvent, pchName, BInit, pbCreated );
	return pSlot ? new SharedObjectEvent( pSlot ) : NULL;
}

ISharedMem *CreateSharedMem( const char *pchName, uint32 cubSize, uint32 unAccess )
{
	if ( unAccess != k_ESharedMemReadOnly && unAccess != k_ESharedMemReadWrite )
	{
		Msg( "Bad Access flag on shared mem create: %s: %u\n", pchName, unAccess );
		return NULL;
	}

	ObjectSlot_t *pSlot = OpenSlot( k_EObjectTypeMemory, pchName, NULL, NULL );
	if ( !pSlot )
		return NULL;

	std::unique_ptr< PosixSharedMemory > pMemory = std::make_unique< PosixSharedMemory >( pSlot );
	const SegmentName_t name( HashObjectName( pchName ) );
	return pMemory->BMap( name, cubSize, unAccess == k_ESharedMemReadWrite ) ? pMemory.release() : NULL;
}

int WaitForMultipleObjects( uint32 cMilliseconds, uint32 cObjects, ... )
{
	if ( cObjects == 0 || cObjects > k_cMostObjectsInOneWait )
		return -1;

	ISyncObject *rgpObjects[k_cMostObjectsInOneWait];
	va_list args;
	va_start( args, cObjects );
	for ( uint32 iObject = 0; iObject < cObjects; iObject++ )
		rgpObjects[iObject] = va_arg( args, ISyncObject * );
	va_end( args );
	if ( std::count( rgpObjects, rgpObjects + cObjects, nullptr ) != 0 )
		return -1;

	for ( const CDeadline deadline( cMilliseconds );; ThreadSleep( k_cMillisecondsBetweenPolls ) )
	{
		for ( uint32 iObject = 0; iObject < cObjects; iObject++ )
		{
			if ( rgpObjects[iObject]->Wait( 0 ) )
				return iObject + 1;
		}
		if ( cMilliseconds != k_cInfinite && deadline.BHasPassed() )
			return 0;
	}
}
}  // namespace IPC

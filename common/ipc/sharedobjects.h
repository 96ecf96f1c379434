#pragma once

// Mutexes, events and blocks of memory that the processes of one machine share by name.
//
//	std::unique_ptr< IPC::IMutex > pMutex( IPC::CreateMutex( "Thing_mutex", false, NULL ) );
//	if ( pMutex && pMutex->Wait( 20 ) )
//	{
//		...
//		pMutex->Release();
//	}
//
// Each create function opens the object if it exists, and returns a handle that the caller deletes, or NULL on failure.
// An object lives until its last handle is closed or all processes with a handle have died. It can have 16 handles, and
// the machine 256 objects. An object is known by its kind and the CRC-32 of its name.
//
// Time-outs are milliseconds of the machine's time; 0 polls and k_cInfinite has no limit. A process that dies while it
// holds a mutex leaves it locked, so wait with a limit. sharedobjects.table.h has the layout that the processes share.

#include "core0/platform.h"

#include <atomic>

class CValidator;

namespace IPC
{
class ISyncObject
{
public:
	// Returns true if the mutex was acquired or the event was set.
	[[nodiscard]] virtual bool Wait( uint32 cMilliseconds ) = 0;

	// Deleting the handle closes it too. Release a mutex first, and do not use a closed handle.
	virtual void Close() = 0;
	virtual ~ISyncObject() = default;

	virtual void *GetHandle() { return NULL; }  // this system has no handles of its own for these objects
	virtual void Validate( CValidator &, const char * ) {}

	// 1 if the last call failed for another reason than a time-out, else 0.
	uint32 GetError() const { return m_nError; }

protected:
	std::atomic< uint32 > m_nError = 0;
};

// The thread that holds the mutex may take it again through the same handle, and then releases it as often.
class IMutex : public ISyncObject
{
public:
	virtual void Release() = 0;
};

// Set lets one waiter through and the event is reset again. With manual reset it lets all through until Reset.
class IEvent : public ISyncObject
{
public:
	virtual void Set() = 0;
	virtual void Reset() = 0;
};

class ISharedMem
{
public:
	virtual void *GetView() = 0;  // NULL after Close
	virtual bool Close() = 0;
	virtual ~ISharedMem() = default;
	virtual void Validate( CValidator &, const char * ) {}
};

enum ESharedMemAccess : uint32
{
	k_ESharedMemReadOnly = 1,  // can open a block, but not create one
	k_ESharedMemReadWrite = 2,
};

// The flags take effect only in the call that creates the object. pbCreated, which may be NULL, tells whether this one did.
IMutex *CreateMutex( const char *pchName, bool bInitialOwner, bool *pbCreated );
IEvent *CreateEvent( const char *pchName, bool bManualReset, bool bInitialState, bool *pbCreated );

// A new block is filled with zeros. Every process passes the same size.
ISharedMem *CreateSharedMem( const char *pchName, uint32 cubSize, uint32 unAccess );

// Takes up to 7 ISyncObject pointers after the count, and polls them in order every 10 ms. Returns the position, counted
// from 1, of the first whose Wait succeeds; 0 after the time-out; and -1 for too many objects or a NULL one.
int WaitForMultipleObjects( uint32 cMilliseconds, uint32 cObjects, ... );

// Drops the handles of processes that have died, and destroys the objects that are left without any. Every create does
// this too. The second function looks at this process's handles only.
void CleanupSharedObjects();
void CleanupSharedObjectsForThisProcess();

uint32 HashObjectName( const char *pchName );
}  // namespace IPC

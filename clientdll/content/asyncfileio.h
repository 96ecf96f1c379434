#pragma once

// Reads and writes parts of files on threads of its own, so that the main loop never waits for a disk.
//
//	m_pFileIO = CreateAsyncFileIOHandler( pchInstallFolder, pchStagingFolder, 2 );
//	auto *pItem = new CAsyncFileIOItem( pContext, "bin\\game", ulOffset, cubData, pubData, /* bRead */ false );
//	if ( !m_pFileIO->BPostAsyncItem( pItem ) )
//		delete pItem;
//	...
//	while ( CAsyncFileIOItem *pDone = m_pFileIO->GetCompletedItem() )
//	{
//		OnDone( pDone->m_pContext, pDone->m_eResult );
//		delete pDone;
//	}
//
// Items start in the order of posting. With more than one thread they may finish in another order. A handler's
// functions are for one thread at a time.

#include "public/core1/utlstring.h"
#include "public/tavoktypes.h"

class CLogFile;
class CValidator;

// One read or write. It does not own its buffer, which must live until the item is completed or the handler is
// destroyed. A derived class may own the buffer.
class CAsyncFileIOItem
{
public:
	CAsyncFileIOItem( void *pContext, const char *pchFileName, uint64 ulOffset, uint32 cubData, void *pubBuffer, bool bRead )
		: m_pContext( pContext ), m_strFileName( pchFileName ), m_ulOffset( ulOffset ), m_cubData( cubData ),
		  m_pubBuffer( static_cast< uint8 * >( pubBuffer ) ), m_bRead( bRead )
	{}
	virtual ~CAsyncFileIOItem() = default;

	void *m_pContext;  // for the owner

	// Either slash separates. A name that does not begin with one lies below the handler's read or write folder. A write
	// uses the name's exact spelling, and creates the file (mode 0700) and its folders; it never truncates. A read also
	// finds a name that differs in case.
	CUtlString m_strFileName;
	uint64 m_ulOffset;
	uint32 m_cubData;
	uint8 *m_pubBuffer;
	EFileIOError m_eResult = k_EFileIOErrorUnknown;  // k_EFileIOErrorNone only if every byte was transferred
	bool m_bRead;
};
#ifdef __i386__
static_assert( sizeof( CAsyncFileIOItem ) == 36 );
#endif

class IAsyncFileIOHandler
{
public:
	// Waits for the items that are running, drops those that have not started, and deletes all that were not taken.
	virtual ~IAsyncFileIOHandler() = default;

	// Takes over the item and returns true; or returns false, and the caller keeps it. An item is refused after
	// FinishRequests, if its name is relative and the handler has no folder for it, or if no thread could be started.
	[[nodiscard]] virtual bool BPostAsyncItem( CAsyncFileIOItem *pItem ) = 0;

	// Returns the next finished item, which the caller deletes, or NULL. Never waits.
	virtual CAsyncFileIOItem *GetCompletedItem() = 0;

	// The items that were posted and not yet taken with GetCompletedItem.
	virtual int GetPendingItemCount() const = 0;

	// Says that no more items will come. BAllRequestsFinished is true once this was called and no item is pending.
	virtual void FinishRequests() = 0;
	virtual bool BAllRequestsFinished() const = 0;

	// The handler keeps up to 64 files open. This closes one, once the items that were posted before are done.
	virtual void CloseCachedFile( const char *pchFileName ) = 0;

	// GetCompletedItem writes the system's reason for each failure to this log. NULL for none.
	virtual void SetLogFile( CLogFile *pLogFile ) = 0;

	virtual void Validate( CValidator &validator, const char *pchName ) = 0;

	// Blocks until every pending item is ready for GetCompletedItem.
	virtual void WaitForPendingItems() = 0;

	// Whether GetCompletedItem would return an item. The main loop is woken when this becomes true.
	virtual bool BHasCompletedItem() = 0;

	// Closes all files, and drops the items that have not started. It blocks, and must be the last call. Returns false if
	// written bytes were refused only when their file was closed, as by a network disk over its quota. Any of the completed
	// writes may be lost then. From the first such failure on, every further write fails.
	[[nodiscard]] virtual bool BClose() = 0;
};

// The caller deletes the handler. Either folder may be NULL. There is at least one thread.
IAsyncFileIOHandler *CreateAsyncFileIOHandler( const char *pchReadFolder, const char *pchWriteFolder, int cThreads );

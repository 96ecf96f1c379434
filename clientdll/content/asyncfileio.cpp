// One mutex guards the queues and the list of open files. No thread holds it while it waits for the disk.

#include "clientdll/content/asyncfileio.h"

#include "common/jobs/workthreadpool.h"
#include "common/log/logfile.h"
#include "core1/filedescriptor.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validate.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

namespace
{
constexpr size_t k_cOpenFilesMax = 64;

EFileIOError FileIOErrorFromErrno( int nError, bool bRead )
{
	switch ( nError )
	{
	case ENOENT:
		return k_EFileIOErrorFileNotFound;
	case ENOSPC:
	case EDQUOT:
		return k_EFileIOErrorDiskFull;
	case EACCES:
	case EPERM:
	case EROFS:
		return k_EFileIOErrorAccessDenied;
	case EBADF:
		return k_EFileIOErrorInvalidHandle;
	default:
		return bRead ? k_EFileIOErrorReadFailed : k_EFileIOErrorWriteFailed;
	}
}

// A file that the threads share. The first item that needs it opens it, and it closes with its last reference.
class COpenFile
{
public:
	// *pnCloseError receives an errno if written bytes were refused when the file was closed.
	COpenFile( std::string strPath, bool bRead, std::atomic< int > *pnCloseError )
		: m_strPath( std::move( strPath ) ), m_bRead( bRead ), m_pnCloseError( pnCloseError )
	{}

	~COpenFile()
	{
		if ( m_fd && m_fd->BIsOpen() && !m_fd->BClose() && !m_bRead )
			*m_pnCloseError = errno;
	}

	COpenFile( const COpenFile & ) = delete;
	COpenFile &operator=( const COpenFile & ) = delete;

	bool BIs( const std::string &strPath, bool bRead ) const { return m_bRead == bRead && m_strPath == strPath; }

	// Returns 0 or an errno.
	int Transfer( const CAsyncFileIOItem &item )
	{
		const int fd = Open();
		if ( fd < 0 )
			return errno;

		for ( uint32 cubDone = 0; cubDone < item.m_cubData; )
		{
			uint8 *pubRest = item.m_pubBuffer + cubDone;
			const uint32 cubRest = item.m_cubData - cubDone;
			const off_t nOffset = item.m_ulOffset + cubDone;
			const ssize_t cub = m_bRead ? pread( fd, pubRest, cubRest, nOffset ) : pwrite( fd, pubRest, cubRest, nOffset );
			if ( cub > 0 )
				cubDone += cub;
			else if ( cub == 0 )
				return ENODATA;
			else if ( errno != EINTR )
				return errno;
		}
		return 0;
	}

private:
	// After a failure the next item tries again.
	int Open()
	{
		std::lock_guard lock( m_mutex );
		if ( !m_fd || !m_fd->BIsOpen() )
			m_fd.emplace( m_bRead ? OpenToRead() : OpenFileExact( m_strPath.c_str(), O_RDWR | O_CREAT ) );
		return m_fd->Get();
	}

	// Only a name that does not exist costs a search of its folder. O_NONBLOCK is for a FIFO in the file's place, whose
	// open would never return.
	int OpenToRead() const
	{
		constexpr int k_nFlags = O_RDONLY | O_NONBLOCK | O_CLOEXEC;
		const int fd = OpenFileExact( m_strPath.c_str(), k_nFlags );
		return fd < 0 && errno == ENOENT ? PathMatchOpen( m_strPath.c_str(), k_nFlags ) : fd;
	}

	const std::string m_strPath;
	const bool m_bRead;
	std::atomic< int > *const m_pnCloseError;
	std::mutex m_mutex;
	std::optional< CFileDescriptor > m_fd;
};

class CAsyncFileIOHandler final : public IAsyncFileIOHandler
{
public:
	CAsyncFileIOHandler( const char *pchReadFolder, const char *pchWriteFolder, int cThreads );
	~CAsyncFileIOHandler() override;

	bool BPostAsyncItem( CAsyncFileIOItem *pItem ) override;
	CAsyncFileIOItem *GetCompletedItem() override;
	int GetPendingItemCount() const override { return m_cPending; }
	void FinishRequests() override { m_bFinishing = true; }
	bool BAllRequestsFinished() const override { return m_bFinishing && m_cPending == 0; }
	void CloseCachedFile( const char *pchFileName ) override;
	void SetLogFile( CLogFile *pLogFile ) override { m_pLogFile = pLogFile; }
	void Validate( CValidator &validator, const char *pchName ) override;
	void WaitForPendingItems() override;
	bool BHasCompletedItem() override;
	bool BClose() override;

private:
	struct Request_t
	{
		std::unique_ptr< CAsyncFileIOItem > m_pItem;  // none: close the file
		std::string m_strPath;
		bool m_bRead;
		int m_nError = 0;
	};

	class CIOThread final : public CThread
	{
	public:
		explicit CIOThread( CAsyncFileIOHandler &handler ) : m_handler( handler ) { SetName( "CAsyncFileIO" ); }

	private:
		int Run() override
		{
			while ( m_handler.BServeOneRequest() )
				;
			return 0;
		}

		CAsyncFileIOHandler &m_handler;
	};

	void CloseFiles();
	bool BQueue( CAsyncFileIOItem *pItem, const char *pchFileName, bool bRead );
	bool BServeOneRequest();
	std::shared_ptr< COpenFile > TakeOpenFile( const Request_t &request );
	void Complete( Request_t request );

	// These belong to the owner's thread.
	CUtlString m_strReadFolder;
	CUtlString m_strWriteFolder;
	CLogFile *m_pLogFile = NULL;
	int m_cPending = 0;
	bool m_bFinishing = false;
	std::vector< std::unique_ptr< CIOThread > > m_vecThreads;

	std::mutex m_mutex;
	std::condition_variable m_condQueued;
	std::condition_variable m_condCompleted;
	std::deque< Request_t > m_dequeQueued;
	std::deque< Request_t > m_dequeCompleted;
	std::atomic< int > m_nCloseError = 0;
	std::vector< std::shared_ptr< COpenFile > > m_vecOpenFiles;  // the most recently used one last
	bool m_bStopping = false;
};

CAsyncFileIOHandler::CAsyncFileIOHandler( const char *pchReadFolder, const char *pchWriteFolder, int cThreads )
	: m_strReadFolder( pchReadFolder ), m_strWriteFolder( pchWriteFolder )
{
	for ( int i = 0; i < std::max( cThreads, 1 ); i++ )
	{
		auto pThread = std::make_unique< CIOThread >( *this );
		if ( pThread->Start() )
			m_vecThreads.push_back( std::move( pThread ) );
	}
}

CAsyncFileIOHandler::~CAsyncFileIOHandler()
{
	CloseFiles();
}

void CAsyncFileIOHandler::CloseFiles()
{
	{
		std::lock_guard lock( m_mutex );
		m_bStopping = true;
	}
	m_condQueued.notify_all();
	for ( const auto &pThread : m_vecThreads )
		pThread->Join();
	m_vecThreads.clear();
	m_vecOpenFiles.clear();
}

bool CAsyncFileIOHandler::BClose()
{
	CloseFiles();
	if ( m_nCloseError != 0 && m_pLogFile )
	{
		m_pLogFile->Log( CUtlStringBuilder( "File IO failed closing a file in \"%s\": %s\n", m_strWriteFolder.Get(),
			std::generic_category().message( m_nCloseError ).c_str() ) );
	}
	return m_nCloseError == 0;
}

bool CAsyncFileIOHandler::BPostAsyncItem( CAsyncFileIOItem *pItem )
{
	if ( m_bFinishing || !BQueue( pItem, pItem->m_strFileName, pItem->m_bRead ) )
		return false;
	m_cPending++;
	return true;
}

// The name may be open both below the read folder and below the write folder.
void CAsyncFileIOHandler::CloseCachedFile( const char *pchFileName )
{
	BQueue( NULL, pchFileName, true );
	BQueue( NULL, pchFileName, false );
}

bool CAsyncFileIOHandler::BQueue( CAsyncFileIOItem *pItem, const char *pchFileName, bool bRead )
{
	const bool bAbsolute = pchFileName[0] == '/' || pchFileName[0] == '\\';
	const CUtlString &strFolder = bRead ? m_strReadFolder : m_strWriteFolder;
	if ( m_vecThreads.empty() || ( !bAbsolute && strFolder.IsEmpty() ) )
		return false;

	std::string strPath = bAbsolute ? pchFileName : std::string( strFolder.Get() ) + '/' + pchFileName;
	std::ranges::replace( strPath, '\\', '/' );
	{
		std::lock_guard lock( m_mutex );
		m_dequeQueued.push_back( { std::unique_ptr< CAsyncFileIOItem >( pItem ), std::move( strPath ), bRead } );
	}
	m_condQueued.notify_one();
	return true;
}

CAsyncFileIOItem *CAsyncFileIOHandler::GetCompletedItem()
{
	std::unique_lock lock( m_mutex );
	if ( m_dequeCompleted.empty() )
		return NULL;
	Request_t request = std::move( m_dequeCompleted.front() );
	m_dequeCompleted.pop_front();
	lock.unlock();

	m_cPending--;
	if ( request.m_nError != 0 && m_pLogFile )
	{
		m_pLogFile->Log( CUtlStringBuilder( "File IO failed %s \"%s\": %s\n", request.m_bRead ? "reading" : "writing",
			request.m_strPath.c_str(), std::generic_category().message( request.m_nError ).c_str() ) );
	}
	return request.m_pItem.release();
}

void CAsyncFileIOHandler::WaitForPendingItems()
{
	std::unique_lock lock( m_mutex );
	m_condCompleted.wait( lock, [this] { return std::ssize( m_dequeCompleted ) == m_cPending; } );
}

bool CAsyncFileIOHandler::BHasCompletedItem()
{
	std::lock_guard lock( m_mutex );
	return !m_dequeCompleted.empty();
}

// Returns false when the thread is to end.
bool CAsyncFileIOHandler::BServeOneRequest()
{
	// These are declared before the lock, so that files are closed without it.
	std::shared_ptr< COpenFile > pFile, pEvicted;

	std::unique_lock lock( m_mutex );
	m_condQueued.wait( lock, [this] { return m_bStopping || !m_dequeQueued.empty(); } );
	if ( m_bStopping )
		return false;
	Request_t request = std::move( m_dequeQueued.front() );
	m_dequeQueued.pop_front();

	// Requests leave the queue in order, so each earlier request for this file already holds a reference to it. If the file is
	// removed from the list, it therefore stays open until those requests have finished.
	pFile = TakeOpenFile( request );
	if ( !request.m_pItem )
		return true;
	if ( !pFile )
		pFile = std::make_shared< COpenFile >( request.m_strPath, request.m_bRead, &m_nCloseError );
	if ( m_vecOpenFiles.size() == k_cOpenFilesMax )
	{
		pEvicted = std::move( m_vecOpenFiles.front() );
		m_vecOpenFiles.erase( m_vecOpenFiles.begin() );
	}
	m_vecOpenFiles.push_back( pFile );
	lock.unlock();

	pEvicted.reset();
	if ( !request.m_bRead )
		request.m_nError = m_nCloseError;
	if ( request.m_nError == 0 )
		request.m_nError = pFile->Transfer( *request.m_pItem );
	pFile.reset();
	Complete( std::move( request ) );
	return true;
}

// Removes the request's file from the list and returns it, or returns NULL. The caller holds the mutex.
std::shared_ptr< COpenFile > CAsyncFileIOHandler::TakeOpenFile( const Request_t &request )
{
	for ( auto it = m_vecOpenFiles.end(); it != m_vecOpenFiles.begin(); )
	{
		if ( ( *--it )->BIs( request.m_strPath, request.m_bRead ) )
		{
			std::shared_ptr< COpenFile > pFile = std::move( *it );
			m_vecOpenFiles.erase( it );
			return pFile;
		}
	}
	return nullptr;
}

void CAsyncFileIOHandler::Complete( Request_t request )
{
	request.m_pItem->m_eResult =
		request.m_nError ? FileIOErrorFromErrno( request.m_nError, request.m_bRead ) : k_EFileIOErrorNone;

	std::unique_lock lock( m_mutex );
	const bool bFirst = m_dequeCompleted.empty();
	m_dequeCompleted.push_back( std::move( request ) );
	lock.unlock();
	m_condCompleted.notify_one();

	// The owner polls once a frame. Without this, a sleeping main loop would limit the throughput.
	if ( bFirst )
		WakeMainLoop();
}

DEFINE_VALIDATE( CAsyncFileIOHandler, m_strReadFolder, m_strWriteFolder )
}  // namespace

IAsyncFileIOHandler *CreateAsyncFileIOHandler( const char *pchReadFolder, const char *pchWriteFolder, int cThreads )
{
	return new CAsyncFileIOHandler( pchReadFolder, pchWriteFolder, cThreads );
}

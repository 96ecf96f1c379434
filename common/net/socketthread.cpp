// Uses epoll, not poll. A thread inside poll keeps all of its sockets open. So the port of a destroyed socket would
// stay in use, and a new socket could not bind to it.

#include "common/net/socketthread.h"

#include "common/net/socket.h"
#include "core0/plattime.h"
#include "core0/process.h"
#include "core0/racedetector.h"
#include "core1/validate.h"

#include <mutex>
#include <stdlib.h>
#include <sys/epoll.h>

namespace
{
constexpr int k_cMillisecondsWait = 1;
constexpr uint32 k_cMillisecondsWithoutSockets = 10;
constexpr uint32 k_cMillisecondsToStop = 20;
constexpr int k_cMaxReadyPerPass = 64;

// Further datagrams are read in the next pass. Without this limit, a flood would keep the lock from the owners of the
// sockets.
constexpr int k_cMaxDatagramsPerPass = 64;
}  // namespace

CSocketThread &CSocketThread::Instance()
{
	static CSocketThread *const s_pInstance = new CSocketThread;
	return *s_pInstance;
}

CSocketThread::CSocketThread() : m_flLoopStartTime( Plat_FloatTime() )
{
	RaceDetector_Ignore( &m_flLoopStartTime, sizeof( m_flLoopStartTime ) );
	m_ThreadClient.SetName( "SocketThread" );

	// The child of a fork inherits the handler, but not the thread. It would wait for that for a second, or for ever.
	static const uint32 s_unProcessID = ThreadGetCurrentProcessId();
	atexit( [] {
		if ( ThreadGetCurrentProcessId() == s_unProcessID )
			Instance().Stop();
	} );
}

bool CSocketThread::BStart()
{
	if ( m_hWaitDescriptor == INVALID_SOCKET )
		m_hWaitDescriptor = epoll_create1( EPOLL_CLOEXEC );
	if ( !m_bStarted && m_hWaitDescriptor != INVALID_SOCKET )
		m_bStarted = m_ThreadClient.Start();
	return m_bStarted;
}

void CSocketThread::Stop()
{
	m_eventStop.Set();
	if ( !m_ThreadClient.Join( k_cMillisecondsToStop ) )
		m_ThreadClient.Terminate();
}

bool CSocketThread::AddSocket( CSocket *pSocket )
{
	std::lock_guard lock( m_mutex );
	epoll_event event = { .events = EPOLLIN, .data = { .fd = pSocket->GetSocket() } };
	if ( !BStart() || epoll_ctl( m_hWaitDescriptor, EPOLL_CTL_ADD, pSocket->GetSocket(), &event ) != 0 )
		return false;

	m_mapSockets.InsertOrOverwrite( pSocket->GetSocket(), pSocket );
	return true;
}

void CSocketThread::RemoveSocket( CSocket *pSocket )
{
	std::lock_guard lock( m_mutex );
	if ( m_mapSockets.Remove( pSocket->GetSocket() ) )
		epoll_ctl( m_hWaitDescriptor, EPOLL_CTL_DEL, pSocket->GetSocket(), NULL );
}

int CSocketThread::CSocketRunThread::Run()
{
	m_pParentSocket->Loop();
	return 0;
}

void CSocketThread::Loop()
{
	for ( bool bHasSockets = true; !m_eventStop.Wait( bHasSockets ? 0 : k_cMillisecondsWithoutSockets ); )
	{
		m_flLoopStartTime = Plat_FloatTime();
		bHasSockets = BHasSockets();
		if ( bHasSockets )
			WaitAndReceive();
	}
}

bool CSocketThread::BHasSockets()
{
	std::lock_guard lock( m_mutex );
	return m_mapSockets.Count() > 0;
}

void CSocketThread::WaitAndReceive()
{
	epoll_event rgEvents[k_cMaxReadyPerPass];
	int cReady = epoll_wait( m_hWaitDescriptor, rgEvents, std::size( rgEvents ), k_cMillisecondsWait );
	for ( int iReady = 0; iReady < cReady; iReady++ )
	{
		// The socket may have been destroyed since epoll_wait returned. If another one has its descriptor now, BReceive
		// finds no datagram there.
		std::lock_guard lock( m_mutex );
		CSocket *pSocket = m_mapSockets.FindOrDefault( int( rgEvents[iReady].data.fd ) );
		for ( int cDatagrams = 0; pSocket && cDatagrams < k_cMaxDatagramsPerPass; cDatagrams++ )
		{
			if ( !pSocket->BReceive( m_flLoopStartTime ) )
				break;
		}
	}
}

void CSocketThread::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CSocketThread", this, pchName );
	std::lock_guard lock( m_mutex );
	ValidateOwned( m_mapSockets );
}

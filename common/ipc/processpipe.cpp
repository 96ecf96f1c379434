#include "common/ipc/processpipe.h"

#include "common/ipc/iipcserver.h"
#include "common/ipc/pipewaiter.h"
#include "core1/validate.h"

#include <errno.h>
#include <sys/socket.h>
#include <unistd.h>

namespace
{
// A send queue that a larger reply has left behind is freed.
constexpr int k_cubSendQueueKeptWhileIdle = 64 * 1024;

// Drops the first cub bytes from the pieces that a message consists of.
void SkipSentBytes( msghdr &message, size_t cub )
{
	while ( message.msg_iovlen > 0 && cub >= message.msg_iov->iov_len )
	{
		cub -= message.msg_iov->iov_len;
		message.msg_iov++;
		message.msg_iovlen--;
	}
	if ( message.msg_iovlen > 0 )
		*message.msg_iov = { static_cast< uint8 * >( message.msg_iov->iov_base ) + cub, message.msg_iov->iov_len - cub };
}
}  // namespace

void CSocketPipe::Close()
{
	if ( m_hPipeFd >= 0 )
		close( std::exchange( m_hPipeFd, -1 ) );
	m_unReceiveTimeoutMs = 0;
}

bool CSocketPipe::BWrite( CUtlBuffer &buf, bool )
{
	AssertAsOrReturn( buf.TellPut() > 0, "buffer.TellPut() > 0", false );
	AssertAsOrReturn( m_hPipeFd >= 0, "calling write on a disconnected pipe", false );
	return m_bQueueWrites ? BQueueFrame( buf ) : BSendFrame( buf );
}

// Length and payload leave in one system call, unless a signal cuts it short.
bool CSocketPipe::BSendFrame( const CUtlBuffer &buf )
{
	FrameLength_t cubPayload = buf.TellPut();
	iovec rgPieces[] = { { &cubPayload, sizeof( cubPayload ) }, { const_cast< void * >( buf.Base() ), cubPayload } };
	msghdr message = {};
	message.msg_iov = rgPieces;
	message.msg_iovlen = std::size( rgPieces );

	for ( int64 cubSent = 0; message.msg_iovlen > 0; )
	{
		const ssize_t cub = sendmsg( m_hPipeFd, &message, MSG_NOSIGNAL );
		if ( cub >= 0 )
		{
			cubSent += cub;
			SkipSentBytes( message, cub );
		}
		else if ( errno != EINTR )
		{
			FailWrite( cubSent - int64( sizeof( cubPayload ) ), cubPayload, errno );
			return false;
		}
	}
	return true;
}

bool CSocketPipe::BQueueFrame( CUtlBuffer &buf )
{
	m_bufSend.PutUnsignedInt( buf.TellPut() );

	// Copying a long payload into new memory takes longer than sending it. So if the queue is empty, the memory block of the
	// payload becomes the queue.
	if ( buf.TellPut() > k_cubSendQueueKeptWhileIdle && buf.TellPut() == buf.TellMaxPut() && buf.GetFlags() == 0 &&
		buf.IsGrowable() && m_bufSend.IsValid() )
	{
		if ( !BFlush() )
			return false;
		if ( !BHasQueuedWrites() )
		{
			m_bufSend.Swap( buf );
			m_bufSend.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
			return BFlush();
		}
	}

	m_bufSend.Put( buf.Base(), buf.TellPut() );
	if ( !m_bufSend.IsValid() )
	{
		FailWrite( 0, buf.TellPut(), ENOMEM );
		return false;
	}
	return m_bHoldWrites || BFlush();
}

bool CSocketPipe::BFlush()
{
	m_bHoldWrites = false;
	while ( BHasQueuedWrites() )
	{
		const std::string_view unsent = m_bufSend.PeekRemaining();
		const ssize_t cub = send( m_hPipeFd, unsent.data(), unsent.size(), MSG_NOSIGNAL | MSG_DONTWAIT );
		if ( cub >= 0 )
		{
			m_bufSend.SeekGet( CUtlBuffer::SEEK_CURRENT, cub );
		}
		else if ( errno == EAGAIN )
		{
			return true;
		}
		else if ( errno != EINTR )
		{
			FailWrite( m_bufSend.TellGet(), m_bufSend.TellPut(), errno );
			return false;
		}
	}

	if ( m_bufSend.NumAllocated() > k_cubSendQueueKeptWhileIdle )
		m_bufSend.Purge();
	else
		m_bufSend.Clear();
	return true;
}

// The descriptor stays open, so whoever waits for it sees the end of the stream.
void CSocketPipe::FailWrite( int cubSent, int cubDue, int nErrno )
{
	shutdown( m_hPipeFd, SHUT_RDWR );
	m_bufSend.Purge();

	if ( cubSent > 0 )
	{
		ReportCutFrame( cubSent, cubDue, nErrno );
		return;
	}
	Assert( false );
	ReportWriteError( nErrno );
}

// One receive. Returns true also if nothing had arrived.
bool CSocketPipe::BReceive( int nFlags )
{
	const std::span< uint8 > room = m_reader.GetRoom();
	if ( room.empty() )
		return false;

	const ssize_t cub = recv( m_hPipeFd, room.data(), room.size(), nFlags );
	if ( cub <= 0 )
		return cub < 0 && ( errno == EINTR || errno == EAGAIN );
	m_reader.OnReceived( cub );
	return true;
}

bool CSocketPipe::BReceiveWithoutWaiting()
{
	return m_hPipeFd >= 0 && BReceive( MSG_DONTWAIT ) && !m_reader.BIsNextFrameTooLong();
}

bool CSocketPipe::BPeekCommand( uint8 *pubCommand )
{
	AssertAsOrReturn( m_hPipeFd >= 0, "calling read on a disconnected socket", false );
	return m_reader.BPeekCommand( pubCommand ) || ( BReceive( MSG_DONTWAIT ) && m_reader.BPeekCommand( pubCommand ) );
}

bool CSocketPipe::BRead( CUtlBuffer &buf )
{
	AssertAsOrReturn( m_hPipeFd >= 0, "calling read on a disconnected socket", false );
	while ( !m_reader.BHasFrame() )
	{
		if ( !BReceive( 0 ) )
		{
			shutdown( m_hPipeFd, SHUT_RDWR );
			m_reader.Clear();
			return false;
		}
	}
	return m_reader.BTakeFrame( buf );
}

bool CSocketPipe::BWait( uint32 unMilliseconds, bool bServicePipes )
{
	if ( m_pLocalIPCServer && !m_pLocalIPCServer->BThreadEnabled() )
	{
		if ( bServicePipes )
			m_pLocalIPCServer->ServicePipes();
		return bServicePipes;
	}

	if ( m_hPipeFd < 0 )
		return false;

	// Waiting inside the receive, and not in a poll before it, saves one of the caller's three system calls.
	const CDeadline deadline( unMilliseconds );
	while ( !m_reader.BHasFrame() )
	{
		const bool bWait = unMilliseconds > 0 && BSetReceiveTimeout( unMilliseconds );
		if ( !BReceive( bWait ? 0 : MSG_DONTWAIT ) )
			break;
		if ( !m_reader.BHasFrame() && ( unMilliseconds = deadline.GetMillisecondsLeft() ) == 0 )
			return false;
	}
	return true;
}

// Calls setsockopt only if the limit has changed. That is rare, because nearly every wait has the same limit.
bool CSocketPipe::BSetReceiveTimeout( uint32 unMilliseconds )
{
	const timeval timeout = { time_t( unMilliseconds / 1000 ), suseconds_t( unMilliseconds % 1000 * 1000 ) };
	if ( unMilliseconds != m_unReceiveTimeoutMs &&
		setsockopt( m_hPipeFd, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof( timeout ) ) != 0 )
		return false;
	m_unReceiveTimeoutMs = unMilliseconds;
	return true;
}

void CSocketPipe::ValidateBuffers( CValidator &validator )
{
	ValidateOwned( m_reader, m_bufSend );
}

CSingleProcessPipe::CSingleProcessPipe( IIPCServer *pLocalIPCServer ) : CSocketPipe( pLocalIPCServer, -1 )
{
	Assert( m_pLocalIPCServer != NULL );
}

void CSingleProcessPipe::Pair( CSingleProcessPipe *pOther )
{
	m_pSingleProcessPipeOtherSide = pOther;

	int rgfd[2];
	if ( m_hPipeFd < 0 && pOther->m_hPipeFd < 0 && socketpair( AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, rgfd ) == 0 )
	{
		m_hPipeFd = rgfd[0];
		pOther->m_hPipeFd = rgfd[1];
	}
}

bool CSingleProcessPipe::BWrite( CUtlBuffer &buf, bool bSmallPieces )
{
	Assert( m_pSingleProcessPipeOtherSide );
	return CSocketPipe::BWrite( buf, bSmallPieces );
}

void CSingleProcessPipe::ReportWriteError( int nErrno )
{
	if ( nErrno == EPIPE )
		AssertMsgOnce( false, "CSingleProcessPipe::BWrite errno=EPIPE (remote end must be closing)" );
	else
		AssertMsgOnce( false, "CSingleProcessPipe::BWrite errno=%u", nErrno );
}

void CSingleProcessPipe::ReportCutFrame( int cubSent, int cubDue, int nErrno )
{
	AssertMsgOnce( false, "CSingleProcessPipe::BWrite wrote too few bytes (%d/%d) errno=%u", cubSent, cubDue, nErrno );
}

void CSingleProcessPipe::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CSingleProcessPipe", this, pchName );
	ValidateBuffers( validator );
}

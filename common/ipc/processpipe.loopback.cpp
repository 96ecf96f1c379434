#include "common/ipc/processpipe.h"

#include "common/ipc/ipcprotocol.h"
#include "common/ipc/pipewaiter.h"
#include "core0/process.h"
#include "core0/strtools.h"
#include "core0/threadtools.h"
#include "core0/validator.h"

#include <errno.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <stdlib.h>
#include <unistd.h>

namespace
{
constexpr uint16 k_usLowestPort = 1024;
constexpr int k_cListenBacklog = 128;

const char *GetAddressOfPipe( const char *pchName )
{
	if ( const char *pchAddress = getenv( pchName ) )
		return pchAddress;
	if ( Q_stricmp( pchName, k_pchEnginePipeName ) == 0 )
		return "127.0.0.1:57343";
	if ( Q_stricmp( pchName, k_pchServicePipeName ) == 0 )
		return "127.0.0.1:57344";
	return pchName;
}

bool BEnableOption( int fd, int nLevel, int nOption )
{
	const int nOn = 1;
	return setsockopt( fd, nLevel, nOption, &nOn, sizeof( nOn ) ) == 0;
}

// Most frames are a few bytes long, and somebody waits for each.
void SendWithoutDelay( int fd )
{
	AssertAs( BEnableOption( fd, IPPROTO_TCP, TCP_NODELAY ), "BConnectToPipe - couldn't set TCP_NODELAY" );
}
}  // namespace

bool CCrossProcessPipe::BSetIpPortFromName( const char *pchName )
{
	if ( !pchName )
		return false;

	netadr_t netadr;
	if ( !netadr.SetFromString( GetAddressOfPipe( pchName ) ) || netadr.ip == 0 || netadr.port < k_usLowestPort )
	{
		AssertMsg( false, "invalid name/address:port string provided to BSetIpPortFromName %s", pchName );
		return false;
	}
	m_netadr = netadr;
	return true;
}

bool CCrossProcessPipe::BCreatePipe( const char *pchName, bool, uint32, uint32, uint32 )
{
	if ( !BSetIpPortFromName( pchName ) )
		return false;

	Close();
	m_bListening = BListen( pchName );
	if ( !m_bListening )
		Close();
	return m_bListening;
}

bool CCrossProcessPipe::BListen( const char *pchName )
{
	// Non-blocking, because a pending connection can vanish before it is accepted.
	m_hPipeFd = socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0 );
	if ( m_hPipeFd < 0 )
	{
		AssertMsg( false, "socket creation failed: %s\n", strerror( errno ) );
		return false;
	}
	AssertAs( BEnableOption( m_hPipeFd, SOL_SOCKET, SO_REUSEADDR ), "BCreatePipe - couldn't set SO_REUSEADDR" );
	SendWithoutDelay( m_hPipeFd );

	bool bBound = BBind();
	if ( !bBound && errno == EADDRINUSE )
	{
		m_netadr.port = 0;
		bBound = BBind();
	}
	if ( !bBound )
	{
		AssertMsg( false, "socket bind failed: %s\n", strerror( errno ) );
		return false;
	}

	char rgchAddress[k_cchNetAdrMax];
	m_netadr.SetFromSocket( m_hPipeFd );
	m_netadr.ToString( rgchAddress, sizeof( rgchAddress ) );
	Plat_SetEnvironmentVariable( pchName, rgchAddress );

	const bool bListening = listen( m_hPipeFd, k_cListenBacklog ) == 0;
	AssertMsg( bListening, "socket listen failed: %s\n", strerror( errno ) );
	return bListening;
}

bool CCrossProcessPipe::BBind()
{
	sockaddr_in address;
	m_netadr.ToSockadr( &address );
	return bind( m_hPipeFd, reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ) == 0;
}

bool CCrossProcessPipe::BConnectToPipe( const char *pchName )
{
	if ( !BSetIpPortFromName( pchName ) )
		return false;

	Close();
	const bool bConnected = BConnect();
	if ( !bConnected )
		Close();
	return bConnected;
}

bool CCrossProcessPipe::BConnect()
{
	m_hPipeFd = socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 );
	if ( m_hPipeFd < 0 )
		return false;
	SendWithoutDelay( m_hPipeFd );

	sockaddr_in address;
	m_netadr.ToSockadr( &address );
	if ( connect( m_hPipeFd, reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ) != 0 )
	{
		// After a signal the kernel goes on connecting; the socket becomes writable when it is done.
		pollfd descriptor = { m_hPipeFd, POLLOUT, 0 };
		if ( errno != EINTR || !BPollDescriptors( &descriptor, 1, k_cInfinite ) || descriptor.revents != POLLOUT )
			return false;
	}

	// The default ports lie in the range from which the kernel picks our own. If nobody listens and it picks that very
	// port, the socket connects to itself.
	netadr_t netadrOwn;
	netadrOwn.SetFromSocket( m_hPipeFd );
	return netadrOwn != m_netadr;
}

bool CCrossProcessPipe::Accept( IProcessPipe **ppPipe )
{
	if ( m_hPipeFd < 0 )
	{
		AssertMsgOnce( false, "accept called on uninitialized socket - m_hPipeFd = %d, m_bInit = %s", m_hPipeFd, "false" );
		return false;
	}
	if ( !m_bListening )
	{
		AssertMsgOnce( false, "accept called on a client socket" );
		return false;
	}
	if ( !ppPipe )
	{
		AssertMsgOnce( false, "accept with a null output pointer" );
		return false;
	}

	const int fd = TEMP_FAILURE_RETRY( accept4( m_hPipeFd, NULL, NULL, SOCK_CLOEXEC ) );
	if ( fd < 0 )
	{
		AssertAs( errno == EAGAIN, "invalid fd returned from accept" );
		return false;
	}
	SendWithoutDelay( fd );
	*ppPipe = new CCrossProcessPipe( m_pLocalIPCServer, fd );
	return true;
}

void CCrossProcessPipe::Close()
{
	CSocketPipe::Close();
	m_bListening = false;
}

void CCrossProcessPipe::ReportWriteError( int nErrno )
{
	if ( nErrno == EPIPE )
		AssertMsgOnce( false, "CCrossProcessPipe::BWrite errno=EPIPE (remote end must be closing)" );
	else
		AssertMsgOnce( false, "CCrossProcessPipe::BWrite: %u (%s)", nErrno, strerror( nErrno ) );
}

void CCrossProcessPipe::ReportCutFrame( int, int, int nErrno )
{
	Msg( "CCrossProcessPipe::BWrite wrote too few bytes: %u (%s).  Continuing.\n", nErrno, strerror( nErrno ) );
}

void CCrossProcessPipe::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCrossProcessPipe", this, pchName );
	ValidateBuffers( validator );
}

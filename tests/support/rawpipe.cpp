#include "tests/support/rawpipe.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <string.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace
{
void Require( bool bSuccess, const char *pchWhat )
{
	if ( !bSuccess )
		throw std::system_error( errno, std::generic_category(), pchWhat );
}

void WaitUntilReadable( int fd )
{
	pollfd descriptor = { fd, POLLIN, 0 };
	if ( TEMP_FAILURE_RETRY( poll( &descriptor, 1, 60000 ) ) != 1 )
		throw std::runtime_error( "the other end of the pipe stays silent" );
}

CRawPipe OpenSocket( const std::string &strAddress, int ( *pfnAttach )( int, const sockaddr *, socklen_t ) )
{
	const size_t iColon = strAddress.find( ':' );
	sockaddr_in address = {};
	address.sin_family = AF_INET;
	address.sin_addr.s_addr = inet_addr( strAddress.substr( 0, iColon ).c_str() );
	address.sin_port = htons( std::stoi( strAddress.substr( iColon + 1 ) ) );

	CRawPipe pipe( socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 ) );
	const int nOn = 1;
	setsockopt( pipe.GetDescriptor(), IPPROTO_TCP, TCP_NODELAY, &nOn, sizeof( nOn ) );
	setsockopt( pipe.GetDescriptor(), SOL_SOCKET, SO_REUSEADDR, &nOn, sizeof( nOn ) );
	Require( pfnAttach( pipe.GetDescriptor(), reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ) == 0,
		strAddress.c_str() );
	return pipe;
}
}  // namespace

std::string Word( uint32_t un )
{
	return { char( un ), char( un >> 8 ), char( un >> 16 ), char( un >> 24 ) };
}

uint32_t WordAt( const std::string &strBytes, size_t iByte )
{
	uint32_t un = 0;
	for ( int iShift = 0; iShift < 4; iShift++ )
		un |= uint32_t( uint8_t( strBytes.at( iByte + iShift ) ) ) << 8 * iShift;
	return un;
}

std::string Framed( const std::string &strPayload )
{
	return Word( strPayload.size() ) + strPayload;
}

std::string OwnLoopbackAddress( int nPort )
{
	const in_addr address = { htonl( 0x7F800000 | getpid() ) };
	return inet_ntoa( address ) + ( ':' + std::to_string( nPort ) );
}

CRawPipe CRawPipe::Connect( const std::string &strAddress )
{
	return OpenSocket( strAddress, connect );
}

CRawPipe CRawPipe::Listen( const std::string &strAddress )
{
	CRawPipe pipe = OpenSocket( strAddress, bind );
	Require( listen( pipe.m_fd, 16 ) == 0, "listen" );
	return pipe;
}

CRawPipe CRawPipe::Accept()
{
	WaitUntilReadable( m_fd );
	return CRawPipe( accept4( m_fd, NULL, NULL, SOCK_CLOEXEC ) );
}

CRawPipe::CRawPipe( int fd ) : m_fd( fd )
{
	Require( fd >= 0, "opening a socket" );
}

CRawPipe::CRawPipe( CRawPipe &&other ) : m_fd( std::exchange( other.m_fd, -1 ) ) {}

void CRawPipe::Close()
{
	if ( m_fd >= 0 )
		close( std::exchange( m_fd, -1 ) );
}

void CRawPipe::Write( const std::string &strBytes )
{
	for ( size_t cubSent = 0; cubSent < strBytes.size(); )
	{
		const ssize_t cub = TEMP_FAILURE_RETRY( send( m_fd, &strBytes[cubSent], strBytes.size() - cubSent, MSG_NOSIGNAL ) );
		Require( cub > 0, "send" );
		cubSent += cub;
	}
}

bool CRawPipe::BReadExactly( std::string &strBytes )
{
	for ( size_t cubRead = 0; cubRead < strBytes.size(); )
	{
		WaitUntilReadable( m_fd );
		const ssize_t cub = recv( m_fd, &strBytes[cubRead], strBytes.size() - cubRead, 0 );
		if ( cub <= 0 )
			return false;
		cubRead += cub;
	}
	return true;
}

std::optional< std::string > CRawPipe::Read()
{
	std::string strBytes( 4, '\0' );
	if ( !BReadExactly( strBytes ) )
		return {};
	strBytes.resize( WordAt( strBytes, 0 ) );
	if ( !BReadExactly( strBytes ) )
		return {};
	return strBytes;
}

std::optional< std::string > CRawPipe::Exchange( const std::string &strPayload )
{
	Send( strPayload );
	return Read();
}

#include "common/net/tcpsendqueue.h"

#include "core0/memalloc.h"
#include "core1/validate.h"

#include <algorithm>
#include <cerrno>
#include <sys/socket.h>

int64 CTCPSendQueue::sm_cubOutstandingAllConnections = 0;

namespace
{
// The maximum size of one write. With a fast peer, larger writes could take longer than a frame should.
constexpr size_t k_cubMaxWrite = 1024 * 1024;
constexpr int k_cMaxFramesPerWrite = 1024;

iovec ToIOVec( CTCPSendQueue::Bytes_t bytes )
{
	return { const_cast< uint8 * >( bytes.data() ), bytes.size() };
}

// Returns how many bytes the socket accepted, which may be 0, or a negative number if it has failed.
ssize_t WriteSome( int hSocket, std::span< iovec > pieces )
{
	msghdr message = {};
	message.msg_iov = pieces.data();
	message.msg_iovlen = pieces.size();
	ssize_t cubWritten = sendmsg( hSocket, &message, MSG_NOSIGNAL | MSG_DONTWAIT );
	return cubWritten < 0 && ( errno == EAGAIN || errno == EINTR ) ? 0 : cubWritten;
}
}  // namespace

bool CTCPSendQueue::BSend( int hSocket, Bytes_t header, Bytes_t payload )
{
	iovec rgPieces[] = { ToIOVec( header ), ToIOVec( payload ) };
	ssize_t cubWritten = BHasUnsent() ? 0 : WriteSome( hSocket, rgPieces );
	if ( cubWritten < 0 )
		return false;

	if ( size_t( cubWritten ) < header.size() + payload.size() )
		Enqueue( header, payload, cubWritten );
	else
		Hold( cubWritten );
	return true;
}

bool CTCPSendQueue::BOnWritable( int hSocket )
{
	Hold( 0 );
	if ( !BHasUnsent() )
		return true;

	iovec rgPieces[k_cMaxFramesPerWrite];
	size_t cPieces = 0;
	size_t cubRoom = k_cubMaxWrite;
	for ( const Frame_t &frame : m_queueFrames )
	{
		Bytes_t rest = Bytes_t( frame.m_pubRest, frame.m_cubRest ).subspan( cPieces == 0 ? m_cubHeadWritten : 0 );
		rest = rest.first( std::min( rest.size(), cubRoom ) );
		rgPieces[cPieces++] = ToIOVec( rest );
		cubRoom -= rest.size();
		if ( cubRoom == 0 || cPieces == std::size( rgPieces ) )
			break;
	}

	ssize_t cubWritten = WriteSome( hSocket, { rgPieces, cPieces } );
	if ( cubWritten < 0 )
		return false;
	Consume( cubWritten );
	return true;
}

void CTCPSendQueue::Enqueue( Bytes_t header, Bytes_t payload, size_t cubWritten )
{
	uint32 cubFrame = header.size() + payload.size();
	uint32 cubRest = cubFrame - cubWritten;
	uint8 *pubRest = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cubRest ) );

	size_t cubHeaderWritten = std::min( cubWritten, header.size() );
	header = header.subspan( cubHeaderWritten );
	payload = payload.subspan( cubWritten - cubHeaderWritten );
	std::copy_n( payload.data(), payload.size(), std::copy_n( header.data(), header.size(), pubRest ) );

	m_queueFrames.AddToTail( { pubRest, cubRest, cubFrame } );
	AddOutstanding( cubRest );
}

void CTCPSendQueue::Consume( size_t cubWritten )
{
	AddOutstanding( -int64( cubWritten ) );
	m_cubHeadWritten += cubWritten;
	while ( BHasUnsent() && m_cubHeadWritten >= m_queueFrames.Element( m_queueFrames.Head() ).m_cubRest )
	{
		Frame_t frame = m_queueFrames.PopHead();
		m_cubHeadWritten -= frame.m_cubRest;
		g_pMemAllocTavok->Free( frame.m_pubRest );
		Hold( frame.m_cubFrame );
	}
}

void CTCPSendQueue::Hold( uint32 cubFrame )
{
	AddOutstanding( int64( cubFrame ) - std::exchange( m_cubHeld, cubFrame ) );
}

void CTCPSendQueue::AddOutstanding( int64 cub )
{
	m_cubOutstanding += cub;
	sm_cubOutstandingAllConnections += cub;
}

void CTCPSendQueue::Clear()
{
	while ( BHasUnsent() )
		g_pMemAllocTavok->Free( m_queueFrames.PopHead().m_pubRest );
	m_cubHeadWritten = 0;
	m_cubHeld = 0;
	AddOutstanding( -m_cubOutstanding );
}

void CTCPSendQueue::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CTCPSendQueue", this, pchName );
	ValidateOwned( m_queueFrames );
	for ( const Frame_t &frame : m_queueFrames )
		validator.ClaimMemory( frame.m_pubRest );
}

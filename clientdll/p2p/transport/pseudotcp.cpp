/*
 * Wraps a libnice PseudoTcpSocket, reached through the table of library functions, in a C++ class.
 * Calls go straight down to the library, and three static functions bring its callbacks back up to
 * the IPseudoTcpNotify that was given as user data. Failures of sending and receiving come out as
 * 0 bytes.
 */
#include "clientdll/p2p/transport/pseudotcp.h"

#include "clientdll/p2p/transport/libnice.h"

namespace
{
// OnWritePacket casts one enum to the other, so the values must agree.
static_assert(
	int( IPseudoTcpNotify::k_EWriteResultWritten ) == WR_SUCCESS && int( IPseudoTcpNotify::k_EWriteResultFailed ) == WR_FAIL );

void OnOpened( PseudoTcpSocket *, gpointer pvNotify )
{
	static_cast< IPseudoTcpNotify * >( pvNotify )->OnPseudoTcpOpen();
}

void OnClosed( PseudoTcpSocket *, guint32, gpointer pvNotify )
{
	static_cast< IPseudoTcpNotify * >( pvNotify )->OnPseudoTcpClosed();
}

PseudoTcpWriteResult OnWritePacket( PseudoTcpSocket *, const gchar *pchSegment, guint32 cubSegment, gpointer pvNotify )
{
	const std::span segment( reinterpret_cast< const uint8 * >( pchSegment ), cubSegment );
	return PseudoTcpWriteResult( static_cast< IPseudoTcpNotify * >( pvNotify )->WritePseudoTcpPacket( segment ) );
}
}  // namespace

std::unique_ptr< CPseudoTcp > CPseudoTcp::Create( IPseudoTcpNotify &notify, int cubOverhead )
{
	const LibNice_t *pNice = GetLibNice();
	return std::unique_ptr< CPseudoTcp >( pNice ? new CPseudoTcp( *pNice, notify, cubOverhead ) : NULL );
}

CPseudoTcp::CPseudoTcp( const LibNice_t &nice, IPseudoTcpNotify &notify, int cubOverhead ) : m_nice( nice )
{
	// The two empty entries are the readable and writable callbacks. The owner finds out by
	// calling Recv and Send.
	PseudoTcpCallbacks callbacks = { &notify, OnOpened, nullptr, nullptr, OnClosed, OnWritePacket };
	// Both ends must use the same conversation number, or they reject each other's segments.
	// "no-delay" has to start as the opposite of m_bHoldsBack.
	m_pSocket = static_cast< PseudoTcpSocket * >( m_nice.g_object_new( m_nice.pseudo_tcp_socket_get_type(), "conversation", 0u,
		"callbacks", &callbacks, "support-fin-ack", FALSE, "no-delay", FALSE, nullptr ) );
	// With an overhead of 1, for example, the stream is told 1299 instead of 1300.
	m_nice.pseudo_tcp_socket_notify_mtu( m_pSocket, k_cubMaxPacket - cubOverhead );
}

CPseudoTcp::~CPseudoTcp()
{
	m_nice.g_object_unref( m_pSocket );
}

void CPseudoTcp::Connect()
{
	m_nice.pseudo_tcp_socket_connect( m_pSocket );
}

bool CPseudoTcp::NotifyPacket( std::span< const uint8 > segment )
{
	return m_nice.pseudo_tcp_socket_notify_packet(
		m_pSocket, reinterpret_cast< const gchar * >( segment.data() ), segment.size() );
}

void CPseudoTcp::NotifyClock()
{
	m_nice.pseudo_tcp_socket_notify_clock( m_pSocket );
}

uint32 CPseudoTcp::Send( std::span< const uint8 > data, bool bMoreToCome )
{
	// The property is set just when the wish changes. The last piece of a burst turns "no-delay"
	// on, so a part-filled segment need not wait for an acknowledgement.
	if ( m_bHoldsBack != bMoreToCome )
	{
		m_bHoldsBack = bMoreToCome;
		m_nice.g_object_set( m_pSocket, "no-delay", gboolean( !bMoreToCome ), nullptr );
	}
	return std::max(
		m_nice.pseudo_tcp_socket_send( m_pSocket, reinterpret_cast< const char * >( data.data() ), data.size() ), 0 );
}

uint32 CPseudoTcp::Recv( std::span< uint8 > dest )
{
	// Having nothing to read gives -1 in libnice, which becomes 0 here.
	return std::max( m_nice.pseudo_tcp_socket_recv( m_pSocket, reinterpret_cast< char * >( dest.data() ), dest.size() ), 0 );
}

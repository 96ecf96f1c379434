/*
 * Sends UDP datagrams on the owner's thread and receives them on a shared socket thread, with a
 * queue between the two. On the socket thread, BReceive checks the datagram's marker, joins split
 * messages, stamps the time and sender, and queues the result. On the owner's thread,
 * DispatchMessages takes messages out and offers each to the linked list of handlers until one
 * accepts it. Only the queue is shared under m_mutex; the handler list and the send buffer have no
 * lock and belong to the owner's thread. Nothing is received until the socket is registered, which
 * the first send also does.
 */
#include "common/net/socket.h"

#include "common/net/socketthread.h"
#include "core0/strtools.h"
#include "core1/validate.h"
#include "public/servertime.h"

#include <fcntl.h>
#include <mutex>
#include <netinet/in.h>
#include <unistd.h>

namespace
{
// The budget is checked only between messages, so a slow handler can exceed it.
constexpr uint64 k_cMicroSecDispatch = 20000;

// Never returns descriptor 0. The system would assign it if the host process has closed its standard input, and other
// code may still read or close it as such.
int CreateSocket()
{
	// Non-blocking, because one thread receives for all sockets and must not wait in recvfrom for
	// one of them.
	int hSocket = socket( AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_UDP );
	if ( hSocket != STDIN_FILENO )
		return hSocket;

	// Takes the lowest free descriptor from 3 on, so it avoids standard output and error too. The
	// copy needs its own close-on-exec flag but shares the non-blocking mode. If this fails, the
	// result is -1, which is INVALID_SOCKET.
	int hMoved = fcntl( hSocket, F_DUPFD_CLOEXEC, STDERR_FILENO + 1 );
	close( hSocket );
	return hMoved;
}

// Without this option the system refuses to send to a broadcast address.
bool BAllowBroadcasts( int hSocket )
{
	int nOn = 1;
	return setsockopt( hSocket, SOL_SOCKET, SO_BROADCAST, &nOn, sizeof( nOn ) ) == 0;
}

bool BBind( int hSocket, uint16 usPort )
{
	sockaddr_in adrAny;
	netadr_t( INADDR_ANY, usPort ).ToSockadr( &adrAny );
	return bind( hSocket, reinterpret_cast< sockaddr * >( &adrAny ), sizeof( adrAny ) ) == 0;
}

int OpenSocket( int nPort )
{
	int hSocket = CreateSocket();
	if ( hSocket == INVALID_SOCKET )
		return INVALID_SOCKET;
	// A socket with port -1 or 0 stays unbound here; the system binds it at the first sendto.
	if ( BAllowBroadcasts( hSocket ) && ( nPort == -1 || nPort == 0 || BBind( hSocket, nPort ) ) )
		return hSocket;

	close( hSocket );
	return INVALID_SOCKET;
}
}  // namespace

CMsgHandler::CMsgHandler( int nMatchType, const void *pKey ) : m_nMatchType( nMatchType )
{
	if ( nMatchType == k_EMsgMatchByte )
		m_ubKey = *static_cast< const uint8 * >( pKey );
	else if ( nMatchType == k_EMsgMatchString )
		m_strKey = static_cast< const char * >( pKey );
}

bool CMsgHandler::BHandleMessage( const netadr_t &adrFrom, CMsgBuffer *pMsg )
{
	// BMatches reads the key from the message. Restoring the position lets Process read from the
	// start, key included.
	pMsg->PushReadPosition();
	bool bMatches = BMatches( pMsg );
	pMsg->PopReadPosition();
	return bMatches && Process( adrFrom, pMsg );
}

bool CMsgHandler::BMatches( CMsgBuffer *pMsg ) const
{
	if ( m_nMatchType == k_EMsgMatchByte )
		return pMsg->ReadByte() == m_ubKey;
	if ( m_nMatchType != k_EMsgMatchString )
		return true;

	const char *pchLeading = pMsg->ReadString();
	// A message that begins with an empty string matches no string handler.
	return pchLeading[0] && Q_stricmp( pchLeading, m_strKey.Get() ) == 0;
}

DEFINE_VALIDATE( CMsgHandler, m_strKey )

CSocket::CSocket( const char *pszName, int nPort )
	: m_pszName( pszName ), m_hSocket( OpenSocket( nPort ) ), m_SendBuffer( pszName )
{}

CSocket::~CSocket()
{
	// Must come before close: the system may give the descriptor's number to another file at once,
	// and the socket thread would then read from that.
	if ( m_bRegistered )
		CSocketThread::Instance().RemoveSocket( this );
	if ( BValid() )
	{
		shutdown( m_hSocket, SHUT_RDWR );
		close( m_hSocket );
	}
	while ( m_pMsgHandlers )
		delete std::exchange( m_pMsgHandlers, m_pMsgHandlers->GetNext() );
}

const netadr_t &CSocket::GetLocalAddress()
{
	// The address is kept from the first call on. If that comes before an unbound socket's first
	// send, port 0 stays cached.
	if ( !m_adrLocal )
		m_adrLocal.emplace().SetFromSocket( m_hSocket );
	return *m_adrLocal;
}

void CSocket::RegisterWithSocketThread()
{
	// If AddSocket fails, m_bRegistered stays false and the next send tries again.
	if ( !m_bRegistered && BValid() )
		m_bRegistered = CSocketThread::Instance().AddSocket( this );
}

int CSocket::SendMessage( const netadr_t &adrTo, CMsgBuffer *pMsg )
{
	// Registered before sending, so that a quick reply finds the thread already receiving.
	RegisterWithSocketThread();
	if ( !BValid() )
		return 0;

	sockaddr_in sockAdrTo;
	adrTo.ToSockadr( &sockAdrTo );
	const CMsgBuffer &msg = pMsg ? *pMsg : m_SendBuffer;
	ssize_t cubSent = sendto( m_hSocket, msg.GetData(), msg.GetCurSize(), MSG_NOSIGNAL,
		reinterpret_cast< sockaddr * >( &sockAdrTo ), sizeof( sockAdrTo ) );
	// An error (-1) becomes 0. The send buffer is not cleared here, so its contents remain for the
	// next message.
	return cubSent == msg.GetCurSize() ? cubSent : 0;
}

int CSocket::SendBroadcast( uint16 nPort, CMsgBuffer *pMsg )
{
	return SendMessage( netadr_t( INADDR_BROADCAST, nPort ), pMsg );
}

// Returns true even if the datagram was dropped, since more may be waiting.
bool CSocket::BReceive( double flTime )
{
	// The buffer has one byte more than is allowed, to detect a datagram that is too long.
	uint8 rgubDatagram[k_cubMaxDatagram + 1];
	sockaddr sockAdrFrom;
	socklen_t cubAdr = sizeof( sockAdrFrom );
	ssize_t cubDatagram = recvfrom( m_hSocket, rgubDatagram, sizeof( rgubDatagram ), 0, &sockAdrFrom, &cubAdr );
	if ( cubDatagram < 0 )
		return false;

	netadr_t adrFrom;
	auto pMessage = std::make_unique< CMsgBuffer >();
	if ( !adrFrom.SetFromSockadr( &sockAdrFrom ) ||
		!BReadMessage( { rgubDatagram, size_t( cubDatagram ) }, adrFrom, pMessage.get() ) )
		return true;

	pMessage->SetTime( flTime );
	pMessage->SetNetAddress( adrFrom );
	std::lock_guard lock( m_mutex );
	// When the queue is full, the new message is dropped and the older ones keep their places.
	if ( m_queueMessages.Count() < k_cMaxQueuedMessages )
		m_queueMessages.AddToTail( std::move( pMessage ) );
	return true;
}

// Returns false if the datagram is invalid, or is a part of a message that is not complete yet.
bool CSocket::BReadMessage( std::span< const uint8 > datagram, const netadr_t &adrFrom, CMsgBuffer *pMessage )
{
	int32 nMarker;
	if ( datagram.size() < sizeof( nMarker ) || datagram.size() > k_cubMaxDatagram )
		return false;

	memcpy( &nMarker, datagram.data(), sizeof( nMarker ) );
	// A split datagram goes to the joiner with its marker, but a single one is stored without it:
	// 10 bytes received give a message of 6.
	if ( nMarker != k_nMarkerSingle )
		return nMarker == k_nMarkerSplit && m_joiner.BAddPart( datagram, adrFrom, pMessage );

	pMessage->WriteBuf( datagram.size() - sizeof( nMarker ), datagram.data() + sizeof( nMarker ) );
	return true;
}

void CSocket::AddMsgHandler( CMsgHandler *pHandler )
{
	// The old head becomes the new handler's successor, so the latest handler is asked first.
	pHandler->SetNext( std::exchange( m_pMsgHandlers, pHandler ) );
	pHandler->SetSocket( this );
}

void CSocket::RemoveMsgHandler( CMsgHandler *pHandler )
{
	if ( !pHandler )
		return;
	if ( pHandler == m_pMsgHandlers )
	{
		m_pMsgHandlers = pHandler->GetNext();
		return;
	}

	for ( CMsgHandler *pBefore = m_pMsgHandlers; pBefore; pBefore = pBefore->GetNext() )
	{
		if ( pBefore->GetNext() == pHandler )
		{
			pBefore->SetNext( pHandler->GetNext() );
			pHandler->SetNext( NULL );
			return;
		}
	}
}

// Holds the lock only to move one pointer, so handlers run without it and the socket thread can go
// on queueing.
std::unique_ptr< CMsgBuffer > CSocket::TakeMessage()
{
	std::lock_guard lock( m_mutex );
	return m_queueMessages.IsEmpty() ? NULL : m_queueMessages.PopHead();
}

bool CSocket::DispatchMessages()
{
	CCycleTimer budget;
	budget.MarkStart();
	budget.SetBudgetMicroSeconds( k_cMicroSecDispatch );
	while ( !budget.BBudgetExhausted() )
	{
		const std::unique_ptr< CMsgBuffer > pMessage = TakeMessage();
		// True means that the queue was found empty; false means only that the time was used up.
		if ( !pMessage )
			return true;

		for ( CMsgHandler *pHandler = m_pMsgHandlers; pHandler; pHandler = pHandler->GetNext() )
		{
			// Each handler gets its own copy, because one may read the message and then return false.
			CMsgBuffer unread = *pMessage;
			if ( pHandler->BHandleMessage( pMessage->GetNetAddress(), &unread ) )
				break;
		}
	}
	return false;
}

double CSocket::GetSocketThreadTime()
{
	return CSocketThread::Instance().GetLoopStartTime();
}

void CSocket::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CSocket", this, pchName );
	for ( CMsgHandler *pHandler = m_pMsgHandlers; pHandler; pHandler = pHandler->GetNext() )
	{
		validator.ClaimMemory( pHandler );
		pHandler->Validate( validator, "handler" );
	}

	// The thread stays locked to the end. Otherwise a new message could get memory that the joiner has just freed.
	CSocketThread &thread = CSocketThread::Instance();
	// This lock comes before m_mutex, the same order as when a message is received. The reverse
	// order could deadlock.
	thread.Lock();
	m_joiner.Validate( validator, m_pszName );

	std::lock_guard lock( m_mutex );
	ValidateOwned( m_queueMessages );
	for ( const auto &pMessage : m_queueMessages )
		validator.ClaimMemory( pMessage.get() );
	thread.Unlock();
}

void CSocket::ValidateStatics( CValidator &validator )
{
	CSocketThread &thread = CSocketThread::Instance();
	validator.ClaimMemory( &thread );
	thread.Validate( validator, "CSocket Globals" );
}

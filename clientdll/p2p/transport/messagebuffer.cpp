/*
 * Queues whole messages from datagrams and from pieces of the stream, and hands them out in order
 * of arrival. Both inputs end in Append, which expects its caller to hold m_mutex. It charges each
 * message's size plus a fixed overhead to m_cubUnread, and GetMessage takes the same sum off
 * again.
 */
#include "clientdll/p2p/transport/messagebuffer.h"

#include <atomic>
#include <mutex>
#include <stdio.h>

void CLengthPrefixedMessageBuffer::Append( const char *pchFunction, CUtlVector< uint8 > vecMessage )
{
	// The holder has probably forgotten to read.
	static std::atomic< bool > s_bTold = false;
	const uint64 cubMessage = vecMessage.Count();
	if ( m_cubUnread + cubMessage > k_cubMaxUnread && !s_bTold.exchange( true ) )
		printf( "CLengthPrefixedMessageBuffer::%s is huge! (%llu, %llu)\n", pchFunction, m_cubUnread, cubMessage );

	m_cubUnread += cubMessage + k_cubPerWaitingMessage;
	m_queueMessages.AddToTail( std::move( vecMessage ) );
}

void CLengthPrefixedMessageBuffer::AddDatagram( std::span< const uint8 > datagram )
{
	// Copied before the lock is taken, so that readers do not wait for it.
	CUtlVector< uint8 > vecMessage;
	vecMessage.SetFromArray( datagram.data(), datagram.size() );

	std::lock_guard lock( m_mutex );
	if ( m_cubUnread < k_cubMaxUnread )
		Append( "AddDatagram", std::move( vecMessage ) );
}

bool CLengthPrefixedMessageBuffer::AddBytes( std::span< const uint8 > bytes )
{
	std::lock_guard lock( m_mutex );
	for ( ;; )
	{
		for ( ; m_cubPrefixRead < k_cubPrefix; m_cubPrefixRead++ )
		{
			if ( bytes.empty() )
				return true;
			m_cubMessage = m_cubMessage << 8 | bytes.front();
			bytes = bytes.subspan( 1 );
		}
		// Tested before any memory is reserved for the message. The prefix stays as read, so later
		// calls fail too.
		if ( m_cubMessage > k_cubMaxMessage )
			return false;

		// With a length of 5 and 3 bytes at hand, all 3 are kept and the next call takes 2. A
		// length of 0 queues an empty message.
		const size_t cubTaken = std::min< size_t >( bytes.size(), m_cubMessage - m_vecPartial.Count() );
		m_vecPartial.EnsureCapacity( m_cubMessage );
		m_vecPartial.AddCountToTail( cubTaken, bytes.data() );
		bytes = bytes.subspan( cubTaken );
		if ( uint32( m_vecPartial.Count() ) < m_cubMessage )
			return true;

		Append( "AddBytes", std::move( m_vecPartial ) );
		m_cubPrefixRead = m_cubMessage = 0;
	}
}

uint64 CLengthPrefixedMessageBuffer::GetUnread() const
{
	std::lock_guard lock( m_mutex );
	return m_cubUnread;
}

bool CLengthPrefixedMessageBuffer::BHasMessage() const
{
	std::lock_guard lock( m_mutex );
	return !m_queueMessages.IsEmpty();
}

uint32 CLengthPrefixedMessageBuffer::GetNextMessageSize() const
{
	std::lock_guard lock( m_mutex );
	// An empty message gives 0 too; BHasMessage tells the difference.
	return m_queueMessages.IsEmpty() ? 0 : m_queueMessages.Element( m_queueMessages.Head() ).Count();
}

bool CLengthPrefixedMessageBuffer::GetMessage( CUtlVector< uint8 > *pvecMessage )
{
	std::lock_guard lock( m_mutex );
	if ( m_queueMessages.IsEmpty() )
		return false;

	*pvecMessage = m_queueMessages.PopHead();
	m_cubUnread -= pvecMessage->Count() + k_cubPerWaitingMessage;
	return true;
}

#include "clientdll/p2p/transport/messagebuffer.h"

#include <mutex>
#include <stdio.h>

// Above this a holder has probably forgotten to read. It is told, but nothing is refused.
static constexpr uint64 k_cubHuge = 10 * 1024 * 1024;

void CLengthPrefixedMessageBuffer::CountBytes( const char *pchFunction, size_t cubAdded )
{
	if ( m_cubHeld + cubAdded > k_cubHuge )
		printf( "CLengthPrefixedMessageBuffer::%s is huge! (%llu, %llu)\n", pchFunction, m_cubHeld, uint64( cubAdded ) );
	m_cubHeld += cubAdded;
}

void CLengthPrefixedMessageBuffer::AddDatagram( std::span< const uint8 > datagram )
{
	CUtlVector< uint8 > vecMessage;
	vecMessage.SetFromArray( datagram.data(), datagram.size() );

	std::lock_guard lock( m_mutex );
	CountBytes( "AddDatagram", datagram.size() );
	m_queueMessages.AddToTail( std::move( vecMessage ) );
}

bool CLengthPrefixedMessageBuffer::AddBytes( std::span< const uint8 > bytes )
{
	std::lock_guard lock( m_mutex );
	CountBytes( "AddBytes", bytes.size() );
	for ( ;; )
	{
		for ( ; m_cubPrefixRead < k_cubPrefix; m_cubPrefixRead++ )
		{
			if ( bytes.empty() )
				return true;
			m_cubMessage = m_cubMessage << 8 | bytes.front();
			bytes = bytes.subspan( 1 );
		}
		if ( m_cubMessage > k_cubMaxMessage )
			return false;

		const size_t cubTaken = std::min< size_t >( bytes.size(), m_cubMessage - m_vecPartial.Count() );
		m_vecPartial.EnsureCapacity( m_cubMessage );
		m_vecPartial.AddCountToTail( cubTaken, bytes.data() );
		bytes = bytes.subspan( cubTaken );
		if ( uint32( m_vecPartial.Count() ) < m_cubMessage )
			return true;

		m_queueMessages.AddToTail( std::move( m_vecPartial ) );
		m_cubHeld -= k_cubPrefix;
		m_cubPrefixRead = m_cubMessage = 0;
	}
}

bool CLengthPrefixedMessageBuffer::BHasMessage() const
{
	std::lock_guard lock( m_mutex );
	return !m_queueMessages.IsEmpty();
}

uint32 CLengthPrefixedMessageBuffer::GetNextMessageSize() const
{
	std::lock_guard lock( m_mutex );
	return m_queueMessages.IsEmpty() ? 0 : m_queueMessages.Element( m_queueMessages.Head() ).Count();
}

bool CLengthPrefixedMessageBuffer::GetMessage( CUtlVector< uint8 > *pvecMessage )
{
	std::lock_guard lock( m_mutex );
	if ( m_queueMessages.IsEmpty() )
		return false;

	*pvecMessage = m_queueMessages.PopHead();
	m_cubHeld -= pvecMessage->Count();
	return true;
}

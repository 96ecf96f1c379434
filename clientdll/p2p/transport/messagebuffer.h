#pragma once

// The messages that a socket has received, oldest first. A datagram is a message as it is; the reliable stream is cut into
// messages by the 4-byte big-endian length in front of each. Any thread may call.

#include "clientdll/p2p/p2psocket.h"
#include "core0/threadtools.h"
#include "core1/utlqueue.h"
#include "public/core1/utlvector.h"

#include <span>

class CLengthPrefixedMessageBuffer
{
public:
	static constexpr uint32 k_cubPrefix = 4;
	static constexpr uint32 k_cubMaxMessage = 1024 * 1025;

	// While this many bytes wait, datagrams are dropped, and the caller of AddBytes makes the stream wait.
	static constexpr uint64 k_cubMaxUnread = 10 * 1024 * 1024;
	uint64 GetUnread() const;

	void AddDatagram( std::span< const uint8 > datagram );

	// Returns false at a length above k_cubMaxMessage. The stream cannot be followed past that, so the caller must end it.
	[[nodiscard]] bool AddBytes( std::span< const uint8 > bytes );

	bool BHasMessage() const;
	uint32 GetNextMessageSize() const;  // 0 if there is none
	bool GetMessage( CUtlVector< uint8 > *pvecMessage );

private:
	void Append( const char *pchFunction, CUtlVector< uint8 > vecMessage );

	mutable CThreadMutex m_mutex;
	CUtlQueue< CUtlVector< uint8 > > m_queueMessages;
	uint64 m_cubUnread = 0;

	// The stream's message that has arrived only in part. Its bytes go straight into the block that the reader will get.
	uint32 m_cubPrefixRead = 0;
	uint32 m_cubMessage = 0;
	CUtlVector< uint8 > m_vecPartial;
};

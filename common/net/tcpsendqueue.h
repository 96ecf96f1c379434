#pragma once

#include "core1/utlqueue.h"

#include <span>

// The frames of one TCP connection on their way into its socket. What the socket takes at once is never copied;
// the rest waits here, in order.
//
// A frame is outstanding while it waits, with the bytes that are left of it. The last one that the socket took
// stays outstanding as a whole, "held", until the socket is next seen writable.
class CTCPSendQueue
{
public:
	using Bytes_t = std::span< const uint8 >;

	CTCPSendQueue() = default;
	~CTCPSendQueue() { Clear(); }
	CTCPSendQueue( const CTCPSendQueue & ) = delete;
	CTCPSendQueue &operator=( const CTCPSendQueue & ) = delete;

	// Both return false if the socket has failed, with the reason in errno. A full socket is not a failure.
	bool BSend( int hSocket, Bytes_t header, Bytes_t payload );
	bool BOnWritable( int hSocket );

	void Clear();

	bool BHasUnsent() const { return !m_queueFrames.IsEmpty(); }
	int GetOutstandingSends() const { return m_queueFrames.Count() + ( m_cubHeld > 0 ); }
	int64 GetOutstandingBytes() const { return m_cubOutstanding; }
	static int64 GetOutstandingBytesOfAll() { return sm_cubOutstandingAllConnections; }

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Frame_t
	{
		uint8 *m_pubRest;  // what the socket did not take when the frame was sent
		uint32 m_cubRest;
		uint32 m_cubFrame;
	};

	void Enqueue( Bytes_t header, Bytes_t payload, size_t cubWritten );
	void Consume( size_t cubWritten );
	void Hold( uint32 cubFrame );
	void AddOutstanding( int64 cub );

	static int64 sm_cubOutstandingAllConnections;

	CUtlQueue< Frame_t > m_queueFrames;
	uint32 m_cubHeadWritten = 0;  // of the first frame's rest
	uint32 m_cubHeld = 0;
	int64 m_cubOutstanding = 0;
};

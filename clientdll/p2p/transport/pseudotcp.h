#pragma once

// A reliable byte stream over packets that may be lost: libnice's pseudo-TCP. It has no socket, thread or lock of its own.
// Its owner hands it the segments that arrive, puts the ones it writes on the wire, and calls NotifyClock often.

#include "core0/platform.h"

#include <memory>
#include <span>

struct LibNice_t;
struct _PseudoTcpSocket;

// These calls come from inside the calls of CPseudoTcp, and must not call it again.
class IPseudoTcpNotify
{
public:
	enum EWriteResult
	{
		k_EWriteResultWritten = 0,
		k_EWriteResultFailed = 2,  // aborts the stream
	};

	virtual void OnPseudoTcpOpen() = 0;
	virtual void OnPseudoTcpClosed() = 0;
	virtual EWriteResult WritePseudoTcpPacket( std::span< const uint8 > segment ) = 0;

protected:
	~IPseudoTcpNotify() = default;
};

class CPseudoTcp
{
public:
	// A segment and the bytes that its owner puts around it stay 92 bytes below this size. With the headers of IP and UDP, and
	// the 44 bytes that a relay adds, that makes 1280, which nearly every line carries whole. Some networks lose the fragments
	// of larger packets.
	static constexpr int k_cubMaxPacket = 1300;

	// Returns NULL on a machine without libnice.
	static std::unique_ptr< CPseudoTcp > Create( IPseudoTcpNotify &notify, int cubOverhead );

	// Sends nothing and notifies nobody.
	~CPseudoTcp();
	CPseudoTcp( const CPseudoTcp & ) = delete;
	CPseudoTcp &operator=( const CPseudoTcp & ) = delete;

	// Either end may connect, or both. It does nothing once the handshake has begun.
	void Connect();

	// Returns false if the segment is rejected.
	[[nodiscard]] bool NotifyPacket( std::span< const uint8 > segment );

	// Sends the acknowledgements and repetitions that are due.
	void NotifyClock();

	// Each returns the number of bytes taken or delivered, which may be 0. With bMoreToCome, a segment that is not full
	// is held back while earlier data is unacknowledged.
	[[nodiscard]] uint32 Send( std::span< const uint8 > data, bool bMoreToCome );
	[[nodiscard]] uint32 Recv( std::span< uint8 > dest );

private:
	CPseudoTcp( const LibNice_t &nice, IPseudoTcpNotify &notify, int cubOverhead );

	const LibNice_t &m_nice;
	_PseudoTcpSocket *m_pSocket;
	bool m_bHoldsBack = true;
};

#pragma once

#include "common/net/nettypes.h"
#include "core1/netadr.h"

class IUDPSocketCallback : public ISocketOwnerCallback
{
public:
	// Called for each datagram, which may be empty. The bytes are valid only during the call.
	virtual void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) = 0;
	virtual void OnFatalUDPError( int hSocket, int nError ) = 0;

protected:
	~IUDPSocketCallback() = default;
};

// Sends and receives datagrams on a socket descriptor, and counts them in g_UDPConnectionStats. No function blocks.
class CUDPSocket
{
public:
	// A longer datagram is truncated to this size.
	static constexpr int k_cubRecvBuffer = 2048;

	CUDPSocket() = delete;

	// Any thread may call this. A failure is logged.
	static bool BSendTo( int hSocket, const netadr_t &adrTo, const void *pubPkt, int cubPkt );

	// Like BSendTo, and always frees pubPkt with g_pMemAllocTavok. bIOCP has no effect on Linux.
	static bool BSend( int hSocket, bool bIOCP, const netadr_t *pAdrTo, void *pubPkt, int cubPkt );

	// Passes datagrams to pCallback until the socket is empty or cMaxPackets have been read. Returns false if there was
	// neither a datagram nor an error.
	static bool BReceivePackets( int hSocket, IUDPSocketCallback *pCallback, int cMaxPackets = INT32_MAX );

	static bool BIsReadable( int hSocket );

	// Tells what a socket of any kind is ready for. Each pointer may be NULL. *pbError means urgent data. A socket that
	// has failed is readable and writable, so the next call on it returns the error. Returns true if any of the three
	// is true.
	static bool BSelect( int hSocket, bool *pbRead, bool *pbWrite, bool *pbError );
};

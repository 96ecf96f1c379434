#pragma once

#include "common/net/nettypes.h"
#include "core1/netadr.h"

class IUDPSocketCallback : public ISocketOwnerCallback
{
public:
	// The bytes are good only for the call. There may be none.
	virtual void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) = 0;
	virtual void OnFatalUDPError( int hSocket, int nError ) = 0;

protected:
	~IUDPSocketCallback() = default;
};

// Datagrams over a plain descriptor, counted in g_UDPConnectionStats. Nothing here waits.
class CUDPSocket
{
public:
	// A longer datagram arrives cut to this size.
	static constexpr int k_cubRecvBuffer = 2048;

	CUDPSocket() = delete;

	// For any thread. A failure is logged.
	static bool BSendTo( int hSocket, const netadr_t &adrTo, const void *pubPkt, int cubPkt );

	// The same for a block of g_pMemAllocTavok, which is freed whatever happens. bIOCP means nothing on Linux.
	static bool BSend( int hSocket, bool bIOCP, const netadr_t *pAdrTo, void *pubPkt, int cubPkt );

	// Hands over datagrams until the socket is empty, or cMaxPackets of them. False when there was neither a datagram nor
	// an error.
	static bool BReceivePackets( int hSocket, IUDPSocketCallback *pCallback, int cMaxPackets = INT32_MAX );

	static bool BIsReadable( int hSocket );

	// For any kind of socket; each output may be NULL. One that has failed is readable and writable, so that the
	// next call on it tells why; pbError is urgent data. True when any of the three holds.
	static bool BSelect( int hSocket, bool *pbRead, bool *pbWrite, bool *pbError );
};

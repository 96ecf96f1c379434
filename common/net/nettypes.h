#pragma once

// The types with which an owner describes the connection that it wants from CNet.

#include "public/tavoktypes.h"

enum EConnectionType
{
	k_EConnectionTypeTCP = 1,
	k_EConnectionTypeUDP = 2,
};

enum EConnectionMode
{
	k_EConnectionModeInvalid = 0,
	k_EConnectionModeClient = 1,  // this side connected
	k_EConnectionModeServer = 2,  // this side accepted
};

// The uNetFlags of CNet's connect functions, to be combined.
constexpr uint32 k_uNetFlagNoIOCP = 0x1;             // required: the connection is driven by polling
constexpr uint32 k_uNetFlagBindPortRange = 0x2;      // binds to the first free of 200 ports, from the given one on
constexpr uint32 k_uNetFlagAuthenticate = 0x4;       // not supported by this library: only a server authenticates its peers
constexpr uint32 k_uNetFlagEncrypt = 0x8;            // channel encryption; needs a key callback
constexpr uint32 k_uNetFlagRawStream = 0x10;         // TCP without message frames in either direction, as for HTTP
constexpr uint32 k_uNetFlagRawStreamSend = 0x20;     // TCP without message frames around what is sent
constexpr uint32 k_uNetFlagUnboundSocket = 0x40;     // the system chooses the local address when the socket connects
constexpr uint32 k_uNetFlagRawStreamRecv = 0x80;     // TCP without message frames around what is received
constexpr uint32 k_uNetFlagSSL = 0x100;              // TLS; needs an INetSSLConnectionCallback
constexpr uint32 k_uNetFlagLargeSendBuffer = 0x200;  // a send buffer of "@nTCPLargeSendBufSizeMB"
constexpr uint32 k_uNetFlagGrowingWindow = 0x400;    // for downloads: the system enlarges the receive buffer as needed

// A connection's priority. Reliable UDP tells it to the peer; TCP has no use for it.
enum ENetQOSLevel
{
	eNetQOSLevelLow = 1,
	eNetQOSLevelMedium = 2,
	eNetQOSLevelHigh = 3,
};

// How many connections the process expects. It decides the sizes of socket buffers and memory pools.
enum ENetSizingMode
{
	k_ENetSizingClient = 0,
	k_ENetSizingLarge = 1,
};

constexpr int INVALID_SOCKET = -1;

// The size limit of BAsyncSendDatagram. The limit of BAsyncSend is k_cubMaxExpectedMsgDataSize.
constexpr uint32 k_cubMaxDatagramSize = 1164;

// The size limit of a message on the wire, after encryption has made it longer.
constexpr uint32 k_cubMaxMsgNetworkSize = 12583008;

class CNetConnection;
class COpenSSLCertificate;
class COpenSSLConnection;
class COpenSSLContext;

// The owner of a connection with k_uNetFlagSSL implements this.
class INetSSLConnectionCallback
{
public:
	// Returns the TLS settings. Called once, during CNet::AsyncConnect. The connection takes its own reference.
	virtual COpenSSLContext *GetSSLContext() = 0;

	// Returns whether the peer's certificate is acceptable. Its chain has been verified; the host name has not. Called
	// on a pool thread while the main loop continues.
	virtual bool BVerifyCertificate(
		CNetConnection *pConnection, COpenSSLConnection *pSession, const COpenSSLCertificate *pCertificate ) = 0;

protected:
	~INetSSLConnectionCallback() = default;
};

// For CNet::BAsyncUnbufferedSend: called when the bytes are no longer needed. eResult is k_EResultOK or
// k_EResultIOFailure.
class IUnbufferedSendCallback
{
public:
	virtual void OnUnbufferedSendComplete( HConnection hConnection, EResult eResult, const void *pubData ) = 0;

protected:
	~IUnbufferedSendCallback() = default;
};

// The base of classes that read a socket which several connections share.
class ISocketOwnerCallback
{
protected:
	~ISocketOwnerCallback() = default;
};

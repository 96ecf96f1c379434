#pragma once

// What an owner says about a connection when it asks CNet for one.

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

// The bits of uNetFlags.
constexpr uint32 k_uNetFlagNoIOCP = 0x1;             // driven by polling; every connection needs it
constexpr uint32 k_uNetFlagBindPortRange = 0x2;      // binds to the first free of 200 ports
constexpr uint32 k_uNetFlagAuthenticate = 0x4;       // for servers only
constexpr uint32 k_uNetFlagEncrypt = 0x8;            // channel encryption; needs a key callback
constexpr uint32 k_uNetFlagRawStream = 0x10;         // TCP without frames in either direction
constexpr uint32 k_uNetFlagRawStreamSend = 0x20;     // TCP without frames on the way out
constexpr uint32 k_uNetFlagUnboundSocket = 0x40;     // not bound to the local address before it connects
constexpr uint32 k_uNetFlagRawStreamRecv = 0x80;     // TCP without frames on the way in
constexpr uint32 k_uNetFlagSSL = 0x100;              // TLS; needs an INetSSLConnectionCallback
constexpr uint32 k_uNetFlagLargeSendBuffer = 0x200;  // a send buffer of "@nTCPLargeSendBufSizeMB"
constexpr uint32 k_uNetFlagGrowingWindow = 0x400;    // for downloads: the system sizes the receive buffer as they go

// A connection's priority. Reliable UDP tells it to the peer; TCP has no use for it.
enum ENetQOSLevel
{
	eNetQOSLevelLow = 1,
	eNetQOSLevelMedium = 2,
	eNetQOSLevelHigh = 3,
};

// How many connections the process is laid out for.
enum ENetSizingMode
{
	k_ENetSizingClient = 0,
	k_ENetSizingLarge = 1,
};

constexpr int INVALID_SOCKET = -1;

// The most that an owner may send unreliably; k_cubMaxExpectedMsgDataSize is the limit of reliable sends.
constexpr uint32 k_cubMaxDatagramSize = 1164;

// The largest message that a transport carries, with all that filters have added to it.
constexpr uint32 k_cubMaxMsgNetworkSize = 12583008;

class CNetConnection;
class COpenSSLCertificate;
class COpenSSLConnection;
class COpenSSLContext;

// What the owner of a connection with k_uNetFlagSSL decides.
class INetSSLConnectionCallback
{
public:
	// Asked once, inside the call that connects. The connection takes a reference of its own.
	virtual COpenSSLContext *GetSSLContext() = 0;

	// Whether the peer's certificate will do. Called on a pool thread, while the main loop goes on.
	virtual bool BVerifyCertificate(
		CNetConnection *pConnection, COpenSSLConnection *pSession, const COpenSSLCertificate *pCertificate ) = 0;

protected:
	~INetSSLConnectionCallback() = default;
};

// Hears that the bytes of an unbuffered send are no longer needed: k_EResultOK or k_EResultIOFailure.
class IUnbufferedSendCallback
{
public:
	virtual void OnUnbufferedSendComplete( HConnection hConnection, EResult eResult, const void *pubData ) = 0;

protected:
	~IUnbufferedSendCallback() = default;
};

// Whoever reads a socket that belongs to no single connection.
class ISocketOwnerCallback
{
protected:
	~ISocketOwnerCallback() = default;
};

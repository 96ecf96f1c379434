#pragma once

// Creates sockets, and lists the IPv4 addresses of this machine. An address is a uint32 in host byte order.

#include "common/net/nettypes.h"
#include "core1/netadr.h"

constexpr uint32 k_unLoopbackIP = 0x7F000001;

// Returns a non-blocking socket, or logs the error and returns INVALID_SOCKET. With bBind, the socket is bound to
// pAdrBind, where 127.0.0.1 means any address, and the address that it got is written to pAdrBound. pAdrBound may be
// NULL or equal to pAdrBind.
int CreateBoundSocket( EConnectionType eType, const netadr_t *pAdrBind, uint32 uNetFlags, netadr_t *pAdrBound, bool bBind );
int CreateUnboundSocket( EConnectionType eType, uint32 uNetFlags );
void CloseSocketIfValid( int hSocket );

// The last error of a socket call. nError is an errno value. Logs show GetSocketErrorName, which is the same on every
// platform.
int GetLastSocketError();
const char *GetSocketErrorName( int nError );
bool BIsConnectionResetError( int nError );
bool BIsNotSocketError( int nError );

// Reads the machine's addresses, loopback included, and keeps the first ten. Call it on the main loop, at start.
void RefreshIPThisBox();
int GetIPThisBoxCount();
uint32 GetIPThisBox( int iIP );
bool BIsIPThisBox( uint32 unIP );

// The address under which others reach this machine, and its address in the local network.
// InitPublicAndPrivateIPThisBox sets both to the first listed address that is not 127.0.0.1, unless they are set already.
void InitPublicAndPrivateIPThisBox();
void SetPublicIPThisBox( uint32 unIP );
void SetPrivateIPThisBox( uint32 unIP );
uint32 GetPublicIPThisBox();
uint32 GetPrivateIPThisBox();

// Returns the address from which this machine sends to a host, or 0 if it cannot reach it.
uint32 GetLocalIPTowards( const netadr_t &adrRemote );

// Writes the host name, or the first listed address if the machine has no name. Returns pchName.
char *GetHostNameThisBox( char *pchName, int cchName );

// True only for 127.0.0.1, not for the rest of 127/8.
bool BIsLoopbackIP( uint32 unIP );

// True for an address in 10/8, 172.16/12 or 192.168/16.
bool BIsPrivateIP( uint32 unIP );

// Parses "10.0.0.1". Returns 0 for any other text.
uint32 IPFromString( const char *psz );

// Returns "10.0.0.1" in a temporary text buffer. IPToHostNameOrString does the same here: it looks up no name.
const char *IPToString( uint32 unIP );
const char *IPToHostNameOrString( uint32 unIP );

// Return the address of a host, or 0 if it has none. They block during the DNS look-up;
// CNet::YieldingHostStringToNetAdr does not.
uint32 ResolveHostNameToIP( const char *pszHost );
uint32 IPFromStringOrHostName( const char *psz );

// Returns "10.0.0.1:27015" in a temporary text buffer.
const char *NetAdrToString( const netadr_t &adr );

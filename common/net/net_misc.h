#pragma once

// Sockets, and the IPv4 addresses of this machine. Addresses are numbers in host order.

#include "common/net/nettypes.h"
#include "core1/netadr.h"

constexpr uint32 k_unLoopbackIP = 0x7F000001;

// A non-blocking socket, or INVALID_SOCKET and a line in the log. With bBind it is bound to pAdrBind, where
// 127.0.0.1 stands for any address, and pAdrBound (may be NULL, or pAdrBind) learns the outcome.
int CreateBoundSocket( EConnectionType eType, const netadr_t *pAdrBind, uint32 uNetFlags, netadr_t *pAdrBound, bool bBind );
int CreateUnboundSocket( EConnectionType eType, uint32 uNetFlags );
void CloseSocketIfValid( int hSocket );

// Error numbers are errno's; their names are those that the service's logs use on every platform.
int GetLastSocketError();
const char *GetSocketErrorName( int nError );
bool BIsConnectionResetError( int nError );
bool BIsNotSocketError( int nError );

// Lists the first ten addresses of the machine, loopback included. For the main loop, at start.
void RefreshIPThisBox();
int GetIPThisBoxCount();
uint32 GetIPThisBox( int iIP );
bool BIsIPThisBox( uint32 unIP );

// Each is set once; the first call gives the first listed address to those that are still 0.
void InitPublicAndPrivateIPThisBox();
void SetPublicIPThisBox( uint32 unIP );
void SetPrivateIPThisBox( uint32 unIP );
uint32 GetPublicIPThisBox();
uint32 GetPrivateIPThisBox();

// The first listed address for a machine without a name. Answers pchName.
char *GetHostNameThisBox( char *pchName, int cchName );

// 127.0.0.1, and none of its neighbours.
bool BIsLoopbackIP( uint32 unIP );

// In 10/8, 172.16/12 or 192.168/16.
bool BIsPrivateIP( uint32 unIP );

// 0 unless the text is four numbers with dots between.
uint32 IPFromString( const char *psz );

// The dotted form, in a temporary text buffer.
const char *IPToString( uint32 unIP );
const char *IPToHostNameOrString( uint32 unIP );

// Both block while a name is looked up, and answer 0 for one without an address.
uint32 ResolveHostNameToIP( const char *pszHost );
uint32 IPFromStringOrHostName( const char *psz );

// "10.0.0.1:27015", in a temporary text buffer.
const char *NetAdrToString( const netadr_t &adr );

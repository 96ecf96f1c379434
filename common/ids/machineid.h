#pragma once

// What the service is told about this machine at logon. Only SHA-1 digests leave it.
//
// Except GetMachineID, these are for one thread at a time. pchRoot is a prefix for the system's paths, with which tests
// supply their own files.

#include "core0/platform.h"

class CMachineIDInfo;

// Sets the digests of the machine id, of the Ethernet addresses and, if it is on the kernel's command line, of the root
// file system's UUID. Returns false if there is no eth0 or an address is malformed; do not send the object then.
bool BGetMachineID( CMachineIDInfo *pMachineID, const char *pchRoot = "" );

// Reads the contents of /var/lib/dbus/machine-id, with the newline. If the file cannot be opened, uses what was read
// before. Returns false if that is empty. Any thread may call this.
bool GetMachineID( char *pchOut, int cchOut, const char *pchRoot = "" );

// The two largest Ethernet addresses, so that the order of the interfaces does not matter. The digest covers these
// 16 bytes.
struct MACAddressPair_t
{
	uint64 m_ulLargest = 0;
	uint64 m_ulSecond = 0;
};
static_assert( sizeof( MACAddressPair_t ) == 16 );

enum EReadMACResult
{
	k_EReadMACOK = 0,
	k_EReadMACMalformed = 7,
	k_EReadMACNoInterface = 8,
};

// Reads the address of "eth0", "eth1" and so on, and stores it in the pair if it is one of the two largest.
EReadMACResult ReadEthernetMACAddress( uint32 iInterface, MACAddressPair_t *pPair, const char *pchRoot = "" );

// Returns the 36 characters after "root=UUID=", or NULL. The text is valid until the next call.
const char *GetRootUUIDFromKernelCommandLine( const char *pchRoot = "" );

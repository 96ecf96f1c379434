#pragma once

// What the service is told about this machine at logon. Only SHA-1 digests leave it.
//
// For one thread at a time. pchRoot is put before the system's paths, so that tests can bring files of their own.

#include "core0/platform.h"

class CMachineIDInfo;

// Fills in the digests of the machine id, of the Ethernet addresses and, where the kernel was given one, of the root
// file system's UUID. False when there is no eth0 or an address is malformed; the object is then of no use.
bool BGetMachineID( CMachineIDInfo *pMachineID, const char *pchRoot = "" );

// The system's id of this machine as its file has it, line end included; the last one read when the file cannot be
// opened. False when it is empty. This one may be called from any thread.
bool GetMachineID( char *pchOut, int cchOut, const char *pchRoot = "" );

// The two largest addresses seen, so that the order in which the kernel numbers its interfaces does not matter.
// Its bytes are what is hashed.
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

// Offers the address of eth0, eth1 ... to the pair.
EReadMACResult ReadEthernetMACAddress( uint32 iInterface, MACAddressPair_t *pPair, const char *pchRoot = "" );

// The 36 characters behind "root=UUID=", good until the next call; or NULL.
const char *GetRootUUIDFromKernelCommandLine( const char *pchRoot = "" );

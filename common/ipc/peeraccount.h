#pragma once

// Every account of the machine can connect to a loopback port, or listen there first. This finds out which one did.

#include <optional>
#include <sys/types.h>

// Returns the account that owns the other end of a connected IPv4 TCP socket. Returns nothing if that end is not on this
// machine, has not been accepted yet, or has been closed already.
std::optional< uid_t > GetPeerAccount( int hSocket );

// True for the account of this process and for root. The others may harm it.
bool BIsTrustedAccount( uid_t unAccount );

// True if the other end belongs to a trusted account. The first refusal in a process is printed.
bool BIsPeerTrusted( int hSocket );

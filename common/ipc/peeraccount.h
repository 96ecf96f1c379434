#pragma once

// Every account of the machine can connect to a loopback port. This finds out which one did.

#include <optional>
#include <sys/types.h>

// Returns the account that owns the other end of an accepted IPv4 TCP connection. Returns nothing if that end is not on
// this machine or has been closed already.
std::optional< uid_t > GetPeerAccount( int hSocket );

#pragma once

// What machine this is, and numbers drawn by chance.

#include "core0/platform.h"

// The system's type number (EOSType): -199 on this one.
CORE0_INTERFACE int32 GetOSType();
CORE0_INTERFACE void Test_SetOSType( int32 nOSType );  // for tests; 0 brings the real one back
CORE0_INTERFACE bool Is64BitOS();                      // of the kernel, not of this process

// The name of a system type, such as "linux32". Returns "unknown" for a type that this library cannot run on.
CORE0_INTERFACE const char *GetNameFromOSType( int32 nOSType );

// Returns "linux". The argument exists for callers of the published interface, and has no meaning on this system.
CORE0_INTERFACE const char *GetPlatformName( uint32 unReserved = 0 );

struct CPUInformation_t
{
	int m_cLogicalProcessors;  // that this process may use, at least 1
	int m_cPhysicalProcessors;
};
CORE0_INTERFACE const CPUInformation_t &GetCPUInformation();

CORE0_INTERFACE bool GetLocalHostname( char *pchDest, int cubDest );

// Whether a debugger is attached to this process now.
CORE0_INTERFACE bool Plat_IsInDebugSession();

// Uniform between both limits, limits included. Not for secrets.
CORE0_INTERFACE int WeakRandomInt( int nLow, int nHigh );
CORE0_INTERFACE float WeakRandomFloat( float flLow, float flHigh );

#pragma once

// Facts about the machine and its operating system, and simple random numbers.

#include "core0/platform.h"

// The system's type number (EOSType): -199 on this one.
CORE0_INTERFACE int32 GetOSType();
CORE0_INTERFACE void Test_SetOSType( int32 nOSType );  // for tests; 0 brings the real one back
CORE0_INTERFACE bool Is64BitOS();                      // of the kernel, not of this process

// The name of a system type, such as "linux32". Returns "unknown" for a type that this library cannot run on.
CORE0_INTERFACE const char *GetNameFromOSType( int32 nOSType );

// The platform (EPlatformType) of a system type; 0 for an unknown type. All Windows types count as "win32".
CORE0_INTERFACE int32 GetPlatformFromOS( int32 nOSType );

// Whether a system of the first type runs what was made for the second: the same platform, in that version or a later one.
CORE0_INTERFACE bool OSTypesAreCompatible( int32 nOSType, int32 nOSTypeRequired );

// Writes the kernel's name, release and machine type, cut to the buffer.
CORE0_INTERFACE bool GetOSDetailString( char *pchDest, int cubDest );
CORE0_INTERFACE const char *GetCRunTimeVersion();

// Returns "linux". The argument exists for callers of the published interface, and has no meaning on this system.
CORE0_INTERFACE const char *GetPlatformName( uint32 unReserved = 0 );

struct CPUInformation_t
{
	int m_cLogicalProcessors;  // that this process may use, at least 1
	int m_cPhysicalProcessors;
	int64 m_nSpeedHz;  // 0 if the kernel does not tell
	char m_rgchVendor[13];
	bool m_bFCMOV;
	bool m_bSSE2;
	bool m_bSSE3;
	bool m_bSSSE3;
	bool m_bSSE41;
	bool m_bSSE42;
	bool m_bSSE4a;
};
CORE0_INTERFACE const CPUInformation_t &GetCPUInformation();

// In MiB. Available memory includes the caches that the kernel would give up.
CORE0_INTERFACE int32 GetInstalledRAM();
CORE0_INTERFACE int32 GetAvailableRAM();

CORE0_INTERFACE bool GetLocalHostname( char *pchDest, int cubDest );

// Whether a debugger is attached to this process now.
CORE0_INTERFACE bool Plat_IsInDebugSession();

// Uniform between both limits, limits included. Not for secrets.
CORE0_INTERFACE int WeakRandomInt( int nLow, int nHigh );
CORE0_INTERFACE float WeakRandomFloat( float flLow, float flHigh );

#include "core0/system.h"

#include "core0/kernelfile.h"
#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <cpuid.h>
#include <gnu/libc-version.h>
#include <random>
#include <sched.h>
#include <set>
#include <string>
#include <sys/utsname.h>
#include <tuple>

namespace
{
constexpr int32 k_nOSTypeLinux = -199;

constinit std::atomic< int32 > s_nOSType = k_nOSTypeLinux;

std::minstd_rand &WeakRandomGenerator()
{
	static thread_local std::minstd_rand s_generator( std::random_device{}() );
	return s_generator;
}

// The list of all logical processors in the same core. It is equal for each of them, so it identifies the core.
std::string CoreOfProcessor( int iProcessor )
{
	std::string strNumber = std::to_string( iProcessor );
	std::string strSiblings = ReadKernelFile( "/sys/devices/system/cpu/cpu" + strNumber + "/topology/thread_siblings_list" );
	return strSiblings.empty() ? strNumber : strSiblings;
}

// The number behind "LABEL:" at the start of a line of a kernel file, or 0.
double ReadKernelNumber( const char *pchPath, const std::string &strLabel )
{
	const std::string strContents = '\n' + ReadKernelFile( pchPath );
	const size_t iColon = strContents.find( ':', strContents.find( '\n' + strLabel ) );
	return iColon != strContents.npos ? Q_atof( &strContents[iColon + 1] ) : 0;
}

// Logical and physical processors.
std::pair< int, int > CountProcessors()
{
	cpu_set_t allowed;
	if ( sched_getaffinity( 0, sizeof( allowed ), &allowed ) != 0 )
		return { 1, 1 };

	std::set< std::string > setCores;
	for ( int iProcessor = 0; iProcessor < CPU_SETSIZE; iProcessor++ )
	{
		if ( CPU_ISSET( iProcessor, &allowed ) )
			setCores.insert( CoreOfProcessor( iProcessor ) );
	}
	return { CPU_COUNT( &allowed ), static_cast< int >( setCores.size() ) };
}

CPUInformation_t ReadCPUInformation()
{
	CPUInformation_t cpu = {};
	std::tie( cpu.m_cLogicalProcessors, cpu.m_cPhysicalProcessors ) = CountProcessors();
	cpu.m_nSpeedHz = int64( ReadKernelNumber( "/proc/cpuinfo", "cpu MHz" ) * 1e6 );

	unsigned unHighestLeaf, rgunVendor[3] = {};
	__get_cpuid( 0, &unHighestLeaf, &rgunVendor[0], &rgunVendor[2], &rgunVendor[1] );
	memcpy( cpu.m_rgchVendor, rgunVendor, sizeof( rgunVendor ) );

	__builtin_cpu_init();
	cpu.m_bFCMOV = __builtin_cpu_supports( "cmov" );
	cpu.m_bSSE2 = __builtin_cpu_supports( "sse2" );
	cpu.m_bSSE3 = __builtin_cpu_supports( "sse3" );
	cpu.m_bSSSE3 = __builtin_cpu_supports( "ssse3" );
	cpu.m_bSSE41 = __builtin_cpu_supports( "sse4.1" );
	cpu.m_bSSE42 = __builtin_cpu_supports( "sse4.2" );
	cpu.m_bSSE4a = __builtin_cpu_supports( "sse4a" );
	return cpu;
}
}  // namespace

int32 GetOSType()
{
	return s_nOSType;
}

void Test_SetOSType( int32 nOSType )
{
	s_nOSType = nOSType != 0 ? nOSType : k_nOSTypeLinux;
}

bool Is64BitOS()
{
	utsname names;
	return uname( &names ) == 0 && strstr( names.machine, "64" );
}

const char *GetNameFromOSType( int32 nOSType )
{
	// These types have consecutive numbers, and the last one is k_nOSTypeLinux.
	static constexpr const char *k_rgpchNames[] = { "linux", "linux22", "linux24", "linux26", "linux32" };
	const int64 iName = int64( nOSType ) - k_nOSTypeLinux + std::ssize( k_rgpchNames ) - 1;
	return iName >= 0 && iName < std::ssize( k_rgpchNames ) ? k_rgpchNames[iName] : "unknown";
}

int32 GetPlatformFromOS( int32 nOSType )
{
	// Each platform has a range of numbers that begins with its type "any version", and rises with the version.
	static constexpr struct
	{
		int32 m_nFirstOSType;
		int32 m_nLastOSType;
		int32 m_nPlatform;
	} k_rgRanges[] = { { 0, 99, 1 }, { -203, -103, 3 }, { -102, -2, 4 }, { -300, -300, 5 } };
	for ( const auto &range : k_rgRanges )
	{
		if ( nOSType >= range.m_nFirstOSType && nOSType <= range.m_nLastOSType )
			return range.m_nPlatform;
	}
	return 0;
}

bool OSTypesAreCompatible( int32 nOSType, int32 nOSTypeRequired )
{
	const int32 nPlatform = GetPlatformFromOS( nOSType );
	return nPlatform != 0 && nPlatform == GetPlatformFromOS( nOSTypeRequired ) && nOSType >= nOSTypeRequired;
}

bool GetOSDetailString( char *pchDest, int cubDest )
{
	utsname names;
	if ( uname( &names ) != 0 )
		return false;
	Q_snprintf( pchDest, cubDest, "%s %s %s", names.sysname, names.release, names.machine );
	return true;
}

const char *GetCRunTimeVersion()
{
	return gnu_get_libc_version();
}

const char *GetPlatformName( uint32 )
{
	return "linux";
}

const CPUInformation_t &GetCPUInformation()
{
	static const CPUInformation_t s_information = ReadCPUInformation();
	return s_information;
}

int32 GetInstalledRAM()
{
	return int32( ReadKernelNumber( "/proc/meminfo", "MemTotal" ) / 1024 );
}

int32 GetAvailableRAM()
{
	return int32( ReadKernelNumber( "/proc/meminfo", "MemAvailable" ) / 1024 );
}

bool GetLocalHostname( char *pchDest, int cubDest )
{
	utsname names;
	bool bSuccess = uname( &names ) == 0 && Q_strlen( names.nodename ) < cubDest;
	Q_strncpy( pchDest, bSuccess ? names.nodename : "", cubDest );
	return bSuccess;
}

int WeakRandomInt( int nLow, int nHigh )
{
	return std::uniform_int_distribution< int >( nLow, std::max( nLow, nHigh ) )( WeakRandomGenerator() );
}

float WeakRandomFloat( float flLow, float flHigh )
{
	return std::uniform_real_distribution< float >( flLow, std::max( flLow, flHigh ) )( WeakRandomGenerator() );
}

bool Plat_IsInDebugSession()
{
	return ReadKernelNumber( "/proc/self/status", "TracerPid" ) != 0;
}

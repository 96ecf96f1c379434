#include "core0/system.h"

#include "core0/kernelfile.h"
#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <sched.h>
#include <set>
#include <string>
#include <sys/utsname.h>

namespace
{
constexpr int32 k_nOSTypeLinux = -199;

constinit std::atomic< int32 > s_nOSType = k_nOSTypeLinux;

std::minstd_rand &WeakRandomGenerator()
{
	static thread_local std::minstd_rand s_generator( std::random_device{}() );
	return s_generator;
}

// What the processor has in common with the others of its core: the list of them all.
std::string CoreOfProcessor( int iProcessor )
{
	std::string strNumber = std::to_string( iProcessor );
	std::string strSiblings = ReadKernelFile( "/sys/devices/system/cpu/cpu" + strNumber + "/topology/thread_siblings_list" );
	return strSiblings.empty() ? strNumber : strSiblings;
}

CPUInformation_t CountProcessors()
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

const char *GetPlatformName( uint32 )
{
	return "linux";
}

const CPUInformation_t &GetCPUInformation()
{
	static const CPUInformation_t s_information = CountProcessors();
	return s_information;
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
	constexpr std::string_view k_label = "\nTracerPid:";
	std::string strStatus = ReadKernelFile( "/proc/self/status" );
	size_t iLabel = strStatus.find( k_label );
	return iLabel != strStatus.npos && Q_atoi( &strStatus[iLabel + k_label.size()] ) != 0;
}

#include "core0/system.h"

#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <random>
#include <sched.h>
#include <set>
#include <string>
#include <sys/utsname.h>

namespace
{
constexpr int32 k_nOSTypeLinux = -199;

constinit std::atomic< int32 > s_nOSType = k_nOSTypeLinux;

// What the processor has in common with the others of its core: the list of them all.
std::string CoreOfProcessor( int iProcessor )
{
	std::string strNumber = std::to_string( iProcessor );
	std::ifstream file( "/sys/devices/system/cpu/cpu" + strNumber + "/topology/thread_siblings_list" );
	std::string strSiblings;
	return file >> strSiblings ? strSiblings : strNumber;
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
	static thread_local std::minstd_rand s_generator( std::random_device{}() );
	return std::uniform_int_distribution< int >( nLow, std::max( nLow, nHigh ) )( s_generator );
}

bool Plat_IsInDebugSession()
{
	std::ifstream status( "/proc/self/status" );
	for ( std::string strLine; std::getline( status, strLine ); )
	{
		if ( const char *pchTracer = StringAfterPrefix( strLine.c_str(), "TracerPid:" ) )
			return Q_atoi( pchTracer ) != 0;
	}
	return false;
}

#include "core0/system.h"

#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <random>
#include <sched.h>
#include <set>
#include <stdio.h>
#include <string>
#include <sys/utsname.h>

namespace
{
constexpr int32 k_nOSTypeLinux = -199;

constinit std::atomic< int32 > s_nOSType = k_nOSTypeLinux;

// The beginning of one of the kernel's text files; empty when it cannot be read. No stream does this,
// since a stream's descriptor would be inherited by a program that another thread starts meanwhile.
std::string ReadKernelFile( const std::string &strPath )
{
	FILE *pFile = fopen( strPath.c_str(), "re" );
	if ( !pFile )
		return "";
	char rgchText[4096];
	size_t cch = fread( rgchText, 1, sizeof( rgchText ), pFile );
	fclose( pFile );
	return std::string( rgchText, cch );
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
	constexpr std::string_view k_label = "\nTracerPid:";
	std::string strStatus = ReadKernelFile( "/proc/self/status" );
	size_t iLabel = strStatus.find( k_label );
	return iLabel != strStatus.npos && Q_atoi( &strStatus[iLabel + k_label.size()] ) != 0;
}

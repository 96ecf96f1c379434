/*
 * Compares what the program learns about its machine with the answers of standard tools and /proc,
 * and checks type compatibility, random limits and debugger detection on their own. Checks that
 * emulation would upset come after a skip, so the ones before it still run.
 */
#include "core0/system.h"

#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"

#include <set>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

TEST( System, AgreesWithTheMachinesOwnTools )
{
	const CPUInformation_t &cpu = GetCPUInformation();
	// nproc obeys OpenMP variables, so it gets an empty environment.
	EXPECT_EQ( cpu.m_cLogicalProcessors, std::stoi( OutputOf( "env -i nproc" ) ) );
	EXPECT_GE( cpu.m_cPhysicalProcessors, 1 );
	EXPECT_LE( cpu.m_cPhysicalProcessors, cpu.m_cLogicalProcessors );
	EXPECT_TRUE( cpu.m_bSSE2 );
	// MemTotal is in KB; dividing by 1024 and cutting gives whole MB.
	EXPECT_EQ( GetInstalledRAM(), std::stoi( OutputOf( "awk '/^MemTotal/ { print int( $2 / 1024 ) }' /proc/meminfo" ) ) );
	EXPECT_THAT( GetAvailableRAM(), testing::AllOf( testing::Gt( 0 ), testing::Lt( GetInstalledRAM() ) ) );

	char rgchName[256];
	ASSERT_TRUE( GetLocalHostname( rgchName, sizeof( rgchName ) ) );
	EXPECT_EQ( rgchName + std::string( "\n" ), OutputOf( "uname -n" ) );

	SKIP_IF_EMULATED( "qemu reports a 32-bit machine, and the real uname a 64-bit one" );
	EXPECT_EQ( Is64BitOS(), OutputOf( "uname -m" ) == "x86_64\n" );
	EXPECT_EQ( cpu.m_rgchVendor, OutputOf( "awk '/^vendor_id/ { printf $3; exit }' /proc/cpuinfo" ) );
}

TEST( System, ATypeIsCompatibleWithEarlierOnesOfItsPlatform )
{
	// A type must be of the required platform and not lower: -199 meets -203, -200 misses -199,
	// and -199 fails against -300 although it is higher. -1 does not even match itself.
	const std::tuple< int32, int32, bool > rgCases[] = { { -199, -203, true }, { -199, -199, true }, { -200, -199, false },
		{ -199, -300, false }, { -88, -102, true }, { -102, -199, false }, { 10, 0, true }, { 10, -102, false },
		{ -1, -1, false } };
	for ( const auto &[nOSType, nRequired, bCompatible] : rgCases )
		EXPECT_EQ( OSTypesAreCompatible( nOSType, nRequired ), bCompatible ) << nOSType << " " << nRequired;
}

TEST( System, RandomNumbersIncludeBothLimits )
{
	// With 1000 draws from three values, missing one by chance is practically impossible.
	std::set< int > setDrawn;
	for ( int i = 0; i < 1000; i++ )
		setDrawn.insert( WeakRandomInt( -1, 1 ) );
	EXPECT_THAT( setDrawn, testing::ElementsAre( -1, 0, 1 ) );
}

TEST( System, NoticesADebugger )
{
	SKIP_IF_EMULATED( "qemu has no ptrace" );
	// Being traced sticks to a process, so a child takes it on. It leaves by _exit to skip the
	// test program's own shutdown.
	pid_t pid = fork();
	if ( pid == 0 )
	{
		bool bBefore = Plat_IsInDebugSession();
		ptrace( PTRACE_TRACEME, 0, NULL, NULL );
		_exit( !bBefore && Plat_IsInDebugSession() ? 0 : 1 );
	}
	int nStatus = -1;
	waitpid( pid, &nStatus, 0 );
	EXPECT_EQ( nStatus, 0 );
}

/*
 * Checks which factory answers when an interface name is registered twice, and how modules are
 * found, reference-counted and unloaded. The two registrations are made while statics are
 * initialized, and the counter that a factory returns shows that it ran. The module tests share
 * the process's one loader state and read /proc/self/maps to see whether the module is really
 * gone. Each must therefore give back all its references, or a later test that expects an unmapped
 * module fails.
 */
#include "core1/interface.h"

#include "core0/validator.h"
#include "core1/fileio.h"
#include "tests/programs/counter.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"
#include "tests/support/workingdir.h"

#include <algorithm>
#include <filesystem>

using testing::HasSubstr;

static int s_cOldRequests, s_cNewRequests;
// Statics of one source file are initialized from top to bottom, so s_new registers after s_old
// and is the newest.
static CInterfaceRegistration s_old( []() -> void * { return &++s_cOldRequests; }, "Twice001" );
static CInterfaceRegistration s_new( []() -> void * { return &++s_cNewRequests; }, "Twice001" );

static const std::string k_strModule = BuiltPath( "counter_module.so" );

static bool BModuleIsMapped()
{
	return ReadWholeFile( "/proc/self/maps" ).find( "counter_module.so" ) != std::string::npos;
}

TEST( Interface, TheNewestRegistrationAnswersEveryRequest )
{
	int nReturnCode = -1;
	EXPECT_EQ( CreateInterface( "Twice001", &nReturnCode ), &s_cNewRequests );
	EXPECT_EQ( nReturnCode, 0 );
	EXPECT_EQ( GetOwnModuleFactory()( "Twice001", NULL ), &s_cNewRequests );
	// Two requests ran the newest factory twice, once by CreateInterface and once by the module's
	// own factory.
	EXPECT_EQ( s_cNewRequests, 2 );

	for ( const char *pchUnknown : { "twice001", "Twice00", "", static_cast< const char * >( NULL ) } )
	{
		// The name must match to the letter and in full; the return code may be left out with
		// NULL.
		EXPECT_FALSE( CreateInterface( pchUnknown, &nReturnCode ) || CreateInterface( pchUnknown, NULL ) );
		EXPECT_EQ( nReturnCode, 1 );
	}
}

TEST( Module, StaysUntilEveryLoadAndProbeIsGivenBack )
{
	EXPECT_FALSE( LoadModule( k_strModule.c_str(), k_unLoadModuleProbe ) );
	HModule hModule = LoadModule( k_strModule.c_str() );
	ASSERT_TRUE( hModule );
	EXPECT_EQ( LoadModule( k_strModule.c_str() ), hModule );
	// A probe that finds the module counts as a reference, so two loads and this probe need three
	// unloads below.
	EXPECT_EQ( LoadModule( k_strModule.c_str(), k_unLoadModuleProbe ), hModule );

	for ( int i = 0; i < 3; i++ )
	{
		EXPECT_TRUE( BModuleIsMapped() );
		UnloadModule( hModule );
	}
	EXPECT_FALSE( BModuleIsMapped() );
}

TEST( Module, IsFoundByEverySpellingOfItsName )
{
	CWorkingDir dir;
	std::filesystem::create_directory( "bin" );
	std::filesystem::create_symlink( k_strModule, "bin/linked.so" );

	const std::string k_rgstrNames[] = { dir.Path( "bin/linked" ), "bin/linked.so", "bin\\linked" };
	for ( const std::string &strName : k_rgstrNames )
	{
		HModule hModule = LoadModule( strName.c_str() );
		EXPECT_TRUE( GetModuleFactory( hModule ) ) << strName;
		UnloadModule( hModule );
	}

	// What is not at its path is left to the loader's search.
	HModule hSystem = LoadModule( "elsewhere/libz.so.1" );
	EXPECT_TRUE( hSystem && GetModuleProcAddress( hSystem, "crc32" ) && !GetModuleFactory( hSystem ) );
	UnloadModule( hSystem );

	EXPECT_FALSE( LoadModule( "missing" ) || LoadModule( "missing.so/" ) );
	CSpewCapture spew;
	EXPECT_FALSE( LoadModule( std::string( MAX_UNICODE_PATH_IN_UTF8, 'x' ).c_str() ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "< MAX_UNICODE_PATH_IN_UTF8" ) );
}

TEST( Module, StaysLoadedOnlyForAnInterfaceThatItHas )
{
	HModule hModule = NULL;
	// A dummy address tells an untouched output from a cleared one: a failed load leaves it, a
	// missing interface sets it to null.
	void *pvInterface = &hModule;
	EXPECT_FALSE( LoadModuleInterface( "missing", "Counter001", &hModule, &pvInterface ) );
	EXPECT_EQ( pvInterface, &hModule );
	EXPECT_FALSE( LoadModuleInterface( k_strModule.c_str(), "Twice001", &hModule, &pvInterface ) );
	EXPECT_FALSE( hModule || pvInterface || BModuleIsMapped() );

	ASSERT_TRUE( LoadModuleInterface( k_strModule.c_str(), "Counter001", &hModule, &pvInterface ) );
	EXPECT_EQ( static_cast< ICounter * >( pvInterface )->Next(), 41 );
	for ( bool bValidateModules : { false, true } )
	{
		CValidator validator;
		ValidateLoadedModules( validator, bValidateModules );
		EXPECT_EQ( validator.IsClaimed( pvInterface ), bValidateModules );
	}
	UnloadModule( hModule );
}

TEST( Module, IsLookedAtWithoutAReferenceOnlyWhileAnotherHoldsIt )
{
	EXPECT_FALSE( GetFactoryOfModule( k_strModule.c_str() ) );
	HModule hModule = LoadModule( k_strModule.c_str() );
	EXPECT_EQ( GetLoadedModuleHandle( k_strModule.c_str() ), hModule );
	EXPECT_EQ( GetFactoryOfModule( k_strModule.c_str() ), GetModuleFactory( hModule ) );
	// One unload is enough, so the lookups above took no reference.
	UnloadModule( hModule );
	EXPECT_FALSE( BModuleIsMapped() );

	// NULL stands for the program itself, whose symbols include those of the C library.
	EXPECT_TRUE( GetLoadedModuleHandle( NULL ) && GetModuleProcAddress( NULL, "malloc" ) );
	testing::internal::CaptureStdout();
	EXPECT_FALSE( GetLoadedModuleHandle( "missing.so" ) );
	EXPECT_THAT( testing::internal::GetCapturedStdout(), HasSubstr( "DLOPEN Error:missing.so" ) );
}

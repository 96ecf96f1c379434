#include "bench/compare.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "tests/fixture/world.h"

#include <chrono>
#include <optional>

namespace
{
constexpr int k_cLicensesPerIteration = 10'000;

// Returns the seconds that a function takes.
template < class TFunc >
double Time( TFunc fn )
{
	auto start = std::chrono::steady_clock::now();
	fn();
	return std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count();
}

CClient LogOnWithoutLicenses()
{
	CWorld::Shared().Service( "account collector" );
	CWorld::Shared().Service( "mute 780" );
	CClient client = CClient::Local();
	client.LogOn( "collector" );
	CWorld::Shared().Service( "unmute 780" );
	return client;
}

// The packages come in no order. Lists with different minutes differ in their first license.
CUtlVector< CTavokLicense > MakeLicenses( int cLicenses, int nMinutesUsed )
{
	CUtlVector< CTavokLicense > vecLicenses;
	vecLicenses.SetCount( cLicenses );
	for ( int i = 0; i < cLicenses; i++ )
		vecLicenses[i].m_unPackageID = i * 7919 % 100'003;
	vecLicenses[0].m_nMinutesUsed = nMinutesUsed;
	return vecLicenses;
}

// Times a step on the main loop, for as many lists of cLicenses as make 10,000 licenses. With one list, the time is that
// of the frame.
void TimeWithLicenses( benchmark::State &state, int cLicenses, double ( *pfnStep )( CUser &user, int cLicenses ) )
{
	CClient client = LogOnWithoutLicenses();
	auto OnUser = [&]( auto fn ) { OnEngine( [&] { fn( *GTavokEngine().FindUser( client.GetUser() )->GetCUser() ); } ); };
	OnUser( [&]( CUser &user ) {
		CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( cLicenses, 0 );
		user.SetLicenses( vecLicenses );
	} );

	for ( auto _ : state )
	{
		double flSeconds = 0;
		OnUser( [&]( CUser &user ) {
			for ( int cDone = 0; cDone < k_cLicensesPerIteration; cDone += cLicenses )
				flSeconds += pfnStep( user, cLicenses );
		} );
		state.SetIterationTime( flSeconds );
		client.TakeCallbackIDs();
	}
}

// Compares, stores and announces; SetLicenses ends with BCheckLicensesUpdated.
double ChangeOneLicense( CUser &user, int cLicenses )
{
	CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( cLicenses, user.GetLicenseMinutesUsed( 0 ) + 1 );
	return Time( [&] { user.SetLicenses( vecLicenses ); } );
}

double AskForAppNotOwned( CUser &user, int )
{
	return Time( [&] { benchmark::DoNotOptimize( user.BOwnsAppOrDepot( 480 ) ); } );
}

template < int cLicenses, double ( *pfnStep )( CUser &, int ) >
void WithLicenses( benchmark::State &state )
{
	TimeWithLicenses( state, cLicenses, pfnStep );
}

// Asks without pausing, so that the time holds no sleep of the fixture.
void LogOnAndSpin( CClient &client )
{
	client.BeginLogOn( "collector" );
	while ( client.TakeAll< TavokServersConnected_t >().empty() )
		continue;
}

void StartEngineAndLogOn( benchmark::State &state )
{
	CWorld::Shared().Service( "account collector" );
	for ( auto _ : state )
	{
		std::optional< CClient > client;
		state.SetIterationTime( Time( [&] { LogOnAndSpin( client.emplace( CClient::Local() ) ); } ) );
		client->LogOff();
	}
}

// Connecting, the key exchange and the logon message; most of it is the stand-in's time.
void LogOnAgain( benchmark::State &state )
{
	CWorld::Shared().Service( "account collector" );
	CClient client = CClient::Local();
	for ( auto _ : state )
	{
		state.SetIterationTime( Time( [&] { LogOnAndSpin( client ); } ) );
		client.LogOff();
	}
}
}  // namespace

BENCH_AGAINST( "SetLicenses, 10,000 licenses", WithLicenses< 10'000, ChangeOneLicense >, "10 times 1,000",
	WithLicenses< 1'000, ChangeOneLicense >, 2.0, k_EBenchClockManual );
BENCH_AGAINST( "BOwnsAppOrDepot, 10,000 licenses", WithLicenses< 10'000, AskForAppNotOwned >, "10 times 1,000",
	WithLicenses< 1'000, AskForAppNotOwned >, 2.0, k_EBenchClockManual );
BENCH_AGAINST(
	"CreateLocalUser to logged on", StartEngineAndLogOn, "the logon alone", LogOnAgain, k_flNoAim, k_EBenchClockManual );

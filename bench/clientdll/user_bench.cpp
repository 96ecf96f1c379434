/*
 * Times what an account with thousands of licenses costs the engine's main loop, and how long a
 * logon takes. The license benchmarks log on through LogOnWithoutLicenses, then use OnUser to put
 * made-up licenses, and where needed packages and apps, straight into the engine; Time clocks just
 * the step of interest. Steps on license lists run at two list sizes with equal totals, which
 * shows growth beyond linear. The listing of games and the check of installed apps are held
 * against a fixed duration instead.
 */
#include "bench/compare.h"
#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/apps/info/packageinfocache.h"
#include "clientdll/apps/info/userappinfo.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/settings/deployment.h"
#include "tests/fixture/world.h"

#include <chrono>
#include <functional>
#include <optional>
#include <vector>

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

// The mute covers just the logon. It is lifted before returning, because the world is shared with
// the other benchmarks.
CClient LogOnWithoutLicenses()
{
	CWorld::Shared().Service( "account collector" );
	CWorld::Shared().Service( "mute 780" );
	CClient client = CClient::Local();
	client.LogOn( "collector" );
	CWorld::Shared().Service( "unmute 780" );
	return client;
}

// The apps and packages that a benchmark describes itself stay on the disk; other benchmarks must not meet them.
constexpr uint32 k_unFirstInstalledID = 1'000'000;
// Far enough from the first range: package IDs add at most 100,002 to their base, so those of the
// installed apps end by 1,100,002.
constexpr uint32 k_unFirstOwnedID = 2'000'000;

// The base package, then others from unFirstID up, in no order. Lists with different minutes differ in their first license.
CUtlVector< CTavokLicense > MakeLicenses( int cLicenses, int nMinutesUsed, uint32 unFirstID = 0 )
{
	CUtlVector< CTavokLicense > vecLicenses;
	vecLicenses.SetCount( cLicenses );
	// 7919 and 100,003 are primes, so the remainders do not repeat for fewer than 100,003
	// licenses, and none after the first is 0. Licenses 1, 12 and 13 get 7919, 95,028 and 2944. At
	// 10,000 licenses, the product still fits an int.
	for ( int i = 0; i < cLicenses; i++ )
		vecLicenses[i].m_unPackageID = i == 0 ? 0 : unFirstID + i * 7919 % 100'003;
	vecLicenses[0].m_nMinutesUsed = nMinutesUsed;
	return vecLicenses;
}

// Callers capture their locals by reference and read them afterwards, so this relies on OnEngine
// returning only after the function has run.
void OnUser( const CClient &client, const std::function< void( CUser & ) > &fn )
{
	OnEngine( [&] { fn( *GTavokEngine().FindUser( client.GetUser() )->GetCUser() ); } );
}

// Times a step on the main loop, for as many lists of cLicenses as make 10,000 licenses. With one list, the time is that
// of the frame.
void TimeWithLicenses( benchmark::State &state, int cLicenses, double ( *pfnStep )( CUser &user, int cLicenses ) )
{
	// The starting list has 0 minutes, which gives the first timed change something to differ
	// from.
	CClient client = LogOnWithoutLicenses();
	OnUser( client, [&]( CUser &user ) {
		CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( cLicenses, 0 );
		user.GetLicenses().SetLicenses( vecLicenses );
	} );

	for ( auto _ : state )
	{
		double flSeconds = 0;
		OnUser( client, [&]( CUser &user ) {
			// The step runs once for 10,000 licenses and ten times for 1,000. Only the seconds
			// that it returns are added up, so building its lists is not counted.
			for ( int cDone = 0; cDone < k_cLicensesPerIteration; cDone += cLicenses )
				flSeconds += pfnStep( user, cLicenses );
		} );
		state.SetIterationTime( flSeconds );
		// Drops the callbacks that the steps have caused, so that they do not pile up from one
		// iteration to the next.
		client.TakeCallbackIDs();
	}
}

// Compares, stores and announces; SetLicenses ends with BCheckLicensesUpdated.
double ChangeOneLicense( CUser &user, int cLicenses )
{
	// One more minute than the stored license has, so that the new list always differs in exactly
	// one entry. The same minutes again would leave nothing to store or announce. The list is
	// built before the clock starts.
	CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( cLicenses, user.GetLicenses().GetLicenseMinutesUsed( 0 ) + 1 );
	return Time( [&] { user.GetLicenses().SetLicenses( vecLicenses ); } );
}

// The list's size is not needed here, but the signature has to fit pfnStep. An iteration asks once
// with 10,000 licenses and ten times with 1,000, so a search through the whole list would cost the
// same on both sides.
double AskForAppNotOwned( CUser &user, int )
{
	return Time( [&] { benchmark::DoNotOptimize( user.GetLicenses().BOwnsAppOrDepot( 480 ) ); } );
}

template < int cLicenses, double ( *pfnStep )( CUser &, int ) >
void WithLicenses( benchmark::State &state )
{
	TimeWithLicenses( state, cLicenses, pfnStep );
}

void SetPackage( PackageId_t unPackageID, const char *pchList, std::initializer_list< uint32 > ids )
{
	KeyValues kvPackage( "package" );
	// The ID is both key and value, as in "depotids/1000010". Distinct keys keep the entries from
	// replacing each other.
	for ( uint32 unID : ids )
		kvPackage.SetInt( CFormatBuffer< 32 >( "%s/%u", pchList, unID ).Get(), unID );
	CUtlBuffer buf;
	buf.PutUnsignedInt( 1 );
	kvPackage.WriteAsBinary( buf );
	CPackageInfo *pPackage = GTavokEngine().GetPackageInfoCache().GetPackageInfo( unPackageID, true );
	Assert( pPackage->BReplaceFromBuffer( buf.PeekRemaining(), 5, CSHA() ) );
}

// What a logon does with the installed apps. Each has eight depots, of which the user owns two.
void EvaluateInstalledApps( benchmark::State &state )
{
	constexpr int k_cLicenses = 3'000;
	constexpr uint32 k_cApps = 400;
	CClient client = LogOnWithoutLicenses();
	OnUser( client, []( CUser &user ) {
		// The base package makes the list complete.
		CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( k_cLicenses, 0, k_unFirstInstalledID );
		// License i gets two depots at the start of its own block of ten: license 3 holds
		// 1,000,030 and 1,000,031. With 400 apps, the other 2,600 licenses match no installed app.
		for ( uint32 i = 0; i < k_cLicenses; i++ )
		{
			const uint32 unDepotID = k_unFirstInstalledID + 10 * i;
			SetPackage( vecLicenses[i].m_unPackageID, "depotids", { unDepotID, unDepotID + 1 } );
		}
		const AppId_t nClientApp = g_AppIDClient.GetInt();
		Assert( GTavokEngine().GetAppInfoCache().GetAppData( nClientApp )->BReplaceFromText(
			CUtlStringBuilder( "appinfo { appid %u change_number 5 }", nClientApp ).Get(), 5, CSHA() ) );

		for ( uint32 iApp = 0; iApp < k_cApps; iApp++ )
		{
			// Apps use the same blocks of ten, which leave room for eight depots without overlap.
			// App 3 is 1,000,030 with depots up to 1,000,037, and license 3 covers the first two.
			const AppId_t nAppID = k_unFirstInstalledID + 10 * iApp;
			CUtlStringBuilder strInfo( "appinfo { appid %u change_number 5 depots { ", nAppID );
			for ( uint32 iDepot = 0; iDepot < 8; iDepot++ )
				strInfo.AppendFormat( "%u { config { oslist linux } manifests { public 1100 } } ", nAppID + iDepot );
			strInfo.Append( "} }" );
			Assert( GTavokEngine().GetAppInfoCache().GetAppData( nAppID )->BReplaceFromText( strInfo.Get(), 5, CSHA() ) );
			GTavokEngine().GetApplicationManager().GetOrCreateApplication( nAppID ).ModifyStateFlags(
				k_EAppStateFullyInstalled, k_EAppStateUninstalled, k_EAppUpdateErrorNoError, true );
		}
		// The licenses are set last, when the packages and apps they lead to have been described.
		user.GetLicenses().SetLicenses( vecLicenses );
		Assert( user.GetLicenses().BLicensesComplete() );
		// Keeps downloads from mixing with the check that is timed below.
		user.GetAppManager().SetDownloadingEnabled( false );
	} );

	for ( auto _ : state )
	{
		OnUser(
			client, [&]( CUser &user ) { state.SetIterationTime( Time( [&] { user.GetAppManager().EvaluateAllApps(); } ) ); } );
	}
}

// All of the apps are multiplayer games, and each license holds two of them.
void ListOwnedGames( benchmark::State &state )
{
	constexpr int k_cLicenses = 5'000;
	constexpr int k_cApps = 2 * k_cLicenses;
	CClient client = LogOnWithoutLicenses();
	OnUser( client, []( CUser &user ) {
		CUtlVector< CTavokLicense > vecLicenses = MakeLicenses( k_cLicenses, 0, k_unFirstOwnedID );
		AppId_t nAppID = k_unFirstOwnedID;
		for ( const CTavokLicense &license : vecLicenses )
		{
			for ( int i = 0; i < 2; i++ )
			{
				// The ID is raised before use, so the first app is 2,000,001 and the last
				// 2,010,000. After both passes nAppID is the second app of the pair, which is why
				// the package takes nAppID - 1 and nAppID.
				const CUtlStringBuilder strInfo(
					"appinfo { appid %u change_number 5 common { name Game multiplayer 1 } }", ++nAppID );
				Assert( GTavokEngine().GetAppInfoCache().GetAppData( nAppID )->BReplaceFromText( strInfo.Get(), 5, CSHA() ) );
			}
			SetPackage( license.m_unPackageID, "appids", { nAppID - 1, nAppID } );
		}
		user.GetLicenses().SetLicenses( vecLicenses );
	} );

	// Has room for exactly the expected apps. The count is compared after each call, so that a
	// listing that misses some cannot pass as a fast one.
	std::vector< AppId_t > vecAppIDs( k_cApps );
	for ( auto _ : state )
	{
		OnUser( client, [&]( CUser &user ) {
			int32 cOwned = 0;
			state.SetIterationTime(
				Time( [&] { cOwned = user.GetAppInfo().GetAllOwnedMultiplayerApps( vecAppIDs.data(), k_cApps ); } ) );
			if ( cOwned != k_cApps )
				state.SkipWithError( "the list is not complete" );
		} );
	}
}

// Does no work: it reports 50 ms per iteration, which turns a fixed limit into something to
// compare with.
void FrameLimit( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( 0.050 );
}

// Asks without pausing, so that the time holds no sleep of the fixture.
void LogOnAndSpin( CClient &client )
{
	client.BeginLogOn( "collector" );
	// The loop ends only when the logon has succeeded, so the account must be known to the world
	// first; both callers see to that.
	while ( client.TakeAll< TavokServersConnected_t >().empty() )
		continue;
}

void StartEngineAndLogOn( benchmark::State &state )
{
	CWorld::Shared().Service( "account collector" );
	for ( auto _ : state )
	{
		// The optional lets the client be created inside the timed call and still exist for the
		// untimed logoff. It is destroyed with each iteration, so the next one starts from
		// nothing.
		std::optional< CClient > client;
		state.SetIterationTime( Time( [&] { LogOnAndSpin( client.emplace( CClient::Local() ) ); } ) );
		client->LogOff();
	}
}

// Connecting, the key exchange and the logon message; most of it is the stand-in's time.
void LogOnAgain( benchmark::State &state )
{
	CWorld::Shared().Service( "account collector" );
	// Created once, outside the clock, which is the difference from StartEngineAndLogOn. Logging
	// off, untimed, prepares the next round.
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
	"GetAllOwnedMultiplayerApps, 10,000 apps, 5,000 licenses", ListOwnedGames, "50 ms", FrameLimit, 1.0, k_EBenchClockManual );
BENCH_AGAINST(
	"check of 400 installed apps, 3,000 licenses", EvaluateInstalledApps, "50 ms", FrameLimit, 1.0, k_EBenchClockManual );
BENCH_AGAINST(
	"CreateLocalUser to logged on", StartEngineAndLogOn, "the logon alone", LogOnAgain, k_flNoAim, k_EBenchClockManual );

// Joining the manifests of a build, and reading the app info cache at the start.

#include "bench/compare.h"
#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/depotcollection.h"
#include "clientdll/apps/info/appinfocache.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"

#include "tests/fixture/world.h"

#include <filesystem>
#include <malloc.h>

namespace
{
constexpr int k_cFilesPerIteration = 100'000;
constexpr int k_cApps = 10'000;

// The cache keeps a manifest that has no file, so the iterations read nothing from disk.
DepotInfo_s AddManifest( DepotId_t unDepotID, int iFirstFile, int cFiles )
{
	const DepotInfo_s depot = { unDepotID, GID_t( cFiles ) << 32 | unDepotID };
	CContentManifest *pManifest = new CContentManifest;
	pManifest->SetDepotID( depot.m_unDepotID );
	pManifest->SetManifestGID( depot.m_gidManifest );
	for ( int i = iFirstFile; i < iFirstFile + cFiles; i++ )
		pManifest->AddFile( CFormatBuffer< 64 >( "data\\folder%d\\file%d.bin", i % 100, i ), i, 0, CSHA() );
	Assert( pManifest->BFinalizeManifest( k_nManifestVersion, NULL ) );
	GTavokEngine().GetApplicationManager().AddCachedManifest( pManifest );
	return depot;
}

// What an update does with a build: join it, list its files, and look each of them up.
void JoinAndSearch( const CUtlVector< DepotInfo_s > &vecDepots )
{
	CDepotCollection collection;
	Assert( collection.BInit( NULL, vecDepots, true, NULL ) );
	CUtlVector< const CManifestFileMapping * > vecFiles;
	collection.GetAllFileMappings( &vecFiles );
	for ( const CManifestFileMapping *pFile : vecFiles )
		benchmark::DoNotOptimize( collection.FindFileMapping( pFile ) );
	collection.Shutdown();
}

template < int cFiles >
void JoinCollections( benchmark::State &state )
{
	CWorld::Shared();
	CClient client = CClient::Local();
	CUtlVector< DepotInfo_s > vecDepots;
	OnEngine( [&] {
		vecDepots.AddToTail( AddManifest( 11, 0, cFiles / 2 ) );
		vecDepots.AddToTail( AddManifest( 12, cFiles / 2, cFiles / 2 ) );
	} );

	for ( auto _ : state )
	{
		OnEngine( [&] {
			for ( int cDone = 0; cDone < k_cFilesPerIteration; cDone += cFiles )
				JoinAndSearch( vecDepots );
		} );
	}

	// The engine saves its manifests when it ends.
	CUtlString strFolder;
	CApplicationManager::GetDepotCacheFolder( &strFolder );
	client.Release();
	for ( const DepotInfo_s &depot : vecDepots )
		std::filesystem::remove(
			CUtlStringBuilder( "%s/%u_%llu.manifest", strFolder.Get(), depot.m_unDepotID, depot.m_gidManifest ).Get() );
}
BENCH_AGAINST( "CDepotCollection of 100,000 files", JoinCollections< 100'000 >, "ten of 10,000", JoinCollections< 10'000 >, 2.0 );

void FillCache( CAppInfoCache &cache )
{
	for ( AppId_t nAppID = 1; nAppID <= k_cApps; nAppID++ )
	{
		const CUtlStringBuilder strInfo(
			"appinfo { appid %1$u change_number 5 "
			"common { name \"Game %1$u\" type game gameid %1$u releasestate released } "
			"config { installdir game%1$u launch { 0 { executable bin/game arguments -x } } } "
			"depots { 11 { maxsize 123456789 config { oslist linux } manifests { public 1%1$u23456789012 } } "
			"branches { public { buildid %1$u } } } }",
			nAppID );
		Assert( cache.GetAppData( nAppID )->BReplaceFromText( strInfo.Get(), 5, CSHA() ) );
	}
}

// A start finds an empty heap, so what the last iteration has built is freed outside the timing and given back.
void StartAfresh( benchmark::State &state, const std::function< void() > &fnFree )
{
	state.PauseTiming();
	fnFree();
	malloc_trim( 0 );
	state.ResumeTiming();
}

void StartWithCacheFile( benchmark::State &state )
{
	CWorld::Shared();
	CAppInfoCache cache;
	FillCache( cache );
	CUtlBuffer bufFile;
	cache.WriteToBuffer( bufFile, k_EUniverseDev );
	WriteWholeFile( BasePath( "appcache/appinfo.vdf" ), bufFile.PeekRemaining() );
	CClient::Local();  // an engine fixes the base folder; this one is of another universe, and ignores the file

	for ( auto _ : state )
	{
		StartAfresh( state, [&] { cache.Release(); } );
		cache.SetUniverse( k_EUniverseDev );
		Assert( cache.GetApps().Count() == k_cApps );
	}
	std::filesystem::remove( BasePath( "appcache/appinfo.vdf" ) );
}

void ReadTheSameTrees( benchmark::State &state )
{
	CUtlBuffer bufTrees;
	{
		CAppInfoCache cache;
		FillCache( cache );
		for ( const auto &[nAppID, pApp] : cache.GetApps() )
		{
			for ( EAppInfoSection eSection : { k_EAppInfoSectionCommon, k_EAppInfoSectionConfig, k_EAppInfoSectionDepots } )
				pApp->GetSection( eSection )->WriteAsBinary( bufTrees );
		}
	}

	std::vector< std::unique_ptr< KeyValues > > vecTrees;
	for ( auto _ : state )
	{
		StartAfresh( state, [&] { vecTrees.clear(); } );
		bufTrees.SeekGet( CUtlBuffer::SEEK_HEAD, 0 );
		while ( bufTrees.GetBytesRemaining() > 0 )
			vecTrees.emplace_back( new KeyValues( 0 ) )->ReadAsBinary( bufTrees );
	}
}
BENCH_AGAINST( "appinfo.vdf with 10,000 apps", StartWithCacheFile, "ReadAsBinary of its trees", ReadTheSameTrees, 2.0 );
}  // namespace

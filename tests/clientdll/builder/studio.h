#pragma once

// What a studio's tool does with the depot builder, for tests and benchmarks. In the working directory, the files lie in
// "content", the configuration is "depot.vdf", and the builder writes into "out".

#include "interfaces/iclientdepotbuilder.h"
#include "tests/fixture/world.h"

struct Built_t
{
	bool BCompleted() const { return m_eStatus == k_EDepotBuildStatusCompleted; }

	EDepotBuildStatus m_eStatus = k_EDepotBuildStatusInvalid;
	uint32 m_cChunks = 0;
	uint32 m_cMatched = 0;
	GID_t m_gidBaseline = 0;
	GID_t m_gidManifest = 0;
	bool m_bReused = false;
	std::string m_strLog;
};

class CStudio
{
public:
	static constexpr const char *k_pchEverything = R"("FileMapping" { "LocalPath" "*" "DepotPath" "." "Recursive" "1" })";

	explicit CStudio( const CClient &client, DepotId_t unDepotID = 11 )
		: m_builder( client.Get( &IClientEngine::GetIClientDepotBuilder ) ), m_unDepotID( unDepotID )
	{}

	IClientDepotBuilder *operator->() const { return &m_builder; }

	HDepotBuild Initialize( const std::string &strEntries = k_pchEverything ) const
	{
		WriteWholeFile( "depot.vdf",
			R"("DepotBuild" { "DepotID" ")" + std::to_string( m_unDepotID ) + R"(" "ContentRoot" "content" )" + strEntries +
				" }" );
		return m_builder.InitializeDepotBuildForConfigFile( "depot.vdf", "", "out" );
	}

	HDepotBuild Start( uint32 unFlags = 0, const char *pchLocalServer = "", uint32 unBuildID = 0,
		const std::string &strEntries = k_pchEverything ) const
	{
		const HDepotBuild hBuild = Initialize( strEntries );
		if ( !m_builder.StartBuild( hBuild, EDepotBuildFlags( unFlags ), pchLocalServer, unBuildID ) )
			throw std::runtime_error( "the build did not start" );
		return hBuild;
	}

	EDepotBuildStatus StatusOf( HDepotBuild hBuild ) const
	{
		EDepotBuildStatus eStatus;
		uint32 unPercent;
		m_builder.BGetDepotBuildStatus( hBuild, &eStatus, &unPercent );
		return eStatus;
	}

	bool BHasEnded( HDepotBuild hBuild ) const { return StatusOf( hBuild ) >= k_EDepotBuildStatusCompleted; }

	// Waits for an item of any kind. A build of gigabytes takes longer than the fixture's usual minute.
	bool BCompletes( HDepotBuild hBuild ) const
	{
		for ( int cMinutes = 1; !BWaitUntil( [&] { return BHasEnded( hBuild ); } ); cMinutes++ )
		{
			if ( cMinutes == 9 )
				throw std::runtime_error( "the item did not end" );
		}
		return StatusOf( hBuild ) == k_EDepotBuildStatusCompleted;
	}

	// Waits for a depot build, and closes its handle.
	Built_t Finish( HDepotBuild hBuild ) const
	{
		Built_t built;
		built.m_eStatus = BCompletes( hBuild ) ? k_EDepotBuildStatusCompleted : k_EDepotBuildStatusFailed;
		m_builder.BGetChunkCounts( hBuild, &built.m_cChunks, &built.m_cMatched );
		m_builder.GetManifestGIDs( hBuild, &built.m_gidBaseline, &built.m_gidManifest, &built.m_bReused );
		m_builder.CloseDepotBuildHandle( hBuild );
		built.m_strLog = ReadLog();
		return built;
	}

	Built_t Build( const auto &...args ) const { return Finish( Start( args... ) ); }

	std::string ReadLog() const { return ReadWholeFile( "out/depot_build_" + std::to_string( m_unDepotID ) + ".log" ); }

private:
	IClientDepotBuilder &m_builder;
	const DepotId_t m_unDepotID;
};

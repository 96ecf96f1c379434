#pragma once

// What the interfaces for installing and building apps take and return.

#include "public/tavoktypes.h"

// Bits, for IClientDepotBuilder::StartBuild.
enum EDepotBuildFlags : uint32
{
	k_EDepotBuildFlagMakePublic = 1,
	k_EDepotBuildFlagPreview = 2,        // build the manifest, upload nothing
	k_EDepotBuildFlagListFilesOnly = 4,  // a preview that does not read the files
	k_EDepotBuildFlagNoBaseline = 8,
};

enum EDepotBuildStatus : int32
{
	k_EDepotBuildStatusInvalid = 0,
	k_EDepotBuildStatusInitialized = 1,
	k_EDepotBuildStatusBuildingFileList = 2,
	k_EDepotBuildStatusProcessingData = 3,
	k_EDepotBuildStatusUploading = 4,
	k_EDepotBuildStatusCompleted = 5,
	k_EDepotBuildStatusFailed = 6,
};

#pragma pack( push, 4 )

// How far an app's update has come.
struct AppUpdateProgress_s
{
	RTime32 m_rtStart = 0;
	uint64 m_cbDownloadTotal = 0;
	uint64 m_cbDownloadDone = 0;
	uint64 m_cbPhaseTotal = 0;  // of the phase that runs now: validating, staging, committing ...
	uint64 m_cbPhaseDone = 0;
	EAppUpdateError m_eResult = {};
};
static_assert( sizeof( AppUpdateProgress_s ) == 40 );

// IClientAppManager::GetDownloadStats never fills this record; only its size is part of the interface.
struct AppDownloadStats_s
{
	uint32 m_rgunReserved[6] = {};
};
static_assert( sizeof( AppDownloadStats_s ) == 24 );

// A SHA-1 digest that is passed by value.
struct SHADigest_t
{
	uint8 m_rgubDigest[20] = {};
};
static_assert( sizeof( SHADigest_t ) == 20 );

#pragma pack( pop )

#pragma once

// The vocabulary that all libraries, the inter-process interfaces and the hosts share: numbers of fixed
// size, ids, handles and enumerations. Ids and handles are plain numbers, so they cross a pipe or a wire
// as they are; the constant after each type is the value that means "none".

#include "core0/platform.h"

// The enumerations stand in the tables of public/enums/. Each is an int32, so it can hold any value that
// a peer sends.
// clang-format off
#define ON_BEGIN( EType ) enum EType : int32 {
#define ON_ENUMERATOR( eName, nValue ) eName = int32( nValue ),
#define ON_END };
// clang-format on
#include "public/enums/all.inc"

// Seconds since 1970-01-01 UTC. The values 1 to 9 are no valid times.
using RTime32 = uint32;
constexpr RTime32 k_RTime32Nil = 0;
constexpr RTime32 k_RTime32Infinite = 0x7FFFFFFF;  // never, or for ever

// An id that no other machine or process gives out, used for jobs and manifests among others.
using GID_t = uint64;
constexpr GID_t k_GIDNil = ~0ull;

using JobID_t = GID_t;

using AppId_t = uint32;
constexpr AppId_t k_uAppIdInvalid = 0;

using DepotId_t = uint32;
constexpr DepotId_t k_uDepotIdInvalid = 0;

using PackageId_t = uint32;
constexpr PackageId_t k_uPackageIdInvalid = 0xFFFFFFFF;

constexpr uint32 k_unBuildIDInvalid = 0;

// A region of the content network.
using CellID_t = uint32;
constexpr CellID_t k_uCellIDInvalid = 0xFFFFFFFF;

// Chosen by the server, from 1 upwards.
using FriendsGroupID_t = int16;
constexpr FriendsGroupID_t k_FriendsGroupIDInvalid = -1;

// A host's connection to the engine. The same pipe has different numbers on its two sides.
using HTavokPipe = int32;
constexpr HTavokPipe k_hTavokPipeInvalid = 0;

using HTavokUser = int32;
constexpr HTavokUser k_hTavokUserInvalid = 0;

// A network connection: odd over TCP, even over UDP.
using HConnection = uint32;
constexpr HConnection k_hConnectionInvalid = 0;

// A call whose result is fetched later: the id of the job that serves it.
using TavokAPICall_t = uint64;
constexpr TavokAPICall_t k_uAPICallInvalid = ~0ull;

using HAuthTicket = uint32;
constexpr HAuthTicket k_hAuthTicketInvalid = 0;

// A file that a user published, and the content of a shared one.
using PublishedFileId_t = uint64;
constexpr PublishedFileId_t k_PublishedFileIdInvalid = ~0ull;
using UGCHandle_t = uint64;
constexpr UGCHandle_t k_UGCHandleInvalid = ~0ull;

// A cloud file that is being written piece by piece.
using FileWriteStreamHandle_t = uint64;
constexpr FileWriteStreamHandle_t k_FileWriteStreamHandleInvalid = ~0ull;

// A leaderboard, and one downloaded set of its entries. 0 is neither.
using TavokLeaderboard_t = uint64;
using TavokLeaderboardEntries_t = uint64;

// Each numbered by the component that owns the thing; 0 means none.
using ScreenshotHandle = uint32;
using HDepotBuild = uint32;
using SNetSocket_t = uint32;
using SNetListenSocket_t = uint32;
using HVoiceCall = int32;

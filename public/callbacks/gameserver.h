#pragma once

// Callback records for game servers and content servers, and for the game coordinator and game stats of any user.
// Those that a game server's session posts (115, 204, 205) are in session.h.

#include "public/tavokid.h"

#pragma pack( push, 4 )

// The service has accepted a player's connect token.
struct GSUserApproved_t
{
	static constexpr int k_iCallback = 201;
	alignas( 4 ) CTavokID m_TavokID;
};
static_assert( sizeof( GSUserApproved_t ) == 8 );

// A player may not join. The game must disconnect them.
struct GSUserDenied_t
{
	static constexpr int k_iCallback = 202;
	alignas( 4 ) CTavokID m_TavokID;
	int32 m_eDenyReason = 0;  // EDenyReason
	char m_rgchText[128] = {};
};
static_assert( sizeof( GSUserDenied_t ) == 140 );

// A player may not stay. The game must disconnect them.
struct GSUserKicked_t
{
	static constexpr int k_iCallback = 203;
	alignas( 4 ) CTavokID m_TavokID;
	int32 m_eDenyReason = 0;  // EDenyReason
};
static_assert( sizeof( GSUserKicked_t ) == 12 );

// The outcome of _BGetUserAchievementStatus.
struct GSUserAchievementStatus_t
{
	static constexpr int k_iCallback = 206;
	alignas( 4 ) CTavokID m_TavokID;
	char m_rgchAchievement[128] = {};
	uint8 m_bAchieved = 0;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( GSUserAchievementStatus_t ) == 140 );

// The outcome of GetGameplayStats. The library passes the service's values on without reading them.
struct GSGameplayStatsResult_t
{
	static constexpr int k_iCallback = 207;
	EResult m_eResult = {};
	uint32 m_rgunValues[3] = {};
};
static_assert( sizeof( GSGameplayStatsResult_t ) == 16 );

// The outcome of RequestUserGroupStatus.
struct GSUserGroupStatus_t
{
	static constexpr int k_iCallback = 208;
	CTavokID m_TavokIDUser;
	CTavokID m_TavokIDGroup;
	uint8 m_bMember = 0;
	uint8 m_bOfficer = 0;
};
static_assert( sizeof( GSUserGroupStatus_t ) == 18 );

// The result of GetServerReputation. The library passes the service's values on without reading them.
struct GSServerReputationResult_t
{
	static constexpr int k_iCallback = 209;
	EResult m_eResult = {};
	uint32 m_unValue1 = 0;
	uint8 m_ubValue2 = 0;
	uint8 m_rgubPadding[3] = {};
	uint32 m_unValue3 = 0;
	uint16 m_usValue4 = 0;
	uint16 m_usPadding = 0;
	uint64 m_ulValue5 = 0;
	uint32 m_unValue6 = 0;
};
static_assert( sizeof( GSServerReputationResult_t ) == 32 );

// The result of AssociateWithClan.
struct GSClanAssociationResult_t
{
	static constexpr int k_iCallback = 210;
	EResult m_eResult = {};
};
static_assert( sizeof( GSClanAssociationResult_t ) == 4 );

// The result of ComputeNewPlayerCompatibility. It also comes as a plain callback.
struct GSPlayerCompatibilityResult_t
{
	static constexpr int k_iCallback = 211;
	EResult m_eResult = {};
	int32 m_cPlayersWhoDislikeCandidate = 0;
	int32 m_cPlayersCandidateDislikes = 0;
	int32 m_cClanMembersWhoDislikeCandidate = 0;
	alignas( 4 ) CTavokID m_TavokIDCandidate;
};
static_assert( sizeof( GSPlayerCompatibilityResult_t ) == 24 );

// To a content server: the user may have this content.
struct CSContentApproved_t
{
	static constexpr int k_iCallback = 601;
	alignas( 4 ) CTavokID m_TavokID;
	uint32 m_unContentID = 0;
};
static_assert( sizeof( CSContentApproved_t ) == 12 );

// To a content server: the user may not have this content.
struct CSContentDenied_t
{
	static constexpr int k_iCallback = 602;
	alignas( 4 ) CTavokID m_TavokID;
	uint32 m_unContentID = 0;
	uint32 m_eDenyReason = 0;
};
static_assert( sizeof( CSContentDenied_t ) == 16 );

// A message from the app's game coordinator has arrived.
struct GCMessageQueued_t
{
	static constexpr int k_iCallback = 1701;
	uint32 m_cubOldestMessage = 0;  // what RetrieveMessage returns next; not always the message that has just come
};
static_assert( sizeof( GCMessageQueued_t ) == 4 );

// The service could not deliver one of the app's messages to its game coordinator.
struct GCSendFailed_t
{
	static constexpr int k_iCallback = 1702;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( GCSendFailed_t ) == 1 );

// The result of IClientGameStats::GetNewSession. It also comes as a plain callback.
struct GameStatsSessionStarted_t
{
	static constexpr int k_iCallback = 2001;
	uint64 m_ulSessionID = 0;
	EResult m_eResult = {};
	uint8 m_bCollecting = 0;  // 0: the service wants no rows of this session
	uint8 m_bCollectingAux = 0;
	uint16 m_usPadding = 0;
};
static_assert( sizeof( GameStatsSessionStarted_t ) == 16 );

// The result of IClientGameStats::EndSession. It also comes as a plain callback.
struct GameStatsSessionEnded_t
{
	static constexpr int k_iCallback = 2002;
	uint64 m_ulSessionID = 0;
	EResult m_eResult = {};
};
static_assert( sizeof( GameStatsSessionEnded_t ) == 12 );

#pragma pack( pop )

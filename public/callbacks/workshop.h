#pragma once

// The records of shared and published files. Unless a result is k_EResultOK, only the members that repeat the call's
// arguments have a meaning.
//
// The ids 1311 to 1314 are used twice: for results of calls, and for callbacks to the user interface.

#include "public/tavokid.h"
#include "public/tavoktypes.h"

// The most entries that one result holds. Ask again with a later start index for the rest.
constexpr int k_cPublishedFilesPerResult = 50;

#pragma pack( push, 4 )

struct ShareFileResult_t
{
	static constexpr int k_iCallback = 1307;
	EResult m_eResult = k_EResultNone;
	UGCHandle_t m_hFile = 0;
};
static_assert( sizeof( ShareFileResult_t ) == 12 );

struct DownloadUGCResult_t
{
	static constexpr int k_iCallback = 1317;
	EResult m_eResult = k_EResultNone;
	UGCHandle_t m_hFile = 0;
	AppId_t m_nAppID = 0;
	int32 m_cubFile = 0;
	char m_rgchFileName[260] = {};
	alignas( 4 ) CTavokID m_idCreator = {};
};
static_assert( sizeof( DownloadUGCResult_t ) == 288 );

// For older interface versions. GetUGCDetails has the file's name.
struct DownloadUGCResultOld_t
{
	static constexpr int k_iCallback = 1308;
	EResult m_eResult = k_EResultNone;
	UGCHandle_t m_hFile = 0;
	AppId_t m_nAppID = 0;
	int32 m_cubFile = 0;
	uint32 m_unUnused = 0;
	alignas( 4 ) CTavokID m_idCreator = {};
};
static_assert( sizeof( DownloadUGCResultOld_t ) == 32 );

struct PublishFileResult_t
{
	static constexpr int k_iCallback = 1309;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
};
static_assert( sizeof( PublishFileResult_t ) == 12 );

struct UpdatePublishedFileResult_t
{
	static constexpr int k_iCallback = 1316;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
};
static_assert( sizeof( UpdatePublishedFileResult_t ) == 12 );

struct GetPublishedFileDetailsResult_t
{
	static constexpr int k_iCallback = 1318;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nCreatorAppID = 0;
	AppId_t m_nConsumerAppID = 0;
	char m_rgchTitle[129] = {};
	char m_rgchDescription[8000] = {};
	uint8 m_rgubPadding[3] = {};
	UGCHandle_t m_hFile = 0;
	UGCHandle_t m_hPreviewFile = 0;
	alignas( 4 ) CTavokID m_idCreator = {};
	RTime32 m_rtimeCreated = 0;
	RTime32 m_rtimeUpdated = 0;
	int32 m_nVisibility = 0;
	bool m_bBanned = false;
	char m_rgchTags[1025] = {};  // separated by commas
	bool m_bTagsTruncated = false;
	char m_rgchFileName[260] = {};
	uint8 m_ubPadding = 0;
	int32 m_cubFile = 0;
	int32 m_cubPreviewFile = 0;
	char m_rgchURL[256] = {};
	uint32 m_unFileType = 0;
};
static_assert( sizeof( GetPublishedFileDetailsResult_t ) == 9744 );

// For older interface versions.
struct GetPublishedFileDetailsResultOld_t
{
	static constexpr int k_iCallback = 1310;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nCreatorAppID = 0;
	AppId_t m_nConsumerAppID = 0;
	char m_rgchTitle[129] = {};
	char m_rgchDescription[257] = {};
	uint8 m_rgubPadding[2] = {};
	UGCHandle_t m_hFile = 0;
	UGCHandle_t m_hPreviewFile = 0;
	alignas( 4 ) CTavokID m_idCreator = {};
	RTime32 m_rtimeCreated = 0;
	RTime32 m_rtimeUpdated = 0;
	int32 m_nVisibility = 0;
	bool m_bBanned = false;
	char m_rgchTags[1025] = {};  // separated by commas
	uint8 m_ubUnused = 0;
	char m_rgchFileName[260] = {};
	uint8 m_ubPadding = 0;
	int32 m_cubFile = 0;
	int32 m_cubPreviewFile = 0;
};
static_assert( sizeof( GetPublishedFileDetailsResultOld_t ) == 1740 );

struct DeletePublishedFileResult_t
{
	static constexpr int k_iCallback = 1311;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
};
static_assert( sizeof( DeletePublishedFileResult_t ) == 12 );

struct EnumerateUserPublishedFilesResult_t
{
	static constexpr int k_iCallback = 1312;
	EResult m_eResult = k_EResultNone;
	int32 m_cResults = 0;
	uint32 m_cTotalResults = 0;
	PublishedFileId_t m_rgPublishedFileId[k_cPublishedFilesPerResult] = {};
};
static_assert( sizeof( EnumerateUserPublishedFilesResult_t ) == 412 );

struct SubscribePublishedFileResult_t
{
	static constexpr int k_iCallback = 1313;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( SubscribePublishedFileResult_t ) == 4 );

// Also the result of EnumerateUserSubscribedFilesWithUpdates.
struct EnumerateUserSubscribedFilesResult_t
{
	static constexpr int k_iCallback = 1314;
	EResult m_eResult = k_EResultNone;
	int32 m_cResults = 0;
	uint32 m_cTotalResults = 0;
	PublishedFileId_t m_rgPublishedFileId[k_cPublishedFilesPerResult] = {};
	RTime32 m_rgrtimeSubscribed[k_cPublishedFilesPerResult] = {};
};
static_assert( sizeof( EnumerateUserSubscribedFilesResult_t ) == 612 );

struct UnsubscribePublishedFileResult_t
{
	static constexpr int k_iCallback = 1315;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( UnsubscribePublishedFileResult_t ) == 4 );

struct EnumeratePublishedWorkshopFilesResult_t
{
	static constexpr int k_iCallback = 1319;
	EResult m_eResult = k_EResultNone;
	int32 m_cResults = 0;
	uint32 m_cTotalResults = 0;
	PublishedFileId_t m_rgPublishedFileId[k_cPublishedFilesPerResult] = {};
	float m_rgflScore[k_cPublishedFilesPerResult] = {};
};
static_assert( sizeof( EnumeratePublishedWorkshopFilesResult_t ) == 612 );

struct GetCREItemVoteSummaryResult_t
{
	static constexpr int k_iCallback = 1320;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
	int32 m_cVotesFor = 0;
	int32 m_cVotesAgainst = 0;
	int32 m_cReports = 0;
	float m_flScore = 0;
};
static_assert( sizeof( GetCREItemVoteSummaryResult_t ) == 28 );

struct UpdateUserPublishedItemVoteResult_t
{
	static constexpr int k_iCallback = 1324;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
};
static_assert( sizeof( UpdateUserPublishedItemVoteResult_t ) == 12 );

struct GetUserPublishedItemVoteDetailsResult_t
{
	static constexpr int k_iCallback = 1325;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
	int32 m_nVote = 0;
};
static_assert( sizeof( GetUserPublishedItemVoteDetailsResult_t ) == 16 );

struct EnumerateUserSharedWorkshopFilesResult_t
{
	static constexpr int k_iCallback = 1326;
	EResult m_eResult = k_EResultNone;
	int32 m_cResults = 0;
	uint32 m_cTotalResults = 0;
	PublishedFileId_t m_rgPublishedFileId[k_cPublishedFilesPerResult] = {};
};
static_assert( sizeof( EnumerateUserSharedWorkshopFilesResult_t ) == 412 );

struct SetUserPublishedFileActionResult_t
{
	static constexpr int k_iCallback = 1327;
	EResult m_eResult = k_EResultNone;
	PublishedFileId_t m_nPublishedFileId = 0;
	int32 m_nAction = 0;
};
static_assert( sizeof( SetUserPublishedFileActionResult_t ) == 16 );

struct EnumeratePublishedFilesByUserActionResult_t
{
	static constexpr int k_iCallback = 1328;
	EResult m_eResult = k_EResultNone;
	uint32 m_unUnused = 0;
	int32 m_cResults = 0;
	uint32 m_cTotalResults = 0;
	PublishedFileId_t m_rgPublishedFileId[k_cPublishedFilesPerResult] = {};
	RTime32 m_rgrtimeOfAction[k_cPublishedFilesPerResult] = {};
};
static_assert( sizeof( EnumeratePublishedFilesByUserActionResult_t ) == 616 );

// Callbacks about the automatic download of subscribed files. They go to the user interface only.

struct SubscribedFileDownloadStarted_t
{
	static constexpr int k_iCallback = 1311;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
	uint32 m_cubFile = 0;
};
static_assert( sizeof( SubscribedFileDownloadStarted_t ) == 16 );

struct SubscribedFileDownloadPaused_t
{
	static constexpr int k_iCallback = 1312;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( SubscribedFileDownloadPaused_t ) == 12 );

// A download has succeeded or failed. A cancelled or paused download does not post this.
struct SubscribedFileDownloadEnded_t
{
	static constexpr int k_iCallback = 1313;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
	uint32 m_cubDownloaded = 0;
};
static_assert( sizeof( SubscribedFileDownloadEnded_t ) == 16 );

struct SubscribedFileDownloadQueued_t
{
	static constexpr int k_iCallback = 1314;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
	uint32 m_cubFile = 0;
};
static_assert( sizeof( SubscribedFileDownloadQueued_t ) == 16 );

// Callbacks about changes at the service, wherever they were made. They go to the user interface and to the file's app.

struct PublishedFileSubscribedNotice_t
{
	static constexpr int k_iCallback = 1321;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( PublishedFileSubscribedNotice_t ) == 12 );

struct PublishedFileUnsubscribedNotice_t
{
	static constexpr int k_iCallback = 1322;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( PublishedFileUnsubscribedNotice_t ) == 12 );

struct PublishedFileDeletedNotice_t
{
	static constexpr int k_iCallback = 1323;
	PublishedFileId_t m_nPublishedFileId = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( PublishedFileDeletedNotice_t ) == 12 );

#pragma pack( pop )

#pragma once

// The callback records of the screenshot library. Each goes to the user interface, unless its comment says otherwise.

#include "public/tavokid.h"
#include "public/tavoktypes.h"

// The service's id of a screenshot that has not been uploaded.
inline constexpr uint64 k_hUploadedScreenshotInvalid = UINT64_MAX;

#pragma pack( push, 4 )

// An upload has begun a screenshot or a file, or has sent a chunk.
struct ScreenshotUploadProgress_t
{
	static constexpr int k_iCallback = 2201;
	double m_dFileProgress = 0;  // of the current screenshot, from 0 to 1
	double m_dBatchProgress = 0;
	int32 m_cFailed = 0;
};
static_assert( sizeof( ScreenshotUploadProgress_t ) == 20 );

// A screenshot has been written, imported or recovered.
struct ScreenshotAdded_t
{
	static constexpr int k_iCallback = 2202;
	ScreenshotHandle m_hScreenshot = 0;
	CGameID m_gameID;
	RTime32 m_rtimeCreated = 0;
	int32 m_nWidth = 0;
	int32 m_nHeight = 0;
};
static_assert( sizeof( ScreenshotAdded_t ) == 24 );

// The service has accepted a screenshot.
struct ScreenshotUploaded_t
{
	static constexpr int k_iCallback = 2203;
	ScreenshotHandle m_hScreenshot = 0;
	CGameID m_gameID;
	uint64 m_hUploadedScreenshot = 0;
	RTime32 m_rtimeCreated = 0;
	int32 m_nWidth = 0;
	int32 m_nHeight = 0;
	int32 m_nPermissions = 0;
	char m_rgchCaption[561] = {};
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ScreenshotUploaded_t ) == 600 );

// The result of UploadBatch and of DeleteBatch.
struct ScreenshotBatchResult_t
{
	static constexpr int k_iCallback = 2204;
	int32 m_cTotal = 0;  // includes the screenshots that a cancelled batch did not reach
	int32 m_cSucceeded = 0;
};
static_assert( sizeof( ScreenshotBatchResult_t ) == 8 );

// DeleteBatch has dealt with one screenshot. After a failure the screenshot is still there.
struct ScreenshotDeleted_t
{
	static constexpr int k_iCallback = 2205;
	EResult m_eResult = k_EResultNone;
	ScreenshotHandle m_hScreenshot = 0;
	CGameID m_gameID;
};
static_assert( sizeof( ScreenshotDeleted_t ) == 16 );

// Somebody wants a screenshot of this game to be taken. For all pipes.
struct ScreenshotTriggered_t
{
	static constexpr int k_iCallback = 2206;
	CGameID m_gameID;
};
static_assert( sizeof( ScreenshotTriggered_t ) == 8 );

// The outcome of WriteScreenshot or AddScreenshotToLibrary. For the game; mods and shortcuts get none.
struct ScreenshotSaved_t
{
	static constexpr int k_iCallback = 2301;
	ScreenshotHandle m_hScreenshot = 0;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( ScreenshotSaved_t ) == 8 );

// For a game that takes its screenshots itself: it should take one now.
struct GameScreenshotRequest_t
{
	static constexpr int k_iCallback = 2302;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( GameScreenshotRequest_t ) == 1 );

#pragma pack( pop )

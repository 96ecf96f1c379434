#pragma once

// Callbacks about app info and installed apps.

#include "public/callbacks/callback.h"

#pragma pack( push, 4 )

// IClientApps::GetAppData has new results for an app.
struct AppDataChanged_t
{
	static constexpr int k_iCallback = 1001;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( AppDataChanged_t ) == 4 );

// All app info that was asked for has arrived, or the attempt has been given up.
struct AppInfoUpdateComplete_t
{
	static constexpr int k_iCallback = 1003;
	EResult m_EResult = {};
	uint32 m_cAppsUpdated = 0;
	bool m_bTavok2CDDBChanged = false;  // the catalogue of the older protocol has changed
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( AppInfoUpdateComplete_t ) == 12 );

// An app's state has changed, or an operation on it has failed.
struct AppEventStateChange_t
{
	static constexpr int k_iCallback = 1006;
	AppId_t m_nAppID = 0;
	uint32 m_eOldState = 0;  // EAppState bits
	uint32 m_eNewState = 0;
	EAppUpdateError m_eAppError = {};
};
static_assert( sizeof( AppEventStateChange_t ) == 16 );

// A full validation of an app's files has ended.
struct CAppValidationComplete
{
	static constexpr int k_iCallback = 1007;
	AppId_t m_nAppID = 0;
	bool m_bFinished = false;  // false if it was cancelled
	uint8 m_rgubPadding[3] = {};
	uint64 m_TotalBytesValidated = 0;
	uint64 m_TotalBytesFailed = 0;
	uint32 m_TotalFilesValidated = 0;
	uint32 m_TotalFilesFailed = 0;
};
static_assert( sizeof( CAppValidationComplete ) == 32 );
DESCRIBE_CALLBACK( CAppValidationComplete, "AppValidationComplete", CALLBACK_FIELD( AppId_t, m_nAppID ),
	CALLBACK_FIELD( bool, m_bFinished ), CALLBACK_FIELD( uint64, m_TotalBytesValidated ),
	CALLBACK_FIELD( uint64, m_TotalBytesFailed ), CALLBACK_FIELD( uint32, m_TotalFilesValidated ),
	CALLBACK_FIELD( uint32, m_TotalFilesFailed ) );

// The service has answered IClientAppManager::BRequestBetaPasswords.
struct AppBetaPasswordsReceived_t
{
	static constexpr int k_iCallback = 1008;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( AppBetaPasswordsReceived_t ) == 4 );

// The progress of a backup or a retail installer build: every two seconds with k_EResultPending, then once with the result.
struct AppBackupStatus_t
{
	static constexpr int k_iCallback = 1012;
	AppId_t m_nAppID = 0;
	EResult m_eResult = {};
	uint64 m_unBytesToProcess = 0;  // unpacked bytes, like the next field and m_unBytesFailed
	uint64 m_unBytesProcessed = 0;
	uint64 m_unTotalBytesWritten = 0;  // packed bytes
	uint64 m_unBytesFailed = 0;        // could not be read, and are missing from the backup
};
static_assert( sizeof( AppBackupStatus_t ) == 40 );
DESCRIBE_CALLBACK( AppBackupStatus_t, "AppBackupStatus", CALLBACK_FIELD( AppId_t, m_nAppID ),
	CALLBACK_FIELD( EResult, m_eResult ), CALLBACK_FIELD( uint64, m_unBytesToProcess ),
	CALLBACK_FIELD( uint64, m_unBytesProcessed ), CALLBACK_FIELD( uint64, m_unTotalBytesWritten ),
	CALLBACK_FIELD( uint64, m_unBytesFailed ) );

#pragma pack( pop )

#pragma once

// Callback records of the client user: credentials, running games, account requests, tokens and the service's notices.
// "UI" means the user's pipes that belong to no app. Licenses and purchases are in billing.h.

#include "public/callbacks/callback.h"
#include "public/tavokid.h"

#pragma pack( push, 4 )

// To the UI: the service has sent a new login key, or the account's creation time has changed.
struct LogOnCredentialsChanged_t
{
	static constexpr int k_iCallback = 920;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( LogOnCredentialsChanged_t ) == 1 );

// To every pipe: the e-mail address, its validation or the guard settings may have changed.
struct AccountInfoUpdated_t
{
	static constexpr int k_iCallback = 915;
	bool m_bEmailValidationChanged = false;
};
static_assert( sizeof( AccountInfoUpdated_t ) == 1 );

// To every pipe of the user: another pipe is now the one that shows friends and chat.
struct PrimaryChatDestinationSet_t
{
	static constexpr int k_iCallback = 903;
	bool m_bIsPrimary = false;  // about the pipe that receives this record
	bool m_bWasPrimary = false;
};
static_assert( sizeof( PrimaryChatDestinationSet_t ) == 2 );

// To every pipe: the list of favorite and recently played game servers has changed. FavoriteServerChanged_t follows.
struct FavoriteServersUpdated_t
{
	static constexpr int k_iCallback = 501;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( FavoriteServersUpdated_t ) == 1 );

// To every pipe: which server was added or removed. All zeros after the whole list was loaded again.
struct FavoriteServerChanged_t
{
	static constexpr int k_iCallback = 502;
	uint32 m_unIP = 0;
	uint32 m_unQueryPort = 0;
	uint32 m_unConnectionPort = 0;
	AppId_t m_nAppID = 0;
	uint32 m_unFlags = 0;
	bool m_bAdded = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( FavoriteServerChanged_t ) == 24 );

// To the UI: BGetAppMinutesPlayed has new values for this app.
struct AppMinutesPlayedChanged_t
{
	static constexpr int k_iCallback = 946;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( AppMinutesPlayedChanged_t ) == 4 );

// To the pipes of one app: the URL that SendGameWebCallback was given.
struct GameWebURL_t
{
	static constexpr int k_iCallback = 164;
	char m_rgchURL[256] = {};
};
static_assert( sizeof( GameWebURL_t ) == 256 );

// To every pipe: somebody asks to install or remove optional content.
struct DlcInstallRequest_t
{
	static constexpr int k_iCallback = 1010;
	AppId_t m_nAppID = 0;
	bool m_bInstall = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( DlcInstallRequest_t ) == 8 );
DESCRIBE_CALLBACK(
	DlcInstallRequest_t, "DlcInstallRequest", CALLBACK_FIELD( AppId_t, m_nAppID ), CALLBACK_FIELD( bool, m_bInstall ) );

// The call result of RequestOAuthTokenForApp.
struct OAuthTokenResult_t
{
	static constexpr int k_iCallback = 171;
	EResult m_eResult = {};
};
static_assert( sizeof( OAuthTokenResult_t ) == 4 );

// The call result of RequestWebAuthToken.
struct WebAuthTokenResult_t
{
	static constexpr int k_iCallback = 942;
	bool m_bSuccess = false;
	char m_rgchToken[512] = {};
};
static_assert( sizeof( WebAuthTokenResult_t ) == 513 );

// The call result of RequestSpecialSurvey.
struct SpecialSurveyResult_t
{
	static constexpr int k_iCallback = 956;
	uint32 m_unSurveyID = 0;
	EResult m_eResult = {};
	uint32 m_unState = 0;
	char m_rgchName[256] = {};
	char m_rgchCustomURL[512] = {};
	bool m_bIncludeSoftware = false;
	uint8 m_Token[16] = {};
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( SpecialSurveyResult_t ) == 800 );

// The call result of SendSpecialSurveyResponse.
struct SpecialSurveyResponseResult_t
{
	static constexpr int k_iCallback = 957;
	uint32 m_unSurveyID = 0;
	EResult m_eResult = {};
	uint8 m_Token[16] = {};
};
static_assert( sizeof( SpecialSurveyResponseResult_t ) == 24 );

// To the UI: the result of ChangePassword or ChangePasswordWithCode.
struct ChangePasswordResult_t
{
	static constexpr int k_iCallback = 929;
	EResult m_eResult = {};
};
static_assert( sizeof( ChangePasswordResult_t ) == 4 );

// To the UI: the result of ChangeEmail or ChangeEmailWithCode.
struct ChangeEmailResult_t
{
	static constexpr int k_iCallback = 930;
	EResult m_eResult = {};
	bool m_bFinal = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ChangeEmailResult_t ) == 8 );

// To the UI: the result of ChangeSecretQuestionAndAnswer, with or without a code.
struct ChangeSecretQAResult_t
{
	static constexpr int k_iCallback = 931;
	EResult m_eResult = {};
};
static_assert( sizeof( ChangeSecretQAResult_t ) == 4 );

// To the UI: the result of CreateAccount.
struct CreateAccountResult_t
{
	static constexpr int k_iCallback = 932;
	EResult m_eResult = {};
};
static_assert( sizeof( CreateAccountResult_t ) == 4 );

// To the UI: the result of RequestForgottenPasswordEmail.
struct ForgottenPasswordEmailResult_t
{
	static constexpr int k_iCallback = 933;
	EResult m_eResult = {};
	bool m_bReplyFlag = false;  // passed on from the service
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ForgottenPasswordEmailResult_t ) == 8 );

// To the UI: the result of ResetPassword.
struct ResetPasswordResult_t
{
	static constexpr int k_iCallback = 934;
	EResult m_eResult = {};
};
static_assert( sizeof( ResetPasswordResult_t ) == 4 );

// To the UI: the result of SendValidationEmail.
struct ValidationEmailResult_t
{
	static constexpr int k_iCallback = 938;
	EResult m_eResult = {};
};
static_assert( sizeof( ValidationEmailResult_t ) == 4 );

// To the UI: the result of RequestChangeEmail.
struct RequestChangeEmailResult_t
{
	static constexpr int k_iCallback = 939;
	EResult m_eResult = {};
};
static_assert( sizeof( RequestChangeEmailResult_t ) == 4 );

// To the UI: the result of VerifyPassword.
struct VerifyPasswordResult_t
{
	static constexpr int k_iCallback = 940;
	EResult m_eResult = {};
};
static_assert( sizeof( VerifyPasswordResult_t ) == 4 );

// To the UI: the result of FindAccountsByEmailAddress (action 1) or GetNumAccountsWithEmailAddress (action 3).
struct AccountSearchResult_t
{
	static constexpr int k_iCallback = 952;
	EResult m_eResult = {};
	uint32 m_cMatches = 0;
	uint32 m_unAction = 0;
};
static_assert( sizeof( AccountSearchResult_t ) == 12 );

// To the UI: the result of IsAccountNameInUse, with names that are still free.
struct AccountNameInUseResult_t
{
	static constexpr int k_iCallback = 953;
	EResult m_eResult = {};
	char m_rgrgchSuggestions[3][64] = {};
};
static_assert( sizeof( AccountNameInUseResult_t ) == 196 );

// To the UI: the service's answer to ChangeTwoFactorAuthOptions.
struct TwoFactorAuthOptionsResult_t
{
	static constexpr int k_iCallback = 949;
	EResult m_eResult = {};
};
static_assert( sizeof( TwoFactorAuthOptionsResult_t ) == 4 );

// To the UI: whether this machine could set up one-time passwords. Posted before the service is asked.
struct OTPSetupResult_t
{
	static constexpr int k_iCallback = 950;
	EResult m_eResult = {};
};
static_assert( sizeof( OTPSetupResult_t ) == 4 );

enum EOTPStateFlags : uint32
{
	k_EOTPStateDataStored = 2,
	k_EOTPStateProviderPresent = 4,
	k_EOTPStateNoProvider = 8,
};

// To the UI, each time the one-time-password data is read.
struct OTPState_t
{
	static constexpr int k_iCallback = 951;
	uint32 m_unUnused = 0;
	uint32 m_unStateFlags = 0;  // of EOTPStateFlags
};
static_assert( sizeof( OTPState_t ) == 8 );

// To the UI: the result of ChangeTavokGuardOptions.
struct GuardOptionsResult_t
{
	static constexpr int k_iCallback = 959;
	EResult m_eResult = {};
};
static_assert( sizeof( GuardOptionsResult_t ) == 4 );

// To the UI: the service wants the list of apps. Answer with the GetClientAppListResponse_ methods.
struct ClientAppListRequest_t
{
	static constexpr int k_iCallback = 906;
	bool m_bMedia = false;
	bool m_bTools = false;
	bool m_bGames = false;
	bool m_bOnlyInstalled = false;
	bool m_bOnlyChanging = false;
};
static_assert( sizeof( ClientAppListRequest_t ) == 5 );

// To the UI: the service asks to switch an app's automatic updates. Answer with PostUIResultToClientJob.
struct ClientAppUpdateStateRequest_t
{
	static constexpr int k_iCallback = 907;
	JobID_t m_jobID = 0;
	AppId_t m_nAppID = 0;
	bool m_bUpdate = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ClientAppUpdateStateRequest_t ) == 16 );

// To the UI: the service asks to install an app. Answer with PostUIResultToClientJob.
struct ClientAppInstallRequest_t
{
	static constexpr int k_iCallback = 908;
	JobID_t m_jobID = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( ClientAppInstallRequest_t ) == 12 );

// To the UI: the service asks to uninstall an app. Answer with PostUIResultToClientJob.
struct ClientAppUninstallRequest_t
{
	static constexpr int k_iCallback = 909;
	JobID_t m_jobID = 0;
	AppId_t m_nAppID = 0;
};
static_assert( sizeof( ClientAppUninstallRequest_t ) == 12 );

// To the UI: a message from the service itself. Confirm it with AckSystemIM.
struct SystemMessage_t
{
	static constexpr int k_iCallback = 901;
	GID_t m_gidMessage = 0;
	uint32 m_unKind = 0;
	char m_rgchText[4096] = {};
};
static_assert( sizeof( SystemMessage_t ) == 4108 );

// To the UI: a news item of type 0. The values are passed on from the service.
struct NewsItemShort_t
{
	static constexpr int k_iCallback = 911;
	uint8 m_ubType = 0;
	uint8 m_rgubPadding[3] = {};
	uint32 m_rgunValues[2] = {};
};
static_assert( sizeof( NewsItemShort_t ) == 12 );

// To the UI: a news item of type 1 or 2. The values are passed on from the service.
struct NewsItemLong_t
{
	static constexpr int k_iCallback = 912;
	uint8 m_ubType = 0;
	uint8 m_rgubPadding[3] = {};
	uint32 m_rgunValues[7] = {};
};
static_assert( sizeof( NewsItemLong_t ) == 32 );

// To the UI: a news item of type 4. The flag and the values are passed on from the service.
struct NewsItemFlagged_t
{
	static constexpr int k_iCallback = 913;
	uint8 m_ubType = 0;
	uint8 m_ubFlag = 0;
	uint8 m_rgubPadding[2] = {};
	uint32 m_rgunValues[2] = {};
};
static_assert( sizeof( NewsItemFlagged_t ) == 12 );

// To the UI: the list behind GetMarketingMessage was replaced.
struct MarketingMessagesUpdated_t
{
	static constexpr int k_iCallback = 937;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( MarketingMessagesUpdated_t ) == 1 );

// To the UI: how many new items the account has received.
struct ItemAnnouncements_t
{
	static constexpr int k_iCallback = 958;
	uint32 m_cNewItems = 0;
};
static_assert( sizeof( ItemAnnouncements_t ) == 4 );

// To the UI: how many new comments wait for the account.
struct CommentNotifications_t
{
	static constexpr int k_iCallback = 960;
	uint32 m_cNewComments = 0;
	uint32 m_cNewCommentsOwner = 0;
	uint32 m_cNewCommentsSubscriptions = 0;
};
static_assert( sizeof( CommentNotifications_t ) == 12 );

// To every pipe: the result of a file download that the service ordered.
struct DFSDownloadResult_t
{
	static constexpr int k_iCallback = 936;
	EResult m_eResult = {};
	char m_rgchFileName[128] = {};
};
static_assert( sizeof( DFSDownloadResult_t ) == 132 );

#pragma pack( pop )

#pragma pack( push, 1 )

// To every pipe: which account the next logon is for. The id has account number 0 until that account has logged on once.
struct LoginInformationSet_t
{
	static constexpr int k_iCallback = 955;
	CTavokID m_tavokID;
	char m_rgchAccountName[64] = {};
	bool m_bRememberPassword = false;
};
static_assert( sizeof( LoginInformationSet_t ) == 73 );

// To the UI: a game has started or ended.
struct GameRunningChanged_t
{
	static constexpr int k_iCallback = 130;
	AppId_t m_nAppID = 0;
	uint32 m_unProcessID = 0;
	bool m_bEnded = false;
	uint64 m_ulGameID = 0;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( GameRunningChanged_t ) == 20 );

#pragma pack( pop )

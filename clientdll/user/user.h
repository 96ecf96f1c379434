#pragma once

// The user object of a person's account, or of an anonymous one. It adds to CBaseUser everything that a game server does
// not need, and implements IClientUser, IClientBilling and IClientMatchmaking. The engine creates it, calls it on the
// main-loop thread only, and deletes it when its last pipe has gone.
//
// A logon, as the caller sees it:
//
//	pUser->SetLoginInformation( "gamer", pchPassword, true );    // or SetAccountNameForCachedCredentialLogin
//	pUser->LogOn( true, pUser->GetTavokID() );
//	... TavokServersConnected_t, or TavokServerConnectFailure_t with the reason
//	... LicensesUpdated_t, once the account's content can be used
//
// Rules for whoever adds to it:
//
//  - One object serves several accounts in turn. What belongs to an account is the state of a part (base/userpart.h), or
//    goes into AccountValues_t.
//  - Any string argument of an interface method may be NULL, and a buffer of size 0 is NULL.
//  - Posting a callback first calls the listeners inside the engine. engine/internalcallbacks.h says what these may do.
//
// The methods are grouped below by subject, and each group names its source file. State with rules of its own lives in
// member classes: CUserLicenses, CPurchases, CRunningGames, CFavorites, CUserLobbies, CMasterServerQueries and CHeldMessages.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/matchmaking/userlobbies.h"
#include "clientdll/user/accountvalues.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/user/favorites.h"
#include "clientdll/user/heldmessages.h"
#include "clientdll/user/masterserverqueries.h"
#include "clientdll/user/purchases.h"
#include "clientdll/user/runninggames.h"
#include "clientdll/user/servicetransport.h"
#include "clientdll/user/userlicenses.h"
#include "common/jobs/joblock.h"
#include "interfaces/clientbillingforwards.h"
#include "interfaces/clientmatchmakingforwards.h"
#include "interfaces/clientuserforwards.h"
#include "public/callbacks/session.h"

class CClientCloudSchedule;
class CDepotBuilder;
class CClientAudio;
class CDepotDownloadMgr;

class CUserAppInfo;
class CUserAppManager;
class CUserRemoteStorage;
class CUserScreenshots;
class CUserFriends;
class CUserMatchmaking;
class CUserWorkshop;

class CUser final : public CBaseUser,
					public CClientUserForwards< CUser >,
					public CClientBillingForwards< CUser >,
					public CClientMatchmakingForwards< CUser >
{
public:
	// Starts logged off, as account 0 of the engine's universe.
	explicit CUser( HTavokUser hTavokUser );
	~CUser() override;

	// For the engine (user.cpp).
	CUser *GetCUser() override { return this; }
	CUserStats *UserStats() override { return m_pUserStats.get(); }
	void RunFrame() override;
	void Validate( CValidator &validator, const char *pchName ) override;

	// The user's parts.
	AccountValues_t &GetAccountValues() { return m_account; }
	CUserLicenses &GetLicenses() { return m_licenses; }
	CPurchases &GetPurchases() { return m_purchases; }
	CRunningGames &GetRunningGames() { return m_runningGames; }
	CDepotBuilder &GetDepotBuilder() const { return *m_pDepotBuilder; }
	CDepotDownloadMgr &GetDownloadManager() const { return *m_pDownloadManager; }
	CUserAppInfo &GetAppInfo() const { return *m_pAppInfo; }
	CUserAppManager &GetAppManager() const { return *m_pAppManager; }
	CUserFriends &UserFriends() const { return *m_pUserFriends; }
	CUserRemoteStorage &GetRemoteStorage() const { return *m_pRemoteStorage; }
	CUserWorkshop &GetWorkshop() const { return *m_pWorkshop; }
	CClientAudio &GetClientAudio() const { return *m_pClientAudio; }
	CUserScreenshots &GetScreenshots() const { return *m_pScreenshots; }
	CFavorites &GetFavorites() { return m_favorites; }
	CMasterServerQueries &GetMasterServerQueries() { return m_masterServerQueries; }
	CUserLobbies &GetLobbies() { return m_lobbies; }
	CUserMatchmaking *GetUserMatchmakingForCurrentApp() { return m_lobbies.GetUserMatchmakingForCurrentApp(); }
	IClientUnifiedServiceTransport *GetUnifiedServiceTransport() { return &m_serviceTransport; }

	// Methods of IClientUser that CBaseUser already has.
	HTavokUser GetHTavokUser() override { return CBaseUser::GetHTavokUser(); }
	CTavokID GetTavokID() override { return CBaseUser::GetTavokID(); }
	bool BLoggedOn() override { return CBaseUser::BLoggedOn(); }
	ELogonState GetLogonState() override { return CBaseUser::GetLogonState(); }
	bool BConnected() override { return CBaseUser::BConnected(); }
	bool BTryingToLogin() override { return CBaseUser::BTryingToLogin(); }
	uint64 GetCurrentSessionToken() override { return CBaseUser::GetCurrentSessionToken(); }
	void SetCellID( CellID_t unCellID ) override { CBaseUser::SetCellID( unCellID ); }
	void SetWinningPingTimeForCellID( uint32 msPing ) override { CBaseUser::SetWinningPingTimeForCellID( msPing ); }
	uint32 RaiseConnectionPriority( EConnectionPriority ePriority ) override;
	void ResetConnectionPriority( uint32 hPriority ) override { CBaseUser::ResetConnectionPriority( hPriority ); }
	void Test_FakeConnectionTimeout() override { CBaseUser::Test_FakeConnectionTimeout(); }
	void TrackTavokUsageEvent( uint32 eEvent, const void *pvKeyValues, int32 cubKeyValues ) override;
	void TrackTavokGUIUsage( const char *pchElement ) override { CBaseUser::TrackTavokGUIUsage( pchElement ); }
	void PostUIResultToClientJob( JobID_t jobID, EResult eResult ) override;

	// Logging on and off (user.logon.cpp). The outcome comes as a callback of the session. LogOn does nothing, and posts
	// nothing, while a logon is under way or complete; the two methods after it still replace the credentials until these
	// have been sent. A second LogOff, or a LogOn, cuts the connection of a session that is logging off.
	void LogOn( bool bInteractive, CTavokID tavokID ) override;
	void LogOnWithPassword( bool bInteractive, const char *pchAccountName, const char *pchPassword ) override;
	void LogOnAndCreateNewTavokAccountIfNeeded( bool bInteractive ) override;
	void LogOff() override;
	CTavokID GetConsoleTavokID() override;
	bool GetEmailDomainFromLogonFailure( char *pchDomain, int32 cchDomain ) override;
	bool BIsBehindNAT() override;
	uint32 GetAccountID() { return GetTavokID().GetAccountID(); }

	// For requests that are made before anybody is logged on, such as creating an account. Drops the held messages. Like LogOn,
	// it changes nothing while there is a session. The job that calls it holds the lock until it has logged off again.
	void LogOnAsAnonymousUser( const char *pchAccountName );
	CLock &GetAnonymousLogOnLock() { return m_lockAnonymousLogOn; }

	// The session calls these just before and just after it posts TavokServersConnected_t.
	void OnLogonAccepted();
	void OnLoggedOn();

	// Credentials (user.credentials.cpp). After a logon the service sends a login key, which replaces the password. With
	// bRemember the key is cached on disk; a password never is. Setting a password deletes the account's cached key.
	// Naming another account than that of a live session logs the user off first.
	void SetLoginInformation( const char *pchAccountName, const char *pchPassword, bool bRemember ) override;

	// Prepares a logon with the cached key, and returns false if there is none. With bKnownIdentity it returns instead
	// whether the account's id and its old-protocol ticket are remembered.
	bool SetAccountNameForCachedCredentialLogin( const char *pchAccountName, bool bKnownIdentity ) override;
	void ClearAllLoginInformation() override;
	void Set2ndFactorAuthCode( const char *pchCode, bool bDontRememberComputer ) override;
	bool GetAccountName( char *pchName, int32 cchName ) override;  // false if it does not fit
	bool IsPasswordRemembered() override;
	void OnNewLoginKey( const char *pchLoginKey );
	void OnPasswordChanged( const char *pchPassword );

	// Remembers the id for offline mode and for the next logon. A zero id forgets it.
	void SaveTavokIDForAccountName( const char *pchAccountName, CTavokID tavokID );

	// Credentials and tickets of the older protocol, "Tavok2". SetPasswordFromTavok2 returns true if it ignored the password.
	void SetAccountNameFromTavok2( const char *pchAccountName ) override;
	bool SetPasswordFromTavok2( const char *pchPassword ) override;
	void SetTavok2Ticket( const void *pvTicket, int32 cubTicket ) override;
	bool BExistsTavok2Ticket() override { return LoadTavok2Ticket( false ); }
	void SetTavok2FullASTicket( const void *pvTicket, int32 cubTicket ) override;
	uint32 GetTavok2FullASTicket( void *pvTicket, int32 cubTicket ) override;
	void SaveTavok2Ticket( const void *pvTicket, uint32 cubTicket );

	// Account values and small requests (user.account.cpp).
	bool SetEmail( const char *pchEmail ) override;  // false, with no change, for an invalid address
	bool GetEmail( char *pchEmail, int32 cchEmail, bool *pbValidated ) override;
	void SetEmailInfo( uint32 unPolicyFlags, bool bValidated );
	uint32 GetAccountSecurityPolicyFlags() override { return m_account.m_unSecurityPolicyFlags; }
	void SetAccountCreationTime( RTime32 rtime ) override;
	void SetAccountLimited( bool bLimited ) override { m_account.m_bLimited = bLimited; }
	bool BIsAccountLimited() override;
	void SetAccountCommunityBanned( bool bBanned ) override { m_account.m_bCommunityBanned = bBanned; }
	bool BIsAccountCommunityBanned() override { return m_account.m_bCommunityBanned; }
	bool BSupportUser() override;
	bool BPromptToVerifyEmail() override { return GetAccountFlags() & k_EAccountFlagsForceEmailVerification; }
	bool BPromptToChangePassword() override { return GetAccountFlags() & k_EAccountFlagsForcePasswordChange; }
	bool BAccountLocked() override { return GetAccountFlags() & k_EAccountFlagsLogonExtraSecurity; }
	bool BAccountShouldShowLockUI() override { return GetAccountFlags() & k_EAccountFlagsLogonExtraSecurityDisabled; }
	bool BAccountLockedByIPT() override { return m_account.m_guard.m_bLockedByIPT; }
	uint32 GetCountAuthedComputers() override { return m_account.m_guard.m_cAuthedComputers; }
	uint32 GetTavokGuardProvider() override { return m_account.m_guard.m_nProvider; }
	bool GetTavokGuardRequireCodeByDefault() override { return m_account.m_guard.m_bRequireCodeByDefault; }
	bool ShowTavokGuardProviderOptions() override { return m_account.m_guard.m_bShowProviderOptions; }
	bool TavokGuardProviderMobileIsOption() override { return m_account.m_guard.m_bMobileProviderIsOption; }
	uint32 GetMarketingMessageCount() override { return m_account.m_vecMarketingMessages.Count(); }
	bool GetMarketingMessage( uint32 iMessage, GID_t *pgid, char *pchURL, int32 cchURL, uint32 *punFlags ) override;
	void AddMarketingMessage( GID_t gid, const char *pchURL, uint32 unFlags );
	void ClearMarketingMessages() { m_account.m_vecMarketingMessages.RemoveAll(); }
	void AcknowledgeMessageByGID( const char *pchMessageGID ) override;  // held until the next logon if need be
	void AckSystemIM( GID_t gidMessage ) override;

	// Requests about the account. Each starts a job of jobs/, which reports with a callback of public/callbacks/user.h.
	// CreateAccount, ResetPassword and RequestForgottenPasswordEmail log the user off first.
	void CreateAccount( const char *pchAccountName, const char *pchPassword, const char *pchEmail, uint32 unUnused,
		const char *pchQuestion, const char *pchAnswer ) override;
	TavokAPICall_t ResetPassword( const char *pchAccountName, const char *pchText2, const char *pchText3, const char *pchText4,
		const char *pchText5 ) override;
	void RequestForgottenPasswordEmail( const char *pchAccountName, const char *pchPassword ) override;
	void VerifyPassword( const char *pchPassword ) override;
	void ChangePassword( const char *pchPassword, const char *pchNewPassword ) override;
	void ChangePasswordWithCode( const char *pchPassword, const char *pchCode, const char *pchNewPassword ) override;
	void ChangeEmail( const char *pchPassword, const char *pchNewEmail ) override;
	void ChangeEmailWithCode( const char *pchPassword, const char *pchCode, const char *pchNewEmail, bool bFinal ) override;
	void ChangeSecretQuestionAndAnswer(
		const char *pchPassword, uint32 unUnused, const char *pchQuestion, const char *pchAnswer ) override;
	void ChangeSecretQuestionAndAnswerWithCode(
		const char *pchPassword, const char *pchCode, const char *pchQuestion, const char *pchAnswer ) override;
	void RequestChangeEmail( const char *pchPassword, uint32 unKind ) override;
	void SendValidationEmail() override;
	void FindAccountsByEmailAddress( const char *pchEmail ) override;
	void GetNumAccountsWithEmailAddress( const char *pchEmail ) override;
	void IsAccountNameInUse( const char *pchAccountName ) override;

	// Machine authorization (jobs/): the sentry file, and one-time passwords (OTP) from a hardware provider (IPT).
	void ChangeTwoFactorAuthOptions( uint32 unOption ) override;
	void ChangeTavokGuardOptions( uint32 unProvider, bool bRequireCodeByDefault ) override;
	bool BAccountCanUseIPT() override;
	bool BAccountHasIPTConfig() override;

	// Writes 20 bytes on k_EResultOK. k_EResultFail if no file is known, k_EResultFileNotFound if it cannot be read.
	EResult GetSentryFileHash( uint8 *pubSHA );

	// The identifier, whose buffer may be NULL, is empty if this machine has no one-time password for the account.
	EResult GetOTPInfo( char *pchIdentifier, int cchIdentifier, int32 *pnType, uint32 *punValue );

	// The user interface's answer to ClientAppListRequest_t (jobs/). Ignored unless a request is waiting.
	void GetClientAppListResponse_AddApp( const ClientAppInfo *pApp ) override;
	void GetClientAppListResponse_AddDLC( AppId_t nAppID, bool bInstalled ) override;
	void GetClientAppListResponse_Done( uint64 cubAvailable ) override;
	JobID_t GetAppListJobID() const { return m_jobIDAppList; }
	void SetAppListJobID( JobID_t jobID ) { m_jobIDAppList = jobID; }

	// Settings, folders and statistics (user.config.cpp).
	bool SetConfigString( uint32 eSection, const char *pchKey, const char *pchValue ) override;
	bool GetConfigString( uint32 eSection, const char *pchKey, char *pchValue, int32 cchValue ) override;
	bool SetConfigInt( uint32 eSection, const char *pchKey, int32 nValue ) override;
	bool GetConfigInt( uint32 eSection, const char *pchKey, int32 *pnValue ) override;
	bool GetConfigStoreKeyName( uint32 eSection, const char *pchKey, char *pchName, int32 cchName ) override;
	bool SetLanguage( const char *pchLanguage ) override;
	bool GetLanguage( char *pchLanguage, int32 cchLanguage ) override;
	const char *GetUserBaseFolder() override;

	// Both create the folder. They return false if its path does not fit.
	bool GetUserConfigFolder( char *pchFolder, int32 cchFolder ) override;
	bool GetUserDataFolder( CGameID gameID, char *pchFolder, int32 cchFolder ) override;

	void TrackAppUsageEvent( CGameID gameID, uint32 eEvent, const char *pchExtraInfo ) override;
	void TrackNatTraversalStat( const NatTraversalStat_t *pStat ) override;
	void SetClientStat( EClientStat eStat, int64 llValue, AppId_t nAppID, CellID_t unCellID, DepotId_t unDepotID ) override;

	// Depot keys are secrets of the account, of at most 128 bytes. Setting an empty key removes the stored one.
	void SetDepotDecryptionKey( DepotId_t unDepotID, const CUtlBuffer &bufKey );
	bool BGetDepotDecryptionKey( DepotId_t unDepotID, CUtlBuffer *pbufKey );

	// The user's pipes (user.pipes.cpp). The primary chat destination is the user interface that shows friends and chat;
	// when its pipe goes, the one before it takes over.
	void SetSelfAsPrimaryChatDestination() override;
	bool IsPrimaryChatDestination() override;
	bool BHasChatDestination() const { return !m_vecHServerPipeChatDestination.IsEmpty(); }
	void SetCurrentUIMode( uint32 eUIMode );
	void SetComputerInUse() override;
	bool BIsAPICallFromGame() const;
	void SendGameWebCallback( AppId_t nAppID, const char *pchURL ) override;
	void OptionalDLCInstallation( AppId_t nAppID, bool bInstall ) override;

	// Info about apps and packages, and install scripts (user.packages.cpp).
	// GetAppInfoValue returns the string at a path such as "common/type"; it is empty if the app has none.
	CUtlString GetAppInfoValue( AppId_t nAppID, const char *pchPath );
	bool BPackageIncludes( PackageId_t unPackageID, uint32 unAppOrDepotID );
	int32 GetPackageName( PackageId_t unPackageID, char *pchName, int32 cchName ) override;
	bool GetPackageInfo( PackageId_t unPackageID, uint32 *pcApps, uint32 *pcDepots, uint32 *peBillingType, uint32 *peLicenseType,
		uint32 *peStatus, uint32 *punNumber6, uint32 *punNumber7, uint32 *punNumber8, bool *pbRequiresShipping,
		bool *pbFlag ) override;
	uint32 GetAppsInPackage(
		PackageId_t unPackageID, AppId_t *pnIDs, int32 cMaxIDs, bool bExcludeDepots, bool bExcludeApps ) override;
	int32 GetPackageExtendedInfo( PackageId_t unPackageID, void *pvData, int32 cubData, bool bUseSymbols ) override;
	bool RunInstallScript(
		const AppId_t *pnAppIDs, int32 cAppIDs, const char *pchText1, const char *pchText2, bool bUninstall ) override;
	AppId_t IsInstallScriptRunning() override;
	bool GetInstallScriptState( char *pchText, int32 cchText, uint32 *punNumber1, uint32 *punNumber2 ) override;

	// Games (user.games.cpp); see also GetRunningGames.
	bool BIsGameRunning( CGameID gameID ) override { return m_runningGames.FindClientGame( gameID ) >= 0; }
	bool BIsAnyGameRunning() override { return m_runningGames.Count() > 0; }
	uint32 NumGamesRunning() override { return m_runningGames.Count(); }
	CGameID GetRunningGameID( uint32 iGame ) override;
	bool BGetAppMinutesPlayed( AppId_t nAppID, int32 *pcMinutesForever, int32 *pcMinutesLastTwoWeeks ) override;
	bool BIsAppOverlayEnabled( AppId_t nAppID ) override;
	bool BGetGuideURL( AppId_t nAppID, char *pchURL, int32 cchURL ) override;

	// Whether a pipe may register as this game. Some apps allow that only once the client has launched them.
	bool BCheckIPCAppID( CGameID gameID );

	// Starts a game with the environment that tells it its app and account, and tracks it (user.launch.cpp). Without
	// bUseShellExecute the command line is run by "/bin/sh", and the application name is not used.
	bool SpawnProcess( uint32 unUnused1, uint32 unUnused2, const char *pchApplication, const char *pchCommandLine,
		uint32 unCreationFlags, const char *pchWorkingFolder, CGameID gameID, AppId_t nAppID, const char *pchGameName,
		bool bUseShellExecute ) override;

	// Proving to game servers and other players who the user is (user.auth.cpp). The game is that of the calling pipe.
	// A buffer that is too small gives 0.
	HAuthTicket GetAuthSessionTicket( void *pvTicket, int32 cubMaxTicket, uint32 *pcubTicket ) override;
	EBeginAuthSessionResult BeginAuthSession( const void *pvTicket, int32 cubTicket, CTavokID tavokID ) override;
	void EndAuthSession( CTavokID tavokID ) override;
	void CancelAuthTicket( HAuthTicket hAuthTicket ) override;
	int32 InitiateGameConnection( void *pvAuthBlob, int32 cubMaxAuthBlob, CTavokID tavokIDServer, CGameID gameID,
		uint32 unIPServer, uint16 usPortServer, bool bSecure ) override;
	int32 InitiateGameConnectionOld( void *pvAuthBlob, int32 cubMaxAuthBlob, CTavokID tavokIDServer, CGameID gameID,
		uint32 unIPServer, uint16 usPortServer, bool bSecure, const void *pvOldKey, int32 cubOldKey ) override;
	void TerminateGameConnection( uint32 unIPServer, uint16 usPortServer ) override;
	void AdvertiseGame( CGameID gameID, CTavokID tavokIDServer, uint32 unIPServer, uint16 usPortServer ) override;
	bool BGameConnectTokensAvailable() override;

	// For the session: the service has sent the id of a game server.
	void UpdateGameServerTavokID(
		CGameID gameID, uint32 unIPServer, uint16 usPortServer, std::span< const uint8 > token, CTavokID tavokIDServer );

	// For messages that the service must get even if the user is logged off now.
	CHeldMessages &GetHeldMessages() { return m_heldMessages; }

	// Tokens for the web (user.tokens.cpp). An OAuth token belongs to the app of the calling pipe.
	TavokAPICall_t RequestWebAuthToken() override;  // 0 in offline mode
	bool GetCurrentWebAuthToken( char *pchToken, int32 cchToken ) override;
	TavokAPICall_t RequestOAuthTokenForApp( const char *pchScope ) override;
	bool GetOAuthTokenForApp( void *pvToken, int32 cubToken, uint32 *pcubToken ) override;
	void InvalidateOAuthTokenForApp() override;

	// Surveys and notifications (user.surveys.cpp).
	TavokAPICall_t RequestSpecialSurvey( uint32 unSurveyID ) override;
	TavokAPICall_t SendSpecialSurveyResponse( uint32 unSurveyID, const void *pvData, int32 cubData ) override;
	void RequestNotifications() override;

private:
	void OnServerPipeReleased( HTavokPipe hPipe ) override;
	HTavokPipe GetPrimaryChatDestination() const;
	void NotifyPrimaryChatDestinationChanged( HTavokPipe hPipePrev );
	void SendUIMode();

	void OnTavokServersConnected( TavokServersConnected_t *pConnected );
	CTavokID GetProvisionalTavokID() const;
	void SetSessionAccount( CTavokID tavokID );
	void ClaimAccount();
	void LoadUserConfig();

	void EndSessionOfOtherAccount( const char *pchAccountName );
	void SetSessionAccountName( const char *pchAccountName );
	void ForgetLoginKey();
	bool GetTavokIDForAccountName( const char *pchAccountName );
	bool LoadTavok2Ticket( bool bApply );
	void PostLoginInformationSet();

	void RecordGameServer( CGameID gameID, const GameServerInfo_t &server, std::span< const uint8 > token );

	CInternalCallback< CUser, TavokServersConnected_t > m_CallbackServersConnected;

	AccountValues_t m_account;
	bool m_bEmailSetSinceLogoff = false;  // then the address is meant for the next account
	CUtlString m_sLanguage = "english";

	uint32 m_unAccountIDLoaded = 0;         // whose stored state the parts have; 0 if a logon is about to read it
	bool m_bHaveLoginKey = false;           // the session holds a key in place of a password
	bool m_bCachedCredentialLogon = false;  // the account name was given without a password
	bool m_bGuardCodeTried = false;         // by a logon, since it was set
	CLock m_lockAnonymousLogOn;

	CUtlVector< HTavokPipe > m_vecHServerPipeChatDestination;  // the primary one first, then the earlier ones
	uint32 m_eUIMode = 0;

	JobID_t m_jobIDNotifications = k_GIDNil;
	JobID_t m_jobIDAppList = k_GIDNil;

	const std::unique_ptr< CDepotDownloadMgr > m_pDownloadManager;  // before its clients, which withdraw when they go
	const std::unique_ptr< CDepotBuilder > m_pDepotBuilder;
	CUserLicenses m_licenses{ *this };
	CPurchases m_purchases{ *this };
	CHeldMessages m_heldMessages{ GetCMInterface() };
	CRunningGames m_runningGames{ *this };
	CFavorites m_favorites{ *this };
	CMasterServerQueries m_masterServerQueries{ *this };
	CClientUnifiedServiceTransport m_serviceTransport{ *this };
	std::unique_ptr< CUserStats > m_pUserStats;
	std::unique_ptr< CUserFriends > m_pUserFriends;
	CUserLobbies m_lobbies{ *this };
	std::unique_ptr< CUserAppInfo > m_pAppInfo;
	std::unique_ptr< CUserAppManager > m_pAppManager;
	std::unique_ptr< CClientAudio > m_pClientAudio;
	std::unique_ptr< CUserRemoteStorage > m_pRemoteStorage;
	std::unique_ptr< CUserWorkshop > m_pWorkshop;
	std::unique_ptr< CClientCloudSchedule > m_pCloudSchedule;
	std::unique_ptr< CUserScreenshots > m_pScreenshots;
};

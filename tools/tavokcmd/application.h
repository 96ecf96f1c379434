#pragma once

// tavokcmd, the installer for operators of dedicated servers. docs/tavokcmd.md is its manual.
//
// It does no network or disk work itself. It loads the client library, creates a user there, and then only reacts to
// callbacks, on one thread:
//
//	LogOn -> connected -> licences known -+- list ---> app info has arrived -------------------> Exit
//	                                      +- uninstall -----------------------> state changes -> Exit
//	                                      +- update -> app info has arrived --> state changes -> Exit
//
// Retries and time limits belong to the library. Only list and Exit have a time limit of their own.
//
//	application.cpp            the library, the logon, the main loop, the output
//	application.options.cpp    checking the command line, reading a script
//	application.commands.cpp   list, update and uninstall

#include "public/callbacks/apps.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/session.h"
#include "public/callbacks/user.h"
#include "tools/tavokcmd/callbackdispatcher.h"
#include "tools/tavokcmd/commandline.h"

#include <memory>

class CApplication
{
public:
	static constexpr unsigned k_cMillisecPerFrame = 100;

	CApplication( int argc, char **argv );

	// The steps of the start, in this order. A step that returns false has printed why.
	[[nodiscard]] bool CheckCommandline();
	[[nodiscard]] bool InitTavok();
	[[nodiscard]] bool LogOn();

	// Handles callbacks and redraws the progress line. Returns false when the program is to end.
	[[nodiscard]] bool RunFrame();

	// Logs off and releases what the start has obtained, however far the start came.
	void ShutdownTavok();

	int GetExitCode() const { return m_nExitCode; }

private:
	enum EInstallResult
	{
		k_EInstallResultFailed,
		k_EInstallResultStarted,
		k_EInstallResultUpToDate,
	};

	// What the program needs in order to go on. Each of these comes again later, and is then passed over.
	enum EWaitingFor
	{
		k_EWaitingForLogOn,
		k_EWaitingForLicenses,
		k_EWaitingForEmptyQueue,  // app info has been requested, but what is queued may be older than the request
		k_EWaitingForAppInfo,
		k_EWaitingForNothing,
	};

	struct CloseLibrary_t
	{
		void operator()( void *hLibrary ) const;
	};
	using Library_t = std::unique_ptr< void, CloseLibrary_t >;

	void LoadLibraries();
	void WaitForOtherRun();
	bool ParseScript( const char *pchPath );
	bool BLogOnWithAccount( const char *pchAccount );
	bool BReconnects() const;
	bool BCredentialsArePending() const;
	bool BMustWaitForCredentials();

	bool BIsCommand( const char *pchCommand ) const;
	AppId_t GetGame() const { return m_CommandLine.ParmValue( "-game", 0 ); }

	void ShowAvailableApps();
	void RequestAppInfo( EWaitingFor eNext );
	void OnQueueEmpty();
	void SelectBranch( AppId_t nAppID, const char *pchBranch, const char *pchPassword );
	EInstallResult InstallOrUpdateApp( AppId_t nAppID, bool bValidate, const char *pchBeta, const char *pchBetaPassword );
	bool UninstallApp( AppId_t nAppID );
	void ShowProgress();

	// Prints how an install, update or uninstall has ended, and exits.
	void Finish( EAppUpdateError eError, const char *pchCommand, const char *pchSuccess );

	// Ends the main loop. If a password is to be remembered, it first waits up to ten seconds for that.
	void Exit( int nExitCode );

	void TellWhereTheLogsAre();

	// Msg prints to the standard output and Error to the error output. ProgressMsg prints a line without an end, which
	// the next ProgressMsg overwrites.
	void Msg( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	void Error( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	void ProgressMsg( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );
	void Print( FILE *pStream, const char *pchFormat, va_list args ) PRINTF_FORMAT( 3, 0 );

	void OnConnected( const TavokServersConnected_t * );
	void OnConnectFailure( const TavokServerConnectFailure_t *pFailure );
	void OnDisconnected( const TavokServersDisconnected_t *pDisconnection );
	void OnAppInfoUpdateComplete( const AppInfoUpdateComplete_t *pComplete );
	void OnAppEventStateChange( const AppEventStateChange_t *pChange );
	void OnLogOnCredentialsChanged( const LogOnCredentialsChanged_t * );
	void OnLicensesUpdated( const LicensesUpdated_t * );

	void OnInstallStateChange( const AppEventStateChange_t &change );
	void OnUninstallStateChange( const AppEventStateChange_t &change );

	bool m_bProgressLineOpen = false;
	int m_cchProgressLine = 0;

	CCommandLine m_CommandLine;
	Library_t m_phTavokLib;
	Library_t m_phClientLib;
	std::string m_strLoaderError;  // why m_phClientLib is empty

	// The app whose state changes decide how the program ends.
	AppId_t m_nInstallAppID = k_uAppIdInvalid;
	AppId_t m_nUninstallAppID = k_uAppIdInvalid;

	EWaitingFor m_eWaitingFor = k_EWaitingForLogOn;
	bool m_bAppInfoPassedOver = false;
	int m_cFramesToList = 0;  // until "list" shows what it knows: 1 is this frame, 0 is never
	bool m_bWaitingForCredentials = false;
	int m_cFramesToWaitForCredentials = 10'000 / k_cMillisecPerFrame;  // counts from the end of the command
	bool m_bExitRequested = false;
	int m_nExitCode = 0;

	template < class TRecord >
	using Callback_t = CCallback< CApplication, TRecord >;
	Callback_t< TavokServersConnected_t > m_callbackConnected{ this, &CApplication::OnConnected };
	Callback_t< TavokServerConnectFailure_t > m_callbackConnectFailure{ this, &CApplication::OnConnectFailure };
	Callback_t< TavokServersDisconnected_t > m_callbackDisconnected{ this, &CApplication::OnDisconnected };
	Callback_t< AppInfoUpdateComplete_t > m_callbackAppInfo{ this, &CApplication::OnAppInfoUpdateComplete };
	Callback_t< AppEventStateChange_t > m_callbackAppState{ this, &CApplication::OnAppEventStateChange };
	Callback_t< LogOnCredentialsChanged_t > m_callbackCredentials{ this, &CApplication::OnLogOnCredentialsChanged };
	Callback_t< LicensesUpdated_t > m_callbackLicenses{ this, &CApplication::OnLicensesUpdated };
};

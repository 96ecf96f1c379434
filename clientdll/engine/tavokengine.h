#pragma once

// The engine is the server behind every pipe. It owns the users, runs their frames, and keeps what they all share: the
// job manager, the install configuration, the HTTP client, the universe, the cell id and the service's clock.
//
//	GTavokEngine().PostCallbackToAllUsers( CellIDChanged_t{ unCellID } );
//
// A process has at most one. It is built on first use, starts with the first user (InitIPC), and is destroyed by
// ShutdownTavokEngine, after which the next use builds a new one.
//
//  - Everything here belongs to the main loop, which runs on the IPC server's worker thread. Code on another thread,
//    such as a console command, goes through RunOnMainLoop.
//  - Engine code never calls an interface proxy: it would wait for a reply from its own thread.
//
// Hosts do not see this class. They hold the client object of tavokclient.h, and reach the engine through a pipe.

#include "clientdll/engine/apidebug.h"
#include "common/ipc/ipcserver.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/netadr.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlstring.h"
#include "interfaces/iclientutils.h"
#include "public/callbacks/callback.h"

#include <functional>
#include <memory>

class CAppInfoCache;
class CApplicationManager;
class CBaseUser;
class CCDNCache;
class CConfigStore;
class CHTTPClient;
class CLegacyLibrary;
class COverlayLauncher;
class CPackageInfoCache;
class CProductInfoSchedule;
class CUser;

// The ping time that goes with a cell id which nobody has measured.
constexpr uint32 k_unPingTimeUnknown = 0x7FFFFFFF;

// The byte that follows k_EClientCommandConnectUser in a request.
enum EConnectUserType : uint8
{
	k_EConnectUserCreateGlobal = 1,  // a u8 account type follows
	k_EConnectUserToGlobal = 2,
	k_EConnectUserCreateLocal = 3,  // a u8 account type follows
	k_EConnectUserToExisting = 4,   // a user handle follows
};

// The reply to k_EConnectUserToGlobal while there is no global user.
constexpr HTavokUser k_hNoGlobalUser = -1;

class CTavokEngine final : public CIPCServer, public IClientUtils
{
public:
	CTavokEngine();
	~CTavokEngine() override;

	// Starts the engine, unless it runs already. A game server passes its app id.
	bool InitIPC( const char *pchName, bool bCrossProcess, bool bCrossSession, bool bStartThread, EAccountType eAccountType,
		AppId_t unAppID );

	// Stops all threads, closes every pipe, deletes every user and saves what must outlive the process. The object cannot
	// be started again. This also runs when the process exits without a shutdown.
	void ShutdownIPC() override;

	// True before InitIPC and from the start of ShutdownIPC. Nothing is posted to pipes then, and no API job starts.
	bool BIsNotRunning() const { return m_eEngineState != k_EEngineStateRunning; }

	// For any thread. Runs the function on the main loop and returns when it has run. It runs directly if the caller
	// is the main loop, or if there is no worker thread.
	void RunOnMainLoop( const std::function< void() > &fn );

	// What the users share.

	CConfigStore &GetConfigStore() const { return *m_pConfigStore; }    // holds the install store
	CHTTPClient *GetHTTPClient() const { return m_pHTTPClient.get(); }  // NULL while the engine is not running
	CCDNCache &GetCDNCache() const { return *m_pCDNCache; }
	CLegacyLibrary &GetLegacyLibrary() const { return *m_pLegacyLibrary; }
	CAppInfoCache &GetAppInfoCache() const { return *m_pAppInfoCache; }
	CPackageInfoCache &GetPackageInfoCache() const { return *m_pPackageInfoCache; }
	CProductInfoSchedule &GetProductInfoSchedule() const { return *m_pProductInfoSchedule; }
	CApplicationManager &GetApplicationManager() const { return *m_pApplicationManager; }

	// Users and their pipes.

	const CUtlVector< CBaseUser * > &GetUsers() const { return m_vecPUsers; }  // by ascending handle
	CBaseUser *FindUser( HTavokUser hUser ) const;
	CUser *FindFirstClientUser() const;

	// The global user, if there is one and its account id is valid.
	CUser *GetGlobalClientUser() const;

	// 0 for a pipe that has registered no app. Asserts if no call is being served.
	AppId_t GetAppIDForCurrentPipe() const;
	AppId_t GetAppIDForPipe( HTavokPipe hPipe ) const { return m_mapPipeToAppID.FindOrDefault( hPipe ); }
	bool BAppIDHasPipe( AppId_t unAppID ) const;  // always true for app 0

	// A pipe of this user that has registered the app, and whose process runs. NULL if there is none, and for app 0.
	const CServerPipe *FindPipeOfApp( AppId_t unAppID, const CBaseUser &user );

	// Callbacks. Components post through their user (CBaseUser::PostCallbackToAll and its kin), which picks the pipes.

	// Returns false if the pipe is gone.
	bool PostCallbackToPipe( HTavokPipe hPipe, HTavokUser hUser, const CTavokCallback &callback );

	// Queues one copy for each user that the pipe holds.
	void PostCallbackToAllUsersOfPipe( HTavokPipe hPipe, const CTavokCallback &callback );

	// Calls PostCallbackToAll of every user.
	void PostCallbackToAllUsers( const CTavokCallback &callback );

	// Calls the listeners of internalcallbacks.h.
	void PostInternalCallback( HTavokUser hUser, const CTavokCallback &callback );

	// Completes an asynchronous call: keeps the result until the host fetches it, and tells the pipe. Without a user, the
	// pipe is told once for each of its users.
	void PostAPICallResult( CBaseUser *pUser, TavokAPICall_t hCall, HTavokPipe hPipe, const CTavokCallback &result );

	// For any thread. Sends the text to the pipe that switched API debugging on, with the reply to its present or next call.
	void SpewAPIDebugText( const char *pchText );

	// What the session learns from the service.

	void SetConnectedUniverse( EUniverse eUniverse );
	void SetServerRealTime( RTime32 rtServerTime );
	double GetServerTimeAsDouble() const;  // seconds since 2010-08-25 16:51:24 UTC on the service's clock
	void SetIPCountry( const char *pchCountry );

	// A new cell id is posted to every user.
	void SetCellID( CellID_t unCellID );
	uint32 GetWinningPingTimeForCellID() const { return m_unWinningPingTimeForCellID; }
	void SetWinningPingTimeForCellID( uint32 unPingTime ) { m_unWinningPingTimeForCellID = unPingTime; }

	// Server lists.

	// If it is not empty, sessions use these CM servers and no others.
	CUtlVector< netadr_t > &GetCMOverride() { return m_vecCMOverride; }

	// Keeps a list of type "CM" or "CS" for the next start: as many entries as the configuration store takes. A "CS" list
	// also schedules the search for the best cell. Always returns true.
	bool BUpdateCachedServerList( const char *pchServerType, const CUtlVector< netadr_t > &vecAddresses, int nVersion );

	// Returns false, and deletes the stored list, if it is empty or has another version. The vector is then unchanged.
	bool BReadCachedServerList( const char *pchServerType, CUtlVector< netadr_t > &vecAddresses, int nExpectedVersion );

	// Replaces the vector by the entries of "10.0.0.1:27017;10.0.0.2:27017" that have an address and a port.
	static void ParseServerAddressList( const char *pchList, CUtlVector< netadr_t > &vecAddresses );

	// The machine and the host.

	void UpdateComputerActiveTime();
	bool BGetBootstrapperVersion( uint64 *pulVersion );  // false and 0 if neither the host nor the older library knows it
	bool BP2PVoiceEnabled() const { return m_bP2PVoiceEnabled; }
	static void AddInstallPathToEnvPath();

	// IClientUtils. "The current pipe" is the pipe whose call is being served.

	const char *GetInstallPath() override;
	const char *GetUserBaseFolderInstallImage() override;
	const char *GetManagedContentRoot() override;
	uint32 GetSecondsSinceAppActive() override;
	uint32 GetSecondsSinceComputerActive() override;
	void SetComputerActive() override;
	EUniverse GetConnectedUniverse() override { return m_eUniverse; }
	RTime32 GetServerRealTime() override;  // by the service's clock, once the user has logged on
	const char *GetIPCountry() override;   // "DE"; "" before the first logon
	bool GetImageSize( int32 iImage, uint32 *pnWidth, uint32 *pnHeight ) override;  // see CCDNCache
	bool GetImageRGBA( int32 iImage, void *pubDest, int32 cubDest ) override;
	bool GetCSERIPPort( uint32 *punIP, uint16 *pusPort ) override;
	uint32 GetNumRunningApps() override;
	uint8 GetCurrentBatteryPower() override;  // percent; 255 on mains power
	void SetOfflineMode( bool bOffline ) override { m_bOfflineMode = bOffline; }
	bool GetOfflineMode() override { return m_bOfflineMode; }
	AppId_t SetAppIDForCurrentPipe( AppId_t unAppID, bool bTrackProcess ) override;
	AppId_t GetAppID() override { return GetAppIDForCurrentPipe(); }
	void SetAPIDebuggingActive( bool bActive, bool bVerbose ) override;
	bool IsAPICallCompleted( TavokAPICall_t hCall, bool *pbFailed ) override;  // see TavokAPICallCompleted_t
	EAPICallFailure GetAPICallFailureReason( TavokAPICall_t hCall ) override;
	bool GetAPICallResult(
		TavokAPICall_t hCall, void *pCallback, int32 cubCallback, int32 iCallbackExpected, bool *pbFailed ) override;
	bool SignalAppsToShutDown() override;
	CellID_t GetCellID() override { return m_unCellID; }
	bool BIsGlobalInstance() override { return m_hGlobalUser != k_hTavokUserInvalid; }
	uint64 GetBuildID() override;
	void SetCurrentUIMode( uint32 eUIMode ) override;
	bool ShowGamepadTextInput( uint32 eInputMode, uint32 eLineInputMode, const char *pchDescription, uint32 unCharMax ) override;
	uint32 GetEnteredGamepadTextLength() override;
	bool GetEnteredGamepadTextInput( char *pchText, int32 cchText ) override;
	void GamepadTextInputClosed( HTavokPipe hPipe, bool bSubmitted, const char *pchText ) override;
	void SetSpew( uint32 iLogGroup, uint32 nConsoleLevel, uint32 nLogLevel ) override;

	void Validate( CValidator &validator, const char *pchName );

	// CIPCServer.

	IPCServerMapAndMutex_t *GetIPCServerMap() override { return &m_IPCServerMap; }
	bool HandleMessage( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override;
	bool BMainLoop( uint64 *pcCyclesOnce, uint64 *pcCyclesRepeated ) override;
	bool HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override;
	void ReleaseServerPipe( HTavokPipe hPipe ) override;
	bool StartThread() override;

private:
	int GetNetworkWaitDescriptor() override;

	enum EEngineState
	{
		k_EEngineStateNotInitialized = 0,
		k_EEngineStateRunning = 1,
		k_EEngineStateShuttingDown = 5,
	};

	struct APICallResult_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecCallbackData.Validate( validator, pchName ); }

		EAPICallFailure m_eFailure = k_EAPICallFailureNone;
		int32 m_iCallback = 0;
		CUtlVector< uint8 > m_vecCallbackData;
	};

	// A call of RunOnMainLoop that waits. It lives on the caller's stack.
	struct WaitingCall_t
	{
		const std::function< void() > &m_fn;
		CThreadEvent m_eventDone{};
	};

	// tavokengine.cpp
	void Init( EAccountType eAccountType, AppId_t unAppID );
	void InitNetwork();
	void InitCDNCache();
	void InitHTTPClient();
	void StopWorkerThread();
	void CheckForComputerUse();
	void CheckForLowBattery();
	void RunUserFrames();
	bool BFrameFuncRunWaitingCalls( const CCycleTimer &budget );
	void RunWaitingCalls();

	// tavokengine.users.cpp
	void ConnectUser( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut );
	CBaseUser *CreateUser( EAccountType eAccountType );
	void DisconnectUser( HTavokPipe hPipe, HTavokUser hUser, bool bAllReferences );
	void DeleteUser( CBaseUser *pUser );

	// tavokengine.dispatch.cpp
	void SendPendingAPIDebugText();

	// tavokengine.config.cpp
	void LoadClientConfig();
	void ScheduledFindBestCell();

	std::atomic< EEngineState > m_eEngineState = k_EEngineStateNotInitialized;
	IPCServerMapAndMutex_t m_IPCServerMap;

	std::unique_ptr< CConfigStore > m_pConfigStore;
	std::unique_ptr< CHTTPClient > m_pHTTPClient;
	std::unique_ptr< CCDNCache > m_pCDNCache;
	std::unique_ptr< CLegacyLibrary > m_pLegacyLibrary;
	std::unique_ptr< COverlayLauncher > m_pOverlayLauncher;
	std::unique_ptr< CAppInfoCache > m_pAppInfoCache;
	std::unique_ptr< CPackageInfoCache > m_pPackageInfoCache;
	std::unique_ptr< CProductInfoSchedule > m_pProductInfoSchedule;
	std::unique_ptr< CApplicationManager > m_pApplicationManager;

	CUtlVector< CBaseUser * > m_vecPUsers;  // owned
	HTavokUser m_hTavokUserNext = 1;
	HTavokUser m_hGlobalUser = k_hTavokUserInvalid;
	int m_iNextUserRunFrame = 0;
	CBaseUser *m_pUserBeingServed = NULL;
	CUtlMap< HTavokPipe, AppId_t > m_mapPipeToAppID;
	CUtlMap< TavokAPICall_t, APICallResult_t > m_mapAPICallResults;

	CThreadMutex m_mutexWaitingCalls;  // guards the next two
	CUtlVector< WaitingCall_t * > m_vecWaitingCalls;
	bool m_bAcceptsWaitingCalls = false;
	CFrameFunction< CTavokEngine > m_FrameFuncWaitingCalls;

	CThreadMutex m_mutexAPIDebug;  // guards the next two
	HTavokPipe m_hAPIDebuggingPipe = k_hTavokPipeInvalid;
	CUtlString m_strPendingAPIDebugText;

	EUniverse m_eUniverse = k_EUniversePublic;
	RTime32 m_rtServerTime = 0;
	double m_flServerTimeSetAt = 0;  // this and the other doubles are readings of Plat_FloatTime
	char m_rgchIPCountry[10] = {};
	bool m_bOfflineMode = false;
	bool m_bP2PVoiceEnabled = true;

	CUtlVector< netadr_t > m_vecCMOverride;
	CellID_t m_unCellID = 0;
	uint32 m_unWinningPingTimeForCellID = k_unPingTimeUnknown;
	CUtlVector< netadr_t > m_vecCSAddressesToPing;
	JobID_t m_JobIDFindBestCell = k_GIDNil;
	CScheduledFunction< CTavokEngine > m_ScheduledFindBestCell{ this, &CTavokEngine::ScheduledFindBestCell };

	double m_flLastComputerUseCheckTime = 0;
	double m_flComputerActiveTime = 0;
	double m_flAppActiveTime = 0;
	CSTime m_STimeNextBatteryCheck{ 0 };

	uint64 ( *m_pfnGetBootstrapperVersion )() = NULL;
	CUtlString m_strManagedContentRoot;
	CUtlString m_strGamepadText;
};

// Builds the engine if there is none. For any thread.
CTavokEngine &GTavokEngine();

// The engine, or NULL while there is none. Users, their components and their jobs can rely on it.
extern CTavokEngine *g_pTavokEngine;

// Shuts the engine down and destroys it. Does nothing if there is none. Not for the worker thread.
void ShutdownTavokEngine();

// Prepares job ids and log levels. Only the first call in a process does anything.
void InitClientProcessOnce();

// Prints the record if it has a DESCRIBE_CALLBACK and "log_callbacks" has selected its id. Called by whatever posts it.
void LogCallbackFields( const CTavokCallback &callback );

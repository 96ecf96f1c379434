#pragma once

// What every kind of user has, be it a person's account (CUser), a game server or a content server: a session with the
// service, settings, the pipes that are attached to it, the jobs that work for it, and the parts that all kinds share.
//
// A component holds its user, and reaches the outside through it:
//
//	m_user.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );       // the service
//	m_user.PostCallbackToAll( ScoreChanged_t{ nScore } );            // the hosts
//	m_user.SetUserConfigInt( k_EUserConfigSectionApps, "Score", 1 ); // the disk
//	return m_user.StartAPIJob( new CUploadScoreJob( &m_user ) );     // work that waits; see clientjob.h
//
// The engine creates a user for a pipe. When the last pipe has gone, it calls KillDependentJobs and deletes the user, so
// neither a component nor a job outlives it. Everything here belongs to the main loop.
//
// The sources are split by topic: baseuser.cpp (life, session, pipes, jobs), .callbacks and .config.

#include "clientdll/user/base/userpart.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/callback.h"
#include "public/types/session.h"

#include <memory>

class CBaseAPIJob;
class CClientGameCoordinator;
class CClientGUIUsage;
class CClientHTTP;
class CClientNetworkingAPI;
class CCMInterface;
class CConfigStore;
class CContentServer;
class CGameServer;
class CGameStats;
class CJob;
class CSessionTickets;
class CUsageEvents;
class CUser;
class CUserStats;

// The top-level keys of the user's local store. Hosts name them by these numbers.
enum EUserConfigSection : int32
{
	k_EUserConfigSectionNews = 0,
	k_EUserConfigSectionApps = 1,
	k_EUserConfigSectionSubscriptions = 2,
	k_EUserConfigSectionGameServers = 3,
	k_EUserConfigSectionFriends = 4,
	k_EUserConfigSectionSystem = 5,
	k_EUserConfigSectionDepots = 8,  // the beta and dev universes each have their own
	k_EUserConfigSectionCache = 9,
};

class CBaseUser
{
public:
	// Creates the base folder. The engine must exist.
	explicit CBaseUser( HTavokUser hTavokUser );
	virtual ~CBaseUser();
	CBaseUser( const CBaseUser & ) = delete;
	CBaseUser &operator=( const CBaseUser & ) = delete;

	HTavokUser GetHTavokUser() const { return m_hTavokUser; }
	CCMInterface &GetCMInterface() const { return *m_pCMInterface; }
	CClientNetworkingAPI &GetClientNetworkingAPI() const { return *m_pClientNetworkingAPI; }
	CConfigStore &GetConfigStore() const { return *m_pConfigStore; }
	CClientHTTP &GetClientHTTP() const { return *m_pClientHTTP; }
	CClientGameCoordinator &GetGameCoordinator() const { return *m_pClientGameCoordinator; }
	CGameStats &GetGameStats() const { return *m_pGameStats; }
	CSessionTickets &GetSessionTickets() const { return *m_pSessionTickets; }
	CUserParts &GetParts() { return m_parts; }

	// Each returns NULL unless the user is of that kind.
	virtual CUser *GetCUser() { return NULL; }
	virtual CGameServer *GetCGameServer() { return NULL; }
	virtual CContentServer *GetCContentServer() { return NULL; }

	// Client users and game servers have stats. For any other user this asserts and returns NULL.
	virtual CUserStats *UserStats();

	// Callbacks. Each pipe gets one copy, in the order of the handles. Nothing reaches a pipe while the engine is not running.

	// These two call the listeners inside the engine first (engine/internalcallbacks.h). A listener may change any state of the
	// engine: look your records up again afterwards.
	void PostCallbackToAll( const CTavokCallback &callback );
	void PostCallbackToUI( const CTavokCallback &callback );  // to the pipes that belong to no app

	// These two skip the listeners. They return false if the user has no such pipe.
	bool PostCallbackToPipe( HTavokPipe hPipe, const CTavokCallback &callback );
	bool PostCallbackToApp( AppId_t nAppID, const CTavokCallback &callback );

	// To the listeners only.
	void PostInternalCallback( const CTavokCallback &callback );

	// Prints one line for a lobby callback, and nothing for any other.
	static void LogMatchmakingCallback( const CTavokCallback &callback );

	// Jobs.

	// Starts a job for the call that is being served, and returns the handle under which it will post its result. If the
	// engine is not running, deletes the job and returns k_uAPICallInvalid.
	TavokAPICall_t StartAPIJob( CBaseAPIJob *pJob );

	// The two halves of that, without a handle: tell the job which pipe and app have called, and run it to its first wait.
	void InitAPIJob( CBaseAPIJob *pJob );
	void StartJob( CJob *pJob );

	// The jobs that KillDependentJobs deletes. The classes of clientjob.h call these themselves.
	void AddDependentJob( JobID_t jobID ) { m_vecDependentJobs.AddToTail( jobID ); }
	void RemoveDependentJob( JobID_t jobID ) { m_vecDependentJobs.FindAndRemove( jobID ); }

	// The user interface's answer to a question from a job. TakeJobResult returns k_EResultTimeout if there is none.
	void PostUIResultToClientJob( JobID_t jobID, EResult eResult ) { m_mapJobsToResults.InsertOrOverwrite( jobID, eResult ); }
	bool BHasJobResult( JobID_t jobID ) const { return m_mapJobsToResults.HasElement( jobID ); }
	EResult TakeJobResult( JobID_t jobID );

	// The session. CCMInterface explains these and has the rest.

	CTavokID GetTavokID() const;
	ELogonState GetLogonState() const;
	bool BLoggedOn() const;
	bool BConnected() const;
	bool BTryingToLogin() const;
	virtual void LogOff();

	// The request belongs to the pipe whose call is being served.
	int RaiseConnectionPriority( EConnectionPriority ePriority );
	void ResetConnectionPriority( int hPriority );

	// Passes data to another peer by way of the service. It is dropped unless the user is logged on.
	static constexpr uint32 k_cubMaxIntroducerData = 1450;
	void SendMsgWithPayload( uint32 eRoutingType, const void *pvData, uint32 cubData );

	bool Test_FakeConnectionTimeout();

	// What the service has told this user.

	uint32 GetAccountFlags() const { return m_unAccountFlags; }  // of EAccountFlags, as of the last logon
	void SetAccountFlags( uint32 unFlags ) { m_unAccountFlags = unFlags; }
	uint64 GetCurrentSessionToken() const { return m_ulCurrentSessionToken; }
	void SetCurrentSessionToken( uint64 ulToken ) { m_ulCurrentSessionToken = ulToken; }

	// Whether info about apps and packages is fetched with product-info requests. The setting "bUsePICS" forces that.
	bool BUsePICS() const { return m_bUsePICS; }
	void SetUsePICS( bool bServerUsesPICS );

	// These two hold for the whole engine.
	void SetCellID( CellID_t unCellID );
	void SetWinningPingTimeForCellID( uint32 msPing );

	// Settings in the user's local store, under "section\key". A key is cut so that this has 1,023 characters at most.

	bool SetUserConfigString( EUserConfigSection eSection, const char *pchKey, const char *pchValue );
	bool SetUserConfigInt( EUserConfigSection eSection, const char *pchKey, int32 nValue );
	bool SetUserConfigBinary( EUserConfigSection eSection, const char *pchKey, const void *pvData, uint32 cubData );
	bool RemoveUserConfigKey( EUserConfigSection eSection, const char *pchKey );

	// For a missing key these return false. The string buffer is then untouched, and the number is 0.
	bool GetUserConfigString( EUserConfigSection eSection, const char *pchKey, char *pchValue, int cchValue );
	bool BGetUserConfigInt( EUserConfigSection eSection, const char *pchKey, int32 *pnValue );

	// *pcubData is the buffer's size, and receives the stored size. Returns false if that is 0 or larger than the buffer.
	bool BGetUserConfigBinary( EUserConfigSection eSection, const char *pchKey, void *pvData, uint32 *pcubData );

	// An unknown section has the name "", under which the store accepts no write.
	const char *GetUserConfigSectionName( EUserConfigSection eSection ) const;
	bool BuildUserConfigKey( EUserConfigSection eSection, const char *pchKey, char *pchFullKey, int cchFullKey ) const;

	// Creates the folder of localconfig.vdf. Returns false if its path does not fit or is not known yet.
	virtual bool GetUserConfigFolder( char *pchFolder, int32 cchFolder );

	// Usage events. While the user is not logged on they wait in a file, for the account's next logon (usageevents.h).

	void TrackTavokUsageEvent( int32 eEvent, const void *pvKeyValues, int32 cubKeyValues );
	void TrackAppUsageEvent( CGameID gameID, int32 eEvent, const char *pchExtraInfo );
	void TrackTavokGUIUsage( const char *pchElement );

	// For the engine.

	// A pipe can be attached several times, and is released when it has been removed as often.
	void AddServerPipe( HTavokPipe hPipe ) { m_mapHServerPipes.FindOrInsert( hPipe )++; }
	void RemoveServerPipe( HTavokPipe hPipe );
	bool BHasServerPipe( HTavokPipe hPipe ) const { return m_mapHServerPipes.HasElement( hPipe ); }
	bool BHasServerPipeOfApp( AppId_t nAppID ) const;
	bool BHasServerPipes() const { return !m_mapHServerPipes.IsEmpty(); }

	virtual void RunFrame();
	void KillDependentJobs();  // before the user is deleted; also ends the parts' work and saves the settings
	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	// The pipe is no longer among the user's, and the parts know that. A derived class drops what it holds for it.
	virtual void OnServerPipeReleased( HTavokPipe ) {}

	CUtlMap< HTavokPipe, int > m_mapHServerPipes;  // how often each is attached

private:
	template < class TPredicate >
	bool BPostToPipesIf( const CTavokCallback &callback, TPredicate BReceives );
	void DeleteDependentJobs();  // newest first

	const HTavokUser m_hTavokUser;
	uint64 m_ulCurrentSessionToken = 0;
	uint32 m_unAccountFlags = 0;
	bool m_bUsePICS = false;

	CUtlVector< JobID_t > m_vecDependentJobs;  // oldest first
	CUtlMap< JobID_t, EResult > m_mapJobsToResults;

	// The parts stand last, so that they can use everything above from their constructor to their destructor.
	CUserParts m_parts;
	std::unique_ptr< CCMInterface > m_pCMInterface;
	std::unique_ptr< CSessionTickets > m_pSessionTickets;
	std::unique_ptr< CClientNetworkingAPI > m_pClientNetworkingAPI;
	std::unique_ptr< CConfigStore > m_pConfigStore;
	std::unique_ptr< CClientHTTP > m_pClientHTTP;
	std::unique_ptr< CClientGameCoordinator > m_pClientGameCoordinator;
	std::unique_ptr< CGameStats > m_pGameStats;
	std::unique_ptr< CUsageEvents > m_pUsageEvents;
	std::unique_ptr< CClientGUIUsage > m_pClientGUIUsage;
};

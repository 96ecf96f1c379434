#pragma once

// What every kind of user has, be it a person's account (CUser), a game server or a content server: a session with the
// service, settings, the pipes that are attached to it, the jobs that work for it, and its session tickets.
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
// The sources are split by topic: baseuser.cpp (life, session, pipes, jobs), .callbacks, .config and .auth.

#include "clientdll/user/base/userpart.h"
#include "core1/utlmap.h"
#include "core1/utlvector.h"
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

// The state of a ticket in the auth list. A record begins in one of the first two; only the service sets the others.
enum EAuthTicketState : uint32
{
	k_EAuthTicketStateIssued = 0,      // this user's own ticket
	k_EAuthTicketStateValidating = 1,  // another party's ticket
	k_EAuthTicketStateIssuedInUse = 2,
	k_EAuthTicketStateValidated = 3,
};

// A ticket that the user has issued or is validating.
struct CClientAuthInstance
{
	bool BIssuedHere() const { return m_eState == k_EAuthTicketStateIssued || m_eState == k_EAuthTicketStateIssuedInUse; }
	bool BOfOtherParty() const { return m_eState == k_EAuthTicketStateValidating || m_eState == k_EAuthTicketStateValidated; }
	void Validate( CValidator &validator, const char *pchName ) { m_vecReportedBytes.Validate( validator, pchName ); }

	EAuthTicketState m_eState = k_EAuthTicketStateIssued;
	uint32 m_eResult = ~0u;  // the service's verdict; all bits are set until it has given one
	CTavokID m_TavokID;      // the other party; for an issued ticket, empty until the service names it
	CGameID m_GameID;
	HTavokPipe m_hPipe = k_hTavokPipeInvalid;  // whose call made the record
	HAuthTicket m_hAuthTicket = k_hAuthTicketInvalid;
	CUtlVector< uint8 > m_vecReportedBytes;  // the ticket without its trailing section
	uint32 m_unTicketCRC = 0;                // of m_vecReportedBytes; the service names tickets by it
	bool m_bTicketAcked = false;
};

// A token from the service, with which the user may connect to a game server.
struct CConnectionToken
{
	void Validate( CValidator &validator, const char *pchName ) { m_vecToken.Validate( validator, pchName ); }

	CUtlVector< uint8 > m_vecToken;
	int m_cUses = 0;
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
	CUserParts &GetParts() { return m_parts; }

	// Each returns NULL unless the user is of that kind.
	virtual CUser *GetCUser() { return NULL; }
	virtual CGameServer *GetCGameServer() { return NULL; }
	virtual CContentServer *GetCContentServer() { return NULL; }

	// Client users and game servers have stats. For any other user this asserts and returns NULL.
	virtual CUserStats *UserStats();

	// Callbacks. Each pipe gets one copy, in the order of the handles. Nothing reaches a pipe while the engine is not running.

	// These two call the listeners inside the engine first, and those may do anything: look your records up again afterwards.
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

	// Session tickets. One party issues a ticket and sends it to the other by its own means; both report it to the service
	// in their auth list, and the service gives the verdict. Every change to the records sends the whole list again.

	// For the writer of a ticket, which must differ from the last hundred: BAddTicketCRC returns false if it does not.
	uint32 NextTicketSequence() { return ++m_unTicketSequence; }
	bool BAddTicketCRC( const void *pvTicket, uint32 cubTicket );

	// Checks what can be checked without the service. On success, *pcubReported is the number of leading bytes that the
	// service knows the ticket by, and *pOwner (optional) is the owner that the ticket names, or else the claimed one.
	EBeginAuthSessionResult ValidateAuthSessionTicket( CGameID gameID, const void *pvTicket, uint32 cubTicket,
		uint32 *pcubReported, CTavokID *pOwner, CTavokID claimedOwner ) const;

	// Adds a record for the pipe whose call is being served. A party can be validated only once for each game.
	EBeginAuthSessionResult AddClientAuthInstance( EAuthTicketState eState, CGameID gameID, const void *pvTicket,
		uint32 cubTicket, uint32 cubReported, CTavokID tavokID, HAuthTicket *phTicket );

	// The record of another party's ticket, or NULL. It is valid until the records change.
	const CClientAuthInstance *FindClientAuthInstance( CGameID gameID, CTavokID tavokID ) const;
	bool BHasClientAuthInstances() const { return !m_VecClientAuthInstance.IsEmpty(); }

	// Returns the party that was using the ticket; an empty id if there was none, or if it still uses another one.
	CTavokID CancelAuthTicket( HAuthTicket hTicket, CGameID gameID );
	void EndAuthSession( CTavokID tavokID, CGameID gameID );
	void EndAuthSessionsForPipe( CGameID gameID, HTavokPipe hPipe );
	void DropIssuedAuthTickets();  // when another account takes over: they are its predecessor's

	// For the service's messages about tickets.

	// Stores a verdict in the records with this CRC, and returns whether it differs from the last one.
	bool BUpdateClientAuthInstances( CTavokID tavokID, EAuthTicketState eState, uint32 eResult, uint32 unTicketCRC );
	void OnClientAuthListAcked( uint32 unTicketCRC );  // posts GetAuthSessionTicketResponse_t, once for each issued ticket
	void RemoveAuthAppIdIfUnused( AppId_t nAppID );
	void OnAuthListRequested( uint32 unRequestSequence );
	void RaiseLastRequestSeqFromServer( uint32 unTicketSequence );

	// A list that falls due while the user is not logged on is dropped. The delay of 1 ms lets changes share one list.
	void ScheduleClientAuthListUpdate( bool bDelay );
	void SendAuthListIfLoggedOn();
	void SendClientAuthList();  // for the session, when the list is due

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

	CUtlMap< HTavokPipe, int > m_mapHServerPipes;      // how often each is attached
	CUtlVector< CConnectionToken > m_VecConnectToken;  // oldest first; the auth list reports their number

private:
	template < class TPredicate >
	bool BPostToPipesIf( const CTavokCallback &callback, TPredicate BReceives );
	template < class TPredicate >
	void RemoveAuthInstancesIf( TPredicate BMatches );
	void DeleteDependentJobs();  // newest first

	const HTavokUser m_hTavokUser;
	uint64 m_ulCurrentSessionToken = 0;
	uint32 m_unAccountFlags = 0;
	bool m_bUsePICS = false;

	CUtlVector< JobID_t > m_vecDependentJobs;  // oldest first
	CUtlMap< JobID_t, EResult > m_mapJobsToResults;

	CUtlVector< CClientAuthInstance > m_VecClientAuthInstance;  // oldest first
	CUtlVector< AppId_t > m_vecAuthAppIds;  // an app stays until the service has acknowledged a list without its tickets
	HAuthTicket m_hLastAuthTicket = 1;
	uint32 m_unTicketSequence = 0;
	CUtlVector< uint32 > m_vecTicketCRCs;  // a ring
	int m_iNextTicketCRC = 0;
	uint32 m_unAuthListSequence = 0;
	uint32 m_unLastRequestSeq = 0;
	uint32 m_unLastRequestSeqFromServer = 0;

	// The parts stand last, so that they can use everything above from their constructor to their destructor.
	CUserParts m_parts;
	std::unique_ptr< CCMInterface > m_pCMInterface;
	std::unique_ptr< CClientNetworkingAPI > m_pClientNetworkingAPI;
	std::unique_ptr< CConfigStore > m_pConfigStore;
	std::unique_ptr< CClientHTTP > m_pClientHTTP;
	std::unique_ptr< CClientGameCoordinator > m_pClientGameCoordinator;
	std::unique_ptr< CGameStats > m_pGameStats;
	std::unique_ptr< CUsageEvents > m_pUsageEvents;
	std::unique_ptr< CClientGUIUsage > m_pClientGUIUsage;
};

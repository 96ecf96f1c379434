#pragma once

// One user's session with a connection manager (CM), the server through which all of a user's messages reach the
// service. The session picks a CM and a transport, logs on, keeps the connection alive, reconnects when it is lost,
// and hands incoming messages to jobs.
//
//	CCMInterface &session = pUser->GetCMInterface();
//	session.SetAccountName( "gamer" );
//	session.SetPassword( "secret" );
//	session.SetTavokID( tavokID );
//	session.LogOn();
//	// TavokServersConnected_t, or TavokServerConnectFailure_t with the reason (public/callbacks/session.h)
//
//	CProtoBufMsg< CMsgClientUIMode > msg( k_EMsgClientCurrentUIMode );
//	session.BSendProtoBufMsgIfLoggedOn( msg );
//
// ESessionState says how far the session has come:
//
//	Offline --LogOn--> Connecting --> LogonSent --response--> LoggedOn --LogOff--> LoggingOff --> Offline
//
// Without credentials, the session waits in HeldBack, and after the response "Service Unavailable" in RetryingLogon. When a
// connection fails or ends, the session waits in WaitingToReconnect, with a delay that grows, and then connects again. It goes
// Offline instead if the user logged off or the service gave a result that another attempt cannot change (a wrong password).
// Every step is a line in logs/connection_log.txt.
//
// All of it belongs to the main loop. The sources are split by topic: cminterface.cpp (connect and disconnect), .logon,
// .recv, .send, .servers, .reconnect and .web.

#include "clientdll/cm/clientstats.h"
#include "clientdll/cm/cmchooser.h"
#include "common/jobs/scheduledfunction.h"
#include "common/log/logfile.h"
#include "common/messages/connectioncallback.h"
#include "common/net/nettypes.h"
#include "core1/netadr.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/tavokid.h"
#include "public/types/session.h"

#include <memory>

class CBaseUser;
class CMachineIDInfo;
class CMsgClientGameConnectTokens;
class CMsgClientLogon;
class CMsgClientLogonResponse;
class CMsgClientServerList;
class CMsgClientUpdateUserGameInfo;
class CMsgGSStatusReply;
class CUser;
class CUtlBuffer;
class IMsgNetPacket;
class IProtoBufMsg;
struct ExtendedClientMsgHdr_t;
struct MsgClientGameConnectDeny_t;
struct MsgClientPing_t;
template < class THeader >
class CMsgBase_t;

// How far a session has come. CCMInterface::LogOn works up to k_ESessionStateHeldBack; later, a logon is under way already. The
// service knows the session by its account in k_ESessionStateLogonSent and k_ESessionStateLoggedOn.
enum ESessionState
{
	k_ESessionStateOffline,
	k_ESessionStateWaitingToReconnect,
	k_ESessionStateHeldBack,  // connected, but without credentials to send

	k_ESessionStateConnecting,
	k_ESessionStateRetryingLogon,  // connected; the service was unavailable, and gets the logon again in a few seconds
	k_ESessionStateLogonSent,
	k_ESessionStateLoggedOn,

	// The connection is being closed.
	k_ESessionStateLoggingOff,  // by the user
	k_ESessionStateLoggedOffByService,
	k_ESessionStateRefused,  // the logon was refused, or not answered in time
};

class CCMInterface final : public IConnectionCallback
{
public:
	// For a priority request that no closing pipe may end.
	static constexpr HTavokPipe k_hNoPipe = -1;

	using ClientMsg_t = CMsgBase_t< ExtendedClientMsgHdr_t >;  // any CClientMsg< T >

	CCMInterface();
	// Sends the logoff message if logged on. Posts no callback.
	~CCMInterface();

	// The owner calls this once, before anything else. Builds the CM list. Always true.
	bool Init( CBaseUser *pUser );

	// Identity and credentials for the next logon. NULL clears a string; one that is too long is cut.

	// The account type chooses the form of the logon message. The id's universe is replaced by the engine's, in the
	// argument too. A game server that has an id keeps it when it is given a blank anonymous one.
	void SetTavokID( CTavokID &tavokID );
	void SetAccountName( const char *pchAccountName );  // also sets the environment variable "TavokUser"
	void SetPassword( const char *pchPassword );
	void SetLoginKey( const char *pchLoginKey );  // sent when there is no password
	void Set2ndFactorAuthCode( const char *pchCode, bool bDontRememberComputer );
	void SetRememberPassword( bool bRemember ) { m_bRememberPassword = bRemember; }
	void SetCreateAccountIfNeeded() { m_bCreateAccountIfNeeded = true; }  // for one logon message
	void SetAccountCreationTime( RTime32 rtCreation ) { m_rtAccountCreation = rtCreation; }
	void SetGameServerAppID( AppId_t nAppID );  // refused while logged on
	void SetTavok2Ticket( const void *pubTicket, uint32 cubTicket );

	const CTavokID &GetTavokID() const { return m_TavokID; }
	const CTavokID &GetConsoleTavokID() const { return m_ConsoleTavokID; }
	const char *GetAccountName() const { return m_rgchAccountName; }
	bool BRememberPassword() const { return m_bRememberPassword; }
	RTime32 GetAccountCreationTime() const { return m_rtAccountCreation; }
	// Where the service mailed a guard code, as the last failed logon reported it.
	const char *GetEmailDomain() const { return m_rgchEmailDomain; }

	// The old-protocol ticket that the service issues with a logon response. The getter returns the ticket's size,
	// or 0 when there is none or it does not fit.
	void SetTavok2FullASTicket( const void *pubTicket, uint32 cubTicket );
	int GetTavok2FullASTicket( void *pubTicket, int cubTicket ) const;

	// Logging on and off.

	// Call it before the session gets the id for a logon. Ends a connection that is still being closed, which would refuse the
	// logon for up to ten seconds. Returns false if a logon is under way or done. The session must keep its id then, or it would
	// drop every further message of the service.
	bool BMakeReadyForLogOn();
	// The outcome is a callback. A refusal (no credentials, already logging on, offline mode) is only logged.
	void LogOn();
	// The session then stays offline.
	void LogOff();
	// The service has ended the session.
	void RecvMsgClientLoggedOff( EResult eResult );
	// k_EResultServiceUnavailable sends the logon again on the same connection in 5 seconds; any other result disconnects.
	void HandleLogOnFailure( EResult eResult );

	ESessionState GetSessionState() const { return m_SessionState.m_eState; }
	bool BLoggedOn() const { return GetSessionState() == k_ESessionStateLoggedOn; }
	// Whether the service knows the session by its account.
	bool BAccountInUse() const { return GetSessionState() == k_ESessionStateLogonSent || BLoggedOn(); }

	// The state as hosts and games see it.
	ELogonState GetLogonState() const;
	bool BConnected() const;
	bool BTryingToLogin() const { return GetSessionState() == k_ESessionStateWaitingToReconnect; }

	// Whether the user's session token is that of this connection. The service sends a new one soon after each logon.
	bool BTokenReceived() const { return m_SessionState.m_bTokenReceived; }
	void OnTokenReceived() { m_SessionState.m_bTokenReceived = true; }
	// A game server's secure flag. It outlasts a short disconnection.
	bool BSecure();

	// Sending. Each writes the session id and the account id into the header, and returns true once the message is
	// queued on the connection. A header that already names another session or account is refused.

	bool BSendClientMsg( ClientMsg_t &msg );
	bool BSendProtoBufMsg( IProtoBufMsg &msg );
	bool BSendClientMsgIfLoggedOn( ClientMsg_t &msg ) { return BLoggedOn() && BSendClientMsg( msg ); }
	bool BSendProtoBufMsgIfLoggedOn( IProtoBufMsg &msg ) { return BLoggedOn() && BSendProtoBufMsg( msg ); }
	// Unreliable, and only over UDP.
	bool BSendProtoBufMsgDatagram( IProtoBufMsg &msg );
	// Only fill in the header.
	bool BPrepareClientMsgForSend( ClientMsg_t &msg ) const;
	bool BPrepareProtoBufMsgForSend( IProtoBufMsg &msg ) const;

	// Tells the service the client user's persona. Returns k_EResultDuplicateRequest, without sending, when state and
	// name are those last sent and bForce is false. The service's answer goes to jobIDSource, unless that is 0.
	EResult ChangeStatus( uint8 ePersonaState, const char *pchPersonaName, bool bForce, JobID_t jobIDSource = 0 );

	// Has the owner send its auth list after the delay, if logged on by then. An earlier request keeps its time.
	void ScheduleSendClientAuthList( int nDelayMicroseconds );

	// Requests for jobs. All of them yield.

	// Waits up to 15 seconds for the session to be logged on, and hurries a pending reconnect.
	[[nodiscard]] bool BYieldingTryCMConnection();
	// Returns the service's result, or k_EResultNoConnection or k_EResultTimeout. The session does not keep the key.
	[[nodiscard]] EResult BYieldingGetDecryptionKeyForDepot( AppId_t nAppID, DepotId_t nDepotID, CUtlBuffer *pKey );
	// Trades the nonce, or else the login key, for a web token. On failure pchToken is unchanged.
	[[nodiscard]] bool BYieldingWebAPIAuthenticateUser( char *pchToken, int cchToken );
	void SetWebAPIAuthenticateUserNonce( const char *pchNonce );
	// Waits up to 30 seconds for the address of the depot upload server. Its port is 0 if none came.
	netadr_t BYieldingGetMDSServerAddress();

	// Connection priority. While any request is held, reconnects come sooner and the connection has a higher
	// quality-of-service level.

	// Returns the request's handle, or 0 for priority 0. The request ends with its pipe at the latest.
	int RaiseConnectionPriority( EConnectionPriority ePriority, HTavokPipe hPipe );
	void ResetConnectionPriority( int hPriority );  // ignores 0 and unknown handles
	void ResetConnectionPrioritiesForPipe( HTavokPipe hPipe );
	// Holds or releases one of two medium requests that belong to no pipe.
	void SetKeepConnected( bool bKeep, bool bForAuthTickets );
	ENetQOSLevel GetConnectionQoSLevel() const;
	// Moves a scheduled reconnect to the next frame. It starts none.
	void ScheduleImmediateReconnect();
	// The random delay of a reconnect attempt. Attempts count from 1.
	int64 GetReconnectDelayMicroSec( int nAttempt ) const;
	// False for the results that end a session for good.
	static bool BReconnectAfterResult( EResult eResult );

	// Servers and transport.

	CCMChooser &GetCMChooser() { return m_cmChooser; }
	// Has the chooser build its list, and reads the stored list of content servers.
	void BuildCMList();
	// 0 returns to the automatic choice. Refused while there is a connection.
	void ForceConnectionType( EConnectionType eType );

	EConnectionType GetConnectionType() const { return m_eConnectionType; }  // of the latest attempt
	netadr_t GetCMServerAddress() const { return m_netadrCM; }
	void GetSTUNServerAddress( netadr_t *pAdr ) const;
	void GetRelayServerAddress( netadr_t *pAdr ) const;
	netadr_t GetUFSServerAddress() const { return m_netadrUFS; }                 // port 0 until the service names one
	void GetContentServerList( CUtlVector< netadr_t > &vecServers ) const;       // appends
	bool BGetGMSServerList( const netadr_t **ppAddresses, int *pnCount ) const;  // false before the first server list

	// The server roles that the CM can reach. The setter leaves its argument empty. Each connection begins with none.
	void SetAvailableServices( CUtlVector< EServerType > &vecServerTypes );
	int GetAvailableServiceCount( EServerType eServerType ) const;
	bool BHasAvailableServices() const { return !m_vecAvailableServices.IsEmpty(); }

	uint32 GetPublicIP() const { return m_unPublicIP; }  // as the CM saw it at the last logon
	uint32 GetPrivateIP() const { return m_unPrivateIP; }
	uint32 GetLocalIP() const;  // of the connection; 0 without one
	EOSType GetOSType() const { return m_eOSType; }

	// A game server's verdicts on old-protocol tickets, posted to every pipe.
	void PostTavok2AuthDenied( uint32 unUserID, uint32 eDenyReason );
	void PostTavok2AuthApproved( uint32 unUserID, const CTavokID &tavokID );

	CClientStats &GetClientStats() { return m_clientStats; }

	// Appends a line to the connection log. Never pass a secret.
	void LogConnectionState( const char *pchText );
	// A game server has a connection log of its own, named after its game port.
	void SetConnectionLogPort( uint16 usGamePort );

	// For the developer's console and for tests. The first two return false without a connection.

	// Closes the connection as if the CM had, so the session reconnects.
	bool DropConnection();
	bool Test_FakeConnectionTimeout();
	// The next attempt to connect only posts TavokServerConnectFailure_t.
	void FailNextConnect() { m_bFailNextConnect = true; }

	void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

	// IConnectionCallback
	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;

private:
	static constexpr int k_cBeatsPerReliableBeat = 3;

	// What belongs to one connection, and starts afresh with the next.
	struct SessionState_t
	{
		ESessionState m_eState = k_ESessionStateOffline;
		int32 m_nSessionID = 0;
		bool m_bTokenReceived = false;
		EResult m_eResultLogonSession = k_EResultFail;  // the service's last word on the session
	};

	struct ConnectionPriority_t
	{
		EConnectionPriority m_ePriority;
		HTavokPipe m_hPipe;
	};

	// cminterface.cpp
	void Connect();
	void EndConnection( EResult eResult, bool bUserLoggedOff );
	void AsyncDisconnect( ESessionState eState, EResult eResult );
	void ScheduledCutConnection();
	void DestroyConnection();
	void OnConnectAttemptFailed( EResult eResult );
	void ResetSessionState();
	void LogConnectionStateF( const char *pchFormat, ... ) PRINTF_FORMAT( 2, 3 );

	// cminterface.logon.cpp
	void SendLoginCredentialsToCM();
	void SendClientLogOn();
	void SendAnonLogOn();
	void SendContentServerLogOn();
	void FillLogOnBasics( CMsgClientLogon &body ) const;
	void FillLogOnHistory( CMsgClientLogon &body ) const;
	bool BHasNameAndPassword() const { return m_rgchAccountName[0] && m_rgchPassword[0]; }
	void FillLogOnCredentials( CMsgClientLogon &body ) const;
	void FillLogOnMachine( CMsgClientLogon &body );
	void FillLogOnUserSettings( CMsgClientLogon &body, CUser &user ) const;
	void FillLogOnSecondFactor( CMsgClientLogon &body, CUser &user ) const;
	void SendLogOnAndWait( IProtoBufMsg &msg );
	void ScheduledRetryLogon();
	void RecvMsgClientLogOnResponse( IMsgNetPacket *pPacket );
	void OnLogOnAccepted( const CMsgClientLogonResponse &body, CTavokID tavokID, int32 nSessionID );
	void AdoptTavokID( CTavokID tavokID );

	// cminterface.recv.cpp
	bool BIsForAnotherSession( const IMsgNetPacket *pPacket ) const;
	void HandleMsg( IMsgNetPacket *pPacket );
	void HandlePing( const MsgClientPing_t &ping );
	void SendClientZTTCert();
	void HandleGameConnectDeny( const MsgClientGameConnectDeny_t &body );
	void HandleGameConnectTokens( const CMsgClientGameConnectTokens &body );
	void HandleUpdateUserGameInfo( const CMsgClientUpdateUserGameInfo &body );
	void HandleGSStatusReply( const CMsgGSStatusReply &body );

	// cminterface.send.cpp
	bool BMayCarrySessionID( int32 nSessionID ) const;
	bool BMayCarryTavokID( CTavokID tavokID ) const;
	void OnReliableSend();
	void SendConnectionStats();
	void SetHeartbeatRate( int nInGameRateSec );
	void HeartBeat();
	void ScheduledSendClientAuthList();

	// cminterface.servers.cpp
	void HandleServerList( const CMsgClientServerList &body );

	// cminterface.reconnect.cpp
	void StartAutoReconnect();
	void ScheduledAttemptReconnect();
	void ApplyConnectionPriority();

	CBaseUser *m_pBaseUser = NULL;
	SessionState_t m_SessionState;
	HConnection m_hConnection = k_hConnectionInvalid;
	bool m_bConnectionEncrypted = false;
	bool m_bFailNextConnect = false;
	CLogFile m_ConnectionLog;

	// What a logon message carries. The login key and the guard code are sent with their zero padding.
	CTavokID m_TavokID;
	CTavokID m_ConsoleTavokID;
	char m_rgchAccountName[64] = {};
	char m_rgchPassword[81] = {};
	char m_rgchLoginKey[20] = {};
	char m_rgchAuthCode[20] = {};
	bool m_bDontRememberComputer = false;
	bool m_bRememberPassword = false;
	bool m_bCreateAccountIfNeeded = false;
	AppId_t m_nAccountAppID = k_uAppIdInvalid;
	RTime32 m_rtAccountCreation = k_RTime32Nil;
	CUtlVector< uint8 > m_vecTavok2Ticket;
	int32 m_nLastSessionID = 0;
	uint32 m_unPrivateIP = 0;
	EOSType m_eOSType = k_EOSTypeUnknown;
	bool m_bMachineIDTried = false;
	std::unique_ptr< CMachineIDInfo > m_pMachineIDInfo;  // NULL when this machine has no identity

	// What the service has told us. It outlasts a connection.
	uint32 m_unPublicIP = 0;
	char m_rgchEmailDomain[322] = {};
	char m_rgchWebAPIAuthenticateUserNonce[20] = {};
	CUtlVector< uint8 > m_vecTavok2FullASTicket;
	bool m_bGameServerSecure = false;
	netadr_t m_netadrUFS;
	netadr_t m_netadrMDS;
	CUtlVector< netadr_t > m_vecNetadrCS;
	std::unique_ptr< CUtlVector< netadr_t > > m_pVecNetadrGMS;
	CUtlVector< EServerType > m_vecAvailableServices;

	uint8 m_ePersonaStateSentToServer = 0;
	CUtlString m_sPersonaNameSentToServer;

	CCMChooser m_cmChooser;
	netadr_t m_netadrCM;  // of the latest connection; before the first, where it may go
	EConnectionType m_eConnectionType = k_EConnectionTypeUDP;

	// When to try again.
	bool m_bLoggedInElsewhere = false;
	int m_cReconnectAttempts = 0;
	CUtlLinkedList< ConnectionPriority_t > m_listConnectionPriority;  // index 0 is a filler: no request has that handle
	int m_hKeepConnected = 0;
	int m_hKeepConnectedAuthTickets = 0;

	int32 m_nHeartbeatIntervalMicroSec = 9'000'000;
	int m_cSendACKedHeartBeat = 0;  // beats until the next reliable one

	// Over the session's whole life. They are reported after each logon, and in the answer to a ping.
	int32 m_cConnectAttempts = 0;
	int32 m_cConnectSuccesses = 0;
	int32 m_cConnectFailures = 0;
	int32 m_cConnectionsDropped = 0;
	double m_flSessionCreateTime = 0;
	double m_flLogonResponseTime = 0;

	CClientStats m_clientStats{ *this };

	using Timer_t = CScheduledFunction< CCMInterface >;
	Timer_t m_ScheduledHeartBeat{ this, &CCMInterface::HeartBeat };
	Timer_t m_ScheduledAttemptReconnect{ this, &CCMInterface::ScheduledAttemptReconnect };
	Timer_t m_ScheduledRetryLogon{ this, &CCMInterface::ScheduledRetryLogon };
	Timer_t m_ScheduledCutConnection{ this, &CCMInterface::ScheduledCutConnection };
	Timer_t m_ScheduledSendClientAuthList{ this, &CCMInterface::ScheduledSendClientAuthList };
};

// A priority request for the length of a scope. In a job that waits meanwhile, wrap it in a CJobLocal.
class CScopedConnectionPriority
{
public:
	CScopedConnectionPriority( CCMInterface &session, EConnectionPriority ePriority )
		: m_session( session ), m_hPriority( session.RaiseConnectionPriority( ePriority, CCMInterface::k_hNoPipe ) )
	{}
	~CScopedConnectionPriority() { m_session.ResetConnectionPriority( m_hPriority ); }
	CScopedConnectionPriority( const CScopedConnectionPriority & ) = delete;
	CScopedConnectionPriority &operator=( const CScopedConnectionPriority & ) = delete;

private:
	CCMInterface &m_session;
	const int m_hPriority;
};

// A host with a crash handler exports the function "Breakpad_SetTavokID". This calls it, so that its dumps name the account.
void TellHostCrashHandler( CTavokID tavokID );

// The session's identity, and the life of its connection.

#include "clientdll/cm/cminterface.h"

#include "clientdll/engine/tavokclient.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/base/baseuser.h"
#include "clientdll/friends/userfriends.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/messages/messageobjects.h"
#include "common/messages/msgprotobuf.h"
#include "common/net/clientkeymgr.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "core0/process.h"
#include "core0/system.h"
#include "core1/validate.h"
#include "public/callbacks/session.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_uCMNetFlags = k_uNetFlagNoIOCP | k_uNetFlagBindPortRange | k_uNetFlagEncrypt | k_uNetFlagUnboundSocket;

// Over TCP, only the CM's answer ends an orderly close. A CM that cannot be reached any more gives none. The jobs that log
// the user off to ask something anonymously wait 15 seconds, so the session must be free before.
constexpr int64 k_cMicroSecDisconnectTimeout = 10'000'000;

constexpr uint32 k_cubConnectionLogMax = 128 * 1024;
constexpr int k_nConnectionLogLevel = 3;

// Zeroes all that follows the string: some fields are sent whole, and none may keep the tail of an older secret.
template < int N >
void SetPaddedString( char ( &rgchField )[N], const char *pchValue )
{
	const size_t cchValue = pchValue ? strnlen( pchValue, N - 1 ) : 0;
	if ( cchValue > 0 )
		memmove( rgchField, pchValue, cchValue );  // the value may be the field's own
	explicit_bzero( rgchField + cchValue, N - cchValue );
}

void SetSecretBytes( CUtlVector< uint8 > &vecField, const void *pubValue, uint32 cubValue )
{
	if ( !vecField.IsEmpty() )
		explicit_bzero( vecField.Base(), vecField.Count() );
	vecField.Purge();
	if ( pubValue && cubValue <= k_cubMaxExpectedMsgDataSize )
		vecField.AddCountToTail( cubValue, static_cast< const uint8 * >( pubValue ) );
}

const char *PchNameFromTransport( EConnectionType eType )
{
	return eType == k_EConnectionTypeTCP ? "TCP" : "UDP";
}

const char *PchNameFromQOSLevel( ENetQOSLevel eLevel )
{
	return eLevel == eNetQOSLevelLow   ? "eNetQOSLevelLow"
		: eLevel == eNetQOSLevelMedium ? "eNetQOSLevelMedium"
									   : "eNetQOSLevelHigh";
}

// "10.0.0.1:27017, UDP"
CUtlString DescribeConnection( HConnection hConnection )
{
	CUtlString sDescription;
	sDescription.Format( "%s, %s", NetAdrToString( CNet::GetRemoteAddress( hConnection ) ),
		PchNameFromTransport( CNet::GetConnectionType( hConnection ) ) );
	return sDescription;
}

}  // namespace

CCMInterface::CCMInterface()
	: m_ConnectionLog( "connection_log", k_ELogGroupNetwork, k_cubConnectionLogMax, k_nConnectionLogLevel ),
	  m_flSessionCreateTime( Plat_FloatTime() )
{
	m_listConnectionPriority.AddToTail( { k_EConnectionPriorityNone, k_hNoPipe } );
}

CCMInterface::~CCMInterface()
{
	if ( BLoggedOn() )
		LogOff();
	if ( CNet::BIsValidConnection( m_hConnection ) )
		DestroyConnection();

	SetPaddedString( m_rgchAccountName, NULL );
	SetPassword( NULL );
	SetLoginKey( NULL );
	Set2ndFactorAuthCode( NULL, false );
	SetWebAPIAuthenticateUserNonce( NULL );
	SetTavok2Ticket( NULL, 0 );
	SetTavok2FullASTicket( NULL, 0 );

	if ( m_ConnectionLog.BIsOpen() )
		LogConnectionState( "Log session ended" );
}

bool CCMInterface::Init( CBaseUser *pUser )
{
	m_pBaseUser = pUser;
	m_cmChooser.SetUser( pUser );
	if ( GetIPThisBoxCount() == 0 )
		RefreshIPThisBox();
	InitPublicAndPrivateIPThisBox();
	m_unPrivateIP = GetPrivateIPThisBox();
	m_eOSType = EOSType( ::GetOSType() );
	BuildCMList();
	return true;
}

void CCMInterface::SetTavokID( CTavokID &tavokID )
{
	if ( tavokID.GetEAccountType() == k_EAccountTypeAnonGameServer )
		Assert( tavokID.BBlankAnonAccount() );
	tavokID.SetEUniverse( GTavokEngine().GetConnectedUniverse() );

	if ( !m_TavokID.BGameServerAccount() || !tavokID.BBlankAnonAccount() )
		m_TavokID = tavokID;

	LogConnectionStateF( "SetTavokID( %s )", m_TavokID.FormatText() );
	Assert( m_TavokID.BValidExternalTavokID() || m_TavokID.BIndividualAccount() || m_TavokID.BPersistentGameServerAccount() );
}

void CCMInterface::SetAccountName( const char *pchAccountName )
{
	// The service issued these to the former account. Keeping its ticket would also stop the next logon from asking for one.
	const int cchKept = sizeof( m_rgchAccountName ) - 1;
	if ( m_rgchAccountName[0] && Q_strnicmp( m_rgchAccountName, pchAccountName ? pchAccountName : "", cchKept ) != 0 )
	{
		SetTavok2FullASTicket( NULL, 0 );
		SetWebAPIAuthenticateUserNonce( NULL );
	}

	SetPaddedString( m_rgchAccountName, pchAccountName );
	Plat_SetEnvironmentVariable( "TavokUser", m_rgchAccountName );
}

void CCMInterface::SetPassword( const char *pchPassword )
{
	SetPaddedString( m_rgchPassword, pchPassword );
}

void CCMInterface::SetLoginKey( const char *pchLoginKey )
{
	SetPaddedString( m_rgchLoginKey, pchLoginKey );
}

void CCMInterface::Set2ndFactorAuthCode( const char *pchCode, bool bDontRememberComputer )
{
	SetPaddedString( m_rgchAuthCode, pchCode );
	m_bDontRememberComputer = bDontRememberComputer;
}

void CCMInterface::SetWebAPIAuthenticateUserNonce( const char *pchNonce )
{
	SetPaddedString( m_rgchWebAPIAuthenticateUserNonce, pchNonce );
}

void CCMInterface::SetGameServerAppID( AppId_t nAppID )
{
	AssertOrReturn( !BLoggedOn() );
	m_nAccountAppID = nAppID;
}

void CCMInterface::SetTavok2Ticket( const void *pubTicket, uint32 cubTicket )
{
	SetSecretBytes( m_vecTavok2Ticket, pubTicket, cubTicket );
}

void CCMInterface::SetTavok2FullASTicket( const void *pubTicket, uint32 cubTicket )
{
	SetSecretBytes( m_vecTavok2FullASTicket, pubTicket, cubTicket );
}

int CCMInterface::GetTavok2FullASTicket( void *pubTicket, int cubTicket ) const
{
	if ( !pubTicket || m_vecTavok2FullASTicket.Count() > cubTicket )
		return 0;
	std::ranges::copy( m_vecTavok2FullASTicket, static_cast< uint8 * >( pubTicket ) );
	return m_vecTavok2FullASTicket.Count();
}

bool CCMInterface::BConnected() const
{
	return CNet::BIsConnected( m_hConnection );
}

ELogonState CCMInterface::GetLogonState() const
{
	switch ( GetSessionState() )
	{
	case k_ESessionStateOffline:
	case k_ESessionStateWaitingToReconnect:
	case k_ESessionStateRetryingLogon:
		return k_ELogonStateNotLoggedOn;
	case k_ESessionStateLoggedOn:
		return k_ELogonStateLoggedOn;
	case k_ESessionStateLoggingOff:
	case k_ESessionStateLoggedOffByService:
		return k_ELogonStateLoggingOff;
	default:
		return k_ELogonStateLoggingOn;
	}
}

bool CCMInterface::BMakeReadyForLogOn()
{
	if ( GetSessionState() >= k_ESessionStateLoggingOff )
		LogOff();
	return GetSessionState() <= k_ESessionStateHeldBack;
}

void CCMInterface::LogOn()
{
	const bool bHasCredentials = m_rgchAccountName[0] && ( m_rgchPassword[0] || m_rgchLoginKey[0] );
	if ( !m_TavokID.IsValid() && !bHasCredentials )
		LogConnectionState( "LogOn() called, but we don't have a valid TavokID or user/pass combo set yet" );
	else if ( GetSessionState() > k_ESessionStateHeldBack )
		LogConnectionState( "LogOn() called, but user already logging on." );
	else if ( GTavokEngine().GetOfflineMode() )
		LogConnectionState( "LogOn() called, but user is in offline mode." );
	else if ( GetSessionState() == k_ESessionStateHeldBack )
		SendLoginCredentialsToCM();
	else
		Connect();
}

void CCMInterface::LogOff()
{
	LogConnectionState( "LogOff()" );
	m_ScheduledRetryLogon.Cancel();
	m_ScheduledAttemptReconnect.Cancel();

	if ( BLoggedOn() )
	{
		CProtoBufMsg< CMsgClientLogOff > msg( k_EMsgClientLogOff );
		BSendProtoBufMsg( msg );
		AsyncDisconnect( k_ESessionStateLoggingOff, k_EResultOK );
	}
	else if ( m_hConnection != k_hConnectionInvalid )
	{
		// No logon has been accepted, or the connection is closing already. Cut it now: a connection that is still being made
		// would get the credentials as soon as it is up.
		EndConnection( k_EResultOK, true );
	}
	else
	{
		ResetSessionState();
	}
}

void CCMInterface::RecvMsgClientLoggedOff( EResult eResult )
{
	Assert( BLoggedOn() );
	LogConnectionStateF( "RecvMsgClientLoggedOff('%s')", PchNameFromEResult( eResult ) );
	AsyncDisconnect( k_ESessionStateLoggedOffByService, eResult );
}

void CCMInterface::Connect()
{
	AssertAs(
		GetSessionState() <= k_ESessionStateWaitingToReconnect, "k_ELogonStateNotLoggedOn == m_SessionState.m_eLogonState" );
	Assert( 0 == m_hConnection );
	if ( std::exchange( m_bFailNextConnect, false ) )
	{
		m_pBaseUser->PostCallbackToAll( TavokServerConnectFailure_t{ k_EResultNoConnection } );
		return;
	}

	ResetSessionState();
	m_ScheduledAttemptReconnect.Cancel();  // this is the next attempt

	const ENetQOSLevel eQOSLevel = GetConnectionQoSLevel();
	m_eConnectionType = m_cmChooser.ChooseConnectionType();
	const CUtlVector< netadr_t > vecCMs = m_cmChooser.GetCMsToTry();
	if ( !vecCMs.IsEmpty() )
	{
		const netadr_t adrLocal = GTavokClient().GetLocalIPBinding();
		m_hConnection = CNet::AsyncConnect(
			m_eConnectionType, this, vecCMs.Base(), vecCMs.Count(), k_uCMNetFlags, &g_ClientKeyMgr, NULL, &adrLocal, eQOSLevel );
	}
	m_bConnectionEncrypted = k_uCMNetFlags & k_uNetFlagEncrypt;

	// While the network is down, TCP fails at once. That must not end the reconnect cycle.
	Assert( 0 != m_hConnection );
	if ( m_hConnection == k_hConnectionInvalid )
	{
		LogConnectionState( "AsyncConnect failure\n" );
		OnConnectAttemptFailed( k_EResultNoConnection );
		return;
	}

	m_cConnectAttempts++;
	m_SessionState.m_eState = k_ESessionStateConnecting;
	m_vecAvailableServices.RemoveAll();
	m_cSendACKedHeartBeat = m_TavokID.GetAccountID() % k_cBeatsPerReliableBeat;  // spreads the accounts over the beats
	LogConnectionStateF( "Connect() starting connection (%s, %s, %s)\n", PchNameFromQOSLevel( eQOSLevel ),
		NetAdrToString( vecCMs[0] ), PchNameFromTransport( m_eConnectionType ) );
}

void CCMInterface::ConnectSucceeded( HConnection hConnection )
{
	LogConnectionStateF( "ConnectionCompleted() (%s)", DescribeConnection( hConnection ).Get() );
	Assert( m_hConnection == hConnection );

	m_cmChooser.OnTransportConnected( CNet::GetConnectionType( hConnection ) );
	m_bLoggedInElsewhere = false;
	m_netadrCM = CNet::GetRemoteAddress( hConnection );
	m_cConnectSuccesses++;
	SendLoginCredentialsToCM();
}

void CCMInterface::ConnectFailed( HConnection hConnection, EResult eResult )
{
	Assert( !BLoggedOn() );
	LogConnectionStateF( "ConnectFailed('%s') (%s)", PchNameFromEResult( eResult ), DescribeConnection( hConnection ).Get() );
	m_cmChooser.MarkCMBad( CNet::GetRemoteAddress( hConnection ) );

	Assert( m_hConnection == hConnection );
	DestroyConnection();
	m_cConnectFailures++;
	OnConnectAttemptFailed( eResult );
}

void CCMInterface::OnConnectAttemptFailed( EResult eResult )
{
	m_cmChooser.OnConnectFailed( m_eConnectionType, eResult );
	StartAutoReconnect();
	m_pBaseUser->PostCallbackToAll( TavokServerConnectFailure_t{ k_EResultNoConnection } );
}

void CCMInterface::ConnectionDisconnected( HConnection hConnection, EResult eResult )
{
	Assert( hConnection == m_hConnection );
	EndConnection( eResult, GetSessionState() == k_ESessionStateLoggingOff );
}

// The connection has ended, or the user logs off and does not wait for its end.
void CCMInterface::EndConnection( EResult eResult, bool bUserLoggedOff )
{
	const HConnection hConnection = m_hConnection;
	const CUtlString sConnection = DescribeConnection( hConnection );
	const CUtlString sDisconnectText = CNet::GetDisconnectText( hConnection );
	DestroyConnection();

	const SessionState_t ended = m_SessionState;
	ResetSessionState();
	m_bLoggedInElsewhere = ended.m_eResultLogonSession == k_EResultLoggedInElsewhere;

	LogConnectionStateF( "ConnectionDisconnected('%s') : '%s' (%s)", PchNameFromEResult( eResult ),
		PchNameFromEResult( ended.m_eResultLogonSession ), sConnection.Get() );
	if ( !sDisconnectText.IsEmpty() )
		LogConnectionState( sDisconnectText.Get() );

	m_cmChooser.OnDisconnected( CNet::GetConnectionType( hConnection ), eResult );
	const bool bDropped = !bUserLoggedOff && ended.m_eState < k_ESessionStateLoggingOff;
	if ( bDropped )
		m_cConnectionsDropped++;
	const EResult eSessionResult = bDropped ? k_EResultNoConnection : ended.m_eResultLogonSession;

	if ( !bUserLoggedOff && BReconnectAfterResult( eSessionResult ) )
		StartAutoReconnect();
	else
		LogConnectionStateF( "ConnectionDisconnected() not auto reconnecting due to %s\n",
			bUserLoggedOff ? "user initiated logoff" : "eResultLogonSession specifies no reconnect" );

	// Signing out posts callbacks, which a listener of the callback below could not do.
	if ( CUser *pUser = m_pBaseUser->GetCUser() )
		pUser->UserFriends().OnFriendsSignOut();

	if ( ended.m_eState >= k_ESessionStateLoggedOn && ended.m_eState != k_ESessionStateRefused )
		m_pBaseUser->PostCallbackToAll( TavokServersDisconnected_t{ eSessionResult } );
	else
		m_pBaseUser->PostCallbackToAll( TavokServerConnectFailure_t{ eSessionResult } );
}

// The handle stays until ConnectionDisconnected.
void CCMInterface::AsyncDisconnect( ESessionState eState, EResult eResult )
{
	AssertOrReturn( 0 != m_hConnection );
	if ( GetSessionState() < k_ESessionStateLoggingOff )  // else the connection is closing already, for another reason
	{
		m_SessionState.m_eState = eState;
		m_SessionState.m_eResultLogonSession = eResult;
	}
	LogConnectionState( "AsyncDisconnect()" );
	CNet::AsyncDisconnect( m_hConnection );
	m_ScheduledCutConnection.Schedule( k_cMicroSecDisconnectTimeout );
	m_vecAvailableServices.RemoveAll();
}

void CCMInterface::ScheduledCutConnection()
{
	LogConnectionState( "The CM did not close the connection in time" );
	CNet::ImmediateDisconnect( m_hConnection );
}

void CCMInterface::DestroyConnection()
{
	const bool bDetached = CNet::BRemoveConnectionCallback( m_hConnection, this );
	AssertAs( bDetached, "CNet::BRemoveConnectionCallback( m_hConnection, this )" );
	CNet::DestroyConnection( std::exchange( m_hConnection, k_hConnectionInvalid ) );
	m_ScheduledCutConnection.Cancel();
	m_vecAvailableServices.RemoveAll();
}

bool CCMInterface::DropConnection()
{
	return CNet::AsyncDisconnect( m_hConnection );
}

bool CCMInterface::Test_FakeConnectionTimeout()
{
	return CNet::Test_FakeConnectionTimeout( m_hConnection );
}

void CCMInterface::ForceConnectionType( EConnectionType eType )
{
	AssertAsOrReturn( m_hConnection == k_hConnectionInvalid, "Cannot force connection type once connection is already opened" );
	m_cmChooser.ForceConnectionType( eType );
}

uint32 CCMInterface::GetLocalIP() const
{
	return CNet::GetLocalAddress( m_hConnection ).ip;
}

void CCMInterface::ResetSessionState()
{
	m_SessionState = {};
	m_ePersonaStateSentToServer = 0;
}

void CCMInterface::SetConnectionLogPort( uint16 usGamePort )
{
	CUtlString sName;
	sName.Format( "connection_log_%hu", usGamePort );
	m_ConnectionLog.SetName( sName.Get() );
}

void CCMInterface::LogConnectionState( const char *pchText )
{
	if ( !m_ConnectionLog.BIsOpen() )
		m_ConnectionLog.Log( "Log session started\n" );

	CLogger::Log( k_ELogGroupClient, k_ESpewMessage, k_nConnectionLogLevel, k_nConnectionLogLevel, "%s", pchText );
	CUtlString sLine;
	sLine.Format( "[%d,%d] %s", GetLogonState(), m_hConnection, pchText );
	m_ConnectionLog.Log( sLine.Get() );
}

void CCMInterface::LogConnectionStateF( const char *pchFormat, ... )
{
	char rgchText[512];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( rgchText, sizeof( rgchText ), pchFormat, args );
	va_end( args );
	LogConnectionState( rgchText );
}

DEFINE_VALIDATE( CCMInterface, m_cmChooser, m_vecNetadrCS, m_listConnectionPriority, m_clientStats, m_vecTavok2Ticket,
	m_vecTavok2FullASTicket, m_sPersonaNameSentToServer, m_vecAvailableServices, m_pVecNetadrGMS, m_pMachineIDInfo )

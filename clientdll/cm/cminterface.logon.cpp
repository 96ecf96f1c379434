// The logon message in its three forms, and the service's response.

#include "clientdll/cm/cminterface.h"

#include "clientdll/apps/info/productinfojobs.h"
#include "clientdll/cloud/jobsendlogs.h"
#include "clientdll/cm/cmmessages.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "clientdll/friends/userfriends.h"
#include "common/ids/machineid.h"
#include "common/log/enum_names.h"
#include "common/messages/messageobjects.h"
#include "common/messages/messagetranslation.h"
#include "common/settings/deployment.h"
#include "core0/system.h"
#include "core1/checksum_sha1.h"
#include "core1/interface.h"
#include "public/callbacks/session.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr int64 k_cMicroSecLogonTimeout = 180'000'000;             // from the logon message to its response
constexpr int64 k_cMicroSecBetweenCredentialChecks = 180'000'000;  // while there are none to log on with
constexpr int64 k_cMicroSecServiceUnavailableRetry = 5'000'000;

void TakeOverCellID( const CMsgClientLogonResponse &body )
{
	if ( body.cell_id() == 0 )
		return;

	CTavokEngine &engine = GTavokEngine();
	engine.SetCellID( body.cell_id() );
	if ( body.cell_id_ping_threshold() != 0 )
		engine.SetWinningPingTimeForCellID( std::min( body.cell_id_ping_threshold(), engine.GetWinningPingTimeForCellID() ) );
}
}  // namespace

void TellHostCrashHandler( CTavokID tavokID )
{
	if ( void *pvFunction = GetModuleProcAddress( NULL, "Breakpad_SetTavokID" ) )
		reinterpret_cast< void ( * )( uint64 ) >( pvFunction )( tavokID.ToUint64() );
}

void CCMInterface::SendLoginCredentialsToCM()
{
	// Offline mode may have been chosen since the logon began.
	if ( GTavokEngine().GetOfflineMode() )
		return LogOff();

	m_SessionState.m_eState = k_ESessionStateHeldBack;  // until a logon message is sent
	switch ( m_TavokID.GetEAccountType() )
	{
	case k_EAccountTypeIndividual:
	case k_EAccountTypeGameServer:
		return SendClientLogOn();
	case k_EAccountTypeAnonGameServer:
	case k_EAccountTypeAnonUser:
		return SendAnonLogOn();
	case k_EAccountTypeContentServer:
		return SendContentServerLogOn();
	default:
		Assert( false );
	}
}

void CCMInterface::SendClientLogOn()
{
	if ( GTavokEngine().GetConnectedUniverse() == k_EUniversePublic && !m_bConnectionEncrypted )
	{
		AssertMsg( false, "Trying to send logon with credentials on public without encryption!" );
		return;
	}

	const bool bGameServer = m_TavokID.BPersistentGameServerAccount();
	if ( bGameServer )
	{
		Assert( m_rgchAccountName[0] != 0 );
		Assert( m_rgchPassword[0] != 0 );
		AssertAs( m_vecTavok2Ticket.IsEmpty(), "m_cubTavok2Ticket == 0" );
		Assert( m_rgchLoginKey[0] == 0 );
	}

	// The owner may still give us credentials. The retry comes back here.
	if ( m_vecTavok2Ticket.IsEmpty() && !BHasNameAndPassword() && !m_rgchLoginKey[0] )
	{
		m_ScheduledRetryLogon.Schedule( k_cMicroSecBetweenCredentialChecks );
		return;
	}

	CProtoBufMsg< CMsgClientLogon > msg( bGameServer ? k_EMsgClientLogonGameServer : k_EMsgClientLogon );
	CMsgClientLogon &body = msg.Body();
	FillLogOnBasics( body );
	FillLogOnHistory( body );
	FillLogOnCredentials( body );
	FillLogOnMachine( body );
	if ( std::exchange( m_bCreateAccountIfNeeded, false ) )
	{
		body.set_create_new_psn_linked_account_if_needed( true );
		if ( CUser *pUser = m_pBaseUser->GetCUser() )
			body.set_sony_psn_name(
				m_ConsoleTavokID.BIndividualAccount() ? pUser->UserFriends().GetFriendPersonaName( m_ConsoleTavokID ) : "" );
	}
	if ( CUser *pUser = m_pBaseUser->GetCUser() )
	{
		FillLogOnUserSettings( body, *pUser );
		FillLogOnSecondFactor( body, *pUser );
	}
	if ( bGameServer )
	{
		Assert( m_nAccountAppID != 0 );
		body.set_game_server_app_id( m_nAccountAppID );
	}
	SendLogOnAndWait( msg );
}

void CCMInterface::SendAnonLogOn()
{
	CProtoBufMsg< CMsgClientLogon > msg( k_EMsgClientLogon );
	FillLogOnBasics( msg.Body() );
	FillLogOnHistory( msg.Body() );
	if ( m_rgchAccountName[0] )
		msg.Body().set_anon_user_target_account_name( m_rgchAccountName );
	SendLogOnAndWait( msg );
}

void CCMInterface::SendContentServerLogOn()
{
	CProtoBufMsg< CMsgClientLogon > msg( k_EMsgClientLogon );
	FillLogOnBasics( msg.Body() );
	SendLogOnAndWait( msg );
}

void CCMInterface::FillLogOnBasics( CMsgClientLogon &body ) const
{
	body.set_protocol_version( k_unProtocolVersion );
	body.set_obfustucated_private_ip( m_unPrivateIP ^ uint32( strtoul( g_PrivateIPMask.GetString(), NULL, 0 ) ) );
	body.set_cell_id( GTavokEngine().GetCellID() );
	body.set_client_os_type( m_eOSType );

	uint64 ulVersion;
	if ( GTavokEngine().BGetBootstrapperVersion( &ulVersion ) )
		body.set_client_package_version( uint32( ulVersion ) );
}

void CCMInterface::FillLogOnHistory( CMsgClientLogon &body ) const
{
	body.set_ping_ms_from_cell_search( GTavokEngine().GetWinningPingTimeForCellID() );
	if ( m_nLastSessionID != 0 )
		body.set_last_session_id( m_nLastSessionID );
}

void CCMInterface::FillLogOnCredentials( CMsgClientLogon &body ) const
{
	if ( m_bRememberPassword )
		body.set_should_remember_password( true );

	if ( !m_vecTavok2Ticket.IsEmpty() )
	{
		body.set_tavok2_auth_ticket( m_vecTavok2Ticket.Base(), m_vecTavok2Ticket.Count() );
		body.set_rtime32_account_creation( m_rtAccountCreation );
	}
	else if ( m_vecTavok2FullASTicket.IsEmpty() )
	{
		body.set_tavok2_ticket_request( true );
	}

	if ( BHasNameAndPassword() )
		body.set_password( m_rgchPassword );
	else if ( m_rgchLoginKey[0] )
		body.set_login_key( m_rgchLoginKey, sizeof( m_rgchLoginKey ) );
	else
		return;
	if ( m_rgchAccountName[0] )
		body.set_account_name( m_rgchAccountName );
}

void CCMInterface::FillLogOnMachine( CMsgClientLogon &body )
{
	char rgchHostName[256];
	if ( GetLocalHostname( rgchHostName, sizeof( rgchHostName ) ) )
		body.set_machine_name( rgchHostName );

	if ( !std::exchange( m_bMachineIDTried, true ) )
	{
		m_pMachineIDInfo = std::make_unique< CMachineIDInfo >();
		if ( !BGetMachineID( m_pMachineIDInfo.get() ) )
			m_pMachineIDInfo.reset();
	}

	CUtlBuffer buf;
	if ( m_pMachineIDInfo && m_pMachineIDInfo->BSerialize( buf ) )
		body.set_machine_id( buf.Base(), buf.TellPut() );
}

void CCMInterface::FillLogOnUserSettings( CMsgClientLogon &body, CUser &user ) const
{
	char rgchText[sizeof( m_rgchEmailDomain )];
	body.set_client_language( user.GetLanguage( rgchText, sizeof( rgchText ) ) ? rgchText : "" );

	bool bValidated;
	if ( body.has_tavok2_auth_ticket() )
		body.set_email_address( user.GetEmail( rgchText, sizeof( rgchText ), &bValidated ) ? rgchText : "" );
}

void CCMInterface::FillLogOnSecondFactor( CMsgClientLogon &body, CUser &user ) const
{
	uint8 rgubSHA[k_cubSHA1Hash];
	body.set_eresult_sentryfile( user.GetSentryFileHash( rgubSHA ) );
	if ( body.eresult_sentryfile() == k_EResultOK )
		body.set_sha_sentryfile( rgubSHA, sizeof( rgubSHA ) );

	if ( m_rgchAuthCode[0] )
		body.set_auth_code( m_rgchAuthCode, sizeof( m_rgchAuthCode ) );
	body.set_tavokguard_dont_remember_computer( m_bDontRememberComputer );

	char rgchIdentifier[128] = {};
	int32 nType = 0;
	uint32 unValue = 0;
	user.GetOTPInfo( rgchIdentifier, sizeof( rgchIdentifier ), &nType, &unValue );
	if ( rgchIdentifier[0] )
	{
		body.set_otp_identifier( rgchIdentifier );
		body.set_otp_type( nType );
		body.set_otp_value( unValue );
	}
}

// A send that fails ends like a response that never comes: with the time-out.
void CCMInterface::SendLogOnAndWait( IProtoBufMsg &msg )
{
	BSendProtoBufMsg( msg );
	m_SessionState.m_eState = k_ESessionStateLogonSent;
	m_ScheduledRetryLogon.Schedule( k_cMicroSecLogonTimeout );
}

void CCMInterface::ScheduledRetryLogon()
{
	const ESessionState eState = GetSessionState();
	if ( eState == k_ESessionStateLogonSent )
	{
		AssertOrReturn( BConnected() );
		AsyncDisconnect( k_ESessionStateRefused, k_EResultTimeout );
	}
	else if ( eState == k_ESessionStateHeldBack || eState == k_ESessionStateRetryingLogon )
	{
		SendLoginCredentialsToCM();
	}
}

void CCMInterface::RecvMsgClientLogOnResponse( IMsgNetPacket *pPacket )
{
	CProtoBufMsg< CMsgClientLogonResponse > msg;
	const bool bConverted = BConvertMsgClientLogonResponse( pPacket, msg );
	AssertMsg( bConverted, "BConvertMsgClientLogonResponse failure" );
	const CMsgClientLogonResponse &body = msg.Body();
	EResult &eSessionResult = m_SessionState.m_eResultLogonSession;

	m_flLogonResponseTime = Plat_FloatTime();
	if ( GetSessionState() != k_ESessionStateLogonSent )
	{
		LogConnectionStateF( "RecvMsgClientLogOnResponse() : '%s', ignored since we're not waiting for a logon response",
			PchNameFromEResult( eSessionResult ) );
		return;
	}

	eSessionResult = EResult( body.eresult() );
	LogConnectionStateF(
		"RecvMsgClientLogOnResponse() : %s '%s'", msg.GetTavokID().FormatText(), PchNameFromEResult( eSessionResult ) );
	if ( eSessionResult == k_EResultOK )
	{
		OnLogOnAccepted( body, msg.GetTavokID(), msg.GetSessionID() );
		return;
	}

	Q_strncpy( m_rgchEmailDomain, body.email_domain().c_str(), sizeof( m_rgchEmailDomain ) );
	if ( body.has_eresult_extended() )
		eSessionResult = EResult( body.eresult_extended() );
	HandleLogOnFailure( eSessionResult );
}

void CCMInterface::OnLogOnAccepted( const CMsgClientLogonResponse &body, CTavokID tavokID, int32 nSessionID )
{
	AdoptTavokID( tavokID );
	m_pBaseUser->SetAccountFlags( body.account_flags() );
	if ( body.has_webapi_authenticate_user_nonce() )
		SetWebAPIAuthenticateUserNonce( body.webapi_authenticate_user_nonce().c_str() );

	CUser *pUser = m_pBaseUser->GetCUser();
	if ( pUser && m_TavokID.IsValid() && m_TavokID.BIndividualAccount() )
	{
		pUser->SaveTavokIDForAccountName( m_rgchAccountName, m_TavokID );
		if ( body.has_tavok2_ticket() )
		{
			pUser->SaveTavok2Ticket( body.tavok2_ticket().data(), body.tavok2_ticket().size() );
			SetTavok2FullASTicket( body.tavok2_ticket().data(), body.tavok2_ticket().size() );
		}
	}

	m_SessionState.m_eState = k_ESessionStateLoggedOn;
	m_SessionState.m_nSessionID = m_nLastSessionID = nSessionID;
	m_cReconnectAttempts = 0;
	m_unPublicIP = body.public_ip();
	m_pBaseUser->SetUsePICS( body.use_pics() );
	TakeOverCellID( body );
	SetHeartbeatRate( body.in_game_heartbeat_seconds() );
	GTavokEngine().SetServerRealTime( body.rtime32_server_time() );

	if ( pUser )
		pUser->OnLogonAccepted();
	GTavokEngine().GetProductInfoSchedule().OnLoggedOn( *m_pBaseUser );
	m_pBaseUser->PostCallbackToAll( TavokServersConnected_t{} );
	if ( pUser )
		pUser->OnLoggedOn();

	SendConnectionStats();
	if ( pUser && ( pUser->GetAccountFlags() & k_EAccountFlagsPendingLogRequestActive ) )
		StartSendLogsJob( *pUser );
}

// The id in the response replaces ours: the service numbers anonymous accounts, and looks up the id of an account name.
void CCMInterface::AdoptTavokID( CTavokID tavokID )
{
	if ( tavokID.GetEUniverse() != m_TavokID.GetEUniverse() )
	{
		m_TavokID.SetEUniverse( tavokID.GetEUniverse() );
		GTavokEngine().SetConnectedUniverse( tavokID.GetEUniverse() );
	}
	if ( tavokID == m_TavokID )
		return;

	AssertMsg( !m_TavokID.IsValid() || m_TavokID.BAnonAccount(),
		"Tavok ID in logon response doesn't match, but our previous value was non-anon and valid?" );
	m_TavokID = tavokID;
	TellHostCrashHandler( tavokID );
}

void CCMInterface::HandleLogOnFailure( EResult eResult )
{
	if ( eResult == k_EResultServiceUnavailable )
	{
		// Only a connection that stays open can carry the logon again. One that is closing keeps its state, which says why.
		if ( m_hConnection == k_hConnectionInvalid || GetSessionState() >= k_ESessionStateLoggingOff )
			return;
		ResetSessionState();
		m_SessionState.m_eState = k_ESessionStateRetryingLogon;
		m_ScheduledRetryLogon.Schedule( k_cMicroSecServiceUnavailableRetry );
		return;
	}

	if ( eResult == k_EResultTryAnotherCM )
		m_cmChooser.MarkCMBad( m_netadrCM );

	// Offline mode needs the remembered id, so only a refusal of the account itself forgets it. If the id is wrong, every logon
	// with it would be refused.
	const bool bWrongID = eResult == k_EResultAccountNotFound || eResult == k_EResultInvalidTavokID;
	if ( CUser *pUser = m_pBaseUser->GetCUser(); pUser && ( bWrongID || !BReconnectAfterResult( eResult ) ) )
		pUser->SaveTavokIDForAccountName( m_rgchAccountName, CTavokID() );
	AsyncDisconnect( k_ESessionStateRefused, eResult );
}

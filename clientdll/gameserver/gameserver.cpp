// The game server's life, its published properties and its logon.

#include "clientdll/engine/config/configstore.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "clientdll/gameserver/gameserver.internal.h"
#include "clientdll/stats/userstats.h"
#include "common/messages/msgprotobuf.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr char k_szAppIDFile[] = "tavok_appid.txt";
static constexpr AppId_t k_nMaxReservedAppID = 1000;

CGameServer::CGameServer( HTavokUser hTavokUser )
	: CBaseUser( hTavokUser ), m_CallbackServersConnected( hTavokUser, this, &CGameServer::OnServersConnected ),
	  m_CallbackPolicyResponse( hTavokUser, this, &CGameServer::OnPolicyResponse )
{
	GetCMInterface().SetConnectionLogPort( m_properties.m_usGamePort );
	m_pUserStats = std::make_unique< CUserStats >( *this );
}

bool CGameServer::InitGameServer(
	uint32 unIP, uint16 usGamePort, uint16 usQueryPort, uint32 unFlags, AppId_t nAppID, const char *pchVersion )
{
	AssertAs( GetLogonState() == k_ELogonStateNotLoggedOn, "m_CMInterface.GetLogonState() == k_ELogonStateNotLoggedOn" );
	if ( nAppID == k_uAppIdInvalid )
		return false;

	if ( nAppID != m_properties.m_nAppID )
	{
		GetGameCoordinator().UnregisterApp( m_properties.m_nAppID );
		GetGameCoordinator().RegisterApp( nAppID );
		m_properties.m_nAppID = nAppID;
	}
	m_properties.m_unGameIP = unIP;
	m_properties.m_usGamePort = usGamePort;
	m_properties.m_unServerFlags = unFlags;
	m_properties.m_sVersion = pchVersion;
	GetCMInterface().SetConnectionLogPort( usGamePort );

	Assert( usGamePort != usQueryPort );
	return m_queries.BSetQueryPort( usQueryPort );
}

// For a game that names no app.
AppId_t CGameServer::FindAppID( const char *pchGameDir )
{
	if ( m_properties.m_nAppID != k_uAppIdInvalid )
		return m_properties.m_nAppID;

	AppId_t nAppID = k_uAppIdInvalid;
	if ( pchGameDir )
		nAppID = ReadAppIDFromFile( CUtlStringBuilder( "%s%c%s", pchGameDir, '/', k_szAppIDFile ) );
	if ( nAppID == k_uAppIdInvalid )
		nAppID = ReadAppIDFromFile( k_szAppIDFile );
	if ( nAppID != k_uAppIdInvalid )
	{
		GTavokEngine().SetAppIDForCurrentPipe( nAppID, false );
		return nAppID;
	}

	nAppID = GTavokEngine().GetAppID();
	AssertMsg( nAppID > k_nMaxReservedAppID || !BSettingListsID( g_AppIDsNeverServed, nAppID ),
		"A game server cannot serve the reserved app %u", nAppID );
	return nAppID;
}

bool CGameServer::_GSSetServerType( AppId_t nAppID, uint32 unFlags, uint32 unIP, uint16 usGamePort, uint16 usSpectatorPort,
	uint16 usQueryPort, const char *pchGameDir, const char *pchVersion, bool bLANMode )
{
	unFlags = bLANMode ? ( unFlags | k_EServerFlagLAN ) & ~k_EServerFlagSecure : unFlags & ~k_EServerFlagLAN;
	if ( nAppID == k_uAppIdInvalid )
		nAppID = FindAppID( pchGameDir );

	// The oldest interfaces know one port, and pass it for all three. The game has its own socket on that port.
	if ( usQueryPort == usGamePort )
		usQueryPort = CServerQueries::k_usQueryPortShared;
	if ( nAppID == k_uAppIdInvalid || !InitGameServer( unIP, usGamePort, usQueryPort, unFlags, nAppID, pchVersion ) )
		return false;

	SetModDir( pchGameDir );
	SetSpectatorPort( usSpectatorPort );
	return true;
}

void CGameServer::MarkChange()
{
	if ( m_rtFirstPendingChange == 0 )
		m_rtFirstPendingChange = CRTime::RTime32TimeCur();
}

// Stores as much of the string as fits. Returns whether the field has changed.
bool CGameServer::BSetPublishedText( std::span< char > field, const char *pchText, const char *pchLabel )
{
	const std::string_view text( pchText, strnlen( pchText, field.size() - 1 ) );
	const bool bChanged = text != field.data();
	Q_strncpy( field.data(), pchText, field.size() );
	if ( pchText[text.size()] != '\0' )
		WarnGame( "%s '%s' normalized to '%s'", pchLabel, pchText, field.data() );
	if ( bChanged )
		MarkChange();
	return bChanged;
}

static bool BIsGivenElseWarn( const char *pchText, const char *pchWarning )
{
	const bool bGiven = pchText && *pchText;
	if ( !bGiven )
		WarnGame( "%s", pchWarning );
	return bGiven;
}

static const char *OrEmptyAndWarn( const char *pchText, const char *pchWarning )
{
	if ( !pchText )
		WarnGame( "%s", pchWarning );
	return pchText ? pchText : "";
}

void CGameServer::SetServerName( const char *pchName )
{
	if ( BIsGivenElseWarn( pchName, "Empty server name" ) )
		BSetPublishedText( m_properties.m_szServerName, pchName, "Server name" );
}

void CGameServer::SetGameDescription( const char *pchDescription )
{
	if ( BIsGivenElseWarn( pchDescription, "Game server passed empty GameDescription." ) )
		BSetPublishedText( m_properties.m_szGameDescription, pchDescription, "Game description" );
}

void CGameServer::SetProduct( const char *pchProduct )
{
	if ( BIsGivenElseWarn( pchProduct, "Game server passed empty product." ) )
		SetPublished< CUtlString >( m_properties.m_sProduct, pchProduct );
}

void CGameServer::SetMapName( const char *pchMap )
{
	BSetPublishedText( m_properties.m_szMapName, OrEmptyAndWarn( pchMap, "NULL map name" ), "Map name" );
}

void CGameServer::SetSpectatorServerName( const char *pchName )
{
	BSetPublishedText(
		m_properties.m_szSpectatorServerName, OrEmptyAndWarn( pchName, "NULL spectator server name" ), "Spectator Server name" );
}

void CGameServer::SetGameTags( const char *pchTags )
{
	BSetPublishedText( m_properties.m_szGameTags, OrEmptyAndWarn( pchTags, "NULL game tags" ), "Game tags" );
}

void CGameServer::SetGameData( const char *pchData )
{
	if ( BSetPublishedText( m_properties.m_szGameData, OrEmptyAndWarn( pchData, "NULL game data" ), "Game data" ) )
		m_properties.m_nGameDataVersion++;
}

void CGameServer::SetRegion( const char *pchRegion )
{
	SetPublished< CUtlString >( m_properties.m_sRegion, pchRegion );
}

void CGameServer::SetModDir( const char *pchModDir )
{
	if ( pchModDir && strlen( pchModDir ) > sizeof( m_properties.m_szModDir ) )
		WarnGame( "SetModDir() - too long!\n" );
	Q_strncpy( m_properties.m_szModDir, pchModDir ? pchModDir : "", sizeof( m_properties.m_szModDir ) );
}

void CGameServer::SetMaxPlayerCount( int32 cPlayersMax )
{
	Assert( cPlayersMax >= 0 );
	SetPublished( m_properties.m_cPlayersMax, std::max( cPlayersMax, 0 ) );
}

void CGameServer::SetServerFlag( EServerFlags eFlag, bool bSet )
{
	SetPublished< uint32 >(
		m_properties.m_unServerFlags, bSet ? m_properties.m_unServerFlags | eFlag : m_properties.m_unServerFlags & ~eFlag );
}

void CGameServer::SetDedicatedServer( bool bDedicated )
{
	if ( BConnected() || BTryingToLogin() )
		WarnGame( "Calling ITavokGameServer::SetDedicatedServer after CM connection already initiated." );
	SetServerFlag( k_EServerFlagDedicated, bDedicated );
}

bool CGameServer::_GSUpdateStatus(
	int32, int32, int32 cBots, const char *pchServerName, const char *pchSpectatorName, const char *pchMap )
{
	SetBotPlayerCount( cBots );
	SetServerName( pchServerName );
	SetSpectatorServerName( pchSpectatorName );
	SetMapName( pchMap );
	return true;
}

void CGameServer::_SetBasicServerData( uint16, bool bDedicated, const char *pchRegion, const char *pchProduct, uint16 cPlayersMax,
	bool bPasswordProtected, const char *pchDescription )
{
	SetDedicatedServer( bDedicated );
	SetMaxPlayerCount( cPlayersMax );
	SetPasswordProtected( bPasswordProtected );
	SetRegion( pchRegion );
	SetProduct( pchProduct );
	SetGameDescription( pchDescription );
}

// Gives the session a blank id, for the service to fill in. Returns false, and leaves the session as it is, if a logon is
// under way or done.
bool CGameServer::BPrepareLogOn( EAccountType eAccountType, const char *pchMethod )
{
	if ( GetLogonState() != k_ELogonStateNotLoggedOn )
		WarnGame( "ITavokGameServer::%s called when we're already loggon on", pchMethod );
	if ( m_properties.m_nAppID == k_uAppIdInvalid )
		WarnGame( "ITavokGameServer::%s called but we don't know our AppID", pchMethod );

	CCMInterface &session = GetCMInterface();
	if ( !session.BMakeReadyForLogOn() )
		return false;

	const bool bForceUDP = BHasServerFlag( k_EServerFlagDedicated ) && !BHasServerFlag( k_EServerFlagLAN );
	session.ForceConnectionType( bForceUDP ? k_EConnectionTypeUDP : EConnectionType() );
	CTavokID tavokID( 0, 0, GTavokEngine().GetConnectedUniverse(), eAccountType );
	session.SetTavokID( tavokID );
	session.SetGameServerAppID( m_properties.m_nAppID );
	return true;
}

void CGameServer::StartLogOn()
{
	GetCMInterface().LogOn();
	HoldConnectionPriority( true );
}

void CGameServer::LogOn( const char *pchAccountName, const char *pchPassword )
{
	if ( BPrepareLogOn( k_EAccountTypeGameServer, "LogOn" ) )
	{
		GetCMInterface().SetAccountName( pchAccountName );
		GetCMInterface().SetPassword( pchPassword );
	}
	StartLogOn();
}

void CGameServer::LogOnAnonymous()
{
	BPrepareLogOn( k_EAccountTypeAnonGameServer, "LogOnAnonymous" );
	StartLogOn();
}

// The priority is requested for no pipe. The session drops a pipe's requests when the pipe closes and reuses their handles, so
// m_hConnectionPriority could then name somebody else's request.
void CGameServer::HoldConnectionPriority( bool bHold )
{
	CCMInterface &session = GetCMInterface();
	if ( !bHold )
		session.ResetConnectionPriority( std::exchange( m_hConnectionPriority, 0 ) );
	else if ( m_hConnectionPriority == 0 )
		m_hConnectionPriority = session.RaiseConnectionPriority( k_EConnectionPriorityMedium, CCMInterface::k_hNoPipe );
}

// The service knows nothing of an earlier session, so each logon tells it everything again.
void CGameServer::OnServersConnected( TavokServersConnected_t * )
{
	SendServerType();
	m_players.SendPlayerList();
	GetSessionTickets().ScheduleClientAuthListUpdate( false );
	HoldConnectionPriority( m_players.GetUserCount() > 0 );
}

void CGameServer::SendServerType()
{
	if ( m_properties.m_nAppID == k_uAppIdInvalid )
		return;

	CProtoBufMsg< CMsgGSServerType > msg( k_EMsgGSServerType );
	CMsgGSServerType &body = msg.Body();
	body.set_app_id_served( m_properties.m_nAppID );
	body.set_flags( m_properties.m_unServerFlags );
	body.set_game_ip_address( m_properties.m_unGameIP );
	body.set_game_port( m_properties.m_usGamePort );
	body.set_game_dir( m_properties.m_szModDir );
	body.set_game_version( m_properties.m_sVersion.Get() );
	body.set_game_query_port( m_queries.GetQueryPort() );
	GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

bool CGameServer::BSecure()
{
	return GetCMInterface().BSecure();
}

uint32 CGameServer::GetPublicIP()
{
	return GetCMInterface().GetPublicIP();
}

uint32 CGameServer::RaiseConnectionPriority( EConnectionPriority ePriority )
{
	return CBaseUser::RaiseConnectionPriority( ePriority );
}

void CGameServer::TrackTavokUsageEvent( int32 eEvent, const void *pvKeyValues, int32 cubKeyValues )
{
	CBaseUser::TrackTavokUsageEvent( eEvent, pvKeyValues, cubKeyValues );
}

void CGameServer::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CGameServer", this, pchName );
	CBaseUser::Validate( validator, pchName );
	ValidateOwned( m_pUserStats, m_players, m_queries, m_properties.m_sVersion, m_properties.m_sProduct, m_properties.m_sRegion );
}

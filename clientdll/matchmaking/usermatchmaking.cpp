// The cache of lobby data, local changes to it, and a lobby's settings.

#include "clientdll/matchmaking/usermatchmaking.internal.h"
#include "core0/plattime.h"
#include "core1/validate.h"

#include <algorithm>

namespace
{
constexpr int64 k_cMicroSecBatchChanges = 5'000;
constexpr int64 k_cMicroSecRetryChanges = 1'000'000;
constexpr int64 k_cMicroSecToAnswerChange = 70'000'000;  // a dead link breaks before that
constexpr double k_flSecondsDataIsFresh = 5.0;

constexpr char k_szKeyServerIP[] = "__gameserverIP";
constexpr char k_szKeyServerPort[] = "__gameserverPort";
constexpr char k_szKeyServerTavokID[] = "__gameserverTavokID";

bool BSetKey( CLobbyTree &tree, const char *pchKey, const char *pchValue )
{
	const CLobbyTree::ESetResult eResult = tree.Set( pchKey, pchValue );
	if ( eResult == CLobbyTree::k_ESetOverflow )
		WarnGame( "Overflow setting lobby data; max of %d bytes exceeded. Key '%s' not set.\n", CLobbyTree::k_cubMax, pchKey );
	return eResult == CLobbyTree::k_ESetDone;
}
}  // namespace

CUserMatchmaking::CUserMatchmaking( AppId_t nAppID, CUser &user )
	: m_nAppID( nAppID ), m_user( user ),
	  m_CallbackServersConnected( user.GetHTavokUser(), this, &CUserMatchmaking::OnServersConnected ),
	  m_CallbackServersDisconnected( user.GetHTavokUser(), this, &CUserMatchmaking::OnServersDisconnected )
{}

void CUserMatchmaking::AddReferencingPipe( HTavokPipe hPipe )
{
	if ( !m_vecReferencingPipes.HasElement( hPipe ) )
		m_vecReferencingPipes.AddToTail( hPipe );
}

int CUserMatchmaking::RemoveReferencingPipe( HTavokPipe hPipe )
{
	if ( m_hPipeOfFilters == hPipe )
		m_hPipeOfFilters = k_hTavokPipeInvalid;
	m_vecReferencingPipes.FindAndRemove( hPipe );
	return m_vecReferencingPipes.Count();
}

void CUserMatchmaking::UpdateCachedLobbyData( CTavokID tavokIDLobby, LobbyData_t received )
{
	LobbyData_t &lobby = m_mapLobbyData.FindOrInsert( tavokIDLobby );
	if ( !received.m_tavokIDOwner.IsValid() )
		received.m_tavokIDOwner = lobby.m_tavokIDOwner;

	// The settings travel with the lobby's own tree.
	if ( BIsNewerHere( { tavokIDLobby } ) )
	{
		received.m_cMaxMembers = lobby.m_cMaxMembers;
		received.m_eLobbyType = lobby.m_eLobbyType;
		received.m_unLobbyFlags = lobby.m_unLobbyFlags;
		received.m_tree = std::move( lobby.m_tree );
	}
	received.m_flTimeDataReceived = Plat_FloatTime();
	lobby = std::move( received );

	if ( BIsActiveLobby( tavokIDLobby ) )
		UpdateAdvertisedLobby();
}

bool CUserMatchmaking::RequestLobbyData( CTavokID tavokIDLobby )
{
	if ( !m_user.BLoggedOn() )
		return false;
	if ( !tavokIDLobby.BLobby() || !tavokIDLobby.IsValid() )
	{
		WarnGame( "Invalid lobby tavokID %s passed in to RequestLobbyData()\n", tavokIDLobby.FormatText() );
		return false;
	}

	const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	if ( pLobby && pLobby->m_flTimeDataReceived + k_flSecondsDataIsFresh > Plat_FloatTime() )
	{
		if ( g_bAPIDebuggingVerbose )
		{
			APIInfo( "RequestLobbyData( %s ) called on lobby that we have very recently received data for; ignoring and posting "
					 "immediate LobbyDataUpdate_t\n",
				tavokIDLobby.FormatText() );
		}
		m_user.PostCallbackToPipe( GTavokEngine().GetCurrentServerPipe(), LobbyDataUpdate_t{ tavokIDLobby, tavokIDLobby, true } );
		return true;
	}

	SendDataRequest( tavokIDLobby );
	return true;
}

void CUserMatchmaking::SendDataRequest( CTavokID tavokIDLobby )
{
	CProtoBufMsg< CMsgClientMMSGetLobbyData > msg( k_EMsgClientMMSGetLobbyData );
	BSend( msg, tavokIDLobby );
}

const char *CUserMatchmaking::GetLobbyData( CTavokID tavokIDLobby, const char *pchKey )
{
	const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	return pLobby ? pLobby->m_tree.Get( pchKey ) : "";
}

int32 CUserMatchmaking::GetLobbyDataCount( CTavokID tavokIDLobby )
{
	if ( const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby ) )
		return pLobby->m_tree.Count();
	WarnGame( "GetLobbyDataCount() couldn't find lobby %s\n", tavokIDLobby.FormatText() );
	return 0;
}

bool CUserMatchmaking::GetLobbyDataByIndex(
	CTavokID tavokIDLobby, int32 iKey, char *pchKey, int32 cchKey, char *pchValue, int32 cchValue )
{
	const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	const CLobbyTree::Key_t *pKey = pLobby ? pLobby->m_tree.GetByIndex( iKey ) : NULL;
	if ( !pLobby )
		WarnGame( "GetLobbyDataByIndex() couldn't find lobby %s\n", tavokIDLobby.FormatText() );
	else if ( !pKey )
		WarnGame( "GetLobbyDataByIndex() had invalid index %d, only %d values available\n", iKey, pLobby->m_tree.Count() );

	Q_strncpy( pchKey, pKey ? pKey->m_strName.c_str() : "", cchKey );
	Q_strncpy( pchValue, pKey ? pKey->m_strValue.c_str() : "", cchValue );
	return pKey != NULL;
}

const char *CUserMatchmaking::GetLobbyMemberData( CTavokID tavokIDLobby, CTavokID tavokIDUser, const char *pchKey )
{
	if ( const LobbyMember_t *pMember = FindMember( tavokIDLobby, tavokIDUser ) )
		return pMember->m_tree.Get( pchKey );
	WarnGame(
		"GetLobbyMemberData() failed to find the user %s in lobby %s\n", tavokIDUser.FormatText(), tavokIDLobby.FormatText() );
	return NULL;
}

bool CUserMatchmaking::SetLobbyData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue )
{
	SendChangesOtherThan( { tavokIDLobby } );
	LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	if ( !pLobby )
	{
		WarnGame( "SetLobbyData() failed to find lobby %s\n", tavokIDLobby.FormatText() );
		return false;
	}

	if ( pchKey && *pchKey && strcmp( pLobby->m_tree.Get( pchKey ), pchValue ? pchValue : "" ) == 0 )
		return true;
	if ( !BSetKey( pLobby->m_tree, pchKey, pchValue ) )
		return false;
	ScheduleChange( { tavokIDLobby } );
	return true;
}

bool CUserMatchmaking::DeleteLobbyData( CTavokID tavokIDLobby, const char *pchKey )
{
	SendChangesOtherThan( { tavokIDLobby } );
	LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	if ( !pLobby )
	{
		WarnGame( "DeleteLobbyData() couldn't find lobby %s\n", tavokIDLobby.FormatText() );
		return false;
	}

	if ( !pLobby->m_tree.BDelete( pchKey ) )
		return false;
	ScheduleChange( { tavokIDLobby } );
	return true;
}

void CUserMatchmaking::SetLobbyMemberData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue )
{
	const CTavokID tavokIDSelf = m_user.GetTavokID();
	SendChangesOtherThan( { tavokIDLobby, tavokIDSelf } );
	LobbyMember_t *pSelf = FindMember( tavokIDLobby, tavokIDSelf );
	if ( !pSelf )
	{
		WarnGame( "SetLobbyMemberData() failed, since current user is not a member of lobby %s\n", tavokIDLobby.FormatText() );
		return;
	}

	if ( !BSetKey( pSelf->m_tree, pchKey, pchValue ) )
		return;
	m_user.PostCallbackToApp( m_nAppID, LobbyDataUpdate_t{ tavokIDLobby, tavokIDSelf, true } );
	ScheduleChange( { tavokIDLobby, tavokIDSelf } );
}

// Only changes to one tree share a message, and the service gets the changes in the order in which the game made them.
void CUserMatchmaking::SendChangesOtherThan( const TreeID_t &treeID )
{
	if ( m_vecPendingChanges.Count() > int( m_vecPendingChanges.HasElement( treeID ) ) )
		SendPendingLobbyData();
}

void CUserMatchmaking::ScheduleChange( const TreeID_t &treeID )
{
	if ( !m_vecPendingChanges.HasElement( treeID ) )
		m_vecPendingChanges.AddToTail( treeID );
	if ( !m_ScheduledSendLobbyData.BIsScheduled() )
		m_ScheduledSendLobbyData.Schedule( k_cMicroSecBatchChanges );
}

void CUserMatchmaking::SendPendingLobbyData()
{
	m_ScheduledSendLobbyData.Cancel();
	if ( m_vecPendingChanges.IsEmpty() )
		return;
	if ( !m_user.BConnected() || !m_user.BLoggedOn() )
		return m_ScheduledSendLobbyData.Schedule( k_cMicroSecRetryChanges );

	for ( const TreeID_t &treeID : std::exchange( m_vecPendingChanges, {} ) )
	{
		LobbyData_t &lobby = m_mapLobbyData.FindOrInsert( treeID.m_tavokIDLobby );
		CLobbyTree *pTree = &lobby.m_tree;
		if ( treeID.m_tavokIDMember.IsValid() )
		{
			LobbyMember_t *pMember = FindMember( treeID.m_tavokIDLobby, treeID.m_tavokIDMember );
			if ( !pMember )
				continue;
			pTree = &pMember->m_tree;
		}
		pTree->SortKeys();
		BSendTree( treeID, lobby, *pTree );
	}
}

// The one message for data also carries the settings, so this sends the lobby's tree as well.
bool CUserMatchmaking::SendLobbySettings( CTavokID tavokIDLobby )
{
	const LobbyData_t &lobby = m_mapLobbyData.FindOrInsert( tavokIDLobby );
	const bool bSent = BSendTree( { tavokIDLobby }, lobby, lobby.m_tree );
	if ( bSent )
		m_vecPendingChanges.FindAndRemove( { tavokIDLobby } );
	return bSent;
}

bool CUserMatchmaking::BSendTree( const TreeID_t &treeID, const LobbyData_t &lobby, const CLobbyTree &tree )
{
	CProtoBufMsg< CMsgClientMMSSetLobbyData > msg( k_EMsgClientMMSSetLobbyData );
	msg.Body().set_tavok_id_member( treeID.m_tavokIDMember.ToUint64() );
	msg.Body().set_max_members( lobby.m_cMaxMembers );
	msg.Body().set_lobby_type( lobby.m_eLobbyType );
	msg.Body().set_lobby_flags( lobby.m_unLobbyFlags );
	msg.Body().set_metadata( tree.ToBinary() );
	if ( !BSend( msg, treeID.m_tavokIDLobby ) )
		return false;
	m_vecSentChanges.AddToTail( { treeID } );
	if ( !m_ScheduledRefuseOverdueChanges.BIsScheduled() )
		m_ScheduledRefuseOverdueChanges.Schedule( k_cMicroSecToAnswerChange );
	return true;
}

// An answer names only the lobby, so it is taken for that of the oldest change. After a refusal, the cache has data that the
// service does not have.
void CUserMatchmaking::OnChangeAnswered( CTavokID tavokIDLobby, EResult eResult )
{
	const auto *pAnswered = std::ranges::find(
		m_vecSentChanges, tavokIDLobby, []( const SentChange_t &sent ) { return sent.m_treeID.m_tavokIDLobby; } );
	if ( pAnswered != m_vecSentChanges.end() )
		m_vecSentChanges.Remove( pAnswered - m_vecSentChanges.begin() );
	if ( eResult != k_EResultOK )
		SendDataRequest( tavokIDLobby );
}

// Silence counts as a refusal.
void CUserMatchmaking::RefuseOverdueChanges()
{
	while ( !m_vecSentChanges.IsEmpty() )
	{
		const int64 cMicroSecLeft = k_cMicroSecToAnswerChange - m_vecSentChanges[0].m_STimeSent.GetMicroSecsPassed();
		if ( cMicroSecLeft > 0 )
			return m_ScheduledRefuseOverdueChanges.Schedule( cMicroSecLeft );
		OnChangeAnswered( m_vecSentChanges[0].m_treeID.m_tavokIDLobby, k_EResultTimeout );
	}
}

// What has not been answered may be lost with the link, so it goes out again after the next logon.
void CUserMatchmaking::OnServersDisconnected( TavokServersDisconnected_t * )
{
	for ( const SentChange_t &sent : std::exchange( m_vecSentChanges, {} ) )
	{
		if ( BIsActiveLobby( sent.m_treeID.m_tavokIDLobby ) )
			ScheduleChange( sent.m_treeID );
	}
}

// After a long outage, the service has taken the user out of the lobby. The reply tells the game so.
void CUserMatchmaking::OnServersConnected( TavokServersConnected_t * )
{
	for ( int iLobby : m_mapActiveLobbies.Slots() )
		SendDataRequest( m_mapActiveLobbies.Key( iLobby ) );
}

void CUserMatchmaking::DropPendingChanges( CTavokID tavokIDLobby )
{
	for ( int iChange = m_vecPendingChanges.Count() - 1; iChange >= 0; iChange-- )
	{
		if ( m_vecPendingChanges[iChange].m_tavokIDLobby == tavokIDLobby )
			m_vecPendingChanges.Remove( iChange );
	}
}

bool CUserMatchmaking::BIsNewerHere( const TreeID_t &treeID ) const
{
	return m_vecPendingChanges.HasElement( treeID ) ||
		std::ranges::find( m_vecSentChanges, treeID, &SentChange_t::m_treeID ) != m_vecSentChanges.end();
}

void CUserMatchmaking::SetLobbyGameServer( CTavokID tavokIDLobby, uint32 unIP, uint16 usPort, CTavokID tavokIDServer )
{
	SetLobbyData( tavokIDLobby, k_szKeyServerIP, std::to_string( int32( unIP ) ).c_str() );
	SetLobbyData( tavokIDLobby, k_szKeyServerPort, std::to_string( usPort ).c_str() );
	SetLobbyData( tavokIDLobby, k_szKeyServerTavokID, std::to_string( tavokIDServer.ToUint64() ).c_str() );
	SendPendingLobbyData();

	CProtoBufMsg< CMsgClientMMSSetLobbyGameServer > msg( k_EMsgClientMMSSetLobbyGameServer );
	msg.Body().set_game_server_ip( unIP );
	msg.Body().set_game_server_port( usPort );
	msg.Body().set_game_server_tavok_id( tavokIDServer.ToUint64() );
	BSend( msg, tavokIDLobby );
}

bool CUserMatchmaking::GetLobbyGameServer( CTavokID tavokIDLobby, uint32 *punIP, uint16 *pusPort, CTavokID *pTavokIDServer )
{
	auto GetNumber = [&]( const char *pchKey ) { return uint64( Q_strtoi64( GetLobbyData( tavokIDLobby, pchKey ), NULL, 10 ) ); };
	*punIP = uint32( GetNumber( k_szKeyServerIP ) );
	*pusPort = uint16( GetNumber( k_szKeyServerPort ) );
	*pTavokIDServer = CTavokID( GetNumber( k_szKeyServerTavokID ) );
	return *pusPort != 0 || pTavokIDServer->IsValid();
}

uint32 CUserMatchmaking::TypeFlags( int32 eLobbyType )
{
	switch ( eLobbyType )
	{
	case k_ELobbyTypePrivate:
		return k_ELobbyFlagLocked | k_ELobbyFlagHidden;
	case k_ELobbyTypeFriendsOnly:
		return k_ELobbyFlagLocked;
	case k_ELobbyTypePublic:
		return 0;
	default:
		return k_ELobbyFlagHidden;
	}
}

// Warns the game if the lobby is unknown.
CUserMatchmaking::LobbyData_t *CUserMatchmaking::FindLobbyArgument( CTavokID tavokIDLobby, const char *pchMethod )
{
	LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby );
	if ( !pLobby )
		WarnGame( "Unknown lobby %s passed to %s()\n", tavokIDLobby.FormatText(), pchMethod );
	return pLobby;
}

bool CUserMatchmaking::SetLobbyMemberLimit( CTavokID tavokIDLobby, int32 cMaxMembers )
{
	LobbyData_t *pLobby = FindLobbyArgument( tavokIDLobby, "SetLobbyMemberLimit" );
	if ( !pLobby )
		return false;
	pLobby->m_cMaxMembers = cMaxMembers;
	return SendLobbySettings( tavokIDLobby );
}

bool CUserMatchmaking::SetLobbyType( CTavokID tavokIDLobby, ELobbyType eLobbyType )
{
	LobbyData_t *pLobby = FindLobbyArgument( tavokIDLobby, "SetLobbyType" );
	if ( !pLobby )
		return false;
	pLobby->m_unLobbyFlags = ( pLobby->m_unLobbyFlags & ~TypeFlags( pLobby->m_eLobbyType ) ) | TypeFlags( eLobbyType );
	pLobby->m_eLobbyType = eLobbyType;
	return SendLobbySettings( tavokIDLobby );
}

bool CUserMatchmaking::SetLobbyJoinable( CTavokID tavokIDLobby, bool bJoinable )
{
	LobbyData_t *pLobby = FindLobbyArgument( tavokIDLobby, "SetLobbyJoinable" );
	if ( !pLobby )
		return false;
	if ( bJoinable )
		pLobby->m_unLobbyFlags &= ~k_ELobbyFlagNotJoinable;
	else
		pLobby->m_unLobbyFlags |= k_ELobbyFlagNotJoinable;
	return SendLobbySettings( tavokIDLobby );
}

int32 CUserMatchmaking::GetLobbyMemberLimit( CTavokID tavokIDLobby )
{
	if ( const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby ) )
		return pLobby->m_cMaxMembers;
	WarnGame( "GetLobbyMemberLimit( %s ) called on lobby for which no metadata has been received\n", tavokIDLobby.FormatText() );
	return 0;
}

CTavokID CUserMatchmaking::GetLobbyOwner( CTavokID tavokIDLobby )
{
	if ( !tavokIDLobby.IsValid() )
		return CTavokID();
	if ( const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby ) )
		return pLobby->m_tavokIDOwner;
	WarnGame( "GetLobbyOwner( %s ) called on lobby for which no metadata has been received\n", tavokIDLobby.FormatText() );
	return CTavokID();
}

// The cached owner changes when the service sends the lobby's data again.
bool CUserMatchmaking::SetLobbyOwner( CTavokID tavokIDLobby, CTavokID tavokIDNewOwner )
{
	const LobbyData_t *pLobby = FindLobbyArgument( tavokIDLobby, "SetLobbyOwner" );
	if ( !pLobby )
		return false;
	if ( pLobby->m_tavokIDOwner != m_user.GetTavokID() )
	{
		WarnGame( "SetLobbyOwner() failed; only existing lobby owner can set who should be the new lobby owner\n" );
		return false;
	}
	if ( !FindMember( tavokIDLobby, tavokIDNewOwner ) )
	{
		WarnGame( "SetLobbyOwner() failed; lobby owner can only be set to an existing lobby member\n" );
		return false;
	}

	// The service would refuse the former owner's change if it came after this message.
	SendPendingLobbyData();

	CProtoBufMsg< CMsgClientMMSSetLobbyOwner > msg( k_EMsgClientMMSSetLobbyOwner );
	msg.Body().set_tavok_id_new_owner( tavokIDNewOwner.ToUint64() );
	return BSend( msg, tavokIDLobby );
}

bool CUserMatchmaking::BOwnsLobbyToLink( CTavokID tavokIDLobby )
{
	const LobbyData_t *pLobby = FindLobbyArgument( tavokIDLobby, "SetLinkedLobby" );
	if ( !pLobby )
		return false;
	if ( pLobby->m_tavokIDOwner == m_user.GetTavokID() )
		return true;
	WarnGame( "SetLinkedLobby() failed; only lobby owner can set linked lobby\n" );
	return false;
}

bool CUserMatchmaking::SetLinkedLobby( CTavokID tavokIDLobby, CTavokID tavokIDOther )
{
	if ( !BOwnsLobbyToLink( tavokIDLobby ) || !BOwnsLobbyToLink( tavokIDOther ) )
		return false;

	CProtoBufMsg< CMsgClientMMSSetLobbyLinked > msg( k_EMsgClientMMSSetLobbyLinked );
	msg.Body().set_tavok_id_lobby2( tavokIDOther.ToUint64() );
	return BSend( msg, tavokIDLobby );
}

void CUserMatchmaking::LobbyMember_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_sPersonaName, m_tree );
}

void CUserMatchmaking::ActiveLobby_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecMembers, m_vecChatMsgs );
}

void CUserMatchmaking::LobbyListFilter_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_sKey, m_sValue );
}

DEFINE_VALIDATE( CUserMatchmaking, m_vecReferencingPipes, m_mapLobbyData, m_mapActiveLobbies, m_vecPendingChanges,
	m_vecSentChanges, m_vecFilters, m_vecLobbiesFound )

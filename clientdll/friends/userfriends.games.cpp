// Playing together: the co-play list, who plays a game, invitations, and requests between a game and its overlay.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/friendsrequest.h"
#include "core1/utlbuffer.h"
#include "core1/zprofscope.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
constexpr int k_cMaxCoplayEvents = 100;
constexpr int64 k_cMicroSecSaveDelay = 60 * k_cMicroSecPerSecond;
constexpr uint32 k_cSecWhoPlaysFresh = 300;
constexpr int k_cchMaxConnectString = 256;

void RemoveOldestEvent( CUtlMap< CTavokID, CoplayEvent_t > &mapEvents )
{
	int iOldest = mapEvents.InvalidIndex();
	for ( int i : mapEvents.Slots() )
	{
		if ( iOldest == mapEvents.InvalidIndex() || mapEvents.Element( i ).m_rtime < mapEvents.Element( iOldest ).m_rtime )
			iOldest = i;
	}
	mapEvents.RemoveAt( iOldest );
}

ActivateOverlayDialog_t OverlayDialog( const char *pchDialog )
{
	ActivateOverlayDialog_t dialog;
	CopyString( dialog.m_rgchDialog, pchDialog );
	return dialog;
}
}  // namespace

void CUserFriends::RecordCoplayEvent( CTavokID tavokID )
{
	const CGameID gameID = m_pUser->GetRunningGames().GetCurrentGameID();
	if ( !gameID.IsValid() )
		return;

	auto &mapEvents = m_state.m_mapCoplayEvents;
	while ( !mapEvents.HasElement( tavokID ) && mapEvents.Count() >= k_cMaxCoplayEvents )
		RemoveOldestEvent( mapEvents );
	mapEvents.InsertOrOverwrite( tavokID, { gameID, CRTime::RTime32TimeCur() } );

	m_state.m_bCoplayDirty = true;
	if ( !m_SaveSettingsTimer.BIsScheduled() )
		m_SaveSettingsTimer.Schedule( k_cMicroSecSaveDelay );
}

void CUserFriends::SetPlayedWith( CTavokID tavokID )
{
	if ( tavokID.IsValid() )
		RecordCoplayEvent( tavokID );
}

// The map has gaps after a list that was too long has been cut, so the index is not simply a slot.
CTavokID CUserFriends::GetCoplayFriend( int32 iCoplayFriend )
{
	int cPassed = 0;
	for ( int i : m_state.m_mapCoplayEvents.Slots() )
	{
		if ( cPassed++ == iCoplayFriend )
			return m_state.m_mapCoplayEvents.Key( i );
	}
	return CTavokID();
}

RTime32 CUserFriends::GetFriendCoplayTime( CTavokID tavokID )
{
	return m_state.m_mapCoplayEvents.FindOrDefault( tavokID ).m_rtime;
}

AppId_t CUserFriends::GetFriendCoplayGame( CTavokID tavokID )
{
	return m_state.m_mapCoplayEvents.FindOrDefault( tavokID ).m_gameID.AppID();
}

void CUserFriends::RequestFriendsWhoPlayGame( CGameID gameID )
{
	ZPROF_SCOPE( "CUserFriends::RequestFriendsWhoPlayGame", ClientDLL );
	if ( !m_pUser->BLoggedOn() || !m_pUser->GetTavokID().BIndividualAccount() )
		return;

	const FriendsWhoPlayGameData_t *pData = m_state.m_MapFriendsWhoPlayGames.FindElement( gameID );
	if ( pData && CRTime::RTime32TimeCur() - pData->m_rtime < k_cSecWhoPlaysFresh )
		return m_pUser->PostCallbackToAll( FriendsWhoPlayGameUpdate_t{ gameID } );

	BSendToService( *m_pUser, MsgClientGetFriendsWhoPlayGame_t{ gameID.ToUint64() } );
}

void CUserFriends::UpdateFriendsWhoPlayGame( CGameID gameID, CUtlVector< CTavokID > vecFriendIDs )
{
	m_state.m_MapFriendsWhoPlayGames.InsertOrOverwrite( gameID, { CRTime::RTime32TimeCur(), std::move( vecFriendIDs ) } );
	m_pUser->PostCallbackToAll( FriendsWhoPlayGameUpdate_t{ gameID } );
}

// Also removes from the list the users who are no longer friends.
uint32 CUserFriends::GetCountFriendsWhoPlayGame( CGameID gameID )
{
	FriendsWhoPlayGameData_t *pData = m_state.m_MapFriendsWhoPlayGames.FindElement( gameID );
	if ( !pData )
		return 0;

	CUtlVector< CTavokID > &vecIDs = pData->m_vecFriendIDs;
	const CTavokID *pEnd = std::remove_if(
		vecIDs.begin(), vecIDs.end(), [this]( CTavokID tavokID ) { return !HasFriend( tavokID, k_EFriendFlagFriend ); } );
	vecIDs.SetCount( pEnd - vecIDs.begin() );
	return vecIDs.Count();
}

CTavokID CUserFriends::GetFriendWhoPlaysGame( uint32 iFriend, CGameID gameID )
{
	const FriendsWhoPlayGameData_t *pData = m_state.m_MapFriendsWhoPlayGames.FindElement( gameID );
	return pData && pData->m_vecFriendIDs.IsValidIndex( iFriend ) ? pData->m_vecFriendIDs[iFriend] : CTavokID();
}

bool CUserFriends::InviteUserToGame( CTavokID tavokID, const char *pchConnect )
{
	if ( !pchConnect )
		return false;

	auto BRefuse = [&]( const char *pchReason ) {
		WarnGame( "InviteUserToGame( '%s', '%s' ) %s\n", tavokID.FormatText(), pchConnect, pchReason );
		return false;
	};
	if ( !BIsValidUser( tavokID ) )
		return BRefuse( "has an invalid tavokID set" );
	if ( !HasFriend( tavokID, k_unFriendFlagsMayInviteToGame ) )
		return BRefuse( "cannot be called on a user who is not a friend" );
	if ( Q_strlen( pchConnect ) > k_cchMaxConnectString )
		return BRefuse( CFormatBuffer< 64 >( "has a connect string that is too long (max length: %d)", k_cchMaxConnectString ) );
	if ( GetCallingApp() == k_uAppIdInvalid )
		return false;

	CProtoBufMsg< CMsgClientUDSInviteToGame > msg( k_EMsgClientUDSInviteToGame );
	msg.SetRoutingAppID( GetCallingApp() );
	msg.Body().set_tavok_id_dest( tavokID.ToUint64() );
	msg.Body().set_connect_string( pchConnect );
	return m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

void CUserFriends::ActivateGameOverlayToUser( const char *pchDialog, CTavokID tavokID )
{
	ActivateOverlayDialog_t dialog = OverlayDialog( pchDialog );
	dialog.m_tavokID = tavokID;
	m_pUser->PostCallbackToUI( dialog );
}

void CUserFriends::ActivateGameOverlayToWebPage( const char *pchURL )
{
	ActivateOverlayDialog_t dialog = OverlayDialog( pchURL );
	dialog.m_bWebPage = true;
	m_pUser->PostCallbackToUI( dialog );
}

void CUserFriends::ActivateGameOverlayToStore( AppId_t nAppID, int32 nStoreFlag )
{
	ActivateOverlayDialog_t dialog = OverlayDialog( "store" );
	dialog.m_nStoreAppID = nAppID;
	dialog.m_nStoreFlag = nStoreFlag;
	m_pUser->PostCallbackToUI( dialog );
}

void CUserFriends::ActivateGameOverlayInviteDialog( CTavokID tavokIDLobby )
{
	ActivateGameOverlayToUser( "lobbyinvite", tavokIDLobby );
}

void CUserFriends::NotifyGameOverlayStateChanged( bool bActive )
{
	m_pUser->PostCallbackToAll( GameOverlayActivated_t{ bActive } );
}

void CUserFriends::NotifyGameServerChangeRequested( const char *pchServer, const char *pchPassword )
{
	GameServerChangeRequested_t request;
	CopyString( request.m_rgchServer, pchServer );
	CopyString( request.m_rgchPassword, pchPassword );
	m_pUser->PostCallbackToAll( request );
}

bool CUserFriends::NotifyLobbyJoinRequested( AppId_t nAppID, CTavokID tavokIDLobby, CTavokID tavokIDFriend )
{
	return m_pUser->PostCallbackToApp( nAppID, GameLobbyJoinRequested_t{ tavokIDLobby, tavokIDFriend } );
}

bool CUserFriends::NotifyRichPresenceJoinRequested( AppId_t nAppID, CTavokID tavokIDFriend, const char *pchConnect )
{
	GameRichPresenceJoinRequested_t request{ tavokIDFriend };
	CopyString( request.m_rgchConnect, pchConnect );
	return m_pUser->PostCallbackToApp( nAppID, request );
}

void CUserFriends::UpdateGameDataBlobLobby( AppId_t nAppID )
{
	CGameID gameID;
	CTavokID tavokIDLobby;
	const bool bFound = m_pUser->GetLobbies().BFindLobbyMembership( &gameID, &tavokIDLobby );

	// If the lobby is another app's, this app must not go on showing the one that it had.
	if ( gameID.AppID() != nAppID )
		PublishLobby( CGameID::FromAppID( nAppID ), CTavokID() );
	if ( bFound )
		PublishLobby( gameID, tavokIDLobby );
}

// Puts the lobby into the running game's data, which friends receive with the user's persona. A zero id clears the data.
void CUserFriends::PublishLobby( CGameID gameID, CTavokID tavokIDLobby )
{
	CUtlBuffer buf;
	if ( tavokIDLobby.IsValid() && gameID.IsValid() )
		KeyValues( "gamedata", "lobby", tavokIDLobby.ToUint64() ).WriteAsBinary( buf );
	m_pUser->GetRunningGames().SetGameDataBlob( gameID, buf.Base(), buf.TellPut() );
}

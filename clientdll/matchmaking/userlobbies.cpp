#include "clientdll/matchmaking/userlobbies.h"

#include "clientdll/friends/userfriends.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/user/user.internal.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

CUserLobbies::CUserLobbies( CUser &user ) : CUserPart( user ), m_user( user ) {}
CUserLobbies::~CUserLobbies() = default;

void CUserLobbies::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUserLobbies", this, pchName );
	ValidateOwned( m_mapAppIdToUserMatchmaking );
	for ( auto &[nAppID, pMatchmaking] : m_mapAppIdToUserMatchmaking )
		ValidateOwned( pMatchmaking );
}

// The session of the account before has ended, and the service has removed that account from its lobbies. So this deletes the
// lobbies here without a message to the service.
void CUserLobbies::OnAccountChanged( CTavokID )
{
	for ( const auto &[nAppID, pMatchmaking] : std::exchange( m_mapAppIdToUserMatchmaking, {} ) )
		m_user.UserFriends().UpdateGameDataBlobLobby( nAppID );
}

CUserMatchmaking *CUserLobbies::GetUserMatchmaking( AppId_t nAppID, bool bCreate )
{
	if ( !m_mapAppIdToUserMatchmaking.HasElement( nAppID ) )
	{
		if ( !bCreate )
			return NULL;
		m_mapAppIdToUserMatchmaking.Insert( nAppID, std::make_unique< CUserMatchmaking >( nAppID, m_user ) );
	}

	CUserMatchmaking *pMatchmaking = m_mapAppIdToUserMatchmaking.FindElement( nAppID )->get();
	if ( m_user.BIsAPICallFromGame() && GTavokEngine().GetAppIDForCurrentPipe() == nAppID )
		pMatchmaking->AddReferencingPipe( GTavokEngine().GetServicedPipe() );
	return pMatchmaking;
}

CUserMatchmaking *CUserLobbies::GetUserMatchmakingForCurrentApp()
{
	return m_user.BIsAPICallFromGame() ? GetUserMatchmaking( GTavokEngine().GetAppIDForCurrentPipe(), true ) : NULL;
}

void CUserLobbies::OnPipeReleased( HTavokPipe hPipe )
{
	for ( int iApp : m_mapAppIdToUserMatchmaking.Slots() )
	{
		const AppId_t nAppID = m_mapAppIdToUserMatchmaking.Key( iApp );
		CUserMatchmaking &matchmaking = *m_mapAppIdToUserMatchmaking.Element( iApp );
		if ( matchmaking.RemoveReferencingPipe( hPipe ) > 0 )
			continue;

		matchmaking.LeaveAllLobbies();
		m_mapAppIdToUserMatchmaking.RemoveAt( iApp );
		if ( !m_mapAppIdToUserMatchmaking.IsEmpty() )
			continue;

		CProtoBufMsg< CMsgClientDeregisterWithServer > msg( k_EMsgClientDeregisterWithServer );
		msg.SetRoutingAppID( nAppID );
		msg.Body().set_eservertype( k_EServerTypeMMS );
		msg.Body().set_app_id( k_uAppIdInvalid );
		m_user.GetCMInterface().BSendProtoBufMsg( msg );
	}
}

// The client closes while a game still runs. The service may keep a user who has logged off in his lobbies for a while.
void CUserLobbies::Shutdown()
{
	for ( const auto &[nAppID, pMatchmaking] : m_mapAppIdToUserMatchmaking )
		pMatchmaking->LeaveAllLobbies();
}

bool CUserLobbies::BFindLobbyMembership( CGameID *pGameID, CTavokID *pTavokIDLobby ) const
{
	for ( int iApp : m_mapAppIdToUserMatchmaking.Slots() )
	{
		if ( m_mapAppIdToUserMatchmaking.Element( iApp )->BFindAdvertisedActiveLobby( pTavokIDLobby ) )
		{
			*pGameID = CGameID::FromAppID( m_mapAppIdToUserMatchmaking.Key( iApp ) );
			return true;
		}
	}
	return false;
}

bool CUserLobbies::GetGameIDForLobby( CTavokID tavokIDLobby, CGameID *pGameID ) const
{
	for ( const auto &[nAppID, pMatchmaking] : m_mapAppIdToUserMatchmaking )
	{
		if ( pMatchmaking->BIsActiveLobby( tavokIDLobby ) )
		{
			*pGameID = CGameID::FromAppID( nAppID );
			return true;
		}
	}
	return false;
}

void CUserLobbies::SetLobbyVoiceEnabled( CTavokID tavokIDLobby, bool bEnabled )
{
	if ( bEnabled )
		m_user.UserFriends().GetChatRooms().StartChatRoomVoiceSpeaking( tavokIDLobby, m_user.GetTavokID() );
	else
		m_user.UserFriends().GetChatRooms().EndChatRoomVoiceSpeaking( tavokIDLobby, m_user.GetTavokID() );
}

// The user's lobby objects.

#include "clientdll/friends/userfriends.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/user/user.internal.h"
#include "tavokmessages_clientserver.pb.h"

CUserMatchmaking *CUser::GetUserMatchmaking( AppId_t nAppID, bool bCreate )
{
	if ( !m_mapAppIdToUserMatchmaking.HasElement( nAppID ) )
	{
		if ( !bCreate )
			return NULL;
		m_mapAppIdToUserMatchmaking.Insert( nAppID, std::make_unique< CUserMatchmaking >( nAppID, *this ) );
	}

	CUserMatchmaking *pMatchmaking = m_mapAppIdToUserMatchmaking.FindElement( nAppID )->get();
	if ( BIsAPICallFromGame() && GTavokEngine().GetAppIDForCurrentPipe() == nAppID )
		pMatchmaking->AddReferencingPipe( GTavokEngine().GetServicedPipe() );
	return pMatchmaking;
}

CUserMatchmaking *CUser::GetUserMatchmakingForCurrentApp()
{
	return BIsAPICallFromGame() ? GetUserMatchmaking( GTavokEngine().GetAppIDForCurrentPipe(), true ) : NULL;
}

void CUser::ReleaseLobbiesOfPipe( HTavokPipe hPipe )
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
		GetCMInterface().BSendProtoBufMsg( msg );
	}
}

bool CUser::BFindLobbyMembership( CGameID *pGameID, CTavokID *pTavokIDLobby ) const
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

bool CUser::GetGameIDForLobby( CTavokID tavokIDLobby, CGameID *pGameID ) const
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

void CUser::SetLobbyVoiceEnabled( CTavokID tavokIDLobby, bool bEnabled )
{
	if ( bEnabled )
		UserFriends().GetChatRooms().StartChatRoomVoiceSpeaking( tavokIDLobby, GetTavokID() );
	else
		UserFriends().GetChatRooms().EndChatRoomVoiceSpeaking( tavokIDLobby, GetTavokID() );
}

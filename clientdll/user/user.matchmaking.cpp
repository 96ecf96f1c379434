// The user's lobby objects, and IClientMatchmaking, whose methods all forward to a component.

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
		UserFriends().StartChatRoomVoiceSpeaking( tavokIDLobby, GetTavokID() );
	else
		UserFriends().EndChatRoomVoiceSpeaking( tavokIDLobby, GetTavokID() );
}

int32 CUser::GetFavoriteGameCount()
{
	return m_favorites.GetFavoriteGameCount();
}

bool CUser::GetFavoriteGame( int32 iFavorite, AppId_t *pnAppID, uint32 *punIP, uint16 *pusConnectionPort, uint16 *pusQueryPort,
	uint32 *punFlags, RTime32 *prtimeLastPlayed )
{
	return m_favorites.GetFavoriteGame( iFavorite, pnAppID, punIP, pusConnectionPort, pusQueryPort, punFlags, prtimeLastPlayed );
}

int32 CUser::AddFavoriteGame(
	AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags, RTime32 rtimeLastPlayed )
{
	return m_favorites.AddFavoriteGame( nAppID, unIP, usConnectionPort, usQueryPort, unFlags, rtimeLastPlayed );
}

bool CUser::RemoveFavoriteGame( AppId_t nAppID, uint32 unIP, uint16 usConnectionPort, uint16 usQueryPort, uint32 unFlags )
{
	return m_favorites.RemoveFavoriteGame( nAppID, unIP, usConnectionPort, usQueryPort, unFlags );
}

int32 CUser::GetGMSServerCount()
{
	return m_masterServerQueries.GetGMSServerCount();
}

bool CUser::GetGMSServerAddress( int32 iServer, uint32 *punIP, uint16 *pusPort )
{
	return m_masterServerQueries.GetGMSServerAddress( iServer, punIP, pusPort );
}

TavokAPICall_t CUser::BeginGMSQuery( AppId_t nAppID, int32 nRegion, const char *pchFilter )
{
	return m_masterServerQueries.BeginGMSQuery( nAppID, nRegion, pchFilter );
}

int32 CUser::PollGMSQuery( TavokAPICall_t hQuery )
{
	return m_masterServerQueries.PollGMSQuery( hQuery );
}

int32 CUser::GetGMSQueryResults( TavokAPICall_t hQuery, GMSQueryResult_t *pResults, int32 cubResults )
{
	return m_masterServerQueries.GetGMSQueryResults( hQuery, pResults, cubResults );
}

void CUser::ReleaseGMSQuery( TavokAPICall_t hQuery )
{
	m_masterServerQueries.ReleaseGMSQuery( hQuery );
}

void CUser::SendGameServerPingSample( AppId_t nAppID, int32 cSamples, const GameServerPingSample_t *pSamples )
{
	m_masterServerQueries.SendGameServerPingSample( nAppID, cSamples, pSamples );
}

// Calls the lobby object of the calling game. A caller without an app gets the zero of the result's type.
template < class TResult, class... TArgs >
static TResult ToLobbies( CUser &user, TResult ( CUserMatchmaking::*pfnMethod )( TArgs... ), TArgs... args )
{
	CUserMatchmaking *pMatchmaking = user.GetUserMatchmakingForCurrentApp();
	return pMatchmaking ? ( pMatchmaking->*pfnMethod )( args... ) : TResult();
}

TavokAPICall_t CUser::RequestLobbyList()
{
	return ToLobbies( *this, &CUserMatchmaking::RequestLobbyList );
}

void CUser::AddRequestLobbyListStringFilter( const char *pchKey, const char *pchValue, int32 nComparison )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListStringFilter, pchKey, pchValue, nComparison );
}

void CUser::AddRequestLobbyListNumericalFilter( const char *pchKey, int32 nValue, int32 nComparison )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListNumericalFilter, pchKey, nValue, nComparison );
}

void CUser::AddRequestLobbyListNearValueFilter( const char *pchKey, int32 nValue )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListNearValueFilter, pchKey, nValue );
}

void CUser::AddRequestLobbyListFilterSlotsAvailable( int32 cSlots )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListFilterSlotsAvailable, cSlots );
}

void CUser::AddRequestLobbyListDistanceFilter( int32 nDistance )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListDistanceFilter, nDistance );
}

void CUser::AddRequestLobbyListResultCountFilter( int32 cMaxResults )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListResultCountFilter, cMaxResults );
}

void CUser::AddRequestLobbyListCompatibleMembersFilter( CTavokID tavokIDLobby )
{
	ToLobbies( *this, &CUserMatchmaking::AddRequestLobbyListCompatibleMembersFilter, tavokIDLobby );
}

CTavokID CUser::GetLobbyByIndex( int32 iLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyByIndex, iLobby );
}

TavokAPICall_t CUser::CreateLobby( ELobbyType eLobbyType, int32 cMaxMembers )
{
	return ToLobbies( *this, &CUserMatchmaking::CreateLobby, eLobbyType, cMaxMembers );
}

TavokAPICall_t CUser::JoinLobby( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::JoinLobby, tavokIDLobby );
}

void CUser::LeaveLobby( CTavokID tavokIDLobby )
{
	ToLobbies( *this, &CUserMatchmaking::LeaveLobby, tavokIDLobby );
}

bool CUser::InviteUserToLobby( CTavokID tavokIDLobby, CTavokID tavokIDInvitee )
{
	return ToLobbies( *this, &CUserMatchmaking::InviteUserToLobby, tavokIDLobby, tavokIDInvitee );
}

int32 CUser::GetNumLobbyMembers( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::GetNumLobbyMembers, tavokIDLobby );
}

CTavokID CUser::GetLobbyMemberByIndex( CTavokID tavokIDLobby, int32 iMember )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyMemberByIndex, tavokIDLobby, iMember );
}

const char *CUser::GetLobbyData( CTavokID tavokIDLobby, const char *pchKey )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyData, tavokIDLobby, pchKey );
}

bool CUser::SetLobbyData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLobbyData, tavokIDLobby, pchKey, pchValue );
}

int32 CUser::GetLobbyDataCount( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyDataCount, tavokIDLobby );
}

bool CUser::GetLobbyDataByIndex( CTavokID tavokIDLobby, int32 iKey, char *pchKey, int32 cchKey, char *pchValue, int32 cchValue )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyDataByIndex, tavokIDLobby, iKey, pchKey, cchKey, pchValue, cchValue );
}

bool CUser::DeleteLobbyData( CTavokID tavokIDLobby, const char *pchKey )
{
	return ToLobbies( *this, &CUserMatchmaking::DeleteLobbyData, tavokIDLobby, pchKey );
}

const char *CUser::GetLobbyMemberData( CTavokID tavokIDLobby, CTavokID tavokIDUser, const char *pchKey )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyMemberData, tavokIDLobby, tavokIDUser, pchKey );
}

void CUser::SetLobbyMemberData( CTavokID tavokIDLobby, const char *pchKey, const char *pchValue )
{
	ToLobbies( *this, &CUserMatchmaking::SetLobbyMemberData, tavokIDLobby, pchKey, pchValue );
}

bool CUser::SendLobbyChatMsg( CTavokID tavokIDLobby, const void *pvMessage, int32 cubMessage )
{
	return ToLobbies( *this, &CUserMatchmaking::SendLobbyChatMsg, tavokIDLobby, pvMessage, cubMessage );
}

int32 CUser::GetLobbyChatEntry(
	CTavokID tavokIDLobby, int32 iChatID, CTavokID *pTavokIDSender, void *pvMessage, int32 cubMessage, EChatEntryType *peType )
{
	return ToLobbies(
		*this, &CUserMatchmaking::GetLobbyChatEntry, tavokIDLobby, iChatID, pTavokIDSender, pvMessage, cubMessage, peType );
}

bool CUser::RequestLobbyData( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::RequestLobbyData, tavokIDLobby );
}

void CUser::SetLobbyGameServer( CTavokID tavokIDLobby, uint32 unIP, uint16 usPort, CTavokID tavokIDServer )
{
	ToLobbies( *this, &CUserMatchmaking::SetLobbyGameServer, tavokIDLobby, unIP, usPort, tavokIDServer );
}

bool CUser::GetLobbyGameServer( CTavokID tavokIDLobby, uint32 *punIP, uint16 *pusPort, CTavokID *pTavokIDServer )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyGameServer, tavokIDLobby, punIP, pusPort, pTavokIDServer );
}

bool CUser::SetLobbyMemberLimit( CTavokID tavokIDLobby, int32 cMaxMembers )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLobbyMemberLimit, tavokIDLobby, cMaxMembers );
}

int32 CUser::GetLobbyMemberLimit( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyMemberLimit, tavokIDLobby );
}

bool CUser::RequestFriendsLobbies()
{
	return ToLobbies( *this, &CUserMatchmaking::RequestFriendsLobbies );
}

bool CUser::SetLobbyType( CTavokID tavokIDLobby, ELobbyType eLobbyType )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLobbyType, tavokIDLobby, eLobbyType );
}

bool CUser::SetLobbyJoinable( CTavokID tavokIDLobby, bool bJoinable )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLobbyJoinable, tavokIDLobby, bJoinable );
}

CTavokID CUser::GetLobbyOwner( CTavokID tavokIDLobby )
{
	return ToLobbies( *this, &CUserMatchmaking::GetLobbyOwner, tavokIDLobby );
}

bool CUser::SetLobbyOwner( CTavokID tavokIDLobby, CTavokID tavokIDNewOwner )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLobbyOwner, tavokIDLobby, tavokIDNewOwner );
}

bool CUser::SetLinkedLobby( CTavokID tavokIDLobby, CTavokID tavokIDOther )
{
	return ToLobbies( *this, &CUserMatchmaking::SetLinkedLobby, tavokIDLobby, tavokIDOther );
}

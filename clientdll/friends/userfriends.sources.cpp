// Friend sources, and the officers of clans.

#include "clientdll/friends/friendsrequest.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "tavokmessages_clientserver.pb.h"

void CUserFriends::AddFriendToSource( CTavokID tavokID, CTavokID tavokIDSource )
{
	CFriendSource &source = m_state.m_mapClFriendSources.FindOrInsert( tavokIDSource );
	if ( source.Find( tavokID ) )
		return;

	ClFriend_t *pFriend = FindClFriend( tavokID );
	source.Add( { .m_tavokID = tavokID, .m_bCounted = pFriend != NULL } );
	if ( pFriend )
		pFriend->AddFriendSource( tavokIDSource );
}

void CUserFriends::RemoveFriendFromSource( CTavokID tavokID, CTavokID tavokIDSource )
{
	const CFriendSource::Item_t *pItem = FindInSource( tavokID, tavokIDSource );
	if ( !pItem )
		return;

	const CFriendSource::Item_t item = *pItem;
	FindSource( tavokIDSource )->Remove( tavokID );
	OnUserLeftSource( item, tavokIDSource );
}

void CUserFriends::RemoveClFriendSource( CTavokID tavokIDSource )
{
	CFriendSource *pSource = FindSource( tavokIDSource );
	if ( !pSource )
		return;

	CFriendSource source = std::move( *pSource );
	m_state.m_mapClFriendSources.Remove( tavokIDSource );
	for ( const CFriendSource::Item_t &item : source.GetUsers() )
	{
		OnUserLeftSource( item, tavokIDSource );
		PostPersonaStateCallback( FindClFriend( item.m_tavokID ) );
	}
}

// A record that was made after the user came into the source has never counted that source.
void CUserFriends::OnUserLeftSource( CFriendSource::Item_t item, CTavokID tavokIDSource )
{
	if ( item.m_bCounted && FindClFriend( item.m_tavokID )->BRemoveFriendSource( tavokIDSource ) )
		m_pUser->PostCallbackToAll( PersonaStateChange_t{ item.m_tavokID, k_EPersonaChangeWentOffline } );
}

// For a game, a lobby is a source whose users the game's lobby object keeps. Returns NULL for other sources and callers.
static CUserMatchmaking *LobbiesOfSource( CUser &user, CTavokID tavokIDSource )
{
	return tavokIDSource.BLobby() ? user.GetUserMatchmakingForCurrentApp() : NULL;
}

int32 CUserFriends::GetFriendCountFromSource( CTavokID tavokIDSource )
{
	if ( CUserMatchmaking *pLobbies = LobbiesOfSource( *m_pUser, tavokIDSource ) )
		return pLobbies->GetNumLobbyMembers( tavokIDSource );
	const CFriendSource *pSource = FindSource( tavokIDSource );
	return pSource ? pSource->Count() : 0;
}

CTavokID CUserFriends::GetFriendFromSourceByIndex( CTavokID tavokIDSource, int32 iFriend )
{
	if ( CUserMatchmaking *pLobbies = LobbiesOfSource( *m_pUser, tavokIDSource ) )
		return pLobbies->GetLobbyMemberByIndex( tavokIDSource, iFriend );
	CFriendSource *pSource = FindSource( tavokIDSource );
	return pSource && pSource->GetUsers().IsValidIndex( iFriend ) ? pSource->GetUsers()[iFriend].m_tavokID : CTavokID();
}

bool CUserFriends::IsUserInSource( CTavokID tavokID, CTavokID tavokIDSource )
{
	if ( CUserMatchmaking *pLobbies = LobbiesOfSource( *m_pUser, tavokIDSource ) )
		return pLobbies->BIsUserInActiveLobby( tavokIDSource, tavokID );
	if ( tavokID == m_pUser->GetTavokID() && GetClanRelationship( tavokIDSource ) == k_EClanRelationshipMember )
		return true;
	return FindInSource( tavokID, tavokIDSource ) != NULL;
}

CFriendSource::Item_t *CUserFriends::FindInSource( CTavokID tavokID, CTavokID tavokIDSource )
{
	CFriendSource *pSource = FindSource( tavokIDSource );
	return pSource ? pSource->Find( tavokID ) : NULL;
}

void CUserFriends::SetFriendClanRank( CTavokID tavokID, CTavokID tavokIDClan, EClanRank eRank )
{
	if ( CFriendSource::Item_t *pItem = FindInSource( tavokID, tavokIDClan ) )
		pItem->m_eClanRank = eRank;
}

EClanRank CUserFriends::GetFriendClanRank( CTavokID tavokID, CTavokID tavokIDClan )
{
	const CFriendSource::Item_t *pItem = FindInSource( tavokID, tavokIDClan );
	return pItem ? pItem->m_eClanRank : k_EClanRankNone;
}

// The officers arrive as persona states, before the reply.
TavokAPICall_t CUserFriends::RequestClanOfficerList( CTavokID tavokIDClan )
{
	auto *pJob = new CRequestJob< CMsgClientAMGetClanOfficers, CMsgClientAMGetClanOfficersResponse >( m_pUser,
		PatientRequest( "CAPIJobRequestClanOfficerList", k_EMsgClientAMGetClanOfficers, k_EMsgClientAMGetClanOfficersResponse ),
		[tavokIDClan]( CBaseAPIJob &job, auto *pReply ) {
			job.PostAPIResult(
				ClanOfficerListResponse_t{ tavokIDClan, pReply ? pReply->Body().officer_count() : 0, pReply != NULL } );
		} );
	pJob->Request().Body().set_tavokid_clan( tavokIDClan.ToUint64() );
	return m_pUser->StartAPIJob( pJob );
}

// The clan's owner counts as an officer.
CUtlVector< CFriendSource::Item_t > CUserFriends::GetClanOfficers( const char *pchMethod, CTavokID tavokIDClan )
{
	CUtlVector< CFriendSource::Item_t > vecOfficers;
	CFriendSource *pSource = FindSource( tavokIDClan );
	if ( !pSource )
	{
		WarnGame( "%s() called with unknown clan ID %s - has RequestClanOfficerList() been called?\n", pchMethod,
			tavokIDClan.FormatText() );
		return vecOfficers;
	}

	for ( const CFriendSource::Item_t &item : pSource->GetUsers() )
	{
		if ( item.m_eClanRank == k_EClanRankOwner || item.m_eClanRank == k_EClanRankOfficer )
			vecOfficers.AddToTail( item );
	}
	return vecOfficers;
}

CTavokID CUserFriends::GetClanOwner( CTavokID tavokIDClan )
{
	for ( const CFriendSource::Item_t &officer : GetClanOfficers( "GetClanOwner", tavokIDClan ) )
	{
		if ( officer.m_eClanRank == k_EClanRankOwner )
			return officer.m_tavokID;
	}
	return CTavokID();
}

int32 CUserFriends::GetClanOfficerCount( CTavokID tavokIDClan )
{
	return GetClanOfficers( "GetClanOfficerCount", tavokIDClan ).Count();
}

CTavokID CUserFriends::GetClanOfficerByIndex( CTavokID tavokIDClan, int32 iOfficer )
{
	const auto vecOfficers = GetClanOfficers( "GetClanOfficerCount", tavokIDClan );
	return vecOfficers.IsValidIndex( iOfficer ) ? vecOfficers[iOfficer].m_tavokID : CTavokID();
}

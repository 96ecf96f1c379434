// Clans: their records, invitations and events, and how many of their members are active.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/friendsrequest.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
// The bounds of the wait for the next event. The upper one limits the error if a clock is set meanwhile.
constexpr int64 k_cSecMinEventWait = 30;
constexpr int64 k_cSecMaxEventWait = 600;

// A tally for friends, groups and clans. Someone in a game is also counted as online, so the
// second count never exceeds the first.
struct ActivityCounts_t
{
	void Add( const ClFriend_t *pFriend )
	{
		// NULL is accepted, so callers can pass the result of a search directly.
		if ( !pFriend || !pFriend->BOnline() )
			return;
		m_cOnline++;
		m_cInGame += pFriend->m_game.m_gameID.IsValid();
	}

	// Returns true in every case, so that callers can end with it. Both pointers must be valid.
	bool BWrite( int32 *pcOnline, int32 *pcInGame ) const
	{
		*pcOnline = m_cOnline;
		*pcInGame = m_cInGame;
		return true;
	}

	int32 m_cOnline = 0;
	int32 m_cInGame = 0;
};

// Records also exist for clans that the user has not joined, such as those with an open
// invitation, so the lists for members have to filter.
bool BIsMemberOf( const ClClan_t *pClan )
{
	return pClan->m_eRelationship == k_EClanRelationshipMember;
}
}  // namespace

ClClan_t *CUserFriends::GetClClanByTavokID( CTavokID tavokIDClan )
{
	const auto *ppClan = m_state.m_mapClans.FindElement( tavokIDClan );
	return ppClan ? ppClan->get() : NULL;
}

// The map owns the record, and m_vecClClans holds a plain pointer to it for access by index. Both
// must be kept in step.
ClClan_t *CUserFriends::FindOrAddClClan( CTavokID tavokIDClan )
{
	std::unique_ptr< ClClan_t > &pClan = m_state.m_mapClans.FindOrInsert( tavokIDClan );
	// An empty pointer means that FindOrInsert has just made the slot.
	if ( !pClan )
	{
		pClan = std::make_unique< ClClan_t >( tavokIDClan );
		pClan->m_sClanName = GetFriendRegValue( tavokIDClan, "name" );
		pClan->m_sClanTag = GetFriendRegValue( tavokIDClan, "tag" );
		// Goes to the end, so the order by name is lost until SortClClans runs.
		m_state.m_vecClClans.AddToTail( pClan.get() );
	}
	return pClan.get();
}

// Ignores case, and clans with equal names keep their order. Sorting can change which clan an
// index stands for.
void CUserFriends::SortClClans()
{
	std::stable_sort( m_state.m_vecClClans.begin(), m_state.m_vecClClans.end(),
		[]( const ClClan_t *pA, const ClClan_t *pB ) { return Q_stricmp( pA->m_sClanName, pB->m_sClanName ) < 0; } );
}

// Keeps the list of invitations equal to the clans in the invited state, so the relationship
// should be changed through here. The early return prevents a second entry when the same state
// arrives twice.
void CUserFriends::SetClanRelationship( ClClan_t *pClan, EClanRelationship eRelationship )
{
	const EClanRelationship eFormer = std::exchange( pClan->m_eRelationship, eRelationship );
	if ( eFormer == eRelationship )
		return;
	if ( eFormer == k_EClanRelationshipInvited )
		m_state.m_vecTavokIDInvites.FindAndRemove( pClan->m_TavokID );
	if ( eRelationship == k_EClanRelationshipInvited )
		m_state.m_vecTavokIDInvites.AddToTail( pClan->m_TavokID );
}

// Counts all records, while GetClanByIndex counts only memberships. The same index can therefore
// mean different clans.
CTavokID CUserFriends::GetKnownClanByIndex( int32 iClan )
{
	return m_state.m_vecClClans.IsValidIndex( iClan ) ? m_state.m_vecClClans[iClan]->m_TavokID : CTavokID();
}

int32 CUserFriends::GetClanCount()
{
	return std::count_if( m_state.m_vecClClans.begin(), m_state.m_vecClClans.end(), BIsMemberOf );
}

CTavokID CUserFriends::GetClanByIndex( int32 iClan )
{
	int cPassed = 0;
	for ( const ClClan_t *pClan : m_state.m_vecClClans )
	{
		// The counter moves only for memberships. With A joined, B invited and C joined, index 1
		// gives C. A negative or too large index matches nothing, and the default id is returned.
		if ( BIsMemberOf( pClan ) && cPassed++ == iClan )
			return pClan->m_TavokID;
	}
	return CTavokID();
}

// Warns the game with a different text for an id that is no clan and for a clan without a record.
// Both give NULL.
const ClClan_t *CUserFriends::GetClanForGame( const char *pchMethod, CTavokID tavokIDClan )
{
	const ClClan_t *pClan = tavokIDClan.BClanAccount() ? GetClClanByTavokID( tavokIDClan ) : NULL;
	if ( !tavokIDClan.BClanAccount() )
		WarnGame( "ITavokFriends::%s( %s ) called with an invalid clan (group) id\n", pchMethod, tavokIDClan.FormatText() );
	else if ( !pClan )
		WarnGame(
			"ITavokFriends::%s( %s ) called on a clan this user has no knowledge of\n", pchMethod, tavokIDClan.FormatText() );
	return pClan;
}

// The text belongs to the clan's record, and the caller must not free it. An unknown clan gives
// "", not NULL.
const char *CUserFriends::GetClanName( CTavokID tavokIDClan )
{
	const ClClan_t *pClan = GetClanForGame( "GetClanName", tavokIDClan );
	return pClan ? pClan->m_sClanName.Get() : "";
}

const char *CUserFriends::GetClanTag( CTavokID tavokIDClan )
{
	const ClClan_t *pClan = GetClanForGame( "GetClanTag", tavokIDClan );
	return pClan ? pClan->m_sClanTag.Get() : "";
}

// Gives no warning for an unknown clan, unlike the name and the tag.
EClanRelationship CUserFriends::GetClanRelationship( CTavokID tavokIDClan )
{
	const ClClan_t *pClan = GetClClanByTavokID( tavokIDClan );
	return pClan ? pClan->m_eRelationship : k_EClanRelationshipNone;
}

// False can also mean that the clan has no record.
bool CUserFriends::IsClanPublic( CTavokID tavokIDClan )
{
	Assert( tavokIDClan.BClanAccount() );
	const ClClan_t *pClan = GetClClanByTavokID( tavokIDClan );
	return pClan && pClan->m_bPublic;
}

bool CUserFriends::IsClanLarge( CTavokID tavokIDClan )
{
	Assert( tavokIDClan.BClanAccount() );
	const ClClan_t *pClan = GetClClanByTavokID( tavokIDClan );
	return pClan && pClan->m_bLarge;
}

// True means that the request was handed over for sending. The result of the send is not looked
// at, and the service's answer is not awaited.
bool CUserFriends::InviteFriendToClan( CTavokID tavokIDFriend, CTavokID tavokIDClan )
{
	if ( !m_pUser->BLoggedOn() || !BIsValidUser( tavokIDFriend ) || !tavokIDClan.BClanAccount() || !tavokIDClan.IsValid() )
		return false;
	BSendToService( *m_pUser, MsgClientInviteUserToClan_t{ tavokIDFriend, tavokIDClan } );
	return true;
}

// Leaves the local relationship as it is, so the invitation stays listed until SetClanRelationship
// is called with another state.
bool CUserFriends::AcknowledgeInviteToClan( CTavokID tavokIDClan, bool bAccept )
{
	if ( !m_pUser->BLoggedOn() )
		return false;
	AssertOnce( tavokIDClan.IsValid() );
	if ( !tavokIDClan.IsValid() )
		return false;
	BSendToService( *m_pUser, MsgClientAcknowledgeClanInvite_t{ tavokIDClan, bAccept } );
	return true;
}

bool CUserFriends::GetFriendActivityCounts( int32 *pcOnline, int32 *pcInGame, bool bSkipGrouped )
{
	ActivityCounts_t counts;
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
	{
		// Until the friends list has arrived nobody counts, and both results are 0.
		const bool bListed = m_state.m_bFriendsListReceived && !pFriend->m_bIsSelf &&
			pFriend->BHasFlags( k_EFriendFlagFriend | k_EFriendFlagIgnoredFriend );
		if ( bListed && ( !bSkipGrouped || m_groups.GetGroupFriendsMembershipCount( tavokID ) == 0 ) )
			counts.Add( pFriend.get() );
	}
	return counts.BWrite( pcOnline, pcInGame );
}

// A friend who is in two groups counts in both.
bool CUserFriends::GetFriendsGroupActivityCounts( FriendsGroupID_t nGroupID, int32 *pcOnline, int32 *pcInGame )
{
	ActivityCounts_t counts;
	for ( CTavokID tavokID : m_groups.GetFriendsGroups().m_membersOfGroup.Get( nGroupID ) )
		counts.Add( FindClFriend( tavokID ) );
	return counts.BWrite( pcOnline, pcInGame );
}

// Starts with the service's counts and replaces them where the client knows better. All three
// outputs are written in every case, and false means only that the clan is unknown.
bool CUserFriends::GetClanActivityCounts( CTavokID tavokIDClan, int32 *pcOnline, int32 *pcInGame, int32 *pcChatting )
{
	const ClClan_t *pClan = tavokIDClan.BClanAccount() ? GetClClanByTavokID( tavokIDClan ) : NULL;
	*pcOnline = pClan ? pClan->m_cOnline : 0;
	*pcInGame = pClan ? pClan->m_cInGame : 0;
	*pcChatting = pClan ? pClan->m_cChatting : 0;
	if ( !pClan || pClan->m_bLarge )
		return pClan != NULL;

	// For a small clan, what the client sees itself is newer than the service's last count.
	const ClChatRoom_t *pRoom = m_chatRooms.GetClChatRoomByTavokID( CTavokID::MakeClanChatID( tavokIDClan ) );
	if ( pRoom && pRoom->BJoined() )
		*pcChatting = pRoom->m_mapChatMembers.Count();

	CFriendSource *pSource = FindSource( tavokIDClan );
	// An empty source says nothing about the members, so the service's counts stay instead of
	// being replaced by 0.
	if ( !pSource || pSource->Count() == 0 )
		return true;

	ActivityCounts_t counts;
	for ( const CFriendSource::Item_t &item : pSource->GetUsers() )
		counts.Add( FindClFriend( item.m_tavokID ) );
	return counts.BWrite( pcOnline, pcInGame );
}

// The counts arrive as clan states, before the reply.
TavokAPICall_t CUserFriends::DownloadClanActivityCounts( const CTavokID *pTavokIDClans, int32 cClans )
{
	auto *pJob = new CRequestJob< CMsgClientGetClanActivityCounts, CMsgClientGetClanActivityCountsResponse >( m_pUser,
		PatientRequest( "CClientJobDownloadClanActivityCounts", k_EMsgClientGetClanActivityCounts,
			k_EMsgClientGetClanActivityCountsResponse ),
		[]( CBaseAPIJob &job, auto *pReply ) {
			// Without a reply pReply is NULL, which is reported as a failure.
			job.PostAPIResult( DownloadClanActivityCountsResult_t{ pReply && pReply->Body().eresult() == k_EResultOK } );
		} );
	// A NULL array still sends cClans entries, each with the id 0.
	for ( int i = 0; i < cClans; i++ )
		pJob->Request().Body().add_tavokid_clans( pTavokIDClans ? pTavokIDClans[i].ToUint64() : 0 );
	return m_pUser->StartAPIJob( pJob );
}

void CUserFriends::AddClanEvent(
	GID_t gidEvent, CTavokID tavokIDClan, RTime32 rtimeEvent, const char *pchHeadline, CGameID gameID )
{
	ClClanEvent_t &event = m_state.m_mapEvents.FindOrInsert( gidEvent );
	// A pending event stays pending when its time changes. If one for 1000 is moved to 900 while
	// the clock shows 950, PostDueEvents still posts it. The old flag must be read before the next
	// line replaces the whole record.
	const bool bPending = event.m_bPending || rtimeEvent > GTavokEngine().GetServerRealTime();
	event = { tavokIDClan, rtimeEvent, pchHeadline, gameID, bPending };
	m_EventsTimer.Schedule( k_cMicroSecPerSecond );
}

void CUserFriends::PostClanEvent(
	GID_t gidEvent, CTavokID tavokIDClan, RTime32 rtimeEvent, const char *pchHeadline, CGameID gameID )
{
	ClanEvent_t callback{ .m_gidEvent = gidEvent, .m_tavokIDClan = tavokIDClan, .m_rtimeEvent = rtimeEvent, .m_gameID = gameID };
	CopyString( callback.m_rgchHeadline, pchHeadline );
	m_pUser->PostCallbackToUI( callback );
}

// Posts each due event and then sets the timer for the nearest one that is left.
void CUserFriends::PostDueEvents()
{
	const RTime32 rtimeNow = GTavokEngine().GetServerRealTime();
	int64 cSecUntilNext = INT64_MAX;
	for ( int i : m_state.m_mapEvents.Slots() )
	{
		ClClanEvent_t &event = m_state.m_mapEvents.Element( i );
		if ( !event.m_bPending )
			continue;

		// Clearing the flag makes sure that a due event is posted only once. If the user is not a
		// member at that moment, the event is passed over for good.
		event.m_bPending = event.m_rtimeEvent > rtimeNow;
		if ( event.m_bPending )
			cSecUntilNext = std::min( cSecUntilNext, int64( event.m_rtimeEvent ) - CRTime::RTime32TimeCur() );
		else if ( GetClanRelationship( event.m_tavokIDClan ) == k_EClanRelationshipMember )
			PostClanEvent(
				m_state.m_mapEvents.Key( i ), event.m_tavokIDClan, event.m_rtimeEvent, event.m_sHeadline, event.m_gameID );
	}

	// A wait of 5 seconds becomes 30, 90 stays 90, and 7200 becomes 600, after which the rest is
	// worked out again. With nothing pending no timer is set here, and AddClanEvent starts it
	// again.
	if ( cSecUntilNext != INT64_MAX )
		m_EventsTimer.Schedule( std::clamp( cSecUntilNext, k_cSecMinEventWait, k_cSecMaxEventWait ) * k_cMicroSecPerSecond );
}

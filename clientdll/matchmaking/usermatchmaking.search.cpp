// Finding lobbies: by filters, and by way of the friends who are in one.

#include "clientdll/matchmaking/usermatchmaking.internal.h"

namespace
{
// The limit does not count the terminator: a key of 255 characters is accepted, one of 256 is
// refused.
constexpr int k_cchMaxFilterKey = 255;
constexpr uint32 k_cSecSearchTimeout = 20;

bool BKeyIsTooLong( const char *pchKey )
{
	// A null key counts as short enough. The test must come first, since Q_strlen would read
	// through the pointer.
	return pchKey && Q_strlen( pchKey ) > k_cchMaxFilterKey;
}

bool BAcceptComparedKey( const char *pchKey )
{
	if ( !BKeyIsTooLong( pchKey ) )
		return true;
	WarnGame( "Unable to add lobby filter on key '%s', key cannot be longer than %d characters\n", pchKey, k_cchMaxFilterKey );
	return false;
}

// Collects the friends who are in a lobby of this app, fetches the data of those lobbies one after
// another, and only then reports the friends to the game. The lobby data is thus handed to
// OnLobbyData before the friend callbacks are posted.
class CAPIJobMatchmakingRequestFriendsLobbies final : public CAPIJob
{
public:
	explicit CAPIJobMatchmakingRequestFriendsLobbies( CUser *pUser ) : CAPIJob( pUser, "CAPIJobMatchmakingRequestFriendsLobbies" )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		// The list is complete before the first wait, so changes among the friends during the
		// waits do not disturb the loop.
		FindFriendsInLobbies();
		for ( int iFound = m_vecFound.Count() - 1; iFound >= 0; iFound-- )
		{
			// One missing reply ends the fetching, as the others would probably time out as well:
			// five lobbies at 20 seconds each would hold up the results for 100 seconds. The
			// friends found are still reported.
			if ( !BYieldingFetchLobby( m_vecFound[iFound].m_tavokIDLobby ) )
				break;
		}

		// An empty callback tells the game that the search is over and found nobody.
		if ( m_vecFound.IsEmpty() )
			m_pUser->PostCallbackToPipe( GetHTavokPipe(), FriendLobbyFound_t() );
		for ( FriendLobbyFound_t &found : m_vecFound )
		{
			// The total is known only after collecting. With three friends found, the callbacks
			// carry 1 of 3, 2 of 3 and 3 of 3.
			found.m_nCount = m_vecFound.Count();
			m_pUser->PostCallbackToPipe( GetHTavokPipe(), found );
		}
		return true;
	}

	void FindFriendsInLobbies()
	{
		CUserFriends &friends = m_pUser->UserFriends();
		const int cFriends = friends.GetFriendCount( k_EFriendFlagFriend );
		for ( int iFriend = 0; iFriend < cFriends; iFriend++ )
		{
			const CTavokID tavokIDFriend = friends.GetFriendByIndex( iFriend, k_EFriendFlagFriend );
			FriendGamePlayed_t played;
			// The friend must be playing this same app and have a valid lobby. Two friends in one
			// lobby make two entries, and that lobby is fetched twice.
			if ( friends.GetFriendGamePlayed( tavokIDFriend, &played ) && played.m_gameID.AppID() == GetAppID() &&
				tavokIDFriend != m_pUser->GetTavokID() && played.m_tavokIDLobby.IsValid() )
				m_vecFound.AddToTail( { tavokIDFriend, played.m_tavokIDLobby, m_vecFound.Count() + 1 } );
		}
	}

	// Returns false if no reply came.
	bool BYieldingFetchLobby( CTavokID tavokIDLobby )
	{
		AddressToApp( m_msgRequest, GetAppID() );
		m_msgRequest.Body().set_tavok_id_lobby( tavokIDLobby.ToUint64() );
		IMsgNetPacket *pPacket = NULL;
		if ( !BYieldingSendProtoBufMsgAndWaitForPacket(
				 m_msgRequest, k_EConnectionPriorityMedium, k_cSecSearchTimeout, &pPacket ) )
			return false;

		CProtoBufMsg< CMsgClientMMSLobbyData > msgReply;
		// A reply of another type or one that cannot be read costs only this lobby. Returning true
		// lets the loop go on to the next.
		if ( pPacket->GetEMsg() != k_EMsgClientMMSLobbyData || !BReadMsg( msgReply, pPacket ) )
			return true;
		// The object is looked up after the wait, because it may have gone away in the meantime.
		if ( CUserMatchmaking *pMatchmaking = m_pUser->GetLobbies().GetUserMatchmaking( msgReply.Body().app_id(), false ) )
			pMatchmaking->OnLobbyData( msgReply.Body() );
		return true;
	}

	CUtlVector< FriendLobbyFound_t > m_vecFound;
	CProtoBufMsg< CMsgClientMMSGetLobbyData > m_msgRequest{ k_EMsgClientMMSGetLobbyData };
};
}  // namespace

// Filters that compare go in front of the others, the newest first.
void CUserMatchmaking::AddFilter( ELobbyFilter eType, const char *pchKey, const char *pchValue, int32 nComparison )
{
	// The first filter fixes the pipe that will receive the search result. RequestLobbyList takes
	// it over and clears it.
	if ( m_hPipeOfFilters == k_hTavokPipeInvalid )
		m_hPipeOfFilters = GTavokEngine().GetCurrentServerPipe();

	// Adding a string comparison A, a distance D and a numerical comparison B, in that order,
	// gives B, A, D.
	const bool bInFront =
		eType == k_ELobbyFilterStringCompare || eType == k_ELobbyFilterNumericalCompare || eType == k_ELobbyFilterCompatibleLobby;
	m_vecFilters.InsertBefore( bInFront ? 0 : m_vecFilters.Count(), { eType, pchKey, pchValue, nComparison } );
}

void CUserMatchmaking::AddNumberFilter( ELobbyFilter eType, const char *pchKey, int32 nValue, int32 nComparison )
{
	// The number's text exists only until this statement ends, so the filter has to keep its own
	// copy.
	AddFilter( eType, pchKey, std::to_string( nValue ).c_str(), nComparison );
}

void CUserMatchmaking::AddRequestLobbyListStringFilter( const char *pchKey, const char *pchValue, int32 nComparison )
{
	// A refused filter is left out with a warning, and the search still runs with the others.
	if ( BAcceptComparedKey( pchKey ) )
		AddFilter( k_ELobbyFilterStringCompare, pchKey, pchValue, nComparison );
}

void CUserMatchmaking::AddRequestLobbyListNumericalFilter( const char *pchKey, int32 nValue, int32 nComparison )
{
	if ( BAcceptComparedKey( pchKey ) )
		AddNumberFilter( k_ELobbyFilterNumericalCompare, pchKey, nValue, nComparison );
}

void CUserMatchmaking::AddRequestLobbyListNearValueFilter( const char *pchKey, int32 nValue )
{
	if ( BKeyIsTooLong( pchKey ) )
		WarnGame( "Unable to add lobby filter %s, key cannot be longer than %d characters\n", pchKey, k_cchMaxFilterKey );
	else
		AddNumberFilter( k_ELobbyFilterNearValue, pchKey, nValue );
}

void CUserMatchmaking::AddRequestLobbyListFilterSlotsAvailable( int32 cSlots )
{
	AddNumberFilter( k_ELobbyFilterSlotsAvailable, "", cSlots );
}

void CUserMatchmaking::AddRequestLobbyListDistanceFilter( int32 nDistance )
{
	AddNumberFilter( k_ELobbyFilterDistance, "", nDistance );
}

void CUserMatchmaking::AddRequestLobbyListResultCountFilter( int32 cMaxResults )
{
	AddNumberFilter( k_ELobbyFilterMaxResults, "", cMaxResults );
}

void CUserMatchmaking::AddRequestLobbyListCompatibleMembersFilter( CTavokID tavokIDLobby )
{
	AddFilter( k_ELobbyFilterCompatibleLobby, "", tavokIDLobby.FormatText() );
}

// Sends the filters gathered so far and returns the call handle. OnLobbyList stores the lobbies
// found, and the result tells the game how many it can read with GetLobbyByIndex.
TavokAPICall_t CUserMatchmaking::RequestLobbyList()
{
	auto *pJob = new CRequestJob< CMsgClientMMSGetLobbyList, CMsgClientMMSGetLobbyListResponse >( &m_user,
		{ "CAPIJobMatchmakingRequestLobbyList", k_EMsgClientMMSGetLobbyList, k_EMsgClientMMSGetLobbyListResponse,
			k_EConnectionPriorityMedium, k_cSecSearchTimeout },
		[&user = m_user]( CBaseAPIJob &job, auto *pReply ) {
			if ( !pReply )
				return PostLobbyResult( user, job, LobbyMatchList_t() );

			CUserMatchmaking *pThis = user.GetLobbies().GetUserMatchmaking( job.GetAppID(), false );
			// Only the latest search counts. If a second one starts before the first is answered,
			// the first reply is dropped without a result, so it cannot replace the list that the
			// second will fill.
			if ( !pThis || pThis->m_jobIDLobbyListInFlight != job.GetJobID() )
				return;
			// The list must be filled before the result is posted, since the game reads it on
			// receiving the count.
			pThis->OnLobbyList( pReply->Body() );
			PostLobbyResult( user, job, LobbyMatchList_t{ uint32( pReply->Body().lobbies_size() ) } );
		} );

	AddressToApp( pJob->Request(), m_nAppID );
	CMsgClientMMSGetLobbyList &request = pJob->Request().Body();
	request.set_num_lobbies_requested( -1 );
	request.set_cell_id( GTavokEngine().GetCellID() );
	request.set_public_ip( m_user.GetCMInterface().GetPublicIP() );
	// Taking the filters out of the member empties it, so they apply to this search alone.
	for ( const LobbyListFilter_t &filter : std::exchange( m_vecFilters, {} ) )
	{
		CMsgClientMMSGetLobbyList::Filter *pFilter = request.add_filters();
		pFilter->set_key( filter.m_sKey.Get() );
		pFilter->set_value( filter.m_sValue.Get() );
		pFilter->set_comparision( filter.m_nComparison );
		pFilter->set_filter_type( filter.m_eType );
	}

	// Initialising and starting are separate steps here, so that the pipe and the job ID can be
	// set before the job runs and its handler compares the ID.
	m_user.InitAPIJob( pJob );
	if ( m_hPipeOfFilters != k_hTavokPipeInvalid )
		pJob->SetHTavokPipe( std::exchange( m_hPipeOfFilters, k_hTavokPipeInvalid ) );
	m_jobIDLobbyListInFlight = pJob->GetJobID();
	m_user.StartJob( pJob );
	return m_jobIDLobbyListInFlight;
}

void CUserMatchmaking::OnLobbyList( const CMsgClientMMSGetLobbyListResponse &list )
{
	// Each list replaces the one before, so indexes from an earlier search are no longer valid.
	m_vecLobbiesFound.RemoveAll();
	for ( const CMsgClientMMSGetLobbyListResponse::Lobby &lobby : list.lobbies() )
	{
		const CTavokID tavokIDLobby( lobby.tavok_id() );
		// The owner is left as a default ID in data that comes from a search.
		UpdateCachedLobbyData( tavokIDLobby, LobbyData_t::From( lobby, CTavokID(), lobby.num_members() ) );
		m_vecLobbiesFound.AddToTail( tavokIDLobby );
	}
}

CTavokID CUserMatchmaking::GetLobbyByIndex( int32 iLobby )
{
	return m_vecLobbiesFound.IsValidIndex( iLobby ) ? m_vecLobbiesFound[iLobby] : CTavokID();
}

// The result says nothing about friends found; that comes through FriendLobbyFound_t callbacks.
bool CUserMatchmaking::RequestFriendsLobbies()
{
	m_user.StartAPIJob( new CAPIJobMatchmakingRequestFriendsLobbies( &m_user ) );
	return true;
}

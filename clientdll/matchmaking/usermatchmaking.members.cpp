// Entering and leaving lobbies, their members and their chat, and the messages that the service sends unasked.

#include "clientdll/matchmaking/usermatchmaking.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/noreply.h"

#include <algorithm>

namespace
{
// Shared by the create and the join request. When it runs out, the reply handler gets a null
// reply.
constexpr uint32 k_cSecMembershipTimeout = 10;

// Both ways into a lobby, creating and joining, report success through this, so the locked flag is
// worked out in one place.
LobbyEnter_t LobbyEntered( CTavokID tavokIDLobby, uint32 unLobbyFlags )
{
	return { .m_tavokIDLobby = tavokIDLobby,
		.m_bLocked = ( unLobbyFlags & k_ELobbyFlagLocked ) != 0,
		.m_eResponse = k_EChatRoomEnterResponseSuccess };
}

// The service keeps members through a lost connection, so while the user is not logged on, the message waits for the next logon.
void SendLeaveLobby( CUser &user, AppId_t nAppID, CTavokID tavokIDLobby )
{
	// The message lives on the heap because its ownership moves to the held messages, which may
	// keep it long after this function has returned.
	auto pMsg = std::make_unique< CProtoBufMsg< CMsgClientMMSLeaveLobby > >( k_EMsgClientMMSLeaveLobby );
	// The user and the app ID come in as arguments because the reply handlers call this when the
	// app's CUserMatchmaking no longer exists. For the same reason BSend, a member, cannot do the
	// addressing.
	AddressToApp( *pMsg, nAppID );
	pMsg->Body().set_tavok_id_lobby( tavokIDLobby.ToUint64() );
	user.GetHeldMessages().SendOrHold( std::move( pMsg ) );
}
}  // namespace

// Returns a call handle at once, and the outcome arrives later through the handler given to the
// job. The handler captures the user and not this object, which may be gone when the reply comes,
// so it looks the object up again by app ID.
TavokAPICall_t CUserMatchmaking::CreateLobby( ELobbyType eLobbyType, int32 cMaxMembers )
{
	auto *pJob = new CRequestJob< CMsgClientMMSCreateLobby, CMsgClientMMSCreateLobbyResponse >( &m_user,
		{ "CAPIJobMatchmakingCreateLobby", k_EMsgClientMMSCreateLobby, k_EMsgClientMMSCreateLobbyResponse,
			k_EConnectionPriorityMedium, k_cSecMembershipTimeout },
		[&user = m_user, eLobbyType, cMaxMembers]( CBaseAPIJob &job, auto *pReply ) {
			// Both failure paths return before any local record is made, so a failed creation
			// leaves the lobby maps as they were.
			if ( !pReply )
				return PostLobbyResult( user, job, LobbyCreated_t{ ResultWithoutReply( user ) } );
			if ( pReply->Body().eresult() != k_EResultOK )
				return PostLobbyResult( user, job, LobbyCreated_t{ EResult( pReply->Body().eresult() ) } );

			const CTavokID tavokIDLobby( pReply->Body().tavok_id_lobby() );
			CUserMatchmaking *pThis = user.GetLobbies().GetUserMatchmaking( job.GetAppID(), false );
			// By now the lobby exists at the service with the user in it. With no object left to
			// leave it later, the handler sends the leave itself and posts no result.
			if ( !pThis )
				return SendLeaveLobby( user, job.GetAppID(), tavokIDLobby );

			AssertMsg( tavokIDLobby.IsValid(), "invalid lobby tavokID with app %d", job.GetAppID() );
			// The records are written before any result is posted, so a game that reacts to the
			// callbacks by asking for members or data finds them in place.
			pThis->OnLobbyCreated( tavokIDLobby, eLobbyType, cMaxMembers );
			PostLobbyResult( user, job, LobbyCreated_t{ k_EResultOK, tavokIDLobby } );
			// The creator is also a member, so the game gets the same entered and data callbacks
			// as after a join, following the creation result.
			user.PostCallbackToPipe( job.GetHTavokPipe(), LobbyEntered( tavokIDLobby, TypeFlags( eLobbyType ) ) );
			user.PostCallbackToPipe( job.GetHTavokPipe(), LobbyDataUpdate_t{ tavokIDLobby, tavokIDLobby, true } );
		} );

	AddressToApp( pJob->Request(), m_nAppID );
	CMsgClientMMSCreateLobby &request = pJob->Request().Body();
	request.set_max_members( cMaxMembers );
	request.set_lobby_type( eLobbyType );
	// OnLobbyCreated derives the cached flags with the same function, which keeps the local copy
	// equal to what was requested here.
	request.set_lobby_flags( TypeFlags( eLobbyType ) );
	request.set_cell_id( GTavokEngine().GetCellID() );
	request.set_public_ip( m_user.GetCMInterface().GetPublicIP() );
	request.set_persona_name_owner( m_user.UserFriends().GetPersonaName() );
	return m_user.StartAPIJob( pJob );
}

// The cached data is built from the request's own parameters: the local user as owner, one member,
// and the limit and type that were asked for.
void CUserMatchmaking::OnLobbyCreated( CTavokID tavokIDLobby, int32 eLobbyType, int32 cMaxMembers )
{
	UpdateCachedLobbyData( tavokIDLobby, { m_user.GetTavokID(), 1, cMaxMembers, eLobbyType, TypeFlags( eLobbyType ) } );
	// This also makes the lobby active. BFindAdvertisedActiveLobby needs both the active record
	// and the cached data, so the advertised lobby is refreshed only after the two are written.
	FindOrAddMember( tavokIDLobby, m_user.GetTavokID() );
	UpdateAdvertisedLobby();
}

// Works like CreateLobby: the handler finds the object again by app ID and records the lobby
// before it posts results. Here a refusal carries the service's enter response instead of an
// EResult.
TavokAPICall_t CUserMatchmaking::JoinLobby( CTavokID tavokIDLobby )
{
	auto *pJob = new CRequestJob< CMsgClientMMSJoinLobby, CMsgClientMMSJoinLobbyResponse >( &m_user,
		{ "CAPIJobMatchmakingJoinLobby", k_EMsgClientMMSJoinLobby, k_EMsgClientMMSJoinLobbyResponse, k_EConnectionPriorityMedium,
			k_cSecMembershipTimeout },
		[&user = m_user, tavokIDLobby]( CBaseAPIJob &job, auto *pReply ) {
			// A missing reply is turned into the general error response, so that timeouts and
			// refusals share one failure path.
			const auto eResponse =
				pReply ? EChatRoomEnterResponse( pReply->Body().chat_room_enter_response() ) : k_EChatRoomEnterResponseError;
			if ( eResponse != k_EChatRoomEnterResponseSuccess )
				return PostLobbyResult( user, job, LobbyEnter_t{ .m_tavokIDLobby = tavokIDLobby, .m_eResponse = eResponse } );

			CUserMatchmaking *pThis = user.GetLobbies().GetUserMatchmaking( job.GetAppID(), false );
			// The service has let the user in, but no object is left to track the lobby, so the
			// membership is given up again without a result.
			if ( !pThis )
				return SendLeaveLobby( user, job.GetAppID(), tavokIDLobby );

			pThis->OnLobbyJoined( pReply->Body() );
			PostLobbyResult( user, job, LobbyEntered( tavokIDLobby, pReply->Body().lobby_flags() ) );
			user.PostCallbackToPipe( job.GetHTavokPipe(), LobbyDataUpdate_t{ tavokIDLobby, tavokIDLobby, true } );
		} );

	AddressToApp( pJob->Request(), m_nAppID );
	pJob->Request().Body().set_tavok_id_lobby( tavokIDLobby.ToUint64() );
	pJob->Request().Body().set_persona_name( m_user.UserFriends().GetPersonaName() );
	return m_user.StartAPIJob( pJob );
}

// The user's own entry is among the members of the response.
void CUserMatchmaking::OnLobbyJoined( const CMsgClientMMSJoinLobbyResponse &response )
{
	const CTavokID tavokIDLobby( response.tavok_id_lobby() );
	// This response has no separate member count to read here, so the length of its member list is
	// used.
	UpdateCachedLobbyData(
		tavokIDLobby, LobbyData_t::From( response, CTavokID( response.tavok_id_owner() ), response.members_size() ) );
	// A game can join a lobby that it already has active. Then members missing from the response
	// are taken out: with A, B and C known and A and C in the response, B is reported as having
	// left. On a first join there is no active record, and RemoveAbsentMembers requires one.
	if ( BIsActiveLobby( tavokIDLobby ) )
		RemoveAbsentMembers( tavokIDLobby, response.members() );
	for ( const CMsgClientMMSJoinLobbyResponse::Member &member : response.members() )
	{
		const CTavokID tavokIDMember( member.tavok_id() );
		// On a first join, the first pass through here creates the active lobby record. The
		// returned change flag is ignored because JoinLobby posts one data update for the whole
		// lobby afterwards.
		UpdateActiveLobbyMember( tavokIDLobby, tavokIDMember, CLobbyTree( member.metadata() ), member.persona_name().c_str() );
		RequestPersonaIfUnknown( tavokIDMember );
	}
	UpdateAdvertisedLobby();
}

// The lobby is dropped locally at once, without waiting for the service. The cached lobby data is
// not removed here. For a lobby that is not active, no message is sent.
void CUserMatchmaking::LeaveLobby( CTavokID tavokIDLobby )
{
	if ( !BIsActiveLobby( tavokIDLobby ) )
		return;

	// The service refuses changes by someone who has left, so those that cannot be sent now are void.
	SendPendingLobbyData();
	// This must come after the attempt to send, or changes that could still have reached the
	// service would be lost.
	DropPendingChanges( tavokIDLobby );
	m_mapActiveLobbies.Remove( tavokIDLobby );
	UpdateAdvertisedLobby();
	// The leave goes out after the pending data, because the service would refuse that data from
	// someone who has already left.
	SendLeaveLobby( m_user, m_nAppID, tavokIDLobby );
}

void CUserMatchmaking::LeaveAllLobbies()
{
	// LeaveLobby takes the ID by value, so it keeps its copy after removing the map entry that the
	// ID was read from.
	for ( int iLobby : m_mapActiveLobbies.Slots() )
		LeaveLobby( m_mapActiveLobbies.Key( iLobby ) );
}

// The return value tells only whether the invitation was sent, not whether the invitee received or
// accepted it.
bool CUserMatchmaking::InviteUserToLobby( CTavokID tavokIDLobby, CTavokID tavokIDInvitee )
{
	if ( !tavokIDLobby.BLobby() )
	{
		WarnGame( "InviteUserToLobby() called with invalid lobby ID %s\n", tavokIDLobby.FormatText() );
		return false;
	}
	// This only warns. The account type test below does the refusing, so a console user is turned
	// down without a warning.
	if ( !tavokIDInvitee.BIndividualAccount() )
		WarnGame( "InviteUserToLobby() called with invalid user invitee ID %s\n", tavokIDInvitee.FormatText() );

	// A console user is a valid argument, but cannot be invited.
	if ( tavokIDInvitee.GetEAccountType() != k_EAccountTypeIndividual )
		return false;

	CProtoBufMsg< CMsgClientMMSInviteToLobby > msg( k_EMsgClientMMSInviteToLobby );
	msg.Body().set_tavok_id_user_invited( tavokIDInvitee.ToUint64() );
	return BSend( msg, tavokIDLobby );
}

// An active lobby is counted from its live member list. For other lobbies, such as those found by
// a search, the number is the one last cached from the service and may be out of date. With
// neither at hand, the result is 0 and a warning.
int32 CUserMatchmaking::GetNumLobbyMembers( CTavokID tavokIDLobby )
{
	if ( const ActiveLobby_t *pActive = m_mapActiveLobbies.FindElement( tavokIDLobby ) )
		return pActive->m_vecMembers.Count();
	if ( const LobbyData_t *pLobby = m_mapLobbyData.FindElement( tavokIDLobby ) )
		return pLobby->m_cMembers;
	WarnGame( "GetNumLobbyMembers( %s ) called on lobby for which no metadata has been received\n", tavokIDLobby.FormatText() );
	return 0;
}

// Works only for active lobbies, since the cached data holds a member count but no list. Indexes
// shift when a member leaves, so a game should not keep them across callbacks. An index out of
// range yields a default ID, just as an inactive lobby does.
CTavokID CUserMatchmaking::GetLobbyMemberByIndex( CTavokID tavokIDLobby, int32 iMember )
{
	const ActiveLobby_t *pActive = m_mapActiveLobbies.FindElement( tavokIDLobby );
	if ( pActive && pActive->m_vecMembers.IsValidIndex( iMember ) )
		return pActive->m_vecMembers[iMember].m_tavokID;
	WarnGame(
		"GetLobbyMemberByIndex( %s ) called for a lobby that the current user is not actively in\n", tavokIDLobby.FormatText() );
	return CTavokID();
}

// Returns the name from the first active lobby that has the user, or NULL if none does. The text
// belongs to the member's record, so the pointer must not be kept past a rename or the member's
// departure.
const char *CUserMatchmaking::GetActiveLobbyMemberPersonaName( CTavokID tavokIDUser )
{
	for ( int iLobby : m_mapActiveLobbies.Slots() )
	{
		if ( const LobbyMember_t *pMember = FindMember( m_mapActiveLobbies.Key( iLobby ), tavokIDUser ) )
			return pMember->m_sPersonaName;
	}
	return NULL;
}

// Picks the first suitable lobby in map order. The output is written only when the result is true.
bool CUserMatchmaking::BFindAdvertisedActiveLobby( CTavokID *pTavokIDLobby ) const
{
	for ( int iLobby : m_mapActiveLobbies.Slots() )
	{
		const LobbyData_t *pLobby = m_mapLobbyData.FindElement( m_mapActiveLobbies.Key( iLobby ) );
		// Both the type and the flags must allow it: a lobby of a visible type is still passed
		// over while it is hidden or not joinable. An active lobby without cached data is passed
		// over too.
		if ( pLobby && pLobby->m_eLobbyType != k_ELobbyTypePrivate && pLobby->m_eLobbyType != k_ELobbyTypeInvisible &&
			!( pLobby->m_unLobbyFlags & ( k_ELobbyFlagHidden | k_ELobbyFlagNotJoinable ) ) )
		{
			*pTavokIDLobby = m_mapActiveLobbies.Key( iLobby );
			return true;
		}
	}
	return false;
}

// Only the app ID is handed over, not a lobby, so callers must bring the lobby records up to date
// before they call this.
void CUserMatchmaking::UpdateAdvertisedLobby()
{
	m_user.UserFriends().UpdateGameDataBlobLobby( m_nAppID );
}

// Asks for a user's details only if he has a real user account and the friends list has no record
// of him yet, which spares a request for each known member.
void CUserMatchmaking::RequestPersonaIfUnknown( CTavokID tavokIDUser )
{
	if ( tavokIDUser.BIndividualAccount() && !m_user.UserFriends().GetClFriendByTavokID( tavokIDUser ) )
		m_user.UserFriends().RequestUserInformation( tavokIDUser, false );
}

// NULL means either that the lobby is not active or that the user is not in it. The pointer leads
// into the member list itself, so adding or removing a member can make it invalid.
CUserMatchmaking::LobbyMember_t *CUserMatchmaking::FindMember( CTavokID tavokIDLobby, CTavokID tavokIDUser )
{
	ActiveLobby_t *pActive = m_mapActiveLobbies.FindElement( tavokIDLobby );
	if ( !pActive )
		return NULL;
	LobbyMember_t *pMember = std::ranges::find( pActive->m_vecMembers, tavokIDUser, &LobbyMember_t::m_tavokID );
	return pMember != pActive->m_vecMembers.end() ? pMember : NULL;
}

// Returns the member's record. Creates it, and the record of the active lobby, if they do not exist.
CUserMatchmaking::LobbyMember_t &CUserMatchmaking::FindOrAddMember( CTavokID tavokIDLobby, CTavokID tavokIDUser )
{
	// Looking first keeps each user to one record per lobby, which the counts and indexes given to
	// the game rely on.
	if ( LobbyMember_t *pMember = FindMember( tavokIDLobby, tavokIDUser ) )
		return *pMember;
	// Inserting here is what makes a lobby active. Handlers of unasked messages must therefore
	// check BIsActiveLobby first, or a late message would bring back a lobby that the game has
	// left.
	CUtlVector< LobbyMember_t > &vecMembers = m_mapActiveLobbies.FindOrInsert( tavokIDLobby ).m_vecMembers;
	vecMembers.AddToTail( { tavokIDUser } );
	return vecMembers.Tail();
}

// Returns whether the member's data has changed. A new name alone is no change.
bool CUserMatchmaking::UpdateActiveLobbyMember(
	CTavokID tavokIDLobby, CTavokID tavokIDUser, CLobbyTree tree, const char *pchPersonaName )
{
	LobbyMember_t &member = FindOrAddMember( tavokIDLobby, tavokIDUser );
	member.m_sPersonaName = pchPersonaName;
	// The name is taken in any case, but if BIsNewerHere holds for this member, the received tree
	// is discarded and the local one stays. Trees are compared in binary form, so equal data does
	// not count as a change.
	if ( BIsNewerHere( { tavokIDLobby, tavokIDUser } ) || member.m_tree.ToBinary() == tree.ToBinary() )
		return false;
	member.m_tree = std::move( tree );
	return true;
}

// The service leaves out the owner to say that it does not know the lobby.
void CUserMatchmaking::OnLobbyData( const CMsgClientMMSLobbyData &data )
{
	const CTavokID tavokIDLobby( data.tavok_id_lobby() );
	const bool bFound = data.has_tavok_id_owner();
	// If the service does not know the lobby, older cached data is left as it is.
	if ( bFound )
		UpdateCachedLobbyData( tavokIDLobby, LobbyData_t::From( data, CTavokID( data.tavok_id_owner() ), data.num_members() ) );

	// Data can also arrive for lobbies the user is merely looking at. Updating members for those
	// would create an active record through FindOrAddMember.
	if ( bFound && BIsActiveLobby( tavokIDLobby ) )
	{
		// The list may hold just some of the members, and only a full one proves that somebody is
		// missing. With num_members 4 and one member sent, nobody is removed; with four sent,
		// anyone not among them is.
		if ( data.members_size() > 0 && data.members_size() == data.num_members() )
			RemoveAbsentMembers( tavokIDLobby, data.members() );
		for ( const CMsgClientMMSLobbyData::Member &member : data.members() )
		{
			const CTavokID tavokIDMember( member.tavok_id() );
			// The game hears of a member only if his data differs, so a full list with one changed
			// member causes one member callback.
			if ( UpdateActiveLobbyMember(
					 tavokIDLobby, tavokIDMember, CLobbyTree( member.metadata() ), member.persona_name().c_str() ) )
				m_user.PostCallbackToApp( m_nAppID, LobbyDataUpdate_t{ tavokIDLobby, tavokIDMember, true } );
		}
	}
	// The lobby's own update comes last, with the lobby ID in place of a member ID. It is posted
	// for an unknown lobby as well, so a game waiting for the data learns that there is none.
	m_user.PostCallbackToApp( m_nAppID, LobbyDataUpdate_t{ tavokIDLobby, tavokIDLobby, bFound } );
}

// Somebody may have left while the link was down, or the user may have been away for so long that the service took him out.
template < class TMembers >
void CUserMatchmaking::RemoveAbsentMembers( CTavokID tavokIDLobby, const TMembers &members )
{
	// The lobby must be active, as the lookup result is used unchecked. This refers to the live
	// list, which shrinks as OnUserLeftLobby removes members.
	const CUtlVector< LobbyMember_t > &vecMembers = m_mapActiveLobbies.FindElement( tavokIDLobby )->m_vecMembers;
	// Going backwards keeps the remaining indexes right. If B and C are absent from A, B, C, D, a
	// forward loop would remove B at index 1, find D at index 2 and miss C.
	for ( int iMember = vecMembers.Count() - 1; iMember >= 0; iMember-- )
	{
		const CTavokID tavokIDMember = vecMembers[iMember].m_tavokID;
		// Absent members go through OnUserLeftLobby, so the game gets the same callback as for a
		// leave message from the service.
		if ( std::ranges::none_of(
				 members, [=]( const auto &member ) { return member.tavok_id() == tavokIDMember.ToUint64(); } ) )
			OnUserLeftLobby( tavokIDLobby, tavokIDMember );
	}
}

void CUserMatchmaking::OnUserJoinedLobby( CTavokID tavokIDLobby, CTavokID tavokIDUser, const char *pchPersonaName )
{
	// The member is recorded only in an active lobby, and a user already listed keeps his record
	// and name. The callback below is posted in either case.
	if ( BIsActiveLobby( tavokIDLobby ) && !FindMember( tavokIDLobby, tavokIDUser ) )
		FindOrAddMember( tavokIDLobby, tavokIDUser ).m_sPersonaName = pchPersonaName;
	m_user.PostCallbackToApp(
		m_nAppID, LobbyChatUpdate_t{ tavokIDLobby, tavokIDUser, tavokIDUser, k_EChatMemberStateChangeEntered } );
	RequestPersonaIfUnknown( tavokIDUser );
}

// If this names the local user, the lobby stays active until the game leaves it.
void CUserMatchmaking::OnUserLeftLobby( CTavokID tavokIDLobby, CTavokID tavokIDUser )
{
	// A found member implies an active lobby, so the lookup inside needs no check of its own. For
	// an unknown member or lobby, the steps after this block still run.
	if ( const LobbyMember_t *pMember = FindMember( tavokIDLobby, tavokIDUser ) )
	{
		CUtlVector< LobbyMember_t > &vecMembers = m_mapActiveLobbies.FindElement( tavokIDLobby )->m_vecMembers;
		// The distance from the start of the list is the member's index: the third record gives 2.
		vecMembers.Remove( pMember - vecMembers.Base() );
	}
	UpdateAdvertisedLobby();
	m_user.PostCallbackToApp(
		m_nAppID, LobbyChatUpdate_t{ tavokIDLobby, tavokIDUser, tavokIDUser, k_EChatMemberStateChangeLeft } );
}

// The message is not added to the local chat here. Entries are made only from chat messages that
// the service sends, through AddLobbyChatEntry.
bool CUserMatchmaking::SendLobbyChatMsg( CTavokID tavokIDLobby, const void *pvMessage, int32 cubMessage )
{
	if ( !pvMessage || cubMessage < 1 )
	{
		WarnGame( "SendLobbyChatMsg() failed; can't send 0-length messages" );
		return false;
	}

	CProtoBufMsg< CMsgClientMMSSendLobbyChatMsg > msg( k_EMsgClientMMSSendLobbyChatMsg );
	msg.Body().set_tavok_id_target( 0 );
	msg.Body().set_lobby_message( pvMessage, cubMessage );
	return BSend( msg, tavokIDLobby );
}

void CUserMatchmaking::AddLobbyChatEntry( CTavokID tavokIDLobby, CTavokID tavokIDSender, std::string_view message )
{
	ActiveLobby_t *pActive = m_mapActiveLobbies.FindElement( tavokIDLobby );
	// Without an active lobby there is no place to store the text, and a callback would carry an
	// ID that GetLobbyChatEntry could not resolve.
	if ( !pActive )
		return;

	// The chat ID given to the game is the index in this list: 0 for the first message, 1 for the
	// next. Removing or reordering entries would break IDs already handed out. The numbering
	// starts again when the lobby is left and joined anew.
	const int iChatID = pActive->m_vecChatMsgs.AddToTail();
	pActive->m_vecChatMsgs[iChatID].m_tavokIDSender = tavokIDSender;
	pActive->m_vecChatMsgs[iChatID].m_vecMessage.SetFromArray( message.data(), message.size() );
	m_user.PostCallbackToApp( m_nAppID, LobbyChatMsg_t{ tavokIDLobby, tavokIDSender, k_EChatEntryTypeChatMsg, iChatID } );
}

// Reads back a message announced by AddLobbyChatEntry. The sender and type outputs may be null.
// The result is the number of bytes copied, and 0 also stands for an unknown lobby or chat ID.
int32 CUserMatchmaking::GetLobbyChatEntry(
	CTavokID tavokIDLobby, int32 iChatID, CTavokID *pTavokIDSender, void *pvMessage, int32 cubMessage, EChatEntryType *peType )
{
	const ActiveLobby_t *pActive = m_mapActiveLobbies.FindElement( tavokIDLobby );
	if ( !pActive )
	{
		WarnGame( "GetLobbyChatEntry() couldn't find lobby %s\n", tavokIDLobby.FormatText() );
		return 0;
	}
	if ( !pActive->m_vecChatMsgs.IsValidIndex( iChatID ) )
	{
		WarnGame( "GetLobbyChatEntry() passed unknown iChatID %d\n", iChatID );
		return 0;
	}

	const LobbyChatEntry_t &entry = pActive->m_vecChatMsgs[iChatID];
	if ( pTavokIDSender )
		*pTavokIDSender = entry.m_tavokIDSender;
	if ( peType )
		*peType = k_EChatEntryTypeChatMsg;
	// The smaller of buffer and message wins: a 10-byte message gives 4 bytes to a 4-byte buffer
	// and 10 to a 64-byte one. A negative size copies nothing. No terminator is added, so the game
	// must use the returned length.
	const int cubCopied = std::clamp( cubMessage, 0, entry.m_vecMessage.Count() );
	std::copy_n( entry.m_vecMessage.Base(), cubCopied, static_cast< char * >( pvMessage ) );
	return cubCopied;
}

// A message for an app that has no lobby object is dropped.

static const CMessageJobType s_userJoined( "CClientJobMatchmakingUserJoinedLobby", k_EMsgClientMMSUserJoinedLobby,
	[]( CUser &user, CProtoBufMsg< CMsgClientMMSUserJoinedLobby > &msg ) {
		const auto &body = msg.Body();
		if ( CUserMatchmaking *pMatchmaking = user.GetLobbies().GetUserMatchmaking( body.app_id(), false ) )
		{
			pMatchmaking->OnUserJoinedLobby(
				CTavokID( body.tavok_id_lobby() ), CTavokID( body.tavok_id_user() ), body.persona_name().c_str() );
		}
	} );

static const CMessageJobType s_userLeft( "CClientJobMatchmakingUserLeftLobby", k_EMsgClientMMSUserLeftLobby,
	[]( CUser &user, CProtoBufMsg< CMsgClientMMSUserLeftLobby > &msg ) {
		const auto &body = msg.Body();
		if ( CUserMatchmaking *pMatchmaking = user.GetLobbies().GetUserMatchmaking( body.app_id(), false ) )
			pMatchmaking->OnUserLeftLobby( CTavokID( body.tavok_id_lobby() ), CTavokID( body.tavok_id_user() ) );
	} );

static const CMessageJobType s_chatMsg( "CClientJobMatchmakingLobbyChatMsg", k_EMsgClientMMSLobbyChatMsg,
	[]( CUser &user, CProtoBufMsg< CMsgClientMMSLobbyChatMsg > &msg ) {
		const auto &body = msg.Body();
		if ( CUserMatchmaking *pMatchmaking = user.GetLobbies().GetUserMatchmaking( body.app_id(), false ) )
			pMatchmaking->AddLobbyChatEntry(
				CTavokID( body.tavok_id_lobby() ), CTavokID( body.tavok_id_sender() ), body.lobby_message() );
	} );

static const CMessageJobType s_lobbyData(
	"CClientJobMatchmakingLobbyData", k_EMsgClientMMSLobbyData, []( CUser &user, CProtoBufMsg< CMsgClientMMSLobbyData > &msg ) {
		// OnLobbyData has a second caller, the friends search, which passes on the replies it
		// waited for itself.
		if ( CUserMatchmaking *pMatchmaking = user.GetLobbies().GetUserMatchmaking( msg.Body().app_id(), false ) )
			pMatchmaking->OnLobbyData( msg.Body() );
	} );

static const CMessageJobType s_setLobbyDataResponse( "CClientJobMatchmakingSetLobbyDataResponse",
	k_EMsgClientMMSSetLobbyDataResponse, []( CUser &user, CProtoBufMsg< CMsgClientMMSSetLobbyDataResponse > &msg ) {
		if ( CUserMatchmaking *pMatchmaking = user.GetLobbies().GetUserMatchmaking( msg.Body().app_id(), false ) )
			pMatchmaking->OnChangeAnswered( CTavokID( msg.Body().tavok_id_lobby() ), EResult( msg.Body().eresult() ) );
	} );

static const CMessageJobType s_gameServerSet( "CClientJobMatchmakingLobbyGameServerSet", k_EMsgClientMMSLobbyGameServerSet,
	[]( CUser &user, CProtoBufMsg< CMsgClientMMSLobbyGameServerSet > &msg ) {
		const auto &body = msg.Body();
		// The object is looked up only to see whether the app uses lobbies. The server's address
		// is not stored, just passed on in the callback.
		if ( !user.GetLobbies().GetUserMatchmaking( body.app_id(), false ) )
			return;
		user.PostCallbackToApp( body.app_id(),
			LobbyGameServerSet_t{ CTavokID( body.tavok_id_lobby() ), CTavokID( body.game_server_tavok_id() ),
				body.game_server_ip(), body.game_server_port() } );
	} );

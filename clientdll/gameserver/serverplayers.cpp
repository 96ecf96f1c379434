// The records of players, bots and guests; how players come and leave, and the service's verdicts on them.

#include "clientdll/gameserver/gameserver.internal.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/ticketsections.h"
#include "common/messages/msgprotobuf.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

// Keeps who is on the server in three lists, and passes arrivals, departures and verdicts between
// the game and the service. Connect tokens, also those from the old protocol, end in
// InternalSendUserConnect, while session tickets go through BeginAuthSession, and bots straight to
// AddUnauthenticatedUser. A player's record starts as pending. The service's answer reaches it
// later through SetVerdict, or a timer gives up on a player with a connect token. Records leave by
// _GSSendUserDisconnect or EndAuthSession, and for players RemovePlayer starts a store of their
// stats before it drops the record.
static constexpr int64 k_cMicroSecBetweenTimeoutChecks = 10'000'000;
// In seconds, like Plat_FloatTime, while the interval above is in microseconds. As the check runs
// every ten seconds, a timeout can be noticed some ten seconds late.
static constexpr double k_flSecVerdictTimeout = 300;
// Stands in for the old protocol's user id when the game disconnects a player by account alone.
static constexpr uint32 k_unNoUserID = 0xFFFFFF;

// Returns the user's record in one of the server's lists, or NULL.
static auto *FindRecord( auto &vecRecords, CTavokID tavokID )
{
	// The result points into the list itself, so it must not be kept across an addition to that
	// list or a removal from it.
	auto *pRecord = std::ranges::find( vecRecords, tavokID, &CUserGameRecord::m_TavokIDUser );
	return pRecord != vecRecords.end() ? pRecord : NULL;
}

// The ids that a server makes up for bots and guests have the type of an anonymous game server.
static bool BIsBotOrGuest( CTavokID tavokID )
{
	return tavokID.GetEAccountType() == k_EAccountTypeAnonGameServer;
}

DEFINE_VALIDATE( CUserGameRecord, m_vecToken, m_sPlayerName )

int CServerPlayers::GetUserCount() const
{
	// Bots and guests count too. ReplyPlayers writes this number ahead of the records, so it must
	// cover the same lists as GetAllRecords.
	return m_VecUserGameRecord.Count() + m_VecUnauthenticatedUserGameRecord.Count() + m_VecUserGameRecordFromNewAuthAPI.Count();
}

std::array< const CServerPlayers::Records_t *, 3 > CServerPlayers::GetAllRecords() const
{
	return { &m_VecUserGameRecord, &m_VecUnauthenticatedUserGameRecord, &m_VecUserGameRecordFromNewAuthAPI };
}

// Fills in either of the two messages that report a player to the service.
static void DescribePlayer( auto &player, const CUserGameRecord &record )
{
	player.set_tavok_id( record.m_TavokIDUser.ToUint64() );
	player.set_public_ip( record.m_unIPPublic );
	player.mutable_token()->assign( record.m_vecToken.begin(), record.m_vecToken.end() );
}

// The last step of every connect. Returns false if the player is refused. For a guest, the id is replaced by the guest's own.
bool CServerPlayers::InternalSendUserConnect( CTavokID *pTavokID, uint32 unIPPublic, Bytes_t token, double flConnectTime )
{
	// The id is only the player's claim. If it had a bot's account type, a disconnect would search the list of bots, and this
	// record would never be removed.
	if ( BIsBotOrGuest( *pTavokID ) )
		return false;

	// Only players with a connect token are searched, so an account that is present with a session
	// ticket does not make the newcomer a guest.
	if ( CUserGameRecord *pOwner = FindRecord( m_VecUserGameRecord, *pTavokID ) )
	{
		// The limit starts at 0, so guests are refused until the game raises it. With a limit of
		// 1, the first guest takes the count from 0 to 1, and the next is refused.
		if ( pOwner->m_cGuests >= m_cMaxGuestsPerAccount )
			return false;
		// RemoveUnauthenticatedUser takes this back when the guest leaves. The pointer stays good
		// through the next step, which adds to a different list.
		pOwner->m_cGuests++;
		*pTavokID = AddUnauthenticatedUser( *pTavokID );
		// The service gets no message about a guest, and the guest's address and token are not
		// kept.
		return true;
	}

	CUserGameRecord &record = m_VecUserGameRecord[m_VecUserGameRecord.AddToTail()];
	record.m_TavokIDUser = *pTavokID;
	record.m_unIPPublic = unIPPublic;
	record.m_vecToken.SetFromArray( token.data(), token.size() );
	// The time comes from the caller, because an old-protocol player has been waiting since the
	// key arrived, and that wait counts towards the verdict timeout.
	record.m_flConnectTime = flConnectTime;
	m_server.HoldConnectionPriority( true );
	if ( !m_server.BLoggedOn() )
		return true;  // SendPlayerList reports the player after the next logon

	CProtoBufMsg< CMsgGSUserPlaying > msg( k_EMsgGSUserPlaying );
	DescribePlayer( msg.Body(), record );
	const bool bSent = m_server.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
	Assert( bSent );

	// CheckPendingAuthTimeouts books its own next run, so it needs starting only once.
	if ( !m_ScheduledCheckPendingAuth.BIsScheduled() )
		m_ScheduledCheckPendingAuth.Schedule( k_cMicroSecBetweenTimeoutChecks );
	return true;
}

// The blob has two sections: the connect token, and the id that the player claims. The service judges them together.
uint32 CServerPlayers::SendUserConnectAndAuthenticate(
	uint32 unIPClient, const void *pvAuthBlob, int32 cubAuthBlob, CTavokID *pTavokID )
{
	Bytes_t rest = BytesOf( pvAuthBlob, cubAuthBlob );
	Bytes_t token, owner;
	if ( !BTakeSection( rest, token ) || token.empty() )
	{
		WarnGame( "SendUserConnectAndAuthenticate called with invalid cubAuthBlobSize " );
		return false;
	}

	uint64 ulTavokID = 0;
	// The id must fill its section exactly, that is, eight bytes. A shorter or longer section is
	// refused.
	if ( !BTakeSection( rest, owner ) || owner.size() != sizeof( ulTavokID ) )
	{
		WarnGame( "SendUserConnectAndAuthenticate called with invalid ticket " );
		// A caller that passed a place for the id sees a blank one. A caller that did not is told
		// by a callback instead.
		if ( pTavokID )
			*pTavokID = CTavokID();
		else
			m_server.PostCallbackToAll( GSUserDenied_t{ CTavokID(), k_EDenyReasonNoTicket } );
		return false;
	}

	// The section can begin at any offset in the blob, so the number is copied out and not read in
	// place.
	memcpy( &ulTavokID, owner.data(), sizeof( ulTavokID ) );
	CTavokID tavokID( ulTavokID );
	if ( !tavokID.IsValid() )
		WarnGame( "SendUserConnectAndAuthenticate called with invalid tavokID ticket " );
	// An invalid id never reaches the lists. For a guest the call replaces tavokID, so the
	// caller's copy is written only afterwards.
	const bool bAdmitted = tavokID.IsValid() && InternalSendUserConnect( &tavokID, unIPClient, token, Plat_FloatTime() );
	if ( pTavokID )
		*pTavokID = tavokID;
	return bAdmitted;
}

bool CServerPlayers::_GSSendTavok3UserConnect( CTavokID tavokID, uint32 unIPClient, const void *pvCookie, int32 cubCookie )
{
	return InternalSendUserConnect( &tavokID, unIPClient, BytesOf( pvCookie, cubCookie ), Plat_FloatTime() );
}

CTavokID CServerPlayers::AddUnauthenticatedUser( CTavokID tavokIDOwner )
{
	CUserGameRecord &record = m_VecUnauthenticatedUserGameRecord[m_VecUnauthenticatedUserGameRecord.AddToTail()];
	// The counter moves on with each bot or guest and does not go back when one leaves, so a
	// made-up id is not soon used again. The account type is what BIsBotOrGuest recognises.
	record.m_TavokIDUser =
		CTavokID( m_unNextAnonAccountID++, GTavokEngine().GetConnectedUniverse(), k_EAccountTypeAnonGameServer );
	record.m_TavokIDOwner = tavokIDOwner;
	record.m_flConnectTime = Plat_FloatTime();
	return record.m_TavokIDUser;
}

bool CServerPlayers::_GSCreateUnauthenticatedUser( CTavokID *pTavokID )
{
	*pTavokID = CreateUnauthenticatedUserConnection();
	return true;
}

void CServerPlayers::RemoveUnauthenticatedUser( CTavokID tavokID )
{
	const CUserGameRecord *pRecord = FindRecord( m_VecUnauthenticatedUserGameRecord, tavokID );
	if ( !pRecord )
	{
		WarnGame( "CGameServer::_GSSendUserDisconnect - tavok ID %s not found in m_VecUnauthenticatedUserGameRecord\n",
			tavokID.FormatText() );
		return;
	}

	// The owner may have left before the guest, and then there is no count to lower. If the owner
	// has come back since, the new record starts at 0 guests, and the test for a positive count
	// keeps it from going below that.
	CUserGameRecord *pOwner = FindRecord( m_VecUserGameRecord, pRecord->m_TavokIDOwner );
	if ( pOwner && pRecord->m_TavokIDOwner.IsValid() && pOwner->m_cGuests > 0 )
		pOwner->m_cGuests--;
	// Only the owner's count has changed since the search, so pRecord still points at the guest,
	// and its distance from the start is the index.
	m_VecUnauthenticatedUserGameRecord.Remove( pRecord - m_VecUnauthenticatedUserGameRecord.Base() );
}

// The guests' records stay until the game disconnects them. A bot has a blank owner, and is nobody's guest.
void CServerPlayers::KickGuestsOf( CTavokID tavokIDOwner )
{
	for ( const CUserGameRecord &guest : m_VecUnauthenticatedUserGameRecord )
	{
		if ( guest.m_TavokIDOwner == tavokIDOwner && tavokIDOwner != CTavokID() )
			m_server.PostCallbackToAll( GSUserKicked_t{ guest.m_TavokIDUser, k_EDenyReasonOwnerLeft } );
	}
}

void CServerPlayers::SendUserDisconnect( CTavokID tavokID )
{
	_GSSendUserDisconnect( tavokID, k_unNoUserID );
}

bool CServerPlayers::_GSSendUserDisconnect( CTavokID tavokID, uint32 unUserID )
{
	// The service was not told when a bot or guest came, so it is not told now either.
	if ( BIsBotOrGuest( tavokID ) )
	{
		RemoveUnauthenticatedUser( tavokID );
		return true;
	}

	// A player of the old protocol may leave while the key is still being validated. That player
	// has no record yet, only an entry in the waiting list, which is dropped here.
	_GSRemoveUserConnect( unUserID );
	KickGuestsOf( tavokID );

	const bool bHasAuthSession = FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID );
	if ( !FindRecord( m_VecUserGameRecord, tavokID ) )
	{
		// A player with a session ticket should leave through EndAuthSession. The game is warned,
		// but the session is ended all the same, so that the record does not stay behind.
		if ( bHasAuthSession )
		{
			WarnGame( "CGameServer::_GSSendUserDisconnect - should have called EndAuthSession for %s\n", tavokID.FormatText() );
			EndAuthSession( tavokID );
		}
		else
		{
			WarnGame(
				"CGameServer::_GSSendUserDisconnect - tavok ID %s not found in m_VecUserGameRecord\n", tavokID.FormatText() );
		}
		return true;
	}

	AssertAs( !bHasAuthSession,
		"m_VecUserGameRecordFromNewAuthAPI.Find( userGameRecord ) == m_VecUserGameRecordFromNewAuthAPI.InvalidIndex()" );
	RemovePlayer( m_VecUserGameRecord, tavokID );
	// This must follow the removal, because it looks at who is left. When the only player goes,
	// the list is empty and the priority is released.
	m_server.HoldConnectionPriority( !m_VecUserGameRecord.IsEmpty() );

	CProtoBufMsg< CMsgGSDisconnectNotice > msg( k_EMsgGSDisconnectNotice );
	msg.Body().set_tavok_id( tavokID.ToUint64() );
	// The record is already gone, so a result of false does not mean that the player is still on
	// the server.
	return m_server.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

static bool BMayBePlayer( CTavokID tavokID )
{
	// These ids cannot stand for a person. A made-up id would also send _GSSendUserDisconnect to
	// the list of bots, where a player with a session ticket is not kept.
	return !tavokID.BPersistentGameServerAccount() && !BIsBotOrGuest( tavokID ) && !tavokID.BBlankAnonAccount();
}

EBeginAuthSessionResult CServerPlayers::BeginAuthSession( const void *pvTicket, int32 cubTicket, CTavokID tavokID )
{
	const Bytes_t ticket = BytesOf( pvTicket, cubTicket );
	uint32 cubReported = 0;
	CTavokID tavokIDOwner;
	const EBeginAuthSessionResult eResult = m_server.GetSessionTickets().ValidateAuthSessionTicket(
		m_server.GetGameID(), ticket.data(), ticket.size(), &cubReported, &tavokIDOwner, tavokID );
	if ( eResult != k_EBeginAuthSessionResultOK )
		return eResult;
	// The ticket must belong to the very account that the game names. A good ticket of somebody
	// else is refused as invalid.
	if ( tavokIDOwner != tavokID || !BMayBePlayer( tavokID ) )
		return k_EBeginAuthSessionResultInvalidTicket;

	// A second session for the same player shares the first record and keeps its connect time, so
	// an id is in the list only once.
	if ( !FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ) )
	{
		CUserGameRecord &record = m_VecUserGameRecordFromNewAuthAPI[m_VecUserGameRecordFromNewAuthAPI.AddToTail()];
		record.m_TavokIDUser = tavokID;
		record.m_flConnectTime = Plat_FloatTime();
	}

	HAuthTicket hAuthTicket = k_hAuthTicketInvalid;
	return m_server.GetSessionTickets().AddClientAuthInstance(
		k_EAuthTicketStateValidating, m_server.GetGameID(), ticket.data(), ticket.size(), cubReported, tavokID, &hAuthTicket );
}

void CServerPlayers::EndAuthSession( CTavokID tavokID )
{
	// The session list comes first. The later branches deal with ids that came in another way, and
	// each of them warns the game.
	if ( FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ) )
	{
		RemovePlayer( m_VecUserGameRecordFromNewAuthAPI, tavokID );
		AssertAs( !FindRecord( m_VecUserGameRecord, tavokID ),
			"m_VecUserGameRecord.Find( userGameRecord ) == m_VecUserGameRecord.InvalidIndex()" );
	}
	else if ( BIsBotOrGuest( tavokID ) )
	{
		WarnGame( "CGameServer::EndAuthSession(%s) -- called on anonymous tavok ID\n", tavokID.FormatText() );
		RemoveUnauthenticatedUser( tavokID );
	}
	else if ( FindRecord( m_VecUserGameRecord, tavokID ) )
	{
		// The record stays, because a player with a connect token leaves through
		// _GSSendUserDisconnect, which also tells the service.
		WarnGame( "CGameServer::EndAuthSession(%s) -- registered with old auth system\n", tavokID.FormatText() );
	}
	else
	{
		WarnGame( "CGameServer::EndAuthSession(%s) -- wasn't in auth list\n", tavokID.FormatText() );
	}

	// The ticket's session is ended even if no record was found. Only an invalid id skips this.
	if ( tavokID.IsValid() )
		m_server.GetSessionTickets().EndAuthSession( tavokID, m_server.GetGameID() );
	else
		WarnGame( "CGameServer::EndAuthSession called with invalid tavokid " );
}

// The player must be in the list. Their stats are stored first, because a store needs the record.
void CServerPlayers::RemovePlayer( Records_t &vecRecords, CTavokID tavokID )
{
	m_server.UserStats()->StartStoreStatsJob( tavokID, m_server.GetGameID(), true, false );
	// The index is a difference of pointers, and a NULL from FindRecord would make it meaningless.
	// Both callers therefore look the player up first.
	vecRecords.Remove( FindRecord( vecRecords, tavokID ) - vecRecords.Base() );
}

bool CServerPlayers::BUpdateUserData( CTavokID tavokID, const char *pchPlayerName, uint32 unScore )
{
	// The account type decides between the list of bots and guests and that of connect tokens. The
	// session list is tried last.
	CUserGameRecord *pRecord =
		FindRecord( BIsBotOrGuest( tavokID ) ? m_VecUnauthenticatedUserGameRecord : m_VecUserGameRecord, tavokID );
	if ( !pRecord )
		pRecord = FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID );
	if ( !pRecord )
		return false;

	pRecord->m_sPlayerName = pchPlayerName;
	pRecord->m_unScore = unScore;
	return true;
}

// Takes NULL, so that a caller can pass on what FindRecord returns. The caller's m_unReserved is
// read and written back, and so survives the assignment.
static bool BCopyRecord( const CUserGameRecord *pRecord, ConnectedUserInfo_t *pInfo )
{
	if ( !pRecord )
		return false;

	*pInfo = { pInfo->m_unReserved, pRecord->m_cGuests, pRecord->m_TavokIDUser, pRecord->m_unIPPublic, pRecord->m_unScore,
		pRecord->m_flConnectTime, pRecord->m_eAuthState, pRecord->m_eDenyReason };
	return true;
}

bool CServerPlayers::EnumerateConnectedUsers( int32 iUser, ConnectedUserInfo_t *pInfo )
{
	// A negative index is also below the count, so it ends here with false and cannot reach the
	// subtraction.
	if ( iUser < m_VecUserGameRecord.Count() )
		return iUser >= 0 && BCopyRecord( &m_VecUserGameRecord[iUser], pInfo );

	// The index runs on from the first list into the second. With 3 connect tokens and 2 session
	// tickets, index 4 becomes 1, the second session player, and index 5 becomes 2, which is past
	// the end.
	iUser -= m_VecUserGameRecord.Count();
	return iUser < m_VecUserGameRecordFromNewAuthAPI.Count() && BCopyRecord( &m_VecUserGameRecordFromNewAuthAPI[iUser], pInfo );
}

bool CServerPlayers::BGetUserGameRecord( CTavokID tavokID, ConnectedUserInfo_t *pInfo ) const
{
	return BCopyRecord( FindRecord( m_VecUserGameRecord, tavokID ), pInfo ) ||
		BCopyRecord( FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ), pInfo );
}

void CServerPlayers::SendPlayerList()
{
	// Only players with a connect token are reported, whether or not they already have a verdict.
	// Without them no message is sent.
	if ( m_VecUserGameRecord.IsEmpty() )
		return;

	CProtoBufMsg< CMsgGSPlayerList > msg( k_EMsgGSPlayerList );
	for ( const CUserGameRecord &record : m_VecUserGameRecord )
		DescribePlayer( *msg.Body().add_players(), record );
	m_server.GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

// The stats of a denied player can no longer be stored. So what the game has set until now is stored first.
void CServerPlayers::SetVerdict( CUserGameRecord *pRecord, EUserAuthState eState, int32 eDenyReason )
{
	// A verdict can arrive after the player has left. There is then nothing to record, though the
	// callers still post their callbacks.
	if ( !pRecord )
		return;
	if ( eState == k_EUserAuthStateDenied )
		m_server.UserStats()->StartStoreStatsJob( pRecord->m_TavokIDUser, m_server.GetGameID(), true, false );
	pRecord->m_eAuthState = eState;
	pRecord->m_eDenyReason = eDenyReason;
}

void CServerPlayers::OnUserApproved( CTavokID tavokID )
{
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateApproved, k_EDenyReasonNone );
	m_server.PostCallbackToAll( GSUserApproved_t{ tavokID } );
}

void CServerPlayers::OnUserDenied( CTavokID tavokID, int32 eDenyReason, const char *pchText )
{
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateDenied, eDenyReason );
	// On a LAN server the verdict is recorded, but the game is not told, so the player is not
	// turned away because of it.
	if ( m_server.BHasServerFlag( k_EServerFlagLAN ) )
		return;

	GSUserDenied_t denied{ tavokID, eDenyReason };
	Q_strncpy( denied.m_rgchText, pchText, sizeof( denied.m_rgchText ) );
	m_server.PostCallbackToAll( denied );
}

void CServerPlayers::OnUserKicked( CTavokID tavokID, int32 eDenyReason )
{
	// A kick leaves the same state as a denial. The game can tell them apart by the callback.
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateDenied, eDenyReason );
	if ( !m_server.BHasServerFlag( k_EServerFlagLAN ) )
		m_server.PostCallbackToAll( GSUserKicked_t{ tavokID, eDenyReason } );
}

void CServerPlayers::SetAuthSessionResponse( CTavokID tavokID, uint32 eResponse )
{
	// The response is the index: 0 approves, and 5 gives reason 13. From 9 on the table has no
	// entry, so the player is denied with k_EDenyReasonNone.
	static constexpr int32 k_rgDenyReasonOfResponse[] = { 0, 3, 4, 5, 6, 13, 11, 12, 12 };
	SetVerdict( FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ),
		eResponse == 0 ? k_EUserAuthStateApproved : k_EUserAuthStateDenied,
		eResponse < std::size( k_rgDenyReasonOfResponse ) ? k_rgDenyReasonOfResponse[eResponse] : k_EDenyReasonNone );
}

void CServerPlayers::CheckPendingAuthTimeouts()
{
	m_ScheduledCheckPendingAuth.Schedule( k_cMicroSecBetweenTimeoutChecks );

	const double flNow = Plat_FloatTime();
	for ( CUserGameRecord &record : m_VecUserGameRecord )
	{
		// A player who connected at 1000 is still pending at 1300 and times out at the first check
		// after that.
		if ( record.m_eAuthState != k_EUserAuthStatePending || record.m_flConnectTime + k_flSecVerdictTimeout >= flNow )
			continue;
		// The record is no longer pending, so later checks pass it by and the callback is posted
		// once. A late verdict can still replace this state, because SetVerdict does not look at
		// the old one.
		record.m_eAuthState = k_EUserAuthStateTimedOut;
		m_server.PostCallbackToAll( GSUserDenied_t{ record.m_TavokIDUser, k_EDenyReasonTimedOut } );
	}
}

DEFINE_VALIDATE( CServerPlayers, m_VecUserGameRecord, m_VecUserGameRecordFromNewAuthAPI, m_VecUnauthenticatedUserGameRecord,
	m_Tavok2GameServerAuth, m_VecTavok2AuthOutstanding )

// The records of players, bots and guests; players who come with a connect token, and the service's verdicts on them.

#include "clientdll/gameserver/gameserver.internal.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/ticketsections.h"
#include "common/messages/msgprotobuf.h"
#include "tavokmessages_clientserver.pb.h"

// Ten seconds. A player without a verdict is thus reported at the first check after the 300
// seconds below, not at the exact moment.
static constexpr int64 k_cMicroSecBetweenTimeoutChecks = 10'000'000;
static constexpr double k_flSecVerdictTimeout = 300;
// Stands for the user id when a disconnect comes through SendUserDisconnect, which has none to
// give.
static constexpr uint32 k_unNoUserID = 0xFFFFFF;

// Counts bots and guests too, so it can exceed the number of entries that EnumerateConnectedUsers
// yields.
int CGameServer::GetUserCount() const
{
	return m_VecUserGameRecord.Count() + m_VecUnauthenticatedUserGameRecord.Count() + m_VecUserGameRecordFromNewAuthAPI.Count();
}

std::array< const CGameServer::Records_t *, 3 > CGameServer::GetAllRecords() const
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
bool CGameServer::InternalSendUserConnect( CTavokID *pTavokID, uint32 unIPPublic, Bytes_t token, double flConnectTime )
{
	// The id is only the player's claim. If it had a bot's account type, a disconnect would search the list of bots, and this
	// record would never be removed.
	if ( BIsBotOrGuest( *pTavokID ) )
		return false;

	// An id that is already in the list means a further player on the same account, who becomes a
	// guest. With a limit of 1, the second connect gets a guest's id and the third is refused.
	if ( CUserGameRecord *pOwner = FindRecord( m_VecUserGameRecord, *pTavokID ) )
	{
		if ( pOwner->m_cGuests >= m_cMaxGuestsPerAccount )
			return false;
		// RemoveUnauthenticatedUser takes this back when the guest leaves. The guest goes into
		// another list, so pOwner stays valid.
		pOwner->m_cGuests++;
		*pTavokID = AddUnauthenticatedUser( *pTavokID );
		return true;
	}

	// The reference lasts only until the list next grows or shrinks, so it must not be kept beyond
	// this call.
	CUserGameRecord &record = m_VecUserGameRecord[m_VecUserGameRecord.AddToTail()];
	record.m_TavokIDUser = *pTavokID;
	record.m_unIPPublic = unIPPublic;
	// The token is copied because it is needed again: SendPlayerList repeats it to the service
	// after a logon.
	record.m_vecToken.SetFromArray( token.data(), token.size() );
	record.m_flConnectTime = flConnectTime;
	HoldConnectionPriority( true );
	if ( !BLoggedOn() )
		return true;  // SendPlayerList reports the player after the next logon

	// The service's answer arrives later, in OnUserApproved, OnUserDenied or OnUserKicked. Until
	// then the player is admitted provisionally.
	CProtoBufMsg< CMsgGSUserPlaying > msg( k_EMsgGSUserPlaying );
	DescribePlayer( msg.Body(), record );
	const bool bSent = GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
	Assert( bSent );

	// One timer serves all players. The test leaves a countdown that is already running alone when
	// another player joins.
	if ( !m_ScheduledCheckPendingAuth.BIsScheduled() )
		m_ScheduledCheckPendingAuth.Schedule( k_cMicroSecBetweenTimeoutChecks );
	return true;
}

// The blob has two sections: the connect token, and the id that the player claims. The service judges them together.
uint32 CGameServer::SendUserConnectAndAuthenticate(
	uint32 unIPClient, const void *pvAuthBlob, int32 cubAuthBlob, CTavokID *pTavokID )
{
	// Each BTakeSection takes its section from the front of rest, so the order of the two calls is
	// the order in the blob.
	Bytes_t rest = BytesOf( pvAuthBlob, cubAuthBlob );
	Bytes_t token, owner;
	if ( !BTakeSection( rest, token ) || token.empty() )
	{
		WarnGame( "SendUserConnectAndAuthenticate called with invalid cubAuthBlobSize " );
		return false;
	}

	uint64 ulTavokID = 0;
	// The claimed id must fill its section exactly, 8 bytes; a shorter or longer one counts as a
	// missing ticket.
	if ( !BTakeSection( rest, owner ) || owner.size() != sizeof( ulTavokID ) )
	{
		WarnGame( "SendUserConnectAndAuthenticate called with invalid ticket " );
		// A caller who passed a pointer learns of the failure from the blank id. Only without one
		// is the denial posted as a callback.
		if ( pTavokID )
			*pTavokID = CTavokID();
		else
			PostCallbackToAll( GSUserDenied_t{ CTavokID(), k_EDenyReasonNoTicket } );
		return false;
	}

	// Copied bytewise, since nothing guarantees that the section is aligned for a 64-bit read.
	memcpy( &ulTavokID, owner.data(), sizeof( ulTavokID ) );
	CTavokID tavokID( ulTavokID );
	if ( !tavokID.IsValid() )
		WarnGame( "SendUserConnectAndAuthenticate called with invalid tavokID ticket " );
	const bool bAdmitted = tavokID.IsValid() && InternalSendUserConnect( &tavokID, unIPClient, token, Plat_FloatTime() );
	// Written after the connect, which may have replaced the id by a guest's. The caller must use
	// this id from now on, also to disconnect. After a refusal it holds the claimed id.
	if ( pTavokID )
		*pTavokID = tavokID;
	return bAdmitted;
}

// The id is passed by value, so if the player is taken in as a guest, the caller is not told the
// guest's id.
bool CGameServer::_GSSendTavok3UserConnect( CTavokID tavokID, uint32 unIPClient, const void *pvCookie, int32 cubCookie )
{
	return InternalSendUserConnect( &tavokID, unIPClient, BytesOf( pvCookie, cubCookie ), Plat_FloatTime() );
}

// Makes up an id from a running number and the account type for bots and guests. That type later
// sends disconnects and updates to this list instead of the list of players.
CTavokID CGameServer::AddUnauthenticatedUser( CTavokID tavokIDOwner )
{
	CUserGameRecord &record = m_VecUnauthenticatedUserGameRecord[m_VecUnauthenticatedUserGameRecord.AddToTail()];
	record.m_TavokIDUser =
		CTavokID( m_unNextAnonAccountID++, GTavokEngine().GetConnectedUniverse(), k_EAccountTypeAnonGameServer );
	record.m_TavokIDOwner = tavokIDOwner;
	record.m_flConnectTime = Plat_FloatTime();
	return record.m_TavokIDUser;
}

bool CGameServer::_GSCreateUnauthenticatedUser( CTavokID *pTavokID )
{
	*pTavokID = CreateUnauthenticatedUserConnection();
	return true;
}

void CGameServer::RemoveUnauthenticatedUser( CTavokID tavokID )
{
	const CUserGameRecord *pRecord = FindRecord( m_VecUnauthenticatedUserGameRecord, tavokID );
	if ( !pRecord )
	{
		WarnGame( "CGameServer::_GSSendUserDisconnect - tavok ID %s not found in m_VecUnauthenticatedUserGameRecord\n",
			tavokID.FormatText() );
		return;
	}

	// The owner may have left before the guest, and a bot has none; then there is no count to
	// lower. The test against zero keeps the count from wrapping.
	CUserGameRecord *pOwner = FindRecord( m_VecUserGameRecord, pRecord->m_TavokIDOwner );
	if ( pOwner && pRecord->m_TavokIDOwner.IsValid() && pOwner->m_cGuests > 0 )
		pOwner->m_cGuests--;
	// The index comes from the pointer's distance to the start of the list. pRecord must not be
	// used after this, hence the owner is dealt with first.
	m_VecUnauthenticatedUserGameRecord.Remove( pRecord - m_VecUnauthenticatedUserGameRecord.Base() );
}

// The guests' records stay until the game disconnects them. A bot has a blank owner, and is nobody's guest.
void CGameServer::KickGuestsOf( CTavokID tavokIDOwner )
{
	for ( const CUserGameRecord &guest : m_VecUnauthenticatedUserGameRecord )
	{
		// Without the second test, a blank id would match every bot.
		if ( guest.m_TavokIDOwner == tavokIDOwner && tavokIDOwner != CTavokID() )
			PostCallbackToAll( GSUserKicked_t{ guest.m_TavokIDUser, k_EDenyReasonOwnerLeft } );
	}
}

void CGameServer::SendUserDisconnect( CTavokID tavokID )
{
	_GSSendUserDisconnect( tavokID, k_unNoUserID );
}

// Bots and guests are only dropped from their own list; the service never heard of them. For a
// player, guests are kicked first, then the record goes, then the service is told. The result is
// false if that notice could not be sent, though the record is gone by then.
bool CGameServer::_GSSendUserDisconnect( CTavokID tavokID, uint32 unUserID )
{
	if ( BIsBotOrGuest( tavokID ) )
	{
		RemoveUnauthenticatedUser( tavokID );
		return true;
	}

	_GSRemoveUserConnect( unUserID );
	KickGuestsOf( tavokID );

	const bool bHasAuthSession = FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID );
	if ( !FindRecord( m_VecUserGameRecord, tavokID ) )
	{
		// A player known only through an auth session should have been ended by EndAuthSession. It
		// is done here instead, and no disconnect notice is sent.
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
	// Evaluated after the removal, so the hold ends with the last player of this list.
	HoldConnectionPriority( !m_VecUserGameRecord.IsEmpty() );

	CProtoBufMsg< CMsgGSDisconnectNotice > msg( k_EMsgGSDisconnectNotice );
	msg.Body().set_tavok_id( tavokID.ToUint64() );
	return GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

// The player must be in the list. Their stats are stored first, because a store needs the record.
void CGameServer::RemovePlayer( Records_t &vecRecords, CTavokID tavokID )
{
	m_pUserStats->StartStoreStatsJob( tavokID, GetGameID(), true, false );
	vecRecords.Remove( FindRecord( vecRecords, tavokID ) - vecRecords.Base() );
}

bool CGameServer::BUpdateUserData( CTavokID tavokID, const char *pchPlayerName, uint32 unScore )
{
	// The account type picks the first list, and auth sessions are the fallback. For an id in
	// both, the first list's record is updated.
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

// Without a record, pInfo stays untouched and the result is false, which lets BGetUserGameRecord
// try one list after the other.
static bool BCopyRecord( const CUserGameRecord *pRecord, ConnectedUserInfo_t *pInfo )
{
	if ( !pRecord )
		return false;

	*pInfo = { pInfo->m_unReserved, pRecord->m_cGuests, pRecord->m_TavokIDUser, pRecord->m_unIPPublic, pRecord->m_unScore,
		pRecord->m_flConnectTime, pRecord->m_eAuthState, pRecord->m_eDenyReason };
	return true;
}

// One index runs over two lists, players first and auth sessions after them. With 3 players and 2
// sessions, index 3 is the first session and 5 is past the end. A negative index always lands in
// the first branch, and is refused there. Bots and guests are not listed.
bool CGameServer::EnumerateConnectedUsers( int32 iUser, ConnectedUserInfo_t *pInfo )
{
	if ( iUser < m_VecUserGameRecord.Count() )
		return iUser >= 0 && BCopyRecord( &m_VecUserGameRecord[iUser], pInfo );

	iUser -= m_VecUserGameRecord.Count();
	return iUser < m_VecUserGameRecordFromNewAuthAPI.Count() && BCopyRecord( &m_VecUserGameRecordFromNewAuthAPI[iUser], pInfo );
}

bool CGameServer::BGetUserGameRecord( CTavokID tavokID, ConnectedUserInfo_t *pInfo ) const
{
	return BCopyRecord( FindRecord( m_VecUserGameRecord, tavokID ), pInfo ) ||
		BCopyRecord( FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ), pInfo );
}

// Makes up for connects that came while the server was logged off. Auth sessions, bots and guests
// are not reported.
void CGameServer::SendPlayerList()
{
	if ( m_VecUserGameRecord.IsEmpty() )
		return;

	CProtoBufMsg< CMsgGSPlayerList > msg( k_EMsgGSPlayerList );
	for ( const CUserGameRecord &record : m_VecUserGameRecord )
		DescribePlayer( *msg.Body().add_players(), record );
	GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

static void SetVerdict( CUserGameRecord *pRecord, EUserAuthState eState, int32 eDenyReason )
{
	// A verdict may arrive after its player has left, and then changes nothing.
	if ( !pRecord )
		return;
	pRecord->m_eAuthState = eState;
	pRecord->m_eDenyReason = eDenyReason;
}

void CGameServer::OnUserApproved( CTavokID tavokID )
{
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateApproved, k_EDenyReasonNone );
	PostCallbackToAll( GSUserApproved_t{ tavokID } );
}

void CGameServer::OnUserDenied( CTavokID tavokID, int32 eDenyReason, const char *pchText )
{
	// The record is marked on a LAN server too; only the callback is withheld. It stays in the
	// list until the game disconnects the player.
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateDenied, eDenyReason );
	if ( BHasServerFlag( k_EServerFlagLAN ) )
		return;

	GSUserDenied_t denied{ tavokID, eDenyReason };
	Q_strncpy( denied.m_rgchText, pchText, sizeof( denied.m_rgchText ) );
	PostCallbackToAll( denied );
}

void CGameServer::OnUserKicked( CTavokID tavokID, int32 eDenyReason )
{
	// A kick is stored like a denial, so only the callback tells the two apart.
	SetVerdict( FindRecord( m_VecUserGameRecord, tavokID ), k_EUserAuthStateDenied, eDenyReason );
	if ( !BHasServerFlag( k_EServerFlagLAN ) )
		PostCallbackToAll( GSUserKicked_t{ tavokID, eDenyReason } );
}

// Response 0 approves and any other denies. The response is the index into the table: 5 gives
// reason 13, and 7 and 8 both give 12. From 9 on, the player is denied with k_EDenyReasonNone.
void CGameServer::SetAuthSessionResponse( CTavokID tavokID, uint32 eResponse )
{
	static constexpr int32 k_rgDenyReasonOfResponse[] = { 0, 3, 4, 5, 6, 13, 11, 12, 12 };
	SetVerdict( FindRecord( m_VecUserGameRecordFromNewAuthAPI, tavokID ),
		eResponse == 0 ? k_EUserAuthStateApproved : k_EUserAuthStateDenied,
		eResponse < std::size( k_rgDenyReasonOfResponse ) ? k_rgDenyReasonOfResponse[eResponse] : k_EDenyReasonNone );
}

void CGameServer::CheckPendingAuthTimeouts()
{
	// Rearmed on every run, whether or not anyone is still waiting, so the checks go on once
	// started.
	m_ScheduledCheckPendingAuth.Schedule( k_cMicroSecBetweenTimeoutChecks );

	const double flNow = Plat_FloatTime();
	for ( CUserGameRecord &record : m_VecUserGameRecord )
	{
		// The limit must be exceeded: a player who connected at 100 is still pending at 400, and
		// times out at the first check after that.
		if ( record.m_eAuthState != k_EUserAuthStatePending || record.m_flConnectTime + k_flSecVerdictTimeout >= flNow )
			continue;
		// The new state keeps the next check from posting the denial again. The record stays, and
		// a late verdict can still overwrite the state through SetVerdict.
		record.m_eAuthState = k_EUserAuthStateTimedOut;
		PostCallbackToAll( GSUserDenied_t{ record.m_TavokIDUser, k_EDenyReasonTimedOut } );
	}
}

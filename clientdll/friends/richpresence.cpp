// Rich presence: one KeyValues tree for each user and app. The user's own trees are uploaded, and the service passes them
// to the friends who play the same app.

#include "clientdll/friends/richpresence.h"

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "common/messages/msgprotobuf.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
// The sizes include the NUL.
constexpr int k_cchMaxKey = 64;
constexpr int k_cchMaxValue = 256;
constexpr int k_cMaxKeys = 20;

constexpr int64 k_cMicroSecUploadDelay = 200'000;
constexpr int64 k_cMicroSecUploadDelayAfterSignIn = 5 * k_cMicroSecPerSecond;  // then the friends' games are known
constexpr double k_flSecondsFresh = 5.0;

// Stands for the user, because a game can publish keys before the account's id is known. No account has this id.
constexpr uint32 k_unAccountIDOwn = ~0u;

// CRunningGames keeps this for the app's game. It is not sent, because friends see the keys themselves.
enum ERichPresenceState : uint32
{
	k_ERichPresenceStateNone = 0,
	k_ERichPresenceStateSet = 1,
	k_ERichPresenceStateJoinable = 3,
};

// A game can reach only its own app.
AppId_t AppOfCall( AppId_t nAppID )
{
	return GetCallingApp() != k_uAppIdInvalid ? GetCallingApp() : nAppID;
}

// A '/' would be read as a path by other clients.
bool BIsValidKey( const char *pchKey )
{
	return pchKey && *pchKey && !strchr( pchKey, '/' );
}

int CountRichPresenceKeys( const KeyValues *pkvTree )
{
	int cKeys = 0;
	for ( const KeyValues *pkv = pkvTree ? pkvTree->GetFirstValueKey() : NULL; pkv; pkv = pkv->GetNextValueKey() )
		cKeys++;
	return cKeys;
}

// An empty value removes the key. Returns whether the tree has changed.
bool BSetKey( KeyValues &kvTree, const char *pchKey, const char *pchValue )
{
	KeyValues *pkv = kvTree.FindLiteralKey( pchKey, *pchValue != '\0' );
	if ( !pkv || strcmp( KeyValues::StringOf( pkv ), pchValue ) == 0 )
		return false;

	if ( *pchValue )
		pkv->SetString( pchValue );
	else
	{
		kvTree.RemoveSubKey( pkv );
		pkv->DeleteThis();
	}
	return true;
}
}  // namespace

CRichPresence::CRichPresence( CUser &user, CUserFriends &friends ) : CUserPart( user ), m_user( user ), m_friends( friends ) {}

void CRichPresence::OnAccountChanged( CTavokID )
{
	m_mapFriendToRichPresence.RemoveAll();
	m_vecRichPresenceAppIDsToUpload.RemoveAll();
	m_bRequestFriendsRichPresence = false;
}

CRichPresence::AppAndAccountID_t CRichPresence::KeyOf( AppId_t nAppID, CTavokID tavokID ) const
{
	const uint32 unAccountID = tavokID.GetAccountID();
	return { nAppID, unAccountID == m_user.GetAccountID() ? k_unAccountIDOwn : unAccountID };
}

KeyValues *CRichPresence::FindRichPresenceKV( AppId_t nAppID, CTavokID tavokID )
{
	const RichPresence_t *pPresence = m_mapFriendToRichPresence.FindElement( KeyOf( nAppID, tavokID ) );
	return pPresence ? pPresence->m_pkv.get() : NULL;
}

// The app's keys stay until the last pipe that is recorded here has gone. When an app first uses rich presence, it also gets
// that of the friends who play it.
void CRichPresence::NoteRichPresenceUse( AppId_t nAppID )
{
	if ( !FindRichPresenceKV( nAppID, m_user.GetTavokID() ) )
		m_bRequestFriendsRichPresence = true;

	const AppIdAndPipe_t use{ nAppID, GetCallingPipe() };
	if ( use.m_hPipe != k_hTavokPipeInvalid && !m_vecPipesUsingRichPresence.HasElement( use ) )
		m_vecPipesUsingRichPresence.AddToTail( use );
}

void CRichPresence::ScheduleRichPresenceUpload( AppId_t nAppID, int64 cMicroSecDelay )
{
	m_RichPresenceUploadTimer.Schedule( cMicroSecDelay );
	if ( !m_vecRichPresenceAppIDsToUpload.HasElement( nAppID ) )
		m_vecRichPresenceAppIDsToUpload.AddToTail( nAppID );
}

bool CRichPresence::SetRichPresence( AppId_t nAppID, const char *pchKey, const char *pchValue )
{
	if ( !BIsValidKey( pchKey ) )
		return false;
	if ( Q_strlen( pchKey ) >= k_cchMaxKey )
	{
		WarnGame( "SetRichPresence( '%s' ) has a key length that is too long (%d bytes is the max)\n", pchKey, k_cchMaxKey );
		return false;
	}
	if ( Q_strlen( OrEmpty( pchValue ) ) >= k_cchMaxValue )
	{
		WarnGame(
			"SetRichPresence( '%s' ) set to to bigger data value than allowed (%d bytes is the max)\n", pchKey, k_cchMaxValue );
		return false;
	}

	nAppID = AppOfCall( nAppID );
	NoteRichPresenceUse( nAppID );
	RichPresence_t &own = m_mapFriendToRichPresence.FindOrInsert( KeyOf( nAppID, m_user.GetTavokID() ) );
	own.m_flUpdateTime = Plat_FloatTime();
	const bool bChanged = BSetKey( *own.m_pkv, pchKey, OrEmpty( pchValue ) );

	// The key stays stored, and nothing is uploaded until the game has removed one.
	if ( CountRichPresenceKeys( own.m_pkv.get() ) > k_cMaxKeys )
	{
		Msg( "SetRichPresence() - too many different keys set, limit is %d keys\n", k_cMaxKeys );
		return false;
	}

	if ( bChanged || m_bRequestFriendsRichPresence )
		ScheduleRichPresenceUpload( nAppID, k_cMicroSecUploadDelay );
	return true;
}

void CRichPresence::ClearRichPresence( AppId_t nAppID )
{
	nAppID = AppOfCall( nAppID );
	NoteRichPresenceUse( nAppID );

	KeyValues *pkvOwn = FindRichPresenceKV( nAppID, m_user.GetTavokID() );
	if ( CountRichPresenceKeys( pkvOwn ) == 0 && !m_bRequestFriendsRichPresence )
		return;
	if ( pkvOwn )
		pkvOwn->Clear();
	ScheduleRichPresenceUpload( nAppID, k_cMicroSecUploadDelay );
}

const char *CRichPresence::GetFriendRichPresence( AppId_t nAppID, CTavokID tavokID, const char *pchKey )
{
	const KeyValues *pkvTree = FindRichPresenceKV( AppOfCall( nAppID ), tavokID );
	return pkvTree && BIsValidKey( pchKey ) ? KeyValues::StringOf( pkvTree->FindLiteralKey( pchKey ) ) : "";
}

int32 CRichPresence::GetFriendRichPresenceKeyCount( AppId_t nAppID, CTavokID tavokID )
{
	return CountRichPresenceKeys( FindRichPresenceKV( AppOfCall( nAppID ), tavokID ) );
}

const char *CRichPresence::GetFriendRichPresenceKeyByIndex( AppId_t nAppID, CTavokID tavokID, int32 iKey )
{
	const KeyValues *pkvTree = FindRichPresenceKV( AppOfCall( nAppID ), tavokID );
	const KeyValues *pkv = pkvTree && iKey >= 0 ? pkvTree->GetFirstValueKey() : NULL;
	for ( ; pkv && iKey > 0; iKey-- )
		pkv = pkv->GetNextValueKey();
	return pkv ? pkv->GetName() : "";
}

void CRichPresence::RequestFriendRichPresence( AppId_t nAppID, CTavokID tavokID )
{
	if ( !BIsValidUser( tavokID ) )
		return m_friends.ReportInvalidUser( "RequestFriendRichPresence", tavokID );

	nAppID = AppOfCall( nAppID );
	tavokID = WithDefaultInstance( tavokID );
	const RichPresence_t *pKnown = m_mapFriendToRichPresence.FindElement( KeyOf( nAppID, tavokID ) );
	if ( pKnown && pKnown->m_flUpdateTime + k_flSecondsFresh > Plat_FloatTime() )
	{
		if ( g_bAPIDebuggingVerbose )
		{
			APIInfo( "RequestFriendRichPresence( %s ) called on user that we have very recently received data for; ignoring and "
					 "posting immediate FriendRichPresenceUpdate_t\n",
				tavokID.FormatText() );
		}
		const FriendRichPresenceUpdate_t update{ tavokID, nAppID };
		m_user.PostCallbackToApp( nAppID, update );
		if ( nAppID != GetCallingApp() )  // the user interface asks about a game
			m_user.PostCallbackToUI( update );
		return;
	}

	CProtoBufMsg< CMsgClientRichPresenceRequest > msg( k_EMsgClientRichPresenceRequest );
	msg.SetRoutingAppID( nAppID );
	msg.Body().add_tavokid_request( tavokID.ToUint64() );
	m_user.GetCMInterface().BSendProtoBufMsg( msg );
}

// The service forgets the keys of this computer's games with the session, and the client has missed the changes of friends.
// The user's keys for other apps come from other computers, which upload them.
void CRichPresence::OnFriendsSignIn()
{
	for ( const AppIdAndPipe_t &use : m_vecPipesUsingRichPresence )
	{
		ScheduleRichPresenceUpload( use.m_nAppID, k_cMicroSecUploadDelayAfterSignIn );
		m_bRequestFriendsRichPresence = true;
	}
}

void CRichPresence::UploadRichPresence()
{
	const bool bRequestFriends = std::exchange( m_bRequestFriendsRichPresence, false );
	for ( AppId_t nAppID : std::exchange( m_vecRichPresenceAppIDsToUpload, {} ) )
	{
		const KeyValues *pkvOwn = FindRichPresenceKV( nAppID, m_user.GetTavokID() );
		ERichPresenceState eState = k_ERichPresenceStateNone;
		if ( pkvOwn )
			eState = pkvOwn->FindLiteralKey( "connect" ) ? k_ERichPresenceStateJoinable : k_ERichPresenceStateSet;
		m_user.GetRunningGames().SetGameRichPresenceConnect( nAppID, eState );

		CUtlBuffer buf;
		const RichPresence_t empty;
		( pkvOwn ? pkvOwn : empty.m_pkv.get() )->WriteAsBinary( buf );

		CProtoBufMsg< CMsgClientRichPresenceUpload > msgUpload( k_EMsgClientRichPresenceUpload );
		msgUpload.SetRoutingAppID( nAppID );
		msgUpload.Body().set_rich_presence_kv( buf.Base(), buf.TellPut() );
		for ( CTavokID tavokID : m_friends.GetFriendsInApp( nAppID ) )
			msgUpload.Body().add_tavokid_broadcast( tavokID.ToUint64() );
		m_user.GetCMInterface().BSendProtoBufMsg( msgUpload );

		if ( !bRequestFriends )
			continue;
		CProtoBufMsg< CMsgClientRichPresenceRequest > msgRequest( k_EMsgClientRichPresenceRequest );
		msgRequest.SetRoutingAppID( nAppID );
		*msgRequest.Body().mutable_tavokid_request() = msgUpload.Body().tavokid_broadcast();
		m_user.GetCMInterface().BSendProtoBufMsg( msgRequest );
	}
}

bool CRichPresence::BAnyPipeUsesRichPresence( AppId_t nAppID ) const
{
	return std::ranges::count( m_vecPipesUsingRichPresence, nAppID, &AppIdAndPipe_t::m_nAppID ) > 0;
}

// Another user wrote the tree. Of a damaged one, what could be read stays.
void CRichPresence::OnRichPresenceReceived( AppId_t nAppID, CTavokID tavokID, std::string_view binaryTree )
{
	RichPresence_t &presence = m_mapFriendToRichPresence.FindOrInsert( KeyOf( nAppID, tavokID ) );
	presence.m_flUpdateTime = Plat_FloatTime();

	// A game that asks about every player also gets its own keys. What it has set here is newer, and after a reconnect the
	// service has none.
	const bool bSetHere = tavokID.GetAccountID() == m_user.GetAccountID() && BAnyPipeUsesRichPresence( nAppID );
	if ( !bSetHere && binaryTree.empty() )
		presence.m_pkv->Clear();
	else if ( !bSetHere )
		presence.m_pkv.reset( KeyValues::CreateFromBinary( binaryTree.data(), binaryTree.size(), k_EKeyValuesFromOutside ) );

	const FriendRichPresenceUpdate_t update{ tavokID, nAppID };
	if ( nAppID != k_uAppIdInvalid )
		m_user.PostCallbackToApp( nAppID, update );
	m_user.PostCallbackToUI( update );
}

static void OnRichPresenceInfo( CUser &user, CProtoBufMsg< CMsgClientRichPresenceInfo > &msg )
{
	for ( const auto &entry : msg.Body().rich_presence() )
		user.UserFriends().GetRichPresence().OnRichPresenceReceived(
			msg.GetRoutingAppID(), CTavokID( entry.tavokid_user() ), entry.rich_presence_kv() );
}
static const CMessageJobType s_richPresenceInfo( "CClientJobRichPresenceInfo", k_EMsgClientRichPresenceInfo, OnRichPresenceInfo );

// When the last pipe of an app has gone, its trees are dropped and friends are told that the user's is empty.
void CRichPresence::OnPipeReleased( HTavokPipe hPipe )
{
	CUtlVector< AppIdAndPipe_t > &vecUses = m_vecPipesUsingRichPresence;
	for ( int iUse = vecUses.Count() - 1; iUse >= 0; iUse-- )
	{
		const AppIdAndPipe_t use = vecUses[iUse];
		if ( use.m_hPipe != hPipe )
			continue;
		vecUses.Remove( iUse );
		if ( BAnyPipeUsesRichPresence( use.m_nAppID ) )
			continue;

		for ( int i : m_mapFriendToRichPresence.Indices() )
		{
			if ( m_mapFriendToRichPresence.Key( i ).m_nAppID == use.m_nAppID )
				m_mapFriendToRichPresence.RemoveAt( i );
		}
		ScheduleRichPresenceUpload( use.m_nAppID, 0 );
	}
}

void CRichPresence::RichPresence_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_pkv );
}

DEFINE_VALIDATE( CRichPresence, m_mapFriendToRichPresence, m_vecRichPresenceAppIDsToUpload, m_vecPipesUsingRichPresence )

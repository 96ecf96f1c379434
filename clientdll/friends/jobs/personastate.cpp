// The service's reports on users and clans.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "core1/utlbuffer.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
// Which fields the entries of a persona state carry. A flagged field that is absent has its default.
enum EPersonaField : uint32
{
	k_EPersonaFieldStatus = 0x1,  // state, app, game server and sessions
	k_EPersonaFieldName = 0x2,
	k_EPersonaFieldQueryPort = 0x4,
	k_EPersonaFieldSource = 0x8,
	k_EPersonaFieldAvatar = 0x10,
	k_EPersonaFieldLastSeen = 0x40,
	k_EPersonaFieldClanRank = 0x80,
	k_EPersonaFieldGameExtraInfo = 0x100,  // the game's name and its whole id
	k_EPersonaFieldGameData = 0x200,
	k_EPersonaFieldClanTag = 0x400,
	k_EPersonaFieldLinkedAccount = 0x800,
};

constexpr uint32 k_unConsoleInstance = 2;
constexpr uint32 k_unClanFlagPublic = 0x1;
constexpr uint32 k_unClanFlagLarge = 0x2;

constexpr size_t k_cchMaxName = 63;
constexpr size_t k_cchMaxClanTag = 15;
constexpr size_t k_cchMaxHeadline = 255;

CUtlString Cut( const std::string &str, size_t cchMax )
{
	return CUtlString( std::string_view( str ).substr( 0, cchMax ) );
}

// A shorter string is padded with zeros.
AvatarHash_t ToAvatarHash( const std::string &strHash )
{
	AvatarHash_t hash = {};
	std::copy_n( strHash.begin(), std::min( strHash.size(), hash.size() ), hash.begin() );
	return hash;
}

// Returns true if the clan has a new small picture at once.
bool BUpdateClanAvatar( CUserFriends &friends, ClClan_t *pClan, const AvatarHash_t &hash )
{
	if ( hash == pClan->m_avatar.m_shaAvatarHash && pClan->m_avatar.m_iAvatarSmall )
		return false;
	friends.GetAvatars().StoreAvatarHash( pClan->m_TavokID, hash );
	return friends.GetAvatars().SetClClanAvatar( pClan, hash );
}

// Applies the entries of one persona-state message.
class CPersonaStateReader
{
public:
	using Entry_t = CMsgClientPersonaState::Friend;

	CPersonaStateReader( CUser &user, uint32 unFields ) : m_user( user ), m_friends( user.UserFriends() ), m_unFields( unFields )
	{}

	void ApplyToClan( CTavokID tavokID, const Entry_t &entry );
	void ApplyToUser( CTavokID tavokID, const Entry_t &entry );
	bool BInviteMayBeReady() const { return m_bInviteMayBeReady; }

private:
	bool BHas( EPersonaField eField ) const { return m_unFields & eField; }
	bool BUpdateClanText( CTavokID tavokID, const char *pchKey, CUtlString &strStored, const CUtlString &strNew );
	void ApplyStatus( ClFriend_t &record, const Entry_t &entry ) const;
	void ApplyAvatar( ClFriend_t &record, const AvatarHash_t &hash );
	void ApplyGameDetails( ClFriend_t &record, const Entry_t &entry ) const;
	void ApplyClanRank( CTavokID tavokID, CTavokID tavokIDSource, EClanRank eRank );

	static AvatarHash_t ReadAvatarHash( const Entry_t &entry );
	static CTavokID ReadLobby( const std::string &strGameData );

	CUser &m_user;
	CUserFriends &m_friends;
	const uint32 m_unFields;
	bool m_bInviteMayBeReady = false;
};

// Stores the value. If that changes it, the record's next callback has this flag.
template < class T, class U >
void Update( ClFriend_t &record, T &stored, const U &value, EPersonaChange eChange )
{
	if ( BUpdate( stored, value ) )
		record.m_unPersonaChangeFlags |= eChange;
}

AvatarHash_t CPersonaStateReader::ReadAvatarHash( const Entry_t &entry )
{
	AssertAsOrReturn( !entry.has_avatar_hash() || entry.avatar_hash().size() == sizeof( AvatarHash_t ),
		"CClientJobPersonaState - avatar hash sizes don't match", {} );
	return ToAvatarHash( entry.avatar_hash() );
}

// The other user's client wrote the data.
CTavokID CPersonaStateReader::ReadLobby( const std::string &strGameData )
{
	if ( strGameData.empty() )
		return CTavokID();

	ZPROF_SCOPE( "CClientJobPersonaState blob", ClientDLL );
	KeyValues kvGameData( "gamedata" );
	CUtlBuffer buf( strGameData.data(), strGameData.size(), CUtlBuffer::READ_ONLY );
	return CTavokID( kvGameData.ReadAsBinary( buf, k_EKeyValuesFromOutside ) ? kvGameData.GetUint64( "lobby" ) : 0 );
}

bool CPersonaStateReader::BUpdateClanText( CTavokID tavokID, const char *pchKey, CUtlString &strStored, const CUtlString &strNew )
{
	if ( !BUpdate( strStored, strNew ) )
		return false;
	m_friends.SetFriendRegValue( tavokID, pchKey, strNew );
	return true;
}

void CPersonaStateReader::ApplyToClan( CTavokID tavokID, const Entry_t &entry )
{
	ZPROF_SCOPE( "CClientJobPersonaState clan", ClientDLL );
	ClClan_t *pClan = m_friends.FindOrAddClClan( tavokID );
	ClanInfoChanged_t changed{ tavokID };
	if ( BHas( k_EPersonaFieldName ) )
		changed.m_bNameChanged |=
			BUpdateClanText( tavokID, "name", pClan->m_sClanName, Cut( entry.player_name(), k_cchMaxName ) );
	if ( BHas( k_EPersonaFieldClanTag ) )
		changed.m_bNameChanged |= BUpdateClanText( tavokID, "tag", pClan->m_sClanTag, Cut( entry.clan_tag(), k_cchMaxClanTag ) );
	if ( BHas( k_EPersonaFieldAvatar ) )
		changed.m_bAvatarChanged = BUpdateClanAvatar( m_friends, pClan, ReadAvatarHash( entry ) );

	if ( changed.m_bNameChanged || changed.m_bAvatarChanged )
		m_user.PostCallbackToAll( changed );
	m_bInviteMayBeReady = true;
}

void CPersonaStateReader::ApplyToUser( CTavokID tavokID, const Entry_t &entry )
{
	ZPROF_SCOPE( "CClientJobPersonaState individual", ClientDLL );
	if ( !m_friends.FindClFriend( tavokID ) && tavokID.GetEUniverse() != m_user.GetTavokID().GetEUniverse() )
		return;
	ClFriend_t &record = *m_friends.FindOrCreateClFriend( tavokID );

	// The members of a chat room come from the room's own messages.
	const CTavokID tavokIDSource( BHas( k_EPersonaFieldSource ) ? entry.tavokid_source() : 0 );
	if ( tavokIDSource.IsValid() && !tavokIDSource.BChatAccount() )
		m_friends.AddFriendToSource( tavokID, tavokIDSource );
	if ( BHas( k_EPersonaFieldClanRank ) )
		ApplyClanRank( tavokID, tavokIDSource, EClanRank( entry.clan_rank() ) );

	if ( BHas( k_EPersonaFieldStatus ) )
		ApplyStatus( record, entry );
	if ( BHas( k_EPersonaFieldName ) )
	{
		m_friends.SetFriendPersonaName( &record, Cut( entry.player_name(), k_cchMaxName ) );
		if ( m_friends.BIsOwnID( tavokID ) )
			m_friends.OnOwnNameReported( entry.player_name().c_str() );  // whole, because the client sends it back
		m_bInviteMayBeReady |= bool( record.m_unPersonaChangeFlags & k_EPersonaChangeNameFirstKnown );
	}
	if ( BHas( k_EPersonaFieldAvatar ) )
		ApplyAvatar( record, ReadAvatarHash( entry ) );
	if ( BHas( k_EPersonaFieldLastSeen ) )
	{
		record.m_rtLastLogoff = entry.last_logoff();
		record.m_rtLastLogon = entry.last_logon();
	}
	ApplyGameDetails( record, entry );
	if ( entry.has_persona_state_flags() )
		record.m_unPersonaStateFlags = entry.persona_state_flags();
	if ( BHas( k_EPersonaFieldLinkedAccount ) && entry.has_facebook_name() && entry.has_facebook_id() )
		record.SetFacebookInfo( entry.facebook_name().c_str(), entry.facebook_id() );

	// An entry without a state, such as the answer to a request for details, says nothing about being signed in.
	if ( m_friends.BIsOwnID( tavokID ) && BHas( k_EPersonaFieldStatus ) )
	{
		ZPROF_SCOPE( "CClientJobPersonaState self", ClientDLL );
		record.BOnline() ? m_friends.OnFriendsSignIn() : m_friends.OnFriendsSignOut();
	}

	if ( !m_friends.BShouldRequestFriendData( tavokID, false ) )
		record.SetFlags( k_EFriendFlagInfoRequested, false );
	m_friends.PostPersonaStateCallback( &record );
}

void CPersonaStateReader::ApplyClanRank( CTavokID tavokID, CTavokID tavokIDSource, EClanRank eRank )
{
	AssertAs( BHas( k_EPersonaFieldSource ), "Received clan rank for a user, but no clan ID" );
	AssertOrReturn( tavokIDSource.IsValid() && tavokIDSource.BClanAccount() );
	m_friends.SetFriendClanRank( tavokID, tavokIDSource, eRank );
}

void CPersonaStateReader::ApplyStatus( ClFriend_t &record, const Entry_t &entry ) const
{
	record.SetPersonaState( EPersonaState( entry.persona_state() ) );

	// Without the whole game id, a mod stays as long as its app does.
	FriendGamePlayed_t &game = record.m_game;
	if ( BHas( k_EPersonaFieldGameExtraInfo ) && game.m_gameID != CGameID( entry.gameid() ) )
		Update( record, game.m_gameID, CGameID( entry.gameid() ), k_EPersonaChangeGamePlayed );
	else if ( game.m_gameID.AppID() != entry.game_played_app_id() )
		Update( record, game.m_gameID, CGameID::FromAppID( entry.game_played_app_id() ), k_EPersonaChangeGamePlayed );

	Update( record, record.m_bGameOnConsole, entry.published_instance_id() == k_unConsoleInstance, k_EPersonaChangeGamePlayed );
	Update( record, record.m_sessionState.m_unSessionState, entry.online_session_instances(), k_EPersonaChangeStatus );
	Update( record, record.m_sessionState.m_ubSessionState, uint8( entry.published_instance_id() ), k_EPersonaChangeStatus );
	Update( record, game.m_unGameIP, entry.game_server_ip(), k_EPersonaChangeGameServer );
	Update( record, game.m_usGamePort, uint16( entry.game_server_port() ), k_EPersonaChangeGameServer );
}

void CPersonaStateReader::ApplyGameDetails( ClFriend_t &record, const Entry_t &entry ) const
{
	if ( BHas( k_EPersonaFieldQueryPort ) )
		record.m_game.m_usQueryPort = entry.query_port();
	if ( BHas( k_EPersonaFieldGameExtraInfo ) )
		Update( record, record.m_sGameExtraInfo, Cut( entry.game_name(), k_cchMaxName ), k_EPersonaChangeGamePlayed );
	if ( BHas( k_EPersonaFieldGameData ) )
		Update( record, record.m_game.m_tavokIDLobby, ReadLobby( entry.game_data_blob() ), k_EPersonaChangeGameServer );
}

void CPersonaStateReader::ApplyAvatar( ClFriend_t &record, const AvatarHash_t &hash )
{
	const bool bWasKnown = std::exchange( record.m_bAvatarKnown, true );
	if ( hash == record.m_avatar.m_shaAvatarHash && record.m_avatar.m_iAvatarSmall )
		return;

	if ( record.m_eRelationship == k_EFriendRelationshipFriend || record.m_bIsSelf )
		m_friends.GetAvatars().StoreAvatarHash( record.m_TavokID, hash );
	m_friends.GetAvatars().SetClFriendAvatar( &record, hash );
	m_bInviteMayBeReady |= !bWasKnown;
}

// An entry with an invalid id ends the message.
void OnPersonaState( CUser &user, CProtoBufMsg< CMsgClientPersonaState > &msg )
{
	ZPROF_SCOPE( "CClientJobPersonaState", ClientDLL );
	CPersonaStateReader reader( user, msg.Body().status_flags() );
	for ( const auto &entry : msg.Body().friends() )
	{
		const CTavokID tavokID( entry.friendid() );
		if ( !tavokID.IsValid() )
			return;
		if ( tavokID.BClanAccount() )
			reader.ApplyToClan( tavokID, entry );
		else if ( tavokID.GetEAccountType() == k_EAccountTypeIndividual )
			reader.ApplyToUser( tavokID, entry );
	}
	if ( reader.BInviteMayBeReady() )
	{
		ZPROF_SCOPE( "CClientJobPersonaState callbacks", ClientDLL );
		user.UserFriends().PostOutstandingRequestFriendshipCallbacks();
	}
}

// What has just been posted is announced at once, unless its time has passed. Only events are kept for their start.
void ApplyClanEvents( CUserFriends &friends, CTavokID tavokIDClan, const auto &events, bool bKeep )
{
	for ( const CMsgClientClanState::Event &event : events )
	{
		if ( event.headline().size() > k_cchMaxHeadline )
			return;

		const char *pchHeadline = event.headline().c_str();
		if ( bKeep )
			friends.AddClanEvent( event.gid(), tavokIDClan, event.event_time(), pchHeadline, CGameID( event.game_id() ) );
		if ( event.just_posted() && ( event.event_time() == 0 || event.event_time() > GTavokEngine().GetServerRealTime() ) )
			friends.PostClanEvent( event.gid(), tavokIDClan, event.event_time(), pchHeadline, CGameID( event.game_id() ) );
	}
}

void OnClanState( CUser &user, CProtoBufMsg< CMsgClientClanState > &msg )
{
	const CMsgClientClanState &body = msg.Body();
	CUserFriends &friends = user.UserFriends();
	const CTavokID tavokIDClan( body.tavokid_clan() );
	ClClan_t *pClan = friends.FindOrAddClClan( tavokIDClan );

	ClanInfoChanged_t changed{ tavokIDClan };
	changed.m_bAccountFlagsChanged |= BUpdate( pClan->m_bPublic, bool( body.clan_account_flags() & k_unClanFlagPublic ) );
	changed.m_bAccountFlagsChanged |= BUpdate( pClan->m_bLarge, bool( body.clan_account_flags() & k_unClanFlagLarge ) );

	if ( body.has_name_info() )
	{
		const auto &info = body.name_info();
		if ( info.sha_avatar().size() > sizeof( AvatarHash_t ) )
			return;
		changed.m_bNameChanged = Q_stricmp( info.clan_name().c_str(), pClan->m_sClanName ) != 0;
		if ( changed.m_bNameChanged )
		{
			pClan->m_sClanName = info.clan_name().c_str();
			friends.SetFriendRegValue( tavokIDClan, "name", pClan->m_sClanName );
			friends.SortClClans();
		}
		changed.m_bAvatarChanged = BUpdateClanAvatar( friends, pClan, ToAvatarHash( info.sha_avatar() ) );
	}

	if ( body.has_user_counts() )
	{
		pClan->m_cOnline = body.user_counts().online();
		pClan->m_cChatting = body.user_counts().chatting();
		pClan->m_cInGame = body.user_counts().in_game();
	}

	ApplyClanEvents( friends, tavokIDClan, body.events(), true );
	ApplyClanEvents( friends, tavokIDClan, body.announcements(), false );

	if ( changed.m_bAccountFlagsChanged || changed.m_bNameChanged || changed.m_bAvatarChanged || body.has_user_counts() )
		user.PostCallbackToUI( changed );
	friends.PostOutstandingRequestFriendshipCallbacks();
}

const CMessageJobType s_personaState( "PersonaState", k_EMsgClientPersonaState, OnPersonaState );
const CMessageJobType s_clanState( "ClanState", k_EMsgClientClanState, OnClanState );
const CUICallbackJobType s_userStatusPublished( "CClientJobFriendUserStatusPublished", k_EMsgClientFriendUserStatusPublished,
	[]( const CMsgClientFriendUserStatusPublished &body ) {
		FriendUserStatusPublished_t published{ CTavokID( body.friend_tavokid() ), body.appid() };
		CopyString( published.m_rgchStatus, body.status_text().c_str() );
		return published;
	} );
}  // namespace

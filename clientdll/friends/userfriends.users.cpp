// The records of known users: finding and listing them, reading them, and asking the service for what they lack.

#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/matchmaking/usermatchmaking.h"
#include "clientdll/web/cdncache.h"
#include "common/ids/namechecks.h"
#include "common/messages/msgprotobuf.h"
#include "core1/zprofscope.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// Name, avatar, last logon and logoff, clan tag and linked account.
constexpr uint32 k_unPersonaDetailsRequested = 3154;

constexpr int64 k_cMicroSecDetailsNow = 1000;
constexpr int64 k_cMicroSecDetailsBatch = 5 * k_cMicroSecPerSecond;
constexpr int64 k_cMicroSecUnsubscribeDelay = 60 * k_cMicroSecPerSecond;

// A member of the record, or its type's zero for an unknown user.
template < class T >
T ValueOf( const ClFriend_t *pFriend, T ClFriend_t::*pMember )
{
	return pFriend ? pFriend->*pMember : T();
}

using CPersonaFeedMsg = CProtoBufMsg< CMsgClientSubscribeToPersonaFeed >;

void AddPersonaFeed( CPersonaFeedMsg &msg, CTavokID tavokID, bool bSubscribe )
{
	auto *pFeed = msg.Body().add_persona_feeds();
	pFeed->set_tavokid( tavokID.ToUint64() );
	pFeed->set_subscribe( bSubscribe );
}
}  // namespace

ClFriend_t *CUserFriends::FindClFriend( CTavokID tavokID )
{
	const auto *ppFriend = m_state.m_mapFriends.FindElement( WithDefaultInstance( tavokID ) );
	return ppFriend ? ppFriend->get() : NULL;
}

ClFriend_t *CUserFriends::GetClFriendByTavokID( CTavokID tavokID )
{
	if ( BIsValidUser( tavokID ) )
		return FindClFriend( tavokID );
	ReportInvalidUser( "GetClFriendByTavokID", tavokID );
	return NULL;
}

// A game's mistake is a warning for its developer. Anybody else's is a fault of the client.
void CUserFriends::ReportInvalidUser( const char *pchMethod, CTavokID tavokID )
{
	if ( m_pUser->BIsAPICallFromGame() )
		WarnGame( "TavokAPI called with an invalid tavokID\n" );
	else
		AssertMsg( false, "Bad tavokID %s passed into CUserFriends::%s()\n", tavokID.FormatText(), pchMethod );
}

ClFriend_t *CUserFriends::FindOrCreateClFriend( CTavokID tavokID )
{
	Assert( tavokID.IsValid() && tavokID.BIndividualAccount() );
	if ( ClFriend_t *pFriend = FindClFriend( tavokID ) )
		return pFriend;

	// A new record has no flags, so the list of m_unListedFlags stays right.
	tavokID = WithDefaultInstance( tavokID );
	ClFriend_t *pFriend = new ClFriend_t( this, tavokID );
	m_state.m_mapFriends.FindOrInsert( tavokID ).reset( pFriend );

	const bool bConsoleUser = tavokID.GetEAccountType() == k_EAccountTypeConsoleUser;
	const CTavokID tavokIDSelf = bConsoleUser ? m_pUser->GetConsoleTavokID() : m_pUser->GetTavokID();
	pFriend->m_bIsSelf = tavokID.GetAccountID() == tavokIDSelf.GetAccountID();

	pFriend->m_sPersonaName = GetFriendRegValue( tavokID, "name" );
	BSanitizePersonaName( &pFriend->m_sPersonaName );
	m_avatars.LoadStoredAvatar( pFriend );
	return pFriend;
}

void CUserFriends::ClearFriendsList()
{
	CUtlVector< CTavokID > vecAwaited;
	vecAwaited.AddVectorToTail( ListFriends( k_EFriendFlagInfoRequested ) );

	m_state.m_mapFriends.RemoveAll();
	m_unListedFlags.reset();
	m_state.m_mapClFriendSources.RemoveAll();
	m_state.m_vecClClans.RemoveAll();
	m_state.m_mapClans.RemoveAll();
	m_groups.GetFriendsGroups() = {};

	// The new records ask for their pictures again. When the last download failed, the network may have been down.
	GTavokEngine().GetCDNCache().ForgetFailedImages();
	FindOrCreateClFriend( m_pUser->GetTavokID() );

	// The list can arrive after the rooms have been joined, and says nothing about their members.
	m_chatRooms.AddMembersToSources();

	// Their callers still wait for a callback. The connection may have broken before the service was asked.
	for ( CTavokID tavokID : vecAwaited )
		RequestUserInformation( tavokID, false );
}

void CUserFriends::OnFriendsListApplied()
{
	PostOutstandingRequestFriendshipCallbacks();
	m_state.m_bFriendsListReceived = true;
}

void CUserFriends::PostPersonaStateCallback( ClFriend_t *pFriend )
{
	if ( !pFriend || pFriend->m_unPersonaChangeFlags == 0 )
		return;

	ZPROF_SCOPE( "CUserFriends::PostPersonaStateCallback", ClientDLL );
	const PersonaStateChange_t change{ pFriend->m_TavokID, std::exchange( pFriend->m_unPersonaChangeFlags, 0 ) };
	m_pUser->PostCallbackToAll( change );

	IP2PVoiceSystem *pVoiceSystem = GetVoiceSystem();
	if ( pVoiceSystem && change.m_unChangeFlags & k_EPersonaChangeCameOnline )
		pVoiceSystem->OnUserCameOnline( change.m_tavokID );
	else if ( pVoiceSystem && change.m_unChangeFlags & k_EPersonaChangeWentOffline )
		pVoiceSystem->OnUserGoneOffline( change.m_tavokID );
}

void CUserFriends::SetFriendPersonaName( ClFriend_t *pFriend, const char *pchName )
{
	if ( !*pchName || Q_stricmp( pchName, pFriend->m_sPersonaName ) == 0 )
		return;

	// The service repeats a name as its owner wrote it.
	CUtlString sName = pchName;
	BSanitizePersonaName( &sName );
	if ( Q_stricmp( sName, pFriend->m_sPersonaName ) == 0 )
		return;

	// The names of strangers are not worth the room on disk.
	const bool bOwnAccount = pFriend->m_bIsSelf && pFriend->m_TavokID.GetEAccountType() != k_EAccountTypeConsoleUser;
	if ( pFriend->m_eRelationship == k_EFriendRelationshipFriend || bOwnAccount )
	{
		SetFriendRegValue( pFriend->m_TavokID, "name", pchName );
		AddPersonaNameHistory( pFriend->m_TavokID, pchName );
	}

	pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeName;
	if ( pFriend->m_sPersonaName.IsEmpty() )
		pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeNameFirstKnown;
	pFriend->m_sPersonaName = std::move( sName );
}

const CUtlVector< CTavokID > &CUserFriends::ListFriends( uint32 unFriendFlags )
{
	m_unListedFlags = unFriendFlags;
	m_vecListedFriends.RemoveAll();
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
	{
		if ( pFriend->BHasFlags( unFriendFlags ) && !pFriend->m_bIsSelf )
			m_vecListedFriends.AddToTail( tavokID );
	}
	return m_vecListedFriends;
}

int32 CUserFriends::GetFriendCount( int32 iFriendFlags )
{
	return m_state.m_bFriendsListReceived ? GetListedFriends( iFriendFlags ).Count() : -1;
}

CTavokID CUserFriends::GetFriendByIndex( int32 iFriend, int32 iFriendFlags )
{
	const CUtlVector< CTavokID > &vecFriends = GetListedFriends( iFriendFlags );
	AssertAsOrReturn( vecFriends.IsValidIndex( iFriend ), "Overflowed friends list in GetFriendByIndex() call\n", CTavokID() );
	return vecFriends[iFriend];
}

int CUserFriends::CountOnlineFriends( bool bConsoleOnly )
{
	if ( !m_state.m_bFriendsListReceived )
		return 0;

	int cOnline = 0;
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
	{
		if ( !bConsoleOnly || tavokID.GetEAccountType() == k_EAccountTypeConsoleUser )
			cOnline += pFriend->BHasFlags( k_EFriendFlagFriend ) && pFriend->BOnline() && !pFriend->m_bIsSelf;
	}
	return cOnline;
}

bool CUserFriends::HasFriend( CTavokID tavokID, int32 iFriendFlags )
{
	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	return pFriend && pFriend->BHasFlags( iFriendFlags );
}

EFriendRelationship CUserFriends::GetFriendRelationship( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_eRelationship );
}

EPersonaState CUserFriends::GetFriendPersonaState( CTavokID tavokID )
{
	CUserMatchmaking *pLobbies = m_pUser->GetUserMatchmakingForCurrentApp();
	if ( pLobbies && pLobbies->BIsUserInAnyActiveLobby( tavokID ) )
		return k_EPersonaStateOnline;
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_ePersonaState );
}

const char *CUserFriends::GetFriendPersonaName( CTavokID tavokID )
{
	if ( !tavokID.BIndividualAccount() )
	{
		AssertAs( m_pUser->BIsAPICallFromGame(), "tavokID.BIndividualAccount()" );
		if ( m_pUser->BIsAPICallFromGame() )
			WarnGame( "GetFriendPersonaName() called with an invalid tavokID, returning an empty name\n" );
		return "";
	}
	if ( BIsOwnID( tavokID ) )
		return GetPersonaName();

	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	if ( pFriend && !pFriend->m_sPersonaName.IsEmpty() )
		return pFriend->m_sPersonaName;

	// A lobby tells its members' names before the service has sent their details, and keeps them over a reconnect.
	CUserMatchmaking *pLobbies = m_pUser->GetUserMatchmakingForCurrentApp();
	const char *pchName = pLobbies ? pLobbies->GetActiveLobbyMemberPersonaName( tavokID ) : NULL;
	if ( pchName && *pchName )
		return pchName;
	return pFriend ? "" : k_szUnknownName;
}

uint32 CUserFriends::GetFriendPersonaStateFlags( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_unPersonaStateFlags );
}

bool CUserFriends::GetFriendGamePlayed( CTavokID tavokID, FriendGamePlayed_t *pPlayed )
{
	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	const bool bOnline = pFriend && pFriend->BOnline();
	if ( pPlayed )
		*pPlayed = bOnline ? pFriend->m_game : FriendGamePlayed_t();
	return bOnline && ( pFriend->m_game.m_gameID.IsValid() || !pFriend->m_sGameExtraInfo.IsEmpty() );
}

const char *CUserFriends::GetFriendGamePlayedExtraInfo( CTavokID tavokID )
{
	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	return pFriend ? pFriend->m_sGameExtraInfo.Get() : "";
}

CTavokID CUserFriends::GetFriendGameServer( CTavokID tavokID )
{
	if ( HasFriend( tavokID, k_EFriendFlagOnGameServer ) )
	{
		for ( auto &[tavokIDSource, source] : m_state.m_mapClFriendSources )
		{
			if ( tavokIDSource.BGameServerAccount() && source.Find( tavokID ) )
				return tavokIDSource;
		}
	}
	return BIsOwnID( tavokID ) ? m_pUser->GetRunningGames().GetCurrentGameServerID() : CTavokID();
}

bool CUserFriends::IsFriendGameOnConsole( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_bGameOnConsole );
}

FriendSessionStateInfo_t CUserFriends::GetFriendSessionStateInfo( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_sessionState );
}

// What the user's sessions cannot do. The client only passes these bits to its callers.
uint32 CUserFriends::GetFriendRestrictions( CTavokID tavokID )
{
	constexpr uint32 k_unSessionDesktop = 0x1, k_unSessionWeb = 0x4;
	constexpr uint32 k_unRestrictionsUnknown = 0x1, k_unRestrictionsOfWeb = 0x6C, k_unRestrictionsOfOthers = 0x4C;

	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	if ( !pFriend )
		return k_unRestrictionsUnknown;
	const uint32 unSessions = pFriend->m_sessionState.m_unSessionState;
	if ( unSessions & k_unSessionDesktop )
		return 0;
	return unSessions == k_unSessionWeb ? k_unRestrictionsOfWeb : k_unRestrictionsOfOthers;
}

RTime32 CUserFriends::GetFriendLastLogonTime( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_rtLastLogon );
}

RTime32 CUserFriends::GetFriendLastLogoffTime( CTavokID tavokID )
{
	return ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_rtLastLogoff );
}

const char *CUserFriends::GetFriendFacebookName( CTavokID tavokID )
{
	if ( !tavokID.BIndividualAccount() )
	{
		AssertAs( m_pUser->BIsAPICallFromGame(), "tavokIDFriend.BIndividualAccount()" );
		if ( m_pUser->BIsAPICallFromGame() )
			WarnGame( "GetFriendFacebookName() called with an invalid tavokID, returning an empty name\n" );
		return "";
	}
	if ( BIsOwnID( tavokID ) )
		return m_state.m_sFacebookName;

	const ClFriend_t *pFriend = GetClFriendByTavokID( tavokID );
	return pFriend ? pFriend->m_sFacebookName.Get() : k_szUnknownName;
}

uint64 CUserFriends::GetFriendFacebookID( CTavokID tavokID )
{
	if ( !tavokID.BIndividualAccount() )
	{
		AssertAs( m_pUser->BIsAPICallFromGame(), "tavokIDFriend.BIndividualAccount()" );
		return 0;
	}
	return BIsOwnID( tavokID ) ? m_state.m_ulFacebookID : ValueOf( GetClFriendByTavokID( tavokID ), &ClFriend_t::m_ulFacebookID );
}

void CUserFriends::SetFriendRegValue( CTavokID tavokID, const char *pchKey, const char *pchValue )
{
	if ( pchKey && pchValue )
		m_pUser->SetUserConfigString( k_EUserConfigSectionFriends, FriendConfigKey( tavokID, pchKey ), pchValue );
}

const char *CUserFriends::GetFriendRegValue( CTavokID tavokID, const char *pchKey )
{
	const bool bFound = pchKey &&
		m_pUser->GetUserConfigString(
			k_EUserConfigSectionFriends, FriendConfigKey( tavokID, pchKey ), m_rgchRegValue, sizeof( m_rgchRegValue ) );
	return bFound ? m_rgchRegValue : "";
}

bool CUserFriends::DeleteFriendRegValue( CTavokID tavokID, const char *pchKey )
{
	return pchKey && m_pUser->RemoveUserConfigKey( k_EUserConfigSectionFriends, FriendConfigKey( tavokID, pchKey ) );
}

bool CUserFriends::RequestUserInformation( CTavokID tavokID, bool bRequireNameOnly )
{
	if ( !BIsValidUser( tavokID ) )
		return false;

	if ( !FindClFriend( tavokID ) )
	{
		ClFriend_t *pFriend = FindOrCreateClFriend( tavokID );
		pFriend->SetFlags( k_EFriendFlagInfoRequested, true );
		if ( !pFriend->m_sPersonaName.IsEmpty() )
		{
			pFriend->m_unPersonaChangeFlags |= k_EPersonaChangeNameFirstKnown;
			PostPersonaStateCallback( pFriend );
		}
	}
	if ( !BShouldRequestFriendData( tavokID, bRequireNameOnly ) )
		return false;

	// The request covers only users who have a flag, and a known user may have lost the last one.
	ClFriend_t *pFriend = FindClFriend( tavokID );
	if ( !pFriend->BHasFlags( k_EFriendFlagAll ) )
		pFriend->SetFlags( k_EFriendFlagInfoRequested, true );
	ScheduleRequestFriendsDetails( false );
	return true;
}

bool CUserFriends::BShouldRequestFriendData( CTavokID tavokID, bool bNameOnly )
{
	const ClFriend_t *pFriend = FindClFriend( tavokID );
	if ( !pFriend || pFriend->m_sPersonaName.IsEmpty() )
		return true;
	if ( bNameOnly )
		return false;
	if ( !pFriend->m_bAvatarKnown )
		return true;

	// A friends list shows when an offline user was last seen.
	return !pFriend->BOnline() && pFriend->m_rtLastLogoff == k_RTime32Nil &&
		pFriend->BHasFlags( k_EFriendFlagFriend | k_EFriendFlagClanMember | k_EFriendFlagSuggested );
}

void CUserFriends::ScheduleRequestFriendsDetails( bool bNow )
{
	if ( bNow || !m_FriendsDetailsTimer.BIsScheduled() )
		m_FriendsDetailsTimer.Schedule( bNow ? k_cMicroSecDetailsNow : k_cMicroSecDetailsBatch );
}

void CUserFriends::RequestFriendsDetails()
{
	if ( !m_pUser->BLoggedOn() )
		return;

	CProtoBufMsg< CMsgClientRequestFriendData > msg( k_EMsgClientRequestFriendData );
	msg.Body().set_persona_state_requested( k_unPersonaDetailsRequested );
	auto AddUser = [&]( CTavokID tavokID ) {
		if ( BIsValidUser( tavokID ) && BShouldRequestFriendData( tavokID, false ) )
			msg.Body().add_friends( tavokID.ToUint64() );
	};
	for ( CTavokID tavokID : GetListedFriends( k_EFriendFlagAll ) )
		AddUser( tavokID );
	AddUser( m_pUser->GetTavokID() );

	for ( const ClClan_t *pClan : m_state.m_vecClClans )
	{
		const bool bShown =
			pClan->m_eRelationship == k_EClanRelationshipInvited || pClan->m_eRelationship == k_EClanRelationshipMember;
		const bool bComplete = !pClan->m_sClanName.IsEmpty() && !pClan->m_sClanTag.IsEmpty() && pClan->m_avatar.m_iAvatarSmall;
		if ( bShown && !bComplete )
			msg.Body().add_friends( pClan->m_TavokID.ToUint64() );
	}

	if ( msg.Body().friends_size() > 0 )
		m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

// A subscription is sent at once. Its end waits, because a list that is being scrolled soon wants the same users again.
void CUserFriends::SubscribeToPersonaStateFeed( CTavokID tavokID, bool bSubscribe )
{
	if ( m_state.m_mapPersonaFeedSubscriptions.FindOrDefault( tavokID ) == bSubscribe )
		return;

	m_state.m_mapPersonaFeedSubscriptions.InsertOrOverwrite( tavokID, bSubscribe );
	if ( !bSubscribe )
		m_PersonaFeedTimer.Schedule( k_cMicroSecUnsubscribeDelay );
	else if ( m_state.m_bSignedInToFriends )
	{
		CPersonaFeedMsg msg( k_EMsgClientSubscribeToPersonaFeed );
		AddPersonaFeed( msg, tavokID, true );
		m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
	}
}

void CUserFriends::SendPersonaFeedSubscriptions()
{
	CPersonaFeedMsg msg( k_EMsgClientSubscribeToPersonaFeed );
	for ( const auto &[tavokID, bSubscribed] : m_state.m_mapPersonaFeedSubscriptions )
		AddPersonaFeed( msg, tavokID, bSubscribed );
	if ( msg.Body().persona_feeds_size() > 0 )
		m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

void CUserFriends::SendPendingPersonaFeedUnsubscribes()
{
	if ( !m_pUser->BLoggedOn() )
		return;

	CPersonaFeedMsg msg( k_EMsgClientSubscribeToPersonaFeed );
	auto &mapSubscriptions = m_state.m_mapPersonaFeedSubscriptions;
	for ( int i : mapSubscriptions.Indices() )
	{
		if ( mapSubscriptions.Element( i ) )
			continue;
		AddPersonaFeed( msg, mapSubscriptions.Key( i ), false );
		mapSubscriptions.RemoveAt( i );
	}
	if ( msg.Body().persona_feeds_size() > 0 )
		m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
}

CUtlVector< CTavokID > CUserFriends::GetFriendsInApp( AppId_t nAppID ) const
{
	CUtlVector< CTavokID > vecIDs;
	for ( const auto &[tavokID, pFriend] : m_state.m_mapFriends )
	{
		if ( pFriend->BHasFlags( k_EFriendFlagFriend ) && !pFriend->m_bIsSelf && pFriend->m_game.m_gameID.AppID() == nAppID )
			vecIDs.AddToTail( tavokID );
	}
	return vecIDs;
}

// The component's life, its lookups, the rule of who may set what, and the limit on loaded stats.

#include "clientdll/cm/cminterface.h"
#include "clientdll/gameserver/gameserver.h"
#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/user.h"
#include "clientdll/web/cdncache.h"
#include "common/log/enum_names.h"
#include "core0/system.h"
#include "core1/validate.h"

namespace
{
const CKeyValuesSymbol s_keyPlatformAccess( "platform_access" );

constexpr int32 k_nDenyReasonThatAllowsStore = 11;
// Also taken for a section without "platform_access", so such a stat may be set on each platform.
constexpr int32 k_nAllPlatforms = -1;
constexpr int32 k_nPlatformConsole = 5;  // EPlatformType has no name for it

// "platform_access" has one bit for each platform on which a stat may be set.
bool BAllowedOnPlatform( int32 nPlatformAccess, EOSType eOSType )
{
	if ( nPlatformAccess == k_nAllPlatforms )
		return true;

	// A value of 5 is 1 + 4: Windows and Linux may set the stat, and OSX and the console may not.
	// A platform without a bit is refused here, so only the value -1, tested above, lets it
	// through.
	switch ( GetPlatformFromOS( eOSType ) )
	{
	case k_EPlatformTypeWin32:
	case k_EPlatformTypeWin64:
		return nPlatformAccess & 1;
	case k_EPlatformTypeOSX:
		return nPlatformAccess & 2;
	case k_EPlatformTypeLinux:
		return nPlatformAccess & 4;
	case k_nPlatformConsole:
		return nPlatformAccess & 8;
	default:
		return false;
	}
}

void WarnOfUnknownName( const char *pchAPIName, const char *pchKind, const char *pchName )
{
	// Without an API name, the lookup fails silently.
	if ( pchAPIName )
		WarnGame( "%s() failed, %s %s does not exist - needs to be first configured in the game's stats schema\n", pchAPIName,
			pchKind, NameOrEmpty( pchName ) );
}
}  // namespace

CUserStats::CUserStats( CBaseUser &owner )
	: CUserPart( owner ), m_owner( owner ),
	  m_CallbackServersConnected( owner.GetHTavokUser(), this, &CUserStats::OnServersConnected ),
	  m_CallbackServersDisconnected( owner.GetHTavokUser(), this, &CUserStats::OnServersDisconnected ),
	  m_pCache( std::make_unique< CStatsCache >() ), m_pLockStatsRequest( std::make_unique< CLock >() ),
	  m_pLockCurrentPlayers( std::make_unique< CLock >() )
{
	m_listDownloadedLeaderboardData.AddToTail();
}

CUserStats::~CUserStats()
{
	// This has to happen in the body: the schemas, and the values with them, are destroyed as
	// members right after it.
	for ( const auto &[gameID, pSchema] : m_mapStatsSchema )
		CStatsCache::SaveStatsToDisk( gameID, *pSchema );
	// The cache belongs to the engine and may outlive this object, so no callback into it may stay
	// behind.
	GTavokEngine().GetCDNCache().RemoveCallbacksForObject( this );
	m_pLockStatsRequest->Reset();
	m_pLockCurrentPlayers->Reset();
}

void CUserStats::OnServersDisconnected( TavokServersDisconnected_t * )
{
	m_mapServerStatsRequestResponses.RemoveAll();
}

CGameID CUserStats::OrCallersGame( CGameID gameID )
{
	// The current pipe is the caller's only while the call is handled. RequestGlobalStats, for
	// one, therefore resolves the id before it starts its job, and not inside it.
	return gameID.IsValid() ? gameID : CGameID::FromAppID( GTavokEngine().GetAppIDForCurrentPipe() );
}

CTavokID CUserStats::ToFiledID( CTavokID tavokID ) const
{
	// Only a client user has values under the local id. In a game server's session, and for other
	// players, the id comes back unchanged.
	return tavokID != k_TavokIDLocalUser && m_owner.GetCUser() && tavokID == m_owner.GetTavokID() ? k_TavokIDLocalUser : tavokID;
}

CTavokID CUserStats::ToRealID( CTavokID tavokID ) const
{
	return tavokID == k_TavokIDLocalUser && m_owner.GetCUser() ? m_owner.GetTavokID() : tavokID;
}

ClUserGameStatsSchema *CUserStats::FindSchema( CGameID gameID ) const
{
	const auto *ppSchema = m_mapStatsSchema.FindElement( gameID );
	return ppSchema ? ppSchema->get() : NULL;
}

ClUserGameStats *CUserStats::FindUserGameStats( CGameID gameID, CTavokID tavokID, const char *pchAPIName ) const
{
	const ClUserGameStatsSchema *pSchema = FindSchema( gameID );
	ClUserGameStats *pStats = pSchema ? pSchema->FindUserGameStats( tavokID ) : NULL;
	// The user's own values keep the same filed id when another account logs on, so being found is
	// not enough. Values of account 5 are refused in a session of account 7, but accepted in one
	// whose number is still 0.
	if ( pStats && pStats->BBelongsTo( ToRealID( tavokID ) ) )
		return pStats;

	if ( pchAPIName )
		WarnGame( "%s() failed, stats are not loaded for TavokID %s\n", pchAPIName, tavokID.FormatText() );
	return NULL;
}

ClUserStat *CUserStats::FindStat( CGameID gameID, CTavokID tavokID, const char *pchName, const char *pchAPIName ) const
{
	ClUserGameStats *pStats = FindUserGameStats( gameID, tavokID, pchAPIName );
	if ( !pStats )
		return NULL;

	uint16 nStatID;
	if ( pStats->GetSchema().BGetStatIDByName( pchName, &nStatID ) )
		return pStats->GetStat( nStatID );
	WarnOfUnknownName( pchAPIName, "stat", pchName );
	return NULL;
}

ClUserStat *CUserStats::FindAchievementStat(
	CGameID gameID, CTavokID tavokID, const char *pchName, int32 *pnBit, const char *pchAPIName ) const
{
	ClUserGameStats *pStats = FindUserGameStats( gameID, tavokID, pchAPIName );
	if ( !pStats )
		return NULL;

	uint16 nStatID;
	if ( pStats->GetSchema().BFindAchievement( pchName, &nStatID, pnBit ) )
		return pStats->GetStat( nStatID );
	WarnOfUnknownName( pchAPIName, "achievement", pchName );
	return NULL;
}

// The field is the schema's section of a stat or an achievement. Without a name, a refusal prints no warning.
bool CUserStats::BUserAllowedToSetField( CTavokID tavokID, const KeyValues *pkvField, const char *pchName ) const
{
	// A missing section skips the test of the platform. A refusal at this point prints nothing,
	// with or without a name.
	if ( pkvField &&
		!BAllowedOnPlatform( pkvField->GetInt( s_keyPlatformAccess, k_nAllPlatforms ), m_owner.GetCMInterface().GetOSType() ) )
		return false;

	auto Refuse = [=]( const char *pchReason ) {
		if ( pchName )
			WarnGame( "Operation failed, stat %s %s", pchName, pchReason );
		return false;
	};

	const EStatPermission ePermission = GetStatPermission( pkvField );
	// The rights of the two kinds of user do not overlap: a client user sets only stats with the
	// client permission, and only its own. A game server sets only those with one of the two
	// server permissions, and only for players on its list.
	if ( m_owner.GetCUser() )
	{
		if ( ePermission != k_EStatPermissionClient )
			return Refuse( "can only be set by a game server" );
		// The id must be the filed one, as ToFiledID gives it. The user's own real id would be
		// refused as that of another user.
		return tavokID == k_TavokIDLocalUser || Refuse( "cannot be set by other users" );
	}

	CGameServer *pServer = m_owner.GetCGameServer();
	if ( !pServer )
	{
		AssertMsg( false, "Invalid usertype %s in CUserStats::BUserAllowedToSetField()",
			PchNameFromEAccountType( m_owner.GetTavokID().GetEAccountType() ) );
		return false;
	}

	if ( ePermission != k_EStatPermissionGameServer && ePermission != k_EStatPermissionOfficialGameServer )
		return Refuse( "cannot be set by a game server" );
	ConnectedUserInfo_t player;
	if ( pServer->GetPlayers().BGetUserGameRecord( tavokID, &player ) && player.m_eAuthState != k_EUserAuthStateDenied )
		return true;
	if ( pchName )
		WarnGame( "Game servers can only modify stats on users authorized to play on their server" );
	return false;
}

// A game server may set the stats of a player who waits for the service's verdict, but it may not store them yet.
bool CUserStats::BMayStoreForPlayer( CTavokID tavokID ) const
{
	CGameServer *pServer = m_owner.GetCGameServer();
	ConnectedUserInfo_t player;
	if ( !pServer || !pServer->GetPlayers().BGetUserGameRecord( tavokID, &player ) )
		return false;
	return player.m_eAuthState == k_EUserAuthStateApproved ||
		( player.m_eAuthState == k_EUserAuthStateDenied && player.m_eDenyReason == k_nDenyReasonThatAllowsStore );
}

// Several game servers may share a base folder, so their files are named by the game port.
CTavokID CUserStats::GetAccountOfCombinedFile() const
{
	CTavokID tavokID = m_owner.GetTavokID();
	// Only the account number gives way to the port; the rest of the id stays the server's own.
	if ( const CGameServer *pServer = m_owner.GetCGameServer() )
		tavokID.SetAccountID( pServer->GetGamePort() );
	return tavokID;
}

int CUserStats::CountLoadedUserGameStats() const
{
	int cLoaded = 0;
	// A user with values in two games counts twice, since the limit is on sets of values and not
	// on users.
	for ( const auto &[gameID, pSchema] : m_mapStatsSchema )
		cLoaded += pSchema->GetUsers().Count();
	return cLoaded;
}

// Values stay, also beyond the limit, if they were just fetched, or are the user's own of a running game, or hold changes
// that the service has not confirmed.
void CUserStats::EnforceMaxStatsLoaded( const ClUserGameStatsSchema *pKeepSchema, const ClUserGameStats *pKeepStats )
{
	// 0 means no limit.
	if ( m_cMaxStatsLoaded == 0 )
		return;

	CUser *pUser = m_owner.GetCUser();
	// Each round searches all games again and unloads one set, so the total need not be counted
	// anew: 12 sets and a limit of 10 take two rounds.
	for ( uint32 cLoaded = CountLoadedUserGameStats(); cLoaded > m_cMaxStatsLoaded; cLoaded-- )
	{
		CachedResponsesKey_t oldest;
		const ClUserGameStats *pOldest = NULL;
		for ( int iGame : m_mapStatsSchema.Slots() )
		{
			const CGameID gameID = m_mapStatsSchema.Key( iGame );
			const ClUserGameStatsSchema *pSchema = m_mapStatsSchema.Element( iGame ).get();
			const ClUserGameStatsSchema::UserMap_t &mapUsers = pSchema->GetUsers();
			// UnloadUserGameStats frees a schema together with its last set of values. This schema
			// has to stay, so its last set must stay too.
			if ( pSchema == pKeepSchema && mapUsers.Count() == 1 )
				continue;

			for ( int iUser : mapUsers.Slots() )
			{
				const ClUserGameStats *pStats = mapUsers.Element( iUser ).get();
				if ( pOldest && pStats->m_stLastAccess >= pOldest->m_stLastAccess )
					continue;
				const bool bOwnOfRunningGame =
					mapUsers.Key( iUser ) == k_TavokIDLocalUser && pUser && pUser->BIsGameRunning( gameID );
				if ( pStats == pKeepStats || bOwnOfRunningGame || pStats->m_bPendingChanges || pStats->BHasLocalChanges() )
					continue;
				oldest = { mapUsers.Key( iUser ), gameID };
				pOldest = pStats;
			}
		}
		// All that is left has to stay, so the total remains above the limit.
		if ( !pOldest )
			return;
		UnloadUserGameStats( oldest.m_gameID, oldest.m_tavokID );
	}
}

void CUserStats::UnloadUserGameStats( CGameID gameID, CTavokID tavokID )
{
	ClUserGameStatsSchema *pSchema = FindSchema( gameID );
	// Call this only for values that are loaded. Their account is read before the removal, which
	// destroys them. The app is told this account, because the id that they are filed under may be
	// the local one.
	const UserStatsEvicted_t evicted{ pSchema->FindUserGameStats( tavokID )->GetAccount() };
	pSchema->RemoveUserGameStats( tavokID );
	// The schema goes with its last user, so pSchema must not be used after this.
	if ( pSchema->GetUsers().IsEmpty() )
		m_mapStatsSchema.Remove( gameID );
	m_mapServerStatsRequestResponses.Remove( CachedResponsesKey_t{ tavokID, gameID } );
	m_owner.PostCallbackToApp( gameID.AppID(), evicted );
}

void CUserStats::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUserStats", this, pchName );
	ValidateOwned( m_mapIconReadyCallbacks, m_mapAchievementStoreCallbacks, m_mapStatsSchema );
	for ( auto &[gameID, pSchema] : m_mapStatsSchema )
		ValidateOwned( pSchema );
	ValidateOwned( m_listDownloadedLeaderboardData, m_mapLeaderboards, m_mapCurrentPlayers, m_mapServerStatsRequestResponses );
	validator.ClaimMemory( m_pCache.get() );
	validator.ClaimMemory( m_pLockStatsRequest.get() );
	validator.ClaimMemory( m_pLockCurrentPlayers.get() );
}

// The job that fetches one user's stats for one game: from the disk, then from the service, then merged.

#include "clientdll/cm/cminterface.h"
#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/noreply.h"
#include "common/messages/msgprotobuf.h"
#include "core1/utlbuffer.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecReplyTimeout = 100;

// The service's reply about a user is reused for this long.
constexpr int64 k_cMicroSecResponseFresh = 10'000'000;

void ApplyValues( ClUserGameStats &stats, const CMsgClientGetUserStatsResponse &reply, CGameID gameID )
{
	stats.m_unCRC = reply.crc_stats();
	for ( const auto &entry : reply.stats() )
	{
		const uint16 nStatID = entry.stat_id();
		ClUserStat *pStat = stats.GetStat( nStatID );
		if ( !pStat || pStat->GetType() == k_ETavokUserStatTypeINVALID )
		{
			AssertMsg( false, "Unexpected StatID %hu for GameID %llu", nStatID, gameID.ToUint64() );
			continue;
		}
		pStat->SetConfirmedValue( entry.stat_value() );
		pStat->FillInUnknownUnlockTimes();
	}
}

void ApplyUnlockTimes( ClUserGameStats &stats, const CMsgClientGetUserStatsResponse &reply, CGameID gameID )
{
	for ( const auto &block : reply.achievement_blocks() )
	{
		const uint16 nStatID = block.achievement_id();
		if ( block.unlock_time_size() != k_cBitsPerStat )
		{
			AssertMsg( false, "Incorrect number of unlock times for achievement [%d]", nStatID );
			return;
		}

		ClUserStat *pStat = stats.GetStat( nStatID );
		if ( !pStat )
		{
			AssertMsg( false, "Got bad achievement times for StatID %hu for GameID %llu", nStatID, gameID.ToUint64() );
		}
		else if ( !BIsAchievementStatType( pStat->GetType() ) )
		{
			AssertMsg( false, "Got bad achievement times for StatID %hu for GameID %llu, The Stat's type is actually %d", nStatID,
				gameID.ToUint64(), pStat->GetType() );
		}
		else
		{
			AchievementUnlockTimes_t times;
			std::ranges::copy( block.unlock_time(), times.begin() );
			pStat->SetServiceUnlockTimes( times );
		}
	}
}
}  // namespace

// The job holds the request lock from start to end. Only this job replaces or unloads schemas and values, so its pointers to
// them stay valid while it waits.
class CUserStats::CAPIJobRequestUserStats final : public CBaseAPIJob
{
public:
	CAPIJobRequestUserStats( CUserStats &stats, CTavokID tavokID, CGameID gameID, bool bExplicitGame, bool bPostAPIResult )
		: CBaseAPIJob( &stats.m_owner, "CAPIJobRequestUserStats" ), m_stats( stats ), m_tavokID( tavokID ),
		  m_gameID( OrCallersGame( gameID ) ), m_bExplicitGame( bExplicitGame ), m_bPostAPIResult( bPostAPIResult ),
		  m_bLocalUser( tavokID == k_TavokIDLocalUser && stats.m_owner.GetCUser() )
	{}

	std::optional< uint32 > m_unCRCRefused;  // if a store has led to this request: the checksum that was out of date

private:
	bool BYieldingRunAPIJob() override;
	EResult YieldingRequest();
	EResult YieldingFetch();
	void YieldingLoadSchema();
	void YieldingLoadOwnValues();
	EResult YieldingAskService();
	EResult YieldingTakeReply( const CMsgClientGetUserStatsResponse &reply );
	bool BTakeSchema( const std::string &strSchema );
	void YieldingMerge();
	void EvaluateAllProgress();
	void PostResult( EResult eResult );

	CUserStats &m_stats;
	const CTavokID m_tavokID;  // as it is filed
	const CGameID m_gameID;
	const bool m_bExplicitGame;  // the caller has named the game
	const bool m_bPostAPIResult;
	const bool m_bLocalUser;

	CTavokID m_tavokIDAccount;  // the real id
	ClUserGameStatsSchema *m_pSchema = NULL;
	bool m_bSchemaUpdated = false;
	ClUserGameStats *m_pFiled = NULL;               // the values that the schema holds for the account
	std::unique_ptr< ClUserGameStats > m_pFetched;  // new values, unless the filed ones are up to date

	CProtoBufMsg< CMsgClientGetUserStats > m_msgRequest{ k_EMsgClientGetUserStats };
	CProtoBufMsg< CMsgClientGetUserStatsResponse > m_msgReply;
};

bool CUserStats::CAPIJobRequestUserStats::BYieldingRunAPIJob()
{
	if ( !BYieldingAcquireLock( m_stats.m_pLockStatsRequest.get() ) )
	{
		PostResult( k_EResultFail );
		return false;
	}
	if ( !m_bLocalUser && !m_tavokID.IsValid() )
	{
		WarnGame( "Bad TavokID passed to RequestUserStats(). You can only request stats for individuals" );
		PostResult( k_EResultInvalidParameter );
		return true;
	}

	// If another account has logged on meanwhile, the game needs that account's values.
	EResult eResult;
	do
		eResult = YieldingRequest();
	while ( m_tavokIDAccount.GetAccountID() != m_stats.ToRealID( m_tavokID ).GetAccountID() );

	const bool bUnreachable = eResult == k_EResultTimeout || eResult == k_EResultNotLoggedOn || eResult == k_EResultNoConnection;
	PostResult( bUnreachable && m_pFiled ? k_EResultOK : eResult );
	return true;
}

EResult CUserStats::CAPIJobRequestUserStats::YieldingRequest()
{
	// The account may be unknown until the service accepts its password.
	if ( m_bLocalUser && !m_stats.ToRealID( m_tavokID ).IsValid() &&
		m_pBaseUser->GetCMInterface().GetSessionState() > k_ESessionStateHeldBack )
		std::ignore = BYieldingWaitForUserLoggedOn( m_pBaseUser, k_EConnectionPriorityMedium, k_cSecReplyTimeout );

	m_tavokIDAccount = m_stats.ToRealID( m_tavokID );
	m_bSchemaUpdated = false;
	const EResult eResult = YieldingFetch();

	const bool bSameAccount = m_tavokIDAccount == m_stats.ToRealID( m_tavokID );
	const bool bAnswered = eResult != k_EResultNoConnection && eResult != k_EResultTimeout;
	if ( bSameAccount && bAnswered && !m_stats.FindServerStatsRequestResponse( m_tavokID, m_gameID ) )
		m_stats.m_mapServerStatsRequestResponses.InsertOrOverwrite( { m_tavokID, m_gameID }, { eResult, CSTime() } );

	if ( m_pSchema )
		YieldingMerge();
	return eResult;
}

EResult CUserStats::CAPIJobRequestUserStats::YieldingFetch()
{
	YieldingLoadSchema();
	m_pFiled = m_pSchema ? m_pSchema->FindUserGameStats( m_tavokID ) : NULL;
	if ( m_pSchema && m_bLocalUser )
		YieldingLoadOwnValues();

	if ( GTavokEngine().GetOfflineMode() || !m_tavokIDAccount.IsValid() )
	{
		if ( !m_pSchema )
			Msg( "CAPIJobRequestUserStats - No Connection & no schema\n" );
		else if ( !m_pFiled )
			m_pFetched = std::make_unique< ClUserGameStats >( *m_pSchema, m_tavokIDAccount );
		return k_EResultNoConnection;
	}

	// A game that asks for its own stats always gets fresh ones.
	if ( !m_bLocalUser || m_bExplicitGame )
	{
		if ( std::optional< EResult > eCached = m_stats.FindServerStatsRequestResponse( m_tavokID, m_gameID ) )
			return *eCached;
	}
	return YieldingAskService();
}

void CUserStats::CAPIJobRequestUserStats::YieldingLoadSchema()
{
	m_pSchema = m_stats.FindSchema( m_gameID );
	if ( m_pSchema )
		return;

	if ( auto pSchema = m_stats.m_pCache->YieldingLoadStatsFromDisk( m_gameID, m_stats.GetAccountOfCombinedFile() ) )
	{
		m_pSchema = pSchema.get();
		m_stats.m_mapStatsSchema.Insert( m_gameID, std::move( pSchema ) );
	}
}

void CUserStats::CAPIJobRequestUserStats::YieldingLoadOwnValues()
{
	// The values of the account that was logged on before go back to their file. They must never be merged with this one's.
	if ( m_pFiled && !m_pFiled->BBelongsTo( m_tavokIDAccount ) )
	{
		m_stats.m_pCache->YieldingSaveStatsToDisk( m_gameID, *m_pSchema, false );
		m_pSchema->RemoveUserGameStats( k_TavokIDLocalUser );
		m_stats.m_mapServerStatsRequestResponses.Remove( CachedResponsesKey_t{ m_tavokID, m_gameID } );
		m_pFiled = NULL;
	}
	if ( !m_pFiled )
		m_pFiled = m_stats.m_pCache->YieldingLoadUserGameStatsFromDisk( m_gameID, *m_pSchema, m_tavokIDAccount );
}

EResult CUserStats::CAPIJobRequestUserStats::YieldingAskService()
{
	// The request may have been sent before, in the session of another account.
	m_msgRequest.SetSessionID( 0 );
	m_msgRequest.SetTavokID( CTavokID() );

	CMsgClientGetUserStats &request = m_msgRequest.Body();
	request.set_game_id( m_gameID.ToUint64() );
	request.set_tavok_id_for_user( m_tavokIDAccount.ToUint64() );
	request.set_schema_local_version( m_pSchema ? m_pSchema->GetVersion() : -1 );
	request.set_crc_stats( m_pFiled ? m_pFiled->m_unCRC : 0 );
	if ( !BYieldingSendProtoBufMsgAndWaitForResponse(
			 m_msgRequest, k_EConnectionPriorityMedium, k_cSecReplyTimeout, &m_msgReply, k_EMsgClientGetUserStatsResponse ) )
	{
		// The game hears of no failure, so the user must be able to play on.
		if ( m_bLocalUser && m_pSchema && !m_pFiled )
			m_pFetched = std::make_unique< ClUserGameStats >( *m_pSchema, m_tavokIDAccount );
		return ResultWithoutReply( *m_pBaseUser );
	}

	const auto eResult = EResult( m_msgReply.Body().eresult() );
	if ( eResult == k_EResultOK )
		return YieldingTakeReply( m_msgReply.Body() );
	Msg( "CAPIJobRequestUserStats - Server response failed %d\n", eResult );
	return eResult;
}

EResult CUserStats::CAPIJobRequestUserStats::YieldingTakeReply( const CMsgClientGetUserStatsResponse &reply )
{
	if ( !m_pSchema && !reply.has_schema() )
	{
		AssertAs( false, "m_pSchema != NULL || clientMsg.Body().has_schema()" );
		Msg( "CAPIJobRequestUserStats - Missing schema in server response\n" );
		return k_EResultFail;
	}

	const bool bHadSchema = m_pSchema != NULL;
	if ( reply.has_schema() && !BTakeSchema( reply.schema() ) )
	{
		Msg( "CAPIJobRequestUserStats - Failed to init schema from server response\n" );
		return k_EResultFail;
	}

	// The schema's file may be lost while the values' file, with changes that exist nowhere else, is still there.
	if ( !bHadSchema && m_bLocalUser )
		YieldingLoadOwnValues();

	if ( !m_pFiled || reply.stats_size() != 0 || reply.crc_stats() != m_pFiled->m_unCRC )
	{
		m_pFetched = std::make_unique< ClUserGameStats >( *m_pSchema, m_tavokIDAccount );
		ApplyValues( *m_pFetched, reply, m_gameID );
	}
	ApplyUnlockTimes( m_pFetched ? *m_pFetched : *m_pFiled, reply, m_gameID );
	return k_EResultOK;
}

bool CUserStats::CAPIJobRequestUserStats::BTakeSchema( const std::string &strSchema )
{
	auto pNewSchema = m_pSchema ? nullptr : std::make_unique< ClUserGameStatsSchema >();
	CUtlBuffer buf( strSchema.data(), strSchema.size(), CUtlBuffer::READ_ONLY );
	if ( !( m_pSchema ? m_pSchema : pNewSchema.get() )->InitFromBuffer( buf, false ) )
		return false;

	if ( pNewSchema )
	{
		m_pSchema = pNewSchema.get();
		m_stats.m_mapStatsSchema.Insert( m_gameID, std::move( pNewSchema ) );
	}
	m_bSchemaUpdated = true;
	return true;
}

// Files the fetched values, and saves or stores what has come of it.
void CUserStats::CAPIJobRequestUserStats::YieldingMerge()
{
	const bool bOwnValuesFetched = m_bLocalUser && m_pFetched;
	const bool bHadLocalChanges = bOwnValuesFetched && m_pFiled && m_pFiled->BHasLocalChanges();
	if ( m_pFiled && m_pFetched &&
		( m_bLocalUser ? m_pFiled->BReconcileWith( *m_pFetched ) : m_pFiled->BTakeValuesAround( *m_pFetched ) ) )
		m_pFetched.reset();
	m_pSchema->SetUserGameStats( m_tavokID, std::move( m_pFetched ) );
	m_pFiled = m_pSchema->FindUserGameStats( m_tavokID );

	m_stats.EnforceMaxStatsLoaded( m_pSchema, m_pFiled );
	if ( m_pFiled )
		EvaluateAllProgress();

	// Saving comes first, so that the game hears of this request before it hears of the store.
	const bool bStore = bHadLocalChanges || ( m_pFiled && m_pFiled->m_bPendingChanges );
	if ( m_bSchemaUpdated || bOwnValuesFetched )
		m_stats.m_pCache->YieldingSaveStatsToDisk( m_gameID, *m_pSchema, m_bSchemaUpdated );

	// A refused store goes out again at once, unless the service would refuse it again: that would never end.
	const bool bSendAgain = m_unCRCRefused && m_pFiled && m_unCRCRefused != m_pFiled->m_unCRC;
	if ( bStore && m_bLocalUser )
		m_stats.StartStoreStatsJob( k_TavokIDLocalUser, m_gameID, bSendAgain, false );
	else if ( bStore && bSendAgain )
		m_stats.ResumeStore( m_gameID, *m_pFiled );
}

// A new schema or a merge may have brought a stat to the goal of an achievement.
void CUserStats::CAPIJobRequestUserStats::EvaluateAllProgress()
{
	int nStatIDDone = -1;
	for ( const auto &[nStatID, ref] : m_pSchema->GetProgressRefs() )
	{
		if ( std::exchange( nStatIDDone, nStatID ) == nStatID )
			continue;
		ClUserStat *pStat = m_pFiled->GetStat( nStatID );
		Assert( pStat );
		if ( pStat && m_stats.BUserAllowedToSetField( m_tavokID, pStat->GetKV(), NULL ) )
			pStat->EvaluateProgressAchievements();
	}
}

void CUserStats::CAPIJobRequestUserStats::PostResult( EResult eResult )
{
	auto Post = [this]( const CTavokCallback &result ) {
		if ( m_bPostAPIResult )
			PostAPIResult( result );
		m_pBaseUser->PostCallbackToPipe( GetHTavokPipe(), result );
	};

	if ( m_pBaseUser->GetCGameServer() )
		Post( GameServerStatsFetched_t{ eResult, m_tavokID } );
	else
		Post( UserStatsFetched_t{ m_gameID.ToUint64(), eResult, m_stats.ToRealID( m_tavokID ) } );
}

bool CUserStats::RequestCurrentStats( CGameID gameID )
{
	m_owner.StartAPIJob( new CAPIJobRequestUserStats( *this, k_TavokIDLocalUser, gameID, gameID.IsValid(), false ) );
	return true;
}

TavokAPICall_t CUserStats::RequestUserStats( CTavokID tavokID, CGameID gameID )
{
	return m_owner.StartAPIJob( new CAPIJobRequestUserStats( *this, ToFiledID( tavokID ), gameID, gameID.IsValid(), true ) );
}

// Requests the stats again after the service has refused a store because it has newer values.
void CUserStats::StartRefetch( CTavokID tavokID, CGameID gameID, uint32 unCRCRefused, const CBaseAPIJob &jobStore )
{
	// The answer that the cache holds is the one that has just proved out of date.
	m_mapServerStatsRequestResponses.Remove( CachedResponsesKey_t{ tavokID, gameID } );

	const bool bPostAPIResult = m_owner.GetCGameServer() && jobStore.GetHTavokPipe() != k_hTavokPipeInvalid;
	auto *pJob = new CAPIJobRequestUserStats( *this, tavokID, gameID, false, bPostAPIResult );
	pJob->SetHTavokPipe( jobStore.GetHTavokPipe() );
	pJob->SetAppID( jobStore.GetAppID() );
	pJob->m_unCRCRefused = unCRCRefused;
	pJob->StartJob();
}

// If the request for the user's own stats has failed, for example because the game has none, the result is reused until the
// connection ends.
std::optional< EResult > CUserStats::FindServerStatsRequestResponse( CTavokID tavokID, CGameID gameID ) const
{
	const CachedResponsesValue_t *pCached =
		m_mapServerStatsRequestResponses.FindElement( CachedResponsesKey_t{ tavokID, gameID } );
	if ( !pCached )
		return std::nullopt;
	const bool bLasting = tavokID == k_TavokIDLocalUser && pCached->m_eResult != k_EResultOK;
	if ( !bLasting && pCached->m_stRecorded.GetMicroSecsPassed() > k_cMicroSecResponseFresh )
		return std::nullopt;
	return pCached->m_eResult;
}

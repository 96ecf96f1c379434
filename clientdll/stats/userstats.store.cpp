// Sending a user's changes to the service, and taking over the changes that the service sends.

#include "clientdll/cm/cminterface.h"
#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/base/messagejob.h"
#include "clientdll/user/base/noreply.h"
#include "common/jobs/jobmgr.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecLogonTimeout = 10;
constexpr uint32 k_cSecReplyTimeout = 20;

// Games may store in every frame. Unless an achievement has changed, at most one store in this time is sent.
constexpr int64 k_cMicroSecBetweenStores = 300'000'000;
constexpr uint32 k_cMicroSecBetweenSaves = 1'000'000;

bool BHasChangedAchievement( const ClUserGameStats &stats )
{
	for ( const auto &[nStatID, pStat] : stats.GetRecords() )
	{
		if ( pStat->GetState() == k_EStatStateDirty && BIsAchievementStatType( pStat->GetType() ) )
			return true;
	}
	return false;
}

// The record for a value that the service has sent. Asserts and returns NULL if the schema has no use for it.
ClUserStat *GetStatForService( ClUserGameStats &stats, uint16 nStatID )
{
	ClUserStat *pStat = stats.GetStat( nStatID );
	AssertAsOrReturn( pStat, "Unexpected StatID", NULL );
	AssertAsOrReturn(
		BIsNumericStatType( pStat->GetType() ) || BIsAchievementStatType( pStat->GetType() ), "Invalid Stat type", NULL );
	return pStat;
}

template < class TJob >
TJob *FindJob( JobID_t jobID )
{
	return static_cast< TJob * >( GTavokEngine().GetJobMgr().FindJob( jobID ) );
}

const CMessageJobType s_statsUpdated(
	"CClientJobStatsUpdated", k_EMsgClientStatsUpdated, []( CBaseUser &user, CProtoBufMsg< CMsgClientStatsUpdated > &msg ) {
		AssertAsOrReturn( user.GetCUser() || user.GetCGameServer(), "m_pBaseUser->GetPUser() || m_pBaseUser->GetPGameServer()" );
		user.UserStats()->YieldingOnStatsUpdated( msg.Body() );
	} );
}  // namespace

// If a store is not sent at once, the game is still told that it has succeeded. So this job saves the changes on the disk,
// where they survive a kill of the process. It writes the file at most once a second, with the changes of all stores until
// then.
class CUserStats::CClientJobSaveStats final : public CBaseClientJob
{
public:
	static void Request( CUserStats &stats, CGameID gameID, ClUserGameStats &values )
	{
		if ( auto *pRunning = FindJob< CClientJobSaveStats >( values.m_jobIDSave ) )
		{
			pRunning->m_bRequested = true;
			return;
		}
		auto *pJob = new CClientJobSaveStats( stats, gameID );
		values.m_jobIDSave = pJob->GetJobID();
		pJob->StartJob();
	}

private:
	CClientJobSaveStats( CUserStats &stats, CGameID gameID )
		: CBaseClientJob( &stats.m_owner, "CClientJobSaveStats" ), m_stats( stats ), m_gameID( gameID )
	{}

	bool BYieldingRunClientJob() override
	{
		while ( std::exchange( m_bRequested, false ) )
		{
			m_stats.YieldingSaveOwnValues( m_gameID );
			BYieldingSleepForTime( k_cMicroSecBetweenSaves );
		}
		return true;
	}

	CUserStats &m_stats;
	const CGameID m_gameID;
	bool m_bRequested = true;
};

// Sends a user's changed stats to the service. There is at most one such job for each set of values. If the game calls
// StoreStats while the job runs, the job sends the new changes afterwards.
class CUserStats::CAPIJobStoreUserStats final : public CBaseAPIJob
{
public:
	CAPIJobStoreUserStats( CUserStats &stats, CTavokID tavokID, CGameID gameID, bool bForce, bool bExplicitReset )
		: CBaseAPIJob( &stats.m_owner, "CAPIJobStoreUserStats" ), m_stats( stats ), m_tavokID( stats.ToFiledID( tavokID ) ),
		  m_tavokIDAccount( stats.ToRealID( tavokID ) ), m_gameID( OrCallersGame( gameID ) ), m_bForce( bForce ),
		  m_bExplicitReset( bExplicitReset )
	{
		m_msgRequest.Body().set_game_id( m_gameID.ToUint64() );
		m_msgRequest.Body().set_settee_tavok_id( m_tavokIDAccount.ToUint64() );
	}

	// Returns std::nullopt if there is something to send; the job must then run. Otherwise posts the result and returns it.
	std::optional< EResult > DecideStart();

	// In place of DecideStart, for changes that an earlier store was allowed to send. Reports nothing.
	void Resume( ClUserGameStats &values )
	{
		m_bStartDecided = true;
		m_bPostResults = false;
		values.m_jobIDStore = GetJobID();
		StartJob();
	}

	// The session writes its id into each message that it sends.
	bool BAwaitsReply() const { return m_msgRequest.GetSessionID() != 0; }

private:
	struct UnlockedBits_t
	{
		uint16 m_nStatID;
		uint32 m_unBits;
	};

	bool BYieldingRunAPIJob() override;
	std::optional< EResult > Decide();
	bool BYieldingRunPass();
	void CollectChanges( ClUserGameStats &stats );
	void AnnounceUnlocked();
	bool BYieldingSend();
	bool BYieldingTakeReply( const CMsgClientStoreUserStatsResponse &reply );
	void PostResults( EResult eResult );

	// Returns whether the session is still that of the values' account. FindValues returns NULL if not.
	bool BIsAccountsSession() const { return BIsSessionOf( m_stats.ToRealID( m_tavokID ), m_tavokIDAccount ); }
	ClUserGameStats *FindValues() const { return BIsAccountsSession() ? m_stats.FindUserGameStats( m_gameID, m_tavokID ) : NULL; }

	CUserStats &m_stats;
	const CTavokID m_tavokID;         // as it is filed
	const CTavokID m_tavokIDAccount;  // the real id
	const CGameID m_gameID;
	const bool m_bForce;
	bool m_bExplicitReset;

	bool m_bStartDecided = false;
	bool m_bStoreAgain = false;
	bool m_bPostResults = true;                  // only the first pass reports
	CUtlVector< UnlockedBits_t > m_vecUnlocked;  // in this pass

	CProtoBufMsg< CMsgClientStoreUserStats2 > m_msgRequest{ k_EMsgClientStoreUserStats2 };
	CProtoBufMsg< CMsgClientStoreUserStatsResponse > m_msgReply;
};

std::optional< EResult > CUserStats::CAPIJobStoreUserStats::DecideStart()
{
	m_bStartDecided = true;
	const std::optional< EResult > eResult = Decide();
	if ( eResult )
		PostResults( *eResult );
	return eResult;
}

std::optional< EResult > CUserStats::CAPIJobStoreUserStats::Decide()
{
	if ( m_pBaseUser->GetCUser() && m_tavokID != k_TavokIDLocalUser )
		return k_EResultAccessDenied;
	ClUserGameStats *pStats = FindValues();
	if ( !pStats )
		return k_EResultNoMatch;
	if ( !m_pBaseUser->GetCUser() && !m_stats.BMayStoreForPlayer( m_tavokID ) )
	{
		WarnGame( "Could not set stats for user %s. User was not verified as playing on the server", m_tavokID.FormatText() );
		return k_EResultAccessDenied;
	}
	if ( !pStats->BHasLocalChanges() )
		return k_EResultOK;

	const bool bThrottled = !m_bForce && !BHasChangedAchievement( *pStats ) && pStats->m_stLastStore != CSTime( 0 ) &&
		pStats->m_stLastStore.GetMicroSecsPassed() <= k_cMicroSecBetweenStores;
	auto *pInFlight = FindJob< CAPIJobStoreUserStats >( pStats->m_jobIDStore );
	if ( !bThrottled && !pInFlight )
	{
		pStats->m_bPendingChanges = true;
		pStats->m_jobIDStore = GetJobID();
		return std::nullopt;
	}

	if ( !bThrottled )
	{
		pInFlight->m_bStoreAgain = true;
		pInFlight->m_bExplicitReset |= m_bExplicitReset;
	}
	if ( m_tavokID == k_TavokIDLocalUser )
		CClientJobSaveStats::Request( m_stats, m_gameID, *pStats );
	else
		pStats->m_bPendingChanges = true;  // a request for the player's stats keeps the changes
	return k_EResultOK;
}

bool CUserStats::CAPIJobStoreUserStats::BYieldingRunAPIJob()
{
	if ( !m_bStartDecided && DecideStart() )
		return true;

	do
	{
		m_bStoreAgain = false;
		if ( !BYieldingRunPass() )
			return false;
		m_bPostResults = false;
	} while ( m_bStoreAgain );
	return true;
}

// Returns false if no further pass may follow. Changes that the service has not confirmed stay pending, for a later store.
bool CUserStats::CAPIJobStoreUserStats::BYieldingRunPass()
{
	CMsgClientStoreUserStats2 &request = m_msgRequest.Body();
	request.set_explicit_reset( std::exchange( m_bExplicitReset, false ) );
	ClUserGameStats *pStats = FindValues();
	if ( !pStats )
	{
		AssertAs( !BIsAccountsSession(), "pStats" );
		if ( m_pBaseUser->GetCGameServer() )
			PostResults( k_EResultFail );
		return false;
	}

	CollectChanges( *pStats );
	if ( request.stats_size() != 0 )
	{
		request.set_crc_stats( pStats->m_unCRC );
		m_stats.YieldingSaveOwnValues( m_gameID );
		AnnounceUnlocked();
	}
	if ( request.stats_size() == 0 || !m_tavokIDAccount.IsValid() )
	{
		PostResults( k_EResultOK );
		return true;
	}

	const bool bReplied = BYieldingSend() && BYieldingWaitForReply( &m_msgReply, k_EMsgClientStoreUserStatsResponse );

	// A further pass may go out in another session, where an anonymous game server has another id.
	m_msgRequest.SetSessionID( 0 );
	m_msgRequest.SetTavokID( CTavokID() );
	if ( !bReplied )
	{
		PostResults( ResultWithoutReply( *m_pBaseUser ) );
		return false;
	}
	return BYieldingTakeReply( m_msgReply.Body() );
}

// The entries of earlier passes stay in the message, and are sent again ahead of the new ones.
void CUserStats::CAPIJobStoreUserStats::CollectChanges( ClUserGameStats &stats )
{
	m_vecUnlocked.RemoveAll();
	for ( const auto &[nStatID, pStat] : stats.GetRecords() )
	{
		if ( pStat->GetState() == k_EStatStateClean )
			continue;
		auto *pEntry = m_msgRequest.Body().add_stats();
		pEntry->set_stat_id( nStatID );
		pEntry->set_stat_value( pStat->GetValue< uint32 >() );
		if ( const uint32 unUnlocked = pStat->MarkPending() )
			m_vecUnlocked.AddToTail( { pStat->GetID(), unUnlocked } );
	}
	stats.m_bPendingChanges = stats.BHasLocalChanges();
}

// During the save, a request may have replaced the values or the schema.
void CUserStats::CAPIJobStoreUserStats::AnnounceUnlocked()
{
	for ( const UnlockedBits_t &unlocked : m_vecUnlocked )
	{
		ClUserGameStats *pStats = FindValues();
		const ClUserStat *pStat = pStats ? pStats->GetStat( unlocked.m_nStatID ) : NULL;
		if ( pStat && BIsAchievementStatType( pStat->GetType() ) )
			m_stats.AnnounceUnlockedAchievements( m_gameID, *pStat, unlocked.m_unBits );
	}
}

// The logon that ends the wait may be another account's. That session must not carry this account's values.
bool CUserStats::CAPIJobStoreUserStats::BYieldingSend()
{
	if ( !BYieldingWaitForUserLoggedOn( m_pBaseUser, k_EConnectionPriorityMedium, k_cSecLogonTimeout ) || !BIsAccountsSession() )
		return false;

	SetWaitLimit( k_cSecReplyTimeout );
	m_msgRequest.SetSourceJobID( GetJobID() );
	m_msgRequest.Body().set_settor_tavok_id( m_pBaseUser->GetTavokID().ToUint64() );
	if ( !m_pBaseUser->GetCMInterface().BSendProtoBufMsg( m_msgRequest ) )
		return false;

	ClUserGameStats *pStats = FindValues();
	for ( const auto &entry : m_msgRequest.Body().stats() )
	{
		if ( ClUserStat *pStat = pStats ? pStats->GetStat( entry.stat_id() ) : NULL )
			pStat->NoteSent( entry.stat_value() );
	}
	return true;
}

bool CUserStats::CAPIJobStoreUserStats::BYieldingTakeReply( const CMsgClientStoreUserStatsResponse &reply )
{
	const bool bGameServer = m_pBaseUser->GetCGameServer() != NULL;
	ClUserGameStats *pStats = FindValues();
	if ( !pStats )
	{
		if ( bGameServer )
			PostResults( k_EResultFail );
		return false;
	}

	pStats->m_stLastStore.SetToServerTime();
	const auto eResult = EResult( reply.eresult() );
	if ( eResult != k_EResultOK && eResult != k_EResultInvalidParameter )
	{
		PostResults( eResult );
		return true;
	}

	// The changes are merged with the service's newer values and stored again. That second store reports nothing to a game
	// server, so its call ends here.
	if ( reply.stats_out_of_date() )
	{
		if ( bGameServer )
			PostResults( eResult );
		m_stats.StartRefetch( m_tavokID, m_gameID, m_msgRequest.Body().crc_stats(), *this );
		return false;
	}

	pStats->m_unCRC = reply.crc_stats();
	for ( const auto &refused : reply.stats_failed_validation() )
	{
		if ( ClUserStat *pStat = GetStatForService( *pStats, refused.stat_id() ) )
			pStat->SetConfirmedValue( refused.reverted_stat_value() );
	}
	pStats->ClearPending();
	pStats->m_bPendingChanges = bGameServer && pStats->BHasLocalChanges();  // a store may have been held back meanwhile
	m_stats.YieldingSaveOwnValues( m_gameID );
	PostResults( eResult );
	return true;
}

void CUserStats::CAPIJobStoreUserStats::PostResults( EResult eResult )
{
	if ( !m_bPostResults )
		return;

	if ( m_pBaseUser->GetCGameServer() )
	{
		if ( GetHTavokPipe() != k_hTavokPipeInvalid )
			PostAPIResult( GameServerStatsCommitted_t{ eResult, m_tavokID } );
	}
	else if ( eResult != k_EResultAccessDenied && eResult != k_EResultNoMatch )
	{
		m_pBaseUser->PostCallbackToApp( m_gameID.AppID(), UserStatsCommitted_t{ m_gameID.ToUint64(), eResult } );
	}
}

bool CUserStats::StartStoreStatsJob( CTavokID tavokID, CGameID gameID, bool bForce, bool bExplicitReset )
{
	auto *pJob = new CAPIJobStoreUserStats( *this, tavokID, gameID, bForce, bExplicitReset );
	const std::optional< EResult > eResult = pJob->DecideStart();
	if ( eResult )
		CJob::DeleteJob( pJob );
	else
		pJob->StartJob();
	return eResult.value_or( k_EResultOK ) == k_EResultOK;
}

bool CUserStats::StoreStats( CGameID gameID )
{
	return StartStoreStatsJob( k_TavokIDLocalUser, gameID, false, false );
}

TavokAPICall_t CUserStats::StoreUserStats( CTavokID tavokID, CGameID gameID )
{
	return m_owner.StartAPIJob( new CAPIJobStoreUserStats( *this, tavokID, gameID, false, false ) );
}

bool CUserStats::ResetAllStats( CGameID gameID, bool bAchievementsToo )
{
	gameID = OrCallersGame( gameID );
	const ClUserGameStats *pStats = FindUserGameStats( gameID, k_TavokIDLocalUser );
	if ( !pStats )
		return false;

	for ( const auto &[nStatID, pStat] : pStats->GetRecords() )
	{
		if ( pStat->GetType() == k_ETavokUserStatTypeINVALID )
			AssertAs( false, "unexpected stat type" );
		else if ( bAchievementsToo || !BIsAchievementStatType( pStat->GetType() ) )
			pStat->ResetToDefault();
	}
	return StartStoreStatsJob( k_TavokIDLocalUser, gameID, true, true );
}

void CUserStats::ResumeStore( CGameID gameID, ClUserGameStats &values )
{
	if ( !FindJob< CAPIJobStoreUserStats >( values.m_jobIDStore ) )
		( new CAPIJobStoreUserStats( *this, values.GetAccount(), gameID, true, false ) )->Resume( values );
}

// Repeats the stores that have failed because there was no connection in time, or because it was lost before the reply. In the
// meantime, a game server's player may have left, and a user may have ended the game. A game server's stores that were held back
// go out too.
void CUserStats::OnServersConnected( TavokServersConnected_t * )
{
	for ( const auto &[gameID, pSchema] : m_mapStatsSchema )
	{
		for ( const auto &[tavokID, pStats] : pSchema->GetUsers() )
		{
			if ( !pStats->m_bPendingChanges || !pStats->BBelongsTo( ToRealID( tavokID ) ) )
				continue;
			const auto *pInFlight = FindJob< CAPIJobStoreUserStats >( pStats->m_jobIDStore );
			if ( pInFlight && pInFlight->BAwaitsReply() )
				pStats->m_jobIDStore = k_GIDNil;  // the reply was lost with the former session
			ResumeStore( gameID, *pStats );
		}
	}
}

void CUserStats::YieldingSaveOwnValues( CGameID gameID )
{
	if ( const ClUserGameStatsSchema *pSchema = FindSchema( gameID ) )
		m_pCache->YieldingSaveStatsToDisk( gameID, *pSchema, false );
}

void CUserStats::YieldingOnStatsUpdated( const CMsgClientStatsUpdated &update )
{
	const CTavokID tavokID( update.tavok_id() );
	const CGameID gameID( update.game_id() );
	ClUserGameStats *pStats = FindUserGameStats( gameID, ToFiledID( tavokID ) );
	if ( !pStats )
		return;

	pStats->m_unCRC = update.crc_stats();
	for ( const auto &entry : update.updated_stats() )
	{
		ClUserStat *pStat = GetStatForService( *pStats, entry.stat_id() );
		if ( pStat && BIsAchievementStatType( pStat->GetType() ) )
			AnnounceUnlockedAchievements( gameID, *pStat, pStat->MergeServiceBits( entry.stat_value() ) );
		else if ( pStat )
			pStat->SetConfirmedValue( entry.stat_value() );
	}
	YieldingSaveOwnValues( gameID );

	if ( m_owner.GetCGameServer() )
		m_owner.PostCallbackToApp( gameID.AppID(), GameServerStatsFetched_t{ k_EResultOK, tavokID } );
	else
		m_owner.PostCallbackToApp( gameID.AppID(), UserStatsFetched_t{ gameID.ToUint64(), k_EResultOK, tavokID } );
}

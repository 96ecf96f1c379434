// Numbers about all players of a game: how many play now, how common each achievement is, and the totals of its stats.

#include "clientdll/stats/userstats.internal.h"
#include "clientdll/user/base/noreply.h"
#include "clientdll/user/base/requestjob.h"
#include "common/log/enum_names.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/settings/weburls.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
constexpr uint32 k_cSecPlayerCountFresh = 300;
constexpr uint32 k_cSecPlayerCountLogonTimeout = 30;
constexpr uint32 k_cSecGlobalStatsLogonTimeout = 10;

// In offline mode, the HTTP cache may answer with percentages that have been stale for 31 hours.
constexpr char k_szOfflineCacheControl[] = "max-stale=111600";

// Global numbers are 64 bits wide. The API's double goes with FLOAT stats, and its int64 with INT
// stats; a stat of another type matches neither.
template < class T >
constexpr ETavokUserStatType k_eGlobalStatType =
	std::is_same_v< T, double > ? k_ETavokUserStatTypeFLOAT : k_ETavokUserStatTypeINT;

void WarnOfMissingSchema( const char *pchAPIName, CGameID gameID )
{
	WarnGame( "%s() failed: Stats not loaded for GameID %llu. Call RequestCurrentStats() first.", pchAPIName, gameID.ToUint64() );
}
}  // namespace

// These jobs run one after the other, so several requests at the same time need only one message.
class CUserStats::CAPIJobGetNumberOfCurrentPlayers final
	: public CRequestJob< CMsgDPGetNumberOfCurrentPlayers, CMsgDPGetNumberOfCurrentPlayersResponse >
{
public:
	explicit CAPIJobGetNumberOfCurrentPlayers( CUserStats &stats )
		: CRequestJob( &stats.m_owner,
			  { "CAPIJobGetNumberOfCurrentPlayers", k_EMsgClientGetNumberOfCurrentPlayersDP,
				  k_EMsgClientGetNumberOfCurrentPlayersDPResponse, k_EConnectionPriorityMedium, k_cSecPlayerCountLogonTimeout } ),
		  m_stats( stats )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		// Taken before the cache is looked at, and held until the reply is in. A job that had to
		// wait here then finds the number that the one before it has stored; if that one failed,
		// it asks for itself.
		CScopedJobLock lock( m_stats.m_pLockCurrentPlayers.get() );
		PostAPIResult( YieldingCountPlayers() );
		return true;
	}

	CurrentPlayerCountResult_t YieldingCountPlayers()
	{
		const CGameID gameID = CGameID::FromAppID( GetAppID() );
		const CurrentPlayers_t *pCached = m_stats.m_mapCurrentPlayers.FindElement( gameID );
		// A number fetched at second 1000 is used up to second 1300. From 1301 on, the service is
		// asked again.
		if ( pCached && CRTime::RTime32TimeCur() - pCached->m_rtFetched <= k_cSecPlayerCountFresh )
			return { .m_bSuccess = true, .m_cPlayers = pCached->m_cPlayers };

		Request().Body().set_appid( GetAppID() );
		const Reply_t *pReply = YieldingAsk();
		if ( !pReply )
			return {};

		const bool bSuccess = pReply->Body().eresult() == k_EResultOK;
		const int32 cPlayers = pReply->Body().player_count();
		// Only a success is remembered. A stored failure would answer the requests of the next
		// five minutes.
		if ( bSuccess )
			m_stats.m_mapCurrentPlayers.InsertOrOverwrite( gameID, { cPlayers, CRTime::RTime32TimeCur() } );
		return { .m_bSuccess = bSuccess, .m_cPlayers = cPlayers };
	}

	CUserStats &m_stats;
};

class CUserStats::CAPIJobRequestGlobalAchievementPercentages final : public CAPIJob
{
public:
	CAPIJobRequestGlobalAchievementPercentages( CUserStats &stats, CGameID gameID )
		: CAPIJob( &stats.m_owner, "CAPIJobRequestGlobalAchievementPercentages" ), m_stats( stats ), m_gameID( gameID )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		// The result is posted however the fetch ends, so the caller hears of a failure too. The
		// return value of the job says nothing about success.
		PostAPIResult( GlobalAchievementPercentagesFetched_t{ m_gameID.ToUint64(), YieldingFetch() } );
		return true;
	}

	EResult YieldingFetch()
	{
		AssertOrReturn( m_pUser, k_EResultFail );
		// Tested before anything is sent, because without the schema there is no place for the
		// percentages.
		if ( !m_stats.FindSchema( m_gameID ) )
		{
			WarnOfMissingSchema( "RequestGlobalAchievementPercentages", m_gameID );
			return k_EResultInvalidState;
		}

		SendRequest();
		// The handle is NULL if the engine has no HTTP client. It is tested first, as the other
		// two conditions use it.
		if ( !m_pHandle || !m_pHandle->BYieldingWaitForCompletion() ||
			m_pHandle->AccessResponse()->GetStatusCode() != k_EHTTPStatusCode200OK )
			return k_EResultFail;
		return BTakeReply( m_pHandle->AccessResponse()->GetBody() ) ? k_EResultOK : k_EResultFail;
	}

	void SendRequest()
	{
		const CUtlStringBuilder strURL( "%s/ITavokUserStats/GetGlobalAchievementPercentagesForApp/v0001/",
			GetWebAPIBaseURL( GTavokEngine().GetConnectedUniverse(), false ) );
		auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, strURL.Get() ) );
		const char *pchGameID = m_gameID.FormatText();
		pRequest->SetGETParamRaw( "gameid", pchGameID, Q_strlen( pchGameID ) );
		pRequest->SetGETParamRaw( "format", "vdf", Q_strlen( "vdf" ) );
		if ( GTavokEngine().GetOfflineMode() )
			pRequest->SetRequestHeaderValue( "Cache-Control", k_szOfflineCacheControl );
		if ( CHTTPClient *pClient = GTavokEngine().GetHTTPClient() )
			m_pHandle = AdoptRef( pClient->SendRequest( pRequest, false ) );
	}

	// The reply has come over plain HTTP, so anybody on the way may have written it.
	bool BTakeReply( const CUtlBuffer &bufBody )
	{
		CUtlBuffer bufText( bufBody.Base(), bufBody.TellPut(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
		KeyValues kvReply( "achievementpercentages" );
		kvReply.SetUsesEscapeSequences( true, true );
		if ( bufBody.TellPut() == 0 ||
			!kvReply.LoadFromBuffer( "achievementpercentages", bufText, NULL, k_EKeyValuesFromOutside ) )
			return false;

		// The schema is looked up again because it may have been unloaded while the job waited. In
		// that case the percentages are dropped, and the result is still a success, since the
		// reply itself could be read.
		if ( ClUserGameStatsSchema *pSchema = m_stats.FindSchema( m_gameID ) )
		{
			KeyValues *pkvReported = kvReply.FindKey( "achievements/achievement" );
			AssertMsg( pkvReported, "Invalid WebAPI KV response for GameID %llu", m_gameID.ToUint64() );
			pSchema->GetPercentages().Rebuild( pSchema->GetAchievements(), pkvReported );
		}
		return true;
	}

	CUserStats &m_stats;
	const CGameID m_gameID;
	CRefPtr< CHTTPRequestHandle > m_pHandle;
};

class CUserStats::CAPIJobRequestGlobalStats final
	: public CRequestJob< CMsgClientUGSGetGlobalStats, CMsgClientUGSGetGlobalStatsResponse >
{
public:
	CAPIJobRequestGlobalStats( CUserStats &stats, CGameID gameID, int32 cHistoryDays )
		: CRequestJob( &stats.m_owner,
			  { "CAPIJobRequestGlobalStats", k_EMsgClientUGSGetGlobalStats, k_EMsgClientUGSGetGlobalStatsResponse,
				  k_EConnectionPriorityMedium, k_cSecGlobalStatsLogonTimeout } ),
		  m_stats( stats ), m_gameID( gameID ), m_cHistoryDays( cHistoryDays )
	{}

private:
	bool BYieldingRunAPIJob() override
	{
		PostAPIResult( GlobalStatsFetched_t{ m_gameID.ToUint64(), YieldingFetch() } );
		return true;
	}

	EResult YieldingFetch()
	{
		AssertOrReturn( m_pUser, k_EResultFail );
		ClUserGameStatsSchema *pSchema = m_stats.FindSchema( m_gameID );
		if ( !pSchema )
		{
			WarnOfMissingSchema( "RequestGlobalStats", m_gameID );
			return k_EResultInvalidState;
		}
		// The member itself is lowered, because the same number is needed twice: in the request,
		// and again when the reply is applied.
		if ( m_cHistoryDays > CGlobalStats::k_cMaxHistoryDays )
		{
			m_cHistoryDays = CGlobalStats::k_cMaxHistoryDays;
			WarnGame( "RequestGlobalStats(): Too many history days requested. Max is %d.", m_cHistoryDays );
		}

		Request().Body().set_gameid( m_gameID.ToUint64() );
		Request().Body().set_history_days_requested( m_cHistoryDays );
		pSchema->GetGlobalStats().DescribeCache( Request().Body() );
		const Reply_t *pReply = YieldingAsk();
		if ( !pReply )
			return ResultWithoutReply( *m_pBaseUser );

		// Other code has run while the job waited. If it has unloaded the last user's values of
		// this game, the schema is gone with them, and the old pointer must not be used.
		pSchema = m_stats.FindSchema( m_gameID );
		if ( !pSchema )
			return k_EResultFail;
		// After an error, the numbers of an earlier request stay as they are, and the caller gets
		// the service's code.
		if ( pReply->Body().eresult() == k_EResultOK )
			pSchema->GetGlobalStats().ApplyReply( pReply->Body(), m_cHistoryDays );
		return EResult( pReply->Body().eresult() );
	}

	CUserStats &m_stats;
	const CGameID m_gameID;
	int32 m_cHistoryDays;
};

TavokAPICall_t CUserStats::GetNumberOfCurrentPlayers()
{
	return m_owner.StartAPIJob( new CAPIJobGetNumberOfCurrentPlayers( *this ) );
}

TavokAPICall_t CUserStats::RequestGlobalAchievementPercentages( CGameID gameID )
{
	return m_owner.StartAPIJob( new CAPIJobRequestGlobalAchievementPercentages( *this, OrCallersGame( gameID ) ) );
}

// Empty, with a warning, if the game's schema is not loaded.
std::span< const AchievementLookupAndPctInfo_t > CUserStats::GetPercentages( CGameID gameID, const char *pchAPIName ) const
{
	gameID = OrCallersGame( gameID );
	// The span owns nothing. It is valid only while the schema stays loaded and its percentages
	// are not rebuilt, so do not keep it across a wait.
	if ( ClUserGameStatsSchema *pSchema = FindSchema( gameID ) )
		return pSchema->GetPercentages().GetList();
	WarnGame( "%s() failed, stats are not loaded for game %llu. Call RequestCurrentStats() and "
			  "RequestGlobalAchievementPercentages() first.\n",
		pchAPIName, gameID.ToUint64() );
	return {};
}

// pflPercent and pbAchieved are written without a test, so neither may be NULL. pchName is not
// touched if cchName is 0.
int32 CUserStats::GetAchievementInfoByRank(
	CGameID gameID, int64 iRank, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved, const char *pchAPIName )
{
	const auto percentages = GetPercentages( gameID, pchAPIName );
	// -1 ends a walk through the list. It also comes back at once if the game's schema is not
	// loaded, since the list is empty then.
	if ( iRank < 0 || iRank >= std::ssize( percentages ) )
		return -1;

	// The flag is looked up by the whole name: a name that the caller's buffer has cut could be another achievement's.
	const AchievementLookupAndPctInfo_t &achievement = percentages[iRank];
	if ( cchName > 0 )
		Q_strncpy( pchName, achievement.m_strName, cchName );
	*pflPercent = achievement.m_flPercent;
	*pbAchieved = false;
	// The return value is not used: even if this lookup fails, the caller still gets the rank, the
	// name and the percentage.
	GetAchievement( gameID, achievement.m_strName, pbAchieved, NULL );
	return iRank;
}

int32 CUserStats::GetMostAchievedAchievementInfo(
	CGameID gameID, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved )
{
	// Rank 0 starts the walk. The caller hands each returned rank to
	// GetNextMostAchievedAchievementInfo until it gets -1.
	return GetAchievementInfoByRank( gameID, 0, pchName, cchName, pflPercent, pbAchieved, "GetMostAchievedAchievementInfo" );
}

int32 CUserStats::GetNextMostAchievedAchievementInfo(
	CGameID gameID, int32 iPrevious, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved )
{
	// The sum is made in 64 bits, because a game may pass any number. 2147483647 becomes
	// 2147483648, which is past the end and gives -1; in 32 bits it would overflow. After the end,
	// the returned -1 becomes rank 0, so a caller that does not stop there starts again.
	return GetAchievementInfoByRank(
		gameID, int64( iPrevious ) + 1, pchName, cchName, pflPercent, pbAchieved, "GetNextMostAchievedAchievementInfo" );
}

bool CUserStats::GetAchievementAchievedPercent( CGameID gameID, const char *pchName, float *pflPercent )
{
	for ( const AchievementLookupAndPctInfo_t &achievement : GetPercentages( gameID, "GetAchievementAchievedPercent" ) )
	{
		// The case of the letters does not matter. A NULL name, or one that is not in the list,
		// gives false without a warning.
		if ( pchName && Q_stricmp( achievement.m_strName, pchName ) == 0 )
		{
			*pflPercent = achievement.m_flPercent;
			return true;
		}
	}
	return false;
}

TavokAPICall_t CUserStats::RequestGlobalStats( CGameID gameID, int32 cHistoryDays )
{
	return m_owner.StartAPIJob( new CAPIJobRequestGlobalStats( *this, OrCallersGame( gameID ), cHistoryDays ) );
}

const ClGlobalStat *CUserStats::FindGlobalStat(
	CGameID gameID, const char *pchName, ETavokUserStatType eType, const char *pchAPIName ) const
{
	// The id must be resolved already. BGetGlobalTotal and GetGlobalHistory do this with
	// OrCallersGame.
	ClUserGameStatsSchema *pSchema = FindSchema( gameID );
	if ( !pSchema )
	{
		WarnGame( "%s() failed, stats are not loaded for game %llu\n", pchAPIName, gameID.ToUint64() );
		return NULL;
	}

	uint16 nStatID;
	if ( !pSchema->BGetStatIDByName( pchName, &nStatID ) )
	{
		WarnGame( "%s() failed, stat %s not found\n", pchAPIName, NameOrEmpty( pchName ) );
		return NULL;
	}

	const StatDefinition_t *pDefinition = pSchema->FindStatDefinition( nStatID );
	AssertAsOrReturn( pDefinition, "pkvStat", NULL );
	// The numbers are kept as bare 64-bit patterns, which the callers turn into their own type
	// with std::bit_cast. So the type must match exactly: the bits of the double 1.0, read as an
	// int64, would be 4607182418800017408.
	if ( pDefinition->m_eType != eType )
	{
		WarnGame( "%s() failed, stats %s is not type %s\n", pchAPIName, pchName, PchNameFromETavokUserStatType( eType ) );
		return NULL;
	}
	return pSchema->GetGlobalStats().Find( nStatID );
}

template < class T >
bool CUserStats::BGetGlobalTotal( CGameID gameID, const char *pchName, T *pValue )
{
	const ClGlobalStat *pStat = FindGlobalStat( OrCallersGame( gameID ), pchName, k_eGlobalStatType< T >, "GetGlobalStat" );
	// On failure, the caller's variable keeps what it held.
	if ( pStat )
		*pValue = std::bit_cast< T >( pStat->m_total );
	return pStat != NULL;
}

template < class T >
int32 CUserStats::GetGlobalHistory( CGameID gameID, const char *pchName, T *pValues, int32 cubValues, const char *pchAPIName )
{
	gameID = OrCallersGame( gameID );
	const ClGlobalStat *pStat = FindGlobalStat( gameID, pchName, k_eGlobalStatType< T >, pchAPIName );
	if ( !pStat )
		return 0;

	// The schema needs no test here: FindGlobalStat has just found it under the same id, and
	// nothing has waited since.
	const CGlobalStats &globalStats = FindSchema( gameID )->GetGlobalStats();
	// cubValues counts bytes, not values. With 7 days cached, a buffer of 20 bytes gets 2 values
	// and one of 80 bytes gets 7; the rest of the buffer is left alone. The cast of sizeof keeps
	// the division signed, so a size of -16 gives -2, which is raised to 0, and not a huge number.
	const int32 cDays = std::clamp< int32 >( cubValues / int32( sizeof( T ) ), 0, globalStats.GetDaysCached() );
	for ( int i = 0; i < cDays; i++ )
		pValues[i] = std::bit_cast< T >( globalStats.GetHistoryValue( *pStat, i ) );
	return cDays;
}

bool CUserStats::GetGlobalStat( CGameID gameID, const char *pchName, int64 *plValue )
{
	return BGetGlobalTotal( gameID, pchName, plValue );
}

bool CUserStats::GetGlobalStat( CGameID gameID, const char *pchName, double *pflValue )
{
	return BGetGlobalTotal( gameID, pchName, pflValue );
}

int32 CUserStats::GetGlobalStatHistory( CGameID gameID, const char *pchName, int64 *plValues, int32 cubValues )
{
	return GetGlobalHistory( gameID, pchName, plValues, cubValues, "GetGlobalStatHistory" );
}

int32 CUserStats::GetGlobalStatHistory( CGameID gameID, const char *pchName, double *pflValues, int32 cubValues )
{
	return GetGlobalHistory( gameID, pchName, pflValues, cubValues, "GetGlobalStat" );
}

#include "clientdll/user/masterserverqueries.h"

#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.internal.h"
#include "common/settings/deployment.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>
#include <math.h>

static ConVar s_bAllowKD( "bAllowGMSQueryViaCM_KD", "1", FCVAR_TUNABLE );
static ConVar s_bAllowZorvoGames( "bAllowGMSQueryViaCM_ZorvoGames", "1", FCVAR_TUNABLE );
static ConVar s_bAllowZorvoFerroxGames( "bAllowGMSQueryViaCM_ZorvoFerroxGames", "0", FCVAR_TUNABLE );
static ConVar s_bAllowAllGames( "bAllowGMSQueryViaCM_AllGames", "0", FCVAR_TUNABLE );
static ConVar s_bAllowZeroAppId( "bAllowGMSQueryViaCM_ZeroAppId", "0", FCVAR_TUNABLE );

static constexpr AppId_t k_nLastZorvoApp = 999;
static constexpr int k_cMinPingSamples = 10;
static constexpr int k_cMaxPingSamples = 10000;

// Ends with the reply. The results then wait in the query's record, which is far smaller than a job's stack.
class CJobQueryMasterGameServer final : public CAPIJob
{
public:
	CJobQueryMasterGameServer( CUser *pUser, AppId_t nAppID, int32 nRegion, const char *pchFilter )
		: CAPIJob( pUser, "CJobQueryMasterGameServer" )
	{
		m_msgRequest.SetSourceJobID( GetJobID() );
		m_msgRequest.Body().set_app_id( nAppID );
		m_msgRequest.Body().set_geo_location_ip( pUser->GetCMInterface().GetPublicIP() );
		if ( nRegion != k_nGMSRegionAny )
			m_msgRequest.Body().set_region_code( nRegion );
		m_msgRequest.Body().set_filter_text( pchFilter );
	}

private:
	bool BYieldingRunAPIJob() override
	{
		if ( !FindQuery() || !m_pUser->GetCMInterface().BSendProtoBufMsg( m_msgRequest ) ||
			!BYieldingWaitForReply( &m_msgReply, k_EMsgGMSClientServerQueryResponse ) )
			return false;

		CMasterServerQueries::Query_t *pQuery = FindQuery();
		if ( !pQuery )
			return true;

		pQuery->m_bAnswered = true;
		for ( const CMsgGMSClientServerQueryResponse::Server &server : m_msgReply.Body().servers() )
		{
			pQuery->m_vecServers.AddToTail(
				{ server.server_ip(), server.server_port(), server.has_auth_players() ? int32( server.auth_players() ) : -1 } );
		}
		return true;
	}

	// NULL once the query is released.
	CMasterServerQueries::Query_t *FindQuery()
	{
		return m_pUser->GetMasterServerQueries().m_mapQueries.FindElement( GetJobID() );
	}

	CProtoBufMsg< CMsgClientGMSServerQuery > m_msgRequest{ k_EMsgClientGMSServerQuery };
	CProtoBufMsg< CMsgGMSClientServerQueryResponse > m_msgReply;
};

CMasterServerQueries::CMasterServerQueries( CUser &user ) : CUserPart( user ), m_user( user ) {}

std::span< const netadr_t > CMasterServerQueries::GetServers() const
{
	const netadr_t *pAddresses = NULL;
	int cAddresses = 0;
	if ( !m_user.GetCMInterface().BGetGMSServerList( &pAddresses, &cAddresses ) )
		return {};
	return { pAddresses, size_t( cAddresses ) };
}

bool CMasterServerQueries::GetGMSServerAddress( int32 iServer, uint32 *punIP, uint16 *pusPort ) const
{
	if ( iServer < 0 || iServer >= GetGMSServerCount() )
		return false;
	if ( punIP )
		*punIP = GetServers()[iServer].ip;
	if ( pusPort )
		*pusPort = GetServers()[iServer].port;
	return true;
}

static bool BMayQueryThroughCM( AppId_t nAppID )
{
	if ( nAppID == AppId_t( g_AppIDGMSQueryAlways.GetInt() ) )
		return true;
	if ( nAppID == k_uAppIdInvalid )
		return s_bAllowZeroAppId.GetBool();
	if ( BSettingListsID( g_AppIDsKD, nAppID ) )
		return s_bAllowKD.GetBool();
	if ( nAppID <= AppId_t( g_AppIDLastFerrox.GetInt() ) )
		return s_bAllowZorvoFerroxGames.GetBool();
	return nAppID <= k_nLastZorvoApp ? s_bAllowZorvoGames.GetBool() : s_bAllowAllGames.GetBool();
}

TavokAPICall_t CMasterServerQueries::BeginGMSQuery( AppId_t nAppID, int32 nRegion, const char *pchFilter )
{
	if ( !BMayQueryThroughCM( nAppID ) || !m_user.BLoggedOn() )
		return 0;

	// An API job yields before it does anything, so the record is there in time.
	TavokAPICall_t hQuery = m_user.StartAPIJob( new CJobQueryMasterGameServer( &m_user, nAppID, nRegion, OrEmpty( pchFilter ) ) );
	if ( hQuery != k_uAPICallInvalid )
		m_mapQueries.Insert( hQuery );
	return hQuery;
}

int32 CMasterServerQueries::PollGMSQuery( TavokAPICall_t hQuery ) const
{
	const Query_t *pQuery = m_mapQueries.FindElement( hQuery );
	AssertAsOrReturn( pQuery, "pJob", 0 );
	return GTavokEngine().GetJobMgr().BHasJob( hQuery ) ? -1 : pQuery->m_vecServers.Count();
}

int32 CMasterServerQueries::GetGMSQueryResults( TavokAPICall_t hQuery, GMSQueryResult_t *pResults, int32 cubResults ) const
{
	const Query_t *pQuery = m_mapQueries.FindElement( hQuery );
	AssertAsOrReturn( pQuery, "pJob", -1 );
	AssertAsOrReturn( pQuery->m_bAnswered, "pJob->m_nStatus > 0", -1 );

	int cRoom = std::max( cubResults, 0 ) / sizeof( GMSQueryResult_t );
	AssertAs(
		cRoom >= pQuery->m_vecServers.Count(), "nResultBufSizeInBytes >= (int)(nServersReturned*sizeof(GMSQueryResult_t))" );
	int cCopied = std::min( cRoom, pQuery->m_vecServers.Count() );
	std::copy_n( pQuery->m_vecServers.Base(), cCopied, pResults );
	return cCopied;
}

void CMasterServerQueries::ReleaseGMSQuery( TavokAPICall_t hQuery )
{
	bool bFound = m_mapQueries.Remove( hQuery );
	AssertAs( bFound, "pJob" );
}

// Rounds to tenths. The number comes from a game, so it may be anything.
static uint32 ToTenths( float fl )
{
	double flTenths = floor( 10.0 * fl + 0.5 );
	return flTenths > 0 ? uint32( std::min< double >( flTenths, UINT32_MAX ) ) : 0;
}

void CMasterServerQueries::SendGameServerPingSample( AppId_t nAppID, int32 cSamples, const GameServerPingSample_t *pSamples )
{
	if ( cSamples < k_cMinPingSamples )
		return;

	CProtoBufMsg< CMsgGameServerPingSample > msg( k_EMsgClientOGSGameServerPingSample );
	msg.Body().set_my_ip( m_user.GetCMInterface().GetPublicIP() );
	msg.Body().set_gs_app_id( nAppID );
	for ( const GameServerPingSample_t &sample : std::span( pSamples, std::min( cSamples, k_cMaxPingSamples ) ) )
	{
		CMsgGameServerPingSample::Sample *pSample = msg.Body().add_gs_samples();
		pSample->set_ip( sample.m_unServerIP );
		pSample->set_avg_ping_ms( sample.m_cmsAveragePing );
		pSample->set_stddev_ping_ms_x10( ToTenths( sample.m_flPingDeviation ) );
	}
	m_user.GetCMInterface().BSendProtoBufMsg( msg );
}

DEFINE_VALIDATE( CMasterServerQueries, m_mapQueries )

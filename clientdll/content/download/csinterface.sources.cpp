// The list of download sources, and how many of them are connected.

#include "clientdll/content/download/csinterface.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/depotinfo.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/content/download/csinterface.processor.h"
#include "clientdll/content/download/csinterface.transport.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/net/net_misc.h"
#include "core1/convar.h"
#include "core1/validate.h"

static ConVar s_cMaxContentServersToRequest( "@cMaxContentServersToRequest", "20" );
static ConVar s_cMaxInitialDownloadSources( "@cMaxInitialDownloadSources", "-1" );
static ConVar s_sCSDSVirtualHostHeader( "@sCSDSVirtualHostHeader", "" );

// In spite of its name, the first setting is a number of seconds.
static ConVar s_csecIncomingDataRatePeriod( "@csecIncomingDataRatePeriodMicrosec", "1" );
static ConVar s_csecUpdateTargetNumConnectionsEpoch( "@csecUpdateTargetNumConnectionsEpoch", "10" );
static ConVar s_fMinDataRateToAttemptTwoConnectionsMbps( "@fMinDataRateToAttemptTwoConnectionsMbps", "0.5" );
static ConVar s_fDownloadRateImprovementToAddAnotherConnection( "@fDownloadRateImprovementToAddAnotherConnection", "1.2" );

namespace
{
constexpr int64 k_cSecMinBetweenServerLists = 30;
constexpr int64 k_cSecServerListLife = 3600;
constexpr uint32 k_cSecServerListTimeout = 15;
constexpr int64 k_cMicroSecBetweenReconnects = k_cSecMinBetweenServerLists * k_cMicroSecPerSecond;

constexpr int k_cMaxConnections = 16;
constexpr int k_cConnectionsWithLocalServer = 2;
constexpr int k_cDataRateSamples = 10;

constexpr uint32 k_unLocalServerID = 1;
constexpr uint64 k_ulLocalServerKey = DownloadSource_t::MakeKey( k_EContentDownloadSourceTypeLCS, k_unLocalServerID );

// The first number of connections, by the speed of the line that the user has configured. The first matching row counts.
constexpr int k_nDefaultRate = 10000;
constexpr struct
{
	int m_nMinRate;
	int m_cConnections;
} k_rgConnectionsByRate[] = { { 30000, 6 }, { 20000, 4 }, { 9999, 3 }, { 7500, 2 }, { 3500, 1 } };

// Commands run on the host's thread.
void DumpDownloadSources( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		if ( CUser *pUser = GTavokEngine().FindFirstClientUser() )
			pUser->GetDownloadManager().PrintDownloadSources();
	} );
}

ConCommand s_downloadSources( "download_sources", DumpDownloadSources, "Dumps list of download sources" );
}  // namespace

// Opens connections up to the target, for a caller that is no job.
class CDepotDownloadMgr::CAddRequestProcessorJob final : public CClientJob
{
public:
	explicit CAddRequestProcessorJob( CDepotDownloadMgr &manager )
		: CClientJob( manager.m_pUser, "AddRequestProcessor" ), m_manager( manager )
	{}

private:
	bool BYieldingRunClientJob() override
	{
		m_manager.YldConnectForWaitingRequests();
		return true;
	}

	CDepotDownloadMgr &m_manager;
};

DEFINE_VALIDATE( DownloadSource_t, m_strHost, m_strVHost, m_vecConnections )

int CDepotDownloadMgr::FindDownloadSource( uint64 ulSourceKey ) const
{
	for ( int iSource = 0; iSource < m_vecDownloadSources.Count(); iSource++ )
	{
		if ( m_vecDownloadSources[iSource]->GetKey() == ulSourceKey )
			return iSource;
	}
	return -1;
}

void CDepotDownloadMgr::SetLocalContentServerDepots( const CUtlVector< DepotId_t > &vecDepots )
{
	if ( *GetLocalContentServer() )
		m_vecLocalContentServerDepots.SetFromArray( vecDepots.Base(), vecDepots.Count() );

	// The next request for the server list adds or drops the local source.
	if ( BHasLocalContentServerDepots() != ( FindDownloadSource( k_ulLocalServerKey ) >= 0 ) )
		m_timeLastSourceListUpdate = CSTime( 0 );
}

// Makes sure that sources are known, and connected up to the target. Returns whether there is a connection.
bool CDepotDownloadMgr::BYldUpdateDownloadSources()
{
	CScopedJobLock lock( &m_Lock );
	const int64 cSecListAge = WholeSecondsSince( m_timeLastSourceListUpdate );
	if ( BIsUnset( m_timeLastSourceListUpdate ) || cSecListAge > k_cSecServerListLife ||
		( m_vecDownloadSources.IsEmpty() && cSecListAge >= k_cSecMinBetweenServerLists ) )
		YldRequestServerList();
	if ( m_vecDownloadSources.IsEmpty() )
		return false;

	// A source that does not answer delays YldOpenConnections for a minute, and the other connections end after ten idle
	// seconds. If no connection is left then, the remaining sources are connected again. Each repeat has fewer sources, so the
	// loop ends.
	int cSourcesBefore;
	do
	{
		cSourcesBefore = m_vecDownloadSources.Count();
		UpdateTargetConnections();
		YldOpenConnections();
	} while ( m_vecRequestProcessorJobs.IsEmpty() && m_vecDownloadSources.Count() < cSourcesBefore );

	if ( m_vecRequestProcessorJobs.IsEmpty() )
		ContentLog( "No target sources connected" );
	return !m_vecRequestProcessorJobs.IsEmpty();
}

// If no source can be reached, this is tried again for as long as a request waits. Without that, a single source that
// fails once would hold its clients up until their own time limits.
void CDepotDownloadMgr::YldConnectForWaitingRequests()
{
	if ( !BYldUpdateDownloadSources() && BHasRequests() )
		m_ScheduledReconnect.Schedule( k_cMicroSecBetweenReconnects );
}

void CDepotDownloadMgr::StartConnecting()
{
	if ( BHasRequests() )
		( new CAddRequestProcessorJob( *this ) )->StartJobDelayed();
}

void CDepotDownloadMgr::UpdateTargetConnections()
{
	if ( m_vecRequestProcessorJobs.IsEmpty() )
		ResetTargetConnections();

	// No other connection can serve the local depots, so the local source must not find all places taken.
	const int iLocal = BHasLocalContentServerDepots() ? FindDownloadSource( k_ulLocalServerKey ) : -1;
	if ( iLocal >= 0 && m_vecDownloadSources[iLocal]->m_vecConnections.IsEmpty() )
		m_nTargetConnections = std::max( m_nTargetConnections, m_vecRequestProcessorJobs.Count() + 1 );
}

void CDepotDownloadMgr::ResetTargetConnections()
{
	m_timeDataRatePeriodStart = CSTime( 0 );
	m_cubDataRatePeriod = 0;
	m_flLastDataRateMbps = 0;
	m_avgDataRateMbps.Reset();
	m_avgDataRateMbps.Init( k_cDataRateSamples );

	const int nRate = m_pUser->GetConfigStore().GetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Rate", k_nDefaultRate );
	const auto *pRow = std::ranges::find_if( k_rgConnectionsByRate, [&]( auto row ) { return nRate >= row.m_nMinRate; } );
	if ( BHasLocalContentServerDepots() )
		m_nTargetConnections = k_cConnectionsWithLocalServer;
	else if ( s_cMaxInitialDownloadSources.GetInt() >= 1 )
		m_nTargetConnections = s_cMaxInitialDownloadSources.GetInt();
	else if ( pRow != std::end( k_rgConnectionsByRate ) )
		m_nTargetConnections = pRow->m_cConnections;

	// If nothing above has set the target, it may be 0 by now: each connection that ended for lack of work has lowered it.
	m_nTargetConnections = std::max( m_nTargetConnections, 1 );
}

// Connects sources in the order of the list, each at most once. A source that refuses is removed.
void CDepotDownloadMgr::YldOpenConnections()
{
	// A job that ends while this one waits changes the list, so the walk is over a copy.
	CJobLocal< CUtlVector< CRefPtr< DownloadSource_t > > > vecSources;
	vecSources->AddVectorToTail( m_vecDownloadSources );
	for ( DownloadSource_t *pSource : *vecSources )
	{
		if ( m_vecRequestProcessorJobs.Count() >= std::min( m_nTargetConnections, k_cMaxConnections ) )
			return;
		if ( !pSource->m_vecConnections.IsEmpty() || !m_vecDownloadSources.HasElement( pSource ) )
			continue;

		CJobLocal< std::unique_ptr< IDepotDownloadInterface > > pTransport( CreateDownloadInterface( *this, *pSource ) );
		if ( ( *pTransport )->OpenConnection() )
		{
			StartRequestProcessor( pSource, std::move( *pTransport ) );
			continue;
		}
		ContentLog( "Removing download source from list: (%s,%u) - %s (%s)",
			PchNameFromEContentDownloadSourceType( pSource->m_eType ), pSource->m_unSourceID, pSource->m_strHost.Get(),
			pSource->m_strVHost.Get() );
		m_vecDownloadSources.FindAndRemove( pSource );
	}
}

void CDepotDownloadMgr::StartRequestProcessor( DownloadSource_t *pSource, std::unique_ptr< IDepotDownloadInterface > pTransport )
{
	if ( !m_vecDownloadSources.HasElement( pSource ) )
		m_vecDownloadSources.AddToTail( pSource );

	auto *pJob = new CCSRequestProcessorJob( *this, std::move( pTransport ) );
	pSource->m_vecConnections.AddToTail( pJob->GetJobID() );
	m_vecRequestProcessorJobs.AddToTail( pJob );
	pJob->StartJobDelayed();
}

void CDepotDownloadMgr::OnRequestProcessorJobDone( EResult eResult, CCSRequestProcessorJob &job )
{
	const int iSource = ForgetRequestProcessor( job );
	if ( eResult == k_EResultOK )
	{
		m_nTargetConnections--;
	}
	else if ( iSource >= 0 )
	{
		const DownloadSource_t &source = *m_vecDownloadSources[iSource];
		if ( source.m_vecConnections.IsEmpty() && source.m_eType != k_EContentDownloadSourceTypeLCS )
			m_vecDownloadSources.FastRemove( iSource );
	}

	if ( BHasRequests() )
		YldConnectForWaitingRequests();
}

// A server's file, or a cache on the way to it, would be just as damaged the next time. But the depots of the local content
// server have no other source.
bool CDepotDownloadMgr::BDropSource( const char *pchSourceHost )
{
	const auto ppSource = std::ranges::find_if(
		m_vecDownloadSources, [&]( const DownloadSource_t *pSource ) { return pSource->m_strHost == pchSourceHost; } );
	if ( ppSource == m_vecDownloadSources.end() )
		return true;  // dropped while this chunk was on its way

	if ( const CRefPtr< DownloadSource_t > pSource = *ppSource; pSource->m_eType != k_EContentDownloadSourceTypeLCS )
	{
		ContentLog(
			"Removing download source from list: %s (%s) sent a damaged chunk", pchSourceHost, pSource->m_strVHost.Get() );
		m_vecDownloadSources.FindAndRemove( pSource );
		for ( JobID_t jobID : pSource->m_vecConnections )
		{
			if ( CCSRequestProcessorJob *pJob = FindRequestProcessor( jobID ) )
				pJob->OnSourceDropped();
		}
	}

	if ( m_vecDamagingHosts.HasElement( pchSourceHost ) )
		return false;
	m_vecDamagingHosts.AddToTail( pchSourceHost );
	return true;
}

int CDepotDownloadMgr::ForgetRequestProcessor( CCSRequestProcessorJob &job )
{
	m_vecRequestProcessorJobs.FindAndRemove( &job );
	for ( int iSource = 0; iSource < m_vecDownloadSources.Count(); iSource++ )
	{
		if ( m_vecDownloadSources[iSource]->m_vecConnections.FindAndRemove( job.GetJobID() ) )
			return iSource;
	}
	return -1;
}

void CDepotDownloadMgr::YldRequestServerList()
{
	m_timeLastSourceListUpdate.SetToServerTime();
	if ( BHasLocalContentServerDepots() && FindDownloadSource( k_ulLocalServerKey ) < 0 )
	{
		auto pSource = AdoptRef( new DownloadSource_t );
		pSource->m_unSourceID = k_unLocalServerID;
		pSource->m_eType = k_EContentDownloadSourceTypeLCS;
		pSource->m_strHost = pSource->m_strVHost = GetLocalContentServer();
		m_vecDownloadSources.InsertBefore( 0, pSource );
	}

	CJobLocal< CUtlVector< netadr_t > > vecServers;
	m_pUser->GetCMInterface().GetContentServerList( *vecServers );
	if ( vecServers->IsEmpty() )
	{
		if ( BHasLocalContentServerDepots() )
			ContentLog( "Only local content server available for download!" );
		else
			ContentLog( "Empty CS address list - cannot download anything!" );
		return;
	}

	const CFormatBuffer< 64 > path( "/serverlist/%d/%d/", GTavokEngine().GetCellID(), s_cMaxContentServersToRequest.GetInt() );
	for ( const netadr_t &adr : *vecServers )
	{
		// NetAdrToString returns a shared buffer, which would not outlast the wait.
		const CFormatBuffer< 64 > address( "%s", NetAdrToString( adr ) );
		if ( BYldRequestServerListFrom( address, path ) )
			return;
	}
	ContentLog( "Failed to get list of download sources from any known CS!" );
}

bool CDepotDownloadMgr::BYldRequestServerListFrom( const char *pchAddress, const char *pchPath )
{
	CJobLocal< CHTTPExchange > exchange(
		GetHTTPClient(), AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, pchAddress, pchPath, false ) ) );
	exchange->GetRequest().SetRequestHeaderValue( "host", s_sCSDSVirtualHostHeader.GetString() );
	exchange->GetRequest().SetTimeoutSeconds( k_cSecServerListTimeout );
	ApplyProxyAuthorization( exchange->GetRequest() );
	const bool bAnswered = exchange->BYieldingSend();

	const int nStatus = exchange->GetStatus();
	KeyValues kvServerList( "serverlist" );
	if ( nStatus == k_EHTTPStatusCode407ProxyAuthenticationRequired )
	{
		ContentLog( "Failed to get \"%s\" from %s (HTTP Error %u, Proxy-Authenticate header: %s)", pchPath, pchAddress, nStatus,
			exchange->GetResponse().GetResponseHeaderValue( "Proxy-Authenticate", "" ) );
		return false;
	}
	if ( !bAnswered || nStatus != k_EHTTPStatusCode200OK || !exchange->BReadBody( kvServerList ) )
	{
		ContentLog( "Failed to get \"%s\" from %s (HTTP Error %u)", pchPath, pchAddress, nStatus );
		return false;
	}
	if ( kvServerList.GetBool( "deferred" ) )
		return false;

	ApplyServerList( kvServerList );
	ContentLog( "Got %d download sources via \"%s\" from %s", m_vecDownloadSources.Count(), pchPath, pchAddress );
	return true;
}

// Sources with a connection stay, whether the server lists them or not. Nothing can connect to one of type "Proxy". If such
// entries were kept, a list without any usable source would not be empty, and would not be asked for again.
void CDepotDownloadMgr::ApplyServerList( KeyValues &kvServerList )
{
	for ( int iSource = m_vecDownloadSources.Count() - 1; iSource >= 0; iSource-- )
	{
		const DownloadSource_t &source = *m_vecDownloadSources[iSource];
		const bool bNeeded = source.m_eType == k_EContentDownloadSourceTypeLCS && BHasLocalContentServerDepots();
		if ( source.m_vecConnections.IsEmpty() && !bNeeded )
			m_vecDownloadSources.Remove( iSource );
	}

	for ( KeyValues *pkv = kvServerList.GetFirstSectionKey(); pkv; pkv = pkv->GetNextSectionKey() )
	{
		auto pSource = AdoptRef( new DownloadSource_t );
		pSource->m_eType = EContentDownloadSourceTypeFromName( pkv->GetString( "type" ) );
		pSource->m_unSourceID = pkv->GetInt( "sourceid", pkv->GetInt( "csid" ) );
		if ( pSource->m_eType == k_EContentDownloadSourceTypeInvalid || pSource->m_eType == k_EContentDownloadSourceTypeProxy ||
			FindDownloadSource( pSource->GetKey() ) >= 0 )
			continue;

		pSource->m_strHost = pkv->GetString( "host" );
		pSource->m_strVHost = pkv->GetString( "vhost" );
		pSource->m_unCellID = pkv->GetInt( "cell", -1 );
		pSource->m_flLoad = pkv->GetFloat( "load" );
		pSource->m_flWeightedLoad = pkv->GetFloat( "weightedload" );
		m_vecDownloadSources.AddToTail( std::move( pSource ) );
	}
}

void CDepotDownloadMgr::OnBytesReceived( uint32 cubReceived )
{
	m_cubDataRatePeriod += cubReceived;
	if ( BIsUnset( m_timeDataRatePeriodStart ) )
	{
		m_timeDataRatePeriodStart = m_timeConnectionEpoch = CSTime();
		return;
	}
	if ( BHasLocalContentServerDepots() ||
		WholeSecondsSince( m_timeDataRatePeriodStart ) <= std::max( s_csecIncomingDataRatePeriod.GetInt(), 0 ) )
		return;

	m_avgDataRateMbps.AddSample( m_cubDataRatePeriod * 8.0 / m_timeDataRatePeriodStart.GetMicroSecsPassed() );
	ConsiderAnotherConnection( m_avgDataRateMbps.m_flAverage );
	m_cubDataRatePeriod = 0;
	m_timeDataRatePeriodStart.SetToServerTime();
}

// Another connection is worth trying for as long as the previous one has made the download faster.
void CDepotDownloadMgr::ConsiderAnotherConnection( double flRateMbps )
{
	if ( WholeSecondsSince( m_timeConnectionEpoch ) <= s_csecUpdateTargetNumConnectionsEpoch.GetInt() ||
		flRateMbps <= s_fMinDataRateToAttemptTwoConnectionsMbps.GetFloat() ||
		flRateMbps <= s_fDownloadRateImprovementToAddAnotherConnection.GetFloat() * m_flLastDataRateMbps ||
		m_nTargetConnections >= m_vecDownloadSources.Count() )
		return;

	m_nTargetConnections++;
	m_timeConnectionEpoch.SetToServerTime();
	ContentLog( "Increasing target number of download connections to %d (rate was %.3f, now %.3f)", m_nTargetConnections,
		m_flLastDataRateMbps, flRateMbps );
	m_flLastDataRateMbps = flRateMbps;
	StartConnecting();
}

void CDepotDownloadMgr::PrintDownloadSources() const
{
	Msg( "Download sources:\n" );
	for ( const DownloadSource_t *pSource : m_vecDownloadSources )
	{
		Msg( "- host %s, vhost %s, cell %u, %s (#%u), %u connections \n", pSource->m_strHost.Get(), pSource->m_strVHost.Get(),
			pSource->m_unCellID, PchNameFromEContentDownloadSourceType( pSource->m_eType ), pSource->m_unSourceID,
			pSource->m_vecConnections.Count() );
	}

	Msg( "Download jobs:\n" );
	for ( const CCSRequestProcessorJob *pJob : m_vecRequestProcessorJobs )
		pJob->PrintStatus();
}

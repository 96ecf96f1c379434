/*
 * Fills a game's server list and asks the servers for details, in passes. StartRefresh opens a
 * pass, and its source reads what SetFilters has stored, so the filters must be set first.
 * AddServer and RefreshServer queue record indices in m_RefreshList, and RunFrame moves them to
 * m_Queries as fast as the pacer allows. A reply or a timeout removes the query, updates the
 * record and reports it. EndPass closes the pass and clears m_pActiveResponse, which stays NULL
 * until a refresh sets it again.
 */
#include "clientdll/matchmaking/browser/serverlist.h"

#include "clientdll/matchmaking/browser/serverinfo.h"
#include "clientdll/user/favorites.h"
#include "common/settings/deployment.h"
#include "core0/system.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <math.h>

static ConVar s_flPingSurveyPercent( "ServerBrowserPingSurveySubmitPct", "5", FCVAR_TUNABLE );

namespace
{
constexpr int k_cMinPingSamples = 10;

// The address takes bits 16 to 47 and the port the 16 below, so two different pairs cannot share a
// key.
uint64 AddressKey( uint32 unIP, uint16 usQueryPort )
{
	return uint64( unIP ) << 16 | usQueryPort;
}

// A game may fill a field to its last byte.
template < int N >
CUtlString ReadField( const char ( &rgchField )[N] )
{
	return CUtlString( rgchField, strnlen( rgchField, N ) );
}
}  // namespace

// Only the Internet and spectator lists get a master server source; for the other types the
// pointer stays NULL and must be tested before use. The first list that needs g_MasterServerList
// loads it, and later ones share it.
CServerList::CServerList( EServerListType eType, ITavokMatchmakingServerListResponse *pResponse, CBrowserServices &services )
	: m_eType( eType ), m_services( services ), m_pSavedResponse( pResponse ), m_pActiveResponse( pResponse )
{
	if ( eType != k_EServerListInternet && eType != k_EServerListSpectator )
		return;

	m_pMasterServerGameServerSource = std::make_unique< CMasterServerGameServerSource >( *this );
	if ( !g_MasterServerList.BLoaded() )
		g_MasterServerList.Load( CMasterServerList::GetInstalledFileName(), services.GetGMSServers() );
}

CServerList::~CServerList()
{
	StopSource();
}

// The region is taken out of the filters and kept apart, while the other pairs are joined into one
// string. A key "map" with value "x" and a key "region" with value "3" give \map\x and region 3.
// If several regions are given, the first one counts.
void CServerList::SetFilters( AppId_t nAppID, std::span< const MatchMakingKeyValuePair_t > filters )
{
	m_nAppID = nAppID;
	m_szFilter[0] = '\0';
	std::optional< uint8 > ubRegion;
	for ( const MatchMakingKeyValuePair_t &filter : filters )
	{
		const CUtlString strKey = ReadField( filter.m_szKey ), strValue = ReadField( filter.m_szValue );
		if ( Q_stricmp( strKey, "region" ) != 0 )
			Q_strncat( m_szFilter, CFormatBuffer< 515 >( "\\%s\\%s", strKey.Get(), strValue.Get() ), sizeof( m_szFilter ) );
		else if ( !ubRegion )
			ubRegion = Q_atoi( strValue );
	}
	m_ubRegion = ubRegion.value_or( k_ubAnyRegion );
}

void CServerList::StartRefresh( bool bNewList )
{
	m_pActiveResponse = m_pSavedResponse;
	m_RefreshList.RemoveAll();
	m_Queries.RemoveAll();
	// The new number makes the known servers count as not yet queued. RefreshServer stamps a
	// server with it.
	m_nPass++;
	m_cEmptyMasters = 0;
	if ( bNewList )
	{
		// The survey reads the records, so it must come before they are deleted. The flag is
		// cleared only afterwards, because the survey itself sets it.
		SubmitPingSurvey();
		m_Servers.RemoveAll();
		m_bSurveySent = false;
	}

	for ( int iServer = 0; iServer < m_Servers.Count(); iServer++ )
	{
		// Servers that have never replied are not queued here. They get another query only if the
		// source lists them again.
		if ( m_Servers[iServer].m_bHasReplied )
			RefreshServer( iServer );
	}
	StartSource( bNewList );
	// Set even if nothing was queued, so that RunQueries still ends the pass and the game gets its
	// final report.
	m_bRefreshing = true;
}

void CServerList::StartSource( bool bNewList )
{
	CUtlVector< ListedServer_t > vecServers;
	switch ( m_eType )
	{
	case k_EServerListInternet:
	case k_EServerListSpectator:
		m_services.ReleaseGMSQuery( m_hGMSQuery );
		m_hGMSQuery = m_services.BeginGMSQuery( m_nAppID, m_ubRegion, m_szFilter );
		// A handle of 0 means that the service takes no query, and the masters are asked instead.
		// They are asked only for a new list; a refresh then makes do with the servers already
		// known.
		if ( m_hGMSQuery != 0 )
			m_pMasterServerGameServerSource->StopRefresh();
		else if ( bNewList )
		{
			g_MasterServerList.AddGMSServers( m_services.GetGMSServers() );
			m_pMasterServerGameServerSource->StartRefresh( m_services.GetBaseApp( m_nAppID ), m_ubRegion, m_szFilter );
		}
		break;
	case k_EServerListLAN:
		m_flLANBroadcastTime = CSocket::GetSocketThreadTime();
		m_Query.Broadcast();
		break;
	case k_EServerListFriends:
		vecServers = m_services.GetServersOfFriends();
		break;
	case k_EServerListFavorites:
		vecServers = m_services.GetFavorites( k_EFavoriteFlagFavorite );
		break;
	case k_EServerListHistory:
		vecServers = m_services.GetFavorites( k_EFavoriteFlagHistory );
		break;
	}

	for ( const ListedServer_t &server : vecServers )
		AddServer( server );
}

void CServerList::StopSource()
{
	// The handle is zeroed as it is released, so a second call does not release it again.
	m_services.ReleaseGMSQuery( std::exchange( m_hGMSQuery, 0 ) );
	if ( m_pMasterServerGameServerSource )
		m_pMasterServerGameServerSource->StopRefresh();
}

void CServerList::StopRefresh( bool bKeepResponse )
{
	// With both pointers cleared, the EndPass below reports nothing, and neither does a later
	// refresh.
	if ( !bKeepResponse )
		m_pSavedResponse = m_pActiveResponse = NULL;

	StopSource();
	m_Queries.RemoveAll();
	m_RefreshList.RemoveAll();
	m_pacer.ResetWindow();

	// The result must be worked out before the count it depends on is cleared.
	const EServerListResult eResult = BMastersListedNone() ? k_EServerListNoneListed : k_EServerListResponded;
	m_cEmptyMasters = 0;
	EndPass( eResult );
}

// The report comes last, because the game may begin the next pass from inside it.
void CServerList::EndPass( EServerListResult eResult )
{
	// Taking the pointer out makes the final report come once: a further EndPass finds NULL.
	// m_pSavedResponse keeps the object for the next refresh.
	ITavokMatchmakingServerListResponse *pResponse = std::exchange( m_pActiveResponse, nullptr );
	m_bRefreshing = false;
	m_flLANBroadcastTime.reset();
	SubmitPingSurvey();
	if ( pResponse )
		pResponse->OnListRefreshDone( this, eResult );
}

void CServerList::AddServer( const ListedServer_t &listed )
{
	AssertAsOrReturn( listed.m_unIP && listed.m_usQueryPort, "unIP && usPort" );

	// Two friends may play on one server, masters repeat the last address of a page, and a refresh lists everything again.
	int iServer = m_Servers.Find( listed.m_unIP, listed.m_usQueryPort );
	if ( iServer < 0 )
	{
		iServer = m_Servers.Add( listed.m_unIP, listed.m_usQueryPort );
		m_Servers[iServer].m_nAppID = listed.m_nAppID;
	}

	// What the source says of a known server may be new. A reply that would now be judged otherwise must come again.
	serverlist_serveritem_t &server = m_Servers[iServer];
	const bool bMisjudged = server.m_bHadSuccessfulResponse && server.m_cPlayers != server.CountPlayers( listed.m_nAuthPlayers );
	server.m_rtLastPlayed = listed.m_rtLastPlayed;
	server.m_nAuthPlayers = listed.m_nAuthPlayers;
	// If two friends play on one server, the first entry queues it and stamps it with this pass.
	// The second finds the stamp and queues it again only if the reply was misjudged.
	if ( server.m_nPass != m_nPass || bMisjudged )
		RefreshServer( iServer );
}

void CServerList::RefreshServer( int iServer )
{
	if ( !m_Servers.IsValidIndex( iServer ) )
		return;

	// SendQuery skips a server that has this flag set, so it must be cleared for the query to go
	// out.
	m_Servers[iServer].m_bHadSuccessfulResponse = false;
	m_Servers[iServer].m_nPass = m_nPass;
	m_RefreshList.AddToTail( iServer );
	// A game may ask for one server after the pass has ended. This opens the pass again, so the
	// reply and another final report reach the game.
	m_pActiveResponse = m_pSavedResponse;
	m_bRefreshing = true;
	if ( m_eType == k_EServerListLAN )
		m_flLANBroadcastTime = CSocket::GetSocketThreadTime();
}

bool CServerList::BAwaitsMasters() const
{
	return m_hGMSQuery != 0 || ( m_pMasterServerGameServerSource && !m_pMasterServerGameServerSource->BAllMastersIdle() );
}

bool CServerList::IsRefreshing() const
{
	return m_bRefreshing || BAwaitsMasters();
}

// A list of one app has one type of master. A list of all apps needs the word of every type.
bool CServerList::BMastersListedNone() const
{
	return m_cEmptyMasters >= ( m_nAppID != k_uAppIdInvalid ? 1 : CMasterServerList::k_cMasterTypes );
}

void CServerList::OnMasterListedNone()
{
	m_cEmptyMasters++;
	if ( BMastersListedNone() )
		EndPass( k_EServerListNoneListed );
}

void CServerList::RunFrame()
{
	ZPROF_SCOPE( "CServerList::RunFrame", ClientDLL );
	if ( !m_Query.RunFrame() )
		return;
	RunQueries();

	// A LAN pass has no list of expected servers, so it lasts until the broadcast itself has timed
	// out and no query is left. EndPass resets the time, which keeps this from firing again in the
	// next frame.
	if ( m_flLANBroadcastTime && m_RefreshList.IsEmpty() && m_Queries.IsEmpty() &&
		CSocket::GetSocketThreadTime() - *m_flLANBroadcastTime > CServerSocket::k_flQueryTimeout )
		EndPass( m_Servers.Count() > 0 ? k_EServerListResponded : k_EServerListNoneListed );
	if ( m_pMasterServerGameServerSource )
		RunMasters();
}

void CServerList::RunMasters()
{
	m_pMasterServerGameServerSource->RunFrame();
	if ( m_Servers.Count() >= k_cMaxServers )
	{
		StopSource();
		return EndPass( k_EServerListResponded );
	}

	// The masters' pending queries wait until the queue of servers has drained.
	if ( m_RefreshList.IsEmpty() )
		m_pMasterServerGameServerSource->SendPendingQueries();

	CUtlVector< GMSQueryResult_t > vecResults;
	// Until the results are there, the handle is kept and the next frame asks again.
	if ( m_hGMSQuery == 0 || !m_services.BTakeGMSResults( m_hGMSQuery, &vecResults ) )
		return;

	// With the handle gone, BAwaitsMasters no longer holds the pass open on its account, and
	// RunQueries can end it once the servers are done.
	m_hGMSQuery = 0;
	for ( const GMSQueryResult_t &result : vecResults )
		AddServer( { result.m_unServerIP, uint16( result.m_unServerPort ), m_nAppID, k_RTime32Nil, result.m_cAuthPlayers } );
	if ( m_Servers.Count() == 0 )
		EndPass( k_EServerListNoneListed );
}

void CServerList::RunQueries()
{
	// Overdue queries go first, since they take up room in the window. The flag is tested again
	// after each one, because the game may stop the list from inside the report.
	while ( m_bRefreshing && BTimeOutOneQuery() )
	{}
	if ( !m_bRefreshing )
		return;

	// After a reset to 1, the first frame allows 2 outstanding queries, the next 3, and so on up
	// to the pacer's limit.
	m_pacer.GrowWindow();
	while ( !m_RefreshList.IsEmpty() && m_Queries.Count() < m_pacer.GetWindow() )
	{
		const double flNow = CSocket::GetSocketThreadTime();
		if ( !m_pacer.BMaySend( flNow ) )
			return;
		SendQuery( m_RefreshList.PopHead(), flNow );
	}

	// An empty queue is not yet the end: replies may be outstanding, a LAN list waits for its
	// broadcast in RunFrame, and masters may still name servers.
	if ( !m_Queries.IsEmpty() || m_eType == k_EServerListLAN || BAwaitsMasters() )
		return;
	// Only a list fed by masters can end as "none listed" here. An empty list of favorites ends as
	// a normal one.
	EndPass( m_pMasterServerGameServerSource && m_Servers.Count() == 0 ? k_EServerListNoneListed : k_EServerListResponded );
}

// Returns false if no query is overdue.
bool CServerList::BTimeOutOneQuery()
{
	const double flNow = CSocket::GetSocketThreadTime();
	for ( int iQuery : m_Queries.Indices() )
	{
		// A copy, because the entry is removed before its values are used.
		const query_t query = m_Queries.Element( iQuery );
		if ( flNow - query.m_flSendTime <= CServerSocket::k_flQueryTimeout )
			continue;

		m_Queries.RemoveAt( iQuery );
		m_Servers[query.m_iServer].ApplyTimeOut();
		if ( m_pActiveResponse )
			m_pActiveResponse->OnServerNoReply( this, query.m_iServer );
		// The report may have changed m_Queries, so the loop must not go on over it. The caller
		// starts a new search instead.
		return true;
	}
	return false;
}

void CServerList::SendQuery( int iServer, double flNow )
{
	// A LAN server needs no query if it has replied to the broadcast while it was queued. If a game asks for a server twice in
	// a row, one query is enough; the replies to two queries could not be told apart.
	const serveritem_t &server = m_Servers[iServer];
	const uint64 ulKey = AddressKey( server.m_NetAdr.m_unIP, server.m_NetAdr.m_usQueryPort );
	// Returning before CountQuery leaves the rate and the budget untouched.
	if ( server.m_bHadSuccessfulResponse || m_Queries.HasElement( ulKey ) )
		return;

	m_Query.Send( netadr_t( server.m_NetAdr.m_unIP, server.m_NetAdr.m_usQueryPort ) );
	m_pacer.CountQuery();
	m_Queries.Insert( ulKey, { iServer, flNow } );
}

// One reply can describe both a game server and its relay. A LAN list then gets two records; in a
// list of favorites the first call uses up the query and the second finds none. A reply that does
// not fit the list's type, such as one from a mere relay in an Internet list, is ignored, and its
// query times out.
void CServerList::ServerDetailsReceived( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info )
{
	if ( info.m_usGamePort != 0 && m_eType != k_EServerListSpectator )
		ApplyServerReply( adrFrom, flTimeReceived, info, false );
	if ( info.m_usSpectatorPort != 0 && m_eType != k_EServerListInternet )
		ApplyServerReply( adrFrom, flTimeReceived, info, true );
}

void CServerList::ApplyServerReply( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info, bool bSpectator )
{
	// A LAN server that answers the broadcast has no query of its own, so its ping counts from the
	// broadcast: sent at 10.00 and answered at 10.03 gives 0.03 seconds. In other lists the index
	// stays -1 without a query, and the reply is dropped below.
	query_t query = { -1, m_flLANBroadcastTime.value_or( -HUGE_VAL ) };
	const int iQuery = m_Queries.Find( AddressKey( adrFrom.ip, adrFrom.port ) );
	if ( iQuery != m_Queries.InvalidIndex() )
	{
		query = m_Queries.Element( iQuery );
		m_Queries.RemoveAt( iQuery );
	}
	// The query's index is replaced, because a game server and a relay at one address have
	// separate records.
	if ( m_eType == k_EServerListLAN )
		query.m_iServer = FindOrAddLANServer( adrFrom, bSpectator );
	if ( query.m_iServer < 0 )
		return;

	// The record is updated even if the app does not match and the game hears nothing of it.
	m_Servers[query.m_iServer].ApplyReply( info, bSpectator, flTimeReceived - query.m_flSendTime );
	if ( m_pActiveResponse && BReportsApp( info.m_nAppID ) )
		m_pActiveResponse->OnServerReplied( this, query.m_iServer );
}

// Returns -1 if the list is full, or if the server has replied before: in a refresh it gets the broadcast and a query.
int CServerList::FindOrAddLANServer( const netadr_t &adr, bool bRelay )
{
	const int iServer = m_Servers.Find( adr.ip, adr.port, bRelay );
	if ( iServer >= 0 )
		return m_Servers[iServer].m_bHadSuccessfulResponse ? -1 : iServer;
	return m_Servers.Count() < k_cMaxServers ? m_Servers.Add( adr.ip, adr.port, bRelay ) : -1;
}

// The replies of the older engine family do not say which of its games the server runs.
bool CServerList::BReportsApp( AppId_t nAppID ) const
{
	return m_nAppID == k_uAppIdInvalid || m_nAppID == nAppID ||
		( nAppID == AppId_t( g_AppIDFerrox.GetInt() ) && m_nAppID <= AppId_t( g_AppIDLastFerrox.GetInt() ) );
}

// A few clients tell the service what they have measured, once for each new list.
void CServerList::SubmitPingSurvey()
{
	// The order of the tests matters. The flag is set only once the list has servers and an app,
	// so an early call does not use up the chance. It is set before the draw, so a list that loses
	// the draw is not drawn again. At 5 percent, about one list in 20 goes on.
	if ( m_eType != k_EServerListInternet || m_Servers.Count() == 0 || m_nAppID == k_uAppIdInvalid ||
		std::exchange( m_bSurveySent, true ) || WeakRandomFloat( 0, 100 ) >= s_flPingSurveyPercent.GetFloat() )
		return;

	const CUtlVector< GameServerPingSample_t > vecSamples = m_Servers.GetPingSamples();
	// With fewer than 10 samples nothing is sent, and the list does not try again.
	if ( vecSamples.Count() >= k_cMinPingSamples )
		m_services.SendGameServerPingSample( m_nAppID, { vecSamples.begin(), vecSamples.end() } );
}

DEFINE_VALIDATE( CServerList, m_Servers, m_RefreshList, m_Queries, m_Query, m_pMasterServerGameServerSource )

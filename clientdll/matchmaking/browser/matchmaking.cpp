/*
 * Runs a game's server lists and its queries to single servers, both from RunFrame. A list's
 * handle is its pointer, which FindList looks up before use; a single query's handle is its index
 * in m_listServerSimpleQuery. The game's response objects may call back into this class while a
 * list or query is still on the stack, so nothing is deleted on request: released lists go at the
 * start of a frame and finished queries at its end. Reset waits in the same way, through
 * m_bInFrame and m_bResetWanted.
 */
#include "clientdll/matchmaking/browser/matchmaking.h"

#include "clientdll/matchmaking/browser/serverlist.h"
#include "clientdll/matchmaking/browser/serverping.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

static CServerList *StartList( CServerList *pList, AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters )
{
	// *ppFilters points to one array of cFilters pairs, not to an array of pointers. A count of 0
	// or a null array gives an empty span.
	if ( ppFilters )
		pList->SetFilters(
			nAppID, cFilters > 0 && *ppFilters ? std::span( *ppFilters, cFilters ) : std::span< MatchMakingKeyValuePair_t >() );
	pList->StartRefresh( true );
	return pList;
}

CTavokMatchMaking::CTavokMatchMaking()
{
	// An empty entry takes index 0, so no real query gets the handle 0.
	m_listServerSimpleQuery.AddToTail();
}

CTavokMatchMaking::~CTavokMatchMaking()
{
	DeleteAll();
}

void CTavokMatchMaking::RunFrame()
{
	// The exchange returns the old value, so a call from inside a report, or from a second thread
	// during a frame, returns here without touching the lists.
	if ( m_bInFrame.exchange( true ) )
		return;

	ZPROF_SCOPE( "CTavokMatchMaking::RunFrame", ClientDLL );
	// No list is running yet at this point, so none is deleted from under its own RunFrame.
	DeleteReleasedLists();

	// If a game begins a list from inside a report, that list waits for the next frame. Otherwise, empty lists that begin each
	// other would keep this loop running for ever.
	for ( int iList = 0, cLists = m_listServerQuery.Count(); iList < cLists && !m_bResetWanted; iList++ )
		m_listServerQuery[iList]->RunFrame();

	// The walk starts at the empty entry, hence the null test. A query that a report begins is
	// added at the tail and still gets its turn in this frame. Entries are freed only after the
	// walk, so the index stays good for Next.
	for ( int iQuery = 0; iQuery != m_listServerSimpleQuery.InvalidIndex(); iQuery = m_listServerSimpleQuery.Next( iQuery ) )
	{
		CServerPing *pPing = m_listServerSimpleQuery[iQuery].get();
		if ( pPing && !pPing->BIsFinished() && !m_bResetWanted )
			pPing->RunFrame();
	}
	DeleteFinishedQueries();

	// This must be cleared before Reset is called. Otherwise Reset would take the frame for a
	// running one and return without doing anything.
	m_bInFrame = false;
	if ( m_bResetWanted )
		Reset();
}

void CTavokMatchMaking::Reset()
{
	// The wish is noted before the test. If a frame is running, its loops stop calling lists and
	// queries, and RunFrame calls Reset again at its end.
	m_bResetWanted = true;
	if ( m_bInFrame.exchange( true ) )
		return;

	DeleteAll();
	// The server lists are deleted first, because those that ask master servers work with this
	// list.
	g_MasterServerList.SaveAndUnload();
	m_bResetWanted = false;
	m_bInFrame = false;
}

void CTavokMatchMaking::DeleteReleasedLists()
{
	for ( CServerList *pList : m_listServerQuery_Release )
	{
		// A game may release a list twice before the next frame, which queues it twice. Only the
		// first entry still finds it in m_listServerQuery, so it is deleted once.
		if ( m_listServerQuery.FindAndRemove( pList ) )
			delete pList;
	}
	m_listServerQuery_Release.RemoveAll();
}

void CTavokMatchMaking::DeleteFinishedQueries()
{
	for ( int iQuery : m_listServerSimpleQuery.Indices() )
	{
		if ( m_listServerSimpleQuery[iQuery] && m_listServerSimpleQuery[iQuery]->BIsFinished() )
			m_listServerSimpleQuery.Free( iQuery );
	}
}

void CTavokMatchMaking::DeleteAll()
{
	// Lists that were already released are now queued twice, which DeleteReleasedLists allows for.
	m_listServerQuery_Release.AddVectorToTail( m_listServerQuery );
	DeleteReleasedLists();
	// The adapters are cleared after the lists that report to them are gone. This also drops their
	// handles, which now point to deleted lists.
	for ( CResponseAdapter_v001 &adapter : m_rgAdapters )
		adapter = {};

	m_listServerSimpleQuery.RemoveAll();
	// RemoveAll has taken the entry at index 0 too, so it is put back as in the constructor.
	m_listServerSimpleQuery.AddToTail();
}

// m_listServerQuery owns the new list until DeleteReleasedLists deletes it. The list is not
// started yet; that is left to StartList.
CServerList *CTavokMatchMaking::AddList( EServerListType eType, ITavokMatchmakingServerListResponse *pResponse )
{
	m_listServerQuery.AddToTail( new CServerList( eType, pResponse, m_services ) );
	return m_listServerQuery.Tail();
}

CServerList *CTavokMatchMaking::FindList( HServerListQuery hList ) const
{
	// The cast pointer is only compared until it is found, so a handle of a deleted list is not
	// dereferenced.
	CServerList *pList = static_cast< CServerList * >( hList );
	return m_listServerQuery.HasElement( pList ) ? pList : NULL;
}

HServerListQuery CTavokMatchMaking::BeginInternetServerQuery(
	AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListInternet, pResponse ), nAppID, ppFilters, cFilters );
}

HServerListQuery CTavokMatchMaking::BeginLANServerQuery( AppId_t nAppID, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListLAN, pResponse ), nAppID, NULL, 0 );
}

HServerListQuery CTavokMatchMaking::BeginFriendsServerQuery(
	AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListFriends, pResponse ), nAppID, ppFilters, cFilters );
}

HServerListQuery CTavokMatchMaking::BeginFavoritesServerQuery(
	AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListFavorites, pResponse ), nAppID, ppFilters, cFilters );
}

HServerListQuery CTavokMatchMaking::BeginHistoryServerQuery(
	AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListHistory, pResponse ), nAppID, ppFilters, cFilters );
}

HServerListQuery CTavokMatchMaking::BeginSpectatorServerQuery(
	AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters, ITavokMatchmakingServerListResponse *pResponse )
{
	return StartList( AddList( k_EServerListSpectator, pResponse ), nAppID, ppFilters, cFilters );
}

void CTavokMatchMaking::ReleaseServerQuery( HServerListQuery hList )
{
	if ( CServerList *pList = FindList( hList ) )
	{
		pList->StopRefresh( false );
		// The list may be the one whose report is making this call, so it is only queued here.
		// Until the next frame deletes it, FindList still finds it.
		m_listServerQuery_Release.AddToTail( pList );
	}
}

// Does not return NULL. An unknown handle, or an index without a server, gets one static empty
// item. All such calls share and clear it, so a pointer from an earlier one sees the same item.
serveritem_t *CTavokMatchMaking::GetServerQueryItem( HServerListQuery hList, int32 iServer )
{
	CServerList *pList = FindList( hList );
	if ( serveritem_t *pServer = pList ? pList->GetServer( iServer ) : NULL )
		return pServer;

	// The game may have written to it.
	static serveritem_t s_itemEmpty;
	s_itemEmpty = {};
	return &s_itemEmpty;
}

void CTavokMatchMaking::StopServerQuery( HServerListQuery hList )
{
	if ( CServerList *pList = FindList( hList ) )
		pList->StopRefresh( true );
}

void CTavokMatchMaking::RequeryServerQuery( HServerListQuery hList )
{
	// The list is started again without SetFilters and keeps its handle.
	if ( CServerList *pList = FindList( hList ) )
		pList->StartRefresh( false );
}

bool CTavokMatchMaking::BServerQueryRefreshing( HServerListQuery hList )
{
	const CServerList *pList = FindList( hList );
	return pList && pList->IsRefreshing();
}

int32 CTavokMatchMaking::GetServerQueryItemCount( HServerListQuery hList )
{
	const CServerList *pList = FindList( hList );
	return pList ? pList->ServerCount() : 0;
}

void CTavokMatchMaking::RequeryServerQueryItem( HServerListQuery hList, int32 iServer )
{
	if ( CServerList *pList = FindList( hList ) )
		pList->RefreshServer( iServer );
}

HServerSimpleQuery CTavokMatchMaking::BeginSimplePingQuery( uint32 unIP, uint16 usPort, ITavokServerPingResponse *pResponse )
{
	// The new index is the handle. The players and rules queries below build the same class with
	// the same address arguments, so the type of pResponse alone tells it what to ask for.
	return m_listServerSimpleQuery.AddToTail( std::make_unique< CServerPing >( netadr_t( unIP, usPort ), pResponse ) );
}

HServerSimpleQuery CTavokMatchMaking::BeginSimplePlayersQuery(
	uint32 unIP, uint16 usPort, ITavokServerPlayersResponse *pResponse )
{
	return m_listServerSimpleQuery.AddToTail( std::make_unique< CServerPing >( netadr_t( unIP, usPort ), pResponse ) );
}

HServerSimpleQuery CTavokMatchMaking::BeginSimpleRulesQuery( uint32 unIP, uint16 usPort, ITavokServerRulesResponse *pResponse )
{
	return m_listServerSimpleQuery.AddToTail( std::make_unique< CServerPing >( netadr_t( unIP, usPort ), pResponse ) );
}

void CTavokMatchMaking::CancelSimpleQuery( HServerSimpleQuery hQuery )
{
	// Index 0 is valid but holds a null pointer, so it needs its own test. The query is finished
	// and not freed, since the call may come from its own report; DeleteFinishedQueries frees it
	// later.
	if ( hQuery != 0 && m_listServerSimpleQuery.IsValidIndex( hQuery ) )
		m_listServerSimpleQuery[hQuery]->Finish();
}

HServerListQuery CTavokMatchMaking::ListOfKind( int32 eType ) const
{
	// As unsigned, -1 becomes 4294967295, so one comparison refuses negative kinds and those that
	// are too large.
	return uint32( eType ) < std::size( m_rgAdapters ) ? m_rgAdapters[eType].m_pList : NULL;
}

void CTavokMatchMaking::BeginServerQueryByKind( int32 eType, AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters,
	uint32 cFilters, ITavokMatchmakingServerListResponse_v001 *pResponse )
{
	if ( uint32( eType ) >= std::size( m_rgAdapters ) )
		return;

	CResponseAdapter_v001 &adapter = m_rgAdapters[eType];
	// Each kind has one list, which later calls start again with a new response. A new list is
	// made if the stored handle is NULL or its list has been deleted. The list keeps the adapter's
	// address, so m_rgAdapters must not move.
	if ( !FindList( adapter.m_pList ) )
		adapter.m_pList = AddList( EServerListType( eType ), &adapter );
	// Set before the start, so that a report made while starting already goes to the new object.
	adapter.m_pResponse = pResponse;
	StartList( adapter.m_pList, nAppID, ppFilters, cFilters );
}

// The older response interface has no list handle, so the adapter drops it and passes on the rest.
// With a NULL response the reports are discarded.
void CTavokMatchMaking::CResponseAdapter_v001::OnServerReplied( HServerListQuery, int32 iServer )
{
	if ( m_pResponse )
		m_pResponse->OnServerReplied( iServer );
}

void CTavokMatchMaking::CResponseAdapter_v001::OnServerNoReply( HServerListQuery, int32 iServer )
{
	if ( m_pResponse )
		m_pResponse->OnServerNoReply( iServer );
}

void CTavokMatchMaking::CResponseAdapter_v001::OnListRefreshDone( HServerListQuery, int32 nResult )
{
	if ( m_pResponse )
		m_pResponse->OnListRefreshDone( nResult );
}

void CTavokMatchMaking::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CTavokMatchMaking", this, pchName );
	ValidateOwned( m_services, m_listServerQuery_Release, m_listServerQuery );
	for ( CServerList *pList : m_listServerQuery )
		ValidateOwned( pList );
	ValidateOwned( m_listServerSimpleQuery );
	for ( const std::unique_ptr< CServerPing > &pPing : m_listServerSimpleQuery )
		ValidateOwned( pPing );
	// The master list is a heap object that no other object holds, so its memory is accounted for
	// here.
	ValidateOwned( &g_MasterServerList );
}

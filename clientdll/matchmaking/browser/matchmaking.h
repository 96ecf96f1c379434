#pragma once

// The server browser. It runs in the game's own process, on the game's thread, and sends its datagrams from there. The
// client object holds the only one and hands it out as IClientMatchmakingServers:
//
//	HServerListQuery hList = pBrowser->BeginInternetServerQuery( nAppID, &pFilters, cFilters, &response );
//	pClient->RunFrame();                                     // each frame; all reports come from inside this call
//	... response.OnServerReplied( hList, iServer ):          pBrowser->GetServerQueryItem( hList, iServer )
//	... response.OnListRefreshDone( hList, nResult )
//	pBrowser->ReleaseServerQuery( hList );
//
//  - A game calls the browser from one thread at a time. It may call anything from inside a report.
//  - Lists and queries are therefore deleted only by RunFrame, when none of them is reporting.
//  - A handle that is unknown does nothing, and gives 0, false or an empty record.
//
// serverlist.h has the lists, serverping.h the queries to single servers.

#include "clientdll/matchmaking/browser/browserservices.h"
#include "public/core1/utllinkedlist.h"
#include "interfaces/iclientmatchmakingservers.h"

#include <atomic>
#include <memory>

class CServerList;
class CServerPing;

class CTavokMatchMaking final : public IClientMatchmakingServers
{
public:
	CTavokMatchMaking();
	~CTavokMatchMaking();

	// For the client object.

	CBrowserServices &GetServices() { return m_services; }

	// Does nothing if a frame is already running.
	void RunFrame();

	// Deletes all lists and queries without a report, and saves and unloads g_MasterServerList. If a frame is running,
	// that happens at its end.
	void Reset();

	void Validate( CValidator &validator, const char *pchName );

	// Lists. ppFilters points to a pointer to the first filter. If it is NULL, the app id is ignored too.

	HServerListQuery BeginInternetServerQuery( AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse *pResponse ) override;
	HServerListQuery BeginLANServerQuery( AppId_t nAppID, ITavokMatchmakingServerListResponse *pResponse ) override;
	HServerListQuery BeginFriendsServerQuery( AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse *pResponse ) override;
	HServerListQuery BeginFavoritesServerQuery( AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse *pResponse ) override;
	HServerListQuery BeginHistoryServerQuery( AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse *pResponse ) override;
	HServerListQuery BeginSpectatorServerQuery( AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse *pResponse ) override;

	// The list reports nothing more. Its handle and its records stay valid until the next frame.
	void ReleaseServerQuery( HServerListQuery hList ) override;
	serveritem_t *GetServerQueryItem( HServerListQuery hList, int32 iServer ) override;
	void StopServerQuery( HServerListQuery hList ) override;
	void RequeryServerQuery( HServerListQuery hList ) override;
	bool BServerQueryRefreshing( HServerListQuery hList ) override;
	int32 GetServerQueryItemCount( HServerListQuery hList ) override;
	void RequeryServerQueryItem( HServerListQuery hList, int32 iServer ) override;

	// Queries to one server. A handle is never 0, and is used again once its query has ended.

	HServerSimpleQuery BeginSimplePingQuery( uint32 unIP, uint16 usPort, ITavokServerPingResponse *pResponse ) override;
	HServerSimpleQuery BeginSimplePlayersQuery( uint32 unIP, uint16 usPort, ITavokServerPlayersResponse *pResponse ) override;
	HServerSimpleQuery BeginSimpleRulesQuery( uint32 unIP, uint16 usPort, ITavokServerRulesResponse *pResponse ) override;
	void CancelSimpleQuery( HServerSimpleQuery hQuery ) override;

	// The first interface version has one list of each EServerListType, which a new request restarts.

	void BeginServerQueryByKind( int32 eType, AppId_t nAppID, MatchMakingKeyValuePair_t **ppFilters, uint32 cFilters,
		ITavokMatchmakingServerListResponse_v001 *pResponse ) override;
	serveritem_t *GetServerQueryItemByKind( int32 eType, int32 iServer ) override
	{
		return GetServerQueryItem( ListOfKind( eType ), iServer );
	}
	void StopServerQueryByKind( int32 eType ) override { StopServerQuery( ListOfKind( eType ) ); }
	void RequeryServerQueryByKind( int32 eType ) override { RequeryServerQuery( ListOfKind( eType ) ); }
	bool BServerQueryRefreshingByKind( int32 eType ) override { return BServerQueryRefreshing( ListOfKind( eType ) ); }
	int32 GetServerQueryItemCountByKind( int32 eType ) override { return GetServerQueryItemCount( ListOfKind( eType ) ); }
	void RequeryServerQueryItemByKind( int32 eType, int32 iServer ) override
	{
		RequeryServerQueryItem( ListOfKind( eType ), iServer );
	}

private:
	// Passes a list's reports on to a response object of the first version.
	struct CResponseAdapter_v001 final : ITavokMatchmakingServerListResponse
	{
		void OnServerReplied( HServerListQuery, int32 iServer ) override;
		void OnServerNoReply( HServerListQuery, int32 iServer ) override;
		void OnListRefreshDone( HServerListQuery, int32 nResult ) override;

		CServerList *m_pList = NULL;
		ITavokMatchmakingServerListResponse_v001 *m_pResponse = NULL;
	};

	CServerList *AddList( EServerListType eType, ITavokMatchmakingServerListResponse *pResponse );
	CServerList *FindList( HServerListQuery hList ) const;
	HServerListQuery ListOfKind( int32 eType ) const;
	void DeleteReleasedLists();
	void DeleteFinishedQueries();
	void DeleteAll();

	CBrowserServices m_services;
	CResponseAdapter_v001 m_rgAdapters[k_EServerListSpectator + 1];
	CUtlVector< CServerList * > m_listServerQuery;          // owned
	CUtlVector< CServerList * > m_listServerQuery_Release;  // lists of m_listServerQuery that the next frame deletes

	// The index is the handle. A NULL entry occupies index 0.
	CUtlLinkedList< std::unique_ptr< CServerPing > > m_listServerSimpleQuery;

	// Atomic, because any thread may shut the client down.
	std::atomic< bool > m_bInFrame = false;
	std::atomic< bool > m_bResetWanted = false;
};

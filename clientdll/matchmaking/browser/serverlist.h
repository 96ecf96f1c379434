#pragma once

// One list of game servers. A "pass" gets addresses from the list's source, sends each server a details query at the pace
// of CQueryPacer, reports each reply and each silence to the game's response object, and then reports its end, once.
//
// The game may call anything from inside a report. So the state is complete before each report, and no index, iterator
// or reference is used after one. The browser never deletes a list while its frame runs.

#include "clientdll/matchmaking/browser/browserservices.h"
#include "clientdll/matchmaking/browser/gameserversource.h"
#include "clientdll/matchmaking/browser/querypacer.h"
#include "clientdll/matchmaking/browser/serverrecords.h"
#include "clientdll/matchmaking/browser/serversocket.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlmap.h"

class CServerList final : public IMasterServerResponse, public IServerRefreshResponse
{
public:
	// An internet or spectator list ends its pass when it has this many records. A LAN list ignores further servers.
	static constexpr int k_cMaxServers = 30000;

	// The list's address is its handle in the reports.
	CServerList( EServerListType eType, ITavokMatchmakingServerListResponse *pResponse, CBrowserServices &services );
	~CServerList();

	// Masters get the filters as one string, all but "region". Replies of other apps are recorded and not reported.
	void SetFilters( AppId_t nAppID, std::span< const MatchMakingKeyValuePair_t > filters );

	// Begins a pass. With bNewList, deletes all records first. Otherwise the servers that have replied are queried again, and
	// so are the servers that the source lists again. No server gets a second record.
	void StartRefresh( bool bNewList );

	// With bKeepResponse, a running pass reports its end. Without, the list never reports again.
	void StopRefresh( bool bKeepResponse );

	// Both put one server into the queue, and begin a pass if none is running. AddServer queues a server once in a pass, and
	// again if a new count of players would change the number that the server's reply has shown.
	void AddServer( const ListedServer_t &listed );
	void RefreshServer( int iServer );

	bool IsRefreshing() const;
	int ServerCount() const { return m_Servers.Count(); }
	int CountOutstandingQueries() const { return m_Queries.Count(); }
	serveritem_t *GetServer( int iServer ) const { return m_Servers.IsValidIndex( iServer ) ? &m_Servers[iServer] : NULL; }

	void RunFrame();

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr uint8 k_ubAnyRegion = 255;

	struct query_t
	{
		int m_iServer;
		double m_flSendTime;
	};

	void OnMasterListedServer( uint32 unIP, uint16 usQueryPort ) override { AddServer( { unIP, usQueryPort } ); }
	void OnMasterListedNone() override;
	void ServerDetailsReceived( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info ) override;

	void StartSource( bool bNewList );
	void StopSource();
	void RunMasters();
	bool BAwaitsMasters() const;
	bool BMastersListedNone() const;

	void RunQueries();
	bool BTimeOutOneQuery();
	void SendQuery( int iServer, double flNow );
	void ApplyServerReply( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info, bool bSpectator );
	int FindOrAddLANServer( const netadr_t &adr, bool bRelay );
	bool BReportsApp( AppId_t nAppID ) const;

	void EndPass( EServerListResult eResult );
	void SubmitPingSurvey();

	const EServerListType m_eType;
	CBrowserServices &m_services;
	ITavokMatchmakingServerListResponse *m_pSavedResponse;
	ITavokMatchmakingServerListResponse *m_pActiveResponse;  // NULL from the end of a pass until the next begins

	AppId_t m_nAppID = k_uAppIdInvalid;  // 0 is any app
	uint8 m_ubRegion = k_ubAnyRegion;
	char m_szFilter[512] = "";

	CServerRecords m_Servers;
	CUtlLinkedList< int > m_RefreshList;   // the servers that wait for their query
	CUtlMap< uint64, query_t > m_Queries;  // the outstanding queries, by address
	CServerSocket m_Query{ *this, k_EServerQueryDetails };
	CQueryPacer m_pacer = CQueryPacer::FromRegistry();
	bool m_bRefreshing = false;
	int m_nPass = 0;  // counts the calls of StartRefresh
	bool m_bSurveySent = false;

	// Internet and spectator lists ask through the user's session if they may, and otherwise over UDP.
	TavokAPICall_t m_hGMSQuery = 0;
	std::unique_ptr< CMasterServerGameServerSource > m_pMasterServerGameServerSource;
	int m_cEmptyMasters = 0;

	// On the socket thread's clock. A LAN list's pass ends one query time-out after it.
	std::optional< double > m_flLANBroadcastTime;
};

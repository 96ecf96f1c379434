#pragma once

// Asks the game master servers (GMS) for lists of game servers, through the user's CM session instead of over UDP.
// These are the bodies of the IClientMatchmaking methods of the same names.
//
//	TavokAPICall_t hQuery = queries.BeginGMSQuery( nAppID, k_nGMSRegionAny, "\\secure\\1" );
//	if ( int cServers = queries.PollGMSQuery( hQuery ); cServers > 0 )    // in a later frame
//		queries.GetGMSQueryResults( hQuery, pResults, cServers * sizeof( GMSQueryResult_t ) );
//	queries.ReleaseGMSQuery( hQuery );
//
// A handle that is released, or is not a query of this user, asserts and gives the result of a failed query.

#include "clientdll/user/base/userpart.h"
#include "core1/netadr.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/types/matchmaking.h"

#include <span>

class CUser;

constexpr int32 k_nGMSRegionAny = 255;

class CMasterServerQueries final : public CUserPart
{
public:
	explicit CMasterServerQueries( CUser &user );

	// The master servers that the CM has announced.
	int32 GetGMSServerCount() const { return GetServers().size(); }
	bool GetGMSServerAddress( int32 iServer, uint32 *punIP, uint16 *pusPort ) const;

	// Returns 0 while logged off, and for an app whose queries must go over UDP.
	TavokAPICall_t BeginGMSQuery( AppId_t nAppID, int32 nRegion, const char *pchFilter );

	// Returns -1 until the reply has come, then the number of servers; 0 after a failure.
	int32 PollGMSQuery( TavokAPICall_t hQuery ) const;

	// Returns how many results it copied; -1 unless the query has succeeded.
	int32 GetGMSQueryResults( TavokAPICall_t hQuery, GMSQueryResult_t *pResults, int32 cubResults ) const;

	void ReleaseGMSQuery( TavokAPICall_t hQuery );

	// Reports measured pings to the service. Fewer than 10 samples are not worth a message.
	void SendGameServerPingSample( AppId_t nAppID, int32 cSamples, const GameServerPingSample_t *pSamples );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CJobQueryMasterGameServer;

	void OnAccountChanged( CTavokID ) override {}  // the caller releases its queries

	// A query is pending while its job exists.
	struct Query_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecServers.Validate( validator, pchName ); }

		bool m_bAnswered = false;
		CUtlVector< GMSQueryResult_t > m_vecServers;
	};

	std::span< const netadr_t > GetServers() const;

	CUser &m_user;
	CUtlMap< JobID_t, Query_t > m_mapQueries;  // from BeginGMSQuery until ReleaseGMSQuery
};

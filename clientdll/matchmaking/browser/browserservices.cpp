/*
 * Calls the engine's proxies under m_mutex and copies what they return into vectors that the
 * caller owns. One set of proxies is held at a time, from SetClientInterfaces until
 * ForgetClientInterfaces clears it. A GMS query runs from BeginGMSQuery through repeated calls of
 * BTakeGMSResults until one returns true, and m_vecGMSQueries holds its handle for that time.
 * ReleaseGMSQuery is also called with the lock already held, so the mutex must let its owner lock
 * it again.
 */
#include "clientdll/matchmaking/browser/browserservices.h"

#include "core0/strtools.h"
#include "interfaces/iclientapps.h"
#include "interfaces/iclientfriends.h"
#include "interfaces/iclientmatchmaking.h"

#include <algorithm>
#include <mutex>

// A friend's query port has this value or the next if the server takes queries on its game port.
static constexpr uint16 k_usFirstSharedQueryPort = 65534;

void CBrowserServices::SetClientInterfaces( const Interfaces_t &interfaces )
{
	std::lock_guard lock( m_mutex );
	// The matchmaking proxy alone tells whether a set is held, so a set without it can be replaced
	// by the next call.
	if ( !m_interfaces.m_pMatchmaking )
		m_interfaces = interfaces;
}

void CBrowserServices::ForgetClientInterfaces( HTavokPipe hPipe, HTavokUser hUser )
{
	std::lock_guard lock( m_mutex );
	// An invalid hUser stands for the whole pipe and matches whichever user the proxies belong to.
	if ( hPipe != m_interfaces.m_hPipe || ( hUser != k_hTavokUserInvalid && hUser != m_interfaces.m_hUser ) )
		return;
	// This must come before the proxies are cleared, because ReleaseGMSQuery calls through
	// m_pMatchmaking. Each call removes one handle, which ends the loop.
	while ( !m_vecGMSQueries.IsEmpty() )
		ReleaseGMSQuery( m_vecGMSQueries.Tail() );
	m_interfaces = {};
}

CUtlVector< ListedServer_t > CBrowserServices::GetFavorites( uint32 unFlags )
{
	std::lock_guard lock( m_mutex );
	IClientMatchmaking *pMatchmaking = m_interfaces.m_pMatchmaking;
	CUtlVector< ListedServer_t > vecServers;
	for ( int i = 0, cFavorites = pMatchmaking ? pMatchmaking->GetFavoriteGameCount() : 0; i < cFavorites; i++ )
	{
		ListedServer_t server;
		uint16 usConnectionPort = 0;
		uint32 unFlagsOfServer = 0;
		pMatchmaking->GetFavoriteGame( i, &server.m_nAppID, &server.m_unIP, &usConnectionPort, &server.m_usQueryPort,
			&unFlagsOfServer, &server.m_rtLastPlayed );
		// One common bit is enough: flags 3 match a server with flags 1 or 2, and flags 0 match
		// none.
		if ( unFlagsOfServer & unFlags )
			vecServers.AddToTail( server );
	}
	return vecServers;
}

CUtlVector< ListedServer_t > CBrowserServices::GetServersOfFriends()
{
	constexpr int32 k_nFlags = k_EFriendFlagFriend | k_EFriendFlagClanMember;

	std::lock_guard lock( m_mutex );
	IClientFriends *pFriends = m_interfaces.m_pFriends;
	CUtlVector< ListedServer_t > vecServers;
	for ( int i = 0, cFriends = pFriends ? pFriends->GetFriendCount( k_nFlags ) : 0; i < cFriends; i++ )
	{
		FriendGamePlayed_t played;
		if ( !pFriends->GetFriendGamePlayed( pFriends->GetFriendByIndex( i, k_nFlags ), &played ) || played.m_unGameIP == 0 ||
			played.m_usGamePort == 0 || played.m_usQueryPort == 0 )
			continue;

		// With query port 65535 and game port 27015 the server is asked on 27015; a query port of
		// 27016 is used as it is.
		const uint16 usPort = played.m_usQueryPort >= k_usFirstSharedQueryPort ? played.m_usGamePort : played.m_usQueryPort;
		vecServers.AddToTail( { played.m_unGameIP, usPort, played.m_gameID.AppID() } );
	}
	return vecServers;
}

CUtlVector< netadr_t > CBrowserServices::GetGMSServers()
{
	std::lock_guard lock( m_mutex );
	IClientMatchmaking *pMatchmaking = m_interfaces.m_pMatchmaking;
	CUtlVector< netadr_t > vecMasters;
	for ( int i = 0, cMasters = pMatchmaking ? pMatchmaking->GetGMSServerCount() : 0; i < cMasters; i++ )
	{
		netadr_t adr;
		if ( pMatchmaking->GetGMSServerAddress( i, &adr.ip, &adr.port ) )
			vecMasters.AddToTail( adr );
	}
	return vecMasters;
}

AppId_t CBrowserServices::GetBaseApp( AppId_t nAppID )
{
	std::lock_guard lock( m_mutex );
	char szGameID[128] = "";
	if ( !m_interfaces.m_pApps || m_interfaces.m_pApps->GetAppData( nAppID, "gameid", szGameID, sizeof( szGameID ) ) <= 0 )
		return nAppID;

	// The value is a decimal 64-bit game ID. Its app part is used only if its type is a mod.
	const CGameID gameID( Q_strtoui64( szGameID, NULL, 10 ) );
	return gameID.GetType() == k_EGameIDTypeMod ? gameID.AppID() : nAppID;
}

TavokAPICall_t CBrowserServices::BeginGMSQuery( AppId_t nAppID, uint8 ubRegion, const char *pchFilter )
{
	std::lock_guard lock( m_mutex );
	IClientMatchmaking *pMatchmaking = m_interfaces.m_pMatchmaking;
	const TavokAPICall_t hQuery = pMatchmaking ? pMatchmaking->BeginGMSQuery( nAppID, ubRegion, pchFilter ) : 0;
	// Both failure values become 0, so a caller has one value to test and neither gets into
	// m_vecGMSQueries.
	if ( hQuery == 0 || hQuery == k_uAPICallInvalid )
		return 0;
	m_vecGMSQueries.AddToTail( hQuery );
	return hQuery;
}

bool CBrowserServices::BTakeGMSResults( TavokAPICall_t hQuery, CUtlVector< GMSQueryResult_t > *pvecResults )
{
	std::lock_guard lock( m_mutex );
	// A handle that is not in the vector counts as finished with 0 servers. One that is in it
	// implies that m_pMatchmaking is set, since handles are added only with a proxy and are all
	// released before it is forgotten.
	const int cServers = m_vecGMSQueries.HasElement( hQuery ) ? m_interfaces.m_pMatchmaking->PollGMSQuery( hQuery ) : 0;
	if ( cServers < 0 )
		return false;

	pvecResults->SetCount( cServers );
	if ( cServers > 0 )
	{
		const int cCopied =
			m_interfaces.m_pMatchmaking->GetGMSQueryResults( hQuery, pvecResults->Base(), cServers * sizeof( GMSQueryResult_t ) );
		// The count comes from another call than the poll, so it is limited to the room that was
		// made: after a poll of 50, a result of 48 keeps 48 and -1 keeps none.
		pvecResults->SetCount( std::clamp( cCopied, 0, cServers ) );
	}
	ReleaseGMSQuery( hQuery );
	return true;
}

void CBrowserServices::ReleaseGMSQuery( TavokAPICall_t hQuery )
{
	std::lock_guard lock( m_mutex );
	// The handle leaves the vector here, so releasing it a second time makes no call.
	if ( m_vecGMSQueries.FindAndRemove( hQuery ) )
		m_interfaces.m_pMatchmaking->ReleaseGMSQuery( hQuery );
}

void CBrowserServices::SendGameServerPingSample( AppId_t nAppID, std::span< const GameServerPingSample_t > samples )
{
	std::lock_guard lock( m_mutex );
	if ( m_interfaces.m_pMatchmaking )
		m_interfaces.m_pMatchmaking->SendGameServerPingSample( nAppID, samples.size(), samples.data() );
}

void CBrowserServices::Validate( CValidator &validator, const char *pchName )
{
	std::lock_guard lock( m_mutex );
	m_vecGMSQueries.Validate( validator, pchName );
}

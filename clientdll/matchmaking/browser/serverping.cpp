/*
 * Carries one query from its send to its single end. Constructing an object sends the query, and
 * the replies then arrive from m_Query inside RunFrame and go on to the response object. Whatever
 * ends the query sets m_bFinished after the last report. Every handler tests that flag first,
 * because the socket can still deliver messages or its time-out afterwards.
 */
#include "clientdll/matchmaking/browser/serverping.h"

#include "clientdll/matchmaking/browser/serverinfo.h"

#include <algorithm>

CServerPing::CServerPing( const netadr_t &adrServer, EServerQuery eQuery ) : m_Query( *this, eQuery, adrServer )
{
	// The public constructors set their target only after this send. That is early enough, because
	// reports come only from inside RunFrame.
	m_Query.Send( adrServer );
}

CServerPing::CServerPing( const netadr_t &adrServer, ITavokServerPingResponse *pResponse )
	: CServerPing( adrServer, k_EServerQueryDetails )
{
	m_pResponseTarget = pResponse;
}

CServerPing::CServerPing( const netadr_t &adrServer, ITavokServerPlayersResponse *pResponse )
	: CServerPing( adrServer, k_EServerQueryPlayers )
{
	m_pPlayerResponseTarget = pResponse;
}

CServerPing::CServerPing( const netadr_t &adrServer, ITavokServerRulesResponse *pResponse )
	: CServerPing( adrServer, k_EServerQueryRules )
{
	m_pRulesResponseTarget = pResponse;
}

void CServerPing::ServerDetailsReceived( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info )
{
	if ( m_bFinished || ( info.m_usGamePort == 0 && info.m_usSpectatorPort == 0 ) )
		return Finish();

	serveritem_t item;
	// Past the test above, a game port of 0 means that only the spectator port is set.
	info.CopyTo( item, info.m_usGamePort == 0 );
	item.m_NetAdr.m_unIP = adrFrom.ip;
	item.m_NetAdr.m_usQueryPort = adrFrom.port;
	// Clamped as a double, because converting one that int32 cannot hold is undefined. A reply
	// after 0.0534 s gives 53.
	item.m_cmsPing = int32( std::clamp< double >( ( flTimeReceived - m_flSendTime ) * 1000, 0, INT32_MAX ) );
	item.m_nServerVersion = ParseServerVersion( info.m_szVersion );

	Assert( m_pResponseTarget );
	if ( m_pResponseTarget )
		m_pResponseTarget->OnServerReplied( item );
	Finish();
}

void CServerPing::PlayerReceived( const char *pchName, int32 nScore, float flSecondsPlayed )
{
	// If the game ends the query from inside a report, the socket still reads the rest of the
	// datagram, and this test drops those players.
	if ( !m_bFinished && m_pPlayerResponseTarget )
		m_pPlayerResponseTarget->OnPlayer( pchName, nScore, flSecondsPlayed );
}

void CServerPing::PlayersComplete()
{
	if ( m_bFinished )
		return;
	Assert( m_pPlayerResponseTarget );
	if ( m_pPlayerResponseTarget )
		m_pPlayerResponseTarget->OnPlayersDone();
	else
		QueryTimedOut();  // the server has sent players in place of rules
	Finish();
}

void CServerPing::RuleReceived( const char *pchRule, const char *pchValue )
{
	if ( !m_bFinished && m_pRulesResponseTarget )
		m_pRulesResponseTarget->OnRule( pchRule, pchValue );
}

void CServerPing::RulesComplete()
{
	if ( m_bFinished )
		return;
	Assert( m_pRulesResponseTarget );
	if ( m_pRulesResponseTarget )
		m_pRulesResponseTarget->OnRulesDone();
	else
		QueryTimedOut();  // the server has sent rules in place of players
	Finish();
}

void CServerPing::QueryTimedOut()
{
	// The socket reports its time-out even after a reply, so a finished query must stay silent
	// here.
	if ( m_bFinished )
		return;
	if ( m_pPlayerResponseTarget )
		m_pPlayerResponseTarget->OnPlayersNoReply();
	if ( m_pResponseTarget )
		m_pResponseTarget->OnServerNoReply();
	if ( m_pRulesResponseTarget )
		m_pRulesResponseTarget->OnRulesNoReply();
	Finish();
}

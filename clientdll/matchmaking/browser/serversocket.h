#pragma once

// Asks game servers for their details, players or rules over UDP, and reports the replies to its owner.
//
//	CServerSocket query( owner, k_EServerQueryRules, adrServer );
//	query.Send( adrServer );
//	query.RunFrame();    // each frame; the reports come from inside this call
//
// No query is repeated. The owner must not destroy the socket from inside a report.

#include "common/net/socket.h"

#include <optional>

struct serverinfo_t;

class IServerRefreshResponse
{
public:
	// The time is that of CSocket::GetSocketThreadTime.
	virtual void ServerDetailsReceived( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info ) = 0;
	virtual void PlayerReceived( const char *, int32 /* nScore */, float /* flSecondsPlayed */ ) {}
	virtual void PlayersComplete() {}
	virtual void RuleReceived( const char * /* pchRule */, const char * /* pchValue */ ) {}
	virtual void RulesComplete() {}

	// Comes once, k_flQueryTimeout after the socket's last query, whether a reply has come or not.
	virtual void QueryTimedOut() {}

protected:
	~IServerRefreshResponse() = default;
};

enum EServerQuery
{
	k_EServerQueryDetails,
	k_EServerQueryPlayers,
	k_EServerQueryRules,
};

class CServerSocket
{
public:
	static constexpr double k_flQueryTimeout = 2.0;

	// With adrOnlySender, datagrams from any other address or port are dropped.
	CServerSocket( IServerRefreshResponse &response, EServerQuery eQuery, std::optional< netadr_t > adrOnlySender = {} );

	void Send( const netadr_t &adrServer );

	// Sends the query to all hosts of the local network, on each port that game servers commonly use.
	void Broadcast();

	// Returns false if replies may still wait for the next frame. Nothing is overdue until they have been read.
	bool RunFrame();

	// Handles one message as if the socket had received it.
	void Process( CMsgBuffer &msg );

	void Validate( CValidator &validator, const char *pchName ) { m_socket.Validate( validator, pchName ); }

private:
	void WriteQuery();
	void ReadDetails( CMsgBuffer &msg );
	void ReadPlayers( CMsgBuffer &msg );
	void ReadRules( CMsgBuffer &msg );

	IServerRefreshResponse &m_response;
	const EServerQuery m_eQuery;
	const std::optional< netadr_t > m_adrOnlySender;
	CSocket m_socket{ "server query", -1 };
	std::optional< double > m_flLastQueryTime;  // empty once the time-out has been reported

	// A server gives its players and rules only to a query with the number that it has sent to that address before.
	int32 m_nChallenge = 0;
};

// Passes a socket's messages to the Process method of its owner.
template < class TOwner >
class CForwardingMsgHandler final : public CMsgHandler
{
public:
	explicit CForwardingMsgHandler( TOwner &owner ) : m_owner( owner ) {}

private:
	bool Process( const netadr_t &, CMsgBuffer *pMsg ) override
	{
		m_owner.Process( *pMsg );
		return true;
	}

	TOwner &m_owner;
};

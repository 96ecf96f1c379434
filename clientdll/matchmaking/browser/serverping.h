#pragma once

// One query to one server, for its details, players or rules. It ends with its result, its time-out or Finish, and its
// response object hears nothing after that. The browser deletes finished queries in its frame.

#include "clientdll/matchmaking/browser/serversocket.h"
#include "public/types/serverbrowser.h"

class CServerPing final : public IServerRefreshResponse
{
public:
	// Each sends its query at once.
	CServerPing( const netadr_t &adrServer, ITavokServerPingResponse *pResponse );
	CServerPing( const netadr_t &adrServer, ITavokServerPlayersResponse *pResponse );
	CServerPing( const netadr_t &adrServer, ITavokServerRulesResponse *pResponse );

	void RunFrame() { m_Query.RunFrame(); }
	void Finish() { m_bFinished = true; }
	bool BIsFinished() const { return m_bFinished; }

	void Validate( CValidator &validator, const char *pchName ) { m_Query.Validate( validator, pchName ); }

private:
	CServerPing( const netadr_t &adrServer, EServerQuery eQuery );

	void ServerDetailsReceived( const netadr_t &adrFrom, double flTimeReceived, const serverinfo_t &info ) override;
	void PlayerReceived( const char *pchName, int32 nScore, float flSecondsPlayed ) override;
	void PlayersComplete() override;
	void RuleReceived( const char *pchRule, const char *pchValue ) override;
	void RulesComplete() override;
	void QueryTimedOut() override;

	CServerSocket m_Query;
	const double m_flSendTime = CSocket::GetSocketThreadTime();
	bool m_bFinished = false;

	// At most one is set.
	ITavokServerPingResponse *m_pResponseTarget = NULL;
	ITavokServerPlayersResponse *m_pPlayerResponseTarget = NULL;
	ITavokServerRulesResponse *m_pRulesResponseTarget = NULL;
};

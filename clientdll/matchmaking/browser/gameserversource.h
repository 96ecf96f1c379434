#pragma once

// Fetches the addresses for one server list from the master servers, over UDP. It asks one master of each type that serves
// the list's app. A master replies with a page of addresses, and the last one of a page is the "seed" of the next query.
//
// Each type of master has its own state. It always becomes idle again, unless the masters that the service has announced never
// reply:
//
//	idle -> needs a master -> asked -> page received -> asked -> ... -> idle
//
// A silent master is asked three times, 3 seconds apart. Then the type needs the next master.

#include "clientdll/matchmaking/browser/masterserver.h"
#include "common/net/socket.h"

class IMasterServerResponse
{
public:
	virtual void OnMasterListedServer( uint32 unIP, uint16 usQueryPort ) = 0;

	// A master knows no server that matches. The owner may stop or restart the source from inside this call.
	virtual void OnMasterListedNone() = 0;

protected:
	~IMasterServerResponse() = default;
};

// g_MasterServerList must be loaded.
class CMasterServerGameServerSource
{
public:
	explicit CMasterServerGameServerSource( IMasterServerResponse &owner );

	// App 0 asks all types. Region 255 is any.
	void StartRefresh( AppId_t nAppID, uint8 ubRegion, const char *pchFilter );
	void StopRefresh();
	bool BAllMastersIdle() const;

	// Asks for the next pages. The owner calls it when it has used up the addresses that it has.
	void SendPendingQueries();

	void RunFrame();

	// Handles one message as if the socket had received it.
	void Process( CMsgBuffer &msg );

	void Validate( CValidator &validator, const char *pchName );

private:
	static constexpr int k_cSendsPerMaster = 3;

	enum EState
	{
		k_EStateIdle,
		k_EStateNeedsMaster,
		k_EStateAsked,
		k_EStatePageReceived,
	};

	struct MasterServer_t
	{
		void SetState( EState eState );

		EState m_eState = k_EStateIdle;
		double m_flStateTime = 0;  // Plat_FloatTime at the last SetState
		int m_nRetriesLeft = k_cSendsPerMaster;
		netadr_t m_adrSeed;
	};

	void QueryMaster( int iMaster );
	void RunMaster( int iMaster );
	int FindMasterIndex( const netadr_t &adr ) const;

	IMasterServerResponse &m_owner;
	CSocket m_socket{ "internet dialog master", -1 };
	std::array< MasterServer_t, CMasterServerList::k_cMasterTypes > m_rgMasters;  // by master index
	uint8 m_ubRegion = 0;
	CUtlString m_strFilter;
};

#pragma once

// The object behind g_pJingleWrapper (p2psocket.h): the list of all sockets, and the transport that they run on.

#include "clientdll/p2p/p2psocket.h"
#include "clientdll/p2p/transport/channel.h"

#include <atomic>

class CZorvoSocketClient;

class CP2PJingleWrapper final : public IP2PJingleWrapper
{
public:
	// The first Init calls it. It may return NULL.
	using TransportFactory_t = std::unique_ptr< IP2PTransport > ( * )();

	explicit CP2PJingleWrapper( TransportFactory_t pfnCreateTransport ) : m_pfnCreateTransport( pfnCreateTransport ) {}

	bool Init( IP2PLocalCandidatesNotify *pDefaultNotify ) override;
	void Shutdown() override;
	void Think() override;
	IP2PSocket *CreateSocket( EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName, const netadr_t *pAdrSTUN,
		const netadr_t *pAdrRelay, uint32 unPortAllocatorFlags ) override;
	void DestroySocket( IP2PSocket *pSocket, bool bSendGoodbye ) override;
	uint32 GetTimeMS() const override;
	void SetLogFunc( LogFunc_t pfnLog ) override { m_pfnLog = pfnLog; }
	void SetDefaultPortAllocatorFlags( uint32 unFlags ) override;
	void Validate( CValidator &validator, const char *pchName ) override;

	// For the sockets. Log is for any thread.
	IP2PLocalCandidatesNotify *GetDefaultNotify() const { return m_pDefaultNotify; }
	void Log( int nLevel, const char *pchFormat, ... ) const PRINTF_FORMAT( 3, 4 );

private:
	const TransportFactory_t m_pfnCreateTransport;
	std::unique_ptr< IP2PTransport > m_pTransport;
	int m_cInits = 0;

	IP2PLocalCandidatesNotify *m_pDefaultNotify = NULL;
	std::atomic< LogFunc_t > m_pfnLog = nullptr;
	uint32 m_unDefaultPortAllocatorFlags = 0;

	// In the order of creation. Think holds references of its own, because a notification may destroy any socket.
	CUtlVector< std::shared_ptr< CZorvoSocketClient > > m_vecSockets;
};

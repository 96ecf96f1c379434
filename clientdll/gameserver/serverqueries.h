#pragma once

// The answers that a game server gives to the server browsers of players: its properties, its players and its rules. They
// come over UDP in one of two ways, which the query port of InitGameServer decides:
//
//	a port of its own        this class reads the socket and replies through it
//	0 or 0xFFFF              the game shares its own socket: it hands in each query with HandleIncomingPacket, and sends the
//	                         replies that GetNextOutgoingPacket returns
//
// The source has the protocol. Queries are answered only while the server is published (CGameServer::BIsPublished).

#include "clientdll/gameserver/challengetable.h"
#include "common/jobs/framefunction.h"
#include "common/net/udpsocket.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlmap.h"
#include "core1/utlqueue.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"

class CGameServer;

class CServerQueries final : public IUDPSocketCallback
{
public:
	static constexpr uint16 k_usQueryPortShared = 0xFFFF;

	explicit CServerQueries( CGameServer &server ) : m_server( server ) {}
	~CServerQueries() { ResetQuerySocket(); }
	void Validate( CValidator &validator, const char *pchName );

	bool BSetQueryPort( uint16 usQueryPort );  // returns false if the port is taken
	uint16 GetQueryPort() const;               // the game port if the game shares its socket
	void SetReadingQuerySocket( bool bRead );

	// The rest serves IClientGameServer.

	// For a game that shares its socket. The last 20 replies are kept, and one that does not fit the game's buffer is dropped.
	bool HandleIncomingPacket( const void *pvData, int32 cubData, uint32 unIP, uint16 usPort );
	int32 GetNextOutgoingPacket( void *pvOut, int32 cubMaxOut, uint32 *punIP, uint16 *pusPort );

	// The rules. Keys match without case, and keep their first spelling.
	void SetKeyValue( const char *pchKey, const char *pchValue );
	void ClearAllKeyValues() { m_dictKeyValues.RemoveAll(); }

private:
	struct OutgoingPacket_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecPayload.Validate( validator, pchName ); }

		netadr_t m_adrTo;
		CUtlVector< uint8 > m_vecPayload;
	};

	void ResetQuerySocket();
	bool BFrameFuncReadQueries( const CCycleTimer & );
	void UDPRecvPkt( int, const netadr_t &adrFrom, const void *pvData, int cubData ) override;
	void OnFatalUDPError( int, int ) override {}
	void HandleQueryPacket( const void *pvData, int cubData, const netadr_t &adrFrom );
	CUtlBuffer &BeginReply( char chType );
	void ReplyChallenge( const netadr_t &adrTo );
	void ReplyInfo( const netadr_t &adrTo );
	void ReplyPlayers( const netadr_t &adrTo );
	void ReplyRules( const netadr_t &adrTo );
	void SendPacket( const CUtlBuffer &buf, const netadr_t &adrTo );

	CGameServer &m_server;
	CUtlMap< CUtlString, CUtlString, int, CCaselessLess > m_dictKeyValues;
	int m_hQuerySocket = INVALID_SOCKET;  // invalid while the game shares its socket
	uint16 m_usQueryPort = 0;
	CChallengeTable m_challenges;
	CUtlBuffer m_bufReply;  // a member, so that a reply costs no allocation
	CUtlQueue< OutgoingPacket_t > m_queueOutgoingPackets;
	CFrameFunction< CServerQueries > m_FrameFuncReadQueries{ "CServerQueries::BFrameFuncReadQueries",
		k_EFrameTypeRunUntilCompleted, this, &CServerQueries::BFrameFuncReadQueries };
};

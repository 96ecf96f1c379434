#pragma once

// How a game exchanges data with other players. Every user has one of these objects, and it offers two ways:
//
//  - Packets. The game names the other user and sends; the session of its app (p2pnetworkingsession.h) makes and ends
//    the connections.
//
//	networking.SendP2PPacket( tavokIDBob, "hi", 2, k_EP2PSendTypeReliable, 0 );
//	networking.AcceptP2PSessionWithUser( tavokIDAlice );    // Bob's game, on P2PSessionIncoming_t
//	networking.ReadP2PPacket( rgubPacket, sizeof( rgubPacket ), &cubPacket, &tavokIDSender, 0 );
//
//  - Sockets (snetsocket.h). One game listens and the other connects, either to an address and port or to a user and a
//    virtual port. Both learn of every change by SNetSocketStateChanged_t.
//
// A socket belongs to the pipe that made it, and a session to the pipes of its app; they end with those. The transport
// (p2psocket.h) runs only while something needs it. Everything here belongs to the main loop.
//
// The sources: clientnetworkingapi.cpp (life, sessions), .sockets (handles, listening) and .introducer (sockets to a user).

#include "clientdll/p2p/netapilog.h"
#include "clientdll/p2p/p2psocket.h"
#include "clientdll/user/base/userpart.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlmap.h"
#include "interfaces/iclientnetworking.h"

#include <memory>

class CBaseUser;
class CP2PNetworkingSession;
class CSNetListenSocket;
class CSNetSocket;
class CSocket;
class CUtlBuffer;
struct MsgClientP2PIntroducerData_t;
struct SNetMsgHeader_t;
struct SNetSocketOwner_t;
struct TrackerHeader_t;

class CClientNetworkingAPI final : public IClientNetworking, public CUserPart
{
public:
	explicit CClientNetworkingAPI( CBaseUser &user );
	~CClientNetworkingAPI();

	// For the user.

	void Shutdown() override;  // ends the listen sockets too; it may be called again
	void DumpState();          // prints the sessions
	void Validate( CValidator &validator, const char *pchName );

	// For the handlers of the service's messages.

	void OnIntroducerMessage( CTavokID tavokIDInHeader, const MsgClientP2PIntroducerData_t &body );
	CP2PNetworkingSession &GetOrCreateP2PSession( AppId_t nAppID );
	bool BHasP2PConnection( AppId_t nAppID, CTavokID tavokIDRemote ) const;

	// IClientNetworking: packets. Each call goes to the session of the calling app.

	bool SendP2PPacket(
		CTavokID tavokIDRemote, const void *pvData, int32 cubData, EP2PSendType eSendType, int32 nChannel ) override;
	bool IsP2PPacketAvailable( uint32 *pcubMsgSize, int32 nChannel ) override;
	bool ReadP2PPacket( void *pvDest, int32 cubDest, uint32 *pcubMsgSize, CTavokID *pTavokIDRemote, int32 nChannel ) override;
	bool AcceptP2PSessionWithUser( CTavokID tavokIDRemote ) override;
	bool CloseP2PSessionWithUser( CTavokID tavokIDRemote ) override;
	bool CloseP2PChannelWithUser( CTavokID tavokIDRemote, int32 nChannel ) override;
	bool GetP2PSessionState( CTavokID tavokIDRemote, P2PSessionStatus_t *pStatus ) override;
	bool AllowP2PPacketRelay( bool bAllow ) override;

	// IClientNetworking: sockets. A handle is 0 on failure.

	// With a port it listens there too, on all interfaces; the IP is only what GetListenSocketInfo reports.
	SNetListenSocket_t CreateListenSocket( int32 nVirtualPort, uint32 unIP, uint16 usPort, bool bAllowRelay ) override;
	SNetSocket_t CreateP2PConnectionSocket(
		CTavokID tavokIDTarget, int32 nVirtualPort, int32 cSecTimeout, bool bAllowRelay ) override;
	SNetSocket_t CreateConnectionSocket( uint32 unIP, uint16 usPort, int32 cSecTimeout ) override;  // gives up after 10 s always

	// A direct socket that notifies its peer stays until the peer has acknowledged that.
	bool DestroySocket( SNetSocket_t hSocket, bool bNotifyRemoteEnd ) override;

	// Destroys the accepted sockets too, and never waits for their peers.
	bool DestroyListenSocket( SNetListenSocket_t hListenSocket, bool bNotifyRemoteEnd ) override;

	// A message that is larger than the buffer is cut, and the size tells its full length.
	bool SendDataOnSocket( SNetSocket_t hSocket, const void *pvData, int32 cubData, bool bReliable ) override;
	bool IsDataAvailableOnSocket( SNetSocket_t hSocket, uint32 *pcubMsgSize ) override;
	bool RetrieveDataFromSocket( SNetSocket_t hSocket, void *pvDest, int32 cubDest, uint32 *pcubMsgSize ) override;
	bool IsDataAvailable( SNetListenSocket_t hListenSocket, uint32 *pcubMsgSize, SNetSocket_t *phSocket ) override;
	bool RetrieveData(
		SNetListenSocket_t hListenSocket, void *pvDest, int32 cubDest, uint32 *pcubMsgSize, SNetSocket_t *phSocket ) override;

	bool GetSocketInfo(
		SNetSocket_t hSocket, CTavokID *pTavokIDRemote, ESNetSocketState *peState, uint32 *punIP, uint16 *pusPort ) override;
	bool GetListenSocketInfo( SNetListenSocket_t hListenSocket, uint32 *punIP, uint16 *pusPort ) override;
	ESNetSocketConnectionType GetSocketConnectionType( SNetSocket_t hSocket ) override;
	int32 GetMaxPacketSize( SNetSocket_t hSocket ) override;

	// For the sockets and sessions.

	CBaseUser &GetUser() const { return m_user; }
	IP2PSocket *CreateTransport( EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName, bool bAllowRelay );
	void UpdateP2PConnectionStats( EP2PConnectionState eNewState, EP2PConnectionState eOldState );
	void QueueSocketForDestroy( SNetSocket_t hSocket ) { m_vecSocketsToDestroy.AddToTail( hSocket ); }

	// Takes a datagram, without its marker, from the UDP socket of a listen socket, or from the shared one (NULL).
	void OnDatagram( CSNetListenSocket *pListenSocket, const netadr_t &adrFrom, std::span< const uint8 > datagram );

private:
	// Identifies a socket to a user. The keys are needed because a game may open several sockets to the same user and port.
	struct P2PEnds_t
	{
		auto operator<=>( const P2PEnds_t & ) const = default;

		CTavokID m_tavokIDRemote;
		uint64 m_ulRemoteKey;
		uint64 m_ulLocalKey;
	};

	// clientnetworkingapi.cpp
	void OnAccountChanged( CTavokID ) override { EndConnections(); }  // the peers know them by the former account
	void OnPipeReleased( HTavokPipe hPipe ) override { OnTavokPipeClosed( hPipe ); }
	void RunFrame() override;
	void OnTavokPipeClosed( HTavokPipe hPipe );
	void EndConnections();
	void InitP2P();
	void ShutdownP2PIfUnused();
	CP2PNetworkingSession &GetCallersSession();

	// clientnetworkingapi.sockets.cpp
	template < class T >
	uint32 AllocHandle( CUtlLinkedList< std::unique_ptr< T > > &list );
	template < class TPredicate >
	SNetSocket_t FindAcceptedSocket( SNetListenSocket_t hListenSocket, const char *pchOperation, TPredicate BMatches );
	static SNetSocketOwner_t GetCaller();
	CSNetSocket *AddSocket( const SNetSocketOwner_t &owner );
	CSNetSocket *FindSocket( SNetSocket_t hSocket ) const;
	CSNetSocket *FindSocketOrWarn( SNetSocket_t hSocket, const char *pchOperation ) const;
	CSNetListenSocket *FindListenSocket( SNetListenSocket_t hListenSocket ) const;
	void OnConnect( CSNetListenSocket &listenSocket, const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body );

	// clientnetworkingapi.introducer.cpp
	CSNetSocket *CreateP2PSNetSocket(
		const SNetSocketOwner_t &owner, const P2PEnds_t &ends, uint32 unVirtualPort, int32 cSecTimeout, bool bAllowRelay );
	void ReceiveRemoteCandidates( std::span< const uint8 > payload );
	CSNetSocket *FindOrAcceptSocket( const TrackerHeader_t &header );

	CBaseUser &m_user;
	CNetAPILogHolder m_log;
	bool m_bP2PInitialized = false;
	CUtlMap< AppId_t, std::unique_ptr< CP2PNetworkingSession > > m_mapP2PNetworkingSessions;

	// A handle is the index in its list, and below that 16 bits of the serial.
	CUtlLinkedList< std::unique_ptr< CSNetListenSocket > > m_listSNetListenSockets;
	CUtlLinkedList< std::unique_ptr< CSNetSocket > > m_listSNetSockets;
	uint32 m_unNextSerial = 1;
	std::unique_ptr< CSocket > m_pSocket;  // shared by all outgoing direct sockets

	// An entry outlives its socket, so that late candidates do not make a new one.
	CUtlMap< P2PEnds_t, SNetSocket_t > m_mapSNetSocketsByRemote;

	CUtlVector< SNetSocket_t > m_vecSocketsToDestroy;

	// A peer's message can destroy a socket from inside that socket's own functions, so its memory waits for the next frame.
	CUtlVector< std::unique_ptr< CSNetSocket > > m_vecDestroyedSockets;
};

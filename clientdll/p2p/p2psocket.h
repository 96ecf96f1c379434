#pragma once

// The peer-to-peer transport, as networking sockets, sessions and voice calls use it. A socket finds a way to one peer,
// directly or through a relay; its holder only has to carry the candidates (candidate.h) between the two ends.
//
//	g_pJingleWrapper->Init( NULL );
//	IP2PSocket *pSocket = g_pJingleWrapper->CreateSocket( P2PSOCKET_UDP, "me", "peer", &adrSTUN, &adrRelay, 0 );
//	pSocket->SetNotify( this );                       // NotifyLocalCandidate sends each candidate to the peer
//
//	pSocket->AddRemoteCandidate( candidate );         // when one of the peer's has arrived
//	pSocket->ConnectToRemoteCandidates();
//
//	g_pJingleWrapper->Think();                        // each frame
//	if ( pSocket->BIsWritable() )
//		pSocket->Send( "hello", 5, P2PSOCKET_UDP, false );
//
//	g_pJingleWrapper->DestroySocket( pSocket, true );
//	g_pJingleWrapper->Shutdown();
//
// Every call and every notification here happens on the main loop. The implementation is in transport/.

#include "clientdll/p2p/candidate.h"
#include "core1/netadr.h"

class IP2PSocket;

// An unread or unsent message costs this much memory beside its bytes. The limits on such data count it.
inline constexpr uint32 k_cubPerWaitingMessage = 100;

enum EP2PSocketType : uint8
{
	P2PSOCKET_UDP = 0,    // datagrams
	P2PSOCKET_TCP = 1,    // reliable messages, in order
	P2PSOCKET_MIXED = 2,  // each Send chooses
};

enum EP2PConnectionState
{
	k_EP2PConnectionStateNone = 0,
	k_EP2PConnectionStateDirect = 1,
	k_EP2PConnectionStateRelayed = 2,
};

enum EP2PDisconnectReason : int32
{
	k_eP2PDisconnectReasonNone = 0,
	k_eP2PDisconnectReasonLocalClose = 1,
	k_eP2PDisconnectReasonClosedByRemoteEnd = 2,
	k_eP2PDisconnectReasonBadTCPPacket = 3,
	k_eP2PDisconnectReasonTimeout = 4,
	k_eP2PDisconnectReasonNetworkError = 5,
	k_eP2PDisconnectReasonTCPConnectionAborted = 6,
};

enum EP2PDirection : int32
{
	k_EP2PDirectionSent = 0,
	k_EP2PDirectionReceived = 1,
};

// The holder of a socket. Both calls come from inside Think, and may use, create and destroy sockets.
class IP2PLocalCandidatesNotify
{
public:
	// The holder must send the candidate to the peer.
	virtual void NotifyLocalCandidate( IP2PSocket *pSocket, const Candidate &candidate ) = 0;

	// DestroySocket calls this too, if the last state reported was a connected one.
	virtual void OnP2PStateChanged( IP2PSocket *pSocket, EP2PConnectionState eNewState, EP2PConnectionState eOldState ) = 0;

protected:
	~IP2PLocalCandidatesNotify() = default;
};

class IP2PSocket
{
public:
	virtual EP2PSocketType GetSocketType() const = 0;
	virtual void SetNotify( IP2PLocalCandidatesNotify *pNotify ) = 0;

	// The names given to CreateSocket. A copy that fills its buffer has no terminator.
	virtual const char *GetLocalName() const = 0;
	virtual void CopyLocalName( char *pchDest, uint32 cchDest ) const = 0;
	virtual void CopyRemoteName( char *pchDest, uint32 cchDest ) const = 0;

	// The peer's candidates collect in a list. ConnectToRemoteCandidates starts trying them, and empties the list.
	virtual void ClearRemoteCandidates() = 0;
	virtual void AddRemoteCandidate( const Candidate &candidate ) = 0;
	virtual void ConnectToRemoteCandidates() = 0;

	// Returns the number of bytes sent, or 0. A reliable message is always taken, and waits for the connection. With
	// bMoreToCome its end may wait for the next message, as long as earlier data is unacknowledged.
	int Send( const void *pvData, uint32 cubData, EP2PSocketType eSendType, bool bMoreToCome )
	{
		return SendWithHeader( {}, { static_cast< const uint8 * >( pvData ), cubData }, eSendType, bMoreToCome );
	}

	// Sends two pieces as one message, which saves the caller a copy.
	virtual int SendWithHeader(
		std::span< const uint8 > header, std::span< const uint8 > data, EP2PSocketType eSendType, bool bMoreToCome ) = 0;

	virtual bool CanSend() const = 0;      // there is a way to the peer, and no reliable message waits
	virtual uint64 GetUnsent() const = 0;  // the memory that waiting reliable messages take, in bytes

	// Messages arrive whole. A dead socket still has those that came before its end.
	virtual bool BIsDataAvailable() const = 0;
	virtual uint32 GetNextMessageSize() const = 0;

	// Each removes the oldest message, or returns false. ReadMessage copies as much of it as fits.
	virtual bool GetMessage( CUtlVector< uint8 > *pvecMessage ) = 0;
	virtual bool ReadMessage( void *pvDest, uint32 cubDest ) = 0;

	virtual bool BIsWritable() const = 0;
	virtual bool BIsReadable() const = 0;
	virtual bool BIsRelayed() const = 0;
	virtual netadr_t GetRemoteAddress() const = 0;  // 0.0.0.0:0 until a way is chosen

	// A dead socket stays dead, and keeps the first reason.
	virtual bool IsDead() const = 0;
	virtual EP2PDisconnectReason GetDisconnectReason() const = 0;
	virtual const char *GetDisconnectReasonString() const = 0;

	// The socket dies when it has had no way to the peer for this long, counted from the call at the earliest. The default is
	// 15 s; 0 means never.
	virtual void SetTimeout( uint32 cMilliseconds ) = 0;
	virtual uint32 GetTimeout() const = 0;

	// The flags are kept, but this transport gives none of them a meaning.
	virtual void SetPortAllocatorFlags( uint32 unFlags ) = 0;
	virtual uint32 GetPortAllocatorFlags() const = 0;

	// For logs. BConnectionDescriptionChanged returns true once after each change; the string is valid until the next Think.
	virtual uint64 GetBytesTransferred( EP2PDirection eDirection ) const = 0;
	virtual bool BConnectionDescriptionChanged() = 0;
	virtual const char *GetConnectionDescription() const = 0;

protected:
	virtual ~IP2PSocket() = default;
};

class IP2PJingleWrapper
{
public:
	using LogFunc_t = void ( * )( int nLevel, const char *pchFormat, ... );

	// Calls are counted: the first Init starts the transport's thread and sets the default, and the last Shutdown stops the
	// thread. Init returns true even on a machine without libnice, where sockets never connect.
	virtual bool Init( IP2PLocalCandidatesNotify *pDefaultNotify ) = 0;
	virtual void Shutdown() = 0;

	// Runs the timers of all sockets and delivers their notifications. Several holders may call it in one frame.
	virtual void Think() = 0;

	// Never returns NULL. A server whose address is NULL or has a zero in it is not used.
	virtual IP2PSocket *CreateSocket( EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName,
		const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay, uint32 unPortAllocatorFlags ) = 0;

	// A goodbye kills the peer's socket at once. Holders destroy their sockets before their Shutdown.
	virtual void DestroySocket( IP2PSocket *pSocket, bool bSendGoodbye ) = 0;

	virtual uint32 GetTimeMS() const = 0;  // wraps
	virtual void SetLogFunc( LogFunc_t pfnLog ) = 0;
	virtual void SetDefaultPortAllocatorFlags( uint32 unFlags ) = 0;  // also for the sockets that exist

	// Each holder may call this; the memory is claimed once.
	virtual void Validate( CValidator &validator, const char *pchName ) = 0;

protected:
	~IP2PJingleWrapper() = default;
};

// The one transport of the process. Never NULL.
extern IP2PJingleWrapper *g_pJingleWrapper;

#pragma once

// The network layer: it owns every TCP and reliable UDP connection of the process. The code that uses a connection (its
// "owner") holds only a handle, and receives events through its IConnectionCallback:
//
//	m_hConnection = CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, this, &adrServer, k_uNetFlagNoIOCP );
//	// ConnectSucceeded; then CNet::BAsyncSend and RecvPkt, until ConnectionDisconnected
//	CNet::BRemoveConnectionCallback( m_hConnection, this );
//	CNet::DestroyConnection( m_hConnection );
//
// To end a connection, an owner needs these calls only:
//
//  - To stop using it: BRemoveConnectionCallback, then DestroyConnection. Every handle needs this in the end, also
//    after ConnectFailed or ConnectionDisconnected. Data that is not yet on the wire may be lost.
//  - To deliver what was sent and close in order: first AsyncDisconnect, and wait for ConnectionDisconnected.
//  - To drop the peer and still get ConnectionDisconnected: first ImmediateDisconnect.
//
// Call everything on the main loop. An unknown handle is not an error: the function then returns false, 0 or NULL,
// unless its comment says otherwise.

#include "common/messages/connectioncallback.h"
#include "common/messages/emsg.h"
#include "common/net/nettypes.h"
#include "core1/netadr.h"
#include "core1/utlhashmap.h"
#include "public/core1/utllinkedlist.h"
#include "public/servertime.h"

class CFrameFunctionMgr;
class CJobMgr;
class CValidator;
class CWorkItem;
class CWorkThreadPool;
class INetFilterKeyCallback;
class IStreamParser;

class CNet
{
public:
	CNet() = delete;

	// Called by the GlobalInit of each transport; only the first call counts.
	static void Init( ENetSizingMode eSizingMode, CFrameFunctionMgr *pFrameFunctionMgr );

	// Finishes the queued work and delivers its results, then destroys every connection without calling its owner. The
	// transports may be initialised again afterwards.
	static void Shutdown();

	// A descriptor that is readable whenever a socket has work for the next frame. The main loop includes it in its
	// wait. Valid from Init to Shutdown.
	static int GetWaitDescriptor() { return sm_hWaitDescriptor; }

	static void ValidateStatics( CValidator &validator );

	// Starts to connect and returns the handle, or 0 if the attempt cannot start. ConnectSucceeded or ConnectFailed
	// follows in a later frame. If pAdrLocal is NULL or has port 0, the system chooses the local address. pStreamParser
	// cuts a TCP stream into messages. The connection owns none of the pointers.
	static HConnection AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrRemote,
		uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
		IStreamParser *pStreamParser, int nPriority );

	// AsyncConnect with the message framing of the service's own protocol.
	static HConnection AsyncConnectDefaultParser( EConnectionType eType, IConnectionCallback *pCallback,
		const netadr_t *pAdrRemote, uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback = NULL,
		INetSSLConnectionCallback *pSSLCallback = NULL, const netadr_t *pAdrLocal = NULL, int nPriority = eNetQOSLevelMedium );

	// Connects to one of several servers: over UDP to the one that answers fastest, over TCP to the first in the list.
	static HConnection AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrs, int cAdrs,
		uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
		int nPriority );

	// AsyncConnect over TCP, for a protocol that has its own message framing.
	static HConnection AsyncConnectWithParser(
		IConnectionCallback *pCallback, const netadr_t *pAdrRemote, uint32 uNetFlags, IStreamParser *pStreamParser );

	// Sends a message reliably and in order. Never blocks: what cannot go out now is copied. Returns false if the
	// connection is not ready or the message exceeds k_cubMaxExpectedMsgDataSize. eMsg is only for the statistics.
	static bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData );

	// Sends a message unreliably; UDP only. The limit is k_cubMaxDatagramSize, and up to 32 bytes less with encryption.
	static bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData );

	// Like BAsyncSend, but tells pCallback when the bytes are no longer needed, which is before this returns. Fails on
	// every connection that does not use TLS.
	static bool BAsyncUnbufferedSend(
		EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback );

	// A callback for BAsyncUnbufferedSend that frees the data through g_pMemAllocTavok, whether the send succeeds or
	// not.
	static IUnbufferedSendCallback *CallbackDeleteOnCompletion();

	// True while another send would only be queued in memory. Ask before each send if you have much to send.
	static bool BIsSendBlocked( HConnection hConnection );
	static bool BHasQueuedSends( HConnection hConnection );

	// Direct file transfer needs I/O completion ports, which this platform lacks. These functions always return false.
	static bool BTransmitFile( HConnection hConnection, int hFile, uint64 cubFile );
	static bool BReceiveFile( HConnection hConnection, int hFile, uint64 cubFile );

	// Closes the connection in order: everything that was sent goes out first, and ConnectionDisconnected follows when
	// the peer has closed its side. Has no effect while still connecting, and does not wait for a TLS handshake.
	static bool AsyncDisconnect( HConnection hConnection );

	// Closes the socket in a later frame, without waiting for the peer. ConnectionDisconnected follows with k_EResultOK.
	static bool ImmediateDisconnect( HConnection hConnection );

	// Frees the connection, in any state, without calling ConnectionDisconnected. That happens in a later frame, after
	// the queued encryption; until then the owner may still be called, unless it has removed its callback.
	static bool DestroyConnection( HConnection hConnection );

	// After this call the callback is never called for this connection, and may be deleted. Returns false if it was not
	// the connection's callback.
	static bool BRemoveConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback );

	// Removes only the INetSSLConnectionCallback. Like BRemoveConnectionCallback, it blocks until a certificate check
	// that is running on another thread has returned.
	static bool BRemoveSSLConnectionCallback( HConnection hConnection );

	// Returns the previous callback.
	static IConnectionCallback *ReplaceConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback );

	static bool BIsValidConnection( HConnection hConnection ) { return GetNetConnection( hConnection ) != NULL; }

	// True when the connection accepts sends: it is connected, and its encryption handshake is complete.
	static bool BIsConnected( HConnection hConnection );

	static constexpr EConnectionType GetConnectionType( HConnection hConnection )
	{
		return hConnection & 1 ? k_EConnectionTypeTCP : k_EConnectionTypeUDP;
	}
	static EConnectionMode GetConnectionMode( HConnection hConnection );
	static uint32 GetNetFlags( HConnection hConnection );
	static int GetConnectionCount( EConnectionType eType );

	// For an unknown handle these return 0.0.0.0:0.
	static const netadr_t &GetRemoteAddress( HConnection hConnection );
	static const netadr_t &GetLocalAddress( HConnection hConnection );

	// The priority is an ENetQOSLevel. It is medium for a new connection and for an unknown handle.
	static int GetConnectionPriority( HConnection hConnection );
	static bool SetConnectionPriority( HConnection hConnection, int nPriority );

	// A number that the owner may store with the connection. The network layer does not use it.
	static void SetConnectionContext( HConnection hConnection, uint64 ulContext );
	static bool BGetConnectionContext( HConnection hConnection, uint64 *pulContext );

	// Sets how many bytes one read from the socket takes. Has no effect after the first read.
	static bool SetRecvChunkSize( HConnection hConnection, int cubChunk );

	// A line for the owner's log that says why the connection ended.
	static const char *GetDisconnectText( HConnection hConnection );

	// When a TCP connection was last polled. For an unknown handle, the current time.
	static CSTime GetLastPollTime( HConnection hConnection );

	// Makes a later close of the socket reset the connection and discard unsent data.
	static bool BSetLingerOff( HConnection hConnection );

	// Makes the connection behave as if its peer had vanished.
	static bool Test_FakeConnectionTimeout( HConnection hConnection );

	// DNS look-ups that pause the calling job. pszHost is a name or a dotted address, with or without ":port". A name
	// that cannot be resolved gives 0.0.0.0:0.
	static void YieldingHostStringToNetAdr( const char *pszHost, netadr_t *pAdr );
	static void YieldingIPAddrToHostName( uint32 unIP, char *pchHost, int cchHost );

	static constexpr int GetInvalidSocket() { return INVALID_SOCKET; }

	// Owners do not need the rest. It is for connections, filters and sockets.

	// The steps behind AsyncDisconnect, ImmediateDisconnect and DestroyConnection, in that order. They skip the wait
	// for queued encryption. Never call DestroyConnectionNow from a callback of the same connection.
	static bool BStartDisconnect( HConnection hConnection );
	static bool NotifyDisconnect( HConnection hConnection );
	static bool DestroyConnectionNow( HConnection hConnection );

	// Closes the socket now and calls nobody. The handle stays valid.
	static bool CloseSocket( HConnection hConnection );

	// The pointer is valid until control returns to the main loop. To refer to a connection later, keep its handle.
	static CNetConnection *GetNetConnection( HConnection hConnection );
	static void DestroyNetConnection( CNetConnection *pConnection );

	// Returns a new handle: odd for TCP, even for UDP. Socket owners take their handles from the same sequence.
	static HConnection AllocateConnectionHandle( EConnectionType eConnectionType );

	// Connections in this list get BPollConnection every frame.
	static void AddToPollList( HConnection hConnection );
	static void RemoveFromPollList( HConnection hConnection );

	// Calls the connection's WakeUp once this entry and all earlier entries are due. Returns the entry, which is
	// removed before that call.
	static int AddToWakeUpList( HConnection hConnection, CSTime timeWakeUp );
	static void RemoveFromWakeUpList( int hWakeup );

	// Makes GetWaitDescriptor readable while the socket is readable or writable, as asked. A second call changes what
	// is awaited. Call UnwatchSocket before closing the socket.
	static void WatchSocket( int hSocket, bool bAwaitWritable = false, bool bAwaitReadable = true );
	static void UnwatchSocket( int hSocket );

	// Leaves the current run of the frame function out of its timing history. For a run that is long only because the
	// peer sent many messages.
	static void ExemptRunFromHistory();

	// Neither returns NULL. After AllocNetPacket the caller calls CNetPacket::Init. AllocNetPacketCopy returns a packet
	// that owns a copy of the bytes; the caller releases it.
	static CNetPacket *AllocNetPacket();
	static CNetPacket *AllocNetPacketCopy( const void *pubData, uint32 cubData, HConnection hConnection = k_hConnectionInvalid );

	// A handle has one owner: adding a second asserts and returns false.
	static bool BAddSocketOwnerCallback( HConnection hSocketOwner, ISocketOwnerCallback *pvCallback );
	static bool BRemoveSocketOwnerCallback( HConnection hSocketOwner );
	static ISocketOwnerCallback *GetSocketOwnerCallback( HConnection hSocketOwner );

	// The pool "CNet Encrypt". Its items are dispatched in the order in which they were queued.
	static CWorkThreadPool *GetWorkThreadPool() { return sm_pWorkThreadPool; }
	static void SetEncryptThreadCount( int cThreads );
	static void ResumeEncryptPool();

	// Queues the item on "CNet Encrypt" and takes over the caller's reference, also when it returns false.
	static bool BQueueWorkItem( CWorkItem *pWorkItem );

	static ENetSizingMode GetSizingMode() { return sm_eSizingMode; }

private:
	struct NetConnectionWakeUp_t
	{
		CSTime m_timeWakeUp;
		HConnection m_hConnection;
	};

	static CNetConnection *CreateConnection( EConnectionType eType, IConnectionCallback *pCallback, uint32 uNetFlags,
		INetFilterKeyCallback *pKeyCallback, IStreamParser *pStreamParser, INetSSLConnectionCallback *pSSLCallback );
	static HConnection StartConnect(
		CNetConnection *pNetConnection, const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, int nPriority );
	static void CheckConnectRequest(
		IConnectionCallback *pConnectionCallback, uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback );

	static bool BFrameFuncHandleCompletedWorkItems( const CCycleTimer &budget );
	static bool BFrameFuncPollConnections( const CCycleTimer &budget );
	static bool BFrameFuncWakeUpConnections( const CCycleTimer &budget );
	static bool BFrameFuncRunHosts( const CCycleTimer &budget );

	static void DrainPools();

	// BYieldingRunOnResolver puts the item, with the caller's reference, into sm_ListLookups; EndLookup releases it. If
	// the job is deleted while it waits, the item stays in the list until Shutdown.
	static bool BYieldingRunOnResolver( CWorkItem *pWorkItem );
	static void EndLookup( CWorkItem *pWorkItem );

	static bool sm_bInitialized;
	static ENetSizingMode sm_eSizingMode;
	static CFrameFunctionMgr *sm_pFrameFunctionMgr;
	static HConnection sm_nNextConnectionHandle;
	static CWorkThreadPool *sm_pWorkThreadPool;
	static CWorkThreadPool *sm_pResolverThreadPool;
	static CJobMgr *sm_pResolverJobMgr;  // of the jobs that wait for names
	static CUtlLinkedList< CWorkItem * > sm_ListLookups;
	static std::atomic< bool > sm_bGiveUpLookups;  // a shutdown has waited long enough for them
	static int sm_hWaitDescriptor;
	static CUtlLinkedList< HConnection > sm_ListHConnectionToPoll;
	static CUtlLinkedList< NetConnectionWakeUp_t > sm_ListHConnectionToWakeUp;
	static CUtlHashMap< HConnection, ISocketOwnerCallback * > sm_THashSocketOwnerCallback;
};

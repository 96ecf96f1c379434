#pragma once

// The door to every connection of the process. An owner holds a handle and hears of its connection through
// its IConnectionCallback:
//
//	m_hConnection = CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, this, &adrServer, k_uNetFlagNoIOCP );
//	// ConnectSucceeded; then CNet::BAsyncSend and RecvPkt, until ConnectionDisconnected
//	CNet::BRemoveConnectionCallback( m_hConnection, this );
//	CNet::DestroyConnection( m_hConnection );
//
// All of it belongs to the main loop. A handle that names no connection is no error: the answer is then false,
// 0 or NULL unless a comment says otherwise.

#include "common/messages/connectioncallback.h"
#include "common/messages/emsg.h"
#include "common/net/nettypes.h"
#include "core1/netadr.h"
#include "core1/utlhashmap.h"
#include "core1/utllinkedlist.h"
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

	// Finishes the queued work, whose results still reach their owners, and then destroys every connection
	// without a word. The transports may be initialised again afterwards.
	static void Shutdown();

	// Readable whenever a socket has work for the next frame: from Init to Shutdown, the main loop's wait
	// includes it.
	static int GetWaitDescriptor() { return sm_hWaitDescriptor; }

	static void ValidateStatics( CValidator &validator );

	// 0 when the attempt cannot even start; otherwise ConnectSucceeded or ConnectFailed follows in a later
	// frame. Without a local address, or with port 0, the system chooses. The parser frames a TCP stream.
	static HConnection AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrRemote,
		uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
		IStreamParser *pStreamParser, int nPriority );

	// The same with the service's own frames.
	static HConnection AsyncConnectDefaultParser( EConnectionType eType, IConnectionCallback *pCallback,
		const netadr_t *pAdrRemote, uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback = NULL,
		INetSSLConnectionCallback *pSSLCallback = NULL, const netadr_t *pAdrLocal = NULL, int nPriority = eNetQOSLevelMedium );

	// To one of several servers: over UDP the one that answers fastest, over TCP the first.
	static HConnection AsyncConnect( EConnectionType eType, IConnectionCallback *pCallback, const netadr_t *pAdrs, int cAdrs,
		uint32 uNetFlags, INetFilterKeyCallback *pKeyCallback, INetSSLConnectionCallback *pSSLCallback, const netadr_t *pAdrLocal,
		int nPriority );

	// Over TCP, for a protocol with frames of its own.
	static HConnection AsyncConnectWithParser(
		IConnectionCallback *pCallback, const netadr_t *pAdrRemote, uint32 uNetFlags, IStreamParser *pStreamParser );

	// Reliable, in order, and without waiting: what cannot go out now is copied. False for a connection that is
	// not ready or more than k_cubMaxExpectedMsgDataSize. Counted under eMsg either way.
	static bool BAsyncSend( EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData );

	// Unreliable, over UDP only, at most k_cubMaxDatagramSize. Encryption takes up to 32 bytes of that.
	static bool BAsyncSendDatagram( HConnection hConnection, const void *pubData, uint32 cubData );

	// Succeeds over TLS only. The callback is told before the call returns.
	static bool BAsyncUnbufferedSend(
		EMsg eMsg, HConnection hConnection, const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback );

	// For a block of g_pMemAllocTavok that is to be freed however its send ends.
	static IUnbufferedSendCallback *CallbackDeleteOnCompletion();

	// True while a further send would only wait in memory. Who has much to send asks first.
	static bool BIsSendBlocked( HConnection hConnection );
	static bool BHasQueuedSends( HConnection hConnection );

	// Moving an open file straight over a TCP connection needs completion ports: both answer false.
	static bool BTransmitFile( HConnection hConnection, int hFile, uint64 cubFile );
	static bool BReceiveFile( HConnection hConnection, int hFile, uint64 cubFile );

	// These three take their turn behind the encryption that is under way.
	// The orderly end: all that was sent goes out first, and ConnectionDisconnected follows the peer's answer.
	// It does nothing to a connection that is still connecting, and does not wait for a TLS handshake.
	static bool AsyncDisconnect( HConnection hConnection );
	// Closes the socket; ConnectionDisconnected follows with k_EResultOK.
	static bool ImmediateDisconnect( HConnection hConnection );
	// Frees the handle, in whatever state, and tells nobody. Every handle needs it.
	static bool DestroyConnection( HConnection hConnection );

	// The same at once. DestroyConnectionNow is not for a callback of that very connection.
	static bool BStartDisconnect( HConnection hConnection );
	static bool NotifyDisconnect( HConnection hConnection );
	static bool DestroyConnectionNow( HConnection hConnection );
	static bool CloseSocket( HConnection hConnection );

	// From now on the owner hears nothing of this connection, and may go away. False when it was not the owner.
	static bool BRemoveConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback );

	// Withdraws only the owner's TLS side. Both wait for a certificate check that is under way.
	static bool BRemoveSSLConnectionCallback( HConnection hConnection );

	// Answers the one that was there.
	static IConnectionCallback *ReplaceConnectionCallback( HConnection hConnection, IConnectionCallback *pConnectionCallback );

	static bool BIsValidConnection( HConnection hConnection ) { return GetNetConnection( hConnection ) != NULL; }

	// Ready for sends: connected, and past the handshake of its encryption.
	static bool BIsConnected( HConnection hConnection );

	static constexpr EConnectionType GetConnectionType( HConnection hConnection )
	{
		return hConnection & 1 ? k_EConnectionTypeTCP : k_EConnectionTypeUDP;
	}
	static EConnectionMode GetConnectionMode( HConnection hConnection );
	static uint32 GetNetFlags( HConnection hConnection );
	static int GetConnectionCount( EConnectionType eType );

	// 0.0.0.0:0 for an unknown handle.
	static const netadr_t &GetRemoteAddress( HConnection hConnection );
	static const netadr_t &GetLocalAddress( HConnection hConnection );

	// An ENetQOSLevel; medium at first, and for an unknown handle.
	static int GetConnectionPriority( HConnection hConnection );
	static bool SetConnectionPriority( HConnection hConnection, int nPriority );

	// A value of the owner's.
	static void SetConnectionContext( HConnection hConnection, uint64 ulContext );
	static bool BGetConnectionContext( HConnection hConnection, uint64 *pulContext );

	// How much one read takes. It counts only before the first.
	static bool SetRecvChunkSize( HConnection hConnection, int cubChunk );

	// What the transport knows about why the connection ended, for the owner's log.
	static const char *GetDisconnectText( HConnection hConnection );

	// Of a TCP connection; now for an unknown handle.
	static CSTime GetLastPollTime( HConnection hConnection );

	// Closing the socket will reset the connection.
	static bool BSetLingerOff( HConnection hConnection );

	// The connection behaves as if its peer had vanished.
	static bool Test_FakeConnectionTimeout( HConnection hConnection );

	// For jobs. "host", "host:port" or their dotted forms; 0.0.0.0:0 for a name without an address.
	static void YieldingHostStringToNetAdr( const char *pszHost, netadr_t *pAdr );
	static void YieldingIPAddrToHostName( uint32 unIP, char *pchHost, int cchHost );

	static constexpr int GetInvalidSocket() { return INVALID_SOCKET; }

	// The rest is for connections, filters and sockets.

	// Good until the main loop goes on; what waits keeps the handle.
	static CNetConnection *GetNetConnection( HConnection hConnection );
	static void DestroyNetConnection( CNetConnection *pConnection );

	// Odd for TCP, even for UDP. Socket owners draw theirs from the same sequence.
	static HConnection AllocateConnectionHandle( EConnectionType eConnectionType );

	// Connections in this list get BPollConnection every frame.
	static void AddToPollList( HConnection hConnection );
	static void RemoveFromPollList( HConnection hConnection );

	// The connection gets WakeUp once its entry and all earlier ones are due; the entry is gone by then.
	static int AddToWakeUpList( HConnection hConnection, CSTime timeWakeUp );
	static void RemoveFromWakeUpList( int hWakeup );

	// The socket makes GetWaitDescriptor readable while it can be read or, with bAwaitWritable, written.
	// A second call changes what is awaited. Unwatch it before it is closed.
	static void WatchSocket( int hSocket, bool bAwaitWritable = false );
	static void UnwatchSocket( int hSocket );

	// Keeps this run of the frame function out of its history: it is long because the peer had much to say.
	static void ExemptRunFromHistory();

	// Never NULL. The first wants its Init; the second holds a copy of the bytes, and the caller's reference.
	static CNetPacket *AllocNetPacket();
	static CNetPacket *AllocNetPacketCopy( const void *pubData, uint32 cubData, HConnection hConnection = k_hConnectionInvalid );

	// A handle has one owner: a second is refused.
	static bool BAddSocketOwnerCallback( HConnection hSocketOwner, ISocketOwnerCallback *pvCallback );
	static bool BRemoveSocketOwnerCallback( HConnection hSocketOwner );
	static ISocketOwnerCallback *GetSocketOwnerCallback( HConnection hSocketOwner );

	// "CNet Encrypt": its items complete in the order in which they were added.
	static CWorkThreadPool *GetWorkThreadPool() { return sm_pWorkThreadPool; }
	static void SetEncryptThreadCount( int cThreads );
	static void ResumeEncryptPool();

	// Hands the item over to that pool, which releases it after its dispatch, or at once when it takes no more work.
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

	// The first takes over the reference, and the second releases it. A job that is deleted while it waits never
	// gets that far: its item stays in the list until the shutdown.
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
	static int sm_hWaitDescriptor;
	static CUtlLinkedList< HConnection > sm_ListHConnectionToPoll;
	static CUtlLinkedList< NetConnectionWakeUp_t > sm_ListHConnectionToWakeUp;
	static CUtlHashMap< HConnection, ISocketOwnerCallback * > sm_THashSocketOwnerCallback;
};

#pragma once

// UDP sockets for game servers, master servers and peers on the LAN. One thread receives for all sockets, so the
// arrival time of a message is exact even if its owner's frames are slow. The owner calls DispatchMessages when it is
// ready.
//
//	CSocket socket( "server query", -1 );
//	socket.AddMsgHandler( new CDetailsHandler );
//	socket.GetSendBuffer()->WriteLong( k_nMarkerSingle ); ...
//	socket.SendMessage( adrServer );
//	socket.DispatchMessages();  // each frame

#include "common/net/nettypes.h"
#include "common/net/splitmessage.h"
#include "core0/threadtools.h"
#include "core1/utlqueue.h"
#include "public/core1/utlstring.h"

#include <memory>

class CSocket;

// Which messages a handler gets.
enum EMsgMatchType
{
	k_EMsgMatchAny = 0,
	k_EMsgMatchByte = 1,    // messages whose first byte is the key
	k_EMsgMatchString = 2,  // messages that begin with this NUL-terminated string, in any letter case
};

// Reads the messages of a socket. A socket asks its handlers in turn until one of them accepts the message.
class CMsgHandler
{
public:
	// pKey is a byte or a string, depending on nMatchType. It is copied.
	explicit CMsgHandler( int nMatchType = k_EMsgMatchAny, const void *pKey = NULL );
	virtual ~CMsgHandler() = default;
	CMsgHandler( const CMsgHandler & ) = delete;
	CMsgHandler &operator=( const CMsgHandler & ) = delete;

	// Calls Process if the message matches, and returns its result.
	bool BHandleMessage( const netadr_t &adrFrom, CMsgBuffer *pMsg );

	CMsgHandler *GetNext() const { return m_pNext; }
	void SetNext( CMsgHandler *pNext ) { m_pNext = pNext; }
	CSocket *GetSocket() const { return m_pSocket; }
	void SetSocket( CSocket *pSocket ) { m_pSocket = pSocket; }

	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	// Reads the message, which begins after the datagram's marker. Return false to pass it to the next handler. The
	// function may remove handlers, but must not delete this handler or the socket.
	virtual bool Process( const netadr_t &adrFrom, CMsgBuffer *pMsg ) = 0;

private:
	bool BMatches( CMsgBuffer *pMsg ) const;

	const int m_nMatchType;
	uint8 m_ubKey = 0;
	CUtlString m_strKey;
	CMsgHandler *m_pNext = NULL;
	CSocket *m_pSocket = NULL;
};

// A UDP socket, which may also broadcast, and the queue of messages that it has received. Use it on one thread only.
class CSocket
{
public:
	// Longer datagrams are dropped.
	static constexpr int k_cubMaxDatagram = CMsgBuffer::k_cubMaxSize - 1;

	// Anyone can send to the port, and each waiting message takes 8 KB. So further messages are dropped while this many
	// wait.
	static constexpr int k_cMaxQueuedMessages = 4096;

	// With port 0 or -1, the system chooses a port at the first send. pszName is not copied.
	CSocket( const char *pszName, int nPort );

	// Deletes the handlers that were not removed. The port is free when this returns.
	~CSocket();

	CSocket( const CSocket & ) = delete;
	CSocket &operator=( const CSocket & ) = delete;

	// False if the socket could not be created or bound. It then sends and receives nothing.
	bool BValid() const { return m_hSocket != INVALID_SOCKET; }
	int GetSocket() const { return m_hSocket; }

	// The address that the socket had at the first call. Call it after the first send, when the port is known.
	const netadr_t &GetLocalAddress();

	// Sends the contents of pMsg, or of the send buffer if pMsg is NULL, as one datagram. Returns the number of bytes
	// sent, or 0 on failure.
	int SendMessage( const netadr_t &adrTo, CMsgBuffer *pMsg = NULL );
	int SendBroadcast( uint16 nPort, CMsgBuffer *pMsg = NULL );
	CMsgBuffer *GetSendBuffer() { return &m_SendBuffer; }

	// Starts to receive. The first send does this too.
	void RegisterWithSocketThread();

	// The handler that was added last is asked first. AddMsgHandler takes ownership of the handler, and
	// RemoveMsgHandler gives it back to the caller.
	void AddMsgHandler( CMsgHandler *pHandler );
	void RemoveMsgHandler( CMsgHandler *pHandler );

	// Passes the received messages to the handlers, in the order of their arrival. A message that no handler accepts is
	// dropped. After 20 ms this returns false, and messages that are left wait for the next call: a flood does not hold the
	// caller up.
	bool DispatchMessages();

	void SetOwnerValue( uint32 unValue ) { m_unOwnerValue = unValue; }
	uint32 GetOwnerValue() const { return m_unOwnerValue; }

	// The receiving thread's current time, on the clock of CMsgBuffer::GetTime. It can be slightly behind
	// Plat_FloatTime.
	static double GetSocketThreadTime();

	void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

private:
	friend class CSocketThread;

	// Called on the socket thread. Returns false if no datagram was waiting.
	bool BReceive( double flTime );
	bool BReadMessage( std::span< const uint8 > datagram, const netadr_t &adrFrom, CMsgBuffer *pMessage );

	// Returns NULL if none waits.
	std::unique_ptr< CMsgBuffer > TakeMessage();

	const char *const m_pszName;
	const int m_hSocket;
	std::optional< netadr_t > m_adrLocal;
	CMsgBuffer m_SendBuffer;
	CMsgHandler *m_pMsgHandlers = NULL;
	uint32 m_unOwnerValue = 0;
	bool m_bRegistered = false;

	// Guards m_queueMessages; lock the socket thread first. A flood takes it without pause, so its holder copies no message:
	// otherwise the owner of the socket would hardly ever get it.
	CThreadMutex m_mutex;
	CUtlQueue< std::unique_ptr< CMsgBuffer > > m_queueMessages;

	CSplitMessageJoiner m_joiner;  // guarded by the socket thread's lock
};

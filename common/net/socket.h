#pragma once

// Plain UDP with game servers, master servers and peers on the LAN. One thread receives for all sockets, so that
// the time of an answer does not depend on its owner's frames; the owner dispatches when it likes.
//
//	CSocket socket( "server query", -1 );
//	socket.AddMsgHandler( new CDetailsHandler );
//	socket.GetSendBuffer()->WriteLong( k_nMarkerSingle ); ...
//	socket.SendMessage( adrServer );
//	socket.DispatchMessages();  // each frame

#include "common/net/nettypes.h"
#include "common/net/splitmessage.h"
#include "core0/threadtools.h"
#include "core1/utlstring.h"

class CSocket;

// Which messages a handler is interested in.
enum EMsgMatchType
{
	k_EMsgMatchAny = 0,
	k_EMsgMatchByte = 1,    // the first byte is the key
	k_EMsgMatchString = 2,  // the leading string is the key, in any letter case
};

// A link in a socket's chain of those who read its messages.
class CMsgHandler
{
public:
	// The key, one byte or a text, is copied.
	explicit CMsgHandler( int nMatchType = k_EMsgMatchAny, const void *pKey = NULL );
	virtual ~CMsgHandler() = default;
	CMsgHandler( const CMsgHandler & ) = delete;
	CMsgHandler &operator=( const CMsgHandler & ) = delete;

	// Process, for a message that matches.
	bool BHandleMessage( const netadr_t &adrFrom, CMsgBuffer *pMsg );

	CMsgHandler *GetNext() const { return m_pNext; }
	void SetNext( CMsgHandler *pNext ) { m_pNext = pNext; }
	CSocket *GetSocket() const { return m_pSocket; }
	void SetSocket( CSocket *pSocket ) { m_pSocket = pSocket; }

	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	// The message is unread, and without the datagram's marker. False passes it on to the next handler.
	// It may remove handlers, but must delete neither itself nor the socket: DispatchMessages goes on with both.
	virtual bool Process( const netadr_t &adrFrom, CMsgBuffer *pMsg ) = 0;

private:
	bool BMatches( CMsgBuffer *pMsg ) const;

	const int m_nMatchType;
	uint8 m_ubKey = 0;
	CUtlString m_strKey;
	CMsgHandler *m_pNext = NULL;
	CSocket *m_pSocket = NULL;
};

// A UDP socket that may broadcast, with the messages that have arrived on it. It belongs to one thread.
class CSocket
{
public:
	// A longer one is dropped.
	static constexpr int k_cubMaxDatagram = CMsgBuffer::k_cubMaxSize - 1;

	// Anyone can send to the port, and each waiting message takes 8 KB. While this many wait, further ones are dropped.
	static constexpr int k_cMaxQueuedMessages = 4096;

	// With the port 0 or -1 the system picks one at the first send. The name is not copied.
	CSocket( const char *pszName, int nPort );

	// Deletes the handlers that it still has. Its port is free when this returns.
	~CSocket();

	CSocket( const CSocket & ) = delete;
	CSocket &operator=( const CSocket & ) = delete;

	// One that could not be made or bound sends and receives nothing.
	bool BValid() const { return m_hSocket != INVALID_SOCKET; }
	int GetSocket() const { return m_hSocket; }

	// As it was at the first call.
	const netadr_t &GetLocalAddress();

	// One datagram of the bytes as they are; NULL stands for the send buffer. Answers their number, or 0.
	int SendMessage( const netadr_t &adrTo, CMsgBuffer *pMsg = NULL );
	int SendBroadcast( uint16 nPort, CMsgBuffer *pMsg = NULL );
	CMsgBuffer *GetSendBuffer() { return &m_SendBuffer; }

	// Receiving begins with this, or with the first send.
	void RegisterWithSocketThread();

	// The newest handler is asked first. One that is added is the socket's, one that is removed the caller's again.
	void AddMsgHandler( CMsgHandler *pHandler );
	void RemoveMsgHandler( CMsgHandler *pHandler );

	// Offers what has arrived to the handlers, in order. A message that none takes is dropped.
	void DispatchMessages();

	void SetOwnerValue( uint32 unValue ) { m_unOwnerValue = unValue; }
	uint32 GetOwnerValue() const { return m_unOwnerValue; }

	// The clock of the messages' times: Plat_FloatTime as the receiving thread last saw it.
	static double GetSocketThreadTime();

	void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

private:
	friend class CSocketThread;

	// On the socket thread. False when no datagram was waiting.
	bool BReceive( double flTime );
	bool BReadMessage( std::span< const uint8 > datagram, const netadr_t &adrFrom, CMsgBuffer *pMessage );

	const char *const m_pszName;
	const int m_hSocket;
	std::optional< netadr_t > m_adrLocal;
	CMsgBuffer m_SendBuffer;
	CMsgHandler *m_pMsgHandlers = NULL;
	uint32 m_unOwnerValue = 0;
	bool m_bRegistered = false;

	CThreadMutex m_mutex;  // guards the next; taken after the socket thread's lock
	CUtlVector< CMsgBuffer > m_MsgBuffers;

	CSplitMessageJoiner m_joiner;  // under the socket thread's lock
};

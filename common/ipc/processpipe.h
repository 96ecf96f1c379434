#pragma once

// The transports under the two ends of a pipe (pipes.h): loopback TCP between processes, and a socket pair inside one.
// A transport has no lock; its pipe end makes threads take turns.

#include "common/ipc/framereader.h"
#include "core0/dbg.h"
#include "core1/netadr.h"
#include "core1/utlbuffer.h"

class IIPCServer;

// The outside service library calls this library's transports, so the order of the functions must not change.
class IProcessPipe
{
public:
	virtual ~IProcessPipe() = default;

	// Listens under the name. The other arguments describe a client, and no transport of this system needs them.
	virtual bool BCreatePipe(
		const char *pchName, bool bCrossSession, uint32 unProcessID, uint32 unThreadID, uint32 unCookie ) = 0;

	// Hands out the transport of one pending connection, which the caller then owns. Never waits.
	[[nodiscard]] virtual bool Accept( IProcessPipe **ppPipe ) = 0;

	[[nodiscard]] virtual bool BConnectToPipe( const char *pchName ) = 0;
	virtual bool BMasterReplied() = 0;
	virtual void Close() = 0;

	// Sends the buffer's contents, which must not be empty, as one whole frame. After an error the connection is shut,
	// so that the peer cannot take later bytes for the rest of the frame. The flag has no effect on this system.
	[[nodiscard]] virtual bool BWrite( CUtlBuffer &buf, bool bSmallPieces = true ) = 0;

	// Returns true if a frame has begun to arrive. It never waits, and the frame stays to be read.
	[[nodiscard]] virtual bool BPeekCommand( uint8 *pubCommand ) = 0;

	// Appends the payload of the next frame to the buffer. Waits without a limit.
	[[nodiscard]] virtual bool BRead( CUtlBuffer &buf ) = 0;

	// Returns true once BRead would not wait: a whole frame has arrived, or the peer has closed.
	//
	// If the local server has no thread, nobody else would reply, so this does not wait: with bServicePipes it calls the
	// server's ServicePipes and returns true, and otherwise it returns false.
	[[nodiscard]] virtual bool BWait( uint32 unMilliseconds, bool bServicePipes ) = 0;

	virtual void ResetWaitState() = 0;
	virtual void PrepareRelease() = 0;

	// Both return the descriptor, or -1.
	virtual int GetPipeHandle() = 0;
	virtual int GetWaitHandle() = 0;

	virtual void Validate( CValidator &validator, const char *pchName ) = 0;
};

// What both transports share: frames over a stream socket.
class CSocketPipe : public IProcessPipe
{
public:
	~CSocketPipe() override { CSocketPipe::Close(); }
	CSocketPipe( const CSocketPipe & ) = delete;
	CSocketPipe &operator=( const CSocketPipe & ) = delete;

	bool BMasterReplied() override { return true; }
	void Close() override;
	bool BWrite( CUtlBuffer &buf, bool bSmallPieces = true ) override;
	bool BPeekCommand( uint8 *pubCommand ) override;
	bool BRead( CUtlBuffer &buf ) override;
	bool BWait( uint32 unMilliseconds, bool bServicePipes ) override;
	void ResetWaitState() override {}
	void PrepareRelease() override {}
	int GetPipeHandle() override { return m_hPipeFd; }
	int GetWaitHandle() override { return m_hPipeFd; }

	// The rest is for a server, which must never wait for one client.

	// From now on BWrite queues what the socket does not take at once. BFlush sends more of the queue.
	// BWrite may then take over the memory of a long buffer, and leave it empty.
	void QueueWrites() { m_bQueueWrites = true; }
	bool BHasQueuedWrites() const { return m_bufSend.GetBytesRemaining() > 0; }

	// Until the next BFlush, BWrite only queues, so that several frames leave in one send.
	void HoldWrites() { m_bHoldWrites = true; }
	[[nodiscard]] bool BFlush();

	// Takes in what has arrived. Returns false if the peer has closed, or has sent a length that no frame can have.
	[[nodiscard]] bool BReceiveWithoutWaiting();

	// True if BRead would return at once. The descriptor need not be readable then.
	bool BHasFrame() const { return m_reader.BHasFrame(); }

protected:
	CSocketPipe( IIPCServer *pLocalIPCServer, int hPipeFd ) : m_pLocalIPCServer( pLocalIPCServer ), m_hPipeFd( hPipeFd ) {}

	// A write has failed. If part of the frame went out first, ReportCutFrame is called, and otherwise ReportWriteError.
	virtual void ReportWriteError( int nErrno ) = 0;
	virtual void ReportCutFrame( int cubSent, int cubDue, int nErrno ) = 0;

	void ValidateBuffers( CValidator &validator );

	IIPCServer *const m_pLocalIPCServer;  // may be NULL
	int m_hPipeFd;

private:
	bool BSendFrame( const CUtlBuffer &buf );
	bool BQueueFrame( CUtlBuffer &buf );
	bool BReceive( int nFlags );
	bool BSetReceiveTimeout( uint32 unMilliseconds );
	void FailWrite( int cubSent, int cubDue, int nErrno );

	CFrameReader m_reader;
	CUtlBuffer m_bufSend;             // the bytes from the get position on are not sent yet
	uint32 m_unReceiveTimeoutMs = 0;  // as the socket has it; 0 is no limit
	bool m_bQueueWrites = false;
	bool m_bHoldWrites = false;
};

// A pipe's name decides its address:
//
//	1. the value of the environment variable of that name, if it is set;
//	2. otherwise 127.0.0.1:57343 for "Tavok3Master" and 127.0.0.1:57344 for "TavokClientService";
//	3. otherwise the name itself, which must then be "a.b.c.d:port". Ports below 1024 are refused.
//
// A listener that finds its port taken picks a free one. It always sets the variable, so its children find it.
class CCrossProcessPipe final : public CSocketPipe
{
public:
	explicit CCrossProcessPipe( IIPCServer *pLocalIPCServer, int hPipeFd = -1 ) : CSocketPipe( pLocalIPCServer, hPipeFd ) {}

	bool BCreatePipe( const char *pchName, bool bCrossSession, uint32 unProcessID, uint32 unThreadID, uint32 unCookie ) override;
	bool Accept( IProcessPipe **ppPipe ) override;
	bool BConnectToPipe( const char *pchName ) override;
	void Close() override;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	void ReportWriteError( int nErrno ) override;
	void ReportCutFrame( int cubSent, int cubDue, int nErrno ) override;

	bool BSetIpPortFromName( const char *pchName );
	bool BBind();
	bool BListen( const char *pchName );
	bool BConnect();

	bool m_bListening = false;
	netadr_t m_netadr;
};

class CSingleProcessPipe final : public CSocketPipe
{
public:
	explicit CSingleProcessPipe( IIPCServer *pLocalIPCServer );

	// Both sides call this. The first call makes the socket pair.
	void Pair( CSingleProcessPipe *pOther );

	bool BCreatePipe( const char *, bool, uint32, uint32, uint32 ) override { return true; }
	bool Accept( IProcessPipe ** ) override { return false; }
	bool BConnectToPipe( const char * ) override { return true; }
	bool BWrite( CUtlBuffer &buf, bool bSmallPieces = true ) override;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	void ReportWriteError( int nErrno ) override;
	void ReportCutFrame( int cubSent, int cubDue, int nErrno ) override;

	CSingleProcessPipe *m_pSingleProcessPipeOtherSide = NULL;  // only compared with NULL: the other side may be gone
};

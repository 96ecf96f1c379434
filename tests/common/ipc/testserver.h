#pragma once

// A small server and client for the tests of this folder.

#include "common/ipc/ipcclient.h"
#include "common/ipc/ipcserver.h"
#include "common/ipc/pipes.h"
#include "tests/support/matchers.h"
#include "tests/support/patience.h"
#include "tests/support/rawpipe.h"

#include <chrono>
#include <functional>
#include <thread>

using namespace std::literals;

inline constexpr const char *k_pchTestPipe = "TestPipe";

// An interface call is the byte 1, a letter, and its argument. The reply is the byte 1 and the result.
inline std::string Echo( const std::string &strBytes )
{
	return "\1e" + strBytes;
}
inline std::string PostCallbacks( uint32 cCallbacks )  // of user 5, with the ids 1000, 1001 ... and their number as block
{
	return "\1p" + Word( cCallbacks );
}
inline std::string WithDebugText( const std::string &strText )
{
	return "\1d" + strText + '\0';
}
inline std::string LargeReply( uint32 cub )
{
	return "\1l" + Word( cub );
}
inline const std::string k_strWhoServes = "\1w";  // returns the pipe's handle and the id of the serving thread
inline const std::string k_strNoReply = "\1n";    // adds debug text, and does not reply

class CTestServer final : public CIPCServer
{
public:
	CTestServer() { setenv( k_pchTestPipe, OwnLoopbackAddress().c_str(), true ); }
	~CTestServer() override { ShutdownIPC(); }

	static std::string Address() { return getenv( k_pchTestPipe ); }

	std::atomic< int > m_cReleased = 0;
	std::atomic< int > m_cMainLoops = 0;
	std::atomic< int > m_cSleeps = 0;
	std::atomic< int > m_cCalls = 0;
	std::function< void() > m_fnBeforeCall;
	std::function< void() > m_fnInMainLoop;
	uint64 m_cMicroSecInterval = k_cMicroSecFrameBudget;

	IPCServerMapAndMutex_t *GetIPCServerMap() override { return &m_serverMap; }
	uint64 GetMainLoopSleepMicroseconds() override { return m_cMicroSecInterval; }

private:
	bool HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override
	{
		m_cCalls++;
		if ( m_fnBeforeCall )
			m_fnBeforeCall();

		CServerPipe *pServerPipe = GetServerPipe( GetCurrentServerPipe() );
		bufOut.PutUnsignedChar( k_EClientCommandInterface );
		switch ( bufIn.GetChar() )
		{
		case 'e':
			bufOut.Put( bufIn.PeekRemaining().data(), bufIn.GetBytesRemaining() );
			return true;
		case 'p':
			for ( int32 iCallback = 0, cCallbacks = bufIn.GetInt(); iCallback < cCallbacks; iCallback++ )
				pServerPipe->PostCallback( 5, 1000 + iCallback, &iCallback, sizeof( iCallback ) );
			return true;
		case 'd':
			pServerPipe->AddDebugText( bufIn.GetStringFast() );
			return true;
		case 'l':
		{
			const std::string strFiller( bufIn.GetInt(), 'x' );
			bufOut.Put( strFiller.data(), strFiller.size() );
			return true;
		}
		case 'w':
			bufOut.PutInt( GetServicedPipe() );
			bufOut.PutUnsignedInt( ThreadGetCurrentId() );
			return true;
		default:
			pServerPipe->AddDebugText( "lost\n" );
			return false;
		}
	}

	void ReleaseServerPipe( HTavokPipe hPipe ) override
	{
		m_cReleased++;
		CIPCServer::ReleaseServerPipe( hPipe );
	}

	bool BMainLoop( uint64 *pcCyclesOnce, uint64 *pcCyclesRepeated ) override
	{
		m_cMainLoops++;
		if ( m_fnInMainLoop )
			m_fnInMainLoop();
		return CIPCServer::BMainLoop( pcCyclesOnce, pcCyclesRepeated );
	}

	int GetNetworkWaitDescriptor() override
	{
		m_cSleeps++;
		return -1;
	}

	IPCServerMapAndMutex_t m_serverMap;
};

inline std::string ContentsOf( const CUtlBuffer &buf )
{
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

struct CBufferOf : CUtlBuffer
{
	explicit CBufferOf( const std::string &strBytes ) { Put( strBytes.data(), strBytes.size() ); }
};

class CTestClient final : public CIPCClient
{
public:
	using CIPCClient::CIPCClient;

	CUtlBuffer &CallForBuffer( HTavokPipe hPipe, const std::string &strRequest )
	{
		CBufferOf buf( strRequest );
		return CallInterfaceFunction( hPipe, buf, "ITest", "Call" );
	}
	std::string Call( HTavokPipe hPipe, const std::string &strRequest )
	{
		return ContentsOf( CallForBuffer( hPipe, strRequest ) );
	}

	// Takes all callbacks that have been announced, each as user, id and block.
	std::vector< std::string > TakeCallbacks( HTavokPipe hPipe )
	{
		std::vector< std::string > vecCallbacks;
		for ( CallbackMsg_t callback; BGetCallback( hPipe, &callback ); FreeLastCallback( hPipe ) )
		{
			vecCallbacks.push_back( Word( callback.m_hTavokUser ) + Word( callback.m_iCallback ) +
				std::string( reinterpret_cast< char * >( callback.m_pubParam ), callback.m_cubParam ) );
		}
		return vecCallbacks;
	}

	void SpewDebugText( const char *pchLine ) override { m_vecDebugLines.push_back( pchLine ); }
	std::vector< std::string > m_vecDebugLines;
};

inline const std::string k_strPipeFailed = Word( 0 ) + Word( 117 ) + '\1';
